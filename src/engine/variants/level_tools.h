// Work on level and weight maps beside the level-map stages, for renderings put together by hosts.
#pragma once

#include "engine/refocus/blur_levels.h"
#include "mat/image_mat.h"

namespace tov {

/// How a picture is put together from its sharp and its blurred form. Up to `low` pixels are sharp, from
/// `high` on blurred.
struct SharpBlend {
    int low, high;

    /// For that many kernels and a shift of the upper end.
    SharpBlend(int kernels, float shift);
};

/// `blurred` takes over from `sharp` what the levels say, block by block of 2 x 2 pixels; `levels` has half
/// the planes' size.
void blendSharpBlurredMT(QcvParallelPool* pool, const SharpBlend& blend, Plane<const uint8_t> levels,
                         Plane<const uint8_t> sharp, Plane<uint8_t> blurred);
/// The same, and the colour of every sharp block.
void blendSharpBlurredChromaMT(QcvParallelPool* pool, const SharpBlend& blend, Plane<const uint8_t> levels,
                               Plane<const uint8_t> sharp, Plane<const ChromaPair> sharpChroma,
                               Plane<uint8_t> blurred, Plane<ChromaPair> blurredChroma);

/// Marks gaps narrower than 7 pixels through which sharp levels show between blurred ones, and two pixels
/// around: `out`, of any size, is 0 there and takes `values` of its size elsewhere.
Status levelGapMask(QcvParallelPool* pool, Plane<const uint8_t> levels, const LevelRange& range,
                    Plane<const uint8_t> values, Plane<uint8_t> out);

/// Lays the edges of a weight map onto those of a picture, inside a rectangle of the picture. There the
/// weights only grow. Invalid: a rectangle that isn't inside.
Status refineWeightInRect(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> chroma,
                          const __tag_rect& rect, Plane<uint8_t> weights);

/// The row above which half of a mask's set pixels lie, as nearly as rows allow; of equals the one nearest to
/// the middle.
int balancedSplitRow(Plane<const uint8_t> mask);

}  // namespace tov
