/*
 * Checks how settings on a refocus handle change the rendered picture, and when they must not. One
 * session measures one scene for the whole suite; the tests then set a look, noise, a highlight
 * mask or a mode, render, and compare pixels. The handle outlives each test, so a setting stays
 * until it is set again, and a test starts from what the one before it left. Other tests cover the
 * ranges of the setters, requests that are refused before rendering, and the low-light mask.
 */
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "api/handle.h"
#include "api/session.h"
#include "engine/context/context.h"
#include "tovalin/toolkit/crypto.h"

namespace tov {
namespace {

using test::Image;
using test::Picture;
using test::Session;
using Bytes = std::vector<uint8_t>;

constexpr int kWidth = 800, kHeight = 600;

/// One pair, measured once, and pictures of it.
class Effects : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        session_ = new Session(test::rigOf(kWidth, kHeight));
        shot_ = new scene::Shot(test::photographOf(test::rigOf(kWidth, kHeight)));
        depth_ = new Bytes;
        ASSERT_EQ(session_->measure(*shot_, *depth_), 0);
    }
    static void TearDownTestSuite() {
        delete session_;
        delete shot_;
        delete depth_;
    }

    _tag_TOV_ZVKP_Handle* handle() const { return *session_; }
    int32_t process(Bytes& pixels) const {
        // The destination starts as a copy of the main frame, and its pixels are handed out even
        // when the call fails, so callers have to look at the status.
        Picture out(shot_->main);
        const _tag_TOV_ZVKP_REFOCUS_PARAM request = {280, 360, 80};
        const int32_t status =
            TOV_ZVKP_Process(handle(), depth_->data(), static_cast<int32_t>(depth_->size()),
                             &shot_->main.image, &request, &out.image);
        pixels = out.pixels;
        return status;
    }
    Bytes picture() const {
        Bytes pixels;
        EXPECT_EQ(process(pixels), 0);
        return pixels;
    }

    static Session* session_;
    static scene::Shot* shot_;
    static Bytes* depth_;
};
Session* Effects::session_;
scene::Shot* Effects::shot_;
Bytes* Effects::depth_;

/// The mean difference of the luma in a rectangle.
double difference(const Bytes& a, const Bytes& b, const __tag_rect& r) {
    // Only the first kWidth * kHeight bytes are compared, so the luma has to lie there without
    // gaps. Right and bottom are exclusive, and an empty rectangle would divide by zero.
    double sum = 0;
    for (int y = r.top; y < r.bottom; ++y)
        for (int x = r.left; x < r.right; ++x) sum += std::abs(a[y * kWidth + x] - b[y * kWidth + x]);
    return sum / ((r.right - r.left) * (r.bottom - r.top));
}
constexpr __tag_rect kWhole = {0, 0, kWidth, kHeight};

// Some setters refuse a value out of range, such as 5 for the weak blur. The shine setter instead
// accepts 9 and 300 and stores them cut to 5 and 255. The camera roll is given as a code and kept
// in degrees, so 4 becomes 180.
TEST_F(Effects, SettersCheckTheirRanges) {
    auto* const h = handle();
    EXPECT_EQ(TOV_ZVKP_SetFilterMode(h, 13), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_SetFullWeakBlur(h, 4), 0);
    EXPECT_EQ(TOV_ZVKP_SetFullWeakBlur(h, 5), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_SetCameraRoll(h, 2), 0);
    EXPECT_EQ(TOV_ZVKP_SetCameraRoll(h, 4), 0);
    EXPECT_EQ(h->params.cameraRoll, 180);
    EXPECT_EQ(TOV_ZVKP_SetShineParam(h, 9, 300), 0);
    EXPECT_EQ(h->params.nShineThres, 5);
    EXPECT_EQ(h->params.nShineLevel, 255);
    EXPECT_EQ(TOV_ZVKP_SetVyrBokehDegree(h, 4), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_SetNoiseLevel(h, 0), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_SetNoiseLevel(h, 3), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_SetVyrBokehParams(), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_SetNoiseOnOff(nullptr, 1), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_SetFilterIntensity(nullptr, 1), TOV_INVALID);
}

