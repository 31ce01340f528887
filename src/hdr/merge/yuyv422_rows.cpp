// Rows and bands of packed frames.
#include "hdr/merge/row_names.h"

using namespace tov;

#define LAYOUT YUYV422
#define ROWS PACKED
#define STAGE_REFRESH \
    { 2 }
#include "hdr/merge/row_functions.inc"

#define TONE_NAME Tone
#define TONE ToTone
#include "hdr/merge/tone_lines.inc"

// No progress is reported and no failure is possible here: the stage finishes the bands within
// rect and returns TOV_OK.
KME_STAGE_POST(YUYV422, PACKED) {
    (void)progress, (void)userData;
    finishBands<YUYV422>(*context, rect);
    return TOV_OK;
}
KME_WHOLE(YUYV422, PACKED, ) {
    const int32_t status =
        mergeWhole(*context, mergeInput<YUYV422>(*context, BAND_FRAMES_PACKED, rect, height),
                   {progress, userData}, 25, {2});
    // The context's progress moves on by the same 25 that mergeWhole was given, and only after
    // success; a failed merge leaves it where it was.
    if (status == TOV_OK) context->progress += 25;
    return status;
}
KME_TONE_BAND(YUYV422, PACKED, ToneThread, int32_t) {
    uint8_t* const* const own = context->refOutputPlanes.data();
    return code(mergeTone(*band, *context, mergeInput<YUYV422>(*context, BAND_FRAMES_PACKED, rect, height),
                          OWN_PLANES_PACKED, {progress, userData}, 75, {4, true}));
}
