// Operators that combine several tensors element by element.
#include <algorithm>
#include <limits>

#include "nn/graph/activation.h"
#include "nn/graph/move.h"
#include "nn/graph/requant.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

/// Calls f with the function of two floats that the operation stands for.
template <class F>
NetStatus withOperation(uint32_t operation, F f) {
    // Each case passes a lambda of its own type, so f is compiled once per operation and its inner
    // loops need no switch. Multiplication is the default and takes whatever value has no case, so
    // callers must refuse unknown operations first, as eltwise does. If either operand of the
    // maximum or minimum is NaN, the comparison is false and b is taken. In a fold, where a is the
    // result so far, a NaN therefore lasts only until the next input.
    switch (operation) {
        case TOVN_ELTWISEMETHOD_SUM:
            return f([](float a, float b) { return a + b; });
        case TOVN_ELTWISEMETHOD_MAX:
            return f([](float a, float b) { return a > b ? a : b; });
        case kEltwiseMin:
            return f([](float a, float b) { return a < b ? a : b; });
        case kEltwiseDifference:
            return f([](float a, float b) { return a - b; });
        case kEltwiseQuotient:
            return f([](float a, float b) { return a / b; });
        default:
            return f([](float a, float b) { return a * b; });
    }
}

/// Of an input with one pixel each value belongs to a whole channel, but of the first image only.
template <class T>
bool perChannel(const Tensor<T>& in) {
    return in.h == 1 && in.w == 1;
}

/// out = f(out, in)
template <class F>
NetStatus fold(const Tensor<float>& in, const Tensor<float>& out, F f) {
    if (!in) return NetStatus::invalid;
    // This test comes before the size check, so an input of one pixel takes the per-channel path
    // even when the output has one pixel too.
    if (!perChannel(in)) {
        if (!sameSize(in, out)) return NetStatus::badShape;
        forChannels(out, [&](int n, int c) {
            const float* const from = in.planeAt(n, c);
            float* const to = out.planeAt(n, c);
            for (ptrdiff_t i = 0; i < out.volume; ++i) to[i] = f(to[i], from[i]);
        });
        return NetStatus::ok;
    }
    // On this path only planes of image 0 are written. The other images keep the values that
    // foldAll put there before the first fold.
    if (in.c != out.c) return NetStatus::badShape;
    for (int c = 0; c < out.c; ++c) {
        float* const to = out.planeAt(0, c);
        for (ptrdiff_t i = 0; i < out.volume; ++i) to[i] = f(to[i], *in.planeAt(0, c));
    }
    return NetStatus::ok;
}

bool repeatsChannels(const Tensor<float>& a, const Tensor<float>& b, const Tensor<float>& out) {
    // The tests for positive counts come first because the remainders would otherwise divide by
    // zero. With 2 and 4 channels and an output of 4 this holds; equal counts are left to the
    // ordinary fold.
    return a.c != b.c && a.c > 0 && b.c > 0 && out.c % a.c == 0 && out.c % b.c == 0;
}

/// Each channel of the input with fewer of them serves several output channels in a row.
template <class F>
NetStatus combineRepeated(const Tensor<float>& a, const Tensor<float>& b, const Tensor<float>& out, F f) {
    // Copies of the output's description with only the channel count replaced let sameSize compare
    // everything else.
    Tensor<float> sizeA = out, sizeB = out;
    sizeA.c = a.c, sizeB.c = b.c;
    if (!sameSize(a, sizeA) || !sameSize(b, sizeB)) return NetStatus::badShape;
    forChannels(out, [&](int n, int c) {
        // The quotient is the number of output channels that one input channel serves. With 6
        // output channels and a.c = 2 it is 3, so channels 0 to 2 read plane 0 of a and 3 to 5
        // read plane 1.
        const float* const x = a.planeAt(n, c / (out.c / a.c));
        const float* const y = b.planeAt(n, c / (out.c / b.c));
        float* const to = out.planeAt(n, c);
        for (ptrdiff_t i = 0; i < out.volume; ++i) to[i] = f(x[i], y[i]);
    });
    return NetStatus::ok;
}

