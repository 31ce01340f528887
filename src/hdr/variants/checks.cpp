/*
 * Runs the check of bright places on one row of a frame and leaves the outcome in the caller's
 * 16-bit lines. Each entry point builds a view of the darkest frame from the context, describes
 * how its format stores luma and chroma, and hands both to checkBrightLines, which does the work.
 * Luma-only calls share one helper and take the valid area from that view; calls with chroma take
 * it from the context. The context is only read and nothing is kept here between calls, so a row
 * depends on its arguments alone.
 */
#include "hdr/merge/checks.h"

#include "tovalin/toolkit/hdr_merge.h"

using namespace tov;

namespace {

using Row = SampleRow<const uint8_t>;

// Built anew for each row from the extent and alignment in the context, so changes there count
// from the next call on.
DarkestView viewOf(const KmeExpContext* c) { return DarkestView::of(c->extent, c->alignment); }

// The three luma checks all end here with the same steps, so they expect their luma laid out
// alike, whatever format they are called for.
void checkLuma(const DarkestView& darkest, const int16_t* weight, int y, const uint8_t* luma, int16_t* line) {
    BrightCheck check = checkedRows(darkest, CheckWindow::shifted);
    // Neither chroma samples nor chroma lines are passed below, so this part has to be off.
    check.chroma = false;
    checkBrightLines<PlanarSteps>(darkest.valid, check, y, weight, {luma, {}}, {}, line, {});
}

// Luma at byte 0, colours at 1 and 3: the row must start at the first pixel of a pair.
Row packed(const uint8_t* row) { return {row, {row + 1, row + 3}}; }
// The first byte of a pair goes with the first chroma line, whichever colour it is. Luma may be
// null where it isn't used.
Row pairs(const uint8_t* luma, const uint8_t* chroma) { return {luma, {chroma, chroma + 1}}; }

}  // namespace

// The unnamed pointers aren't read. They give the three luma checks one signature.
void KME_CheckYTransNV21(const KmeExpContext* context, const int16_t* weight, int32_t y, const uint8_t* luma,
                         const void*, const void*, const void*, const void*, const void*, int16_t* lumaLine) {
    checkLuma(viewOf(context), weight, y, luma, lumaLine);
}
void KME_CheckYTransLPI422H(const KmeExpContext* context, const int16_t* weight, int32_t y,
                            const uint8_t* luma, const void*, const void*, const void*, const void*,
                            const void*, int16_t* lumaLine) {
    checkLuma(viewOf(context), weight, y, luma, lumaLine);
}
void KME_CheckYTransYUYV422(const KmeExpContext* context, const int16_t* weight, int32_t y,
                            const uint8_t* luma, const void*, const void*, const void*, const void*,
                            const void*, int16_t* lumaLine) {
    checkLuma(viewOf(context), weight, y, luma, lumaLine);
}

// The reference contributes only chroma; its luma is passed as null.
void KME_CheckYUVTransNV21(const KmeExpContext* context, const int16_t* weight, int32_t y,
                           const uint8_t* luma, const void*, const uint8_t* chroma, const uint8_t* refChroma,
                           const void*, const void*, int16_t* lumaLine, int16_t* chromaLine0,
                           int16_t* chromaLine1) {
    checkBrightLines<PairSteps>(context->extent.validRect, brightCheck<NV21NV12>(viewOf(context), false), y,
                                weight, pairs(luma, chroma), pairs(nullptr, refChroma), lumaLine,
                                {chromaLine0, chromaLine1});
}
// Chroma only. The luma of this format has its own call, KME_CheckYTransLPI422H.
void KME_CheckYUVTransLPI422H(const KmeExpContext* context, const int16_t* weight, int32_t y, const void*,
                              const void*, const uint8_t* chroma, const uint8_t* refChroma, const void*,
                              const void*, const void*, int16_t* chromaLine0, int16_t* chromaLine1) {
    BrightCheck check = brightCheck<LPI422H>(viewOf(context), false);
    // Both luma pointers and the luma line are null below, so luma must be switched off.
    check.luma = false;
    checkBrightLines<PairSteps>(context->extent.validRect, check, y, weight, pairs(nullptr, chroma),
                                pairs(nullptr, refChroma), nullptr, {chromaLine0, chromaLine1});
}
// Differs from KME_CheckYUVTrans only in the true that goes to brightCheck. Here the reference row
// brings its luma along, as it is packed with the chroma.
void KME_CheckYUVTransYUYV422(const KmeExpContext* context, const int16_t* weight, int32_t y,
                              const uint8_t* row, const uint8_t* refRow, const void*, const void*,
                              int16_t* lumaLine, int16_t* chromaLine0, int16_t* chromaLine1) {
    checkBrightLines<PackedSteps>(context->extent.validRect, brightCheck<YUYV422>(viewOf(context), true), y,
                                  weight, packed(row), packed(refRow), lumaLine, {chromaLine0, chromaLine1});
}
void KME_CheckYUVTrans(const KmeExpContext* context, const int16_t* weight, int32_t y, const uint8_t* row,
                       const uint8_t* refRow, const void*, const void*, int16_t* lumaLine,
                       int16_t* chromaLine0, int16_t* chromaLine1) {
    checkBrightLines<PackedSteps>(context->extent.validRect, brightCheck<YUYV422>(viewOf(context), false), y,
                                  weight, packed(row), packed(refRow), lumaLine, {chromaLine0, chromaLine1});
}
// U and V come from separate planes, so each has its own pointer for frame and reference.
void KME_CheckYUVTransI422H(const KmeExpContext* context, const int16_t* weight, int32_t y,
                            const uint8_t* luma, const void*, const uint8_t* u, const uint8_t* v,
                            const uint8_t* refU, const uint8_t* refV, const void*, const void*,
                            int16_t* lumaLine, int16_t* chromaLine0, int16_t* chromaLine1) {
    checkBrightLines<PlanarSteps>(context->extent.validRect, brightCheck<I422H>(viewOf(context), false), y,
                                  weight, {luma, {u, v}}, {nullptr, {refU, refV}}, lumaLine,
                                  {chromaLine0, chromaLine1});
}
// Takes the same pointers in the same order as the I422H call; only the format given to
// brightCheck differs.
void KME_CheckYUVTransI420(const KmeExpContext* context, const int16_t* weight, int32_t y,
                           const uint8_t* luma, const void*, const uint8_t* u, const uint8_t* v,
                           const uint8_t* refU, const uint8_t* refV, const void*, const void*,
                           int16_t* lumaLine, int16_t* chromaLine0, int16_t* chromaLine1) {
    checkBrightLines<PlanarSteps>(context->extent.validRect, brightCheck<I420>(viewOf(context), false), y,
                                  weight, {luma, {u, v}}, {nullptr, {refU, refV}}, lumaLine,
                                  {chromaLine0, chromaLine1});
}
