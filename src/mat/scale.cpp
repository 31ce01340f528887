/*
 * Halves, quarters and doubles planes in fixed ratios with integer sums, one task per row on the
 * pool. Reductions go through the destination rows and read whole blocks of the source, so source
 * pixels left over at the right and bottom are not used. Doubling writes two rows for each source
 * row, and only when all are done does repeatLast fill the extra column and row, because it copies
 * finished pixels.
 */
#include "mat/scale.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// A pair of neighbours as one number: adding its halves needs no shuffling of lanes.
inline int sumOfPair(const uint8_t* p) {
    // The order of bytes in memory doesn't matter, as both halves are added. memcpy allows any
    // address.
    uint16_t pair;
    std::memcpy(&pair, p, 2);
    return (pair & 255) + (pair >> 8);
}
inline int sumOfPair(const int16_t* p) { return p[0] + p[1]; }

template <class T>
void halveRow(const T* a, const T* b, int width, T* __restrict out) {
    using Sum = std::conditional_t<sizeof(T) == 1, uint16_t, int>;  // narrow lanes are twice as many
    for (int x = 0; x < width; ++x) {
        // Four bytes and the rounding make at most 1022, far within 16 bits. For negative numbers
        // the shift rounds down after 2 is added, so a sum of -6, a mean of -1.5, gives -1.
        const Sum sum = static_cast<Sum>(sumOfPair(a + 2 * x) + sumOfPair(b + 2 * x) + 2);
        out[x] = static_cast<T>(sum >> 2);
    }
}

template <class T>
void halve(QcvParallelPool* pool, Plane<const T> src, Plane<T> dst) {
    forEachRow(pool, dst.height,
               [=](int y) { halveRow(src.row(2 * y), src.row(2 * y + 1), dst.width, dst.row(y)); });
}

void quarterRow(const uint8_t* src, ptrdiff_t pitch, int width, uint8_t* __restrict out) {
    for (int x = 0; x < width; ++x) {
        // Starts with half of the divisor 16, which rounds the mean.
        int sum = 8;
        for (int y = 0; y < 4; ++y) {
            const uint8_t* const four = src + y * pitch + 4 * x;
            sum += four[0] + four[1] + four[2] + four[3];
        }
        out[x] = static_cast<uint8_t>(sum >> 4);
    }
}

/// Means of 2 x 2 pairs, `Step` pairs apart.
template <int Step>
void reducePairsRow(const uint8_t* a, const uint8_t* b, int width, uint8_t* __restrict out) {
    for (int x = 0; x < width; ++x) {
        // Counts bytes: a pair has two, so i + 2 is the same channel in the next pair.
        const int i = 2 * Step * x;
        out[2 * x] = static_cast<uint8_t>((a[i] + a[i + 2] + b[i] + b[i + 2] + 2) >> 2);
        out[2 * x + 1] = static_cast<uint8_t>((a[i + 1] + a[i + 3] + b[i + 1] + b[i + 3] + 2) >> 2);
    }
}

/// The first mean begins `Offset` pairs in and down.
template <int Step, int Offset>
void reducePairs(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst) {
    const Plane<const uint8_t> from = src.as<const uint8_t>();
    const Plane<uint8_t> to = dst.as<uint8_t>();
    forEachRow(pool, dst.height, [=](int y) {
        // With Step 4 and Offset 1, destination row 1 reads source rows 5 and 6, and its second
        // pair takes the source pairs 5 and 6: the middle of the 4 x 4 block. dst.width counts
        // pairs, as reducePairsRow expects, where to.width would not.
        const int row = Step * y + Offset;
        reducePairsRow<Step>(from.row(row) + 2 * Offset, from.row(row + 1) + 2 * Offset, dst.width,
                             to.row(y));
    });
}

/// Fills what lies beyond the doubled source: one column, one row.
template <class T>
void repeatLast(Plane<T> dst, int width, int height) {
    for (int y = 0; y < std::min(dst.height, height); ++y) {
        for (int x = width; x < dst.width; ++x) dst.row(y)[x] = dst.row(y)[width - 1];
    }
    // Comes after the columns, so that the copied row already has its last pixel and the corner is
    // filled too. Both steps read the last doubled pixel, so the source can't be empty.
    for (int y = height; y < dst.height; ++y) {
        std::memcpy(dst.row(y), dst.row(height - 1), sizeof(T) * static_cast<size_t>(dst.width));
    }
}

