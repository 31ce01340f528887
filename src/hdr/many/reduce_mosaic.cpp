/*
 * Averages each block of the mosaic into one pixel, balances white and passes the result through
 * the gamma table into 8-bit luma. The frame is read twice: the first pass sums the light of the
 * blocks to find the gains of red and blue, the second computes the blocks again and applies those
 * gains.
 */
#include "hdr/many/reduce_mosaic.h"

#include <algorithm>
#include <array>

#include "base/numeric.h"
#include "hdr/images/reduce.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// Sums over the pixels of one colour, or their means.
struct Light {
    double r = 0, g = 0, b = 0;
};

struct Mosaic {
    Plane<const uint16_t> samples;
    BayerRed red;
    int black;

    /// The mean of a block, in 12 bits.
    Light block(int col, int row) const {
        Light sum;
        for (int y = row * kReduction; y < (row + 1) * kReduction; ++y) {
            const uint16_t* const line = samples.row(y) + col * kReduction;
            for (int x = 0; x < kReduction; ++x) {
                // Blocks start at even columns, so x has the parity of the frame's column. One
                // match of the two means green, both mean red, none means blue.
                const bool redColumn = x % 2 == red.x, redRow = y % 2 == red.y;
                (redColumn != redRow ? sum.g : redRow ? sum.r : sum.b) += line[x] - black;
            }
        }
        // A block of 8 by 8 has 16 red, 32 green and 16 blue samples, so the divisors give four
        // times the mean: 16 * 500 / 4 = 2000.
        return {sum.r / 4, sum.g / 8, sum.b / 4};
    }
};

}  // namespace

void reduceMosaic(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& frame, int black, const uint8_t* gamma,
                  const KmeImageAOD& reduced) {
    const int pitch = frame.pitches[0] ? frame.pitches[0] : 2 * frame.width;
    const Mosaic mosaic = {
        {reinterpret_cast<const uint16_t*>(frame.planes[0]), frame.width, frame.height, pitch},
        bayerRed(frame.format),
        black};
    constexpr int kBands = 8;
    std::array<Light, kBands> sums{};
    forBands(pool, reduced.height, bands(kBands), [&](int first, int end, int band) {
        Light sum;
        for (int y = first; y < end; ++y)
            for (int x = 0; x < reduced.width; ++x) {
                const Light l = mosaic.block(x, y);
                sum = {sum.r + l.r, sum.g + l.g, sum.b + l.b};
            }
        // Each band writes its own slot, so the threads need no lock.
        sums[static_cast<size_t>(band)] = sum;
    });
    Light all;
    for (const Light& s : sums) all = {all.r + s.r, all.g + s.g, all.b + s.b};
    // Green is the measure: totals of 2000 green and 1000 red give red a gain of 2. A colour
    // without light keeps gain 1.
    const double red = all.r > 0 ? all.g / all.r : 1, blue = all.b > 0 ? all.g / all.b : 1;
    forEachRow(pool, reduced.height, [&](int y) {
        const auto seen = [&](double light) {
            // Noise below black makes light negative and the gains can lift it past 4095; the
            // clamp keeps the index within 4096 entries.
            return gamma[truncSat<uint16_t>(std::clamp(light + 0.5, 0.0, 4095.0))];
        };
        for (int x = 0; x < reduced.width; ++x) {
            const Light l = mosaic.block(x, y);
            reduced.planes[0][int64_t{y} * reduced.pitches[0] + x] = truncSat<uint8_t>(
                0.299 * seen(l.r * red) + 0.587 * seen(l.g) + 0.114 * seen(l.b * blue) + 0.5);
        }
        for (int p : {1, 2})
            std::fill_n(reduced.planes[p] + int64_t{y} * reduced.pitches[p], reduced.width, uint8_t{128});
    });
}

}  // namespace tov
