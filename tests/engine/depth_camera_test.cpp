/*
 * Checks how an image from a depth camera becomes a prior that guides stereo matching, first step
 * by step and then within whole requests. The fixture packs the room's depths into 16-bit words
 * and sends them. After that, depthCamValidRatio decides whether they are usable, and
 * prepareDepthPrior fits them to the rectified pair and fills a DepthCameraView. These steps share
 * the state in context_->depthCam and have to run in that order.
 */
#include "engine/depth_camera.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "engine/stereo/matcher.h"
#include "engine/work_images.h"
#include "mat/rotate.h"
#include "room_fixture.h"

namespace tov {
namespace {

/// The photographed room with a depth camera that sees what the main camera sees, at a quarter of its size.
class DepthCameraSteps : public test::Room {
  protected:
    static constexpr int kStep = 4;

    void SetUp() override {
        Room::SetUp();
        calibrate();
        // Method 4 makes use of the depth. With method 3 the same depth counts as unusable, as a
        // test below shows.
        ASSERT_EQ(TOVZVK_SetStereoMatchingMethod(context_, 4), 0);
        ASSERT_EQ(TOVZVK_SetDepthCamDepthUsageState(context_, 1), 0);
    }

    void sendDepth() {
        std::vector<uint16_t> words(kWidth / kStep * kHeight / kStep);
        for (int y = 0; y < kHeight / kStep; ++y)
            for (int x = 0; x < kWidth / kStep; ++x) {
                // Reads near the middle of each 4 by 4 block: depth pixel 10 takes column 10 * 4 +
                // 2 = 42.
                const float depth = shot_->depth[static_cast<size_t>(y * kStep + 2) * kWidth + x * kStep + 2];
                // The depth fills the low 13 bits and has to stay below 8192, or it would run into
                // the three bits above, which are all set here. A depth of 1000 becomes 0xe000 |
                // 0x3e8 = 0xe3e8.
                words[y * kWidth / kStep + x] = static_cast<uint16_t>(7 << 13 | static_cast<int>(depth));
            }
        send(words, TOVZVK_SetDepthFromDepthCam);
    }
    // Passes the words to either setter, for depth or infrared. The height follows from their
    // number, so half as many words make an image of half the height at the same width.
    void send(std::vector<uint16_t>& words, decltype(TOVZVK_SetDepthFromDepthCam)* set) {
        __tag_PXFR_OFFSCREEN image{};
        image.format = TOV_GRAY16;
        image.width = kWidth / kStep;
        image.height = static_cast<int>(words.size()) / image.width;
        image.planes[0] = reinterpret_cast<uint8_t*>(words.data());
        image.pitches[0] = 2 * image.width;
        ASSERT_EQ(set(context_, &image), 0);
    }

    // Rectifies the pair without a whole request, so that tests can call the later steps
    // themselves. The context only gets pointers to the pictures, which have to be set before
    // anything is made from them.
    void prepare() {
        context_->requestMainImage = &shot_->main.image;
        context_->requestAuxImage = &shot_->aux.image;
        ASSERT_EQ(TOVZVK_CalCaliData(context_, kWidth, kHeight, kWidth, kHeight), 0);
        ASSERT_EQ(zvkPrepareRectifyInput(*context_, 0), Status::ok);
    }

