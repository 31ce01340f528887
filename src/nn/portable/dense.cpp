// Operators built on dot products.
#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "nn/graph/activation.h"
#include "nn/graph/requant.h"
#include "nn/graph/scratch.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

/// sums[r] = the dot product of x with row r of a matrix, for a few rows at a time: each sum waits for its
/// own last addition only.
constexpr int kRows = 8;

void multiplyRows(const float* rows, ptrdiff_t n, const float* x, int count, float* sums) {
    if (count < kRows) {
        for (int r = 0; r < count; ++r) {
            sums[r] = 0;
            for (ptrdiff_t k = 0; k < n; ++k) sums[r] += x[k] * rows[r * n + k];
        }
        return;
    }
    float sum[kRows] = {};
    for (ptrdiff_t k = 0; k < n; ++k) {
        for (int r = 0; r < kRows; ++r) sum[r] += x[k] * rows[r * n + k];
    }
    std::copy_n(sum, kRows, sums);
}

float logistic(float x) { return static_cast<float>(1 / (std::exp(-double{x}) + 1)); }
float hyperbolic(float x) { return static_cast<float>(std::tanh(double{x})); }

/// The four gates of an LSTM in the order of its constants: input weights, recurrent weights, biases.
struct Gates {
    static constexpr int kCount = 4;
    const float *input[kCount], *recurrent[kCount], *bias[kCount];

    bool read(TovN_Net_Stru* net, const LSTMOp& op, int64_t inputs, int64_t units) {
        for (uint32_t i = 0; i < kCount; ++i) {
            input[i] = constantData<float>(net, op, i, units * inputs);
            recurrent[i] = constantData<float>(net, op, kCount + i, units * units);
            bias[i] = constantData<float>(net, op, 2 * kCount + i, units);
            if (!input[i] || !recurrent[i] || !bias[i]) return false;
        }
        return true;
    }
    float sum(int gate, int unit, const float* x, int inputs, const float* hidden, int units) const {
        float total = bias[gate][unit];
        for (int k = 0; k < inputs; ++k) total += x[k] * input[gate][ptrdiff_t{unit} * inputs + k];
        for (int m = 0; m < units; ++m) total += hidden[m] * recurrent[gate][ptrdiff_t{unit} * units + m];
        return total;
    }
};

}  // namespace

NetStatus innerProduct(TovN_Net_Stru* net, InnerProductOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    const float* const weights = constantData<float>(net, op, 0, out.item * in.item);
    const float* const bias = op.bias_term ? constantData<float>(net, op, 1, out.item) : nullptr;
    if (!weights || (op.bias_term && !bias)) return NetStatus::invalid;
    if (in.n != out.n || out.item != op.num_output) return NetStatus::badShape;
    for (int n = 0; n < in.n; ++n) {
        float* const to = out.planeAt(n, 0);
        for (ptrdiff_t o = 0; o < out.item; o += kRows) {
            const int rows = static_cast<int>(std::min<ptrdiff_t>(kRows, out.item - o));
            multiplyRows(weights + o * in.item, in.item, in.planeAt(n, 0), rows, to + o);
        }
        for (ptrdiff_t o = 0; o < out.item && bias; ++o) to[o] += bias[o];
    }
    return activate(net, op, out);
}

NetStatus innerProductQuant(TovN_Net_Stru* net, InnerProductOp& op) {
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    if (!holds<uint8_t>(inBlob)) return kSkipped;
    const auto in = tensor<uint8_t>(inBlob), out = tensor<uint8_t>(outBlob);
    const uint8_t* const weights = constantData<uint8_t>(net, op, 0, out.item * in.item);
    const int32_t* const bias = op.bias_term ? constantData<int32_t>(net, op, 1, out.item) : nullptr;
    if (!weights || (op.bias_term && !bias) || !holds<uint8_t>(outBlob)) return NetStatus::invalid;
    if (in.n != out.n || out.item != op.num_output) return NetStatus::badShape;
    const int zeroIn = zeroOf<uint8_t>(inBlob), zeroWeight = zeroOf<uint8_t>(constant(net, op));
    for (int n = 0; n < in.n; ++n) {
        const uint8_t* const x = in.planeAt(n, 0);
        for (ptrdiff_t o = 0; o < out.item; ++o) {
            int64_t sum = bias ? bias[o] : 0;
            const uint8_t* const row = weights + o * in.item;
            for (ptrdiff_t k = 0; k < in.item; ++k) sum += (row[k] - zeroWeight) * (x[k] - zeroIn);
            out.planeAt(n, 0)[o] = requant<uint8_t>(sum, op.multiplier, op.shift, zeroOf<uint8_t>(outBlob));
        }
    }
    return NetStatus::ok;
}

NetStatus matMul(TovN_Net_Stru* net, MatMulOp& op) {
    if (!holds<float>(bottom(net, op)) || bottom(net, op)->layout != TOVN_LAYOUT_NCHW)
        return NetStatus::invalid;
    const auto a = tensor<float>(bottom(net, op)), b = tensor<float>(bottom(net, op, 1)),
               out = tensor<float>(top(net, op));
    if (!b || a.n != b.n || a.c != b.c || a.w != b.h || a.n != out.n || a.c != out.c || out.h != a.h ||
        out.w != b.w) {
        return NetStatus::badShape;
    }
    forChannels(out, [&](int n, int c) {
        for (int i = 0; i < a.h; ++i) {
            float* const row = &out.at(n, c, i, 0);
            std::fill_n(row, out.w, 0.0f);
            for (int j = 0; j < a.w; ++j) {
                const float factor = a.at(n, c, i, j);
                const float* const from = &b.at(n, c, j, 0);
                for (int k = 0; k < out.w; ++k) row[k] += factor * from[k];
            }
        }
    });
    return NetStatus::ok;
}

NetStatus lstm(TovN_Net_Stru* net, LSTMOp& op) {
    if (!holds<float>(bottom(net, op))) return NetStatus::invalid;
    const auto in = tensor<float>(bottom(net, op)), out = tensor<float>(top(net, op));
    Gates gates;
    if (!gates.read(net, op, in.w, out.w)) return NetStatus::invalid;
    if (out.h != in.h || out.w != op.hidden_size || in.n < 1 || in.c < 1) return NetStatus::badShape;
    const int units = out.w;
    const auto start = Buf<float>::zeroed(2 * int64_t{units}, scratch(net));
    if (!start) return NetStatus::noMemory;
    const float* hidden = start.data();
    float* const cell = start.data() + units;
    for (int t = 0; t < in.h; ++t) {
        const float* const x = &in.at(0, 0, t, 0);
        float* const to = &out.at(0, 0, t, 0);
        for (int j = 0; j < units; ++j) {
            float gate[Gates::kCount];
            for (int g = 0; g < Gates::kCount; ++g) gate[g] = gates.sum(g, j, x, in.w, hidden, units);
            cell[j] = cell[j] * logistic(gate[1]) + logistic(gate[0]) * hyperbolic(gate[2]);
            to[j] = hyperbolic(cell[j]) * logistic(gate[3]);
        }
        hidden = to;
    }
    return NetStatus::ok;
}

}  // namespace tov::nn::portable
