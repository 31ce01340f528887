// Rows and bands of luma with interleaved chroma for each row.
#include "hdr/merge/row_names.h"

using namespace tov;

static constexpr Refresh kStageRefresh = {4, true};

#define LAYOUT LPI422H
#define ROWS PAIRS
#include "hdr/merge/row_functions.inc"

#define TONE_NAME Tone
#define TONE ToToneWithPaleSecond
#include "hdr/merge/tone_lines.inc"

KME_STAGE_POST(LPI422H, PAIRS) {
    // Only a callback that answers 6 stops here, before finishBands has run; without a callback
    // the stage goes straight on to it.
    if (progress && progress(context->progress, 0, userData) == 6) return TOV_OVER_TIME;
    finishBands<LPI422H>(*context, rect);
    return TOV_OK;
}
KME_TONE_BAND(LPI422H, PAIRS, 4ToneThread, int32_t) {
    // The picture goes to the context's refOutputPlanes, and code() turns the Status into the
    // number the caller gets. The last argument belongs to this entry alone: the whole-picture one
    // below passes {2}.
    return code(mergeTone(*band, *context, mergeInput<LPI422H>(*context, FRAME_PAIRS, rect, height),
                          OWN_PAIRS(context->refOutputPlanes), {progress, userData}, 75, {4, true}));
}
KME_WHOLE(LPI422H, PAIRS, Tone) {
    return mergeWholeTone(*context, mergeInput<LPI422H>(*context, FRAME_PAIRS, rect, height),
                          OWN_PAIRS(context->refOutputPlanes), {progress, userData}, {2});
}
