/*
 * Corrects the map in place, face after face, so a later face sees what an earlier one left where
 * their regions overlap. For each face it cuts out a padded region, gives up on it unless
 * singleBlobTest agrees, and compares the region with its closing. The differences are sorted into
 * classes by size and by the masks, and the classes, the closing and a cleaned copy of the map go
 * to skinGuidedCopy together. A smoothing of the region comes last. Too many large differences end
 * the whole run, not just the current face.
 */
#include "engine/variants/face_refine.h"

#include <algorithm>
#include <utility>

#include "engine/filters/domain_transform.h"
#include "engine/subject/layer.h"
#include "engine/variants/level_regions.h"
#include "mat/box_filter.h"
#include "mat/masks.h"
#include "mat/percentiles.h"
#include "mat/regions.h"
#include "mat/resize.h"

namespace tov {
namespace {

// A difference changes its value with each fill, which is what lets the next fill run over the
// same region again.
constexpr uint8_t kDifferent = 255, kSeen = 128, kMeasured = 127;

// Cuts off what sticks out instead of shifting it: from -10 to 50 becomes 0 with a width of 50. A
// rectangle wholly outside gets a width or height of 0, not a negative one.
MatRect inside(MatSize image, int left, int top, int right, int bottom) {
    left = std::max(left, 0);
    top = std::max(top, 0);
    return {left, top, std::max(std::min(right, image.width) - left, 0),
            std::max(std::min(bottom, image.height) - top, 0)};
}

class FaceRefiner {
  public:
    FaceRefiner(QcvParallelPool* pool, const RefineScene& scene, Plane<const uint8_t> mask,
                Plane<const uint8_t> holes, Plane<uint8_t> map)
        : pool_(pool), scene_(scene), mask_(mask), holes_(holes), map_(map) {}

    /// Clears `goOn` when the map differs too much from its closing for any face.
    Status refine(const Face& face, bool& goOn) {
        const auto [box, padded] = faceRegionRects(face, {map_.width, map_.height});
        if (box.width < 1 || box.height < 1) return Status::ok;
        // A view into the whole map, so what is written here lands in the result.
        const Plane<uint8_t> map = part(map_, padded);
        bool single = false;
        TOV_TRY(singleBlobTest(pool_, map, single));
        if (!single) return Status::ok;
        Layer closed, differences;
        float areaScale = 1;
        TOV_TRY(close(map, std::max(box.width, box.height) <= 350, closed, areaScale, goOn));
        if (!goOn) return Status::ok;

        ImageMat kept, bands;
        if (!matTryCreate(kept, map.height, map.width, kU8) ||
            !matTryCreate(bands, map.height, map.width, kU8))
            return Status::noMemory;
        copyPlane(map, kept.plane());
        quantizeMapLevels(pool_, map, scene_.nearest, scene_.farthest, 9, bands.plane());
        // The least area was meant for the size at which the closing ran, so it grows with
        // areaScale: 200 pixels become 493 at a scale of 2.47.
        TOV_TRY(eraseRegionsByArea(bands.plane(), 9, {16, static_cast<uint32_t>(areaScale * 200)}, 8,
                                   kept.plane()));

        TOV_TRY(differences.make(map.width, map.height));
        absThreshold(pool_, map, closed.plane(), differences.plane(), tolerance());
        TOV_TRY(classify(differences.plane(), padded, areaScale));

        // The layers begin at the padded corner, but map_ at the image's. With the box at 100 and
        // the padding at 80, the box begins at 20 in the layers.
        const MatRect own{box.x - padded.x, box.y - padded.y, box.width, box.height};
        SkinPicture picture = scene_.picture;
        picture.corner = {box.x, box.y};
        skinGuidedCopy(pool_, picture, faceSkinMedians(scene_.picture, face.rect),
                       {part(closed.plane(), own), part(kept.plane(), own), part(differences.plane(), own),
                        part(map_, box)});
        // Runs over the padded region, so the rim outside the box is smoothed along with what was
        // copied.
        return domainTransformSmooth(pool_, map, 1, 12, 6);
    }

