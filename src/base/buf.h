// An owning array on a memory handle. A failed allocation is an empty buffer to test for; release is
// automatic on every path.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <type_traits>
#include <utility>

#include "base/plane.h"
#include "base/work_memory.h"

namespace tov {

template <class T>
class Buf {
    static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);

  public:
    Buf() = default;
    Buf(Buf&& other) noexcept { swap(other); }
    Buf& operator=(Buf&& other) noexcept {
        swap(other);
        return *this;
    }
    ~Buf() { PlatMemFree(handle_, data_); }

    /// `count` elements, not initialised. Empty when memory is exhausted or the size overflows; a count
    /// of 0 gives a valid buffer without elements.
    static Buf alloc(int64_t count, MemorySource memory = WorkMemory::source()) {
        Buf b;
        constexpr int64_t most = std::numeric_limits<int64_t>::max() / static_cast<int64_t>(sizeof(T));
        if (count < 0 || count > most) return b;
        const int64_t bytes = count * static_cast<int64_t>(sizeof(T));
        b.data_ = static_cast<T*>(memory.take(std::max<int64_t>(bytes, 1)));
        b.handle_ = memory.handle;
        b.size_ = b.data_ ? count : 0;
        return b;
    }

    static Buf zeroed(int64_t count, MemorySource memory = WorkMemory::source()) {
        Buf b = alloc(count, memory);
        if (b) PlatMemSet(b.data_, 0, b.size_ * static_cast<int64_t>(sizeof(T)));
        return b;
    }

    explicit operator bool() const { return data_ != nullptr; }
    T* data() const { return data_; }
    int64_t size() const { return size_; }
    T& operator[](int64_t i) const { return data_[i]; }
    T* begin() const { return data_; }
    T* end() const { return data_ + size_; }

    /// The buffer as a plane without gaps between rows.
    Plane<T> plane(int width, int height) const {
        return {data_, width, height, static_cast<ptrdiff_t>(width) * static_cast<ptrdiff_t>(sizeof(T))};
    }

    /// Hands the block to the caller, who frees it with PlatMemFree on the same handle.
    T* release() {
        size_ = 0;
        return std::exchange(data_, nullptr);
    }

  private:
    void swap(Buf& other) {
        std::swap(data_, other.data_);
        std::swap(size_, other.size_);
        std::swap(handle_, other.handle_);
    }

    T* data_ = nullptr;
    int64_t size_ = 0;
    PlatMemHandle handle_ = nullptr;
};

}  // namespace tov
