// Every operator of the device against the portable one: with buffers and images, in both precisions.
#include <cmath>
#include <functional>

#include "device.h"
#include "support/nn/operator_net.h"

namespace tov::nn::test {
namespace {

int64_t countOf(const Shape& s) { return int64_t{s[0]} * s[1] * s[2] * s[3] * s[4]; }

Constant weights(const Shape& dims, uint32_t seed = 7) {
    return Constant::floats(dims, noise<float>(countOf(dims), -1, 1, seed));
}
/// One number for each channel.
Constant vector(int32_t channels, uint32_t seed = 8) {
    Constant c = weights({channels, 1, 1, 1, 1}, seed);
    c.layout = 2;
    return c;
}

struct Case {
    const char* name;
    uint32_t type;
    std::vector<Shape> inputs;
    std::vector<Constant> constants;
    std::function<void(GraphWriter&, uint32_t op)> set;
    bool images = true;  ///< whether devices with images have it, too
    bool halves = true;
};

template <class Op, class F>
auto record(F set) {
    return [set](GraphWriter& w, uint32_t op) { set(w.record<Op>(op)); };
}

Model build(const Case& c, uint32_t device, uint32_t type) {
    GraphWriter w(device, 1);
    std::vector<uint32_t> in;
    for (const Shape& s : c.inputs) {
        in.push_back(w.input(s, type));
        w.record<InputOp>(entries(w.net(), w.net()->inputs)[in.size() - 1]).user_data_type = kFloat32;
    }
    const uint32_t op = w.op(c.type, in, c.constants, 1, type);
    c.set(w, op);
    w.record<OutputOp>(w.output(w.top(op))).user_data_type = kFloat32;
    return w.finish();
}

void compare(const Case& c, uint32_t type) {
    std::vector<std::vector<float>> in;
    for (const Shape& s : c.inputs) in.push_back(noise<float>(countOf(s), 0.5, 2, uint32_t(in.size() + 1)));
    DeviceNet judge(build(c, kHost, kFloat32));
    const std::vector<float> expected = judge.run(in)[0];
    ASSERT_EQ(judge.status, 0u);
    DeviceNet net(build(c, kVulkan, type));
    ASSERT_EQ(net.created, 0u);
    net.spoilMemory();
    for (int run = 0; run < 2; ++run) {
        const std::vector<float> got = net.run(in)[0];
        ASSERT_EQ(net.status, 0u);
        ASSERT_EQ(got.size(), expected.size());
        for (size_t i = 0; i < got.size(); ++i) {
            const float most = (type == kFloat32 ? 1e-4f : 1e-2f) * std::max(1.0f, std::abs(expected[i]));
            ASSERT_NEAR(got[i], expected[i], most) << "element " << i << " type " << type << " run " << run;
        }
    }
}

class VulkanOperators : public testing::TestWithParam<Case> {};

TEST_P(VulkanOperators, EqualThePortableOnes) {
    NEED_DEVICE;
    compare(GetParam(), kFloat32);
    if (GetParam().halves) compare(GetParam(), kFloat16);
}
TEST_P(VulkanOperators, EqualThePortableOnesInImages) {
    NEED_DEVICE;
    if (!GetParam().images) return;
    device.useImages();
    compare(GetParam(), kFloat32);
    if (GetParam().halves) compare(GetParam(), kFloat16);
}

constexpr uint32_t kEltwise = 15;
auto eltwise(uint32_t operation, uint32_t activation = 0) {
    return record<EltwiseOp>([=](EltwiseOp& op) {
        op.operation = operation;
        op.activation = activation;
    });
}
const Case kCases[] = {
    {"Sum", kEltwise, {{1, 5, 3, 4, 1}, {1, 5, 3, 4, 1}}, {}, eltwise(1, 2)},
    {"Quotient", kEltwise, {{1, 3, 3, 4, 1}, {1, 3, 3, 4, 1}}, {}, eltwise(6)},
    {"ProductPerChannel", kEltwise, {{1, 6, 3, 4, 1}, {1, 6, 1, 1, 1}}, {}, eltwise(0)},
};
INSTANTIATE_TEST_SUITE_P(All, VulkanOperators, testing::ValuesIn(kCases),
                         [](const auto& c) { return std::string(c.param.name); });

}  // namespace
}  // namespace tov::nn::test
