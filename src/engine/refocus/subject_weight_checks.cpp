/*
 * Judges the levels of a window around a face: whether the face is sharp, and whether the in-focus
 * area has a shape that holds together and agrees with the silhouette. The window checks follow
 * one path: they threshold the levels into a mask, strip or isolate parts of it with erosion and
 * dilation, and count the connected regions that are large enough to matter. They work on scratch
 * maps of their own, so levels and mask stay as they were. Their answer comes through a reference
 * and counts only when the Status is ok.
 */
#include "engine/refocus/subject_weight_checks.h"

#include <algorithm>

#include "engine/filters/morphology.h"
#include "mat/box_filter.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"
#include "mat/percentiles.h"
#include "mat/regions.h"
#include "mat/resize.h"
#include "mat/scratch_maps.h"

namespace tov {
namespace {

/// The number of regions with more than `minArea` pixels.
Status countLargeBlobs(Plane<uint8_t> mask, uint32_t minArea, int& count) {
    count = 0;
    return judgeRegions(mask, {255, 128}, 8, [&](const FloodStats& s) {
        count += s.area > minArea;
        return 128;
    });
}

/// Removes what is thinner than 7 pixels.
void open7x7(QcvParallelPool* pool, Plane<uint8_t> mask, Plane<uint8_t> scratch) {
    erode7x7(pool, mask, scratch);
    dilate7x7(pool, scratch, mask);
}

}  // namespace

bool faceCentreInFocus(Plane<const uint8_t> levels, const __tag_rect& face, int sharpest, float dofRange) {
    const int width = face.right - face.left, height = face.bottom - face.top;
    const int x = face.left + width / 4, y = face.top + height / 4;
    // Of a face 101 wide, 25 columns are skipped on the left and 101 - 50 = 51 are kept.
    // Subtracting the half, instead of taking width / 2, leaves one pixel of a face that is 1
    // wide, so a face with an area never becomes an empty rectangle.
    const int w = width - width / 2, h = height - height / 2;
    return faceRectInFocus(levels, {x, y, x + w, y + h}, sharpest, dofRange);
}

bool faceRectInFocus(Plane<const uint8_t> levels, const __tag_rect& r, int sharpest, float dofRange) {
    // An empty rectangle, or one that reaches past the map, counts as out of focus. right and
    // bottom are exclusive.
    if (r.left < 0 || r.top < 0 || r.left >= r.right || r.top >= r.bottom || r.right > levels.width ||
        r.bottom > levels.height)
        return false;
    const Plane<const uint8_t> part = levels.window(r.left, r.top, r.right - r.left, r.bottom - r.top);
    // Low levels are sharp, so the low end of the range is compared. With a dofRange both tests
    // must hold, and the second wants a level of 0 or 1 whatever sharpest is.
    if (dofRange > 0.0001)
        return imagePercentileRange(part, 300).low <= sharpest && imagePercentileRange(part, 20).low < 2;
    return imagePercentileRange(part, 100).low <= sharpest;
}

Status focusBlobsAreFew(QcvParallelPool* pool, Plane<const uint8_t> levels, int threshold, bool& few) {
    constexpr uint32_t kSmallest = 150;
    const ScratchMaps<1> scratch(levels.width, levels.height);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> mask = scratch.planes[0];
    TOV_TRY(boxFilter(pool, levels, mask, 2));
    maskBelowThreshold(pool, mask, mask, threshold);

    const int wide = static_cast<int>(mask.width * 0.9), high = static_cast<int>(mask.height * 0.9);
    // A window of 200 x 100 gives wide 180, high 90 and large 14000. A region has to exceed all
    // three to count as filling the window, so a long thin one doesn't.
    const auto large = static_cast<uint32_t>(double{1} * mask.width * mask.height * 0.7);
    int count = 0;
    bool fillsWindow = false;
    TOV_TRY(judgeRegions(mask, {255, 128}, 8, [&](const FloodStats& s) {
        count += s.area >= kSmallest;
        fillsWindow |= s.area > large && s.width() - 1 > wide && s.height() - 1 > high;
        return 128;
    }));
    // No region at all also passes, as does a window that has only specks below kSmallest.
    few = count <= 1 && !fillsWindow;
    return Status::ok;
}

Status focusMaskHasFewSpurs(QcvParallelPool* pool, Plane<const uint8_t> levels, int threshold, bool& few) {
    // The sizes below fit faces in windows of up to 350 pixels.
    const int longer = std::max(levels.width, levels.height);
    // Larger windows shrink to 280, not 350: 700 x 500 gets the scale 0.4 and becomes 280 x 200.
    // That keeps the fixed disc and the 300 pixels below meaningful.
    const float scale = longer > 350 ? 280.0f / static_cast<float>(longer) : 1.0f;
    const auto scaled = [&](int size) {
        return std::max(static_cast<int>(static_cast<float>(size) * scale), 1);
    };
    const ScratchMaps<3> scratch(scaled(levels.width), scaled(levels.height));
    if (!scratch) return Status::noMemory;
    const auto [mask, opened, other] = scratch.planes;
    TOV_TRY(resizeBilinear(pool, levels, mask));
    maskBelowThreshold(pool, mask, mask, threshold);

    // Three erosions and then three dilations act like one opening with a disc about three times
    // as large. The two maps take turns, and the result ends in other.
    erodeDisc9x9(pool, mask, opened);
    erodeDisc9x9(pool, opened, other);
    erodeDisc9x9(pool, other, opened);
    dilateDisc9x9(pool, opened, other);
    dilateDisc9x9(pool, other, opened);
    dilateDisc9x9(pool, opened, other);
    // An opening only removes pixels, so the difference is exactly what was too thin to survive
    // it.
    maskXor(pool, mask, other, mask);
    int spurs;
    TOV_TRY(countLargeBlobs(mask, 300, spurs));
    few = spurs < 4;
    return Status::ok;
}

Status findFocusMaskConflicts(QcvParallelPool* pool, Plane<const uint8_t> mask, Plane<const uint8_t> levels,
                              int threshold, FocusConflicts& found) {
    const ScratchMaps<4> scratch(levels.width, levels.height);
    if (!scratch) return Status::noMemory;
    const auto [focus, subject, conflict, other] = scratch.planes;
    const auto minArea = static_cast<uint32_t>(double{1} * levels.width * levels.height * 0.005);
    const auto without = [](uint8_t a, uint8_t b) { return b ? 0 : a; };
    maskBelowThreshold(pool, levels, focus, threshold);
    maskAboveThreshold(pool, mask, subject, 48);

    int large;
    mapPixels(pool, conflict, focus, subject, without);
    open7x7(pool, conflict, other);
    TOV_TRY(countLargeBlobs(conflict, minArea, large));
    found.focusOutsideMask = large > 0;

    // The first check is done with other by now. Widening the focus first forgives a silhouette
    // that reaches about three pixels beyond it; the check above has no such margin.
    dilateDisc7x7(pool, focus, other);
    mapPixels(pool, conflict, subject, other, without);
    open7x7(pool, conflict, other);
    TOV_TRY(countLargeBlobs(conflict, minArea, large));
    found.maskAwayFromFocus = large > 0;
    return Status::ok;
}

Status focusMaskMatchesMask(QcvParallelPool* pool, Plane<const uint8_t> mask, Plane<const uint8_t> levels,
                            int threshold, bool& matches) {
    constexpr int kCertain = 164;
    const ScratchMaps<2> scratch(levels.width, levels.height);
    if (!scratch) return Status::noMemory;
    const auto [differs, other] = scratch.planes;
    maskBelowThreshold(pool, levels, differs, threshold);
    maskAboveThreshold(pool, mask, other, kCertain);
    maskXor(pool, differs, other, differs);
    // Two outlines that are slightly apart differ in a thin band, which this opening removes, so
    // only thicker disagreements are counted.
    open7x7(pool, differs, other);
    int large;
    TOV_TRY(countLargeBlobs(differs, static_cast<uint32_t>(0.0045 * levels.width * levels.height), large));
    matches = large == 0;
    return Status::ok;
}

}  // namespace tov
