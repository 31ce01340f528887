/*
 * Subject decisions are made on a drawn person with a few things added: a red strap, slanted bars
 * along the top and a bright post beside the face. Each test paints into the pictures and maps of
 * a scene, calls decide() once per scene, and reads three results: the label of a pixel, its level
 * in the map and its weight. Levels that the first map lacks or has wrong are expected from the
 * second map or from the surroundings. The weights start at 4096 and rise where a decision is
 * firm.
 */
#include "engine/subject/subject_mask.h"

#include "drawn_person.h"
#include "engine/subject/subject_windows.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::DrawnPerson;
using test::kPersonLevel;
using test::kWallLevel;

struct Scene {
    Scene() {
        matCreate(colour, DrawnPerson::kHeight, DrawnPerson::kWidth, kU8C3);
        matCreate(labels, DrawnPerson::kHeight, DrawnPerson::kWidth, kU8);
        DrawnPerson::paint(colour, {0, 0, DrawnPerson::kWidth, DrawnPerson::kHeight}, Bgr{120, 120, 120});
        // Old labels must not survive the call: pixels where nothing is found are expected to be
        // kUndecided, not 7.
        matSetTo(labels, {{7}});  // from an earlier request
    }
    // The scene's faces are a view of p.face. The call changes the map and weights through
    // p.depth(), so a scene is used up by it and a second decision needs a new one.
    Status decide(const RectListView& bodies = {}, int degree = 0) {
        const SubjectPictures pictures{std::as_const(p.luma).plane(), std::as_const(colour).plane<Bgr>(),
                                       std::as_const(p.texture).plane()};
        const SubjectScene scene{{&p.face, 1}, bodies, p.person, 64, degree, false};
        return subjectMaskWithSegmentation(nullptr, pictures, scene, p.depth(), labels.plane());
    }
    DrawnPerson p;
    ImageMat colour, labels;
};

TEST(SubjectMask, PullsARedStrapToItsOwner) {
    constexpr MatRect strap = {250, 90, 4, 50};
    Scene s, seen;
    for (Scene* const x : {&s, &seen}) {
        DrawnPerson::paint(x->colour, strap, Bgr{40, 30, 200});
        // The person's level is painted into the second map alone; the first still has the wall's
        // level here, so a changed map shows that the strap was pulled over.
        DrawnPerson::paint<uint8_t>(x->p.second, strap, kPersonLevel);
    }
    ASSERT_EQ(s.decide(), Status::ok);
    EXPECT_EQ(s.p.share(strap, kPersonLevel, kPersonLevel), 1);
    EXPECT_EQ(s.labels.row(110)[252], kRedRegion);
    EXPECT_EQ(s.p.weights.row<uint32_t>(110)[252], 16384u);
    EXPECT_EQ(s.labels.row(280)[20], kUndecided);

    // With a body the portrait mask knows better.
    __tag_rect body = {110, 60, 290, 300};
    ASSERT_EQ(seen.decide({&body, nullptr, 1}), Status::ok);
    EXPECT_EQ(seen.p.share(strap, kWallLevel, kWallLevel), 1);
}

TEST(SubjectMask, TakesOnlySmallOrDrawnOutRedThingsForParts) {
    const struct {
        int width, height;
        bool part;
    } cases[] = {{4, 50, true}, {4, 62, true}, {4, 72, false}, {2, 20, false}, {2, 26, true}, {6, 30, false}};
    for (const auto& c : cases) {
        Scene s;
        DrawnPerson::paint(s.colour, {248, 60, c.width, c.height}, Bgr{40, 30, 200});
        ASSERT_EQ(s.decide(), Status::ok);
        // The point (249, 70) lies inside all of the rectangles, also the one of 2 x 20.
        EXPECT_EQ(s.labels.row(70)[249], c.part ? kRedRegion : kUndecided) << c.width << " x " << c.height;
    }
}

