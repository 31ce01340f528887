/*
 * Checks how bright points are painted as discs or trails onto a picture that is already blurred.
 * Night sets up a dark picture with lights, renderHighlights adds them to blurLuma and blurChroma,
 * and Plain computes the same result spot by spot for an exact comparison. Luma coverage is
 * gathered first; chroma uses gains and coverage averaged to half the size. The remaining tests
 * look at single properties: radius, direction, saturation and how far colours reach.
 */
#include "engine/refocus/highlights.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <random>
#include <vector>

#include "engine/refocus/kernel_setup.h"
#include "engine/refocus/layer_passes.h"
#include "engine/refocus/level_table.h"
#include "mat/scale.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

// Copies the pixels as one run, so it expects images whose rows follow each other without padding.
std::vector<uint8_t> bytes(const ImageMat& m) {
    return {m.data, m.data + m.total() * matElementSize(m.type)};
}

/// A dark picture, blurred already, to which lights are added.
struct Night {
    Night(int width, int height, int levels) {
        r.settings.refocusMethod = 1;
        r.blurLevelMin = 2;
        r.blurLevelMax = 250;
        EXPECT_EQ(setupKernels(r, levels), Status::ok);
        for (ImageMat* m : {&r.workLuma, &r.blurLuma, &r.blurLevelMap, &r.lightGains}) {
            matCreate(*m, height, width, kU8);
            matSetTo(*m, {});
        }
        // 128 is neutral in both channels, so any other value in blurChroma comes from a painted
        // light.
        for (ImageMat* m : {&r.workChroma, &r.blurChroma}) {
            matCreate(*m, height / 2, width / 2, kU8C2);
            matSetTo(*m, {{128, 128}});
        }
    }
    // Only the sharp picture gets the bright pixel. blurLuma stays dark there, so what shows up in
    // it later was painted.
    void light(int x, int y, int level, int gain) {
        r.lightGains.row(y)[x] = static_cast<uint8_t>(gain);
        r.blurLevelMap.row(y)[x] = static_cast<uint8_t>(level);
        r.workLuma.row(y)[x] = 255;
    }
    /// Lights, pixels and colours at random.
    void scatter(unsigned seed, int oneIn) {
        std::mt19937 random(seed);
        // Returns 0 to n inclusive. The shift keeps the 32 random bits within a positive int
        // before the remainder is taken.
        const auto upTo = [&](int n) { return static_cast<int>(random() >> 4) % (n + 1); };
        for (int y = 0; y < r.workLuma.rows; ++y)
            for (int x = 0; x < r.workLuma.cols; ++x) {
                // upTo includes its limit, so one pixel in oneIn + 1 gets a light: half of them
                // when oneIn is 1.
                if (upTo(oneIn) == 0) light(x, y, upTo(255), 2 + upTo(88));
                // This replaces the 255 that light() wrote, so spots carry colours of any
                // brightness. Both pictures start with the same luma.
                r.workLuma.row(y)[x] = r.blurLuma.row(y)[x] = static_cast<uint8_t>(upTo(255));
            }
        for (const ImageMat* m : {&r.workChroma, &r.blurChroma})
            for (int i = 0; i < 2 * m->total(); ++i) m->data[i] = static_cast<uint8_t>(upTo(255));
    }

    RefocusObject r;
};

/// What renderHighlights must paint, spot by spot over the whole picture.
struct Plain {
    const RefocusObject& r;
    int gain;

