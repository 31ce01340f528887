#include "hdr/align/deciles.h"

#include <algorithm>

#include "base/numeric.h"

namespace tov {
namespace {

/// Goes on below the darkest decile as steeply as above it. The slope of a decile that ends within the four
/// darkest levels isn't worth much; then the first higher one decides, with the mean of the slopes around it.
void liftShadows(const Deciles& dark, const Deciles& bright, uint8_t* table) {
    if (bright[1] <= dark[1] || dark[2] <= dark[1]) return;
    size_t at = 1;
    int rise = bright[2] - bright[1], run = dark[2] - dark[1];
    if (dark[2] <= 3) {
        at = 3;
        while (at < 9 && dark[at] <= 3) ++at;
        const int below = dark[at] - dark[at - 1], above = dark[at + 1] - dark[at];
        rise = (bright[at] - bright[at - 1]) * above + (bright[at + 1] - bright[at]) * below;
        run = 2 * below * above;
        if (run == 0) return;  // both ended at 255
    }
    for (int x = 0; x < dark[at]; ++x) {
        table[x] = clampU8(bright[at] - (dark[at] - x) * rise / run);
    }
}

}  // namespace

void matchDeciles(const Deciles& from, const Deciles& to, uint8_t* table) {
    std::fill_n(table, 256, static_cast<uint8_t>(to[10]));
    std::fill_n(table, from[0], static_cast<uint8_t>(to[0]));
    for (size_t k = 0; k < 10; ++k)
        for (int x = from[k]; x < from[k + 1]; ++x)
            table[x] =
                static_cast<uint8_t>(to[k] + (x - from[k]) * (to[k + 1] - to[k]) / (from[k + 1] - from[k]));
    liftShadows(from, to, table);
}

}  // namespace tov
