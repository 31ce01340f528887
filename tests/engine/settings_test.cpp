/*
 * Checks how the TOVZVK calls treat their arguments, by the status they return and by what they
 * leave in the context. A status of 0 means accepted; 2 or TOV_INVALID means refused. The settings
 * tests read the context's fields directly, and mostly make an accepted call before a refused one,
 * so that the first value, still in place, proves that the refusal stored nothing. The table of
 * bad requests needs a context from TOVZVK_Init instead, and the last test follows image data into
 * the context's own planes.
 */
#include <gtest/gtest.h>

#include <vector>

#include "engine/context/context.h"

namespace {

/// Each call must be accepted at its limits and refused, without a trace, one step beyond.
TEST(Settings, KeepToTheirRanges) {
    TovZvkContext c;
    const tov::RefocusSettings& r = c.refocus;
    // The map must keep the shape of the picture: 4000 x 3000 and 1000 x 750 are both 4:3, while
    // 1000 x 700 is not. The height read below still comes from this first call.
    EXPECT_EQ(TOVZVK_SetDispResolution(&c, 4000, 3000, 1000, 750), 0);
    EXPECT_EQ(TOVZVK_SetDispResolution(&c, 4000, 3000, 1000, 700), 2);
    EXPECT_EQ(TOVZVK_SetDispResolution(&c, 0, 0, 0, 0), 2);
    EXPECT_EQ(c.dispResolution.height, 750);

    EXPECT_EQ(TOVZVK_SetStereoMatchingMethod(&c, 1), 0);
    EXPECT_EQ(TOVZVK_SetStereoMatchingMethod(&c, 2), 0);
    EXPECT_EQ(c.costKind, 3);  // method 1 leaves it behind
    EXPECT_EQ(TOVZVK_SetStereoMatchingMethod(&c, 6), 2);
    EXPECT_EQ(c.stereoMethod, 2);

    // Numbers out of range are not refused here but replaced: the level 9 is stored as 5, and -1
    // gives a threshold of 64.
    EXPECT_EQ(TOVZVK_SetShineParma(&c, 9, -1), 0);
    EXPECT_EQ(r.shineLevel, 5);
    EXPECT_EQ(r.shineThreshold, 64);

    EXPECT_EQ(TOVZVK_SetImproveSpotSatParam(&c, 10, -100), 0);
    EXPECT_EQ(r.improveSpotSatBias, -68);
    // This writes the same array as TOVZVK_SetVyrBokehStateParam. Its first entry stays 12, so the
    // refusal of 0.71 has also kept the 13 of that call out.
    EXPECT_EQ(TOVZVK_SetRemoveLargeShineAreaParam(&c, 12, 50, 10.0f, 5.0f, 0.69f, 30), 0);
    EXPECT_EQ(TOVZVK_SetRemoveLargeShineAreaParam(&c, 13, 50, 10.0f, 5.0f, 0.71f, 30), 2);
    EXPECT_EQ(r.vyrBokehStateParams[0], 12);
    EXPECT_EQ(TOVZVK_SetDepthLowTh(&c, 5.0f, 6.0f), 0);
    EXPECT_EQ(TOVZVK_SetDepthLowTh(&c, 1.0f, 7.0f), 2);
    EXPECT_EQ(c.depthLowTh[0], 5.0f);
    // As an unsigned number, -1 is 4294967295, so this tests the upper limit.
    EXPECT_EQ(TOVZVK_SetPerformanceLevel(&c, static_cast<uint32_t>(-1)), 2);
    EXPECT_EQ(TOVZVK_SetAutoBlurParam(&c, 25, 20, 1.0f), 2);
    EXPECT_EQ(TOVZVK_SetAddRandomNoiseParam(&c, 0, 3, 20.0f, 0.99f), 0);
    EXPECT_EQ(TOVZVK_SetAddRandomNoiseParam(&c, 1, 3, 20.0f, 1.0f), 2);
    EXPECT_FALSE(r.noiseFullImageFlag);
    EXPECT_EQ(TOVZVK_SetMaxBlurLevel(nullptr, 100), 2);

    // Without effect, but with limits.
    EXPECT_EQ(TOVZVK_SetSpotSharpenParam(&c, 400, 3), 0);
    EXPECT_EQ(TOVZVK_SetSpotSharpenParam(&c, 401, 3), 2);
    EXPECT_EQ(TOVZVK_SetDepthLowBlurIntensity(&c, 101), 2);
    EXPECT_EQ(TOVZVK_SetDepthLowFaceParma(&c, 15, 30), 0);
    EXPECT_EQ(TOVZVK_SetDepthLowFaceParma(&c, 15, 31), 2);
    // The result is a float and leaves no room for a separate status, so a missing context gives
    // the number 2 that the other calls use for a refusal.
    EXPECT_EQ(TOVZVK_GetAbsDispDiffOfDepthMap(nullptr), 2.0f);
}

/// One number each, the others at values that are accepted.
TEST(Settings, StoreWhatIsWithinTheirLimits) {
    using Context = TovZvkContext;
    constexpr int64_t kFlag = -1;  // any number but 0 switches on
    // Each row holds the text of its call for failure messages, the limits, and two lambdas that
    // capture nothing and so convert to plain function pointers. Fields of different types are
    // compared as double.
    const struct {
        const char* what;
        int64_t low, high;
        int32_t (*set)(Context*, int64_t);
        double (*stored)(const Context&);
    } cases[] = {
#define TOV_SETTING(low, high, call, field)                                                                 \
    {                                                                                                       \
#call, low, high,                                                                                   \
            [](Context * c,                                                                                 \
               int64_t x) -> int32_t { return call; },                                                      \
                                                    [](const Context& c)                                    \
                                                         -> double { return static_cast<double>(c.field); } \
    }
        TOV_SETTING(1, 16, TOVZVK_SetForegroundBlurScale(c, int32_t(x)), refocus.foregroundBlurScale),
        TOV_SETTING(1, 10, TOVZVK_SetMaxForegroundBlurScale(c, int32_t(x)), refocus.maxForegroundBlurScale),
        TOV_SETTING(0, 5, TOVZVK_SetAddNoiseParam(c, uint32_t(x), 1), refocus.addNoiseThreshold),
        TOV_SETTING(0, 5, TOVZVK_SetAddNoiseParam(c, 1, uint32_t(x)), refocus.addNoiseRadius),
        TOV_SETTING(0, 3, TOVZVK_SetVyrBokehDegree(c, uint32_t(x)), refocus.vyrBokehDegree),
        TOV_SETTING(0, 30, TOVZVK_SetVyrBokehStateParam(c, uint32_t(x), 1, 1),
                    refocus.vyrBokehStateParams[0]),
        TOV_SETTING(0, 100, TOVZVK_SetVyrBokehStateParam(c, 1, uint32_t(x), 1),
                    refocus.vyrBokehStateParams[1]),
        TOV_SETTING(0, 5, TOVZVK_SetVyrBokehStateParam(c, 1, 1, uint32_t(x)), refocus.vyrBokehStateParams[2]),
        TOV_SETTING(0, 2, TOVZVK_SetDepthCamDepthUsageState(c, uint32_t(x)), depthCam.usageState),
        TOV_SETTING(kFlag, 1, TOVZVK_SetbAntiHighAngleShot(c, x), bAntiHighAngleShot),
        TOV_SETTING(kFlag, 1, TOVZVK_SetbKeepPorDepthConsistentBySeg(c, x), bKeepPorDepthConsistentBySeg),
        TOV_SETTING(kFlag, 1, TOVZVK_SetbRemoveBokehStairArtifact(c, x), refocus.removeBokehStairArtifact),
#undef TOV_SETTING
    };
    for (const auto& x : cases) {
        SCOPED_TRACE(x.what);
        // A new context for each row keeps one setting from hiding the effect of another.
        Context c;
        EXPECT_EQ(x.set(nullptr, x.high), TOV_INVALID);
        if (x.low == kFlag) {
            // The stored flag must be exactly 0 or 1: both 2 and -1 have to come back as 1.
            for (const int64_t on : {0, 2, -1}) {
                EXPECT_EQ(x.set(&c, on), 0);
                EXPECT_EQ(x.stored(c), on != 0);
            }
            continue;
        }
        // For limits of 1 and 16, this stores 1, then 16, and has 17 and 0 refused, after which 16
        // must still be there. Where the lower limit is 0 and the argument unsigned, low - 1 wraps
        // to 4294967295 and is refused as too large.
        EXPECT_EQ(x.set(&c, x.low), 0);
        EXPECT_EQ(x.stored(c), static_cast<double>(x.low));
        EXPECT_EQ(x.set(&c, x.high), 0);
        EXPECT_EQ(x.set(&c, x.high + 1), TOV_INVALID);
        EXPECT_EQ(x.set(&c, x.low - 1), TOV_INVALID);
        EXPECT_EQ(x.stored(c), static_cast<double>(x.high));
    }
}

TEST(Settings, TellWhatTheLastRenderingFound) {
    TovZvkContext c;
    // The results are put in by hand, so the getters can be tested without rendering. Two
    // different numbers show that area and count are not swapped.
    c.vyrBokehState = 1;
    c.vyrBokehStateValues = {60, 3};
    int32_t area = 0, count = 0;
    EXPECT_EQ(TOVZVK_GetVyrBokehState(&c), 1);
    ASSERT_EQ(TOVZVK_GetVyrBokehStateValues(&c, &area, &count), 0);
    EXPECT_EQ(area, 60);
    EXPECT_EQ(count, 3);
    EXPECT_EQ(TOVZVK_GetVyrBokehState(nullptr), 2);
}

/// Callers go on with what a function has written, unless its status says that it hasn't.
TEST(Requests, SayWhatArgumentsCannotBeUsed) {
    TovZvkContext* c = nullptr;
    ASSERT_EQ(TOVZVK_Init(&c, 1), 0);
    // NV21 needs 64 * 64 bytes of luma and half as many of interleaved chroma, which makes 64 *
    // 96. The second plane starts right behind the first.
    std::vector<uint8_t> pixels(64 * 96);
    const __tag_PXFR_OFFSCREEN image{TOV_NV21, 64, 64, {pixels.data(), pixels.data() + 64 * 64}, {64, 64}};
    __tag_PXFR_OFFSCREEN gray = image, none{};
    gray.format = TOV_GRAY8;
    DisparityInputInfo info;
    ASSERT_EQ(TOVZVK_GetDefaultParam(&info), 0);
    const _tag_REFOCUS_PARAM focus{20, 20, 50};
    uint8_t blob[64] = {};
    int32_t threshold;
    // The calls run while this table is being filled, from top to bottom and on the same context;
    // the loop below only compares their results. A row that expects no calibration therefore
    // relies on the rows before it not having set one.
    const struct {
        const char* what;
        int32_t status;
    } cases[] = {
        {"no context", TOVZVK_CalcDisparityMap(nullptr, &image, &image, &info)},
        {"no information", TOVZVK_CalcDisparityMap(c, &image, &image, nullptr)},
        {"no second frame", TOVZVK_CalcDisparityMap(c, &image, nullptr, &info)},
        {"a gray frame", TOVZVK_CalcDisparityMap(c, &gray, &gray, &info)},
        {"no context at any angle", TOVZVK_CalcDisparityMap_Diagonal(nullptr, &image, &image, &info)},
        {"no information at any angle", TOVZVK_CalcDisparityMap_Diagonal(c, &image, &image, nullptr)},
        {"no calibration at any angle", TOVZVK_CalcDisparityMap_Diagonal(c, &image, &image, &info)},
        {"a calibration of another size", TOVZVK_SetCaliData(c, blob, 64)},
        {"no calibration", TOVZVK_CalCaliData(c, 64, 64, 64, 64)},
        {"nothing to flip", TOVZVK_FlipDisparityMap(c, nullptr, 64, 0)},
        {"no size", TOVZVK_GetDispMapSize(c, nullptr)},
        {"no block", TOVZVK_GetDisparityMap(c, nullptr)},
        {"no source", TOVZVK_DoRefocus(c, nullptr, 0, nullptr, &focus, &image)},
        {"no focus", TOVZVK_DoRefocus(c, nullptr, 0, &image, nullptr, &image)},
        {"an empty source", TOVZVK_DoRefocus(c, nullptr, 0, &none, &focus, &image)},
        {"no mask", TOVZVK_GetDepthMask(c, nullptr, 0, &image, &focus, nullptr, &threshold)},
        {"no plain mask", TOVZVK_GetDepthMaskForNLX(c, nullptr, 0, &image, &focus, nullptr)},
        {"no picture before", TOVZVK_GetDepthMaskAfterRefocus(c, &image)},
        {"nothing to resize", TOVZVK_ImageResizeCubic2X(c, nullptr, &gray)},
        {"no map", TOVZVK_LoadDisparityMap(c, nullptr)},
        {"no focus rectangle", TOVZVK_SetFocusRect(c, nullptr)},
        {"three calibration values", TOVZVK_SetDepthCamDynamicCalibData(c, blob, 3)},
        {"nowhere to count lights", TOVZVK_GetVyrBokehStateValues(c, nullptr, &threshold)},
    };
    for (const auto& x : cases) EXPECT_EQ(x.status, TOV_INVALID) << x.what;
    TOVZVK_Uninit(&c);
}

TEST(Settings, CopyTheImagesTheyAreGiven) {
    TovZvkContext c;
    std::vector<uint8_t> bytes(142 * 150);
    // The pitch of 150 is even, so every row has 0 in even columns and 255 in odd ones. Each 2 x 2
    // block then averages 127.5, which is rounded up to 128 in the 71 x 71 mask.
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = i % 2 ? 255 : 0;
    __tag_PXFR_OFFSCREEN mask{TOV_GRAY8, 142, 142, {bytes.data()}, {150}};
    ASSERT_EQ(TOVZVK_SetVyrBokehMask(&c, &mask), 0);
    for (int y = 0; y < 71; ++y) {
        for (int x = 0; x < 71; ++x) ASSERT_EQ(c.vyrBokehMask.row(y)[x], 128);
    }
    // Only the width changes, so this is a mask of 71 x 142.
    mask.width = 71;
    EXPECT_EQ(TOVZVK_SetVyrBokehMask(&c, &mask), 2);

    // Three pixels of two bytes fill 6 of the 8 bytes in a row, and the 99s are padding. The copy
    // is packed: its step is 6, and the last pixel of its second row is 6, not a 99.
    std::vector<uint16_t> depth = {1, 2, 3, 99, 4, 5, 6, 99};
    __tag_PXFR_OFFSCREEN image{TOV_GRAY16, 3, 2, {reinterpret_cast<uint8_t*>(depth.data())}, {8}};
    ASSERT_EQ(TOVZVK_SetDepthFromDepthCam(&c, &image), 0);
    EXPECT_EQ(c.depthCam.depth.step, 6);
    EXPECT_EQ(c.depthCam.depth.row<uint16_t>(1)[2], 6);
    // A row of three 16-bit pixels does not fit into 4 bytes.
    image.pitches[0] = 4;
    EXPECT_EQ(TOVZVK_SetIRFromDepthCam(&c, &image), 2);
    // With one byte per pixel the pitch of 4 is enough, so the depth call refuses the format
    // itself, while the same image is accepted as a disparity map.
    image.format = TOV_GRAY8;
    EXPECT_EQ(TOVZVK_SetDepthFromDepthCam(&c, &image), 2);
    EXPECT_EQ(TOVZVK_LoadDisparityMap(&c, &image), 0);
    EXPECT_EQ(c.depth.disparityMap8.cols, 3);
}

}  // namespace
