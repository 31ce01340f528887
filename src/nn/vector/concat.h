// Tensors joined along channels, rows or columns.
#pragma once

#include "nn/vector/op.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// Joins the operator's float inputs in `top`, the offset of its output. `rank` must be 3; `axis` is 0 for
/// channels, 1 for rows, 2 for columns.
TOV_API tov::nn::NetStatus mf_TovN_Concat_Neon_FL(tov::nn::TovN_Net_Stru* net, uint32_t top, uint32_t op,
                                                  uint32_t rank, uint32_t axis);
/// The same with the operator's activation and its own number for the axis, one more.
TOV_API tov::nn::NetStatus mf_TovN_ConcatCommon_Neon_FL(tov::nn::TovN_Net_Stru* net, uint32_t top,
                                                        uint32_t op, uint32_t axis);

TOV_C_END

namespace tov::nn::vector {

/// The operator: of type Run.
NetStatus runConcat(TovN_Net_Stru* net, uint32_t openv, uint32_t op);

}  // namespace tov::nn::vector
