#include "tools/make_model/device_plan.h"

#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <map>

#include "nn/graph/heap.h"
#include "nn/graph/lists.h"
#include "nn/opencl/classes.h"
#include "nn/opencl/pool.h"
#include "nn/runtime.h"

namespace tov::nn {
namespace {

constexpr uint32_t kBias = 8;  ///< places count from there before the weights
constexpr size_t kHeader = 128, kUnit = 128;
constexpr uint32_t kHeap = offsetof(TovN_Net_Stru, weight_heap);

const Conversion& conversionOf(TovN_Net_Stru* net, uint32_t openv) {
    return *opencl::conversionOf(idOf(*at<uint32_t>(net, openv)));
}

/// Runs prepare() of all operators, with room behind the weights for what they write.
NetStatus prepareAll(TovN_Net_Stru* net, std::vector<uint8_t>& weights) {
    const size_t first = (weights.size() + kUnit - 1) / kUnit * kUnit, room = 4 * first + (1u << 20);
    weights.resize(first + room);
    net->weight_base = reinterpret_cast<uint64_t>(weights.data()) - kBias;
    if (!TovN_ParamHeapInit(net, kHeap, static_cast<uint32_t>(first) + kBias, static_cast<uint32_t>(room))) {
        return NetStatus::noMemory;
    }
    return forOps(net, [&](uint32_t op) {
        const uint32_t openv = at<TovN_Op_Stru>(net, op)->openv;
        const NetStatus status = conversionOf(net, openv).prepare(net, openv, op);
        if (status != NetStatus::ok) {
            std::fprintf(stderr, "operator of type %u refused\n",
                         classOf<TovN_Op_Stru_VTable>(net, op)->op_type);
        }
        return status;
    });
}

/// Puts the constants one after another again, each in whole units.
void pack(TovN_Net_Stru* net, std::vector<uint8_t>& weights) {
    std::vector<uint8_t> packed(weights.begin(), weights.begin() + kHeader);
    (void)forOps(net, [&](uint32_t op) {
        const TovN_List& list = at<TovN_Op_Stru>(net, op)->consts;
        for (uint32_t i = 0; i < list.count; ++i) {
            auto& blob = *at<TovN_Blob_Stru>(net, listAt(net, list, i));
            const auto from = weights.begin() + (blob.location - kBias);
            blob.location = static_cast<uint32_t>(packed.size()) + kBias;
            packed.insert(packed.end(), from, from + storedBytes(blob));
            packed.resize((packed.size() + kUnit - 1) / kUnit * kUnit);
        }
        return NetStatus::ok;
    });
    // A last constant may be read up to a multiple of four.
    packed.resize(packed.size() + kUnit);
    weights = std::move(packed);
}

class Planner {
  public:
    Planner(TovN_Net_Stru* net, uint32_t pool) : net_(net), pool_(*at<opencl::OclPool>(net, pool)) {}

    NetStatus run() {
        (void)forOps(net_, [&](uint32_t op) {
            const TovN_List& list = at<TovN_Op_Stru>(net_, op)->bottoms;
            for (uint32_t i = 0; i < list.count; ++i) ++usesLeft_[listAt(net_, list, i)];
            return NetStatus::ok;
        });
        return forOps(net_, [&](uint32_t offset) {
            const auto& op = *at<TovN_Op_Stru>(net_, offset);
            for (uint32_t i = 0; i < op.tops.count; ++i) NN_TRY(place(listAt(net_, op.tops, i)));
            NN_TRY(conversionOf(net_, op.openv).plan(net_, op.openv, offset));
            for (uint32_t i = 0; i < op.bottoms.count; ++i) {
                const uint32_t blob = listAt(net_, op.bottoms, i);
                if (--usesLeft_[blob] > 0) continue;
                opencl::BlobReference& reference = referenceOf(blob);
                reference.count = 0;
                NN_TRY(TovN_OclPool_FreeNode(net_, &pool_.nodes, static_cast<int32_t>(reference.node)));
            }
            return NetStatus::ok;
        });
    }

  private:
    NetStatus place(uint32_t offset) {
        auto& blob = *at<TovN_Blob_Stru>(net_, offset);
        opencl::setExtents(blob);
        int32_t node = -1;
        NN_TRY(TovN_OclPool_PickNode(net_, &pool_.nodes, &blob, &node));
        const uint32_t reference = TovN_HeapAlloc(net_, sizeof(opencl::BlobReference));
        if (!reference) return NetStatus::noMemory;
        *at<opencl::BlobReference>(net_, reference) = {static_cast<uint32_t>(node), 1};
        TovN_VecInsert(net_, &pool_.references, pool_.references.count, reference);
        blob.location = pool_.references.count;
        return NetStatus::ok;
    }
    opencl::BlobReference& referenceOf(uint32_t blob) {
        const uint32_t i = at<TovN_Blob_Stru>(net_, blob)->location - 1;
        return *at<opencl::BlobReference>(net_, entries(net_, pool_.references)[i]);
    }

    TovN_Net_Stru* net_;
    opencl::OclPool& pool_;
    std::map<uint32_t, uint32_t> usesLeft_;
};

}  // namespace

NetStatus planOnDevice(TovN_Net_Stru* net, TovN_Env_Stru* env, std::vector<uint8_t>& weights) {
    NN_TRY(prepareAll(net, weights));
    pack(net, weights);
    TovN_ParamHeapRelease(net, kHeap);
    net->weight_heap = {};
    net->weight_base = 0;
    uint32_t pool = 0;
    NN_TRY(env->methods->create_pool(env, net, &pool));
    net->pool = pool;
    NN_TRY(Planner(net, pool).run());
    TovN_OclPool_Report(net, pool);
    return NetStatus::ok;
}

}  // namespace tov::nn
