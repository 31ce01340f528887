/*
 * Turns rows of 14-bit samples into rows of 8 bits. Luma is multiplied by the gain of its pixel
 * and looked up in a table of 4096 entries; chroma is looked up alone or, in the `Line1`
 * functions, first scaled by the finished luma. Packed, paired and planar rows each have a helper
 * built on the same two loops, and the exported functions choose the helper and the table for each
 * kind of chroma. Plain ones use one table for both kinds, while those ending in `Vyr` take one of
 * the two from the context. Nothing is kept from one row to the next.
 */
#include "hdr/light/tone_lines.h"

#include <algorithm>

#include "base/numeric.h"
#include "hdr/shot/context.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {

// The shift by 12 makes a gain of 1024 the neutral one, as it brings 14 bits down to the 12 of the
// index: 8000 * 1024 >> 12 is 2000, and a gain of 2048 gives 4000. `step` applies to both rows,
// but the gain has one entry for each sample.
void toneLuma(const uint16_t* src, uint8_t* dst, int step, int count, const uint16_t* gain,
              const uint8_t* table) {
    // The product is unsigned because 65535 * 65535 still fits 32 bits that way. What the gain
    // lifts past the table takes its last entry.
    for (int x = 0; x < count; ++x)
        dst[x * step] = table[std::min(uint32_t{src[x * step]} * gain[x] >> 12, 4095u)];
}

// Two bits are dropped to get the index, so 16383 reaches the last entry, 4095. The cap matters
// only for samples above 14 bits.
void toneChroma(const uint16_t* src, uint8_t* dst, int step, int count, const uint8_t* table) {
    for (int x = 0; x < count; ++x) dst[x * step] = table[std::min(src[x * step] >> 2, 4095)];
}

namespace {

// Chroma without colour, the middle of 14 bits. `byLuma` scales the distance from it, so grey
// stays grey before the table.
constexpr int kNeutral = 8192;

/// Colours of dark pixels grow, those of bright ones fade.
uint8_t byLuma(int chroma, int luma, int factor, const uint8_t* table) {
    // The gain has 1024 as one. With a factor of 144 it is 2048 + 576 = 2624 at luma 0 and 2048 +
    // 289 = 2337 at luma 255, so dark pixels get the larger share. A larger factor widens that
    // range.
    const int gain = 2048 + (factor * (4096 - 8 * luma) >> 10);
    // A chroma of 9192 is 1000 from neutral; at a gain of 2624 that becomes 2562, so the sum is
    // 10754 and the index 2688. Clamping to 14 bits before the shift keeps the index within 0 to
    // 4095.
    return table[clampTo((gain * (chroma - kNeutral) >> 10) + kNeutral, 0, 16383) >> 2];
}

// Luma sits at every second element, and the two kinds of chroma at elements 1 and 3 of each group
// of four. The rows already begin at `start`, so only the gain is moved forward.
void tonePacked(int start, int end, const uint16_t* src, uint8_t* dst, const uint16_t* gain,
                const ToneTables& t) {
    toneLuma(src, dst, 2, end - start, gain + start, t.luma);
    // Rounded down: of five pixels the last gets its luma, but no chroma is written for it.
    const int pairs = (end - start) / 2;
    toneChroma(src + 1, dst + 1, 4, pairs, t.chroma[0]);
    toneChroma(src + 3, dst + 3, 4, pairs, t.chroma[1]);
}

// A source row and the row it becomes, both borrowed from the caller.
struct Rows {
    const uint16_t* src;
    uint8_t* dst;
};

// Both kinds of chroma share a row, so each is walked with a step of 2, the second from one
// element further on.
void tonePairs(int start, int end, Rows luma, Rows chroma, const uint16_t* gain, const ToneTables& t) {
    toneLuma(luma.src, luma.dst, 1, end - start, gain + start, t.luma);
    const int pairs = (end - start) / 2;
    toneChroma(chroma.src, chroma.dst, 2, pairs, t.chroma[0]);
    toneChroma(chroma.src + 1, chroma.dst + 1, 2, pairs, t.chroma[1]);
}

// Each kind of chroma has a row of its own with one sample for two pixels.
void tonePlanar(int start, int end, Rows luma, Rows first, Rows second, const uint16_t* gain,
                const ToneTables& t) {
    toneLuma(luma.src, luma.dst, 1, end - start, gain + start, t.luma);
    toneChroma(first.src, first.dst, 1, (end - start) / 2, t.chroma[0]);
    toneChroma(second.src, second.dst, 1, (end - start) / 2, t.chroma[1]);
}

}  // namespace
}  // namespace tov

