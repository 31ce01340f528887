/*
 * Turns the choice of one frame per pixel into weights from 0 to 256, and these into block means.
 * setFrameWeights first writes hard weights of 0 or 256, then smooths those of the darkest frame
 * and last those of the brightest, which may take only what the darkest leaves. The reference
 * keeps its hard weights. Masks of settled ghosts and uses keep the smoothing from leaking into
 * places where another verdict is final. averageWeights reads the finished weights, so it has to
 * run after setFrameWeights.
 */
#include "hdr/ghosts/weights.h"

#include "base/numeric.h"
#include "hdr/frames/guided_lines.h"
#include "hdr/masks/block_grid.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

constexpr int kFull = 256;

using Weights = Plane<int16_t>;

/// Masks by which the smoothed weight of a frame is corrected.
struct Corrections {
    // The first mask of the memory; smoothDark uses the other two as scratch space.
    Mask settled;  ///< where it must not reach into
    MaskSet memory;

    Status create(ReducedSize size) {
        TOV_TRY(memory.create(3, size.width, size.height));
        settled = memory[0];
        return Status::ok;
    }
};

/// Lets the weight follow the edges in the frame that it belongs to; `before` keeps the hard one.
Status smooth(const GhostShot& shot, HdrRole role, Buf<int16_t>& weights, Buf<int16_t>& before) {
    before = Buf<int16_t>::alloc(weights.size());
    if (!before) return Status::noMemory;
    // guideValues reads this copy and writes the original buffer, and the callers can still look
    // up the hard weight afterwards.
    std::copy(weights.begin(), weights.end(), before.begin());
    const ReducedSize size = shot.size();
    return guideValues(shot.pool, shot.reduced(role), size.plane(before), {4, 2.0}, size.plane(weights));
}

Status smoothDark(const GhostShot& shot, const FrameChoice& choice, const Corrections& by,
                  ShotGhosts& ghosts) {
    const ReducedSize size = shot.size();
    const Mask moved = by.memory[1], near = by.memory[2];
    copy(size.plane(ghosts.deghostPlanes[shot.night ? kAllGhosts : kDarkGhosts]), moved);
    KME_Dilate_N(moved, 2);
    copy(choice.dark, near);
    KME_Dilate_N(near, 1);
    Buf<int16_t> before;
    TOV_TRY(smooth(shot, kDarkest, ghosts.deghostWeights[kDarkest], before));
    const Weights weights = size.plane(ghosts.deghostWeights[kDarkest]), hard = size.plane(before);
    for (int y = 0; y < weights.height; ++y)
        for (int x = 0; x < weights.width; ++x) {
            int w = clampTo<int>(weights.at(x, y), 0, kFull);
            const bool warm = choice.warm.at(x, y) && !moved.at(x, y);
            // Where the darkest frame was chosen, warm pixels get up to three times the smoothed
            // weight: 60 becomes 180, and 90 is capped at 255.
            if (hard.at(x, y) > 0) {
                if (warm) w = std::min(3 * w, 255);
            } else if (by.settled.at(x, y)) {
                w = 0;
            } else if (!shot.night && warm && near.at(x, y) && w <= 97) {
                // Only a weak fringe next to the chosen area is doubled: 97 becomes 194, while 98
                // stays. The result can't pass the full weight.
                w *= 2;
            }
            weights.at(x, y) = static_cast<int16_t>(w);
        }
    return Status::ok;
}

Status smoothBright(const GhostShot& shot, const Corrections& by, ShotGhosts& ghosts) {
    const ReducedSize size = shot.size();
    Buf<int16_t> before;
    TOV_TRY(smooth(shot, kBrightest, ghosts.deghostWeights[kBrightest], before));
    const Weights weights = size.plane(ghosts.deghostWeights[kBrightest]), hard = size.plane(before),
                  dark = size.plane(ghosts.deghostWeights[kDarkest]);
    for (int y = 0; y < weights.height; ++y)
        for (int x = 0; x < weights.width; ++x) {
            int w = clampTo<int>(weights.at(x, y), 0, kFull);
            // Where the darkest frame has 17 or more, the brightest can't exceed its hard weight,
            // so its soft fringe drops to 0 there.
            if (by.settled.at(x, y) && hard.at(x, y) == 0)
                w = 0;
            else if (dark.at(x, y) >= 17)
                w = std::min<int>(w, hard.at(x, y));
            // Keeps both weights together at 256 or less: 200 over a dark weight of 100 becomes
            // 156. The dark weights must therefore be final by now.
            weights.at(x, y) = static_cast<int16_t>(std::min(w, kFull - dark.at(x, y)));
        }
    return Status::ok;
}

HdrRole roleAt(const FrameChoice& choice, int x, int y) {
    // The darkest frame wins where both masks are set, so each pixel has exactly one role.
    return choice.dark.at(x, y) ? kDarkest : choice.bright.at(x, y) ? kBrightest : kReference;
}

