// What a mask shows decides which colours belong to it.
#include "skin/toolkit/colours.h"
#include "tovalin/toolkit/skin_math.h"
#include "tovalin/toolkit/skin_regions.h"
#include "tovalin/toolkit/skin_statistics.h"

namespace {

using namespace tov::skin;
using tov::truncSat;

/// Calls judge(mask pixel, x, share of the pixel's colour) everywhere.
template <class Judge>
int32_t byShare(PlatMemHandle memory, const MskdMyImg* image, const MskdMyImg* mask, Judge judge) {
    // One histogram is taken before any pixel is judged, so what judge changes in the mask doesn't
    // shift the shares of later pixels. Judge gets the mask pixel by reference and may overwrite
    // it.
    if (!image || !mask) return MSKD_NULL;
    MskdRegionHist h{32, 0, nullptr};
    MSKD_TRY(kfvideomskd_Region_Histgram(memory, image, mask, 255, &h));
    const auto colours = coloursOf(*image);
    const auto pixels = bytesOf(*mask);
    forPlacesOf(pixels, [&](int x, int y) {
        const tov::Bgr p = colours.at(x, y);
        // Each channel falls into 32 bins of 8 values, blue varying fastest: B 100, G 150, R 200
        // gives 12 + 32 * 18 + 1024 * 25 = 26188. This has to match the order in which the
        // histogram was filled.
        const int64_t n = h.counts[p.b / 8 + 32 * (p.g / 8) + 1024 * (p.r / 8)];
        // An empty histogram yields a share of 0 instead of a division by zero.
        judge(pixels.at(x, y), x, h.count ? static_cast<double>(n) / static_cast<double>(h.count) : 0.0);
    });
    PlatMemFree(memory, h.counts);
    return 0;
}

// Any other level gives 0, and since no share is below 0, nothing is removed then.
double chosen(int32_t level, double first, double second, double third) {
    return level == 0 ? first : level == 1 ? second : level == 2 ? third : 0;
}

/// Clears mask pixels for whose squared differences from the mean colour drop(d) holds.
template <class Drop>
int32_t dropColours(const MskdMyImg& image, const MskdMyImg& mask, const int64_t* model, Drop drop) {
    const auto colours = coloursOf(image);
    const auto pixels = bytesOf(mask);
    forPlacesOf(pixels, [&](int x, int y) {
        const tov::Bgr p = colours.at(x, y);
        // Blue, green, red, in the order of the means in model[0] to model[2].
        const int64_t d[] = {squared(p.b - model[0]), squared(p.g - model[1]), squared(p.r - model[2])};
        if (pixels.at(x, y) != 0 && drop(d)) pixels.at(x, y) = 0;
    });
    return 0;
}

// Drops a pixel as soon as one component's squared difference reaches its factor times the
// variance. With factor 3 and variance 50 the limit is 150: a difference of 12 (144) stays, one of
// 13 (169) goes.
int32_t dropBeyond(const MskdMyImg* image, const MskdMyImg* mask, int64_t first, int64_t others) {
    if (!image || !mask) return MSKD_NULL;
    int64_t model[6];
    MSKD_TRY(kfvideomskd_Region_Gaussian_BGR(image, mask, 255, model));
    // With a variance of 0 the limit would be 0 as well, and even pixels of exactly the mean
    // colour would be dropped.
    allowSmoothness(model);
    return dropColours(*image, *mask, model, [&](const int64_t* d) {
        return d[0] >= first * model[3] || d[1] >= others * model[4] || d[2] >= others * model[5];
    });
}

}  // namespace

int32_t kfvideomskd_RemoveRegion_ByHistgram(PlatMemHandle memory, const MskdMyImg* image,
                                            const MskdMyImg* mask, int32_t level) {
    // Rare colours go: with 10000 pixels counted, level 0 clears those whose bin holds fewer than
    // 40.
    const double least = chosen(level, 0.004, 0.006, 0.008);
    return byShare(memory, image, mask, [=](uint8_t& m, int, double share) {
        if (m == 255 && share < least) m = 0;
    });
}
int32_t kfvideomskd_RemoveLocalRegion_ByHistgram(PlatMemHandle memory, const MskdMyImg* image,
                                                 const MskdMyImg* mask, int32_t bandLeft, int32_t bandRight,
                                                 int32_t level) {
    // The limits are higher than for the whole region, but only pixels beside the band are judged.
    // The columns bandLeft and bandRight themselves count as beside it.
    const double least = chosen(level, 0.008, 0.012, 0.02);
    return byShare(memory, image, mask, [=](uint8_t& m, int x, double share) {
        if (m == 255 && (x <= bandLeft || x >= bandRight) && share < least) m = 0;
    });
}
int32_t kfvideomskd_ExtendRegion_ByHistgram(PlatMemHandle memory, const MskdMyImg* image,
                                            const MskdMyImg* mask) {
    return byShare(memory, image, mask, [](uint8_t& m, int, double share) {
        // As a float 0.01 is slightly smaller than as a double, so a share of exactly 1 in 100
        // still passes. Position plays no part: any unset pixel of a frequent colour joins, and
        // mask values other than 0 stay.
        if (m == 0 && share > double{0.01f}) m = 255;
    });
}

