/*
 * Puts borders around small planes and cuts them off again, for floats and for bytes. Each test
 * fills a parameter record by position and passes its address, so the order of the numbers is the
 * whole request. Steps between planes may exceed what a plane holds, and the tests place marker
 * values in such gaps to see that these are neither written nor copied.
 */
#include "nn/vector/border.h"

#include "judge.h"
#include "support/captured_log.h"

namespace tov::nn {
namespace {

using testing::ElementsAre;

const float kPlane[] = {1, 2, 3, 4};  // 2 x 2

TEST(Border, SurroundsPlanes) {
    for (const uint32_t mode : {0u, 1u}) {
        float out[17];
        // The planes are 17 apart but hold only 4 x 4 values, so this one has to survive.
        out[16] = 99;
        const TovN_MakeBorderParam_Stru p{kPlane, 1, 2, 2, 4, mode, 1, 1, 1, 1, 9, 17, out};
        ASSERT_EQ(mf_TovN_MakeBorder3D_Neon_FL(&p), NetStatus::ok);
        // Mode 0 fills the border with the given 9, mode 1 repeats the values at the edge.
        if (mode == 0) {
            EXPECT_THAT(out, ElementsAre(9, 9, 9, 9, 9, 1, 2, 9, 9, 3, 4, 9, 9, 9, 9, 9, 99));
        } else {
            EXPECT_THAT(out, ElementsAre(1, 1, 2, 2, 1, 1, 2, 2, 3, 3, 4, 4, 3, 3, 4, 4, 99));
        }
    }
}

TEST(Border, RefusesWhatCannotBeMade) {
    float out[16];
    const auto run = [&](const float* in, uint32_t mode, int32_t top) {
        const TovN_MakeBorderParam_Stru p{in, 1, 2, 2, 4, mode, top, 0, 1, 0, 0, 8, out};
        return mf_TovN_MakeBorder3D_Neon_FL(&p);
    };
    // The missing input is reported although the mode is wrong too, so it is checked first.
    EXPECT_EQ(run(nullptr, 2, 0), static_cast<NetStatus>(100));
    EXPECT_EQ(run(kPlane, 2, 0), NetStatus::invalid);
    EXPECT_EQ(run(kPlane, 0, -1), NetStatus::invalid);
    const uint8_t byte = 1;
    uint8_t bytes[4];
    const TovN_MakeBorderQuantParam_Stru q{&byte, 1, 1, 1, 1, bytes, 2, 2, 2, 2, 1, 1, 0, 0};
    EXPECT_EQ(mf_TovN_MakeBorder3D_neon_qua(&q), static_cast<NetStatus>(0xFFFFFFFF));
}

TEST(Border, CutsItOffAgain) {
    const float wide[] = {0, 0, 0, 0, 1, 2, 0, 3, 4};  // 3 x 3
    float out[4];
    const TovN_CutBorderParam_Stru p{wide, 1, 3, 3, 9, out, 1, 2, 2, 4, 1, 1, 0, 0};
    // Takes one row off the top and one column off the left.
    ASSERT_EQ(mf_TovN_CutBorder3D_Neon_FL(&p), NetStatus::ok);
    EXPECT_THAT(out, ElementsAre(1, 2, 3, 4));

    const uint8_t bytes[] = {0, 0, 0, 7, 0, 1, 2, 7};  // 2 rows of 3, 4 apart
    uint8_t cut[2];
    const TovN_CutBorderQuantParam_Stru q{bytes, 1, 2, 3, 4, 8, cut, 1, 1, 2, 2, 2, 1, 1, 0, 0};
    ASSERT_EQ(mf_TovN_CutBorder3D_Neon_Quant(&q), NetStatus::ok);
    // The 7s lie between the rows; one here would mean that the step was ignored.
    EXPECT_THAT(cut, ElementsAre(1, 2));

    // Has to exist before the call whose message it catches.
    const CapturedLog captured;
    // Three rows out and one cut off make four, but there are only three. The width is right: 2 +
    // 1 = 3.
    const TovN_CutBorderParam_Stru tall{wide, 1, 3, 3, 9, out, 1, 3, 2, 4, 1, 1, 0, 0};
    EXPECT_EQ(mf_TovN_CutBorder3D_Neon_FL(&tall), NetStatus::invalid);
    EXPECT_EQ(captured.text(), "mf_TovN_CutBorder3D_Neon_FL@165: [ERROR] Pad error 3 3 1 0, 2 3 1 0\n");
}

}  // namespace
}  // namespace tov::nn
