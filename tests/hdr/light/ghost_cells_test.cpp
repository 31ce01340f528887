/*
 * Follows marks in maps of cells from the single region to the settled weights. Region growing is
 * compared with a labelling of the whole map. The fixture holds one map per frame, which settle()
 * rewrites in place, so a second call works on what the first one left. The remaining tests run
 * the smaller steps by themselves: closing gaps, copying marks between maps, counting the cells of
 * a region and extending it.
 */
#include "hdr/light/ghost_cells.h"

#include <gtest/gtest.h>

#include <random>

#include "hdr/masks/mask_regions.h"
#include "support/fail.h"
#include "support/hdr/cell_grid.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

TEST(GrowRegion, FindsWhatLabellingTheWholeMapFinds) {
    constexpr int kWidth = 37, kHeight = 23;
    std::mt19937 random(2);
    for (const int connectivity : {4, 8})
        for (const int mode : {0, 1, 2}) {
            std::vector<int16_t> map(kWidth * kHeight);
            std::vector<uint8_t> mask(map.size());
            const int value = 2;
            for (size_t i = 0; i < map.size(); ++i) {
                map[i] = static_cast<int16_t>((random() >> 9) % 5);
                // The mask says which cells belong together: those from value up in mode 0, those
                // up to value in mode 1, those equal to it in mode 2. With values from 0 to 4 that
                // is about three fifths, three fifths and one fifth of the map.
                mask[i] = mode == 0 ? map[i] >= value : mode == 1 ? map[i] <= value : map[i] == value;
            }
            const MaskRegions regions({mask.data(), kWidth, kHeight, kWidth}, true, connectivity);
            ASSERT_TRUE(regions);
            // Kept for all regions of a map, so a region also has to grow correctly next to labels
            // that are already set. Labels start at 1 because 0 means not labelled.
            std::vector<uint16_t> labels(map.size());
            for (int r = 0; r < regions.count(); ++r) {
                const auto pixels = regions.pixels(r);
                int32_t box[4];
                // The seed is the last pixel in the region's list, not the first, so the growth
                // has to find its way back to the others.
                EXPECT_EQ(KME_SegRegionGrowLabel(nullptr, map.data(), kWidth, kHeight, kWidth, labels.data(),
                                                 r + 1, pixels.back().x, pixels.back().y, connectivity, value,
                                                 box, box + 1, box + 2, box + 3, mode),
                          static_cast<int>(pixels.size()));
                // Starts inside out, so the first pixel sets all four sides.
                __tag_rect b{kWidth, kHeight, 0, 0};
                for (const __tag_point& p : pixels) {
                    ASSERT_EQ(labels[static_cast<size_t>(p.y * kWidth + p.x)], r + 1);
                    b = {std::min(b.left, p.x), std::min(b.top, p.y), std::max(b.right, p.x),
                         std::max(b.bottom, p.y)};
                }
                // The function returns left, right, top, bottom, while __tag_rect has top in
                // second place.
                EXPECT_EQ((std::array{box[0], box[1], box[2], box[3]}),
                          (std::array{b.left, b.right, b.top, b.bottom}));
            }
        }
    int32_t b[4];
    int16_t one = 0;
    uint16_t label = 0;
    // A connectivity other than 4 or 8 finds nothing and leaves the label as it was.
    EXPECT_EQ(KME_SegRegionGrowLabel(nullptr, &one, 1, 1, 1, &label, 2, 0, 0, 6, 0, b, b, b, b, 0), 0);
    EXPECT_EQ(label, 0);
    const int16_t pair[2] = {};
    uint16_t labels[2] = {};
    // Neither can mark a cell as visited in a 16-bit map: 0 means unlabelled, and 65536 would be
    // cut to 0.
    for (const int none : {0, 65536})
        EXPECT_EQ(KME_SegRegionGrowLabel(nullptr, pair, 2, 1, 2, labels, none, 0, 0, 4, 0, b, b, b, b, 0), 0);
}

// Three maps of 62 by 42 cells, which is a grid of 60 by 40 with a margin of one cell. blockGrid
// has no margin. Its level of 120 lies between the shadow and the highlight ramp, so marks and not
// brightness decide.
class GhostCells : public ::testing::Test {
  protected:
    static constexpr int kWidth = 62, kHeight = 42;