template <class F>
NetStatus foldAll(TovN_Net_Stru* net, const EltwiseOp& op, const Tensor<float>& out, F f) {
    const auto first = tensor<float>(bottom(net, op));
    const uint32_t operation = op.operation;
    const bool factors = operation == TOVN_ELTWISEMETHOD_PROD || operation == kEltwiseProductToo ||
                         operation == kEltwiseQuotient;
    // Repeated channels are only looked for with two inputs, and only for products and quotients.
    // That path writes the output directly from both inputs and needs no start value.
    if (factors && op.bottoms.count == 2) {
        const auto second = tensor<float>(bottom(net, op, 1));
        if (!second) return NetStatus::invalid;
        if (repeatsChannels(first, second, out)) return combineRepeated(first, second, out, f);
    }
    uint32_t next = 0;
    // Order matters for these two, so the first input itself is the start value and folding begins
    // at input 1: out = in0, then out = out - in1 or out / in1.
    if (operation == kEltwiseDifference || operation == kEltwiseQuotient) {
        NN_TRY(copy(view(bottom(net, op)), view(top(net, op))));
        next = 1;
    } else {
        // The start value must leave the first input unchanged: 0 for a sum, the lowest finite
        // float for a maximum, the highest for a minimum and 1 for a product. Being finite, it
        // also limits the result: a single input of minus infinity gives -kMost as its maximum.
        constexpr float kMost = std::numeric_limits<float>::max();
        const float start = operation == TOVN_ELTWISEMETHOD_SUM   ? 0
                            : operation == TOVN_ELTWISEMETHOD_MAX ? -kMost
                            : operation == kEltwiseMin            ? kMost
                                                                  : 1;
        // All images are filled, including those that a per-channel input doesn't reach in fold.
        forChannels(out, [&](int n, int c) { std::fill_n(out.planeAt(n, c), out.volume, start); });
    }
    // An input that doesn't fit ends the loop with an error after earlier inputs have already gone
    // into the output, so its contents mean nothing then.
    for (; next < op.bottoms.count; ++next) NN_TRY(fold(tensor<float>(bottom(net, op, next)), out, f));
    return NetStatus::ok;
}

/// sums = start, then for each input its contribution to n elements of the output from (image, channel, i)
/// on.
template <class T>
void sumInputs(TovN_Net_Stru* net, const EltwiseOp& op, int image, int c, ptrdiff_t i, int n, int64_t* sums) {
    // A sum scales each input by its own multiplier. A product has a single multiplier for the
    // whole result, so it serves as the start value. With multiplier 100 and inputs that are 2 and
    // 5 above their zeros, sums goes 100, 200, 1000.
    const bool add = op.operation == TOVN_ELTWISEMETHOD_SUM;
    std::fill_n(sums, n, add ? 0 : op.multipliers[0]);
    for (uint32_t k = 0; k < op.bottoms.count; ++k) {
        const auto in = tensor<T>(bottom(net, op, k));
        const int32_t zero = zeroOf<T>(bottom(net, op, k));
        const T* const from = in.planeAt(image, c);
        // A sum has no per-channel case, because inputsFit demands inputs of the output's full
        // size for it.
        if (add) {
            for (int x = 0; x < n; ++x) sums[x] += product(from[i + x] - zero, op.multipliers[k]);
        } else if (!perChannel(in)) {
            // The zero point goes off before multiplying, since only the distance from it is
            // proportional to the real value.
            for (int x = 0; x < n; ++x) sums[x] = product(sums[x], from[i + x] - zero);
        } else if (image == 0) {
            for (int x = 0; x < n; ++x) sums[x] = product(sums[x], *from - zero);
        }
    }
}

/// Whether each input is of type T and as large as the output, or has one pixel where that is allowed.
template <class T>
bool inputsFit(TovN_Net_Stru* net, const EltwiseOp& op, const Tensor<T>& out) {
    // sumInputs indexes the multipliers by input without a check of its own, so more inputs than
    // the array has entries must be refused here.
    if (op.bottoms.count > std::size(op.multipliers)) return false;
    for (uint32_t k = 0; k < op.bottoms.count; ++k) {
        const auto in = tensor<T>(bottom(net, op, k));
        // The channel counts must agree because sumInputs reads a plane for each output channel.
        // The image count isn't compared, as such an input is read for image 0 only.
        const bool single = op.operation != TOVN_ELTWISEMETHOD_SUM && perChannel(in) && in.c == out.c;
        if (!in || !holds<T>(bottom(net, op, k)) || !(single || sameSize(in, out))) return false;
    }
    return true;
}

