// Means and variances of colours, and how colours change around a pixel.
#include <cstdlib>

#include "skin/toolkit/colours.h"
#include "tovalin/toolkit/skin_statistics.h"

namespace {

using namespace tov::skin;

int64_t exactly(int64_t sum, int64_t count) { return sum / count; }
/// As thresholds were tuned: with a reciprocal, as long as its rounding does little.
int64_t nearly(int64_t sum, int64_t count) {
    // The reciprocal is cut to a whole number, so results can fall short: 300 / 3 becomes 300 *
    // 21845 >> 16, which is 99. `count` must not be 0 in either function.
    return count < 4096 ? (sum * (65536 / count)) >> 16 : exactly(sum, count);
}

Colour colourOf(tov::Bgr p) { return {p.b, p.g, p.r}; }

// Hands fitModel the walk over the selected pixels as a function, so the fit itself needn't know
// the image format or the mask. The result is what fitModel returns, which callers here read as
// the number of pixels taken.
int64_t fitWhere255(const MskdImg& image, const MskdMyImg& mask, int64_t* model) {
    const auto selected = bytesOf(mask);
    return fitModel(
        model,
        [&](auto take) {
            forColours(image, [&](int x, int y, Colour p) {
                if (selected.at(x, y) == 255) take(p);
            });
        },
        exactly);
}

/// Sums of differences in the window around each pixel that has a whole one, times `factor` / 65536.
int32_t spreadOf(const MskdMyImg& image, const MskdMyImg* centres, const MskdMyImg* mask,
                 const MskdMyImg& destination, int32_t radius, uint32_t factor) {
    // `centres` is checked here because the two public callers pass it on unchecked.
    if (radius < 0 || !centres || image.channels != 3) return MSKD_INVALID;
    const auto pixels = coloursOf(image), middle = coloursOf(*centres);
    // 64 bits keep height - r and y + r exact for large radii. If the image is smaller than a
    // window, the loops don't run and 0 is returned.
    const int64_t r = radius, width = image.width, height = image.height;
    for (int64_t y = r; y < height - r; ++y) {
        // The pitch counts bytes while the results are 32-bit elements, so the row is located in
        // bytes before the cast.
        auto* const row = reinterpret_cast<uint32_t*>(destination.data + y * destination.pitch);
        for (int64_t x = r; x < width - r; ++x) {
            const int px = static_cast<int>(x), py = static_cast<int>(y);
            // Skipped pixels, like the margin of `radius` pixels, keep what the destination held
            // before.
            if (mask && bytesOf(*mask).at(px, py) != 255) continue;
            const tov::Bgr centre = middle.at(px, py);
            uint32_t sum[3] = {};
            forPlaces({px - radius, py - radius, px + radius + 1, py + radius + 1}, [&](int i, int j) {
                const tov::Bgr p = pixels.at(i, j);
                sum[0] += static_cast<uint32_t>(std::abs(p.b - centre.b));
                sum[1] += static_cast<uint32_t>(std::abs(p.g - centre.g));
                sum[2] += static_cast<uint32_t>(std::abs(p.r - centre.r));
            });
            // The product is made in 64 bits, since a sum times 65536 would not fit 32. With
            // radius 1 the factor is 7281, so a sum of 90 gives 9 and not 10.
            for (int c = 0; c < 3; ++c)
                row[x * destination.channels + c] = static_cast<uint32_t>(uint64_t{sum[c]} * factor >> 16);
        }
    }
    return 0;
}

}  // namespace

int32_t kfvideomskd_Region_Gaussian_BGR(const MskdMyImg* image, const MskdMyImg* mask, uint8_t value,
                                        int64_t* model) {
    if (!image || !mask || !model) return MSKD_NULL;
    const auto colours = coloursOf(*image);
    const auto selected = bytesOf(*mask);
    const int64_t count = fitModel(
        model,
        [&](auto take) {
            // Leaves out the outermost pixel on each side, even where the mask selects it.
            forPlaces({1, 1, colours.width - 1, colours.height - 1}, [&](int x, int y) {
                if (selected.at(x, y) == value) take(colourOf(colours.at(x, y)));
            });
        },
        nearly);
    // An empty selection is an error here, while the kfvideomskd_Regn_Gauss functions return 0 for
    // it.
    return count > 0 ? 0 : MSKD_BAD_BLOCK;
}

int32_t kfvideomskd_Regn_Gauss(const MskdImg* image, const MskdMyImg* mask, int64_t* model) {
    if (!image || !mask || !model) return MSKD_NULL;
    if (image->format == MSKD_YUYV) return kfvideomskd_Regn_Gauss_YUYV(image, mask, model);
    // Other formats count as success and leave the model untouched; the function for three
    // channels called directly rejects them with MSKD_INVALID.
    if (image->format != MSKD_BGR && image->format != MSKD_YUV444) return 0;
    return kfvideomskd_Regn_Gauss_3Chnls(image, mask, model);
}
int32_t kfvideomskd_Regn_Gauss_3Chnls(const MskdImg* image, const MskdMyImg* mask, int64_t* model) {
    if (!image || !mask || !model) return MSKD_NULL;
    if (image->format != MSKD_BGR && image->format != MSKD_YUV444) return MSKD_INVALID;
    fitWhere255(*image, *mask, model);
    return 0;
}
int32_t kfvideomskd_Regn_Gauss_YUYV(const MskdImg* image, const MskdMyImg* mask, int64_t* model) {
    if (!image || !mask || !model) return MSKD_NULL;
    if (image->format != MSKD_YUYV) return MSKD_INVALID;
    // Without selected pixels the six numbers are set to zero, so the caller doesn't see an old
    // model.
    if (fitWhere255(*image, *mask, model) == 0) std::fill_n(model, 6, 0);
    return 0;
}

