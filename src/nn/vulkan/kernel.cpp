/*
 * Builds compute pipelines, each with its own descriptor set, and chooses their local sizes.
 * `TovN_Vk_CreateKernel` works out the shader's name and the descriptor types from the objects,
 * has `TovN_Vk_NewPipeline` make the Vulkan handles, and then writes the objects into the set. The
 * types must be the same in layout, pool and writes, which is why they all come from
 * `descriptorType`. The kernel owns its handles but not the shader module, the cache or the
 * objects. The device, sampler and shaders come from the shared context, which has to outlive the
 * kernels.
 */
#include "nn/vulkan/kernel.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <iterator>
#include <new>

#include "nn/graph/graph.h"
#include "nn/vulkan/context.h"
#include "nn/vulkan/shaders.h"

namespace tov::nn::vulkan {
namespace {

// Indexed by an object's selector: 0 and 1 are buffers, 3 is an image that shaders write, and 2
// and 4 are images read through the sampler.
constexpr uint32_t kDescriptorTypes[] = {VK_DESCRIPTOR_TYPE_STORAGE_BUFFER, VK_DESCRIPTOR_TYPE_STORAGE_BUFFER,
                                         VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER,
                                         VK_DESCRIPTOR_TYPE_STORAGE_IMAGE,
                                         VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER};

// A null object or an unknown selector becomes a plain sampler, so its binding still gets a valid
// descriptor.
uint32_t descriptorType(const VulkanObject* object) {
    const bool known = object && object->selector < std::size(kDescriptorTypes);
    return known ? kDescriptorTypes[object->selector] : uint32_t{VK_DESCRIPTOR_TYPE_SAMPLER};
}

// One of `image` and `buffer` is null; which one Vulkan reads depends on `type`.
void write(VkDevice device, VkDescriptorSet set, uint32_t type, uint32_t binding,
           const VkDescriptorImageInfo* image, const VkDescriptorBufferInfo* buffer) {
    const VkWriteDescriptorSet w{{}, set, binding, 0, 1, type, image, buffer, nullptr};
    vkUpdateDescriptorSets(device, 1, &w, 0, nullptr);
}

void writeObject(const TovN_Pipeline& kernel, uint32_t binding, VulkanObject* object) {
    const VkDevice device = vkContext->device.device;
    const VkSampler sampler = vkContext->sampler;
    // The type decides the casts below, so a selector has to agree with the object's real class.
    const uint32_t type = descriptorType(object);
    if (type == VK_DESCRIPTOR_TYPE_SAMPLER) {
        WriteDescriptorSets_Sampler(device, kernel.set, type, sampler, binding);
    } else if (type == VK_DESCRIPTOR_TYPE_STORAGE_BUFFER) {
        const auto& b = *static_cast<VulkanBuffer*>(object);
        WriteDescriptorSets_Buffer(device, kernel.set, type, b.buffer, static_cast<VkDeviceSize>(b.size), 0,
                                   binding);
    } else {
        const bool stored = type == VK_DESCRIPTOR_TYPE_STORAGE_IMAGE;
        // The layout given here has to be the one the image is in when the kernel runs: general
        // for writing, read-only for sampling.
        WriteDescriptorSets_Image(
            device, kernel.set, type, static_cast<VulkanImage*>(object)->view, stored ? nullptr : sampler,
            stored ? VK_IMAGE_LAYOUT_GENERAL : VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL, binding);
    }
}

/// A set for one kernel alone.
VkResult createSet(VkDevice device, TovN_Pipeline& kernel, const uint32_t* types, uint32_t count) {
    // One entry for each type, by ascending type.
    VkDescriptorPoolSize sizes[kMostObjects];
    uint32_t distinct = 0;
    uint32_t sorted[kMostObjects];
    // Sorting brings equal types together, so that one pass can count them. The types 1, 3, 1
    // become 1, 1, 3 and give two entries, with counts of 2 and 1.
    std::partial_sort_copy(types, types + count, sorted, sorted + count);
    for (uint32_t i = 0; i < count; ++i) {
        if (distinct == 0 || sizes[distinct - 1].type != sorted[i]) sizes[distinct++] = {sorted[i], 0};
        ++sizes[distinct - 1].descriptorCount;
    }
    // Vulkan allows vkFreeDescriptorSets only on pools made with this flag, and
    // `TovN_Vk_DeletePipeline` calls it.
    constexpr uint32_t kFreeSingly = 1;
    const VkDescriptorPoolCreateInfo pool{{}, kFreeSingly, 1, distinct, sizes};
    if (const VkResult r = vkCreateDescriptorPool(device, &pool, nullptr, &kernel.pool)) return r;
    const VkDescriptorSetAllocateInfo set{{}, kernel.pool, 1, &kernel.setLayout};
    return vkAllocateDescriptorSets(device, &set, &kernel.set);
}

VkResult createSetLayout(VkDevice device, TovN_Pipeline& kernel, const uint32_t* types, uint32_t count) {
    VkDescriptorSetLayoutBinding bindings[kMostObjects];
    // The binding is the object's position in the list, the same number that `writeObject` gets
    // later.
    for (uint32_t i = 0; i < count; ++i) bindings[i] = {i, types[i], 1, VK_SHADER_STAGE_COMPUTE_BIT, nullptr};
    const VkDescriptorSetLayoutCreateInfo info{{}, 0, count, bindings};
    return vkCreateDescriptorSetLayout(device, &info, nullptr, &kernel.setLayout);
}

// Halves until the size is at most `most`, so a power of two stays one: 128 with a limit of 50
// goes to 64 and then 32. A limit of 0 counts as 1, which keeps the result from reaching 0.
uint32_t halvedTo(uint32_t size, uint32_t most) {
    while (size > std::max(most, 1u)) size /= 2;
    return size;
}

}  // namespace

TovN_Pipeline* TovN_Vk_CreateKernel(const SpecConstantType* constants, uint32_t constantCount,
                                    VulkanObject* const* objects, uint32_t objectCount, uint32_t pushCount,
                                    std::string_view name, const KernelWork& work, uint32_t dataType,
                                    uint32_t net) {
    // The arrays of types, bindings and pool sizes all have this fixed length.
    if (objectCount > kMostObjects) return nullptr;
    char shader[64];
    // On a device with buffers, "eltwise" in half precision becomes "eltwise_buffer_half_sa".
    const int length =
        std::snprintf(shader, sizeof shader, "%.*s%s%s", static_cast<int>(name.size()), name.data(),
                      usesImages() ? "_image" : "_buffer", dataType == kFloat16 ? "_half_sa" : "");
    // A name that was cut short is refused rather than looked up.
    if (length < 0 || length >= int{sizeof shader}) return nullptr;
    uint32_t types[kMostObjects];
    std::transform(objects, objects + objectCount, types, descriptorType);
    TovN_Pipeline* const kernel =
        TovN_Vk_NewPipeline(vkContext->device.device, vkContext->shaders, vkContext->shaderCount, shader,
                            constants, constantCount, types, objectCount, pushCount, work, vkContext->cache);
    if (!kernel) return nullptr;
    kernel->net = net;
    // Bindings follow the order of `objects`, which therefore has to match the shader's own
    // numbering.
    for (uint32_t i = 0; i < objectCount; ++i) writeObject(*kernel, i, objects[i]);
    return kernel;
}

void TovN_Vk_DestroyKernel(TovN_Pipeline* kernel) {
    TovN_Vk_DeletePipeline(kernel, vkContext->device.device);
}

TovN_Pipeline* TovN_Vk_NewPipeline(VkDevice device, const VkShaderModule* modules, uint32_t moduleCount,
                                   const char* shader, const SpecConstantType* constants,
                                   uint32_t constantCount, const uint32_t* types, uint32_t typeCount,
                                   uint32_t pushCount, const KernelWork& work, VkPipelineCache cache) {
    const VkShaderModule module = TovN_Vk_FindShader(modules, moduleCount, shader);
    // The braces set every handle to null. `TovN_Vk_DeletePipeline` depends on that when it cleans
    // up a kernel that is only half made.
    auto* const kernel = module && typeCount <= kMostObjects ? new (std::nothrow) TovN_Pipeline{} : nullptr;
    if (!kernel) return nullptr;
    std::copy(std::begin(work.global), std::end(work.global), kernel->global);
    std::copy(std::begin(work.local), std::end(work.local), kernel->local);
    kernel->cache = cache;
    // The order matters: the set layout is needed by both the pipeline layout and the set, and the
    // pipeline needs the pipeline layout. The first failure skips the rest. Kernels without
    // objects have neither set layout nor set.
    const bool made =
        (typeCount == 0 || createSetLayout(device, *kernel, types, typeCount) == VK_SUCCESS) &&
        Create_Pipeline_Layout(device, pushCount, kernel->setLayout, kernel->layout) == VK_SUCCESS &&
        (typeCount == 0 || createSet(device, *kernel, types, typeCount) == VK_SUCCESS) &&
        Create_Pipeline(device, *kernel, module, shader, constants, constantCount) == VK_SUCCESS;
    if (made) return kernel;
    TovN_Vk_DeletePipeline(kernel, device);
    return nullptr;
}

VkResult Create_Pipeline_Layout(VkDevice device, uint32_t pushCount, VkDescriptorSetLayout setLayout,
                                VkPipelineLayout& layout) {
    // Push constants are counted in words of four bytes, so 5 of them make a range of 20.
    const VkPushConstantRange range{VK_SHADER_STAGE_COMPUTE_BIT, 0, 4 * pushCount};
    // Without push constants no range is passed at all, as Vulkan forbids one of size 0. A missing
    // set layout is likewise counted as 0.
    const VkPipelineLayoutCreateInfo info{{},    0, setLayout ? 1u : 0u, &setLayout, pushCount ? 1u : 0u,
                                          &range};
    return vkCreatePipelineLayout(device, &info, nullptr, &layout);
}

VkResult Create_Pipeline(VkDevice device, TovN_Pipeline& kernel, VkShaderModule module, const char* entry,
                         const SpecConstantType* constants, uint32_t constantCount) {
    // The local size takes ids 233, 234 and 235, so the shader's own constants can count from 0.
    constexpr uint32_t kLocalSize = 233;  // ids of its three constants
    if (constantCount > kMostConstants) return VK_ERROR_INITIALIZATION_FAILED;
    uint32_t values[kMostConstants + 3];
    // The inner copy returns the end of the caller's constants, and the three local sizes go right
    // behind them.
    std::copy_n(kernel.local, 3, std::copy_n(constants, constantCount, values));
    VkSpecializationMapEntry entries[kMostConstants + 3];
    for (uint32_t i = 0; i < constantCount + 3; ++i) {
        // With two constants, ids 0 and 1 sit at offsets 0 and 4, then 233, 234 and 235 at 8, 12
        // and 16.
        entries[i] = {i < constantCount ? i : kLocalSize + i - constantCount, 4 * i, 4};
    }
    const VkSpecializationInfo specialization{constantCount + 3, entries, (constantCount + 3) * size_t{4},
                                              values};
    const VkPipelineShaderStageCreateInfo stage{{},     0,     VK_SHADER_STAGE_COMPUTE_BIT,
                                                module, entry, &specialization};
    const VkComputePipelineCreateInfo info{{}, 0, stage, kernel.layout, nullptr, -1};
    return vkCreateComputePipelines(device, kernel.cache, 1, &info, nullptr, &kernel.pipeline);
}

// Takes null and kernels that were only partly made, since each handle is checked. The device must
// have finished with the kernel before this is called.
void TovN_Vk_DeletePipeline(TovN_Pipeline* kernel, VkDevice device) {
    if (!kernel) return;
    if (kernel->pipeline) vkDestroyPipeline(device, kernel->pipeline, nullptr);
    // The set goes before its pool, because freeing it needs the pool to exist.
    if (kernel->set) (void)vkFreeDescriptorSets(device, kernel->pool, 1, &kernel->set);
    if (kernel->pool) vkDestroyDescriptorPool(device, kernel->pool, nullptr);
    if (kernel->layout) vkDestroyPipelineLayout(device, kernel->layout, nullptr);
    if (kernel->setLayout) vkDestroyDescriptorSetLayout(device, kernel->setLayout, nullptr);
    delete kernel;
}

void WriteDescriptorSets_Image(VkDevice device, VkDescriptorSet set, uint32_t type, VkImageView view,
                               VkSampler sampler, uint32_t layout, uint32_t binding) {
    const VkDescriptorImageInfo info{sampler, view, layout};
    write(device, set, type, binding, &info, nullptr);
}
void WriteDescriptorSets_Sampler(VkDevice device, VkDescriptorSet set, uint32_t type, VkSampler sampler,
                                 uint32_t binding) {
    const VkDescriptorImageInfo info{sampler, nullptr, 0};
    write(device, set, type, binding, &info, nullptr);
}
void WriteDescriptorSets_Buffer(VkDevice device, VkDescriptorSet set, uint32_t type, VkBuffer buffer,
                                VkDeviceSize range, VkDeviceSize offset, uint32_t binding) {
    const VkDescriptorBufferInfo info{buffer, offset, range};
    write(device, set, type, binding, nullptr, &info);
}

// Chooses z first, then spreads the invocations left for each layer over x and y. A hint below 1
// means that there is none for that axis.
void TovN_Vk_ChooseLocalSize(int32_t hintX, int32_t hintY, int32_t hintZ, uint32_t* local) {
    constexpr uint32_t kMost = 128;
    const TovN_vkDevice_Stru& d = vkContext->device;
    const uint32_t mostX = d.maxComputeWorkGroupSize[0], mostY = d.maxComputeWorkGroupSize[1],
                   mostZ = d.maxComputeWorkGroupSize[2];
    const auto hint = [](int32_t h) { return static_cast<uint32_t>(h); };
    // A hint of 8 halves a limit of 128 down to 8. Without a hint, z is as deep as the device
    // allows, up to 128.
    const uint32_t z = hintZ >= 1 ? halvedTo(mostZ, hint(hintZ)) : std::min(mostZ, kMost);
    // With 128 invocations and a z of 8, 16 are left for x * y. At least 1 is kept even if z alone
    // exceeds the limit.
    const uint32_t budget = std::max(d.maxComputeWorkGroupInvocations / z, 1u);
    uint32_t x = 1, y = 1;
    if (hintX >= 1 && hintY >= 1) {
        // As long and wide as the hints say, in an area of the budget.
        const float ratio =
            static_cast<float>(std::max(hintX, hintY)) / static_cast<float>(std::min(hintX, hintY));
        // From side * (ratio * side) = budget. Hints of 64 and 16 with a budget of 16 give a ratio
        // of 4, a side of 2 and a longer side of 8, hence 8 x 2.
        const float side = std::sqrt(static_cast<float>(budget) / ratio);
        // The shorter side is at least 1, which can overshoot: hints of 64 and 1 with a budget of
        // 4 give 16 x 1, and the loop at the end halves that to 4 x 1.
        const auto longer = static_cast<uint32_t>(ratio * side),
                   shorter = std::max(static_cast<uint32_t>(side), 1u);
        x = halvedTo(std::min(mostX, kMost), hintX >= hintY ? longer : shorter);
        y = halvedTo(std::min(mostY, kMost), hintX >= hintY ? shorter : longer);
    } else if (hintY >= 1) {
        // The hinted axis is settled first and the other gets what remains: a budget of 64 and a
        // hint of 4 give a y of 4 and an x of 16, if the device allows that.
        y = halvedTo(std::min(budget, mostY), hint(hintY));
        x = std::min(budget / y, mostX);
    } else if (hintX >= 1) {
        x = halvedTo(std::min(budget, mostX), hint(hintX));
        y = std::min(budget / x, mostY);
    } else {
        // Without hints the area is square: a budget of 64 gives 8 x 8, and one of 50 gives 4 x 4,
        // as 7 is no power of two.
        x = y = halvedTo(kMost, static_cast<uint32_t>(std::sqrt(static_cast<float>(budget))));
    }
    // Rounding may have given a long side more than there is.
    while (x * y > budget) (x > y ? x : y) /= 2;
    local[0] = x;
    local[1] = y;
    local[2] = z;
}

}  // namespace tov::nn::vulkan
