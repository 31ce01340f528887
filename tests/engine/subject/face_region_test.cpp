/*
 * Checks the correction of the map around people, mostly through faceRegionMaskCorrection and for
 * two steps directly. Each test draws a fresh DrawnPerson, spoils parts of its planes, runs the
 * correction and reads map and weights, which are changed in place. Person is on level 60 and wall
 * on 200, and weights start at 4096, so any other value comes from the test or the correction.
 * Expectations use shares of an area or a small tolerance where smoothing may shift single pixels.
 */
#include "engine/subject/face_region.h"

#include "drawn_person.h"
#include "engine/subject/face_region_steps.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::DrawnPerson;
using test::kPersonLevel;
using test::kWallLevel;

class FaceRegion : public testing::Test {
  protected:
    // The evidence and depth are views of the planes of p, so p must outlive the call and
    // afterwards holds the result.
    Status correct(DrawnPerson& p, Faces faces) {
        return faceRegionMaskCorrection(pool_, p.evidence(faces), p.depth());
    }
    test::Pool pool_;
};

TEST_F(FaceRegion, TakesTheWallOutOfTheHairAndFillsTheFace) {
    // The head ends at column 234 in its middle row. The halo runs from inside it to column 242,
    // and beside covers only columns 236 to 241, which are wall.
    constexpr MatRect halo = {230, 95, 13, 30}, beside = {236, 97, 6, 26}, hole = {190, 100, 12, 12};
    DrawnPerson p;
    // Only the map is wrong here: the second level still says wall outside the head. The hole in
    // the face is empty in both, so its level has to come from around it.
    DrawnPerson::paint<uint8_t>(p.map, halo, kPersonLevel);
    DrawnPerson::paint<uint8_t>(p.texture, halo, 5);
    DrawnPerson::paint<uint8_t>(p.map, hole, 0);
    DrawnPerson::paint<uint8_t>(p.second, hole, 0);
    ASSERT_EQ(correct(p, {&p.face, 1}), Status::ok);
    EXPECT_GT(p.share(beside, 180, 220), 0.95);
    EXPECT_GT(p.share(hole, 50, 70), 0.95);
    // The inner body and the distant wall were right before and must stay so.
    EXPECT_GT(p.share({190, 220, 60, 60}, 55, 65), 0.99);
    EXPECT_GT(p.share({20, 20, 80, 200}, 195, 205), 0.99);
}

TEST_F(FaceRegion, ShowsTheWallBetweenArmAndBody) {
    DrawnPerson p, kept;
    for (DrawnPerson* const q : {&p, &kept})
        DrawnPerson::paint<uint8_t>(q->map, DrawnPerson::kGap, kPersonLevel);
    ASSERT_EQ(correct(p, {&p.face, 1}), Status::ok);
    // Leaves out the rim of the gap, 3 columns or more at the sides and 5 rows at top and bottom.
    constexpr MatRect middle = {143, 215, 8, 40};
    EXPECT_GT(p.share(middle, kPersonLevel + 30, 255), 0.9);

    // A region that the caller names keeps its depth.
    __tag_rect named = {135, 205, 160, 265};
    PeopleEvidence evidence = kept.evidence({&kept.face, 1});
    evidence.extras = {&named, nullptr, 1};
    ASSERT_EQ(faceRegionMaskCorrection(pool_, evidence, kept.depth()), Status::ok);
    EXPECT_GT(kept.share(middle, 0, kPersonLevel + 10), 0.9);
}

TEST_F(FaceRegion, LooksForTheWallAcrossTheBody) {
    constexpr MatRect gap = DrawnPerson::kGap;
    for (const Head head : {Head::up, Head::down, Head::left, Head::right}) {
        DrawnPerson p;
        DrawnPerson::paint<uint8_t>(p.map, gap, kPersonLevel);
        // Covers the gap's own columns, so a search up the picture meets 150 while a search along
        // the rows meets the wall at 200.
        DrawnPerson::paint<uint8_t>(p.map, {gap.x, 0, gap.width, 170}, 150);  // a picture above the shoulder
        const Face face{p.face.rect, head};
        ASSERT_EQ(correct(p, {&face, 1}), Status::ok);
        const bool upright = head == Head::up || head == Head::down;
        // The drawing is the same for all four heads and only the direction differs. Upright heads
        // make the search go along the rows, lying ones along the columns. The pixel is the middle
        // of the gap.
        EXPECT_EQ(p.map.row(235)[147], upright ? kWallLevel : 150) << static_cast<int>(head);
    }
}

