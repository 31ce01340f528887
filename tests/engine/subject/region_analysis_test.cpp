/*
 * Drawn disparity maps with a near table and thin rods go through the analysis, and the two flags
 * it returns are checked. Rods that stand on the table decide largeRegionFlag, rods that hang from
 * the top decide faceRegionFlag. The tests vary the number, length and background of the rods,
 * then the scene: low light, the assumed turn of the picture, faces, bodies and a person mask.
 * Smaller levels are nearer in these maps.
 */
#include "engine/subject/region_analysis.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "mat/rotate.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kFar = 200, kNear = 40;

// The part is a view of the map's own pixels, so setting it changes the map. The function returns
// nothing because ASSERT_FALSE can leave only a void function, and it leaves just this one, not
// the test.
void paint(ImageMat& m, MatRect r, int level) {
    ImageMat part;
    matWrapRoi(part, m, r);
    ASSERT_FALSE(part.empty());
    matSetTo(part, {{static_cast<double>(level)}});
}

/// A near table in the middle with rods that stand on it, and rods that hang from the top.
ImageMat rods(int standing, int hanging, int hangingLength = 110, int standingLength = 90) {
    ImageMat m;
    matCreate(m, 756, 1008, kU8);
    matSetTo(m, {{kFar}});
    paint(m, {252, 350, 504, 120}, kNear);
    for (int i = 0; i < standing; ++i)
        paint(m, {290 + 40 * i, 350 - standingLength, 10, standingLength}, kNear);
    for (int i = 0; i < hanging; ++i) paint(m, {280 + 40 * i, 0, 10, hangingLength}, kNear);
    return m;
}

// EXPECT_EQ is used since ASSERT_EQ can't leave a function that returns a value.
RegionFlags analyse(const ImageMat& map, const SubjectScene& scene = {}, QcvParallelPool* pool = nullptr) {
    RegionFlags flags;
    EXPECT_EQ(subjectMaskFromDisparity(pool, map.plane(), scene, flags), Status::ok);
    return flags;
}

TEST(RegionAnalysis, CountsThinNearParts) {
    test::Pool workers;
    // Both ends of the accepted range are tried with their neighbours: 6 to 10 standing rods set
    // the flag, 5 and 11 don't. For hanging rods the range is 4 to 6.
    for (const int count : {0, 5, 6, 10, 11})
        EXPECT_EQ(analyse(rods(count, 0), {}, workers).largeRegionFlag, count == 6 || count == 10) << count;
    for (const int count : {0, 3, 4, 6, 7})
        EXPECT_EQ(analyse(rods(0, count), {}, workers).faceRegionFlag, count == 4 || count == 6) << count;
    EXPECT_FALSE(analyse(rods(8, 0, 0, 70)).largeRegionFlag) << "too short";

    ImageMat before = rods(8, 0);
    // The wall around and between the rods comes from 200 to 130, so the step to the rods falls
    // from 160 to 90 while their shape and number stay.
    for (int y = 230; y < 350; ++y) std::replace(before.row(y), before.row(y) + before.cols, kFar, 130);
    EXPECT_FALSE(analyse(before).largeRegionFlag) << "before something not much farther";
}

TEST(RegionAnalysis, LooksForSmallerPartsInLowLight) {
    SubjectScene scene;
    // Five hanging rods are a number that counts at the full length of 110. At 80 they are missed
    // until lowLight is set.
    EXPECT_FALSE(analyse(rods(0, 5, 80), scene).faceRegionFlag);
    scene.lowLight = true;
    EXPECT_TRUE(analyse(rods(0, 5, 80), scene).faceRegionFlag);
}

TEST(RegionAnalysis, FindsTheTopOfTurnedImages) {
    for (const int degree : {0, 90, 180, 270}) {
        ImageMat turned;
        ASSERT_EQ(rotateMat(nullptr, degree, rods(0, 5), turned), Status::ok);
        // All 16 pairs are tried: the flag may appear just where the degree in the scene is the
        // one by which the map was turned.
        for (const int assumed : {0, 90, 180, 270}) {
            SubjectScene scene;
            scene.degree = assumed;
            EXPECT_EQ(analyse(turned, scene).faceRegionFlag, assumed == degree) << degree << ", " << assumed;
        }
    }
}

TEST(RegionAnalysis, PeopleNarrowTheSearch) {
    const ImageMat map = rods(8, 5);
    // The first rectangle covers the standing rods at x 450, 490 and 530. Neither touches a
    // hanging rod, yet faceRegionFlag goes as well once there are two bodies or two faces.
    __tag_rect rects[] = {{450, 250, 550, 350}, {10, 10, 60, 60}};
    const Face faces[] = {{rects[0], Head::up}, {rects[1], Head::up}};
    int32_t values[2] = {};
    const struct {
        size_t faces;
        int bodies;
        bool largeRegionFlag, faceRegionFlag;
    } cases[] = {{0, 0, true, true}, {0, 1, false, true}, {0, 2, false, false}, {2, 0, false, false}};
    for (const auto& c : cases) {
        SubjectScene scene;
        scene.faces = Faces(faces).first(c.faces);
        scene.bodies = {rects, values, c.bodies};
        const RegionFlags flags = analyse(map, scene);
        EXPECT_EQ(flags.largeRegionFlag, c.largeRegionFlag);
        EXPECT_EQ(flags.faceRegionFlag, c.faceRegionFlag);
    }
    SubjectScene person;
    matCreate(person.segMask, map.rows, map.cols, kU8);
    matSetTo(person.segMask, {{255}});
    EXPECT_FALSE(analyse(map, person).faceRegionFlag);

    // A face wholly outside the picture, left of and above it. The analysis must cope with it, and
    // it still counts: without people this map sets largeRegionFlag.
    const Face strayed{{-300, -300, -200, -200}, Head::up};
    SubjectScene outside;
    outside.faces = {&strayed, 1};
    EXPECT_FALSE(analyse(map, outside).largeRegionFlag);
}

TEST(RegionAnalysis, ReportsMissingMemory) {
    const ImageMat map = rods(6, 4);
    test::failEachAllocation([&](auto fromHere) {
        RegionFlags flags;
        fromHere();
        return subjectMaskFromDisparity(nullptr, map.plane(), {}, flags);
    });
}

}  // namespace
}  // namespace tov
