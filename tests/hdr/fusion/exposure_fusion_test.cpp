/*
 * Tests the fusion of three weighted exposures and the tone step that follows it. Planes builds
 * the exposures and weights and calls the C functions, which share their leading arguments, so one
 * helper serves the 8-bit and 16-bit versions. Exact results are asked for where they can be
 * worked out by hand, as for equal exposures or mixing by pixel; elsewhere the tests look at
 * properties such as smooth seams, rising tones or equal answers with and without a pool.
 */
#include "hdr/fusion/exposure_fusion.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "hdr/fusion/adaptive_tone.h"
#include "support/guarded_plane.h"
#include "support/pools.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

using test::GuardedPlane;
using test::Size;

/// Three exposures with random weights, as the C functions take them.
struct Planes {
    int width, height, pitch;
    // Entries 0 to 2 are the exposures and 3 to 5 their weights, in the same order. Rows are five
    // bytes longer than the picture, so that writes beside it show.
    std::vector<std::vector<uint8_t>> data;

    Planes(int w, int h, bool equal, unsigned seed = 3) : width(w), height(h), pitch(w + 5) {
        std::mt19937 random(seed);
        for (int i = 0; i < 6; ++i) {
            data.emplace_back(static_cast<size_t>(pitch) * static_cast<size_t>(h));
            for (uint8_t& v : data.back()) v = static_cast<uint8_t>(i < 3 ? 60 + random() % 100 : random());
            // Copies after the random values are drawn, so the weights are the same whether or not
            // the exposures are equal.
            if (equal && i > 0 && i < 3) data.back() = data.front();
        }
    }
    template <class F, class... Rest>
    std::vector<uint8_t> run(F f, Rest... rest) const {
        // 77 marks bytes that were not written; expectFirst looks for it beside the picture.
        std::vector<uint8_t> out(data[0].size(), 77);
        f(nullptr, data[0].data(), data[1].data(), data[2].data(), out.data(), width, height, pitch,
          data[3].data(), data[4].data(), data[5].data(), 0, rest...);
        return out;
    }
    void expectFirst(const std::vector<uint8_t>& out, int tolerance, const char* what) const {
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < pitch; ++x) {
                const auto i = static_cast<size_t>(y * pitch + x);
                if (x >= width) {
                    ASSERT_EQ(out[i], 77) << what << ": written beside the picture";
                } else {
                    ASSERT_NEAR(out[i], data[0][i], tolerance) << what << ' ' << width << 'x' << height;
                }
            }
    }
};

/// Whatever the weights, a picture fused with itself stays as it is.
TEST(ExposureFusion, KeepsWhatAllExposuresAgreeOn) {
    // Includes sizes of one or two pixels, where there is little or nothing left to halve.
    for (const Size s : {Size{1, 1}, {2, 1}, {1, 9}, {500, 2}, {33, 17}, {64, 64}, {101, 40}}) {
        const Planes equal(s.width, s.height, true);
        equal.expectFirst(equal.run(KME_MultiResolutionFusion, 0, 0), 0, "8 bits");
        equal.expectFirst(equal.run(MultiResolutionFusion_MInt16, 0), 0, "16 bits");
        equal.expectFirst(equal.run(MultiResolutionFusion_MInt16, 3), 0, "16 bits, fewer levels");
    }
}

TEST(ExposureFusion, MixesPixelByPixelOnRequest) {
    Planes p(31, 9, false);
    // With all three weights at 0 there is no mean to take, and the third exposure is wanted
    // instead.
    std::fill_n(p.data[3].begin(), 10, uint8_t{0});
    std::fill_n(p.data[4].begin(), 10, uint8_t{0});
    std::fill_n(p.data[5].begin(), 10, uint8_t{0});
    const auto mean = p.run(KME_MultiResolutionFusion, 1, 0), wide = p.run(MultiResolutionFusion_MInt16, 1);
    for (size_t i = 0; i < mean.size(); ++i) {
        if (i % static_cast<size_t>(p.pitch) >= 31) continue;
        double sum = 0, weights = 0;
        for (size_t k = 0; k < 3; ++k) {
            sum += p.data[k][i] * p.data[k + 3][i];
            weights += p.data[k + 3][i];
        }
        // Rounds to nearest: values 60, 100 and 140 with weights 1, 1 and 2 give 440 / 4 = 110.
        ASSERT_EQ(mean[i], weights > 0 ? std::floor(sum / weights + 0.5) : p.data[2][i]);
        ASSERT_NEAR(wide[i], mean[i], 1);
    }
}

/// Half from a striped exposure, half from a plain one: the stripes end there, but no edge shows.
TEST(ExposureFusion, LeavesNoSeam) {
    Planes p(128, 128, false);
    for (size_t i = 0; i < p.data[0].size(); ++i) {
        // The weights switch from all to nothing at column 64, so mixing by pixel would jump there
        // by 70 or 90 levels.
        const bool left = i % static_cast<size_t>(p.pitch) < 64;
        p.data[0][i] = i / static_cast<size_t>(p.pitch) % 2 ? 70 : 90;
        p.data[1][i] = p.data[2][i] = 160;
        p.data[3][i] = left ? 255 : 0;
        p.data[4][i] = left ? 0 : 255;
        p.data[5][i] = 0;
    }
    for (const auto& out : {p.run(KME_MultiResolutionFusion, 0, 0), p.run(MultiResolutionFusion_MInt16, 0)}) {
        const uint8_t* const row = out.data() + 64 * p.pitch;
        // Neighbours may differ by 12 at most, so the step must be spread over several pixels.
        for (int x = 1; x < 128; ++x) ASSERT_LE(std::abs(row[x] - row[x - 1]), 12) << x;
        // Far from the seam each side must keep its own look: more than 15 of the 20 levels
        // between stripes on the left, almost none on the right.
        EXPECT_GT(std::abs(row[5] - row[5 + p.pitch]), 15);
        EXPECT_LT(std::abs(row[122] - row[122 + p.pitch]), 3);
    }
}

