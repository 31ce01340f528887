// The kernels that the library carries, compiled from shaders/ during the build. Devices whose tensors are
// images have a set of their own.
#pragma once

#include <span>

#include "nn/vulkan/device.h"

namespace tov::nn::vulkan {

struct Shader {
    const char* name;  ///< also the module's entry point
    std::span<const uint32_t> words;
};

/// In the order of the build's list.
std::span<const Shader> shadersFor(uint32_t vendorId);

VkResult TovN_Vk_CreateShaderModules(const TovN_vkDevice_Stru& device, uint32_t& count,
                                     VkShaderModule*& modules);
/// Also frees the array.
void TovN_Vk_DestroyShaderModules(VkDevice device, VkShaderModule* modules, uint32_t count);
/// Null if there is none of that name. `modules` are those of the context.
VkShaderModule TovN_Vk_FindShader(const VkShaderModule* modules, uint32_t count, const char* name);

}  // namespace tov::nn::vulkan
