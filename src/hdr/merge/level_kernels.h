// Merges a stretch of a row from frames whose levels are corrected to the finished picture's first, so that
// their mean is the picture. Or, for layouts that merge in light, from the light of the corrected levels.
#pragma once

#include "base/independent.h"
#include "hdr/merge/kernels.h"

namespace tov {

/// By frame: reference, first, second. Corrections of luma are 256 too large.
struct LevelCorrections {
    std::array<const int16_t*, 3> luma{};
    std::array<std::array<const int16_t*, 3>, 2> chroma{};  ///< of the first and second sample of a pair
};

struct LevelStretch {
    int x0, x1;
    bool lumaOnly;
    const uint16_t* groups;
    std::array<const int16_t*, 3> weights;  ///< of 256, by frame
    LevelCorrections corrections;
    const uint8_t *lumaCurve, *chromaCurve;  ///< 4096 entries each
    uint32_t* state;                         ///< receives the last weights; may be null
};

/// Where weights and corrections are read: at each pixel, or once for a group.
struct LevelRule {
    bool weightPerPixel = false, correctionPerPixel = false, lumaCurve = false;
    bool restIsSecond = false;  ///< the second frame alone gets what the reference's weight leaves
};
inline constexpr LevelRule kByGroup = {.lumaCurve = true}, kCorrectedPixels = {.correctionPerPixel = true},
                           kCorrectedPixelsToCurve = {.correctionPerPixel = true, .lumaCurve = true},
                           kByPixel = {.weightPerPixel = true, .correctionPerPixel = true},
                           kByPixelToCurve = {true, true, true},
                           kByPixelRestIsSecond = {true, true, false, true};

/// `luma(i)` is the reference's level i columns from x0 on; its chroma begins at x0, and so does `to`.
template <class Steps, int takes, LevelRule rule, class Luma>
void mergeLevels(const LevelStretch s, const Luma luma, SampleRow<const uint8_t> reference,
                 SampleRow<uint8_t> to) {
    const LevelCorrections& corrections = s.corrections;
    const uint16_t* group = s.groups;
    struct Weights {
        int own, first, second;
    };
    const auto weightsAt = [&](int x) -> Weights {
        const int first = takes & kFirst ? s.weights[1][x] : 0;
        const int second = !(takes & kSecond)  ? 0
                           : rule.restIsSecond ? 256 - s.weights[0][x]
                                               : s.weights[2][x];
        return {256 - first - second, first, second};
    };
    for (int x = s.x0; x < s.x1; x += kMergeGroup) {
        const uint16_t *const first = group, *const second = group + (takes == kBoth ? kFrameInGroup : 0);
        const Weights once = weightsAt(x);
        for (int k = 0; k < kMergeGroup; ++k) {
            const Weights w = rule.weightPerPixel ? weightsAt(x + k) : once;
            const int at = rule.correctionPerPixel ? x + k : x;
            int sum = w.own * (luma(x - s.x0 + k) + corrections.luma[0][at] - 256);
            if constexpr (takes & kFirst) sum += w.first * (first[2 * k] + corrections.luma[1][at] - 256);
            if constexpr (takes & kSecond) sum += w.second * (second[2 * k] + corrections.luma[2][at] - 256);
            const int level = clampTo(sum >> 4, 0, 4095);
            to.luma[k * Steps::kLuma] =
                rule.lumaCurve ? s.lumaCurve[level] : static_cast<uint8_t>(level >> 4);
        }
        for (int pair = 0; pair < 2 && !s.lumaOnly; ++pair) {
            const Weights w = rule.weightPerPixel ? weightsAt(x + 2 * pair + 1) : once;
            const int at = rule.correctionPerPixel ? x + 2 * pair : x;
            for (int k = 0; k < 2; ++k) {
                const auto kind = static_cast<size_t>(k);
                const auto& shift = corrections.chroma[kind];
                const int i = 4 * pair + 2 * k + 1;
                int sum = w.own * clampU8(reference.chroma[kind][pair * Steps::kPair] + shift[0][at]);
                if constexpr (takes & kFirst) sum += w.first * clampU8(first[i] + shift[1][at]);
                if constexpr (takes & kSecond) sum += w.second * clampU8(second[i] + shift[2][at]);
                to.chroma[kind][pair * Steps::kPair] = s.chromaCurve[clampTo(sum >> 4, 0, 4095)];
            }
        }
        if (s.state) {
            int i = 0;
            if constexpr (takes & kFirst) s.state[i++] = static_cast<uint32_t>(once.first);
            if constexpr (takes & kSecond) s.state[i++] = static_cast<uint32_t>(once.second);
            if constexpr (takes != kNone) s.state[i] = static_cast<uint32_t>(once.own);
        }
        reference = from<Steps>(reference, kMergeGroup);
        to = from<Steps>(to, kMergeGroup);
        if constexpr (takes != kNone) group += kGroupSize;
    }
}

/// The same for the reference alone, with levels as they are: most of a picture. `to` may be the reference
/// itself.
template <class Steps, LevelRule rule>
void correctLevels(const LevelStretch& s, const SampleRow<const uint8_t>& reference,
                   const SampleRow<uint8_t>& to) {
    constexpr int kEach = rule.correctionPerPixel ? 1 : kMergeGroup;  // columns that share a correction
    // Bytes that are written could be anything, also the pointers in these records.
    const auto correct = [](const uint8_t* own, uint8_t* out, const int16_t* luma, int columns,
                            const uint8_t* curve) {
        if constexpr (rule.lumaCurve) {
            for (int i = 0; i < columns; ++i)
                out[i * Steps::kLuma] =
                    curve[clampTo(16 * (own[i * Steps::kLuma] + luma[i & -kEach] - 256), 0, 4095)];
            return;
        }
        TOV_INDEPENDENT
        for (int i = 0; i < columns; ++i)
            out[i * Steps::kLuma] = clampU8(own[i * Steps::kLuma] + luma[i & -kEach] - 256);
    };
    const auto recolour = [](const uint8_t* own, uint8_t* out, const int16_t* shift, const uint8_t* curve,
                             int pairs) {
        for (int i = 0; i < pairs; ++i)
            out[i * Steps::kPair] = curve[16 * clampU8(own[i * Steps::kPair] + shift[2 * i & -kEach])];
    };
    const int columns = roundUp(s.x1 - s.x0, kMergeGroup);
    correct(reference.luma, to.luma, s.corrections.luma[0] + s.x0, columns, s.lumaCurve);
    for (size_t kind = 0; kind < 2 && !s.lumaOnly; ++kind)
        recolour(reference.chroma[kind], to.chroma[kind], s.corrections.chroma[kind][0] + s.x0, s.chromaCurve,
                 columns / 2);
}

/// The same frames in light: corrected levels go through the table of the second frame. Of `s`, match and the
/// matching lines aren't read. Corrections are read once for a group.
template <class Steps, int takes>
void mergeCorrectedLight(const LightStretch s, const LevelCorrections corrections,
                         SampleRow<const uint8_t> reference, SampleRow<uint8_t> to, const ToTone& out) {
    if (s.x0 >= s.x1) return;
    const uint16_t* group = s.groups;
    GroupWeights<takes> weights(s.state);
    for (int x = s.x0; x < s.x1; x += kMergeGroup) {
        const uint16_t *const first = group, *const second = group + (takes == kBoth ? kFrameInGroup : 0);
        weights.next(s.tables, s.lines, x, reference.luma[3 * Steps::kLuma], first, second);
        const auto light = [&](int level, size_t frame) -> uint32_t {
            return s.tables.second[clampU8(level + corrections.luma[frame][x] - 256)];
        };
        for (int k = 0; k < kMergeGroup; ++k) {
            const uint32_t sum = weights.mix(
                static_cast<size_t>(k), [&] { return light(reference.luma[k * Steps::kLuma], 0); },
                [&] { return light(first[2 * k], 1); }, [&] { return light(second[2 * k], 2); });
            to.luma[k * Steps::kLuma] = out.luma(sum >> ((s.shift + 13) & 31), x - s.x0 + k);
        }
        for (int i = 0; i < 4; ++i) {
            const int pair = i / 2, k = i % 2, at = 4 * pair + 2 * k + 1;
            const auto kind = static_cast<size_t>(k);
            const auto colour = [&](int c, size_t frame) -> uint32_t {
                return clampU8(c + corrections.chroma[kind][frame][x]);
            };
            const uint32_t sum = weights.mix(
                pair == 0 ? 1 : 3, [&] { return colour(reference.chroma[kind][pair * Steps::kPair], 0); },
                [&] { return colour(first[at], 1); }, [&] { return colour(second[at], 2); });
            to.chroma[kind][pair * Steps::kPair] = out.chroma(sum, k, 0);
        }
        reference = from<Steps>(reference, kMergeGroup);
        to = from<Steps>(to, kMergeGroup);
        if constexpr (takes != kNone) group += kGroupSize;
    }
    weights.keep(s.state);
}

}  // namespace tov
