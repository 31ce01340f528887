/*
 * Allocates and fills the position maps of both cameras, with masks when an image angle is given.
 * Each public generator first empties the caller's maps, then settles the canvas sizes and has
 * `build` choose the distortion tables and compute the maps. The work happens in a local
 * RectifyMaps that is moved to the caller as the last step, so after a failure the caller holds
 * empty maps rather than half of the new ones.
 */
#include "engine/rectify/rectify_maps.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/numeric.h"
#include "calib/rectify.h"

namespace tov {
namespace {

/// The tables that the generators take: as measured, or the lens's own curve with the measured one outside.
struct Tables {
    DistortionTable main{}, aux{};
    bool tablesComplete = false;
};

// Starts with a table computed from the camera's coefficients and replaces its entries from `from`
// on with measured ones. With 4, entries 0 to 3 follow the curve and the rest are measured; 0 or
// less takes the whole measured table.
DistortionTable blended(const MapsInput& in, int camera, MatSize frame, const DistortionTable& measured,
                        int from) {
    // The cameras lie one after the other in the array, in two groups: camera 1 starts at element
    // 10 for the first and at element 35 for the second.
    const float* const c = in.cameras.data() + 10 * camera;
    const float* const odd = in.cameras.data() + 32 + 3 * camera;
    DistortionTable table;
    KSSC_k2Table(frame.width, frame.height, table.data(), c[0], c[5], c[6], c[7], odd[0], odd[1], odd[2]);
    std::copy(measured.begin() + std::clamp(from, 0, 11), measured.end(),
              table.begin() + std::clamp(from, 0, 11));
    return table;
}

// Reads through both table pointers, so the caller has to know that they are set; `build` tests
// them first.
Tables tablesOf(const MapsInput& in) {
    const DistortionSettings& d = in.distortion;
    if (!d.fullDistortionCoef) return {*d.distortionTableMain, *d.distortionTableAux, false};
    return {blended(in, 0, in.mainFrame, *d.distortionTableMain, d.fullCoefStartMain),
            blended(in, 1, in.auxFrame, *d.distortionTableAux, d.fullCoefStartAux), true};
}

/// A turned or widened picture is larger than the picture itself, but only so much: more than twice its
/// longest possible side means a damaged record, whose maps could take all the memory that a phone has.
bool plausible(MatSize canvas, MatSize picture) {
    // In 64 bits, as the doubled sum may not fit an int. A picture of 640 x 480 allows canvas
    // sides up to 2240.
    const int64_t most = 2 * (int64_t{picture.width} + picture.height);
    return canvas.width <= most && canvas.height <= most;
}

Status allocate(RectifyMaps& m, bool masks) {
    // Sizes are tested before anything is allocated. Negative sides can pass this test, so the one
    // below for sides under 1 is needed as well.
    if (!plausible(m.mainMapSize, m.resultSize) || !plausible(m.auxCanvasSize, m.resultSize))
        return Status::outOfRange;
    const int64_t main = int64_t{m.mainMapSize.width} * m.mainMapSize.height;
    const int64_t aux = int64_t{m.auxCanvasSize.width} * m.auxCanvasSize.height;
    if (m.mainMapSize.width < 1 || m.mainMapSize.height < 1 || m.auxCanvasSize.width < 1 ||
        m.auxCanvasSize.height < 1) {
        return Status::invalid;
    }
    for (Buf<float>* b : {&m.mainMapX, &m.mainMapY}) *b = Buf<float>::alloc(main);
    for (Buf<float>* b : {&m.auxMapX, &m.auxMapY}) *b = Buf<float>::alloc(aux);
    m.mainValidMask = masks ? Buf<uint8_t>::alloc(main) : Buf<uint8_t>{};
    m.auxValidMask = masks ? Buf<uint8_t>::alloc(aux) : Buf<uint8_t>{};
    // The buffers are tested together at the end; those that were allocated belong to `m` and go
    // when it does.
    const bool all =
        m.mainMapX && m.mainMapY && m.auxMapX && m.auxMapY && (!masks || (m.mainValidMask && m.auxValidMask));
    return all ? Status::ok : Status::noMemory;
}

MapPlanes planesOf(const Buf<float>& x, const Buf<float>& y, MatSize size, const Buf<uint8_t>& mask = {}) {
    return {x.plane(size.width, size.height), y.plane(size.width, size.height),
            mask.plane(size.width, size.height)};
}

ImageSize sizeOf(MatSize s) { return {s.width, s.height}; }

/// Fills maps whose sizes are set. `found` is what is known about the rectified cameras.
Status build(QcvParallelPool* pool, const MapsInput& in, RectifyMaps& m, _tagRecParameters& found) {
    // The presence of an angle, not its value, selects the mode and the masks.
    const bool anyAngle = in.imageDegree.has_value();
    m.resultSize = in.work;
    // Leads from positions in the main frame to pixels of the results: 640 over 4000 gives 0.16.
    // Carrying results back to the main frame multiplies the map positions by it.
    m.resultScale = static_cast<float>(in.work.width) / static_cast<float>(in.mainFrame.width);
    TOV_TRY(allocate(m, anyAngle));
    RectifyOptions options{anyAngle ? RectifyOptions::Mode::anyAngle : RectifyOptions::Mode::mainStays,
                           {sizeOf(in.mainFrame), sizeOf(in.auxFrame)},
                           {sizeOf(m.mainMapSize), sizeOf(m.auxCanvasSize)},
                           sizeOf(in.work)};
    const DistortionSettings& d = in.distortion;
    // Declared out here because `options` gets pointers into it and is used until the maps are
    // built.
    Tables tables;
    // Correcting by the tables first wins over the coefficients when both are enabled, but only
    // for upright pictures. At any angle the second branch is the one that can apply, and without
    // both tables neither does.
    if (d.distortionTableMain && d.distortionTableAux && d.undistortByTableFirst && !anyAngle) {
        options.correctByTables(d.distortionTableMain->data(), d.distortionTableAux->data());
    } else if (d.distortionTableMain && d.distortionTableAux && d.distortionCoefEnabled) {
        tables = tablesOf(in);
        options.useTables(tables.tablesComplete, tables.main.data(), tables.aux.data());
    }
    const MapPlanes maps[] = {planesOf(m.mainMapX, m.mainMapY, m.mainMapSize, m.mainValidMask),
                              planesOf(m.auxMapX, m.auxMapY, m.auxCanvasSize, m.auxValidMask)};
    TOV_TRY(buildRectifyMaps(pool, in.cameras.data(), options, maps, found));
    // Set after the maps have been filled, so that mapsReady vouches for complete ones.
    m.madeFrom = in;
    m.mapsReady = true;
    return Status::ok;
}

/// For all that the auxiliary camera may see.
MatSize largeCanvas(const MapsInput& in) {
    const float scale = static_cast<float>(in.work.width) / static_cast<float>(in.mainFrame.width);
    // Rounds up to a whole pixel and then down to an even one: 1001 at a scale of 0.5 becomes 501
    // and then 500.
    const auto evenCeil = [&](int32_t x) {
        return truncSat<int32_t>(std::ceil(static_cast<float>(x) * scale)) & ~1;
    };
    int32_t size[2], margin[2];
    KSSC_LargerFOV_Map(in.mainFrame.width, in.mainFrame.height, size, margin, in.cameras[0], 2.0f);
    return {evenCeil(size[0]), evenCeil(size[1])};
}

Status genUpright(QcvParallelPool* pool, const MapsInput& in, MatSize auxCanvas, RectifyMaps& maps) {
    RectifyMaps made;
    made.mainMapSize = in.work;
    made.auxCanvasSize = auxCanvas;
    // Centres the work area in the auxiliary canvas: 800 columns for a width of 640 leave 80 on
    // the left. Equal sizes give 0.
    made.auxCanvasOffset = {(auxCanvas.width - in.work.width) >> 1, (auxCanvas.height - in.work.height) >> 1};
    _tagRecParameters found{};
    TOV_TRY(build(pool, in, made, found));
    maps = std::move(made);
    return Status::ok;
}

/// 0, 90, 180 or 270 within an eighth of a turn, or -1.
int nearestQuarter(float degrees) {
    // One full turn at most is taken off, so 370 counts as 10 and gives 0. 350 gives 0 through its
    // distance to 360. The limit itself is excluded: 22.5 and 45 are near nothing and give -1.
    if (degrees > 360) degrees -= 360;
    const auto near = [&](float to) { return std::fabs(degrees - to) < 22.5f; };
    if (near(0) || near(360)) return 0;
    for (const int quarter : {90, 180, 270}) {
        if (near(static_cast<float>(quarter))) return quarter;
    }
    return -1;
}

}  // namespace

Status genRectifyMaps(QcvParallelPool* pool, const MapsInput& in, RectifyMaps& maps) {
    maps = {};  // makes room for the new ones
    if (in.mainFrame.width < 1) return Status::invalid;
    return genUpright(pool, in, in.work, maps);
}

Status genRectifyMapsLargeFov(QcvParallelPool* pool, const MapsInput& in, RectifyMaps& maps) {
    maps = {};
    if (in.mainFrame.width < 1) return Status::invalid;
    return genUpright(pool, in, largeCanvas(in), maps);
}

Status genRectifyMapsDiagonal(QcvParallelPool* pool, const MapsInput& in, RectifyMaps& maps) {
    maps = {};
    if (!in.imageDegree || in.work.width < 1 || in.work.height < 1) return Status::invalid;
    const ImageSize canvas = rotatedCanvas(in.cameras.data(), sizeOf(in.work));
    // Spans store columns in 16 bits.
    if (std::max(canvas.width, canvas.height) > INT16_MAX) return Status::outOfRange;  // what spans can hold
    RectifyMaps made;
    // Both cameras share one canvas size here, so the auxiliary offset keeps its default.
    made.mainMapSize = made.auxCanvasSize = {canvas.width, canvas.height};
    _tagRecParameters found{};
    TOV_TRY(build(pool, in, made, found));
    // The roll is known only after `build`, which is why the angle is judged this late. An image
    // at 95 degrees with a roll of 3 leaves 92, hence 90. A refusal here drops the finished maps
    // with `made`.
    const int quarter = nearestQuarter(static_cast<float>(*in.imageDegree) - found.rollDegrees);
    if (quarter < 0) return Status::outOfRange;
    // Turned by a quarter, a baseline along the rows has become one along the columns.
    if ((quarter % 180 != 0) != (found.verticalBaseline != 0)) return Status::outOfRange;
    made.rectifiedRotation = quarter;
    maps = std::move(made);
    return Status::ok;
}

}  // namespace tov