TEST(ExposureFusion, AnswersAlikeWithAndWithoutPool) {
    test::Pool pool;
    const Planes p(77, 53, false);
    Exposures e;
    for (size_t i = 0; i < 3; ++i)
        e[i] = {{p.data[i].data(), 77, 53, p.pitch}, {p.data[i + 3].data(), 77, 53, p.pitch}};
    GuardedPlane<int16_t> one(77, 53), many(77, 53);
    ASSERT_EQ(fuseExposures(nullptr, e, one.plane(), 6), Status::ok);
    ASSERT_EQ(fuseExposures(pool, e, many.plane(), 6), Status::ok);
    EXPECT_EQ(one.pixels(), many.pixels());
}

TEST(ExposureFusion, RaisesDarkAndLowersBrightLevels) {
    const auto& t = fusionContrastTable();
    // The ends and the middle stay fixed. Level 64 is raised by 16 and level 192 lowered by 16,
    // which leaves less contrast between them and more outside.
    const std::pair<size_t, int> cases[] = {{0, 0},     {32, 40},   {64, 80},   {96, 104}, {127, 127},
                                            {128, 128}, {160, 152}, {192, 176}, {255, 255}};
    for (const auto& [level, wanted] : cases) EXPECT_EQ(t[level], wanted) << level;
}

TEST(AdaptiveTone, StretchesBetweenBlackAndWhite) {
    GuardedPlane<int16_t> ramp(256, 16);
    GuardedPlane<uint16_t> out(256, 16);
    for (int y = 0; y < 16; ++y)
        for (int x = 0; x < 256; ++x) ramp.plane().at(x, y) = static_cast<int16_t>(16 * (40 + x * 160 / 255));
    adaptTone(nullptr, ramp.view(), {}, out);
    EXPECT_LT(out.plane().at(0, 0), 16 * 40);
    // Starts below any output, so the first comparison holds; from there on the row may not fall.
    int last = -1;
    for (int x = 0; x < 256; ++x) {
        ASSERT_GE(out.plane().at(x, 3), last);
        last = out.plane().at(x, 3);
    }
    GuardedPlane<uint16_t> open(256, 16), contrasty(256, 16);
    adaptTone(nullptr, ramp.view(), {.midtone = 100}, open);
    adaptTone(nullptr, ramp.view(), {.contrast = 100}, contrasty);
    EXPECT_NE(open.pixels(), out.pixels());
    // Column 60 holds level 77 and column 250 level 196: more contrast must darken the one and
    // brighten the other.
    EXPECT_LT(contrasty.plane().at(60, 0), out.plane().at(60, 0));
    EXPECT_GT(contrasty.plane().at(250, 0), out.plane().at(250, 0));
}

/// Exposures that agree leave the tone alone to act, with the settings of a host's record.
TEST(AdaptiveTone, EndsTheFusionWithSixteenBits) {
    // The output pitch in bytes: 53 values of two bytes, three more than the width. Indexing by
    // value therefore halves it.
    constexpr int kShort = 2 * (50 + 3);
    const Planes equal(50, 40, true);
    GuardedPlane<int16_t> fused(50, 40);
    for (int y = 0; y < 40; ++y)
        for (int x = 0; x < 50; ++x)
            fused.plane().at(x, y) =
                static_cast<int16_t>(16 * equal.data[0][static_cast<size_t>(y * equal.pitch + x)]);
    // The tone settings are the last four entries, 7 to 10, in the order of AdaptiveTone. Without
    // a record its defaults apply.
    const int32_t settings[11] = {0, 0, 0, 0, 0, 0, 0, 20, 60, 40, 80};
    for (const int32_t* host : {static_cast<const int32_t*>(nullptr), settings})
        for (int mode : {0, 1, 2}) {
            GuardedPlane<uint16_t> wanted(50, 40);
            adaptTone(nullptr, fused.view(), host ? AdaptiveTone{20, 60, 40, 80} : AdaptiveTone{}, wanted);
            std::vector<uint16_t> out(kShort / 2 * 40);
            const auto& d = equal.data;
            MultiResolutionFusion_MInt16_SHORT(nullptr, d[0].data(), d[1].data(), d[2].data(), out.data(),
                                               kShort, 50, 40, equal.pitch, d[3].data(), d[4].data(),
                                               d[5].data(), 0, mode, 0, 0, host, 0, nullptr);
            for (int y = 0; y < 40; ++y)
                for (int x = 0; x < 50; ++x)
                    ASSERT_EQ(out[static_cast<size_t>(y * kShort / 2 + x)], wanted.plane().at(x, y)) << mode;
        }
}

}  // namespace
}  // namespace tov
