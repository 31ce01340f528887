/*
 * Checks pooling by maximum and by mean, for floats and bytes, through an operator in a net and
 * through direct calls of kernels and plain routines. Comparisons go through pooled(), which
 * builds a net from a Case, runs it and hands back the output, so that one input can pass through
 * the vector operator and the portable one. Where the border or the rounding matters, results are
 * held against numbers derived in the test. The tests share constants and tables but no changing
 * state, so their order is free.
 */
#include "nn/vector/pooling.h"

#include <numeric>

#include "judge.h"
#include "nn/vector/border.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using test::PortableOperator;
using testing::Each;
using testing::ElementsAre;

// The vector operator takes both element types under one id; the portable one has an id for each.
constexpr uint32_t kId = 110, kPortableFloats = 16, kPortableBytes = 17;
// These go into pool_method and into the plain routine's type as numbers, so their order counts: 0
// is the maximum, 1 the mean, and 2 is refused in the tests below.
enum : uint32_t { kGreatest, kMean };

// One window and the sizes around it. The output size is stated rather than computed, because the
// net is given the shapes of its tensors. A single stride serves both directions and a single pad
// all four sides.
struct Case {
    int h, w, kernelH, kernelW, stride, pad, outH, outW;
    uint32_t sizeRule;
};
// Some windows reach past the input even without pads: 5 columns with a 2 x 2 window and stride 2
// give 3 outputs, the last of which starts at column 4 and has only that one column to read. The
// last three rows have a window as large as the plane.
const Case kCases[] = {
    {8, 22, 2, 2, 2, 0, 4, 11, 0}, {5, 5, 2, 2, 2, 0, 3, 3, 0},   {7, 19, 3, 3, 1, 1, 7, 19, 0},
    {7, 19, 3, 3, 2, 1, 4, 10, 2}, {7, 19, 3, 3, 2, 1, 4, 10, 1}, {8, 20, 3, 3, 2, 0, 4, 10, 0},
    {9, 21, 5, 5, 1, 2, 9, 21, 0}, {13, 20, 5, 4, 4, 0, 3, 5, 0}, {9, 9, 4, 3, 2, 1, 4, 5, 0},
    {7, 7, 7, 7, 1, 0, 1, 1, 0},   {3, 3, 3, 3, 3, 0, 1, 1, 0},   {9, 10, 9, 10, 9, 0, 1, 1, 0},
};

// Runs one case on 2 images of 5 channels, so the input must hold 10 * h * w elements and the
// result holds 10 * outH * outW. The id has to suit both the kind of net and the element type.
template <class T, template <class> class Net>
std::vector<T> pooled(const Case& c, uint32_t method, const std::vector<T>& in, uint32_t id) {
    Net<PoolingOp> net;
    net.op.size_rule = c.sizeRule;
    net.op.kernel_h = static_cast<uint32_t>(c.kernelH), net.op.kernel_w = static_cast<uint32_t>(c.kernelW);
    net.op.stride_h = net.op.stride_w = static_cast<uint32_t>(c.stride);
    net.op.pad_top = net.op.pad_left = net.op.pad_bottom = net.op.pad_right = c.pad;
    net.op.pool_method = method;
    net.template input<T>({2, 5, c.h, c.w}, in);
    net.template output<T>({2, 5, c.outH, c.outW});
    // ASSERT can't be used in a function that returns a value, so a failed run is reported here
    // and the caller still gets whatever the output holds.
    EXPECT_EQ(net.run(id), NetStatus::ok);
    return net.template result<T>();
}

