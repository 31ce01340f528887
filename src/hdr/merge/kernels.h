// Merges a stretch of a row from the reference and the frames that have a part in it, in linear light.
//
// Each frame's light goes through a table of its own to a common scale. How much a frame counts is found once
// for four columns, from its weight there and from how far its level is trusted, and runs evenly from one
// group to the next. Where a table can't be right, light comes from the corrected level instead: at the dark
// end of the first frame and at the bright end of the reference.
#pragma once

#include "base/numeric.h"
#include "hdr/merge/rows.h"
#include "hdr/merge/sample.h"

namespace tov {

/// Which of the other frames have a part. The first is the darkest, the second the brightest.
enum Takes { kNone = 0, kFirst = 1, kSecond = 2, kBoth = 3 };

inline constexpr uint32_t kWholeWeight = 32768;

/// The tables of a merge: 256 levels for each frame, 256 weights by level, and reciprocals.
struct MergeTables {
    const uint16_t *first = nullptr, *second = nullptr, *reference = nullptr, *trust = nullptr,
                   *reciprocal = nullptr;

    explicit MergeTables(const uint16_t* t)
        : first(t), second(t + 256), reference(t + 512), trust(t + 768), reciprocal(t + 1024) {}
    /// For a merge in which the reference stands alone.
    static MergeTables onlyReference(const uint16_t* levels) {
        MergeTables t;
        t.reference = levels;
        return t;
    }

  private:
    MergeTables() = default;
};

/// Lines have a value for each column of the picture; those of chroma count at the first column of a pair.
struct MergeLines {
    const int16_t *weight = nullptr, *firstWeight = nullptr, *secondWeight = nullptr;
    const int16_t* darkLuma = nullptr;    ///< corrections of the first frame's dark levels
    const int16_t* brightLuma = nullptr;  ///< of the reference's bright ones
    std::array<const int16_t*, 2> brightChroma{};
    const int16_t* brightWeight = nullptr;  ///< how far those count, 0 to 256
};

struct LightStretch {
    int x0, x1;
    MergeTables tables;
    int shift;                        ///< light is the tables' times 2^(2 - shift)
    const uint16_t* match = nullptr;  ///< light of a corrected level, in quarters
    MergeLines lines{};
    const uint16_t* groups = nullptr;  ///< of the first column; of a single frame also its first sample
    uint32_t* state =
        nullptr;  ///< the weights of the group before: those of the frames, then the reference's
};

/// What a merge in light writes. `gain` counts from x0 on, 1024 leaves light as it is.
struct ToLight {
    using Sample = uint16_t;
    static constexpr bool kMatched = true;

    uint16_t luma(uint32_t light, int) const { return static_cast<uint16_t>(light); }
    uint16_t chroma(uint32_t sum, int, uint16_t) const { return static_cast<uint16_t>(sum >> 9); }
    static uint32_t firstChroma(uint32_t c, int) { return c; }
    static uint32_t secondChroma(uint32_t c) { return c; }
};
/// The first frame's colours go with its light.
struct ToSharedLight : ToLight {
    const int16_t* growth;  ///< of its colours, in 1/256, by its level

    uint32_t firstChroma(uint32_t c, int level) const {
        const int colour = static_cast<int>(c) - 128;
        return clampU8(128 + colour + ((colour * growth[level] + 128) >> 8));
    }
};
/// Without corrections at the ends.
struct ToPlainLight : ToLight {
    static constexpr bool kMatched = false;
};

struct ToneCurves {
    const uint16_t* gain;
    const uint8_t* luma;                   ///< 4096 entries each
    std::array<const uint8_t*, 2> chroma;  ///< of the first and second sample of a pair
};
struct ToTone {
    using Sample = uint8_t;
    static constexpr bool kMatched = true;
    ToneCurves curves;

    uint8_t luma(uint32_t light, int i) const {
        return curves.luma[std::min<uint64_t>(uint64_t{light} * curves.gain[i] >> 12, 4095)];
    }
    uint8_t chroma(uint32_t sum, int k, uint8_t) const {
        return curves.chroma[static_cast<size_t>(k)][sum >> 11];
    }
    static uint32_t firstChroma(uint32_t c, int) { return c; }
    static uint32_t secondChroma(uint32_t c) { return c; }
};
/// The second frame's colours are pulled a quarter of the way to grey.
struct ToToneWithPaleSecond : ToTone {
    static uint32_t secondChroma(uint32_t c) {
        return static_cast<uint32_t>(128 + ((6 * static_cast<int>(c) - 768) >> 3));
    }
};
/// With colours three to four times as strong, most in the shadows.
struct ToColourfulTone : ToTone {
    uint8_t chroma(uint32_t sum, int k, uint8_t luma) const {
        constexpr int kGrey = 8192;
        const int lift = 4096 - 8 * luma;
        const int factor = ((k == 0 ? 600 : 400) * lift >> 10) + 2048;
        const int c = (((static_cast<int>(sum >> 9) - kGrey) * factor) >> 10) + kGrey;
        return curves.chroma[static_cast<size_t>(k)][clampTo(c, 0, 16383) >> 2];
    }
};

/// The frames' weights in a group of four pixels. They run evenly from the last of the group before.
template <int takes>
class GroupWeights {
  public:
    static constexpr int kOthers = (takes & 1) + (takes >> 1);

