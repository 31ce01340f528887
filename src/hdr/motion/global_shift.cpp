#include "hdr/motion/global_shift.h"

#include <algorithm>
#include <cstdlib>

#include "hdr/motion/cell_planes.h"
#include "hdr/motion/frame_light.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kFarthestSum = 128;
constexpr int64_t kCropSize = int64_t{kBlock} * kBlock + kBlock * kBlock / 3;

int levelsFor(int width, int height) {
    int halvings = 0;
    for (int side = std::max(width, height); side > 129; side /= 2) ++halvings;
    return std::max(halvings + 1, 5);
}

void openGeometry(KmeExpContext& c, int width, int height) {
    c.shifts.localGridCols = (width + kBlock - 1) / kBlock + 2;
    c.shifts.localGridRows = (height + kBlock - 1) / kBlock + 2;
}

/// How far the frames that the scene needs have moved.
Status searchWhole(KmeExpContext& c, const LumaFrames& f, int levels, RoleShifts& shifts,
                   KmeProgressCallback progress, void* userData) {
    const int need = c.align.exposureNeed;
    if (need == 0) return Status::ok;
    const Samples& luma = *searchedLuma(f.format);
    PyramidLevel top{{}, 0, f.pitch, f.width, f.height, f.pitch, levels};
    top.frames[kReference] = f.planes[kReference] + luma.offset;
    if (need & kNeedsDark) top.frames[kDarkest] = f.planes[kDarkest] + luma.offset;
    if (need & kNeedsBright && f.planes[kBrightest])
        top.frames[kBrightest] = f.planes[kBrightest] + luma.offset;
    int32_t state = 1;
    Scratch scratch(c.memory);
    const bool pair = need != (kNeedsDark | kNeedsBright);
    return searchPyramid(
        {c, ShiftPyramid::Frames::inPlace, pair, luma.step, f.width, state, 0, scratch, progress, userData},
        top, shifts);
}

void judge(KmeExpContext& c, const RoleShifts& s, int levels) {
    const int most = std::min((1 << (levels + 1)) - 10, kFarthestSum);
    const int x = std::max(std::abs(s[kDarkest].dx), std::abs(s[kBrightest].dx));
    const int y = std::max(std::abs(s[kDarkest].dy), std::abs(s[kBrightest].dy));
    if (x > most || y > most || x + y > kFarthestSum) c.outcome.fallbackCode = kCantMerge;
}

/// All without offsets and weights.
Status openGrids(KmeExpContext& c) {
    const int64_t nodes = int64_t{c.shifts.localGridCols} * c.shifts.localGridRows;
    std::array<Buf<int32_t>, 4> offsets;
    std::array<Buf<int16_t>, 3> weights;
    for (Buf<int32_t>& b : offsets)
        if (!(b = Buf<int32_t>::zeroed(nodes, c.memory))) return Status::noMemory;
    for (Buf<int16_t>& b : weights)
        if (!(b = Buf<int16_t>::zeroed(c.blocks.gridCells(), c.memory))) return Status::noMemory;
    c.shifts.localDxGrids = {Buf<int32_t>{}, std::move(offsets[0]), std::move(offsets[1])};
    c.shifts.localDyGrids = {Buf<int32_t>{}, std::move(offsets[2]), std::move(offsets[3])};
    c.cells.weightGrids = std::move(weights);
    return Status::ok;
}

/// What the shifts as a whole lack in the block whose corner in the reference is (left, top).
Status searchBlock(KmeExpContext& c, const LumaFrames& f, int left, int top, const RoleShifts& whole,
                   RoleShifts& rest) {
    const Samples& luma = *searchedLuma(f.format);
    PyramidLevel level{{}, 0, kBlock, kBlock, kBlock, kBlock, c.align.tilingLevel};
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        if (!f.planes[role]) continue;
        const Plane<uint8_t> crop = cropOf(c.align.slots[0], role);
        cropLuma(f.of(role), luma, left - whole[role].dx, top - whole[role].dy, crop);
        level.frames[role] = crop.data;
    }
    int32_t state = 0;
    Scratch scratch(c.memory);
    return searchPyramid(
        {c, ShiftPyramid::Frames::packed, false, 1, kBlock, state, 0, scratch, nullptr, nullptr}, level,
        rest);
}

