/*
 * Compares the 3 by 3 Gaussian with a direct sum over each pixel's neighbours, for sizes down to
 * the awkward ones.
 */
#include "engine/variants/gaussian.h"

#include <cstdlib>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

TEST(Gaussian3x3, MirrorsTheEdges) {
    test::Pool pool;
    std::vector<test::Size> sizes(std::begin(test::kTrickySizes), std::end(test::kTrickySizes));
    sizes.push_back({1025, 3});  // one more than is worked on at a time
    sizes.push_back({2050, 2});
    for (const test::Size s : sizes) {
        test::GuardedPlane<uint8_t> src(s.width, s.height, 1), dst(s.width, s.height, 2);
        gaussian3x3MT(pool, src, dst);
        // Reflects about the edge pixel without repeating it: with 5 columns, -1 becomes 1 and 5
        // becomes 3. One reflection is enough for a reach of one pixel, and a single row or column
        // can only use itself.
        const auto mirror = [](int i, int count) {
            return count == 1 ? 0 : i == count ? count - 2 : std::abs(i);
        };
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                // The weights 1 2 1 by 1 2 1 add up to 16, so starting at 8 rounds to nearest.
                int sum = 8;
                for (int dy = -1; dy <= 1; ++dy) {
                    for (int dx = -1; dx <= 1; ++dx) {
                        sum += (2 - std::abs(dx)) * (2 - std::abs(dy)) *
                               src.plane().at(mirror(x + dx, s.width), mirror(y + dy, s.height));
                    }
                }
                ASSERT_EQ(dst.plane().at(x, y), sum / 16) << s.width << ": " << x << ", " << y;
            }
        }
    }
}

}  // namespace
}  // namespace tov
