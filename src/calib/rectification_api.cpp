// The exported functions of tovalin/toolkit/rectification.h that build maps: each names a set of options.
#include "calib/api.h"

using tov::buildMaps;
using tov::RectifyOptions;
using Mode = RectifyOptions::Mode;

namespace {

// Describes the caller's buffers as planes without gaps between rows: at width 640, a row of
// floats takes 2560 bytes and a mask row 640.
tov::MapPlanes planes(float* x, float* y, tov::ImageSize size, uint8_t* mask = nullptr) {
    const ptrdiff_t pitch = size.width * ptrdiff_t{sizeof(float)};
    return {{x, size.width, size.height, pitch},
            {y, size.width, size.height, pitch},
            {mask, size.width, size.height, size.width}};
}

// The inverse maps end here. `lens` carries nothing but the lens and its tables; its sizes stay
// empty, since w and h size the map and `found` holds the frame.
int32_t buildInverse(const RectifyOptions& lens, int32_t w, int32_t h, float* mapx, float* mapy,
                     const _tagRecParameters* found) {
    // buildInverseMap checks the focal lengths but neither pointers nor the map's size, so that
    // has to happen before the call.
    if (!mapx || !mapy || !found || w < 1 || h < 1) return TOV_INVALID;
    return code(buildInverseMap(tov::OwnPool(), *found, lens, planes(mapx, mapy, {w, h})));
}

}  // namespace

// Functions that write both forward maps differ in their options and meet here. The buffers must
// fit o.map[0] and o.map[1]; sizes below 1 are refused further down, before a pixel is written.
int32_t tov::buildMaps(const RectifyOptions& o, float* map1x, float* map1y, float* map2x, float* map2y,
                       const float* record, _tagRecParameters* found, uint8_t* mask1, uint8_t* mask2) {
    // buildRectifyMaps would skip a map without planes and still report success, so missing
    // buffers are refused here. The masks may be null.
    if (!record || !found || !map1x || !map1y || !map2x || !map2y) return TOV_INVALID;
    const MapPlanes maps[] = {planes(map1x, map1y, o.map[0], mask1), planes(map2x, map2y, o.map[1], mask2)};
    return code(buildRectifyMaps(OwnPool(), record, o, maps, *found));
}

// Passing the map's size as the canvas too makes the margins 0, so both cameras get the same
// projection.
int32_t KSSC_Gen_WTRectificationMap(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW,
                                    int32_t mapH, float* map1x, float* map1y, float* map2x, float* map2y,
                                    const float* record, _tagRecParameters* found) {
    return KSSC_Gen_WTRectification_LargeFOV_Map(in1W, in1H, in2W, in2H, mapW, mapH, mapW, mapH, map1x, map1y,
                                                 map2x, map2y, record, found);
}

// The same shortcut for the mode where the main camera stays: both pairs of buffers hold mapW x
// mapH values.
int32_t KSSC_Gen_WTRectificationMap_W(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW,
                                      int32_t mapH, float* map1x, float* map1y, float* map2x, float* map2y,
                                      const float* record, _tagRecParameters* found) {
    return KSSC_Gen_WTRectificationMap_LargeFOV_W(in1W, in1H, in2W, in2H, mapW, mapH, mapW, mapH, map1x,
                                                  map1y, map2x, map2y, record, found);
}

// The canvas is the second map's size: with a map 1000 wide and a canvas of 1200, the second
// principal point moves (1200 - 1000) / 2 = 100 pixels to the right. The scale still comes from
// mapW / in1W.
int32_t KSSC_Gen_WTRectification_LargeFOV_Map(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                              int32_t mapW, int32_t mapH, int32_t canvasW, int32_t canvasH,
                                              float* map1x, float* map1y, float* map2x, float* map2y,
                                              const float* record, _tagRecParameters* found) {
    return buildMaps({Mode::centred, {{in1W, in1H}, {in2W, in2H}}, {{mapW, mapH}, {canvasW, canvasH}}}, map1x,
                     map1y, map2x, map2y, record, found);
}

