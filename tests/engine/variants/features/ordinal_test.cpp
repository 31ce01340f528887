/*
 * Checks descriptors built from the order of brightness around a point, together with the helpers
 * for patches, neighbour offsets and clipping. Most tests go through describe(), which creates a
 * feature set for a picture and its points, fills in the descriptors and expects both steps to
 * succeed. The sets are then compared by squared distance, either with each other or with that of
 * two unlike places. The helpers are called directly, with results that can be worked out by hand.
 */
#include "engine/variants/features/ordinal.h"

#include <gtest/gtest.h>

#include "engine/selfcalib/pictures.h"
#include "engine/variants/features/distance.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::Picture;

// The set must be created with the same descriptor length that the parameters ask for. A failure
// is reported with EXPECT, since ASSERT can't be used in a function that returns a value.
FeatureSet describe(Plane<const uint8_t> image, const std::vector<FeaturePoint>& points,
                    const DescribeParams& params = {}) {
    FeatureSet set;
    EXPECT_EQ(
        featureSetCreate(set, image, points.data(), static_cast<int>(points.size()), params.descriptorLength),
        Status::ok);
    test::Pool pool;
    EXPECT_EQ(describeFeatureSet(pool, set, params), Status::ok);
    return set;
}

TEST(Ordinal, OrderMattersNotBrightnessNorTurning) {
    const auto texture = [](double x, double y) { return test::textureAt(3 * x, 3 * y); };
    const Picture picture(160, 160, texture);
    // A rising straight line keeps the order of the brightnesses, though rounding to whole grey
    // levels can make neighbours equal. Hence the distance is expected to be small, not 0.
    const Picture darker(160, 160, [&](int x, int y) { return 20 + 0.4 * texture(x, y); });
    const Picture turned(160, 160, [&](int x, int y) { return texture(y, 159 - x); });
    const std::vector<FeaturePoint> points = {{60, 70, 0}, {100, 80, 0}};
    // The turned picture shows at (x, y) what the first has at (y, 159 - x), so a point (px, py)
    // moves to (159 - py, px): (60, 70) goes to (89, 60).
    const std::vector<FeaturePoint> turnedPoints = {{159 - 70, 60, 0}, {159 - 80, 100, 0}};
    const FeatureSet set = describe(picture, points);
    const auto distance = [&](const FeatureSet& other, int i) {
        return squaredDistance(set.descriptor(0), other.descriptor(i), 256);
    };
    float length = 0;
    for (int i = 0; i < 256; ++i) length += set.descriptors[i] * set.descriptors[i];
    EXPECT_NEAR(length, 1, 1e-5);
    // Two different places of one picture set the scale for what counts as far apart.
    const float unlike = distance(set, 1);
    EXPECT_GT(unlike, 0.1f);
    EXPECT_LT(distance(describe(darker, points), 0), 0.25f * unlike);
    EXPECT_LT(distance(describe(turned, turnedPoints), 0), 0.1f * unlike);
}

TEST(Ordinal, DiscsStayInsideThePicture) {
    const Picture picture(90, 70, test::textureAt);
    // A patch has 57 x 57 pixels and leaves the last row and column out.
    const FeatureSet set = describe(picture, {{0, 0, 0}, {28, 28, 0}, {89, 69, 0}, {60, 40, 0}});
    EXPECT_EQ(squaredDistance(set.descriptor(0), set.descriptor(1), 256), 0);
    EXPECT_EQ(squaredDistance(set.descriptor(2), set.descriptor(3), 256), 0);

    const Picture flat(58, 58, [](int, int) { return 9; });
    // Without any differences in brightness, the whole unit length falls on the last number.
    EXPECT_EQ(describe(flat, {{30, 30, 0}}).descriptors[255], 1);
    // A width of 57 is one too small, as the last column doesn't count; the descriptor stays zero,
    // yet the status is ok.
    const Picture small(57, 200, test::textureAt);
    const FeatureSet none = describe(small, {{30, 30, 0}});
    EXPECT_TRUE(
        std::all_of(none.descriptors.begin(), none.descriptors.end(), [](float v) { return v == 0; }));
}

