/*
 * Checks how the records a host fills in become engine settings. The first tests run the
 * converters on records built on the spot and read the result from the engine context or the
 * output record, so they need no session. The calibration tests go further: one works through an
 * open session, handing over camera sizes and distortion tables before the frames, and the other
 * decodes the same calibration data twice, plainly and with the cameras exchanged.
 */
#include "api/host_records.h"

#include <gtest/gtest.h>

#include <array>

#include "api/calibration_input.h"
#include "api/refocus.h"
#include "engine/context/context.h"
#include "session.h"

namespace tov {
namespace {

// Scene mode 3 turns nlxMode on and mode 2 turns hdrInputFlag on. The second round also shows that
// a call clears the nlxMode left by the one before.
TEST(HostRecords, ReachTheEngine) {
    TovZvkContext engine;
    _tag_TOV_ZVKP_Handle handle;
    Zorvane_Param_Image params{};
    _tag_TOV_ZVK_METADATA_INTER metadata{};
    metadata.sceneMode = 3;
    // A handle without an engine is refused, so the engine has to be attached first.
    EXPECT_EQ(SetDisparityParams(&handle, &params, &metadata), TOV_INVALID);
    handle.engine = &engine;
    EXPECT_EQ(SetDisparityParams(&handle, &params, &metadata), 0);
    EXPECT_TRUE(engine.nlxMode);
    EXPECT_FALSE(engine.hdrInputFlag);
    metadata.sceneMode = 2;
    params.nStereoMatchingMethod = 2;
    EXPECT_EQ(SetDisparityParams(&handle, &params, &metadata), 0);
    EXPECT_FALSE(engine.nlxMode);
    EXPECT_TRUE(engine.hdrInputFlag);
    EXPECT_EQ(engine.stereoMethod, 2);
    // An unknown matching method is refused.
    params.nStereoMatchingMethod = 99;
    EXPECT_EQ(SetDisparityParams(&handle, &params, &metadata), TOV_INVALID);
}

TEST(HostRecords, SayHowPicturesAreRendered) {
    TovZvkContext engine;
    Zorvane_Param_Image p{};
    // Counted in thousandths: 1700 reaches the engine as 1.7.
    p.fBokehCurveParam = 1700;
    p.nForegroundBlurScale = 5;
    p.maxForegroundBlurScale = 7;
    p.largeShineLevel = 9;
    p.largeShineArea = 21;
    p.largeShineCount = 12;
    p.largeShineScale = 4;
    p.largeShineRectangle = 2;
    p.largeShineShape = 0.5f;
    p.nShineThres = 4;
    p.nShineLevel = 77;
    p.addNoise = p.nAddNoiseMode = 1;
    p.noiseThreshold = 5;
    p.noiseRadius = 1;
    SetRefocusParams(&engine, p);
    // A reference, so the checks in the loop below see what the later calls write.
    const auto& r = engine.refocus;
    EXPECT_EQ(r.bokehCurve, 1.7f);
    EXPECT_EQ((std::array{r.foregroundBlurScale, r.maxForegroundBlurScale}), (std::array{5, 7}));
    EXPECT_EQ((std::array{r.vyrBokehStateParams[0], r.largeShineArea, r.largeShineCount}),
              (std::array{9, 21, 12}));
    EXPECT_EQ((std::array{r.largeShineScale, r.largeShineRectangle, r.largeShineShape}),
              (std::array{4.0f, 2.0f, 0.5f}));
    // These two cross over: nShineThres, 4, ends up in shineLevel, and nShineLevel, 77, in
    // shineThreshold.
    EXPECT_EQ((std::array{r.shineLevel, r.shineThreshold}), (std::array{4, 77}));
    EXPECT_EQ((std::array{r.addNoiseMode, r.addNoiseThreshold, r.addNoiseRadius}), (std::array{1, 5, 1}));

    // Noisy pictures are blurred twice, and their large lights aren't lights.
    for (const int iso : {100, 50}) {
        p.iso = iso;
        SetRefocusParams(&engine, p);
        EXPECT_EQ(r.refocusMethod, iso == 100 ? 2 : 1);
        EXPECT_EQ(r.removeLargeShineArea, iso == 100);
    }
}

TEST(HostRecords, TakeParametersFromATable) {
    int32_t table[2][48];
    for (int i = 0; i < 48; ++i) {
        table[0][i] = -1;
        // Each column holds its own number plus 100, so a value tells where it came from: 119 is
        // column 19. Row 0 holds only -1, which would show up if the wrong row were read.
        table[1][i] = 100 + i;
    }
    Zorvane_Param_Image p{};
    IQUtils_Image::SetDefaultInternalParamFromParamList(1, p, table);
    EXPECT_EQ(p.reserved1[15], 0);
    EXPECT_EQ(p.bAntiCornerDistortion, 100);
    EXPECT_EQ(p.nAddNoiseMode, 119);
    EXPECT_EQ(p.fRandomNoiseIntensity, 120.0f);
    EXPECT_EQ(p.fRandomNoiseAcceptTh, 121.0f);
    EXPECT_EQ(p.bAddedToFullImg, 122);
    EXPECT_EQ(p.noiseRadius, 137);
    // Column 38 holds 138, yet filterMode keeps its 0; the columns after it must not move up to
    // close the gap.
    EXPECT_EQ(p.filterMode, 0);
    EXPECT_EQ(p.reserved3, 139);
    EXPECT_EQ(p.filterIntensity, 140.0f);
    EXPECT_EQ(p.cameraRoll, 0);
}

TEST(HostRecords, DescribeAlignedImages) {
    const __tag_PXFR_OFFSCREEN main{TOV_NV21, 130, 20, {}, {130, 130}}, aux{TOV_NV12, 64, 10, {}, {128, 64}};
    __tag_PXFR_OFFSCREEN a, b;
    EXPECT_EQ(SetHvxOffScreen(&a, &b, &main, &aux), &a);
    // Row lengths grow to a multiple of 128: 130 becomes 256, while 128 stays as it is.
    EXPECT_EQ(a.pitches[1], 256);
    EXPECT_EQ(b.pitches[0], 128);
    EXPECT_EQ(b.format, static_cast<decltype(b.format)>(TOV_NV12));
    EXPECT_EQ(a.planes[0], nullptr);
    EXPECT_EQ(ConvertToSDKVyrBokehMode(101), 1);
    EXPECT_EQ(ConvertToSDKVyrBokehMode(1), 0);
}

TEST(Calibration, FitsEachCameraToItsFrame) {
    const test::Session session(test::rigOf(800, 600));
    _tag_TOV_ZVKP_Handle& h = *static_cast<_tag_TOV_ZVKP_Handle*>(session);
    const TovZvkContext& engine = *h.engine;
    const _tagTOV_REFOCUSCAMERAIMAGE_PARAM cameras = {800, 600, 640, 480};
    ASSERT_EQ(TOV_ZVKP_SetCameraImageInfo(&h, &cameras), 0);
    float mainTable[11] = {}, auxTable[11] = {};
    mainTable[10] = 3, auxTable[10] = 5;
    ASSERT_EQ(TOV_ZVKP_SetDistortionCoef(&h, mainTable, auxTable), 0);
    h.tuning.useDisparitySize = 1;
    h.tuning.disparityWidth = 200, h.tuning.disparityHeight = 150;
    const test::Image main{TOV_NV21, 400, 300, {}, {}}, aux{TOV_NV21, 160, 120, {}, {}};
    TOV_ZVKP_SetCaliTransParam(&h, &main, &aux);  // whether such frames can be brought onto equal rows or not
    const auto& crop = *engine.imageCrop;
    EXPECT_EQ((std::array{crop.values[1], crop.values[2], crop.values[3], crop.values[4]}),
              (std::array{800, 600, 640, 480}));
    // Frame width over camera width: 400 / 800 for the main camera, 160 / 640 for the other.
    EXPECT_EQ((std::array{crop.scale1, crop.scale2}), (std::array{0.5f, 0.25f}));
    EXPECT_TRUE(engine.distortion.distortionCoefEnabled);
    EXPECT_EQ((*engine.distortion.distortionTableMain)[10], 3);
    EXPECT_EQ((*engine.distortion.distortionTableAux)[10], 5);
    EXPECT_EQ(engine.dispResolution.width, 200);
    // The switch takes effect at the next TOV_ZVKP_SetCaliTransParam(), which then puts 0 in place
    // of the fixed 200.
    h.tuning.useDisparitySize = 0;
    TOV_ZVKP_SetCaliTransParam(&h, &main, &aux);
    EXPECT_EQ(engine.dispResolution.width, 0);

    // Entries 8 and 9 are the main camera's width and height, 16 and 17 the other's.
    h.calibration.v[8] = 1, h.calibration.v[9] = 2, h.calibration.v[16] = 3, h.calibration.v[17] = 4;
    std::array<int32_t, 4> sizes{};
    ASSERT_EQ(TOV_ZVKP_GetImageSizeInCalibration(&h, &sizes[0], &sizes[1], &sizes[2], &sizes[3]), 0);
    EXPECT_EQ(sizes, (std::array{1, 2, 3, 4}));
}

TEST(Calibration, ExchangesTheCameras) {
    scene::Rig rig = test::rigOf(800, 600);
    rig.aux.width = 640;
    rig.aux.height = 480;
    std::vector<uint8_t> module = moduleCalibration(rig);
    std::vector<uint8_t> container = test::packedCalibration(rig);
    for (const auto& [type, data] : {std::pair{2, _tagTOV_ZV_CALDATA{module.data(), 512}},
                                     {5, _tagTOV_ZV_CALDATA{container.data(), 2048}}}) {
        _tagCALIBRATIONDATA plain{}, swapped{};
        IQUtils_Base::DecodeCalibrationData(data, type, plain);
        IQUtils_Base::DecodeCalibrationData(data, type, swapped, true);
        // Equal widths would hide the exchange; the rig's 800 and 640 keep the two entries apart.
        ASSERT_GT(plain.v[8], plain.v[16]) << type;
        EXPECT_EQ(swapped.v[8], plain.v[16]) << type;
        EXPECT_EQ(swapped.v[16], plain.v[8]) << type;
    }
}

}  // namespace
}  // namespace tov
