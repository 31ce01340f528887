/*
 * Covers the step from an input image to small working frames and what is measured on them. The
 * first test recomputes the reduction by 8 from single samples, the second pins the histogram and
 * block values on a tiny hand-made frame, and the third opens whole pairs to see which frame is
 * taken as the brighter.
 */
#include "hdr/align/work_frames.h"

#include <gtest/gtest.h>

#include "support/guarded_nv21.h"
#include "support/hdr/two_frames.h"
#include "support/pools.h"

namespace tov {
namespace {

TEST(HdrWorkFrames, AreMeansOfEvenRowsAndColumns) {
    test::Pool pool;
    test::GuardedNv21 input(100, 75, 3);
    for (const uint32_t format : {TOV_NV21, TOV_NV12}) {
        input.image.format = format;
        Yuv444 work;
        ASSERT_TRUE(work.create(12, 8));
        hdrScaleDown(pool, input.image, work);
        // The same bytes are read under both formats; v is the offset of V within a pair, so U and
        // V trade places.
        const int v = format == TOV_NV21 ? 0 : 1;
        for (int y = 0; y < 8; ++y) {
            for (int x = 0; x < 12; ++x) {
                // Starting at 8, half the divisor, makes the division by 16 round to nearest.
                int sums[3] = {8, 8, 8};
                for (int i = 0; i < 16; ++i) {
                    const int row = i / 4, col = i % 4;
                    sums[0] += input.y.plane().at(8 * x + 2 * col, 8 * y + 2 * row);
                    sums[1] += input.vu.plane().at(8 * x + 2 * col + 1 - v, 4 * y + row);
                    sums[2] += input.vu.plane().at(8 * x + 2 * col + v, 4 * y + row);
                }
                ASSERT_EQ(work.y.plane().at(x, y), sums[0] / 16);
                ASSERT_EQ(work.u.plane().at(x, y), sums[1] / 16);
                ASSERT_EQ(work.v.plane().at(x, y), sums[2] / 16);
            }
        }
    }
}

TEST(HdrWorkFrames, BlocksBeyondTheLastWholeOneRepeatIt) {
    HdrFrame frame;
    // With blocks of 4 x 4, a frame of 10 x 6 has two whole blocks across and one down, while the
    // block map has 3 columns and 2 rows to fill.
    ASSERT_TRUE(frame.work.create(10, 6) && matTryCreate(frame.blocks, 2, 3, kS16));
    matSetTo(frame.work.y, {{100}});
    matSetTo(frame.work.u, {{255}});
    matSetTo(frame.work.v, {{0}});
    for (int y = 0; y < 4; ++y) frame.work.y.row(y)[4] = 140;
    hdr2FrameAnalyseFrame(frame);
    EXPECT_EQ(frame.histogram[100], 56u);
    EXPECT_EQ(frame.histogram[140], 4u);
    for (int y = 0; y < 2; ++y) {
        const int16_t* const row = frame.blocks.row<int16_t>(y);
        // The second block has 4 of its 16 pixels at 140, so its mean is (12 * 100 + 4 * 140) / 16
        // = 110, ten above the first. The third column and second row repeat whole blocks.
        EXPECT_EQ(std::vector<int>(row, row + 3), (std::vector<int>{228, 238, 238}));
    }
}

TEST(HdrWorkFrames, TheBrighterFrameKeepsItsGeometry) {
    for (const int bright : {0, 1}) {
        test::TwoFrames two(640, 480, {.light = bright ? 0.25 : 1}, {.light = bright ? 1 : 0.25});
        ASSERT_EQ(hdrOpenFrames(two.run), Status::ok);
        EXPECT_EQ(two.run.bright, bright);
        // A quarter of the light, up to the noise and what 8 bits can hold.
        EXPECT_NEAR(two.run.darkFrame().meanLight / two.run.brightFrame().meanLight, 0.25, 0.01);
    }
    test::TwoFrames equal(640, 480, {}, {});
    ASSERT_EQ(hdrOpenFrames(equal.run), Status::ok);
    // On a tie the first frame counts as the brighter one.
    EXPECT_EQ(equal.run.bright, 0);
}

}  // namespace
}  // namespace tov
