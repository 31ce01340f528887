/*
 * Expands single rows of coarse grids into full lines, blending between nodes across and between
 * two grid rows down by a phase. The exported functions differ in cell size, in element type and
 * in what they do about the row below; nearly all lead through fusionLine or blockLine into
 * gridLine. A notes object goes along and is told which stretches are zero, so that callers can
 * skip them: NoRuns where nobody asks, AnyWeight for a single flag, Runs for a list of positions.
 * Runs has to be opened before the line is made and closed after it, and its results are read
 * last.
 */
#include "hdr/merge/grid_line.h"

#include <bit>

#include "hdr/variants/upsample.h"
#include "tovalin/toolkit/hdr_merge_kernels.h"

using namespace tov;

namespace {

// Cells are 8 pixels wide for the fusion grids and 32 for the block grids.
constexpr int kFusionShift = 3, kBlockShift = 5;

template <class T>
T* fusionLine(T* line, int x0, int x1, int row, const T* grid, int stride, int below, int phase, int offset) {
    // The row below is passed in rather than taken as row + 1, which lets each caller decide what
    // happens at the bottom of the grid.
    const auto nodes = [&](int r) { return BorderedNodes<T>{grid + int64_t{r} * stride}; };
    NoRuns none;
    gridLine(line, x0, x1, NodeRows<BorderedNodes<T>>{nodes(row), nodes(below), phase}, kFusionShift, 4, none,
             offset);
    return line;
}

template <int every = 1, class Notes>
uint16_t* blockLine(uint16_t* line, int x0, int x1, int row, const int16_t* grid, int stride, int phase,
                    Notes& notes) {
    // The row after this one is used without a check, so row + 1 must exist in the grid.
    const int16_t* const upper = grid + int64_t{row} * stride;
    gridLine<every>(line, x0, x1, NodeRows<BorderedNodes<int16_t>>{{upper}, {upper + stride}, phase},
                    kBlockShift, 16, notes);
    return line;
}

// Ignores where a segment starts and remembers only whether one was not zero.
struct AnyWeight {
    bool found = false;
    void segment(int, bool zero) { found |= !zero; }
};

}  // namespace

int16_t* KME_BlendingImage_Line_calc_block_Int16(int16_t* line, int32_t x0, int32_t x1, int32_t row,
                                                 const int16_t* grid, int32_t stride, int32_t rows,
                                                 int32_t phase) {
    // The last row has none below it and serves as its own: with 5 rows, row 4 is paired with row
    // 4.
    return fusionLine(line, x0, x1, row, grid, stride, row < rows - 1 ? row + 1 : row, phase, 0);
}
int32_t* KME_BlendingImage_Line_calc_block_Int32(int32_t* line, int32_t x0, int32_t x1, int32_t row,
                                                 const int32_t* grid, int32_t stride, int32_t rows,
                                                 int32_t phase) {
    return fusionLine(line, x0, x1, row, grid, stride, row < rows - 1 ? row + 1 : row, phase, 0);
}
int16_t* KME_BlendingImage_Line_calc_block_Int16_offset(int16_t* line, int32_t x0, int32_t x1, int32_t row,
                                                        const int16_t* grid, int32_t stride, int32_t,
                                                        int32_t phase, int32_t offset) {
    // Here the row below is always row + 1, and the number of rows is ignored; the caller must
    // provide that row even at the bottom.
    return fusionLine(line, x0, x1, row, grid, stride, row + 1, phase, offset);
}
int32_t* KME_BlendingImage_Line_calc_block_Int32_offset(int32_t* line, int32_t x0, int32_t x1, int32_t row,
                                                        const int32_t* grid, int32_t stride, int32_t,
                                                        int32_t phase, int32_t offset) {
    return fusionLine(line, x0, x1, row, grid, stride, row + 1, phase, offset);
}

