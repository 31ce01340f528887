// The kernels of three planes with chroma for each row.
#include "hdr/variants/names.h"

using namespace tov;

#define LAYOUT I422H
#define ROWS PLANAR
#define GROUP_TYPE uint16_t
// KME_CombineI422H_mergecombine, _mergecombine2 and _mergecombine3, also with _match or _match2:
#include "hdr/variants/light_kernels.inc"

#define CURVES oneChromaCurve
#define TONE_NAME Tone
#define TONE ToTone
// KME_CombineI422H_mergecombine_matchTone, _mergecombine2_matchTone, _mergecombine2_match2Tone and
// _mergecombine3_matchTone:
#include "hdr/variants/tone_kernels.inc"

#undef TONE_NAME
#undef TONE
#define TONE_NAME Tone1
#define TONE ToColourfulTone
// KME_CombineI422H_mergecombine_matchTone1, _mergecombine2_matchTone1, _mergecombine2_match2Tone1 and
// _mergecombine3_matchTone1:
#include "hdr/variants/tone_kernels.inc"
