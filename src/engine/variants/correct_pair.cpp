/*
 * Resamples the pictures of a pair, and optionally a map that belongs to the main one, through
 * projective corrections. One template, warp, walks the target, looks up each pixel's place in the
 * source and leaves the blending of the four surrounding pixels to a mixer chosen by pixel type.
 * The mask and the spans are derived last, from the warped results, so they must follow the warps.
 */
#include "engine/variants/correct_pair.h"

#include <algorithm>
#include <cmath>

#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// mix(a, b, c, d, fx, fy) makes a pixel of four that surround its place.
template <class T, class Mix>
void warp(QcvParallelPool* pool, Plane<const T> src, Plane<T> dst, const Mat3& correction, T outside,
          Mix mix) {
    // The correction leads from source to target. Going backwards gives every target pixel exactly
    // one value, with no holes where the picture is stretched.
    const Mat3 toSource = inverse(correction);
    forEachRow(pool, dst.height, [&](int y) {
        for (int x = 0; x < dst.width; ++x) {
            const Vec3 v = toSource * Vec3{static_cast<double>(x), static_cast<double>(y), 1};
            const double u = v[0] / v[2], w = v[1] / v[2];
            // The outside value is stored first, so that a pixel skipped below is still defined.
            T& out = dst.at(x, y) = outside;
            // Written as a negated conjunction so that NaN, which a division by zero can yield,
            // also counts as outside. A point with v[2] not above 0 has no valid place in the
            // source.
            if (!(v[2] > 0 && u >= 0 && w >= 0 && u <= src.width - 1 && w <= src.height - 1)) continue;
            const int left = static_cast<int>(u), top = static_cast<int>(w);
            // On the last column or row the neighbour would lie past the edge. It is clamped, and
            // its weight is 0 there anyway.
            const int right = std::min(left + 1, src.width - 1), below = std::min(top + 1, src.height - 1);
            out = mix(src.at(left, top), src.at(right, top), src.at(left, below), src.at(right, below),
                      static_cast<float>(u - left), static_cast<float>(w - top));
        }
    });
}

constexpr auto mixGray = [](uint8_t a, uint8_t b, uint8_t c, uint8_t d, float fx, float fy) {
    // Blends along the two rows first, then between them; the 0.5 turns the truncating cast into
    // rounding.
    const float upper = a + (b - a) * fx, lower = c + (d - c) * fx;
    return static_cast<uint8_t>(upper + (lower - upper) * fy + 0.5f);
};
constexpr auto mixChroma = [](ChromaPair a, ChromaPair b, ChromaPair c, ChromaPair d, float fx, float fy) {
    return ChromaPair{mixGray(a.v, b.v, c.v, d.v, fx, fy), mixGray(a.u, b.u, c.u, d.u, fx, fy)};
};
// Values of 160 and 0 would blend to 80, which neither side holds, so the closest of the four is
// taken whole. A fraction of exactly 0.5 goes to the right or lower one.
constexpr auto nearest = [](int16_t a, int16_t b, int16_t c, int16_t d, float fx, float fy) {
    return fy < 0.5f ? (fx < 0.5f ? a : b) : (fx < 0.5f ? c : d);
};

void rowSpanScan16(QcvParallelPool* pool, Plane<const int16_t> map, RowSpan* spans) {
    forEachRow(pool, map.height, [&](int y) {
        const int16_t *const row = map.row(y), *const end = row + map.width;
        const auto valid = [](int16_t v) { return v != 0; };
        const int16_t* const first = std::find_if(row, end, valid);
        spans[y] = {};
        if (first == end) return;
        // The backward search needs no bound, because a valid value is known to exist at first.
        // The span's end is one past the last valid value; an empty row keeps the default span.
        const int16_t* last = end;
        while (!valid(last[-1])) --last;
        spans[y] = {static_cast<int16_t>(first - row), static_cast<int16_t>(last - row)};
    });
}

}  // namespace

void warpCorrectedPair(QcvParallelPool* pool, const PairSource& source, const RectifyingPair& correction,
                       const PairTarget& target) {
    warp(pool, source.main, target.main, correction.main, uint8_t{0}, mixGray);
    warp(pool, source.aux, target.aux, correction.aux, uint8_t{0}, mixGray);
    warp(pool, source.luma, target.luma, correction.main, uint8_t{0}, mixGray);
    // For halved chroma, coordinates are doubled, corrected as luma and halved again: a shift of 8
    // luma pixels becomes 4 chroma pixels.
    const double scale = source.chroma.width < source.luma.width ? 0.5 : 1;
    warp(pool, source.chroma, target.chroma,
         Mat3::scale(scale, scale) * correction.main * Mat3::scale(1 / scale, 1 / scale),
         ChromaPair{128, 128}, mixChroma);
}

void warpCorrectedPairAndMap(QcvParallelPool* pool, const PairSource& source, Plane<const int16_t> map,
                             const RectifyingPair& correction, const PairTarget& target,
                             const CorrectedMap& result) {
    warpCorrectedPair(pool, source, correction, target);
    warp(pool, map, result.map, correction.main, int16_t{0}, nearest);
    for (int y = 0; y < result.mask.height; ++y)
        std::fill_n(result.mask.row(y), result.mask.width, uint8_t{0});
    // Reads the warped main picture, not the source, so it has to come after warpCorrectedPair.
    fillRegionRows(pool, target.main, result.spans, result.mask);
    rowSpanScan16(pool, result.map, result.mapSpans);
}

}  // namespace tov
