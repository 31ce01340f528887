// The kernels of packed rows.
#include "hdr/variants/names.h"

using namespace tov;

#define LAYOUT YUYV422
#define ROWS PACKED
#define GROUP_TYPE uint16_t
// KME_CombineYUYV422_mergecombine, _mergecombine2 and _mergecombine3, also with _match or _match2:
#include "hdr/variants/light_kernels.inc"

#define TONE_NAME Tone
#define TONE ToTone
#define CURVES oneChromaCurve
// KME_CombineYUYV422_mergecombine_matchTone, _mergecombine2_matchTone, _mergecombine2_match2Tone and
// _mergecombine3_matchTone:
#include "hdr/variants/tone_kernels.inc"

// KME_CombineYUYV422_mergecombine_matchnew, _mergecombine2_matchnew, _mergecombine2_match2new and
// _mergecombine3_matchnew:
#include "hdr/variants/corrected_kernels.inc"
