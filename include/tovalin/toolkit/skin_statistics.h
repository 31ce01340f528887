/*
 * Colour histograms, means and clusters of images and of what a mask shows of them; part of the skin toolkit.
 *
 * Masks have the size of their image. Colours are counted by their three bytes: B, G, R or Y, U, V; in YUYV
 * images two pixels share U and V, and an odd last column isn't counted.
 */
#ifndef TOVALIN_SKIN_STATISTICS_H
#define TOVALIN_SKIN_STATISTICS_H

#include "tovalin/toolkit/skin_objects.h"

TOV_C_BEGIN

/* Two histograms of `bins` counters a colour component. The caller frees `fg` and `bg` with PlatMemFree. */
typedef struct MskdHistPair {
    int64_t bins;
    int64_t fgCount; /* pixels counted */
    int64_t bgCount;
    int64_t* fg;
    int64_t* bg;
} MskdHistPair;

typedef struct MskdRegionHist {
    int64_t bins; /* for each channel; set by the caller */
    int64_t count;
    int64_t* counts; /* first channel + bins second + bins^2 third; freed by the caller with PlatMemFree */
} MskdRegionHist;

/* ---- histograms of colours ---- */

/*
 * Shares `weight` among the up to eight counters whose colours lie around this one, 0xAABBCC; what would go
 * beyond the first or last counter is lost. Returns the largest counter it changed. The three numbers of bins
 * have to divide 256, else nothing is added.
 */
TOV_API int64_t kfvideomskd_Hist_AddTriLinear(uint32_t colour, int64_t* counters, int64_t weight,
                                              const int64_t* bins);

/* Of pixels where the map has fgValue and bgValue; shared among counters, or in one each. The peak is the
 * largest counter, or the number of pixels. */
#define MSKD_HISTOGRAMS(name)                                                                          \
    TOV_API int32_t name(const MskdImg* image, const MskdMyImg* map, uint8_t fgValue, uint8_t bgValue, \
                         MskdHist* fg, MskdHist* bg)
MSKD_HISTOGRAMS(kfvideomskd_Hist_YUYV_TriLinear);
MSKD_HISTOGRAMS(kfvideomskd_Histo_BGR_TriLinear);
MSKD_HISTOGRAMS(kfvideomskd_Hist_YUYV);
MSKD_HISTOGRAMS(kfvideomskd_Histo_BGR);
/* One each, for either format; others leave both as they are. */
MSKD_HISTOGRAMS(kfvideomskd_CalcHistogram);
/* Of all pixels, by `alpha` in the first and by 255 - alpha in the second. */
TOV_API int32_t kfvideomskd_Hist_TriLinear_YUYV(const MskdImg* image, const MskdMyImg* alpha, MskdHist* fg,
                                                MskdHist* bg);
TOV_API int32_t kfvideomskd_Histo_TriLinear_BGR(const MskdImg* image, const MskdMyImg* alpha, MskdHist* fg,
                                                MskdHist* bg);

/* Makes the counters of a pair: for any format, and for those with three bytes a pixel and YUYV. */
#define MSKD_PAIR(name)                                                                                     \
    TOV_API int32_t name(PlatMemHandle memory, const MskdImg* image, const MskdMyImg* map, uint8_t fgValue, \
                         uint8_t bgValue, MskdHistPair* pair)
MSKD_PAIR(kfvideomskd_GetHistgram);
MSKD_PAIR(kfvideomskd_Histgram_3Chnls);
MSKD_PAIR(kfvideomskd_Histo_YUYV);

/* 256 counters of luma, of images with one or three channels; all pixels, or those where the mask is 255. */
TOV_API int32_t kfvideomskd_Histgram_Grey(PlatMemHandle memory, const MskdMyImg* image, uint32_t* counters);
TOV_API int32_t kfvideomskd_Histgram_Grey_Local(PlatMemHandle memory, const MskdMyImg* image,
                                                const MskdMyImg* mask, uint32_t* counters);
/* (256 / binWidth)^3 counters; the third byte of a pixel chooses among the largest groups. */
TOV_API int32_t kfvideomskd_Histgram_RBG(const MskdMyImg* image, int32_t binWidth, int64_t* counters);
TOV_API int32_t kfvideomskd_Region_Histgram(PlatMemHandle memory, const MskdMyImg* image,
                                            const MskdMyImg* mask, uint8_t value, MskdRegionHist* histogram);

/* ---- means and variances: six numbers, three of each ---- */

