/*
 * Holds blurs, edge filters, a mirrored border and tone matching against results that can be
 * worked out by hand. The blurs are recomputed pixel by pixel as a plain two-dimensional
 * convolution; the other inputs are ramps, a single step, four numbers and a pattern of known
 * mean. The tests share no state, so they can run in any order.
 */
#include "engine/mat/smooth.h"

#include <functional>

#include "engine/mat/borders.h"
#include "engine/mat/edges.h"
#include "engine/mat/image_mat.h"
#include "engine/mat/tone.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Smooth, EqualsItsKernel) {
    const struct {
        Status (*blur)(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>);
        std::vector<int> weights;
        int rows;            // border mode of rows
        bool centreColumns;  // a column outside counts as the middle one
    } cases[] = {{blur3Tap, {1, 2, 1}, kBorderReplicate, false},
                 {blur5Tap, {1, 4, 6, 4, 1}, kBorderReplicate, false},
                 {blur7Tap, {8, 28, 56, 72, 56, 28, 8}, kBorderReplicate, true},
                 {mean3x3Band, {1, 1, 1}, kBorderReflect101, false}};
    for (const auto& c : cases) {
        const int taps = static_cast<int>(c.weights.size()), radius = taps / 2;
        for (const test::Size s : test::kTrickySizes) {
            if (s.width < taps || s.height < taps) continue;
            GuardedPlane<uint8_t> src(s.width, s.height);
            test::expectSameHoweverCut([&](QcvParallelPool* pool, int) {
                GuardedPlane<uint8_t> dst(s.width, s.height, 2);
                EXPECT_EQ(c.blur(pool, src, dst), Status::ok);
                for (int y = 0; y < s.height; ++y) {
                    for (int x = 0; x < s.width; ++x) {
                        int sum = 0, total = 0;
                        // One index walks the square kernel: the remainder picks the column and
                        // the quotient the row. With 3 taps, i = 5 is one column to the right in
                        // the middle row.
                        for (int i = 0; i < taps * taps; ++i) {
                            const int at = x + i % taps - radius;
                            // Only the 7-tap blur takes x itself for a column outside: at x = 1
                            // the two columns beyond the left border count as column 1, not as
                            // column 0.
                            const int column = c.centreColumns ? (at < 0 || at >= s.width ? x : at)
                                                               : borderInterpolate(at, s.width, c.rows);
                            const int w = c.weights[static_cast<size_t>(i % taps)] *
                                          c.weights[static_cast<size_t>(i / taps)];
                            sum += w * src.plane().at(column, borderInterpolate(y + i / taps - radius,
                                                                                s.height, c.rows));
                            total += w;
                        }
                        // Rounds halves up without leaving integers: with a total of 16, a sum of
                        // 24 is 1.5 and gives (48 + 16) / 32 = 2.
                        EXPECT_EQ(dst.plane().at(x, y), (2 * sum + total) / (2 * total))
                            << taps << " taps at " << x << ", " << y;
                    }
                }
                return dst.pixels();
            });
        }
    }
}

TEST(Edges, RampsHaveTheirSlope) {
    GuardedPlane<uint8_t> across(300, 9), down(300, 9, 2), out(300, 9, 3);
    GuardedPlane<int16_t> d(300, 9, 4);
    for (int y = 0; y < 9; ++y) {
        for (int x = 0; x < 300; ++x) {
            across.plane().at(x, y) = static_cast<uint8_t>(x % 200);
            down.plane().at(x, y) = static_cast<uint8_t>(3 * y);
        }
    }
    test::Pool pool;
    sobelDx(pool, across, d);
    EXPECT_EQ(d.plane().at(0, 4), 0);
    // Columns 49 and 51 differ by 2, and Sobel weighs three rows with 1, 2 and 1, so the slope is
    // 2 * 4 = 8. Scharr's 3, 10 and 3 give 2 * 16 = 32 below.
    EXPECT_EQ(d.plane().at(50, 0), 8);
    scharrDx(pool, across, d);
    EXPECT_EQ(d.plane().at(50, 8), 32);
    sobelDy(pool, down, d);
    EXPECT_EQ(d.plane().at(0, 4), 24);
    EXPECT_EQ(d.plane().at(299, 4), 24);
    // The top row must come out flat; repeating row 0 above the image would give 3 * 4 = 12 here.
    EXPECT_EQ(d.plane().at(50, 0), 0);
    edgeGradientThreshold(pool, across, out, 8, 48);
    EXPECT_EQ(out.plane().at(0, 4), 48);
    for (int x = 1; x < 199; ++x) ASSERT_EQ(out.plane().at(x, 4), 8) << x;
    EXPECT_EQ(out.plane().at(200, 4), 48);  // where the ramp starts again
    edgeGradientThreshold2(pool, down, out, 25, 48);
    EXPECT_EQ(out.plane().at(7, 4), 0);
    edgeGradientThreshold2(pool, down, out, 3, 20);
    EXPECT_EQ(out.plane().at(256, 4), 20);
}

