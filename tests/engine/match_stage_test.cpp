#include "engine/match_stage.h"

#include <algorithm>
#include <functional>

#include "engine/work_images.h"
#include "room_fixture.h"

namespace tov {
namespace {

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

    DisparityInputInfo info_;
};

// At this size, the matches lie so close to equal rows that there is nothing to correct.
TEST_F(MatchStage, BlursPairsThatNeedNoCorrection) {
    calibrate();
    ASSERT_EQ(TOVZVK_SetDispResolution(context_, kWidth, kHeight, 400, 300), 0);
    const ImageMat sharp = matchedLuma(0), blurred = matchedLuma(3);
    ASSERT_EQ(sharp.total(), blurred.total());
    EXPECT_FALSE(std::equal(sharp.data, sharp.data + sharp.total(), blurred.data));
}

}  // namespace
}  // namespace tov