TEST_F(FaceRegion, GuessesWhatLiesBehindAPersonWhoFillsThePicture) {
    DrawnPerson p;
    constexpr MatRect gap = DrawnPerson::kGap, rows = {0, gap.y, DrawnPerson::kWidth, gap.height};
    // Person from edge to edge in the gap's rows, so no wall is in sight on either side. The gap
    // is cleared from the mask afterwards, or this would cover it.
    DrawnPerson::paint<uint8_t>(p.person, rows, 255);
    DrawnPerson::paint<uint8_t>(p.map, rows, kPersonLevel);
    DrawnPerson::paint<uint8_t>(p.person, gap, 0);
    ASSERT_EQ(correct(p, {&p.face, 1}), Status::ok);
    EXPECT_NEAR(p.map.row(235)[147], 122, 1) << "a third of the way to the wall";
    // An eighth of the 4096 drawn, as the level is only a guess.
    EXPECT_EQ(p.weights.row<uint32_t>(235)[147], 512u);
}

TEST_F(FaceRegion, FillsHolesBesideTheHead) {
    // Starts at column 240, a few pixels outside the head, which ends at 234.
    constexpr MatRect hole = {240, 90, 8, 30};
    // The second level fills the hole. If it says person, a mask of 100 confirms it and the weight
    // grows fourfold. With no mask the wall is taken instead, at a quarter of the weight. A second
    // level near the wall is used as it is, with the weight unchanged.
    const struct {
        const char* what;
        uint8_t mask, second;
        int level;
        uint32_t weight;
    } cases[] = {{"hair that the network half saw", 100, kPersonLevel, kPersonLevel, 16384},
                 {"the same without a hint", 0, kPersonLevel, kWallLevel, 1024},
                 {"wall", 0, 190, 190, 4096}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        DrawnPerson p;
        DrawnPerson::paint<uint8_t>(p.map, hole, 0);
        DrawnPerson::paint<uint8_t>(p.second, hole, c.second);
        DrawnPerson::paint<uint8_t>(p.texture, hole, 5);
        DrawnPerson::paint<uint8_t>(p.plain, hole, c.mask);
        PeopleEvidence evidence = p.evidence({&p.face, 1});
        // Puts the repainted mask in place of the network's too. The mask in the pictures still
        // shows no person in the hole.
        evidence.netMask = evidence.plain;
        ASSERT_EQ(faceRegionMaskCorrection(pool_, evidence, p.depth()), Status::ok);
        EXPECT_EQ(p.map.row(105)[244], c.level);
        EXPECT_EQ(p.weights.row<uint32_t>(105)[244], c.weight);
    }
}

TEST_F(FaceRegion, DoubtsWhatHadLittleToMatchByBesideThePerson) {
    // The bar begins at column 290, where the body ends, and runs into the block. The last area
    // touches neither.
    constexpr MatRect bar = {290, 250, 80, 3}, block = {360, 235, 30, 30}, apart = {20, 20, 30, 30};
    DrawnPerson p;
    for (const MatRect& r : {bar, block, apart}) {
        DrawnPerson::paint<uint8_t>(p.map, r, kPersonLevel);
        DrawnPerson::paint<uint8_t>(p.texture, r, 6);
    }
    DrawnPerson::paint<uint8_t>(p.person, bar, 60);
    // Must follow the loop, which gives the whole bar texture 6.
    DrawnPerson::paint<uint8_t>(p.texture, {290, 250, 60, 3}, 15);
    ASSERT_EQ(correct(p, {&p.face, 1}), Status::ok);
    // Texture 15 keeps 1920 of the 4096, and texture 6 in the block only 1024. The area apart has
    // the same level and texture as the block but keeps its full weight.
    EXPECT_EQ(p.weights.row<uint32_t>(251)[330], 1920u);
    EXPECT_EQ(p.weights.row<uint32_t>(250)[375], 1024u);
    EXPECT_EQ(p.weights.row<uint32_t>(35)[35], 4096u);
}

