// Convolutions over volumes, on an input with its border.
#include <cstdio>

#include "nn/opencl/constants.h"
#include "nn/opencl/padding.h"

namespace tov::nn::opencl {
namespace {

#pragma pack(push, 1)
struct Conv3dState : BorderedState {
    uint8_t unused[128];
};
static_assert(sizeof(Conv3dState) == 404);
#pragma pack(pop)

struct Conv3d : BorderedKernel<Conv3dState> {
    // Pairs for x, then y, then z. Both plan and reshape take the pads from here, so the border
    // they prepare is the same one.
    static Pads padsOf(const Call& c) {
        const auto& op = c.record<Conv3dOp>();
        return {op.pad_left, op.pad_right, op.pad_top, op.pad_bottom, op.pad_front, op.pad_back};
    }
    static NetStatus prepare(const Call& c) {
        const auto& op = c.record<Conv3dOp>();
        // Only ungrouped convolutions pass, with a pad mode from 0 to 2. Mode 0 also demands a pad
        // value of zero, as bind hands on just the mode and no value.
        const bool known = c.in().data_type == c.out().data_type && op.group == 1 && op.pad_mode <= 2 &&
                           (op.pad_mode != 0 || op.pad_value == 0);
        if (!known) return NetStatus::invalid;
        NN_TRY(ensureSlopes(c, 2, op.activation));
        return convertConstants(c, 1);
    }
    static NetStatus plan(const Call& c) {
        State& s = c.state<State>();
        s.fused.plan(c.record<Conv3dOp>().activation);
        return s.border.border().plan(c, padsOf(c));
    }
    static NetStatus bind(const Call& c) {
        State& s = c.state<State>();
        const auto& op = c.record<Conv3dOp>();
        NN_TRY(s.border.border().bind(c, padding3dKernel(op.pad_mode)));
        char name[96];
        // Sizes are part of the kernel's name, depth first: a 3x3x3 kernel with strides and
        // dilations of one asks for conv3d_k3x3x3_s1x1x1_d1x1x1.
        std::snprintf(name, sizeof name, "conv3d_k%ux%ux%u_s%ux%ux%u_d%ux%ux%u", op.kernel_d, op.kernel_h,
                      op.kernel_w, op.stride_d, op.stride_h, op.stride_w, op.dilation_d, op.dilation_h,
                      op.dilation_w);
        return createKernel(s.stage, name, c.type());
    }
    static NetStatus reshape(const Call& c) {
        State& s = c.state<State>();
        const Border border = s.border.border();
        NN_TRY(border.reshape3d(c, padsOf(c)));
        Arguments a(c, s.stage);
        const auto& op = c.record<Conv3dOp>();
        const int32_t out = c.out().dims[1];
        a.volumes(border.source(c)).volumes(c.out());
        // The last number is the taps of one filter, 27 for 3x3x3. Widening the first factor makes
        // the whole product 64 bits wide.
        a.constant(c.constant(), out, c.in().dims[1], int64_t{op.kernel_d} * op.kernel_h * op.kernel_w);
        // Arguments go to the kernel by position, so the order of these calls must stay as it is.
        a.constant(c.constant(1), out).numbers(op.group).activation(s.fused, c.constant(2), out);
        return a.work(c.out());
    }
};

}  // namespace
}  // namespace tov::nn::opencl

OCL_OPERATOR(Conv3d, 0x1c0)
