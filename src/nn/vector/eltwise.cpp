#include "nn/vector/eltwise.h"

#include <algorithm>

#include "nn/vector/images.h"
#include "nn/vector/relu.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;
using Param = TovN_EltwiseParam_Stru;

namespace {

constexpr auto kMultiply = [](float a, float b) { return a * b; };
constexpr auto kAdd = [](float a, float b) { return a + b; };
constexpr auto kGreater = [](float a, float b) { return a > b ? a : b; };

/// An input with one pixel gives each channel one number.
bool perChannel(const Param& p, int i) { return p.size[i].h == 1 && p.size[i].w == 1; }

/// From one channel to the next of such an input.
template <class T>
constexpr ptrdiff_t kPixelPitch = sizeof(T) == 1 ? 8 : 4;

/// Whether every input is as large as the output, or has one pixel.
NetStatus check(const Param& p) {
    if (!p.out) return NetStatus::invalid;
    for (int i = 0; i < p.count; ++i) {
        const Param::Size& s = p.size[i];
        const bool fits = p.in[i] && s.c == p.c && (perChannel(p, i) || (s.h == p.h && s.w == p.w));
        if (!fits) return NetStatus::invalid;
    }
    return NetStatus::ok;
}

/// out = f(a, b) for a plane, or for a plane and a number.
template <class F>
void combine(const float* a, const float* b, float* out, int n, F f) {
    for (int i = 0; i < n; ++i) out[i] = f(a[i], b[i]);
}
template <class F>
void combine(const float* a, float b, float* out, int n, F f) {
    for (int i = 0; i < n; ++i) out[i] = f(a[i], b);
}

/// out = f(... f(f(in0, in1), in2) ...)
template <class F>
NetStatus fold(const Param& p, F f) {
    if (p.count < 2) return NetStatus::invalid;
    NN_TRY(check(p));
    const int n = p.h * p.w;
    const auto plane = [&](int i, int c) {
        const ptrdiff_t pitch = perChannel(p, i) ? kPixelPitch<float> : p.pitch;
        return static_cast<const float*>(p.in[i]) + c * pitch;
    };
    for (int c = 0; c < p.c; ++c) {
        float* const out = static_cast<float*>(p.out) + ptrdiff_t{c} * p.pitch;
        const float* sum = plane(0, c);
        if (perChannel(p, 0) && n > 1) {
            std::fill_n(out, n, *sum);
            sum = out;
        }
        for (int i = 1; i < p.count; ++i, sum = out) {
            if (perChannel(p, i) && n > 1) {
                combine(sum, *plane(i, c), out, n, f);
            } else {
                combine(sum, plane(i, c), out, n, f);
            }
        }
    }
    return NetStatus::ok;
}

/// out = f(in, the channel's number)
template <class F>
NetStatus withConstants(const Param& p, const float* numbers, F f) {
    if (p.count != 1 || !numbers || perChannel(p, 0) != (p.h * p.w == 1)) return NetStatus::invalid;
    NN_TRY(check(p));
    for (int c = 0; c < p.c; ++c) {
        const ptrdiff_t at = ptrdiff_t{c} * p.pitch;
        combine(static_cast<const float*>(p.in[0]) + at, numbers[c], static_cast<float*>(p.out) + at,
                p.h * p.w, f);
    }
    return NetStatus::ok;
}

/// out = the rounded sum of f(value of input i, its factor) over the inputs, or their product.
template <class Start, class F>
NetStatus foldBytes(const Param& p, const char* routine, int line, Start start, F f) {
    if (p.count < 2) {
        return fail({routine, line}, NetStatus::invalid, "[ERROR] The number of inputs is less than 2.");
    }
    NN_TRY(check(p));
    const auto shift = static_cast<uint32_t>(p.bytes.shift);
    const float half = static_cast<float>(p.bytes.outZero) + 0.5f;
    constexpr int kStrip = 256;
    const ptrdiff_t plane = ptrdiff_t{p.pitch} * p.h;
    for (int c = 0; c < p.c; ++c) {
        for (ptrdiff_t x = 0; x < plane; x += kStrip) {
            const int n = static_cast<int>(std::min<ptrdiff_t>(kStrip, plane - x));
            float sum[kStrip];
            std::fill_n(sum, n, start(p, shift));
            for (int i = 0; i < p.count; ++i) {
                const float factor = scaleOf(p.bytes.multiplier[i], shift);
                const auto* const in = static_cast<const uint8_t*>(p.in[i]);
                const int zero = p.bytes.zero[i];
                if (perChannel(p, i) && (p.h > 1 || p.w > 1)) {
                    const auto value = static_cast<float>(in[c * kPixelPitch<uint8_t>] - zero);
                    for (int k = 0; k < n; ++k) sum[k] = f(sum[k], value, factor);
                } else {
                    const uint8_t* const from = in + c * plane + x;
                    for (int k = 0; k < n; ++k)
                        sum[k] = f(sum[k], static_cast<float>(from[k] - zero), factor);
                }
            }
            uint8_t* const out = static_cast<uint8_t*>(p.out) + c * plane + x;
            for (int k = 0; k < n; ++k) out[k] = toByte(half + sum[k]);
        }
    }
    return NetStatus::ok;
}

/// Only the first input's factor counts: it is that of the whole product.
NetStatus multiplyBytes(const Param& p, const char* routine, int line) {
    return foldBytes(
        p, routine, line,
        [](const Param& q, uint32_t shift) { return scaleOf(q.bytes.multiplier[0], shift); },
        [](float sum, float value, float) { return sum * value; });
}

using Kernel = NetStatus (*)(const Param*);

/// What doesn't depend on the image. More inputs than the record holds are refused.
template <class T>
NetStatus describe(TovN_Net_Stru* net, const EltwiseOp& op, const TovN_Blob_Stru* outBlob, Param& p) {
    const auto out = tensor<T>(outBlob);
    constexpr uint32_t kMost =
        sizeof(T) == 1 ? std::extent_v<decltype(EltwiseOp::multipliers)> : Param::kMostInputs;
    if (!out || op.bottoms.count > kMost) return NetStatus::invalid;
    p.count = static_cast<int32_t>(op.bottoms.count);
    p.c = out.c, p.h = out.h, p.w = out.w;
    p.pitch = static_cast<int32_t>(sizeof(T) == 1 ? out.row : out.plane);
    for (int i = 0; i < p.count; ++i) {
        const TovN_Blob_Stru* const blob = bottom(net, op, static_cast<uint32_t>(i));
        const auto in = tensor<T>(blob);
        if (!in || !holds<T>(blob) || in.n != out.n) return NetStatus::invalid;
        p.size[i] = {in.c, in.h, in.w};
    }
    return NetStatus::ok;
}

template <class T>
void moveTo(TovN_Net_Stru* net, const EltwiseOp& op, const Tensor<T>& out, int n, Param& p) {
    for (int i = 0; i < p.count; ++i) {
        p.in[i] = tensor<T>(bottom(net, op, static_cast<uint32_t>(i))).planeAt(n, 0);
    }
    p.out = out.planeAt(n, 0);
}

/// Each channel of the input with fewer of them serves several output channels in a row. It may be a single
/// pixel.
NetStatus multiplyRepeated(const Tensor<float>& a, const Tensor<float>& b, const Tensor<float>& out) {
    const auto full = [&](const Tensor<float>& in) {
        return in.h == out.h && in.w == out.w && in.plane == out.plane;
    };
    const auto plane = [&](const Tensor<float>& in, int n, int c) {
        return in.planeAt(n, c / (out.c / in.c));
    };
    const bool swapped = !full(a);
    const Tensor<float>&x = swapped ? b : a, &y = swapped ? a : b;
    if (!full(x) || (!full(y) && (y.h != 1 || y.w != 1))) return NetStatus::invalid;
    forChannels(out, [&](int n, int c) {
        const float *const xs = plane(x, n, c), *const ys = plane(y, n, c);
        float* const to = out.planeAt(n, c);
        full(y) ? combine(xs, ys, to, out.h * out.w, kMultiply)
                : combine(xs, *ys, to, out.h * out.w, kMultiply);
    });
    return NetStatus::ok;
}

constexpr const char* kFloats = "mf_TovN_EltwiseCommon_Neon_FL";
constexpr const char* kBytes = "mf_TovN_Eltwise_Neon_Qua";

/// Null, with a message, for what can't be combined.
Kernel floatKernel(const EltwiseOp& op, const Param& p) {
    const bool constants = p.count == 1 && op.consts.count > 0;
    const bool sum = op.operation == TOVN_ELTWISEMETHOD_SUM;
    if (op.operation == TOVN_ELTWISEMETHOD_MAX) return mf_TovN_EltwiseMAX_Neon_FL;
    if (constants) return sum ? mf_TovN_EltwiseSumConst_Neon_FL : mf_TovN_EltwiseMULConst_Neon_FL;
    if (p.count < 2) {
        (void)fail({kFloats, sum ? 923 : 902}, NetStatus::invalid, "[ERROR] The input size of eltwise sum.");
        return nullptr;
    }
    return sum ? mf_TovN_EltwiseSum_Neon_FL : mf_TovN_EltwiseMUL_Neon_FL;
}

}  // namespace

