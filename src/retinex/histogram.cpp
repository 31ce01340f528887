/*
 * Counts the levels of a picture in two ways and reads from such counts how its light is spread.
 * One count takes averaged luma from a sparse grid, the other the blue, green and red values of a
 * picture reduced to at most 320 pixels a side. peakSpread smooths the counts, marks peaks, adds
 * those at the ends of the range, merges neighbours and then compares the strongest dark peak with
 * the strongest bright one. darkEnd and brightEnd instead add up counts from one end until enough
 * pixels are passed.
 */
#include "retinex/histogram.h"

#include <algorithm>
#include <numeric>

#include "base/numeric.h"

namespace tov {
namespace {

// The factors add up to 128, so three values of 255 give 255 and the result always fits a
// histogram index.
int greyOf(int b, int g, int r) { return (83 * g + 13 * b + 32 * r) >> 7; }

/// For every (1 << shift) pixels of a row.
void countColours(const uint8_t* row, int samples, int shift, LightHistogram& h) {
    for (int i = 0; i < samples; ++i) {
        int sum[3] = {};
        for (int k = 0; k < 1 << shift; ++k) {
            for (int& s : sum) s += *row++;
        }
        // Each colour is averaged on its own and cut to a whole number before the grey value is
        // formed.
        ++h[static_cast<size_t>(greyOf(sum[0] >> shift, sum[1] >> shift, sum[2] >> shift))];
    }
}

/// The source pixel in the middle of a reduced one.
int sourceOf(int k, int size, int reduced) {
    // Takes 1000 pixels to 320 by 2319 / 640 = 3 for k = 1. When the reduced size is the larger
    // one, as 6 for 5, the pixels read are 0, 1, 2, 2, 3 and 4.
    const int64_t at = (int64_t{2} * k * size + std::min(size, reduced) - 1) / (int64_t{2} * reduced);
    return static_cast<int>(std::min<int64_t>(at, size - 1));
}

// Adds three counts per pixel in either branch, so histograms of both kinds of layout compare.
void countPixel(const LightImage& image, int x, int y, LightHistogram& h) {
    if (image.format == KDL_BGR24) {
        const uint8_t* const p = image.planes[0].row(y) + 3 * x;
        for (int i = 0; i < 3; ++i) ++h[p[i]];
        return;
    }
    const int chromaRow = image.chromaRows == 1 ? y / 2 : y;
    const int luma = image.luma.at(x, y) << 14;
    const int u = image.u.at(x / 2, chromaRow) - 128, v = image.v.at(x / 2, chromaRow) - 128;
    // Blue, green and red in 16384ths; adding 8192 rounds. With a luma of 100 and u at 10, blue is
    // (1638400 + 290490 + 8192) >> 14 = 118. Values outside 0 to 255 are clamped before they
    // become an index.
    for (const int c : {luma + 29049 * u, luma - 5636 * u - 11698 * v, luma + 22987 * v}) {
        ++h[clampU8((c + 8192) >> 14)];
    }
}

using Levels = std::array<int64_t, 256>;

// A mean over five levels, so that single spikes don't pass as peaks. The two levels at each end
// average only the neighbours that exist.
Levels smoothed(const LightHistogram& h) {
    Levels s;
    s[0] = (h[0] + h[1]) / 2;
    s[1] = (h[0] + h[1] + h[2]) / 3;
    for (size_t k = 2; k < 254; ++k) s[k] = (h[k - 2] + h[k - 1] + h[k] + h[k + 1] + h[k + 2] + 2) / 5;
    s[254] = (h[253] + h[254] + h[255]) / 3;
    s[255] = (h[254] + h[255]) / 2;
    return s;
}

using Flags = std::array<bool, 256>;

/// Where the smoothed counts stop rising, moved onto the top beside it.
Flags innerPeaks(const Levels& s) {
    Levels slope{}, bend{};
    for (size_t k = 1; k < 255; ++k) slope[k] = s[k + 1] - s[k - 1];
    for (size_t k = 2; k < 254; ++k) bend[k] = slope[k + 1] - slope[k - 1];
    Flags peak{};
    for (size_t k = 2; k < 254; ++k) {
        // A top bends downwards while its slope is zero or about to change sign. Only signs matter
        // here, so the differences aren't divided by their distance.
        peak[k] = bend[k] < 0 && (slope[k] == 0 || (slope[k] > 0 && (slope[k - 1] < 0 || slope[k + 1] < 0)));
    }
    for (size_t k = 2; k < 254; ++k) {
        if (!peak[k]) continue;
        // A mark moved to k + 1 is looked at again in the next round and can climb on, while one
        // moved to k - 1 stays there. Clearing before setting keeps the mark when k is already the
        // top.
        const size_t top = s[k + 1] > s[k] ? k + 1 : s[k - 1] > s[k] ? k - 1 : k;
        peak[k] = false;
        peak[top] = true;
    }
    return peak;
}

/// Counts that still rise towards an end of the range have their peak there.
void addEndPeaks(const Levels& s, Flags& peak) {
    const auto begin = std::find(peak.begin(), peak.end(), true);
    if (begin == peak.end()) return;
    const auto first = static_cast<size_t>(begin - peak.begin());
    // The search ends because at least one peak is set by now.
    size_t last = 255;
    while (!peak[last]) --last;
    size_t below = first, above = last;
    // The size_t index is tested before it is decremented, so that level 0 is reached without
    // wrapping. If no level beyond the first peak is higher, below stays on it and nothing is
    // added.
    for (size_t k = first; k-- > 0;) {
        if (s[k] > s[below]) below = k;
    }
    for (size_t k = last + 1; k < 256; ++k) {
        if (s[k] > s[above]) above = k;
    }
    peak[below] = peak[above] = true;
}

/// Of peaks close to each other or without a valley between them, the highest stays.
void mergePeaks(const Levels& s, int64_t mean, Flags& peak) {
    constexpr int kApart = 9;
    int kept = -1;
    for (int k = 0; k < 256; ++k) {
        const auto at = static_cast<size_t>(k);
        if (s[at] < mean) peak[at] = false;
        if (!peak[at]) continue;
        if (kept >= 0) {
            // The lowest count from one peak to the other, both included. If even that exceeds the
            // mean, the two stand on one hill.
            const int64_t valley = *std::min_element(s.begin() + kept, s.begin() + k + 1);
            if (k - kept < kApart || valley > mean) {
                // Of peaks at 40 and 46 with counts of 500 and 700, 40 is cleared and 46 becomes
                // the one to compare with. Equal counts favour the later one; if the earlier one
                // wins, kept must not move.
                const bool later = s[at] >= s[static_cast<size_t>(kept)];
                peak[later ? static_cast<size_t>(kept) : at] = false;
                if (!later) continue;
            }
        }
        kept = k;
    }
}

}  // namespace

LightHistogram kdlSampleSceneLuminance(const LightImage& image) {
    LightHistogram h{};
    // A picture of 1920 x 1080 is below the limit and gives 480 x 270 means of 4 pixels; one of
    // 4000 x 3000 takes 8. Columns and rows left over at the end aren't counted.
    const int shift = int64_t{image.width} * image.height < 4194304 ? 2 : 3, samples = image.width >> shift;
    for (int j = 0; j < image.height >> shift; ++j) {
        const int y = j << shift;
        if (image.format == KDL_BGR24) {
            countColours(image.planes[0].row(y), samples, shift, h);
            continue;
        }
        const uint8_t* const row = image.luma.row(y);
        for (int i = 0; i < samples; ++i) {
            int sum = 0;
            for (int x = i << shift; x < (i + 1) << shift; ++x) sum += row[image.luma.offset(x)];
            ++h[static_cast<size_t>(sum >> shift)];
        }
    }
    return h;
}

Status colourHistogram(const LightImage& image, LightHistogram& histogram) {
    // Needs colour: a layout without chroma is refused before the caller's histogram is cleared.
    if (image.format != KDL_BGR24 && !image.u.data) return Status::unsupported;
    constexpr int kMost = 320;
    const int longer = std::max(image.width, image.height);
    const float scale = longer > kMost ? static_cast<float>(kMost) / static_cast<float>(longer) : 1.0f;
    const auto reduced = [=](int size) {
        // Rounds to the nearest size and then up to an even one: 1920 x 1080 becomes 320 x 180,
        // and a small width of 5 becomes 6.
        return (truncSat<int>(scale * static_cast<float>(size) + 0.5f) + 1) & ~1;
    };
    const int width = reduced(image.width), height = reduced(image.height);
    histogram = {};
    for (int j = 0; j < height; ++j) {
        const int y = sourceOf(j, image.height, height);
        for (int k = 0; k < width; ++k) countPixel(image, sourceOf(k, image.width, width), y, histogram);
    }
    return Status::ok;
}

int peakSpread(const LightHistogram& histogram) {
    const Levels s = smoothed(histogram);
    const int64_t mean = std::accumulate(s.begin(), s.end(), int64_t{0}) / 256;
    Flags peak = innerPeaks(s);
    addEndPeaks(s, peak);
    mergePeaks(s, mean, peak);

    int dark = -1, bright = -1;
    int64_t darkCount = 0, brightCount = 0;
    for (int k = 0; k < 256; ++k) {
        const int64_t count = peak[static_cast<size_t>(k)] ? s[static_cast<size_t>(k)] : 0;
        // Levels 112 to 143 count for neither side. On equal counts the darker dark peak and the
        // brighter bright one win, which gives the widest distance.
        if (k < 112 && count > darkCount) dark = k, darkCount = count;
        if (k >= 144 && count > 0 && count >= brightCount) bright = k, brightCount = count;
    }
    const int64_t strong = 5 * mean / 2;
    if (dark < 0 || bright < 0 || darkCount < strong || brightCount < strong) return 100;
    // Peaks at 40 and 220 give 180 / 127.5 = 1.41, so 141. Distances up to 127 end at 100, and the
    // largest, 255, gives 200.
    const float spread = static_cast<float>(bright - dark) / 127.5f;
    return truncSat<int>(std::max(spread, 1.0f) * 100 + 0.5f);
}

int64_t countOf(const LightHistogram& histogram) {
    return std::accumulate(histogram.begin(), histogram.end(), int64_t{0});
}

// With few at 0 this is the first level in use. `none` comes back when the whole histogram holds
// no more than few.
int darkEnd(const LightHistogram& histogram, int64_t few, int none) {
    int64_t below = 0;
    for (int i = 0; i < 256; ++i) {
        if ((below += histogram[static_cast<size_t>(i)]) > few) return i;
    }
    return none;
}

// Mirrors darkEnd: with 3 pixels at 255, 10 at 250 and few at 5, the sum passes 5 at 250.
int brightEnd(const LightHistogram& histogram, int64_t few, int none) {
    int64_t above = 0;
    for (int i = 255; i >= 0; --i) {
        if ((above += histogram[static_cast<size_t>(i)]) > few) return i;
    }
    return none;
}

}  // namespace tov
