// The tables that turn merged light and colours into 8-bit values: contrast, brightness, saturation.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/shot/context.h"
#include "hdr/shot/steps.h"
#include "hdr/shot/tone_gain.h"
#include "hdr/shot/tone_tables.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {

int contrastCurve(int level, double amount) {
    constexpr int kDark = 368, kBright = 2416;  // moved the most, down and up
    // Both parts are tents whose feet don't move: 0 and 736 below, 737 and 4095 above, so they
    // join without a jump. With an amount of 0.1, level 368 drops by 36 to 332 and 2416 rises by
    // 167 to 2583.
    const int moved = level > 2 * kDark
                          ? level + static_cast<int>(amount * (1679 - std::abs(level - kBright)))
                          : level - static_cast<int>(amount * (kDark - std::abs(level - kDark)));
    return clampTo(moved, 0, 4095);
}

// The straight toe meets the power curve at 0.018 and avoids its extreme slope near 0. Since the
// result is turned upside down, a larger gamma gives a larger value, that is, a brighter picture.
int brightnessCurve(int i, int count, double gamma) {
    constexpr double kToe = 0.018;
    const double x = static_cast<double>(i) / count;
    const double y = x <= kToe ? std::pow(kToe, gamma) / kToe * x : std::pow(x, gamma);
    return 4095 - std::min(truncSat<int>(4095 * y + 0.5), 4095);
}

namespace {

using SaturationTable = std::array<uint8_t, 4096>;

// Grey in 12 bits; to8Bits turns it into 128.
constexpr int kNeutral = 2048;

uint8_t to8Bits(int v) { return static_cast<uint8_t>(clampTo(v, 0, 4095) >> 4); }

/// Blends 80 entries between two that are in place.
void ramp(SaturationTable& t, size_t first) {
    // Both ends are read before the loop, because its last step, m = 79, writes over the far one.
    const int from = t[first], rise = t[first + 79] - from;
    for (int m = 1; m < 80; ++m)
        t[first + static_cast<size_t>(m)] = static_cast<uint8_t>(from + m * rise / 80);
}

/// Moves colours away from grey by up to `s` percent of their distance, half-way colours the most, and pale
/// ones twice as far.
void fillSaturation(SaturationTable& t, int s) {
    // In 1/256 of the distance from grey: 101 gives 320, a factor of 1.25, and each further
    // percent adds a quarter.
    const int step = s > 100 ? (s - 100) * 64 + 256 : 0;
    for (int i = 0; i < 4096; ++i) {
        const int n = std::abs(i - kNeutral), side = i < kNeutral ? -1 : 1;
        const int fromEnd = kNeutral - n;
        int moved;
        if (s > 100) {
            // From half-way on, such strong settings push colours right to the end of the range.
            moved = n >= 1024 ? (side < 0 ? 0 : 4095) : i + side * (n * step >> 8);
        } else if (n < 1024) {
            // In the inner half the shift grows with the distance from grey: at s = 50, a distance
            // of 800 becomes 1200.
            moved = i + side * (n * s / 100);
        } else {
            // In the outer half it shrinks again towards the end, so colours aren't pushed out of
            // range. At n = 1024 both rules shift by the same amount. The 1 taken off above grey
            // makes 3072 at s = 100 land on 4095.
            moved = i + side * (fromEnd * s / 100) - (side > 0 ? 1 : 0);
        }
        t[static_cast<size_t>(i)] = to8Bits(moved);
    }
    // Writes over what the first loop put near grey. The cap keeps pale colours at three times
    // their distance at most.
    const int pale = std::min(s, 100);
    for (int n = 1; n < 500; ++n) {
        t[static_cast<size_t>(kNeutral - n)] = to8Bits(kNeutral - n - n * pale / 50);
        t[static_cast<size_t>(kNeutral + n)] = to8Bits(kNeutral + n + n * pale / 50);
    }
    // The two rules don't meet at 500: at s = 50, a distance of 499 goes to 998 but 500 goes to
    // 750. The ramps smooth that step on both sides of grey, and so have to come last.
    ramp(t, 1511);
    ramp(t, 2510);
}

/// For looks with colours beyond nature: one half of the table pushes colours out by a line, the other by a
/// curve that acts on pale ones first.
void fillStrongSaturation(SaturationTable& t, int s, bool lineBelow) {
    const int strong = 4 * s;
    // With s = 25 the line shifts by the distance itself, so 512 moves by 512, while the curve
    // moves it by 223.
    const auto line = [=](int n) { return strong * n / 100; };
    const auto curve = [=](int n) {
        // The factor (1024 - n) brings the shift back to about 1 at the end of the quarter, so the
        // curve has its peak inside it.
        return static_cast<int>((strong * n / 115.0 - 1) * (1024 - n) / 1024 + 1);
    };
    const auto below = [&](int n) { return lineBelow ? line(n) : curve(n); };
    const auto above = [&](int n) { return lineBelow ? curve(n) : line(n); };
    // Each n fills one entry in each quarter of the table, counted from an end or from grey. The
    // borders of the quarters are left out and set below.
    for (int n = 1; n < 1024; ++n) {
        t[static_cast<size_t>(n)] = to8Bits(n - below(n));
        t[static_cast<size_t>(kNeutral - n)] = to8Bits(kNeutral - n - below(n));
        t[static_cast<size_t>(kNeutral + n)] = to8Bits(kNeutral + n + above(n));
        t[static_cast<size_t>(4096 - n)] = to8Bits(4095 - n + above(n));
    }
    // What the line would give at n = 1024; it is used for both halves, whichever of them has the
    // curve.
    const int most = 4096 * s / 100;
    t[0] = 0;
    t[kNeutral] = 128;
    t[1024] = to8Bits(1024 - most);
    t[3072] = to8Bits(3071 + most);
}

}  // namespace

