// A view of one image plane: the usual argument of pixel code.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace tov {

/// `height` rows of `width` elements, `pitch` bytes apart. Owns nothing. An interleaved chroma plane
/// is a Plane<uint8_t> with two elements per pair, or a Plane<uint16_t> with one.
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

    explicit operator bool() const { return data != nullptr; }
    operator Plane<const T>() const requires(!std::is_const_v<T>) { return {data, width, height, pitch}; }
};

}  // namespace tov
