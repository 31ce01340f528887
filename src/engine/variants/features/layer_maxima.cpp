#include "engine/variants/features/layer_maxima.h"

#include <algorithm>

#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// Whether `value` exceeds 3 x 3 samples. Its own is left out by `self`.
bool exceeds(float value, Plane<const float> samples, int x, int y, bool self) {
    for (int row = y - 1; row <= y + 1; ++row)
        for (int column = x - 1; column <= x + 1; ++column)
            if (!(value > samples.at(column, row)) && !(self && row == y && column == x)) return false;
    return true;
}

// Whether a sample of the searched layer exceeds all its neighbours.
bool isMaxOneLayer(const ResponseLayer (&layers)[1], int x, int y) {
    return exceeds(layers[0].responses.at(x, y), layers[0].responses, x, y, true);
}
bool isMaxTwoLayers(const ResponseLayer (&layers)[2], int x, int y) {
    const float value = layers[1].responses.at(x, y);
    return exceeds(value, layers[1].responses, x, y, true) &&
           exceeds(value, layers[0].responses, x, y, false);
}
bool isMaxThreeLayers(const ResponseLayer (&layers)[3], int x, int y) {
    const float value = layers[1].responses.at(x, y);
    return exceeds(value, layers[1].responses, x, y, true) &&
           exceeds(value, layers[0].responses, x, y, false) &&
           exceeds(value, layers[2].responses, x, y, false);
}

void appendLayerPoint(const ResponseLayer& layer, int x, int y, FeaturePoint* points, int& count) {
    points[count++] = {static_cast<float>(layer.step * x), static_cast<float>(layer.step * y),
                       layer.responses.at(x, y)};
}

/// `searched` has the maxima. Its samples from `begin` on count, but for the last `border`.
template <class IsMax>
void findMax(QcvParallelPool* pool, const ResponseLayer& searched, IsMax isMax, int begin, int border,
             const MaximaRule& rule, FeaturePoint* points, int& count) {
    const Plane<const float> samples = searched.responses;
    const int step = searched.step;
    // Each band has its own part of the room, so that the points come out in order.
    constexpr BandRule cut = bands(4);
    const int room = (kMostFeatures - count) / cut.count;
    int found[cut.count] = {};
    forBands(pool, samples.height - border - begin, cut, [&](int first, int end, int band) {
        FeaturePoint* const out = points + count + band * room;
        for (int y = begin + first; y < begin + end; ++y) {
            int left = begin, right = samples.width - border;
            if (rule.spans) {
                const RowSpan span = rule.spans[y * step];
                left = std::max(left, span.x_begin / step);
                right = std::min(right, span.x_end / step);
            }
            const float* const row = samples.row(y);
            for (int x = left; x < right && found[band] < room; ++x)
                if (row[x] >= rule.threshold && isMax(x, y))
                    appendLayerPoint(searched, x, y, out, found[band]);
        }
    });
    FeaturePoint* end = points + count;
    for (int band = 0; band < cut.count; ++band) {
        const FeaturePoint* const first = points + count + band * room;
        end = std::copy(first, first + found[band], end);
    }
    count = static_cast<int>(end - points);
}

/// Half a filter, in samples.
int halfFilter(const ResponseLayer& layer) { return (layer.filterSize + 1) / (2 * layer.step); }

}  // namespace

void findMaxThreeLayers(QcvParallelPool* pool, const ResponseLayer (&layers)[3], const MaximaRule& rule,
                        FeaturePoint* points, int& count) {
    const int border = std::max(halfFilter(layers[2]), 1);
    findMax(
        pool, layers[1], [&](int x, int y) { return isMaxThreeLayers(layers, x, y); }, border, border, rule,
        points, count);
}

void findMaxTwoLayers(QcvParallelPool* pool, const ResponseLayer (&layers)[2], const MaximaRule& rule,
                      FeaturePoint* points, int& count) {
    const int half = halfFilter(layers[1]);
    findMax(
        pool, layers[1], [&](int x, int y) { return isMaxTwoLayers(layers, x, y); }, half + 1,
        std::max(half, 1), rule, points, count);
}

void findMaxOneLayer(QcvParallelPool* pool, const ResponseLayer (&layers)[1], const MaximaRule& rule,
                     FeaturePoint* points, int& count) {
    const int half = halfFilter(layers[0]);
    findMax(
        pool, layers[0], [&](int x, int y) { return isMaxOneLayer(layers, x, y); }, half + 1,
        std::max(half, 1), rule, points, count);
}

Vec3 layerGradient3D(const ResponseLayer (&layers)[3], int x, int y) {
    const Plane<const float> m = layers[1].responses;
    return {0.5 * (m.at(x + 1, y) - m.at(x - 1, y)), 0.5 * (m.at(x, y + 1) - m.at(x, y - 1)),
            0.5 * (layers[2].responses.at(x, y) - layers[0].responses.at(x, y))};
}

Mat3 layerHessian3D(const ResponseLayer (&layers)[3], int x, int y) {
    const auto at = [&](int dx, int dy, int scale) -> double {
        return layers[1 + scale].responses.at(x + dx, y + dy);
    };
    const double twice = 2 * at(0, 0, 0);
    const double xx = at(1, 0, 0) + at(-1, 0, 0) - twice, yy = at(0, 1, 0) + at(0, -1, 0) - twice,
                 ss = at(0, 0, 1) + at(0, 0, -1) - twice;
    const double xy = 0.25 * (at(1, 1, 0) - at(-1, 1, 0) - at(1, -1, 0) + at(-1, -1, 0)),
                 xs = 0.25 * (at(1, 0, 1) - at(-1, 0, 1) - at(1, 0, -1) + at(-1, 0, -1)),
                 ys = 0.25 * (at(0, 1, 1) - at(0, -1, 1) - at(0, 1, -1) + at(0, -1, -1));
    return {{xx, xy, xs, xy, yy, ys, xs, ys, ss}};
}

Vec3 interpolateExtremum(const ResponseLayer (&layers)[3], int x, int y) {
    return scaled(inverse(layerHessian3D(layers, x, y)) * layerGradient3D(layers, x, y), -1);
}

void appendInterpolatedPoint(const ResponseLayer (&layers)[3], int x, int y, FeaturePoint* points,
                             int& count) {
    if (layers[1].filterSize - layers[0].filterSize != layers[2].filterSize - layers[1].filterSize) return;
    const Vec3 offset = interpolateExtremum(layers, x, y);
    if (count == kMostFeatures ||
        !std::all_of(offset.begin(), offset.end(), [](double v) { return std::fabs(v) < 0.5; }))
        return;
    points[count++] = {static_cast<float>((x + offset[0]) * layers[1].step),
                       static_cast<float>((y + offset[1]) * layers[1].step), layers[1].responses.at(x, y)};
}

}  // namespace tov
