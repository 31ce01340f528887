/*
 * Works out how many places a sliding window takes over its input, and from that the output sizes
 * of convolution, pooling and their reverses. A Way holds one direction: it is checked for
 * plausible numbers, then its pads are resolved, and only then are its steps counted, since the
 * count includes the pads. Resolved pads go back into the operator's record. Pooling has several
 * rounding rules of its own and keeps its results in PoolingWay until every direction has
 * succeeded.
 */
#include <algorithm>

#include "nn/graph/shapes.h"

namespace tov::nn::shapes {
namespace {

enum PadType : uint32_t { kStoredPads = 0, kSameSize = 1, kNoPads = 2, kStoredPadsToo = 3 };

/// One direction of a window's way over its input.
struct Way {
    int64_t in, kernel, stride, dilation, begin, end;

    /// No real window has numbers this large. Operators count on it: products of two of them fit an int.
    bool plausible() const {
        constexpr int64_t kMost = 1 << 15;
        const auto between = [](int64_t least, int64_t v) { return v >= least && v <= kMost; };
        // A kernel as large as the input passes whatever its size, which global pooling relies on.
        // Zero strides pass too, so the divisions by the stride use div0.
        return (kernel == in || between(0, kernel)) && between(0, stride) && between(0, dilation) &&
               between(0, begin) && between(0, end);
    }
    // The span of a kernel with its gaps: 3 with dilation 2 covers 5 places.
    int64_t reach() const { return (kernel - 1) * dilation + 1; }
    // An input of 224 with kernel 7, stride 2 and pads 3 and 3 gives 223 / 2 + 1 = 112.
    int64_t steps() const { return div0(in + begin + end - reach(), stride) + 1; }

    /// False for an unknown type.
    bool resolve(uint32_t padType) {
        switch (padType) {
            case kStoredPads:
            case kStoredPadsToo:
                return true;
            case kSameSize: {
                const int64_t rest = in - div0(in, stride) * stride;
                // Pads just enough for one output per started stride. Input 5, kernel 3, stride 2
                // leaves rest 1 and total 2, hence 3 steps. The lower limit of 0 matters when the
                // stride exceeds the reach.
                const int64_t total = std::max<int64_t>(reach() - (rest ? rest : stride), 0);
                begin = total / 2;
                // An odd total puts the extra place at the end: 1 becomes 0 and 1.
                end = total - begin;
                return true;
            }
            case kNoPads:
                begin = end = 0;
                return true;
            default:
                return false;
        }
    }
};

/// Where the record keeps one direction of a pooling window.
struct PoolingWay {
    int64_t in;
    uint32_t kernel, stride;
    int32_t begin, end;
    int64_t out = 0;

