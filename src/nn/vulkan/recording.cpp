/*
 * Fills the command buffers of a net and submits them. `main` is recorded once, from
 * BeginNetCommands through the kernels to EndNetCommands, and can then be submitted for run after
 * run; `auxiliary` is recorded anew for each transfer. Both wait on the same fence, so a run and a
 * transfer of one net must not overlap. Image layouts are tracked while recording, which makes the
 * order of the kernels part of the result.
 */
#include "nn/vulkan/recording.h"

namespace tov::nn::vulkan {
namespace {

constexpr VkFlags kCompute = VK_PIPELINE_STAGE_COMPUTE_SHADER_BIT;

// The zeros for row length and image height mean that the buffer is tightly packed. The region
// starts at the image's origin and covers one mip level and one layer.
VkBufferImageCopy wholeImage(uint32_t w, uint32_t h, uint32_t d) {
    return {0, 0, 0, {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1}, {0, 0, 0}, {w, h, d}};
}

void begin(VkCommandBuffer commands, VkFlags flags) {
    const VkCommandBufferBeginInfo info{{}, flags, nullptr};
    (void)vkBeginCommandBuffer(commands, &info);
}

// The field changes when the barrier is recorded, not when the device gets there. It tells the
// next recorded command what it will find.
void bringTo(VkCommandBuffer commands, VulkanImage& image, uint32_t layout) {
    image_barrier(commands, image.image, image.layout, layout);
    image.layout = layout;
}

}  // namespace

void TovN_Vk_BeginNetCommands(uint32_t net) {
    const VkCommandBuffer commands = commandOf(net)->main;
    // A net that failed to bind left its recording open.
    (void)vkResetCommandBuffer(commands, 0);
    // Without the one-time flag, because the same commands are submitted again for later runs.
    begin(commands, 0);
}

VkResult TovN_Vk_EndNetCommands(uint32_t net) {
    const VkCommandBuffer commands = commandOf(net)->main;
    // Waiting for the fence doesn't by itself make shader writes visible to the host; this barrier
    // does, for results that are read from mapped memory.
    const VkMemoryBarrier results{{}, VK_ACCESS_SHADER_WRITE_BIT, VK_ACCESS_HOST_READ_BIT};
    vkCmdPipelineBarrier(commands, kCompute, VK_PIPELINE_STAGE_HOST_BIT, 0, 1, &results, 0, nullptr, 0,
                         nullptr);
    return end_command_buffer(commands);
}

// Returns when the device has finished. The net's commands and fence are in use until then.
VkResult TovN_Vk_SubmitNetCommands(uint32_t net) {
    const TovN_Command& c = *commandOf(net);
    return submit_and_wait(vkContext->device.device, vkContext->device.queue, c.main, c.fence);
}

void TovN_Vk_RecordKernel(const TovN_Pipeline& kernel, VulkanObject* const* objects, uint32_t objectCount,
                          const vk_constant_type* push, uint32_t pushCount) {
    const VkCommandBuffer commands = commandOf(kernel.net)->main;
    // Barriers come first: the kernel may read what an earlier one wrote.
    recordBarriers(commands, objects, objectCount);
    record_dispatch(commands, kernel, push, pushCount);
}
void TovN_Vk_RecordKernelChecked(const TovN_Pipeline& kernel, VulkanObject* const* objects,
                                 uint32_t objectCount, const vk_constant_type* push, uint32_t pushCount) {
    TovN_Vk_RecordKernel(kernel, objects, objectCount, push, pushCount);
}

// Goes by each object's selector, which therefore has to say how this kernel uses it before the
// call. Null entries are skipped, and selectors other than these three get no barrier.
void recordBarriers(VkCommandBuffer commands, VulkanObject* const* objects, uint32_t objectCount) {
    for (uint32_t i = 0; i < objectCount; ++i) {
        VulkanObject* const object = objects[i];
        if (!object) continue;
        if (object->selector == kBufferRead) {
            const auto& b = *static_cast<VulkanBuffer*>(object);
            buffer_barrier(commands, b.buffer, 0, static_cast<VkDeviceSize>(b.size));
        } else if (object->selector == kImageRead || object->selector == kImageWritten) {
            auto& image = *static_cast<VulkanImage*>(object);
            // A new image goes to the general layout first. If the kernel only reads it, a second
            // barrier follows for the read-only layout.
            if (image.layout == VK_IMAGE_LAYOUT_UNDEFINED) bringTo(commands, image, VK_IMAGE_LAYOUT_GENERAL);
            const uint32_t wanted = object->selector == kImageRead ? VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL
                                                                   : VK_IMAGE_LAYOUT_GENERAL;
            // A second reader in a row finds the layout right and adds nothing: the change before
            // the first reader has already waited for the writer.
            if (image.layout != wanted) bringTo(commands, image, wanted);
        }
    }
}

void record_dispatch(VkCommandBuffer commands, const TovN_Pipeline& kernel, const vk_constant_type* push,
                     uint32_t pushCount) {
    bind_compute_pipeline(kernel.pipeline, commands);
    bind_descriptorset(kernel.layout, kernel.set, commands);
    push_constants(kernel.layout, commands, push, pushCount);
    uint32_t groups[3];
    for (int i = 0; i < 3; ++i) {
        const uint32_t local = kernel.local[i];
        // Rounded up so that the edge is covered: 226 items in groups of 32 give (226 + 31) / 32 =
        // 8 groups, where 7 would reach only 224. The last group runs past the end, up to 256. A
        // local size of 0 gives no groups instead of a division by zero.
        groups[i] = local ? (kernel.global[i] + local - 1) / local : 0;
    }
    compute_dispatch(groups, commands);
}

void bind_compute_pipeline(VkPipeline pipeline, VkCommandBuffer commands) {
    vkCmdBindPipeline(commands, VK_PIPELINE_BIND_POINT_COMPUTE, pipeline);
}
void bind_descriptorset(VkPipelineLayout layout, VkDescriptorSet set, VkCommandBuffer commands) {
    // A kernel without a descriptor set has nothing to bind, and Vulkan takes no null set here.
    if (set)
        vkCmdBindDescriptorSets(commands, VK_PIPELINE_BIND_POINT_COMPUTE, layout, 0, 1, &set, 0, nullptr);
}
void push_constants(VkPipelineLayout layout, VkCommandBuffer commands, const vk_constant_type* push,
                    uint32_t count) {
    // `count` is in words of 4 bytes, so 12 words are 48 bytes. Vulkan doesn't allow an update of
    // size 0.
    if (count) vkCmdPushConstants(commands, layout, VK_SHADER_STAGE_COMPUTE_BIT, 0, 4 * count, push);
}
void compute_dispatch(const uint32_t* groups, VkCommandBuffer commands) {
    vkCmdDispatch(commands, groups[0], groups[1], groups[2]);
}

// Makes what earlier kernels wrote visible to later ones that read it. Both sides are compute
// shaders, so writes by copies aren't covered. The ignored queue families mean that no ownership
// changes hands.
void buffer_barrier(VkCommandBuffer commands, VkBuffer buffer, VkDeviceSize offset, VkDeviceSize size) {
    const VkBufferMemoryBarrier barrier{{},
                                        VK_ACCESS_SHADER_WRITE_BIT,
                                        VK_ACCESS_SHADER_READ_BIT,
                                        VK_QUEUE_FAMILY_IGNORED,
                                        VK_QUEUE_FAMILY_IGNORED,
                                        buffer,
                                        offset,
                                        size};
    vkCmdPipelineBarrier(commands, kCompute, kCompute, 0, 0, nullptr, 1, &barrier, 0, nullptr);
}
void image_barrier(VkCommandBuffer commands, VkImage image, uint32_t oldLayout, uint32_t newLayout) {
    // Both compute and transfer on each side, since the same barrier serves kernels and copies.
    constexpr VkFlags kStages = kCompute | VK_PIPELINE_STAGE_TRANSFER_BIT;
    constexpr VkFlags kWrites = VK_ACCESS_SHADER_WRITE_BIT | VK_ACCESS_TRANSFER_WRITE_BIT,
                      kReads = VK_ACCESS_SHADER_READ_BIT | VK_ACCESS_TRANSFER_READ_BIT;
    // A change of layout is a write itself, which the next one has to wait for.
    const VkImageMemoryBarrier barrier{{},
                                       kWrites,
                                       kReads | kWrites,
                                       oldLayout,
                                       newLayout,
                                       VK_QUEUE_FAMILY_IGNORED,
                                       VK_QUEUE_FAMILY_IGNORED,
                                       image,
                                       kWholeImage};
    vkCmdPipelineBarrier(commands, kStages, kStages, 0, 0, nullptr, 0, nullptr, 1, &barrier);
}

// For commands that are submitted once and then recorded anew.
void begin_command_buffer(VkCommandBuffer commands) {
    begin(commands, VK_COMMAND_BUFFER_USAGE_ONE_TIME_SUBMIT_BIT);
}
VkResult end_command_buffer(VkCommandBuffer commands) { return vkEndCommandBuffer(commands); }

// The fence has to be unsignalled when it is submitted, so it is reset first. If the reset or the
// submission fails, this returns without waiting, as nothing would ever signal the fence.
VkResult submit_and_wait(VkDevice device, VkQueue queue, VkCommandBuffer commands, VkFence fence) {
    if (const VkResult r = Reset_Fences(device, 1, &fence)) return r;
    const VkSubmitInfo info{{}, 0, nullptr, nullptr, 1, &commands, 0, nullptr};
    {
        // Vulkan wants a queue used by one thread at a time. The lock ends before the wait, so
        // that other nets can submit while this one runs.
        const std::lock_guard lock(g_mutex);
        if (const VkResult r = vkQueueSubmit(queue, 1, &info, fence)) return r;
    }
    return vkWaitForFences(device, 1, &fence, 1, UINT64_MAX);
}
VkResult Reset_Fences(VkDevice device, uint32_t count, const VkFence* fences) {
    return vkResetFences(device, count, fences);
}

// Opens a transfer. The copies below go to the same buffer and do nothing on the device until
// mf_TovN_TransferCommandEnd_Vulkan submits them.
void mf_TovN_TransferCommandBegin_Vulkan(uint32_t net) { begin_command_buffer(commandOf(net)->auxiliary); }

VkResult mf_TovN_TransferCommandEnd_Vulkan(uint32_t net) {
    const TovN_Command& c = *commandOf(net);
    if (const VkResult r = end_command_buffer(c.auxiliary)) return r;
    // Waits for the copies, so after success their buffers can be read or used again.
    return submit_and_wait(vkContext->device.device, vkContext->device.queue, c.auxiliary, c.fence);
}

// Leaves the image ready for shaders to read. The object's layout field isn't written here, though
// recordBarriers relies on it, so callers have to keep it in step.
void mf_TovN_CopyBufferToImage_Vulkan(VulkanObject* buffer, VulkanObject* image, uint32_t w, uint32_t h,
                                      uint32_t d, uint32_t net) {
    const VkCommandBuffer commands = commandOf(net)->auxiliary;
    const VkImage to = static_cast<VulkanImage*>(image)->image;
    const VkBufferImageCopy region = wholeImage(w, h, d);
    // Coming from the undefined layout lets the driver drop the old contents, so texels outside w,
    // h and d don't survive.
    image_barrier(commands, to, VK_IMAGE_LAYOUT_UNDEFINED, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL);
    vkCmdCopyBufferToImage(commands, static_cast<VulkanBuffer*>(buffer)->buffer, to,
                           VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL, 1, &region);
    image_barrier(commands, to, VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL,
                  VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL);
}

// Has no barriers of its own: the image must already be in the transfer source layout, with its
// writes visible to transfers.
void mf_TovN_CopyImageToBuffer_Vulkan(VulkanObject* buffer, VulkanObject* image, uint32_t w, uint32_t h,
                                      uint32_t d, uint32_t net) {
    const VkBufferImageCopy region = wholeImage(w, h, d);
    vkCmdCopyImageToBuffer(commandOf(net)->auxiliary, static_cast<VulkanImage*>(image)->image,
                           VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL, static_cast<VulkanBuffer*>(buffer)->buffer,
                           1, &region);
}

// Without a pool nothing is timed, and callers need no check of their own.
void write_timestamp(VkCommandBuffer commands, VkQueryPool pool, uint32_t query) {
    if (pool) vkCmdWriteTimestamp(commands, kCompute, pool, query);
}
// Vulkan requires a reset before a query is written, and again before each reuse.
void reset_query_pool(VkCommandBuffer commands, VkQueryPool pool, uint32_t first, uint32_t count) {
    if (pool) vkCmdResetQueryPool(commands, pool, first, count);
}
// Reads queries `first` and `first + 1`, 8 bytes each. It doesn't wait: VK_NOT_READY comes back if
// one isn't there yet. The values are device ticks, not nanoseconds.
VkResult get_query_results(VkDevice device, VkQueryPool pool, uint32_t first, uint64_t (&ticks)[2]) {
    return vkGetQueryPoolResults(device, pool, first, 2, sizeof ticks, ticks, sizeof ticks[0],
                                 VK_QUERY_RESULT_64_BIT);
}

}  // namespace tov::nn::vulkan
