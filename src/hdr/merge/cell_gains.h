// Gains that are known for cells of 8 x 8 samples of a mosaic, for every sample.
//
// A cell's gain suits what most of it shows. Between cells it would draw bright and dark rims along hard
// edges, so each sample gets the gains of those cells nearby that are as bright as the sample's surroundings.
#pragma once

#include "base/buf.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

class CellGains {
  public:
    using Mosaic = Plane<const uint16_t>;
    /// Samples that a line has room for beyond the mosaic's width.
    static constexpr int kMargin = 64;

    /// Looks at the mosaic's cells, as many as there are gains. `black` is its level without light.
    Status create(QcvParallelPool* pool, Mosaic mosaic, Plane<const int16_t> gains, int black);

    /// Columns x0 to x1 - 1 of row `y`, which is even, and of the next one. Writes whole cells, and up to
    /// kMargin samples beyond x1.
    void fill(Mosaic mosaic, int y, int x0, int x1, int16_t* line) const;

  private:
    int rows_ = 0, pitch_ = 0, black_ = 0;
    /// By cell, with the outer columns repeated: one on the left, on the right as many as `fill` reads.
    Buf<float> levels_, gains_;
};

}  // namespace tov