    GhostCells() {
        c_->align.tone = {240, 224, 16, 50, 82, 8};
        std::fill_n(c_->blocks.blockGrid(0), (kWidth - 2) * (kHeight - 2), uint16_t{120});
    }
    void mark(std::vector<int16_t>& map, int left, int top, int side, int value) {
        for (int y = top; y < top + side; ++y)
            std::fill_n(map.begin() + y * kWidth + left, side, static_cast<int16_t>(value));
    }
    // Works in place: the maps and the fallback code of the context are the result. The order is
    // darkest, reference, brightest.
    int32_t settle() {
        return KME_GhostLowExposure_Old(nullptr, c_.get(), dark_.data(), own_.data(), bright_.data(),
                                        scratch_.data(), kWidth, kHeight, kWidth);
    }
    size_t at(int x, int y) const { return static_cast<size_t>(y * kWidth + x); }

    test::Context c_ = test::cellContext(kWidth - 2, kHeight - 2);
    // own_ has to be declared first, as the other two are copied from it.
    std::vector<int16_t> own_ = std::vector<int16_t>(kWidth * kHeight, 50), dark_ = own_, bright_ = own_;
    std::vector<uint16_t> scratch_ = std::vector<uint16_t>(kWidth * kHeight);
};

TEST_F(GhostCells, TheReferenceTakesWhereTheDarkFrameIsMarked) {
    mark(dark_, 20, 15, 3, kGhost);
    mark(dark_, 40, 15, 3, kMismatch);
    ASSERT_EQ(settle(), TOV_OK);
    // These are the centres of the two squares. kGhost and kMismatch end up the same: the
    // reference has the full 256 and the darkest frame is ruled out.
    for (const int x : {21, 41}) {
        EXPECT_EQ(dark_[at(x, 16)], kMismatch);
        EXPECT_EQ(own_[at(x, 16)], 256);
    }
    // The square begins at column 20, so the mark has grown by at least two cells. Column 30 is 8
    // cells from one square and 10 from the other and keeps its 50.
    EXPECT_EQ(dark_[at(18, 16)], kMismatch) << "marks grow";
    EXPECT_EQ(dark_[at(30, 16)], 50);
    EXPECT_EQ(own_[at(30, 16)], 50);
    EXPECT_EQ(c_->outcome.fallbackCode, 0);
}

TEST_F(GhostCells, BetweenTheLegsOfWhoMovesThereIsAGhostToo) {
    // Draws an arch: a bar in rows 10 to 14 across columns 10 to 38, with legs down to row 20 that
    // leave columns 21 to 27 open. Cell (24, 18) lies between the legs and is filled, (24, 24)
    // lies below them and isn't.
    for (const int x : {10, 28}) mark(dark_, x, 10, 11, kGhost);
    for (const int x : {20, 25}) mark(dark_, x, 10, 5, kGhost);
    ASSERT_EQ(settle(), TOV_OK);
    EXPECT_EQ(dark_[at(24, 18)], kMismatch);
    EXPECT_EQ(dark_[at(24, 24)], 50) << "below them";
}

TEST_F(GhostCells, ABrightFrameThatShowsAThingBestTakesIt) {
    mark(bright_, 20, 15, 9, kGhost);
    ASSERT_EQ(settle(), TOV_OK);
    EXPECT_EQ(bright_[at(23, 17)], kGhost);

    // Only the brightest map is put back. The other two go into the second call as the first one
    // left them.
    std::fill(bright_.begin(), bright_.end(), int16_t{50});
    mark(bright_, 20, 15, 9, kTakeover);
    ASSERT_EQ(settle(), TOV_OK);
    EXPECT_EQ(bright_[at(23, 17)], 256);
    EXPECT_EQ(dark_[at(23, 17)], kMismatch);
    EXPECT_EQ(own_[at(23, 17)], kMismatch);
}

