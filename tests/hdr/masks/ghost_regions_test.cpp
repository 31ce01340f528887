#include <gtest/gtest.h>

#include "hdr/masks/stages.h"

namespace tov {
namespace {

constexpr int kCols = 80, kRows = 60;

/// Cells of one region, and all white ones of the grid.
struct Region {
    int all = 0, saturated = 0, underlit = 0, white = 0, faces = 0, whiteElsewhere = 0;
};

/// Rows of cells from the upper left corner, of which the first ones have each property.
struct Grid : BlockMasks {
    explicit Grid(const Region& r) {
        matCreate(bright, kRows, kCols, kS16);
        matSetTo(bright, {{100}});
        matCreate(people.skinMask, 4 * (kRows - 2), 4 * (kCols - 2), kU8);
        matSetTo(people.skinMask, {});
        for (ImageMat* mask : {&saturated, &underlit, &moved}) EXPECT_TRUE(clearedMask(*mask, bright));
        for (int i = 0; i < r.all; ++i) {
            const int x = 1 + i % 20, y = 1 + i / 20;
            moved.row(y)[x] = 255;
            saturated.row(y)[x] = i < r.saturated ? 255 : 0;
            underlit.row(y)[x] = i < r.underlit ? 255 : 0;
            if (i < r.white) bright.row<int16_t>(y)[x] = 253;
            if (i < r.faces) people.skinMask.row(4 * (y - 1))[4 * (x - 1)] = 255;
        }
        for (int i = 0; i < r.whiteElsewhere; ++i) bright.row<int16_t>(59 - i / kCols)[i % kCols] = 251;
    }
    HdrPeople people;
};

TEST(HdrGhostRegions, AreHighlightsUpToTheirLimits) {
    const struct {
        Region region;
        bool highlight;
    } cases[] = {
        {{.all = 100, .saturated = 100, .underlit = 90, .faces = 90}, true},
        {{.all = 100, .saturated = 99, .underlit = 90}, false},
        // Small ones of which anything is lost.
        {{.all = 15, .saturated = 1}, true},
        {{.all = 16, .saturated = 1}, false},
        {{.all = 15, .saturated = 0}, false},
        {{.all = 15, .saturated = 1, .underlit = 1}, false},
        // Where the picture is white,
        {{.all = 100, .saturated = 1, .white = 3}, true},
        {{.all = 100, .saturated = 1, .white = 2}, false},
        {{.all = 100, .saturated = 0, .white = 3}, false},
        {{.all = 100, .saturated = 1, .underlit = 4, .white = 3}, true},
        {{.all = 100, .saturated = 1, .underlit = 5, .white = 3}, false},
        {{.all = 100, .saturated = 1, .white = 3, .faces = 1}, false},
        // as much of it is,
        {{.all = 100, .saturated = 1, .underlit = 11, .white = 3, .whiteElsewhere = 598}, true},
        {{.all = 100, .saturated = 1, .underlit = 11, .white = 3, .whiteElsewhere = 597}, false},
        {{.all = 100, .saturated = 1, .underlit = 12, .white = 3, .whiteElsewhere = 598}, false},
        // or much of the region,
        {{.all = 100, .saturated = 33, .underlit = 5, .white = 3}, true},
        {{.all = 100, .saturated = 32, .underlit = 5, .white = 3}, false},
        {{.all = 100, .saturated = 33, .underlit = 6, .white = 3}, false},
        // or a small one that has no more than a bit of a face.
        {{.all = 37, .white = 3, .faces = 1}, true},
        {{.all = 38, .white = 3, .faces = 1}, false},
        {{.all = 37, .white = 3, .faces = 2}, false},
        {{.all = 37, .underlit = 1, .white = 3}, false},
    };
    for (size_t i = 0; i < std::size(cases); ++i) {
        const Region& r = cases[i].region;
        Grid grid(r);
        HdrMasks masks;
        ASSERT_EQ(hdrJudgeRegions(grid.people, masks, grid), Status::ok);
        EXPECT_EQ(grid.highlights.row(1)[1], cases[i].highlight ? 255 : 0) << "case " << i;
        EXPECT_EQ(grid.ghosts.row(1)[1], cases[i].highlight ? 0 : 255) << "case " << i;
        EXPECT_EQ(masks.ghostWithHighlights, !cases[i].highlight && r.white >= 3) << "case " << i;
    }
}

}  // namespace
}  // namespace tov
