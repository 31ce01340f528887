/*
 * Checks the tables that translate a blur level into a kernel number and a fraction towards the
 * next, in 1/16384 steps. A level's distance from the offset, divided by the levels per kernel,
 * gives the position; kernel -1 stands for no blur yet. Further tests cover tables for two blurs
 * in a row and the one that picks a picture for painting lights.
 */
#include "engine/refocus/level_table.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace tov {
namespace {

constexpr int kOffset = 10, kKernels = 20;

TEST(LevelTable, BeginsANewKernelWithEveryStep) {
    const LevelTable table = resampleTableQ14(kOffset, kKernels, 4);
    // Level 17 is 7 above the offset: 7 / 4 = 1.75, so one kernel is complete, number 0, with 0.75
    // * 16384 = 12288 left. At 255 the position 61.25 is cut to the last kernel, 19, but the
    // fraction 0.25 remains.
    const struct {
        int level, kernel, fraction;
    } cases[] = {{10, -1, 0},
                 {12, -1, 8192},
                 {13, -1, 12288},
                 {14, 0, 0},
                 {17, 0, 12288},
                 {18, 1, 0},
                 {10 + 4 * 20 - 1, 18, 12288},
                 {10 + 4 * 20, 19, 0},
                 {255, 19, 4096}};
    for (const auto& c : cases) {
        EXPECT_EQ(table.kernel[c.level], c.kernel) << c.level;
        EXPECT_EQ(table.fraction[c.level], c.fraction) << c.level;
    }
    for (int level = 0; level < kOffset; ++level) EXPECT_LT(table.kernel[level], 0) << level;

    // A picture with a single level has no steps.
    const auto sharp = resampleTableQ14(kOffset, kKernels, 0);
    EXPECT_TRUE(std::all_of(sharp.kernel.begin(), sharp.kernel.end(), [](int k) { return k == -1; }));
}

TEST(LevelTable, TwoBlursAddUp) {
    constexpr float kFirst = 7, kSecond = 9;
    const TwoPassTables tables = resampleTableQ14c(kOffset, 100, kFirst, kSecond);
    for (int level = kOffset; level < 256; ++level) {
        const float distance = static_cast<float>(level - kOffset);
        // Adding 1 turns a kernel number into a count, as -1 means none. Level 20 has a distance
        // of 10 and needs 10 / 7 + 10 / 9 = 2.54 steps; the first blur takes whole steps only, so
        // the second one's fraction carries the rest.
        const float blur =
            static_cast<float>(tables.first.kernel[level] + 1 + tables.second.kernel[level] + 1) +
            static_cast<float>(tables.second.fraction[level]) / 16384;
        EXPECT_NEAR(blur, distance / kFirst + distance / kSecond, 0.001) << level;
        EXPECT_EQ(tables.first.fraction[level], 0);
    }
}

TEST(LevelTable, NearlyFlatScenesHaveKernelsMuchFinerThanLevels) {
    // Level 201 is already 256 steps past the offset, more than the 210 kernels, so it must get
    // the last one, 209. One level below the offset the position is just as far on the negative
    // side and must not wrap round or be cut to -1.
    constexpr int kFlatOffset = 200, kMany = 210;
    constexpr float kStep = 1.0f / 256;
    const TwoPassTables twice = resampleTableQ14c(kFlatOffset, kMany, kStep, kStep);
    for (const LevelTable& table : {resampleTableQ14(kFlatOffset, kMany, kStep), twice.first, twice.second}) {
        for (int level = 0; level < 256; ++level) {
            const int kernel = table.kernel[level];
            if (level < kFlatOffset)
                ASSERT_LT(kernel, -1) << level;
            else
                ASSERT_EQ(kernel, level == kFlatOffset ? -1 : kMany - 1) << level;
        }
    }
}

TEST(LevelTable, PaintsTheStrongestBlurLikeTheLevelBelow) {
    // Level 86 is (86 - 10) / 4 = 19 steps up and gets picture 19, unless it is the strongest
    // itself: then it takes 18, like level 85. With 87 as the strongest, the level below already
    // has 19. At 0 there is no level below, and the picture stays 0.
    const struct {
        int strongest, level, picture;
    } cases[] = {{255, 0, 0},    {255, 13, 0}, {255, 14, 1}, {255, 85, 18}, {255, 86, 19},
                 {255, 255, 19}, {86, 85, 18}, {86, 86, 18}, {87, 87, 19},  {0, 0, 0}};
    for (const auto& c : cases)
        EXPECT_EQ(resampleTableQ14b(c.strongest, kOffset, kKernels - 1, 4)[c.level], c.picture)
            << c.strongest << ", " << c.level;
}

}  // namespace
}  // namespace tov
