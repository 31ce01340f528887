/*
 * The single steps of a run over many frames, in the order in which RunHDR takes them: for hosts that replace
 * one, or look at what lies between. hdr_frames.h makes the context and registers the frames.
 *
 * "Reduced" frames have an eighth of the frames' size, grids one cell for each of their pixels or for 32 x 32
 * pixels of a frame. Steps read and write the context; `frames` in their arguments are its reduced frames and
 * may be null. Arguments without a name aren't read. Functions return TOV_OK, TOV_NO_MEMORY when memory or
 * what an earlier step makes is missing, and 6 when the callback ended them.
 */
#ifndef TOVALIN_HDR_STEPS_H
#define TOVALIN_HDR_STEPS_H

#include "tovalin/hdr_frames.h"
#include "tovalin/toolkit/hdr_tools.h"

TOV_C_BEGIN

/* ---- frames ---- */

/* Finds the corners by which other reduced frames are aligned; registering frames does so itself. */
TOV_API int32_t KME_InitRefFrame(PlatMemHandle, KmeExpContext* context, const KmeImageAOD* image);
TOV_API int32_t KME_ResetTrackFrame(PlatMemHandle memory, KmeExpContext* context, const KmeImageAOD* image);
/* What every frame covers, by how far it has moved as a whole: `align` has the reference, the darkest and the
 * brightest frame. Arguments from `width` on are the frames' size. */
TOV_API int32_t KME_GetCropImageAlignSize(KmeExpContext* context, const __tag_point* align,
                                          int32_t frameCount, int32_t width, int32_t height, void*);

/* Orders the frames and measures how the light and the colours of their blocks differ. Frames more than 64
 * pixels apart can't be merged. */
TOV_API int32_t KME_AdjustImagesBasedAlignment(PlatMemHandle, KmeExpContext* context,
                                               const __tag_PXFR_OFFSCREEN* frames);

/* ---- weights and fusion of the reduced frames ---- */

/* How far each pixel of the reference belongs to highlights, shadows and midtones. */
TOV_API int32_t CalculatePremask(PlatMemHandle, KmeExpContext* context, KmeImageAOD* const*);
TOV_API int32_t CalculatePremaskForBayer(PlatMemHandle, KmeExpContext* context, KmeImageAOD* const*);
/* Brings the darkest frame to the brightness around each place of the reference. */
TOV_API int32_t Adjust_SmallImg(PlatMemHandle, KmeExpContext* context, KmeImageAOD* const*);
/* Decides from which frame each place comes, so that nothing that moved shows twice. Once for each shot. */
TOV_API int32_t KME_Deghost_HardMask(PlatMemHandle, KmeExpContext* context);
/* Makes the grids, and fuses. `toneParams` null: those of the settings. */
TOV_API int32_t KME_Creat_Down(PlatMemHandle, KmeExpContext* context, KmeImageAOD* const*);
TOV_API int32_t Cal_SmallImg(PlatMemHandle, KmeExpContext* context, KmeImageAOD* const*,
                             const KmeToneParams* toneParams);
/* Sets the tone, what each frame lacks to it, and from which frame each place comes. */
TOV_API int32_t TonemapSmallAndDelta(PlatMemHandle memory, KmeExpContext* context, KmeImageAOD* const*,
                                     void*);
TOV_API int32_t Cal_deletaY_Down(PlatMemHandle memory, KmeExpContext* context);
/* Colours; the second frees the reduced frames afterwards. */
TOV_API int32_t KME_TonemapUVEnhance(PlatMemHandle, KmeExpContext* context);
TOV_API int32_t KME_ToneUV(PlatMemHandle memory, KmeExpContext* context);
/* Sets the tone tables from the settings. */
TOV_API int32_t KME_TonePreStage(PlatMemHandle memory, KmeExpContext* context,
                                 const __tag_PXFR_OFFSCREEN* frames, const __tag_PXFR_OFFSCREEN* toneFrames);