void setContrast(HdrToneTables& tone, int contrast) {
    // The key tells which contrast `toneTable` holds. Whoever changes that table in another way
    // must reset the key, or this return would keep the changed table.
    if (contrast == tone.contrastKey) return;
    // Adding and taking off 1 rounds the amount. As contrastCurve truncates, leaving this out
    // could change single table entries.
    const double amount = (contrast * 0.005 + 1) - 1;
    for (int i = 0; i < 4096; ++i) {
        const int level = contrastCurve(i, amount);
        tone.toneCurve[static_cast<size_t>(i)] = static_cast<uint16_t>(level);
        tone.toneTable[static_cast<size_t>(i)] = static_cast<uint8_t>(level >> 4);
    }
    tone.contrastKey = contrast;
}

std::array<uint8_t, 4096> toneOfLight(const HdrToneTables& tone, const uint8_t* levels) {
    std::array<uint8_t, 4096> curve;
    // The largest index is 16 * 255 = 4080, within the table's 4096 entries.
    for (size_t i = 0; i < curve.size(); ++i) curve[i] = tone.toneTable[size_t{16} * levels[i]];
    return curve;
}

Status setTone(KmeExpContext& c, int width, const __tag_PXFR_OFFSCREEN& out) {
    // From tone level 26 on, contrast and saturation get an extra that starts at 2 and grows by 2
    // per level: level 30 gives 10.
    const int tone = c.shotTone().toneLevel, extra = tone >= 26 ? 2 * tone - 50 : 0;
    const int brightness = c.toneParams.brightnessLevel - (tone >= 26 ? 5 : 0);
    // writeChanges sets blendMode to 1, which is worth 20 more here. With sceneValueB 10,
    // sceneValueA 20, tone level 30 and blendMode set, the sum is 10 + 10 + 10 + 25 = 55.
    const int contrast =
        c.sceneValueB + extra + (c.sceneValueA > 10 ? 10 : 0) + (c.fusion.blendMode ? 25 : 5);
    // If the offsets are large, saturation no longer follows the scene and only tone levels above
    // 50 add some.
    const bool alike = std::abs(c.matching.matchOffsets[0]) + std::abs(c.matching.matchOffsets[1]) < 16;
    const int saturation = alike ? std::max(c.sceneValueA + extra, 0) : std::max(tone - 50, 0);

    c.merged.mergedLumaPitch = width;
    // Must come before KME_SetTonemapDetail, which lays brightness over the contrast that it finds
    // in `toneTable`.
    setContrast(c.tone, contrast);
    // The cap of 100 keeps fillSaturation out of its steep branch for larger values.
    KME_InitSaturationTable(&c, 0, std::min(saturation + c.toneParams.saturationOffset, 100), 0);
    KME_SetTonemapDetail(c.memory, &c, 0, brightness, 0);
    KME_GenerateFillLighrGainLUT(c.tone.toneGainTable.data(), tone, 1024);
    return mapGains(c, out.width, out.height);
}

}  // namespace tov

using namespace tov;

int32_t KME_InitContrastTable(KmeExpContext* context, int32_t, int32_t contrast) {
    if (!context) return TOV_NO_MEMORY;
    setContrast(context->tone, contrast);
    return TOV_OK;
}

