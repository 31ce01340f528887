#include "engine/postproc/block_cost.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace tov {
namespace {

/// `rowCost(v, other)` compares row v of the block with the same row of the one around column `other`.
template <class RowCost>
int minBlockCost(int width, int x, int y, const BlockSearch& search, int enough, const RowCost& rowCost) {
    const int half = search.size / 2, last = width - half;
    const int begin = std::min(last, std::max(x + search.from, half));
    const int end = std::min(last, std::max(x + search.to, half));
    int best = 255 * search.size * search.size;
    for (int other = begin; other < end && best >= enough; ++other) {
        const bool overlapsMuch = other >= x - half && other < x + half;
        if (overlapsMuch) continue;
        int cost = 0;
        for (int v = y - half; v <= y + half; ++v) cost += rowCost(v, other);
        best = std::min(best, cost);
    }
    return best;
}

}  // namespace

int minSadBlockCost(Plane<const uint8_t> image, int x, int y, const BlockSearch& search, int enough) {
    const int half = search.size / 2;
    return minBlockCost(image.width, x, y, search, enough, [&](int v, int other) {
        const uint8_t *const a = image.row(v) + x, *const b = image.row(v) + other;
        int cost = 0;
        for (int i = -half; i <= half; ++i) cost += std::abs(a[i] - b[i]);
        return cost;
    });
}

int minCensusBlockCost(Plane<const uint32_t> codes, Plane<const uint8_t> image, int x, int y,
                       const BlockSearch& search, int enough) {
    const int half = search.size / 2;
    return minBlockCost(image.width, x, y, search, enough, [&](int v, int other) {
        const uint8_t *const a = image.row(v) + x, *const b = image.row(v) + other;
        const uint32_t *const codeA = codes.row(v) + x, *const codeB = codes.row(v) + other;
        int cost = 0;
        for (int i = -half; i <= half; ++i)
            cost += std::popcount(codeA[i] ^ codeB[i]) + (std::abs(a[i] - b[i]) >> 2);
        return cost;
    });
}

}  // namespace tov
