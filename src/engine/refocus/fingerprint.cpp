#include "engine/refocus/fingerprint.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "base/plane.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kStep = 8;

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
    std::array<uint64_t, 8> sums{};
    forBands(pool, (plane.height + kStep - 1) / kStep, bands(8), [&](int first, int end, int band) {
        for (int i = first; i < end; ++i)
            sums[static_cast<size_t>(band)] +=
                sumOf(plane.row(i * kStep), plane.width) * (2 * static_cast<uint64_t>(i) + 1);
    });
    uint64_t all = 0;
    for (const uint64_t sum : sums) all += sum;
    return all;
}

}  // namespace

uint64_t fingerprint(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& p) {
    if (p.format == TOV_BGR888 || p.format == TOV_RGB888)
        return sumOf(pool, {p.planes[0], 3 * p.width, p.height, p.pitches[0]});
    return sumOf(pool, {p.planes[0], p.width, p.height, p.pitches[0]}) +
           3 * sumOf(pool, {p.planes[1], p.width & ~1, p.height / 2, p.pitches[1]});
}

}  // namespace tov
