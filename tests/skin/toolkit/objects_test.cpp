/*
 * Checks how images, masks, histograms and face lists are created, copied, viewed and released.
 * Widths of 5 are used throughout, because they force padding at the end of many rows and leave an
 * odd pixel without its own chroma. Copies must respect the row lengths of both sides, while views
 * must point to the same pixels. Copying faces is repeated with one allocation after another
 * failing, to show that a half-made copy can still be released.
 */
#include "tovalin/toolkit/skin_objects.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/fail.h"

namespace {

TEST(SkinObjects, ImagesAreLaidOutByFormat) {
    // Pitches for five pixels, rounded up to four bytes: BGR needs 15 and gets 16, YUYV needs
    // three pairs of 4 bytes. Chroma drops the odd pixel, so NV21 has two pairs in 4 bytes.
    const struct {
        int format, pitch0, pitch1, pitch2;
    } cases[] = {{MSKD_BGR, 16, 0, 0}, {MSKD_YUV444, 16, 0, 0}, {MSKD_YUYV, 12, 0, 0}, {MSKD_NV21, 8, 4, 0},
                 {MSKD_NV12, 8, 4, 0}, {MSKD_I420, 8, 4, 4},    {MSKD_NV16, 8, 4, 0},  {MSKD_I422, 8, 4, 4}};
    for (const auto& c : cases) {
        MskdImg a{}, b{};
        ASSERT_EQ(kfvideomskd_ImgCreate(nullptr, &a, c.format, 5, 5), 0) << c.format;
        ASSERT_EQ(kfvideomskd_ImgCreate(nullptr, &b, c.format, 5, 5), 0);
        EXPECT_EQ(a.pitch[0], c.pitch0) << c.format;
        EXPECT_EQ(a.pitch[1], c.pitch1) << c.format;
        EXPECT_EQ(a.pitch[2], c.pitch2) << c.format;
        // Rows of a wider image end where those of the copy do.
        a.plane[0][4 * a.pitch[0] + 4] = 77;
        EXPECT_EQ(kfvideomskd_ImgCpy(&a, &b), 0);
        EXPECT_EQ(b.plane[0][4 * b.pitch[0] + 4], 77);
        kfvideomskd_ImgRelease(nullptr, &a);
        kfvideomskd_ImgRelease(nullptr, &b);
        // Release also clears the pointer, so no dangling one remains in the struct.
        EXPECT_EQ(a.plane[0], nullptr);
    }
    MskdImg unknown{};
    EXPECT_EQ(kfvideomskd_ImgCreate(nullptr, &unknown, 17, 5, 5), MSKD_UNSUPPORTED);
    // The size is set even though the format is refused and creation fails.
    EXPECT_EQ(unknown.width, 5);
}

TEST(SkinObjects, CopiesKeepTheRowsOfBothSides) {
    // One byte more than the three rows need; its 9 shows whether the copy runs past the end.
    std::vector<uint8_t> wide(3 * 20), narrow(3 * 5 + 1, 9);
    for (size_t i = 0; i < wide.size(); ++i) wide[i] = static_cast<uint8_t>(i);
    const MskdImg from{MSKD_NV21, 5, 3, {wide.data(), wide.data()}, {20, 20}};
    MskdImg to{MSKD_NV21, 5, 3, {narrow.data(), narrow.data()}, {5, 5}};
    std::vector<uint8_t> chroma(4);
    // Both planes pointed to narrow so far, and the chroma would overwrite the luma just copied.
    // Two pairs in one row need no more than these 4 bytes.
    to.plane[1] = chroma.data();
    ASSERT_EQ(kfvideomskd_ImgCpy(&from, &to), 0);
    // Row 1 starts at byte 20 in the source and at 5 in the copy; byte 14 is the last pixel of row
    // 2, 2 * 20 + 4 = 44.
    EXPECT_EQ(narrow[5], 20);
    EXPECT_EQ(narrow[14], 44);
    EXPECT_EQ(narrow[15], 9);
}

TEST(SkinObjects, FacesAreCopiedWholeOrCanBeReleased) {
    __tag_rect rects[] = {{1, 2, 3, 4}, {5, 6, 7, 8}};
    __tag_point eye[] = {{9, 9}, {10, 9}};
    MskdPoints points[] = {{nullptr, 0}, {eye, 2}};
    // No angles are given, and the first face has no points: both have to pass as valid input.
    const MskdFaceInfo faces{rects, nullptr, points, 2};
    // Lets the n-th allocation fail and counts up until a copy needs fewer than n, so each
    // allocation has failed once before the complete copy is checked.
    for (int n = 1;; ++n) {
        MskdFaceInfo copy{};
        tov::test::FailAllocation fail(n);
        const int32_t status = kfvideomskd_FaceinfoCpy(nullptr, &faces, &copy);
        if (!fail.happened()) {
            ASSERT_EQ(status, 0);
            EXPECT_EQ(copy.rects[1].bottom, 8);
            // The copy has angles even without any in the source, filled with 0.
            EXPECT_EQ(copy.angles[1], 0);
            EXPECT_EQ(copy.points[1].points[1].x, 10);
            kfvideomskd_FaceinfoRelease(nullptr, &copy);
            break;
        }
        EXPECT_EQ(status, MSKD_NO_MEMORY);
        // Whatever was allocated before the failure is released here, from a partly filled struct.
        kfvideomskd_FaceinfoRelease(nullptr, &copy);
    }
    MskdFaceInfo none{};
    const MskdFaceInfo nobody{rects, nullptr, nullptr, 0};
    EXPECT_EQ(kfvideomskd_FaceinfoCpy(nullptr, &nobody, &none), MSKD_NO_FACE);
}

TEST(SkinObjects, RowImagesConvertAndCopy) {
    MskdMyImg* bytes = kfvideomskd_CreateImg(nullptr, 5, 2, 8, 1);
    MskdMyImg* words = kfvideomskd_CreateImg(nullptr, 5, 2, 32, 1);
    ASSERT_TRUE(bytes && words);
    EXPECT_EQ(bytes->pitch, 8);
    bytes->rows[1][4] = 200;
    kfvideomskd_U1to_I32(bytes, words);
    // Rows of 32-bit elements have no padding at this width, so row 1, column 4 is element 5 + 4.
    EXPECT_EQ(reinterpret_cast<int32_t*>(words->data)[9], 200);
    MskdMyImg* copy = kfvideomskd_CopyImg(nullptr, bytes);
    ASSERT_TRUE(copy);
    // Cleared first, so that the 200 below can come only from the conversion back.
    copy->rows[1][4] = 0;
    kfvideomskd_I32to_U1(words, copy);
    EXPECT_EQ(copy->rows[1][4], 200);
    // The target had 8 bits per pixel and takes over the 32 of the source; its row pointers must
    // then lead into its new data.
    EXPECT_EQ(kfvideomskd_CopyImg2(nullptr, copy, words), 0);
    EXPECT_EQ(copy->depth, 32);
    EXPECT_EQ(copy->rows[1], copy->data + copy->pitch);
    // Takes the address of the pointer so that it can be set to null.
    for (MskdMyImg** image : {&bytes, &words, &copy}) kfvideomskd_ReleaseImg(nullptr, image);
    EXPECT_EQ(copy, nullptr);
}

TEST(SkinObjects, ViewsShareTheirPixels) {
    MskdMsk mask{}, copy{};
    ASSERT_EQ(kfvideomskd_MskCreate(nullptr, &mask, 5, 3), 0);
    EXPECT_EQ(mask.pitch, 8);
    // With a pitch of 8 this is row 1, column 1.
    mask.data[9] = 7;
    ASSERT_EQ(kfvideomskd_MskCpy(nullptr, &mask, &copy), 0);
    EXPECT_EQ(copy.data[9], 7);
    // Its region of 1, 1, 2, 2 has no place in a row image: the view covers the full 5 x 3 pixels,
    // and a mask made from it again has an empty region.
    const MskdMask region{mask.data, 8, 5, 3, 1, 1, 2, 2};
    for (const MskdMyImg& view : {kfvideomskd_MyMaskToMyImg(&mask), kfvideomskd_MaskToMyImg(&region)}) {
        EXPECT_EQ(view.data, mask.data);
        EXPECT_TRUE(view.width == 5 && view.size == 24 && view.channels == 1 && view.depth == 8);
        for (const MskdMsk& back : {kfvideomskd_MyImgToMyMask(&view), kfvideomskd_TranToMyMask(&view)})
            EXPECT_TRUE(back.data == mask.data && back.pitch == 8 && back.height == 3);
        EXPECT_EQ(kfvideomskd_MyImgToMask(&view).right, 0);
    }
    EXPECT_EQ(kfvideomskd_MyImgToMask(nullptr).data, nullptr);
    kfvideomskd_MskRelease(nullptr, &mask);
    kfvideomskd_MskRelease(nullptr, &copy);
    EXPECT_EQ(copy.data, nullptr);
    kfvideomskd_MskRelease(nullptr, nullptr);

    // 4 x 2 x 3 bins make 24 counters, of which 23 is the last. With no bins in one direction,
    // creation succeeds without allocating.
    MskdHist histogram{4, 2, 3, 0, nullptr}, empty{0, 2, 3, 0, nullptr};
    ASSERT_EQ(kfvideomskd_HistCreate(nullptr, &histogram), 0);
    histogram.data[23] = 1;
    kfvideomskd_HistRelease(nullptr, &histogram);
    EXPECT_EQ(histogram.data, nullptr);
    EXPECT_EQ(kfvideomskd_HistCreate(nullptr, &empty), 0);
    EXPECT_EQ(empty.data, nullptr);
}

TEST(SkinObjects, PicturesAndRowsExchangePixels) {
    MskdImg picture{};
    ASSERT_EQ(kfvideomskd_ImgCreate(nullptr, &picture, MSKD_BGR, 5, 2), 0);
    MskdMyImg *rows = kfvideomskd_CreateImg(nullptr, 5, 2, 8, 3),
              *other = kfvideomskd_CreateImg(nullptr, 5, 2, 8, 1);
    ASSERT_TRUE(rows && other);
    // Byte 14 is the last one of the second row before the padding.
    picture.plane[0][picture.pitch[0] + 14] = 9;
    ASSERT_EQ(kfvideomskd_KSE2RAWImg(&picture, rows), 0);
    EXPECT_EQ(rows->rows[1][14], 9);
    rows->rows[0][0] = 8;
    ASSERT_EQ(kfvideomskd_RAWImg2KSE(rows, &picture), 0);
    EXPECT_EQ(picture.plane[0][0], 8);
    // One channel can't take three, in either direction.
    EXPECT_EQ(kfvideomskd_KSE2RAWImg(&picture, other), MSKD_INVALID);
    EXPECT_EQ(kfvideomskd_RAWImg2KSE(other, &picture), MSKD_INVALID);

    MskdMyImg* words = kfvideomskd_CreateImg(nullptr, 5, 2, 32, 1);
    auto* const elements = reinterpret_cast<int32_t*>(words->data);
    other->rows[0][1] = 100;
    other->rows[0][2] = 101;
    // Old values show what the threshold leaves alone: 100 doesn't exceed it, so the 3 stays,
    // while 101 turns into 255.
    elements[1] = elements[2] = 3;
    U1to_I32_Thres(other, words, 100);
    EXPECT_EQ(elements[1], 3);
    EXPECT_EQ(elements[2], 255);
    kfvideomskd_ImgRelease(nullptr, &picture);
    for (MskdMyImg** image : {&rows, &other, &words}) kfvideomskd_ReleaseImg(nullptr, image);
}

}  // namespace
