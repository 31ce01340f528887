// Operators that normalise or rescale values.
#include <algorithm>
#include <cmath>
#include <limits>

#include "base/numeric.h"
#include "nn/graph/activation.h"
#include "nn/graph/requant.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

/// The value of `affine` and `affine_mode` that asks for a factor and an offset for each channel.
constexpr uint32_t kAffine = 4;

/// out = (in - mean) / deviation for n elements.
template <class Deviation>
void standardize(const float* in, ptrdiff_t n, float* out, Deviation deviation) {
    const float count = static_cast<float>(n);
    float sum = 0, squares = 0;
    for (ptrdiff_t i = 0; i < n; ++i) sum += in[i];
    const float mean = sum / count;
    for (ptrdiff_t i = 0; i < n; ++i) squares += (in[i] - mean) * (in[i] - mean);
    const float divisor = deviation(squares / count);
    for (ptrdiff_t i = 0; i < n; ++i) out[i] = (in[i] - mean) / divisor;
}

/// out = out factor + offset, both constants for each channel.
template <class Op>
NetStatus applyAffine(TovN_Net_Stru* net, const Op& op, const Tensor<float>& out) {
    const float* const factors = constantData<float>(net, op);
    const float* const offsets = constantData<float>(net, op, 1);
    if (!factors || !offsets) return NetStatus::invalid;
    return forElements(out, out, [&](float x, int c) { return x * factors[c] + offsets[c]; });
}

template <class T>
struct Blobs {
    const TovN_Blob_Stru *inBlob, *outBlob;
    Tensor<T> in, out;
    template <class Op>
    Blobs(TovN_Net_Stru* net, const Op& op)
        : inBlob(bottom(net, op)), outBlob(top(net, op)), in(tensor<T>(inBlob)), out(tensor<T>(outBlob)) {}
};

/// A channel of integers: mean and spread in its own units.
template <class T>
void standardize(const InstanceNormOp& op, const Blobs<T>& b, const T* in, T* out, const int32_t* slope) {
    const ptrdiff_t n = b.in.volume;
    int64_t sum = 0, squares = 0;
    for (ptrdiff_t i = 0; i < n; ++i) sum += in[i];
    const int64_t mean = div0<int64_t>(sum, n);
    for (ptrdiff_t i = 0; i < n; ++i) squares += (in[i] - mean) * (in[i] - mean);
    const float deviation = std::sqrt(op.epsilon / (b.inBlob->scale * b.inBlob->scale) +
                                      static_cast<float>(squares) / static_cast<float>(n));
    const int32_t factor = truncSat<int32_t>(1 / (b.outBlob->scale * deviation) * 65536);
    for (ptrdiff_t i = 0; i < n; ++i) {
        const int64_t scaled = (in[i] - mean) * factor;
        const int64_t value =
            slope && in[i] < mean ? roundedShift(product(scaled, *slope), 38) : roundedShift(scaled, 16);
        out[i] = saturate<T>(value + b.outBlob->zero_point);
    }
}

/// f(in, out) with the first channel's value at each position.
template <class T, class F>
void forPositions(const Tensor<T>& in, const Tensor<T>& out, F f) {
    for (int n = 0; n < in.n; ++n) {
        for (ptrdiff_t i = 0; i < in.volume; ++i) f(in.planeAt(n, 0) + i, out.planeAt(n, 0) + i);
    }
}

template <class In>
NetStatus normalizeAs(TovN_Net_Stru* net, const NormalizeOp& op) {
    return forElements(tensor<In>(bottom(net, op)), tensor<float>(top(net, op)),
                       [&](In x, int c) { return op.scale[c] * (static_cast<float>(x) - op.mean[c]); });
}

/// Only the Euclidean norm across channels is known.
NetStatus checkNorm(const NormalizeNNOp& op) {
    constexpr NetStatus kUnknownNorm = NetStatus::noDevice;
    return op.across_channels == 1 && op.p == 2 ? NetStatus::ok : kUnknownNorm;
}

bool tooManyChannels(const TovN_Blob_Stru* blob) { return blob->dims[1] > 4; }

}  // namespace

NetStatus instanceNorm(TovN_Net_Stru* net, InstanceNormOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    const Blobs<float> b(net, op);
    if (!sameSize(b.in, b.out)) return NetStatus::badShape;
    forChannels(b.in, [&](int n, int c) {
        standardize(b.in.planeAt(n, c), b.in.volume, b.out.planeAt(n, c), [&](float variance) {
            return static_cast<float>(std::sqrt(static_cast<double>(op.epsilon + variance)));
        });
    });
    if (op.affine == kAffine) NN_TRY(applyAffine(net, op, b.out));
    return activate(net, op, b.out);
}

NetStatus instanceNormQuant(TovN_Net_Stru* net, InstanceNormOp& op) {
    return forIntegers(bottom(net, op), top(net, op), NetStatus::invalid, [&](auto element) {
        using T = decltype(element);
        const Blobs<T> b(net, op);
        if (!sameSize(b.in, b.out)) return NetStatus::badShape;
        const int32_t* const slopes = op.activation == kPrelu ? constantData<int32_t>(net, op, 2) : nullptr;
        if (op.activation == kPrelu && !slopes) return NetStatus::invalid;
        forChannels(b.in, [&](int n, int c) {
            standardize(op, b, b.in.planeAt(n, c), b.out.planeAt(n, c), slopes ? slopes + c : nullptr);
        });
        return NetStatus::ok;
    });
}

