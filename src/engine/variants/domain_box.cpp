/*
 * Splits edge-aware smoothing into steps: differences in a guide become distances between
 * neighbours, running sums turn these into positions, and a box pass averages samples whose
 * positions lie close together. A strong edge puts a long distance between two pixels, which keeps
 * them out of each other's windows. Distances must be summed exactly once before a box pass, as
 * the sums replace them. The box pass turns its result, so that columns can be read as rows the
 * second time.
 */
#include "engine/variants/domain_box.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "base/numeric.h"
#include "engine/filters/domain_windows.h"
#include "imgproc/parallel/bands.h"

namespace tov {

void domainDistanceMT(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<uint16_t> across,
                      Plane<uint16_t> down, float ratio) {
    constexpr int kLongest = 32767;  // positions wrap around
    uint16_t step[256];
    for (int difference = 0; difference < 256; ++difference) {
        // With a ratio of 2, equal pixels are 1 apart and a difference of 10 makes 21.
        const int exact = truncSat<int>(static_cast<float>(difference) * ratio + 1);
        step[difference] = static_cast<uint16_t>(clampTo(exact, 1, kLongest));
    }
    forEachRow(pool, guide.height, [&](int y) {
        const uint8_t* const row = guide.row(y);
        // The first row is compared with itself, as is the first column below, which gives the
        // step of 1.
        const uint8_t* const above = guide.row(std::max(y - 1, 0));
        for (int x = 0; x < guide.width; ++x) {
            across.at(x, y) = step[std::abs(row[x] - row[std::max(x - 1, 0)])];
            down.at(x, y) = step[std::abs(row[x] - above[x])];
        }
    });
}

void domainRowAccumulateMT(QcvParallelPool* pool, Plane<uint16_t> steps) {
    forEachRow(pool, steps.height, [=](int y) {
        uint16_t* const row = steps.row(y);
        // Sums stay in 16 bits: 65530 and a step of 10 give 4.
        std::partial_sum(row, row + steps.width, row);
    });
}

void domainColumnAccumulateMT(QcvParallelPool* pool, Plane<uint16_t> steps) {
    // A row needs the finished one above it, so tasks share out columns instead of rows.
    forBands(pool, steps.width, bands(8), [=](int first, int end, int) {
        for (int y = 1; y < steps.height; ++y) {
            const uint16_t* const above = steps.row(y - 1);
            uint16_t* __restrict const row = steps.row(y);
            for (int x = first; x < end; ++x) row[x] = static_cast<uint16_t>(row[x] + above[x]);
        }
    });
}

// Integer sums have 32 bits; the unsigned one holds up to 65537 samples of 65535.
template <class Sample, class Position, MeanRounding rounding>
void domainBoxPass(QcvParallelPool* pool, Plane<const Sample> in, Plane<Sample> out,
                   Plane<const Position> positions,
                   std::conditional_t<std::is_floating_point_v<Position>, float, int> radius) {
    using Sum = std::conditional_t<std::is_floating_point_v<Sample>, float,
                                   std::conditional_t<std::is_signed_v<Sample>, int32_t, uint32_t>>;
    constexpr int kHalf = rounding == MeanRounding::nearest ? 16384 : 0;
    // A negative radius counts as 0.
    const auto reach = std::max<decltype(radius)>(0, radius);
    forEachRow(pool, in.height, [=](int y) {
        forWindows<Sum>(in.row(y), positions.row(y), in.width, reach, [=](int x, Sum sum, int count) {
            // Row y of `in` becomes column y of `out`, so tasks never write the same sample. `out`
            // must not share memory with `in`, whose rows are still being read.
            out.at(y, x) = static_cast<Sample>(meanOf<kHalf>(sum, count));
        });
    });
}

// The template's body is visible only in this source file, so callers can link just the
// combinations listed here. A new one needs its own line.
template void domainBoxPass<uint8_t, uint16_t, MeanRounding::nearest>(QcvParallelPool*, Plane<const uint8_t>,
                                                                      Plane<uint8_t>, Plane<const uint16_t>,
                                                                      int);
template void domainBoxPass<uint8_t, uint16_t, MeanRounding::down>(QcvParallelPool*, Plane<const uint8_t>,
                                                                   Plane<uint8_t>, Plane<const uint16_t>,
                                                                   int);
template void domainBoxPass<uint16_t, uint16_t, MeanRounding::nearest>(QcvParallelPool*,
                                                                       Plane<const uint16_t>, Plane<uint16_t>,
                                                                       Plane<const uint16_t>, int);
template void domainBoxPass<int16_t, int16_t, MeanRounding::down>(QcvParallelPool*, Plane<const int16_t>,
                                                                  Plane<int16_t>, Plane<const int16_t>, int);
template void domainBoxPass<float, float, MeanRounding::nearest>(QcvParallelPool*, Plane<const float>,
                                                                 Plane<float>, Plane<const float>, float);

}  // namespace tov
