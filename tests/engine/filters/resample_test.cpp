/*
 * Checks the resampling at scales 1 and 2 against a direct sum over two by two samples. tapsAt
 * gives the positions and weights along one direction, and plainSample multiplies those of both
 * directions, wrapping around the edges of the field. The source may be smaller than the field, in
 * which case a fill value stands in for the rest.
 */
#include "engine/filters/resample.h"

#include <algorithm>
#include <cmath>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// The two taps along one direction at a destination position: weights of the samples `first` and first + 1.
struct Taps {
    int first;
    double weights[2];
};
Taps tapsAt(int position, int scale) {
    const int k = position / scale;
    // The weights add up to 1 in both cases. At scale 2, position 5 lies between samples 2 and 3,
    // while position 4 uses samples 1 and 2.
    if (scale == 2 && position % 2 == 1) return {k, {162 / 512.0, 350 / 512.0}};
    return {k - 1, {-93 / 512.0, 605 / 512.0}};
}

uint8_t plainSample(Plane<const uint8_t> src, int x, int y, int scale, int width, int height, uint8_t fill) {
    const Taps across = tapsAt(x, scale), down = tapsAt(y, scale);
    double sum = 0;
    for (int j = 0; j < 2; ++j) {
        for (int i = 0; i < 2; ++i) {
            // Position 0 starts at sample -1; adding the size before the remainder turns that into
            // the last one and keeps the operand from being negative.
            const int sx = (across.first + i + width) % width, sy = (down.first + j + height) % height;
            const int value = sx < src.width && sy < src.height ? src.at(sx, sy) : fill;
            sum += across.weights[i] * down.weights[j] * value;
        }
    }
    // The negative weight can push the sum out of range: 0 followed by 255 gives about 301 along
    // one direction, 255 followed by 0 about -46. The products are multiples of 1 / 2^18, so the
    // doubles are exact and floor is reliable.
    return static_cast<uint8_t>(std::clamp(std::floor(sum), 0.0, 255.0));
}

TEST(Resample, CombinesNeighboursOfTheEndlessField) {
    test::Pool pool;
    std::vector<test::Size> sizes(std::begin(test::kTrickySizes), std::end(test::kTrickySizes));
    sizes.push_back({1025, 3});  // wider than what is worked on at a time
    for (const int scale : {1, 2}) {
        const auto resample = scale == 1 ? resample1xU8 : resample2xU8;
        for (const test::Size s : sizes) {
            for (const int missing : {0, 1, 5}) {  // columns and rows that `fill` stands in for
                // The source would have no columns or no rows left.
                if (missing >= std::min(s.width, s.height)) continue;
                GuardedPlane<uint8_t> src(s.width - missing, s.height - missing, 1);
                // The call is not told the size of the field, which follows only from the
                // destination's size divided by the scale.
                GuardedPlane<uint8_t> dst(scale * s.width, scale * s.height, 2),
                    alone(scale * s.width, scale * s.height, 3);
                resample(pool, src, dst, 128);
                resample(nullptr, src, alone, 128);
                EXPECT_EQ(dst.pixels(), alone.pixels());
                for (int y = 0; y < scale * s.height; ++y) {
                    for (int x = 0; x < scale * s.width; ++x) {
                        ASSERT_EQ(dst.plane().at(x, y), plainSample(src, x, y, scale, s.width, s.height, 128))
                            << scale << "x, " << s.width << " x " << s.height << ", " << missing
                            << " missing, at " << x << ", " << y;
                    }
                }
            }
        }
    }
}

}  // namespace
}  // namespace tov
