/*
 * Checks mask and blend operations pixel by pixel against rules written as small lambdas, and
 * percentile ranges against counts done by hand. The helper check runs an operation into a
 * separate destination and again onto its own first input, and both must give the same pixels. The
 * blending of chroma pairs and the percentiles have inputs of their own.
 */
#include "engine/mat/masks.h"

#include <cstdlib>

#include "engine/mat/percentiles.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// Runs op(dst) on a destination of its own and on one of the inputs, with a pool, and compares each pixel
/// with expected(a, b).
template <class Op, class Expected>
void check(const char* name, Op op, Expected expected) {
    test::Pool pool;
    // a and inPlace are built alike and get the same edits below, otherwise their results could
    // not be compared.
    GuardedPlane<uint8_t> a(67, 23, 1), b(67, 23, 2), dst(67, 23, 3), inPlace(67, 23, 1);
    for (int y = 0; y < 23; ++y) {  // extremes and equal values occur
        // Odd columns among these become 255 and even ones 0. This comes before b copies from a,
        // so at columns 0 and 35 both inputs share an extreme.
        for (int x = 0; x < 67; x += 5) a.plane().at(x, y) = inPlace.plane().at(x, y) = x % 2 ? 255 : 0;
        for (int x = 0; x < 67; x += 7) b.plane().at(x, y) = a.plane().at(x, y);
    }
    op(pool, a.view(), b.view(), dst.plane());
    // Only the first input is overwritten; b stays intact for the comparison below.
    op(nullptr, inPlace.view(), b.view(), inPlace.plane());
    EXPECT_EQ(dst.pixels(), inPlace.pixels()) << name;
    for (int y = 0; y < 23; ++y) {
        for (int x = 0; x < 67; ++x) {
            const int p = a.plane().at(x, y), q = b.plane().at(x, y);
            ASSERT_EQ(dst.plane().at(x, y), expected(p, q)) << name << " of " << p << ", " << q;
        }
    }
}

TEST(Masks, FollowTheirRules) {
    const auto mask = [](bool set) { return set ? 255 : 0; };
    // -1, 256 and 1000 do not fit a byte. They must act as plain numbers: below 256 selects every
    // pixel, above -1 too.
    for (const int t : {-1, 0, 1, 100, 254, 255, 256, 1000}) {
        check(
            "below", [t](QcvParallelPool* p, auto a, auto, auto d) { maskBelowThreshold(p, a, d, t); },
            [&](int a, int) { return mask(a < t); });
        check(
            "above", [t](QcvParallelPool* p, auto a, auto, auto d) { maskAboveThreshold(p, a, d, t); },
            [&](int a, int) { return mask(a > t); });
        check(
            "non-zero below", [t](QcvParallelPool* p, auto a, auto, auto d) { maskNonZeroBelow(p, a, d, t); },
            [&](int a, int) { return mask(a != 0 && a < t); });
        check(
            "difference", [t](QcvParallelPool* p, auto a, auto b, auto d) { absThreshold(p, a, b, d, t); },
            [&](int a, int b) { return mask(std::abs(a - b) > t); });
        // The lower bound is exclusive and the upper one inclusive. With low = 60 and t = 1 the
        // range is empty and the mask all 0.
        for (const int low : {-5, 0, 60, 255}) {
            check(
                "range", [=](QcvParallelPool* p, auto a, auto, auto d) { maskInRange(p, a, d, low, t); },
                [&](int a, int) { return mask(a > low && a <= t); });
        }
    }
    check(
        "and", [](QcvParallelPool* p, auto a, auto b, auto d) { maskAnd(p, a, b, d); },
        [&](int a, int b) { return mask(a && b); });
    check(
        "or", [](QcvParallelPool* p, auto a, auto b, auto d) { maskOr(p, a, b, d); },
        [&](int a, int b) { return mask(a || b); });
    // Works on the bits, unlike the two before, which treat any non-zero value as set: 5 and 3
    // give 6, not 0.
    check(
        "xor", [](QcvParallelPool* p, auto a, auto b, auto d) { maskXor(p, a, b, d); },
        [](int a, int b) { return a ^ b; });
    check(
        "minus", [](QcvParallelPool* p, auto a, auto b, auto d) { subtractClampU8(p, a, b, d); },
        [](int a, int b) { return a > b ? a - b : 0; });
    // The slope is the whole number 255 / 10 = 25, so 109 still gives 30 and 110 drops straight to
    // 0.
    check(
        "ramp", [](QcvParallelPool* p, auto a, auto, auto d) { rampDownMask(p, a, d, 100, 110, 10); },
        [](int a, int) { return a <= 100  ? 255
                                : a < 110 ? 255 - 25 * (a - 100)
                                          : 0; });
    // b serves as both the second image and the weight. The weights add up to 255 but the sum is
    // divided by 256, so two values of 255 give 254.
    check(
        "blend", [](QcvParallelPool* p, auto a, auto b, auto d) { alphaBlendByMask(p, a, b, d, b); },
        [](int a, int b) { return (a * (255 - b) + b * b + 128) >> 8; });
}

TEST(Masks, ChromaTakesTheUpperLeftWeight) {
    GuardedPlane<ChromaPair> a(9, 5, 1), b(9, 5, 2), dst(9, 5, 3);
    GuardedPlane<uint8_t> weight(18, 10, 4);
    alphaBlendChroma(nullptr, a, b, dst, weight);
    for (int y = 0; y < 5; ++y) {
        for (int x = 0; x < 9; ++x) {
            // One chroma pair covers 2 x 2 weights, of which only the upper left counts. Here the
            // weights add up to 256, so w = 0 returns a unchanged.
            const int w = weight.plane().at(2 * x, 2 * y);
            ASSERT_EQ(dst.plane().at(x, y).u,
                      (b.plane().at(x, y).u * w + a.plane().at(x, y).u * (256 - w) + 128) >> 8);
        }
    }
}

TEST(Percentiles, CutBothEnds) {
    GuardedPlane<uint8_t> map(10, 10);
    for (int i = 0; i < 100; ++i) map.plane().at(i % 10, i / 10) = static_cast<uint8_t>(i);
    const struct {
        // The share is cut from both ends: 10 per mille of 100 pixels is one pixel, leaving 1 to
        // 98. From one half on, both ends meet at 50.
        int perMille, low, high;
    } cases[] = {{0, 0, 99}, {10, 1, 98}, {500, 50, 50}, {900, 50, 50}};
    for (const auto& c : cases) {
        const Percentiles p = imagePercentileRange(map, c.perMille);
        EXPECT_EQ(p.low, c.low) << c.perMille;
        EXPECT_EQ(p.high, c.high) << c.perMille;
    }
    // Every second row and column: 2 to 88 without the zero.
    EXPECT_EQ(mapPercentileRange(map, 0).low, 2);
    EXPECT_EQ(mapPercentileRange(map, 0).high, 88);
    GuardedPlane<uint8_t> guide(10, 10, 2);
    guide.fill(0);
    // No pixel of the guide lies above the threshold, so nothing is counted and low stays at 255.
    EXPECT_EQ(mapPercentileRangeMasked(map, guide, 0, 0).low, 255);
    guide.plane().at(0, 0) = guide.plane().at(4, 4) = 200;
    // The guide admits the values 0 and 44, and the zero is skipped. The variant on the next line
    // reports the 0 instead.
    EXPECT_EQ(mapPercentileRangeMasked(map, guide, 0, 100).low, 44);
    EXPECT_EQ(mapPercentileRange3(map, guide, 0, 100).low, 0);
}

}  // namespace
}  // namespace tov
