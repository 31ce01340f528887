/*
 * Decides what becomes of cells where a shot's frames disagree, by rewriting cell maps in which
 * negative values are marks and positive ones weights. settleGhosts leads: it counts the darkest
 * map's ghosts, shapes the marks, has GhostRegions grow connected regions and judge them by size,
 * luma and clipped cells, and last turns the marks that are left into weights. One scratch plane
 * holds the shaping's intermediate map first and the region labels later, so the two uses must not
 * overlap. The KME_ functions put the same helpers, or box loops of their own, behind raw
 * pointers.
 */
#include "hdr/light/ghost_cells.h"

#include <algorithm>

#include "hdr/light/ghost_marks.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kFull = 256;

// The order matters: the first four steps are straight and the last four diagonal, so growRegion
// gets 4-connectivity by stopping after four.
constexpr __tag_point kSteps[] = {{-1, 0}, {0, 1}, {1, 0}, {0, -1}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}};

// Cell maps have a border of one cell around the luma grid: map cell (1, 1) is block (0, 0). On
// the border itself the index would be -1, so boxes go through CellBox::inside first.
int referenceLuma(const GhostScene& scene, int x, int y) { return scene.luma.at(x - 1, y - 1); }

/// Of the reference, below which a cell is all but black.
int blackLevel(const GhostScene& scene) { return std::min(scene.tone.shadow, 8); }

struct BrightMarks {
    int count;
    bool enclosed;  ///< by a ring of cells with weight
};

BrightMarks countBrightMarks(const GhostScene& scene, CellMap map, const CellBox& whole) {
    const CellBox box = whole.inside(map.width, map.height);
    if (box.empty()) return {0, false};
    const int bright = std::max(scene.tone.highlightStart, 224);
    int count = 0, weighted = 0;
    for (int y = box.minY - 1; y <= box.maxY + 1; ++y)
        for (int x = box.minX - 1; x <= box.maxX + 1; ++x) {
            weighted += map.at(x, y) >= 1;
            const bool inside = x >= box.minX && x <= box.maxX && y >= box.minY && y <= box.maxY;
            // Testing `inside` first keeps referenceLuma away from the ring, which may lie on the
            // map's border.
            count += inside && map.at(x, y) < 0 && referenceLuma(scene, x, y) > bright;
        }
    const int cells = (box.width() + 2) * (box.height() + 2);
    // For a box of 3 x 2 cells the loop visits 5 x 4 = 20, so 14 of them must have weight, as many
    // as the ring has.
    return {count, cells == whole.width() * whole.height() + weighted};
}

struct DarkCells {
    int region = 0, outside = 0;  ///< all but black ones
    int clipped = 0, ghosts = 0;  ///< all of the box
};

// The labels tell the region's dark cells from others in its box. Clipped cells and ghosts count
// whatever their label.
DarkCells countDarkCells(const GhostScene& scene, CellMap map, LabelMap labels, int label,
                         const CellBox& whole) {
    const CellBox box = whole.inside(map.width, map.height);
    const int black = blackLevel(scene);
    DarkCells n;
    for (int y = box.minY; y <= box.maxY; ++y)
        for (int x = box.minX; x <= box.maxX; ++x) {
            const bool dark = referenceLuma(scene, x, y) < black, own = labels.at(x, y) == label;
            n.region += dark && own;
            n.outside += dark && !own;
            n.clipped += map.at(x, y) == kClipped;
            n.ghosts += map.at(x, y) == kGhost;
        }
    return n;
}

// The region's cells lie in the shared queue, which the next growRegion overwrites, so write a
// region before growing another.
void setRegion(CellMap map, const CellRegion& region, int value) {
    for (int i = 0; i < region.size; ++i)
        map.at(region.cells[i].x, region.cells[i].y) = static_cast<int16_t>(value);
}

/// Marks grow by a cell, so that single cells join, and gaps between them close.
void shapeMarks(CellMap reference, CellMap darkest, CellMap brightest, CellMap scratch) {
    for (int most : {0, int{kGhost}}) {
        spreadLow(darkest, scratch, 1, most);
        takeUnmarked(scratch, darkest);
    }
    if (brightest) {
        spreadLow(brightest, scratch, 1, kMismatch);
        takeGhosts(scratch, brightest);
        spreadLow(brightest, scratch, 1, kGhost);
        takeTakeovers(scratch, brightest, reference);
    }
}