NetStatus groupNorm(TovN_Net_Stru* net, GroupNormOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    const Blobs<float> b(net, op);
    if (!sameSize(b.in, b.out)) return NetStatus::badShape;
    if (op.num_groups < 1 || op.num_groups > static_cast<uint32_t>(b.in.c)) return NetStatus::invalid;
    const ptrdiff_t size = b.in.item / op.num_groups;
    for (int n = 0; n < b.in.n; ++n) {
        for (uint32_t g = 0; g < op.num_groups; ++g) {
            standardize(b.in.planeAt(n, 0) + g * size, size, b.out.planeAt(n, 0) + g * size,
                        [&](float variance) {
                            return static_cast<float>(std::sqrt(double{op.eps} + double{variance}));
                        });
        }
    }
    if (op.affine_mode == kAffine) NN_TRY(applyAffine(net, op, b.out));
    return activate(net, op, b.out);
}

NetStatus lrn(TovN_Net_Stru* net, LRNOp& op) {
    if (!holds<float>(bottom(net, op)) || op.region > 1) return NetStatus::invalid;
    const Blobs<float> b(net, op);
    if (op.region == 1) {
        return forElements(b.in, b.out,
                           [&](float x, int) { return x * std::pow(x * x * op.alpha + op.k, -op.beta); });
    }
    if (!sameSize(b.in, b.out)) return NetStatus::badShape;
    const int channels = b.in.c;
    const int64_t reach = std::max(int64_t{op.local_size} - 1, int64_t{0}) / 2;
    const float factor = op.alpha / static_cast<float>(op.local_size);
    forPositions(b.in, b.out, [&](const float* in, float* out) {
        for (int c = 0; c < channels; ++c) {
            float sum = 0;
            const int64_t last = std::min<int64_t>(c + reach, channels - 1);
            for (int64_t i = std::max<int64_t>(c - reach, 0); i <= last; ++i) {
                sum += in[i * b.in.volume] * in[i * b.in.volume];
            }
            out[c * b.out.volume] = in[c * b.in.volume] * std::pow(op.k + factor * sum, -op.beta);
        }
    });
    return NetStatus::ok;
}

NetStatus normalize(TovN_Net_Stru* net, NormalizeOp& op) {
    const TovN_Blob_Stru* const in = bottom(net, op);
    if (tooManyChannels(in)) return NetStatus::invalid;
    if (holds<float>(in)) return normalizeAs<float>(net, op);
    return holds<uint8_t>(in) ? normalizeAs<uint8_t>(net, op) : kSkipped;
}

NetStatus unnormalize(TovN_Net_Stru* net, UnnormalizeOp& op) {
    if (tooManyChannels(bottom(net, op))) return NetStatus::invalid;
    if (!holds<float>(bottom(net, op))) return kSkipped;
    const Blobs<float> b(net, op);
    return forElements(b.in, b.out, [&](float x, int c) { return x * op.scale[c] + op.mean[c]; });
}

NetStatus normalizeNN(TovN_Net_Stru* net, NormalizeNNOp& op) {
    if (!holds<float>(bottom(net, op))) return NetStatus::invalid;
    NN_TRY(checkNorm(op));
    const Blobs<float> b(net, op);
    if (!sameSize(b.in, b.out)) return NetStatus::badShape;
    const ptrdiff_t step = b.in.volume, end = b.in.item;
    forPositions(b.in, b.out, [&](const float* in, float* out) {
        float sum = 0;
        for (ptrdiff_t i = 0; i < end; i += step) sum += in[i] * in[i];
        const float norm = std::sqrt(sum), divisor = norm > op.epsilon ? norm : op.epsilon;
        for (ptrdiff_t i = 0; i < end; i += step) out[i] = in[i] / divisor;
    });
    return NetStatus::ok;
}

NetStatus normalizeNNQuant(TovN_Net_Stru* net, NormalizeNNOp& op) {
    const Blobs<uint8_t> b(net, op);
    if (!holds<uint8_t>(b.inBlob) || !holds<uint8_t>(b.outBlob)) return NetStatus::invalid;
    NN_TRY(checkNorm(op));
    if (!sameSize(b.in, b.out)) return NetStatus::badShape;
    const int zero = zeroOf<uint8_t>(b.inBlob);
    const ptrdiff_t step = b.in.volume, end = b.in.item;
    forPositions(b.in, b.out, [&](const uint8_t* in, uint8_t* out) {
        int64_t sum = 0;
        for (ptrdiff_t i = 0; i < end; i += step) sum += (in[i] - zero) * (in[i] - zero);
        const double norm = std::sqrt(static_cast<double>(sum)) * b.outBlob->scale;
        const int64_t factor = truncSat<int32_t>(1024 / (norm > op.epsilon ? norm : op.epsilon));
        for (ptrdiff_t i = 0; i < end; i += step) {
            out[i] = saturate<uint8_t>(((in[i] - zero) * factor >> 10) + b.outBlob->zero_point);
        }
    });
    return NetStatus::ok;
}

NetStatus maxSelectNorm(TovN_Net_Stru* net, MaxSelectNormOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    const Blobs<float> b(net, op);
    if (!sameSize(b.in, b.out)) return NetStatus::badShape;
    const ptrdiff_t step = b.in.volume, end = b.in.item;
    forPositions(b.in, b.out, [&](const float* in, float* out) {
        float most = std::numeric_limits<float>::lowest(), sum = 0;
        for (ptrdiff_t i = 0; i < end; i += step) most = std::max(most, in[i]);
        for (ptrdiff_t i = 0; i < end; i += step) {
            const float share = in[i] / (most + op.epsilon);
            out[i] = share <= op.threshold ? 0 : share;
            sum += out[i];
        }
        for (ptrdiff_t i = 0; i < end; i += step) out[i] /= sum + op.epsilon;
    });
    return NetStatus::ok;
}

}  // namespace tov::nn::portable
