/*
 * Measures, pixel by pixel, how much the bright frame differs from the dark one after brightness
 * matching. Each row yields a plain value and a robust one that forgives small shifts, both
 * weighted by the lumas at their place. Spots where alignment features moved are then marked at
 * full strength, and the area outside the valid rectangle is filled last, over whatever was marked
 * there.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "hdr/frames/plane_tools.h"
#include "hdr/masks/stages.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

struct Lumas {
    Plane<const uint8_t> bright, dark;
    Plane<const uint8_t> matched;  ///< the dark one, as bright as the bright one
    Plane<const uint8_t> mean;     ///< of `matched`, around each pixel
};

/// What a difference is worth, from the lumas at its place. `highlight` is the dark luma from which on the
/// bright frame is white.
int weigh(int difference, int bright, int dark, int matched, int mean, int highlight) {
    // The first rule that fits decides, so the order matters: with bright 20 and dark 10 this one
    // applies, not the one for bright below 32. A difference of 32 then counts 32 * 20 >> 6 = 10.
    if (bright < 64 && dark <= 15) return difference * bright >> 6;  // noise
    if (bright >= 241 && dark > highlight) return 0;                 // white either way
    if (bright >= 161 && mean >= 129) return (352 - bright) * difference / 192;
    if (bright < 32) return dark > bright ? 128 : 0;  // less light can't make it brighter
    // Matching overshot here: a difference of 30 with bright 100 and dark 40 counts 12.
    if (dark < bright && matched > bright) return difference * dark / bright;
    return difference;
}

void compareRow(const Lumas& lumas, const __tag_rect& valid, int y, int highlight, uint8_t* plain,
                uint8_t* robust) {
    const int above = std::max(y - 1, valid.top), below = std::min(y + 1, valid.bottom - 1);
    for (int x = valid.left; x < valid.right; ++x) {
        const int bright = lumas.bright.at(x, y);
        const int left = std::max(x - 1, valid.left), right = std::min(x + 1, valid.right - 1);
        const auto difference = [&](int px, int py) {
            // The smaller of the two counts: bright 100 against matched 130 and mean 105 gives 5,
            // so fine detail that is slightly displaced weighs little.
            return std::min(std::abs(bright - lumas.matched.at(px, py)),
                            std::abs(bright - lumas.mean.at(px, py)));
        };
        const int own = difference(x, y);
        // The neighbours' lumas are compared with the same bright pixel. Since the pixel itself
        // takes part, `robust` never exceeds `plain` here.
        const int least = std::min(
            {own, difference(x, above), difference(x, below), difference(left, y), difference(right, y)});
        const auto weighed = [&](int d) {
            return static_cast<uint8_t>(weigh(d, bright, lumas.dark.at(x, y), lumas.matched.at(x, y),
                                              lumas.mean.at(x, y), highlight));
        };
        plain[x] = weighed(own);
        robust[x] = weighed(least);
    }
}

/// Features that lie elsewhere than the alignment says: a single one may be a mistake.
void markMovedPoints(const HdrAlignment& alignment, FrameDifference& difference) {
    const auto moved = [](const HdrPoint& p) { return p.reliable && std::abs(p.dy) >= 1.5f; };
    const auto begin = alignment.points.begin(), end = begin + alignment.pointCount;
    if (std::count_if(begin, end, moved) < 2) return;
    const int width = difference.plain.cols, height = difference.plain.rows;
    for (auto p = begin; p != end; ++p) {
        if (!moved(*p)) continue;
        const int x = static_cast<int>(std::lround(p->x)), y = static_cast<int>(std::lround(p->y));
        // A point at x = 10 marks columns 6 to 13. For one far outside, `left` passes `right` and
        // the loop doesn't run.
        const int left = std::max(x - 4, 0), right = std::min(x + 4, width);
        for (int row = std::max(y - 4, 0); row < std::min(y + 4, height) && left < right; ++row) {
            std::fill(difference.plain.row(row) + left, difference.plain.row(row) + right, uint8_t{255});
            std::fill(difference.robust.row(row) + left, difference.robust.row(row) + right, uint8_t{255});
        }
    }
}

}  // namespace

Status hdrMeasureDifference(const HdrFrames& run, const HdrAlignment& alignment, HdrMasks& masks,
                            FrameDifference& difference) {
    const ImageMat& bright = run.brightFrame().work.y;
    ImageMat mean;
    // The blur works in place, so it gets a copy and `matched` stays sharp for the comparison.
    TOV_TRY(matCopyTo(alignment.matched.y, mean));
    if (!clearedMask(difference.plain, bright) || !clearedMask(difference.robust, bright)) {
        return Status::noMemory;
    }
    TOV_TRY(KME_BoxBlur_Byte(run.pool, mean.plane(), 8));

    const Lumas lumas{bright.plane(), run.darkFrame().work.y.plane(), alignment.matched.y.plane(),
                      mean.plane()};
    const __tag_rect valid = alignment.valid;
    forBands(run.pool, valid.bottom - valid.top, bands(8), [&](int first, int end, int) {
        for (int y = valid.top + first; y < valid.top + end; ++y) {
            compareRow(lumas, valid, y, masks.highlightLevel, difference.plain.row(y),
                       difference.robust.row(y));
        }
    });
    // Copied before the marks and the filling, so `masks.difference` holds none of either.
    TOV_TRY(matCopyTo(difference.plain, masks.difference));

    markMovedPoints(alignment, difference);
    hdrFillOutsideRect(difference.plain.plane(), valid);
    hdrFillOutsideRect(difference.robust.plane(), valid);
    return Status::ok;
}

}  // namespace tov
