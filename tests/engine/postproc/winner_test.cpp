/*
 * Checks how the cheapest of a row of costs is picked, how clearly it beats the rest and where
 * between two entries the minimum lies. Rows worked out by hand fix the numbers first. Then a
 * plain search in two passes serves as the reference for pickWinner on random rows of every length
 * up to kMostDisparities, in four cost types.
 */
#include "engine/postproc/winner.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <random>
#include <vector>

namespace tov {
namespace {

TEST(Winner, IsComparedWithAllButItsNeighbours) {
    const struct {
        std::vector<int16_t> costs;
        // Uniqueness is (runner-up - best) / best in 1/16384, so 60 against 40 gives 0.5, or 8192.
        // The offset is in 1/256 of a step and negative towards the higher index: slopes of 20 and
        // 10 give (20 - 10) / (2 * 20), a quarter, or -64.
        int index, uniqueness, offset;
    } cases[] = {
        {{90, 80, 40, 41, 60, 70}, 2, 8192, -124},  // 60 against 40; the minimum lies between two
        {{40, 90, 40, 90, 90, 90}, 0, 0, 0},        // the first of two equals
        {{90, 90, 90, 90, 90, 10}, 5, 16384, 0},    // at most 1
        {{90, 90, 0, 90, 90, 90}, 2, 0, 0},         // a perfect cost
        {{50, 30, 10, 20, 50, 50}, 2, 16384, -64},  // slopes of 20 and 10
    };
    for (const auto& c : cases) {
        const auto count = static_cast<int>(c.costs.size());
        const Winner<int16_t> winner = pickWinner(c.costs.data(), count);
        EXPECT_EQ(winner.index, c.index);
        EXPECT_EQ(uniquenessQ14(winner), c.uniqueness);
        EXPECT_EQ(winnerOffset(c.costs.data(), count, c.index), c.offset);
    }
}

/// One cost after the other.
template <class T>
Winner<T> plainWinner(const std::vector<T>& costs) {
    const auto best = std::min_element(costs.begin(), costs.end());
    const auto index = static_cast<int>(best - costs.begin());
    // With one or two costs nothing lies beyond the neighbours, so the runner-up stays at the
    // type's maximum.
    T runnerUp = std::numeric_limits<T>::max();
    for (int i = 0; i < static_cast<int>(costs.size()); ++i)
        if (std::abs(i - index) > 1) runnerUp = std::min(runnerUp, costs[static_cast<size_t>(i)]);
    return {index, *best, runnerUp};
}

template <class T>
void expectPlainWinners() {
    std::mt19937 random(1);
    for (int count = 1; count <= kMostDisparities; ++count) {
        for (const unsigned range : {1u, 4u, 60000u}) {  // many equals, some and few
            std::vector<T> costs(static_cast<size_t>(count));
            for (T& c : costs) c = static_cast<T>(std::numeric_limits<T>::max() - random() % range);
            const Winner<T> expected = plainWinner(costs), found = pickWinner(costs.data(), count);
            ASSERT_EQ(found.index, expected.index) << count;
            ASSERT_EQ(found.best, expected.best) << count;
            ASSERT_EQ(found.runnerUp, expected.runnerUp) << count;
        }
    }
}

TEST(Winner, IsThatOfAPlainSearch) {
    expectPlainWinners<uint8_t>();
    expectPlainWinners<uint16_t>();
    expectPlainWinners<int16_t>();
    expectPlainWinners<uint32_t>();
}

}  // namespace
}  // namespace tov
