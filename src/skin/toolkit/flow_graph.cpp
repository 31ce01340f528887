// A graph with any edges, for the cuts of the matting. Half-edges are the links of the solver.
#include <algorithm>

#include "base/max_flow.h"
#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_matting.h"

namespace {

// Ends the lists of nodes and half-edges. 0 can't do so, as it is a valid index.
constexpr uint32_t kNone = 0xFFFFFFFF;
// Compared with the capacity of the graph, not with the nodes in use.
constexpr uint32_t kMostNodes = 81920;

/// Lets the solver work in a caller's record. One queue and one block for lost nodes do, so the record's
/// other lists stay empty.
struct Links {
    using Capacity = int64_t;
    static constexpr uint32_t kNoNode = kNone;

    // A reference, so the solver's changes to capacities, trees and queue stay in the caller's
    // graph.
    MskdGraph& g;

    // kfvideomskd_Add_Node goes on counting when the graph is full, so the count alone could lead
    // past the array.
    int64_t nodeCount() const { return std::min(g.nodeCount, g.nodeCapacity); }
    MskdGraphNode& node(uint32_t i) const { return g.nodes[i]; }
    bool ofSink(uint32_t i) const { return g.nodes[i].flags & 1; }
    // Clears the three lowest flags and sets the lowest one for the sink's tree; the higher bits
    // of the mask survive.
    void setTree(uint32_t i, bool sink) const { g.nodes[i].flags = (g.nodes[i].flags & 0xF8) | sink; }
    template <class F>
    bool anyLink(uint32_t i, const F& f) const {
        // Follows the node's list of outgoing half-edges and stops at the first for which f holds.
        for (uint32_t e = g.nodes[i].first; e != kNone; e = g.halfEdges[e].next)
            if (f(e)) return true;
        return false;
    }
    uint32_t head(uint32_t e) const { return g.halfEdges[e].head; }
    uint32_t sister(uint32_t e) const { return g.halfEdges[e].sister; }
    int64_t& capacity(uint32_t e) const { return g.halfEdges[e].residual; }
    uint32_t& front() const { return g.activeFirst; }
    uint32_t& back() const { return g.activeLast; }
    // Shifted by one, because record 0 of the block holds the link to the next block.
    uint32_t& lost(int64_t k) const { return g.orphanBlocks[k + 1].node; }
};

/// The first record links the blocks.
bool addOrphanBlock(PlatMemHandle memory, MskdGraph& graph) {
    // One record for each possible node and one more for the link. The new block goes to the
    // front, where lost() looks; earlier ones stay linked until kfvideomskd_Free_Fgraph.
    auto block = tov::Buf<MskdOrphan>::alloc(int64_t{graph.nodeCapacity} + 1, memory);
    if (!block) return false;
    block[0] = {0, graph.orphanBlocks};
    graph.orphanBlocks = block.release();
    return true;
}

}  // namespace

int32_t kfvideomskd_Alloc_Fgraph(PlatMemHandle memory, MskdGraph* graph, uint32_t nodes, uint32_t halfEdges) {
    if (!graph) return MSKD_NULL;
    *graph = {};
    graph->nodeCapacity = nodes;
    graph->halfEdgeCapacity = halfEdges;
    auto nodeBlock = tov::Buf<MskdGraphNode>::zeroed(nodes, memory);
    auto edgeBlock = tov::Buf<MskdHalfEdge>::zeroed(halfEdges, memory);
    // Both blocks are checked before either is handed over, so after a failure the graph holds no
    // pointer to them.
    if (!nodeBlock || !edgeBlock) return MSKD_NO_MEMORY;
    graph->nodes = nodeBlock.release();
    graph->halfEdges = edgeBlock.release();
    return 0;
}

int32_t kfvideomskd_Free_Fgraph(PlatMemHandle memory, MskdGraph* graph) {
    if (!graph) return 0;
    PlatMemFree(memory, graph->nodes);
    PlatMemFree(memory, graph->halfEdges);
    while (MskdOrphan* const block = graph->orphanBlocks) {
        // The link lies inside the block, so it has to be read before the block is freed.
        graph->orphanBlocks = block->next;
        PlatMemFree(memory, block);
    }
    *graph = {};
    return 0;
}

uint32_t kfvideomskd_Add_Node(MskdGraph* graph) {
    if (!graph) return kNone;
    // The count rises even when there is no room; the caller learns of that from kNone.
    const uint32_t i = graph->nodeCount++;
    if (i >= graph->nodeCapacity) return kNone;
    graph->nodes[i].first = graph->nodes[i].parent = graph->nodes[i].next = kNone;
    return i;
}

int32_t kfvideomskd_Add_Edge(MskdGraph* graph, uint32_t from, uint32_t to, int64_t capacity,
                             int64_t reverseCapacity) {
    if (!graph) return MSKD_NULL;
    const uint32_t k = graph->halfEdgeCount;
    graph->halfEdgeCount += 2;
    // An edge that doesn't fit is left out, though counted. The sum is taken in 64 bits so that it
    // can't wrap round.
    if (uint64_t{k} + 1 >= graph->halfEdgeCapacity) return 0;
    MskdGraphNode &a = graph->nodes[from], &b = graph->nodes[to];
    // The two directions lie side by side and name each other as sisters. A first edge from 3 to 7
    // makes half-edge 0 with head 7 and sister 1, and half-edge 1 with head 3 and sister 0. Each
    // goes to the front of its node's list.
    graph->halfEdges[k] = {to, a.first, k + 1, capacity};
    a.first = k;
    graph->halfEdges[k + 1] = {from, b.first, k, reverseCapacity};
    b.first = k + 1;
    return 0;
}

int32_t kfvideomskd_Set_t_Weight(MskdGraph* graph, uint32_t node, int64_t source, int64_t sink) {
    if (!graph) return MSKD_NULL;
    // Only the difference is kept, positive towards the source; what both sides share flows at
    // once. After 5 and 2 the terminal is 3 and the flow 2; adding 1 and 6 makes 4 against 6, so
    // the flow grows to 6 and the terminal becomes -2.
    int64_t& terminal = graph->nodes[node].terminal;
    (terminal > 0 ? source : sink) += terminal > 0 ? terminal : -terminal;
    graph->flow += std::min(source, sink);
    terminal = source - sink;
    return 0;
}

int32_t kfvideomskd_MaxFlow(PlatMemHandle memory, MskdGraph* graph) {
    if (!graph) return MSKD_NULL;
    if (graph->nodeCapacity > kMostNodes) return MSKD_TOO_LARGE;
    if (!addOrphanBlock(memory, *graph)) return MSKD_NO_MEMORY;
    // Empties the queue, which is linked by index, before the solver starts.
    graph->newFirst = graph->newLast = kNone;
    Links links{*graph};
    // Added to the flow that kfvideomskd_Set_t_Weight has already passed straight through the
    // nodes.
    graph->flow += tov::FlowSolver(links).solve();
    return 0;
}