TEST(VectorPooling, PoolsAsThePortableOneDoes) {
    for (const Case& c : kCases) {
        for (const uint32_t method : {kGreatest, kMean}) {
            SCOPED_TRACE(testing::Message() << c.kernelH << " x " << c.kernelW << " of " << c.h << " x "
                                            << c.w << ", method " << method);
            const int64_t count = int64_t{10} * c.h * c.w;
            // All floats are negative: a border cell taken for 0 would win its maximum and be
            // noticed.
            const auto floats = noise<float>(count, -2, -1);
            const auto bytes = noise<uint8_t>(count, 0, 256);
            // Means of 3 x 3 neighbours take a ninth that ends after five digits.
            const bool coarse = method == kMean && c.kernelH == 3 && c.stride == 1;
            // Nine values of size 2 at most add up to 18 at most, and 0.11111 is about 1.1e-6
            // short of a ninth, so these means may be off by 2e-5. Everything else has to agree
            // within 3e-6.
            test::expectNear(pooled<float, OneOperator>(c, method, floats, kId),
                             pooled<float, PortableOperator>(c, method, floats, kPortableFloats),
                             coarse ? 18 * (1 / 9.0 - 0.11111) : 3e-6);
            // A maximum of bytes is one of the inputs and must match exactly; a mean may be
            // rounded to the neighbouring byte.
            test::expectNear(pooled<uint8_t, OneOperator>(c, method, bytes, kId),
                             pooled<uint8_t, PortableOperator>(c, method, bytes, kPortableBytes),
                             method == kMean ? 1 : 0);
        }
    }
}

/// Windows that lie in the border, and a record whose pad value is for bytes only.
TEST(VectorPooling, SeesTheEdgeBeyondItAndMeansOfFloatsZeros) {
    // Each element is its own index, row * 5 + column, so a maximum names the cell it came from.
    std::vector<float> in(25);
    std::iota(in.begin(), in.end(), 0.0f);
    const std::vector<uint8_t> bytes(in.begin(), in.end());
    OneOperator<PoolingOp> net;
    PoolingOp& op = net.op;
    op.size_rule = 2, op.ceil_mode = 1, op.pad_value = 10;
    op.kernel_h = op.kernel_w = op.stride_h = op.stride_w = 2;
    op.pad_top = op.pad_left = op.pad_bottom = op.pad_right = 1;
    // The copies are taken once the record is filled but before any tensor is added. Later they
    // would bring the float tensors along.
    OneOperator<PoolingOp> ofBytes = net, means = net;
    net.input<float>({1, 1, 5, 5}, in);
    net.output<float>({1, 1, 4, 4});
    ASSERT_EQ(net.run(kId), NetStatus::ok);
    // Windows start at rows and columns -1, 1, 3 and 5. The first holds only cell 0, and a counted
    // pad value would make it 10. Those starting at 5 lie wholly outside and repeat the edge: the
    // top right one gives 4, the bottom right one 24.
    EXPECT_THAT(net.result<float>(), ElementsAre(0, 2, 4, 4, 10, 12, 14, 14, 20, 22, 24, 24, 20, 22, 24, 24));
    ofBytes.input<uint8_t>({1, 1, 5, 5}, bytes);
    ofBytes.output<uint8_t>({1, 1, 4, 4});
    ASSERT_EQ(ofBytes.run(kId), NetStatus::ok);
    EXPECT_THAT(ofBytes.result<uint8_t>(),
                ElementsAre(0, 2, 4, 4, 10, 12, 14, 14, 20, 22, 24, 24, 20, 22, 24, 24));

    // With a 3 x 3 window the starts are -1, 1 and 3, hence three outputs a side.
    means.op.pool_method = kMean, means.op.kernel_h = means.op.kernel_w = 3, means.op.ceil_mode = 0;
    means.input<float>({1, 1, 5, 5}, in);
    means.output<float>({1, 1, 3, 3});
    ASSERT_EQ(means.run(kId), NetStatus::ok);
    const auto first = means.result<float>();
    // The sums are 0 + 1 + 5 + 6 = 12, then 27, then 24, each over the full nine cells. Pads count
    // as cells but add nothing, not the pad value 10.
    test::expectNear(std::vector<float>(first.begin(), first.begin() + 3), {12 / 9.0f, 3, 24 / 9.0f}, 1e-6);
}

