// How reduced mosaics are fused: in 10 bits, and without grids that lead to the result.
#pragma once

#include "hdr/shot/context.h"
#include "hdr/shot/level_curves.h"

namespace tov {

/// The three weights of the fusion, in the order of its exposures.
struct Premasks {
    Plane<uint8_t> bright, dark, mid;

    Premasks(const ShotPremasks& masks, ReducedSize size)
        : bright(size.plane(masks.premaskBright)),
          dark(size.plane(masks.premaskDark)),
          mid(size.plane(masks.premaskMid)) {}
    ReducedSize size() const { return {mid.width, mid.height}; }
};

/// Levels of 10 bits in two planes.
struct TenBits {
    Plane<uint8_t> high, low;

    int get(int x, int y) const { return high.row(y)[x] << 8 | low.row(y)[x]; }
    void set(int x, int y, int v) const {
        high.row(y)[x] = static_cast<uint8_t>(v >> 8);
        low.row(y)[x] = static_cast<uint8_t>(v);
    }
};

/// What becomes of places where frames disagree.
struct BayerGhosts {
    Plane<const uint8_t> ofReference, ofBrightest;  ///< cells where it alone counts; null: not searched for
    const std::array<uint8_t, 256>& brightMatch;    ///< levels of the brightest frame to the reference's
};

Status fuseBayer(QcvParallelPool* pool, const KmeExpSettings& host, const ShotByRole& shot, const Premasks& m,
                 const BayerGhosts& ghosts, const TenBits& fused);

/// Brings the fused levels back to the ends of the reference's. `levels` are those of 8 bits.
void stretchBayer(QcvParallelPool* pool, CurveLevels levels, const TenBits& luma);

}  // namespace tov
