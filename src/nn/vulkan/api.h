// The part of Vulkan 1.0 that this back end uses, declared here so that building needs no package of the
// interface's own. Names, numbers and layouts are those of the interface.
//
// Commands are pointers that LoadVulkanLibrary() fills: see commands.def. They live in this namespace and not
// beside an application's own functions of the same name.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tov::nn::vulkan {

// Each handle is a pointer to a structure of its own that is never defined, so the compiler
// refuses one kind in place of another. That protection is lost in 32-bit programs for the second
// group below: there they are all uint64_t, and overloads that differ only in such handles would
// collide.
#define HANDLE(name) using name = struct name##_T*;
HANDLE(VkInstance)
HANDLE(VkPhysicalDevice)
HANDLE(VkDevice)
HANDLE(VkQueue)
HANDLE(VkCommandBuffer)
#undef HANDLE

/// Handles without a type of their own in 32-bit programs.
#if UINTPTR_MAX == UINT64_MAX
#define HANDLE(name) using name = struct name##_T*;
#else
#define HANDLE(name) using name = uint64_t;
#endif
HANDLE(VkBuffer)
HANDLE(VkCommandPool)
HANDLE(VkDescriptorPool)
HANDLE(VkDescriptorSet)
HANDLE(VkDescriptorSetLayout)
HANDLE(VkDeviceMemory)
HANDLE(VkFence)
HANDLE(VkImage)
HANDLE(VkImageView)
HANDLE(VkPipeline)
HANDLE(VkPipelineCache)
HANDLE(VkPipelineLayout)
HANDLE(VkQueryPool)
HANDLE(VkSampler)
HANDLE(VkShaderModule)
#undef HANDLE

using VkFlags = uint32_t;
using VkBool32 = uint32_t;
using VkDeviceSize = uint64_t;
// Left incomplete, so code can pass a pointer to it, such as null, but can't build one.
struct VkAllocationCallbacks;

/// 0 is success, negative numbers are errors.
using VkResult = int32_t;
// Just the codes that are needed by name. Since VkResult is a plain integer, other codes from a
// driver still pass through unchanged.
inline constexpr VkResult VK_SUCCESS = 0, VK_ERROR_OUT_OF_HOST_MEMORY = -1,
                          VK_ERROR_INITIALIZATION_FAILED = -3;

// Constants of many separate Vulkan enumerations share this one, and their values repeat: 1 is a
// memory property, an image layout and an aspect at once. The compiler can't notice a constant
// used in the wrong field. The fixed 32-bit type lets them go into flags and number fields without
// casts.
enum : uint32_t {
    VK_QUEUE_COMPUTE_BIT = 2,
    VK_QUEUE_FAMILY_IGNORED = ~0u,
    VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT = 1,
    VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT = 2,
    VK_MEMORY_PROPERTY_HOST_COHERENT_BIT = 4,
    // Both formats have four channels per texel, so a texel takes 8 bytes in the first and 16 in
    // the second.
    VK_FORMAT_R16G16B16A16_SFLOAT = 97,
    VK_FORMAT_R32G32B32A32_SFLOAT = 109,
    // As the old layout of a barrier, this one allows the driver to discard what the image held.
    VK_IMAGE_LAYOUT_UNDEFINED = 0,
    VK_IMAGE_LAYOUT_GENERAL = 1,
    VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL = 5,
    VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL = 6,
    VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL = 7,
    VK_IMAGE_ASPECT_COLOR_BIT = 1,
    VK_DESCRIPTOR_TYPE_SAMPLER = 0,
    VK_DESCRIPTOR_TYPE_COMBINED_IMAGE_SAMPLER = 1,
    VK_DESCRIPTOR_TYPE_STORAGE_IMAGE = 3,
    VK_DESCRIPTOR_TYPE_STORAGE_BUFFER = 7,
    VK_SHADER_STAGE_COMPUTE_BIT = 0x20,
    VK_PIPELINE_BIND_POINT_COMPUTE = 1,
    // Barriers name stages and kinds of access separately, and the two must match: shader access
    // goes with the compute stage, transfer access with the transfer stage, host reads with the
    // host stage.
    VK_PIPELINE_STAGE_COMPUTE_SHADER_BIT = 0x800,
    VK_PIPELINE_STAGE_TRANSFER_BIT = 0x1000,
    VK_PIPELINE_STAGE_HOST_BIT = 0x4000,
    VK_ACCESS_SHADER_READ_BIT = 0x20,
    VK_ACCESS_SHADER_WRITE_BIT = 0x40,
    VK_ACCESS_TRANSFER_READ_BIT = 0x800,
    VK_ACCESS_TRANSFER_WRITE_BIT = 0x1000,
    VK_ACCESS_HOST_READ_BIT = 0x2000,
    VK_COMMAND_BUFFER_USAGE_ONE_TIME_SUBMIT_BIT = 1,
    VK_QUERY_TYPE_TIMESTAMP = 2,
    VK_QUERY_RESULT_64_BIT = 1
};

