// The exported functions of tovalin/toolkit/rectification.h that rectify as earlier versions did.
#include <cmath>

#include "calib/api.h"

using tov::RectifyOptions;
using tov::Sampling;
using Image = __tag_PXFR_OFFSCREEN;
using Mode = RectifyOptions::Mode;

namespace {

// Returned directly, without tov::answer, and before any map or picture is touched.
constexpr int32_t kBadTable = 0xC000;

// Looks at entry 10 alone, so a table needs at least 11 floats. 100 and -100 pass, 100.5 doesn't,
// and NaN fails because the comparison is false. Null is tested first, before the entry is read.
bool plausible(const float* table) { return table && std::fabs(table[10]) <= 100; }

// Every function here gets its options through this one, which keeps `olderRules` from being
// forgotten. A new function for the earlier behaviour should start here too.
RectifyOptions earlier(Mode mode) {
    RectifyOptions o{mode};
    o.olderRules = true;
    return o;
}

// For the functions that build maps and so have no images to hand over. The two inputs may differ
// in size, but both maps get the same one.
RectifyOptions earlier(Mode mode, tov::ImageSize in1, tov::ImageSize in2, tov::ImageSize map) {
    RectifyOptions o = earlier(mode);
    o.in[0] = in1, o.in[1] = in2;
    o.map[0] = o.map[1] = map;
    return o;
}

}  // namespace

int32_t KSSC_Gen_WTRectificationMap_ori(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW,
                                        int32_t mapH, float* map1x, float* map1y, float* map2x, float* map2y,
                                        const float* record, _tagRecParameters* found) {
    // The sizes must keep this order, first input, second input, map: all are plain pairs of
    // int32_t, so the compiler wouldn't notice two that changed places.
    return buildMaps(earlier(Mode::centred, {in1W, in1H}, {in2W, in2H}, {mapW, mapH}), map1x, map1y, map2x,
                     map2y, record, found);
}

// Differs from KSSC_Gen_WTRectificationMap_ori in the mode alone.
int32_t KSSC_Gen_WTRectificationMap_W_ori(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                          int32_t mapW, int32_t mapH, float* map1x, float* map1y,
                                          float* map2x, float* map2y, const float* record,
                                          _tagRecParameters* found) {
    return buildMaps(earlier(Mode::mainStays, {in1W, in1H}, {in2W, in2H}, {mapW, mapH}), map1x, map1y, map2x,
                     map2y, record, found);
}

int32_t KSSC_Gen_WTRectificationMapUsingTable_ori(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                  int32_t mapW, int32_t mapH, float* map1x, float* map1y,
                                                  float* map2x, float* map2y, const float* record,
                                                  _tagRecParameters* found, bool complete,
                                                  const float* table1, const float* table2) {
    // One bad table is enough to refuse the call, even if the other is good, and a null table is
    // bad as well.
    if (!plausible(table1) || !plausible(table2)) return kBadTable;
    RectifyOptions o = earlier(Mode::centred, {in1W, in1H}, {in2W, in2H}, {mapW, mapH});
    // Has to come before buildMaps, which gets the tables only through the options. `complete`
    // holds for both tables at once.
    o.useTables(complete, table1, table2);
    return buildMaps(o, map1x, map1y, map2x, map2y, record, found);
}

int32_t KSSC_Gen_WTRectificationMap_WUsingTable_ori(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                    int32_t mapW, int32_t mapH, float* map1x, float* map1y,
                                                    float* map2x, float* map2y, const float* record,
                                                    _tagRecParameters* found, bool complete,
                                                    const float* table1, const float* table2) {
    // Tested before the options are made, so on failure the maps and `found` keep what they had.
    if (!plausible(table1) || !plausible(table2)) return kBadTable;
    RectifyOptions o = earlier(Mode::mainStays, {in1W, in1H}, {in2W, in2H}, {mapW, mapH});
    o.useTables(complete, table1, table2);
    return buildMaps(o, map1x, map1y, map2x, map2y, record, found);
}

int32_t KSSC_WTRectification_ori(const Image* src1, const Image* src2, const float* record, Image* dst1,
                                 Image* dst2, _tagRecParameters* found) {
    // No sizes are set in the options here; the images are handed over in their place, sources
    // first and then destinations.
    return drawPair({{src1, src2}, {dst1, dst2}}, record, earlier(Mode::centred), Sampling::box, found);
}

int32_t KSSC_WTRectification_W_ori(const Image* src1, const Image* src2, const float* record, Image* dst1,
                                   Image* dst2, _tagRecParameters* found) {
    // The only call here that samples bilinearly; the other drawing functions use the box.
    return drawPair({{src1, src2}, {dst1, dst2}}, record, earlier(Mode::mainStays), Sampling::bilinear,
                    found);
}

int32_t KSSC_WTRectificationUsingTable_ori(const Image* src1, const Image* src2, const float* record,
                                           Image* dst1, Image* dst2, _tagRecParameters* found, bool complete,
                                           const float* table1, const float* table2) {
    // The same test as for the maps, so a table that is refused there is refused here with the
    // same code.
    if (!plausible(table1) || !plausible(table2)) return kBadTable;
    RectifyOptions o = earlier(Mode::centred);
    o.useTables(complete, table1, table2);
    return drawPair({{src1, src2}, {dst1, dst2}}, record, o, Sampling::box, found);
}

int32_t KSSC_WTRectification_WUsingTable_ori(const Image* src1, const Image* src2, const float* record,
                                             Image* dst1, Image* dst2, _tagRecParameters* found,
                                             bool complete, const float* table1, const float* table2) {
    if (!plausible(table1) || !plausible(table2)) return kBadTable;
    RectifyOptions o = earlier(Mode::mainStays);
    o.useTables(complete, table1, table2);
    // Samples with the box, although KSSC_WTRectification_W_ori uses bilinear sampling in the same
    // mode. Pictures from the two therefore differ by more than the tables, and merging the
    // functions would change one of them.
    return drawPair({{src1, src2}, {dst1, dst2}}, record, o, Sampling::box, found);
}

// The unnamed argument after `outW` is ignored, so callers may pass any height. This is also the
// only function here that hands masks on to drawPair, and it takes no tables.
int32_t KSSC_WTRectification_diagonal_ori(const Image* src1, const Image* src2, const float* record,
                                          int32_t outW, int32_t, Image* dst1, Image* dst2,
                                          _tagRecParameters* found, uint8_t* mask1, uint8_t* mask2) {
    RectifyOptions o = earlier(Mode::anyAngle);
    o.out = {outW, 1};  // only the width ever gave the scale
    return drawPair({{src1, src2}, {dst1, dst2}}, record, o, Sampling::box, found, mask1, mask2);
}
