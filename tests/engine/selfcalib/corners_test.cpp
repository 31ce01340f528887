#include "engine/selfcalib/corners.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/mat/image_mat.h"
#include "pictures.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::Picture;

/// The definition, pixel by pixel.
std::vector<FeaturePoint> plainCorners(const Picture& p, size_t most) {
    const auto at = [&](int x, int y) {
        return int{p.pixels[static_cast<size_t>(borderInterpolate(y, p.height, kBorderReflect101) * p.width +
                                                borderInterpolate(x, p.width, kBorderReflect101))]};
    };
    const auto response = [&](int x, int y) {
        float a = 0, b = 0, c = 0;
        for (int i = 0; i < 9; ++i) {
            const int u = borderInterpolate(x + i % 3 - 1, p.width, kBorderReflect101);
            const int v = borderInterpolate(y + i / 3 - 1, p.height, kBorderReflect101);
            int dx = 0, dy = 0;
            for (int k = -1; k <= 1; ++k) {
                dx += (2 - k * k) * (at(u + 1, v + k) - at(u - 1, v + k));
                dy += (2 - k * k) * (at(u + k, v + 1) - at(u + k, v - 1));
            }
            a += static_cast<float>(dx * dx), b += static_cast<float>(dx * dy),
                c += static_cast<float>(dy * dy);
        }
        return static_cast<int>(((a * c - b * b) - 0.04f * ((a + c) * (a + c))) / 0x1p18f);
    };
    std::vector<int> r;
    for (int y = 0; y < p.height; ++y)
        for (int x = 0; x < p.width; ++x) r.push_back(response(x, y));
    const int threshold = static_cast<int>(0.004 * *std::max_element(r.begin(), r.end()));
    std::vector<FeaturePoint> candidates, corners;
    for (int y = 1; y < p.height - 1; ++y)
        for (int x = 1; x < p.width - 1; ++x) {
            const int v = r[static_cast<size_t>(y * p.width + x)];
            bool highest = v > threshold;
            for (int i = 0; i < 9; ++i)
                highest &= v >= r[static_cast<size_t>((y + i / 3 - 1) * p.width + x + i % 3 - 1)];
            if (highest)
                candidates.push_back({static_cast<float>(x), static_cast<float>(y), static_cast<float>(v)});
        }
    std::stable_sort(candidates.begin(), candidates.end(),
                     [](auto& a, auto& b) { return a.response > b.response; });
    for (const FeaturePoint& c : candidates)
        if (corners.size() < most && std::all_of(corners.begin(), corners.end(), [&](const FeaturePoint& o) {
                return std::hypot(c.x - o.x, c.y - o.y) >= 15;
            }))
            corners.push_back(c);
    return corners;
}

TEST(Corners, EqualTheirDefinition) {
    std::mt19937 random(1);
    const Picture noise(
        131, 97, [&](int x, int y) { return std::clamp(test::textureAt(x, y) + random() % 9, 0.0, 255.0); });
    FeaturePoint found[60];
    for (const int most : {60, 20}) {
        int count;
        ASSERT_EQ(detectCorners(noise, most, found, count), Status::ok);
        const std::vector<FeaturePoint> expected = plainCorners(noise, static_cast<size_t>(most));
        ASSERT_EQ(count, static_cast<int>(expected.size()));
        ASSERT_GE(count, 20);
        for (int i = 0; i < count; ++i) {
            EXPECT_EQ(found[i].x, expected[static_cast<size_t>(i)].x);
            EXPECT_EQ(found[i].y, expected[static_cast<size_t>(i)].y);
            EXPECT_EQ(found[i].response, expected[static_cast<size_t>(i)].response);
        }
    }
}

TEST(Corners, ComeFromAllOverThePicture) {
    // The right half is much paler than the left one.
    const Picture picture(
        901, 703, [](int x, int y) { return 128 + (test::textureAt(x, y) - 128) * (x < 450 ? 1 : 0.4); });
    const auto find = [&](QcvParallelPool* pool) {
        std::vector<FeaturePoint> corners(kMostGridCorners);
        int count;
        EXPECT_EQ(detectGridCorners(pool, picture, corners.data(), count), Status::ok);
        corners.resize(static_cast<size_t>(count));
        return corners;
    };
    const std::vector<FeaturePoint> corners = find(nullptr);
    int cells[36] = {};
    for (const FeaturePoint& c : corners) {
        ++cells[std::min(static_cast<int>(c.y) / 116, 5) * 6 + std::min(static_cast<int>(c.x) / 150, 5)];
        EXPECT_TRUE(c.x >= 10 && c.x <= 891 && c.y >= 10 && c.y <= 693);
    }
    EXPECT_GE(*std::min_element(cells, std::end(cells)), 5);
    EXPECT_LE(*std::max_element(cells, std::end(cells)), 20);

    test::Pool pool;
    const std::vector<FeaturePoint> pooled = find(pool);
    ASSERT_EQ(pooled.size(), corners.size());
    EXPECT_TRUE(std::equal(corners.begin(), corners.end(), pooled.begin(),
                           [](auto& a, auto& b) { return a.x == b.x && a.y == b.y; }));
}

TEST(Corners, NeedStructureAndMemory) {
    FeaturePoint corners[kMostGridCorners];
    int count;
    for (const int side : {1, 2, 5, 100}) {
        const Picture flat(side, side, [](int, int) { return 77; });
        EXPECT_EQ(detectGridCorners(nullptr, flat, corners, count), Status::ok);
        EXPECT_EQ(count, 0);
    }
    const Picture picture(200, 100, test::textureAt);
    test::failEachAllocation([&] { return detectGridCorners(nullptr, picture, corners, count); });
}

}  // namespace
}  // namespace tov