    MatchingStageOutput match(int method, const MatcherPriorRecord* prior) {
        MatchingStageInput in;
        in.mainLuma = context_->rectifiedMainLuma.plane();
        in.mainChroma = context_->rectifiedMainChroma.plane<ChromaPair>();
        in.auxLuma = context_->rectifiedAuxLuma.plane();
        in.placement = {0, 0, in.mainLuma.width, in.mainLuma.height};
        in.prior = prior;
        MatcherParams params;
        MatchingStageOutput result;
        EXPECT_EQ(stereoMatchParamsInit(params, method), Status::ok);
        setDisparityRange(params, 0, 128);
        EXPECT_EQ(stereoMatcherRun(context_->bandPool, in, params, result), Status::ok);
        return result;
    }
    // Turns a level of the map back into pixels: 255 is the lower end of the range and 0 the upper
    // one. With nextMinD = 0 and nextNumD = 128, level 155 means 100 * 128 / 255 = 50.2 pixels.
    static float disparity(const MatchingStageOutput& r, int x, int y) {
        return static_cast<float>(r.nextMinD) +
               static_cast<float>((255 - r.disparity.row(y)[x]) * r.nextNumD) / 255.0f;
    }
};

TEST_F(DepthCameraSteps, PredictTheDisparitiesOfThePair) {
    prepare();
    // Pixels that are matched with certainty serve as features.
    const MatchingStageOutput plain = match(3, nullptr);
    std::vector<PointMatch> points;
    for (int y = 20; y < plain.disparity.rows; y += 20)
        for (int x = 20; x < plain.disparity.cols; x += 20)
            if (plain.confidence.row<int32_t>(y)[x] == 16384) {
                const auto px = static_cast<float>(x), py = static_cast<float>(y);
                // The match lies on the same row, further left by the disparity: x = 400 with a
                // disparity of 30 is found at 370.
                points.push_back({px, py, px - disparity(plain, x, y), py});
            }
    SelfCalibration calibration;
    calibration.rectMatchCount = static_cast<int>(points.size());
    calibration.rectMatches = Buf<PointMatch>::alloc(calibration.rectMatchCount);
    std::copy(points.begin(), points.end(), calibration.rectMatches.begin());

    sendDepth();
    depthCamValidRatio(*context_);
    DepthCameraView view;
    ASSERT_EQ(prepareDepthPrior(*context_, 0, 0, calibration, view), Status::ok);
    ASSERT_TRUE(context_->depthCam.depthPriorUsable);
    EXPECT_NEAR(view.prior.depthOffset, 0, 0.3);

    const MatchingStageOutput guided = match(4, &view.prior);
    int close = 0, all = 0;
    for (int y = 0; y < guided.disparity.rows; ++y)
        for (int x = 0; x < guided.disparity.cols; ++x) {
            const int level = view.depth.row(y / 2)[x / 2];
            // A level of zero can't be divided by. The first check below keeps this line from
            // hiding a failure, as more than nine tenths of the pixels have to remain.
            if (!level || !guided.disparity.row(y)[x]) continue;
            ++all;
            // Disparity is inversely proportional to depth, plus one offset for the whole picture.
            // A scale of 20000 without an offset predicts 20 pixels at a level of 1000.
            const float predicted =
                view.prior.depthScale / static_cast<float>(level) + view.prior.depthOffset;
            close += std::fabs(predicted - disparity(guided, x, y)) <= 1.5f;
        }
    EXPECT_GT(all, guided.disparity.total() * 9 / 10);
    EXPECT_GT(close, all * 98 / 100);
}

TEST_F(DepthCameraSteps, GuideWholeRequests) {
    sendDepth();
    DisparityInputInfo info;
    ASSERT_EQ(TOVZVK_GetDefaultParam(&info), 0);
    for (const int degree : {0, 90}) {
        info.imageDegree = degree;
        ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &shot_->main.image, &shot_->aux.image, &info), 0);
        EXPECT_TRUE(context_->depthCam.depthPriorUsable) << "the features of the pair confirm the depth";
        EXPECT_NEAR(context_->depthCam.depthDisparityOffset, 0, 0.3);
    }
}

