/*
 * Compares the bicubic resizers with slow models that compute one output sample at a time. There
 * are two models, because an exact doubling through resizeBicubic follows a shorter formula than
 * the general path and rounds differently. The results must match bit for bit, with a pool,
 * without one and through the exported functions. Chroma in NV21 and I420 is copied rather than
 * interpolated, so it is checked against positions instead of weights.
 */
#include <cmath>

#include "imgproc/resize/bicubic_2x.h"
#include "support/fail.h"
#include "support/guarded_nv21.h"
#include "support/pools.h"
#include "tovalin/toolkit/resize.h"

namespace tov {
namespace {

using test::GuardedNv21;
using test::GuardedPlane;
using test::Size;

/// Weight in 1/1024 of a sample at distance t from a position.
int weight(double t) {
    t = std::abs(t);
    const double k = t <= 1  ? 1.5 * t * t * t - 2.5 * t * t + 1
                     : t < 2 ? -0.5 * t * t * t + 2.5 * t * t - 4 * t + 2
                             : 0;
    // The cast cuts toward zero, so negative weights are rounded up: t = 1.5 gives -64 + 0.5 and
    // thus -63, while t = 0.5 gives 576. The four weights halfway between samples therefore add up
    // to 1026, not 1024, and the model has to keep that to match.
    return static_cast<int>(1024 * k + 0.5);
}

// Splits the source position of output sample i into a whole index and a fraction in 1024ths.
// Positions start at the corner, without a half-pixel shift. From 40 to 53 samples, i = 1 lies at
// 0.7547, so the index is 0 and the fraction 773 / 1024.
struct Position {
    int index;
    double fraction;

