/*
 * Halves images and takes their gradients, for bytes and for 32-bit pixels with the same
 * templates. The exported functions check sizes before they pass planes to halve and gradients.
 * halveLevels and findGradients work on whole pyramids without such checks and rely on images of
 * matching sizes; the gradients of a level need its pixels, so halving comes first.
 */
#include "hdr/align/pyramid.h"

#include <algorithm>
#include <type_traits>

#include "hdr/align/small_images.h"

namespace tov {
namespace {

// The weights of a halved pixel add up to 16: bytes reach 4080, which fits an int, but 32-bit
// pixels need 36 bits.
template <class T>
using Sum = std::conditional_t<sizeof(T) == 1, int, int64_t>;

/// Pixel (x, y) is the mean of the 3 x 3 around (2x, 2y), weighted 1 2 1 both ways and rounded down. Edge
/// pixels repeat on the left and above.
template <class T>
void halve(Plane<const T> src, Plane<T> dst) {
    // Only the left and upper edges are clamped. The last reads are row 2 * height - 1 and column
    // 2 * width - 1 of the source, so it must be at least twice as large as dst.
    for (int y = 0; y < dst.height; ++y) {
        const T *const above = src.row(std::max(2 * y - 1, 0)), *const middle = src.row(2 * y),
                       *const below = src.row(2 * y + 1);
        T* const out = dst.row(y);
        const auto column = [&](int x) { return Sum<T>{above[x]} + 2 * Sum<T>{middle[x]} + below[x]; };
        // Column -1 repeats column 0, whose weight becomes 1 + 2. In a flat area of 100 each
        // column sums to 400, and (3 * 400 + 400) >> 4 is 100 again.
        if (dst.width > 0) out[0] = static_cast<T>((3 * column(0) + column(1)) >> 4);
        for (int x = 1; x < dst.width; ++x) {
            out[x] = static_cast<T>((column(2 * x - 1) + 2 * column(2 * x) + column(2 * x + 1)) >> 4);
        }
    }
}

/// Sobel gradients to the right and down, an eighth of their value, rounded down. Edge pixels repeat outside.
template <class T, class Slope>
void gradients(Plane<const T> src, Plane<Slope> dx, Plane<Slope> dy) {
    const int last = src.width - 1;
    // An image without columns has last = -1 and must be skipped, because the first pixel is
    // written unconditionally.
    for (int y = 0; last >= 0 && y < src.height; ++y) {
        const T *const above = src.row(std::max(y - 1, 0)), *const middle = src.row(y),
                       *const below = src.row(std::min(y + 1, src.height - 1));
        Slope *const outX = dx.row(y), *const outY = dy.row(y);
        const auto sum = [](T a, T b, T c) { return Sum<T>{a} + 2 * Sum<T>{b} + c; };
        const auto pixel = [&](int left, int x, int right) {
            // An eighth just fits the signed type: for bytes the difference lies within -1020 to
            // 1020, which the shift turns into -128 to 127.
            outX[x] = static_cast<Slope>((sum(above[right], middle[right], below[right]) -
                                          sum(above[left], middle[left], below[left])) >>
                                         3);
            outY[x] = static_cast<Slope>(
                (sum(below[left], below[x], below[right]) - sum(above[left], above[x], above[right])) >> 3);
        };
        // In an image one pixel wide, left and right are both column 0, so the horizontal gradient
        // is 0.
        pixel(0, 0, std::min(1, last));
        for (int x = 1; x < last; ++x) pixel(x - 1, x, x + 1);
        if (last > 0) pixel(last - 1, last, last);
    }
}

template <class Image>
int32_t halveImage(const void* scratch, const Image* src, Image* dst) {
    // The scratch memory must not be null, but nothing is read from or written to it. A source 5
    // pixels wide allows at most 2 in dst, and its last column goes unused.
    if (!scratch || !src || !dst || dst->width > src->width / 2 || dst->height > src->height / 2)
        return TOV_INVALID;
    halve(Plane<const std::remove_pointer_t<decltype(src->data)>>(planeOf(*src)), planeOf(*dst));
    return TOV_OK;
}

template <class Image, class Slopes>
int32_t slopesAndHalf(const void* scratch, const Image* src, Slopes* dx, Slopes* dy, Image* half) {
    if (!src || !dx || !dy) return TOV_INVALID;
    for (const Slopes* slopes : {dx, dy}) {
        if (slopes->width != src->width || slopes->height != src->height ||
            planeOf(*slopes).pitch != planeOf(*src).pitch) {
            return TOV_INVALID;
        }
    }
    // Without scratch memory the call succeeds after the size checks and writes nothing.
    if (!scratch) return TOV_OK;
    if (half) {
        // Halving goes first, so that a half image of the wrong size is refused before any
        // gradient is written.
        if (const int32_t status = halveImage(scratch, src, half)) return status;
    }
    gradients(Plane<const std::remove_pointer_t<decltype(src->data)>>(planeOf(*src)), planeOf(*dx),
              planeOf(*dy));
    return TOV_OK;
}

}  // namespace

void halveLevels(KmeImageU8* const* levels, int count) {
    // Must run upwards, as each level is made from the one just filled; level 0 has to hold the
    // picture already.
    for (int l = 1; l < count; ++l) halve<uint8_t>(planeOf(*levels[l - 1]), planeOf(*levels[l]));
}

void findGradients(KmeImageU8* const* levels, KmeImageS8* const* dx, KmeImageS8* const* dy, int count) {
    for (int l = 0; l < count; ++l) gradients<uint8_t>(planeOf(*levels[l]), planeOf(*dx[l]), planeOf(*dy[l]));
}

}  // namespace tov

int32_t KME_CalcDownSample(uint32_t* scratch, const KmeImageU8* src, KmeImageU8* dst) {
    return tov::halveImage(scratch, src, dst);
}
int32_t KME_CalcDownSample32(uint32_t* scratch, const KmeImageS32* src, KmeImageS32* dst) {
    return tov::halveImage(scratch, src, dst);
}
int32_t KME_CalcDownSampleAndDxDy(uint32_t* scratch, const KmeImageU8* src, KmeImageS8* dx, KmeImageS8* dy,
                                  KmeImageU8* half) {
    return tov::slopesAndHalf(scratch, src, dx, dy, half);
}
int32_t KME_CalcDownSampleAndDxDy32(uint32_t* scratch, const KmeImageS32* src, KmeImageS32* dx,
                                    KmeImageS32* dy, KmeImageS32* half) {
    return tov::slopesAndHalf(scratch, src, dx, dy, half);
}
