/*
 * Checks nearest, bilinear and area resizing against rows worked out by hand and against slow
 * reference formulas. Look gives the two source positions and the weight for one direction, and
 * expectFourNeighbours combines two of them into the expected byte; plainArea does the like for
 * area means, with fractions of pixels. Further tests compare one channel with two, runs with
 * different pools, and the output before and after failed allocations.
 */
#include "mat/resize.h"

#include <algorithm>
#include <array>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

template <class Resize>
std::vector<uint8_t> resized(std::vector<uint8_t> row, int width, Resize resize) {
    Plane<uint8_t> src{row.data(), static_cast<int>(row.size()), 1, 0};
    std::vector<uint8_t> out(static_cast<size_t>(width));
    Plane<uint8_t> dst{out.data(), width, 1, 0};
    resize(src, dst);
    return out;
}

// Bilinear pixel d looks at (d + 0.5) * source / destination - 0.5. From 4 to 8 pixels, d = 1
// looks at 0.25, which gives 25 between 0 and 100; d = 0 would look at -0.25 and is held at the
// first pixel.
TEST(Resize, PixelCentresLineUp) {
    const auto bilinear = [](auto s, auto d) { ASSERT_EQ(resizeBilinear(nullptr, s, d), Status::ok); };
    const auto nearest = [](auto s, auto d) { resizeNearest8(nullptr, s, d); };
    using Row = std::vector<uint8_t>;
    EXPECT_EQ(resized({0, 100, 200, 40}, 8, bilinear), (Row{0, 25, 75, 125, 175, 160, 80, 40}));
    EXPECT_EQ(resized({0, 10, 20, 30, 40, 50, 60, 70}, 4, bilinear), (Row{5, 25, 45, 65}));
    // Nearest takes no half off at the end: d = 0 looks at 0.5 * 8 / 4 = 1, the second pixel.
    EXPECT_EQ(resized({0, 10, 20, 30, 40, 50, 60, 70}, 4, nearest), (Row{10, 30, 50, 70}));
    EXPECT_EQ(resized({1, 2, 3, 4}, 8, nearest), (Row{1, 1, 2, 2, 3, 3, 4, 4}));
    // Pixel 91 looks at 91.5 * 2 / 122 - 0.5 = 1, exactly the last pixel. Should float rounding
    // end just below 1, the weight has to round up to the full 128 to give 200 still.
    EXPECT_EQ(resized({0, 200}, 122, bilinear)[91], 200);
    EXPECT_EQ(resized({7}, 5, bilinear), (Row{7, 7, 7, 7, 7}));
}

TEST(Resize, NearestPixelsStayWhole) {
    GuardedPlane<uint32_t> src(17, 9, 1), dst(40, 5, 2);
    GuardedPlane<uint8_t> low(17, 9, 3), lowOut(40, 5, 4);
    // The small plane holds the low bytes of the large one, so both calls must choose the same
    // source pixels.
    for (int i = 0; i < 17 * 9; ++i)
        low.plane().at(i % 17, i / 17) = static_cast<uint8_t>(src.plane().at(i % 17, i / 17));
    resizeNearest32(nullptr, src, dst);
    resizeNearest8(nullptr, low, lowOut);
    const std::vector<uint32_t> all = src.pixels();
    for (int i = 0; i < 40 * 5; ++i) {
        const uint32_t pixel = dst.plane().at(i % 40, i / 40);
        ASSERT_EQ(static_cast<uint8_t>(pixel), lowOut.plane().at(i % 40, i / 40));
        // A pixel mixed from several others would hardly be found in the source.
        ASSERT_NE(std::find(all.begin(), all.end(), pixel), all.end());
    }
}

/// Where a destination pixel looks in one direction.
struct Look {
    int index, next, weight;
    Look(int d, int source, int destination) {
        const float scale = static_cast<float>(source) / static_cast<float>(destination);
        const float at = std::max(0.0f, scale * (static_cast<float>(d) + 0.5f) - 0.5f);
        index = std::min(static_cast<int>(at), source - 1);
        next = std::min(index + 1, source - 1);
        // In steps of 1/128 and rounded, so 0.25 gives 32 and a position just below the next pixel
        // can give all of 128.
        weight = static_cast<int>((at - static_cast<float>(index)) * 128 + 0.5f);
    }
};

template <class T>
void expectFourNeighbours(test::Size from, test::Size to) {
    // The planes are viewed as bytes: position i is channel i % channels of pixel i / channels,
    // and neighbours lie that many bytes apart.
    constexpr int channels = sizeof(T);
    GuardedPlane<T> src(from.width, from.height, 1), dst(to.width, to.height, 2);
    ASSERT_EQ(resizeBilinear(nullptr, src, dst), Status::ok);
    const Plane<const uint8_t> in = src.view().template as<const uint8_t>(),
                               out = dst.view().template as<const uint8_t>();
    for (int y = 0; y < to.height; ++y) {
        for (int i = 0; i < channels * to.width; ++i) {
            const Look h(i / channels, from.width, to.width), v(y, from.height, to.height);
            const auto row = [&](int j) {
                const uint8_t* const r = in.row(j) + i % channels;
                return r[channels * h.index] * (128 - h.weight) + r[channels * h.next] * h.weight;
            };
            // Both weights are out of 128, so the sum is out of 128 * 128 = 1 << 14, and 8192 is
            // half of that, for rounding.
            const int sum = row(v.index) * (128 - v.weight) + row(v.next) * v.weight;
            ASSERT_EQ(out.at(i, y), (sum + 8192) >> 14)
                << channels << " channels, " << from.width << " x " << from.height << " to " << to.width
                << " x " << to.height << ", at " << i << ", " << y;
        }
    }
}

