// The sort behind corner selection. Many corners respond equally strongly, and which of them comes first
// decides which of two close ones survives; so the order of equal elements is part of the result and must not
// change with the standard library.
#pragma once

#include <algorithm>
#include <utility>

namespace tov {

/// Sorts [first, last], both included, by key(element), the largest first: a quicksort that gathers elements
/// equal to the pivot, with short ranges sorted by insertion.
template <class T, class Key>
class StrongestFirst {
  public:
    explicit StrongestFirst(Key key) : key_(key) {}

    void sort(T* first, T* last) {
        struct Range {
            T *first, *last;
        } pending[64] = {};  // enough for any count: the larger side waits, so what is left halves at least
        int count = 0;
        for (;;) {
            const Range range{first, last};
            if (last - first < 7 || !partition(first, last)) {
                insertionSort(range.first, range.last);
            } else {
                // `last` now ends the stronger side, and `first` begins the weaker one.
                Range next{range.first, last}, later{first, range.last};
                if (next.last - next.first > later.last - later.first) std::swap(next, later);
                if (later.last > later.first) pending[count++] = later;
                if (next.last > next.first) {
                    first = next.first;
                    last = next.last;
                    continue;
                }
            }
            if (count == 0) return;
            first = pending[--count].first;
            last = pending[count].last;
        }
    }

  private:
    bool before(const T* a, const T* b) const { return key_(*a) > key_(*b); }

    void insertionSort(T* first, T* last) const {
        for (T* end = first + 1; end <= last; ++end) {
            for (T* at = end; at > first && before(at, at - 1); --at) std::swap(*at, *(at - 1));
        }
    }

    T* median(T* a, T* b, T* c) const {
        if (before(a, b)) return before(b, c) ? b : before(a, c) ? c : a;
        return before(c, b) ? b : before(a, c) ? a : c;
    }

    T* pivot(T* first, T* last) const {
        const auto count = last - first + 1, step = count / 8;
        T* const middle = first + count / 2;
        if (count <= 40) return median(first, middle, last);
        return median(median(first, first + step, first + 2 * step),
                      median(middle - step, middle, middle + step),
                      median(last - 2 * step, last - step, last));
    }

    /// Returns false when nothing had to move. Otherwise the elements before the pivot are in [old first,
    /// last] and those after it in [first, old last].
    bool partition(T*& first, T*& last) const {
        T *const begin = first, *const end = last;
        std::swap(*begin, *pivot(begin, end));
        // Equal elements gather in [begin, equalLeft) and (equalRight, end].
        T *left = begin + 1, *equalLeft = left, *right = end, *equalRight = end;
        bool moved = false;
        for (;;) {
            for (; left <= right && !before(begin, left); ++left) {
                if (before(left, begin)) continue;
                std::swap(*equalLeft++, *left);
                moved = true;
            }
            for (; left <= right && !before(right, begin); --right) {
                if (before(begin, right)) continue;
                std::swap(*equalRight--, *right);
                moved = true;
            }
            if (left > right) break;
            std::swap(*left++, *right--);
            moved = true;
        }
        if (!moved) return false;

        const auto stronger = left - equalLeft, weaker = equalRight - right;
        const auto toLeft = std::min(equalLeft - begin, stronger),
                   toRight = std::min(end - equalRight, weaker);
        std::swap_ranges(begin, begin + toLeft, left - toLeft);
        std::swap_ranges(left, left + toRight, end - toRight + 1);
        last = begin + stronger - 1;
        first = end - weaker + 1;
        return true;
    }

    Key key_;
};

template <class T, class Key>
void sortStrongestFirst(T* elements, int count, Key key) {
    if (count > 1) StrongestFirst<T, Key>(key).sort(elements, elements + count - 1);
}

}  // namespace tov
