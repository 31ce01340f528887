// Windows cut out of pictures. The kernels treat one image, and trust that the window lies inside it.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

struct TovN_CropParamU8_Stru {
    int32_t inRow, inPlane;
    int32_t outChannels, outHeight, outWidth, outRow, outPlane;
    const uint8_t* in;
    uint8_t* out;
    uint32_t layout;
    int32_t top, left, height, width;
};

/// Rows of the output have no gaps.
struct TovN_CropParamFL_Stru {
    int32_t inRow, inPlane;
    int32_t outChannels, outHeight, outWidth, outPlane;
    const float* in;
    float* out;
    uint32_t layout;
    int32_t top, left, height, width;
};

TOV_C_BEGIN

/// Planes, or luma followed by rows of chroma pairs in the second one.
TOV_API tov::nn::NetStatus mf_TovN_Crop_Neon_U8(const TovN_CropParamU8_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_Crop_Neon_FL(const TovN_CropParamFL_Stru* p);

/// The operators on bytes and on floats. Nothing turns floats: always `unsupported`.
TOV_API tov::nn::NetStatus mf_TovN_Crop_Quant_OpEnv_U8_Neon(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                            uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_Crop_Quant_OpEnv_FL_Neon(tov::nn::TovN_Net_Stru* net, uint32_t openv,
                                                            uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_Crop_Rotate_Resize_OpEnv_U8_NEON(tov::nn::TovN_Net_Stru* net,
                                                                    uint32_t openv, uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_Crop_Rotate_Resize_OpEnv_FL_NEON();

TOV_C_END
