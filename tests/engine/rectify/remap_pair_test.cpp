/*
 * Remaps a luma plane and its interleaved chroma in one call and holds the result against separate
 * runs. Luma must equal that of the luma-only remap, and half-size chroma must equal every second
 * pair of the full-size output. A further case puts misleading map values outside the row spans
 * and checks that none of them reaches the half-size chroma.
 */
#include "engine/rectify/remap_pair.h"

#include <vector>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

// Chroma of half the size is every second pair, in both directions, of chroma of full size.
TEST(RemapPair, HalfTheSizeTakesTheUpperLeftOfFour) {
    test::Pool pool;
    // The odd size rounds down to 17 by 8 pairs, and the smallest leaves a single pair.
    for (const test::Size s : {test::Size{34, 18}, {35, 17}, {2, 2}}) {
        GuardedPlane<uint8_t> luma(50, 40), out(s.width, s.height), expected(s.width, s.height);
        GuardedPlane<ChromaPair> vu(25, 20), vuOut(s.width / 2, s.height / 2), full(s.width, s.height);
        GuardedPlane<float> x(s.width, s.height), y(s.width, s.height);
        for (int j = 0; j < s.height; ++j) {
            for (int i = 0; i < s.width; ++i) {
                // The first pixel maps to -1, so the remaps must also agree just outside the
                // frame.
                x.plane().at(i, j) = static_cast<float>(1.3 * i + 0.1 * j - 1);
                y.plane().at(i, j) = static_cast<float>(2.1 * j + 0.05 * i);
            }
        }
        const FrameMap map{x, y};
        for (const bool mean : {true, false}) {
            ASSERT_EQ((mean ? remapPair420MT : remapBilinear420MT)(pool, luma, out, vu, vuOut, map),
                      Status::ok);
            (mean ? remapLumaMT : remapBilinearLumaMT)(nullptr, luma, expected, map);
            EXPECT_EQ(out.pixels(), expected.pixels());
            // Without clearing, luma left by the first call could hide that the second wrote
            // nothing.
            out.fill(0);
            ASSERT_EQ(
                (mean ? remapPairFullChromaMT : remapBilinearFullChromaMT)(pool, luma, out, vu, full, map),
                Status::ok);
            EXPECT_EQ(out.pixels(), expected.pixels());
            for (int j = 0; j < s.height / 2; ++j) {
                for (int i = 0; i < s.width / 2; ++i) {
                    ASSERT_EQ(vuOut.plane().at(i, j).v, full.plane().at(2 * i, 2 * j).v);
                    ASSERT_EQ(vuOut.plane().at(i, j).u, full.plane().at(2 * i, 2 * j).u);
                }
            }
        }
    }
}

// Only map values inside the spans may be used: the others here lead to another colour.
TEST(RemapPair, KeepsToTheSpans) {
    const std::vector<RowSpan> spans{{3, 7}, {4, 10}, {}, {5, 6}, {}, {}, {1, 3}, {6, 9}};
    GuardedPlane<ChromaPair> vu(20, 10), out(6, 4);
    GuardedPlane<float> x(12, 8), y(12, 8);
    // Luma position 30 falls on chroma column 15, in the second colour; position 5 falls in the
    // first.
    x.fill(30), y.fill(5);
    for (int j = 0; j < 10; ++j) {
        for (int i = 0; i < 20; ++i) vu.plane().at(i, j) = i < 10 ? ChromaPair{50, 60} : ChromaPair{200, 210};
    }
    for (int j = 0; j < 8; ++j) {
        for (int i = spans[j].x_begin; i < spans[j].x_end; ++i) x.plane().at(i, j) = 5;
    }
    ASSERT_EQ(remapChroma420SpansMT(nullptr, vu, out, {x, y, spans.data()}), Status::ok);
    // Each output row joins the spans of two map rows, halved and rounded outwards: {3, 7} and {4,
    // 10} join to 3 to 10, which gives 1 to 5. In the last row the gap between {1, 3} and {6, 9}
    // is filled as well, still with the first colour.
    const int expected[4][2] = {{1, 5}, {2, 3}, {0, 0}, {0, 5}};
    for (int j = 0; j < 4; ++j) {
        for (int i = 0; i < 6; ++i) {
            const bool inside = i >= expected[j][0] && i < expected[j][1];
            EXPECT_EQ(out.plane().at(i, j).v, inside ? 50 : 0) << i << ", " << j;
        }
    }
    // A failed allocation has to come back as a status.
    const test::FailAllocation fail(1);
    EXPECT_EQ(remapChroma420SpansMT(nullptr, vu, out, {x, y, spans.data()}), Status::noMemory);
}

}  // namespace
}  // namespace tov
