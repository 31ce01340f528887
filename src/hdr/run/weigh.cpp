#include "hdr/run/weigh.h"

#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "engine/mat/map_pixels.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/masks/mask_regions.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;

constexpr int kWhite = 224, kBlack = 40;  ///< levels of the reference from which another frame takes over
constexpr int kRamp = 32;                 ///< levels over which it does

struct Mask {
    Buf<uint8_t> buffer;
    Bytes plane;

    Status create(const KmeExpContext& c) {
        buffer = Buf<uint8_t>::zeroed(int64_t{c.reducedWidth()} * c.reducedHeight(), c.memory);
        plane = c.atReducedSize(buffer);
        return buffer ? Status::ok : Status::noMemory;
    }
};

/// 255 where the frame would be of use.
int wanted(HdrRole role, int reference) {
    const int over = role == kDarkest ? reference - (kWhite - kRamp) : kBlack + kRamp - reference;
    return clampTo(over * 255 / kRamp, 0, 255);
}

/// Whether a frame shows something else than the reference, whose level would be `matched` if it didn't.
/// Levels that are cut off in one of them only say that there is more beyond.
bool differs(int reference, int own, int matched) {
    constexpr int kBrightEnd = 235, kOwnBright = 245, kOwnDark = 8;
    const int noise = 8 + reference / 6, d = matched - reference;
    if (reference >= kBrightEnd || own <= kOwnDark) return -d > noise;
    if (own >= kOwnBright) return d > noise;
    return std::abs(d) > noise;
}

Status findMotion(const KmeExpContext& c, HdrRole role, Bytes motion) {
    const Bytes luma = c.reduced(kReference), own = c.reduced(role), matched = c.matched(role);
    mapPixels(c.pool, motion, luma, own, matched,
              [](int r, int o, int m) { return differs(r, o, m) ? 255 : 0; });
    TOV_TRY(dropSmallRegions(motion, 12));
    const __tag_rect& valid = c.flowRanges[static_cast<size_t>(c.frameOf(role))];
    for (int y = 0; y < motion.height; ++y)
        for (int x = 0; x < motion.width; ++x)
            if (x < valid.left || y < valid.top || x >= valid.right || y >= valid.bottom)
                motion.row(y)[x] = 255;
    KME_Dilate_N(motion, 5);
    return KME_BoxBlur_Byte(c.pool, motion, 2);
}

Status weighOne(KmeExpContext& c, HdrRole role) {
    Mask motion, use;
    TOV_TRY(motion.create(c));
    TOV_TRY(use.create(c));
    TOV_TRY(findMotion(c, role, motion.plane));
    // Frames that change from pixel to pixel would make texture of the picture's own.
    mapPixels(c.pool, use.plane, c.reduced(kReference), [](uint8_t v) { return v; });
    TOV_TRY(KME_BoxBlur_Byte(c.pool, use.plane, 3));
    mapPixels(c.pool, use.plane, use.plane, [=](int r) { return wanted(role, r); });
    TOV_TRY(KME_BoxBlur_Byte(c.pool, use.plane, 2));
    mapPixels(c.pool, c.atReducedSize(c.deghostWeights[role]), use.plane, motion.plane,
              [](int w, int moves) { return w * (255 - moves) * 256 / (255 * 255); });
    const Bytes ghosts = c.atReducedSize(c.ghostMasks[2]);
    mapPixels(c.pool, ghosts, ghosts, motion.plane,
              [](uint8_t all, uint8_t moves) { return std::max(all, moves); });
    return Status::ok;
}

}  // namespace

Status weighFrames(KmeExpContext& c) {
    for (Buf<int16_t>& w : c.deghostWeights) {
        w = Buf<int16_t>::zeroed(int64_t{c.reducedWidth()} * c.reducedHeight(), c.memory);
        if (!w) return Status::noMemory;
    }
    for (Buf<uint8_t>& m : c.ghostMasks) {
        m = Buf<uint8_t>::zeroed(int64_t{c.reducedWidth()} * c.reducedHeight(), c.memory);
        if (!m) return Status::noMemory;
    }
    for (HdrRole role : {kDarkest, kBrightest})
        if (c.frameOf(role) != c.evMiddleIndex) TOV_TRY(weighOne(c, role));
    mapPixels(c.pool, c.atReducedSize(c.deghostWeights[kReference]),
              c.atReducedSize(c.deghostWeights[kDarkest]), c.atReducedSize(c.deghostWeights[kBrightest]),
              [](int dark, int bright) { return std::max(256 - dark - bright, 0); });
    return Status::ok;
}

}  // namespace tov
