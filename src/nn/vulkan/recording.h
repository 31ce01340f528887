// How work reaches the device. A network records all its kernels once into its main command buffer and
// submits that for every run; what happens only once goes through the auxiliary buffer, which waits at its
// end. `net` is a network's index.
#pragma once

#include "nn/vulkan/context.h"
#include "nn/vulkan/kernel.h"

namespace tov::nn::vulkan {

/// A word of push constants: an integer, or the bits of a float.
using vk_constant_type = uint32_t;

void TovN_Vk_BeginNetCommands(uint32_t net);
/// Also makes the results visible to the host.
VkResult TovN_Vk_EndNetCommands(uint32_t net);
/// Runs the main command buffer and waits for its end.
VkResult TovN_Vk_SubmitNetCommands(uint32_t net);

/// Appends a kernel to its network's main command buffer, behind the barriers that its objects need by their
/// selectors. Null objects are skipped.
void TovN_Vk_RecordKernel(const TovN_Pipeline& kernel, VulkanObject* const* objects, uint32_t objectCount,
                          const vk_constant_type* push, uint32_t pushCount);
void TovN_Vk_RecordKernelChecked(const TovN_Pipeline& kernel, VulkanObject* const* objects,
                                 uint32_t objectCount, const vk_constant_type* push, uint32_t pushCount);
/// The two halves of it, for any command buffer.
void recordBarriers(VkCommandBuffer commands, VulkanObject* const* objects, uint32_t objectCount);
void record_dispatch(VkCommandBuffer commands, const TovN_Pipeline& kernel, const vk_constant_type* push,
                     uint32_t pushCount);

void bind_compute_pipeline(VkPipeline pipeline, VkCommandBuffer commands);
void bind_descriptorset(VkPipelineLayout layout, VkDescriptorSet set, VkCommandBuffer commands);
void push_constants(VkPipelineLayout layout, VkCommandBuffer commands, const vk_constant_type* push,
                    uint32_t count);
void compute_dispatch(const uint32_t* groups, VkCommandBuffer commands);
/// Makes what kernels wrote visible to the next ones.
void buffer_barrier(VkCommandBuffer commands, VkBuffer buffer, VkDeviceSize offset, VkDeviceSize size);
void image_barrier(VkCommandBuffer commands, VkImage image, uint32_t oldLayout, uint32_t newLayout);

/// For one submission.
void begin_command_buffer(VkCommandBuffer commands);
VkResult end_command_buffer(VkCommandBuffer commands);
/// The first failure of resetting, submitting and waiting.
VkResult submit_and_wait(VkDevice device, VkQueue queue, VkCommandBuffer commands, VkFence fence);
VkResult Reset_Fences(VkDevice device, uint32_t count, const VkFence* fences);

void mf_TovN_TransferCommandBegin_Vulkan(uint32_t net);
VkResult mf_TovN_TransferCommandEnd_Vulkan(uint32_t net);
/// Between those two. The whole image ends ready for reading.
void mf_TovN_CopyBufferToImage_Vulkan(VulkanObject* buffer, VulkanObject* image, uint32_t w, uint32_t h,
                                      uint32_t d, uint32_t net);
/// The image must be ready as the source of a transfer.
void mf_TovN_CopyImageToBuffer_Vulkan(VulkanObject* buffer, VulkanObject* image, uint32_t w, uint32_t h,
                                      uint32_t d, uint32_t net);

/// These do nothing without a pool.
void write_timestamp(VkCommandBuffer commands, VkQueryPool pool, uint32_t query);
void reset_query_pool(VkCommandBuffer commands, VkQueryPool pool, uint32_t first, uint32_t count);
/// Two of them, from `first` on.
VkResult get_query_results(VkDevice device, VkQueryPool pool, uint32_t first, uint64_t (&ticks)[2]);

}  // namespace tov::nn::vulkan
