/*
 * Tests enlarging a picture by a power of two: bilinear, by nearest sample, and guided by a
 * full-size frame so that edges stay sharp. plainUpsample defines the bilinear result for one
 * pixel, and the first test holds two functions with different sample types against it at various
 * sizes. The next one checks that a partial rectangle matches the same area of a full run. The
 * tests after these use small inputs whose result is known in advance.
 */
#include "hdr/variants/upsample.h"

#include <gtest/gtest.h>

#include <cmath>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "tovalin/toolkit/hdr_images.h"

namespace tov {
namespace {

using test::GuardedPlane;

template <class T>
int32_t pitchOf(GuardedPlane<T>& p) {
    return static_cast<int32_t>(p.plane().pitch / ptrdiff_t{sizeof(T)});
}

/// The definition, a pixel at a time.
template <class T>
T plainUpsample(Plane<const T> s, int x, int y, int shift) {
    // 64 bits are needed: a 16-bit sample times size * size reaches 2^15 * 2^18 = 2^33 at shift 9.
    const int64_t size = int64_t{1} << shift;
    if (shift == 0) return s.at(std::min(x, s.width - 1), std::min(y, s.height - 1));
    // Columns stop one short of the last sample: 7 samples at shift 2 end at column 6 * 4 - 1 =
    // 23, and later ones repeat it. With a single sample the limit would be -1, hence the maximum
    // with 0.
    x = std::max(std::min<int>(x, static_cast<int>((s.width - 1) * size - 1)), 0);
    const int i = x >> shift, row = y >> shift, last = s.height - 1;
    // The rows trail by one: at shift 2 and with more than two sample rows, output rows 0 to 3
    // show row 0 and rows 4 to 7 go from row 0 to row 1. From the last sample row on, both
    // pointers are that row and nothing is blended.
    const T *const a = s.row(row >= last ? last : std::max(row - 1, 0)), *const b =
                                                                             s.row(std::min(row, last));
    const int64_t px = x % size, fy = y % size, next = std::min(i + 1, s.width - 1);
    const int64_t upper = a[i] * size + (a[next] - int64_t{a[i]}) * px,
                  lower = b[i] * size + (b[next] - int64_t{b[i]}) * px;
    return static_cast<T>((upper * size + (lower - upper) * fy) >> (2 * shift));
}

TEST(Upsample, InterpolatesBetweenRowsAndColumns) {
    for (int shift : {0, 1, 2, 3, 9})
        for (const auto& size : {test::Size{1, 1}, {2, 5}, {7, 4}, {5, 1}}) {
            const int width = (size.width << shift) + (shift ? 3 : 0),
                      height = (size.height << shift) - (shift > 1);
            GuardedPlane<uint8_t> small(size.width, size.height, 1), out(width, height, 2);
            GuardedPlane<int16_t> small16(size.width, size.height, 3), out16(width, height, 4);
            const auto by = static_cast<uint32_t>(shift);
            ASSERT_EQ(
                KME_UpSampleImage4_MByte(out.plane().data, width, height, pitchOf(out), small.plane().data,
                                         size.width, size.height, pitchOf(small), nullptr, by),
                TOV_OK);
            ASSERT_EQ(
                UpSampleImage4_16s(out16.plane().data, width, height, pitchOf(out16), small16.plane().data,
                                   size.width, size.height, pitchOf(small16), nullptr, by),
                TOV_OK);
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    ASSERT_EQ(out.plane().at(x, y), plainUpsample(small.view(), x, y, shift))
                        << shift << " at " << x << ", " << y;
                    ASSERT_EQ(out16.plane().at(x, y), plainUpsample(small16.view(), x, y, shift))
                        << shift << " at " << x << ", " << y;
                }
        }
}

TEST(Upsample, WritesOnlyThePart) {
    GuardedPlane<uint8_t> small(9, 7, 1), whole(36, 28, 2), part(36, 28, 2);
    const auto upsample = [&](GuardedPlane<uint8_t>& out, const __tag_rect* r) {
        return KME_UpSampleImage4_MByte(out.plane().data, 36, 28, pitchOf(out), small.plane().data, 9, 7,
                                        pitchOf(small), r, 2);
    };
    const auto before = part.pixels();
    ASSERT_EQ(upsample(whole, nullptr), TOV_OK);
    // Empty, reversed, right of the picture, reaching past its right edge, and reaching in from
    // outside, where one column of two rows is left.
    for (const __tag_rect& r :
         {__tag_rect{3, 5, 3, 9}, {20, 20, 10, 10}, {40, 0, 50, 9}, {5, 3, 90, 11}, {-4, -4, 1, 2}}) {
        // Made with the same arguments as part, so it begins with the pixels kept in before.
        GuardedPlane<uint8_t> out(36, 28, 2);
        ASSERT_EQ(upsample(out, &r), TOV_OK);
        for (int y = 0; y < 28; ++y)
            for (int x = 0; x < 36; ++x) {
                const bool inside = x >= r.left && x < r.right && y >= r.top && y < r.bottom;
                ASSERT_EQ(out.plane().at(x, y),
                          inside ? whole.plane().at(x, y) : before[static_cast<size_t>(y * 36 + x)]);
            }
    }
    EXPECT_EQ(KME_UpSampleImage4_MByte(part.plane().data, 36, 28, 36, nullptr, 9, 7, 9, nullptr, 2),
              TOV_INVALID);
    EXPECT_EQ(
        KME_UpSampleImage4_MByte(part.plane().data, 36, 28, 36, small.plane().data, 9, 7, 9, nullptr, 16),
        TOV_INVALID);
}

TEST(Upsample, KeepsLargeValuesOfWideLines) {
    // Neighbours differ by 2^31, which int32_t can't hold. Three quarters of the way the value is
    // 2^30 - 3 * 2^29 = -2^29.
    const int32_t source[] = {1 << 30, -(1 << 30), 1 << 30, -(1 << 30)};
    int32_t row[4];
    UpscaleCalLine32(row, 0, 4, 1, 2, source, 2, 2, 2, 2);
    EXPECT_EQ(row[0], 1 << 30);
    EXPECT_EQ(row[2], 0);
    EXPECT_EQ(row[3], -(1 << 29));
}

TEST(Upsample, TakesTheNearestSample) {
    const uint16_t source[] = {10, 20, 30, 40};
    uint16_t out[8] = {};
    // The sizes 1, 1 are the last indices of the 2 x 2 samples, not counts. Pixel 1 lies halfway
    // between two samples and takes the later one, which is why 20 comes three times.
    ASSERT_EQ(UpSampleImageNearest(out, 4, 2, 4, source, 1, 1, 2, nullptr, 1), TOV_OK);
    const uint16_t wanted[] = {10, 20, 20, 20, 30, 40, 40, 40};
    EXPECT_TRUE(std::equal(wanted, wanted + 8, out));
    EXPECT_EQ(UpSampleImageNearest(out, 4, 2, 4, source, 1, 1, 2, nullptr, 0), TOV_INVALID);
}

TEST(Upsample, TakesGreyImagesOnly) {
    uint8_t small[] = {120, 136, 0, 0}, large[16] = {};
    __tag_PXFR_OFFSCREEN from{TOV_GRAY8, 2, 2, {small}, {}}, to{TOV_GRAY8, 4, 4, {large}, {}};
    from.format = TOV_NV12;
    // A colour format is skipped with TOV_OK, so the target has to show that nothing was written.
    EXPECT_EQ(UpcaleCropImage(nullptr, &from, &to, nullptr, 1), TOV_OK);
    EXPECT_EQ(large[1], 0);
    from.format = TOV_GRAY8;
    EXPECT_EQ(UpcaleCropImage(nullptr, &from, &to, nullptr, 1), TOV_OK);
    EXPECT_EQ(large[1], 128);
    EXPECT_EQ(large[13], 0) << "rows without gaps";
}

TEST(GuidedUpsample, ReturnsTheFrameOfItsOwnSamples) {
    GuardedPlane<uint8_t> frame(21, 14, 1);
    GuardedPlane<uint16_t> low(6, 4, 2), out(21, 14, 3, 13);
    const int pitch = 64;
    std::vector<uint8_t> guide(static_cast<size_t>(pitch) * 14);
    for (int y = 0; y < 14; ++y) std::copy_n(frame.plane().row(y), 21, guide.data() + y * pitch);
    std::vector<uint16_t> result(guide.size());
    const auto upsample = [&] {
        return Guide_Upsamling(nullptr, guide.data(), result.data(), 21, 14, pitch, low.plane().data, 6, 4,
                               pitchOf(low), nullptr, 2);
    };
    // First the map equals the frame at every fourth pixel, and the result has to be the whole
    // frame. Then all map values exceed 255 and the result has to stop there.
    for (int add : {0, 300}) {
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 6; ++x)
                low.plane().at(x, y) =
                    static_cast<uint16_t>(frame.plane().at(std::min(4 * x, 20), std::min(4 * y, 13)) + add);
        ASSERT_EQ(upsample(), TOV_OK);
        for (int y = 0; y < 14; ++y)
            for (int x = 0; x < 21; ++x)
                ASSERT_EQ(result[static_cast<size_t>(y * pitch + x)], add ? 255 : frame.plane().at(x, y));
    }
    EXPECT_EQ(test::failEachAllocation(upsample), 2);
}

