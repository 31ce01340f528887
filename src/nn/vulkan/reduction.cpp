/*
 * Records one compute kernel that reduces every channel's plane to a single value. A tensor of w x
 * h x c becomes 1 x 1 x c, so bind refuses other output shapes, and also a reduction over channels
 * or over only one of the two plane axes. The tensor's number type is not looked at until run.
 */
#include "nn/vulkan/constants.h"

namespace tov::nn::vulkan {
namespace {

/// The sum or mean of each channel's plane.
struct Reduction : Operator {
    using State = RoomyPass<32>;

    static NetStatus prepare(const Call& c) {
        return requirePlain(c, "Unsupported data layout in Reduction Op!");
    }

    static NetStatus bind(const Call& c) {
        const auto& op = c.record<ReductionOp>();
        const Planes in = planesOf(c.in()), out = planesOf(c.out());
        if (op.reduce_op > 1 || op.reduce_c || !op.reduce_h || !op.reduce_w) return NetStatus::invalid;
        if (out.w != 1 || out.h != 1 || out.c != in.c) return NetStatus::badShape;
        // The factor for a mean goes along as a push constant; a plane of 7 x 7 gives 1/49.
        return vulkan::record(c, c.state<State>().pass,
                              {"reduction",
                               words(op.reduce_op, out.groups(), 0, 0),
                               {{objectOf(c.in()), kRead}, {objectOf(c.out()), kWritten}},
                               words(in.w, in.h, 1 / static_cast<float>(in.h * in.w)),
                               workOf(out),
                               {32, 32, depthHint(out.c, 8)}});
    }

    /// Halves don't add up to anything useful.
    static NetStatus run(const Call& c) {
        return c.in().data_type == kFloat32 ? NetStatus::ok : NetStatus::invalid;
    }
};

}  // namespace
}  // namespace tov::nn::vulkan

VULKAN_OPERATOR(Reduction, 0x25e)
