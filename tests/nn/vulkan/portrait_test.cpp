// The portrait network on the device against the fast back end.
#include <cmath>
#include <fstream>
#include <iterator>

#include "device.h"
#include "support/nn/operator_net.h"
#include "tools/make_model/op_list.h"

namespace tov::nn::test {
namespace {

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
                const int from = ((4 * c + y % 2 * 2 + x % 2) * half + y / 2) * half + x / 2;
                out[static_cast<size_t>((c * size + y) * size + x)] = in[static_cast<size_t>(from)];
            }
        }
    }
    return out;
}

TEST(VulkanPortrait, EqualsTheFastBackEnd) {
    NEED_DEVICE;
    constexpr int kSize = 320;
    const auto picture = noise<float>(3 * kSize * kSize, 0, 1);
    DeviceNet fast(portrait(kNeon)), net(portrait(kVulkan));
    ASSERT_EQ(net.created, 0u);
    net.spoilMemory();
    const std::vector<float> expected = fast.run({picture})[0];
    const std::vector<float> got = joinSquares(net.run({picture})[0], 2, kSize);
    ASSERT_EQ(fast.status + net.status, 0u);
    ASSERT_EQ(got.size(), expected.size());
    float most = 0;
    for (size_t i = 0; i < got.size(); ++i) {
        ASSERT_NEAR(got[i], expected[i], 0.02f + 1e-4f * std::abs(expected[i])) << i;
        most = std::max(most, std::abs(got[i] - expected[i]));
    }
    std::printf("%g\n", most);
}

}  // namespace
}  // namespace tov::nn::test
