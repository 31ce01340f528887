/*
 * Keeps one Vulkan context for the process behind a use count, with a linked list of command
 * resources, one entry per net. Acquiring builds the context if there is none and appends the net;
 * its place in the list, from 1, is the index that commandOf() turns back into the entry. The last
 * release takes everything down. g_mutex guards pointer, list and count; create(), add() and
 * destroy() don't lock and rely on their caller holding it.
 */
#include "nn/vulkan/context.h"

#include <new>

#include "nn/vulkan/memory.h"
#include "nn/vulkan/pipeline_cache.h"
#include "nn/vulkan/shaders.h"

namespace tov::nn::vulkan {

TovN_VkContext* vkContext;
constinit std::mutex g_mutex;

namespace {

uint32_t useCount;

// Also takes a context that fill() left half made, relying on the zeroes it started with. Without
// a device nothing that belongs to one can exist. The order matters: objects go before their
// device, the device before the instance, and the library last.
void destroy(TovN_VkContext* context) {
    const VkDevice device = context->device.device;
    if (device) {
        TovN_Vk_DestroyPipelineCache(device, context->cache);
        mf_TovN_DestroySampler_Vulkan(device, context->sampler);
        while (TovN_Command* const command = context->commands) {
            context->commands = command->next;
            destroy_command_resources(context->device, *command);
            delete command;
        }
        TovN_Vk_DestroyShaderModules(device, context->shaders, context->shaderCount);
        TovN_Vk_DestroyDevice(context->device);
    }
    TovN_Vk_DestroyInstance(context->instance);
    delete context;
    CloseVulkanLibrary();
}

VkResult fill(TovN_VkContext& c) {
    if (const VkResult r = TovN_Vk_CreateInstance(c.instance)) return r;
    if (const VkResult r = TovN_Vk_CreateDevice(c.instance, c.device)) return r;
    if (const VkResult r = TovN_Vk_CreateShaderModules(c.device, c.shaderCount, c.shaders)) return r;
    constexpr uint32_t kNearest = 0, kClampToBorder = 3;
    if (const VkResult r =
            mf_TovN_CreateSampler_Vulkan(c.device.device, c.sampler, kNearest, kClampToBorder)) {
        return r;
    }
    // Not a failure when false: the last release then writes the file.
    c.cacheFileValid = openPipelineCache(c.device, c.cache);
    return VK_SUCCESS;
}

/// Nobody sees a context that isn't complete.
VkResult create() {
    if (const uint32_t missing = LoadVulkanLibrary()) return static_cast<VkResult>(missing);
    auto* const made = new (std::nothrow) TovN_VkContext{};
    if (!made) {
        CloseVulkanLibrary();
        return VK_ERROR_OUT_OF_HOST_MEMORY;
    }
    if (const VkResult result = fill(*made)) {
        destroy(made);
        return result;
    }
    vkContext = made;
    return VK_SUCCESS;
}

/// A net that is made once more from the same buffer keeps its place.
VkResult add(const void* net) {
    // Points at the link to change, so an empty list needs no special case. Appending at the end
    // keeps the index of every earlier net.
    TovN_Command** end = &vkContext->commands;
    for (; *end; end = &(*end)->next) {
        if ((*end)->net == net) return VK_SUCCESS;
    }
    auto* const command = new (std::nothrow) TovN_Command{};
    if (!command) return VK_ERROR_OUT_OF_HOST_MEMORY;
    command->net = net;
    // The entry is linked only once it is complete, so walkers of the list never meet a half-made
    // one.
    if (const VkResult result = create_command_resources(vkContext->device, *command)) {
        destroy_command_resources(vkContext->device, *command);
        delete command;
        return result;
    }
    *end = command;
    return VK_SUCCESS;
}

}  // namespace

VkResult TovN_Vk_AcquireContext(const void* net) {
    const std::lock_guard lock(g_mutex);
    // Counted before anything can fail, to match the release that follows either way. After a
    // failed create() the pointer is still null, and the next call tries again.
    ++useCount;
    if (!vkContext) {
        if (const VkResult result = create()) return result;
    }
    return add(net);
}

void TovN_Vk_ReleaseContext() {
    const std::lock_guard lock(g_mutex);
    // The first test keeps the unsigned count from wrapping below 0. The last one covers a count
    // that returns to 0 after create() failed.
    if (useCount == 0 || --useCount != 0 || !vkContext) return;
    // Has to come before destroy(), which takes away both the device and the cache.
    if (!vkContext->cacheFileValid) savePipelineCache(vkContext->device, vkContext->cache);
    destroy(vkContext);
    vkContext = nullptr;
}

uint32_t TovN_Vk_GetNetIndex(const void* net) {
    const std::lock_guard lock(g_mutex);
    uint32_t index = 1;
    for (const TovN_Command* c = vkContext ? vkContext->commands : nullptr; c; c = c->next, ++index) {
        if (c->net == net) return index;
    }
    return kNoNet;
}

TovN_Command* commandOf(uint32_t net) {
    const std::lock_guard lock(g_mutex);
    // Index 0 belongs to no net. With two nets, 2 moves on once, while 3 and kNoNet run off the
    // end and give null.
    TovN_Command* c = vkContext && net ? vkContext->commands : nullptr;
    for (uint32_t index = 1; c && index < net; ++index) c = c->next;
    return c;
}

// Reads the context without a lock or a null test, so the caller must hold a use.
uint32_t TovN_Vk_GetVendorId() { return vkContext->device.vendorID; }

VkResult create_command_resources(const TovN_vkDevice_Stru& device, TovN_Command& command) {
    // The flag lets a single command buffer be reset, which destroy_query_pool() does with `main`.
    constexpr uint32_t kQueries = 1000, kResetSingly = 2;
    command.queryCount = kQueries;
    const VkCommandPoolCreateInfo pool{{}, kResetSingly, device.queueFamily};
    if (const VkResult r = vkCreateCommandPool(device.device, &pool, nullptr, &command.pool)) return r;
    const VkCommandBufferAllocateInfo buffer{{}, command.pool, 0, 1};
    if (const VkResult r = vkAllocateCommandBuffers(device.device, &buffer, &command.main)) return r;
    if (const VkResult r = vkAllocateCommandBuffers(device.device, &buffer, &command.auxiliary)) return r;
    if (const VkResult r = create_fences(device.device, command.fence)) return r;
    const VkQueryPoolCreateInfo queries{{}, 0, VK_QUERY_TYPE_TIMESTAMP, kQueries, 0};
    // The query pool is made last, so wherever one exists `main` exists too.
    return vkCreateQueryPool(device.device, &queries, nullptr, &command.queries);
}

void destroy_command_resources(const TovN_vkDevice_Stru& device, TovN_Command& command) {
    // Must precede the freeing of the command buffers, since it resets `main`. The tests below let
    // through whatever create_command_resources() didn't get to.
    destroy_query_pool(command, device.device);
    if (command.nothing) command.nothing->methods->Free(command.nothing, device.device);
    if (command.fence) vkDestroyFence(device.device, command.fence, nullptr);
    for (VkCommandBuffer* const buffer : {&command.main, &command.auxiliary}) {
        if (*buffer) vkFreeCommandBuffers(device.device, command.pool, 1, buffer);
    }
    if (command.pool) vkDestroyCommandPool(device.device, command.pool, nullptr);
}

VkResult create_fences(VkDevice device, VkFence& fence) {
    // Without flags the fence starts unsignaled.
    const VkFenceCreateInfo info{{}, 0};
    return vkCreateFence(device, &info, nullptr, &fence);
}

void destroy_query_pool(TovN_Command& command, VkDevice device) {
    if (!command.queries) return;
    // A recording that names the pool mustn't outlive it.
    (void)vkResetCommandBuffer(command.main, 0);
    vkDestroyQueryPool(device, command.queries, nullptr);
}

}  // namespace tov::nn::vulkan
