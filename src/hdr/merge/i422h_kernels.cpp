// The kernels of three planes with chroma for each row.
#include "hdr/merge/names.h"

using namespace tov;

#define LAYOUT I422H
#define ROWS PLANAR
#define GROUP_TYPE uint16_t
#include "hdr/merge/light_kernels.inc"

#define CURVES oneChromaCurve
#define TONE_NAME Tone
#define TONE ToTone
#include "hdr/merge/tone_kernels.inc"

#undef TONE_NAME
#undef TONE
#define TONE_NAME Tone1
#define TONE ToColourfulTone
#include "hdr/merge/tone_kernels.inc"
