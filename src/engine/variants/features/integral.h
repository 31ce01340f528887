// Sums over boxes of an image in four reads.
#pragma once

#include "base/buf.h"
#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// Each cell holds the sum of the pixels up to its own, modulo 2^32. A border on all sides stands for black
/// pixels outside.
struct IntegralImage {
    Buf<uint32_t> cells;
    int width = 0, height = 0, border = 0;

    int stride() const { return width + 2 * border; }
    /// The part without the border.
    Plane<uint32_t> inner() const {
        return cells.plane(stride(), height + 2 * border).window(border, border, width, height);
    }
};

Status integralImageBanded(QcvParallelPool* pool, Plane<const uint8_t> image, int border,
                           IntegralImage& result);

/// Fills the border from the inner part.
void padIntegralImage(IntegralImage& image);

}  // namespace tov
