/*
 * Checks the variants of the shine detector on a drawn street and two of their helpers on their
 * own. The detectors take the same input and fill a shine plane and a plane of marks, so one loop
 * can hold them to the same expectations, apart from the lower ceiling of the Alt variant. The
 * helper tests use small shapes whose pixel counts and means can be worked out by hand.
 */
#include "engine/variants/shine_variants.h"

#include "engine/refocus/portrait_fixture.h"
#include "support/fail.h"

namespace tov {
namespace {

using test::filled;
using test::paint;

// The lamp has 16 * 16 = 256 pixels, the window 100 * 80 = 8000.
constexpr __tag_rect kLamp{20, 20, 36, 36}, kWindow{120, 100, 220, 180};

/// A dark street with a lamp and a lit window, which is too large to be a light.
struct Street {
    static constexpr int kWidth = 400, kHeight = 300;

    Street() {
        paint(luma, kLamp, 255);
        paint(luma, kWindow, 255);
    }
    ShineInput input() { return {pool, luma.plane(), chroma.plane<ChromaPair>(), settings, 200, 0.005f}; }

    test::Pool pool;
    RefocusSettings settings;
    ImageMat luma = filled(kHeight, kWidth, kU8, 20), chroma = filled(kHeight / 2, kWidth / 2, kU8C2, 128);
    // Starts at 77, a value no test expects, so an output pixel that was never written shows up.
    ImageMat shine = filled(kHeight, kWidth, kU8, 77), marks = filled(kHeight, kWidth, kU8, 77);
};

TEST(ShineVariants, FindWhatTheStageFinds) {
    for (const auto detect : {detectShineSpotsAlt, detectShineSpotsHalf, detectShineSpotsScaled})
        for (const int remove : {0, 1}) {
            Street s;
            s.settings.refocusMethod = 1;
            s.settings.removeLargeShineArea = remove;
            // The lamp keeps the threshold as its level either way; the window drops to 0 when
            // large areas are removed.
            const int lamp = s.settings.shineThreshold, window = remove ? 0 : lamp;
            ASSERT_EQ(detect(s.input(), s.shine.plane(), s.marks.plane()), Status::ok);
            const auto shine = [&](int x, int y) { return int{s.shine.row(y)[x]}; };
            EXPECT_EQ(shine(5, 5), 0);
            EXPECT_EQ(shine(299, 399 - 100), 0);
            // Alt limits both lights to 4, the level that capLooseShine leaves to large ones.
            EXPECT_EQ(shine(28, 28), detect == detectShineSpotsAlt ? std::min(lamp, 4) : lamp);
            EXPECT_EQ(shine(170, 140), detect == detectShineSpotsAlt ? std::min(window, 4) : window);
            if (!remove) {
                EXPECT_EQ(s.marks.row(28)[28], 0);
                EXPECT_EQ(s.marks.row(140)[170], 128);
            }
        }
}

TEST(ShineVariants, BringThePictureToAnySize) {
    Street s;
    // Half, a quarter and a size that is no whole fraction of 400 by 300.
    for (const auto& [width, height] : {std::pair{200, 150}, {100, 75}, {333, 217}}) {
        ImageMat shine = filled(height, width, kU8, 77);
        ASSERT_EQ(detectShineSpotsScaled(s.input(), shine.plane(), {}), Status::ok);
        // The probe moves with the size: for 333 by 217 the lamp's centre (28, 28) becomes (23,
        // 20).
        EXPECT_GT(shine.row(28 * height / 300)[28 * width / 400], 0) << width;
        EXPECT_EQ(shine.row(60 * height / 300)[28 * width / 400], 0) << width;
    }
}

TEST(ShineVariants, LowerWhatIsNoCompactLight) {
    // Up to 21 pixels count as small here.
    ImageMat shine = filled(Street::kHeight, Street::kWidth, kU8, 0);
    // The dot has 16 pixels and the dash 20, so both are small enough and the dash fails by its
    // length alone; the large one has 36. The faint one is already below the cap of 4 and must not
    // be raised to it.
    const __tag_rect dot{20, 20, 24, 24}, dash{60, 20, 70, 22}, large{100, 20, 106, 26},
        faint{140, 20, 143, 23};
    for (const __tag_rect& light : {dot, dash, large}) paint(shine, light, 60);
    paint(shine, faint, 3);
    ASSERT_EQ(capLooseShine(nullptr, shine.plane()), Status::ok);
    EXPECT_EQ(shine.row(21)[21], 60);
    EXPECT_EQ(shine.row(21)[62], 4) << "too long";
    EXPECT_EQ(shine.row(21)[102], 4) << "too large";
    EXPECT_EQ(shine.row(21)[141], 3);
    EXPECT_EQ(shine.row(5)[5], 0);
}

TEST(ShineVariants, KeepSmallLightsWhenReducing) {
    Street s;
    s.luma.row(200)[50] = 255;
    for (const int factor : {2, 4}) {
        const int width = Street::kWidth / factor, height = Street::kHeight / factor;
        ImageMat scratch = filled(height, width, kU8, 0), luma = scratch, chroma;
        matCreate(luma, height, width + 1, kU8);
        matCreate(luma, height, width, kU8);
        matCreate(chroma, height / 2, width / 2, kU8C2);
        reduceShinePlanes(s.input(), factor, scratch.plane(), luma.plane(), chroma.plane<ChromaPair>());
        // Rounded mean of a block with one pixel of 255 among 20s: 317 / 4 = 79 for factor 2 and
        // 563 / 16 = 35 for factor 4.
        const int mean = (255 + (factor * factor - 1) * 20 + factor * factor / 2) / (factor * factor);
        // The bright block's mean spreads to the pixel two columns and two rows away, and has
        // ended three rows away.
        EXPECT_EQ(luma.row(200 / factor + 2)[50 / factor - 2], mean);
        EXPECT_EQ(luma.row(200 / factor + 3)[50 / factor], 20);
        EXPECT_EQ(chroma.row<ChromaPair>(3)[3].u, 128);
    }
}

TEST(ShineVariants, ReportMissingMemoryAndTinyPictures) {
    Street s;
    for (const auto detect : {detectShineSpotsAlt, detectShineSpotsHalf, detectShineSpotsScaled})
        test::failEachAllocation([&] { return detect(s.input(), s.shine.plane(), s.marks.plane()); });
    // A picture one pixel wide is refused.
    EXPECT_EQ(detectShineSpotsScaled(s.input(), s.shine.plane().window(0, 0, 1, 9), {}), Status::invalid);
}

}  // namespace
}  // namespace tov
