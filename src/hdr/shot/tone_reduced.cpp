// Tone and colours of the fused reduced picture: the look that the merge then carries over to every pixel.
#include <algorithm>

#include "base/numeric.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/fusion/chroma_scale.h"
#include "hdr/fusion/exposure_fusion.h"
#include "hdr/shot/context.h"
#include "hdr/shot/steps.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;

/// The fused luma, and the gain of each pixel.
struct ToneRun {
    QcvParallelPool* pool;
    // Supplies the light and gamma tables. toneReduced passes the whole context here, so the
    // reference must not outlive that call.
    const KmeExpSettings& host;
    Bytes luma;
    Plane<const int16_t> map;
    const uint16_t* table;  ///< what the map's values stand for

    // The cast reads a negative map value as an index from 32768 to 65535, so a table needs 65536
    // entries to cover whatever the map may hold.
    int gain(int x, int y) const { return table[static_cast<uint16_t>(map.row(y)[x])]; }
    // A gain of 1024 leaves light as it is, since the product is shifted by 10. Light 2000 with
    // gain 1536 becomes 3000; light 3000 with gain 2048 would be 6000 and is capped at 4095, the
    // last index the gamma table is asked for.
    int lit(int light, int gain) const { return host.gammaTable8[std::min(light * gain >> 10, 4095)]; }
};

/// Highlights that would get darker stay as they are.
int keepHighlights(int toned, int own, int gain) {
    // From 193 up, a darkening gain gives way to the pixel's own level, with weights that add up
    // to 64. Own 224 and toned 180 give (32 * 180 + 32 * 224 + 32) >> 6 = 202. At 255 only one
    // part in 64 of the toned value is left.
    return gain > 1023 || own < 193 ? toned : ((256 - own) * toned + (own - 192) * own + 32) >> 6;
}

// Here the fused luma is split over two planes, high byte and low byte. The 8-bit result replaces
// the high byte, so a second run on the same picture would read toned values as light.
void toneBayer(const ToneRun& run, Plane<const uint8_t> low) {
    forEachRow(run.pool, run.luma.height, [&](int y) {
        for (int x = 0; x < run.luma.width; ++x) {
            uint8_t& high = run.luma.row(y)[x];
            const int level = (high << 8 | low.row(y)[x]) & 1023, gain = run.gain(x, y);
            // Rounding lets `own` reach 256 for levels 1022 and 1023. The weight of `toned` is
            // then 0 in keepHighlights, and clampU8 brings the 256 that comes out back to 255.
            const int own = (level + 2) >> 2, toned = run.lit(run.host.lumWeightTable10[level], gain);
            high = clampU8(keepHighlights(toned, own, gain));
        }
    });
}

// Works in place. A pixel reads nothing but itself and its gain, so the rows can run in parallel
// in whatever order.
void tone8Bits(const ToneRun& run) {
    forEachRow(run.pool, run.luma.height, [&](int y) {
        for (int x = 0; x < run.luma.width; ++x) {
            uint8_t& p = run.luma.row(y)[x];
            const int gain = run.gain(x, y);
            p = clampU8(keepHighlights(run.lit(run.host.lumWeightTable[p], gain), p, gain));
        }
    });
}

/// The fused luma with more bits than the picture has.
struct WideLuma {
    Plane<const uint16_t> plane;
    // The shift that brings a wide value down to 8 bits: with a depth of 10 it is 2, and 700
    // becomes 175.
    int extraBits;
    // Indexed by the unshifted value, so the table has to match the depth; the constructor picks
    // it.
    const uint16_t* light;

    WideLuma(const ShotWork& work, const KmeExpSettings& host)
        : plane(work.reducedLuma16.plane<uint16_t>()),
          extraBits(work.reducedLumaDepth - 8),
          light(work.reducedLumaDepth == 10 ? host.lumWeightTable10 : host.lumWeightTableAlt) {}
    int operator()(int x, int y) const { return plane.row(y)[x]; }
    int level(int x, int y) const { return plane.row(y)[x] >> extraBits; }
};

