/*
 * Samples a perspective motion as displacements: a position minus the place where the model puts
 * it. Both grid functions share sampleModel, which rounds to whole pixels; the function for points
 * subtracts the model's place from given values and keeps fractions.
 */
#include "hdr/align/perspective.h"

#include "base/numeric.h"
#include "tovalin/toolkit/hdr_alignment.h"

namespace tov {
namespace {

/// Rows of nodes without gaps.
void sampleModel(const Perspective& model, int k, MatSize nodes, int32_t* gridX, int32_t* gridY) {
    const auto whole = [](double x) { return truncSat<int32_t>(x < 0 ? x - 0.5 : x + 0.5); };
    // In 64 bits, as with k = 30 node 2 already stands 2^31 from node 0.
    const int64_t cell = int64_t{1} << k;
    for (int j = 0; j < nodes.height; ++j) {
        const double y = static_cast<double>(j * cell - cell / 2);
        for (int i = 0; i < nodes.width; ++i) {
            const double x = static_cast<double>(i * cell - cell / 2);
            // Not project(), since a node may lie on the horizon, where the denominator is 0.
            const Perspective::Place at = model(x, y);
            *gridX++ = whole(x - at.x);
            *gridY++ = whole(y - at.y);
        }
    }
}

}  // namespace

Status KME_Perspective_Grid(const Perspective& model, int width, int height, HdrWarpGrid& grid) {
    // Gives the last pixel a node on either side: with cells of 16, a width of 48 needs 3 + 2
    // nodes, from -8 to 56.
    const int cols = (width + kHdrWarpCell - 1) / kHdrWarpCell + 2;
    const int rows = (height + kHdrWarpCell - 1) / kHdrWarpCell + 2;
    if (!matTryCreate(grid.x, rows, cols, kS32) || !matTryCreate(grid.y, rows, cols, kS32)) {
        return Status::noMemory;
    }
    sampleModel(model, kHdrWarpCellBits, {cols, rows}, grid.x.row<int32_t>(0), grid.y.row<int32_t>(0));
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t KME_Perspective_Grid(const double* linear, const double* translation, const double* projective,
                             int32_t* gridX, int32_t* gridY, int32_t k, int32_t columns, int32_t rows) {
    // Leaves both arrays untouched for other cell sizes; with k = 0 half a cell would be cut to 0.
    if (k < 1 || k > 30) return TOV_OK;
    sampleModel(Perspective::from(linear, translation, projective), k, {columns, rows}, gridX, gridY);
    return TOV_OK;
}

// u and v are read as well as written, so they must be filled before the call.
int32_t KME_PointOffset_Perspective(const float* x, const float* y, float* u, float* v, int32_t count,
                                    const double* linear, const double* translation,
                                    const double* projective) {
    const Perspective model = Perspective::from(linear, translation, projective);
    for (int32_t i = 0; i < count; ++i) {
        const Perspective::Place at = model(x[i], y[i]);
        u[i] = static_cast<float>(u[i] - at.x);
        v[i] = static_cast<float>(v[i] - at.y);
    }
    return 1;
}
