// Tone and colours of the fused reduced picture: the look that the merge then carries over to every pixel.
#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/fusion/chroma_scale.h"
#include "hdr/fusion/exposure_fusion.h"
#include "hdr/many/context.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;

// What the toning functions share: the luma that they change in place and the map that picks a
// gain for each pixel.
struct ToneRun {
    KmeExpContext& context;
    Bytes luma;
    Plane<const int16_t> gains;

    int gain(const uint16_t* table, int x, int y) const {
        // The map holds indices, not gains. Read as unsigned, -1 becomes 65535 instead of an index
        // before the table, so a table needs 65536 entries.
        return table[static_cast<uint16_t>(gains.row(y)[x])];
    }
    // A gain of 1024 leaves the light as it is. Light 2000 with gain 2048 gives 4000; with 3072 it
    // would be 6000 and is cut to 4095.
    int lit(int light, int gain) const { return context.gammaTable8[std::min(light * gain >> 10, 4095)]; }
};

/// Highlights that would get darker stay as they are.
int keepHighlights(int toned, int own, int gain) {
    // From 193 up, the weight moves from the toned level to the own one, and the two weights sum
    // to 64. With own 224 and toned 200 both weigh 32, which gives 212.
    return gain > 1023 || own < 193 ? toned : ((256 - own) * toned + (own - 192) * own + 32) >> 6;
}

// Joins the 10 bits from two planes and leaves 8-bit luma in the first. A second run on the same
// frame would take that luma for the high bits.
void toneBayer(const ToneRun& run) {
    const Bytes low = run.context.work.reducedFrame.plane(1);
    const uint16_t* const gains = run.context.tone.toneGainTable.data();
    forEachRow(run.context.pool, run.luma.height, [&](int y) {
        for (int x = 0; x < run.luma.width; ++x) {
            uint8_t& high = run.luma.row(y)[x];
            const int level = (high << 8 | low.row(y)[x]) & 1023, gain = run.gain(gains, x, y);
            // Level 1023 rounds to an own level of 256, one more than a byte holds. keepHighlights
            // can then return 256, which clampU8 brings to 255.
            const int own = (level + 2) >> 2, toned = run.lit(run.context.lumWeightTable10[level], gain);
            high = clampU8(keepHighlights(toned, own, gain));
        }
    });
}

void tone8Bits(const ToneRun& run) {
    const uint16_t* const gains = run.context.tone.toneGainTable.data();
    forEachRow(run.context.pool, run.luma.height, [&](int y) {
        for (int x = 0; x < run.luma.width; ++x) {
            uint8_t& p = run.luma.row(y)[x];
            const int gain = run.gain(gains, x, y);
            p = clampU8(keepHighlights(run.lit(run.context.lumWeightTable[p], gain), p, gain));
        }
    });
}

/// The fused luma with more bits than the picture has.
struct WideLuma {
    Plane<const uint16_t> plane;
    // Bits to drop for an 8-bit level: depth 10 gives 2, so 800 becomes level 200.
    int extraBits;
    const uint16_t* light;

    explicit WideLuma(const KmeExpContext& c)
        : plane(c.work.reducedLuma16.plane<uint16_t>()),
          extraBits(c.work.reducedLumaDepth - 8),
          light(c.work.reducedLumaDepth == 10 ? c.lumWeightTable10 : c.lumWeightTableAlt) {}
    int operator()(int x, int y) const { return plane.row(y)[x]; }
    int level(int x, int y) const { return plane.row(y)[x] >> extraBits; }
};

void tone16Bits(const ToneRun& run, const WideLuma& wide) {
    const uint16_t* const gains = run.context.tone.toneGainTable.data();
    forEachRow(run.context.pool, run.luma.height, [&](int y) {
        for (int x = 0; x < run.luma.width; ++x) {
            const int toned = run.lit(wide.light[wide(x, y)], run.gain(gains, x, y)), own = wide.level(x, y);
            // Unlike keepHighlights, this goes back to the own level whatever the gain is, from 97
            // up. The weights sum to 160 and 80 rounds: own 176 and toned 200 weigh 80 each and
            // give 188.
            run.luma.row(y)[x] =
                clampU8(own < 97 ? toned : ((256 - own) * toned + (own - 96) * own + 80) / 160);
        }
    });
}

