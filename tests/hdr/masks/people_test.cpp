/*
 * Checks how faces, skin and bodies are found in a pair of frames and how portraits are turned
 * upright and back. evenRun() gives flat frames in which a test paints just the pixels that
 * matter, so that expected values can be worked out by hand; faceWithout() puts a portrait into a
 * larger picture for the detector. Two helpers, for resizing masks and scaling luma, are checked
 * on a few numbers at the end.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "face/portrait.h"
#include "hdr/masks/frame_people.h"
#include "hdr/masks/masks.h"
#include "hdr/masks/portrait.h"
#include "hdr/masks/skin.h"
#include "skin/people.h"
#include "tovalin/skin.h"

namespace tov {
namespace {

constexpr int kWidth = 200, kHeight = 150;

/// Equal frames of one luma, with skin-coloured faces where asked for.
TwoFrameRun evenRun(double luma) {
    TwoFrameRun run;
    for (HdrFrame& frame : run.frames) {
        EXPECT_TRUE(frame.work.create(kWidth, kHeight));
        matSetTo(frame.work.y, {{luma}});
        matSetTo(frame.work.u, {{128}});
        matSetTo(frame.work.v, {{128}});
    }
    return run;
}

int count(const ImageMat& mask) {
    return static_cast<int>(mask.total() - std::count(mask.data, mask.data + mask.total(), uint8_t{0}));
}

/// A person at the left edge, without the first `cut` columns, from row `top` on.
__tag_rect faceWithout(int cut, int top = 50) {
    test::ColorPicture person = test::ColorPicture(test::portrait()).enlarged(2), room(400, 300);
    for (int y = 0; y < std::min(person.height, room.height - top); ++y)
        std::copy(person.plane().row(y) + cut, person.plane().row(y) + person.width,
                  room.plane().row(y + top));
    FaceList faces;
    EXPECT_EQ(hdrDetectFaces(test::Encoded(room, TOV_NV21).image, 16, faces), Status::ok);
    EXPECT_EQ(faces.count, 1);
    return faces.faces[0].rect;
}

TEST(HdrSkin, IsLookedForFromEarToEar) {
    // The portrait is enlarged twice, so its measures double. kFirst is the left edge of the face:
    // the centre less half the width.
    constexpr int kFace = 2 * test::kFaceWidth, kFirst = 2 * test::kFaceCentre - kFace / 2;
    const __tag_rect whole = faceWithout(0);
    EXPECT_NEAR(whole.left, kFirst, 10);
    EXPECT_NEAR(whole.right, kFirst + kFace, 10);
    // Now 10 columns of the face are off the picture, and its right edge lies at kFirst + kFace -
    // (kFirst + 10) = kFace - 10.
    const __tag_rect cut = faceWithout(kFirst + 10);
    EXPECT_LT(cut.left, 5);
    EXPECT_NEAR(cut.right, kFace - 10, 10);
    EXPECT_GT(faceWithout(0, 145).bottom, 285);
}

TEST(HdrSkin, IsFoundByWhereTheChinPoints) {
    constexpr Head kHeads[] = {Head::up, Head::left, Head::down,
                               Head::right};  // by quarter turns to the left
    constexpr int kSide = test::Head::kSide;
    for (int quarter = 0; quarter < 4; ++quarter) {
        const test::Head head{quarter};
        test::OwnPicture picture(nullptr);
        test::fillPicture(picture, MSKD_NV21, kSide, kSide, [&](int x, int y) {
            // The neck is given in upright coordinates and so turns with the head. It has the
            // colour of the head's middle, which puts skin on the chin's side.
            const __tag_point p = head.upright(x, y);
            const bool neck = p.x > 100 && p.x < 140 && p.y > 160;
            return neck ? head(kSide / 2, kSide / 2) : head(x, y);
        });
        const __tag_PXFR_OFFSCREEN image{TOV_NV21,
                                         kSide,
                                         kSide,
                                         {picture.plane[0], picture.plane[1]},
                                         {picture.pitch[0], picture.pitch[1]}};
        FaceList faces;
        faces.count = 1;
        faces.faces[0] = {head.face(), kHeads[quarter]};
        std::vector<uint8_t> skin(kSide * kSide);
        ASSERT_EQ(hdrExtractSkin(image, faces, {skin.data(), kSide, kSide, kSide}), Status::ok);
        __tag_rect rect = head.face();
        int64_t angle = head.angle();
        const MskdFaceInfo face{&rect, &angle, nullptr, 1};
        std::vector<uint8_t> expected(skin.size());
        MskdMsk mask{expected.data(), kSide, kSide, kSide};
        KseEngine* engine = nullptr;
        ASSERT_EQ(KSE_Create(nullptr, &engine), 0);
        ASSERT_EQ(KSE_Image_SkinExtract(engine, &picture, &face, &mask), 0);
        KSE_Release(engine);
        EXPECT_GT(std::count(skin.begin(), skin.end(), uint8_t{255}), 2000);
        EXPECT_TRUE(skin == expected) << quarter;
    }
}

TEST(HdrSkin, TakesTheCallersFaces) {
    const __tag_rect faces[] = {{800, 400, 1200, 900}, {1400, 0, 4000, 80}};
    const int32_t directions[] = {7, 1};  // a tilted head, in the detectors' words
    TwoFrameRun run = evenRun(200);
    for (HdrFrame& frame : run.frames)
        for (int y = 58; y < 104; ++y) {
            // A disc of radius 23 round (125, 81). Rows 58 to 103 keep y - 81 within -23 to 22, so
            // the root is never of a negative number.
            const int half = static_cast<int>(std::sqrt(23 * 23 - (y - 81) * (y - 81)));
            std::fill_n(frame.work.u.row(y) + 125 - half, 2 * half, uint8_t{108});
            std::fill_n(frame.work.v.row(y) + 125 - half, 2 * half, uint8_t{152});
            std::fill_n(frame.work.y.row(y) + 125 - half, 2 * half, uint8_t{150});
        }
    run.callerFaces = {2, faces, directions};
    ASSERT_EQ(hdrFindSkin(run, run.people), Status::ok);
    EXPECT_EQ(run.people.faceCount, 2);
    EXPECT_EQ(run.people.firstFace.head, Head::left);
    // The caller's rectangle at an eighth: columns 800 to 1200 become 100 to 150. The rows, about
    // 50 to 112 by the same measure, come out shortened to 57 to 105.
    const __tag_rect& first = run.people.firstFace.rect;
    EXPECT_EQ((std::array{first.left, first.top, first.right, first.bottom}),
              (std::array{100, 57, 150, 105}));
    EXPECT_EQ(run.people.skinMask.row(81)[125], 255);
    EXPECT_EQ(run.people.skinMask.row(81)[60], 0);
    EXPECT_EQ(run.people.skinMask.row(140)[125], 0);
    // The body beside the head is protected too.
    EXPECT_GT(run.people.softSkin.row(81)[170], 200);

    // The same run again: what the first search left in the masks must be gone.
    run.callerFaces = {};
    ASSERT_EQ(hdrFindSkin(run, run.people), Status::ok);
    EXPECT_EQ(run.people.faceCount, 0);
    EXPECT_EQ(count(run.people.skinMask) + count(run.people.softSkin), 0);
}

TEST(HdrSkin, SurvivesRectanglesOutsideThePicture) {
    constexpr int32_t far = 2147483647;
    // The first one covers the picture, but its width of 4294967294 doesn't fit a signed 32-bit
    // number. The others lie before the picture, beyond it, or end before they begin, and are not
    // counted as faces.
    const __tag_rect faces[] = {
        {-far, -far, far, far}, {-800, -800, -400, -400}, {9000, 9000, 9900, 9900}, {900, 900, 100, 100}};
    for (const __tag_rect& face : faces) {
        for (const int32_t direction : {1, 2, 3, 4, 5}) {
            TwoFrameRun run = evenRun(100);
            run.callerFaces = {1, &face, &direction};
            ASSERT_EQ(hdrFindSkin(run, run.people), Status::ok);
            EXPECT_EQ(run.people.faceCount, &face == faces ? 1 : 0);
            ImageMat bright, dark;
            EXPECT_EQ(matCopyTo(run.frames[0].work.u, bright), Status::ok);
            EXPECT_EQ(matCopyTo(bright, dark), Status::ok);
            matSetTo(bright, {{255}});
            matSetTo(dark, {{255}});
            ASSERT_EQ(hdrSpreadSkin(run, run.people, bright, dark), Status::ok);
        }
    }
}

TEST(HdrSkin, SpreadsToRegionBodyAndShadows) {
    // A face of 32 x 32 whose colour ends at its border; only its middle was recognised in both frames.
    TwoFrameRun run = evenRun(180);
    // Only the dark frame has the colour, in columns 84 to 115 and rows 24 to 55. The mask has to
    // grow from the recognised middle of 20 x 20 to just these borders, and not to those of the
    // face rectangle.
    for (int y = 24; y < 56; ++y) {
        std::fill_n(run.darkFrame().work.v.row(y) + 84, 32, uint8_t{170});
    }
    for (int y = 0; y < kHeight; ++y) std::fill_n(run.brightFrame().work.y.row(y), 20, uint8_t{40});
    run.people.faceCount = 1;
    run.people.firstFace = {{80, 20, 120, 60}, Head::up};
    ImageMat bright, dark;
    for (ImageMat* skin : {&bright, &dark}) {
        matCreate(*skin, kHeight, kWidth, kU8);
        matSetTo(*skin, {});
        for (int y = 30; y < 50; ++y) std::fill_n(skin->row(y) + 90, 20, uint8_t{200});
    }
    matCreate(run.people.skinMask, kHeight, kWidth, kU8);
    ASSERT_EQ(hdrSpreadSkin(run, run.people, bright, dark), Status::ok);
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            const bool face = x >= 84 && x < 116 && y >= 24 && y < 56;
            ASSERT_EQ(run.people.skinMask.row(y)[x], face ? 255 : 0) << x << ' ' << y;
        }
    }
    // Away from edges the soft mask is the body's ramp, averaged over 17 x 17 pixels twice; on the axis
    // that costs twice the mean distance from it, 17 / 3.
    EXPECT_NEAR(run.people.softSkin.row(100)[100], 255 - 40 - 2 * 17 / 3, 1);
    // Two passes of 17 reach 16 columns either way, 104 to 136. That stays on one side of the axis
    // at 100, where averaging a straight ramp changes nothing.
    EXPECT_NEAR(run.people.softSkin.row(100)[120], 255 - 40 - 2 * 20, 1);
    EXPECT_EQ(run.people.softSkin.row(100)[170], 23);  // 383 - 2 * 180
    // Luma 40 gives 383 - 2 * 40 = 303 by the same ramp, more than the 255 of a whole cell.
    EXPECT_EQ(run.people.softSkin.row(75)[5], 254);    // whole, and rounded down by the filter
}

TEST(HdrPortrait, StandsUpright) {
    // For a sideways head the place of one white pixel matters: with the head to the left, column
    // 10, left of the face, gives 90, and column 150, right of it, gives 270.
    const struct {
        Head head;
        int whiteColumn;
        int turn;
    } cases[] = {{Head::up, 0, 0},
                 {Head::left, 10, 90},
                 {Head::left, 150, 270},
                 {Head::right, 10, 270},
                 {Head::down, 0, 180}};
    for (const auto& c : cases) {
        TwoFrameRun run = evenRun(100);
        run.people.firstFace = {{80, 20, 120, 60}, c.head};
        run.brightFrame().work.y.row(30)[c.whiteColumn] = 255;
        EXPECT_EQ(hdrPortraitTurn(run, run.people), c.turn) << static_cast<int>(c.head);
    }
}

TEST(HdrPortrait, ComesBackAsTheFrameLies) {
    // Somebody in the upper right of the upright picture.
    const struct { int turn, x, y; } cases[] = {{0, 15, 4}, {90, 4, 4}, {180, 4, 15}, {270, 15, 15}};
    for (const auto& c : cases) {
        // Two planes of 20 x 20 scores, the person's second. The patch of 5 x 5 has its middle at
        // (15, 4); a turn of 90 brings it to (4, 19 - 15) = (4, 4).
        std::vector<float> scores(2 * 400);
        float* const person = scores.data() + 400;
        for (int y = 2; y < 7; ++y) std::fill_n(person + 20 * y + 13, 5, 3.0f);
        ImageMat mask;
        matCreate(mask, 20, 20, kU8);
        ASSERT_EQ(hdrPlacePortrait(nullptr, scores.data(), {20, 20}, c.turn, mask), Status::ok);
        EXPECT_EQ(mask.row(c.y)[c.x], 255) << c.turn;
        EXPECT_EQ(count(mask), 25) << c.turn;

        // Equal scores don't make a person, and the mask of the step before must be overwritten.
        std::fill(scores.begin(), scores.end(), 0.5f);
        ASSERT_EQ(hdrPlacePortrait(nullptr, scores.data(), {20, 20}, c.turn, mask), Status::ok);
        EXPECT_EQ(count(mask), 0);
    }
}

TEST(HdrPortrait, MasksResizeFromCornerToCorner) {
    const uint8_t small[] = {0, 100, 200, 50, 150, 250};
    uint8_t large[5 * 3], column[2];
    // Corners meet corners, so 5 columns step by (3 - 1) / (5 - 1) = 0.5. The middle, large[7],
    // lies at column 1 between both rows: (100 + 150) / 2 = 125.
    ASSERT_EQ(hdrResizeMaskBilinear({small, 3, 2, 3}, {large, 5, 3, 5}), Status::ok);
    EXPECT_EQ(large[0], 0);
    EXPECT_EQ(large[1], 50);
    EXPECT_EQ(large[4], 200);
    EXPECT_EQ(large[7], 125);
    EXPECT_EQ(large[14], 250);
    ASSERT_EQ(hdrResizeMaskBilinear({small, 3, 2, 3}, {column, 1, 2, 1}), Status::ok);
    // A single column has no second corner to meet, and takes the last source column.
    EXPECT_EQ(column[0], 200);
    int16_t luma[] = {2000, -7, 5000};
    // Scales 0 to 4000 onto 0 to 1000 and clamps: 2000 gives 500, -7 gives 0 and 5000 gives 1000.
    cutImgLumRange({luma, 3, 1, 6}, 4000, 0, 1000);
    EXPECT_EQ(luma[0], 500);
    EXPECT_EQ(luma[1], 0);
    EXPECT_EQ(luma[2], 1000);
    // An empty range has no width to divide by, and gives 0.
    cutImgLumRange({luma, 3, 1, 6}, 9, 9, 1000);
    EXPECT_EQ(luma[0], 0);
}

}  // namespace
}  // namespace tov
