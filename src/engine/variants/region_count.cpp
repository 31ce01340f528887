/*
 * Decides whether the subject around a face has many thin parts, by counting regions in a window
 * of the map. Both public functions copy the window, clean it in their own way and derive a level
 * range and a split from it; countThinParts then keeps the near pixels connected to the face,
 * closes narrow parts and counts the large regions where that changed much.
 */
#include "engine/variants/region_count.h"

#include "engine/subject/layer.h"
#include "engine/subject/map_holes.h"
#include "engine/subject/subject_windows.h"
#include "mat/masks.h"
#include "mat/percentiles.h"
#include "mat/regions.h"

namespace tov {
namespace {

constexpr uint8_t kNear = 255, kFace = 128;

/// Below `split` a level is near.
Status countThinParts(QcvParallelPool* pool, Layer& map, __tag_point face, Percentiles range, int split,
                      bool& flag) {
    constexpr uint32_t kLarge = 801;
    const int width = map.plane().width, height = map.plane().height, spread = range.high - range.low;
    const int middle = static_cast<int>(spread * 0.5 + range.low);
    Layer near, closed;
    TOV_TRY(near.make(width, height));
    maskBelowThreshold(pool, map.plane(), near.plane(), split);
    const bool inside = face.x >= 0 && face.y >= 0 && face.x < width && face.y < height;
    // Repaints the near region that holds the face, so that kNear is left for those apart from it.
    // If the face isn't on a near pixel, all of them stay kNear.
    if (inside && near.at(face.x, face.y) == kNear) {
        FloodFill fill(near.plane());
        fill(face, kFace, 8);
        if (!fill) return Status::noMemory;
    }
    // Near pixels apart from the face move to the middle, about half the spread from the far level
    // and so under the 0.67 needed below. For a range of 30 to 120 that is 75, 45 from the far
    // level, against a threshold of 60.
    map.each([&](int x, int y) { return near.at(x, y) == kNear ? middle : map.at(x, y); });

    TOV_TRY(closed.makeFrom(map.plane()));
    // Dilating and then eroding equally often lifts narrow low parts to the level around them,
    // while wide ones come back.
    closed.apply(pool, dilateDisc9x9, 6);
    closed.apply(pool, erodeDisc9x9, 6);
    // The mask is no longer needed, and its plane takes the result.
    absThreshold(pool, closed.plane(), map.plane(), near.plane(), static_cast<int>(0.67 * spread));
    int count = 0;
    TOV_TRY(judgeRegions(near.plane(), {kNear, kFace}, 8, [&](const FloodStats& s) {
        count += s.area >= kLarge;
        return kFace;
    }));
    flag = count >= 6 && count <= 10;
    return Status::ok;
}

}  // namespace

Status regionCountFlagSimple(QcvParallelPool* pool, Plane<const uint8_t> map, Faces faces, bool& flag) {
    // Set first, so that a picture without a usable face window returns ok with a false flag.
    flag = false;
    __tag_point face;
    const MatRect r = faceWindowRect({map.width, map.height}, faces, &face);
    if (r.width < 1) return Status::ok;
    Layer part;
    TOV_TRY(part.makeFrom(map.window(r.x, r.y, r.width, r.height)));
    part.apply(pool, dilate7x7);
    part.apply(pool, erode7x7);
    fillAlongRows(part.plane());
    // Measured after the cleaning, since the split follows from it: a range of 30 to 120 gives 59.
    const Percentiles range = imagePercentileRange(part.plane(), 50);
    const int split = static_cast<int>((range.high - range.low) * 0.33 + range.low);
    return countThinParts(pool, part, face, range, split, flag);
}

Status regionCountFlagMasked(QcvParallelPool* pool, Plane<const uint8_t> map, Plane<const uint8_t> mask,
                             Faces faces, bool& flag) {
    constexpr uint8_t kTakenOut = 128;
    flag = false;
    __tag_point face;
    const MatRect r = faceWindowRect({map.width, map.height}, faces, &face);
    if (r.width < 1) return Status::ok;
    Layer part;
    TOV_TRY(part.makeFrom(map.window(r.x, r.y, r.width, r.height)));
    const int far = imagePercentileRange(part.plane(), 50).high;
    // At the far level, pixels taken out don't pass for near ones. The mask is read at the map's
    // coordinates, not the window's.
    part.each([&](int x, int y) { return mask.at(r.x + x, r.y + y) == kTakenOut ? far : part.at(x, y); });
    part.apply(pool, erode5x5);
    part.apply(pool, dilate5x5);
    // Measured anew, because the replaced pixels and the filters change the levels.
    const Percentiles range = imagePercentileRange(part.plane(), 50);
    return countThinParts(pool, part, face, range, range.low + (range.high - range.low) / 3, flag);
}

}  // namespace tov
