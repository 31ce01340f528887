// After the tone of the reduced picture is set: what every frame still lacks to it, and from which frame each
// place comes.
#include <algorithm>
#include <array>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/shot/context.h"
#include "hdr/shot/steps.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;
using ConstBytes = Plane<const uint8_t>;

/// A copy; of an absent plane, zeros.
template <class T>
Buf<T> copyOf(const Buf<T>& source, ReducedSize size) {
    auto copy = Buf<T>::zeroed(size.pixels());
    // A shorter source leaves the rest at zero. If the allocation failed, the empty buffer goes
    // back and the caller has to test for it.
    if (copy && source) std::copy_n(source.data(), std::min(copy.size(), source.size()), copy.data());
    return copy;
}

// ---- the fused level ----

struct Pull {
    bool toDarkest;     ///< at all
    Buf<uint8_t> stop;  ///< and not here
    Buf<uint8_t> toReference;
};

/// Both masks with soft edges. Ghosts in highlights stop the pull far around them.
Status preparePull(QcvParallelPool* pool, ShotGhosts& ghosts, ReducedSize size, Pull& pull) {
    // With more than a fifth of the picture ghosted, the darkest frame isn't used for highlights
    // at all.
    pull.toDarkest = ghosts.found.ghostPercent <= 20;
    pull.stop = copyOf(ghosts.deghostPlanes[kDarkGhosts], size);
    pull.toReference = copyOf(ghosts.deghostExtraPlane, size);
    if (!pull.stop || !pull.toReference) return Status::noMemory;
    if (ghosts.deghostRegionCount >= 1 && ghosts.deghostRegionMask) {
        // Grows the mask in `ghosts` itself, which stays that way; the copy is then grown once
        // more for the stop mask alone.
        KME_Dilate_N(size.plane(ghosts.deghostRegionMask), 32);
        const auto wide = copyOf(ghosts.deghostRegionMask, size);
        if (!wide) return Status::noMemory;
        KME_Dilate_N(size.plane(wide), 32);
        for (int64_t i = 0; i < wide.size(); ++i)
            if (wide[i]) pull.stop[i] = 255;
    }
    // Blurred after the regions are added, so that their edges become soft too.
    TOV_TRY(KME_BoxBlur_Byte(pool, size.plane(pull.stop), 8, BoxGain::twice));
    return KME_BoxBlur_Byte(pool, size.plane(pull.toReference), 8, BoxGain::twice);
}

/// Where the reference is nearly white, the darkest frame still has drawing.
int pullHighlight(int fused, int reference, int darkest, int stop, int most) {
    // The pull begins at 225, and a full stop skips it.
    if (reference < 225 || stop == 255) return fused;
    // Parts of 16384. They stay within it as long as `most` is at most 528, as the difference
    // reaches 31.
    const int64_t k = int64_t{reference - 224} * most;
    const int64_t pulled = ((16384 - k) * fused + k * darkest + 16) >> 5;
    // Mixes the pulled value, still scaled by 512, with the unpulled one by `stop`. With reference
    // and fused 240, darkest 200, `most` 512 and no stop, k is 8192 and the result is 220.
    return static_cast<int>(
        clampTo<int64_t>((pulled * (256 - stop) + int64_t{fused} * stop * 512 + 65536) >> 17, 0, 255));
}

