// What kernels of the engine offer to others: aligned blocks, borders, packed weights, plain convolutions.
#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <vector>

#include "nn/vector/aligned.h"
#include "nn/vector/border.h"
#include "nn/vector/conv_reference.h"
#include "nn/vector/inner_product.h"
#include "nn/vector/pack.h"
#include "support/captured_log.h"
#include "support/fail.h"

namespace tov::nn {
namespace {

// 1, 2, 3 and so on up to n, so a value tells where it came from.
std::vector<float> counted(int n) {
    std::vector<float> v(static_cast<size_t>(n));
    std::iota(v.begin(), v.end(), 1.0f);
    return v;
}

// Size 0 still has to give a block that can be freed, and freeing null does nothing. Negative and
// impossibly large sizes give null. The memset touches all the bytes asked for, which lets a
// memory checker notice a block that is too short.
TEST(AlignedBlocks, HaveTheirSizeAndCanBeFreed) {
    for (const int64_t size : {0, 1, 100}) {
        void* const block = mf_TovN_FastMalloc_Align16Byte(size);
        ASSERT_NE(block, nullptr);
        EXPECT_EQ(reinterpret_cast<uint64_t>(block) % 16, 0u);
        std::memset(block, 1, static_cast<size_t>(size));
        mf_TovN_FastFree_Align16Byte(block);
    }
    mf_TovN_FastFree_Align16Byte(nullptr);
    EXPECT_EQ(mf_TovN_FastMalloc_Align16Byte(-1), nullptr);
    EXPECT_EQ(mf_TovN_FastMalloc_Align16Byte(INT64_MAX), nullptr);
    // Comes last because it makes the next allocation fail.
    tov::test::FailAllocation fail(1);
    EXPECT_EQ(mf_TovN_FastMalloc_Align16Byte(8), nullptr);
}

TEST(Border, SurroundsPlanesWithAValueOrTheirEdge) {
    const auto source = counted(6);
    std::vector<float> target(44, -1);
    // One plane of 2 rows and 3 columns gets 2 more on each side, which makes 6 x 7 = 42 values in
    // a target plane of 44.
    TovN_MakeBorderParam_Stru p{source.data(), 1, 2, 3, 6, 0, 2, 2, 2, 2, 0, 44, target.data()};
    ASSERT_EQ(mf_TovN_MakeBorder3D_Neon_FL(&p), NetStatus::ok);
    std::vector<float> expected(44, 0);
    // The source starts at row 2, column 2 of the result, 2 * 7 + 2 = 16, and its second row one
    // result row later, at 23. The last two places belong to no row and keep their -1.
    expected[16] = 1, expected[17] = 2, expected[18] = 3, expected[23] = 4, expected[24] = 5,
    expected[25] = 6;
    expected[42] = expected[43] = -1;
    EXPECT_EQ(target, expected);

    // Now the nearest edge value fills the border: the first row repeats 1 and 3 outwards, and the
    // last one, from 5 * 7 = 35 on, repeats 4 and 6.
    p.mode = 1;
    ASSERT_EQ(mf_TovN_MakeBorder3D_Neon_FL(&p), NetStatus::ok);
    EXPECT_EQ(std::vector<float>(target.begin(), target.begin() + 7),
              (std::vector<float>{1, 1, 1, 2, 3, 3, 3}));
    EXPECT_EQ(std::vector<float>(target.begin() + 35, target.end()),
              (std::vector<float>{4, 4, 4, 5, 6, 6, 6, -1, -1}));
}

TEST(Border, RefusesBeforeItWrites) {
    const auto source = counted(6);
    std::vector<float> target(44, -1);
    const TovN_MakeBorderParam_Stru good{source.data(), 1, 2, 3, 6, 0, 2, 2, 2, 2, 0, 44, target.data()};
    // Changes a copy, so that one case can't spoil the next.
    const auto statusOf = [&](auto change) {
        auto p = good;
        change(p);
        return static_cast<uint32_t>(mf_TovN_MakeBorder3D_Neon_FL(&p));
    };
    // Both the pointer and the mode are wrong; 100 shows that the pointer is checked first.
    EXPECT_EQ(statusOf([](auto& p) { p.in = nullptr, p.mode = 2; }), 100u);
    EXPECT_EQ(statusOf([](auto& p) { p.out = nullptr; }), 100u);
    EXPECT_EQ(statusOf([](auto& p) { p.mode = 2; }), 2u);
    EXPECT_EQ(statusOf([](auto& p) { p.left = -1; }), 2u);
    // No border at all counts as success, but nothing is copied: the target below is still
    // untouched. A caller has to go on using the source then.
    EXPECT_EQ(statusOf([](auto& p) { p.top = p.left = p.bottom = p.right = 0; }), 0u);
    EXPECT_EQ(target, std::vector<float>(44, -1));
}

// Row r, column k holds 10 r + k + 1.
template <class T>
std::vector<T> packed(void (*pack)(const T*, T*, int32_t, int32_t), int rows, int columns) {
    // Rows are rounded up to a multiple of four, so 10 rows of 2 columns need 12 * 2 = 24 places.
    // The 99 marks what pack leaves alone; zeros in the expected values are therefore written by
    // it.
    std::vector<T> in, out(static_cast<size_t>((rows + 3) / 4 * 4 * columns), T(99));
    for (int i = 0; i < rows * columns; ++i) in.push_back(static_cast<T>(i / columns * 10 + i % columns + 1));
    pack(in.data(), out.data(), rows, columns);
    return out;
}

TEST(Pack, PutsRowsSideBySide) {
    // Eight rows form a block, column by column. The two left over make a block of four whose
    // missing rows are zeros.
    const auto bytes = packed(mf_interleave_kernel_u8_8, 10, 2);
    EXPECT_EQ(bytes, (std::vector<uint8_t>{1,  11, 21, 31, 41, 51, 61, 71, 2,  12, 22, 32,
                                           42, 52, 62, 72, 81, 91, 0,  0,  82, 92, 0,  0}));
    EXPECT_EQ(packed(mf_interleave_kernel_u8, 4, 2), (std::vector<uint8_t>{1, 11, 21, 31, 2, 12, 22, 32}));

    const auto by16 = packed(mf_interleave_kernel_16, 21, 3);
    // Place 16 starts column 1 of the first sixteen rows. They fill 16 * 3 = 48 places, so 48
    // holds the start of row 16, which goes into a block of four. Row 20 is alone in the last
    // block, from 60 on.
    EXPECT_EQ(by16[16], 2);
    EXPECT_EQ(by16[48], 161);
    EXPECT_EQ(std::vector<float>(by16.begin() + 60, by16.end()),
              (std::vector<float>{201, 0, 0, 0, 202, 0, 0, 0, 203, 0, 0, 0}));
    // Twelve rows of one column come first, then row 12 with its 121.
    EXPECT_EQ(packed(mf_interleave_kernel_12, 16, 1)[12], 121);
}

TEST(Pack, TransposesInTiles) {
    const auto out = packed(mf_KernelTrans, 6, 6);
    // The first four rows give a 4x4 tile row by row, then their columns 4 and 5 from top to
    // bottom. The last two rows stay in plain order. The buffer has 48 places, of which the matrix
    // fills 36.
    EXPECT_EQ(std::vector<float>(out.begin(), out.begin() + 36),
              (std::vector<float>{1,  2,  3, 4,  11, 12, 13, 14, 21, 22, 23, 24, 31, 32, 33, 34, 5,  15,
                                  25, 35, 6, 16, 26, 36, 41, 42, 43, 44, 45, 46, 51, 52, 53, 54, 55, 56}));
}

struct PlainConv {
    // With a border of 1 all round, a 3x3 kernel gives a 4x4 result for a 4x4 picture. Bottom and
    // right are fixed at 1 in run, so a test can upset one side alone.
    int dilation = 1, top = 1, left = 1, outSide = 4, borderType = 0;
    std::vector<float> out{};

