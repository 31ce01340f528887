/*
 * Checks three lookups that turn pictures or records into weights or new colours: a back
 * projection through a colour table, a skin whitening steered by a mask, and a map of merge
 * weights. The back projection is compared with the same lookup written out for each pixel, first
 * in a rectangle, then over the whole image, then on a copy without gaps. The other two are held
 * against small results worked out by hand, including the bytes that must stay as they were.
 */
#include <numeric>
#include <vector>

#include "support/guarded_plane.h"
#include "tovalin/toolkit/geometry.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// The four planes without gaps, and a description without pitches.
struct GaplessPlanes {
    // The image description points into these vectors, so they must live as long as it is used; a
    // copy of the object would still point into the original's.
    std::vector<uint8_t> planes[4];
    __tag_PXFR_OFFSCREEN image;

    explicit GaplessPlanes(const __tag_PXFR_OFFSCREEN& from)
        : image{from.format, from.width, from.height, {}, {}} {
        for (int p = 0; p < 4; ++p) {
            // The two chroma planes have half the width, rounded down, but all rows; the first and
            // the last plane have full width.
            const int width = p == 1 || p == 2 ? from.width / 2 : from.width;
            for (int y = 0; y < from.height; ++y) {
                const uint8_t* const row = from.planes[p] + y * from.pitches[p];
                planes[p].insert(planes[p].end(), row, row + width);
            }
            // The address is taken after the last insert, since a growing vector may move its
            // data. The pitches stay 0.
            image.planes[p] = planes[p].data();
        }
    }
};

TEST(BackProjection, LooksUpEveryColour) {
    for (const int width : {12, 7}) {
        constexpr int height = 5;
        GuardedPlane<uint8_t> y(width, height, 1), u(width / 2, height, 2), v(width / 2, height, 3),
            map(width, height, 4);
        __tag_PXFR_OFFSCREEN image{TOV_I422H, width, height, {}, {}};
        GuardedPlane<uint8_t>* const planes[] = {&y, &u, &v, &map};
        for (int i = 0; i < 4; ++i) {
            image.planes[i] = planes[i]->plane().data;
            image.pitches[i] = static_cast<int32_t>(planes[i]->plane().pitch);
        }
        // The index has 8 steps of luma, 32 of U and 32 of V, together 8192.
        std::vector<uint64_t> table(8192);
        // The remainder is at most 250 and fits in the low byte. The higher bits are there to show
        // that only this byte reaches the map.
        for (size_t i = 0; i < table.size(); ++i) table[i] = 0xABCD00 + i * 37 % 251;
        const auto expected = [&](int x, int row) {
            // An odd width has one column more than its pairs cover: at width 7, x = 6 would ask
            // for pair 3, but the last one is 2.
            const int pair = std::min(x / 2, width / 2 - 1);
            // Luma 100, U 128 and V 130 give 3 * 1024 + 16 * 32 + 16 = 3600; the largest possible
            // index is 7168 + 992 + 31 = 8191.
            return table[static_cast<size_t>(y.plane().at(x, row) / 32 * 1024 +
                                             u.plane().at(pair, row) / 8 * 32 +
                                             v.plane().at(pair, row) / 8)] &
                   255;
        };
        // Both edges belong to the rectangle, so it covers columns 2 to 5 and rows 1 to 3. Outside
        // it the map must be set to 0, not left alone.
        const __tag_rect part{2, 1, 5, 3};
        ASSERT_EQ(qcvCalcHistBackProject_I422HWithRect(&image, table.data(), &part), 0);
        for (int row = 0; row < height; ++row) {
            for (int x = 0; x < width; ++x) {
                const bool inside = x >= 2 && x <= 5 && row >= 1 && row <= 3;
                ASSERT_EQ(map.plane().at(x, row), inside ? expected(x, row) : 0) << x << ", " << row;
            }
        }
        ASSERT_EQ(qcvCalcHistBackProject_I422H(&image, table.data()), 0);
        for (int row = 0; row < height; ++row) {
            for (int x = 0; x < width; ++x) {
                // Over the whole image one value serves a block of 2 x 2 pixels and comes from its
                // upper left one: (5, 3) gets the value of (4, 2). The rectangle version above
                // looks up each pixel by itself.
                ASSERT_EQ(map.plane().at(x, row), expected(x & ~1, row & ~1)) << x << ", " << row;
            }
        }
        // The same without gaps and pitches.
        GaplessPlanes gapless(image);
        ASSERT_EQ(qcvCalcHistBackProject_I422H(&gapless.image, table.data()), 0);
        for (int row = 0; row < height; ++row) {
            for (int x = 0; x < width; ++x)
                ASSERT_EQ(gapless.planes[3][static_cast<size_t>(row * width + x)], map.plane().at(x, row));
        }
        image.format = TOV_I420;
        EXPECT_EQ(qcvCalcHistBackProject_I422H(&image, table.data()), -1);
    }
}

