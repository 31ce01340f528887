/*
 * Checks the filters that drop unlikely disparities from a map, and the statistics taken from maps
 * and grey levels. Most inputs are a single Row of counted values, which the filters rewrite in
 * place, so a test reads the same Row afterwards. Valid disparities are in sixteenths; values
 * below the smallest valid one are codes that tell why a pixel has none, and they have to survive
 * and stay out of the counts.
 */
#include "engine/postproc/histogram.h"

#include <algorithm>

#include "region_fixture.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// A map of one row with `count` pixels of each value.
struct Row {
    std::vector<int16_t> values;
    Row& add(int count, int value) {
        values.insert(values.end(), static_cast<size_t>(count), static_cast<int16_t>(value));
        return *this;
    }
    // The plane points into the vector, so take it after the last add, which may move the values.
    // A single row needs no stride, hence the 0.
    Plane<int16_t> plane() { return {values.data(), static_cast<int>(values.size()), 1, 0}; }
    Region region() const { return {static_cast<int>(values.size()), 1}; }
    int at(int i) const { return values[static_cast<size_t>(i)]; }
};

TEST(HistogramFilter, RemovesRareDisparitiesOutsideTheRange) {
    Row row;
    row.add(90, 16 * 20)   // common
        .add(3, 16 * 21)   // rare, next to common ones
        .add(3, 16 * 30)   // rare
        .add(2, 16 * 5)    // rare, but in the range
        .add(1, 16 * 10)   // the end of the range
        .add(1, 16 * 200)  // beyond any range
        .add(50, -32);     // a code
    // The range is 64 to 160 with both ends in it. The places read below are the first of each
    // group: 90 pixels of 320 come first, so 336 starts at 90 and 480 at 93.
    disparityHistogramFilterFull(nullptr, row.plane(), row.region(), 0, 16 * 4, 16 * 10, 0.08f);
    EXPECT_EQ(
        (std::vector{row.at(0), row.at(90), row.at(93), row.at(96), row.at(98), row.at(99), row.at(100)}),
        (std::vector{320, 336, -96, 80, 160, -96, -32}));
}

TEST(HistogramFilter, WorksTheSameInBandsAndInSpansOnly) {
    const test::Oval oval(50, 41);
    test::Pool pool;
    GuardedPlane<int16_t> map(50, 41), alone(50, 41);
    for (GuardedPlane<int16_t>* m : {&map, &alone}) {
        for (int y = 0; y < 41; ++y) {
            // Squares spread the disparities from 0 to 4802, which still fits 16 bits, so many are
            // rare and lie outside 1600 to 1700.
            for (int x = 0; x < 50; ++x) m->plane().at(x, y) = static_cast<int16_t>(x * x * 2);
        }
    }
    const auto before = map.pixels();
    disparityHistogramFilter(pool, map, oval.region, 0, 1600, 1700, 0.05f);
    disparityHistogramFilter(nullptr, alone, oval.region, 0, 1600, 1700, 0.05f);
    EXPECT_EQ(map.pixels(), alone.pixels());
    // Without this, two filters that do nothing would pass as equal.
    EXPECT_NE(map.pixels(), before);
    for (int y = 0; y < 41; ++y) {
        for (int x = 0; x < 50; ++x) {
            if (oval.region.span(y).contains(x)) continue;
            ASSERT_EQ(map.plane().at(x, y), x * x * 2);
        }
    }
}

TEST(ClusterFilter, RemovesThinIsolatedGroups) {
    Row row;
    row.add(500, 16 * 20)
        .add(1, 16 * 20 + 4)
        .add(2, 16 * 60)
        .add(3, 16 * 60 + 4)
        .add(5, 16 * 100)
        .add(1, 5000)
        .add(9, -32);
    // 512 disparities in 128 whole ones; a cluster needs 5.
    disparityClusterFilterFull(row.plane(), row.region(), 0, 128, 0.01f);
    // 960 and 964 have 2 and 3 pixels, but both are 60 in whole pixels and pass together as 5. The
    // lone 5000 is replaced by -112, while 324 is saved by the 500 pixels of 320.
    EXPECT_EQ((std::vector{row.at(0), row.at(500), row.at(501), row.at(503), row.at(506), row.at(511),
                           row.at(512)}),
              (std::vector{320, 324, 960, 964, 1600, -112, -32}));
}