uint16_t* KME_BlendingImageYUYVOptInterleave_Line_calc_ydata(uint16_t* line, int32_t x0, int32_t x1,
                                                             int32_t row, const int16_t* grid, int32_t stride,
                                                             int32_t phase) {
    NoRuns none;
    return blockLine(line, x0, x1, row, grid, stride, phase, none);
}
uint16_t* KME_BlendingImageYUYVOptInterleave_Line_calc_combineblock(uint16_t* line, int32_t x0, int32_t x1,
                                                                    int32_t row, const int16_t* grid,
                                                                    int32_t stride, int32_t phase) {
    return KME_BlendingImageYUYVOptInterleave_Line_calc_ydata(line, x0, x1, row, grid, stride, phase);
}
uint16_t* KME_BlendingImageInterleave_Line_calc_check_combineblock(uint16_t* line, int32_t x0, int32_t x1,
                                                                   int32_t row, const int16_t* grid,
                                                                   int32_t stride, int32_t phase,
                                                                   uint32_t* allZero, uint32_t* positions,
                                                                   int32_t* count) {
    // allZero and count are taken after close, once the end of the line is known.
    Runs runs{positions};
    runs.open(x0);
    blockLine(line, x0, x1, row, grid, stride, phase, runs);
    runs.close(x1);
    *allZero = runs.allZero;
    *count = runs.count;
    return line;
}
void KME_BlendingImageYUYVOptInterleave_Line_calc_check_combineblock(uint16_t* line, int32_t x0, int32_t x1,
                                                                     int32_t row, const int16_t* grid,
                                                                     int32_t stride, int32_t phase,
                                                                     uint32_t* allZero) {
    // Only one answer is wanted here, so no list of positions is needed.
    AnyWeight any;
    blockLine<4>(line, x0, x1, row, grid, stride, phase, any);
    *allZero = !any.found;
}

void UpscaleCalLine16s_Special(int16_t* line, int32_t x0, int32_t x1, int32_t row, int32_t phase,
                               const int16_t* map, int32_t width, int32_t height, int32_t pitch,
                               int32_t shift, uint32_t* allZero, uint32_t* positions, int32_t* count) {
    // The pitch counts 16 bit values, while the plane takes bytes, hence the factor of 2.
    const UpsampledRow<int16_t> values({map, width, height, ptrdiff_t{pitch} * 2}, row, phase,
                                       static_cast<uint32_t>(shift));
    // Written before the check for zeros, which reads the finished line when shift is 0.
    values.write(line, x0, x1);
    Runs runs{positions};
    runs.open(x0);
    // Without upscaling there are no cells between nodes, so the whole stretch is one segment,
    // judged by its values.
    if (shift == 0) {
        runs.segment(x0, std::all_of(line + x0, line + x1, [](int v) { return v == 0; }));
    } else {
        // Looks at a node after the vertical blend: with shift 3 and phase 4, 3 above and -3 below
        // give 12 - 12 = 0 and count as zero.
        const auto isZero = [&](int node) {
            return ((1 << shift) - phase) * values.upper[node] + phase * values.lower[node] == 0;
        };
        // Each segment also looks at the node to its right, so the last one starts before the last
        // node. Pixels after that node belong to the segment still open.
        const int end = std::min(x1, (width - 1) << shift);
        // The first segment may start inside a cell, the others start on a node: from 5 with shift
        // 3 the starts are 5, 8, 16. A segment is zero only if the nodes at both its ends are.
        for (int x = x0; x < end; x = ((x >> shift) + 1) << shift)
            runs.segment(x, isZero(x >> shift) && isZero((x >> shift) + 1));
    }
    runs.close(x1);
    *allZero = runs.allZero;
    *count = runs.count;
}

uint32_t KME_ShiftBitSize(int32_t n) {
    // The smallest shift whose power of two reaches n: 5 and 8 both give 3, 9 gives 4. Taking 1
    // off first keeps exact powers from going one too high.
    return n < 2 ? 0 : static_cast<uint32_t>(std::bit_width(static_cast<uint32_t>(n - 1)));
}
