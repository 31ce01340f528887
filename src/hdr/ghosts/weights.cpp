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
    Mask settled;  ///< where it must not reach into
    MaskSet memory;

    Status create(const KmeExpContext& c) {
        TOV_TRY(memory.create(3, c.reducedWidth(), c.reducedHeight(), c.memory));
        settled = memory[0];
        return Status::ok;
    }
};

/// Lets the weight follow the edges in the frame that it belongs to; `before` keeps the hard one.
Status smooth(const KmeExpContext& c, HdrRole role, Buf<int16_t>& before) {
    const Buf<int16_t>& weights = c.ghosts.deghostWeights[role];
    before = Buf<int16_t>::alloc(weights.size(), c.memory);
    if (!before) return Status::noMemory;
    std::copy(weights.begin(), weights.end(), before.begin());
    return guideValues(c.pool, c.reduced(role), c.atReducedSize(before), {4, 2.0}, c.atReducedSize(weights));
}

Status smoothDark(const KmeExpContext& c, const FrameChoice& choice, const Corrections& by) {
    const bool night = c.atNight();
    const Mask ghosts = by.memory[1], near = by.memory[2];
    copy(c.atReducedSize(c.ghosts.deghostPlanes[night ? kAllGhosts : kDarkGhosts]), ghosts);
    KME_Dilate_N(ghosts, 2);
    copy(choice.dark, near);
    KME_Dilate_N(near, 1);
    Buf<int16_t> before;
    TOV_TRY(smooth(c, kDarkest, before));
    const Weights weights = c.atReducedSize(c.ghosts.deghostWeights[kDarkest]),
                  hard = c.atReducedSize(before);
    for (int y = 0; y < weights.height; ++y)
        for (int x = 0; x < weights.width; ++x) {
            int w = clampTo<int>(weights.at(x, y), 0, kFull);
            const bool warm = choice.warm.at(x, y) && !ghosts.at(x, y);
            if (hard.at(x, y) > 0) {
                if (warm) w = std::min(3 * w, 255);
            } else if (by.settled.at(x, y)) {
                w = 0;
            } else if (!night && warm && near.at(x, y) && w <= 97) {
                w *= 2;
            }
            weights.at(x, y) = static_cast<int16_t>(w);
        }
    return Status::ok;
}

Status smoothBright(const KmeExpContext& c, const Corrections& by) {
    Buf<int16_t> before;
    TOV_TRY(smooth(c, kBrightest, before));
    const Weights weights = c.atReducedSize(c.ghosts.deghostWeights[kBrightest]),
                  hard = c.atReducedSize(before), dark = c.atReducedSize(c.ghosts.deghostWeights[kDarkest]);
    for (int y = 0; y < weights.height; ++y)
        for (int x = 0; x < weights.width; ++x) {
            int w = clampTo<int>(weights.at(x, y), 0, kFull);
            if (by.settled.at(x, y) && hard.at(x, y) == 0)
                w = 0;
            else if (dark.at(x, y) >= 17)
                w = std::min<int>(w, hard.at(x, y));
            weights.at(x, y) = static_cast<int16_t>(std::min(w, kFull - dark.at(x, y)));
        }
    return Status::ok;
}

/// Where skin comes from, before weights are softened.
void judgeSkin(KmeExpContext& c) {
    constexpr int kSkin = 8, kBright = 141;
    if (!c.people.skinMask) return;
    const Mask skin = c.people.skinMask.plane(), luma = c.reduced(kReference);
    int64_t pixels = 0, light = 0, from[3] = {};
    for (int y = 0; y < skin.height; ++y)
        for (int x = 0; x < skin.width; ++x) {
            if (skin.at(x, y) <= kSkin) continue;
            ++pixels;
            light += luma.at(x, y);
            for (size_t role = 0; role < 3; ++role)
                from[role] += c.atReducedSize(c.ghosts.deghostWeights[role]).at(x, y) > 0;
        }
    c.ghosts.found.skinRefFlag = pixels > 0 &&
                                 from[kReference] >= std::max(from[kDarkest], from[kBrightest]) &&
                                 (light + pixels / 2) / pixels >= kBright;
}

