/*
 * Checks how preprocessShineSpots finds lights in the working picture and fills shineMap and
 * largeShineMap, and how it colours workChroma. Each test builds a Street, paints bright
 * rectangles on its even gray, chooses settings, runs the function and reads single pixels.
 * Positions are in working pixels: workChroma has half that resolution, but the source's chroma
 * has the same, as the source is twice as large.
 */
#include "engine/refocus/shine.h"

#include <gtest/gtest.h>

#include "engine/refocus/portrait_fixture.h"
#include "mat/image_desc.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::filled;
using test::paint;

/// A gray picture at working size, from a source twice as large.
struct Street {
    static constexpr int kWidth = 400, kHeight = 300;

    // Both maps start at 77, so that a pixel left unwritten shows. The members with initializers
    // are ready before this body runs, so source already refers to its planes.
    explicit Street(int gray = 20) {
        r.workLuma = filled(kHeight, kWidth, kU8, gray);
        r.workChroma = filled(kHeight / 2, kWidth / 2, kU8C2, 128);
        r.shineMap = filled(kHeight, kWidth, kU8, 77);
        r.largeShineMap = filled(kHeight, kWidth, kU8, 77);
        r.largeShineAreaRatio = 0.005f;  // 600 pixels
        r.srcImage = source;
    }
    void light(__tag_rect at, uint8_t luma = 255) { paint(r.workLuma, at, luma); }
    int shine(int x, int y) const { return r.shineMap.row(y)[x]; }
    int mark(int x, int y) const { return r.largeShineMap.row(y)[x]; }

    ImageMat sourceLuma = filled(2 * kHeight, 2 * kWidth, kU8, 20);
    ImageMat sourceChroma = filled(kHeight, kWidth, kU8C2, 128);
    __tag_PXFR_OFFSCREEN source = twoPlaneAsImageNv21(sourceLuma.plane(), sourceChroma.plane<ChromaPair>());
    RefocusObject r;
};

TEST(Shine, BeginsLowerInBrighterPicturesAndAtHigherLevels) {
    const struct {
        int gray, level;
        int last;  // luma that isn't shine yet
    } cases[] = {{20, 0, 255}, {20, 3, 248}, {100, 3, 248}, {200, 3, 233}, {20, 5, 243}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.gray << " at level " << c.level);
        Street s(c.gray);
        s.r.settings.shineLevel = c.level;
        s.r.settings.shineThreshold = 200;
        s.light({10, 10, 11, 11}, static_cast<uint8_t>(c.last));
        // 255 has no successor in a byte, so in that case column 20 keeps the street's gray.
        // Otherwise both sides of the border are checked: at gray 20 and level 3, 248 gives 0 and
        // 249 gives more.
        if (c.last < 255) s.light({20, 10, 21, 11}, static_cast<uint8_t>(c.last + 1));
        s.light({30, 10, 31, 11});
        ASSERT_EQ(preprocessShineSpots(s.r), Status::ok);
        EXPECT_EQ(s.shine(5, 5), 0);
        EXPECT_EQ(s.shine(10, 10), 0);
        EXPECT_EQ(s.shine(20, 10) > 0, c.level > 0);
        EXPECT_EQ(s.shine(30, 10), c.level > 0 ? 200 : 0);
    }
}

// Against the limit of 600 pixels the lamp has 144, the window 2500 and the star 9. The tube stays
// below it with 480 and is refused for its shape of 48 x 10.
constexpr __tag_rect kLamp{20, 20, 32, 32}, kTube{60, 20, 108, 30}, kWindow{20, 100, 70, 150},
    kStar{150, 20, 153, 23};
constexpr __tag_rect kLampOnSign{210, 110, 218, 118}, kSign{200, 100, 300, 180};