// Compares the depth, regions, people and baseline of turned views with those of the upright one.
// All of them have to turn the same way, or the prior would no longer fit the pair.
TEST_F(DepthCameraSteps, TurnWithThePair) {
    prepare();
    sendDepth();
    TovZvkContext& c = *context_;
    ASSERT_EQ(TOVZVK_SetDepthCamDepthUsageState(context_, 2), 0);
    const int32_t corners[] = {10, 20, 110, 220, 30, 40, 350, 260};
    ASSERT_EQ(TOVZVK_SetDepthCamDepthMaskCorners(context_, corners, 8), 0);
    double camera[64] = {};
    camera[35] = 15, camera[36] = 4, camera[13] = camera[14] = 1000;
    ASSERT_EQ(TOVZVK_SetDepthCamCaliData(context_, camera, 64), 0);
    c.faces.faceCount = 1;
    c.faces.face[0] = {{300, 100, 400, 200}, Head::up};
    depthCamValidRatio(c);

    // Has to be read before the first call of view(), which gives the image another size.
    const MatSize work{c.rectifiedMainLuma.cols, c.rectifiedMainLuma.rows};
    const auto view = [&](int degree, DepthCameraView& v) {
        // matCreate takes rows before columns, so a quarter turn swaps the two. Only the size is
        // set, no picture is filled in.
        matCreate(c.rectifiedMainLuma, degree % 180 ? work.width : work.height,
                  degree % 180 ? work.height : work.width, kU8);
        // One match in the middle, which every turn leaves there, is all that there are.
        const float x = static_cast<float>(c.rectifiedMainLuma.cols) / 2,
                    y = static_cast<float>(c.rectifiedMainLuma.rows) / 2;
        SelfCalibration calibration;
        calibration.rectMatches = Buf<PointMatch>::alloc(calibration.rectMatchCount = 1);
        calibration.rectMatches[0] = {x, y, x - 10, y};
        ASSERT_EQ(prepareDepthPrior(c, 0, degree, calibration, v), Status::ok);
        ASSERT_TRUE(c.depthCam.depthPriorUsable);
    };
    // Whether `after` covers what `before` covers after turning a frame of this size.
    const auto expectTurned = [](const __tag_rect& before, const __tag_rect& after, MatSize frame,
                                 int degree) {
        // Draws a rectangle as ones on zeros, its right column and bottom row included. Comparing
        // drawings spares the test a formula of its own for turned corners.
        const auto drawn = [](const __tag_rect& r, int width, int height) {
            ImageMat m;
            matCreate(m, height, width, kU8);
            matSetTo(m, {});
            for (int y = r.top; y <= r.bottom; ++y)
                std::fill(m.row(y) + r.left, m.row(y) + r.right + 1, uint8_t{1});
            return m;
        };
        ImageMat expected;
        ASSERT_EQ(rotateMat(nullptr, degree, drawn(before, frame.width, frame.height), expected), Status::ok);
        const ImageMat found = drawn(after, expected.cols, expected.rows);
        EXPECT_TRUE(std::equal(found.data, found.data + found.total(), expected.data));
    };
    // People's last row and column lie outside of them.
    const auto inner = [](const __tag_rect& r) {
        return __tag_rect{r.left, r.top, r.right - 1, r.bottom - 1};
    };
    DepthCameraView upright;
    view(0, upright);
    EXPECT_EQ(upright.prior.focal, 500);
    EXPECT_EQ(upright.people[0].bottom, 300);
    // Indexed by quarter turns, each of which takes (x, y) to (-y, x): (15, 4) becomes (-4, 15)
    // and then (-15, -4).
    const std::pair<float, float> baselines[] = {{15, 4}, {-4, 15}, {-15, -4}, {4, -15}};
    for (const int degree : {90, 180, 270}) {
        SCOPED_TRACE(degree);
        DepthCameraView turned;
        view(degree, turned);
        ImageMat depth;
        ASSERT_EQ(rotateMat(nullptr, degree, upright.depth, depth), Status::ok);
        EXPECT_TRUE(std::equal(depth.data, depth.data + depth.total(), turned.depth.data));
        EXPECT_EQ(std::pair(turned.prior.baselineX, turned.prior.baselineY), baselines[degree / 90]);
        // The regions are in pixels of the depth, which has half the size, but the people are in
        // pixels of the rectified picture.
        for (int i = 0; i < 2; ++i)
            expectTurned(upright.regions[i], turned.regions[i], {upright.depth.cols, upright.depth.rows},
                         degree);
        expectTurned(inner(upright.people[0]), inner(turned.people[0]), work, degree);
    }
}

// What a correction brings in from outside is mirrored: without a depth, matching would go unguided there.
TEST_F(DepthCameraSteps, FollowTheCorrectionOfThePair) {
    prepare();
    sendDepth();
    std::vector<uint16_t> infrared(kWidth / kStep * kHeight / kStep);
    // Neighbours in a row differ, so infrared that is taken from the pixel beside the right one
    // fails the comparison below.
    for (size_t i = 0; i < infrared.size(); ++i) infrared[i] = static_cast<uint16_t>(i * 37 % 251);
    send(infrared, TOVZVK_SetIRFromDepthCam);
    depthCamValidRatio(*context_);
    const auto prepared = [&](const Mat3& correction, DepthCameraView& view) {
        SelfCalibration calibration;
        calibration.rectMatches = Buf<PointMatch>::alloc(calibration.rectMatchCount = 1);
        calibration.rectMatches[0] = {400, 300, 390, 300};
        calibration.correction.main = correction;
        return prepareDepthPrior(*context_, 0, 0, calibration, view);
    };
    DepthCameraView still, smaller, moved;
    ASSERT_EQ(prepared({}, still), Status::ok);
    // Shrinks the picture to nine tenths and moves it inwards, which leaves a border on all four
    // sides that has to be filled.
    ASSERT_EQ(prepared({{0.9, 0, 40.02, 0, 0.9, 30.02, 0, 0, 1}}, smaller), Status::ok);
    const auto depths = [](const DepthCameraView& v) {
        return v.depth.total() - std::count(v.depth.data, v.depth.data + v.depth.total(), 0);
    };
    EXPECT_EQ(depths(still), still.depth.total());
    EXPECT_EQ(depths(smaller), still.depth.total());
    for (int y = 16; y < 284; ++y)
        for (int x = 21; x < 379; ++x) {  // at half the size, it moves by half as much
            // Undoes the correction to find where a pixel came from. The odd hundredths keep the
            // quotients off whole numbers, where rounding could tip the cast: x = 29 gives 8.99 /
            // 0.9 = 9.99, so column 9.
            const int fromX = static_cast<int>((x - 20.01) / 0.9),
                      fromY = static_cast<int>((y - 15.01) / 0.9);
            ASSERT_EQ(smaller.depth.row(y)[x], still.depth.row(fromY)[fromX]) << x << ", " << y;
            ASSERT_EQ(smaller.infrared.row(y)[x], still.infrared.row(fromY)[fromX]) << x << ", " << y;
        }
    EXPECT_EQ(prepared(Mat3::translation(900, 0), moved), Status::outOfRange);
}

