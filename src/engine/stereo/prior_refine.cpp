/*
 * Corrects the matcher's disparities in place with what a depth camera saw or failed to see. Both
 * refinements first measure the range of the disparities in the whole working frame, then judge
 * flat pixels without depth in two passes, one over large holes and one over people. The collapse
 * measures the same range, compares it with the depth plane and, if both look flat, writes one
 * disparity everywhere a valid one stood. Disparities are held in sixteenths of a pixel, and
 * values below minD * 16 count as not found. Planes and masks have the main frame's size, so
 * working pixels are looked up in them through the tables of `run`.
 */
#include "engine/stereo/prior_refine.h"

#include <algorithm>
#include <cfloat>

#include "base/numeric.h"
#include "engine/filters/morphology.h"
#include "imgproc/parallel/bands.h"
#include "mat/percentiles.h"
#include "mat/regions.h"
#include "mat/resize.h"

namespace tov {
namespace {

/// The disparities that were found, in whole pixels from minD on.
struct Found {
    Percentiles range;  // without the outer tenths
    double mean = 0;
    // A range whose low end lies above its high end means that nothing was found.
    bool any() const { return range.low <= range.high; }
};

// Reads the disparities as they are now, so it has to run before a pass changes them.
Status measure(const MatchRun& run, Found& found) {
    ImageMat map;
    if (!matTryCreate(map, run.work.height, run.work.width, kU8)) return Status::noMemory;
    const int minD = run.params.minD;
    int64_t sum = 0, count = 0;
    for (int y = 0; y < run.work.height; ++y) {
        const int16_t* const disparity = run.disparityChecked.row<int16_t>(y);
        uint8_t* const out = map.row(y);
        for (int x = 0; x < run.work.width; ++x) {
            const bool valid = disparity[x] >= minD * 16;
            // The shift rounds down for negative values too: with minD = -8, a disparity of -100
            // becomes -7, which is 1 from minD. Pixels without a disparity get 0, the same as minD
            // itself.
            out[x] = static_cast<uint8_t>(valid ? (disparity[x] >> 4) - minD : 0);
            sum += out[x];
            count += valid;
        }
    }
    found.range = mapPercentileRange(map.plane(), 100);
    // Only valid pixels are counted, and the others added 0 to the sum, so they don't pull the
    // mean down: 0, 10 and 20 beside one invalid pixel give 10.
    if (count > 0) found.mean = static_cast<double>(sum) / static_cast<double>(count);
    return Status::ok;
}

// Right and bottom are the last pixels inside, not the ones after, hence the limit of size - 1 for
// all four sides.
__tag_rect inside(const __tag_rect& r, int width, int height) {
    return {clampTo(r.left, 0, width - 1), clampTo(r.top, 0, height - 1), clampTo(r.right, 0, width - 1),
            clampTo(r.bottom, 0, height - 1)};
}

struct Area {
    Range rows, columns;
};

/// The working pixels where both of the depth camera's rectangles meet.
Area meeting(const MatchRun& run, const MatcherPriorRecord& prior) {
    // The rectangles are in pixels of the original depth plane, so the overlap goes from there to
    // the frame and then through the tables to working pixels.
    const Plane<const uint8_t>& depth = prior.depthPlane;
    const __tag_rect a = inside(prior.regionRects[0], depth.width, depth.height);
    const __tag_rect b = inside(prior.regionRects[1], depth.width, depth.height);
    const auto range = [](int first, int last, int from, int to, const Buf<int16_t>& work, int workSize) {
        // Maps the first pixel to the first and the last to the last. From 240 rows to 480 the
        // scale is 479 / 239, so row 10 becomes 20 and row 239 becomes 479.
        const float scale = from > 1 ? static_cast<float>(to - 1) / static_cast<float>(from - 1) : 0;
        const auto at = [scale](int i) { return static_cast<int>(static_cast<float>(i) * scale + 0.5f); };
        const int end = at(last) + 1;
        // The end is exclusive. One that reaches the frame's size has no entry to look up and
        // stands for the whole working size.
        return Range{work[at(first)], end < to ? work[end] : workSize};
    };
    return {range(std::max(a.top, b.top), std::min(a.bottom, b.bottom), depth.height, run.frame.height,
                  run.tables.workRow, run.work.height),
            range(std::max(a.left, b.left), std::min(a.right, b.right), depth.width, run.frame.width,
                  run.tables.workColumn, run.work.width)};
}

/// Marks the large areas without depth, on a quarter of the size.
Status priorHoleRegionMask(const MatchRun& run, Plane<const uint8_t> depth, ImageMat& holes) {
    if (!matTryCreate(holes, depth.height, depth.width, kU8)) return Status::noMemory;
    const int width = depth.width / 4, height = depth.height / 4;
    // Too small to be sampled: the whole plane counts as a hole, so the pass that uses the mask
    // isn't held back by it.
    if (width < 1 || height < 1) {
        matSetTo(holes, {{255}});
        return Status::ok;
    }
    ImageMat map, other;
    if (!matTryCreate(map, height, width, kU8) || !matTryCreate(other, height, width, kU8))
        return Status::noMemory;
    const auto quarter = map.plane(), scratch = other.plane();
    const auto widen = [&] {
        dilateDisc9x9(run.pool, quarter, scratch);
        dilateDisc9x9(run.pool, scratch, quarter);
    };
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) quarter.at(x, y) = depth.at(4 * x, 4 * y) ? 255 : 0;
    // Growing the areas with depth closes narrow gaps between them and shrinks the holes that are
    // left. After the inversion below, 255 stands for a hole.
    widen();
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) quarter.at(x, y) = quarter.at(x, y) ? 0 : 255;

