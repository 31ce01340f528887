// Single regions of the records of tovalin/toolkit/hdr_regions.h: compared, copied, outlined.
#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "hdr/variants/region_record.h"

using namespace tov;

namespace {

/// Calls body(x, y) for each pixel of the region at `position`.
template <class Body>
void forPixels(const KME_TRegionLabel& rec, int position, Body body) {
    // Boxes of different regions can overlap, so each pixel is checked against position + 1. That
    // only works on a map that holds region numbers.
    const KmeRegionItem& box = rec.regions[position];
    const Plane<const int16_t> labels = labelsOf(rec);
    for (int y = box.top; y <= box.bottom; ++y) {
        for (int x = box.left; x <= box.right; ++x) {
            if (labels.at(x, y) == position + 1) body(x, y);
        }
    }
}

// Positions count table entries from 0, while labels in the map are one higher.
bool has(const KME_TRegionLabel* rec, int position) { return rec && position >= 0 && position < rec->count; }

// Computed on first use and kept in the table entry, even through a const record, because regions
// is a pointer. Code that changes a region's pixels must reset centroidValid, as KME_CopyRegion
// does, and threads that share a record may both write here.
__tag_point centroidOf(const KME_TRegionLabel& rec, int position) {
    KmeRegionItem& region = rec.regions[position];
    if (!region.centroidValid) {
        int64_t sumX = 0, sumY = 0, pixels = 0;
        forPixels(rec, position, [&](int x, int y) {
            sumX += x;
            sumY += y;
            ++pixels;
        });
        // The division drops the fraction, so a sum of 7 over 2 pixels gives 3. A region without
        // pixels in the map gets 0, 0.
        region.centroidX = pixels ? static_cast<int32_t>(sumX / pixels) : 0;
        region.centroidY = pixels ? static_cast<int32_t>(sumY / pixels) : 0;
        region.centroidValid = 1;
    }
    return {region.centroidX, region.centroidY};
}

// The order is part of the contract: clockwise on screen, beginning on the right, with y growing
// downwards. KME_TRegionLabel_GetEdgePointList walks it backwards by index.
constexpr __tag_point kAround[] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}, {0, -1}, {1, -1}};

}  // namespace

int32_t KME_GetMaxRegionArea(const KME_TRegionLabel* rec) {
    int32_t most = 0;
    for (int i = 0; rec && i < rec->count; ++i) most = std::max(most, rec->regions[i].area);
    return most;
}

// Searches by the index field and not by position. The 8-bit argument reaches only indices 0 to
// 255, and removed regions with -1 never match.
int32_t KME_GetRegionCentroid(KME_TRegionLabel* rec, uint8_t index, __tag_point* centroid) {
    for (int i = 0; rec && centroid && i < rec->count; ++i) {
        if (rec->regions[i].index != index) continue;
        *centroid = centroidOf(*rec, i);
        return TOV_OK;
    }
    return TOV_INVALID;
}

// Similar means an area difference of at most 39 pixels and centroids at most 19 apart on each
// axis: areas 100 and 139 can match, 100 and 140 cannot. The records are not const, since their
// centroids may be filled in on the way.
int32_t KME_IsRegionSimilar(KME_TRegionLabel* recA, int32_t positionA, KME_TRegionLabel* recB,
                            int32_t positionB, int32_t* similar) {
    if (!has(recA, positionA) || !has(recB, positionB) || !similar) return TOV_INVALID;
    const __tag_point a = centroidOf(*recA, positionA), b = centroidOf(*recB, positionB);
    *similar = std::abs(recA->regions[positionA].area - recB->regions[positionB].area) <= 39 &&
               std::abs(a.x - b.x) <= 19 && std::abs(a.y - b.y) <= 19;
    return TOV_OK;
}

