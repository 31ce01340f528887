// What the converter does for convolutions.
#include <algorithm>

#include "nn/vulkan/constants.h"
#include "nn/vulkan/conv.h"
#include "nn/vulkan/layouts.h"
#include "nn/vulkan/uploads.h"

namespace tov::nn::vulkan {
namespace {

// Rounds up to whole groups of four channels: 5 gives 8, 8 stays 8, and 0 stays 0.
constexpr int32_t up4(int32_t x) { return (x + 3) / 4 * 4; }

/// Only whole groups of channels are transformed, so the last ones are filled up with kernels of zeros.
NetStatus prepareTiles(const Call& c, TovN_Blob_Stru& weights) {
    constexpr int kTaps = 9, kPlaces = 16;
    // With 6 outputs and 3 inputs, `outs` is 8 and `ins` is 4. The filled-up copy then has 8 * 4 *
    // 9 = 288 floats, and the transformed weights have 8 * 4 * 16 = 512.
    const int32_t oc = weights.dims[0], ic = weights.dims[1], outs = up4(oc), ins = up4(ic);
    const auto whole = Buf<float>::zeroed(int64_t{outs} * ins * kTaps);
    if (!whole) return NetStatus::noMemory;
    weights.layout = kWeights;
    return rearrange(c, weights, int64_t{outs} * ins * kPlaces, [&](const float* from, float* to) {
        for (int32_t o = 0; o < oc; ++o) {
            // The source is packed with `ic` kernels for each output, the copy with `ins`, so the
            // two strides differ. What lies between them, and the rows from `oc` on, keeps the
            // zeros of the allocation.
            std::copy_n(from + ptrdiff_t{o} * ic * kTaps, ptrdiff_t{ic} * kTaps,
                        whole.data() + ptrdiff_t{o} * ins * kTaps);
        }
        TransformWinograd_Buffer(to, whole.data(), 3, 3, ins, outs);
    });
}

NetStatus prepareGroups(const Call& c, TovN_Blob_Stru& weights) {
    const int32_t oc = weights.dims[0], ic = weights.dims[1], kh = weights.dims[2], kw = weights.dims[3];
    weights.layout = kWeights;
    // Only the outputs are rounded up here; `ic` counts as it is.
    return rearrange(c, weights, int64_t{kw} * kh * ic * up4(oc), [&](const float* from, float* to) {
        ReorderDepthwiseWeight_Buffer(to, from, kw, kh, ic, oc);
    });
}

/// Reserves room that only this operator needs: later ones may share it.
NetStatus reserve(const Call& c, TovN_Blob_Stru size, uint32_t& record) {
    NN_TRY(TovN_Pool_VulkanAssign(c.net, c.pool, size));
    // Locations of the pool count from 1, the records in the state from 0.
    record = size.location - 1;
    return NetStatus::ok;
}

/// The larger of the real border and one of a pixel around an even size.
TovN_Blob_Stru paddedForTiles(const ConvOp& op, const TovN_Blob_Stru& in) {
    // A side of 5 with a pixel of border at each end gives 7, but its tiles need (5 + 1) / 2 * 2 +
    // 2 = 8, so 8 is reserved. A side of 6 gives 8 both ways.
    TovN_Blob_Stru wide = padded(op, in);
    for (const int axis : {2, 3})
        wide.dims[axis] = std::max(wide.dims[axis], (in.dims[axis] + 1) / 2 * 2 + 2);
    return wide;
}

}  // namespace

NetStatus Conv::prepare(const Call& c) {
    const auto& op = c.record<ConvOp>();
    TovN_Blob_Stru* const weights = c.constant(0);
    if (!weights) return NetStatus::invalid;
    // The order of these cases matches `usesTiles`, which demands a group of 1. A grouped 3 x 3
    // kernel therefore lands in the second case, and the plain rearrangement takes whatever
    // remains.
    NN_TRY(usesTiles(op)   ? prepareTiles(c, *weights)
           : op.group >= 2 ? prepareGroups(c, *weights)
                           : prepareWeights(c, *weights, weights->dims[3], weights->dims[2]));
    return op.bias_term ? prepareVector(c, c.constant(1)) : NetStatus::ok;
}

NetStatus Conv::plan(const Call& c) {
    const auto& op = c.record<ConvOp>();
    auto& state = c.state<State>();
    state.has_padding = hasPads(op);
    uint32_t padding = 0, transformed = 0, product = 0, third = 0;
    const auto giveBack = [&](uint32_t record) { (void)TovN_Pool_VulkanUnassign(c.net, c.pool, record); };
    const bool tiles = usesTiles(op);
    if (state.has_padding) {
        NN_TRY(reserve(c, tiles ? paddedForTiles(op, c.in()) : padded(op, c.in()), padding));
        state.padded_record = padding;
    }
    // The border's record is still held here, so neither of these two can share its room. Both are
    // also reserved before either goes back, which keeps them apart from each other.
    if (tiles) {
        // While a pass reads one of these, it writes the next.
        NN_TRY(reserve(c, tilesOf(c.in(), c.out()), transformed));
        NN_TRY(reserve(c, tilesOf(c.out(), c.out()), product));
        state.transformed_record = transformed;
        state.product_record = product;
        giveBack(transformed);
        giveBack(product);
    }
    if (state.has_padding) giveBack(padding);
    if (!tiles) return NetStatus::ok;
    // The earlier records have gone back by now, so this one doesn't have to lie apart from them.
    NN_TRY(reserve(c, paddedForTiles(op, c.in()), third));
    state.third_record = third;
    giveBack(third);
    return NetStatus::ok;
}

}  // namespace tov::nn::vulkan
