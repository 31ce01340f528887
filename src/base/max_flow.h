// The largest flow through a graph from a source to a sink, and with it the cheapest way to cut between them.
//
// Two trees grow from the terminals along links with capacity left. Where they touch, flow is pushed until a
// link of the path is full; nodes that hung on it look for another parent in their tree. In the end a node
// hangs on the sink or belongs to the source's side. Where several cuts cost the same, the sink gets the
// fewest nodes, whatever the order in which the links are tried.
//
// Every edge has a link at each of its ends, and a graph answers
//
//     Capacity, kNoNode                         the type of strengths; no index of a node
//     int64_t nodeCount()
//     node(i)                                   a record with `terminal` (left from the source, or negative
//                                               towards the sink), `parent`, `next`, `distance`, `timestamp`
//     bool ofSink(i), void setTree(i, sink)     the tree that a node hangs on, or has lost
//     bool anyLink(i, f)                        calls f for the links of a node until one returns true
//     head(link), sister(link)                  the node at the other end, and its link
//     Capacity& capacity(link)                  what can still flow along it
//     front(), back()                           two words for the queue of nodes that may still grow
//     lost(k)                                   a word for each node: those that lost their parent
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

namespace tov {

/// What a node's `parent` can be besides a link; links are smaller.
inline constexpr uint32_t kNoParent = 0xFFFFFFFF, kTerminalParent = 0xFFFFFFFE, kLostParent = 0xFFFFFFFD;

template <class Graph>
class FlowSolver {
  public:
    explicit FlowSolver(Graph& graph) : g_(graph) {}

    /// Once, after everything is joined. Returns the flow.
    int64_t solve() {
        start();
        return flow();
    }

    // The same in steps.

    void start() {
        g_.front() = g_.back() = Graph::kNoNode;
        for (uint32_t i = 0; i < g_.nodeCount(); ++i) plant(i);
    }

    int64_t flow() {
        int64_t sum = 0;
        for (uint32_t contact; grow(contact);) {
            ++time_;
            sum += augment(contact);
            adoptLost();
        }
        return sum;
    }

    /// Grows both trees until they touch; false when they can't any more. The node that touched stays in
    /// front. `contact` leads from the source's tree to the sink's.
    bool grow(uint32_t& contact) {
        for (; g_.front() != Graph::kNoNode; popFront()) {
            const uint32_t i = g_.front();
            if (g_.node(i).parent != kNoParent && growFrom(i, contact)) return true;
        }
        return false;
    }

    void adoptLost() {
        // Adoption loses more nodes; none comes twice in a round, as a found way to the terminal stays.
        for (int64_t k = 0; k < lostCount_; ++k) adopt(g_.lost(k));
        lostCount_ = 0;
    }

    bool hangsOnTerminal(uint32_t i) {
        const uint32_t parent = g_.node(i).parent;
        return parent != kNoParent && parent != kLostParent && distanceToTerminal(i) != kNoWay;
    }

    /// Queues a node that may grow, unless it waits already.
    void activate(uint32_t i) {
        if (g_.node(i).next != Graph::kNoNode) return;
        g_.node(i).next = i;  // the last one points to itself
        (g_.front() == Graph::kNoNode ? g_.front() : g_.node(g_.back()).next) = i;
        g_.back() = i;
    }
    /// Only while there is one.
    void popFront() {
        const uint32_t i = g_.front(), next = g_.node(i).next;
        g_.node(i).next = Graph::kNoNode;
        g_.front() = next == i ? Graph::kNoNode : next;
    }

  private:
    using Capacity = typename Graph::Capacity;
    static constexpr uint32_t kNoWay = 0xFFFFFFFF;

    /// What can still flow along the link, seen as a link of its node's tree: away from the source or towards
    /// the sink.
    Capacity& outward(uint32_t link, bool sink) { return g_.capacity(sink ? g_.sister(link) : link); }
    Capacity& inward(uint32_t link, bool sink) { return g_.capacity(sink ? link : g_.sister(link)); }

    void plant(uint32_t i) {
        auto& n = g_.node(i);
        n.timestamp = 0;
        n.next = Graph::kNoNode;
        n.parent = kNoParent;
        g_.setTree(i, n.terminal < 0);
        if (n.terminal == 0) return;
        n.parent = kTerminalParent;
        n.distance = 1;
        activate(i);
    }

