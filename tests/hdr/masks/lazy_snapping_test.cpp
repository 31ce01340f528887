/*
 * Checks the graph cuts behind three snapping functions against a slow reference that follows the
 * definition literally. PlainCut keeps the graph and pushes flow through it; plainSnap builds it
 * from two seed masks and a strength given by the test, then reads the background off the solved
 * graph. Masks of small random pictures must match byte for byte, so the choice between equal cuts
 * counts too. Smaller tests cover failing allocations and a GridCut of two cells.
 */
#include "hdr/masks/lazy_snapping.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <random>
#include <vector>

#include "hdr/masks/grid_cut.h"
#include "support/fail.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// The definition: every seed tied to its terminal by 2^20, flow pushed along
/// shortest paths until there is none, and everything that can still reach the sink is background.
class PlainCut {
  public:
    // Two extra nodes hold the terminals, which is why pixel nodes start at 2.
    explicit PlainCut(int nodes) : links_(static_cast<size_t>(nodes) + 2) {}

    static constexpr int source = 0, sink = 1;
    // Both directions get an entry even if one is 0: search() looks for neighbours among a node's
    // own entries, and going backwards it would miss one that only has a link towards the node.
    void link(int a, int b, int ab, int ba) {
        links_[static_cast<size_t>(a)][b] += ab;
        links_[static_cast<size_t>(b)][a] += ba;
    }
    void solve() {
        while (true) {
            const std::vector<int> from = search(source, false);
            if (from[sink] < 0) return;
            int flow = 1 << 30;
            for (int n = sink; n != source; n = from[static_cast<size_t>(n)]) {
                flow = std::min(flow, links_[static_cast<size_t>(from[static_cast<size_t>(n)])][n]);
            }
            // What a path takes forwards is given back the other way, so that a later path can
            // undo a choice that turned out poor.
            for (int n = sink; n != source; n = from[static_cast<size_t>(n)]) {
                link(from[static_cast<size_t>(n)], n, -flow, flow);
            }
        }
    }
    std::vector<int> reachesSink() { return search(sink, true); }

  private:
    /// For every node the one it was reached from, or -1.
    std::vector<int> search(int start, bool backwards) {
        std::vector<int> from(links_.size(), -1), queue{start};
        from[static_cast<size_t>(start)] = start;
        for (size_t i = 0; i < queue.size(); ++i) {
            const int n = queue[i];
            for (const auto& [m, capacity] : links_[static_cast<size_t>(n)]) {
                const int left = backwards ? links_[static_cast<size_t>(m)][n] : capacity;
                if (left <= 0 || from[static_cast<size_t>(m)] >= 0) continue;
                from[static_cast<size_t>(m)] = n;
                queue.push_back(m);
            }
        }
        return from;
    }

    std::vector<std::map<int, int>> links_;
};

// Seeds are tied before the margin is looked at, so those on the border count as well. Links start
// inside the margin but go right and down: with a margin of 1 the last column and row are linked
// to the inside, the first ones are not. A frame of twice the margin stays 0.
template <class Strength>
std::vector<uint8_t> plainSnap(Plane<const uint8_t> sure, Plane<const uint8_t> possible, Strength strength,
                               int margin = 1) {
    const int width = sure.width, height = sure.height, much = 1 << 20;
    const auto node = [=](int x, int y) { return 2 + y * width + x; };
    PlainCut cut(width * height);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            // Background wins where the masks disagree, and only 255 makes a foreground seed: 254
            // leaves the choice to the cut.
            if (possible.at(x, y) == 0) {
                cut.link(node(x, y), PlainCut::sink, much, 0);
            } else if (sure.at(x, y) == 255) {
                cut.link(PlainCut::source, node(x, y), much, 0);
            }
            if (x < margin || y < margin || x >= width - margin || y >= height - margin) continue;
            for (const auto& [nx, ny] : {std::pair{x + 1, y}, {x, y + 1}}) {
                if (nx == width || ny == height) continue;
                const int s = strength(x, y, nx, ny);
                cut.link(node(x, y), node(nx, ny), s, s);
            }
        }
    }
    cut.solve();
    const std::vector<int> background = cut.reachesSink();
    std::vector<uint8_t> out(static_cast<size_t>(width * height));
    for (int y = 2 * margin; y < height - 2 * margin; ++y) {
        for (int x = 2 * margin; x < width - 2 * margin; ++x) {
            out[static_cast<size_t>(y * width + x)] =
                background[static_cast<size_t>(node(x, y))] < 0 ? 255 : 0;
        }
    }
    return out;
}

int difference(Plane<const uint8_t> p, int x, int y, int nx, int ny) {
    return std::abs(p.at(x, y) - p.at(nx, ny));
}

