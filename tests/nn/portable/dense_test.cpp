/*
 * Checks the operators built on matrix products: the fully connected layer in floats and bytes,
 * the product of paired matrices, and an LSTM. Expected values are either worked out by hand or
 * recomputed with plain loops from the same random inputs. The fully connected float test demands
 * identical bits and so depends on the order of additions; the LSTM is recomputed in double and
 * compared with a tolerance.
 */
#include <cmath>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using Floats = std::vector<float>;

TEST(InnerProduct, AddsUpInOrder) {
    // Rows of the matrix are taken eight at a time, and the rest alone.
    constexpr int kInputs = 30, kOutputs = 11;
    // An image flattens to 5 * 2 * 3 = 30 values, which must equal kInputs.
    const Dims in{2, 5, 2, 3};
    const auto x = noise<float>(in.count(), -1, 1), w = noise<float>(kInputs * kOutputs, -1, 1, 2),
               bias = noise<float>(kOutputs, -1, 1, 3);
    // The bias tensor is present in both rounds, so the unbiased one also shows that bias_term
    // decides whether it counts.
    for (const bool biased : {false, true}) {
        OneOperator<InnerProductOp> net;
        net.op.num_output = kOutputs;
        net.op.bias_term = biased;
        net.op.activation = 1;
        net.input(in, x);
        net.constant({kOutputs, kInputs}, w);
        net.constant({1, kOutputs}, bias);
        net.output<float>({2, kOutputs});
        ASSERT_EQ(net.run(14), NetStatus::ok);
        const auto result = net.result<float>();
        for (size_t i = 0; i < result.size(); ++i) {
            const size_t n = i / kOutputs, o = i % kOutputs;
            float sum = 0;
            // Products are added in input order and the bias last; another order could change the
            // final bits.
            for (size_t k = 0; k < kInputs; ++k) sum += x[n * kInputs + k] * w[o * kInputs + k];
            if (biased) sum += bias[o];
            ASSERT_EQ(result[i], std::max(sum, 0.0f)) << i;
        }
    }
}

TEST(InnerProduct, OfBytes) {
    OneOperator<InnerProductOp> net;
    net.op.num_output = 2, net.op.bias_term = 1;
    net.op.multiplier = 8, net.op.shift = 4;  // halves
    net.input<uint8_t>({1, 2}, {12, 13}).zero_point = 10;
    net.constant<uint8_t>({2, 2}, {6, 6, 4, 0}).zero_point = 5;
    net.constant<int32_t>({1, 2}, {-2, 0});
    net.output<uint8_t>({1, 2}).zero_point = 20;
    ASSERT_EQ(net.run(15), NetStatus::ok);
    // The first row gives 2 * 1 + 3 * 1 - 2 = 3, and (24 + 8) >> 4 = 2, hence 22. The second gives
    // -2 - 15 = -17, and (-136 + 8) >> 4 = -8, hence 12. Both are ties, and both go up.
    EXPECT_EQ(net.result<uint8_t>(), (std::vector<uint8_t>{22, 12}));
}

TEST(MatMul, MultipliesEachPair) {
    OneOperator<MatMulOp> net;
    net.input<float>({1, 2, 2, 3}, {1, 2, 3, 4, 5, 6, 1, 0, 0, 0, 1, 0});
    net.input<float>({1, 2, 3, 2}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12});
    net.output<float>({1, 2, 2, 2});
    ASSERT_EQ(net.run(731), NetStatus::ok);
    EXPECT_EQ(net.result<float>(), (Floats{22, 28, 49, 64, 7, 8, 9, 10}));

    // Three columns on the left can't meet two rows on the right.
    OneOperator<MatMulOp> uneven;
    uneven.input<float>({1, 1, 2, 3}, Floats(6));
    uneven.input<float>({1, 1, 2, 2}, Floats(4));
    uneven.output<float>({1, 1, 2, 2});
    EXPECT_EQ(uneven.run(731), NetStatus::badShape);
}

TEST(Lstm, CarriesItsStateThroughTheSequence) {
    constexpr int kSteps = 4, kInputs = 3, kUnits = 2;
    const auto x = noise<float>(kSteps * kInputs, -2, 2);
    std::vector<Floats> constants;
    OneOperator<LSTMOp> net;
    net.op.hidden_size = kUnits;
    net.input({1, 1, kSteps, kInputs}, x);
    // The order of the constants matters: four matrices for the inputs, four for the previous
    // hidden state, then four bias columns. Within each four, the loop below reads entry 0 as the
    // input gate, 1 as the forget gate, 2 as the candidate and 3 as the output gate.
    for (uint32_t i = 0; i < 12; ++i) {
        const int columns = i < 4 ? kInputs : i < 8 ? kUnits : 1;
        constants.push_back(noise<float>(kUnits * columns, -1, 1, i + 2));
        net.constant({kUnits, columns}, constants.back());
    }
    net.output<float>({1, 1, kSteps, kUnits});
    ASSERT_EQ(net.run(672), NetStatus::ok);
    const auto result = net.result<float>();

    const auto logistic = [](double v) { return 1 / (1 + std::exp(-v)); };
    std::array<double, kUnits> hidden{}, cell{};
    for (size_t t = 0; t < kSteps; ++t) {
        // The units of a step must see the hidden state of the step before. Without this copy,
        // unit 1 would read the value just written for unit 0.
        const auto before = hidden;
        for (size_t j = 0; j < kUnits; ++j) {
            double gate[4];
            for (size_t g = 0; g < 4; ++g) {
                gate[g] = constants[8 + g][j];
                for (size_t k = 0; k < kInputs; ++k)
                    gate[g] += constants[g][j * kInputs + k] * x[t * kInputs + k];
                for (size_t k = 0; k < kUnits; ++k) gate[g] += constants[4 + g][j * kUnits + k] * before[k];
            }
            // The old cell is scaled by the forget gate before the gated candidate is added, and
            // the hidden state is taken from the new cell.
            cell[j] = cell[j] * logistic(gate[1]) + logistic(gate[0]) * std::tanh(gate[2]);
            hidden[j] = std::tanh(cell[j]) * logistic(gate[3]);
            EXPECT_NEAR(result[t * kUnits + j], hidden[j], 1e-6) << t;
        }
    }
}

}  // namespace
}  // namespace tov::nn
