/*
 * Changes depth maps in place and reads a nearest level from them. Both fades share fadeHalf,
 * which takes its strength from the map's own percentiles before it touches a pixel. The hole
 * filler labels near patches in one layer, keeps a dilated copy of the map in another and writes
 * back patch by patch.
 */
#include "engine/variants/map_passes.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/subject/face_candidates.h"
#include "engine/subject/layer.h"
#include "mat/percentiles.h"
#include "mat/regions.h"

namespace tov {
namespace {

void fadeHalf(Plane<uint8_t> map, const Fade& f, bool right) {
    const Percentiles range = mapPercentileRange(map, 1);
    const int slope = (f.b + 255 - range.low) * f.a / 255 - (f.b + 255 - range.high) * f.a / 255;
    const int half = map.width / 2;
    if (slope == 0 || half < 1) return;
    const int64_t fall =
        truncSat<int>(static_cast<float>(range.high - range.low) / static_cast<float>(slope) * f.gain + 0.5f);
    for (int x = right ? half : 0; x < (right ? map.width : half); ++x) {
        // width / 4 is half of the divisor and rounds. With width 400 and fall 51, column 300 of
        // the right half loses (100 + 5100) / 200 = 26.
        const int64_t by = (map.width / 4 + fall * (right ? x - half : half - x)) / half;
        for (int y = 0; y < map.height; ++y) {
            uint8_t& level = map.at(x, y);
            if (level > f.floor)
                level = static_cast<uint8_t>(std::clamp<int64_t>(level - by, std::max(f.floor, 0), 255));
        }
    }
}

}  // namespace

void fadeRightHalf(Plane<uint8_t> map, const Fade& fade) { fadeHalf(map, fade, true); }
void fadeLeftHalf(Plane<uint8_t> map, const Fade& fade) { fadeHalf(map, fade, false); }

Status fillSmallNearHoles(QcvParallelPool* pool, Plane<uint8_t> map, int far, int near) {
    constexpr uint8_t kNear = 255, kMeasured = 1, kFilled = 2;
    // Far 240 and near 0 give 160; holes of level 0 lie below it too.
    const int split = far - (far - near) / 3;
    Layer patches, around;
    TOV_TRY(patches.make(map.width, map.height));
    TOV_TRY(around.makeFrom(map));
    patches.each([&](int x, int y) { return map.at(x, y) < split ? kNear : 0; });
    // The maximum over 7 x 7 carries far levels 3 pixels into a patch. Being a copy, it keeps
    // filled patches from influencing others.
    around.apply(pool, dilate7x7);
    return forRegions(patches.plane(), kNear, [&](FloodFill& fill, __tag_point seed) {
        int sum = 0, count = 0;
        // The first fill measures and relabels, so that the second can start from the same seed.
        const FloodStats s = fill(seed, kMeasured, 4, [&](int x, int y) {
            if (around.at(x, y) >= split) sum += around.at(x, y), ++count;
        });
        const int level = count ? sum / count : far;
        if (s.area <= 144 && level != 0)
            fill(seed, kFilled, 4, [&](int x, int y) { map.at(x, y) = static_cast<uint8_t>(level); });
    });
}

int minModeLevelInRects(Plane<const uint8_t> map, const RectListView& rects) {
    int nearest = 255;
    for (int i = 0; i < rects.count; ++i) nearest = std::min(nearest, faceLevel(map, rects.rects[i]));
    return nearest;
}

}  // namespace tov
