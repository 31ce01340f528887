// The labelling behind MaskRegions and the records of tovalin/toolkit/hdr_regions.h.
#pragma once

#include <algorithm>
#include <span>
#include <utility>

#include "base/plane.h"

namespace tov {

enum class FirstInRow { left, right };

/// Numbers runs of set pixels row by row, so that what touches can be joined by `links`: each entry holds an
/// earlier number of the same region, or its own. Entry 0 stands for no region; when the entries are used up,
/// runs that touch nothing above get 0. Connectivity 4 counts sides alone. Returns the last number given.
/// `labels` may be the image itself.
template <FirstInRow firstInRow, class T, class Label, class IsSet>
int labelRuns(Plane<T> image, int connectivity, Plane<Label> labels, std::span<int32_t> links, IsSet isSet) {
    const auto first = [links](int32_t number) {
        while (links[number] != number) number = links[number];
        return number;
    };
    const auto join = [links](int32_t number, int32_t to) {
        while (number != to) number = std::exchange(links[number], to);
    };
    const int width = image.width, reach = connectivity == 4 ? 0 : 1;
    int32_t last = 0;
    links[0] = 0;
    for (int y = 0; y < image.height; ++y) {
        T* const in = image.row(y);
        Label* const out = labels.row(y);
        const Label* const above = y > 0 ? labels.row(y - 1) : nullptr;
        for (int i = 0; i < width; ++i) {
            int left = firstInRow == FirstInRow::left ? i : width - 1 - i, right = left;
            if (!isSet(in[left])) {
                out[left] = 0;
                continue;
            }
            if constexpr (firstInRow == FirstInRow::left) {
                while (right + 1 < width && isSet(in[right + 1])) ++right;
            } else {
                while (left > 0 && isSet(in[left - 1])) --left;
            }
            i += right - left;

            int32_t number = 0;
            const int end = above ? std::min(right + reach, width - 1) : -1;
            for (int x = std::max(left - reach, 0); x <= end; ++x) {
                if (!above[x]) continue;
                const int32_t met = above[x];
                if (!number) {
                    number = met;
                } else if (met != number) {
                    const int32_t a = first(number), b = first(met), joined = std::min(a, b);
                    join(number, joined);
                    join(met, joined);
                    number = joined;
                }
                while (x < end && above[x + 1]) ++x;
            }
            if (!number && last + 1 < static_cast<int32_t>(links.size())) {
                number = ++last;
                links[last] = last;
            }
            std::fill(out + left, out + right + 1, static_cast<Label>(number));
        }
    }
    return last;
}

/// Replaces the links by the numbers of whole regions, from 1 on without gaps, and returns how many there
/// are.
inline int numberRegions(std::span<int32_t> links) {
    int32_t regions = 0;
    for (int32_t i = 1; i < static_cast<int32_t>(links.size()); ++i) {
        links[i] = links[i] == i ? ++regions : links[links[i]];
    }
    return regions;
}

}  // namespace tov