/* All that the merging threads read, and where they write: `toneFrames` receive rows of 16 bits, with
 * `toneOption` 2 even ones in the first and odd ones in the second image. For eight threads, or for two with
 * rings of rows that wait for each other; the last one makes only the first thread's lines. */
TOV_API int32_t KME_BlendingImageYUYV422Interleave_Stage1(PlatMemHandle, KmeExpContext* context,
                                                          const __tag_PXFR_OFFSCREEN* toneFrames,
                                                          int32_t toneOption, const void*, int32_t,
                                                          const void*);
TOV_API int32_t KME_BlendingImageYUYV422Interleave_dual_Stage1(PlatMemHandle, KmeExpContext* context,
                                                               const uint8_t* const*, int32_t frameCount,
                                                               const __tag_PXFR_OFFSCREEN* toneFrames,
                                                               int32_t toneOption, int32_t width, int32_t,
                                                               const void*, int32_t, const void*,
                                                               KmeProgressCallback callback, void* userData);
TOV_API int32_t KME_BlendingImageYUYVPreStage(PlatMemHandle, KmeExpContext* context, const uint8_t* const*,
                                              int32_t frameCount, const __tag_PXFR_OFFSCREEN* toneFrames,
                                              int32_t toneOption, int32_t width, int32_t, const void*,
                                              int32_t, const void*);
/* All of that for RunHDR's eight threads, with what every frame covers. */
TOV_API int32_t PrepareForTonemapping(PlatMemHandle memory, KmeExpContext* context,
                                      const __tag_PXFR_OFFSCREEN* frames, int32_t frameCount,
                                      const __tag_PXFR_OFFSCREEN* toneFrames, int32_t toneOption);
/* Borders around the grids and lines for the merge. */
TOV_API int32_t KME_PrepareBlend(PlatMemHandle, KmeExpContext* context);

/* Parts of these steps, checks and variants. */
TOV_API int32_t KME_TonemapYScale(PlatMemHandle, KmeExpContext* context);
TOV_API int32_t KME_BlendingImage_UVRegion(PlatMemHandle, KmeExpContext* context, int32_t, int32_t,
                                           const int16_t* luminance, int32_t, int32_t, int32_t width,
                                           int32_t height);
TOV_API int32_t Fusion3SmallImage8(PlatMemHandle, KmeExpContext* context);
TOV_API int32_t Fusion3SmallImage_Scale(PlatMemHandle, KmeExpContext* context);
TOV_API int32_t CheckDeltaFusion(PlatMemHandle, KmeExpContext* context);
TOV_API int32_t CheckDeltaFusion_Scale(PlatMemHandle, KmeExpContext* context);
TOV_API int32_t BestImg(PlatMemHandle, const KmeImageAOD* const* images, int32_t count);
TOV_API int32_t AdjustFusionImageWithGuideMask(PlatMemHandle, KmeExpContext* context, KmeImageAOD* image);
TOV_API void CombineDeltaImage(KmeExpContext* context, PlatMemHandle);
TOV_API void KeepDeltaImageLum(KmeExpContext* context);
TOV_API int32_t KME_Test_Blend(KmeExpContext* context);
TOV_API void adjustUVpreMask(uint8_t* maskA, uint8_t* maskB, uint8_t* maskC, int32_t width, int32_t height,
                             int32_t pitch, const int16_t* weightA, const int16_t* weightB,
                             const int16_t* weightC, const uint8_t* luma);
/* A fusion by wide means and what stands out from them; writes the weights too. */
TOV_API int32_t Base_Detail_Fusion(PlatMemHandle, KmeExpContext* context, const uint8_t* i1,
                                   const uint8_t* i2, const uint8_t* i3, uint8_t* out, int32_t width,
                                   int32_t height, int32_t pitch, uint8_t* w1, uint8_t* w2, uint8_t* w3);
/* Corrections of 32 x 32 blocks: from levels to differences (mode 0 by the reference, 1 and 2 by the table),
 * and without blocks that stand alone. */