    bool growFrom(uint32_t i, uint32_t& contact) {
        const bool sink = g_.ofSink(i);
        const auto& from = g_.node(i);
        return g_.anyLink(i, [&](uint32_t link) {
            if (outward(link, sink) <= 0) return false;
            const uint32_t j = g_.head(link);
            auto& to = g_.node(j);
            const bool isNew = to.parent == kNoParent;
            if (!isNew && g_.ofSink(j) != sink) {
                contact = sink ? g_.sister(link) : link;
                return true;
            }
            const bool shorter = to.timestamp <= from.timestamp && to.distance > from.distance + 1;
            if (!isNew && !shorter) return false;
            if (isNew) g_.setTree(j, sink);
            to.parent = g_.sister(link);
            to.timestamp = from.timestamp;
            to.distance = from.distance + 1;
            if (isNew) activate(j);
            return false;
        });
    }

    Capacity augment(uint32_t contact) {
        const uint32_t back = g_.sister(contact), source = g_.head(back), target = g_.head(contact);
        const Capacity flow =
            std::min({g_.capacity(contact), bottleneck(source, false), bottleneck(target, true)});
        g_.capacity(contact) -= flow;
        g_.capacity(back) += flow;
        push(source, false, flow);
        push(target, true, flow);
        return flow;
    }

    /// What can flow between a node and its terminal.
    Capacity bottleneck(uint32_t i, bool sink) {
        Capacity least = std::numeric_limits<Capacity>::max();
        for (uint32_t up; (up = g_.node(i).parent) != kTerminalParent; i = g_.head(up))
            least = std::min(least, inward(up, sink));
        const Capacity terminal = g_.node(i).terminal;
        return std::min(least, sink ? -terminal : terminal);
    }

    void push(uint32_t i, bool sink, Capacity flow) {
        for (uint32_t up; (up = g_.node(i).parent) != kTerminalParent; i = g_.head(up)) {
            Capacity& used = inward(up, sink);
            used -= flow;
            outward(up, sink) += flow;
            if (used == 0) lose(i);
        }
        g_.node(i).terminal += sink ? flow : -flow;
        if (g_.node(i).terminal == 0) lose(i);
    }

    void lose(uint32_t i) {
        g_.node(i).parent = kLostParent;
        g_.lost(lostCount_++) = i;
    }

    /// Hangs a node on the neighbour that is nearest to the terminal, or sets it free.
    void adopt(uint32_t i) {
        const bool sink = g_.ofSink(i);
        auto& own = g_.node(i);
        uint32_t best = kNoWay, parent = kNoParent;
        g_.anyLink(i, [&](uint32_t link) {
            const uint32_t j = g_.head(link);
            if (g_.node(j).parent == kNoParent || g_.ofSink(j) != sink || inward(link, sink) <= 0)
                return false;
            const uint32_t distance = distanceToTerminal(j);
            if (distance < best) {
                best = distance;
                parent = link;
            }
            return false;
        });
        own.parent = parent;
        if (parent != kNoParent) {
            own.timestamp = time_;
            own.distance = best + 1;
            return;
        }
        g_.anyLink(i, [&](uint32_t link) {
            const uint32_t j = g_.head(link), up = g_.node(j).parent;
            if (up == kNoParent) return false;
            if (outward(g_.sister(link), g_.ofSink(j)) > 0) activate(j);
            if (up < kLostParent && g_.head(up) == i) lose(j);
            return false;
        });
        g_.setTree(i, false);
    }

    /// kNoWay when the way up ends at a lost node. Remembers what it finds for the rest of the round.
    uint32_t distanceToTerminal(uint32_t start) {
        uint32_t distance = 0;
        for (uint32_t j = start;; j = g_.head(g_.node(j).parent)) {
            auto& n = g_.node(j);
            if (n.timestamp == time_) {
                distance += n.distance;
                break;
            }
            if (n.parent == kLostParent || n.parent == kNoParent) return kNoWay;
            ++distance;
            if (n.parent != kTerminalParent) continue;
            n.timestamp = time_;
            n.distance = 1;
            break;
        }
        uint32_t rest = distance;
        for (uint32_t j = start; g_.node(j).timestamp != time_; j = g_.head(g_.node(j).parent)) {
            g_.node(j).timestamp = time_;
            g_.node(j).distance = rest--;
        }
        return distance;
    }

    Graph& g_;
    uint32_t time_ = 0;
    int64_t lostCount_ = 0;
};

}  // namespace tov
