/*
 * Merges the same two exposures twice, first through the TOV_HDR functions and then through the
 * KHDR engine in a block of memory that the test provides. The engine gets the settings that the
 * first way reported as its defaults, so both must give identical pixels and the same crop
 * rectangle.
 */
#include "tovalin/toolkit/hdr_engine.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/scene/exposure.h"
#include "support/scene/scene.h"

namespace {

namespace scene = tov::scene;

TEST(HdrEngineOfHosts, MakesThePictureOfTheFacade) {
    const int width = 640, height = 480;
    // The photograph is 704 x 544, larger than the frames, which leaves a margin for the shift of
    // the dark one.
    const scene::Frame room =
        scene::photograph(scene::livingRoom(), scene::phoneRig(width + 64, height + 64), TOV_NV21).main;
    const scene::Frame bright = expose(room, width, height, {.light = 3}),
                       dark = expose(room, width, height, {.light = 0.7, .dx = 4, .dy = -2});
    const __tag_PXFR_OFFSCREEN frames[] = {bright.image, dark.image};
    const __tag_rect face = {200, 100, 280, 200};
    const int32_t up = 1;
    const KHDR_FACEREF faces = {1, &face, &up};
    // Both outputs start with the same content, so a difference can only come from the processing.
    scene::Frame usual = expose(room, width, height, {.light = 0}),
                 own = expose(room, width, height, {.light = 0});
    __tag_rect usualCrop{}, ownCrop{};

    TovHdr* hdr;
    ASSERT_EQ(TOV_HDR_Init(&hdr, 0), TOV_OK);
    _tag_TOV_ZVKP_HDR_PARAM settings;
    TOV_HDR_GetDefaultParam(hdr, &settings);
    EXPECT_EQ(TOV_HDR_Process(hdr, &settings, &faces, frames, 2, &usual.image), TOV_OK);
    TOV_HDR_GetCropRect(hdr, &usualCrop);
    TOV_HDR_Uninit(&hdr);

    // Has to outlive the manager and the engine, which work inside these 16 MiB.
    std::vector<char> block(16 << 20);
    const PlatMemHandle memory = PlatMemMgrCreate(block.data(), std::ssize(block));
    KhdrHandle* engine = nullptr;
    ASSERT_EQ(KHDR_EXP_Init(memory, &engine), TOV_OK);
    EXPECT_EQ(KHDR_SetFaceInfo(engine, &faces), TOV_OK);
    EXPECT_EQ(KHDR_SetFaceInfo(engine, nullptr), TOV_OK);  // keeps them
    // Filled by position, so the order of the fields counts.
    const __tag_KHDR_Param all = {settings.toneLength,
                                  settings.brightness,
                                  settings.toneSaturation,
                                  0,
                                  0,
                                  0,
                                  settings.curveContrast,
                                  6,
                                  0};
    EXPECT_EQ(KHDR_Run(memory, engine, frames, 2, &own.image, &all, nullptr, nullptr), TOV_OK);
    EXPECT_EQ(KHDR_GetCropRect(engine, &ownCrop), TOV_OK);
    // The engine goes before the manager that it was made with.
    EXPECT_EQ(KHDR_EXP_Uninit(memory, engine), TOV_OK);
    PlatMemMgrDestroy(memory);

    // Compared as a bool, so that a failure doesn't print whole pictures.
    EXPECT_TRUE(own.pixels == usual.pixels);
    EXPECT_EQ(ownCrop.left, usualCrop.left);
    EXPECT_EQ(ownCrop.top, usualCrop.top);
    EXPECT_EQ(ownCrop.right, usualCrop.right);
    EXPECT_EQ(ownCrop.bottom, usualCrop.bottom);
}

}  // namespace
