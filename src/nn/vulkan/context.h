// What all Vulkan networks of a process share: the device, its kernels and its queue. The first network that
// gets its memory makes the context, the last one that lets go of it takes it down.
//
//     if (VkResult r = TovN_Vk_AcquireContext(net)) return r;    // the memory pool
//     const uint32_t index = TovN_Vk_GetNetIndex(net);            // operators, when they record
//     TovN_Vk_ReleaseContext();                                   // the device environment
//
// Between the two a network reads the context without a lock.
#pragma once

#include <mutex>

#include "nn/vulkan/device.h"

namespace tov::nn::vulkan {

struct VulkanObject;

/// What a network records into, and waits with.
struct TovN_Command {
    VkCommandPool pool;
    VkCommandBuffer main;       ///< the whole network, recorded once
    VkCommandBuffer auxiliary;  ///< what runs once: uploads and measurements
    VkFence fence;
    uint32_t queryCount;
    VkQueryPool queries;

    const void* net;
    VulkanObject* nothing;  ///< see emptyVector()
    uint64_t sizes;         ///< of the tensors that `main` was recorded for, as a checksum
    TovN_Command* next;
};

struct TovN_VkContext {
    VkInstance instance;
    TovN_vkDevice_Stru device;
    TovN_Command* commands;  ///< network n has the nth; they never move
    uint32_t shaderCount;
    VkShaderModule* shaders;
    VkPipelineCache cache;
    bool cacheFileValid;
    VkSampler sampler;
};

/// Null while no network holds it.
extern TovN_VkContext* vkContext;
/// Guards the pointer, its networks, and the queue. Never held while something waits for the device.
extern std::mutex g_mutex;

/// Counts a use, also when it fails: TovN_Vk_ReleaseContext() follows either way. `net` names the network.
VkResult TovN_Vk_AcquireContext(const void* net);
void TovN_Vk_ReleaseContext();

inline constexpr uint32_t kNoNet = 0xffffffff;
/// From 1.
uint32_t TovN_Vk_GetNetIndex(const void* net);
/// Null for another index.
TovN_Command* commandOf(uint32_t net);
uint32_t TovN_Vk_GetVendorId();
inline bool usesImages() { return TovN_Vk_GetVendorId() == kImageVendor; }

VkResult create_command_resources(const TovN_vkDevice_Stru& device, TovN_Command& command);
/// Also for what was made in part.
void destroy_command_resources(const TovN_vkDevice_Stru& device, TovN_Command& command);
VkResult create_fences(VkDevice device, VkFence& fence);
void destroy_query_pool(TovN_Command& command, VkDevice device);

}  // namespace tov::nn::vulkan