NetStatus wrongInputsOfAxpy() {
    return refuse("input number must equle 2 or 3 in Axpy op.", NetStatus::invalid);
}

/// f(n, c, factor) for each channel, factor being the first input's value for it.
template <class T, class F>
NetStatus scaleChannels(const Tensor<T>& a, const Tensor<T>& out, F f) {
    // The factor of channel c is the value c places after the start of image n, so the first input
    // must hold its channels' values next to each other.
    if (!a || a.n != out.n || a.c != out.c) return NetStatus::badShape;
    forChannels(out, [&](int n, int c) { f(n, c, a.data[n * a.item + c]); });
    return NetStatus::ok;
}

}  // namespace

NetStatus eltwise(TovN_Net_Stru* net, EltwiseOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    // Without this check withOperation would treat an unknown operation as a product.
    if (op.operation >= kEltwiseMethods) return NetStatus::unsupported;
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    const uint32_t inputs = op.bottoms.count, operation = op.operation;
    const bool ordered = operation == kEltwiseDifference || operation == kEltwiseQuotient;
    // foldAll would go on to subtract or divide by further inputs; exactly two are accepted.
    if (ordered && inputs != 2) return NetStatus::unsupported;

    // The generic lambda is instantiated for each operation's function. The returns inside it only
    // leave the lambda, and NN_TRY hands a failure on to the caller.
    NN_TRY(withOperation(operation, [&](auto f) {
        // A single input with constants is combined with one constant per channel, k[c], and
        // bypasses the fold.
        if (!ordered && inputs == 1 && op.consts.count > 0) {
            const float* const k = constantData<float>(net, op);
            if (!k) return NetStatus::invalid;
            return forElements(in, out, [&](float x, int c) { return f(x, k[c]); });
        }
        // A product reaches this point with one input only if it has no constants. Sums, maxima
        // and minima of one input are allowed and go through the fold.
        if ((operation == TOVN_ELTWISEMETHOD_PROD || operation == kEltwiseProductToo) && inputs < 2) {
            return refuse("Unsupported input number less than 2.", NetStatus::unsupported);
        }
        return foldAll(net, op, out, f);
    }));
    // The activation has to wait until all inputs are folded in, or it would change intermediate
    // results.
    return activate(net, op, out);
}

NetStatus eltwiseQuant(TovN_Net_Stru* net, EltwiseOp& op) {
    const TovN_Blob_Stru* const outBlob = top(net, op);
    // The element argument is there for its type: the body is compiled for each integer type, and
    // decltype recovers it as T.
    return forIntegers(bottom(net, op), outBlob, NetStatus::invalid, [&](auto element) {
        using T = decltype(element);
        if (op.operation != TOVN_ELTWISEMETHOD_SUM && op.operation != TOVN_ELTWISEMETHOD_PROD &&
            op.operation != kEltwiseProductToo) {
            return NetStatus::unsupported;
        }
        const auto out = tensor<T>(outBlob);
        // This must come before the loops, since sumInputs checks neither types nor sizes.
        if (!inputsFit(net, op, out)) return NetStatus::badShape;
        // Wide sums for a whole plane would need a large buffer, so the work goes in strips that
        // fit on the stack.
        constexpr int kStrip = 128;
        int64_t sums[kStrip];
        for (int n = 0; n < out.n; ++n) {
            for (int c = 0; c < out.c; ++c) {
                for (ptrdiff_t i = 0; i < out.volume; i += kStrip) {
                    // The last strip may be shorter: a volume of 300 gives widths of 128, 128 and
                    // 44.
                    const int width = static_cast<int>(std::min<ptrdiff_t>(kStrip, out.volume - i));
                    sumInputs<T>(net, op, n, c, i, width, sums);
                    T* const to = out.planeAt(n, c) + i;
                    for (int x = 0; x < width; ++x) {
                        // The output's zero point is in output steps, so it's added after the
                        // shift has scaled the sum down. Saturation comes last to catch what the
                        // zero point pushes out of range.
                        to[x] = saturate<T>(roundedShift(sums[x], op.shift) + outBlob->zero_point);
                    }
                }
            }
        }
        return NetStatus::ok;
    });
}