TEST(SkinWhitening, FollowsTheMaskRowByRow) {
    constexpr int width = 6, height = 4;
    std::vector<int32_t> lut(256);
    // The table brightens by 40 levels and stops at 255.
    for (int i = 0; i < 256; ++i) lut[static_cast<size_t>(i)] = std::min(i + 40, 255);
    std::vector<uint8_t> image(width * height, 100);
    const uint8_t vu[] = {160, 100, 128, 128, 254, 0};
    for (int i = 0; i < 2; ++i) image.insert(image.end(), vu, vu + 6);
    std::vector<uint8_t> mask(width * height, 0);
    // The mask covers luma rows 2 and 3, which share the second chroma row; the first chroma row
    // must stay as it is.
    std::fill(mask.begin() + 2 * width, mask.end(), uint8_t{255});  // the lower half alone
    const std::vector<uint8_t> before = image;

    const QcvSkinImage record{width, height, width, width, image.data()};
    ASSERT_EQ(_SkinWhitenByMask_YUV420_VUVU(&record, mask.data(), width, lut.data(), 1024), 0);
    EXPECT_TRUE(std::equal(image.begin(), image.begin() + 2 * width, before.begin()));
    // A mask value of 255 gives 255 parts to the table's value and one part to the old one: 100
    // becomes (100 + 35700) >> 8 = 139, not the full 140.
    EXPECT_EQ(image[2 * width], (1 * 100 + 255 * 140) >> 8);
    const std::vector<uint8_t> chroma(image.begin() + width * height, image.end());
    // In the second row the first byte of a pair rises by 4 and the second by 9: 160, 100 become
    // 164, 109. The 254 stops at 255, and the grey pair 128, 128 doesn't move.
    EXPECT_EQ(chroma, (std::vector<uint8_t>{160, 100, 128, 128, 254, 0, 164, 109, 128, 128, 255, 9}));
    EXPECT_EQ(_SkinWhitenByMask_YUV420_VUVU(&record, nullptr, width, lut.data(), 1024), -1);

    // The image is changed in place, so this call starts from the 164 left by the first one. Here
    // the first byte of the pair rises by 9 instead of 4.
    ASSERT_EQ(_SkinWhitenByMask_YUV420_VUVU_neon(&record, mask.data(), width, lut.data(), 1024), 0);
    EXPECT_EQ(image[width * height + width], 164 + 9);
}

TEST(MergeWeights, DividesByTheOtherFrames) {
    // Records are 40 integers apart and only the first of each matters; the 77s fill the rest.
    std::vector<int32_t> records(4 * 40, 77);
    records[0] = 766;
    records[40] = 356;
    records[80] = 10;
    records[120] = 5000;
    std::vector<uint8_t> out(5, 9);
    // With a single frame there are no others to divide by, and the output keeps its 9s.
    CalcMergeWeightMap_neon(records.data(), out.data(), 4, 1);
    EXPECT_EQ(out, std::vector<uint8_t>(5, 9));
    CalcMergeWeightMap_neon(records.data(), out.data(), 4, 3);
    // The values agree with half the sum, for the two other frames, less 128 and kept within 0 to
    // 255: 766 / 2 - 128 = 255, 356 / 2 - 128 = 50, 10 / 2 - 128 is below 0, and 5000 goes over
    // the top. The fifth byte is behind the four records and stays 9.
    EXPECT_EQ(out, (std::vector<uint8_t>{255, 50, 0, 255, 9}));
}

}  // namespace
}  // namespace tov
