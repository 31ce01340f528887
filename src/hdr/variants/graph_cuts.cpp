// The grid cut for callers of the C interface, who number nodes by tiles and may link them unequally.
#include <new>

#include "hdr/masks/grid_cut.h"
#include "tovalin/toolkit/hdr_ghosts.h"

namespace {

/// Callers have 32 bits for each strength, which add up to more.
using Solver = tov::GridCut<int64_t>;

// Strengths wait here as the caller gave them, and FindActive hands them to the solver in one go.
// The two "from" fields are the strengths of the links back from that neighbour to this node.
struct Node {
    int64_t terminal;  ///< to the source, or negative to the sink
    uint32_t right, fromRight, down, fromDown;
};

// The solver is declared before the flow because the flow is constructed from it.
struct Cut {
    Solver solver;
    tov::FlowSolver<Solver> flow{solver};
    tov::Buf<Node> nodes;
    bool started = false;

    Cut(int width, int height)
        : solver(width, height), nodes(tov::Buf<Node>::zeroed(int64_t{width} * height)) {}
};

Cut* cutOf(const GraphCutsGrid* graph) { return graph ? static_cast<Cut*>(graph->cut) : nullptr; }

struct Place {
    int x, y;
};
// Nodes count through one 8 x 8 tile before the next. With 3 tiles in a row, node 200 is in tile 3
// with 8 left over, which makes it x = 0, y = 9.
Place placeOf(const GraphCutsGrid& graph, int node) {
    const int tile = node / 64;
    return {tile % graph.tilesPerRow * 8 + node % 8, tile / graph.tilesPerRow * 8 + node / 8 % 8};
}

// Null covers a missing graph, a graph without a cut and a number out of range, so the functions
// below use it as their check of both arguments.
Node* nodeOf(const GraphCutsGrid* graph, int node) {
    const Cut* const cut = cutOf(graph);
    return cut && node >= 0 && node < cut->nodes.size() ? &cut->nodes[node] : nullptr;
}

// The inverse of placeOf: x = 0, y = 9 with 3 tiles in a row gives (1 * 3 + 0) * 64 + 1 * 8 + 0 =
// 200.
int32_t numberOf(const GraphCutsGrid& graph, uint32_t index) {
    const Solver& solver = cutOf(&graph)->solver;
    const int x = solver.xOf(index), y = solver.yOf(index);
    return (y / 8 * graph.tilesPerRow + x / 8) * 64 + y % 8 * 8 + x % 8;
}

uint32_t indexOf(const GraphCutsGrid& graph, int node) {
    const Place at = placeOf(graph, node);
    return cutOf(&graph)->solver.index(at.x, at.y);
}

/// A link that is stronger one way is one of the mean strength, and ties that charge the difference to
/// whichever side its ends fall on. Everything counts twice, so that means are whole.
void link(Solver& solver, Place from, Place to, Solver::Direction towards, int64_t there, int64_t back) {
    // For 5 there and 1 back, the link is 6 and the ties are -4 and 4. Cutting it costs 14 one way
    // and 6 the other, and ends on one side cost 4: that is 10, 2 and 0, twice the strengths,
    // above a constant that moves no cut.
    if (there == 0 && back == 0) return;
    solver.join(from.x, from.y, towards, there + back);
    solver.addTerminal(from.x, from.y, back - there);
    solver.addTerminal(to.x, to.y, there - back);
}

}  // namespace

int32_t CreateGraphCuts(GraphCutsGrid* graph, PlatMemHandle memory, int32_t width, int32_t height) {
    if (!graph) return TOV_INVALID;
    *graph = {};
    if (width < 1 || height < 1 || int64_t{width} * height > 1 << 28) return TOV_INVALID;
    // Sizes become multiples of 8 with at least two columns and rows to spare: 6 becomes 8, but 7
    // becomes 16.
    graph->paddedWidth = (width + 1) / 8 * 8 + 8;
    graph->paddedHeight = (height + 1) / 8 * 8 + 8;
    graph->tilesPerRow = graph->paddedWidth / 8;
    const tov::WorkMemory callers(memory);
    void* const block = PlatMemAlloc(memory, sizeof(Cut));
    if (!block) return TOV_NO_MEMORY;
    auto* const cut = new (block) Cut(graph->paddedWidth, graph->paddedHeight);
    // The cut is stored before its buffers are checked, so that FreeGraphyCuts can find it and
    // undo a partial allocation.
    graph->cut = cut;
    if (cut->solver && cut->nodes) return TOV_OK;
    FreeGraphyCuts(memory, graph);
    return TOV_NO_MEMORY;
}

