/*
 * Checks, without a device, how numbers and tensors are rearranged on the host. Inputs are mostly
 * counted up or built so that each value names its own position, which lets a misplaced element
 * show where it came from. Targets are often filled with -1 first, to tell lanes that were skipped
 * from lanes that were written. Conversions to half precision are judged by exact equality,
 * because the integers used are small enough to survive them.
 */
#include "nn/vulkan/layouts.h"

#include <gmock/gmock.h>

#include <bit>
#include <cmath>
#include <limits>
#include <numeric>
#include <vector>

namespace tov::nn::vulkan {
namespace {

using testing::Each;
using testing::ElementsAre;

// Tries all 65536 halves. Up to 0x7c00, which is infinity, each must return unchanged with its
// sign; above that lie the NaNs, which all collapse to 0x7fff and lose their sign.
TEST(VulkanHalves, ComeBackAndRoundToEven) {
    for (uint32_t half = 0; half < 0x10000; ++half) {
        const bool number = (half & 0x7fff) <= 0x7c00;
        const uint16_t expected = number ? static_cast<uint16_t>(half) : 0x7fff;
        ASSERT_EQ(Float2Half(Half2Float(static_cast<uint16_t>(half))), expected) << half;
    }
    // Ties go to the even neighbour. 65520 lies midway between 65504 and 65536 and becomes
    // infinity, while the float just below it stays at 0x7bff. The smallest half is 2^-24: half of
    // it gives 0, one and a half of it gives 2. The last case is 1023.5 of these steps and rounds
    // up to 0x400, the first normal half.
    const struct {
        float x;
        uint16_t half;
    } kCases[] = {
        {65504, 0x7bff},        {65519.996f, 0x7bff},     {65520, 0x7c00},       {0x1p-25f, 0},
        {0x1.8p-25f, 1},        {0x1.8p-24f, 2},          {-0.0f, 0x8000},       {1 + 0x1p-11f, 0x3c00},
        {1 + 0x3p-11f, 0x3c02}, {-std::nanf(""), 0x7fff}, {0x1.ff8p-15f, 0x3ff}, {0x1.ffcp-15f, 0x400}};
    for (const auto& c : kCases) EXPECT_EQ(Float2Half(c.x), c.half) << c.x;
    // Compared by bits, since a NaN is unequal even to itself.
    EXPECT_EQ(std::bit_cast<uint32_t>(Half2Float(0xfe00)), 0x7fffffffu);
    EXPECT_EQ(Half2Float(0xfc00), -std::numeric_limits<float>::infinity());
}

TEST(VulkanLayouts, TensorsLieInGroupsOfFourChannels) {
    constexpr int kW = 3, kH = 2, kC = 5;
    // Five channels take two groups of four, so the target has eight lanes per pixel, three of
    // which have no channel.
    std::vector<float> planes(kW * kH * kC), groups(kW * kH * 8, -1), back(planes.size());
    std::iota(planes.begin(), planes.end(), 0.0f);
    // Strides of the target come before those of the source. A row of groups is 4 * 3 = 12 numbers
    // and a slice 24; a row of planes is 3 and a plane 6.
    TransformNCHWtoNHWC4(groups.data(), planes.data(), kW, kH, kC, 4 * kW, 4 * kW * kH, kW, kW * kH);
    // Channel 4 of the last pixel, and a lane that nobody has.
    EXPECT_EQ(groups[4 * kW * kH + 4 * 5], 29);
    EXPECT_EQ(groups[4 * kW * kH + 4 * 5 + 1], -1);
    TransformNHWC4toNCHW(back.data(), groups.data(), kW, kH, kC, kW, kW * kH, 4 * kW, 4 * kW * kH);
    EXPECT_EQ(back, planes);
    std::vector<uint16_t> halves(groups.size());
    TransformNCHWtoNHWC4_half(halves.data(), planes.data(), kW, kH, kC, 4 * kW, 4 * kW * kH, kW, kW * kH);
    TransformNHWC4toNCHW_half(back.data(), halves.data(), kW, kH, kC, kW, kW * kH, 4 * kW, 4 * kW * kH);
    EXPECT_EQ(back, planes);
    // Two rows of two planes, out of wider ones.
    std::vector<float> part(8);
    // Starts at element 1 and steps by the source's rows of 3 and planes of 6, so the second row
    // begins at 4 and the second plane at 7.
    Transform3D(part.data(), planes.data() + 1, 2, 2, 2, 2, 4, kW, kW * kH);
    EXPECT_THAT(part, ElementsAre(1, 2, 4, 5, 7, 8, 10, 11));
}

/// Five inputs, six outputs, taps of 2 x 1: weights are 100 o + 10 i + k.
TEST(VulkanLayouts, WeightsLieInBlocks) {
    constexpr int kIn = 5, kOut = 6, kTaps = 2, kInGroups = 2, kOutGroups = 2;
    std::vector<float> from;
    for (int o = 0; o < kOut; ++o) {
        for (int i = 0; i < kIn; ++i) {
            for (int k = 0; k < kTaps; ++k) from.push_back(static_cast<float>(100 * o + 10 * i + k));
        }
    }
    constexpr size_t kCount = kTaps * kInGroups * kOutGroups * 16;
    // Looks up every weight at the index that place computes. Output 5, input 2, tap 1 is 521: it
    // lies at 64 + 32 + 8 + 1 = 105 in the first layout, at 64 + 16 + 8 + 1 = 89 in blocks and at
    // 64 + 16 + 4 + 2 = 86 in halves, where inputs and outputs swap places inside the block.
    const auto expectPlaces = [&](const auto& made, auto place) {
        for (int o = 0; o < kOut; ++o) {
            for (int i = 0; i < kIn; ++i) {
                for (int k = 0; k < kTaps; ++k) {
                    ASSERT_EQ(made[static_cast<size_t>(place(o, i, k))], 100 * o + 10 * i + k);
                }
            }
        }
    };
    std::vector<float> all(kCount), blocks(kCount), wide(kCount);
    std::vector<uint16_t> halves(kCount);
    ReorderWeight(all.data(), from.data(), kTaps, 1, kIn, kOut);
    expectPlaces(all, [](int o, int i, int k) { return k * 64 + o / 4 * 32 + 4 * i + o % 4; });
    ReorderWeight_Buffer(blocks.data(), from.data(), kTaps, 1, kIn, kOut);
    expectPlaces(blocks,
                 [](int o, int i, int k) { return (o / 4 * 2 + i / 4) * 32 + 16 * k + 4 * (i % 4) + o % 4; });
    ReorderWeight_Buffer_half(halves.data(), from.data(), kTaps, 1, kIn, kOut);
    TovN_Vk_HalfToFloatArray(wide.data(), halves.data(), static_cast<int>(kCount));
    expectPlaces(wide,
                 [](int o, int i, int k) { return (o / 4 * 2 + i / 4) * 32 + 16 * k + 4 * (o % 4) + i % 4; });
    // Reads the first 12 weights as six outputs of two taps. All outputs of tap 0 come before
    // those of tap 1, and the two lanes without an output keep their -1.
    std::vector<float> depthwise(kTaps * 8, -1);
    ReorderDepthwiseWeight_Buffer(depthwise.data(), from.data(), kTaps, 1, 1, 6);
    EXPECT_THAT(depthwise, ElementsAre(0, 10, 20, 30, 40, 100, -1, -1, 1, 11, 21, 31, 41, 101, -1, -1));
}

TEST(VulkanLayouts, TransformedKernelsKeepTheirPlaces) {
    std::vector<float> centre(9);
    centre[4] = 1;
    // The outer product of (0, 1/2, -1/2, 0) with itself, in the first of four inputs.
    std::vector<float> image(16 * 4, -1);
    TransformWinograd_Image(image.data(), centre.data(), 3, 3, 1, 1);
    const float row[] = {0, 0.5f, -0.5f, 0};
    // Point 6, for example, is row[1] * row[2] = -0.25. Lane 1 belongs to an input that does not
    // exist and must be 0, not the -1 from before.
    for (int p = 0; p < 16; ++p) {
        EXPECT_EQ(image[static_cast<size_t>(4 * p)], row[p / 4] * row[p % 4]) << p;
        EXPECT_EQ(image[static_cast<size_t>(4 * p + 1)], 0);
    }

    // Sixteen kernels of nine weights, counted up, so the corner of the kernel for output o and
    // input i is 9 * (4 * o + i). Output 1 and input 2 give 54, expected at index 9.
    std::vector<float> kernels(16 * 9), buffer(256, -1);
    std::iota(kernels.begin(), kernels.end(), 0.0f);
    TransformWinograd_Buffer(buffer.data(), kernels.data(), 3, 3, 4, 4);
    // The first place is the kernel's corner; inputs come before outputs.
    for (int o = 0; o < 4; ++o) {
        for (int i = 0; i < 4; ++i) EXPECT_EQ(buffer[static_cast<size_t>(4 * i + o)], 9 * (4 * o + i));
    }
    std::fill(buffer.begin(), buffer.end(), -1.0f);
    // Unlike the image layout, which fills missing inputs with 0, this one writes nothing for an
    // incomplete group.
    TransformWinograd_Buffer(buffer.data(), kernels.data(), 3, 3, 3, 4);
    EXPECT_THAT(buffer, Each(-1));  // no whole group
}

}  // namespace
}  // namespace tov::nn::vulkan