TEST_F(Effects, PortraitLooksFollowTheirIntensity) {
    const Bytes plain = picture();
    ASSERT_EQ(TOV_ZVKP_SetFilterMode(handle(), 3), 0);
    const Bytes whole = picture();
    ASSERT_EQ(TOV_ZVKP_SetFilterIntensity(handle(), 50), 0);
    const Bytes half = picture();
    // The intensity goes back to full first, or look 7 would be rendered at half strength.
    ASSERT_EQ(TOV_ZVKP_SetFilterIntensity(handle(), 100), 0);
    ASSERT_EQ(TOV_ZVKP_SetFilterMode(handle(), 7), 0);
    const Bytes other = picture();
    ASSERT_EQ(TOV_ZVKP_SetFilterMode(handle(), 0), 0);
    EXPECT_EQ(picture(), plain);
    EXPECT_NE(other, whole);
    EXPECT_GT(difference(whole, plain, kWhole), 2);
    // If the whole look changes the luma by 10 on average, half of it may change it by 4 to 6.
    EXPECT_NEAR(difference(half, plain, kWhole), difference(whole, plain, kWhole) / 2, 1);
}

TEST_F(Effects, OnlyFacesLimitALookToPeople) {
    // A person is put into the engine by hand. The block has to be fetched after that, because
    // `depth_` was stored before this mask existed.
    TovZvkContext& engine = *handle()->engine;
    matCreate(engine.depth.segNetMask, 60, 60, kU8);
    matSetTo(engine.depth.segNetMask, {{255}});
    // The map has the size of the picture.
    ASSERT_EQ(engine.depth.disparityMap8.cols, kWidth);
    engine.depth.segMaskRect = {200, 200, 400, 500};
    Bytes depth;
    ASSERT_EQ(session_->fetch(depth), 0);

    const auto render = [&](int look, int faces) {
        Zorvane_Param_Image params = kDefaultParams;
        params.filterMode = look;
        _tag_TOV_ZVK_METADATA_INTER metadata{};
        metadata.focus = {280, 360};
        metadata.faces.count = faces;
        Picture out(shot_->main);
        EXPECT_EQ(TOV_ZVKP_Process_Inter(handle(), &shot_->main.image, depth.data(),
                                         static_cast<int32_t>(depth.size()), &params, &metadata, &out.image,
                                         0, nullptr),
                  0);
        return out.pixels;
    };
    const Bytes plain = render(0, 0), people = render(3, 1), whole = render(3, 0);
    // Later tests share this engine and must not find the invented person.
    matRelease(engine.depth.segNetMask);
    // The first rectangle lies 60 pixels inside the mask and the second starts 100 pixels to the
    // right of it, so both keep away from its edges.
    constexpr __tag_rect kPerson = {260, 260, 340, 440}, kRest = {500, 0, 800, 600};
    EXPECT_GT(difference(plain, people, kPerson), 2);
    EXPECT_LE(difference(plain, people, kRest), 1.01);
    EXPECT_GT(difference(plain, whole, kRest), 2);
}

TEST_F(Effects, NoiseIsOffUntilWanted) {
    const Bytes plain = picture();
    ASSERT_EQ(TOV_ZVKP_SetNoiseOnOff(handle(), 1), 0);
    EXPECT_NE(picture(), plain);
    ASSERT_EQ(TOV_ZVKP_SetNoiseOnOff(handle(), 0), 0);
    EXPECT_EQ(picture(), plain);
}

