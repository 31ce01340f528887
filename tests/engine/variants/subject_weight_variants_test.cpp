/*
 * Takes a portrait whose blur levels are finished through two refiners and reads the subject
 * weights they leave, for blur methods 0 and 2. A Rendered prepares the fixture, builds the blur
 * map and copies its levels to the depth map's size; the test then sets what its refiner needs and
 * runs it on those levels. refineBlurMapGFb needs a window and a mask given through
 * refocusSetAuxPointers beforehand, refineBlurMapGF3b a silhouette in segMask, with further
 * regions as an argument.
 */
#include "engine/variants/subject_weight_variants.h"

#include "engine/refocus/level_map.h"
#include "engine/refocus/portrait_fixture.h"

namespace tov {
namespace {

using test::filled;
using test::paint;
using test::Portrait;

/// A portrait whose levels are made, ready to be refined once more.
struct Rendered {
    explicit Rendered(int method, bool focusOnPerson = true) {
        for (const __tag_rect& part : {Portrait::kHead, Portrait::kBody}) paint(silhouette, part, 255);
        r.settings.refocusMethod = method;
        EXPECT_EQ(p.prepare(r), Status::ok);
        // The focus is read from the normalised depth, at (160, 200) on the person or (20, 20) on
        // the wall, so this has to follow prepare.
        const uint8_t focus = focusOnPerson ? r.depthNorm.row(200)[160] : r.depthNorm.row(20)[20];
        EXPECT_EQ((method == 2 ? buildBlurMapTP : buildBlurMapDefault)(r, focus), Status::ok);
        // The finished levels at the depth map's size.
        for (int y = 0; y < Portrait::kHeight; ++y)
            for (int x = 0; x < Portrait::kWidth; ++x)
                levels.row(y)[x] = r.blurLevelMap.row(
                    y * r.blurLevelMap.rows / Portrait::kHeight)[x * r.blurLevelMap.cols / Portrait::kWidth];
        // Points at this object's own member, so a copied Rendered would still refer to the
        // original's face.
        r.faces = {&p.face, 1};
        r.segMaskRect = {0, 0, Portrait::kWidth, Portrait::kHeight};
    }
    int weight(int x, int y) const { return r.subjectWeight.row(y)[x]; }

    Portrait p;
    RefocusObject r;
    ImageMat silhouette = filled(Portrait::kHeight, Portrait::kWidth, kU8, 0);
    ImageMat levels = filled(Portrait::kHeight, Portrait::kWidth, kU8, 0);
};

TEST(SubjectWeightVariants, TakeTheCallersWindow) {
    const __tag_rect window{100, 40, 220, 200};
    ImageMat whole = filled(80, 60, kU8, 0), wrong = filled(80, 60, kU8, 0);
    for (int y = 0; y < 80; ++y)
        for (int x = 0; x < 60; ++x) {
            // The mask has half the window's resolution: mask pixel (30, 30) stands for map pixel
            // (160, 100), as 100 + 2 * 30 = 160 and 40 + 2 * 30 = 100.
            const int mapX = window.left + 2 * x, mapY = window.top + 2 * y;
            const auto in = [&](const __tag_rect& r) {
                return mapX >= r.left && mapX < r.right && mapY >= r.top && mapY < r.bottom;
            };
            whole.row(y)[x] = in(Portrait::kHead) || in(Portrait::kBody) ? 255 : 0;
        }
    for (const int method : {0, 2}) {
        Rendered s(method);
        refocusSetAuxPointers(s.r, &window, &whole);
        ASSERT_EQ(refineBlurMapGFb(s.r, s.levels.plane()), Status::ok);
        EXPECT_TRUE(s.r.faceRefinedFlag);
        EXPECT_GT(s.weight(160, 100), 240);
        EXPECT_LT(s.weight(110, 100), 15);
        EXPECT_EQ(s.weight(160, 220), 0) << "in focus, but outside the window";

        // With the focus on the wall, the same window and mask must give the person no weight and
        // leave the face flag false.
        Rendered wall(method, false);
        refocusSetAuxPointers(wall.r, &window, &whole);
        ASSERT_EQ(refineBlurMapGFb(wall.r, wall.levels.plane()), Status::ok);
        EXPECT_FALSE(wall.r.faceRefinedFlag);
        EXPECT_EQ(wall.weight(160, 100), 0);
    }
    Rendered s(0);
    EXPECT_EQ(refineBlurMapGFb(s.r, s.levels.plane()), Status::invalid);
    // One column past the map's right edge: such a window is refused, not clipped.
    const __tag_rect outside{200, 40, Portrait::kWidth + 1, 200};
    refocusSetAuxPointers(s.r, &outside, &whole);
    EXPECT_EQ(refineBlurMapGFb(s.r, s.levels.plane()), Status::invalid);
}

TEST(SubjectWeightVariants, KeepOtherRegionsSharp) {
    for (const int method : {0, 2}) {
        Rendered s(method);
        s.r.faces = {};
        const __tag_rect chest{110, 150, 210, 230}, wall{10, 10, 60, 60};
        EXPECT_EQ(refineBlurMapGF3b(s.r, {&chest, 1}, s.levels.plane()), Status::invalid) << "no silhouette";
        s.r.segMask = &s.silhouette;
        const __tag_rect others[] = {chest, wall};
        ASSERT_EQ(refineBlurMapGF3b(s.r, others, s.levels.plane()), Status::ok);
        EXPECT_GT(s.weight(160, 190), 240);
        // The wall is among the regions asked for, but the focus is on the person.
        EXPECT_EQ(s.weight(30, 30), 0);
        EXPECT_EQ(s.weight(160, 100), 0) << "no face, nothing to refine";

        // With a face and no further regions, the head that stayed at 0 above must now get its
        // weight.
        s.r.faces = {&s.p.face, 1};
        ASSERT_EQ(refineBlurMapGF3b(s.r, {}, s.levels.plane()), Status::ok);
        EXPECT_GT(s.weight(160, 100), 240);
    }
}

}  // namespace
}  // namespace tov