// A mask value of 1 counts as much as 255. The mean is rounded: a sum of 7 over 2 pixels gives 4.
int meanUnder(Plane<const uint8_t> mask, Plane<const uint8_t> plane) {
    int64_t sum = 0, count = 0;
    for (int y = 0; y < mask.height; ++y)
        for (int x = 0; x < mask.width; ++x)
            if (mask.row(y)[x]) {
                sum += plane.row(y)[x];
                ++count;
            }
    return static_cast<int>(div0(sum + count / 2, count));
}

/// Skin that got brighter than it was looks washed out.
void keepSkin(const ToneRun& run, const WideLuma& wide, Plane<const uint8_t> soft) {
    const Bytes skin = run.context.people.skinMask.plane();
    // The hard mask decides here whether anything happens, and a rise of up to 2 in the mean is
    // let through. The soft mask then sets how far each pixel goes back.
    if (!run.context.ghosts.found.restoreReference ||
        meanUnder(skin, run.luma) <= meanUnder(skin, run.context.reduced(kReference)) + 2)
        return;
    forEachRow(run.context.pool, run.luma.height, [&](int y) {
        for (int x = 0; x < run.luma.width; ++x) {
            const int k = soft.row(y)[x];
            uint8_t& p = run.luma.row(y)[x];
            // Goes back to the fused level from before the tone, not to the reference's: k 128
            // between 200 and 160 gives 180.
            if (k) p = clampU8(((256 - k) * p + k * wide.level(x, y)) >> 8);
        }
    });
}

/// Where the brightest frame shows what is clear in the others, a little less gain is enough.
Status easeHighlights(const ToneRun& run, const WideLuma& wide) {
    KmeExpContext& c = run.context;
    const auto gains = Buf<uint16_t>::zeroed(65536);
    const auto maskBuffer = Buf<uint8_t>::alloc(int64_t{run.luma.width} * run.luma.height);
    if (!gains || !maskBuffer) return Status::noMemory;
    // A table of its own, built for a level 5 lower but read through the same gain map.
    KME_GenerateFillLighrGainLUT(gains.data(), std::max(c.toneParams.toneLevel - 5, 0), 1024);
    const bool night = c.atNight();
    const Bytes mask = maskBuffer.plane(run.luma.width, run.luma.height);
    const Plane<const int16_t> weight = c.atReducedSize(c.ghosts.deghostWeights[kBrightest]);
    mapPixels(c.pool, mask, c.reduced(night ? kBrightest : kReference), weight,
              [](int luma, int w) { return luma >= 64 && w >= 129 ? 255 : 0; });
    const int n = night ? 2 : 1;
    // The first erosion removes specks, the wider dilation closes small holes, and the last
    // erosion brings the areas back to about their size.
    KME_Erode_N(mask, n);
    KME_Dilate_N(mask, 2 * n);
    KME_Erode_N(mask, n);
    TOV_TRY(KME_BoxBlur_Byte(c.pool, mask, 8));
    forEachRow(c.pool, run.luma.height, [&](int y) {
        for (int x = 0; x < run.luma.width; ++x) {
            const int k = mask.row(y)[x];
            // Starts from the fused luma again, not from p, which has had its gain already.
            const int eased = run.lit(wide.light[wide(x, y)], run.gain(gains.data(), x, y));
            uint8_t& p = run.luma.row(y)[x];
            p = clampU8(((256 - k) * p + k * eased + 128) >> 8);
        }
    });
    return Status::ok;
}