NetStatus mf_TovN_EltwiseMULConst_Neon_FL(const Param* p) {
    return withConstants(*p, p->floats.factor, kMultiply);
}
NetStatus mf_TovN_EltwiseSumConst_Neon_FL(const Param* p) {
    return withConstants(*p, p->floats.addend, kAdd);
}
NetStatus mf_TovN_EltwiseMUL_Neon_FL(const Param* p) { return fold(*p, kMultiply); }
NetStatus mf_TovN_EltwiseMUL_Inp1x1_Neon_FL(const Param* p) { return fold(*p, kMultiply); }
NetStatus mf_TovN_EltwiseMAX_Neon_FL(const Param* p) { return fold(*p, kGreater); }
NetStatus mf_TovN_EltwiseSum_Neon_FL(const Param* p) {
    if (p->count >= 2) return fold(*p, kAdd);
    return fail({"mf_TovN_EltwiseSum_Neon_FL", 575}, NetStatus::invalid, "[ERROR] The number of input.");
}
NetStatus mf_TovN_EltwiseMUL_Neon_Quant(const Param* p) {
    return multiplyBytes(*p, "mf_TovN_EltwiseMUL_Neon_Quant", 261);
}
NetStatus mf_TovN_EltwiseMUL_Inp1x1_Neon_Quant(const Param* p) {
    return multiplyBytes(*p, "mf_TovN_EltwiseMUL_Inp1x1_Neon_Quant", 489);
}
NetStatus mf_TovN_EltwiseSum_Neon_Quant(const Param* p) {
    return foldBytes(
        *p, "mf_TovN_EltwiseSum_Neon_Quant", 53, [](const Param&, uint32_t) { return 0.0f; },
        [](float sum, float value, float factor) { return sum + factor * value; });
}

