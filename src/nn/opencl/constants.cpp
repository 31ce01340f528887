/*
 * Prepares constants in the net's parameter heap for the device: adds missing vectors, flattens
 * those with one number for each channel, turns floats into halves and pads with zeros. Both
 * converters go through padded(), where rearrange() fills new room before it frees the old. Until
 * then a blob's sizes and type must describe its present data, since the size to free is computed
 * from them.
 */
#include "nn/opencl/constants.h"

#include "nn/graph/lists.h"
#include "nn/graph/op_classes.h"

namespace tov::nn::opencl {
namespace {

constexpr uint32_t kUnit = 128;  ///< bytes that constants begin and end at

/// New room for four images' worth of elements at a time, as kernels may read them.
template <class T, class Convert>
NetStatus padded(TovN_Net_Stru* net, TovN_Blob_Stru& blob, Convert convert) {
    // Only dims[0] is rounded to fours, then the total to whole units. Halves of sizes 6 and 10:
    // 60 elements, room 60 / 6 * 8 = 80, and in units of 64 that makes 128. dims[0] must not be 0,
    // as it divides.
    const int64_t count = elementsOf(blob);
    const int64_t room = count / blob.dims[0] * up4(static_cast<uint32_t>(blob.dims[0]));
    constexpr int64_t kPerUnit = kUnit / sizeof(T);
    return rearrange<T>({net, 0, 0}, blob, static_cast<uint64_t>((room + kPerUnit - 1) / kPerUnit * kPerUnit),
                        [&](const float* from, T* to) { std::transform(from, from + count, to, convert); });
}

}  // namespace

int64_t elementsOf(const TovN_Blob_Stru& b) {
    int64_t count = 1;
    for (const int32_t size : b.dims) count *= size;
    return count;
}

NetStatus appendVector(const Call& c, int32_t count, float (*value)(const Call& c, int32_t i)) {
    const uint32_t blobOffset = TovN_NewBlob(c.net);
    const uint32_t position =
        blobOffset ? TovN_ParamHeapAlloc(c.net, kParameterHeap, static_cast<uint32_t>(count) * 4) : 0;
    TovN_List& list = c.record<TovN_Op_Stru>().consts;
    TovN_List grown{};
    if (position) TovN_CompactListInit(c.net, &grown, list.count + 1);
    // The operator's list is unchanged up to here. A null `grown.value` counts as a failure only
    // if the list had entries.
    if (!position || (list.count > 0 && !grown.value)) return NetStatus::noMemory;

    auto& blob = *at<TovN_Blob_Stru>(c.net, blobOffset);
    blob.layout = kVector;
    blob.data_type = kFloat32;
    blob.dims[0] = count;
    blob.location = position;
    for (int32_t i = 0; i < count; ++i) valuesOf<float>(c, blob)[i] = value(c, i);
    for (uint32_t i = 0; i < list.count; ++i) *entry(c.net, grown, i) = listAt(c.net, list, i);
    *entry(c.net, grown, list.count) = blobOffset;
    // Its entries have been copied by now, and `list` takes over the storage of `grown`.
    TovN_CompactListFree(c.net, &list);
    list = grown;
    return NetStatus::ok;
}

NetStatus ensureSlopes(const Call& c, uint32_t needed, uint32_t activation) {
    if (c.constants() < needed) return NetStatus::invalid;
    // More than needed means that slopes are there already. Only an exact match gets zeros, one
    // for each output channel.
    if (c.constants() > needed) return NetStatus::ok;
    if (activation >= kPrelu) return NetStatus::invalid;
    return appendVector(c, c.out().dims[1], [](const Call&, int32_t) { return 0.0f; });
}

NetStatus convertConstants(const Call& c, uint32_t vectors) {
    for (uint32_t i = 0; i < c.constants(); ++i) {
        TovN_Blob_Stru& blob = *c.constant(i);
        // Has to come before the padding, which rounds dims[0]: sizes 1 and 16 would ask for 4 *
        // 16 = 64 elements, sizes 16 and 1 ask for 16. The count of elements stays the same.
        if (i >= vectors) {
            blob.dims[0] = static_cast<int32_t>(elementsOf(blob));
            std::fill(blob.dims + 1, std::end(blob.dims), 1);
            blob.layout = kVector;
        } else if (blob.layout == kPlanes) {
            blob.layout = kWeights;
        }
        if (blob.data_type != kFloat32) continue;
        NN_TRY(c.type() == kFloat16 ? mf_TovN_OpEnv_Ocl_optimize_float2half(c.net, &blob)
                                    : mf_TovN_OpEnv_Ocl_optimize_align_data(c.net, &blob));
    }
    return NetStatus::ok;
}

bool sameSizes(const Call& c) {
    return std::equal(std::begin(c.in().dims), std::end(c.in().dims), c.out().dims) &&
           c.in().data_type == c.out().data_type;
}

}  // namespace tov::nn::opencl

using namespace tov::nn;
using namespace tov::nn::opencl;

NetStatus mf_TovN_OpEnv_Ocl_optimize_float2half(TovN_Net_Stru* net, TovN_Blob_Stru* constant) {
    NN_TRY(padded<uint16_t>(net, *constant, TovN_Ocl_FloatToHalf));
    // Set last, because rearrange() takes the size to free from the type: as halves, only half of
    // the old bytes would go back.
    constant->data_type = kFloat16;
    return NetStatus::ok;
}

NetStatus mf_TovN_OpEnv_Ocl_optimize_align_data(TovN_Net_Stru* net, TovN_Blob_Stru* constant) {
    const int64_t bytes = elementsOf(*constant) * elementBytes(constant->data_type);
    // 8 by 8 floats are 256 bytes and stay in place; 8 by 3 are 96 bytes and move to room for 128.
    if (constant->dims[0] % 4 == 0 && bytes % kUnit == 0) return NetStatus::ok;
    return padded<float>(net, *constant, [](float x) { return x; });
}
