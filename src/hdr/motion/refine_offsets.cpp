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

/// By how much a crop of the frame still has to move to match that of the reference. `levels` is how often
/// the crops are halved.
Status searchCrops(KmeExpContext& c, const BlockSlot& slot, int side, int levels, HdrShift& shift) {
    PyramidLevel level{{}, 0, side, side, side, side, levels};
    level.frames[kReference] = cropOf(slot, kReference).data;
    level.frames[kDarkest] = cropOf(slot, kDarkest).data;
    int32_t state = 0;
    Scratch scratch(c.memory);
    RoleShifts shifts{};
    TOV_TRY(
        searchPyramid({c, ShiftPyramid::Frames::packed, false, 1, side, state, 0, scratch, nullptr, nullptr},
                      level, shifts));
    shift = shifts[kDarkest];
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

Status checkMiddle(KmeExpContext& c, HdrRole role, const __tag_rect* face) {
    constexpr int kLevels = 3;     // fewer would find no such shift
    const int far = face ? 7 : 8;  // the smaller window finds none beyond
    const auto frame = static_cast<size_t>(c.frameOf(role));
    const int width = c.reducedWidth(), height = c.reducedHeight(), size = face ? kBlock / 2 : kBlock;
    const int x =
        face ? windowAt((face->left + face->right) / 2, size, 32, width) : std::max((width - size) / 2, 8);
    const int y =
        face ? windowAt((face->top + face->bottom) / 2, size, 32, height) : std::max((height - size) / 2, 8);
    if (x + size > width - 8 || y + size > height - 8) return Status::ok;
    BlockSlot& slot = c.align.slots[0];
    TOV_TRY(openCrops(c, slot));
    const Samples& luma = layoutOf(TOV_I444)->y;
    cropLuma(c.reduced(kReference), luma, x, y, part(cropOf(slot, kReference), size));
    cropLuma(c.reduced(role), luma, x, y, part(cropOf(slot, kDarkest), size));
    const int tilingLevel =
        std::exchange(c.align.tilingLevel, 2 * kLevels);  // never: windows would be too small
    HdrShift shift;
    const Status s = searchCrops(c, slot, size, kLevels, shift);
    c.align.tilingLevel = tilingLevel;
    if (std::abs(shift.dx) >= far || std::abs(shift.dy) >= far) c.alignment.misaligned[frame] = 1;
    return s;
}

Status refineOffsets(KmeExpContext& c, HdrRole role, std::span<const MotionRest> rests,
                     KmeProgressCallback progress, void* userData) {
    const Layout& layout = *layoutOf(c.frames.frameFormat);
    BlockSlot& slot = c.align.slots[0];
    TOV_TRY(openCrops(c, slot));
    const auto frameOf = [&](HdrRole r) {
        const __tag_PXFR_OFFSCREEN& f = c.frames.inputFrames[c.frameOf(r)];
        return Plane<const uint8_t>{f.planes[layout.y.plane], f.width, f.height,
                                    f.pitches[0] ? f.pitches[0] : layout.y.rowBytes(f.width)};
    };
    const int cols = c.shifts.localGridCols - 2, rows = c.shifts.localGridRows - 2;
    c.align.gradientMaps = 1;
    for (int j = 1; j < rows && rows >= 2 && !c.atNight(); ++j)
        for (int i = 1; i < cols; ++i) {
            const auto reducedAt = [](int node) {
                return static_cast<float>(node * kBlock - kBlock / 2) / 8;
            };
            if (!movesOn(rests, reducedAt(i), reducedAt(j))) continue;
            int32_t &dx = c.shifts.localDxGrids[role][int64_t{j} * c.shifts.localGridCols + i],
                    &dy = c.shifts.localDyGrids[role][int64_t{j} * c.shifts.localGridCols + i];
            const int x = (i - 1) * kBlock + std::abs(dx), y = (j - 1) * kBlock + std::abs(dy);
            cropLuma(frameOf(kReference), layout.y, x, y, cropOf(slot, kReference));
            cropLuma(frameOf(role), layout.y, x - dx, y - dy, cropOf(slot, kDarkest));
            HdrShift rest;
            TOV_TRY(searchCrops(c, slot, kBlock, c.align.tilingLevel, rest));
            dx += rest.dx;
            dy += rest.dy;
        }
    if (progress) (void)progress(c.outcome.progress, 0, userData);
    return Status::ok;
}

}  // namespace tov
