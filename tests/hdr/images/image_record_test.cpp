/*
 * Checks how image records are laid out, described, cropped, compared and copied. OwnedImage holds
 * a block that create() fills with planes, while a plain record may point at planes of another.
 * counted() supplies pictures whose bytes follow from their position, so that cropping and copying
 * can be checked by value. The last test writes a pattern of its own that tells luma from both
 * kinds of chroma.
 */
#include "hdr/images/image_record.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "support/fail.h"
#include "support/tight_image.h"

namespace tov {
namespace {

TEST(ImageRecord, LaysPlanesOutInOneBlock) {
    const struct {
        // Pitches are rounded up to a multiple of four and each plane starts where the one before
        // it ends. For 0x605 at 6 x 4, plane 1 begins at 8 * 4 = 32 and plane 2 at 32 + 4 * 2 =
        // 40. In 0x604 chroma has four rows of 8 bytes, so plane 2 begins at 64.
        uint32_t format;
        int width, height, pitch0, pitch1;
        ptrdiff_t plane1, plane2;  ///< from plane 0; 0: none
    } cases[] = {{0x801, 5, 3, 8, 8, 24, 0},   {0x605, 6, 4, 8, 4, 32, 40}, {0x604, 6, 4, 8, 8, 32, 64},
                 {0x501, 3, 2, 8, 0, 0, 0},    {0xE01, 3, 2, 20, 0, 0, 0},  {0xD01, 3, 2, 8, 0, 0, 0},
                 {0x803, 10, 4, 12, 12, 48, 0}};
    for (const auto& c : cases) {
        OwnedImage image;
        ASSERT_EQ(image.create(c.width, c.height, c.format), Status::ok);
        EXPECT_EQ(image->pitches[0], c.pitch0) << c.format;
        EXPECT_EQ(image->pitches[1], c.pitch1) << c.format;
        const auto offset = [&](int p) { return image->planes[p] ? image->planes[p] - image->planes[0] : 0; };
        EXPECT_EQ(offset(1), c.plane1) << c.format;
        EXPECT_EQ(offset(2), c.plane2) << c.format;
    }
    OwnedImage image;
    for (uint32_t format : {0x201u, 0x600u}) {
        EXPECT_EQ(image.create(8, 8, format), Status::unsupported);
        EXPECT_FALSE(image);
    }
    // Three full planes of 40000 * 40000 bytes make 4.8 billion, more than 32 bits can count. That
    // must end in noMemory, not in a small block from a wrapped product.
    EXPECT_EQ(image.create(40000, 40000, 0x604), Status::noMemory);
    EXPECT_FALSE(image);
}

TEST(ImageRecord, DescribesPixelsWithoutOwningThem) {
    __tag_PXFR_OFFSCREEN owner{}, view{};
    ASSERT_EQ(KME_CreateImage_AOD1(&owner, 6, 4, TOV_NV21, nullptr), TOV_OK);
    uint8_t other = 0;
    view.planes[2] = &other;  // not a plane of this format
    ASSERT_EQ(KME_SetImage_AOD(&view, 6, 4, TOV_NV21, owner.planes, owner.pitches), TOV_OK);
    EXPECT_EQ(view.planes[1], owner.planes[1]);
    EXPECT_EQ(view.pitches[1], 8);
    // NV21 has two planes, so the call leaves the third pointer as it was, and the comparison
    // below doesn't count it.
    EXPECT_EQ(view.planes[2], &other);
    EXPECT_EQ(KME_IsImageEqual_AOD(&view, &owner), 1);
    view.format = TOV_NV12;
    EXPECT_EQ(KME_IsImageEqual_AOD(&view, &owner), 0);
    EXPECT_EQ(KME_IsImageEqual_AOD(&view, nullptr), 0);
    // view borrows this block, so its pointers must not be followed from here on.
    KME_FreeImageData_AOD(&owner, nullptr);
    EXPECT_EQ(owner.planes[0], nullptr);
    EXPECT_EQ(KME_CreateImage_AOD1(&owner, 6, 4, 0x600, nullptr), TOV_UNSUPPORTED);
}

// Bytes count up from 100 * p in plane p, padding included, and wrap at 256: byte 160 of plane 1
// holds 4. EXPECT is used because GoogleTest's ASSERT macros need a function returning void.
OwnedImage counted(int width, int height, uint32_t format) {
    OwnedImage image;
    EXPECT_EQ(image.create(width, height, format), Status::ok);
    for (int p = 0; p < 3 && image->planes[p]; ++p) {
        const int rows = p == 0 || image->format == 0x803 ? height : height / 2;
        for (int i = 0; i < rows * image->pitches[p]; ++i)
            image->planes[p][i] = static_cast<uint8_t>(100 * p + i);
    }
    return image;
}

TEST(ImageRecord, CropsWithinItsBlock) {
    OwnedImage image = counted(100, 50, 0x701);
    // Read before the crop, which moves pixels within the image. Right and bottom edges are
    // exclusive, so 10 to 20 makes ten columns and (19, 19) becomes (9, 9).
    const uint8_t first = image.plane().at(10, 10), last = image.plane().at(19, 19);
    const __tag_rect part{10, 10, 20, 20}, beyond{0, 0, 11, 10};
    ASSERT_EQ(KME_CropImage_AOD(image.get(), &part), 0);
    EXPECT_EQ(image->pitches[0], 12);
    EXPECT_EQ(image.plane().at(0, 0), first);
    EXPECT_EQ(image.plane().at(9, 9), last);
    EXPECT_EQ(KME_CropImage_AOD(image.get(), &beyond), TOV_INVALID);
}

/// The last column of an odd width has no pair of chroma, and tight rows no room for one.
TEST(ImageRecord, CopiesRowsWithoutGaps) {
    for (uint32_t format : {TOV_NV21, TOV_LPI422H, TOV_I420, TOV_I422V, TOV_YUYV, TOV_YUV, TOV_GRAY8}) {
        const OwnedImage picture = counted(7, 6, format);
        const test::TightImage from(*picture), copy(*counted(7, 6, format)), odd(*counted(7, 6, format));
        KmeImageAOD* clone = nullptr;
        ASSERT_EQ(KME_CloneImage_AOD(&clone, &from.image, nullptr), TOV_OK);
        __tag_PXFR_OFFSCREEN to = copy.image;
        // copy starts out equal to from. Without these flipped bytes the comparison would pass
        // even if nothing were copied.
        for (auto* plane : to.planes)
            if (plane) *plane ^= 255;
        ASSERT_EQ(KME_CopyImage_AOD(&to, &from.image), TOV_OK);
        const test::TightImage cloned(*clone);
        KME_FreeImage_AOD(&clone, nullptr);
        for (size_t p = 0; p < 4; ++p) {
            EXPECT_EQ(cloned.planes[p], from.planes[p]) << std::hex << format << ' ' << p;
            EXPECT_EQ(copy.planes[p], from.planes[p]) << std::hex << format << ' ' << p;
        }
        // Nothing beyond the planes' ends, wherever the parts begin.
        to = odd.image;
        // Five columns from x = 2 end at the odd width of 7 and so take in the unpaired column.
        // The pairs put it on one side, on the other, on both and on neither.
        for (const auto& [x, fromX] : {std::pair{1, 2}, {2, 1}, {2, 2}, {1, 1}}) {
            const __tag_rect d{x, 1, x + 5, 6}, s{fromX, 1, fromX + 5, 6};
            EXPECT_EQ(KME_CopyImageROIOddRect_AOD(&to, &d, &from.image, &s), TOV_OK);
        }
    }
}

TEST(ImageRecord, RefusesUnequalPartsAndFormats) {
    OwnedImage a = counted(16, 16, 0x802), b = counted(16, 16, 0x802), c = counted(16, 16, 0x801);
    // beyond is as wide as nine, so it is refused for ending at 17 in an image of 16; eight is
    // refused for its size.
    const __tag_rect beyond{8, 0, 17, 8}, nine{0, 0, 9, 8}, eight{0, 0, 8, 8}, empty{4, 4, 4, 4};
    EXPECT_EQ(KME_CopyImage_AOD(a.get(), c.get()), TOV_INVALID);
    EXPECT_EQ(KME_CopyImageROI_AOD(a.get(), &nine, b.get(), &beyond), TOV_INVALID);
    EXPECT_EQ(KME_CopyImageROI_AOD(a.get(), &nine, b.get(), &eight), TOV_INVALID);
    EXPECT_EQ(KME_CopyImageROI_AOD(a.get(), &empty, b.get(), &empty), TOV_OK);
    EXPECT_EQ(KME_CopyImage_AOD(a.get(), nullptr), TOV_INVALID);
}

/// Wherever both parts begin, each pixel keeps its luma, and chroma stays with its own kind.
TEST(ImageRecord, CopiesFromAndToOddCorners) {
    for (uint32_t format : {0x501u, 0x503u, 0x802u, 0x803u, 0x601u})
        for (int toX : {0, 1})
            for (int fromX : {0, 1}) {
                OwnedImage from = counted(14, 8, format), to;
                ASSERT_EQ(to.create(14, 8, format), Status::ok);
                const bool packed = format < 0x600, late = format == 0x503;
                // Luma counts pixels; chroma says only which kind it is.
                for (int y = 0; y < 8; ++y)
                    for (int x = 0; x < (packed ? 28 : 14); ++x) {
                        uint8_t& byte = from->planes[0][y * from->pitches[0] + x];
                        const bool luma = !packed || (x & 1) == late;
                        // Luma reaches at most 16 * 7 + 13 = 125, so it can't pass for chroma,
                        // which is 200 or 202.
                        byte = static_cast<uint8_t>(luma ? 16 * y + (packed ? x / 2 : x) : 200 + (x & 2));
                    }
                if (format >= 0x800)
                    for (int i = 0; i < 4 * from->pitches[1]; ++i) from->planes[1][i] = 200 + 2 * (i & 1);
                const __tag_rect d{toX, 3, toX + 11, 7}, s{fromX, 1, fromX + 11, 5};
                ASSERT_EQ(KME_CopyImageROIOddRect_AOD(to.get(), &d, from.get(), &s), 0);
                for (int y = 0; y < 4; ++y)
                    for (int x = 0; x < 11; ++x) {
                        const int at = packed ? 2 * (toX + x) : toX + x;
                        const uint8_t* pixel = to->planes[0] + (3 + y) * to->pitches[0] + at;
                        ASSERT_EQ(pixel[packed && late], 16 * (y + 1) + fromX + x) << format << ' ' << x;
                        if (packed) {
                            // The kind of chroma follows the column written to. With toX = 1 and
                            // fromX = 0, pixel 0 is read where chroma is 200 but lands in column
                            // 1, which must hold 202.
                            ASSERT_EQ(pixel[!late], 200 + 2 * ((toX + x) & 1)) << toX << fromX;
                        } else if (format == 0x802 && y == 0) {
                            ASSERT_EQ(to->planes[1][2 * to->pitches[1] + at], 200 + 2 * (at & 1));
                        }
                    }
            }
}

}  // namespace
}  // namespace tov
