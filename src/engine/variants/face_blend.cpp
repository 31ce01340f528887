/*
 * Repairs a target depth map around faces with near levels from a second map. For a face of
 * fitting size a window is cut from the planes, and the second map is rejected there if it shows
 * too many large holes. Where the target is moderately farther than a well-supported near level,
 * it is blended towards that level through a soft mask. Windows share the planes' memory, so where
 * they overlap a later face sees what earlier ones wrote.
 */
#include "engine/variants/face_blend.h"

#include <algorithm>

#include "engine/filters/domain_transform.h"
#include "engine/subject/layer.h"
#include "engine/variants/face_refine.h"
#include "mat/box_filter.h"
#include "mat/masks.h"
#include "mat/percentiles.h"
#include "mat/scale.h"

namespace tov {
namespace {

/// Twice the face's size, more of it on the side of the head, with an even border; empty for faces outside.
MatRect surroundings(const Face& face, MatSize image) {
    const __tag_rect& r = face.rect;
    const int w = r.right - r.left, h = r.bottom - r.top;
    // A face from 100 to 200 reaches from 50 to 250 with 2 quarters, and from 25 to 225 with 3.
    const int beside = face.head == Head::left ? 3 : face.head == Head::right ? 1 : 2;  // quarters
    const int above = face.head == Head::up ? 3 : face.head == Head::down ? 1 : 2;
    const auto range = [](int from, int length, int end, int& start, int& size) {
        // Even starts and sizes let soften() halve a window and double it again without a leftover
        // pixel. Emptiness is judged before the border of 4 is added, so a border alone can't make
        // a window.
        const int first = std::max(from, 0) & ~1, last = std::min(from + length, end) & ~1;
        start = std::max(first - 4, 0);
        size = last > first ? (std::min(last + 4, end) & ~1) - start : 0;
    };
    MatRect s;
    range(r.left - beside * w / 4, 2 * w, image.width, s.x, s.width);
    range(r.top - above * h / 4, 2 * h, image.height, s.y, s.height);
    return s.width > 0 && s.height > 0 ? s : MatRect{};
}

bool goodSize(const __tag_rect& face, MatSize image) {
    // The limits grow with the square of the image's longer side. At 1008 pixels the face's longer
    // side must be at least 50 and its shorter one at most 288; at 2016 the limits are 201 and
    // 1152.
    const float side = static_cast<float>(std::max(image.width, image.height));
    const int w = face.right - face.left, h = face.bottom - face.top;
    return std::max(w, h) >= static_cast<int>(side * side / 20 / 1008) &&
           std::min(w, h) <= static_cast<int>(side * side / 3.5f / 1008);
}

/// Whether a closing finds more than three large holes: then the map is no help.
Status fallsApart(QcvParallelPool* pool, Plane<const uint8_t> map, int tolerance, bool& apart) {
    Layer closed, differences;
    TOV_TRY(closed.makeFrom(map));
    // Closing raises small low spots to the level around them, so the differences beyond the
    // tolerance show where those spots were.
    closed.apply(pool, dilateDisc9x9, 3);
    closed.apply(pool, erodeDisc9x9, 3);
    TOV_TRY(differences.make(map.width, map.height));
    absThreshold(pool, closed.plane(), map, differences.plane(), tolerance);
    int large = 0;
    TOV_TRY(countLargeComponents(differences.plane(), 300, large));
    apart = large > 3;
    return Status::ok;
}

/// The near part as a mask with soft edges.
Status soften(QcvParallelPool* pool, Layer& near) {
    const int width = near.plane().width, height = near.plane().height;
    // Closes small gaps in the mask before it is shrunk, as the erosion below would widen them.
    near.apply(pool, dilate3x3, 2);
    near.apply(pool, erode3x3, 2);
    Layer half, full;
    TOV_TRY(half.make(width / 2, height / 2));
    TOV_TRY(full.make(width, height));
    downscale2xAverage(pool, near.plane(), half.plane());
    // At half size an erosion reaches twice as far in full-size pixels. Shrinking the mask first
    // keeps more of the blur's soft edge inside the near part.
    half.apply(pool, erode3x3, 2);
    upscale2xBilinear(pool, half.plane(), full.plane());
    return boxFilter(pool, full.plane(), near.plane(), 4);
}

Status blendAround(QcvParallelPool* pool, const FaceBlend& p, bool& changed) {
    changed = false;
    const int width = p.map.width, height = p.map.height;
    const Percentiles range = mapPercentileRange(p.map, 50);
    const int spread = range.high - range.low;
    if (spread < 0) return Status::ok;
    bool apart = false;
    TOV_TRY(fallsApart(pool, p.map, spread / 4, apart));
    if (apart) return Status::ok;

    // Percentiles of 20 and 100 make a spread of 80: levels below 73 are near, and the target must
    // lie more than 10 but less than 55 beyond them. A spread from 0 to 7 makes `most` 0, so
    // nothing changes.
    const int least = std::max(spread / 8, 3), most = spread / 8 * 11 / 2,
              nearEnd = static_cast<int>(static_cast<float>(range.low) + 0.67f * static_cast<float>(spread));
    const auto isNear = [&](int x, int y) {
        // Level 0 is left out, although it is the lowest.
        return p.map.at(x, y) > 0 && p.map.at(x, y) < nearEnd && p.support.at(x, y) >= 7;
    };
    const auto jumps = [&](int x, int y) {
        const int jump = p.target.at(x, y) - p.map.at(x, y);
        return isNear(x, y) && jump > least && jump < most;
    };
    Layer weights;
    TOV_TRY(weights.make(width, height));
    // One pass fills the mask and finds out whether there is any work, so that softening can be
    // skipped.
    weights.each([&](int x, int y) {
        changed |= jumps(x, y);
        return isNear(x, y) ? 255 : 0;
    });
    if (!changed) return Status::ok;
    TOV_TRY(soften(pool, weights));
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            if (!jumps(x, y)) continue;
            // From 128 on, about half of the mask's full value, the map's level is taken whole.
            // With a weight of 64, a target of 60 and a map level of 20 give 40.
            const int w = std::min<int>(weights.at(x, y), 128);
            uint8_t& target = p.target.at(x, y);
            target = static_cast<uint8_t>(((128 - w) * target + w * p.map.at(x, y) + 64) >> 7);
            p.blended.at(x, y) = 255;
        }
    }
    return Status::ok;
}

}  // namespace

Status faceRegionBlendOld(QcvParallelPool* pool, Faces faces, bool perFaceSmoothing,
                          const FaceBlend& planes) {
    const MatSize image{planes.map.width, planes.map.height};
    const auto smooth = [pool](Plane<uint8_t> p) { return domainTransformSmooth(pool, p, 1, 12, 6); };
    bool any = false;
    for (const Face& face : faces) {
        const MatRect r = surroundings(face, image);
        if (r.width < 1 || !goodSize(face.rect, image)) continue;
        const auto part = [&](auto plane) { return plane.window(r.x, r.y, r.width, r.height); };
        bool changed = false;
        // A failure returns at once and leaves what earlier faces changed in the target.
        TOV_TRY(blendAround(
            pool, {part(planes.map), part(planes.support), part(planes.target), part(planes.blended)},
            changed));
        any |= changed;
        if (changed && perFaceSmoothing) TOV_TRY(smooth(part(planes.target)));
    }
    // The whole target is smoothed only if some face changed it.
    return any && !perFaceSmoothing ? smooth(planes.target) : Status::ok;
}

}  // namespace tov
