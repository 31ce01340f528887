// The kernels of luma with interleaved chroma for two rows.
#include "hdr/variants/names.h"

using namespace tov;

#define LAYOUT NV21NV12
#define ROWS PAIRS
// Groups are bytes in this layout; the byte overload of mergePlain in names.h widens them, 64
// columns at a time.
#define GROUP_TYPE uint8_t
// KME_CombineNV21NV12_mergecombine, _mergecombine2 and _mergecombine3, also with _match or _match2:
#include "hdr/variants/light_kernels.inc"

#define TONE_NAME Tone
#define TONE ToTone
#define CURVES oneChromaCurve
// KME_CombineNV21NV12_mergecombine_matchTone, _mergecombine2_matchTone, _mergecombine2_match2Tone and
// _mergecombine3_matchTone:
#include "hdr/variants/tone_kernels.inc"

namespace {

// Luma comes as a 16-bit row that starts at column 0, so the run's x0 is added: with x0 = 16, i =
// 0 reads luma[16]. The row's own luma pointer is null, so the reference luma has to come through
// the callback. The two chroma kinds alternate, hence refC and refC + 1.
template <int takes, LevelRule rule>
void merge(const LevelStretch& s, const int16_t* luma, const uint8_t* refC, SampleRow<uint8_t> to) {
    mergeLevels<NV21NV12, takes, rule>(
        s, [&](int i) { return int{luma[s.x0 + i]}; }, {nullptr, {refC, refC + 1}}, to);
}

}  // namespace

// Corrections and weights share their slots: 0 for the reference, 1 and 2 for the other frames.
KME_LEVEL_MERGE(KME_CombineNV21NV12_mergecombine_matchnew, NV21NV12, PAIRS) {
    const LevelCorrections c = {{luma0, luma1, luma2},
                                {{{firstC0, firstC1, firstC2}, {secondC0, secondC1, secondC2}}}};
    merge<kBoth, kCorrectedPixels>(
        {x0, x1, (flags & 1) != 0, groups, {nullptr, w1, w2}, c, lumaCurve, chromaCurve, state}, refLuma,
        refC, TO_PAIRS);
}
KME_LEVEL_MERGE_ONE(KME_CombineNV21NV12_mergecombine2_matchnew, NV21NV12, PAIRS) {
    const LevelCorrections c = {{luma0, luma1}, {{{firstC0, firstC1}, {secondC0, secondC1}}}};
    merge<kFirst, kByPixel>(
        {x0, x1, (flags & 1) != 0, groups, {nullptr, w}, c, lumaCurve, chromaCurve, state}, refLuma, refC,
        TO_PAIRS);
}
// Differs from the kernel above only in its level rule, so a change to the arguments of one
// usually belongs in both.
KME_LEVEL_MERGE_ONE(KME_CombineNV21NV12_mergecombine2_matchnew_front, NV21NV12, PAIRS) {
    const LevelCorrections c = {{luma0, luma1}, {{{firstC0, firstC1}, {secondC0, secondC1}}}};
    merge<kFirst, kCorrectedPixelsToCurve>(
        {x0, x1, (flags & 1) != 0, groups, {nullptr, w}, c, lumaCurve, chromaCurve, state}, refLuma, refC,
        TO_PAIRS);
}
// The corrections of the second frame sit in slot 2, but the weight is in slot 0, unlike in the
// I420 kernel of the same kind. That placement goes with the rule kByPixelRestIsSecond, so the two
// have to change together.
KME_LEVEL_MERGE_ONE(KME_CombineNV21NV12_mergecombine2_match2new, NV21NV12, PAIRS) {
    const LevelCorrections c = {{luma0, nullptr, luma1},
                                {{{firstC0, nullptr, firstC1}, {secondC0, nullptr, secondC1}}}};
    merge<kSecond, kByPixelRestIsSecond>(
        {x0, x1, (flags & 1) != 0, groups, {w}, c, lumaCurve, chromaCurve, state}, refLuma, refC, TO_PAIRS);
}
// Nothing is mixed in, so groups, weights and state are empty; the reference still goes through
// its corrections in slot 0 and the curves.
KME_LEVEL_MERGE_NONE(KME_CombineNV21NV12_mergecombine3_matchnew, NV21NV12, PAIRS) {
    const LevelCorrections c = {{luma0}, {{{firstC0}, {secondC0}}}};
    merge<kNone, kCorrectedPixels>(
        {x0, x1, (flags & 1) != 0, nullptr, {}, c, lumaCurve, chromaCurve, nullptr}, refLuma, refC, TO_PAIRS);
}
