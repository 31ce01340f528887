/*
 * Checks the byte masks: joining, measuring, moving, growing, filling, outlining and copying,
 * along with the rectangle and memory helpers. A mask carries a region besides its pixels, and
 * many calls work within it or update it, so the tests look at both. OwnMask draws a mask from a
 * function of the position and measures its region; select then sets another region where a test
 * needs one. Two ways to fill are held against each other on random masks.
 */
#include "tovalin/toolkit/skin_masks.h"

#include <gtest/gtest.h>

#include <vector>

#include "pictures.h"

namespace tov::test {
namespace {

struct OwnMask : MskdMask {
    template <class At>
    OwnMask(int w, int h, At at) {
        // EXPECT and not ASSERT, because the latter returns a value-less result, which a
        // constructor doesn't allow.
        EXPECT_EQ(kfvideomskd_MaskCreate(nullptr, this, w, h), 0);
        skin::forPlacesOf(*this, [&](int x, int y) { pixel(x, y) = static_cast<uint8_t>(at(x, y)); });
        // Has to follow the drawing, as the region is measured from the pixels.
        kfvideomskd_MaskRange(this);
    }
    ~OwnMask() { kfvideomskd_MaskRelease(nullptr, this); }
    // The destructor releases the pixels, so a copy would release them a second time.
    OwnMask(const OwnMask&) = delete;
    OwnMask& operator=(const OwnMask&) = delete;

