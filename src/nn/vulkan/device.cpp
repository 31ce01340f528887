/*
 * Opens the Vulkan loader, fills a table of command pointers from it, and then makes an instance
 * and one logical device with a single compute queue. Calls have to follow that order: the
 * commands are null until the library is loaded, and creating the instance sets the extension
 * globals and the features command that creating the device reads. Lists from the driver go
 * through one helper, which leaves at least one record in them, and the code after it relies on
 * that. Destruction runs the other way round, device before instance before library.
 */
#include "nn/vulkan/device.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "base/buf.h"

namespace tov::nn::vulkan {

// Each line of commands.def becomes the definition of a global pointer here. `loadLibrary`
// includes the same list again to fill them, so a command added there is both defined and looked
// up. Unused ones get a bare type, as nothing calls them.
#define USED(result, name, parameters) result(*name) parameters;
#define UNUSED(name) void (*name)();
#include "nn/vulkan/commands.def"
#undef USED
#undef UNUSED

uint32_t support_VK_KHR_get_physical_device_properties2, support_VK_EXT_debug_utils;
VkResult (*vkGetPhysicalDeviceFeatures2KHR)(VkPhysicalDevice, VkPhysicalDeviceFeatures2*);

namespace {

// Null while no library is open.
void* libvulkan;

constexpr char kProperties2[] = "VK_KHR_get_physical_device_properties2",
               kDebugUtils[] = "VK_EXT_debug_utils", kSmallNumbers[] = "VK_KHR_shader_float16_int8";

/// Everything that `enumerate(count, records)` lists.
template <class T, class F>
VkResult listAll(Buf<T>& list, F enumerate) {
    // The first call asks for the count alone, the second for the records.
    uint32_t count = 0;
    if (const VkResult result = enumerate(&count, nullptr)) return result;
    // An empty list still gets one zeroed record, so callers may read the first or last without a
    // check.
    list = Buf<T>::zeroed(std::max(count, 1u));
    if (!list) return VK_ERROR_OUT_OF_HOST_MEMORY;
    // Positive results such as VK_INCOMPLETE are no errors: the records that fit are used.
    // Negative ones are passed on.
    const VkResult result = count ? enumerate(&count, list.data()) : VK_SUCCESS;
    // The list may have shrunk meanwhile; records behind its end stay zero.
    return result > 0 ? VK_SUCCESS : result;
}

uint32_t versionOf(const Buf<VkExtensionProperties>& extensions, const char* name) {
    for (int64_t i = 0; i < extensions.size(); ++i) {
        if (std::strcmp(extensions[i].extensionName, name) == 0) return extensions[i].specVersion;
    }
    // Callers take 0 to mean that the extension isn't there.
    return 0;
}

/// The first one that computes, else the last.
VkResult computeFamily(VkPhysicalDevice device, uint32_t& family) {
    Buf<VkQueueFamilyProperties> families;
    const VkResult result = listAll(families, [&](uint32_t* count, VkQueueFamilyProperties* records) {
        vkGetPhysicalDeviceQueueFamilyProperties(device, count, records);
        // The query itself returns nothing, but `listAll` expects a result from it.
        return VK_SUCCESS;
    });
    if (result) return result;
    const VkQueueFamilyProperties* const end = families.end();
    const VkQueueFamilyProperties* const found =
        std::find_if(families.begin(), families.end(),
                     [](const VkQueueFamilyProperties& f) { return f.queueFlags & VK_QUEUE_COMPUTE_BIT; });
    // `end - 1` is valid because the list is never empty. Without any compute family, three
    // families give index 2.
    family = static_cast<uint32_t>((found == end ? end - 1 : found) - families.data());
    return VK_SUCCESS;
}

uint32_t supportsFloat16(VkPhysicalDevice physical, bool known) {
    if (!vkGetPhysicalDeviceFeatures2KHR) return 0;
    VkPhysicalDeviceShaderFloat16Int8Features small{};
    VkPhysicalDeviceFeatures2 features{};
    // The extension's structure may be chained only on devices that know it. Otherwise `small`
    // stays zero, and so does the answer.
    features.pNext = known ? &small : nullptr;
    vkGetPhysicalDeviceFeatures2KHR(physical, &features);
    return small.shaderFloat16;
}

void describe(VkPhysicalDevice physical, TovN_vkDevice_Stru& device) {
    VkPhysicalDeviceProperties p;
    vkGetPhysicalDeviceProperties(physical, &p);
    device.physicalDevice = physical;
    device.apiVersion = p.apiVersion;
    device.driverVersion = p.driverVersion;
    device.vendorID = p.vendorID;
    device.deviceID = p.deviceID;
    // The arrays of the driver's properties are copied whole, so those in the device's structure
    // must be at least as long.
    std::copy(std::begin(p.pipelineCacheUUID), std::end(p.pipelineCacheUUID), device.pipelineCacheUUID);
    device.maxComputeWorkGroupInvocations = p.limits.maxComputeWorkGroupInvocations;
    std::copy(std::begin(p.limits.maxComputeWorkGroupSize), std::end(p.limits.maxComputeWorkGroupSize),
              device.maxComputeWorkGroupSize);
    device.timestampPeriod = p.limits.timestampPeriod;
}

}  // namespace

uint32_t loadLibrary(const char* const* names, int count) {
    libvulkan = nullptr;
    // Stops at the first name that opens; later names are not tried.
    for (int i = 0; i < count && !libvulkan; ++i) libvulkan = dlopen(names[i], RTLD_NOW);
    if (!libvulkan) return kNoLibrary;
    bool complete = true;
// A missing command clears `complete`, but the lookups go on, so the remaining pointers are still
// filled.
#define USED(result, name, parameters)                                \
    name = reinterpret_cast<decltype(name)>(dlsym(libvulkan, #name)); \
    complete = complete && name;
// These may end up null without making the library unfit.
#define UNUSED(name) name = reinterpret_cast<decltype(name)>(dlsym(libvulkan, #name));
#include "nn/vulkan/commands.def"
#undef USED
#undef UNUSED
    if (complete) return 0;
    (void)CloseVulkanLibrary();
    // The library was closed again just before, so a failed load leaves no handle behind.
    return kNoLibrary;
}

uint32_t LoadVulkanLibrary() {
    // Desktops have the second name without development packages.
    constexpr const char* kNames[] = {"libvulkan.so", "libvulkan.so.1"};
    return loadLibrary(kNames, std::size(kNames));
}

uint32_t CloseVulkanLibrary() {
    if (libvulkan) dlclose(libvulkan);
    // Clearing the handle makes a second call harmless. The command pointers keep their old
    // addresses and must not be called until the next load.
    libvulkan = nullptr;
    return 0;
}

VkResult TovN_Vk_CreateInstance(VkInstance& instance) {
    Buf<VkExtensionProperties> extensions;
    const VkResult listed = listAll(extensions, [](uint32_t* count, VkExtensionProperties* records) {
        return vkEnumerateInstanceExtensionProperties(nullptr, count, records);
    });
    if (listed) return listed;
    // Kept in globals because `TovN_Vk_CreateDevice` needs to know later what this instance has
    // enabled.
    support_VK_KHR_get_physical_device_properties2 = versionOf(extensions, kProperties2);
    support_VK_EXT_debug_utils = versionOf(extensions, kDebugUtils);
    // Room for both extensions; `count` tells how many are really asked for.
    const char* enabled[2];
    uint32_t count = 0;
    if (support_VK_EXT_debug_utils) enabled[count++] = kDebugUtils;
    if (support_VK_KHR_get_physical_device_properties2) enabled[count++] = kProperties2;

    constexpr uint32_t kVersion = 0x400000;  // 1.0.0
    const VkApplicationInfo application{{}, "brio", kVersion, "brio_vulkan", kVersion, kVersion};
    const VkInstanceCreateInfo info{{}, 0, &application, 0, nullptr, count, enabled};
    const VkResult result = vkCreateInstance(&info, nullptr, &instance);
    // Reset first, so that no pointer from an earlier instance survives a failure or a loader
    // without the extension.
    vkGetPhysicalDeviceFeatures2KHR = nullptr;
    if (result == VK_SUCCESS && support_VK_KHR_get_physical_device_properties2) {
        // Commands of an instance extension are looked up through the instance that enabled it,
        // not with dlsym.
        vkGetPhysicalDeviceFeatures2KHR = reinterpret_cast<decltype(vkGetPhysicalDeviceFeatures2KHR)>(
            vkGetInstanceProcAddr(instance, "vkGetPhysicalDeviceFeatures2KHR"));
    }
    return result;
}

VkResult TovN_Vk_CreateDevice(VkInstance instance, TovN_vkDevice_Stru& device) {
    Buf<VkPhysicalDevice> devices;
    VkResult result = listAll(devices, [&](uint32_t* count, VkPhysicalDevice* records) {
        return vkEnumeratePhysicalDevices(instance, count, records);
    });
    if (result) return result;
    const VkPhysicalDevice physical = devices[0];
    // With no devices listed, the first record is the zeroed one and its handle is null.
    if (!physical) return VK_ERROR_INITIALIZATION_FAILED;
    Buf<VkExtensionProperties> extensions;
    result = listAll(extensions, [&](uint32_t* count, VkExtensionProperties* records) {
        return vkEnumerateDeviceExtensionProperties(physical, nullptr, count, records);
    });
    if (result) return result;
    const uint32_t smallNumbers = versionOf(extensions, kSmallNumbers);
    const uint32_t float16 = supportsFloat16(physical, smallNumbers != 0);
    uint32_t family = 0;
    result = computeFamily(physical, family);
    if (result) return result;

    const float priority = 1;
    const VkDeviceQueueCreateInfo queue{{}, 0, family, 1, &priority};
    const char* const enabled[] = {kSmallNumbers};
    VkPhysicalDeviceShaderFloat16Int8Features features{{}, float16, 0};
    // The name is always in the array, but a count of 0 keeps it from being requested where the
    // device lacks it.
    VkDeviceCreateInfo info{{}, 0, 1, &queue, 0, nullptr, smallNumbers ? 1u : 0u, enabled, nullptr};
    // Both conditions matter: this structure belongs to the device extension, which in turn builds
    // on the instance extension. `float16` holds what the device reported, so nothing unsupported
    // is requested.
    if (smallNumbers && support_VK_KHR_get_physical_device_properties2) info.pNext = &features;
    // Goes to a local first, so `device` stays untouched when creation fails.
    VkDevice made = nullptr;
    result = vkCreateDevice(physical, &info, nullptr, &made);
    if (result) return result;
    device.device = made;
    device.shaderFloat16 = float16;
    device.float16Int8ExtVersion = smallNumbers;
    device.queueFamily = family;
    vkGetDeviceQueue(made, family, 0, &device.queue);
    describe(physical, device);
    return result;
}

void TovN_Vk_DestroyDevice(TovN_vkDevice_Stru& device) {
    if (device.device) vkDestroyDevice(device.device, nullptr);
    // Makes a repeated call do nothing. The other fields keep their values.
    device.device = nullptr;
}
void TovN_Vk_DestroyInstance(VkInstance instance) {
    if (instance) vkDestroyInstance(instance, nullptr);
}

}  // namespace tov::nn::vulkan