class GhostRegions {
  public:
    GhostRegions(const GhostScene& scene, LabelMap labels, ShotOutcome& outcome)
        : scene_(scene),
          labels_(labels),
          outcome_(outcome),
          cells_(int64_t{labels.width} * labels.height),
          queue_(Buf<__tag_point>::alloc(cells_)) {}
    explicit operator bool() const { return bool(queue_); }

    // A region becomes all ghost or all mismatch. One that covers the shot without clipped
    // highlights keeps its marks and sets the fallback code instead, and the scan goes on.
    void judgeDarkest(CellMap map, int ghosts) {
        // With 30000 cells this takes more than 30 ghosts; up to 20000 cells, any number will do.
        const bool crowded = cells_ < 20001 || ghosts > cells_ / 1000;
        forRegions(map, kGhost, kMismatch, [&](const CellRegion& r, int) {
            if (coversAll(r) && !scene_.light.clippedHighlight) {
                outcome_.fallbackCode = kCantMerge;
                return;
            }
            const BrightMarks bright = countBrightMarks(scene_, map, r.box);
            // 61 bright marks are enough for up to 6099 cells, since 100 * 61 must exceed the
            // size.
            const bool large = bright.count >= 61 && crowded && 100 * bright.count > r.size;
            const bool small = r.size <= 30 && (bright.count > 20 || bright.enclosed);
            setRegion(map, r, large || small ? kGhost : kMismatch);
        });
    }

    // With no clipped cell in its box, a region is taken over whole. Otherwise it becomes a
    // mismatch if one of the tests holds, or keeps its marks as they are for settleMarks.
    void judgeBrightest(CellMap map) {
        const int manyClipped = scene_.light.kind == 3 ? 10 : 100;
        forRegions(map, kTakeover, kGhost, [&](const CellRegion& r, int label) {
            if (coversAll(r) && scene_.light.kind == 0) {
                outcome_.fallbackCode = kCantMerge;
                return;
            }
            const DarkCells n = countDarkCells(scene_, map, labels_, label, r.box);
            if (n.clipped == 0) return setRegion(map, r, kTakeover);
            // Measured between the outermost cells: a box of 11 x 11 gives 100, so 34 clipped
            // cells are more than a third.
            const int area = (r.box.maxY - r.box.minY) * (r.box.maxX - r.box.minX);
            const bool light = 2 * n.region < r.size;
            // `n.region` is the dark part. Of 400 cells, 9 dark ones pass the first test (360 <
            // 400) and 10 fail it. The last test lets 901 cells have at most 300 dark ones.
            const bool mismatch = (light && r.size <= 599 && 40 * n.region < r.size) ||
                                  (light && (n.clipped > manyClipped || 3 * n.clipped > area)) ||
                                  (r.size >= 901 && r.size > 3 * n.region);
            if (mismatch) setRegion(map, r, kMismatch);
        });
    }

  private:
    /// Regions of marks up to `member` that hold one up to `seed`.
    template <class Judge>
    void forRegions(CellMap map, int seed, int member, Judge judge) {
        // The plane still holds what shapeMarks or the previous map's regions left there, and
        // growRegion takes anything but 0 as already labelled.
        for (int y = 0; y < labels_.height; ++y) std::fill_n(labels_.row(y), labels_.width, uint16_t{0});
        int label = 2;
        for (int y = 0; y < map.height; ++y)
            for (int x = 0; x < map.width; ++x)
                if (map.at(x, y) <= seed && labels_.at(x, y) == 0) {
                    judge(growRegion(map, labels_, label, {x, y}, 8, Joins::atMost, member, queue_), label);
                    // Goes from 65535 back to 1, as 0 means not labelled. The label also keeps a
                    // judged region from being grown again where its marks are still up to `seed`.
                    label = label % 65535 + 1;
                }
    }
    bool coversAll(const CellRegion& r) const {
        return r.size > cells_ / 4 && r.box.width() + 2 >= labels_.width && scene_.light.highlightPoint >= 15;
    }

    const GhostScene& scene_;
    LabelMap labels_;
    ShotOutcome& outcome_;
    // Must stay ahead of queue_: members are initialised in the order of their declaration, and
    // the queue's size comes from this.
    int64_t cells_;
    Buf<__tag_point> queue_;
};

