/*
 * Copies an 8-bit image into a larger one, choosing the source row by reflection first, so that
 * corners come out mirrored in both directions.
 */
#include "mat/borders.h"

#include <cstring>

#include "mat/image_mat.h"

namespace tov {

void copyWithReflectBorder8(Plane<const uint8_t> src, Plane<uint8_t> dst, int left, int top) {
    for (int y = 0; y < dst.height; ++y) {
        // With top 2, destination row 0 asks for source row -2, which reflects to 2.
        const uint8_t* const from = src.row(borderInterpolate(y - top, src.height, kBorderReflect101));
        uint8_t* const to = dst.row(y);
        const auto mirrored = [&](int x) {
            return from[borderInterpolate(x - left, src.width, kBorderReflect101)];
        };
        for (int x = 0; x < left; ++x) to[x] = mirrored(x);
        std::memcpy(to + left, from, static_cast<size_t>(src.width));
        for (int x = left + src.width; x < dst.width; ++x) to[x] = mirrored(x);
    }
}

}  // namespace tov