// Reads the wide plane and writes the 8-bit one. The wide luma stays untouched, which is what lets
// keepSkin and easeGains go back to the untoned light afterwards.
void tone16Bits(const ToneRun& run, const WideLuma& wide) {
    forEachRow(run.pool, run.luma.height, [&](int y) {
        for (int x = 0; x < run.luma.width; ++x) {
            const int toned = run.lit(wide.light[wide(x, y)], run.gain(x, y)), own = wide.level(x, y);
            // The own level counts from 97 up, whatever the gain, with weights that add up to 160.
            // Own 176 and toned 120 give (80 * 120 + 80 * 176 + 80) / 160 = 148.
            run.luma.row(y)[x] =
                clampU8(own < 97 ? toned : ((256 - own) * toned + (own - 96) * own + 80) / 160);
        }
    });
}

// A mask value above 0 counts its pixel in full, however soft the mask is there. Adding half the
// count rounds to the nearest level: a sum of 5 over 2 pixels gives 3.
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

/// Skin under the mask looks as before its gain.
Status keepSkin(const ToneRun& run, const WideLuma& wide, const OwnedImage& skin) {
    // A copy, because the steps below change the mask in place and the context's skin mask is
    // still needed by the colour steps.
    OwnedImage mask;
    TOV_TRY(mask.create(run.luma.width, run.luma.height, TOV_GRAY8));
    TOV_TRY(static_cast<Status>(KME_CopyImage_AOD(mask.get(), skin.get())));
    const Bytes soft = mask.plane();
    // Growing the mask before the blur puts the soft edge mostly outside the skin instead of
    // eating into it.
    KME_Dilate_N(soft, 2);
    TOV_TRY(KME_BoxBlur_Byte(run.pool, soft, 2));
    forEachRow(run.pool, run.luma.height, [&](int y) {
        for (int x = 0; x < run.luma.width; ++x) {
            const int k = soft.row(y)[x];
            uint8_t& p = run.luma.row(y)[x];
            // Mixes the toned value with the level before the gain: 200 toned, 150 before and k =
            // 128 give 175. With k at most 255, one part in 256 of the toned value remains.
            if (k) p = clampU8(((256 - k) * p + k * wide.level(x, y)) >> 8);
        }
    });
    return Status::ok;
}

/// Where the brightest frame shows what is clear in the others.
Status findClear(QcvParallelPool* pool, const ShotByRole& shot, const Buf<int16_t>& brightest, bool night,
                 Bytes mask) {
    const Plane<const int16_t> weight = brightest.plane(mask.width, mask.height);
    // A pixel is clear if it has some light and the brightest frame holds more than half of the
    // 256 parts of weight. At night the light is judged in the brightest frame itself, otherwise
    // in the reference.
    mapPixels(pool, mask, shot.reduced(night ? kBrightest : kReference), weight,
              [](int luma, int w) { return luma >= 64 && w >= 129 ? 255 : 0; });
    const int n = night ? 2 : 1;
    // Erosion first drops specks; the double dilation restores what is left and closes small
    // holes, and the last erosion takes back the extra growth. Another order would let the specks
    // grow.
    KME_Erode_N(mask, n);
    KME_Dilate_N(mask, 2 * n);
    KME_Erode_N(mask, n);
    // The soft edge keeps the change of gain from showing as a line.
    return KME_BoxBlur_Byte(pool, mask, 8);
}

/// A little less gain under the mask.
Status easeGains(const ToneRun& run, const WideLuma& wide, int toneLevel, Plane<const uint8_t> mask) {
    // One entry for each index that ToneRun::gain can form from a 16-bit map value.
    const auto gains = Buf<uint16_t>::zeroed(65536);
    if (!gains) return Status::noMemory;
    // The same table that setTone makes, but for a tone level 5 lower and not below 0.
    KME_GenerateFillLighrGainLUT(gains.data(), std::max(toneLevel - 5, 0), 1024);
    // The copy shares luma, map and pool with `run`; only the table differs. It points into
    // `gains`, which lives until the rows are done.
    ToneRun eased = run;
    eased.table = gains.data();
    forEachRow(run.pool, run.luma.height, [&](int y) {
        for (int x = 0; x < run.luma.width; ++x) {
            const int k = mask.row(y)[x];
            // Starts from the wide luma, as the 8-bit plane has been toned already and would take
            // the gain twice.
            const int less = eased.lit(wide.light[wide(x, y)], eased.gain(x, y));
            uint8_t& p = run.luma.row(y)[x];
            p = clampU8(((256 - k) * p + k * less + 128) >> 8);
        }
    });
    return Status::ok;
}

// ---- colours ----

constexpr int kCalmChroma = 4;  ///< the chroma mode