TEST(Edges, AStepIsOneColumn) {
    // With a 3 x 3 Sobel, a step of 5 has a slope of 20, above the lower limit of 10 but not the
    // upper one of 30, so nothing may be found. A step of 10 has 40 and must be.
    for (const auto& [height, found] : {std::pair{0, false}, {5, false}, {10, true}, {200, true}}) {
        GuardedPlane<uint8_t> src(40, 20), dst(40, 20, 2);
        for (int y = 0; y < 20; ++y) {
            for (int x = 0; x < 40; ++x) src.plane().at(x, y) = static_cast<uint8_t>(x < 17 ? 0 : height);
        }
        test::Pool pool;
        for (int bandCount = 1; bandCount <= 8; ++bandCount) {
            for (const bool squared : {false, true}) {
                ASSERT_EQ(edgeDetect(pool, bandCount, src, dst, squared, 10, 30), Status::ok);
                for (int y = 0; y < 20; ++y) {
                    // Columns 16 and 17 see the same slope, one on either side of the step, so
                    // just one of them may remain, and it has to be the left one for every band
                    // count.
                    for (int x = 0; x < 40; ++x)
                        ASSERT_EQ(dst.plane().at(x, y), found && x == 16 ? 255 : 0) << x;
                }
            }
        }
    }
}

TEST(Borders, MirrorInBothDirections) {
    GuardedPlane<uint8_t> src(2, 2), dst(4, 4, 2);
    for (int i = 0; i < 4; ++i) src.plane().at(i % 2, i / 2) = static_cast<uint8_t>(i);
    copyWithReflectBorder8(src, dst, 1, 1);
    EXPECT_EQ(dst.pixels(), (std::vector<uint8_t>{3, 2, 3, 2, 1, 0, 1, 0, 3, 2, 3, 2, 1, 0, 1, 0}));
}

TEST(Tone, BringsTheMeansTogether) {
    const auto make = [](double gain) {
        ImageMat m;
        matCreate(m, 60, 80, kU8);
        // 37 and 200 have no common factor, so 200 pixels in a row take each level from 20 to 219
        // once; the mean is 119.5 at gain 1. At 1.15 the highest level is 251, still within a
        // byte.
        for (int i = 0; i < 60 * 80; ++i) m.data[i] = static_cast<uint8_t>((i * 37 % 200 + 20) * gain);
        return m;
    };
    const auto mean = [](const ImageMat& m) {
        double sum = 0;
        for (int i = 0; i < m.rows * m.cols; ++i) sum += m.data[i];
        return sum / (m.rows * m.cols);
    };
    const ImageMat reference = make(1);
    for (const double gain : {0.5, 0.8, 1.15}) {
        ImageMat target = make(gain);
        toneMatchLut(reference, target);
        EXPECT_NEAR(mean(target), mean(reference), 6) << gain;
    }
    ImageMat target = make(0.97);  // alike already
    toneMatchLut(reference, target);
    EXPECT_EQ(mean(target), mean(make(0.97)));
    target = make(0.5);
    toneMatchMatrices(reference, target, {70, 0, 20, 20});  // not inside
    EXPECT_EQ(mean(target), mean(make(0.5)));

    std::vector<RowSpan> spans(60, RowSpan{10, 30});
    toneMatchApply(reference, target, spans.data(), spans.data());
    // The target still has the mean of make(0.5), as the call above left it alone. Column 9, just
    // before the span, must stay as made; column 10, the first inside, must not.
    EXPECT_EQ(target.row(5)[9], make(0.5).row(5)[9]);
    EXPECT_NE(target.row(5)[10], make(0.5).row(5)[10]);
    EXPECT_EQ(toneGammaLut(1.0, 224)[77], 77);
    EXPECT_EQ(toneGammaLut(1.6, 224)[224], 255);
}

}  // namespace
}  // namespace tov
