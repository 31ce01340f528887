/*
 * Checks the resizers that align pixel centres against a model working on one output pixel at a
 * time. Position turns an output index into two neighbouring source pixels and a weight, and
 * plainSample combines a column and a row position into the expected value. Chroma is copied in
 * whole pairs, so its tests use only the lower index. The functions that write I420 from NV21 or
 * LPI422H place chroma from the corner instead, and the last test has its expected values written
 * out.
 */
#include <algorithm>
#include <cmath>

#include "support/guarded_nv21.h"
#include "tovalin/toolkit/resize.h"

namespace tov {
namespace {

using test::GuardedNv21;
using test::GuardedPlane;
using test::Size;

struct Scaling {
    Size from, to;
};
constexpr Scaling kScalings[] = {
    {{9, 7}, {9, 7}},   {{1, 1}, {5, 3}},      {{2, 1}, {7, 9}},     {{64, 40}, {32, 20}},
    {{10, 6}, {5, 4}},  {{33, 31}, {17, 9}},   {{19, 8}, {131, 50}}, {{600, 12}, {21, 5}},
    {{3, 50}, {19, 2}}, {{700, 9}, {601, 11}},
};

/// Position of pixel centre i, split into the pixel before it and 256ths.
struct Position {
    int lower, upper, weight;

