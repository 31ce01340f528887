// For the converter: an operator's constants as the device's kernels read them. They come from the parameter
// heap of the net; a full heap is noMemory.
#pragma once

#include <cstddef>

#include "nn/graph/heap.h"
#include "nn/opencl/op.h"

namespace tov::nn::opencl {

constexpr uint32_t kParameterHeap = offsetof(TovN_Net_Stru, weight_heap);

template <class T>
T* valuesOf(const Call& c, const TovN_Blob_Stru& constant) {
    return reinterpret_cast<T*>(c.net->weight_base + constant.location);
}

int64_t elementsOf(const TovN_Blob_Stru& blob);

/// Gives a constant new room for `bytes`, cleared, and the old one back once fill(old values, new values) has
/// run.
template <class T, class F>
NetStatus rearrange(const Call& c, TovN_Blob_Stru& blob, uint64_t count, F fill) {
    const uint64_t bytes = count * sizeof(T);
    const uint32_t before = blob.location,
                   had = static_cast<uint32_t>(elementsOf(blob)) * elementBytes(blob.data_type);
    const uint32_t position =
        bytes <= INT32_MAX ? TovN_ParamHeapAlloc(c.net, kParameterHeap, static_cast<uint32_t>(bytes)) : 0;
    if (!position) return NetStatus::noMemory;
    T* const to = reinterpret_cast<T*>(c.net->weight_base + position);
    std::fill_n(to, count, T{});
    fill(valuesOf<const float>(c, blob), to);
    TovN_ParamHeapFree(c.net, kParameterHeap, before, had);
    blob.location = position;
    return NetStatus::ok;
}

/// Appends a constant with value(i) for each channel i.
NetStatus appendVector(const Call& c, int32_t count, float (*value)(const Call& c, int32_t i));
/// Slopes of 0 behind `needed` constants, if the operator has no more than these. Other activations than the
/// rectifiers bring their own.
NetStatus ensureSlopes(const Call& c, uint32_t needed, uint32_t activation);
/// Brings all constants to the output's precision and alignment, the ones from `vectors` on as one number for
/// each channel. The last step of a prepare().
NetStatus convertConstants(const Call& c, uint32_t vectors = 0);

/// prepare() of operators that bring their constants, at least as many as this.
template <class Self, uint32_t kLeast>
NetStatus prepareWithConstants(const Call& c) {
    return Self::fits(c) && c.constants() >= kLeast ? convertConstants(c) : NetStatus::invalid;
}

/// Whether the first input and output have the same type and sizes.
bool sameSizes(const Call& c);

}  // namespace tov::nn::opencl

TOV_C_BEGIN

TOV_API tov::nn::NetStatus mf_TovN_OpEnv_Ocl_optimize_float2half(tov::nn::TovN_Net_Stru* net,
                                                                 tov::nn::TovN_Blob_Stru* constant);
TOV_API tov::nn::NetStatus mf_TovN_OpEnv_Ocl_optimize_align_data(tov::nn::TovN_Net_Stru* net,
                                                                 tov::nn::TovN_Blob_Stru* constant);

TOV_C_END
