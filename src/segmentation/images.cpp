// The exported functions that cut, resize and turn images.
#include <algorithm>
#include <cstring>

#include "base/buf.h"
#include "base/numeric.h"
#include "base/plane.h"
#include "imgproc/geometry/rotate_pixels.h"
#include "tovalin/toolkit/color.h"
#include "tovalin/toolkit/geometry.h"
#include "tovalin/toolkit/resize.h"
#include "tovalin/toolkit/segmentation_tools.h"

namespace {

using tov::Buf;
using tov::Plane;
using Image = __tag_PXFR_OFFSCREEN;

// A width or height below 1 means no pixels; windowOf can return negative ones, so callers test
// for that.
struct Window {
    int32_t left, top, width, height;
};

// A pitch of 0 stands for rows without gaps.
int32_t pitchOf(const Image& image, int plane, int32_t rowBytes) {
    return image.pitches[plane] ? image.pitches[plane] : rowBytes;
}

/// The part of the image that the rectangle means, from an even column and row on. Without pixels when the
/// rectangle lies beside the image.
Window windowOf(const Image& image, const __tag_rect* crop) {
    if (!crop) return {0, 0, image.width, image.height};
    if (crop->right < std::max(crop->left, 0) || crop->bottom < std::max(crop->top, 0)) return {};
    // Right and bottom are inclusive and go down to an even number, unless they reach past the
    // image, where the last column counts: in 100 columns, 3 to 10 becomes left 2 and width 9, and
    // a right of 100 gives column 99. A rectangle wholly to the right comes out with a width below
    // 1.
    const auto last = [](int32_t end, int32_t size) { return end < size ? end / 2 * 2 : size - 1; };
    const int32_t left = std::max(crop->left, 0) & ~1, top = std::max(crop->top, 0) & ~1;
    return {left, top, last(crop->right, image.width) - left + 1, last(crop->bottom, image.height) - top + 1};
}

// Looks at plane 0 only; the functions for two-plane frames test the chroma plane themselves.
bool usable(const Image* source, const Image* destination, uint32_t from, uint32_t to) {
    return source && destination && source->format == from && destination->format == to &&
           source->planes[0] && destination->planes[0] && source->width > 0 && source->height > 0 &&
           destination->width > 0 && destination->height > 0;
}

bool quarterTurn(int32_t angle) { return angle == 90 || angle == 270; }

/// An image of pixels without gaps in a block.
Image packed(uint32_t format, uint8_t* block, int32_t width, int32_t height) {
    const int32_t pitch = format == TOV_BGR888 ? 3 * width : width;
    Image image{format, width, height, {block}, {pitch}};
    if (format == TOV_NV12 || format == TOV_NV21) {
        // Chroma follows luma at once. Its pitch is rounded up, since a pair takes two bytes:
        // width 5 gives 6.
        image.planes[1] = block + int64_t{width} * height;
        image.pitches[1] = (width + 1) / 2 * 2;
    }
    return image;
}
// Must agree with `packed`: a 5 x 3 frame takes 15 bytes of luma and 2 rows of 6 for chroma, 27 in
// all.
int64_t packedBytes(uint32_t format, int32_t width, int32_t height) {
    if (format == TOV_BGR888) return int64_t{3} * width * height;
    return int64_t{width} * height + (int64_t{width} + 1) / 2 * 2 * ((int64_t{height} + 1) / 2);
}

/// The window of a two-plane frame, as an image of its own.
Image framePart(const Image& frame, const Window& w) {
    // The window starts on an even column and row, so w.left bytes into a chroma row is the start
    // of a pair and w.top / 2 is exact. The part points into the frame's own memory and must not
    // outlive it.
    const int32_t lumaPitch = pitchOf(frame, 0, frame.width),
                  chromaPitch = pitchOf(frame, 1, frame.width / 2 * 2);
    return {frame.format,
            w.width,
            w.height,
            {frame.planes[0] + int64_t{w.top} * lumaPitch + w.left,
             frame.planes[1] + int64_t{w.top / 2} * chromaPitch + w.left},
            {lumaPitch, chromaPitch}};
}

void copyRows(const uint8_t* from, int32_t fromPitch, uint8_t* to, int32_t toPitch, int32_t bytes,
              int32_t rows) {
    for (int32_t y = 0; y < rows; ++y)
        std::memcpy(to + int64_t{y} * toPitch, from + int64_t{y} * fromPitch, static_cast<size_t>(bytes));
}

// Takes everything but NV21 for NV12; callers pass only these two.
int32_t toColour(const Image& frame, const Image& colour) {
    return frame.format == TOV_NV21 ? qcvColorNV21toBGR888u8(&frame, &colour)
                                    : qcvColorNV12toBGR888u8(&frame, &colour);
}

/// Into a packed image. NV12 frames are sampled from their top left corner on, NV21 frames at the centres of
/// pixels: networks for either were trained on that.
int32_t resizeFrame(PlatMemHandle memory, const Image& part, Image& small) {
    // The scratch size goes to the resize as an int32_t, so a width that makes it too large ends
    // with 4, like missing memory.
    const int64_t scratchBytes = int64_t{18} * small.width;
    const auto scratch = Buf<uint8_t>::alloc(scratchBytes, memory);
    if (!scratch || scratchBytes > INT32_MAX) return 4;
    const auto size = static_cast<int32_t>(scratchBytes);
    if (part.format == TOV_NV21) return qcvResizeNV21Bilinear(scratch.data(), size, &part, &small);

    // That resize wants chroma right behind luma.
    const int32_t w = part.width, h = part.height, pitch = part.pitches[0];
    const auto resize = [&](const uint8_t* from, int32_t fromPitch) {
        // The resize gets one pitch for both planes of its result, so `small` has to describe
        // chroma with it: for width 5 the 6 of `packed` becomes 5. Later steps must therefore read
        // the pitch from `small`.
        small.pitches[1] = small.pitches[0];
        return qcvResizeNV12Bilinear(scratch.data(), size, from, w, h, fromPitch, small.planes[0],
                                     small.width, small.height, small.pitches[0]);
    };
    // A frame stored in one block passes straight through if no rows are cut off. Otherwise other
    // rows lie between the window's luma and chroma, and both are copied together first.
    if (part.pitches[1] == pitch && part.planes[1] == part.planes[0] + int64_t{pitch} * h)
        return resize(part.planes[0], pitch);
    const auto whole = Buf<uint8_t>::alloc(int64_t{w} * (h + h / 2), memory);
    if (!whole) return 4;
    copyRows(part.planes[0], pitch, whole.data(), w, w, h);
    copyRows(part.planes[1], part.pitches[1], whole.data() + int64_t{w} * h, w, w / 2 * 2, h / 2);
    return resize(whole.data(), w);
}

/// Resizes before it converts, so that the conversion has few pixels to do. Where U and V stand in a pair
/// makes no difference to resizing and turning.
int32_t frameToColour(PlatMemHandle memory, uint32_t format, int32_t angle, const Image* source,
                      const Image* destination, const __tag_rect* crop) {
    if (!usable(source, destination, format, TOV_BGR888) || !source->planes[1]) return 2;
    const Window window = windowOf(*source, crop);
    if (window.width < 1 || window.height < 1) return 2;
    // The resize comes before the turn, so a quarter turn swaps its target: 640 x 480 at 90
    // degrees is resized to 480 x 640.
    const bool turn = quarterTurn(angle);
    const int32_t width = turn ? destination->height : destination->width,
                  height = turn ? destination->width : destination->height;
    // Each buffer has room for the frame lying and standing, so one size serves `small` and
    // `turned`.
    const int64_t bytes = packedBytes(format, width, height) + packedBytes(format, height, width);
    const auto small = Buf<uint8_t>::alloc(bytes, memory), turned = Buf<uint8_t>::alloc(bytes, memory);
    if (!small || !turned) return 4;

    Image resized = packed(format, small.data(), width, height);
    // Besides the pixels, resizeFrame may set resized.pitches[1], which the turn and the
    // conversion below read.
    if (const int32_t status = resizeFrame(memory, framePart(*source, window), resized)) return status;
    // An angle other than 90, 180 or 270 counts as no turn here; the functions that take means
    // hand it to RGB_rotate, which refuses all of those but 0 and 360.
    if (!turn && angle != 180) return toColour(resized, *destination);
    const Image upright = packed(format, turned.data(), destination->width, destination->height);
    qcvRotateYRestrictAngle(angle, resized.planes[0], static_cast<uint32_t>(resized.pitches[0]), width,
                            height, upright.planes[0], static_cast<uint64_t>(upright.pitches[0]),
                            upright.width, static_cast<uint64_t>(upright.height));
    // Chroma turns as pairs, in half as many rows, so that U and V keep their order. Sizes are
    // rounded down to whole pairs.
    qcvRotateUVRestrictAngle(angle, resized.planes[1], static_cast<uint32_t>(resized.pitches[1]),
                             width / 2 * 2, height / 2, upright.planes[1],
                             static_cast<uint64_t>(upright.pitches[1]), upright.width / 2 * 2,
                             static_cast<uint64_t>(upright.height / 2));
    return toColour(upright, *destination);
}

/// Converts, then takes means, then turns.
int32_t frameToColourByArea(PlatMemHandle memory, uint32_t format, int32_t angle, const Image* source,
                            const Image* destination, const __tag_rect* crop) {
    if (!usable(source, destination, format, TOV_BGR888) || !source->planes[1]) return 2;
    Window window = windowOf(*source, crop);
    if (window.width < 1 || window.height < 1) return 2;
    // Conversion works on blocks of 2 x 2 pixels: convert one column and row more, where the frame has them.
    const int32_t wide = std::min(tov::roundUp(window.width, 2), (source->width - window.left) & ~1),
                  high = std::min(tov::roundUp(window.height, 2), (source->height - window.top) & ~1);
    if (wide < 2 || high < 2) return 2;
    window.width = std::min(window.width, wide);
    window.height = std::min(window.height, high);
    const bool turn = quarterTurn(angle);
    const int32_t width = turn ? destination->height : destination->width,
                  height = turn ? destination->width : destination->height;
    // The window is converted at its full size, so this needs 3 * wide * high bytes.
    const auto whole = Buf<uint8_t>::alloc(packedBytes(TOV_BGR888, wide, high), memory);
    const auto small = Buf<uint8_t>::alloc(packedBytes(TOV_BGR888, width, height), memory);
    if (!whole || !small) return 4;
    const Image colour = packed(TOV_BGR888, whole.data(), wide, high);
    if (const int32_t status = toColour(framePart(*source, {window.left, window.top, wide, high}), colour))
        return status;
    // The pitch spans the converted columns and window.width the wanted ones, so the extra column
    // stays out of the means.
    if (const int32_t status = resize_area(whole.data(), 3 * wide, window.width, window.height, small.data(),
                                           3 * width, width, height, 3)) {
        return status;
    }
    // RGB_rotate knows no pitch: the destination's rows must follow each other without gaps.
    // frameToColour hands the conversion the whole image instead.
    return RGB_rotate(angle, small.data(), destination->planes[0], 3, width, height);
}

/// Resizes the window of an image of packed pixels with a function of the image library.
template <class Resize>
int32_t resizeWindow(PlatMemHandle memory, const Image& source, const Image& destination,
                     const __tag_rect* crop, int32_t bytes, Resize resize) {
    const int32_t from = pitchOf(source, 0, source.width * bytes),
                  to = pitchOf(destination, 0, destination.width * bytes);
    // Equal sizes without a rectangle are a plain copy that keeps each pixel and leaves gaps
    // between rows alone. A rectangle over the whole image goes through the resize.
    if (!crop && source.width == destination.width && source.height == destination.height) {
        copyRows(source.planes[0], from, destination.planes[0], to, source.width * bytes, source.height);
        return 0;
    }
    const Window w = windowOf(source, crop);
    if (w.width < 1 || w.height < 1) return 2;
    const int64_t scratchBytes = int64_t{16} * destination.width;
    const auto scratch = Buf<uint8_t>::alloc(scratchBytes, memory);
    if (!scratch || scratchBytes > INT32_MAX) return 4;
    return resize(scratch.data(), static_cast<int32_t>(scratchBytes),
                  source.planes[0] + int64_t{w.top} * from + int64_t{w.left} * bytes, w.width, w.height, from,
                  destination.planes[0], destination.width, destination.height, to);
}

// `N` is the bytes of a pixel; width and height are the source's, and a quarter turn swaps them
// for the target. Both images are without gaps.
template <int N>
void turnPixels(const uint8_t* source, uint8_t* destination, int32_t width, int32_t height, tov::Turn turn) {
    const bool quarter = turn != tov::Turn::half;
    const int32_t w = quarter ? height : width, h = quarter ? width : height;
    tov::rotatePixels<N>(nullptr, {source, N * width, height, ptrdiff_t{N} * width},
                         {destination, N * w, h, ptrdiff_t{N} * w}, turn);
}

/// The rectangle with its last column and row, inside the buffer.
bool insideBuffer(const __tag_rect* rect, int32_t width, int32_t height) {
    // Right and bottom are inclusive: with 100 columns 99 passes and 100 doesn't. Unlike windowOf,
    // it cuts nothing to fit and rounds nothing.
    return rect && rect->left >= 0 && rect->top >= 0 && rect->left <= rect->right &&
           rect->top <= rect->bottom && rect->right < width && rect->bottom < height;
}

}  // namespace

