/*
 * Turns the luma histograms of the darkest, the brightest and the reference frame into thresholds
 * where the reference yields to the others, and draws their tone curves. LightAnalysis picks tone
 * points from the histograms, classifies the scene, converts the points to light, matches them and
 * derives from them where highlights begin and shadows end. Its steps share the point arrays and
 * write to the caller's scene and matching state, so they depend on the order in run. matchFrames
 * stores the colour offsets before the analysis, which reads them and may clear them.
 */
#include "hdr/motion/frame_light.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "hdr/motion/tone_points.h"
#include "tovalin/toolkit/hdr_motion.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

constexpr uint32_t kSmallPicture = 250001, kFewSamples = 200000, kVeryFewSamples = 60000;
constexpr uint32_t kWhite = 4095;
enum Kind { kOrdinary, kDim, kLampsInTheDark, kNight, kFromOutside };

uint32_t firstSums(const TonePoints& p) { return std::accumulate(p.begin(), p.begin() + 5, 0u); }

/// The first level, from below or from above, where more than one sample in a thousand has been met.
uint32_t outermost(const uint32_t* histogram, uint32_t count, bool fromAbove) {
    // Integer division sets the limit: with 2500 samples it is 2, so the level of the third sample
    // is returned. Below 1000 samples a single one is enough.
    uint64_t sum = 0;
    for (uint32_t i = 0; i < 256; ++i) {
        const uint32_t level = fromAbove ? 255 - i : i;
        if ((sum += histogram[level]) > count / 1000) return level;
    }
    return fromAbove ? 0 : 255;
}

/// The exponent of the largest power of two below a level.
int stepAt(int level) {
    // Strictly below: level 33 gives 32 and so 5, while level 32 gives 4. Levels 0 to 2 all give
    // 0.
    const auto below = static_cast<unsigned>(std::max(level - 1, 0));
    return std::max(static_cast<int>(std::bit_width(below)) - 1, 0);
}

// Good for one run: the points start as levels of 0 to 255 and are converted to light in place, so
// a second run would convert them twice.
class LightAnalysis {
  public:
    LightAnalysis(const KmeExpSettings& tables, const LumaCounts& counts, ShotExposures& exposures,
                  ShotMatching& matching, SceneLight& scene)
        : tables_(tables), exposures_(exposures), matching_(matching), scene_(scene), count_(counts.count) {
        // `kind` is input as well as output, so it has to survive the reset.
        const int kind = scene_.kind;
        scene_ = {};
        scene_.kind = kind;
        points(counts.darkest, dark_);
        points(counts.brightest, bright_);
        points(counts.reference, own_);
        dark_[0] = static_cast<uint32_t>(
            std::find_if(counts.darkest, counts.darkest + 255, [](uint32_t n) { return n > 0; }) -
            counts.darkest);
        // Black is put four levels below the darkest level that counts, but not below 0: 20
        // becomes 16, and 4 becomes 0.
        const uint32_t black = outermost(counts.brightest, count_, false);
        bright_[0] = black >= 5 ? black - 4 : 0;
        white_ = outermost(counts.reference, count_, true);
    }

    // classify compares levels of 0 to 255, so it precedes the conversion; the later steps expect
    // light. override comes last because it replaces what setThresholds derived and can turn night
    // into dim, which setThresholds must not see yet.
    ToneThresholds run() {
        classify();
        for (TonePoints* p : {&dark_, &bright_, &own_})
            for (uint32_t& level : *p) level = light(level);
        match();
        drawCurves();
        findEnds();
        ToneThresholds t;
        setThresholds(t);
        override(t);
        if (scene_.kind == kFromOutside) scene_.clippedHighlight = level(ownMatched_[15]) > 247;
        matching_.mergeShiftA = 0;
        matching_.mergeShift = 2;
        return t;
    }

  private:
    uint32_t light(uint32_t l) const { return tables_.lumWeightTable[std::min(l, 255u)]; }
    int level(uint32_t l) const { return tables_.gammaTable8[std::min(l, kWhite)]; }

    void points(const uint32_t* histogram, TonePoints& p) const {
        p = {};
        p[16] = 255;
        findTonePoints(histogram, count_, 16, p.data());
    }

