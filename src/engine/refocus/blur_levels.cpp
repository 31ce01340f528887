/*
 * Turns depth into the maps that steer the blur: how strongly each pixel is blurred, how sharp it
 * counts, and what weight it has when pixels are gathered. The first values come from 256-entry
 * tables built around the focus, where a smaller depth is nearer. Later steps smooth them across
 * transitions, refine the levels along edges at output size and derive the gather weights. Planes
 * belong to the caller, and some outputs serve as scratch before they are filled.
 */
#include "engine/refocus/blur_levels.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "base/independent.h"
#include "base/numeric.h"
#include "engine/filters/joint_bilateral.h"
#include "engine/filters/morphology.h"
#include "engine/refocus/gather_pixels.h"
#include "engine/refocus/scale_map.h"
#include "mat/box_filter.h"
#include "mat/map_pixels.h"
#include "mat/masks.h"
#include "mat/percentiles.h"
#include "mat/scratch_maps.h"
#include "mat/tone.h"

namespace tov {
namespace {

void look(QcvParallelPool* pool, const ToneTable& table, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    mapPixels(pool, dst, src, [&table](uint8_t p) { return table[p]; });
}

// Levels per kernel; count must not be 0. Levels 10 to 90 with 16 kernels give 5, so levelAbove
// puts two kernels at 20.
float levelStep(const LevelRange& r) {
    return static_cast<float>(r.max - r.min) / static_cast<float>(r.count);
}

/// The level that lies so many kernels above the sharp ones.
int levelAbove(const LevelRange& r, float step, float kernels) {
    return truncSat<int>(kernels * step + static_cast<float>(r.min));
}

/// How far transitions are smoothed, and where.
struct Smoothing {
    int radius, softening;
    int blurredAbove;  ///< level
    int nearBelow;     ///< depth
};

Smoothing smoothingOf(const BokehCurve& curve, const TransitionParams& p) {
    const int count = p.levels.count;
    const auto kernels = static_cast<float>(count);
    const float step = levelStep(p.levels) * (p.shineMode == 1 ? 0.5f : 1.0f);
    const auto above = [&](float k) { return levelAbove(p.levels, step, k); };
    // The smallest distance from the focus at which the curve exceeds twice the sharp depth. If
    // there is none, 257 puts nearBelow under every depth when bigBokeh is off: even a focus of
    // 255 gives -1.
    const auto clear = std::find_if(curve.begin(), curve.end(), [&](int l) { return l > 2 * p.sharpDepth; });
    const int clearDepth = clear == curve.end() ? 257 : std::max(static_cast<int>(clear - curve.begin()), 1);
    Smoothing s{};
    if (p.bigBokeh) {
        s.radius = count / 2;
        s.softening = s.radius / 3;
        // Two kernels, or a quarter of them if that is less; beyond 32 a sixteenth takes over, so
        // 48 give three.
        s.blurredAbove = std::max(above(kernels / 16), std::min(above(kernels / 4), above(2)));
        s.nearBelow = p.focus - std::min(clearDepth - 1, 3 * p.sharpDepth);
    } else {
        // Grows with the kernels up to 9 and stays there: 3 give 4, 12 give 9, and so do 40.
        s.radius = count > 13 ? 9 : count / 2 + 3;
        s.softening = s.radius < 5 ? s.radius - 2 : 3;
        s.blurredAbove = std::min(above(kernels / 4), above(3));
        s.nearBelow = p.focus + 1 - clearDepth;
    }
    return s;
}

/// Where levels and sharpness are to be smoothed: around near blurred things and within blurred areas.
/// `a` and `b` are scratch.
Status markTransitions(QcvParallelPool* pool, Plane<const uint8_t> depth, Plane<const uint8_t> rawLevels,
                       const Smoothing& s, Plane<uint8_t> mask, Plane<uint8_t> a, Plane<uint8_t> b) {
    maskBelowThreshold(pool, depth, mask, s.nearBelow);
    maskAboveThreshold(pool, rawLevels, b, s.blurredAbove);
    maskAnd(pool, mask, b, mask);
    TOV_TRY(boxFilter(pool, mask, a, s.radius));
    // Whatever the filter reached becomes full, which widens the areas; the next filter softens
    // their rim.
    binarizeNonZero(pool, a);
    TOV_TRY(boxFilter(pool, a, mask, s.softening));

    // `b` still holds all blurred levels, near or not, so it must not be overwritten before this.
    TOV_TRY(boxFilter(pool, b, a, s.radius));
    // A mean above 254 is found only well inside blurred areas, so this shrinks them before their
    // rim is softened.
    maskAboveThreshold(pool, a, b, 254);
    TOV_TRY(boxFilter(pool, b, a, s.softening));
    maxInPlace8(pool, mask, a);
    return Status::ok;
}

/// Clears the 2 x 2 pixels of `mask` under every set pixel of `weight`, which has half its size.
void clearUnder(QcvParallelPool* pool, Plane<const uint8_t> weight, Plane<uint8_t> mask) {
    // Bands count rows of `weight`, so the two mask rows under one of them stay in the same band.
    forBands(pool, weight.height, bands(8), [&](int first, int end, int) {
        for (int y = 2 * first; y < 2 * end; ++y) {
            const uint8_t* const w = weight.row(y / 2);
            uint8_t* const m = mask.row(y);
            for (int x = 0; x < weight.width; ++x) {
                m[2 * x] = w[x] ? 0 : m[2 * x];
                m[2 * x + 1] = w[x] ? 0 : m[2 * x + 1];
            }
        }
    });
}

/// c ? a : b without a branch, into which the compiler would move the division of `dimmed` and give up on
/// vectors.
int select(bool c, int a, int b) { return b + c * (a - b); }

}  // namespace

BokehCurve bokehCurve(int size, float exponent) {
    BokehCurve curve;
    const auto range = static_cast<float>(size);
    for (int i = 0; i < 256; ++i) {
        // The curve is flat from size - 1 on and nowhere below 1. With size 256 and exponent 2,
        // distance 128 gives 0.25 * 256 = 64, and distance 0 gives 0, raised to 1.
        const float x = static_cast<float>(std::min(i, size - 1)) / range;
        curve[static_cast<size_t>(i)] =
            std::max<uint8_t>(truncSat<uint8_t>(std::pow(x, exponent) * range + 0.5f), 1);
    }
    return curve;
}

void blurRadiusMapMT(QcvParallelPool* pool, Plane<const uint8_t> depth, const BokehCurve& curve,
                     const BlurRadiusParams& p, Plane<uint8_t> levels, Plane<uint8_t> focusWeights,
                     Plane<uint8_t> sharpness) {
    constexpr int kAlwaysInFront = -10;
    // In 1/65536, with the division first; falloff must not be 0. A falloff of 32 gives 2048 * 212
    // = 434176, so distance 10 takes 66 off the 127, and from 20 on nothing is left.
    const int slope = 65536 / p.falloff * 212;
    ToneTable levelOf, weightOf, sharpnessOf;
    for (int i = 0; i < 256; ++i) {
        const auto at = static_cast<size_t>(i);
        const int distance = i - p.focus, size = std::abs(distance);
        const bool near = distance < 0;
        // In front of the focus the distance is scaled before the curve is read, 32 being one:
        // with a nearScale of 16, distance 40 reads entry 20.
        const int level = curve[static_cast<size_t>(near ? size * p.nearScale >> 5 : size)];
        // nearGain counts in sixteenths: level 10 with a gain of 24 gives 15, unless nearCap is
        // lower.
        levelOf[at] =
            static_cast<uint8_t>(std::max(near ? std::min(p.nearCap, level * p.nearGain >> 4) : level, 1));
        // More than ten steps in front of the focus the weight is full; elsewhere it falls with
        // the distance. The product needs 64 bits: a falloff of 1 at distance 255 exceeds 3.5
        // billion.
        weightOf[at] =
            distance < kAlwaysInFront ? 127 : clampU8(127 - static_cast<int>(int64_t{slope} * size >> 16));
        // Taken from the level before gain and cap, so those don't change the sharpness: level 30
        // gives 97, and from 126 on it stays 1.
        sharpnessOf[at] = static_cast<uint8_t>(clampTo(127 - level, 1, 126));
    }
    look(pool, levelOf, depth, levels);
    look(pool, weightOf, depth, focusWeights);
    look(pool, sharpnessOf, depth, sharpness);
}

void blurMapPostStep(QcvParallelPool* pool, Plane<const uint8_t> sharpness, Plane<uint8_t> cleaned,
                     Plane<uint8_t> scratch) {
    dilate3x3(pool, sharpness, cleaned);
    erode3x3(pool, cleaned, scratch);
    subtractClampU8(pool, scratch, sharpness, scratch);  // what the closing filled
    // `cleaned` still holds the merely dilated map. The weight is what the closing added, hence 0
    // wherever it changed nothing.
    alphaBlend7Bit(pool, cleaned, sharpness, cleaned, scratch);
}

Status smoothLevelTransitions(QcvParallelPool* pool, Plane<const uint8_t> depth,
                              Plane<const uint8_t> rawLevels, Plane<const uint8_t> sharpness,
                              const BokehCurve& curve, const TransitionParams& params, Plane<uint8_t> levels,
                              Plane<uint8_t> smoothSharpness) {
    const ScratchMaps<1> scratch(depth.width, depth.height);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> mask = scratch.planes[0];
    const Smoothing s = smoothingOf(curve, params);
    // Both output planes are scratch here, so their real contents can be written only afterwards.
    TOV_TRY(markTransitions(pool, depth, rawLevels, s, mask, levels, smoothSharpness));

    TOV_TRY(boxFilter(pool, sharpness, smoothSharpness, s.radius));
    alphaBlendByMask(pool, sharpness, smoothSharpness, smoothSharpness, mask);
    TOV_TRY(boxFilter(pool, rawLevels, levels, s.radius));
    alphaBlendByMask(pool, rawLevels, levels, levels, mask);
    return Status::ok;
}

void logToneCurve(QcvParallelPool* pool, Plane<uint8_t> sharpness, Plane<const uint8_t> inFocus) {
    ToneTable weight = toneGammaLut(1.6, 128);
    // Keeps pixels out of focus as they are: with weight 0 the sum below is (256 * s + 128) >> 8 =
    // s.
    weight[0] = 0;
    // Has to be measured before the map is overwritten in place. In focus, values are drawn
    // towards it: s = 50, sharpest = 120 and w = 128 give 21888 >> 8 = 85.
    const int sharpest = mapPercentileRange3(sharpness, inFocus, 10, 0).high;
    mapPixels(pool, sharpness, sharpness, inFocus, [&](uint8_t s, uint8_t f) {
        const int w = weight[f];
        return ((256 - w) * s + sharpest * w + 128) >> 8;
    });
}

Status refineLevelMapOutputSize(QcvParallelPool* pool, const LevelRefineInput& in, LevelRange range,
                                Plane<const uint8_t> levels, Plane<uint8_t> refined,
                                Plane<uint8_t> edgeMask) {
    const ScratchMaps<2> scratch(in.depthLevels.width, in.depthLevels.height);
    if (!scratch) return Status::noMemory;
    const auto [blurred, interior] = scratch.planes;
    const float quarter = static_cast<float>(range.count) / 4;
    maskAboveThreshold(pool, in.depthLevels, blurred,
                       levelAbove(range, levelStep(range), std::min(quarter, 2.0f)));
    erodeDisc9x9(pool, blurred, interior);
    TOV_TRY(scaleMap(pool, interior, refined));
    // Drops edges inside blurred areas. `refined` is only scratch so far; where scaling left it
    // between 0 and 255, at the rim, the edge stays.
    mapPixels(pool, edgeMask, in.edges, Plane<const uint8_t>(refined),
              [](uint8_t edge, uint8_t inside) { return inside == 255 ? 0 : edge; });

    const ScratchMaps<1> half(edgeMask.width / 2, edgeMask.height / 2);
    if (!half) return Status::noMemory;
    TOV_TRY(scaleMap(pool, in.inFocus, half.planes[0]));
    clearUnder(pool, half.planes[0], edgeMask);

    // Replaces the scratch contents, so that pixels outside the edge mask have their level before
    // the filter runs.
    copyPlane(pool, levels, refined);
    const int sharpBelow = truncSat<int>(static_cast<float>(range.min) * 1.2f);
    return maskedJointBilateral(pool, levels, in.luma, in.chroma, edgeMask, refined, 19, sharpBelow,
                                {24, 16, 8});
}

void gatherWeightMapMT(QcvParallelPool* pool, const GatherInput& in, Plane<int16_t> weights,
                       Plane<uint8_t> highlights, int area) {
    forGatherPixels(pool, in, weights, [&](int y, int width, auto pixel) {
        const int cap = weightCap(area);
        int16_t* const w = weights.row(y);
        uint8_t* const h = highlights.row(y);
        TOV_INDEPENDENT
        for (int x = 0; x < width; ++x) {
            const GatherPixel p = pixel(x);
            const int weight = std::min(p.blur * p.gain, cap);
            w[x] = static_cast<int16_t>(weight);
            h[x] = weight > 255 ? 255 : 0;
        }
    });
}

void gatherWeightGainMapMT(QcvParallelPool* pool, const GatherInput& in, Plane<int16_t> weights,
                           Plane<uint8_t> gains, int area) {
    forGatherPixels(pool, in, weights, [&](int y, int width, auto pixel) {
        const int cap = weightCap(area);
        int16_t* const w = weights.row(y);
        uint8_t* const g = gains.row(y);
        TOV_INDEPENDENT
        for (int x = 0; x < width; ++x) {
            const GatherPixel p = pixel(x);
            // A highlight gets a dimmed weight and its gain beside it, other pixels their blur
            // alone and gain 1: blur 100 with gain 4 makes 400, a highlight; 60 with 4 makes 240,
            // and the weight is 60.
            const bool highlight = p.blur * p.gain > 255;
            w[x] = static_cast<int16_t>(std::min(select(highlight, dimmed(p.gain), p.blur), cap));
            g[x] = static_cast<uint8_t>(highlight ? p.gain : 1);
        }
    });
}

void gatherWeightCappedMapMT(QcvParallelPool* pool, const GatherInput& in, Plane<const uint8_t> keep,
                             Plane<int16_t> weights, Plane<uint8_t> gains, Plane<uint8_t> highlights,
                             int area) {
    forGatherPixels(pool, in, weights, [&](int y, int width, auto pixel) {
        const int cap = weightCap(area);
        const uint8_t* const k = keep.row(y);
        int16_t* const w = weights.row(y);
        uint8_t *const g = gains.row(y), *const h = highlights.row(y);
        TOV_INDEPENDENT
        for (int x = 0; x < width; ++x) {
            const GatherPixel p = pixel(x);
            const int product = p.blur * p.gain;
            // Where `keep` is set, even a bright pixel retains the full product, up to the cap,
            // with gain 1. The single & evaluates both sides and so needs no branch.
            const bool painted = (product > 255) & (k[x] == 0);
            const int weight = std::min(select(painted, dimmed(p.gain), product), cap);
            w[x] = static_cast<int16_t>(weight);
            g[x] = static_cast<uint8_t>(painted ? p.gain : 1);
            // Judged by the final weight, so a painted pixel is marked only if its dimmed weight
            // still exceeds 255.
            h[x] = weight > 255 ? 255 : 0;
        }
    });
}

}  // namespace tov
