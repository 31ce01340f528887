#include "mat/tone.h"

#include <gtest/gtest.h>

#include <numeric>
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
        toneMatchLut(reference, target);
        EXPECT_NEAR(mean(target), mean(reference), 6) << gain;
        target = picture(gain);
        histogramMatch(reference, target);
        EXPECT_NEAR(mean(target), mean(reference), 3) << gain;
    }
    EXPECT_EQ(pixels(reference), pixels(picture(1)));
}

TEST(Tone, LeavesNearMeansAlone) {
    const struct {
        int target;
        bool changes;
    } cases[] = {{97, false}, {96, true}, {105, false}, {106, true}};
    for (const auto& c : cases) {
        ImageMat target = flat(c.target);
        toneMatchLut(flat(101), target);
        EXPECT_EQ(mean(target) != c.target, c.changes) << c.target;
    }
}

TEST(Tone, MeasuresTheWindowAndChangesTheWhole) {
    ImageMat target = flat(50);
    for (int y = 0; y < 20; ++y) std::fill_n(target.row(y), 80, uint8_t{120});
    const auto before = pixels(target);
    toneMatchMatrices(flat(120), target, {0, 0, 80, 20});  // alike
    EXPECT_EQ(pixels(target), before);
    for (const MatRect outside : {MatRect{70, 0, 20, 20}, {-1, 0, 5, 5}, {0, 0, 0, 5}, {0, 50, 80, 11}}) {
        toneMatchMatrices(flat(120), target, outside);
        EXPECT_EQ(pixels(target), before);
    }
    toneMatchMatrices(flat(120), target, {0, 20, 80, 40});
    EXPECT_GT(target.row(0)[0], 120);
    EXPECT_NEAR(target.row(59)[79], 120, 8);
}

TEST(Tone, ChangesSpansOnly) {
    ImageMat target = picture(0.5);
    std::vector<RowSpan> spans(60, RowSpan{10, 30});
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
    EXPECT_EQ(toneGammaLut(1.0, 224)[77], 77);
    EXPECT_EQ(toneGammaLut(1.6, 224)[223], 254);
    EXPECT_EQ(toneGammaLut(1.6, 224)[224], 255);
    EXPECT_EQ(toneGammaLut(1.6, 224)[255], 255);
    EXPECT_EQ(gammaLut(2.0f)[128], 64);
    EXPECT_EQ(gammaLut(2.0f)[255], 255);
}

}  // namespace
}  // namespace tov
