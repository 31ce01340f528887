/*
 * Checks image descriptions, which pair a format and size with plane pointers and pitches. Some
 * are allocated, some point into existing matrices or planes, and some are built by hand over
 * vectors. Copies are judged by which bytes of luma and chroma arrive, with attention to odd
 * corners and odd sizes, where chroma at half resolution rounds down.
 */
#include "mat/image_desc.h"

#include <vector>

#include "mat/matrix.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::Bytes;
using test::matrix;

TEST(ImageDesc, CopiesRectanglesWithTheirChroma) {
    __tag_PXFR_OFFSCREEN a{}, b{};
    ASSERT_EQ(imageRecordAlloc(nullptr, 12, 10, TOV_NV21, a), Status::ok);
    ASSERT_EQ(imageRecordAlloc(nullptr, 12, 10, TOV_NV21, b), Status::ok);
    // The 12 by 10 image takes 120 bytes of luma and 60 of chroma. The source holds 1 to 180,
    // never 0, so a zero left in `b` marks a byte that wasn't copied.
    for (int i = 0; i < 180; ++i) a.planes[0][i] = static_cast<uint8_t>(i + 1), b.planes[0][i] = 0;
    EXPECT_EQ(copyNvImageRect(a, {3, 3, 9, 7}, b, {3, 3, 9, 7}), Status::ok);
    EXPECT_EQ(b.planes[0][3 * 12 + 3], a.planes[0][3 * 12 + 3]);
    EXPECT_EQ(b.planes[1][12 + 2], a.planes[1][12 + 2]);
    // The rectangle from 3, 3 to 9, 7 is 6 by 4, or 24 luma bytes. Its corners halve to 1, 1 and
    // 4, 3, which gives two chroma rows of three pairs, or 12 bytes.
    EXPECT_EQ(std::count(b.planes[0], b.planes[0] + 180, 0), 180 - 4 * 6 - 2 * 6);
    // The first call fails because the rectangles differ in height, the second because its right
    // side, 14, lies beyond the width of 12.
    EXPECT_EQ(copyNvImageRect(a, {3, 3, 9, 7}, b, {3, 3, 9, 8}), Status::invalid);
    EXPECT_EQ(copyNvImageRect(a, {8, 3, 14, 7}, b, {0, 0, 6, 4}), Status::invalid);
    EXPECT_EQ(copyNvImage(a, b), Status::ok);
    EXPECT_TRUE(std::equal(a.planes[0], a.planes[0] + 180, b.planes[0]));

    // Bytes of colour go over as whole images only.
    a.format = b.format = TOV_BGR888;
    // Four pixels of three bytes fill the existing pitch of 12, so the same memory serves as a
    // colour image.
    a.width = b.width = 4;
    EXPECT_EQ(copyNvImageRect(a, {0, 0, 2, 2}, b, {0, 0, 2, 2}), Status::unsupported);
    EXPECT_EQ(copyNvImage(a, b), Status::ok);
    PlatMemFree(nullptr, a.planes[0]);
    PlatMemFree(nullptr, b.planes[0]);
}

TEST(ImageDesc, PlanarChromaHasHalfTheLumasPitch) {
    for (const uint32_t format : {TOV_I420, TOV_YV12}) {
        __tag_PXFR_OFFSCREEN image{};
        ASSERT_EQ(imageRecordAlloc(nullptr, 12, 10, format, image), Status::ok);
        EXPECT_TRUE(image.pitches[0] == 12 && image.pitches[1] == 6 && image.pitches[2] == 6);
        EXPECT_EQ(image.planes[1] - image.planes[0], 120);
        // Each chroma plane takes 6 * 5 = 30 bytes, so the third starts at 120 + 30.
        EXPECT_EQ(image.planes[2] - image.planes[0], 150);
        PlatMemFree(nullptr, image.planes[0]);
    }
}

TEST(ImageDesc, DescriptionsPointToTheirPixels) {
    ImageMat m = matrix(2, Bytes(18), kU8C3);
    test::GuardedPlane<uint8_t> plane(6, 4);
    test::GuardedPlane<ChromaPair> pairs(3, 2);
    const Plane<uint8_t> p = plane;
    const Plane<ChromaPair> c = pairs;
    const struct {
        __tag_PXFR_OFFSCREEN image;
        uint32_t format;
        int width, height;
        const void *first, *second;
        ptrdiff_t pitch;
    } cases[] = {{matAsColorImage(m), TOV_BGR888, 3, 2, m.data, nullptr, 9},
                 {matAsGrayImage(matrix(3, Bytes(12))), TOV_GRAY8, 4, 3, nullptr, nullptr, 4},
                 {rawAsGrayImage(p), TOV_GRAY8, 6, 4, p.data, nullptr, p.pitch},
                 {twoPlaneAsImageNv21(p, c), TOV_NV21, 6, 4, p.data, c.data, p.pitch},
                 {twoPlaneAsImage899(p, c), TOV_LPI444_VU, 6, 4, p.data, c.data, p.pitch}};
    for (const auto& k : cases) {
        EXPECT_EQ(k.image.format, k.format);
        EXPECT_TRUE(k.image.width == k.width && k.image.height == k.height) << k.format;
        EXPECT_EQ(k.image.pitches[0], k.pitch);
        EXPECT_EQ(k.image.planes[1], k.second);
        // A null `first` belongs to the temporary matrix, whose address isn't known here, so its
        // pointer goes unchecked.
        if (k.first) {
            EXPECT_EQ(k.image.planes[0], k.first);
        }
    }
}

TEST(ImageDesc, AnOddLastPixelHasNoChroma) {
    const std::vector<uint8_t> luma(15, 1), chroma(5, 2);
    std::vector<uint8_t> lumaOut(15), chromaOut(5);
    const auto image = [](const std::vector<uint8_t>& y, const std::vector<uint8_t>& vu) {
        return __tag_PXFR_OFFSCREEN{
            TOV_NV21, 5, 3, {const_cast<uint8_t*>(y.data()), const_cast<uint8_t*>(vu.data())}, {5, 5}};
    };
    __tag_PXFR_OFFSCREEN from = image(luma, chroma);
    ASSERT_EQ(copyNvImage(from, image(lumaOut, chromaOut)), Status::ok);
    EXPECT_EQ(lumaOut, luma);
    // Five columns and three rows halve to two pairs in one chroma row, so four bytes are copied
    // and the fifth stays 0.
    EXPECT_EQ(chromaOut, (std::vector<uint8_t>{2, 2, 2, 2, 0}));
    from.planes[1] = nullptr;
    EXPECT_EQ(copyNvImage(from, image(lumaOut, chromaOut)), Status::invalid);
}

}  // namespace
}  // namespace tov
