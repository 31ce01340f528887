/*
 * Checks the summed-area tables first and then the weighted means that are read from them under a
 * disc. The fixture keeps random pixels and weights, builds tables of the weights and of the
 * products, and also adds up the disc directly as a reference. The mean functions get the same
 * disc and position, so they may differ from that reference only in how they round.
 */
#include "engine/variants/kernel_means.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(IntegralImage, SumsEverythingAboveAndToTheLeft) {
    for (const int channels : {1, 2, 3}) {
        const int width = 7 * channels, height = 5;
        GuardedPlane<int16_t> image(width, height);
        GuardedPlane<int32_t> wide(width, height);
        // The tables have one row and one pixel more than the image, and these hold the empty
        // sums.
        GuardedPlane<uint32_t> table(width + channels, height + 1), same(width + channels, height + 1);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) wide.plane().at(x, y) = image.plane().at(x, y);
        integralImageS16(image, channels, table);
        integralImageS32(wide, channels, same);
        EXPECT_EQ(table.pixels(), same.pixels());
        for (int y = 0; y <= height; ++y)
            for (int x = 0; x < width + channels; ++x) {
                int64_t sum = 0;
                // Channels are interleaved and summed apart. With 3 channels, entry 7 belongs to
                // channel 1 and adds up columns 1 and 4, stopping before column 6.
                for (int sy = 0; sy < y; ++sy)
                    for (int sx = x % channels; sx < x / channels * channels; sx += channels)
                        sum += image.plane().at(sx, sy);
                // Negative sums wrap modulo 2^32, so -5 is stored as 4294967291. Differences
                // between entries still come out right.
                ASSERT_EQ(table.plane().at(x, y), static_cast<uint32_t>(sum)) << x << ", " << y;
            }
    }
}

/// Weighted noise under a disc of radius 3.
struct Site {
    static constexpr int kSide = 15, kRadius = 3, kX = 8, kY = 6;

    Site() {
        EXPECT_EQ(buildDiscShapes(shapes, 2 * kRadius + 1), Status::ok);
        std::mt19937 random(3);
        for (int i = 0; i < kSide * kSide; ++i) {
            pixels[i] = static_cast<int32_t>(random() % 256);
            weights[i] = static_cast<int32_t>(random() % 50);
            products[i] = pixels[i] * weights[i];
        }
        integralImageS32({weights.data(), kSide, kSide, 4 * kSide}, 1, weightSums);
        integralImageS32({products.data(), kSide, kSide, 4 * kSide}, 1, sums);
        for (int y = 0; y <= kSide; ++y)
            for (int x = 0; x <= kSide; ++x)
                pairs.plane().at(x, y) = {sums.plane().at(x, y), weightSums.plane().at(x, y) * 9};
    }
    // Right and bottom of a rectangle are exclusive. Around (8, 6) the disc covers columns 5 to 11
    // and rows 3 to 9, well inside the 15 by 15 site.
    double mean() const {
        double sum = 0, weight = 0;
        // The first shape has radius 1, so radius 3 is found at index 2.
        const KernelShape& shape = shapes.shapes[kRadius - 1];
        for (const KernelRect* r = shapes.begin(shape); r != shapes.end(shape); ++r)
            for (int y = kY + r->top; y < kY + r->bottom; ++y)
                for (int x = kX + r->left; x < kX + r->right; ++x) {
                    sum += products[y * kSide + x];
                    weight += weights[y * kSide + x];
                }
        return sum / weight;
    }

    KernelShapes shapes;
    // The later two vectors start as copies of pixels, which therefore has to be declared first.
    std::vector<int32_t> pixels = std::vector<int32_t>(kSide * kSide), weights = pixels, products = pixels;
    GuardedPlane<uint32_t> weightSums{kSide + 1, kSide + 1}, sums{kSide + 1, kSide + 1};
    GuardedPlane<ChromaSums> pairs{kSide + 1, kSide + 1};
};

TEST(KernelMeans, AgreeWithDirectSums) {
    Site s;
    const KernelSite<uint32_t> site{s.shapes, Site::kRadius - 1, s.sums, s.weightSums, Site::kX, Site::kY};
    // The plain mean cuts off the fraction, while the chroma mean below rounds to nearest.
    EXPECT_EQ(kernelShapeMean(site), static_cast<int>(s.mean()));
    // The fraction of 5.25 is the share of the mean: a quarter of it and three quarters of the
    // given 20. At exactly 5 nothing but the 20 remains.
    EXPECT_NEAR(kernelShapeMeanBlend(site, 5.25f, 20), 20 + 0.25 * (std::floor(s.mean()) - 20), 0.5);
    EXPECT_EQ(kernelShapeMeanBlend(site, 5, 20), 20);
    const ChromaPair pair =
        kernelShapeMeanChroma({s.shapes, Site::kRadius - 1, s.pairs, s.weightSums, Site::kX, Site::kY});
    EXPECT_EQ(pair.v, static_cast<int>(s.mean() + 0.5));
    // The second sum of each pair is nine times the weight sum, so its mean is 9 whatever the
    // weights are.
    EXPECT_EQ(pair.u, 9);

    // An empty weight sum has to give 0 instead of a division by zero.
    s.weightSums.fill(0);
    EXPECT_EQ(kernelShapeMean(site), 0);
}

}  // namespace
}  // namespace tov
