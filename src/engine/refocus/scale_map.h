// Brings a map from the depth map's size to the working size, or the other way.
#pragma once

#include "mat/resize.h"
#include "mat/scale.h"

namespace tov {

struct ScaledMap {
    Plane<const uint8_t> src;
    Plane<uint8_t> dst;
};

/// Interpolates between pixel centres. Doubling, the usual case, takes a faster way. Fails without memory
/// only.
inline Status scaleMap(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    if (dst.width != 2 * src.width || dst.height != 2 * src.height) return resizeBilinear(pool, src, dst);
    upscale2xBilinear(pool, src, dst);
    return Status::ok;
}

inline Status resizeImageTriple(QcvParallelPool* pool, const ScaledMap& a, const ScaledMap& b,
                                const ScaledMap& c) {
    for (const ScaledMap* map : {&a, &b, &c}) TOV_TRY(scaleMap(pool, map->src, map->dst));
    return Status::ok;
}

}  // namespace tov