NetStatus mf_TovN_EltwiseCommon_Neon_FL(TovN_Net_Stru* net, const TovN_Op_Stru* header,
                                        const TovN_Blob_Stru* outBlob) {
    const auto& op = *static_cast<const EltwiseOp*>(header);
    if (op.operation > kEltwiseProductToo) {
        return fail({kFloats, 934}, NetStatus::unsupported, "[ERROR] The type of eltwise.");
    }
    const auto out = tensor<float>(outBlob);
    Param p{};
    NN_TRY(describe<float>(net, op, outBlob, p));
    const int a = p.size[0].c, b = p.count == 2 ? p.size[1].c : a;
    const bool product = op.operation != TOVN_ELTWISEMETHOD_SUM && op.operation != TOVN_ELTWISEMETHOD_MAX;
    if (product && a != b && a > 0 && b > 0 && p.c % a == 0 && p.c % b == 0) {
        NN_TRY(multiplyRepeated(tensor<float>(bottom(net, op)), tensor<float>(bottom(net, op, 1)), out));
        return activate(net, op, op.activation, out, {kFloats, "Error", "Eltwise", 833, 861, 868});
    }
    const Kernel kernel = floatKernel(op, p);
    if (!kernel) return NetStatus::invalid;
    p.floats.addend = p.floats.factor = constantData<float>(net, op);
    for (int n = 0; n < out.n; ++n) {
        moveTo(net, op, out, n, p);
        NN_TRY(kernel(&p));
    }
    return activate(net, op, op.activation, out, {kFloats, "Error", "Eltwise", 1130, 1158, 1165});
}

