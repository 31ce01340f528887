/*
 * Checks bilinear resizing that is split in two steps: tables are computed for a pair of sizes,
 * then applied to images with any of several channel counts. The results must equal those of the
 * plain resize to the bit, the table entries must have the expected packing, and a table must be
 * refused for sizes it wasn't built for.
 */
#include "mat/variants/resize_table.h"

#include "mat/resize.h"
#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

// One channel against the resize that has its own test; every channel of more against that one channel.
TEST(ResizeTable, ResizesEveryChannelLikeASinglePlane) {
    test::Pool pool;
    for (const test::Size from : {test::Size{1, 1}, {4, 7}, {17, 9}, {640, 3}}) {
        for (const test::Size to : {test::Size{1, 2}, {8, 7}, {17, 9}, {122, 31}, {480, 2}}) {
            ResizeTable table;
            ASSERT_EQ(resizeBilinearTablesC({from.width, from.height}, {to.width, to.height}, table),
                      Status::ok);
            // Sizes in the table count pixels, not bytes, so one table serves all three channel
            // counts.
            for (const int channels : {1, 3, 5}) {
                GuardedPlane<uint8_t> src(from.width * channels, from.height),
                    dst(to.width * channels, to.height, 2);
                ASSERT_EQ(resizeBilinearC(pool, src, dst, channels, table), Status::ok);
                for (int c = 0; c < channels; ++c) {
                    GuardedPlane<uint8_t> one(from.width, from.height), expected(to.width, to.height);
                    for (int y = 0; y < from.height; ++y) {
                        for (int x = 0; x < from.width; ++x) {
                            // Picks channel c out of the interleaved row, to resize it alone as
                            // the reference.
                            one.plane().at(x, y) = src.plane().at(channels * x + c, y);
                        }
                    }
                    ASSERT_EQ(resizeBilinear(nullptr, one.view(), expected.plane()), Status::ok);
                    for (int y = 0; y < to.height; ++y) {
                        for (int x = 0; x < to.width; ++x) {
                            ASSERT_EQ(dst.plane().at(channels * x + c, y), expected.plane().at(x, y))
                                << from.width << " to " << to.width << ", " << x << ", " << y;
                        }
                    }
                }
            }
        }
    }
}

TEST(ResizeTable, HoldsSamplesAndWeights) {
    ResizeTable table;
    ASSERT_EQ(resizeBilinearTables({4, 8}, {8, 4}, table), Status::ok);
    // Pairs of sample and weight, 8 for the columns and then 4 for the rows. The weight belongs to
    // the following sample, in 128ths. Column 1 lies at 1.5 / 2 - 0.5 = 0.25, so it is sample 0
    // with weight 32. Column 0 would lie at -0.25 and column 7 past the last sample, so both are
    // held at the edge with weight 0.
    const int expected[][2] = {{0, 0},  {0, 32}, {0, 96}, {1, 32}, {1, 96}, {2, 32},
                               {2, 96}, {3, 0},  {0, 64}, {2, 64}, {4, 64}, {6, 64}};
    for (int i = 0; i < 12; ++i) EXPECT_EQ(table.entries[i], expected[i][1] << 16 | expected[i][0]);
}

TEST(ResizeTable, RefusesWhatItWasntMadeFor) {
    ResizeTable table;
    GuardedPlane<uint8_t> src(4, 4), dst(8, 8);
    EXPECT_EQ(resizeBilinearC(nullptr, src, dst, 1, table), Status::invalid);
    EXPECT_EQ(resizeBilinearTables({0, 4}, {8, 8}, table), Status::invalid);
    ASSERT_EQ(resizeBilinearTables({4, 4}, {8, 8}, table), Status::ok);
    // With two channels the 4 bytes of a row are only 2 pixels, but the table was made for 4.
    EXPECT_EQ(resizeBilinearC(nullptr, src, dst, 2, table), Status::invalid);
    // Comes last, so that the table is already built and the call fails in the resize itself.
    const test::FailAllocation fail(1);
    EXPECT_EQ(resizeBilinearC(nullptr, src, dst, 1, table), Status::noMemory);
}

}  // namespace
}  // namespace tov
