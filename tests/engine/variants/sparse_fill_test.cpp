/*
 * Checks three ways to fill a sparse map: by the mean of a segment, by a plane through its values,
 * and by a median of pixels that look alike in a guide. A 0 in the map means no value, and the
 * fills write the map and its confidence in place. Expected numbers are exact, so rounding and the
 * reach of the window are tested along with the choice of values.
 */
#include "engine/variants/sparse_fill.h"

#include <cmath>

#include "support/fail.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// Left part label 0, right part 1, one column 2 that no fill knows, all on a map without values.
struct Scene {
    GuardedPlane<int32_t> labels{23, 15}, confidence{23, 15, 2};
    GuardedPlane<uint8_t> map{23, 15, 3};

    Scene() {
        map.fill(0);
        // No fill is expected to write -1, so it shows which pixels were left alone.
        confidence.fill(-1);
        for (int y = 0; y < 15; ++y) {
            for (int x = 0; x < 23; ++x) labels.plane().at(x, y) = x == 22 ? 2 : x > 10;
        }
    }
    int at(int x, int y) { return map.plane().at(x, y); }
};

TEST(SparseFill, SegmentsTakeTheirMean) {
    Scene s;
    s.map.plane().at(2, 3) = 10;
    s.map.plane().at(5, 3) = 11;
    s.map.plane().at(22, 0) = 9;
    ASSERT_EQ(segmentMeanFill(s.labels, 1, s.map, s.confidence), Status::ok);
    for (int x = 0; x < 11; ++x) EXPECT_EQ(s.at(x, 14), 11);  // 10.5 rounds up
    EXPECT_EQ(s.at(2, 3), 11);
    EXPECT_EQ(s.confidence.plane().at(2, 3), kFullConfidence);
    // The two values lie at squared distances of 10 * 10 = 100 and 3 * 3 + 10 * 10 = 109. The 0.25
    // equals the variance of 10 and 11 around 10.5. The result is 244.
    EXPECT_EQ(s.confidence.plane().at(2, 13),
              static_cast<int>(16384 * (1 / 100.0 + 1 / 109.0) * std::exp(-0.25)));
    EXPECT_EQ(s.at(15, 3), 0);  // no values
    EXPECT_EQ(s.confidence.plane().at(15, 3), -1);
    // Label 2 lies above the 1 passed as the last segment, so its pixels stay as they were.
    EXPECT_EQ(s.at(22, 0), 9);  // no such segment
    EXPECT_EQ(s.at(22, 1), 0);
}

TEST(SparseFill, SegmentsTakeTheirPlane) {
    Scene s;
    const auto plane = [](int x, int y) { return 40 + 3 * x + 2 * y; };
    for (const auto& [x, y] : {std::pair{1, 1}, {9, 2}, {4, 13}, {7, 8}}) {
        s.map.plane().at(x, y) = static_cast<uint8_t>(plane(x, y));
    }
    // Three points on one line do not fix a plane, so segment 1 must stay unfilled.
    s.map.plane().at(12, 1) = 50, s.map.plane().at(14, 3) = 60, s.map.plane().at(16, 5) = 70;  // a line
    ASSERT_EQ(segmentPlaneFill(s.labels, 1, s.map, s.confidence), Status::ok);
    for (int y = 0; y < 15; ++y) {
        for (int x = 0; x < 11; ++x) ASSERT_EQ(s.at(x, y), plane(x, y)) << x << ", " << y;
    }
    EXPECT_EQ(s.at(13, 2), 0);
    EXPECT_EQ(s.at(14, 3), 60);
}

TEST(SparseFill, GapsTakeTheMedianOfWhatLooksAlike) {
    GuardedPlane<uint8_t> map(33, 9), guide(66, 18);
    GuardedPlane<int32_t> confidence(33, 9);
    for (int y = 0; y < 18; ++y) {
        // The guide has twice the map's size, so its edge at column 20 lies at column 10 of the
        // map, right between the two holes.
        for (int x = 0; x < 66; ++x) guide.plane().at(x, y) = x < 20 ? 50 : 200;
    }
    for (int y = 0; y < 9; ++y) {
        for (int x = 0; x < 33; ++x) map.plane().at(x, y) = x >= 22 ? 0 : x < 10 ? 30 : 90;
    }
    map.plane().at(9, 4) = map.plane().at(10, 4) = 0;
    ASSERT_EQ(guidedHoleFillMedian(map, guide, confidence), Status::ok);
    EXPECT_EQ(map.plane().at(9, 4), 30);
    EXPECT_EQ(map.plane().at(10, 4), 90);
    // Columns 10 to 19 over nine rows, less the hole itself: 10 * 9 - 1 = 89.
    EXPECT_EQ(confidence.plane().at(10, 4), kFullConfidence);  // 89 equal neighbours
    EXPECT_EQ(map.plane().at(31, 4), 90);                      // reads column 21, not what was filled
    // Column 21, ten to the left, adds nine values, one from each row; the result is 5898. From
    // column 32 it is out of reach, so that pixel stays empty.
    EXPECT_EQ(confidence.plane().at(31, 4), static_cast<int>(9 / 400.0 * 262144));
    EXPECT_EQ(map.plane().at(32, 4), 0);
    EXPECT_EQ(confidence.plane().at(32, 4), 0);
}

TEST(SparseFill, ReportsMissingMemory) {
    Scene s;
    // Created after the scene, so that the failure hits the fill and not the setup.
    const test::FailAllocation fail(1);
    EXPECT_EQ(segmentMeanFill(s.labels, 1, s.map, s.confidence), Status::noMemory);
}

}  // namespace
}  // namespace tov