void GraphCuts_SetSTCap(GraphCutsGrid* graph, int32_t node, uint32_t source, uint32_t sink) {
    Node* const n = nodeOf(graph, node);
    // Only the difference matters to a cut, so 7 and 4 become 3 towards the source. It is widened
    // first because unsigned subtraction would wrap. An equal pair leaves the earlier tie as it
    // was.
    if (n && source != sink) n->terminal = int64_t{source} - sink;
}

void GraphCuts_SetNeighborCap(GraphCutsGrid* graph, int32_t node, int32_t direction, uint32_t capacity,
                              uint32_t reverse) {
    Node* const n = nodeOf(graph, node);
    if (!n) return;
    // 1 is the neighbour to the right and 2 the one below; other directions are ignored.
    if (direction == 1) {
        n->right = capacity;
        n->fromRight = reverse;
    } else if (direction == 2) {
        n->down = capacity;
        n->fromDown = reverse;
    }
}

int32_t GraphCuts_ComputeMaxflow(GraphCutsGrid* graph) {
    if (!cutOf(graph)) return TOV_INVALID;
    FindActive(graph);
    return MaxFlow(graph);
}

void FindActive(GraphCutsGrid* graph) {
    Cut* const cut = cutOf(graph);
    // Ties add up in the solver, so loading the nodes twice would count them twice. Strengths set
    // after the first call no longer reach it.
    if (!cut || cut->started) return;
    for (int i = 0; i < cut->nodes.size(); ++i) {
        const Node& n = cut->nodes[i];
        const Place at = placeOf(*graph, i);
        // Doubled to match link, whose strengths all count twice.
        cut->solver.addTerminal(at.x, at.y, 2 * n.terminal);
        // Links that would lead out of the padded grid are dropped.
        if (at.x + 1 < graph->paddedWidth)
            link(cut->solver, at, {at.x + 1, at.y}, Solver::right, n.right, n.fromRight);
        if (at.y + 1 < graph->paddedHeight)
            link(cut->solver, at, {at.x, at.y + 1}, Solver::down, n.down, n.fromDown);
    }
    // The flow starts once all the strengths are in.
    cut->flow.start();
    cut->started = true;
}

int32_t MaxFlow(GraphCutsGrid* graph) {
    Cut* const cut = cutOf(graph);
    if (!cut) return TOV_INVALID;
    cut->flow.flow();
    return TOV_OK;
}

int32_t growing(GraphCutsGrid* graph, int32_t* s, int32_t* t, int32_t* d) {
    Cut* const cut = cutOf(graph);
    uint32_t contact;
    // The outputs are written only when a contact was found. It packs a node and a direction: 42
    // is node index 10, direction 2.
    if (!cut || !cut->flow.grow(contact)) return 0;
    *s = numberOf(*graph, contact / 4);
    *t = numberOf(*graph, cut->solver.head(contact));
    *d = static_cast<int32_t>(contact % 4);
    return 1;
}

void orphans_adopt(GraphCutsGrid* graph) {
    if (Cut* const cut = cutOf(graph)) cut->flow.adoptLost();
}

int32_t back_to_terminal(GraphCutsGrid* graph, int32_t node) {
    // nodeOf comes first because it also proves that there is a cut to look into.
    if (!nodeOf(graph, node) || !cutOf(graph)->started) return 0;
    return cutOf(graph)->flow.hangsOnTerminal(indexOf(*graph, node)) ? 1 : 0;
}

void active_push_back(GraphCutsGrid* graph, int32_t node) {
    if (nodeOf(graph, node)) cutOf(graph)->flow.activate(indexOf(*graph, node));
}

void active_pop_front(GraphCutsGrid* graph) {
    Cut* const cut = cutOf(graph);
    if (cut && cut->solver.front() != Solver::kNoNode) cut->flow.popFront();
}

uint32_t get_segment(const GraphCutsGrid* graph, int32_t node) {
    // An unknown node gives 0, the same answer as one on the source side.
    if (!nodeOf(graph, node)) return 0;
    const Place at = placeOf(*graph, node);
    return cutOf(graph)->solver.onSinkSide(at.x, at.y) ? 1 : 0;
}

void FreeGraphyCuts(PlatMemHandle memory, GraphCutsGrid* graph) {
    Cut* const cut = cutOf(graph);
    if (!cut) return;
    // The cut was built by placement new, so its destructor must run by hand before the block is
    // returned. Clearing the pointer makes a second call harmless.
    cut->~Cut();
    PlatMemFree(memory, cut);
    graph->cut = nullptr;
}