// Writes 2 * n pixels, each 3/4 from the nearer column and 1/4 from the farther, and the same for
// the rows. If both rows are 0, 160 the result is 0, 40, 120, 160. The first and last pixels have
// no farther column and use their own twice; n has to be at least 1.
void blendRow(const uint8_t* near, const uint8_t* far, int n, uint8_t* __restrict out) {
    const auto mix = [&](int nearX, int farX) {
        const int a = 3 * near[nearX] + near[farX], b = 3 * far[nearX] + far[farX];
        return static_cast<uint8_t>((3 * a + b + 8) >> 4);
    };
    out[0] = mix(0, 0);
    for (int x = 0; x < n - 1; ++x) {
        out[2 * x + 1] = mix(x, x + 1);
        out[2 * x + 2] = mix(x + 1, x);
    }
    out[2 * n - 1] = mix(n - 1, n - 1);
}

/// The rows that source rows `a` and `b` below it become, for n pixels of `Channels` bytes.
template <int Channels>
void doubleRow(const uint8_t* a, const uint8_t* b, int n, uint8_t* __restrict upper,
               uint8_t* __restrict lower) {
    // Makes the 2 x 2 pixels that begin at pixel `x`. Rows 10, 20 and 30, 40 become 10, 15, 20, 20
    // above and 20, 25, 30, 30 below; the last pixel is its own right neighbour.
    const auto put = [=](int x, int next) {
        for (int c = 0; c < Channels; ++c) {
            const int i = Channels * x + c, j = Channels * next + c, o = 2 * Channels * x + c;
            upper[o] = a[i];
            upper[o + Channels] = static_cast<uint8_t>((a[i] + a[j] + 1) >> 1);
            lower[o] = static_cast<uint8_t>((a[i] + b[i] + 1) >> 1);
            lower[o + Channels] = static_cast<uint8_t>((a[i] + a[j] + b[i] + b[j] + 2) >> 2);
        }
    };
    for (int x = 0; x < n - 1; ++x) put(x, x + 1);
    put(n - 1, n - 1);
}

template <class T>
void doubleByCopy(QcvParallelPool* pool, Plane<const T> src, Plane<T> dst) {
    const Plane<const uint8_t> from = src.template as<const uint8_t>();
    const Plane<uint8_t> to = dst.template as<uint8_t>();
    forEachRow(pool, src.height, [=](int y) {
        // The last row has none below and is averaged with itself, which repeats it.
        const uint8_t* const below = from.row(std::min(y + 1, src.height - 1));
        doubleRow<sizeof(T)>(from.row(y), below, src.width, to.row(2 * y), to.row(2 * y + 1));
    });
    repeatLast(dst, 2 * src.width, 2 * src.height);
}

}  // namespace

void downscale2xAverage(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    halve(pool, src, dst);
}
void downscale2x16(QcvParallelPool* pool, Plane<const int16_t> src, Plane<int16_t> dst) {
    halve(pool, src, dst);
}

void downscale4xAverage(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    forEachRow(pool, dst.height,
               [=](int y) { quarterRow(src.row(4 * y), src.pitch, dst.width, dst.row(y)); });
}

void downscale2xChroma(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst) {
    reducePairs<2, 0>(pool, src, dst);
}
void downscale4xChroma(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst) {
    reducePairs<4, 1>(pool, src, dst);
}

void upscale2xBilinear(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    const int rows = 2 * src.height;
    forEachRow(pool, rows, [=](int y) {
        // An even row lies nearer to the source row above, an odd one to that below: row 3 takes
        // rows 1 and 2, row 4 takes 2 and 1. At the top and bottom the clamp makes both the same
        // row.
        const int near = y / 2, far = std::clamp(y % 2 ? near + 1 : near - 1, 0, src.height - 1);
        blendRow(src.row(near), src.row(far), src.width, dst.row(y));
    });
    repeatLast(dst, 2 * src.width, rows);
}

void upscale2xCopyPlane(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    doubleByCopy(pool, src, dst);
}
void upscale2xCopy(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst) {
    doubleByCopy(pool, src, dst);
}

}  // namespace tov
