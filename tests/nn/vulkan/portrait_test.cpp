// The portrait network on the device against the fast back end.
#include <cmath>
#include <fstream>
#include <iterator>

#include "device.h"
#include "support/nn/operator_net.h"
#include "tools/make_model/op_list.h"

namespace tov::nn::test {
namespace {

// Sends one photograph through the portrait network on two back ends, kNeon and kVulkan, and asks
// for the same output within a small tolerance. Both models come from the same list of operators
// and the same weights. The Vulkan output arrives in another order, so joinSquares rearranges it
// before the comparison.
Model portrait(uint32_t device) {
    const std::string folder = TOV_MODELS;
    std::ifstream file(folder + "/portrait.bin", std::ios::binary);
    GraphWriter writer(device, 1);
    readList(writer, folder + "/portrait320.txt", {std::istreambuf_iterator<char>(file), {}});
    return writer.finish(1 << 20);
}

/// Pixels that the device has in channels, four for each square.
std::vector<float> joinSquares(const std::vector<float>& in, int channels, int size) {
    std::vector<float> out(in.size());
    const int half = size / 2;
    for (int c = 0; c < channels; ++c) {
        for (int y = 0; y < size; ++y) {
            for (int x = 0; x < size; ++x) {
                // The pixel's place in its 2 x 2 square picks the channel, the square picks the
                // place in it. At size 320, channel 1, y = 2, x = 3 comes from channel 5, row 1,
                // column 1, which is element 128161, and goes to element 103043.
                const int from = ((4 * c + y % 2 * 2 + x % 2) * half + y / 2) * half + x / 2;
                out[static_cast<size_t>((c * size + y) * size + x)] = in[static_cast<size_t>(from)];
            }
        }
    }
    return out;
}

/// Planes of B, G, R from 0 to 1.
std::vector<float> photograph(int size) {
    std::ifstream file(TOV_TEST_PORTRAIT, std::ios::binary);
    std::string magic;
    int width = 0, height = 0, most = 0;
    file >> magic >> width >> height >> most;
    // Takes the single white space after the header; the next byte is already a pixel.
    file.get();
    const std::vector<char> pixels{std::istreambuf_iterator<char>(file), {}};
    std::vector<float> planes;
    // The file stores red first, so counting down gives blue first.
    for (int c = 2; c >= 0; --c) {
        for (int i = 0; i < size * size; ++i) {
            // Picks the nearest pixel by whole-number division, row first. From a picture of 640 x
            // 480 to size 320, i = 321 is row 1, column 1 and takes row 1, column 2: pixel 642.
            const int from = i / size * height / size * width + i % size * width / size;
            planes.push_back(static_cast<float>(static_cast<uint8_t>(pixels.at(size_t(3 * from + c)))) / 255);
        }
    }
    return planes;
}

TEST(VulkanPortrait, EqualsTheFastBackEnd) {
    NEED_DEVICE;
    constexpr int kSize = 320;
    const std::vector<float> picture = photograph(kSize);
    DeviceNet fast(portrait(kNeon)), net(portrait(kVulkan));
    ASSERT_EQ(net.created, 0u);
    net.spoilMemory();
    const std::vector<float> expected = fast.run({picture})[0];
    const std::vector<float> got = joinSquares(net.run({picture})[0], 2, kSize);
    ASSERT_EQ(fast.status + net.status, 0u);
    ASSERT_EQ(got.size(), expected.size());
    for (size_t i = 0; i < got.size(); ++i) {
        ASSERT_NEAR(got[i], expected[i], 0.02f + 1e-4f * std::abs(expected[i])) << i;
    }
}

}  // namespace
}  // namespace tov::nn::test
