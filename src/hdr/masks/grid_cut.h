// The cheapest way to cut a grid of pixels in two, found as the largest flow from a source to a sink.
//
//     GraphCutsGrid cut(width, height);
//     if (!cut) return Status::noMemory;
//     cut.addTerminal(x, y, 10);           // pixel (x, y) hangs on the source by 10
//     cut.join(x, y, GraphCutsGrid::right, 3);   // and on its right neighbour by 3
//     cut.solve();
//     if (cut.onSinkSide(x, y)) ...
//
// Every cut link counts with its strength. Where several cuts cost the same, the sink gets the fewest pixels.
#pragma once

#include <cstdint>

#include "base/buf.h"

namespace tov {

class GraphCutsGrid {
  public:
    enum Direction : uint8_t { right, left, up, down };

    GraphCutsGrid(int width, int height);
    /// False without memory.
    explicit operator bool() const { return static_cast<bool>(nodes_); }

    /// Ties a pixel to the source by `strength`, or to the sink when that is negative. Ties add up, and a tie
    /// to both ends is worth their difference: the rest flows in any case.
    void addTerminal(int x, int y, int strength) { node(x, y).terminal += strength; }
    /// Joins a pixel with a neighbour inside the grid.
    void join(int x, int y, Direction towards, int strength) {
        const int p = index(x, y);
        nodes_[p].capacity[towards] = strength;
        nodes_[p + offset_[towards]].capacity[towards ^ 1] = strength;
    }
    /// Once, after everything is tied and joined.
    void solve();
    bool onSinkSide(int x, int y) const { return nodes_[index(x, y)].tree == sinkTree; }

  private:
    // Two trees grow from the terminals along links with capacity left. Where they touch, flow is pushed
    // until a link of the path is full; nodes that hung on it look for another parent in their tree.
    enum Tree : uint8_t { noTree, sourceTree, sinkTree };
    enum Parent : uint8_t { noParent = 4, terminalParent = 5 };  // else the Direction in which it lies

    struct Node {
        int32_t capacity[4];  // left towards each neighbour
        int32_t terminal;     // left from the source, or negative towards the sink
        int32_t nextActive;   // 0: not in the queue
        int32_t checked;      // the round in which `distance` was found right
        int32_t distance;     // to the terminal, in nodes
        uint8_t tree, parent;
    };
    struct Contact {
        int node;  // in the source tree
        Direction towards;
    };

    int index(int x, int y) const { return (y + 1) * stride_ + x + 1; }
    Node& node(int x, int y) const { return nodes_[index(x, y)]; }
    /// What can still flow along the link of `p` in direction `d`, seen as a link of its tree: away from the
    /// source or towards the sink.
    int outward(int p, int d, uint8_t tree) const {
        return tree == sourceTree ? nodes_[p].capacity[d] : nodes_[p + offset_[d]].capacity[d ^ 1];
    }

    void activate(int p);
    bool grow(Contact& contact);
    bool growFrom(int p, Contact& contact);
    void augment(Contact contact);
    int bottleneck(int p) const;
    void push(int p, int flow);
    void orphan(int p);
    void adopt(int p);
    int distanceToTerminal(int p);

    int stride_ = 0;
    int offset_[4] = {};
    Buf<Node> nodes_;  // with a margin of one node without links
    Buf<int32_t> orphans_;
    int64_t orphanCount_ = 0;
    int front_ = 0, back_ = 0;  // of the queue of nodes that may still grow
    int round_ = 0;
};

}  // namespace tov
