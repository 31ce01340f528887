/*
 * Smooths and halves planes with small symmetric kernels, applied to columns first and then along
 * the row. forColumnSums adds up the weighted source rows around each output row in a buffer of
 * the band, and passes them to a callback that finishes the row. smooth is the common callback;
 * blur7Tap and pyrDownLevel bring their own, and pyrDownMT has a separate loop. Results go
 * straight to the destination while later rows still read the source, so the two must not overlap.
 */
#include "mat/smooth.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/buf.h"
#include "base/numeric.h"
#include "imgproc/parallel/bands.h"
#include "mat/box_sums.h"
#include "mat/image_mat.h"

namespace tov {
namespace {

/// The weights of one direction; both directions have the same.
template <int... W>
struct Kernel {
    static constexpr int taps = sizeof...(W), radius = taps / 2;
    static constexpr int weight[] = {W...};

    /// The weighted sum of value(0) to value(taps - 1).
    template <class Sum, class Value>
    static Sum sum(Value value) {
        Sum s = 0;
        for (int i = 0; i < taps; ++i) s = static_cast<Sum>(s + static_cast<Sum>(weight[i]) * value(i));
        return s;
    }
};

// Sums one row of elements across K::taps rows. `Sum` has to hold the total of the weights times
// the largest element: 256 * 255 = 65280 for the larger byte kernels here, which just fits 16
// bits.
template <class K, class Sum, class T>
void sumColumns(std::array<const T*, K::taps> in, int width, Sum* __restrict sums) {
    for (int x = 0; x < width; ++x)
        sums[x] = K::template sum<Sum>([&](int i) { return in[static_cast<size_t>(i)][x]; });
}

/// Element x of `out` from the elements x, x + C, x + 2 C ... of `in`.
template <class K, int C, class Total, class Sum, class T, class Finish>
void sumAlongRow(const Sum* __restrict in, int width, T* __restrict out, Finish finish) {
    for (int x = 0; x < width; ++x)
        out[x] = static_cast<T>(finish(K::template sum<Total>([&](int i) { return in[x + C * i]; })));
}

/// Calls row(y, sums) for y = 0 .. rows - 1, where sums[i] is the weighted sum of element i of the source
/// rows around row `step` y. Before and behind the sums is room for the kernel to reach over the edges.
template <class K, int C, class Sum, class T, class Row>
Status forColumnSums(QcvParallelPool* pool, Plane<const T> src, BorderMode mode, int rows, int step,
                     Row row) {
    const BandRule rule = bands(8);
    // Each band gets one row of sums with C * radius spare elements on either side, which extend
    // fills.
    const int64_t perBand = int64_t{src.width} + 2 * C * K::radius;
    const Buf<Sum> scratch = Buf<Sum>::alloc(rule.count * perBand);
    if (!scratch) return Status::noMemory;
    forBands(pool, rows, rule, [&](int first, int end, int band) {
        Sum* const sums = scratch.data() + band * perBand + C * K::radius;
        for (int y = first; y < end; ++y) {
            std::array<const T*, K::taps> in;
            // The border mode replaces rows above and below the image by rows inside it, so no tap
            // reads outside the source.
            for (int i = 0; i < K::taps; ++i)
                in[static_cast<size_t>(i)] =
                    src.row(borderInterpolate(step * y + i - K::radius, src.height, mode));
            sumColumns<K>(in, src.width, sums);
            row(y, sums);
        }
    });
    return Status::ok;
}

/// Continues a row of `width` pixels on both sides.
template <class K, int C, class Sum>
void extend(Sum* sums, int width, BorderMode mode) {
    // Copies all C elements of a pixel, since neighbouring elements belong to different channels.
    // Continuing the sums once gives the same as continuing every source row.
    const auto copy = [&](int x) {
        std::copy_n(sums + C * borderInterpolate(x, width, mode), C, sums + C * x);
    };
    for (int i = 1; i <= K::radius; ++i) copy(-i), copy(width - 1 + i);
}

/// dst = finish(weighted sum of the pixels around). `Sum` holds a column's sum, `Total` that of the window.
template <class K, class Total, int C = 1, class Sum = uint16_t, class T, class Finish>
Status smooth(QcvParallelPool* pool, Plane<const T> src, Plane<T> dst, BorderMode mode, Finish finish) {
    // src.width counts elements, not pixels, so extend gets it divided by C. The input of
    // sumAlongRow starts `radius` pixels early, which puts the middle tap on the element being
    // written.
    return forColumnSums<K, C, Sum>(pool, src, mode, src.height, 1, [=](int y, Sum* sums) {
        extend<K, C>(sums, src.width / C, mode);
        sumAlongRow<K, C, Total>(sums - C * K::radius, src.width, dst.row(y), finish);
    });
}

/// A division by 2^Shift; the sums leave room for the rounding in their own type.
template <int Shift>
constexpr auto rounded =
    [](auto sum) { return static_cast<decltype(sum)>(sum + (1 << (Shift - 1))) >> Shift; };

/// `column` holds the five rows' weighted sums, at most 16 x 255.
template <int kChannels>
void halveRow(const uint16_t* column, int srcWidth, uint8_t* out, int dstWidth) {
    const auto at = [&](int x, int c) { return column[x * kChannels + c]; };
    const auto edge = [&](int x) {
        // If column 2x + 2 is outside the row, the taps on the right stop at 2x: for 6 columns and
        // x = 2 the taps read columns 2, 3, 4, 4, 4. The lower limit of 1 lets the first pixel of
        // a row of two still read its neighbour.
        const int last = 2 * x + 2 < srcWidth ? srcWidth - 1 : std::min(std::max(2 * x, 1), srcWidth - 1);
        const auto inside = [&](int i) { return std::clamp(i, 0, last); };
        for (int c = 0; c < kChannels; ++c) {
            const int sum = at(inside(2 * x - 2), c) + at(inside(2 * x + 2), c) +
                            4 * (at(inside(2 * x - 1), c) + at(inside(2 * x + 1), c)) +
                            6 * at(inside(2 * x), c);
            out[x * kChannels + c] = static_cast<uint8_t>((sum + 128) >> 8);
        }
    };
    // With 7 columns this is 3, as x = 2 reads up to column 6 and x = 3 would need column 8. The
    // loop below can then do without clamping.
    const int inner = std::min((srcWidth - 1) / 2, dstWidth);  // the first column whose window doesn't fit
    for (int x = 1; x < inner; ++x) {
        for (int c = 0; c < kChannels; ++c) {
            const int sum = at(2 * x - 2, c) + at(2 * x + 2, c) + 4 * (at(2 * x - 1, c) + at(2 * x + 1, c)) +
                            6 * at(2 * x, c);
            out[x * kChannels + c] = static_cast<uint8_t>((sum + 128) >> 8);
        }
    }
    // Column 0 always needs the clamp on its left, so the inner loop starts at 1, and the last
    // loop must not start before 1 either.
    edge(0);
    for (int x = std::max(inner, 1); x < dstWidth; ++x) edge(x);
}

}  // namespace

Status blur3Tap(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    return smooth<Kernel<1, 2, 1>, uint16_t>(pool, src, dst, kBorderReplicate, rounded<4>);
}

// The total of 65280 plus 128 for rounding is 65408, so even the whole window fits 16 bits without
// a sign.
Status blur5Tap(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    return smooth<Kernel<1, 4, 6, 4, 1>, uint16_t>(pool, src, dst, kBorderReplicate, rounded<8>);
}

// The weights add up to 256 in each direction, so the total is in 1/65536 and needs 32 bits. It
// doesn't call extend: the columns from `inner` to `outer` have all seven taps inside the row, and
// the rest go through `edge`. For 10 columns these are 3 to 6; up to 6 columns there are none.
Status blur7Tap(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    using K = Kernel<8, 28, 56, 72, 56, 28, 8>;
    const int width = src.width, inner = std::min(K::radius, width),
              outer = std::max(width - K::radius, inner);
    const auto row = [=](int y, uint16_t* sums) {
        uint8_t* const out = dst.row(y);
        sumAlongRow<K, 1, uint32_t>(sums, outer - inner, out + inner, rounded<16>);
        const auto edge = [=](int x) {
            const auto column = [=](int i) {
                const int at = x + i - K::radius;
                // A tap outside the row takes the sum at `x` itself, not the one at the border:
                // for x = 1 the taps at -2 and -1 both read column 1. Above and below, the border
                // row is repeated.
                return sums[at < 0 || at >= width ? x : at];
            };
            out[x] = static_cast<uint8_t>(rounded<16>(K::sum<uint32_t>(column)));
        };
        for (int x = 0; x < inner; ++x) edge(x);
        for (int x = outer; x < width; ++x) edge(x);
    };
    return forColumnSums<K, 1, uint16_t>(pool, src, kBorderReplicate, src.height, 1, row);
}

// Keeps every second row and column after a 5-tap blur, with mirrored borders. Step 2 centres the
// sums on source row 2y, and from[2x + i] centres them on column 2x. The margin of two elements
// allows a dst.width of at most half of src.width, rounded up.
Status pyrDownLevel(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    using K = Kernel<1, 4, 6, 4, 1>;
    const auto row = [=](int y, uint16_t* sums) {
        extend<K, 1>(sums, src.width, kBorderReflect101);
        const uint16_t* const from = sums - K::radius;
        uint8_t* __restrict const out = dst.row(y);
        for (int x = 0; x < dst.width; ++x)
            out[x] =
                static_cast<uint8_t>(rounded<8>(K::sum<uint16_t>([&](int i) { return from[2 * x + i]; })));
    };
    return forColumnSums<K, 1, uint16_t>(pool, src, kBorderReflect101, dst.height, 2, row);
}

// The widths of both planes are in bytes, so with 3 channels they are divided by 3 for halveRow.
// Rows beyond the image repeat the border row, unlike the mirrored ones of pyrDownLevel, so the
// two differ at the edges.
Status pyrDownMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int channels) {
    if (channels != 1 && channels != 3) return Status::unsupported;
    const BandRule rule = bands(8);
    const Buf<uint16_t> scratch = Buf<uint16_t>::alloc(rule.count * int64_t{src.width});
    if (!scratch) return Status::noMemory;
    forBands(pool, dst.height, rule, [&](int first, int end, int band) {
        uint16_t* const column = scratch.data() + int64_t{band} * src.width;
        for (int y = first; y < end; ++y) {
            const auto row = [&](int i) { return src.row(std::clamp(2 * y + i, 0, src.height - 1)); };
            const uint8_t *a = row(-2), *b = row(-1), *c = row(0), *d = row(1), *e = row(2);
            for (int x = 0; x < src.width; ++x) {
                column[x] = static_cast<uint16_t>(a[x] + e[x] + 4 * (b[x] + d[x]) + 6 * c[x]);
            }
            if (channels == 1) {
                halveRow<1>(column, src.width, dst.row(y), dst.width);
            } else {
                halveRow<3>(column, src.width / 3, dst.row(y), dst.width / 3);
            }
        }
    });
    return Status::ok;
}

