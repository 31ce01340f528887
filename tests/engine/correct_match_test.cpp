/*
 * Feeds hand-painted disparity maps to correctMatch() and checks single pixels afterwards. Request
 * fills a context and a matching result with a plain wall; a test paints near objects, copies that
 * state into the second map where needed, adds the error to be repaired, and runs correct(). The
 * pixel it reads lies well inside the painted patch, so soft edges don't matter.
 */
#include "engine/correct_match.h"

#include <gtest/gtest.h>

#include "engine/work_images.h"
#include "support/scene/scene.h"

namespace tov {
namespace {

// Lower levels are nearer to the camera.
constexpr int kWall = 200, kNear = 40;

// The part is a window onto the pixels of m rather than a copy, which is why filling it changes m.
void paint(ImageMat& m, MatRect r, int level) {
    ImageMat part;
    matWrapRoi(part, m, r);
    matSetTo(part, {{static_cast<double>(level)}});
}

/// A request that has been matched: a gray picture of a wall, with structure everywhere.
struct Request {
    Request(int width, int height) {
        matched.nextNumD = 64;
        for (ImageMat* const m : {&c.mainLumaPlane, &matched.disparity, &matched.texture})
            matCreate(*m, height, width, kU8);
        matCreate(c.mainChromaPlane, height, width, kU8C2);
        matCreate(c.mainColorImage, height, width, kU8C3);
        matCreate(matched.confidence, height, width, kS32);
        matSetTo(c.mainLumaPlane, {{100}});
        matSetTo(c.mainChromaPlane, {{128, 128}});
        matSetTo(c.mainColorImage, {{100, 100, 100}});
        matSetTo(matched.texture, {{30}});
        matSetTo(matched.confidence, {{4096}});
        matSetTo(matched.disparity, {{kWall}});
    }
    void correct() {
        PersonStages nobody(c);
        correct({}, nobody);
    }
    void correct(const SubjectLists& people, PersonStages& person) {
        // An ASSERT in a helper leaves just the helper, so after a failure here the test still
        // goes on to its own checks.
        MatchCorrections corrections;
        ASSERT_EQ(correctMatch(c, people, person, 0, matched, corrections), Status::ok);
    }

    TovZvkContext c;
    MatchingStageOutput matched;
};

// Exposures merged into one frame leave lamps without structure, and matching errs there.
TEST(CorrectMatch, PutsLampsOfMergedFramesBackOntoTheirWall) {
    constexpr int kGuessed = 45;
    for (const bool anyAngle : {false, true})
        for (const bool merged : {false, true}) {
            Request r(400, 300);
            r.c.requestAtAnyAngle = anyAngle;
            r.c.hdrInputFlag = merged;
            paint(r.matched.disparity, {0, 150, 200, 150}, kNear);
            // Copied before the wrong patch goes in, so the second map still shows wall where the
            // lamp is.
            ASSERT_EQ(matCopyTo(r.matched.disparity, r.matched.second), Status::ok);
            paint(r.c.mainLumaPlane, {300, 200, 20, 20}, 255);
            // The wrong patch covers 9 of the lamp's 20 columns, at a level close to the near
            // object's 40. The pixel read below, (305, 210), lies in both lamp and patch.
            paint(r.matched.disparity, {302, 200, 9, 20}, kGuessed);
            r.correct();
            EXPECT_EQ(r.matched.disparity.row(210)[305], merged ? kWall : kGuessed) << anyAngle;
        }
}

// Bars hang from the top, and beside them stands something near with a gap, which matching has closed.
TEST(CorrectMatch, OpensGapsThatTheDepthCameraSees) {
    for (const bool measured : {false, true}) {
        Request r(1008, 756);
        for (int i = 0; i < 5; ++i) paint(r.matched.disparity, {280 + 40 * i, 0, 10, 110}, kNear);
        paint(r.matched.disparity, {20, 300, 200, 300}, kNear);
        ASSERT_EQ(matCopyTo(r.matched.disparity, r.matched.second), Status::ok);
        DepthCamera& camera = r.c.depthCam;
        // The depth image is painted in both rounds; this flag alone decides whether it may open
        // the gap.
        camera.depthPriorUsable = measured;
        camera.depthDisparityScale = 1000;
        matCreate(camera.depth, 756, 1008, kU16);
        matSetTo(camera.depth, {{2300}});
        paint(camera.depth, {20, 300, 200, 300}, 600);
        // The gap spans columns 80 to 139 and rows 400 to 449. Of the two pixels read below, row
        // 425 lies in it, and row 500 lies beneath it on the near object, which must stay.
        paint(camera.depth, {80, 400, 60, 50}, 0);
        r.correct();
        EXPECT_EQ(r.matched.disparity.row(425)[110], measured ? kWall : kNear);
        EXPECT_EQ(r.matched.disparity.row(500)[110], kNear);
    }
}

// Close to the camera, the chest lies several steps of matching behind the face. It's a part of the person
// all the same, and what was mistaken for wall there comes back.
TEST(CorrectMatch, KeepsTheChestWithTheFace) {
    constexpr int kWidth = 800, kHeight = 600, kChin = 320, kChest = kNear + 4 * 4;
    // Declared before the request, which keeps pointers to its images, and therefore destroyed
    // after it.
    const scene::Shot shot = photograph(scene::portraitRoom(), scene::phoneRig(kWidth, kHeight));
    Request r(kWidth, kHeight);
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            if (shot.depth[static_cast<size_t>(y * kWidth + x)] < 1200)
                r.matched.disparity.row(y)[x] = y < kChin ? kNear : kChest;
    // The mistaken wall covers 24 by 24 pixels from (370, 370), so (382, 382) is its middle. It
    // should return to the chest's 40 + 16 = 56.
    paint(r.matched.disparity, {370, 370, 24, 24}, kWall);
    ASSERT_EQ(matCopyTo(r.matched.disparity, r.matched.second), Status::ok);

    TovZvkContext& c = r.c;
    c.requestMainImage = &shot.main.image;
    c.requestAuxImage = &shot.aux.image;
    c.workWidth = kWidth;
    c.workHeight = kHeight;
    c.segModelId = 60;
    c.faces.faceCount = 1;
    c.faces.face[0] = {{344, 240, 424, 312}, Head::up};
    // The order counts: the work images come first, then the segmentation is prepared, then it is
    // told about the faces, and only then can the correction ask for the person.
    ASSERT_EQ(zvkPrepareRectifyInput(c, 0), Status::ok);
    PersonStages person(c);
    ASSERT_EQ(person.zvkPortraitSegPrepare(), Status::ok);
    ASSERT_EQ(person.imagesAreReady(c.faces.faces(), {}, 0), Status::ok);
    r.correct({c.faces.faces(), {}, {}}, person);
    EXPECT_NEAR(r.matched.disparity.row(382)[382], kChest, 4);
}

}  // namespace
}  // namespace tov
