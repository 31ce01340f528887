#pragma once

#include <atomic>
#include <thread>
#include <vector>

namespace tov::scene {

/// Runs body(row) for every other row on all processors.
template <class Body>
void forRowPairs(int rows, Body body) {
    std::atomic<int> next{0};
    const auto work = [&] {
        for (int y = next.fetch_add(2); y < rows; y = next.fetch_add(2)) body(y);
    };
    std::vector<std::thread> threads;
    for (unsigned i = 1; i < std::thread::hardware_concurrency(); ++i) threads.emplace_back(work);
    work();
    for (std::thread& t : threads) t.join();
}

}  // namespace tov::scene