// Differences up to 4 vanish and larger ones lose 4, so there is no jump at the limit: 4 gives 0,
// 5 gives 1, -10 gives -6.
int shrunk(int d) { return d > 4 ? d - 4 : d < -4 ? d + 4 : 0; }

/// Skin doesn't take small differences, also not in the fused picture.
void calmSkin(QcvParallelPool* pool, Plane<const uint8_t> own, Plane<const uint8_t> skin, Bytes fused) {
    // The fused plane is input and output at once. With own 128, fused 138 and a mask of 128, the
    // difference of 10 is mixed with its shrunk 6 and the result is 136.
    mapPixels(pool, fused, own, Plane<const uint8_t>(fused), skin, [](int o, int f, int m) {
        return clampU8(o + (((256 - m) * (f - o) + m * shrunk(f - o) + 128) >> 8));
    });
}

/// A frame knows no colours where it's burnt out. The pyramid would carry that grey far into dark things
/// beside it, as the opposite colour: those of a darker frame stand in, as far as `seen`, if given, trusts
/// it.
void fillBurntOut(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const uint8_t> darker,
                  Plane<const int16_t> seen, Bytes colour) {
    constexpr int kFrom = 224, kRange = 24, kFull = 256;
    forEachRow(pool, colour.height, [&](int y) {
        for (int x = 0; x < colour.width; ++x) {
            const int trust = seen ? clampTo<int>(seen.row(y)[x], 0, kFull) : kFull;
            // The darker frame comes in from luma 225 and has its full share at 248. At luma 236
            // with full trust k is 3072, half of the divisor 6144, so colour 128 beside a darker
            // 148 becomes 138.
            const int k = clampTo(luma.row(y)[x] - kFrom, 0, kRange) * trust;
            uint8_t& c = colour.row(y)[x];
            c = static_cast<uint8_t>(c + (darker.row(y)[x] - c) * k / (kRange * kFull));
        }
    });
}

/// How far the colours of each frame move. Where it counts little, it needn't follow; with calm chroma the
/// reference always does.
void writeChromaGrids(QcvParallelPool* pool, const ShotByRole& shot, const ShotGhosts& ghosts, int plane,
                      bool calm, ShotFusion& fusion) {
    const Plane<const uint8_t> fused = shot.work.fused.plane(plane);
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        const Plane<const uint8_t> own = shot.reduced(role, plane);
        // Three grids per plane, in the order of the roles. Planes 1 and 2 use those from 3 on;
        // the ones before belong to luma and are filled by writeDeltas.
        const Plane<int16_t> out =
            shot.size().plane(fusion.fusionGrids[static_cast<size_t>(3 * plane + role)]);
        if (calm && role == kReference) {
            mapPixels(pool, out, fused, own, [](int f, int o) { return f - o; });
        } else {
            // Up to 128 the weight scales the difference, and above that it counts in full, so the
            // two rules meet without a step. A difference of 20 with weight 64 gives 10.
            mapPixels(pool, out, fused, own, shot.size().plane(ghosts.deghostWeights[role]),
                      [](int f, int o, int w) { return w < 129 ? (f - o) * w >> 7 : f - o; });
        }
    }
}

}  // namespace

Status toneReduced(KmeExpContext& c) {
    const Bytes luma = c.work.fused.plane();
    // The map is read at the luma's own coordinates without a bounds check, so the two sizes must
    // agree.
    if (c.gain.toneGainMapWidth != luma.width || c.gain.toneGainMapHeight != luma.height)
        return Status::noMemory;
    const ToneRun run = {c.pool, c, luma, c.gain.toneGainMap.plane(luma.width, luma.height),
                         c.tone.toneGainTable.data()};
    if (c.frames.bayerInput) {
        toneBayer(run, c.work.fused.plane(1));
        return Status::ok;
    }
    if (!c.work.reducedLuma16) {
        tone8Bits(run);
        return Status::ok;
    }
    const WideLuma wide(c.work, c);
    // Has to come before the skin and clear-area steps, which blend into luma that is toned
    // already.
    tone16Bits(run, wide);
    const OwnedImage& skin = c.people.skinMask;
    if (!skin) {
        const auto clear = Buf<uint8_t>::alloc(int64_t{luma.width} * luma.height);
        if (!clear) return Status::noMemory;
        const Bytes mask = clear.plane(luma.width, luma.height);
        TOV_TRY(findClear(c.pool, c.byRole(), c.ghosts.deghostWeights[kBrightest], c.atNight(), mask));
        return easeGains(run, wide, c.shotTone().toneLevel, mask);
    }
    // Skin that got brighter than it was looks washed out.
    const bool washedOut = c.ghosts.found.restoreReference &&
                           meanUnder(skin.plane(), luma) > meanUnder(skin.plane(), c.reduced(kReference)) + 2;
    // The means must differ by more than 2: a reference mean of 140 lets 142 pass, while 143 calls
    // keepSkin. They are worked out only if restoreReference is set.
    return washedOut ? keepSkin(run, wide, skin) : Status::ok;
}

