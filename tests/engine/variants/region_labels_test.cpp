/*
 * Compares crossRegionLabels with a plain reference that is slow but easy to follow. The reference
 * first takes the mean of each pixel's cross region, then floods from pixel to pixel in reading
 * order to number the connected areas. Both the count and every label must match, so the order in
 * which labels are given out is tested too.
 */
#include "engine/variants/region_labels.h"

#include <cstdlib>

#include "engine/postproc/region_fixture.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::ArmPlanes;
using test::GuardedPlane;

TEST(RegionLabels, JoinNeighboursOfSimilarMeans) {
    test::Pool pool;
    for (const test::Size s : {test::Size{1, 1}, {7, 5}, {61, 43}}) {
        ArmPlanes arms({s.width, s.height}, 2);
        GuardedPlane<uint8_t> values(s.width, s.height);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                uint8_t& v = values.plane().at(x, y);
                // Tiles of 9 by 7 pixels alternate between 0 to 11 and 30 to 41, which gives small
                // steps within tiles and large ones between them.
                v = static_cast<uint8_t>(v % 12 + (x / 9 + y / 7) % 2 * 30);
            }
        }
        std::vector<int> means, expected(static_cast<size_t>(s.width * s.height), 0);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                int sum = 0, count = 0;
                test::forRegion(arms, x, y, 0, [&](int u, int v) {
                    sum += values.plane().at(u, v);
                    ++count;
                });
                // Rounds to the nearest: a sum of 7 over 2 pixels gives (7 + 1) / 2 = 4.
                means.push_back((sum + count / 2) / count);
            }
        }
        const auto at = [&](int x, int y) { return static_cast<size_t>(y * s.width + x); };
        int last = 0;
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                // 0 means not labelled yet, so labels start at 1.
                if (expected[at(x, y)] != 0) continue;
                expected[at(x, y)] = ++last;
                std::vector<std::pair<int, int>> open = {{x, y}};
                while (!open.empty()) {
                    const auto [u, v] = open.back();
                    open.pop_back();
                    for (const auto& [i, j] : {std::pair{u - 1, v}, {u + 1, v}, {u, v - 1}, {u, v + 1}}) {
                        if (i < 0 || j < 0 || i >= s.width || j >= s.height || expected[at(i, j)]) continue;
                        // Compares with the neighbour, not with the first pixel: means of 10, 12
                        // and 14 in a row share a label.
                        if (std::abs(means[at(i, j)] - means[at(u, v)]) >= 3) continue;
                        // Labelled before it is pushed, so no pixel enters the list twice.
                        expected[at(i, j)] = last;
                        open.push_back({i, j});
                    }
                }
            }
        }
        GuardedPlane<uint32_t> labels(s.width, s.height);
        uint32_t count = 0;
        ASSERT_EQ(crossRegionLabels(pool, values, arms, labels, count), Status::ok);
        EXPECT_EQ(count, static_cast<uint32_t>(last));
        EXPECT_EQ(labels.pixels(), std::vector<uint32_t>(expected.begin(), expected.end())) << s.width;
    }
}

TEST(RegionLabels, NeedMemory) {
    ArmPlanes arms({9, 9}, 2);
    GuardedPlane<uint8_t> values(9, 9);
    GuardedPlane<uint32_t> labels(9, 9);
    uint32_t count = 0;
    test::failEachAllocation([&] { return crossRegionLabels(nullptr, values, arms, labels, count); });
}

}  // namespace
}  // namespace tov
