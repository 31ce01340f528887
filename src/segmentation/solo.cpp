#include "segmentation/solo.h"

#include <algorithm>
#include <cmath>
#include <numeric>

using tov::Buf;

void sort_indexes(const float* values, int32_t count, bool descending, int32_t* indexes) {
    std::iota(indexes, indexes + count, 0);
    std::stable_sort(indexes, indexes + count, [=](int32_t a, int32_t b) {
        return descending ? values[a] > values[b] : values[a] < values[b];
    });
}

SegStatus matrix_nms(float* scores, const int32_t* categories, const BitMasks& masks, int count,
                     NmsKernel kernel, float sigma, PlatMemHandle memory) {
    const auto area = Buf<int>::alloc(count, memory);
    const auto overlap = Buf<float>::alloc(int64_t{count} * count, memory);
    const auto worst = Buf<float>::zeroed(count, memory);  // the largest overlap with a better candidate
    if (!area || !overlap || !worst) return SegStatus::noMemory;
    for (int i = 0; i < count; ++i) area[i] = masks.shared(i, i);
    for (int j = 0; j < count; ++j) {
        for (int i = 0; i < j; ++i) {
            const int both = categories[i] == categories[j] ? masks.shared(i, j) : 0;
            const int either = area[i] + area[j] - both;
            const float iou = either > 0 ? static_cast<float>(both) / static_cast<float>(either) : 0;
            overlap[int64_t{j} * count + i] = iou;
            worst[j] = std::max(worst[j], iou);
        }
    }
    for (int j = 0; j < count; ++j) {
        float keep = 1;
        for (int i = 0; i < j; ++i) {
            const float iou = overlap[int64_t{j} * count + i], c = worst[i];
            // A candidate that was covered wholly itself says nothing about others.
            const float decay = kernel == NmsKernel::gaussian ? std::exp(-(iou * iou - c * c) / sigma)
                                : c < 1                       ? (1 - iou) / (1 - c)
                                                              : 1;
            keep = std::min(keep, decay);
        }
        scores[j] *= keep;
    }
    return SegStatus::ok;
}

SegStatus Solo::solo_get_instance(const float* masks, const float* scores, int maskHeight, int maskWidth,
                                  int grid, const Limits& limits, PlatMemHandle memory, Instances& result) {
    result = {};
    const int64_t cells = int64_t{grid} * grid, pixels = int64_t{maskHeight} * maskWidth;
    const auto cell = Buf<int32_t>::alloc(cells, memory), category = Buf<int32_t>::alloc(cells, memory),
               order = Buf<int32_t>::alloc(cells, memory);
    const auto score = Buf<float>::alloc(cells, memory);
    if (!cell || !category || !order || !score) return SegStatus::noMemory;

    int32_t found = 0;
    for (int64_t k = 0; k < cells; ++k) {
        int best = 0;
        float most = 0;
        for (int c = 0; c < limits.categories; ++c)
            if (const float s = scores[c * cells + k]; s > most) most = s, best = c;
        if (!(most > limits.categoryScore)) continue;
        int64_t area = 0;
        float sum = 0;
        const float* const mask = masks + k * pixels;
        for (int64_t p = 0; p < pixels; ++p)
            if (mask[p] > limits.maskThreshold) ++area, sum += mask[p];
        if (static_cast<double>(area) <= 0.001 * static_cast<double>(pixels)) continue;
        cell[found] = static_cast<int32_t>(k);
        category[found] = best;
        score[found++] = most * sum / static_cast<float>(area);
    }
    sort_indexes(score.data(), found, true, order.data());
    const int count = std::min(found, limits.candidates);

    BitMasks bits(count, pixels, memory);
    const auto sortedScore = Buf<float>::alloc(count, memory);
    const auto sortedCategory = Buf<int32_t>::alloc(count, memory),
               place = Buf<int32_t>::alloc(count, memory);
    result.cells = Buf<int32_t>::alloc(limits.instances, memory);
    result.categories = Buf<int32_t>::alloc(limits.instances, memory);
    if (!bits || !sortedScore || !sortedCategory || !place || !result.cells || !result.categories)
        return SegStatus::noMemory;
    for (int i = 0; i < count; ++i) {
        sortedScore[i] = score[order[i]];
        sortedCategory[i] = category[order[i]];
        const float* const mask = masks + cell[order[i]] * pixels;
        for (int64_t p = 0; p < pixels; ++p)
            if (mask[p] > limits.maskThreshold) bits.set(i, p);
    }
    SEG_TRY(matrix_nms(sortedScore.data(), sortedCategory.data(), bits, count, NmsKernel::gaussian, 0.5f,
                       memory));
    sort_indexes(sortedScore.data(), count, true, place.data());
    for (int i = 0; i < count && result.count < limits.instances; ++i) {
        const int32_t at = place[i];
        if (!(sortedScore[at] > limits.finalScore)) break;
        result.cells[result.count] = cell[order[at]];
        result.categories[result.count++] = sortedCategory[at];
    }
    return SegStatus::ok;
}
