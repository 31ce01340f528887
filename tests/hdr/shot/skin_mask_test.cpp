/*
 * Checks how skin masks are made from face rectangles and colour, and how they then shift the
 * fusion weights towards the reference. Portrait sets up a context by hand, without registering
 * frames, so the mask steps can run on a known face at the reduced size. The later tests register
 * real frames instead, because the weights need the block grids that registration and the search
 * for ghosts leave in the context. A mask has to exist before the weights can be changed by it.
 */
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <memory>

#include "hdr/shot/context.h"
#include "support/fail.h"
#include "support/hdr/sunlit_room.h"
#include "tovalin/toolkit/hdr_skin.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

constexpr int kWidth = 200, kHeight = 150;

/// Three equal frames with a round face before a blue wall.
struct Portrait {
    std::unique_ptr<KmeExpContext> context = std::make_unique<KmeExpContext>();
    __tag_rect face{75, 40, 125, 100};
    int32_t upright = 1;
    // Points into this same object, and the context points here in turn, so a Portrait must stay
    // where it was built. Tests change the face or the count and the context sees it at once.
    _tag_TOV_HDR_FACEINFO faces{1, &face, &upright};

    Portrait() {
        KmeExpContext& c = *context;
        // The images are made at the reduced size directly, so the full frame is given as eight
        // times that, 1600 x 1200.
        c.frames.frameWidth = 8 * kWidth;
        c.frames.frameHeight = 8 * kHeight;
        c.exposures.evMiddleIndex = 0;
        c.exposures.evLargestIndex = 1;
        c.exposures.evSmallestIndex = 2;
        c.faceList = &faces;
        EXPECT_EQ(c.work.fused.create(kWidth, kHeight, TOV_I444), Status::ok);
        for (OwnedImage& frame : c.work.reducedFrames) {
            EXPECT_EQ(frame.create(kWidth, kHeight, TOV_I444), Status::ok);
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x) {
                    const bool skin = isFace(x, y);
                    // A faint pattern of 0 to 4 keeps the areas from being quite flat: the face
                    // has 160 to 164, the wall 210 to 214.
                    frame.plane(0).at(x, y) = static_cast<uint8_t>((skin ? 160 : 210) + (x * 7 + y * 3) % 5);
                    frame.plane(1).at(x, y) = skin ? 108 : 150;
                    frame.plane(2).at(x, y) = skin ? 152 : 110;
                }
        }
    }
    // An ellipse around the centre of the face rectangle, (100, 70). Its half axes of 26 and 32
    // reach slightly beyond the rectangle.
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
    // The ellipse covers about 2600 of the 30000 pixels, so an empty mask would fail by far, while
    // a soft edge passes.
    EXPECT_LT(wrong, 400);

    // The mask of the earlier call is still there and must be dropped, not kept for a shot without
    // faces.
    run.faces.count = 0;
    ASSERT_EQ(KME_GetSkinMaskRearCamera(nullptr, &c), 0);
    EXPECT_EQ(c.people.skinFaceCount, 0);
    EXPECT_FALSE(c.people.skinMask);
}

TEST(SkinMask, SaysWhenMemoryIsShort) {
    Portrait run;
    // The count must exceed 20, which shows that the steps really got as far as allocating.
    for (const auto make : {KME_GetSkinMaskRearCamera, KME_FusionWithSkinMask})
        EXPECT_GT(test::failEachAllocation([&] { return make(nullptr, run.context.get()); }), 20);
}