TEST_F(GhostCells, GivesUpWhenEverythingMoves) {
    mark(dark_, 0, 0, kHeight, kGhost);
    for (int y = 0; y < kHeight; ++y) std::fill_n(dark_.begin() + y * kWidth, kWidth, int16_t{kGhost});
    // settle() overwrites the map, so the marks are kept for a second run that differs in the
    // highlight point: 14 leaves the fallback code at 0, 15 sets it to 5.
    auto before = dark_;
    c_->align.scene.highlightPoint = 14;
    ASSERT_EQ(settle(), TOV_OK);
    EXPECT_EQ(c_->outcome.fallbackCode, 0);
    dark_ = before;
    c_->align.scene.highlightPoint = 15;
    ASSERT_EQ(settle(), TOV_OK);
    EXPECT_EQ(c_->outcome.fallbackCode, 5);
}

TEST_F(GhostCells, GiveTheDarkestFrameWhatItTakesOverUnlessItIsBlack) {
    std::fill(dark_.begin(), dark_.end(), int16_t{kTakeover});
    c_->align.scene.highlightPoint = 15;  // so much of the frame isn't judged any more
    c_->corrections.lumaDeltaGrid = Buf<int16_t>::zeroed(kWidth * kHeight);
    // Puts the limit between the two halves: where the grid has 31 the darkest frame gets 0 and
    // the reference 256, and where it has 32 the darkest frame takes the cell. Columns 10 and 30
    // are both well away from the change at 20.
    for (int i = 0; i < kWidth * kHeight; ++i) c_->corrections.lumaDeltaGrid[i] = i % kWidth < 20 ? 31 : 32;
    ASSERT_EQ(settle(), TOV_OK);
    EXPECT_EQ(dark_[at(10, 16)], 0);
    EXPECT_EQ(own_[at(10, 16)], 256);
    EXPECT_EQ(dark_[at(30, 16)], 256);
    EXPECT_EQ(own_[at(30, 16)], kMismatch);
}

TEST_F(GhostCells, SayWhenMemoryRunsOut) {
    EXPECT_EQ(test::failEachAllocation([&] { return settle(); }), 1);
    EXPECT_EQ(KME_GhostLowExposure_Old(nullptr, c_.get(), nullptr, own_.data(), nullptr, scratch_.data(),
                                       kWidth, kHeight, kWidth),
              TOV_INVALID);
}

TEST(GhostMarks, CloseShortGapsUnderAMarkedRow) {
    // The gap of three cells between columns 9 and 13 lies under a fully marked row. At width 48
    // it is closed, at width 47 the map keeps its values.
    for (const int width : {48, 47}) {
        std::vector<int16_t> map(static_cast<size_t>(3 * width), 60);
        std::fill_n(map.begin(), width, int16_t{kGhost});
        for (int x : {9, 13}) map[static_cast<size_t>(width + x)] = kGhost;
        auto bright = map;
        // In the brightest map the gap holds 256, a cell that frame has to itself, and it is
        // closed with kTakeover instead of kGhost.
        for (int x : {10, 11, 12}) bright[static_cast<size_t>(width + x)] = 256;
        EXPECT_EQ(KME_CheckLowDiff(map.data(), width, 3, width, 0, 0), map.data());
        KME_CheckOverDiff(bright.data(), width, 3, width, 0);
        EXPECT_EQ(map[static_cast<size_t>(width + 11)], width == 48 ? kGhost : 60);
        EXPECT_EQ(bright[static_cast<size_t>(width + 11)], width == 48 ? kTakeover : 256);
    }
}

TEST(GhostMarks, StayWhereTheyAreSettled) {
    const int16_t src[] = {9, kTakeover, 9, 9, kTakeover, 9};
    const std::array<int16_t, 6> start = {50, 50, kMismatch, kGhost, kClipped, kTakeover};
    uint16_t ref[6]{};
    uint32_t keptOut = 2;
    // Starts from the same row each time; a negative mode selects the other function. ref and
    // keptOut aren't reset in between, so their checks cover modes 0 and 1 together.
    const auto copy = [&](int mode) {
        std::array<int16_t, 6> dst = start;
        auto* const to = reinterpret_cast<uint16_t*>(dst.data());
        if (mode < 0) {
            KME_CopyLowGhostBlock(to, reinterpret_cast<const uint16_t*>(src), 6, 1, 6);
        } else {
            KME_CopyGhostBlock(to, src, ref, 6, 1, 6, mode, &keptOut);
        }
        return dst;
    };
    using Row = std::array<int16_t, 6>;
    // The three results differ in which marks give way. The first keeps all four and replaces just
    // the plain weights, mode 0 also replaces kGhost, and mode 1 replaces kTakeover as well.
    EXPECT_EQ(copy(-1), (Row{9, kTakeover, kMismatch, kGhost, kClipped, kTakeover}));
    EXPECT_EQ(copy(0), (Row{9, kTakeover, kMismatch, 9, kClipped, kTakeover}));
    EXPECT_EQ(copy(1), (Row{9, kTakeover, kMismatch, 9, kClipped, 9}));
    // Cell 1 accepted a kTakeover, which gives it 256 in ref. Cell 4 was offered one too, but its
    // kClipped stays and ref remains 0.
    EXPECT_EQ(ref[1], 256);
    EXPECT_EQ(ref[0] + ref[4], 0);
    EXPECT_EQ(keptOut, 3u);
}

