/*
 * Smooths the image, sums it up into an integral image and builds layers of responses from that,
 * then searches the layers for maxima above a threshold that depends on the brightness. The layers
 * are built once; if too few points turn up, the search alone is repeated with weaker thresholds.
 */
#include "engine/variants/features/hessian.h"

#include <algorithm>

#include "engine/selfcalib/grid_points.h"
#include "mat/smooth.h"

namespace tov {
namespace {

constexpr int kEnough = 300;
constexpr int kMostWeak = 400;

// The layers lie octave after octave, `intervals` to each. Three or more are searched in
// overlapping triples: with 4 these are 0 to 2 and 1 to 3. One or two can't form a triple and have
// searches of their own.
void findLayerMaxima(QcvParallelPool* pool, const HessianParams& params, const ResponseLayer* layers,
                     const MaximaRule& rule, FeaturePoint* points, int& count) {
    for (int octave = 0; octave < params.octaves; ++octave, layers += params.intervals) {
        if (params.intervals == 1) findMaxOneLayer(pool, {layers[0]}, rule, points, count);
        if (params.intervals == 2) findMaxTwoLayers(pool, {layers[0], layers[1]}, rule, points, count);
        for (int i = 0; i + 2 < params.intervals; ++i)
            findMaxThreeLayers(pool, {layers[i], layers[i + 1], layers[i + 2]}, rule, points, count);
    }
}

/// The detector for parameters within their range.
Status hessianDetectRun(QcvParallelPool* pool, Plane<const uint8_t> image, const HessianParams& params,
                        const RowSpan* spans, int level, FeaturePoint* points, int& count) {
    ResponseLayers layers;
    float threshold;
    {
        // The block ends before the search, which frees the smoothed image and the sums; the
        // layers and the threshold are all that is still needed.
        const Buf<uint8_t> smoothed = Buf<uint8_t>::alloc(int64_t{image.width} * image.height);
        if (!smoothed) return Status::noMemory;
        const Plane<uint8_t> smooth = smoothed.plane(image.width, image.height);
        TOV_TRY(blur7Tap(pool, image, smooth));
        IntegralImage integral;
        TOV_TRY(integralImageBanded(pool, smooth, largestFilter(params), integral));
        // The last cell holds the sum of the whole image.
        const uint32_t sum = integral.inner().at(image.width - 1, image.height - 1);
        threshold = hessianThresholdFromBrightness(sum, level, params.brightScene, params.threshold);
        TOV_TRY(buildResponseLayers(pool, integral, params, layers));
    }

    findLayerMaxima(pool, params, layers.layers.data(), {threshold, spans}, points, count);
    if (count >= kEnough) return Status::ok;
    // The factors multiply up: 55 becomes 44, 35.2, 28.2, 14.1 and 7. Each round starts from an
    // empty list, since a weaker threshold would find the earlier points again.
    for (const float weaker : {0.8f, 0.8f, 0.8f, 0.5f, 0.5f}) {
        threshold *= weaker;
        count = 0;
        findLayerMaxima(pool, params, layers.layers.data(), {threshold, spans}, points, count);
        if (count >= kEnough) break;
    }
    // Reached after weakening alone: a first search that finds enough returns all its points, even
    // above 400.
    if (count > kMostWeak) {
        sortFeaturePointsByResponse(points, count);
        count = kMostWeak;
    }
    return Status::ok;
}

}  // namespace

float hessianThresholdFromBrightness(double sum, int level, bool brightScene, float usual) {
    if (sum == 0 && level == 0) return usual;
    // A level of 0 would divide by zero and counts as bright instead. A sum of 3000000 over 100000
    // pixels has the mean 30 and gives 25.
    const double mean = level == 0 ? 256 : sum / level;
    if (mean <= 25) return 10;
    if (mean <= 40) return 25;
    if (mean <= 105) return 35;
    return brightScene ? 45 : 55;
}

Status detectHessianPoints(QcvParallelPool* pool, Plane<const uint8_t> image, const HessianParams& params,
                           const RowSpan* spans, int level, FeaturePoint* points, int& count) {
    count = 0;
    if (params.intervals < 1 || params.intervals > 8 || params.octaves < 1 || params.octaves > 5 ||
        params.initSample < 1 || image.width < 1 || image.height < 1 ||
        std::min({params.marginTop, params.marginBottom, params.marginLeft, params.marginRight}) < 0)
        return Status::invalid;
    return hessianDetectRun(pool, image, params, spans, level, points, count);
}

}  // namespace tov