  private:
    // A quarter of the range: levels from 20 to 220 tolerate a difference of 50.
    int tolerance() const { return (scene_.farthest - scene_.nearest) / 4; }

    Status close(Plane<const uint8_t> map, bool fullSize, Layer& closed, float& areaScale, bool& goOn);
    Status classify(Plane<uint8_t> differences, const MatRect& padded, float areaScale);

    QcvParallelPool* pool_;
    // Held by reference: the scene must outlive the refiner.
    const RefineScene& scene_;
    Plane<const uint8_t> mask_, holes_;
    Plane<uint8_t> map_;
};

/// Large regions are closed at a reduced size.
Status FaceRefiner::close(Plane<const uint8_t> map, bool fullSize, Layer& closed, float& areaScale,
                          bool& goOn) {
    // A region of 440 by 340 shrinks to 280 by 216. One pixel there stands for about 2.47 of the
    // map, and that is the areaScale which the later area limits are multiplied by.
    const float scale = fullSize ? 1 : 280.0f / static_cast<float>(std::max(map.width, map.height));
    const auto side = [&](int s) {
        return std::max(static_cast<int>(scale * static_cast<float>(s) + 0.5f), 1);
    };
    areaScale = 1 / (scale * scale);
    Layer copy, work, differences;
    TOV_TRY(copy.make(side(map.width), side(map.height)));
    TOV_TRY(resizeBilinear(pool_, map, copy.plane()));
    TOV_TRY(work.makeFrom(copy.plane()));
    // Larger levels are farther, so dilating first lets the surroundings swallow near spots and
    // gaps that are small against the disc, and eroding then brings the larger shapes back to
    // their size.
    work.apply(pool_, dilateDisc9x9, 3);
    work.apply(pool_, erodeDisc9x9, 3);
    TOV_TRY(differences.make(side(map.width), side(map.height)));
    absThreshold(pool_, work.plane(), copy.plane(), differences.plane(), tolerance());
    int large = 0;
    TOV_TRY(countLargeComponents(differences.plane(), 300, large));
    // The 300 pixels are counted at the reduced size. A fourth region above that clears goOn, and
    // refineFaces then leaves out the remaining faces too.
    goOn = large <= 3;
    TOV_TRY(closed.make(map.width, map.height));
    return resizeBilinear(pool_, work.plane(), closed.plane());
}

Status FaceRefiner::classify(Plane<uint8_t> differences, const MatRect& padded, float areaScale) {
    const float side = static_cast<float>(std::max(map_.width, map_.height));
    // Grows with the square of the map's longer side: at areaScale 1 it is 35 for a side of 1008
    // and 560 for 4032. The large limit is then 200 and 1120.
    const auto small = static_cast<uint32_t>(areaScale * 35 * side * side / 1016064);  // of 1008 x 1008
    const uint32_t large = std::max(2 * small, 200u);
    const Plane<const uint8_t> mask = part(mask_, padded);
    // Without a mask of holes the other one takes its place so that the count below has two planes
    // to read; inHoles is then ignored.
    const Plane<const uint8_t> holes = holes_ ? part(holes_, padded) : mask;
    return forRegions(differences, kDifferent, [&](FloodFill& fill, __tag_point seed) {
        const uint32_t area = fill(seed, kSeen, 8).area;
        // Specks below 5 pixels stay kSeen. Without holes, so do the areas between the two limits,
        // such as 36 to 200 for a small limit of 35; with holes they count as small parts.
        if (area >= 5 && area <= (holes_ ? large : small)) {
            fill(seed, kSmallPart, 8);
        } else if (area > large) {
            uint32_t inMask = 0, inHoles = 0;
            floodFillCount2(fill, seed, kMeasured, 8, mask, holes, inMask, inHoles);
            // More than half of the area has to lie in a mask. Holes are asked first, so they win
            // where both masks cover the region. If neither does, it stays kMeasured.
            if (holes_ && 2 * inHoles > area) {
                fill(seed, kSmallPart, 8);
            } else if (2 * inMask > area) {
                fill(seed, kInsideMask, 8);
            }
        }
    });
}

Status refineFaces(QcvParallelPool* pool, const RefineScene& scene, Plane<const uint8_t> mask,
                   Plane<const uint8_t> holes, Plane<uint8_t> map) {
    FaceRefiner refiner(pool, scene, mask, holes, map);
    bool goOn = true;
    for (const Face& face : scene.faces)
        if (goOn) TOV_TRY(refiner.refine(face, goOn));
    return Status::ok;
}

}  // namespace

// The box is twice the face in both directions, and half a face longer on the side the head points
// to. A face from 100 to 200 both ways with its head up gives 50 to 250 across and 0 to 250 down.
// The far edges are counted from the uncut corner, so cutting at the image's border doesn't move
// them.
FaceRegion faceRegionRects(const Face& face, MatSize image) {
    const __tag_rect& r = face.rect;
    const int w = r.right - r.left, h = r.bottom - r.top;
    const bool upright = face.head == Head::up || face.head == Head::down,
               lying = face.head == Head::left || face.head == Head::right;
    const int left = r.left - (face.head == Head::left ? w : w / 2),
              top = r.top - (face.head == Head::up ? h : h / 2);
    const MatRect box =
        inside(image, left, top, left + (lying ? 5 * w / 2 : 2 * w), top + (upright ? 5 * h / 2 : 2 * h));
    return {box, inside(image, box.x - 20, box.y - 20, box.x + box.width + 20, box.y + box.height + 20)};
}

Status singleBlobTest(QcvParallelPool* pool, Plane<const uint8_t> map, bool& single) {
    Layer near;
    TOV_TRY(near.make(map.width, map.height));
    TOV_TRY(boxFilter(pool, map, near.plane(), 3));
    // The range comes from the map before the blur. From 40 to 140 the threshold is 80.
    const Percentiles range = imagePercentileRange(map, 50);
    maskBelowThreshold(pool, near.plane(), near.plane(),
                       static_cast<int>(range.low + 0.4 * (range.high - range.low)));
    const float w = static_cast<float>(map.width), h = static_cast<float>(map.height);
    int blobs = 0;
    bool filled = false;
    TOV_TRY(judgeRegions(near.plane(), {255, kMeasured}, 8, [&](const FloodStats& s) {
        ++blobs;
        // In a map of 100 by 100 this takes a blob more than 90 wide and high with more than 7000
        // pixels.
        filled |= static_cast<float>(s.width()) > 0.9f * w && static_cast<float>(s.height()) > 0.9f * h &&
                  static_cast<float>(s.area) > 0.7f * w * h;
        return kSeen;
    }));
    // No blob at all passes as well. Blobs have no least area, so even a speck that survives the
    // blur counts as a second one.
    single = blobs < 2 && !filled;
    return Status::ok;
}

Status countLargeComponents(Plane<uint8_t> mask, uint32_t area, int& count) {
    count = 0;
    return judgeRegions(mask, {255, kMeasured}, 8, [&](const FloodStats& s) {
        count += s.area > area;
        return kSeen;
    });
}

Status faceRegionRefineOld(QcvParallelPool* pool, const RefineScene& scene, Plane<const uint8_t> mask,
                           Plane<uint8_t> map) {
    // The empty plane for the holes is what selects the stricter limit for small parts in
    // classify.
    return refineFaces(pool, scene, mask, {}, map);
}

Status faceRegionRefineOld2(QcvParallelPool* pool, const RefineScene& scene, Plane<const uint8_t> mask,
                            Plane<const uint8_t> holes, Plane<uint8_t> map) {
    return refineFaces(pool, scene, mask, holes, map);
}

}  // namespace tov
