#include "engine/selfcalib/strongest_first.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

namespace tov {
namespace {

TEST(StrongestFirst, SortsWhateverComes) {
    std::mt19937 random(4);
    for (const int count : {0, 1, 2, 7, 8, 39, 40, 41, 1000, 20000})
        for (const unsigned values : {1u, 2u, 30u, 1000000u})
            for (const int shape : {0, 1, 2}) {
                std::vector<unsigned> keys(static_cast<size_t>(count));
                for (unsigned& k : keys) k = random() % values;
                if (shape == 1) std::sort(keys.begin(), keys.end());
                if (shape == 2) std::sort(keys.rbegin(), keys.rend());
                std::vector<unsigned> expected = keys;
                std::sort(expected.rbegin(), expected.rend());
                sortStrongestFirst(keys.data(), count, [](unsigned k) { return k; });
                ASSERT_EQ(keys, expected) << count << ' ' << values << ' ' << shape;
            }
}

/// Which of equals comes first is part of the result. Worked out by hand: short ranges keep their order; in
/// longer ones the pivot, here the last element, changes places with the first.
TEST(StrongestFirst, OrdersEqualsAlwaysAlike) {
    const auto sorted = [](int count, auto key) {
        std::vector<int> numbers(static_cast<size_t>(count));
        std::iota(numbers.begin(), numbers.end(), 0);
        sortStrongestFirst(numbers.data(), count, key);
        return numbers;
    };
    const auto equal = [](int) { return 5; };
    EXPECT_EQ(sorted(7, equal), (std::vector<int>{0, 1, 2, 3, 4, 5, 6}));
    EXPECT_EQ(sorted(8, equal), (std::vector<int>{7, 1, 2, 3, 4, 5, 6, 0}));
    EXPECT_EQ(sorted(7, [](int i) { return i % 2; }), (std::vector<int>{1, 3, 5, 0, 2, 4, 6}));
}

}  // namespace
}  // namespace tov