    /// 3x3 ones on a picture of ones.
    uint32_t run() {
        const std::vector<float> in(16, 1), weights(9, 1);
        const float bias = 1;
        out.assign(static_cast<size_t>(outSide * outSide), -1);
        return mf_TovN_Conv_C_FL(in.data(), 1, 4, 4, 16, out.data(), 1, outSide, outSide, outSide * outSide,
                                 weights.data(), &bias, 1, 3, 3, 1, 1, dilation, dilation, top, left, 1, 1,
                                 borderType, 0);
    }
};

TEST(PlainConv, KnowsBothBorders) {
    PlainConv c;
    ASSERT_EQ(c.run(), 0u);
    // In the corner four ones lie under the kernel and the rest is zero border, 4 + 1 = 5 with the
    // bias. Inside it is 9 + 1 = 10, and with repeated edges the corner gets there too.
    EXPECT_EQ(c.out[0], 5);
    EXPECT_EQ(c.out[5], 10);
    c.borderType = 1;
    ASSERT_EQ(c.run(), 0u);
    EXPECT_EQ(c.out[0], 10);
}

TEST(PlainConv, SaysWhatItRefuses) {
    const CapturedLog captured;
    // A result size that doesn't fit, a negative border, an unknown border type, and a dilated
    // kernel that spans 7 places where picture and border have 6. The first output must still hold
    // its -1 afterwards.
    for (PlainConv c : {PlainConv{.outSide = 5}, PlainConv{.top = -1}, PlainConv{.borderType = 2},
                        PlainConv{.dilation = 3}}) {
        EXPECT_EQ(c.run(), 2u);
        EXPECT_EQ(c.out[0], -1);
    }
    const std::string log = captured.text();
    for (const char* text : {": 2 \n", "Error: Padding(Top, Left, Bottom, Right): -1 1 1 1\n",
                             "Error: the padding type (2).\n", "Error: mf_TovN_MakeBorder3D_C_FL.\n"}) {
        EXPECT_NE(log.find(text), std::string::npos) << text;
    }
}

TEST(PlainConv, OfAWholePlaneIsOneSum) {
    const auto in = counted(8);
    const std::vector<float> weights{1, 0, 0, 1, 1, 1, 1, 1}, bias{1, 2};
    float out[2];
    EXPECT_EQ(
        mf_TovN_FullConv_C_FL(in.data(), 2, 2, 2, 0, out, 0, 0, 0, 0, 2, 2, weights.data(), bias.data()), 0u);
    // Channels have weights of their own and aren't mixed: 1 + 4 + 1 = 6 from the first, 5 + 6 + 7
    // + 8 + 2 = 28 from the second.
    EXPECT_EQ(out[0], 6);
    EXPECT_EQ(out[1], 28);
    const CapturedLog captured;
    // The kernel must be as large as the plane, and one row isn't two.
    EXPECT_EQ(
        mf_TovN_FullConv_C_FL(in.data(), 2, 2, 2, 0, out, 0, 0, 0, 0, 1, 2, weights.data(), bias.data()), 2u);
    EXPECT_NE(captured.text().find("iKnlSize_h: 1,  iInpImgHgt: 2, iKnlSize_w: 2, iInpImgWth: 2 \n"),
              std::string::npos);
}

TEST(InnerProduct, CountsThroughPaddedPlanes) {
    // Two channels of 9 values that lie 12 apart; 5 outputs in planes of 2, 4 apart.
    std::vector<float> in(24, 1000), weights, out(12, -1);
    // The places between the channels keep 1000, so reading one of them would show in any output
    // whose weights aren't 0.
    for (int i = 0; i < 18; ++i) in[static_cast<size_t>(i / 9 * 12 + i % 9)] = 1;
    // Row r of the weights holds r throughout, so output r is 18 r + r + 1: 1, 20, 39, 58, 77, 96.
    for (int i = 0; i < 6 * 18; ++i) weights.push_back(static_cast<float>(i / 18));
    const std::vector<float> bias{1, 2, 3, 4, 5, 6};
    ASSERT_EQ(
        mf_TovN_InnerProduct_Neon_FL(in.data(), 2, 9, 12, weights.data(), bias.data(), out.data(), 3, 2, 4),
        0u);
    // The outputs lie in pairs at the start of planes 4 apart; the gaps keep their -1.
    EXPECT_EQ(out, (std::vector<float>{1, 20, -1, -1, 39, 58, -1, -1, 77, 96, -1, -1}));
    // A failed allocation is reported as a refusal.
    tov::test::FailAllocation fail(1);
    EXPECT_EQ(mf_TovN_InnerProduct_Neon_FL(in.data(), 2, 9, 12, weights.data(), nullptr, out.data(), 3, 2, 4),
              2u);
}

}  // namespace
}  // namespace tov::nn
