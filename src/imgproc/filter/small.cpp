// Filters over 3 x 3 pixels, and the threshold.
#include <algorithm>
#include <cstdint>

#include "base/order.h"
#include "imgproc/filter/neighbourhood.h"
#include "tovalin/toolkit/filter.h"

namespace tov {
namespace {

// The factor 85 / 256 stands for a third without a division. The largest product, 765 * 85 =
// 65025, still fits the 16 bits it is cast to. The result falls slightly short: a flat area of 255
// gives 65025 >> 8 = 254, and the second pass of the separable filter turns that into 253.
struct MeanOfThree {
    static constexpr int radius = 1;
    uint8_t operator()(const uint8_t* p, ptrdiff_t s) const {
        return static_cast<uint8_t>(static_cast<uint16_t>((p[-s] + p[0] + p[s]) * 85) >> 8);
    }
};

// 28 is the largest factor that keeps the product in 16 bits: 9 * 255 * 28 = 64260, while 29 would
// give 66555 and wrap. As 28 / 256 is less than a ninth, a flat area of 255 comes out as 251,
// darker than the 253 of the separable mean.
struct MeanOfNine {
    static constexpr int radius = 1;
    uint8_t operator()(const uint8_t* p, ptrdiff_t s) const {
        const int sum = p[-s - 1] + p[-s] + p[-s + 1] + p[-1] + p[0] + p[1] + p[s - 1] + p[s] + p[s + 1];
        return static_cast<uint8_t>(static_cast<uint16_t>(sum * 28) >> 8);
    }
};

/// With each column sorted, the median is the middle one of the highest low, the middle middle and the lowest
/// high value.
struct MedianOfNine {
    static constexpr int radius = 1;
    uint8_t operator()(const uint8_t* p, ptrdiff_t s) const {
        uint8_t low[3], mid[3], high[3];
        for (int c = 0; c < 3; ++c) {
            const uint8_t a = p[c - 1 - s], b = p[c - 1], d = p[c - 1 + s];
            low[c] = lower(lower(a, b), d);
            mid[c] = middle(a, b, d);
            high[c] = higher(higher(a, b), d);
        }
        // For the columns 1 2 3, 4 5 6 and 7 8 9 the three candidates are 7, 5 and 3, and their
        // middle, 5, is the median. The highest low may thus exceed the lowest high, so the
        // candidates need a real middle and not a fixed order.
        return middle(higher(higher(low[0], low[1]), low[2]), middle(mid[0], mid[1], mid[2]),
                      lower(lower(high[0], high[1]), high[2]));
    }
};

// Half the sum of the horizontal and vertical differences, capped at 255. A step from 0 to 100
// between the left and the right column gives gx = 400, gy = 0 and the output 200.
struct Sobel {
    static constexpr int radius = 1;
    static constexpr uint16_t sum(int a, int b, int c) { return static_cast<uint16_t>(a + 2 * b + c); }
    // Subtracts the smaller from the larger, so the unsigned result can't wrap. A sum is at most 4
    // * 255 = 1020, which leaves room for gx + gy as well.
    static constexpr uint16_t distance(uint16_t a, uint16_t b) {
        return static_cast<uint16_t>(static_cast<uint16_t>(a > b ? a : b) -
                                     static_cast<uint16_t>(a > b ? b : a));
    }

