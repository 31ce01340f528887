// What the operators share. One is a struct of static functions that VULKAN_OPERATOR turns into a class;
// classes.def lists it. It works while a network is bound: it makes a kernel for each of its passes and
// records them, so that a run has nothing left to do.
//
//     struct Scale : Operator {
//         using State = SinglePass;
//         static NetStatus bind(const Call& c) {
//             return record(c, c.state<State>().pass, {"scale", words(...), {{in, kRead}, ...}, ...});
//         }
//     };
#pragma once

#include <bit>
#include <cstring>

#include "nn/graph/activation.h"
#include "nn/graph/openv.h"
#include "nn/graph/ops.h"
#include "nn/vulkan/classes.h"
#include "nn/vulkan/pool.h"
#include "nn/vulkan/recording.h"

namespace tov::nn::vulkan {

#pragma pack(push, 1)

/// Parts of the operators' states, which belong to the graph and aren't aligned there.
struct KernelHandle {
    uint64_t value;
};
struct WorkSize {
    uint32_t size[3];
};
struct PassState {
    KernelHandle kernel;
    WorkSize local;
};

/// The state of most operators. Every state can release what it holds, and forget what a file may bring.
struct SinglePass : TovN_OpEnv_Stru {
    PassState pass;
    void release();
    void forget() { pass.kernel = {}; }
};
static_assert(sizeof(SinglePass) == 24);

/// The same in graphs that have more room for it.
template <size_t kReserved>
struct RoomyPass : SinglePass {
    uint8_t reserved[kReserved];
};

#pragma pack(pop)

/// An operator in its network.
struct Call {
    TovN_Net_Stru* net;
    uint32_t openv, op, pool;

    template <class Op>
    Op& record() const {
        return *at<Op>(net, op);
    }
    template <class State>
    State& state() const {
        return *at<State>(net, openv);
    }
    const TovN_Op_Stru& header() const { return *at<TovN_Op_Stru>(net, op); }
    TovN_Blob_Stru& in(uint32_t i = 0) const { return *bottom(net, header(), i); }
    TovN_Blob_Stru& out() const { return *top(net, header()); }
    TovN_Blob_Stru* constant(uint32_t i) const { return nn::constant(net, header(), i); }
};

/// How shaders are told of a tensor: five words.
struct Planes {
    int32_t w, h, c;
    int32_t groups() const { return (c + 3) / 4; }
};
inline Planes planesOf(const TovN_Blob_Stru& b) { return {b.dims[3], b.dims[2], b.dims[1]}; }

/// Constants or push constants of a kernel.
struct Words {
    uint32_t values[24];
    uint32_t count = 0;

    void add(uint32_t x) { values[count++] = x; }
    void add(int32_t x) { add(static_cast<uint32_t>(x)); }
    void add(float x) { add(std::bit_cast<uint32_t>(x)); }
    void add(const Planes& p) {
        for (const int32_t x : {3, p.w, p.h, p.groups(), p.h * p.w}) add(x);
    }
    void add(const Words& more) {
        for (uint32_t i = 0; i < more.count; ++i) add(more.values[i]);
    }
};
template <class... T>
Words words(T... values) {
    Words w;
    (w.add(values), ...);
    return w;
}

struct Bound {
    VulkanObject* object;
    Access access;
};

/// In the order of the shader's bindings.
struct Bounds {
    Bound items[4];
    uint32_t count = 0;
    Bounds(std::initializer_list<Bound> objects) {
        for (const Bound& b : objects) items[count++] = b;
    }
    const Bound* begin() const { return items; }
    const Bound* end() const { return items + count; }
};

struct Pass {
    const char* shader;
    Words constants;
    Bounds objects;
    Words push;
    WorkSize global;
    int32_t hints[3];  ///< for the size of work groups, where the state doesn't have one
};

inline WorkSize workOf(const Planes& p) {
    return {{static_cast<uint32_t>(p.w), static_cast<uint32_t>(p.h), static_cast<uint32_t>(p.groups())}};
}
/// At least 1: 0 would mean that any size will do.
inline int32_t depthHint(int32_t channels, int32_t divisor) {
    return channels > divisor ? channels / divisor : 1;
}

/// Makes the pass's kernel and appends it to the network's commands. noMemory without one of its objects,
/// noDevice without the kernel.
NetStatus record(const Call& c, KernelHandle& kernel, WorkSize& local, const Pass& pass);
inline NetStatus record(const Call& c, PassState& state, const Pass& pass) {
    return record(c, state.kernel, state.local, pass);
}
void destroyKernel(KernelHandle& kernel);
inline void SinglePass::release() { destroyKernel(pass.kernel); }

/// Whether the device can hold the operator's tensors: one image of floats each, all of one type.
bool holdsTensors(const Call& c);
/// Whether constant i says that it is a kernel of that size, with so many outputs.
bool holdsWeights(const Call& c, uint32_t i, const Planes& kernel, int32_t outputs);
/// Whether constant i has that many numbers.
bool holdsVector(const Call& c, uint32_t i, int32_t count);
/// The values of a constant if it has `count` numbers of the operator's type, else null.
const void* constantValues(const Call& c, const TovN_Blob_Stru& constant, int64_t count);
/// Puts all constants on the device that aren't there. invalid for one with fewer values than it says,
/// noMemory for one that can't be uploaded.
NetStatus uploadConstants(const Call& c, uint32_t group);
inline VulkanObject* constantObject(const Call& c, uint32_t i) {
    const TovN_Blob_Stru* const b = c.constant(i);
    return b ? objectOf(b->data) : nullptr;
}
/// The second constant, or something in its place.
VulkanObject* biasObject(const Call& c, bool there);
inline VulkanObject* objectOf(const TovN_Blob_Stru& blob) { return objectOf(blob.data); }

/// The defaults of all operators.
struct Operator {
    static NetStatus prepare(const Call&) { return NetStatus::ok; }
    static NetStatus plan(const Call&) { return NetStatus::ok; }
    static NetStatus run(const Call&) { return NetStatus::ok; }
};

template <class Op>
NetStatus bind(const Call& c) {
    return holdsTensors(c) ? Op::bind(c) : NetStatus::invalid;
}
template <class Op>
NetStatus unbind(const Call& c) {
    c.state<typename Op::State>().release();
    return NetStatus::ok;
}
template <class Op>
void forget(void* state) {
    static_cast<typename Op::State*>(state)->forget();
}

}  // namespace tov::nn::vulkan

