// A C file that closes itself.
#pragma once

#include <algorithm>
#include <cstdio>
#include <memory>

#include "base/plane.h"

namespace tov {

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

/// Null when the file can't be opened, or for a null path.
inline File openFile(const char* path, const char* mode) {
    return File(path ? std::fopen(path, mode) : nullptr);
}

/// Writes all rows with the gaps between them. The memory may end with the last row's pixels: zeros stand for
/// the gap behind them. False when not everything could be written.
inline bool writeRows(std::FILE* file, Plane<const uint8_t> plane) {
    if (plane.height < 1) return true;
    const ptrdiff_t lastRow = std::min<ptrdiff_t>(plane.width, plane.pitch);
    const auto bytes = static_cast<size_t>((plane.height - 1) * plane.pitch + lastRow);
    bool written = std::fwrite(plane.data, 1, bytes, file) == bytes;
    for (ptrdiff_t x = lastRow; x < plane.pitch; ++x) written = std::fputc(0, file) == 0 && written;
    return written;
}

}  // namespace tov