// Appends a region to dst, shifted by offset and clipped to the map. All refusals come before the
// first write, so a failed call leaves dst as it was.
int32_t KME_CopyRegion(KME_TRegionLabel* dst, const KME_TRegionLabel* src, int32_t position,
                       const __tag_point* offset) {
    if (!dst || !has(src, position) || !offset) return TOV_INVALID;
    if (dst->count < 0 || dst->count >= dst->maxRegions) return TOV_INVALID;
    const KmeRegionItem& from = src->regions[position];
    // Adds in 64 bits, so a large offset cannot overflow before it is clamped.
    const auto moved = [](int a, int by, int low, int high) {
        return static_cast<int32_t>(std::clamp<int64_t>(int64_t{a} + by, low, high));
    };
    KmeRegionItem region = from;
    region.index = dst->count;
    region.centroidValid = 0;
    // The limits are chosen so that a box moved entirely outside ends up reversed. In a map 100
    // wide, columns 90 to 95 moved by 20 give left 100 and right 99; columns 5 to 8 moved by -20
    // give left 0 and right -1. The check below then refuses both.
    region.left = moved(from.left, offset->x, 0, dst->width);
    region.top = moved(from.top, offset->y, 0, dst->height);
    region.right = moved(from.right, offset->x, -1, dst->width - 1);
    region.bottom = moved(from.bottom, offset->y, -1, dst->height - 1);
    if (region.left > region.right || region.top > region.bottom) return TOV_INVALID;

    const Plane<const int16_t> in = labelsOf(*src);
    const Plane<int16_t> out = labelsOf(*dst);
    for (int y = region.top; y <= region.bottom; ++y) {
        for (int x = region.left; x <= region.right; ++x) {
            // The source pixels are recognised by the index field, not the position, so that field
            // must still agree with the source's map. Pixels that dst already gave to another
            // region change owner.
            if (in.at(x - offset->x, y - offset->y) == from.index + 1) {
                out.at(x, y) = static_cast<int16_t>(region.index + 1);
            }
        }
    }
    dst->regions[dst->count++] = region;
    return TOV_OK;
}

// Only the total number of pixels must fit, not the sides: a map of 200 by 100 goes into one of
// 100 by 200, and dst takes over the source's width and height.
int32_t KME_CopyRegionAllItems(KME_TRegionLabel* dst, const KME_TRegionLabel* src) {
    if (!dst || !src) return TOV_INVALID;
    const int64_t pixels = int64_t{src->width} * src->height;
    if (src->count > dst->maxRegions || pixels > int64_t{dst->width} * dst->height) return TOV_INVALID;
    if (src->count > 0) std::copy_n(src->regions, src->count, dst->regions);
    std::copy_n(src->labels, pixels, dst->labels);
    // The copy keeps dst's own buffers. Taking over the source's pointers would lose them and
    // leave two records owning the same memory.
    KME_TRegionLabel copy = *src;
    copy.regions = dst->regions;
    copy.labels = dst->labels;
    copy.maxRegions = std::min(src->maxRegions, dst->maxRegions);  // what there is room for
    *dst = copy;
    return TOV_OK;
}

// Coordinates of recA are used in recB without a check, so recB's map must cover the region's box.
// positionB is only compared with labels and need not be in the table.
int32_t KME_AndRegion(const KME_TRegionLabel* recA, int32_t positionA, const KME_TRegionLabel* recB,
                      int32_t positionB) {
    if (!has(recA, positionA) || !recB) return 0;
    int32_t shared = 0;
    const Plane<const int16_t> other = labelsOf(*recB);
    forPixels(*recA, positionA, [&](int x, int y) { shared += other.at(x, y) == positionB + 1; });
    return shared;
}

// Any positive label counts, so recB's map may also hold run numbers instead of region numbers.
int32_t KME_CountRegionOverlap(const KME_TRegionLabel* recA, int32_t position, const KME_TRegionLabel* recB) {
    if (!has(recA, position) || !recB) return 0;
    int32_t shared = 0;
    const Plane<const int16_t> other = labelsOf(*recB);
    forPixels(*recA, position, [&](int x, int y) { shared += other.at(x, y) >= 1; });
    return shared;
}