// The angle is applied after the resize, so `destination` has the size of the turned picture.
int32_t NV212RGB_Resize_Rotate_sgl(PlatMemHandle memory, int32_t angle, const Image* source,
                                   const Image* destination, const __tag_rect* crop) {
    return frameToColour(memory, TOV_NV21, angle, source, destination, crop);
}
int32_t NV122RGB_Resize_Rotate_sgl(PlatMemHandle memory, int32_t angle, const Image* source,
                                   const Image* destination, const __tag_rect* crop) {
    return frameToColour(memory, TOV_NV12, angle, source, destination, crop);
}
int32_t NV212RGB_Resize_area_Rotate_sgl(PlatMemHandle memory, int32_t angle, const Image* source,
                                        const Image* destination, const __tag_rect* crop) {
    return frameToColourByArea(memory, TOV_NV21, angle, source, destination, crop);
}
int32_t NV122RGB_Resize_area_Rotate_sgl(PlatMemHandle memory, int32_t angle, const Image* source,
                                        const Image* destination, const __tag_rect* crop) {
    return frameToColourByArea(memory, TOV_NV12, angle, source, destination, crop);
}
int32_t NV212RGB_Resize_sgl(PlatMemHandle memory, const Image* source, const Image* destination,
                            const __tag_rect* crop) {
    return frameToColour(memory, TOV_NV21, 0, source, destination, crop);
}

