// Operators that combine tensors element by element. The kernels treat one image.
#pragma once

#include "nn/graph/graph.h"
#include "tovalin/export.h"

/// The tensors of one image: every one as large as the output, or a single pixel for each channel.
struct TovN_EltwiseParam_Stru {
    static constexpr int kMostInputs = 20;
    struct Size {
        int32_t c, h, w;
    };
    int32_t count;
    Size size[kMostInputs];
    const void* in[kMostInputs];
    void* out;
    int32_t c, h, w;
    int32_t pitch;  ///< floats in a plane, or bytes in a row
    union {
        struct {
            const float *addend, *factor;  ///< one for each channel
        } floats;
        struct {
            int32_t multiplier[kMostInputs];
            int32_t shift;
            int32_t zero[kMostInputs];
            int32_t outZero;
            float* scratch;  ///< not needed: sums stay in registers
        } bytes;
    };
};

TOV_C_BEGIN

TOV_API tov::nn::NetStatus mf_TovN_EltwiseCommon_Neon_FL(tov::nn::TovN_Net_Stru* net,
                                                         const tov::nn::TovN_Op_Stru* op,
                                                         const tov::nn::TovN_Blob_Stru* out);
TOV_API tov::nn::NetStatus mf_TovN_Eltwise_Neon_Qua(tov::nn::TovN_Net_Stru* net,
                                                    const tov::nn::TovN_Op_Stru* op,
                                                    const tov::nn::TovN_Blob_Stru* out, uint32_t openv);

/// One input, and a number for each channel.
TOV_API tov::nn::NetStatus mf_TovN_EltwiseMULConst_Neon_FL(const TovN_EltwiseParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_EltwiseSumConst_Neon_FL(const TovN_EltwiseParam_Stru* p);
/// At least two inputs.
TOV_API tov::nn::NetStatus mf_TovN_EltwiseMUL_Neon_FL(const TovN_EltwiseParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_EltwiseMUL_Inp1x1_Neon_FL(const TovN_EltwiseParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_EltwiseSum_Neon_FL(const TovN_EltwiseParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_EltwiseMAX_Neon_FL(const TovN_EltwiseParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_EltwiseMUL_Neon_Quant(const TovN_EltwiseParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_EltwiseMUL_Inp1x1_Neon_Quant(const TovN_EltwiseParam_Stru* p);
TOV_API tov::nn::NetStatus mf_TovN_EltwiseSum_Neon_Quant(const TovN_EltwiseParam_Stru* p);

TOV_C_END
