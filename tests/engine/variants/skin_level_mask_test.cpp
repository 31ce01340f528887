/*
 * Tests the mask that finds skin-coloured and thin parts and corrects depth levels and weights.
 * Room holds the planes and hands them over the way a camera would, with the colour turned back
 * and halved; Rod adds a thin object beside the face. A test paints shapes, calls run(), then
 * reads label, level and weight at single points, since the call writes into the planes of the
 * room. A changed room is therefore not used for a second case.
 */
#include "engine/variants/skin_level_mask.h"

#include <gtest/gtest.h>

#include "face_planes.h"
#include "mat/rotate.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::FacePlanes;
using test::paint;

// V comes first in ChromaPair: 200 for V and 104 for U.
constexpr ChromaPair kRedColour{200, 104};

struct Room : FacePlanes {
    explicit Room(int turn = 0, uint32_t format = TOV_NV21) : degree(turn), colourFormat(format) {
        matSetTo(luma, {{120}});
    }
    /// Hands over the colour as the camera saw it, at half the size of the map in each direction.
    Status run(std::vector<Face> faces, QcvParallelPool* pool = nullptr) {
        ImageMat straight, small;
        // Undoes the turn, for example by 270 for a degree of 90; the remainder turns 360 into 0
        // for an upright image.
        EXPECT_EQ(rotateMat(nullptr, (360 - degree) % 360, chroma, straight), Status::ok);
        const int w = straight.cols / 2, h = straight.rows / 2;
        matCreate(small, h, w, kU8C2);
        for (int y = 0; y < h; ++y)
            for (int x = 0; x < w; ++x) {
                const ChromaPair c = straight.row<ChromaPair>(2 * y)[2 * x];
                // NV12 stores U before V and NV21 the other way round, so the two values are
                // swapped for NV12.
                small.row<ChromaPair>(y)[x] = colourFormat == TOV_NV12 ? ChromaPair{c.u, c.v} : c;
            }
        // Just gives the image a luma plane of matching size; the luma that tests paint goes in as
        // luma.plane().
        ImageMat unused;
        matCreate(unused, 2 * h, 2 * w, kU8);
        const __tag_PXFR_OFFSCREEN image{
            colourFormat, 2 * w, 2 * h, {unused.data, small.data}, {2 * w, 2 * w}};
        return subjectMaskSkinLevel(
            pool, {luma.plane(), texture.plane(), image, degree, 64, faces, subjectHsvLimits[0]}, depth(),
            labels.plane());
    }
    int label(int x, int y) const { return labels.row(y)[x]; }

    int degree;
    uint32_t colourFormat;
};

TEST(SkinLevelMask, FindsSkinColouredPartsInTurnedImages) {
    constexpr MatRect kSleeve{200, 180, 44, 4};
    test::Pool workers;
    for (const uint32_t format : {TOV_NV12, TOV_NV21}) {
        for (const int degree : {0, 90, 180, 270}) {
            SCOPED_TRACE(degree);
            Room room(degree, format);
            paint(room.chroma, kSleeve, kRedColour.v, kRedColour.u);
            // Near in the second map alone, so the level expected below cannot come from the first
            // one.
            paint(room.second, kSleeve, FacePlanes::kNear);
            ASSERT_EQ(room.run({}, workers), Status::ok);
            EXPECT_EQ(room.label(216, 182), kSkinPart);
            EXPECT_EQ(room.level(216, 182), FacePlanes::kNear);
            EXPECT_EQ(room.weight(216, 182), 16384u);
            EXPECT_EQ(room.label(216, 220), 0);
            EXPECT_EQ(room.weight(216, 220), FacePlanes::kFull);
        }
    }
    Room several;
    paint(several.chroma, kSleeve, kRedColour.v, kRedColour.u);
    // The same sleeve gets no skin label when two faces are given.
    ASSERT_EQ(several.run({several.face, several.face}), Status::ok);
    EXPECT_EQ(several.label(216, 182), 0);
}

/// An angled rod that sticks out beside the face, with a hole in the map.
struct Rod : Room {
    // The two bars meet at row 140 and form one connected part.
    explicit Rod(int rodLevel) {
        for (ImageMat* m : {&map, &second}) {
            paint(*m, {360, 140, 40, 12}, rodLevel);
            paint(*m, {388, 100, 12, 40}, rodLevel);
        }
        // Cut into the first map alone. The tests probe (394, 114) inside this hole, so a level
        // found there was filled in.
        paint(map, {392, 110, 4, 8}, 0);
        matSetTo(texture, {{20}});
    }
};

