// The engine's image and matrix record. Every stage keeps its working images, maps and small matrices in
// it: a header (size, element type, row step) over a block of pixels that several headers may share.
//
//     ImageMat small;
//     if (!matTryCreate(small, rows, cols, kU8)) return Status::noMemory;
//
// A copy of a header shares the block; matCopyTo copies pixels. The last header frees the block.
#pragma once

#include <cstdint>

#include "base/plane.h"
#include "base/status.h"
#include "tovalin/memory.h"

namespace tov {

/// Element types: depth in bits 0-2, channels minus one in bits 3-4.
enum MatType : uint32_t {
    kU8 = 0,
    kS8 = 1,
    kU16 = 2,
    kS16 = 3,
    kS32 = 4,
    kF32 = 5,
    kF64 = 6,
    kU8C2 = kU8 | 1 << 3,  ///< interleaved chroma
    kU8C3 = kU8 | 2 << 3,  ///< B, G, R
    kS16C2 = kS16 | 1 << 3,
};

constexpr uint32_t matDepth(uint32_t type) { return type & 7; }
constexpr int matChannels(uint32_t type) { return static_cast<int>(type >> 3 & 3) + 1; }
constexpr int matChannelSize(uint32_t type) { return 0x28442211 >> (4 * matDepth(type)) & 15; }
constexpr int matElementSize(uint32_t type) { return matChannelSize(type) * matChannels(type); }
constexpr bool matSameType(uint32_t a, uint32_t b) { return ((a ^ b) & 31) == 0; }

struct ImageMat {
    int32_t rows = 0;
    int32_t cols = 0;
    int32_t step = 0;  ///< bytes from one row to the next
    uint8_t* data = nullptr;
    int64_t error = 0;  ///< of the last failed header operation: 2 arguments, 4 memory, 5 inconsistent region
    uint32_t type = 0;
    uint8_t* dataStart = nullptr;  ///< the block that `data` points into
    uint8_t* dataEnd = nullptr;    ///< behind the last element of the block's last row
    uint8_t* dataLimit = nullptr;  ///< behind the block
    int32_t* refCount = nullptr;   ///< null over foreign memory

    ImageMat() = default;
    ImageMat(const ImageMat& other);
    ImageMat(ImageMat&& other) noexcept;
    ImageMat& operator=(const ImageMat& other);
    ImageMat& operator=(ImageMat&& other) noexcept;
    ~ImageMat();

    bool empty() const { return !data || rows <= 0 || cols <= 0; }
    int64_t total() const { return int64_t{rows} * cols; }

    /// A constant header gives constant pixels, though they are not its own.
    template <class T = uint8_t>
    T* row(int y) {
        return reinterpret_cast<T*>(data + int64_t{y} * step);
    }
    template <class T = uint8_t>
    const T* row(int y) const {
        return reinterpret_cast<const T*>(data + int64_t{y} * step);
    }

    /// The pixels as a plane of T. A T smaller than an element gives several for each: a kU8C2 matrix is a
    /// plane of uint8_t twice as wide, or of ChromaPair as wide as it is.
    template <class T = uint8_t>
    Plane<T> plane() {
        return {reinterpret_cast<T*>(data), elementsPerRow<T>(), rows, step};
    }
    template <class T = uint8_t>
    Plane<const T> plane() const {
        return {reinterpret_cast<const T*>(data), elementsPerRow<T>(), rows, step};
    }

  private:
    template <class T>
    int elementsPerRow() const {
        return cols * matElementSize(type) / static_cast<int>(sizeof(T));
    }
};
static_assert(sizeof(ImageMat) == 72);

struct MatSize {
    int32_t width = 0;
    int32_t height = 0;
    bool operator==(const MatSize&) const = default;
};
struct MatRect {
    int32_t x = 0;
    int32_t y = 0;
    int32_t width = 0;
    int32_t height = 0;
};

/// One value per channel; values beyond the matrix's channels are ignored.
struct MatScalar {
    double v[4] = {};
};

/// Gives `mat` a block of rows x cols elements, not initialised, with no gap between rows. Keeps block and
/// contents when size and type don't change. Out of memory: `error` 4 and no data.
void matCreate(ImageMat& mat, int32_t rows, int32_t cols, uint32_t type);
inline void matCreateSize(ImageMat& mat, MatSize size, uint32_t type) {
    matCreate(mat, size.height, size.width, type);
}

/// The same for callers that only ask whether it worked.
[[nodiscard]] inline bool matTryCreate(ImageMat& mat, int32_t rows, int32_t cols, uint32_t type) {
    matCreate(mat, rows, cols, type);
    return mat.data != nullptr;
}

/// Copies the pixels; empties `dst` when `src` has none. Without memory for them, `dst` has no data.
Status matCopyTo(const ImageMat& src, ImageMat& dst);

/// Drops the reference to the block and empties the header; `type` and `error` stay.
void matRelease(ImageMat& mat);

/// Makes `dst` a second header of the block of `src`; the `error` of `dst` stays.
void matAssign(ImageMat& dst, const ImageMat& src);

/// Makes `dst` a header over foreign memory. Step 0 means rows without gaps; one that is too small or not
/// a multiple of the channel size gives an empty header.
void matWrapData(ImageMat& dst, void* data, int32_t cols, int32_t rows, int32_t step, uint32_t type);

/// Makes `dst`, which may be `src`, a header of a part of `src`. A rectangle that isn't wholly inside gives
/// an empty header.
void matWrapRoi(ImageMat& dst, const ImageMat& src, MatRect rect);

/// Finds the size of the block that `mat` is cut from and where in it `mat` lies.
void matLocateRoi(ImageMat& mat, MatSize& wholeSize, __tag_point& offset);

/// Moves the borders of a part within its block; positive values grow it.
void matAdjustRoi(ImageMat& mat, int32_t dtop, int32_t dbottom, int32_t dleft, int32_t dright);

/// What lies outside a row a b c d: constant; a a|a b c d|d d; b a|a b c d|d c; c d|a b c d|a b;
/// c b|a b c d|c b.
enum BorderMode : int32_t {
    kBorderConstant = 0,
    kBorderReplicate = 1,
    kBorderReflect = 2,
    kBorderWrap = 3,
    kBorderReflect101 = 4,
};

/// Maps a coordinate into [0, len); -1 for the constant border and for len < 1.
int32_t borderInterpolate(int32_t p, int32_t len, int32_t mode);

/// Copies `src` into a larger `dst` and fills the border around it. `value` is read in constant mode only.
/// `src` may be the very window of `dst` that the copy would fill. Invalid: a negative width.
Status matCopyMakeBorder(const ImageMat& src, ImageMat& dst, int32_t top, int32_t bottom, int32_t left,
                         int32_t right, int32_t mode, const MatScalar* value = nullptr);

/// Writes one packed element. Integers of 8 and 16 bits keep the low bits of the truncated value.
void scalarToRaw(const MatScalar& scalar, void* out, uint32_t type);

/// Fills every element of `mat`, and nothing outside its window.
void matSetTo(ImageMat& mat, const MatScalar& value);

}  // namespace tov
