/*
 * Multiplies matrices by adding multiples of whole rows of `b` to each row of the result, after
 * checking shapes and types and choosing the element type at run time.
 */
#include "mat/variants/multiply.h"

#include <algorithm>
#include <type_traits>

#include "mat/visit_depth.h"

namespace tov {
namespace {

template <class T>
void multiply(const ImageMat& a, const ImageMat& b, ImageMat& dst) {
    using Sum = std::conditional_t<std::is_integral_v<T>, uint32_t, T>;  // wraps where a signed sum mustn't
    for (int y = 0; y < dst.rows; ++y) {
        T* const out = dst.row<T>(y);
        // Products are added up in place, so the row starts at zero. This clears it before the
        // inputs are read, which is why `dst` can't share their pixels.
        std::fill_n(out, dst.cols, T{});
        for (int k = 0; k < a.cols; ++k) {
            const Sum factor = static_cast<Sum>(a.row<const T>(y)[k]);
            const T* const in = b.row<const T>(k);
            for (int x = 0; x < dst.cols; ++x) {
                // The cast back keeps the low bits: in 8 bits, 200 + 100 becomes 44.
                out[x] = static_cast<T>(static_cast<Sum>(out[x]) + factor * static_cast<Sum>(in[x]));
            }
        }
    }
}

}  // namespace

Status matMultiply(const ImageMat& a, const ImageMat& b, ImageMat& dst) {
    if (a.empty() || b.empty() || a.cols != b.rows || !matSameType(a.type, b.type) ||
        matChannels(a.type) != 1)
        return Status::invalid;
    if (!matTryCreate(dst, a.rows, b.cols, a.type)) return Status::noMemory;
    return visitDepth(a.type, [&](auto t) { multiply<decltype(t)>(a, b, dst); }) ? Status::ok
                                                                                 : Status::unsupported;
}

}  // namespace tov
