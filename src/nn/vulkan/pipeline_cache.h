// Compiled kernels, kept in a file from one run of a program to the next. Only the context calls these
// functions.
#pragma once

#include "base/buf.h"
#include "nn/vulkan/device.h"

namespace tov::nn::vulkan {

/// In the program's current folder.
inline constexpr char kPipelineCacheFile[] = "vulkan_pipeline_cache.bin";

/// 1 if all went well, else 0.
int LoadFileBuffer(const char* path, Buf<uint8_t>& data);
int SaveFileBuffer(const char* path, const void* data, size_t size);

/// 0 for data that this device's driver wrote, 1 for other.
int mf_TovN_CheckHeader_Vulkan(const TovN_vkDevice_Stru& device, const void* data, size_t size);

VkResult TovN_Vk_CreatePipelineCache(VkDevice device, VkPipelineCache& cache, size_t size, const void* data);
VkResult TovN_Vk_GetPipelineCacheData(VkDevice device, VkPipelineCache cache, Buf<uint8_t>& data);
void TovN_Vk_DestroyPipelineCache(VkDevice device, VkPipelineCache cache);

/// A cache with what the file has for this device; returns whether it had something.
bool openPipelineCache(const TovN_vkDevice_Stru& device, VkPipelineCache& cache);
void savePipelineCache(const TovN_vkDevice_Stru& device, VkPipelineCache cache);

}  // namespace tov::nn::vulkan