void writeDeltas(QcvParallelPool* pool, const ShotByRole& shot, const Pull& pull, Bytes fused,
                 ShotFusion& fusion) {
    const ReducedSize size = shot.size();
    const ConstBytes reference = shot.reduced(kReference), darkest = shot.reduced(kDarkest),
                     brightest = shot.reduced(kBrightest), stop = size.plane(pull.stop),
                     back = size.plane(pull.toReference);
    const auto grid = [&](HdrRole role) { return size.plane(fusion.fusionGrids[role]); };
    const Plane<int16_t> ofReference = grid(kReference), ofDarkest = grid(kDarkest),
                         ofBrightest = grid(kBrightest);
    forEachRow(pool, fused.height, [&](int y) {
        for (int x = 0; x < fused.width; ++x) {
            const int r = reference.row(y)[x], d = darkest.row(y)[x], q = back.row(y)[x];
            int f = fused.row(y)[x];
            // The pull to the darkest frame comes first, so that the way back to the reference has
            // the last word where its mask is strong.
            if (pull.toDarkest) f = pullHighlight(f, r, d, stop.row(y)[x], fusion.darkHighlightLevel);
            if (q) f = std::min(((256 - q) * f + q * r + 128) >> 8, 255);
            // Stored before the colours are fused, so later steps see the same level that the
            // grids aim at.
            fused.row(y)[x] = static_cast<uint8_t>(f);
            // 256 stands for no change, larger values for brighter. The reference and the darkest
            // frame are compared after their gamma tables, the brightest as it is. A fused 200
            // against a table value of 180 gives 276.
            ofReference.row(y)[x] =
                static_cast<int16_t>(256 + f - fusion.refGammaTable[static_cast<size_t>(r)]);
            ofDarkest.row(y)[x] =
                static_cast<int16_t>(256 + f - fusion.darkGammaTable[static_cast<size_t>(d)]);
            ofBrightest.row(y)[x] = static_cast<int16_t>(256 + f - brightest.row(y)[x]);
        }
    });
}

// ---- the weights ----

struct Weights {
    // Parts of 256. A frame with more than 128 dominates, and that decides which rule applies.
    int reference, darkest, brightest;
};

/// All that the rules look at in one place.
struct Site {
    int luma, colour;        ///< of the reference
    int darkest, brightest;  ///< their luma
    int near;                ///< the reference's weight around
    // From a copy taken before the rules run, like `near`, so results don't depend on which pixels
    // are done already.
    int darkestBefore;
    int softDark, softBright;       ///< soft ghost masks
    int useDark, useBright, ghost;  ///< the three ghost masks
    bool darkFixed, brightFixed, settled;
    int ghostLevel;

    // Strong colours count as light, because one of their channels may clip before luma does.
    int light() const { return luma + colour; }
};

int to255(int v) { return clampTo(v, 0, 255); }

/// Neither other frame dominates: fill what nobody covers, and keep ghosts out.
void weighOpen(const Site& s, Weights& w) {
    // Fills a hole in the reference's weight where it has some weight nearby and another frame
    // counts here.
    if (w.reference == 0 && s.near >= 1 && (w.darkest > 0 || w.brightest > 0)) w.reference = 255;
    const int soft = std::max(s.softDark, s.softBright);
    // The first case that fits ends the chain. The mask's value itself becomes the weight, so its
    // soft edge carries over.
    if (s.useDark && w.darkest == 0) {
        w.darkest = s.useDark;
    } else if (s.useBright && w.brightest == 0) {
        w.brightest = s.useBright;
    } else if (s.settled) {
        return;
    } else if (s.ghost) {
        // Dark ghosts are filled from the brightest frame: ghost 64, luma 20 and no soft mask give
        // 256 - 64 - 40 = 152.
        if (s.luma <= 63) w.brightest = to255(256 - s.ghost - 32 * soft - 2 * s.luma);
    } else {
        const int clipped = s.brightest > 192 ? 192 - s.brightest : 0;
        // Can lower the weight but not raise it. It fades by 2 per level of luma and ends 32 above
        // ghostLevel; with ghostLevel 60 and luma 80, at most 24 is left. Near clipping in the
        // brightest frame takes off more.
        w.brightest = to255(std::min(clipped + 2 * (s.ghostLevel + 32 - s.luma) - 16 * soft, w.brightest));
    }
}

