/*
 * Edits grids of cell weights whose negative values are marks: places blocks in them, fills
 * borders, removes stray marks, fills empty cells and spreads low values. The exported functions
 * wrap the caller's arrays as CellMaps without copying and pass them to the functions in the
 * namespace. Unsigned arrays are read as signed here, so that 65535 is the mark -1.
 */
#include "hdr/light/cell_maps.h"

#include <algorithm>

#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kCell = 32, kFull = 256;

// Rounds up, and a negative count gives none: 33 pixels touch 2 cells, -5 touch 0.
int cellsOf(int pixels) { return (std::max(pixels, 0) + kCell - 1) / kCell; }

/// The first and the last covered cell along one side.
struct Covered {
    // With 20 cells, a shift of 40 pixels covers cells 4 to 17 and one of -40 covers 2 to 15,
    // unless `most` ends it sooner.
    Covered(int shift, int side, int most)
        : first(std::min(cellsOf(shift) + 2, side - 1)), last(std::min(side - cellsOf(-shift) - 3, most)) {}
    int first, last;
};

/// Beyond the border a cell is its own neighbour.
struct Neighbours {
    Neighbours(CellMap m, int x, int y)
        : left(m.at(std::max(x - 1, 0), y)),
          up(m.at(x, std::max(y - 1, 0))),
          right(m.at(std::min(x + 1, m.width - 1), y)),
          down(m.at(x, std::min(y + 1, m.height - 1))) {}
    int most() const { return std::max({left, up, right, down}); }
    int sum() const { return left + up + right + down; }
    int marks() const { return (left < 0) + (up < 0) + (right < 0) + (down < 0); }
    int left, up, right, down;
};

template <class T>
void selectFrame(T* a, T* b, T* c, int width, int height, int which) {
    if (!a) return;
    const int64_t count = std::max(int64_t{width} * height, int64_t{0});
    T* const planes[] = {a, b, c};
    // Anything but 0 and 1 chooses the third plane.
    const int chosen = which == 0 || which == 1 ? which : 2;
    for (int k = 0; k < 3; ++k) std::fill_n(planes[k], count, static_cast<T>(k == chosen ? 255 : 0));
}

}  // namespace

void placeBlock(const uint16_t* block, int cellsX, int cellsY, int blockX, int blockY, CellMap map) {
    // The 1 skips the border. In a map 20 wide, block 2 of 8 cells starts at 17, so 3 cells of
    // each row are copied.
    const int left = blockX * cellsX + 1, top = blockY * cellsY + 1;
    const int width = std::clamp(map.width - left, 0, std::max(cellsX, 0));
    for (int y = 0; y < cellsY && top + y < map.height; ++y)
        std::copy_n(block + y * cellsX, width, map.row(top + y) + left);
}

void fillUncovered(CellMap map, HdrShift by, int cols, int rows) {
    const Covered x(by.dx, map.width, cols), y(by.dy, map.height, rows);
    // When no cell is covered there is nothing to repeat, and the map stays as it is.
    if (y.first > y.last || x.first > x.last) return;
    for (int r = y.first; r <= y.last; ++r) {
        int16_t* const row = map.row(r);
        std::fill_n(row, x.first, row[x.first]);
        std::fill(row + x.last + 1, row + map.width, row[x.last]);
    }
    // Whole rows are copied after the sides have been filled, which gives the corners their values
    // too.
    for (int r = 0; r < y.first; ++r) std::copy_n(map.row(y.first), map.width, map.row(r));
    for (int r = y.last + 1; r < map.height; ++r) std::copy_n(map.row(y.last), map.width, map.row(r));
}

// The two maps must be different ones, or cells already changed would count as neighbours.
void dropLonelyMarks(CellMap from, CellMap to) {
    for (int y = 0; y < from.height; ++y)
        for (int x = 0; x < from.width; ++x) {
            const int16_t v = from.at(x, y);
            to.at(x, y) = v;
            if (v == 0 || x < 1 || y < 1 || x >= from.width - 1 || y >= from.height - 1) continue;
            const Neighbours n(from, x, y);
            // The largest neighbour replaces the cell. For a mark that is a weight if there is
            // one; between marks -1, -2, -1 and -3 a weight becomes -1.
            if (v < 0 ? n.marks() <= 1 : n.marks() == 4) to.at(x, y) = static_cast<int16_t>(n.most());
        }
}

