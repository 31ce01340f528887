#include "nn/graph/pool.h"

#include <algorithm>
#include <cstddef>

#include "nn/graph/heap.h"
#include "nn/graph/lists.h"
#include "nn/graph/log.h"

using namespace tov::nn;

namespace {

/// Positions count from 8, so that 0 can mean none.
constexpr uint32_t kBias = 8;
constexpr uint32_t kWorkspaceHeap = offsetof(TovN_Net_Stru, workspace_heap);

/// Vector graphs of older converters have positions that count from 0.
uint32_t biasOf(const TovN_Net_Stru* net) {
    constexpr uint32_t kBiasedSince = 37;
    return net->device_type == kNeon && net->version[3] < kBiasedSince ? 0 : kBias;
}

template <uint32_t kId>
void construct(TovN_Net_Stru* net, void* object) {
    auto& pool = *static_cast<TovN_Pool_Stru*>(object);
    pool = {};
    pool.class_ref = kClassId | kId;
    pool.plan_heap = TovN_HeapAlloc(net, sizeof(TovN_Vec));
    if (pool.plan_heap) TovN_ParamHeapInit(net, pool.plan_heap, kBias, 0xdffffff8);
    pool.plan_slots = TovN_HeapAlloc(net, sizeof(TovN_Vec));
    if (pool.plan_slots) TovN_VecInit(net, at<TovN_Vec>(net, pool.plan_slots), 4);
}

void destroy(TovN_Net_Stru* net, void* object) {
    TovN_CompactListFree(net, &static_cast<TovN_Pool_Stru*>(object)->slots);
}

void finalize(TovN_Net_Stru* net, uint32_t offset) {
    auto& pool = *at<TovN_Pool_Stru>(net, offset);
    if (!pool.plan_heap || !pool.plan_slots) return;
    TovN_ParamHeapRelease(net, pool.plan_heap);
    TovN_HeapFree(net, pool.plan_heap, sizeof(TovN_Vec));

    auto& planned = *at<TovN_Vec>(net, pool.plan_slots);
    TovN_CompactListInit(net, &pool.slots, planned.count);
    for (uint32_t i = 0; i < pool.slots.count; ++i) {
        const uint32_t slot = entries(net, planned)[i];
        *entry(net, pool.slots, i) = at<PlannedSlot>(net, slot)->position;
        TovN_HeapFree(net, slot, sizeof(PlannedSlot));
    }
    TovN_VecFree(net, &planned);
    TovN_HeapFree(net, pool.plan_slots, sizeof(TovN_Vec));
    pool.plan_heap = pool.plan_slots = 0;
    pool.high_water -= std::min(pool.high_water, kBias);
}

NetStatus begin(TovN_Net_Stru* net, uint32_t offset) {
    auto& pool = *at<TovN_Pool_Stru>(net, offset);
    uint32_t position = TovN_ParamHeapAlloc(net, kWorkspaceHeap, pool.high_water);
    // The heap may count more than there is.
    const bool there = position >= kBias && position % 4 == 0 &&
                       uint64_t{position} - kBias + pool.high_water <= net->workspace_size;
    if (position && !there) {
        TovN_ParamHeapFree(net, kWorkspaceHeap, position, pool.high_water);
        position = 0;
    }
    pool.block_base = position - (position ? biasOf(net) : kBias);
    return position ? NetStatus::ok : NetStatus::noMemory;
}

void bindBlob(TovN_Net_Stru* net, uint32_t offset, uint32_t blobOffset) {
    const auto& pool = *at<TovN_Pool_Stru>(net, offset);
    auto& blob = *at<TovN_Blob_Stru>(net, blobOffset);
    if (blob.location == 0) return;
    const uint64_t slot = slotOf(net, pool, blob.location);
    const uint64_t data = net->workspace_base + pool.block_base + slot;
    if (data < net->workspace_base) {
        logMessage("Ptr Err: %p %p \n", reinterpret_cast<void*>(net->workspace_base),
                   reinterpret_cast<void*>(data));
        return;
    }
    // A position outside the block belongs to others, and elements have to be aligned.
    const uint32_t first = biasOf(net);
    const bool inside = slot >= first && slot - first + blob.planned_size <= pool.high_water;
    if (inside && slot % 4 == 0) blob.data = data;
}

void unbindBlob(TovN_Net_Stru* net, uint32_t, uint32_t blob) { at<TovN_Blob_Stru>(net, blob)->data = 0; }

NetStatus end(TovN_Net_Stru* net, uint32_t offset) {
    auto& pool = *at<TovN_Pool_Stru>(net, offset);
    if (pool.block_base == 0u - kBias) return NetStatus::ok;
    TovN_ParamHeapFree(net, kWorkspaceHeap, pool.block_base + biasOf(net), pool.high_water);
    pool.block_base = 0;
    return NetStatus::ok;
}

template <uint32_t kId>
constexpr PoolClass kClass{
    {sizeof(TovN_Pool_Stru), construct<kId>, destroy}, finalize, begin, bindBlob, unbindBlob, end};

}  // namespace

constinit const PoolClass g_TovN_Pool_Host_Stru_VTable = kClass<kHostPool>;
constinit const PoolClass g_TovN_Pool_Neon_Stru_VTable = kClass<kNeonPool>;

uint32_t tov::nn::newPool(TovN_Net_Stru* net, uint32_t id) {
    const PoolClass& c = id == kNeonPool ? g_TovN_Pool_Neon_Stru_VTable : g_TovN_Pool_Host_Stru_VTable;
    const uint32_t offset = TovN_HeapAlloc(net, c.object_size);
    if (offset) c.ctor(net, at<void*>(net, offset));
    return offset;
}

uint32_t TovN_Pool_HostAlloc(TovN_Net_Stru* net, uint32_t offset, uint32_t size) {
    auto& pool = *at<TovN_Pool_Stru>(net, offset);
    const uint32_t position = TovN_ParamHeapAlloc(net, pool.plan_heap, size);
    if (position) pool.high_water = std::max(pool.high_water, position + size);
    return position;
}
void TovN_Pool_HostFree(TovN_Net_Stru* net, uint32_t offset, uint32_t position, uint32_t size) {
    TovN_ParamHeapFree(net, at<TovN_Pool_Stru>(net, offset)->plan_heap, position, size);
}
NetStatus TovN_Pool_HostRelease(TovN_Net_Stru*, uint32_t) { return NetStatus::ok; }

uint32_t TovN_Pool_NeonAlloc(TovN_Net_Stru* net, uint32_t offset, uint32_t size) {
    return TovN_Pool_HostAlloc(net, offset, size);
}
void TovN_Pool_NeonFree(TovN_Net_Stru* net, uint32_t offset, uint32_t position, uint32_t size) {
    TovN_Pool_HostFree(net, offset, position, size);
}
NetStatus TovN_Pool_NeonRelease(TovN_Net_Stru*, uint32_t) { return NetStatus::ok; }