int32_t kfvideomskd_RemoveRegion_ByGauss(const MskdMyImg* image, const MskdMyImg* mask, int32_t level) {
    if (!image || !mask) return MSKD_NULL;
    int64_t model[6];
    MSKD_TRY(kfvideomskd_Region_Gaussian_BGR(image, mask, 255, model));
    constexpr float kLeast[] = {0, 0.008f, 0.015f, 0.05f, 0.1f};
    // Outside 1 to 4 the limit is 0, which an exponential doesn't fall below, so the mask stays as
    // it is.
    const float least = level >= 1 && level <= 4 ? kLeast[level] : 0;
    // Weights are whole numbers in 1/100000. The + 1 keeps the divisor above 0 for a variance of
    // 0, so allowSmoothness isn't needed here. Variance 50 gives 20000 / 101 = 198 for blue and
    // 1980 for green and red, which makes blue count a tenth as much.
    int64_t weight[3];
    for (int i = 0; i < 3; ++i)
        weight[i] =
            truncSat<int64_t>(100000 * (i == 0 ? 0.2f : 2.0f) / static_cast<float>(2 * model[3 + i] + 1));
    return dropColours(*image, *mask, model, [&](const int64_t* d) {
        const int64_t e = d[0] * weight[0] + d[1] * weight[1] + d[2] * weight[2];
        // The factor 0.00001 undoes the scale of the weights. With variances of 50, green off by
        // 15 alone gives 225 * 1980 = 445500, so exp(-4.455), about 0.012: kept at level 1,
        // dropped from level 2 on.
        return FEXP(static_cast<float>(static_cast<double>(-e) * 0.00001)) < least;
    });
}

int32_t kfvideomskd_RemoveReg_byGauss_YUV(const MskdMyImg* image, const MskdMyImg* mask, int32_t level) {
    // Factors for the first component and for the other two; higher levels tolerate less.
    constexpr int64_t kReach[][2] = {{8, 4}, {6, 3}, {6, 2}, {4, 2}};
    const bool known = level >= 0 && level <= 3;
    return dropBeyond(image, mask, known ? kReach[level][0] : 0, known ? kReach[level][1] : 0);
}
int32_t kfvideomskd_RemoveReg_byGauss_BGR(const MskdMyImg* image, const MskdMyImg* mask) {
    return dropBeyond(image, mask, 3, 3);
}

int32_t kfvideomskd_ExtendRegionLocal_ByGauss(const MskdMyImg* image, const MskdMyImg* mask, int32_t spread,
                                              const __tag_rect* face) {
    if (!image || !mask || !face) return MSKD_NULL;
    int64_t model[6];
    // Without a model there is nothing to compare with, so the mask stays unchanged and the call
    // still succeeds.
    if (kfvideomskd_Region_Gaussian_BGR(image, mask, 255, model) != 0) return 0;
    const int width = face->right - face->left, height = face->bottom - face->top;
    // The middle half of the face's width, from its lower edge down by two thirds of its height. A
    // face from (100, 60) to (180, 150) gives columns 120 to 160 and rows 150 to 210, before the
    // image's bounds cut it.
    const __tag_rect below =
        clipped({face->left + width / 4, face->bottom, face->right - width / 4,
                 std::min(face->bottom + 2 * height / 3, static_cast<int>(image->height) - 1)},
                image->width, image->height);
    const auto colours = coloursOf(*image);
    const auto pixels = bytesOf(*mask);
    forPlaces(below, [&](int x, int y) {
        const tov::Bgr p = colours.at(x, y);
        const auto term = [&](int c, int64_t d) {
            // A larger spread accepts colours further from the mean; the + 1 keeps the divisor
            // above 0 when the variance is 0.
            return static_cast<float>(d * d) / static_cast<float>(spread * model[3 + c] + 1);
        };
        const float away = term(0, p.b - model[0]) + term(1, p.g - model[1]) + term(2, p.r - model[2]);
        // Passes while the sum stays below about 4.2. With spread 2 and variance 50, one component
        // off by 20 gives 400 / 101 = 3.96 and is taken; off by 21 gives 4.37 and isn't.
        if (FEXP(-away) > 0.015f) pixels.at(x, y) = 255;
    });
    return 0;
}
