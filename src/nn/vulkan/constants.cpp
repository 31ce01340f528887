/*
 * Turns float constants in the net's parameter heap into the layout and precision that the
 * operator works with. prepareVector() and prepareWeights() set the layout and give rearrange() a
 * fill step; it collects the values in a buffer and ends in replace(), which stores them at a new
 * place and points the blob there.
 */
#include "nn/vulkan/constants.h"

#include <algorithm>
#include <cstddef>

#include "nn/graph/heap.h"
#include "nn/graph/log.h"
#include "nn/vulkan/layouts.h"
#include "nn/vulkan/uploads.h"

namespace tov::nn::vulkan {

NetStatus replace(const Call& c, TovN_Blob_Stru& blob, const Buf<float>& values) {
    constexpr uint32_t kHeap = offsetof(TovN_Net_Stru, weight_heap);
    const uint32_t type = c.out().data_type, before = blob.location;
    // Measured while the blob still has its old type, because the heap gets the old size back
    // below.
    const int64_t had = storedBytes(blob), bytes = values.size() * elementBytes(type);
    if (bytes > INT32_MAX) return NetStatus::noMemory;
    // The old place is freed only after the copy, so a full heap leaves the blob's location and
    // type as they were.
    const uint32_t position = TovN_ParamHeapAlloc(c.net, kHeap, static_cast<uint32_t>(bytes));
    if (!position) return NetStatus::noMemory;
    void* const to = reinterpret_cast<void*>(c.net->weight_base + position);
    if (type == kFloat16) {
        TovN_Vk_FloatToHalfArray(static_cast<uint16_t*>(to), values.data(), static_cast<int>(values.size()));
    } else {
        std::copy(values.begin(), values.end(), static_cast<float*>(to));
    }
    TovN_ParamHeapFree(c.net, kHeap, before, static_cast<uint32_t>(had));
    blob.location = position;
    blob.data_type = type;
    return NetStatus::ok;
}

NetStatus prepareVector(const Call& c, TovN_Blob_Stru* blob) {
    if (!blob) return NetStatus::ok;
    const int64_t count = storedBytes(*blob) / int64_t{sizeof(float)};
    blob->layout = kVector;
    std::fill(std::begin(blob->dims), std::end(blob->dims), 1);
    blob->dims[0] = static_cast<int32_t>(count);
    if (c.out().data_type == blob->data_type) return NetStatus::ok;
    return rearrange(c, *blob, count, [&](const float* from, float* to) { std::copy_n(from, count, to); });
}

NetStatus prepareWeights(const Call& c, TovN_Blob_Stru& blob, int32_t kw, int32_t kh) {
    const int32_t oc = blob.dims[0], ic = blob.dims[1];
    blob.layout = kWeights;
    // Both channel counts are rounded up to fours: 3 x 3 pixels with 3 channels in and 10 out take
    // 9 * 1 * 3 * 16 = 432 floats for 270 weights.
    const int64_t count = int64_t{kw} * kh * ((ic + 3) / 4) * ((oc + 3) / 4) * 16;
    return rearrange(c, blob, count,
                     [&](const float* from, float* to) { ReorderWeight(to, from, kw, kh, ic, oc); });
}

NetStatus requirePlain(const Call& c, const char* message) {
    if (c.in().layout != TOVN_LAYOUT_NCHW) {
        logMessage("%s\n", message);
        return NetStatus::unsupported;
    }
    c.out().layout = TOVN_LAYOUT_NCHW;
    return NetStatus::ok;
}

}  // namespace tov::nn::vulkan
