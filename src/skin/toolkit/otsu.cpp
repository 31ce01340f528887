/*
 * Splits the pixels that a mask selects with 255 into dark and bright by grey value and writes the
 * bright ones as 255. Both entry points let splitOf find threshold and score in one histogram
 * pass, and return the threshold, or MSKD_EMPTY if nothing is selected. The variant for a whole
 * image writes its result at once. The variant for a rectangle first wants a high enough score
 * and, unless geometryFree is set, two parts that lie side by side; otherwise it leaves the output
 * untouched.
 */
#include <cmath>
#include <cstdlib>

#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_statistics.h"

namespace {

using namespace tov::skin;

// The threshold stays -1 while no split has means at least 6 apart; a score can be present all the
// same.
struct Split {
    int32_t threshold = -1;
    int64_t score = 0, count = 0;
};

/// Where the variance between both parts is largest.
Split splitOf(const MskdMyImg& grey, const MskdMyImg& mask, __tag_rect r) {
    int64_t counters[256] = {}, sum = 0;
    Split split;
    forPlaces(r, [&](int x, int y) {
        if (bytesOf(mask).at(x, y) != 255) return;
        const uint8_t value = bytesOf(grey).at(x, y);
        ++counters[value];
        ++split.count;
        sum += value;
    });
    if (split.count == 0) return split;
    const float share = 1 / static_cast<float>(split.count);
    float lower = 0, upper = 0;
    // With two pixels of 10 and two of 20, t = 10 gives p = 0.5 and v = 0.25 * 100 = 25, so the
    // threshold becomes 11. The steps from 11 to 19 only equal that score and change nothing.
    for (int64_t t = 0, below = 0, sumBelow = 0; t < 255; ++t) {
        below += counters[t];
        sumBelow += t * counters[t];
        const int64_t above = split.count - below;
        const auto mean = [](int64_t s, int64_t n) { return static_cast<float>(s) / static_cast<float>(n); };
        // An empty part would divide by zero. It keeps its last mean instead, which does no harm
        // because p * (1 - p) is then 0.
        if (below > 0) lower = mean(sumBelow, below);
        if (above > 0) upper = mean(sum - sumBelow, above);
        const float p = static_cast<float>(below) * share,
                    v = p * (1 - p) * (lower - upper) * (lower - upper);
        if (!(v > static_cast<float>(split.score))) continue;
        split.score = static_cast<int64_t>(v);
        if (std::fabs(lower - upper) >= 6) split.threshold = static_cast<int32_t>(t + 1);
    }
    return split;
}

struct Places {
    int64_t count = 0, x = 0, y = 0;
    void add(int px, int py) {
        ++count;
        x += px;
        y += py;
    }
};

/// Whether the line between the centres of both parts is rather level than steep.
bool besideEachOther(const Places& a, const Places& b) {
    // Divides by both counts, so neither part may be empty; the caller checks that first.
    const int64_t dx = b.x / b.count - a.x / a.count, dy = b.y / b.count - a.y / a.count;
    // The division drops the fraction: dx = 10 passes with dy = 19 but not with dy = 20.
    return dx != 0 && std::llabs(dy / dx) <= 1;
}

}  // namespace

int32_t kfvideomskd_Otsu_Local(PlatMemHandle, const MskdMyImg* grey, const MskdMyImg* mask,
                               const MskdMyImg* out, int64_t* score) {
    if (!grey || !mask || !out || !score) return MSKD_INVALID;
    const __tag_rect all{0, 0, static_cast<int>(grey->width), static_cast<int>(grey->height)};
    const Split split = splitOf(*grey, *mask, all);
    if (split.count == 0) return MSKD_EMPTY;
    *score = split.score;
    const auto values = bytesOf(*grey), selected = bytesOf(*mask), result = bytesOf(*out);
    forPlaces(all, [&](int x, int y) {
        result.at(x, y) = selected.at(x, y) == 255 && values.at(x, y) > split.threshold ? 255 : 0;
    });
    return split.threshold;
}

int32_t kfvideomskd_Otsu_Local_Rect(PlatMemHandle, const MskdMyImg* grey, const MskdMyImg* mask,
                                    const __tag_rect* rect, int32_t geometryFree, const MskdMyImg* out,
                                    int64_t* score) {
    if (!grey || !mask || !rect || !out || !score || rect->left < 0 || rect->top < 0 ||
        rect->right >= grey->width - 1 || rect->bottom >= grey->height - 1) {
        return MSKD_EMPTY;
    }
    // The caller's right and bottom are inclusive, while forPlaces excludes them, hence the 1
    // added here.
    const __tag_rect r{rect->left, rect->top, rect->right + 1, rect->bottom + 1};
    const Split split = splitOf(*grey, *mask, r);
    if (split.count == 0) return MSKD_EMPTY;
    *score = split.score;
    if (split.score < 200) return split.threshold;
    // A score of 200 needs means more than 28 apart, so the threshold has been set here and isn't
    // -1. Lowering it by 8 moves borderline pixels to the bright part.
    const int32_t threshold = split.threshold - 8;
    const auto values = bytesOf(*grey), selected = bytesOf(*mask), result = bytesOf(*out);
    const auto isBright = [&](int x, int y) {
        return selected.at(x, y) == 255 && values.at(x, y) > threshold;
    };
    Places bright, dark;
    forPlaces(r, [&](int x, int y) {
        if (selected.at(x, y) == 255) (isBright(x, y) ? bright : dark).add(x, y);
    });
    if (bright.count == 0 || dark.count == 0) return threshold;
    if (!geometryFree && !besideEachOther(bright, dark)) return threshold;
    forPlaces(r, [&](int x, int y) { result.at(x, y) = isBright(x, y) ? 255 : 0; });
    return threshold;
}
