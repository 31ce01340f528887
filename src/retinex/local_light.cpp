/*
 * Turns a picture's luma into three planes with a value for each block: a mean of logarithms, a
 * deviation and the plain luma. measureLight samples the blocks in bands, smooths a temporary
 * light plane through the pyramid and blends it into the mean, which also yields the deviation.
 * LightRows then hands the planes out row by row, stretched where a block is larger than 2 x 2
 * pixels. It keeps a reference, so the LocalLight must outlive it.
 */
#include "retinex/local_light.h"

#include "imgproc/parallel/bands.h"
#include "retinex/low_pass.h"
#include "retinex/up_sample.h"

namespace tov {
namespace {

struct Sampled {
    Plane<int16_t> mean, light, dark;
};

// Without firstPixelOnly the rounded average of the four pixels takes the first one's place in a
// second average. For 100, 20, 20, 20 start is 40 and level (40 + 60 + 2) >> 2 = 25; with
// firstPixelOnly they are 100 and 40. Both stay within 0 to 255, so they can index logs.
void calcLocalMeanVar(const uint8_t* upper, const uint8_t* lower, int step,
                      const std::array<int16_t, 256>& logs, bool firstPixelOnly, const Sampled& out, int y) {
    int16_t *const mean = out.mean.row(y), *const light = out.light.row(y), *const dark = out.dark.row(y);
    for (int i = 0; i < out.mean.width; ++i, upper += 2 * step, lower += 2 * step) {
        const int first = upper[0], others = upper[step] + lower[0] + lower[step];
        const int start = firstPixelOnly ? first : (first + others + 2) >> 2;
        const int level = firstPixelOnly ? (first + others) >> 2 : (start + others + 2) >> 2;
        mean[i] = logs[static_cast<size_t>(start)];
        light[i] = logs[static_cast<size_t>(level)];
        dark[i] = static_cast<int16_t>(level);
    }
}

/// A block of several 2 x 2 pixels is measured at its first pixel and half-way on.
void sampleBlocks(const LightSamples& luma, const std::array<int16_t, 256>& logs, int lastColumn,
                  const LocalLight& out, Plane<int16_t> light, int y) {
    const int half = out.factor, top = 2 * half * std::min(y, out.lastRow);
    for (int i = 0; i < light.width; ++i) {
        // In a picture 10 pixels wide with blocks of 4, lastColumn is 1, so columns 1 and 2 both
        // read x = 4 and 6.
        const int x = 2 * half * std::min(i, lastColumn), first = luma.at(x, top);
        const int others = luma.at(x + half, top) + luma.at(x, top + half) + luma.at(x + half, top + half);
        const int level = (first + others) >> 2;
        out.mean.at(i, y) = logs[static_cast<size_t>(first)];
        light.at(i, y) = logs[static_cast<size_t>(level)];
        out.dark.at(i, y) = static_cast<int16_t>(level);
    }
}

}  // namespace

template <bool firstPixelOnly>
Status measureLight(QcvParallelPool* pool, const LightImage& image, const std::array<int16_t, 256>& logs,
                    LightBlocks blocks, int pyramidPercent, LocalLight& out) {
    const int shift = static_cast<int>(blocks), side = 1 << shift;
    if (std::min(image.width, image.height) < side) return Status::invalid;
    const int width = (image.width + side - 1) >> shift, height = (image.height + side - 1) >> shift;
    out.factor = side / 2;
    out.lastRow = (image.height >> shift) - 1;
    const int64_t size = int64_t{width} * height;
    out.pixels = Buf<int16_t>::alloc(3 * size);
    const Buf<int16_t> lights = Buf<int16_t>::alloc(size);
    if (!out.pixels || !lights) return Status::noMemory;
    // The three planes lie one after another in out.pixels, which owns them; the stride is in
    // bytes, two for each value.
    const auto part = [&](int i) {
        return Plane<int16_t>{out.pixels.data() + i * size, width, height, ptrdiff_t{width} * 2};
    };
    out.mean = part(0);
    out.deviation = part(1);
    out.dark = part(2);

    const Plane<int16_t> light = lights.plane(width, height);
    forBands(pool, height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            if (blocks != LightBlocks::of2) {
                sampleBlocks(image.luma, logs, (image.width >> shift) - 1, out, light, y);
                continue;
            }
            calcLocalMeanVar(image.luma.row(2 * y), image.luma.row(2 * y + 1), image.luma.step, logs,
                             firstPixelOnly, {out.mean, light, out.dark}, y);
        }
    });
    // With step 0 the percentage stays as it is: at 80 the share goes 922, 738, 590. The filter
    // leaves in fading the share that the last blend needs, so it has to run first.
    LightFading fading{pyramidPercent, pyramidPercent, 0};
    TOV_TRY(kdlPyramidFilter(pool, light, fading));
    return kdlPyramidSmoothBlendYuvMT(pool, light, out.mean, out.deviation, fading.share);
}

// The template's body is in this file, so both variants named in the header are instantiated here.
template decltype(measureLight<false>) measureLight<false>;
template decltype(measureLight<true>) measureLight<true>;

LightRows::LightRows(const LocalLight& light, int bands)
    : light_(light), length_(light.factor * light.mean.width) {
    if (light.factor > 1) rows_ = Buf<int16_t>::alloc(int64_t{3} * length_ * bands);
}

MeasuredRow LightRows::at(int pair, int band) const {
    if (light_.factor == 1) return {light_.mean.row(pair), light_.deviation.row(pair), light_.dark.row(pair)};
    // Each band has three rows of its own, so bands can work at the same time.
    int16_t* const out = rows_.data() + int64_t{3} * length_ * band;
    return {row(light_.mean, pair, out), row(light_.deviation, pair, out + length_),
            row(light_.dark, pair, out + 2 * length_)};
}

const int16_t* LightRows::row(Plane<const int16_t> plane, int pair, int16_t* out) const {
    return light_.factor == 2 ? upSampledRow<2>(plane, measured(pair), out)
                              : upSampledRow<4>(plane, measured(pair), out);
}

}  // namespace tov
