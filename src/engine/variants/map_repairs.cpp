/*
 * Repairs depth maps and matcher weights with independent passes. fillWideRegionsFromSurround
 * labels regions in a copy of the mask and levels them one after another. fillHolesByColourDisc
 * gathers neighbours in two sums, by likeness of colour, and lets holeValue choose between them.
 * The two band functions hold no state and touch just the rows of the planes passed in.
 */
#include "engine/variants/map_repairs.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "imgproc/parallel/bands.h"
#include "mat/regions.h"

namespace tov {
namespace {

/// The level that a hundredth of the map lies above, in the region's box and 4 pixels around it, where there
/// is no region.
int surroundingLevel(Plane<const uint8_t> regions, const FloodStats& box, Plane<const uint8_t> map) {
    constexpr int kAround = 4;
    int histogram[256] = {}, count = 0;
    for (int y = std::max(box.minY - kAround, 0); y <= std::min(box.maxY + kAround, map.height - 1); ++y)
        for (int x = std::max(box.minX - kAround, 0); x <= std::min(box.maxX + kAround, map.width - 1); ++x)
            if (regions.at(x, y) == 0) {
                ++histogram[map.at(x, y)];
                ++count;
            }
    // Of 200 pixels the 2 highest are passed over, and the level of the third is taken, so single
    // outliers don't decide. Without any pixel around, the walk ends at level 0.
    const int rank = static_cast<int>(static_cast<float>(count) * 0.01f + 0.5f);
    int level = 255;
    for (int above = histogram[255]; above <= rank && level > 0;) above += histogram[--level];
    return level;
}

struct Offset {
    int x, y;
};
struct Sum {
    int total = 0, count = 0;