TOV_API int32_t KME_LumChange(int16_t* delta, const int16_t* ref, int32_t width, int32_t height,
                              const uint16_t* table, const uint8_t* lut, int32_t mode);
TOV_API int32_t KME_RemoveLumChangeIsolateBlock(const int16_t* src, int16_t* dst, int32_t cols, int32_t rows);
/* Every second pixel of every second row. Mode 1: bytes; 2: the middle one of three; 3: all three; 4: the
 * first of four. */
TOV_API int32_t KME_CreateDownImagePoint(int32_t, const uint8_t* src, int32_t, int32_t, int32_t srcPitch,
                                         int32_t, int32_t, uint8_t* dst, int32_t dstWidth, int32_t dstHeight,
                                         int32_t dstPitch, int32_t, int32_t mode);
/* Does nothing. */
TOV_API int32_t CalculateLowRatio(void);

/* ---- tone ---- */

/* The map of gains, from the reduced picture, from a frame or from merged rows, and what a gain multiplies
 * with. */
TOV_API int32_t KME_TonemapGainLUT(PlatMemHandle, KmeExpContext* context, int32_t strength);
TOV_API int32_t KME_TonemapGainLUTForBayer(PlatMemHandle memory, KmeExpContext* context, int32_t strength);
TOV_API int32_t KME_GenerateTonemappingNormal(PlatMemHandle, KmeExpContext* context,
                                              const __tag_PXFR_OFFSCREEN*, int32_t, int32_t width,
                                              int32_t height, uint32_t);
TOV_API int32_t KME_GenerateTonemappingBayer(PlatMemHandle, KmeExpContext* context);
TOV_API int32_t KME_GenerateTonemapping4Normal(PlatMemHandle, KmeExpContext* context,
                                               const __tag_PXFR_OFFSCREEN* frame, int32_t, int32_t width,
                                               int32_t height);
TOV_API int32_t KME_GenerateTonemapping(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                        void*, int32_t width, int32_t height, uint32_t format);
/* A row of gains from a row of the map: four times as wide, between this row and the last one given, where
 * `lineBuffer` holds 3 x width values from row to row; or eight times as wide without steps between. */
TOV_API void KME_TonemapExposure_Line(int32_t start, int32_t row, int32_t width, uint16_t* lineBuffer,
                                      const void*, const int16_t* coarseRow, const uint16_t* gainTable,
                                      int32_t);
TOV_API void KME_TonemapExposure_Line8(int32_t start, int32_t, int32_t width, uint16_t* line, const void*,
                                       int32_t, const int16_t* coarseRow, const uint16_t* gainTable, int32_t,
                                       int32_t factor);
/* Does nothing. */
TOV_API int32_t KME_SetExtendParameters(void);

/* The tables from 12 bits to 8: contrast -200 to 200, brightness with black and white point on top of it,
 * saturation -100 to 100, or stronger for looks. */
TOV_API int32_t KME_InitContrastTable(KmeExpContext* context, int32_t, int32_t contrast);
TOV_API int32_t KME_InitBrightnessTable(KmeExpContext* context, int32_t, int32_t brightness, int32_t black,
                                        int32_t white, double gamma);
TOV_API int32_t KME_SetTonemapDetail(PlatMemHandle, KmeExpContext* context, int32_t, int32_t brightness,
                                     int32_t black);
TOV_API int32_t KME_InitSaturationTable(KmeExpContext* context, int32_t, int32_t saturation, int32_t);
TOV_API int32_t KME_InitSaturationTableVyr(KmeExpContext* context, int32_t, int32_t saturation);
TOV_API int32_t KME_CalExposureCurve(int32_t, double gain, uint16_t* curve);

/* One row of 14-bit samples, chroma around 8192, to 8 bits. `gain` counts from the left edge of the picture,
 * 1024 for 1. ...Vyr take one kind of chroma through the context's second table, ...1 make the colours of
 * dark pixels stronger. */