TEST(RegionMarks, CountAndExtend) {
    const test::Context c = test::cellContext(10, 30);
    c->align.tone = {240, 224, 16, 50, 82, 8};
    const int w = 12, h = 32;
    std::vector<uint16_t> map(w * h, 100), labels(w * h);
    for (int y = 10; y < 16; ++y)
        for (int x = 4; x < 7; ++x) {
            // As a signed number this is -2. The region covers columns 4 to 6 and rows 10 to 15,
            // 18 cells in all.
            map[static_cast<size_t>(y * w + x)] = 0xFFFE;
            labels[static_cast<size_t>(y * w + x)] = 5;
        }
    std::fill_n(c->blocks.blockGrid(0), 300, uint16_t{230});
    // The map has a margin of one cell and the grid has none, so grid cell (4, 11) belongs to map
    // cell (5, 12). It is the one dark cell among levels of 230, which is why 17 of 18 are counted
    // as light.
    c->blocks.blockGrid(0)[11 * 10 + 4] = 3;  // cell (5, 12)
    uint32_t enclosed, ones, ghosts, outside;
    const auto* const marks = reinterpret_cast<const int16_t*>(map.data());
    EXPECT_EQ(KME_SetRegionGhostLight(nullptr, c.get(), marks, w, h, w, 4, 6, 10, 15, &enclosed), 17);
    EXPECT_EQ(enclosed, 1u);
    // This cell touches the top of the region from outside. Once it is 0 the region no longer
    // counts as enclosed, while the number of light cells stays the same.
    map[9 * w + 4] = 0;
    EXPECT_EQ(KME_SetRegionGhostLight(nullptr, c.get(), marks, w, h, w, 4, 6, 10, 15, &enclosed), 17);
    EXPECT_EQ(enclosed, 0u);
    const auto count = [&](int mode) {
        return KME_GetRegionGhostShadow(nullptr, c.get(), map.data(), w, h, w, labels.data(), 5, 4, 6, 10, 15,
                                        &ones, &ghosts, &outside, mode);
    };
    EXPECT_EQ(count(0), 1);
    EXPECT_EQ(ghosts, 18u);
    map[12 * w + 5] = 1;
    EXPECT_EQ(count(1), 1);
    EXPECT_EQ(ghosts, 0u);

    KME_SetRegionGhostLabel(nullptr, map.data(), w, h, w, labels.data(), 5, -3, 4, 6, 10, 15, 1);
    // The region is 6 rows high and is extended by as much in both directions: 10 - 6 = 4 up to 15
    // + 6 = 21. Its label is carried along, as row 21 shows.
    for (int y = 0; y < h; ++y)
        EXPECT_EQ(map[static_cast<size_t>(y * w + 5)], y >= 4 && y <= 21 ? 0xFFFD : 100) << y;
    EXPECT_EQ(labels[21 * w + 5], 5);
    // This one stays within the box it is given. Row 12 changes to -1, but row 20, which has the
    // same label by now, keeps its -3.
    KME_SetRegionGhostLabel_Old(nullptr, reinterpret_cast<int16_t*>(map.data()), 0, 0, w, labels.data(), 5,
                                -1, 4, 6, 10, 15);
    EXPECT_EQ(map[12 * w + 5], 0xFFFF);
    EXPECT_EQ(map[20 * w + 5], 0xFFFD);
}

}  // namespace
}  // namespace tov
