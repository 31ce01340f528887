// For operators that go through whole tensors: loops over planes, and what they say when tensors don't fit.
#pragma once

#include "base/buf.h"
#include "nn/graph/move.h"
#include "nn/vector/op.h"

namespace tov::nn::vector {

using portable::forChannels;
using portable::zeroOf;

/// Passes on the status of a step. If that failed, a line says who had called it.
inline NetStatus trace(NetStatus status, Place place, const char* message) {
    return status == NetStatus::ok ? status : fail(place, status, "%s", message);
}

/// One size and the same places in memory.
template <class T>
bool sameStorage(const Tensor<T>& a, const Tensor<T>& b) {
    return sameSize(a, b) && a.row == b.row && a.plane == b.plane;
}

/// Planes that lie anywhere, as the tensor of one image.
template <class T>
Tensor<T> planesAt(T* data, int c, int h, int w, ptrdiff_t row, ptrdiff_t plane) {
    return {data, 1, c, h, w, 1, row, plane, plane, plane * c};
}

template <class T>
View viewOf(const Tensor<T>& t) {
    return {reinterpret_cast<uint8_t*>(const_cast<std::remove_const_t<T>*>(t.data)),
            sizeof(T),
            {t.n, t.c, t.h, t.w, t.d},
            {t.item, t.volume, t.row, 1, t.plane}};
}

/// A routine whose messages about missing data and about different sizes stand at these lines.
struct Checks {
    const char* routine;
    int noData, otherSize;
};

/// Whether both tensors have memory and one size.
template <class T>
NetStatus checkImages(const Tensor<T>& in, const Tensor<T>& out, const Checks& at) {
    if (!in || !out) {
        return fail({at.routine, at.noData}, NetStatus::invalid, "pfInImgData: %p, pfOutImgData: %p\n",
                    static_cast<const void*>(in.data), static_cast<const void*>(out.data));
    }
    if (sameStorage(in, out)) return NetStatus::ok;
    return fail({at.routine, at.otherSize}, NetStatus::invalid,
                "iInW: %d, iOutW: %d, iInH: %d, iOutH: %d, iInCh: %d, iOutCh: %d, iInPitch: %d, iOutPitch: "
                "%d\n",
                in.w, out.w, in.h, out.h, in.c, out.c, static_cast<int>(in.plane),
                static_cast<int>(out.plane));
}

/// out = f(in) for all elements, gaps included. Both tensors are stored alike.
template <class T, class F>
void mapElements(const Tensor<T>& in, const Tensor<T>& out, F f) {
    const ptrdiff_t count = out.n * out.item;
    for (ptrdiff_t i = 0; i < count; ++i) out.data[i] = f(in.data[i]);
}

/// The same for 8-bit tensors, with f called once for each value.
template <class F>
void mapBytes(const Tensor<uint8_t>& in, const Tensor<uint8_t>& out, F f) {
    uint8_t table[256];
    for (int q = 0; q < 256; ++q) table[q] = f(q);
    mapElements(in, out, [&](uint8_t q) { return table[q]; });
}

/// out = f(in, c) for each element of channel c.
template <class T, class F>
void mapChannels(const Tensor<T>& in, const Tensor<T>& out, F f) {
    forChannels(out, [&](int n, int c) {
        const T* const from = in.planeAt(n, c);
        T* const to = out.planeAt(n, c);
        for (ptrdiff_t i = 0; i < out.volume; ++i) to[i] = f(from[i], c);
    });
}

}  // namespace tov::nn::vector