TOV_API void KME_TonemapYUYV422_Line(int32_t start, int32_t, int32_t end, const uint16_t* src, int32_t,
                                     uint8_t* dst, const uint8_t* lumaTable, const uint8_t* chromaTable,
                                     const uint16_t* gain);
TOV_API void KME_TonemapYUYV422_LineVyr(const KmeExpContext* context, int32_t start, int32_t, int32_t end,
                                        const uint16_t* src, int32_t, uint8_t* dst, const uint8_t* lumaTable,
                                        const uint8_t* chromaTable, const uint16_t* gain);
TOV_API void KME_TonemapYUYV422_Line1(int32_t start, int32_t, int32_t end, const uint16_t* src, int32_t,
                                      uint8_t* dst, const uint8_t* lumaTable, const uint8_t* chromaTable,
                                      const uint16_t* gain);
TOV_API void KME_TonemapNV21NV12_Line(int32_t start, int32_t, int32_t end, const uint16_t* srcLuma,
                                      const uint16_t* srcChroma, int32_t, uint8_t* dstLuma,
                                      uint8_t* dstChroma, const uint8_t* lumaTable,
                                      const uint8_t* chromaTable, const uint16_t* gain);
TOV_API void KME_TonemapNV21NV12_LineVyr(const KmeExpContext* context, int32_t start, int32_t, int32_t end,
                                         const uint16_t* srcLuma, const uint16_t* srcChroma, int32_t,
                                         uint8_t* dstLuma, uint8_t* dstChroma, const uint8_t* lumaTable,
                                         const uint8_t* chromaTable, const uint16_t* gain);
TOV_API void KME_TonemapLPI422H_Line(int32_t start, int32_t spare, int32_t end, const uint16_t* srcLuma,
                                     const uint16_t* srcChroma, int32_t spare2, uint8_t* dstLuma,
                                     uint8_t* dstChroma, const uint8_t* lumaTable, const uint8_t* chromaTable,
                                     const uint16_t* gain);
TOV_API void KME_TonemapLPI422H_LineVyr(const KmeExpContext* context, int32_t start, int32_t spare,
                                        int32_t end, const uint16_t* srcLuma, const uint16_t* srcChroma,
                                        int32_t spare2, uint8_t* dstLuma, uint8_t* dstChroma,
                                        const uint8_t* lumaTable, const uint8_t* chromaTable,
                                        const uint16_t* gain);
TOV_API void KME_TonemapI420_Line(int32_t start, int32_t, int32_t end, const uint16_t* srcLuma,
                                  const uint16_t* src1, const uint16_t* src2, int32_t, uint8_t* dstLuma,
                                  uint8_t* dst1, uint8_t* dst2, const uint8_t* lumaTable,
                                  const uint8_t* chromaTable, const uint16_t* gain);
TOV_API void KME_TonemapI420_LineVyr(const KmeExpContext* context, int32_t start, int32_t, int32_t end,
                                     const uint16_t* srcLuma, const uint16_t* src1, const uint16_t* src2,
                                     int32_t, uint8_t* dstLuma, uint8_t* dst1, uint8_t* dst2,
                                     const uint8_t* lumaTable, const uint8_t* chromaTable,
                                     const uint16_t* gain);
TOV_API void KME_TonemapI422H_Line(int32_t start, int32_t spare, int32_t end, const uint16_t* srcLuma,
                                   const uint16_t* src1, const uint16_t* src2, int32_t spare2,
                                   uint8_t* dstLuma, uint8_t* dst1, uint8_t* dst2, const uint8_t* lumaTable,
                                   const uint8_t* chromaTable, const uint16_t* gain);
TOV_API void KME_TonemapI422H_LineVyr(const KmeExpContext* context, int32_t start, int32_t, int32_t end,
                                      const uint16_t* srcLuma, const uint16_t* src1, const uint16_t* src2,
                                      int32_t, uint8_t* dstLuma, uint8_t* dst1, uint8_t* dst2,
                                      const uint8_t* lumaTable, const uint8_t* chromaTable,
                                      const uint16_t* gain);
