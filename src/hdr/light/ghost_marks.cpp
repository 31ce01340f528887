/*
 * Reworks maps of cell weights in which some values are marks instead. Two scans walk the inner
 * rows, find gaps between marks and fill the short ones in place; three copies bring cells from
 * one map into another, depending on what the target already holds. The exported functions at the
 * end wrap raw planes as cell maps and pick one of these.
 */
#include "hdr/light/ghost_marks.h"

#include <algorithm>

#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kFull = 256, kAlmostFull = 255, kHalf = 128;

/// Whether a gap of cells `first` to `last` is short, with ghosts all along the row above.
bool isCovered(CellMap map, int y, int first, int last) {
    // Short depends on the width: 64 >> 4 is 4, so a gap of up to four cells (last - first = 3)
    // passes, and in maps narrower than 16 none does. The row above must exist, so callers start
    // at y = 1.
    if (last - first >= map.width >> 4) return false;
    const int16_t* const above = map.row(y - 1);
    return std::all_of(above + first, above + last + 1, [](int16_t v) { return v <= kGhost; });
}

// The value in the target decides, not the one that would be copied.
template <class Take>
void copyWhere(CellMap from, CellMap to, Take take) {
    for (int y = 0; y < to.height; ++y)
        for (int x = 0; x < to.width; ++x)
            if (take(to.at(x, y))) to.at(x, y) = from.at(x, y);
}

}  // namespace

void closeDarkGaps(CellMap map) {
    for (int y = 1; y < map.height - 1; ++y) {
        int16_t* const row = map.row(y);
        int start = -1;
        for (int x = 1; x < map.width - 1; ++x) {
            if (row[x] < 0) continue;
            if (row[x - 1] < 0) {
                if (start < 0) start = x;
                if (row[x] >= kAlmostFull && row[x + 1] <= kGhost && map.at(x, y - 1) <= kGhost) {
                    row[x] = kTakeover;
                    start = -1;
                }
            } else if (start >= 0 && row[x + 1] < 0) {
                // The next row sees these cells as ghosts, so a closed gap can let the one below
                // it close too.
                if (isCovered(map, y, start, x)) std::fill(row + start, row + x + 1, int16_t{kGhost});
                start = -1;
            }
        }
    }
}

void closeBrightGaps(CellMap map) {
    for (int y = 1; y < map.height - 1; ++y) {
        int16_t* const row = map.row(y);
        int start = -1;
        for (int x = 1; x < map.width - 1; ++x) {
            // Weights from 128 to 254 neither begin nor end a gap but keep it open: between two
            // ghosts, 256, 200, 256 become three takeovers if the row above is all ghosts there
            // and the map is at least 48 wide.
            if (row[x] < kHalf) start = -1;
            if (row[x] < kAlmostFull) continue;
            const bool ends = row[x + 1] <= kGhost;
            if (row[x - 1] <= kGhost) {
                start = x;
                if (!ends || map.at(x, y - 1) > kGhost) continue;
                row[x] = kTakeover;
                start = -1;
            } else if (start >= 0 && ends) {
                if (isCovered(map, y, start, x)) std::fill(row + start, row + x + 1, int16_t{kTakeover});
                start = -1;
            }
        }
    }
}

void takeUnmarked(CellMap from, CellMap to) {
    copyWhere(from, to, [](int16_t v) { return v != kClipped && (v < kTakeover || v > kMismatch); });
}
void takeGhosts(CellMap from, CellMap to) {
    copyWhere(from, to, [](int16_t v) { return v != kClipped && v != kTakeover && v != kMismatch; });
}
int takeTakeovers(CellMap from, CellMap to, CellMap reference) {
    int keptOut = 0;
    for (int y = 0; y < to.height; ++y)
        for (int x = 0; x < to.width; ++x) {
            const bool takeover = from.at(x, y) == kTakeover;
            if (to.at(x, y) == kClipped || to.at(x, y) == kMismatch) {
                keptOut += takeover;
                continue;
            }
            // Unlike in takeGhosts, a takeover already in the target can be overwritten.
            to.at(x, y) = from.at(x, y);
            if (takeover) reference.at(x, y) = kFull;
        }
    return keptOut;
}

}  // namespace tov

using namespace tov;

int16_t* KME_CheckLowDiff(int16_t* map, int32_t w, int32_t h, int32_t p, int32_t, int32_t) {
    closeDarkGaps(cellMap(map, w, h, p));
    return map;
}
int16_t* KME_CheckOverDiff(int16_t* map, int32_t w, int32_t h, int32_t p, int32_t) {
    closeBrightGaps(cellMap(map, w, h, p));
    return map;
}

void KME_CopyLowGhostBlock(uint16_t* dst, const uint16_t* src, int32_t w, int32_t h, int32_t p) {
    if (dst && src) takeUnmarked(cellMap(src, w, h, p), cellMap(dst, w, h, p));
}

// Mode 0 copies with takeGhosts and mode 1 with takeTakeovers, which needs ref; other modes change
// nothing. count is added to, not set, so it needs a start value.
void KME_CopyGhostBlock(uint16_t* dst, const int16_t* src, uint16_t* ref, int32_t w, int32_t h, int32_t p,
                        int32_t mode, uint32_t* count) {
    if (!dst || !src) return;
    const CellMap from = cellMap(src, w, h, p), to = cellMap(dst, w, h, p);
    if (mode == 0) takeGhosts(from, to);
    if (mode != 1 || !ref) return;
    const int keptOut = takeTakeovers(from, to, cellMap(ref, w, h, p));
    if (count) *count += static_cast<uint32_t>(keptOut);
}
