#include "retinex/enhance.h"

#include <algorithm>

#include "base/numeric.h"
#include "imgproc/parallel/bands.h"
#include "retinex/local_light.h"
#include "retinex/low_pass.h"

namespace tov {
namespace {

constexpr LightStyle kMainStyle{.border = true, .darkLeast = 70, .darkStep = 5, .reports = false};
constexpr LightStyle kPackedStyle{.firstPixelOnly = true};
constexpr LightStyle kWideChromaStyle{.blockGain = true};
constexpr LightStyle kPlanarStyle{.calmerChroma = true};

const LightStyle* styleOf(int64_t format) {
    switch (format) {
        case KDL_UYVY:
        case KDL_YUY2:
            return &kPackedStyle;
        case KDL_NV12:
        case KDL_NV21:
            return &kMainStyle;
        case KDL_NV16:
        case KDL_I422:
            return &kWideChromaStyle;
        case KDL_I420:
            return &kPlanarStyle;
        default:
            return nullptr;
    }
}

/// What a pixel's luma stands for.
struct Level {
    int32_t tone;
    int16_t log;
    uint8_t luma;
};

struct Pass {
    const LightImage& image;
    const LightStyle& style;
    const LocalLight& light;
    const LightGains& gains;
    const BorderWeights& border;
    const uint8_t* columns;  ///< BorderWeights::column of each 2 x 2 pixels
    std::array<Level, 256> levels;
    std::array<uint8_t, 256> chromaMap;
    std::array<int, 256> dark;
    const std::array<uint16_t, 3072>& divisors;
    int base, saturation;
};

/// The light around 2 x 2 pixels.
struct Place {
    int mean, divisor, border, dark;
};

/// In 256ths.
int gainOf(const Pass& pass, const Place& place, int log) {
    const int distance = pass.base - log + (((log - place.mean) * place.divisor) >> 10);
    const int more = ((pass.gains[distance >> 1] - 256) * place.border) >> 10;
    return 256 + ((more * place.dark) >> 10);
}

uint8_t brighten(const Level& level, int gain) {
    return clampU8((((gain * level.tone) >> 14) * level.luma) >> 8);
}

void scaleChroma(const Pass& pass, int gain, int dark, uint8_t& u, uint8_t& v) {
    if (pass.style.calmerChroma) gain = 256 + (((gain - 256) * dark) >> 10);
    const int scale = (gain * pass.saturation) >> 5;
    const auto scaled = [&](uint8_t c) {
        return clampU8((((pass.chromaMap[c] - 128) * scale + 128) >> 8) + 128);
    };
    u = scaled(u);
    v = scaled(v);
}

/// Two rows of pixels; returns through the pointers the gains of their first pixels.
template <bool blockGain>
void enhanceLuma(const Pass& pass, const Place& place, uint8_t* const (&rows)[2], int step, int (&gains)[2]) {
    if (blockGain) {
        const Level& first = pass.levels[*rows[0]];
        gains[0] = gains[1] = gainOf(pass, place, first.log);
        const int gain = (gains[0] * first.tone) >> 14;
        for (uint8_t* const row : rows) {
            row[0] = clampU8((gain * row[0]) >> 8);
            row[step] = clampU8((gain * row[step]) >> 8);
        }
        return;
    }
    for (int j = 0; j < 2; ++j) {
        const Level &left = pass.levels[rows[j][0]], &right = pass.levels[rows[j][step]];
        gains[j] = gainOf(pass, place, left.log);
        rows[j][0] = brighten(left, gains[j]);
        rows[j][step] = brighten(right, gainOf(pass, place, right.log));
    }
}

template <bool blockGain>
void enhancePair(const Pass& pass, int pair) {
    const LightImage& image = pass.image;
    const int16_t *const mean = pass.light.mean.row(pair), *const deviation = pass.light.deviation.row(pair),
                         *const dark = pass.light.dark.row(pair);
    const int* const border = pass.border.row(2 * pair);
    const int step = image.luma.step, chromaStep = image.u.step, chromaRow = pair * image.chromaRows;
    uint8_t* rows[2] = {image.luma.row(2 * pair), image.luma.row(2 * pair + 1)};
    for (int i = 0; i < pass.light.mean.width; ++i) {
        const Place place{mean[i], pass.divisors[static_cast<size_t>(3 * deviation[i] >> 3)],
                          pass.style.border ? border[pass.columns[i]] : 1024,
                          pass.dark[static_cast<size_t>(dark[i])]};
        int gains[2];
        enhanceLuma<blockGain>(pass, place, rows, step, gains);
        for (int j = 0; j < image.chromaRows; ++j) {
            const ptrdiff_t at = ptrdiff_t{i} * chromaStep;
            scaleChroma(pass, gains[j], place.dark, image.u.row(chromaRow + j)[at],
                        image.v.row(chromaRow + j)[at]);
        }
        for (uint8_t*& row : rows) row += 2 * step;
    }
}

void enhancePairs(QcvParallelPool* pool, const Pass& pass, int first, int end) {
    forBands(pool, end - first, bands(8), [&](int from, int to, int) {
        for (int pair = first + from; pair < first + to; ++pair) {
            pass.style.blockGain ? enhancePair<true>(pass, pair) : enhancePair<false>(pass, pair);
        }
    });
}

/// Reports at 40, 50, ... per cent, each time after the first row pair that reaches it.
LightResult enhanceInSteps(QcvParallelPool* pool, const Pass& pass, const LightProgress& progress) {
    const int pairs = pass.image.height / 2, height = pass.image.height;
    if (!progress.call || !pass.style.reports) {
        enhancePairs(pool, pass, 0, pairs);
        return Status::ok;
    }
    const auto percentAfter = [=](int pair) { return static_cast<int>(30 + int64_t{140} * pair / height); };
    for (int first = 0, next = 40; first < pairs; next += 10) {
        int last = first;
        while (last < pairs - 1 && percentAfter(last) < next) ++last;
        enhancePairs(pool, pass, first, last + 1);
        if (percentAfter(last) >= next && progress.stops(percentAfter(last))) return LightResult::stopped();
        first = last + 1;
    }
    return Status::ok;
}

std::array<Level, 256> levelsOf(const _tag_KDLSCENEINFO& scene, bool mapped) {
    std::array<Level, 256> levels;
    for (size_t i = 0; i < levels.size(); ++i) {
        const uint8_t luma = mapped ? scene.lumaMap[i] : static_cast<uint8_t>(i);
        levels[i] = {scene.toneGain[luma], kdl_log_table()[luma], luma};
    }
    return levels;
}

}  // namespace

int lightBase(int logLevel, int targetLuma) {
    return logLevel + ((1024 - logLevel + kdl_log_table()[static_cast<size_t>(targetLuma)]) >> 1);
}

LightResult enhance(PlatMemHandle memory, QcvParallelPool* pool, const LightImage& image,
                    const _tag_KDLSCENEINFO& scene, const LightGains& gains, const LightProgress& progress) {
    if (image.format == KDL_BGR24) return kdlRetinexEnhance_BGR24(memory, pool, image, scene.logLevel, gains);
    const LightStyle* const style = styleOf(image.format);
    if (!style) return Status::unsupported;

    const std::array<Level, 256> levels = levelsOf(scene, !style->blockGain);
    std::array<int16_t, 256> logs;
    std::transform(levels.begin(), levels.end(), logs.begin(), [](const Level& l) { return l.log; });
    LocalLight light;
    TOV_TRY(measureLight(memory, pool, image, logs, *style, scene.pyramidPercent, light));
    if (progress.stops(20)) return LightResult::stopped();
    LightFading fading{90, 80, 2};
    TOV_TRY(kdlPyramidFilter(memory, pool, light.deviation, fading));
    if (progress.stops(30)) return LightResult::stopped();
    fading = {90, style->darkLeast, style->darkStep};
    TOV_TRY(kdlPyramidFilter(memory, pool, light.dark, fading));

    const BorderWeights border(image.width, image.height, static_cast<float>(scene.borderReduceRate) * 0.01f);
    const Buf<uint8_t> columns = Buf<uint8_t>::alloc(image.width / 2, memory);
    if (!columns) return Status::noMemory;
    for (int i = 0; i < image.width / 2; ++i) columns[i] = static_cast<uint8_t>(border.column(2 * i));

    Pass pass{image,
              *style,
              light,
              gains,
              border,
              columns.data(),
              levels,
              scene.chromaMap,
              kdlDark_Region_Weight(scene.darkRegionMethod),
              KdlDivTable(),
              lightBase(scene.logLevel, (scene.targetLuma + 50) / 100),
              scene.saturation};
    if (style->blockGain) {
        for (size_t i = 0; i < 256; ++i) pass.chromaMap[i] = static_cast<uint8_t>(i);
    }
    return enhanceInSteps(pool, pass, progress);
}

}  // namespace tov
