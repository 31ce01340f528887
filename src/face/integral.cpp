// Integral images of whole pictures and of the small ones on which faces are confirmed, and the block means
// that scanning cascades read.
#include <algorithm>
#include <type_traits>

#include "face/memory.h"

namespace {

// The tag fills the upper half of a matrix's type word, which leaves the low bits for the element
// type, the channels and kGapless, the flag for rows that follow each other without padding.
constexpr uint32_t kMatTag = 0x42420000;
constexpr uint32_t kGapless = 0x200;
constexpr int32_t kU8 = 0, kS32 = 3, kS64 = 6;

/// Element type of a channel with `depth` bits, -1 for none.
int32_t typeOf(uint32_t depth) {
    // The low bits of `depth` give the bits of an element and the top bit sets the signed kinds
    // apart, so 32 with it is kS32 and 32 without it is type 4.
    switch (depth) {
        case 8:
            return kU8;
        case 0x80000008:
            return 1;
        case 0x80000010:
            return 2;
        case 0x80000020:
            return kS32;
        case 32:
            return 4;
        case 64:
            return 5;
        case 0x80000040:
            return kS64;
        default:
            return -1;
    }
}
// Indexed by the results of typeOf, so both have to change together.
constexpr int32_t kElementBytes[] = {1, 1, 2, 4, 4, 8, 8};

// Five bits hold the element type plus eight times the channels less one. Two channels of bytes
// therefore give 8, and a comparison with kU8 also turns down pictures of several channels.
int32_t elementType(const KfdMat& m) { return static_cast<int32_t>(m.type & 31); }

template <class T>
tov::Plane<T> elements(const KfdMat& m) {
    return {reinterpret_cast<T*>(m.data), m.cols, m.rows, m.step};
}

/// Adds up `value` of each pixel, modulo the range of T.
template <class T, class Value>
void integrate(tov::Plane<const uint8_t> src, tov::Plane<T> sum, Value value) {
    using U = std::make_unsigned_t<T>;
    // The sums have one row and one column more than the picture, both zero, so a rectangle at the
    // upper or left edge needs no special case.
    std::fill_n(sum.row(0), src.width + 1, T{0});
    for (int y = 0; y < src.height; ++y) {
        const uint8_t* const in = src.row(y);
        const T* const above = sum.row(y) + 1;
        T* const out = sum.row(y + 1) + 1;
        out[-1] = 0;
        // Unsigned, so that running over wraps instead of being undefined; differences of corners
        // stay right modulo the range of T.
        U row = 0;
        for (int x = 0; x < src.width; ++x) {
            row = static_cast<U>(row + value(in[x]));
            // The pixels 1, 2 above 3, 4 give 1, 3 in the first row of sums; in the second, `row`
            // becomes 3 and then 7, which makes 4 and 10.
            out[x] = static_cast<T>(static_cast<U>(above[x]) + row);
        }
    }
}

constexpr auto pixel = [](uint8_t p) { return uint32_t{p}; };
// At most 65025, so 32 bits hold the squares of 66051 white pixels before their sum wraps.
constexpr auto square = [](uint8_t p) { return uint32_t{p} * p; };

bool fits(const KfdMat& integral, const KfdMat& src) {
    return integral.rows == src.rows + 1 && integral.cols == src.cols + 1;
}

// Checks its three arrays before it writes to any of them, so a refused call leaves the sums as
// they were. The squares may be left out, but squares that are given and don't suit also stop the
// plain sum.
void integralOf(const void* srcArray, void* sumArray, void* sqArray, bool allow64Bits) {
    KfdMat headers[3];
    const KfdMat *const src = fpkf_kfGetMat(srcArray, &headers[0], nullptr),
                        *const sum = fpkf_kfGetMat(sumArray, &headers[1], nullptr),
                        *const sq = fpkf_kfGetMat(sqArray, &headers[2], nullptr);
    if (!src || !sum || elementType(*src) != kU8 || elementType(*sum) != kS32 || !fits(*sum, *src)) return;
    const bool wide = sq && elementType(*sq) == kS64;
    if (sqArray && (!sq || !fits(*sq, *src) || !(elementType(*sq) == kS32 || (wide && allow64Bits)))) return;
    integrate(elements<const uint8_t>(*src), elements<int32_t>(*sum), pixel);
    if (wide)
        integrate(elements<const uint8_t>(*src), elements<int64_t>(*sq), square);
    else if (sq)
        integrate(elements<const uint8_t>(*src), elements<int32_t>(*sq), square);
}

// Drops `shift` low bits of each pixel before adding, so with a shift of 1 a pixel of 255 counts
// as 127 and its square as 16129. `size` is that of the picture; the sums need one more row and
// column.
template <int shift>
void integral16(const uint8_t* src, int32_t srcStep, uint16_t* sum, int32_t sumStep, uint32_t* sqSum,
                int32_t sqSumStep, KfdSize size) {
    const tov::Plane<const uint8_t> in{src, size.width, size.height, srcStep};
    integrate(in, tov::Plane<uint16_t>{sum, size.width + 1, size.height + 1, sumStep},
              [](uint8_t p) { return uint32_t{p} >> shift; });
    if (sqSum)
        integrate(in, tov::Plane<uint32_t>{sqSum, size.width + 1, size.height + 1, sqSumStep},
                  [](uint8_t p) { return (uint32_t{p} >> shift) * (uint32_t{p} >> shift); });
}

}  // namespace

