// Shares that add up to 1 along an axis. A line is what is normalised together; neighbouring lines are
// treated side by side, so that every pass goes through memory in order.
#include <algorithm>
#include <cstring>
#include <limits>

#include "base/numeric.h"
#include "nn/vector/exponential.h"
#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

/// As the field `axis` has them.
enum AxisCode : uint32_t { kChannels = 1, kRows = 2, kColumns = 3 };

/// How many lines are treated at a time: their values stay in the cache.
constexpr int kStrip = 256;

/// Lines of `count` elements, `step` apart.
struct Lines {
    // Elements that share one sum.
    int count;
    // Counted in elements, not bytes, and used for input and output alike, which is why both
    // tensors must be stored the same way.
    ptrdiff_t step;
};

/// f(lines, their input, their output, how many of them lie side by side)
template <class T, class F>
void forStrips(const Tensor<T>& in, const Tensor<T>& out, uint32_t axis, F f) {
    // Cuts neighbouring lines into groups of at most kStrip, the size of the arrays in both
    // softmax functions. A width of 600 becomes 256, 256 and 88.
    const auto strips = [&](Lines lines, const T* from, T* to, ptrdiff_t width) {
        for (ptrdiff_t x = 0; x < width; x += kStrip) {
            f(lines, from + x, to + x, static_cast<int>(std::min<ptrdiff_t>(kStrip, width - x)));
        }
    };
    // A line crosses the channels here, so its elements lie a whole channel apart and each
    // position in the plane starts a line of its own. The plane is handled as one run without a
    // loop over rows.
    if (axis == kChannels) {
        for (int n = 0; n < out.n; ++n) {
            strips({in.c, in.volume}, in.planeAt(n, 0), out.planeAt(n, 0), in.plane);
        }
        return;
    }
    forChannels(out, [&](int n, int c) {
        // Lines down the rows lie side by side across the width. Lines along a row have no such
        // neighbours in memory order, so each row is handed over alone with width 1.
        if (axis == kRows) return strips({in.h, in.row}, in.planeAt(n, c), out.planeAt(n, c), in.w);
        for (int y = 0; y < in.h; ++y) strips({in.w, 1}, &in.at(n, c, y, 0), &out.at(n, c, y, 0), 1);
    });
}

// Subtracting the greatest value first keeps every exponent at or below 0, so large inputs can't
// overflow and the greatest element weighs about 1. Inputs 1 and 3 become weights 0.135 and 1,
// then shares 0.119 and 0.881. It works in place, because the maxima are complete before the first
// write and each input is read before its own place is overwritten.
void softmax(Lines lines, const float* in, float* out, int width) {
    float most[kStrip], sum[kStrip] = {};
    std::fill_n(most, width, std::numeric_limits<float>::lowest());
    for (int i = 0; i < lines.count; ++i) {
        const float* const from = in + i * lines.step;
        for (int x = 0; x < width; ++x) most[x] = most[x] > from[x] ? most[x] : from[x];
    }
    for (int i = 0; i < lines.count; ++i) {
        const float* const from = in + i * lines.step;
        float* const to = out + i * lines.step;
        for (int x = 0; x < width; ++x) {
            to[x] = exponential(from[x] - most[x]);
            sum[x] += to[x];
        }
    }
    for (int i = 0; i < lines.count; ++i) {
        float* const to = out + i * lines.step;
        for (int x = 0; x < width; ++x) to[x] /= sum[x];
    }
}

