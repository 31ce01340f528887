/*
 * Checks the kd-tree's search for the two nearest vectors against a plain loop over all of them,
 * and then its edge cases. A test fills a tree with kdTreeCreate(), allocates a BranchHeap for
 * that tree and searches with both; when the tree is created anew, the heap is allocated again
 * before the next search. The data comes from fixed seeds, so a failure can be repeated.
 */
#include "engine/variants/features/kd_tree.h"

#include <gtest/gtest.h>

#include <cfloat>
#include <random>
#include <vector>

#include "engine/variants/features/distance.h"
#include "support/fail.h"

namespace tov {
namespace {

// Whole numbers from 0 to values - 1, with the vectors one after another. The standard fixes what
// mt19937 returns, so the data is the same on each platform. values is a divisor and must not be
// 0.
std::vector<float> vectors(int count, int dim, unsigned seed, int values = 1000) {
    std::mt19937 random(seed);
    std::vector<float> v(static_cast<size_t>(count * dim));
    for (float& x : v) x = static_cast<float>(random() % static_cast<unsigned>(values));
    return v;
}

// A new best hands the old one down to second place; a distance between the two replaces just the
// second. With a single vector second stays FLT_MAX, which makes the ratio almost 0.
NearestTwo plainSearch(const std::vector<float>& data, int count, int dim, const float* query) {
    NearestTwo found;
    float best = FLT_MAX, second = FLT_MAX;
    for (int i = 0; i < count; ++i) {
        const float d = squaredDistance(data.data() + i * dim, query, dim);
        if (d < best)
            second = best, found.second = found.best, best = d, found.best = static_cast<uint32_t>(i);
        else if (d < second)
            second = d, found.second = static_cast<uint32_t>(i);
    }
    found.ratio = best / second;
    return found;
}

TEST(KdTree, AllLeavesGiveWhatComparingWithAllGives) {
    struct Case {
        int count, dim;
    };
    for (const Case c : {Case{1, 3}, Case{2, 3}, Case{17, 1}, Case{500, 2}, Case{900, 11}, Case{300, 256}}) {
        const std::vector<float> data = vectors(c.count, c.dim, 1), queries = vectors(50, c.dim, 2);
        KdTree tree;
        ASSERT_EQ(kdTreeCreate(tree, data.data(), c.count, c.dim), Status::ok);
        BranchHeap heap;
        ASSERT_EQ(heap.alloc(tree), Status::ok);
        int good = 0;
        for (int i = 0; i < 50; ++i) {
            const float* const query = queries.data() + i * c.dim;
            const NearestTwo plain = plainSearch(data, c.count, c.dim, query);
            const NearestTwo exact = kdSearchNearestTwo(tree, query, c.count, heap);
            EXPECT_EQ(exact.ratio, plain.ratio) << c.count << " of " << c.dim;
            // At a ratio of 1 two vectors are equally near, and which one comes first depends on
            // the order of the visit.
            if (plain.ratio < 1) {
                EXPECT_EQ(exact.best, plain.best);
            }
            // What is in the tree lies in the first leaf that the search looks into.
            const int known = i % c.count;
            // Compares by distance, not by index, since the data may hold the same vector twice,
            // above all with 17 vectors of one number.
            good +=
                squaredDistance(
                    tree.vector(static_cast<int>(kdSearchNearestTwo(tree, tree.vector(known), 1, heap).best)),
                    tree.vector(known), c.dim) == 0;
        }
        EXPECT_EQ(good, 50);
        // More than a root with two leaves, so that the search really has branches to choose from.
        if (c.count >= 500) {
            EXPECT_GT(tree.nodeCount, 3);
        }
    }
}

TEST(KdTree, EqualVectorsShareOneLeaf) {
    const std::vector<float> equal(300, 7.f);
    KdTree tree;
    BranchHeap heap;
    ASSERT_EQ(kdTreeCreate(tree, equal.data(), 100, 3), Status::ok);
    ASSERT_EQ(heap.alloc(tree), Status::ok);
    EXPECT_EQ(tree.nodeCount, 1);
    // At a squared distance of 1 from all 100 vectors, so best and second are equal.
    const float query[3] = {7, 7, 8};
    EXPECT_EQ(kdSearchNearestTwo(tree, query, 1, heap).ratio, 1);

    // Nothing to find, and no leaf to look into.
    EXPECT_EQ(kdSearchNearestTwo(tree, query, 0, heap).best, NearestTwo::kNone);
    ASSERT_EQ(kdTreeCreate(tree, nullptr, 0, 3), Status::ok);
    ASSERT_EQ(heap.alloc(tree), Status::ok);
    const NearestTwo none = kdSearchNearestTwo(tree, query, 3, heap);
    EXPECT_EQ(none.best, NearestTwo::kNone);
    EXPECT_EQ(none.second, NearestTwo::kNone);
    EXPECT_EQ(none.ratio, 1);
}

TEST(KdTree, SurvivesWithoutMemory) {
    const std::vector<float> data = vectors(50, 4, 3);
    test::failEachAllocation([&] {
        KdTree tree;
        return kdTreeCreate(tree, data.data(), 50, 4);
    });
}

}  // namespace
}  // namespace tov
