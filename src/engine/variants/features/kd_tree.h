// Finds the nearest of many vectors without comparing with them all. The tree cuts the vectors at medians,
// along the coordinate in which they differ most; a search looks into the nearest few leaves.
#pragma once

#include <cstdint>

#include "base/buf.h"
#include "base/status.h"

namespace tov {

struct KdNode {
    int left = -1, right = -1;
    int splitDim = -1;  ///< -1 marks a leaf
    float splitValue = 0;
    int first = -1;  ///< of a leaf's vectors; KdTree::next leads on
    int count = 0;
};

struct KdTree {
    const float* data = nullptr;  ///< the caller's, who keeps it as long as the tree
    int count = 0;
    int dim = 0;
    Buf<KdNode> nodes;  ///< the root is the first
    int nodeCount = 0;
    Buf<int> next;  ///< each vector stands in the list of one leaf
    Buf<float> medians;

    const float* vector(int i) const { return data + int64_t{i} * dim; }
};

/// Of `count` vectors of `dim` numbers each.
Status kdTreeCreate(KdTree& tree, const float* data, int count, int dim);

struct NearestTwo {
    static constexpr uint32_t kNone = 10000;

    uint32_t best = kNone, second = kNone;
    float ratio = 1;  ///< of the squared distances
};

/// Branches that a search has yet to look into: a heap with the largest key, the nearest branch, on top.
struct BranchHeap {
    struct Item {
        int node;
        float key;
    };
    Buf<Item> items;
    int count = 0;

    /// Room for any search in `tree`.
    Status alloc(const KdTree& tree);
};
void heapPush(BranchHeap& heap, int node, float key);
BranchHeap::Item heapPopTop(BranchHeap& heap);

/// Looks into up to `maxLeaves` leaves. With as many as the tree has, the result is exact. The heap is
/// scratch.
NearestTwo kdSearchNearestTwo(const KdTree& tree, const float* query, int maxLeaves, BranchHeap& heap);

}  // namespace tov
