/*
 * Tests a masked joint bilateral filter, which replaces values of a map by a weighted median of
 * its neighbours, with weights taken from the luma and chroma of a picture. JointScene supplies a
 * map whose ragged edge should move onto the picture's straight one. Another test recomputes the
 * weights by hand on noise and checks that the result is a median under them. The others cover
 * which pixels are left alone and what happens when memory runs out.
 */
#include "engine/filters/joint_bilateral.h"

#include <cmath>
#include <cstdlib>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;
using test::Pool;

/// The luma, the chroma and the map of a picture with an upright edge at column 30; the map's edge is ragged.
struct JointScene {
    static constexpr int kWidth = 60, kHeight = 50;
    GuardedPlane<uint8_t> map{kWidth, kHeight, 1}, luma{kWidth, kHeight, 2}, chroma{2 * kWidth, kHeight, 3},
        mask{kWidth, kHeight, 4}, out{kWidth, kHeight, 5};

    // The map's edge runs from column 27 to 33 with y % 7, while luma and chroma both change at
    // column 30. Chroma has two interleaved bytes per pixel, hence its double width. out keeps its
    // seeded contents, so untouched pixels can be recognised.
    JointScene() {
        mask.fill(255);
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                map.plane().at(x, y) = x < 30 + (y % 7) - 3 ? 60 : 200;
                luma.plane().at(x, y) = static_cast<uint8_t>(x < 30 ? 40 + y % 3 : 180 - y % 3);
                chroma.plane().at(2 * x, y) = x < 30 ? 100 : 140;
                chroma.plane().at(2 * x + 1, y) = 128;
            }
        }
    }
    // The window is 19 wide. A threshold of -1 lies below all byte values, so by default the mask
    // alone decides.
    Status run(QcvParallelPool* pool, int threshold = -1) {
        return maskedJointBilateral(pool, map, luma, chroma, mask, out, 19, threshold, {});
    }
};

TEST(MaskedJointBilateral, MovesEdgesOntoThoseOfThePicture) {
    Pool pool;
    JointScene s;
    ASSERT_EQ(s.run(pool), Status::ok);
    // A window of 19 reaches 9 pixels to each side, so only pixels whose window lies inside are
    // checked.
    for (int y = 9; y < JointScene::kHeight - 9; ++y) {
        for (int x = 9; x < JointScene::kWidth - 9; ++x) {
            ASSERT_EQ(s.out.plane().at(x, y), x < 30 ? 60 : 200) << x << ", " << y;
        }
    }
}

TEST(MaskedJointBilateral, LeavesWhatIsNotSelectedOrNotAboveTheThreshold) {
    JointScene s;
    const auto before = s.out.pixels();
    s.mask.fill(0);
    ASSERT_EQ(s.run(nullptr), Status::ok);
    EXPECT_EQ(s.out.pixels(), before);
    // Selects with 1 instead of 255: a mask value counts as soon as it isn't zero.
    s.mask.fill(1);
    // 200 is the highest value in the map, and the comparison is strict, so nothing is filtered.
    // With 199 the right side is filtered, while the left side, at 60, stays as it was.
    ASSERT_EQ(s.run(nullptr, 200), Status::ok);
    EXPECT_EQ(s.out.pixels(), before);
    ASSERT_EQ(s.run(nullptr, 199), Status::ok);
    EXPECT_EQ(s.out.plane().at(45, 20), 200);
    EXPECT_EQ(s.out.plane().at(15, 20), before[20 * JointScene::kWidth + 15]);
}

TEST(MaskedJointBilateral, WeighsEverySecondPixelByDistanceLumaAndChroma) {
    GuardedPlane<uint8_t> map(31, 23, 1), luma(31, 23, 2), chroma(62, 23, 3), mask(31, 23, 4), out(31, 23, 5);
    mask.fill(1);
    // Small differences, so that many weights matter.
    for (int y = 0; y < 23; ++y) {
        for (int x = 0; x < 31; ++x) {
            luma.plane().at(x, y) %= 32;
            chroma.plane().at(2 * x, y) %= 8;
            chroma.plane().at(2 * x + 1, y) %= 8;
        }
    }
    const JointBilateralSigmas sigmas{3, 16, 8};
    // Spatial, luma and chroma sigma are 3, 16 and 8. They return in the expected weight below,
    // where 18 is 2 * 3 * 3.
    ASSERT_EQ(maskedJointBilateral(nullptr, map, luma, chroma, mask, out, 11, -1, sigmas), Status::ok);
    for (int y = 5; y < 23 - 5; ++y) {
        for (int x = 5; x < 31 - 5; ++x) {
            double weights[256] = {}, total = 0, below = 0;
            // The offsets are -5, -3, -1, 1, 3 and 5, which makes 36 samples. They are all odd, so
            // the pixel itself isn't among them.
            for (int j = -5; j <= 5; j += 2) {
                for (int i = -5; i <= 5; i += 2) {
                    const double l = luma.plane().at(x + i, y + j) - luma.plane().at(x, y);
                    double c = 0;
                    // The absolute differences of both chroma bytes are added first and squared as
                    // one distance: differences of 3 and 4 count as 7, not as 5.
                    for (int k = 0; k < 2; ++k) {
                        c += std::abs(chroma.plane().at(2 * (x + i) + k, y + j) -
                                      chroma.plane().at(2 * x + k, y));
                    }
                    const double w =
                        std::exp(-(i * i + j * j) / 18.0 - l * l / (2 * 16 * 16) - c * c / (2 * 8 * 8));
                    weights[map.plane().at(x + i, y + j)] += w;
                    total += w;
                }
            }
            // The weight below the result must not exceed half, and with the result's own it must, but for
            // rounding.
            const int result = out.plane().at(x, y);
            // With weights of 0.3, 0.4 and 0.3 on the values 10, 20 and 30, the result must be 20:
            // 0.3 lies below it, and 0.7 together with its own. Checking both sides avoids
            // depending on how a tie at exactly half is settled.
            for (int v = 0; v < result; ++v) below += weights[v];
            EXPECT_LE(below, total * 0.50001) << x << ", " << y;
            EXPECT_GE(below + weights[result], total * 0.49999) << x << ", " << y;
        }
    }
}

TEST(MaskedJointBilateral, WritesNothingWithoutMemory) {
    JointScene s;
    const auto before = s.out.pixels();
    // The scene and the copy of its output are made before this, so that the failure meets the
    // filter and not the setup.
    const test::FailAllocation fail(1);
    EXPECT_EQ(s.run(nullptr), Status::noMemory);
    EXPECT_EQ(s.out.pixels(), before);
}

}  // namespace
}  // namespace tov
