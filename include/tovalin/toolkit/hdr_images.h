/*
 * Frames made smaller and larger, as the HDR engine does it for itself. Hosts need none of it for a run.
 *
 * Rectangles are in pixels. Images are described as in types.h. Functions return TOV_OK, or one of the codes
 * there, and write nothing when they refuse.
 */
#ifndef TOVALIN_HDR_IMAGES_H
#define TOVALIN_HDR_IMAGES_H

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* ---- smaller by whole factors ----
 * From a part of a frame to three planes of Y, U and V, `factor` times smaller in each direction. `part`
 * contains its column `right` and its row `bottom`; null is the whole frame. It is cut on the right and at
 * the bottom to multiples of 2 * factor. The planes have room for what is left; their format isn't looked at.
 */

/* What a mosaic's reduction by 8 needs and finds: the value of black, and by how much red and blue have to
 * grow for the picture to be grey on average, in 1/1024. */
typedef struct BayerBlockStats {
    int32_t blackLevel;
    int32_t gainR, gainB;
} BayerBlockStats;

/* Factors 1 to 8 of TOV_NV12, TOV_NV21, TOV_LPI422H, TOV_I420, TOV_YV12, TOV_I422H, TOV_YUYV and Bayer
 * mosaics. Anything larger and any other format is accepted and writes nothing. `stats` is used for mosaics
 * with factor 8 only, which then give their 12-bit brightness in place of U (high byte) and V (low byte). */
TOV_API int32_t KME_ScaleCropImage(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* planes,
                                   const __tag_rect* part, int32_t factor, BayerBlockStats* stats);

/* The same for one layout and the factor in the name; they say nothing when they refuse. Mosaics below and
 * above factor 8 are read as if their bytes were TOV_YUYV. */
#define TOV_SCALE(name)                                                                       \
    TOV_API void name(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* planes, \
                      const __tag_rect* part);
