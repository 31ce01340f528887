/*
 * Puts small near patches beside a head and on an arm, runs the refinement, and asks whether the
 * middle of each patch is still near. Colour, brightness, masks and the shape of the scene decide
 * what is erased, so each test varies one of them. The fixture empties the person mask, which
 * leaves the decision to colour and size until a test paints the mask again. The skin medians and
 * the rectangles around a face are also tested on their own.
 */
#include "engine/variants/face_refine.h"

#include <gtest/gtest.h>

#include "face_planes.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::FacePlanes;
using test::paint;

constexpr ChromaPair kSkinColour{179, 83};

/// Near specks beside the head: the first one is erased as a patch of its band of levels, the others are too
/// small for that. An arm with a patch on another level.
constexpr MatRect kPatch{240, 110, 5, 5}, kSpeck{240, 140, 3, 3}, kLargerSpeck{240, 170, 5, 3};
// The arm touches the head's right edge at column 360. The patch on it is at level 95, which
// isNear() still counts as near, and the hand is the outer end of the arm.
constexpr MatRect kArm{360, 120, 35, 11}, kOnArm{375, 123, 5, 5}, kHand{385, 120, 10, 11};

struct Person : FacePlanes {
    Person() {
        for (const MatRect& r : {kPatch, kSpeck, kLargerSpeck, kArm}) paint(map, r, kNear);
        paint(map, kOnArm, 95);
        matSetTo(luma, {{150}});
        // The first channel takes v and the second u.
        paint(chroma, {280, 100, 80, 100}, kSkinColour.v, kSkinColour.u);
        matSetTo(person, {});
    }
    Status refine(QcvParallelPool* pool = nullptr) {
        return faceRegionRefineOld(pool, scene(), person.plane(), map.plane());
    }
    Status refine2(const MatRect& hole) {
        ImageMat holes;
        matCreate(holes, 480, 640, kU8);
        matSetTo(holes, {});
        // An empty rectangle means no holes, and there is then nothing to wrap and paint.
        if (hole.width) paint(holes, hole, 255);
        return faceRegionRefineOld2(nullptr, scene(), person.plane(), holes.plane(), map.plane());
    }
    // Looks only at the middle pixel. The limit of 120 lies between the near level 60 and the
    // wall's 200.
    bool isNear(const MatRect& r) const { return level(r.x + r.width / 2, r.y + r.height / 2) < 120; }

  private:
    RefineScene scene() const {
        return {{luma.plane(), chroma.plane<ChromaPair>()}, Faces(&face, 1), kNear, kFar};
    }
};

TEST(FaceRefine, PutsSpecksOntoTheWall) {
    test::Pool workers;
    Person p;
    ASSERT_EQ(p.refine(workers), Status::ok);
    EXPECT_FALSE(p.isNear(kPatch));
    EXPECT_FALSE(p.isNear(kSpeck));
    EXPECT_TRUE(p.isNear(kLargerSpeck));
    EXPECT_TRUE(p.isNear(kHand));
    EXPECT_FALSE(p.isNear(kOnArm));
    EXPECT_TRUE(p.isNear({300, 120, 40, 40})) << "the face";

    Person skin;
    // This strip lies behind all three specks beside the head. With the face's colour and
    // brightness they stay.
    paint(skin.chroma, {230, 100, 20, 80}, kSkinColour.v, kSkinColour.u);
    ASSERT_EQ(skin.refine(), Status::ok);
    EXPECT_TRUE(skin.isNear(kPatch));
    EXPECT_TRUE(skin.isNear(kSpeck));

    Person shadow;  // of that colour, but less than half as bright as the face
    paint(shadow.chroma, {230, 100, 20, 80}, kSkinColour.v, kSkinColour.u);
    // Half of the face's 150 is 75, so 74 is just too dark to count as its skin.
    paint(shadow.luma, {230, 100, 20, 80}, 74);
    ASSERT_EQ(shadow.refine(), Status::ok);
    EXPECT_FALSE(shadow.isNear(kPatch));
}

TEST(FaceRefine, MeasuresOnlySkin) {
    for (const bool half : {false, true}) {
        Person p;
        // Hair fills 60 of the 100 rows of the face, so a median over all its pixels would give a
        // luma of 40 instead of 150.
        paint(p.chroma, {280, 100, 80, 60}, 128, 128);  // hair
        paint(p.luma, {280, 100, 80, 60}, 40);
        ImageMat chroma;
        matCreate(chroma, 240, 320, kU8C2);
        for (int y = 0; y < 240; ++y)
            for (int x = 0; x < 320; ++x)
                chroma.row<ChromaPair>(y)[x] = p.chroma.row<ChromaPair>(2 * y)[2 * x];
        const SkinPicture picture{std::as_const(p.luma).plane(),
                                  std::as_const(half ? chroma : p.chroma).plane<ChromaPair>()};
        const SkinMedians m = faceSkinMedians(picture, p.face.rect);
        EXPECT_EQ(m.luma, 150);
        EXPECT_EQ(m.u, kSkinColour.u);
        EXPECT_EQ(m.v, kSkinColour.v);
        // The wall has neutral chroma, so no pixel qualifies and the luma comes out as 255.
        EXPECT_EQ(faceSkinMedians(picture, {10, 10, 90, 90}).luma, 255) << "no skin";
    }
}

