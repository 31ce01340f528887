// Resamples frames through maps that say, for every output pixel, where in the frame to look.
//
// Positions outside the frame read it mirrored about its edges, so that no padded copy is needed; a map with
// spans knows where the frame ends, and reads black there. Positions that aren't numbers read the first
// pixel. Output pixels outside the map's spans are 0.
#pragma once

#include "base/plane.h"
#include "engine/context/context.h"
#include "engine/postproc/disparity.h"

namespace tov {

struct FrameMap {
    Plane<const float> x, y;
    const RowSpan* spans = nullptr;  ///< the part of each row that has a meaning; null: all of it

    Range columns(int row) const { return Region{x.width, x.height, spans}.span(row); }
};
inline FrameMap frameMap(const Buf<float>& x, const Buf<float>& y, MatSize s,
                         const RowSpan* spans = nullptr) {
    return {x.plane(s.width, s.height), y.plane(s.width, s.height), spans};
}

enum class LumaSampling {
    mean,      ///< of the 2 x 2 pixels at the position
    bilinear,  ///< between them
};

template <LumaSampling how>
void remapLuma(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, const FrameMap& map);

inline constexpr auto& remapLumaMT = remapLuma<LumaSampling::mean>;
inline constexpr auto& remapLumaSpansMT = remapLuma<LumaSampling::mean>;
inline constexpr auto& remapBilinearLumaMT = remapLuma<LumaSampling::bilinear>;
inline constexpr auto& remapBilinearLumaSpansMT = remapLuma<LumaSampling::bilinear>;

/// One pair for every output pixel, the mean of the 2 x 2 pairs at the luma position, from half-size chroma.
void remapChromaFullSpansMT(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst,
                            const FrameMap& map);

/// How many pixels the map's outermost values lie outside a frame.
int mapValueRange(const FrameMap& map, int width, int height);
inline constexpr auto& mapValueRangeSpans = mapValueRange;
inline constexpr auto& mapValueRangeEdges = mapValueRange;
inline constexpr auto& mapValueRangeEdgesSpans = mapValueRange;

/// Whether a map belongs to this frame at all: outOfRange when it reaches further out than half its longer
/// side.
Status checkReach(const FrameMap& map, int width, int height);

}  // namespace tov
