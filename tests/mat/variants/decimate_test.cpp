/*
 * Checks for both sample widths that halving an image picks samples and doesn't average them.
 */
#include "mat/variants/decimate.h"

#include "support/guarded_plane.h"

namespace tov {
namespace {

template <class T>
void check(void (*decimate)(Plane<const T>, Plane<T>)) {
    for (const test::Size s : test::kTrickySizes) {
        // Odd sizes round up, so the last column and row survive: a width of 7 gives 4 columns,
        // taken from 0, 2, 4 and 6.
        test::GuardedPlane<T> src(s.width, s.height), dst((s.width + 1) / 2, (s.height + 1) / 2, 2);
        decimate(src, dst);
        for (int y = 0; y < (s.height + 1) / 2; ++y) {
            for (int x = 0; x < (s.width + 1) / 2; ++x) {
                ASSERT_EQ(dst.plane().at(x, y), src.plane().at(2 * x, 2 * y));
            }
        }
    }
}

TEST(Decimate, KeepsEverySecondPixelAsItIs) {
    check<uint8_t>(decimate2x8);
    check<uint16_t>(decimate2x16);
}

}  // namespace
}  // namespace tov