Status toneReduced(KmeExpContext& c) {
    const Bytes luma = c.work.reducedFrame.plane();
    // The map is read at the luma's coordinates, so the sizes must be equal.
    if (c.gain.toneGainMapWidth != luma.width || c.gain.toneGainMapHeight != luma.height)
        return Status::noMemory;
    const ToneRun run = {c, luma, c.gain.toneGainMap.plane(luma.width, luma.height)};
    if (c.frames.bayerInput) {
        toneBayer(run);
        return Status::ok;
    }
    if (!c.work.reducedLuma16) {
        tone8Bits(run);
        return Status::ok;
    }
    const WideLuma wide(c);
    tone16Bits(run, wide);
    // With a skin mask, keepSkin takes the place of the easing. Both correct toned luma, so
    // tone16Bits must have run.
    if (!c.people.skinMask) return easeHighlights(run, wide);
    // A widened and blurred copy; the mask itself stays hard, as keepSkin measures under it and
    // the colours read it later.
    OwnedImage soft;
    TOV_TRY(soft.create(luma.width, luma.height, TOV_GRAY8, c.memory));
    TOV_TRY(static_cast<Status>(KME_CopyImage_AOD(soft.get(), c.people.skinMask.get())));
    KME_Dilate_N(soft.plane(), 2);
    TOV_TRY(KME_BoxBlur_Byte(c.pool, soft.plane(), 2));
    keepSkin(run, wide, soft.plane());
    return Status::ok;
}

// ---- colours ----

constexpr int kCalmChroma = 4;  ///< the chroma mode

// Moves a difference 4 towards zero: 10 becomes 6, -10 becomes -6, and 3 becomes 0.
int shrunk(int d) { return d > 4 ? d - 4 : d < -4 ? d + 4 : 0; }

/// How far the reference's colours move. With calm chroma, skin doesn't take small differences.
void referenceOffsets(KmeExpContext& c, int plane) {
    const Bytes fused = c.work.reducedFrame.plane(plane), own = c.reduced(kReference, plane);
    const Plane<int16_t> out =
        c.atReducedSize(c.fusion.fusionGrids[static_cast<size_t>(3 * plane + kReference)]);
    const Plane<const int16_t> weight = c.atReducedSize(c.ghosts.deghostWeights[kReference]);
    forEachRow(c.pool, fused.height, [&](int y) {
        for (int x = 0; x < fused.width; ++x) {
            int d = fused.row(y)[x] - own.row(y)[x];
            if (c.chromaMode == kCalmChroma) {
                const int m = c.people.skinMask ? c.people.skinMask.plane().row(y)[x] : 0;
                // With m 128, a difference of 20 is mixed with 16 and becomes 18.
                if (m) d = ((256 - m) * d + m * shrunk(d) + 128) >> 8;
                // The fused plane takes the softened colour too, so that otherOffsets, which must
                // run later, aims at the same target.
                fused.row(y)[x] = clampU8(own.row(y)[x] + d);
            } else if (const int w = weight.row(y)[x]; w < 129) {
                // A weight of 64 halves the difference; 128 would leave it whole.
                d = d * w >> 7;
            }
            out.row(y)[x] = static_cast<int16_t>(d);
        }
    });
}

void otherOffsets(KmeExpContext& c, HdrRole role, int plane) {
    const Plane<const uint8_t> fused = c.work.reducedFrame.plane(plane), own = c.reduced(role, plane);
    const Plane<const int16_t> weight = c.atReducedSize(c.ghosts.deghostWeights[role]);
    mapPixels(c.pool, c.atReducedSize(c.fusion.fusionGrids[static_cast<size_t>(3 * plane + role)]), fused,
              own, weight, [](int f, int o, int w) { return w < 129 ? (f - o) * w >> 7 : f - o; });
}

