// For the converter: an operator's constants in the layout that shaders read, and in its precision. They come
// from the parameter heap of the net; a full heap is noMemory.
#pragma once

#include "base/buf.h"
#include "nn/vulkan/op.h"

namespace tov::nn::vulkan {

/// Stores a constant's new values, as halves if the operator works on those.
NetStatus replace(const Call& c, TovN_Blob_Stru& blob, const Buf<float>& values);

/// A constant with a number for each channel; null is fine.
NetStatus prepareVector(const Call& c, TovN_Blob_Stru* blob);
/// Weights for convolutions in one group.
NetStatus prepareWeights(const Call& c, TovN_Blob_Stru& blob, int32_t kw, int32_t kh);

/// Says `message` if the input isn't stored plainly; else the output is, too.
NetStatus requirePlain(const Call& c, const char* message);

/// Gives a constant of floats `count` new ones, all 0 before fill(old values, new values).
template <class F>
NetStatus rearrange(const Call& c, TovN_Blob_Stru& blob, int64_t count, F fill) {
    if (blob.data_type != kFloat32) return NetStatus::invalid;
    const auto values = Buf<float>::zeroed(count);
    if (!values) return NetStatus::noMemory;
    fill(reinterpret_cast<const float*>(c.net->weight_base + blob.location), values.data());
    return replace(c, blob, values);
}

}  // namespace tov::nn::vulkan