// `crop` is rounded to even columns and rows for colour images too, because it goes through
// windowOf. Bad arguments give 2, missing memory 4.
int32_t RGB2RGB_Resize(PlatMemHandle memory, const Image* source, const Image* destination,
                       const __tag_rect* crop) {
    if (!usable(source, destination, TOV_BGR888, TOV_BGR888)) return 2;
    return resizeWindow(memory, *source, *destination, crop, 3, qcvResizeRGB888Bilinear);
}
int32_t RGB2RGB_Resize_area(PlatMemHandle memory, const Image* source, const Image* destination,
                            const __tag_rect* crop) {
    if (!usable(source, destination, TOV_BGR888, TOV_BGR888)) return 2;
    // Adapts resize_area to the arguments of the library's resizes: it needs no scratch memory,
    // and takes the pitch before the sizes.
    return resizeWindow(memory, *source, *destination, crop, 3,
                        [](void*, int32_t, const uint8_t* from, int32_t width, int32_t height, int32_t pitch,
                           uint8_t* to, int32_t toWidth, int32_t toHeight, int32_t toPitch) {
                            return resize_area(from, pitch, width, height, to, toPitch, toWidth, toHeight, 3);
                        });
}
int32_t GRAY2GRAY_Resize(PlatMemHandle memory, const Image* source, const Image* destination,
                         const __tag_rect* crop) {
    if (!usable(source, destination, TOV_GRAY8, TOV_GRAY8)) return 2;
    return resizeWindow(memory, *source, *destination, crop, 1, qcvResizeSingleComponentBilinear);
}

