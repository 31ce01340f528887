/*
 * Removes specks from a depth map and fills its holes, all in place. fillMapHoles first turns
 * small islands into holes, then closes narrow holes with a morphological opening, and leaves the
 * wide ones to fillFromRims or fillAlongRows. Level 255 serves as a mark on the way, so real
 * levels of 255 end up as holes.
 */
#include "engine/subject/map_holes.h"

#include <algorithm>

#include "base/buf.h"
#include "engine/filters/morphology.h"
#include "engine/postproc/islands.h"
#include "mat/regions.h"

namespace tov {
namespace {

constexpr __tag_point kSides[] = {{0, 1}, {0, -1}, {1, 0}, {-1, 0}};

/// body(x, y) for the neighbours of a pixel.
template <class Body>
void forSides(Plane<uint8_t> map, int x, int y, Body body) {
    for (const __tag_point side : kSides) {
        const int nx = x + side.x, ny = y + side.y;
        if (nx >= 0 && ny >= 0 && nx < map.width && ny < map.height) body(nx, ny);
    }
}

void replaceLevel(Plane<uint8_t> map, uint8_t from, uint8_t to) {
    for (int y = 0; y < map.height; ++y) std::replace(map.row(y), map.row(y) + map.width, from, to);
}

Status fillFromRims(Plane<uint8_t> map) {
    constexpr uint8_t kMeasured = 255;  // no level of the map by now
    const Status filled = forRegions(map, 0, [&](FloodFill& fill, __tag_point seed) {
        uint8_t farthest = 0;
        // Pixels of the hole that aren't marked yet are 0 and can't raise the maximum. The level
        // is known only once the whole rim is read, hence the second fill.
        fill(seed, kMeasured, 4, [&](int px, int py) {
            forSides(map, px, py, [&](int nx, int ny) {
                const uint8_t level = map.at(nx, ny);
                if (level != kMeasured) farthest = std::max(farthest, level);
            });
        });
        if (farthest != 0) fill(seed, farthest, 4);
    });
    replaceLevel(map, kMeasured, 0);  // all of a map without levels
    return filled;
}

}  // namespace

void fillAlongRows(Plane<uint8_t> map) {
    for (int y = 0; y < map.height; ++y) {
        uint8_t* const row = map.row(y);
        for (int x = 1; x < map.width; ++x)
            if (row[x] == 0) row[x] = row[x - 1];
        // By now only holes at a row's start are left: 0 0 7 0 9 has become 0 0 7 7 9, and turns
        // into 7 7 7 7 9 here.
        for (int x = map.width - 2; x >= 0; --x)
            if (row[x] == 0) row[x] = row[x + 1];
    }
}

Status removeMapSpeckles(QcvParallelPool* pool, Plane<uint8_t> map, int maxDiff) {
    constexpr int kLargest = 64;
    Islands islands(map, 0, maxDiff);
    if (!islands) return Status::noMemory;
    islands.find(pool);
    for (int y = 0; y < map.height; ++y) {
        uint8_t* const row = map.row(y);
        islands.forSmall(y, kLargest, [row](int begin, int end) { std::fill(row + begin, row + end, 0); });
    }
    return Status::ok;
}

Status fillMapHoles(QcvParallelPool* pool, Plane<uint8_t> map, int disparityRange, HoleFill how) {
    const Buf<uint8_t> scratch = Buf<uint8_t>::alloc(int64_t{map.width} * map.height);
    if (!scratch) return Status::noMemory;
    const Plane<uint8_t> other = scratch.plane(map.width, map.height);
    // Two matching levels, rounded: a disparityRange of 64 gives 7.97 and so 8.
    TOV_TRY(
        removeMapSpeckles(pool, map, static_cast<int>(510.0f / static_cast<float>(disparityRange) + 0.5f)));

    // Narrow holes close at once when they are the highest levels of all.
    replaceLevel(map, 0, 255);
    // Two minima of 7x7 reach 6 pixels each way, so a hole without room for a square of 13 pixels
    // takes levels from around it, while a larger one survives as 255.
    erode7x7(pool, map, other);
    erode7x7(pool, other, map);
    dilate7x7(pool, map, other);
    dilate7x7(pool, other, map);
    replaceLevel(map, 255, 0);

    if (how == HoleFill::farthest) return fillFromRims(map);
    fillAlongRows(map);
    return Status::ok;
}

}  // namespace tov
