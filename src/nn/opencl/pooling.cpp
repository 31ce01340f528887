// Windows, whole planes and whole positions reduced to one number.
#include <cstdio>

#include "nn/graph/pooling_pads.h"
#include "nn/opencl/op.h"

namespace tov::nn::opencl {
namespace {

#pragma pack(push, 1)
// Runs pooling and reductions, both as a single OpenCL kernel. Pooling builds the kernel's name
// from method, window and stride while it binds, and notes in its state whether one window covers
// the plane; reshape compares that note with the new sizes, and arguments reads it too, so binding
// comes first. Reduction fixes its axis in prepare, and its choice of kernel, its check and its
// arguments go by that stored value rather than by the record.
struct PoolingState : SingleState {
    uint32_t whole;  ///< the kernel takes whole planes
    uint8_t unused[220];
};
static_assert(sizeof(PoolingState) == 428);
#pragma pack(pop)

struct Pooling : SingleKernel<Pooling> {
    using State = PoolingState;
    enum Method : uint32_t { kMax, kAverage };

    // A record that asks for global pooling passes only if its padded window really covers the
    // plane, because the kernel is chosen by that test and not by the flag.
    static bool fits(const Call& c) {
        const auto& op = c.record<PoolingOp>();
        return c.outputs() <= 1 && c.in().data_type == c.out().data_type && op.pool_method <= kAverage &&
               (!op.global_pooling || takesWholePlane(c));
    }
    static NetStatus bind(const Call& c) {
        State& s = c.state<State>();
        const auto& op = c.record<PoolingOp>();
        if (op.pool_method > kAverage) return NetStatus::invalid;
        s.whole = takesWholePlane(c);
        const char* const method = op.pool_method == kMax ? "max" : "ave";
        char name[96];
        // Tested before the 1 x 1 case, since a 1 x 1 window on a 1 x 1 plane is both. A maximum
        // over 3 x 3 with stride 2 ends in the last branch as pooling_max_k3x3_s2x2.
        if (s.whole) {
            std::snprintf(name, sizeof name, "global_pooling_%s", method);
        } else if (onePixel(op)) {
            std::snprintf(name, sizeof name, "pooling_k1x1_s%ux%u", op.stride_h, op.stride_w);
        } else {
            std::snprintf(name, sizeof name, "pooling_%s_k%ux%u_s%ux%u", method, op.kernel_h, op.kernel_w,
                          op.stride_h, op.stride_w);
        }
        return createKernel(s.stage, name, c.type());
    }
    static NetStatus reshape(const Call& c) {
        if (!fits(c)) return NetStatus::invalid;
        // The same window may cover a smaller picture.
        if (c.state<State>().whole != uint32_t{takesWholePlane(c)}) {
            // A 7 x 7 window with stride 7 and no pads gives 2 x 2 outputs for a plane of 14 x 14,
            // but a single one for 7 x 7. The kernel's name changes with that, so new arguments
            // alone wouldn't do.
            NN_TRY(unbind(c));
            NN_TRY(bind(c));
        }
        return SingleKernel::reshape(c);
    }
    static void arguments(const Call& c, Arguments& a) {
        const TovN_Blob_Stru& in = c.in();
        const auto& op = c.record<PoolingOp>();
        const Pads p = padsOf(c);
        a.memory(dataOf(in)).numbers(in.dims[3], in.dims[2]).pitches(in).tensor(c.out());
        // The kernels take their arguments by position: the counted pads go before the placing
        // ones, both as left, right, top, bottom.
        for (const int32_t pad : p.counted) a.numbers(pad);
        for (const int32_t pad : p.placing) a.numbers(pad);
        // The name of the 1 x 1 kernel doesn't contain the method, so it gets it as a number. The
        // condition must match the order of the branches in bind.
        if (!c.state<State>().whole && onePixel(op)) a.numbers(op.pool_method);
    }

  private:
    struct Pads {
        int32_t placing[4], counted[4];  ///< left, right, top, bottom
    };
    static Pads padsOf(const Call& c) {
        Pads p;
        int32_t *const a = p.placing, *const b = p.counted;
        TovN_GetPoolingPads(c.net, c.op, a, a + 1, a + 2, a + 3, b, b + 1, b + 2, b + 3);
        return p;
    }
    static bool onePixel(const PoolingOp& op) { return op.kernel_h == 1 && op.kernel_w == 1; }
    /// Whether there is a single window, with the plane inside.
    static bool takesWholePlane(const Call& c) {
        const auto& op = c.record<PoolingOp>();
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        // The pad moves the window's start before the plane, so kernel - pad pixels of it are left
        // from the first pixel on. A kernel of 7 covers 7 pixels with pad 0, but with pad 1 only
        // 6. In 64 bits a large unsigned kernel size stays positive.
        const auto covers = [](int32_t pad, uint32_t kernel, int32_t size) {
            return pad >= 0 && int64_t{kernel} - pad >= size;
        };
        return out[2] == 1 && out[3] == 1 && covers(op.pad_top, op.kernel_h, in[2]) &&
               covers(op.pad_left, op.kernel_w, in[3]);
    }
};

#pragma pack(push, 1)
struct ReductionState : TovN_OpEnv_Stru {
    Stage stage;
    uint32_t channels;  ///< or the plane
    float scale;
    uint8_t unused[120];
    void forget() { stage.kernel = nullptr; }
};
static_assert(sizeof(ReductionState) == sizeof(SingleState));
#pragma pack(pop)

struct Reduction : SingleKernel<Reduction> {
    using State = ReductionState;
    enum How : uint32_t { kMean, kSum };

    static void construct(void* state) { static_cast<State*>(state)->scale = 1; }
    static bool fits(const Call& c) {
        const auto& op = c.record<ReductionOp>();
        const int32_t* const out = c.out().dims;
        const bool rest =
            op.reduce_op <= kSum && !op.reduce_n && !op.reduce_d && c.in().data_type == c.out().data_type;
        // Besides the axis stored by prepare, the record must still name the same one, and the
        // reduced sizes of the output must be 1.
        return rest &&
               (c.state<State>().channels == 1
                    ? op.reduce_c == 1 && !op.reduce_h && !op.reduce_w && out[1] == 1
                    : !op.reduce_c && op.reduce_h == 1 && op.reduce_w == 1 && out[3] == 1 && out[2] == 1);
    }
    static NetStatus prepare(const Call& c) {
        // Stored before the base class goes on, because fits and kernel read the state.
        c.state<State>().channels = c.record<ReductionOp>().reduce_c;
        return SingleKernel::prepare(c);
    }
    static const char* kernel(const Call& c) {
        return c.state<State>().channels == 1 ? "reduce_mean_axis_c" : "reduce_mean_axis_hw";
    }
    static NetStatus unbind(const Call& c) {
        c.state<State>().scale = 1;
        return SingleKernel::unbind(c);
    }
    static void arguments(const Call& c, Arguments& a) {
        State& s = c.state<State>();
        const int32_t* const in = c.in().dims;
        const int32_t count = s.channels == 1 ? in[1] : in[2] * in[3];
        // Sums and means share a kernel and differ in this factor: a mean over a 7 x 7 plane gets
        // 1/49, a sum 1.
        s.scale = c.record<ReductionOp>().reduce_op == kMean ? 1 / static_cast<float>(count) : 1;
        a.volumes(c.in()).volumes(c.out()).numbers(float{s.scale});
    }
};

}  // namespace
}  // namespace tov::nn::opencl

OCL_OPERATOR(Pooling, 0x7e)
OCL_OPERATOR(Reduction, 0x13c)
