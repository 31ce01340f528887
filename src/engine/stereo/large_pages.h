// The cost volumes are the largest blocks of a request, and new each time. In pages of 4 KB, the system
// spends as long on handing them out as the matcher on filling them.
#pragma once

#include <cstdint>

#include "base/buf.h"
#ifdef __linux__
#include <sys/mman.h>
#endif

namespace tov {

/// Asks for large pages behind a buffer that nobody has written to yet. The system may refuse.
template <class T>
void preferLargePages([[maybe_unused]] const Buf<T>& buffer) {
#ifdef MADV_HUGEPAGE
    constexpr uintptr_t kLarge = 2 << 20;
    const auto first = reinterpret_cast<uintptr_t>(buffer.begin()),
               end = reinterpret_cast<uintptr_t>(buffer.end());
    const uintptr_t from = (first + kLarge - 1) / kLarge * kLarge, to = end / kLarge * kLarge;
    if (from < to) madvise(reinterpret_cast<void*>(from), to - from, MADV_HUGEPAGE);
#endif
}

}  // namespace tov
