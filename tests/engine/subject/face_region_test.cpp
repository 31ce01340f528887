#include "engine/subject/face_region.h"

#include "drawn_person.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::DrawnPerson;
using test::kPersonLevel;
using test::kWallLevel;

class FaceRegion : public testing::Test {
  protected:
    Status correct(DrawnPerson& p, Faces faces) {
        return faceRegionMaskCorrection(pool_, p.evidence(faces), p.depth());
    }
    test::Pool pool_;
};

TEST_F(FaceRegion, TakesTheWallOutOfTheHairAndFillsTheFace) {
    constexpr MatRect halo = {230, 95, 13, 30}, beside = {236, 97, 6, 26}, hole = {190, 100, 12, 12};
    DrawnPerson p;
    DrawnPerson::paint<uint8_t>(p.map, halo, kPersonLevel);
    DrawnPerson::paint<uint8_t>(p.texture, halo, 5);
    DrawnPerson::paint<uint8_t>(p.map, hole, 0);
    DrawnPerson::paint<uint8_t>(p.second, hole, 0);
    ASSERT_EQ(correct(p, {&p.face, 1}), Status::ok);
    EXPECT_GT(p.share(beside, 180, 220), 0.95);
    EXPECT_GT(p.share(hole, 50, 70), 0.95);
    EXPECT_GT(p.share({190, 220, 60, 60}, 55, 65), 0.99);
    EXPECT_GT(p.share({20, 20, 80, 200}, 195, 205), 0.99);
}

TEST_F(FaceRegion, ShowsTheWallBetweenArmAndBody) {
    DrawnPerson p, kept;
    for (DrawnPerson* const q : {&p, &kept})
        DrawnPerson::paint<uint8_t>(q->map, DrawnPerson::kGap, kPersonLevel);
    ASSERT_EQ(correct(p, {&p.face, 1}), Status::ok);
    constexpr MatRect middle = {143, 215, 8, 40};
    EXPECT_GT(p.share(middle, kPersonLevel + 30, 255), 0.9);

    // A region that the caller names keeps its depth.
    __tag_rect named = {135, 205, 160, 265};
    PeopleEvidence evidence = kept.evidence({&kept.face, 1});
    evidence.extras = {&named, nullptr, 1};
    ASSERT_EQ(faceRegionMaskCorrection(pool_, evidence, kept.depth()), Status::ok);
    EXPECT_GT(kept.share(middle, 0, kPersonLevel + 10), 0.9);
}

TEST_F(FaceRegion, LeavesPeopleAtTheirOwnDistances) {
    // The left half of the person stands nearer than the right half.
    DrawnPerson p;
    for (int y = 0; y < DrawnPerson::kHeight; ++y)
        for (int x = 200; x < DrawnPerson::kWidth; ++x)
            if (DrawnPerson::isPerson(x, y)) p.map.row(y)[x] = p.second.row(y)[x] = 110;
    const Face faces[] = {{{172, 78, 199, 146}, Head::up}, {{201, 78, 228, 146}, Head::up}};
    ASSERT_EQ(correct(p, faces), Status::ok);
    EXPECT_GT(p.share({120, 180, 60, 25}, 55, 70), 0.95);
    EXPECT_GT(p.share({225, 180, 55, 100}, 100, 120), 0.95);
}

TEST_F(FaceRegion, FollowsANamedPersonWhoseFaceIsHidden) {
    constexpr MatRect guessed = {291, 200, 12, 40}, hole = {200, 220, 12, 12};
    DrawnPerson p;
    DrawnPerson::paint<uint8_t>(p.map, guessed, kPersonLevel);  // the wall beside an arm, bare
    DrawnPerson::paint<uint8_t>(p.texture, guessed, 4);
    DrawnPerson::paint<uint8_t>(p.map, hole, 0);
    __tag_rect place = {110, 60, 290, 300};
    PeopleEvidence evidence = p.evidence({});
    evidence.portraits = {&place, nullptr, 1};
    ASSERT_EQ(faceRegionMaskCorrection(pool_, evidence, p.depth()), Status::ok);
    EXPECT_EQ(p.weights.row<uint32_t>(220)[297], 0u);
    EXPECT_GT(p.share(hole, 55, 65), 0.95);
    EXPECT_EQ(p.weights.row<uint32_t>(280)[200], 4096u);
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