// Dark trousers a little farther away than the shirt: only the luma tells one from the other.
TEST_F(FaceRegion, SmoothsPeopleAsTheSwitchesSay) {
    // Shirt and trousers start at 60 and 68. In these cases followPerson brings both to 63, and
    // without it they stay within 1 of where they were. The wall moves, to 198, only for the lying
    // head with both switches on.
    const struct {
        Head head;
        bool highAngle, followPerson;
        int shirt, trousers, wall;
    } cases[] = {{Head::up, true, false, 60, 67, 200},
                 {Head::up, true, true, 63, 63, 200},
                 {Head::left, false, true, 63, 63, 200},
                 {Head::left, true, true, 63, 63, 198},
                 {Head::left, true, false, 60, 68, 200}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        DrawnPerson p;
        // Widens the body to column 389, so that the wall pixel read at column 395 is close to the
        // person's side.
        constexpr MatRect shoulder = {290, 170, 100, 130};
        for (ImageMat* const m : {&p.map, &p.second}) DrawnPerson::paint<uint8_t>(*m, shoulder, kPersonLevel);
        DrawnPerson::paint<uint8_t>(p.person, shoulder, 255);
        DrawnPerson::paint<uint8_t>(p.luma, shoulder, 170);
        // Reads the mask to find the person, so the shoulder must be painted before.
        for (int y = 235; y < DrawnPerson::kHeight; ++y)
            for (int x = 0; x < DrawnPerson::kWidth; ++x)
                if (p.person.row(y)[x] == 255) {
                    p.map.row(y)[x] = p.second.row(y)[x] = 68;
                    p.luma.row(y)[x] = 60;
                }
        const Face face{p.face.rect, c.head};
        PeopleEvidence evidence = p.evidence({&face, 1});
        evidence.highAngle = c.highAngle;
        evidence.followPerson = c.followPerson;
        ASSERT_EQ(faceRegionMaskCorrection(pool_, evidence, p.depth()), Status::ok);
        EXPECT_NEAR(p.map.row(190)[250], c.shirt, 1);
        EXPECT_NEAR(p.map.row(280)[250], c.trousers, 1);
        EXPECT_EQ(p.map.row(20)[395], c.wall);
    }
}

TEST_F(FaceRegion, LeavesPeopleAtTheirOwnDistances) {
    // The left half of the person stands nearer than the right half.
    DrawnPerson p;
    for (int y = 0; y < DrawnPerson::kHeight; ++y)
        for (int x = 200; x < DrawnPerson::kWidth; ++x)
            if (DrawnPerson::isPerson(x, y)) p.map.row(y)[x] = p.second.row(y)[x] = 110;
    // One narrow face on each side of column 200, where the level changes from 60 to 110.
    const Face faces[] = {{{172, 78, 199, 146}, Head::up}, {{201, 78, 228, 146}, Head::up}};
    ASSERT_EQ(correct(p, faces), Status::ok);
    EXPECT_GT(p.share({120, 180, 60, 25}, 55, 70), 0.95);
    EXPECT_GT(p.share({225, 180, 55, 100}, 100, 120), 0.95);
}

