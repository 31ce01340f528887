/*
 * Finds pixels around a face that don't belong to the person but carry the face's levels, and
 * doubts their regions unless they are large. The face's levels come from a histogram of sure
 * person pixels. Flat parts of doubtful regions are marked as guesses, guesses and holes take the
 * farthest level beside them together with a new weight, and what is still doubtful only loses
 * weight. The steps must keep this order, because they hand their findings on through the marks.
 */
#include "engine/variants/face_blob_repair.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/subject/layer.h"
#include "mat/regions.h"

namespace tov {
namespace {

// A mark of 0 stands for pixels that need nothing: the person, and surroundings at other levels.
enum Mark : uint8_t {
    kLeftAlone = 1,
    kMeasured = 2,
    kHole = 16,
    kGuessed = 64,  ///< nothing to match by
    kFaceLevel = 128,
    kDoubtful = 255
};

/// The levels of sure face pixels, without a twentieth at each end, and one and a half matching levels more.
struct FaceBand {
    FaceBand(Plane<const uint8_t> map, Plane<const uint8_t> person, int disparityRange) {
        int histogram[256] = {}, count = 0;
        for (int y = 0; y < map.height; ++y)
            for (int x = 0; x < map.width; ++x)
                if (map.at(x, y) != 0 && person.at(x, y) >= 251) ++histogram[map.at(x, y)], ++count;
        // Without a sure pixel the band stays at 1 to 0, which holds no level and makes the caller
        // stop.
        if (count == 0) return;
        // Of 200 pixels 10 may be cut, so `near` becomes the first level at which the running sum
        // exceeds 10. `far` is found the same way from the other end.
        const int cut = static_cast<int>(0.05f * static_cast<float>(count) + 0.5f);
        int near = 0, far = 255;
        for (int sum = 0; near < 255 && (sum += histogram[near]) <= cut;) ++near;
        for (int sum = 0; far > 0 && (sum += histogram[far]) <= cut;) --far;
        // With a range of 64 this is about 5.98, so levels 40 to 60 widen to 33 to 66.
        const float more = 1.5f * 255 / static_cast<float>(disparityRange);
        low = std::max(truncSat<int>(static_cast<float>(near) - more - 0.5f), 0);
        high = truncSat<int>(std::min(static_cast<float>(far) + more + 0.5f, 255.0f));
    }
    bool holds(int level) const { return level >= low && level <= high; }
    int low = 1, high = 0;
};

class BlobRepair {
  public:
    BlobRepair(Plane<const uint8_t> texture, int margin, Plane<uint8_t> map, Plane<uint32_t> weights)
        : texture_(texture), margin_(margin), map_(map), weights_(weights) {}

    Status run(Plane<const uint8_t> person, const FaceBand& band, uint32_t largest) {
        TOV_TRY(marks_.make(map_.width, map_.height));
        marks_.each([&](int x, int y) {
            const int level = map_.at(x, y);
            // The person is tested first, so holes inside it are not marked and stay unfilled.
            return person.at(x, y) > 64 ? 0 : level == 0 ? kHole : band.holds(level) ? kFaceLevel : 0;
        });
        const auto judge = [&](const FloodStats& s) { return s.area > largest ? kLeftAlone : kDoubtful; };
        TOV_TRY(judgeRegions(marks_.plane(), {kFaceLevel, kMeasured}, 4, judge));
        TOV_TRY(findGuesses());
        TOV_TRY(pushAway());
        lowerWeights();
        return Status::ok;
    }

  private:
    Status findGuesses();
    Status pushAway();
    void lowerWeights();