Status fuseColours(KmeExpContext& c) {
    const int width = c.reducedWidth(), height = c.reducedHeight();
    for (int p : {1, 2})
        mapPixels(c.pool, c.matched(kBrightest, p), c.reduced(kBrightest, p), [](uint8_t v) { return v; });
    // Bayer input needs toneReduced first: until then plane 1 holds the low bits of the luma, and
    // the fusion below overwrites them.
    adjustChroma(c.pool, c.matched(kDarkest, 1), c.matched(kDarkest, 2), c.reduced(kDarkest),
                 c.work.reducedFrame.plane());
    int levels = levelsToPixel(std::max(width, height));
    // This can reach zero or less, so the fusion is given at least 1: 9 levels without skin make
    // -1, which becomes 1.
    if (c.chromaMode == kCalmChroma) levels -= c.people.skinMask ? 2 : 10;
    const Plane<const uint8_t> bright = c.atReducedSize(c.premasks.premaskBright),
                               dark = c.atReducedSize(c.premasks.premaskDark),
                               mid = c.atReducedSize(c.premasks.premaskMid);
    for (int p : {1, 2}) {
        // The weights are crossed: premaskBright weighs the darkest frame and premaskDark the
        // brightest.
        const Exposures exposures = {{{c.matched(kDarkest, p), bright},
                                      {c.reduced(kBrightest, p), dark},
                                      {c.reduced(kReference, p), mid}}};
        TOV_TRY(fuseExposures(c.pool, exposures, c.work.reducedFrame.plane(p), std::max(levels, 1)));
        referenceOffsets(c, p);
        otherOffsets(c, kBrightest, p);
        otherOffsets(c, kDarkest, p);
    }
    return Status::ok;
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t KME_TonemapYScale(PlatMemHandle, KmeExpContext* context) {
    if (!context || !context->work.reducedFrame || !context->gain.toneGainMap) return TOV_NO_MEMORY;
    return code(toneReduced(*context));
}

int32_t KME_TonemapUVEnhance(PlatMemHandle, KmeExpContext* context) {
    // Index 8 is 3 * 2 + 2, the highest that planes and roles up to 2 can give, and the last grid
    // that these functions write.
    if (!context || !context->work.reducedFrame || !context->fusion.fusionGrids[8] ||
        !context->ghosts.deghostWeights[0] || !context->premasks.premaskMid)
        return TOV_NO_MEMORY;
    return code(fuseColours(*context));
}

// Ends the work on the reduced frames: after success they are freed and the result lives on in the
// grids, so KME_TonemapYScale can't follow. After a failure they are kept.
int32_t KME_ToneUV(PlatMemHandle memory, KmeExpContext* context) {
    const int32_t status = KME_TonemapUVEnhance(memory, context);
    if (status != TOV_OK) return status;
    for (OwnedImage& image : context->work.reducedFrames) image.reset();
    context->work.reducedFrame.reset();
    context->work.reducedLuma16.reset();
    return TOV_OK;
}

// Marks bright cells where the brightest frame has no weight or the luma delta is small.
// `luminance` needs width * height values without gaps between rows.
int32_t KME_BlendingImage_UVRegion(PlatMemHandle, KmeExpContext* context, int32_t, int32_t,
                                   const int16_t* luminance, int32_t, int32_t, int32_t width,
                                   int32_t height) {
    constexpr int kBright = 192, kFaint = 16;
    if (!context || !luminance) return TOV_NO_MEMORY;
    const int64_t cells = int64_t{width} * height;
    auto mask = Buf<int16_t>::zeroed(cells);
    if (!mask) return TOV_NO_MEMORY;
    // A cell beyond the end of a grid counts as 0, so there the luminance alone decides.
    const auto value = [](const Buf<int16_t>& grid, int64_t i) { return i < grid.size() ? grid[i] : 0; };
    for (int64_t i = 0; i < cells; ++i)
        mask[i] = luminance[i] > kBright && (value(context->cells.weightGrids[kBrightest], i) == 0 ||
                                             value(context->corrections.lumaDeltaGrid, i) < kFaint)
                      ? 255
                      : 0;
    const Status status = KME_BoxBlur_Int16(context->pool, mask.plane(width, height), 1);
    if (status != Status::ok) return code(status);
    // The blur leaves a trace in the neighbours of a marked cell; raising each nonzero value to
    // 255 makes the marked area grow.
    for (int16_t& v : mask) v = v ? 255 : 0;
    // Replaced at the end, so a failure above leaves the earlier grid in place.
    context->corrections.brightWeightGrid = std::move(mask);
    return TOV_OK;
}
