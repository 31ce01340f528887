/*
 * Makes, maps and frees the buffers and images that kernels work on. newObject gets an empty
 * record from a table's New, lets Create fill it and frees it again if that fails; from then on
 * the table in the record leads each call to the functions for its type. TovN_Vk_NewPoolObject
 * chooses the table by device, while linear buffers are buffers everywhere. The Create functions
 * return at the first error and leave what they have made so far to Free. Functions without a
 * device parameter take it from vkContext, which must exist whenever they run.
 */
#include "nn/vulkan/memory.h"

#include <algorithm>
#include <new>

#include "nn/graph/graph.h"
#include "nn/vulkan/context.h"

namespace tov::nn::vulkan {
namespace {

// The cast isn't checked. It holds because newRecord pairs each type with its own table, and the
// functions in that table cast to the same type.
template <class T>
T& as(VulkanObject* object) {
    return *static_cast<T*>(object);
}

/// Allocates the first type of memory that `needed` allows and that has all `properties`. Without one the
/// allocation fails.
VkResult allocate(VkDevice device, VkPhysicalDevice physical, const VkMemoryRequirements& needed,
                  VkFlags properties, VkDeviceMemory& memory) {
    VkPhysicalDeviceMemoryProperties all;
    vkGetPhysicalDeviceMemoryProperties(physical, &all);
    for (uint32_t i = 0; i < all.memoryTypeCount; ++i) {
        // Bit i of memoryTypeBits says whether the resource may lie in type i. The first type that
        // fits is final: if its heap is full, the error is returned and no later type is tried.
        if (!(needed.memoryTypeBits >> i & 1)) continue;
        if ((all.memoryTypes[i].propertyFlags & properties) != properties) continue;
        const VkMemoryAllocateInfo info{{}, needed.size, i};
        return vkAllocateMemory(device, &info, nullptr, &memory);
    }
    return VK_ERROR_OUT_OF_HOST_MEMORY;
}

/// Nobody else looks whether objects stay within these: drivers may make what kernels can't reach the end of.
VkPhysicalDeviceLimits limitsOf(VkPhysicalDevice physical) {
    VkPhysicalDeviceProperties p;
    vkGetPhysicalDeviceProperties(physical, &p);
    return p.limits;
}

template <class T>
VulkanObject* newRecord(const ObjectMethods& methods) {
    // The braces set every handle to null. Free relies on that to tell what a failed Create got
    // to.
    T* const object = new (std::nothrow) T{};
    if (object) object->methods = &methods;
    return object;
}

template <class T>
void* map(VulkanObject* object, VkDevice device) {
    T& o = as<T>(object);
    // Cleared first, so that a failed mapping leaves null and not the address of an earlier one.
    o.mapped = nullptr;
    // Maps the bytes that the object was asked for, not the whole allocation, which the device may
    // have rounded up.
    const VkResult result = vkMapMemory(device, o.memory, 0, static_cast<VkDeviceSize>(o.size), 0, &o.mapped);
    return result == VK_SUCCESS ? o.mapped : nullptr;
}
template <class T>
void unmap(VulkanObject* object, VkDevice device) {
    vkUnmapMemory(device, as<T>(object).memory);
    as<T>(object).mapped = nullptr;
}

VulkanObject* VulkanBuffer_New() { return newRecord<VulkanBuffer>(g_TovN_VulkanBuffer_VTable); }
VulkanObject* VulkanImage_New() { return newRecord<VulkanImage>(g_TovN_VulkanImage_VTable); }
void* MapBuffer_Vulkan(VulkanObject* o, VkDevice d) { return map<VulkanBuffer>(o, d); }
void* MapImage_Vulkan(VulkanObject* o, VkDevice d) { return map<VulkanImage>(o, d); }
void UnMapBuffer_Vulkan(VulkanObject* o, VkDevice d) { unmap<VulkanBuffer>(o, d); }
void UnMapImage_Vulkan(VulkanObject* o, VkDevice d) { unmap<VulkanImage>(o, d); }

void FreeBuffer_Vulkan(VulkanObject* object, VkDevice device) {
    auto& o = as<VulkanBuffer>(object);
    if (o.buffer) vkDestroyBuffer(device, o.buffer, nullptr);
    if (o.memory) vkFreeMemory(device, o.memory, nullptr);
    // Deleted as its real type, since VulkanObject has no virtual destructor.
    delete &o;
}

void FreeImage_Vulkan(VulkanObject* object, VkDevice device) {
    auto& o = as<VulkanImage>(object);
    // The order matters: the view refers to the image, and the image is bound to the memory.
    if (o.view) vkDestroyImageView(device, o.view, nullptr);
    if (o.image) vkDestroyImage(device, o.image, nullptr);
    if (o.memory) vkFreeMemory(device, o.memory, nullptr);
    delete &o;
}

void SetBuffer_Vulkan(VulkanObject* object, uint32_t mode) {
    // Buffers know no constant access, so kConstant and kRead both select kBufferRead. Modes
    // beyond kWritten leave the selector as it was.
    if (mode <= kWritten) object->selector = mode == kWritten ? kBufferWritten : kBufferRead;
}
void SetImage_Vulkan(VulkanObject* object, uint32_t mode) {
    // Indexed by Access, so the order has to follow that enum; the check below keeps the index
    // within the array.
    constexpr Selector kSelectors[] = {kImageConstant, kImageRead, kImageWritten};
    if (mode <= kWritten) object->selector = kSelectors[mode];
}

}  // namespace

// The address of a table also serves as the type of an object: isImage compares it, so there must
// be just one of each.
constinit const ObjectMethods g_TovN_VulkanBuffer_VTable{VulkanBuffer_New,  CreateBuffer_Vulkan,
                                                         MapBuffer_Vulkan,  UnMapBuffer_Vulkan,
                                                         FreeBuffer_Vulkan, SetBuffer_Vulkan};
constinit const ObjectMethods g_TovN_VulkanImage_VTable{VulkanImage_New,  CreateImage_Vulkan,
                                                        MapImage_Vulkan,  UnMapImage_Vulkan,
                                                        FreeImage_Vulkan, SetImage_Vulkan};

VkResult CreateBuffer_Vulkan(VulkanObject* object, VkDevice device, VkPhysicalDevice physical, uint32_t,
                             uint32_t a, uint32_t b, uint32_t c, uint32_t elementSize) {
    auto& o = as<VulkanBuffer>(object);
    // INT32_MAX also counts because the record keeps the size as an int32_t.
    const uint64_t most = std::min<uint64_t>(limitsOf(physical).maxStorageBufferRange, INT32_MAX);
    uint64_t size = elementSize;
    for (const uint32_t n : {a, b, c}) {
        // Checking after each factor keeps the product from wrapping: both sides are below 2^32,
        // so 64 bits hold it. 3 x 5 x 8 floats grow from 4 to 12, 60 and 480 bytes. A size of zero
        // fails too, as Vulkan has no empty buffers.
        size *= n;
        if (size == 0 || size > most) return VK_ERROR_OUT_OF_HOST_MEMORY;
    }
    constexpr VkFlags kTransfersAndStorage = 0x23;
    const VkBufferCreateInfo info{{}, 0, size, kTransfersAndStorage, 0, 0, nullptr};
    if (const VkResult r = vkCreateBuffer(device, &info, nullptr, &o.buffer)) return r;
    VkMemoryRequirements needed;
    vkGetBufferMemoryRequirements(device, o.buffer, &needed);
    // Every device has a type that is both, so nothing needs flushing.
    constexpr VkFlags kForHost = VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_COHERENT_BIT;
    if (const VkResult r = allocate(device, physical, needed, kForHost, o.memory)) return r;
    o.size = static_cast<int32_t>(size);
    return vkBindBufferMemory(device, o.buffer, o.memory, 0);
}

VkResult CreateImage_Vulkan(VulkanObject* object, VkDevice device, VkPhysicalDevice physical, uint32_t kind,
                            uint32_t a, uint32_t b, uint32_t c, uint32_t elementSize) {
    auto& o = as<VulkanImage>(object);
    // Vulkan counts image types from 0 for one dimension. The same number serves as index of the
    // limit and, further down, as type of the view.
    const uint32_t type = kind == 3 ? 2 : kind == 2 ? 1 : 0;
    if (std::max({a, b, c}) > limitsOf(physical).maxImageDimension[type]) return VK_ERROR_OUT_OF_HOST_MEMORY;
    const uint32_t format = elementSize == 2 ? VK_FORMAT_R16G16B16A16_SFLOAT : VK_FORMAT_R32G32B32A32_SFLOAT;
    constexpr VkFlags kTransfersSampledStorage = 15;
    const VkImageCreateInfo info{{},        0,
                                 type,      format,
                                 {a, b, c}, 1,
                                 1,         1,
                                 0,         kTransfersSampledStorage,
                                 0,         0,
                                 nullptr,   VK_IMAGE_LAYOUT_UNDEFINED};
    if (const VkResult r = vkCreateImage(device, &info, nullptr, &o.image)) return r;
    VkMemoryRequirements needed;
    vkGetImageMemoryRequirements(device, o.image, &needed);
    if (const VkResult r = allocate(device, physical, needed, VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT, o.memory))
        return r;
    if (const VkResult r = vkBindImageMemory(device, o.image, o.memory, 0)) return r;
    // Needs the memory bound before, as a view can't be made of an image without any.
    const VkImageViewCreateInfo view{{}, 0, o.image, type, format, {}, kWholeImage};
    if (const VkResult r = vkCreateImageView(device, &view, nullptr, &o.view)) return r;
    // Sizes of a tightly packed copy, with four numbers to a texel: 10 x 6 x 2 texels of floats
    // have rows of 160 bytes, slices of 960 and 1920 bytes in all.
    o.rowPitch = 4 * a * elementSize;
    o.depthPitch = o.rowPitch * b;
    o.size = static_cast<int32_t>(o.depthPitch * c);
    o.width = a;
    o.height = b;
    o.depth = c;
    // Has to agree with the initial layout given to vkCreateImage, since the record tracks the
    // layout that the image is really in.
    o.layout = VK_IMAGE_LAYOUT_UNDEFINED;
    return VK_SUCCESS;
}

uint32_t formatOf(uint32_t dataType) {
    return dataType == kFloat16 ? VK_FORMAT_R16G16B16A16_SFLOAT : VK_FORMAT_R32G32B32A32_SFLOAT;
}

VulkanObject* newObject(const ObjectMethods& methods, uint32_t kind, uint32_t a, uint32_t b, uint32_t c,
                        uint32_t elementSize) {
    VulkanObject* const object = methods.New();
    if (!object) return nullptr;
    const TovN_vkDevice_Stru& device = vkContext->device;
    if (methods.Create(object, device.device, device.physicalDevice, kind, a, b, c, elementSize) ==
        VK_SUCCESS) {
        return object;
    }
    // Free also takes back a partly made object, with its record.
    methods.Free(object, device.device);
    return nullptr;
}

VulkanObject* TovN_Vk_NewPoolObject(uint32_t kind, uint32_t w, uint32_t h, uint32_t c, uint32_t dataType) {
    // Rounds up without adding to c first, which could wrap. 6 channels make 2 groups: an image
    // gets 2 texels in depth, a buffer room for 8 channels. The check below keeps groups * 4 from
    // wrapping.
    const uint32_t groups = c / 4 + (c % 4 != 0), bytes = elementBytes(dataType);
    if (groups > INT32_MAX / 4) return nullptr;
    VulkanObject* const object = usesImages()
                                     ? newObject(g_TovN_VulkanImage_VTable, kind, w, h, groups, bytes)
                                     : newObject(g_TovN_VulkanBuffer_VTable, kind, w, h, groups * 4, bytes);
    if (!object) return nullptr;
    object->marker = 1;
    object->format = formatOf(dataType);
    return object;
}

// Marker and format stay zero here, unlike those of pool objects.
VulkanObject* TovN_Vk_NewLinearBuffer(uint32_t count, uint32_t dataType) {
    return newObject(g_TovN_VulkanBuffer_VTable, 1, count, 1, 1, elementBytes(dataType));
}

void TovN_Vk_FreeObject(VulkanObject* object) {
    // Null is accepted here, but not by the functions for mapping and access below.
    if (object) object->methods->Free(object, vkContext->device.device);
}
void* TovN_Vk_MapObject(VulkanObject* object) {
    return object->methods->Map(object, vkContext->device.device);
}
void TovN_Vk_UnmapObject(VulkanObject* object) { object->methods->UnMap(object, vkContext->device.device); }
void TovN_Vk_SetAccess(VulkanObject* object, uint32_t mode) {
    // A mode that is none of the three counts as kRead, so the selector is set anew on every call.
    object->methods->Set(object, mode == kConstant || mode == kWritten ? mode : uint32_t{kRead});
}

// These four cast without a look at the table, so the object must be an image; a buffer has no
// such fields.
uint32_t TovN_Vk_GetImageWidth(const VulkanObject* o) { return static_cast<const VulkanImage*>(o)->width; }
uint32_t TovN_Vk_GetImageHeight(const VulkanObject* o) { return static_cast<const VulkanImage*>(o)->height; }
uint32_t TovN_Vk_GetRowPitch(const VulkanObject* o) { return static_cast<const VulkanImage*>(o)->rowPitch; }
uint32_t TovN_Vk_GetDepthPitch(const VulkanObject* o) {
    return static_cast<const VulkanImage*>(o)->depthPitch;
}

VkResult mf_TovN_CreateSampler_Vulkan(VkDevice device, VkSampler& sampler, uint32_t filter,
                                      uint32_t addressMode) {
    VkSamplerCreateInfo info{};
    // One filter serves both enlarging and shrinking, and one address mode all three axes.
    info.magFilter = info.minFilter = filter;
    info.addressModeU = info.addressModeV = info.addressModeW = addressMode;
    info.maxAnisotropy = 1;
    return vkCreateSampler(device, &info, nullptr, &sampler);
}
void mf_TovN_DestroySampler_Vulkan(VkDevice device, VkSampler sampler) {
    if (sampler) vkDestroySampler(device, sampler, nullptr);
}

}  // namespace tov::nn::vulkan
