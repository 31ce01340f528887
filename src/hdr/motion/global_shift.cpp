/*
 * Finds how far the darkest and the brightest frame have moved against the reference, first as a
 * whole, then in blocks near the left and right edges. alignWhole runs the steps: it matches light
 * and colours, finds out which exposures are needed, searches a pyramid for one shift per frame,
 * and measures in the blocks what these shifts leave over. The offsets between the edges are
 * interpolated. Planes, shifts and grids are indexed by role, and the grids end up in the context.
 */
#include "hdr/motion/global_shift.h"

#include <algorithm>
#include <cstdlib>

#include "hdr/motion/cell_planes.h"
#include "hdr/motion/frame_light.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kFarthestSum = 128;
// A crop and a third of its size again. Halving both sides from level to level adds 1/4, 1/16 and
// so on, which stays below 1/3.
constexpr int64_t kCropSize = int64_t{kHdrWarpCell} * kHdrWarpCell + kHdrWarpCell * kHdrWarpCell / 3;

// A side of 4000 is halved five times, down to 125, which makes 6 levels. Sides up to 129 aren't
// halved but still get 5.
int levelsFor(int width, int height) {
    int halvings = 0;
    for (int side = std::max(width, height); side > 129; side /= 2) ++halvings;
    return std::max(halvings + 1, 5);
}

/// How far the frames that the scene needs have moved, and the brightest one in any case: where it fits, it
/// also counts in midtones.
Status searchWhole(const LumaFrames& f, const FrameLumas& lumas, const HostProgress& progress,
                   AlignState& align, RoleShifts& shifts) {
    // A brightest plane that is the reference itself has no shift to find.
    const bool hasBrightest = f.planes[kBrightest] && f.planes[kBrightest] != f.planes[kReference];
    const int need = align.exposureNeed | (hasBrightest ? kNeedsBright : 0);
    if (need == 0) return Status::ok;
    const Samples& luma = *searchedLuma(f.format);
    PyramidLevel top{{}, 0, f.pitch, f.width, f.height, f.pitch, levelsFor(f.width, f.height)};
    top.frames[kReference] = f.planes[kReference] + luma.offset;
    if (need & kNeedsDark) top.frames[kDarkest] = f.planes[kDarkest] + luma.offset;
    if (need & kNeedsBright && f.planes[kBrightest])
        top.frames[kBrightest] = f.planes[kBrightest] + luma.offset;
    // The first level takes its thresholds from the registered histograms; searchCrops counts
    // samples instead.
    int32_t state = kFromFrames;
    Scratch scratch;
    return searchPyramid({.align = align,
                          .scratch = scratch,
                          .frames = ShiftPyramid::Frames::inPlace,
                          .pair = need != (kNeedsDark | kNeedsBright),
                          .pixelBytes = luma.step,
                          .fullWidth = f.width,
                          .state = state,
                          .lumas = lumas,
                          .progress = &progress},
                         top, shifts);
}

/// Whether the frames have moved farther than the search can tell for sure.
bool areTooFarApart(const RoleShifts& s, int levels) {
    // The reach grows with the levels: 5 allow 64 - 10 = 54, 6 allow 118, and from 7 on the cap of
    // 128 holds.
    const int most = std::min((1 << (levels + 1)) - 10, kFarthestSum);
    // Each axis takes the larger shift of the two frames, so the sum can join one frame's x with
    // the other's y. At 6 levels, 100 and 40 pass singly but fail together.
    const int x = std::max(std::abs(s[kDarkest].dx), std::abs(s[kBrightest].dx));
    const int y = std::max(std::abs(s[kDarkest].dy), std::abs(s[kBrightest].dy));
    return x > most || y > most || x + y > kFarthestSum;
}

/// All without offsets and weights.
Status openGrids(int cells, ShotShifts& shifts, ShotBlockWeights& weights) {
    const int64_t nodes = int64_t{shifts.localGridCols} * shifts.localGridRows;
    // Everything is allocated in locals and moved at the end, so running out of memory leaves the
    // old grids in place. The node count relies on setGridSize having run.
    std::array<Buf<int32_t>, 4> offsets;
    std::array<Buf<int16_t>, 3> grids;
    for (Buf<int32_t>& b : offsets)
        if (!(b = Buf<int32_t>::zeroed(nodes))) return Status::noMemory;
    for (Buf<int16_t>& b : grids)
        if (!(b = Buf<int16_t>::zeroed(cells))) return Status::noMemory;
    shifts.localDxGrids = {Buf<int32_t>{}, std::move(offsets[0]), std::move(offsets[1])};
    shifts.localDyGrids = {Buf<int32_t>{}, std::move(offsets[2]), std::move(offsets[3])};
    weights.weightGrids = std::move(grids);
    return Status::ok;
}

