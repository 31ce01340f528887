/*
 * Calls the float ReLU kernel directly, without a net around it, and checks its results by type
 * and slope, its handling of NaN and its refusals. Sizes go in as channels, rows and columns, and
 * a return value of 0 means success, 2 a refusal.
 */
#include "nn/vector/relu.h"
#include "support/captured_log.h"

#include <gtest/gtest.h>

#include <limits>
#include <vector>

namespace tov::nn {
namespace {

struct Case {
    int32_t type;
    std::vector<float> slopes;
    std::vector<float> expected;
};

// Two channels of one row: -1, 0.5, 6 and 7, -4, 3. The -4 shows which slope was used: -1 with the
// shared 0.25, -2 with the second channel's own 0.5. Type 3 also cuts 7 down to 6.
TEST(Relu, TreatsEachChannelByTypeAndSlope) {
    const std::vector<float> in{-1, 0.5f, 6, 7, -4, 3};
    for (const Case& c : {
             Case{0, {0}, {0, 0.5f, 6, 7, 0, 3}},
             Case{1, {0.25f}, {-0.25f, 0.5f, 6, 7, -1, 3}},
             Case{2, {0.25f, 0.5f}, {-0.25f, 0.5f, 6, 7, -2, 3}},
             Case{3, {0}, {0, 0.5f, 6, 6, 0, 3}},
             Case{5, {0}, {9, 9, 9, 9, 9, 9}},
         }) {
        // The nines reveal what was written: type 5 returns 0 and leaves them all as they are.
        std::vector<float> out(6, 9);
        EXPECT_EQ(mf_TovN_Relu_Neon_FL(in.data(), 2, 1, 3, 3, out.data(), 2, 1, 3, c.type, c.slopes.data(),
                                       static_cast<int32_t>(c.slopes.size())),
                  0u);
        EXPECT_EQ(out, c.expected) << c.type;
    }
}

TEST(Relu, KeepsWhatIsNoNumber) {
    float x = std::numeric_limits<float>::quiet_NaN();
    const float slope = 0;
    for (const int32_t type : {0, 3}) {
        EXPECT_EQ(mf_TovN_Relu_Neon_FL(&x, 1, 1, 1, 1, &x, 1, 1, 1, type, &slope, 1), 0u);
        // Only NaN differs from itself. The kernel works in place here, so x is both source and
        // result, and a clamp that picks the bound when a comparison fails would lose the NaN.
        EXPECT_NE(x, x);
    }
}

TEST(Relu, SaysWhatItRefuses) {
    float x = -1;
    const float slopes[2] = {};
    const CapturedLog captured;
    // Three refusals: no slopes, two slopes for three channels, and 2x3 planes that should become
    // 4x5.
    EXPECT_EQ(mf_TovN_Relu_Neon_FL(&x, 1, 1, 1, 1, &x, 1, 1, 1, 0, nullptr, 1), 2u);
    EXPECT_EQ(mf_TovN_Relu_Neon_FL(&x, 3, 1, 1, 1, &x, 3, 1, 1, 2, slopes, 2), 2u);
    EXPECT_EQ(mf_TovN_Relu_Neon_FL(&x, 1, 2, 3, 1, &x, 1, 4, 5, 0, slopes, 1), 2u);
    const std::string log = captured.text();
    // The search text stops at the pointer, whose value can change from run to run.
    EXPECT_NE(log.find("mf_TovN_Relu_Neon_FL@451: pfInpImgData: "), std::string::npos);
    EXPECT_NE(
        log.find("\nmf_TovN_Relu_Neon_FL@462: iSlopeNum: 2, iInpImgChnl: 3, iSlopeNum: 2 \n"
                 "mf_TovN_Relu_Neon_FL@471: iInpImgWth: 3, iOutImgWth: 5, iInpImgHgt: 2, iOutImgHgt: 4,  "
                 "iInpImgChnl: 1, iOutImgChnl: 1\n"),
        std::string::npos)
        << log;
    // A ReLU that had run would have turned -1 into 0 or, with these slopes, -0.
    EXPECT_EQ(x, -1);
}

}  // namespace
}  // namespace tov::nn