TEST(Range, KeepsItsEndsAndAllCodes) {
    const std::vector<int16_t> values = {-32, 0, 15, 16, 17, 32, 33, -96, 400};
    Row row{values};
    invalidateOutOfRangeMT(nullptr, row.plane(), row.region(), 0, 16, 32);
    EXPECT_EQ(row.values, (std::vector<int16_t>{-32, -96, -96, 16, 17, 32, -96, -96, -96}));
    int min = 0, max = 0;
    disparityMinMax(nullptr, row.plane(), row.region(), 0, &min, &max);
    EXPECT_EQ((std::vector{min, max}), (std::vector{16, 32}));
    // A range whose start lies above its end holds nothing, so no valid pixel is left. The minimum
    // and maximum then keep their starting values, the wrong way round, which is how a caller can
    // tell an empty map.
    invalidateOutOfRangeMT(nullptr, row.plane(), row.region(), 0, 10, 5);
    disparityMinMax(nullptr, row.plane(), row.region(), 0, &min, &max);
    EXPECT_EQ((std::vector{min, max}), (std::vector{32767, -32768}));

    // With cameras that look past each other, the codes of invalid pixels lie close below the range.
    Row apart;
    apart.add(3, invalidCode(-40, Invalid::noMatch)).add(2, -40 * 16).add(1, 300);
    disparityMinMax(nullptr, apart.plane(), apart.region(), -40, &min, &max);
    // The smallest valid disparity is -40 * 16 = -640. The three codes lie below it and mustn't
    // become the minimum.
    EXPECT_EQ(min, -640);
    EXPECT_EQ(max, 300);
}

TEST(Range, CountsInsideSpansOnly) {
    Row row{{16, 700, 32, 48, 900, 160}};
    // Columns 2 and 3 only; 700 and 900 right beside them would show up in the results if a pass
    // looked one column too far.
    const RowSpan span{2, 4};
    const Region inSpan{6, 1, &span};
    int min = 0, max = 0;
    disparityMinMaxInSpans(nullptr, row.plane(), inSpan, 0, &min, &max);
    EXPECT_EQ((std::vector{min, max}), (std::vector{32, 48}));
    invalidateOutOfRangeMT2(nullptr, row.plane(), inSpan, 0, 40, 50);
    EXPECT_EQ(row.values, (std::vector<int16_t>{16, 700, -96, 48, 900, 160}));
    // One of two disparities is a cluster of less than 0.8 of them.
    disparityClusterFilter(row.plane(), inSpan, 0, 128, 0.8f);
    // Column 2 holds a code by now, so 48 is the only disparity counted and makes up all of its
    // cluster.
    EXPECT_EQ(row.at(3), 48);
    // A second disparity far away leaves two clusters with half of the pixels each, and 0.5 is
    // below 0.8, so both go.
    row.values[2] = 1600;
    disparityClusterFilter(row.plane(), inSpan, 0, 128, 0.8f);
    EXPECT_EQ(row.values, (std::vector<int16_t>{16, 700, -112, -112, 900, 160}));

    const uint8_t levels[] = {1, 9, 20, 30, 200, 0};
    nonzeroPercentilesInSpansU8(nullptr, {levels, 6, 1, 0}, inSpan, 10, &min, &max);
    EXPECT_EQ((std::vector{min, max}), (std::vector{20, 30}));
}

TEST(NonzeroPercentiles, SkipTheExtremesAndZero) {
    std::vector<uint8_t> levels(1000, 0);
    const auto percentiles = [&] {
        int low = 0, high = 0;
        nonzeroPercentilesU8(nullptr, {levels.data(), 1000, 1, 0}, {1000, 1}, 10, &low, &high);
        return std::vector{low, high};
    };
    // With no level but zero there is nothing to count, and low ends up above high.
    EXPECT_EQ(percentiles(), (std::vector{255, 0}));
    for (int i = 0; i < 200; ++i) levels[static_cast<size_t>(i)] = static_cast<uint8_t>(i + 10);
    // The share is in thousandths of the nonzero pixels: 10 of 1000 makes 2 of 200, which skips 10
    // and 11 below and 208 and 209 above. Had the 800 zeros counted, 10 pixels would go from each
    // end and give 20 and 199.
    EXPECT_EQ(percentiles(), (std::vector{12, 207}));  // two of 200 from each end
}

}  // namespace
}  // namespace tov