/// What each structure begins with.
enum VkStructureType : uint32_t {
    // Drivers recognise a structure by this number alone, so a wrong one makes them misread the
    // memory behind it.
    VK_STRUCTURE_TYPE_APPLICATION_INFO = 0,
    VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO = 1,
    VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO = 2,
    VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO = 3,
    VK_STRUCTURE_TYPE_SUBMIT_INFO = 4,
    VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO = 5,
    VK_STRUCTURE_TYPE_FENCE_CREATE_INFO = 8,
    VK_STRUCTURE_TYPE_QUERY_POOL_CREATE_INFO = 11,
    VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO = 12,
    VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO = 14,
    VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO = 15,
    VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO = 16,
    VK_STRUCTURE_TYPE_PIPELINE_CACHE_CREATE_INFO = 17,
    VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO = 18,
    VK_STRUCTURE_TYPE_COMPUTE_PIPELINE_CREATE_INFO = 29,
    VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO = 30,
    VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO = 31,
    VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO = 32,
    VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO = 33,
    VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO = 34,
    VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET = 35,
    VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO = 39,
    VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO = 40,
    VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO = 42,
    VK_STRUCTURE_TYPE_BUFFER_MEMORY_BARRIER = 44,
    VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER = 45,
    VK_STRUCTURE_TYPE_MEMORY_BARRIER = 46,
    // Numbers of extensions are 1000000000 plus 1000 for each extension before it, plus an offset.
    // This one is 59 * 1000 with offset 0, which makes it extension 60.
    VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2 = 1000059000,
    VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_SHADER_FLOAT16_INT8_FEATURES = 1000082000
};

/// The head of a structure, with its type filled in.
template <VkStructureType kType>
struct Tagged {
    // Being in the base class puts the type at offset 0 of each derived structure. In 64-bit
    // programs the pointer fills bytes 8 to 15 and the structure's own members begin at 16, as in
    // the C layout.
    VkStructureType sType = kType;
    // Null ends the chain of extending structures. The members of derived structures have no such
    // defaults: they are zero only if the object is created with braces.
    const void* pNext = nullptr;
};

struct VkExtent3D {
    uint32_t width, height, depth;
};
struct VkOffset3D {
    int32_t x, y, z;
};

struct VkApplicationInfo : Tagged<VK_STRUCTURE_TYPE_APPLICATION_INFO> {
    const char* pApplicationName;
    uint32_t applicationVersion;
    const char* pEngineName;
    // Versions are packed with the major number from bit 22 and the minor from bit 12, so 1.0 is
    // 4194304.
    uint32_t engineVersion, apiVersion;
};
struct VkInstanceCreateInfo : Tagged<VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO> {
    VkFlags flags;
    const VkApplicationInfo* pApplicationInfo;
    uint32_t enabledLayerCount;
    const char* const* ppEnabledLayerNames;
    uint32_t enabledExtensionCount;
    const char* const* ppEnabledExtensionNames;
};
struct VkExtensionProperties {
    char extensionName[256];
    uint32_t specVersion;
};