/// Whether skin is bright and comes mostly from the reference, before weights are softened.
bool showsOwnSkin(ConstMask skin, ConstMask luma, const FrameChoice& choice) {
    constexpr int kSkin = 8, kBright = 141;
    int64_t pixels = 0, light = 0, from[3] = {};
    for (int y = 0; y < skin.height; ++y)
        for (int x = 0; x < skin.width; ++x) {
            if (skin.at(x, y) <= kSkin) continue;
            ++pixels;
            light += luma.at(x, y);
            ++from[roleAt(choice, x, y)];
        }
    // The reference needs no majority: 40 pixels against 30 and 30 are enough. The mean is
    // rounded, so 3 pixels with a sum of 422 reach 141. Testing pixels first avoids a division by
    // zero.
    return pixels > 0 && from[kReference] >= std::max(from[kDarkest], from[kBrightest]) &&
           (light + pixels / 2) / pixels >= kBright;
}

/// Where a frame's verdict is final: ghosts of it and where it is used.
void settle(const ShotGhosts& ghosts, std::initializer_list<GhostPlane> planes, Mask settled) {
    clear(settled);
    for (GhostPlane p : planes)
        setWhere(settled, ghosts.deghostPlanes[p].plane(settled.width, settled.height));
}

}  // namespace

Status setFrameWeights(const GhostShot& shot, const FrameChoice& choice, ShotGhosts& ghosts) {
    const ReducedSize size = shot.size();
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        Buf<int16_t>& weights = ghosts.deghostWeights[role];
        weights = Buf<int16_t>::alloc(size.pixels());
        if (!weights) return Status::noMemory;
        for (int y = 0; y < size.height; ++y)
            for (int x = 0; x < size.width; ++x)
                size.plane(weights).at(x, y) = role == roleAt(choice, x, y) ? kFull : 0;
    }
    // Without a skin mask the flag keeps its value. GetHardMask resets all findings, so it has to
    // run before this.
    if (const OwnedImage& skin = shot.people.skinMask)
        ghosts.found.skinRefFlag = showsOwnSkin(skin.plane(), shot.reduced(kReference), choice);
    Corrections by;
    TOV_TRY(by.create(size));
    if (shot.night)
        settle(ghosts, {kDarkUse, kBrightUse, kAllGhosts}, by.settled);
    else
        settle(ghosts, {kDarkGhosts, kDarkUse}, by.settled);
    TOV_TRY(smoothDark(shot, choice, by, ghosts));
    // At night the mask already includes kBrightUse and kAllGhosts, so it serves for the brightest
    // frame as well.
    if (!shot.night) settle(ghosts, {kBrightGhosts, kBrightUse}, by.settled);
    return smoothBright(shot, by, ghosts);
}

Status averageWeights(const ShotGhosts& ghosts, ReducedSize size, const ShotBlocks& blocks,
                      ShotBlockWeights& means) {
    const int cols = blocks.frameGridCols - 2, rows = blocks.frameGridRows - 2;
    const auto packed = Buf<int16_t>::alloc(int64_t{3} * cols * rows);
    if (!packed) return Status::noMemory;
    // Blocks beyond the last whole cell repeat that cell's mean. The picture must hold at least
    // one cell each way, or the index would be -1.
    const int lastCol = size.width / kHdrCell - 1, lastRow = size.height / kHdrCell - 1;
    for (int j = 0; j < rows; ++j)
        for (int i = 0; i < cols; ++i) {
            int sums[3] = {}, all = 0;
            for (size_t k = 0; k < 3; ++k) {
                // Relies on the roles being numbered 0 for the reference, 1 for the darkest and 2
                // for the brightest frame, as the sums below are read in that order.
                const Weights w = size.plane(ghosts.deghostWeights[k]);
                for (int y = 0; y < kHdrCell; ++y)
                    for (int x = 0; x < kHdrCell; ++x)
                        sums[k] +=
                            w.at(std::min(i, lastCol) * kHdrCell + x, std::min(j, lastRow) * kHdrCell + y);
                all += sums[k];
            }
            // Rounding both shares up could pass 255, hence the cap: sums of 0, 128 and 128 give
            // 128 for dark and 127 instead of 128 for bright. The reference gets what is left,
            // which is all 255 if every weight is 0.
            const int dark = all ? (255 * sums[1] + all / 2) / all : 0,
                      bright = all ? std::min((255 * sums[2] + all / 2) / all, 255 - dark) : 0;
            const int values[] = {255 - dark - bright, dark, bright};
            for (size_t k = 0; k < 3; ++k)
                packed[(static_cast<int64_t>(k) * rows + j) * cols + i] = static_cast<int16_t>(values[k]);
        }
    for (size_t k = 0; k < 3; ++k) {
        means.deghostGrids[k] = Buf<int16_t>::alloc(blocks.gridCells());
        if (!means.deghostGrids[k]) return Status::noMemory;
        // The means lie in packed as three planes, one after another, each two columns and two
        // rows smaller than the frame grid.
        KME_ExtendSize_Int16(packed.data() + static_cast<int64_t>(k) * rows * cols,
                             means.deghostGrids[k].data(), cols, rows);
    }
    return Status::ok;
}

}  // namespace tov
