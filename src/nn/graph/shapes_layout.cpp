/*
 * Works out output sizes for operators that reorder, join, cut or repeat tensors, and for
 * elementwise ones that stretch their inputs. Each function reads sizes from its record or input
 * blobs, so those must be settled before the call. Several also store in the record what follows
 * from the sizes, such as strides, slice lengths or loop counts. Blobs keep depth as their fifth
 * size though it precedes the rows in memory, so the code for volumes translates between the two
 * orders.
 */
#include <algorithm>
#include <array>
#include <utility>

#include "nn/graph/log.h"
#include "nn/graph/move.h"
#include "nn/graph/requant.h"
#include "nn/graph/shapes.h"

namespace tov::nn::shapes {
namespace {

/// The distances of N, C, H and W in a dense tensor.
void stridesOf(const TovN_Blob_Stru* blob, int32_t* strides) {
    const int64_t plane = int64_t{blob->dims[2]} * blob->dims[3];
    // A 2x3x4x5 tensor has the strides 60, 20, 5 and 1.
    const int64_t steps[] = {product(blob->dims[1], plane), plane, blob->dims[3], 1};
    for (int i = 0; i < 4; ++i) strides[i] = size(steps[i]);
}

/// The product of the sizes from axis `first` up to `last`, exclusive, in the order of memory.
int32_t sizeBetween(const std::array<int, 5>& order, const int32_t* dims, int first, int last) {
    // An empty range gives 1, which is what a slice along the first or last axis needs for its
    // outer or inner count.
    int64_t n = 1;
    for (int i = first; i < last; ++i) n = size(n * dims[order[i]]);
    return size(n);
}

/// Whether `order` names each of four axes. One that comes twice would lead beyond the input.
template <class T>
bool isOrder(const T* order) {
    // This also rules out negative and larger numbers, so callers may index dims with the entries
    // once the check has passed.
    constexpr T kAll[] = {0, 1, 2, 3};
    return std::is_permutation(order, order + 4, kAll);
}

/// Joins all inputs along `axis`; the output's `axes` first sizes come from the first one.
template <class Op>
NetStatus joined(TovN_Net_Stru* net, const Op& op, uint32_t axis, int axes) {
    if (axis >= kAxes) return NetStatus::invalid;
    TovN_Blob_Stru* const out = top(net, op);
    // The copy comes first because the sum starts from the size it leaves in the output. Inputs
    // with 8, 16 and 8 along the axis give 32.
    copyDims(bottom(net, op), out, axes);
    int64_t sum = out->dims[axis];
    for (uint32_t i = 1; i < op.bottoms.count; ++i) sum += bottom(net, op, i)->dims[axis];
    out->dims[axis] = size(sum);
    return NetStatus::ok;
}

}  // namespace

NetStatus inputShape(TovN_Net_Stru* net, InputOp& op) {
    std::copy_n(op.dims, 5, top(net, op)->dims);
    return NetStatus::ok;
}
NetStatus outputShape(TovN_Net_Stru* net, OutputOp& op) {
    // Here the sizes flow the other way, from the blob into the record.
    std::copy_n(bottom(net, op)->dims, 5, op.dims);
    return NetStatus::ok;
}

NetStatus flattenShape(TovN_Net_Stru* net, FlattenOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    set(top(net, op), in[0], size(int64_t{in[1]} * in[2]) * int64_t{in[3]}, 1, 1);
    return NetStatus::ok;
}

NetStatus squeezeShape(TovN_Net_Stru* net, SqueezeOp& op) {
    set(top(net, op), op.shape[0], op.shape[1], op.shape[2], op.shape[3]);
    return NetStatus::ok;
}

// In op.shape a 0 keeps the input's size and a -1 takes whatever is left. Input 2x3x4x5 holds 120
// values; shape 0, -1, 5, 2 has a known product of 20, so the output is 2x6x5x2.
NetStatus reshapeShape(TovN_Net_Stru* net, ReshapeOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    int64_t known = 1, total = 1;
    for (int i = 0; i < 4; ++i) {
        if (op.shape[i] == 0) op.shape[i] = in[i];
        known = product(known, op.shape[i] == -1 ? 1 : op.shape[i]);
        total = product(total, in[i]);
    }
    // An empty axis kept by a 0 makes the known product zero, hence div0 instead of a plain
    // division.
    const int32_t rest = size(div0(total, known));
    for (int32_t& s : op.shape) s = s == -1 ? rest : s;
    if (op.shape_d == -1) op.shape_d = rest;

    TovN_Blob_Stru* const out = top(net, op);
    set(out, op.shape[0], op.shape[1], op.shape[2], op.shape[3]);
    if (op.shape_d == 0) return NetStatus::ok;
    if (op.reorder == TOVN_LAYOUT_NCDHW || op.reorder == TOVN_LAYOUT_NDHWC) {
        out->dims[4] = op.shape_d;
    } else {
        // Layouts without a depth axis fold it into the channels: C=8 with shape_d 2 becomes 16.
        out->dims[1] = size(int64_t{out->dims[1]} * op.shape_d);
    }
    return NetStatus::ok;
}

NetStatus permuteShape(TovN_Net_Stru* net, PermuteOp& op) {
    const TovN_Blob_Stru* const in = bottom(net, op);
    TovN_Blob_Stru* const out = top(net, op);
    // This must precede the loop, which uses the entries as indices into the input's sizes.
    if (!isOrder(op.order)) return NetStatus::invalid;
    int64_t count = 1;
    for (int i = 0; i < 4; ++i) {
        out->dims[i] = in->dims[op.order[i]];
        count = product(count, out->dims[i]);
    }
    stridesOf(in, op.in_strides);
    // The output strides depend on the sizes that the loop has just written.
    stridesOf(out, op.out_strides);
    op.count = size(count);
    return NetStatus::ok;
}

NetStatus transposeShape(TovN_Net_Stru* net, TransposeOp& op) {
    using Order = std::array<int32_t, 5>;
    // Axes in the order of memory: N, C, D, H, W. The outputs of these orders have five axes.
    static constexpr Order kVolumes[] = {{0, 1, 2, 4, 3}, {0, 2, 1, 3, 4}, {0, 2, 4, 1, 3}};
    // Turns a place in the order of memory into an index of dims. For the order 0, 2, 1, 3, 4 the
    // output's C is the input's D and its D is the input's C.
    static constexpr int kFromMemory[] = {kAxisN, kAxisC, kAxisD, kAxisH, kAxisW};
    Order perm;
    std::copy_n(op.perm, 5, perm.begin());
    const int32_t* const in = bottom(net, op)->dims;
    int32_t* const out = top(net, op)->dims;
    if (std::find(std::begin(kVolumes), std::end(kVolumes), perm) != std::end(kVolumes)) {
        for (int i = 0; i < 5; ++i) out[kFromMemory[i]] = in[kFromMemory[perm[i]]];
    } else if (perm[4] == 0) {
        if (!isOrder(op.perm)) return NetStatus::invalid;
        for (int i = 0; i < 4; ++i) out[i] = in[perm[i]];
    } else {
        logMessage("Unsupported perm in Transpose op.\n");
    }
    return NetStatus::ok;
}

NetStatus tileShape(TovN_Net_Stru* net, TileOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    TovN_Blob_Stru* const out = top(net, op);
    // One repeat other than 0 is enough to make the repeats decide: 1x3x4x4 with 1, 2, 1, 1 gives
    // 1x6x4x4. If all four are 0, the record's own shape is used.
    const bool repeated = std::any_of(op.repeats, op.repeats + 4, [](int32_t r) { return r != 0; });
    if (repeated) {
        for (int i = 0; i < 4; ++i) out->dims[i] = size(int64_t{in[i]} * op.repeats[i]);
    } else {
        set(out, op.shape[0], op.shape[1], op.shape[2], op.shape[3]);
        out->dims[4] = op.shape_d ? op.shape_d : 1;
    }
    return NetStatus::ok;
}

NetStatus concatShape(TovN_Net_Stru* net, ConcatOp& op) { return joined(net, op, op.axis, 5); }
NetStatus shuffChannelConcatShape(TovN_Net_Stru* net, ShuffChannelConcatOp& op) {
    return joined(net, op, op.concat_axis, 4);
}

NetStatus eltwiseShape(TovN_Net_Stru* net, EltwiseOp& op) {
    int32_t largest[5] = {};
    for (uint32_t i = 0; i < op.bottoms.count; ++i) {
        const int32_t* const in = bottom(net, op, i)->dims;
        // Each axis takes the largest size among the inputs, so 1x8x1x1 and 1x8x16x16 give
        // 1x8x16x16.
        for (int j = 0; j < 5; ++j) largest[j] = std::max(largest[j], in[j]);
    }
    std::copy_n(largest, 5, top(net, op)->dims);
    if (bottom(net, op)->dims[0] == largest[0]) return NetStatus::ok;
    return refuse("input batch size must be same size.", NetStatus::badShape);
}

NetStatus sliceShape(TovN_Net_Stru* net, SliceOp& op) {
    constexpr uint32_t kMost = 10;
    // Slices and outputs both index op.sizes, so both counts are bounded before the loops run.
    if (op.axis >= kAxes || op.num_slices > kMost || op.tops.count > kMost) return NetStatus::invalid;
    const TovN_Blob_Stru* const in = bottom(net, op);
    const int32_t whole = in->dims[op.axis];
    const bool pointed = op.slice_points[0] != 0 || op.slice_points[1] != 0;
    int64_t from = 0;
    for (uint32_t k = 0; k < op.num_slices; ++k) {
        // A slice point is where slice k ends and the next begins; the last slice runs to the end.
        // Size 10 with points 3 and 7 gives 3, 4, 3, while three slices without points get 10 / 3
        // = 3 each.
        const int64_t to = k + 1 < op.num_slices ? op.slice_points[k] : whole;
        op.sizes[k] = pointed ? size(to - from) : whole / static_cast<int32_t>(op.num_slices);
        from = to;
    }
    const bool volume = in->dims[4] != 1;
    for (uint32_t j = 0; j < op.tops.count; ++j) {
        copyDims(in, top(net, op, j), volume ? 5 : 4);
        top(net, op, j)->dims[op.axis] = op.sizes[j];
    }

    constexpr std::array<int, 5> kPlanes{kAxisN, kAxisC, kAxisH, kAxisW, kAxisD};
    constexpr std::array<int, 5> kVolumes{kAxisN, kAxisC, kAxisD, kAxisH, kAxisW};
    if (volume && op.axis == kAxisN) return NetStatus::unsupported;
    const std::array<int, 5>& order = volume ? kVolumes : kPlanes;
    const auto place =
        static_cast<int>(std::find(order.begin(), order.end(), static_cast<int>(op.axis)) - order.begin());
    // The counts cover the axes before and after the cut one in memory. A 2x8x4x5 tensor cut along
    // C has outer 2 and inner 20; with depth 3 the inner count is 60.
    op.outer = sizeBetween(order, in->dims, 0, place);
    op.inner = sizeBetween(order, in->dims, place + 1, volume ? 5 : 4);
    return NetStatus::ok;
}

NetStatus strideSliceShape(TovN_Net_Stru* net, StrideSliceOp& op) {
    copyDims(bottom(net, op), top(net, op), 5);
    // `axes` only says which axes are cut; their numbers lie at the axes' own places.
    for (const int32_t a : op.axes) {
        // A negative entry marks an unused slot.
        if (a < 0) continue;
        if (a >= kAxes) return NetStatus::invalid;
        // Adding the stride less one rounds the division up for a positive stride. From 1 to 8 by
        // 3 gives 9 / 3 = 3, for the places 1, 4 and 7.
        const int64_t way = int64_t{op.end[a]} - 1 - op.begin[a] + op.strides[a];
        top(net, op)->dims[a] = size(div0<int64_t>(way, op.strides[a]));
    }
    return NetStatus::ok;
}

NetStatus axpyShape(TovN_Net_Stru* net, AxpyOp& op) {
    // N and C come from the first input, while rows and columns take the larger of the two, so a
    // 1x1 plane can go with a full one.
    const int32_t *const a = bottom(net, op)->dims, *const b = bottom(net, op, 1)->dims;
    set(top(net, op), a[0], a[1], std::max(a[2], b[2]), std::max(a[3], b[3]));
    return NetStatus::ok;
}

NetStatus constExpandShape(TovN_Net_Stru* net, ConstExpandOp& op) {
    if (op.axis != kAxisC) return refuse("Unsupported axis in ConstExpand.", NetStatus::unsupported);
    const TovN_Blob_Stru* const in = bottom(net, op);
    copyDims(in, top(net, op), 5);
    top(net, op)->dims[1] = size(int64_t{in->dims[1]} + op.count);
    return NetStatus::ok;
}

}  // namespace tov::nn::shapes