TOV_API void KME_TonemapI422H_Line1(int32_t start, int32_t, int32_t end, const uint16_t* srcLuma,
                                    const uint16_t* src1, const uint16_t* src2, int32_t, uint8_t* dstLuma,
                                    uint8_t* dst1, uint8_t* dst2, const uint8_t* lumaTable,
                                    const uint8_t* chromaTable, const uint16_t* gain);

/* Whole pictures from merged rows. ..._Local prepares, then _stage1 and _stage2 may run side by side, for the
 * upper and the lower rows. */
TOV_API int32_t KME_TonemapYUYV422_Local(PlatMemHandle memory, KmeExpContext* context,
                                         const __tag_PXFR_OFFSCREEN*, int32_t width, int32_t height,
                                         int32_t pitch, uint8_t* luma, int32_t strength, KmeProgressCallback,
                                         void*);
TOV_API int32_t KME_TonemapYUYV422_stage1(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                          int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                          int32_t, KmeProgressCallback callback, void* userData);
TOV_API int32_t KME_TonemapYUYV422_stage2(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                          int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                          int32_t, KmeProgressCallback callback, void* userData);
TOV_API int32_t KME_TonemapNV21NV12_Local(PlatMemHandle memory, KmeExpContext* context,
                                          const __tag_PXFR_OFFSCREEN*, int32_t width, int32_t height,
                                          int32_t pitch, uint8_t* luma, int32_t pitch1, uint8_t* chroma,
                                          int32_t strength, KmeProgressCallback, void*, int32_t);
TOV_API int32_t KME_TonemapNV21NV12_stage1(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                           int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                           int32_t pitch1, uint8_t* chroma, int32_t,
                                           KmeProgressCallback callback, void* userData, int32_t);
TOV_API int32_t KME_TonemapNV21NV12_stage2(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                           int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                           int32_t pitch1, uint8_t* chroma, int32_t,
                                           KmeProgressCallback callback, void* userData, int32_t);
TOV_API int32_t KME_TonemapLPI422H_Local(PlatMemHandle memory, KmeExpContext* context,
                                         const __tag_PXFR_OFFSCREEN*, int32_t width, int32_t height,
                                         int32_t pitch, uint8_t* luma, int32_t pitch1, uint8_t* chroma,
                                         int32_t strength, KmeProgressCallback, void*);
TOV_API int32_t KME_TonemapLPI422H_stage1(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                          int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                          int32_t pitch1, uint8_t* chroma, int32_t,
                                          KmeProgressCallback callback, void* userData);
TOV_API int32_t KME_TonemapLPI422H_stage2(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                          int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                          int32_t pitch1, uint8_t* chroma, int32_t,
                                          KmeProgressCallback callback, void* userData);
TOV_API int32_t KME_TonemapI420_Local(PlatMemHandle memory, KmeExpContext* context,
                                      const __tag_PXFR_OFFSCREEN*, int32_t width, int32_t height,
                                      int32_t pitch, uint8_t* luma, int32_t pitch1, uint8_t* chroma1,
                                      int32_t pitch2, uint8_t* chroma2, int32_t strength, KmeProgressCallback,
                                      void*);
TOV_API int32_t KME_TonemapI420_stage1(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                       int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                       int32_t pitch1, uint8_t* chroma1, int32_t pitch2, uint8_t* chroma2,
                                       int32_t, KmeProgressCallback callback, void* userData);
TOV_API int32_t KME_TonemapI420_stage2(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                       int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                       int32_t pitch1, uint8_t* chroma1, int32_t pitch2, uint8_t* chroma2,
                                       int32_t, KmeProgressCallback callback, void* userData);
TOV_API int32_t KME_TonemapI422H_Local(PlatMemHandle memory, KmeExpContext* context,
                                       const __tag_PXFR_OFFSCREEN*, int32_t width, int32_t height,
                                       int32_t pitch, uint8_t* luma, int32_t pitch1, uint8_t* chroma1,
                                       int32_t pitch2, uint8_t* chroma2, int32_t strength,
                                       KmeProgressCallback, void*);
