// The system's Vulkan loader, opened while the program runs, and the one device that all networks share. Only
// the context calls these functions, with its mutex held.
#pragma once

#include <cstdint>

#include "nn/vulkan/api.h"

namespace tov::nn::vulkan {

/// Images hold tensors on devices of this vendor, buffers on all others.
inline constexpr uint32_t kImageVendor = 0x5143;

struct TovN_vkDevice_Stru {
    VkDevice device;
    VkPhysicalDevice physicalDevice;
    VkQueue queue;
    uint32_t apiVersion, driverVersion, vendorID, deviceID;
    uint8_t pipelineCacheUUID[16];
    uint32_t maxComputeWorkGroupInvocations, maxComputeWorkGroupSize[3];
    float timestampPeriod;  ///< nanoseconds
    uint32_t shaderFloat16, float16Int8ExtVersion;
    uint32_t queueFamily;
};

/// The version of each extension that the loader has, 0 without it.
extern uint32_t support_VK_KHR_get_physical_device_properties2, support_VK_EXT_debug_utils;

extern VkResult (*vkGetPhysicalDeviceFeatures2KHR)(VkPhysicalDevice, VkPhysicalDeviceFeatures2*);

inline constexpr uint32_t kNoLibrary = 0xffffffff;

/// Fills the commands of commands.def. kNoLibrary if there is no loader, or one that lacks what is used here.
uint32_t LoadVulkanLibrary();
uint32_t CloseVulkanLibrary();
/// The same with the first of `count` names that can be opened.
uint32_t loadLibrary(const char* const* names, int count);

VkResult TovN_Vk_CreateInstance(VkInstance& instance);
/// Takes the first device listed. Fields are set on success only.
VkResult TovN_Vk_CreateDevice(VkInstance instance, TovN_vkDevice_Stru& device);
/// These do nothing for null.
void TovN_Vk_DestroyDevice(TovN_vkDevice_Stru& device);
void TovN_Vk_DestroyInstance(VkInstance instance);

}  // namespace tov::nn::vulkan
