#include "engine/refocus/noise_tables.h"

#include <algorithm>

namespace tov {
namespace {

/// Scrambles n, so that neighbours have nothing in common.
uint32_t scramble(uint32_t n) {
    n = (n ^ n >> 16) * 0x7FEB352D;
    n = (n ^ n >> 15) * 0x846CA68B;
    return n ^ n >> 16;
}

/// Numbers below `end`. Those at both ends of the table are given, the others only have to be spread evenly.
template <class Table, size_t First, size_t Last>
Table numbersBelow(uint32_t end, const int (&first)[First], const int (&last)[Last]) {
    using Number = typename Table::value_type;
    Table table;
    for (size_t i = 0; i < table.size(); ++i)
        table[i] = static_cast<Number>(scramble(static_cast<uint32_t>(i) + end) % end);
    const auto narrow = [](int n) { return static_cast<Number>(n); };
    std::transform(first, first + First, table.begin(), narrow);
    std::transform(last, last + Last, table.end() - Last, narrow);
    return table;
}

}  // namespace

const std::array<int16_t, 32768>& noiseAcceptTable() {
    static const auto table = numbersBelow<std::array<int16_t, 32768>>(
        32767, {3568, 849, 22212, 7711, 5721, 18157, 28203, 2859}, {2826, 19286, 6167, 27430});
    return table;
}

const std::array<uint16_t, 8192>& noiseIndexTable() {
    static const auto table = numbersBelow<std::array<uint16_t, 8192>>(
        4096, {2052, 3757, 3046, 924, 3488, 2692, 4085, 53}, {2274, 1526, 1774, 3491});
    return table;
}

}  // namespace tov
