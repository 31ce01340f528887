// Sums, means and maxima over the channels, or over each plane.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// One image: `in` has `channels` planes, `plane` floats apart, of which the first height x width count. The
/// result is a plane like them, or the first float of each output plane. `kind`: 0 mean, 1 sum, 5 maximum,
/// the last one over channels only.
TOV_API tov::nn::NetStatus mf_TovN_Reduction_C_Neon_FL(const float* in, int32_t channels, int32_t height,
                                                       int32_t width, int32_t plane, float* out,
                                                       int32_t outChannels, uint32_t kind);
TOV_API tov::nn::NetStatus mf_TovN_Reduction_HW_Neon_FL(const float* in, int32_t channels, int32_t height,
                                                        int32_t width, int32_t plane, float* out,
                                                        int32_t outChannels, int32_t outPlane, uint32_t kind);

TOV_C_END
