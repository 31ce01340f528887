/*
 * Checks the kernels that merge up to three frames against plain integer arithmetic. A seeded
 * Scene supplies levels, corrections, weights and curves, and each output sample is compared with
 * a mean worked out here. The first test goes through check, where weights add to 256 and the mean
 * is one of levels; the second goes through checkLight, which turns levels into light by a table,
 * shares 32768 among the frames and applies a gain. Expectations read the Scene by absolute column
 * while the kernels' rows begin at column kFrom, so both ways of counting must stay in step.
 */
#include "hdr/merge/level_kernels.h"

#include <gtest/gtest.h>

#include "support/hdr/merge_rows.h"

namespace tov {
namespace {

using test::callWith;

// kFrom has to be a multiple of four, because groups are found by x & ~3.
constexpr int kColumns = 64, kFrom = 4;
template <class T>
using Line = std::array<T, kColumns + 4>;

// One generator feeds all fills in turn, so a fill put in the middle changes every value drawn
// after it. Two weights of at most 128 leave the reference at least 256 - 128 - 128 = 0, so no
// share is negative.
struct Scene {
    explicit Scene(uint32_t seed) {
        std::mt19937 random(seed);
        const auto fill = [&](auto& line, int low, int high) {
            for (auto& v : line)
                v = static_cast<std::decay_t<decltype(v)>>(std::uniform_int_distribution(low, high)(random));
        };
        for (size_t f = 0; f < 3; ++f) {
            fill(level[f], 0, 255);
            fill(luma[f], 180, 330);
            fill(weight[f], 0, 128);
            for (size_t k = 0; k < 2; ++k) {
                fill(chroma[f][k], 0, 255);
                fill(shift[k][f], -40, 40);
            }
        }
        fill(lumaCurve, 0, 255);
        fill(chromaCurve, 0, 255);
        fill(tables, 0, 16383);
        // Both loops overwrite part of the fill above and must follow it. checkLight writes the
        // 256 out as a factor, so the two change together. From 1024 on, entry 1024 + n is 32768 /
        // n, for instance 182 for n = 180; n = 0 is set apart to avoid the division.
        for (size_t i = 768; i < 1024; ++i) tables[i] = 256;
        for (size_t i = 1024; i < tables.size(); ++i)
            tables[i] = static_cast<uint16_t>(i == 1024 ? 0 : 32768 / (i - 1024));
        fill(gain, 600, 1500);
        // A group of four columns takes 16 entries, eight for each frame, with levels at even
        // places and chroma at odd ones. For x = 4, f = 2, k = 3 the level goes to 16 + 8 + 6 =
        // 30, and chroma of kind 1 from place 7 / 2 = 3 goes to 31.
        for (size_t x = 0; x + 3 < kColumns; x += 4)
            for (size_t f = 1; f < 3; ++f)
                for (size_t k = 0; k < 4; ++k) {
                    groups[4 * x + 8 * (f - 1) + 2 * k] = level[f][x + k];
                    groups[4 * x + 8 * (f - 1) + 2 * k + 1] = chroma[f][k % 2][(x + k) / 2];
                }
    }
    /// Of the reference, the first and the second frame.
    std::array<Line<uint8_t>, 3> level;
    std::array<std::array<Line<uint8_t>, 2>, 3> chroma;
    std::array<Line<int16_t>, 3> luma, weight;
    std::array<std::array<Line<int16_t>, 3>, 2> shift;
    std::array<uint8_t, 4096> lumaCurve, chromaCurve;
    std::array<uint16_t, 2048> tables;
    Line<uint16_t> gain;
    std::array<uint16_t, 4 * kColumns> groups{};
};

int clamp(int v, int most) { return v < 0 ? 0 : v > most ? most : v; }

/// The weighted mean of corrected levels at one place. Corrections and weights come from columns of their
/// own.
int meanLuma(const Scene& s, std::array<int, 3> w, int x, int at) {
    // A correction of 256 changes nothing. Level 100 with 266 in every frame gives 256 * 110 >> 4
    // = 1760, which is 16 times 110. Clamping waits until after the sum, so a frame that falls
    // below zero still pulls the mean down.
    int sum = 0;
    for (size_t f = 0; f < 3; ++f)
        sum += w[f] * (s.level[f][static_cast<size_t>(x)] + s.luma[f][static_cast<size_t>(at)] - 256);
    return clamp(sum >> 4, 4095);
}
// Here each frame is clamped before it is weighted, so the index is at most 256 * 255 >> 4 = 4080
// and needs no clamp of its own. Samples are found by x / 2, shifts by the full column.
int meanChroma(const Scene& s, std::array<int, 3> w, size_t kind, int x, int at) {
    int sum = 0;
    for (size_t f = 0; f < 3; ++f)
        sum += w[f] * clamp(s.chroma[f][kind][static_cast<size_t>(x / 2)] +
                                s.shift[kind][f][static_cast<size_t>(at)],
                            255);
    return s.chromaCurve[static_cast<size_t>(sum >> 4)];
}

// What is expected of one function: where it reads weights and corrections, whether luma passes
// the curve, and which frames have a share. A frame that is not taken counts as weight 0, and its
// part falls to the reference.
struct Role {
    const char* name;
    LevelRule rule;
    std::array<bool, 3> takes;
    bool ofReference = false;  ///< the weight line is the reference's
};

template <class Steps, int planes, class Call>
void check(const Scene& s, const Role& role, const Call& call) {
    // Rows and state are made anew for each flag, so nothing carries over from the first run to
    // the second.
    for (int flags : {0, 1}) {
        test::Row<Steps, planes, uint8_t> from(kColumns), out(kColumns + 8);
        for (int x = kFrom; x < kColumns; ++x) {
            from.y(x - kFrom) = s.level[0][static_cast<size_t>(x)];
            for (int k = 0; k < 2; ++k)
                from.chroma(k, x - kFrom) = s.chroma[0][static_cast<size_t>(k)][static_cast<size_t>(x / 2)];
        }
        uint32_t state[3] = {};
        call(flags, from, out, state);
        const auto weights = [&](int x) -> std::array<int, 3> {
            const auto i = static_cast<size_t>(x);
            const int first = role.takes[1] ? s.weight[1][i] : 0;
            int second = role.takes[2] ? s.weight[2][i] : 0;
            // A 100 in the line gives the second frame 156 and leaves the reference 256 - 0 - 156
            // = 100.
            if (role.ofReference) second = 256 - s.weight[2][i];
            return {256 - first - second, first, second};
        };
        for (int x = kFrom; x < kColumns; ++x) {
            // For x = 6, a rule by groups reads column 4. A rule by pixels reads column 6 for
            // luma, but for chroma, which two columns share, it takes the correction from column 6
            // and the weight from column 7.
            const int group = x & ~3, pair = x & ~1;
            const int level = meanLuma(s, weights(role.rule.weightPerPixel ? x : group), x,
                                       role.rule.correctionPerPixel ? x : group);
            ASSERT_EQ(out.y(x - kFrom),
                      role.rule.lumaCurve ? s.lumaCurve[static_cast<size_t>(level)] : level >> 4)
                << role.name << " at " << x;
            for (size_t k = 0; k < 2; ++k)
                ASSERT_EQ(out.chroma(static_cast<int>(k), x - kFrom),
                          flags ? 77
                                : meanChroma(s, weights(role.rule.weightPerPixel ? pair + 1 : group), k, x,
                                             role.rule.correctionPerPixel ? pair : group))
                    << role.name << " at " << x;
        }
    }
}

TEST(LevelKernels, ShowTheMeanOfCorrectedLevels) {
    const Scene s(3);
    // Skips 16 entries to the group of column kFrom. Weights, corrections and shifts are passed
    // from column 0 instead.
    const uint16_t* const g = s.groups.data() + 4 * kFrom;
    const uint8_t *const y = s.lumaCurve.data(), *const c = s.chromaCurve.data();
    const auto l = [&](size_t f) { return s.luma[f].data(); };
    const auto d = [&](size_t k, size_t f) { return s.shift[k][f].data(); };
    const auto w = [&](size_t f) { return s.weight[f].data(); };
    Line<int16_t> line{};
    std::copy(s.level[0].begin(), s.level[0].end(), line.begin());
    const int16_t* const own = line.data();
    const std::array<bool, 3> all = {true, true, true}, first = {true, true, false},
                              second = {true, false, true}, none = {true, false, false};

    check<PairSteps, 2>(s, {"three", kCorrectedPixels, all},
                        [&](int flags, auto& from, auto& out, uint32_t* state) {
                            callWith(KME_CombineNV21NV12_mergecombine_matchnew, kFrom, flags, kColumns, own,
                                     from.c0.data(), g, w(1), w(2), l(0), l(1), l(2), d(0, 0), d(0, 1),
                                     d(0, 2), d(1, 0), d(1, 1), d(1, 2), y, c, &out, state);
                        });
    // Adding 8 * (frame - 1) steps over the first frame's entries, so the function finds its own
    // frame at the start of each group.
    const auto one = [&](auto function, int frame) {
        return [=](int flags, auto& from, auto& out, uint32_t* state) {
            const auto f = static_cast<size_t>(frame);
            callWith(function, kFrom, flags, kColumns, own, from.c0.data(), g + 8 * (frame - 1), w(f), l(0),
                     l(f), d(0, 0), d(0, f), d(1, 0), d(1, f), y, c, &out, state);
        };
    };
    check<PairSteps, 2>(s, {"first", kByPixel, first}, one(KME_CombineNV21NV12_mergecombine2_matchnew, 1));
    check<PairSteps, 2>(s, {"front", kCorrectedPixelsToCurve, first},
                        one(KME_CombineNV21NV12_mergecombine2_matchnew_front, 1));
    check<PairSteps, 2>(s, {"second", kByPixel, second, true},
                        one(KME_CombineNV21NV12_mergecombine2_match2new, 2));
    check<PairSteps, 2>(s, {"alone", kCorrectedPixels, none},
                        [&](int flags, auto& from, auto& out, uint32_t*) {
                            callWith(KME_CombineNV21NV12_mergecombine3_matchnew, kFrom, flags, kColumns, own,
                                     from.c0.data(), l(0), d(0, 0), d(1, 0), y, c, &out);
                        });

    const LevelCorrections ofReference = {{l(0)}, {{{d(0, 0)}, {d(1, 0)}}}};
    // The rule cannot be deduced from the arguments, so the calls below have to name operator() to
    // give it.
    const auto atOnce = [&]<LevelRule rule>(const char* name) {
        check<PairSteps, 2>(s, {name, rule, none}, [&](int flags, auto& from, auto& out, uint32_t*) {
            correctLevels<NV21NV12, rule>(
                {kFrom, kColumns, flags != 0, nullptr, {}, ofReference, y, c, nullptr},
                rowOf<const uint8_t>(from.luma.data(), from.c0.data()),
                rowOf(out.luma.data(), out.c0.data()));
        });
    };
    atOnce.operator()<kByPixel>("alone, at once");
    atOnce.operator()<kByPixelToCurve>("alone, at once, to the curve");
    atOnce.operator()<kByGroup>("alone, at once, by groups");

    check<PlanarSteps, 3>(s, {"I420 three", kByGroup, all},
                          [&](int flags, auto& from, auto& out, uint32_t* state) {
                              callWith(KME_CombineI420_mergecombine_matchnew, kFrom, flags, kColumns, &from,
                                       g, w(1), w(2), l(0), l(1), l(2), d(0, 0), d(0, 1), d(0, 2), d(1, 0),
                                       d(1, 1), d(1, 2), y, c, &out, state);
                          });
    const auto planar = [&](auto function, int frame) {
        return [=](int flags, auto& from, auto& out, uint32_t* state) {
            const auto f = static_cast<size_t>(frame);
            callWith(function, kFrom, flags, kColumns, &from, g + 8 * (frame - 1), w(f), l(0), l(f), d(0, 0),
                     d(0, f), d(1, 0), d(1, f), y, c, &out, state);
        };
    };
    check<PlanarSteps, 3>(s, {"I420 first", kByGroup, first},
                          planar(KME_CombineI420_mergecombine2_matchnew, 1));
    // Unlike the NV21 function for the second frame, this one reads w(2) as the second frame's own
    // weight.
    check<PlanarSteps, 3>(s, {"I420 second", kByGroup, second},
                          planar(KME_CombineI420_mergecombine2_match2new, 2));
    check<PlanarSteps, 3>(s, {"I420 alone", kByGroup, none},
                          [&](int flags, auto& from, auto& out, uint32_t*) {
                              callWith(KME_CombineI420_mergecombine3_matchnew, kFrom, flags, kColumns, &from,
                                       l(0), d(0, 0), d(1, 0), y, c, &out);
                          });
}

/// One group of the light of corrected levels, whose weights have been the same before.
template <class Steps, int planes, class All, class One, class Alone>
void checkLight(All* all, One* first, One* second, Alone* alone) {
    // Merges columns 4 to 7 alone, with weights and corrections from column kFrom. The gain counts
    // differently: its entry 0 belongs to column kFrom.
    Scene s(8);
    constexpr int kShift = 1;
    const uint16_t* const t = s.tables.data();
    const auto l = [&](size_t f) { return s.luma[f].data(); };
    const auto d = [&](size_t k, size_t f) { return s.shift[k][f].data(); };
    const auto w = [&](size_t f) { return s.weight[f].data(); };
    const uint16_t* const g = s.groups.data() + 4 * kFrom;
    const uint8_t *const y = s.lumaCurve.data(), *const c = s.chromaCurve.data();
    test::Row<Steps, planes, uint8_t> from(kColumns), out(kColumns);
    for (int x = 0; x < 4; ++x) {
        from.y(x) = s.level[0][static_cast<size_t>(kFrom + x)];
        for (int k = 0; k < 2; ++k)
            from.chroma(k, x) = s.chroma[0][static_cast<size_t>(k)][static_cast<size_t>((kFrom + x) / 2)];
    }
    const auto expect = [&](std::array<bool, 3> takes) {
        std::array<int64_t, 3> share{};
        int64_t sum = 0;
        for (size_t f = 0; f < 3; ++f)
            if (takes[f]) sum += share[f] = (s.weight[f][kFrom] * 256 + 255) / 256;
        if (!takes[1] && !takes[2]) sum = share[0] = 1;
        // The division rounds down and the reference takes the remainder. Weights 100, 50 and 30
        // add to 180, the factor is 182, the others get 9100 and 5460, and the reference gets
        // 18208 rather than 18200.
        for (size_t f = 1; f < 3; ++f) share[f] *= 32768 / sum;
        share[0] = 32768 - share[1] - share[2];
        for (int x = 0; x < 4; ++x) {
            int64_t light = 0;
            for (size_t f = 0; f < 3; ++f)
                light += share[f] *
                         s.tables[static_cast<size_t>(
                             256 + clamp(s.level[f][static_cast<size_t>(kFrom + x)] + s.luma[f][kFrom] - 256,
                                         255))];
            // A mean light of 3000 becomes 6000 after the shift by 14, and a gain of 1000 makes it
            // 6000 * 1000 >> 12 = 1464. Large light and gain exceed the curve, hence the limit of
            // 4095.
            light = (light >> (13 + kShift)) * s.gain[static_cast<size_t>(x)] >> 12;
            EXPECT_EQ(out.y(x), s.lumaCurve[static_cast<size_t>(std::min<int64_t>(light, 4095))]) << x;
            for (size_t k = 0; k < 2; ++k) {
                int64_t colour = 0;
                for (size_t f = 0; f < 3; ++f)
                    colour += share[f] * clamp(s.chroma[f][k][static_cast<size_t>((kFrom + x) / 2)] +
                                                   s.shift[k][f][kFrom],
                                               255);
                EXPECT_EQ(out.chroma(static_cast<int>(k), x),
                          s.chromaCurve[static_cast<size_t>(colour >> 11)])
                    << x;
            }
        }
    };
    /// Weights run from those of the group before, so it is merged twice.
    uint32_t state[3] = {0, 0, 32768};
    for (int i = 0; i < 2; ++i)
        callWith(all, kFrom, 0, kFrom + 4, &from, t, kShift, g, w(0), w(1), w(2), l(0), l(1), l(2), d(0, 0),
                 d(0, 1), d(0, 2), d(1, 0), d(1, 1), d(1, 2), state, s.gain.data(), y, c, &out);
    expect({true, true, true});
    // The state still holds what the merge before left, so each function again needs one call to
    // move away from it and a second to start from its own weights.
    for (size_t f : {1u, 2u}) {
        for (int i = 0; i < 2; ++i)
            callWith(f == 1 ? first : second, kFrom, 0, kFrom + 4, &from, t, kShift, g + 8 * (f - 1), w(0),
                     w(f), l(0), l(f), d(0, 0), d(0, f), d(1, 0), d(1, f), state, s.gain.data(), y, c, &out);
        expect({true, f == 1, f == 2});
    }
    callWith(alone, kFrom, 0, kFrom + 4, &from, t, kShift, l(0), d(0, 0), d(1, 0), s.gain.data(), y, c, &out);
    expect({true, false, false});
}

TEST(LevelKernels, MergeTheLightOfCorrectedLevels) {
    checkLight<PairSteps, 2>(
        KME_CombineLPI422H_mergecombine_matchnew, KME_CombineLPI422H_mergecombine2_matchnew,
        KME_CombineLPI422H_mergecombine2_match2new, KME_CombineLPI422H_mergecombine3_matchnew);
    checkLight<PackedSteps, 1>(
        KME_CombineYUYV422_mergecombine_matchnew, KME_CombineYUYV422_mergecombine2_matchnew,
        KME_CombineYUYV422_mergecombine2_match2new, KME_CombineYUYV422_mergecombine3_matchnew);
}

}  // namespace
}  // namespace tov
