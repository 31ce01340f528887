// C files that close themselves, and that nobody finds half written.
#pragma once

#include <sys/stat.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <utility>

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

/// Ends a file that was written. One that didn't take everything, as on a full disk, is removed: it would
/// pass for a whole one. False then. Devices and pipes stay, of course.
inline bool finishFile(File file, const char* path) {
    const bool written = std::ferror(file.get()) == 0;
    struct stat kind {};
    const bool ordinary = fstat(fileno(file.get()), &kind) == 0 && S_ISREG(kind.st_mode);
    if (std::fclose(file.release()) == 0 && written) return true;
    if (ordinary) (void)std::remove(path);
    return false;
}

/// Makes a file of these bytes. False when there is none afterwards.
inline bool writeFile(const char* path, const void* data, size_t size) {
    File file = openFile(path, "wb");
    if (!file) return false;
    std::fwrite(data, 1, size, file.get());
    return finishFile(std::move(file), path);
}

/// Writes all rows with the gaps between them. The memory may end with the last row's pixels: zeros stand for
/// the gap behind them.
inline void writeRows(std::FILE* file, Plane<const uint8_t> plane) {
    if (plane.height < 1) return;
    const ptrdiff_t lastRow = std::min<ptrdiff_t>(plane.width, plane.pitch);
    const auto bytes = static_cast<size_t>((plane.height - 1) * plane.pitch + lastRow);
    std::fwrite(plane.data, 1, bytes, file);
    for (ptrdiff_t x = lastRow; x < plane.pitch; ++x) std::fputc(0, file);
}

}  // namespace tov
