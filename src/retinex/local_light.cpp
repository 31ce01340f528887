#include "retinex/local_light.h"

#include "imgproc/parallel/bands.h"
#include "retinex/low_pass.h"

namespace tov {
namespace {

struct Sampled {
    Plane<int16_t> mean, light, dark;
};

void sampleRow(const uint8_t* upper, const uint8_t* lower, int step, const std::array<int16_t, 256>& logs,
               bool firstPixelOnly, const Sampled& out, int y) {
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

}  // namespace

Status measureLight(PlatMemHandle memory, QcvParallelPool* pool, const LightImage& image,
                    const std::array<int16_t, 256>& logs, const LightStyle& style, int pyramidPercent,
                    LocalLight& out) {
    const int width = image.width / 2, height = image.height / 2;
    const int64_t size = int64_t{width} * height;
    out.pixels = Buf<int16_t>::alloc(3 * size, memory);
    const Buf<int16_t> lights = Buf<int16_t>::alloc(size, memory);
    if (!out.pixels || !lights) return Status::noMemory;
    const auto part = [&](int i) {
        return Plane<int16_t>{out.pixels.data() + i * size, width, height, ptrdiff_t{width} * 2};
    };
    out.mean = part(0);
    out.deviation = part(1);
    out.dark = part(2);

    const Plane<int16_t> light = lights.plane(width, height);
    forBands(pool, height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            sampleRow(image.luma.row(2 * y), image.luma.row(2 * y + 1), image.luma.step, logs,
                      style.firstPixelOnly, {out.mean, light, out.dark}, y);
        }
    });
    LightFading fading{pyramidPercent, pyramidPercent, 0};
    TOV_TRY(kdlPyramidFilter(memory, pool, light, fading));
    return kdlPyramidSmoothBlendYuvMT(memory, pool, light, out.mean, out.deviation, fading.share);
}

}  // namespace tov
