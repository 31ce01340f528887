// The kernels of luma with interleaved chroma for each row.
#include "hdr/merge/names.h"

using namespace tov;

#define LAYOUT LPI422H
#define ROWS PAIRS
#define GROUP_TYPE uint16_t
#include "hdr/merge/light_kernels.inc"

#define TONE_NAME Tone
#define TONE ToToneWithPaleSecond
#define CURVES twoChromaCurves
#include "hdr/merge/tone_kernels.inc"

#include "hdr/merge/corrected_kernels.inc"
