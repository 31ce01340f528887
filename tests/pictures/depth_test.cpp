// Depth requests, and pictures refocused with what they measured. Each case has settings of its own, so that
// together they go through every stage.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <numbers>
#include <random>
#include <string_view>

#include "engine/context/context.h"
#include "engine/refocus/refocus_object.h"
#include "pictures/pictures.h"
#include "support/scene/scene.h"
#include "tovalin/calibration.h"

namespace tov {
namespace {

using scene::World;

// Renders made-up scenes as seen by two cameras, sends the two frames through a depth request and
// a refocus, and compares the inputs, the maps in between and the results as one set of pictures.
// The order matters: hold sets the rig, photograph takes the shot with it, sendDepth derives its
// maps from both, and compare comes last, because it uses all faces, settings and frames gathered
// so far. Each test has a context of its own.
class DepthPictures : public testing::Test {
  protected:
    static constexpr int kWidth = 640, kHeight = 480;

    void SetUp() override {
        ASSERT_EQ(TOVZVK_Init(&c_, 1), 0);
        ASSERT_EQ(TOVZVK_InitDeepPortraitSegmentationEngine(c_, 60), 0);
        TOVZVK_GetDefaultParam(&info_);
        // The usual rig, with the second camera to the right. A test that wants another calls hold
        // again before it photographs.
        hold(0);
    }
    void TearDown() override {
        // The hook writes through made_, which pointed to a local of compare that is gone by now,
        // so no line logged from here on may reach it.
        TOVZVK_SetPrintf(c_, nullptr);
        TOVZVK_Uninit(&c_);
    }

    /// The second camera lies in this direction from the first, in degrees down from the right.
    void hold(double direction, scene::Vec3 drift = {}) {
        const double angle = direction * std::numbers::pi / 180;
        rig_ = scene::phoneRig(kWidth, kHeight);
        // The translation is the camera's position with the sign turned: direction 0 gives (-20,
        // 0), direction 30 about (-17.3, -10).
        rig_.translation = {-20 * std::cos(angle), -20 * std::sin(angle), 0};
        rig_.drift = drift;
    }
    // auxLight dims only the luma of the second frame, so 0.6 turns 200 into 120 while the colours
    // stay. It should not exceed 1, or bright pixels no longer fit a byte. The loop counts on rows
    // without gaps between them.
    void photograph(const World& world, uint32_t format = TOV_NV21, double auxLight = 1) {
        shot_ = scene::photograph(world, rig_, format);
        for (int i = 0; i < kWidth * kHeight; ++i) {
            uint8_t& luma = shot_.aux.image.planes[0][i];
            luma = static_cast<uint8_t>(luma * auxLight);
        }
    }
    /// A part of the picture, in hundredths.
    static __tag_rect part(int left, int top, int right, int bottom) {
        // Rounds down to whole pixels: part(43, 40, 53, 52) is 275, 192, 339, 249.
        return {left * kWidth / 100, top * kHeight / 100, right * kWidth / 100, bottom * kHeight / 100};
    }
    void setLensTables();
    void sendDepth();
    // Static, since the hook's signature has no place for the fixture; running_ and made_ tell it
    // where to read and write.
    static int addMatchedPair(const char*, const char* format, va_list arguments);
    void compare(const char* name, __tag_point focus);

    TovZvkContext* c_ = nullptr;
    DisparityInputInfo info_;
    scene::Rig rig_;
    scene::Shot shot_;
    std::vector<__tag_rect> faces_, extras_;
    // One value for all faces and extras of a test.
    int32_t head_ = 1;
    // Chooses the request for cameras that lie neither level nor upright to each other. It goes
    // with info_.imageDegree.
    bool anyAngle_ = false;

