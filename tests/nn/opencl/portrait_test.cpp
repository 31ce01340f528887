/*
 * Feeds one drawn picture to linked model 35 on the host and on an OpenCL device, then compares
 * the two masks pixel by pixel. The host run comes first and serves as the reference. The bounds
 * at the end keep two equally flat masks from passing.
 */
#include <cmath>

#include "device.h"
#include "nn/models/models.h"

namespace tov::nn::test {
namespace {

TEST(OclPortrait, FindsThePersonThatTheReferenceFinds) {
    NEED_DEVICE;
    constexpr int kSide = 320, kPixels = kSide * kSide;
    std::vector<float> in;
    for (int i = 0; i < 3 * kPixels; ++i) {
        // The index runs plane by plane and x counts from the middle column, so index 320 is x =
        // -160, y = 1.
        const int x = i % kSide - 160, y = i % kPixels / kSide;
        const bool person =
            x * x + (y - 110) * (y - 110) < 70 * 70 || x * x + (y - 330) * (y - 330) < 130 * 130;
        in.push_back(person ? 0.7f - 0.1f * static_cast<float>(i / kPixels)
                            : 0.4f + 0.1f * static_cast<float>(x / 8 % 3));
    }
    std::vector<float> masks[2];
    for (const uint32_t device : {kHost, kOpenCl}) {
        const LinkedModel m = linkedModel(35, device);
        DeviceNet net({{m.graph, m.graph + m.graphSize}, {m.weights, m.weights + m.weightSize}});
        ASSERT_EQ(net.created, 0u);
        const std::vector<float> scores = net.run({in})[0];
        ASSERT_EQ(net.status, 0u);
        for (int i = 0; i < kPixels; ++i) {
            // This is the softmax share of the second score plane; equal scores give 0.5.
            masks[device == kOpenCl].push_back(1 / (1 + std::exp(scores[static_cast<size_t>(i)] -
                                                                 scores[static_cast<size_t>(i + kPixels)])));
        }
    }
    float least = 1, most = 0;
    for (size_t i = 0; i < masks[0].size(); ++i) {
        ASSERT_NEAR(masks[0][i], masks[1][i], 1e-3) << i;
        least = std::min(least, masks[1][i]);
        most = std::max(most, masks[1][i]);
    }
    EXPECT_LT(least, 0.1f);
    EXPECT_GT(most, 0.5f);
}

}  // namespace
}  // namespace tov::nn::test