TEST_F(DepthCameraSteps, NeedADepthCameraThatSeesSomething) {
    std::vector<uint16_t> infrared(kWidth / kStep * kHeight / kStep, 300);
    send(infrared, TOVZVK_SetIRFromDepthCam);
    // The flags are as old as the last depthCamValidRatio, so it runs again after each change.
    const auto usable = [&] {
        depthCamValidRatio(*context_);
        return std::pair(context_->depthCam.depthPriorUsable, context_->depthCam.depthSecondUsable);
    };
    using Both = std::pair<bool, bool>;
    EXPECT_EQ(usable(), Both(false, false));
    std::vector<uint16_t> words(infrared.size());
    // One word in ten is just enough: at the end of the test, clearing a single one of them makes
    // the depth unusable.
    std::fill_n(words.begin(), words.size() / 10, uint16_t{0x2a40});
    send(words, TOVZVK_SetDepthFromDepthCam);
    EXPECT_EQ(usable(), Both(true, true));
    // This halves the height of the infrared image, which then no longer fits the depth. The depth
    // alone stays usable.
    infrared.resize(infrared.size() / 2);
    send(infrared, TOVZVK_SetIRFromDepthCam);
    EXPECT_EQ(usable(), Both(true, false));
    TOVZVK_SetDepthCamDepthUsageState(context_, 0);
    EXPECT_EQ(usable(), Both(false, false));
    TOVZVK_SetDepthCamDepthUsageState(context_, 1);
    TOVZVK_SetStereoMatchingMethod(context_, 3);
    EXPECT_EQ(usable(), Both(false, false));
    TOVZVK_SetStereoMatchingMethod(context_, 4);
    words[0] = 0;
    send(words, TOVZVK_SetDepthFromDepthCam);
    EXPECT_EQ(usable(), Both(false, false));
}

// A depth that contradicts the pair mustn't leave a trace. The request succeeds, drops the prior
// and gives the very map that method 3 computes.
TEST_F(DepthCameraSteps, LeaveThePairAloneWhenItDoesNotConfirmTheDepth) {
    std::vector<uint16_t> noise(kWidth / kStep * kHeight / kStep);
    // Scatters the values over 0 to 8191, so that no single offset can bring them into agreement
    // with the features.
    for (size_t i = 0; i < noise.size(); ++i)
        noise[i] = static_cast<uint16_t>(i * 2654435761u >> 16 & 0x1fff);
    send(noise, TOVZVK_SetDepthFromDepthCam);
    DisparityInputInfo info;
    ASSERT_EQ(TOVZVK_GetDefaultParam(&info), 0);
    ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &shot_->main.image, &shot_->aux.image, &info), 0);
    EXPECT_FALSE(context_->depthCam.depthPriorUsable);
    ImageMat map;
    EXPECT_EQ(matCopyTo(context_->depth.disparityMap8, map), Status::ok);
    TOVZVK_SetStereoMatchingMethod(context_, 3);
    ASSERT_EQ(TOVZVK_CalcDisparityMap(context_, &shot_->main.image, &shot_->aux.image, &info), 0);
    EXPECT_TRUE(std::equal(map.data, map.data + map.total(), context_->depth.disparityMap8.data));
}

}  // namespace
}  // namespace tov