// The unused arrays stand for limits that nothing here reads, and they hold the named ones at the
// offsets where the driver writes them. Alignment counts as well: the first eleven numbers end at
// byte 44, and the 64-bit pair after them starts at 48.
struct VkPhysicalDeviceLimits {
    uint32_t maxImageDimension[3], unused0[4], maxStorageBufferRange, unused8[3];
    VkDeviceSize unused1[2];
    // The first limit applies to the product of a work group's three sizes, the second to each
    // size by itself, so a group has to satisfy both.
    uint32_t unused2[42], maxComputeWorkGroupInvocations, maxComputeWorkGroupSize[3], unused3[13];
    VkDeviceSize unused4[4];
    uint32_t unused5[22];
    float timestampPeriod;  ///< nanoseconds
    uint32_t unused6[12];
    VkDeviceSize unused7[3];
};
// The driver writes this many bytes, so a smaller structure would let it overrun. The sum can't
// reveal a field moved within the structure.
static_assert(sizeof(VkPhysicalDeviceLimits) == 504);
struct VkPhysicalDeviceProperties {
    uint32_t apiVersion, driverVersion, vendorID, deviceID, deviceType;
    char deviceName[256];
    uint8_t pipelineCacheUUID[16];
    VkPhysicalDeviceLimits limits;
    // Five separate flags in the interface, kept as an array for their space alone.
    VkBool32 sparseProperties[5];
};
// The fields before the limits take 292 bytes and are padded to 296; adding 504 and 20 gives 820,
// rounded up to a multiple of 8.
static_assert(sizeof(VkPhysicalDeviceProperties) == 824);

struct VkPhysicalDeviceFeatures2 : Tagged<VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2> {
    // The interface names these 55 flags one by one; an array of the same size keeps the layout.
    VkBool32 features[55];
};
struct VkPhysicalDeviceShaderFloat16Int8Features
    : Tagged<VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_SHADER_FLOAT16_INT8_FEATURES> {
    // To be filled in by a query, this structure has to hang on the pNext chain of the features
    // above.
    VkBool32 shaderFloat16, shaderInt8;
};
struct VkQueueFamilyProperties {
    VkFlags queueFlags;
    // Zero valid bits mean that the family can't write timestamps; otherwise only that many low
    // bits of a result count.
    uint32_t queueCount, timestampValidBits;
    VkExtent3D minImageTransferGranularity;
};
struct VkPhysicalDeviceMemoryProperties {
    uint32_t memoryTypeCount;
    // Only the first memoryTypeCount entries are meaningful. The position of an entry is the
    // number that an allocation names as its type.
    struct {
        VkFlags propertyFlags;
        uint32_t heapIndex;
    } memoryTypes[32];
    uint32_t memoryHeapCount;
    struct {
        VkDeviceSize size;
        VkFlags flags;
    } memoryHeaps[16];
};

struct VkDeviceQueueCreateInfo : Tagged<VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO> {
    VkFlags flags;
    uint32_t queueFamilyIndex, queueCount;
    // One priority from 0 to 1 for each queue asked for.
    const float* pQueuePriorities;
};
struct VkDeviceCreateInfo : Tagged<VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO> {
    VkFlags flags;
    uint32_t queueCreateInfoCount;
    const VkDeviceQueueCreateInfo* pQueueCreateInfos;
    uint32_t enabledLayerCount;
    const char* const* ppEnabledLayerNames;
    uint32_t enabledExtensionCount;
    const char* const* ppEnabledExtensionNames;
    // Must be null when the second form of the features is chained through pNext.
    const void* pEnabledFeatures;
};