/// The darkest frame dominates: give back what isn't clipped in the reference, and what is black there.
void weighDark(const Site& s, Weights& w) {
    if (s.darkFixed) return;
    if (s.light() <= 239 && s.near >= 1) {
        // The reference returns between 239, where it gains 8, and 208, where it gets the full
        // 255. A soft mask of 8 is enough to bring it back to 0.
        w.reference = to255(std::min(1920 - 8 * s.light() + w.reference, 255) - 32 * s.softDark);
        // Takes off half of the reference's weight at most, 127, so a darkest frame that came in
        // above 128 still has at least 129.
        w.darkest = std::min(256 - (w.reference & 254) / 2, w.darkest);
    }
    if (s.darkest > 63) {
        if (s.ghost && s.light() <= 239 && s.darkestBefore <= 254) {
            w.reference = s.ghost;
            w.darkest = 256 - s.ghost;
        }
        return;
    }
    // The blacker the darkest frame, the more goes to another one: level 32 without a soft mask
    // gives 128. The brightest gets it where the reference is dark and the brightest isn't near
    // clipping, otherwise the reference does.
    const int t = to255(256 - 4 * s.darkest - 32 * s.softDark);
    (s.luma <= 63 && s.brightest <= 191 ? w.brightest : w.reference) = t;
    w.darkest = std::min(256 - t, w.darkest);
}

/// The brightest frame dominates: it ends where the reference has light enough.
void weighBright(const Site& s, Weights& w) {
    if (!s.brightFixed) {
        if (s.light() > s.ghostLevel && s.light() < s.ghostLevel + 32 && s.near >= 1) {
            // The reference rises by 16 per level within the band above ghostLevel. With `near` 40
            // and 8 levels above, it gets 168, and the brightest keeps 256 - 84 = 172.
            w.reference = to255(s.near + 16 * (s.light() - s.ghostLevel) - 32 * s.softBright);
            w.brightest = 256 - (w.reference & 254) / 2;
        }
        // A ghost that the darkest frame can cover goes before one left to the reference.
        if (s.useDark && !s.settled) {
            w.darkest = s.useDark;
            w.brightest = 256 - s.useDark;
        } else if (s.ghost) {
            w.reference = s.ghost;
            w.brightest = 256 - s.ghost;
        }
    }
    // Holds also for fixed places: darkest and brightest together must not exceed 256.
    if (w.darkest >= 1) w.brightest = std::min(256 - w.darkest, w.brightest);
}

// The marker tells which frame is absent, 1 for the darkest and 2 for the brightest. Its weights
// become zero, so nothing is taken from it.
void dropMissingFrame(ShotGhosts& ghosts) {
    if (ghosts.twoFrameMarker != 1 && ghosts.twoFrameMarker != 2) return;
    const Buf<int16_t>& missing = ghosts.deghostWeights[ghosts.twoFrameMarker == 1 ? kDarkest : kBrightest];
    std::fill(missing.begin(), missing.end(), int16_t{0});
}