int32_t KME_InitBrightnessTable(KmeExpContext* context, int32_t, int32_t brightness, int32_t black,
                                int32_t white, double gamma) {
    if (!context) return TOV_NO_MEMORY;
    auto& curve = context->tone.toneCurve;
    // Nothing to change: the curve is the identity, and `toneTable` keeps the plain contrast along
    // with its key.
    if (brightness == 0 && black == 0 && white == 4096 && std::abs(gamma - 1) < 1e-8) {
        for (size_t i = 0; i < curve.size(); ++i) curve[i] = static_cast<uint16_t>(i);
        return TOV_OK;
    }
    // Opposite settings give reciprocal factors: 10 gives 1.14 and -10 gives 1 / 1.14. The divisor
    // is above 1 for negative brightness, so it can't become 0.
    const double factor = brightness >= 0 ? 1 + 0.014 * brightness : 1 / (1 - 0.014 * brightness);
    // Clamped so that both fills stay inside the table. Wherever the loop runs, white lies above
    // black, so `count` is at least 1.
    const int first = clampTo(black, 0, 4096), end = clampTo(white, first, 4096), count = white - black;
    std::fill(curve.begin(), curve.begin() + first, uint16_t{0});
    std::fill(curve.begin() + end, curve.end(), uint16_t{4095});
    // Counts down from white, as brightnessCurve turns its result upside down; together they give
    // a rising curve. With brightness 0, gamma 1.2 and the full range, entry 2047 becomes 2313.
    for (int i = first; i < end; ++i)
        curve[static_cast<size_t>(i)] =
            static_cast<uint16_t>(brightnessCurve(white - 1 - i, count, factor * gamma));
    // On top of the contrast: the table no longer stands for that alone, and the next run makes it anew.
    const auto plain = context->tone.toneTable;
    // Reads from a copy, since entries already rewritten would otherwise be looked up again.
    for (size_t i = 0; i < curve.size(); ++i) context->tone.toneTable[i] = plain[curve[i]];
    context->tone.contrastKey = HdrToneTables::kNone;
    return TOV_OK;
}

// With white at 4096, a call with brightness and black at 0 and no gammaFlag ends in the identity
// case and leaves `toneTable` alone.
int32_t KME_SetTonemapDetail(PlatMemHandle, KmeExpContext* context, int32_t, int32_t brightness,
                             int32_t black) {
    if (!context) return TOV_NO_MEMORY;
    return KME_InitBrightnessTable(context, 0, brightness, black, 4096,
                                   context->matching.gammaFlag ? 1.2 : 1.0);
}

int32_t KME_InitSaturationTable(KmeExpContext* context, int32_t, int32_t saturation, int32_t) {
    if (!context) return TOV_NO_MEMORY;
    HdrToneTables& tone = context->tone;
    if (saturation == tone.saturationKey) return TOV_OK;
    fillSaturation(tone.saturationTableA, saturation);
    // For this kind of saturation both tables are the same; the strong kind fills them
    // differently.
    tone.saturationTableB = tone.saturationTableA;
    tone.saturationKey = saturation;
    return TOV_OK;
}

int32_t KME_InitSaturationTableVyr(KmeExpContext* context, int32_t, int32_t saturation) {
    if (!context) return TOV_NO_MEMORY;
    // The two tables are counterparts: A has the line below grey and the curve above, B the
    // reverse.
    fillStrongSaturation(context->tone.saturationTableA, saturation, true);
    fillStrongSaturation(context->tone.saturationTableB, saturation, false);
    context->tone.saturationKey = HdrToneTables::kNone;  // not what KME_InitSaturationTable would make
    return TOV_OK;
}

int32_t KME_CalExposureCurve(int32_t, double gain, uint16_t* curve) {
    // A line for the dark quarter, and from there a parabola with the same slope up to white.
    constexpr double kUnit = 70368744177664.0;  // 2^46
    const double less = std::max(1 - gain, 0.0);
    const auto slope = truncSat<int64_t>(std::min(gain, 1.0) * 536870912);
    // Fixed point with 46 bits of fraction. The three terms give gain * i at a quarter of 4095 and
    // exactly white at its end; the half unit in `a` rounds the sum.
    const auto a = truncSat<int64_t>(less * (1.0 / 9) * 4095 * kUnit + kUnit / 2);
    const auto b = truncSat<int64_t>((-less * (17.0 / 9) + 1) * kUnit);
    const auto c = truncSat<int64_t>(less * (16.0 / 9) * kUnit / 4095);
    for (int64_t i = 0; i < 4096; ++i) {
        // A gain of 1 or more leaves the curve straight. With 0.5, entry 1000 becomes 500, while
        // the parabola still climbs to 4095 at the end.
        const int64_t v = gain >= 1  ? i
                          : i < 1024 ? (i * slope + (1 << 28)) >> 29
                                     : (a + b * i + c * i * i) >> 46;
        curve[i] = static_cast<uint16_t>(v);
    }
    return TOV_OK;
}

int32_t KME_TonePreStage(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames,
                         const __tag_PXFR_OFFSCREEN* toneFrames) {
    if (!context || !frames || !toneFrames) return TOV_INVALID;
    // KME_ToneUV resets this picture, so the tables have to be made before it runs.
    if (!context->work.fused) return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(setTone(*context, frames[0].width, toneFrames[0]));
}
