/*
 * Compares the integral-based gather blur with a plain weighted mean computed pixel by pixel.
 * Picture supplies random pixels, weights and levels; a level table turns each level into a kernel
 * and a fraction towards the next one. GatherBlur first takes in the picture, then its blur
 * functions read the levels and write a separate output. Luma and chroma follow different rules at
 * the border and in rounding, so each has its own expectation, and results must match exactly with
 * and without a pool.
 */
#include "engine/refocus/gather_blur.h"

#include <gtest/gtest.h>

#include "engine/refocus/kernel_setup.h"
#include "mat/scale.h"
#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// Random pixels, weights and levels; levels in patches, as pictures have them, with single ones between.
struct Picture {
    Picture(int width, int height, int levelCount, int maxWeight)
        : luma(width, height, 1),
          sharp(width, height, 2),
          levels(width, height, 3),
          where(width, height, 4),
          chroma(width / 2, height / 2, 5),
          sharpChroma(width / 2, height / 2, 6) {
        // The kernels depend on the settings, so the method is chosen before they are set up.
        r.settings.refocusMethod = 0;
        EXPECT_EQ(setupKernels(r, levelCount), Status::ok);
        matCreate(r.blurLevelMap, height, width, kU8);
        matCreate(r.gatherWeights, height, width, kS16);
        std::mt19937 random(7);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                // Weights run from 0 to maxWeight inclusive; a maxWeight of 0 makes them all zero.
                weights().at(x, y) = static_cast<int16_t>(random() % static_cast<unsigned>(maxWeight + 1));
                // Seven of eight pixels take the level of their 20 by 9 patch, the rest keep what
                // they had. In the widest picture, 150 by 40, the formula reaches 7 * 30 + 4 * 3 =
                // 222, so it fits a byte.
                if (random() % 8) levels.plane().at(x, y) = static_cast<uint8_t>(x / 20 * 30 + y / 9 * 3);
                where.plane().at(x, y) &= 1;
            }
    }
    Plane<int16_t> weights() { return r.gatherWeights.plane<int16_t>(); }

    RefocusObject r;
    GuardedPlane<uint8_t> luma, sharp, levels, where;
    GuardedPlane<ChromaPair> chroma, sharpChroma;
};

/// The weighted mean over a kernel, pixel by pixel. at(x, y) gives weight and value, also beyond the border.
template <class At>
int meanAround(const KernelShapes& shapes, int kernel, int x, int y, float rounding, At at) {
    // The sums are exact integers and become floats only for the division, so the order of the
    // rectangles does not matter.
    int64_t sum = 0, weight = 0;
    const KernelShape& shape = shapes.shapes[kernel];
    for (const KernelRect* c = shapes.begin(shape); c != shapes.end(shape); ++c)
        for (int j = c->top; j < c->bottom; ++j)
            for (int i = c->left; i < c->right; ++i) {
                // The rectangles hold offsets from the pixel, with right and bottom excluded.
                const auto [w, value] = at(x + i, y + j);
                weight += w;
                sum += w * value;
            }
    // Without any weight the sum is zero as well, and a divisor of 1 makes the mean 0 instead of
    // dividing by zero.
    const auto divisor = static_cast<float>(std::max<int64_t>(weight, 1));
    // The cast truncates, so the rounding term decides: 7 / 4 gives 1 with 1 / 4096 and 2 with
    // 0.5. The tiny term only lifts quotients that float division left just below a whole number.
    return static_cast<int>(static_cast<float>(sum) / divisor + rounding);
}

struct Sample {
    int weight, value;
};

void expectBlurred(Picture& p) {
    const int width = p.r.blurLevelMap.cols, height = p.r.blurLevelMap.rows;
    GatherBlur blur(p.r);
    // The object is given the sharp picture first, and the integrals are then built from luma. The
    // means expected below come from luma, so the second call must replace what the first one
    // summed.
    ASSERT_EQ(blur.setPicture(p.sharp, p.sharpChroma), Status::ok);
    blur.buildGatherIntegralsTp(p.luma, p.chroma);

    const int kernels = p.r.lumaShapes.count();
    const LevelTable table = resampleTableQ14(20, kernels, 200.0f / static_cast<float>(kernels));
    const auto meanAt = [&](int kernel, int x, int y) {
        return meanAround(p.r.lumaShapes, kernel, x, y, 1.0f / 4096, [&](int i, int j) {
            // Luma beyond the border has no weight, so it drops out of both sums and the mean is
            // taken over the part of the kernel inside the picture.
            if (i < 0 || j < 0 || i >= width || j >= height) return Sample{0, 0};
            return Sample{p.weights().at(i, j), p.luma.plane().at(i, j)};
        });
    };
    enum { marked, everywhere, nowhere };
    // The three functions differ only in where they mix neighbouring kernels: where the mask is
    // set, at every pixel or at none.
    for (const auto mixes : {marked, everywhere, nowhere}) {
        GuardedPlane<uint8_t> out(width, height, 8);
        if (mixes == marked) blur.integralKernelBlurMT(p.levels, table, p.where, p.sharp, out);
        if (mixes == everywhere) blur.integralKernelBlurMT2(p.levels, table, p.sharp, out);
        if (mixes == nowhere) blur.integralKernelBlurMT3(p.levels, table, p.sharp, out);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const int level = p.levels.plane().at(x, y), kernel = table.kernel[level];
                // A negative kernel means the pixel is not blurred and the sharp picture shows
                // through.
                int expected = kernel < 0 ? p.sharp.plane().at(x, y) : meanAt(kernel, x, y);
                const bool mixed = mixes == everywhere || (mixes == marked && p.where.plane().at(x, y));
                // Kernel -1 is the step between sharp and the first kernel, so it mixes too. Below
                // it the pixel stays sharp, and the last kernel has no next one to mix with.
                if (mixed && kernel >= -1 && kernel < kernels - 1) {
                    const int f = table.fraction[level];
                    // The fraction has 14 bits and the sum is rounded to nearest: 100 and 110 with
                    // a fraction of 4096 give 102.5, which becomes 103.
                    expected = (expected * (16384 - f) + meanAt(kernel + 1, x, y) * f + 8192) >> 14;
                }
                ASSERT_EQ(out.plane().at(x, y), expected) << x << " " << y << " kernel " << kernel;
            }
    }
}