Status pyramidDownC3(QcvParallelPool* pool, Plane<const Bgr> src, Plane<Bgr> dst) {
    return pyrDownMT(pool, src.as<const uint8_t>(), dst.as<uint8_t>(), 3);
}

// Adding 4 before the division rounds to the nearest: a sum of 13 gives 17 * 7282 >> 16 = 1, and
// 14 gives 18 * 7282 >> 16 = 2. The largest sum, 2295, gives 255.
Status mean3x3Band(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    // A rounded division by 9 in 16 bits, exact for every sum of nine bytes.
    const auto ninth = [](uint16_t sum) { return static_cast<uint16_t>(sum + 4) * 7282u >> 16; };
    return smooth<Kernel<1, 1, 1>, uint16_t>(pool, src, dst, kBorderReflect101, ninth);
}

// Returns plain sums without division, for three interleaved channels; the widths count elements,
// three to a pixel. Sums wrap at 2^32, so elements up to 477218588 are certain to fit.
Status boxSum3x3C3Band(QcvParallelPool* pool, Plane<const uint32_t> src, Plane<uint32_t> dst) {
    const auto same = [](uint32_t sum) { return sum; };
    return smooth<Kernel<1, 1, 1>, uint32_t, 3, uint32_t>(pool, src, dst, kBorderReflect101, same);
}

}  // namespace tov
