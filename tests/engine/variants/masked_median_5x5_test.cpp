/*
 * Compares a masked 5 by 5 median with one found by sorting all 25 values. A mask pixel covers two
 * by two image pixels, so its plane is half the size, rounded up. Where the mask is zero, or
 * within two pixels of the border, the target must keep its old content, which a second plane
 * filled alike remembers.
 */
#include "engine/variants/masked_median_5x5.h"

#include <algorithm>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(MaskedMedian5x5HalfRes, WritesTheMedianAsItIs) {
    test::Pool pool;
    // At 3 by 3 no pixel has a full window, so nothing may be written; at 5 by 5 just the centre
    // has one.
    for (const test::Size s : {test::Size{3, 3}, {5, 5}, {21, 40}, {67, 23}}) {
        GuardedPlane<uint8_t> src(s.width, s.height, 1), dst(s.width, s.height, 2),
            before(s.width, s.height, 2);
        GuardedPlane<uint8_t> mask((s.width + 1) / 2, (s.height + 1) / 2, 3);
        for (int y = 0; y < mask.plane().height; ++y) {
            for (int x = 0; x < mask.plane().width; ++x) {
                // Clears diagonal stretches of three mask columns, six image columns, so the mask
                // switches on and off within a row.
                if ((x / 3 + y) % 3 != 0) mask.plane().at(x, y) = 0;
            }
        }
        maskedMedian5x5HalfRes(pool, src, dst, mask);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                int expected = before.plane().at(x, y);
                const bool inside = x >= 2 && y >= 2 && x < s.width - 2 && y < s.height - 2;
                if (inside && mask.plane().at(x / 2, y / 2) != 0) {
                    std::vector<uint8_t> all;
                    for (int j = y - 2; j <= y + 2; ++j) {
                        all.insert(all.end(), src.plane().row(j) + x - 2, src.plane().row(j) + x + 3);
                    }
                    std::sort(all.begin(), all.end());
                    expected = all[12];
                }
                ASSERT_EQ(dst.plane().at(x, y), expected) << x << ", " << y;
            }
        }
    }
}

}  // namespace
}  // namespace tov
