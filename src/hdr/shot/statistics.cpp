/*
 * Measures frames: histograms of 256 levels, grids with the means of blocks, and exposure values
 * worked out from a histogram and a table of light per level. Two ways of counting live side by
 * side: countSamples takes one pixel in 8 both ways, countAll takes every pixel, and the number of
 * pixels given to exposureValue has to fit the way used. Source lets the same templates read
 * planar and interleaved samples. A format that can't be read leaves cleared outputs, not old
 * values.
 */
#include "hdr/shot/statistics.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/shot/chroma_order.h"
#include "hdr/shot/context.h"
#include "imgproc/image/layout.h"

namespace tov {

// The cap holds only for frames with some light: `black` is returned as it is, so a caller can
// give black frames a value beyond `most`. With a cap of 16, all means under 55.04 end at 16. A
// pixel number of 0 counts as black, which also avoids the division.
double exposureValue(const uint32_t* histogram, const uint16_t* light, double pixels, double black,
                     double most) {
    double sum = 0;
    for (int i = 0; i < 256; ++i) sum += static_cast<double>(histogram[i]) * light[i];
    const double mean = pixels > 0 ? sum / pixels : 0;
    return mean > 0 ? std::min(880.64 / mean, most) : black;
}

// The limit equals the value for black, so no frame with light can measure higher than a black
// one.
double comparableExposure(const uint32_t* histogram, const uint16_t* light, double pixels) {
    constexpr double kBlack = 1e6;  // in 1/1024 it's still an int32_t
    return exposureValue(histogram, light, pixels, kBlack, kBlack);
}

// With `few` 4 and counts of 3 and 5 at levels 0 and 1, the sum first passes at level 1. The test
// is strict, so `few` 0 finds the first level in use.
int shadowLevel(const uint32_t* histogram, int64_t few) {
    int64_t sum = 0;
    for (int level = 0; level < 256; ++level)
        if ((sum += histogram[level]) > few) return level;
    return 0;
}
int highlightLevel(const uint32_t* histogram, int64_t few) {
    int64_t sum = 0;
    for (int level = 255; level >= 0; --level)
        if ((sum += histogram[level]) > few) return level;
    return 0;
}

namespace {

// Black frames get 32, above the cap of 16, and so stay distinct from frames that are merely very
// dark.
constexpr double kMostExposure = 16, kBlackFrame = 32, kNoLimit = 1e300;

/// Samples of one kind, taken from bare planes.
struct Source {
    const uint8_t* data = nullptr;
    ptrdiff_t pitch = 0;
    Samples samples{};

