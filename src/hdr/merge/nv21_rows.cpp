// Rows and bands of luma with interleaved chroma for two rows.
#include "hdr/merge/row_names.h"

using namespace tov;

static constexpr Refresh kStageRefresh = {2};

#define LAYOUT NV21NV12
#define ROWS PAIRS
#include "hdr/merge/row_functions.inc"

#define TONE_NAME Tone
#define TONE ToTone
#include "hdr/merge/tone_lines.inc"

KME_STAGE_POST(NV21NV12, PAIRS) {
    // The 5 is added inside the call, so the context's progress moves only when there is a
    // callback. An answer of 6 returns before finishBands.
    if (progress && progress(context->progress += 5, 0, userData) == 6) return TOV_OVER_TIME;
    finishBands<NV21NV12>(*context, rect);
    return TOV_OK;
}
KME_WHOLE(NV21NV12, PAIRS, ) {
    // Takes no output planes, unlike the tone entries below, which write to the context's
    // refOutputPlanes.
    return mergeWhole(*context, mergeInput<NV21NV12>(*context, FRAME_PAIRS, rect, height),
                      {progress, userData}, 50, {2});
}
KME_TONE_BAND(NV21NV12, PAIRS, ToneThread, int32_t, int32_t) {
    return code(mergeTone(*band, *context, mergeInput<NV21NV12>(*context, FRAME_PAIRS, rect, height),
                          OWN_PAIRS(context->refOutputPlanes), {progress, userData}, 75, {4}));
}
KME_WHOLE(NV21NV12, PAIRS, Tone) {
    // The same frames, output planes and last argument as the band entry above, but without a band
    // or the 75.
    return mergeWholeTone(*context, mergeInput<NV21NV12>(*context, FRAME_PAIRS, rect, height),
                          OWN_PAIRS(context->refOutputPlanes), {progress, userData}, {4});
}