    void add(int value) {
        total += value;
        ++count;
    }
    // Needs at least one value; holeValue checks the count first.
    int mean() const { return total / count; }
    // Three values of 100 give 75, and no values give 0 without a division by zero. The fewer the
    // values, the stronger the reduction.
    int lowered() const { return total / (count + 1); }
};

int maxDifference(const Bgr& a, const Bgr& b) {
    return std::max({std::abs(a.b - b.b), std::abs(a.g - b.g), std::abs(a.r - b.r)});
}

/// What a hole in a place of this brightness takes from its neighbours of similar and of other colour.
int holeValue(int brightness, const Sum& similar, const Sum& other) {
    // In very dark or bright places colour tells little apart, so both sums compete, and the one
    // with more support loses less.
    if (brightness < 64 || brightness > 224) return std::max(similar.lowered(), other.lowered());
    if (similar.count >= 3) return similar.mean();
    return other.count ? other.mean() : 0;
}

}  // namespace

Status fillWideRegionsFromSurround(Plane<const uint8_t> mask, AreaRange area, Plane<uint8_t> map) {
    constexpr uint8_t kRegion = 255, kSeen = 250;
    const Buf<uint8_t> block = Buf<uint8_t>::alloc(int64_t{mask.width} * mask.height);
    if (!block) return Status::noMemory;
    const Plane<uint8_t> regions = block.plane(mask.width, mask.height);
    for (int y = 0; y < mask.height; ++y)
        for (int x = 0; x < mask.width; ++x) regions.at(x, y) = mask.at(x, y) > 252 ? kRegion : 0;

    return forRegions(regions, kRegion, [&](FloodFill& fill, __tag_point seed) {
        // The new label isn't 0, so regions already visited, even those passed over below, don't
        // count as surroundings.
        const FloodStats box = fill(seed, kSeen, 8);
        // A box of 40 x 10 passes, one of 30 x 10 doesn't.
        if (box.area <= area.least || box.area > area.most || box.width() <= 3 * box.height()) return;
        const int level = surroundingLevel(regions, box, map);
        for (int y = box.minY; y <= box.maxY; ++y)
            for (int x = box.minX; x <= box.maxX; ++x)
                if (regions.at(x, y) == kSeen) map.at(x, y) = static_cast<uint8_t>(level);
    });
}

Status fillHolesByColourDisc(QcvParallelPool* pool, const ImageMat& colour, int window, int threshold,
                             ImageMat& map) {
    // An even window acts like the next odd one: 6 and 7 both give radius 3. The mirrored border
    // leaves out the edge pixel itself, so the radius must be smaller than either side.
    const int radius = window / 2;
    if (colour.empty() || colour.type != kU8C3 || map.type != kU8 || map.rows != colour.rows ||
        map.cols != colour.cols || radius < 1 || radius >= std::min(map.rows, map.cols))
        return Status::invalid;
    ImageMat colours, values;
    TOV_TRY(matCopyMakeBorder(colour, colours, radius, radius, radius, radius, kBorderReflect101));
    // The border spares range checks in the loop. As values are read from this copy, rows can be
    // written in parallel and a filled hole doesn't feed its neighbours.
    TOV_TRY(matCopyMakeBorder(map, values, radius, radius, radius, radius, kBorderReflect101));
    const Plane<const Bgr> from = std::as_const(colours).plane<Bgr>();
    const Plane<const uint8_t> known = std::as_const(values).plane();

    const int side = 2 * radius + 1;
    const Buf<Offset> disc = Buf<Offset>::alloc(int64_t{side} * side);
    if (!disc) return Status::noMemory;
    int count = 0;
    // The offsets are listed once for all pixels; radius 2 keeps 13 of 25.
    for (int y = -radius; y <= radius; ++y)
        for (int x = -radius; x <= radius; ++x)
            if (x * x + y * y <= radius * radius) disc[count++] = {x, y};

    forEachRow(pool, map.rows, [&](int y) {
        uint8_t* const row = map.row(y);
        for (int x = 0; x < map.cols; ++x) {
            if (row[x]) continue;
            const Bgr& own = from.at(x + radius, y + radius);
            Sum similar, other;
            for (int i = 0; i < count; ++i) {
                const int nx = x + radius + disc[i].x, ny = y + radius + disc[i].y;
                // Skips other holes and the pixel itself.
                if (const int value = known.at(nx, ny))
                    (maxDifference(own, from.at(nx, ny)) < threshold ? similar : other).add(value);
            }
            row[x] = static_cast<uint8_t>(holeValue(std::max({own.b, own.g, own.r}), similar, other));
        }
    });
    return Status::ok;
}

void invertAndMarkBelowBand(Plane<const uint8_t> map, int threshold, Plane<uint8_t> inverted,
                            Plane<uint8_t> mark) {
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) {
            const int value = map.at(x, y);
            // The outputs keep their content here, so the caller has to set them beforehand.
            if (value == 0) continue;
            inverted.at(x, y) = static_cast<uint8_t>(255 - value);
            if (value < threshold) mark.at(x, y) = 255;
        }
}

void adjustMatchWeightsBand(const WeightEvidence& e, Plane<uint32_t> weights, Plane<uint8_t> map) {
    constexpr uint32_t kOffered = 1024;
    for (int y = 0; y < map.height; ++y)
        for (int x = 0; x < map.width; ++x) {
            uint32_t& weight = weights.at(x, y);
            if (e.known1.at(x, y) == 0 && e.known2.at(x, y) == 0 && e.offer.at(x, y) > e.offerAbove) {
                map.at(x, y) = e.offer.at(x, y);
                weight = kOffered;
            } else if (e.upper.at(x, y) - e.lower.at(x, y) > e.gap) {
                // Widened because four times a large weight would overflow 32 bits.
                weight = static_cast<uint32_t>(uint64_t{weight} * 4 / 5);
            }
            // Comes last and therefore also halves a weight just set, 1024 to 512. One of 1000
            // that lost its fifth goes from 800 to 400.
            if (e.doubted.at(x, y) == 255 && e.spared.at(x, y) == 0) weight /= 2;
        }
}

}  // namespace tov