TEST(SkinMask, TakesBodyAndShadowsAlong) {
    Portrait run;
    KmeExpContext& c = *run.context;
    // A dark strip on the left of the reference, 40 where the wall had at least 210.
    for (int y = 0; y < kHeight; ++y) std::fill_n(c.reduced(kReference).row(y), 30, uint8_t{40});
    ASSERT_EQ(KME_FusionWithSkinMask(nullptr, &c), 0);
    EXPECT_EQ(c.people.skinFaceCount, 1);
    // In order: the middle of the face, a point 20 rows below it, the dark strip, and the bright
    // wall, which must stay out.
    EXPECT_GT(c.people.skinMask.plane().at(100, 70), 240);
    EXPECT_GT(c.people.skinMask.plane().at(100, 120), 200);  // the body
    EXPECT_GT(c.people.skinMask.plane().at(10, 20), 240);    // in the shade
    EXPECT_LT(c.people.skinMask.plane().at(170, 20), 20);

    c.outcome.fallbackCode = 5;
    // Dropped by hand first, so a mask found afterwards could only be a new one. With a fallback
    // code the step succeeds without making any.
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
    // With the face ending at 149 one row is left for the body, and it is marked. At 150 there is
    // none. The buffer isn't cleared in between, so the second round also shows that the 255 of
    // the first is overwritten.
    for (const auto& [bottom, last] : {std::pair{kHeight - 1, 255}, {kHeight, 0}}) {
        run.face = {75, 90, 125, bottom};
        int32_t faces = 0;
        ASSERT_EQ(GetFaceSkinMask(run.context.get(), nullptr, nullptr, &image, &image, &mask, &faces), 0);
        EXPECT_EQ(out[(kHeight - 1) * kWidth + 100], last) << bottom;
    }
}

TEST(SkinMask, BlocksOfSkinComeFromTheReference) {
    // The left half lies in the shadow, for which the search for ghosts takes the brightest frame.
    const test::ManyFrames f = test::sunlitRoom(640, 480, test::handHeldExposures());
    const test::Context c = test::makeContext();
    ASSERT_EQ(KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 3, nullptr), TOV_OK);
    ASSERT_EQ(c->people.skinMask.create(c->reducedWidth(), c->reducedHeight(), TOV_GRAY8), Status::ok);
    const Plane<uint8_t> skin = c->people.skinMask.plane();
    for (int y = 0; y < skin.height; ++y)
        for (int x = 0; x < skin.width; ++x) skin.at(x, y) = x < 32 ? 200 : 0;
    c->people.skinFaceCount = 1;
    EXPECT_EQ(KME_FusionHardMaskWithSkinMask(nullptr, c.get()), 0) << "there are no weights yet";

    ASSERT_EQ(KME_Deghost_HardMask(nullptr, c.get()), TOV_OK);
    const auto weights = [&](int x, int y) {
        const int64_t i = int64_t{y} * c->blocks.frameGridCols + x;
        const auto& grids = c->cells.deghostGrids;
        return std::array<int, 3>{grids[kReference][i], grids[kDarkest][i], grids[kBrightest][i]};
    };
    // Row 9 of the reference's luma blocks. It is changed after the search for ghosts, so the
    // weights found there don't depend on these values.
    uint16_t* const luma = c->blocks.blockGrid(c->frameOf(kReference)) + 9 * c->blocks.frameGridCols;
    luma[7] = 100;
    luma[8] = 192;
    const auto before = weights(9, 9);
    // The cell must belong to the brightest frame beforehand, or the change below would prove
    // nothing.
    ASSERT_EQ(weights(7, 9)[kBrightest], 255);
    ASSERT_EQ(KME_FusionHardMaskWithSkinMask(nullptr, c.get()), 0);
    // In a block of skin the brightest frame loses its whole share. At luma 100 all 255 go to the
    // reference; at 192 the darkest frame keeps 28 and 227 + 28 is again 255. The third cell stays
    // as it was.
    EXPECT_EQ(weights(7, 9), (std::array{255, 0, 0}));
    EXPECT_EQ(weights(8, 9), (std::array{227, 28, 0}));
    EXPECT_EQ(weights(9, 9), before);
}

/// Before frames are registered, and once they have been forgotten.
TEST(SkinMask, NeedsFrames) {
    const test::ManyFrames f(64, 64, {{}, {.light = 0.5}});
    const test::Context c = test::makeContext();
    for (const bool forgotten : {false, true}) {
        if (forgotten) {
            KME_PostProcessFrames(nullptr, c.get(), f.frames.data(), 2, nullptr);
            KME_EXP_FreeBuffer(nullptr, c.get());
        }
        for (const auto make : {KME_GetSkinMaskRearCamera, KME_FusionWithSkinMask})
            EXPECT_EQ(make(nullptr, c.get()), TOV_NO_MEMORY);
        // Unlike the two steps above, this one takes missing weights as nothing to do and reports
        // success.
        EXPECT_EQ(KME_FusionHardMaskWithSkinMask(nullptr, c.get()), 0);
    }
}

}  // namespace
}  // namespace tov
