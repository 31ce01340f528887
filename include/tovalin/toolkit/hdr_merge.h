/*
 * The merge of full-size frames in a run over many frames, by rows and bands: for hosts that replace or
 * rehearse a part of it. RunHDR (hdr_frames.h) does all of this itself. hdr_merge_kernels.h has what a row is
 * merged with, and says what names and layouts mean.
 */
#ifndef TOVALIN_HDR_MERGE_H
#define TOVALIN_HDR_MERGE_H

#include "tovalin/toolkit/hdr_merge_kernels.h"

TOV_C_BEGIN

/* One band of rows, counted from the frame's first; `rowOffset` is rowBegin counted from the merged
 * rectangle's top. Bands have buffers of their own, by their index. */
typedef struct KmeBandRange {
    int32_t bandIndex;
    int32_t rowBegin, rowEnd; /* without rowEnd */
    int32_t rowOffset;
} KmeBandRange;

/* ---- rows and bands ---- */

/* Frames come as arrays of plane pointers with one pitch for each plane. Line functions get three of each,
 * the first, the second and the reference frame's; bands get those of all frames, in the frames' own order.
 */
#define KME_PLANES_PAIRS const uint8_t *const *planesY, const uint8_t *const *planesC
#define KME_PLANES_PLANAR \
    const uint8_t *const *planesY, const uint8_t *const *planesU, const uint8_t *const *planesV
#define KME_PLANES_PACKED const uint8_t* const* planesY
#define KME_PITCHES_PAIRS int32_t pitchY, int32_t pitchC
#define KME_PITCHES_PLANAR int32_t pitchY, int32_t pitchU, int32_t pitchV
#define KME_PITCHES_PACKED int32_t pitchY
#define KME_OFFSETS_PAIRS int32_t offsetY, int32_t offsetC
#define KME_OFFSETS_PLANAR int32_t offsetY, int32_t offsetU, int32_t offsetV
#define KME_OFFSETS_PACKED int32_t offsetY

/* One row of the rectangle `rect` (left, top, width, height; left and width are multiples of four). The
 * band's lists in the context tell where the other frames have weight. How far those have moved is known for
 * cells of 256 x 256 pixels: base values in 1/256 pixel and their growth for each column, by frame; (y + 128)
 * / 256 is the row of cells, `cellPhase` the remainder. Offsets lead to the reference's row in its planes, at
 * the left column; output rows begin at column 0. `corrections` are four lines, frame width + 64 apart: dLow,
 * dHigh, d0 and d1. Line2 takes the first frame alone when `which` is 1, else the second; Line3 the reference
 * alone. */
#define KME_MOTION                                                                        \
    int32_t cellRow, int32_t cellPhase, int32_t cellsPerRow, const int32_t *const *baseX, \
        const int32_t *const *baseY, const int32_t *const *growthX, const int32_t *const *growthY
#define KME_LINE_INPUT(rows)                                                                      \
    const KmeExpContext *context, int32_t y, const int32_t *rect, KME_MOTION, KME_PITCHES_##rows, \
        KME_PLANES_##rows, const uint16_t *tables, int32_t shift, KME_OFFSETS_##rows, int32_t, int32_t
#define KME_LINE_WEIGHTS                                                                                   \
    uint16_t *groups, const int16_t *corrections, const int16_t *w0, const int16_t *w1, const int16_t *w2, \
        const int16_t *b