    // The sums cover the five lowest points. A dark scene needs them low in all three frames, with
    // a mean below 48 in the brightest; a mean below 12.8 there makes it night, whether there are
    // lamps or not. Otherwise `kind` stays as it was.
    void classify() {
        const uint32_t darkSum = firstSums(dark_), ownSum = firstSums(own_), brightSum = firstSums(bright_);
        if (darkSum <= 24 && ownSum <= 54 && brightSum < 240) {
            const bool lamps = own_[15] >= 251 && bright_[12] >= 250 && bright_[11] < 251;
            scene_.kind = brightSum < 64 ? kNight : lamps ? kLampsInTheDark : kDim;
        }
        noHighlight_ = own_[15] < 224 && (white_ < 252 || darkSum + ownSum < 32 || own_[15] < 192);
        matching_.targetRuleFlag = dark_[16] < 224;
        // Has to follow the assignment of noHighlight_, which this call can still turn on.
        matching_.gammaFlag = hasLonelyLights();
    }

    /// Whether the darkest frame has a wide step among its top levels only.
    bool hasLonelyLights() {
        bool lonely = false;
        size_t k = dark_[0] ? 0 : 1;
        bool allButBlack = dark_[0] == 0;
        // Almost black means that point 0 is level 0 and each point up to 12 is no higher than its
        // index. The result is then true in any case.
        for (uint32_t i = 1; i <= 12; ++i) allButBlack = allButBlack && dark_[i] <= i;
        if (allButBlack) {
            lonely = true;
            k = 5;
            if (dark_[13] <= 13 && dark_[14] <= 14 && dark_[15] < 32) noHighlight_ = true;
        }
        // The first wide step decides. From 20 to 30 between points 14 and 15 it counts as lonely;
        // between points 9 and 10 it doesn't, whatever follows, unless the frame is almost black.
        for (; k < 16; ++k)
            if (dark_[k] >= 17 && dark_[k + 1] > dark_[k] + 4) return lonely || k >= 14;
        return lonely;
    }

    void match() {
        matchTonePoints(dark_.data(), kTonePoints, false, darkMatched_.data());
        matchTonePoints(bright_.data(), kTonePoints, true, brightMatched_.data());
        matchTonePoints(own_.data(), kTonePoints, false, ownMatched_.data());
        if (scene_.kind == kFromOutside) {
            if (ownMatched_[15] < light(224)) darkMatched_ = ownMatched_;
            return;
        }
        if (level(darkMatched_[6]) > 8) return;
        const bool night = scene_.kind == kNight, small = count_ < kSmallPicture;
        // Set before the next return, so it holds even where the points stay unchanged. The 2
        // selects another shadow ramp in setThresholds, which then clears it.
        if (!night) scene_.darkReference = small ? 2 : 1;
        const int top = level(darkMatched_[15]);
        // The condition splits by scene: at night a top above 223 leaves the points alone,
        // otherwise a top of 64 or more does so in small pictures.
        if (night ? top > 223 : small && top >= 64) return;
        // The reference's point is the upper limit: level 100 gives 1600, or 1200 if the reference
        // has 1200.
        for (size_t k = 0; k < kTonePoints; ++k)
            darkMatched_[k] = std::min(16u * static_cast<uint32_t>(level(darkMatched_[k])), ownMatched_[k]);
    }

    void drawCurves() {
        TonePoints dark = darkMatched_;
        if (scene_.kind == kFromOutside) {
            // Half of the reference's first point is taken off the others: with 40 there, point 0
            // becomes 20 and a later 500 becomes 480.
            dark[0] = ownMatched_[0] / 2;
            for (size_t k = 1; k < kTonePoints; ++k) dark[k] = ownMatched_[k] - dark[0];
        }
        const auto draw = [&](HdrRole role, const TonePoints& xs, const TonePoints& ys, int shift) {
            drawToneCurve(xs.data(), ys.data(), kTonePoints, shift,
                          exposures_.frameTables[static_cast<size_t>(exposures_.frameOf(role))].data());
        };
        draw(kDarkest, dark_, dark, 0);
        draw(kReference, own_, ownMatched_, 0);
        draw(kBrightest, bright_, brightMatched_, 2);  // last: of two frames it is the reference
    }

    bool isLitInBright(size_t i) const {
        const bool bright = brightMatched_[i] >= light(count_ < kVeryFewSamples ? 160 : 192);
        if (scene_.kind != kNight && !scene_.darkReference) return bright || own_[i] >= light(64);
        // Alike means that the reference has more than a quarter of the brightest frame's light:
        // 400 against 1600 gives 256 and fails, 402 gives 257. Zero is caught before the division.
        const bool alike =
            brightMatched_[i] == 0 || (uint64_t{ownMatched_[i]} << 10) / brightMatched_[i] >= 257;
        return bright || (alike && own_[i] >= light(16));
    }

