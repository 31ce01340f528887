/*
 * Merges a bright and a dark exposure of an enlarged portrait and compares the face in the result
 * with the face in the bright exposure. faceTone measures both over the same rectangle, so the
 * limits are shares of what the bright frame shows rather than fixed levels.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "face/portrait.h"
#include "support/scene/exposure.h"
#include "tovalin/toolkit/hdr_engine.h"

namespace tov {
namespace {

struct Tone {
    double luma = 0, contrast = 0, red = 0;
};

/// Of the part between eyebrows and chin.
Tone faceTone(const __tag_PXFR_OFFSCREEN& frame) {
    Tone t;
    double squares = 0;
    int n = 0;
    for (int y = 38 * 8; y < 76 * 8; ++y)
        for (int x = 36 * 8; x < 66 * 8; ++x, ++n) {
            const double luma = frame.planes[0][y * frame.pitches[0] + x];
            t.luma += luma;
            squares += luma * luma;
            // In NV21 each 2 x 2 pixels share a pair of bytes with the red difference first; x / 2
            // * 2 finds it, so 290 and 291 both read byte 290.
            t.red += frame.planes[1][y / 2 * frame.pitches[1] + x / 2 * 2];
        }
    t.luma /= n;
    t.red /= n;
    // Mean of squares less square of the mean, so luma must already be divided by n.
    t.contrast = std::sqrt(squares / n - t.luma * t.luma);
    return t;
}

TEST(TwoFramePortrait, SkinKeepsItsToneAndItsShadows) {
    const int side = 800;
    test::Encoded large(test::ColorPicture(test::portrait()).enlarged(8), TOV_NV21),
        result(test::ColorPicture(side, side), TOV_NV21);
    const scene::Frame picture{{}, large.image};
    const scene::Frame bright = scene::expose(picture, side, side, {.light = 1.6}),
                       dark = scene::expose(picture, side, side, {.light = 0.3});
    const __tag_PXFR_OFFSCREEN frames[] = {bright.image, dark.image};
    __tag_KHDR_Param settings{};
    settings.lToneLength = 20;
    settings.lBrightness = -10;
    settings.lCurveContrast = 30;
    settings.lGhostThreshold = 6;
    KhdrHandle* engine = nullptr;
    ASSERT_EQ(KHDR_EXP_Init(nullptr, &engine), TOV_OK);
    // Only an expectation, so that a failed merge still reaches the Uninit below.
    EXPECT_EQ(KHDR2Frame_Run(nullptr, engine, frames, 2, &result.image, &settings, nullptr, nullptr), TOV_OK);
    KHDR_EXP_Uninit(nullptr, engine);
    const Tone fused = faceTone(result.image), lit = faceTone(bright.image);
    // Mixed like the wall behind it, the face loses a quarter of its contrast and looks gray.
    EXPECT_GT(fused.contrast, 0.85 * lit.contrast);
    EXPECT_GT(fused.luma, 0.85 * lit.luma);
    EXPECT_GT(fused.red, lit.red);
}

}  // namespace
}  // namespace tov
