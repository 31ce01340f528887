/*
 * Finds the depth of faces in a map of levels and repairs the levels around a face.
 * correctFaceRectDisparity leads the repair: it takes the near end of the levels from the person's
 * pixels and the far end from the whole area, has the labels checked for other things nearby, and
 * then has the largest and smallest levels around each pixel computed. From these, the mask, the
 * texture and a second map each pixel is decided, and its level and weight are written in place.
 * Lower levels are nearer, and 0 is a hole.
 */
#include "engine/subject/face_candidates.h"

#include <algorithm>
#include <utility>

#include "base/numeric.h"
#include "engine/subject/layer.h"
#include "mat/percentiles.h"
#include "mat/regions.h"
#include "mat/scale.h"
#include "skin/toolkit/likelihood.h"

namespace tov {

// The most frequent level inside the part of the rectangle that lies on the map. Of equally
// frequent ones the lowest, so the nearest, wins. Without any measured pixel the result is 0.
int faceLevel(Plane<const uint8_t> map, const __tag_rect& face) {
    int histogram[256] = {};
    for (int y = std::max(face.top, 0); y < std::min(face.bottom, map.height); ++y)
        for (int x = std::max(face.left, 0); x < std::min(face.right, map.width); ++x)
            ++histogram[map.at(x, y)];
    histogram[0] = 0;
    return static_cast<int>(std::max_element(histogram, histogram + 256) - histogram);
}

FaceDepth faceDepthConsistency(Plane<const uint8_t> map, Faces faces, int disparityRange) {
    FaceDepth depth;
    int farthest = 0;
    for (const Face& face : faces) {
        const int level = faceLevel(map, face.rect);
        depth.level = std::min(depth.level, level);
        farthest = std::max(farthest, level);
    }
    // Faces at 60 and 70 agree with a tolerance of 12, but not with one of 8. A face without
    // measured pixels counts as level 0 and so pulls the nearest level down.
    depth.consistent = !faces.empty() && farthest <= depth.level + levelTolerance(disparityRange);
    return depth;
}

// Works in place on two planes of one size, which must be at least 2 x 2 for the half-size layer
// to have pixels. Both sides use that layer, one after the other.
Status halfResDilateErode7(QcvParallelPool* pool, Plane<uint8_t> largest, Plane<uint8_t> smallest) {
    Layer half;
    TOV_TRY(half.make(largest.width / 2, largest.height / 2));
    struct Side {
        Plane<uint8_t> plane;
        Morph morph;
    };
    for (const auto& [plane, morph] : {Side{largest, dilate7x7}, Side{smallest, erode7x7}}) {
        downscale2xAverage(pool, plane, half.plane());
        half.apply(pool, morph, 4);
        upscale2xBilinear(pool, half.plane(), plane);
    }
    return Status::ok;
}

Status checkFaceRectLabels(Plane<const uint8_t> labels, const __tag_rect& area, float mostLabelled,
                           bool& good) {
    // The area isn't clipped here, so it has to lie within the labels and must not be empty. With
    // a limit of 0.1, an area of 20000 pixels passes with 1999 labelled ones and fails with 2000.
    int connected = 0;
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; ++x) connected += labels.at(x, y) >= kFaceThin;
    const float size = static_cast<float>(int64_t{area.right - area.left} * (area.bottom - area.top));
    good = static_cast<float>(connected) / size < mostLabelled;
    if (!good) return Status::ok;

    // Things beside the face at its depth: one large one, or several of medium size, are other people.
    const float scale = static_cast<float>(int64_t{labels.width} * labels.height) / 750000.0f;
    // Limits grow with the picture: 1000 x 750 pixels give 800 and 150, 500 x 375 give 200 and 37.
    const auto large = static_cast<uint32_t>(scale * 800), medium = static_cast<uint32_t>(scale * 150);
    // Filling overwrites labels, so it is done on a copy. That holds the whole picture: a piece
    // that starts in the area is measured with what lies outside of it.
    Layer copy;
    TOV_TRY(copy.makeFrom(labels));
    FloodFill fill(copy.plane());
    int largeOnes = 0, mediumOnes = 0;
    for (int y = area.top; y < area.bottom; ++y) {
        for (int x = area.left; x < area.right; ++x) {
            if (copy.at(x, y) != kFarSolid) continue;
            // The new label keeps the loops from counting the same piece again at its other
            // pixels.
            const uint32_t size8 = fill({x, y}, kFarSolid - 1, 8).area;
            largeOnes += size8 > large;
            mediumOnes += size8 > medium && size8 <= large;
        }
    }
    good = largeOnes == 0 && mediumOnes <= 3;
    // If the fill ran out of memory the sizes are worthless, and so is `good`.
    return fill ? Status::ok : Status::noMemory;
}