TEST(LazySnapping, FindsTheCheapestCut) {
    int foreground = 0, background = 0, drawnOver = 0;
    for (unsigned seed = 1; seed <= 60; ++seed) {
        std::mt19937 random(seed);
        // At least 5 each way, because a margin of 1 then leaves 5 - 4 = 1 pixel to compare.
        const int width = 5 + static_cast<int>(random() % 16), height = 5 + static_cast<int>(random() % 12);
        GuardedPlane<uint8_t> a(width, height, seed), b(width, height, seed + 100), sure(width, height),
            possible(width, height), inPlace(width, height), out(width, height);
        // Few levels give many equal cuts, where the choice between them shows.
        const int levels = seed % 2 ? 3 : 250;
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                a.plane().at(x, y) = static_cast<uint8_t>(a.plane().at(x, y) % levels);
                b.plane().at(x, y) = static_cast<uint8_t>(b.plane().at(x, y) % levels);
                const unsigned kind = random() % 24;
                sure.plane().at(x, y) = kind < 2 ? 255 : kind == 2 ? 254 : 0;
                possible.plane().at(x, y) = kind == 0 || kind > 21 ? 0 : 1;
                inPlace.plane().at(x, y) = possible.plane().at(x, y);
            }
        }
        // Flat parts give the strongest links, 10000 / 4 = 2500. Four of them stay far below the
        // 2^20 of a seed, so no seed is drawn over.
        const auto byColour = plainSnap(sure, possible, [&](int x, int y, int nx, int ny) {
            return 10000 / (4 * (difference(a, x, y, nx, ny) + difference(b, x, y, nx, ny)) + 4);
        });
        ASSERT_EQ(lazy_snapping_uvmask(a, b, sure, possible, out), Status::ok);
        ASSERT_EQ(out.pixels(), byColour) << "seed " << seed;

        const auto byDifference = plainSnap(sure, possible, [&](int x, int y, int nx, int ny) {
            const int p = a.plane().at(x, y) - b.plane().at(x, y);
            const int q = a.plane().at(nx, ny) - b.plane().at(nx, ny);
            return (p * p + q * q) / (4 * (difference(a, x, y, nx, ny) + difference(b, x, y, nx, ny)) + 4);
        });
        // One plane is input and output here, so the result must not depend on seeds that were
        // already overwritten.
        ASSERT_EQ(lazy_snapping_diffmask(a, b, sure, inPlace, inPlace), Status::ok);
        ASSERT_EQ(inPlace.pixels(), byDifference) << "seed " << seed;
        for (const uint8_t pixel : byDifference) ++(pixel ? foreground : background);

        // Here links are strong enough to draw seeds over.
        const auto bySquares = plainSnap(
            sure, possible,
            [&](int x, int y, int nx, int ny) {
                // Two such links outweigh the single tie of a seed, so the cheapest cut may give
                // up the seed instead.
                if (b.plane().at(x, y) == 0 || b.plane().at(nx, ny) == 0) return 1 << 20;
                const int p = a.plane().at(x, y) - b.plane().at(x, y);
                const int q = a.plane().at(nx, ny) - b.plane().at(nx, ny);
                return p * p + q * q;
            },
            0);
        const Plane<const uint8_t> first[] = {a}, second[] = {b};
        ASSERT_EQ(lazy_snapping(first, second, sure, possible, out), Status::ok);
        ASSERT_EQ(out.pixels(), bySquares) << "seed " << seed;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                drawnOver += possible.plane().at(x, y) == 0 && out.plane().at(x, y);
    }
    EXPECT_GT(drawnOver, 0);
    EXPECT_GT(foreground, 1000);
    EXPECT_GT(background, 1000);
}

// Each round lets a later allocation fail. The first round without a failure ends the test well,
// and has to come by n = 9.
TEST(LazySnapping, SaysWhenMemoryIsShort) {
    GuardedPlane<uint8_t> image(9, 9), out(9, 9);
    for (int n = 1; n < 10; ++n) {
        test::FailAllocation fail(n);
        const Status status = lazy_snapping_uvmask(image, image, image, image, out);
        if (!fail.happened()) return;
        EXPECT_EQ(status, Status::noMemory);
    }
    FAIL() << "more allocations than expected";
}

// Positive ties lead to the source, negative ones to the sink. With the link a flow of min(5, 4,
// 3) = 3 uses up the tie of the right cell, which then no longer reaches the sink. Without it that
// tie stays open and the cell is background.
TEST(GridCut, WeighsTiesAgainstLinks) {
    GridCut cut(2, 1), apart(2, 1);
    for (GridCut<>* c : {&cut, &apart}) {
        ASSERT_TRUE(*c);
        c->addTerminal(0, 0, 5);
        c->addTerminal(1, 0, -3);
    }
    cut.join(0, 0, GridCut<>::right, 4);
    cut.solve();
    apart.solve();
    EXPECT_FALSE(cut.onSinkSide(0, 0));
    EXPECT_FALSE(cut.onSinkSide(1, 0));
    EXPECT_FALSE(apart.onSinkSide(0, 0));
    EXPECT_TRUE(apart.onSinkSide(1, 0));
}

}  // namespace
}  // namespace tov
