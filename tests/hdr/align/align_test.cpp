/*
 * Checks the alignment of a dark and a bright frame on rendered scenes whose true movement is
 * known. A run gets two frames; hdrAlign() tells which is the bright one, fills a grid of shifts
 * and moves the dark frame's working picture onto the other. The helpers measure how near this
 * comes to the truth, as places in pixels or as differences between planes. A pair that does not
 * fit comes back with Status::ok and the rejected flag, so both have to be looked at.
 */
#include "hdr/align/align.h"

#include <gtest/gtest.h>

#include <cmath>

#include "support/fail.h"
#include "support/hdr/sunlit_room.h"
#include "support/hdr/two_frames.h"
#include "support/pools.h"

namespace tov {
namespace {

/// The shift that the full-size warp applies at a pixel: between the four nodes around it.
double shiftAt(const ImageMat& grid, double x, double y) {
    // Node i sits at (i - 0.5) * kHdrWarpCell, so x = 0 lies midway between nodes 0 and 1.
    const double u = x / kHdrWarpCell + 0.5, v = y / kHdrWarpCell + 0.5;
    const int i = static_cast<int>(u), j = static_cast<int>(v);
    // The next node to the right and the next row are read as well, so the grid has to reach
    // beyond the last pixel asked for.
    const int32_t *const upper = grid.row<int32_t>(j) + i, *const lower = grid.row<int32_t>(j + 1) + i;
    const double top = upper[0] + (upper[1] - upper[0]) * (u - i),
                 bottom = lower[0] + (lower[1] - lower[0]) * (u - i);
    return top + (bottom - top) * (v - j);
}

/// The part of the frame that the alignment brings to within a pixel of its place.
double partInPlace(const TwoFrameRun& run, const scene::Exposure& moved) {
    int good = 0, all = 0;
    for (int y = 0; y < run.height; y += 16) {
        for (int x = 0; x < run.width; x += 16) {
            const auto truth = moved.place(x, y, run.width, run.height);
            // The grid's shift is subtracted from a pixel to get its place in the moved frame.
            const double error = std::hypot(x - shiftAt(run.alignment.grid.x, x, y) - truth[0],
                                            y - shiftAt(run.alignment.grid.y, x, y) - truth[1]);
            good += error <= 1;
            ++all;
        }
    }
    return static_cast<double>(good) / all;
}

TEST(HdrAlign, FindsATurnAndAShiftBetweenTwoExposures) {
    test::Pool pool;
    const scene::Frame room = test::roomAround(4000, 3000);
    // Half a degree moves the side edges of a frame 4000 wide by about 2000 * 0.0087 = 17 pixels,
    // so a mere shift could not keep 95 % in place.
    for (const scene::Exposure& moved : {scene::Exposure{.light = 0.25, .degrees = 0.5, .dx = 20},
                                         scene::Exposure{.light = 0.06, .degrees = -0.2, .dx = 3.3, .dy = 60},
                                         scene::Exposure{.light = 0.25, .dx = 0.5}}) {
        test::TwoFrames two(room, 4000, 3000, {}, moved);
        two.run.pool = pool;
        ASSERT_EQ(hdrAlign(two.run, two.run.alignment), Status::ok);
        ASSERT_FALSE(two.run.alignment.rejected);
        EXPECT_GE(partInPlace(two.run, moved), 0.95) << moved.degrees << " degrees";
        EXPECT_GT(two.run.alignment.pointCount, 50);
    }
}

/// Half of the room lies in the sun, where the bright frame has no corners.
TEST(HdrAlign, HoldsWhereTheBrightFrameIsWhite) {
    const scene::Exposure moved = {.light = 0.5, .dx = 12, .dy = -6};
    const test::ManyFrames frames = test::sunlitRoom(800, 600, {{.light = 4}, moved});
    TwoFrameRun run;
    run.setSize(800, 600);
    // The run only points to the pictures, which therefore have to outlive it.
    for (size_t i = 0; i < 2; ++i) run.frames[i].input = &frames.frames[i];
    ASSERT_EQ(hdrAlign(run, run.alignment), Status::ok);
    ASSERT_FALSE(run.alignment.rejected);
    EXPECT_GE(partInPlace(run, moved), 0.95);
}

/// The mean difference inside the part that both frames show, away from its edges.
double difference(const ImageMat& a, const ImageMat& b, const __tag_rect& part) {
    int64_t sum = 0, count = 0;
    // Two pixels are left out at each edge, so the part must be more than four wide and high, or
    // there is nothing to divide by.
    for (int y = part.top + 2; y < part.bottom - 2; ++y) {
        for (int x = part.left + 2; x < part.right - 2; ++x) {
            sum += std::abs(a.row(y)[x] - b.row(y)[x]);
            ++count;
        }
    }
    return static_cast<double>(sum) / static_cast<double>(count);
}

TEST(HdrAlign, TheDarkFrameEndsWhereAndAsBrightAsTheBrightOne) {
    const scene::Frame room = test::roomAround(1920, 1440, TOV_NV12);
    const scene::Exposure moved{.light = 0.25, .degrees = 0.4, .dx = -14, .dy = 9};
    // The still pair has the same light but no movement, so its dark frame shows what the moved
    // one has to look like once aligned.
    test::TwoFrames two(room, 1920, 1440, moved, {}), still(room, 1920, 1440, {.light = 0.25}, {});
    ASSERT_EQ(hdrAlign(two.run, two.run.alignment), Status::ok);
    ASSERT_EQ(hdrAlign(still.run, still.run.alignment), Status::ok);
    ASSERT_EQ(two.run.bright, 1);
    const Yuv444 &bright = two.run.brightFrame().work, &dark = two.run.darkFrame().work;
    const Yuv444& truth = still.run.darkFrame().work;
    // Interpolating the room's fine grain costs 2.1; a quarter of a working pixel beside, 2.3.
    EXPECT_LT(difference(dark.y, truth.y, two.run.alignment.valid), 2.2);
    EXPECT_LT(difference(dark.u, truth.u, two.run.alignment.valid), 1);
    EXPECT_LT(difference(dark.v, truth.v, two.run.alignment.valid), 1);
    EXPECT_LT(difference(two.run.alignment.matched.y, bright.y, two.run.alignment.valid), 4);
    // Left of the valid part, the colour of its first column is repeated.
    EXPECT_EQ(dark.u.row(5)[0], dark.u.row(5)[two.run.alignment.valid.left])
        << "colour ends where the frame does";
}

/// Points with descriptors between both limits count when the dark frame comes first.
TEST(HdrAlign, TrustsMorePointsWhenTheDarkFrameComesFirst) {
    const scene::Frame room = test::roomAround(1600, 1200);
    const scene::Exposure bright = {.noise = 3}, dark = {.light = 0.05, .dx = 5, .noise = 3};
    test::TwoFrames first(room, 1600, 1200, dark, bright), last(room, 1600, 1200, bright, dark);
    int more = 0;
    for (TwoFrameRun* run : {&first.run, &last.run}) ASSERT_EQ(hdrAlign(*run, run->alignment), Status::ok);
    // Swapping the same two frames must give equally many points in the same order, which lets
    // them be compared by index.
    ASSERT_EQ(first.run.alignment.pointCount, last.run.alignment.pointCount);
    for (size_t i = 0; i < static_cast<size_t>(last.run.alignment.pointCount); ++i) {
        const bool loose = first.run.alignment.points[i].reliable,
                   strict = last.run.alignment.points[i].reliable;
        // What the strict limit trusts, the loose one has to trust too; the points that only the
        // loose one trusts are counted.
        EXPECT_TRUE(loose || !strict) << i;
        more += loose && !strict;
    }
    EXPECT_GT(more, 0);
}

TEST(HdrAlign, RejectsWhatDoesNotBelongTogether) {
    const scene::Frame room = test::roomAround(1920, 1440);
    scene::World other;
    for (int i = 0; i < 12; ++i) {
        // Twelve boxes in four columns and three rows, with depths that jump between 2500 and
        // 3100.
        const double x = -1500 + 700 * (i % 4), y = -900 + 700 * (i / 4);
        other.addBox({x, y, 2500.0 + 100 * (i * 5 % 7)}, {600, 620, 300}, 9 * i, {0.9f, 0.8f, 0.5f});
    }
    const scene::Frame strange = scene::photograph(other, scene::phoneRig(1920, 1440)).main;
    test::TwoFrames two(room, 1920, 1440, {}, {.light = 0.25});
    // The second picture is replaced after the pair is built, and the first stays the room, so
    // nothing in one frame has a counterpart in the other.
    two.run.frames[1].input = &strange.image;
    ASSERT_EQ(hdrAlign(two.run, two.run.alignment), Status::ok);
    EXPECT_TRUE(two.run.alignment.rejected) << "another scene";

    test::TwoFrames far(room, 1920, 1440, {}, {.light = 0.25, .dx = 110});
    ASSERT_EQ(hdrAlign(far.run, far.run.alignment), Status::ok);
    EXPECT_TRUE(far.run.alignment.rejected) << "5.7 % of the width missing";

    test::TwoFrames flat(room, 1920, 1440, {}, {.light = 0});
    ASSERT_EQ(hdrAlign(flat.run, flat.run.alignment), Status::ok);
    EXPECT_TRUE(flat.run.alignment.rejected) << "nothing to hold on to";

    test::TwoFrames tiny(room, 16, 16, {}, {});
    ASSERT_EQ(hdrAlign(tiny.run, tiny.run.alignment), Status::ok);
    EXPECT_TRUE(tiny.run.alignment.rejected) << "two working pixels";
}

TEST(HdrAlign, SaysWhenMemoryRunsOut) {
    test::TwoFrames two(640, 480, {}, {.light = 0.25});
    // The same run serves again after a failed attempt, so hdrAlign() must leave it fit to start
    // over.
    test::failEachAllocation([&] { return hdrAlign(two.run, two.run.alignment); });
    // Running out of memory is told by the status and must not linger as a rejection.
    EXPECT_FALSE(two.run.alignment.rejected);
}

}  // namespace
}  // namespace tov
