/*
 * Compares the box means of bytes, 16-bit values and floats with a direct sum over each window.
 * Windows that reach past the picture repeat its edge pixels, also where the radius is larger than
 * the picture. Running on a pool must not change a single bit of the result.
 */
#include "engine/variants/guided_box_mean.h"

#include <algorithm>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

// The parameter is a reference to the function type of guidedFilterBoxMean<T>, so each variant
// passed in must have exactly that signature.
template <class T>
void expectMeans(decltype(guidedFilterBoxMean<T>)& mean) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        for (const int radius : {0, 1, 7}) {
            GuardedPlane<T> src(s.width, s.height);
            GuardedPlane<float> means(s.width, s.height, 2), alone(s.width, s.height, 3);
            for (int y = 0; y < s.height; ++y) {
                // The pattern stays within 0 to 250, so it fits all three pixel types.
                for (int x = 0; x < s.width; ++x)
                    src.plane().at(x, y) = static_cast<T>((x * 37 + y * 91) % 251);
            }
            ASSERT_EQ(mean(pool, src, means, radius), Status::ok);
            ASSERT_EQ(mean(nullptr, src, alone, radius), Status::ok);
            EXPECT_EQ(means.pixels(), alone.pixels());
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < s.width; ++x) {
                    double sum = 0;
                    for (int v = y - radius; v <= y + radius; ++v) {
                        for (int u = x - radius; u <= x + radius; ++u) {
                            // With radius 1, column 0 averages columns 0, 0 and 1, so the divisor
                            // below is the full window everywhere.
                            sum += static_cast<double>(src.plane().at(std::clamp(u, 0, s.width - 1),
                                                                      std::clamp(v, 0, s.height - 1)));
                        }
                    }
                    ASSERT_NEAR(means.plane().at(x, y), sum / ((2 * radius + 1) * (2 * radius + 1)), 1e-4)
                        << s.width << " x " << s.height << ", radius " << radius;
                }
            }
        }
    }
}

TEST(GuidedBoxMean, IsTheMeanOfTheWindow) {
    expectMeans<uint8_t>(guidedFilterBoxMeanU8);
    expectMeans<uint16_t>(guidedFilterBoxMeanU16);
    expectMeans<float>(guidedFilterBoxMeanF32);
}

TEST(GuidedBoxMean, SumsTheLargestProductsOfBytesExactly) {
    GuardedPlane<uint16_t> src(5, 3);
    GuardedPlane<float> means(5, 3);
    // Radius 90 makes a window of 181 * 181 = 32761 pixels. Times 65025 that is 2130284025, just
    // below 2^31 and far beyond the integers a float can count one by one.
    src.fill(255 * 255);
    ASSERT_EQ(guidedFilterBoxMeanU16(nullptr, src, means, 90), Status::ok);
    for (const float mean : means.pixels()) EXPECT_FLOAT_EQ(mean, 255 * 255);
}

TEST(GuidedBoxMean, ReportsMissingMemory) {
    GuardedPlane<uint8_t> src(5, 3);
    GuardedPlane<float> means(5, 3);
    test::failEachAllocation([&] { return guidedFilterBoxMeanU8(nullptr, src, means, 1); });
}

}  // namespace
}  // namespace tov
