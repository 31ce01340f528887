// Feature maps as the network engines' shared arithmetic sees them, and the window that a convolution moves
// over them.
#pragma once

#include <cstddef>
#include <type_traits>

namespace tov {

/// `count` planes of `height` rows of `width` floats. Pitches count floats. Owns nothing.
template <class T>
struct Maps {
    T* data = nullptr;
    int count = 0, height = 0, width = 0;
    ptrdiff_t planePitch = 0, rowPitch = 0;

    T* plane(int c) const { return data + c * planePitch; }
    T* row(int c, int y) const { return plane(c) + y * rowPitch; }
    Maps part(int first, int n) const { return {plane(first), n, height, width, planePitch, rowPitch}; }
    Maps rows(int first, int n) const { return {row(0, first), count, n, width, planePitch, rowPitch}; }
    /// Each plane is one run of floats.
    bool packed() const { return rowPitch == width || height == 1; }

    operator Maps<const T>() const requires(!std::is_const_v<T>) {
        return {data, count, height, width, planePitch, rowPitch};
    }
};

/// Output pixel (x, y) sees input pixels (x strideX - left + i dilationX, y strideY - top + j dilationY) for
/// i below `width` and j below `height`. To compute some of the output's rows only, pass them as the output
/// and take the rows above them off `top`, which may go below 0.
struct Window {
    int height = 1, width = 1;
    int strideY = 1, strideX = 1;
    int dilationY = 1, dilationX = 1;
    int top = 0, left = 0;
    /// What lies outside the input: this value, or the nearest pixel.
    float outside = 0;
    bool repeatEdge = false;

    int taps() const { return height * width; }
};

/// out[i] = pixel (x + i step, y) of `plane`, or what lies outside it.
void gatherRow(const Maps<const float>& plane, const Window& window, int x, int y, int step, int n,
               float* out);

}  // namespace tov