/// Emits the functions of the struct `name`, for namespace scope outside of all others.
#define VULKAN_STEPS(name, id)                                                                         \
    using namespace tov::nn;                                                                           \
    void mf_TovN_##name##_OpEnv_Vulkan_cntor(TovN_Net_Stru*, void* object) {                           \
        std::memset(object, 0, sizeof(vulkan::name::State));                                           \
        static_cast<TovN_OpEnv_Stru*>(object)->class_ref = kClassId | (id);                            \
    }                                                                                                  \
    NetStatus mf_TovN_##name##_OpEnv_Vulkan_bind(TovN_Net_Stru* net, uint32_t openv, uint32_t op,      \
                                                 uint32_t pool) {                                      \
        return vulkan::bind<vulkan::name>({net, openv, op, pool});                                     \
    }                                                                                                  \
    NetStatus mf_TovN_##name##_OpEnv_Vulkan_unbind(TovN_Net_Stru* net, uint32_t openv, uint32_t op,    \
                                                   uint32_t pool) {                                    \
        return vulkan::unbind<vulkan::name>({net, openv, op, pool});                                   \
    }                                                                                                  \
    NetStatus mf_TovN_##name##_OpEnv_Vulkan_reshape(TovN_Net_Stru*, uint32_t, uint32_t) {              \
        return NetStatus::ok;                                                                          \
    }                                                                                                  \
    NetStatus mf_TovN_##name##_OpEnv_Vulkan_run(TovN_Net_Stru* net, uint32_t openv, uint32_t op) {     \
        return vulkan::name::run({net, openv, op, net->pool});                                         \
    }                                                                                                  \
    NetStatus mf_TovN_##name##_OpEnv_Vulkan_prepare(TovN_Net_Stru* net, uint32_t openv, uint32_t op) { \
        return vulkan::name::prepare({net, openv, op, net->pool});                                     \
    }                                                                                                  \
    NetStatus mf_TovN_##name##_OpEnv_Vulkan_plan(TovN_Net_Stru* net, uint32_t openv, uint32_t op) {    \
        return vulkan::name::plan({net, openv, op, net->pool});                                        \
    }                                                                                                  \
    namespace tov::nn::vulkan {                                                                        \
    extern const Conversion conversionOf##name;                                                        \
    constinit const Conversion conversionOf##name{mf_TovN_##name##_OpEnv_Vulkan_prepare,               \
                                                  mf_TovN_##name##_OpEnv_Vulkan_plan, forget<name>};   \
    }

#define VULKAN_RECORD(name)                                                            \
    {sizeof(vulkan::name::State), mf_TovN_##name##_OpEnv_Vulkan_cntor, TovN_NoOpHook}, \
        mf_TovN_##name##_OpEnv_Vulkan_bind, mf_TovN_##name##_OpEnv_Vulkan_unbind,      \
        mf_TovN_##name##_OpEnv_Vulkan_reshape, mf_TovN_##name##_OpEnv_Vulkan_run

#define VULKAN_OPERATOR(name, id) \
    VULKAN_STEPS(name, id)        \
    constinit const TovN_OpEnv_Stru_VTable g_TovN_##name##_OpEnv_Vulkan_Stru_VTable{VULKAN_RECORD(name)};