// Tries growing distances from the points along eight directions until one lands on another region
// whose tag is below the threshold. Only the pixels at exactly that distance are tested, not the
// area between.
void KME_GetMaxRegionGrowRadius(KME_TRegionLabel* rec, int32_t position, const __tag_point* points,
                                int32_t pointCount, int32_t maxRadius, int32_t threshold) {
    if (!has(rec, position) || !points) return;
    const Plane<const int16_t> labels = labelsOf(*rec);
    const auto meetsOther = [&](const __tag_point& p, int radius) {
        return std::any_of(std::begin(kAround), std::end(kAround), [&](const __tag_point& way) {
            const int64_t x = p.x + int64_t{radius} * way.x, y = p.y + int64_t{radius} * way.y;
            if (x < 0 || y < 0 || x >= rec->width || y >= rec->height) return false;
            const int label = labels.at(static_cast<int>(x), static_cast<int>(y));
            return label >= 1 && label <= rec->count && label != position + 1 &&
                   rec->regions[label - 1].tag < threshold;
        });
    };
    int radius = 1;
    // radius is captured by reference, so each round of the loop below tests the new distance.
    const auto free = [&](const __tag_point& p) { return !meetsOther(p, radius); };
    while (radius <= maxRadius && std::all_of(points, points + pointCount, free)) ++radius;
    // A hit at distance 5 stores 6. Without a hit up to a maxRadius of 20 the result is 21, as it
    // also is with an empty list of points. A negative maxRadius gives 1.
    rec->regions[position].growRadius = radius <= maxRadius ? radius + 1 : std::max(maxRadius, 0) + 1;
}

// Follows the outline from pixel to pixel and returns the number of points written. label is the
// number in the map, counted from 1, and not a position.
int32_t KME_TRegionLabel_GetEdgePointList(const KME_TRegionLabel* rec, __tag_point* points, int32_t maxPoints,
                                          uint16_t label) {
    if (!has(rec, label - 1) || !points || maxPoints < 1) return 0;
    const Plane<const int16_t> labels = labelsOf(*rec);
    const KmeRegionItem& box = rec->regions[label - 1];
    const auto inside = [&](__tag_point p) {
        return p.x >= 0 && p.y >= 0 && p.x < rec->width && p.y < rec->height && labels.at(p.x, p.y) == label;
    };
    // Scans the box row by row, so the start has no pixel of the region above it or to its left in
    // the same row. The walk can therefore begin its search below left.
    __tag_point start{box.left, box.top};
    while (start.y <= box.bottom && !inside(start)) {
        start = start.x < box.right ? __tag_point{start.x + 1, start.y} : __tag_point{box.left, start.y + 1};
    }
    if (start.y > box.bottom) return 0;

    // Counter-clockwise from below left.
    const auto next = [](__tag_point p, int direction) {
        // Turns the clockwise table around: direction 0 reads entry 3, below left, direction 1
        // entry 2, below, and direction 3 entry 0, right.
        const __tag_point way = kAround[(11 - direction) % 8];
        return __tag_point{p.x + way.x, p.y + way.y};
    };
    points[0] = start;
    int direction = 0;
    for (int32_t found = 1; found < maxPoints; ++found) {
        int tried = 0;
        while (tried < 8 && !inside(next(points[found - 1], direction))) {
            direction = (direction + 1) % 8;
            ++tried;
        }
        // Only a single pixel without neighbours gets here, and the result is 1.
        if (tried == 8) return found;
        const __tag_point p = next(points[found - 1], direction);
        // The first return to the start ends the walk, and the start is not listed twice.
        if (p.x == start.x && p.y == start.y) return found;
        points[found] = p;
        // Steps back by two directions, to the first neighbour not yet known to be outside. After
        // a step to the right (3) the search goes on below (1).
        direction = (direction + 6) % 8;
    }
    return maxPoints;
}