    /// Where highlights begin and shadows end, as points of the histogram.
    void findEnds() {
        // h stops at the highest point not above level 240 and bounds the search for the first lit
        // point s. With h at 0 or 1 nothing is searched, and the clamp keeps s from going
        // negative.
        int h = 16;
        while (h > 0 && own_[static_cast<size_t>(h)] > light(240)) --h;
        int s = 1;
        while (s < h && !isLitInBright(static_cast<size_t>(s))) ++s;
        const bool found = s < h;
        if (!found) {
            s = noHighlight_ ? 12 : std::clamp(h - 1, 0, 12);
        } else if (brightMatched_[static_cast<size_t>(s)] >= kWhite) {
            // The brightest frame is already white at this point, so shadows end one point
            // earlier.
            --s;
        }
        // Raised only now, because the search for s needs the measured h.
        if (noHighlight_) h = 16;
        const bool hasShadows = level(bright_[0]) < 65 && (level(own_[1]) < 33 || ev(kReference) >= 640);
        if (!hasShadows) {
            s = 0;
            if (own_[15] < light(192)) h = 16;
        }
        scene_.highlightPoint = h;
        scene_.shadowPoint = s;
    }

    int levelOf(int point) const { return level(own_[static_cast<size_t>(std::max(point, 0))]); }

    // The width of a ramp times its slope makes 256, as in 16 x 16, 128 x 2, 32 x 8 and 64 x 4, so
    // one can't change without the other. Where both levels are equal the change is abrupt.
    void setThresholds(ToneThresholds& t) {
        int& s = scene_.shadowPoint;
        if (scene_.kind == kNight) s = std::max(s - 1, 0);
        t.highlight = levelOf(scene_.highlightPoint);
        const bool wide = scene_.kind == kFromOutside, night = scene_.kind == kNight;
        t.highlightStart = t.highlight - (wide ? 128 : 16);
        t.highlightSlope = wide ? 2 : 16;
        if (wide || scene_.darkReference == 2) {
            t.shadow = levelOf(s);
            // The ramp is as wide as the largest power of two below the shadow level: level 33
            // gives width 32, slope 8 and shadowFull 1.
            const int step = stepAt(t.shadow);
            t.shadowSlope = 256 >> step;
            t.shadowFull = wide ? t.shadow : t.shadow - (1 << step);
            if (!wide) scene_.darkReference = 0;
            return;
        }
        t.shadowFull = levelOf(s);
        t.shadow = t.shadowFull + (night ? 64 : 32);
        t.shadowSlope = night ? 4 : 8;
        if (scene_.darkReference && scene_.kind) {
            t.highlightStart = t.highlight - 32;
            t.highlightSlope = 8;
            t.shadow = t.shadowFull = levelOf(s - 2);
        }
    }

    int64_t ev(HdrRole role) const {
        return exposures_.frameEvQ10[static_cast<size_t>(exposures_.frameOf(role))];
    }

    /// Frames that hardly differ from the reference have nothing to add, nor have those of other colours.
    void override(ToneThresholds& t) {
        constexpr int kNever = 256;
        if (noHighlight_) t.highlight = t.highlightStart = std::max(level(ownMatched_[15]), 224);
        // The limit is a ratio of 1.2: 1190 for the darkest against 1000 for the reference is too
        // close. No level reaches 256, so this also overrules the highlight set for noHighlight_.
        if (ev(kReference) >= 769 && 12 * ev(kReference) > 10 * ev(kDarkest))
            t.highlight = t.highlightStart = kNever;
        if (10 * ev(kReference) < 12 * ev(kBrightest)) t.shadow = t.shadowFull = 0;
        if (count_ >= kFewSamples) return;
        // An offset sum of 10 drops the shadows from black level 25 on, a sum of 16 or more from
        // 17 on. The offsets are cleared along with them.
        const int colours = std::abs(matching_.matchOffsets[0]) + std::abs(matching_.matchOffsets[1]),
                  black = level(own_[1]);
        if ((colours >= 6 && colours < 16 && black >= 25) || (colours >= 16 && black > 16)) {
            t.shadow = t.shadowFull = 0;
            matching_.matchOffsets = {};
        }
        // Left to the end, as the steps before treat night differently. With 200000 samples or
        // more, night stays.
        if (scene_.kind == kNight) scene_.kind = kDim;
    }

