/*
 * Paints one blob beside the face into the drawn scene, runs the repair on the area around the
 * face, and reads the level and the weight inside the blob. Whether the blob goes to the wall's
 * level or stays with a lower weight depends on its texture, size, level and place. The other
 * tests cover an area with many labelled columns and failing allocations.
 */
#include "engine/variants/face_blob_repair.h"

#include <gtest/gtest.h>

#include "face_planes.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::FacePlanes;
using test::paint;

Status repair(FacePlanes& p) { return faceRectBlobRepair(p.evidence(), p.area, 64, p.depth()); }

TEST(FaceBlobRepair, JudgesBlobsByTheirTexture) {
    // For the 8 x 8 blob at level 60, texture 2 sends it to the wall, while from 3 on it stays and
    // its weight climbs from 256 to the full 4096. The 40 x 40 blob still goes at texture 6. A
    // hole of level 0 is filled however strong its texture is.
    const struct {
        const char* what;
        MatRect blob;
        int level, texture, newLevel;
        uint32_t weight;
    } cases[] = {{"guessed", {230, 100, 8, 8}, 60, 2, 200, 1024},
                 {"a hole", {230, 100, 8, 8}, 0, 40, 200, 1024},
                 {"at the area's edge", {205, 100, 10, 8}, 60, 2, 200, 1},
                 {"hardly matched", {230, 100, 8, 8}, 60, 3, 60, 256},
                 {"badly matched", {230, 100, 8, 8}, 60, 7, 60, 512},
                 {"matched", {230, 100, 8, 8}, 60, 10, 60, 1024},
                 {"better", {230, 100, 8, 8}, 60, 13, 60, 1351},
                 {"well", {230, 100, 8, 8}, 60, 16, 60, 4096},
                 {"larger and guessed", {220, 100, 40, 40}, 60, 6, 200, 1024},
                 {"not as near as the face", {230, 100, 8, 8}, 80, 2, 80, 4096}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        FacePlanes p;
        paint(p.map, c.blob, c.level);
        paint(p.texture, c.blob, c.texture);
        ASSERT_EQ(repair(p), Status::ok);
        EXPECT_EQ(p.level(c.blob.x + 4, c.blob.y + 4), c.newLevel);
        EXPECT_EQ(p.weight(c.blob.x + 4, c.blob.y + 4), c.weight);
        // The middle of the face must come through every case unchanged.
        EXPECT_EQ(p.level(320, 150), FacePlanes::kNear);
        EXPECT_EQ(p.weight(320, 150), FacePlanes::kFull);
    }
}

TEST(FaceBlobRepair, LeavesCrowdsAlone) {
    // 60 columns are exactly a quarter of the area's width, and that is enough to stop the repair.
    // The blob at column 230 lies under the labels in both runs, so only their extent can make the
    // difference.
    for (const int labelled : {60, 59}) {  // of 240 columns
        FacePlanes p;
        paint(p.map, {230, 100, 8, 8}, 0);
        paint(p.labels, {200, 20, labelled, 270}, kFaceThin);
        ASSERT_EQ(repair(p), Status::ok);
        EXPECT_EQ(p.level(232, 102), labelled == 60 ? 0 : 200);
    }
}

TEST(FaceBlobRepair, ReportsMissingMemory) {
    test::failEachAllocation([](auto fromHere) {
        FacePlanes p;
        fromHere();
        return repair(p);
    });
}

}  // namespace
}  // namespace tov