// Turns pixels of 1 to 4 bytes, so masks as well as colours. `width` and `height` describe the
// source; a quarter turn writes rows of `height` pixels. The two buffers must not overlap.
int32_t RGB_rotate(int32_t angle, const uint8_t* source, uint8_t* destination, int32_t pixelBytes,
                   int32_t width, int32_t height) {
    constexpr decltype(&turnPixels<1>) kTurn[] = {turnPixels<1>, turnPixels<2>, turnPixels<3>, turnPixels<4>};
    if (!source || !destination || pixelBytes < 1 || width < 1 || height < 1) return 2;
    if (angle == 0 || angle == 360) {
        // size_t{1} comes first so that the product isn't worked out in int.
        std::memcpy(destination, source, size_t{1} * pixelBytes * width * height);
        return 0;
    }
    if (pixelBytes > 4 || (angle != 90 && angle != 180 && angle != 270)) return 2;
    // The cast takes Turn's values to be the degrees themselves. The checks above keep both it and
    // the index within range.
    kTurn[pixelBytes - 1](source, destination, width, height, static_cast<tov::Turn>(angle));
    return 0;
}

int32_t Gray_Resize_bilinear_buffer(PlatMemHandle memory, const uint8_t* source, int32_t sourceWidth,
                                    int32_t sourceHeight, uint8_t* destination, int32_t width,
                                    int32_t height) {
    // The last column and row are inclusive, hence the - 1. An empty source makes `right` -1,
    // which insideBuffer refuses.
    const __tag_rect whole{0, 0, sourceWidth - 1, sourceHeight - 1};
    return Gray_Crop_Resize_bilinear_buffer(memory, source, sourceWidth, sourceHeight, destination, width,
                                            height, &whole);
}
int32_t Gray_Crop_Resize_bilinear_buffer(PlatMemHandle memory, const uint8_t* source, int32_t sourceWidth,
                                         int32_t sourceHeight, uint8_t* destination, int32_t width,
                                         int32_t height, const __tag_rect* rect) {
    // The rectangle is taken to the pixel, without the even start that windowOf gives. Source rows
    // are sourceWidth bytes apart, destination rows `width`.
    if (!source || !destination || width < 1 || height < 1 || !insideBuffer(rect, sourceWidth, sourceHeight))
        return 2;
    const int64_t scratchBytes = int64_t{12} * width;
    const auto scratch = Buf<uint8_t>::alloc(scratchBytes, memory);
    if (!scratch || scratchBytes > INT32_MAX) return 4;
    return qcvResizeSingleComponentBilinear(scratch.data(), static_cast<int32_t>(scratchBytes),
                                            source + int64_t{rect->top} * sourceWidth + rect->left,
                                            rect->right - rect->left + 1, rect->bottom - rect->top + 1,
                                            sourceWidth, destination, width, height, width);
}
int32_t RGB2RGB_Resize_area_buffer(PlatMemHandle memory, const uint8_t* source, int32_t sourceWidth,
                                   int32_t sourceHeight, uint8_t* destination, int32_t width,
                                   int32_t height) {
    const __tag_rect whole{0, 0, sourceWidth - 1, sourceHeight - 1};
    return RGB2RGB_Crop_Resize_area_buffer(memory, source, sourceWidth, sourceHeight, destination, width,
                                           height, &whole);
}
// Tests only what it needs to find the first pixel; resize_area refuses a null destination and
// sizes below 1. The memory handle isn't used here.
int32_t RGB2RGB_Crop_Resize_area_buffer(PlatMemHandle, const uint8_t* source, int32_t sourceWidth,
                                        int32_t sourceHeight, uint8_t* destination, int32_t width,
                                        int32_t height, const __tag_rect* rect) {
    if (!source || !insideBuffer(rect, sourceWidth, sourceHeight)) return 2;
    return resize_area(source + 3 * (int64_t{rect->top} * sourceWidth + rect->left), 3 * sourceWidth,
                       rect->right - rect->left + 1, rect->bottom - rect->top + 1, destination, 3 * width,
                       width, height, 3);
}
// Null buffers and sizes below 1 pass through `packed` and are refused in RGB2RGB_Resize. Without
// a rectangle, equal sizes end in a plain copy.
int32_t RGB2RGB_Resize_buffer(PlatMemHandle memory, const uint8_t* source, int32_t sourceWidth,
                              int32_t sourceHeight, uint8_t* destination, int32_t width, int32_t height) {
    const Image from = packed(TOV_BGR888, const_cast<uint8_t*>(source), sourceWidth, sourceHeight),
                to = packed(TOV_BGR888, destination, width, height);
    return RGB2RGB_Resize(memory, &from, &to, nullptr);
}
