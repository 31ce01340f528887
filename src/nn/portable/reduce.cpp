// Operators that combine the values along an axis.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "base/numeric.h"
#include "nn/graph/move.h"
#include "nn/graph/requant.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

/// A softmax works on this many neighbouring positions at a time.
constexpr int kStrip = 64;

/// The tensor as [outer][classes][inner].
struct Blocks {
    // Class k of position j in outer block o lies at (o * classes + k) * inner + j, so the values
    // that compete with each other are inner elements apart.
    ptrdiff_t outer, classes, inner;
};

// The axis is checked before it indexes dims. A negative outer count becomes 0, which leaves no
// strips to visit, while a negative inner count is refused. The product may be smaller than the
// tensor but not larger, so walks over the blocks stay within both tensors, whose sizes must
// agree.
template <class T>
NetStatus blocksOf(const SoftmaxOp& op, const TovN_Blob_Stru* in, const Tensor<T>& out, Blocks& blocks) {
    if (op.axis >= std::size(in->dims)) return NetStatus::invalid;
    blocks = {std::max(op.outer, 0), in->dims[op.axis], op.inner};
    const auto size = tensor<T>(in);
    const bool fits = sameSize(size, out) && blocks.inner >= 0 &&
                      blocks.outer * blocks.classes * blocks.inner <= size.n * size.item;
    return fits ? NetStatus::ok : NetStatus::badShape;
}

/// f(in, out, positions) for each strip of neighbouring positions.
template <class T, class F>
void forStrips(const Blocks& b, const T* in, T* out, F f) {
    for (ptrdiff_t o = 0; o < b.outer; ++o) {
        // The last strip takes what is left: 100 positions give strips of 64 and 36. No strip
        // exceeds kStrip, which is what lets the callbacks keep their per-position values in fixed
        // arrays on the stack.
        for (ptrdiff_t j = 0; j < b.inner; j += kStrip) {
            const ptrdiff_t first = o * b.classes * b.inner + j;
            f(in + first, out + first, static_cast<int>(std::min<ptrdiff_t>(kStrip, b.inner - j)));
        }
    }
}

// Finds the greatest value over the classes for each of n neighbouring positions. The class loop
// is the outer one, so memory is read in short consecutive runs instead of jumping by inner for
// every value.
template <class T>
void maxima(const Blocks& b, const T* in, int n, T* most) {
    // For floats, min() would be the smallest positive number and hide negative inputs; lowest()
    // is below or equal to every finite value.
    std::fill_n(most, n, std::numeric_limits<T>::lowest());
    for (ptrdiff_t k = 0; k < b.classes; ++k) {
        for (int j = 0; j < n; ++j) most[j] = std::max(most[j], in[k * b.inner + j]);
    }
}

/// `table` gives the exponential of minus a distance.
template <class T>
void softmaxStrip(const Blocks& b, const uint16_t* table, const TovN_Blob_Stru& blob, const T* in, T* out,
                  int n) {
    constexpr int kBits = 22;
    T most[kStrip];
    maxima(b, in, n, most);
    // A table entry is at most 65535, so 32 bits hold the sum of up to 65537 classes.
    uint32_t sum[kStrip] = {};
    for (ptrdiff_t k = 0; k < b.classes; ++k) {
        // The distance from the maximum can't be negative, so it serves directly as an index, and
        // the greatest class reads entry 0.
        for (int j = 0; j < n; ++j) sum[j] += table[most[j] - in[k * b.inner + j]];
    }
    for (int j = 0; j < n; ++j) {
        // The factor does the division by the sum and by the output scale at once, as a
        // fixed-point number with 22 fraction bits. With scale 1/256 and sum 65536 it is 16384; an
        // entry of 32768 then stands for 32768 * 16384 / 2^22 = 128, before the zero point is
        // added.
        const int32_t factor =
            truncSat<int32_t>(float{1 << kBits} / (blob.scale * static_cast<float>(sum[j])));
        for (ptrdiff_t k = 0; k < b.classes; ++k) {
            const ptrdiff_t i = k * b.inner + j;
            // The maxima and sums are complete by now and in[i] is read before out[i] is written,
            // so input and output may be the same buffer.
            out[i] = requant<T>(table[most[j] - in[i]], factor, kBits, blob.zero_point);
        }
    }
}

// These values are compared with the operator's reduce_op; reduction() refuses other numbers.
enum Reduce : uint32_t { kMean = 0, kSum = 1, kMaximum = 5 };

// Folds the channels of each image into the output's first channel, using the output itself as the
// accumulator. The caller must have made sure that an output channel has as many elements as an
// input channel.
void reduceChannels(uint32_t how, const Tensor<float>& in, const Tensor<float>& out) {
    constexpr float kLowest = std::numeric_limits<float>::lowest();
    for (int n = 0; n < in.n; ++n) {
        float* const to = out.planeAt(n, 0);
        // Starting a maximum from 0 would give 0 wherever all channels are negative.
        std::fill_n(to, in.volume, how == kMaximum ? kLowest : 0.0f);
        for (int c = 0; c < in.c; ++c) {
            const float* const from = in.planeAt(n, c);
            for (ptrdiff_t i = 0; i < in.volume; ++i) {
                to[i] = how != kMaximum ? to[i] + from[i] : from[i] > to[i] ? from[i] : to[i];
            }
        }
        // Sums and maxima are finished here; only a mean still needs dividing by the channel
        // count.
        if (how != kMean) continue;
        for (ptrdiff_t i = 0; i < in.volume; ++i) to[i] /= static_cast<float>(in.c);
    }
}