void giveEachCellWeight(CellMap reference, CellMap darkest, CellMap brightest) {
    // At least 1, so that a cell among empty ones still gets some weight.
    const auto most = [](const Neighbours& n) { return static_cast<int16_t>(std::max(n.most(), 1)); };
    for (int y = 0; y < reference.height; ++y)
        for (int x = 0; x < reference.width; ++x) {
            int16_t &r = reference.at(x, y), &d = darkest.at(x, y);
            // Marks are cleared as the scan goes, so the neighbours to the right and below may
            // still hold theirs.
            d = std::max<int16_t>(d, 0);
            const Neighbours dark(darkest, x, y);
            if (!brightest) {
                if (r != 0 || d != 0) continue;
                r = most(Neighbours(reference, x, y));
                d = most(dark);
                continue;
            }
            int16_t& b = brightest.at(x, y);
            b = std::max<int16_t>(b, 0);
            r = std::max<int16_t>(r, 0);
            if (r == 0 && d == 0 && b == 0) {
                const Neighbours bright(brightest, x, y);
                const bool fromBright = dark.sum() < bright.sum();
                (fromBright ? b : d) = most(fromBright ? bright : dark);
                r = kFull;
            }
            const bool wellInside = x >= 5 && y >= 5 && x < reference.width - 4 && y < reference.height - 4;
            // The reference is set to the rest, not raised by it: with 100 and 50 in the others it
            // becomes 106, even if it was 200.
            if (wellInside && d + b < kFull) r = static_cast<int16_t>(kFull - (d + b));
        }
    // The lowest cells hold less than a whole one of the picture.
    for (CellMap map : {reference, darkest, brightest})
        for (int y = map.height - 4; map && map.height >= 5 && y < map.height; ++y)
            std::copy_n(map.row(map.height - 5), map.width, map.row(y));
}

// At radius 1 and `most` 100, a cell of 200 beside one of 50 becomes 50; if the lowest is 150 it
// stays 200. The window is cut at the borders, and `to` must not be `from`.
void spreadLow(CellMap from, CellMap to, int radius, int most) {
    for (int y = 0; y < from.height; ++y)
        for (int x = 0; x < from.width; ++x) {
            const int x1 = std::min(x + radius, from.width - 1), y1 = std::min(y + radius, from.height - 1);
            int16_t low = from.at(x, y);
            for (int j = std::max(y - radius, 0); j <= y1; ++j)
                for (int i = std::max(x - radius, 0); i <= x1; ++i) low = std::min(low, from.at(i, j));
            to.at(x, y) = low <= most ? low : from.at(x, y);
        }
}

}  // namespace tov

using namespace tov;

int32_t KME_SetCombineBlock(uint16_t* plane, int32_t w, int32_t h, const uint16_t* blockMap, int32_t sx,
                            int32_t sy, int32_t bx, int32_t by) {
    placeBlock(blockMap, sx, sy, bx, by, cellMap(plane, w, h, w));
    return TOV_OK;
}

int32_t KME_FillEdgeCombineBlock(uint16_t* plane, int32_t w, int32_t h, int32_t blockMapCols,
                                 int32_t blockMapRows, int32_t sx, int32_t sy, int32_t dx, int32_t dy) {
    // The block map has a border of one block on each side, which holds no cells of the picture;
    // hence the - 2.
    fillUncovered(cellMap(plane, w, h, w), {dx, dy}, (blockMapCols - 2) * sx, (blockMapRows - 2) * sy);
    return TOV_OK;
}

int32_t KME_RemoveIsolateBlock_Old(const int16_t* in, int16_t* out, int32_t w, int32_t h) {
    dropLonelyMarks(cellMap(in, w, h, w), cellMap(out, w, h, w));
    return TOV_OK;
}

int32_t KME_CheckZeroBlock(uint16_t* p0, int16_t* p1, int16_t* p2, int32_t w, int32_t h) {
    giveEachCellWeight(cellMap(p0, w, h, w), cellMap(p1, w, h, w), p2 ? cellMap(p2, w, h, w) : CellMap{});
    return TOV_OK;
}

int32_t KME_SetBlockValue(uint16_t* a, uint16_t* b, uint16_t* c, int32_t width, int32_t height,
                          int32_t which) {
    selectFrame(a, b, c, width, height, which);
    return TOV_OK;
}
int32_t KME_SetBlockValue_MByte(uint8_t* a, uint8_t* b, uint8_t* c, int32_t width, int32_t height,
                                int32_t which) {
    selectFrame(a, b, c, width, height, which);
    return TOV_OK;
}

void KME_MorphErosion(const uint16_t* in, uint16_t* out, int32_t w, int32_t h, int32_t p, int32_t radius,
                      int32_t threshold) {
    spreadLow(cellMap(in, w, h, p), cellMap(out, w, h, p), radius, threshold);
}