using namespace tov;

// Rows begin at the column `start`; only the gain counts from the left edge of the picture.

void KME_TonemapYUYV422_Line(int32_t start, int32_t, int32_t end, const uint16_t* src, int32_t, uint8_t* dst,
                             const uint8_t* lumaTable, const uint8_t* chromaTable, const uint16_t* gain) {
    tonePacked(start, end, src, dst, gain, {lumaTable, {chromaTable, chromaTable}});
}
// The first kind of chroma takes the context's table and the second the caller's. The context is
// read without a check and can't be null.
void KME_TonemapYUYV422_LineVyr(const KmeExpContext* context, int32_t start, int32_t, int32_t end,
                                const uint16_t* src, int32_t, uint8_t* dst, const uint8_t* lumaTable,
                                const uint8_t* chromaTable, const uint16_t* gain) {
    tonePacked(start, end, src, dst, gain, {lumaTable, {context->tone.saturationTableB.data(), chromaTable}});
}
void KME_TonemapYUYV422_Line1(int32_t start, int32_t, int32_t end, const uint16_t* src, int32_t, uint8_t* dst,
                              const uint8_t* lumaTable, const uint8_t* chromaTable, const uint16_t* gain) {
    // The whole luma row comes first, because the chroma below is scaled by luma that is already
    // finished.
    toneLuma(src, dst, 2, end - start, gain + start, lumaTable);
    // Stops before a pixel without a partner, as a pair is needed for both chroma samples.
    for (int x = 0; x + 1 < end - start; x += 2, src += 4, dst += 4) {
        // The luma of the first pixel stands for the pair. The factors differ, so the second kind
        // of chroma depends more on brightness.
        dst[1] = byLuma(src[1], dst[0], 144, chromaTable);
        dst[3] = byLuma(src[3], dst[0], 182, chromaTable);
    }
}

void KME_TonemapNV21NV12_Line(int32_t start, int32_t, int32_t end, const uint16_t* srcLuma,
                              const uint16_t* srcChroma, int32_t, uint8_t* dstLuma, uint8_t* dstChroma,
                              const uint8_t* lumaTable, const uint8_t* chromaTable, const uint16_t* gain) {
    tonePairs(start, end, {srcLuma, dstLuma}, {srcChroma, dstChroma}, gain,
              {lumaTable, {chromaTable, chromaTable}});
}
// Tables in the same order as in packed rows: the context's for the sample stored first.
void KME_TonemapNV21NV12_LineVyr(const KmeExpContext* context, int32_t start, int32_t, int32_t end,
                                 const uint16_t* srcLuma, const uint16_t* srcChroma, int32_t,
                                 uint8_t* dstLuma, uint8_t* dstChroma, const uint8_t* lumaTable,
                                 const uint8_t* chromaTable, const uint16_t* gain) {
    tonePairs(start, end, {srcLuma, dstLuma}, {srcChroma, dstChroma}, gain,
              {lumaTable, {context->tone.saturationTableB.data(), chromaTable}});
}
// A row of this layout looks like one of NV12: luma apart, chroma in pairs at half the width.
void KME_TonemapLPI422H_Line(int32_t start, int32_t spare, int32_t end, const uint16_t* srcLuma,
                             const uint16_t* srcChroma, int32_t spare2, uint8_t* dstLuma, uint8_t* dstChroma,
                             const uint8_t* lumaTable, const uint8_t* chromaTable, const uint16_t* gain) {
    KME_TonemapNV21NV12_Line(start, spare, end, srcLuma, srcChroma, spare2, dstLuma, dstChroma, lumaTable,
                             chromaTable, gain);
}
void KME_TonemapLPI422H_LineVyr(const KmeExpContext* context, int32_t start, int32_t spare, int32_t end,
                                const uint16_t* srcLuma, const uint16_t* srcChroma, int32_t spare2,
                                uint8_t* dstLuma, uint8_t* dstChroma, const uint8_t* lumaTable,
                                const uint8_t* chromaTable, const uint16_t* gain) {
    KME_TonemapNV21NV12_LineVyr(context, start, spare, end, srcLuma, srcChroma, spare2, dstLuma, dstChroma,
                                lumaTable, chromaTable, gain);
}