TEST(Shine, StaysInSmallRoundLightsOnly) {
    Street s;
    s.r.settings.removeLargeShineArea = 1;
    for (const __tag_rect& light : {kLamp, kTube, kWindow, kStar}) s.light(light);
    s.light(kSign, 230);  // bright, but not shine
    // Painted after the sign, which would cover it otherwise.
    s.light(kLampOnSign);
    ASSERT_EQ(preprocessShineSpots(s.r), Status::ok);
    EXPECT_EQ(s.shine(25, 25), s.r.settings.shineThreshold);
    EXPECT_EQ(s.shine(80, 25), 0) << "too long";
    EXPECT_EQ(s.shine(40, 120), 0) << "too large";
    EXPECT_EQ(s.shine(151, 21), 0) << "too small";
    EXPECT_EQ(s.shine(214, 114), 0) << "inside a large bright area";
}

TEST(Shine, MarksWhatIsNoSmallRoundLight) {
    for (const int method : {1, 2}) {
        Street s;
        s.r.settings.refocusMethod = method;
        for (const __tag_rect& light : {kLamp, kWindow, {60, 20, 120, 30}}) s.light(light);
        ASSERT_EQ(preprocessShineSpots(s.r), Status::ok);
        EXPECT_EQ(s.mark(25, 25), 0);
        EXPECT_EQ(s.mark(80, 25), 128);
        EXPECT_EQ(s.mark(40, 120), 128);
        EXPECT_EQ(s.mark(5, 5), 0);
        // Without removeLargeShineArea a large light is marked but keeps its shine.
        EXPECT_GT(s.shine(40, 120), 0);
    }
}

TEST(Shine, FindsColouredLightsThatOutshineTheirSurroundings) {
    Street s;
    s.r.settings.enhanceColorSpotLevel = 1;
    s.light({40, 40, 46, 46}, 150);
    s.light({80, 40, 86, 46}, 150);
    // Chroma pixels 20 to 22 cover the working pixels 40 to 45, so the first light gets a colour
    // and the second stays gray.
    for (int y = 20; y < 23; ++y)
        for (int x = 20; x < 23; ++x) s.r.workChroma.row<ChromaPair>(y)[x] = {128, 180};
    ASSERT_EQ(preprocessShineSpots(s.r), Status::ok);
    EXPECT_GT(s.shine(43, 43), 0);
    EXPECT_EQ(s.shine(83, 43), 0) << "gray";
    EXPECT_EQ(s.shine(10, 10), 0);
}

TEST(Shine, GivesEachLightItsStrongestColour) {
    Street s;
    s.r.settings.enhanceColorSpotLevel = 2;
    s.light(kLamp);
    s.light(kWindow);
    // An overexposed light is coloured at its rim only.
    s.sourceChroma.row<ChromaPair>(20)[24] = {128, 150};
    // This colour is 68 and 12 away from the neutral 128, the one before only 22, so it wins for
    // the whole lamp. (31, 31) is the last pixel of the lamp, (69, 149) that of the window.
    s.sourceChroma.row<ChromaPair>(31)[31] = {60, 140};
    s.sourceChroma.row<ChromaPair>(149)[69] = {60, 140};
    for (int i = 0; i < 2; ++i) {  // a second run must not build on the first
        ASSERT_EQ(preprocessShineSpots(s.r), Status::ok);
        const auto colour = [&](int x, int y) { return s.r.workChroma.row<ChromaPair>(y / 2)[x / 2]; };
        for (const int at : {20, 25, 31}) {
            EXPECT_EQ(colour(at, at).v, 60) << at;
            EXPECT_EQ(colour(at, at).u, 140) << at;
        }
        EXPECT_EQ(colour(40, 40).v, 128);
        EXPECT_EQ(colour(40, 120).v, 128) << "too large";
    }
}

TEST(Shine, ReportsMissingMemory) {
    for (const bool remove : {false, true})
        test::failEachAllocation([&](auto fromHere) {
            Street s;
            s.r.settings.removeLargeShineArea = remove;
            s.r.settings.enhanceColorSpotLevel = 2;
            s.light(kLamp);
            // Allocations fail from here on, so those of the Street are left out.
            fromHere();
            return preprocessShineSpots(s.r);
        });
}

}  // namespace
}  // namespace tov
