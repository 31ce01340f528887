// Borders around planes: added before an operator looks beyond them, cut off after it has written there.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

/// Rows of floats have no gaps.
struct TovN_CutBorderParam_Stru {
    const float* in;
    int32_t inChannels, inHeight, inWidth, inPlane;
    float* out;
    int32_t outChannels, outHeight, outWidth, outPlane;
    int32_t top, left, bottom, right;
};

struct TovN_CutBorderQuantParam_Stru {
    const uint8_t* in;
    int32_t inChannels, inHeight, inWidth, inRow, inPlane;
    uint8_t* out;
    int32_t outChannels, outHeight, outWidth, outRow, outPlane;
    int32_t top, left, bottom, right;
};

/// Mode 0 writes `fill` around each plane, mode 1 repeats its edge.
struct TovN_MakeBorderParam_Stru {
    const float* in;
    int32_t channels, inHeight, inWidth, inPlane;
    uint32_t mode;
    int32_t top, left, bottom, right;
    float fill;
    int32_t outPlane;
    float* out;
};

struct TovN_MakeBorderQuantParam_Stru {
    const uint8_t* in;
    int32_t inChannels, inHeight, inWidth, inRow;
    uint8_t* out;
    int32_t outChannels, outHeight, outWidth, outRow;
    int32_t top, left;
    uint8_t fill;
    int32_t mode;
};

TOV_C_BEGIN

/// The inside of each plane. Sizes must be those of the input without its border.
TOV_API tov::nn::NetStatus mf_TovN_CutBorder3D_Neon_FL(const TovN_CutBorderParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_CutBorder3D_Neon_Quant(const TovN_CutBorderQuantParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_CutBorder3D_C_FL(const float* in, int32_t inChannels, int32_t inHeight,
                                                    int32_t inWidth, int32_t inPlane, float* out,
                                                    int32_t outChannels, int32_t outHeight, int32_t outWidth,
                                                    int32_t outPlane, int32_t top, int32_t left,
                                                    int32_t bottom, int32_t right);
TOV_API tov::nn::NetStatus mf_TovN_CutBorder3D_C_Qua(const uint8_t* in, int32_t inChannels, int32_t inHeight,
                                                     int32_t inWidth, int32_t inRow, int32_t inPlane,
                                                     uint8_t* out, int32_t outChannels, int32_t outHeight,
                                                     int32_t outWidth, int32_t outRow, int32_t outPlane,
                                                     int32_t top, int32_t left, int32_t bottom,
                                                     int32_t right);

/// Planes with a border. Without one nothing is copied. The first has a status of its own, 100, for missing
/// data; the second returns 0xFFFFFFFF for different numbers of channels.
TOV_API tov::nn::NetStatus mf_TovN_MakeBorder3D_Neon_FL(const TovN_MakeBorderParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_MakeBorder3D_neon_qua(const TovN_MakeBorderQuantParam_Stru* p);

TOV_C_END
