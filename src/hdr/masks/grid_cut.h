// The cheapest way to cut a grid of pixels in two, found as the largest flow from a source to a sink.
//
//     GridCut cut(width, height);
//     if (!cut) return Status::noMemory;
//     cut.addTerminal(x, y, 10);           // pixel (x, y) hangs on the source by 10
//     cut.join(x, y, GridCut<>::right, 3);  // and on its right neighbour by 3
//     cut.solve();
//     if (cut.onSinkSide(x, y)) ...
//
// Every cut link counts with its strength. Where several cuts cost the same, the sink gets the fewest pixels.
#pragma once

#include <cstdint>

#include "base/buf.h"
#include "base/max_flow.h"

namespace tov {

/// `Strength` holds the sum of a pixel's links and tie.
template <class Strength = int32_t>
class GridCut {
  public:
    enum Direction : uint8_t { right, left, up, down };

    GridCut(int width, int height) : stride_(width + 2), offset_{1, -1, -stride_, stride_} {
        const int64_t count = int64_t{stride_} * (height + 2);
        if (count > kLostParent / 4) return;
        lost_ = Buf<uint32_t>::alloc(count);
        if (lost_) nodes_ = Buf<Node>::zeroed(count);
    }
    /// False without memory.
    explicit operator bool() const { return static_cast<bool>(nodes_); }

    /// Ties a pixel to the source by `strength`, or to the sink when that is negative. Ties add up, and a tie
    /// to both ends is worth their difference: the rest flows in any case.
    void addTerminal(int x, int y, Strength strength) { node(index(x, y)).terminal += strength; }
    /// Joins a pixel with a neighbour inside the grid.
    void join(int x, int y, Direction towards, Strength strength) {
        const uint32_t link = index(x, y) * 4 + towards;
        capacity(link) = capacity(sister(link)) = strength;
    }
    /// Once, after everything is tied and joined.
    void solve() { FlowSolver(*this).solve(); }
    bool onSinkSide(int x, int y) const { return nodes_[index(x, y)].sink; }

    uint32_t index(int x, int y) const { return static_cast<uint32_t>((y + 1) * stride_ + x + 1); }
    int xOf(uint32_t i) const { return static_cast<int>(i) % stride_ - 1; }
    int yOf(uint32_t i) const { return static_cast<int>(i) / stride_ - 1; }

    // What FlowSolver asks. Link 4 * i + d leads from node i in direction d.
    using Capacity = Strength;
    static constexpr uint32_t kNoNode = 0;  // in the margin
    struct Node {
        Strength capacity[4];
        Strength terminal;
        uint32_t parent, next, distance, timestamp;
        bool sink;
    };
    int64_t nodeCount() const { return nodes_.size(); }
    Node& node(uint32_t i) { return nodes_[i]; }
    bool ofSink(uint32_t i) const { return nodes_[i].sink; }
    void setTree(uint32_t i, bool sink) { nodes_[i].sink = sink; }
    template <class F>
    bool anyLink(uint32_t i, const F& f) {
        return f(4 * i) || f(4 * i + 1) || f(4 * i + 2) || f(4 * i + 3);
    }
    uint32_t head(uint32_t link) const { return link / 4 + static_cast<uint32_t>(offset_[link % 4]); }
    uint32_t sister(uint32_t link) const { return head(link) * 4 + (link % 4 ^ 1); }
    Strength& capacity(uint32_t link) { return nodes_[link / 4].capacity[link % 4]; }
    uint32_t& front() { return front_; }
    uint32_t& back() { return back_; }
    uint32_t& lost(int64_t k) { return lost_[k]; }

  private:
    int stride_ = 0;
    int offset_[4];
    Buf<Node> nodes_;  // with a margin of one node without links
    Buf<uint32_t> lost_;
    uint32_t front_ = 0, back_ = 0;
};

}  // namespace tov