// Computes a * x + y, with one a for each channel of each image. The inputs come in the order a,
// x, y, and y may be left out.
NetStatus axpy(TovN_Net_Stru* net, AxpyOp& op) {
    if (op.bottoms.count != 2 && op.bottoms.count != 3) return wrongInputsOfAxpy();
    if (!holds<float>(bottom(net, op)) || !holds<float>(bottom(net, op, 1))) return kSkipped;
    const auto x = tensor<float>(bottom(net, op, 1)), y = tensor<float>(bottom(net, op, 2)),
               out = tensor<float>(top(net, op));
    const bool add = op.bottoms.count == 3;
    if (!x || !sameSize(x, out) || (add && !(y && sameSize(y, out)))) return NetStatus::badShape;
    NN_TRY(scaleChannels(tensor<float>(bottom(net, op)), out, [&](int n, int c, float a) {
        const float *const xs = x.planeAt(n, c), *const ys = add ? y.planeAt(n, c) : nullptr;
        float* const to = out.planeAt(n, c);
        // Without a third input ys is null, and the condition keeps it from being read.
        for (ptrdiff_t i = 0; i < out.volume; ++i) to[i] = add ? a * xs[i] + ys[i] : a * xs[i];
    }));
    return activate(net, op, out);
}

NetStatus axpyQuant(TovN_Net_Stru* net, AxpyOp& op) {
    if (op.bottoms.count != 2 && op.bottoms.count != 3) return wrongInputsOfAxpy();
    const TovN_Blob_Stru *const aBlob = bottom(net, op), *const xBlob = bottom(net, op, 1),
                                *const yBlob = bottom(net, op, 2), *const outBlob = top(net, op);
    if (!holds<uint8_t>(aBlob) || !holds<uint8_t>(xBlob)) return kSkipped;
    const auto x = tensor<uint8_t>(xBlob), y = tensor<uint8_t>(yBlob), out = tensor<uint8_t>(outBlob);
    const bool add = op.bottoms.count == 3;
    if (!holds<uint8_t>(outBlob) || !x || !sameSize(x, out) || (add && !(y && sameSize(y, out)))) {
        return NetStatus::badShape;
    }
    const int zeroA = zeroOf<uint8_t>(aBlob), zeroX = zeroOf<uint8_t>(xBlob);
    const int zeroY = add ? zeroOf<uint8_t>(yBlob) : 0;
    return scaleChannels(tensor<uint8_t>(aBlob), out, [&](int n, int c, int a) {
        const uint8_t *const xs = x.planeAt(n, c), *const ys = add ? y.planeAt(n, c) : nullptr;
        uint8_t* const to = out.planeAt(n, c);
        for (ptrdiff_t i = 0; i < out.volume; ++i) {
            // The product of two 8-bit differences fits in an int, at most 255 * 255 = 65025, but
            // times the multiplier it may not, so it's widened first. Both summands share one
            // shift, so the two multipliers must be on the same scale.
            int64_t sum = int64_t{(xs[i] - zeroX) * (a - zeroA)} * op.multiplier;
            if (add) sum += int64_t{ys[i] - zeroY} * op.multiplier2;
            to[i] = saturate<uint8_t>(roundedShift(sum, op.shift) + outBlob->zero_point);
        }
    });
}

NetStatus equalSelect(TovN_Net_Stru* net, EqualSelectOp& op) {
    if (!holds<float>(bottom(net, op)) || !holds<float>(bottom(net, op, 1))) return NetStatus::badShape;
    const auto a = tensor<float>(bottom(net, op)), b = tensor<float>(bottom(net, op, 1)),
               out = tensor<float>(top(net, op));
    if (!b || !sameSize(a, out) || !sameSize(b, out)) return NetStatus::badShape;
    forChannels(out, [&](int n, int c) {
        const float *const x = a.planeAt(n, c), *const y = b.planeAt(n, c);
        float* const to = out.planeAt(n, c);
        // Where the inputs differ the output is 0. A NaN equals nothing, itself included, so it
        // gives 0 as well.
        for (ptrdiff_t i = 0; i < out.volume; ++i) to[i] = x[i] == y[i] ? x[i] : 0;
    });
    return NetStatus::ok;
}

}  // namespace tov::nn::portable
