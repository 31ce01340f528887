/*
 * Splits the embedded shader file for the device's vendor into modules, creates a Vulkan module
 * from each, and finds them again by entry point name. The array of created modules has no names
 * of its own: index i there belongs to index i of shadersFor, so both must come from the same
 * vendor's set.
 */
#include "nn/vulkan/shaders.h"

#include <array>
#include <cstring>
#include <new>

#include "nn/vulkan/context.h"
#include "nn/vulkan/embedded.h"

namespace tov::nn::vulkan {
namespace {

constexpr uint32_t kImageShaders = 87, kBufferShaders = 50;

/// The modules of a file, one behind the other. Each is a header of five words and instructions, whose first
/// word has their length in its upper half; one of them names the entry point.
template <uint32_t kCount>
std::array<Shader, kCount> readModules(std::span<const uint8_t> file) {
    constexpr uint32_t kMagic = 0x07230203, kHeader = 5, kEntryPoint = 15, kBeforeName = 3;
    const std::span words(reinterpret_cast<const uint32_t*>(file.data()), file.size() / sizeof(uint32_t));
    std::array<Shader, kCount> shaders{};
    size_t i = 0;
    for (Shader& s : shaders) {
        const size_t first = i;
        // The upper half of an instruction's first word is its length in words, so 0x00020011 at
        // word 5 leads on to word 7. The walk stops at the next module's magic number or at the
        // end of the file.
        for (i += kHeader; i < words.size() && words[i] != kMagic; i += words[i] >> 16) {
            if ((words[i] & 0xffff) == kEntryPoint) {
                // Points into the embedded file, as `words` does; nothing is copied.
                s.name = reinterpret_cast<const char*>(&words[i + kBeforeName]);
            }
        }
        s.words = words.subspan(first, i - first);
    }
    return shaders;
}

}  // namespace

std::span<const Shader> shadersFor(uint32_t vendorId) {
    if (vendorId == kImageVendor) {
        static const auto images = readModules<kImageShaders>(embedded::image_kernels);
        return images;
    }
    static const auto buffers = readModules<kBufferShaders>(embedded::buffer_kernels);
    return buffers;
}

VkResult TovN_Vk_CreateShaderModules(const TovN_vkDevice_Stru& device, uint32_t& count,
                                     VkShaderModule*& modules) {
    const std::span<const Shader> shaders = shadersFor(device.vendorID);
    // Zeroed, so that after a failure halfway the modules not yet created are null and
    // TovN_Vk_DestroyShaderModules can clean up what is there. The caller has to do that, as the
    // array is not freed here.
    modules = new (std::nothrow) VkShaderModule[shaders.size()]{};
    if (!modules) return VK_ERROR_OUT_OF_HOST_MEMORY;
    count = static_cast<uint32_t>(shaders.size());
    for (uint32_t i = 0; i < count; ++i) {
        const VkShaderModuleCreateInfo info{{}, 0, shaders[i].words.size_bytes(), shaders[i].words.data()};
        const VkResult result = vkCreateShaderModule(device.device, &info, nullptr, &modules[i]);
        if (result != VK_SUCCESS || !modules[i]) return VK_ERROR_INITIALIZATION_FAILED;
    }
    return VK_SUCCESS;
}

void TovN_Vk_DestroyShaderModules(VkDevice device, VkShaderModule* modules, uint32_t count) {
    for (uint32_t i = 0; modules && i < count; ++i) {
        if (modules[i]) vkDestroyShaderModule(device, modules[i], nullptr);
    }
    delete[] modules;
}

VkShaderModule TovN_Vk_FindShader(const VkShaderModule* modules, uint32_t count, const char* name) {
    const std::span<const Shader> shaders = shadersFor(TovN_Vk_GetVendorId());
    for (uint32_t i = 0; i < count && i < shaders.size(); ++i) {
        if (std::strcmp(shaders[i].name, name) == 0) return modules[i];
    }
    return nullptr;
}

}  // namespace tov::nn::vulkan