TEST(Resize, BilinearIsTheSumOfFourNeighbours) {
    for (const test::Size from : test::kTrickySizes) {
        for (const test::Size to : {test::Size{1, 1}, {2, 9}, {13, 4}, {66, 45}, {300, 7}}) {
            expectFourNeighbours<uint8_t>(from, to);
            expectFourNeighbours<ChromaPair>(from, to);
            expectFourNeighbours<Bgr>(from, to);
        }
    }
}

/// The mean of the covered area, each pixel counted with its share.
double plainArea(Plane<const uint8_t> src, int x, int y, double sx, double sy) {
    double sum = 0;
    // The overlap of pixel i, which covers i to i + 1, with the wanted range. From 7 to 3 pixels,
    // x = 1 covers 2.33 to 4.67, so pixels 2, 3 and 4 count 0.67, 1 and 0.67.
    const auto share = [](int i, double from, double to) {
        return std::max(0.0, std::min(to, i + 1.0) - std::max<double>(from, i));
    };
    for (int j = 0; j < src.height; ++j) {
        for (int i = 0; i < src.width; ++i) {
            sum += src.at(i, j) * share(i, x * sx, (x + 1) * sx) * share(j, y * sy, (y + 1) * sy);
        }
    }
    return sum / (sx * sy);
}

TEST(Resize, AreaIsTheCoveredMean) {
    for (const auto& [w, h, dw, dh] :
         {std::array{8, 8, 4, 2}, {7, 5, 3, 5}, {33, 17, 10, 16}, {50, 40, 49, 39}}) {
        GuardedPlane<uint8_t> src(w, h, 1), dst(dw, dh, 2);
        ASSERT_EQ(resizeArea8(nullptr, src, dst), Status::ok);
        for (int y = 0; y < dh; ++y) {
            for (int x = 0; x < dw; ++x) {
                const double mean = plainArea(src, x, y, double{1} * w / dw, double{1} * h / dh);
                ASSERT_NEAR(dst.plane().at(x, y), mean, 0.9) << w << " x " << h << " at " << x << ", " << y;
            }
        }
    }
}

TEST(Resize, ChannelsAndBandsDontMatter) {
    for (const auto& [w, h, dw, dh] :
         {std::array{31, 17, 64, 40}, {64, 40, 31, 17}, {9, 9, 9, 9}, {20, 30, 40, 10}, {1, 1, 3, 3}}) {
        GuardedPlane<ChromaPair> pairs(w, h, 3);
        GuardedPlane<uint8_t> single(w, h, 4);
        for (int y = 0; y < h; ++y) {
            // This is the u channel alone, so its result must equal u in the result for pairs.
            for (int x = 0; x < w; ++x) single.plane().at(x, y) = pairs.plane().at(x, y).u;
        }
        for (const bool area : {false, true}) {
            std::vector<uint8_t> first;
            test::expectSameHoweverCut([&](QcvParallelPool* pool, int) {
                GuardedPlane<ChromaPair> pairsOut(dw, dh, 5);
                GuardedPlane<uint8_t> out(dw, dh, 6);
                const Status a =
                    area ? resizeAreaC2(pool, pairs, pairsOut) : resizeBilinear(pool, pairs, pairsOut);
                const Status b = area ? resizeArea8(pool, single, out) : resizeBilinear(pool, single, out);
                EXPECT_EQ(a, Status::ok);
                EXPECT_EQ(b, Status::ok);
                for (int y = 0; y < dh; ++y) {
                    for (int x = 0; x < dw; ++x) EXPECT_EQ(out.plane().at(x, y), pairsOut.plane().at(x, y).u);
                }
                return out.pixels();
            });
        }
    }
}

TEST(Resize, LeavesTheOutputAloneWithoutMemory) {
    GuardedPlane<uint8_t> src(9, 9), dst(5, 5, 2);
    const auto before = dst.pixels();
    for (int i = 1; i <= 2; ++i) {
        // The cast picks one overload of resizeBilinear, since the list needs a single function
        // type.
        for (const auto resize :
             {static_cast<Status (*)(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>)>(resizeBilinear),
              resizeArea8}) {
            const test::FailAllocation fail(i);
            EXPECT_EQ(resize(nullptr, src, dst), Status::noMemory) << i;
        }
    }
    // None of the four failed runs may have written even a part of its result.
    EXPECT_EQ(dst.pixels(), before);
    EXPECT_EQ(resizeBilinear(nullptr, Plane<const uint8_t>{}, dst.plane()), Status::invalid);
}

}  // namespace
}  // namespace tov
