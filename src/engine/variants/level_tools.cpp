/*
 * Combines sharp and blurred pictures by half-size level maps and prepares maps for that. Both
 * blend functions run blendBlocks, which overwrites the blurred planes in place by SharpBlend's
 * limits. levelGapMask and refineWeightInRect work on scratch maps and write the caller's plane in
 * their last step, so a failure on the way leaves it as it was. balancedSplitRow stands alone.
 */
#include "engine/variants/level_tools.h"

#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "engine/filters/guided_filter.h"
#include "engine/filters/morphology.h"
#include "mat/colour.h"
#include "mat/image_desc.h"
#include "mat/map_pixels.h"
#include "mat/resize.h"
#include "mat/scratch_maps.h"
#include "mat/tone.h"

namespace tov {
namespace {

/// blend(x, y, level) for the blocks of all rows, then sharp(x, y) for those that are sharp.
template <class Sharp>
void blendBlocks(QcvParallelPool* pool, const SharpBlend& blend, Plane<const uint8_t> levels,
                 Plane<const uint8_t> sharp, Plane<uint8_t> blurred, Sharp onSharp) {
    // The two weights below add up to high + 1 - low, and share is the reciprocal of that in
    // 1/2^20, which saves a division per pixel. With low 4 and high 8, level 4 keeps 4/5 of the
    // sharp pixel and level 7 keeps 1/5.
    constexpr int kBits = 20;
    const int share = (1 << kBits) / (blend.high + 1 - blend.low);
    const int width = std::min(levels.width, blurred.width / 2);
    forBands(pool, std::min(levels.height, blurred.height / 2), bands(16, 16), [&](int first, int end, int) {
        for (int y = first; y < end; ++y)
            for (int x = 0; x < width; ++x) {
                const int level = levels.at(x, y);
                if (level >= blend.high) continue;
                // Levels 0 and 1 stay sharp even if low is 0 or 1. Under low the second weight can
                // be negative, so the sum is dropped for a plain copy.
                const bool keep = level < 2 || level < blend.low;
                if (keep) onSharp(x, y);
                for (int i = 0; i < 4; ++i) {
                    const int px = 2 * x + i % 2, py = 2 * y + i / 2;
                    const int from = sharp.at(px, py);
                    uint8_t& to = blurred.at(px, py);
                    const int sum = from * (blend.high - level) + to * (level - blend.low + 1);
                    to = static_cast<uint8_t>(keep ? from : (sum * share + (1 << (kBits - 1))) >> kBits);
                }
            }
    });
}

}  // namespace

SharpBlend::SharpBlend(int kernels, float shift) {
    const int count = std::max(kernels, 2);
    // 8 kernels without shift give high 8 and low 4; a strongly negative shift ends at 1 and 0. As
    // low stays below high, the divisor in blendBlocks is at least 2.
    high = std::max(truncSat<int>(static_cast<float>(count) + shift), 1);
    low = std::min(count / 2, high - 1);
}

void blendSharpBlurredMT(QcvParallelPool* pool, const SharpBlend& blend, Plane<const uint8_t> levels,
                         Plane<const uint8_t> sharp, Plane<uint8_t> blurred) {
    blendBlocks(pool, blend, levels, sharp, blurred, [](int, int) {});
}

void blendSharpBlurredChromaMT(QcvParallelPool* pool, const SharpBlend& blend, Plane<const uint8_t> levels,
                               Plane<const uint8_t> sharp, Plane<const ChromaPair> sharpChroma,
                               Plane<uint8_t> blurred, Plane<ChromaPair> blurredChroma) {
    // A block's index is also that of its chroma pair. Blocks in the transition keep the blurred
    // colour.
    blendBlocks(pool, blend, levels, sharp, blurred,
                [&](int x, int y) { blurredChroma.at(x, y) = sharpChroma.at(x, y); });
}

Status levelGapMask(QcvParallelPool* pool, Plane<const uint8_t> levels, const LevelRange& range,
                    Plane<const uint8_t> values, Plane<uint8_t> out) {
    const ScratchMaps<2> maps(levels.width, levels.height);
    const ScratchMaps<1> large(out.width, out.height);
    if (!maps || !large) return Status::noMemory;
    const auto [a, b] = maps.planes;
    // Dilating, then eroding closes narrow gaps in b, while levels still has them.
    dilate7x7(pool, levels, a);
    erode7x7(pool, a, b);
    // With levels from 1 to 9 and count 8, gap and sharp are both 2: level 1 under a closed level
    // of 9 is marked, level 2 isn't.
    const int gap = range.max / 4, sharp = (range.max - range.min) / std::max(range.count, 1) + range.min;
    mapPixels(pool, a, levels, b,
              [=](int level, int closed) { return closed - level > gap && level < sharp ? 255 : 0; });
    dilate5x5(pool, a, b);
    dilate5x5(pool, b, a);
    TOV_TRY(resizeBilinear(pool, a, large.planes[0]));
    // Bilinear scaling leaves small values around a mark; they clear the output too.
    mapPixels(pool, out, large.planes[0], values,
              [](uint8_t mark, uint8_t value) { return mark ? 0 : value; });
    return Status::ok;
}

Status refineWeightInRect(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const ChromaPair> chroma,
                          const __tag_rect& r, Plane<uint8_t> weights) {
    const int across = r.right - r.left, down = r.bottom - r.top;
    if (r.left < 0 || r.top < 0 || across < 2 || down < 2 || r.right > luma.width || r.bottom > luma.height)
        return Status::invalid;
    const auto scaled = [](int at, int from, int to) { return static_cast<int>(int64_t{at} * to / from); };
    // Both ends are scaled before subtracting, so that adjoining rectangles still meet. From 1000
    // to 250 columns, 101 to 203 becomes 25 to 50, while 101 to 103 becomes empty and is refused
    // below.
    const int left = scaled(r.left, luma.width, weights.width),
              top = scaled(r.top, luma.height, weights.height);
    const int width = scaled(r.right, luma.width, weights.width) - left;
    const int height = scaled(r.bottom, luma.height, weights.height) - top;
    if (width < 1 || height < 1) return Status::invalid;

    const ScratchMaps<2> maps(width, height);
    ImageMat pairs, guide;
    if (!maps || !matTryCreate(pairs, height, width, kU8C2) || !matTryCreate(guide, height, width, kU8C3))
        return Status::noMemory;
    const auto [small, refined] = maps.planes;
    TOV_TRY(resizeBilinear(pool, luma.window(r.left, r.top, across, down), small));
    TOV_TRY(resizeBilinear(pool, chroma.window(r.left / 2, r.top / 2, across / 2, down / 2),
                           pairs.plane<ChromaPair>()));
    convertYuvToBgr(pool, small, pairs.plane<ChromaPair>(), guide.plane<Bgr>());

    const Plane<uint8_t> window = weights.window(left, top, width, height);
    const int radius = std::clamp(static_cast<int>(std::min(width, height) * 0.011), 3, 7);
    GuidedFilterHandle filter;
    TOV_TRY(guidedFilterInit(
        filter, pool, matAsColorImage(guide),
        {.radius = radius, .eps = 6.5025f, .mode = 2, .subsample = std::min({2, width, height})}));
    TOV_TRY(guidedFilterProcess(filter, pool, rawAsGrayImage(window), rawAsGrayImage(refined)));
    ToneTable tone = toneGammaLut(1.6, 128);
    tone[0] = 0;
    applyTone(pool, tone, refined);
    // Moves w by lift / 255 of its way to 255, so nothing falls or overflows: w 100 and lift 128
    // give 178.
    mapPixels(pool, window, window, refined,
              [](int w, int lift) { return w + ((255 - w) * lift + 127) / 255; });
    return Status::ok;
}

int balancedSplitRow(Plane<const uint8_t> mask) {
    const auto countRow = [&](int y) {
        return mask.width - static_cast<int64_t>(std::count(mask.row(y), mask.row(y) + mask.width, 0));
    };
    int64_t total = 0, above = 0;
    for (int y = 0; y < mask.height; ++y) total += countRow(y);
    const int middle = mask.height / 2;
    int best = 0;
    int64_t least = total;
    for (int y = 0; y < mask.height; ++y) {
        // Row y isn't in above yet, so this compares the pixels from y down with those over it.
        // Rows of 4, 2 and 6 pixels give 12, 4 and 0, hence row 2. In an empty mask all rows tie
        // and the middle one wins.
        const int64_t difference = std::abs(total - 2 * above);
        if (difference < least || (difference == least && std::abs(y - middle) < std::abs(best - middle))) {
            least = difference;
            best = y;
        }
        above += countRow(y);
    }
    return best;
}

}  // namespace tov