#define KME_LINE(name, rows) \
    void name(KME_LINE_INPUT(rows), KME_TO_##rows(uint16_t), KME_LINE_WEIGHTS, int32_t band)
TOV_API KME_LINE(KME_CombineNV21NV12_Line, PAIRS);
TOV_API KME_LINE(KME_CombineLPI422H_Line, PAIRS);
TOV_API KME_LINE(KME_CombineYUYV422_Line, PACKED);
TOV_API KME_LINE(KME_CombineI420_Line, PLANAR);
TOV_API KME_LINE(KME_CombineI422H_Line, PLANAR);

#define KME_LINE_ONE(name, rows) \
    void name(KME_LINE_INPUT(rows), KME_TO_##rows(uint16_t), KME_LINE_WEIGHTS, int32_t which, int32_t band)
TOV_API KME_LINE_ONE(KME_CombineNV21NV12_Line2, PAIRS);
TOV_API KME_LINE_ONE(KME_CombineLPI422H_Line2, PAIRS);
TOV_API KME_LINE_ONE(KME_CombineYUYV422_Line2, PACKED);
TOV_API KME_LINE_ONE(KME_CombineI420_Line2, PLANAR);
TOV_API KME_LINE_ONE(KME_CombineI422H_Line2, PLANAR);

#define KME_LINE_NONE(name, rows)                                                                 \
    void name(const KmeExpContext* context, int32_t, const int32_t* rect, KME_PLANES_##rows,      \
              const uint16_t* tables, int32_t shift, KME_OFFSETS_##rows, KME_TO_##rows(uint16_t), \
              const int16_t* corrections, const int16_t* b)
TOV_API KME_LINE_NONE(KME_CombineNV21NV12_Line3, PAIRS);
TOV_API KME_LINE_NONE(KME_CombineLPI422H_Line3, PAIRS);
TOV_API KME_LINE_NONE(KME_CombineYUYV422_Line3, PACKED);
TOV_API KME_LINE_NONE(KME_CombineI420_Line3, PLANAR);
TOV_API KME_LINE_NONE(KME_CombineI422H_Line3, PLANAR);

/* The same with a tone, into 8 bits; `gain` has a value for each column. In the context's blend mode, which
 * I422H doesn't have, levels are corrected by the fusion grids instead, and curves other than the chroma's
 * aren't read. "Vyr" strengthens colours. */
#define KME_SKIPPED_PAIRS const void*, const void*
#define KME_SKIPPED_PLANAR const void*, const void*, const void*
#define KME_SKIPPED_PACKED const void*
#define KME_LINE_TONE const uint16_t *gain, const uint8_t *lumaCurve, const uint8_t *chromaCurve
#define KME_TONE_LINE(name, rows)                                                                      \
    void name(KME_LINE_INPUT(rows), KME_SKIPPED_##rows, KME_LINE_WEIGHTS, int32_t band, KME_LINE_TONE, \
              KME_TO_##rows(uint8_t))
TOV_API KME_TONE_LINE(KME_CombineNV21NV12_LineTone, PAIRS);
TOV_API KME_TONE_LINE(KME_CombineLPI422H_LineTone, PAIRS);
TOV_API KME_TONE_LINE(KME_CombineYUYV422_LineTone, PACKED);
TOV_API KME_TONE_LINE(KME_CombineI420_LineTone, PLANAR);
TOV_API KME_TONE_LINE(KME_CombineI422H_LineTone, PLANAR);
TOV_API KME_TONE_LINE(KME_CombineI422H_LineToneVyr, PLANAR);

#define KME_TONE_LINE_ONE(name, rows)                                                                  \
    void name(KME_LINE_INPUT(rows), KME_SKIPPED_##rows, KME_LINE_WEIGHTS, int32_t which, int32_t band, \
              KME_LINE_TONE, KME_TO_##rows(uint8_t))
TOV_API KME_TONE_LINE_ONE(KME_CombineNV21NV12_LineTone2, PAIRS);
TOV_API KME_TONE_LINE_ONE(KME_CombineLPI422H_LineTone2, PAIRS);
TOV_API KME_TONE_LINE_ONE(KME_CombineYUYV422_LineTone2, PACKED);
TOV_API KME_TONE_LINE_ONE(KME_CombineI420_LineTone2, PLANAR);
TOV_API KME_TONE_LINE_ONE(KME_CombineI422H_LineTone2, PLANAR);
TOV_API KME_TONE_LINE_ONE(KME_CombineI422H_LineToneVyr2, PLANAR);

#define KME_TONE_LINE_NONE(name, rows)                                                         \
    void name(const KmeExpContext* context, int32_t y, const int32_t* rect, KME_PLANES_##rows, \
              const uint16_t* tables, int32_t shift, KME_OFFSETS_##rows, KME_SKIPPED_##rows,   \
              const int16_t* corrections, const int16_t* b, int32_t band, KME_LINE_TONE,       \
              KME_TO_##rows(uint8_t))
TOV_API KME_TONE_LINE_NONE(KME_CombineNV21NV12_LineTone3, PAIRS);
TOV_API KME_TONE_LINE_NONE(KME_CombineLPI422H_LineTone3, PAIRS);
TOV_API KME_TONE_LINE_NONE(KME_CombineYUYV422_LineTone3, PACKED);
TOV_API KME_TONE_LINE_NONE(KME_CombineI420_LineTone3, PLANAR);
TOV_API KME_TONE_LINE_NONE(KME_CombineI422H_LineTone3, PLANAR);
TOV_API KME_TONE_LINE_NONE(KME_CombineI422H_LineToneVyr3, PLANAR);

/* Bands of rows, into the context's merged rows (Stage2) or the reference's own planes (Tone). Stage2 takes
 * two bands that meet at the context's split row and may run side by side; the post-pass then writes what
 * they hold back. Tone takes any bands that begin at even rows. Functions without a band merge the whole
 * rectangle on the calling thread. Arguments without a name aren't read. They return TOV_OK; TOV_INVALID for
 * a rectangle that isn't one; TOV_NO_MEMORY when the steps before haven't made what they read; and 6 when the
 * callback ended them. */
#define KME_BAND_FRAMES_PAIRS \
    int32_t, int32_t height, int32_t pitchY, const uint8_t *const *planesC, int32_t pitchC
#define KME_BAND_FRAMES_PLANAR                                                              \
    int32_t, int32_t height, int32_t pitchY, const uint8_t *const *planesU, int32_t pitchU, \
        const uint8_t *const *planesV, int32_t pitchV
#define KME_BAND_FRAMES_PACKED int32_t, int32_t height, int32_t pitchY
/* The same, unread. */
#define KME_ANY_FRAMES_PAIRS int32_t, int32_t, int32_t, const uint8_t* const*, int32_t
#define KME_ANY_FRAMES_PLANAR \
    int32_t, int32_t, int32_t, const uint8_t* const*, int32_t, const uint8_t* const*, int32_t
#define KME_ANY_FRAMES_PACKED int32_t, int32_t, int32_t
#define KME_BAND_END \
    const int32_t *rect, const void *, const void *, KmeProgressCallback progress, void *userData
#define KME_STAGE_BAND(name, rows)                                                                         \
    int32_t name(const KmeBandRange* band, KmeExpContext* context, const uint8_t* const* planesY, int32_t, \
                 KME_BAND_FRAMES_##rows, KME_BAND_END)
TOV_API KME_STAGE_BAND(KME_CombineNV21NV12_Stage2_Thread, PAIRS);
TOV_API KME_STAGE_BAND(KME_CombineLPI422H_Stage2_Thread, PAIRS);
TOV_API KME_STAGE_BAND(KME_CombineYUYV422_Stage2_Thread, PACKED);
TOV_API KME_STAGE_BAND(KME_CombineI420_Stage2_Thread, PLANAR);
TOV_API KME_STAGE_BAND(KME_CombineI422H_Stage2_Thread, PLANAR);

#define KME_STAGE_POST(name, rows)                                                      \
    int32_t name(PlatMemHandle, KmeExpContext* context, const uint8_t* const*, int32_t, \
                 KME_ANY_FRAMES_##rows, KME_BAND_END)
TOV_API KME_STAGE_POST(KME_CombineNV21NV12_Stage_Post, PAIRS);
TOV_API KME_STAGE_POST(KME_CombineLPI422H_Stage_Post, PAIRS);
TOV_API KME_STAGE_POST(KME_CombineYUYV422_Stage_Post, PACKED);
TOV_API KME_STAGE_POST(KME_CombineI420_Stage_Post, PLANAR);
TOV_API KME_STAGE_POST(KME_CombineI422H_Stage_Post, PLANAR);

#define KME_WHOLE(name, rows)                                                                   \
    int32_t name(PlatMemHandle, KmeExpContext* context, const uint8_t* const* planesY, int32_t, \
                 KME_BAND_FRAMES_##rows, KME_BAND_END)
TOV_API KME_WHOLE(KME_CombineNV21NV12, PAIRS);
TOV_API KME_WHOLE(KME_CombineYUYV422, PACKED);
TOV_API KME_WHOLE(KME_CombineI420, PLANAR);
TOV_API KME_WHOLE(KME_CombineNV21NV12Tone, PAIRS);
TOV_API KME_WHOLE(KME_CombineLPI422HTone, PAIRS);
TOV_API KME_WHOLE(KME_CombineI422HTone, PLANAR);

#define KME_TONE_BAND(name, rows, ...)                                                            \
    int32_t name(const KmeBandRange* band, KmeExpContext* context, const uint8_t* const* planesY, \
                 KME_BAND_FRAMES_##rows, KME_BAND_END, __VA_ARGS__)
TOV_API KME_TONE_BAND(KME_CombineNV21NV12ToneThread, PAIRS, int32_t, int32_t);
TOV_API KME_TONE_BAND(KME_CombineLPI422H4ToneThread, PAIRS, int32_t);
TOV_API KME_TONE_BAND(KME_CombineYUYV422ToneThread, PACKED, int32_t);
TOV_API KME_TONE_BAND(KME_CombineI420ToneThread, PLANAR, int32_t);
TOV_API int32_t KME_CombineI422H_StageTone2_Thread(const KmeBandRange* band, KmeExpContext* context,
                                                   const uint8_t* const* planesY, int32_t,
                                                   KME_BAND_FRAMES_PLANAR, const int32_t* rect);

/* The last stages of KME_AlignHighDynamicRangeImage, after those in hdr_motion.h. The third stage makes the
 * rectangles and all that bands read; `toneFrames` receive the merged rows, even ones in the first image and
 * odd ones in the second when `toneOption` is 2. The fourth merges one of two bands, the fifth joins them;
 * for formats without a merge in light they do nothing. Bands can run side by side, but the upper one has to
 * end first where light lies over frames with gaps between their rows. */
TOV_API int32_t KME_AlignHighDynamicRangeImage_dual_Stage3(PlatMemHandle memory, KmeExpContext* context,
                                                           const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                                           int32_t frameCount,
                                                           const __tag_PXFR_OFFSCREEN* toneFrames,
                                                           int32_t toneOption, KmeProgressCallback progress,
                                                           void* userData);
TOV_API int32_t KME_AlignHighDynamicRangeImage_Stage4_Thread(const KmeBandRange* band, KmeExpContext* context,
                                                             const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                                             int32_t frameCount, int64_t, int64_t, int64_t,
                                                             KmeProgressCallback progress, void* userData);
TOV_API int32_t KME_AlignHighDynamicRangeImage_Stage5(PlatMemHandle memory, KmeExpContext* context,
                                                      const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                                      int32_t frameCount, int64_t, int64_t, int64_t,
                                                      KmeProgressCallback progress, void* userData);
/* Merges and tones one band of any that cover the picture, into the reference frame. 3 for a format that
 * can't be. */
TOV_API int32_t KME_AlignHighDynamicRangeImageToneStage4Thread(PlatMemHandle memory, const KmeBandRange* band,
                                                               KmeExpContext* context,
                                                               const __tag_PXFR_OFFSCREEN* frames,
                                                               KmeProgressCallback progress, void* userData);

/* ---- corrections that would show ---- */

/* Take back corrections of the reference's bright end in one row, where `weight` isn't 0: of luma where the
 * first frame is white, and of the chroma of pale and of strong colours. Rows begin at column 0; "ref" is the
 * reference's. */
TOV_API void KME_CheckYTransNV21(const KmeExpContext* context, const int16_t* weight, int32_t y,
                                 const uint8_t* luma, const void*, const void*, const void*, const void*,
                                 const void*, int16_t* lumaLine);
TOV_API void KME_CheckYTransLPI422H(const KmeExpContext* context, const int16_t* weight, int32_t y,
                                    const uint8_t* luma, const void*, const void*, const void*, const void*,
                                    const void*, int16_t* lumaLine);
TOV_API void KME_CheckYTransYUYV422(const KmeExpContext* context, const int16_t* weight, int32_t y,
                                    const uint8_t* luma, const void*, const void*, const void*, const void*,
                                    const void*, int16_t* lumaLine);
TOV_API void KME_CheckYUVTransNV21(const KmeExpContext* context, const int16_t* weight, int32_t y,
                                   const uint8_t* luma, const void*, const uint8_t* chroma,
                                   const uint8_t* refChroma, const void*, const void*, int16_t* lumaLine,
                                   int16_t* chromaLine0, int16_t* chromaLine1);
TOV_API void KME_CheckYUVTransLPI422H(const KmeExpContext* context, const int16_t* weight, int32_t y,
                                      const void*, const void*, const uint8_t* chroma,
                                      const uint8_t* refChroma, const void*, const void*, const void*,
                                      int16_t* chromaLine0, int16_t* chromaLine1);
TOV_API void KME_CheckYUVTransYUYV422(const KmeExpContext* context, const int16_t* weight, int32_t y,
                                      const uint8_t* row, const uint8_t* refRow, const void*, const void*,
                                      int16_t* lumaLine, int16_t* chromaLine0, int16_t* chromaLine1);
TOV_API void KME_CheckYUVTrans(const KmeExpContext* context, const int16_t* weight, int32_t y,
                               const uint8_t* row, const uint8_t* refRow, const void*, const void*,
                               int16_t* lumaLine, int16_t* chromaLine0, int16_t* chromaLine1);
TOV_API void KME_CheckYUVTransI422H(const KmeExpContext* context, const int16_t* weight, int32_t y,
                                    const uint8_t* luma, const void*, const uint8_t* u, const uint8_t* v,
                                    const uint8_t* refU, const uint8_t* refV, const void*, const void*,
                                    int16_t* lumaLine, int16_t* chromaLine0, int16_t* chromaLine1);
TOV_API void KME_CheckYUVTransI420(const KmeExpContext* context, const int16_t* weight, int32_t y,
                                   const uint8_t* luma, const void*, const uint8_t* u, const uint8_t* v,
                                   const uint8_t* refU, const uint8_t* refV, const void*, const void*,
                                   int16_t* lumaLine, int16_t* chromaLine0, int16_t* chromaLine1);

/* ---- colours of a row ---- */

/* Stronger colours by the light of their pixels: `table` has 256 levels in 1/16, and (98304 - 128 level) >>
 * shift of 256 is neutral. Rows begin at column x0. */
TOV_API void KME_UpgradeNormalUVDataNV21(int32_t x0, int32_t x1, const uint8_t* luma, uint8_t* chroma,
                                         int32_t shift, const int32_t* table);
TOV_API void KME_UpgradeNormalUVDataNV12(int32_t x0, int32_t x1, const uint8_t* luma, uint8_t* chroma,
                                         int32_t shift, const int32_t* table);
TOV_API void KME_UpgradeNormalUVDataI422H(int32_t x0, int32_t x1, const uint8_t* luma, uint8_t* u, uint8_t* v,
                                          int32_t shift, const int32_t* table);
TOV_API void KME_UpgradeNormalUVDataI420(int32_t x0, int32_t x1, const uint8_t* luma, uint8_t* u, uint8_t* v,
                                         int32_t shift, const int32_t* table);
/* Of packed rows (Y, U, Y, V), by the first of four pixels. "Reduce" weakens and may wrap around, "Enhance"
 * strengthens dark ones up to twice, "Adjust" adds. */
TOV_API void KME_UpgradeNormalUVData(int32_t x0, int32_t x1, uint8_t* row, int32_t shift,
                                     const int32_t* table);
TOV_API void KME_ReduceUVDataYUYV422(int32_t x0, int32_t x1, uint8_t* row, int32_t shift,
                                     const int32_t* table);
TOV_API void KME_EnhanceUVDataYUYV422(int32_t x0, int32_t x1, uint8_t* row);
TOV_API void KME_AdjustUVDataYUYV422(int32_t x0, int32_t x1, uint8_t* row, int32_t du, int32_t dv);

/* Stretches with weight, by rows of 32 x 32 blocks: `counts` positions each, `stride` apart, as in the lists
 * of the lines above. The first widens them by up to 128 columns and lets three lines run evenly through
 * them; the second gives packed merged rows A, in long stretches, the mean colour that rows B have there. */
TOV_API void KME_BlendingImage_LowExposureNoise(int32_t y, int32_t width, const int16_t* lineA,
                                                const int16_t* lineB, const int16_t* lineC, uint16_t* outA,
                                                uint16_t* outB, uint16_t* outC, int32_t stride, int32_t,
                                                uint16_t* positions, const uint16_t* counts);
TOV_API int32_t KME_RemoveColorNoise(int32_t, int32_t, int32_t y, uint16_t* rowsA, const uint16_t* rowsB,
                                     const uint16_t* positions, const uint16_t* counts, int32_t width,
                                     int32_t, int32_t, int32_t stride, int32_t rowCount);

/* ---- exposures ---- */

/* Of images with 8 bits of luma, or grey ones; only their first plane counts. */

/* Sends each pixel through a table of 256 levels, in place. Returns 1. */
TOV_API int32_t KME_AdjustImageByTable(const __tag_PXFR_OFFSCREEN* image, const uint8_t* table);
/* The table that gives `source` the levels of `target`, by tenths of their pixels. */
TOV_API int32_t KME_GetMatchTable(PlatMemHandle, const __tag_PXFR_OFFSCREEN* target,
                                  const __tag_PXFR_OFFSCREEN* source, uint8_t* table);
/* Leaves the image as it is. */
TOV_API int32_t KME_LinearAdjustImage(PlatMemHandle, const __tag_PXFR_OFFSCREEN* image);
/* Adds every step-th pixel of every step-th row to 256 counts: of `rect` (left, top, right, bottom), or all.
 */
TOV_API int32_t CalHistogram(const uint8_t* data, int32_t height, int32_t width, int32_t pitch,
                             uint32_t* histogram, const int32_t* rect, int32_t step);

/* ---- mosaics ---- */

/* Three frames of 10 bits, 16 bits a sample, into the reference, without looking at colours. Fusion takes the
 * registered frames whole; outside what every frame covers it leaves 64. The band writes its rows through the
 * tone gains; the row function does so for lines that are given: weights and gains of the reference, the
 * first and the second frame, rows by the frames' own order. */
TOV_API int32_t Fusion(PlatMemHandle memory, KmeExpContext* context);
TOV_API int32_t KME_CombineRAW10_BayerToneThread(PlatMemHandle memory, const KmeBandRange* band,
                                                 KmeExpContext* context, uint8_t* const* frames,
                                                 int32_t width, int32_t height, int32_t pitch,
                                                 const int32_t* rect, const void*, const void*,
                                                 KmeProgressCallback progress, void* userData, int32_t);
TOV_API int32_t KME_BayerCominbeTone(const KmeExpContext* context, const uint16_t* gain, uint16_t* out,
                                     int32_t count, const int16_t* const* weights,
                                     const int16_t* const* gains, const uint16_t* const* rows);

TOV_C_END

#endif