Status adjustWeights(QcvParallelPool* pool, const ShotByRole& shot, ShotGhosts& ghosts) {
    const ReducedSize size = shot.size();
    dropMissingFrame(ghosts);
    // Blurs the masks in `ghosts` themselves, so a second run would soften them further.
    for (const Buf<uint8_t>& soft : ghosts.deghostSoftMasks)
        if (soft) TOV_TRY(KME_BoxBlur_Byte(pool, size.plane(soft), 4, BoxGain::raise));
    // Taken before the loop below overwrites the weights, but after the missing frame is dropped.
    const auto before = copyOf(ghosts.deghostWeights[kDarkest], size),
               near = copyOf(ghosts.deghostWeights[kReference], size);
    if (!before || !near) return Status::noMemory;
    TOV_TRY(KME_BoxBlur_Int16(pool, size.plane(near), 32, BoxGain::twice));

    // A mask that wasn't made counts as zero everywhere.
    const auto value = [](const Buf<uint8_t>& b, int64_t i) { return b ? int{b[i]} : 0; };
    const ConstBytes luma = shot.reduced(kReference), u = shot.reduced(kReference, 1),
                     v = shot.reduced(kReference, 2), darkest = shot.reduced(kDarkest),
                     brightest = shot.reduced(kBrightest);
    forEachRow(pool, size.height, [&](int y) {
        for (int x = 0; x < size.width; ++x) {
            const int64_t i = int64_t{y} * size.width + x;
            // Mean distance of both colour planes from grey: u 148 and v 118 give (20 + 10) >> 1 =
            // 15.
            const int colour = (std::abs(u.row(y)[x] - 128) + std::abs(v.row(y)[x] - 128)) >> 1;
            const Site site = {luma.row(y)[x],
                               colour,
                               darkest.row(y)[x],
                               brightest.row(y)[x],
                               near[i],
                               before[i],
                               value(ghosts.deghostSoftMasks[0], i),
                               value(ghosts.deghostSoftMasks[1], i),
                               value(ghosts.ghostMasks[0], i),
                               value(ghosts.ghostMasks[1], i),
                               value(ghosts.ghostMasks[2], i),
                               value(ghosts.deghostPlanes[kDarkUse], i) != 0,
                               value(ghosts.deghostPlanes[kBrightUse], i) != 0,
                               value(ghosts.deghostPlanes[kAllGhosts], i) != 0,
                               ghosts.deghostLumaLevel};
            int16_t &r = ghosts.deghostWeights[kReference][i], &d = ghosts.deghostWeights[kDarkest][i],
                    &b = ghosts.deghostWeights[kBrightest][i];
            // The rule is chosen by the weights as they come in, and the brightest frame is asked
            // first.
            Weights w = {r, d, b};
            (b > 128 ? weighBright : d > 128 ? weighDark : weighOpen)(site, w);
            r = static_cast<int16_t>(w.reference);
            d = static_cast<int16_t>(w.darkest);
            b = static_cast<int16_t>(w.brightest);
        }
    });
    // Once more, since the rules may have given the missing frame weight again from a ghost mask.
    dropMissingFrame(ghosts);
    return Status::ok;
}

/// Calls each(skin, index) for every pixel of a skin mask.
template <class Each>
void forSkin(ConstBytes skin, const Each& each) {
    // The index counts without row padding, so the mask must have the size of the grids. The rows
    // run one after another, which lets a caller add up sums.
    for (int y = 0; y < skin.height; ++y)
        for (int x = 0; x < skin.width; ++x) each(skin.row(y)[x], int64_t{y} * skin.width + x);
}

}  // namespace

Status writeChanges(KmeExpContext& c) {
    Pull pull;
    TOV_TRY(preparePull(c.pool, c.ghosts, c.frames.reducedSize(), pull));
    writeDeltas(c.pool, c.byRole(), pull, c.work.fused.plane(), c.fusion);
    // setTone reads this and then asks for more contrast.
    c.fusion.blendMode = 1;
    return adjustWeights(c.pool, c.byRole(), c.ghosts);
}

}  // namespace tov

using namespace tov;

int32_t TonemapSmallAndDelta(PlatMemHandle memory, KmeExpContext* context, KmeImageAOD* const*, void*) {
    if (!context || !context->fusion.fusionGrids[0] || !context->ghosts.deghostWeights[0])
        return TOV_NO_MEMORY;
    // Toning comes first, because the grids measure the distance to the toned luma.
    if (const int32_t status = KME_TonemapYScale(memory, context)) return status;
    const WorkMemory callers(context->memory);
    return code(writeChanges(*context));
}