TEST(FaceRefine, MasksDecideAboutLargeParts) {
    Person inMask, second, hole;
    // A mask value of 1 is enough to keep the patch on the arm, which the first test sees erased.
    paint(inMask.person, kArm, 1);
    ASSERT_EQ(inMask.refine(), Status::ok);
    EXPECT_TRUE(inMask.isNear(kOnArm));

    ASSERT_EQ(second.refine2({}), Status::ok);
    // The variant with a hole mask also erases the 5 x 3 speck that the other one leaves.
    EXPECT_FALSE(second.isNear(kLargerSpeck));
    EXPECT_TRUE(second.isNear(kHand));
    paint(hole.person, kArm, 1);
    // The hole wins over the person mask, which covers the arm here as well.
    ASSERT_EQ(hole.refine2(kArm), Status::ok);
    EXPECT_FALSE(hole.isNear(kHand));
}

TEST(FaceRefine, GivesUpOnStrangeScenes) {
    // Together with the fixture's arm this makes three or four strips beside the head. With four,
    // the map is left as it is and even the patch stays.
    for (const int more : {2, 3}) {
        Person arms;
        for (int i = 0; i < more; ++i) paint(arms.map, {360, 140 + 20 * i, 35, 11}, FacePlanes::kNear);
        ASSERT_EQ(arms.refine(), Status::ok);
        EXPECT_EQ(arms.isNear(kPatch), more == 3);
    }
    Person two, full;
    paint(two.map, {230, 10, 20, 60}, FacePlanes::kNear);
    ASSERT_EQ(two.refine(), Status::ok);
    EXPECT_TRUE(two.isNear(kPatch)) << "two near things";
    paint(full.map, {220, 30, 200, 240}, FacePlanes::kNear);
    // Painted last, since the large near area would cover it. The level 95 has to survive exactly.
    paint(full.map, kPatch, 95);
    ASSERT_EQ(full.refine(), Status::ok);
    EXPECT_EQ(full.level(242, 112), 95) << "near all over";
}

TEST(FaceRefine, LargeFacesHaveLargePatches) {
    constexpr MatRect kStrip{150, 200, 4, 60};
    for (const bool large : {false, true}) {
        Person p;
        paint(p.map, kStrip, FacePlanes::kNear);
        // The strip is 4 x 60 pixels in both runs and only the face's rectangle changes. It is
        // erased beside a face 200 pixels wide and kept beside one of 80.
        p.face.rect = large ? __tag_rect{220, 100, 420, 300} : __tag_rect{180, 200, 260, 300};
        ASSERT_EQ(p.refine(), Status::ok);
        EXPECT_EQ(p.isNear(kStrip), !large);
    }
}

TEST(FaceRefine, RegionsFollowTheHead) {
    // The face is 80 x 100. The box adds half a face on each side, and a whole one where the head
    // points: for Head::up it starts at 200 - 100 and is 250 high, for Head::left it starts at 200
    // - 80 and is 200 wide.
    const struct {
        Head head;
        MatRect box;
    } cases[] = {{Head::up, {160, 100, 160, 250}},
                 {Head::left, {120, 150, 200, 200}},
                 {Head::right, {160, 150, 200, 200}},
                 {Head::down, {160, 150, 160, 250}},
                 {Head::unknown, {160, 150, 160, 200}}};
    for (const auto& c : cases) {
        // The picture of 340 x 365 is small enough to cut some boxes: for Head::right 160 + 200
        // ends at 340, so the width is 180, and for Head::down 150 + 250 ends at 365.
        const auto [box, padded] = faceRegionRects({{200, 200, 280, 300}, c.head}, {340, 365});
        EXPECT_EQ(box.x, c.box.x);
        EXPECT_EQ(box.y, c.box.y);
        EXPECT_EQ(box.width, std::min(c.box.width, 340 - c.box.x));
        EXPECT_EQ(box.height, std::min(c.box.height, 365 - c.box.y));
        EXPECT_EQ(padded.x, c.box.x - 20);
        // The margin of 20 is added to the box that has already been cut, and then cut again at
        // the picture's edge.
        EXPECT_EQ(padded.x + padded.width, std::min(box.x + box.width + 20, 340));
        EXPECT_EQ(padded.y + padded.height, std::min(box.y + box.height + 20, 365));
    }
}

TEST(FaceRefine, ReportsMissingMemory) {
    test::failEachAllocation([](auto fromHere) {
        Person p;
        fromHere();
        return p.refine();
    });
}

}  // namespace
}  // namespace tov
