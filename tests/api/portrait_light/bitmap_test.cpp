/*
 * Checks how images are laid out in memory, allocated, filled, copied and cropped, for each pixel
 * format in a table and for one format of four planes. The usual order is to ask for the size,
 * attach memory of at least that size, which sets the planes, and then work on the image or on
 * cropped views that point into the same memory. Failures are checked for their status and, in
 * several cases, for what they leave untouched.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "api/portrait_light/bitmap.h"
#include "support/fail.h"
#include "support/gapless_image.h"
#include "support/temp_folder.h"
#include "tovalin/toolkit/bitmap.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;
using test::Bitmap;

TEST(Bitmap, LaysOutEveryFormat) {
    // Pitches are rounded up to four bytes: 5 pixels of BGR take 15 bytes, so 16, and five rows
    // make 80. YUYV rounds to whole pairs first, so 6 pixels take 12 bytes. Chroma rounds up as
    // well: NV12 has 5 rows of 8 and 3 more rows of 8, which is 64, and I420 reaches the same sum
    // with two planes of 3 rows of 4.
    const struct {
        uint32_t format;
        int size, pitches[4], bytesOfPixel;
    } cases[] = {{TOV_BGR888, 80, {16}, 3},    {TOV_RGB888, 80, {16}, 3},    {TOV_BGRA8888, 100, {20}, 4},
                 {TOV_ARGB8888, 100, {20}, 4}, {TOV_RGBA8888, 100, {20}, 4}, {TOV_YUYV, 60, {12}, 2},
                 {TOV_GRAY8, 40, {8}, 1},      {TOV_NV12, 64, {8, 8}, 1},    {TOV_NV21, 64, {8, 8}, 1},
                 {TOV_I420, 64, {8, 4, 4}, 1}};
    for (const auto& c : cases) {
        Image image{c.format, 5, 5, {}, {}};
        int32_t size = 0;
        ASSERT_EQ(bitmapGetMemSize(&image, &size), TOV_OK) << std::hex << c.format;
        EXPECT_EQ(size, c.size) << std::hex << c.format;
        EXPECT_TRUE(std::equal(c.pitches, c.pitches + 4, image.pitches)) << std::hex << c.format;
        EXPECT_EQ(getPixelFormatByteCnt(c.format), c.bytesOfPixel);

        std::vector<uint8_t> memory(static_cast<size_t>(size)), copied = memory;
        // One byte too few is refused before any plane is set.
        EXPECT_EQ(bitmapSetMem(&image, memory.data(), size - 1), TOV_INVALID);
        EXPECT_EQ(image.planes[0], nullptr);
        ASSERT_EQ(bitmapSetMem(&image, memory.data(), size), TOV_OK);
        EXPECT_EQ(bitmapSetValue(&image, 7), TOV_OK);
        // Each of the 25 pixels has at least one byte of its own; the gaps after the rows are why
        // the count has no exact value here.
        EXPECT_GE(std::count(memory.begin(), memory.end(), 7), 25);

        // Both parts of the image make the whole.
        Image copy = image;
        ASSERT_EQ(bitmapSetMem(&copy, copied.data(), size), TOV_OK);
        // The cut at x = 2 falls between two chroma pairs, so no pair is shared by the halves. The
        // comparison below takes in the gaps after the rows too.
        for (const __tag_rect& part : {__tag_rect{0, 0, 2, 5}, {2, 0, 5, 5}}) {
            Image from, to;
            ASSERT_EQ(bitmapCropRect(&from, &image, &part), TOV_OK);
            ASSERT_EQ(bitmapCropRect(&to, &copy, &part), TOV_OK);
            ASSERT_EQ(bitmapCopy(&to, &from), TOV_OK);
        }
        EXPECT_EQ(copied, memory) << std::hex << c.format;
    }
    Image image{0x999, 5, 5, {}, {}};
    int32_t size = 9;
    // The size is set to 0 on failure, so a caller who ignores the status doesn't go on with the
    // old 9.
    EXPECT_EQ(bitmapGetMemSize(&image, &size), TOV_UNSUPPORTED);
    EXPECT_EQ(size, 0);
    EXPECT_EQ(bitmapAlloc(nullptr, &image), TOV_UNSUPPORTED);
    // 50000 * 50000 * 4 is 10,000,000,000 bytes, too many for an int32_t, and with INT32_MAX a
    // single row is already too long.
    for (const int side : {50000, INT32_MAX}) {
        image = {TOV_BGRA8888, side, side, {}, {}};
        EXPECT_EQ(bitmapAlloc(nullptr, &image), TOV_INVALID);
    }
    image = {TOV_GRAY8, 5, 5, {}, {}};
    {
        const test::FailAllocation fail(1);
        EXPECT_EQ(bitmapAlloc(nullptr, &image), TOV_NO_MEMORY);
    }
    // Freeing has to cope with an image whose allocation has just failed, and with no image at
    // all.
    bitmapFree(nullptr, &image);
    bitmapFree(nullptr, nullptr);
}

TEST(Bitmap, FourPlanesAreAllocatedCopiedAndCropped) {
    Bitmap image(TOV_PLANAR8888, 5, 5), copy(TOV_PLANAR8888, 5, 5);
    EXPECT_EQ(image->pitches[3], 8);
    // The planes lie in one block, each 5 rows of 8 bytes, so the fourth begins 120 bytes in.
    EXPECT_EQ(image->planes[3], image->planes[0] + 3 * 40);
    image.at(3, 4, 4) = 9;
    ASSERT_EQ(bitmapCopy(&copy, &image), TOV_OK);
    EXPECT_EQ(copy.at(3, 4, 4), 9);
    Image view;
    const __tag_rect corner{4, 4, 5, 5};
    ASSERT_EQ(bitmapCropRect(&view, &image, &corner), TOV_OK);
    EXPECT_EQ(*view.planes[3], 9);

    // 160 bytes would be enough for four planes of 40, so it is the format that gets refused and
    // not the size. The fill is refused too and leaves the pixels as they were.
    int32_t size = 9;
    std::vector<uint8_t> memory(160);
    EXPECT_EQ(bitmapGetMemSize(&view, &size), TOV_UNSUPPORTED);
    EXPECT_EQ(size, 0);
    EXPECT_EQ(bitmapSetMem(&view, memory.data(), 160), TOV_UNSUPPORTED);
    EXPECT_EQ(bitmapSetValue(&image, 7), TOV_UNSUPPORTED);
    EXPECT_EQ(image.at(0, 0, 0), 0);
}

TEST(Bitmap, CopiesWhatBothImagesHave) {
    // The common part is 8 x 6: luma rows 0 to 5 and chroma rows 0 to 2 are copied, and whatever
    // lies below keeps its 2.
    Bitmap small(TOV_NV21, 10, 6), large(TOV_NV21, 8, 20);
    bitmapSetValue(&small, 1);
    bitmapSetValue(&large, 2);
    ASSERT_EQ(bitmapCopy(&large, &small), TOV_OK);
    EXPECT_EQ(large.at(0, 7, 5), 1);
    EXPECT_EQ(large.at(0, 0, 6), 2);
    EXPECT_EQ(large.at(1, 7, 2), 1);
    EXPECT_EQ(large.at(1, 0, 3), 2);
    Bitmap other(TOV_NV12, 8, 6);
    EXPECT_EQ(bitmapCopy(&other, &small), TOV_INVALID);
}

TEST(Bitmap, CropsBeginAtWholeChromaPairs) {
    Bitmap image(TOV_NV21, 20, 20);
    Image view;
    // The right and bottom ends are exclusive, so the size is 8 x 4. Luma begins exactly at (3,
    // 5), but chroma begins at the pair that holds this pixel: byte 3 / 2 * 2 = 2 of row 5 / 2 =
    // 2. The other rectangle ends one column past the width of 20.
    const __tag_rect rect{3, 5, 11, 9}, outside{3, 5, 21, 9};
    ASSERT_EQ(bitmapCropRect(&view, &image, &rect), TOV_OK);
    EXPECT_EQ(view.width, 8);
    EXPECT_EQ(view.height, 4);
    EXPECT_EQ(view.planes[0], &image.at(0, 3, 5));
    EXPECT_EQ(view.planes[1], &image.at(1, 2, 2));
    EXPECT_EQ(bitmapCropRect(&view, &image, &outside), TOV_INVALID);
    // An empty image gives an empty view, although the rectangle would lie outside it.
    const Image empty{};
    EXPECT_EQ(bitmapCropRect(&view, &empty, &rect), TOV_OK);
    EXPECT_EQ(view.width, 0);
    // A missing plane has to stay null in the view; an offset added to it would look like a real
    // pointer.
    Image lumaAlone = *&image;
    lumaAlone.planes[1] = nullptr;
    EXPECT_EQ(bitmapCropRect(&view, &lumaAlone, &rect), TOV_OK);
    EXPECT_EQ(view.planes[1], nullptr);
}

TEST(Bitmap, TakesPitchZeroForRowsWithoutGaps) {
    const test::TempFolder folder;
    const __tag_rect part{2, 2, 6, 4};
    const struct {
        const char* name;
        int32_t (*run)(const Image* in, Image* out, const char* file, const __tag_rect& part);
    } cases[] = {
        {"fill", [](auto*, auto* out, auto*, auto&) { return bitmapSetValue(out, 7); }},
        {"copy", [](auto* in, auto* out, auto*, auto&) { return bitmapCopy(out, in); }},
        {"crop",
         [](auto* in, auto* out, auto*, auto& rect) {
             Image view;
             return bitmapCropRect(&view, in, &rect) | bitmapCopy(out, &view);
         }},
        {"resize",
         [](auto* in, auto* out, auto*, auto&) { return bitmapResize_MT(nullptr, nullptr, in, out); }},
        {"file", [](auto* in, auto* out, auto* file,
                    auto&) { return bitmapSave2File(in, file) | bitmapSetValue(out, 7); }},
    };
    for (const auto& c : cases) {
        std::string files[2];
        // Counts the calls of the lambda below. There is room for the files of two runs, so
        // takesPitchZero must not call it more often. Just the last case writes a file, and there
        // the two have to match byte for byte.
        int run = 0;
        EXPECT_TRUE(test::takesPitchZero(TOV_BGR888, 8, 6, TOV_BGR888, 9, 7,
                                         [&](const Image* in, Image* out) {
                                             const std::string path = folder / "image.bmp";
                                             const int32_t status = c.run(in, out, path.c_str(), part);
                                             files[run++] = folder.read("image.bmp");
                                             return status;
                                         }))
            << c.name;
        EXPECT_EQ(files[0], files[1]);
    }
}

}  // namespace
}  // namespace tov