TEST(VectorPooling, RoundsTheColumnsThatFoursLeaveOverOtherwise) {
    const auto in = noise<float>(10 * 5 * 15, 1, 2);
    // Sums the 3 x 3 window whose left column is x in the first plane. Each row is summed before
    // it joins the total, since the exact comparisons below depend on the order of the float
    // additions.
    const auto sumAt = [&](int x) {
        float sum = 0;
        for (size_t y = 0; y < 3; ++y) {
            const float* const row = &in[15 * y + static_cast<size_t>(x)];
            sum += row[0] + row[1] + row[2];
        }
        return sum;
    };
    const auto neighbours = pooled<float, OneOperator>({5, 15, 3, 3, 1, 0, 3, 13, 0}, kMean, in, kId);
    const auto apart = pooled<float, OneOperator>({5, 15, 3, 3, 2, 0, 2, 7, 0}, kMean, in, kId);
    // Thirteen output columns are three groups of four and one left over. Column 11 ends the last
    // group and is multiplied as a float; column 12 is multiplied in double by a factor one digit
    // shorter.
    EXPECT_EQ(neighbours[11], sumAt(11) * 0.111111f);
    EXPECT_EQ(neighbours[12], static_cast<float>(double{sumAt(12)} * 0.11111));
    // With stride 2, output column 3 starts at input column 6. It ends the only full group of
    // four; columns 4 to 6 are left over and are divided by 9 instead of multiplied, which can
    // differ in the last bit.
    EXPECT_EQ(apart[3], sumAt(6) * (1 / 9.0f));
    for (const size_t x : {4, 5, 6}) EXPECT_EQ(apart[x], sumAt(2 * static_cast<int>(x)) / 9);
}

/// Inside and at the edge, where cells beyond it are zeros.
TEST(VectorPooling, AddsTheSumsOfRows) {
    // Twelve columns are three full groups of four, so the one factor 0.111111 holds for the whole
    // row.
    constexpr int kHeight = 5, kWidth = 12;
    const auto in = noise<float>(10 * kHeight * kWidth, 1, 2);
    const auto out =
        pooled<float, OneOperator>({kHeight, kWidth, 3, 3, 1, 1, kHeight, kWidth, 0}, kMean, in, kId);
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            float sum = 0;
            // Cutting the window at the edge equals adding zeros there. The corner sums four cells
            // and is still multiplied by a ninth, not by a quarter.
            for (int v = std::max(y - 1, 0); v < std::min(y + 2, kHeight); ++v) {
                const auto row = in.begin() + v * kWidth;
                sum += std::accumulate(row + std::max(x - 1, 0), row + std::min(x + 2, kWidth), 0.0f);
            }
            EXPECT_EQ(out[static_cast<size_t>(y * kWidth + x)], sum * 0.111111f) << x << ", " << y;
        }
    }
}

// A window with its kernels for floats and for bytes. The records passed to the kernels don't
// state the window, so height, width and stride must be those the functions are made for; the test
// uses them for the output size and for the operator's run.
struct NamedKernel {
    uint32_t method;
    int height, width, stride;
    NetStatus (*floats)(const TovN_PoolingParam_Stru*);
    NetStatus (*bytes)(const TovN_PoolingParamQua_Stru*);
};
const NamedKernel kNamed[] = {
    {kGreatest, 2, 2, 2, mf_TovN_MaxPooling2x2S2_Neon_FL, mf_TovN_MaxPooling2x2S2_Neon_Qua},
    {kGreatest, 3, 3, 1, mf_TovN_MaxPooling3x3S1_Neon_FL, mf_TovN_MaxPooling3x3S1_Neon_Qua},
    {kGreatest, 3, 3, 2, mf_TovN_MaxPooling3x3S2_Neon_FL, mf_TovN_MaxPooling3x3S2_Neon_Qua},
    {kGreatest, 5, 5, 1, mf_TovN_MaxPooling5x5S1_Neon_FL, mf_TovN_MaxPooling5x5S1_Neon_Qua},
    {kMean, 2, 2, 2, mf_TovN_AvePooling2x2S2_Neon_FL, mf_TovN_AvePooling2x2S2_Neon_Qua},
    {kMean, 3, 3, 1, mf_TovN_AvePooling3x3S1_Neon_FL, mf_TovN_AvePooling3x3S1_Neon_Qua},
    {kMean, 3, 3, 2, mf_TovN_AvePooling3x3S2_Neon_FL, mf_TovN_AvePooling3x3S2_Neon_Qua},
    {kMean, 5, 4, 4, mf_TovN_AvePooling5x4S4_Neon_FL, mf_TovN_AvePooling5x4S4_Neon_Qua},
};

