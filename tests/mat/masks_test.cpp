/*
 * Compares mask, arithmetic and blending routines with one-pixel formulas. `check` runs an
 * operation on two row layouts through `checkAt`, which calls it once into a separate destination
 * and once onto its first input, then tests the pixels. Routines that work in place or write two
 * outputs are wrapped in small lambdas to fit that shape. Blends with a separate weight plane have
 * tests of their own.
 */
#include "mat/masks.h"

#include <cstdlib>

#include "mat/map_pixels.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// Runs op(dst) on a destination of its own and on one of the inputs, with a pool, and compares each pixel
/// with expected(a, b).
template <class Op, class Expected>
void checkAt(int width, int gap, const char* name, Op op, Expected expected) {
    test::Pool pool;
    // `inPlace` is built with the same arguments as `a` because both runs must start from the same
    // pixels for their results to agree.
    GuardedPlane<uint8_t> a(width, 23, 1, gap), b(width, 23, 2, gap), dst(width, 23, 3, gap),
        inPlace(width, 23, 1, gap);
    for (int y = 0; y < 23; ++y) {  // extremes and equal values occur
        // Even columns get 0 and odd ones 255, in both copies of the input. This comes before `b`
        // takes over every seventh pixel, so at column 35 both inputs are 255.
        for (int x = 0; x < width; x += 5) a.plane().at(x, y) = inPlace.plane().at(x, y) = x % 2 ? 255 : 0;
        for (int x = 0; x < width; x += 7) b.plane().at(x, y) = a.plane().at(x, y);
    }
    op(pool, a.view(), b.view(), dst.plane());
    // This run has no pool and overwrites its input, while `a` stays intact for the formula below.
    op(nullptr, inPlace.view(), b.view(), inPlace.plane());
    EXPECT_EQ(dst.pixels(), inPlace.pixels()) << name;
    for (int y = 0; y < 23; ++y) {
        for (int x = 0; x < width; ++x) {
            const int p = a.plane().at(x, y), q = b.plane().at(x, y);
            ASSERT_EQ(dst.plane().at(x, y), expected(p, q)) << name << " of " << p << ", " << q;
        }
    }
}

/// Rows with and without gaps between them.
template <class Op, class Expected>
void check(const char* name, Op op, Expected expected) {
    // Width 67 with a gap keeps the rows apart; width 56 without one makes the pixels contiguous,
    // so rows could be handled as one run.
    checkAt(67, 13, name, op, expected);
    checkAt(56, 0, name, op, expected);
}

