// Callers' buffers, and operators that the portable ones don't judge in the same form.
#include <numeric>

#include "device.h"
#include "nn/graph/activation.h"

namespace tov::nn::test {
namespace {

// Gives first, first + 1 and so on, so counted(4) is 1, 2, 3, 4. Floats hold such small whole
// numbers exactly, hence the comparisons without a tolerance.
std::vector<float> counted(size_t count, float first = 1) {
    std::vector<float> v(count);
    std::iota(v.begin(), v.end(), first);
    return v;
}

// Its inputs here are never negative, and a ReLU gives those back unchanged. What comes out shows
// only what the two ends of the net did to the data.
constexpr uint32_t kReluType = 4;

Model passing(uint32_t type, const Shape& dims) {
    GraphWriter w(kOpenCl, 1);
    const uint32_t op = w.op(kReluType, {w.input(dims, type)}, {}, 1, type);
    w.output(w.top(op));
    return w.finish();
}

/// Describes both ends alike.
void describe(DeviceNet& net, uint32_t type, uint32_t layout, const int32_t (&align)[4]) {
    TovN_SetInputDataType(net.handle, 0, type);
    TovN_SetInputLayout(net.handle, 0, layout);
    TovN_SetInputParam4(net.handle, 0, align);
    TovN_SetOutputDataType(net.handle, 0, type);
    TovN_SetOutputLayout(net.handle, 0, layout);
    TovN_SetOutputParam4(net.handle, 0, align);
}

TEST(OclBoundary, TakesBytesAndInterleavedPixels) {
    NEED_DEVICE;
    // The first number rounds up the innermost extent of the layout. With 3 channels, 2 rows and 5
    // columns, dense pixels take 2 * 5 * 3 = 30 bytes, pixels rounded to 4 take 2 * 5 * 4 = 40,
    // and rows rounded from 5 to 8 take 3 * 2 * 8 = 48.
    constexpr int32_t kDense[] = {1, 1, 1, 1}, kRowsOf4[] = {4, 1, 1, 1};
    for (const uint32_t type : {kFloat32, kFloat16}) {
        DeviceNet net(passing(type, {1, 3, 2, 5, 1}));
        ASSERT_EQ(net.created, 0u);
        // Pixels of three bytes, then four with a gap, then planes with gaps behind their rows.
        for (const auto& [layout, align, bytes] : {std::tuple(uint32_t{TOVN_LAYOUT_NHWC}, &kDense, 30),
                                                   std::tuple(uint32_t{TOVN_LAYOUT_NHWC}, &kRowsOf4, 40),
                                                   std::tuple(uint32_t{TOVN_LAYOUT_NCHW}, &kRowsOf4, 48)}) {
            describe(net, kU8, layout, *align);
            std::vector<uint8_t> in(static_cast<size_t>(bytes)), out(in.size(), 0);
            // Even 48 bytes end at 248, so none wraps to 0 and looks like a gap. All are above 127
            // and would turn negative if read as signed.
            std::iota(in.begin(), in.end(), uint8_t{201});
            TovN_SetInputData(net.handle, 0, in.data());
            TovN_SetOutputData(net.handle, 0, out.data());
            ASSERT_EQ(TovN_Forward(net.handle, nullptr), 0u);
            // Of each unit bytes the first used ones carry data. With 4 bytes to a pixel, byte 7
            // has 7 % 4 = 3 and lies in the gap, where the output must still be 0.
            const size_t unit = layout == TOVN_LAYOUT_NHWC ? (bytes == 30 ? 3 : 4) : 8,
                         used = layout == TOVN_LAYOUT_NHWC ? 3 : 5;
            for (size_t i = 0; i < in.size(); ++i)
                ASSERT_EQ(out[i], i % unit < used ? in[i] : 0) << bytes << " " << i;
        }
    }
}

TEST(OclBoundary, RefusesWhatTheDeviceCantHold) {
    NEED_DEVICE;
    DeviceNet net(passing(kFloat32, {1, 3, 4, 5, 1}));
    const std::vector<float> in = counted(60);
    EXPECT_EQ(net.run({in})[0], in);
    // The net was made for 3 * 4 * 5 = 60 elements. The second shape needs 108; the third needs
    // only 40 but has two images, and is refused as well.
    const int32_t smaller[] = {1, 2, 3, 4, 1}, larger[] = {1, 3, 4, 9, 1}, more[] = {2, 1, 4, 5, 1};
    TovN_SetInputShape(net.handle, 0, smaller);
    EXPECT_EQ(net.run({in})[0], counted(24));
    TovN_SetInputShape(net.handle, 0, larger);
    (void)net.run({counted(108)});
    EXPECT_NE(net.status, 0u);
    TovN_SetInputShape(net.handle, 0, more);
    (void)net.run({in});
    EXPECT_EQ(net.status, 2u);
}

/// Output of one operator that only this device runs in this form.
template <class Op, class F>
std::vector<float> runOne(uint32_t type, const std::vector<Shape>& inputs,
                          const std::vector<Constant>& constants,
                          const std::vector<std::vector<float>>& values, F set) {
    GraphWriter w(kOpenCl, 1);
    std::vector<uint32_t> in;
    for (const Shape& s : inputs) in.push_back(w.input(s));
    const uint32_t op = w.op(type, in, constants);
    set(w.record<Op>(op));
    w.output(w.top(op));
    DeviceNet net(w.finish());
    EXPECT_EQ(net.created, 0u);
    // Has to come after creation, when the pool has its objects, and before the run, which writes
    // the inputs. An element that the operator leaves out is then NaN and equals nothing.
    net.spoilMemory();
    auto out = net.run(values);
    EXPECT_EQ(net.status, 0u);
    return out[0];
}

TEST(OclOperators, TransposePlanes) {
    NEED_DEVICE;
    const auto out = runOne<TransposeOp>(27, {{1, 2, 2, 3, 1}}, {}, {counted(12)}, [](TransposeOp& op) {
        // perm becomes 0, 1, 2, 4, 3, which swaps the last two axes. The rows 1 2 3 and 4 5 6 of
        // the first plane turn into 1 4, 2 5 and 3 6.
        for (int i = 0; i < 5; ++i) op.perm[i] = i < 3 ? i : 7 - i;
        // Nothing depends on these here.
        op.extents[0] = 1, op.extents[1] = 2, op.extents[2] = 1, op.extents[3] = 2, op.extents[4] = 3;
    });
    EXPECT_EQ(out, (std::vector<float>{1, 4, 2, 5, 3, 6, 7, 10, 8, 11, 9, 12}));
}

TEST(OclOperators, MultiplyMatricesAlongAnAxis) {
    NEED_DEVICE;
    // Three rows of two factors: from a and b they make a, b and a + b, and the bias adds 100 to
    // the last.
    const Constant matrix = Constant::floats({3, 2, 1, 1, 1}, {1, 0, 0, 1, 1, 1});
    const Constant bias = Constant::floats({3, 1, 1, 1, 1}, {0, 0, 100});
    const auto shape = [](int32_t c, int32_t h, int32_t w) {
        return [=](InnerProductOp& op) {
            op.out_dims[1] = c, op.out_dims[2] = h, op.out_dims[3] = w;
            op.num_output = 3, op.bias_term = 1;
        };
    };
    // Here a and b are the two channels of a pixel. The first pixel has 1 and 5, which gives 1, 5
    // and 1 + 5 + 100 = 106.
    EXPECT_EQ(runOne<InnerProductOp>(5, {{1, 2, 2, 2, 1}}, {matrix, bias}, {counted(8)}, shape(3, 2, 2)),
              (std::vector<float>{1, 2, 3, 4, 5, 6, 7, 8, 106, 108, 110, 112}));
    // Here a and b are neighbours in a row, so out_dims has its 3 at the columns. The row 3, 4
    // gives 3, 4 and 107.
    EXPECT_EQ(runOne<InnerProductOp>(5, {{1, 1, 2, 2, 1}}, {matrix, bias}, {counted(4)}, shape(1, 2, 3)),
              (std::vector<float>{1, 2, 103, 3, 4, 107}));
}

TEST(OclOperators, ConvolveWithComputedWeights) {
    NEED_DEVICE;
    // Two outputs of two inputs: the first copies the pixels in the middle, the second adds all.
    std::vector<float> weights(36, 1);
    // Each output has two planes of 9 weights, one for each input. The first 18 belong to the
    // first output, and element 4 is the middle of its first plane.
    std::fill_n(weights.begin(), 18, 0.0f);
    weights[4] = 1;
    const auto out =
        runOne<ConvOp>(2, {{1, 2, 3, 3, 1}, {1, 4, 3, 3, 1}}, {}, {counted(18), weights}, [](ConvOp& op) {
            op.num_output = 2;
            op.kernel_h = op.kernel_w = 3;
            op.pad_top = op.pad_left = op.pad_bottom = op.pad_right = 1;
        });
    EXPECT_EQ(std::vector<float>(out.begin(), out.begin() + 9), counted(9));
    // Element 13 is 9 + 4, the middle of the second plane. Its window covers both input planes
    // whole, and 1 + 2 + ... + 18 = 171.
    EXPECT_EQ(out[13], 171) << "the sum of all elements, at the middle";
}

TEST(OclOperators, DealPixelsOutToImagesAndBack) {
    NEED_DEVICE;
    GraphWriter w(kOpenCl, 1);
    const uint32_t split = w.op(87, {w.input({1, 2, 4, 8, 1})}), joined = w.op(86, {w.top(split)});
    w.record<SpaceToBatchOp>(split).block_size = w.record<BatchToSpaceOp>(joined).block_size = 2;
    // Between them, what belongs to an image has to be together.
    const uint32_t first = w.op(17, {w.top(split)}, {}, 2);
    auto& cut = w.record<SliceOp>(first);
    // The split makes four images; the cut at 1 leaves the first of them alone in output 0.
    cut.axis = 0, cut.num_slices = 2, cut.slice_points[0] = 1;
    w.output(w.top(joined));
    w.output(w.top(first));
    DeviceNet net(w.finish());
    ASSERT_EQ(net.created, 0u);
    const auto out = net.run({counted(64)});
    ASSERT_EQ(net.status, 0u);
    EXPECT_EQ(out[0], counted(64));
    // The first image has every second pixel of every second row. Rows 0 and 2 of the first
    // channel begin with 1 and 17, which gives 1, 3, 5, 7 and 17, 19, 21, 23.
    EXPECT_EQ(std::vector<float>(out[1].begin(), out[1].begin() + 8),
              (std::vector<float>{1, 3, 5, 7, 17, 19, 21, 23}));
}

/// Chroma has a channel of its own, or lies below luma.
void expectColoursOfThePortable(int32_t width, int32_t height, bool below) {
    const auto build = [&](uint32_t device) {
        GraphWriter w(device, 1);
        const bool host = device == kHost;
        const Shape size{1, 2, height, width, 1}, folded{1, 1, height * 3 / 2, width, 1};
        // The host gets the form with two channels in both cases, so it judges the folded one too.
        const uint32_t in = host ? w.input(size, kU8) : w.input(below ? folded : size);
        // The tensor has one order of the chroma pairs and the caller hands over the other, so the
        // bytes of each pair must change places on the way in.
        w.tensor(in).layout = TOVN_LAYOUT_NV21;
        auto& end = w.record<InputOp>(at<uint32_t>(w.net(), w.net()->inputs.offset)[0]);
        end.user_data_type = kU8;
        end.user_layout = TOVN_LAYOUT_NV12;  // the other order of the pairs
        w.output(w.top(w.op(38, {in})));
        return w.finish();
    };
    std::vector<uint8_t> picture(static_cast<size_t>(2 * width * height));
    for (size_t i = 0; i < picture.size(); ++i) picture[i] = static_cast<uint8_t>(i * 37 + 11);
    const auto run = [&](const Model& model) {
        DeviceNet net(model);
        EXPECT_EQ(net.created, 0u);
        TovN_SetInputData(net.handle, 0, picture.data());
        // An empty list keeps the data set above, since run replaces only the inputs it is given.
        return net.run({})[0];
    };
    const std::vector<float> expected = run(build(kHost)), colours = run(build(kOpenCl));
    ASSERT_EQ(colours.size(), expected.size());
    for (size_t i = 0; i < colours.size(); ++i) ASSERT_NEAR(colours[i], expected[i], 1e-3) << i;
}

TEST(OclPictures, BecomeColours) {
    NEED_DEVICE;
    for (const bool below : {false, true}) expectColoursOfThePortable(6, 4, below);
    expectColoursOfThePortable(7, 5, false);
    expectColoursOfThePortable(7, 4, true);
}

TEST(OclPictures, ComeFromColours) {
    NEED_DEVICE;
    constexpr int kW = 6, kH = 4;
    GraphWriter w(kOpenCl, 1);
    const uint32_t back = w.op(42, {w.input({1, 3, kH, kW, 1})});
    auto& end = w.record<OutputOp>(w.output(w.top(back)));
    end.user_data_type = kU8;
    end.user_layout = TOVN_LAYOUT_NV21;
    DeviceNet net(w.finish());
    ASSERT_EQ(net.created, 0u);
    const std::vector<float> grey(3 * kW * kH, 100);
    // 24 bytes of luma, 12 of chroma, and one more that must keep its 7 to show that nothing is
    // written past the end.
    std::vector<uint8_t> out(kW * kH * 3 / 2 + 1, 7);
    TovN_SetInputData(net.handle, 0, grey.data());
    TovN_SetOutputData(net.handle, 0, out.data());
    ASSERT_EQ(TovN_Forward(net.handle, nullptr), 0u);
    for (size_t i = 0; i + 1 < out.size(); ++i) ASSERT_NEAR(out[i], i < kW * kH ? 100 : 128, 1) << i;
    EXPECT_EQ(out.back(), 7);
}

}  // namespace
}  // namespace tov::nn::test