TEST(SkinLevelMask, FindsThinPartsOnTheFacesLevel) {
    const struct {
        int level;
        bool found;
    } cases[] = {{60, true}, {67, true}, {68, false}, {53, true}, {52, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.level);
        Rod rod(c.level);
        ASSERT_EQ(rod.run({rod.face}), Status::ok);
        EXPECT_EQ(rod.label(394, 114), c.found ? kThinFacePart : 0);
        EXPECT_EQ(rod.level(394, 114), c.found ? c.level : 0);
        EXPECT_EQ(rod.weight(394, 114), c.found ? 16384u : FacePlanes::kFull);
        EXPECT_EQ(rod.label(320, 150), 0) << "the face is no thin part";
    }
    Rod skin(60), unmatched(60);
    // Marks just the top two rows of the rod, yet the probe 12 rows below loses its label too: a
    // part is dropped as a whole.
    paint(skin.labels, {388, 100, 12, 2}, kSkinPart);
    ASSERT_EQ(skin.run({skin.face}), Status::ok);
    EXPECT_EQ(skin.label(394, 114), 0) << "belongs to a part that was found before";
    // With texture 12 instead of 20 the part is still labelled, but its level stays 0.
    matSetTo(unmatched.texture, {{12}});
    ASSERT_EQ(unmatched.run({unmatched.face}), Status::ok);
    EXPECT_EQ(unmatched.label(394, 114), kThinFacePart);
    EXPECT_EQ(unmatched.level(394, 114), 0) << "no structure, no trust";
}

TEST(SkinLevelMask, ForgetsNearLevelsOfFlatThings) {
    constexpr MatRect kTable{200, 100, 50, 60};
    const struct {
        const char* what;
        // Texture 25 is just enough and 24 is not. A turn by 180 changes nothing, while one by 90
        // keeps the level.
        int degree, texture;
        bool striped, forgotten;
    } cases[] = {{"flat", 0, 25, false, true},
                 {"flat, upside down", 180, 25, false, true},
                 {"on its side", 90, 25, false, false},
                 {"hardly matched", 0, 24, false, false},
                 {"with boards", 0, 25, true, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Room room(c.degree);
        for (ImageMat* m : {&room.map, &room.second}) paint(*m, kTable, 30);
        paint(room.texture, kTable, c.texture);
        // Stripes of 200 on the luma of 120, two rows in every four, reach beyond the table on all
        // sides.
        for (int y = 90; c.striped && y < 170; y += 4) paint(room.luma, {190, y, 70, 2}, 200);
        ASSERT_EQ(room.run({room.face}), Status::ok);
        EXPECT_EQ(room.level(225, 130), c.forgotten ? 0 : 30);
        // A forgotten level leaves 0 with a weight of 1, while near the table's edge the far level
        // takes its place.
        EXPECT_EQ(room.weight(225, 130), c.forgotten ? 1u : FacePlanes::kFull);
        EXPECT_EQ(room.level(201, 130), c.forgotten ? FacePlanes::kFar : 30) << "beside the wall";
    }
}

TEST(SkinLevelMask, ReportsWhatIsMissing) {
    // I420 keeps U and V in separate planes instead of pairs.
    Room packed(0, TOV_I420);
    EXPECT_EQ(packed.run({}), Status::unsupported);
    test::failEachAllocation([](auto fromHere) {
        Rod rod(60);
        // Builds the image by hand because run() allocates matrices of its own, which would be
        // among the allocations that fail.
        ImageMat chroma, luma;
        matCreate(chroma, 240, 320, kU8C2);
        matCreate(luma, 480, 640, kU8);
        matSetTo(chroma, {{128, 128}});
        const __tag_PXFR_OFFSCREEN image{TOV_NV21, 640, 480, {luma.data, chroma.data}, {640, 640}};
        fromHere();
        return subjectMaskSkinLevel(
            nullptr,
            {rod.luma.plane(), rod.texture.plane(), image, 0, 64, Faces(&rod.face, 1), subjectHsvLimits[0]},
            rod.depth(), rod.labels.plane());
    });
}

}  // namespace
}  // namespace tov
