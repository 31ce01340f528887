/*
 * Checks how commonMotion turns matches between two small frames into one motion, or into none.
 * The matches are made from a known Perspective plus repeatable errors, and the result is judged
 * by where it sends chosen points, not by its coefficients. The cases run from matches all over
 * the frame, through scenes that allow only a shift, to a motion that is refused.
 */
#include "hdr/align/common_motion.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace tov {
namespace {

constexpr int kWidth = 200, kHeight = 150;

/// Matches of corners all over the frame, to sixteenths of a pixel, of which many are wrong by one.
std::vector<FrameMatch> everywhere(const Perspective& motion) {
    std::mt19937 random(5);
    const auto found = [&](double at) {
        // random() % 5 / 2 gives 0, 0, 1, 1 or 2, so after the - 1 two in five are a sixteenth
        // low, two are exact and one is high.
        return static_cast<float>(std::round(16 * at) + static_cast<int>(random() % 5 / 2) - 1) / 16;
    };
    std::vector<FrameMatch> all;
    for (int y = 10; y < kHeight; y += 20)
        for (int x = 10; x < kWidth; x += 30) {
            const Perspective::Place at = motion(x, y);
            const float toX = found(at.x), toY = found(at.y);
            all.push_back({static_cast<float>(x), static_cast<float>(y), toX, toY});
        }
    return all;
}

// The comparison is exact: errors of a sixteenth must not add up to a tiny motion of a frame that
// stood still.
TEST(CommonMotion, IsNoneOnATripod) {
    const auto motion = commonMotion(everywhere({}), kWidth, kHeight);
    ASSERT_TRUE(motion);
    for (const auto& [x, y] : {std::pair{0, 0}, {kWidth, kHeight}}) {
        EXPECT_EQ((*motion)(x, y).x, x);
        EXPECT_EQ((*motion)(x, y).y, y);
    }
}

TEST(CommonMotion, FollowsSmallMovements) {
    // A quarter of a pixel of the reduced frame is two of the whole one.
    for (const Perspective& moved : {Perspective{.tx = 0.25, .ty = 0}, {.b = 0.003, .c = -0.003, .tx = 0}}) {
        const auto motion = commonMotion(everywhere(moved), kWidth, kHeight);
        ASSERT_TRUE(motion);
        EXPECT_NEAR((*motion)(100, 140).x, moved(100, 140).x, 0.08);
        EXPECT_NEAR((*motion)(190, 75).y, moved(190, 75).y, 0.08);
    }
}

TEST(CommonMotion, IsAShiftWhereAPlainSceneAllowsNoMore) {
    const auto shiftOf = [](std::vector<FrameMatch> matches) {
        const auto motion = commonMotion(matches, kWidth, kHeight);
        // No test expects 99, so a missing motion fails the comparison instead of passing for a
        // shift of zero.
        return motion ? std::pair((*motion)(50, 70).x - 50, (*motion)(50, 70).y - 70) : std::pair(99.0, 99.0);
    };
    std::vector<FrameMatch> horizon;
    // Seven matches on one row cannot tell a turn or a zoom from a shift. 2.5 and -1.25 have exact
    // binary values, which lets the test ask for equality.
    for (float x = 10; x < kWidth; x += 28) horizon.push_back({x, 80, x + 2.5F, 78.75F});
    EXPECT_EQ(shiftOf(horizon), std::pair(2.5, -1.25));
    horizon[3].toX += 9;
    EXPECT_EQ(shiftOf(horizon), std::pair(2.5, -1.25)) << "one boat sails";
    // Three matches that move by (1, 1), (-10, 10) and (-5, 0) have nothing in common. That gives
    // a motion of zero, as an empty list does, and not a missing one.
    EXPECT_EQ(shiftOf({{10, 10, 11, 11}, {90, 20, 80, 30}, {10, 90, 5, 90}}), std::pair(0.0, 0.0));
    EXPECT_EQ(shiftOf({}), std::pair(0.0, 0.0));
}

TEST(CommonMotion, OfFewCornersHoldsWhereThereAreNone) {
    // A hand's shift and turn, seen by twenty corners in one part of the frame, each a few tenths of a pixel
    // off.
    for (const Perspective& moved :
         {Perspective{.tx = -0.625, .ty = 0.75}, {.b = 0.008, .c = -0.008, .tx = 1}}) {
        double squares = 0;
        for (uint32_t seed = 0; seed < 20; ++seed) {
            std::mt19937 random(seed);
            std::normal_distribution<double> error(0, 0.2);
            std::vector<FrameMatch> matches;
            for (int i = 0; i < 20; ++i) {
                // Corners lie at x from 20 to 129 and y from 20 to 99, so the corner at (200, 150)
                // tests how errors grow outside them.
                const int x = 20 + static_cast<int>(random() % 110), y = 20 + static_cast<int>(random() % 80);
                const Perspective::Place at = moved(x, y);
                matches.push_back({static_cast<float>(x), static_cast<float>(y),
                                   static_cast<float>(at.x + error(random)),
                                   static_cast<float>(at.y + error(random))});
            }
            const auto motion = commonMotion(matches, kWidth, kHeight);
            ASSERT_TRUE(motion);
            const Perspective::Place is = (*motion)(kWidth, kHeight), was = moved(kWidth, kHeight);
            // Squared distances are gathered over 20 seeds, so the limit holds for the root mean
            // square and a single unlucky seed may exceed it.
            squares += (is.x - was.x) * (is.x - was.x) + (is.y - was.y) * (is.y - was.y);
        }
        EXPECT_LT(std::sqrt(squares / 20), 0.3) << "at the far corner";
    }
}

// The matches agree well with each other, but a zoom of a tenth moves x = 190 by 19 pixels. Here
// the result is empty, unlike that for too few matches.
TEST(CommonMotion, IsUnknownWhenNoHandMovesLikeThat) {
    EXPECT_FALSE(commonMotion(everywhere({.a = 1.1, .d = 1.1}), kWidth, kHeight));
}

}  // namespace
}  // namespace tov
