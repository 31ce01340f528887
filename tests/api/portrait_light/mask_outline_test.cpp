/*
 * Checks erosion and dilation of grey masks by discs, the marking of soft edges, and the functions
 * that stamp a given kernel along the outline for a band of rows. A slow, plain version that
 * paints a disc around each outline pixel supplies the expected masks for the first. The stamping
 * functions are then compared with the whole operations, so the plain version vouches for them in
 * turn.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <string>
#include <vector>

#include "api/portrait_light/bitmap.h"
#include "support/pools.h"
#include "tovalin/toolkit/bitmap.h"

namespace tov {
namespace {

using test::grey;
using test::GuardedPlane;

/// Paints a disc around each outline pixel, as the contract says.
std::vector<uint8_t> plainPaint(Plane<const uint8_t> src, int r, int foreground, uint8_t paint) {
    // Paints into a copy and reads the outline from the source alone, so a painted pixel can't
    // become outline itself.
    std::vector<uint8_t> out;
    for (int y = 0; y < src.height; ++y) out.insert(out.end(), src.row(y), src.row(y) + src.width);
    for (int y = 1; y < src.height - 1; ++y) {
        for (int x = 1; x < src.width - 1; ++x) {
            const auto in = [&](int i, int j) { return src.at(i, j) >= foreground; };
            // Outline is foreground with at least one of its four neighbours outside. Pixels on
            // the image's rim are left out as centres, though discs may still reach them.
            if (!in(x, y) || (in(x - 1, y) && in(x + 1, y) && in(x, y - 1) && in(x, y + 1))) continue;
            for (int j = std::max(y - r, 0); j <= std::min(y + r, src.height - 1); ++j) {
                for (int i = std::max(x - r, 0); i <= std::min(x + r, src.width - 1); ++i) {
                    if ((i - x) * (i - x) + (j - y) * (j - y) <= r * r)
                        out[static_cast<size_t>(j * src.width + i)] = paint;
                }
            }
        }
    }
    return out;
}

TEST(BitmapOutline, ErodesAndDilatesByDiscs) {
    const test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        for (const int kernel : {0, 1, 2, 5, 18}) {
            GuardedPlane<uint8_t> mask(s.width, s.height), out(s.width, s.height, 2);
            for (int y = 0; y < s.height; ++y) {  // blobs with soft edges
                for (int x = 0; x < s.width; ++x) {
                    // The factor of 400 goes past 255, so clamping gives flat tops and flat gaps
                    // with slopes between them, where the two thresholds find different outlines.
                    const double v = 400 * std::sin(x * 0.4) * std::cos(y * 0.5);
                    mask.plane().at(x, y) = static_cast<uint8_t>(std::clamp(v, 0.0, 255.0));
                }
            }
            const auto src = grey(mask), dst = grey(out);
            // Half the kernel is the radius, so 0 and 1 paint single pixels and 18 gives 9. The
            // buffer holds the mask with r more on each side and rows rounded up to four bytes: 5
            // x 5 with kernel 5 needs 12 * 9 = 108.
            const int r = kernel / 2, size = (s.width + 2 * r + 3) / 4 * 4 * (s.height + 2 * r);
            std::vector<uint8_t> buffer(static_cast<size_t>(size));
            EXPECT_EQ(bitmapErosion_MT(nullptr, pool, &src, &dst, kernel, buffer.data(), size - 1),
                      TOV_INVALID);
            ASSERT_EQ(bitmapErosion_MT(nullptr, pool, &src, &dst, kernel, buffer.data(), size), TOV_OK);
            // Erosion takes any value above 0 as foreground and paints 0; dilation begins at 128
            // and paints 255.
            EXPECT_EQ(out.pixels(), plainPaint(mask, r, 1, 0))
                << s.width << " x " << s.height << ", " << kernel;
            // Worked out first because the dilation below writes over its own source. For the same
            // reason it has to come after the erosion.
            const auto dilated = plainPaint(mask, r, 128, 255);
            ASSERT_EQ(bitmapDilation_MT(nullptr, nullptr, &src, &src, kernel, buffer.data(), size), TOV_OK);
            EXPECT_EQ(mask.pixels(), dilated) << s.width << " x " << s.height << ", " << kernel;
        }
    }
}

TEST(BitmapOutline, MarksSoftEdges) {
    const auto edges = [](std::array<uint8_t, 25> values) {
        GuardedPlane<uint8_t> map(5, 5), out(5, 5, 2);
        for (int i = 0; i < 25; ++i) map.plane().at(i % 5, i / 5) = values[static_cast<size_t>(i)];
        out.fill(0);
        const auto src = grey(map), dst = grey(out);
        EXPECT_EQ(bitmapGetEdge(nullptr, &src, &dst), TOV_OK);
        std::string marks;
        // A question mark stands for any value besides 0 and 255, so that a half-marked pixel
        // fails the comparison.
        for (const uint8_t v : out.pixels()) marks += v == 255 ? '#' : v == 0 ? '.' : '?';
        return marks;
    };
    const auto even = [&](uint8_t v) {
        std::array<uint8_t, 25> all;
        all.fill(v);
        return edges(all);
    };
    // Read the marks as five rows of five. Below full strength the whole area is marked; at 255
    // only the image's rim is, and the 3 x 3 inside stays clear.
    EXPECT_EQ(even(200), "#########################");
    EXPECT_EQ(even(255), "######...##...##...######");
    EXPECT_EQ(even(16), ".........................");
    // The centre is the one 255 left unmarked, having 255 on all four sides. The 15 isn't marked
    // but the 16 is, although an even field of 16 above has no marks.
    EXPECT_EQ(edges({0, 0,   0,   0,   0,  //
                     0, 255, 255, 16,  0,  //
                     0, 255, 255, 255, 0,  //
                     0, 15,  255, 17,  0,  //
                     0, 0,   0,   0,   0}),
              "......###..#.#...##......");
}

/// With a disc as the kernel, the bodies do what the whole operations do.
TEST(BitmapOutline, StampsAShapeAlongTheOutline) {
    constexpr int kSide = 20, kRadius = 2, kPadded = kSide + 2 * kRadius, kKernel = 2 * kRadius + 1;
    std::vector<uint8_t> square(kSide * kSide), whole(square.size()), work(kPadded * kPadded);
    // An 8 x 8 square in rows and columns 6 to 13, well away from the rim, so all of its edge
    // counts as outline.
    for (int y = 6; y < 14; ++y) std::fill_n(&square[y * kSide + 6], 8, uint8_t{255});
    const __tag_PXFR_OFFSCREEN source{TOV_GRAY8, kSide, kSide, {square.data()}, {kSide}},
        result{TOV_GRAY8, kSide, kSide, {whole.data()}, {kSide}};
    for (const bool grow : {false, true}) {
        std::vector<uint8_t> kernel(kKernel * kKernel), stamped(kPadded * kPadded);
        for (int i = 0; i < kKernel * kKernel; ++i) {
            const int y = i / kKernel - kRadius, x = i % kKernel - kRadius;
            // Dilation wants 255 inside the disc and 0 outside, erosion the reverse, so that the
            // corners of the kernel's square leave the mask as it is.
            kernel[i] = (x * x + y * y <= kRadius * kRadius) == grow ? 255 : 0;
        }
        // The margin of two pixels gives every stamp room, even one centred on the image's rim.
        for (int y = 0; y < kSide; ++y)
            std::copy_n(&square[y * kSide], kSide, &stamped[(y + kRadius) * kPadded + kRadius]);
        const __tag_PXFR_OFFSCREEN padded{TOV_GRAY8, kPadded, kPadded, {stamped.data()}, {kPadded}};
        const auto all = grow ? bitmapDilation_MT : bitmapErosion_MT;
        const auto band = grow ? bitmapDilation : bitmapErosion;
        ASSERT_EQ(
            all(nullptr, nullptr, &source, &result, kKernel, work.data(), static_cast<int>(work.size())), 0);
        // Two bands stamp into the same padded image. They meet at row 9, in the middle of the
        // square, so stamps from one reach into the rows of the other.
        EXPECT_EQ(band(nullptr, &source, &padded, kernel.data(), 0, 9, kRadius), 0);
        EXPECT_EQ(band(nullptr, &source, &padded, kernel.data(), 9, kSide, kRadius), 0);
        // Makes sure that the operation changed something before its result serves as the measure.
        EXPECT_NE(whole, square);
        for (int i = 0; i < kSide * kSide; ++i)
            ASSERT_EQ(stamped[(i / kSide + kRadius) * kPadded + i % kSide + kRadius], whole[i]) << i << grow;
    }
}

}  // namespace
}  // namespace tov