    // Pooling has no dilation, so the reach equals the kernel.
    Way way() const { return {in, number(kernel), number(stride), 1, begin, end}; }
};

/// Sets `out` in each direction, and the pads where their type asks for it.
template <class Op>
NetStatus poolingSize(const Op& op, PoolingWay* ways, int count) {
    const auto padded = [](const PoolingWay& w) { return w.begin != 0 || w.end != 0; };
    // A pad in one direction switches on the stricter count for all of them under size rule 0.
    const bool anyPad = std::any_of(ways, ways + count, padded);
    for (int i = 0; i < count; ++i) {
        PoolingWay& w = ways[i];
        Way way = w.way();
        if (!way.plausible()) return NetStatus::badShape;
        const int64_t room = way.in + way.begin + way.end - way.kernel;
        if (op.size_rule == 0) {
            // The last window has to start inside the input or its first pad.
            w.out = div0(room + way.stride - 1, way.stride);
            if (!anyPad || w.out * way.stride < way.in + way.begin) ++w.out;
        } else if (op.size_rule >= 2 && op.size_rule <= 4) {
            // With room 5 and stride 2 this gives 3, or 4 in ceil mode. The pads stay as stored
            // and their type isn't consulted.
            w.out = div0(room + (op.ceil_mode ? way.stride - 1 : 0), way.stride) + 1;
        } else {
            if (!way.resolve(op.pad_type)) return refuse("Pooling: Invalid pad type!", NetStatus::invalid);
            w.begin = size(way.begin);
            w.end = size(way.end);
            w.out = way.steps();
        }
    }
    return NetStatus::ok;
}

/// A second output, of the places of maxima, has the size of the first.
template <class Op>
void shapeSecond(TovN_Net_Stru* net, const Op& op) {
    // Call this after the first output has its full size, depth included, because that is what
    // gets copied.
    if (TovN_Blob_Stru* const second = top(net, op, 1)) copyDims(top(net, op), second, 5);
}

/// Resolves the pads of the rows and columns in the record.
template <class Op>
NetStatus resolvePads(Op& op, Way& y, Way& x) {
    // Both directions are checked and resolved before the record is touched, so a refusal leaves
    // its pads as they were.
    if (!y.plausible() || !x.plausible()) return NetStatus::badShape;
    if (!y.resolve(op.pad_type) || !x.resolve(op.pad_type)) {
        return refuse("Invalid pad type!", NetStatus::invalid);
    }
    op.pad_top = size(y.begin);
    op.pad_bottom = size(y.end);
    op.pad_left = size(x.begin);
    op.pad_right = size(x.end);
    return NetStatus::ok;
}

template <class Op>
Way rows(const Op& op, int64_t in) {
    return {in, number(op.kernel_h), number(op.stride_h), number(op.dilation_h), op.pad_top, op.pad_bottom};
}
template <class Op>
Way columns(const Op& op, int64_t in) {
    return {in, number(op.kernel_w), number(op.stride_w), number(op.dilation_w), op.pad_left, op.pad_right};
}

}  // namespace

NetStatus convShape(TovN_Net_Stru* net, ConvOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    Way y = rows(op, in[2]), x = columns(op, in[3]);
    // The pads are resolved inside y and x as well, and the steps counted below depend on them.
    NN_TRY(resolvePads(op, y, x));
    set(top(net, op), in[0], number(op.num_output), y.steps(), x.steps());
    return NetStatus::ok;
}

NetStatus deconvShape(TovN_Net_Stru* net, DeConvOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    Way y = rows(op, in[2]), x = columns(op, in[3]);
    NN_TRY(resolvePads(op, y, x));
    // Inverts the count of steps: input 112, kernel 4, stride 2, pads 1 and 1 give 4 - 1 + 222 - 1
    // = 224. Entries 0 and 2 of output_pad then add rows, 1 and 3 columns.
    const auto spread = [](const Way& w) { return w.reach() - w.begin + (w.in - 1) * w.stride - w.end; };
    set(top(net, op), in[0], number(op.num_output), spread(y) + op.output_pad[0] + op.output_pad[2],
        spread(x) + op.output_pad[1] + op.output_pad[3]);
    return NetStatus::ok;
}

NetStatus conv3dShape(TovN_Net_Stru* net, Conv3dOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    Way y = rows(op, in[2]), x = columns(op, in[3]);
    Way z{in[4], number(op.kernel_d), number(op.stride_d), number(op.dilation_d), op.pad_front, op.pad_back};
    // Depth is checked before resolvePads, which already writes to the record.
    if (!z.plausible()) return NetStatus::badShape;
    NN_TRY(resolvePads(op, y, x));
    (void)z.resolve(op.pad_type);  // the type is known by now
    op.pad_front = size(z.begin);
    op.pad_back = size(z.end);
    set(top(net, op), in[0], number(op.num_output), y.steps(), x.steps());
    top(net, op)->dims[4] = size(z.steps());
    return NetStatus::ok;
}

NetStatus poolingShape(TovN_Net_Stru* net, PoolingOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    // A global window covers the whole plane, so its kernel is replaced in the record by the
    // input's size.
    if (op.global_pooling) {
        op.kernel_h = static_cast<uint32_t>(in[2]);
        op.kernel_w = static_cast<uint32_t>(in[3]);
    }
    PoolingWay ways[] = {{in[2], op.kernel_h, op.stride_h, op.pad_top, op.pad_bottom},
                         {in[3], op.kernel_w, op.stride_w, op.pad_left, op.pad_right}};
    NN_TRY(poolingSize(op, ways, 2));
    // The ways hold copies of the pads, so the record changes only after both directions have
    // succeeded.
    op.pad_top = ways[0].begin, op.pad_bottom = ways[0].end;
    op.pad_left = ways[1].begin, op.pad_right = ways[1].end;
    set(top(net, op), in[0], in[1], ways[0].out, ways[1].out);
    shapeSecond(net, op);
    return NetStatus::ok;
}

NetStatus pooling3dShape(TovN_Net_Stru* net, Pooling3DOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    if (op.global_pooling) {
        op.kernel_d = static_cast<uint32_t>(in[4]);
        op.kernel_h = static_cast<uint32_t>(in[2]);
        op.kernel_w = static_cast<uint32_t>(in[3]);
    }
    PoolingWay ways[] = {{in[4], op.kernel_d, op.stride_d, op.pad_front, op.pad_back},
                         {in[2], op.kernel_h, op.stride_h, op.pad_top, op.pad_bottom},
                         {in[3], op.kernel_w, op.stride_w, op.pad_left, op.pad_right}};
    NN_TRY(poolingSize(op, ways, 3));
    op.pad_front = ways[0].begin, op.pad_back = ways[0].end;
    op.pad_top = ways[1].begin, op.pad_bottom = ways[1].end;
    op.pad_left = ways[2].begin, op.pad_right = ways[2].end;
    set(top(net, op), in[0], in[1], ways[1].out, ways[2].out);
    // Depth is the first of the three ways here, and must be set before shapeSecond copies the
    // sizes.
    top(net, op)->dims[4] = size(ways[0].out);
    shapeSecond(net, op);
    return NetStatus::ok;
}

NetStatus unpoolingShape(TovN_Net_Stru* net, UnpoolingOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    // Missing sizes are worked out and stored in the record before sizedShape receives it: stride
    // 2, 112 rows and pad 1 give 223.
    if (op.out_h < 1 || op.out_w < 1) {
        op.out_h = size(int64_t{op.stride_h} * in[2] - op.pad_h);
        op.out_w = size(int64_t{op.stride_w} * in[3] - op.pad_w);
    }
    return sizedShape(net, op);
}

}  // namespace tov::nn::shapes
