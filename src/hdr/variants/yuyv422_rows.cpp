// Rows and bands of packed frames.
#include "hdr/variants/row_names.h"

using namespace tov;

// The included file is compiled with these names, so they have to be defined before it.
#define LAYOUT YUYV422
#define ROWS PACKED
// KME_CombineYUYV422_Line, _Line2, _Line3 and _Stage2_Thread:
#include "hdr/variants/row_functions.inc"

// TONE_LINE is the stem of the names that the next include defines.
#define TONE_LINE _LineTone
#define TONE ToTone
// KME_CombineYUYV422_LineTone, _LineTone2 and _LineTone3:
#include "hdr/variants/tone_lines.inc"

// Reports no progress and can't fail; it finishes just the rows inside the rectangle.
KME_STAGE_POST(KME_CombineYUYV422_Stage_Post, PACKED) {
    (void)progress, (void)userData;
    finishBands<YUYV422>(context->merged, rectOf(rect), context->extent.toneSplitRow);
    return TOV_OK;
}
// The stored progress grows by 25 only after success, so a failed merge leaves it alone here.
KME_WHOLE(KME_CombineYUYV422, PACKED) {
    const int32_t status = mergeWhole(*context, mergeInput<YUYV422>(*context, FRAME_PACKED, rect, height),
                                      {progress, userData}, 25);
    if (status == TOV_OK) context->outcome.progress += 25;
    return status;
}
KME_TONE_BAND(KME_CombineYUYV422ToneThread, PACKED, int32_t) {
    return code(mergeToneBand(*band, *context, mergeInput<YUYV422>(*context, FRAME_PACKED, rect, height),
                              OWN_PACKED(context->merged.refOutputPlanes), {progress, userData}));
}
