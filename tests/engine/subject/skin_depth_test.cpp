/*
 * A hand is drawn before the wall beside a drawn person, and the steps that use skin colour are
 * run on a region around it. They fill holes in the disparity map with levels of the matching
 * colour and lower the weight of levels that don't fit, raise the hand in the person mask, and
 * reopen slits between fingers. The map, weights and mask are changed in place, so each test
 * builds its own hand, spoils it and then runs the step.
 */
#include "engine/subject/skin_depth.h"

#include "drawn_person.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::DrawnPerson;
using test::kPersonLevel;
using test::kWallLevel;

/// A hand before the wall, in a region that the caller names.
struct Hand {
    Hand() {
        DrawnPerson::paint<uint8_t>(p.map, kHand, kPersonLevel);
        DrawnPerson::paint<uint8_t>(p.luma, kHand, 170);
        DrawnPerson::paint(p.chroma, kHand, test::kSkinColour);
    }
    Status fix() {
        return skinRegionDisparityFix(nullptr, std::as_const(p.luma).plane(),
                                      std::as_const(p.chroma).plane<ChromaPair>(), regions(), p.map.plane(),
                                      p.weights.plane<uint32_t>());
    }
    // The view points at the member, so a test can move the region before it calls fix(), and the
    // view is valid as long as the hand is.
    RectListView regions() { return {&region, nullptr, 1}; }

    static constexpr MatRect kHand = {320, 40, 30, 40};
    // The hand covers x 320 to 349 and y 40 to 79; the region leaves 10 pixels of wall around it
    // on all sides.
    __tag_rect region = {310, 30, 360, 90};
    DrawnPerson p;
};

TEST(SkinDepth, FillsHolesByColour) {
    Hand h;
    // All three areas lie in the region: one hole inside the hand, one on the wall to its right,
    // and a strip that starts one row below the hand's end.
    constexpr MatRect onHand = {330, 50, 6, 6}, onWall = {355, 50, 4, 20}, besideFingers = {320, 81, 30, 4};
    DrawnPerson::paint<uint8_t>(h.p.map, onHand, 0);
    DrawnPerson::paint<uint8_t>(h.p.map, onWall, 0);
    DrawnPerson::paint<uint8_t>(h.p.map, besideFingers, kPersonLevel);  // the wall, taken for the hand
    ASSERT_EQ(h.fix(), Status::ok);
    EXPECT_EQ(h.p.share(onHand, kPersonLevel, 110), 1);
    EXPECT_EQ(h.p.share(onWall, kWallLevel, kWallLevel), 1);
    EXPECT_EQ(h.p.map.row(60)[340], kPersonLevel);
    EXPECT_EQ(h.p.weights.row<uint32_t>(60)[340], 4096u);
    // The strip has the hand's level but the wall's colour, so its weight must fall, while the
    // intact hand pixel above keeps 4096.
    EXPECT_LT(h.p.weights.row<uint32_t>(83)[335], 4096u);
}

TEST(SkinDepth, FillsAHandWithoutLevelsWithItsNearestOnes) {
    Hand h;
    constexpr MatRect skin = {310, 30, 50, 60}, hole = {320, 40, 30, 40};
    DrawnPerson::paint<uint8_t>(h.p.luma, skin, 170);
    DrawnPerson::paint(h.p.chroma, skin, test::kSkinColour);
    DrawnPerson::paint<uint8_t>(h.p.map, skin, kPersonLevel);
    // A strip of another level lies near the hole as a trap. It ends at row 37, and rows 38 and 39
    // between it and the hole have the person's level, so a fill from the nearest levels never
    // takes 100.
    DrawnPerson::paint<uint8_t>(h.p.map, {314, 34, 30, 4}, 100);
    DrawnPerson::paint<uint8_t>(h.p.map, hole, 0);
    // The region shrinks to the hole itself, so no level is left inside it and the fill has to
    // look outside.
    h.region = {320, 40, 350, 80};
    ASSERT_EQ(h.fix(), Status::ok);
    EXPECT_EQ(h.p.share(hole, kPersonLevel, kPersonLevel), 1);
    EXPECT_EQ(h.p.weights.row<uint32_t>(60)[335], 4096u);
}

TEST(SkinDepth, MakesHandsPartOfThePerson) {
    Hand h;
    matSetTo(h.p.person, {{100}});
    const auto raise = [&](Faces faces) {
        skinWeightSegMask(std::as_const(h.p.luma).plane(), std::as_const(h.p.chroma).plane<ChromaPair>(),
                          faces, h.regions(), h.p.person.plane());
    };
    const Face same{h.region, Head::up};
    // This call has to come first: both work on the same mask, and the value of 100 must still be
    // there to show that nothing was raised.
    raise({&same, 1});
    EXPECT_EQ(h.p.person.row(60)[335], 100) << "the region is the face";
    raise({&h.p.face, 1});
    EXPECT_GT(h.p.person.row(60)[335], 120);
    // Column 356 is in the region but beside the hand, so colour decides and not the rectangle
    // alone.
    EXPECT_LE(h.p.person.row(60)[356], 100);
    EXPECT_EQ(h.p.person.row(200)[100], 100);
}

TEST(SkinDepth, PutsTheBackgroundBetweenFingersBack) {
    Hand h;
    constexpr MatRect slit = {334, 45, 3, 30};
    DrawnPerson::paint<uint8_t>(h.p.map, slit, kWallLevel);
    ImageMat before;
    // The copy is taken while the slit is still open. It is what the restoring step compares the
    // closed map with.
    ASSERT_EQ(matCopyTo(h.p.map, before), Status::ok);
    DrawnPerson::paint<uint8_t>(h.p.map, slit, kPersonLevel);  // as a median leaves it
    ASSERT_EQ(regionThinDetailRestore(nullptr, h.regions(), std::as_const(before).plane(), h.p.map.plane()),
              Status::ok);
    EXPECT_EQ(h.p.share(slit, kWallLevel, kWallLevel), 1);
}

TEST(SkinDepth, ReportsMissingMemory) {
    test::failEachAllocation([](auto fromHere) {
        // Built anew for each attempt, since a call that fails halfway may already have changed
        // the map.
        Hand h;
        fromHere();
        return h.fix();
    });
}

}  // namespace
}  // namespace tov
