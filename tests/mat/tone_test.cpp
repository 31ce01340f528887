/*
 * Checks that tone matching brings the brightness of a target to that of a reference, by means, by
 * single table entries and by the curves themselves. The matching calls change the target in
 * place, so the tests build a fresh one for each run or keep the old pixels for comparison. The
 * images are simple enough for their means and contents to be known beforehand.
 */
#include "mat/tone.h"

#include <gtest/gtest.h>

#include <array>
#include <numeric>
#include <utility>
#include <vector>

namespace tov {
namespace {

ImageMat flat(int value, int rows = 60, int cols = 80) {
    ImageMat m;
    matCreate(m, rows, cols, kU8);
    matSetTo(m, {{static_cast<double>(value)}});
    return m;
}

/// Many values, brighter or darker by a factor.
ImageMat picture(double gain) {
    ImageMat m = flat(0);
    // 37 and 200 have no common factor, so each value from 20 to 219 comes 24 times in the 4800
    // pixels. At the largest gain used, 1.15, 219 becomes 251, which still fits a byte.
    for (int i = 0; i < 60 * 80; ++i) m.data[i] = static_cast<uint8_t>((i * 37 % 200 + 20) * gain);
    return m;
}

std::vector<uint8_t> pixels(const ImageMat& m) { return {m.data, m.data + m.total()}; }

double mean(const ImageMat& m) {
    const auto p = pixels(m);
    return std::accumulate(p.begin(), p.end(), 0.0) / static_cast<double>(p.size());
}

TEST(Tone, BringsTheMeansTogether) {
    const ImageMat reference = picture(1);
    for (const double gain : {0.5, 0.8, 1.15}) {
        ImageMat target = picture(gain);
        toneMatchLut(nullptr, reference, target);
        EXPECT_NEAR(mean(target), mean(reference), 6) << gain;
        target = picture(gain);
        histogramMatch(reference, target);
        EXPECT_NEAR(mean(target), mean(reference), 3) << gain;
    }
    EXPECT_EQ(pixels(reference), pixels(picture(1)));
}

/// Rows that hold every value once, and then 0.
ImageMat ramp(int cols) {
    ImageMat m = flat(0, 4, cols);
    // Needs at least 256 columns; those after that keep the 0 from flat.
    for (int y = 0; y < 4; ++y) std::iota(m.row(y), m.row(y) + 256, uint8_t{0});
    return m;
}

// Column v of a ramp held v, so after toning it shows what v was mapped to.
void expectTable(const ImageMat& toned, std::array<int, 8> expected) {
    constexpr int kValues[] = {1, 4, 27, 36, 107, 201, 250, 254};
    for (size_t i = 0; i < 8; ++i) EXPECT_EQ(toned.row(1)[kValues[i]], expected[i]) << kValues[i];
}

/// The curves, how finely they are searched, and how they are smoothed, all count.
TEST(Tone, GivesEachValueItsPlaceOnTheCurve) {
    ImageMat dark = ramp(256), bright = ramp(256);
    toneMatchLut(nullptr, flat(164), dark);
    expectTable(dark, {3, 10, 58, 74, 161, 229, 254, 255});
    toneMatchLut(nullptr, flat(95), bright);
    expectTable(bright, {0, 0, 6, 10, 61, 172, 246, 253});

    // A target that begins with its row is measured as far as the reference goes.
    const std::vector<RowSpan> whole(4, RowSpan{0, 300}), first(4, RowSpan{0, 256}),
        later(4, RowSpan{1, 256});
    for (const auto& [spans, expected] :
         {std::pair{&first, std::array<int, 8>{9, 24, 96, 114, 191, 238, 254, 255}},
          {&later, {3, 9, 52, 68, 155, 227, 254, 255}}}) {
        ImageMat target = ramp(300);
        // With first, all 300 columns are measured, 44 zeros included: 32640 / 300 = 108.8. With
        // later, only its own 255 are, at a mean of 128, so the lift towards 160 is smaller: 107
        // becomes 155 and not 191.
        toneMatchApply(flat(160, 4, 300), target, whole.data(), spans->data());
        expectTable(target, expected);
    }
}

TEST(Tone, LeavesNearMeansAlone) {
    // A difference of 4 from 101 is left alone, and one of 5 is corrected.
    const struct {
        int target;
        bool changes;
    } cases[] = {{97, false}, {96, true}, {105, false}, {106, true}};
    for (const auto& c : cases) {
        ImageMat target = flat(c.target);
        toneMatchLut(nullptr, flat(101), target);
        EXPECT_EQ(mean(target) != c.target, c.changes) << c.target;
    }
}

TEST(Tone, MeasuresTheWindowAndChangesTheWhole) {
    ImageMat target = flat(50);
    for (int y = 0; y < 20; ++y) std::fill_n(target.row(y), 80, uint8_t{120});
    const auto before = pixels(target);
    toneMatchMatrices(nullptr, flat(120), target, {0, 0, 80, 20});  // alike
    EXPECT_EQ(pixels(target), before);
    // Each rectangle is empty or leaves the 80 x 60 image: 70 + 20 = 90 columns, a start at -1, a
    // width of 0, 50 + 11 = 61 rows.
    for (const MatRect outside : {MatRect{70, 0, 20, 20}, {-1, 0, 5, 5}, {0, 0, 0, 5}, {0, 50, 80, 11}}) {
        toneMatchMatrices(nullptr, flat(120), target, outside);
        EXPECT_EQ(pixels(target), before);
    }
    toneMatchMatrices(nullptr, flat(120), target, {0, 20, 80, 40});
    // The window holds only 50, yet row 0, which lies outside it, is brightened as well.
    EXPECT_GT(target.row(0)[0], 120);
    EXPECT_NEAR(target.row(59)[79], 120, 8);
}

TEST(Tone, ChangesSpansOnly) {
    ImageMat target = picture(0.5);
    std::vector<RowSpan> spans(60, RowSpan{10, 30});
    // A default span counts as empty, so this row must not be brightened.
    spans[7] = {};
    toneMatchApply(picture(1), target, spans.data(), spans.data());
    const ImageMat before = picture(0.5);
    for (int y = 0; y < 60; ++y) {
        for (int x = 0; x < 80; ++x) {
            const bool inside = y != 7 && x >= 10 && x < 30;
            ASSERT_EQ(target.row(y)[x] > before.row(y)[x], inside) << x << ", " << y;
        }
    }
}

TEST(Tone, CurvesReachTheirWhitePoint) {
    // With a gamma of 1 the white point doesn't stretch the values: 77 * 255 / 224 would be 88.
    EXPECT_EQ(toneGammaLut(1.0, 224)[77], 77);
    EXPECT_EQ(toneGammaLut(1.6, 224)[223], 254);
    EXPECT_EQ(toneGammaLut(1.6, 224)[224], 255);
    EXPECT_EQ(toneGammaLut(1.6, 224)[255], 255);
    // 255 * (128 / 255) squared is 64.25.
    EXPECT_EQ(gammaLut(2.0f)[128], 64);
    EXPECT_EQ(gammaLut(2.0f)[255], 255);
}

}  // namespace
}  // namespace tov