// This mode keeps the main camera's own principal point, scaled. It leaves verticalBaseline and
// rollDegrees in `found` unwritten, so callers can't rely on them afterwards.
int32_t KSSC_Gen_WTRectificationMap_LargeFOV_W(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                               int32_t mapW, int32_t mapH, int32_t canvasW, int32_t canvasH,
                                               float* map1x, float* map1y, float* map2x, float* map2y,
                                               const float* record, _tagRecParameters* found) {
    return buildMaps({Mode::mainStays, {{in1W, in1H}, {in2W, in2H}}, {{mapW, mapH}, {canvasW, canvasH}}},
                     map1x, map1y, map2x, map2y, record, found);
}

// `complete` takes effect when both tables are there. Otherwise the polynomial fills the inner
// entries, and a missing table leaves that camera to its polynomial instead of failing.
int32_t KSSC_Gen_WTRectificationMapUsingTable(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                              int32_t mapW, int32_t mapH, float* map1x, float* map1y,
                                              float* map2x, float* map2y, const float* record,
                                              _tagRecParameters* found, bool complete, const float* table1,
                                              const float* table2) {
    return KSSC_Gen_WTRectificationMap_LargeFOV_UsingTable(in1W, in1H, in2W, in2H, mapW, mapH, mapW, mapH,
                                                           map1x, map1y, map2x, map2y, record, found,
                                                           complete, table1, table2);
}

int32_t KSSC_Gen_WTRectificationMap_WUsingTable(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                int32_t mapW, int32_t mapH, float* map1x, float* map1y,
                                                float* map2x, float* map2y, const float* record,
                                                _tagRecParameters* found, bool complete, const float* table1,
                                                const float* table2) {
    return KSSC_Gen_WTRectificationMap_LargeFOV_WUsingTable(in1W, in1H, in2W, in2H, mapW, mapH, mapW, mapH,
                                                            map1x, map1y, map2x, map2y, record, found,
                                                            complete, table1, table2);
}

int32_t KSSC_Gen_WTRectificationMap_LargeFOV_UsingTable(
    int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW, int32_t mapH, int32_t canvasW,
    int32_t canvasH, float* map1x, float* map1y, float* map2x, float* map2y, const float* record,
    _tagRecParameters* found, bool complete, const float* table1, const float* table2) {
    RectifyOptions o{Mode::centred, {{in1W, in1H}, {in2W, in2H}}, {{mapW, mapH}, {canvasW, canvasH}}};
    // Without this call the lens would stay a polynomial. The options keep the bare table
    // pointers, so the tables must last until buildMaps returns.
    o.useTables(complete, table1, table2);
    return buildMaps(o, map1x, map1y, map2x, map2y, record, found);
}

int32_t KSSC_Gen_WTRectificationMap_LargeFOV_WUsingTable(
    int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H, int32_t mapW, int32_t mapH, int32_t canvasW,
    int32_t canvasH, float* map1x, float* map1y, float* map2x, float* map2y, const float* record,
    _tagRecParameters* found, bool complete, const float* table1, const float* table2) {
    RectifyOptions o{Mode::mainStays, {{in1W, in1H}, {in2W, in2H}}, {{mapW, mapH}, {canvasW, canvasH}}};
    // The tables can't be exchanged: beside the polynomial, the main camera's is averaged in at
    // entry 9 and the second one's at entry 8.
    o.useTables(complete, table1, table2);
    return buildMaps(o, map1x, map1y, map2x, map2y, record, found);
}

int32_t KSSC_Gen_WTRectificationMap_WTUsingTableUndistortFirst(int32_t in1W, int32_t in1H, int32_t in2W,
                                                               int32_t in2H, int32_t mapW, int32_t mapH,
                                                               float* map1x, float* map1y, float* map2x,
                                                               float* map2y, const float* record,
                                                               _tagRecParameters* found, const float* table1,
                                                               const float* table2) {
    RectifyOptions o{Mode::mainStays, {{in1W, in1H}, {in2W, in2H}}, {{mapW, mapH}, {mapW, mapH}}};
    // Needs both tables: with one missing neither is stored, and the correction curve is all
    // zeros.
    o.correctByTables(table1, table2);
    return buildMaps(o, map1x, map1y, map2x, map2y, record, found);
}

