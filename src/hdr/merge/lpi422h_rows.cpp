// Rows and bands of luma with interleaved chroma for each row.
#include "hdr/merge/row_names.h"

using namespace tov;

#define LAYOUT LPI422H
#define ROWS PAIRS
#define STAGE_REFRESH \
    { 4, true }
#include "hdr/merge/row_functions.inc"

#define TONE_NAME Tone
#define TONE ToToneWithPaleSecond
#include "hdr/merge/tone_lines.inc"

KME_STAGE_POST(LPI422H, PAIRS) {
    if (progress && progress(context->progress, 0, userData) == 6) return TOV_OVER_TIME;
    finishBands<LPI422H>(*context, rect);
    return TOV_OK;
}
KME_TONE_BAND(LPI422H, PAIRS, 4ToneThread, int32_t) {
    uint8_t* const* const own = context->refOutputPlanes.data();
    return code(mergeTone(*band, *context, mergeInput<LPI422H>(*context, BAND_FRAMES_PAIRS, rect, height),
                          OWN_PLANES_PAIRS, {progress, userData}, 75, {4, true}));
}
KME_WHOLE(LPI422H, PAIRS, Tone) {
    uint8_t* const* const own = context->refOutputPlanes.data();
    return mergeWholeTone(*context, mergeInput<LPI422H>(*context, BAND_FRAMES_PAIRS, rect, height),
                          OWN_PLANES_PAIRS, {progress, userData}, {2});
}
