// New sizes for the same elements. Gaps lie elsewhere then, so they have to move.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

TOV_C_BEGIN

/// Planes of `count` floats from `pitch` apart to without gaps, and back.
TOV_API void qcDePitch(const float* in, int32_t channels, int32_t count, int32_t pitch, float* out);
TOV_API void qcEnPitch(const float* in, int32_t channels, int32_t count, int32_t pitch, float* out);

/// One image. Planes lie `plane` floats apart. Nets of all versions are treated alike, and the scratch memory
/// isn't needed.
TOV_API tov::nn::NetStatus mf_TovN_Reshape_C_FL(const float* in, int32_t inChannels, int32_t inHeight,
                                                int32_t inWidth, int32_t inPlane, float* out,
                                                int32_t outChannels, int32_t outHeight, int32_t outWidth,
                                                int32_t outPlane, uint32_t version, float* scratch);

/// Each element of an image as a channel of its own, 4 floats apart. The axes are (0, 1), (0, 2) or (1, 2).
TOV_API tov::nn::NetStatus mf_TovN_Flatten_C_FL(const float* in, int32_t channels, int32_t height,
                                                int32_t width, int32_t plane, int32_t firstAxis,
                                                int32_t lastAxis, float* out);

TOV_C_END
