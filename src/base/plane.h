// A view of one image plane: the usual argument of pixel code.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace tov {

/// One pixel of an interleaved chroma plane, and one of a colour image.
struct ChromaPair {
    uint8_t v, u;
};
struct Bgr {
    uint8_t b, g, r;
};

/// `height` rows of `width` elements, `pitch` bytes apart. Owns nothing. An interleaved chroma plane
/// is a Plane<ChromaPair>, or a Plane<uint8_t> twice as wide.
template <class T>
struct Plane {
    T* data = nullptr;
    int width = 0;
    int height = 0;
    ptrdiff_t pitch = 0;

    using Byte = std::conditional_t<std::is_const_v<T>, const uint8_t, uint8_t>;

    T* row(int y) const { return reinterpret_cast<T*>(reinterpret_cast<Byte*>(data) + y * pitch); }
    T& at(int x, int y) const { return row(y)[x]; }

    /// The part from (x, y) on; the caller keeps it inside the plane.
    Plane window(int x, int y, int w, int h) const { return {row(y) + x, w, h, pitch}; }
    Plane rows(int first, int end) const { return {row(first), width, end - first, pitch}; }

    /// The same rows as elements of another size.
    template <class U>
    Plane<U> as() const {
        return {reinterpret_cast<U*>(data), static_cast<int>(width * sizeof(T) / sizeof(U)), height, pitch};
    }

    explicit operator bool() const { return data != nullptr; }
    operator Plane<const T>() const requires(!std::is_const_v<T>) { return {data, width, height, pitch}; }
};

/// Copies all of `from` into a plane that is at least as large.
template <class T>
void copyPlane(std::type_identity_t<Plane<const T>> from, Plane<T> to) {
    for (int y = 0; y < from.height; ++y) std::copy_n(from.row(y), from.width, to.row(y));
}

}  // namespace tov
