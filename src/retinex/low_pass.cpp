/*
 * Smooths planes of logarithms by way of a pyramid. kdlPyramidFilter halves the plane level by
 * level, then walks back up, blending each smoothed coarser level into the finer one in place.
 * kdlPyramidSmoothBlendYuvMT takes the last step at full size and records how far the mean moved.
 * Both get their smoothed rows from SmoothRows, whose buffers are split by band, so a band's
 * number must stay below kBands.
 */
#include "retinex/low_pass.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/buf.h"
#include "base/independent.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kBands = 8;

// With share from 0 to 1024 the result lies between the two values, so it fits 16 bits. Smooth
// 1000 and own 2000 at share 922 give 1946512 >> 10 = 1900.
int16_t mix(int smooth, int own, int share) {
    return static_cast<int16_t>((smooth * (1024 - share) + own * share + 512) >> 10);
}

Plane<const int16_t> readOnly(const Plane<int16_t>& plane) { return plane; }

/// An odd source's last column is mixed with the one before it, its last row stands alone.
void downSample2x2(Plane<const int16_t> src, Plane<int16_t> dst, int first, int end) {
    // The source must be at least 2 wide, or the odd column would read before the row. With a
    // width of 5, out[2] averages columns 3 and 4, though column 3 is already part of out[1]. A
    // last row without a partner is counted twice.
    const int pairs = src.width / 2;
    for (int y = first; y < end; ++y) {
        const int16_t* const upper = src.row(2 * y);
        const int16_t* const lower = src.row(std::min(2 * y + 1, src.height - 1));
        int16_t* const out = dst.row(y);
        const auto mean = [=](int x) {
            return static_cast<int16_t>((upper[x] + upper[x + 1] + lower[x] + lower[x + 1] + 2) >> 2);
        };
        TOV_INDEPENDENT
        for (int x = 0; x < pairs; ++x) out[x] = mean(2 * x);
        if (pairs < dst.width) out[pairs] = mean(2 * pairs - 1);
    }
}

void kdlPyramidDownscaleMT(QcvParallelPool* pool, Plane<const int16_t> src, Plane<int16_t> dst) {
    forBands(pool, dst.height, bands(kBands),
             [&](int first, int end, int) { downSample2x2(src, dst, first, end); });
}

/// Two rows for each band: the smoothed one, and what it is made of.
class SmoothRows {
  public:
    // The two extra values in a row hold the repeated edges of the vertical sums.
    explicit SmoothRows(Plane<const int16_t> src)
        : src_(src), stride_(int64_t{src.width} + 2), rows_(Buf<int16_t>::alloc(2 * kBands * stride_)) {}
    explicit operator bool() const { return static_cast<bool>(rows_); }

    // Smooths down the columns first, then along the row, rounding both times. The result lies in
    // the band's buffer and is overwritten by that band's next call.
    const int16_t* kdlSmooth(int y, int band) const {
        const int16_t *const above = src_.row(std::max(y - 1, 0)), *const middle = src_.row(y),
                             *const below = src_.row(std::min(y + 1, src_.height - 1));
        int16_t* const out = rows_.data() + 2 * band * stride_;
        int16_t* const column = out + stride_ + 1;
        const int width = src_.width;
        TOV_INDEPENDENT
        for (int x = 0; x < width; ++x) {
            column[x] = static_cast<int16_t>((above[x] + 2 * middle[x] + below[x] + 2) >> 2);
        }
        // The edge values are repeated once the vertical pass is done and before the horizontal
        // one reads them; this spares the loop a test at either end.
        column[-1] = column[0];
        column[width] = column[width - 1];
        TOV_INDEPENDENT
        for (int x = 0; x < width; ++x) {
            out[x] = static_cast<int16_t>((column[x - 1] + 2 * column[x] + column[x + 1] + 2) >> 2);
        }
        return out;
    }

  private:
    Plane<const int16_t> src_;
    int64_t stride_;
    Buf<int16_t> rows_;
};