TOV_API int32_t KME_TonemapI422H_stage1(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                        int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                        int32_t pitch1, uint8_t* chroma1, int32_t pitch2, uint8_t* chroma2,
                                        int32_t, KmeProgressCallback callback, void* userData);
TOV_API int32_t KME_TonemapI422H_stage2(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                        int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                        int32_t pitch1, uint8_t* chroma1, int32_t pitch2, uint8_t* chroma2,
                                        int32_t, KmeProgressCallback callback, void* userData);
TOV_API int32_t KME_TonemapYUYV422(PlatMemHandle memory, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                   int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                   int32_t strength, KmeProgressCallback callback, void* userData);
TOV_API int32_t KME_TonemapNV21NV12(PlatMemHandle memory, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                    int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                    int32_t pitch1, uint8_t* chroma, int32_t strength,
                                    KmeProgressCallback callback, void* userData);
TOV_API int32_t KME_TonemapI420(PlatMemHandle memory, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1,
                                uint8_t* chroma1, int32_t pitch2, uint8_t* chroma2, int32_t strength,
                                KmeProgressCallback callback, void* userData);

/* All of it for light from KME_AlignHighDynamicRangeImage: tables and gains from the strength of the tone, 0
 * to 100, then both halves at once. From 50 on colours go beyond nature, as an effect. `brightness` is -100
 * to 100. _stage1 prepares, 2_1 and 2_2 are the halves. `frames` are those that were merged; their pixels
 * aren't read. The output has their format, and is no larger; with `toneOption` 2 it takes their size. */
TOV_API int32_t KME_TonemapHighDynamicRangeImage(PlatMemHandle memory, KmeExpContext* context,
                                                 const __tag_PXFR_OFFSCREEN* frames, int32_t toneOption,
                                                 __tag_PXFR_OFFSCREEN* out, int32_t toneLevel,
                                                 int32_t brightness, KmeProgressCallback callback,
                                                 void* userData);
TOV_API int32_t KME_TonemapHighDynamicRangeImage_stage1(PlatMemHandle memory, KmeExpContext* context,
                                                        const __tag_PXFR_OFFSCREEN* frames,
                                                        int32_t toneOption, __tag_PXFR_OFFSCREEN* out,
                                                        int32_t toneLevel, int32_t brightness,
                                                        KmeProgressCallback, void*);
TOV_API int32_t KME_TonemapHighDynamicRangeImage2_1(PlatMemHandle, KmeExpContext* context,
                                                    const __tag_PXFR_OFFSCREEN*, int32_t,
                                                    const __tag_PXFR_OFFSCREEN* out, int32_t, int32_t,
                                                    KmeProgressCallback callback, void* userData);
TOV_API int32_t KME_TonemapHighDynamicRangeImage2_2(PlatMemHandle, KmeExpContext* context,
                                                    const __tag_PXFR_OFFSCREEN*, int32_t,
                                                    const __tag_PXFR_OFFSCREEN* out, int32_t, int32_t,
                                                    KmeProgressCallback callback, void* userData);
/* Cuts a Bayer image off at 10 bits. */
TOV_API int32_t TonemappingBayerResult(PlatMemHandle, const __tag_PXFR_OFFSCREEN* image, int32_t);

/* ---- what frames measure ---- */

/* 256 bins of the luma, of 16-bit samples with `bits` bits, and of 10 bits in two planes. */
TOV_API int32_t KME_CalHistogram(PlatMemHandle, const __tag_PXFR_OFFSCREEN* image, uint32_t* hist);
TOV_API int32_t KME_CalHistogramShort(PlatMemHandle, const __tag_PXFR_OFFSCREEN* image, uint32_t* hist,
                                      int32_t bits);
TOV_API int32_t KME_CalHistogramBayer(PlatMemHandle, const __tag_PXFR_OFFSCREEN* image, uint32_t* hist);
/* The levels beyond which only every 4096th pixel lies, and the shares below 32 and from 192 on. */
TOV_API int32_t KME_CalHighlightShadow(const __tag_PXFR_OFFSCREEN* image, const uint32_t* hist,
                                       int32_t* highlight, int32_t* shadow);
