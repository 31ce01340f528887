/*
 * Checks the single-plane remaps against slow reference sums written out here. Random maps drive
 * the four-pixel mean and the bilinear blend, with and without row spans, and each output pixel is
 * worked out again from the source through the reflecting or black border. Smaller cases fix what
 * happens just outside the frame, with map values that are not usable positions, and how far a map
 * is reported to reach beyond the frame.
 */
#include "engine/rectify/remap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "base/numeric.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kWidth = 90, kHeight = 61, kMapWidth = 300, kMapHeight = 40;

/// Positions all over a frame and around it, on whole pixels and between them.
struct Maps {
    test::GuardedPlane<float> x{kMapWidth, kMapHeight}, y{kMapWidth, kMapHeight};

    // The margin `beyond` is in pixels and applies to all four sides. The fixed seed gives the
    // same maps on each run.
    explicit Maps(float beyond) {
        std::mt19937 random(8);
        const auto position = [&](int length) {
            const float from = -beyond, to = static_cast<float>(length - 1) + beyond;
            // The upper 24 bits divided by 2^24 give a fraction from 0 to just below 1, which a
            // float holds exactly.
            const float p = from + (to - from) * static_cast<float>(random() >> 8) / 16777216.0f;
            // About one position in four is put on a whole pixel, where the fraction vanishes.
            return random() % 4 ? p : std::round(p);
        };
        for (int row = 0; row < kMapHeight; ++row)
            for (int column = 0; column < kMapWidth; ++column) {
                x.plane().at(column, row) = position(kWidth);
                y.plane().at(column, row) = position(kHeight);
            }
    }
    FrameMap pair(const RowSpan* spans = nullptr) { return {x, y, spans}; }
};

template <class T>
T mirrored(Plane<const T> src, int x, int y) {
    // This reflection does not repeat the edge pixel: with a width of 90, column -1 reads column 1
    // and column 90 reads column 88.
    return src.at(borderInterpolate(x, src.width, kBorderReflect101),
                  borderInterpolate(y, src.height, kBorderReflect101));
}
/// A map with spans sees black beyond the frame.
template <class T>
T seen(Plane<const T> src, int x, int y, bool spans, T black) {
    const bool inside = x >= 0 && y >= 0 && x < src.width && y < src.height;
    return inside || !spans ? mirrored(src, x, y) : black;
}

TEST(Remap, TakesMeansOfFourPixels) {
    test::Pool pool;
    test::GuardedPlane<uint8_t> luma(kWidth, kHeight, 3), out(kMapWidth, kMapHeight, 4);
    test::GuardedPlane<ChromaPair> chroma(kWidth / 2, kHeight / 2, 5), pairs(kMapWidth, kMapHeight, 6);
    RowSpan spans[kMapHeight];
    // Row 0 covers columns 0 to 269 and row 39 covers 39 to 230. Row 7 is then emptied, so that a
    // row with nothing to draw occurs too.
    for (int y = 0; y < kMapHeight; ++y) spans[y] = {static_cast<int16_t>(y), static_cast<int16_t>(270 - y)};
    spans[7] = {};
    // With 0, only the right and lower neighbours can leave the frame. A margin of 500 is several
    // frames wide, so reflection has to work repeatedly.
    for (const float beyond : {0.0f, 500.0f})
        for (const RowSpan* s : {static_cast<const RowSpan*>(nullptr), static_cast<const RowSpan*>(spans)}) {
            Maps maps(beyond);
            const FrameMap map = maps.pair(s);
            (s ? remapLumaSpansMT : remapLumaMT)(pool, luma, out, map);
            remapChromaFullSpansMT(pool, chroma, pairs, map);
            for (int y = 0; y < kMapHeight; ++y)
                for (int x = 0; x < kMapWidth; ++x) {
                    // The cast cuts towards zero, so -0.5 still counts as pixel 0. The shift for
                    // chroma below rounds down instead: -3 becomes column -2.
                    const int u = static_cast<int>(map.x.at(x, y)), v = static_cast<int>(map.y.at(x, y));
                    // Starting at 2 rounds the mean to the nearest value: a sum of 42 gives 44 / 4
                    // = 11, a sum of 41 gives 43 / 4 = 10.
                    int sum = 2, sumV = 2, sumU = 2;
                    for (int k = 0; k < 4; ++k) {
                        sum += seen<uint8_t>(luma.view(), u + k % 2, v + k / 2, s, 0);
                        // Black beyond the frame means 128 for both chroma values, whereas pixels
                        // outside a span are 0 in chroma as in luma.
                        const ChromaPair c = seen<ChromaPair>(chroma.view(), (u >> 1) + k % 2,
                                                              (v >> 1) + k / 2, s, {128, 128});
                        sumV += c.v;
                        sumU += c.u;
                    }
                    const bool inside = map.columns(y).contains(x);
                    ASSERT_EQ(out.plane().at(x, y), inside ? sum / 4 : 0) << x << ", " << y;
                    ASSERT_EQ(pairs.plane().at(x, y).v, inside ? sumV / 4 : 0) << x << ", " << y;
                    ASSERT_EQ(pairs.plane().at(x, y).u, inside ? sumU / 4 : 0) << x << ", " << y;
                }
        }
}