    const KmeExpSettings& tables_;
    ShotExposures& exposures_;
    ShotMatching& matching_;
    SceneLight& scene_;
    const uint32_t count_;
    uint32_t white_ = 0;
    TonePoints dark_, bright_, own_, darkMatched_, brightMatched_, ownMatched_;
    bool noHighlight_ = false;  ///< the reference shows all highlights itself
};

/// How far a frame's colours are from the reference's. A clear difference across neutral isn't consistent.
int32_t colourOffset(const uint32_t* reference, const uint32_t* frame, int32_t* consistent) {
    // Means of 126 and 131 lie on both sides of 128 and differ by 5, so the flag is cleared; 126
    // and 130 leave it. It is never set here, so whoever wants a verdict sets it to 1 first.
    constexpr int kNeutral = 128, kClear = 5;
    const int r = meanLevel(reference), f = meanLevel(frame);
    const bool across = (r < kNeutral && f > kNeutral) || (r > kNeutral && f < kNeutral);
    if (consistent && across && std::abs(r - f) >= kClear) *consistent = 0;
    return r - f;
}

}  // namespace

ToneThresholds analyseLight(const KmeExpSettings& tables, const LumaCounts& counts, ShotExposures& exposures,
                            ShotMatching& matching, SceneLight& scene) {
    return LightAnalysis(tables, counts, exposures, matching, scene).run();
}

void matchFrames(const KmeExpSettings& tables, const ShotFrames& frames, ShotExposures& exposures,
                 ShotMatching& matching, AlignState& align) {
    if (frames.frameCount < 2) return;
    const auto of = [&](size_t channel, HdrRole role) {
        return exposures.frameHistograms[channel][static_cast<size_t>(exposures.frameOf(role))].data();
    };
    align.coloursAgree = 1;
    // Only the darkest frame can clear coloursAgree, and its offset is dropped. The brightest
    // frame's offsets are kept, channel 1 at index 0 and channel 2 at index 1.
    for (size_t channel : {1u, 2u}) {
        const uint32_t* const reference = of(channel, kReference);
        colourOffset(reference, of(channel, kDarkest), &align.coloursAgree);
        matching.matchOffsets[channel - 1] = colourOffset(reference, of(channel, kBrightest), nullptr);
    }
    const uint32_t* const luma = of(0, kReference);
    const LumaCounts counts{of(0, kDarkest), of(0, kBrightest), luma, std::accumulate(luma, luma + 256, 0u)};
    align.tone = analyseLight(tables, counts, exposures, matching, align.scene);
}

}  // namespace tov

using namespace tov;

// Offsets are signed but leave as uint32_t: -3 becomes 4294967293, and a cast to int32_t restores
// it.
int32_t KME_GetUVTable(KmeExpContext* context, const uint32_t* histA, const uint32_t* histB,
                       const uint32_t* histRef, const void*, uint32_t* offA, uint32_t* offB,
                       uint32_t* offZero) {
    if (!context) return TOV_INVALID;
    *offA = static_cast<uint32_t>(colourOffset(histRef, histA, &context->align.coloursAgree));
    *offB = static_cast<uint32_t>(colourOffset(histRef, histB, nullptr));
    *offZero = 0;
    return TOV_OK;
}

// Besides the six results this also writes the scene, the tone curves and the matching state of
// the context.
int32_t KME_GetHighlightShadowY_Old(PlatMemHandle, KmeExpContext* context, const uint32_t* hist2,
                                    const uint32_t* hist3, const uint32_t* histRef, uint32_t count,
                                    int32_t* highlightLevel, int32_t* highlightStartLevel,
                                    int32_t* highlightSlope, int32_t* shadowFullLevel, int32_t* shadowLevel,
                                    int32_t* shadowSlope) {
    if (!context || !hist2 || !hist3 || !histRef) return TOV_INVALID;
    const ToneThresholds t = analyseLight(*context, {hist2, hist3, histRef, count}, context->exposures,
                                          context->matching, context->align.scene);
    *highlightLevel = t.highlight;
    *highlightStartLevel = t.highlightStart;
    *highlightSlope = t.highlightSlope;
    *shadowFullLevel = t.shadowFull;
    *shadowLevel = t.shadow;
    *shadowSlope = t.shadowSlope;
    return TOV_OK;
}

// Reports success for fewer than two frames too, though nothing is matched then.
int32_t KME_CalMatchTable(PlatMemHandle, KmeExpContext* context) {
    if (!context) return TOV_INVALID;
    matchFrames(*context, context->frames, context->exposures, context->matching, context->align);
    return TOV_OK;
}
