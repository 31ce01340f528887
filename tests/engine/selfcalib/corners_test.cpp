/*
 * Checks the corner detectors against a slow reference and against properties of their results.
 * The reference computes a response for each pixel, drops weak and non-maximal ones, then picks
 * greedily from the strongest down; its corners must equal the detector's exactly, order included.
 * Further tests cover refused parameters, the spread of grid corners over the picture, equal
 * results with and without a pool, and pictures that hold no corner.
 */
#include "engine/selfcalib/corners.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/selfcalib/strongest_first.h"
#include "mat/image_mat.h"
#include "pictures.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::Picture;

/// The definition, pixel by pixel.
std::vector<FeaturePoint> plainCorners(const Picture& p, const CornerParams& params, const Picture* mask) {
    // Reads outside the picture are mirrored without repeating the edge: column -1 reads column 1.
    // The result is int so that differences can go below zero.
    const auto at = [&](int x, int y) {
        return int{p.pixels[static_cast<size_t>(borderInterpolate(y, p.height, kBorderReflect101) * p.width +
                                                borderInterpolate(x, p.width, kBorderReflect101))]};
    };
    // Makes the window odd, so that it has a centre pixel: 2 becomes 3, 4 becomes 5, and 45 stays.
    const int side = params.blockSize | 1;
    // This border moves window positions back inside the picture, while the derivative taken there
    // has its own mirrored border in at(). It matters beyond the edge, since edge responses count
    // towards the strongest one.
    const int border = params.blockSize == 3 ? kBorderReflect101 : kBorderReplicate;
    // Uses blockSize itself, not the widened side: 2 gives 2^14, while 3 and 4 both give 2^18.
    // Being a power of two, it shrinks the Harris response without rounding the float's digits.
    const double scale = std::exp2(2 * std::ceil(2 * std::log2(params.blockSize)) + 10);
    const auto response = [&](int x, int y) {
        int64_t xx = 0, xy = 0, yy = 0;
        for (int i = 0; i < side * side; ++i) {
            const int u = borderInterpolate(x + i % side - side / 2, p.width, border);
            const int v = borderInterpolate(y + i / side - side / 2, p.height, border);
            int dx = 0, dy = 0;
            for (int k = -1; k <= 1; ++k) {
                // The factor 2 - k * k yields the weights 1, 2, 1, so a derivative stays within 4
                // * 255 = 1020 either way.
                dx += (2 - k * k) * (at(u + 1, v + k) - at(u - 1, v + k));
                dy += (2 - k * k) * (at(u + k, v + 1) - at(u + k, v - 1));
            }
            xx += dx * dx, xy += dx * dy, yy += dy * dy;
        }
        // The sums turn into float before they are multiplied. The test compares responses for
        // equality, so the type and order of these operations are part of the definition.
        const auto a = static_cast<float>(xx), b = static_cast<float>(xy), c = static_cast<float>(yy);
        // The smaller eigenvalue of the matrix (a b; b c), cut to an integer and not scaled: a = c
        // = 100 and b = 60 give 40.
        if (!params.useHarris)
            return static_cast<int>((a / 2 + c / 2) - std::sqrt(b * b + (a / 2 - c / 2) * (a / 2 - c / 2)));
        const auto k = static_cast<float>(params.harrisK);
        return static_cast<int>(((a * c - b * b) - k * ((a + c) * (a + c))) / static_cast<float>(scale));
    };
    const auto masked = [&](int x, int y) {
        return mask && mask->pixels[static_cast<size_t>(y * p.width + x)] == 0;
    };
    std::vector<int> r;
    int strongest = 0;
    for (int y = 0; y < p.height; ++y)
        for (int x = 0; x < p.width; ++x) {
            // Masked and edge pixels get a response too, because the neighbour comparison below
            // reads them; the mask only keeps them from raising the strongest value.
            r.push_back(response(x, y));
            if (!masked(x, y)) strongest = std::max(strongest, r.back());
        }
    // As strongest starts at 0, the threshold cannot be negative, and a candidate needs a response
    // above zero.
    const int threshold = static_cast<int>(params.qualityLevel * strongest);
    std::vector<FeaturePoint> candidates, corners;
    // The outermost ring is left out, since its pixels lack some of the eight neighbours.
    for (int y = 1; y < p.height - 1; ++y)
        for (int x = 1; x < p.width - 1; ++x) {
            const int v = r[static_cast<size_t>(y * p.width + x)];
            bool highest = v > threshold && !masked(x, y);
            // Equal neighbours do not rule each other out, so a plateau yields several candidates.
            // A masked neighbour can still suppress an unmasked pixel.
            for (int i = 0; i < 9; ++i)
                highest &= v >= r[static_cast<size_t>((y + i / 3 - 1) * p.width + x + i % 3 - 1)];
            if (highest)
                candidates.push_back({static_cast<float>(x), static_cast<float>(y), static_cast<float>(v)});
        }
    sortStrongestFirst(candidates.data(), static_cast<int>(candidates.size()),
                       [](const FeaturePoint& c) { return c.response; });
    // An accepted corner blocks weaker ones nearer than minDistance; one at exactly that distance
    // stays. With 1.4, a diagonal neighbour at 1.414 passes and a direct one at 1 does not. Below
    // 1 the check is needless, as distinct pixels are at least 1 apart.
    for (const FeaturePoint& c : candidates)
        if (static_cast<int>(corners.size()) < params.maxCorners &&
            (params.minDistance < 1 ||
             std::all_of(corners.begin(), corners.end(), [&](const FeaturePoint& o) {
                 return std::hypot(c.x - o.x, c.y - o.y) >= params.minDistance;
             })))
            corners.push_back(c);
    return corners;
}