/// What the marks that are left mean for the other frames.
void settleMarks(Plane<const int16_t> lumaDelta, CellMap reference, CellMap darkest, CellMap brightest) {
    constexpr int kBlack = 31;
    for (int y = 0; y < darkest.height; ++y)
        for (int x = 0; x < darkest.width; ++x) {
            int16_t &r = reference.at(x, y), &d = darkest.at(x, y);
            if (d == kTakeover) {
                const bool black =
                    lumaDelta && x < lumaDelta.width && y < lumaDelta.height && lumaDelta.at(x, y) <= kBlack;
                // The darkest frame gets the cell, unless lumaDelta is known there and at most 31:
                // then the reference keeps it.
                d = black ? 0 : kFull;
                r = black ? int16_t{kFull} : int16_t{kMismatch};
                // The minimum removes a weight but leaves a lower mark, so a takeover by the
                // brightest frame still counts below.
                if (brightest) brightest.at(x, y) = std::min<int16_t>(brightest.at(x, y), kMismatch);
            } else if (d < 0) {
                d = kMismatch;
                r = kFull;
            }
            // Comes after the darkest frame's marks, so the brightest frame's takeover wins: with
            // d at kGhost and b at kTakeover, r first gets 256, then kMismatch, and only b ends
            // with 256.
            if (brightest) {
                int16_t& b = brightest.at(x, y);
                if (b <= kTakeover) {
                    d = r = kMismatch;
                    b = kFull;
                } else if (b == kClipped) {
                    b = kMismatch;
                }
            }
            if (d == kClipped) d = kMismatch;
        }
}

}  // namespace

// Of a map 10 cells wide, columns 1 to 8 remain. A box wholly in the border ends up with a maximum
// below its minimum, and loops over it do nothing.
CellBox CellBox::inside(int mapWidth, int mapHeight) const {
    return {std::max(minX, 1), std::min(maxX, mapWidth - 2), std::max(minY, 1),
            std::min(maxY, mapHeight - 2)};
}

// Searches breadth first; the queue doubles as the list of cells returned, and needs room for
// every cell of the map. The seed joins without a test of its value. `label` must not be 0 in 16
// bits.
CellRegion growRegion(CellMap map, LabelMap labels, int label, __tag_point seed, int connectivity,
                      Joins joins, int value, const Buf<__tag_point>& queue) {
    CellRegion r{1, {seed.x, seed.x, seed.y, seed.y}, queue.data()};
    const auto joined = [&](int v) {
        return joins == Joins::equal ? v == value : joins == Joins::atMost ? v <= value : v >= value;
    };
    queue[0] = seed;
    labels.at(seed.x, seed.y) = static_cast<uint16_t>(label);
    for (int i = 0; i < r.size; ++i)
        for (int k = 0; k < connectivity; ++k) {
            const int x = queue[i].x + kSteps[k].x, y = queue[i].y + kSteps[k].y;
            if (x < 0 || y < 0 || x >= map.width || y >= map.height) continue;
            if (labels.at(x, y) != 0 || !joined(map.at(x, y))) continue;
            // Set on queueing, not on visiting: otherwise several neighbours could queue the same
            // cell and overrun the queue.
            labels.at(x, y) = static_cast<uint16_t>(label);
            queue[r.size++] = {x, y};
            r.box = {std::min(r.box.minX, x), std::max(r.box.maxX, x), std::min(r.box.minY, y),
                     std::max(r.box.maxY, y)};
        }
    return r;
}

GhostScene::GhostScene(const ShotBlocks& blocks, int reference, const ShotCorrections& corrections,
                       const AlignState& align)
    : luma{blocks.blockGrid(reference), blocks.blockCols, blocks.blockRows, ptrdiff_t{2} * blocks.blockCols},
      lumaDelta(corrections.lumaDeltaGrid.plane(blocks.frameGridCols, blocks.frameGridRows)),
      tone(align.tone),
      light(align.scene) {}