struct VkMemoryRequirements {
    // The size may be larger than what the buffer or image was created with, so allocations have
    // to follow this one.
    VkDeviceSize size, alignment;
    // Bit i is set if memory type i will do: binary 1010 permits types 1 and 3.
    uint32_t memoryTypeBits;
};
struct VkMemoryAllocateInfo : Tagged<VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO> {
    VkDeviceSize allocationSize;
    uint32_t memoryTypeIndex;
};
struct VkBufferCreateInfo : Tagged<VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO> {
    VkFlags flags;
    VkDeviceSize size;
    VkFlags usage;
    // With sharing mode 0, exclusive, the list of families is ignored.
    uint32_t sharingMode, queueFamilyIndexCount;
    const uint32_t* pQueueFamilyIndices;
};
struct VkImageCreateInfo : Tagged<VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO> {
    VkFlags flags;
    uint32_t imageType, format;
    VkExtent3D extent;
    // Levels, layers and samples are each at least 1, so zeroing the structure isn't enough to
    // describe an image.
    uint32_t mipLevels, arrayLayers, samples, tiling;
    VkFlags usage;
    uint32_t sharingMode, queueFamilyIndexCount;
    const uint32_t* pQueueFamilyIndices;
    uint32_t initialLayout;
};
struct VkImageSubresourceRange {
    VkFlags aspectMask;
    uint32_t baseMipLevel, levelCount, baseArrayLayer, layerCount;
};
// One level and one layer of colour. An image with more of either would be covered only in part.
inline constexpr VkImageSubresourceRange kWholeImage{VK_IMAGE_ASPECT_COLOR_BIT, 0, 1, 0, 1};
struct VkImageViewCreateInfo : Tagged<VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO> {
    VkFlags flags;
    VkImage image;
    // Zero in the components leaves all four channels as they are.
    uint32_t viewType, format, components[4];
    VkImageSubresourceRange subresourceRange;
};
struct VkSamplerCreateInfo : Tagged<VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO> {
    VkFlags flags;
    uint32_t magFilter, minFilter, mipmapMode, addressModeU, addressModeV, addressModeW;
    float mipLodBias;
    VkBool32 anisotropyEnable;
    float maxAnisotropy;
    VkBool32 compareEnable;
    uint32_t compareOp;
    float minLod, maxLod;
    uint32_t borderColor;
    // When set, texels are addressed by number instead of by 0 to 1, which requires equal filters,
    // no anisotropy and no comparison.
    VkBool32 unnormalizedCoordinates;
};

struct VkShaderModuleCreateInfo : Tagged<VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO> {
    VkFlags flags;
    // In bytes although the code is in words: 100 words are 400.
    size_t codeSize;
    const uint32_t* pCode;
};
struct VkPipelineCacheCreateInfo : Tagged<VK_STRUCTURE_TYPE_PIPELINE_CACHE_CREATE_INFO> {
    VkFlags flags;
    // Data saved from an incompatible device or driver is not an error; the cache then starts out
    // empty.
    size_t initialDataSize;
    const void* pInitialData;
};
struct VkSpecializationMapEntry {
    // The offset is into the data block of VkSpecializationInfo. Three 32-bit constants in a row
    // have offsets 0, 4 and 8, with size 4 each and 12 for the block.
    uint32_t constantID, offset;
    size_t size;
};
struct VkSpecializationInfo {
    uint32_t mapEntryCount;
    const VkSpecializationMapEntry* pMapEntries;
    size_t dataSize;
    const void* pData;
};
struct VkPipelineShaderStageCreateInfo : Tagged<VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO> {
    VkFlags flags;
    uint32_t stage;
    VkShaderModule module;
    const char* pName;
    const VkSpecializationInfo* pSpecializationInfo;
};
struct VkComputePipelineCreateInfo : Tagged<VK_STRUCTURE_TYPE_COMPUTE_PIPELINE_CREATE_INFO> {
    VkFlags flags;
    // A whole structure, not a pointer, so it carries a type and chain of its own, which Tagged
    // fills in.
    VkPipelineShaderStageCreateInfo stage;
    VkPipelineLayout layout;
    VkPipeline basePipelineHandle;
    int32_t basePipelineIndex;
};
struct VkPushConstantRange {
    VkFlags stageFlags;
    // Both are in bytes and must be multiples of 4.
    uint32_t offset, size;
};
struct VkPipelineLayoutCreateInfo : Tagged<VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO> {
    VkFlags flags;
    uint32_t setLayoutCount;
    const VkDescriptorSetLayout* pSetLayouts;
    uint32_t pushConstantRangeCount;
    const VkPushConstantRange* pPushConstantRanges;
};