// Takes a matrix or an image. A matrix is returned itself and `header` stays untouched; for an
// image `header` is filled and returned, sharing the image's pixels, so it must not outlive them.
// `status` becomes 0 even when the result is null.
KfdMat* fpkf_kfGetMat(const void* array, KfdMat* header, int32_t* status) {
    if (status) *status = 0;
    if (!array || !header) return nullptr;
    auto* const matrix = static_cast<KfdMat*>(const_cast<void*>(array));
    // Both records begin with the word that tells them apart: an image has its own small size
    // there, which can't carry the tag in the upper half.
    if ((matrix->type & 0xffff0000) == kMatTag) return matrix->data ? matrix : nullptr;

    const auto& image = *static_cast<const KfdImage*>(array);
    if (image.headerSize != sizeof(KfdImage)) return nullptr;
    const int32_t type = typeOf(image.depth);
    if (!image.pixels || type < 0 || image.width < 1 || image.height < 1 || image.channels < 1 ||
        image.channels > 4)
        return nullptr;
    // Bytes of a row without padding. A single row needs no step and gets 0, which also counts as
    // gapless.
    const int32_t least = image.height > 1 ? kElementBytes[type] * image.channels * image.width : 0;
    const bool unset = image.rowBytes == 0 || image.rowBytes == 0x7fffffff;
    if (!unset && image.rowBytes < least) return nullptr;
    const int32_t step = unset || image.height == 1 ? least : image.rowBytes;
    *header = {
        kMatTag | (step == least ? kGapless : 0) | static_cast<uint32_t>(type + 8 * (image.channels - 1)),
        step,
        nullptr,
        image.pixels,
        image.height,
        image.width};
    return header;
}

void fpkf_kfIntegral(const void* src, void* sum, void* sqSum) { integralOf(src, sum, sqSum, true); }

// Unlike fpkf_kfIntegral it refuses squares of 64 bits, and then doesn't write the plain sum
// either.
void fpkf_kfIntegral_smallrect(const void* src, void* sum, void* sqSum) {
    integralOf(src, sum, sqSum, false);
}

void ikfIntegralImage_8u16u_32s_C1R_Sparse_32shift(const uint8_t* src, int32_t srcStep, uint16_t* sum,
                                                   int32_t sumStep, uint32_t* sqSum, int32_t sqSumStep,
                                                   KfdSize size) {
    integral16<0>(src, srcStep, sum, sumStep, sqSum, sqSumStep, size);
}
void ikfIntegralImage_8u16u_32s_C1R_SPARSE_FT(const uint8_t* src, int32_t srcStep, uint16_t* sum,
                                              int32_t sumStep, uint32_t* sqSum, int32_t sqSumStep,
                                              KfdSize size) {
    integral16<0>(src, srcStep, sum, sumStep, sqSum, sqSumStep, size);
}
// Sums halved pixels, which the two SPARSE variants above don't.
void ikfIntegralImage_8u16u_32s_C1R_FD(const uint8_t* src, int32_t srcStep, uint16_t* sum, int32_t sumStep,
                                       uint32_t* sqSum, int32_t sqSumStep, KfdSize size) {
    integral16<1>(src, srcStep, sum, sumStep, sqSum, sqSumStep, size);
}
void ikfIntegralImage_8u16u_32s_C1R_FT(const uint8_t* src, int32_t srcStep, uint16_t* sum, int32_t sumStep,
                                       uint32_t* sqSum, int32_t sqSumStep, KfdSize size) {
    integral16<1>(src, srcStep, sum, sumStep, sqSum, sqSumStep, size);
}

// Each pixel written is the mean of the block of n x n pixels that begins there, so blocks overlap
// and the picture keeps its size. The integral must reach n rows below the last block's first row.
// The last n - 1 rows of the area aren't written.
void fpkf_ComputeimgpyramidbasedonIntegral(KfdImage* dst, const KfdImage* sum, int32_t width, int32_t height,
                                           int32_t level, int32_t x0, int32_t y0) {
    // Up to level 4 the sum of a block fits 16 bits, so it is exact although the integral wraps.
    if (!dst || !sum || level < 0 || level > 4) return;
    const int n = 1 << level, columns = width - n + 1;
    for (int y = 0; y <= height - n; ++y) {
        const uint16_t* const upper = tov::planeOf<const uint16_t>(*sum).row(y0 + y) + x0;
        const uint16_t* const lower = tov::planeOf<const uint16_t>(*sum).row(y0 + y + n) + x0;
        uint8_t* const out = tov::planeOf(*dst).row(y0 + y) + x0;
        for (int x = 0; x < columns; ++x) {
            // The cast undoes a wrap: corners 65000, 65500, 65400 and 1384 give -64516, which
            // becomes 1020, and at level 2 the mean is 1020 >> 4 = 63.
            const auto block = static_cast<uint16_t>(upper[x] - upper[x + n] - lower[x] + lower[x + n]);
            out[x] = static_cast<uint8_t>(block >> 2 * level);
        }
        // Columns where no whole block fits become 0: the last three of 20 at level 2. In an area
        // narrower than a block that is the whole row.
        std::fill_n(out + std::max(columns, 0), std::min(n - 1, width), uint8_t{0});
    }
}
