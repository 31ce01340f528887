/*
 * Keeps the headers and the shared pixel blocks behind them, and does the basic work on them:
 * create, copy, cut out, extend and fill. The reference count lies in the same allocation as the
 * pixels, behind them, together with the handle needed to free it; a header without a count never
 * frees anything. matAssign, matRelease and matCreate give up the old block of a header through
 * dropReference, and whatever follows must overwrite or clear its pointers. Windows keep the
 * bounds of the whole block, from which matLocateRoi and matAdjustRoi later recover their
 * position.
 */
#include "mat/image_mat.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <new>
#include <utility>

#include "base/buf.h"
#include "base/numeric.h"

namespace tov {
namespace {

constexpr int64_t kMaxBlock = std::numeric_limits<int32_t>::max() - 3;

// Counted by builtins: libc++ has std::atomic_ref only since version 19.
void addReference(const ImageMat& m) {
    // Relaxed order is enough, because the header passed in already holds a reference and the
    // block can't vanish meanwhile.
    if (m.refCount) __atomic_fetch_add(m.refCount, 1, __ATOMIC_RELAXED);
}

/// What lies behind the pixels of a block.
struct BlockEnd {
    // Must stay the first member: dropReference turns the address of the count back into that of
    // the record.
    int32_t references;
    PlatMemHandle memory;
};

// Leaves the header's pointers dangling if this was the last reference. The release half of the
// count's order publishes this thread's writes, the acquire half lets the last owner see those of
// others before it frees. What gets freed is `dataStart`, since `data` may point into the middle
// of the block.
void dropReference(const ImageMat& m) {
    if (m.refCount && __atomic_fetch_sub(m.refCount, 1, __ATOMIC_ACQ_REL) == 1) {
        PlatMemFree(reinterpret_cast<const BlockEnd*>(m.refCount)->memory, m.dataStart);
    }
}

void forgetBlock(ImageMat& m) {
    m.data = m.dataStart = m.dataEnd = m.dataLimit = nullptr;
    m.refCount = nullptr;
}

/// Everything but `error`, which belongs to the header and not to the block.
void takeFields(ImageMat& dst, const ImageMat& src) {
    dst.rows = src.rows;
    dst.cols = src.cols;
    dst.step = src.step;
    dst.data = src.data;
    dst.type = src.type;
    dst.dataStart = src.dataStart;
    dst.dataEnd = src.dataEnd;
    dst.dataLimit = src.dataLimit;
    dst.refCount = src.refCount;
}

}  // namespace

ImageMat::ImageMat(const ImageMat& other) : error(other.error) {
    takeFields(*this, other);
    addReference(*this);
}

// The reference changes hands without touching the count: with `refCount` cleared, matRelease has
// nothing to drop and just empties `other`.
ImageMat::ImageMat(ImageMat&& other) noexcept : error(other.error) {
    takeFields(*this, other);
    other.refCount = nullptr;
    matRelease(other);
}

ImageMat& ImageMat::operator=(const ImageMat& other) {
    matAssign(*this, other);
    return *this;
}

ImageMat& ImageMat::operator=(ImageMat&& other) noexcept {
    // Without this test, moving a header onto itself would release its block.
    if (this != &other) {
        matAssign(*this, other);
        matRelease(other);
    }
    return *this;
}

ImageMat::~ImageMat() { dropReference(*this); }

void matCreate(ImageMat& mat, int32_t rows, int32_t cols, uint32_t type) {
    // A window that already fits is kept with its step, so rows can have gaps after all and writes
    // go into the larger block. `error` isn't reset either; success shows in `data`.
    if (mat.data && matSameType(mat.type, type) && mat.rows == rows && mat.cols == cols) return;
    // The old block goes before the new one is requested, so its contents are lost to this header
    // even if the allocation fails.
    dropReference(mat);
    forgetBlock(mat);
    const int64_t step = int64_t{cols} * matElementSize(type);
    mat.type = type;
    mat.rows = rows;
    mat.cols = cols;
    mat.step = truncSat<int32_t>(static_cast<double>(step));
    // An empty size is no error: the header keeps the numbers but has no data.
    if (rows < 1 || cols < 1) return;

    // Dividing avoids a product that could overflow 64 bits. 65536 rows allow a step of 2147483644
    // / 65536 = 32767, so 65536 bytes per row are refused. What passes also has a step that fits
    // 32 bits.
    if (step > kMaxBlock / rows) {
        mat.error = 4;
        return;
    }
    const int64_t pixels = step * rows;
    // Puts the record at an aligned place: with an alignment of 8, 15 bytes of pixels put it at
    // offset 16. `dataEnd` still excludes the gap.
    const int64_t rounded = roundUp<int64_t>(pixels, alignof(BlockEnd));
    MemorySource memory = WorkMemory::source();
    auto* block = static_cast<uint8_t*>(memory.take(rounded + static_cast<int64_t>(sizeof(BlockEnd))));
    if (!block) {
        mat.error = 4;
        return;
    }
    mat.data = mat.dataStart = block;
    mat.dataEnd = mat.dataLimit = block + pixels;
    mat.refCount = &(new (block + rounded) BlockEnd{1, memory.handle})->references;
}

Status matCopyTo(const ImageMat& src, ImageMat& dst) {
    if (src.empty()) {
        matRelease(dst);
        return Status::ok;
    }
    if (!matTryCreate(dst, src.rows, src.cols, src.type & 31)) return Status::noMemory;
    // Both headers show the same pixels already, so there is nothing to copy.
    if (dst.data == src.data) return Status::ok;
    const int64_t payload = int64_t{src.cols} * matElementSize(src.type);
    for (int y = 0; y < src.rows; ++y) PlatMemCpy(dst.row(y), src.row(y), payload);
    return Status::ok;
}

void matRelease(ImageMat& mat) {
    dropReference(mat);
    forgetBlock(mat);
    mat.rows = mat.cols = mat.step = 0;
}

void matAssign(ImageMat& dst, const ImageMat& src) {
    if (&dst == &src) return;
    addReference(src);
    dropReference(dst);
    takeFields(dst, src);
}

void matWrapData(ImageMat& dst, void* data, int32_t cols, int32_t rows, int32_t step, uint32_t type) {
    ImageMat header;
    header.type = type;
    const int64_t payload = int64_t{cols} * matElementSize(type);
    const int64_t stride = step == 0 ? payload : step;
    if (data && cols > 0 && rows > 0 && payload <= stride && stride <= std::numeric_limits<int32_t>::max() &&
        stride % matChannelSize(type) == 0) {
        header.rows = rows;
        header.cols = cols;
        header.step = static_cast<int32_t>(stride);
        header.data = header.dataStart = static_cast<uint8_t*>(data);
        // The padding of the last row doesn't count here: 3 rows of 5 bytes with step 8 end at 2 *
        // 8 + 5 = 21, while `dataLimit` is at 24.
        header.dataEnd = header.data + stride * (rows - 1) + payload;
        header.dataLimit = header.data + stride * rows;
    }
    // Bad arguments arrive here as an empty header, so `dst` loses its old block in that case as
    // well. `refCount` is null, which leaves the memory to its owner.
    matAssign(dst, header);
}

void matWrapRoi(ImageMat& dst, const ImageMat& src, MatRect r) {
    ImageMat header;
    header.type = src.type;
    // Subtracting keeps x + width from overflowing. With 10 columns and x = 7, a width of 3 passes
    // and 4 doesn't.
    if (r.x >= 0 && r.width >= 1 && r.width <= src.cols - r.x && r.y >= 0 && r.height >= 1 &&
        r.height <= src.rows - r.y) {
        // The local header holds a reference of its own, so the block survives when `dst` is `src`
        // and gives up its reference below.
        matAssign(header, src);
        header.data = src.data + int64_t{r.y} * src.step + int64_t{r.x} * matElementSize(src.type);
        header.rows = r.height;
        header.cols = r.width;
    }
    matAssign(dst, header);
}

void matLocateRoi(ImageMat& mat, MatSize& wholeSize, __tag_point& offset) {
    if (mat.step <= 0) {
        mat.error = 5;
        return;
    }
    const int64_t element = matElementSize(mat.type);
    const int64_t before = mat.data - mat.dataStart;
    const int64_t whole = mat.dataEnd - mat.dataStart;
    // Example: elements of 3 bytes, step 100, a block of 30 x 10 and a part starting at byte 306.
    // That gives y = 3 and x = (306 - 300) / 3 = 2.
    const int64_t y = before / mat.step;
    const int64_t x = (before - mat.step * y) / element;
    offset = {static_cast<int32_t>(x), static_cast<int32_t>(y)};
    // Fails when `data` lies between two elements or in the padding's remainder. `offset` is
    // written by then, `wholeSize` is not.
    if (mat.dataStart + mat.step * y + element * x != mat.data) {
        mat.error = 5;
        return;
    }
    // `dataEnd` lacks the last row's padding, so the part's right edge is taken off before
    // dividing. In the example, 5 columns give (990 - 7 * 3) / 100 + 1 = 10 rows, and then (990 -
    // 900) / 3 = 30 columns.
    const int64_t height = std::max((whole - (x + mat.cols) * element) / mat.step + 1, y + mat.rows);
    const int64_t width = std::max((whole - mat.step * (height - 1)) / element, x + mat.cols);
    wholeSize = {static_cast<int32_t>(width), static_cast<int32_t>(height)};
}

void matAdjustRoi(ImageMat& mat, int32_t dtop, int32_t dbottom, int32_t dleft, int32_t dright) {
    MatSize whole;
    __tag_point offset{};
    if (mat.step <= 0) {
        mat.error = 5;
        return;
    }
    matLocateRoi(mat, whole, offset);
    // Growth stops at the block: from y = 3 with `dtop` 5, row1 is 0 and not -2.
    int32_t row1 = std::clamp(offset.y - dtop, 0, whole.height);
    int32_t row2 = std::clamp(offset.y + mat.rows + dbottom, 0, whole.height);
    int32_t col1 = std::clamp(offset.x - dleft, 0, whole.width);
    int32_t col2 = std::clamp(offset.x + mat.cols + dright, 0, whole.width);
    // Shrinking by more than the size makes the borders cross. They are exchanged, so the size
    // can't turn negative: rows 2 to 5 with `dtop` -4 give 6 and 5, hence one row.
    if (row1 > row2) std::swap(row1, row2);
    if (col1 > col2) std::swap(col1, col2);
    mat.data += int64_t{row1 - offset.y} * mat.step + int64_t{col1 - offset.x} * matElementSize(mat.type);
    mat.rows = row2 - row1;
    mat.cols = col2 - col1;
}

int32_t borderInterpolate(int32_t p, int32_t len, int32_t mode) {
    if (len < 1) return -1;
    // As unsigned numbers, negative coordinates are huge, so one comparison covers both ends.
    if (static_cast<uint32_t>(p) < static_cast<uint32_t>(len)) return p;
    switch (mode) {
        case kBorderConstant:
            return -1;
        case kBorderReplicate:
            return p < 0 ? 0 : len - 1;
        case kBorderWrap:
            return static_cast<int32_t>((int64_t{p} % len + len) % len);
        case kBorderReflect:
        case kBorderReflect101: {
            // Reflect101 would have a period of 0 here and divide by it.
            if (len == 1) return 0;
            const int64_t twice = mode == kBorderReflect101 ? 1 : 0;  // the edge element isn't repeated
            const int64_t period = 2 * (len - twice);
            // Adding the period makes the remainder of a negative p positive. For len 4 and p =
            // -1, kBorderReflect has period 8, q = 7 and gives 0; kBorderReflect101 has period 6,
            // q = 5 and gives 1.
            const int64_t q = (int64_t{p} % period + period) % period;
            return static_cast<int32_t>(q < len ? q : period - q - 1 + twice);
        }
        default:
            return p;
    }
}

Status matCopyMakeBorder(const ImageMat& src, ImageMat& dst, int32_t top, int32_t bottom, int32_t left,
                         int32_t right, int32_t mode, const MatScalar* value) {
    if (top < 0 || bottom < 0 || left < 0 || right < 0) return Status::invalid;
    if (src.empty() || mode < kBorderConstant || mode > kBorderReflect101) return Status::invalid;
    const ImageMat source = src;  // keeps the block alive should `dst` hold the last other reference
    const int64_t rows = int64_t{source.rows} + top + bottom;
    const int64_t cols = int64_t{source.cols} + left + right;
    if (std::max(rows, cols) > std::numeric_limits<int32_t>::max()) return Status::noMemory;
    matCreate(dst, static_cast<int32_t>(rows), static_cast<int32_t>(cols), source.type & 31);
    if (!dst.data) return Status::noMemory;

    const int64_t element = matElementSize(source.type);
    const int64_t payload = source.cols * element;
    // Room for the largest element, four channels of 8 bytes. Without `value` the constant border
    // is zero.
    uint8_t constant[32] = {};
    if (value) scalarToRaw(*value, constant, source.type);

    // Source columns of the border columns, the left ones first.
    const Buf<int32_t> columns = Buf<int32_t>::alloc(int64_t{left} + right);
    if (!columns) return Status::noMemory;
    // Worked out once for all rows. Two columns left of a b c d in kBorderReflect101 give 2 and 1,
    // so c b; the constant mode gives -1.
    for (int i = 0; i < left; ++i) columns[i] = borderInterpolate(i - left, source.cols, mode);
    for (int i = 0; i < right; ++i) columns[left + i] = borderInterpolate(source.cols + i, source.cols, mode);

    for (int y = 0; y < source.rows; ++y) {
        uint8_t* const row = dst.row(top + y);
        uint8_t* const inner = row + left * element;
        // Must come before the sides are filled, as they read their elements from the copied row.
        // Nothing moves if `src` is this very window.
        if (inner != source.row(y)) PlatMemMove(inner, source.row(y), payload);
        const auto fill = [&](uint8_t* to, int32_t column) {
            std::memcpy(to, column < 0 ? constant : inner + column * element, static_cast<size_t>(element));
        };
        for (int i = 0; i < left; ++i) fill(row + i * element, columns[i]);
        for (int i = 0; i < right; ++i) fill(inner + payload + i * element, columns[left + i]);
    }
    // Runs after all middle rows are complete: it copies them with their side borders, which fills
    // the corners, too.
    const auto fillRow = [&](int y, int from) {
        if (from >= 0) {
            PlatMemCpy(dst.row(y), dst.row(top + from), dst.cols * element);
            return;
        }
        for (int x = 0; x < dst.cols; ++x)
            std::memcpy(dst.row(y) + x * element, constant, static_cast<size_t>(element));
    };
    for (int i = 0; i < top; ++i) fillRow(i, borderInterpolate(i - top, source.rows, mode));
    for (int i = 0; i < bottom; ++i) {
        fillRow(top + source.rows + i, borderInterpolate(source.rows + i, source.rows, mode));
    }
    return Status::ok;
}

void scalarToRaw(const MatScalar& scalar, void* out, uint32_t type) {
    auto* at = static_cast<uint8_t*>(out);
    // Moves `at` on by the size of what it wrote, so the channels end up packed. memcpy spares
    // `out` any alignment.
    const auto put = [&at](auto x) {
        std::memcpy(at, &x, sizeof x);
        at += sizeof x;
    };
    for (int c = 0; c < matChannels(type); ++c) {
        const double v = scalar.v[c];
        const int32_t whole = truncSat<int32_t>(v);
        switch (matDepth(type)) {
            case kU8:
            case kS8:
                // Cuts off the high bits instead of saturating: 300 becomes 44 and -1 becomes 255,
                // the same byte that kS8 needs.
                put(static_cast<uint8_t>(whole));
                break;
            case kU16:
            case kS16:
                put(static_cast<uint16_t>(whole));
                break;
            case kS32:
                put(whole);
                break;
            case kF32:
                put(static_cast<float>(v));
                break;
            case kF64:
                put(v);
                break;
            default:
                break;
        }
    }
}

void matSetTo(ImageMat& mat, const MatScalar& value) {
    mat.error = 0;
    if (mat.empty()) return;
    uint8_t element[32] = {};
    scalarToRaw(value, element, mat.type);
    const int size = matElementSize(mat.type);
    const int64_t payload = int64_t{mat.cols} * size;
    // If all bytes of the element are equal, as for zero or a single byte channel, rows can be
    // filled bytewise whatever the type. Otherwise the first row is built by element and serves as
    // the pattern for the rest.
    if (std::all_of(element, element + size, [&](uint8_t b) { return b == element[0]; })) {
        for (int y = 0; y < mat.rows; ++y) PlatMemSet(mat.row(y), element[0], payload);
        return;
    }
    for (int x = 0; x < mat.cols; ++x)
        std::memcpy(mat.row(0) + int64_t{x} * size, element, static_cast<size_t>(size));
    for (int y = 1; y < mat.rows; ++y) PlatMemCpy(mat.row(y), mat.row(0), payload);
}

}  // namespace tov