    // Judges what the shrinking left of each hole. On a plane of 640 x 480 the quarter has 160 x
    // 120 pixels, and a hole needs more than 576 of them.
    const double enough = 0.03 * width * height;
    const auto judge = [enough](const FloodStats& s) { return s.area <= enough ? 0 : 128; };
    TOV_TRY(judgeRegions(quarter, {255, 128}, 4, judge));
    // Gives the remaining holes back the margin that the first widening took. Their value is 128,
    // but users of the mask only ask whether it is 0.
    widen();
    resizeNearest8(run.pool, quarter, holes.plane());
    return Status::ok;
}

Status faceRegionMaskFill(const MatchRun& run, const MatcherPriorRecord& prior, ImageMat& people) {
    if (!matTryCreate(people, run.frame.height, run.frame.width, kU8)) return Status::noMemory;
    matSetTo(people, {});
    for (int i = 0; i < prior.peopleCount; ++i) {
        const __tag_rect& r = prior.people[i];
        const int left = std::max(r.left, 0), right = std::min(r.right, run.frame.width - 1);
        // The sides are inclusive and may lie outside the frame. A person entirely to the left or
        // right of it has left > right and must be skipped, or the fill would get a reversed
        // range.
        for (int y = std::max(r.top, 0); y <= std::min(r.bottom, run.frame.height - 1) && left <= right; ++y)
            std::fill(people.row(y) + left, people.row(y) + right + 1, uint8_t{255});
    }
    return Status::ok;
}

/// What both passes judge: flat pixels with a disparity, where the depth camera sees nothing, not even an
/// edge. Calls change(x, y, disparity, its whole pixels from minD, frame column, frame row).
template <class Change>
void forUnseen(MatchRun& run, const Area& area, const PriorPlanes& planes, Change change) {
    const int minD = run.params.minD;
    // Bands run in parallel, so `change` may write to its own pixel only. The area is in working
    // pixels, while depth and edges are looked up at the frame's position.
    forBands(run.pool, area.rows.length(), bands(4), [&](int first, int end, int) {
        for (int y = area.rows.begin + first; y < area.rows.begin + end; ++y) {
            const int row = run.tables.frameRow[y];
            int16_t* const disparity = run.disparityChecked.row<int16_t>(y);
            for (int x = area.columns.begin; x < area.columns.end; ++x) {
                const int column = run.tables.frameColumn[x];
                if (disparity[x] >= minD * 16 && run.texture.row(y)[x] <= kFlatTexture &&
                    !planes.depthWork.at(column, row) && !planes.depthEdgeMask.at(column, row))
                    change(x, y, disparity[x], (disparity[x] >> 4) - minD, column, row);
            }
        }
    });
}

/// Bright places without depth are far away.
void priorHoleConflictPass(MatchRun& run, const Area& area, const PriorPlanes& planes, const ImageMat& holes,
                           int near) {
    forUnseen(run, area, planes, [&](int x, int y, int16_t& disparity, int fromMin, int column, int row) {
        const int luma = run.main.row(row)[column];
        // `near` is the high end of the measured range, so only the nearest disparities are
        // doubted. Darkness may explain missing depth, so a luma up to 60 proves nothing, 61 to
        // 100 halves the certainty, and more takes the disparity away.
        if (luma <= 60 || fromMin < near || !holes.row(row)[column]) return;
        if (luma > 100)
            disparity = invalidCode(run.params.minD, Invalid::priorConflict);
        else
            run.uniquenessQ14.row<uint16_t>(y)[x] /= 2;
    });
}

/// Overexposed people without depth go to the far end of the range.
void faceRegionClampPass(MatchRun& run, const Area& area, const PriorPlanes& planes, const ImageMat& people,
                         const Percentiles& range) {
    // With a range of 10 to 41 the middle is 25.5: 26 from minD moves to 10, while 25 stays.
    const float middle = static_cast<float>(range.low + range.high) * 0.5f;
    const auto far = static_cast<int16_t>((run.params.minD + range.low) * 16);
    forUnseen(run, area, planes, [&](int, int, int16_t& disparity, int fromMin, int column, int row) {
        if (run.main.row(row)[column] == 255 && static_cast<float>(fromMin) >= middle &&
            people.row(row)[column])
            disparity = far;
    });
}

