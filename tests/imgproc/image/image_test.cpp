/*
 * Checks how images are allocated, copied, saved and read back. A small owner class allocates each
 * image and frees it, while the tests copy its plain description to make views with another width
 * or without pitches. Most checks are about bytes that are not pixels: padding must survive a
 * copy, columns beside a view must stay, and saving must not read behind the last pixel. Files are
 * written to the test's temporary directory and removed again.
 */
#include "imgproc/image/image.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "tovalin/memory.h"

namespace {

using Utils = PxfrOffscreenUtils;

// Owns one allocated image for the length of a test. Copying is forbidden because two objects
// would free the same memory. A copy of the plain description i is a view that must not outlive
// its owner.
class Image {
  public:
    Image(uint32_t format, int width, int height, int alignment = 0) {
        i = {format, width, height, {}, {}};
        // The returned size is kept because 0 is how a refused request shows.
        size = Utils::AllocPxfrOffScreen(&i, alignment);
    }
    // All planes lie in one block that starts with the first, so freeing that one releases them
    // all.
    ~Image() { PlatMemFree(nullptr, i.planes[0]); }
    Image(const Image&) = delete;
    Image& operator=(const Image&) = delete;

    __tag_PXFR_OFFSCREEN i;
    int32_t size;
};

TEST(Image, IsLaidOutByFormat) {
    const struct {
        uint32_t format;
        // The size is that of all planes together. For I420 with 641 x 481 it is 641 * 481 + 2 *
        // 320 * 240 = 461921, with chroma sides rounded down. With alignment 64 a row of 100 bytes
        // takes 128.
        int width, height, alignment, size, pitch0, pitch1;
    } cases[] = {
        {TOV_NV21, 641, 480, 0, 461520, 641, 641},
        {TOV_I420, 641, 481, 0, 461921, 641, 320},
        {TOV_I422H, 6, 4, 0, 48, 6, 3},
        {TOV_GRAY8, 100, 2, 64, 256, 128, 0},
        {TOV_YUYV, 5, 2, 0, 20, 10, 0},
        {TOV_BGR888, 5, 2, 0, 30, 15, 0},
        {TOV_RGB888, 5, 2, 0, 30, 15, 0},
        {TOV_NV21, 100, 2, -1, 0, 0, 0},
        {0xD01, 100, 2, 0, 0, 0, 0},
        {TOV_RGBA8888, 100000, 100000, 0, 0, 0, 0},
    };
    for (const auto& c : cases) {
        const Image image(c.format, c.width, c.height, c.alignment);
        EXPECT_EQ(image.size, c.size) << std::hex << c.format;
        EXPECT_EQ(image.i.pitches[0], c.pitch0) << std::hex << c.format;
        EXPECT_EQ(image.i.pitches[1], c.pitch1) << std::hex << c.format;
        // A negative alignment, an unknown format and a size too large for the 32-bit result all
        // give size 0 and no memory.
        EXPECT_EQ(image.i.planes[0] != nullptr, c.size > 0);
    }
}

TEST(Image, HasRoomForTheLastChromaRowOfOddHeights) {
    const Image image(TOV_I420, 7, 5);
    // The converters write three chroma rows here; none may land in another plane.
    for (int p = 1; p < 3; ++p)
        std::memset(image.i.planes[p], p, static_cast<size_t>(3 * image.i.pitches[p]));
    // The second plane is filled after the first, so the last byte of the first would read 2 if
    // their rows overlapped.
    EXPECT_EQ(image.i.planes[1][3 * image.i.pitches[1] - 1], 1);
    EXPECT_EQ(image.i.planes[2][0], 2);
}

TEST(Image, CopyRespectsEachSidesPitches) {
    const Image a(TOV_NV21, 10, 6), b(TOV_NV21, 10, 6, 64), c(TOV_NV21, 10, 6), other(TOV_NV21, 10, 8);
    // The marker fills the padding too, so that a copy which writes there can be noticed below.
    std::memset(b.i.planes[0], 0xEE, static_cast<size_t>(b.size));
    for (int i = 0; i < a.size; ++i) a.i.planes[0][i] = static_cast<uint8_t>(i * 7 + 1);
    __tag_PXFR_OFFSCREEN wide = b.i, narrow = c.i;
    for (const bool whole : {false, true}) {
        // The way leads from tight rows to padded ones and back, so each side must use its own
        // pitch. Both values of the flag have to give the same pixels.
        ASSERT_EQ(Utils::CopyPxfrOffScreenToDest(&a.i, &wide, whole), tov::Status::ok);
        ASSERT_EQ(Utils::CopyPxfrOffScreenToDest(&wide, &narrow, whole), tov::Status::ok);
        EXPECT_EQ(std::memcmp(a.i.planes[0], narrow.planes[0], static_cast<size_t>(a.size)), 0);
        // Byte 10 is the first behind a row of 10 pixels and must still hold the marker.
        EXPECT_EQ(wide.planes[0][10], 0xEE);  // padding
    }
    // The heights differ, 6 against 8, and the copy is refused.
    narrow = other.i;
    EXPECT_EQ(Utils::CopyPxfrOffScreenToDest(&a.i, &narrow, true), tov::Status::invalid);
}

TEST(Image, CopiesNothingBesideAViewOfOddWidth) {
    const Image from(TOV_NV21, 10, 6), to(TOV_NV21, 10, 6);
    std::memset(from.i.planes[0], 1, static_cast<size_t>(from.size));
    std::memset(to.i.planes[0], 2, static_cast<size_t>(to.size));
    __tag_PXFR_OFFSCREEN source = from.i, view = to.i;
    // Only the views get narrower; their pitch stays 10, so the columns from 5 on belong to the
    // picture around them.
    source.width = view.width = 5;
    ASSERT_EQ(Utils::CopyPxfrOffScreenToDest(&source, &view, false), tov::Status::ok);
    EXPECT_EQ(view.planes[0][4], 1);
    EXPECT_EQ(view.planes[0][5], 2);
    // Column 4 shares its chroma with column 5, in bytes 4 and 5 of the row. An odd width of 5
    // therefore copies 6 chroma bytes, and byte 6 must stay.
    EXPECT_EQ(view.planes[1][5], 1) << "the last column's chroma";
    EXPECT_EQ(view.planes[1][6], 2);
}

TEST(Image, TakesPitchZeroForRowsWithoutGaps) {
    const Image padded(TOV_NV21, 10, 6, 64), tight(TOV_NV21, 10, 6);
    for (int y = 0; y < 6; ++y) std::memset(padded.i.planes[0] + 64 * y, y, 10);
    __tag_PXFR_OFFSCREEN unnamed = tight.i;
    // A pitch of 0 stands for the row's own width, here 10 bytes.
    std::fill_n(unnamed.pitches, 4, 0);
    ASSERT_EQ(Utils::CopyPxfrOffScreenToDest(&padded.i, &unnamed, true), tov::Status::ok);
    // Byte 59 is the last pixel of row 5, which shows that the rows were written 10 bytes apart
    // and not 64.
    EXPECT_EQ(tight.i.planes[0][59], 5);

    const std::string path = testing::TempDir() + "gapless.NV21";
    ASSERT_EQ(Utils::SavePxfrOffScreen(&unnamed, path.c_str()), tov::Status::ok);
    std::vector<uint8_t> bytes(static_cast<size_t>(tight.size));
    EXPECT_EQ(Utils::ReadDataFromFile(path.c_str(), tight.size, bytes.data()), tight.size);
    std::remove(path.c_str());
}

/// Cameras hand out planes that end with their last pixel.
TEST(Image, IsSavedWithoutReadingBehindItsLastRow) {
    // Three full rows of 16 bytes and 10 pixels of the fourth. The vector ends there, so the
    // padding of the last row isn't there to be read.
    constexpr size_t kPixels = 3 * 16 + 10;
    std::vector<uint8_t> plane(kPixels, 7), saved(4 * 16);
    const __tag_PXFR_OFFSCREEN image = {TOV_GRAY8, 10, 4, {plane.data()}, {16}};
    const std::string path = testing::TempDir() + "last_row.GRAY";
    ASSERT_EQ(Utils::SavePxfrOffScreen(&image, path.c_str()), tov::Status::ok);
    // The file still has four full rows, 64 bytes; the six behind the last pixel are zeros.
    ASSERT_EQ(Utils::ReadDataFromFile(path.c_str(), 64, saved.data()), 64);
    std::remove(path.c_str());
    plane.resize(saved.size());  // with zeros
    EXPECT_EQ(saved, plane);
}

TEST(Image, FileRoundTrip) {
    const Image a(TOV_NV12, 10, 6);
    std::memset(a.i.planes[0], 77, static_cast<size_t>(a.size));
    const std::string path = testing::TempDir() + "image_test.NV12";
    ASSERT_EQ(Utils::SavePxfrOffScreen(&a.i, path.c_str()), tov::Status::ok);
    std::vector<uint8_t> bytes(static_cast<size_t>(a.size) + 1);
    // Asking for one byte more than the file holds gives 0, not the number of bytes that were
    // there.
    EXPECT_EQ(Utils::ReadDataFromFile(path.c_str(), a.size + 1, bytes.data()), 0);
    EXPECT_EQ(Utils::ReadDataFromFile(path.c_str(), a.size, bytes.data()), a.size);
    EXPECT_EQ(std::memcmp(bytes.data(), a.i.planes[0], static_cast<size_t>(a.size)), 0);
    std::remove(path.c_str());
    EXPECT_EQ(Utils::SavePxfrOffScreen(&a.i, "/nonexistent/x"), tov::Status::failed);

    char text[32];
    // The extension has 11 characters and needs a twelfth byte for its end, so a buffer of 11 is
    // refused, as is an unknown format number.
    EXPECT_TRUE(Utils::GetFileExtByQMFWImageFormat(144, text, 12));
    EXPECT_STREQ(text, ".RAW10RGGB1");
    EXPECT_FALSE(Utils::GetFileExtByQMFWImageFormat(144, text, 11));
    EXPECT_FALSE(Utils::GetFileExtByQMFWImageFormat(9999, text, 32));
}

}  // namespace
