// Views of tensors, for everything that only moves elements: cutting, joining, turning, interleaving and
// padding, between tensors of any layout and the buffers of callers.
//
//     NN_TRY(copy(view(in).part(kAxisC, 3, 5), view(out)));
#pragma once

#include <array>

#include "nn/graph/graph.h"

namespace tov::nn {

/// As in TovN_Blob_Stru::dims. In memory D comes between C and H.
enum Axis { kAxisN, kAxisC, kAxisH, kAxisW, kAxisD, kAxes };

/// The elements along five axes, with the distance from one to the next, counted in elements. A selection
/// that the tensor doesn't hold gives a view without data, and copying that is an error.
struct View {
    uint8_t* data = nullptr;
    uint32_t elementBytes = 0;
    std::array<int, kAxes> size{};
    std::array<ptrdiff_t, kAxes> step{};

    View part(int axis, int first, int count) const { return every(axis, first, 1, count); }
    /// `count` elements from `first` on, `stride` apart.
    View every(int axis, int first, int stride, int count) const;
    /// Axis i of the result is axis order[i] of this view.
    View turned(const std::array<int, kAxes>& order) const;
    int64_t count() const;
};

View view(const TovN_Blob_Stru* blob);

/// to = from, element by element. Both need the same sizes, else badShape; invalid without data. A tensor
/// may be copied onto itself; other overlaps don't work.
NetStatus copy(const View& from, const View& to);

/// The same for tensors of different sizes: both are walked through in the order N, C, D, H, W. They need as
/// many elements, else badShape.
NetStatus reshape(const View& from, const View& to);

/// Sets all elements to the low bytes of `value`.
NetStatus fill(const View& to, uint32_t value);

}  // namespace tov::nn
