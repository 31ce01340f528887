/*
 * Converts, transposes and flips matrices. Conversion calculates with the values and so needs the
 * true types of both sides, which nested visitDepth calls supply; the other two only move
 * elements, for which visitElement picks a type of the right size. matConvertTo and matTranspose
 * make their destination themselves and accept the source record as `dst`, while matFlip needs a
 * `dst` that already has the source's size and type. Types that neither visitor knows end in
 * Status::unsupported.
 */
#include "engine/mat/convert.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>
#include <utility>

#include "base/numeric.h"
#include "engine/mat/visit_depth.h"

namespace tov {
namespace {

template <class To>
To store(double x) {
    // Casting a double beyond an integer type's range is undefined, so integers take the way
    // through truncSat.
    if constexpr (std::is_integral_v<To>) {
        return truncSat<To>(x);
    } else {
        return static_cast<To>(x);
    }
}

/// Calls f with an element type as large as the matrix's, which only has to be moved.
template <class F>
bool visitElement(uint32_t type, F f) {
    // The sizes of one to four channels of 1, 2, 4 or 8 bytes each. The arrays make elements of
    // three or more parts assignable as one value.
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

}  // namespace

// An empty source leaves `dst` as it was, unlike in matTranspose, which releases it. The number of
// channels can't change here, only their depth.
Status matConvertTo(const ImageMat& src, ImageMat& dst, uint32_t type, double alpha, double beta) {
    if (src.empty()) return Status::ok;
    if (matChannels(src.type) != matChannels(type)) return Status::invalid;
    const ImageMat from = src;  // `dst` may be the same record
    if (!matTryCreate(dst, from.rows, from.cols, type)) return Status::noMemory;
    // Channels count as separate values, all scaled alike: 640 columns of 3 channels are 1920
    // values.
    const int values = from.cols * matChannels(type);
    bool known = false;
    visitDepth(from.type, [&](auto s) {
        // `known` stays false if either depth is unknown: the outer visit then never calls this
        // function, or the inner one returns false. By then `dst` has already been created.
        known = visitDepth(type, [&](auto d) {
            using S = decltype(s);
            using D = decltype(d);
            for (int y = 0; y < from.rows; ++y) {
                const S* const in = from.row<const S>(y);
                D* const out = dst.row<D>(y);
                for (int x = 0; x < values; ++x) out[x] = store<D>(static_cast<double>(in[x]) * alpha + beta);
            }
        });
    });
    return known ? Status::ok : Status::unsupported;
}

Status matTranspose(const ImageMat& src, ImageMat& dst) {
    if (src.empty()) {
        matRelease(dst);
        return Status::ok;
    }
    const ImageMat from = src;
    // Built apart from `dst`, which may be the source itself and is replaced only once everything
    // has worked.
    ImageMat to;
    if (!matTryCreate(to, from.cols, from.rows, from.type)) return Status::noMemory;
    const bool known = visitElement(from.type, [&](auto e) {
        using T = decltype(e);
        for (int y = 0; y < from.rows; ++y) {
            for (int x = 0; x < from.cols; ++x) to.row<T>(x)[y] = from.row<T>(y)[x];
        }
    });
    if (!known) return Status::unsupported;
    dst = std::move(to);
    return Status::ok;
}

// Code 0 reverses the order of the rows, a positive code reverses each row in itself, and a
// negative one does both.
Status matFlip(const ImageMat& src, ImageMat& dst, int code) {
    if (src.rows != dst.rows || src.cols != dst.cols || !matSameType(src.type, dst.type))
        return Status::invalid;
    const bool rows = code <= 0, columns = code != 0;
    const bool known = visitElement(src.type, [&](auto e) {
        using T = decltype(e);
        const auto copyRow = [&](T* to, const T* from) {
            // In place, std::reverse_copy would overwrite values that it has yet to read.
            if (columns && to == from) {
                std::reverse(to, to + src.cols);
            } else if (columns) {
                std::reverse_copy(from, from + src.cols, to);
            } else if (to != from) {
                std::copy_n(from, src.cols, to);
            }
        };
        // Each row can be written on its own unless the rows change places within one buffer. That
        // case swaps them in pairs below.
        if (!rows || src.data != dst.data) {
            for (int y = 0; y < src.rows; ++y)
                copyRow(dst.row<T>(y), src.row<const T>(rows ? src.rows - 1 - y : y));
            return;
        }
        // Of 5 rows, 0 and 4 change places, then 1 and 3, and row 2 stays. The columns follow in a
        // second pass, which includes that middle row.
        for (int y = 0; y < src.rows / 2; ++y) {
            std::swap_ranges(dst.row<T>(y), dst.row<T>(y) + dst.cols, dst.row<T>(dst.rows - 1 - y));
        }
        for (int y = 0; columns && y < dst.rows; ++y) std::reverse(dst.row<T>(y), dst.row<T>(y) + dst.cols);
    });
    return known ? Status::ok : Status::unsupported;
}

}  // namespace tov
