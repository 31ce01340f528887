/*
 * Brightens a picture in place, by gains that depend on a pixel's own luma and on the light around
 * it. BGR goes to a routine of its own; for YUV layouts an instance of enhanceAs fixes the style
 * and the measuring function. enhanceYuv measures the local light, filters its deviation and dark
 * parts, and gathers these and the lookup tables in a Pass that stays constant from then on. Pairs
 * of rows are then shared out in bands, and 2 x 2 pixels at a time get their luma first and their
 * chroma after it, as chroma needs the gains that luma yields.
 */
#include "retinex/enhance.h"

#include <algorithm>

#include "base/numeric.h"
#include "imgproc/parallel/bands.h"
#include "retinex/local_light.h"
#include "retinex/low_pass.h"

namespace tov {
namespace {

using Border = LightStyle::Border;

// Also given to LightRows, which is asked for rows by band number, so both have to use the same
// limit.
constexpr int kBands = 8;

constexpr LightStyle kPackedStyle{};
// plainLuma leaves out the scene's luma and chroma maps; blockGain makes 2 x 2 pixels share one
// gain.
constexpr LightStyle kWideChromaStyle{.plainLuma = true, .blockGain = true};
constexpr LightStyle kPlanarStyle{.calmerChroma = true};
// With reports off, all rows are done in one go, without progress calls between them.
constexpr LightStyle kMainStyle{.border = Border::gain, .darkLeast = 70, .darkStep = 5, .reports = false};

// With blocks of more than 2 x 2 pixels.
constexpr LightStyle kCoarseUyvyStyle{.blockGain = true};
constexpr LightStyle kCoarseYuy2Style{.blockGain = true, .border = Border::gain};
constexpr LightStyle kCoarsePlanarStyle{.blockGain = true, .calmerChroma = true};
// Here the border weakens the colour instead of the gain.
constexpr LightStyle kCoarseMainStyle{
    .blockGain = true, .border = Border::colour, .calmerChroma = true, .darkLeast = 70, .darkStep = 5};

/// What a pixel's luma stands for.
struct Level {
    // A factor in 16384ths, applied on top of the gain.
    int32_t tone;
    int16_t log;
    uint8_t luma;
};

// Mostly references, so whatever it is built from has to outlive it. The bands read it at the same
// time and change nothing but the picture's samples.
struct Pass {
    const LightImage& image;
    const LightStyle& style;
    const LightRows& light;
    const LightGains& gains;
    const BorderWeights& border;
    const uint8_t* columns;  ///< BorderWeights::column of each 2 x 2 pixels
    std::array<Level, 256> levels;
    std::array<int, 256> tints;  ///< what a chroma sample stands for, about 0
    std::array<int, 256> dark;
    const std::array<uint16_t, 3072>& divisors;
    int base, saturation;
    int factor;  ///< 2 x 2 pixels for each measurement, each way
};

/// The light around 2 x 2 pixels, and what the picture's border leaves of their gain and colour.
struct Place {
    // The weights border, dark and colour are 1024ths, with 1024 for full effect.
    int mean, divisor, border, dark, colour;
};

/// In 256ths.
int gainOf(const Pass& pass, const Place& place, int log) {
    // With base 900, log 800, mean 700 and divisor 1024 the distance is 100 + 100 = 200, so entry
    // 100 is used. If that is 512, a border of 512 halves the surplus of 256 to 128, and a full
    // dark weight leaves a gain of 384, or 1.5 times. The distance turns negative for a pixel at
    // the mean that is brighter than the base.
    const int distance = pass.base - log + (((log - place.mean) * place.divisor) >> 10);
    const int more = ((pass.gains[distance >> 1] - 256) * place.border) >> 10;
    return 256 + ((more * place.dark) >> 10);
}

// A gain of 384 with a tone of 16384 stays 384 and turns luma 100 into 150.
uint8_t brighten(const Level& level, int gain) {
    return clampU8((((gain * level.tone) >> 14) * level.luma) >> 8);
}

template <bool blockGain>
void scaleChroma(const Pass& pass, const Place& place, int gain, uint8_t& u, uint8_t& v) {
    // Applies the dark weight a second time, to chroma only: a gain of 384 with a weight of 512
    // becomes 320.
    if (pass.style.calmerChroma) gain = 256 + (((gain - 256) * place.dark) >> 10);
    int scale = (gain * pass.saturation) >> 5;
    // Border::colour thus has an effect only in styles that also set blockGain.
    if (blockGain) scale = (scale * place.colour + 512) >> 10;
    // Scales about 128, the value without colour. A sample of 148 has the tint 20; at scale 384
    // this becomes 30, and 158 is stored.
    for (uint8_t* const c : {&u, &v}) *c = clampU8(((pass.tints[*c] * scale + 128) >> 8) + 128);
}

/// Two rows of pixels; returns through the pointers the gains of their first pixels.
template <bool blockGain>
void enhanceLuma(const Pass& pass, const Place& place, uint8_t* const (&rows)[2], int step, int (&gains)[2]) {
    if (blockGain) {
        // The first pixel's level decides for all four, which keeps the ratios between them. It is
        // looked up before the loop overwrites that pixel. Chroma gets the gain without the tone.
        const Level& first = pass.levels[*rows[0]];
        gains[0] = gains[1] = gainOf(pass, place, first.log);
        const int gain = (gains[0] * first.tone) >> 14;
        for (uint8_t* const row : rows) {
            row[0] = clampU8((gain * pass.levels[row[0]].luma) >> 8);
            row[step] = clampU8((gain * pass.levels[row[step]].luma) >> 8);
        }
        return;
    }
    for (int j = 0; j < 2; ++j) {
        // Both levels are fetched before either pixel is written. Only the left gain is handed on,
        // as two pixels in a row share their chroma.
        const Level &left = pass.levels[rows[j][0]], &right = pass.levels[rows[j][step]];
        gains[j] = gainOf(pass, place, left.log);
        rows[j][0] = brighten(left, gains[j]);
        rows[j][step] = brighten(right, gainOf(pass, place, right.log));
    }
}

/// The border weights of two rows. Rows of larger blocks share the weights of the first; the second block
/// begins with those of the picture's edge, until the next ones come.
const int* borderOf(const Pass& pass, int pair) {
    const int factor = pass.factor;
    if (factor == 1) return pass.border.compute_the_line_reduce(2 * pair);
    // A measured row of 4 with factor 2 gives (4 - 1) / 2 * 2 * 2 = 4 as the first row of the
    // block. The first pair is handled apart.
    const int first = pair ? (pass.light.measured(pair) - 1) / factor * factor * 2 : 0;
    // The test below compares addresses, not weights, so it counts on equal requests returning the
    // same pointer.
    const int* const weights = pass.border.compute_the_line_reduce(first);
    return first < pass.image.height / 2 && weights == pass.border.compute_the_line_reduce(2 * factor)
               ? pass.border.compute_the_line_reduce(0)
               : weights;
}

template <bool blockGain>
void kdlUPDATE_PIXEL_TWO_LINES(const Pass& pass, int pair, int band) {
    const LightImage& image = pass.image;
    const auto [mean, deviation, dark] = pass.light.at(pair, band);
    const int* const border = borderOf(pass, pair);
    // chromaRows is the number of chroma rows to two rows of luma. With 1, both luma rows share
    // the chroma and the first row's gain is used; with 2, a chroma row follows the gain of its
    // own luma row.
    const int step = image.luma.step, chromaStep = image.u.step, chromaRow = pair * image.chromaRows;
    uint8_t* rows[2] = {image.luma.row(2 * pair), image.luma.row(2 * pair + 1)};
    for (int i = 0; i < image.width / 2; ++i) {
        // The deviation picks its divisor at three eighths of its value, so 80 uses entry 30. A
        // border that the style doesn't use is set to 1024, which switches it off.
        const Place place{mean[i], pass.divisors[static_cast<size_t>(3 * deviation[i] >> 3)],
                          pass.style.border == Border::gain ? border[pass.columns[i]] : 1024,
                          pass.dark[static_cast<size_t>(dark[i])],
                          pass.style.border == Border::colour ? border[pass.columns[i]] : 1024};
        int gains[2];
        enhanceLuma<blockGain>(pass, place, rows, step, gains);
        for (int j = 0; j < image.chromaRows; ++j) {
            const ptrdiff_t at = ptrdiff_t{i} * chromaStep;
            scaleChroma<blockGain>(pass, place, gains[j], image.u.row(chromaRow + j)[at],
                                   image.v.row(chromaRow + j)[at]);
        }
        for (uint8_t*& row : rows) row += 2 * step;
    }
}

void enhancePairs(QcvParallelPool* pool, const Pass& pass, int first, int end) {
    // forBands counts from 0, so first is added again. A pair writes its own rows only, and the
    // bands need no lock. The style is tested here, once a pair, to keep the branch out of the
    // pixel loop.
    forBands(pool, end - first, bands(kBands), [&](int from, int to, int band) {
        for (int pair = first + from; pair < first + to; ++pair) {
            if (pass.style.blockGain)
                kdlUPDATE_PIXEL_TWO_LINES<true>(pass, pair, band);
            else
                kdlUPDATE_PIXEL_TWO_LINES<false>(pass, pair, band);
        }
    });
}

/// Reports at 40, 50, ... per cent, each time after the first rows that reach it: a pair, or those of a
/// block.
LightResult enhanceInSteps(QcvParallelPool* pool, const Pass& pass, const LightProgress& progress) {
    const int pairs = pass.image.height / 2, height = pass.image.height;
    if (!progress.call || !pass.style.reports) {
        enhancePairs(pool, pass, 0, pairs);
        return Status::ok;
    }
    const int factor = pass.factor;
    const auto percentAfter = [&](int pair) {
        const int block =
            factor == 1 ? pair : (pass.light.measured(pair) + factor - 1) / factor * factor - factor;
        // There are height / 2 pairs, so this runs from 30 to just below 100. With height 1080 and
        // factor 1, pair 77 gives 39 and pair 78 gives 40. The product is formed in 64 bits so
        // that it can't overflow.
        return static_cast<int>(30 + int64_t{140} * std::max(block, 0) / height);
    };
    // A step grows until its last pair reaches the next ten per cent and its number is a multiple
    // of the factor, or until the rows end. In the example above the first step covers pairs 0 to
    // 78.
    for (int first = 0, next = 40; first < pairs; next += 10) {
        int last = first;
        while (last < pairs - 1 && (percentAfter(last) < next || last % factor)) ++last;
        enhancePairs(pool, pass, first, last + 1);
        // The last step may end short of its mark and then goes unreported. After a stop, the rows
        // done so far stay enhanced.
        if (percentAfter(last) >= next && progress.stops(percentAfter(last))) return LightResult::stopped();
        first = last + 1;
    }
    return Status::ok;
}

std::array<Level, 256> levelsOf(const _tag_KDLSCENEINFO& scene, bool mapped) {
    std::array<Level, 256> levels;
    for (size_t i = 0; i < levels.size(); ++i) {
        // The index is the sample as stored. Tone and logarithm are taken for the mapped luma, so
        // one lookup does both steps; without the map the tone still applies.
        const uint8_t luma = mapped ? scene.lumaMap[i] : static_cast<uint8_t>(i);
        levels[i] = {scene.toneGain[luma], kdl_log_table()[luma], luma};
    }
    return levels;
}

std::array<int, 256> tintsOf(const _tag_KDLSCENEINFO& scene, bool mapped) {
    std::array<int, 256> tints;
    // Less 128, so that scaling moves a colour towards or away from grey.
    for (size_t i = 0; i < tints.size(); ++i)
        tints[i] = (mapped ? scene.chromaMap[i] : static_cast<int>(i)) - 128;
    return tints;
}

LightResult enhanceYuv(QcvParallelPool* pool, const LightImage& image, const _tag_KDLSCENEINFO& scene,
                       const LightGains& gains, const LightProgress& progress, LightBlocks blocks,
                       const LightStyle& style, decltype(kdlPyramidFilter_UYVY) measure) {
    const std::array<Level, 256> levels = levelsOf(scene, !style.plainLuma);
    std::array<int16_t, 256> logs;
    // Measuring gets the same logarithms as the gains use, so a pixel and its surroundings are
    // compared on one scale.
    std::transform(levels.begin(), levels.end(), logs.begin(), [](const Level& l) { return l.log; });
    LocalLight light;
    TOV_TRY(measure(pool, image, logs, blocks, scene.pyramidPercent, light));
    if (progress.stops(20)) return LightResult::stopped();
    LightFading fading{90, 80, 2};
    TOV_TRY(kdlPyramidFilter(pool, light.deviation, fading));
    if (progress.stops(30)) return LightResult::stopped();
    // The same filter runs again for the dark parts, this time with the style's own limits.
    fading = {90, style.darkLeast, style.darkStep};
    TOV_TRY(kdlPyramidFilter(pool, light.dark, fading));

    const BorderWeights border(image.width, image.height, static_cast<float>(scene.borderReduceRate) * 0.01f);
    const Buf<uint8_t> columns = Buf<uint8_t>::alloc(image.width / 2);
    const LightRows rows(light, kBands);
    if (!columns || !rows) return Status::noMemory;
    // One entry for two columns, looked up once here instead of in each row. It is stored in a
    // byte, so the column numbers have to stay below 256.
    for (int i = 0; i < image.width / 2; ++i) columns[i] = static_cast<uint8_t>(border.column(2 * i));

    // Refers to locals of this function, which works because enhanceInSteps returns only when the
    // rows are done. The target luma is in hundredths and is rounded: 12850 becomes 129.
    const Pass pass{image,
                    style,
                    rows,
                    gains,
                    border,
                    columns.data(),
                    levels,
                    tintsOf(scene, !style.plainLuma),
                    kdlDark_Region_Weight(scene.darkRegionMethod),
                    KdlDivTable(),
                    lightBase(scene.logLevel, (scene.targetLuma + 50) / 100),
                    scene.saturation,
                    light.factor};
    return enhanceInSteps(pool, pass, progress);
}

// The styles and the measuring function are template arguments, so the instances share one
// signature and enhancerOf can return any of them. Blocks other than of2 take the coarse style.
template <const LightStyle& fine, const LightStyle& coarse, auto& measure>
LightResult enhanceAs(QcvParallelPool* pool, const LightImage& image, const _tag_KDLSCENEINFO& scene,
                      const LightGains& gains, const LightProgress& progress, LightBlocks blocks) {
    return enhanceYuv(pool, image, scene, gains, progress, blocks, blocks == LightBlocks::of2 ? fine : coarse,
                      measure);
}
constexpr auto& kdlRetinexEnhance_UYVY = enhanceAs<kPackedStyle, kCoarseUyvyStyle, kdlPyramidFilter_UYVY>;
constexpr auto& kdlRetinexEnhance_YUY2 = enhanceAs<kPackedStyle, kCoarseYuy2Style, kdlPyramidFilter_YUY2>;
constexpr auto& kdlRetinexEnhance_YUV420LP =
    enhanceAs<kMainStyle, kCoarseMainStyle, kdlPyramidFilter_YUVPlanar>;
constexpr auto& kdlRetinexEnhance_YUV422LP =
    enhanceAs<kWideChromaStyle, kWideChromaStyle, kdlPyramidFilter_YUVPlanar>;
constexpr auto& kdlRetinexEnhance_YUV420Planar =
    enhanceAs<kPlanarStyle, kCoarsePlanarStyle, kdlPyramidFilter_YUVPlanar>;
constexpr auto& kdlRetinexEnhance_YUV422Planar = kdlRetinexEnhance_YUV422LP;

decltype(&kdlRetinexEnhance_UYVY) enhancerOf(int64_t format) {
    switch (format) {
        case KDL_UYVY:
            return kdlRetinexEnhance_UYVY;
        case KDL_YUY2:
            return kdlRetinexEnhance_YUY2;
        case KDL_NV12:
        case KDL_NV21:
            return kdlRetinexEnhance_YUV420LP;
        case KDL_NV16:
            return kdlRetinexEnhance_YUV422LP;
        case KDL_I420:
            return kdlRetinexEnhance_YUV420Planar;
        case KDL_I422:
            return kdlRetinexEnhance_YUV422Planar;
        default:
            // enhance turns this into Status::unsupported.
            return nullptr;
    }
}

}  // namespace

int lightBase(int logLevel, int targetLuma) {
    // Equals half the sum of logLevel, 1024 and the target's logarithm. With 600 and 900 it is 600
    // + 662 = 1262. The target is used as an index and has to be a valid luma.
    return logLevel + ((1024 - logLevel + kdl_log_table()[static_cast<size_t>(targetLuma)]) >> 1);
}

LightResult enhance(QcvParallelPool* pool, const LightImage& image, const _tag_KDLSCENEINFO& scene,
                    const LightGains& gains, const LightProgress& progress, LightBlocks blocks) {
    // This path gets neither progress nor blocks, and nothing of the scene but its logLevel.
    if (image.format == KDL_BGR24) return kdlRetinexEnhance_BGR24(pool, image, scene.logLevel, gains);
    const auto enhancer = enhancerOf(image.format);
    if (!enhancer) return Status::unsupported;
    return enhancer(pool, image, scene, gains, progress, blocks);
}

}  // namespace tov