TEST_F(Effects, HighlightsTakeAShape) {
    const Bytes discs = picture();
    Bytes bar(142 * 142);
    for (int y = 55; y < 87; ++y) std::fill_n(&bar[y * 142], 142, uint8_t{255});
    Image mask{};
    mask.format = TOV_GRAY8;
    mask.width = mask.height = mask.pitches[0] = 142;
    mask.planes[0] = bar.data();
    ASSERT_EQ(TOV_ZVKP_SetVyrBokehMask(handle(), &mask), 0);
    const Bytes bars = picture();
    EXPECT_NE(bars, discs);

    // The same shape in its hidden form, without the dark rows at the end.
    TOV_QMFW::IQMFWEncryption* cipher;
    ASSERT_EQ(Create_Encryption_Obj(0, &cipher), 0);
    // The bar ends at row 86, so 90 rows hold all of it; the 52 rows left out are dark.
    const uint32_t length = 90 * 142;
    // One byte more than a full mask, so that the excessive length tried at the end still lies
    // within the buffer.
    Bytes hidden(142 * 142 + 1);
    const auto hide = [&](const char* key) {
        cipher->EncryptData(reinterpret_cast<const char*>(bar.data()), length, key, 16,
                            reinterpret_cast<char*>(hidden.data()), 0);
    };
    hide("qzmw_7_brelt_kov");
    // A dark mask replaces the bar first. Otherwise the next comparison would succeed even if the
    // hidden mask were ignored.
    Bytes none(71 * 71);
    mask.width = mask.height = mask.pitches[0] = 71;
    mask.planes[0] = none.data();
    ASSERT_EQ(TOV_ZVKP_SetVyrBokehMask(handle(), &mask), 0);
    EXPECT_NE(picture(), bars);
    ASSERT_EQ(TOV_ZVKP_SetEncodedVyrBokehMask(handle(), hidden.data(), length), 0);
    EXPECT_EQ(picture(), bars);

    constexpr char kOwnKey[] = "sixteen letters!";
    // The handle still has its earlier key. Setting the mask succeeds all the same, so a wrong key
    // shows only in the picture.
    hide(kOwnKey);
    cipher->Release();
    ASSERT_EQ(TOV_ZVKP_SetEncodedVyrBokehMask(handle(), hidden.data(), length), 0);
    EXPECT_NE(picture(), bars);
    EXPECT_EQ(TOV_ZVKP_SetVyrBokehMaskKey(handle(), "too short"), TOV_INVALID);
    ASSERT_EQ(TOV_ZVKP_SetVyrBokehMaskKey(handle(), kOwnKey), 0);
    ASSERT_EQ(TOV_ZVKP_SetEncodedVyrBokehMask(handle(), hidden.data(), length), 0);
    EXPECT_EQ(picture(), bars);
    EXPECT_EQ(TOV_ZVKP_SetEncodedVyrBokehMask(handle(), hidden.data(), 142 * 142 + 1), TOV_INVALID);
    EXPECT_EQ(TOV_ZVKP_SetEncodedVyrBokehMask(handle(), hidden.data(), 0), -1);
}

