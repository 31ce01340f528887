// One pass over the device: a shader with its constants, the objects that it works on and the size of its
// work. Operators make kernels when they are bound and keep them until they are unbound.
#pragma once

#include <string_view>

#include "nn/vulkan/memory.h"

namespace tov::nn::vulkan {

/// The most that a kernel may have of each.
inline constexpr uint32_t kMostObjects = 8, kMostConstants = 16;

struct TovN_Pipeline {
    VkDescriptorSetLayout setLayout;  ///< null without objects
    VkDescriptorSet set;
    VkDescriptorPool pool;
    VkPipelineLayout layout;
    VkPipeline pipeline;
    VkPipelineCache cache;
    uint32_t local[3], global[3];  ///< sizes in items
    char name[64];                 ///< for the profile; empty until somebody sets it
    uint32_t timestampSlot;
    uint32_t net;  ///< index of the network that it is recorded for
};

/// A word of a shader's constants: an integer, or the bits of a float.
using SpecConstantType = uint32_t;

struct KernelWork {
    uint32_t global[3], local[3];
};

/// Null if it can't be made. `name` is the shader's without storage and precision, which follow from the
/// device and `dataType`. Objects are bound in their order and must outlive the kernel.
TovN_Pipeline* TovN_Vk_CreateKernel(const SpecConstantType* constants, uint32_t constantCount,
                                    VulkanObject* const* objects, uint32_t objectCount, uint32_t pushCount,
                                    std::string_view name, const KernelWork& work, uint32_t dataType,
                                    uint32_t net);
void TovN_Vk_DestroyKernel(TovN_Pipeline* kernel);

/// What the first is made of. `types` are those of descriptors.
TovN_Pipeline* TovN_Vk_NewPipeline(VkDevice device, const VkShaderModule* modules, uint32_t moduleCount,
                                   const char* shader, const SpecConstantType* constants,
                                   uint32_t constantCount, const uint32_t* types, uint32_t typeCount,
                                   uint32_t pushCount, const KernelWork& work, VkPipelineCache cache);
VkResult Create_Pipeline(VkDevice device, TovN_Pipeline& kernel, VkShaderModule module, const char* entry,
                         const SpecConstantType* constants, uint32_t constantCount);
VkResult Create_Pipeline_Layout(VkDevice device, uint32_t pushCount, VkDescriptorSetLayout setLayout,
                                VkPipelineLayout& layout);
void TovN_Vk_DeletePipeline(TovN_Pipeline* kernel, VkDevice device);

void WriteDescriptorSets_Image(VkDevice device, VkDescriptorSet set, uint32_t type, VkImageView view,
                               VkSampler sampler, uint32_t layout, uint32_t binding);
void WriteDescriptorSets_Sampler(VkDevice device, VkDescriptorSet set, uint32_t type, VkSampler sampler,
                                 uint32_t binding);
void WriteDescriptorSets_Buffer(VkDevice device, VkDescriptorSet set, uint32_t type, VkBuffer buffer,
                                VkDeviceSize range, VkDeviceSize offset, uint32_t binding);

/// A size of work groups that the device allows. Hints are sizes that a group should stay below; 0 is none.
void TovN_Vk_ChooseLocalSize(int32_t hintX, int32_t hintY, int32_t hintZ, uint32_t* local);

}  // namespace tov::nn::vulkan