#define TOV_SCALE_1_TO_7(prefix, layout) \
    TOV_SCALE(prefix##1_##layout)        \
    TOV_SCALE(prefix##2_##layout)        \
    TOV_SCALE(prefix##3_##layout)        \
    TOV_SCALE(prefix##4_##layout)        \
    TOV_SCALE(prefix##5_##layout) TOV_SCALE(prefix##6_##layout) TOV_SCALE(prefix##7_##layout)
#define TOV_SCALE_9_TO_14(layout)       \
    TOV_SCALE(ResampleImage9_##layout)  \
    TOV_SCALE(ResampleImage10_##layout) \
    TOV_SCALE(ResampleImage11_##layout) \
    TOV_SCALE(ResampleImage12_##layout) \
    TOV_SCALE(ResampleImage13_##layout) TOV_SCALE(ResampleImage14_##layout)

TOV_SCALE_1_TO_7(KME_ResampleImage, YCBCR420_YPUV) /* TOV_NV12 */
TOV_SCALE(KME_ResampleImage8_YCBCR420_YPUV)
TOV_SCALE_1_TO_7(KME_ResampleImage, YCBCR420_YPVU) /* TOV_NV21 */
TOV_SCALE(KME_ResampleImage8_YCBCR420_YPVU)
TOV_SCALE(ResampleImage9_YCBCR420_YPVU)
TOV_SCALE(ResampleImage10_YCBCR420_YPVU)
TOV_SCALE_1_TO_7(ResampleImage, YCBCR422_YPUV) /* TOV_LPI422H */
TOV_SCALE(ResampleImage8_YCBCR422_YPUV)
TOV_SCALE_1_TO_7(KME_ResampleImage, YCBCR420_P) /* TOV_I420 */
TOV_SCALE(KME_ResampleImage8_YCBCR420_P)
TOV_SCALE_9_TO_14(YCBCR420_P)
TOV_SCALE_1_TO_7(KME_ResampleImage, YCBCR422_P) /* TOV_I422H */
TOV_SCALE(KME_ResampleImage8_YCBCR422_P)
TOV_SCALE_1_TO_7(KME_ResampleImage, YCBYCR) /* TOV_YUYV */
TOV_SCALE(KME_ResampleImage8_YCBYCR)
TOV_SCALE_9_TO_14(YCBYCR)
TOV_SCALE_1_TO_7(KME_ResampleImage, BAYER)
TOV_SCALE_9_TO_14(BAYER)

/* From 4 to 3 pixels in each direction: the second of four is left out. TOV_I420, sides a multiple of 4. */
TOV_SCALE(ResampleImage_4_3_YCBCR420_P)

#undef TOV_SCALE
#undef TOV_SCALE_1_TO_7
#undef TOV_SCALE_9_TO_14

/* Mosaics by 8, without the check for memory that KME_ScaleCropImage reports. The second gives U and V. */
TOV_API void KME_ResampleImage8_BAYER(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* planes,
                                      const __tag_rect* part, BayerBlockStats* stats);
TOV_API void ResampleImage8_BAYER2(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* planes,
                                   const __tag_rect* part, BayerBlockStats* stats);

/* ---- larger by 2^shift, up to 2^15 ----
 * Planes of maps that were made at a fraction of a frame's size. An output pixel stands between the sample at
 * (x >> shift, y >> shift), the next one in its row, and the two above them; the last columns repeat the last
 * one that lies between two samples. Pitches of 16 and 32-bit planes are in samples. */

/* One row, columns x0 to x1 - 1: `fy` / 2^shift of the way from the row above `sy` to row `sy` itself. */
TOV_API void UpscaleCalLine8(uint8_t* row, int32_t x0, int32_t x1, int32_t sy, int32_t fy,
                             const uint8_t* source, int32_t width, int32_t height, int32_t pitch,
                             uint32_t shift);
TOV_API void UpscaleCalLine16s(int16_t* row, int32_t x0, int32_t x1, int32_t sy, int32_t fy,
                               const int16_t* source, int32_t width, int32_t height, int32_t pitch,
                               uint32_t shift);
TOV_API void UpscaleCalLine32(int32_t* row, int32_t x0, int32_t x1, int32_t sy, int32_t fy,
                              const int32_t* source, int32_t width, int32_t height, int32_t pitch,
                              uint32_t shift);

/* Whole planes, or the part of the destination inside `part`. */
TOV_API int32_t KME_UpSampleImage4_MByte(uint8_t* destination, int32_t width, int32_t height, int32_t pitch,
                                         const uint8_t* source, int32_t srcWidth, int32_t srcHeight,
                                         int32_t srcPitch, const __tag_rect* part, uint32_t shift);
TOV_API int32_t UpSampleImage4_16s(int16_t* destination, int32_t width, int32_t height, int32_t pitch,
                                   const int16_t* source, int32_t srcWidth, int32_t srcHeight,
                                   int32_t srcPitch, const __tag_rect* part, uint32_t shift);
/* The nearest sample, up to column `maxX` and row `maxY`. `shift` is at least 1. */
TOV_API int32_t UpSampleImageNearest(uint16_t* destination, int32_t width, int32_t height, int32_t pitch,
                                     const uint16_t* source, int32_t maxX, int32_t maxY, int32_t srcPitch,
                                     const __tag_rect* part, uint32_t shift);
/* TOV_GRAY8 images; the first accepts others and does nothing. */
TOV_API int32_t UpcaleCropImage(PlatMemHandle, const __tag_PXFR_OFFSCREEN* source,
                                const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* part,
                                uint32_t shift);
TOV_API int32_t UpcaleCropGray(PlatMemHandle, const __tag_PXFR_OFFSCREEN* source,
                               const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* part,
                               uint32_t shift);

/* With edges where the frame itself, `guide`, has them. The output has the guide's pitch, in samples. The
 * first adds what `low` differs from the frame by, larger, to the frame; the second averages the nine nearest
 * samples, and most those where the frame looks alike. */
TOV_API int32_t Guide_Upsamling(PlatMemHandle memory, const uint8_t* guide, uint16_t* output, int32_t width,
                                int32_t height, int32_t pitch, const uint16_t* low, int32_t lowWidth,
                                int32_t lowHeight, int32_t lowPitch, const void*, uint32_t shift);
TOV_API int32_t Joint_Bilateral_Upsampling(PlatMemHandle memory, const uint8_t* guide, uint16_t* output,
                                           int32_t width, int32_t height, int32_t pitch, const int16_t* low,
                                           int32_t lowMaxX, int32_t lowMaxY, int32_t lowPitch,
                                           const __tag_rect* part, uint32_t shift);

/* ---- a part of a frame as a whole one ---- */

/* Scales the largest piece of `part` that has the destination's shape, from its top left corner on, and
 * leaves that piece in `part`. TOV_GRAY8, or any format with 8-bit luma and chroma for two columns; the same
 * for both images. Luma is interpolated over 4 x 4 pixels, chroma is taken from nearby. TOV_INVALID for sides
 * below 5.
 */
TOV_API int32_t KME_ImageResizeBasedRect(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* source,
                                         const __tag_PXFR_OFFSCREEN* destination, __tag_rect* part);
/* Only plane 0, as bytes; `part` {0, 0, 0, 0} is all of it. `mode` is 1. Flat areas may come out one level
 * brighter.
 */
TOV_API int32_t KSH_KRS_KMR_Img_Resize(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* source,
                                       const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* part,
                                       int32_t mode);

/* TOV_NV21 alone, with scales of its own: the pixel at x lies at x / scaleX + part->left. */
TOV_API int32_t BicubicImageResizeBasedRect(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* source,
                                            const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* part,
                                            float scaleX, float scaleY);
/* The weight of a sample `distance` pixels away. */
TOV_API float BiCubicPoly(float distance);

TOV_C_END

#endif
