#include "engine/refocus/fingerprint.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>

#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"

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

uint64_t sumOf(QcvParallelPool* pool, Plane<const uint8_t> plane) {
    constexpr int kBands = 8;
    std::array<uint64_t, kBands> sums{};
    forBands(pool, plane.height, bands(kBands), [&](int first, int end, int band) {
        uint64_t sum = 0;  // each row counts as its place does, so that the bands' sums add up in any order
        for (int y = first; y < end; ++y)
            sum += (2 * static_cast<uint64_t>(y) + 1) * sumOf(plane.row(y), plane.width);
        sums[static_cast<size_t>(band)] = sum;
    });
    return std::accumulate(sums.begin(), sums.end(), uint64_t{0});
}

}  // namespace

uint64_t fingerprint(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& p) {
    Plane<uint8_t> planes[4];
    if (planesOf(p, planes) != Status::ok) return 0;
    return sumOf(pool, planes[0]) + 5 * sumOf(pool, planes[1]);
}

}  // namespace tov
