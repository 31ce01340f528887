// The walk over the pixels of a line, for code that does more on its way than to set one colour. drawLine in
// draw.h is the usual way to it.
#pragma once

#include "mat/image_mat.h"

namespace tov {

/// Cuts the line from `a` to `b` down to an image of this size. False when no part of it lies inside.
bool clipLine(MatSize size, __tag_point& a, __tag_point& b);

/// A line from left to right, without steps that leave a gap. `count` pixels belong to it, `ptr` is the
/// first:
///
///     for (int i = 0; i < it.count; ++i, it.next()) *it.ptr = 255;
struct LineIterator {
    uint8_t* ptr;
    const uint8_t* ptr0;  ///< the matrix's first pixel
    int32_t step;         ///< of the matrix
    int32_t elemSize;
    int32_t err;  ///< below 0 when the next move also goes across
    int32_t count;
    int32_t minusDelta, plusDelta;  ///< what a move changes in err, and what a move across adds to that
    int32_t minusStep, plusStep;    ///< the same for ptr, in bytes

    void next() {
        const bool across = err < 0;
        err += minusDelta + (across ? plusDelta : 0);
        ptr += minusStep + (across ? plusStep : 0);
    }
};

/// Clips the points and puts the left one first. Outside the matrix, every field is 0.
void lineIteratorInit(LineIterator& it, ImageMat& mat, __tag_point& from, __tag_point& to);

/// Copies one element to every pixel of the line.
void drawLineRaw(ImageMat& mat, __tag_point from, __tag_point to, const void* element);

}  // namespace tov
