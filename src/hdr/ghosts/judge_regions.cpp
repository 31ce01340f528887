#include "hdr/ghosts/judge.h"
#include "hdr/ghosts/region_verdict.h"
#include "hdr/masks/mask_regions.h"

namespace tov {
namespace {

// ---- the darkest frame ----

/// What else tells about cells, besides GhostCells.
struct Surroundings {
    Mask face, lights, white;
    MaskSet memory;

    Status create(const KmeExpContext& c, bool faces, CellLevels reference);
};

Status Surroundings::create(const KmeExpContext& c, bool faces, CellLevels reference) {
    constexpr int kWhite = 252;
    TOV_TRY(memory.create(3, c.blocks.frameGridCols, c.blocks.frameGridRows, c.memory));
    face = memory[0];
    lights = memory[1];
    white = memory[2];
    if (c.people.faceMask) markCells(c.people.faceMask.plane(), face);
    GetBlockMeanMap(c.atReducedSize(c.ghosts.deghostRegionMask), lights);
    if (!faces) {
        combine(
            white, [](int, int level) { return level > kWhite ? 255 : 0; }, reference);
        return Status::ok;
    }
    // Beside faces, glasses and teeth don't count.
    MaskSet pixels;
    TOV_TRY(pixels.create(1, c.reducedWidth(), c.reducedHeight(), c.memory));
    const Mask marks = pixels[0];
    combine(
        marks, [](int, int luma) { return luma > kWhite ? 255 : 0; }, c.reduced(kReference));
    openMask(marks, 1);
    TOV_TRY(dropSmallRegions(marks, 96));
    GetBlockMeanMap(marks, white);
    combine(white, [](int mean) { return mean > kWhite ? 255 : 0; });
    return Status::ok;
}

using Region = std::span<const __tag_point>;

RegionFacts look(Region region, const GhostCells& c, const Surroundings& around) {
    RegionFacts f;
    f.size = static_cast<int>(region.size());
    int left = region[0].x, right = left;
    for (const auto [x, y] : region) {
        left = std::min(left, x);
        right = std::max(right, x);
        f.detail += c.darkDetail.at(x, y) != 0;
        f.brightDiff += c.brightDiff.at(x, y) != 0;
        f.black += c.darkBlack.at(x, y) != 0;
        f.lights += around.lights.at(x, y) != 0;
        f.face += around.face.at(x, y) != 0;
        f.nearWhite += c.reference.at(x, y) >= 226;
        f.white += around.white.at(x, y) != 0;
    }
    const auto [top, bottom] = std::minmax_element(
        region.begin(), region.end(), [](const __tag_point& a, const __tag_point& b) { return a.y < b.y; });
    f.cols = right - left;
    f.rows = bottom->y - top->y;
    return f;
}

void set(Region region, Mask mask, uint8_t value) {
    for (const auto [x, y] : region) mask.at(x, y) = value;
}

/// Returns the number of cells that differ. Regions judged as exposure leave `darkDiff` for `darkDetail`.
Status judgeDark(KmeExpContext& c, const GhostCells& cells, const GhostMaps& maps, Mask sure, int& differ) {
    const GhostScene scene = {c.blocks.gridCells(),
                              c.blocks.frameGridCols,
                              c.blocks.frameGridRows,
                              c.faceList && c.faceList->count > 0,
                              c.atNight(),
                              c.people.faceLuma};
    Surroundings around;
    TOV_TRY(around.create(c, scene.faces, cells.reference));
    const MaskRegions regions(cells.darkDiff, true, 8);
    if (!regions) return Status::noMemory;
    int black = 0;
    for (int k = 0; k < regions.count(); ++k) {
        const Region region = regions.pixels(k);
        const RegionFacts f = look(region, cells, around);
        const RegionVerdict verdict = judgeRegion(f, scene);
        differ += f.size;
        c.ghosts.found.highLumaCells += f.nearWhite;
        if (verdict == RegionVerdict::lostByReference || verdict == RegionVerdict::exposure) {
            set(region, maps.darkUse, 255);
            set(region, cells.darkDiff, 0);
            set(region, cells.darkDetail, 255);
            black += f.black;
            if (verdict == RegionVerdict::lostByReference && f.white >= 3 && f.face >= 1 &&
                scene.faceLuma < kDarkFace)
                c.outcome.restoreReference = 1;
        } else {
            set(region, maps.ghost, 255);
            if (verdict == RegionVerdict::largeGhost) set(region, sure, 255);
        }
    }
    c.ghosts.found.darkGhostFlag = black >= 101;
    return Status::ok;
}

/// What moved in a region of which the darkest frame shows more counts as moved; the rest is the darkest
/// frame's.
void settleDetail(const MaskRegions& details, const GhostCells& c, const GhostMaps& maps) {
    constexpr int kSome = 3;
    for (int m = 0; m < details.count(); ++m) {
        const Region region = details.pixels(m);
        const auto moved = [&](const __tag_point& p) {
            return c.darkDiff.at(p.x, p.y) && c.refSat.at(p.x, p.y);
        };
        if (std::count_if(region.begin(), region.end(), moved) < kSome) {
            for (const auto [x, y] : region) c.darkDetail.at(x, y) = c.darkDiff.at(x, y) ? 0 : 255;
            continue;
        }
        for (const __tag_point& p : region) {
            if (!moved(p)) continue;
            c.darkDetail.at(p.x, p.y) = maps.darkUse.at(p.x, p.y) = 0;
            maps.ghost.at(p.x, p.y) = 255;
        }
    }
}

// ---- the brightest frame ----

Status judgeBright(KmeExpContext& c, const GhostCells& cells, const GhostMaps& maps, int& differ) {
    constexpr int kWhite = 241;
    const MaskRegions regions(cells.brightDiff, true, 8);
    if (!regions) return Status::noMemory;
    int ofGhosts = 0, size = 0;
    bool partly = false;
    for (int q = 0; q < regions.count(); ++q) {
        const Region region = regions.pixels(q);
        const int area = static_cast<int>(region.size());
        if (2 * area > c.blocks.gridCells()) {
            setWhere(maps.brightGhost, cells.brightDiff);
            clearWhere(cells.brightDetail, cells.brightDiff);
            return Status::ok;
        }
        int darkUse = 0, detail = 0, lost = 0;
        for (const auto [x, y] : region) {
            darkUse += maps.darkUse.at(x, y) != 0;
            detail += cells.brightDetail.at(x, y) != 0;
            lost += cells.darkDetail.at(x, y) || cells.bright.at(x, y) >= kWhite;
        }
        if (2 * detail <= area || lost > 0) {
            ofGhosts += detail;
            for (const auto [x, y] : region)
                if (darkUse == 0 || !maps.darkUse.at(x, y)) {
                    maps.brightGhost.at(x, y) = 255;
                    cells.brightDetail.at(x, y) = 0;
                }
        } else {
            set(region, maps.brightUse, 255);
            set(region, cells.brightDetail, 255);
        }
        partly |= detail < area;
        size += area;
    }
    differ += size;
    c.ghosts.found.brightGhostCells = ofGhosts;
    c.ghosts.found.partialBrightFlag = partly;
    return Status::ok;
}

Status cleanDetails(const GhostCells& c) {
    constexpr int kSmallest = 9, kLargestHole = 36;
    for (const Mask& m : {c.darkDetail, c.brightDetail}) {
        coverEdges(m, 2);
        TOV_TRY(dropSmallRegions(m, kSmallest));
    }
    TOV_TRY(KME_FillCloseHoleInRegion(c.darkDetail, kLargestHole, c.brightDetail));
    return KME_FillCloseHoleInRegion(c.brightDetail, kLargestHole, c.darkDetail);
}

/// One verdict for each cell.
void settleMaps(int unusable, ConstMask darkDetail, const GhostMaps& maps) {
    if (unusable & 1) {
        clear(maps.darkUse);
        clear(maps.ghost);
    } else if (unusable & 2) {
        clear(maps.brightGhost);
        clear(maps.brightUse);
    }
    combine(
        maps.darkUse, [](int use, int detail, int ghost) { return detail && ghost ? 255 : use; }, darkDetail,
        maps.brightGhost);
    clearWhere(maps.brightGhost, darkDetail);
    clearWhere(maps.ghost, maps.brightUse);
    setWhere(maps.ghost, maps.brightGhost);
}

}  // namespace

Status GetHardMask(KmeExpContext& c, const GhostCells& cells, const GhostPixels& pixels) {
    const GhostMaps maps(c);
    MaskSet memory;
    TOV_TRY(memory.create(1, c.blocks.frameGridCols, c.blocks.frameGridRows, c.memory));
    const Mask sure = memory[0];
    const MaskRegions details(cells.darkDetail, true, 8);
    if (!details) return Status::noMemory;
    c.outcome.restoreReference = 0;
    c.ghosts.found = {};
    int differ = 0;
    TOV_TRY(judgeDark(c, cells, maps, sure, differ));
    KME_Erode_N(cells.darkDiff, 4);
    settleDetail(details, cells, maps);

    if ((c.ghosts.twoFrameMarker & 3) == 2) {
        clear(cells.brightDiff);
    } else {
        setWhere(cells.brightDiff, maps.ghost);
    }
    TOV_TRY(judgeBright(c, cells, maps, differ));
    c.ghosts.found.ghostPercent =
        static_cast<int32_t>(100 * int64_t{differ} / std::max(c.blocks.gridCells(), 1));
    TOV_TRY(cleanDetails(cells));
    TOV_TRY(BuildFullResGhostMasks(c, cells, pixels, sure));
    settleMaps(c.ghosts.twoFrameMarker, cells.darkDetail, maps);
    return Status::ok;
}

}  // namespace tov
