// A tensor with a border around its planes, written before the kernel that reads it. The space between two
// kernels of an operator comes from the pool.
#pragma once

#include "nn/opencl/op.h"

namespace tov::nn::opencl {

struct Pads {
    int32_t left, right, top, bottom, front = 0, back = 0;
    bool none() const { return !left && !right && !top && !bottom && !front && !back; }
};

/// Where an operator's state has what it takes.
struct Border {
    Stage* stage;
    TovN_Blob_Stru* blob;
    int32_t* node;
    uint32_t* on;

    /// For plan().
    NetStatus plan(const Call& c, const Pads& pads) const;
    NetStatus bind(const Call& c, const char* kernel) const;
    NetStatus reshape(const Call& c, const Pads& pads) const;
    /// The same for the kernels of volumes.
    NetStatus reshape3d(const Call& c, const Pads& pads) const;
    void unbind() const;

    /// What the next kernel reads.
    const TovN_Blob_Stru& source(const Call& c) const { return *on ? *blob : c.in(); }

  private:
    NetStatus place(const Call& c, const Pads& pads) const;
};

#pragma pack(push, 1)
struct BorderState {
    Stage stage;
    TovN_Blob_Stru blob;
    int32_t node;
    uint32_t on;
    Border border() { return {&stage, &blob, &node, &on}; }
    void forget() {
        stage.kernel = nullptr;
        blob.data = 0;
    }
};
/// What the state of an operator with one kernel begins with, if that reads its input with a border.
struct BorderedState : TovN_OpEnv_Stru {
    Stage stage;
    BorderState border;
    Fused fused;
    void forget() {
        stage.kernel = nullptr;
        border.forget();
    }
};
#pragma pack(pop)

template <class StateOfOperator>
struct BorderedKernel : Operator {
    using State = StateOfOperator;

    static void construct(void* state) {
        auto& s = *static_cast<State*>(state);
        s.border.node = -1;
        s.fused.most = FLT_MAX;
    }
    static NetStatus unbind(const Call& c) {
        State& s = c.state<State>();
        TovN_Ocl_ReleaseKernel(&s.stage);
        s.border.border().unbind();
        return NetStatus::ok;
    }
    static NetStatus run(const Call& c) {
        State& s = c.state<State>();
        return runKernels({&s.border.stage, &s.stage});
    }
};

/// Gives a tensor that only lives inside an operator a node for as long.
NetStatus planBetween(const Call& c, TovN_Blob_Stru& blob, int32_t* node);
/// The tensor with its node's object. invalid if there is none or it is too small, or of another type.
NetStatus placeBetween(const Call& c, TovN_Blob_Stru& blob, int32_t node, uint32_t type);
inline NetStatus placeBetween(const Call& c, TovN_Blob_Stru& blob, int32_t node) {
    return placeBetween(c, blob, node, c.type());
}

/// The kernels by a convolution's pad mode.
const char* paddingKernel(uint32_t mode);
const char* padding3dKernel(uint32_t mode);

}  // namespace tov::nn::opencl
