#include "api/host_records.h"

#include <gtest/gtest.h>

#include "api/calibration_input.h"
#include "engine/context/context.h"
#include "session.h"

namespace tov {
namespace {

TEST(HostRecords, ReachTheEngine) {
    TovZvkContext engine;
    _tag_TOV_ZVKP_Handle handle;
    Zorvane_Param_Image params{};
    _tag_TOV_ZVK_METADATA_INTER metadata{};
    metadata.sceneMode = 3;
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
    params.nStereoMatchingMethod = 99;
    EXPECT_EQ(SetDisparityParams(&handle, &params, &metadata), TOV_INVALID);
}

TEST(HostRecords, TakeParametersFromATable) {
    int32_t table[2][48];
    for (int i = 0; i < 48; ++i) {
        table[0][i] = -1;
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
    EXPECT_EQ(p.filterMode, 0);
    EXPECT_EQ(p.reserved3, 139);
    EXPECT_EQ(p.filterIntensity, 140.0f);
    EXPECT_EQ(p.cameraRoll, 0);
}

TEST(HostRecords, DescribeAlignedImages) {
    const __tag_PXFR_OFFSCREEN main{TOV_NV21, 130, 20, {}, {130, 130}}, aux{TOV_NV12, 64, 10, {}, {128, 64}};
    __tag_PXFR_OFFSCREEN a, b;
    EXPECT_EQ(SetHvxOffScreen(&a, &b, &main, &aux), &a);
    EXPECT_EQ(a.pitches[1], 256);
    EXPECT_EQ(b.pitches[0], 128);
    EXPECT_EQ(b.format, static_cast<decltype(b.format)>(TOV_NV12));
    EXPECT_EQ(a.planes[0], nullptr);
    EXPECT_EQ(ConvertToSDKVyrBokehMode(101), 1);
    EXPECT_EQ(ConvertToSDKVyrBokehMode(1), 0);
}

TEST(Calibration, ExchangesTheCameras) {
    scene::Rig rig = test::rigOf(800, 600);
    rig.aux.width = 640;
    rig.aux.height = 480;
    std::vector<uint8_t> module = moduleCalibration(rig);
    const _tagTOV_ZV_CALDATA data = {module.data(), 512};
    _tagCALIBRATIONDATA plain{}, swapped{};
    IQUtils_Base::DecodeCalibrationData(data, 2, plain);
    IQUtils_Base::DecodeCalibrationData(data, 2, swapped, true);
    ASSERT_GT(plain.v[8], plain.v[16]);
    EXPECT_EQ(swapped.v[8], plain.v[16]);
    EXPECT_EQ(swapped.v[16], plain.v[8]);
}

}  // namespace
}  // namespace tov
