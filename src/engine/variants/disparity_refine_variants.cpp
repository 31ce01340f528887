/*
 * Cleans a disparity map in place, with low levels being near. Both entry points run a bilateral
 * solve, a median and one pass of domain transform smoothing; the lite form does nothing else. The
 * inline form also keeps copies from before and after the solve for the single-face pass, and may
 * redraw the outline of the near subject. For that a mask is cut from the map, its borders are
 * fitted with lines, and only pixels that changed sides get new levels.
 */
#include "engine/variants/disparity_refine_variants.h"

#include <algorithm>
#include <cmath>

#include "engine/filters/domain_transform.h"
#include "engine/filters/median.h"
#include "engine/filters/morphology.h"
#include "engine/subject/face_list.h"
#include "engine/subject/line_fit.h"
#include "engine/variants/refine_fills.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"
#include "mat/percentiles.h"
#include "mat/regions.h"
#include "mat/scratch_maps.h"

namespace tov {
namespace {

enum : uint8_t { kFar = 0, kOther = 64, kSubject = 128, kNear = 255 };

/// Where the subject is looked for.
__tag_rect seedArea(Faces faces, int width, int height) {
    if (faces.size() == 1) {
        __tag_rect inner, outer;
        expandFaceRect(faces[0], {0.9f, 0.9f, 1.25f, 0}, 0, {width, height}, inner, outer);
        return inner;
    }
    // A fifth is cut from both ends of the longer side and 15 % from those of the shorter one. A
    // 640 x 480 map gives columns 128 to 511 and rows 72 to 407.
    const int longer = width * 2 / 10, shorter = height * 15 / 100;
    return width > height ? __tag_rect{longer, shorter, width - longer, height - shorter}
                          : __tag_rect{width * 15 / 100, height * 2 / 10, width - width * 15 / 100,
                                       height - height * 2 / 10};
}

/// Leaves only the near regions that reach into `area`.
Status keepSubject(Plane<uint8_t> near, const __tag_rect& area) {
    FloodFill fill(near);
    if (!fill) return Status::noMemory;
    // A filled region turns to kSubject, so later seeds inside it are passed over. What is still
    // kNear afterwards has no pixel in the area and is erased below.
    for (int y = area.top; y < area.bottom && fill; ++y)
        for (int x = area.left; x < area.right && fill; ++x)
            if (near.at(x, y) == kNear) fill({x, y}, kSubject, 8);
    if (!fill) return Status::noMemory;
    return judgeRegions(near, {kNear, kOther}, 8, [](const FloodStats&) { return kFar; });
}

/// Moves the pixels of one border that lie close to its straight line onto it. `side` is -1 for the left
/// border and 1 for the right one.
Status straighten(Plane<uint8_t> subject, int side) {
    constexpr float kClose = 3;
    const Buf<LinePoint> points = Buf<LinePoint>::alloc(subject.height);
    if (!points) return Status::noMemory;
    const auto set = [](uint8_t p) { return p != 0; };
    const auto borderOf = [&](int y) {
        const uint8_t* const row = subject.row(y);
        const uint8_t* const first = std::find_if(row, row + subject.width, set);
        // An empty row has no border. Leaving here also keeps the backward search below from
        // running off the row.
        if (first == row + subject.width) return -1;
        int last = subject.width - 1;
        while (!row[last]) --last;
        return side < 0 ? static_cast<int>(first - row) : last;
    };
    int count = 0;
    for (int y = 0; y < subject.height; ++y)
        if (const int x = borderOf(y); x >= 0)
            points[count++] = {static_cast<float>(x), static_cast<float>(y)};
    Line line;
    // With alongX at 0 the line is horizontal and gives no x for a row, so the mask stays as it
    // is, just as when no line is found.
    if (!ransacLineFit(points.data(), count, line) || line.alongX == 0) return Status::ok;
    for (int i = 0; i < count; ++i) {
        const float at = -(line.alongY * points[i].y + line.offset) / line.alongX;
        // The negated test skips a NaN position as well.
        if (!(std::abs(at - points[i].x) <= kClose)) continue;
        const int from = static_cast<int>(points[i].x), y = static_cast<int>(points[i].y);
        const int to = std::clamp(static_cast<int>(std::lround(at)), 0, subject.width - 1);
        // Outward is left for side -1 and right for side 1. A right border at 100 with the line at
        // 102.4 fills 100 to 102; with the line at 98 it clears 100 and 99 and keeps 98.
        const bool grows = (to - from) * side > 0;
        for (int x = from; x != to; x += to > from ? 1 : -1) subject.at(x, y) = grows ? kSubject : kFar;
        subject.at(to, y) = kSubject;
    }
    return Status::ok;
}

/// Gives pixels that straightening moved across the subject's outline the level of their new side.
Status refineSubject(QcvParallelPool* pool, Faces faces, ImageMat& map) {
    const int width = map.cols, height = map.rows;
    const ScratchMaps<3> maps(width, height);
    if (!maps) return Status::noMemory;
    const auto [subject, near, other] = maps.planes;
    const auto levels = std::as_const(map).plane();
    const Percentiles range = imagePercentileRange(levels, 50);
    // Near is the lowest third between the percentiles: 30 and 180 put the limit at 80.
    maskBelowThreshold(pool, levels, near, range.low + (range.high - range.low) / 3);
    // This closing joins near parts across small gaps before regions are judged. Combining both
    // masks after keepSubject takes the gaps out again.
    dilate5x5(pool, near, other);
    erode5x5(pool, other, subject);
    TOV_TRY(keepSubject(subject, seedArea(faces, width, height)));
    mapPixels(pool, near, subject, near, [](uint8_t s, uint8_t n) { return s && n ? kSubject : kFar; });

    // Specks and thin spikes go first, so that they don't bend the lines.
    erodeDisc9x9(pool, subject, other);
    dilateDisc9x9(pool, other, subject);
    dilate3x3(pool, subject, other);
    erode3x3(pool, other, subject);
    TOV_TRY(straighten(subject, -1));
    TOV_TRY(straighten(subject, 1));

    // Only a thin seam may change: what the opening removed is a hand or a strand of hair. Near levels are
    // the low ones.
    dilateDisc7x7(pool, subject, other);
    // `near` still holds the mask from before the opening and `subject` the straightened one, so
    // they must be compared before both are reused as buffers below. kSubject marks pixels that
    // joined, kOther those that left.
    mapPixels(pool, other, other, near, subject, [](uint8_t around, uint8_t was, uint8_t is) {
        return !around || (was != 0) == (is != 0) ? kFar : is ? kSubject : kOther;
    });
    // Joined pixels take the lowest level within 7 x 7 pixels, those that left the highest. Where
    // 40 meets 200, one that joins gets 40 and one that leaves gets 200. The map is written last,
    // because both filters must read its old levels.
    erode7x7(pool, levels, near);
    dilate7x7(pool, levels, subject);
    const Plane<uint8_t> out = map.plane();
    mapPixels(pool, near, near, subject, other,
              [](uint8_t low, uint8_t high, uint8_t change) { return change == kSubject ? low : high; });
    mapPixels(pool, out, out, near, other,
              [](uint8_t level, uint8_t moved, uint8_t change) { return change ? moved : level; });
    return Status::ok;
}

Status medianAndSmooth(QcvParallelPool* pool, ImageMat& map) {
    ImageMat smooth;
    if (!matTryCreate(smooth, map.rows, map.cols, kU8)) return Status::noMemory;
    // Only the median happens here; the callers run the smoothing themselves afterwards.
    TOV_TRY(medianFilter(pool, map.plane(), smooth.plane(), 5));
    return matCopyTo(smooth, map);
}

}  // namespace

Status runDisparityBilateralRefineLite(QcvParallelPool* pool, const BilateralSolver* solver,
                                       Plane<const uint32_t> weights, ImageMat& map) {
    const Status solved = bilateralRefineImageGridFill(pool, solver, weights, map.plane());
    // Running out of memory in the solver is not fatal: the later steps still work on the map as
    // it stands. Other failures end the call.
    if (solved != Status::noMemory) TOV_TRY(solved);
    TOV_TRY(medianAndSmooth(pool, map));
    return domainTransformSmooth(pool, map.plane(), 1, 12.0f, 6.0f);
}

Status runDisparityBilateralRefineInline(QcvParallelPool* pool, const DisparityRefineInput& in,
                                         ImageMat& map) {
    ImageMat before, solved;
    TOV_TRY(matCopyTo(map, before));
    // A missing or failing solver doesn't stop the run. Without one, `solved` equals `before`.
    if (in.solver) (void)bilateralRefineImage(pool, in.solver, in.weights, map.plane());
    TOV_TRY(matCopyTo(map, solved));
    // This comes after the copy, so the face pass receives the solver's result without the redrawn
    // outline.
    if (in.largeRegionFlag || in.faceRegionFlag) TOV_TRY(refineSubject(pool, in.faces, map));
    (void)removeFarSpeckles(pool, map);
    TOV_TRY(medianAndSmooth(pool, map));
    (void)singleFacePassDbf(in, {before.plane(), solved.plane(), map.plane()});
    return domainTransformSmooth(pool, map.plane(), 1, 12.0f, 6.0f);
}

}  // namespace tov
