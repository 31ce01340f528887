/*
 * Records one compute kernel for a softmax along axis 1, 2 or 3; other axes are refused, and so
 * are outputs of another shape than the input.
 */
#include "nn/vulkan/op.h"

namespace tov::nn::vulkan {
namespace {

struct Softmax : Operator {
    using State = SinglePass;

    static NetStatus bind(const Call& c) {
        const uint32_t axis = c.record<SoftmaxOp>().axis;
        const Planes in = planesOf(c.in()), out = planesOf(c.out());
        if (axis < 1 || axis > 3) return NetStatus::invalid;
        if (in.w != out.w || in.h != out.h || in.c != out.c) return NetStatus::badShape;
        return vulkan::record(c, c.state<State>().pass,
                              {"softmax",
                               words(axis, out.c),
                               {{objectOf(c.in()), kRead}, {objectOf(c.out()), kWritten}},
                               words(in, out),
                               {{1, 1, static_cast<uint32_t>(out.groups())}},
                               {32, 32, 32}});
    }
};

}  // namespace
}  // namespace tov::nn::vulkan

VULKAN_OPERATOR(Softmax, 0x259)
