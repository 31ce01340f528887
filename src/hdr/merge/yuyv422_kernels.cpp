// The kernels of packed rows.
#include "hdr/merge/names.h"

using namespace tov;

// Macros are read where the included text uses them, so these definitions have to stand above the
// include.
#define LAYOUT YUYV422
#define ROWS PACKED
#define GROUP_TYPE uint16_t
#include "hdr/merge/light_kernels.inc"

#define TONE_NAME Tone
#define TONE ToTone
#define CURVES oneChromaCurve
#include "hdr/merge/tone_kernels.inc"

#include "hdr/merge/corrected_kernels.inc"