    template <class Paint>
    void forEachCell(Plane<const uint8_t> gains, int scale, int kernels, bool squares, Paint paint) const {
        // The level range is divided evenly among the kernels, while the table's last index is
        // held below the number of kernel images.
        const float step = static_cast<float>(r.blurLevelMax - r.blurLevelMin) / static_cast<float>(kernels);
        const auto table = resampleTableQ14b(r.maxBlurLevelByte, r.blurLevelMin,
                                             std::min(kernels, r.kernelImages.count - 1), step);
        for (int sy = 0; sy < gains.height; ++sy)
            for (int sx = 0; sx < gains.width; ++sx) {
                // Gains of 0 and 1 paint nothing.
                if (gains.at(sx, sy) < 2) continue;
                // Levels exist at full size only, so a spot of the half-size plane looks its level
                // up at twice its position.
                const int k = table[r.blurLevelMap.row(scale * sy)[scale * sx]];
                const Plane<uint8_t> image = r.kernelImages[k];
                for (int i = 0; i < image.height; ++i)
                    for (int j = 0; j < image.width; ++j) {
                        // Both axes are centred by the width, so row i of an image lands at sy + i
                        // - width / 2 whatever its height.
                        const int x = sx + j - image.width / 2, y = sy + i - image.width / 2;
                        if (x < 0 || y < 0 || x >= gains.width || y >= gains.height) continue;
                        // With squares, empty cells of the kernel image count too, and a spot
                        // gives its colour to the whole rectangle.
                        if (!squares && !image.at(j, i)) continue;
                        paint(sx, sy, k, y * gains.width + x, image.at(j, i));
                    }
            }
    }

    std::vector<uint8_t> coverage() const {
        const auto gains = r.lightGains.plane<const uint8_t>();
        std::vector<uint32_t> sum(static_cast<size_t>(r.lightGains.total()));
        // Spots are added row by row, and each fills only a share of what is still missing to 255,
        // so the order matters. With a cell of 128, a light of 64 and a gain of 256, the weight is
        // 64 and the first spot adds 4080, a coverage of 15. An equal second one adds (255 - 15) *
        // 256 * 64 >> 10 = 3840, which makes 30.
        forEachCell(gains, 1, r.kernelImages.count, false, [&](int sx, int sy, int k, int at, int cell) {
            const uint32_t weight = static_cast<uint32_t>(cell * gains.at(sx, sy)) >> 7;
            // Kernel 0 adds no coverage; such lights are too little blurred to need a disc.
            if (k > 0) sum[at] += ((255 - (sum[at] >> 8)) * static_cast<uint32_t>(gain) * weight) >> 10;
        });
        std::vector<uint8_t> high;
        for (const uint32_t s : sum) high.push_back(static_cast<uint8_t>(s >> 8));
        return high;
    }

    /// `colour` gives a spot's, `out` is blended with the mean of all that cover a pixel.
    template <int Channels, class Colour>
    std::vector<uint8_t> blend(Plane<const uint8_t> gains, int scale, int kernels, const uint8_t* coverage,
                               std::vector<uint8_t> out, Colour colour) const {
        std::vector<std::array<int, Channels + 1>> sums(out.size() / Channels);
        const bool squares = Channels == 2 && r.settings.improveSpotSat == 0;
        // Every spot that reaches a pixel counts equally here, however weak it is. Its strength
        // enters only through the coverage.
        forEachCell(gains, scale, kernels, squares, [&](int sx, int sy, int, int at, int) {
            for (int c = 0; c < Channels; ++c) sums[at][c] += colour(sx, sy, c);
            ++sums[at][Channels];
        });
        // Pixels that no spot reaches are skipped, which also avoids dividing by a count of zero.
        for (size_t i = 0; i < sums.size(); ++i)
            for (int c = 0; c < Channels && sums[i][Channels]; ++c) {
                uint8_t& p = out[Channels * i + c];
                p = blendExactly(p, sums[i][c] / sums[i][Channels], coverage[i]);
            }
        return out;
    }
};