TOV_API int32_t KME_CalHighlightShadowPercent(const __tag_PXFR_OFFSCREEN* image, const uint32_t* hist,
                                              int32_t* highlightPercent, int32_t* shadowPercent);
/* Chroma of three frames where the brightest one isn't white, and means over blocks of 32 x 32 pixels. */
TOV_API void KME_CalUVHist(PlatMemHandle, const KmeExpContext* context, uint32_t* const* histA,
                           uint32_t* const* histB, const uint8_t* const* framePlanes,
                           const uint8_t* const* chromaA, const uint8_t* const* chromaB, int32_t w, int32_t h,
                           int32_t pitchY, int32_t pitchA, int32_t pitchB, uint32_t format);
TOV_API void KME_CalUVAverage(const KmeExpContext*, const __tag_PXFR_OFFSCREEN* frames, int32_t frameIndex,
                              uint16_t* outA, uint16_t* outB);
TOV_API void KME_CalNormalUVAverage(PlatMemHandle, const uint8_t* const* planes0,
                                    const uint8_t* const* planes1, const uint8_t* const* planes2, int32_t w,
                                    int32_t h, int32_t pitch0, int32_t pitch1, int32_t pitch2,
                                    uint32_t format, uint16_t* outA, uint16_t* outB, int32_t cols,
                                    int32_t rows, int32_t frameIndex);
/* 880.64 / the mean light: large for dark frames. They also fill the histogram and the means of blocks. */
TOV_API double KME_CalExposureValueYUYVAndAverage(PlatMemHandle, uint32_t* hist, const uint16_t* table,
                                                  const uint8_t* plane, int32_t w, int32_t h, int32_t pitch,
                                                  uint16_t* grid, int32_t cols, int32_t rows);
TOV_API double KME_CalExposureValueYPlaneAndAverage(PlatMemHandle, uint32_t* hist, const uint16_t* table,
                                                    const uint8_t* plane, int32_t w, int32_t h, int32_t pitch,
                                                    uint16_t* grid, int32_t cols, int32_t rows);
TOV_API double KME_CalExposureValueYUYV(PlatMemHandle, uint32_t* hist, const uint16_t* table,
                                        const uint8_t* plane, int32_t w, int32_t h, int32_t pitch);
TOV_API double KME_CalEVAndYAverage(KmeExpContext* context, const __tag_PXFR_OFFSCREEN* frames,
                                    int32_t frameIndex, const uint16_t* table);
TOV_API double KME_CalEVAndYAverageSmall(KmeExpContext* context, const __tag_PXFR_OFFSCREEN* image,
                                         uint32_t* hist, int32_t frameIndex, const uint16_t* table);

/* ---- choosing exposures ---- */

/* log2(1 + i / 255), and the weights that smooth a map of levels. */
TOV_API extern const double KME_EV_KERNEL[256];
TOV_API extern const int32_t KME_SELECT_KERNEL[5];

/* A gain from 1/16 to 16 in stops. */
TOV_API double KME_ConvertExposureValue(double gain);
/* Which of two or three frames is the darkest, the brightest and the reference. They differ when frame 0 and
 * 2 tie below frame 1: then the first makes frame 2 the brightest, the second the reference. */
TOV_API int32_t KME_CalEvIndexByExposure(KmeExpContext* context, const double* values, int32_t count);
TOV_API int32_t KME_CalSelectImageByExposure(KmeExpContext* context, const double* values, int32_t count);

/* How many frames a scene needs, and how many steps darker and brighter they should be. */
typedef struct KmeEvShotInfo {
    int32_t shadows; /* 2, or 3 with many black pixels */
    int32_t darken;
    int32_t brighten; /* 0 for two frames */
} KmeEvShotInfo;
TOV_API int32_t KME_GetImageEVShotInfo(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image,
                                       KmeEvShotInfo* info, int32_t* shotCount);
