// Where callers' memory meets the device's. Binding the first input begins the network's recording and the
// last output ends it; a run uploads the inputs, submits the recording with the last of them, and reads the
// outputs back.

#include "base/buf.h"
#include "nn/graph/lists.h"
#include "nn/graph/log.h"
#include "nn/graph/user_buffer.h"
#include "nn/vulkan/op.h"
#include "nn/vulkan/uploads.h"

namespace tov::nn::vulkan {
namespace {

#pragma pack(push, 1)
// The staging buffer is owned through a plain number in the record, so nothing frees it unless
// release() is called.
struct BoundaryState : TovN_OpEnv_Stru {
    KernelHandle kernel;   ///< these two only on devices with images
    KernelHandle staging;  ///< a buffer with the tensor's planes
    void release() {
        destroyKernel(kernel);
        TovN_Vk_FreeObject(objectOf(staging.value));
        staging = {};
    }
    // Drops the handles without destroying what they name, unlike release().
    void forget() { kernel = staging = {}; }
};
#pragma pack(pop)
// A new field changes the packed size and stops the build here.
static_assert(sizeof(BoundaryState) == 20);

/// What the recording was made for. A change of sizes afterwards can't reach it.
uint64_t sizesOf(TovN_Net_Stru* net) {
    // A hash over every size of every tensor in the network, not just those at its ends. Each step
    // multiplies after mixing in a size, so order counts: 224 by 112 gives another sum than 112 by
    // 224. Output::bind() stores it when the recording closes and Input::run() compares it.
    uint64_t sum = 0xcbf29ce484222325;
    for (uint32_t i = 0; i < net->blobs.count; ++i) {
        for (const int32_t n : at<TovN_Blob_Stru>(net, entries(net, net->blobs)[i])->dims) {
            sum = (sum ^ static_cast<uint32_t>(n)) * 0x100000001b3;
        }
    }
    return sum;
}

// Both tests need a list with at least one entry, which holds when `op` itself comes from that
// list.
bool isFirst(TovN_Net_Stru* net, const TovN_Vec& ends, uint32_t op) { return entries(net, ends)[0] == op; }
bool isLast(TovN_Net_Stru* net, const TovN_Vec& ends, uint32_t op) {
    return entries(net, ends)[ends.count - 1] == op;
}

/// Between the tensor's object and a buffer of planes that the host reads or writes.
NetStatus bindStaging(const Call& c, const TovN_Blob_Stru& blob, Direction direction) {
    auto& state = c.state<BoundaryState>();
    const Planes p = planesOf(blob);
    // Room is taken for whole groups of four planes, not just for the tensor's own channels.
    const auto size = static_cast<uint32_t>(p.w * p.h * 4 * p.groups());
    VulkanObject* const staging = TovN_Vk_NewLinearBuffer(size, kFloat32);
    // Stored before anything is recorded, so release() can find the buffer even if recording
    // fails.
    state.staging.value = reinterpret_cast<uint64_t>(staging);
    const Bound planes{staging, direction == Direction::in ? kRead : kWritten};
    WorkSize local{{16, 16, 1}};
    // The two kernels mirror each other: source first, then destination. Only the one that fills
    // the image is also told the number of groups.
    if (direction == Direction::in) {
        const Words push = words(p.w, p.h * p.w, p.w, p.h, p.c, p.groups());
        return record(c, state.kernel, local,
                      {"buffer_to_image", {}, {planes, {objectOf(blob), kWritten}}, push, workOf(p), {}});
    }
    const Words push = words(p.w, p.h * p.w, p.w, p.h, p.c);
    return record(c, state.kernel, local,
                  {"image_to_buffer", {}, {{objectOf(blob), kRead}, planes}, push, workOf(p), {}});
}

struct Messages {
    const char *layout, *transform;
};

// A layout that can't be handled is reported as noDevice, not as invalid.
NetStatus refuse(const char* message) {
    logMessage("%s\n", message);
    return NetStatus::noDevice;
}

/// transfer(planes) with the caller's planes, or with memory for them where his pixels are interleaved; in
/// that case they are turned before or after.
template <class Op, class F>
NetStatus withPlanes(const Op& op, const TovN_Blob_Stru& blob, Direction direction, const Messages& m,
                     F transfer) {
    if (op.user_layout != TOVN_LAYOUT_NCHW && op.user_layout != TOVN_LAYOUT_NHWC) return refuse(m.layout);
    if (!op.user_data || op.user_data_type != kFloat32) return NetStatus::invalid;
    // Planar memory goes to the transfer directly, without a copy in between.
    if (op.user_layout == TOVN_LAYOUT_NCHW) return transfer(reinterpret_cast<float*>(op.user_data));
    if (blob.layout != TOVN_LAYOUT_NCHW) return refuse(m.transform);

    const Planes p = planesOf(blob);
    // Freed on return, so the transfer must be done with the pointer by then.
    const auto memory = Buf<float>::alloc(int64_t{p.w} * p.h * p.c);
    if (!memory) return NetStatus::noMemory;
    // Describes the temporary memory as the same tensor, but in host floats and with the device's
    // own dimensions set to 1. The caller's pixels are then viewed with the same shape and his
    // alignment, so copy() only has to reorder elements.
    TovN_Blob_Stru dense = blob;
    dense.data_type = kFloat32;
    dense.data = reinterpret_cast<uint64_t>(memory.data());
    std::fill(std::begin(dense.device_dims), std::end(dense.device_dims), 1u);
    const View planes = view(&dense),
               user = userTensor(op.user_data, TOVN_LAYOUT_NHWC, Alignment(op.align), planes);
    // Order depends on the direction: inputs are turned into planes before the upload, outputs are
    // turned back only after the download has filled the planes. A failed transfer leaves the
    // caller's output unwritten by copy().
    if (direction == Direction::in) NN_TRY(copy(user, planes));
    NN_TRY(transfer(memory.data()));
    return direction == Direction::in ? NetStatus::ok : copy(planes, user);
}

struct Input : Operator {
    using State = BoundaryState;

