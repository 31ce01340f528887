/*
 * Decides, on a grid of cells, where the darkest and the brightest frame can stand in for the
 * reference and where a difference means that something moved. GetHardMask runs the stages in a
 * fixed order: it gathers face, light and white masks, judges the regions of darkDiff, corrects
 * the result by darkDetail, then judges brightDiff, to which the ghosts found so far are added.
 * The stages pass results on by rewriting the masks in GhostCells and GhostMaps, so moving one
 * changes what the next one sees. settleMaps works on filled maps and resolves cells that several
 * of them claim.
 */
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

    Status create(const GhostShot& shot, ConstMask smallLights, const GhostCells& cells);
};

Status Surroundings::create(const GhostShot& shot, ConstMask smallLights, const GhostCells& cells) {
    constexpr int kWhite = 252;
    TOV_TRY(memory.create(3, cells.darkDiff));
    face = memory[0];
    lights = memory[1];
    white = memory[2];
    // Without a face mask this one stays clear, since memory starts zeroed, and no region touches
    // a face.
    if (shot.people.faceMask) markCells(shot.people.faceMask.plane(), face);
    GetBlockMeanMap(smallLights, lights);
    if (!shot.faces) {
        combine(
            white, [](int, int level) { return level > kWhite ? 255 : 0; }, cells.reference);
        return Status::ok;
    }
    // Beside faces, glasses and teeth don't count.
    MaskSet pixels;
    // This mask is as large as smallLights, whereas the three in memory have one entry per cell.
    TOV_TRY(pixels.create(1, smallLights));
    const Mask marks = pixels[0];
    combine(
        marks, [](int, int luma) { return luma > kWhite ? 255 : 0; }, shot.reduced(kReference));
    openMask(marks, 1);
    TOV_TRY(dropSmallRegions(marks, 96));
    GetBlockMeanMap(marks, white);
    // Marks are 0 or 255, so a mean above 252 needs more than 98 percent of a block to be marked.
    combine(white, [](int mean) { return mean > kWhite ? 255 : 0; });
    return Status::ok;
}

using Region = std::span<const __tag_point>;

// Needs at least one point, since the sides start from region[0]. A region in columns 3 to 7 gets
// cols 4, and one a single cell wide gets 0.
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

/// Regions judged as exposure leave `darkDiff` for `darkDetail`.
Status judgeDark(const GhostShot& shot, const Surroundings& around, GhostCells& cells, GhostMaps& maps,
                 GhostFindings& found) {
    const int cols = maps.ghost.width, rows = maps.ghost.height;
    const RegionScene scene = {cols * rows, cols, rows, shot.faces, shot.night, shot.people.faceLuma};
    const MaskRegions regions(cells.darkDiff, true, 8);
    if (!regions) return Status::noMemory;
    int black = 0;
    for (int k = 0; k < regions.count(); ++k) {
        const Region region = regions.pixels(k);
        const RegionFacts f = look(region, cells, around);
        const RegionVerdict verdict = judgeRegion(f, scene);
        found.highLumaCells += f.nearWhite;
        // The whole region goes to the darkest frame, even cells without detail. It also leaves
        // darkDiff, which holds only ghosts once the loop is done.
        if (verdict == RegionVerdict::lostByReference || verdict == RegionVerdict::exposure) {
            set(region, maps.darkUse, 255);
            set(region, cells.darkDiff, 0);
            set(region, cells.darkDetail, 255);
            black += f.black;
            if (verdict == RegionVerdict::lostByReference && f.white >= 3 && f.face >= 1 &&
                scene.faceLuma < kDarkFace)
                found.restoreReference = true;
        } else {
            set(region, maps.ghost, 255);
            if (verdict == RegionVerdict::largeGhost) set(region, maps.sure, 255);
        }
    }
    // Black cells count only in regions given to the darkest frame, summed over all of them.
    found.darkGhostFlag = black >= 101;
    return Status::ok;
}