/// Measures the blocks at both edges, and lays the others between them.
Status searchEdges(KmeExpContext& c, const LumaFrames& f, const RoleShifts& whole) {
    const int cols = c.shifts.localGridCols, rows = c.shifts.localGridRows - 2;
    const int inX = std::max(std::abs(whole[kDarkest].dx), std::abs(whole[kBrightest].dx)),
              inY = std::max(std::abs(whole[kDarkest].dy), std::abs(whole[kBrightest].dy));
    for (const bool right : {false, true})
        for (int row = 0; row + 1 < rows; ++row) {
            RoleShifts rest{};
            TOV_TRY(searchBlock(c, f, right ? f.width - inX - kBlock : inX, inY + kBlock * row, whole, rest));
            const int64_t node = int64_t{row + 1} * cols + (right ? cols - 3 : 1);
            for (HdrRole role : {kDarkest, kBrightest}) {
                c.shifts.localDxGrids[role][node] = rest[role].dx;
                c.shifts.localDyGrids[role][node] = rest[role].dy;
            }
        }
    for (HdrRole role : {kDarkest, kBrightest})
        for (const Buf<int32_t>* grid : {&c.shifts.localDxGrids[role], &c.shifts.localDyGrids[role]})
            KME_InterplateLocalOffset(grid->data(), cols, c.shifts.localGridRows, 0, nullptr, nullptr);
    return Status::ok;
}

}  // namespace

Status lumaFrames(const KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames, int count, LumaFrames& out) {
    if (!frames || count != 3 || !searchedLuma(frames[0].format)) return Status::unsupported;
    out = {{}, frames[0].format, frames[0].width, frames[0].height, 0};
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        const __tag_PXFR_OFFSCREEN& frame = frames[c.frameOf(role)];
        Plane<uint8_t> planes[4];
        TOV_TRY(planesOf(frame, planes));
        if (frame.format != out.format || frame.width != out.width || frame.height != out.height)
            return Status::invalid;
        if (out.pitch && planes[0].pitch != out.pitch) return Status::invalid;
        out.pitch = static_cast<int>(planes[0].pitch);
        out.planes[role] = planes[0].data;
    }
    return Status::ok;
}

Status openCrops(const KmeExpContext& c, BlockSlot& slot) {
    if (!slot.crops) slot.crops = Buf<uint8_t>::alloc(3 * kCropSize, c.memory);
    return slot.crops ? Status::ok : Status::noMemory;
}
Plane<uint8_t> cropOf(const BlockSlot& slot, HdrRole role) {
    return {slot.crops.data() + role * kCropSize, kBlock, kBlock, kBlock};
}

Status alignWhole(KmeExpContext& c, const LumaFrames& f, RoleShifts& shifts, KmeProgressCallback progress,
                  void* userData) {
    openGeometry(c, f.width, f.height);
    matchFrames(c);
    c.align.gradientMaps = 1;
    TOV_TRY(findExposureNeed(c));
    const int levels = levelsFor(f.width, f.height);
    RoleShifts found{};
    const Status searched = searchWhole(c, f, levels, found, progress, userData);
    judge(c, found, levels);
    c.alignment.alignmentSummary = {found[kDarkest].dx, found[kBrightest].dx, found[kDarkest].dy,
                                    found[kBrightest].dy};
    TOV_TRY(prepareCorrections(c, found[kDarkest], found[kBrightest]));
    TOV_TRY(searched);
    for (BlockSlot& slot : c.align.slots) TOV_TRY(openCrops(c, slot));
    shifts = found;
    TOV_TRY(openGrids(c));
    return searchEdges(c, f, found);
}

}  // namespace tov

using namespace tov;

int32_t KME_Alignment3Image_Global(PlatMemHandle, KmeExpContext* context, uint8_t* refPlane, uint8_t* plane2,
                                   uint8_t* plane3, uint32_t format, int32_t width, int32_t height,
                                   int32_t pitch, int32_t* dx2, int32_t* dy2, int32_t* dx3, int32_t* dy3,
                                   KmeProgressCallback progress, void* userData) {
    if (!context || !refPlane || !plane2 || width < 1 || height < 1) return TOV_INVALID;
    if (!searchedLuma(format)) return TOV_UNSUPPORTED;
    RoleShifts s{};
    s[kDarkest] = {*dx2, *dy2};
    s[kBrightest] = {*dx3, *dy3};
    const Status status = alignWhole(*context, {{refPlane, plane2, plane3}, format, width, height, pitch}, s,
                                     progress, userData);
    *dx2 = s[kDarkest].dx;
    *dy2 = s[kDarkest].dy;
    *dx3 = s[kBrightest].dx;
    *dy3 = s[kBrightest].dy;
    return code(status);
}

int32_t KME_AlignmentByRef_Global(PlatMemHandle memory, KmeExpContext* context,
                                  const __tag_PXFR_OFFSCREEN* frames, int32_t frameCount, int32_t* results,
                                  KmeProgressCallback progress, void* userData) {
    if (!context || !results) return TOV_INVALID;
    LumaFrames f;
    const Status s = lumaFrames(*context, frames, frameCount, f);
    if (s != Status::ok) return s == Status::unsupported ? TOV_OK : code(s);
    return KME_Alignment3Image_Global(memory, context, f.planes[0], f.planes[1], f.planes[2], f.format,
                                      f.width, f.height, f.pitch, results, results + 1, results + 2,
                                      results + 3, progress, userData);
}
