// Every operator on the device against the portable one.
#include <functional>
#include <random>
#include <utility>

#include "device.h"
#include "nn/graph/activation.h"

namespace tov::nn::test {
namespace {

// The seed and the range alone decide the numbers, so a failure comes back with the same data in
// the next run.
std::vector<float> noise(int64_t count, uint32_t seed, float low = -2, float high = 2) {
    std::mt19937 random(seed);
    std::uniform_real_distribution<float> value(low, high);
    std::vector<float> v(static_cast<size_t>(count));
    for (float& x : v) x = value(random);
    return v;
}

// The first factor is widened, so the whole product is computed in 64 bits.
int64_t countOf(const Shape& s) { return int64_t{s[0]} * s[1] * s[2] * s[3] * s[4]; }

Constant weights(const Shape& dims, uint32_t seed = 7, float low = -1, float high = 1) {
    return Constant::floats(dims, noise(countOf(dims), seed, low, high));
}
/// One number for each channel.
Constant vector(int32_t channels, uint32_t seed = 8, float low = -1, float high = 1) {
    return weights({channels, 1, 1, 1, 1}, seed, low, high);
}

/// As the portable operators that take several forms want it marked.
Constant asVector(Constant c) {
    c.layout = 2;
    return c;
}

// One operator with all it needs. The same case is built twice, for the host and for the device,
// so both nets get equal shapes, constants and settings.
struct Case {
    // Becomes the name of the test, so it may have letters, digits and underscores only and must
    // be unique within its family.
    const char* label;
    uint32_t type;
    std::vector<Shape> inputs;
    std::vector<Constant> constants;
    // Called once the operator is in the graph, before the outputs are added. It fills in the
    // operator's own record or chooses its class.
    std::function<void(GraphWriter&, uint32_t op)> set;
    uint32_t outputs = 1;
};

// Turns a function on the record of one kind of operator into the form that Case keeps. The
// function is copied, since the case outlives the call.
template <class Op, class F>
auto record(F set) {
    return [set](GraphWriter& w, uint32_t op) { set(w.record<Op>(op)); };
}
void asIs(GraphWriter&, uint32_t) {}

// The type applies to the tensors of the net, while the caller's data stay floats at both ends. A
// net of halves therefore converts on its way in and out, and its results can be compared directly
// with the host's.
Model build(const Case& c, uint32_t device, uint32_t type) {
    GraphWriter w(device, 1);
    // The fifth extent is the depth. One deep input is enough to describe all ends with a layout
    // that has this axis.
    const bool deep = std::any_of(c.inputs.begin(), c.inputs.end(), [](const Shape& s) { return s[4] > 1; });
    const auto describe = [&](auto& end, uint32_t tensor) {
        end.user_data_type = kFloat32;
        // Caller and tensor get the same layout, so no end reorders anything and a difference
        // points to the operator.
        end.user_layout = w.tensor(tensor).layout = deep ? TOVN_LAYOUT_NCDHW : TOVN_LAYOUT_NCHW;
    };
    std::vector<uint32_t> in;
    for (const Shape& s : c.inputs) {
        in.push_back(w.input(s, type));
        // The net lists its inputs in the order they were added, so the one just made is the last.
        describe(w.record<InputOp>(at<uint32_t>(w.net(), w.net()->inputs.offset)[in.size() - 1]), in.back());
    }
    const uint32_t op = w.op(c.type, in, c.constants, c.outputs, type);
    c.set(w, op);
    for (uint32_t i = 0; i < c.outputs; ++i)
        describe(w.record<OutputOp>(w.output(w.top(op, i))), w.top(op, i));
    return w.finish();
}

// Runs the case on both nets with the same inputs and takes the host's results as the truth. The
// host computes in 32-bit floats even when the device uses halves.
void compare(const Case& c, uint32_t type) {
    std::vector<std::vector<float>> in;
    // The seed is the number of inputs made so far, so two inputs of equal shape still get
    // different numbers. Otherwise swapped operands would go unnoticed.
    for (const Shape& s : c.inputs) in.push_back(noise(countOf(s), static_cast<uint32_t>(in.size())));
    DeviceNet judge(build(c, kHost, kFloat32)), net(build(c, kOpenCl, type));
    const auto expected = judge.run(in);
    // Checked first, so that a case the host can't run isn't blamed on the device.
    ASSERT_EQ(judge.status, 0u);
    ASSERT_EQ(net.created, 0u);
    // An element that the device doesn't write stays NaN, and NaN is near nothing.
    net.spoilMemory();
    const auto got = net.run(in);
    ASSERT_EQ(net.status, 0u);
    for (size_t o = 0; o < expected.size(); ++o) {
        ASSERT_EQ(got[o].size(), expected[o].size());
        for (size_t i = 0; i < got[o].size(); ++i) {
            // The tolerance is relative for results above 1 and absolute below. With floats, an
            // expected 50 may be off by 0.005 and an expected 0.1 by 0.0001.
            const float most = (type == kFloat32 ? 1e-4f : 1e-2f) * std::max(1.0f, std::abs(expected[o][i]));
            ASSERT_NEAR(got[o][i], expected[o][i], most) << c.label << ": output " << o << " element " << i;
        }
    }
}

class OclOperators : public testing::TestWithParam<Case> {};

TEST_P(OclOperators, EqualThePortableOnes) {
    NEED_DEVICE;
    compare(GetParam(), kFloat32);
}

/// A minute each for drivers that compile slowly: on request, with --gtest_also_run_disabled_tests.
TEST_P(OclOperators, DISABLED_EqualThePortableOnesInHalfPrecision) {
    NEED_DEVICE;
    compare(GetParam(), kFloat16);
}
TEST_P(OclOperators, DISABLED_EqualThePortableOnesOnImages) {
    NEED_DEVICE;
    // Has to live while the nets are made and run, and switches the context back at the end. A
    // failed assertion leaves only the compare it is in, so the second precision is still tried.
    const Images images;
    compare(GetParam(), kFloat32);
    compare(GetParam(), kFloat16);
}

// None of 3, 5 and 6 is a multiple of four, so groups of four channels, rows or columns stay
// incomplete and operators have to cope with the rest.
const Shape kSmall{1, 3, 5, 6, 1}, kDeep{1, 3, 5, 6, 2};

// OclForms below takes the first case by its index, so new ones belong behind it. The limits for
// Clamp are drawn from 0 to 1 and from -1 to 0, so they can't cross.
const Case kElementwise[] = {
    {"ReLU", 4, {kSmall}, {}, record<ReLUOp>([](ReLUOp& op) { op.negative_slope = 0.25f; })},
    {"ReLU6", 34, {kSmall}, {}, asIs},
    {"PReLU", 16, {kSmall}, {vector(3)}, asIs},
    {"Sigmoid", 11, {kDeep}, {}, asIs},
    {"Tanh", 43, {kSmall}, {}, asIs},
    {"SoftPlus", 49, {kSmall}, {}, asIs},
    {"HardSwish", 52, {kSmall}, {}, asIs},
    {"ChannelMaxSelect", 60, {kSmall}, {}, asIs},
    {"EqualSelect", 59, {kSmall, kSmall}, {}, asIs},
    {"Clamp", 44, {kSmall}, {asVector(vector(3, 1, 0, 1)), asVector(vector(3, 2, -1, 0))}, asIs},
    {"Gman", 53, {kSmall}, {vector(48), vector(48, 9)}, asIs},
    {"Scale", 25, {kSmall}, {asVector(vector(3)), vector(3, 9)}, record<ScaleOp>([](ScaleOp& op) {
         op.activation = kRelu6;
     })},
    {"Normalize", 37, {kSmall}, {}, record<NormalizeOp>([](NormalizeOp& op) {
         // Each scale uses the mean set just before it: the means are 0, 0.5 and 1, the scales 1,
         // 1.5 and 2. Every channel differs, so a mix-up would show.
         for (int i = 0; i < 3; ++i) op.mean[i] = 0.5f * static_cast<float>(i), op.scale[i] = 1 + op.mean[i];
     })},
};

// Square kernels with equal steps and borders. The cases must bring a bias with one number for
// each output, since bias_term is set for all of them.
auto convolution(uint32_t outputs, uint32_t kernel, uint32_t stride, int32_t pad, uint32_t groups = 1,
                 uint32_t activation = 0, uint32_t mode = 0) {
    return record<ConvOp>([=](ConvOp& op) {
        op.num_output = outputs;
        op.kernel_h = op.kernel_w = kernel;
        op.stride_h = op.stride_w = stride;
        op.group = groups;
        op.pad_top = op.pad_left = op.pad_bottom = op.pad_right = pad;
        op.bias_term = 1;
        // With kPrelu the case passes one more constant behind the bias, a slope for each output.
        op.activation = activation;
        op.pad_mode = mode;
    });
}
// The weights here begin with the inputs, not the outputs: {4, 3, 3, 3, 1} belongs to 4 inputs and
// 6 outputs in 2 groups, so 6 / 2 = 3.
auto transposed(uint32_t outputs, uint32_t kernel, uint32_t stride, int32_t pad, uint32_t groups = 1) {
    return record<DeConvOp>([=](DeConvOp& op) {
        op.num_output = outputs;
        op.kernel_h = op.kernel_w = kernel;
        op.stride_h = op.stride_w = stride;
        op.group = groups;
        op.pad_top = op.pad_left = op.pad_bottom = op.pad_right = pad;
        op.bias_term = 1;
        op.activation = kRelu;
        // The comparison gives 1 or 0, so these two are set for the cases with a border and not
        // for the plain one.
        op.output_pad[2] = op.output_pad[3] = pad > 0;
    });
}
// Four channels fill one group of four exactly, while 7 rows and 9 columns leave a rest at a
// stride of 2 or in groups of four.
const Shape kFour{1, 4, 7, 9, 1};

// The weights have outputs, inputs of one group, rows and columns: two groups of the 4 channels
// give {6, 2, 3, 3, 1}, and as many groups as channels give {4, 1, 3, 3, 1}. DepthwiseWhole has a
// single window, since 5 + 2 * 1 is just 7. ComputedWeights gets them as a second input and has
// only the bias as a constant. OclForms takes the second case by its index.
const Case kConvolutions[] = {
    {"Pixels", 2, {kFour}, {weights({6, 4, 1, 1, 1}), vector(6)}, convolution(6, 1, 1, 0, 1, kRelu6)},
    {"Padded",
     2,
     {kFour},
     {weights({5, 4, 3, 3, 1}), vector(5), vector(5, 3)},
     convolution(5, 3, 1, 1, 1, kPrelu)},
    {"Strided", 2, {kFour}, {weights({5, 4, 3, 3, 1}), vector(5)}, convolution(5, 3, 2, 1)},
    {"Reflected", 2, {kFour}, {weights({5, 4, 3, 3, 1}), vector(5)}, convolution(5, 3, 1, 1, 1, 0, 1)},
    {"Replicated", 2, {kFour}, {weights({5, 4, 3, 3, 1}), vector(5)}, convolution(5, 3, 1, 1, 1, 0, 3)},
    {"Grouped", 2, {kFour}, {weights({6, 2, 3, 3, 1}), vector(6)}, convolution(6, 3, 1, 1, 2)},
    {"GroupedPixels", 2, {kFour}, {weights({6, 2, 1, 1, 1}), vector(6)}, convolution(6, 1, 1, 0, 2)},
    {"Depthwise", 2, {kFour}, {weights({4, 1, 3, 3, 1}), vector(4)}, convolution(4, 3, 1, 1, 4, kRelu)},
    {"DepthwiseStrided", 2, {kFour}, {weights({4, 1, 5, 5, 1}), vector(4)}, convolution(4, 5, 2, 2, 4)},
    {"DepthwiseWhole",
     2,
     {{1, 4, 5, 5, 1}},
     {weights({4, 1, 7, 7, 1}), vector(4)},
     convolution(4, 7, 1, 1, 4)},
    {"ComputedWeights", 2, {kFour, {5, 4, 3, 3, 1}}, {vector(5)}, convolution(5, 3, 1, 1, 1, kRelu)},
    {"Transposed", 21, {kFour}, {weights({4, 5, 2, 2, 1}), vector(5)}, transposed(5, 2, 2, 0)},
    {"TransposedCut", 21, {kFour}, {weights({4, 5, 4, 4, 1}), vector(5)}, transposed(5, 4, 2, 1)},
    {"TransposedGroups", 21, {kFour}, {weights({4, 3, 3, 3, 1}), vector(6)}, transposed(6, 3, 2, 1, 2)},
    {"Volumes",
     57,
     {{1, 2, 5, 6, 4}},
     {weights({3, 2, 3, 3, 3}), vector(3)},
     record<Conv3dOp>([](Conv3dOp& op) {
         op.num_output = 3;
         op.kernel_d = op.kernel_h = op.kernel_w = 3;
         op.stride_d = op.dilation_d = 1;
         // A border of 1 on all six sides keeps the volume at 5 by 6 by 4 for a kernel of 3.
         op.pad_top = op.pad_left = op.pad_front = op.pad_bottom = op.pad_right = op.pad_back = 1;
         op.bias_term = 1;
         op.activation = kRelu;
     })},
};

/// The same through another class.
template <class F>
auto by(uint32_t classId, F set) {
    return [=](GraphWriter& w, uint32_t op) {
        set(w, op);
        // The number names a class of the device. The host keeps its usual one, since it has to
        // stay an independent judge.
        if (w.net()->device_type == kOpenCl) w.useClass(op, classId);
    };
}

// The same two types have classes 0x7b and 0x1c0 when nothing else is asked for. Winograd's method
// is for small kernels at a stride of 1, hence 3 in each direction.
const Case kWinograd[] = {
    {"Planes",
     2,
     {{1, 6, 7, 9, 1}},
     {weights({5, 6, 3, 3, 1}), vector(5)},
     by(0x138, convolution(5, 3, 1, 1, 1, kRelu))},
    {"Volumes",
     57,
     {{1, 5, 5, 6, 4}},
     {weights({3, 5, 3, 3, 3}), vector(3)},
     by(0x1c5, record<Conv3dOp>([](Conv3dOp& op) {
            op.num_output = 3;
            op.kernel_d = op.kernel_h = op.kernel_w = 3;
            op.stride_d = op.dilation_d = 1;
            op.pad_top = op.pad_left = op.pad_front = op.pad_bottom = op.pad_right = op.pad_back = 1;
            op.bias_term = 1;
        }))},
};

// The cases use 1 for the sum and 6 for the quotient. A divisor near zero makes the quotient
// large, and the tolerance in compare grows with it.
auto combined(uint32_t operation, uint32_t activation = 0) {
    return record<EltwiseOp>([=](EltwiseOp& op) { op.operation = operation, op.activation = activation; });
}
auto joined(uint32_t axis) {
    return record<ConcatOp>([=](ConcatOp& op) { op.axis = axis, op.activation = kRelu; });
}
// The points are where a new piece begins, one fewer than there are pieces. 9 channels cut at 2
// and 5 give pieces of 2, 3 and 4; with a count of 2 the second point isn't needed and is 0.
auto cut(int32_t first, int32_t second, uint32_t count) {
    return record<SliceOp>([=](SliceOp& op) {
        op.axis = 1, op.num_slices = count, op.slice_points[0] = first, op.slice_points[1] = second;
    });
}

// The small operand comes once second and once first, since the device must spread it from either
// side. In RepeatedChannels 2 channels serve 4. JoinChannels puts 3, 2 and 4 channels together, so
// its seams at 3 and 5 fall inside groups of four.
const Case kChains[] = {
    {"Sum", 15, {kSmall, kSmall, kSmall, kSmall}, {}, combined(1, kRelu)},
    {"Quotient", 15, {kSmall, kSmall}, {}, combined(6)},
    {"ByChannel", 15, {kSmall, {1, 3, 1, 1, 1}}, {}, combined(0)},
    {"ByChannelTurned", 15, {{1, 3, 1, 1, 1}, kSmall}, {}, combined(0)},
    {"RepeatedChannels", 15, {{1, 2, 5, 6, 1}, {1, 4, 5, 6, 1}}, {}, combined(0)},
    {"JoinChannels", 9, {kDeep, {1, 2, 5, 6, 2}, {1, 4, 5, 6, 2}}, {}, joined(1)},
    {"JoinRows", 9, {kSmall, {1, 3, 2, 6, 1}, kSmall}, {}, joined(2)},
    {"JoinAlternating", 40, {kSmall, kSmall}, {}, asIs},
    {"Cut", 17, {{1, 9, 5, 6, 1}}, {}, cut(2, 5, 3), 3},
    {"CutOnce", 17, {{1, 9, 5, 6, 1}}, {}, cut(4, 0, 2), 2},
};

const Case kLayouts[] = {
    {"Flatten", 8, {kSmall}, {}, asIs},
    {"Reshape", 10, {kSmall}, {}, record<ReshapeOp>([](ReshapeOp& op) {
         // 5 * 9 * 2 is 90, as many elements as 3 * 5 * 6. No extent stays the same, so simply
         // copying the padded memory would give a wrong result.
         op.shape[1] = 5, op.shape[2] = 9, op.shape[3] = 2;
     })},
    {"ReshapeChannelsLast", 10, {kSmall}, {}, record<ReshapeOp>([](ReshapeOp& op) {
         op.shape[1] = 5, op.shape[2] = 9, op.shape[3] = 2, op.reorder = 4;
     })},
    {"Permute", 7, {kSmall}, {}, asIs},
    {"ShuffleChannel", 18, {{1, 6, 5, 6, 1}}, {}, record<ShuffChannelOp>([](ShuffChannelOp& op) {
         op.group = 2;
     })},
    {"DepthToSpace", 28, {{1, 8, 3, 5, 1}}, {}, record<DepthToSpaceOp>([](DepthToSpaceOp& op) {
         // Each block of 2 by 2 takes four channels, so 8 channels of 3 by 5 become 2 of 6 by 10.
         op.block_size = 2;
     })},
    {"DepthToSpaceNeighbours", 28, {{1, 8, 3, 5, 1}}, {}, record<DepthToSpaceOp>([](DepthToSpaceOp& op) {
         op.block_size = 2, op.mode = 1;
     })},
    {"SpaceToDepth", 29, {{1, 3, 6, 8, 1}}, {}, record<SpaceToDepthOp>([](SpaceToDepthOp& op) {
         // The way back: 3 channels of 6 by 8 become 12 of 3 by 4, so both plane extents have to
         // be even.
         op.block_size = 2;
     })},
    {"ConstExpand", 58, {kSmall}, {}, record<ConstExpandOp>([](ConstExpandOp& op) {
         op.value = 0.5f, op.count = 2, op.axis = 1;
     })},
    {"TilePlane", 48, {{1, 3, 1, 1, 1}}, {}, record<TileOp>([](TileOp& op) {
         // Spreads the single pixel of each channel over a plane of 4 by 5.
         op.repeats[0] = op.repeats[1] = 1, op.repeats[2] = 4, op.repeats[3] = 5;
     })},
    {"TileChannels", 48, {kSmall}, {}, record<TileOp>([](TileOp& op) {
         op.repeats[0] = op.repeats[2] = op.repeats[3] = 1, op.repeats[1] = 3;
     })},
};

// Square windows with equal borders. The last three parameters decide how many windows there are
// and what happens at the far edges; the defaults suit the cases that don't test this.
auto window(uint32_t method, uint32_t kernel, uint32_t stride, int32_t pad, uint32_t rule = 2,
            uint32_t ceil = 0, uint32_t exact = 0) {
    return record<PoolingOp>([=](PoolingOp& op) {
        op.pool_method = method;
        op.kernel_h = op.kernel_w = kernel;
        op.stride_h = op.stride_w = stride;
        op.pad_top = op.pad_left = op.pad_bottom = op.pad_right = pad;
        op.size_rule = rule;
        op.ceil_mode = ceil;
        op.exact_pads = exact;
    });
}
// channels is 1 or 0 and chooses one of two ways: over the channels, or over rows and columns
// together. The cases use how = 1 for the sum and 0 for the mean.
auto reduced(uint32_t how, uint32_t channels) {
    return record<ReductionOp>([=](ReductionOp& op) {
        op.reduce_op = how, op.reduce_c = channels, op.reduce_h = op.reduce_w = 1 - channels;
    });
}
auto along(uint32_t axis) {
    return record<SoftmaxOp>([=](SoftmaxOp& op) { op.axis = axis; });
}

// 8 rows don't come out even for windows of 3 in steps of 2: three windows cover rows 0 to 6, and
// a fourth would begin at 6 and need row 8, which doesn't exist. AveragePoolingAroundPlane has one
// window, larger than its plane, as 5 + 2 * 1 is 7. OclForms takes InstanceNorm by its index, 16.
const Case kReductions[] = {
    {"MaxPooling", 3, {{1, 3, 8, 8, 1}}, {}, window(0, 3, 2, 0, 2, 1)},
    {"MaxPoolingPadded", 3, {{1, 3, 8, 9, 1}}, {}, window(0, 3, 2, 1)},
    {"AveragePooling", 3, {{1, 3, 8, 9, 1}}, {}, window(1, 3, 1, 1)},
    {"AveragePoolingLess", 3, {{1, 3, 8, 8, 1}}, {}, window(1, 3, 2, 0)},
    // The last windows reach beyond the plane, or leave its end out.
    {"MaxPoolingBeyond", 3, {{1, 3, 8, 8, 1}}, {}, window(0, 3, 2, 0, 2, 1, 1)},
    {"AveragePoolingBeyond", 3, {{1, 3, 8, 8, 1}}, {}, window(1, 3, 2, 0, 2, 1, 1)},
    {"MaxPoolingOneWindow", 3, {{1, 3, 4, 4, 1}}, {}, window(0, 3, 2, 0)},
    {"AveragePoolingOneWindow", 3, {{1, 3, 3, 3, 1}}, {}, window(1, 2, 2, 0)},
    {"AveragePoolingAroundPlane", 3, {{1, 3, 5, 5, 1}}, {}, window(1, 7, 1, 1)},
    {"GlobalPooling", 3, {kSmall}, {}, record<PoolingOp>([](PoolingOp& op) {
         op.global_pooling = 1, op.pool_method = 1;
     })},
    {"PixelPooling", 3, {{1, 3, 8, 8, 1}}, {}, window(1, 1, 2, 0)},
    {"SumOfChannels", 36, {kSmall}, {}, reduced(1, 1)},
    {"MeanOfPlanes", 36, {kSmall}, {}, reduced(0, 0)},
    {"SoftmaxChannels", 6, {kSmall}, {}, along(1)},
    {"SoftmaxRows", 6, {kSmall}, {}, along(2)},
    {"SoftmaxColumns", 6, {kSmall}, {}, along(3)},
    {"InstanceNorm",
     35,
     {{1, 3, 9, 10, 1}},
     {vector(3), vector(3, 9)},
     record<InstanceNormOp>(
         [](InstanceNormOp& op) { op.epsilon = 0.01f, op.affine = 4, op.activation = kRelu; })},
    {"GroupNorm", 47, {{1, 6, 5, 6, 1}}, {}, record<GroupNormOp>([](GroupNormOp& op) {
         // 6 channels in 2 groups are 3 each, so the second group begins inside a group of four.
         op.eps = 0.01f, op.num_groups = 2;
     })},
    {"MaxSelectNorm", 55, {kSmall}, {}, record<MaxSelectNormOp>([](MaxSelectNormOp& op) {
         op.epsilon = 30, op.threshold = 0.01f;
     })},
    {"Priorbox", 20, {{1, 3, 2, 3, 1}, {1, 3, 40, 60, 1}}, {}, record<PriorboxOp>([](PriorboxOp& op) {
         op.min_sizes[0] = 20, op.max_sizes[0] = 40, op.aspect_ratios[0] = 1, op.aspect_ratios[1] = 2;
         // The counts have to agree with the lists above: one minimum size with two ratios gives
         // two boxes, the maximum size adds one, which makes num_priors 3.
         op.min_size_count = op.max_size_count = 1, op.aspect_ratio_count = 2, op.num_priors = 3, op.clip = 1;
         op.variance[0] = op.variance[1] = 0.1f, op.variance[2] = op.variance[3] = 0.2f,
         op.variance_count = 4;
     })},
};

// From 5 by 6 to 9 by 8 neither factor is whole and the two differ, so swapped axes or wrongly
// placed samples change the result.
auto resized(uint32_t corners, uint32_t centres) {
    return record<ResizeBilinearOp>([=](ResizeBilinearOp& op) {
        op.align_corners = corners, op.half_pixel_centers = centres, op.out_h = 9, op.out_w = 8;
    });
}

// Each LSTM takes twelve constants in three sets of four: weights for the inputs, weights for the
// previous output, and biases. With 5 numbers in a step and a hidden size of 6 they are 6 by 5, 6
// by 6 and 6. OclForms takes the first LSTM by its index, 7.
const Case kOthers[] = {
    {"ResizeBilinear", 23, {kSmall}, {}, resized(0, 1)},
    {"ResizeBilinearCorners", 23, {kSmall}, {}, resized(1, 0)},
    {"ResizeNearest", 33, {kSmall}, {}, record<ResizeNearestOp>([](ResizeNearestOp& op) {
         op.out_h = 9, op.out_w = 8;
     })},
    {"ResizeNearestCorners", 33, {kSmall}, {}, record<ResizeNearestOp>([](ResizeNearestOp& op) {
         op.out_h = 9, op.out_w = 8, op.align_corners = 1;
     })},
    {"Upsample", 19, {kSmall}, {}, record<UpsampleOp>([](UpsampleOp& op) { op.scale = 0.5f; })},
    {"Upsample3d", 56, {kDeep}, {}, record<Upsample3dOp>([](Upsample3dOp& op) {
         op.factor_d = op.factor_h = op.factor_w = 2;
     })},
    {"InnerProduct",
     5,
     {kSmall},
     {weights({7, 90, 1, 1, 1}), vector(7)},
     record<InnerProductOp>([](InnerProductOp& op) {
         // All 3 * 5 * 6 = 90 elements of the input form one vector, which is why the weights are
         // 7 by 90.
         op.num_output = 7, op.out_dims[1] = 7, op.bias_term = 1, op.activation = kRelu;
     })},
    {"LSTM",
     82,
     {{1, 1, 4, 5, 1}},
     {weights({6, 5, 1, 1, 1}, 1), weights({6, 5, 1, 1, 1}, 2), weights({6, 5, 1, 1, 1}, 3),
      weights({6, 5, 1, 1, 1}, 4), weights({6, 6, 1, 1, 1}, 5), weights({6, 6, 1, 1, 1}, 6),
      weights({6, 6, 1, 1, 1}, 7), weights({6, 6, 1, 1, 1}, 8), vector(6, 1), vector(6, 2), vector(6, 3),
      vector(6, 4)},
     record<LSTMOp>([](LSTMOp& op) { op.hidden_size = 6; })},
    {"LSTMOfOne",
     82,
     {{1, 1, 4, 5, 1}},
     {weights({1, 5, 1, 1, 1}, 1), weights({1, 5, 1, 1, 1}, 2), weights({1, 5, 1, 1, 1}, 3),
      weights({1, 5, 1, 1, 1}, 4), vector(1, 5), vector(1, 6), vector(1, 7), vector(1, 8), vector(1, 1),
      vector(1, 2), vector(1, 3), vector(1, 4)},
     record<LSTMOp>([](LSTMOp& op) { op.hidden_size = 1; })},
    {"BilateralSlice",
     54,
     {{1, 48, 3, 4, 1}, {1, 1, 6, 8, 1}, {1, 3, 6, 8, 1}},
     {},
     record<BilateralSliceOp>([](BilateralSliceOp& op) {
         // The grid's 48 channels are 4 depths of 12 coefficients. It is half as large as the
         // picture each way, 3 by 4 against 6 by 8, so its values have to be interpolated.
         op.has_offset = 1, op.batch = 1, op.grid_h = 3, op.grid_w = 4, op.grid_depth = 4,
         op.grid_channels = 12;
     })},
};

// Takes the cases from the array with a k before the name and names each test after its label. The
// semicolon is part of the macro, so its uses have none.
#define FAMILY(name)                                                         \
    INSTANTIATE_TEST_SUITE_P(name, OclOperators, testing::ValuesIn(k##name), \
                             [](const auto& c) { return std::string(c.param.label); });
FAMILY(Elementwise)
FAMILY(Convolutions)
FAMILY(Winograd)
FAMILY(Chains)
FAMILY(Layouts)
FAMILY(Reductions)
FAMILY(Others)

TEST(OclPooling, FollowsItsInputsSize) {
    NEED_DEVICE;
    // One window takes whole planes of the smallest size; another needs a border for some only.
    for (const auto& set : {window(1, 7, 1, 0), window(0, 3, 2, 1, 2, 1), window(1, 2, 2, 0)}) {
        const Case c{"", 3, {{1, 3, 12, 12, 1}}, {}, set};
        // Made once for 12 by 12 and then used for every size, so whatever an earlier size left
        // behind in them would show.
        DeviceNet judge(build(c, kHost, kFloat32)), net(build(c, kOpenCl, kFloat32));
        // No size exceeds the one the nets were made for. The last repeats the first, to see that
        // growing again works after shrinking.
        for (const int32_t h : {12, 11, 7, 12}) {
            // The planes are 12 by 10, 11 by 9, 7 by 7 and 12 by 10. At 7 by 7 the window of 7
            // covers the plane whole.
            const int32_t dims[] = {1, 3, h, h > 7 ? h - 2 : h, 1};
            // Must come before run, which asks for the output shape to size its buffers.
            for (const DeviceNet* const n : {&judge, &net}) TovN_SetInputShape(n->handle, 0, dims);
            const auto in = noise(int64_t{3} * dims[2] * dims[3], 1);
            const auto expected = judge.run({in})[0], got = net.run({in})[0];
            ASSERT_EQ(judge.status, 0u);
            ASSERT_EQ(net.status, 0u) << h;
            for (size_t i = 0; i < got.size(); ++i) ASSERT_NEAR(got[i], expected[i], 1e-5f) << h;
        }
    }
}

/// One for each way to read and write tensors.
TEST(OclForms, EqualThePortableOnes) {
    NEED_DEVICE;
    // These are ReLU, the padded convolution with slopes, InstanceNorm and LSTM. Cases inserted
    // before them in their arrays shift the indices.
    const Case* const cases[] = {&kElementwise[0], &kConvolutions[1], &kReductions[16], &kOthers[7]};
    // Floats in buffers are covered by the families above, so here come halves in buffers and then
    // floats in images.
    for (const Case* const c : cases) compare(*c, kFloat16);
    const Images images;
    for (const Case* const c : cases) compare(*c, kFloat32);
}

/// There groups have a size of ours, which odd sizes can't be divided by.
TEST(OclForms, RunOnQualcommDevices) {
    NEED_DEVICE;
    opencl::Vendor& vendor = opencl::OclContext::Global().vendor;
    // Replaces the vendor in the shared context and keeps the real one. Even if an assertion in
    // compare fails, control returns here and the real one is put back for later tests.
    const opencl::Vendor own = std::exchange(vendor, opencl::Vendor::qualcomm);
    compare(kElementwise[0], kFloat32);
    vendor = own;
}

}  // namespace
}  // namespace tov::nn::test
