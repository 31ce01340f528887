// Rows and bands of luma with interleaved chroma for each row.
#include "hdr/variants/row_names.h"

using namespace tov;

#define LAYOUT LPI422H
#define ROWS PAIRS
// KME_CombineLPI422H_Line, _Line2, _Line3 and _Stage2_Thread:
#include "hdr/variants/row_functions.inc"

// The same tone that this layout's tone kernels are built with.
#define TONE_LINE _LineTone
#define TONE ToToneWithPaleSecond
// KME_CombineLPI422H_LineTone, _LineTone2 and _LineTone3:
#include "hdr/variants/tone_lines.inc"

KME_STAGE_POST(KME_CombineLPI422H_Stage_Post, PAIRS) {
    // The callback is asked before finishBands runs, so a stop leaves the merged planes as the
    // bands left them.
    if (progress && progress(context->outcome.progress, 0, userData) == 6) return TOV_OVER_TIME;
    finishBands<LPI422H>(context->merged, rectOf(rect), context->extent.toneSplitRow);
    return TOV_OK;
}
// Handles one band of rows and passes the callback on; the status of the merge is turned into the
// exported integer code.
KME_TONE_BAND(KME_CombineLPI422H4ToneThread, PAIRS, int32_t) {
    return code(mergeToneBand(*band, *context, mergeInput<LPI422H>(*context, FRAME_PAIRS, rect, height),
                              OWN_PAIRS(context->merged.refOutputPlanes), {progress, userData}));
}
// Takes the whole job in one call instead of a given band, with the same input and output planes
// as the band function above.
KME_WHOLE(KME_CombineLPI422HTone, PAIRS) {
    return mergeWholeTone(*context, mergeInput<LPI422H>(*context, FRAME_PAIRS, rect, height),
                          OWN_PAIRS(context->merged.refOutputPlanes), {progress, userData}, {2});
}
