// The kernels of luma with interleaved chroma for each row.
#include "hdr/variants/names.h"

using namespace tov;

#define LAYOUT LPI422H
#define ROWS PAIRS
#define GROUP_TYPE uint16_t
// KME_CombineLPI422H_mergecombine, _mergecombine2 and _mergecombine3, also with _match or _match2:
#include "hdr/variants/light_kernels.inc"

#define TONE_NAME Tone
#define TONE ToToneWithPaleSecond
#define CURVES twoChromaCurves
// KME_CombineLPI422H_mergecombine_matchTone, _mergecombine2_matchTone, _mergecombine2_match2Tone and
// _mergecombine3_matchTone:
#include "hdr/variants/tone_kernels.inc"

// KME_CombineLPI422H_mergecombine_matchnew, _mergecombine2_matchnew, _mergecombine2_match2new and
// _mergecombine3_matchnew:
#include "hdr/variants/corrected_kernels.inc"