int32_t kfvideomskd_ColorGauss(const MskdMyImg* image, int64_t* model) {
    if (!image || !model) return MSKD_NULL;
    const auto colours = coloursOf(*image);
    const int64_t count = fitModel(
        model,
        [&](auto take) { forPlacesOf(colours, [&](int x, int y) { take(colourOf(colours.at(x, y))); }); },
        exactly);
    return count > 0 ? 0 : MSKD_INVALID;
}

// Adds the model of one rectangle to what `model` already holds, so the caller has to set its six
// numbers before the first call. The mask belongs to the rectangle, not to the image.
int32_t kfvideomskd_Region_Colorgaussian_Local(const MskdMyImg* image, const MskdMyImg* mask, uint8_t value,
                                               int64_t* model, const __tag_rect* rect) {
    if (!image || !mask || !model || !rect) return MSKD_NULL;
    const auto selected = bytesOf(*mask);
    const __tag_rect inside = clipped(*rect, image->width, image->height);
    int64_t added[6] = {};
    fitModel(
        added,
        [&](auto take) {
            forPlaces(inside, [&](int x, int y) {
                // Measured from the corner before clipping. If rect->left is -5, image column 0 is
                // mask column 5, so a rectangle that sticks out of the image still meets the right
                // part of its mask.
                const int64_t mx = int64_t{x} - rect->left, my = int64_t{y} - rect->top;
                // The mask may be smaller than the rectangle; places beyond it count as not
                // selected.
                if (mx >= mask->width || my >= mask->height ||
                    selected.at(static_cast<int>(mx), static_cast<int>(my)) != value) {
                    return;
                }
                // Steps by the image's own channel count and takes the first three bytes of each
                // pixel.
                const uint8_t* const p = image->data + y * image->pitch + x * image->channels;
                take(Colour{p[0], p[1], p[2]});
            });
        },
        exactly);
    for (int i = 0; i < 6; ++i) model[i] += added[i];
    return 0;
}

// Writes four 32-bit numbers per pixel, telling how alike it is to its neighbours above left,
// above, above right and to the right. The other four directions are stored with the neighbours on
// those sides, so each pair is compared once. Row 0 and the first and last columns are not
// written.
int32_t kfvideomskd_Get_Gradient(const MskdMyImg* image, const MskdMyImg* destination) {
    if (!image || !destination) return MSKD_INVALID;
    const auto colours = coloursOf(*image);
    // The last row is included, as no neighbour below is read.
    for (int y = 1; y < colours.height; ++y) {
        auto* const row = reinterpret_cast<uint32_t*>(destination->data + y * destination->pitch);
        for (int x = 1; x < colours.width - 1; ++x) {
            const tov::Bgr p = colours.at(x, y);
            // Equal colours give 2040, a difference of 1 in one channel gives 1020, and one of 46
            // already gives 0. The 1 in the divisor prevents a division by zero.
            const auto likeness = [&](int dx, int dy) {
                const tov::Bgr q = colours.at(x + dx, y + dy);
                return static_cast<uint32_t>(
                    2040 / (1 + squared(p.b - q.b) + squared(p.g - q.g) + squared(p.r - q.r)));
            };
            uint32_t* const out = row + 4 * x;
            out[0] = likeness(-1, -1);
            out[1] = likeness(0, -1);
            out[2] = likeness(1, -1);
            out[3] = likeness(1, 0);
        }
    }
    return 0;
}

int32_t kfvideomskd_Get_variance(const MskdMyImg* image, const MskdMyImg* centres,
                                 const MskdMyImg* destination, int32_t radius) {
    if (!image || !destination || radius < 0) return MSKD_INVALID;
    // Widened before doubling, so the side and its square don't overflow for a large radius.
    const int64_t side = 2 * int64_t{radius} + 1;
    return spreadOf(*image, centres, nullptr, *destination, radius,
                    static_cast<uint32_t>(65536 / (side * side)));
}
int32_t kfvideomskd_Get_local_variance(const MskdMyImg* image, const MskdMyImg* centres,
                                       const MskdMyImg* mask, const MskdMyImg* destination, int32_t radius) {
    if (!image || !mask || !destination) return MSKD_INVALID;
    // A factor of 65536 cancels the shift, so these are plain sums and not means as in
    // kfvideomskd_Get_variance.
    return spreadOf(*image, centres, mask, *destination, radius, 65536);
}