/// Kernels find in a copy with its pads written out what the operator computes without one.
TEST(VectorPooling, KernelsReadCopiesWithTheirPads) {
    constexpr int kH = 9, kW = 13, kPad = 1, kWideH = kH + 2 * kPad, kWideW = kW + 2 * kPad;
    for (const NamedKernel& k : kNamed) {
        SCOPED_TRACE(testing::Message() << k.height << " x " << k.width << ", method " << k.method);
        // Division rounds down, so no window reaches beyond the copy: 2 x 2 with stride 2 over 11
        // rows gives (11 - 2) / 2 + 1 = 5, the last starting at row 8.
        const int outH = (kWideH - k.height) / k.stride + 1, outW = (kWideW - k.width) / k.stride + 1;
        const Case c{kH, kW, k.height, k.width, k.stride, kPad, outH, outW, 1};
        // Ten planes, because pooled() takes two images. The kernels get the first five only.
        const auto in = noise<float>(10 * kH * kW, -2, -1);
        const auto bytes = noise<uint8_t>(10 * kH * kW, 0, 256);

        std::vector<float> wide(5 * kWideH * kWideW), out(static_cast<size_t>(5 * outH * outW));
        // The flag is set for maxima only. A zero in the pads would beat each of these negative
        // floats, while a mean has to count its pads as zeros.
        const TovN_MakeBorderParam_Stru border{in.data(),  5,    kH,   kW,   kH * kW, k.method == kGreatest,
                                               kPad,       kPad, kPad, kPad, 0,       kWideH * kWideW,
                                               wide.data()};
        ASSERT_EQ(mf_TovN_MakeBorder3D_Neon_FL(&border), NetStatus::ok);
        // Filled by position, so the order of the values matters. The input goes in with both its
        // sizes, 9 x 13 without pads and 11 x 15 with them, and the pointer is to the start of the
        // padded copy.
        const TovN_PoolingParam_Stru p{wide.data(), kH,   kW,   5,    kWideH,      kWideW, kWideH * kWideW,
                                       out.data(),  5,    outH, outW, outH * outW, 0,      kPad,
                                       kPad,        kPad, kPad, 0,    0,           0,      0};
        ASSERT_EQ(k.floats(&p), NetStatus::ok);
        auto expected = pooled<float, OneOperator>(c, k.method, in, kId);
        // Drops the second image, which the kernel never saw.
        expected.resize(out.size());
        test::expectNear(out, expected, 1e-6);

        std::vector<uint8_t> wideBytes(wide.size()), outBytes(out.size());
        const TovN_MakeBorderQuantParam_Stru byteBorder{
            bytes.data(), 5,      kH,   kW,   kW, wideBytes.data(),     5, kWideH,
            kWideW,       kWideW, kPad, kPad, 0,  k.method == kGreatest};
        ASSERT_EQ(mf_TovN_MakeBorder3D_neon_qua(&byteBorder), NetStatus::ok);
        const TovN_PoolingParamQua_Stru q{kH,
                                          kW,
                                          5,
                                          kWideH,
                                          kWideW,
                                          kWideW,
                                          kWideH * kWideW,
                                          5,
                                          outH,
                                          outW,
                                          outW,
                                          outH * outW,
                                          wideBytes.data(),
                                          outBytes.data(),
                                          kPad,
                                          kPad,
                                          kPad,
                                          kPad,
                                          0,
                                          0,
                                          0,
                                          0};
        ASSERT_EQ(k.bytes(&q), NetStatus::ok);
        auto expectedBytes = pooled<uint8_t, OneOperator>(c, k.method, bytes, kId);
        expectedBytes.resize(outBytes.size());
        // Exact for means too: operator and kernel have to round alike, unlike the portable
        // operator above, which may be off by one.
        EXPECT_EQ(outBytes, expectedBytes);
    }
}

