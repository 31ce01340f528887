// Area resampling of 8-bit images. Networks were trained on pictures reduced exactly like this, so the
// roundings matter: whole ratios are summed in integers, others in single precision, and enlarging works with
// weights of 11 bits.
#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "base/numeric.h"
#include "base/plane.h"
#include "tovalin/toolkit/segmentation_tools.h"

namespace {

using tov::Buf;
using tov::Plane;

struct Images {
    Plane<const uint8_t> source;  ///< widths count pixels
    Plane<uint8_t> target;
    int channels;
};

uint8_t rounded(float x) { return tov::clampU8(static_cast<int>(std::nearbyint(x))); }

// Sums kx by ky source pixels for each target byte. The sizes must divide exactly, which
// resize_area checks; equal sizes arrive as 1 x 1 blocks and come out unchanged.
int32_t meanOfBlocks(const Images& i, int kx, int ky) {
    const int c = i.channels;
    const float scale = 1.0f / static_cast<float>(kx * ky);
    for (int y = 0; y < i.target.height; ++y) {
        for (int x = 0; x < i.target.width * c; ++x) {
            int sum = 0;
            for (int v = 0; v < ky; ++v) {
                // x counts bytes, so it is split into pixel and channel. With 3 channels and kx =
                // 2, x = 4 is channel 1 of pixel 1: the row starts at byte 1 * 2 * 3 + 1 = 7, and
                // u adds byte 10.
                const uint8_t* const row = i.source.row(y * ky + v) + x / c * kx * c + x % c;
                for (int u = 0; u < kx; ++u) sum += row[u * c];
            }
            // Blocks of 2 x 2 round halves up, the others to even: a sum of 10 gives 3 here, where
            // rounding 2.5 would give 2.
            i.target.row(y)[x] = kx == 2 && ky == 2 ? static_cast<uint8_t>((sum + 2) >> 2)
                                                    : rounded(static_cast<float>(sum) * scale);
        }
    }
    return 0;
}

/// One source sample's part in one target sample.
struct Part {
    int source, target;
    float weight;
};

/// At most two parts for each source sample.
int partsOf(int source, int target, double scale, Part* parts) {
    int count = 0;
    for (int d = 0; d < target; ++d) {
        // From 5 samples to 2, scale is 2.5: target 0 gets samples 0 and 1 at 0.4 and sample 2 at
        // 0.2; target 1 gets sample 2 at 0.2 and samples 3 and 4 at 0.4. `cell` shrinks at the
        // image's end so that the weights still add up to 1.
        const double from = d * scale, to = from + scale, cell = std::min(scale, source - from);
        const int last = std::min(static_cast<int>(std::floor(to)), source - 1);
        const int first = std::min(static_cast<int>(std::ceil(from)), last);
        // An overlap of 1e-3 or less is dropped, so rounding errors in d * scale make no extra
        // part.
        if (first - from > 1e-3) parts[count++] = {first - 1, d, static_cast<float>((first - from) / cell)};
        for (int s = first; s < last; ++s) parts[count++] = {s, d, static_cast<float>(1.0 / cell)};
        if (to - last > 1e-3)
            parts[count++] = {last, d, static_cast<float>(std::min(std::min(to - last, 1.0), cell) / cell)};
    }
    return count;
}

// Reduces each source row to `line`, then adds it to `sum` with the row's weight. A source row on
// the border of two targets has two parts and is reduced twice.
int32_t meanOfParts(const Images& i, double scaleX, double scaleY) {
    const int c = i.channels, width = i.target.width * c;
    const auto columns = Buf<Part>::alloc(int64_t{2} * i.source.width + 2),
               rows = Buf<Part>::alloc(int64_t{2} * i.source.height + 2);
    const auto line = Buf<float>::alloc(width), sum = Buf<float>::zeroed(width);
    if (!columns || !rows || !line || !sum) return 4;
    const int columnParts = partsOf(i.source.width, i.target.width, scaleX, columns.data());
    const int rowParts = partsOf(i.source.height, i.target.height, scaleY, rows.data());
    for (int k = 0; k < rowParts; ++k) {
        const Part& row = rows[k];
        const uint8_t* const from = i.source.row(row.source);
        std::fill(line.begin(), line.end(), 0.0f);
        for (int j = 0; j < columnParts; ++j)
            for (int ch = 0; ch < c; ++ch)
                line[columns[j].target * c + ch] +=
                    static_cast<float>(from[columns[j].source * c + ch]) * columns[j].weight;
        for (int x = 0; x < width; ++x) sum[x] += row.weight * line[x];
        // Parts come sorted by target, so a change of target means `sum` is finished; it must go
        // back to 0 for the next row.
        if (k + 1 < rowParts && rows[k + 1].target == row.target) continue;
        uint8_t* const to = i.target.row(row.target);
        for (int x = 0; x < width; ++x) {
            to[x] = rounded(sum[x]);
            sum[x] = 0;
        }
    }
    return 0;
}

/// Between which two samples a target sample lies, with the second one's weight in 1/2048.
struct Between {
    int first, second;
    int weight;
};

// A target sample that lies within one source sample copies it; one that straddles two blends
// them. From 2 to 3 samples, scale is 2/3: d = 0 copies the first, d = 1 has f = 2 - 1.5 = 0.5 and
// weight 1024, d = 2 copies the last.
Between placeOf(int d, int source, double scale) {
    constexpr float kOne = 2048;
    int s = static_cast<int>(std::floor(d * scale));
    float f = static_cast<float>((d + 1) - (s + 1) / scale);
    f = f <= 0 ? 0 : f - std::floor(f);
    if (s < 0) s = 0, f = 0;
    if (s >= source - 1) s = source - 1, f = 0;
    return {s, std::min(s + 1, source - 1), static_cast<int>(std::nearbyint(f * kOne))};
}

int32_t betweenPixels(const Images& i, double scaleX, double scaleY) {
    const auto columns = Buf<Between>::alloc(i.target.width);
    if (!columns) return 4;
    for (int x = 0; x < i.target.width; ++x) columns[x] = placeOf(x, i.source.width, scaleX);
    for (int y = 0; y < i.target.height; ++y) {
        const Between row = placeOf(y, i.source.height, scaleY);
        const uint8_t *const upper = i.source.row(row.first), *const lower = i.source.row(row.second);
        for (int x = 0; x < i.target.width; ++x) {
            const Between& column = columns[x];
            for (int ch = 0; ch < i.channels; ++ch) {
                const auto along = [&](const uint8_t* line) {
                    return line[column.first * i.channels + ch] * (2048 - column.weight) +
                           line[column.second * i.channels + ch] * column.weight;
                };
                // Two fractional bits survive until the last shift: white gives along = 522240, >>
                // 4 is 32640, times 2048 >> 16 is 1020, and (1020 + 2) >> 2 is 255. Adding before
                // the shifts by 16 would change roundings.
                const int a = ((2048 - row.weight) * (along(upper) >> 4)) >> 16,
                          b = (row.weight * (along(lower) >> 4)) >> 16;
                i.target.row(y)[x * i.channels + ch] = tov::clampU8((a + b + 2) >> 2);
            }
        }
    }
    return 0;
}

}  // namespace

