/*
 * What rows of full-size frames are merged with, a stretch at a time: lines of weights and corrections, other
 * frames moved onto the reference, and the merge of their pixels. hdr_merge.h has the rows and bands that
 * call this.
 *
 * "First" is the darkest frame, "second" the brightest; the reference gives the picture its geometry. Rows
 * begin at the first column that a call handles; lines have a value for every column of the picture. Columns
 * are handled in fours, so rows and lines need room for three more. Nothing here checks its pointers.
 *
 * Layouts come in families of functions that differ in their rows alone:
 *
 *     NV21NV12, LPI422H   luma, and chroma in pairs in either order; one or two rows to a row of chroma
 *     I420, I422H         luma, U and V
 *     YUYV422             one row of Y, U, Y, V
 *
 * So each kind of function is described once, by a macro with its arguments; below that stand the functions.
 */
#ifndef TOVALIN_HDR_MERGE_KERNELS_H
#define TOVALIN_HDR_MERGE_KERNELS_H

#include "tovalin/hdr_frames.h"

TOV_C_BEGIN

/* ---- lines between the nodes of a grid ---- */

/* Columns x0 to x1 - 1 of a line from a grid with a border of one cell. `row` and `phase` are those of the
 * row: (y + 4) / 8 and its remainder for cells of 8 x 8 pixels. The second pair reads the row below the last
 * one, too, and takes the grid `offset` columns further left. They return `line`. */
TOV_API int16_t* KME_BlendingImage_Line_calc_block_Int16(int16_t* line, int32_t x0, int32_t x1, int32_t row,
                                                         const int16_t* grid, int32_t stride, int32_t rows,
                                                         int32_t phase);
TOV_API int32_t* KME_BlendingImage_Line_calc_block_Int32(int32_t* line, int32_t x0, int32_t x1, int32_t row,
                                                         const int32_t* grid, int32_t stride, int32_t rows,
                                                         int32_t phase);
TOV_API int16_t* KME_BlendingImage_Line_calc_block_Int16_offset(int16_t* line, int32_t x0, int32_t x1,
                                                                int32_t row, const int16_t* grid,
                                                                int32_t stride, int32_t, int32_t phase,
                                                                int32_t offset);
TOV_API int32_t* KME_BlendingImage_Line_calc_block_Int32_offset(int32_t* line, int32_t x0, int32_t x1,
                                                                int32_t row, const int32_t* grid,
                                                                int32_t stride, int32_t, int32_t phase,
                                                                int32_t offset);

/* The same for cells of 32 x 32 pixels. The first two are one function. The others also find out where the
 * line is zero: `positions` receives x0, each column where zero turns into something or back, and x1. The
 * last one writes the first of every four values only. */
TOV_API uint16_t* KME_BlendingImageYUYVOptInterleave_Line_calc_ydata(uint16_t* line, int32_t x0, int32_t x1,
                                                                     int32_t row, const int16_t* grid,
                                                                     int32_t stride, int32_t phase);
TOV_API uint16_t* KME_BlendingImageYUYVOptInterleave_Line_calc_combineblock(uint16_t* line, int32_t x0,
                                                                            int32_t x1, int32_t row,
                                                                            const int16_t* grid,
                                                                            int32_t stride, int32_t phase);
TOV_API uint16_t* KME_BlendingImageInterleave_Line_calc_check_combineblock(
    uint16_t* line, int32_t x0, int32_t x1, int32_t row, const int16_t* grid, int32_t stride, int32_t phase,
    uint32_t* allZero, uint32_t* positions, int32_t* count);
TOV_API void KME_BlendingImageYUYVOptInterleave_Line_calc_check_combineblock(uint16_t* line, int32_t x0,
                                                                             int32_t x1, int32_t row,
                                                                             const int16_t* grid,
                                                                             int32_t stride, int32_t phase,
                                                                             uint32_t* allZero);
/* From a map without a border, whose cells are 2^shift columns wide and begin with their value. */
TOV_API void UpscaleCalLine16s_Special(int16_t* line, int32_t x0, int32_t x1, int32_t row, int32_t phase,
                                       const int16_t* map, int32_t width, int32_t height, int32_t pitch,
                                       int32_t shift, uint32_t* allZero, uint32_t* positions, int32_t* count);
