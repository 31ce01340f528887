// The windows in which a cascade saw a face, and what becomes of them on the way to a face.
#pragma once

#include <cstddef>
#include <iterator>

#include "tovalin/faces.h"

/// A single window or, as their mean, several that show the same face.
struct KfdFaceCandidate {
    int32_t score;  ///< how sure the cascade was; of several windows, the highest
    int32_t view;   ///< 16 * direction + model, see frontalView()
    int32_t x, y;   ///< upper left corner, in pixels of the reduced image
    int32_t width;
    int32_t height;      ///< the same, but during confirmation the label of a pair
    int32_t neighbours;  ///< how many windows it stands for
};

namespace tov {

/// Upright faces get a view of their own once windows have been grouped.
constexpr int32_t frontalView(int32_t direction) { return 16 * direction - 1; }
constexpr int32_t groupedView(int32_t view, int32_t direction) {
    return view == 16 * direction ? frontalView(direction) : view;
}

/// A list of candidates for a range-based for.
class Candidates {
  public:
    class iterator {
      public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = KfdFaceCandidate;
        using difference_type = std::ptrdiff_t;
        using pointer = value_type*;
        using reference = value_type&;

        iterator() = default;
        iterator(const KfdSeqBlock* block, int32_t left) : block_(block), left_(left) {}
        reference operator*() const { return reinterpret_cast<pointer>(block_->data)[index_]; }
        pointer operator->() const { return &**this; }
        iterator& operator++() {
            --left_;
            if (++index_ == block_->count) {
                block_ = block_->next;
                index_ = 0;
            }
            return *this;
        }
        bool operator==(const iterator& other) const { return left_ == other.left_; }

      private:
        const KfdSeqBlock* block_ = nullptr;
        int32_t index_ = 0;
        int32_t left_ = 0;
    };

    explicit Candidates(const KfdSeq* seq) : seq_(seq) {}
    iterator begin() const { return {seq_->blockList, seq_->elemCount}; }
    iterator end() const { return {}; }

  private:
    const KfdSeq* seq_;
};

}  // namespace tov
