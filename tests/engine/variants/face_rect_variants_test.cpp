/*
 * Runs four variants of one correction on the same scene and pins down in which cases they differ.
 * The scene has a far spot inside the face and a near spot on the wall, and a correction counts as
 * done when each has taken the level around it. A table says which evidence a variant heeds, and
 * the tests change one plane at a time on a fresh scene, because the maps are corrected in place.
 * The rules for single pixels are also called directly, with chroma of full and of half size.
 */
#include "engine/variants/face_rect_variants.h"

#include <gtest/gtest.h>

#include "face_planes.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::FacePlanes;
using test::paint;
using Correct = Status (*)(QcvParallelPool*, const FaceEvidence&, const __tag_rect&, const MatchedDepth&);

/// A far spot in the face and a near one beside it, where there was little to match.
struct Spotted : FacePlanes {
    // The weak texture reaches 5 pixels beyond the near spot on every side. The far spot keeps the
    // strong texture of the fixture.
    Spotted() {
        paint(map, {318, 150, 6, 6}, kFar);
        paint(map, {230, 100, 6, 6}, kNear);
        paint(texture, {225, 95, 16, 16}, 5);
    }
    /// Which of the two spots have gone.
    std::pair<bool, bool> corrected(Correct correct) {
        EXPECT_EQ(correct(nullptr, evidence(), area, depth()), Status::ok);
        // The first value is for the spot in the face, the second for the one on the wall.
        return {level(320, 152) == kNear, level(232, 102) == kFar};
    }
};
constexpr std::pair kBoth{true, true}, kNeither{false, false};

constexpr struct {
    const char* name;
    Correct correct;
    // Each flag tells whether the matching change below stops the variant: an edge plane of 255, a
    // person mask of only 195, or labels everywhere.
    bool heedsEdge, needsSurePerson, readsLabels;
} kVariants[] = {{"present", correctFaceRectDisparity, true, true, true},
                 {"mid", correctFaceRectDisparityMid, false, true, true},
                 {"alt", correctFaceRectDisparityAlt, false, false, true},
                 {"old", correctFaceRectDisparityOld, false, false, false}};

TEST(FaceRectVariants, BringSpotsBackInDifferentCases) {
    for (const auto& v : kVariants) {
        SCOPED_TRACE(v.name);
        EXPECT_EQ(Spotted().corrected(v.correct), kBoth);

        Spotted softEdge;
        matSetTo(softEdge.edge, {{255}});
        EXPECT_EQ(softEdge.corrected(v.correct), v.heedsEdge ? kNeither : kBoth);

        Spotted unsure;
        paint(unsure.person, {280, 100, 80, 100}, 195);
        paint(unsure.person, {240, 200, 160, 280}, 195);
        // With a mask of 195 no variant fills the spot in the face. The spot on the wall still
        // goes in the variants that do not need a sure person.
        EXPECT_EQ(unsure.corrected(v.correct), std::pair(false, !v.needsSurePerson));

        Spotted labelled;
        matSetTo(labelled.labels, {{kFaceSolid}});
        EXPECT_EQ(labelled.corrected(v.correct), v.readsLabels ? kNeither : kBoth);
    }
}

TEST(FaceRectVariants, TheOldOneLeavesFacesBesideNearThings) {
    constexpr MatRect kMedium[] = {
        {205, 30, 14, 14}, {235, 30, 14, 14}, {265, 30, 14, 14}, {295, 30, 14, 14}};
    const struct {
        const char* what;
        std::vector<MatRect> things;
        int level;
        // Only the spot in the face is judged. One thing of 30 x 30 or four of 14 x 14 at the
        // face's level stop the correction, while three small ones, or a large one at level 130,
        // do not.
        bool corrects;
    } cases[] = {{"a large one", {{205, 30, 30, 30}}, 60, false},
                 {"a large one farther away", {{205, 30, 30, 30}}, 130, true},
                 {"four of medium size", {kMedium, kMedium + 4}, 60, false},
                 {"three", {kMedium, kMedium + 3}, 60, true},
                 {"its own hair, outside the mask", {{210, 60, 230, 40}}, 60, false}};
    for (const auto& c : cases) {
        Spotted s;
        for (const MatRect& r : c.things) paint(s.map, r, c.level);
        EXPECT_EQ(s.corrected(correctFaceRectDisparityOld).first, c.corrects) << c.what;
    }
}

TEST(FaceRectVariants, RulesFindSkinInEitherChroma) {
    constexpr ChromaPair kSkinColour{179, 83};
    for (const bool half : {false, true}) {
        Spotted s;
        paint(s.luma, {230, 100, 6, 6}, 150);
        ImageMat chroma, far, near;
        matCreate(chroma, half ? 240 : 480, half ? 320 : 640, kU8C2);
        matSetTo(chroma, {{128, 128}});
        // In the half-size plane the pixel (116, 51) stands for the luma pixels 232 and 233 in
        // rows 102 and 103. That is why (233, 103) is doubted below only with half chroma, and
        // (234, 102) in neither case.
        chroma.row<ChromaPair>(half ? 51 : 102)[half ? 116 : 232] = kSkinColour;
        // The far and near planes have the size of the area, 240 x 270, and not that of the
        // picture.
        matCreate(far, 270, 240, kU8);
        matCreate(near, 270, 240, kU8);
        matSetTo(far, {{FacePlanes::kFar}});
        matSetTo(near, {{FacePlanes::kNear}});
        FaceEvidence e = s.evidence();
        // evidence() refers to the fixture's own chroma, so it is replaced by the plane made here.
        e.chroma = std::as_const(chroma).plane<ChromaPair>();
        (half ? faceRectPixelRulesHalf : faceRectPixelRulesFull)(e, s.area, {60, 200}, far.plane(),
                                                                 near.plane(), s.depth());
        EXPECT_EQ(s.level(232, 102), FacePlanes::kFar);
        EXPECT_EQ(s.weight(232, 102), 2048u) << "skin may belong to the person after all";
        EXPECT_EQ(s.weight(233, 103), half ? 2048u : 4096u);
        EXPECT_EQ(s.weight(234, 102), 4096u);
    }
}

TEST(FaceRectVariants, ReportMissingMemory) {
    for (const auto& v : kVariants) {
        SCOPED_TRACE(v.name);
        EXPECT_GT(test::failEachAllocation([&](auto fromHere) {
                      Spotted s;
                      fromHere();
                      return v.correct(nullptr, s.evidence(), s.area, s.depth());
                  }),
                  0);
    }
}

}  // namespace
}  // namespace tov
