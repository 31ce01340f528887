/*
 * Compares the blob detector with plain versions of its steps. Box sums over the picture give the
 * response layers, peaks in and between layers give points, and the whole detector is then run on
 * drawn blobs and on noise. The plain versions visit every pixel or neighbour, so the pictures are
 * small and also cover borders, leftover columns and row spans. Fixed random seeds keep the inputs
 * the same from run to run.
 */
#include "engine/variants/features/hessian.h"

#include <gtest/gtest.h>

#include "engine/selfcalib/pictures.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::Picture;

/// The sum of template columns x0 + 1 to x1 and rows y0 + 1 to y1, the filter being centred on (x, y).
int plainBox(const Picture& p, int x, int y, int size, std::array<int, 4> box) {
    // Corners are given on a 9 x 9 template and rounded after scaling: for size 15, template
    // column 2 becomes 3 and column 7 becomes 12.
    for (int& v : box) v = static_cast<int>(std::lround(size / 9.0f * static_cast<float>(v)));
    int sum = 0;
    for (int v = y - size / 2 + box[1]; v < y - size / 2 + box[3]; ++v)
        for (int u = x - size / 2 + box[0]; u < x - size / 2 + box[2]; ++u)
            if (u >= 0 && v >= 0 && u < p.width && v < p.height)
                sum += p.pixels[static_cast<size_t>(v * p.width + u)];
    return sum;
}

TEST(ResponseLayers, EqualTheirDefinition) {
    std::mt19937 random(2);
    // Extreme contrasts: products leave 32 bits with the larger filters.
    const Picture noise(75, 62,
                        [&](int x, int y) { return (x / 9 + y / 13 + (random() % 16 == 0)) % 2 ? 255 : 0; });
    for (const auto& [intervals, octaves, sample] :
         {std::array{3, 1, 1}, {4, 2, 1}, {2, 3, 1}, {1, 1, 2}, {2, 1, 3}}) {
        const HessianParams params{.intervals = intervals, .octaves = octaves, .initSample = sample};
        IntegralImage integral;
        ResponseLayers result;
        // The integral image is made for the largest filter of these parameters, and the layers
        // must be built with the same ones.
        ASSERT_EQ(integralImageBanded(nullptr, noise, largestFilter(params), integral), Status::ok);
        ASSERT_EQ(buildResponseLayers(nullptr, integral, params, result), Status::ok);
        ASSERT_EQ(result.layers.size(), intervals * octaves);
        EXPECT_EQ((result.layers.end() - 1)->filterSize, largestFilter(params));
        for (const ResponseLayer& layer : result.layers) {
            EXPECT_EQ(layer.responses.width, 75 / layer.step);
            const int size = layer.filterSize;
            for (int y = 0; y < layer.responses.height; ++y)
                for (int x = 0; x < layer.responses.width; ++x) {
                    const auto box = [&](std::array<int, 4> b) {
                        return double(plainBox(noise, x * layer.step, y * layer.step, size, b));
                    };
                    // The whole bar minus three times its middle third weights the thirds 1, -2
                    // and 1. The next one is the same turned by 90 degrees, and dxy takes the four
                    // corner squares with alternating signs.
                    const double dxx = box({0, 2, 9, 7}) - 3 * box({3, 2, 6, 7});
                    const double dyy = box({2, 0, 7, 9}) - 3 * box({2, 3, 7, 6});
                    const double dxy =
                        box({1, 1, 4, 4}) - box({5, 1, 8, 4}) - box({1, 5, 4, 8}) + box({5, 5, 8, 8});
                    // Unless the step is 3, the samples beyond the last full group of four in a
                    // row are expected to be 0: of 37 samples, 36 are computed and the last one is
                    // empty.
                    const double expected = layer.step == 3 || x < layer.responses.width / 4 * 4
                                                ? (dxx * dyy - 0.81 * dxy * dxy) / std::pow(size, 4)
                                                : 0;
                    // The relative part allows for rounding in float, the fixed part for responses
                    // close to 0.
                    ASSERT_NEAR(layer.responses.at(x, y), expected, 1e-5 * std::fabs(expected) + 0.01)
                        << size << " at " << x << ", " << y;
                }
        }
    }
}

