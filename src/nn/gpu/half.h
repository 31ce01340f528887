// Numbers of 16 bits, as GPUs store them.
#pragma once

#include <bit>
#include <cstdint>

namespace tov::nn::gpu {

/// To the nearest one, ties to even; infinity from 65520 on. Every NaN becomes 0x7fff.
constexpr uint16_t floatToHalf(float x) {
    constexpr uint32_t kInfinity = 0x7f800000, kTooLarge = 0x477ff000, kLeastNormal = 0x38800000;
    const auto bits = std::bit_cast<uint32_t>(x);
    const uint32_t sign = bits >> 16 & 0x8000, size = bits & 0x7fffffff;
    if (size > kInfinity) return 0x7fff;
    if (size >= kTooLarge) return static_cast<uint16_t>(sign | 0x7c00);
    if (size < kLeastNormal) {
        // 0.5 has the unit of a half's smallest numbers in its last place, so adding it rounds to them.
        const float sum = std::bit_cast<float>(size) + 0.5f;
        return static_cast<uint16_t>(sign | (std::bit_cast<uint32_t>(sum) - std::bit_cast<uint32_t>(0.5f)));
    }
    const uint32_t rounded = size + 0xfff + (size >> 13 & 1);
    return static_cast<uint16_t>(sign | (rounded - (112u << 23)) >> 13);
}

/// Exact. Every NaN becomes the positive one with all bits set.
constexpr float halfToFloat(uint16_t half) {
    const uint32_t sign = uint32_t{half} << 16 & 0x80000000, size = half & 0x7fff;
    if (size > 0x7c00) return std::bit_cast<float>(0x7fffffffu);
    if (size == 0x7c00) return std::bit_cast<float>(sign | 0x7f800000);
    // Smallest numbers count in units of 2^-24.
    const float value = size < 0x400 ? static_cast<float>(size) * 0x1p-24f
                                     : std::bit_cast<float>((size << 13) + (112u << 23));
    return std::bit_cast<float>(sign | std::bit_cast<uint32_t>(value));
}

}  // namespace tov::nn::gpu
