/*
 * Records pooling as one kernel or two. Without pads the pooling kernel reads the input itself;
 * with pads a first kernel writes the input and its border to an object of the pool. plan reserves
 * room for that object and keeps just its record number, by which bind later finds it. Global
 * pooling reads the unpadded input in either case.
 */
#include <limits>

#include "nn/graph/pooling_pads.h"
#include "nn/vulkan/op.h"

namespace tov::nn::vulkan {
namespace {

#pragma pack(push, 1)
// Packed to 4 + 3 * 8 + 4 + 12 + 2 * 12 = 68 bytes. `padded` holds an object borrowed from the
// pool, not a kernel, so release() leaves it alone. forget() keeps `record`, which bind needs and
// only plan sets.
struct PoolingState : TovN_OpEnv_Stru {
    KernelHandle padded;  ///< the input with its border
    KernelHandle padding, pooling;
    uint32_t record;  ///< the padded input's place in the pool, from 0
    uint32_t reserved[3];
    WorkSize paddingLocal, poolingLocal;
    void release() {
        destroyKernel(padding);
        destroyKernel(pooling);
    }
    void forget() { padded = padding = pooling = {}; }
};
#pragma pack(pop)
static_assert(sizeof(PoolingState) == 68);

bool hasPads(const PoolingOp& op) { return op.pad_top || op.pad_left || op.pad_bottom || op.pad_right; }

// Works on a copy, so plan can have a location assigned to it without touching the input. A
// 224x224 input with pads of 1 on each side becomes 226x226.
TovN_Blob_Stru padded(const PoolingOp& op, const TovN_Blob_Stru& in) {
    TovN_Blob_Stru wide = in;
    wide.dims[2] += op.pad_top + op.pad_bottom;
    wide.dims[3] += op.pad_left + op.pad_right;
    return wide;
}

/// What the border is filled with: a number that no window sees, or zeros where an average counts them.
float border(const Call& c, const PoolingOp& op) {
    // The first four results aren't needed and share one variable. One counted side is enough to
    // make the whole border zero.
    int32_t place, counted[4];
    TovN_GetPoolingPads(c.net, c.op, &place, &place, &place, &place, &counted[0], &counted[1], &counted[2],
                        &counted[3]);
    const bool counts = counted[0] || counted[1] || counted[2] || counted[3];
    return op.pool_method != 0 && counts ? 0 : std::numeric_limits<float>::lowest();
}

struct Pooling : Operator {
    using State = PoolingState;

    static NetStatus plan(const Call& c) {
        const auto& op = c.record<PoolingOp>();
        if (!hasPads(op)) return NetStatus::ok;
        TovN_Blob_Stru wide = padded(op, c.in());
        NN_TRY(TovN_Pool_VulkanAssign(c.net, c.pool, wide));
        c.state<State>().record = wide.location - 1;
        // Given back at once, so that later tensors can share the room. The record never shrinks,
        // so it still fits in bind.
        return TovN_Pool_VulkanUnassign(c.net, c.pool, wide.location - 1);
    }

    static NetStatus bind(const Call& c) {
        const auto& op = c.record<PoolingOp>();
        auto& state = c.state<State>();
        if (op.pool_method > 1 || op.tops.count != 1) return NetStatus::invalid;
        Bound from{objectOf(c.in()), kRead};
        const Bound to{objectOf(c.out()), kWritten};
        const Planes in = planesOf(c.in()), out = planesOf(c.out());
        // Pooling keeps the number of channels, and global pooling leaves one value for each.
        if (in.c != out.c || (op.global_pooling && (out.w != 1 || out.h != 1))) return NetStatus::badShape;
        Planes read = in;
        if (hasPads(op)) {
            const TovN_Blob_Stru wide = padded(op, c.in());
            // Null if the record is too small or has no object; record() then answers noMemory.
            VulkanObject* const object = pooledObject(c.net, c.pool, state.record, wide);
            state.padded.value = reinterpret_cast<uint64_t>(object);
            // Recorded before the pooling kernel, which reads what this one writes. It has one
            // work item for each texel of the padded image. Its push constants are 5 + 5 + 2 = 12
            // words.
            NN_TRY(vulkan::record(c, state.padding, state.paddingLocal,
                                  {"padding",
                                   words(0, border(c, op)),
                                   {from, {object, kWritten}},
                                   words(in, planesOf(wide), op.pad_left, op.pad_top),
                                   workOf(planesOf(wide)),
                                   {32, 32, depthHint(in.c, 8)}}));
            if (!op.global_pooling) {
                from.object = object;
                read = planesOf(wide);
            }
        }
        const Words constants = op.global_pooling ? words(op.pool_method)
                                                  : words(op.pool_method, op.kernel_w, op.kernel_h,
                                                          op.stride_w, op.stride_h, 0, 0);
        return vulkan::record(c, state.pooling, state.poolingLocal,
                              {op.global_pooling ? "pooling_global" : "pooling",
                               constants,
                               {from, to},
                               words(read, out),
                               workOf(out),
                               {32, 32, 32}});
    }
};

}  // namespace
}  // namespace tov::nn::vulkan

// At global scope, since the macro opens the namespaces itself.
VULKAN_OPERATOR(Pooling, 0x258)