// Returns 0, 2 for bad arguments or 4 without memory. Pitches must cover a row; 0 doesn't stand
// for packed rows here.
int32_t resize_area(const uint8_t* source, int32_t sourcePitch, int32_t sourceWidth, int32_t sourceHeight,
                    uint8_t* destination, int32_t destinationPitch, int32_t width, int32_t height,
                    int32_t channels) {
    if (!source || !destination || sourceWidth < 1 || sourceHeight < 1 || width < 1 || height < 1 ||
        (channels != 1 && channels != 3) || sourcePitch < int64_t{sourceWidth} * channels ||
        destinationPitch < int64_t{width} * channels) {
        return 2;
    }
    const Images images{{source, sourceWidth, sourceHeight, sourcePitch},
                        {destination, width, height, destinationPitch},
                        channels};
    const double scaleX = 1.0 / (static_cast<double>(width) / sourceWidth),
                 scaleY = 1.0 / (static_cast<double>(height) / sourceHeight);
    // Enlarging in one direction sends both to betweenPixels, even if the other shrinks.
    if (scaleX < 1 || scaleY < 1) return betweenPixels(images, scaleX, scaleY);
    if (sourceWidth % width == 0 && sourceHeight % height == 0)
        return meanOfBlocks(images, sourceWidth / width, sourceHeight / height);
    return meanOfParts(images, scaleX, scaleY);
}