void kdlBlend(const int16_t* coarse, int16_t* fine, int width, int share) {
    TOV_INDEPENDENT
    for (int i = 0; i < width / 2; ++i) {
        fine[2 * i] = mix(coarse[i], fine[2 * i], share);
        fine[2 * i + 1] = mix(coarse[i], fine[2 * i + 1], share);
    }
    // An odd width leaves one pixel without a partner: at width 5 it is fine[4], which takes
    // coarse[2].
    if (width % 2) fine[width - 1] = mix(coarse[width / 2], fine[width - 1], share);
}

void kdlBlendYuv(const int16_t* smooth, int16_t* mean, int16_t* deviation, int width, int share) {
    TOV_INDEPENDENT
    for (int x = 0; x < width; ++x) {
        // The old mean is kept because the deviation needs it after the mean is overwritten. Own
        // 5000 and smooth 4000 at share 512 give a mean of 4500 and a difference of 500.
        const int16_t own = mean[x];
        mean[x] = mix(smooth[x], own, share);
        deviation[x] = static_cast<int16_t>(lightDeviation(own - mean[x]));
    }
}

Status kdlPyramidSmoothBlendMT(QcvParallelPool* pool, Plane<const int16_t> coarse, Plane<int16_t> fine,
                               int share) {
    const SmoothRows rows(coarse);
    if (!rows) return Status::noMemory;
    // Two fine rows share one smoothed coarse row, so bands have to start at even rows; only the
    // last row of an odd height is blended alone.
    forBands(pool, fine.height, evenBands(kBands), [&](int first, int end, int band) {
        for (int y = first; y < end; y += 2) {
            const int16_t* const smooth = rows.kdlSmooth(y / 2, band);
            kdlBlend(smooth, fine.row(y), fine.width, share);
            if (y + 1 < end) kdlBlend(smooth, fine.row(y + 1), fine.width, share);
        }
    });
    return Status::ok;
}

}  // namespace

int lightDeviation(int difference) {
    // Small squares are rounded down to an even number of 1024ths.
    const int square = difference * difference;
    // The limit of 3 << 21 is passed from a difference of 2509 on, and the cap of 32831 flattens
    // the result from 5793 on. A difference of 500 gives 244 + 64 = 308 and so 561.
    const int sum = (square < 3 << 21 ? square >> 11 << 1 : square >> 10) + 64;
    return static_cast<int>(32 * std::sqrt(static_cast<float>(std::min(sum, 32831))));
}

Status kdlPyramidFilter(QcvParallelPool* pool, Plane<int16_t> plane, LightFading& fading) {
    if (std::min(plane.width, plane.height) < 2) return Status::ok;
    // Level 0 is the caller's plane; the others live in pixels until the function returns. Halving
    // an int dimension reaches 1 well within 32 levels.
    std::array<Buf<int16_t>, 32> pixels;
    std::array<Plane<int16_t>, 33> levels{plane};
    size_t top = 0;
    // A plane of 40 x 12 shrinks to 20 x 6, 10 x 3, 5 x 2 and 3 x 1. Running out of memory here
    // leaves the caller's plane as it was.
    do {
        const Plane<int16_t> fine = levels[top];
        const int width = (fine.width + 1) / 2, height = (fine.height + 1) / 2;
        pixels[top] = Buf<int16_t>::alloc(int64_t{width} * height);
        if (!pixels[top]) return Status::noMemory;
        levels[top + 1] = pixels[top].plane(width, height);
        kdlPyramidDownscaleMT(pool, readOnly(fine), levels[top + 1]);
        ++top;
    } while (std::min(levels[top].width, levels[top].height) >= 2);

    // The share moves on after the final blend too, so the caller finds the next one in fading.
    for (; top > 0; --top, fading.next()) {
        TOV_TRY(kdlPyramidSmoothBlendMT(pool, levels[top], levels[top - 1], fading.share));
    }
    return Status::ok;
}

Status kdlPyramidSmoothBlendYuvMT(QcvParallelPool* pool, Plane<const int16_t> light, Plane<int16_t> mean,
                                  Plane<int16_t> deviation, int share) {
    const SmoothRows rows(light);
    if (!rows) return Status::noMemory;
    forBands(pool, light.height, bands(kBands), [&](int first, int end, int band) {
        for (int y = first; y < end; ++y)
            kdlBlendYuv(rows.kdlSmooth(y, band), mean.row(y), deviation.row(y), light.width, share);
    });
    return Status::ok;
}

}  // namespace tov
