// The largest flow through a graph, found by two trees that grow from the source and the sink. Where they
// touch, flow is pushed until an edge of the path is full; nodes that hung on it look for another parent.
#include <algorithm>

#include "skin/toolkit/records.h"
#include "tovalin/skin_matting.h"

namespace {

constexpr uint32_t kNone = 0xFFFFFFFF, kTerminal = 0xFFFFFFFE, kLost = 0xFFFFFFFD;
constexpr uint32_t kMostNodes = 81920;
constexpr int64_t kNoWay = INT64_MAX;

class Solver {
  public:
    Solver(PlatMemHandle memory, MskdGraph& graph) : memory_(memory), g_(graph) {}

    int32_t solve() {
        if (!addOrphanBlock()) return MSKD_NO_MEMORY;
        g_.newFirst = g_.newLast = g_.activeFirst = g_.activeLast = kNone;
        g_.orphanFirst = g_.orphanLast = nullptr;
        g_.time = 0;
        for (uint32_t i = 0; i < std::min(g_.nodeCount, g_.nodeCapacity); ++i) plant(i);
        for (uint32_t current = kNone;;) {
            if (current != kNone) node(current).next = kNone;
            if (current == kNone || node(current).parent == kNone) current = nextActive();
            if (current == kNone) break;
            const uint32_t contact = growFrom(current);
            ++g_.time;
            if (contact == kNone) {
                current = kNone;
                continue;
            }
            node(current).next = current;  // it goes on next time, without the queue
            augment(contact);
            adoptAll();
            if (outOfMemory_) return MSKD_NO_MEMORY;
        }
        // What no tree reaches still has the mark of the tree that lost it. Together they cost nothing on one
        // side.
        for (uint32_t i = 0; i < std::min(g_.nodeCount, g_.nodeCapacity); ++i)
            if (node(i).parent == kNone) node(i).flags &= ~1u;
        return 0;
    }

  private:
    MskdGraphNode& node(uint32_t i) { return g_.nodes[i]; }
    MskdHalfEdge& edge(uint32_t i) { return g_.halfEdges[i]; }
    MskdHalfEdge& sister(uint32_t i) { return edge(edge(i).sister); }
    bool ofSink(uint32_t i) { return node(i).flags & 1; }
    static bool isEdge(uint32_t parent) { return parent < kLost; }
    /// What still flows along half-edge `e` of a node, from the source or towards the sink.
    int64_t outward(uint32_t e, bool sink) { return sink ? sister(e).residual : edge(e).residual; }
    int64_t inward(uint32_t e, bool sink) { return outward(edge(e).sister, sink); }

    void plant(uint32_t i) {
        MskdGraphNode& n = node(i);
        n.timestamp = 0;
        n.next = n.parent = kNone;
        n.flags &= 0xF8;
        if (n.terminal == 0) return;
        if (n.terminal < 0) n.flags |= 1;
        n.parent = kTerminal;
        n.distance = 1;
        activate(i);
    }

    void activate(uint32_t i) {
        if (node(i).next != kNone) return;
        (g_.newLast == kNone ? g_.newFirst : node(g_.newLast).next) = i;
        g_.newLast = i;
        node(i).next = i;  // the last one points to itself
    }

    uint32_t nextActive() {
        for (;;) {
            if (g_.activeFirst == kNone) {
                g_.activeFirst = g_.newFirst;
                g_.activeLast = g_.newLast;
                g_.newFirst = g_.newLast = kNone;
                if (g_.activeFirst == kNone) return kNone;
            }
            const uint32_t i = g_.activeFirst;
            if (node(i).next == i) {
                g_.activeFirst = g_.activeLast = kNone;
            } else {
                g_.activeFirst = node(i).next;
            }
            node(i).next = kNone;
            if (node(i).parent != kNone) return i;
        }
    }

