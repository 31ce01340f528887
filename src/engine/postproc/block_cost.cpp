#include "engine/postproc/block_cost.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "base/vec.h"

namespace tov {
namespace {

/// `rowCost(v, other)` compares row v of the block with the same row of the one around column `other`.
template <class RowCost>
int minBlockCost(int width, int x, int y, const BlockSearch& search, int below, const RowCost& rowCost) {
    const int half = search.size / 2, last = width - half;
    const int begin = std::min(last, std::max(x + search.from, half));
    const int end = std::min(last, std::max(x + search.to, half));
    int best = 255 * search.size * search.size;
    for (int other = begin; other < end; ++other) {
        const bool overlapsMuch = other >= x - half && other < x + half;
        if (overlapsMuch) continue;
        const int limit = below > 0 ? below : best;
        int cost = 0;
        for (int v = y - half; v <= y + half && cost < limit; ++v) cost += rowCost(v, other);
        if (cost >= limit) continue;
        best = cost;
        if (below > 0) break;
    }
    return best;
}

/// Sixteen pixels at a time: of a number that it doesn't know, clang would take most one by one.
int difference(const uint8_t* a, const uint8_t* b, int count, int shift) {
    int sum = 0, i = 0;
    for (; i + 16 <= count; i += 16)
        for (int k = 0; k < 16; ++k) sum += std::abs(a[i + k] - b[i + k]) >> shift;
    for (; i < count; ++i) sum += std::abs(a[i] - b[i]) >> shift;
    return sum;
}

/// In how many bits two rows of codes differ. Two codes at a time.
int distance(const uint32_t* a, const uint32_t* b, int count) {
    int sum = 0, i = 0;
    for (; i + 2 <= count; i += 2) sum += std::popcount(load<uint64_t>(a + i) ^ load<uint64_t>(b + i));
    return i < count ? sum + std::popcount(a[i] ^ b[i]) : sum;
}

}  // namespace

int minSadBlockCost(Plane<const uint8_t> image, int x, int y, const BlockSearch& search, int below) {
    const int half = search.size / 2;
    return minBlockCost(image.width, x, y, search, below, [&](int v, int other) {
        const uint8_t* const row = image.row(v) - half;
        return difference(row + x, row + other, search.size, 0);
    });
}

int minCensusBlockCost(Plane<const uint32_t> codes, Plane<const uint8_t> image, int x, int y,
                       const BlockSearch& search, int below) {
    const int half = search.size / 2;
    return minBlockCost(image.width, x, y, search, below, [&](int v, int other) {
        const uint8_t* const row = image.row(v) - half;
        const uint32_t* const code = codes.row(v) - half;
        return distance(code + x, code + other, search.size) +
               difference(row + x, row + other, search.size, 2);
    });
}

}  // namespace tov