    explicit GroupWeights(const uint32_t* state) {
        for (int f = 0; f < kOthers; ++f) now_[static_cast<size_t>(f)] = state[f];
    }
    /// `level` is the reference's at the group's last pixel.
    void next(const MergeTables& t, const MergeLines& lines, int x, int level, const uint16_t* first,
              const uint16_t* second) {
        if constexpr (takes != kNone) {
            const auto share = [&](const int16_t* weights, int from) {
                return static_cast<uint32_t>(weights[x] * t.trust[from] + 255) >> 8;
            };
            const std::array<uint32_t, 2> before = now_;
            uint32_t sum = share(lines.weight, level);
            if constexpr (takes & kFirst) sum += now_[0] = share(lines.firstWeight, first[6]);
            if constexpr (takes & kSecond) sum += now_[kOthers - 1] = share(lines.secondWeight, second[6]);
            for (size_t f = 0; f < kOthers; ++f) {
                const uint32_t g = now_[f] *= t.reciprocal[sum],
                               p = before[f] == kNoGroupBefore ? g : before[f];
                pixels_[f] = {(3 * p + g + 2) >> 2, (p + g) >> 1, (p + 3 * g + 2) >> 2, g};
            }
        }
    }
    /// The weighted mean, times 32768, with the weights of pixel i. Values are only asked for where they
    /// count.
    template <class Own, class First, class Second>
    uint32_t mix(size_t i, const Own& own, const First& first, const Second& second) const {
        uint32_t rest = kWholeWeight, sum = 0;
        if constexpr (takes & kFirst) {
            rest -= pixels_[0][i];
            sum += pixels_[0][i] * first();
        }
        if constexpr (takes & kSecond) {
            rest -= pixels_[kOthers - 1][i];
            sum += pixels_[kOthers - 1][i] * second();
        }
        return sum + rest * own();
    }
    void keep(uint32_t* state) const {
        uint32_t rest = kWholeWeight;
        for (int f = 0; f < kOthers; ++f) rest -= state[f] = now_[static_cast<size_t>(f)];
        if constexpr (takes != kNone) state[kOthers] = rest;
    }

  private:
    std::array<uint32_t, 2> now_{};
    std::array<std::array<uint32_t, 4>, 2> pixels_{};
};

namespace detail {

inline uint32_t darkEnd(const LightStretch& s, int level, int column) {
    const uint32_t own = s.tables.first[level];
    if (level > 32) return own;
    const uint32_t matched = 4u * s.match[clampU8(level + s.lines.darkLuma[column])];
    if (level < 16) return matched;
    return (static_cast<uint32_t>(32 - level) * matched + static_cast<uint32_t>(level - 16) * own) >> 4;
}

inline uint32_t brightEnd(const LightStretch& s, int level, int column, int weight) {
    const uint32_t own = s.tables.reference[level];
    if (weight < 1 || level < 192) return own;
    uint32_t matched = 4u * s.match[clampU8(level + s.lines.brightLuma[column])];
    if (level < 224)
        matched =
            (static_cast<uint32_t>(224 - level) * own + static_cast<uint32_t>(level - 192) * matched) >> 5;
    const auto w = static_cast<uint32_t>(weight);
    return ((256 - w) * own + w * matched) >> 8;
}

inline int brightChroma(int chroma, int level, int correction) {
    if (level <= 192) return chroma;
    return clampU8(chroma + (level <= 224 ? ((level - 192) * correction) >> 5 : correction));
}

}  // namespace detail

/// Whole groups: up to three columns beyond x1 are written. Rows begin at x0.
template <class Steps, int takes, class Out>
void mergeLight(const LightStretch s, SampleRow<const uint8_t> reference, SampleRow<typename Out::Sample> to,
                const Out& out) {
    if (s.x0 >= s.x1) return;
    const MergeTables& t = s.tables;
    const uint16_t* group = s.groups;
    GroupWeights<takes> weights(s.state);
    for (int x = s.x0; x < s.x1; x += kMergeGroup) {
        const uint16_t *const first = group, *const second = group + (takes == kBoth ? kFrameInGroup : 0);
        const uint8_t* const luma = reference.luma;
        weights.next(t, s.lines, x, luma[3 * Steps::kLuma], first, second);
        const int bright = !Out::kMatched ? 0 : takes == kSecond ? 256 : s.lines.brightWeight[x];
        for (int k = 0; k < kMergeGroup; ++k) {
            const int level = luma[k * Steps::kLuma];
            const uint32_t light = weights.mix(
                static_cast<size_t>(k), [&] { return detail::brightEnd(s, level, x + k, bright); },
                [&] {
                    const int dark = first[2 * k];
                    return Out::kMatched ? detail::darkEnd(s, dark, x + k) : uint32_t{t.first[dark]};
                },
                [&] { return uint32_t{t.second[second[2 * k]]}; });
            to.luma[k * Steps::kLuma] = out.luma(light >> ((s.shift + 13) & 31), x - s.x0 + k);
        }
        for (int pair = 0; pair < 2; ++pair) {
            const int column = x + 2 * pair, level = luma[2 * pair * Steps::kLuma];
            for (int k = 0; k < 2; ++k) {
                const auto kind = static_cast<size_t>(k);
                const int at = 4 * pair + 2 * k + 1;
                int own = reference.chroma[kind][pair * Steps::kPair];
                if (takes != kSecond && bright > 0)
                    own = detail::brightChroma(own, level, s.lines.brightChroma[kind][column]);
                const uint32_t sum = weights.mix(
                    pair == 0 ? 1 : 3, [&] { return static_cast<uint32_t>(own); },
                    [&] { return out.firstChroma(first[at], first[4 * pair]); },
                    [&] { return Out::secondChroma(second[at]); });
                to.chroma[kind][pair * Steps::kPair] = out.chroma(sum, k, to.luma[2 * pair * Steps::kLuma]);
            }
        }
        reference = from<Steps>(reference, kMergeGroup);
        to = from<Steps>(to, kMergeGroup);
        if constexpr (takes != kNone) group += kGroupSize;
    }
    weights.keep(s.state);
}

}  // namespace tov