/// What moved in a region of which the darkest frame shows more counts as moved; the rest is the darkest
/// frame's.
void settleDetail(const MaskRegions& details, GhostCells& c, GhostMaps& maps) {
    constexpr int kSome = 3;
    for (int m = 0; m < details.count(); ++m) {
        const Region region = details.pixels(m);
        const auto moved = [&](const __tag_point& p) {
            return c.darkDiff.at(p.x, p.y) && c.refSat.at(p.x, p.y);
        };
        // With fewer than three moved cells, darkDiff alone splits the region: cells still set
        // there lose their detail, the others keep it.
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

Status judgeBright(GhostCells& cells, GhostMaps& maps, GhostFindings& found, int64_t& differ) {
    constexpr int kWhite = 241;
    const MaskRegions regions(cells.brightDiff, true, 8);
    if (!regions) return Status::noMemory;
    int ofGhosts = 0, size = 0;
    for (int q = 0; q < regions.count(); ++q) {
        const Region region = regions.pixels(q);
        const int area = static_cast<int>(region.size());
        // One region over more than half of the grid ends the judging: all of brightDiff becomes
        // ghosts, and neither differ nor brightGhostCells is updated.
        if (2 * area > maps.ghost.width * maps.ghost.height) {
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
        // The brightest frame is used only if more than half of the region gains detail and no
        // cell is lost: of 10 cells, 5 with detail are too few and 6 are enough. Otherwise the
        // region becomes a ghost, except for cells already taken from the darkest frame.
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
        found.partialBrightFlag |= detail < area;
        size += area;
    }
    differ += size;
    found.brightGhostCells = ofGhosts;
    return Status::ok;
}

Status cleanDetails(GhostCells& c) {
    constexpr int kSmallest = 9, kLargestHole = 36;
    for (const Mask& m : {c.darkDetail, c.brightDetail}) {
        coverEdges(m, 2);
        TOV_TRY(dropSmallRegions(m, kSmallest));
    }
    // Both masks are cleaned before either is filled, because each call also gets the other mask;
    // the second one sees darkDetail already filled.
    TOV_TRY(KME_FillCloseHoleInRegion(c.darkDetail, kLargestHole, c.brightDetail));
    return KME_FillCloseHoleInRegion(c.brightDetail, kLargestHole, c.darkDetail);
}

}  // namespace

void settleMaps(int unusable, ConstMask darkDetail, GhostMaps& maps) {
    if (unusable & kNoDark) {
        clear(maps.darkUse);
        clear(maps.ghost);
    } else if (unusable & kNoBright) {
        clear(maps.brightGhost);
        clear(maps.brightUse);
    }
    // Has to read brightGhost before the next step clears it. A cell with dark detail that was a
    // ghost of the brightest frame moves to darkUse and leaves brightGhost, so the last step
    // doesn't add it to ghost.
    combine(
        maps.darkUse, [](int use, int detail, int ghost) { return detail && ghost ? 255 : use; }, darkDetail,
        maps.brightGhost);
    clearWhere(maps.brightGhost, darkDetail);
    // brightUse removes ghosts first and brightGhost adds its own afterwards, so brightGhost wins
    // where both are set.
    clearWhere(maps.ghost, maps.brightUse);
    setWhere(maps.ghost, maps.brightGhost);
}

Status GetHardMask(const GhostShot& shot, GhostCells& cells, GhostMaps& maps, ShotGhosts& ghosts) {
    // Taken before judgeDark adds whole regions to darkDetail, so that settleDetail goes through
    // the regions as they were.
    const MaskRegions details(cells.darkDetail, true, 8);
    if (!details) return Status::noMemory;
    Surroundings around;
    TOV_TRY(around.create(shot, shot.size().plane(ghosts.deghostRegionMask), cells));
    ghosts.found = {};
    // Counted now, because judgeDark clears the regions that it judges as exposure.
    int64_t differ = countSet(cells.darkDiff);
    TOV_TRY(judgeDark(shot, around, cells, maps, ghosts.found));
    // Only the inner part of ghost regions is left, so their rims and thin regions don't count as
    // moved in settleDetail.
    KME_Erode_N(cells.darkDiff, 4);
    settleDetail(details, cells, maps);

    if (ghosts.twoFrameMarker == kNoBright) {
        clear(cells.brightDiff);
    } else {
        setWhere(cells.brightDiff, maps.ghost);
    }
    TOV_TRY(judgeBright(cells, maps, ghosts.found, differ));
    const int all = std::max(maps.ghost.width * maps.ghost.height, 1);
    // Cells that differ in both frames count twice, so this can pass 100: 700 dark and 400 bright
    // ones on a grid of 1000 give 110.
    ghosts.found.ghostPercent = static_cast<int32_t>(100 * differ / all);
    return cleanDetails(cells);
}

}  // namespace tov
