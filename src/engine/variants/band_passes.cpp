/*
 * Reduces rows of byte pixels to flags, masks and weights, and smooths the pixels that a mask
 * selects. The three group maps share one loop, flagGroups, and differ just in group size and in
 * the test on a group's lowest value, highest value and sum. The other passes go pixel by pixel.
 * Nothing is kept between calls, so results travel only through the planes.
 */
#include "engine/variants/band_passes.h"

#include <algorithm>

#include "mat/map_pixels.h"

namespace tov {
namespace {

/// flags = 255 where differs(lowest, highest, sum) of a group holds.
template <int Size, class Differs>
void flagGroups(QcvParallelPool* pool, Plane<const uint8_t> map, Plane<uint8_t> flags, Differs differs) {
    // The division drops leftover pixels: a width of 10 gives two groups of four, and flags needs
    // just that many columns.
    forEachRow(pool, map.height, [&](int y) {
        const uint8_t* p = map.row(y);
        uint8_t* const out = flags.row(y);
        for (int g = 0; g < map.width / Size; ++g, p += Size) {
            int low = p[0], high = p[0], sum = 0;
            for (int i = 0; i < Size; ++i) {
                low = std::min<int>(low, p[i]);
                high = std::max<int>(high, p[i]);
                sum += p[i];
            }
            out[g] = differs(low, high, sum) ? 255 : 0;
        }
    });
}

}  // namespace

void flatAreaMapMT(QcvParallelPool* pool, Plane<const uint8_t> levels, Plane<uint8_t> flags) {
    flagGroups<4>(pool, levels, flags, [](int low, int high, int sum) {
        // Adding 2 rounds the mean: 10, 10, 10, 12 sum to 42 and give 11, one level from both
        // ends, so the flag is 0. With 13 in place of 12 the mean is still 11, but 13 is two away:
        // 255.
        const int mean = (sum + 2) >> 2;
        return high - mean > 1 || mean - low > 1;
    });
}

void nonUniformAreaMapMT(QcvParallelPool* pool, Plane<const uint8_t> levels, Plane<uint8_t> flags) {
    flagGroups<4>(pool, levels, flags, [](int low, int high, int) { return high > low; });
}

void nonZeroGroupMap(Plane<const uint8_t> map, Plane<uint8_t> flags) {
    flagGroups<8>(nullptr, map, flags, [](int, int high, int) { return high > 0; });
}

void diffThresholdMaskFixedMT(QcvParallelPool* pool, Plane<const uint8_t> lowest, Plane<const uint8_t> levels,
                              int threshold, Plane<uint8_t> jumpMask) {
    // With a threshold of 10, a lowest level of 19 and a level of 30 give 255; from a lowest level
    // of 20 on, no jump counts.
    mapPixels(pool, jumpMask, lowest, levels,
              [=](int low, int level) { return low < 2 * threshold && level - low > threshold ? 255 : 0; });
}

void smoothUnderMaskMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<const uint8_t> mask,
                       Plane<uint8_t> dst) {
    // Bands cover height - 2 rows and y starts one later, so the rows above and below exist. src
    // and dst must be separate, or sums would take in neighbours that are already smoothed.
    forBands(pool, src.height - 2, bands(16, 16), [&](int first, int end, int) {
        for (int y = first + 1; y < end + 1; ++y) {
            const uint8_t *const above = src.row(y - 1), *const row = src.row(y),
                                 *const below = src.row(y + 1);
            const auto column = [=](int x) { return above[x] + 2 * row[x] + below[x]; };
            // The weights add up to 16, so adding 8 before the shift rounds, and the result stays
            // within a byte.
            for (int x = 1; x < src.width - 1; ++x)
                if (mask.at(x, y))
                    dst.at(x, y) =
                        static_cast<uint8_t>((column(x - 1) + 2 * column(x) + column(x + 1) + 8) >> 4);
        }
    });
}

void tableLookupMaskBand(Plane<const uint8_t> levels, const uint16_t* first, const uint16_t* second,
                         const uint16_t* fraction, Plane<uint8_t> weights) {
    // Bit 15 must be set in both entries to survive the two ANDs. Fractions below 16384 shift to
    // 255 at most, which keeps the weight in range: 6400 gives 255 - 100 = 155.
    mapPixels(nullptr, weights, levels, [=](uint8_t level) {
        return first[level] & second[level] & 0x8000 ? 255 - (fraction[level] >> 6) : 0;
    });
}

}  // namespace tov
