// What benchmarks share: the usual frame sizes, a pool like the engine's, and random images.
#pragma once

#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "base/plane.h"
#include "tovalin/parallel.h"

#ifdef TOV_HAVE_OPENCV
#include <opencv2/core.hpp>
#endif

namespace tov::bench {

inline constexpr int kFullWidth = 4000, kFullHeight = 3000;  ///< a 12-megapixel frame
inline constexpr int kWorkWidth = 1000, kWorkHeight = 750;   ///< the depth map's size

/// Threads that take part in a banded operation on pool(): its workers and the caller.
inline constexpr int kThreads = 4;

inline QcvParallelPool* pool() {
    static QcvParallelPool* const p = qcvParallelInit(nullptr, kThreads - 1);
    return p;
}

template <class T>
class Image {
  public:
    Image(int width, int height, unsigned seed = 1)
        : width_(width), height_(height), pixels_(static_cast<size_t>(width) * static_cast<size_t>(height)) {
        std::mt19937 random(seed);
        for (T& p : pixels_) p = static_cast<T>(random() >> 8);
    }
    Plane<T> plane() { return {pixels_.data(), width_, height_, static_cast<ptrdiff_t>(sizeof(T)) * width_}; }
    operator Plane<T>() { return plane(); }
    operator Plane<const T>() { return plane(); }
#ifdef TOV_HAVE_OPENCV
    /// The same pixels for the function to compare with, which gets the same number of threads.
    cv::Mat mat(int type) {
        cv::setNumThreads(kThreads);
        return {height_, width_, type, pixels_.data()};
    }
#endif

  private:
    int width_, height_;
    std::vector<T> pixels_;
};

}  // namespace tov::bench
