#include "tensor/bordered.h"

#include <algorithm>

namespace tov {
namespace {

void separate(const float* __restrict in, int pairs, float* __restrict even, float* __restrict odd) {
    for (int i = 0; i < pairs; ++i) {
        even[i] = in[2 * i];
        odd[i] = in[2 * i + 1];
    }
}

}  // namespace

Status Bordered::make(const Window& window, int outWidth, int outHeight, int maps, MemorySource memory,
                      Bordered& b) {
    b.window_ = window;
    b.part_ = outWidth + (window.width - 1) * window.dilationX / window.strideX;
    b.rows_ = (outHeight - 1) * window.strideY + (window.height - 1) * window.dilationY + 1;
    b.data_ = Buf<float>::alloc(b.mapPitch() * maps, memory);
    b.taps_ = Buf<ptrdiff_t>::alloc(window.taps(), memory);
    if (!b.data_ || !b.taps_) return Status::noMemory;
    for (int t = 0; t < window.taps(); ++t) {
        const int x = t % window.width * window.dilationX;
        b.taps_[t] = t / window.width * window.dilationY * b.rowPitch() + b.place(x);
    }
    return Status::ok;
}

void Bordered::fill(Maps<const float> plane, int map) const {
    for (int y = 0; y < rows_; ++y) {
        float* out = row(map, y);
        for (int phase = 0; phase < window_.strideX; ++phase, out += part_) {
            gatherRow(plane, window_, phase - window_.left, y - window_.top, window_.strideX, part_, out);
        }
    }
}

void Bordered::refill(Maps<const float> plane) const {
    if (window_.repeatEdge || window_.left < 0 || window_.strideX > 2) return fill(plane, 0);
    const int width = std::min(plane.width, part_ * window_.strideX - window_.left);
    const int first = std::max(0, window_.top), end = std::min(rows_, window_.top + plane.height);
    const float* in = plane.row(0, first - window_.top);
    float* even = row(0, first) + place(window_.left);
    float* odd = row(0, first) + place(window_.left + 1);
    for (int y = first; y < end; ++y, in += plane.rowPitch, even += rowPitch(), odd += rowPitch()) {
        if (window_.strideX == 1) {
            std::copy_n(in, width, even);
        } else {
            separate(in, width / 2, even, odd);
            if (width % 2) even[width / 2] = in[width - 1];
        }
    }
}

}  // namespace tov
