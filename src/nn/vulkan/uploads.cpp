/*
 * Moves tensors and constants between host memory and device objects. Tensors go through mapped
 * buffers and are regrouped by four channels on the way, unless the device works with images.
 * Constants become new objects: a buffer is filled directly, an image through a temporary buffer
 * and a transfer in the network's auxiliary command buffer. Each upload function for constants
 * works out a count of numbers and an extent in groups of four, and leaves the rest to upload.
 */
#include "nn/vulkan/uploads.h"

#include <cstring>

#include "nn/graph/graph.h"
#include "nn/vulkan/context.h"
#include "nn/vulkan/layouts.h"
#include "nn/vulkan/recording.h"

namespace tov::nn::vulkan {
namespace {

constexpr uint32_t up4(uint32_t x) { return (x + 3) / 4 * 4; }

// Sizes in groups of four numbers, as an image's texels are. Where a buffer is made from it, c is
// multiplied by 4 to get the same room in single numbers.
struct Extent {
    uint32_t dimensions, a, b, c;
};

bool fill(VulkanObject* buffer, const void* data, size_t bytes) {
    const auto size = static_cast<size_t>(static_cast<VulkanBuffer*>(buffer)->size);
    // Data that doesn't fit is refused before anything is mapped. Less data than room is fine, and
    // the rest is cleared so that padding doesn't hold old memory.
    auto* const to = bytes <= size ? static_cast<uint8_t*>(TovN_Vk_MapObject(buffer)) : nullptr;
    if (!to) return false;
    std::memcpy(to, data, bytes);
    std::memset(to + bytes, 0, size - bytes);
    TovN_Vk_UnmapObject(buffer);
    return true;
}

/// Fills an image by way of a buffer.
bool stage(VulkanObject* image, const Extent& e, const void* data, size_t bytes, uint32_t dataType,
           uint32_t net) {
    VulkanObject* const buffer =
        newObject(g_TovN_VulkanBuffer_VTable, 3, e.a, e.b, 4 * e.c, elementBytes(dataType));
    bool done = buffer && fill(buffer, data, bytes);
    if (done) {
        mf_TovN_TransferCommandBegin_Vulkan(net);
        mf_TovN_CopyBufferToImage_Vulkan(buffer, image, e.a, e.b, e.c, net);
        // The end of the transfer waits for the device, which is why the buffer can be freed right
        // after it, on success and on failure alike.
        done = mf_TovN_TransferCommandEnd_Vulkan(net) == VK_SUCCESS;
    }
    TovN_Vk_FreeObject(buffer);
    return done;
}

/// An object with `count` numbers in it, and zeros behind them up to its end. `e` is that of an image, whose
/// elements are groups of four.
VulkanObject* upload(const void* data, uint64_t count, const Extent& e, uint32_t dataType, uint32_t net) {
    const size_t bytes = count * elementBytes(dataType);
    VulkanObject* const object =
        usesImages()
            ? newObject(g_TovN_VulkanImage_VTable, e.dimensions, e.a, e.b, e.c, elementBytes(dataType))
            : newObject(g_TovN_VulkanBuffer_VTable, e.dimensions, e.a, e.b, 4 * e.c, elementBytes(dataType));
    if (!object) return nullptr;
    object->marker = 1;
    object->format = formatOf(dataType);
    // On success the object passes to the caller; if filling fails it is freed here and the caller
    // gets null.
    if (isImage(object) ? stage(object, e, data, bytes, dataType, net) : fill(object, data, bytes))
        return object;
    TovN_Vk_FreeObject(object);
    return nullptr;
}

/// The tensor's bytes in groups of four, -1 for what can't be one.
int64_t storedSize(int32_t w, int32_t h, int32_t c, uint32_t dataType) {
    if (w < 1 || h < 1 || c < 1 || c > INT32_MAX - 3) return -1;
    const int64_t plane = int64_t{w} * h, channels = up4(static_cast<uint32_t>(c));
    return plane > INT32_MAX / channels ? -1 : plane * channels * elementBytes(dataType);
}

/// f(memory) with the object mapped, which has to hold so many bytes.
template <class F>
NetStatus withMemory(VulkanObject* object, int64_t bytes, F f) {
    // A size of -1 from storedSize ends here as invalid. Images are refused as well, so even on
    // devices that use them the tensor handed over must be a buffer.
    if (!object || isImage(object) || bytes < 0 || bytes > static_cast<VulkanBuffer*>(object)->size) {
        return NetStatus::invalid;
    }
    void* const memory = TovN_Vk_MapObject(object);
    if (!memory) return NetStatus::noMemory;
    f(memory);
    TovN_Vk_UnmapObject(object);
    return NetStatus::ok;
}

}  // namespace

NetStatus TovN_Vk_UploadTensor(VulkanObject* object, const float* planes, int32_t w, int32_t h, int32_t c,
                               uint32_t dataType) {
    const ptrdiff_t plane = ptrdiff_t{w} * h, slice = 4 * plane;
    if (usesImages()) {
        // Here the planes are copied as they are, as 32-bit floats whatever dataType says. The
        // buffer must still have room for whole groups: six channels are copied, but eight must
        // fit.
        return withMemory(object, storedSize(w, h, c, kFloat32), [&](void* to) {
            std::memcpy(to, planes, static_cast<size_t>(plane) * static_cast<size_t>(c) * sizeof(float));
        });
    }
    return withMemory(object, storedSize(w, h, c, dataType), [&](void* to) {
        // With c = 6 the second slice has data for only two of its four channels, so it is cleared
        // before the transform writes to it. With full groups there is nothing to pad.
        if (c % 4 != 0) {
            const size_t bytes = static_cast<size_t>(slice) * elementBytes(dataType);
            std::memset(static_cast<uint8_t*>(to) + static_cast<size_t>(c / 4) * bytes, 0, bytes);
        }
        if (dataType == kFloat16) {
            TransformNCHWtoNHWC4_half(static_cast<uint16_t*>(to), planes, w, h, c, ptrdiff_t{4} * w, slice, w,
                                      plane);
        } else {
            TransformNCHWtoNHWC4(static_cast<float*>(to), planes, w, h, c, ptrdiff_t{4} * w, slice, w, plane);
        }
    });
}

// The way back from TovN_Vk_UploadTensor, with the same size check and the strides of source and
// target swapped. `planes` needs room for c planes without padding.
NetStatus TovN_Vk_DownloadTensor(VulkanObject* object, float* planes, int32_t w, int32_t h, int32_t c,
                                 uint32_t dataType) {
    const ptrdiff_t plane = ptrdiff_t{w} * h, slice = 4 * plane;
    if (usesImages()) {
        return withMemory(object, storedSize(w, h, c, kFloat32), [&](const void* from) {
            std::memcpy(planes, from, static_cast<size_t>(plane) * static_cast<size_t>(c) * sizeof(float));
        });
    }
    return withMemory(object, storedSize(w, h, c, dataType), [&](const void* from) {
        if (dataType == kFloat16) {
            TransformNHWC4toNCHW_half(planes, static_cast<const uint16_t*>(from), w, h, c, w, plane,
                                      ptrdiff_t{4} * w, slice);
        } else {
            TransformNHWC4toNCHW(planes, static_cast<const float*>(from), w, h, c, w, plane, ptrdiff_t{4} * w,
                                 slice);
        }
    });
}

// Takes the constant's kind to the right upload; from two groups on, weights count as depthwise. A
// vector has its length in d. Unknown kinds give null, just as a failed upload does.
VulkanObject* mf_TovN_UploadParam_Vulkan(const void* data, uint32_t a, uint32_t b, uint32_t c, uint32_t d,
                                         uint32_t group, uint32_t kind, uint32_t dataType, uint32_t net) {
    switch (kind) {
        case kWeights:
        case kWeightsToo:
        case kMoreWeights:
            return group >= 2 ? mf_TovN_UploadDepthwiseWeight_Vulkan(data, a, b, c, d, group, dataType, net)
                              : mf_TovN_UploadWeight_Vulkan(data, a, b, c, d, group, dataType, net);
        case kVector:
            return mf_TovN_UploadBias_Vulkan(data, d, b, dataType, net);
        default:
            return nullptr;
    }
}

VulkanObject* mf_TovN_UploadWeight_Vulkan(const void* data, uint32_t kw, uint32_t kh, uint32_t ic,
                                          uint32_t oc, uint32_t, uint32_t dataType, uint32_t net) {
    // Both channel counts are rounded up, so the data must already be padded that way. A 3 x 3
    // kernel with ic = 3 and oc = 16 has 9 * 4 * 16 = 576 numbers, which fill 4 * 4 * 9 = 144
    // groups of four.
    const uint64_t count = uint64_t{kw} * kh * up4(ic) * up4(oc);
    return upload(data, count, {3, up4(ic), up4(oc) / 4, kw * kh}, dataType, net);
}

VulkanObject* mf_TovN_UploadDepthwiseWeight_Vulkan(const void* data, uint32_t kw, uint32_t kh, uint32_t ic,
                                                   uint32_t oc, uint32_t, uint32_t dataType, uint32_t net) {
    // Unlike in the plain weights, ic is not rounded up; only oc is padded. With ic = 1, oc = 32
    // and a 3 x 3 kernel that makes 288 numbers in 1 * 8 * 9 groups.
    const uint64_t count = uint64_t{kw} * kh * ic * up4(oc);
    return upload(data, count, {3, ic, up4(oc) / 4, kw * kh}, dataType, net);
}

VulkanObject* mf_TovN_UploadBias_Vulkan(const void* data, uint32_t count, uint32_t, uint32_t dataType,
                                        uint32_t net) {
    // The data needs no padding: 10 numbers get three groups, and the last two places are filled
    // with zeros.
    return upload(data, count, {1, up4(count) / 4, 1, 1}, dataType, net);
}

// Made at the first call and kept with the network's commands, so callers share it and must not
// free it. After a failed upload the pointer stays null and the next call tries again. The network
// must already have its commands.
VulkanObject* emptyVector(uint32_t net) {
    VulkanObject*& nothing = commandOf(net)->nothing;
    constexpr float kZero = 0;
    if (!nothing) nothing = mf_TovN_UploadBias_Vulkan(&kZero, 1, 1, kFloat32, net);
    return nothing;
}

VulkanObject* TovN_Vk_UploadWinogradWeight(const void* data, uint32_t, uint32_t, uint32_t ic, uint32_t oc,
                                           uint32_t, uint32_t dataType, uint32_t net) {
    const uint32_t inGroups = up4(ic) / 4, outGroups = up4(oc) / 4;
    // Each pair of an input and an output group takes 256 numbers, or 64 groups of four side by
    // side. For ic = 3 and oc = 16 that is 1024 numbers in an extent of 64 x 4.
    return upload(data, uint64_t{inGroups} * outGroups * 256, {2, 64 * inGroups, outGroups, 1}, dataType,
                  net);
}

}  // namespace tov::nn::vulkan