// An optional touch: without a mask or memory it reports success and leaves the picture as it was.
int32_t AdjustFusionImageWithGuideMask(PlatMemHandle, KmeExpContext* context, KmeImageAOD* image) {
    if (!context || !image || !context->premasks.premaskTexture) return TOV_OK;
    const WorkMemory callers(context->memory);
    OwnedImage blurred;
    const Bytes plane = {image->planes[0], image->width, image->height, image->pitches[0]};
    if (blurred.create(plane.width, plane.height, TOV_GRAY8) != Status::ok) return TOV_OK;
    // The blur needs its own plane, as the mix below reads both the sharp and the blurred value.
    copyPlane<uint8_t>(context->pool, plane, blurred.plane());
    if (KME_BoxBlur_Byte(context->pool, blurred.plane(), 2) != Status::ok) return TOV_OK;
    // A high mask value favours the sharp pixel, a low one the blur: 200 sharp, 160 blurred and a
    // mask of 128 give 179.
    mapPixels(context->pool, plane, plane, blurred.plane(),
              context->atReducedSize(context->premasks.premaskTexture),
              [](int p, int b, int t) { return (p * t + (255 - t) * b) >> 8; });
    return TOV_OK;
}

void CombineDeltaImage(KmeExpContext* context, PlatMemHandle) {
    if (!context || !context->people.skinMask || !context->fusion.fusionGrids[6]) return;
    const WorkMemory callers(context->memory);
    const Buf<int16_t>& luma = context->fusion.fusionGrids[kReference];
    int64_t sum = 0, count = 0;
    forSkin(context->people.skinMask.plane(), [&](int skin, int64_t i) {
        if (skin < 129) return;
        sum += luma[i];
        ++count;
    });
    // How far skin is darkened on average, as 256 in the luma grid means no change. A mean of 236
    // lacks 20, which gives a radius of 5. No skin, or less than 4, gives radius 0.
    const int lack = count ? 256 - static_cast<int>(sum / count) : 0, radius = lack >= 4 ? lack / 4 : 0;
    // The wider the blur, the weaker the effect: radius 5 gives 42 of 256, radius 0 the full 256.
    const int k = 256 / (radius + 1);
    // Blurs the context's own mask, so whoever reads it later gets the soft one. The mean above
    // still comes from the mask before that.
    if (radius && KME_BoxBlur_Byte(context->pool, context->people.skinMask.plane(), radius) != Status::ok)
        return;
    forSkin(context->people.skinMask.plane(), [&](int skin, int64_t i) {
        const int u = (k * skin + 128) >> 8;
        // Moves towards 256, no change in luma. With u = 42, a value of 236 becomes 239.
        luma[i] = static_cast<int16_t>((256 * u + (256 - u) * luma[i] + 128) >> 8);
        for (size_t chroma : {3u, 6u}) {
            int16_t& g = context->fusion.fusionGrids[chroma][i];
            // Colour grids hold plain differences, so here no change is 0 and a smaller factor is
            // enough.
            g = static_cast<int16_t>(((256 - u) * g + 128) >> 8);
        }
    });
}

// Needs the reduced frames, and so has to run before KME_ToneUV releases them.
void KeepDeltaImageLum(KmeExpContext* context) {
    if (!context || !context->work.fused || !context->people.skinMask || !context->fusion.fusionGrids[1])
        return;
    const Bytes reference = context->reduced(kReference), darkest = context->reduced(kDarkest);
    forSkin(context->people.skinMask.plane(), [&](int skin, int64_t i) {
        const int x = static_cast<int>(i % reference.width), y = static_cast<int>(i / reference.width);
        int16_t& own = context->fusion.fusionGrids[kReference][i];
        // Skin draws the reference's change towards 256: a value of 200 with skin 128 becomes 228.
        own = static_cast<int16_t>((256 * skin + 128 + (256 - skin) * own) >> 8);
        // Derived from the reference's new change, so that both frames aim at the same level: a
        // change of 256 at reference level 180, with 170 from the darkest frame's table, gives
        // 266.
        context->fusion.fusionGrids[kDarkest][i] = static_cast<int16_t>(
            own + reference.row(y)[x] - context->fusion.darkGammaTable[darkest.row(y)[x]]);
    });
}
