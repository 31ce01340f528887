#include "nn/graph/pooling_pads.h"

#include "nn/graph/ops.h"

namespace tov::nn {
namespace {

struct Pads {
    int32_t begin, end, countedBegin, countedEnd;
};

/// `stored`: the windows lie as the record says, and only input counts.
Pads padsOf(bool stored, int begin, int end, int in, int out, int kernel, int stride) {
    if (stored) return {begin, end, 0, 0};
    return {begin, (out - 1) * stride - in - begin + kernel, begin, end};
}

template <class Op>
bool storedPads(const Op& op) {
    return op.size_rule == 1 || (op.size_rule != 0 && op.exact_pads != 0);
}

}  // namespace
}  // namespace tov::nn

using namespace tov::nn;

void TovN_GetPoolingPads(TovN_Net_Stru* net, uint32_t offset, int32_t* left, int32_t* right, int32_t* top,
                         int32_t* bottom, int32_t* left0, int32_t* right0, int32_t* top0, int32_t* bottom0) {
    const auto& op = *at<PoolingOp>(net, offset);
    const int32_t *const in = blobAt(net, op.bottoms, 0)->dims, *const out = blobAt(net, op.tops, 0)->dims;
    const bool stored = storedPads(op);
    const Pads y = padsOf(stored, op.pad_top, op.pad_bottom, in[2], out[2], static_cast<int>(op.kernel_h),
                          static_cast<int>(op.stride_h));
    const Pads x = padsOf(stored, op.pad_left, op.pad_right, in[3], out[3], static_cast<int>(op.kernel_w),
                          static_cast<int>(op.stride_w));
    *left = x.begin, *right = x.end, *left0 = x.countedBegin, *right0 = x.countedEnd;
    *top = y.begin, *bottom = y.end, *top0 = y.countedBegin, *bottom0 = y.countedEnd;
}

void TovN_GetPooling3DPads(TovN_Net_Stru* net, uint32_t offset, int32_t* front, int32_t* back, int32_t* left,
                           int32_t* right, int32_t* top, int32_t* bottom, int32_t* front0, int32_t* back0,
                           int32_t* left0, int32_t* right0, int32_t* top0, int32_t* bottom0) {
    const auto& op = *at<Pooling3DOp>(net, offset);
    const int32_t *const in = blobAt(net, op.bottoms, 0)->dims, *const out = blobAt(net, op.tops, 0)->dims;
    const bool stored = storedPads(op);
    const Pads z = padsOf(stored, op.pad_front, op.pad_back, in[4], out[4], static_cast<int>(op.kernel_d),
                          static_cast<int>(op.stride_d));
    const Pads y = padsOf(stored, op.pad_top, op.pad_bottom, in[2], out[2], static_cast<int>(op.kernel_h),
                          static_cast<int>(op.stride_h));
    const Pads x = padsOf(stored, op.pad_left, op.pad_right, in[3], out[3], static_cast<int>(op.kernel_w),
                          static_cast<int>(op.stride_w));
    *front = z.begin, *back = z.end, *front0 = z.countedBegin, *back0 = z.countedEnd;
    *left = x.begin, *right = x.end, *left0 = x.countedBegin, *right0 = x.countedEnd;
    *top = y.begin, *bottom = y.end, *top0 = y.countedBegin, *bottom0 = y.countedEnd;
}