    /// The half-edge from the source's tree to the sink's where they touch.
    uint32_t growFrom(uint32_t i) {
        const bool sink = ofSink(i);
        const MskdGraphNode from = node(i);
        for (uint32_t e = from.first; e != kNone; e = edge(e).next) {
            if (outward(e, sink) <= 0) continue;
            const uint32_t j = edge(e).head;
            MskdGraphNode& to = node(j);
            const bool isNew = to.parent == kNone;
            if (!isNew && ofSink(j) != sink) return sink ? edge(e).sister : e;
            if (!isNew && !(to.timestamp <= from.timestamp && to.distance > from.distance)) continue;
            if (isNew) to.flags = (to.flags & ~1u) | (sink ? 1 : 0);
            to.parent = edge(e).sister;
            to.timestamp = from.timestamp;
            to.distance = from.distance + 1;
            if (isNew) activate(j);
        }
        return kNone;
    }

    /// What can flow between a node and its terminal.
    int64_t bottleneck(uint32_t i, bool sink) {
        int64_t least = kNoWay;
        for (; node(i).parent != kTerminal; i = edge(node(i).parent).head)
            least = std::min(least, inward(node(i).parent, sink));
        return std::min(least, sink ? -node(i).terminal : node(i).terminal);
    }

    void push(uint32_t i, bool sink, int64_t flow) {
        while (node(i).parent != kTerminal) {
            const uint32_t up = node(i).parent;
            MskdHalfEdge& used = sink ? edge(up) : sister(up);
            used.residual -= flow;
            edge(used.sister).residual += flow;
            if (used.residual == 0) lose(i, true);
            i = edge(up).head;
        }
        node(i).terminal += sink ? flow : -flow;
        if (node(i).terminal == 0) lose(i, true);
    }

    void augment(uint32_t contact) {
        const uint32_t source = sister(contact).head, target = edge(contact).head;
        const int64_t flow =
            std::min({edge(contact).residual, bottleneck(source, false), bottleneck(target, true)});
        edge(contact).residual -= flow;
        sister(contact).residual += flow;
        push(source, false, flow);
        push(target, true, flow);
        g_.flow += flow;
    }

    bool addOrphanBlock() {
        const int64_t count = g_.nodeCapacity;
        auto* const block = static_cast<MskdOrphan*>(
            PlatMemAlloc(memory_, std::max<int64_t>(count, 2) * static_cast<int64_t>(sizeof(MskdOrphan))));
        if (!block) return false;
        block[0] = {0, g_.orphanBlocks};  // the first one links the blocks
        g_.orphanBlocks = block;
        for (int64_t i = 1; i < std::max<int64_t>(count, 2); ++i) {
            block[i] = {0, g_.freeOrphans};
            g_.freeOrphans = block + i;
        }
        return true;
    }

    void lose(uint32_t i, bool atFront) {
        node(i).parent = kLost;
        if (!g_.freeOrphans && !addOrphanBlock()) {
            outOfMemory_ = true;
            return;
        }
        MskdOrphan* const orphan = g_.freeOrphans;
        g_.freeOrphans = orphan->next;
        *orphan = {i, atFront ? g_.orphanFirst : nullptr};
        if (!g_.orphanFirst) {
            g_.orphanFirst = g_.orphanLast = orphan;
        } else if (atFront) {
            g_.orphanFirst = orphan;
        } else {
            g_.orphanLast->next = orphan;
            g_.orphanLast = orphan;
        }
    }

    /// What gets lost on the way comes before the rest.
    void adoptAll() {
        while (MskdOrphan* const first = g_.orphanFirst) {
            MskdOrphan *const rest = first->next, *const last = g_.orphanLast;
            first->next = nullptr;
            g_.orphanLast = first;
            while (MskdOrphan* const orphan = g_.orphanFirst) {
                g_.orphanFirst = orphan->next;
                if (!g_.orphanFirst) g_.orphanLast = nullptr;
                const uint32_t i = orphan->node;
                orphan->next = g_.freeOrphans;
                g_.freeOrphans = orphan;
                adopt(i);
            }
            g_.orphanFirst = rest;
            g_.orphanLast = rest ? last : nullptr;
        }
    }

