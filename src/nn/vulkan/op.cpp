/*
 * Checks what operators get from a graph, brings their constants to the device and records their
 * kernels. holdsTensors, holdsWeights and holdsVector only look and answer; uploadConstants then
 * makes device objects and stores them in the blobs, and record builds a kernel from a pass and
 * hands it to the command recording. The kernel stays in the operator's handle until destroyKernel
 * or the next record. Precision follows the output's type throughout, or the input's if there are
 * no outputs.
 */
#include "nn/vulkan/op.h"

#include <algorithm>
#include <cstdint>

#include "nn/vulkan/uploads.h"

namespace tov::nn::vulkan {
namespace {

/// Graphs may come with sizes that suited another device.
bool allowed(const WorkSize& local) {
    const TovN_vkDevice_Stru& d = vkContext->device;
    uint64_t items = 1;
    for (int i = 0; i < 3; ++i) {
        if (local.size[i] > d.maxComputeWorkGroupSize[i]) return false;
        items *= local.size[i];
    }
    // Each axis may fit while the product doesn't: 16 x 16 x 1 makes 256 items, too many where 128
    // are allowed. A zero on any axis is refused too.
    return items != 0 && items <= d.maxComputeWorkGroupInvocations;
}

/// How many numbers an upload reads: weights come in groups of four outputs and, without groups, inputs.
int64_t storedNumbers(const TovN_Blob_Stru& b, uint32_t group) {
    const auto up4 = [](int64_t x) { return (x + 3) / 4 * 4; };
    if (b.layout == kVector) return b.dims[0];
    // 6 outputs of 3 inputs with 3 x 3 taps count as 8 * 4 * 9 = 288; in groups with one input
    // each, as 8 * 1 * 9 = 72.
    return up4(b.dims[0]) * (group >= 2 ? b.dims[1] : up4(b.dims[1])) * b.dims[2] * b.dims[3];
}

bool isPlain(const TovN_Blob_Stru& b) { return b.dims[0] == 1 && b.dims[4] == 1; }

}  // namespace

NetStatus record(const Call& c, KernelHandle& kernel, WorkSize& local, const Pass& pass) {
    VulkanObject* objects[kMostObjects];
    uint32_t count = 0;
    for (const Bound& b : pass.objects) {
        if (!b.object) return NetStatus::noMemory;
        // Must come before the kernel is made, as the access selects the type of the object's
        // descriptor.
        TovN_Vk_SetAccess(b.object, b.access);
        objects[count++] = b.object;
    }
    KernelWork work;
    if (!allowed(local)) {
        TovN_Vk_ChooseLocalSize(pass.hints[0], pass.hints[1], pass.hints[2], work.local);
        // Written back, so that the operator keeps the size chosen for this device and the next
        // call finds it allowed.
        std::copy_n(work.local, 3, local.size);
    }
    std::copy_n(local.size, 3, work.local);
    std::copy_n(pass.global.size, 3, work.global);
    // The old kernel goes first, so the handle is empty if making the new one fails.
    destroyKernel(kernel);
    TovN_Pipeline* const made = TovN_Vk_CreateKernel(
        pass.constants.values, pass.constants.count, objects, count, pass.push.count, pass.shader, work,
        (c.header().tops.count ? c.out() : c.in()).data_type, TovN_Vk_GetNetIndex(c.net));
    if (!made) return NetStatus::noDevice;
    kernel.value = reinterpret_cast<uint64_t>(made);
    TovN_Vk_RecordKernel(*made, objects, count, pass.push.values, pass.push.count);
    return NetStatus::ok;
}

void destroyKernel(KernelHandle& kernel) {
    if (kernel.value) TovN_Vk_DestroyKernel(reinterpret_cast<TovN_Pipeline*>(kernel.value));
    // Makes a second call do nothing.
    kernel.value = 0;
}

bool holdsTensors(const Call& c) {
    const TovN_Op_Stru& op = c.header();
    const uint32_t type = (op.tops.count ? c.out() : c.in()).data_type;
    const auto fits = [&](const TovN_List& list) {
        for (uint32_t i = 0; i < list.count; ++i) {
            const TovN_Blob_Stru& b = *blobAt(c.net, list, i);
            // A kernel has one precision for all its tensors, so a single blob of another type
            // rules it out, as does one without an object.
            if (!isPlain(b) || b.data_type != type || !b.data) return false;
        }
        return true;
    };
    return (type == kFloat32 || type == kFloat16) && fits(op.tops) && fits(op.bottoms);
}

bool holdsWeights(const Call& c, uint32_t i, const Planes& kernel, int32_t outputs) {
    const TovN_Blob_Stru* const b = c.constant(i);
    return b && b->dims[0] == outputs && b->dims[1] == kernel.c && b->dims[2] == kernel.h &&
           b->dims[3] == kernel.w;
}
bool holdsVector(const Call& c, uint32_t i, int32_t count) {
    const TovN_Blob_Stru* const b = c.constant(i);
    // A longer vector passes as well.
    return b && b->layout == kVector && b->dims[0] >= count;
}

const void* constantValues(const Call& c, const TovN_Blob_Stru& constant, int64_t count) {
    constexpr uint32_t kBeforeWeights = 8;  // places count from there
    const uint32_t type = (c.header().tops.count ? c.out() : c.in()).data_type;
    // The end in bytes from the first weight: 10 floats at place 8 end at 40, so weight_size must
    // be at least 40. 64 bits keep large counts from wrapping.
    const int64_t end = int64_t{constant.location} - kBeforeWeights + count * elementBytes(type);
    const bool there =
        constant.data_type == type && constant.location >= kBeforeWeights && end <= c.net->weight_size;
    return there ? reinterpret_cast<const void*>(c.net->weight_base + constant.location) : nullptr;
}

NetStatus uploadConstants(const Call& c, uint32_t group) {
    const uint32_t net = TovN_Vk_GetNetIndex(c.net);
    for (uint32_t i = 0; i < c.header().consts.count; ++i) {
        TovN_Blob_Stru& b = *c.constant(i);
        if (b.data) continue;  // operators share constants
        const void* const values = constantValues(c, b, storedNumbers(b, group));
        if (!values) return NetStatus::invalid;
        const auto size = [&](int axis) { return static_cast<uint32_t>(b.dims[axis]); };
        // Sizes go in from the innermost: width, height, inputs, outputs.
        VulkanObject* const object = mf_TovN_UploadParam_Vulkan(values, size(3), size(2), size(1), size(0),
                                                                group, b.layout, b.data_type, net);
        if (!object) return NetStatus::noMemory;
        // Stored at once, so after a later failure a new call goes on with the constants that are
        // still missing.
        b.data = reinterpret_cast<uint64_t>(object);
    }
    return NetStatus::ok;
}

VulkanObject* biasObject(const Call& c, bool there) {
    // Without a bias an empty vector takes its place, so the kernel's list of objects keeps its
    // length.
    return there ? constantObject(c, 1) : emptyVector(TovN_Vk_GetNetIndex(c.net));
}

}  // namespace tov::nn::vulkan
