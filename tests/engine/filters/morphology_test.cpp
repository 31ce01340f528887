/*
 * Checks the fast dilate and erode filters against a slow reference that looks at the pixels of a
 * neighbourhood one by one. A table pairs the plane filters with the shape of their neighbourhood,
 * and plainPick works out the expected pixel from that shape. The table's filters run once with a
 * pool and once without, and both results must agree before they are compared with the reference.
 * Single-row filters and the signed 32-bit dilation reuse the same reference.
 */
#include "engine/filters/morphology.h"

#include <algorithm>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

struct Case {
    const char* name;
    void (*run)(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>);
    bool largest;
    // One odd width per row, top to bottom and centred on the pixel, so the number of entries is
    // the neighbourhood's height.
    std::vector<int> widths;  // of the neighbourhood's rows
};

const Case kCases[] = {
    {"dilate3x3", dilate3x3, true, {3, 3, 3}},
    {"dilate5x5", dilate5x5, true, {5, 5, 5, 5, 5}},
    {"dilate7x7", dilate7x7, true, {7, 7, 7, 7, 7, 7, 7}},
    {"dilateCross3x3", dilateCross3x3, true, {1, 3, 1}},
    {"dilateDisc5x5", dilateDisc5x5, true, {3, 5, 5, 5, 3}},
    {"dilateDisc7x7", dilateDisc7x7, true, {1, 5, 7, 7, 7, 5, 1}},
    {"dilateDisc9x9", dilateDisc9x9, true, {1, 7, 7, 9, 9, 9, 7, 7, 1}},
    {"erode3x3", erode3x3, false, {3, 3, 3}},
    {"erode5x5", erode5x5, false, {5, 5, 5, 5, 5}},
    {"erode7x7", erode7x7, false, {7, 7, 7, 7, 7, 7, 7}},
    {"erodeDisc5x5", erodeDisc5x5, false, {3, 5, 5, 5, 3}},
    {"erodeDisc7x7", erodeDisc7x7, false, {1, 5, 7, 7, 7, 5, 1}},
    {"erodeDisc9x9", erodeDisc9x9, false, {1, 7, 7, 9, 9, 9, 7, 7, 1}},
};

template <class T>
T plainPick(Plane<const T> src, int x, int y, const std::vector<int>& widths, bool largest) {
    // The pixel itself belongs to every neighbourhood used here, so it is a valid start for both
    // the maximum and the minimum.
    T best = src.at(x, y);
    const int reach = static_cast<int>(widths.size()) / 2;
    // Rows and columns outside the image are left out rather than replaced by a border value. With
    // a reach of 1 at y = 0, j runs from 0 to 1, and j + reach still picks the right entry of
    // widths.
    for (int j = std::max(-reach, -y); j <= std::min(reach, src.height - 1 - y); ++j) {
        const int half = widths[static_cast<size_t>(j + reach)] / 2;
        for (int i = std::max(-half, -x); i <= std::min(half, src.width - 1 - x); ++i) {
            const T value = src.at(x + i, y + j);
            best = largest ? std::max(best, value) : std::min(best, value);
        }
    }
    return best;
}

std::vector<test::Size> sizes() {
    std::vector<test::Size> all(std::begin(test::kTrickySizes), std::end(test::kTrickySizes));
    all.push_back({1023, 5});
    all.push_back({1030, 11});  // wider than what is worked on at a time
    return all;
}

// An ASSERT ends the test at the first wrong pixel, so a broken filter does not print a message
// per pixel.
TEST(Morphology, EqualsTheNeighbourhoodsExtremeAtEverySize) {
    test::Pool pool;
    for (const Case& c : kCases) {
        for (const test::Size s : sizes()) {
            GuardedPlane<uint8_t> src(s.width, s.height, 1), dst(s.width, s.height, 2),
                alone(s.width, s.height, 3);
            c.run(pool, src, dst);
            c.run(nullptr, src, alone);
            EXPECT_EQ(dst.pixels(), alone.pixels());
            for (int y = 0; y < s.height; ++y) {
                for (int x = 0; x < s.width; ++x) {
                    ASSERT_EQ(dst.plane().at(x, y), plainPick(src.view(), x, y, c.widths, c.largest))
                        << c.name << ", " << s.width << " x " << s.height << ", at " << x << ", " << y;
                }
            }
        }
    }
}

TEST(Morphology, WorksAlongSingleRows) {
    const struct {
        void (*run)(const uint8_t*, int, uint8_t*);
        bool largest;
        int width;
    } cases[] = {{rowMax5U8, true, 5},  {rowMax7U8, true, 7},  {rowMax9U8, true, 9},
                 {rowMin5U8, false, 5}, {rowMin7U8, false, 7}, {rowMin9U8, false, 9}};
    for (const auto& c : cases) {
        // 1 and 3 are narrower than the smallest window of 5, so both ends are cut off at once.
        for (const int width : {1, 3, 8, 67, 1030}) {
            GuardedPlane<uint8_t> src(width, 1, 1), dst(width, 1, 2);
            c.run(src.plane().data, width, dst.plane().data);
            for (int x = 0; x < width; ++x) {
                // A single entry in widths gives a reach of 0, which turns the reference into a
                // purely horizontal one.
                ASSERT_EQ(dst.plane().at(x, 0), plainPick(src.view(), x, 0, {c.width}, c.largest))
                    << c.width << " of " << width << ", at " << x;
            }
        }
    }
}

// T is int32_t here, so the reference ranks negative values below zero; a filter comparing the
// same bits as unsigned would rank them highest.
TEST(Morphology, ComparesSignedNumbers) {
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<int32_t> src(s.width, s.height, 1), dst(s.width, s.height, 2);
        dilate3x3S32(nullptr, src, dst);
        for (int y = 0; y < s.height; ++y) {
            for (int x = 0; x < s.width; ++x) {
                ASSERT_EQ(dst.plane().at(x, y), plainPick(src.view(), x, y, {3, 3, 3}, true));
            }
        }
    }
}

}  // namespace
}  // namespace tov