NetStatus mf_TovN_Eltwise_Neon_Qua(TovN_Net_Stru* net, const TovN_Op_Stru* header,
                                   const TovN_Blob_Stru* outBlob, uint32_t) {
    const auto& op = *static_cast<const EltwiseOp*>(header);
    if (op.operation > kEltwiseProductToo) {
        return fail({kBytes, 290}, NetStatus::invalid, "[ERROR] The type of eltwise.");
    }
    if (op.operation == TOVN_ELTWISEMETHOD_MAX) {
        return fail({kBytes, 284}, NetStatus::unsupported,
                    "[ERROR] Unsupport Eltwise (TOVN_ELTWISEMETHOD_MAX).");
    }
    const bool sum = op.operation == TOVN_ELTWISEMETHOD_SUM;
    if (!sum && op.bottoms.count < 2) {
        return fail({kBytes, 250}, NetStatus::invalid, "[ERROR] Unsupported Eltwise Quant.");
    }
    const auto out = tensor<uint8_t>(outBlob);
    Param p{};
    NN_TRY(describe<uint8_t>(net, op, outBlob, p));
    p.bytes.shift = static_cast<int32_t>(op.shift);
    p.bytes.outZero = zeroOf<uint8_t>(outBlob);
    for (int i = 0; i < p.count; ++i) {
        p.bytes.multiplier[i] = op.multipliers[i];
        p.bytes.zero[i] = zeroOf<uint8_t>(bottom(net, op, static_cast<uint32_t>(i)));
    }
    for (int n = 0; n < out.n; ++n) {
        moveTo(net, op, out, n, p);
        NN_TRY(sum ? mf_TovN_EltwiseSum_Neon_Quant(&p) : mf_TovN_EltwiseMUL_Neon_Quant(&p));
    }
    return NetStatus::ok;
}

NetStatus mf_TovN_Eltwise_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t openv, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_Eltwise_OpEnv_Neon_run";
    const auto& op = *at<EltwiseOp>(net, offset);
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (holds<float>(in)) {
        const NetStatus status = mf_TovN_EltwiseCommon_Neon_FL(net, &op, out);
        if (status == NetStatus::ok) return status;
        return fail({kName, 1235}, status, "Error: mf_TovN_EltwiseCommon_Neon_FL. %d\n",
                    static_cast<int>(status));
    }
    if (holds<uint8_t>(in)) {
        const NetStatus status = mf_TovN_Eltwise_Neon_Qua(net, &op, out, openv);
        if (status == NetStatus::ok) return status;
        return fail({kName, 1214}, status, "Error: mf_TovN_Eltwise_Neon_Qua. %d\n", static_cast<int>(status));
    }
    return fail({kName, 1242}, NetStatus::unsupported, "Error: Unsupported Data Type.");
}
