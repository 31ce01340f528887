// Room around an image for windows that reach over its edge. Images are mirrored about their outermost rows
// and columns, which aren't repeated: d c b | a b c d | c b a.
#pragma once

#include "base/plane.h"

namespace tov {

/// Copies `src` to (left, top) of the larger `dst` and fills the rest of `dst`.
void copyWithReflectBorder8(Plane<const uint8_t> src, Plane<uint8_t> dst, int left, int top);
inline constexpr auto& copyWithBorderReflect101U8 = copyWithReflectBorder8;

/// Fills the margins of rows that have room for `left` pixels before them and `right` behind; both are less
/// than the width.
template <class T>
void reflectRowMargins(Plane<T> rows, int left, int right) {
    for (int y = 0; y < rows.height; ++y) {
        T* const first = rows.row(y);
        T* const last = first + rows.width - 1;
        for (int i = 1; i <= left; ++i) first[-i] = first[i];
        for (int i = 1; i <= right; ++i) last[i] = last[-i];
    }
}
inline constexpr auto& reflectRowMarginsU8 = reflectRowMargins<uint8_t>;
inline constexpr auto& reflectRowMarginsU32 = reflectRowMargins<uint32_t>;
inline constexpr auto& padRowsReflect101U8 = reflectRowMargins<uint8_t>;
inline constexpr auto& padRowsReflect101U32 = reflectRowMargins<uint32_t>;

}  // namespace tov
