// The space in which the bilateral solver works. Pixels that are close to each other and similar in luma and
// chroma share a vertex: the picture is cut into square cells, and each cell has one vertex for every level
// of luma and both chroma channels that occurs in it. Vertices are linked to those one level away in one
// channel, and to those of the same levels in the four cells around.
#pragma once

#include <cstdint>

#include "base/buf.h"
#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// How far a vertex reaches: pixels across (2 or more; an odd number counts as the even one below), and
/// levels of luma and of each chroma channel.
struct GridSigmas {
    int spatial = 24;
    int luma = 6;
    int chroma = 4;
};

struct BilateralGrid {
    /// The neighbours of a vertex; `vertexCount` stands for none. Two in each channel, then one in each cell
    /// around.
    struct Links {
        int32_t to[10];
    };

    int32_t width = 0;
    int32_t height = 0;
    int32_t cellSize = 0;
    int32_t vertexCount = 0;
    Buf<int32_t> vertexOfPixel;  ///< row by row
    Buf<Links> links;

    /// Pixels of different rows of cells never share a vertex.
    int cellRows() const { return (height + cellSize - 1) / cellSize; }
};

/// Whether `chroma` has the size of `luma`, or half of it, rounded up or down.
bool fitsLuma(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma);

/// Invalid: chroma that doesn't fit.
Status buildBilateralGrid(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> chroma,
                          const GridSigmas& sigmas, BilateralGrid& grid);

}  // namespace tov
