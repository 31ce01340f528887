/*
 * Runs the portrait filter over small NV21 and NV12 pictures and checks the colours that come out.
 * A filter is made for a look, given an intensity and, where a test needs them, a mask and a face
 * focus, and then processes pictures in place. Most expectations follow from one blend, in which
 * weights that add up to 255 are followed by a shift of 8, so even an untouched luma drops by one
 * level. Further tests cover a look table supplied by the caller, failing allocations and threads,
 * and the stretching of a grey map between its extremes.
 */
#include "tovalin/portrait_light.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "support/captured_log.h"
#include "support/fail.h"
#include "support/guarded_nv21.h"

namespace tov {
namespace {

using test::GuardedNv21;
using test::GuardedPlane;

// Owns a filter for the length of a test and passes for the raw handle in calls. A failed Init is
// reported but doesn't stop the test; the handle is then null, which the other calls accept.
class Filter {
  public:
    explicit Filter(int look, float intensity = 1, int video = 0) {
        EXPECT_EQ(PortraitFilter_Init(nullptr, look, video, 0, 0, 0, 0, &filter_), TOV_OK);
        PortraitFilter_SetIntensity(filter_, intensity);
    }
    ~Filter() { PortraitFilter_Uninit(filter_); }
    operator PortraitFilter*() const { return filter_; }