TEST(LayerMaxima, EqualTheirDefinition) {
    std::mt19937 random(8);
    std::vector<float> values[3];
    ResponseLayer layers[3];
    for (int i = 0; i < 3; ++i) {
        for (int k = 0; k < 60 * 50; ++k) values[i].push_back(static_cast<float>(random() % 1000));
        // The step of 2 means that sample (x, y) stands for the pixel (2x, 2y). The last number is
        // the row pitch in bytes.
        layers[i] = {2, 15 + 12 * i, {values[i].data(), 60, 50, 60 * 4}};
    }
    // Spans are in picture coordinates, one for each of the 100 rows: 20 to 90 lets samples 10 to
    // 44 through. The span of -1 to -1 empties picture row 30, which is sample row 15.
    std::vector<RowSpan> spans(100, {20, 90});
    spans[30] = {-1, -1};
    // One and two layers leave out one sample more at the near ends than at the far ones.
    const auto check = [&](int count, size_t searched, int begin, int border, auto find) {
        for (const RowSpan* const span :
             {static_cast<const RowSpan*>(nullptr), static_cast<const RowSpan*>(spans.data())}) {
            std::vector<FeaturePoint> points(kMostFeatures);
            int found = 0, expected = 0;
            // A threshold of 700 also accepts a response of exactly 700.
            find(MaximaRule{700, span}, points.data(), found);
            for (int y = begin; y < 50 - border; ++y)
                for (int x = begin; x < 60 - border; ++x) {
                    if (span && (2 * x < spans[static_cast<size_t>(2 * y)].x_begin ||
                                 2 * x >= spans[static_cast<size_t>(2 * y)].x_end))
                        continue;
                    const float v = layers[searched].responses.at(x, y);
                    int higher = 0;
                    // The sample itself is among those compared, so a peak counts exactly 1. An
                    // equal neighbour makes it 2, which means that ties are no peaks.
                    for (int i = 0; i < count; ++i)
                        for (int k = 0; k < 9; ++k)
                            higher += layers[i].responses.at(x + k % 3 - 1, y + k / 3 - 1) >= v;
                    if (v < 700 || higher > 1) continue;
                    // Points are compared in order, so they must come row by row, also when a pool
                    // does the search. The assertion stops the loop before it reads entries that
                    // were not filled.
                    ASSERT_LT(expected, found);
                    const FeaturePoint& p = points[static_cast<size_t>(expected++)];
                    EXPECT_TRUE(p.x == static_cast<float>(2 * x) && p.y == static_cast<float>(2 * y) &&
                                p.response == v);
                }
            EXPECT_EQ(found, expected);
            // Keeps the comparison from passing with hardly a peak to compare.
            EXPECT_GT(found, 10);
        }
    };
    test::Pool pool;
    check(3, 1, 10, 10, [&](auto&&... a) { findMaxThreeLayers(pool, layers, a...); });
    check(2, 1, 8, 7, [&](auto&&... a) { findMaxTwoLayers(pool, {layers[0], layers[1]}, a...); });
    check(1, 0, 5, 4, [&](auto&&... a) { findMaxOneLayer(nullptr, {layers[0]}, a...); });
}

TEST(LayerMaxima, PeaksBetweenSamplesAreFound) {
    // The peak lies between the samples, at (4.3, 3.8) and 1.2 layers up. The values are an exact
    // quadratic, so a quadratic fit has to find it up to rounding: 8.6 and 7.6 in pixels, with the
    // step of 2.
    const double cx = 4.3, cy = 3.8, cs = 1.2;
    std::vector<float> values[3];
    ResponseLayer layers[3];
    for (int i = 0; i < 3; ++i) {
        for (int k = 0; k < 81; ++k) {
            const double x = k % 9 - cx, y = k / 9 - cy, s = i - cs;
            values[i].push_back(
                static_cast<float>(100 - 3 * x * x - 2 * y * y - s * s + x * y + 0.5 * x * s));
        }
        layers[i] = {2, 9 + 6 * i, {values[i].data(), 9, 9, 36}};
    }
    FeaturePoint points[2];
    int count = 0;
    appendInterpolatedPoint(layers, 4, 4, points, count);
    ASSERT_EQ(count, 1);
    EXPECT_NEAR(points[0].x, 2 * cx, 1e-3);
    EXPECT_NEAR(points[0].y, 2 * cy, 1e-3);
    // From column 5 the peak is 0.7 samples away, more than half a step, so the point belongs to
    // column 4 and must not be added again.
    appendInterpolatedPoint(layers, 5, 4, points, count);  // nearer to its neighbour
    // The sizes were 9, 15 and 21, and now they are no longer evenly spaced. The same sample gives
    // no point then.
    layers[2].filterSize = 27;
    appendInterpolatedPoint(layers, 4, 4, points, count);
    EXPECT_EQ(count, 1);
}