    // Takes picture coordinates, which `samples` turns into a row and a byte offset. Nothing is
    // checked: a default Source has no data and must not be called.
    int operator()(int x, int y) const { return data[samples.row(y) * pitch + samples.column(x)]; }
};

/// Rounded means of the samples of every block of 32 x 32 pixels. One that reaches outside repeats the one
/// before it; the first one takes the samples that it has.
template <class Sample>
void blockMeans(int width, int height, uint16_t* grid, int cols, int rows, const Sample& sample) {
    const auto mean = [&](int bx, int by) {
        int sum = 0, count = 0;
        const int endX = std::min(width, (bx + 1) * kStatBlock),
                  endY = std::min(height, (by + 1) * kStatBlock);
        for (int y = by * kStatBlock; y < endY; y += kSampleStep)
            for (int x = bx * kStatBlock; x < endX; x += kSampleStep, ++count) sum += sample(x, y);
        // A full block has 4 x 4 = 16 samples, and half the count is added to round. A block
        // without samples gives 0.
        return count ? (sum + count / 2) / count : 0;
    };
    for (int by = 0; by < rows; ++by)
        for (int bx = 0; bx < cols; ++bx) {
            uint16_t* const out = grid + int64_t{by} * cols + bx;
            // The copies read results written earlier, so blocks have to be filled row by row from
            // the left. At height 100 the fourth row would end at 128 and repeats the third.
            if (by > 0 && (by + 1) * kStatBlock > height) {
                *out = out[-cols];
            } else if (bx > 0 && (bx + 1) * kStatBlock > width) {
                *out = out[-1];
            } else {
                *out = static_cast<uint16_t>(mean(bx, by));
            }
        }
}

template <class Sample>
void countSamples(int width, int height, uint32_t* histogram, const Sample& sample) {
    std::fill_n(histogram, 256, 0u);
    for (int y = 0; y < height; y += kSampleStep)
        for (int x = 0; x < width; x += kSampleStep) ++histogram[sample(x, y)];
}

double sampledExposure(const uint32_t* histogram, const uint16_t* light, int width, int height, double black,
                       double most) {
    // The histogram holds one pixel in 64, so the area is divided to match: 640 x 480 gives 4800.
    return exposureValue(histogram, light, static_cast<double>(width) * height / 64, black, most);
}

// Fills the histogram before the exposure is taken from it; the grid is optional and skipped when
// null. Black frames get 1 here, and dark ones have no practical limit.
double measure(uint32_t* histogram, const uint16_t* light, const Source& luma, int width, int height,
               uint16_t* grid, int cols, int rows) {
    countSamples(width, height, histogram, luma);
    if (grid) blockMeans(width, height, grid, cols, rows, luma);
    return sampledExposure(histogram, light, width, height, 1, kNoLimit);
}

void chromaMeans(const uint8_t* const (&planes)[3], const int32_t (&pitches)[3], int width, int height,
                 uint32_t format, uint16_t* outA, uint16_t* outB, int cols, int rows) {
    const Layout* const layout = layoutOf(format);
    // Cleared first, as unknown formats and those without chroma return below with nothing
    // measured.
    std::fill_n(outA, int64_t{cols} * rows, uint16_t{0});
    std::fill_n(outB, int64_t{cols} * rows, uint16_t{0});
    if (!layout || !layout->u) return;
    const auto [first, second] = chromaInOrder(*layout);
    const auto source = [&](const Samples& s) { return Source{planes[s.plane], pitches[s.plane], s}; };
    // Where rows or columns share colours, an odd last one has none.
    width = width >> first.shiftX << first.shiftX;
    height = height >> first.shiftY << first.shiftY;
    blockMeans(width, height, outA, cols, rows, source(first));
    blockMeans(width, height, outB, cols, rows, source(second));
}

// When `known` is false the histogram ends empty, the result is still TOV_OK, and `level` is never
// called, so it may rely on a readable image. Levels index the histogram directly and must lie in
// 0 to 255.
template <class Level>
int32_t countAll(const __tag_PXFR_OFFSCREEN* image, uint32_t* histogram, bool known, const Level& level) {
    if (!image || !histogram) return TOV_INVALID;
    std::fill_n(histogram, 256, 0u);
    if (!known) return TOV_OK;
    for (int y = 0; y < image->height; ++y)
        for (int x = 0; x < image->width; ++x) ++histogram[level(x, y)];
    return TOV_OK;
}

constexpr Samples kLuma8 = {0, 0, 1}, kLumaYuyv = {0, 0, 2};

}  // namespace
}  // namespace tov

using namespace tov;

// Counts only formats with luma of one byte a sample; others give an empty histogram and TOV_OK. A
// null image gets no layout and is turned down by countAll.
int32_t KME_CalHistogram(PlatMemHandle, const __tag_PXFR_OFFSCREEN* image, uint32_t* hist) {
    const Layout* const layout = image ? layoutOf(image->format) : nullptr;
    const bool known = layout && layout->y && layout->bytes == 1;
    const Source luma =
        known ? Source{image->planes[0], withPitches(*image, *layout).pitches[0], layout->y} : Source{};
    return countAll(image, hist, known, luma);
}

int32_t KME_CalHistogramShort(PlatMemHandle, const __tag_PXFR_OFFSCREEN* image, uint32_t* hist,
                              int32_t bits) {
    // Drops the bits beyond 8: with 10 bits, 1023 becomes 255. Samples of fewer than 8 bits aren't
    // scaled up, and the clamp catches negative or too large ones.
    const int shift = std::max(bits - 8, 0);
    return countAll(image, hist, true, [&](int x, int y) {
        const auto* row = reinterpret_cast<const int16_t*>(image->planes[0] + int64_t{y} * image->pitches[0]);
        return clampU8(row[x] >> shift);
    });
}

int32_t KME_CalHistogramBayer(PlatMemHandle, const __tag_PXFR_OFFSCREEN* image, uint32_t* hist) {
    const bool known = image && image->planes[0] && image->planes[1];
    return countAll(image, hist, known, [&](int x, int y) {
        const int64_t at = int64_t{y} * image->pitches[0] + x;
        // Keeps the upper eight of ten bits: 2 in the first plane and 100 in the second make 612,
        // and 128 | 25 = 153 is 612 / 4.
        return (image->planes[0][at] & 3) << 6 | image->planes[1][at] >> 2;
    });
}

int32_t KME_CalHighlightShadow(const __tag_PXFR_OFFSCREEN* image, const uint32_t* hist, int32_t* highlight,
                               int32_t* shadow) {
    // The limit comes from the full area, so the histogram must count every pixel, as countAll
    // does. An image of 4000 x 3000 gives 2929.
    const int64_t few = int64_t{image->width} * image->height / 4096;
    *shadow = shadowLevel(hist, few);
    *highlight = highlightLevel(hist, few);
    return TOV_OK;
}

