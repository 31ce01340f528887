// Networks on the device as callers see them, and graphs that nobody should have made.
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <thread>

#include "device.h"
#include "nn/env.h"
#include "nn/vulkan/conv.h"
#include "support/captured_log.h"
#include "support/nn/operator_net.h"

namespace tov::nn::test {
namespace {

// With its record left as the writer makes it, this operator adds its inputs. The expected values
// in these tests rest on that.
constexpr uint32_t kEltwise = 15;

/// Twice its input.
Model twice(const Shape& dims) {
    // The same tensor is given as both inputs of a sum, so no constants are needed.
    GraphWriter w(kVulkan, 1);
    const uint32_t in = w.input(dims);
    w.output(w.top(w.op(kEltwise, {in, in})));
    return w.finish();
}

// The image has 2 x 2 pixels of three channels. Every fourth input number is padding, so 3, 7, 11
// and 15 never show up doubled. The second output row starts at index 10, and the four numbers
// after each row's six must keep their -1.
TEST(VulkanNetwork, TakesAndGivesInterleavedPixels) {
    NEED_DEVICE;
    // Buffers come first because useImages holds until device goes. The net lives inside the loop,
    // so it is made for the current kind of storage and is gone before the kind changes.
    for (const bool images : {false, true}) {
        if (images) device.useImages();
        DeviceNet net(twice({1, 3, 2, 2, 1}));
        ASSERT_EQ(net.created, 0u);
        // Pixels of four numbers; rows of the output of ten.
        std::vector<float> in(16), out(20, -1);
        for (size_t i = 0; i < in.size(); ++i) in[i] = static_cast<float>(i);
        const int32_t pixels[] = {4, 1, 1, 1}, rows[] = {1, 10, 1, 1};
        TovN_SetInputLayout(net.handle, 0, TOVN_LAYOUT_NHWC);
        TovN_SetInputParam4(net.handle, 0, pixels);
        TovN_SetInputData(net.handle, 0, in.data());
        TovN_SetOutputLayout(net.handle, 0, TOVN_LAYOUT_NHWC);
        TovN_SetOutputParam4(net.handle, 0, rows);
        TovN_SetOutputData(net.handle, 0, out.data());
        ASSERT_EQ(TovN_Forward(net.handle, nullptr), 0u);
        const std::vector<float> expected{0,  2,  4,  8,  10, 12, -1, -1, -1, -1,
                                          16, 18, 20, 24, 26, 28, -1, -1, -1, -1};
        EXPECT_EQ(out, expected);
    }
}

// Each refusal is followed by setting the old value again, and the last run shows that the net
// still works after all of them.
TEST(VulkanNetwork, RefusesWhatItsRecordingCannotDo) {
    NEED_DEVICE;
    DeviceNet net(twice({1, 3, 4, 4, 1}));
    const std::vector<float> in(48, 1);
    ASSERT_EQ(net.run({in})[0], std::vector<float>(48, 2));
    const auto forward = [&] { return TovN_Forward(net.handle, nullptr); };

    // Layout, data type and shape are changed one at a time, so each return code belongs to a
    // single cause: 3 for the layout, 2 for the other two.
    TovN_SetInputLayout(net.handle, 0, TOVN_LAYOUT_NDHWC);
    const CapturedLog captured;
    EXPECT_EQ(forward(), 3u);
    EXPECT_EQ(captured.text(), "Unsupported data layout in Input OpEnv!\n");
    TovN_SetInputLayout(net.handle, 0, TOVN_LAYOUT_NCHW);
    TovN_SetInputDataType(net.handle, 0, kU8);
    EXPECT_EQ(forward(), 2u);
    TovN_SetInputDataType(net.handle, 0, kFloat32);

    // Even a shape with fewer rows than the net was made for is refused.
    const int32_t smaller[] = {1, 3, 2, 4, 0}, same[] = {1, 3, 4, 4, 0};
    TovN_SetInputShape(net.handle, 0, smaller);
    EXPECT_EQ(forward(), 2u);
    TovN_SetInputShape(net.handle, 0, same);
    EXPECT_EQ(net.run({in})[0], std::vector<float>(48, 2));
}

/// Channels are joined in groups of four, and only two inputs combined; a batch has no place, nor has a
/// constant beside one input.
TEST(VulkanNetwork, RefusesWhatShadersCannotDo) {
    NEED_DEVICE;
    // The number after the inputs is the expected result of making the net, where 0 means
    // accepted. Joining 4 and then 3 channels puts the second input at the start of a group;
    // joining 3 and then 4 would start it in the last lane of the first group.
    const struct {
        uint32_t type;
        std::vector<Shape> inputs;
        uint32_t created;
        std::vector<Constant> constants = {};
    } kCases[] = {{9, {{1, 4, 2, 2, 1}, {1, 3, 2, 2, 1}}, 0},
                  {9, {{1, 3, 2, 2, 1}, {1, 4, 2, 2, 1}}, 2},
                  {kEltwise, {{1, 3, 2, 2, 1}, {1, 3, 2, 2, 1}, {1, 3, 2, 2, 1}}, 2},
                  {kEltwise, {{1, 3, 2, 2, 1}, {1, 1, 2, 2, 1}}, 4},
                  {kEltwise, {{2, 3, 2, 2, 1}, {2, 3, 2, 2, 1}}, 2},
                  {kEltwise, {{1, 3, 2, 2, 1}}, 2, {Constant::floats({3, 1, 1, 1, 1}, {1, 2, 3})}}};
    for (const auto& c : kCases) {
        GraphWriter w(kVulkan, 1);
        std::vector<uint32_t> in;
        for (const Shape& s : c.inputs) in.push_back(w.input(s));
        w.output(w.top(w.op(c.type, in, c.constants)));
        // The difference of pointers prints the index of the case that failed.
        EXPECT_EQ(DeviceNet(w.finish()).created, c.created) << &c - kCases;
    }
}

// The first sum is an output and also feeds the second operator, so it must be handed out without
// being lost to its reader. The second round has other inputs, 5 + 2 = 7 and twice that, and would
// expose results left from the first.
TEST(VulkanNetwork, HasSeveralOutputs) {
    NEED_DEVICE;
    GraphWriter w(kVulkan, 1);
    const uint32_t a = w.input({1, 5, 3, 2, 1}), b = w.input({1, 5, 3, 2, 1});
    const uint32_t sum = w.top(w.op(kEltwise, {a, b}));
    w.output(sum);
    w.output(w.top(w.op(kEltwise, {sum, sum})));
    DeviceNet net(w.finish());
    ASSERT_EQ(net.created, 0u);
    for (const float x : {1.0f, 5.0f}) {
        const auto out = net.run({std::vector<float>(30, x), std::vector<float>(30, 2)});
        EXPECT_EQ(out[0], std::vector<float>(30, x + 2));
        EXPECT_EQ(out[1], std::vector<float>(30, 2 * x + 4));
    }
}

/// Objects are larger than some of their tensors, and the border of those is still 0.
TEST(VulkanNetwork, ReusesObjectsForSmallerTensors) {
    NEED_DEVICE;
    // Builds the same graph for the device or for the host. The comparison below relies on noise
    // giving the same weights for the same arguments.
    const auto build = [](uint32_t type, uint32_t stride) {
        GraphWriter w(type, 1);
        const uint32_t in = w.input({1, 4, 8, 8, 1}), large = w.top(w.op(kEltwise, {in, in}));
        const uint32_t pool = w.op(3, {large});
        // Pooling halves 8 x 8 to 4 x 4, so later tensors need a quarter of the room that the
        // first sum took.
        auto& pooling = w.record<PoolingOp>(pool);
        pooling.size_rule = 1;
        pooling.kernel_h = pooling.kernel_w = pooling.stride_h = pooling.stride_w = 2;
        const uint32_t small = w.top(w.op(kEltwise, {w.top(pool), w.top(pool)}));
        const uint32_t op = w.op(2, {small}, {Constant::floats({4, 4, 3, 3, 1}, noise<float>(144, -1, 1))});
        // The padding of 1 makes the convolution read past the edges of its 4 x 4 input. If an
        // object still held numbers of a larger tensor there, they would enter the result. The
        // output is 4 x 4 for a stride of 1 and 2 x 2 for a stride of 2.
        auto& conv = w.record<ConvOp>(op);
        conv.num_output = 4;
        conv.kernel_h = conv.kernel_w = 3;
        conv.stride_h = conv.stride_w = stride;
        conv.pad_top = conv.pad_left = conv.pad_bottom = conv.pad_right = 1;
        w.output(w.top(op));
        return w.finish();
    };
    const auto in = noise<float>(256, 1, 2);
    for (const bool images : {false, true}) {
        if (images) device.useImages();
        for (const uint32_t stride : {1u, 2u}) {
            // The host's result is the measure. The two may round differently, so values are
            // compared within 1e-3.
            DeviceNet net(build(kVulkan, stride)), judge(build(kHost, stride));
            ASSERT_EQ(net.created, 0u);
            const std::vector<float> got = net.run({in})[0], expected = judge.run({in})[0];
            ASSERT_EQ(got.size(), expected.size());
            for (size_t i = 0; i < got.size(); ++i)
                ASSERT_NEAR(got[i], expected[i], 1e-3) << images << stride << i;
        }
    }
}

/// The converter may choose how many pixels one invocation makes, and the size of work groups.
TEST(VulkanNetwork, ConvolvesAlikeInAllVariants) {
    NEED_DEVICE;
    GraphWriter w(kVulkan, 1);
    // A 2 x 2 kernel without padding turns 7 x 9 into 6 x 8, with six outputs in two groups. That
    // is where the global size 8, 6, 2 below comes from.
    const uint32_t op =
        w.op(2, {w.input({1, 5, 7, 9, 1})}, {Constant::floats({6, 5, 2, 2, 1}, noise<float>(120, -1, 1))});
    auto& record = w.record<ConvOp>(op);
    record.num_output = 6;
    record.kernel_h = record.kernel_w = 2;
    w.output(w.top(op));
    const Model model = w.finish();
    const auto in = noise<float>(315, 1, 2);
    const std::vector<float> expected = DeviceNet(model).run({in})[0];
    for (uint32_t variant = 0; variant < 4; ++variant) {
        // Works on a copy, so each variant starts from the same model and the net behind expected
        // is unaffected.
        Model chosen = model;
        auto* const net = reinterpret_cast<TovN_Net_Stru*>(chosen.graph.data());
        // Records refer to each other by offsets from the start of the graph: the first layer
        // leads to its operator, and that to the state of the convolution. The convolution is the
        // only layer, hence index 0.
        const uint32_t layer = entries(net, net->layers)[0];
        auto& state = *at<vulkan::ConvState>(net, at<TovN_Op_Stru>(net, layer)->openv);
        state.variant = variant;
        state.fixed = 1;
        state.work = {{{8, 6, 2}}, {{2, 1, 2}}};
        // Demands equality to the last bit, so variants may differ in how they divide the work but
        // not in the result.
        EXPECT_EQ(DeviceNet(chosen).run({in})[0], expected) << variant;
    }
}

// Runs without a device, since making an operator's state only touches the graph. An operator this
// backend lacks yields noMemory, and offset 0 is no operator at all.
TEST(VulkanNetwork, LacksOtherOperators) {
    GraphWriter w(kVulkan, 1);
    const uint32_t in = w.input({1, 3, 2, 2, 1}), relu = w.op(4, {in}), sum = w.op(kEltwise, {in, in});
    TovN_Env_Stru* const env = TovN_Vulkan_GetEnv();
    EXPECT_EQ(TovN_Vulkan_GenOpEnv(env, w.net(), relu), NetStatus::noMemory);
    EXPECT_EQ(TovN_Vulkan_GenOpEnv(env, w.net(), 0), NetStatus::invalid);
    EXPECT_EQ(TovN_Vulkan_GenOpEnv(env, w.net(), sum), NetStatus::ok);
    const uint32_t state = w.record<TovN_Op_Stru>(sum).openv;
    // A second call for the same operator is refused and must leave the first state in place.
    EXPECT_EQ(TovN_Vulkan_GenOpEnv(env, w.net(), sum), NetStatus::invalid);
    EXPECT_EQ(w.record<TovN_Op_Stru>(sum).openv, state);
}

TEST(VulkanNetwork, RunsBesideOthers) {
    NEED_DEVICE;
    const Model model = twice({1, 5, 8, 8, 1});
    std::atomic<int> wrong = 0;
    // Each thread makes and releases nets of its own and shares only the model, which is read.
    // Different inputs, 3 and 5, make a mix-up visible as 6 in place of 10 or the other way round.
    // Mismatches are counted atomically and judged once both threads are done.
    const auto work = [&](float x) {
        for (int i = 0; i < 3; ++i) {
            DeviceNet net(model);
            for (int j = 0; j < 10; ++j) {
                if (net.run({std::vector<float>(320, x)})[0] != std::vector<float>(320, 2 * x)) ++wrong;
            }
        }
    };
    std::thread other(work, 3.0f);
    work(5.0f);
    other.join();
    EXPECT_EQ(wrong, 0);
}

/// Every operator once, convolutions three times.
Model mixed() {
    GraphWriter w(kVulkan, 1);
    const uint32_t in = w.input({1, 4, 6, 6, 1});
    std::vector<uint32_t> parts;
    // From 6 x 6 the two strides give 6 x 6 and 3 x 3. The pooling below brings the first down to
    // 3 x 3 too, because both must match to be joined into eight channels.
    for (const uint32_t stride : {1u, 2u}) {
        const uint32_t op = w.op(2, {in}, {Constant::floats({4, 4, 3, 3, 1}, noise<float>(144, -1, 1))});
        auto& conv = w.record<ConvOp>(op);
        conv.num_output = 4;
        conv.kernel_h = conv.kernel_w = 3;
        conv.stride_h = conv.stride_w = stride;
        conv.pad_top = conv.pad_left = conv.pad_bottom = conv.pad_right = 1;
        parts.push_back(w.top(op));
    }
    const uint32_t pool = w.op(3, {parts[0]});
    auto& pooling = w.record<PoolingOp>(pool);
    pooling.size_rule = 1;
    pooling.kernel_h = pooling.kernel_w = pooling.stride_h = pooling.stride_w = 2;
    const uint32_t joined = w.top(w.op(9, {w.top(pool), parts[1]}));
    // One number per channel, which serves as weights and as bias of the depthwise convolution
    // and, with another layout, as factors for the scaling.
    const Constant each = Constant::floats({8, 1, 1, 1, 1}, noise<float>(8, -1, 1));
    const uint32_t depthwise = w.op(2, {joined}, {each, each});
    auto& conv = w.record<ConvOp>(depthwise);
    conv.num_output = conv.group = 8;
    conv.bias_term = conv.pad_top = conv.pad_right = conv.pad_mode = 1;
    const uint32_t resize = w.op(23, {w.top(depthwise)});
    // Resizing to 5 x 5 fixes the size from here on: 8 * 5 * 5 = 200 inputs for the dense layer,
    // whose weights are 3 x 200.
    w.record<ResizeBilinearOp>(resize).out_h = w.record<ResizeBilinearOp>(resize).out_w = 5;
    Constant factors = each;
    factors.layout = 2;
    const uint32_t scaled = w.top(w.op(25, {w.top(resize)}, {factors}));
    const uint32_t reduction = w.op(36, {scaled});
    w.record<ReductionOp>(reduction).reduce_h = w.record<ReductionOp>(reduction).reduce_w = 1;
    // The reduction leaves one value per channel, so this sum has to spread it over all 5 x 5
    // pixels.
    const uint32_t sum = w.top(w.op(kEltwise, {scaled, w.top(reduction)}));
    const uint32_t dense =
        w.op(5, {w.top(w.op(6, {sum}))}, {Constant::floats({3, 200, 1, 1, 1}, noise<float>(600, -1, 1))});
    w.record<InnerProductOp>(dense).num_output = 3;
    w.record<InnerProductOp>(dense).out_dims[1] = 3;
    w.output(w.top(dense));
    return w.finish();
}

/// A graph damaged anywhere is refused or runs. TOV_DAMAGES sets how many are tried, and shows what
/// validation layers have to say.
TEST(VulkanNetwork, SurvivesDamagedGraphs) {
    NEED_DEVICE;
    const char* const wanted = std::getenv("TOV_DAMAGES");
    // Text that is no number counts as 0. Then no graph is tried, and the check at the end fails
    // because 0 is not greater than 0.
    const int count = wanted ? std::atoi(wanted) : 40;
    const Model sound = mixed();
    const std::vector<float> in(144, 1);
    const CapturedLog captured;
    int made = 0;
    uint32_t seed = 1;
    const auto random = [&](size_t below) {
        // The seed is fixed, so the same damages come in the same order each time. The low eight
        // bits are dropped because they repeat after short periods in such a generator.
        seed = seed * 1664525u + 1013904223u;
        return (seed >> 8) % below;
    };
    for (int i = 0; i < count; ++i) {
        Model model = sound;
        // Fields before weight_size are left whole; damage falls on this field or anything after
        // it.
        constexpr size_t first = offsetof(TovN_Net_Stru, weight_size);
        // Rounded down to a multiple of four, so one whole 32-bit word is replaced. The values are
        // small counts and the extremes of signed and unsigned numbers.
        const size_t at = (first + random(model.graph.size() - first)) / 4 * 4;
        constexpr uint32_t kValues[] = {0, 1, 2, 3, 5, 100, 0x7fffffff, 0xffffffff};
        std::memcpy(model.graph.data() + at, &kValues[random(std::size(kValues))], 4);
        DeviceNet net(model);
        if (net.created != 0) continue;
        ++made;
        // The sound graph gives three floats. A damaged one may pass with larger sizes, so there
        // is room for 65536.
        std::vector<float> out(1 << 16);
        TovN_SetInputData(net.handle, 0, in.data());
        TovN_SetOutputData(net.handle, 0, out.data());
        (void)TovN_Forward(net.handle, nullptr);
    }
    const std::string said = captured.text();
    if (wanted) std::puts(said.c_str());
    // Refusing everything would also survive, so more than a quarter must still be accepted: at
    // least 11 of 40.
    EXPECT_GT(made, count / 4);
}

}  // namespace
}  // namespace tov::nn::test