// Returns ok even if the shot can't be merged; that shows in the outcome's fallback code. The
// queue is allocated before the maps are touched, so noMemory leaves them as they were.
Status settleGhosts(const GhostScene& scene, CellMap reference, CellMap darkest, CellMap brightest,
                    LabelMap scratch, ShotOutcome& outcome) {
    // Counted before shapeMarks makes the marks grow, so judgeDarkest's limit applies to the marks
    // as they came in.
    int ghosts = 0;
    for (int y = 0; y < darkest.height; ++y)
        ghosts += static_cast<int>(std::count_if(darkest.row(y), darkest.row(y) + darkest.width,
                                                 [](int16_t v) { return v <= kGhost; }));
    GhostRegions regions(scene, scratch, outcome);
    if (!regions) return Status::noMemory;
    shapeMarks(reference, darkest, brightest, scratch.as<int16_t>());
    closeDarkGaps(darkest);
    if (brightest) closeBrightGaps(brightest);
    regions.judgeDarkest(darkest, ghosts);
    if (brightest) regions.judgeBrightest(brightest);
    settleMarks(scene.lumaDelta, reference, darkest, brightest);
    return Status::ok;
}

}  // namespace tov

using namespace tov;

namespace {

GhostScene sceneOf(const KmeExpContext& c) {
    return {c.blocks, c.exposures.evMiddleIndex, c.corrections, c.align};
}

// `pitch` counts entries, the plane wants bytes. The const_cast lets callers that only read labels
// share this.
LabelMap labelsOf(const uint16_t* labels, int width, int height, int pitch) {
    return {const_cast<uint16_t*>(labels), width, height, ptrdiff_t{2} * pitch};
}

}  // namespace

// Returns the region's size, or 0 with the box outputs untouched if the input is refused or memory
// runs out.
int32_t KME_SegRegionGrowLabel(PlatMemHandle memory, const int16_t* map, int32_t w, int32_t h, int32_t p,
                               uint16_t* labels, int32_t label, int32_t seedX, int32_t seedY,
                               int32_t connectivity, int32_t value, int32_t* minX, int32_t* maxX,
                               int32_t* minY, int32_t* maxY, int32_t mode) {
    if (!map || !labels || (connectivity != 4 && connectivity != 8)) return 0;
    if (seedX < 0 || seedY < 0 || seedX >= w || seedY >= h || mode < 0 || mode > 2) return 0;
    if (static_cast<uint16_t>(label) == 0) return 0;  // cells that have it count as not labelled
    const WorkMemory callers(memory);
    const auto queue = Buf<__tag_point>::alloc(int64_t{w} * h);
    if (!queue) return 0;
    const CellRegion r = growRegion(cellMap(map, w, h, p), labelsOf(labels, w, h, p), label, {seedX, seedY},
                                    connectivity, static_cast<Joins>(mode), value, queue);
    *minX = r.box.minX;
    *maxX = r.box.maxX;
    *minY = r.box.minY;
    *maxY = r.box.maxY;
    return r.size;
}

// Only counts; the map stays as it is. `enclosed` may be null.
int32_t KME_SetRegionGhostLight(PlatMemHandle, KmeExpContext* context, const int16_t* map, int32_t w,
                                int32_t h, int32_t p, int32_t minX, int32_t maxX, int32_t minY, int32_t maxY,
                                uint32_t* enclosed) {
    if (!map || !context || !context->blocks.blockGrids) return TOV_INVALID;
    const BrightMarks n =
        countBrightMarks(sceneOf(*context), cellMap(map, w, h, p), {minX, maxX, minY, maxY});
    if (enclosed) *enclosed = n.enclosed;
    return n.count;
}

// Mode 0 returns the region's dark cells and fills the three outputs. Mode 1 returns the clipped
// cells, any other mode 0, both with the outputs zeroed. They are written in every mode, so none
// may be null.
int32_t KME_GetRegionGhostShadow(PlatMemHandle, KmeExpContext* context, const uint16_t* map, int32_t w,
                                 int32_t h, int32_t p, const uint16_t* labels, int32_t label, int32_t minX,
                                 int32_t maxX, int32_t minY, int32_t maxY, uint32_t* ones,
                                 uint32_t* ghostMarks, uint32_t* darkOutside, int32_t mode) {
    if (!map || !labels || !context || !context->blocks.blockGrids) return TOV_INVALID;
    DarkCells n;
    if (mode == 0 || mode == 1)
        n = countDarkCells(sceneOf(*context), cellMap(map, w, h, p), labelsOf(labels, w, h, p), label,
                           {minX, maxX, minY, maxY});
    const bool all = mode == 0;
    *ones = all ? static_cast<uint32_t>(n.clipped) : 0;
    *ghostMarks = all ? static_cast<uint32_t>(n.ghosts) : 0;
    *darkOutside = all ? static_cast<uint32_t>(n.outside) : 0;
    return all ? n.region : n.clipped;
}

