/*
 * Fills invalid runs in a copy and takes over only those values that stay on one area of the
 * picture. Region labels tell whether a pixel and the source of its value belong together, and the
 * mask of such pixels is closed to include small exceptions. The caller's disparities and marks
 * are written in the last pass alone.
 */
#include "engine/variants/surface_fill.h"

#include <algorithm>

#include "base/buf.h"
#include "engine/postproc/fill_runs.h"
#include "engine/postproc/smooth.h"
#include "engine/variants/region_labels.h"
#include "imgproc/parallel/bands.h"

namespace tov {

Status fillRefineDriver(QcvParallelPool* pool, DisparityMap16 disparity, Plane<uint16_t> mark,
                        Plane<const uint8_t> picture, const CrossArms& arms, int minDisp, uint16_t markValue,
                        float factor) {
    const int width = disparity.width, height = disparity.height;
    const int64_t size = int64_t{width} * height;
    const Buf<int16_t> values = Buf<int16_t>::alloc(size);
    // Starts at zero, because a mark other than 0 is later read as "filled in this call".
    const Buf<uint16_t> newMarks = Buf<uint16_t>::zeroed(size);
    const Buf<uint32_t> areas = Buf<uint32_t>::alloc(size);
    const Buf<uint8_t> masks = Buf<uint8_t>::alloc(2 * size);
    if (!values || !newMarks || !areas || !masks) return Status::noMemory;
    const Plane<int16_t> filled = values.plane(width, height);
    const Plane<uint16_t> marks = newMarks.plane(width, height);
    const Plane<uint32_t> labels = areas.plane(width, height);
    const Plane<uint8_t> same = masks.plane(width, height), wider{same.data + size, width, height, width};
    uint32_t count;
    TOV_TRY(crossRegionLabels(pool, picture, arms, labels, count));

    copyPlane(disparity, filled);
    fillInvalidRunsMT(pool, filled, marks, {width, height}, minDisp, markValue, factor);
    const auto valid = [&](int16_t d) { return d > 16 * minDisp; };
    forEachRow(pool, height, [&](int y) {
        const int16_t* const row = disparity.row(y);
        // Pixels before the first valid one take their value from it, later ones from the last
        // valid one to their left. A row of gap, gap, A, gap, B has the sources 2, 2, 2, 2, 4.
        auto source = std::find_if(row, row + width, valid) - row;  // of the value that a pixel gets
        for (int x = 0; x < width; ++x) {
            if (valid(row[x])) source = x;
            same.at(x, y) = marks.at(x, y) != 0 && labels.at(x, y) == labels.row(y)[source] ? 255 : 0;
        }
    });
    // Growing first and shrinking afterwards closes small holes in the mask; the other order would
    // remove small spots instead.
    dilate3x3MT(pool, same, wider);
    erode3x3MT(pool, wider, same);
    forEachRow(pool, height, [&](int y) {
        for (int x = 0; x < width; ++x) {
            // Closing can also cover pixels that were not filled, so the mark is tested again.
            if (same.at(x, y) == 0 || marks.at(x, y) == 0) continue;
            disparity.at(x, y) = filled.at(x, y);
            mark.at(x, y) = marks.at(x, y);
        }
    });
    return Status::ok;
}

}  // namespace tov
