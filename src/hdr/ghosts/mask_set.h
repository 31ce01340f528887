// Masks of the ghost stage, 0 or 255, and how they are combined. Planes have rows without gaps.
#pragma once

#include <algorithm>

#include "base/buf.h"
#include "base/status.h"
#include "hdr/frames/plane_tools.h"

namespace tov {

using Mask = Plane<uint8_t>;
using ConstMask = Plane<const uint8_t>;

/// Several masks of one size, clear at first.
class MaskSet {
  public:
    Status create(int count, int width, int height) {
        width_ = width;
        height_ = height;
        // Multiplying in 64 bits keeps the size from overflowing an int. A second call replaces
        // the buffer, so masks handed out earlier must not be used after it.
        buffer_ = Buf<uint8_t>::zeroed(int64_t{count} * width * height);
        return buffer_ ? Status::ok : Status::noMemory;
    }
    Status create(int count, ConstMask asLargeAs) { return create(count, asLargeAs.width, asLargeAs.height); }
    // Gives a writable view, even of a const set, that lasts only as long as the buffer. The index
    // isn't checked.
    Mask operator[](int i) const {
        return {buffer_.data() + int64_t{i} * width_ * height_, width_, height_, width_};
    }

  private:
    Buf<uint8_t> buffer_;
    int width_ = 0, height_ = 0;
};

/// mask(x, y) = f(mask(x, y), others(x, y)...)
template <class F, class... Other>
void combine(Mask mask, const F& f, const Other&... others) {
    for (int y = 0; y < mask.height; ++y) {
        uint8_t* const row = mask.row(y);
        // All inputs at a pixel are read before it is written, so f sees the old value and the
        // mask may also be one of the others. These must be at least as large as the mask. Results
        // are cut to 8 bits: 256 would become 0.
        for (int x = 0; x < mask.width; ++x) row[x] = static_cast<uint8_t>(f(row[x], others.row(y)[x]...));
    }
}

inline void clear(Mask mask) {
    combine(mask, [](int) { return 0; });
}
inline void copy(ConstMask from, Mask to) {
    combine(
        to, [](int, int m) { return m; }, from);
}
inline void setWhere(Mask mask, ConstMask where) {
    combine(
        mask, [](int m, int w) { return w ? 255 : m; }, where);
}
inline void clearWhere(Mask mask, ConstMask where) {
    combine(
        mask, [](int m, int w) { return w ? 0 : m; }, where);
}
inline void keepWhere(Mask mask, ConstMask where) {
    combine(
        mask, [](int m, int w) { return w ? m : 0; }, where);
}

inline void shrinkAndGrow(Mask mask, int shrink, int grow) {
    KME_Erode_N(mask, shrink);
    KME_Dilate_N(mask, grow);
}
/// Removes what is thinner than twice `n`.
inline void openMask(Mask mask, int n) { shrinkAndGrow(mask, n, n); }
// Closes narrow gaps if both numbers are equal; unequal ones also leave the mask larger or
// smaller.
inline void growAndShrink(Mask mask, int grow, int shrink) {
    KME_Dilate_N(mask, grow);
    KME_Erode_N(mask, shrink);
}

// Any value but 0 counts, not only 255.
inline int64_t countSet(ConstMask mask) {
    int64_t count = 0;
    for (int y = 0; y < mask.height; ++y)
        count += mask.width - std::count(mask.row(y), mask.row(y) + mask.width, uint8_t{0});
    return count;
}

}  // namespace tov