TEST_F(FaceRegion, FollowsANamedPersonWhoseFaceIsHidden) {
    // The first area starts just outside the body, which ends at column 290. The second lies
    // inside it and is empty only in the map, not in the second level.
    constexpr MatRect guessed = {291, 200, 12, 40}, hole = {200, 220, 12, 12};
    DrawnPerson p;
    DrawnPerson::paint<uint8_t>(p.map, guessed, kPersonLevel);  // the wall beside an arm, bare
    DrawnPerson::paint<uint8_t>(p.texture, guessed, 4);
    DrawnPerson::paint<uint8_t>(p.map, hole, 0);
    __tag_rect place = {110, 60, 290, 300};
    PeopleEvidence evidence = p.evidence({});
    evidence.portraits = {&place, nullptr, 1};
    ASSERT_EQ(faceRegionMaskCorrection(pool_, evidence, p.depth()), Status::ok);
    // A bare strip at the person's level beside the arm loses all its weight, while the body keeps
    // its own.
    EXPECT_EQ(p.weights.row<uint32_t>(220)[297], 0u);
    EXPECT_GT(p.share(hole, 55, 65), 0.95);
    EXPECT_EQ(p.weights.row<uint32_t>(280)[200], 4096u);
}

TEST_F(FaceRegion, PutsPeopleBeforeWhateverIsNearerThanTheirFaces) {
    DrawnPerson p;
    // Everything starts on 60, wall included, so any difference in the result comes from the
    // person mask.
    matSetTo(p.map, {{60}});
    DrawnPerson::paint<uint8_t>(p.person, {190, 230, 20, 10}, 96);
    const SolverRefinement how{{50, 70}, 64, {}, true};
    ASSERT_EQ(subjectSolverRefine(pool_, p.evidence({}).pictures, p.weights.plane<const uint32_t>(), how,
                                  p.map.plane()),
              Status::ok);
    // The body, with a mask of 255, moves 5 levels nearer and the patch with 96 only 3. The wall,
    // with a mask of 0, doesn't move.
    EXPECT_EQ(p.map.row(250)[200], 55);
    EXPECT_EQ(p.map.row(235)[200], 57) << "less where the mask is faint";
    EXPECT_EQ(p.map.row(20)[20], 60);
}

TEST_F(FaceRegion, FadesTheFloorBesideALyingPerson) {
    constexpr int kWidth = DrawnPerson::kWidth;
    for (const bool mirrored : {false, true}) {
        // Column x, or 399 - x in the mirrored picture. The head turns with it, so both rounds
        // must give the same levels.
        const auto side = [&](int x) { return mirrored ? kWidth - 1 - x : x; };
        DrawnPerson drawn;
        DrawnPerson::paint<uint8_t>(drawn.person, {330, 0, 70, 300}, 255);
        DrawnPerson::paint<uint8_t>(drawn.map, {330, 0, 70, 300}, kPersonLevel);
        ImageMat person, before, map;
        for (ImageMat* const m : {&person, &before, &map}) matCreate(*m, DrawnPerson::kHeight, kWidth, kU8);
        for (int y = 0; y < map.rows; ++y)
            for (int x = 0; x < kWidth; ++x) {
                person.row(y)[side(x)] = drawn.person.row(y)[x];
                before.row(y)[side(x)] = drawn.map.row(y)[x];
                // The person is 8 levels nearer than in the picture before, while the wall beside
                // them hasn't moved yet.
                map.row(y)[side(x)] =
                    static_cast<uint8_t>(drawn.map.row(y)[x] - (drawn.person.row(y)[x] ? 8 : 0));
            }
        fadeSide(std::as_const(person).plane(), std::as_const(before).plane(),
                 mirrored ? Head::right : Head::left, kPersonLevel, 64, map.plane());
        // Ten columns from the person's strip the wall has followed by 5 of the 8 levels, and 250
        // columns away it hasn't moved.
        EXPECT_EQ(map.row(20)[side(320)], 195);
        EXPECT_EQ(map.row(20)[side(80)], kWallLevel);
    }
}

TEST_F(FaceRegion, ReportsMissingMemory) {
    test::failEachAllocation([](auto fromHere) {
        DrawnPerson p;
        fromHere();
        return faceRegionMaskCorrection(nullptr, p.evidence({&p.face, 1}), p.depth());
    });
}

}  // namespace
}  // namespace tov
