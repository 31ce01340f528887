/*
 * Checks how tone thresholds and colour offsets are derived from the histograms and exposure
 * values of three frames. The fixture fills a context in which frame 0 is the reference, and
 * `analyse` feeds three ramps through the threshold function. The last test goes through
 * `KME_CalMatchTable` instead, which reads the histograms kept in the context and leaves its
 * results there.
 */
#include "hdr/motion/frame_light.h"

#include <gtest/gtest.h>

#include <cmath>

#include "support/hdr/many_frames.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

using Histogram = std::array<uint32_t, 256>;

/// A ramp from black to white, exposed.
Histogram ramp(double light) {
    Histogram h{};
    // At light 1 each of the 256 levels gets 256 of the 65536 samples. At light 4 the factor is
    // about 1.87, so nearly half of them pile up at 255, as in a clipped frame.
    for (int i = 0; i < 65536; ++i)
        ++h[static_cast<size_t>(std::min(std::pow(light, 0.45) * i / 256, 255.0))];
    return h;
}

class FrameLight : public ::testing::Test {
  protected:
    FrameLight() {
        c_->frames.frameCount = 3;
        c_->exposures.evLargestIndex = 1;
        c_->exposures.evSmallestIndex = 2;
        c_->exposures.frameEvQ10 = {900, 3600, 300};
    }
    // The count of 65536 passed below has to equal the sum of each ramp.
    ToneThresholds analyse(double dark = 0.25, double bright = 4, double own = 1) {
        const Histogram d = ramp(dark), b = ramp(bright), r = ramp(own);
        ToneThresholds t;
        EXPECT_EQ(KME_GetHighlightShadowY_Old(nullptr, c_.get(), d.data(), b.data(), r.data(), 65536,
                                              &t.highlight, &t.highlightStart, &t.highlightSlope,
                                              &t.shadowFull, &t.shadow, &t.shadowSlope),
                  TOV_OK);
        return t;
    }
    test::Context c_ = test::makeContext();
};

TEST_F(FrameLight, HighlightsAndShadowsHaveRampsOfFullHeight) {
    const ToneThresholds t = analyse();
    EXPECT_GE(t.highlight, 200);
    EXPECT_LE(t.highlight, 240);
    // The product has to be exactly 256, so a ramp of 32 levels needs a slope of 8. A rounded
    // slope would end short of full weight or beyond it.
    EXPECT_EQ((t.highlight - t.highlightStart) * t.highlightSlope, 256);
    EXPECT_GT(t.shadowFull, 16);
    EXPECT_LT(t.shadow, t.highlightStart);
    EXPECT_EQ((t.shadow - t.shadowFull) * t.shadowSlope, 256);
}

TEST_F(FrameLight, FramesThatHardlyDifferHaveNothingToAdd) {
    // Frame 1 is now only 100 from the reference instead of 2700. A start of 256 lies above the
    // highest level, 255, so the highlight ramp never begins, while the shadows keep theirs.
    c_->exposures.frameEvQ10 = {900, 1000, 300};
    EXPECT_EQ(analyse().highlightStart, 256);
    EXPECT_GT(analyse().shadow, 0);
    // Now frame 2 is the one that hardly differs, and only the shadow ramp goes.
    c_->exposures.frameEvQ10 = {900, 3600, 800};
    EXPECT_EQ(analyse().shadow, 0);
    EXPECT_LT(analyse().highlight, 256);
}

TEST_F(FrameLight, OtherColoursKeepTheBrightestFrameOut) {
    for (Histogram* h : {&c_->exposures.frameHistograms[0][0], &c_->exposures.frameHistograms[0][1],
                         &c_->exposures.frameHistograms[0][2]})
        *h = ramp(h == &c_->exposures.frameHistograms[0][0]   ? 0.8
                  : h == &c_->exposures.frameHistograms[0][1] ? 0.2
                                                              : 3);
    const auto tint = [&](int own, int dark, int bright) {
        // Both colour channels are emptied first, or levels of the previous call would count too.
        for (size_t k = 0; k < 3; ++k)
            c_->exposures.frameHistograms[1][k] = c_->exposures.frameHistograms[2][k] = {};
        // All 100 samples share one level, which makes the mean of each frame exactly that level.
        c_->exposures.frameHistograms[1][0][static_cast<size_t>(own)] = 100;
        c_->exposures.frameHistograms[1][1][static_cast<size_t>(dark)] = 100;
        c_->exposures.frameHistograms[1][2][static_cast<size_t>(bright)] = 100;
        EXPECT_EQ(KME_CalMatchTable(nullptr, c_.get()), TOV_OK);
    };
    // The bright frame matches the reference at 130. The dark one is 4 away, which doesn't count
    // against it here.
    tint(130, 126, 130);
    EXPECT_EQ(c_->align.coloursAgree, 1);
    EXPECT_EQ(c_->matching.matchOffsets[0], 0);
    const int shadow = c_->align.tone.shadow;
    EXPECT_GT(shadow, 0);
    tint(130, 120, 125);
    EXPECT_EQ(c_->align.coloursAgree, 0);
    // 130 of the reference less 125 of the bright frame.
    EXPECT_EQ(c_->matching.matchOffsets[0], 5);
    // The thresholds come from luma, so colours that disagree clear the flag and leave the
    // thresholds alone.
    EXPECT_EQ(c_->align.tone.shadow, shadow);
    EXPECT_EQ(c_->matching.mergeShift, 2);

    // Set again, so that the 0 expected below can only come from `KME_GetUVTable`.
    c_->align.coloursAgree = 1;
    const auto& u = c_->exposures.frameHistograms[1];
    uint32_t offsets[3] = {9, 9, 9};
    EXPECT_EQ(KME_GetUVTable(c_.get(), u[1].data(), u[2].data(), u[0].data(), nullptr, offsets, offsets + 1,
                             offsets + 2),
              TOV_OK);
    // 130 - 120 for the dark frame, 130 - 125 for the bright one, and 0 for the reference itself,
    // where 9 stood before.
    EXPECT_EQ(offsets[0], 10u);
    EXPECT_EQ(offsets[1], 5u);
    EXPECT_EQ(offsets[2], 0u);
    EXPECT_EQ(c_->align.coloursAgree, 0);
}

}  // namespace
}  // namespace tov
