/*
 * Works out output sizes for operators that normalise, reduce or multiply along axes, and for a
 * few whose size is fixed by their record. Sizes are kept as N, C, H, W, D and written to the dims
 * of the output blob. The softmax function also leaves two loop counts in the record before a
 * shared helper sets its output.
 */
#include "nn/graph/shapes.h"

namespace tov::nn::shapes {
namespace {

constexpr NetStatus kUnknownAxis = NetStatus::noDevice;

}  // namespace

NetStatus softmaxShape(TovN_Net_Stru* net, SoftmaxOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    const int64_t n = in[0], c = in[1], h = in[2], w = in[3], d = in[4];
    const auto around = [&](int64_t outer, int64_t inner) {
        op.outer = size(outer);
        op.inner = size(inner);
    };
    const bool volume = d != 1;
    switch (op.axis) {
        case 0:
            if (volume) return refuse("Unsupported axis in Softmax op!", kUnknownAxis);
            around(1, size(c * h) * w);
            break;
        case 1:
            around(n, size(h * w) * d);
            break;
        case 2:
            // Depth lies between C and H in memory, so it counts as outer for axes 2 and 3. With
            // N=2, C=3, D=4, H=5, W=6, axis 2 gives outer 24 and inner 6.
            around(size(n * c) * d, w);
            break;
        case 3:
            around(size(size(n * c) * d) * h, 1);
            break;
        case 4:
            if (!volume) return NetStatus::invalid;
            around(n * c, h * w);
            break;
        default:
            return refuse("Unsupported axis in Softmax op!", kUnknownAxis);
    }
    return volume ? sameVolume(net, op) : samePlanes(net, op);
}

NetStatus meanShape(TovN_Net_Stru* net, MeanOp& op) {
    set(top(net, op), op.out_dims[0], op.out_dims[1], op.out_dims[2], op.out_dims[3]);
    return NetStatus::ok;
}

NetStatus reductionShape(TovN_Net_Stru* net, ReductionOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    const auto reduces = [&](uint32_t c, uint32_t plane) {
        return op.reduce_n == 0 && op.reduce_c == c && op.reduce_h == plane && op.reduce_w == plane &&
               op.reduce_d == 0;
    };
    if (reduces(1, 0)) {
        set(top(net, op), in[0], 1, in[2], in[3]);
    } else if (reduces(0, 1)) {
        set(top(net, op), in[0], in[1], 1, 1);
    } else {
        return refuse("Unsupport attribute of axis in ReductionOp.", NetStatus::invalid);
    }
    // The call to set carries only N, C, H and W, so depth has to be passed on separately.
    top(net, op)->dims[4] = in[4];
    return NetStatus::ok;
}

NetStatus innerProductShape(TovN_Net_Stru* net, InnerProductOp& op) {
    set(top(net, op), bottom(net, op)->dims[0], op.out_dims[1], op.out_dims[2], op.out_dims[3]);
    return NetStatus::ok;
}

NetStatus matMulShape(TovN_Net_Stru* net, MatMulOp& op) {
    const int32_t *const a = bottom(net, op)->dims, *const b = bottom(net, op, 1)->dims;
    // Matrices are multiplied pair by pair, so both inputs need the same N and C. Sizes 2x3x4x5
    // and 2x3x5x6 give 2x3x4x6.
    if (a[0] != b[0] || a[1] != b[1]) return NetStatus::invalid;
    set(top(net, op), a[0], a[1], a[2], b[3]);
    return NetStatus::ok;
}

NetStatus lstmShape(TovN_Net_Stru* net, LSTMOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    set(top(net, op), in[0], in[1], in[2], op.hidden_size);
    return NetStatus::ok;
}

NetStatus priorboxShape(TovN_Net_Stru* net, PriorboxOp& op) {
    const int32_t* const in = bottom(net, op)->dims;
    // Each cell of the input plane has num_priors boxes of four numbers: 38x38 cells with 4 priors
    // make 5776 boxes and an output C, H of 2, 23104.
    const int64_t boxes = size(int64_t{in[2]} * in[3]) * int64_t{op.num_priors};
    if (boxes < 1) return refuse("dimsize must be positive.", NetStatus::invalid);
    set(top(net, op), 1, 2, 4 * int64_t{size(boxes)}, 1);
    return NetStatus::ok;
}

NetStatus detectionOutputShape(TovN_Net_Stru* net, DetectionOutputOp& op) {
    set(top(net, op), 1, 1, op.keep_top_k, 7);
    return NetStatus::ok;
}

}  // namespace tov::nn::shapes