    Plane<const uint8_t> texture_;
    int margin_;
    Plane<uint8_t> map_;
    Plane<uint32_t> weights_;
    Layer marks_;
};

/// Blobs whose texture is too low for their size and shape.
bool wasGuessed(const FloodStats& s, float texture) {
    // The larger the blob, the less filling is asked for. With a mean texture of 5 and a filling
    // of 0.7, a blob of 500 pixels was guessed but one of 90 was not. Above 12000 pixels none is.
    if (s.area <= 100) return texture < 3 && s.filling() > 0.9f;
    if (s.area <= 3000) return texture < 6.5f && s.filling() > 0.6f;
    return s.area <= 12000 && texture < 2;
}

Status BlobRepair::findGuesses() {
    constexpr uint8_t kFlat = 255, kSeen = 1, kDone = 2;
    Layer flat;
    TOV_TRY(flat.make(map_.width, map_.height));
    flat.each(
        [&](int x, int y) { return marks_.at(x, y) == kDoubtful && texture_.at(x, y) <= 8 ? kFlat : 0; });
    return forRegions(flat.plane(), kFlat, [&](FloodFill& fill, __tag_point seed) {
        int64_t sum = 0;
        // The verdict needs the mean over the whole region, so one fill measures and a second one
        // marks. The second needs a value other than kSeen to tell finished pixels from waiting
        // ones.
        const FloodStats s = fill(seed, kSeen, 4, [&](int x, int y) { sum += texture_.at(x, y); });
        if (wasGuessed(s, static_cast<float>(sum) / static_cast<float>(s.area)))
            fill(seed, kDone, 4, [&](int x, int y) { marks_.at(x, y) = kGuessed; });
    });
}

/// Gives guessed blobs and holes, one level at a time, the farthest level beside them.
Status BlobRepair::pushAway() {
    constexpr uint8_t kOther = 253, kDone = 254, kFilling = 255;  // levels as far as these stay
    const int w = map_.width, h = map_.height;
    Layer levels;
    TOV_TRY(levels.make(w, h));
    levels.each([&](int x, int y) {
        const bool marked = marks_.at(x, y) == kGuessed || marks_.at(x, y) == kHole;
        // The cap keeps real levels apart from the two states above them. Pixels at the cap are
        // skipped by the scan, like unmarked ones.
        return marked ? std::min(map_.at(x, y), kOther) : kOther;
    });
    FloodFill fill(levels.plane());
    for (int y = 0; y < h && fill; ++y) {
        for (int x = 0; x < w && fill; ++x) {
            const int level = levels.at(x, y);
            if (level >= kOther) continue;
            uint8_t farthest = 0;
            const auto look = [&](int px, int py) {
                // The fill changes the region while it runs, so its own pixels may show either
                // value.
                const bool own = levels.at(px, py) == level || levels.at(px, py) == kFilling;
                // The level is read from the map, so a neighbouring region that was moved earlier
                // counts with its new level.
                if (!own) farthest = std::max(farthest, map_.at(px, py));
            };
            const FloodStats s = fill({x, y}, kFilling, 4, [&](int px, int py) {
                if (px > 0) look(px - 1, py);
                if (py > 0) look(px, py - 1);
                if (px < w - 1) look(px + 1, py);
                if (py < h - 1) look(px, py + 1);
            });
            // Distances are taken to the edges of the window, not of the whole map. With a margin
            // of 12 in a window 200 wide, a region that reaches column 188 gets the weight 1.
            const bool atMargin =
                s.minX < margin_ || s.minY < margin_ || s.maxX >= w - margin_ || s.maxY >= h - margin_;
            fill({x, y}, kDone, 4, [&](int px, int py) {
                // With nothing but level 0 around it, a region keeps its level and weight. It
                // still turns to kDone, so the scan won't take it up again.
                if (farthest == 0) return;
                map_.at(px, py) = farthest;
                weights_.at(px, py) = atMargin ? 1 : 1024;
            });
        }
    }
    return fill ? Status::ok : Status::noMemory;
}

void BlobRepair::lowerWeights() {
    for (int y = 0; y < map_.height; ++y) {
        for (int x = 0; x < map_.width; ++x) {
            // Guessed pixels have their new weight already and are passed over. A weight of 1024
            // falls to 64 for textures below 4, to 128 up to 7, to 256 up to 11 and to 337 up to
            // 15; beyond that it stays.
            if (marks_.at(x, y) != kDoubtful) continue;
            const int texture = texture_.at(x, y);
            uint32_t& weight = weights_.at(x, y);
            if (texture <= 11) {
                weight >>= texture < 4 ? 4 : texture <= 7 ? 3 : 2;
            } else if (texture <= 15) {
                weight = static_cast<uint32_t>(weight * 0.33);
            }
        }
    }
}

}  // namespace

Status faceRectBlobRepair(const FaceEvidence& evidence, const __tag_rect& area, int disparityRange,
                          const MatchedDepth& depth) {
    const int w = area.right - area.left, h = area.bottom - area.top;
    if (w < 1 || h < 1) return Status::ok;
    const auto part = [&](auto plane) { return plane.window(area.left, area.top, w, h); };
    const FaceBand band(part(depth.map), part(evidence.person), disparityRange);
    // An empty band leaves nothing to compare with, so map and weights stay untouched.
    if (band.low > band.high) return Status::ok;
    bool good = false;
    TOV_TRY(checkFaceRectLabels(evidence.labels, area, 0.25f, good));
    if (!good) return Status::ok;

    const int cols = depth.map.width;
    // The limit follows the size of the whole map, not of the window: 640 x 480 gives 7372. The
    // product already exceeds 32 bits there, hence the 64-bit factor in front.
    const auto largest = static_cast<uint32_t>(int64_t{18000} * cols * depth.map.height / 750000);
    // The margin is a fiftieth of the map's width, 12 for 640 columns, and 15 from 800 columns on.
    return BlobRepair(part(evidence.texture), cols < 800 ? cols / 50 : 15, part(depth.map),
                      part(depth.weights))
        .run(part(evidence.person), band, largest);
}

}  // namespace tov
