// The arithmetic of the bilinear resizes, row by row. A sample is
//
//     ((a (256 - fx) + b fx) (256 - fy) + (c (256 - fx) + d fx) fy) >> 16
//
// with nothing rounded in between, so that it may be summed along rows or along columns first.
#pragma once

#include <cstdint>

#include "base/vec.h"

namespace tov {

/// How the samples to interpolate lie in memory: bytes from one source pixel to the next, and from one
/// destination sample to the next. The luma of a YUYV image has one channel and strides of 2.
template <int Channels, int SrcStride, int DstStride = 1>
struct SampleLayout {
    static constexpr int channels = Channels, srcStride = SrcStride, dstStride = DstStride;
};
using PlaneSamples = SampleLayout<1, 1>;

/// One pixel of all its channels: left (256 - weight) + right weight.
template <class Layout>
inline void resamplePixel(const uint8_t* left, int weight, uint16_t* out) {
    for (int c = 0; c < Layout::channels; ++c) {
        out[c] = static_cast<uint16_t>(left[c] * (256 - weight) + left[c + Layout::srcStride] * weight);
    }
}

/// Resamples a source row of `srcWidth` > 1 pixels: for each of `width` columns the sum of the pixels
/// first[x] and first[x] + 1, the latter with weight[x] / 256. The result is 256 times as large as the
/// samples.
template <class Layout>
void qcvResizeBilinearRow(const uint8_t* __restrict src, int srcWidth, int width,
                          const uint16_t* __restrict first, const uint16_t* __restrict weight,
                          uint16_t* __restrict out) {
    constexpr int channels = Layout::channels, stride = Layout::srcStride;
    int x = 0;
    if constexpr (stride == 1) {
        // Both neighbours in one load; the arithmetic then runs over whole vectors.
        for (; x < width; ++x) out[x] = load<uint16_t>(src + first[x]);
        for (x = 0; x < width; ++x) {
            const int left = out[x] & 255, right = out[x] >> 8;
            out[x] = static_cast<uint16_t>(left * (256 - weight[x]) + right * weight[x]);
        }
    } else if constexpr (channels >= 3) {
        // A load brings both pixels and a store writes four samples, of which the next pixel overwrites what
        // is too much. That leaves out the last pixels.
        int safe = width - 1;
        while (safe > 0 && stride * (srcWidth - first[safe - 1]) < 8) --safe;
        for (; x < safe; ++x) {
            const u16x8 left = convert<u16x8>(load<Vec<uint8_t, 8>>(src + stride * first[x]));
            const u16x8 right = __builtin_shufflevector(left, left, stride, stride + 1, stride + 2,
                                                        (stride + 3) & 7, 0, 0, 0, 0);
            const u16x8 sum = (left << 8) + (right - left) * weight[x];
            std::memcpy(out + channels * x, &sum, 8);
        }
    }
    for (; x < width; ++x) {
        resamplePixel<Layout>(src + stride * first[x], weight[x], out + channels * x);
    }
}

/// out[i] = (upper[i] (256 - weight) + lower[i] weight) >> 16 for two resampled rows.
template <int Stride>
void qcvResizeBlendRows(const uint16_t* __restrict upper, const uint16_t* __restrict lower, int count,
                        int weight, uint8_t* __restrict out) {
    const int above = 256 - weight;
    for (int i = 0; i < count; ++i) {
        // High and low bytes apart, so that every sum fits 16 bits.
        const auto high = static_cast<uint16_t>((upper[i] >> 8) * above + (lower[i] >> 8) * weight);
        const auto low = static_cast<uint16_t>((upper[i] & 255) * above + (lower[i] & 255) * weight);
        out[Stride * i] = static_cast<uint8_t>(static_cast<uint16_t>(high + (low >> 8)) >> 8);
    }
}

/// The same result from two source rows, summed along the columns first: when no resampled row serves a
/// second time, one look-up for each pixel does instead of two. At most 16 source columns for each of the
/// destination's.
inline void resizeRowPair(const uint8_t* upper, const uint8_t* lower, int rowWeight, int width,
                          const uint16_t* first, const uint16_t* weight, uint8_t* out) {
    constexpr int chunk = 256;
    uint16_t blended[17 * chunk];
    uint32_t pairs[chunk];
    const auto below = static_cast<uint16_t>(rowWeight), above = static_cast<uint16_t>(256 - rowWeight);
    for (int from = 0; from < width; from += chunk) {
        const int count = width - from < chunk ? width - from : chunk;
        const int start = first[from], span = first[from + count - 1] + 2 - start;
        for (int i = 0; i < span; ++i) {
            blended[i] = static_cast<uint16_t>(upper[start + i] * above + lower[start + i] * below);
        }
        for (int x = 0; x < count; ++x) pairs[x] = load<uint32_t>(blended + (first[from + x] - start));
        for (int x = 0; x < count; ++x) {
            const uint32_t right = weight[from + x];
            out[from + x] =
                static_cast<uint8_t>(((pairs[x] & 0xFFFF) * (256 - right) + (pairs[x] >> 16) * right) >> 16);
        }
    }
}

/// Samples of two neighbouring pixels, 256 times as large, for each of two columns: the sums of both with the
/// columns' weights, four bytes for each column.
template <int Channels>
inline u8x32 sumTwoColumns(u16x8 a, u16x8 b, uint32_t weightA, uint32_t weightB) {
    constexpr int r = Channels, last = (r + 3) & 7, zero = 16;  // the right pixels, and their fourth sample
    const u16x16 both = __builtin_shufflevector(a, b, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    const u16x16 left = __builtin_shufflevector(both, u16x16{}, 0, zero, 1, zero, 2, zero, 3, zero, 8, zero,
                                                9, zero, 10, zero, 11, zero);
    const u16x16 right =
        __builtin_shufflevector(both, u16x16{}, r, zero, r + 1, zero, r + 2, zero, last, zero, r + 8, zero,
                                r + 9, zero, r + 10, zero, last + 8, zero);
    const auto wideLeft = reinterpret_cast<u32x8>(left), wideRight = reinterpret_cast<u32x8>(right);
    const u32x8 weight = {weightA, weightA, weightA, weightA, weightB, weightB, weightB, weightB};
    return reinterpret_cast<u8x32>((wideLeft << 8) + (wideRight - wideLeft) * weight);
}

/// The same for packed pixels of three or four channels, from a source of `srcWidth` > 1 pixels.
template <int Channels>
void resizePackedRowPair(const uint8_t* upper, const uint8_t* lower, int srcWidth, int rowWeight, int width,
                         const uint16_t* first, const uint16_t* weight, uint8_t* out) {
    const auto below = static_cast<uint16_t>(rowWeight), above = static_cast<uint16_t>(256 - rowWeight);
    const auto blend = [&](int x) {
        const ptrdiff_t at = ptrdiff_t{Channels} * first[x];
        return convert<u16x8>(load<Vec<uint8_t, 8>>(upper + at)) * above +
               convert<u16x8>(load<Vec<uint8_t, 8>>(lower + at)) * below;
    };
    // A load brings both neighbours and a store writes four samples, of which the next pixel overwrites what
    // is too much. That leaves out the last pixels.
    int safe = width - 1;
    while (safe > 0 && Channels * (srcWidth - first[safe - 1]) < 8) --safe;
    int x = 0;
    for (; x + 2 <= safe; x += 2) {
        const u8x32 sums = sumTwoColumns<Channels>(blend(x), blend(x + 1), weight[x], weight[x + 1]);
        store(out + Channels * x, __builtin_shufflevector(sums, sums, 2, 6, 10, 14));
        store(out + Channels * (x + 1), __builtin_shufflevector(sums, sums, 18, 22, 26, 30));
    }
    for (; x < width; ++x) {
        for (int c = 0; c < Channels; ++c) {
            const ptrdiff_t i = ptrdiff_t{Channels} * first[x] + c;
            const int left = upper[i] * above + lower[i] * below;
            const int right = upper[i + Channels] * above + lower[i + Channels] * below;
            out[Channels * x + c] =
                static_cast<uint8_t>((left * (256 - weight[x]) + right * weight[x]) >> 16);
        }
    }
}

/// The same for an image reduced to exactly half of both sides, where every weight is one half.
inline void halveRowPair(const uint8_t* __restrict upper, const uint8_t* __restrict lower, int width,
                         uint8_t* __restrict out) {
    for (int x = 0; x < width; ++x) {
        const auto a = load<uint16_t>(upper + 2 * x), b = load<uint16_t>(lower + 2 * x);
        out[x] =
            static_cast<uint8_t>(static_cast<uint16_t>((a & 255) + (a >> 8) + (b & 255) + (b >> 8)) >> 2);
    }
}

}  // namespace tov
