/*
 * Computes blob responses from an integral image, where a filter of any size costs the same 32
 * reads for each sample. buildResponseLayers lays all layers out in one zeroed block and has
 * hessianResponseBanded fill them one after the other. For each layer a Filter scales the boxes to
 * its size and turns their corners into steps from one origin, which then moves from sample to
 * sample. The layers' planes point into the block, so both have to be kept together.
 */
#include "engine/variants/features/response_layers.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// Corners on the filter of 9 pixels: what is left of x0 and above y0 is outside.
struct TemplateBox {
    int x0, y0, x1, y1;
};
// The middle third is taken off three times, which leaves the weights 1, -2, 1. In pixels that is
// 45 - 3 * 15 = 0, so even brightness gives no response.
constexpr TemplateBox kDxx[] = {{0, 2, 9, 7}, {3, 2, 6, 7}};
constexpr TemplateBox kDyy[] = {{2, 0, 7, 9}, {2, 3, 7, 6}};
constexpr TemplateBox kDxy[] = {{1, 1, 4, 4}, {5, 1, 8, 4}, {1, 5, 4, 8}, {5, 5, 8, 8}};

/// A box of one filter size, as steps in the integral image.
struct BoxOffsets {
    int64_t corner[4];

    int sum(const uint32_t* origin) const {
        // The cells may have wrapped around at 32 bits: unsigned differences still come out right
        // as long as the box's own sum fits an int.
        return static_cast<int>(origin[corner[0]] - origin[corner[1]] - origin[corner[2]] +
                                origin[corner[3]]);
    }
};

// For 15 pixels, columns 3 and 6 become 5 and 10, and rows 2 and 7 become 3 and 12: 15 x 9 pixels
// against three times 5 x 9, which still cancel out. This relies on filter sizes that are
// multiples of 3.
BoxOffsets buildBoxOffsets(const TemplateBox& box, int filterSize, int stride) {
    const float scale = static_cast<float>(filterSize) / 9;
    const auto at = [&](int y, int x) {
        return std::lround(scale * static_cast<float>(y)) * stride +
               std::lround(scale * static_cast<float>(x));
    };
    return {{at(box.y0, box.x0), at(box.y1, box.x0), at(box.y0, box.x1), at(box.y1, box.x1)}};
}

struct Filter {
    BoxOffsets xx[2], yy[2], xy[4];
    // Each derivative grows with the filter's area, and a product of two with the area's square.
    // Dividing by that makes responses of different sizes comparable.
    float norm;

    Filter(int size, int stride)
        : norm(1 / (static_cast<float>(size * size) * static_cast<float>(size * size))) {
        const auto scaled = [=](const TemplateBox& box) { return buildBoxOffsets(box, size, stride); };
        std::transform(kDxx, std::end(kDxx), xx, scaled);
        std::transform(kDyy, std::end(kDyy), yy, scaled);
        std::transform(kDxy, std::end(kDxy), xy, scaled);
    }

    float operator()(const uint32_t* origin) const {
        // Products of strong contrasts leave 32 bits; in double they are exact.
        const double dxx = xx[0].sum(origin) - 3 * xx[1].sum(origin);
        const double dyy = yy[0].sum(origin) - 3 * yy[1].sum(origin);
        const double dxy = xy[0].sum(origin) - xy[1].sum(origin) - xy[2].sum(origin) + xy[3].sum(origin);
        // Above 0 only where brightness bends the same way along both axes, as it does in bright
        // and dark blobs alike; saddles fall below 0.
        return (static_cast<float>(dxx * dyy) - 0.81f * static_cast<float>(dxy * dxy)) * norm;
    }
};

void hessianResponseBanded(QcvParallelPool* pool, const IntegralImage& image, const HessianParams& params,
                           const ResponseLayer& layer) {
    const int width = layer.responses.width, height = layer.responses.height, step = layer.step;
    // An upper or lower margin counts only if it takes no more than a quarter of the rows: 80
    // applies from 320 rows on, and with 300 it is dropped. So at least half of the rows remain.
    const int top = height / 4 >= params.marginTop ? params.marginTop : 0;
    const int end = height / 4 >= params.marginBottom ? height - params.marginBottom : height;
    const int left = params.marginLeft;
    // Side margins aren't dropped like that. If they leave nothing, no column is computed and the
    // layer stays 0.
    const int inside = std::max(width - params.marginRight - left, 0);
    const int columns = step == 1 || step == 2 || step == 4 ? inside / 4 * 4 : inside;
    // Puts the filter's middle on the sample. For 9 pixels this is border - 5: four to the
    // filter's first pixel, and one more because a corner lies just outside its box.
    const int stride = image.stride(), start = image.border - layer.filterSize / 2 - 1;
    const Filter filter(layer.filterSize, stride);
    forBands(pool, end - top, bands(4), [&](int first, int behind, int) {
        for (int y = top + first; y < top + behind; ++y) {
            const uint32_t* const origin =
                image.cells.data() + int64_t{start + step * y} * stride + start + int64_t{step} * left;
            float* __restrict const out = layer.responses.row(y) + left;
            if (step == 1)
                for (int x = 0; x < columns; ++x) out[x] = filter(origin + x);
            else
                for (int x = 0; x < columns; ++x) out[x] = filter(origin + int64_t{step} * x);
        }
    });
}

}  // namespace

// The size of the last layer below, 3 + (6 << (octaves - 1)) * intervals, in a shorter form: 3
// intervals and 1 octave give 21. The two have to change together.
int largestFilter(const HessianParams& params) { return 3 * ((params.intervals << params.octaves) + 1); }

Status buildResponseLayers(QcvParallelPool* pool, const IntegralImage& image, const HessianParams& params,
                           ResponseLayers& result) {
    const auto width = [&](int octave) { return image.width / params.initSample >> octave; };
    const auto height = [&](int octave) { return image.height / params.initSample >> octave; };
    int64_t size = 0;
    for (int octave = 0; octave < params.octaves; ++octave)
        size += int64_t{width(octave)} * height(octave) * params.intervals;
    result.layers = Buf<ResponseLayer>::alloc(int64_t{params.octaves} * params.intervals);
    // Zeroed, because margins and leftover columns are never written and have to read as no
    // response.
    result.responses = Buf<float>::zeroed(size);
    if (!result.layers || !result.responses) return Status::noMemory;

    float* next = result.responses.data();
    ResponseLayer* layer = result.layers.data();
    for (int octave = 0; octave < params.octaves; ++octave)
        for (int i = 1; i <= params.intervals; ++i) {
            // With 3 intervals, filters are 9, 15 and 21 pixels wide in the first octave and 15,
            // 27 and 39 in the second, which has twice the step.
            const int w = width(octave), h = height(octave);
            *layer = {params.initSample << octave,
                      3 + (6 << octave) * i,
                      {next, w, h, w * static_cast<ptrdiff_t>(sizeof(float))}};
            hessianResponseBanded(pool, image, params, *layer++);
            next += int64_t{w} * h;
        }
    return Status::ok;
}

}  // namespace tov
