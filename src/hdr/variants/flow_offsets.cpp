// The blocks' offsets from a coarse field of motion: sampled at every block, then laid smoothly between the
// first and the last row.
#include <algorithm>
#include <cmath>

#include "base/numeric.h"
#include "hdr/motion/global_shift.h"
#include "hdr/motion/registration.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

int32_t nearest(double v) { return truncSat<int32_t>(v < 0 ? v - 0.5 : v + 0.5); }

/// Of a field with a sample every kFlowSpacing pixels, at a place in units of that.
double sampleAt(const float* field, int cols, int rows, double x, double y) {
    // x and y must not be negative, as only the upper end is limited below; offsetsFromFlow keeps
    // to this by starting half a block in.
    const double x0 = std::floor(x), y0 = std::floor(y), fx = x - x0, fy = y - y0;
    const auto at = [&](double i, double j) {
        // On or past the last sample, x0 + 1 has no neighbour, so the last column or row stands in
        // for it.
        const int col = std::min(static_cast<int>(i), cols - 1),
                  row = std::min(static_cast<int>(j), rows - 1);
        return static_cast<double>(field[int64_t{row} * cols + col]);
    };
    return (1 - fy) * ((1 - fx) * at(x0, y0) + fx * at(x0 + 1, y0)) +
           fy * ((1 - fx) * at(x0, y0 + 1) + fx * at(x0 + 1, y0 + 1));
}

struct Line {
    double start, slope;
    double at(int i) const { return start + slope * i; }
};

/// Least squares over a row.
Line fitLine(const int32_t* row, int count) {
    // Counting from the middle makes the slope independent of the mean. For 1, 2, 6 the mean is 3,
    // along is 5 and square is 2, so the slope is 2.5 and the start 0.5.
    const double middle = (count - 1) / 2.0;
    double mean = 0, along = 0, square = 0;
    for (int i = 0; i < count; ++i) mean += static_cast<double>(row[i]) / count;
    for (int i = 0; i < count; ++i) {
        along += (i - middle) * (row[i] - mean);
        square += (i - middle) * (i - middle);
    }
    // A single column has no spread, and its line is then flat at the mean.
    const double slope = square > 0 ? along / square : 0;
    return {mean - slope * middle, slope};
}

void smooth(Plane<int32_t> grid) {
    const int last = grid.height - 1;
    // Both lines are fitted before the grid is overwritten, since the loop replaces the first and
    // last rows too.
    const Line top = fitLine(grid.row(0), grid.width), bottom = fitLine(grid.row(last), grid.width);
    for (int y = 0; y <= last; ++y)
        for (int x = 0; x < grid.width; ++x)
            grid.at(x, y) = nearest((bottom.at(x) * y + top.at(x) * (last - y)) / last);
}

Status offsetsFromFlow(const ShotFrames& frames, const CoarseFlow& flow, HdrRole role, ShotShifts& shifts) {
    const auto [width, height] = frames.reducedSize();
    // Samples run from 0 to the first one at or past the edge. If the spacing were 8, a width of
    // 16 would have 3 samples and a width of 20 would have 4.
    const int cols = width / kFlowSpacing + (width % kFlowSpacing ? 2 : 1),
              rows = height / kFlowSpacing + (height % kFlowSpacing ? 2 : 1);
    const double scale = static_cast<double>(width) / frames.frameWidth;
    // This has to come first, as the grid's columns and rows are read from shifts right after it.
    setGridSize(frames.frameWidth, frames.frameHeight, shifts);
    const int gridCols = shifts.localGridCols, gridRows = shifts.localGridRows;
    std::array<Buf<int32_t>, 2> grids;
    for (size_t axis = 0; axis < 2; ++axis) {
        grids[axis] = Buf<int32_t>::alloc(int64_t{gridCols} * gridRows);
        // A field with too few samples, such as an empty one, ends here as well, before sampleAt
        // could read past it.
        if (!grids[axis] || flow[axis].size() < int64_t{cols} * rows) return Status::noMemory;
        const Plane<int32_t> grid = grids[axis].plane(gridCols, gridRows);
        const auto place = [=](int node) {
            // Node 1 is the centre of the first block, and node 0, a border, shares its place. The
            // scale leads from the full frame to the reduced one; dividing the sample by it leads
            // back.
            return scale * (std::max(node, 1) - 0.5) * kHdrWarpCell / kFlowSpacing;
        };
        for (int j = 0; j < gridRows; ++j)
            for (int i = 0; i < gridCols; ++i)
                grid.at(i, j) = nearest(sampleAt(flow[axis].data(), cols, rows, place(i), place(j)) / scale);
        smooth(grid);
    }
    // Both axes are finished before either is stored, so a failure never leaves a new grid for one
    // axis beside an old one for the other.
    shifts.localDxGrids[role] = std::move(grids[0]);
    shifts.localDyGrids[role] = std::move(grids[1]);
    return Status::ok;
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t CalculateDifferenceImage(PlatMemHandle, KmeExpContext* context, int32_t frameIndex,
                                 KmeProgressCallback progress, void* userData) {
    const HdrRole role = roleOf(context, frameIndex);
    if (role == kReference) return TOV_INVALID;
    const WorkMemory callers(context->memory);
    const Status s = offsetsFromFlow(context->frames, context->align.coarseFlow, role, context->shifts);
    if (s != Status::ok) return code(s);
    context->alignment.alignOffsets[role] = {};
    int32_t& done = context->outcome.progress = 20;
    return HostProgress{done, progress, userData}.report() ? TOV_OK : TOV_OVER_TIME;
}
