/*
 * Checks which parts of a picture stay in focus when the blur map is built, with and without a
 * silhouette. Each test alters a Portrait, sets up a RefocusObject and calls refine, which
 * prepares the object, takes the focus from its normalized depth and runs one of the two builders.
 * The results are read from the object afterwards: subjectWeight in pixels of the depth map,
 * refinedArea and gatherWeights at twice that resolution.
 */
#include "engine/refocus/subject_weight.h"

#include "engine/refocus/level_map.h"
#include "engine/refocus/portrait_fixture.h"

namespace tov {
namespace {

using test::filled;
using test::paint;
using test::Portrait;

/// What the refinement made of a portrait.
struct Refined {
    int head, besideHead, farAway;  // in-focus weights
    int blend;                      // refinedArea at the head
    bool flag;
};

Refined refine(Portrait& p, RefocusObject& r, bool focusOnPerson = true) {
    // The object refers to the face inside the portrait, so the portrait has to outlive its use.
    r.faces = {&p.face, 1};
    EXPECT_EQ(p.prepare(r), Status::ok);
    // Read after prepare, which normalizes the depth. (160, 200) lies on the body, (20, 20) on the
    // wall.
    const uint8_t focus = focusOnPerson ? r.depthNorm.row(200)[160] : r.depthNorm.row(20)[20];
    EXPECT_EQ((r.settings.refocusMethod == 2 ? buildBlurMapTP : buildBlurMapDefault)(r, focus), Status::ok);
    const auto weight = [&](int x, int y) { return int{r.subjectWeight.row(y)[x]}; };
    // The head's middle is (160, 100), or (320, 200) in refinedArea. Its left edge is column 130,
    // so column 118 is 12 pixels beside it.
    return {weight(160, 100), weight(118, 100), weight(20, 100), r.refinedArea.row(200)[320],
            r.faceRefinedFlag};
}

TEST(SubjectWeight, KeepsAFaceInFocusSharp) {
    test::Pool pool;
    for (const int method : {0, 2})
        for (const bool withMask : {false, true})
            for (const float dofRange : {0.0f, 0.5f}) {
                SCOPED_TRACE(testing::Message()
                             << "method " << method << (withMask ? " with mask " : " ") << dofRange);
                Portrait p;
                // Half as large as the depth map each way; segMaskRect spreads it over the whole
                // map, so a mask may have a resolution of its own.
                ImageMat silhouette = filled(Portrait::kHeight / 2, Portrait::kWidth / 2, kU8, 0);
                for (const __tag_rect& part : {Portrait::kHead, Portrait::kBody})
                    paint(silhouette, {part.left / 2, part.top / 2, part.right / 2, part.bottom / 2}, 255);
                const auto settle = [&](RefocusObject& r) {
                    r.pool = pool;
                    r.settings.refocusMethod = method;
                    r.dofRangeChange = dofRange;
                    if (withMask) r.segMask = &silhouette;
                    r.segMaskRect = {0, 0, Portrait::kWidth, Portrait::kHeight};
                };
                RefocusObject near, far;
                settle(near);
                const Refined person = refine(p, near);
                EXPECT_GT(person.head, 240);
                EXPECT_LT(person.besideHead, 15);
                EXPECT_EQ(person.farAway, 0);
                EXPECT_EQ(person.blend, 255);
                EXPECT_EQ(person.flag, withMask);

                // With the focus on the wall, the same face and silhouette must not bring the
                // person back into focus.
                settle(far);
                const Refined wall = refine(p, far, false);
                EXPECT_EQ(wall.head, 0);
                EXPECT_EQ(wall.blend, 0);
                EXPECT_FALSE(wall.flag);
            }
}

TEST(SubjectWeight, TakesHairFromTheSilhouette) {
    // The depth map misses the top of the head.
    const __tag_rect hair{140, 51, 180, 60};
    Portrait p;
    // The picture shows the hair as bright as the person while its depth stays that of the wall.
    // Row 55, read below, lies within these 9 rows above the head.
    paint(p.luma, {4 * hair.left, 4 * hair.top, 4 * hair.right, 4 * hair.bottom}, 180);
    ImageMat silhouette = filled(Portrait::kHeight, Portrait::kWidth, kU8, 0);
    for (const __tag_rect& part : {Portrait::kHead, Portrait::kBody, hair}) paint(silhouette, part, 255);
    RefocusObject without, with;
    refine(p, without);
    with.segMask = &silhouette;
    with.segMaskRect = {0, 0, Portrait::kWidth, Portrait::kHeight};
    refine(p, with);
    EXPECT_LT(without.subjectWeight.row(55)[160], 30);
    EXPECT_GT(with.subjectWeight.row(55)[160], 150);

    // What is sharp hardly counts in the blur around it.
    const auto gatherWeight = [](const RefocusObject& r) {
        return r.gatherWeights.row<int16_t>(2 * 55)[2 * 160];
    };
    EXPECT_LT(2 * gatherWeight(with), gatherWeight(without));
}

/// Behind a fence the silhouette would tear it apart.
TEST(SubjectWeight, LeavesPeopleBehindLargeThingsAsTheyAre) {
    for (const bool fence : {false, true}) {
        Portrait p;
        ImageMat silhouette = filled(Portrait::kHeight, Portrait::kWidth, kU8, 0);
        for (const __tag_rect& part : {Portrait::kHead, Portrait::kBody}) paint(silhouette, part, 255);
        RefocusObject r;
        r.segMask = &silhouette;
        r.segMaskRect = {0, 0, Portrait::kWidth, Portrait::kHeight};
        // The flag is all that differs between the two runs. With it the same silhouette goes
        // unused, so there is no refined area to blend and faceRefinedFlag stays false.
        r.largeRegionFlag = fence;
        const Refined person = refine(p, r);
        EXPECT_EQ(person.flag, !fence);
        EXPECT_EQ(person.blend, fence ? 0 : 255);
    }
}

TEST(SubjectWeight, TakesOnlyTheSilhouetteWhereOtherThingsAreInFocus) {
    // It has the person's depth and stands 16 pixels right of the head, so depth alone can't tell
    // the two apart. Its middle is (221, 95), or (442, 190) in refinedArea.
    const __tag_rect lamp{206, 60, 236, 130};
    Portrait p;
    paint(p.depth, lamp, Portrait::kPerson);
    ImageMat silhouette = filled(Portrait::kHeight, Portrait::kWidth, kU8, 0);
    for (const __tag_rect& part : {Portrait::kHead, Portrait::kBody}) paint(silhouette, part, 255);
    RefocusObject r;
    r.segMask = &silhouette;
    r.segMaskRect = {0, 0, Portrait::kWidth, Portrait::kHeight};
    const Refined person = refine(p, r);
    EXPECT_GT(person.head, 240);
    EXPECT_EQ(person.blend, 255);
    EXPECT_EQ(r.subjectWeight.row(95)[221], 0);
    EXPECT_EQ(r.refinedArea.row(190)[442], 0);
}

TEST(SubjectWeight, DoesNotTrustASilhouetteThatContradictsTheFocus) {
    // It takes a piece of the wall beside the head for the person.
    const __tag_rect wrong{196, 70, 236, 130};
    Portrait p;
    ImageMat silhouette = filled(Portrait::kHeight, Portrait::kWidth, kU8, 0);
    for (const __tag_rect& part : {Portrait::kHead, Portrait::kBody, wrong}) paint(silhouette, part, 255);
    RefocusObject r;
    r.segMask = &silhouette;
    r.segMaskRect = {0, 0, Portrait::kWidth, Portrait::kHeight};
    const Refined person = refine(p, r);
    EXPECT_GT(person.head, 240);
    // The middle of the wrong piece, which has the depth of the wall and has to stay blurred.
    EXPECT_LT(r.subjectWeight.row(100)[216], 15);
}

TEST(SubjectWeight, LooksTowardTheBodyWhenItKnowsWhereThatIs) {
    // The head is 60 x 80 pixels; these lie left of it and below.
    constexpr __tag_point near[] = {{102, 100}, {160, 178}}, farther[] = {{92, 100}, {160, 215}};
    // The near points, 28 pixels left of the head and 38 below it, are refined either way. Those
    // 38 to the left and 75 below are reached only when the head is known to be up.
    for (const Head head : {Head::unknown, Head::up}) {
        Portrait p;
        p.face.head = head;
        RefocusObject r;
        refine(p, r);
        const auto refined = [&](__tag_point at) { return r.refinedArea.row(2 * at.y)[2 * at.x] != 0; };
        for (const __tag_point at : near) EXPECT_TRUE(refined(at));
        for (const __tag_point at : farther) EXPECT_EQ(refined(at), head == Head::up) << at.y;
    }
}

TEST(SubjectWeight, SurvivesAnyFaceRectangle) {
    const __tag_rect faces[] = {{-40, -40, 60, 60},   {300, 200, 340, 260},
                                {150, 150, 150, 150}, {190, 140, 130, 60},
                                {100, 150, 104, 153}, {0, 0, Portrait::kWidth, Portrait::kHeight}};
    // The rectangles cross the borders of the map, are empty, have their sides exchanged, are tiny
    // or fill the map. Whatever the face, (250, 20) is wall and must stay out of focus.
    for (const __tag_rect& face : faces)
        for (const Head head : {Head::unknown, Head::up, Head::left, Head::right, Head::down}) {
            Portrait p;
            p.face = {face, head};
            RefocusObject r;
            refine(p, r);
            EXPECT_EQ(r.subjectWeight.row(20)[250], 0);
        }
}

}  // namespace
}  // namespace tov
