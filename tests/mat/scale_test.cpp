/*
 * Checks halving and quartering by block means, and doubling by two methods. The expected means
 * are summed directly from the source, while doubling is compared with tables worked out for a 2 x
 * 2 image. Doubling is also run with different pools, which must not change a pixel.
 */
#include "mat/scale.h"

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Scale, ReducesByBlockMeans) {
    test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        // One column and three rows more than the blocks need; they must not affect the means.
        GuardedPlane<uint8_t> src(4 * s.width + 1, 4 * s.height + 3), half(2 * s.width, 2 * s.height, 2),
            quarter(s.width, s.height, 3);
        GuardedPlane<ChromaPair> chroma(4 * s.width, 4 * s.height, 4),
            chromaHalf(2 * s.width, 2 * s.height, 5), chromaQuarter(s.width, s.height, 6);
        downscale2xAverage(pool, src.view(), half.plane());
        downscale4xAverage(pool, src, quarter);
        downscale2xChroma(pool, chroma, chromaHalf);
        downscale4xChroma(pool, chroma, chromaQuarter);
        const auto sum = [](auto plane, int x, int y, int side, auto get) {
            int total = 0;
            for (int i = 0; i < side * side; ++i) total += get(plane.at(x + i % side, y + i / side));
            return total;
        };
        const auto byte = [](uint8_t b) { return int{b}; };
        const auto v = [](ChromaPair p) { return int{p.v}; };
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                ASSERT_EQ(half.plane().at(x, y), (sum(src.plane(), 2 * x, 2 * y, 2, byte) + 2) / 4);
                ASSERT_EQ(quarter.plane().at(x, y), (sum(src.plane(), 4 * x, 4 * y, 4, byte) + 8) / 16);
                ASSERT_EQ(chromaHalf.plane().at(x, y).v, (sum(chroma.plane(), 2 * x, 2 * y, 2, v) + 2) / 4);
                // Quartering chroma takes only the inner 2 x 2 of each 4 x 4 block, hence the
                // offset of 1.
                ASSERT_EQ(chromaQuarter.plane().at(x, y).v,
                          (sum(chroma.plane(), 4 * x + 1, 4 * y + 1, 2, v) + 2) / 4);
            }
        }
    }
    GuardedPlane<int16_t> four(2, 2), one(1, 1);
    // Three times the first value and once the second. For -3 and -2 the sum is -11, and the mean
    // -2.75 must become -3, not be cut to -2. The extremes need sums wider than 16 bits.
    for (const auto& [a, b, expected] :
         {std::array{-3, -2, -3}, {32767, 32767, 32767}, {-32768, -32768, -32768}}) {
        four.fill(static_cast<int16_t>(a));
        four.plane().at(1, 1) = static_cast<int16_t>(b);
        downscale2x16(nullptr, four.view(), one.plane());
        EXPECT_EQ(one.plane().at(0, 0), expected);
    }
}

TEST(Scale, DoublesWithCentresOrCornersInLine) {
    GuardedPlane<uint8_t> src(2, 2), centred(5, 5, 2), corner(4, 4, 3);
    const uint8_t pixels[] = {10, 20, 30, 40};
    for (int i = 0; i < 4; ++i) src.plane().at(i % 2, i / 2) = pixels[i];
    // Even pixels are copies and odd ones lie halfway to the next, as 15 between 10 and 20; the
    // last has no next and repeats.
    upscale2xCopyPlane(nullptr, src.view(), corner.plane());
    EXPECT_EQ(corner.pixels(),
              (std::vector<uint8_t>{10, 15, 20, 20, 20, 25, 30, 30, 30, 35, 40, 40, 30, 35, 40, 40}));
    // Here the new pixels lie a quarter off the old: 10 * 0.75 + 20 * 0.25 = 12.5 gives 13. The
    // fifth row and column, beyond twice the source, repeat the fourth.
    upscale2xBilinear(nullptr, src, centred);
    EXPECT_EQ(centred.pixels(), (std::vector<uint8_t>{10, 13, 18, 20, 20, 15, 18, 23, 25, 25, 25, 28, 33,
                                                      35, 35, 30, 33, 38, 40, 40, 30, 33, 38, 40, 40}));
}

TEST(Scale, DoublingDoesntDependOnBands) {
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<ChromaPair> src(s.width, s.height);
        test::expectSameHoweverCut([&](QcvParallelPool* pool, int) {
            GuardedPlane<ChromaPair> copy(2 * s.width + 1, 2 * s.height + 1, 2);
            // Viewed as bytes the source is twice as wide, hence 4 * s.width after doubling.
            GuardedPlane<uint8_t> blend(4 * s.width, 2 * s.height, 3);
            upscale2xCopy(pool, src.view(), copy.plane());
            upscale2xBilinear(pool, src.view().as<const uint8_t>(), blend);
            std::vector<uint8_t> all = blend.pixels();
            for (const ChromaPair p : copy.pixels()) all.insert(all.end(), {p.v, p.u});
            return all;
        });
    }
}

}  // namespace
}  // namespace tov
