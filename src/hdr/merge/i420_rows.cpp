// Rows and bands of three planes with chroma for two rows.
#include "hdr/merge/row_names.h"

using namespace tov;

static constexpr Refresh kStageRefresh = {2};

#define LAYOUT I420
#define ROWS PLANAR
#include "hdr/merge/row_functions.inc"

#define TONE_NAME Tone
#define TONE ToTone
#include "hdr/merge/tone_lines.inc"

KME_STAGE_POST(I420, PLANAR) {
    // The callback is asked once, before any band is finished. An answer of 6 ends the call there;
    // without a callback the bands are finished straight away.
    if (progress && progress(context->progress, 0, userData) == 6) return TOV_OVER_TIME;
    finishBands<I420>(*context, rect);
    return TOV_OK;
}
KME_WHOLE(I420, PLANAR, ) {
    return mergeWhole(*context, mergeInput<I420>(*context, FRAME_PLANAR, rect, height), {progress, userData},
                      50, {2});
}
KME_TONE_BAND(I420, PLANAR, ToneThread, int32_t) {
    // Input is put together as for the whole merge above, but the planes of `refOutputPlanes` are
    // handed over with it.
    return code(mergeTone(*band, *context, mergeInput<I420>(*context, FRAME_PLANAR, rect, height),
                          OWN_PLANAR(context->refOutputPlanes), {progress, userData}, 75, {4, true}));
}
