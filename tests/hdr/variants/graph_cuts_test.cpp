/*
 * Checks a maximum-flow solver on a pixel grid and the mask functions named lazy_snapping. The
 * solver is used in a fixed order: create the grid, set ties to source and sink, set links between
 * neighbours, compute, then ask each node for its side, where 1 is the sink. Its results are
 * compared with a search through all divisions of a small patch, and its single steps are tried by
 * hand. The mask functions get images whose cheapest border is known, a square, and must draw it
 * as 255 on 0.
 */
#include <gtest/gtest.h>

#include <array>
#include <random>
#include <vector>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "tovalin/toolkit/hdr_ghosts.h"

namespace tov {
namespace {

using test::GuardedPlane;

int32_t nodeAt(const GraphCutsGrid& g, int x, int y) {
    // The grid has a border of one node, hence the 1 added, and is stored in tiles of 8 x 8 nodes.
    // Pixel (6, 0) is node 15 of the first tile, its neighbour (7, 0) is node 72, in the second.
    const int gx = x + 1, gy = y + 1;
    return (gy / 8 * g.tilesPerRow + gx / 8) * 64 + gy % 8 * 8 + gx % 8;
}

struct Graph {
    Graph(int width, int height) { EXPECT_EQ(CreateGraphCuts(&record, nullptr, width, height), TOV_OK); }
    // Also runs after a test has freed the record itself, so freeing twice must do no harm.
    ~Graph() { FreeGraphyCuts(nullptr, &record); }
    GraphCutsGrid record;
};

/// All 512 ways to divide 3 x 3 pixels; of equally cheap ones, the sink gets what all of them give it.
TEST(GraphCuts, FindTheCheapestOfAllDivisions) {
    std::mt19937 random(3);
    for (int round = 0; round < 300; ++round) {
        // The largest ones fill 32 bits, and their sums more.
        const auto any = [&, unit = round % 4 ? 1u : 1u << 28](uint32_t most) {
            return static_cast<uint32_t>(random()) % most * unit;
        };
        // Across a tile's edge, too.
        const int left = round % 2 ? 5 : 0, top = round % 3 ? 6 : 1;
        Graph graph(12, 12);
        std::array<std::array<uint32_t, 2>, 9> ties;
        std::array<std::array<uint32_t, 4>, 9> links{};  // right, back, down, back
        for (int i = 0; i < 9; ++i) {
            const int x = i % 3, y = i / 3, node = nodeAt(graph.record, left + x, top + y);
            auto& tie = ties[static_cast<size_t>(i)];
            auto& link = links[static_cast<size_t>(i)];
            tie = {any(4) * 3, any(4) * 3};
            GraphCuts_SetSTCap(&graph.record, node, tie[0], tie[1]);
            // Direction 1 links to the right and 2 downwards, each with one capacity for the way
            // there and one for the way back. The values are stored as they are passed, so the
            // order in which arguments are evaluated doesn't matter.
            if (x < 2) GraphCuts_SetNeighborCap(&graph.record, node, 1, link[0] = any(6), link[1] = any(6));
            if (y < 2) GraphCuts_SetNeighborCap(&graph.record, node, 2, link[2] = any(6), link[3] = any(6));
        }
        ASSERT_EQ(GraphCuts_ComputeMaxflow(&graph.record), TOV_OK);
        uint64_t least = UINT64_MAX;
        int sink = 0;
        for (int cut = 0; cut < 512; ++cut) {  // a bit for each pixel on the sink's side
            uint64_t cost = 0;
            for (int i = 0; i < 9; ++i) {
                const auto isSink = [=](int j) { return cut >> j & 1; };
                const auto& link = links[static_cast<size_t>(i)];
                // A pixel on the sink's side cuts its tie to the source, and the other way round.
                cost += ties[static_cast<size_t>(i)][isSink(i) ? 0 : 1];
                // Only the direction from the source's side to the sink's counts: the forward link
                // if pixel i is on the source's side, else the one back.
                if (i % 3 < 2 && isSink(i) != isSink(i + 1)) cost += link[isSink(i) ? 1 : 0];
                if (i < 6 && isSink(i) != isSink(i + 3)) cost += link[isSink(i) ? 3 : 2];
            }
            if (cost > least) continue;
            // A cheaper cut starts afresh; an equal one keeps just the pixels that both give to
            // the sink, so 011 and 110 leave 010.
            sink = cost < least ? cut : sink & cut;
            least = cost;
        }
        for (int i = 0; i < 9; ++i)
            ASSERT_EQ(get_segment(&graph.record, nodeAt(graph.record, left + i % 3, top + i / 3)),
                      sink >> i & 1)
                << round << " pixel " << i;
    }
}

TEST(GraphCuts, KeepTheLastTieAndIgnoreStrangers) {
    Graph graph(2, 1);
    const int32_t a = nodeAt(graph.record, 0, 0), b = nodeAt(graph.record, 1, 0);
    GraphCuts_SetSTCap(&graph.record, a, 9, 0);
    GraphCuts_SetSTCap(&graph.record, a, 0, 5);
    // Equal ties leave the earlier one in force. Added up, the three calls would favour the source
    // by 16 to 12; only the 0 and 5 from the second put the node on the sink's side.
    GraphCuts_SetSTCap(&graph.record, a, 7, 7);
    GraphCuts_SetSTCap(&graph.record, b, 3, 0);
    GraphCuts_SetSTCap(&graph.record, -1, 3, 0);
    GraphCuts_SetNeighborCap(&graph.record, 1 << 20, 1, 3, 0);
    // Direction 0 is ignored. A link of 100 between the two would draw b to the sink as well,
    // because 5 outweighs 3.
    GraphCuts_SetNeighborCap(&graph.record, a, 0, 100, 100);
    GraphCuts_ComputeMaxflow(&graph.record);
    EXPECT_EQ(get_segment(&graph.record, a), 1);
    EXPECT_EQ(get_segment(&graph.record, b), 0);
    EXPECT_EQ(get_segment(&graph.record, 1 << 20), 0);
    FreeGraphyCuts(nullptr, &graph.record);
    EXPECT_EQ(GraphCuts_ComputeMaxflow(&graph.record), TOV_INVALID);
    test::failEachAllocation([] {
        GraphCutsGrid record;
        const int32_t status = CreateGraphCuts(&record, nullptr, 20, 20);
        // Runs after a failed creation as well, so whatever CreateGraphCuts leaves in the record
        // must be fit for freeing.
        FreeGraphyCuts(nullptr, &record);
        return status;
    });
}

/// Source - a - b - sink, where the link in the middle is the narrowest place.
TEST(GraphCuts, GoInSteps) {
    Graph graph(9, 1);  // a tile ends between the two
    GraphCutsGrid* const g = &graph.record;
    const int32_t a = nodeAt(*g, 6, 0), b = nodeAt(*g, 7, 0);
    GraphCuts_SetSTCap(g, a, 5, 0);
    GraphCuts_SetSTCap(g, b, 0, 4);
    GraphCuts_SetNeighborCap(g, a, 1, 3, 3);
    EXPECT_EQ(back_to_terminal(g, a), 0);
    // Tied nodes join a tree and become active here, which growing depends on; nodes without a tie
    // stay outside.
    FindActive(g);
    EXPECT_EQ(back_to_terminal(g, a), 1);
    EXPECT_EQ(back_to_terminal(g, nodeAt(*g, 0, 0)), 0);

    int32_t s = -1, t = -1, d = -1;
    ASSERT_EQ(growing(g, &s, &t, &d), 1);
    // growing only reports where the two trees meet and sends no flow, so the same place can be
    // found again from the other side.
    EXPECT_EQ((std::array{s, t, d}), (std::array{a, b, 0}));
    active_pop_front(g);  // the sink's tree finds the same place
    ASSERT_EQ(growing(g, &s, &t, &d), 1);
    EXPECT_EQ((std::array{s, t, d}), (std::array{a, b, 0}));
    active_pop_front(g);
    active_pop_front(g);
    EXPECT_EQ(growing(g, &s, &t, &d), 0);

    // The queue was emptied above, so the flow needs an active node to start from. It can carry 3,
    // the width of the link, which leaves 2 at the source and 1 at the sink, and so a and b end on
    // different sides.
    active_push_back(g, b);
    EXPECT_EQ(MaxFlow(g), TOV_OK);
    orphans_adopt(g);
    EXPECT_EQ(growing(g, &s, &t, &d), 0);
    EXPECT_EQ(get_segment(g, a), 0);
    EXPECT_EQ(get_segment(g, b), 1);
    EXPECT_EQ(GraphCuts_ComputeMaxflow(g), TOV_OK);  // once more changes nothing
    EXPECT_EQ(get_segment(g, b), 1);
}

struct Image {
    Image(int width, int height, int value, int planes = 1) {
        image = {TOV_GRAY8, width, height, {}, {}};
        for (int p = 0; p < planes; ++p) {
            // Each plane has its own allocation, so the pointers stored in `image` stay valid
            // while the vector grows.
            plane.push_back(std::make_unique<GuardedPlane<uint8_t>>(width, height));
            plane.back()->fill(static_cast<uint8_t>(value));
            image.planes[p] = plane.back()->plane().data;
            image.pitches[p] = static_cast<int32_t>(plane.back()->plane().pitch);
        }
    }
    uint8_t& at(int x, int y, size_t p = 0) { return plane[p]->plane().at(x, y); }
    // Right and bottom are exclusive.
    void paint(const __tag_rect& r, int value, size_t p = 0) {
        for (int y = r.top; y < r.bottom; ++y)
            for (int x = r.left; x < r.right; ++x) at(x, y, p) = static_cast<uint8_t>(value);
    }
    std::vector<std::unique_ptr<GuardedPlane<uint8_t>>> plane;
    __tag_PXFR_OFFSCREEN image;
};

constexpr __tag_rect kSquare = {8, 7, 20, 18};

// Outputs start at 7, so a pixel that was never written fails here, too.
void expectSquare(Image& out, const char* what) {
    for (int y = 0; y < 24; ++y)
        for (int x = 0; x < 30; ++x) {
            const bool inside =
                x >= kSquare.left && x < kSquare.right && y >= kSquare.top && y < kSquare.bottom;
            ASSERT_EQ(out.at(x, y), inside ? 255 : 0) << what << " at " << x << ", " << y;
        }
}

TEST(LazySnappingEntries, ReturnTheSquareFromARoughMask) {
    Image sure(30, 24, 0), possible(30, 24, 0), out(30, 24, 7), colours(30, 24, 90, 3), first(30, 24, 100),
        second(30, 24, 140), stripes(30, 24, 0);
    // Every pixel marked as sure must be in the result and none outside the possible ones, so the
    // border has to lie between the two rectangles.
    sure.paint({11, 10, 17, 15}, 255);
    possible.paint({5, 4, 23, 21}, 255);
    colours.paint(kSquare, 160, 1);
    ASSERT_EQ(lazy_snapping_uvmask(nullptr, &colours.image, &sure.image, &possible.image, &out.image),
              TOV_OK);
    expectSquare(out, "colours");

    // Both images agree around the square only.
    second.paint({7, 6, 21, 19}, 100);
    second.paint(kSquare, 140);
    ASSERT_EQ(lazy_snapping_diffmask(nullptr, &first.image, &second.image, &sure.image, &possible.image,
                                     &out.image),
              TOV_OK);
    for (const auto& [x, y, value] : {std::tuple{10, 9, 255}, {5, 5, 0}, {20, 18, 0}})
        EXPECT_EQ(out.at(x, y), value);

    // Flat over two pixels around the square, chequered elsewhere.
    for (int y = 0; y < 24; ++y)
        for (int x = 0; x < 30; ++x) stripes.at(x, y) = (x + y) % 2 ? 200 : 0;
    stripes.paint({6, 5, 22, 20}, 90);
    for (int y = kSquare.top; y < kSquare.bottom; ++y)
        for (int x = kSquare.left; x < kSquare.right; ++x) stripes.at(x, y) = (x + y) % 2 ? 180 : 90;
    // Reads and writes the same mask, so the possible pixels are gone after this call.
    ASSERT_EQ(lazy_snapping_mask(nullptr, &stripes.image, &sure.image, &possible.image, &possible.image),
              TOV_OK);
    EXPECT_EQ(possible.at(9, 8), 255);
    EXPECT_EQ(possible.at(5, 5), 0);
    // One column narrower than the others: sizes must agree.
    Image small(29, 24, 0);
    EXPECT_EQ(lazy_snapping_mask(nullptr, &stripes.image, &sure.image, &small.image, &out.image),
              TOV_INVALID);
    // An image with a single plane has no colours to go by.
    EXPECT_EQ(lazy_snapping_uvmask(nullptr, &first.image, &sure.image, &sure.image, &out.image), TOV_INVALID);
}

TEST(LazySnappingEntries, CutBetweenRectangles) {
    Image a(30, 24, 100, 3), b(30, 24, 140, 3), out(30, 24, 7);
    // They agree in the frame around the square; planes 1 and 2 always.
    for (size_t p : {1u, 2u}) b.paint({0, 0, 30, 24}, 100, p);
    b.paint({6, 5, 22, 20}, 100);
    b.paint(kSquare, 140);
    const auto snap = [&](__tag_rect outer, __tag_rect inner) {
        return lazy_snapping_gray(nullptr, &a.image, &b.image, &out.image, outer, inner);
    };
    ASSERT_EQ(snap({1, 1, 29, 23}, {11, 10, 17, 15}), TOV_OK);
    EXPECT_EQ(out.at(8, 7), 255);
    EXPECT_EQ(out.at(19, 17), 255);
    // Inside the outer rectangle but beyond the ring, so the cut and not the rectangle has removed
    // it.
    EXPECT_EQ(out.at(5, 4), 0);
    const auto grey = out.plane[0]->pixels();
    // The colour planes are equal in both images and must not change the result.
    ASSERT_EQ(lazy_snapping(nullptr, &a.image, &b.image, &out.image, {1, 1, 29, 23}, {11, 10, 17, 15}),
              TOV_OK);
    EXPECT_EQ(out.plane[0]->pixels(), grey);

    // The inner rectangle is cut down to the outer one. The outer's own edge always stays outside,
    // so columns 3 to 22 leave 4 to 21 and rows 3 to 19 leave 4 to 18.
    ASSERT_EQ(snap({3, 3, 23, 20}, {-9, -9, 90, 90}), TOV_OK);
    for (int y = 0; y < 24; ++y)
        for (int x = 0; x < 30; ++x)
            ASSERT_EQ(out.at(x, y), x >= 4 && x < 22 && y >= 4 && y < 19 ? 255 : 0) << x << ", " << y;
    // Without width, turned round, and wholly beside the image: each counts as success and clears
    // the mask that the call before had set.
    for (const __tag_rect& empty : {__tag_rect{9, 9, 9, 9}, {20, 20, 3, 3}, {40, 40, 50, 50}}) {
        EXPECT_EQ(snap(empty, {0, 0, 30, 24}), TOV_OK);
        EXPECT_EQ(out.at(9, 9), 0);
    }
    test::failEachAllocation([&] { return snap({1, 1, 29, 23}, {11, 10, 17, 15}); });
}

}  // namespace
}  // namespace tov
