// The device's memory pool of a network. The converter decides which tensors share an object: it takes and
// gives back records while it goes through the operators. Records are part of the graph; at run time each has
// an object.
#pragma once

#include "nn/graph/classes.h"
#include "nn/vulkan/memory.h"
#include "tovalin/export.h"

namespace tov::nn::vulkan {

inline constexpr uint32_t kVulkanPool = 0x255;

#pragma pack(push, 1)

struct VulkanPool {
    uint32_t class_ref;
    TovN_Vec records;
};
static_assert(sizeof(VulkanPool) == 16);

struct PoolRecord {
    uint64_t object;  ///< run time
    int32_t w, h, c;  ///< that the object has room for
    uint32_t in_use;  ///< only while the converter plans
    uint32_t four;
    uint32_t data_type;
};
static_assert(sizeof(PoolRecord) == 32);

#pragma pack(pop)

/// The object of a tensor or of a pool's record, null without one.
inline VulkanObject* objectOf(uint64_t handle) { return reinterpret_cast<VulkanObject*>(handle); }
/// The same if it has room for a tensor of that size. `record` counts from 0.
VulkanObject* pooledObject(TovN_Net_Stru* net, uint32_t pool, uint32_t record, const TovN_Blob_Stru& size);

/// For the converter: finds room for a tensor, and sets its location. Only tensors of one type share it.
NetStatus TovN_Pool_VulkanAssign(TovN_Net_Stru* net, uint32_t pool, TovN_Blob_Stru& blob);
/// Lets later tensors have the room. `record` counts from 0.
NetStatus TovN_Pool_VulkanUnassign(TovN_Net_Stru* net, uint32_t pool, uint32_t record);

}  // namespace tov::nn::vulkan

TOV_C_BEGIN

extern TOV_API const tov::nn::PoolClass g_TovN_Pool_Vulkan_Stru_VTable;

TOV_C_END
