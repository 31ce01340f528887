/*
 * Compares a median over interleaved channels with a sorted window built from the same channel of
 * neighbouring pixels. Planes are as wide as pixels times channels, and windows that pass the
 * border repeat the nearest edge pixel. Arguments that don't fit have to be refused, and for an
 * oversized radius the test also checks that the target is unchanged.
 */
#include "engine/variants/median_channels.h"

#include <algorithm>

#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(MedianFilterMultiChannel, KeepsChannelsApart) {
    for (const test::Size s : {test::Size{1, 1}, {3, 3}, {7, 5}, {33, 16}, {67, 23}}) {
        for (const int channels : {1, 3, 4}) {
            for (const int k : {1, 3, 5, 9}) {
                const int r = k / 2;
                GuardedPlane<uint8_t> src(s.width * channels, s.height, 1),
                    dst(s.width * channels, s.height, 2);
                const auto before = dst.pixels();
                // A radius equal to the shorter side is still accepted: 1 by 1 takes k = 3 but not
                // k = 5.
                if (r > std::min(s.width, s.height)) {
                    EXPECT_EQ(medianFilterMultiChannel(src, dst, channels, k), Status::invalid);
                    EXPECT_EQ(dst.pixels(), before);
                    continue;
                }
                ASSERT_EQ(medianFilterMultiChannel(src, dst, channels, k), Status::ok);
                for (int y = 0; y < s.height; ++y) {
                    for (int x = 0; x < s.width * channels; ++x) {
                        std::vector<uint8_t> all;
                        for (int j = -r; j <= r; ++j) {
                            for (int i = -r; i <= r; ++i) {
                                // Clamping is done in pixels, before the channel is added back.
                                // With 3 channels, x = 7 is channel 1 of pixel 2, and its left
                                // neighbour is 1 * 3 + 1 = 4. Clamping x itself could land on
                                // another channel.
                                const int column = std::clamp(x / channels + i, 0, s.width - 1);
                                all.push_back(src.plane().at(column * channels + x % channels,
                                                             std::clamp(y + j, 0, s.height - 1)));
                            }
                        }
                        std::sort(all.begin(), all.end());
                        ASSERT_EQ(dst.plane().at(x, y), all[all.size() / 2]) << k << ": " << x << ", " << y;
                    }
                }
            }
        }
    }
}

TEST(MedianFilterMultiChannel, RefusesOtherCounts) {
    GuardedPlane<uint8_t> src(24, 6, 1), dst(24, 6, 2);
    // A width of 24 would divide evenly by 2, so that count is refused for itself.
    for (const int channels : {0, 2, 5}) {
        EXPECT_EQ(medianFilterMultiChannel(src, dst, channels, 3), Status::invalid) << channels;
    }
    for (const int k : {-1, 0, 4}) {
        EXPECT_EQ(medianFilterMultiChannel(src, dst, 3, k), Status::invalid) << k;
    }
}

}  // namespace
}  // namespace tov
