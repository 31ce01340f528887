// Makes the n-th allocation or thread from now on fail, counted from 1, and only that one.
//
//     for (int n = 1;; ++n) {
//         FailAllocation fail(n);
//         const int status = operation();
//         if (!fail.happened()) break;
//         EXPECT_EQ(status, 4);
//     }
#pragma once

#include <atomic>

namespace tov::test {

namespace detail {
extern std::atomic<int> allocationsLeft;
extern std::atomic<int> threadsLeft;
}  // namespace detail

template <std::atomic<int>& counter>
class FailNth {
  public:
    explicit FailNth(int n) { counter = n; }
    ~FailNth() { counter = 0; }
    bool happened() const { return counter <= 0; }
    FailNth(const FailNth&) = delete;
    FailNth& operator=(const FailNth&) = delete;
};

/// PlatMemAlloc and new (std::nothrow).
using FailAllocation = FailNth<detail::allocationsLeft>;
using FailThread = FailNth<detail::threadsLeft>;

}  // namespace tov::test