TEST(Highlights, EqualSpotsPaintedOneAfterTheOther) {
    test::Pool pool;
    // A gain of 256 stands for 1: 16 levels make 8 kernels and 256 * sqrt(17 / 8) = 373, while 70
    // levels make 35 and 256 * (17 / 35)^2 = 60. Big bokeh triples the 94 of shine mode 1 to 282.
    const struct {
        int levels, shineMode;
        bool bigBokeh;
        int gain;  // for small discs, sqrt(17 / kernels) up to 2; for large ones the square of 17 / kernels
        uint32_t effect = 0;
    } modes[] = {{9, 0, false, 512}, {16, 0, false, 373}, {34, 0, false, 256},  {70, 0, false, 60},
                 {70, 1, false, 94}, {70, 1, true, 282},  {70, 0, false, 60, 2}};
    // The pictures go from sparse lights to heavily overlapping ones, and down to one with a
    // single chroma pixel, where nearly every disc is cut off at the border.
    const struct {
        int width, height, oneIn;
    } pictures[] = {{150, 131, 300}, {150, 131, 4}, {33, 20, 20}, {2, 3, 1}};
    for (const auto& m : modes)
        for (const auto& p : pictures)
            for (const bool coloured : {false, true}) {
                SCOPED_TRACE(testing::Message() << m.levels << " levels, mode " << m.shineMode << ", "
                                                << p.width << " x " << p.height << ", one in " << p.oneIn);
                Night night(p.width, p.height, m.levels);
                night.scatter(static_cast<unsigned>(m.levels + p.width), p.oneIn);
                RefocusObject& r = night.r;
                r.settings.refocusEffectMode = m.effect;
                // Night built its kernels before the effect was chosen, so they have to be built
                // again.
                ASSERT_EQ(setupKernels(r, m.levels), Status::ok);
                r.pool = coloured ? pool : static_cast<QcvParallelPool*>(nullptr);
                r.settings.shineMode = m.shineMode;
                r.settings.bigBokeh = m.bigBokeh;
                r.settings.enhanceColorSpotLevel = coloured;

                const Plain plain{r, m.gain};
                // The expectation is computed before rendering, because renderHighlights
                // overwrites the very images it starts from.
                std::vector<uint8_t> cover = plain.coverage(), luma = bytes(r.blurLuma);
                if (coloured)
                    luma = plain.blend<1>(r.lightGains.plane(), 1, r.kernelImages.count, cover.data(), luma,
                                          [&](int x, int y, int) { return r.workLuma.row(y)[x]; });
                else
                    for (size_t i = 0; i < luma.size(); ++i) luma[i] = blendExactly(luma[i], 255, cover[i]);
                ImageMat gains, half;
                for (ImageMat* map : {&gains, &half}) matCreate(*map, p.height / 2, p.width / 2, kU8);
                // Averaging can drop faint lights: a lone gain of 4 becomes 1 and no longer counts
                // for the colours.
                downscale2xAverage(nullptr, r.lightGains.plane(), gains.plane());
                downscale2xAverage(nullptr, {cover.data(), p.width, p.height, p.width}, half.plane());
                // The half-size plane uses only a quarter as many kernels as there are levels, so
                // its discs are about half as wide in pixels and cover the same part of the
                // picture.
                const std::vector<uint8_t> chroma = plain.blend<2>(
                    gains.plane(), 2, std::max(m.levels / 4, 1), half.data, bytes(r.blurChroma),
                    [&](int x, int y, int c) { return r.workChroma.row(y)[2 * x + c]; });

                ASSERT_EQ(renderHighlights(r), Status::ok);
                EXPECT_EQ(bytes(r.blurLuma), luma);
                EXPECT_EQ(bytes(r.blurChroma), chroma);
            }
}

TEST(Highlights, PointsBecomeDiscsThatGrowWithTheLevel) {
    for (const int level : {60, 130, 200, 255}) {
        Night night(101, 101, 40);
        night.light(50, 50, level, 90);
        ASSERT_EQ(renderHighlights(night.r), Status::ok);
        // Of the 20 kernels, level 130 selects 128 * 20 / 248 = 10 and so a radius of 11. Level
        // 255 would select 20 and is held at 19, a radius of 20.
        const int radius = std::min((level - 2) * 20 / 248, 19) + 1;
        for (int y = 0; y < 101; ++y)
            for (int x = 0; x < 101; ++x) {
                const double distance = std::hypot(x - 50, y - 50);
                const int value = night.r.blurLuma.row(y)[x];
                // The rim itself may be soft, so pixels within one of the radius are not checked.
                if (std::abs(distance - radius) <= 1) continue;
                ASSERT_EQ(value > 20, distance < radius) << level << ": " << x << " " << y;
            }
    }
}

