// A C file that closes itself.
#pragma once

#include <cstdio>
#include <memory>

namespace tov {

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

/// Null when the file can't be opened, or for a null path.
inline File openFile(const char* path, const char* mode) {
    return File(path ? std::fopen(path, mode) : nullptr);
}

}  // namespace tov
