#include "hdr/ghosts/judge.h"
#include "hdr/masks/mask_regions.h"

namespace tov {
namespace {

constexpr int kNight = 1024;
constexpr int kDarkFace = 17;  ///< below this the darkest frame doesn't show faces

/// What is in a region that differs from the darkest frame, in cells.
struct RegionFacts {
    int size = 0, cols = 0, rows = 0;  ///< the sides less 1
    int detail = 0;                    ///< where the darkest frame shows more
    int brightDiff = 0, black = 0, lights = 0, face = 0, nearWhite = 0, white = 0;
};

struct Scene {
    int cells, cols, rows;
    bool faces, night;
    int faceLuma;
};

enum class Verdict {
    exposure,    ///< the darkest frame is right
    ghost,       ///< something moved
    largeGhost,  ///< so much that what is white there counts as moved, too
};

bool isSurelyExposure(const RegionFacts& f) {
    if (f.detail == f.size) return true;
    return f.black <= 1 && f.detail >= 1 && (f.size < 25 || (f.size < 40 && f.brightDiff == 0));
}

/// Where the reference is white, most differences are: small regions more likely.
bool isClipped(const RegionFacts& f, const Scene& s) {
    if (f.white <= 2 || f.black >= 10 || f.detail == 0) return false;
    const bool small = 48 * f.size < s.cells && 4 * f.cols < s.cols && 4 * f.rows < s.rows;
    if (small && !s.faces) return true;
    if (f.lights >= 1 && s.night) return true;
    return (f.white >= 11 && 36 * f.size < s.cells) || (f.white >= 31 && 24 * f.size < s.cells) ||
           (f.white >= 51 && 10 * f.size < s.cells);
}

Verdict judgeRest(const RegionFacts& f, const Scene& s) {
    constexpr int kSmall = 101;
    if (f.white > 2 ? f.detail == 0 && f.size < kSmall : f.white <= f.detail || f.size < kSmall)
        return Verdict::ghost;
    if (f.size >= kSmall && (f.black >= 181 || f.black > f.white)) return Verdict::largeGhost;
    if (4 * f.black > f.size && f.black >= 101 && f.size >= kSmall) return Verdict::largeGhost;
    const bool showsFace = f.white >= f.black && s.faceLuma >= kDarkFace;
    return f.face == 0 || showsFace ? Verdict::exposure : Verdict::largeGhost;
}

// ---- the darkest frame ----

/// What else tells about cells, besides GhostCells.
struct Surroundings {
    Mask face, lights, white;
    MaskSet memory;

    Status create(const KmeExpContext& c, bool faces, CellLevels reference);
};

Status Surroundings::create(const KmeExpContext& c, bool faces, CellLevels reference) {
    constexpr int kWhite = 252;
    TOV_TRY(memory.create(3, c.frameGridCols, c.frameGridRows, c.memory));
    face = memory[0];
    lights = memory[1];
    white = memory[2];
    if (c.faceMask) markCells(c.faceMask.plane(), face);
    GetBlockMeanMap(c.atReducedSize(c.deghostRegionMask), lights);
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
    const Scene scene = {c.gridCells(),         c.frameGridCols,
                         c.frameGridRows,       c.faceList && c.faceList->count > 0,
                         c.modeValue == kNight, c.faceLuma};
    Surroundings around;
    TOV_TRY(around.create(c, scene.faces, cells.reference));
    const MaskRegions regions(cells.darkDiff, true, 8);
    if (!regions) return Status::noMemory;
    int black = 0;
    for (int k = 0; k < regions.count(); ++k) {
        const Region region = regions.pixels(k);
        const RegionFacts f = look(region, cells, around);
        const bool early = isSurelyExposure(f) || isClipped(f, scene);
        const Verdict verdict = early ? Verdict::exposure : judgeRest(f, scene);
        differ += f.size;
        c.ghosts.highLumaCells += f.nearWhite;
        if (verdict == Verdict::exposure) {
            set(region, maps.darkUse, 255);
            set(region, cells.darkDiff, 0);
            set(region, cells.darkDetail, 255);
            black += f.black;
            if (early && f.white >= 3 && f.face >= 1 && scene.faceLuma < kDarkFace) c.restoreReference = 1;
        } else {
            set(region, maps.ghost, 255);
            if (verdict == Verdict::largeGhost) set(region, sure, 255);
        }
    }
    c.ghosts.darkGhostFlag = black >= 101;
    return Status::ok;
}

/// Where something moved in a region of which the darkest frame shows more, that is of no use: in all of it
/// if much is white, or a seam would run through the white.
void settleDetail(const MaskRegions& details, const GhostCells& c, const GhostMaps& maps) {
    constexpr int kSome = 3, kMuch = 4;  // cells; one in so many
    for (int m = 0; m < details.count(); ++m) {
        const Region region = details.pixels(m);
        const auto moved = std::count_if(region.begin(), region.end(), [&](const __tag_point& p) {
            return c.darkDiff.at(p.x, p.y) && c.refSat.at(p.x, p.y);
        });
        if (moved >= kSome && kMuch * moved >= static_cast<int64_t>(region.size())) {
            set(region, c.darkDetail, 0);
            set(region, maps.ghost, 255);
            set(region, maps.darkUse, 0);
        } else {
            for (const auto [x, y] : region) c.darkDetail.at(x, y) = c.darkDiff.at(x, y) ? 0 : 255;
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
        if (2 * area > c.gridCells()) {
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
    c.ghosts.brightGhostCells = ofGhosts;
    c.ghosts.partialBrightFlag = partly;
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
    TOV_TRY(memory.create(1, c.frameGridCols, c.frameGridRows, c.memory));
    const Mask sure = memory[0];
    const MaskRegions details(cells.darkDetail, true, 8);
    if (!details) return Status::noMemory;
    c.restoreReference = 0;
    c.ghosts = {};
    int differ = 0;
    TOV_TRY(judgeDark(c, cells, maps, sure, differ));
    KME_Erode_N(cells.darkDiff, 4);
    settleDetail(details, cells, maps);

    if ((c.twoFrameMarker & 3) == 2) {
        clear(cells.brightDiff);
    } else {
        setWhere(cells.brightDiff, maps.ghost);
    }
    TOV_TRY(judgeBright(c, cells, maps, differ));
    c.ghosts.ghostPercent = static_cast<int32_t>(100 * int64_t{differ} / std::max(c.gridCells(), 1));
    TOV_TRY(cleanDetails(cells));
    TOV_TRY(BuildFullResGhostMasks(c, cells, pixels, sure));
    settleMaps(c.twoFrameMarker, cells.darkDetail, maps);
    return Status::ok;
}

}  // namespace tov
