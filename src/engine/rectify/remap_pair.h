// Luma and chroma of a frame together, with chroma of full size or, for callers that pass the rectified frame
// on as a 4:2:0 image, of half the size.
#pragma once

#include "base/status.h"
#include "engine/rectify/remap.h"

namespace tov {

/// One pair for every 2 x 2 pixels of the map, found at the upper left one or, at the edge of the map's
/// spans, at the nearest that has a meaning. `dst` has half the map's size, rounded down.
Status remapChroma420SpansMT(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst,
                             const FrameMap& map);

/// `chromaOut` has the map's size or half of it, and says so which chroma is wanted.
template <LumaSampling how>
Status remapPair(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<uint8_t> lumaOut,
                 Plane<const ChromaPair> chroma, Plane<ChromaPair> chromaOut, const FrameMap& map) {
    remapLuma<how>(pool, luma, lumaOut, map);
    if (chromaOut.width != map.x.width || chromaOut.height != map.x.height)
        return remapChroma420SpansMT(pool, chroma, chromaOut, map);
    remapChromaFullSpansMT(pool, chroma, chromaOut, map);
    return Status::ok;
}

inline constexpr auto& remapPairFullChromaMT = remapPair<LumaSampling::mean>;
inline constexpr auto& remapPair420MT = remapPair<LumaSampling::mean>;
inline constexpr auto& remapBilinearFullChromaMT = remapPair<LumaSampling::bilinear>;
inline constexpr auto& remapBilinearFullChromaSpansMT = remapPair<LumaSampling::bilinear>;
inline constexpr auto& remapBilinear420MT = remapPair<LumaSampling::bilinear>;

}  // namespace tov