/// Rendering takes most of a second on a phone, and the destination may still hold what the host needs.
TEST_F(Effects, WhatCannotSucceedIsNotRendered) {
    // The callback is passed as a plain function and can't capture, so the counter is static. It
    // is cleared by hand in case the test runs again in the same process.
    static int rendered;
    rendered = 0;
    const auto count = [](const char*, const char* format, va_list arguments) {
        char line[256];
        std::vsnprintf(line, sizeof line, format, arguments);
        return rendered += std::strstr(line, "DF all end") != nullptr;
    };
    ASSERT_EQ(TOVZVK_SetPrintf(handle()->engine, count), 0);
    const __tag_rect none{}, tiny = {10, 10, 12, 12};
    const struct {
        const char* name;
        uint32_t format, look;
        int32_t width, height;
        __tag_rect crop;
        int32_t expected;
    } cases[] = {{"a look on packed colours", TOV_BGR888, 3, kWidth, kHeight, none, TOV_UNSUPPORTED},
                 {"a size that can't be scaled to", TOV_NV21, 0, 4, 4, none, TOV_INVALID},
                 {"a part that can't be scaled", TOV_NV21, 0, kWidth, kHeight, tiny, TOV_INVALID},
                 {"a picture", TOV_BGR888, 0, kWidth, kHeight, none, TOV_OK}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Three bytes per pixel are enough for either format, and the fill of 99 reveals whether
        // anything was written.
        Bytes pixels(3 * kWidth * kHeight, 99);
        const Image out = {
            c.format, c.width, c.height, {pixels.data(), pixels.data() + kWidth * kHeight}, {}};
        const _tag_TOV_ZVKP_REFOCUS_PARAM request = {280, 360, 80};
        ASSERT_EQ(TOV_ZVKP_SetFilterMode(handle(), c.look), 0);
        ASSERT_EQ(TOV_ZVKP_SetCropRect(handle(), &c.crop), 0);
        EXPECT_EQ(TOV_ZVKP_Process(handle(), depth_->data(), static_cast<int32_t>(depth_->size()),
                                   &shot_->main.image, &request, &out),
                  c.expected);
        const bool written = pixels != Bytes(pixels.size(), 99);
        EXPECT_EQ(written, c.expected == TOV_OK);
        // The count isn't cleared between the cases. This works because the only case that renders
        // comes last; a second one would find 2 here.
        EXPECT_EQ(rendered, c.expected == TOV_OK);
    }
    ASSERT_EQ(TOV_ZVKP_SetFilterMode(handle(), 0), 0);
    TOVZVK_SetPrintf(handle()->engine, nullptr);
}

// The setter accepts mode 101, and the refusal comes only when a picture is asked for. With
// `overrideEffects` set, asking for 101 no longer stops the rendering.
TEST_F(Effects, HighModesRefusePictures) {
    Bytes pixels;
    ASSERT_EQ(TOV_ZVKP_SetRefocusEffectMode(handle(), 101), 0);
    EXPECT_EQ(process(pixels), TOV_FAILED);
    ASSERT_EQ(TOV_ZVKP_SetRefocusEffectMode(handle(), 100), 0);
    EXPECT_EQ(process(pixels), 0);
    handle()->tuning.overrideEffects = 1;
    EXPECT_EQ(TOV_ZVKP_SetRefocusEffectMode(handle(), 101), 0);
    EXPECT_EQ(process(pixels), 0);
    handle()->tuning.overrideEffects = 0;
}

TEST_F(Effects, TheLowLightMaskIsSharpAtTheFocus) {
    Bytes pixels(kWidth * kHeight, 99);
    Image mask{};
    mask.format = TOV_GRAY8;
    mask.width = mask.pitches[0] = kWidth;
    mask.height = kHeight;
    mask.planes[0] = pixels.data();
    _tag_TOV_ZVK_METADATA_INTER metadata{};
    metadata.focus = {280, 360};
    const auto ask = [&](size_t size) {
        return TOV_ZVKP_GetDepthMaskForNLX(handle(), depth_->data(), static_cast<int32_t>(size),
                                           &shot_->main.image, &kDefaultParams, &metadata, &mask);
    };
    ASSERT_EQ(TOVZVK_SetBokehCurveParam(handle()->engine, 2.5f), 0);  // not what the request asks for
    ASSERT_EQ(ask(depth_->size()), 0);
    // An ordinary picture is rendered in between, and the mask must come out the same, whatever
    // the handle did last.
    const Bytes first = pixels;
    picture();
    ASSERT_EQ(ask(depth_->size()), 0);
    EXPECT_TRUE(pixels == first);
    // Low values mean sharp: the focus at (280, 360) must be more than 30 below the point at (400,
    // 60).
    EXPECT_LT(pixels[360 * kWidth + 280] + 30, pixels[60 * kWidth + 400]);
    EXPECT_EQ(ask(5000), TOV_BAD_DISPARITY);
    EXPECT_EQ(ask(0), TOV_INVALID);
}

}  // namespace
}  // namespace tov
