// The matcher's names for room around images and rows, so that windows and disparities may reach over an
// edge.
#pragma once

#include "engine/mat/borders.h"

namespace tov {

inline constexpr auto& copyWithBorderReflect101U8 = copyWithReflectBorder8;
inline constexpr auto& padRowsReflect101U8 = reflectRowMargins<uint8_t>;
inline constexpr auto& padRowsReflect101U32 = reflectRowMargins<uint32_t>;

}  // namespace tov
