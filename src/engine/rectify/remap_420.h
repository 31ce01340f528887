// Remaps that give chroma of half the size, for callers that pass the rectified frame on as a 4:2:0 image.
#pragma once

#include "base/status.h"
#include "engine/rectify/remap.h"

namespace tov {

/// One pair for every 2 x 2 pixels of the map, found at the upper left one or, at the edge of the map's
/// spans, at the nearest that has a meaning. `dst` has half the map's size, rounded down.
Status remapChroma420SpansMT(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst,
                             const MapPair& map);

/// Luma as the mean of 2 x 2 pixels, and between them, each with its chroma.
Status remapPair420MT(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<uint8_t> lumaOut,
                      Plane<const ChromaPair> chroma, Plane<ChromaPair> chromaOut, const MapPair& map);
Status remapBilinear420MT(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<uint8_t> lumaOut,
                          Plane<const ChromaPair> chroma, Plane<ChromaPair> chromaOut, const MapPair& map);

}  // namespace tov