/// What the shifts as a whole lack in the block with this corner in the reference.
Status searchBlock(const LumaFrames& f, __tag_point corner, const RoleShifts& whole, AlignState& align,
                   RoleShifts& rest) {
    const Samples& luma = *searchedLuma(f.format);
    Crops crops{.side = kHdrWarpCell, .levels = align.tilingLevel};
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        if (!f.planes[role]) continue;
        // Every block uses slot 0 and overwrites the crops of the one before, so blocks can't be
        // searched side by side in this way.
        const Plane<uint8_t> crop = cropOf(align.slots[0], role);
        // Each frame is cropped where its whole shift puts the corner: x 200 with a shift of 12
        // starts at 188. The search of the crops therefore finds only the remainder.
        cropLuma(f.of(role), luma, corner.x - whole[role].dx, corner.y - whole[role].dy, crop);
        crops.byRole[role] = crop.data;
    }
    return searchCrops(crops, align, rest);
}

/// Measures the blocks at both edges, and lays the others between them.
Status searchEdges(const LumaFrames& f, const RoleShifts& whole, AlignState& align, ShotShifts& shifts) {
    const int cols = shifts.localGridCols, rows = shifts.localGridRows - 2;
    // The inset is the larger shift on each axis, so that taking off either frame's shift keeps
    // the crops within the left, right and top edges.
    const int inX = std::max(std::abs(whole[kDarkest].dx), std::abs(whole[kBrightest].dx)),
              inY = std::max(std::abs(whole[kDarkest].dy), std::abs(whole[kBrightest].dy));
    for (const bool right : {false, true})
        for (int row = 0; row + 1 < rows; ++row) {
            RoleShifts rest{};
            const __tag_point corner{right ? f.width - inX - kHdrWarpCell : inX, inY + kHdrWarpCell * row};
            TOV_TRY(searchBlock(f, corner, whole, align, rest));
            // The grid has a border node on each side, hence `row + 1` and column 1. With 10
            // columns the first blocks fill nodes 11 and 17.
            const int64_t node = int64_t{row + 1} * cols + (right ? cols - 3 : 1);
            for (HdrRole role : {kDarkest, kBrightest}) {
                shifts.localDxGrids[role][node] = rest[role].dx;
                shifts.localDyGrids[role][node] = rest[role].dy;
            }
        }
    // Waits for both loops, since the nodes between need the values of both edges.
    for (HdrRole role : {kDarkest, kBrightest})
        for (const Buf<int32_t>* grid : {&shifts.localDxGrids[role], &shifts.localDyGrids[role]})
            KME_InterplateLocalOffset(grid->data(), cols, shifts.localGridRows, 0, nullptr, nullptr);
    return Status::ok;
}

}  // namespace

Status lumaFrames(const ShotExposures& exposures, const __tag_PXFR_OFFSCREEN* frames, int count,
                  LumaFrames& out) {
    // A count other than three or an unknown format is unsupported, not invalid;
    // KME_AlignmentByRef_Global turns that into success without a result.
    if (!frames || count != 3 || !searchedLuma(frames[0].format)) return Status::unsupported;
    out = {{}, frames[0].format, frames[0].width, frames[0].height, 0};
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        const __tag_PXFR_OFFSCREEN& frame = frames[exposures.frameOf(role)];
        Plane<uint8_t> planes[4];
        TOV_TRY(planesOf(frame, planes));
        if (frame.format != out.format || frame.width != out.width || frame.height != out.height)
            return Status::invalid;
        // Pitch 0 means that no frame has been seen yet, and the first one sets it. All must
        // agree, because LumaFrames has a single pitch for the three planes.
        if (out.pitch && planes[0].pitch != out.pitch) return Status::invalid;
        out.pitch = static_cast<int>(planes[0].pitch);
        out.planes[role] = planes[0].data;
    }
    return Status::ok;
}