Status fuseColours(KmeExpContext& c) {
    const ReducedSize size = c.frames.reducedSize();
    const OwnedImage& skin = c.people.skinMask;
    const bool calm = c.chromaMode == kCalmChroma;
    // Copied because fillBurntOut writes into the matched planes, while the reduced ones must keep
    // the frame's own colours for writeChromaGrids.
    for (int p : {1, 2}) copyPlane<uint8_t>(c.pool, c.reduced(kBrightest, p), c.matched(kBrightest, p));
    adjustChroma(c.pool, c.matched(kDarkest, 1), c.matched(kDarkest, 2), c.reduced(kDarkest),
                 c.work.fused.plane());
    // One buffer serves both colour planes: the loop refills it from the reference at the start of
    // each pass.
    const auto spare = Buf<uint8_t>::alloc(size.pixels());
    if (!spare) return Status::noMemory;
    const Bytes reference = size.plane(spare);
    const Plane<const int16_t> seen = size.plane(c.ghosts.deghostWeights[kDarkest]);
    // Calm chroma takes fewer pyramid levels, above all without a skin mask. The result may fall
    // below 1, which the call of fuseExposures corrects.
    const int levels = levelsToPixel(std::max(size.width, size.height)) - (!calm ? 0 : skin ? 2 : 10);
    const Plane<const uint8_t> bright = size.plane(c.premasks.premaskBright),
                               dark = size.plane(c.premasks.premaskDark),
                               mid = size.plane(c.premasks.premaskMid);
    for (int p : {1, 2}) {
        const Bytes fused = c.work.fused.plane(p), darkest = c.matched(kDarkest, p),
                    brightest = c.matched(kBrightest, p);
        copyPlane<uint8_t>(c.pool, c.reduced(kReference, p), reference);
        // The order matters: the reference is mended from the darkest frame first, then the
        // brightest from the mended reference. The other way round, the brightest would take over
        // the reference's burnt-out grey.
        fillBurntOut(c.pool, c.reduced(kReference), darkest, seen, reference);
        fillBurntOut(c.pool, c.reduced(kBrightest), reference, {}, brightest);
        // The masks cross over: the darkest frame goes with the bright mask, the brightest with
        // the dark one.
        const Exposures exposures = {{{darkest, bright}, {brightest, dark}, {reference, mid}}};
        TOV_TRY(fuseExposures(c.pool, exposures, fused, std::max(levels, 1)));
        // Must precede the grids, which hold the distance from each frame to the final fused
        // colour.
        if (calm && skin) calmSkin(c.pool, c.reduced(kReference, p), skin.plane(), fused);
        writeChromaGrids(c.pool, c.byRole(), c.ghosts, p, calm, c.fusion);
    }
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t KME_TonemapYScale(PlatMemHandle, KmeExpContext* context) {
    if (!context || !context->work.fused || !context->gain.toneGainMap || !context->ghosts.deghostWeights[0])
        return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(toneReduced(*context));
}

// Grid 8 = 3 * 2 + 2 is the last one that the colour planes need, hence the check for it.
int32_t KME_TonemapUVEnhance(PlatMemHandle, KmeExpContext* context) {
    if (!context || !context->work.fused || !context->fusion.fusionGrids[8] ||
        !context->ghosts.deghostWeights[0] || !context->premasks.premaskMid)
        return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(fuseColours(*context));
}

// Releases the reduced pictures once the colours are done; on failure they stay. Steps that read
// `work.fused` or the reduced frames, such as KeepDeltaImageLum, have to run before this.
int32_t KME_ToneUV(PlatMemHandle memory, KmeExpContext* context) {
    const int32_t status = KME_TonemapUVEnhance(memory, context);
    if (status != TOV_OK) return status;
    for (OwnedImage& image : context->work.reducedFrames) image.reset();
    context->work.fused.reset();
    context->work.reducedLuma16.reset();
    return TOV_OK;
}
