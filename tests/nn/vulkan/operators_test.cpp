// Every operator of the device against the portable one: with buffers and images, in both precisions.
#include <cmath>
#include <functional>

#include "device.h"
#include "support/nn/operator_net.h"

namespace tov::nn::test {
namespace {

// Runs each row of kCases once on the host and twice on the Vulkan device, with the same random
// inputs, and asks for nearly equal output. A row holds the operator's number, the input shapes,
// the constants and a function that fills the operator's record. build turns it into a model with
// that one operator, and compare runs the models. One test takes the device as it is, the other
// switches it to images first; both go through float32 and then, unless the row opts out, float16.
int64_t countOf(const Shape& s) { return int64_t{s[0]} * s[1] * s[2] * s[3] * s[4]; }

// The default seed differs from that of vector, so a convolution's weights and its bias don't
// start with the same numbers. A case with two vectors has to pass a seed itself, as Scale does
// with 9.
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
    // build calls this once the operator is in the graph, with the offset that finds its record.
    // It is called without a check, so a row with nothing to set still needs an empty function.
    std::function<void(GraphWriter&, uint32_t op)> set;
    bool images = true;  ///< whether devices with images have it, too
    bool halves = true;
};

// Fits a function that fills a typed record to the signature of Case::set. The closure keeps a
// copy of it, because the table outlives the temporary it was made from.
template <class Op, class F>
auto record(F set) {
    return [set](GraphWriter& w, uint32_t op) { set(w.record<Op>(op)); };
}

// The type is that of the tensors in the graph. Both ends stay float32 for the user, so compare
// can pass and read plain floats even when the network computes in float16.
Model build(const Case& c, uint32_t device, uint32_t type) {
    GraphWriter w(device, 1);
    std::vector<uint32_t> in;
    for (const Shape& s : c.inputs) {
        in.push_back(w.input(s, type));
        // The input just added is already in the list, so its entry is the last one: index 0 after
        // the first push, 1 after the second.
        w.record<InputOp>(entries(w.net(), w.net()->inputs)[in.size() - 1]).user_data_type = kFloat32;
    }
    const uint32_t op = w.op(c.type, in, c.constants, 1, type);
    c.set(w, op);
    w.record<OutputOp>(w.output(w.top(op))).user_data_type = kFloat32;
    return w.finish();
}

// A failed ASSERT leaves only this function, not the test that called it, so the float16
// comparison still runs after a failure in float32.
void compare(const Case& c, uint32_t type) {
    std::vector<std::vector<float>> in;
    // The seed is the number of inputs so far plus one, hence 1 for the first and 2 for the
    // second, and the two differ. Values of at least 0.5 keep the divisor of a quotient away from
    // zero.
    for (const Shape& s : c.inputs) in.push_back(noise<float>(countOf(s), 0.5, 2, uint32_t(in.size() + 1)));
    // The judge computes in float32 whatever type is tested, so float16 results are measured
    // against full precision.
    DeviceNet judge(build(c, kHost, kFloat32));
    const std::vector<float> expected = judge.run(in)[0];
    ASSERT_EQ(judge.status, 0u);
    DeviceNet net(build(c, kVulkan, type));
    ASSERT_EQ(net.created, 0u);
    net.spoilMemory();
    // The second run uses the same net again, so state left over from the first one shows if it
    // changes the result.
    for (int run = 0; run < 2; ++run) {
        const std::vector<float> got = net.run(in)[0];
        ASSERT_EQ(net.status, 0u);
        ASSERT_EQ(got.size(), expected.size());
        for (size_t i = 0; i < got.size(); ++i) {
            // The tolerance is relative above 1 and absolute below. An expected 50 may be off by
            // 0.005 in float32 and by 0.5 in float16; an expected 0.2 by 0.0001 and 0.01.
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
    // Has to come before compare, which creates the nets.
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
// The defaults are a 3 x 3 window with step 1 and no border. Rows name only what differs, and in
// the order of these fields, as C++ demands of designated initializers. pooling reads the kernel,
// stride and borders and ignores the rest.
struct Window {
    uint32_t kernel = 3, stride = 1, dilation = 1, group = 1;
    int32_t top = 0, left = 0, bottom = 0, right = 0;
    uint32_t padMode = 0;
    uint32_t activation = 0;
};
// bias must agree with the constants of the row: true with weights and a vector, false with
// weights alone.
auto conv(uint32_t outputs, const Window& o, bool bias = true) {
    return [=](GraphWriter& w, uint32_t offset) {
        auto& op = w.record<ConvOp>(offset);
        op.num_output = outputs;
        op.kernel_h = op.kernel_w = o.kernel;
        op.stride_h = op.stride_w = o.stride;
        op.dilation_h = op.dilation_w = o.dilation;
        op.group = o.group;
        op.pad_top = o.top, op.pad_left = o.left, op.pad_bottom = o.bottom, op.pad_right = o.right;
        op.pad_mode = o.padMode;
        op.activation = o.activation;
        op.bias_term = bias;
    };
}
// For a pooling over the whole plane the rows leave the window at its defaults and set global. The
// rule is 1 unless a row says otherwise, which only AverageWithBorder does.
auto pooling(const Window& o, uint32_t method, bool global = false, uint32_t rule = 1) {
    return record<PoolingOp>([=](PoolingOp& op) {
        op.kernel_h = op.kernel_w = o.kernel;
        op.stride_h = op.stride_w = o.stride;
        op.pad_top = o.top, op.pad_left = o.left, op.pad_bottom = o.bottom, op.pad_right = o.right;
        op.pool_method = method;
        op.global_pooling = global;
        op.size_rule = rule;
    });
}
// Always with a bias, so the row needs a vector too. The weights need a column for each input
// number: 5 x 3 x 2 gives the 30 in the table.
auto innerProduct(int32_t outputs, uint32_t activation) {
    return record<InnerProductOp>([=](InnerProductOp& op) {
        op.num_output = static_cast<uint32_t>(outputs);
        op.out_dims[1] = outputs;
        op.bias_term = 1;
        op.activation = activation;
    });
}
// The axis counts within a shape of 1, channels, height, width, 1: so 1 is the channels, 2 the
// rows and 3 the columns.
auto softmax(uint32_t axis) {
    return record<SoftmaxOp>([=](SoftmaxOp& op) { op.axis = axis; });
}
auto reduction(uint32_t how) {
    return record<ReductionOp>([=](ReductionOp& op) {
        op.reduce_op = how;
        op.reduce_h = op.reduce_w = 1;
    });
}
// With aligned corners the usual scale is (in - 1) / (out - 1), which has no value for an output
// of one column; the 7 x 1 case goes there.
auto resize(uint32_t h, uint32_t w, bool corners, bool centers) {
    return record<ResizeBilinearOp>([=](ResizeBilinearOp& op) {
        op.out_h = h, op.out_w = w;
        op.align_corners = corners;
        op.half_pixel_centers = centers;
    });
}
constexpr uint32_t kConv = 2, kPooling = 3, kInnerProduct = 5, kSoftmax = 6, kConcat = 9, kResize = 23,
                   kScale = 25, kReduction = 36;

// Inputs read 1, channels, height, width, 1, and the weights of a convolution outputs, inputs of
// one group, kernel height, kernel width. Groups has 6 channels in 3 groups, hence weights of 9 x
// 2 x 3 x 3. Strides gives (9 + 1 + 0 - 3) / 2 + 1 = 4 rows. Many channel counts are no multiple
// of four, so a last group of four would be partly filled.
const Case kCases[] = {
    {"Sum", kEltwise, {{1, 5, 3, 4, 1}, {1, 5, 3, 4, 1}}, {}, eltwise(1, 2)},
    {"Quotient", kEltwise, {{1, 3, 3, 4, 1}, {1, 3, 3, 4, 1}}, {}, eltwise(6)},
    {"ProductPerChannel", kEltwise, {{1, 6, 3, 4, 1}, {1, 6, 1, 1, 1}}, {}, eltwise(0)},
    {"Tiles",
     kConv,
     {{1, 3, 7, 9, 1}},
     {weights({5, 3, 3, 3, 1}), vector(5)},
     conv(5, {.top = 1, .left = 1, .bottom = 1, .right = 1, .activation = 1})},
    {"TilesWithoutBorder", kConv, {{1, 6, 6, 5, 1}}, {weights({6, 6, 3, 3, 1})}, conv(6, {}, false)},
    {"TilesWithWideBorder",
     kConv,
     {{1, 5, 4, 4, 1}},
     {weights({3, 5, 3, 3, 1}), vector(3)},
     conv(3, {.top = 2, .left = 3, .bottom = 2, .right = 0})},
    {"Strides",
     kConv,
     {{1, 3, 9, 8, 1}},
     {weights({6, 3, 3, 3, 1}), vector(6)},
     conv(6, {.stride = 2, .top = 1, .left = 0, .bottom = 0, .right = 1, .activation = 2})},
    {"Pointwise", kConv, {{1, 6, 5, 5, 1}}, {weights({5, 6, 1, 1, 1}), vector(5)}, conv(5, {.kernel = 1})},
    {"Dilation",
     kConv,
     {{1, 5, 9, 9, 1}},
     {weights({3, 5, 2, 2, 1}), vector(3)},
     conv(3, {.kernel = 2, .dilation = 3})},
    {"Mirrored",
     kConv,
     {{1, 3, 6, 5, 1}},
     {weights({3, 3, 5, 5, 1}), vector(3)},
     conv(3, {.kernel = 5, .top = 2, .left = 2, .bottom = 2, .right = 2, .padMode = 1}),
     false},
    {"Replicated",
     kConv,
     {{1, 3, 6, 5, 1}},
     {weights({3, 3, 3, 3, 1}), vector(3)},
     conv(3, {.top = 2, .left = 1, .bottom = 1, .right = 2, .padMode = 3}),
     false},
    {"Depthwise",
     kConv,
     {{1, 6, 7, 8, 1}},
     {weights({6, 1, 3, 3, 1}), vector(6)},
     conv(6, {.stride = 2, .group = 6, .top = 1, .left = 1, .bottom = 1, .right = 1, .activation = 1})},
    {"Groups", kConv, {{1, 6, 5, 5, 1}}, {weights({9, 2, 3, 3, 1}), vector(9)}, conv(9, {.group = 3})},
    {"MaxPooling",
     kPooling,
     {{1, 5, 7, 7, 1}},
     {},
     pooling({.stride = 2, .top = 1, .left = 1, .bottom = 1, .right = 1}, 0)},
    {"AverageOfInput",
     kPooling,
     {{1, 5, 7, 6, 1}},
     {},
     pooling({.stride = 2, .top = 1, .left = 1, .bottom = 1, .right = 1}, 1)},
    {"AverageWithBorder",
     kPooling,
     {{1, 5, 7, 6, 1}},
     {},
     pooling({.stride = 2, .top = 1, .left = 1, .bottom = 1, .right = 1}, 1, false, 0)},
    {"AverageOfAll", kPooling, {{1, 6, 9, 7, 1}}, {}, pooling({}, 1, true)},
    {"MaxOfAll", kPooling, {{1, 6, 9, 7, 1}}, {}, pooling({}, 0, true)},
    {"InnerProduct",
     kInnerProduct,
     {{1, 5, 3, 2, 1}},
     {weights({7, 30, 1, 1, 1}), vector(7)},
     innerProduct(7, 1)},
    {"SoftmaxOfChannels", kSoftmax, {{1, 5, 3, 20, 1}}, {}, softmax(1)},
    {"SoftmaxOfRows", kSoftmax, {{1, 5, 3, 4, 1}}, {}, softmax(2)},
    {"SoftmaxOfColumns", kSoftmax, {{1, 5, 3, 4, 1}}, {}, softmax(3)},
    {"Concat",
     kConcat,
     {{1, 8, 3, 4, 1}, {1, 4, 3, 4, 1}, {1, 5, 3, 4, 1}},
     {},
     record<ConcatOp>([](ConcatOp&) {})},
    {"Resize", kResize, {{1, 5, 4, 5, 1}}, {}, resize(9, 7, false, false)},
    {"ResizeCorners", kResize, {{1, 5, 4, 5, 1}}, {}, resize(7, 1, true, false)},
    {"ResizeCenters", kResize, {{1, 5, 4, 5, 1}}, {}, resize(8, 10, false, true)},
    {"Scale", kScale, {{1, 5, 4, 5, 1}}, {vector(5), vector(5, 9)}, record<ScaleOp>([](ScaleOp& op) {
         op.activation = 1;
     })},
    {"ScaleWithoutOffsets", kScale, {{1, 5, 4, 5, 1}}, {vector(5)}, record<ScaleOp>([](ScaleOp&) {})},
    {"Mean", kReduction, {{1, 5, 4, 5, 1}}, {}, reduction(0), true, false},
    {"SumOfPlane", kReduction, {{1, 9, 4, 5, 1}}, {}, reduction(1), true, false},
};
// GoogleTest puts the case's name into the test's name, so names must be unique and made of
// letters and digits.
INSTANTIATE_TEST_SUITE_P(All, VulkanOperators, testing::ValuesIn(kCases),
                         [](const auto& c) { return std::string(c.param.name); });

}  // namespace
}  // namespace tov::nn::test
