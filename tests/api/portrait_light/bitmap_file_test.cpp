/*
 * Saves images and buffers of numbers as BMP files in a temporary folder, reads the bytes back and
 * compares single pixels with colours worked out by hand. One helper finds a pixel straight from
 * the file's header and rows, so saving is checked against the file format itself. Refused saves
 * are followed by a count of the folder's files, which shows that they leave nothing behind.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <string>

#include "api/portrait_light/bitmap.h"
#include "support/temp_folder.h"
#include "tovalin/toolkit/bitmap.h"

namespace tov {
namespace {

using test::Bitmap;

/// What a viewer would show at (x, y).
std::array<int, 3> bgrInFile(const std::string& file, int x, int y) {
    int32_t offset, width, height;
    std::memcpy(&offset, &file[10], 4);
    std::memcpy(&width, &file[18], 4);
    std::memcpy(&height, &file[22], 4);
    // Rows are padded to four bytes: 3 pixels take 9 bytes, so the pitch is 12.
    const int pitch = (3 * width + 3) / 4 * 4;
    EXPECT_EQ(file.size(), static_cast<size_t>(offset + pitch * height));
    // Rows are stored bottom up, so the picture's last row comes first in the file.
    const auto* p = reinterpret_cast<const uint8_t*>(
        &file[static_cast<size_t>(offset + (height - 1 - y) * pitch + 3 * x)]);
    return {p[0], p[1], p[2]};
}

TEST(BitmapFile, ShowsEveryFormatAsItIs) {
    const test::TempFolder folder;
    const struct {
        uint32_t format;
        std::array<int, 3> shown;
    } cases[] = {{TOV_BGR888, {10, 20, 30}},
                 {TOV_RGB888, {30, 20, 10}},
                 {TOV_BGRA8888, {10, 20, 30}},
                 {TOV_RGBA8888, {30, 20, 10}},
                 {TOV_GRAY8, {10, 10, 10}}};
    for (const auto& c : cases) {
        Bitmap image(c.format, 3, 2);
        bitmapSetValue(&image, 99);
        // Alpha keeps its 99, and grey gets just the 10, which the file must repeat for all three
        // colours.
        for (uint8_t i = 0; i < std::min(getPixelFormatByteCnt(c.format), 3); ++i)
            image.at(0, 2 * getPixelFormatByteCnt(c.format) + i, 1) = static_cast<uint8_t>(10 + 10 * i);
        ASSERT_EQ(bitmapSave2File(&image, (folder / "a.bmp").c_str()), TOV_OK);
        const std::string file = folder.read("a.bmp");
        EXPECT_EQ(file.substr(0, 2), "BM");
        // 54 bytes of headers and two rows of 12.
        EXPECT_EQ(file.size(), 78u);
        EXPECT_EQ(bgrInFile(file, 2, 1), c.shown) << std::hex << c.format;
        EXPECT_EQ(bgrInFile(file, 2, 0), (std::array{99, 99, 99})) << std::hex << c.format;
    }
    Bitmap nv21(TOV_NV21, 5, 5);
    bitmapSetValue(&nv21, 100);
    for (int y = 0; y < 2; ++y) {
        for (int x = 0; x < 4; ++x) nv21.at(1, x, y) = x % 2 ? 60 : 200;
    }
    ASSERT_EQ(bitmapSave2File(&nv21, (folder / "b.bmp").c_str()), TOV_OK);
    // Y 100, U 60, V 200 give R 100 + 1.402 * 72 = 201, G 72 and a B below zero, cut to 0. The
    // loop above left out the third chroma pair and row, so corner 4 shows that the odd edge
    // reuses the last whole pair.
    for (const int corner : {0, 4})
        EXPECT_EQ(bgrInFile(folder.read("b.bmp"), corner, corner), (std::array{0, 72, 201}));

    Bitmap nv12(TOV_NV12, 4, 4);
    EXPECT_EQ(bitmapSave2File(&nv12, (folder / "c.bmp").c_str()), TOV_UNSUPPORTED);
    EXPECT_EQ(bitmapSave2File(&nv21, (folder / "none/c.bmp").c_str()), TOV_CANT_OPEN_FILE);
    EXPECT_EQ(folder.names().size(), 2u);
}

TEST(BitmapFile, StretchesNumbers) {
    const test::TempFolder folder;
    const std::string path = folder / "n.bmp";
    const float reals[] = {-1, 0, 1, 99};
    // The 99 lies in the gap after a row of 3; counted in, it would keep 1 from reaching 255. Zero
    // is halfway: 127.5, rounded down.
    ASSERT_EQ(bufferSave2File_Float(reals, 3, 1, 4, 1, path.c_str()), TOV_OK);
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 0, 0)[0], 0);
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 1, 0)[0], 127);
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 2, 0)[0], 255);

    const int32_t far[] = {INT32_MIN, 0, INT32_MAX};
    // The span of these values doesn't fit in 32 signed bits.
    ASSERT_EQ(bufferSave2File_Int(far, 3, 1, 3, 1, path.c_str()), TOV_OK);
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 1, 0)[0], 127);
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 2, 0)[0], 255);

    // Three channels come in as red, green, blue, so the third one lands in the file's first byte.
    const int16_t colours[] = {0, 0, 500, 0, 500, 0};
    ASSERT_EQ(bufferSave2File_Int16(colours, 1, 2, 3, 3, path.c_str()), TOV_OK);
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 0, 0), (std::array{255, 0, 0}));
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 0, 1), (std::array{0, 255, 0}));

    const int16_t even[] = {5, 5};
    // Equal values span no range that could be stretched.
    EXPECT_EQ(bufferSave2File_Int16(even, 2, 1, 2, 1, (folder / "even.bmp").c_str()), TOV_UNSUPPORTED);
    EXPECT_EQ(folder.names().size(), 1u);
}

}  // namespace
}  // namespace tov
