/*
 * Multiplies each channel of x by one number from a and, if there is a third input, adds y.
 * runAxpy() counts the inputs and picks the float or the byte routine by the type of the output.
 * Both routines check their inputs, gather the tensors in Operands and go through them plane by
 * plane; floats then pass through the activation, while bytes are computed as floats and converted
 * back.
 */
#include "nn/vector/axpy.h"

#include "nn/vector/relu.h"

namespace tov::nn::vector {
namespace {

constexpr const char *kFloatName = "mf_TovN_Axpy_Quant_OpEnv_Neon_FL",
                     *kByteName = "mf_TovN_Axpy_Quant_OpEnv_Neon_U8",
                     *kRunName = "mf_TovN_Axpy_OpEnv_Neon_run";

// What both routines share: the tensors as type T, the test of their sizes and the walk over
// planes. An operator with two inputs leaves y empty, and forPlanes() hands on null for it.
template <class T>
struct Operands {
    Tensor<T> a, x, y, out;  ///< y may be missing

    Operands(TovN_Net_Stru* net, const AxpyOp& op)
        : a(tensor<T>(bottom(net, op))),
          x(tensor<T>(bottom(net, op, 1))),
          y(tensor<T>(bottom(net, op, 2))),
          out(tensor<T>(top(net, op))) {}

    NetStatus check(const char* routine) const {
        if (a.h != 1 || a.w != 1) {
            return fail({routine, 1}, NetStatus::unsupported,
                        "[ERROR] The H&W of the first input should be 1 in Axpy.");
        }
        // a must have one element for each image and channel of the output, x and a y that is
        // there the same size as the output. Nothing is stretched to fit.
        const bool fits = a.n == out.n && a.c == out.c && sameSize(x, out) && (!y || sameSize(y, out));
        return a && x && out && fits ? NetStatus::ok : NetStatus::invalid;
    }

    /// f(a, x, y, out) for each plane, as a value and pointers.
    template <class F>
    void forPlanes(F f) const {
        portable::forChannels(out, [&](int n, int c) {
            f(a.at(n, c, 0, 0), x.planeAt(n, c), y ? y.planeAt(n, c) : nullptr, out.planeAt(n, c));
        });
    }
};

}  // namespace

NetStatus runAxpy(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    const auto& op = *at<AxpyOp>(net, offset);
    if (op.bottoms.count != 2 && op.bottoms.count != 3) {
        return fail({kRunName, 1}, NetStatus::invalid, "[ERROR] The number of input (%d) is wrong.\n",
                    static_cast<int>(op.bottoms.count));
    }
    // The output alone decides here; the routines look at the types of a and x themselves.
    const bool bytes = holds<uint8_t>(top(net, op));
    if (!bytes && !holds<float>(top(net, op))) {
        return fail({kRunName, 2}, NetStatus::unsupported, "[ERROR] Unsupported data type in Axpy.");
    }
    const NetStatus status =
        (bytes ? mf_TovN_Axpy_Quant_OpEnv_Neon_U8 : mf_TovN_Axpy_Quant_OpEnv_Neon_FL)(net, openv, offset);
    // A failure is reported a second time under this function's name, with the routine that it
    // came from; the status stays the same.
    return status == NetStatus::ok
               ? status
               : fail({kRunName, 3}, status, "[ERROR] %s.", bytes ? kByteName : kFloatName);
}

}  // namespace tov::nn::vector

using namespace tov::nn;
using namespace tov::nn::vector;

NetStatus mf_TovN_Axpy_Quant_OpEnv_Neon_FL(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<AxpyOp>(net, offset);
    if (!holds<float>(bottom(net, op)) || !holds<float>(bottom(net, op, 1))) {
        return fail({kFloatName, 2}, NetStatus::invalid, "[ERROR] The data type is wrong in Axpy(FL).");
    }
    const Operands<float> t(net, op);
    NN_TRY(t.check(kFloatName));
    t.forPlanes([&](float a, const float* x, const float* y, float* out) {
        // y is null for all planes or for none, so the test has the same result throughout.
        for (ptrdiff_t i = 0; i < t.out.plane; ++i) out[i] = y ? y[i] + x[i] * a : x[i] * a;
    });
    return activate(net, op, op.activation, t.out, {kFloatName, "Error", "convolution", 3, 4, 5});
}

NetStatus mf_TovN_Axpy_Quant_OpEnv_Neon_U8(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<AxpyOp>(net, offset);
    if (!holds<uint8_t>(bottom(net, op)) || !holds<uint8_t>(bottom(net, op, 1))) return NetStatus::invalid;
    const Operands<uint8_t> t(net, op);
    NN_TRY(t.check(kByteName));
    // A missing y gets 0, which is never used, as the loop tests y first.
    const auto zero = [](const TovN_Blob_Stru* blob) {
        return blob ? static_cast<float>(portable::zeroOf<uint8_t>(blob)) : 0;
    };
    // The half for rounding is put into the output's zero point once, not added for each pixel.
    // Both scales share one shift and differ in the multiplier.
    const float zeroA = zero(bottom(net, op)), zeroX = zero(bottom(net, op, 1)),
                zeroY = zero(bottom(net, op, 2)), offsetOut = zero(top(net, op)) + 0.5f,
                scale = scaleOf(op.multiplier, op.shift), scaleY = scaleOf(op.multiplier2, op.shift);
    const ptrdiff_t size = t.out.plane;
    t.forPlanes([=](uint8_t q, const uint8_t* x, const uint8_t* y, uint8_t* out) {
        const float a = q - zeroA;
        for (ptrdiff_t i = 0; i < size; ++i) {
            // With zero points 128 for a, 10 for x and 3 for the output, and a scale of 0.05, q =
            // 138 and x = 20 give 3.5 + 0.05 * (10 * 10) = 8.5, which goes to toByte().
            const float v = offsetOut + scale * (a * (x[i] - zeroX));
            out[i] = toByte(y ? scaleY * (y[i] - zeroY) + v : v);
        }
    });
    return NetStatus::ok;
}