TOV_API int32_t KME_GetImageEVShotInfoWithRange(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image,
                                                int32_t minStep, int32_t maxStep, int32_t scale,
                                                KmeEvShotInfo* info, int32_t* shotCount);

/* The exposure that every block would need, from two or three aligned frames mixed by weights, and its steps.
 */
TOV_API int32_t KME_PreCalExposure(PlatMemHandle memory, KmeExpContext* context, const uint8_t* const* planes,
                                   int32_t count, int32_t height, int32_t, int32_t width, int32_t, int32_t,
                                   int32_t strength, int32_t, uint32_t format, KmeProgressCallback callback,
                                   void* userData);
TOV_API int32_t KME_CalExposure(const KmeExpContext* context, const int32_t* gray, double* evs, double* whole,
                                int32_t cols, int32_t rows, int32_t mode);
TOV_API int32_t KME_CalExposureByMaxvalue(const uint32_t* grayHist, double* ev, int32_t a, int32_t b);
TOV_API int32_t KME_CalMinMaxExposure(const double* values, int32_t n, double* min, double* max);
TOV_API int32_t KME_SelectExposure(const double* values, uint8_t* levels, int32_t n, int32_t count,
                                   double* ladder, double min, double centre, double max);
TOV_API int32_t KME_SmoothSelect(PlatMemHandle, const uint8_t* src, uint8_t* dst, int32_t cols, int32_t rows,
                                 double);
TOV_API void KME_ShrinkShadowRegion(const uint8_t* src, uint8_t* dst, int32_t cols, int32_t rows,
                                    int32_t pitch, int32_t radius, int32_t threshold, int32_t);
TOV_API int32_t KME_PreCalGrayValueYUV420PBlock(const uint16_t* lumTable, const uint8_t* const* planes,
                                                int32_t, int32_t bw, int32_t bh, int32_t pitch, int32_t offA,
                                                int32_t offB, const uint16_t* tables, int32_t, int32_t,
                                                const int32_t* recip, uint32_t* grayHist, int32_t* lowSum,
                                                int32_t* lowCount, int32_t* highSum, int32_t* highCount,
                                                int32_t* sum1, int32_t* sum0, const int32_t* weights);
TOV_API int32_t KME_PreCalGrayValueYUYVBlock(const uint16_t* lumTable, const uint8_t* const* planes, int32_t,
                                             int32_t bw, int32_t bh, int32_t pitch, int32_t offA,
                                             int32_t offB, const uint16_t* tables, int32_t, int32_t,
                                             const int32_t* recip, uint32_t* grayHist, int32_t* lowSum,
                                             int32_t* lowCount, int32_t* highSum, int32_t* highCount,
                                             int32_t* sum1, int32_t* sum0, const int32_t* weights);
TOV_API int32_t KME_PreCalGrayValueYUV420P(PlatMemHandle, KmeExpContext* context,
                                           const uint8_t* const* planes, int32_t, int32_t w, int32_t h,
                                           int32_t pitch, int32_t* out, int32_t blockW, int32_t blockH,
                                           int32_t cols, int32_t rows, const uint16_t* const* tables, int32_t,
                                           const uint16_t* lumTable, int32_t, const int32_t* recip,
                                           uint32_t* grayHist, int32_t, int32_t, KmeProgressCallback callback,
                                           void* userData);
TOV_API int32_t KME_PreCalGrayValueYUYV(PlatMemHandle, KmeExpContext* context, const uint8_t* const* planes,
                                        int32_t, int32_t w, int32_t h, int32_t pitch, int32_t* out,
                                        int32_t blockW, int32_t blockH, int32_t cols, int32_t rows,
                                        const uint16_t* const* tables, int32_t, const uint16_t* lumTable,
                                        int32_t, const int32_t* recip, uint32_t* grayHist, int32_t, int32_t,
                                        int32_t lumaOffset, KmeProgressCallback callback, void* userData);

TOV_C_END

#endif
