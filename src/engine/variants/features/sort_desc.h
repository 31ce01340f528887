// Puts numbers, or indices by what they stand for, in descending order.
#pragma once

#include <algorithm>

namespace tov {

/// key(i) decides. Of equals, the smaller number comes first.
template <class Key>
void sortDesc(int* numbers, int count, Key key) {
    std::sort(numbers, numbers + count, [&](int a, int b) {
        const auto ka = key(a), kb = key(b);
        return ka != kb ? ka > kb : a < b;
    });
}

/// Moves what is larger than the number at `pivot` before it. Returns where that one ends. `low` and `high`
/// are the outermost places that take part.
template <class Key>
int partitionDesc(int* numbers, int low, int high, int pivot, Key key) {
    if (low >= high) return low;
    std::swap(numbers[pivot], numbers[high]);
    int* const end = std::partition(numbers + low, numbers + high,
                                    [&, least = key(numbers[high])](int n) { return key(n) > least; });
    std::swap(*end, numbers[high]);
    return static_cast<int>(end - numbers);
}

inline void quickSortIntsDesc(int* numbers, int count) {
    sortDesc(numbers, count, [](int n) { return n; });
}
inline void quickSortIndicesByKeyDesc(int* indices, int count, const float* keys) {
    sortDesc(indices, count, [keys](int i) { return keys[i]; });
}
inline int partitionIntsDesc(int* numbers, int low, int high, int pivot) {
    return partitionDesc(numbers, low, high, pivot, [](int n) { return n; });
}
inline int partitionIndicesByKeyDesc(int* indices, int low, int high, int pivot, const float* keys) {
    return partitionDesc(indices, low, high, pivot, [keys](int i) { return keys[i]; });
}

/// Second names of the two sorts.
inline void exchangeSortIntsDesc(int* numbers, int count) { quickSortIntsDesc(numbers, count); }
inline void exchangeSortIndicesByKeyDesc(int count, const float* keys, int* indices) {
    quickSortIndicesByKeyDesc(indices, count, keys);
}

}  // namespace tov