/// `weights[d]` stands for the exponential of a value d levels below the greatest.
void softmax(Lines lines, const uint8_t* in, uint8_t* out, int width, const uint16_t* weights, float scale,
             int zero) {
    // Fractional bits of the fixed-point factor below.
    constexpr int kBits = 22;
    uint8_t most[kStrip] = {};
    int64_t sum[kStrip] = {}, factor[kStrip];
    for (int i = 0; i < lines.count; ++i) {
        for (int x = 0; x < width; ++x) most[x] = std::max(most[x], in[i * lines.step + x]);
    }
    for (int i = 0; i < lines.count; ++i) {
        // The index can't be negative, as `most` is the greatest of its line, and it stays within
        // 0 to 255.
        for (int x = 0; x < width; ++x) sum[x] += weights[most[x] - in[i * lines.step + x]];
    }
    for (int x = 0; x < width; ++x) {
        // One factor per line holds both the division by the sum and the output scale. Weights
        // 30000 and 10000 with scale 1/256 give 4194304 * 256 / 40000, about 26843.
        factor[x] = tov::truncSat<int32_t>(float{1 << kBits} / (scale * static_cast<float>(sum[x])));
    }
    for (int i = 0; i < lines.count; ++i) {
        for (int x = 0; x < width; ++x) {
            const int64_t weight = weights[most[x] - in[i * lines.step + x]];
            // The added half rounds to the nearest level: 26843 * 30000 comes to 192 and 26843 *
            // 10000 to 64. The product can pass 32 bits, hence the wide type.
            const int64_t share = (factor[x] * weight + (1 << (kBits - 1))) >> kBits;
            // The clamp is needed even for correct shares: a share of 1 at scale 1/256 is level
            // 256.
            out[i * lines.step + x] = static_cast<uint8_t>(std::clamp<int64_t>(share + zero, 0, 255));
        }
    }
}

// The status is the same either way; `inPlace` only decides which messages are logged.
NetStatus refuseAxis(bool inPlace, uint32_t axis) {
    constexpr const char* kInPlace = "mf_TovN_Softmax_Neon_Inplace_Img_FL";
    constexpr const char* kRun = "mf_TovN_Softmax_OpEnv_Neon_run";
    constexpr NetStatus kStatus = NetStatus::unsupported;
    if (!inPlace) {
        return trace(
            fail({"mf_TovN_Softmax_Neon_Outplace_Img_FL", 1167}, kStatus, "Error: Unsupported Softmax Type."),
            {kRun, 246}, "Error: mf_TovN_Softmax_Neon_Outplace_Img_FL.");
    }
    (void)fail({kInPlace, 2223}, kStatus, "%d  %d \n", 3, static_cast<int>(axis));
    return trace(fail({kInPlace, 2224}, kStatus, "Error: Unsupported Softmax Type."), {kRun, 224},
                 "Error: mf_TovN_Softmax_Neon_Inplace_Img_FL.");
}

}  // namespace

NetStatus mf_TovN_Softmax_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_Softmax_OpEnv_Neon_run";
    const auto& op = *at<SoftmaxOp>(net, offset);
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    const bool known = op.axis >= kChannels && op.axis <= kColumns;
    if (holds<float>(inBlob)) {
        const auto in = tensor<float>(inBlob), out = tensor<float>(outBlob);
        if (!in || !out || !sameStorage(in, out)) return NetStatus::invalid;
        // This test waits until both tensors are known, because the choice of message compares
        // their data pointers.
        if (!known) return refuseAxis(in.data == out.data, op.axis);
        // Float networks never have lines along a row; code 3 is one more name for columns.
        forStrips(
            in, out, op.axis == kChannels ? kChannels : kRows,
            [](Lines lines, const float* from, float* to, int width) { softmax(lines, from, to, width); });
        return NetStatus::ok;
    }
    if (!holds<uint8_t>(inBlob)) {
        return fail({kName, 255}, NetStatus::unsupported, "Error: Unsupported data element type.");
    }
    if (!known) return fail({kName, 157}, NetStatus::unsupported, "Error: Unsupported softmax.");
    const auto in = tensor<uint8_t>(inBlob), out = tensor<uint8_t>(outBlob);
    if (!in || !out || !sameStorage(in, out)) return NetStatus::invalid;
    uint16_t weights[256];  // the record is packed
    // Copying gives the table the alignment its type needs. Its 256 entries cover every possible
    // distance between two bytes.
    std::memcpy(weights, op.exp_table, sizeof weights);
    // Unlike the float path, this one passes the axis on unchanged, so code 3 does run along a
    // row. Scale and zero point are the output's; the input's have no part here except through the
    // table.
    forStrips(in, out, op.axis, [&](Lines lines, const uint8_t* from, uint8_t* to, int width) {
        softmax(lines, from, to, width, weights, outBlob->scale, outBlob->zero_point);
    });
    return NetStatus::ok;
}
