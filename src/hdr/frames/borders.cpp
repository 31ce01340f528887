// Borders around planes, for callers who read a few pixels beyond what they write.
#include <algorithm>

#include "hdr/frames/plane_tools.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace {

// Copies a plane without gaps between its rows into the middle of one that is two wider and two
// higher, and repeats the edge pixels around it. `dst` needs room for (width + 2) * (height + 2)
// values; an empty plane leaves it untouched.
template <class T>
int32_t extend(const T* src, T* dst, int width, int height) {
    if (width < 1 || height < 1) return TOV_OK;
    const auto out = tov::planeOf(dst, width + 2, height + 2, width + 2);
    for (int y = 0; y < height; ++y, src += width) {
        T* const row = out.row(y + 1);
        std::copy_n(src, width, row + 1);
        row[0] = row[1];
        row[width + 1] = row[width];
    }
    // These rows already have their side borders, so the corners get the nearest corner pixel.
    std::copy_n(out.row(1), width + 2, out.row(0));
    std::copy_n(out.row(height), width + 2, out.row(height + 1));
    return TOV_OK;
}

/// One more is lost on the right and at the bottom.
__tag_rect within(int width, int height, int border) {
    return {border, border, width - 1 - border, height - 1 - border};
}

}  // namespace

int32_t KME_ExtendSize_Int16(const int16_t* src, int16_t* dst, int32_t width, int32_t height) {
    return extend(src, dst, width, height);
}
int32_t KME_ExtendSize_Int32(const int32_t* src, int32_t* dst, int32_t width, int32_t height) {
    return extend(src, dst, width, height);
}

int32_t SetExtendEdge_16(int16_t* plane, int32_t width, int32_t height) {
    tov::hdrFillOutsideRect(tov::planeOf(plane, width, height, width), within(width, height, 1));
    return TOV_OK;
}
int32_t KME_SetExtendEdge_UInt8(uint8_t* plane, int32_t width, int32_t height) {
    tov::hdrFillOutsideRect(tov::planeOf(plane, width, height, width), within(width, height, 1));
    return TOV_OK;
}
int32_t KME_SetExtendEdge_UInt8_size(uint8_t* plane, int32_t width, int32_t height, int32_t border) {
    // A negative border would put the rectangle's corners outside the plane.
    if (border >= 0)
        tov::hdrFillOutsideRect(tov::planeOf(plane, width, height, width), within(width, height, border));
    return TOV_OK;
}
int32_t KME_SetExtendEdgeByRect_UInt8(uint8_t* plane, int32_t width, int32_t height, int32_t pitch,
                                      int32_t left, int32_t right, int32_t top, int32_t bottom) {
    // The rectangle takes left, top, right, bottom, which is not the order of the parameters.
    tov::hdrFillOutsideRect(tov::planeOf(plane, width, height, pitch), {left, top, right, bottom});
    return TOV_OK;
}

// Paints the border in place: at width 10, columns 0, 8 and 9 become 255. With three or fewer
// columns or rows nothing lies inside, and the whole plane turns 255.
int32_t SetExtendEdgeWhite_UInt8(uint8_t* plane, int32_t width, int32_t height) {
    const __tag_rect in = within(width, height, 1);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            if (x < in.left || x >= in.right || y < in.top || y >= in.bottom)
                plane[ptrdiff_t{y} * width + x] = 255;
    return TOV_OK;
}

// Both pitches count values, not bytes. The cap has to come before the cast, which alone would
// keep just the low 8 bits and turn 300 into 44.
void KME_Convert16To8(const int16_t* src, uint8_t* dst, int32_t width, int32_t height, int32_t srcPitch,
                      int32_t dstPitch) {
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            dst[ptrdiff_t{y} * dstPitch + x] =
                static_cast<uint8_t>(std::min<int>(src[ptrdiff_t{y} * srcPitch + x], 255));
}
