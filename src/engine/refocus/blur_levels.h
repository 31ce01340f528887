// The steps from a depth map to blur levels, and from blur levels to gather weights. The level-map stages
// chain them. All maps of a call have one size unless stated.
#pragma once

#include <array>

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/parallel.h"

namespace tov {

/// The blur level, at least 1, of a pixel that lies i depth values from the focus.
using BokehCurve = std::array<uint8_t, 256>;

/// curve[i] = size (i / size)^exponent, rounded, for i < size; the last value from there on.
BokehCurve bokehCurve(int size, float exponent);

struct BlurRadiusParams {
    int focus;
    int falloff;    ///< depth behind the focus over which the focus weight falls; it is 0 from 0.6 of it on
    int nearScale;  ///< thirty-seconds by which distances before the focus count
    int nearGain;   ///< sixteenths of the levels before the focus
    int nearCap;    ///< their largest level
};

/// For every pixel the level, the focus weight (127 at and before the focus, falling to 0 behind it) and the
/// sharpness, 127 minus the level of the curve, 1 to 126.
void blurRadiusMapMT(QcvParallelPool* pool, Plane<const uint8_t> depth, const BokehCurve& curve,
                     const BlurRadiusParams& params, Plane<uint8_t> levels, Plane<uint8_t> focusWeights,
                     Plane<uint8_t> sharpness);

/// Widens sharp areas by a pixel, except where that would close a narrow gap between them.
void blurMapPostStep(QcvParallelPool* pool, Plane<const uint8_t> sharpness, Plane<uint8_t> cleaned,
                     Plane<uint8_t> scratch);

/// The blur levels of one picture.
struct LevelRange {
    int min;  ///< up to this level pixels are sharp
    int max;
    int count;  ///< kernels between them
};

struct TransitionParams {
    LevelRange levels;
    int focus;
    int sharpDepth;  ///< distance from the focus at which levels.min is reached
    int shineMode;
    bool bigBokeh;  ///< smooth much wider
};

/// Smooths levels and sharpness along the outlines of near, strongly blurred things and inside blurred areas,
/// where steps between kernels would show. `sharpness` is the output of blurMapPostStep.
Status smoothLevelTransitions(QcvParallelPool* pool, Plane<const uint8_t> depth,
                              Plane<const uint8_t> rawLevels, Plane<const uint8_t> sharpness,
                              const BokehCurve& curve, const TransitionParams& params, Plane<uint8_t> levels,
                              Plane<uint8_t> smoothSharpness);
inline constexpr auto& smoothLevelTransitionsBig = smoothLevelTransitions;  ///< with bigBokeh

/// Lifts the sharpness to that of the sharpest pixels where `inFocus`, the weight of a face or subject, is
/// set.
void logToneCurve(QcvParallelPool* pool, Plane<uint8_t> sharpness, Plane<const uint8_t> inFocus);

/// What refineLevelMapOutputSize goes by: the depth edges and the picture at output size, the levels and the
/// weights of faces at the depth map's.
struct LevelRefineInput {
    Plane<const uint8_t> edges;
    Plane<const uint8_t> luma;
    Plane<const uint8_t> chroma;  ///< interleaved, as many pairs as luma pixels in each row
    Plane<const uint8_t> depthLevels;
    Plane<const uint8_t> inFocus;
};

/// Moves level edges to where the picture has its edges. `edgeMask` receives the pixels that were looked at:
/// those near depth edges that are neither in a face nor deep in a blurred area.
Status refineLevelMapOutputSize(QcvParallelPool* pool, const LevelRefineInput& input, LevelRange range,
                                Plane<const uint8_t> levels, Plane<uint8_t> refined, Plane<uint8_t> edgeMask);

/// What a pixel's weight in the blur comes from. Blurred pixels weigh more, so that sharp ones don't bleed
/// into their surroundings: w = 127 - sharpness. Shine spots well behind the focus gain up to 90 times that,
/// the more the brighter and the farther they are. What comes out of the functions below may take the place
/// of any of these.
struct GatherInput {
    Plane<const uint8_t> focusWeights;
    Plane<const uint8_t> brightness;
    Plane<const uint8_t> sharpness;
};

/// weights = min(w gain, cap), highlights = 255 where that exceeds 255. The cap keeps sums of weight times
/// pixel over a kernel of `area` pixels below 2^31.
void gatherWeightMapMT(QcvParallelPool* pool, const GatherInput& in, Plane<int16_t> weights,
                       Plane<uint8_t> highlights, int area);

/// For methods that paint highlights separately: where w gain exceeds 255, the gain goes to `gains`, and the
/// weight is lowered to 128 / gain. Elsewhere the gain is 1. The weights have the same cap.
void gatherWeightGainMapMT(QcvParallelPool* pool, const GatherInput& in, Plane<int16_t> weights,
                           Plane<uint8_t> gains, int area);

/// The same outside `keep`; inside, as gatherWeightMapMT.
void gatherWeightCappedMapMT(QcvParallelPool* pool, const GatherInput& in, Plane<const uint8_t> keep,
                             Plane<int16_t> weights, Plane<uint8_t> gains, Plane<uint8_t> highlights,
                             int area);

}  // namespace tov