/// Where a frame's verdict is final: ghosts of it and where it is used.
void settle(const KmeExpContext& c, std::initializer_list<GhostPlane> planes, Mask settled) {
    clear(settled);
    for (GhostPlane p : planes) setWhere(settled, c.atReducedSize(c.ghosts.deghostPlanes[p]));
}

Status meanWeights(KmeExpContext& c) {
    const int cols = c.blocks.frameGridCols - 2, rows = c.blocks.frameGridRows - 2;
    const auto packed = Buf<int16_t>::alloc(int64_t{3} * cols * rows, c.memory);
    if (!packed) return Status::noMemory;
    const int lastCol = c.reducedWidth() / kHdrCell - 1, lastRow = c.reducedHeight() / kHdrCell - 1;
    for (int j = 0; j < rows; ++j)
        for (int i = 0; i < cols; ++i) {
            int sums[3] = {}, all = 0;
            for (size_t k = 0; k < 3; ++k) {
                const Weights w = c.atReducedSize(c.ghosts.deghostWeights[k]);
                for (int y = 0; y < kHdrCell; ++y)
                    for (int x = 0; x < kHdrCell; ++x)
                        sums[k] +=
                            w.at(std::min(i, lastCol) * kHdrCell + x, std::min(j, lastRow) * kHdrCell + y);
                all += sums[k];
            }
            const int dark = all ? (255 * sums[1] + all / 2) / all : 0,
                      bright = all ? std::min((255 * sums[2] + all / 2) / all, 255 - dark) : 0;
            const int values[] = {255 - dark - bright, dark, bright};
            for (size_t k = 0; k < 3; ++k)
                packed[(static_cast<int64_t>(k) * rows + j) * cols + i] = static_cast<int16_t>(values[k]);
        }
    for (size_t k = 0; k < 3; ++k) {
        c.cells.deghostGrids[k] = Buf<int16_t>::alloc(c.blocks.gridCells(), c.memory);
        if (!c.cells.deghostGrids[k]) return Status::noMemory;
        KME_ExtendSize_Int16(packed.data() + static_cast<int64_t>(k) * rows * cols,
                             c.cells.deghostGrids[k].data(), cols, rows);
    }
    return Status::ok;
}

}  // namespace

Status setFrameWeights(KmeExpContext& c, const FrameChoice& choice) {
    for (Buf<int16_t>& w : c.ghosts.deghostWeights) {
        w = Buf<int16_t>::alloc(int64_t{c.reducedWidth()} * c.reducedHeight(), c.memory);
        if (!w) return Status::noMemory;
    }
    for (int y = 0; y < choice.dark.height; ++y)
        for (int x = 0; x < choice.dark.width; ++x) {
            const HdrRole from = choice.dark.at(x, y)     ? kDarkest
                                 : choice.bright.at(x, y) ? kBrightest
                                                          : kReference;
            for (HdrRole role : {kReference, kDarkest, kBrightest})
                c.atReducedSize(c.ghosts.deghostWeights[role]).at(x, y) = role == from ? kFull : 0;
        }
    judgeSkin(c);
    const bool night = c.atNight();
    Corrections by;
    TOV_TRY(by.create(c));
    if (night)
        settle(c, {kDarkUse, kBrightUse, kAllGhosts}, by.settled);
    else
        settle(c, {kDarkGhosts, kDarkUse}, by.settled);
    TOV_TRY(smoothDark(c, choice, by));
    if (!night) settle(c, {kBrightGhosts, kBrightUse}, by.settled);
    TOV_TRY(smoothBright(c, by));
    return meanWeights(c);
}

}  // namespace tov