void KME_TonemapI420_Line(int32_t start, int32_t, int32_t end, const uint16_t* srcLuma, const uint16_t* src1,
                          const uint16_t* src2, int32_t, uint8_t* dstLuma, uint8_t* dst1, uint8_t* dst2,
                          const uint8_t* lumaTable, const uint8_t* chromaTable, const uint16_t* gain) {
    tonePlanar(start, end, {srcLuma, dstLuma}, {src1, dst1}, {src2, dst2}, gain,
               {lumaTable, {chromaTable, chromaTable}});
}
// Here the context's table goes to the second plane, the reverse of the other `Vyr` functions.
void KME_TonemapI420_LineVyr(const KmeExpContext* context, int32_t start, int32_t, int32_t end,
                             const uint16_t* srcLuma, const uint16_t* src1, const uint16_t* src2, int32_t,
                             uint8_t* dstLuma, uint8_t* dst1, uint8_t* dst2, const uint8_t* lumaTable,
                             const uint8_t* chromaTable, const uint16_t* gain) {
    tonePlanar(start, end, {srcLuma, dstLuma}, {src1, dst1}, {src2, dst2}, gain,
               {lumaTable, {chromaTable, context->tone.saturationTableB.data()}});
}
void KME_TonemapI422H_Line(int32_t start, int32_t spare, int32_t end, const uint16_t* srcLuma,
                           const uint16_t* src1, const uint16_t* src2, int32_t spare2, uint8_t* dstLuma,
                           uint8_t* dst1, uint8_t* dst2, const uint8_t* lumaTable, const uint8_t* chromaTable,
                           const uint16_t* gain) {
    KME_TonemapI420_Line(start, spare, end, srcLuma, src1, src2, spare2, dstLuma, dst1, dst2, lumaTable,
                         chromaTable, gain);
}
// Can't be passed on to the I420 function as the plain one is, since the context's table belongs
// to the first plane here.
void KME_TonemapI422H_LineVyr(const KmeExpContext* context, int32_t start, int32_t, int32_t end,
                              const uint16_t* srcLuma, const uint16_t* src1, const uint16_t* src2, int32_t,
                              uint8_t* dstLuma, uint8_t* dst1, uint8_t* dst2, const uint8_t* lumaTable,
                              const uint8_t* chromaTable, const uint16_t* gain) {
    tonePlanar(start, end, {srcLuma, dstLuma}, {src1, dst1}, {src2, dst2}, gain,
               {lumaTable, {context->tone.saturationTableB.data(), chromaTable}});
}
void KME_TonemapI422H_Line1(int32_t start, int32_t, int32_t end, const uint16_t* srcLuma,
                            const uint16_t* src1, const uint16_t* src2, int32_t, uint8_t* dstLuma,
                            uint8_t* dst1, uint8_t* dst2, const uint8_t* lumaTable,
                            const uint8_t* chromaTable, const uint16_t* gain) {
    // Luma first, as `byLuma` reads the finished row.
    toneLuma(srcLuma, dstLuma, 1, end - start, gain + start, lumaTable);
    const int pairs = (end - start) / 2;
    for (int i = 0; i < pairs; ++i) {
        // Chroma samples 2 and 3 both read source sample 2 and the luma of pixel 4, and so cover
        // pixels 4 to 7.
        const int group = i & ~1, luma = dstLuma[2 * group];  // four pixels share their colour
        dst1[i] = byLuma(src1[group], luma, 578, chromaTable);
        dst2[i] = byLuma(src2[group], luma, 730, chromaTable);
    }
}
