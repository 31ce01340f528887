// What the depth camera can't see behind near things; see prior_refine.h.
#include <algorithm>
#include <cmath>

#include "engine/filters/morphology.h"
#include "engine/stereo/prior_refine.h"

namespace tov {
namespace {

constexpr int kReach = 3;  // of the dilation that closes small holes, from both rims of a gap

/// Steps of one pixel along the baseline.
class Walk {
  public:
    // Dividing by the longer side makes a step one pixel along that axis and at most one along the
    // other: (50, 25) becomes (1, 0.5), a step 1.12 pixels long. The caller must rule out a
    // baseline of 0.
    Walk(float x, float y) {
        const float longer = std::max(std::fabs(x), std::fabs(y));
        dx_ = x / longer;
        dy_ = y / longer;
    }
    // Works from the start point each time, so rounding errors don't add up over a long walk.
    // floor() rounds alike on both sides of 0, where a bare cast would not.
    __tag_point from(int x, int y, int steps) const {
        const auto along = [steps](int start, float d) {
            return static_cast<int>(
                std::floor(static_cast<float>(start) + static_cast<float>(steps) * d + 0.5f));
        };
        return {along(x, dx_), along(y, dy_)};
    }
    float stepLength() const { return std::hypot(dx_, dy_); }

  private:
    float dx_, dy_;
};

template <class T>
bool contains(const Plane<T>& plane, __tag_point p) {
    return p.x >= 0 && p.y >= 0 && p.x < plane.width && p.y < plane.height;
}

/// Marks the gaps between a far surface and a near one that are as wide as their disparities differ.
///
///     far  far  far   .    .    .    .   near near       the depth camera's view, seen from the main one
///                     `--- shadow ---'
void markShadows(const ImageMat& depth, const Walk& walk, float disparityScale, Plane<uint8_t> shadow) {
    const Plane<const uint8_t> plane = depth.plane();
    const auto disparity = [&](int level) { return disparityScale / static_cast<float>(level); };
    for (int y = 0; y < plane.height; ++y)
        for (int x = 0; x < plane.width; ++x) {
            if (!plane.at(x, y)) continue;
            __tag_point p = walk.from(x, y, 1);
            // A walk starts just at the last pixel before a gap.
            if (!contains(plane, p) || plane.at(p.x, p.y)) continue;
            int steps = 1;
            while (contains(plane, p) && !plane.at(p.x, p.y)) p = walk.from(x, y, ++steps);
            // The gap runs out of the frame, so there is no second surface to compare with.
            if (!contains(plane, p)) continue;
            const float jump = disparity(plane.at(p.x, p.y)) - disparity(plane.at(x, y));
            // The rims lost to the dilation are added back: 8 empty pixels along a row make
            // `steps` 9 and the width 8 + 6 = 14. Disparities of 30 and 15 differ by 15, close
            // enough to mark the gap. Walks that end on a farther surface have a negative jump and
            // drop out.
            const float width = static_cast<float>(steps - 1 + 2 * kReach) * walk.stepLength();
            if (jump <= 2 || std::fabs(jump - width) >= 5) continue;
            for (int i = 1; i <= steps; ++i) {
                const __tag_point q = walk.from(x, y, i);
                shadow.at(q.x, q.y) = 255;
            }
        }
}

}  // namespace

Status depthShadowInvalidate(MatchRun& run, const MatcherPriorRecord& prior, const PriorPlanes& planes) {
    const float baseline = std::hypot(prior.baselineX, prior.baselineY);
    // Depth levels count 32 mm, which is divided out here once: focal 500 and baseline 40 give
    // 625, so level 25, or 800 mm, means 25 pixels.
    const float disparityScale = prior.focal * baseline / 32;
    // Without the geometry nothing is changed, and Walk is spared a division by 0. The negated
    // form catches NaN too.
    if (!(baseline > 0 && disparityScale > 0)) return Status::ok;
    const Walk walk(prior.baselineX, prior.baselineY);

    ImageMat depth, shadow;
    if (!matTryCreate(depth, run.frame.height, run.frame.width, kU8) ||
        !matTryCreate(shadow, run.frame.height, run.frame.width, kU8))
        return Status::noMemory;
    matSetTo(shadow, {});
    dilateDisc7x7(run.pool, planes.depthWork, depth.plane());
    markShadows(depth, walk, disparityScale, shadow.plane());

    // Disparities are in sixteenths of a pixel; values below the smallest one count as not found.
    const int unusable = run.params.minD * 16;
    // Points are in frame pixels while the disparities have the working size, so neighbouring
    // points may share one.
    const auto found = [&](__tag_point p) -> int16_t& {
        return run.disparityChecked.row<int16_t>(run.tables.workRow[p.y])[run.tables.workColumn[p.x]];
    };
    const Plane<const uint8_t> marks = shadow.plane();
    for (int y = 0; y < marks.height; ++y)
        for (int x = 0; x < marks.width; ++x) {
            if (!marks.at(x, y)) continue;
            int16_t& disparity = found({x, y});
            const int texture = run.texture.row(run.tables.workRow[y])[run.tables.workColumn[x]];
            if (disparity < unusable || texture > kFlatTexture) continue;
            __tag_point p = walk.from(x, y, 1);
            // Goes on past the shadow to the first point that has a disparity of its own.
            for (int i = 2; contains(marks, p) && (marks.at(p.x, p.y) || found(p) < unusable); ++i)
                p = walk.from(x, y, i);
            // What lies in the shadow is behind the near surface at its end and must have a
            // smaller disparity. If that surface has 480, a 496 is dropped and a 240 stays. A walk
            // that left the frame decides nothing.
            if (contains(marks, p) && disparity >= found(p))
                disparity = invalidCode(run.params.minD, Invalid::depthShadow);
        }
    return Status::ok;
}

}  // namespace tov