TEST(VectorPooling, PlainRoutinesTakeAnyWindow) {
    const float in[] = {1, 2, 3, 4, 5, 6, 7, 8, 9};
    float out[4];
    // The stride is 1 + pad, so the 2 x 2 window gives 2 x 2 outputs either way: starts are 0 and
    // 1 without pads, -1 and 1 with them.
    const auto pool = [&](uint32_t type, int pad) {
        return mf_TovN_Pooling_C_FL(in, 3, 3, 9, out, 1, 2, 2, 4, 1 + pad, 1 + pad, 2, 2, type, pad, pad, 0,
                                    0, 0, 0);
    };
    ASSERT_EQ(pool(kGreatest, 0), NetStatus::ok);
    EXPECT_THAT(out, ElementsAre(5, 6, 8, 9));
    ASSERT_EQ(pool(kMean, 1), NetStatus::ok);  // pads don't count
    // Each sum is divided by the cells inside the input: 1 / 1, (2 + 3) / 2, (4 + 7) / 2 and (5 +
    // 6 + 8 + 9) / 4.
    EXPECT_THAT(out, ElementsAre(1, 2.5, 5.5, 7));
    EXPECT_EQ(pool(2, 0), NetStatus::invalid);

    // An operator in a net, with its tensors behind it.
    alignas(8) uint8_t memory[sizeof(TovN_Net_Stru) + sizeof(PoolingOp) + 2 * sizeof(TovN_Blob_Stru)] = {};
    auto* const net = reinterpret_cast<TovN_Net_Stru*>(memory);
    // Operator and tensors are found by their distance in bytes from the start of the net, which
    // is why a single block holds them all.
    constexpr uint32_t kOp = sizeof(TovN_Net_Stru), kIn = kOp + sizeof(PoolingOp),
                       kOut = kIn + sizeof(TovN_Blob_Stru);
    std::vector<uint8_t> bytes{10, 20, 30, 0, 0, 0, 0, 0, 50, 60, 70, 0, 0, 0, 0, 0}, pooledBytes(8);
    // Writes a blob into the block at the given offset. It keeps the bare address of the data, so
    // the vector must outlive the calls and must not grow.
    const auto describe = [](uint32_t offset, TovN_Net_Stru* n, int h, int w, std::vector<uint8_t>& data) {
        TovN_Blob_Stru blob{};
        blob.data_type = kU8;
        const int32_t dims[] = {1, 1, h, w, 1};
        std::copy_n(dims, 5, blob.dims);
        std::fill_n(blob.device_dims, 5, 1u);
        // Rows are 8 bytes apart whatever their width, so the second input row, 50, 60, 70, begins
        // at index 8.
        blob.device_dims[3] = 8;
        blob.data = reinterpret_cast<uint64_t>(data.data());
        *at<TovN_Blob_Stru>(n, offset) = blob;
        return at<TovN_Blob_Stru>(n, offset);
    };
    const auto *const blobIn = describe(kIn, net, 2, 3, bytes), *const blobOut =
                                                                    describe(kOut, net, 1, 2, pooledBytes);
    PoolingOp op{};
    op.size_rule = 1;
    op.kernel_h = op.kernel_w = 2;
    op.bottoms = {kIn, 1}, op.tops = {kOut, 1};
    *at<PoolingOp>(net, kOp) = op;
    ASSERT_EQ(mf_TovN_MaxPoolingCommon_C_Qua(blobIn, blobOut, at<PoolingOp>(net, kOp)), NetStatus::ok);
    // Two columns of the 8-byte row are output; the rest is gap and isn't compared.
    EXPECT_EQ(std::vector(pooledBytes.begin(), pooledBytes.begin() + 2), (std::vector<uint8_t>{60, 70}));
    ASSERT_EQ(mf_TovN_AvePoolingCommon_C_Qua(net, blobIn, blobOut, kOp), NetStatus::ok);
    // The windows are one column apart: (10 + 20 + 50 + 60) / 4 = 35 and (20 + 30 + 60 + 70) / 4 =
    // 45. The routine called decides between mean and maximum; the record stays the same.
    EXPECT_EQ(std::vector(pooledBytes.begin(), pooledBytes.begin() + 2), (std::vector<uint8_t>{35, 45}));
}

