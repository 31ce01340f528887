#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "hdr/shot/context.h"
#include "support/fail.h"
#include "tovalin/toolkit/hdr_skin.h"

namespace tov {
namespace {

constexpr int kWidth = 200, kHeight = 150;

/// Three equal frames with a round face before a blue wall.
struct Portrait {
    std::unique_ptr<KmeExpContext> context = std::make_unique<KmeExpContext>();
    __tag_rect face{75, 40, 125, 100};
    int32_t upright = 1;
    _tag_TOV_HDR_FACEINFO faces{1, &face, &upright};

    Portrait() {
        KmeExpContext& c = *context;
        c.frames.frameWidth = 8 * kWidth;
        c.frames.frameHeight = 8 * kHeight;
        c.exposures.evMiddleIndex = 0;
        c.exposures.evLargestIndex = 1;
        c.exposures.evSmallestIndex = 2;
        c.faceList = &faces;
        for (OwnedImage& frame : c.work.reducedFrames) {
            EXPECT_EQ(frame.create(kWidth, kHeight, TOV_I444), Status::ok);
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x) {
                    const bool skin = isFace(x, y);
                    frame.plane(0).at(x, y) = static_cast<uint8_t>((skin ? 160 : 210) + (x * 7 + y * 3) % 5);
                    frame.plane(1).at(x, y) = skin ? 108 : 150;
                    frame.plane(2).at(x, y) = skin ? 152 : 110;
                }
        }
    }
    static bool isFace(int x, int y) { return std::hypot((x - 100) / 26.0, (y - 70) / 32.0) < 1; }
};

TEST(SkinMask, CoversTheFacesOfTheReference) {
    Portrait run;
    KmeExpContext& c = *run.context;
    ASSERT_EQ(KME_GetSkinMaskRearCamera(nullptr, &c), 0);
    EXPECT_EQ(c.people.skinFaceCount, 1);
    int wrong = 0;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            wrong += (c.people.skinMask.plane().at(x, y) > 128) != Portrait::isFace(x, y);
    EXPECT_LT(wrong, 400);

    run.faces.count = 0;
    ASSERT_EQ(KME_GetSkinMaskRearCamera(nullptr, &c), 0);
    EXPECT_EQ(c.people.skinFaceCount, 0);
    EXPECT_FALSE(c.people.skinMask);
}

TEST(SkinMask, SaysWhenMemoryIsShort) {
    Portrait run;
    for (const auto make : {KME_GetSkinMaskRearCamera, KME_FusionWithSkinMask})
        EXPECT_GT(test::failEachAllocation([&] { return make(nullptr, run.context.get()); }), 20);
}

TEST(SkinMask, TakesBodyAndShadowsAlong) {
    Portrait run;
    KmeExpContext& c = *run.context;
    for (int y = 0; y < kHeight; ++y) std::fill_n(c.reduced(kReference).row(y), 30, uint8_t{40});
    ASSERT_EQ(KME_FusionWithSkinMask(nullptr, &c), 0);
    EXPECT_EQ(c.people.skinFaceCount, 1);
    EXPECT_GT(c.people.skinMask.plane().at(100, 70), 240);
    EXPECT_GT(c.people.skinMask.plane().at(100, 120), 200);  // the body
    EXPECT_GT(c.people.skinMask.plane().at(10, 20), 240);    // in the shade
    EXPECT_LT(c.people.skinMask.plane().at(170, 20), 20);

    c.outcome.fallbackCode = 5;
    c.people.skinMask.reset();
    ASSERT_EQ(KME_FusionWithSkinMask(nullptr, &c), 0);
    EXPECT_FALSE(c.people.skinMask);
}

TEST(SkinMask, HasABodyBelowTheFaceOnly) {
    Portrait run;
    std::vector<uint8_t> wall(kWidth * kHeight * 3 / 2, 210), out(kWidth * kHeight);
    __tag_PXFR_OFFSCREEN image{TOV_NV21, kWidth, kHeight, {wall.data(), wall.data() + kWidth * kHeight}, {}};
    const __tag_PXFR_OFFSCREEN mask{TOV_GRAY8, kWidth, kHeight, {out.data()}, {kWidth}};
    image.pitches[0] = image.pitches[1] = kWidth;
    for (const auto& [bottom, last] : {std::pair{kHeight - 1, 255}, {kHeight, 0}}) {
        run.face = {75, 90, 125, bottom};
        int32_t faces = 0;
        ASSERT_EQ(GetFaceSkinMask(run.context.get(), nullptr, nullptr, &image, &image, &mask, &faces), 0);
        EXPECT_EQ(out[(kHeight - 1) * kWidth + 100], last) << bottom;
    }
}

TEST(SkinMask, BlocksOfSkinComeFromTheReference) {
    Portrait run;
    KmeExpContext& c = *run.context;
    c.blocks.frameGridCols = kWidth / 4 + 2;
    c.blocks.frameGridRows = kHeight / 4 + 2;
    c.blocks.blockGrids = Buf<uint16_t>::zeroed(kBlockGrids * int64_t{c.blocks.gridCells()});
    for (auto& grid : c.cells.weightGrids) {
        grid = Buf<int16_t>::alloc(c.blocks.gridCells());
        std::fill(grid.begin(), grid.end(), int16_t{85});
    }
    const auto at = [&](int x, int y) { return int64_t{y} * c.blocks.frameGridCols + x; };
    ASSERT_EQ(KME_GetSkinMaskRearCamera(nullptr, &c), 0);
    c.blocks.blockGrid(0)[at(26, 18)] = 192;
    ASSERT_EQ(KME_FusionHardMaskWithSkinMask(nullptr, &c), 0);
    const struct {
        int x, y, reference, darkest, brightest;
    } cases[] = {{25, 18, 255, 0, 0}, {26, 18, 255, 0, 0}, {3, 3, 85, 85, 85}};
    for (const auto& e : cases) {
        EXPECT_EQ(c.cells.weightGrids[kReference][at(e.x, e.y)], e.reference);
        EXPECT_EQ(c.cells.weightGrids[kDarkest][at(e.x, e.y)], e.darkest);
        EXPECT_EQ(c.cells.weightGrids[kBrightest][at(e.x, e.y)], e.brightest);
    }
}

}  // namespace
}  // namespace tov
