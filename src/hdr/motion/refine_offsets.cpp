// Compares parts of the frames themselves, to correct what was found out at an eighth of their size.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "hdr/motion/align_frame.h"
#include "hdr/motion/global_shift.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

/// By how much a frame's crop, in the darkest one's place, still has to move to match that of the reference.
Status searchPair(const BlockSlot& slot, int side, int levels, AlignState& align, HdrShift& rest) {
    const Crops crops{{cropOf(slot, kReference).data, cropOf(slot, kDarkest).data}, side, levels};
    RoleShifts rests{};
    TOV_TRY(searchCrops(crops, align, rests));
    rest = rests[kDarkest];
    return Status::ok;
}

Plane<uint8_t> part(Plane<uint8_t> crop, int side) { return {crop.data, side, side, side}; }

/// Whether the features around a place still move, together, by more than a pixel of the whole frame.
bool movesOn(std::span<const MotionRest> rests, float x, float y) {
    constexpr float kSpread = 128, kPixel = 0.125F;
    constexpr size_t kFewest = 4;
    float sum = 0, dx = 0, dy = 0;
    for (const MotionRest& r : rests) {
        const float away = (x - r.x) * (x - r.x) + (y - r.y) * (y - r.y), w = kSpread / (away + kSpread);
        sum += w;
        dx += w * r.dx;
        dy += w * r.dy;
    }
    return rests.size() >= kFewest && (std::abs(dx) > kPixel * sum || std::abs(dy) > kPixel * sum);
}

/// Along one side: a window of `size` around `centre` that keeps a margin to the frame's end if it can.
int windowAt(int centre, int size, int margin, int side) {
    const int first = std::max(centre - size / 2, margin);
    return first + size >= side - 8 && side > size + 16 ? side - 8 - size : first;
}

}  // namespace

Status checkMiddle(const ShotByRole& shot, HdrRole role, const __tag_rect* face, AlignState& align,
                   int32_t& misaligned) {
    constexpr int kLevels = 3;     // fewer would find no such shift
    const int far = face ? 7 : 8;  // the smaller window finds none beyond
    const auto [width, height] = shot.size();
    const int size = face ? kHdrWarpCell / 2 : kHdrWarpCell;
    const int x =
        face ? windowAt((face->left + face->right) / 2, size, 32, width) : std::max((width - size) / 2, 8);
    const int y =
        face ? windowAt((face->top + face->bottom) / 2, size, 32, height) : std::max((height - size) / 2, 8);
    if (x + size > width - 8 || y + size > height - 8) return Status::ok;
    BlockSlot& slot = align.slots[0];
    TOV_TRY(openCrops(slot));
    const Samples& luma = layoutOf(TOV_I444)->y;
    cropLuma(shot.reduced(kReference), luma, x, y, part(cropOf(slot, kReference), size));
    cropLuma(shot.reduced(role), luma, x, y, part(cropOf(slot, kDarkest), size));
    const int tilingLevel =
        std::exchange(align.tilingLevel, 2 * kLevels);  // never: windows would be too small
    HdrShift rest;
    const Status s = searchPair(slot, size, kLevels, align, rest);
    align.tilingLevel = tilingLevel;
    if (std::abs(rest.dx) >= far || std::abs(rest.dy) >= far) misaligned = 1;
    return s;
}

LumaFrames registeredLuma(const ShotFrames& frames, const ShotExposures& exposures) {
    const int plane = layoutOf(frames.frameFormat)->y.plane;
    LumaFrames luma{{}, frames.frameFormat, frames.frameWidth, frames.frameHeight, frames.framePitch};
    for (HdrRole role : {kReference, kDarkest, kBrightest})
        luma.planes[role] = frames.inputFrames[exposures.frameOf(role)].planes[plane];
    return luma;
}

Status refineOffsets(const LumaFrames& frames, HdrRole role, std::span<const MotionRest> rests,
                     AlignState& align, ShotShifts& shifts) {
    const Samples& luma = layoutOf(frames.format)->y;
    BlockSlot& slot = align.slots[0];
    TOV_TRY(openCrops(slot));
    const int cols = shifts.localGridCols - 2, rows = shifts.localGridRows - 2;
    for (int j = 1; j < rows && rows >= 2; ++j)
        for (int i = 1; i < cols; ++i) {
            const auto reducedAt = [](int node) {
                return static_cast<float>(node * kHdrWarpCell - kHdrWarpCell / 2) / 8;
            };
            if (!movesOn(rests, reducedAt(i), reducedAt(j))) continue;
            int32_t &dx = shifts.localDxGrids[role][int64_t{j} * shifts.localGridCols + i],
                    &dy = shifts.localDyGrids[role][int64_t{j} * shifts.localGridCols + i];
            const int x = (i - 1) * kHdrWarpCell + std::abs(dx), y = (j - 1) * kHdrWarpCell + std::abs(dy);
            cropLuma(frames.of(kReference), luma, x, y, cropOf(slot, kReference));
            cropLuma(frames.of(role), luma, x - dx, y - dy, cropOf(slot, kDarkest));
            HdrShift rest;
            TOV_TRY(searchPair(slot, kHdrWarpCell, align.tilingLevel, align, rest));
            dx += rest.dx;
            dy += rest.dy;
        }
    return Status::ok;
}

}  // namespace tov
