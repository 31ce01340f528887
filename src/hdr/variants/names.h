// From the arguments of the exported kernels and line functions to rows, and back: for the sources that
// define them for a layout.
#pragma once

#include "hdr/merge/level_kernels.h"
#include "hdr/variants/define.h"
#include "tovalin/toolkit/hdr_merge_kernels.h"

// A kernel with a tone; TONE_NAME tells which.
#define TONE_KERNEL(end) NAME_FOR(LAYOUT, end, TONE_NAME)

#define FROM(rows) ROWS_OF(FROM, rows)
#define FROM_PAIRS rowOf(refY, refC)
#define FROM_PLANAR rowOf(refY, refU, refV)
#define FROM_PACKED rowOf(ref)

namespace tov {

inline ToneCurves oneChromaCurve(const uint16_t* gain, const uint8_t* luma, const uint8_t* chroma) {
    return {gain, luma, {chroma, chroma}};
}
/// The second kind's comes first.
inline ToneCurves twoChromaCurves(const uint16_t* gain, const uint8_t* luma, const uint8_t* chroma) {
    return {gain, luma, {chroma + 4096, chroma}};
}

template <class Steps, int takes>
void mergePlain(LightStretch s, const uint16_t* groups, SampleRow<const uint8_t> reference,
                SampleRow<uint16_t> to) {
    s.groups = groups;
    mergeLight<Steps, takes>(s, reference, to, ToPlainLight{});
}
/// Groups of bytes, a few at a time.
template <class Steps, int takes>
void mergePlain(LightStretch s, const uint8_t* groups, SampleRow<const uint8_t> reference,
                SampleRow<uint16_t> to) {
    constexpr int kColumns = 64;
    uint16_t wide[kColumns / kMergeGroup * kGroupSize];
    for (const int end = s.x1; s.x0 < end; s.x0 = s.x1) {
        s.x1 = std::min(s.x0 + kColumns, end);
        const int count = (s.x1 - s.x0 + kMergeGroup - 1) / kMergeGroup * kGroupSize;
        std::copy_n(groups, count, wide);
        mergePlain<Steps, takes>(s, wide, reference, to);
        groups += count;
        reference = from<Steps>(reference, s.x1 - s.x0);
        to = from<Steps>(to, s.x1 - s.x0);
    }
}

}  // namespace tov
