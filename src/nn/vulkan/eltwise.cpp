#include "nn/vulkan/op.h"

namespace tov::nn::vulkan {
namespace {

bool isPixel(const Planes& p) { return p.w == 1 && p.h == 1; }

/// Two operands of one size, or one of them a number for each channel. A single input is both.
struct Eltwise : Operator {
    using State = SinglePass;

    static NetStatus bind(const Call& c) {
        const auto& op = c.record<EltwiseOp>();
        if (op.bottoms.count > 2 || op.operation >= kEltwiseMethods || op.activation > kRelu6)
            return NetStatus::invalid;
        // Then the constant is the second operand, and shaders don't have one.
        if (op.bottoms.count == 1 && op.consts.count > 0) return NetStatus::invalid;
        const TovN_Blob_Stru &first = c.in(0), &second = c.in(op.bottoms.count - 1);
        const Planes a = planesOf(first), b = planesOf(second), out = planesOf(c.out());
        const bool sameSize = a.w == b.w && a.h == b.h;
        if (a.c != b.c || !(sameSize || isPixel(a) || isPixel(b))) return NetStatus::badShape;
        return vulkan::record(
            c, c.state<State>().pass,
            {"eltwise",
             words(op.operation, op.activation, out.c),
             {{objectOf(first), kRead}, {objectOf(second), kRead}, {objectOf(c.out()), kWritten}},
             words(a, b.w, b.h, b.groups(), b.h * b.w, 0, 0),
             workOf(out),
             {32, 32, depthHint(out.c, 8)}});
    }
};

}  // namespace
}  // namespace tov::nn::vulkan

VULKAN_OPERATOR(Eltwise, 0x25a)
