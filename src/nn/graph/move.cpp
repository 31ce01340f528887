/*
 * Selects, copies, reshapes and fills strided views of tensors. A selection changes only a view's
 * pointer, sizes and steps, and touches no element. copy() pairs the axes of both sides, merges
 * those without gaps and runs the loops that remain. reshape() can't pair axes, so two walks
 * advance side by side by the shorter gapless piece. Errors are returned before the first element
 * is written.
 */
#include "nn/graph/move.h"

#include <algorithm>
#include <cstring>

namespace tov::nn {
namespace {

// Outermost axis first. D has the highest number but stands third, so counting axes from 0 to 4
// would give another order.
constexpr std::array<int, kAxes> kMemoryOrder{kAxisN, kAxisC, kAxisD, kAxisH, kAxisW};

/// One loop of a copy.
struct Loop {
    ptrdiff_t count, from, to;
};

// Each level of recursion takes one loop, and the last is the innermost. `loops` must be at least
// 1.
template <class T>
void copyLoops(const T* from, T* to, const Loop* loop, int loops) {
    if (loops > 1) {
        for (ptrdiff_t i = 0; i < loop->count; ++i) {
            copyLoops(from + i * loop->from, to + i * loop->to, loop + 1, loops - 1);
        }
    } else if (loop->from == 1 && loop->to == 1) {
        std::memmove(to, from, static_cast<size_t>(loop->count) * sizeof(T));
    } else {
        for (ptrdiff_t i = 0; i < loop->count; ++i) to[i * loop->to] = from[i * loop->from];
    }
}

/// Calls f with a value of the type that has elements of this size.
template <class F>
NetStatus withElement(uint32_t bytes, F f) {
    // Elements move as unsigned integers, so floats keep their exact bits. The value passed only
    // carries the type.
    switch (bytes) {
        case 1:
            return f(uint8_t{});
        case 2:
            return f(uint16_t{});
        case 4:
            return f(uint32_t{});
        default:
            return NetStatus::unsupported;
    }
}

/// Goes through a view's elements in the order of memory, by pieces that have no gaps inside.
class Walk {
  public:
    explicit Walk(const View& v) : view_(v) {
        for (; outer_ > 0; --outer_) {
            const int axis = kMemoryOrder[outer_ - 1];
            // An axis of size 1 is never stepped along, so its step doesn't matter. With W 5, H 4,
            // D 1 and a C step of 24, pieces have 20 elements and C stays outside.
            if (v.size[axis] != 1 && v.step[axis] != piece_) break;
            piece_ *= v.size[axis];
        }
        left_ = piece_;
    }
    ptrdiff_t offset() const { return offset_ + piece_ - left_; }
    /// Elements up to the next gap.
    ptrdiff_t left() const { return left_; }
    // n must not exceed left(), since any excess would be lost.
    void advance(ptrdiff_t n) {
        left_ -= n;
        if (left_ > 0) return;
        left_ = piece_;
        for (int i = outer_ - 1; i >= 0; --i) {
            const int axis = kMemoryOrder[i];
            offset_ += view_.step[axis];
            if (++at_[axis] < view_.size[axis]) return;
            // The axis has run through, so its steps are taken back and the next outer axis moves
            // on. Behind the last piece the walk is at its start again; the caller has to count.
            offset_ -= at_[axis] * view_.step[axis];
            at_[axis] = 0;
        }
    }

  private:
    const View& view_;
    std::array<int, kAxes> at_{};
    int outer_ = kAxes;  ///< axes that lead from piece to piece
    ptrdiff_t piece_ = 1, left_ = 1, offset_ = 0;
};

}  // namespace

View View::every(int axis, int first, int stride, int count) const {
    if (axis < 0 || axis >= kAxes || !data || count < 0 || first < 0) return {};
    // The last element must lie inside: of 10, first 1 and stride 3 allow a count of 3 (index 7)
    // but not 4 (index 10). 64 bits keep the product from overflowing.
    if (count > 0 && (stride < 1 || first + int64_t{count - 1} * stride >= size[axis])) return {};
    View v = *this;
    v.data += first * step[axis] * elementBytes;
    v.size[axis] = count;
    v.step[axis] *= stride;
    return v;
}

View View::turned(const std::array<int, kAxes>& order) const {
    View v = *this;
    for (int i = 0; i < kAxes; ++i) {
        if (order[i] < 0 || order[i] >= kAxes) return {};
        v.size[i] = size[order[i]];
        // Read from this view, as v is already partly overwritten.
        v.step[i] = step[order[i]];
    }
    return v;
}

int64_t View::count() const {
    int64_t n = 1;
    for (const int s : size) n *= std::max(s, 0);
    return n;
}

View view(const TovN_Blob_Stru* blob) {
    if (!blob) return {};
    const Tensor<uint8_t> t = tensor<uint8_t>(blob);
    // A tensor without a type holds floats.
    return {t.data,
            blob->data_type == kNone ? 4 : elementBytes(blob->data_type),
            {t.n, t.c, t.h, t.w, t.d},
            {t.item, t.volume, t.row, 1, t.plane}};
}

NetStatus copy(const View& from, const View& to) {
    if (!from.data || !to.data) return NetStatus::invalid;
    if (from.size != to.size || from.elementBytes != to.elementBytes) return NetStatus::badShape;
    if (to.count() == 0 || (from.data == to.data && from.step == to.step)) return NetStatus::ok;

    // Axes that follow each other without a gap on both sides become one loop.
    std::array<Loop, kAxes> loops;
    int n = 0;
    for (const int axis : kMemoryOrder) {
        const Loop inner{to.size[axis], from.step[axis], to.step[axis]};
        if (inner.count == 1) continue;
        // Dense sizes C 3, H 4, W 5 become 12 rows of 5, then one run of 60. A gap on either side
        // keeps the loops apart.
        if (n > 0 && loops[n - 1].from == inner.count * inner.from &&
            loops[n - 1].to == inner.count * inner.to) {
            loops[n - 1] = {loops[n - 1].count * inner.count, inner.from, inner.to};
        } else {
            loops[n++] = inner;
        }
    }
    // All sizes are 1, but copyLoops() needs a loop.
    if (n == 0) loops[n++] = {1, 1, 1};
    return withElement(to.elementBytes, [&](auto element) {
        using T = decltype(element);
        copyLoops(reinterpret_cast<const T*>(from.data), reinterpret_cast<T*>(to.data), loops.data(), n);
        return NetStatus::ok;
    });
}

NetStatus reshape(const View& from, const View& to) {
    if (!from.data || !to.data) return NetStatus::invalid;
    const int64_t count = to.count();
    if (from.count() != count || from.elementBytes != to.elementBytes) return NetStatus::badShape;
    return withElement(to.elementBytes, [&](auto element) {
        using T = decltype(element);
        Walk source(from), target(to);
        for (int64_t done = 0; done < count;) {
            const ptrdiff_t n = std::min(source.left(), target.left());
            const T* const in = reinterpret_cast<const T*>(from.data) + source.offset();
            T* const out = reinterpret_cast<T*>(to.data) + target.offset();
            if (n == 1) {
                *out = *in;
            } else {
                std::memmove(out, in, static_cast<size_t>(n) * sizeof(T));
            }
            source.advance(n);
            target.advance(n);
            done += n;
        }
        return NetStatus::ok;
    });
}

NetStatus fill(const View& to, uint32_t value) {
    View from = to;
    from.data = reinterpret_cast<uint8_t*>(&value);
    // With steps of 0 every read gets the same value.
    from.step = {};
    return to.data ? copy(from, to) : NetStatus::invalid;
}

}  // namespace tov::nn
