/*
 * Checks how camera frames become small RGB squares, and the transform that leads from a pixel of
 * the square back to the frame. Drawn pictures are turned as a camera would deliver them, cropped
 * through the library, and then searched for known colours. Each call writes both the pixels and
 * the six numbers of the transform, so the tests compare the two with each other. The last test
 * feeds one colour through the pixel formats, with and without given pitches.
 */
#include "bodies/frame_input.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "bodies/figure.h"

namespace tov::test {
namespace {

// The base is built before the members, so frame() already finds the pixels. The image of a copied
// Square would still point to the pixels of the first one.
struct Square : Picture {
    __tag_PXFR_OFFSCREEN image = frame();
    float transform[6] = {};
    Square() : Picture(64, 64) {}
};

TEST(BodyFrameInput, PutsTheFrameInTheMiddle) {
    Picture p(100, 75);
    p.box(0, 500, 5000, 500, {10, 20, 30});
    const __tag_PXFR_OFFSCREEN frame = p.frame();
    Square to;
    ASSERT_EQ(crop_img_raw_hbd(&frame, &to.image, 3, to.transform), TOV_OK);
    for (int y = 0; y < 64; ++y) {
        // 100 by 75 shrinks by 0.64 to 64 by 48, which leaves (64 - 48) / 2 = 8 rows of grey 128
        // above and below.
        const bool inside = y >= 8 && y < 56;
        EXPECT_EQ(to.at(30, y)[0], inside ? 10 : 128) << y;
        EXPECT_EQ(to.at(30, y)[2], inside ? 30 : 128) << y;
    }
}

/// The pixel of a mark comes out upright, and the transform leads back to it, from the whole frame and a
/// part.
TEST(BodyFrameInput, TurnsHeadsUpAndKnowsTheWayBack) {
    Picture upright = room(120, 90);
    upright.box(100, 200, 60, 60, {255, 0, 0});
    for (const int orientation : {3, 4, 5, 6, 2}) {
        Picture p = turned(upright, orientation);
        const __tag_PXFR_OFFSCREEN frame = p.frame();
        // Left, top, right and bottom. All four margins differ, so that exchanged sides would
        // show, and the mark stays inside for each orientation.
        const __tag_rect part{5, 4, p.width() - 9, p.height() - 2};
        for (const bool whole : {true, false}) {
            Square to;
            const int32_t status =
                whole ? crop_img_raw_hbd(&frame, &to.image, orientation, to.transform)
                      : crop_img_raw_roi_hbd(&frame, &to.image, orientation, &part, to.transform);
            ASSERT_EQ(status, TOV_OK);
            float x = 0, y = 0, n = 0;
            // Finds the centre of the mark. Blended pixels at its edge don't count, and the half
            // added to each index is the middle of a pixel.
            for (int j = 0; j < 64; ++j)
                for (int i = 0; i < 64; ++i)
                    if (to.at(i, j)[0] == 255 && to.at(i, j)[1] == 0) {
                        x += static_cast<float>(i) + 0.5f, y += static_cast<float>(j) + 0.5f, n += 1;
                    }
            ASSERT_GT(n, 9) << orientation;
            x /= n, y /= n;
            EXPECT_LT(y, 32) << orientation;  // the mark stands above the middle, on the right
            EXPECT_GT(x, 32) << orientation;
            const float* const t = to.transform;
            // The first three numbers give the column in the frame and the last three the row;
            // cutting off the fraction gives the pixel that holds the point.
            const int column = static_cast<int>(t[0] * x + t[1] * y + t[2]),
                      row = static_cast<int>(t[3] * x + t[4] * y + t[5]);
            EXPECT_EQ(p.at(column, row)[0], 255) << orientation << whole;
            EXPECT_EQ(p.at(column, row)[1], 0) << orientation << whole;
        }
    }
}

TEST(BodyFrameInput, FillsAWideImageWithAnUprightPartOnItsSide) {
    Picture p(120, 90), wide(64, 32);
    const __tag_PXFR_OFFSCREEN frame = p.frame(), to = wide.frame();
    const __tag_rect part{10, 10, 30, 50};
    for (const int orientation : {4, 5}) {
        float t[6];
        ASSERT_EQ(crop_img_raw_roi_hbd(&frame, &to, orientation, &part, t), TOV_OK);
        // On its side, the part of 20 by 40 has the proportions of the 64 by 32 image, so one
        // scale of 0.625 fills it without margins. The axes change places, which puts the scale
        // into t[1] and t[3]; the signs depend on the direction of the turn.
        EXPECT_FLOAT_EQ(std::abs(t[1]), 40 / 64.0f) << orientation;
        EXPECT_FLOAT_EQ(std::abs(t[3]), 20 / 32.0f) << orientation;
    }
}

/// One colour in every format; the conversion from YUV is a little green.
TEST(BodyFrameInput, ReadsEveryFormat) {
    constexpr int kSide = 8;
    uint8_t planes[3][4 * kSide * kSide];
    const auto fill = [&](int plane, std::initializer_list<uint8_t> pattern) {
        for (size_t i = 0; i < sizeof planes[plane]; ++i)
            planes[plane][i] = pattern.begin()[i % pattern.size()];
    };
    // The usual full-range formula gives red 100 + 1.402 * 72 = 201 and blue 100 - 1.772 * 38 =
    // 32.7, but green near 62 where 64 is expected.
    constexpr uint8_t y = 100, u = 90, v = 200;
    const struct {
        uint32_t format;
        std::initializer_list<uint8_t> patterns[3];
        int pitches[3];
        std::array<uint8_t, 3> wanted;
        // What the format check returns, which can differ from the conversion: YV12 is converted
        // but reported as unsupported.
        int32_t check;
    } cases[] = {
        {TOV_BGR888, {{3, 2, 1}, {0}, {0}}, {24, 0, 0}, {1, 2, 3}, 0},
        {TOV_RGB888, {{1, 2, 3}, {0}, {0}}, {24, 0, 0}, {1, 2, 3}, 0},
        {TOV_BGRA8888, {{3, 2, 1, 9}, {0}, {0}}, {32, 0, 0}, {1, 2, 3}, 0},
        {TOV_RGBA8888, {{1, 2, 3, 9}, {0}, {0}}, {32, 0, 0}, {1, 2, 3}, 0},
        {TOV_NV12, {{y}, {u, v}, {0}}, {8, 8, 0}, {201, 64, 32}, 0},
        {TOV_NV21, {{y}, {v, u}, {0}}, {8, 8, 0}, {201, 64, 32}, 0},
        {TOV_I420, {{y}, {u}, {v}}, {8, 4, 4}, {201, 64, 32}, 0},
        {TOV_YV12, {{y}, {v}, {u}}, {8, 4, 4}, {201, 64, 32}, TOV_UNSUPPORTED},
    };
    for (const auto& c : cases) {
        __tag_PXFR_OFFSCREEN frame{c.format, kSide, kSide, {}, {}};
        for (int p = 0; p < 3; ++p) {
            fill(p, c.patterns[p]);
            frame.planes[p] = planes[p];
            frame.pitches[p] = c.pitches[p];
        }
        Square to, packed;
        ASSERT_EQ(crop_img_raw_hbd(&frame, &to.image, 3, to.transform), TOV_OK) << c.format;
        // A pitch of zero stands for rows without gaps, so the result must be the same to the
        // byte.
        std::fill(std::begin(frame.pitches), std::end(frame.pitches), 0);
        ASSERT_EQ(crop_img_raw_hbd(&frame, &packed.image, 3, packed.transform), TOV_OK) << c.format;
        EXPECT_EQ(std::memcmp(packed.at(0, 0), to.at(0, 0), 3 * 64 * 64), 0) << c.format;
        EXPECT_TRUE(std::equal(c.wanted.begin(), c.wanted.end(), to.at(20, 20)))
            << std::hex << c.format << ' ' << int{to.at(20, 20)[0]} << ' ' << int{to.at(20, 20)[1]} << ' '
            << int{to.at(20, 20)[2]};
        EXPECT_EQ(check_img_format_hbd(&frame), c.check) << c.format;
    }
    __tag_PXFR_OFFSCREEN packed{TOV_YUYV, kSide, kSide, {planes[0]}, {2 * kSide}};
    fill(0, {y, u, y, v});
    Square to;
    EXPECT_EQ(crop_img_raw_hbd(&packed, &to.image, 3, to.transform), TOV_UNSUPPORTED);
    // Even a refused frame leaves the square filled with grey.
    EXPECT_EQ(to.at(20, 20)[0], 128);
    // The same frame is accepted once the output is BGR. Only the descriptor changes, so red is
    // now the third byte.
    to.image.format = TOV_BGR888;
    EXPECT_EQ(crop_img_raw_hbd(&packed, &to.image, 3, to.transform), TOV_OK);
    EXPECT_EQ(to.at(20, 20)[2], 201);
}

}  // namespace
}  // namespace tov::test
