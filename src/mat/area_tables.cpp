/*
 * Works out, for each destination pixel along one axis, which source samples its interval touches
 * and how much each contributes. coverAll derives the step from both sizes and coverOf turns one
 * position into a cover. Columns and rows share this path and differ in unit and in how a lone
 * sample is weighted.
 */
#include "mat/area_tables.h"

#include <algorithm>
#include <cmath>

namespace tov {
namespace {

AreaCover coverOf(int d, float scale, int size, float unit, bool aloneInPart) {
    const float from = static_cast<float>(d) * scale, to = from + scale;
    const float cell = std::min(scale, static_cast<float>(size) - from);
    // Shrinking 5 samples to 2, pixel 1 covers 2.5 to 5; end is held at 4, so behind is 1 and
    // sample 4 gets a whole weight.
    const int end = std::min(static_cast<int>(std::floor(to)), size - 1);
    const int start = std::min(static_cast<int>(std::ceil(from)), end);
    const auto rounded = [](double x) { return static_cast<uint32_t>(x + 0.5); };

    AreaCover c{};
    c.middleWeight = rounded(unit / cell);
    const float before = static_cast<float>(start) - from, behind = to - static_cast<float>(end);
    const bool partBefore = before > 0.001, partBehind = behind > 0.001;
    c.first = partBefore ? start - 1 : start;
    c.firstWeight = partBefore ? rounded(before * unit / cell) : c.middleWeight;
    c.last = partBehind ? end : end - 1;
    c.lastWeight =
        partBehind ? rounded(std::min({behind, 1.0f, cell}) * double{unit} / cell) : c.middleWeight;
    if (c.last != c.first) return c;
    // Doubling 2 rows, row 0 covers half a sample: 2048 / 0.5 gives 4096, which this replaces by
    // 2048.
    if (aloneInPart && partBehind && !partBefore) c.firstWeight = c.lastWeight;
    c.lastWeight = 0;
    return c;
}

void coverAll(int from, int to, float unit, bool aloneInPart, AreaCover* covers) {
    const float scale = static_cast<float>(from) / static_cast<float>(to);
    for (int i = 0; i < to; ++i) covers[i] = coverOf(i, scale, from, unit, aloneInPart);
}

}  // namespace

void areaColumnTable(int from, int to, AreaCover* columns) { coverAll(from, to, 4096, false, columns); }
void areaRowTable(int from, int to, AreaCover* rows) { coverAll(from, to, 2048, true, rows); }

}  // namespace tov