TEST(Hessian, BrightnessDecidesTheThreshold) {
    // The limits are inclusive: 25 still gives 10 and 26 already 25, and for bright pictures 105
    // gives 35 and 106 gives 45. The 7 passed in comes back only for level 0 with the bright flag.
    const struct {
        double sum;
        int level;
        bool bright;
        float expected;
    } cases[] = {{25, 1, false, 10}, {26, 1, false, 25},  {40, 1, true, 25}, {105, 1, true, 35},
                 {106, 1, true, 45}, {106, 1, false, 55}, {0, 0, true, 7},   {5, 0, false, 55}};
    for (const auto& c : cases)
        EXPECT_EQ(hessianThresholdFromBrightness(c.sum, c.level, c.bright, 7), c.expected) << c.sum;
}

TEST(Hessian, FindsBlobsOfEverySize) {
    // The radius that each octave is made for; the points come out at the blobs' middles.
    for (const auto& [octaves, radius] : {std::pair{1, 2.2}, {2, 4.5}, {3, 9.}}) {
        const auto value = [r = radius](int x, int y) {
            const double dx = (x % 80) - 40, dy = (y % 80) - 40;
            // One blob in the middle of each 80 x 80 tile, which makes 5 x 4 = 20 in the picture.
            return 60 + 180 * std::exp(-(dx * dx + dy * dy) / (2 * r * r));
        };
        const Picture picture(400, 320, value);
        std::vector<FeaturePoint> points(kMostFeatures);
        int count;
        ASSERT_EQ(detectHessianPoints(nullptr, picture, {.intervals = 4, .octaves = octaves}, nullptr,
                                      400 * 320, points.data(), count),
                  Status::ok);
        int middles = 0;
        for (int i = 0; i < count; ++i) {
            const FeaturePoint& p = points[static_cast<size_t>(i)];
            // Taking the position modulo 80 folds all tiles onto one. The shift binds before the
            // comparison, so the distance allowed is 2, 4 or 8 pixels, growing with the octaves.
            middles += std::hypot(std::fmod(p.x, 80) - 40, std::fmod(p.y, 80) - 40) < 1 << octaves;
        }
        EXPECT_GE(middles, 12) << radius;
    }
}

TEST(Hessian, KeepsTheStrongestOfTheWeak) {
    std::mt19937 random(3);
    std::vector<FeaturePoint> points(kMostFeatures);
    int count;
    // Nothing, too few even after lowering the threshold, and more than are wanted then.
    for (const auto& [contrast, least, most] : {std::array{0, 0, 0}, {30, 10, 299}, {50, 400, 400}}) {
        const Picture noise(500, 400, [&, c = contrast](int, int) {
            return 100 + c * (static_cast<double>(random() % 256) / 255 - 0.5) * 2;
        });
        ASSERT_EQ(detectHessianPoints(nullptr, noise, {}, nullptr, 500 * 400, points.data(), count),
                  Status::ok);
        EXPECT_TRUE(count >= least && count <= most) << count;
    }
    // points and count still hold the last run, the one with 400 points, which must be sorted from
    // the strongest down.
    EXPECT_TRUE(std::is_sorted(points.begin(), points.begin() + count,
                               [](auto& a, auto& b) { return a.response > b.response; }));
    const Picture picture(100, 80, test::textureAt);
    EXPECT_EQ(detectHessianPoints(nullptr, picture, {.intervals = 0}, nullptr, 1, points.data(), count),
              Status::invalid);
}

}  // namespace
}  // namespace tov
