// One mask for each person, from a network that gives a score and a mask to every cell of a grid.
#pragma once

#include <utility>

#include "segmentation/model.h"

struct Solo {
    struct Limits {
        int categories;
        float categoryScore;  ///< least score of a cell
        float finalScore;     ///< after masks that resemble a better one were devalued
        int candidates;
        int instances;
        float maskThreshold;
    };
    /// The best first.
    struct Instances {
        int count = 0;
        tov::Buf<int32_t> cells, categories;
    };

    /// `scores` has a grid x grid plane for each category, `masks` a maskHeight x maskWidth plane for each
    /// cell.
    static SegStatus solo_get_instance(const float* masks, const float* scores, int maskHeight, int maskWidth,
                                       int grid, const Limits& limits, PlatMemHandle memory,
                                       Instances& result);
};

/// Masks of 0 and 1, one bit a pixel; each begins a new word.
class BitMasks {
  public:
    BitMasks(int64_t count, int64_t pixels, PlatMemHandle memory)
        : words_((pixels + 63) / 64), bits_(tov::Buf<uint64_t>::zeroed(count * words_, memory)) {}
    explicit operator bool() const { return static_cast<bool>(bits_); }
    void set(int64_t mask, int64_t pixel) {
        bits_[mask * words_ + pixel / 64] |= uint64_t{1} << (pixel % 64);
    }
    int shared(int64_t a, int64_t b) const {
        int count = 0;
        for (int64_t i = 0; i < words_; ++i)
            count += __builtin_popcountll(bits_[a * words_ + i] & bits_[b * words_ + i]);
        return count;
    }

  private:
    int64_t words_;
    tov::Buf<uint64_t> bits_;
};

enum class NmsKernel { gaussian, linear };

/// Lowers the scores of masks by how much they cover better ones of the same category, and by how little
/// those were covered themselves. Candidates come best first.
SegStatus matrix_nms(float* scores, const int32_t* categories, const BitMasks& masks, int count,
                     NmsKernel kernel, float sigma, PlatMemHandle memory);

/// The places of the values in order; equal ones keep theirs.
void sort_indexes(const float* values, int32_t count, bool descending, int32_t* indexes);

/// Exchanges rows and columns in place.
template <class T>
SegStatus transpose(T* matrix, int64_t rows, int64_t columns, PlatMemHandle memory) {
    const int64_t size = rows * columns, last = size - 1;
    if (size < 3) return SegStatus::ok;
    const auto moved = tov::Buf<uint8_t>::zeroed((size + 7) / 8, memory);
    if (!moved) return SegStatus::noMemory;
    for (int64_t start = 1; start < last; ++start) {
        if (moved[start / 8] >> (start % 8) & 1) continue;
        T carried = matrix[start];
        int64_t at = start;
        do {
            at = at * rows % last;
            std::swap(carried, matrix[at]);
            moved[at / 8] = static_cast<uint8_t>(moved[at / 8] | 1 << (at % 8));
        } while (at != start);
    }
    return SegStatus::ok;
}
