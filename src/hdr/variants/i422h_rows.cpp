// Rows and bands of three planes with chroma for each row.
#include "hdr/variants/row_names.h"

using namespace tov;

#define LAYOUT I422H
#define ROWS PLANAR
// KME_CombineI422H_Line, _Line2, _Line3 and _Stage2_Thread:
#include "hdr/variants/row_functions.inc"

#define TONE_LINE _LineTone
#define TONE ToTone
// KME_CombineI422H_LineTone, _LineTone2 and _LineTone3:
#include "hdr/variants/tone_lines.inc"

#undef TONE_LINE
#undef TONE
// The same include is expanded a second time for another tone, so both macros had to be undefined
// first; the new line name keeps the functions from clashing with the first set.
#define TONE_LINE _LineToneVyr
#define TONE ToColourfulTone
// KME_CombineI422H_LineToneVyr, _LineToneVyr2 and _LineToneVyr3:
#include "hdr/variants/tone_lines.inc"

KME_STAGE_POST(KME_CombineI422H_Stage_Post, PLANAR) {
    // A callback result of 6 ends the call before the bands are touched; without a callback the
    // work goes ahead.
    if (progress && progress(context->outcome.progress, 0, userData) == 6) return TOV_OVER_TIME;
    finishBands<I422H>(context->merged, rectOf(rect), context->extent.toneSplitRow);
    return TOV_OK;
}
// The toned result goes to the reference output planes held in the context, not to planes passed
// separately.
KME_WHOLE(KME_CombineI422HTone, PLANAR) {
    return mergeWholeTone(*context, mergeInput<I422H>(*context, FRAME_PLANAR, rect, height),
                          OWN_PLANAR(context->merged.refOutputPlanes), {progress, userData}, {2});
}

// Merges one band with tone. It hands on an empty progress argument, so unlike the whole-frame
// call above it passes no callback that could report or stop the work.
int32_t KME_CombineI422H_StageTone2_Thread(const KmeBandRange* band, KmeExpContext* context,
                                           const uint8_t* const* planesY, int32_t, KME_BAND_FRAMES_PLANAR,
                                           const int32_t* rect) {
    return code(mergeToneBand(*band, *context, mergeInput<I422H>(*context, FRAME_PLANAR, rect, height),
                              OWN_PLANAR(context->merged.refOutputPlanes), {}));
}