    void adopt(uint32_t i) {
        const bool sink = ofSink(i);
        uint32_t parent = kNone;
        int64_t best = kNoWay;
        for (uint32_t e = node(i).first; e != kNone; e = edge(e).next) {
            const uint32_t j = edge(e).head;
            if (inward(e, sink) <= 0 || ofSink(j) != sink || node(j).parent == kNone) continue;
            const int64_t distance = distanceToTerminal(j);
            if (distance >= best) continue;
            best = distance;
            parent = e;
        }
        node(i).parent = parent;
        if (parent != kNone) {
            node(i).timestamp = g_.time;
            node(i).distance = static_cast<uint32_t>(best + 1);
            return;
        }
        for (uint32_t e = node(i).first; e != kNone; e = edge(e).next) {
            const uint32_t j = edge(e).head, up = node(j).parent;
            if (ofSink(j) != sink || up == kNone) continue;
            if (inward(e, sink) > 0) activate(j);
            if (isEdge(up) && edge(up).head == i) lose(j, false);
        }
    }

    /// kNoWay when the way up ends at a lost node. Remembers what it finds for the rest of the round.
    int64_t distanceToTerminal(uint32_t start) {
        int64_t distance = 0;
        for (uint32_t j = start;; j = edge(node(j).parent).head) {
            MskdGraphNode& n = node(j);
            if (n.timestamp == g_.time) {
                distance += n.distance;
                break;
            }
            if (!isEdge(n.parent) && n.parent != kTerminal) return kNoWay;
            ++distance;
            if (n.parent != kTerminal) continue;
            n.timestamp = g_.time;
            n.distance = 1;
            break;
        }
        int64_t rest = distance;
        for (uint32_t j = start; node(j).timestamp != g_.time; j = edge(node(j).parent).head) {
            node(j).timestamp = g_.time;
            node(j).distance = static_cast<uint32_t>(rest--);
        }
        return distance;
    }

    PlatMemHandle memory_;
    MskdGraph& g_;
    bool outOfMemory_ = false;
};

}  // namespace

int32_t kfvideomskd_Alloc_Fgraph(PlatMemHandle memory, MskdGraph* graph, uint32_t nodes, uint32_t halfEdges) {
    if (!graph) return MSKD_NULL;
    *graph = {};
    graph->nodeCapacity = nodes;
    graph->halfEdgeCapacity = halfEdges;
    auto nodeBlock = tov::Buf<MskdGraphNode>::zeroed(nodes, memory);
    auto edgeBlock = tov::Buf<MskdHalfEdge>::zeroed(halfEdges, memory);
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
        graph->orphanBlocks = block->next;
        PlatMemFree(memory, block);
    }
    *graph = {};
    return 0;
}

uint32_t kfvideomskd_Add_Node(MskdGraph* graph) {
    if (!graph) return kNone;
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
    if (uint64_t{k} + 1 >= graph->halfEdgeCapacity) return 0;
    MskdGraphNode &a = graph->nodes[from], &b = graph->nodes[to];
    graph->halfEdges[k] = {to, a.first, k + 1, capacity};
    a.first = k;
    graph->halfEdges[k + 1] = {from, b.first, k, reverseCapacity};
    b.first = k + 1;
    return 0;
}

int32_t kfvideomskd_Set_t_Weight(MskdGraph* graph, uint32_t node, int64_t source, int64_t sink) {
    if (!graph) return MSKD_NULL;
    int64_t& terminal = graph->nodes[node].terminal;
    (terminal > 0 ? source : sink) += terminal > 0 ? terminal : -terminal;
    graph->flow += std::min(source, sink);
    terminal = source - sink;
    return 0;
}

int32_t kfvideomskd_MaxFlow(PlatMemHandle memory, MskdGraph* graph) {
    if (!graph) return MSKD_NULL;
    if (graph->nodeCapacity > kMostNodes) return MSKD_TOO_LARGE;
    return Solver(memory, *graph).solve();
}
