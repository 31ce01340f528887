// A plane of random pixels with guard bytes before, behind and between its rows.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

#include "base/plane.h"

namespace tov::test {

struct Size {
    int width, height;
};

/// Sizes at which loops go wrong: single pixels, odd ones, one less and one more than a vector.
inline constexpr Size kTrickySizes[] = {{1, 1}, {2, 1},   {1, 2},   {3, 3},  {7, 5},   {8, 8},
                                        {9, 4}, {31, 17}, {33, 16}, {64, 2}, {67, 23}, {130, 9}};

template <class T>
class GuardedPlane {
  public:
    GuardedPlane(int width, int height, unsigned seed = 1, int gap = 13)
        : width_(width),
          height_(height),
          // Elements stay aligned whatever the gap.
          pitch_((static_cast<int>(sizeof(T)) * (width + gap) + 7) / 8 * 8),
          bytes_(static_cast<size_t>(pitch_) * static_cast<size_t>(height + 2) + 64) {
        std::mt19937 random(seed);
        for (uint8_t& b : bytes_) b = static_cast<uint8_t>(random() >> 13);
        guards_ = bytes_;
    }

    Plane<T> plane() {
        return {reinterpret_cast<T*>(bytes_.data() + pitch_), width_, height_,
                static_cast<ptrdiff_t>(pitch_)};
    }
    Plane<const T> view() { return plane(); }
    operator Plane<T>() { return plane(); }
    operator Plane<const T>() { return plane(); }

    void fill(T value) {
        for (int y = 0; y < height_; ++y) {
            for (int x = 0; x < width_; ++x) plane().at(x, y) = value;
        }
    }

    /// The pixels without the gaps, to compare whole images.
    std::vector<T> pixels() {
        std::vector<T> all;
        for (int y = 0; y < height_; ++y) all.insert(all.end(), plane().row(y), plane().row(y) + width_);
        return all;
    }

    ~GuardedPlane() {
        for (int y = 0; y < height_; ++y) {
            const size_t at = static_cast<size_t>(pitch_) * static_cast<size_t>(y + 1);
            std::memcpy(guards_.data() + at, bytes_.data() + at, sizeof(T) * static_cast<size_t>(width_));
        }
        EXPECT_TRUE(guards_ == bytes_)
            << "bytes outside a " << width_ << " x " << height_ << " plane changed";
    }

    GuardedPlane(const GuardedPlane&) = delete;
    GuardedPlane& operator=(const GuardedPlane&) = delete;

  private:
    int width_, height_, pitch_;
    std::vector<uint8_t> bytes_;
    std::vector<uint8_t> guards_;
};

}  // namespace tov::test
