// Medians of square windows, for hosts that clean pictures before they brighten them.
#include <algorithm>
#include <cstring>

#include "base/buf.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/toolkit/light_tools.h"

namespace {

// For 9, 2, 5 this is max(2, min(9, 5)) = 5.
uint8_t medianOf3(uint8_t a, uint8_t b, uint8_t c) {
    return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

/// How often each value occurs in a window, and in groups of 16 values to find the middle quickly.
class Counts {
  public:
    void change(uint8_t value, int by) {
        fine_[value] += by;
        coarse_[value >> 4] += by;
    }
    // Finds the smallest value with more than `half` entries at or below it. The window must hold
    // more than `half` values, or the loops would run off the arrays. With 25 values half is 12:
    // if the first two groups hold 10 and 8, the search skips the first and counts single values
    // from 16 on until it passes 12.
    uint8_t median(int64_t half) const {
        int64_t below = 0;
        int group = 0;
        while (below + coarse_[group] <= half) below += coarse_[group++];
        int value = 16 * group;
        while ((below += fine_[value]) <= half) ++value;
        return static_cast<uint8_t>(value);
    }

  private:
    int64_t fine_[256] = {}, coarse_[16] = {};
};

}  // namespace

namespace KNS_FOR_BOKEH {

// Takes the median down each column, then the median of three neighbouring results, which need not
// be the middle of all nine values. `medians` needs room for `width` bytes. Height comes before
// width here, unlike in MedianBlur_8u. The source must not be the destination, since row y - 1 is
// read again after its result is written.
void LocalRowsMedianBlur_8u(const uint8_t* src, int32_t srcPitch, uint8_t* dst, int32_t dstPitch,
                            int32_t height, int32_t width, uint8_t*, uint8_t* medians, uint8_t*,
                            int32_t first, int32_t end) {
    const auto row = [&](int y) { return src + int64_t{std::clamp(y, 0, height - 1)} * srcPitch; };
    for (int y = first; y < end; ++y) {
        const uint8_t *const above = row(y - 1), *const middle = row(y), *const below = row(y + 1);
        for (int x = 0; x < width; ++x) medians[x] = medianOf3(above[x], middle[x], below[x]);
        uint8_t* const out = dst + int64_t{y} * dstPitch;
        // Repeating the edge column would put the same median in two of three places, so it is the
        // result.
        out[0] = medians[0];
        out[width - 1] = medians[width - 1];
        for (int x = 1; x < width - 1; ++x) out[x] = medianOf3(medians[x - 1], medians[x], medians[x + 1]);
    }
}

int32_t MedianBlur_8u(QcvParallelPool* pool, const uint8_t* src, int32_t srcPitch, uint8_t* dst,
                      int32_t dstPitch, int32_t width, int32_t height, int32_t ksize, int32_t channels) {
    const int r = ksize / 2;
    if (!src || !dst || width < 1 || height < 1 || ksize < 1 || ksize % 2 == 0 || r > height || r > width ||
        (channels != 1 && channels != 3 && channels != 4))
        return TOV_INVALID;
    if (ksize == 1) {
        for (int64_t y = 0; y < height; ++y)
            std::memcpy(dst + y * dstPitch, src + y * srcPitch, static_cast<size_t>(width) * channels);
        return TOV_OK;
    }
    // Each band gets its own row of column medians.
    if (ksize == 3 && channels == 1) {
        constexpr int kBands = 32;
        const auto medians = tov::Buf<uint8_t>::alloc(int64_t{kBands} * width);
        if (!medians) return TOV_NO_MEMORY;
        tov::forBands(pool, height, tov::evenBands(kBands, kBands), [&](int first, int end, int band) {
            LocalRowsMedianBlur_8u(src, srcPitch, dst, dstPitch, height, width, nullptr,
                                   medians.data() + int64_t{band} * width, nullptr, first, end);
        });
        return TOV_OK;
    }
    const int64_t half = int64_t{ksize} * ksize / 2;
    // The window slides down one column of one channel at a time, so a step costs 2 * ksize
    // changes instead of ksize * ksize. This path runs on the calling thread.
    for (int x = 0; x < width; ++x) {
        for (int c = 0; c < channels; ++c) {
            Counts counts;
            const auto change = [&](int y, int by) {
                const uint8_t* const row = src + int64_t{std::clamp(y, 0, height - 1)} * srcPitch + c;
                for (int i = x - r; i <= x + r; ++i)
                    counts.change(row[int64_t{std::clamp(i, 0, width - 1)} * channels], by);
            };
            // Loads all rows of the first window but its lowest, which the loop adds. Rows above
            // the picture repeat row 0.
            for (int y = -r; y < r; ++y) change(y, 1);
            for (int y = 0; y < height; ++y) {
                change(y + r, 1);
                dst[int64_t{y} * dstPitch + int64_t{x} * channels + c] = counts.median(half);
                // The row leaves under the same clamping it came in with, so the counts balance as
                // long as the source doesn't change meanwhile.
                change(y - r, -1);
            }
        }
    }
    return TOV_OK;
}

}  // namespace KNS_FOR_BOKEH
