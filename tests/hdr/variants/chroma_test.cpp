/*
 * Checks the functions that change colour in rows of 8-bit pixels, and those that mend marked
 * stretches of 16-bit rows. Colours are moved by their distance from 128, with a strength that
 * depends on a table looked up by luma; flat tables make that strength known. The row functions
 * work in place, so rows are built anew where a case needs a fresh start. Stretches are given by
 * lists of column bounds with a count for each row, and the blending moves these bounds, too.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <vector>

#include "tovalin/toolkit/hdr_merge.h"

namespace {

/// A table that gives `value` for every level.
std::vector<int32_t> flat(int32_t value) { return std::vector<int32_t>(256, value); }

TEST(RowColours, GrowByTheLightOfTheirPixels) {
    // (98304 - 128 * 512) >> 7 is neutral; without light everything gains 512 more.
    const auto neutral = flat(512 * 16), dark = flat(0);
    const uint8_t luma[4] = {9, 9, 9, 9};
    const auto both = [&](const std::vector<int32_t>& table) {
        // NV21 holds V first and NV12 U first, so the same bytes mean different colours and come
        // out differently.
        uint8_t nv21[] = {138, 118, 138, 118}, nv12[] = {138, 118, 138, 118}, u[] = {138, 138},
                v[] = {118, 118};
        KME_UpgradeNormalUVDataNV21(0, 4, luma, nv21, 7, table.data());
        KME_UpgradeNormalUVDataNV12(0, 4, luma, nv12, 7, table.data());
        KME_UpgradeNormalUVDataI420(0, 4, luma, u, v, 7, table.data());
        uint8_t u2[] = {138, 138}, v2[] = {118, 118};
        KME_UpgradeNormalUVDataI422H(0, 4, luma, u2, v2, 7, table.data());
        EXPECT_EQ(u[1], u2[1]);
        EXPECT_EQ(v[1], v2[1]);
        // Takes the second pair of each row, which a loop that stops after the first would leave
        // unchanged.
        return std::vector<int>{nv21[2], nv21[3], nv12[2], nv12[3], u[1], v[1]};
    };
    EXPECT_EQ(both(neutral), (std::vector<int>{138, 118, 138, 118, 138, 118}));
    // Factors of 256: V 438, U 400; twice the growth in planes: U 545, V 621.
    EXPECT_EQ(both(dark), (std::vector<int>{145, 112, 143, 110, 149, 103}));
}

TEST(RowColours, ChangeInEveryGroupOfPackedRows) {
    const auto row = [](int luma, int u, int v) {
        std::vector<uint8_t> r(16);
        for (size_t i = 0; i < 16; i += 4) {
            r[i] = r[i + 2] = static_cast<uint8_t>(luma);
            r[i + 1] = static_cast<uint8_t>(u);
            r[i + 3] = static_cast<uint8_t>(v);
        }
        return r;
    };
    const auto neutral = flat(512 * 16), dark = flat(0);
    std::vector<uint8_t> r = row(0, 192, 120);
    KME_EnhanceUVDataYUYV422(0, 8, r.data());
    // The distance from 128 doubles: U goes from 64 above to 128 above, which is clamped to 255,
    // and V from 8 below to 16 below.
    EXPECT_EQ(r, row(0, 255, 112));
    r = row(129, 192, 120);
    KME_EnhanceUVDataYUYV422(0, 8, r.data());
    EXPECT_EQ(r, row(129, 192, 120));
    r = row(50, 250, 5);
    KME_AdjustUVDataYUYV422(0, 8, r.data(), 10, -10);
    EXPECT_EQ(r, row(50, 255, 0));
    r = row(9, 138, 118);
    KME_UpgradeNormalUVData(0, 8, r.data(), 7, neutral.data());
    EXPECT_EQ(r, row(9, 138, 118));
    KME_UpgradeNormalUVData(0, 8, r.data(), 7, dark.data());
    EXPECT_EQ(r, row(9, 149, 103));
    r = row(9, 138, 118);
    KME_ReduceUVDataYUYV422(0, 8, r.data(), 7, dark.data());
    EXPECT_EQ(r, row(9, 138, 118));
    // U becomes 128 + 10 * 184 / 256 = 135.2 and V 128 - 10 * 165 / 256 = 121.6, both rounded
    // down.
    KME_ReduceUVDataYUYV422(0, 8, r.data(), 8, dark.data());  // 128 less: factors 184 and 165
    EXPECT_EQ(r, row(9, 135, 121));
}

TEST(Stretches, GrowUntilFramesOverlap) {
    constexpr int kWidth = 512;
    std::vector<int16_t> a(kWidth, 100), b(kWidth, 100), c(kWidth, 100);
    std::vector<uint16_t> out[3];
    for (auto& o : out) o.assign(kWidth, 9);
    b[180] = 200;  // overlaps on the left
    for (int x = 0; x < kWidth; ++x) a[static_cast<size_t>(x)] = static_cast<int16_t>(x);
    // The count of 4 belongs to the second row, whose bounds start at index 4. The stretch from
    // 200 to 280 is the one that grows.
    uint16_t at[] = {7, 7, 7, 7, 0, 200, 280, 512}, counts[] = {0, 4};
    KME_BlendingImage_LowExposureNoise(20, kWidth, a.data(), b.data(), c.data(), out[0].data(), out[1].data(),
                                       out[2].data(), 4, 0, at, counts);
    // At column 180 the first two rows hold 180 and 200, near enough to stop. On the right they
    // never come close, and the bound stops 128 columns on, at 408.
    EXPECT_EQ(at[5], 180);
    EXPECT_EQ(at[6], 408);
    EXPECT_EQ(out[0][179], 9);
    EXPECT_EQ(out[0][180], 180);
    EXPECT_EQ(out[0][300], 300);
    EXPECT_EQ(out[1][180], 200);
    // The stretch is a straight line between the values at its bounds: 200 at 180 and 100 at 408
    // make 150 at 294, where the input itself is 100.
    EXPECT_EQ(out[1][294], 150) << "halfway";
    EXPECT_EQ(out[0][408], 9);
    counts[1] = 2;
    KME_BlendingImage_LowExposureNoise(20, kWidth, a.data(), b.data(), c.data(), out[0].data(), out[1].data(),
                                       out[2].data(), 4, 0, at, counts);
    EXPECT_EQ(at[5], 180);
}

TEST(Stretches, TakeTheColourOfOtherRows) {
    constexpr int kWidth = 256;
    std::vector<uint16_t> a(4 * kWidth, 5000), b(4 * kWidth, 5000);
    for (size_t i = 1; i < b.size(); i += 4) b[i] = 5640;  // U
    const uint16_t at[] = {0, 0, 256}, counts[] = {3};
    EXPECT_EQ(KME_RemoveColorNoise(0, 0, 3, a.data(), b.data(), at, counts, kWidth, 0, 0, 3, 2), 0);
    for (size_t row : {0u, 2u * kWidth}) {
        const auto u = [&](size_t x) { return a[row + 2 * x + 1]; };
        EXPECT_EQ(u(0), 5000);
        // The other row's U is 640 higher and fades in over 64 columns at either end: 640 * 32 /
        // 64 = 320 here, and at 254, two columns from the end, 20.
        EXPECT_EQ(u(32), 5320);
        EXPECT_EQ(u(34), 5320);
        EXPECT_EQ(u(128), 5640);
        EXPECT_EQ(u(192), 5640);
        EXPECT_EQ(u(194), 5620);
        EXPECT_EQ(u(254), 5020);
        EXPECT_EQ(a[row + 3], 5000) << "V is alike";
        EXPECT_EQ(a[row + 256], 5000) << "and luma isn't touched";
    }
    const auto before = a;
    // The two fades alone would fill 128 columns, and a stretch this short is left as it is.
    const uint16_t shorter[] = {0, 0, 128};
    KME_RemoveColorNoise(0, 0, 3, a.data(), b.data(), shorter, counts, kWidth, 0, 0, 3, 2);
    EXPECT_EQ(a, before);
}

}  // namespace
