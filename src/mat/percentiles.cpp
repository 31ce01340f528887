/*
 * Finds the low and high percentile of a map by counting accepted samples into a histogram and
 * walking it from both ends. The public functions differ only in their sampling step and in which
 * samples they accept.
 */
#include "mat/percentiles.h"

#include <algorithm>
#include <array>

namespace tov {
namespace {

using Histogram = std::array<uint32_t, 256>;

// `accept` gets the value and its full-size coordinates, so a guide must cover the map. With step
// 2 and width 5, columns 0 and 2 are read; the division drops the last.
template <class Accept>
Histogram count(Plane<const uint8_t> map, int step, Accept accept) {
    Histogram h{};
    for (int y = 0; y < map.height / step; ++y) {
        const uint8_t* const row = map.row(step * y);
        for (int x = 0; x < map.width / step; ++x) {
            if (accept(row[step * x], step * x, step * y)) ++h[row[step * x]];
        }
    }
    return h;
}

Percentiles rangeOf(const Histogram& h, int perMille) {
    int64_t total = 0;
    for (const uint32_t n : h) total += n;
    // Rounded to whole samples: 50 per mille of 1000 cuts 50, and of 9 none.
    const int64_t cut = (total * std::clamp(perMille, 0, 500) + 500) / 1000;
    Percentiles p;
    int64_t below = 0;
    for (int i = 0; i < 256; ++i) {
        below += h[static_cast<size_t>(i)];
        // Strictly above, so that a cut of 0 passes over empty bins.
        if (below > cut) {
            p.low = i;
            break;
        }
    }
    // One walk serves both ends of the median. For the samples 10 and 20 the cut is 1, and the
    // walk from above would give high 10 under low 20.
    if (perMille >= 500) {
        p.high = p.low;
        return p;
    }
    int64_t above = 0;
    for (int i = 255; i >= 0; --i) {
        above += h[static_cast<size_t>(i)];
        if (above > cut) {
            p.high = i;
            break;
        }
    }
    return p;
}

}  // namespace

Percentiles imagePercentileRange(Plane<const uint8_t> map, int perMille) {
    const int step = map.width < 16 || map.height < 16 ? 1 : 2;
    return rangeOf(count(map, step, [](uint8_t, int, int) { return true; }), perMille);
}

Percentiles mapPercentileRange(Plane<const uint8_t> map, int perMille) {
    return rangeOf(count(map, 2, [](uint8_t p, int, int) { return p != 0; }), perMille);
}

Percentiles mapPercentileRangeMasked(Plane<const uint8_t> map, Plane<const uint8_t> guide, int perMille,
                                     int above) {
    return rangeOf(count(map, 2, [&](uint8_t p, int x, int y) { return p != 0 && guide.at(x, y) > above; }),
                   perMille);
}

Percentiles mapPercentileRange3(Plane<const uint8_t> map, Plane<const uint8_t> guide, int perMille,
                                int above) {
    return rangeOf(count(map, 2, [&](uint8_t, int x, int y) { return guide.at(x, y) > above; }), perMille);
}

}  // namespace tov