    Position(int i, int source, int destination) {
        // The ratio is rounded to float before the product is. Multiplying first or using double
        // could move a position across a 1024th and change the expected sample.
        const float at =
            static_cast<float>(i) * (static_cast<float>(source) / static_cast<float>(destination));
        index = static_cast<int>(at);
        fraction = std::floor((at - static_cast<float>(index)) * 1024 + 0.5f) / 1024;
    }
};

int plainSample(Plane<const uint8_t> src, Position x, Position y) {
    // Half of 1 << 20, the scale of two multiplied weights of 1024ths, so the shift at the end
    // rounds to nearest. Sums stay near 417 million at most, well within int.
    int sum = 1 << 19;
    for (int j = -1; j <= 2; ++j) {
        for (int i = -1; i <= 2; ++i) {
            sum +=
                weight(j - y.fraction) * weight(i - x.fraction) *
                src.at(std::clamp(x.index + i, 0, src.width - 1), std::clamp(y.index + j, 0, src.height - 1));
        }
    }
    // Negative weights can push the result below 0 or above 255 next to sharp edges.
    return std::clamp(sum >> 20, 0, 255);
}

TEST(Bicubic, EqualsTheFormulaWithAndWithoutPool) {
    test::Pool pool;
    const struct {
        // The first entry is an exact doubling. Both resizeBicubicGeneric and the exported
        // function must use the general formula for it, unlike resizeBicubic.
        Size from, to;
    } scalings[] = {{{5, 5}, {10, 10}}, {{40, 31}, {53, 77}}, {{67, 70}, {19, 8}}, {{9, 200}, {130, 6}}};
    for (const auto& s : scalings) {
        GuardedPlane<uint8_t> src(s.from.width, s.from.height, 1), alone(s.to.width, s.to.height, 2),
            pooled(s.to.width, s.to.height, 3), exported(s.to.width, s.to.height, 4);
        ASSERT_EQ(resizeBicubicGeneric(nullptr, src, alone), Status::ok);
        ASSERT_EQ(resizeBicubicGeneric(pool, src, pooled), Status::ok);
        // Six words, or 24 bytes, for each output column.
        std::vector<uint32_t> scratch(static_cast<size_t>(6 * s.to.width));
        ASSERT_EQ(qcvResizeSingleComponentBicubicu8(
                      scratch.data(), 24 * s.to.width, src.plane().data, static_cast<uint32_t>(s.from.width),
                      static_cast<uint32_t>(s.from.height), static_cast<uint32_t>(src.plane().pitch),
                      exported.plane().data, static_cast<uint32_t>(s.to.width),
                      static_cast<uint32_t>(s.to.height), static_cast<uint32_t>(exported.plane().pitch)),
                  0);
        EXPECT_EQ(pooled.pixels(), alone.pixels());
        EXPECT_EQ(exported.pixels(), alone.pixels());
        for (int y = 0; y < s.to.height; ++y) {
            for (int x = 0; x < s.to.width; ++x) {
                ASSERT_EQ(alone.plane().at(x, y), plainSample(src, Position(x, s.from.width, s.to.width),
                                                              Position(y, s.from.height, s.to.height)))
                    << s.from.width << " x " << s.from.height << " to " << s.to.width << " x " << s.to.height
                    << ", at " << x << ", " << y;
            }
        }
    }
}

TEST(BicubicDoubling, InterpolatesBetweenKeptSamples) {
    test::Pool pool;
    for (const Size s : {Size{5, 5}, {100, 56}, {33, 21}}) {
        GuardedPlane<uint8_t> src(s.width, s.height, 1), dst(2 * s.width, 2 * s.height, 2),
            alone(2 * s.width, 2 * s.height, 3);
        ASSERT_EQ(resizeBicubic(pool, src, dst), Status::ok);
        ASSERT_EQ(resizeBicubic(nullptr, src, alone), Status::ok);
        EXPECT_EQ(dst.pixels(), alone.pixels());
        // The value halfway between samples k and k + 1, with weights -1, 9, 9, -1 in sixteenths
        // and 8 added for rounding. Samples 0, 100, 100, 0 give (1800 + 8) >> 4 = 113, an
        // overshoot that the clamp limits to 255 at the bright end.
        const auto middle = [](auto at, int k, int count) {
            const auto sample = [&](int i) { return int{at(std::clamp(i, 0, count - 1))}; };
            return std::clamp((9 * (sample(k) + sample(k + 1)) - sample(k - 1) - sample(k + 2) + 8) >> 4, 0,
                              255);
        };
        for (int y = 0; y < 2 * s.height; ++y) {
            for (int x = 0; x < 2 * s.width; ++x) {
                // Even columns are source samples unchanged, odd ones are interpolated. The
                // vertical step below takes these already rounded and clamped values, so swapping
                // the two directions could give other results.
                const auto across = [&](int row) {
                    return x % 2 == 0 ? src.plane().at(x / 2, row)
                                      : middle([&](int i) { return src.plane().at(i, row); }, x / 2, s.width);
                };
                const int expected = y % 2 == 0 ? across(y / 2) : middle(across, y / 2, s.height);
                ASSERT_EQ(dst.plane().at(x, y), expected) << s.width << " wide, at " << x << ", " << y;
            }
        }
        // These weights add up to exactly 16, so a flat image must stay flat: (16 * 201 + 8) >> 4
        // = 201.
        src.fill(201);
        ASSERT_EQ(resizeBicubic(pool, src, dst), Status::ok);
        EXPECT_EQ(dst.pixels(), std::vector<uint8_t>(static_cast<size_t>(4 * s.width * s.height), 201));
    }
}

TEST(Bicubic, LeavesTheOutputAloneWhenItFails) {
    GuardedPlane<uint8_t> small(4, 9, 1), twice(8, 18, 2), src(9, 9, 3), dst(14, 11, 4), doubled(18, 18, 5);
    const auto before = std::pair(twice.pixels(), dst.pixels());
    // Doubling refuses a source 4 columns wide, whereas the test above doubles one of 5 x 5.
    EXPECT_EQ(resizeBicubic(nullptr, small, twice), Status::invalid);
    for (const int n : {1, 2}) {
        const test::FailAllocation fail(n);
        EXPECT_EQ(resizeBicubic(nullptr, src, dst), Status::noMemory);
    }
    {
        const test::FailAllocation fail(1);
        EXPECT_EQ(resizeBicubic(nullptr, src, doubled), Status::noMemory);
    }
    EXPECT_EQ(std::pair(twice.pixels(), dst.pixels()), before);
}

int32_t resizeNv21(std::vector<uint32_t>& scratch, GuardedNv21& src, GuardedNv21& dst) {
    const auto u = [](auto n) { return static_cast<uint32_t>(n); };
    // The capacity is passed in bytes and follows the vector's current size, so a caller tests a
    // short scratch just by shrinking the vector.
    return qcvResizeNV21Bicubicu8(scratch.data(), static_cast<int32_t>(4 * scratch.size()),
                                  src.image.planes[0], u(src.image.pitches[0]), src.image.planes[1],
                                  u(src.image.pitches[1]), u(src.image.width), u(src.image.height),
                                  dst.image.planes[0], u(dst.image.pitches[0]), dst.image.planes[1],
                                  u(dst.image.pitches[1]), u(dst.image.width), u(dst.image.height));
}

TEST(BicubicNv21, CopiesChromaFromNearbyPairs) {
    GuardedNv21 src(9, 7, 1), dst(19, 11, 3);
    std::vector<uint32_t> scratch(6 * 19);
    ASSERT_EQ(resizeNv21(scratch, src, dst), 0);
    GuardedPlane<uint8_t> luma(19, 11, 5);
    ASSERT_EQ(resizeBicubic(nullptr, src.y, luma), Status::ok);
    EXPECT_EQ(dst.y.pixels(), luma.pixels());
    // Destination pair k lies at source column 18 k / 19. Left of column 1 pair 1 stands in for pair 0.
    const int pairs[] = {1, 1, 0, 1, 1, 2, 2, 3, 3};
    // Three source chroma rows serve five output rows, and r * 3 / 5 picks 0, 0, 1, 1, 2.
    for (int r = 0; r < 5; ++r) {
        for (int k = 0; k < 9; ++k) {
            EXPECT_EQ(dst.vu.plane().at(2 * k, r), src.vu.plane().at(2 * pairs[k], r * 3 / 5))
                << k << ", " << r;
            EXPECT_EQ(dst.vu.plane().at(2 * k + 1, r), src.vu.plane().at(2 * pairs[k] + 1, r * 3 / 5));
        }
    }
    // Leaves 113 words where 6 * 19 = 114 are needed, so the call has to refuse with -2.
    scratch.pop_back();
    EXPECT_EQ(resizeNv21(scratch, src, dst), -2);

    GuardedNv21 tiny(3, 3, 7), copy(3, 3, 9);
    // At equal sizes the image is copied, which takes no scratch at all.
    std::vector<uint32_t> none;
    ASSERT_EQ(resizeNv21(none, tiny, copy), 0);
    EXPECT_EQ(copy.pixels(), tiny.pixels());
}

TEST(BicubicI420, ResizesLikeNv21) {
    GuardedNv21 src(12, 10, 1), dst(16, 14, 3);
    std::vector<uint32_t> scratch(6 * 16);
    ASSERT_EQ(resizeNv21(scratch, src, dst), 0);
    GuardedPlane<uint8_t> u(6, 5, 5), v(6, 5, 6), outU(8, 7, 7), outV(8, 7, 8), luma(16, 14, 9);
    for (int y = 0; y < 5; ++y) {
        for (int x = 0; x < 6; ++x) {
            // NV21 stores V before U in each pair, so even bytes go to the V plane and odd ones to
            // the U plane.
            v.plane().at(x, y) = src.vu.plane().at(2 * x, y);
            u.plane().at(x, y) = src.vu.plane().at(2 * x + 1, y);
        }
    }
    const auto pitch = [](GuardedPlane<uint8_t>& p) { return static_cast<uint32_t>(p.plane().pitch); };
    ASSERT_EQ(
        qcvResizeI420Bicubicu8(scratch.data(), 24 * 16, src.y.plane().data, pitch(src.y), u.plane().data,
                               pitch(u), v.plane().data, pitch(v), 12, 10, luma.plane().data, pitch(luma),
                               outU.plane().data, pitch(outU), outV.plane().data, pitch(outV), 16, 14),
        0);
    EXPECT_EQ(luma.pixels(), dst.y.pixels());
    for (int y = 0; y < 7; ++y) {
        for (int x = 0; x < 8; ++x) {
            EXPECT_EQ(outV.plane().at(x, y), dst.vu.plane().at(2 * x, y));
            EXPECT_EQ(outU.plane().at(x, y), dst.vu.plane().at(2 * x + 1, y));
        }
    }
}

}  // namespace
}  // namespace tov
