/*
 * Sorts pixels into seeds and open ones, gives neighbours a strength by which they hold together,
 * and reads the new mask off the cheapest cut. The first three mask functions differ only in the
 * strength they hand to snap, which keeps seeds out of the grid and turns links to them into ties.
 * lazy_snapping makes seeds ordinary nodes with strong ties instead. In both, seeds are copied
 * first and `out` is written after the cut is solved, which is what lets `out` be `possible`.
 */
#include "hdr/masks/lazy_snapping.h"

#include <algorithm>
#include <cstdlib>

#include "base/buf.h"
#include "hdr/masks/grid_cut.h"

namespace tov {
namespace {

enum Seed : int8_t { open, foreground, background };

Buf<int8_t> seedsOf(Plane<const uint8_t> sure, Plane<const uint8_t> possible) {
    Buf<int8_t> seeds = Buf<int8_t>::alloc(int64_t{sure.width} * sure.height);
    if (!seeds) return seeds;
    for (int y = 0; y < sure.height; ++y) {
        int8_t* const out = seeds.data() + int64_t{y} * sure.width;
        for (int x = 0; x < sure.width; ++x) {
            // Background is tested first, so it wins where both masks claim a pixel. Only 255
            // makes a foreground seed: 254 in `sure` leaves the pixel open.
            out[x] = possible.at(x, y) == 0 ? background : sure.at(x, y) == 255 ? foreground : open;
        }
    }
    return seeds;
}

/// The cut with links of strength(x, y, x of the neighbour, y of the neighbour), which are too weak to tear a
/// seed from its side. So seeds aren't part of the grid: a link to one ties its other end to the source or
/// the sink. The outermost pixels have links from one side only, and the two outermost rows and columns stay
/// 0.
template <class Strength>
Status snap(Plane<const uint8_t> sure, Plane<const uint8_t> possible, Plane<uint8_t> out,
            const Strength& strength) {
    const int width = sure.width, height = sure.height;
    const Buf<int8_t> seedMap = seedsOf(sure, possible);
    GridCut cut(width, height);
    if (!seedMap || !cut) return Status::noMemory;
    const Plane<int8_t> seeds = seedMap.plane(width, height);

    const auto link = [&](int x, int y, int nx, int ny, GridCut<>::Direction towards) {
        const int8_t here = seeds.at(x, y), there = seeds.at(nx, ny);
        // A link between two seeds costs the same in every cut, since neither can change sides, so
        // it is left out.
        if (here != open && there != open) return;
        const int s = strength(x, y, nx, ny);
        if (here == open && there == open) {
            cut.join(x, y, towards, s);
        } else if (here == open) {
            // Ties add up with their signs: an open pixel with a foreground seed at strength 30
            // and a background seed at 12 ends up tied to the source by 18.
            cut.addTerminal(x, y, there == foreground ? s : -s);
        } else {
            cut.addTerminal(nx, ny, here == foreground ? s : -s);
        }
    };
    // Each link is made once, from its upper or left end. Starting at 1 and ending before the last
    // row and column keeps x + 1 and y + 1 inside the planes.
    for (int y = 1; y < height - 1; ++y) {
        for (int x = 1; x < width - 1; ++x) {
            link(x, y, x, y + 1, GridCut<>::down);
            link(x, y, x + 1, y, GridCut<>::right);
        }
    }
    cut.solve();

    for (int y = 0; y < height; ++y) {
        uint8_t* const row = out.row(y);
        std::fill_n(row, width, uint8_t{0});
        if (y < 2 || y >= height - 2) continue;
        for (int x = 2; x < width - 2; ++x) {
            // The node of a seed has neither links nor ties, so the cut knows nothing about it and
            // the seed map answers instead.
            const bool inside = seeds.at(x, y) == open ? !cut.onSinkSide(x, y) : seeds.at(x, y) == foreground;
            row[x] = inside ? 255 : 0;
        }
    }
    return Status::ok;
}

int distance(Plane<const uint8_t> plane, int x, int y, int nx, int ny) {
    return std::abs(plane.at(x, y) - plane.at(nx, ny));
}

}  // namespace

Status lazy_snapping_uvmask(Plane<const uint8_t> u, Plane<const uint8_t> v, Plane<const uint8_t> sure,
                            Plane<const uint8_t> possible, Plane<uint8_t> out) {
    return snap(sure, possible, out, [&](int x, int y, int nx, int ny) {
        // Equal colours give 10000 / 4 = 2500, a step of 10 in all gives 10000 / 44 = 227, and the
        // largest step of 510 still gives 4. The 4 in the divisor also prevents a division by
        // zero.
        return 10000 / (4 * (distance(u, x, y, nx, ny) + distance(v, x, y, nx, ny)) + 4);
    });
}

Status lazy_snapping_diffmask(Plane<const uint8_t> a, Plane<const uint8_t> b, Plane<const uint8_t> sure,
                              Plane<const uint8_t> possible, Plane<uint8_t> out) {
    return snap(sure, possible, out, [&](int x, int y, int nx, int ny) {
        const int here = a.at(x, y) - b.at(x, y), there = a.at(nx, ny) - b.at(nx, ny);
        // Where the images differ by 20 at both ends, flat surroundings give 800 / 4 = 200, but an
        // edge of 20 in both images gives 800 / 164 = 4. Where they agree at both ends the link is
        // 0 and costs nothing to cut.
        return (here * here + there * there) /
               (4 * (distance(a, x, y, nx, ny) + distance(b, x, y, nx, ny)) + 4);
    });
}

Status lazy_snapping_mask(Plane<const uint8_t> luma, Plane<const uint8_t> sure, Plane<const uint8_t> possible,
                          Plane<uint8_t> out) {
    return snap(sure, possible, out,
                [&](int x, int y, int nx, int ny) { return distance(luma, x, y, nx, ny); });
}

Status lazy_snapping(std::span<const Plane<const uint8_t>> a, std::span<const Plane<const uint8_t>> b,
                     Plane<const uint8_t> sure, Plane<const uint8_t> possible, Plane<uint8_t> out) {
    // Four such links and a tie make 5 * 2^20, which fits the grid's int32_t. One plane adds at
    // most 2 * 255^2 = 130050 to a link. With three planes, four links can reach 1560600, more
    // than a seed's tie, and so pull it over.
    constexpr int kMost = 1 << 20;  ///< of seeds, and of links where `b` shows nothing
    const int width = sure.width, height = sure.height;
    const Buf<int8_t> seeds = seedsOf(sure, possible);
    GridCut cut(width, height);
    if (!seeds || !cut) return Status::noMemory;
    const auto strength = [&](int x, int y, int nx, int ny) {
        // Needs at least one plane in `b`, and as many there as in `a`.
        if (b[0].at(x, y) == 0 || b[0].at(nx, ny) == 0) return kMost;
        int sum = 0;
        for (size_t p = 0; p < a.size(); ++p) {
            const int here = a[p].at(x, y) - b[p].at(x, y), there = a[p].at(nx, ny) - b[p].at(nx, ny);
            sum += here * here + there * there;
        }
        return sum;
    };
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            const int8_t seed = seeds[int64_t{y} * width + x];
            if (seed != open) cut.addTerminal(x, y, seed == foreground ? kMost : -kMost);
            if (y + 1 < height) cut.join(x, y, GridCut<>::down, strength(x, y, x, y + 1));
            if (x + 1 < width) cut.join(x, y, GridCut<>::right, strength(x, y, x + 1, y));
        }
    }
    cut.solve();
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) out.at(x, y) = cut.onSinkSide(x, y) ? 0 : 255;
    return Status::ok;
}

}  // namespace tov
