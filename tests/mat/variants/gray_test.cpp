/*
 * Compares the gray conversion, run on a pool over awkward sizes, with the luma formula in
 * floating point.
 */
#include "mat/variants/gray.h"

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Gray, IsTheLumaOfEveryPixel) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<Bgr> src(s.width, s.height);
        GuardedPlane<uint8_t> dst(s.width, s.height, 2);
        convertBgrToGray(pool, src, dst);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                const Bgr p = src.plane().at(x, y);
                const double luma = 0.114 * p.b + 0.587 * p.g + 0.299 * p.r;
                // Rounding to a whole number alone can cost 0.5; the other 0.02 is for weights
                // that aren't exact.
                ASSERT_NEAR(dst.plane().at(x, y), luma, 0.52);
            }
        }
    }
}

}  // namespace
}  // namespace tov
