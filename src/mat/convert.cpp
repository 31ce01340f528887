/*
 * Changes the depth of matrices, transposes them and mirrors them. Depth changes go straight from
 * type to type when there is no scaling, and otherwise through a short buffer of doubles.
 * Transposing and mirroring across columns move elements without interpreting them: visitElement
 * picks a type by size alone, so one loop serves each depth and channel count of that size. The
 * public functions compare shapes and types, then run these row helpers.
 */
#include "mat/convert.h"

#include <algorithm>
#include <array>
#include <limits>
#include <type_traits>

#include "base/numeric.h"
#include "mat/reshape.h"
#include "mat/visit_depth.h"

namespace tov {
namespace {

constexpr int kChunk = 256;  ///< values that a loop leaves in the cache for the next one

template <class From, class To>
void convertRow(const From* in, int count, To* __restrict out) {
    for (int x = 0; x < count; ++x) {
        // Sources are integers in this branch, since the constrained overload below takes floating
        // point to integer.
        if constexpr (std::is_integral_v<To>) {
            out[x] = static_cast<To>(
                clampTo<int32_t>(in[x], std::numeric_limits<To>::min(), std::numeric_limits<To>::max()));
        } else {
            out[x] = static_cast<To>(in[x]);
        }
    }
}

/// What truncSat gives. The limits have a loop of their own because the compiler, given both in one, compares
/// floats only to choose between bytes, which takes four times as long.
template <class From, class To>
requires(std::is_floating_point_v<From>&& std::is_integral_v<To>) void convertRow(const From* in, int count,
                                                                                  To* __restrict out) {
    using Real = std::conditional_t<sizeof(To) == 4, double, From>;  // holds both limits exactly
    // A float would round the int32_t limit 2147483647 up to 2147483648, which no longer fits the
    // cast below.
    constexpr Real low = std::numeric_limits<To>::min(), high = std::numeric_limits<To>::max();
    Real limited[kChunk];
    for (int x0 = 0; x0 < count; x0 += kChunk) {
        const int part = std::min(kChunk, count - x0);
        for (int x = 0; x < part; ++x) {
            Real number = static_cast<Real>(in[x0 + x]);
            // NaN differs from itself and becomes 0. Without this it would fail the next
            // comparison and turn into low, which is -32768 for int16_t. Where low is 0, that
            // comparison already gives 0.
            if (low < 0) number = number == number ? number : 0;  // else the next line does it
            number = number > low ? number : low;
            limited[x] = number < high ? number : high;
        }
        // The values are within range by now, so the cast only drops the fraction: -1.7 becomes
        // -1, while 300 for a byte was limited to 255 above.
        for (int x = 0; x < part; ++x) out[x0 + x] = static_cast<To>(static_cast<int32_t>(limited[x]));
    }
}

/// out = in * alpha + beta, by way of doubles: a loop for each type instead of one for each pair of types.
void scaleRow(const uint8_t* in, uint32_t inType, int count, double alpha, double beta, uint8_t* out,
              uint32_t outType) {
    double scaled[kChunk];
    for (int x = 0; x < count; x += kChunk) {
        const int part = std::min(kChunk, count - x);
        // x counts values, not bytes, so it is added after the cast. A piece is read completely
        // before it is written, which lets in and out be the same row when their types have one
        // size.
        visitDepth(inType,
                   [&](auto s) { convertRow(reinterpret_cast<const decltype(s)*>(in) + x, part, scaled); });
        // A byte of 200 with alpha 1.5 and beta 10 becomes 310 here and is limited to 255 only on
        // the way to a byte.
        for (int i = 0; i < part; ++i) scaled[i] = scaled[i] * alpha + beta;
        visitDepth(outType,
                   [&](auto d) { convertRow(scaled, part, reinterpret_cast<decltype(d)*>(out) + x); });
    }
}

/// Calls f with an element type as large as the matrix's, which only has to be moved.
template <class F>
bool visitElement(uint32_t type, F f) {
    // The value passed to f carries just its type. Three floats, for instance, take 12 bytes and
    // move as an array of three uint32_t. For a size without a case, f isn't called and the caller
    // reports the type as unsupported.
    switch (matElementSize(type)) {
        case 1:
            f(uint8_t{});
            return true;
        case 2:
            f(uint16_t{});
            return true;
        case 3:
            f(std::array<uint8_t, 3>{});
            return true;
        case 4:
            f(uint32_t{});
            return true;
        case 6:
            f(std::array<uint16_t, 3>{});
            return true;
        case 8:
            f(uint64_t{});
            return true;
        case 12:
            f(std::array<uint32_t, 3>{});
            return true;
        case 16:
            f(std::array<uint64_t, 2>{});
            return true;
        case 24:
            f(std::array<uint64_t, 3>{});
            return true;
        case 32:
            f(std::array<uint64_t, 4>{});
            return true;
        default:
            return false;
    }
}

/// In squares, so that the lines of `dst` that a square touches stay in the cache until they are full.
template <class T>
void transpose(Plane<const T> src, Plane<T> dst) {
    // A width of 100 gives squares starting at 0, 32, 64 and 96, the last 4 wide. The planes must
    // not overlap, because elements are written before their mirror positions are read.
    constexpr int side = 32;
    for (int y0 = 0; y0 < src.height; y0 += side) {
        const int y1 = std::min(y0 + side, src.height);
        for (int x0 = 0; x0 < src.width; x0 += side) {
            for (int x = x0; x < std::min(x0 + side, src.width); ++x) {
                for (int y = y0; y < y1; ++y) dst.row(x)[y] = src.row(y)[x];
            }
        }
    }
}

bool matSameShape(const ImageMat& a, const ImageMat& b) {
    return a.rows == b.rows && a.cols == b.cols && matSameType(a.type, b.type);
}

}  // namespace

Status matConvertTo(const ImageMat& src, ImageMat& dst, uint32_t type, double alpha, double beta) {
    if (src.empty()) return Status::ok;
    const ImageMat from = src;  // `dst` may be the same record
    if (!matTryCreate(dst, from.rows, from.cols, type)) return Status::noMemory;
    if (matChannels(from.type) != matChannels(type)) return Status::invalid;
    const bool scales = alpha != 1 || beta != 0;
    // Shared pixels without scaling leave nothing to do, so this succeeds even for depths that the
    // check below turns down.
    if (dst.data == from.data && !scales) return Status::ok;
    // Rows are handled as single values: 10 columns of 3 channels are 30.
    const int values = from.cols * matChannels(type);
    if (matDepth(from.type) > kF64 || matDepth(type) > kF64) return Status::unsupported;
    if (scales) {
        for (int y = 0; y < from.rows; ++y)
            scaleRow(from.row(y), from.type, values, alpha, beta, dst.row(y), type);
        return Status::ok;
    }
    // The pair of types is resolved once for the whole matrix, unlike in scaleRow, which chooses
    // again for each piece.
    visitDepth(from.type, [&](auto s) {
        visitDepth(type, [&](auto d) {
            for (int y = 0; y < from.rows; ++y)
                convertRow(from.row<const decltype(s)>(y), values, dst.row<decltype(d)>(y));
        });
    });
    return Status::ok;
}

Status matTranspose(const ImageMat& src, ImageMat& dst) {
    if (src.empty()) {
        matRelease(dst);
        return Status::ok;
    }
    if (!matSameType(src.type, dst.type)) return Status::invalid;
    if (dst.rows != src.cols || dst.cols != src.rows) {
        // A 1 x 5 source with a 1 x 5 destination fails the size test above but is copied here;
        // with a 5 x 1 destination it is transposed below.
        const bool line = (src.rows == 1 || src.cols == 1) && dst.cols == src.cols;
        return line ? matCopyTo(src, dst) : Status::invalid;
    }
    return matReshape(src, dst, src.cols, src.rows, [](const ImageMat& from, ImageMat& to) {
        const bool known = visitElement(from.type, [&](auto e) {
            using T = decltype(e);
            transpose(from.plane<const T>(), to.plane<T>());
        });
        return known ? Status::ok : Status::unsupported;
    });
}

Status matFlipHoriz(const ImageMat& src, ImageMat& dst) {
    if (!matSameShape(src, dst)) return Status::invalid;
    const bool known = visitElement(src.type, [&](auto e) {
        using T = decltype(e);
        for (int y = 0; y < src.rows; ++y) {
            const T* const from = src.row<const T>(y);
            T* const to = dst.row<T>(y);
            // In place, reverse_copy would read elements it had already overwritten and make d c c
            // d from a b c d. Elements move whole, so the channels in them keep their order.
            if (to == from) {
                std::reverse(to, to + src.cols);
            } else {
                std::reverse_copy(from, from + src.cols, to);
            }
        }
    });
    return known ? Status::ok : Status::unsupported;
}

Status matFlip(const ImageMat& src, ImageMat& dst, int code) {
    if (code > 0) return matFlipHoriz(src, dst);
    if (!matSameShape(src, dst)) return Status::invalid;
    // Counts the pixels of a row without any padding that follows them.
    const ptrdiff_t bytes = ptrdiff_t{src.cols} * matElementSize(src.type);
    for (int y = 0; y < src.rows; ++y) {
        const int from = src.rows - 1 - y;
        if (src.data != dst.data) {
            std::copy_n(src.row(from), bytes, dst.row(y));
        } else if (y < from) {
            std::swap_ranges(dst.row(y), dst.row(y) + bytes, dst.row(from));
        }
    }
    // The rows already lie in dst, so the second mirroring works there in place.
    return code < 0 ? matFlipHoriz(dst, dst) : Status::ok;
}

}  // namespace tov