void expectBlurredChroma(Picture& p) {
    const int width = p.r.blurLevelMap.cols / 2, height = p.r.blurLevelMap.rows / 2;
    GatherBlur blur(p.r);
    ASSERT_EQ(blur.setPicture(p.luma, p.chroma), Status::ok);
    GuardedPlane<int16_t> weights(width, height);
    // Chroma has half the size, so the weights are halved in the same way before the expected
    // means are taken.
    downscale2x16(nullptr, p.weights(), weights);
    const int kernels = p.r.chromaShapes.count();
    const LevelTable table = resampleTableQ14(20, kernels, 200.0f / static_cast<float>(kernels));
    GuardedPlane<ChromaPair> out(width, height);
    blur.integralKernelBlurMT4(p.levels, table, p.sharpChroma, out);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            // A chroma pixel takes the level of the top left luma pixel of its 2 by 2 block, not a
            // mean of the four.
            const int kernel = table.kernel[p.levels.plane().at(2 * x, 2 * y)];
            ChromaPair expected = p.sharpChroma.plane().at(x, y);
            const auto meanOf = [&](uint8_t ChromaPair::*channel) {
                return static_cast<uint8_t>(
                    meanAround(p.r.chromaShapes, kernel, x, y, 0.5f, [&](int i, int j) {
                        // Unlike luma, chroma is mirrored at the border without repeating the edge
                        // pixel: index -1 reads 1. Weight and value must come from the same
                        // mirrored place.
                        i = borderInterpolate(i, width, kBorderReflect101);
                        j = borderInterpolate(j, height, kBorderReflect101);
                        return Sample{weights.plane().at(i, j), p.chroma.plane().at(i, j).*channel};
                    }));
            };
            if (kernel >= 0) expected = {meanOf(&ChromaPair::v), meanOf(&ChromaPair::u)};
            ASSERT_EQ(out.plane().at(x, y).v, expected.v) << x << " " << y << " kernel " << kernel;
            ASSERT_EQ(out.plane().at(x, y).u, expected.u) << x << " " << y << " kernel " << kernel;
        }
}

// The sizes include odd ones, whose last column or row has no chroma, and a chroma plane of only 3
// by 2 pixels. In the picture without weights every blurred pixel must become 0.
constexpr struct {
    int width, height, levels, maxWeight;
} kPictures[] = {{131, 67, 21, 5000}, {6, 4, 15, 300}, {150, 40, 3, 300}, {70, 90, 33, 0}, {50, 170, 9, 300}};

TEST(GatherBlur, TakesTheWeightedMeanOverTheKernelOfEachPixel) {
    test::Pool pool;
    for (const auto& c : kPictures)
        for (const bool parallel : {false, true}) {
            SCOPED_TRACE(testing::Message() << c.width << " x " << c.height << ", " << c.levels);
            // The seed is fixed, so the serial and the parallel run see the same picture and must
            // meet the same expectation.
            Picture p(c.width, c.height, c.levels, c.maxWeight);
            if (parallel) p.r.pool = pool;
            expectBlurred(p);
            expectBlurredChroma(p);
        }
}

TEST(GatherBlur, LeavesPlainAreasAsTheyAre) {
    for (const int value : {1, 128, 255}) {
        Picture p(90, 50, 35, 8000);
        // Setting the lowest bit makes every weight positive. A kernel with no weight at all would
        // give 0 instead of the plain value.
        for (int y = 0; y < 50; ++y)
            for (int x = 0; x < 90; ++x) p.weights().at(x, y) |= 1;
        const auto byte = static_cast<uint8_t>(value);
        p.luma.fill(byte);
        p.sharp.fill(byte);
        p.chroma.fill({byte, byte});
        p.sharpChroma.fill({byte, byte});
        GatherBlur blur(p.r);
        ASSERT_EQ(blur.setPicture(p.luma, p.chroma), Status::ok);
        GuardedPlane<uint8_t> luma(90, 50);
        GuardedPlane<ChromaPair> chroma(45, 25);
        blur.integralKernelBlurMT2(p.levels, resampleTableQ14(1, 17, 14), p.sharp, luma);
        blur.integralKernelBlurMT4(p.levels, resampleTableQ14(1, 8, 28), p.sharpChroma, chroma);
        // Mean and mixing must both return the value itself, even for 255, where one step too many
        // would wrap to 0.
        EXPECT_EQ(luma.pixels(), p.luma.pixels());
        for (const ChromaPair c : chroma.pixels()) ASSERT_TRUE(c.v == value && c.u == value);
    }
}

TEST(GatherBlur, ReportsMissingMemory) {
    Picture p(40, 30, 15, 300);
    // The picture is built outside the callable, so only the allocations of GatherBlur itself
    // happen within it.
    test::failEachAllocation([&] { return GatherBlur(p.r).setPicture(p.luma, p.chroma); });
}

}  // namespace
}  // namespace tov
