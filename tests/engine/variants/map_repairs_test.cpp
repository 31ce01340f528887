/*
 * Checks repairs that level, fill, invert or reweigh map pixels according to a second plane such
 * as a mask or a colour image. Each test paints the smallest scene in which one limit decides,
 * with inputs on both sides of it. The repairs write into the caller's planes, so the expected
 * values include pixels that have to keep what they held. Two of the repairs also go through a run
 * in which their allocations fail.
 */
#include "engine/variants/map_repairs.h"

#include <gtest/gtest.h>

#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

ImageMat filled(int rows, int cols, uint32_t type, double value) {
    ImageMat m;
    matCreate(m, rows, cols, type);
    matSetTo(m, {{value, value, value, value}});
    return m;
}

// Part is a view of the rectangle in m, so setting it writes m's own pixels. The value is given
// four times to reach up to four channels.
void fillRect(ImageMat& m, MatRect r, double value) {
    ImageMat part;
    matWrapRoi(part, m, r);
    matSetTo(part, {{value, value, value, value}});
}

TEST(MapRepairs, LevelWideRegionsWithTheirSurroundings) {
    ImageMat mask = filled(40, 60, kU8, 252), map = filled(40, 60, kU8, 100);
    fillRect(map, {0, 0, 60, 2}, 180);  // too far away to count
    // This region is 16 wide with 80 pixels, enough on both counts. The next has 15 columns and
    // stays, and the third has 16 * 2 = 32 pixels, which equals the least area and so stays too.
    fillRect(mask, {10, 10, 16, 5}, 255);
    fillRect(mask, {10, 25, 15, 5}, 255);  // not wide enough
    fillRect(mask, {40, 10, 16, 2}, 255);  // not above the least area
    // Painted last, so the three regions and the ground between them start at 7, and a levelled
    // pixel shows as 100.
    fillRect(map, {10, 10, 40, 20}, 7);
    ASSERT_EQ(fillWideRegionsFromSurround(std::as_const(mask).plane(), {32, 80}, map.plane()), Status::ok);
    EXPECT_EQ(map.row(10)[10], 100);
    EXPECT_EQ(map.row(14)[25], 100);
    EXPECT_EQ(map.row(14)[26], 7) << "beside the region";
    EXPECT_EQ(map.row(27)[12], 7);
    EXPECT_EQ(map.row(10)[42], 7);
    test::failEachAllocation([&] {
        return fillWideRegionsFromSurround(std::as_const(mask).plane(), {32, 80}, map.plane());
    });
}

TEST(MapRepairs, FillHolesFromPixelsOfTheirColour) {
    test::Pool workers;
    // The hole looked at is (10, 10), in the first row of the lower colour. Above it lie 40s of
    // the other colour, and the 200s in the row below it share its own. Three of those are enough
    // to ignore the 40s.
    const auto run = [&](int brightness, int similarPixels) {
        ImageMat colour = filled(20, 20, kU8C3, brightness), map = filled(20, 20, kU8, 0);
        fillRect(colour, {0, 0, 20, 10}, brightness - 50);
        fillRect(map, {0, 0, 20, 10}, 40);                                 // of another colour
        for (int i = 0; i < similarPixels; ++i) map.row(11)[9 + i] = 200;  // of the same
        EXPECT_EQ(fillHolesByColourDisc(workers, colour, 7, 20, map), Status::ok);
        return int{map.row(10)[10]};
    };
    EXPECT_EQ(run(150, 3), 200);
    EXPECT_EQ(run(150, 2), 40) << "two are too few";
    // In integers this is 400 / 3 = 133.
    EXPECT_EQ(run(250, 2), 2 * 200 / 3) << "too bright to tell colours apart";

    ImageMat colour = filled(20, 20, kU8C3, 100), map = filled(20, 20, kU8, 0);
    // Seen from (0, 0), column 1 is met on both sides and so is row 1, which makes 2 * 2 = 4
    // samples from one pixel and passes the minimum of three. Pixel (5, 5) is four rows and four
    // columns away, beyond the disc.
    map.row(1)[1] = 60;
    ASSERT_EQ(fillHolesByColourDisc(nullptr, colour, 7, 20, map), Status::ok);
    EXPECT_EQ(map.row(0)[0], 60) << "mirrored at the borders, one pixel counts four times";
    EXPECT_EQ(map.row(5)[5], 0) << "nothing in reach";

    // One row fewer than the colour image is refused, and so is a disc of 41 on a 20 by 20 image.
    ImageMat small = filled(19, 20, kU8, 0);
    EXPECT_EQ(fillHolesByColourDisc(nullptr, colour, 7, 20, small), Status::invalid);
    EXPECT_EQ(fillHolesByColourDisc(nullptr, colour, 41, 20, map), Status::invalid);
    test::failEachAllocation([&] { return fillHolesByColourDisc(nullptr, colour, 7, 20, map); });
}

