#include "hdr/ghosts/judge.h"

#include <gtest/gtest.h>

#include "hdr/ghosts/flat_shot.h"

namespace tov {
namespace {

using test::fill;
using test::FlatShot;

void paint(Mask mask, const __tag_rect& r, int value = 255) {
    for (int y = r.top; y < r.bottom; ++y)
        std::fill(mask.row(y) + r.left, mask.row(y) + r.right, static_cast<uint8_t>(value));
}

/// Grey frames without any evidence, for tests to put in.
struct NoEvidence : FlatShot {
    NoEvidence(int width, int height) : FlatShot(width, height) {
        show({100, 100, 100, 100, 100});
        found = classify();
        const GhostCells& k = found.cells;
        for (const Mask& m :
             {k.darkDiff, k.brightDiff, k.darkDetail, k.brightDetail, k.refSat, k.darkBlack, k.brightSat,
              found.pixels.darkDiff, found.pixels.brightDiff, found.pixels.darkBlack, found.pixels.brightSat})
            clear(m);
        for (Buf<uint8_t>& map : c->cells.ghostGrids) map = Buf<uint8_t>::zeroed(c->blocks.gridCells());
        c->ghosts.deghostLumaLevel = 64;
    }
    GhostMaps maps() const {
        return {c->cells, c->blocks, grid.plane(c->blocks.frameGridCols, c->blocks.frameGridRows)};
    }
    Status toPixels(GhostMaps& maps) {
        return BuildFullResGhostMasks(GhostShot(*c), found.pixels, maps, c->ghosts);
    }

    test::Evidence found;
    Buf<uint8_t> grid = Buf<uint8_t>::zeroed(c->blocks.gridCells());
};

/// A region of which the darkest frame shows more, except where something moved. A few cells that are white
/// in the reference alone are enough for only those to be taken from it.
TEST(GhostRegions, KeepDetailBesideAFewWhiteCells) {
    for (const int white : {0, 2, 3}) {
        NoEvidence shot(1280, 960);
        GhostCells& cells = shot.found.cells;
        GhostMaps maps = shot.maps();
        paint(cells.darkDetail, {10, 8, 30, 24});
        paint(cells.darkDiff, {12, 7, 28, 23});  // a row of it shows nothing more
        paint(cells.refSat, {18, 14, 18 + white, 15});
        ASSERT_EQ(GetHardMask(GhostShot(*shot.c), cells, maps, shot.c->ghosts), Status::ok);
        settleMaps(0, cells.darkDetail, maps);
        EXPECT_EQ(maps.ghost.at(20, 16), 255) << white;
        EXPECT_EQ(maps.darkUse.at(20, 16), white < 3 ? 0 : 255) << white;
        EXPECT_EQ(maps.darkUse.at(13, 10), 255) << white;
    }
}

/// Also when the brightest frame is of no use elsewhere.
TEST(GhostRegions, RememberWhatTheBrightestFrameShowsInPart) {
    for (const int bottom : {20, 31}) {  // a third and more than half of all cells
        NoEvidence shot(1280, 960);
        GhostCells& cells = shot.found.cells;
        GhostMaps maps = shot.maps();
        paint(cells.brightDiff, {4, 2, 14, 6});
        paint(cells.brightDetail, {4, 2, 13, 6});
        paint(cells.brightDiff, {1, 8, 41, bottom});
        paint(cells.brightDetail, {1, 8, 41, bottom});
        ASSERT_EQ(GetHardMask(GhostShot(*shot.c), cells, maps, shot.c->ghosts), Status::ok);
        EXPECT_TRUE(shot.c->ghosts.found.partialBrightFlag) << bottom;
    }
}

/// White that moved takes what is joined to it along.
TEST(GhostPixels, FollowWhiteThatMoved) {
    for (const int shared : {10, 11}) {
        NoEvidence shot(640, 480);
        // Without its corners, the left column of what is white has four pixels less.
        paint(shot.c->reduced(kReference), {40, 20, 47, 24 + shared}, 255);
        GhostMaps maps = shot.maps();
        paint(maps.sure, {11, 6, 14, 9});
        paint(maps.darkUse, {4, 4, 12, 14});
        paint(shot.found.pixels.darkDiff, {14, 10, 40, 50});  // one more on each side counts
        ASSERT_EQ(shot.toPixels(maps), Status::ok);
        const Mask darkUse = shot.c->atReducedSize(shot.c->ghosts.deghostPlanes[kDarkUse]),
                   white = shot.c->atReducedSize(shot.c->ghosts.deghostExtraPlane);
        ASSERT_EQ(white.at(43, 27), 255);
        EXPECT_EQ(darkUse.at(30, 30), shared > 10 ? 0 : 255) << shared;
        EXPECT_EQ(white.at(30, 30), shared > 10 ? 255 : 0) << shared;
    }
}

/// Between a region of the darkest frame and one of the brightest.
TEST(GhostPixels, LeaveNoSeamBetweenTheOtherFrames) {
    for (const int bright : {207, 208}) {
        NoEvidence shot(640, 480);
        GhostMaps maps = shot.maps();
        fill(shot.c->reduced(kBrightest), bright);
        fill(shot.found.pixels.darkDiff, 255);
        paint(maps.darkUse, {1, 1, 9, 16});
        paint(maps.brightUse, {12, 1, 21, 16});
        shot.c->ghosts.deghostRegionCount = 1;
        ASSERT_EQ(shot.toPixels(maps), Status::ok);
        const auto weight = [&](HdrRole role, int x) {
            return shot.c->atReducedSize(shot.c->ghosts.deghostWeights[role]).at(x, 30);
        };
        EXPECT_GT(weight(bright > 207 ? kDarkest : kBrightest, 38), 128) << bright;
        // The brightest frame stays out of what the darkest one gives.
        for (int x = 16; x < 32; ++x) EXPECT_EQ(weight(kBrightest, x), 0) << x;
        EXPECT_GT(weight(kDarkest, 31), 17);
    }
}

}  // namespace
}  // namespace tov