    uint8_t operator()(const uint8_t* p, ptrdiff_t s) const {
        const uint16_t gx = distance(sum(p[1 - s], p[1], p[1 + s]), sum(p[-1 - s], p[-1], p[-1 + s]));
        const uint16_t gy = distance(sum(p[-s - 1], p[-s], p[-s + 1]), sum(p[s - 1], p[s], p[s + 1]));
        const auto half = static_cast<uint16_t>(static_cast<uint16_t>(gx + gy) >> 1);
        return static_cast<uint8_t>(half < 255 ? half : 255);
    }
};

/// Grows or shrinks bright areas: `pick` is the larger or smaller of two values. Neighbours outside the image
/// don't count.
template <class Pick>
int32_t morph3x3(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int width, int height, Pick pick) {
    if (!src || !dst || !tmp) return -1;
    // The first and last column read a neighbour without a test, so a row needs two pixels.
    if (width < 2 || height < 2) return -2;
    for (int y = 0; y < height; ++y) {
        const uint8_t* const from = src + ptrdiff_t{y} * width;
        uint8_t* __restrict const to = tmp + ptrdiff_t{y} * width;
        to[0] = pick(from[0], from[1]);
        for (int x = 1; x < width - 1; ++x) to[x] = pick(pick(from[x - 1], from[x]), from[x + 1]);
        to[width - 1] = pick(from[width - 2], from[width - 1]);
    }
    // The source has been read completely by now, so `dst` may be `src`; `tmp` must be separate
    // from both. At the top and bottom the row stands in for its missing neighbour, which can't
    // change a maximum or minimum.
    for (int y = 0; y < height; ++y) {
        const uint8_t* const here = tmp + ptrdiff_t{y} * width;
        const uint8_t* const above = y > 0 ? here - width : here;
        const uint8_t* const below = y < height - 1 ? here + width : here;
        uint8_t* __restrict const to = dst + ptrdiff_t{y} * width;
        for (int x = 0; x < width; ++x) to[x] = pick(pick(above[x], here[x]), below[x]);
    }
    return 0;
}

// The kernels read source rows after output has been written, so `dst` must not overlap `src`. A
// plane two pixels wide or high is all edge and comes out as a copy.
template <class Kernel>
int32_t filterPlane(const uint8_t* src, uint8_t* dst, int width, int height, int srcPitch, int dstPitch,
                    Kernel kernel) {
    if (!src || !dst) return -1;
    if (width < 2 || height < 2) return -2;
    filterDirect(src, dst, width, height, srcPitch, dstPitch, kernel);
    return 0;
}

}  // namespace
}  // namespace tov

using namespace tov;

// `tmp` takes a full image of width * height bytes, as the second pass reads the finished first
// one.
int32_t qcvFilterBox3x3u8(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width, int32_t height) {
    if (!src || !dst || !tmp) return -1;
    if (width < 2 || height < 2) return -2;
    filterSeparable(src, dst, tmp, width, height, MeanOfThree{});
    return 0;
}

int32_t qcvFilterBox3x3u8_2D(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height,
                             int32_t srcPitch, int32_t dstPitch) {
    return filterPlane(src, dst, width, height, srcPitch, dstPitch, MeanOfNine{});
}

int32_t qcvFilterMedian3x3u8(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height) {
    return filterPlane(src, dst, width, height, width, width, MedianOfNine{});
}

int32_t qcvFilterSobel3x3u8(const uint8_t* src, uint8_t* dst, int32_t width, int32_t height) {
    return filterPlane(src, dst, width, height, width, width, Sobel{});
}

int32_t qcvFilterDilate3x3u8(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width, int32_t height) {
    return morph3x3(src, dst, tmp, width, height, higher);
}

int32_t qcvFilterErode3x3u8(const uint8_t* src, uint8_t* dst, uint8_t* tmp, int32_t width, int32_t height) {
    return morph3x3(src, dst, tmp, width, height, lower);
}

// A pixel equal to the threshold becomes 0, so a threshold of 255 blackens everything. The loop
// runs over whole pitches, padding included: both buffers must hold pitch * height bytes, and the
// width is just checked.
int32_t qcvFilterThresholdu8(const uint8_t* src, uint8_t* dst, int32_t threshold, int32_t width,
                             int32_t height, int32_t pitch) {
    if (!src || !dst) return -1;
    if (pitch < 2 || width < 2 || height < 2 || threshold < 0 || threshold > 255) return -2;
    const int64_t count = int64_t{pitch} * height;
    for (int64_t i = 0; i < count; ++i) dst[i] = src[i] > threshold ? 255 : 0;
    return 0;
}
