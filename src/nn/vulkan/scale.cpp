/*
 * Records a kernel that applies channel factors, optional offsets and an activation to a tensor
 * without changing its shape. The constants are checked in prepare, checked again against the
 * output's channels in bind, and uploaded just before the kernel that reads them is recorded.
 */
#include "nn/vulkan/constants.h"
#include "nn/vulkan/uploads.h"

namespace tov::nn::vulkan {
namespace {

/// A factor and an offset for each channel.
struct Scale : Operator {
    using State = RoomyPass<32>;

    static NetStatus prepare(const Call& c) {
        NN_TRY(requirePlain(c, "Unsupported data layout in Scale Op!"));
        // Shaders have no factors of single pixels.
        if (!c.constant(0) || c.constant(0)->layout != kVector) return NetStatus::unsupported;
        NN_TRY(prepareVector(c, c.constant(0)));
        return prepareVector(c, c.constant(1));
    }

    static NetStatus bind(const Call& c) {
        const auto& op = c.record<ScaleOp>();
        const Planes in = planesOf(c.in()), out = planesOf(c.out());
        // Offsets are optional. The flag goes to the shader as a word, and biasObject gets it too,
        // so the list has four objects either way.
        const bool offsets = c.constant(1);
        if (op.activation > kRelu6 || !holdsVector(c, 0, out.c) || (offsets && !holdsVector(c, 1, out.c))) {
            return NetStatus::invalid;
        }
        if (in.w != out.w || in.h != out.h || in.c != out.c) return NetStatus::badShape;
        // Must come before record, whose object list asks for the uploaded constants.
        NN_TRY(uploadConstants(c, 1));
        return vulkan::record(
            c, c.state<State>().pass,
            {"scale",
             words(op.activation, uint32_t{offsets}),
             {{objectOf(c.in()), kRead},
              {objectOf(c.out()), kWritten},
              {constantObject(c, 0), kConstant},
              {biasObject(c, offsets), kConstant}},
             words(in.w, in.h, in.groups(), in.h * in.w, out.w, out.h, out.groups(), out.h * out.w),
             workOf(out),
             {32, 32, depthHint(out.c, 8)}});
    }
};

}  // namespace
}  // namespace tov::nn::vulkan

VULKAN_OPERATOR(Scale, 0x25d)
