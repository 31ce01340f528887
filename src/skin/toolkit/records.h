// What the functions of the toolkit share: planes over its records, records that release themselves, and the
// rules for places outside an image.
#pragma once

#include <algorithm>

#include "base/buf.h"
#include "base/numeric.h"
#include "base/plane.h"
#include "tovalin/toolkit/skin_math.h"
#include "tovalin/toolkit/skin_objects.h"

namespace tov::skin {

inline Plane<uint8_t> bytesOf(const MskdMyImg& image) {
    return {image.data, static_cast<int>(image.width), static_cast<int>(image.height), image.pitch};
}
/// Also of an MskdMask.
template <class Mask>
Plane<uint8_t> bytesOf(const Mask& mask) {
    return {mask.data, mask.width, mask.height, mask.pitch};
}
inline Plane<Bgr> coloursOf(const MskdMyImg& image) {
    return {reinterpret_cast<Bgr*>(image.data), static_cast<int>(image.width), static_cast<int>(image.height),
            image.pitch};
}
/// Rows of 32-bit elements have no gaps.
inline Plane<int32_t> wordsOf(const MskdMyImg& image) {
    return {reinterpret_cast<int32_t*>(image.data), static_cast<int>(image.width),
            static_cast<int>(image.height), image.width * 4};
}

template <class A, class B>
bool sameSize(const A& a, const B& b) {
    return a.width == b.width && a.height == b.height;
}

/// The nearest index of a row or column; 0 where there is none.
constexpr int within(int64_t at, int64_t size) {
    return static_cast<int>(at >= size ? std::max<int64_t>(size - 1, 0) : std::max<int64_t>(at, 0));
}

/// Rounded down. Numbers of more than 32 bits count as the largest one.
inline int64_t rootOf(int64_t x) { return LSQRT(static_cast<uint32_t>(std::min<int64_t>(x, UINT32_MAX))); }

/// The part inside an image, never inverted. `right` and `bottom` are exclusive.
constexpr __tag_rect clipped(__tag_rect r, int64_t width, int64_t height) {
    const auto cut = [](int at, int64_t size) { return static_cast<int>(clampTo<int64_t>(at, 0, size)); };
    const int left = cut(r.left, width), top = cut(r.top, height);
    return {left, top, std::max(cut(r.right, width), left), std::max(cut(r.bottom, height), top)};
}

/// Calls pixel(x, y) all over a rectangle.
template <class Pixel>
void forPlaces(__tag_rect r, Pixel pixel) {
    for (int y = r.top; y < r.bottom; ++y)
        for (int x = r.left; x < r.right; ++x) pixel(x, y);
}
template <class Image, class Pixel>
void forPlacesOf(const Image& image, Pixel pixel) {
    forPlaces({0, 0, static_cast<int>(image.width), static_cast<int>(image.height)}, pixel);
}

/// A row-addressed image of its own.
class OwnImage {
  public:
    OwnImage(PlatMemHandle memory, int64_t width, int64_t height, int64_t depth = 8, int64_t channels = 1)
        : memory_(memory), image_(kfvideomskd_CreateImg(memory, width, height, depth, channels)) {}
    /// A copy.
    OwnImage(PlatMemHandle memory, const MskdMyImg& source)
        : memory_(memory), image_(kfvideomskd_CopyImg(memory, &source)) {}
    ~OwnImage() { kfvideomskd_ReleaseImg(memory_, &image_); }
    OwnImage(const OwnImage&) = delete;
    OwnImage& operator=(const OwnImage&) = delete;

    explicit operator bool() const { return image_ != nullptr; }
    MskdMyImg* get() const { return image_; }
    MskdMyImg& operator*() const { return *image_; }
    MskdMyImg* operator->() const { return image_; }
    MskdMyImg* release() { return std::exchange(image_, nullptr); }

  private:
    PlatMemHandle memory_;
    MskdMyImg* image_;
};

/// A record whose buffers go back at the end of the scope, with the release function that belongs to it.
template <class Record, void (*release)(PlatMemHandle, Record*)>
struct Own : Record {
    PlatMemHandle memory;

    explicit Own(PlatMemHandle m, Record r = {}) : Record(r), memory(m) {}
    ~Own() { release(memory, this); }
    Own(const Own&) = delete;
    Own& operator=(const Own&) = delete;
};
using OwnPicture = Own<MskdImg, kfvideomskd_ImgRelease>;
using OwnHist = Own<MskdHist, kfvideomskd_HistRelease>;
using OwnFaces = Own<MskdFaceInfo, kfvideomskd_FaceinfoRelease>;

/// Between images of one kind and size, whatever lies between their rows.
inline void copyPixels(const MskdMyImg& from, const MskdMyImg& to) {
    const int64_t row = to.width * to.channels * to.depth / 8;
    for (int64_t y = 0; y < to.height; ++y)
        PlatMemCpy(to.data + y * to.pitch, from.data + y * from.pitch, row);
}
inline void clearPixels(const MskdMyImg& image) {
    for (int64_t y = 0; y < image.height; ++y)
        PlatMemSet(image.data + y * image.pitch, 0, image.width * image.channels * image.depth / 8);
}

/// Leaves the enclosing function with a number that isn't 0.
#define MSKD_TRY(call)                                     \
    do {                                                   \
        if (const int32_t s_ = (call); s_ != 0) return s_; \
    } while (false)

}  // namespace tov::skin
