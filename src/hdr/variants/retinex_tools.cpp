// The steps of the local gain one by one, for callers who put them together in another way. All planes are
// packed.
#include <algorithm>

#include "base/work_memory.h"
#include "hdr/fusion/low_pass.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace {

// The pitch is in bytes, hence the element size: 100 values of 16 bits give 200.
template <class T>
tov::Plane<T> packed(T* data, int width, int height) {
    return {data, width, height, ptrdiff_t{width} * ptrdiff_t{sizeof(T)}};
}

/// Gives every value new(value); returns the mean of what comes out.
template <class New>
int32_t replace(const int16_t* src, int16_t* dst, int width, int height, New next) {
    // src and dst may be the same plane, as each value is read before its place is written.
    // Results are cut to 16 bits, and the mean is taken from what was stored.
    std::transform(src, src + ptrdiff_t{width} * height, dst,
                   [&](int v) { return static_cast<int16_t>(next(v)); });
    return tov::statsOf(packed(dst, width, height)).mean;
}

// Needs 2 * count values in both rows. The shift rounds down, also below zero: 1, 2, 3, 5 give 11
// >> 2 = 2, and a sum of -5 gives -2. The offset is added after averaging and is part of the
// returned sum.
int32_t halveLines(const int16_t* row0, const int16_t* row1, int32_t count, int16_t* dst, int32_t offset) {
    int32_t sum = 0;
    for (int i = 0; i < count; ++i) {
        const int v = ((row0[2 * i] + row0[2 * i + 1] + row1[2 * i] + row1[2 * i + 1]) >> 2) + offset;
        sum += v;
        dst[i] = static_cast<int16_t>(v);
    }
    return sum;
}

}  // namespace

// The output must have the size of the input, at least 2 by 2. If the arguments do not fit,
// nothing is filtered, but stats still receives the initial values of PlaneStats in the order
// mean, low, high.
void KME_PyramidFilter(PlatMemHandle memory, int32_t* stats, const int16_t* src, int32_t width,
                       int32_t height, int16_t* dst, int32_t dstWidth, int32_t dstHeight, int16_t*, int32_t) {
    const tov::WorkMemory callers(memory);
    tov::PlaneStats found;
    if (src && dst && width >= 2 && height >= 2 && dstWidth == width && dstHeight == height)
        (void)tov::lowPass(packed(src, width, height), packed(dst, width, height), &found);
    if (!stats) return;
    stats[0] = found.mean;
    stats[1] = found.low;
    stats[2] = found.high;
}

// The target may be smaller than half the source but not larger; a width of 5 allows 2 columns. If
// the call is refused, mean keeps its old value.
void KME_Downscale2x2(const int16_t* src, int32_t width, int32_t height, int16_t* dst, int32_t dstWidth,
                      int32_t dstHeight, double* mean) {
    if (!src || !dst || dstWidth < 1 || dstHeight < 1 || dstWidth > width / 2 || dstHeight > height / 2)
        return;
    const double found = tov::halvePlane(packed(src, width, height), packed(dst, dstWidth, dstHeight));
    if (mean) *mean = found;
}

void KME_SmoothDoubleBlend(const int16_t* coarse, int32_t coarseWidth, int32_t coarseHeight,
                           const int16_t* fineIn, int16_t* fineOut, int32_t fineWidth, int32_t fineHeight,
                           int16_t*, double coarseWeight, double fineWeight) {
    if (!coarse || !fineIn || !fineOut || coarseWidth < 1 || coarseHeight < 1) return;
    (void)tov::blendDoubled(packed(coarse, coarseWidth, coarseHeight), packed(fineIn, fineWidth, fineHeight),
                            packed(fineOut, fineWidth, fineHeight), coarseWeight, fineWeight);
}

int32_t KME_ImageMean(const int16_t* data, int32_t width, int32_t height, int32_t* low, int32_t* high) {
    const tov::PlaneStats s = tov::statsOf(packed(data, width, height));
    if (low) *low = s.low;
    if (high) *high = s.high;
    return s.mean;
}
int32_t KME_ImageMeanNoMax(const int16_t* data, int32_t width, int32_t height) {
    return tov::statsOf(packed(data, width, height)).mean;
}

// Values index the table directly, so src must hold no negative numbers and none beyond the
// table's end.
int32_t KME_LogTable_mageMean(const int16_t* src, int16_t* dst, const int32_t* table, int32_t width,
                              int32_t height) {
    return replace(src, dst, width, height, [=](int v) { return table[v]; });
}
// Works in place with a table whose entry for 0 is at position 64: 10 reads entry 74, and negative
// values all read entry 64.
int32_t KME_LogTable_mageMean2(int16_t* data, const int32_t* table, int32_t width, int32_t height) {
    return replace(data, data, width, height, [=](int v) { return table[std::max(v, 0) + 64]; });
}
// Shifts the whole plane down by value. With the mean returned by the table functions the plane
// ends up centred around zero.
void KME_Adjust_meanLogLum(int16_t* data, int32_t value, int32_t width, int32_t height) {
    (void)replace(data, data, width, height, [=](int v) { return v - value; });
}

void KME_Generate_Score(const int16_t* log, const int16_t* smooth, int16_t* gain, const int16_t* sigma,
                        const int32_t* recip, int32_t width, int32_t height, int32_t k) {
    for (ptrdiff_t i = 0; i < ptrdiff_t{width} * height; ++i) {
        // k carries 4 fractional bits and recip 15. With log 100, smooth 60 and k 32 the detail is
        // 80; a recip of 16384 halves it to 40, and taking off log leaves -60. The 64-bit type
        // keeps the products from overflowing, and sigma must be a valid index into recip.
        const int64_t detail = (int64_t{log[i] - smooth[i]} * k) >> 4;
        gain[i] = static_cast<int16_t>((detail * recip[sigma[i]] >> 15) - log[i]);
    }
}

// The sum is that of this line alone and replaces what was there, so the caller adds up the lines.
void KME_Downscale2x2_lines(const int16_t* row0, const int16_t* row1, int32_t count, int16_t* dst,
                            int32_t* sum) {
    *sum = halveLines(row0, row1, count, dst, 0);
}
void KME_Downscale2x2_lines_modified(const int16_t* row0, const int16_t* row1, int32_t count, int16_t* dst,
                                     int32_t* sum, int32_t offset) {
    *sum = halveLines(row0, row1, count, dst, offset);
}
