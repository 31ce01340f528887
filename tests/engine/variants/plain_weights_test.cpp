/*
 * Checks how a predicted disparity becomes a penalty for each label and how penalties are mixed
 * into matching costs. Penalties are 0 at the prediction and rise along a bell curve to nearly 24.
 * Volumes store the largest disparity first, so a prediction is looked up from the end of a
 * pixel's labels. Row and column tables link volume positions to positions in the input planes.
 */
#include "engine/variants/plain_weights.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(PlainWeights, PenaltiesRiseFromThePrediction) {
    GuardedPlane<uint8_t> predicted(3, 4);
    GuardedPlane<int32_t> certainty(3, 4);
    predicted.fill(5);
    for (int y = 0; y < 4; ++y) {
        // The three columns have certainty 0, one half and one, with 16384 standing for one.
        for (int x = 0; x < 3; ++x) certainty.plane().at(x, y) = 8192 * x;
    }
    std::vector<uint8_t> memory(3 * 2 * 16, 99);
    const CostVolume<uint8_t> volume{memory.data(), 16, 48};
    ASSERT_EQ(expWeightKernelPlain(predicted, certainty, 1, 2, 0, volume, 2), Status::ok);
    double mean = 0;
    const auto full = [](int k) { return static_cast<int>((1 - std::exp(-k * k / 18.0)) * 24); };
    // The mean is taken over distances 0 to 15, wherever the prediction lies, and comes to 272 /
    // 16 = 17.
    for (int k = 0; k < 16; ++k) mean += full(k) / 16.0;
    for (int i = 0; i < 16; ++i) {
        const int penalty = full(std::abs(i - 10));  // disparity 5 is the sixth from the end
        EXPECT_EQ(volume.at(0, 1)[i], static_cast<int>(mean + 0.5));
        // At index 10 the penalty is 0, so the three columns hold 17, 9 and 0. At index 7 it is 9,
        // and they hold 17, 13 and 9.
        EXPECT_EQ(volume.at(1, 1)[i], static_cast<int>(mean + (penalty - mean) / 2 + 0.5));
        EXPECT_EQ(volume.at(2, 0)[i], penalty);
    }
    // With 16 labels, 16 is out of range here.
    EXPECT_EQ(expWeightKernelPlain(predicted, certainty, 1, 2, 16, volume, 2), Status::invalid);
}

TEST(PlainWeights, PenaltiesOfTheMatcherAreTakenFromTheFrame) {
    GuardedPlane<uint8_t> predicted(2, 2);
    for (int i = 0; i < 4; ++i) predicted.plane().at(i % 2, i / 2) = static_cast<uint8_t>(40 * i);
    // The tables swap and repeat positions: volume pixel (0, 0) reads frame pixel (1, 1), whose
    // 120 is limited to the last disparity, 59.
    const int16_t rows[] = {1, 0}, columns[] = {1, 0, 1};
    std::vector<uint8_t> memory(3 * 2 * 60, 99);
    const CostVolume<uint8_t> volume{memory.data(), 60, 180};
    ASSERT_EQ(expWeightKernelBanded(nullptr, predicted, rows, columns, 0, volume, {3, 2}), Status::ok);
    for (int x = 0; x < 3; ++x) {
        for (int y = 0; y < 2; ++y) {
            const int disparity = std::min(40 * (2 * rows[y] + columns[x]), 59);
            const uint8_t* const at = volume.at(x, y) + 59 - disparity;  // the largest comes first
            EXPECT_EQ(at[0], 0);
            // Looks three labels to whichever side lies within the pixel's 60, as the curve is the
            // same both ways. At distance 3 it gives 24 * (1 - exp(-0.5)) = 9.4, cut to 9.
            EXPECT_EQ(disparity >= 3 ? at[3] : at[-3], 9);
            EXPECT_EQ(disparity >= 30 ? at[20] : at[-20], 24);
        }
    }
    EXPECT_EQ(expWeightKernelBanded(nullptr, predicted, rows, columns, 60, volume, {3, 2}), Status::invalid);
}

TEST(PlainWeights, MixGeometricallyWherePriorAndTextureAllow) {
    std::vector<uint8_t> costs(7 * 4, 16), penalties(7 * 4, 4);
    const CostVolume<uint8_t> volume{costs.data(), 4, 28};
    const CostVolume<const uint8_t> penalty{penalties.data(), 4, 28};
    //                         all      half     none  texture depth excluded unusable
    uint8_t texture[] = {9, 0, 0, 10, 0, 0, 0}, depth[] = {1, 1, 1, 1, 0, 1, 1};
    uint8_t weight[] = {255, 128, 0, 255, 255, 255, 255}, excluded[] = {0, 0, 0, 0, 0, 1, 0};
    uint8_t usable[] = {255, 255, 255, 255, 255, 255, 127};
    const int16_t rows[] = {0}, columns[] = {0, 1, 2, 3, 4, 5, 6};
    const auto plane = [](uint8_t* p) { return Plane<const uint8_t>{p, 7, 1, 7}; };
    disparityWeightPlain(volume, penalty, plane(texture),
                         {plane(depth), plane(weight), plane(excluded), plane(usable), rows, columns});
    const int expected[] = {4, 8, 16, 16, 16, 16, 16};
    for (int x = 0; x < 7; ++x) EXPECT_EQ(volume.at(x, 0)[3], expected[x]) << x;
}

}  // namespace
}  // namespace tov