int32_t KME_CalHighlightShadowPercent(const __tag_PXFR_OFFSCREEN* image, const uint32_t* hist,
                                      int32_t* highlightPercent, int32_t* shadowPercent) {
    const int64_t pixels = std::max<int64_t>(int64_t{image->width} * image->height, 1);
    // Sums the levels from `first` up to but without `end` and rounds down: 1999 of 100000 pixels
    // give 1. The minimum of one pixel above keeps the division valid for an empty image.
    const auto percent = [&](int first, int end) {
        int64_t sum = 0;
        for (int i = first; i < end; ++i) sum += hist[i];
        return static_cast<int32_t>(100 * sum / pixels);
    };
    *shadowPercent = percent(0, 32);
    *highlightPercent = percent(192, 256);
    return TOV_OK;
}

// Fills a pair of histograms for each of three frames. One reference frame decides for all three
// which places are skipped, so every histogram ends with the same total.
void KME_CalUVHist(PlatMemHandle, const KmeExpContext* context, uint32_t* const* histA,
                   uint32_t* const* histB, const uint8_t* const* framePlanes, const uint8_t* const* chromaA,
                   const uint8_t* const* chromaB, int32_t w, int32_t h, int32_t pitchY, int32_t pitchA,
                   int32_t pitchB, uint32_t format) {
    constexpr int kBright = 240;  // colours are lost there
    for (int k = 0; k < 3; ++k) {
        std::fill_n(histA[k], 256, 0u);
        std::fill_n(histB[k], 256, 0u);
    }
    const Layout* const layout = layoutOf(format);
    if (!layout || !layout->u) return;
    const auto [first, second] = chromaInOrder(*layout);
    const Source reference = {framePlanes[context->exposures.evSmallestIndex], pitchY, layout->y};
    const auto source = [&](const Samples& s, int k) {
        // Samples in plane 0 share the frame's own data and pitch; the others take the data and
        // pitch that go with their plane.
        const uint8_t* const data = s.plane == 0 ? framePlanes[k] : s.plane == 1 ? chromaA[k] : chromaB[k];
        return Source{data, s.plane == 0 ? pitchY : s.plane == 1 ? pitchA : pitchB, s};
    };
    for (int k = 0; k < 3; ++k) {
        const Source a = source(first, k), b = source(second, k);
        // Where rows or columns share colours, an odd last one has none.
        for (int y = 0; first.row(y) < first.row(h); y += kSampleStep)
            for (int x = 0; first.column(x) < first.column(w); x += kSampleStep) {
                if (reference(x, y) >= kBright) continue;
                ++histA[k][a(x, y)];
                ++histB[k][b(x, y)];
            }
    }
}

// The block counts are rounded up, so width 100 needs room for 4 columns in both outputs. An
// unknown format keeps its pitches as they are, since chromaMeans then only clears the grids.
void KME_CalUVAverage(const KmeExpContext*, const __tag_PXFR_OFFSCREEN* frames, int32_t frameIndex,
                      uint16_t* outA, uint16_t* outB) {
    const Layout* const layout = layoutOf(frames[frameIndex].format);
    const __tag_PXFR_OFFSCREEN f = layout ? withPitches(frames[frameIndex], *layout) : frames[frameIndex];
    chromaMeans({f.planes[0], f.planes[1], f.planes[2]}, {f.pitches[0], f.pitches[1], f.pitches[2]}, f.width,
                f.height, f.format, outA, outB, (f.width + kStatBlock - 1) / kStatBlock,
                (f.height + kStatBlock - 1) / kStatBlock);
}

void KME_CalNormalUVAverage(PlatMemHandle, const uint8_t* const* planes0, const uint8_t* const* planes1,
                            const uint8_t* const* planes2, int32_t w, int32_t h, int32_t pitch0,
                            int32_t pitch1, int32_t pitch2, uint32_t format, uint16_t* outA, uint16_t* outB,
                            int32_t cols, int32_t rows, int32_t frameIndex) {
    // An array of planes may be null when the layout doesn't use it: the null pointer made here is
    // then not read.
    const auto plane = [=](const uint8_t* const* planes) { return planes ? planes[frameIndex] : nullptr; };
    chromaMeans({plane(planes0), plane(planes1), plane(planes2)}, {pitch0, pitch1, pitch2}, w, h, format,
                outA, outB, cols, rows);
}

