/*
 * Runs the blending of a face from one depth map into another and looks at single pixels of the
 * target and of the mask of blended pixels. The fixture makes two maps that differ only in the
 * level of the head, and each test then changes one condition, such as that level, the head's
 * direction, the support or the size of the face. Blending writes into the maps, so each case
 * needs a fresh fixture.
 */
#include "engine/variants/face_blend.h"

#include <gtest/gtest.h>

#include "face_planes.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::FacePlanes;
using test::paint;

/// The target has the head too far away.
struct TwoMaps : FacePlanes {
    // The target is copied before its head is repainted, so the body and the wall agree in both
    // maps. A support of 7 everywhere is enough for blending, as the 6 in a later test is not.
    explicit TwoMaps(int headLevel) {
        EXPECT_EQ(matCopyTo(map, target), Status::ok);
        paint(target, {280, 100, 80, 100}, headLevel);
        matCreate(blended, 480, 640, kU8);
        matCreate(support, 480, 640, kU8);
        matSetTo(blended, {});
        matSetTo(support, {{7}});
    }
    Status blend(bool perFace = false) {
        return faceRegionBlendOld(nullptr, Faces(&face, 1), perFace,
                                  {map.plane(), support.plane(), target.plane(), blended.plane()});
    }
    /// Whether the middle of the face has come near.
    bool corrected() const {
        // Target and mask must tell the same story: a level below 70 exactly where the mask is
        // 255.
        EXPECT_EQ(target.row(150)[320] < FacePlanes::kNear + 10, blended.row(150)[320] == 255);
        return blended.row(150)[320] == 255;
    }
    ImageMat target, support, blended;
};

TEST(FaceBlend, TakesNearLevelsAcrossAJump) {
    const struct {
        int headLevel;
        // The head in the map is at 60, so jumps of 18 to 92 levels are taken over, while 17 and
        // 93 are just outside.
        bool corrected;
    } cases[] = {{77, false}, {78, true}, {130, true}, {152, true}, {153, false}, {200, false}};
    for (const auto& c : cases) {
        for (const bool perFace : {false, true}) {
            TwoMaps maps(c.headLevel);
            ASSERT_EQ(maps.blend(perFace), Status::ok);
            EXPECT_EQ(maps.corrected(), c.corrected) << c.headLevel;
        }
    }
    TwoMaps maps(130);
    ASSERT_EQ(maps.blend(), Status::ok);
    EXPECT_NEAR(maps.target.row(150)[281], (130 + FacePlanes::kNear) / 2, 10) << "half of it at the outline";
}

TEST(FaceBlend, LooksTowardsTheTopOfTheHead) {
    constexpr struct {
        Head head;
        int x, y;
    } kSpots[] = {
        {Head::up, 320, 40}, {Head::left, 232, 150}, {Head::right, 408, 150}, {Head::down, 320, 255}};
    for (const auto& head : kSpots) {
        TwoMaps maps(130);
        maps.face.head = head.head;
        for (const auto& s : kSpots) {
            // Each spot is near in the map and at 130 in the target, but only the one on the side
            // where the head points may be blended. The target was copied in the constructor, so
            // it has to be painted separately.
            paint(maps.map, {s.x - 10, s.y - 10, 20, 20}, FacePlanes::kNear);
            paint(maps.target, {s.x - 10, s.y - 10, 20, 20}, 130);
        }
        ASSERT_EQ(maps.blend(), Status::ok);
        for (const auto& s : kSpots)
            EXPECT_EQ(maps.blended.row(s.y)[s.x] == 255, s.head == head.head) << s.x << ", " << s.y;
    }
}

TEST(FaceBlend, NeedsSupportAndAFaceOfGoodSize) {
    TwoMaps doubtful(130), torn(130), large(130), small(130);
    matSetTo(doubtful.support, {{6}});
    // Four separate strips beside the head, in the map only. The target head stays at 130, a level
    // that is corrected when nothing else is wrong.
    for (int i = 0; i < 4; ++i) paint(torn.map, {360, 100 + 20 * i, 35, 11}, FacePlanes::kNear);
    large.face.rect = {260, 90, 377, 207};
    small.face.rect = {310, 140, 329, 159};
    for (TwoMaps* m : {&doubtful, &torn, &large, &small}) {
        ASSERT_EQ(m->blend(), Status::ok);
        EXPECT_FALSE(m->corrected());
    }
}

TEST(FaceBlend, ReportsMissingMemory) {
    test::failEachAllocation([](auto fromHere) {
        TwoMaps maps(130);
        fromHere();
        return maps.blend();
    });
}

}  // namespace
}  // namespace tov