struct VkDescriptorSetLayoutBinding {
    // The type has to agree with the shader and with the later write to this binding.
    uint32_t binding, descriptorType, descriptorCount;
    VkFlags stageFlags;
    const VkSampler* pImmutableSamplers;
};
struct VkDescriptorSetLayoutCreateInfo : Tagged<VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO> {
    VkFlags flags;
    uint32_t bindingCount;
    const VkDescriptorSetLayoutBinding* pBindings;
};
struct VkDescriptorPoolSize {
    // Counted over all sets of the pool: 10 sets with 3 storage buffers each need 30.
    uint32_t type, descriptorCount;
};
struct VkDescriptorPoolCreateInfo : Tagged<VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO> {
    VkFlags flags;
    uint32_t maxSets, poolSizeCount;
    const VkDescriptorPoolSize* pPoolSizes;
};
struct VkDescriptorSetAllocateInfo : Tagged<VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO> {
    VkDescriptorPool descriptorPool;
    uint32_t descriptorSetCount;
    const VkDescriptorSetLayout* pSetLayouts;
};
struct VkDescriptorImageInfo {
    // The descriptor's type decides what is read: a plain sampler needs only this field, a storage
    // image only the view and layout.
    VkSampler sampler;
    VkImageView imageView;
    uint32_t imageLayout;
};
struct VkDescriptorBufferInfo {
    VkBuffer buffer;
    VkDeviceSize offset, range;
};
struct VkWriteDescriptorSet : Tagged<VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET> {
    VkDescriptorSet dstSet;
    uint32_t dstBinding, dstArrayElement, descriptorCount, descriptorType;
    // Only the pointer that suits descriptorType is read; the others may be null.
    const VkDescriptorImageInfo* pImageInfo;
    const VkDescriptorBufferInfo* pBufferInfo;
    const void* pTexelBufferView;
};

struct VkCommandPoolCreateInfo : Tagged<VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO> {
    VkFlags flags;
    // Command buffers from the pool can be submitted only to queues of this family.
    uint32_t queueFamilyIndex;
};
struct VkCommandBufferAllocateInfo : Tagged<VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO> {
    VkCommandPool commandPool;
    uint32_t level, commandBufferCount;
};
struct VkCommandBufferBeginInfo : Tagged<VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO> {
    VkFlags flags;
    const void* pInheritanceInfo;
};
struct VkSubmitInfo : Tagged<VK_STRUCTURE_TYPE_SUBMIT_INFO> {
    uint32_t waitSemaphoreCount;
    // Semaphores have no handle type here, so these are untyped; with counts of 0 they aren't
    // read.
    const void* pWaitSemaphores;
    const VkFlags* pWaitDstStageMask;
    uint32_t commandBufferCount;
    const VkCommandBuffer* pCommandBuffers;
    uint32_t signalSemaphoreCount;
    const void* pSignalSemaphores;
};
struct VkFenceCreateInfo : Tagged<VK_STRUCTURE_TYPE_FENCE_CREATE_INFO> {
    VkFlags flags;
};
struct VkQueryPoolCreateInfo : Tagged<VK_STRUCTURE_TYPE_QUERY_POOL_CREATE_INFO> {
    VkFlags flags;
    uint32_t queryType, queryCount;
    VkFlags pipelineStatistics;
};
struct VkMemoryBarrier : Tagged<VK_STRUCTURE_TYPE_MEMORY_BARRIER> {
    VkFlags srcAccessMask, dstAccessMask;
};
struct VkBufferMemoryBarrier : Tagged<VK_STRUCTURE_TYPE_BUFFER_MEMORY_BARRIER> {
    VkFlags srcAccessMask, dstAccessMask;
    // Both are VK_QUEUE_FAMILY_IGNORED where the resource stays with its family.
    uint32_t srcQueueFamilyIndex, dstQueueFamilyIndex;
    VkBuffer buffer;
    VkDeviceSize offset, size;
};
struct VkImageMemoryBarrier : Tagged<VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER> {
    VkFlags srcAccessMask, dstAccessMask;
    uint32_t oldLayout, newLayout, srcQueueFamilyIndex, dstQueueFamilyIndex;
    VkImage image;
    VkImageSubresourceRange subresourceRange;
};
struct VkBufferImageCopy {
    VkDeviceSize bufferOffset;
    // In texels, not bytes; zero means that rows and planes follow each other without gaps.
    uint32_t bufferRowLength, bufferImageHeight;
    struct {
        VkFlags aspectMask;
        uint32_t mipLevel, baseArrayLayer, layerCount;
    } imageSubresource;
    VkOffset3D imageOffset;
    VkExtent3D imageExtent;
};

/// A pointer to each command of commands.def, null before the library is loaded.
#define USED(result, name, parameters) extern result(*name) parameters;
// These pointers have no true signature, so a command must move to USED with its parameters before
// it can be called.
#define UNUSED(name) extern void (*name)();
#include "nn/vulkan/commands.def"
#undef USED
#undef UNUSED

}  // namespace tov::nn::vulkan
