/*
 * Tests enlarging and shrinking of images by taking the nearest pixel, both to a given size and by
 * a whole factor. sampled() and enlarged() run the two operators on small counted inputs, so that
 * each output value tells which pixel it came from. Direct calls check the kernel for factors of
 * two and a routine that only passes on the layout of planes.
 */
#include "nn/vector/nearest.h"

#include "judge.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::OneOperator;
using testing::ElementsAre;

constexpr uint32_t kResize = 410, kUpsample = 256;

/// Which columns a row of `size` is sampled at; the rows are the same twice.
template <class T>
std::vector<T> sampled(int size, int count, uint32_t corners) {
    std::vector<T> in;
    // Every pixel holds its own index, so the first row returned reads as column numbers, and the
    // second image must start with 2 * size.
    for (int i = 0; i < 4 * size; ++i) in.push_back(static_cast<T>(i));
    OneOperator<ResizeNearestOp> net;
    net.op.align_corners = corners;
    net.input({2, 1, 2, size}, in);
    net.template output<T>({2, 1, 2, count});
    EXPECT_EQ(net.run(kResize), NetStatus::ok);
    const auto out = net.template result<T>();
    EXPECT_EQ(out[static_cast<size_t>(2 * count)], 2 * size) << "the second image";
    return {out.begin(), out.begin() + count};
}

TEST(Nearest, SamplesWhereItShould) {
    // Without aligned corners, column i reads i * 3 / 5 rounded down: 0, 0.6, 1.2, 1.8, 2.4.
    EXPECT_THAT(sampled<float>(3, 5, 0), ElementsAre(0, 0, 1, 1, 2));
    // With aligned corners the step is (3 - 1) / (5 - 1) = 0.5, and halves round up: 0, 0.5, 1,
    // 1.5, 2.
    EXPECT_THAT(sampled<float>(3, 5, 1), ElementsAre(0, 1, 1, 2, 2));
    EXPECT_THAT(sampled<float>(4, 2, 0), ElementsAre(0, 2));
    EXPECT_THAT(sampled<uint8_t>(3, 5, 1), ElementsAre(0, 1, 1, 2, 2));
    // A single output column has no second corner to align, and count - 1 would be a divisor of 0;
    // it reads column 0.
    EXPECT_THAT(sampled<uint8_t>(3, 1, 1), ElementsAre(0));
}

TEST(Nearest, RefusesToResizeFloatsToALine) {
    OneOperator<ResizeNearestOp> net;
    net.input<float>({1, 1, 2, 2}, {1, 2, 3, 4});
    net.output<float>({1, 1, 1, 2});
    EXPECT_EQ(net.run(kResize), NetStatus::invalid);
}

template <class T>
std::vector<T> enlarged(int factor, Dims out, NetStatus status = NetStatus::ok) {
    OneOperator<UpsampleOp> net;
    net.op.stride = static_cast<uint32_t>(factor);
    // Floats are halved on the way, so 2, 4, 6, 8 arrive as 1, 2, 3, 4.
    net.op.scale = 0.5f;
    net.input<T>({1, 2, 1, 2}, {2, 4, 6, 8});
    net.template output<T>(out);
    EXPECT_EQ(net.run(kUpsample), status);
    return net.template result<T>();
}

TEST(Nearest, EnlargesByWholeFactors) {
    EXPECT_THAT(enlarged<float>(2, {1, 2, 2, 4}),
                ElementsAre(1, 1, 2, 2, 1, 1, 2, 2, 3, 3, 4, 4, 3, 3, 4, 4));
    const auto three = enlarged<float>(3, {1, 2, 3, 6});
    // Each channel has 3 * 6 = 18 numbers, so this range is the last row of the first channel and
    // the first row of the second.
    EXPECT_THAT(std::vector<float>(three.begin() + 12, three.begin() + 24),
                ElementsAre(1, 1, 1, 2, 2, 2, 3, 3, 3, 4, 4, 4));
    EXPECT_THAT(enlarged<uint8_t>(1, {1, 2, 1, 2}), ElementsAre(2, 4, 6, 8)) << "bytes aren't multiplied";
    // Twice 2 columns are 4, not 5; below, one of the two channels has no place in the output.
    enlarged<float>(2, {1, 2, 2, 5}, NetStatus::invalid);
    enlarged<uint8_t>(2, {1, 1, 2, 4}, NetStatus::invalid);
}

/// A factor whose reciprocal is rounded up would move every 41st column.
TEST(Nearest, EnlargesByLargeFactorsExactly) {
    OneOperator<UpsampleOp> net;
    net.op.stride = 41;
    net.input<uint8_t>({1, 1, 1, 3}, {1, 2, 3});
    net.output<uint8_t>({1, 1, 41, 123});
    ASSERT_EQ(net.run(kUpsample), NetStatus::ok);
    const auto out = net.result<uint8_t>();
    // Columns 0 to 40 show the first pixel and column 41 is the first to show the second, alike in
    // all 41 rows.
    for (size_t i = 0; i < out.size(); ++i) ASSERT_EQ(out[i], 1 + i % 123 / 41) << i;
}

TEST(Nearest, HasAKernelForFactorsOfTwo) {
    // Each channel has its own multiplier: 1 * 1 and 2 * 10.
    const float in[] = {1, 2}, multipliers[] = {1, 10};
    float out[8];
    TovN_UpSampleParam_Stru p{in, 2, 1, 1, 1, 2, 2, 2, multipliers, out, 2, 2, 2, 4};
    EXPECT_EQ(mf_TovN_UpSample2x2_Neon_FL(&p), NetStatus::ok);
    EXPECT_THAT(out, ElementsAre(1, 1, 1, 1, 20, 20, 20, 20));
    // Three multipliers don't match two channels, which the kernel answers with the bare number
    // 100.
    p.multiplierCount = 3;
    EXPECT_EQ(mf_TovN_UpSample2x2_Neon_FL(&p), static_cast<NetStatus>(100));
}

TEST(Nearest, PassesTheLayoutOfPlanesOn) {
    // The operator finds its blobs by byte offsets from the net. Keeping all parts in one struct
    // with the net first makes these offsets positive and small enough for 32 bits.
    struct {
        TovN_Net_Stru net{};
        TovN_Blob_Stru in{}, out{};
        ResizeNearestOp op{};
    } m;
    const auto offset = [&](const void* p) {
        return static_cast<uint32_t>(static_cast<const uint8_t*>(p) -
                                     reinterpret_cast<const uint8_t*>(&m.net));
    };
    m.op.bottoms = {offset(&m.in), 1};
    m.op.tops = {offset(&m.out), 1};
    // Any value but the input's layout of 0 will do, to show that the output's is overwritten.
    m.out.layout = 9;
    EXPECT_EQ(mf_TovN_ResizeNearestNeighbor_Quant_Layout_Neon(&m.net, 0, offset(&m.op)), NetStatus::ok);
    EXPECT_EQ(m.out.layout, 0u);
    m.in.layout = TOVN_LAYOUT_NHWC;
    EXPECT_EQ(mf_TovN_ResizeNearestNeighbor_Quant_Layout_Neon(&m.net, 0, offset(&m.op)),
              NetStatus::unsupported);
}

}  // namespace
}  // namespace tov::nn
