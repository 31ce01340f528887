#include "hdr/align/perspective.h"

#include "base/numeric.h"

namespace tov {

Status KME_Perspective_Grid(const Perspective& model, int width, int height, HdrWarpGrid& grid) {
    const int cols = (width + kHdrWarpCell - 1) / kHdrWarpCell + 2;
    const int rows = (height + kHdrWarpCell - 1) / kHdrWarpCell + 2;
    if (!matTryCreate(grid.x, rows, cols, kS32) || !matTryCreate(grid.y, rows, cols, kS32)) {
        return Status::noMemory;
    }
    const auto whole = [](double x) { return truncSat<int32_t>(x < 0 ? x - 0.5 : x + 0.5); };
    for (int j = 0; j < rows; ++j) {
        const int y = j * kHdrWarpCell - kHdrWarpCell / 2;
        for (int i = 0; i < cols; ++i) {
            const int x = i * kHdrWarpCell - kHdrWarpCell / 2;
            const Perspective::Place at = model(x, y);
            grid.x.row<int32_t>(j)[i] = whole(x - at.x);
            grid.y.row<int32_t>(j)[i] = whole(y - at.y);
        }
    }
    return Status::ok;
}

}  // namespace tov