TEST(GuidedUpsample, FollowsTheFramesEdges) {
    // Left dark, right bright; the map has its step half a sample off.
    std::vector<uint8_t> guide(16 * 8);
    for (size_t i = 0; i < guide.size(); ++i) guide[i] = i % 16 < 6 ? 0 : 255;
    std::vector<int16_t> low = {20000, 20000, -20000, -20000, 20000, 20000, -20000, -20000};
    std::vector<uint16_t> out(guide.size(), 7);
    const __tag_rect part = {0, 0, 16, 7};
    const auto upsample = [&] {
        return Joint_Bilateral_Upsampling(nullptr, guide.data(), out.data(), 16, 8, 16, low.data(), 3, 1, 4,
                                          &part, 2);
    };
    // The checks below read what the runs inside failEachAllocation wrote; there is no other call
    // before them.
    EXPECT_EQ(test::failEachAllocation(upsample), 1);
    // Samples lie four columns apart, so a straight line from column 4 to 8 would give 10000 at
    // column 5 and 0 at column 6. Values this close to 20000 and -20000 show that the guide
    // decides.
    EXPECT_GT(static_cast<int16_t>(out[5]), 19000);
    EXPECT_LT(static_cast<int16_t>(out[6]), -19000);
    EXPECT_EQ(out[7 * 16], 7);
    std::fill(low.begin(), low.end(), int16_t{12345});
    ASSERT_EQ(upsample(), TOV_OK);
    EXPECT_TRUE(std::all_of(out.begin(), out.begin() + 16 * 7, [](int v) { return v == 12345; }));
}

}  // namespace
}  // namespace tov
