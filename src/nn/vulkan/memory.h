// Memory of the device. A tensor lies in a buffer on most devices and in an image on those of one vendor;
// both are objects with a table of methods, so operators needn't know which.
//
// A tensor of W x H x C numbers is stored as W x H x ceil(C / 4) groups of four channels.
#pragma once

#include "nn/vulkan/device.h"

namespace tov::nn::vulkan {

struct VulkanObject;

struct ObjectMethods {
    VulkanObject* (*New)();  ///< null without memory
    /// `a`, `b`, `c` are sizes: their product counts elements of a buffer; they are the extent of an image
    /// with `kind` dimensions.
    VkResult (*Create)(VulkanObject*, VkDevice, VkPhysicalDevice, uint32_t kind, uint32_t a, uint32_t b,
                       uint32_t c, uint32_t elementSize);
    void* (*Map)(VulkanObject*, VkDevice);  ///< null if that fails
    void (*UnMap)(VulkanObject*, VkDevice);
    void (*Free)(VulkanObject*, VkDevice);
    void (*Set)(VulkanObject*, uint32_t mode);
};

/// How the next kernel sees an object; selects the type of its descriptor and what has to happen before.
enum Selector : uint32_t { kBufferRead, kBufferWritten, kImageRead, kImageWritten, kImageConstant };
enum Access : uint32_t { kConstant = 0, kRead = 1, kWritten = 2 };

struct VulkanObject {
    const ObjectMethods* methods;
    uint32_t marker, format;
    uint32_t selector;
};

struct VulkanBuffer : VulkanObject {
    VkBuffer buffer;
    VkDeviceMemory memory;
    int32_t size;  ///< in bytes
    void* mapped;
};

struct VulkanImage : VulkanObject {
    VkImage image;
    VkImageView view;
    VkDeviceMemory memory;
    uint32_t layout;  ///< that recorded commands leave it in
    uint32_t width, height, depth;
    uint32_t rowPitch, depthPitch;  ///< in bytes, of a copy in a buffer: only the device knows its own order
    int32_t size;                   ///< of that copy
    void* mapped;
};

extern const ObjectMethods g_TovN_VulkanBuffer_VTable, g_TovN_VulkanImage_VTable;

inline bool isImage(const VulkanObject* o) { return o->methods == &g_TovN_VulkanImage_VTable; }

VkResult CreateBuffer_Vulkan(VulkanObject*, VkDevice, VkPhysicalDevice, uint32_t kind, uint32_t a, uint32_t b,
                             uint32_t c, uint32_t elementSize);
VkResult CreateImage_Vulkan(VulkanObject*, VkDevice, VkPhysicalDevice, uint32_t kind, uint32_t a, uint32_t b,
                            uint32_t c, uint32_t elementSize);

/// The format of four numbers of a type.
uint32_t formatOf(uint32_t dataType);

// The following work on the context's device, which the caller's network holds.

/// Null if it can't be made.
VulkanObject* newObject(const ObjectMethods& methods, uint32_t kind, uint32_t a, uint32_t b, uint32_t c,
                        uint32_t elementSize);
/// Room for a tensor.
VulkanObject* TovN_Vk_NewPoolObject(uint32_t kind, uint32_t w, uint32_t h, uint32_t c, uint32_t dataType);
/// A buffer of `count` numbers.
VulkanObject* TovN_Vk_NewLinearBuffer(uint32_t count, uint32_t dataType);
void TovN_Vk_FreeObject(VulkanObject* object);
void* TovN_Vk_MapObject(VulkanObject* object);
void TovN_Vk_UnmapObject(VulkanObject* object);
void TovN_Vk_SetAccess(VulkanObject* object, uint32_t mode);

uint32_t TovN_Vk_GetImageWidth(const VulkanObject* image);
uint32_t TovN_Vk_GetImageHeight(const VulkanObject* image);
uint32_t TovN_Vk_GetRowPitch(const VulkanObject* image);
uint32_t TovN_Vk_GetDepthPitch(const VulkanObject* image);

VkResult mf_TovN_CreateSampler_Vulkan(VkDevice device, VkSampler& sampler, uint32_t filter,
                                      uint32_t addressMode);
void mf_TovN_DestroySampler_Vulkan(VkDevice device, VkSampler sampler);

}  // namespace tov::nn::vulkan
