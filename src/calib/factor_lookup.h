// How far a lens moves a point from the centre, as a table over its squared radius. The library's own maps
// work the factor out at every pixel; this serves hosts that build maps step by step.
#pragma once

#include "calib/maps.h"

namespace tov {

/// Entry k belongs to the radius sqrt(1024 k) pixels.
struct FactorLookup {
    const float* factors = nullptr;
    int count = 0;

    /// Of a table that ends with a 0.
    explicit FactorLookup(const float* table);

    float operator()(float r2) const;
};

/// The factor at `radius` times the distance from the principal point to the image's corner. The curve's last
/// piece goes on for two more tenths; further out nothing is distorted.
float factorAt(const float curve[11], float radius);

/// The map through a lookup.
void mapByLookup(QcvParallelPool* pool, const MapView& view, const FactorLookup& lookup,
                 const MapPlanes& map);
/// The polynomial with its tangential part, then the lookup at the radius that the polynomial gives.
void mapByBoth(QcvParallelPool* pool, const MapView& view, const FactorLookup& lookup, const MapPlanes& map);

}  // namespace tov
