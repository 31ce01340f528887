// What the operators share. One is a struct of static functions; its class record and its steps for the
// converter come from OCL_OPERATOR(Name, Struct), and classes.def lists it. Most launch one kernel and are a
// SingleKernel:
//
//     struct Sigmoid : SingleKernel<Sigmoid> {
//         static constexpr const char* kKernel = "sigmoid";
//         static bool fits(const Call& c) { return sameSizes(c); }
//         static void arguments(const Call& c, Arguments& a) { a.tensor(c.in()).tensor(c.out()); }
//     };
//
// States are part of the graph. The converter calls prepare(), which turns constants into what kernels read,
// and plan(), which reserves objects for what lies between kernels; a running net only binds, reshapes and
// runs.
#pragma once

#include <algorithm>
#include <cfloat>

#include "nn/graph/activation.h"
#include "nn/graph/classes.h"
#include "nn/graph/openv.h"
#include "nn/graph/ops.h"
#include "nn/opencl/classes.h"
#include "nn/opencl/kernel.h"
#include "nn/opencl/pool.h"

namespace tov::nn::opencl {

constexpr NetStatus kNoObject = NetStatus::noMemory, kNoKernel = NetStatus::noDevice;

#pragma pack(push, 1)

struct Stage : KernelSlot {
    uint8_t unused[24];
};

/// An activation that a kernel applies to what it writes: negative numbers times a slope for each channel,
/// and a maximum.
struct Fused {
    uint32_t on;
    float most;
    void plan(uint32_t activation) {
        if (activation != kNoActivation) on = 1;
        if (activation == kRelu6) most = 6;
    }
};

struct SingleState : TovN_OpEnv_Stru {
    Stage stage;
    uint32_t parameters[32];
    void forget() { stage.kernel = nullptr; }
};
static_assert(sizeof(SingleState) == 204);

#pragma pack(pop)

/// An operator in its net.
struct Call {
    TovN_Net_Stru* net;
    uint32_t openv, op;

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
    TovN_Blob_Stru& out(uint32_t i = 0) const { return *top(net, header(), i); }
    TovN_Blob_Stru* constant(uint32_t i = 0) const { return nn::constant(net, header(), i); }
    /// A 32-bit word of the record.
    uint32_t word(uint32_t i) const { return at<uint32_t>(net, op)[i]; }
    uint32_t inputs() const { return header().bottoms.count; }
    uint32_t outputs() const { return header().tops.count; }
    uint32_t constants() const { return header().consts.count; }
    /// The tensor whose type decides about the kernels' precision.
    uint32_t type() const { return outputs() ? out().data_type : in().data_type; }
};

/// Sets a kernel's arguments, in order.
class Arguments {
  public:
    Arguments(const Call& c, KernelSlot& slot) : slot_(slot), type_(c.type()) { slot_.next = 0; }

    /// Without memory there is no work().
    Arguments& memory(const OclData* data) {
        sound_ = sound_ && data;
        return handle(data);
    }
    template <class... T>
    Arguments& numbers(T... values) {
        (number(values), ...);
        return *this;
    }
    Arguments& pitches(const TovN_Blob_Stru& b) {
        return numbers(b.device_dims[0], b.device_dims[0] * b.device_dims[1]);
    }
    Arguments& tensor(const TovN_Blob_Stru& b) { return memory(dataOf(b)).pitches(b); }
    /// With W, H, C between.
    Arguments& planes(const TovN_Blob_Stru& b) {
        return memory(dataOf(b)).numbers(b.dims[3], b.dims[2], b.dims[1]).pitches(b);
    }
    /// With W, H, D, C between.
    Arguments& volumes(const TovN_Blob_Stru& b) {
        return memory(dataOf(b)).numbers(b.dims[3], b.dims[2], b.dims[4], b.dims[1]).pitches(b);
    }
    /// With the object's own distances.
    Arguments& object(const TovN_Blob_Stru& b) {
        return memory(dataOf(b)).numbers(TovN_Ocl_BlobRowPitch(&b), TovN_Ocl_BlobSlicePitch(&b));
    }
    /// A constant with at least n images of h by w elements. Without it, or with a smaller one, there is no
    /// work().
    Arguments& constant(const TovN_Blob_Stru* b, int64_t n, int64_t h = 1, int64_t w = 1) {
        const bool enough = b && b->data && b->data_type == type_ && b->dims[0] >= n && b->dims[1] >= h &&
                            int64_t{b->dims[2]} * b->dims[3] * b->dims[4] >= w;
        sound_ = sound_ && (enough || n == 0);
        return handle(b ? dataOf(*b) : nullptr).numbers(TovN_Ocl_BlobRowPitch(b), TovN_Ocl_BlobSlicePitch(b));
    }
    /// Just numbers, and how many of them count.
    Arguments& list(const TovN_Blob_Stru* b, uint32_t count) {
        sound_ = sound_ && b && b->data_type == type_ && b->dims[0] >= static_cast<int64_t>(count);
        return handle(b ? dataOf(*b) : nullptr).numbers(count);
    }
    Arguments& activation(const Fused& fused, const TovN_Blob_Stru* slopes, int32_t channels) {
        return numbers(fused.on, fused.most).constant(slopes, fused.on ? channels : 0);
    }

