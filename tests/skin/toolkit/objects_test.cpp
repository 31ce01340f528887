#include "tovalin/skin_objects.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/fail.h"

namespace {

TEST(SkinObjects, ImagesAreLaidOutByFormat) {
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
        EXPECT_EQ(a.plane[0], nullptr);
    }
    MskdImg unknown{};
    EXPECT_EQ(kfvideomskd_ImgCreate(nullptr, &unknown, 17, 5, 5), MSKD_UNSUPPORTED);
    EXPECT_EQ(unknown.width, 5);
}

TEST(SkinObjects, CopiesKeepTheRowsOfBothSides) {
    std::vector<uint8_t> wide(3 * 20), narrow(3 * 5 + 1, 9);
    for (size_t i = 0; i < wide.size(); ++i) wide[i] = static_cast<uint8_t>(i);
    const MskdImg from{MSKD_NV21, 5, 3, {wide.data(), wide.data()}, {20, 20}};
    MskdImg to{MSKD_NV21, 5, 3, {narrow.data(), narrow.data()}, {5, 5}};
    std::vector<uint8_t> chroma(4);
    to.plane[1] = chroma.data();
    ASSERT_EQ(kfvideomskd_ImgCpy(&from, &to), 0);
    EXPECT_EQ(narrow[5], 20);
    EXPECT_EQ(narrow[14], 44);
    EXPECT_EQ(narrow[15], 9);
}

TEST(SkinObjects, FacesAreCopiedWholeOrCanBeReleased) {
    __tag_rect rects[] = {{1, 2, 3, 4}, {5, 6, 7, 8}};
    __tag_point eye[] = {{9, 9}, {10, 9}};
    MskdPoints points[] = {{nullptr, 0}, {eye, 2}};
    const MskdFaceInfo faces{rects, nullptr, points, 2};
    for (int n = 1;; ++n) {
        MskdFaceInfo copy{};
        tov::test::FailAllocation fail(n);
        const int32_t status = kfvideomskd_FaceinfoCpy(nullptr, &faces, &copy);
        if (!fail.happened()) {
            ASSERT_EQ(status, 0);
            EXPECT_EQ(copy.rects[1].bottom, 8);
            EXPECT_EQ(copy.angles[1], 0);
            EXPECT_EQ(copy.points[1].points[1].x, 10);
            kfvideomskd_FaceinfoRelease(nullptr, &copy);
            break;
        }
        EXPECT_EQ(status, MSKD_NO_MEMORY);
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
    EXPECT_EQ(reinterpret_cast<int32_t*>(words->data)[9], 200);
    MskdMyImg* copy = kfvideomskd_CopyImg(nullptr, bytes);
    ASSERT_TRUE(copy);
    copy->rows[1][4] = 0;
    kfvideomskd_I32to_U1(words, copy);
    EXPECT_EQ(copy->rows[1][4], 200);
    EXPECT_EQ(kfvideomskd_CopyImg2(nullptr, copy, words), 0);
    EXPECT_EQ(copy->depth, 32);
    EXPECT_EQ(copy->rows[1], copy->data + copy->pitch);
    for (MskdMyImg** image : {&bytes, &words, &copy}) kfvideomskd_ReleaseImg(nullptr, image);
    EXPECT_EQ(copy, nullptr);
}

}  // namespace