TEST(Corners, EqualTheirDefinition) {
    std::mt19937 random(1);
    const Picture noise(
        131, 97, [&](int x, int y) { return std::clamp(test::textureAt(x, y) + random() % 9, 0.0, 255.0); });
    const Picture mask(131, 97, [](int x, int y) { return (x / 20 + y / 20) % 2 ? 255 : 0; });
    // The least count keeps a case from passing on two empty lists. A minDistance of 1000 exceeds
    // the picture's diagonal of about 163, so just one corner can remain there.
    const struct {
        CornerParams params;
        bool masked = false;
        size_t least = 20;
    } cases[] = {{{.maxCorners = 60}},
                 {{.maxCorners = 20}},
                 {{.maxCorners = 60}, true},
                 {{.minDistance = 1.4, .useHarris = false}},
                 {{.qualityLevel = 0.05, .minDistance = 0.6, .blockSize = 2}},
                 {{.minDistance = 7.5, .blockSize = 4}},
                 {{.minDistance = 1000, .blockSize = 5, .useHarris = false}, false, 1},
                 {{.blockSize = 45, .harrisK = 0.1}, false, 5}};
    std::vector<FeaturePoint> found(1000);
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        int count;
        ASSERT_EQ(detectTrackingCorners(noise, c.params,
                                        c.masked ? Plane<const uint8_t>(mask) : Plane<const uint8_t>{},
                                        found.data(), count),
                  Status::ok);
        const std::vector<FeaturePoint> expected = plainCorners(noise, c.params, c.masked ? &mask : nullptr);
        ASSERT_EQ(count, static_cast<int>(expected.size()));
        ASSERT_GE(expected.size(), c.least);
        for (size_t i = 0; i < expected.size(); ++i) {
            EXPECT_EQ(found[i].x, expected[i].x);
            EXPECT_EQ(found[i].y, expected[i].y);
            EXPECT_EQ(found[i].response, expected[i].response);
        }
    }
}

TEST(Corners, RefuseParametersOutsideTheirRange) {
    const Picture picture(60, 60, test::textureAt);
    // Each entry spoils one parameter. A blockSize of 46 would widen to 47, where a sum of squared
    // derivatives could reach 2209 * 1020^2, beyond a 32-bit int; 45 stays just within it.
    const CornerParams wrong[] = {
        {.maxCorners = 0}, {.qualityLevel = 0}, {.minDistance = -1}, {.blockSize = 0}, {.blockSize = 46}};
    FeaturePoint corners[kMostGridCorners];
    for (const CornerParams& params : wrong) {
        int count;
        EXPECT_EQ(detectCorners(picture, params, {}, corners, count), Status::invalid);
        EXPECT_EQ(detectGridCorners(nullptr, picture, params, corners, count), Status::invalid);
    }
}

TEST(Corners, ComeFromAllOverThePicture) {
    // The right half is much paler than the left one.
    const Picture picture(
        901, 703, [](int x, int y) { return 128 + (test::textureAt(x, y) - 128) * (x < 450 ? 1 : 0.4); });
    const auto find = [&](QcvParallelPool* pool) {
        std::vector<FeaturePoint> corners(kMostGridCorners);
        int count;
        EXPECT_EQ(detectGridCorners(pool, picture, {}, corners.data(), count), Status::ok);
        corners.resize(static_cast<size_t>(count));
        return corners;
    };
    const std::vector<FeaturePoint> corners = find(nullptr);
    int cells[36] = {};
    for (const FeaturePoint& c : corners) {
        // Sorts the corners into 6 by 6 cells. The cap puts the few pixels left over by the
        // division into the last row or column: y = 700 gives 6, hence 5.
        ++cells[std::min(static_cast<int>(c.y) / 116, 5) * 6 + std::min(static_cast<int>(c.x) / 150, 5)];
        EXPECT_TRUE(c.x >= 10 && c.x <= 891 && c.y >= 10 && c.y <= 693);
    }
    // At 0.4 of the contrast, a Harris response falls to 0.4^4, about 0.026, so one threshold for
    // the whole picture would favour the left half.
    EXPECT_GE(*std::min_element(cells, std::end(cells)), 5);
    EXPECT_LE(*std::max_element(cells, std::end(cells)), 20);

    test::Pool pool;
    const std::vector<FeaturePoint> pooled = find(pool);
    ASSERT_EQ(pooled.size(), corners.size());
    // The order must match as well, so the result may not depend on which pool task ends first.
    EXPECT_TRUE(std::equal(corners.begin(), corners.end(), pooled.begin(),
                           [](auto& a, auto& b) { return a.x == b.x && a.y == b.y; }));
}

TEST(Corners, NeedStructureAndMemory) {
    FeaturePoint corners[kMostGridCorners];
    int count;
    for (const int side : {1, 2, 5, 100}) {
        const Picture flat(side, side, [](int, int) { return 77; });
        EXPECT_EQ(detectGridCorners(nullptr, flat, {}, corners, count), Status::outOfRange);
        EXPECT_EQ(count, 0);
    }
    // This picture has texture, as a flat one is refused even with enough memory.
    const Picture picture(200, 100, test::textureAt);
    test::failEachAllocation([&] { return detectGridCorners(nullptr, picture, {}, corners, count); });
}

}  // namespace
}  // namespace tov
