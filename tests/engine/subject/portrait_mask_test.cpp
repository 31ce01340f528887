/*
 * Drawn masks and body rectangles of known place go through the portrait steps, and the results
 * are compared with coordinates worked out by hand. The first test covers the region that is
 * chosen from bodies and faces. The next two cover the way between the picture and an upright
 * head: an upright answer is laid into the frame, and a turned mask is brought back with its
 * rectangle. The last two use a drawn person to check that a soft mask outline moves to the colour
 * edge, and how faces change the brightness guide.
 */
#include "engine/subject/portrait_mask.h"

#include "drawn_person.h"
#include "engine/subject/face_list.h"
#include "mat/rotate.h"

namespace tov {
namespace {

using test::DrawnPerson;

constexpr MatSize kWork{400, 300};

// The number of faces is given apart from the bodies, so that a case can have more faces than
// bodies. An index of -1 stands for a body without a face.
WorkFaceList withBodies(std::initializer_list<std::pair<__tag_rect, int>> bodies, int faces) {
    WorkFaceList people;
    people.faceCount = faces;
    for (const auto& [rect, face] : bodies) {
        people.bodyRect[people.bodyCount] = rect;
        // The count moves on here, after the rectangle was stored, so both arrays get the same
        // index.
        people.bodyFaceIndex[people.bodyCount++] = face;
    }
    return people;
}

TEST(PortraitRegion, HoldsAllPeopleWithFaces) {
    // The margin is a tenth of the body's longer side and applies to all four sides. The body of
    // 100 x 270 from (15, 15) grows by 27: its right side comes to 115 + 27 = 142, and its bottom,
    // 285 + 27 = 312, is cut to 300. A side that ends less than 8 from the picture's edge snaps to
    // it: 17 - 10 = 7 becomes 0, while 18 - 10 = 8 stays. The same holds at the far edge, where
    // 383 + 10 = 393 becomes 400.
    constexpr __tag_rect all = {0, 0, kWork.width, kWork.height}, body = {100, 80, 200, 180};
    const struct {
        const char* name;
        WorkFaceList people;
        __tag_rect region;
    } cases[] = {
        {"no body", withBodies({}, 1), all},
        {"a tenth around a body", withBodies({{body, 0}}, 1), {90, 70, 210, 190}},
        {"more faces than bodies", withBodies({{body, 0}}, 2), all},
        {"a body without a face", withBodies({{body, 0}, {{300, 10, 380, 90}, -1}}, 1), {90, 70, 210, 190}},
        {"both of two", withBodies({{body, 0}, {{220, 60, 320, 160}, 1}}, 2), {90, 50, 330, 190}},
        {"close to the edge", withBodies({{{15, 15, 115, 285}, 0}}, 1), {0, 0, 142, 300}},
        {"closer than 8", withBodies({{{17, 17, 117, 117}, 0}}, 1), {0, 0, 127, 127}},
        {"8 from the edge", withBodies({{{18, 18, 118, 118}, 0}}, 1), {8, 8, 128, 128}},
        {"closer than 8 to the far edge", withBodies({{{283, 183, 383, 283}, 0}}, 1), {273, 173, 400, 300}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const __tag_rect r = portraitRegion(c.people, kWork);
        EXPECT_EQ(std::tie(r.left, r.top, r.right, r.bottom),
                  std::tie(c.region.left, c.region.top, c.region.right, c.region.bottom));
    }
    // An extra region counts when it is close.
    WorkFaceList hands = withBodies({{body, 0}}, 1);
    hands.extraCount = 1;
    // It starts 5 to the right of the body, inside the body's margin, which ends at 210. The
    // region then has to reach beyond the extra rectangle's own right side, 240.
    hands.extraRect[0] = {205, 100, 240, 130};
    EXPECT_EQ(portraitRegion(hands, kWork).right, 264);
    // Now it starts 7 beyond the margin, and the right side falls back to the body's 200 + 10.
    hands.extraRect[0] = {217, 100, 240, 130};
    EXPECT_EQ(portraitRegion(hands, kWork).right, 210);
}

// The network sees the first face upright; its answer must come to lie where the picture shows the head.
TEST(PortraitMask, LiesOnThePersonWhicheverWayTheHeadPoints) {
    ImageMat answer;
    matCreate(answer, 64, 64, kU8);
    matSetTo(answer, {});
    // The top 16 of 64 rows are a quarter of the answer. On the place of 100 x 100 that makes a
    // strip 25 wide, so the points below, 5 inside their sides, lie well within it.
    DrawnPerson::paint<uint8_t>(answer, {0, 0, 64, 16}, 255);  // the head's side
    constexpr __tag_rect place = {100, 50, 200, 150};
    const struct {
        Head head;
        int x, y;
    } cases[] = {
        {Head::up, 150, 55}, {Head::left, 105, 100}, {Head::right, 195, 100}, {Head::down, 150, 145}};
    for (const auto& c : cases) {
        ImageMat mask, turned;
        matCreate(mask, kWork.height, kWork.width, kU8);
        ASSERT_EQ(segMaskToDisparityFrame(nullptr, answer, c.head, place, mask.plane(), turned), Status::ok);
        // The points of all four cases are read for each head direction. Just the one on the
        // head's own side may be set, which also catches an answer that is mirrored or turned the
        // wrong way.
        for (const auto& side : cases) EXPECT_EQ(mask.row(side.y)[side.x], &side == &c ? 255 : 0);
        EXPECT_EQ(mask.row(20)[20], 0);
    }
}

TEST(PortraitMask, IsTurnedBackWithItsRectangle) {
    for (const int degree : {0, 90, 180, 270}) {
        ImageMat mask, turned;
        matCreate(mask, kWork.height, kWork.width, kU8);
        matSetTo(mask, {});
        // The same area is written in two ways: here by its corners, in the next line by x, y,
        // width and height.
        constexpr __tag_rect place = {30, 40, 90, 60};
        DrawnPerson::paint<uint8_t>(mask, {30, 40, 60, 20}, 255);
        ASSERT_EQ(rotateMat(nullptr, degree, mask, turned), Status::ok);
        // The rectangle has to start in the turned picture's coordinates, as the mask does, since
        // both are turned back together. At 0 degrees it is already there.
        __tag_rect rect = degree ? turnedRect(place, kWork, degree) : place;
        ASSERT_EQ(rotateResultBack(nullptr, degree, {turned.cols, turned.rows}, turned, rect), Status::ok);
        EXPECT_EQ(std::tie(rect.left, rect.top, rect.right, rect.bottom),
                  std::tie(place.left, place.top, place.right, place.bottom));
        // This must hold before the rows are compared. A mask still lying at 90 degrees is 300
        // wide, and reading 400 pixels of a row would run past its end.
        ASSERT_EQ(turned.cols, kWork.width);
        for (int y = 0; y < kWork.height; ++y)
            ASSERT_TRUE(std::equal(turned.row(y), turned.row(y) + kWork.width, mask.row(y))) << y;
    }
}

TEST(PortraitMask, FollowsThePicturesEdges) {
    DrawnPerson p;
    ImageMat colour, mask;
    matCreate(colour, DrawnPerson::kHeight, DrawnPerson::kWidth, kU8C3);
    matCreate(mask, DrawnPerson::kHeight, DrawnPerson::kWidth, kU8);
    // The network's outline is 9 pixels wide.
    for (int y = 0; y < mask.rows; ++y) {
        for (int x = 0; x < mask.cols; ++x) {
            colour.row<Bgr>(y)[x] = DrawnPerson::isPerson(x, y) ? Bgr{60, 90, 220} : Bgr{90, 60, 30};
            int sum = 0;
            for (int dx = -4; dx <= 4; ++dx) sum += DrawnPerson::isPerson(x + dx, y);
            // The mean of 9 neighbours in the row makes a ramp across upright outlines: the first
            // pixel inside a straight one has 5 of 9 set and gets 255 * 5 / 9 = 141, the first one
            // outside gets 113.
            mask.row(y)[x] = static_cast<uint8_t>(255 * sum / 9);
        }
    }
    int error[2];
    // Sums the distance from the true outline over rows 180 to 204. The mask is refined in place,
    // so the first sum has to be taken before the call.
    const auto errorOf = [&] {
        int sum = 0;
        for (int y = 180; y < 205; ++y)
            for (int x = 0; x < mask.cols; ++x)
                sum += std::abs(mask.row(y)[x] - (DrawnPerson::isPerson(x, y) ? 255 : 0));
        return sum;
    };
    error[0] = errorOf();
    ASSERT_EQ(refineSegMaskGuided(nullptr, std::as_const(colour).plane<Bgr>(), mask.plane()), Status::ok);
    error[1] = errorOf();
    EXPECT_LT(error[1], error[0] / 2);
    // Far from the outline the mask has to stay nearly full or empty; a filter that merely smooths
    // less would not show this.
    EXPECT_GT(mask.row(250)[200], 250);
    EXPECT_LT(mask.row(50)[50], 5);
}

TEST(PortraitMask, LiftsPeopleInTheSolversGuide) {
    DrawnPerson one, two;
    // The second face lies at x 300 to 350, away from the pixel at (200, 110) that is checked. Its
    // presence alone decides whether the first face is lifted: 85 stays with one face and goes
    // above 200 with two.
    const Face faces[] = {one.face, {{300, 80, 350, 140}, Head::up}};
    ASSERT_EQ(faceGuidedPass(std::as_const(one.person).plane(), {faces, 1}, one.luma.plane()), Status::ok);
    ASSERT_EQ(faceGuidedPass(std::as_const(two.person).plane(), faces, two.luma.plane()), Status::ok);
    EXPECT_EQ(one.luma.row(110)[200], 85) << "the only face keeps its brightness";
    EXPECT_GT(two.luma.row(110)[200], 200);
    EXPECT_GT(one.luma.row(280)[200], 200) << "away from the face";
    EXPECT_EQ(two.luma.row(20)[20], 35);
}

}  // namespace
}  // namespace tov
