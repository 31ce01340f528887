// Pooling: the greatest value of a window, or the mean. Float kernels and 8-bit ones get the planes of one
// image.
//
// A kernel's windows begin at the source's first pixel. The source may be a copy of the input with its pads
// written out; which cells count for a mean then follows from the pads.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

struct TovN_PoolingParam_Stru {
    const float* in;
    int32_t inHeight, inWidth, inChannels;  ///< without pads
    int32_t sourceHeight, sourceWidth, sourcePlane;
    float* out;
    int32_t outChannels, outHeight, outWidth, outPlane;
    int32_t type;  ///< 0 greatest, 1 mean; for the whole plane's only
    int32_t left = 0, right = 0, top = 0, bottom = 0;
    int32_t countedLeft = 0, countedRight = 0, countedTop = 0, countedBottom = 0;
};

struct TovN_PoolingParamQua_Stru {
    int32_t inHeight, inWidth, inChannels;
    int32_t sourceHeight, sourceWidth, sourceRow, sourcePlane;
    int32_t outChannels, outHeight, outWidth, outRow, outPlane;
    const uint8_t* in;
    uint8_t* out;
    int32_t left = 0, right = 0, top = 0, bottom = 0;
    int32_t countedLeft = 0, countedRight = 0, countedTop = 0, countedBottom = 0;
};

TOV_C_BEGIN

/// Windows with a kernel of their own. Means of 3x3 windows with stride 1 are always ninths; those of 5x4
/// windows take 5 rows.
TOV_API tov::nn::NetStatus mf_TovN_MaxPooling2x2S2_Neon_FL(const TovN_PoolingParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_MaxPooling3x3S1_Neon_FL(const TovN_PoolingParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_MaxPooling3x3S2_Neon_FL(const TovN_PoolingParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_MaxPooling5x5S1_Neon_FL(const TovN_PoolingParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_AvePooling2x2S2_Neon_FL(const TovN_PoolingParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_AvePooling3x3S1_Neon_FL(const TovN_PoolingParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_AvePooling3x3S2_Neon_FL(const TovN_PoolingParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_AvePooling5x4S4_Neon_FL(const TovN_PoolingParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_MaxPooling2x2S2_Neon_Qua(const TovN_PoolingParamQua_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_MaxPooling3x3S1_Neon_Qua(const TovN_PoolingParamQua_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_MaxPooling3x3S2_Neon_Qua(const TovN_PoolingParamQua_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_MaxPooling5x5S1_Neon_Qua(const TovN_PoolingParamQua_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_AvePooling2x2S2_Neon_Qua(const TovN_PoolingParamQua_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_AvePooling3x3S1_Neon_Qua(const TovN_PoolingParamQua_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_AvePooling3x3S2_Neon_Qua(const TovN_PoolingParamQua_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_AvePooling5x4S4_Neon_Qua(const TovN_PoolingParamQua_Stru* p);

/// One value for each plane.
TOV_API tov::nn::NetStatus mf_TovN_GlobalPooling_Neon_FL(const TovN_PoolingParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_GlobalMaxPooling_Neon_Qua(const TovN_PoolingParamQua_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_GlobalAvePooling_Neon_Qua(const TovN_PoolingParamQua_Stru* p);

/// Any window. These read the input without pads.
TOV_API tov::nn::NetStatus mf_TovN_Pooling_C_FL(const float* in, int32_t inHeight, int32_t inWidth,
                                                int32_t inPlane, float* out, int32_t outChannels,
                                                int32_t outHeight, int32_t outWidth, int32_t outPlane,
                                                int32_t strideH, int32_t strideW, int32_t kernelH,
                                                int32_t kernelW, uint32_t type, int32_t top, int32_t left,
                                                int32_t countedTop, int32_t countedLeft,
                                                int32_t countedBottom, int32_t countedRight);
TOV_API tov::nn::NetStatus mf_TovN_MaxPoolingCommon_C_Qua(const tov::nn::TovN_Blob_Stru* in,
                                                          const tov::nn::TovN_Blob_Stru* out,
                                                          const tov::nn::TovN_Op_Stru* op);
TOV_API tov::nn::NetStatus mf_TovN_AvePoolingCommon_C_Qua(tov::nn::TovN_Net_Stru* net,
                                                          const tov::nn::TovN_Blob_Stru* in,
                                                          const tov::nn::TovN_Blob_Stru* out, uint32_t op);

/// The operator on floats and on bytes.
TOV_API tov::nn::NetStatus mf_TovN_PoolingCommon_Neon_FL(tov::nn::TovN_Net_Stru* net,
                                                         const tov::nn::TovN_Blob_Stru* in,
                                                         const tov::nn::TovN_Blob_Stru* out, uint32_t op);
TOV_API tov::nn::NetStatus mf_TovN_PoolingCommon_Neon_Qua(tov::nn::TovN_Net_Stru* net,
                                                          const tov::nn::TovN_Blob_Stru* in,
                                                          const tov::nn::TovN_Blob_Stru* out, uint32_t op);

TOV_C_END
