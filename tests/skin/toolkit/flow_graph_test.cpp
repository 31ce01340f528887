/*
 * Checks the maximum flow against an exhaustive search on small random graphs. A maximum flow
 * equals the cheapest cut between source and sink, so trying every division of the nodes gives the
 * right answer independently. A second case checks the refusals: too many nodes, no memory and a
 * graph that is too large.
 */
#include <gtest/gtest.h>

#include <vector>

#include "pictures.h"
#include "support/fail.h"
#include "tovalin/toolkit/skin_matting.h"

namespace tov::test {
namespace {

struct Edge {
    uint32_t a, b;
    int64_t there, back;
};

TEST(FlowGraph, FindsTheCheapestCut) {
    Random random(41);
    for (int round = 0; round < 400; ++round) {
        const auto n = static_cast<uint32_t>(random(1, 10));
        std::vector<int64_t> source(n), sink(n);
        std::vector<Edge> edges(static_cast<size_t>(random(0, 25)));
        MskdGraph graph;
        // Every edge takes two half-edges, one for each direction, hence twice the number of
        // edges.
        ASSERT_EQ(kfvideomskd_Alloc_Fgraph(nullptr, &graph, n + 2, static_cast<uint32_t>(2 * edges.size())),
                  0);
        for (uint32_t i = 0; i < n; ++i) {
            ASSERT_EQ(kfvideomskd_Add_Node(&graph), i);
            source[i] = random(0, 20);
            sink[i] = random(0, 20);
            kfvideomskd_Set_t_Weight(&graph, i, source[i], sink[i]);
        }
        const int last = static_cast<int>(n) - 1;
        for (Edge& e : edges) {
            e = {static_cast<uint32_t>(random(0, last)), static_cast<uint32_t>(random(0, last)),
                 random(0, 15), random(0, 15)};
            kfvideomskd_Add_Edge(&graph, e.a, e.b, e.there, e.back);
        }
        // A node on the sink side cuts its link from the source and one on the source side its
        // link to the sink. An edge costs only in the direction that leaves the source side, so
        // one from a node to itself costs nothing.
        const auto cost = [&](auto onSinkSide) {
            int64_t sum = 0;
            for (uint32_t i = 0; i < n; ++i) sum += onSinkSide(i) ? source[i] : sink[i];
            for (const Edge& e : edges) {
                if (!onSinkSide(e.a) && onSinkSide(e.b)) sum += e.there;
                if (!onSinkSide(e.b) && onSinkSide(e.a)) sum += e.back;
            }
            return sum;
        };
        int64_t least = INT64_MAX;
        // Each bit of cut puts one node on the sink side; ten nodes make at most 1024 cuts.
        for (uint32_t cut = 0; cut < 1u << n; ++cut)
            least = std::min(least, cost([=](uint32_t i) { return (cut >> i & 1) != 0; }));
        ASSERT_EQ(kfvideomskd_MaxFlow(nullptr, &graph), 0);
        EXPECT_EQ(graph.flow, least);
        // Several cuts can be equally cheap, so the sides marked in the flags are judged by their
        // cost and not compared with one particular cut.
        EXPECT_EQ(cost([&](uint32_t i) { return (graph.nodes[i].flags & 1) != 0; }), least);
        kfvideomskd_Free_Fgraph(nullptr, &graph);
    }
}

TEST(FlowGraph, RefusesWhatItHasNoRoomFor) {
    MskdGraph graph;
    ASSERT_EQ(kfvideomskd_Alloc_Fgraph(nullptr, &graph, 2, 2), 0);
    kfvideomskd_Add_Node(&graph);
    kfvideomskd_Add_Node(&graph);
    EXPECT_EQ(kfvideomskd_Add_Node(&graph), 0xFFFFFFFF);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(kfvideomskd_Add_Edge(&graph, 0, 1, 5, 5), 0);
    EXPECT_EQ(graph.halfEdgeCount, 4u);
    kfvideomskd_Set_t_Weight(&graph, 0, 9, 0);
    kfvideomskd_Set_t_Weight(&graph, 1, 0, 9);
    {
        const FailAllocation fail(1);
        EXPECT_EQ(kfvideomskd_MaxFlow(nullptr, &graph), MSKD_NO_MEMORY);
    }
    EXPECT_EQ(kfvideomskd_MaxFlow(nullptr, &graph), 0);
    EXPECT_EQ(graph.flow, 5);
    kfvideomskd_Free_Fgraph(nullptr, &graph);
    graph.nodeCapacity = 81921;
    // The graph has already been freed, so this refusal must come from the capacity alone, before
    // any node is read.
    EXPECT_EQ(kfvideomskd_MaxFlow(nullptr, &graph), MSKD_TOO_LARGE);
}

}  // namespace
}  // namespace tov::test
