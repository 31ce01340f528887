#include "engine/correct_match.h"

#include <gtest/gtest.h>

namespace tov {
namespace {

void paint(ImageMat& m, MatRect r, int level) {
    ImageMat part;
    matWrapRoi(part, m, r);
    matSetTo(part, {{static_cast<double>(level)}});
}

// Exposures merged into one frame leave lamps without structure, and matching errs there.
TEST(CorrectMatch, PutsLampsOfMergedFramesBackOntoTheirWall) {
    constexpr int kWall = 200, kNear = 40, kGuessed = 45;
    for (const bool anyAngle : {false, true})
        for (const bool merged : {false, true}) {
            TovZvkContext c;
            c.requestAtAnyAngle = anyAngle;
            c.hdrInputFlag = merged;
            MatchingStageOutput matched;
            matched.nextNumD = 64;
            for (ImageMat* const m : {&c.mainLumaPlane, &matched.disparity, &matched.texture})
                matCreate(*m, 300, 400, kU8);
            matCreate(c.mainChromaPlane, 300, 400, kU8C2);
            matCreate(c.mainColorImage, 300, 400, kU8C3);
            matCreate(matched.confidence, 300, 400, kS32);
            matSetTo(c.mainLumaPlane, {{100}});
            matSetTo(c.mainChromaPlane, {{128, 128}});
            matSetTo(c.mainColorImage, {{100, 100, 100}});
            matSetTo(matched.texture, {{30}});
            matSetTo(matched.confidence, {{4096}});
            matSetTo(matched.disparity, {{kWall}});
            paint(matched.disparity, {0, 150, 200, 150}, kNear);
            ASSERT_EQ(matCopyTo(matched.disparity, matched.second), Status::ok);
            paint(c.mainLumaPlane, {300, 200, 20, 20}, 255);
            paint(matched.disparity, {302, 200, 9, 20}, kGuessed);

            PersonStages person(c);
            MatchCorrections corrections;
            ASSERT_EQ(correctMatch(c, {}, person, 0, matched, corrections), Status::ok);
            EXPECT_EQ(matched.disparity.row(210)[305], merged ? kWall : kGuessed) << anyAngle;
        }
}

}  // namespace
}  // namespace tov