TEST(VectorPooling, GivesZeroWhereNothingCounts) {
    // The second window begins behind the input.
    const Case c{2, 2, 1, 1, 3, 0, 2, 2, 1};
    // The first window does hold a cell, so a 7 must turn up. This keeps the zeros below from
    // passing on an output that is zero throughout.
    EXPECT_THAT((pooled<float, OneOperator>(c, kMean, std::vector<float>(40, 7), kId)), testing::Contains(7));
    // Stride 3 puts the second window at column 3 of a plane 2 wide. It has no cells to divide by,
    // and the answer must be 0 rather than 0 / 0.
    EXPECT_EQ((pooled<float, OneOperator>(c, kMean, std::vector<float>(40, 7), kId)[1]), 0);
    EXPECT_EQ((pooled<uint8_t, OneOperator>(c, kMean, std::vector<uint8_t>(40, 7), kId)[1]), 0);
}

TEST(VectorPooling, CountsThePadValueOfBytes) {
    // A corner window of 3 x 3 with stride 3: four inputs of 10 and five pads of 100.
    OneOperator<PoolingOp> net;
    net.op.kernel_h = net.op.kernel_w = net.op.stride_h = net.op.stride_w = 3;
    net.op.pad_top = net.op.pad_left = net.op.pad_bottom = net.op.pad_right = 1;
    net.op.pool_method = kMean;
    net.op.pad_value = 100;
    net.input<uint8_t>({1, 1, 4, 4}, std::vector<uint8_t>(16, 10));
    net.output<uint8_t>({1, 1, 2, 2});
    ASSERT_EQ(net.run(kId), NetStatus::ok);
    // (4 * 10 + 5 * 100) / 9 = 60. Windows start at -1 and 2, so all four are corners and give the
    // same mean.
    EXPECT_THAT(net.result<uint8_t>(), Each(60));
}

TEST(VectorPooling, RefusesWhatItCannotPool) {
    // Only the top and left pads are given; the other two keep what the record starts with.
    // Windows, strides and planes are square, so one number each is enough.
    struct Refused {
        const char* name;
        uint32_t method, sizeRule;
        int kernel, stride, top, left, in, out;
    };
    for (const Refused& r : {
             Refused{"unknown method", 2, 0, 2, 2, 0, 0, 4, 2},
             Refused{"pads around the whole plane", kMean, 0, 4, 4, 1, 1, 4, 1},
             Refused{"pads of both signs", kGreatest, 2, 3, 3, 1, 0, 6, 2},
         }) {
        SCOPED_TRACE(r.name);
        OneOperator<PoolingOp> net;
        net.op.size_rule = r.sizeRule;
        net.op.pool_method = r.method;
        net.op.kernel_h = net.op.kernel_w = static_cast<uint32_t>(r.kernel);
        net.op.stride_h = net.op.stride_w = static_cast<uint32_t>(r.stride);
        net.op.pad_top = r.top, net.op.pad_left = r.left;
        net.input<float>({1, 1, r.in, r.in}, noise<float>(r.in * r.in, 0, 1));
        net.output<float>({1, 1, r.out, r.out});
        EXPECT_EQ(net.run(kId), NetStatus::invalid);
    }
}

}  // namespace
}  // namespace tov::nn