    /// The kernel's last five arguments are its work. invalid for an empty one, or without a kernel.
    NetStatus work(int32_t w, int32_t h, int32_t d, int32_t c, int32_t n) {
        if (!sound_) return NetStatus::invalid;
        numbers(w, h, d, c, n);
        slot_.next = 0;
        const auto size = [](int32_t x) { return static_cast<uint32_t>(x); };
        return TovN_Ocl_SetWorkSize(&slot_, size(w), size(h), size(d), size(c), size(n)) == 0
                   ? NetStatus::ok
                   : NetStatus::invalid;
    }
    /// An item, or a part of one, for each element of a tensor.
    NetStatus work(const TovN_Blob_Stru& b) {
        return work(b.dims[3], b.dims[2], b.dims[4], b.dims[1], b.dims[0]);
    }

  private:
    Arguments& handle(const OclData* data) {
        const cl_mem memory = TovN_Ocl_GetMem(data);
        TovN_Ocl_SetArg(&slot_, sizeof memory, &memory);
        return *this;
    }
    template <class T>
    void number(T value) {
        static_assert(sizeof value == 4);
        TovN_Ocl_SetArg(&slot_, sizeof value, &value);
    }

    KernelSlot& slot_;
    uint32_t type_;
    bool sound_ = true;
};

inline NetStatus createKernel(KernelSlot& slot, const char* name, uint32_t type) {
    if (name) TovN_Ocl_CreateKernel(&slot, name, type);
    return slot.kernel ? NetStatus::ok : kNoKernel;
}

/// How many items of a work group share the sum of so many elements: a power of two that keeps each busy and
/// that the device allows.
inline uint32_t itemsToAdd(const KernelSlot& slot, int64_t elements, uint32_t most) {
    const size_t allowed = slot.kernel ? std::min<size_t>(slot.kernel->mostItems(), most) : 1;
    uint32_t items = 1;
    while (2 * items <= allowed && elements >= 8 * int64_t{items}) items *= 2;
    return items;
}

/// One after another. noMemory if the device refuses one: what it would have written isn't there.
inline NetStatus runKernels(std::initializer_list<KernelSlot*> slots) {
    for (KernelSlot* const slot : slots)
        if (TovN_Ocl_RunKernel(slot) != 0) return NetStatus::noMemory;
    return NetStatus::ok;
}

/// The defaults of all operators.
struct Operator {
    static void construct(void*) {}
    static NetStatus plan(const Call&) { return NetStatus::ok; }
};

template <class Self>
struct SingleKernel : Operator {
    using State = SingleState;

    /// Whether sizes, types and numbers of the record go together.
    static bool fits(const Call&) { return true; }
    static NetStatus prepare(const Call& c) { return Self::fits(c) ? NetStatus::ok : NetStatus::invalid; }
    static const char* kernel(const Call&) { return Self::kKernel; }
    static NetStatus bind(const Call& c) {
        return createKernel(c.state<SingleState>().stage, Self::kernel(c), c.type());
    }
    static NetStatus unbind(const Call& c) {
        TovN_Ocl_ReleaseKernel(&c.state<SingleState>().stage);
        return NetStatus::ok;
    }
    static NetStatus reshape(const Call& c) {
        if (!Self::fits(c)) return NetStatus::invalid;
        Arguments a(c, c.state<SingleState>().stage);
        Self::arguments(c, a);
        return Self::work(c, a);
    }
    static NetStatus work(const Call& c, Arguments& a) { return a.work(c.out()); }
    static NetStatus run(const Call& c) { return runKernels({&c.state<SingleState>().stage}); }
};

template <NetStatus (*kStep)(const Call&)>
NetStatus step(TovN_Net_Stru* net, uint32_t openv, uint32_t op) {
    return kStep({net, openv, op});
}
template <NetStatus (*kStep)(const Call&)>
NetStatus step(TovN_Net_Stru* net, uint32_t openv, uint32_t op, uint32_t) {
    return kStep({net, openv, op});
}

template <class Op, uint32_t kId>
void constructState(TovN_Net_Stru*, void* object) {
    std::fill_n(static_cast<uint8_t*>(object), sizeof(typename Op::State), uint8_t{0});
    static_cast<TovN_OpEnv_Stru*>(object)->class_ref = kClassId | kId;
    Op::construct(object);
}

template <class Op>
constexpr Conversion conversionOf() {
    return {step<Op::prepare>, step<Op::plan>,
            [](void* state) { static_cast<typename Op::State*>(state)->forget(); }};
}

template <class Op, uint32_t kId>
constexpr TovN_OpEnv_Stru_VTable classOfOperator() {
    return {{sizeof(typename Op::State), constructState<Op, kId>, TovN_NoOpHook},
            step<Op::bind>,
            step<Op::unbind>,
            step<Op::reshape>,
            step<Op::run>};
}

}  // namespace tov::nn::opencl

/// Emits the class record of the struct `name` and its steps for the converter. Outside of namespaces.
#define OCL_OPERATOR(name, id)                                                                      \
    namespace tov::nn::opencl {                                                                     \
    extern const Conversion conversionOf##name;                                                     \
    constinit const Conversion conversionOf##name = conversionOf<name>();                           \
    }                                                                                               \
    extern "C" TOV_API const tov::nn::TovN_OpEnv_Stru_VTable g_TovN_##name##_OpEnv_Ocl_Stru_VTable; \
    constinit const tov::nn::TovN_OpEnv_Stru_VTable g_TovN_##name##_OpEnv_Ocl_Stru_VTable =         \
        tov::nn::opencl::classOfOperator<tov::nn::opencl::name, id>();
