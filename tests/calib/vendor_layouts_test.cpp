/*
 * Checks how stored calibration is rearranged into the layouts that different consumers expect.
 * Most inputs are numbered by their position, so an expected value tells which input it was taken
 * from. The numbers are packed into a container, or passed directly to the functions ending in ZQ,
 * and the decoded array is compared as a whole. Sizes, layout numbers and leading values that
 * don't fit must give 2.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <numeric>
#include <vector>

#include "calib/container.h"
#include "tovalin/calibration.h"

namespace tov {
namespace {

using Bytes = std::vector<uint8_t>;
using Floats = std::vector<float>;

// Wraps the values as one segment of the given type. The size passed on is in bytes, so the
// element type matters.
template <class T>
Bytes container(uint32_t type, const std::vector<T>& values) {
    Bytes out(kContainerSize);
    const auto size = static_cast<int32_t>(values.size() * sizeof(T));
    // EXPECT rather than ASSERT, since ASSERT can't be used in a function that returns a value.
    EXPECT_EQ(TovCalibDataCompose(type, values.data(), size, out.data()), 0);
    return out;
}

TEST(VendorLayouts, RecordsForChips) {
    std::vector<double> pair(32);
    std::iota(pair.begin(), pair.end(), 100.0);
    // Each of these holds two numbers, the larger one times 100: 400001 comes out as 4000 and 1,
    // 150004 as 1500 and 4.
    pair[8] = 400001, pair[9] = 300002, pair[18] = 200003, pair[19] = 150004;
    const Bytes stored = container(kPair, pair);
    Floats a(38), b(59);
    ASSERT_EQ(TOV_GEOMKIT_DecodeForMTK(stored.data(), 2048, a.data()), 0);
    EXPECT_EQ(a, (Floats{1,   -1,  0,   4000, 3000, 100,  101, 102, 103, 0,   2000, 1500, 110,
                         111, 112, 113, -123, -124, -125, 126, 127, 128, 102, 103,  105,  106,
                         107, 1,   2,   112,  113,  115,  116, 117, 3,   4,   -1,   -1}));
    ASSERT_EQ(TOV_GEOMKIT_DecodeForMTK59(stored.data(), 2048, b.data()), 0);
    EXPECT_EQ(b, (Floats{11001, 1,    -1,  -1,   4000, 3000, 0,   4000, 3000, 0,    0,    0,    0,   -1,  -1,
                         2000,  1500, 0,   2000, 1500, 0,    0,   0,    0,    0,    0,    -1,   0,   100, 101,
                         102,   103,  0,   0,    110,  111,  112, 113,  0,    -123, -124, -125, 126, 127, 128,
                         102,   103,  105, 106,  107,  1,    2,   112,  113,  115,  116,  117,  3,   4}));
    // One byte less than 2048 is refused.
    EXPECT_EQ(TOV_GEOMKIT_DecodeForMTK(stored.data(), 2047, a.data()), 2);
}

TEST(VendorLayouts, VersionedSegment) {
    std::vector<double> v(82);
    std::iota(v.begin(), v.end(), 0.0);
    // The fraction is accepted and comes back unchanged in layout 0, whereas adding 1 further down
    // makes the segment unacceptable.
    v[0] = 0x544F5612 + 0.75;
    const Bytes stored = container(kOther, v);
    std::vector<double> out(82);
    ASSERT_EQ(TOV_GEOMKIT_Decode_V3(stored.data(), 0, 0, out.data()), 0);
    EXPECT_EQ(out, v);
    ASSERT_EQ(TOV_GEOMKIT_Decode_V3(stored.data(), 0, 1, out.data()), 0);
    // Place 37 is now filled from input 39.
    EXPECT_EQ(out[37], 39);
    EXPECT_EQ(out[38], 38);
    ASSERT_EQ(TOV_GEOMKIT_Decode_V3(stored.data(), 0, 2, out.data()), 0);
    EXPECT_EQ(out[31], 71);
    EXPECT_EQ(out[32], 34);
    // Layouts 3 and 4 write 30 floats, where the earlier ones write doubles.
    Floats data(30);
    ASSERT_EQ(TOV_GEOMKIT_Decode_V3(stored.data(), 0, 3, data.data()), 0);
    EXPECT_EQ(data, (Floats{22, 23, 24, 28, 29, 30, 7,  8, 10, 11, 9, 34, 35, 36, 17,
                            18, 20, 21, 19, 37, 38, 39, 2, 3,  4,  5, 12, 13, 14, 15}));
    ASSERT_EQ(TOV_GEOMKIT_Decode_V3(stored.data(), 0, 4, data.data()), 0);
    EXPECT_EQ(data, (Floats{72, 73, 74, 75, 76, 77, 45, 46, 48, 49, 47, 0,  0,  0,  55,
                            56, 58, 59, 57, 0,  0,  0,  40, 41, 42, 43, 50, 51, 52, 53}));
    EXPECT_EQ(TOV_GEOMKIT_Decode_V3(stored.data(), 0, 5, data.data()), 2);
    v[0] += 1;
    EXPECT_EQ(TOV_GEOMKIT_Decode_V3(container(kOther, v).data(), 0, 0, out.data()), 2);
}

TEST(VendorLayouts, DepthCameras) {
    Floats s(79);
    std::iota(s.begin(), s.end(), 0.0f);
    // These four elements carry the bits of an integer, not a float. The decoder must convert
    // them, so 1007 arrives as 1007.0.
    for (const int32_t i : {7, 8, 13, 14}) {
        const int32_t whole = 1000 + i;
        std::memcpy(&s[i], &whole, sizeof whole);
    }
    s[43] = 0, s[44] = 0, s[45] = std::acos(0.0f);  // a quarter about z
    uint32_t count = 0;
    Floats tof(55), pair(38);
    ASSERT_EQ(TOV_GEOMKIT_Decode_RGBD_TOF_ZQ(s.data(), 316, tof.data(), &count), 0);
    EXPECT_EQ(count, 55u);
    // The rotation vector becomes a 3x3 matrix in places 23 to 31. The cosine of a quarter turn
    // isn't exactly zero in floats, so these are rounded to six places before the exact
    // comparison.
    for (int i = 23; i < 32; ++i) tof[i] = std::round(tof[i] * 1e6f) / 1e6f + 0.0f;
    EXPECT_EQ(tof, (Floats{55, 1,  2,  19, 20,   21,   22, 23, 24,   25,   26, 29, 30, 31, 32, 33, 34, 35, 36,
                           37, 38, 41, 42, 0,    -1,   0,  1,  0,    0,    0,  0,  1,  46, 47, 48, 49, 50, 51,
                           52, 53, 55, 56, 1007, 1008, 54, 18, 1013, 1014, 0,  0,  0,  0,  0,  0,  0}));
    ASSERT_EQ(TOV_GEOMKIT_DecodeF_RGBD_V2_ZQ(s.data(), 316, pair.data(), &count), 0);
    EXPECT_EQ(count, 38u);
    // Here two inputs are packed into one number: 2927 is 29*100+27 and 4139 is 41*100+39. The
    // rotation stays a vector, hence s[45] unchanged.
    EXPECT_EQ(pair,
              (Floats{19,   20, 21, 22,    23, 57, 58, 59, 2927, 3028, 31, 32, 33, 34, 35, 63, 64, 65, 4139,
                      4240, 0,  0,  s[45], 46, 47, 48, 49, 50,   51,   52, 53, 0,  60, 61, 62, 66, 67, 68}));
    _tagCALIBRATIONDATA data;
    ASSERT_EQ(TOV_GEOMKIT_DecodeF_RGBD_V2_F30_ZQ(s.data(), 316, &data), 0);
    EXPECT_EQ(Floats(data.v, data.v + 30),
              (Floats{0,  0,    s[45], 49, 50, 51, 57, 58, 2927, 3028, 59, 60, 61, 62, 63,
                      64, 4139, 4240,  65, 66, 67, 68, 19, 20,   21,   22, 31, 32, 33, 34}));
    // The 79 floats take 316 bytes, so 315 is just too short.
    for (const int32_t size : {315, 0, -1}) {
        EXPECT_EQ(TOV_GEOMKIT_Decode_RGBD_TOF_ZQ(s.data(), size, tof.data(), &count), 2);
        EXPECT_EQ(TOV_GEOMKIT_DecodeF_RGBD_V2_F30_ZQ(s.data(), size, &data), 2);
    }

    // From a container; only the last layout accepts a segment that is too short.
    Floats again(55);
    ASSERT_EQ(TOV_GEOMKIT_Decode_RGBD_TOF(container(kOther, s).data(), 2048, again.data(), nullptr), 0);
    // The layout ends in seven zeros; index 47 is the last element before them. The null count
    // above is allowed.
    EXPECT_EQ(again[54 - 7], 1014);
    const Bytes cut = container(kOther, Floats(s.begin(), s.begin() + 60));
    EXPECT_EQ(TOV_GEOMKIT_DecodeF_RGBD_V2(cut.data(), 2048, pair.data(), &count), 2);
    ASSERT_EQ(TOV_GEOMKIT_DecodeF_RGBD_V2_F30(cut.data(), 2048, &data), 0);
    // Input 59 is the last one stored. The next place would take input 60, which the segment
    // lacks, and is filled with 0.
    EXPECT_EQ(data.v[10], 59);
    EXPECT_EQ(data.v[11], 0);
}

}  // namespace
}  // namespace tov
