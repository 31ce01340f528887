/*
 * Prepares a RefocusObject from a synthetic portrait and checks the maps that initialisation
 * leaves in it. The fixture supplies source and depth, prepare() or runRefocusInit() fills the
 * object, and the tests read single pixels at known places. Working maps change size with source
 * and settings, while the guide maps keep the fixture's base size, so only coordinates in the
 * former are scaled.
 */
#include "engine/refocus/init.h"

#include "engine/refocus/portrait_fixture.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::Portrait;

TEST(RefocusInit, ChoosesTheWorkingSize) {
    const struct {
        const char* name;
        int scale;
        bool bigBokeh, noDownScale;
        int width;
    } cases[] = {
        {"half the source", 4, false, false, 2 * Portrait::kWidth},
        {"a quarter for big bokeh", 4, true, false, Portrait::kWidth},
        {"all of it on demand", 2, true, true, 2 * Portrait::kWidth},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Portrait p(c.scale);
        RefocusObject r;
        r.settings.bigBokeh = c.bigBokeh;
        r.settings.refocusNoDownScale = c.noDownScale;
        ASSERT_EQ(p.prepare(r), Status::ok);
        EXPECT_EQ(r.blurLevelMap.cols, c.width);
        EXPECT_EQ(r.blurLevelMap.rows, c.width * 3 / 4);
        // The picture arrives where it belongs, in every size.
        const int unit = c.width / Portrait::kWidth;
        // For a map of 2 * kWidth the unit is 2, so this reads row 200, column 320: the same spot
        // of the portrait as row 100, column 160 at base size.
        EXPECT_EQ(r.workLuma.row(100 * unit)[160 * unit], 180);
        EXPECT_EQ(r.workLuma.row(100 * unit)[120 * unit], 90);
        // No unit here: the guide's edge has to stay between columns 128 and 131 whatever the
        // working size.
        EXPECT_EQ(r.guideLuma.row(100)[131], 180);
        EXPECT_EQ(r.guideLuma.row(100)[128], 90);
    }
}

TEST(RefocusInit, UsesAllOfASourceSmallerThanTheDepthMap) {
    Portrait p(1);
    // Odd sizes, so a working size that was halved or rounded to even would show up.
    p.source.width = 201;
    p.source.height = 151;
    RefocusObject r;
    ASSERT_EQ(p.prepare(r), Status::ok);
    EXPECT_EQ(r.workLuma.cols, 201);
    EXPECT_EQ(r.workLuma.rows, 151);
    EXPECT_EQ(r.guideBgr.cols, Portrait::kWidth);
}

TEST(RefocusInit, SeesTheSameColoursInBothChromaOrders) {
    for (const int scale : {2, 4}) {
        Portrait vu(scale, TOV_NV21), uv(scale, TOV_NV12);
        for (int i = 0; i < 2 * vu.chroma.total(); ++i) {
            // NV21 stores V first and NV12 stores U first, so both loops describe V = 170 and U =
            // 100, a reddish tone.
            vu.chroma.data[i] = i % 2 ? 100 : 170;
            uv.chroma.data[i] = i % 2 ? 170 : 100;
        }
        RefocusObject a, b;
        ASSERT_EQ(vu.prepare(a), Status::ok);
        ASSERT_EQ(uv.prepare(b), Status::ok);
        const Bgr p = a.guideBgr.row<Bgr>(9)[9], q = b.guideBgr.row<Bgr>(9)[9];
        // Without this, a conversion that ignored chroma would pass with two equal greys.
        EXPECT_GT(p.r, p.b + 50);
        EXPECT_EQ(p.r, q.r);
        EXPECT_EQ(p.b, q.b);
    }
}

TEST(RefocusInit, MarksASoftBandAlongDepthEdges) {
    Portrait p;
    RefocusObject r;
    ASSERT_EQ(p.prepare(r), Status::ok);
    const uint8_t* const row = r.depthEdgeMap.row(200);
    // The edge map has twice the fixture's resolution, so row 200 crosses the head at its row 100.
    // The four pixels around the edge must reach the full mark, and six pixels away on either side
    // nothing may be left.
    const int edge = 2 * Portrait::kHead.left;
    EXPECT_EQ(*std::max_element(row + edge - 2, row + edge + 2), 255);
    EXPECT_EQ(*std::max_element(row + edge + 6, row + 2 * Portrait::kHead.right - 6), 0);
    EXPECT_EQ(*std::max_element(row, row + edge - 6), 0);
    const bool soft = std::any_of(row, row + edge, [](uint8_t v) { return v > 0 && v < 255; });
    EXPECT_TRUE(soft);
}

TEST(RefocusInit, RefusesWhatItCantRender) {
    Portrait p;
    RefocusObject r;
    // Each call gets one step further: no source, then no depth, then both with a format that
    // can't be read, which has a status of its own.
    EXPECT_EQ(runRefocusInit(r, p.depth), Status::invalid);
    r.srcImage = p.source;
    EXPECT_EQ(runRefocusInit(r, ImageMat()), Status::invalid);
    r.srcImage.format = TOV_YUYV;
    EXPECT_EQ(runRefocusInit(r, p.depth), Status::unsupported);
}

TEST(RefocusInit, ReportsMissingMemory) {
    for (const int scale : {3, 4}) {  // general and halving resizers
        test::failEachAllocation([&](auto fromHere) {
            Portrait p(scale);
            RefocusObject r;
            r.srcImage = p.source;
            // Called after the portrait is built, so that the failures hit the initialisation and
            // not the fixture.
            fromHere();
            return runRefocusInit(r, p.depth);
        });
    }
}

}  // namespace
}  // namespace tov