TEST(SubjectMask, TakesOnlySlantedBarsOfSomeSizeForThinParts) {
    const MatRect band = topBandRects({DrawnPerson::kWidth, DrawnPerson::kHeight}, 0).inner;
    const struct {
        int rows, slant;
        bool thin;
    } cases[] = {{14, 1, false}, {15, 1, true}, {30, 0, false}};
    for (const auto& c : cases) {
        Scene s;
        for (int i = 0; i < c.rows; ++i)
            DrawnPerson::paint<uint8_t>(s.p.second, {band.x + 20 + c.slant * i, band.y + 2 + i, 8, 1},
                                        kPersonLevel);
        ASSERT_EQ(s.decide(), Status::ok);
        // Row band.y + 7 is the bar's row 5, and 24 is its start at 20 plus half its width of 8.
        EXPECT_EQ(s.labels.row(band.y + 7)[band.x + 24 + 5 * c.slant], c.thin ? kThinPart : kUndecided)
            << c.rows << " rows";
    }
}

TEST(SubjectMask, TrustsBarsAlongTheTopWhereThereIsStructure) {
    Scene s;
    const MatRect band = topBandRects({DrawnPerson::kWidth, DrawnPerson::kHeight}, 0).inner;
    // The bar needs rows 2 to 31 of the band; in a lower one it would stick out and the results
    // would mean something else.
    ASSERT_GT(band.height, 35);
    const int left = band.x + 20, top = band.y + 2;
    for (int i = 0; i < 30; ++i) {  // a slanted bar, one half of which is bare
        // Every third row is a hole in the first map, while the second map has the bar complete.
        DrawnPerson::paint<uint8_t>(s.p.map, {left + i, top + i, 8, 1}, i % 3 ? kPersonLevel : 0);
        DrawnPerson::paint<uint8_t>(s.p.second, {left + i, top + i, 8, 1}, kPersonLevel);
        if (i >= 15) DrawnPerson::paint<uint8_t>(s.p.texture, {left + i, top + i, 8, 1}, 5);
    }
    ASSERT_EQ(s.decide(), Status::ok);
    const auto at = [&](int i) { return std::pair(left + i + 4, top + i); };
    // Row 3 is a hole in the textured half and gets filled. Row 4 has its level already and gains
    // the same weight of 16384. Row 20 lies in the bare half: it is labelled and keeps its level,
    // but its weight stays at 4096.
    for (const int i : {3, 4, 20}) {
        const auto [x, y] = at(i);
        EXPECT_EQ(s.labels.row(y)[x], kThinPart) << i;
        EXPECT_EQ(s.p.map.row(y)[x], kPersonLevel) << i;
        EXPECT_EQ(s.p.weights.row<uint32_t>(y)[x], i < 15 ? 16384u : 4096u) << i;
    }
    const auto [x, y] = at(21);
    EXPECT_EQ(s.p.map.row(y)[x], 0) << "nothing there tells the level";
}

TEST(SubjectMask, PutsAPostBesideAFaceBehindIt) {
    // The pictures are the same for both degrees. Just the stated turn differs, and at 90 the post
    // no longer counts as upright, so hole, level and weight stay as they were.
    for (const int degree : {0, 90}) {
        Scene s;
        DrawnPerson::paint<uint8_t>(s.p.luma, {260, 0, 3, 165}, 200);
        // The post's upper 50 rows have no level and the next 50 have the person's, which is wrong
        // for something behind the face. Column 261 is the middle of the bright line.
        DrawnPerson::paint<uint8_t>(s.p.map, {258, 0, 7, 50}, 0);
        DrawnPerson::paint<uint8_t>(s.p.map, {258, 50, 7, 50}, kPersonLevel);
        ASSERT_EQ(s.decide({}, degree), Status::ok);
        const bool upright = degree == 0;
        EXPECT_EQ(s.labels.row(30)[261], upright ? kUprightEdge : kUndecided);
        EXPECT_EQ(s.p.map.row(30)[261], upright ? kWallLevel : 0);
        EXPECT_EQ(s.p.map.row(75)[261], upright ? 165 : kPersonLevel);
        EXPECT_EQ(s.p.weights.row<uint32_t>(130)[261], upright ? 8192u : 4096u);
    }
}

TEST(SubjectMask, ReportsMissingMemory) {
    test::failEachAllocation([](auto fromHere) {
        Scene s;
        fromHere();
        return s.decide();
    });
}

}  // namespace
}  // namespace tov
