// Rows and bands of three planes with chroma for two rows.
#include "hdr/variants/row_names.h"

using namespace tov;

#define LAYOUT I420
#define ROWS PLANAR
// KME_CombineI420_Line, _Line2, _Line3 and _Stage2_Thread:
#include "hdr/variants/row_functions.inc"

#define TONE_LINE _LineTone
#define TONE ToTone
// KME_CombineI420_LineTone, _LineTone2 and _LineTone3:
#include "hdr/variants/tone_lines.inc"

KME_STAGE_POST(KME_CombineI420_Stage_Post, PLANAR) {
    if (progress && progress(context->outcome.progress, 0, userData) == 6) return TOV_OVER_TIME;
    finishBands<I420>(context->merged, rectOf(rect), context->extent.toneSplitRow);
    return TOV_OK;
}
KME_WHOLE(KME_CombineI420, PLANAR) {
    return mergeWhole(*context, mergeInput<I420>(*context, FRAME_PLANAR, rect, height), {progress, userData},
                      50);
}
KME_TONE_BAND(KME_CombineI420ToneThread, PLANAR, int32_t) {
    return code(mergeToneBand(*band, *context, mergeInput<I420>(*context, FRAME_PLANAR, rect, height),
                              OWN_PLANAR(context->merged.refOutputPlanes), {progress, userData}));
}