TEST(Remap, BlendsBetweenPixels) {
    test::GuardedPlane<uint8_t> luma(kWidth, kHeight, 3), out(kMapWidth, kMapHeight, 4);
    Maps maps(0);
    remapBilinearLumaMT(nullptr, luma, out, maps.pair());
    for (int y = 0; y < kMapHeight; ++y)
        for (int x = 0; x < kMapWidth; ++x) {
            const float px = maps.x.plane().at(x, y), py = maps.y.plane().at(x, y);
            // Positions are not negative here, so the cast is a floor. At the last column the
            // right neighbour is a reflected one, but its weight is 0.
            const int u = static_cast<int>(px), v = static_cast<int>(py);
            const float fx = px - static_cast<float>(u), fy = py - static_cast<float>(v);
            const auto at = [&](int i, int j) { return static_cast<float>(mirrored(luma.view(), i, j)); };
            const float upper = at(u, v) * (1 - fx) + at(u + 1, v) * fx;
            const float lower = at(u, v + 1) * (1 - fx) + at(u + 1, v + 1) * fx;
            // Weights have ten bits.
            ASSERT_NEAR(out.plane().at(x, y), upper * (1 - fy) + lower * fy, 1.01) << px << ", " << py;
        }
}

TEST(Remap, GoesOnJustOutside) {
    test::GuardedPlane<uint8_t> luma(3, 2), out(3, 1);
    test::GuardedPlane<float> x(3, 1), y(3, 1);
    constexpr uint8_t columns[] = {100, 60, 200};
    for (int i = 0; i < 6; ++i) luma.plane().at(i % 3, i / 3) = columns[i % 3];
    y.fill(0);
    // Left of the frame the slope of the first two pixels continues: at -0.5 the weights are 1.5
    // and -0.5, so 150 - 30 = 120. Reflection would give 80 instead.
    x.plane().at(0, 0) = -0.5f, x.plane().at(1, 0) = -0.25f, x.plane().at(2, 0) = 0;
    remapBilinearLumaMT(nullptr, luma, out, {x, y});
    EXPECT_EQ(out.plane().at(0, 0), 120);
    EXPECT_EQ(out.plane().at(1, 0), 110);
    EXPECT_EQ(out.plane().at(2, 0), 100);
}

TEST(Remap, StaysInTheFrameWhateverTheMapSays) {
    // 2^31 is the first float above the range of int, where a plain cast is undefined in C++, as
    // it is for infinities and NAN.
    constexpr float kWild[] = {1e30f, -1e30f, INFINITY, -INFINITY, NAN, 2147483648.0f, -2147483648.0f, -0.5f};
    test::GuardedPlane<uint8_t> luma(2, 2), out(kMapWidth, kMapHeight);
    test::GuardedPlane<ChromaPair> chroma(1, 1), pairs(kMapWidth, kMapHeight);
    luma.fill(77);
    Maps maps(0);
    for (int y = 0; y < kMapHeight; ++y)
        for (int x = 0; x < kMapWidth; ++x) {
            // Columns step through x and blocks of eight columns through y, so 64 columns hold
            // every pairing of the eight values.
            maps.x.plane().at(x, y) = kWild[x % 8];
            maps.y.plane().at(x, y) = kWild[x / 8 % 8];
        }
    for (const auto remap : {&remapLumaMT, &remapBilinearLumaMT}) {
        remap(nullptr, luma, out, maps.pair());
        // With all source pixels equal, whatever place is chosen has to give 77, even with the
        // negative weight at -0.5.
        for (const uint8_t p : out.pixels()) ASSERT_EQ(p, 77);
    }
    remapChromaFullSpansMT(nullptr, chroma, pairs, maps.pair());
    for (const ChromaPair p : pairs.pixels()) ASSERT_EQ(p.v, chroma.plane().at(0, 0).v);
}

TEST(Remap, KnowsHowFarMapsReach) {
    test::GuardedPlane<float> x(9, 7), y(9, 7);
    // Positions from 0 to 18 need no border in a frame of 20, since the right neighbour of 18 is
    // 19. Beyond that the distance is rounded up: 18.5 gives 1, -3.2 gives 4, and 40 gives 40 - 18
    // = 22.
    const struct {
        float x, y;  // of a corner; the rest lies inside
        int range;
    } cases[] = {{5, 5, 0}, {18, 5, 0}, {18.5f, 5, 1}, {-3.2f, 5, 4}, {5, -6, 6}, {5, 40, 22}};
    // The altered corner is in column 0, which `all` includes and `inner` leaves out, so the last
    // check expects 0.
    const std::vector<RowSpan> all(7, {0, 9}), inner(7, {1, 8});
    for (const auto& c : cases) {
        x.fill(4), y.fill(4);
        x.plane().at(0, 6) = c.x, y.plane().at(0, 6) = c.y;
        EXPECT_EQ(mapValueRange({x, y}, 20, 20), c.range) << c.x << ", " << c.y;
        EXPECT_EQ(mapValueRangeSpans({x, y, all.data()}, 20, 20), c.range) << c.x << ", " << c.y;
        EXPECT_EQ(mapValueRangeEdgesSpans({x, y, inner.data()}, 20, 20), 0) << c.x << ", " << c.y;
    }
}

}  // namespace
}  // namespace tov
