// Borders of convolutions: what lies outside an image.
#pragma once

#include <algorithm>

#include "base/buf.h"
#include "nn/portable/operator.h"

namespace tov::nn::portable {

/// As the field `pad_mode` has them.
enum PadMode : uint32_t { kPadConstant = 0, kPadReflect = 1, kPadSymmetric = 2, kPadReplicate = 3 };

/// Where pixel z of an axis of `size` pixels is taken from; -1 for a constant outside.
inline int paddedFrom(uint32_t mode, int z, int size) {
    if (z >= 0 && z < size) return z;
    const int edge = mode == kPadSymmetric ? 1 : 0;
    switch (mode) {
        case kPadReflect:
        case kPadSymmetric:
            return z < 0 ? -z - edge : 2 * size - 2 + edge - z;
        case kPadReplicate:
            return std::clamp(z, 0, size - 1);
        default:
            return -1;
    }
}

/// Whether mirrored pads stay inside the axis: they are folded once.
inline bool padsFit(uint32_t mode, int begin, int end, int size) {
    if (mode != kPadReflect && mode != kPadSymmetric) return true;
    return std::max(begin, end) <= (mode == kPadReflect ? size - 1 : size);
}

struct Pads {
    int top, left, bottom, right;
    bool none() const { return top == 0 && left == 0 && bottom == 0 && right == 0; }
};

/// One image with its borders written out, so that no window leaves it.
template <class T>
class PaddedImage {
  public:
    explicit PaddedImage(MemorySource memory) : handle_(memory) {}

    NetStatus make(const Tensor<T>& in, int n, const Pads& pads, uint32_t mode, T value) {
        image_ = in;
        image_.n = 1;
        image_.data = in.planeAt(n, 0);
        if (pads.none()) return NetStatus::ok;
        if (!padsFit(mode, pads.top, pads.bottom, in.h) || !padsFit(mode, pads.left, pads.right, in.w)) {
            return NetStatus::invalid;
        }
        Tensor<T> wide{nullptr, 1, in.c, in.h + pads.top + pads.bottom, in.w + pads.left + pads.right};
        if (wide.h <= 0 || wide.w <= 0) return NetStatus::badShape;
        wide.row = wide.w;
        wide.plane = wide.volume = wide.row * wide.h;
        wide.item = wide.plane * wide.c;
        if (!memory_ || memory_.size() < wide.item) memory_ = Buf<T>::alloc(wide.item, handle_);
        if (!memory_) return NetStatus::noMemory;
        wide.data = memory_.data();
        for (int c = 0; c < in.c; ++c) {
            for (int y = 0; y < wide.h; ++y) {
                const int from = paddedFrom(mode, y - pads.top, in.h);
                copyRow(from < 0 ? nullptr : image_.planeAt(0, c) + from * in.row, in.w, pads.left, mode,
                        value, wide.planeAt(0, c) + y * wide.row, wide.w);
            }
        }
        image_ = wide;
        return NetStatus::ok;
    }
    const Tensor<T>& image() const { return image_; }

  private:
    static void copyRow(const T* in, int size, int left, uint32_t mode, T value, T* out, int width) {
        for (int x = 0; x < width; ++x) {
            const int from = in ? paddedFrom(mode, x - left, size) : -1;
            out[x] = from < 0 ? value : in[from];
        }
    }

    MemorySource handle_;
    Buf<T> memory_;
    Tensor<T> image_;
};

}  // namespace tov::nn::portable
