/*
 * Gives the correction two depth maps of one scene, the second at half size and with its own level
 * scale, and checks which pixels lose or gain weight. A thing beside the hip is near in the first
 * map, and the fixture's flag decides whether the second one agrees. Further tests move the second
 * map's range, open a gap in the person mask and add a face at another distance. Results are
 * written into the fixture's planes and read through level() and weight().
 */
#include "engine/variants/face_region_alt.h"

#include <gtest/gtest.h>

#include "face_planes.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::FacePlanes;
using test::paint;

/// Something beside the person's hip, below the face's surroundings, where there was little to match. The
/// other map has half the size and counts 64 matching levels from 3 on.
struct Hip : FacePlanes {
    // It touches the body's right edge at column 400 and reaches the bottom of the picture, but is
    // not in the person mask.
    static constexpr MatRect kThing{400, 340, 60, 140};

    explicit Hip(bool agreed) {
        paint(map, kThing, kNear);
        paint(texture, kThing, 8);
        matCreate(levels, 240, 320, kU8);
        // With the offset of 3 and 4 grey levels to each matching level, 47 means (47 + 3) * 4 =
        // 200, the wall, and 12 means (12 + 3) * 4 = 60, the person.
        matSetTo(levels, {{47}});
        // Head, body and thing are the rectangles of the large map with all numbers halved.
        paint(levels, {140, 50, 40, 50}, 12);
        paint(levels, {120, 100, 80, 140}, 12);
        if (agreed) paint(levels, {200, 170, 30, 70}, 12);
    }
    Status correct(std::vector<Face> faces, QcvParallelPool* pool = nullptr) {
        const PeopleEvidence e{.pictures = {luma.plane(), chroma.plane<ChromaPair>(), person.plane()},
                               .plain = {},
                               .texture = texture.plane(),
                               .netMask = {},
                               .netMaskRect = {},
                               .faces = faces,
                               .extras = {},
                               .portraits = {},
                               .disparityRange = 64};
        return faceRegionMaskCorrectionAlt(pool, e, {levels.plane(), offset}, depth());
    }
    ImageMat levels;
    int offset = 3;
};

TEST(FaceRegionAlt, DoubtsWhatOneMapShows) {
    test::Pool workers;
    for (const bool agreed : {false, true}) {
        Hip hip(agreed);
        paint(hip.map, {318, 150, 6, 6}, FacePlanes::kFar);
        ASSERT_EQ(hip.correct({hip.face}, workers), Status::ok);
        // Without agreement the thing keeps its place but loses half of its weight. The wall,
        // where both maps agree, keeps all of it.
        EXPECT_EQ(hip.weight(430, 400), agreed ? 4096u : 2048u);
        EXPECT_EQ(hip.weight(100, 100), 4096u);
        EXPECT_NEAR(hip.level(320, 152), FacePlanes::kNear, 3) << "a spot in the face";
        EXPECT_EQ(hip.level(100, 100), FacePlanes::kFar);
    }
}

TEST(FaceRegionAlt, DoubtsWhatLiesOutsideOfEitherRange) {
    Hip beyondRange(true), halfPerson(false);
    // A level of 12 plus this offset is 0, so the second map cannot confirm the thing although it
    // was painted there.
    beyondRange.offset = -12;  // nothing is left of the near levels
    // A mask of 150 on the thing does not make up for the missing agreement.
    paint(halfPerson.person, Hip::kThing, 150);
    for (Hip* hip : {&beyondRange, &halfPerson}) {
        ASSERT_EQ(hip->correct({hip->face}), Status::ok);
        EXPECT_EQ(hip->weight(430, 400), 2048u);
    }
}

TEST(FaceRegionAlt, FillsGapsUpToThePicturesEdge) {
    Hip hip(true);
    paint(hip.person, {300, 470, 12, 10}, 0);  // between the legs
    // The gap is 20 levels nearer than the wall and touches the last row. It has to end exactly at
    // the wall's level, with four times the full weight.
    paint(hip.map, {300, 470, 12, 10}, FacePlanes::kFar - 20);
    ASSERT_EQ(hip.correct({hip.face}), Status::ok);
    EXPECT_EQ(hip.level(306, 478), FacePlanes::kFar);
    EXPECT_EQ(hip.weight(306, 478), 16384u);
}

TEST(FaceRegionAlt, DoubtsNothingWithFacesAtSeveralDistances) {
    Hip hip(false);
    // The second face lies on the wall, at 200 against 60 for the first. The maps still disagree
    // about the thing, yet its weight stays full.
    ASSERT_EQ(hip.correct({hip.face, {{20, 20, 80, 80}, Head::up}}), Status::ok);
    EXPECT_EQ(hip.weight(430, 400), 4096u);
}

TEST(FaceRegionAlt, ReportsMissingMemory) {
    test::failEachAllocation([](auto fromHere) {
        Hip hip(true);
        const std::vector<Face> faces{hip.face};
        fromHere();
        return hip.correct(faces);
    });
}

}  // namespace
}  // namespace tov
