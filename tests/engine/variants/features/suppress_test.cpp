/*
 * Checks the suppression of overlapping boxes, points and matches, and the descending sorts. The
 * suppressing functions work in place: they move what stays to the front of the array and lower
 * the count. They are given the same rules in several forms, from plain boxes to records with
 * further fields, which must move along with their score. The sorts are checked against each other
 * and against an order known in advance.
 */
#include "engine/variants/features/suppress.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>
#include <vector>

#include "engine/variants/features/sort_desc.h"
#include "support/fail.h"

namespace tov {
namespace {

// Takes the boxes by value because they are rearranged in place. After the call, just the first
// count entries are read.
std::vector<float> kept(std::vector<ScoredBox> boxes, float threshold) {
    auto count = static_cast<int>(boxes.size());
    EXPECT_EQ(suppressBoxes(boxes.data(), count, threshold), Status::ok);
    std::vector<float> scores;
    for (int i = 0; i < count; ++i) scores.push_back(boxes[static_cast<size_t>(i)].score);
    return scores;
}

TEST(Suppress, TheHigherScoreStays) {
    // The corners belong to the box, so a has 10 x 10 pixels. half shares 5 of its columns, a
    // share of 0.5, and beside shares one, which is 0.1. inA has 3 x 3 pixels.
    const FeatureBox a{{0, 0}, {9, 9}}, half{{5, 0}, {14, 9}}, beside{{9, 0}, {18, 9}}, inA{{2, 2}, {4, 4}};
    // A box goes if the higher one covers more than the threshold of its own area; exactly 0.5 is
    // not enough at 0.5. So inA, wholly covered, goes below a, while a loses just 9 of 100 pixels
    // to inA and stays. In the case with three boxes, half covers 0.6 of beside but is itself
    // removed by a first.
    const struct {
        std::vector<ScoredBox> boxes;
        float threshold;
        std::vector<float> kept;  // the last one first
    } cases[] = {{{{a, 1}, {a, 3}, {a, 2}}, 0.9f, {3}},
                 {{{a, 1}, {half, 2}}, 0.49f, {2}},
                 {{{a, 1}, {half, 2}}, 0.5f, {2, 1}},
                 {{{a, 2}, {beside, 1}}, 0.09f, {2}},  // they share one column
                 {{{a, 1}, {inA, 2}}, 0.5f, {2, 1}},   // a small part of the lower one is covered
                 {{{a, 2}, {inA, 1}}, 0.5f, {2}},
                 {{{a, 3}, {half, 2}, {beside, 1}}, 0.4f, {1, 3}},  // what went covers nothing
                 {{}, 0.5f, {}}};
    for (const auto& c : cases) EXPECT_EQ(kept(c.boxes, c.threshold), c.kept) << "case " << &c - cases;
}

TEST(Suppress, WholeRecordsMove) {
    // Boxes of 30 around x = 10 and x = 12 overlap by more than 0.8, so the weaker response of 5
    // goes. The points that stay are ordered from the strongest down.
    FeaturePoint points[] = {{10, 10, 5}, {100, 10, 7}, {12, 10, 9}};
    int count = 3;
    ASSERT_EQ(suppressFeaturePoints({30, 0.8f}, points, count), Status::ok);
    ASSERT_EQ(count, 2);
    EXPECT_EQ(points[0].response, 9);
    EXPECT_EQ(points[1].response, 7);
    EXPECT_EQ(points[1].x, 100);

    // Only the first ends count, and the smaller ratio is the better match.
    PointMatch matches[] = {{10, 10, 50, 50, 0.5f}, {11, 10, 90, 50, 0.3f}, {200, 10, 50, 50, 0.6f}};
    count = 3;
    ASSERT_EQ(suppressPointMatches({30, 0.8f}, matches, count), Status::ok);
    ASSERT_EQ(count, 2);
    EXPECT_EQ(matches[0].score, 0.6f);
    EXPECT_EQ(matches[1].x2, 90);
    // The second boxes are the same but the first ones don't touch, and so both pairs stay.
    BoxPair pairs[] = {{{{0, 0}, {9, 9}}, {{50, 0}, {59, 9}}, 1},
                       {{{30, 0}, {39, 9}}, {{50, 0}, {59, 9}}, 2}};
    count = 2;
    ASSERT_EQ(suppressBoxPairs(pairs, count, 0.5f), Status::ok);
    EXPECT_EQ(count, 2);
}

TEST(Suppress, CertainCandidatesAreProtected) {
    // All four are at one place, and x2 serves as their number. Ratios of 0.2 and 0.4 are not
    // above the limit of 0.4 and stay beside the 0.6; the 0.5 goes.
    MatchCandidate candidates[] = {
        {10, 10, 1, 0, 0.2f, 0}, {10, 10, 2, 0, 0.5f, 0}, {10, 10, 3, 0, 0.6f, 0}, {10, 10, 4, 0, 0.4f, 0}};
    MatchBox boxes[4];
    // The same candidates with ready-made boxes, which must give the same result in the same
    // order.
    for (int i = 0; i < 4; ++i) boxes[i] = {{{0, 0}, {9, 9}}, candidates[i]};
    int count = 4, boxCount = 4;
    ASSERT_EQ(suppressMatchCandidates({40, 0.6f, 0.4f}, candidates, count), Status::ok);
    ASSERT_EQ(suppressMatchBoxes(boxes, boxCount, 0.6f, 0.4f), Status::ok);
    ASSERT_EQ(count, 3);
    ASSERT_EQ(boxCount, 3);
    const float expected[] = {4, 3, 1};
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(candidates[i].x2, expected[i]);
        EXPECT_EQ(boxes[i].match.x2, expected[i]);
    }
}

TEST(Suppress, LeavesPointsAloneWithoutMemory) {
    test::failEachAllocation([&](auto fromHere) {
        FeaturePoint points[] = {{10, 10, 5}, {10, 10, 7}};
        int count = 2;
        // Called after the points are set up and right before the function under test.
        fromHere();
        const Status status = suppressFeaturePoints({}, points, count);
        // Either the work is done completely or the input is untouched: count and order change on
        // success alone.
        EXPECT_EQ(count, status == Status::ok ? 1 : 2);
        EXPECT_EQ(points[0].response, status == Status::ok ? 7 : 5);
        return status;
    });
}

TEST(SortDesc, SortsAndParts) {
    std::mt19937 random(4);
    for (const int count : {0, 1, 2, 7, 500}) {
        std::vector<float> keys(500);
        // 50 different values for up to 500 keys, so that many are equal.
        for (float& k : keys) k = static_cast<float>(random() % 50);
        std::vector<int> indices(static_cast<size_t>(count)), numbers;
        std::iota(indices.begin(), indices.end(), 0);
        std::shuffle(indices.begin(), indices.end(), random);
        numbers = indices;
        if (count > 1) {
            std::vector<int> parted = indices;
            // The numbers are 0 to count - 1, each once, so count - 1 - pivot of them are larger
            // and must stand before the pivot. Of 7 numbers with the pivot 2, these are 6, 5, 4
            // and 3, and the pivot lands at index 4.
            const int pivot = parted[1], at = partitionIntsDesc(parted.data(), 0, count - 1, 1);
            EXPECT_EQ(at, count - 1 - pivot);
            EXPECT_EQ(parted[static_cast<size_t>(at)], pivot);
            for (int i = 0; i < at; ++i) EXPECT_GT(parted[static_cast<size_t>(i)], pivot);
            parted = indices;
            const int by = partitionIndicesByKeyDesc(parted.data(), 0, count - 1, 1, keys.data());
            const auto key = [&](int i) { return keys[static_cast<size_t>(parted[static_cast<size_t>(i)])]; };
            // Works in both directions: larger keys stand before the pivot, and equal ones behind
            // it.
            for (int i = 0; i < count; ++i) EXPECT_EQ(key(i) > key(by), i < by);
        }
        quickSortIntsDesc(numbers.data(), count);
        std::vector<int> other = indices;
        quickSortIndicesByKeyDesc(indices.data(), count, keys.data());
        exchangeSortIndicesByKeyDesc(count, keys.data(), other.data());
        // The two sorts must agree in the order of equal keys as well.
        EXPECT_EQ(other, indices);
        exchangeSortIntsDesc(other.data(), count);
        EXPECT_EQ(other, numbers);
        for (int i = 0; i < count; ++i) EXPECT_EQ(numbers[static_cast<size_t>(i)], count - 1 - i);
        // Comparing with > lets equal keys stand side by side; >= would not be a valid order for
        // is_sorted.
        EXPECT_TRUE(std::is_sorted(indices.begin(), indices.end(), [&](int a, int b) {
            return keys[static_cast<size_t>(a)] > keys[static_cast<size_t>(b)];
        }));
    }
}

}  // namespace
}  // namespace tov
