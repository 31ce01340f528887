/*
 * Checks that two keys come out in ascending order and that their payloads swap along with them,
 * while equal keys leave both payloads where they were.
 */
#include "engine/variants/compare_swap.h"

#include <gtest/gtest.h>

#include <array>

namespace tov {
namespace {

TEST(CompareSwap, TakesThePayloadAlong) {
    for (const auto& [in, out] : {std::pair{std::array{3, 5, 7, 8}, std::array{3, 5, 7, 8}},
                                  {std::array{5, 3, 7, 8}, std::array{3, 5, 8, 7}},
                                  {std::array{4, 4, 7, 8}, std::array{4, 4, 7, 8}}}) {
        std::array v = in;
        compareSwapWithPayload(v[0], v[1], v[2], v[3]);
        EXPECT_EQ(v, out);
    }
}

}  // namespace
}  // namespace tov
