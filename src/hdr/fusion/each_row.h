#pragma once

#include "imgproc/parallel/bands.h"

namespace tov {

/// Calls row(y) for every row, in bands.
template <class Row>
void forEachRow(QcvParallelPool* pool, int rows, const Row& row) {
    forBands(pool, rows, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) row(y);
    });
}

}  // namespace tov
