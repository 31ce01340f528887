/*
 * Three variants share one core: each drops the soft edge from its own copy of the evidence and
 * hands the rest on. Mid goes straight to the present correction. The other two first take a range
 * of levels from the whole area and then pass a gate, the labels in one case and standsAlone in
 * the other; a closed gate leaves the map as it is and still returns ok. The pixel rules at the
 * end have neither range nor gate of their own and differ in the chroma shift alone.
 */
#include "engine/variants/face_rect_variants.h"

#include <algorithm>

#include "engine/subject/layer.h"
#include "mat/regions.h"

namespace tov {
namespace {

FaceEvidence withoutEdge(FaceEvidence evidence) {
    evidence.softEdge = {};
    return evidence;
}

template <class T>
Plane<T> part(Plane<T> plane, const __tag_rect& r) {
    return plane.window(r.left, r.top, r.right - r.left, r.bottom - r.top);
}

// Also catches empty and inverted areas. It has to be asked before the windows and percentiles are
// taken, and standsAlone divides by the area's size.
bool tooSmall(const __tag_rect& area) { return area.right - area.left < 2 || area.bottom - area.top < 2; }

constexpr uint8_t kNear = 255, kFace = 128;

/// The first near pixel in squares that grow around the middle.
bool findFace(Layer& near, int width, int height, __tag_point& found) {
    const int cx = width / 2, cy = height / 2, most = std::min(width, height) / 2;
    // The reach runs 0, 1, 3, 7, 15 and so on. In an area of 100 by 60 it must stay below 30, so
    // near pixels more than 15 away from the middle aren't found.
    for (int reach = 0; reach == 0 || reach < most; reach = 2 * reach + 1)
        for (int y = std::max(cy - reach, 0); y <= std::min(cy + reach, height - 1); ++y)
            for (int x = std::max(cx - reach, 0); x <= std::min(cx + reach, width - 1); ++x)
                if (near.at(x, y) == kNear) {
                    found = {x, y};
                    return true;
                }
    return false;
}

/// Whether the face stands alone: it hardly reaches out of the person's mask, and nothing else around it is
/// as near.
Status standsAlone(QcvParallelPool* pool, Plane<const uint8_t> map, Plane<const uint8_t> person,
                   Percentiles levels, bool& alone) {
    constexpr uint32_t kLarge = 801, kMedium = 151;
    // Smaller levels are nearer. With levels from 50 to 150 the cut is 90, so the nearest two
    // fifths of the range count as near.
    const int w = map.width, h = map.height, cut = levels.low + 2 * (levels.high - levels.low) / 5;
    alone = false;
    Layer near;
    TOV_TRY(near.make(w, h));
    near.each([&](int x, int y) { return map.at(x, y) != 0 && map.at(x, y) < cut ? kNear : 0; });
    // Dilating before eroding closes small gaps, so that a face with cracks in it can be filled as
    // one region.
    near.apply(pool, dilate7x7);
    near.apply(pool, erode7x7);
    __tag_point seed;
    // Without a near pixel around the middle, `alone` stays false and the caller corrects nothing.
    if (!findFace(near, w, h, seed)) return Status::ok;

    int64_t outside = 0;
    FloodFill face(near.plane());
    face(seed, kFace, 8, [&](int x, int y) { outside += person.at(x, y) < 192; });
    if (!face) return Status::noMemory;
    // In an area of 100 by 100, 1000 pixels of the face outside the mask are already too many.
    if (static_cast<float>(outside) / static_cast<float>(int64_t{w} * h) >= 0.1f) return Status::ok;

    int large = 0, medium = 0;
    const auto count = [&](const FloodStats& s) {
        large += s.area >= kLarge;
        medium += s.area >= kMedium && s.area < kLarge;
        return kFace;
    };
    // The face has become kFace above, so it isn't counted among the others. Three medium regions
    // are tolerated; a fourth, or a single large one, is not. Those below 151 pixels don't matter.
    TOV_TRY(judgeRegions(near.plane(), {kNear, kFace}, 8, count));
    alone = large == 0 && medium < 4;
    return Status::ok;
}

}  // namespace

Status correctFaceRectDisparityMid(QcvParallelPool* pool, const FaceEvidence& evidence,
                                   const __tag_rect& area, const MatchedDepth& depth) {
    return correctFaceRectDisparity(pool, withoutEdge(evidence), area, depth);
}

Status correctFaceRectDisparityAlt(QcvParallelPool* pool, const FaceEvidence& evidence,
                                   const __tag_rect& area, const MatchedDepth& depth) {
    if (tooSmall(area)) return Status::ok;
    const Percentiles levels = mapPercentileRange(part(depth.map, area), 20);
    bool good = false;
    TOV_TRY(checkFaceRectLabels(evidence.labels, area, 0.1f, good));
    if (!good || levels.low > levels.high) return Status::ok;
    return correctFaceLevels(pool, withoutEdge(evidence), area, levels, depth);
}

Status correctFaceRectDisparityOld(QcvParallelPool* pool, const FaceEvidence& evidence,
                                   const __tag_rect& area, const MatchedDepth& depth) {
    if (tooSmall(area)) return Status::ok;
    const Plane<uint8_t> map = part(depth.map, area);
    const Percentiles levels = mapPercentileRange(map, 20);
    bool alone = false;
    TOV_TRY(standsAlone(pool, map, part(evidence.person, area), levels, alone));
    if (!alone) return Status::ok;
    return correctFaceLevels(pool, withoutEdge(evidence), area, levels, depth);
}

void faceRectPixelRulesFull(const FaceEvidence& evidence, const __tag_rect& area, Percentiles levels,
                            Plane<const uint8_t> largest, Plane<const uint8_t> smallest,
                            const MatchedDepth& depth) {
    FaceEvidence full = withoutEdge(evidence);
    full.chromaShift = 0;
    correctFacePixels(full, area, levels, largest, smallest, depth);
}

void faceRectPixelRulesHalf(const FaceEvidence& evidence, const __tag_rect& area, Percentiles levels,
                            Plane<const uint8_t> largest, Plane<const uint8_t> smallest,
                            const MatchedDepth& depth) {
    FaceEvidence half = withoutEdge(evidence);
    half.chromaShift = 1;
    correctFacePixels(half, area, levels, largest, smallest, depth);
}

}  // namespace tov
