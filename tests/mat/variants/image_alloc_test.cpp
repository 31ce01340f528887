/*
 * Pins down the memory layout that the allocator gives each pixel format, and the status it
 * returns when it can't give any pixels. Each layout is checked by its distances from the first
 * plane, then written over in full and freed.
 */
#include "mat/variants/image_alloc.h"

#include <gtest/gtest.h>

#include <cstring>

#include "support/fail.h"

namespace tov {
namespace {

TEST(ImageAlloc, LaysPlanesOutOneAfterTheOther) {
    // Rows are padded to multiples of 4 bytes. I420 at 10 x 6 has luma rows of 12 and chroma rows
    // of 5 padded to 8, so the planes start at 12 * 6 = 72 and 72 + 8 * 3 = 96, and end at 120.
    const struct {
        uint32_t format;
        int width, height, pitch0, pitch1;
        int64_t plane1, plane2, size;  // 0: no such plane
    } cases[] = {
        {TOV_NV21, 7, 5, 8, 8, 32, 0, 48},     {TOV_BGR888, 7, 3, 20, 0, 0, 0, 40},
        {TOV_I420, 10, 6, 12, 8, 72, 96, 120}, {TOV_I422H, 10, 6, 12, 8, 72, 120, 168},
        {TOV_LPI422H, 6, 4, 8, 8, 32, 0, 64},  {TOV_YUYV, 7, 3, 12, 0, 0, 0, 24},
        {TOV_GRAY8, 10, 3, 12, 0, 0, 0, 24},
    };
    for (const auto& c : cases) {
        __tag_PXFR_OFFSCREEN image{};
        ASSERT_EQ(allocNvImage(nullptr, c.width, c.height, c.format, image), Status::ok);
        EXPECT_EQ(image.format, c.format);
        // Odd sizes are rounded down to even ones: 7 x 5 becomes 6 x 4.
        EXPECT_EQ(image.width, c.width / 2 * 2);
        EXPECT_EQ(image.height, c.height / 2 * 2);
        EXPECT_EQ(image.pitches[0], c.pitch0) << std::hex << c.format;
        EXPECT_EQ(image.pitches[1], c.pitch1) << std::hex << c.format;
        EXPECT_EQ(image.planes[1] ? image.planes[1] - image.planes[0] : 0, c.plane1);
        EXPECT_EQ(image.planes[2] ? image.planes[2] - image.planes[0] : 0, c.plane2);
        std::memset(image.planes[0], 1, static_cast<size_t>(c.size));  // for the address checker
        freeNvImage(nullptr, image);
        EXPECT_EQ(image.planes[0], nullptr);
    }
}

TEST(ImageAlloc, SaysWhyThereAreNoPixels) {
    __tag_PXFR_OFFSCREEN image{};
    EXPECT_EQ(allocNvImage(nullptr, 0, 4, TOV_NV21, image), Status::invalid);
    EXPECT_EQ(allocNvImage(nullptr, 4, 4, TOV_LPI444_VU, image), Status::unsupported);
    const test::FailAllocation fail(1);
    EXPECT_EQ(allocNvImage(nullptr, 4, 4, TOV_NV21, image), Status::noMemory);
    EXPECT_EQ(image.planes[0], nullptr);
}

}  // namespace
}  // namespace tov