namespace {

// For near 40 and far 101, half is 30: levels below 70 count as near and those above 71 as far.
struct Bounds {
    int near, far;  ///< of the face's surroundings
    int half;       ///< of the distance between them
    int nearHalf() const { return near + half; }
    int farHalf() const { return far - half; }
};

/// Decides one pixel. `largest` and `smallest` are the levels around it.
void correctPixel(const FaceEvidence& e, const uint8_t* skin, const Bounds& b, int x, int y, int largest,
                  int smallest, const MatchedDepth& depth) {
    constexpr uint32_t kSure = 4096;
    constexpr int kUnreliable = 12, kWellInside = 225, kNearlyInside = 192;
    uint8_t& level = depth.map.at(x, y);
    const auto set = [&](int to, uint32_t weight) {
        level = static_cast<uint8_t>(to);
        depth.weights.at(x, y) = weight;
    };
    const int person = e.person.at(x, y), second = depth.second.at(x, y);
    const bool edge = e.softEdge && e.softEdge.at(x, y) != 0, unreliable = e.texture.at(x, y) < kUnreliable;
    // Keeps levels from outside the face's surroundings from being spread. It also settles places
    // with nothing measured around them: the 255 in `smallest` becomes far and the 0 in `largest`
    // near, and neither passes the tests for holes below. std::clamp needs near <= far, which
    // correctFaceRectDisparity has checked.
    largest = std::clamp(largest, b.near, b.far);
    smallest = std::clamp(smallest, b.near, b.far);
    if (level != 0) {
        // On a soft edge a measured level stays, whatever surrounds it.
        if (edge) return;
        // Between 40 and 120, a level of 50 beside 110 is 60 off, more than the half of 40, and
        // goes to 110. This takes a mask that isn't sure and little texture; a sure mask pulls a
        // far level to the near side instead.
        if (largest - level > b.half && person < kNearlyInside && unreliable) {
            // Chroma may be coarser than luma, hence the shift. A colour like skin speaks against
            // the far side, so the weight is halved.
            const ChromaPair c = e.chroma.at(x >> e.chromaShift, y >> e.chromaShift);
            set(largest, skinAt(skin, e.luma.at(x, y), c.u, c.v) >= 128 ? kSure / 2 : kSure);
        } else if (level - smallest > b.half && person >= kWellInside) {
            set(smallest, kSure);
        }
    } else if (edge && unreliable && person < 128) {
        // A hole on such an edge takes only a near level of the second map. If there is none it
        // stays a hole, as the branches below aren't tried any more.
        if (second != 0 && second < b.nearHalf()) set(second, e.plain.at(x, y) > 4 ? 4 * kSure : 2 * kSure);
    } else if (person >= kWellInside) {
        // The second map comes first, with full weight; a level merely spread from the
        // surroundings gets a quarter. Holes with a mask from 128 to 224 stay as they are.
        if (second != 0 && second < b.nearHalf()) {
            set(second, kSure);
        } else if (smallest < b.nearHalf()) {
            set(smallest, kSure / 4);
        }
    } else if (person < 128) {
        if (second > b.farHalf()) {
            set(second, kSure);
        } else if (largest > b.farHalf()) {
            set(largest, kSure / 4);
        }
    }
}

}  // namespace

void correctFacePixels(const FaceEvidence& evidence, const __tag_rect& area, Percentiles levels,
                       Plane<const uint8_t> largest, Plane<const uint8_t> smallest,
                       const MatchedDepth& depth) {
    const Bounds bounds{levels.low, levels.high, (levels.high - levels.low) / 2};
    const uint8_t* const skin = kseSkinLikelihoodTable();
    // `largest` and `smallest` start at the area's corner, the other planes at the picture's,
    // hence the offsets. Both were made beforehand, so a corrected pixel doesn't influence the
    // next.
    for (int y = 0; y < largest.height; ++y)
        for (int x = 0; x < largest.width; ++x)
            correctPixel(evidence, skin, bounds, area.left + x, area.top + y, largest.at(x, y),
                         smallest.at(x, y), depth);
}

Status correctFaceLevels(QcvParallelPool* pool, const FaceEvidence& evidence, const __tag_rect& area,
                         Percentiles levels, const MatchedDepth& depth) {
    // A window onto the caller's map and not a copy: it shows the levels as they are until
    // correctFacePixels changes them.
    const Plane<uint8_t> map =
        depth.map.window(area.left, area.top, area.right - area.left, area.bottom - area.top);
    Layer largest, smallest;
    TOV_TRY(largest.makeFrom(map));
    TOV_TRY(smallest.makeFrom(map));
    // Holes would win each minimum as 0, so here they become the largest value. In `largest` they
    // may stay, as 0 loses each maximum.
    smallest.each([&](int x, int y) { return map.at(x, y) ? map.at(x, y) : 255; });
    TOV_TRY(halfResDilateErode7(pool, largest.plane(), smallest.plane()));
    correctFacePixels(evidence, area, levels, largest.plane(), smallest.plane(), depth);
    return Status::ok;
}

Status correctFaceRectDisparity(QcvParallelPool* pool, const FaceEvidence& evidence, const __tag_rect& area,
                                const MatchedDepth& depth) {
    const int w = area.right - area.left, h = area.bottom - area.top;
    // Smaller areas would leave nothing at half size; they are skipped without an error.
    if (w < 2 || h < 2) return Status::ok;
    const Plane<uint8_t> map = depth.map.window(area.left, area.top, w, h);
    // Near comes from the person's pixels alone, as something else in front would shift it; far
    // comes from all of the area, which has to show some background.
    const int near =
        mapPercentileRangeMasked(map, evidence.person.window(area.left, area.top, w, h), 300, 196).low;
    const int far = mapPercentileRange(map, 20).high;
    bool good = false;
    TOV_TRY(checkFaceRectLabels(evidence.labels, area, 0.1f, good));
    // Without a sure person in the area there is nothing to correct by.
    if (!good || near > far) return Status::ok;
    return correctFaceLevels(pool, evidence, area, {near, far}, depth);
}

}  // namespace tov