  private:
    PortraitFilter* filter_ = nullptr;
};

struct Yuv {
    int y, u, v;
};

/// What a filter makes of an even colour.
Yuv graded(PortraitFilter* filter, Yuv colour) {
    GuardedNv21 image(4, 4, 1);
    image.y.fill(static_cast<uint8_t>(colour.y));
    for (int y = 0; y < 2; ++y) {
        // NV21 keeps V in the even bytes and U in the odd ones.
        for (int x = 0; x < 4; ++x)
            image.vu.plane().at(x, y) = static_cast<uint8_t>(x % 2 == 0 ? colour.v : colour.u);
    }
    EXPECT_EQ(PortraitFilter_Process(filter, &image.image), TOV_OK);
    const auto luma = image.y.pixels();
    // All 16 pixels must agree before the first one may speak for the picture.
    EXPECT_EQ(std::count(luma.begin(), luma.end(), luma[0]), 16);
    return {luma[0], image.vu.plane().at(1, 0), image.vu.plane().at(0, 0)};
}

TEST(PortraitFilter, KeepsPureColoursAndBendsGreys) {
    // Look 13 is past the last look, 12, and is expected to bend greys just as look 1 does.
    const Filter clear(1), film(2), other(13);
    // Eight-bit chroma doesn't reach the pure colours by a few levels.
    const struct {
        Yuv colour;
        int y;
    } pure[] = {{{76, 85, 255}, 76}, {{150, 43, 21}, 150}, {{29, 255, 107}, 29}};
    for (const auto& p : pure) {
        const Yuv out = graded(clear, p.colour);
        EXPECT_NEAR(out.y, p.y, 6);
        EXPECT_NEAR(out.u, p.colour.u, 10);
        EXPECT_NEAR(out.v, p.colour.v, 10);
    }
    // The curve at every sixteenth grey. Full weight is 255 of 256, so the result is slightly
    // lower: a grey of 32 goes to 19, and 19 * 255 >> 8 is 18.
    const int clearCurve[] = {0, 0, 19, 38, 59, 79, 101, 122, 142, 164, 183, 202, 219, 236, 249, 254};
    for (int i = 0; i < 16; ++i) {
        const int expected = clearCurve[i] * 255 >> 8;
        EXPECT_EQ(graded(clear, {16 * i, 128, 128}).y, expected);
        EXPECT_EQ(graded(other, {16 * i, 128, 128}).y, expected);
    }
    EXPECT_EQ(graded(film, {128, 128, 128}).y, 137 * 255 >> 8);
    // Green has a V far below 128. This look must leave it on that side of grey, yet much nearer
    // to grey than look 1 does.
    EXPECT_LT(graded(film, {149, 43, 21}).v - 128, 0);
    EXPECT_GT(graded(film, {149, 43, 21}).v, graded(clear, {149, 43, 21}).v + 20);  // muted green
}

TEST(PortraitFilter, EveryLookKeepsBlackWhiteAndTheOrderOfGreys) {
    for (int look = 1; look <= 12; ++look) {
        const Filter filter(look);
        EXPECT_EQ(graded(filter, {0, 128, 128}).y, 0) << look;
        EXPECT_GE(graded(filter, {255, 128, 128}).y, 250) << look;
        int last = 0;
        // Steps of 5 end exactly at 255, so both ends of the scale are covered. Equal neighbours
        // are allowed, a step down is not.
        for (int y = 0; y < 256; y += 5) {
            const Yuv out = graded(filter, {y, 128, 128});
            EXPECT_GE(out.y, last) << look;
            EXPECT_NEAR(out.u, 128, 9) << look;
            EXPECT_NEAR(out.v, 128, 9) << look;
            last = out.y;
        }
    }
}

TEST(PortraitFilter, WithoutWeightOnlyALevelOfLumaGoes) {
    const Filter filter(6, 0);
    GuardedNv21 image(35, 17, 3);
    auto luma = image.y.pixels();
    const auto chroma = image.vu.pixels();
    // Work goes by blocks of 2 x 2, so in a 35 x 17 picture the last column and row stay as they
    // are. Elsewhere each level above 0 loses exactly one: 100 * 255 >> 8 is 99.
    for (int y = 0; y < 16; ++y) {
        for (int x = 0; x < 34; ++x)
            luma[static_cast<size_t>(35 * y + x)] = luma[static_cast<size_t>(35 * y + x)] * 255 >> 8;
    }
    ASSERT_EQ(PortraitFilter_Process(filter, &image.image), TOV_OK);
    EXPECT_EQ(image.y.pixels(), luma);
    EXPECT_EQ(image.vu.pixels(), chroma);
}

TEST(PortraitFilter, GradesBothOrdersOfChromaAlike) {
    for (const int video : {0, 1}) {
        const Filter filter(4, 0.7f, video);
        GuardedNv21 nv21(66, 40, 5), nv12(66, 40, 5);
        nv12.image.format = TOV_NV12;
        // Turns VU pairs into UV pairs and back. It runs before grading, so that both pictures
        // show the same colours, and again afterwards, so that their bytes can be compared.
        const auto swapPairs = [&] {
            for (int y = 0; y < 20; ++y) {
                for (int x = 0; x < 66; x += 2)
                    std::swap(nv12.vu.plane().at(x, y), nv12.vu.plane().at(x + 1, y));
            }
        };
        swapPairs();
        ASSERT_EQ(PortraitFilter_Process(filter, &nv21.image), TOV_OK);
        ASSERT_EQ(PortraitFilter_Process(filter, &nv12.image), TOV_OK);
        swapPairs();
        EXPECT_EQ(nv21.pixels(), nv12.pixels());
    }
}

/// A ramp of luma with soft chroma: what neighbours in a picture look like.
void paintRamp(GuardedNv21& image) {
    // For the 100 x 60 pictures used below, luma ends at 20 + 99 + 59 = 178 and chroma at 110 + 24
    // + 29 = 163, so no value wraps round.
    for (int y = 0; y < image.image.height; ++y) {
        for (int x = 0; x < image.image.width; ++x)
            image.y.plane().at(x, y) = static_cast<uint8_t>(20 + x + y);
    }
    for (int y = 0; y < image.image.height / 2; ++y) {
        for (int x = 0; x < image.image.width; ++x)
            image.vu.plane().at(x, y) = static_cast<uint8_t>(110 + x / 4 + y);
    }
}

/// Swaps red and blue and halves their strength, in the layout that hosts use.
std::vector<uint8_t> swappingLook() {
    std::vector<uint8_t> look;
    look.reserve(17 * 256 * 256 * 3);
    // Blue is the outermost index and has 17 steps, green and red have 256 each, and red runs
    // fastest. Each entry is three bytes: Y, U, V.
    for (int b = 0; b < 17; ++b)
        for (int g = 0; g < 256; ++g)
            for (int r = 0; r < 256; ++r) {
                // The last step would be 256, one more than a byte holds.
                const int blue = std::min(16 * b, 255);
                look.push_back(static_cast<uint8_t>((r + g + blue) / 3));
                // U normally follows blue and V red; here red goes into U and blue into V, which
                // makes the swap.
                look.push_back(static_cast<uint8_t>(128 + (r - g) / 4));
                look.push_back(static_cast<uint8_t>(128 + (blue - g) / 4));
            }
    return look;
}

TEST(PortraitFilter, GradesRowsWithAHostsOwnLook) {
    const std::vector<uint8_t> look = swappingLook();
    GuardedPlane<uint8_t> mask(20, 15);
    mask.fill(255);
    // The mask is half as wide and high as the picture, so its column 3 lies over the picture's
    // columns 6 and 7.
    for (int y = 0; y < 15; ++y) mask.plane().at(3, y) = 0;
    __tag_PXFR_OFFSCREEN weights{};
    weights.format = TOV_GRAY8;
    weights.width = 20;
    weights.height = 15;
    weights.planes[0] = mask.plane().data;
    weights.pitches[0] = static_cast<int32_t>(mask.plane().pitch);
    for (const auto operating : {PortraitLightFilterOperating, PortraitLightFilterOperating_video}) {
        GuardedNv21 image(40, 30, 1);
        image.y.fill(100);
        image.vu.fill(128);
        for (int y = 0; y < 15; ++y)
            for (int x = 0; x < 40; x += 2) image.vu.plane().at(x, y) = 178;  // R 170, G 64, B 100
        // Grades rows 10 to 19; the end is exclusive. Chroma has half as many rows, so those are
        // its rows 5 to 9. The new luma is (170 + 64 + 100) / 3 = 111, V is 128 + 36 / 4 = 137 and
        // U is 128 + 106 / 4 = 154.
        ASSERT_EQ(operating(0, 10, 20, 0, 0, 0, 1, &weights, &image.image, look.data()), TOV_OK);
        const auto luma = [&](int x, int y) { return int{image.y.plane().at(x, y)}; };
        EXPECT_NEAR(luma(20, 10), (170 + 64 + 100) / 3, 2);
        EXPECT_NEAR(luma(20, 19), luma(20, 10), 1);
        EXPECT_NEAR(image.vu.plane().at(20, 5), 128 + (100 - 64) / 4, 2);
        EXPECT_NEAR(image.vu.plane().at(21, 5), 128 + (170 - 64) / 4, 2);
        // The rows on either side of the range keep their exact value, without even the loss of
        // one level.
        EXPECT_EQ(luma(20, 9), 100);
        EXPECT_EQ(luma(20, 20), 100);
        EXPECT_EQ(luma(6, 15), 100 * 255 >> 8) << "no weight";
        // This entry point needs a mask; without one it refuses instead of taking full weight.
        EXPECT_EQ(operating(0, 0, 30, 0, 0, 0, 1, nullptr, &image.image, look.data()), TOV_INVALID);
        image.image.format = TOV_I420;
        EXPECT_EQ(operating(0, 0, 30, 0, 0, 0, 1, &weights, &image.image, look.data()), TOV_UNSUPPORTED);
        image.image.format = TOV_NV21;
    }
}

TEST(PortraitFilter, VideoStaysCloseToStills) {
    const Filter still(10, 0.8f), video(10, 0.8f, 1);
    GuardedNv21 a(100, 60, 1), b(100, 60, 1);
    paintRamp(a);
    paintRamp(b);
    const auto before = a.pixels();
    ASSERT_EQ(PortraitFilter_Process(still, &a.image), TOV_OK);
    ASSERT_EQ(PortraitFilter_Process(video, &b.image), TOV_OK);
    const auto x = a.pixels(), y = b.pixels();
    // Without this, two filters that did nothing would pass as close to each other.
    EXPECT_NE(x, before);
    for (size_t i = 0; i < x.size(); ++i) ASSERT_NEAR(x[i], y[i], 3) << i;
}

TEST(PortraitFilter, FollowsTheMaskWhenThereAreFaces) {
    for (const int video : {0, 1}) {
        const Filter filter(7, 1, video);
        GuardedPlane<uint8_t> mask(300, 240);
        for (int y = 0; y < 240; ++y) {
            // The left half has no weight and the right half has all of it. The mask is larger
            // than the picture and of another shape, so it has to be scaled: column 60 of 120
            // meets the edge at 150 of 300.
            for (int x = 0; x < 300; ++x) mask.plane().at(x, y) = x < 150 ? 0 : 255;
        }
        __tag_PXFR_OFFSCREEN record{
            TOV_GRAY8, 300, 240, {mask.plane().data}, {static_cast<int32_t>(mask.plane().pitch)}};
        PortraitFilter_SetMask(filter, &record);
        for (const int64_t hasFaces : {1, 0}) {
            GuardedNv21 image(120, 80, 1);
            image.y.fill(112);
            for (int y = 0; y < 40; ++y) std::fill_n(image.vu.plane().row(y), 120, uint8_t{128});
            PortraitFilter_SetFaceFocus(filter, hasFaces, {1, 2});
            ASSERT_EQ(PortraitFilter_Process(filter, &image.image), TOV_OK);
            const auto luma = image.y.plane();
            // No weight leaves 112 * 255 >> 8 = 111, and full weight gives 140. Without faces the
            // mask is ignored and the left side is graded as well. In the middle the result is
            // about halfway, (111 + 140) / 2.
            EXPECT_EQ(luma.at(3, 40), hasFaces ? 111 : 140) << "video " << video;
            EXPECT_EQ(luma.at(117, 40), 140) << "video " << video;
            if (hasFaces) {
                EXPECT_NEAR(luma.at(60, 40), 126, 5) << "video " << video;
            }
        }
    }
}

TEST(PortraitFilter, RefusesWhatItCannotGrade) {
    const Filter filter(1);
    GuardedNv21 image(8, 8, 1);
    const auto before = image.pixels();
    EXPECT_EQ(PortraitFilter_Process(nullptr, &image.image), TOV_INVALID);
    EXPECT_EQ(PortraitFilter_Process(filter, nullptr), TOV_INVALID);
    // Asks for the mask to be followed though none was set, which makes an otherwise good picture
    // fail.
    PortraitFilter_SetFaceFocus(filter, 1, {0, 0});
    CapturedLog log;
    EXPECT_EQ(PortraitFilter_Process(filter, &image.image), TOV_INVALID);
    EXPECT_EQ(log.take(), "PortraitFilter_Process: status 2, the picture lacks pixels, or the faces a mask");
    // The focus has to go first, or the missing mask would still be a reason to refuse and the
    // format would not be tested alone.
    PortraitFilter_SetFaceFocus(filter, 0, {0, 0});
    image.image.format = TOV_BGR888;
    EXPECT_EQ(PortraitFilter_Process(filter, &image.image), TOV_UNSUPPORTED);
    EXPECT_EQ(log.take(), "PortraitFilter_Process: status 3, pictures are TOV_NV12 or TOV_NV21");
    // Neither refusal may have touched a pixel.
    EXPECT_EQ(image.pixels(), before);
    PortraitFilter_SetIntensity(nullptr, 1);
    PortraitFilter_SetMask(nullptr, &image.image);
    PortraitFilter_SetFaceFocus(nullptr, 1, {0, 0});
    PortraitFilter_Uninit(nullptr);
}

TEST(PortraitFilter, SurvivesWithoutMemoryOrThreads) {
    // Fails the first allocation, then the second, and so on, until a run needs fewer than n and
    // succeeds. Each failed Init must return the status and leave the handle null.
    for (int n = 1;; ++n) {
        PortraitFilter* filter = nullptr;
        const test::FailAllocation fail(n);
        const int32_t status = PortraitFilter_Init(nullptr, 1, 0, 0, 0, 0, 0, &filter);
        if (!fail.happened()) {
            PortraitFilter_Uninit(filter);
            // Init makes at least three allocations; a smaller count would mean that the failures
            // weren't reaching it.
            EXPECT_GT(n, 3);
            break;
        }
        ASSERT_EQ(status, TOV_NO_MEMORY);
        ASSERT_EQ(filter, nullptr);
    }
    {
        PortraitFilter* filter = nullptr;
        // The second thread fails to start, so the first one is already there when Init has to
        // give up.
        const test::FailThread fail(2);
        EXPECT_EQ(PortraitFilter_Init(nullptr, 1, 0, 0, 0, 0, 0, &filter), TOV_NO_MEMORY);
    }
    for (const int video : {0, 1}) {
        const Filter filter(3, 1, video);
        GuardedPlane<uint8_t> mask(20, 20);
        const __tag_PXFR_OFFSCREEN record{
            TOV_GRAY8, 20, 20, {mask.plane().data}, {static_cast<int32_t>(mask.plane().pitch)}};
        PortraitFilter_SetMask(filter, &record);
        PortraitFilter_SetFaceFocus(filter, 1, {0, 0});
        for (int n = 1;; ++n) {
            // Filter, picture and the copy for comparison are made before the failure is armed, so
            // that it can strike only in the processing.
            GuardedNv21 image(16, 16, 1);
            const auto before = image.pixels();
            const test::FailAllocation fail(n);
            const int32_t status = PortraitFilter_Process(filter, &image.image);
            if (!fail.happened()) break;
            ASSERT_NE(status, TOV_OK) << n;
            // Processing is all or nothing: whatever memory it needs has to be there before the
            // first pixel changes.
            ASSERT_EQ(image.pixels(), before) << n;
        }
    }
}

TEST(PortraitFilter, StretchesContrast) {
    const Filter filter(1);
    GuardedPlane<uint8_t> map(70, 33), out(70, 33, 2);
    map.fill(100);
    // The extremes sit in the last row and the last column, where work split into bands or blocks
    // would miss them first.
    map.plane().at(3, 32) = 10;
    map.plane().at(69, 0) = 200;
    const auto record = [](GuardedPlane<uint8_t>& p) {
        return __tag_PXFR_OFFSCREEN{
            TOV_GRAY8, 70, 33, {p.plane().data}, {static_cast<int32_t>(p.plane().pitch)}};
    };
    const auto src = record(map), dst = record(out);
    int32_t low = 255, high = 0;
    // With 0 the call just measures and needs no output image; with 1 it stretches between the two
    // values measured here.
    ASSERT_EQ(PortraitLight_SetMTMinMax(filter, &src, nullptr, 0, &low, &high), TOV_OK);
    EXPECT_EQ(low, 10);
    EXPECT_EQ(high, 200);
    ASSERT_EQ(PortraitLight_SetMTMinMax(filter, &src, &dst, 1, &low, &high), TOV_OK);
    EXPECT_EQ(out.plane().at(3, 32), 0);
    EXPECT_EQ(out.plane().at(69, 0), 255);
    // The range is 200 - 10 = 190, and 22075 is 256 * 16384 / 190 rounded down. So 100 becomes 90
    // * 22075 >> 14 = 121, and the top, 190 * 22075 >> 14, comes to 255 and not 256.
    EXPECT_EQ(out.plane().at(0, 0), 90 * 22075 >> 14);
    // An empty range must not lead to a division by zero; the output is all black instead.
    high = low = 150;
    ASSERT_EQ(PortraitLight_SetMTMinMax(filter, &src, &dst, 1, &low, &high), TOV_OK);
    EXPECT_EQ(out.pixels(), std::vector<uint8_t>(70 * 33, 0));
}

}  // namespace
}  // namespace tov