    static NetStatus bind(const Call& c) {
        // This has to precede bindStaging(), which already records a kernel. The first input in
        // the list must therefore be bound before any other operator.
        if (isFirst(c.net, c.net->inputs, c.op)) TovN_Vk_BeginNetCommands(TovN_Vk_GetNetIndex(c.net));
        return usesImages() ? bindStaging(c, c.out(), Direction::in) : NetStatus::ok;
    }

    static NetStatus run(const Call& c) {
        const uint32_t index = TovN_Vk_GetNetIndex(c.net);
        const TovN_Blob_Stru& blob = c.out();
        // The recorded commands have their sizes built in, so after a change they are refused
        // instead of submitted; binding again makes a new recording.
        if (commandOf(index)->sizes != sizesOf(c.net)) return NetStatus::invalid;
        // With images the upload goes to the staging buffer, and the recorded kernel moves it on
        // into the image.
        VulkanObject* const to = usesImages() ? objectOf(c.state<State>().staging.value) : objectOf(blob);
        const Planes p = planesOf(blob);
        constexpr Messages kMessages{"Unsupported data layout in Input OpEnv!",
                                     "Unsupported data layout transform in Input OpEnv!"};
        NN_TRY(withPlanes(c.record<InputOp>(), blob, Direction::in, kMessages, [&](const float* planes) {
            return TovN_Vk_UploadTensor(to, planes, p.w, p.h, p.c, blob.data_type);
        }));
        // Inputs must run in list order. The submission happens with the last, when the data of
        // all the others is in place.
        if (!isLast(c.net, c.net->inputs, c.op)) return NetStatus::ok;
        return static_cast<NetStatus>(TovN_Vk_SubmitNetCommands(index));
    }
};

struct Output : Operator {
    using State = BoundaryState;

    static NetStatus bind(const Call& c) {
        // The copy out of the image must be recorded while the recording is still open, so this
        // precedes its end.
        if (usesImages()) NN_TRY(bindStaging(c, c.in(), Direction::out));
        // Any output bound after the last one in the list would come too late for the recording.
        if (!isLast(c.net, c.net->outputs, c.op)) return NetStatus::ok;
        const uint32_t index = TovN_Vk_GetNetIndex(c.net);
        if (const VkResult r = TovN_Vk_EndNetCommands(index)) return static_cast<NetStatus>(r);
        // Stored only once the recording has ended without error.
        commandOf(index)->sizes = sizesOf(c.net);
        return NetStatus::ok;
    }

    // Fetches what the submission in Input::run() produces, so it has to come after the last
    // input's run.
    static NetStatus run(const Call& c) {
        const TovN_Blob_Stru& blob = c.in();
        VulkanObject* const from = usesImages() ? objectOf(c.state<State>().staging.value) : objectOf(blob);
        const Planes p = planesOf(blob);
        constexpr Messages kMessages{"Unsupported data layout in Output OpEnv!",
                                     "Unsupported data layout transform in Output OpEnv!"};
        return withPlanes(c.record<OutputOp>(), blob, Direction::out, kMessages, [&](float* planes) {
            return TovN_Vk_DownloadTensor(from, planes, p.w, p.h, p.c, blob.data_type);
        });
    }
};

}  // namespace
}  // namespace tov::nn::vulkan

VULKAN_STEPS(Input, 0x25c)
VULKAN_STEPS(Output, 0x260)

NetStatus mf_TovN_Input_OpEnv_Vulkan_update(TovN_Net_Stru*, uint32_t, uint32_t) { return NetStatus::ok; }
// Nothing to do for new caller memory: withPlanes() reads pointer, layout and type from the
// operator record at each run.
NetStatus mf_TovN_Output_OpEnv_Vulkan_update(TovN_Net_Stru*, uint32_t, uint32_t) { return NetStatus::ok; }

// constinit makes the build fail if the record needed code to run at startup, so it is complete
// before any other initialiser can use it.
constinit const BoundaryClass g_TovN_Input_OpEnv_Vulkan_Stru_VTable{{VULKAN_RECORD(Input)},
                                                                    mf_TovN_Input_OpEnv_Vulkan_update};
constinit const BoundaryClass g_TovN_Output_OpEnv_Vulkan_Stru_VTable{{VULKAN_RECORD(Output)},
                                                                     mf_TovN_Output_OpEnv_Vulkan_update};
