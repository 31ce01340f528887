#include "engine/refocus/fingerprint.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "imgproc/image/layout.h"

namespace tov {
namespace {

/// A sum, and a sum of its steps, which knows the order: in lanes that the compiler makes vectors of.
uint64_t sumOf(const uint8_t* row, int bytes) {
    constexpr int kLanes = 16;
    std::array<uint32_t, kLanes> sum{}, steps{}, words;
    for (int x = 0; x < bytes; x += static_cast<int>(sizeof words)) {
        words.fill(0);
        std::memcpy(words.data(), row + x, std::min(sizeof words, static_cast<size_t>(bytes - x)));
        for (size_t i = 0; i < kLanes; ++i) {
            sum[i] += words[i];
            steps[i] += sum[i];
        }
    }
    uint64_t all = 0;
    for (size_t i = 0; i < kLanes; ++i) all = all * 0x9E3779B97F4A7C15 + (uint64_t{steps[i]} << 32 | sum[i]);
    return all;
}

uint64_t sumOf(Plane<const uint8_t> plane) {
    uint64_t all = 0;
    for (int y = 0; y < plane.height; y += 32) all = 3 * all + sumOf(plane.row(y), plane.width);
    return all;
}

}  // namespace

uint64_t fingerprint(const __tag_PXFR_OFFSCREEN& p) {
    Plane<uint8_t> planes[4];
    if (planesOf(p, planes) != Status::ok) return 0;
    return sumOf(planes[0]) + 5 * sumOf(planes[1]);
}

}  // namespace tov