// Black frames measure 1 and the result isn't capped, unlike that of KME_CalEVAndYAverage.
double KME_CalExposureValueYUYVAndAverage(PlatMemHandle, uint32_t* hist, const uint16_t* table,
                                          const uint8_t* plane, int32_t w, int32_t h, int32_t pitch,
                                          uint16_t* grid, int32_t cols, int32_t rows) {
    return measure(hist, table, {plane, pitch, kLumaYuyv}, w, h, grid, cols, rows);
}
double KME_CalExposureValueYPlaneAndAverage(PlatMemHandle, uint32_t* hist, const uint16_t* table,
                                            const uint8_t* plane, int32_t w, int32_t h, int32_t pitch,
                                            uint16_t* grid, int32_t cols, int32_t rows) {
    return measure(hist, table, {plane, pitch, kLuma8}, w, h, grid, cols, rows);
}
double KME_CalExposureValueYUYV(PlatMemHandle, uint32_t* hist, const uint16_t* table, const uint8_t* plane,
                                int32_t w, int32_t h, int32_t pitch) {
    return measure(hist, table, {plane, pitch, kLumaYuyv}, w, h, nullptr, 0, 0);
}

double KME_CalEVAndYAverage(KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames, int32_t frameIndex,
                            const uint16_t* table) {
    const __tag_PXFR_OFFSCREEN& f = frames[frameIndex];
    const Layout* const layout = layoutOf(f.format);
    uint32_t* const hist = context->exposures.frameHistograms[0][static_cast<size_t>(frameIndex)].data();
    uint16_t* const grid = context->blocks.blockGrid(frameIndex);
    std::fill_n(hist, 256, 0u);
    std::fill_n(grid, int64_t{context->blocks.blockCols} * context->blocks.blockRows, uint16_t{0});
    // A format without chroma is answered like a black frame, with histogram and grid left at
    // zero.
    if (!layout || !layout->u) return kBlackFrame;
    const Source luma = {f.planes[0], withPitches(f, *layout).pitches[0], layout->y};
    measure(hist, table, luma, f.width, f.height, grid, context->blocks.blockCols, context->blocks.blockRows);
    // Worked out again from the histogram that measure filled, as its own result has neither the
    // cap of 16 nor the 32 for black frames.
    return sampledExposure(hist, table, f.width, f.height, kBlackFrame, kMostExposure);
}

// Counts every pixel and uses blocks of 4 x 4. Only TOV_I444 is measured, with one pitch for its
// three planes; other formats are answered like a black frame.
double KME_CalEVAndYAverageSmall(KmeExpContext* context, const __tag_PXFR_OFFSCREEN* image, uint32_t* hist,
                                 int32_t frameIndex, const uint16_t* table) {
    constexpr int kBlock = 4;
    const int cols = context->blocks.blockCols, rows = context->blocks.blockRows;
    uint16_t* const grid = context->blocks.blockGrid(frameIndex);
    std::fill_n(hist, 256, 0u);
    std::fill_n(grid, int64_t{cols} * rows, uint16_t{0});
    if (image->format != TOV_I444) return kBlackFrame;
    const auto row = [&](int p, int y) { return image->planes[p] + int64_t{y} * image->pitches[0]; };
    const int fullCols = std::min(image->width / kBlock, cols),
              fullRows = std::min(image->height / kBlock, rows);
    for (int y = 0; y < image->height; ++y)
        for (int x = 0; x < image->width; ++x) ++hist[row(0, y)[x]];
    for (int by = 0; by < fullRows; ++by)
        for (int bx = 0; bx < fullCols; ++bx) {
            // Starts at 8, half of 16, to round the mean. Each pixel adds half its colour distance
            // to its luma: 100, 140, 121 give 100 + ((12 + 7 + 1) >> 1) = 110, so a block can
            // reach 383.
            int sum = kBlock * kBlock / 2;
            for (int y = by * kBlock; y < (by + 1) * kBlock; ++y)
                for (int x = bx * kBlock; x < (bx + 1) * kBlock; ++x)
                    sum += row(0, y)[x] +
                           ((std::abs(row(1, y)[x] - 128) + std::abs(row(2, y)[x] - 128) + 1) >> 1);
            grid[int64_t{by} * cols + bx] = static_cast<uint16_t>(sum / (kBlock * kBlock));
        }
    // Columns and then rows that the image doesn't fill repeat their neighbour; rows come last so
    // that they copy finished ones. Row 0 has nothing above it, so copying starts at 1 or later,
    // and without a full block the grid stays zero.
    for (int by = 0; by < fullRows && fullCols > 0; ++by)
        for (int bx = fullCols; bx < cols; ++bx)
            grid[int64_t{by} * cols + bx] = grid[int64_t{by} * cols + bx - 1];
    for (int by = std::max(fullRows, 1); by < rows; ++by)
        std::copy_n(grid + int64_t{by - 1} * cols, cols, grid + int64_t{by} * cols);
    // Every pixel was counted here, so the full area divides, not a 64th of it.
    return exposureValue(hist, table, static_cast<double>(image->width) * image->height, kBlackFrame,
                         kMostExposure);
}
