#include "hdr/masks/grid_cut.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace tov {
namespace {

constexpr int kNoWay = std::numeric_limits<int>::max();

}  // namespace

GraphCutsGrid::GraphCutsGrid(int width, int height) : stride_(width + 2) {
    offset_[right] = 1;
    offset_[left] = -1;
    offset_[up] = -stride_;
    offset_[down] = stride_;
    const int64_t count = int64_t{stride_} * (height + 2);
    orphans_ = Buf<int32_t>::alloc(count);
    if (orphans_ && count <= std::numeric_limits<int32_t>::max()) nodes_ = Buf<Node>::zeroed(count);
}

void GraphCutsGrid::solve() {
    for (int p = 0; p < nodes_.size(); ++p) {
        Node& n = nodes_[p];
        n.parent = noParent;
        if (n.terminal == 0) continue;
        n.tree = n.terminal > 0 ? sourceTree : sinkTree;
        n.parent = terminalParent;
        n.distance = 1;
        activate(p);
    }
    for (Contact contact; grow(contact);) {
        ++round_;
        augment(contact);
        // Adoption makes new orphans; none comes twice in a round, as a found way to the terminal stays.
        for (int64_t i = 0; i < orphanCount_; ++i) adopt(orphans_[i]);
        orphanCount_ = 0;
    }
}

void GraphCutsGrid::activate(int p) {
    if (nodes_[p].nextActive) return;
    nodes_[p].nextActive = p;  // the last one points to itself
    (front_ ? nodes_[back_].nextActive : front_) = p;
    back_ = p;
}

/// Grows both trees until they touch; false when they can't any more. The node that touched stays in front.
bool GraphCutsGrid::grow(Contact& contact) {
    while (front_) {
        const int p = front_;
        if (nodes_[p].tree != noTree && growFrom(p, contact)) return true;
        const int next = nodes_[p].nextActive;
        nodes_[p].nextActive = 0;
        front_ = next == p ? 0 : next;
    }
    return false;
}

bool GraphCutsGrid::growFrom(int p, Contact& contact) {
    const Node& from = nodes_[p];
    for (int d = 0; d < 4; ++d) {
        if (outward(p, d, from.tree) == 0) continue;
        Node& to = nodes_[p + offset_[d]];
        if (to.tree != noTree && to.tree != from.tree) {
            contact = from.tree == sourceTree ? Contact{p, static_cast<Direction>(d)}
                                              : Contact{p + offset_[d], static_cast<Direction>(d ^ 1)};
            return true;
        }
        const bool isNew = to.tree == noTree;
        const bool shorter = to.checked <= from.checked && to.distance > from.distance + 1;
        if (!isNew && !shorter) continue;
        to.tree = from.tree;
        to.parent = static_cast<uint8_t>(d ^ 1);
        to.checked = from.checked;
        to.distance = from.distance + 1;
        if (isNew) activate(p + offset_[d]);
    }
    return false;
}

void GraphCutsGrid::augment(Contact contact) {
    const int s = contact.node, t = s + offset_[contact.towards];
    int32_t& link = nodes_[s].capacity[contact.towards];
    const int flow = std::min({link, bottleneck(s), bottleneck(t)});
    link -= flow;
    nodes_[t].capacity[contact.towards ^ 1] += flow;
    push(s, flow);
    push(t, flow);
}

/// What can flow between a node and its terminal.
int GraphCutsGrid::bottleneck(int p) const {
    int least = kNoWay;
    while (nodes_[p].parent != terminalParent) {
        const int d = nodes_[p].parent;
        p += offset_[d];
        least = std::min(least, outward(p, d ^ 1, nodes_[p].tree));
    }
    return std::min(least, std::abs(nodes_[p].terminal));
}

void GraphCutsGrid::push(int p, int flow) {
    const bool fromSource = nodes_[p].tree == sourceTree;
    while (nodes_[p].parent != terminalParent) {
        const int d = nodes_[p].parent, q = p + offset_[d];
        int32_t& used = fromSource ? nodes_[q].capacity[d ^ 1] : nodes_[p].capacity[d];
        int32_t& back = fromSource ? nodes_[p].capacity[d] : nodes_[q].capacity[d ^ 1];
        used -= flow;
        back += flow;
        if (used == 0) orphan(p);
        p = q;
    }
    nodes_[p].terminal -= fromSource ? flow : -flow;
    if (nodes_[p].terminal == 0) orphan(p);
}

void GraphCutsGrid::orphan(int p) {
    nodes_[p].parent = noParent;
    orphans_[orphanCount_++] = p;
}

/// Hangs a node on the neighbour that is nearest to the terminal, or sets it free.
void GraphCutsGrid::adopt(int p) {
    Node& own = nodes_[p];
    int best = kNoWay;
    uint8_t parent = noParent;
    for (uint8_t d = 0; d < 4; ++d) {
        const int q = p + offset_[d];
        if (nodes_[q].tree != own.tree || outward(q, d ^ 1, own.tree) == 0) continue;
        const int distance = distanceToTerminal(q);
        if (distance >= best) continue;
        best = distance;
        parent = d;
    }
    if (parent != noParent) {
        own.parent = parent;
        own.checked = round_;
        own.distance = best + 1;
        return;
    }
    for (int d = 0; d < 4; ++d) {
        const int q = p + offset_[d];
        const Node& neighbour = nodes_[q];
        if (neighbour.tree == noTree) continue;
        if (outward(q, d ^ 1, neighbour.tree) != 0) activate(q);
        if (neighbour.tree == own.tree && neighbour.parent == (d ^ 1)) orphan(q);
    }
    own.tree = noTree;
}

/// kNoWay when the way up ends at an orphan. Remembers what it finds for the rest of the round.
int GraphCutsGrid::distanceToTerminal(int p) {
    int distance = 0;
    for (int q = p;; q += offset_[nodes_[q].parent]) {
        Node& n = nodes_[q];
        if (n.checked == round_) {
            distance += n.distance;
            break;
        }
        if (n.parent == noParent) return kNoWay;
        ++distance;
        if (n.parent == terminalParent) {
            n.checked = round_;
            n.distance = 1;
            break;
        }
    }
    for (int q = p, rest = distance; nodes_[q].checked != round_; q += offset_[nodes_[q].parent]) {
        nodes_[q].checked = round_;
        nodes_[q].distance = rest--;
    }
    return distance;
}

}  // namespace tov