Status alignWhole(KmeExpContext& c, const LumaFrames& f, const HostProgress& progress, RoleShifts& shifts) {
    setGridSize(f.width, f.height, c.shifts);
    matchFrames(c, c.frames, c.exposures, c.matching, c.align);
    TOV_TRY(findExposureNeed(c.blocks, c.exposures.evMiddleIndex, c.shifts, c.align));
    RoleShifts found{};
    // The status is held back, so that the summary and the corrections are written from `found`
    // even if the search fails. It is returned only after them.
    const Status searched = searchWhole(f, lumasOf(c.exposures), progress, c.align, found);
    if (areTooFarApart(found, levelsFor(f.width, f.height))) c.outcome.fallbackCode = kCantMerge;
    const HdrShift dark = found[kDarkest], bright = found[kBrightest];
    c.alignment.alignmentSummary = {dark.dx, bright.dx, dark.dy, bright.dy};
    TOV_TRY(prepareCorrections(c.exposures, dark, bright, c.blocks, c.corrections));
    TOV_TRY(searched);
    for (BlockSlot& slot : c.align.slots) TOV_TRY(openCrops(slot));
    // Handed out only after a successful search, yet before the grids, so a failure there doesn't
    // take the shifts back.
    shifts = found;
    TOV_TRY(openGrids(c.blocks.gridCells(), c.shifts, c.cells));
    return searchEdges(f, found, c.align, c.shifts);
}

void setGridSize(int width, int height, ShotShifts& shifts) {
    // Cells are rounded up and a border is added on both sides: a width of one cell plus one
    // sample gives 2 + 2 = 4 columns.
    shifts.localGridCols = (width + kHdrWarpCell - 1) / kHdrWarpCell + 2;
    shifts.localGridRows = (height + kHdrWarpCell - 1) / kHdrWarpCell + 2;
}

Status openCrops(BlockSlot& slot) {
    if (!slot.crops) slot.crops = Buf<uint8_t>::alloc(3 * kCropSize);
    return slot.crops ? Status::ok : Status::noMemory;
}
Plane<uint8_t> cropOf(const BlockSlot& slot, HdrRole role) {
    // The three crops lie one behind the other in role order, kCropSize apart. openCrops has to
    // come first.
    return {slot.crops.data() + role * kCropSize, kHdrWarpCell, kHdrWarpCell, kHdrWarpCell};
}

Status searchCrops(const Crops& crops, AlignState& align, RoleShifts& rest) {
    // A fresh state for each call makes every block find its thresholds from its own samples.
    int32_t state = kFromLevel;
    Scratch scratch;
    return searchPyramid({.align = align,
                          .scratch = scratch,
                          .frames = ShiftPyramid::Frames::packed,
                          .pair = false,
                          .pixelBytes = 1,
                          .fullWidth = crops.side,
                          .state = state},
                         {crops.byRole, 0, crops.side, crops.side, crops.side, crops.side, crops.levels},
                         rest);
}

}  // namespace tov

using namespace tov;

int32_t KME_Alignment3Image_Global(PlatMemHandle, KmeExpContext* context, uint8_t* refPlane, uint8_t* plane2,
                                   uint8_t* plane3, uint32_t format, int32_t width, int32_t height,
                                   int32_t pitch, int32_t* dx2, int32_t* dy2, int32_t* dx3, int32_t* dy3,
                                   KmeProgressCallback progress, void* userData) {
    if (!context || !refPlane || !plane2 || width < 1 || height < 1) return TOV_INVALID;
    if (!searchedLuma(format)) return TOV_UNSUPPORTED;
    // The caller's values go in first, so they come back unchanged if alignWhole fails before it
    // hands out shifts.
    RoleShifts s{};
    s[kDarkest] = {*dx2, *dy2};
    s[kBrightest] = {*dx3, *dy3};
    const WorkMemory callers(context->memory);
    const Status status = alignWhole(*context, {{refPlane, plane2, plane3}, format, width, height, pitch},
                                     {context->outcome.progress, progress, userData}, s);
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
    const Status s = lumaFrames(context->exposures, frames, frameCount, f);
    if (s != Status::ok) return s == Status::unsupported ? TOV_OK : code(s);
    // `results` holds dx and dy of the darkest frame, then those of the brightest, unlike
    // alignmentSummary, which has both dx first.
    return KME_Alignment3Image_Global(memory, context, f.planes[0], f.planes[1], f.planes[2], f.format,
                                      f.width, f.height, f.pitch, results, results + 1, results + 2,
                                      results + 3, progress, userData);
}