    uint8_t& pixel(int x, int y) { return data[y * pitch + x]; }
    int64_t count(int value) {
        int64_t n = 0;
        skin::forPlacesOf(*this, [&](int x, int y) { n += pixel(x, y) == value; });
        return n;
    }
    // Changes the region alone; the pixels outside it keep their values.
    void select(__tag_rect r) {
        left = r.left;
        top = r.top;
        right = r.right;
        bottom = r.bottom;
    }
};

// Right and bottom lie outside the box, and an empty rectangle gives a mask of zeros. The
// rectangle is captured by value because the function outlives this call.
auto box(__tag_rect r, int value = 255) {
    return [=](int x, int y) { return x >= r.left && x < r.right && y >= r.top && y < r.bottom ? value : 0; };
}

TEST(SkinMasks, TheyJoinInTheirRegions) {
    const __tag_rect ra{2, 3, 10, 9}, rb{6, 5, 15, 12};
    // The result may go into one of the inputs, so the second round writes over b.
    for (const bool intoB : {false, true}) {
        OwnMask a(20, 16, box(ra, 100)), b(20, 16, box(rb, 200)), other(20, 16, box({}));
        MskdMask* const out = intoB ? static_cast<MskdMask*>(&b) : &other;
        kfvideomskd_MaskUnion(&a, &b, out);
        // Pixel 7, 6 lies in both boxes and takes the larger value; 2, 3 belongs to a alone.
        EXPECT_EQ(out->data[6 * out->pitch + 7], 200);
        EXPECT_EQ(out->data[3 * out->pitch + 2], 100);
        EXPECT_EQ(out->left, 2);
        EXPECT_EQ(out->bottom, 12);
    }
    OwnMask a(20, 16, box(ra, 100)), b(20, 16, box(rb, 200)), c(20, 16, box({}));
    // Keeps the overlap, columns 6 to 9, with the smaller value of the two.
    kfvideomskd_MaskIntersect(&a, &b, &c);
    EXPECT_EQ(c.left, 6);
    EXPECT_EQ(c.right, 10);
    EXPECT_EQ(c.pixel(7, 6), 100);
    kfvideomskd_MaskSub(&b, &a, &c);
    EXPECT_EQ(c.pixel(7, 6), 100);
    EXPECT_EQ(c.pixel(12, 10), 200);
    // Writes over the mask being subtracted. Pixel 3, 4 was set in a alone and has to end as 0.
    kfvideomskd_MaskSub(&b, &a, &a);
    EXPECT_EQ(a.pixel(7, 6), 100);
    EXPECT_EQ(a.pixel(12, 10), 200);
    EXPECT_EQ(a.pixel(3, 4), 0);
}

TEST(SkinMasks, MeasuresAndMoves) {
    OwnMask m(20, 16, box({19, 15, 20, 16}));
    EXPECT_EQ(m.left, 19);
    EXPECT_EQ(m.right, 19);  // the last column ends there
    const uint8_t row[] = {0, 7, 9, 0};
    // The end is packed above the start: values of 5 or more stand in columns 1 and 2, hence 3 and
    // 1. When nothing reaches the limit, the start is the length and the end 0.
    EXPECT_EQ(kfvideomskd_MaskLineRange(row, 4, 5), 3u << 16 | 1u);
    EXPECT_EQ(kfvideomskd_MaskLineRange(row, 4, 50), 4u);
    OwnMask block(20, 16, box({4, 2, 9, 5}));
    // The x of the centre goes into the upper half and y into the lower: columns 4 to 8 give 6,
    // rows 2 to 4 give 3.
    EXPECT_EQ(kfvideomskd_MaskCenter(&block, 1), int64_t{6} << 32 | 3);
    ASSERT_EQ(kfvideomskd_MaskOffset(nullptr, &block, 2, 3), 0);
    EXPECT_EQ(block.pixel(6, 5), 255);
    EXPECT_EQ(block.count(255), 15);
    // Further than the mask is wide, so nothing is left.
    ASSERT_EQ(kfvideomskd_MaskOffset(nullptr, &block, -30, 0), 0);
    EXPECT_EQ(block.count(255), 0);
}

TEST(SkinMasks, GrowingAndShrinkingSpareTheEdges) {
    OwnMask m(10, 10, [](int, int) { return 0; }), out(10, 10, [](int, int) { return 0; });
    m.pixel(4, 4) = 255;
    ASSERT_EQ(kfvideomskd_MaskDilate(nullptr, &m, &out, 3), 0);
    EXPECT_EQ(out.count(255), 9);
    // Undoes the growth in place: of the 3 x 3 pixels the middle one remains.
    ASSERT_EQ(kfvideomskd_MaskErode(nullptr, &out, &out, 3), 0);
    EXPECT_EQ(out.count(255), 1);
    kfvideomskd_MaskSet(&m, 255);
    ASSERT_EQ(kfvideomskd_MaskErod_Cross(nullptr, &m, &m, 2), 0);
    // Two pixels go at each side even though the mask was full, which leaves 6 x 6.
    EXPECT_EQ(m.count(255), 36);
    m.pixel(5, 5) = 0;
    ASSERT_EQ(kfvideomskd_MaskClose_Cross(nullptr, &m, 1), 0);
    EXPECT_EQ(m.pixel(5, 5), 255);
}

TEST(SkinMasks, FillsReachWhatHangsTogether) {
    Random random(31);
    for (int i = 0; i < 500; ++i) {
        const int w = random(1, 30), h = random(1, 30);
        OwnMask a(w, h, [&](int, int) { return random(0, 9) < 6 ? 255 : 0; }),
            b(w, h, [&](int x, int y) { return a.pixel(x, y); });
        const int x = random(0, w - 1), y = random(0, h - 1);
        // Each third round takes a random region, which may lie partly or wholly outside the mask.
        const __tag_rect all = i % 3 ? __tag_rect{0, 0, w, h} : random.rect(20);
        a.select(all);
        b.select(all);
        // Nine words for each pixel and nine more, so that the comparison isn't cut short by a
        // full stack.
        std::vector<int64_t> stack(static_cast<size_t>(9 * w * h + 9));
        const int64_t byPixels = kfvideomskd_MaskFillBySeed(nullptr, &a, x, y, nullptr, 255, nullptr, 9);
        const int64_t byLines = kfvideomskd_MaskFillBySeed_ScanLine_Spec(&b, x, y, 255, 9, stack.data(),
                                                                         static_cast<int64_t>(stack.size()));
        ASSERT_EQ(byPixels, byLines);
        ASSERT_EQ(a.count(9), byPixels);
        // Nothing was filled, for instance because the seed isn't 255 or lies outside the region;
        // the regions aren't compared then.
        if (byPixels == 0) continue;
        EXPECT_EQ(a.left, b.left);
        EXPECT_EQ(a.bottom, b.bottom);
        for (int j = 0; j < h; ++j)
            ASSERT_TRUE(std::equal(&a.pixel(0, j), &a.pixel(0, j) + w, &b.pixel(0, j)));
        // A stack that is too small leaves pixels out, and nothing else.
        kfvideomskd_MaskFillBySeed_ScanLine_Spec(&b, x, y, 9, 8, stack.data(), 4);
    }
}

/// A pixel that already has its new value ends the fill, though it belongs.
TEST(SkinMasks, FillsEndWhereNothingChanges) {
    const auto fromOne = [](uint8_t pixel, int32_t value) -> int32_t { return pixel >= value; };
    // By the rule all five pixels belong, but the 5 in the middle already has the new value. The
    // fill changes the two on its left and never reaches the two on its right.
    constexpr int kRow[] = {1, 1, 5, 1, 1};
    OwnMask m(5, 1, [&](int x, int) { return kRow[x]; });
    m.select({0, 0, 5, 1});
    EXPECT_EQ(kfvideomskd_MaskFillBySeed(nullptr, &m, 0, 0, fromOne, 1, nullptr, 5), 2);
    EXPECT_EQ(m.count(5), 3);
    EXPECT_EQ(m.pixel(3, 0), 1);
    EXPECT_EQ(m.right, 2);
    // Old and new value are the same here, so the fill ends at its seed.
    EXPECT_EQ(kfvideomskd_MaskFillBySeed(nullptr, &m, 0, 0, nullptr, 5, nullptr, 5), 0);
}

TEST(SkinMasks, OutlinesGoAroundEverything) {
    // Three bars: the outline bridges the short one.
    OwnMask m(21, 21, [](int x, int y) {
        return (y == 2 && x >= 8 && x < 13) || (y == 4 && x == 10) || (y == 6 && x >= 3 && x < 18) ? 255 : 0;
    });
    // The outline is drawn with 128 around pixels of 255. Its left side runs from 8, 2 to 3, 6 and
    // crosses row 5 at 4.25, where pixel 5 is marked.
    kfvideomskd_MaskConvex(&m, nullptr, 255, nullptr, 128);
    for (const auto& [x, y] : {std::pair{8, 2}, {12, 2}, {5, 5}, {15, 4}, {3, 6}, {10, 6}})
        EXPECT_EQ(m.pixel(x, y), 128) << x << ", " << y;
    // The short bar lies inside the outline and keeps its value.
    EXPECT_EQ(m.pixel(10, 4), 255);
    Random random(37);
    for (int i = 0; i < 500; ++i) {
        OwnMask any(random(1, 30), random(1, 30), [&](int, int) { return random(0, 9) < 2 ? 255 : 0; });
        // Regions need not match the pixels or the size of the mask; this loop has no expectations
        // and simply has to run through.
        any.select(random.rect(30));
        kfvideomskd_MaskConvex(&any, nullptr, 255, nullptr, 7);
    }
}

TEST(SkinMasks, RectanglesMeetAndRowsAreCopied) {
    __tag_rect r{-3, 2, 50, 9};
    // Leaves 0, 2, 20, 9, which the results below start from.
    kfvideomskd_RectTrim(&r, 0, 0, 20, 16);
    const __tag_rect other{15, 5, 30, 7}, both = kfvideomskd_RectIntersect(&r, &other),
                                          either = kfvideomskd_RectUnion(&r, &other);
    EXPECT_TRUE(both.left == 15 && both.top == 5 && both.right == 20 && both.bottom == 7);
    EXPECT_TRUE(either.left == 0 && either.top == 2 && either.right == 30 && either.bottom == 9);

    // Lengths are rounded up to a multiple of four.
    EXPECT_EQ(kfvideomskd_JMemLength(5), 8);
    auto* const block = static_cast<uint8_t*>(kfvideomskd_JMemAlloc(nullptr, 12));
    ASSERT_TRUE(block);
    kfvideomskd_JMemSet(block, 7, 12);
    const uint8_t rows[] = {1, 2, 3, 4, 5, 6, 7, 8};
    // Two rows of two bytes, six apart in the target and four apart in the source; the 7s between
    // them must survive.
    kfvideomskd_JImgMemCpy(block, 6, rows, 4, 2, 2);
    EXPECT_EQ(std::vector<uint8_t>(block, block + 12),
              (std::vector<uint8_t>{1, 2, 7, 7, 7, 7, 5, 6, 7, 7, 7, 7}));
    kfvideomskd_JMemCpy(block, rows + 4, 4);
    EXPECT_EQ(block[3], 8);
    kfvideomskd_JMemFree(nullptr, block);
}

TEST(SkinMasks, CopiesFillsAndReductions) {
    const auto ramp = [](int x, int y) { return 10 * x + y; };
    OwnMask m(8, 6, ramp), copy(8, 6, box({})), narrow(7, 6, box({})), small(4, 3, box({}));
    m.select({2, 1, 5, 4});
    ASSERT_EQ(kfvideomskd_MaskCpy(&m, &copy), 0);
    // Pixels are copied from the whole mask, even outside the selected region, and the region
    // comes along.
    EXPECT_EQ(copy.pixel(7, 5), 75);
    EXPECT_EQ(copy.right, 5);
    EXPECT_EQ(kfvideomskd_MaskCpy(&m, &narrow), MSKD_OTHER_SIZE);
    ASSERT_EQ(kfvideomskd_MaskZoomOut(&m, &small), 0);
    // Halved in both directions, so 3, 2 comes from 6, 4.
    EXPECT_EQ(small.pixel(3, 2), 64);
    EXPECT_EQ(kfvideomskd_MaskZoomOut(&m, nullptr), MSKD_EMPTY);

    // In their region only; a rule may choose the pixels, another one their new value.
    EXPECT_EQ(kfvideomskd_MaskFill(
                  &m, [](uint8_t pixel, int32_t value) -> int32_t { return pixel > value; }, 30,
                  [](uint8_t pixel, int32_t fill) -> int32_t { return pixel + fill; }, 100),
              2 * 3);
    // Within the region, columns 3 and 4 exceed 30 in three rows, which makes the six. 31 becomes
    // 131, 21 fails the rule, and 51 lies outside the region.
    EXPECT_EQ(m.pixel(3, 1), 131);
    EXPECT_EQ(m.pixel(2, 1), 21);
    EXPECT_EQ(m.pixel(5, 1), 51);
    // Returns 0 although a pixel changes, unlike kfvideomskd_MaskFill, whose result is the number
    // of pixels.
    EXPECT_EQ(kfvideomskd_MaskFill_Spec(&m, 21, 9), 0);
    EXPECT_EQ(m.pixel(2, 1), 9);

    OwnMask block(20, 16, box({4, 2, 9, 5}));
    block.select({1, 1, 3, 3});
    // The box is measured as 4, 2, 9, 5, well beyond the selected region, before the corner 1, 1
    // is added.
    const __tag_rect r = kfvideomskd_MaskValidRect(&block, 0);
    EXPECT_TRUE(r.left == 5 && r.top == 3 && r.right == 10 && r.bottom == 6);  // moved by the region's corner
}

}  // namespace
}  // namespace tov::test