float sumOf(const float* v, ptrdiff_t n) {
    float sum = 0;
    for (ptrdiff_t i = 0; i < n; ++i) sum += v[i];
    return sum;
}

}  // namespace

// Subtracting the maximum first leaves the result unchanged but keeps every exponent at or below
// 0. Two classes of 1000 become exp(0) = 1 each, with sum 2 and results 0.5, where exp(1000) would
// overflow a float. For finite input the sum is at least 1, so the division is well defined.
NetStatus softmax(TovN_Net_Stru* net, SoftmaxOp& op) {
    if (!holds<float>(top(net, op))) return kSkipped;
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    Blocks b;
    NN_TRY(blocksOf(op, bottom(net, op), out, b));
    forStrips(b, in.data, out.data, [&](const float* from, float* to, int n) {
        float most[kStrip], sum[kStrip] = {};
        maxima(b, from, n, most);
        for (ptrdiff_t k = 0; k < b.classes; ++k) {
            for (int j = 0; j < n; ++j) {
                const ptrdiff_t i = k * b.inner + j;
                to[i] = std::exp(from[i] - most[j]);
                sum[j] += to[i];
            }
        }
        for (ptrdiff_t k = 0; k < b.classes; ++k) {
            for (int j = 0; j < n; ++j) to[k * b.inner + j] /= sum[j];
        }
    });
    return NetStatus::ok;
}

NetStatus softmaxQuant(TovN_Net_Stru* net, SoftmaxOp& op) {
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    return forIntegers(inBlob, outBlob, kSkipped, [&](auto element) {
        using T = decltype(element);
        const auto in = tensor<T>(inBlob), out = tensor<T>(outBlob);
        Blocks b;
        NN_TRY(blocksOf(op, inBlob, out, b));
        uint16_t own[std::extent_v<decltype(SoftmaxOp::exp_table)>];  // the record isn't aligned
        std::memcpy(own, &op.exp_table, sizeof own);
        // Distances between 8-bit values stop at 255 and use the operator's own table. The other
        // element types read constant 0, requested with 65536 entries, enough for any distance
        // between two 16-bit values.
        const uint16_t* const table =
            std::is_same_v<T, uint8_t> ? own : constantData<uint16_t>(net, op, 0, 1 << 16);
        if (!table) return NetStatus::invalid;
        forStrips(b, in.data, out.data,
                  [&](const T* from, T* to, int n) { softmaxStrip(b, table, *outBlob, from, to, n); });
        return NetStatus::ok;
    });
}

NetStatus reduction(TovN_Net_Stru* net, ReductionOp& op) {
    // The output is cleared before the checks, so a refused reduction leaves zeros there.
    NN_TRY(fill(view(top(net, op)), 0));
    if (!holds<float>(bottom(net, op))) return NetStatus::invalid;
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    // Just two patterns are served: over the channels alone, or over height and width together.
    const bool channels = op.reduce_c == 1 && op.reduce_h == 0 && op.reduce_w == 0;
    const bool plane = op.reduce_c == 0 && op.reduce_h == 1 && op.reduce_w == 1;
    if (op.reduce_n != 0 || op.reduce_d != 0 || !(channels || plane)) {
        return refuse("Unsupportedattribute of axis in ReductionOp.", NetStatus::invalid);
    }
    // A maximum is available across channels only; the plane branch below knows just sum and mean.
    if (op.reduce_op != kMean && op.reduce_op != kSum && !(channels && op.reduce_op == kMaximum)) {
        return refuse("Sub, Mul, Div Unsupported yet!", NetStatus::invalid);
    }
    const bool fits = in.n == out.n && (channels ? out.volume == in.volume : out.c == in.c && out.d == in.d);
    if (!fits) return NetStatus::badShape;
    if (channels) {
        reduceChannels(op.reduce_op, in, out);
        return NetStatus::ok;
    }
    forChannels(in, [&](int n, int c) {
        for (int d = 0; d < in.d; ++d) {
            const float sum = sumOf(in.planeAt(n, c) + d * in.plane, in.plane);
            // Each depth slice shrinks to one value, stored at the start of the matching output
            // plane. A slice holding 1, 2, 3 and 6 gives 12 as a sum and 3 as a mean.
            out.planeAt(n, c)[d * out.plane] =
                op.reduce_op == kMean ? sum / static_cast<float>(in.plane) : sum;
        }
    });
    return NetStatus::ok;
}

// Averages consecutive runs of the input, one for each image and channel, so the two axes must be
// the innermost ones in memory. With n = 2, c = 3 and two axes of 4, there are 6 means over 16
// values each, and the input must hold at least 96.
NetStatus mean(TovN_Net_Stru* net, MeanOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    const auto& dims = bottom(net, op)->dims;
    // Both axes index dims on the next line and have to be checked first.
    if (op.axis_a >= std::size(dims) || op.axis_b >= std::size(dims)) return NetStatus::invalid;
    const ptrdiff_t count = static_cast<ptrdiff_t>(dims[op.axis_a]) * dims[op.axis_b];
    const ptrdiff_t means = static_cast<ptrdiff_t>(in.n) * in.c;
    if (means > out.n * out.item || means * count > in.n * in.item) return NetStatus::badShape;
    for (ptrdiff_t i = 0; i < means; ++i) {
        out.data[i] = sumOf(in.data + i * count, count) / static_cast<float>(count);
    }
    return NetStatus::ok;
}

}  // namespace tov::nn::portable
