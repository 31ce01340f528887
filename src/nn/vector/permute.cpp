#include "nn/vector/permute.h"

#include <algorithm>

#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

using Order = std::array<int, kAxes>;

/// What the first entries stand for.
Order completed(uint32_t given, const uint32_t* order) {
    const uint32_t second = given > 1 && given < 5 ? order[1] : 1;
    const uint32_t third = given > 2 && given < 5 ? order[2] : second == 1 ? 2 : 1;
    const bool known = second >= 1 && second <= 3 && third >= 1 && third <= 3 && second != third;
    if (!known) return {kAxisN, kAxisC, kAxisH, kAxisW, kAxisD};
    const int a = static_cast<int>(second), b = static_cast<int>(third);
    return {kAxisN, a, b, kAxisC + kAxisH + kAxisW - a - b, kAxisD};
}

/// What a routine says, by how many entries are given, and about missing data.
struct Lines {
    const char* routine;
    int one, two, more, failed;
    const char* inner;
    int data;
    const char *dataText, *failedText;
};

template <class T>
NetStatus permute(const Tensor<const T>& in, T* out, int outHeight, int outRow, int outPlane, uint32_t given,
                  const uint32_t* order, const Lines& l) {
    if (given > 0 && given < 5 && order[0] != 0) {
        return fail({l.routine, given == 1   ? l.one
                                : given == 2 ? l.two
                                             : l.more},
                    NetStatus::unsupported, "Error: Permute with N not supported.");
    }
    if (!in || !out) {
        return trace(fail({l.inner, l.data}, NetStatus::invalid, l.dataText,
                          static_cast<const void*>(in.data), static_cast<const void*>(out)),
                     {l.routine, l.failed}, l.failedText);
    }
    const View from = viewOf(in).turned(completed(given, order));
    if (from.size[kAxisH] != outHeight) return NetStatus::invalid;
    const int width = from.size[kAxisW];
    return copy(from, viewOf(planesAt(out, from.size[kAxisC], outHeight, width, outRow > 0 ? outRow : width,
                                      outPlane)));
}

}  // namespace

NetStatus mf_TovN_Permute_OpEnv_C_FL(const float* in, int32_t channels, int32_t height, int32_t width,
                                     int32_t plane, float* out, int32_t outHeight, int32_t outPlane,
                                     uint32_t given, const uint32_t* order) {
    constexpr Lines kLines{"mf_TovN_Permute_OpEnv_C_FL",
                           229,
                           255,
                           303,
                           322,
                           "mf_TovN_Permute_C_FL",
                           56,
                           "pfInData: %p, pfOutData: %p\n",
                           "Error: mf_TovN_Permute_C_FL."};
    return permute(planesAt(in, channels, height, width, width, plane), out, outHeight, 0, outPlane, given,
                   order, kLines);
}

NetStatus mf_TovN_Permute_OpEnv_C_Qua(const uint8_t* in, int32_t channels, int32_t height, int32_t width,
                                      int32_t row, int32_t plane, uint8_t* out, int32_t outHeight,
                                      int32_t outRow, int32_t outPlane, uint32_t given,
                                      const uint32_t* order) {
    constexpr Lines kLines{"mf_TovN_Permute_OpEnv_C_Qua",
                           97,
                           123,
                           171,
                           192,
                           "mf_TovN_Permute_C_Qua",
                           50,
                           "pucInData: %p, pucOutData: %p\n",
                           "Error: mf_TovN_Permute_C_Qua."};
    return permute(planesAt(in, channels, height, width, row, plane), out, outHeight, outRow, outPlane, given,
                   order, kLines);
}

