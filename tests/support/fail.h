// Makes one allocation or thread fail, and rehearses what happens when each of an operation's allocations
// does:
//
//     failEachAllocation([&] { return smooth(src, dst); });
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <optional>
#include <type_traits>

#include "tovalin/types.h"

namespace tov::test {

namespace detail {
extern std::atomic<int> allocationsLeft;
extern std::atomic<int> threadsLeft;
extern std::atomic<bool> throwingToo;
extern std::atomic<int> heapBlocks;
extern std::atomic<int64_t> refusedByManager;  ///< the size of the allocation that has just failed there
}  // namespace detail

/// How many blocks PlatMemAlloc has taken from the heap so far, and not from a host's manager.
inline int heapBlocks() { return detail::heapBlocks; }

/// The n-th from now on fails, counted from 1, and only that one.
template <std::atomic<int>& counter>
class FailNth {
  public:
    explicit FailNth(int n) { counter = n; }
    ~FailNth() {
        counter = 0;
        detail::refusedByManager = 0;
    }
    bool happened() const { return counter <= 0; }
    FailNth(const FailNth&) = delete;
    FailNth& operator=(const FailNth&) = delete;
};

/// PlatMemAlloc and new (std::nothrow).
using FailAllocation = FailNth<detail::allocationsLeft>;

/// The new that throws as well, for exported functions, which no exception may leave. Nothing of the test
/// itself may need memory meanwhile.
class FailAnyAllocation : public FailAllocation {
  public:
    explicit FailAnyAllocation(int n) : FailAllocation(n) { detail::throwingToo = true; }
    ~FailAnyAllocation() { detail::throwingToo = false; }
};
using FailThread = FailNth<detail::threadsLeft>;

/// How many allocations `operation` makes, the new that throws counted in.
template <class Operation>
int countAllocations(Operation&& operation) {
    constexpr int kNever = 1 << 30;
    const FailAnyAllocation fail(kNever);
    operation();
    return kNever - detail::allocationsLeft;
}

/// Runs `operation` again and again, each time with its next allocation failing, until there is none left.
/// Expects `noMemory` from it each time, and 0 at the end. Returns how many allocations there were.
///
/// What must be made afresh and mustn't fail comes before a call of the operation's argument:
///
///     failEachAllocation([](auto fromHere) {
///         Room room;
///         fromHere();
///         return room.heat();
///     });
///
/// For an exported function, with FailAnyAllocation as the first argument of the template.
template <class Fail = FailAllocation, class Operation>
int failEachAllocation(Operation&& operation, int noMemory = TOV_NO_MEMORY) {
    for (int n = 1;; ++n) {
        std::optional<Fail> fail;
        const auto fromHere = [&] { fail.emplace(n); };
        int status;
        if constexpr (std::is_invocable_v<Operation&, decltype(fromHere)>) {
            status = static_cast<int>(operation(fromHere));
        } else {
            fromHere();
            status = static_cast<int>(operation());
        }
        const bool happened = fail && fail->happened();
        fail.reset();
        EXPECT_EQ(status, happened ? noMemory : 0) << "allocation " << n;
        if (!happened) return n - 1;
    }
}

}  // namespace tov::test
