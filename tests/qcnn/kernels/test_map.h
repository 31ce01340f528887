// Feature maps for the kernels' tests: planes with gaps, as the engine lays them.
#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <random>
#include <vector>

#include "qcnn/kernels/maps.h"

namespace tov::test {

// Owns the pixels and the record that points to them, and converts to the record pointer the
// kernels take. Equal sizes and seeds give equal values, so tests use different seeds for maps
// that must differ.
class Map {
  public:
    /// Values between -2 and 2.
    Map(int channels, int height, int width, unsigned seed = 1)
        : record_{3, 0, channels, height, width, planePitch(height * width), nullptr} {
        std::mt19937 random(seed);
        floats_.resize(static_cast<size_t>(channels) * static_cast<size_t>(record_.iImgPitch));
        // The gaps get random values too, so a kernel writing there changes what floats() returns.
        for (float& f : floats_) f = std::uniform_real_distribution<float>(-2, 2)(random);
        record_.pfImgData = floats_.data();
    }
    /// These values, without the gaps.
    Map(int channels, int height, int width, std::initializer_list<float> values)
        : Map(channels, height, width) {
        int i = 0;
        for (const float v : values) {
            // Spreads the list over the planes: with 1 x 2 pixels, value 2 is pixel 0 of channel
            // 1. The list mustn't be longer than the map; a shorter one leaves random values at
            // the end.
            planeOf(record_, i / (height * width))[i % (height * width)] = v;
            ++i;
        }
    }
    // A copied record would still point to the floats of the other map.
    Map(const Map&) = delete;
    Map& operator=(const Map&) = delete;

    operator QCNNIMG*() { return &record_; }
    QCNNIMG* operator->() { return &record_; }
    QCNNIMG& operator*() { return record_; }
    float& at(int c, int y, int x) { return mapsOf(record_).row(c, y)[x]; }

    std::vector<float> values() {
        std::vector<float> v;
        for (int c = 0; c < record_.iImgChnl; ++c) {
            v.insert(v.end(), planeOf(record_, c), planeOf(record_, c) + pixelsOf(record_));
        }
        return v;
    }
    /// With the gaps, to see that nothing was written.
    const std::vector<float>& floats() const { return floats_; }

  private:
    QCNNIMG record_;
    std::vector<float> floats_;
};

// The counterpart of Map for vectors. Braces list the values and parentheses give a length, so
// Vector{1} holds 1 while Vector(1) holds one random value.
class Vector {
  public:
    Vector(std::initializer_list<float> values) : Vector(std::vector<float>(values)) {}
    explicit Vector(std::vector<float> values)
        : floats_(std::move(values)), record_{static_cast<int>(floats_.size()), floats_.data()} {}
    explicit Vector(int n, unsigned seed = 7) : Vector(Map(1, 1, n, seed).values()) {}
    Vector(const Vector&) = delete;
    Vector& operator=(const Vector&) = delete;

    operator QCNNVECT*() { return &record_; }
    QCNNVECT* operator->() { return &record_; }
    QCNNVECT& operator*() { return record_; }
    const std::vector<float>& values() const { return floats_; }

  private:
    // Must stay declared before the record, whose initialiser takes size and address from it.
    std::vector<float> floats_;
    QCNNVECT record_;
};

inline void expectNear(const std::vector<float>& a, const std::vector<float>& b, float tolerance) {
    // Protects the loop from reading past the shorter one. A failing ASSERT leaves just this
    // function; the calling test goes on, marked as failed.
    ASSERT_EQ(a.size(), b.size());
    for (size_t i = 0; i < a.size(); ++i) ASSERT_NEAR(a[i], b[i], tolerance) << "at " << i;
}

}  // namespace tov::test