TEST(MapRepairs, MarkNearValuesAndTurnThemRound) {
    // Inverted starts at 5 to show that a map value of 0 is skipped. The others become 255 minus
    // the value, also at 100, but the mark needs a value below 100.
    uint8_t map[4] = {0, 1, 99, 100}, inverted[4] = {5, 5, 5, 5}, mark[4] = {};
    const auto plane = [](uint8_t* p) { return Plane<uint8_t>{p, 4, 1, 4}; };
    invertAndMarkBelowBand(plane(map), 100, plane(inverted), plane(mark));
    EXPECT_EQ((std::vector<int>(inverted, inverted + 4)), (std::vector<int>{5, 254, 156, 155}));
    EXPECT_EQ((std::vector<int>(mark, mark + 4)), (std::vector<int>{0, 255, 255, 0}));
}

// Every case starts from weight 1003 and value 7. With nothing known, an offer above 50 replaces
// the value and sets the weight to 1024. With something known, a gap between upper and lower of
// more than 30 takes a fifth off: 41 - 10 = 31 gives 1003 * 0.8 = 802. Doubt then halves the
// result, to 401 or 512, unless the pixel is spared.
TEST(MapRepairs, WeighMatchesByTheEvidence) {
    const struct {
        const char* what;
        uint8_t known1, known2, offer, upper, lower, doubted, spared;
        uint32_t weight;
        int value;
    } cases[] = {
        {"nothing known: the offer", 0, 0, 51, 99, 0, 0, 0, 1024, 51},
        {"an offer that isn't good enough", 0, 0, 50, 0, 0, 0, 0, 1003, 7},
        {"known, and a gap", 1, 0, 90, 41, 10, 0, 0, 802, 7},
        {"known, and a smaller gap", 0, 1, 90, 40, 10, 0, 0, 1003, 7},
        {"doubted as well", 1, 0, 90, 41, 10, 255, 0, 401, 7},
        {"an offer that is doubted", 0, 0, 51, 0, 0, 255, 0, 512, 51},
        {"doubted, but spared", 1, 1, 0, 0, 0, 255, 1, 1003, 7},
    };
    for (const auto& c : cases) {
        uint32_t weight = 1003;
        uint8_t value = 7;
        const auto pixel = [](const uint8_t& v) { return Plane<const uint8_t>{&v, 1, 1, 1}; };
        // The last number of a plane is its pitch in bytes, hence 4 for the single 32-bit weight.
        adjustMatchWeightsBand({pixel(c.known1), pixel(c.known2), pixel(c.offer), 50, pixel(c.upper),
                                pixel(c.lower), 30, pixel(c.doubted), pixel(c.spared)},
                               {&weight, 1, 1, 4}, {&value, 1, 1, 1});
        EXPECT_EQ(weight, c.weight) << c.what;
        EXPECT_EQ(value, c.value) << c.what;
    }
}

}  // namespace
}  // namespace tov
