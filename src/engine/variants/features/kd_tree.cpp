/*
 * Builds a tree over vectors that stay where they are: nodes own linked lists of indices, threaded
 * through one shared array. Building moves all indices from the root down into leaves. A search
 * walks down to a leaf, remembers the branches it passed by in a heap and goes on with the most
 * promising of them until it has seen maxLeaves leaves. The two nearest are therefore those of the
 * leaves visited, not surely those of the whole tree.
 */
#include "engine/variants/features/kd_tree.h"

#include <algorithm>
#include <cfloat>

#include "engine/variants/features/distance.h"

namespace tov {
namespace {

// A vector has one successor, so it can be in one list at a time. Pushing it elsewhere takes it
// out of the old list, whose head and count the caller has to reset.
void indexListPush(KdTree& tree, KdNode& node, int index) {
    tree.next[index] = node.first;
    node.first = index;
    ++node.count;
}

template <class Body>
void forList(const KdTree& tree, const KdNode& node, Body body) {
    // The successor is read first: the body may move the vector to another list.
    for (int i = node.first; i >= 0;) {
        const int next = tree.next[i];
        body(i);
        i = next;
    }
}

/// Where the node's vectors differ most, and the median of all the tree's vectors there. The spread is taken
/// about a mean of that scale, too, which favours coordinates that are large in this node.
void kdChooseSplit(const KdTree& tree, KdNode& node) {
    const auto all = static_cast<float>(tree.count);
    float largest = -10000;
    for (int d = 0; d < tree.dim; ++d) {
        float sum = 0, squares = 0;
        forList(tree, node, [&](int i) {
            const float v = tree.vector(i)[d];
            sum += v;
            squares += v * v;
        });
        // In a tree of 4 vectors, a node with the values 10 and 12 gets 61 - 30.25 = 30.75, but
        // one with 0 and 2 gets 1 - 0.25 = 0.75, though both pairs are equally far apart.
        const float mean = sum / all, spread = squares / all - mean * mean;
        if (spread > largest) largest = spread, node.splitDim = d;
    }
    if (node.splitDim >= 0) node.splitValue = tree.medians[node.splitDim];
}

/// Cuts the node until its vectors no longer part.
void kdTreeBuildNode(KdTree& tree, int at) {
    while (tree.nodes[at].count > 1) {
        KdNode& node = tree.nodes[at];
        kdChooseSplit(tree, node);
        if (node.splitDim < 0) return;
        int below = 0;
        forList(tree, node, [&](int i) { below += tree.vector(i)[node.splitDim] < node.splitValue; });
        // A split that leaves one side empty would hand the same vectors to a child again without
        // end, so the node becomes a leaf, however many it holds.
        if (below == 0 || below == node.count) {
            node.splitDim = -1;
            return;
        }
        node.left = tree.nodeCount++;
        node.right = tree.nodeCount++;
        // These references stay valid during the recursion because the array of nodes has its full
        // size from the start.
        KdNode& left = tree.nodes[node.left] = {};
        KdNode& right = tree.nodes[node.right] = {};
        forList(tree, node, [&](int i) {
            indexListPush(tree, tree.vector(i)[node.splitDim] < node.splitValue ? left : right, i);
        });
        node.first = -1;
        node.count = 0;
        kdTreeBuildNode(tree, node.left);
        // The right child is handled by the loop instead of a second call, which saves stack.
        at = node.right;
    }
}

}  // namespace

Status kdTreeCreate(KdTree& tree, const float* data, int count, int dim) {
    tree = {};
    tree.data = data;
    tree.count = count;
    tree.dim = dim;
    // Each split leaves at least one vector on both sides, so there are at most count leaves and 2
    // * count - 1 nodes. An empty tree still needs its root.
    tree.nodes = Buf<KdNode>::alloc(2 * int64_t{std::max(count, 1)});
    tree.next = Buf<int>::alloc(count);
    tree.medians = Buf<float>::alloc(dim);
    const Buf<float> column = Buf<float>::alloc(count);
    if (!tree.nodes || !tree.next || !tree.medians || !column) return Status::noMemory;
    tree.nodes[0] = {};
    tree.nodeCount = 1;
    if (count == 0) return Status::ok;
    for (int d = 0; d < dim; ++d) {
        for (int i = 0; i < count; ++i) column[i] = tree.vector(i)[d];
        // Reorders the values, hence the copy in `column`. For an even count this is the upper of
        // the middle two: 3 for 1, 2, 3, 4.
        std::nth_element(column.begin(), column.begin() + count / 2, column.end());
        tree.medians[d] = column[count / 2];
    }
    for (int i = 0; i < count; ++i) indexListPush(tree, tree.nodes[0], i);
    kdTreeBuildNode(tree, 0);
    return Status::ok;
}

Status BranchHeap::alloc(const KdTree& tree) {
    // Pending branches don't share leaves, and at most half of the nodes are leaves, plus one.
    items = Buf<Item>::alloc(tree.nodeCount / 2 + 1);
    count = 0;
    return items ? Status::ok : Status::noMemory;
}

namespace {
constexpr auto lower = [](const BranchHeap::Item& a, const BranchHeap::Item& b) { return a.key < b.key; };
}

void heapPush(BranchHeap& heap, int node, float key) {
    // There is no check for room: the heap must have been allocated for the tree that is searched.
    heap.items[heap.count++] = {node, key};
    std::push_heap(heap.items.data(), heap.items.data() + heap.count, lower);
}

BranchHeap::Item heapPopTop(BranchHeap& heap) {
    std::pop_heap(heap.items.data(), heap.items.data() + heap.count, lower);
    return heap.items[--heap.count];
}

NearestTwo kdSearchNearestTwo(const KdTree& tree, const float* query, int maxLeaves, BranchHeap& heap) {
    NearestTwo found;
    float best = FLT_MAX, second = FLT_MAX;
    // Starting empty lets one heap serve many queries.
    heap.count = 0;
    heapPush(heap, 0, 0);
    for (int leaves = 0; leaves < maxLeaves && heap.count > 0; ++leaves) {
        int at = heapPopTop(heap).node;
        while (tree.nodes[at].splitDim >= 0) {
            const KdNode& node = tree.nodes[at];
            const float beyond = query[node.splitDim] - node.splitValue;
            at = beyond < 0 ? node.left : node.right;
            // The key is minus the distance to the split, so the branch behind the nearest split
            // comes out first: -0.5 before -3. It takes in this one split, not those above it.
            heapPush(heap, beyond < 0 ? node.right : node.left, beyond < 0 ? beyond : -beyond);
        }
        forList(tree, tree.nodes[at], [&](int i) {
            const float distance = squaredDistance(tree.vector(i), query, tree.dim);
            if (distance < best) {
                second = best, found.second = found.best;
                best = distance, found.best = static_cast<uint32_t>(i);
            } else if (distance < second) {
                second = distance, found.second = static_cast<uint32_t>(i);
            }
        });
    }
    // Of squared distances: 4 and 16 give 0.25. With a single vector found, the second stays at
    // FLT_MAX and the ratio is practically 0; with none it is 1.
    found.ratio = best / second;
    return found;
}

}  // namespace tov