// Works out `found` and writes no map. The unnamed arguments aren't read, but the sizes still have
// to be positive because buildRectifyMaps checks them.
int32_t KSSC_Gen_WTRectificationMap_WTUsingMap(const void*, const void*, const void*, const void*,
                                               const void*, const void*, int32_t in1W, int32_t in1H,
                                               int32_t in2W, int32_t in2H, int32_t mapW, int32_t mapH,
                                               const float* record, _tagRecParameters* found, float* const*,
                                               float* const*) {
    if (!record || !found) return TOV_INVALID;
    // Planes without pointers make buildRectifyMaps pass over both cameras, so the null pool isn't
    // used.
    const tov::MapPlanes none[2];
    return code(buildRectifyMaps(
        nullptr, record, {Mode::mainStays, {{in1W, in1H}, {in2W, in2H}}, {{mapW, mapH}, {mapW, mapH}}}, none,
        *found));
}

int32_t KSSC_Gen_WTRectification_diagonal(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                          int32_t map1W, int32_t map1H, int32_t map2W, int32_t map2H,
                                          const float* record, int32_t outW, int32_t outH, float* map1x,
                                          float* map1y, float* map2x, float* map2y, _tagRecParameters* found,
                                          uint8_t* mask1, uint8_t* mask2) {
    // The scale comes from the output here, not from the maps: outW 960 for in1W 1920 gives 0.5,
    // however large the canvases are. An outW of 0 falls back to the first map's size.
    const RectifyOptions o{
        Mode::anyAngle, {{in1W, in1H}, {in2W, in2H}}, {{map1W, map1H}, {map2W, map2H}}, {outW, outH}};
    return buildMaps(o, map1x, map1y, map2x, map2y, record, found, mask1, mask2);
}

int32_t KSSC_Gen_WTRectification_diagonal_UsingTable(int32_t in1W, int32_t in1H, int32_t in2W, int32_t in2H,
                                                     int32_t map1W, int32_t map1H, int32_t map2W,
                                                     int32_t map2H, const float* record, int32_t outW,
                                                     int32_t outH, float* map1x, float* map1y, float* map2x,
                                                     float* map2y, _tagRecParameters* found, uint8_t* mask1,
                                                     uint8_t* mask2, bool complete, const float* table1,
                                                     const float* table2) {
    RectifyOptions o{
        Mode::anyAngle, {{in1W, in1H}, {in2W, in2H}}, {{map1W, map1H}, {map2W, map2H}}, {outW, outH}};
    // Rotation, projection and `found` don't depend on the lens, so they match those of the
    // function without tables; only the maps differ.
    o.useTables(complete, table1, table2);
    return buildMaps(o, map1x, map1y, map2x, map2y, record, found, mask1, mask2);
}

// Empty options mean the polynomial lens, with its coefficients from `found`, which a forward
// function has to fill first. w and h set how much of the view is written, not its scale.
int32_t KSSC_Gen_WTiRectTeleMap(int32_t w, int32_t h, float* mapx, float* mapy,
                                const _tagRecParameters* found) {
    return buildInverse({}, w, h, mapx, mapy, found);
}

int32_t KSSC_Gen_WTiRectTeleMap_UsingTable(int32_t w, int32_t h, float* mapx, float* mapy,
                                           const _tagRecParameters* found, const float* table,
                                           bool complete) {
    RectifyOptions o;
    // The one table is given twice because `complete` is honoured only when both pointers are set;
    // buildInverseMap reads the first.
    o.useTables(complete, table, table);
    return buildInverse(o, w, h, mapx, mapy, found);
}

int32_t KSSC_Gen_WTiRectTeleMap_WTUsingTableUndistortFirst(int32_t w, int32_t h, float* mapx, float* mapy,
                                                           const float* table,
                                                           const _tagRecParameters* found) {
    RectifyOptions o;
    // Given twice again, since correctByTables drops a lone table.
    o.correctByTables(table, table);
    return buildInverse(o, w, h, mapx, mapy, found);
}

// Answers before reading an argument, so the map buffers keep what they held.
int32_t KSSC_Gen_WTiRectTeleMap_WTUsingMap(int32_t, int32_t, float*, float*, const void*, const void*,
                                           const void*, const _tagRecParameters*) {
    return TOV_UNSUPPORTED;
}
