/*
 * Converts the constants of a graph's operators and then hands out pool objects to its tensors.
 * The first pass lets operators put converted constants into a heap behind the original weights,
 * after which the gaps are cut out and the locations corrected. The second pass walks the
 * operators in order, giving objects to outputs and taking them back from inputs after their last
 * use, so that later tensors can have them. Constants come first, and the pool is finalized once
 * the last operator is planned.
 */
#include "tools/make_model/vulkan_plan.h"

#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <map>
#include <set>

#include "nn/graph/heap.h"
#include "nn/graph/lists.h"
#include "nn/runtime.h"
#include "nn/vulkan/classes.h"
#include "nn/vulkan/conv.h"
#include "nn/vulkan/pool.h"

namespace tov::nn {
namespace {

constexpr uint32_t kBias = 8;  ///< places count from there before the weights
constexpr uint32_t kConv = 2;
constexpr uint32_t kHeap = offsetof(TovN_Net_Stru, weight_heap);

/// Says which operator the device refuses.
NetStatus prepareAll(TovN_Net_Stru* net) {
    return forOps(net, [&](uint32_t op) {
        const uint32_t openv = at<TovN_Op_Stru>(net, op)->openv;
        const NetStatus status =
            vulkan::conversionOf(idOf(*at<uint32_t>(net, openv)))->prepare(net, openv, op);
        if (status != NetStatus::ok) {
            std::fprintf(stderr, "operator of type %u refused\n",
                         classOf<TovN_Op_Stru_VTable>(net, op)->op_type);
        }
        return status;
    });
}

struct Range {
    uint32_t begin, size;
};

/// Closes the gaps that the heap of the weights knows.
void pack(TovN_Net_Stru* net, std::vector<uint8_t>& weights) {
    const TovN_Vec& heap = net->weight_heap;
    const auto* const first = at<Range>(net, heap.offset);
    std::vector<Range> gaps(first, first + heap.count);
    std::sort(gaps.begin(), gaps.end(), [](const Range& a, const Range& b) { return a.begin < b.begin; });
    std::set<uint32_t> constants;  // operators may share them
    (void)forOps(net, [&](uint32_t op) {
        const TovN_List& list = at<TovN_Op_Stru>(net, op)->consts;
        for (uint32_t i = 0; i < list.count; ++i) constants.insert(listAt(net, list, i));
        return NetStatus::ok;
    });
    // The set holds a shared constant once, so it moves only once. With gaps of 16 bytes at 40 and
    // 20 at 100, location 60 becomes 44 and 120 becomes 84.
    for (const uint32_t offset : constants) {
        uint32_t& location = at<TovN_Blob_Stru>(net, offset)->location;
        uint32_t before = 0;
        for (const Range& g : gaps) before += g.begin < location ? g.size : 0;
        location -= before;
    }
    // Going from the last gap to the first keeps the places of the gaps still to be erased valid.
    for (auto g = gaps.rbegin(); g != gaps.rend(); ++g) {
        const auto begin = weights.begin() + (g->begin - kBias);
        weights.erase(begin, begin + g->size);
    }
}

NetStatus prepareConstants(TovN_Net_Stru* net, std::vector<uint8_t>& weights) {
    // Rounds up to whole floats, so 10 bytes become 12; the heap gets the room after them.
    const size_t first = (weights.size() + 3) / 4 * 4, room = 8 * first + (1u << 20);
    weights.resize(first + room);
    // Taken after the resize, which may move the buffer. Until pack, the vector must not grow
    // again. Place 8 is its first byte.
    net->weight_base = reinterpret_cast<uint64_t>(weights.data()) - kBias;
    if (!TovN_ParamHeapInit(net, kHeap, static_cast<uint32_t>(first) + kBias, static_cast<uint32_t>(room))) {
        return NetStatus::noMemory;
    }
    NN_TRY(prepareAll(net));
    // Needs the heap's list of gaps, so it comes before the release.
    pack(net, weights);
    TovN_ParamHeapRelease(net, kHeap);
    net->weight_heap = {};
    // The net must not keep an address inside the caller's vector.
    net->weight_base = 0;
    return NetStatus::ok;
}

/// Invocations that make four pixels of a row read each weight once for them. Smaller outputs keep two rows.
void chooseVariant(TovN_Net_Stru* net, const TovN_Op_Stru& op) {
    constexpr uint32_t kTwoRows = 0, kFourColumns = 3;
    // A width of 4 is enough for four columns; a width of 3 gets two rows.
    at<vulkan::ConvState>(net, op.openv)->variant = top(net, op)->dims[3] >= 4 ? kFourColumns : kTwoRows;
}

}  // namespace

NetStatus planOnVulkan(TovN_Net_Stru* net, TovN_Env_Stru* env, std::vector<uint8_t>& weights) {
    NN_TRY(prepareConstants(net, weights));
    uint32_t pool = 0;
    NN_TRY(env->methods->create_pool(env, net, &pool));
    if (!pool) return NetStatus::noMemory;
    net->pool = pool;

    std::map<uint32_t, uint32_t> usesLeft;
    (void)forOps(net, [&](uint32_t op) {
        const TovN_List& list = at<TovN_Op_Stru>(net, op)->bottoms;
        // An operator that reads a tensor twice counts twice, matching the countdown in planOp.
        for (uint32_t i = 0; i < list.count; ++i) ++usesLeft[listAt(net, list, i)];
        return NetStatus::ok;
    });
    const auto planOp = [&](uint32_t offset) {
        const auto& op = *at<TovN_Op_Stru>(net, offset);
        // Outputs get their objects while the inputs still hold theirs, so an operator doesn't
        // write over what it reads.
        for (uint32_t i = 0; i < op.tops.count; ++i) {
            NN_TRY(vulkan::TovN_Pool_VulkanAssign(net, pool, *top(net, op, i)));
        }
        const uint32_t id = idOf(*at<uint32_t>(net, op.openv));
        NN_TRY(vulkan::conversionOf(id)->plan(net, op.openv, offset));
        if (classOf<TovN_Op_Stru_VTable>(net, offset)->op_type == kConv) chooseVariant(net, op);
        for (uint32_t i = 0; i < op.bottoms.count; ++i) {
            const uint32_t blob = listAt(net, op.bottoms, i);
            // Tensors that no operator reads, such as the graph's results, never get here and keep
            // their objects.
            if (--usesLeft[blob] > 0) continue;
            // A location is one more than the number that the pool takes.
            NN_TRY(vulkan::TovN_Pool_VulkanUnassign(net, pool, at<TovN_Blob_Stru>(net, blob)->location - 1));
        }
        return NetStatus::ok;
    };
    NN_TRY(forOps(net, planOp));
    classOf<PoolClass>(net, pool)->finalize(net, pool);
    return NetStatus::ok;
}

}  // namespace tov::nn