    Position(int i, int source, int destination, bool fused) {
        const float scale = static_cast<float>(source) / static_cast<float>(destination);
        const float centre = static_cast<float>(i) + 0.5f;
        // Fusing rounds once, the plain expression twice, and the results can differ in the last
        // bit. That bit can move a weight by one 256th or switch the nearest pixel, so each caller
        // has to choose the form that matches the axis it models.
        const float at = fused ? std::fma(centre, scale, -0.5f) : centre * scale - 0.5f;
        // Enlarging puts the first and last centres outside the source: from 2 to 7 pixels, i = 0
        // lies at -0.36 and is held at 0. At the far end lower and upper are both the last pixel
        // and the weight is 0.
        const float held = std::clamp(at, 0.0f, static_cast<float>(source - 1));
        lower = static_cast<int>(held);
        upper = std::min(lower + 1, source - 1);
        weight = static_cast<int>(256 * (held - static_cast<float>(lower)));
    }
    // A tie goes to the upper pixel. From 10 to 5 pixels, i = 0 lies at 0.5, so the weight is 128
    // and pixel 1 is taken.
    int nearest() const { return weight < 128 ? lower : upper; }
};

uint8_t plainSample(Plane<const uint8_t> src, Position x, Position y, int32_t method) {
    if (method == QCV_RESIZE_NEAREST) return src.at(x.nearest(), y.nearest());
    const auto along = [&](int row) {
        return src.at(x.lower, row) * (256 - x.weight) + src.at(x.upper, row) * x.weight;
    };
    // Both weights are in 256ths, so the sum is scaled by 1 << 16. The shift cuts off without
    // rounding: halfway between 0 and 255 the result is 127.
    return static_cast<uint8_t>((along(y.lower) * (256 - y.weight) + along(y.upper) * y.weight) >> 16);
}

TEST(ResizePlane, EqualsTheFormulaAtEveryScaling) {
    for (const Scaling& s : kScalings) {
        for (const int32_t method : {QCV_RESIZE_BILINEAR, QCV_RESIZE_NEAREST}) {
            GuardedPlane<uint8_t> src(s.from.width, s.from.height, 1), dst(s.to.width, s.to.height, 2);
            std::vector<uint32_t> scratch(static_cast<size_t>(3 * s.to.width));
            const auto resize = method == QCV_RESIZE_NEAREST ? qcvResizeSingleComponentNearest
                                                             : qcvResizeSingleComponentBilinear;
            // Capacity is stated as 10 bytes for each output column, less than the 12 the vector
            // really holds, so 10 must be enough.
            ASSERT_EQ(resize(scratch.data(), 10 * s.to.width, src.plane().data, s.from.width, s.from.height,
                             static_cast<int32_t>(src.plane().pitch), dst.plane().data, s.to.width,
                             s.to.height, static_cast<int32_t>(dst.plane().pitch)),
                      0);
            for (int y = 0; y < s.to.height; ++y) {
                for (int x = 0; x < s.to.width; ++x) {
                    // Columns use the fused form and rows the plain one; exchanging them can break
                    // the exact match.
                    const Position px(x, s.from.width, s.to.width, true);
                    const Position py(y, s.from.height, s.to.height, false);
                    ASSERT_EQ(dst.plane().at(x, y), plainSample(src, px, py, method))
                        << s.from.width << " x " << s.from.height << " to " << s.to.width << " x "
                        << s.to.height << ", method " << method << ", at " << x << ", " << y;
                }
            }
            // The one scaling with equal widths also has equal heights, so the output must be a
            // copy. A new entry with equal widths but different heights would fail here.
            if (s.from.width == s.to.width) {
                EXPECT_EQ(dst.pixels(), src.pixels());
            }
        }
    }
}

/// The middle column of 19 lies exactly on the middle one of 3, which rounding alone misses.
TEST(ResizePlane, TakesTheMiddleFromTheMiddle) {
    const uint8_t src[] = {0, 100, 255};
    uint8_t dst[19];
    std::vector<uint32_t> scratch(100);
    qcvResizeSingleComponentNearest(scratch.data(), 400, src, 3, 1, 3, dst, 19, 1, 19);
    // Centre 9.5 * 3 / 19 - 0.5 is exactly 1, the index of the sample 100.
    EXPECT_EQ(dst[9], 100);
}

TEST(ResizeNv21, CopiesThePairAtOrBeforeEachPosition) {
    for (const Scaling& s : kScalings) {
        // A source with a side of 1 has no chroma pair, and the limits below would become -1.
        if (s.from.width < 2 || s.from.height < 2) continue;
        for (const auto resize : {qcvResizeNV21Nearest, qcvResizeNV21Bilinear}) {
            GuardedNv21 src(s.from.width, s.from.height, 1), dst(s.to.width, s.to.height, 3);
            std::vector<uint32_t> scratch(static_cast<size_t>(3 * s.to.width));
            ASSERT_EQ(resize(scratch.data(), 12 * s.to.width, &src.image, &dst.image), 0);
            for (int y = 0; y < s.to.height / 2; ++y) {
                for (int x = 0; x < s.to.width / 2; ++x) {
                    // The pair is found through the luma column 2 * x where it begins, and halving
                    // the lower pixel gives the pair that holds it. Both the nearest and the
                    // bilinear function must choose it this way.
                    const int fromX = Position(2 * x, s.from.width, s.to.width, false).lower / 2;
                    const int fromY = Position(2 * y, s.from.height, s.to.height, false).lower / 2;
                    // An odd source width has a last column without a pair of its own. From 19 to
                    // 131 columns, x = 64 reaches column 18 and so pair 9, but the last pair is 8.
                    const int pairX = std::min(fromX, s.from.width / 2 - 1);
                    const int pairY = std::min(fromY, s.from.height / 2 - 1);
                    ASSERT_EQ(dst.vu.plane().at(2 * x, y), src.vu.plane().at(2 * pairX, pairY));
                    ASSERT_EQ(dst.vu.plane().at(2 * x + 1, y), src.vu.plane().at(2 * pairX + 1, pairY));
                }
            }
        }
    }
}

TEST(ResizeI420, ResizesLikeNv21) {
    GuardedNv21 vu(33, 21, 1), vuSmall(14, 9, 3);
    GuardedPlane<uint8_t> u(16, 10, 5, 8), v(16, 10, 6, 30), uSmall(7, 4, 7, 20), vSmall(7, 4, 8, 1);
    for (int y = 0; y < 10; ++y) {
        for (int x = 0; x < 16; ++x) {
            v.plane().at(x, y) = vu.vu.plane().at(2 * x, y);
            u.plane().at(x, y) = vu.vu.plane().at(2 * x + 1, y);
        }
    }
    GuardedPlane<uint8_t> luma(14, 9, 9, 2);
    // Copies of the NV21 descriptions, so sizes, format field and source luma stay the same. Only
    // the chroma planes and the output luma are redirected, each with its own pitch.
    __tag_PXFR_OFFSCREEN src = vu.image, dst = vuSmall.image;
    src.planes[1] = u.plane().data;
    src.planes[2] = v.plane().data;
    dst.planes[0] = luma.plane().data;
    dst.planes[1] = uSmall.plane().data;
    dst.planes[2] = vSmall.plane().data;
    src.pitches[1] = static_cast<int32_t>(u.plane().pitch);
    src.pitches[2] = static_cast<int32_t>(v.plane().pitch);
    dst.pitches[0] = static_cast<int32_t>(luma.plane().pitch);
    dst.pitches[1] = static_cast<int32_t>(uSmall.plane().pitch);
    dst.pitches[2] = static_cast<int32_t>(vSmall.plane().pitch);
    std::vector<uint32_t> scratch(3 * 14);
    ASSERT_EQ(qcvResizeI420Bilinear(scratch.data(), 12 * 14, &src, &dst), 0);
    ASSERT_EQ(qcvResizeNV21Bilinear(scratch.data(), 12 * 14, &vu.image, &vuSmall.image), 0);
    EXPECT_EQ(luma.pixels(), vuSmall.y.pixels());
    for (int y = 0; y < 4; ++y) {
        for (int x = 0; x < 7; ++x) {
            EXPECT_EQ(vSmall.plane().at(x, y), vuSmall.vu.plane().at(2 * x, y));
            EXPECT_EQ(uSmall.plane().at(x, y), vuSmall.vu.plane().at(2 * x + 1, y));
        }
    }
}

TEST(ResizeToI420, StepsThroughTheChromaFromTheCorner) {
    // 4 pairs in each of 3 rows; a pair's value tells its place.
    const int srcWidth = 8, srcHeight = 6, dstWidth = 5, dstHeight = 5;
    std::vector<uint8_t> luma(48, 77), vu(24), uv(48);
    for (int i = 0; i < 12; ++i) {
        vu[static_cast<size_t>(2 * i)] = static_cast<uint8_t>(100 + i);
        vu[static_cast<size_t>(2 * i + 1)] = static_cast<uint8_t>(i);
    }
    // LPI422H has as many chroma rows as luma rows and stores U before V, so both the row doubling
    // and the swapped order are needed to describe the same colours.
    for (int i = 0; i < 24; ++i) {  // the same chroma, every row twice
        const size_t from = static_cast<size_t>(i / 8 * 4 + i % 4);
        uv[static_cast<size_t>(2 * i)] = vu[2 * from + 1];
        uv[static_cast<size_t>(2 * i + 1)] = vu[2 * from];
    }
    std::vector<uint32_t> scratch(3 * dstWidth);
    std::vector<uint8_t> y(25), u(4), v(4), u2(4), v2(4);
    ASSERT_EQ(
        qcvResizeNV21ToI420Bilinear(scratch.data(), 54, luma.data(), 8, vu.data(), 8, srcWidth, srcHeight,
                                    y.data(), 5, u.data(), 2, v.data(), 2, dstWidth, dstHeight),
        0);
    EXPECT_EQ(y, std::vector<uint8_t>(25, 77));
    // Two columns from four step by 2, and two rows from three step by 1.5, cut to row 1, which
    // gives pairs 0, 2, 4 and 6. Sampling at centres would begin further in.
    EXPECT_EQ(u, (std::vector<uint8_t>{0, 2, 4, 6}));
    EXPECT_EQ(v, (std::vector<uint8_t>{100, 102, 104, 106}));
    ASSERT_EQ(
        qcvResizeLPI422HToI420Bilinear(scratch.data(), 50, luma.data(), 8, uv.data(), 8, srcWidth, srcHeight,
                                       y.data(), 5, u2.data(), 2, v2.data(), 2, dstWidth, dstHeight),
        0);
    // Six chroma rows make a step of 3, and row 3 repeats row 1 of the NV21 chroma, so the same
    // pairs come out.
    EXPECT_EQ(u2, (std::vector<uint8_t>{0, 2, 4, 6}));
    EXPECT_EQ(v2, v);
    // One byte less than the 54 accepted above has to be refused.
    EXPECT_EQ(
        qcvResizeNV21ToI420Bilinear(scratch.data(), 53, luma.data(), 8, vu.data(), 8, srcWidth, srcHeight,
                                    y.data(), 5, u.data(), 2, v.data(), 2, dstWidth, dstHeight),
        -2);
}

}  // namespace
}  // namespace tov