TEST(Masks, FollowTheirRules) {
    const auto mask = [](bool set) { return set ? 255 : 0; };
    // Values outside 0 to 255 must not wrap to a byte: with -1 nothing is below and everything is
    // above, and with 256 the reverse holds.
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
        for (const int low : {-5, 0, 60, 255}) {
            // The lower limit is excluded and the upper included. Where `low` is not less than
            // `t`, the mask must be empty.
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
    check(
        "xor", [](QcvParallelPool* p, auto a, auto b, auto d) { maskXor(p, a, b, d); },
        [](int a, int b) { return a ^ b; });
    // The in-place routines change their own argument, so the first input is copied to the
    // destination beforehand. In the in-place run this copies a plane onto itself.
    const auto copy = [](QcvParallelPool* p, auto from, auto to) {
        mapPixels(p, to, from, [](uint8_t v) { return v; });
    };
    check(
        "maximum", [&](QcvParallelPool* p, auto a, auto b, auto d) { copy(p, a, d), maxInPlace8(p, d, b); },
        [](int a, int b) { return std::max(a, b); });
    check(
        "minimum", [&](QcvParallelPool* p, auto a, auto b, auto d) { copy(p, a, d), minInPlace8(p, d, b); },
        [](int a, int b) { return std::min(a, b); });
    check(
        "non-zero", [&](QcvParallelPool* p, auto a, auto, auto d) { copy(p, a, d), binarizeNonZero(p, d); },
        [&](int a, int) { return mask(a); });
    // The routine fills two masks at once. `wantBoth` decides which goes to the checked
    // destination, and the other lands in a spare plane.
    const auto split = [](QcvParallelPool* p, auto a, auto b, auto d, bool wantBoth) {
        GuardedPlane<uint8_t> other(d.width, d.height);
        splitMaskByMask(p, a, b, wantBoth ? d : other.plane(), wantBoth ? other.plane() : d);
    };
    check(
        "both", [&](QcvParallelPool* p, auto a, auto b, auto d) { split(p, a, b, d, true); },
        [&](int a, int b) { return mask(a && b); });
    check(
        "only a", [&](QcvParallelPool* p, auto a, auto b, auto d) { split(p, a, b, d, false); },
        [&](int a, int b) { return mask(a && !b); });
    check(
        "minus", [](QcvParallelPool* p, auto a, auto b, auto d) { subtractClampU8(p, a, b, d); },
        [](int a, int b) { return a > b ? a - b : 0; });
    // Between 100 and 110 the result falls by 25 a step, the whole part of 255 / 10: 101 gives 230
    // and 109 gives 30, then 110 drops to 0.
    check(
        "ramp", [](QcvParallelPool* p, auto a, auto, auto d) { rampDownMask(p, a, d, 100, 110, 10); },
        [](int a, int) { return a <= 100  ? 255
                                : a < 110 ? 255 - 25 * (a - 100)
                                          : 0; });
    // `b` is both the second image and the weight, hence b * b. The weights add up to 255 but the
    // shift divides by 256, so two inputs of 255 give (65025 + 128) >> 8 = 254.
    check(
        "blend", [](QcvParallelPool* p, auto a, auto b, auto d) { alphaBlendByMask(p, a, b, d, b); },
        [](int a, int b) { return (a * (255 - b) + b * b + 128) >> 8; });
}

TEST(Masks, SevenBitWeightsKeepBothEnds) {
    test::Pool pool;
    // The planes are 129 wide so that the column number can serve as the weight, from 0 to 128.
    GuardedPlane<uint8_t> a(129, 3), b(129, 3, 2), dst(129, 3, 3), weight(129, 3, 4);
    for (int y = 0; y < 3; ++y) {
        for (int x = 0; x <= 128; ++x) weight.plane().at(x, y) = static_cast<uint8_t>(x);
    }
    alphaBlend7Bit(pool, a, b, dst, weight);
    for (int y = 0; y < 3; ++y) {
        for (int w = 0; w <= 128; ++w) {
            const int p = a.plane().at(w, y), q = b.plane().at(w, y);
            ASSERT_EQ(dst.plane().at(w, y), (p * (128 - w) + q * w + 64) >> 7) << w;
        }
        // At weight 0 the sum is (p * 128 + 64) >> 7, which is exactly p, and at 128 it is exactly
        // q, so neither end loses a level.
        EXPECT_EQ(dst.plane().at(0, y), a.plane().at(0, y));
        EXPECT_EQ(dst.plane().at(128, y), b.plane().at(128, y));
    }
}

TEST(Masks, ChromaTakesTheUpperLeftWeight) {
    const struct {
        decltype(alphaBlendChroma)* blend;
        // The sum of the two weights. With 256, weight 0 returns the first image unchanged; with
        // 255, a value of 255 becomes 254.
        int full;
    } cases[] = {{alphaBlendChroma, 256}, {alphaBlendChroma255, 255}};
    test::Pool pool;
    for (const auto& c : cases) {
        GuardedPlane<ChromaPair> a(37, 9, 1), b(37, 9, 2), dst(37, 9, 3);
        GuardedPlane<uint8_t> weight(74, 18, 4);
        c.blend(pool, a, b, dst, weight);
        for (int y = 0; y < 9; ++y) {
            for (int x = 0; x < 37; ++x) {
                // One chroma pair covers 2 by 2 weights, and just the upper left one counts, with
                // no averaging.
                const int w = weight.plane().at(2 * x, 2 * y);
                const auto expected = [&](int p, int q) { return (q * w + p * (c.full - w) + 128) >> 8; };
                const ChromaPair p = a.plane().at(x, y), q = b.plane().at(x, y), out = dst.plane().at(x, y);
                ASSERT_EQ(out.u, expected(p.u, q.u)) << x << ", " << y;
                ASSERT_EQ(out.v, expected(p.v, q.v)) << x << ", " << y;
            }
        }
    }
}

}  // namespace
}  // namespace tov
