// Rows and bands of luma with interleaved chroma for two rows.
#include "hdr/variants/row_names.h"

using namespace tov;

// The names above the include must be set first, because the names and argument lists in it are
// built from LAYOUT and ROWS.
#define LAYOUT NV21NV12
#define ROWS PAIRS
// KME_CombineNV21NV12_Line, _Line2, _Line3 and _Stage2_Thread:
#include "hdr/variants/row_functions.inc"

#define TONE_LINE _LineTone
#define TONE ToTone
// KME_CombineNV21NV12_LineTone, _LineTone2 and _LineTone3:
#include "hdr/variants/tone_lines.inc"

// Progress grows by 5 only when there is a callback. An answer of 6 leaves before finishBands, so
// the merged rows then stay unfinished.
KME_STAGE_POST(KME_CombineNV21NV12_Stage_Post, PAIRS) {
    if (progress && progress(context->outcome.progress += 5, 0, userData) == 6) return TOV_OVER_TIME;
    finishBands<NV21NV12>(context->merged, rectOf(rect), context->extent.toneSplitRow);
    return TOV_OK;
}
KME_WHOLE(KME_CombineNV21NV12, PAIRS) {
    return mergeWhole(*context, mergeInput<NV21NV12>(*context, FRAME_PAIRS, rect, height),
                      {progress, userData}, 50);
}
KME_TONE_BAND(KME_CombineNV21NV12ToneThread, PAIRS, int32_t, int32_t) {
    return code(mergeToneBand(*band, *context, mergeInput<NV21NV12>(*context, FRAME_PAIRS, rect, height),
                              OWN_PAIRS(context->merged.refOutputPlanes), {progress, userData}));
}
// The finished picture is written with the frames' own pitches, as OWN_PAIRS takes pitchY and
// pitchC, so the output planes must be laid out like the input.
KME_WHOLE(KME_CombineNV21NV12Tone, PAIRS) {
    return mergeWholeTone(*context, mergeInput<NV21NV12>(*context, FRAME_PAIRS, rect, height),
                          OWN_PAIRS(context->merged.refOutputPlanes), {progress, userData}, {4});
}
