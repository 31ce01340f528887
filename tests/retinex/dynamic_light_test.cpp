/*
 * Runs the brightening of pictures through its two entry points and checks the pixels, the
 * returned status and the log. Small helpers fill a picture with a known pattern, brighten it in
 * place with chosen settings and read pixels back. The expectations are mostly relations, such as
 * equal results for two layouts or a gain that doesn't change beside a window, and one test works
 * out the exact formula. The later tests cover refusals, progress reports, stopping and failed
 * allocations.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>

#include "picture.h"
#include "support/captured_log.h"
#include "support/fail.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::Picture;
using test::Yuv;

/// Brightens everywhere alike, as far as the layout lets it.
_tag_KDL_PARAM plain(int64_t intensity = 20) {
    _tag_KDL_PARAM param;
    EXPECT_EQ(KDL_GetDefaultParam(&param), 0);
    param.lightIntensity = intensity;
    param.borderReduceRate = param.darkRegionMethod = 0;
    return param;
}

// Without a result record the picture itself is overwritten, so a test that compares has to keep a
// copy of the pixels first.
int32_t enhance(Picture& picture, const _tag_KDL_PARAM& param, QcvParallelPool* pool = nullptr) {
    return KDL_ImageDynamiclight(nullptr, pool, &picture.record, &param, nullptr, nullptr, nullptr);
}

/// A dim wall with a pattern, and a white window in it.
Yuv room(int x, int y) {
    if (x >= 60 && x < 100 && y >= 40 && y < 80) return {235, 128, 128};
    // The wall rises slowly from left to right under a checker of 4 x 4 pixels. At (8, 100) it is
    // 28 + 1 + 6 = 35, against 235 in the window.
    return {28 + x / 8 + (x / 4 + y / 4) % 2 * 6, 118, 146};
}

/// The same light for every layout.
void fillRoom(Picture& picture) {
    // For KDL_BGR24 the three numbers of a Yuv carry colour samples instead, so the wall's luma is
    // spread over them, with the first at half strength.
    if (picture.record.format != KDL_BGR24) return picture.fill(room);
    picture.fill([](int x, int y) { return Yuv{room(x, y).y / 2, room(x, y).y, room(x, y).y}; });
}

TEST(DynamicLight, BrightensAnEvenPictureByItsFormula) {
    Picture picture(KDL_NV21, 64, 64);
    picture.fill([](int, int) { return Yuv{40, 120, 150}; });
    ASSERT_EQ(enhance(picture, plain()), 0);

    // Half the wanted strength: everything is dark. A dark picture aims at 174.
    const double a = 1.33 * 0.5, c = 8 / (std::pow(a + 0.0625, 0.25) * 1024);
    // Works on logarithms of luma plus one, hence 175 for the aim of 174 and 41 for the picture's
    // 40. The distance is about 627, which makes the gain about 1.47.
    const double distance = (1024 + 1024 * std::log(175) - 1024 * std::log(41)) / 4;
    const double gain = std::exp(a * std::tanh(c * distance / 8));
    // A second curve acts on luma only, here by about 1.04, so 40 becomes about 61. Chroma moves
    // away from 128 by the gain alone: 120 becomes about 116 and 150 about 160.
    const double x = 40 / 255.0, tone = std::log(1 + 0.1 * x) / std::log(1.1) / x;
    for (const Yuv& p : picture.pixels()) {
        ASSERT_NEAR(p.y, 40 * gain * tone, 1);
        ASSERT_NEAR(p.u, 128 - 8 * gain, 1);
        ASSERT_NEAR(p.v, 128 + 22 * gain, 1);
    }
}

TEST(DynamicLight, LightsShadowsWithoutHalosAndKeepsHighlights) {
    Picture picture(KDL_NV21, 160, 120);
    fillRoom(picture);
    ASSERT_EQ(enhance(picture, plain()), 0);
    EXPECT_GE(picture.at(80, 60).y, 225);
    // Compares gains instead of lumas, since the pattern differs between the places: (104, 60)
    // starts at 47 and (104, 8) at 41.
    const auto gain = [&](int x, int y) { return double(picture.at(x, y).y) / room(x, y).y; };
    EXPECT_GT(gain(8, 100), 1.25);
    // The window ends at column 99 and row 40 begins it, so one point lies 5 columns beside it and
    // the other well above. A halo would give them different gains.
    EXPECT_NEAR(gain(104, 60) / gain(104, 8), 1, 0.1) << "beside the window and far above it";
}

TEST(DynamicLight, TreatsLayoutsWithTheSameSamplesAlike) {
    const struct {
        int64_t first, second;
    } pairs[] = {{KDL_NV12, KDL_NV21}, {KDL_NV21, KDL_I420}, {KDL_NV16, KDL_I422}, {KDL_UYVY, KDL_YUY2}};
    for (const auto& pair : pairs) {
        Picture a(pair.first, 130, 94), b(pair.second, 130, 94);
        fillRoom(a);
        fillRoom(b);
        const auto before = a.pixels();
        EXPECT_EQ(enhance(a, plain()), 0);
        EXPECT_EQ(enhance(b, plain()), 0);
        // Makes sure that the two don't agree merely because nothing was done.
        EXPECT_FALSE(a.pixels() == before);
        EXPECT_TRUE(a.pixels() == b.pixels()) << pair.first << " and " << pair.second;
    }
}

TEST(DynamicLight, WritesOnlyPixelsWhateverTheSizeAndThreads) {
    test::Pool pool;
    for (const int64_t format :
         {KDL_BGR24, KDL_UYVY, KDL_YUY2, KDL_NV12, KDL_NV21, KDL_NV16, KDL_I420, KDL_I422}) {
        // From the smallest picture of 2 x 2 over very narrow and very flat ones to sizes that
        // aren't multiples of 4.
        for (const auto& [width, height] :
             {std::pair{2, 2}, {2, 38}, {38, 2}, {6, 10}, {142, 134}, {258, 62}}) {
            Picture alone(format, width, height), threaded(format, width, height);
            fillRoom(alone);
            fillRoom(threaded);
            // Strong settings with the corner, dark region and saturation options on, so that
            // their code also runs at each size and with threads.
            auto param = plain(100);
            param.borderReduceRate = 100;
            param.darkRegionMethod = 2;
            param.saturation = 40;
            EXPECT_EQ(enhance(alone, param), 0);
            EXPECT_EQ(enhance(threaded, param, pool), 0);
            EXPECT_TRUE(alone.pixels() == threaded.pixels()) << format << ": " << width << " x " << height;
            EXPECT_TRUE(alone.guarded() && threaded.guarded()) << format << ": " << width << " x " << height;
        }
    }
}

TEST(DynamicLight, ByColoursItAlsoStretchesADullRange) {
    Picture byLuma(KDL_NV21, 160, 120), byColours(KDL_NV21, 160, 120);
    // Luma runs only from 40 to 119. Between the two columns compared below it differs by 118 - 42
    // = 76 before the call.
    const auto haze = [](int x, int) { return Yuv{40 + x / 2, 128, 128}; };
    byLuma.fill(haze);
    byColours.fill(haze);
    const _tag_KDL_PARAM param = plain();
    ASSERT_EQ(enhance(byLuma, param), 0);
    ASSERT_EQ(KDL_ImageDynamiclightEx(nullptr, nullptr, &byColours.record, &param, nullptr, nullptr, nullptr),
              0);
    const auto range = [](Picture& p) { return p.at(156, 60).y - p.at(4, 60).y; };
    EXPECT_GT(range(byColours), 1.5 * range(byLuma));
}

TEST(DynamicLight, BrightensColoursWithoutChangingThem) {
    Picture picture(KDL_BGR24, 61, 45);
    picture.fill([](int x, int) { return Yuv{20 + x / 6, 40 + x / 3, 30 + x / 4}; });
    ASSERT_EQ(enhance(picture, plain()), 0);
    const Yuv p = picture.at(30, 20);
    EXPECT_GT(p.u, 60);
    // At x = 30 the samples are 25, 50 and 37. Their ratios, 0.5 and 0.74, have to survive the
    // brightening, give or take rounding.
    EXPECT_NEAR(double(p.y) / p.u, 0.5, 0.03);
    EXPECT_NEAR(double(p.v) / p.u, 0.74, 0.03);
}

TEST(DynamicLight, ScalesEachChromaSampleByItself) {
    for (const int64_t format : {KDL_NV21, KDL_I420, KDL_NV16, KDL_UYVY}) {
        const auto enhanced = [&](int u, int v) {
            Picture picture(format, 64, 48);
            // Luma 19 at strength 200 gives a large gain. V lies 19 from the middle, so a gain of
            // about 6.7 already drives it to its limit, while U lies only 6 away and stays in
            // range.
            picture.fill([=](int, int) { return Yuv{19, u, v}; });
            EXPECT_EQ(enhance(picture, plain(200)), 0);
            return picture.at(32, 24);
        };
        const Yuv red = enhanced(122, 147), green = enhanced(122, 109);
        EXPECT_EQ(red.v, 255) << format;
        EXPECT_EQ(green.v, 0) << format;
        EXPECT_LT(red.u, 80) << format;
        // V is at its limit here and at 128 in the other picture, yet U must come out the same:
        // clipping one sample may not hold back the other.
        EXPECT_EQ(red.u, enhanced(122, 128).u) << format;
        EXPECT_EQ(green.u, red.u) << format;
    }
}

TEST(DynamicLight, SparesCornersAndWhatIsNearlyBlack) {
    // Reads one pixel on the diagonal of an even picture, so 128 is the centre and 0 the corner.
    const auto brightnessOf = [](int luma, const _tag_KDL_PARAM& param, int x) {
        Picture picture(KDL_NV21, 256, 256);
        picture.fill([=](int, int) { return Yuv{luma, 128, 128}; });
        EXPECT_EQ(enhance(picture, param), 0);
        return picture.at(x, x).y;
    };
    auto corners = plain(60), black = plain(60);
    corners.borderReduceRate = 80;
    // The centre must not notice the corner setting, nor luma 40 the dark region method below;
    // otherwise the dimming would pass for a weaker effect everywhere.
    EXPECT_EQ(brightnessOf(40, corners, 128), brightnessOf(40, plain(60), 128));
    EXPECT_LT(brightnessOf(40, corners, 0), 0.7 * brightnessOf(40, plain(60), 0));
    black.darkRegionMethod = 1;
    EXPECT_LT(brightnessOf(8, black, 128), brightnessOf(8, plain(60), 128));
    EXPECT_EQ(brightnessOf(40, black, 128), brightnessOf(40, plain(60), 128));
}

TEST(DynamicLight, GivesNearlyBlackLessColourInThreePlanes) {
    const auto enhanced = [](int64_t format, int luma) {
        Picture picture(format, 64, 64);
        picture.fill([=](int, int) { return Yuv{luma, 100, 156}; });
        auto param = plain(100);
        param.darkRegionMethod = 1;
        EXPECT_EQ(enhance(picture, param), 0);
        return picture.at(32, 32);
    };
    // At luma 40 the two layouts agree, so what differs at luma 8 comes from the treatment of
    // nearly black areas.
    EXPECT_EQ(enhanced(KDL_I420, 40), enhanced(KDL_NV21, 40));
    const Yuv three = enhanced(KDL_I420, 8), two = enhanced(KDL_NV21, 8);
    EXPECT_EQ(three.y, two.y);
    // U starts below 128 and V above it, so less colour means a higher U and a lower V. Luma has
    // to be the same in both.
    EXPECT_GT(three.u, two.u + 5);
    EXPECT_LT(three.v, two.v - 5);
}

TEST(DynamicLight, CopiesWhatNeedsNoLight) {
    Picture src(KDL_I422, 64, 48), dst(KDL_I422, 64, 48);
    dst.record.data.planar.pitches[0] += 3;  // the two needn't have equal rows
    // The picture's own view is derived from the record and has to be made again once a pitch
    // changes, or pixels would be read at the old one.
    ASSERT_EQ(describe(dst.record, dst.image), Status::ok);
    const auto run = [&](const _tag_KDL_PARAM* param) {
        return KDL_ImageDynamiclight(nullptr, nullptr, &src.record, param, &dst.record, nullptr, nullptr);
    };
    fillRoom(src);
    const auto before = src.pixels();
    const auto neutral = plain(0);
    // KDL_NOTHING_TO_DO is no failure: the result picture still receives a copy of the source.
    EXPECT_EQ(run(&neutral), KDL_NOTHING_TO_DO);
    EXPECT_TRUE(dst.pixels() == before);
    // Without settings the defaults apply, which do brighten this picture.
    EXPECT_EQ(run(nullptr), 0);
    EXPECT_FALSE(dst.pixels() == before);
    EXPECT_TRUE(src.pixels() == before);

    src.fill([](int, int) { return Yuv{140, 128, 128}; });
    EXPECT_EQ(run(nullptr), KDL_NOTHING_TO_DO) << "bright enough";
    EXPECT_TRUE(dst.pixels() == src.pixels());
}

TEST(DynamicLight, SaysWhyItRefusesAPicture) {
    using Record = _tag_KDL_OFFSCREEN;
    const char *const format = "a format isn't one of KDL_BGR24 to KDL_YYUV",
                      *const size = "a picture of this layout can't have this size",
                      *const plane = "a plane is missing, or its pitch can't be right",
                      *const pair = "source and result differ in size or layout";
    // Each change is made to a result record while the source stays valid. A wrong size is
    // reported as such and not as a difference from the source, so the record's own checks come
    // first. The last two records are valid by themselves and fail only in comparison.
    const struct {
        void (*change)(Record&);
        const char* why;
    } cases[] = {{[](Record& r) { r.format = TOV_NV21; }, format},
                 {[](Record& r) { r.format = 3; }, format},
                 {[](Record& r) { r.format = -1; }, format},
                 {[](Record& r) { r.width = 63; }, size},
                 {[](Record& r) { r.height = 0; }, size},
                 {[](Record& r) { r.width = int64_t{1} << 40; }, size},
                 {[](Record& r) { r.data.planar.planes[1] = nullptr; }, plane},
                 {[](Record& r) { r.data.planar.pitches[0] = 62; }, plane},
                 {[](Record& r) { r.data.planar.pitches[1] = -64; }, plane},
                 {[](Record& r) { r.format = KDL_NV12; }, pair},
                 {[](Record& r) { r.height = 46; }, pair}};
    const auto line = [](int status, const char* why) {
        return "Light: status " + std::to_string(status) + ", " + why;
    };
    CapturedLog log;
    Picture picture(KDL_NV21, 64, 48);
    fillRoom(picture);
    for (const auto run : {KDL_ImageDynamiclight, KDL_ImageDynamiclightEx}) {
        for (const auto& c : cases) {
            // A copy, so the picture stays good for the next case.
            Record changed = picture.record;
            c.change(changed);
            EXPECT_EQ(run(nullptr, nullptr, &picture.record, nullptr, &changed, nullptr, nullptr),
                      TOV_INVALID);
            // Taking the log empties it, so each refusal must have written exactly this one line.
            EXPECT_EQ(log.take(), line(TOV_INVALID, c.why));
        }
        EXPECT_EQ(run(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), TOV_INVALID);
        EXPECT_EQ(log.take(), line(TOV_INVALID, "there is no source"));

        for (const int64_t measured : {KDL_Y8_PACKED, KDL_YYUV}) {
            Picture other(measured, 64, 48);
            fillRoom(other);
            EXPECT_EQ(run(nullptr, nullptr, &other.record, nullptr, nullptr, nullptr, nullptr),
                      TOV_UNSUPPORTED);
            EXPECT_EQ(log.take(), line(TOV_UNSUPPORTED, "this layout is measured only"));
        }

        // A manager with 4096 bytes can't hold the working memory for 64 x 48 pixels. It lives
        // inside the block and is destroyed before the block goes.
        std::vector<char> block(4096);
        const PlatMemHandle tight = PlatMemMgrCreate(block.data(), std::ssize(block));
        EXPECT_EQ(run(tight, nullptr, &picture.record, nullptr, nullptr, nullptr, nullptr), TOV_NO_MEMORY);
        EXPECT_EQ(log.take(), line(TOV_NO_MEMORY, "out of memory"));
        PlatMemMgrDestroy(tight);

        // After all the refusals the same picture is still accepted, and a success logs nothing.
        EXPECT_EQ(run(nullptr, nullptr, &picture.record, nullptr, nullptr, nullptr, nullptr), TOV_OK);
        EXPECT_EQ(log.take(), "");
    }
    EXPECT_EQ(KDL_GetDefaultParam(nullptr), TOV_INVALID);
    EXPECT_EQ(log.take(), line(TOV_INVALID, "there are no settings to fill in"));
}

TEST(DynamicLight, ReportsProgressAndStops) {
    struct Host {
        std::vector<int64_t> heard;
        int64_t stopAt;
    };
    const auto run = [](Picture& picture, Host& host) {
        const auto param = plain();
        // Captures nothing, because it has to convert to a plain function pointer; the host
        // arrives through the user argument. Any result other than 0 asks for a stop.
        const auto listen = [](int64_t percent, int64_t, void* user) -> int64_t {
            auto& h = *static_cast<Host*>(user);
            h.heard.push_back(percent);
            return percent == h.stopAt;
        };
        return KDL_ImageDynamiclight(nullptr, nullptr, &picture.record, &param, nullptr, listen, &host);
    };
    Picture nv21(KDL_NV21, 160, 140), i420(KDL_I420, 160, 140);
    fillRoom(nv21);
    fillRoom(i420);
    const auto before = i420.pixels();
    // No report is -1, so the first two hosts never stop the work.
    Host quiet{{}, -1}, chatty{{}, -1}, early{{}, 20}, late{{}, 60};
    EXPECT_EQ(run(i420, early), KDL_STOPPED);
    // At 20 per cent the picture has not been written to yet, so a stop there leaves it whole.
    EXPECT_TRUE(i420.pixels() == before);
    EXPECT_EQ(run(i420, late), KDL_STOPPED);
    // At 60 per cent the upper rows are done and stay done, while row 130 of 140 is untouched. A
    // caller that works in place has to expect such a half-finished picture.
    EXPECT_FALSE(i420.at(10, 10) == before[10 * 160 + 10]);
    EXPECT_TRUE(i420.at(10, 130) == before[130 * 160 + 10]);
    EXPECT_EQ(run(nv21, quiet), 0);
    // This layout reports nothing between 30 and 100, whereas KDL_I420 below also reports the
    // steps of writing its rows.
    EXPECT_EQ(quiet.heard, (std::vector<int64_t>{10, 20, 30, 100}));
    // The late stop left this picture partly brightened, so it is filled again.
    fillRoom(i420);
    EXPECT_EQ(run(i420, chatty), 0);
    EXPECT_EQ(chatty.heard, (std::vector<int64_t>{10, 20, 30, 40, 50, 60, 70, 80, 90, 100}));
}

TEST(DynamicLight, LeavesThePictureWhenMemoryIsShort) {
    for (const int64_t format : {KDL_NV21, KDL_BGR24}) {
        Picture picture(format, 96, 64);
        fillRoom(picture);
        const auto before = picture.pixels();
        const int allocations = test::failEachAllocation([&] {
            const int32_t status = enhance(picture, plain());
            // The picture changes exactly when the call succeeds. That is also why one picture can
            // serve all the attempts: a failed one leaves it ready for the next.
            EXPECT_EQ(picture.pixels() == before, status != 0);
            return status;
        });
        // Guards against a run in which hardly an allocation was made to fail.
        EXPECT_GT(allocations, 10) << format;
    }
}

}  // namespace
}  // namespace tov
