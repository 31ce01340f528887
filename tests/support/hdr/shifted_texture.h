// A random landscape, seen from places that lie whole pixels apart and in different light.
#pragma once

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "tovalin/types.h"

namespace tov::test {

class Texture {
  public:
    explicit Texture(unsigned seed = 3) {
        std::mt19937 random(seed);
        for (double& v : noise_) v = static_cast<double>(random() >> 8) / (1 << 24);
    }
    /// 0 to 1, with detail at every size from 2 to 128 pixels.
    double at(int x, int y) const {
        double sum = 0, most = 0;
        for (int size = 2; size <= 128; size *= 2) {
            sum += std::sqrt(size) * smooth(x, y, size);
            most += std::sqrt(size);
        }
        return std::clamp(0.5 + 2.2 * (sum / most - 0.5), 0.0, 1.0);
    }
    /// The plane that matches the unmoved one when it is moved by (dx, dy).
    std::vector<uint8_t> plane(int width, int height, int dx = 0, int dy = 0, double light = 1,
                               int step = 1) const {
        std::vector<uint8_t> all(static_cast<size_t>(width * height * step), 128);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                all[static_cast<size_t>((y * width + x) * step)] = static_cast<uint8_t>(
                    std::clamp(std::pow(light, 0.45) * level(x + dx, y + dy), 0.0, 255.0));
        return all;
    }

    __tag_rect sun{}, shade{};  ///< parts of the landscape that lie in them

  private:
    static bool isIn(const __tag_rect& r, int x, int y) {
        return x >= r.left && x < r.right && y >= r.top && y < r.bottom;
    }
    double level(int x, int y) const {
        const double v = at(x, y);
        return isIn(sun, x, y) ? 190 + 80 * v : isIn(shade, x, y) ? 4 + 40 * v : 20 + 180 * v;
    }
    double corner(int i, int j, int size) const {
        const auto h = static_cast<unsigned>(i * 73 + j * 1151 + size * 37);
        return noise_[(h ^ h >> 9) % 4093];
    }
    double smooth(int x, int y, int size) const {
        x += 4096, y += 4096;
        const int i = x / size, j = y / size;
        const double fx = static_cast<double>(x % size) / size, fy = static_cast<double>(y % size) / size;
        return (1 - fy) * ((1 - fx) * corner(i, j, size) + fx * corner(i + 1, j, size)) +
               fy * ((1 - fx) * corner(i, j + 1, size) + fx * corner(i + 1, j + 1, size));
    }

    double noise_[4093];
};

}  // namespace tov::test