/* Where the mask has `value`, without the outermost rows and columns. Fewer than 4096 pixels are divided by a
 * reciprocal in 1/65536, and come out up to 6 % low. MSKD_BAD_BLOCK when nothing is selected. */
TOV_API int32_t kfvideomskd_Region_Gaussian_BGR(const MskdMyImg* image, const MskdMyImg* mask, uint8_t value,
                                                int64_t* model);
/* Where the mask is 255. A mask without any leaves the model as it is, and sets it to 0 for YUYV. */
TOV_API int32_t kfvideomskd_Regn_Gauss(const MskdImg* image, const MskdMyImg* mask, int64_t* model);
TOV_API int32_t kfvideomskd_Regn_Gauss_3Chnls(const MskdImg* image, const MskdMyImg* mask, int64_t* model);
TOV_API int32_t kfvideomskd_Regn_Gauss_YUYV(const MskdImg* image, const MskdMyImg* mask, int64_t* model);
TOV_API int32_t kfvideomskd_ColorGauss(const MskdMyImg* image, int64_t* model);
/* Inside a rectangle, which is all that the mask covers. Adds to the model, so clear it before. */
TOV_API int32_t kfvideomskd_Region_Colorgaussian_Local(const MskdMyImg* image, const MskdMyImg* mask,
                                                       uint8_t value, int64_t* model, const __tag_rect* rect);

/* ---- around each pixel, into 32-bit images ---- */

/* Likeness to the neighbours above left, above, above right and right, up to 2040, in four channels. */
TOV_API int32_t kfvideomskd_Get_Gradient(const MskdMyImg* image, const MskdMyImg* destination);
/* Mean difference from `centres` in a window, for each of three channels; */
TOV_API int32_t kfvideomskd_Get_variance(const MskdMyImg* image, const MskdMyImg* centres,
                                         const MskdMyImg* destination, int32_t radius);
/* its sum, where the mask is 255. */
TOV_API int32_t kfvideomskd_Get_local_variance(const MskdMyImg* image, const MskdMyImg* centres,
                                               const MskdMyImg* mask, const MskdMyImg* destination,
                                               int32_t radius);

/* ---- clusters of colours ---- */

/* Two: what resembles the middle ninth of the image becomes 255, the rest 0. */
TOV_API void kfvideomskd_Kmeans(const MskdMyImg* image, const MskdMyImg* mask);
/* Only where `region` is 255. -2 when that lies all inside or all outside of the middle. */
TOV_API int32_t kfvideomskd_Kmeans_local(const MskdMyImg* image, const MskdMyImg* region,
                                         const MskdMyImg* mask);
/* Three: the upper third begins as 128. */
TOV_API int32_t kfvideomskd_Kmeans3(const MskdMyImg* image, const MskdMyImg* labels);
/* Any number, from 2 on, labelled from 0 on. They begin at k equal shares of the luma, which the functions
 * KmeansInitial give as 3 k numbers. */
TOV_API int32_t kfvideomskd_KmeansNew(PlatMemHandle memory, const MskdMyImg* image, int32_t k,
                                      const MskdMyImg* labels);
TOV_API int32_t kfvideomskd_kmeansNew_local(PlatMemHandle memory, const MskdMyImg* image,
                                            const MskdMyImg* mask, int32_t k, const MskdMyImg* labels);
TOV_API int32_t kfvideomskd_KmeansInitial(PlatMemHandle memory, const MskdMyImg* image, int32_t k,
                                          uint32_t* centres);
TOV_API int32_t kfvideomskd_KmeansInitial_local(PlatMemHandle memory, const MskdMyImg* image,
                                                const MskdMyImg* mask, int32_t k, uint32_t* centres);

/* ---- two kinds of luma ---- */

/*
 * Finds the threshold that parts the luma under a mask best and returns it, or -1 when none does, or another
 * negative number after a failure. `out` becomes 255 above it. `score` tells how far apart both parts are.
 */
TOV_API int32_t kfvideomskd_Otsu_Local(PlatMemHandle memory, const MskdMyImg* grey, const MskdMyImg* mask,
                                       const MskdMyImg* out, int64_t* score);
/* Inside a rectangle with inclusive bounds; writes only where both parts are far apart, and beside each other
 * unless `geometryFree`. */
TOV_API int32_t kfvideomskd_Otsu_Local_Rect(PlatMemHandle memory, const MskdMyImg* grey,
                                            const MskdMyImg* mask, const __tag_rect* rect,
                                            int32_t geometryFree, const MskdMyImg* out, int64_t* score);

TOV_C_END

#endif