    // For the log hook.
    static inline const TovZvkContext* running_;
    static inline test::Pictures* made_;
};

/// Percent of distortion from the centre to the corner.
void DepthPictures::setLensTables() {
    float main[11], aux[11];
    // Grows with the square of the radius: the last entry is 2 for the main lens and -3 for the
    // second, so the two bend in opposite ways.
    for (int i = 0; i < 11; ++i) main[i] = 0.02f * static_cast<float>(i * i), aux[i] = -1.5f * main[i];
    ASSERT_EQ(TOVZVK_SetDistortionCoef(c_, main, aux), 0);
}

/// What a depth camera 60 mm beside the main one measures: nothing in its shadows and far away, and little
/// for sure where light dazzles it.
void DepthPictures::sendDepth() {
    constexpr int kStep = 4, kCols = kWidth / kStep, kRows = kHeight / kStep;
    constexpr float kFar = 6000;
    std::vector<uint16_t> depth(kCols * kRows), infrared(kCols * kRows, 60);
    for (int y = 0; y < kRows; ++y) {
        // Reads the middle of each 4 x 4 block, so column 1 of row 0 is pixel (6, 2) of the shot.
        const auto at = [&](int x) { return shot_.depth[size_t(kStep * y + 2) * kWidth + kStep * x + 2]; };
        // The column in which the depth camera sees this point. With a focal length of 500 pixels,
        // a point 1000 mm away moves by 125 * 60 / 1000 = 7.5, rounded to 8 columns, and a nearer
        // one by more.
        const auto seenAt = [&](int x) {
            return size_t(x + std::lround(rig_.main.focal / kStep * 60 / at(x)));
        };
        // Points move only to the right, past the last column too, hence twice the columns.
        std::vector<float> nearest(2 * kCols, kFar);
        for (int x = 0; x < kCols; ++x) nearest[seenAt(x)] = std::min(nearest[seenAt(x)], at(x));
        for (int x = 0; x < kCols; ++x) {
            // A point is seen if nothing clearly nearer falls into the same column: with 1000 as
            // the nearest, 1029 still counts and 1031 lies in shadow. Whatever is 6000 or farther
            // counts as unseen.
            const bool seen = at(x) < std::min(1.03f * nearest[seenAt(x)], kFar),
                       dazzled = x / 20 % 6 == 3 && y < kRows / 3;
            // The upper three bits say how sure the value is, the lower 13 hold the depth, up to
            // 8191, so kFar fits. A depth of 1000 becomes 58344, or 9192 where it is dazzled; an
            // unseen point is 0.
            depth[size_t(y * kCols + x)] =
                static_cast<uint16_t>(seen ? (dazzled ? 1 : 7) << 13 | static_cast<int>(at(x)) : 0);
            // x / 20 is 3 for columns 60 to 79, so the light is one patch in the top 40 rows.
            // Elsewhere infrared stays at 60.
            if (dazzled) infrared[size_t(y * kCols + x)] = 255;
        }
    }
    // Wraps the words without copying them, so the vectors must outlive the image. The pitch is in
    // bytes, two for each word.
    const auto image = [](std::vector<uint16_t>& words) {
        return __tag_PXFR_OFFSCREEN{
            TOV_GRAY16, kCols, kRows, {reinterpret_cast<uint8_t*>(words.data())}, {2 * kCols}};
    };
    const __tag_PXFR_OFFSCREEN depthImage = image(depth), infraredImage = image(infrared);
    double camera[64] = {};
    // The 60 must be the distance that seenAt uses, or the depth would not fit the frames. The
    // focal length is that of the full frame, not of the smaller maps.
    camera[13] = camera[14] = rig_.main.focal, camera[35] = 60, camera[36] = 8;
    ASSERT_EQ(TOVZVK_SetDepthCamCaliData(c_, camera, 64), 0);
    ASSERT_EQ(TOVZVK_SetDepthCamDepthUsageState(c_, 1), 0);
    ASSERT_EQ(TOVZVK_SetDepthFromDepthCam(c_, &depthImage), 0);
    ASSERT_EQ(TOVZVK_SetIRFromDepthCam(c_, &infraredImage), 0);
    ASSERT_EQ(TOVZVK_SetStereoMatchingMethod(c_, 4), 0);
}

/// The request's own images are there until it ends. Only upright ones tell where they are.
int DepthPictures::addMatchedPair(const char*, const char* format, va_list arguments) {
    char line[200];
    std::vsnprintf(line, sizeof line, format, arguments);
    if (std::string_view(line).substr(0, 3) != "CSD") return 0;
    made_->add("rectified", running_->rectifiedMainLuma);
    made_->add("rectified-chroma", running_->rectifiedMainChroma);
    made_->add("second-rectified", running_->rectifiedAuxLuma);
    return 0;
}

void DepthPictures::compare(const char* name, __tag_point focus) {
#if defined(__x86_64__) && !defined(__FMA__)
    // Leaves compare at once. Every test calls it last, so nothing else runs after the skip; cases
    // without faces go on.
    if (!faces_.empty()) GTEST_SKIP() << "the network for people rounds otherwise without fused multiply-add";
#endif
    // The calibration takes the whole way a host would take it: the module's bytes are packed into
    // a container, decoded into a record and only then given to the context.
    const std::vector<uint8_t> module = scene::moduleCalibration(rig_);
    uint8_t container[2048];
    CalibRecordF24 record;
    ASSERT_EQ(TOV_GEOMKIT_Encode4QZ(module.data(), 512, 1, container, 2048), 0);
    ASSERT_EQ(TOV_GEOMKIT_DecodeF(container, 2048, &record), 0);
    ASSERT_EQ(TOVZVK_SetCaliData(c_, &record, sizeof record), 0);
    const std::vector<int32_t> heads(8, head_);
    // The lists point into faces_ or extras_ and into heads, so these must live until the request
    // is done. heads has eight entries, which limits each list to eight rectangles.
    const auto list = [&](const std::vector<__tag_rect>& rects) {
        return DisparityInputList{rects.data(), heads.data(), static_cast<int32_t>(rects.size()), 0};
    };
    info_.faces = list(faces_);
    info_.extras = list(extras_);

    test::Pictures made(name);
    made.add("frame", shot_.main.image);
    made.add("second-frame", shot_.aux.image);
    // The hook reads both pointers, so they are set before it is installed.
    running_ = c_;
    made_ = &made;
    ASSERT_EQ(TOVZVK_SetPrintf(c_, addMatchedPair), 0);
    const auto measure = anyAngle_ ? TOVZVK_CalcDisparityMap_Diagonal : TOVZVK_CalcDisparityMap;
    ASSERT_EQ(measure(c_, &shot_.main.image, &shot_.aux.image, &info_), 0);
    made.add("people", c_->depth.auxResultMap);
    made.add("depth", c_->depth.disparityMap8);
    made.add("offset", c_->depth.disparityOffset);
    made.add("range", c_->depth.disparityRange);

    // The copy has pixels of its own, but its planes still point into the shot. The loop moves
    // both planes by the distance between the two buffers; without it the refocus would write over
    // its own input.
    scene::Frame refocused = shot_.main;
    for (int i = 0; i < 2; ++i)
        refocused.image.planes[i] += refocused.pixels.data() - shot_.main.pixels.data();
    const _tag_REFOCUS_PARAM request{focus.x, focus.y, 80};
    ASSERT_EQ(TOVZVK_DoRefocus(c_, nullptr, 0, &shot_.main.image, &request, &refocused.image), 0);
    made.add("blur-levels", c_->refocusObject->blurLevelMap);
    made.add("refocused", refocused.image);
    made.compare();
}

// The bars are 25 wide and 110 apart, so 85 stays open between them. The focus lies within the
// face's rectangle.
TEST_F(DepthPictures, PersonBehindBars) {
    World w = scene::portraitRoom();
    for (int i = 0; i < 6; ++i) w.addBox({110.0 * i - 325, 1100, 800}, {25, 3000, 10}, 0, {0.9f, 0.3f, 0.3f});
    photograph(w);
    faces_ = {part(43, 40, 53, 52)};
    extras_ = {part(30, 60, 50, 80)};
    TOVZVK_SetRefocusMethod(c_, 0);
    compare("person-behind-bars", {310, 220});
}

TEST_F(DepthPictures, PersonInClutter) {
    World w = scene::portraitRoom();
    std::mt19937 random(2);
    // std::mt19937 gives the same numbers everywhere, but the standard distributions may differ
    // between libraries, so the range is worked out by hand.
    const auto from = [&](double low, double high) { return low + (high - low) * (random() % 1000) / 1000; };
    for (int i = 0; i < 30; ++i) {
        // Place and size grow with the distance, so a thing fills about the same part of the
        // picture near or far: at z = 1400 all is doubled. Each value is drawn in this order, and
        // another order would give another scene.
        const double z = from(600, 3000), scale = z / 700, x = from(-330, 330), y = from(-240, 240);
        const double width = from(5, i % 3 ? 25 : 90), height = from(5, i % 2 ? 150 : 40),
                     turn = from(-40, 40);
        const auto light = static_cast<float>(from(0.3, 1));
        w.addBox({x * scale, y * scale, z}, {width * scale, height * scale, 8}, turn,
                 {light, 0.5f, 1 - light / 2});
    }
    photograph(w);
    faces_ = {part(43, 40, 53, 52)};
    extras_ = {part(10, 30, 40, 80), part(60, 50, 90, 90)};
    compare("person-in-clutter", {310, 220});
}

// Keeps only the first two panels of the room. The posts are 12 wide and 38 apart, which leaves
// gaps of 26.
World fence() {
    World w = scene::livingRoom();
    w.panels.resize(2);
    for (int i = 0; i < 8; ++i) w.addBox({38.0 * i - 140, -93, 700}, {12, 140, 10}, 0, {0.9f, 0.3f, 0.25f});
    w.addBox({0, 70, 700}, {480, 196, 20}, 0, {0.9f, 0.35f, 0.3f});
    return w;
}

TEST_F(DepthPictures, Fence) {
    photograph(fence());
    TOVZVK_SetNLXMode(c_, 1);
    TOVZVK_SetRefocusMethod(c_, 1);
    compare("fence", {320, 260});
}

// The same scene as Fence, but with a rectangle given as a face although fence adds none.
TEST_F(DepthPictures, FaceOnAFence) {
    photograph(fence());
    faces_ = {part(42, 50, 56, 72)};
    compare("face-on-a-fence", {320, 260});
}

// The focus lies in the first rectangle, so the second person is not the one asked for.
TEST_F(DepthPictures, TwoPeople) {
    photograph(scene::portraitRoom(2));
    faces_ = {part(30, 40, 40, 52), part(65, 40, 72, 50)};
    setLensTables();
    TOVZVK_SetEnableDistortionCoef(c_, 1);
    TOVZVK_SetUseFullDistortionCoefParam(c_, 1, 9, 5);
    TOVZVK_SetRefocusMethod(c_, 1);
    TOVZVK_SetbBigBokeh(c_, 1);
    compare("two-people", {230, 216});
}

TEST_F(DepthPictures, LyingPerson) {
    World w = scene::portraitRoom();
    // The turn of the scene, head_ and the face's rectangle belong together: change one and the
    // others must follow.
    w.turn(1);
    photograph(w);
    faces_ = {part(48, 42, 58, 53)};
    head_ = 3;
    setLensTables();
    TOVZVK_SetbEnableUnDisByTabFirst(c_, 1);
    TOVZVK_SetbAntiHighAngleShot(c_, 1);
    TOVZVK_SetNLXMode(c_, 1);
    TOVZVK_SetRefocusMethod(c_, 0);
    TOVZVK_SetDOFRangeChangePara(c_, 1, 100, 20, 5);
    compare("lying-person", {340, 226});
}

TEST_F(DepthPictures, BareRoomWithADepthCamera) {
    World w = scene::livingRoom();
    // Without contrast these panels are plain areas, where matching the two frames finds little to
    // hold on to.
    for (const size_t i : {0, 7, 8, 9, 10, 11, 17, 18, 19, 20, 21}) w.panels[i].contrast = 0;
    hold(0, {0.3, -0.3, 0.3});
    photograph(w, TOV_NV12, 0.6);
    // Needs the finished shot and the rig it was taken with, so neither hold nor photograph may
    // follow.
    sendDepth();
    TOVZVK_SetRecPreBlurSize(c_, 1, 2);
    compare("depth-camera", {210, 330});
}

TEST_F(DepthPictures, PersonAskew) {
    hold(-20);
    World w = scene::portraitRoom();
    for (int i = 0; i < 6; ++i) w.addBox({110.0 * i - 325, 1100, 800}, {25, 3000, 10}, 0, {0.9f, 0.3f, 0.3f});
    photograph(w, TOV_NV12);
    info_.imageDegree = 20;
    anyAngle_ = true;
    faces_ = {part(43, 40, 53, 52)};
    extras_ = {part(30, 60, 50, 80)};
    compare("person-askew", {310, 220});
}

TEST_F(DepthPictures, Askew) {
    hold(30, {0.4, -0.4, 0.4});
    photograph(scene::livingRoom(), TOV_NV12, 0.6);
    // Turns against the direction of hold: 360 - 30 here, and 20 for the -20 of PersonAskew.
    info_.imageDegree = 330;
    anyAngle_ = true;
    TOVZVK_SetRecPreBlurSize(c_, 2, 3);
    compare("askew", {210, 330});
}

}  // namespace
}  // namespace tov
