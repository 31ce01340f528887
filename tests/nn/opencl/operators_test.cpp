// Every operator on the device against the portable one.
#include <functional>
#include <random>

#include "device.h"

namespace tov::nn::test {
namespace {

std::vector<float> noise(int64_t count, uint32_t seed, float low = -2, float high = 2) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<float> value(low, high);
    std::vector<float> v(static_cast<size_t>(count));
    for (float& x : v) x = value(random);
    return v;
}

int64_t countOf(const Shape& s) { return int64_t{s[0]} * s[1] * s[2] * s[3] * s[4]; }

Constant weights(const Shape& dims, uint32_t seed = 7, float low = -1, float high = 1) {
    return Constant::floats(dims, noise(countOf(dims), seed, low, high));
}
/// One number for each channel.
Constant vector(int32_t channels, uint32_t seed = 8, float low = -1, float high = 1) {
    return weights({channels, 1, 1, 1, 1}, seed, low, high);
}

struct Case {
    const char* name;
    uint32_t type;
    std::vector<Shape> inputs;
    std::vector<Constant> constants;
    std::function<void(GraphWriter&, uint32_t op)> set;
    uint32_t outputs = 1;
};

template <class Op, class F>
auto record(F set) {
    return [set](GraphWriter& w, uint32_t op) { set(w.record<Op>(op)); };
}
void asIs(GraphWriter&, uint32_t) {}

Model build(const Case& c, uint32_t device, uint32_t type) {
    GraphWriter w(device, 1);
    const bool deep = std::any_of(c.inputs.begin(), c.inputs.end(), [](const Shape& s) { return s[4] > 1; });
    const auto describe = [&](auto& end, uint32_t tensor) {
        end.user_data_type = kFloat32;
        end.user_layout = w.tensor(tensor).layout = deep ? kNCDHW : kNCHW;
    };
    std::vector<uint32_t> in;
    for (const Shape& s : c.inputs) {
        in.push_back(w.input(s, type));
        describe(w.record<InputOp>(at<uint32_t>(w.net(), w.net()->inputs.offset)[in.size() - 1]), in.back());
    }
    const uint32_t op = w.op(c.type, in, c.constants, c.outputs, type);
    c.set(w, op);
    for (uint32_t i = 0; i < c.outputs; ++i)
        describe(w.record<OutputOp>(w.output(w.top(op, i))), w.top(op, i));
    return w.finish();
}

class OclOperators : public testing::TestWithParam<Case> {};

TEST_P(OclOperators, EqualThePortableOnes) {
    NEED_DEVICE;
    const Case& c = GetParam();
    std::vector<std::vector<float>> in;
    for (const Shape& s : c.inputs) in.push_back(noise(countOf(s), static_cast<uint32_t>(in.size())));
    DeviceNet judge(build(c, kHost, kFloat32));
    const auto expected = judge.run(in);
    ASSERT_EQ(judge.status, 0u);
    for (const uint32_t type : {kFloat32, kFloat16}) {
        DeviceNet net(build(c, kOpenCl, type));
        ASSERT_EQ(net.created, 0u);
        net.spoilMemory();
        const auto got = net.run(in);
        ASSERT_EQ(net.status, 0u);
        for (size_t o = 0; o < expected.size(); ++o) {
            ASSERT_EQ(got[o].size(), expected[o].size());
            for (size_t i = 0; i < got[o].size(); ++i) {
                const float most =
                    (type == kFloat32 ? 1e-4f : 1e-2f) * std::max(1.0f, std::abs(expected[o][i]));
                ASSERT_NEAR(got[o][i], expected[o][i], most)
                    << "output " << o << " element " << i << " type " << type;
            }
        }
    }
}

const Case kElementwise[] = {
    {"ReLU", 4, {{1, 3, 5, 6, 1}}, {}, record<ReLUOp>([](ReLUOp& op) { op.negative_slope = 0.25f; })},
    {"ReLU6", 34, {{1, 3, 5, 6, 1}}, {}, asIs},
    {"PReLU", 16, {{1, 3, 5, 6, 1}}, {vector(3)}, asIs},
    {"Sigmoid", 11, {{1, 3, 5, 6, 2}}, {}, asIs},
    {"Tanh", 43, {{1, 3, 5, 6, 1}}, {}, asIs},
    {"SoftPlus", 49, {{1, 3, 5, 6, 1}}, {}, asIs},
    {"HardSwish", 52, {{1, 3, 5, 6, 1}}, {}, asIs},
    {"ChannelMaxSelect", 60, {{1, 3, 5, 6, 1}}, {}, asIs},
};
INSTANTIATE_TEST_SUITE_P(Elementwise, OclOperators, testing::ValuesIn(kElementwise),
                         [](const auto& c) { return std::string(c.param.name); });

}  // namespace
}  // namespace tov::nn::test
