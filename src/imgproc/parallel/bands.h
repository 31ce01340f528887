// The one launcher of every banded operation: cuts rows into bands and runs them on a pool.
//
//     forBands(pool, out.height, bands(8), [&](int first, int end, int) {
//         for (int y = first; y < end; ++y) smoothRow(in, y, out.row(y));
//     });
#pragma once

#include <algorithm>
#include <type_traits>

#include "imgproc/parallel/pool.h"

namespace tov {

/// How rows are cut: `count` bands of equal height, rounded down to a multiple of `multiple`; the last one
/// takes the rest. Or at `cuts`, count + 1 ascending rows given by the caller.
struct BandRule {
    int count = 0;
    int multiple = 1;
    const int* cuts = nullptr;

    int first(int rows, int band) const { return cuts ? cuts[band] : band * height(rows); }
    int end(int rows, int band) const {
        if (cuts) return cuts[band + 1];
        return band == count - 1 ? rows : (band + 1) * height(rows);
    }

  private:
    int height(int rows) const { return rows / count / multiple * multiple; }
};

/// The usual rule: as many bands as asked for, at most `cap`.
constexpr BandRule bands(int count, int cap = 8) { return {std::min(count, cap)}; }

/// Of about 24 rows, for costly rows that have nothing in common. When something else takes one of the cores,
/// the others do its share.
constexpr BandRule fineBands(int rows) { return {std::max(rows / 24, 1)}; }

/// For images with half-height chroma and for operations on row pairs.
constexpr BandRule evenBands(int count, int cap = 8) { return {std::min(count, cap), 2}; }

/// Eight bands, or fewer when they would be thinner than the filter's radius.
constexpr BandRule bandsForRadius(int rows, int radius) {
    return {rows / 8 >= radius ? 8 : std::max(rows / (radius + 1), 1)};
}

/// `cuts` has count + 1 entries and outlives the launch.
constexpr BandRule bandsAt(const int* cuts, int count) { return {count, 1, cuts}; }

/// Calls body(first row, end row, band) once per band that has rows, and returns when all have run. The cut
/// depends on the rule alone: with or without a pool, and on any number of threads, the same bands run.
/// A rule with no band runs nothing on a pool, and everything as one band without one.
template <class Body>
void forBands(QcvParallelPool* pool, int rows, BandRule rule, Body&& body) {
    if (rows <= 0) return;
    if (rule.count < 1) {
        if (!pool) body(0, rows, 0);
        return;
    }
    struct Launch {
        std::remove_reference_t<Body>* body;
        int rows;
        BandRule rule;
    } launch{&body, rows, rule};
    runJobs(
        pool, rule.count,
        [](void* context, int band) {
            const Launch& l = *static_cast<const Launch*>(context);
            const int first = l.rule.first(l.rows, band);
            const int end = l.rule.end(l.rows, band);
            if (first < end) (*l.body)(first, end, band);
        },
        &launch);
}

/// Calls row(y) for every row, in eight bands.
template <class Row>
void forEachRow(QcvParallelPool* pool, int rows, const Row& row) {
    forBands(pool, rows, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) row(y);
    });
}

}  // namespace tov