Status refineIn(MatchRun& run, const Area& area, const MatcherPriorRecord& prior, const PriorPlanes& planes) {
    Found found;
    TOV_TRY(measure(run, found));
    // Without a range there is no near or far end to judge by.
    if (!found.any()) return Status::ok;
    ImageMat holes, people;
    TOV_TRY(priorHoleRegionMask(run, planes.depthWork, holes));
    TOV_TRY(faceRegionMaskFill(run, prior, people));
    // Both passes use the range from before either change. The order matters: a pixel moved to the
    // far end first would no longer look near to the pass over holes.
    priorHoleConflictPass(run, area, planes, holes, found.range.high);
    faceRegionClampPass(run, area, planes, people, found.range);
    return Status::ok;
}

/// `covered`: the pixels of the frame that the depth camera sees.
Status collapse(MatchRun& run, const MatcherPriorRecord& prior, float offset, const PriorPlanes& planes,
                double covered) {
    Found found;
    TOV_TRY(measure(run, found));
    int64_t count = 0, sum = 0;
    for (int y = 0; y < planes.depthWork.height; ++y)
        for (int x = 0; x < planes.depthWork.width; ++x) {
            const int depth = planes.depthWork.at(x, y);
            sum += depth;
            count += depth != 0;
        }
    if (!found.any() || count == 0) return Status::ok;

    const Percentiles depths = mapPercentileRange(planes.depthWork, 100);
    const double meanDepth = static_cast<double>(sum) / static_cast<double>(count);
    // The depth must be small and even. Depths of 60 to 66 with a mean of 63 differ by 0.095 and
    // pass; 60 to 70 with a mean of 65 give 0.154 and don't.
    if (depths.high > 99 || (depths.high - depths.low) / meanDepth >= 0.15) return Status::ok;

    const int minD = run.params.minD;
    const auto depthOf = [&](double fromMin) {
        // Depth is inversely proportional to disparity above the offset. The lower limit keeps the
        // divisor positive for disparities at or below the offset.
        return prior.depthScale / std::max(static_cast<float>(minD + fromMin) - offset, FLT_MIN);
    };
    // Low disparities are the far ones, so the difference isn't negative. With a scale of 1000, no
    // offset and minD = 0, disparities of 19 to 21 around 20 give (52.6 - 47.6) / 50 = 0.1.
    const float spread = (depthOf(found.range.low) - depthOf(found.range.high)) / depthOf(found.mean);
    const double share = covered >= 1 ? static_cast<double>(count) / covered : 0;
    // Depth on more than 85% of the covered pixels is enough by itself; above 60% the disparities
    // must agree as well. No coverage gives a share of 0 and changes nothing.
    if (!(share > 0.85 || (share > 0.6 && spread < 0.15f))) return Status::ok;

    // The mean is rounded to whole pixels: 12.4 with minD = 0 becomes 12 * 16 = 192. Pixels marked
    // invalid keep their codes.
    const auto flat = static_cast<int16_t>((static_cast<int>(found.mean + 0.5) + minD) * 16);
    for (int y = 0; y < run.work.height; ++y) {
        int16_t* const disparity = run.disparityChecked.row<int16_t>(y);
        for (int x = 0; x < run.work.width; ++x)
            if (disparity[x] >= minD * 16) disparity[x] = flat;
    }
    return Status::ok;
}

double areaOf(const MatchRun& run) { return static_cast<double>(run.frame.width) * run.frame.height; }

}  // namespace

Status disparityRefineChain(MatchRun& run, const MatcherPriorRecord& prior, const PriorPlanes& planes) {
    return refineIn(run, {{0, run.work.height}, {0, run.work.width}}, prior, planes);
}
Status disparityRefineChain2(MatchRun& run, const MatcherPriorRecord& prior, const PriorPlanes& planes) {
    return refineIn(run, meeting(run, prior), prior, planes);
}

Status flatSceneCollapse(MatchRun& run, const MatcherPriorRecord& prior, float offset,
                         const PriorPlanes& planes) {
    return collapse(run, prior, offset, planes, areaOf(run));
}
Status flatSceneCollapseInRects(MatchRun& run, const MatcherPriorRecord& prior, float offset,
                                const PriorPlanes& planes) {
    const Plane<const uint8_t>& depth = prior.depthPlane;
    double area = 0;
    for (int i = 0; i < 2; ++i) {
        const __tag_rect r = inside(prior.regionRects[i], depth.width, depth.height);
        // Takes the average of the two areas, not their union. On a depth plane of 320 x 240,
        // areas of 19200 and 9600 average 14400, or 0.1875 of the plane, and the frame's area is
        // scaled by that.
        area += static_cast<double>(std::max(r.right - r.left, 0)) * std::max(r.bottom - r.top, 0) / 2;
    }
    return collapse(run, prior, offset, planes,
                    areaOf(run) * area / (static_cast<double>(depth.width) * depth.height));
}

}  // namespace tov
