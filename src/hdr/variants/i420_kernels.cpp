// The kernels of three planes with chroma for two rows.
#include "hdr/variants/names.h"

using namespace tov;

// These macros parameterise the includes below, so they have to be defined ahead of them.
#define LAYOUT I420
#define ROWS PLANAR
#define GROUP_TYPE uint16_t
// KME_CombineI420_mergecombine, _mergecombine2 and _mergecombine3, also with _match or _match2:
#include "hdr/variants/light_kernels.inc"

#define TONE_NAME Tone
#define TONE ToTone
#define CURVES oneChromaCurve
// KME_CombineI420_mergecombine_matchTone, _mergecombine2_matchTone, _mergecombine2_match2Tone and
// _mergecombine3_matchTone:
#include "hdr/variants/tone_kernels.inc"

namespace {

// The reference row already begins at the first column of the run, so its luma is read with i
// alone.
template <int takes>
void merge(const LevelStretch& s, SampleRow<const uint8_t> reference, SampleRow<uint8_t> to) {
    mergeLevels<I420, takes, kByGroup>(
        s, [&](int i) { return int{reference.luma[i]}; }, reference, to);
}

}  // namespace

// Slot 0 of each correction list belongs to the reference, slots 1 and 2 to the other two frames.
// The weights use the same slots, which is why theirs starts with a null. Of the flags, only bit 0
// is passed on.
KME_LEVEL_MERGE(KME_CombineI420_mergecombine_matchnew, I420, PLANAR) {
    const LevelCorrections c = {{luma0, luma1, luma2},
                                {{{firstC0, firstC1, firstC2}, {secondC0, secondC1, secondC2}}}};
    merge<kBoth>({x0, x1, (flags & 1) != 0, groups, {nullptr, w1, w2}, c, lumaCurve, chromaCurve, state},
                 FROM_PLANAR, TO_PLANAR);
}
// Only the first of the other frames takes part, so slot 2 stays null in corrections and weights.
KME_LEVEL_MERGE_ONE(KME_CombineI420_mergecombine2_matchnew, I420, PLANAR) {
    const LevelCorrections c = {{luma0, luma1}, {{{firstC0, firstC1}, {secondC0, secondC1}}}};
    merge<kFirst>({x0, x1, (flags & 1) != 0, groups, {nullptr, w}, c, lumaCurve, chromaCurve, state},
                  FROM_PLANAR, TO_PLANAR);
}
// The single other frame is the second one: its corrections, though named luma1 and so on, and its
// weight must go to slot 2, with null in slot 1 to match kSecond.
KME_LEVEL_MERGE_ONE(KME_CombineI420_mergecombine2_match2new, I420, PLANAR) {
    const LevelCorrections c = {{luma0, nullptr, luma1},
                                {{{firstC0, nullptr, firstC1}, {secondC0, nullptr, secondC1}}}};
    merge<kSecond>(
        {x0, x1, (flags & 1) != 0, groups, {nullptr, nullptr, w}, c, lumaCurve, chromaCurve, state},
        FROM_PLANAR, TO_PLANAR);
}
// With the reference alone there is nothing to weigh, so groups, weights and state are all empty
// and only slot 0 is filled.
KME_LEVEL_MERGE_NONE(KME_CombineI420_mergecombine3_matchnew, I420, PLANAR) {
    const LevelCorrections c = {{luma0}, {{{firstC0}, {secondC0}}}};
    merge<kNone>({x0, x1, (flags & 1) != 0, nullptr, {}, c, lumaCurve, chromaCurve, nullptr}, FROM_PLANAR,
                 TO_PLANAR);
}
