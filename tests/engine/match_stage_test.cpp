/*
 * Checks two things about the matching stage on photographs of a scene: the picture handed to the
 * matcher, and what is logged about frames that do not suit it. For the first, the stages are
 * called one by one and the rectified luma is read from the context. For the second, whole
 * requests run while the log is captured, with frames swapped, turned or covered and with rigs
 * that were moved.
 */
#include "engine/match_stage.h"

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

#include "engine/work_images.h"
#include "mat/rotate.h"
#include "room_fixture.h"
#include "support/captured_log.h"

namespace tov {
namespace {

/// A frame turned clockwise.
struct TurnedFrame {
    // The planes of image point into these two, so it can be used only as long as they live.
    ImageMat luma, chroma;
    __tag_PXFR_OFFSCREEN image;

    TurnedFrame(const __tag_PXFR_OFFSCREEN& frame, int degree) : image(frame) {
        ImageMat plane;
        matWrapData(plane, frame.planes[0], frame.width, frame.height, frame.pitches[0], kU8);
        EXPECT_EQ(rotateMat(nullptr, degree, plane, luma), Status::ok);
        matWrapData(plane, frame.planes[1], frame.width / 2, frame.height / 2, frame.pitches[1], kU8C2);
        EXPECT_EQ(rotateMat(nullptr, degree, plane, chroma), Status::ok);
        // A turned chroma row has half as many elements as a luma row but two bytes in each, so
        // both pitches equal the luma width: 800 x 600 turned by 90 degrees gives 600 bytes for
        // either.
        image.width = image.pitches[0] = image.pitches[1] = luma.cols;
        image.height = luma.rows;
        image.planes[0] = luma.data, image.planes[1] = chroma.data;
    }
};

class MatchStage : public test::Room {
  protected:
    void SetUp() override {
        Room::SetUp();
        ASSERT_EQ(TOVZVK_GetDefaultParam(&info_), 0);
    }

    /// What the matcher gets to see of the main frame.
    ImageMat matchedLuma(int blurSize) {
        TovZvkContext& c = *context_;
        EXPECT_EQ(TOVZVK_SetRecPreBlurSize(context_, blurSize, blurSize), 0);
        c.requestMainImage = &shot_->main.image;
        c.requestAuxImage = &shot_->aux.image;
        EXPECT_EQ(TOVZVK_CalCaliData(context_, kWidth, kHeight, kWidth, kHeight), 0);
        EXPECT_EQ(zvkPrepareRectifyInput(c, 0), Status::ok);
        const auto nobody = [] { return Status::ok; };
        MatchingStageOutput result;
        EXPECT_EQ(zvkCorrectAndMatch(c, info_, 0, std::ref(nobody), result), Status::ok);
        return c.rectifiedMainLuma;
    }

    /// What the log says about a request with this status.
    std::string told(int32_t status, const __tag_PXFR_OFFSCREEN& main, const __tag_PXFR_OFFSCREEN& aux) {
        // Must exist before the request, whose messages it collects; an empty text therefore means
        // that nothing was captured.
        const CapturedLog log;
        EXPECT_EQ(TOVZVK_CalcDisparityMap(context_, &main, &aux, &info_), status);
        return log.text();
    }

    DisparityInputInfo info_;
};

// At this size, the matches lie so close to equal rows that there is nothing to correct.
TEST_F(MatchStage, BlursPairsThatNeedNoCorrection) {
    calibrate();
    ASSERT_EQ(TOVZVK_SetDispResolution(context_, kWidth, kHeight, 400, 300), 0);
    const ImageMat sharp = matchedLuma(0), blurred = matchedLuma(3);
    // std::equal reads as many bytes from the second image as the first has, so the sizes must
    // agree before the comparison.
    ASSERT_EQ(sharp.total(), blurred.total());
    EXPECT_FALSE(std::equal(sharp.data, sharp.data + sharp.total(), blurred.data));
}

TEST_F(MatchStage, SaysThatNearAndFarAreExchanged) {
    const __tag_PXFR_OFFSCREEN &main = shot_->main.image, &aux = shot_->aux.image;
    constexpr char kExchanged[] = "near and far are exchanged";
    calibrate();
    EXPECT_EQ(told(0, main, aux), "");
    EXPECT_NE(told(0, aux, main).find(kExchanged), std::string::npos);
    // A half turn of both frames reverses the direction in which near things are displaced, just
    // as swapping the cameras does.
    const TurnedFrame mainTurned(main, 180), auxTurned(aux, 180);
    EXPECT_NE(told(0, mainTurned.image, auxTurned.image).find(kExchanged), std::string::npos);
    scene::Rig mirrored = *rig_;
    // The frames stay the same; only the calibration now places the second camera on the other
    // side.
    mirrored.translation = {20, 0, 0};
    calibrate(mirrored);
    EXPECT_NE(told(0, main, aux).find(kExchanged), std::string::npos);
}

// They see everything displaced, and what is far away exchanged.
TEST_F(MatchStage, KeepsQuietAboutCamerasThatTurnedToEachOther) {
    // Calibrated once, before the loop, so the distances and turns below are unknown to the
    // context.
    calibrate();
    const struct { double apart, turned; } cases[] = {{20, -2.5}, {1, -0.5}, {1, 0.5}};
    for (const auto& [apart, turned] : cases) {
        scene::Rig rig = *rig_;
        rig.translation = {-apart, 0, 0};
        rig.drift = {0, turned, 0};
        const scene::Shot shot = photograph(scene::livingRoom(), rig);
        EXPECT_EQ(told(0, shot.main.image, shot.aux.image), "") << apart << " mm, " << turned;
    }
}

TEST_F(MatchStage, TellsTurnedFramesFromACoveredCamera) {
    constexpr char kApart[] = "rows apart: the frames are turned";
    calibrate();
    std::vector<uint8_t> grey(shot_->aux.pixels.size(), 128);
    __tag_PXFR_OFFSCREEN covered = shot_->aux.image;
    // Each plane keeps its offset, now into a grey buffer of the same size, so pitches and sizes
    // stay valid.
    for (int i = 0; i < 2; ++i)
        covered.planes[i] = grey.data() + (covered.planes[i] - shot_->aux.pixels.data());
    std::string why = told(TOV_BAD_DISPARITY, shot_->main.image, covered);
    EXPECT_NE(why.find("too little in common"), std::string::npos) << why;

    scene::Rig wide = *rig_, above = *rig_;
    wide.translation = {-60, 0, 0};
    above.translation = {0, -60, 0};
    const scene::Shot upright = photograph(scene::livingRoom(), wide);
    // Turning both frames by 90 degrees makes the sideways displacement of the wide rig a vertical
    // one, which the rig with one camera above the other has without a turn.
    const TurnedFrame main(upright.main.image, 90), aux(upright.aux.image, 90);
    why = told(TOV_BAD_DISPARITY, main.image, aux.image);
    EXPECT_NE(why.find(kApart), std::string::npos) << why;

    const scene::Shot shot = photograph(scene::livingRoom(), above);
    why = told(TOV_BAD_DISPARITY, shot.main.image, shot.aux.image);
    EXPECT_NE(why.find(kApart), std::string::npos) << why;
    // The new context gets no calibrate(), so the same reason has to be found without it.
    ASSERT_EQ(TOVZVK_Uninit(&context_), 0);
    ASSERT_EQ(TOVZVK_Init(&context_, 1), 0);
    why = told(TOV_BAD_DISPARITY, shot.main.image, shot.aux.image);
    EXPECT_NE(why.find(kApart), std::string::npos) << why;
}

}  // namespace
}  // namespace tov