/* How many bits n - 1 has. */
TOV_API uint32_t KME_ShiftBitSize(int32_t n);

/* ---- other frames, moved onto the reference ---- */

/* Columns x0 to x1 - 1 of row y, read at (x - dispX, y - dispY), in 1/65536 pixel, into a group buffer: 32
 * bytes for four columns, 16 of each other frame, of which one is written. Only what lies left of limitX and
 * above limitY is read. `..._x0` takes whole pixels, and beyond the edges the reference's rows as bright as
 * the frame;
 * `..._x` goes between pixels, and adds the steps after each four columns. */
#define KME_SAMPLER(name, way, frames, reference)                                                 \
    void name(const KmeExpContext*, int32_t limitX, int32_t limitY, int32_t dispX, int32_t dispY, \
              KME_STEPS_##way, int32_t x0, int32_t y, int32_t x1, KME_PITCHED_##frames,           \
              KME_UNMOVED_##reference uint16_t* out)
#define KME_STEPS_x0 int32_t, int32_t
#define KME_STEPS_x int32_t stepX, int32_t stepY
#define KME_PITCHED_PLANAR                                                                    \
    int32_t pitchY, int32_t pitchU, int32_t pitchV, const uint8_t *srcY, const uint8_t *srcU, \
        const uint8_t *srcV
#define KME_PITCHED_PAIRS int32_t pitch, const uint8_t *srcY, const uint8_t *srcC
#define KME_PITCHED_PACKED int32_t pitch, const uint8_t *src
#define KME_UNMOVED_PLANAR const uint8_t *refY, const void *, const void *,
#define KME_UNMOVED_PAIRS const uint8_t *refY, const void *,
#define KME_UNMOVED_PACKED const uint8_t *ref,
#define KME_UNMOVED_UNREAD_PLANAR const void*, const void*, const void*,
#define KME_UNMOVED_UNREAD_PAIRS const void*, const void*,
#define KME_UNMOVED_UNREAD_PACKED
TOV_API KME_SAMPLER(KME_BlendingImageYUVI420PInterleave_Line_256_x0, x0, PLANAR, PLANAR);
TOV_API KME_SAMPLER(KME_BlendingImageYUVI420PInterleave_Line_256_x, x, PLANAR, UNREAD_PLANAR);
TOV_API KME_SAMPLER(KME_BlendingImageYUVI422HInterleave_Line_256_x0, x0, PLANAR, PLANAR);
TOV_API KME_SAMPLER(KME_BlendingImageYUVI422HInterleave_Line_256_x, x, PLANAR, UNREAD_PLANAR);
TOV_API KME_SAMPLER(KME_BlendingImageNV21NV12Interleave_Line_256_x0, x0, PAIRS, PAIRS);
TOV_API KME_SAMPLER(KME_BlendingImageNV21NV12Interleave_Line_256_x, x, PAIRS, UNREAD_PAIRS);
TOV_API KME_SAMPLER(KME_BlendingImageLPI422HInterleave_Line_256_x0, x0, PAIRS, PAIRS);
TOV_API KME_SAMPLER(KME_BlendingImageLPI422HInterleave_Line_256_x, x, PAIRS, UNREAD_PAIRS);
TOV_API KME_SAMPLER(KME_BlendingImageYUYV422Interleave_Line_256_x0, x0, PACKED, PACKED);
TOV_API KME_SAMPLER(KME_BlendingImageYUYV422Interleave_Line_256_x, x, PACKED, UNREAD_PACKED);

/* ---- merging a stretch of a row ---- */

/* Rows, from column x0 on. */
#define KME_FROM_PAIRS const uint8_t *refY, const uint8_t *refC
#define KME_FROM_PLANAR const uint8_t *refY, const uint8_t *refU, const uint8_t *refV
#define KME_FROM_PACKED const uint8_t* ref
#define KME_TO_PAIRS(type) type *outY, type *outC
#define KME_TO_PLANAR(type) type *outY, type *outU, type *outV
#define KME_TO_PACKED(type) type* out
/* The same where all frames take part: one more argument that isn't read. */
#define KME_ALL_FROM_PAIRS int32_t, KME_FROM_PAIRS
#define KME_ALL_FROM_PLANAR KME_FROM_PLANAR
#define KME_ALL_FROM_PACKED KME_FROM_PACKED
/* 4096 bytes each: levels and colours, in 12 bits, of the finished picture. */
#define KME_CURVES_NV21NV12 const uint8_t *lumaCurve, const uint8_t *chromaCurve
#define KME_CURVES_LPI422H                                                           \
    KME_CURVES_NV21NV12 /* 8192 bytes of chroma: those of the second kind come first \
                         */
#define KME_CURVES_YUYV422 KME_CURVES_NV21NV12
#define KME_CURVES_I420 KME_CURVES_NV21NV12
#define KME_CURVES_I422H const uint8_t *lumaCurve, const void *, const uint8_t *chromaCurve

/* Into 16 bits: luma as light, 64 times the chroma. `tables` are those of the context: light by level of the
 * first, the second and the reference frame, 256 entries each, then 256 weights by level and reciprocals.
 * Light is the tables' times 2^(2 - shift). `w0`, `w1` and `w2` are weight lines of the reference, the first
 * and the second frame; `state` carries the other frames' last weights and the reference's from call to call,
 * and begins with 0, 0, 32768, or 0, 32768 for one frame.
 *
 * Without "match" tables are taken at their word. A single frame's group buffer begins with its own samples,
 * and `frameTable` is 0 for the first frame, 256 for the second. NV21NV12 takes groups of 16 bytes here. */
#define KME_MERGE(name, rows, groupType)                                                                   \
    void name(int32_t x0, int32_t, int32_t x1, KME_ALL_FROM_##rows, const uint16_t* tables, int32_t shift, \
              KME_TO_##rows(uint16_t), const groupType* groups, const void*, const int16_t* w0,            \
              const int16_t* w1, const int16_t* w2, uint32_t* state)
TOV_API KME_MERGE(KME_CombineNV21NV12_mergecombine, PAIRS, uint8_t);
TOV_API KME_MERGE(KME_CombineLPI422H_mergecombine, PAIRS, uint16_t);
TOV_API KME_MERGE(KME_CombineYUYV422_mergecombine, PACKED, uint16_t);
TOV_API KME_MERGE(KME_CombineI420_mergecombine, PLANAR, uint16_t);
TOV_API KME_MERGE(KME_CombineI422H_mergecombine, PLANAR, uint16_t);

#define KME_MERGE_ONE(name, rows, groupType)                                                           \
    void name(int32_t x0, int32_t, int32_t x1, KME_FROM_##rows, const uint16_t* tables, int32_t shift, \
              KME_TO_##rows(uint16_t), const groupType* groups, const void*, const int16_t* w0,        \
              const int16_t* w, int32_t frameTable, uint32_t* state)
TOV_API KME_MERGE_ONE(KME_CombineNV21NV12_mergecombine2, PAIRS, uint8_t);
TOV_API KME_MERGE_ONE(KME_CombineLPI422H_mergecombine2, PAIRS, uint16_t);
TOV_API KME_MERGE_ONE(KME_CombineYUYV422_mergecombine2, PACKED, uint16_t);
TOV_API KME_MERGE_ONE(KME_CombineI420_mergecombine2, PLANAR, uint16_t);
TOV_API KME_MERGE_ONE(KME_CombineI422H_mergecombine2, PLANAR, uint16_t);

#define KME_MERGE_NONE(name, rows)                                                              \
    void name(int32_t x0, int32_t, int32_t x1, KME_FROM_##rows, const uint16_t* referenceLight, \
              int32_t shift, KME_TO_##rows(uint16_t))
TOV_API KME_MERGE_NONE(KME_CombineNV21NV12_mergecombine3, PAIRS);
TOV_API KME_MERGE_NONE(KME_CombineLPI422H_mergecombine3, PAIRS);
TOV_API KME_MERGE_NONE(KME_CombineYUYV422_mergecombine3, PACKED);
TOV_API KME_MERGE_NONE(KME_CombineI420_mergecombine3, PLANAR);
TOV_API KME_MERGE_NONE(KME_CombineI422H_mergecombine3, PLANAR);

/* With "match" the first frame's dark levels (below 33) and the reference's bright ones (from 192 on) are
 * corrected by lines of their own, dLow and dHigh, d0 and d1 for the chroma of bright places, and `match`
 * tells a quarter of the light of the corrected level. `b` says how far bright corrections count, 0 to 256.
 * "match2" takes the second frame in place of the first. */
#define KME_BRIGHT_LINES const int16_t *dHigh, const int16_t *d0, const int16_t *d1
#define KME_MATCH(name, rows)                                                                              \
    void name(int32_t x0, int32_t, int32_t x1, KME_ALL_FROM_##rows, const uint16_t* tables, int32_t shift, \
              KME_TO_##rows(uint16_t), const uint16_t* groups, const int16_t* dLow, KME_BRIGHT_LINES,      \
              const int16_t* w0, const int16_t* w1, const int16_t* w2, const int16_t* b, uint32_t* state,  \
              const uint16_t* match)
TOV_API KME_MATCH(KME_CombineNV21NV12_mergecombine_match, PAIRS);
TOV_API KME_MATCH(KME_CombineLPI422H_mergecombine_match, PAIRS);
TOV_API KME_MATCH(KME_CombineYUYV422_mergecombine_match, PACKED);
TOV_API KME_MATCH(KME_CombineI420_mergecombine_match, PLANAR);
TOV_API KME_MATCH(KME_CombineI422H_mergecombine_match, PLANAR);

#define KME_MATCH_FIRST(name, rows)                                                                    \
    void name(int32_t x0, int32_t, int32_t x1, KME_FROM_##rows, const uint16_t* tables, int32_t shift, \
              KME_TO_##rows(uint16_t), const uint16_t* groups, const int16_t* dLow, KME_BRIGHT_LINES,  \
              const int16_t* w0, const int16_t* w1, const int16_t* b, int32_t, uint32_t* state,        \
              const uint16_t* match)
TOV_API KME_MATCH_FIRST(KME_CombineNV21NV12_mergecombine2_match, PAIRS);
TOV_API KME_MATCH_FIRST(KME_CombineLPI422H_mergecombine2_match, PAIRS);
TOV_API KME_MATCH_FIRST(KME_CombineYUYV422_mergecombine2_match, PACKED);
TOV_API KME_MATCH_FIRST(KME_CombineI420_mergecombine2_match, PLANAR);
TOV_API KME_MATCH_FIRST(KME_CombineI422H_mergecombine2_match, PLANAR);

#define KME_MATCH_SECOND(name, rows)                                                                   \
    void name(int32_t x0, int32_t, int32_t x1, KME_FROM_##rows, const uint16_t* tables, int32_t shift, \
              KME_TO_##rows(uint16_t), const uint16_t* groups, const void*, const int16_t* dHigh,      \
              const void*, const void*, const int16_t* w0, const int16_t* w2, const void*,             \
              int32_t frameTable, uint32_t* state, const uint16_t* match)
TOV_API KME_MATCH_SECOND(KME_CombineNV21NV12_mergecombine2_match2, PAIRS);
TOV_API KME_MATCH_SECOND(KME_CombineLPI422H_mergecombine2_match2, PAIRS);
TOV_API KME_MATCH_SECOND(KME_CombineYUYV422_mergecombine2_match2, PACKED);
TOV_API KME_MATCH_SECOND(KME_CombineI420_mergecombine2_match2, PLANAR);
TOV_API KME_MATCH_SECOND(KME_CombineI422H_mergecombine2_match2, PLANAR);

#define KME_MATCH_NONE(name, rows)                                                              \
    void name(int32_t x0, int32_t, int32_t x1, KME_FROM_##rows, const uint16_t* referenceLight, \
              int32_t shift, KME_TO_##rows(uint16_t), KME_BRIGHT_LINES, const int16_t* b,       \
              const uint16_t* match)
TOV_API KME_MATCH_NONE(KME_CombineNV21NV12_mergecombine3_match, PAIRS);
TOV_API KME_MATCH_NONE(KME_CombineLPI422H_mergecombine3_match, PAIRS);
TOV_API KME_MATCH_NONE(KME_CombineYUYV422_mergecombine3_match, PACKED);
TOV_API KME_MATCH_NONE(KME_CombineI420_mergecombine3_match, PLANAR);
TOV_API KME_MATCH_NONE(KME_CombineI422H_mergecombine3_match, PLANAR);

/* The same through a gain for each column, in 1/1024 from x0 on, and two curves, into 8 bits. The second
 * frame of LPI422H gives paler colours. "Tone1" strengthens colours, most in the shadows. */
#define KME_TONE(name, layout, rows)                                                                   \
    void name(int32_t x0, int32_t, int32_t x1, KME_FROM_##rows, const uint16_t* tables, int32_t shift, \
              const uint16_t* groups, const int16_t* dLow, KME_BRIGHT_LINES, const int16_t* w0,        \
              const int16_t* w1, const int16_t* w2, const int16_t* b, uint32_t* state,                 \
              const uint16_t* match, const uint16_t* gain, KME_CURVES_##layout, KME_TO_##rows(uint8_t))
TOV_API KME_TONE(KME_CombineNV21NV12_mergecombine_matchTone, NV21NV12, PAIRS);
TOV_API KME_TONE(KME_CombineLPI422H_mergecombine_matchTone, LPI422H, PAIRS);
TOV_API KME_TONE(KME_CombineYUYV422_mergecombine_matchTone, YUYV422, PACKED);
TOV_API KME_TONE(KME_CombineI420_mergecombine_matchTone, I420, PLANAR);
TOV_API KME_TONE(KME_CombineI422H_mergecombine_matchTone, I422H, PLANAR);
TOV_API KME_TONE(KME_CombineI422H_mergecombine_matchTone1, I422H, PLANAR);

#define KME_TONE_FIRST(name, layout, rows)                                                             \
    void name(int32_t x0, int32_t, int32_t x1, KME_FROM_##rows, const uint16_t* tables, int32_t shift, \
              const uint16_t* groups, const int16_t* dLow, KME_BRIGHT_LINES, const int16_t* w0,        \
              const int16_t* w1, const int16_t* b, int32_t, uint32_t* state, const uint16_t* match,    \
              const uint16_t* gain, KME_CURVES_##layout, KME_TO_##rows(uint8_t))
TOV_API KME_TONE_FIRST(KME_CombineNV21NV12_mergecombine2_matchTone, NV21NV12, PAIRS);
TOV_API KME_TONE_FIRST(KME_CombineLPI422H_mergecombine2_matchTone, LPI422H, PAIRS);
TOV_API KME_TONE_FIRST(KME_CombineYUYV422_mergecombine2_matchTone, YUYV422, PACKED);
TOV_API KME_TONE_FIRST(KME_CombineI420_mergecombine2_matchTone, I420, PLANAR);
TOV_API KME_TONE_FIRST(KME_CombineI422H_mergecombine2_matchTone, I422H, PLANAR);
TOV_API KME_TONE_FIRST(KME_CombineI422H_mergecombine2_matchTone1, I422H, PLANAR);

#define KME_TONE_SECOND(name, layout, rows)                                                            \
    void name(int32_t x0, int32_t, int32_t x1, KME_FROM_##rows, const uint16_t* tables, int32_t shift, \
              const uint16_t* groups, const void*, const int16_t* dHigh, const void*, const void*,     \
              const int16_t* w0, const int16_t* w2, const void*, int32_t frameTable, uint32_t* state,  \
              const uint16_t* match, const uint16_t* gain, KME_CURVES_##layout, KME_TO_##rows(uint8_t))
TOV_API KME_TONE_SECOND(KME_CombineNV21NV12_mergecombine2_match2Tone, NV21NV12, PAIRS);
TOV_API KME_TONE_SECOND(KME_CombineLPI422H_mergecombine2_match2Tone, LPI422H, PAIRS);
TOV_API KME_TONE_SECOND(KME_CombineYUYV422_mergecombine2_match2Tone, YUYV422, PACKED);
TOV_API KME_TONE_SECOND(KME_CombineI420_mergecombine2_match2Tone, I420, PLANAR);
TOV_API KME_TONE_SECOND(KME_CombineI422H_mergecombine2_match2Tone, I422H, PLANAR);
TOV_API KME_TONE_SECOND(KME_CombineI422H_mergecombine2_match2Tone1, I422H, PLANAR);

#define KME_TONE_NONE(name, layout, rows)                                                       \
    void name(int32_t x0, int32_t, int32_t x1, KME_FROM_##rows, const uint16_t* referenceLight, \
              int32_t shift, KME_BRIGHT_LINES, const int16_t* b, const uint16_t* match,         \
              const uint16_t* gain, KME_CURVES_##layout, KME_TO_##rows(uint8_t))
TOV_API KME_TONE_NONE(KME_CombineNV21NV12_mergecombine3_matchTone, NV21NV12, PAIRS);
TOV_API KME_TONE_NONE(KME_CombineLPI422H_mergecombine3_matchTone, LPI422H, PAIRS);
TOV_API KME_TONE_NONE(KME_CombineYUYV422_mergecombine3_matchTone, YUYV422, PACKED);
TOV_API KME_TONE_NONE(KME_CombineI420_mergecombine3_matchTone, I420, PLANAR);
TOV_API KME_TONE_NONE(KME_CombineI422H_mergecombine3_matchTone, I422H, PLANAR);
TOV_API KME_TONE_NONE(KME_CombineI422H_mergecombine3_matchTone1, I422H, PLANAR);

/* Lines that correct levels and colours of each frame before they are merged: luma (256 too large), the first
 * and the second sample of a chroma pair; of the reference, the first and the second frame. */
#define KME_CORRECT_REFERENCE const int16_t *luma0, const int16_t *firstC0, const int16_t *secondC0
#define KME_CORRECT_ONE                                                                         \
    const int16_t *luma0, const int16_t *luma1, const int16_t *firstC0, const int16_t *firstC1, \
        const int16_t *secondC0, const int16_t *secondC1
#define KME_CORRECT_ALL                                                                                   \
    const int16_t *luma0, const int16_t *luma1, const int16_t *luma2, const int16_t *firstC0,             \
        const int16_t *firstC1, const int16_t *firstC2, const int16_t *secondC0, const int16_t *secondC1, \
        const int16_t *secondC2

/* The mean of corrected levels is the picture: NV21NV12 and I420. Weights are of 256; with one frame `w` is
 * that frame's, but the reference's for the second frame of NV21NV12. Odd `flags`: luma only. Of NV21NV12 the
 * reference's luma comes as a line, and only "front" takes lumaCurve. */
#define KME_LEVELS_NV21NV12 const int16_t *refLuma, const uint8_t *refC
#define KME_LEVELS_I420 KME_FROM_PLANAR
#define KME_LEVEL_MERGE(name, layout, rows)                                                       \
    void name(int32_t x0, int32_t flags, int32_t x1, KME_LEVELS_##layout, const uint16_t* groups, \
              const int16_t* w1, const int16_t* w2, KME_CORRECT_ALL, const uint8_t* lumaCurve,    \
              const uint8_t* chromaCurve, KME_TO_##rows(uint8_t), uint32_t* state)
TOV_API KME_LEVEL_MERGE(KME_CombineNV21NV12_mergecombine_matchnew, NV21NV12, PAIRS);
TOV_API KME_LEVEL_MERGE(KME_CombineI420_mergecombine_matchnew, I420, PLANAR);

#define KME_LEVEL_MERGE_ONE(name, layout, rows)                                                        \
    void name(int32_t x0, int32_t flags, int32_t x1, KME_LEVELS_##layout, const uint16_t* groups,      \
              const int16_t* w, KME_CORRECT_ONE, const uint8_t* lumaCurve, const uint8_t* chromaCurve, \
              KME_TO_##rows(uint8_t), uint32_t* state)
TOV_API KME_LEVEL_MERGE_ONE(KME_CombineNV21NV12_mergecombine2_matchnew, NV21NV12, PAIRS);
TOV_API KME_LEVEL_MERGE_ONE(KME_CombineI420_mergecombine2_matchnew, I420, PLANAR);
TOV_API KME_LEVEL_MERGE_ONE(KME_CombineNV21NV12_mergecombine2_matchnew_front, NV21NV12, PAIRS);
TOV_API KME_LEVEL_MERGE_ONE(KME_CombineNV21NV12_mergecombine2_match2new, NV21NV12, PAIRS);
TOV_API KME_LEVEL_MERGE_ONE(KME_CombineI420_mergecombine2_match2new, I420, PLANAR);

#define KME_LEVEL_MERGE_NONE(name, layout, rows)                                                 \
    void name(int32_t x0, int32_t flags, int32_t x1, KME_LEVELS_##layout, KME_CORRECT_REFERENCE, \
              const uint8_t* lumaCurve, const uint8_t* chromaCurve, KME_TO_##rows(uint8_t))
TOV_API KME_LEVEL_MERGE_NONE(KME_CombineNV21NV12_mergecombine3_matchnew, NV21NV12, PAIRS);
TOV_API KME_LEVEL_MERGE_NONE(KME_CombineI420_mergecombine3_matchnew, I420, PLANAR);

/* The light of corrected levels is merged: LPI422H and YUYV422. */
#define KME_LIGHT_MERGE(name, rows)                                                                    \
    void name(int32_t x0, int32_t, int32_t x1, KME_FROM_##rows, const uint16_t* tables, int32_t shift, \
              const uint16_t* groups, const int16_t* w0, const int16_t* w1, const int16_t* w2,         \
              KME_CORRECT_ALL, uint32_t* state, const uint16_t* gain, const uint8_t* lumaCurve,        \
              const uint8_t* chromaCurve, KME_TO_##rows(uint8_t))
TOV_API KME_LIGHT_MERGE(KME_CombineLPI422H_mergecombine_matchnew, PAIRS);
TOV_API KME_LIGHT_MERGE(KME_CombineYUYV422_mergecombine_matchnew, PACKED);

#define KME_LIGHT_MERGE_ONE(name, rows)                                                                      \
    void name(int32_t x0, int32_t, int32_t x1, KME_FROM_##rows, const uint16_t* tables, int32_t shift,       \
              const uint16_t* groups, const int16_t* w0, const int16_t* w, KME_CORRECT_ONE, uint32_t* state, \
              const uint16_t* gain, const uint8_t* lumaCurve, const uint8_t* chromaCurve,                    \
              KME_TO_##rows(uint8_t))
TOV_API KME_LIGHT_MERGE_ONE(KME_CombineLPI422H_mergecombine2_matchnew, PAIRS);
TOV_API KME_LIGHT_MERGE_ONE(KME_CombineYUYV422_mergecombine2_matchnew, PACKED);
TOV_API KME_LIGHT_MERGE_ONE(KME_CombineLPI422H_mergecombine2_match2new, PAIRS);
TOV_API KME_LIGHT_MERGE_ONE(KME_CombineYUYV422_mergecombine2_match2new, PACKED);

#define KME_LIGHT_MERGE_NONE(name, rows)                                                               \
    void name(int32_t x0, int32_t, int32_t x1, KME_FROM_##rows, const uint16_t* tables, int32_t shift, \
              KME_CORRECT_REFERENCE, const uint16_t* gain, const uint8_t* lumaCurve,                   \
              const uint8_t* chromaCurve, KME_TO_##rows(uint8_t))
TOV_API KME_LIGHT_MERGE_NONE(KME_CombineLPI422H_mergecombine3_matchnew, PAIRS);
TOV_API KME_LIGHT_MERGE_NONE(KME_CombineYUYV422_mergecombine3_matchnew, PACKED);

TOV_C_END

#endif