// Changes nothing unless the label has a cell up to kGhost in the box. The box must lie within the
// map, since the planes are sized by its far corner.
int32_t KME_SetRegionGhostLabel_Old(PlatMemHandle, int16_t* map, int32_t, int32_t, int32_t p,
                                    uint16_t* labels, int32_t label, int32_t value, int32_t x0, int32_t x1,
                                    int32_t y0, int32_t y1) {
    if (!map || !labels) return TOV_INVALID;
    const CellMap cells = cellMap(map, x1 + 1, y1 + 1, p);
    const LabelMap names = labelsOf(labels, x1 + 1, y1 + 1, p);
    const auto anyIn = [&](auto test) {
        for (int y = y0; y <= y1; ++y)
            for (int x = x0; x <= x1; ++x)
                if (test(cells.at(x, y), names.at(x, y))) return true;
        return false;
    };
    if (!anyIn([=](int16_t v, uint16_t l) { return l == label && v <= kGhost; })) return TOV_OK;
    // This test returns false throughout, which turns the search into a walk over the whole box.
    // For kTakeover, marked cells of other labels join too.
    anyIn([=](int16_t& v, uint16_t& l) {
        if (l == label || (value == kTakeover && v < 0)) {
            v = static_cast<int16_t>(value);
            l = static_cast<uint16_t>(label);
        }
        return false;
    });
    return TOV_OK;
}

// Works column by column: cells with the label get the value, and with `extend` a column that is
// filled well enough goes on below and above the box.
int32_t KME_SetRegionGhostLabel(PlatMemHandle, uint16_t* map, int32_t w, int32_t h, int32_t p,
                                uint16_t* labels, int32_t label, int32_t value, int32_t x0, int32_t x1,
                                int32_t y0, int32_t y1, int32_t extend) {
    constexpr int kStep = 6;  // rows
    if (!map || !labels) return TOV_INVALID;
    const CellMap cells = cellMap(map, w, h, p);
    const LabelMap names = labelsOf(labels, w, h, p);
    for (int x = x0; x <= x1; ++x) {
        const auto set = [&](int y) {
            cells.at(x, y) = static_cast<int16_t>(value);
            names.at(x, y) = static_cast<uint16_t>(label);
        };
        int count = 0, lowest = y0;
        for (int y = y0; y <= y1; ++y) {
            if (names.at(x, y) == label) {
                set(y);
                ++count;
            }
            if (cells.at(x, y) == value) lowest = y;
        }
        // With y1 - y0 at 9, 6 labelled cells stop here (18 <= 18) and 7 go on. 16 are enough at
        // any height.
        if (!extend || (count < 16 && 3 * count <= 2 * (y1 - y0))) continue;
        const bool fromTop = cells.at(x, y0) == value;
        // `lowest` still at y0 means that no row after the first has the value, so nothing is
        // added below.
        for (int y = lowest + 1; lowest > y0 && y <= std::min(lowest + kStep, h - 1); ++y) set(y);
        bool more = fromTop;
        // From y0 = 20, rows 14 to 19 are set in any case, 8 to 13 only if a mark was among those,
        // then 2 to 7 and 0 to 1 likewise.
        for (int end = y0; more && end > 0;) {
            const int top = std::max(end - kStep, 0);
            int marks = 0;
            for (int y = top; y < end; ++y) {
                // Has to be read before set() overwrites the cell, as the value may itself be
                // negative.
                marks += cells.at(x, y) < 0;
                set(y);
            }
            more = marks > 0 && top >= 2;
            end = top;
        }
    }
    return TOV_OK;
}

// The first map is the darkest frame's, the second the reference's; the third, the brightest's,
// may be null. The scratch plane shares their size and pitch, and its absence is reported as lack
// of memory.
int32_t KME_GhostLowExposure_Old(PlatMemHandle, KmeExpContext* context, int16_t* p1, int16_t* p0, int16_t* p2,
                                 uint16_t* scratch, int32_t w, int32_t h, int32_t p) {
    if (!context || !p1 || !p0) return TOV_INVALID;
    if (!scratch || !context->blocks.blockGrids) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(settleGhosts(sceneOf(*context), cellMap(p0, w, h, p), cellMap(p1, w, h, p),
                             p2 ? cellMap(p2, w, h, p) : CellMap{}, labelsOf(scratch, w, h, p),
                             context->outcome));
}
