// The ways of tensors and constants to the device and back. Constants arrive in the layout that shaders read,
// as the converter left them; `net` is the index of the network whose command buffer fills images.
#pragma once

#include "nn/graph/status.h"
#include "nn/vulkan/memory.h"

namespace tov::nn::vulkan {

/// Planes of floats into a tensor's object, or on devices with images into a buffer from which a kernel takes
/// them. Channels up to the next multiple of four become 0. invalid if the object is too small.
NetStatus TovN_Vk_UploadTensor(VulkanObject* object, const float* planes, int32_t w, int32_t h, int32_t c,
                               uint32_t dataType);
NetStatus TovN_Vk_DownloadTensor(VulkanObject* object, float* planes, int32_t w, int32_t h, int32_t c,
                                 uint32_t dataType);

/// What a constant is, by the layout of its blob.
enum ConstantKind : uint32_t { kWeights = 1, kVector = 2, kWeightsToo = 3, kMoreWeights = 15 };

/// a and b are the kernel's width and height, c the inputs of a group, d the outputs, or the length of a
/// vector. Null for other kinds, and where an object can't be made. The same holds for all below.
VulkanObject* mf_TovN_UploadParam_Vulkan(const void* data, uint32_t a, uint32_t b, uint32_t c, uint32_t d,
                                         uint32_t group, uint32_t kind, uint32_t dataType, uint32_t net);
VulkanObject* mf_TovN_UploadWeight_Vulkan(const void* data, uint32_t kw, uint32_t kh, uint32_t ic,
                                          uint32_t oc, uint32_t group, uint32_t dataType, uint32_t net);
VulkanObject* mf_TovN_UploadDepthwiseWeight_Vulkan(const void* data, uint32_t kw, uint32_t kh, uint32_t ic,
                                                   uint32_t oc, uint32_t group, uint32_t dataType,
                                                   uint32_t net);
VulkanObject* mf_TovN_UploadBias_Vulkan(const void* data, uint32_t count, uint32_t, uint32_t dataType,
                                        uint32_t net);
VulkanObject* TovN_Vk_UploadWinogradWeight(const void* data, uint32_t kw, uint32_t kh, uint32_t ic,
                                           uint32_t oc, uint32_t, uint32_t dataType, uint32_t net);

/// What kernels bind as the bias of an operator that has none. It belongs to the network.
VulkanObject* emptyVector(uint32_t net);

}  // namespace tov::nn::vulkan
