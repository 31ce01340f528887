#include "hdr/fusion/saturation.h"

#include <algorithm>

#include "base/numeric.h"

namespace tov {

SaturationTable hdrSaturationTable(int64_t percent) {
    const int p = static_cast<int>(clampTo<int64_t>(percent, -100'000, 100'000));
    SaturationTable table;
    for (int t = 0; t < 4096; ++t) {
        const int fromGrey = t < 2048 ? 2048 - t : t - 2048;
        const int shift = p * std::min(fromGrey, 2048 - fromGrey) / 100;
        // White rounds down a little, so that both ends are reached.
        const int moved = t <= 2048 ? t + 8 - shift : t + (t < 3072 ? 8 : 7) + shift;
        table[static_cast<size_t>(t)] = clampU8(moved >> 4);
    }
    return table;
}

}  // namespace tov