TEST(Ordinal, NeighboursTurnWithTheDirection) {
    // Filled with 99 beforehand to show which entries are left unwritten.
    std::vector<Offset> table(41 * 41 * 4, Offset{99, 99});
    buildRotatedOffsetTable(table.data(), 4, 41, 6);
    // x is the outer index and y the inner one, both shifted by 20 to begin at 0.
    const auto entry = [&](int x, int y, int k) {
        return table[static_cast<size_t>(((x + 20) * 41 + y + 20) * 4 + k)];
    };
    const struct {
        int x, y, k, u, v;
    } cases[] = {
        {10, 0, 0, 16, 0}, {0, 10, 0, 0, 16}, {10, 0, 1, 10, 6}, {-10, 0, 0, -16, 0}, {20, 20, 0, 99, 99}};
    // Neighbour 0 lies 6 further out along the line from the centre, so (10, 0) leads to (16, 0);
    // neighbour 1 of 4 is a quarter turn on, at (10, 6). The corner (20, 20) is more than 20 from
    // the centre and keeps its 99. A tolerance of 1 allows for rounding to whole pixels.
    for (const auto& c : cases) {
        const Offset o = entry(c.x, c.y, c.k);
        EXPECT_NEAR(o.x, c.u, 1) << c.x << ", " << c.y;
        EXPECT_NEAR(o.y, c.v, 1);
    }
}

TEST(Ordinal, RefusesParametersThatDontFitTogether) {
    const Picture picture(90, 90, test::textureAt);
    const std::vector<FeaturePoint> points = {{45, 45, 0}};
    const DescribeParams wrong[] = {{.levelBins = 2, .descriptorLength = 32},
                                    {.descriptorLength = 255},
                                    {.sampleRadius = 9},
                                    {.patchSize = 0}};
    for (const DescribeParams& params : wrong) {
        FeatureSet set;
        // Creating the set succeeds even so; it is the describing that refuses.
        ASSERT_EQ(featureSetCreate(set, picture, points.data(), 1, params.descriptorLength), Status::ok);
        EXPECT_EQ(describeFeatureSet(nullptr, set, params), Status::invalid);
    }
    // The real check is inside describe(), which expects these smaller parameters to be accepted.
    EXPECT_NE(
        describe(picture, points, {.patchSize = 20, .sampleCount = 2, .descriptorLength = 64}).descriptors[0],
        -1);
    test::failEachAllocation([&] {
        FeatureSet set;
        const Status status = featureSetCreate(set, picture, points.data(), 1, 256);
        return status == Status::ok ? describeFeatureSet(nullptr, set, {}) : status;
    });
}

TEST(Ordinal, PatchesAndClippedVectors) {
    const Picture picture(30, 20, [](int x, int y) { return 10 * y + x; });
    uint8_t patch[25];
    // The patch begins 2 left of and above the point, at (8, 8) with the value 88. At the far
    // corner it is pushed back to (24, 14), again leaving out the last row and column. Four rows
    // and four columns on, the value is 44 higher.
    const struct {
        float x, y;
        int first;
    } cases[] = {{10, 10, 88}, {0, 0, 0}, {29, 19, 140 + 24}};
    for (const auto& c : cases) {
        extractPatch(picture, 5, {c.x, c.y, 0}, patch);
        EXPECT_EQ(patch[0], c.first);
        EXPECT_EQ(patch[24], c.first + 44);
    }
    float vector[] = {3, 4, 0};
    // 3 and 4 become 0.6 and 0.8, which a limit of 1 doesn't touch. The limit of 0.6 then cuts the
    // 0.8 down, and scaling to unit length again makes both the root of 0.5.
    normalizeClipDescriptor(vector, 3, 1);
    EXPECT_FLOAT_EQ(vector[1], 0.8f);
    normalizeClipDescriptor(vector, 3, 0.6f);
    EXPECT_FLOAT_EQ(vector[0], vector[1]);
    EXPECT_FLOAT_EQ(vector[0], std::sqrt(0.5f));
}

}  // namespace
}  // namespace tov
