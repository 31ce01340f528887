// The enhancer for packed colour, which measures and changes every pixel by itself.
#include "base/numeric.h"
#include "mat/map_pixels.h"
#include "retinex/enhance.h"
#include "retinex/low_pass.h"

namespace tov {
namespace {

constexpr int kTarget = 97;  ///< the luma that all pictures aim for

struct ColourPass {
    const LightGains& gains;
    int base;

    // Expects the filtered planes from kdlRetinexEnhance_BGR24. A deviation must lie in 0 to 6143,
    // because half of it indexes a table of 3072 entries.
    void enhanceRow(uint8_t* p, const int16_t* mean, const int16_t* deviation, int width) const {
        for (int x = 0; x < width; ++x, p += 3) {
            const int log = kdl_log_table()[p[1]];  // green stands for the light
            const int divisor = KdlDivTable()[static_cast<size_t>(deviation[x] >> 1)];
            // The detail, log minus mean, is scaled in 1024ths: a deviation of 672 gives 344064 /
            // 336 = 1024 and leaves a detail of 100 at 100, while 336 gives 2048 and doubles it.
            const int gain = gains[(base - log + (((log - mean[x]) * divisor) >> 10)) >> 1];
            // One gain, worked out before green is overwritten, serves all three values, so their
            // ratios hold until one clamps: at gain 384 a 200 becomes 300 and ends at 255.
            for (int i = 0; i < 3; ++i) p[i] = clampU8((p[i] * gain) >> 8);
        }
    }
};

}  // namespace

Status kdlRetinexEnhance_BGR24(QcvParallelPool* pool, const LightImage& image, int logLevel,
                               const LightGains& gains) {
    const int width = image.width, height = image.height;
    const int64_t size = int64_t{width} * height;
    const Buf<int16_t> means = Buf<int16_t>::alloc(size), details = Buf<int16_t>::alloc(size);
    if (!means || !details) return Status::noMemory;
    const Plane<int16_t> mean = means.plane(width, height), detail = details.plane(width, height);
    const Plane<uint8_t> colours = image.planes[0];

    const auto& logs = kdl_log_table();
    forBands(pool, height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const uint8_t* p = colours.row(y);
            for (int x = 0; x < width; ++x, p += 3) {
                // The factors add up to 128, so the index stays within 0 to 255. Both planes start
                // with the same logarithms, as the filter works on mean in place.
                mean.at(x, y) = detail.at(x, y) =
                    logs[static_cast<size_t>((83 * p[1] + 32 * p[2] + 13 * p[0]) >> 7)];
            }
        }
    });
    LightFading fading{80, 80, 2};
    TOV_TRY(kdlPyramidFilter(pool, mean, fading));
    // Has to run between the two filters: it needs mean filtered and detail still raw, and leaves
    // deviations in detail.
    mapPixels(pool, detail, Plane<const int16_t>(detail), Plane<const int16_t>(mean),
              [](int log, int m) { return lightDeviation(log - m); });
    fading = {80, 80, 2};
    TOV_TRY(kdlPyramidFilter(pool, detail, fading));

    const ColourPass pass{gains, lightBase(logLevel, kTarget)};
    forBands(pool, height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) pass.enhanceRow(colours.row(y), mean.row(y), detail.row(y), width);
    });
    return Status::ok;
}

}  // namespace tov