TEST(Highlights, TrailsFollowTheirLine) {
    for (const int effect : {0, 2}) {
        Night night(150, 60, 70);
        night.r.settings.refocusEffectMode = effect;
        ASSERT_EQ(setupKernels(night.r, 70), Status::ok);
        for (int y = 25; y < 35; ++y)
            for (int x = 70; x < 80; ++x) night.light(x, y, 250, 60);
        ASSERT_EQ(renderHighlights(night.r), Status::ok);
        // The outer points lie 20 and 21 columns away from the block of lights, so only spreading
        // along the row can reach them.
        for (const int x : {50, 75, 100}) EXPECT_GT(night.r.blurLuma.row(30)[x], effect ? 40 : 140) << x;
        // Ten rows above the middle a disc still shows, but a horizontal trail must leave the
        // picture black.
        EXPECT_EQ(night.r.blurLuma.row(20)[75] > 0, effect == 0);
    }
}

// The default bias doubles the distance from 128: 100 is 28 below and goes to 72, which is 56
// below. Strong colours hardly move or stay, and a bias of zero or far below zero changes nothing.
TEST(Highlights, StrengthensPaleColoursOnly) {
    const struct {
        uint8_t from, to;
        int bias = 64;
    } cases[] = {
        {100, 72}, {128, 128}, {150, 172}, {190, 192}, {255, 255}, {100, 100, 0}, {100, 100, INT32_MIN + 32}};
    for (const auto& c : cases) {
        Night night(40, 40, 34);
        for (int y = 14; y < 26; ++y)
            for (int x = 14; x < 26; ++x) night.light(x, y, 250, 90);
        matSetTo(night.r.workChroma, {{double(c.from), 128}});
        night.r.settings.improveSpotSat = 100;
        night.r.settings.improveSpotSatBias = c.bias;
        ASSERT_EQ(renderHighlights(night.r), Status::ok);
        // Chroma pixel 10, 10 belongs to luma 20, 20, in the middle of the block of lights, where
        // coverage is dense enough for the painted colour to show almost unmixed.
        const ChromaPair centre = night.r.blurChroma.row<ChromaPair>(10)[10];
        EXPECT_NEAR(centre.v, c.to, 1) << int{c.from};
        EXPECT_EQ(centre.u, 128);
    }
}

TEST(Highlights, ColoursReachTheRimOfTheLargestDiscs) {
    Night night(120, 120, 70);
    for (int y = 50; y < 70; ++y) night.light(60, y, 255, 90);
    matSetTo(night.r.workChroma, {{255, 0}});
    ASSERT_EQ(renderHighlights(night.r), Status::ok);
    for (int x = 0; x < 60; ++x) {
        const bool lit = night.r.blurLuma.row(60)[2 * x + 1] > 20;
        // The discs have a radius of about 35 around column 60. Chroma columns 12 and 47 stand for
        // luma columns 25 and 95, both 35 away, and the next ones outward are 37 away.
        EXPECT_EQ(lit, x >= 12 && x < 48) << x;
        // Colour must appear exactly where the luma is lit, or the rim would show as a grey ring
        // or a coloured fringe.
        EXPECT_EQ(night.r.blurChroma.row<ChromaPair>(30)[x].v > 132, lit) << x;
    }
}

TEST(Highlights, ReportMissingMemory) {
    test::failEachAllocation([&](auto fromHere) {
        Night night(40, 30, 20);
        night.r.settings.enhanceColorSpotLevel = 1;
        night.light(20, 20, 200, 50);
        // The set-up above has to succeed, since Night expects setupKernels to return ok, so the
        // part under test is marked to begin only here.
        fromHere();
        return renderHighlights(night.r);
    });
}

}  // namespace
}  // namespace tov