NetStatus mf_TovN_Permute_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_Permute_OpEnv_Neon_run";
    const auto& op = *at<PermuteOp>(net, offset);
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    const bool floats = holds<float>(inBlob);
    if (!floats && !holds<uint8_t>(inBlob)) return kSkipped;
    uint32_t order[4];  // the record is packed
    std::copy_n(op.order, 4, order);
    const auto in = tensor<float>(inBlob), out = tensor<float>(outBlob);
    const auto bytesIn = tensor<uint8_t>(inBlob), bytesOut = tensor<uint8_t>(outBlob);
    const bool fits = in.n == out.n && view(inBlob).count() == view(outBlob).count();
    if (!fits) return out.n < 1 ? NetStatus::ok : NetStatus::invalid;
    for (int n = 0; n < out.n; ++n) {
        const NetStatus status =
            floats
                ? mf_TovN_Permute_OpEnv_C_FL(in ? in.planeAt(n, 0) : nullptr, in.c, in.h, in.w,
                                             static_cast<int32_t>(in.plane),
                                             out ? out.planeAt(n, 0) : nullptr, out.h,
                                             static_cast<int32_t>(out.plane), op.num_axes, order)
                : mf_TovN_Permute_OpEnv_C_Qua(
                      bytesIn ? bytesIn.planeAt(n, 0) : nullptr, in.c, in.h, in.w,
                      static_cast<int32_t>(bytesIn.row), static_cast<int32_t>(bytesIn.plane),
                      bytesOut ? bytesOut.planeAt(n, 0) : nullptr, out.h, static_cast<int32_t>(bytesOut.row),
                      static_cast<int32_t>(bytesOut.plane), op.num_axes, order);
        NN_TRY(trace(status, {kName, floats ? 429 : 399},
                     floats ? "Error: mf_TovN_Permute_OpEnv_C_FL." : "Error: mf_TovN_Permute_OpEnv_C_Qua."));
    }
    return NetStatus::ok;
}

namespace {

/// From one block to the next if `count` of them fill each image of the tensor, else 0.
ptrdiff_t blockPitch(const Tensor<float>& t, int64_t count, int64_t size) {
    const int64_t plane = int64_t{t.h} * t.w;
    if (size == plane && count == int64_t{t.c} * t.d) return t.plane;
    return t.plane == plane && t.item % size == 0 && t.item / size == count ? size : 0;
}

/// Takes what lies one behind the other as `rows` x `columns` blocks, and exchanges these two.
NetStatus transposeBlocks(const Tensor<float>& in, const Tensor<float>& out, int rows, int columns,
                          int64_t size) {
    if (!in || !out || in.n != out.n || rows < 1 || columns < 1 || size < 1) return NetStatus::invalid;
    const int64_t count = int64_t{rows} * columns;
    const ptrdiff_t from = blockPitch(in, count, size), to = blockPitch(out, count, size);
    if (from < 1 || to < 1) return NetStatus::invalid;
    for (int n = 0; n < in.n; ++n) {
        for (int64_t i = 0; i < count; ++i) {
            std::copy_n(in.planeAt(n, 0) + i * from, size,
                        out.planeAt(n, 0) + (i % columns * rows + i / columns) * to);
        }
    }
    return NetStatus::ok;
}

}  // namespace

/// Exchanges two axes of N, C, D, H, W: the second with the third, or the last two. Where the record counts
/// the axes itself, groups of channels are exchanged with the channels in them: whole planes move, whichever
/// of the axes they take.
NetStatus mf_TovN_Transpose_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<TransposeOp>(net, offset);
    std::array<int32_t, 5> perm;
    std::copy_n(op.perm, perm.size(), perm.begin());
    const bool planes = perm == std::array{0, 2, 1, 3, 4}, pixels = perm == std::array{0, 1, 2, 4, 3};
    if (!planes && !pixels) {
        return fail({"mf_TovN_Transpose_OpEnv_Neon_run", 108}, NetStatus::invalid,
                    "Unsupported perm in Transpose op.");
    }
    if (op.countsItsOwnAxes()) {
        const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
        const int32_t* const e = op.extents;
        return planes ? transposeBlocks(in, out, e[1], e[2], int64_t{e[3]} * e[4])
                      : transposeBlocks(in, out, e[3], e[4], int64_t{e[1]} * e[2]);
    }
    const Order order = planes ? Order{kAxisN, kAxisD, kAxisH, kAxisW, kAxisC}
                               : Order{kAxisN, kAxisC, kAxisW, kAxisH, kAxisD};
    return copy(view(bottom(net, op)).turned(order), view(top(net, op)));
}
