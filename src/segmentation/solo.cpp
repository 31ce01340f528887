/*
 * Turns the score and mask planes of a grid network into a short list of cells, best first. Each
 * cell becomes a candidate at most once. The candidates are sorted, the masks of the best are
 * packed into bits, and matrix_nms devalues those that cover better ones. A second sort orders the
 * devalued scores for the final cut. One candidate must have the same index in its score, its
 * category and its bit mask all the way.
 */
#include "segmentation/solo.h"

#include <algorithm>
#include <cmath>
#include <numeric>

using tov::Buf;

// Sorts positions and leaves the values alone, so one order serves several parallel arrays: {0.2,
// 0.9, 0.5} descending gives {1, 2, 0}. Values must not be NaN, which would break the strict order
// that stable_sort needs.
void sort_indexes(const float* values, int32_t count, bool descending, int32_t* indexes) {
    std::iota(indexes, indexes + count, 0);
    std::stable_sort(indexes, indexes + count, [=](int32_t a, int32_t b) {
        return descending ? values[a] > values[b] : values[a] < values[b];
    });
}

// Each candidate is compared only with those before it, hence the need for sorted input. With
// sigma 0.5 in the gaussian kernel, an overlap of 0.5 with an uncovered better mask (c = 0) gives
// exp(-0.5), about 0.61; if that one was itself covered by 0.5, the decay is 1.
SegStatus matrix_nms(float* scores, const int32_t* categories, const BitMasks& masks, int count,
                     NmsKernel kernel, float sigma, PlatMemHandle memory) {
    const auto area = Buf<int>::alloc(count, memory);
    const auto overlap = Buf<float>::alloc(int64_t{count} * count, memory);
    const auto worst = Buf<float>::zeroed(count, memory);  // the largest overlap with a better candidate
    if (!area || !overlap || !worst) return SegStatus::noMemory;
    for (int i = 0; i < count; ++i) area[i] = masks.shared(i, i);
    for (int j = 0; j < count; ++j) {
        for (int i = 0; i < j; ++i) {
            // Other categories count as disjoint. An overlap of 0 gives a decay of at least 1,
            // which the minimum below ignores.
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

namespace {

/// Cells that are sure of something.
struct Candidates {
    int count = 0;
    Buf<int32_t> cells, categories;
    Buf<float> scores;

    Candidates(int64_t most, PlatMemHandle memory)
        : cells(Buf<int32_t>::alloc(most, memory)),
          categories(Buf<int32_t>::alloc(most, memory)),
          scores(Buf<float>::alloc(most, memory)) {}
    explicit operator bool() const { return cells && categories && scores; }
    // There is no check for room: the buffers suffice because a cell is added once at most.
    void add(int32_t cell, int32_t category, float score) {
        cells[count] = cell;
        categories[count] = category;
        scores[count++] = score;
    }
};

/// What the network says of each cell.
struct Cells {
    const float *scores, *masks;
    int64_t count, pixels;

    const float* mask(int64_t cell) const { return masks + cell * pixels; }
};

/// A cell is as sure as its best category, times the mean of its mask where that covers something.
void judge(const Cells& cells, int32_t cell, const Solo::Limits& limits, Candidates& found) {
    int best = 0;
    float most = 0;
    for (int c = 0; c < limits.categories; ++c)
        if (const float s = cells.scores[c * cells.count + cell]; s > most) most = s, best = c;
    if (!(most > limits.categoryScore)) return;
    int64_t area = 0;
    float sum = 0;
    const float* const mask = cells.mask(cell);
    for (int64_t p = 0; p < cells.pixels; ++p)
        if (mask[p] > limits.maskThreshold) ++area, sum += mask[p];
    // The least area also keeps the division from a zero. For 160 x 160 pixels the bound is 25.6,
    // so 26 must exceed the threshold; a category score of 0.8 and a mean of 0.9 there then give
    // 0.72.
    if (static_cast<double>(area) > 0.001 * static_cast<double>(cells.pixels))
        found.add(cell, best, most * sum / static_cast<float>(area));
}

}  // namespace

SegStatus Solo::solo_get_instance(const float* masks, const float* scores, int maskHeight, int maskWidth,
                                  int grid, const Limits& limits, PlatMemHandle memory, Instances& result) {
    result = {};
    const Cells cells{scores, masks, int64_t{grid} * grid, int64_t{maskHeight} * maskWidth};
    Candidates found(cells.count, memory);
    if (!found) return SegStatus::noMemory;
    for (int32_t cell = 0; cell < cells.count; ++cell) judge(cells, cell, limits, found);

    const int count = std::min(found.count, limits.candidates);
    Candidates best(count, memory);
    BitMasks bits(count, cells.pixels, memory);
    // Has room for all that were found, not just the best, since the first sort covers them all;
    // the second reuses it.
    const auto order = Buf<int32_t>::alloc(found.count, memory);
    result.cells = Buf<int32_t>::alloc(limits.instances, memory);
    result.categories = Buf<int32_t>::alloc(limits.instances, memory);
    if (!best || !bits || !order || !result.cells || !result.categories) return SegStatus::noMemory;
    sort_indexes(found.scores.data(), found.count, true, order.data());
    for (int i = 0; i < count; ++i) {
        const int32_t at = order[i], cell = found.cells[at];
        best.add(cell, found.categories[at], found.scores[at]);
        for (int64_t p = 0; p < cells.pixels; ++p)
            if (cells.mask(cell)[p] > limits.maskThreshold) bits.set(i, p);
    }

    SEG_TRY(matrix_nms(best.scores.data(), best.categories.data(), bits, count, NmsKernel::gaussian, 0.5f,
                       memory));
    // Devaluing may have changed the order, and the loop below stops at the first score that is
    // too low.
    sort_indexes(best.scores.data(), count, true, order.data());
    for (int i = 0; i < count && result.count < limits.instances; ++i) {
        const int32_t at = order[i];
        if (!(best.scores[at] > limits.finalScore)) break;
        result.cells[result.count] = best.cells[at];
        result.categories[result.count++] = best.categories[at];
    }
    return SegStatus::ok;
}
