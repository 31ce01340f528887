/*
 * Checks the table of pixel layouts against the functions that turn a format and a size into
 * planes. To get memory, layOut first sets the pitches and returns a byte count, then placePlanes
 * points the image into a block of that size, and planesOf yields the bounded views that the
 * checks use. Other tests hand planesOf images built by hand, good and bad, or look up where red
 * lies in a mosaic.
 */
#include "imgproc/image/layout.h"

#include <gtest/gtest.h>

#include <set>
#include <vector>

namespace tov {
namespace {

TEST(Layout, ASampleOfItsOwnForEveryPixelOrGroup) {
    constexpr int side = 8;
    for (const Layout& layout : kLayouts) {
        SCOPED_TRACE(testing::Message() << std::hex << layout.format);
        EXPECT_EQ(layoutOf(layout.format), &layout) << "in the table twice";
        Image image{layout.format, side, side, {}, {}};
        std::vector<uint8_t> block(static_cast<size_t>(layOut(image, 1)));
        ASSERT_FALSE(block.empty());
        placePlanes(image, block.data());
        Plane<uint8_t> planes[4];
        ASSERT_EQ(planesOf(image, planes), Status::ok);

        // Together the samples cover the whole image, and none lies on another or outside.
        std::set<const uint8_t*> seen;
        // Counts every visit, while seen keeps distinct addresses. Equal numbers mean that no two
        // samples share a byte, and a match with the block size means that no byte is left over.
        size_t samples = 0;
        for (const Samples* s :
             {&layout.y, &layout.u, &layout.v, &layout.r, &layout.g, &layout.b, &layout.a}) {
            if (!*s) continue;
            const Plane<uint8_t>& plane = planes[s->plane];
            // In a layout with luma alone a sample may take several bytes, so all bytes of its
            // step count. With chroma present the step may jump over other components, whose bytes
            // are counted under their own samples.
            const int bytes = s == &layout.y && !layout.u ? s->step : 1;
            for (int y = 0; y < side; y += 1 << s->shiftY) {
                for (int x = 0; x < side; x += 1 << s->shiftX) {
                    for (int i = 0; i < bytes; ++i, ++samples) {
                        ASSERT_LT(s->column(x) + i, plane.width);
                        ASSERT_LT(s->row(y), plane.height);
                        seen.insert(plane.row(s->row(y)) + s->column(x) + i);
                    }
                }
            }
        }
        EXPECT_EQ(seen.size(), samples);
        EXPECT_EQ(samples, layout.format == TOV_PLANAR8888 ? block.size() / 4 : block.size());
    }
}

TEST(Layout, RoundsHalfSidesDownAndTakesPitchZeroForRowsWithoutGaps) {
    uint8_t pixels[64];
    const struct {
        uint32_t format;
        int pitch;  // of chroma
        int width, height, found;
    } cases[] = {{TOV_NV21, 0, 4, 1, 4}, {TOV_NV21, 9, 4, 1, 9},  {TOV_LPI422H, 0, 4, 3, 4},
                 {TOV_I420, 0, 2, 1, 2}, {TOV_I422V, 0, 5, 1, 5}, {TOV_I422H, 7, 2, 3, 7}};
    for (const auto& c : cases) {
        Plane<uint8_t> planes[4];
        // Half of 5 x 3 is 2 x 1, so NV21 gets two pairs in 4 bytes and one chroma row, while
        // I422V keeps all 5 columns and halves only the rows.
        const Image image{c.format, 5, 3, {pixels, pixels, pixels}, {0, c.pitch, c.pitch}};
        ASSERT_EQ(planesOf(image, planes), Status::ok);
        EXPECT_EQ(planes[0].pitch, 5);
        EXPECT_EQ(planes[1].width, c.width) << std::hex << c.format;
        EXPECT_EQ(planes[1].height, c.height) << std::hex << c.format;
        EXPECT_EQ(planes[1].pitch, c.found) << std::hex << c.format;
    }
}

TEST(Layout, RefusesWhatCannotBeRead) {
    uint8_t pixels[64];
    const Image good{TOV_NV21, 4, 4, {pixels, pixels}, {4, 4}};
    Plane<uint8_t> planes[4];
    ASSERT_EQ(planesOf(good, planes), Status::ok);
    const auto refused = [&](auto change) {
        // A fresh copy for each case leaves exactly one field wrong. The views of the good image
        // are still in planes when the first case runs, so planesOf has to empty them on failure.
        Image bad = good;
        change(bad);
        const Status status = planesOf(bad, planes);
        EXPECT_FALSE(planes[0] || planes[1]);
        return status;
    };
    EXPECT_EQ(refused([](Image& i) { i.format = 0x999; }), Status::unsupported);
    EXPECT_EQ(refused([](Image& i) { i.width = 0; }), Status::invalid);
    EXPECT_EQ(refused([](Image& i) { i.height = -4; }), Status::invalid);
    EXPECT_EQ(refused([](Image& i) { i.planes[1] = nullptr; }), Status::invalid);
    EXPECT_EQ(refused([](Image& i) { i.pitches[0] = 3; }), Status::invalid);
    EXPECT_EQ(refused([](Image& i) { i.pitches[1] = -4; }), Status::invalid);
    // About 4.6e18 pixels: the size must come back as 0 instead of wrapping round, and the pitch
    // must stay unset.
    Image huge{TOV_PLANAR8888, INT32_MAX, INT32_MAX, {}, {}};
    EXPECT_EQ(layOut(huge, 4), 0);
    EXPECT_EQ(huge.pitches[0], 0);
}

TEST(Layout, FindsTheRedOfEveryMosaic) {
    // The place of red within the repeating 2 x 2 cell. GBRG, for example, has the rows G B and R
    // G, so red is at column 0 of row 1.
    const struct {
        uint32_t format;
        int x, y;
    } cases[] = {{TOV_BAYER_RGGB, 0, 0}, {TOV_BAYER_GRBG, 1, 0}, {TOV_BAYER_GBRG, 0, 1},
                 {TOV_BAYER_BGGR, 1, 1}, {TOV_RAW10_RGGB, 0, 0}, {TOV_RAW10_GRBG, 1, 0},
                 {TOV_RAW10_GBRG, 0, 1}, {TOV_RAW10_BGGR, 1, 1}};
    for (const auto& c : cases) {
        EXPECT_EQ(bayerRed(c.format).x, c.x) << std::hex << c.format;
        EXPECT_EQ(bayerRed(c.format).y, c.y) << std::hex << c.format;
    }
}

}  // namespace
}  // namespace tov
