// Which channel holds the maximum of each pixel.
#pragma once

#include "nn/vector/op.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// 1 in the channels that hold it, 0 in the others; nowhere 1 if something isn't a number. `scratch` has room
/// for the pixels of a plane.
TOV_API tov::nn::NetStatus mf_TovN_TovChannelMaxSelectCom_Neon_FL(tov::nn::TovN_Net_Stru* net, uint32_t op,
                                                                  float* scratch);

TOV_C_END

namespace tov::nn::vector {

/// The operator: of type Run.
NetStatus runChannelMaxSelect(TovN_Net_Stru* net, uint32_t openv, uint32_t op);

}  // namespace tov::nn::vector
