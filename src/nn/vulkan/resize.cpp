/*
 * Records one compute kernel that resizes each plane bilinearly and leaves the number of channels
 * alone. Both shapes and the two scales travel as push constants, worked out in bind, so another
 * input or output size needs a new bind.
 */
#include "nn/graph/resize_table.h"
#include "nn/vulkan/constants.h"

namespace tov::nn::vulkan {
namespace {

#pragma pack(push, 1)
// Packed, and held to 60 bytes by the assertion below, so a new field must take its room from the
// reserved words. release destroys the kernel, while forget only clears the handle and leaves the
// kernel itself alone.
struct ResizeState : TovN_OpEnv_Stru {
    uint32_t reserved0;
    PassState pass;
    uint32_t reserved1[8];
    void release() { destroyKernel(pass.kernel); }
    void forget() { pass.kernel = {}; }
};
#pragma pack(pop)
static_assert(sizeof(ResizeState) == 60);

struct ResizeBilinear : Operator {
    using State = ResizeState;

    static NetStatus prepare(const Call& c) {
        return requirePlain(c, "Unsupported data layout in ResizeBilinear Op!");
    }

    static NetStatus bind(const Call& c) {
        const auto& op = c.record<ResizeBilinearOp>();
        const Planes in = planesOf(c.in()), out = planesOf(c.out());
        if (in.c != out.c) return NetStatus::badShape;
        const bool corners = op.align_corners != 0;
        return vulkan::record(c, c.state<State>().pass,
                              {"resizeBilinear",
                               words(op.half_pixel_centers),
                               {{objectOf(c.in()), kRead}, {objectOf(c.out()), kWritten}},
                               words(in.w, in.h, in.c, in.h * in.w, out.w, out.h, out.c, out.h * out.w,
                                     resizeScale(in.w, out.w, corners), resizeScale(in.h, out.h, corners)),
                               workOf(out),
                               {32, 32, depthHint(out.c, 8)}});
    }
};

}  // namespace
}  // namespace tov::nn::vulkan

VULKAN_OPERATOR(ResizeBilinear, 0x25f)
