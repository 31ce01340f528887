/*
 * Lets the tensors of a network share device objects. While the graph is planned, Assign picks,
 * widens or adds a record and Unassign frees it for later tensors. At run time Begin makes an
 * object for each record, Place points tensors at them, Discard clears those pointers and End
 * frees the objects. Records count from 0, but a tensor's location is one more, so that 0 can mean
 * no place in the pool.
 */
#include "nn/vulkan/pool.h"

#include <algorithm>
#include <cstring>

#include "nn/graph/heap.h"
#include "nn/graph/lists.h"
#include "nn/graph/openv.h"
#include "nn/vulkan/context.h"

namespace tov::nn::vulkan {
namespace {

VulkanPool& poolAt(TovN_Net_Stru* net, uint32_t offset) { return *at<VulkanPool>(net, offset); }

// The vector holds offsets into the net, not records, hence the two steps. `i` isn't checked and
// has to be below the count.
PoolRecord& recordAt(TovN_Net_Stru* net, const VulkanPool& pool, uint32_t i) {
    return *at<PoolRecord>(net, entries(net, pool.records)[i]);
}

// Handles are cleared so that a later call, such as the destructor's after End, doesn't meet an
// object that is already gone.
void freeObjects(TovN_Net_Stru* net, const VulkanPool& pool) {
    for (uint32_t i = 0; i < pool.records.count; ++i) {
        PoolRecord& r = recordAt(net, pool, i);
        TovN_Vk_FreeObject(objectOf(r.object));
        r.object = 0;
    }
}

uint32_t volume(int32_t w, int32_t h, int32_t c) {
    return static_cast<uint32_t>(w) * static_cast<uint32_t>(h) * static_cast<uint32_t>(c);
}

void TovN_Pool_VulkanCntor(TovN_Net_Stru* net, void* object) {
    auto& pool = *static_cast<VulkanPool*>(object);
    pool = {kClassId | kVulkanPool, {}};
    TovN_VecInit(net, &pool.records, 2);
}

void TovN_Pool_VulkanDtor(TovN_Net_Stru* net, void* object) {
    const auto& pool = *static_cast<VulkanPool*>(object);
    TovN_NoOpHook(net, object);
    // Before the loop, which wipes the handles along with the records.
    freeObjects(net, pool);
    for (uint32_t i = 0; i < pool.records.count; ++i) {
        const uint32_t offset = entries(net, pool.records)[i];
        std::memset(at<uint8_t>(net, offset), 0, offsetof(PoolRecord, four));
        TovN_HeapFree(net, offset, sizeof(PoolRecord));
    }
}

void TovN_Pool_VulkanShrink(TovN_Net_Stru* net, uint32_t pool) {
    TovN_VecShrink(net, &poolAt(net, pool).records);
}

// All or nothing: if one object can't be made, those before it are freed again.
NetStatus TovN_Pool_VulkanBegin(TovN_Net_Stru* net, uint32_t offset) {
    // Callers see the device's own code.
    if (const VkResult r = TovN_Vk_AcquireContext(net)) return static_cast<NetStatus>(r);
    const VulkanPool& pool = poolAt(net, offset);
    for (uint32_t i = 0; i < pool.records.count; ++i) {
        PoolRecord& r = recordAt(net, pool, i);
        const auto size = [](int32_t x) { return static_cast<uint32_t>(x); };
        r.object = reinterpret_cast<uint64_t>(
            TovN_Vk_NewPoolObject(3, size(r.w), size(r.h), size(r.c), r.data_type));
        if (r.object) continue;
        freeObjects(net, pool);
        return NetStatus::noMemory;
    }
    return NetStatus::ok;
}

void TovN_Pool_VulkanPlace(TovN_Net_Stru* net, uint32_t pool, uint32_t offset) {
    auto& blob = *at<TovN_Blob_Stru>(net, offset);
    if (blob.location)
        blob.data = reinterpret_cast<uint64_t>(pooledObject(net, pool, blob.location - 1, blob));
}
// Only the tensor's pointer goes; the object stays with the pool until End.
void TovN_Pool_VulkanDiscard(TovN_Net_Stru* net, uint32_t, uint32_t blob) {
    at<TovN_Blob_Stru>(net, blob)->data = 0;
}

NetStatus TovN_Pool_VulkanEnd(TovN_Net_Stru* net, uint32_t pool) {
    freeObjects(net, poolAt(net, pool));
    return NetStatus::ok;
}

}  // namespace

// The object remains the pool's. A tensor may be smaller than its record but not larger in any
// direction, and its type has to match. Before Begin has made the objects the answer is null.
VulkanObject* pooledObject(TovN_Net_Stru* net, uint32_t pool, uint32_t record, const TovN_Blob_Stru& size) {
    const VulkanPool& p = poolAt(net, pool);
    if (record >= p.records.count) return nullptr;
    const PoolRecord& r = recordAt(net, p, record);
    const bool fits = size.dims[3] <= r.w && size.dims[2] <= r.h && size.dims[1] <= r.c &&
                      size.dims[0] == 1 && size.dims[4] == 1 && size.data_type == r.data_type;
    return fits ? objectOf(r.object) : nullptr;
}

NetStatus TovN_Pool_VulkanAssign(TovN_Net_Stru* net, uint32_t offset, TovN_Blob_Stru& blob) {
    VulkanPool& pool = poolAt(net, offset);
    const int32_t c = blob.dims[1], h = blob.dims[2], w = blob.dims[3];
    uint32_t chosen = pool.records.count;
    for (uint32_t i = 0; i < pool.records.count; ++i) {
        const PoolRecord& r = recordAt(net, pool, i);
        if (r.in_use || r.data_type != blob.data_type) continue;
        // Widening a free record has to cost less than a new one. With a record of 8x8x4 (256), a
        // tensor of 8x10x4 (320) adds 64 and fits in. One of 16x4x4 (256) would make it 16x8x4
        // (512), adding 256, which isn't less than 256, so it gets its own. The last record that
        // qualifies wins, not the cheapest.
        const uint32_t grown = volume(std::max(r.w, w), std::max(r.h, h), std::max(r.c, c));
        if (grown - volume(r.w, r.h, r.c) < volume(w, h, c)) chosen = i;
    }
    if (chosen == pool.records.count) {
        const uint32_t record = TovN_HeapAlloc(net, sizeof(PoolRecord));
        if (!record) return NetStatus::noMemory;
        *at<PoolRecord>(net, record) = {};
        TovN_VecInsert(net, &pool.records, chosen, record);
        // The insertion returns nothing here; an unchanged count shows that it failed.
        if (pool.records.count == chosen) return NetStatus::noMemory;
    }
    PoolRecord& r = recordAt(net, pool, chosen);
    // A new record is all zeros, so the maxima are then the tensor's own size.
    r = {0, std::max(r.w, w), std::max(r.h, h), std::max(r.c, c), 1, 4, blob.data_type};
    blob.location = chosen + 1;
    return NetStatus::ok;
}

// Only the flag changes. The record keeps its size, so locations given out before remain good.
NetStatus TovN_Pool_VulkanUnassign(TovN_Net_Stru* net, uint32_t pool, uint32_t record) {
    recordAt(net, poolAt(net, pool), record).in_use = 0;
    return NetStatus::ok;
}

}  // namespace tov::nn::vulkan

using namespace tov::nn::vulkan;

constinit const tov::nn::PoolClass g_TovN_Pool_Vulkan_Stru_VTable{
    {sizeof(VulkanPool), TovN_Pool_VulkanCntor, TovN_Pool_VulkanDtor},
    TovN_Pool_VulkanShrink,
    TovN_Pool_VulkanBegin,
    TovN_Pool_VulkanPlace,
    TovN_Pool_VulkanDiscard,
    TovN_Pool_VulkanEnd};
