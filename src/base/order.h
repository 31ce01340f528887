// The order of two and three bytes. By value: the references of std::min and std::max keep loops from being
// vectorised.
#pragma once

#include <cstdint>

namespace tov {

constexpr uint8_t lower(uint8_t a, uint8_t b) { return a < b ? a : b; }
constexpr uint8_t higher(uint8_t a, uint8_t b) { return a > b ? a : b; }
constexpr uint8_t middle(uint8_t a, uint8_t b, uint8_t c) {
    return higher(lower(a, b), lower(higher(a, b), c));
}

}  // namespace tov
