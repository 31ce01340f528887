/*
 * Swaps an operator for others that compute the same result, appended to the graph one after
 * another. replaceForVulkan picks the recipe by the operator's name, and 0 tells the caller that
 * nothing was put in its place. The recipes build on add, which appends one operator, fills its
 * record and works out its sizes at once, because the next step reads the channel count from its
 * input's dims. The result is the tensor of the last operator appended.
 */
#include "tools/make_model/vulkan_ops.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "nn/graph/activation.h"
#include "nn/registry.h"

namespace tov::nn {
namespace {

constexpr uint32_t kConv = 2, kSoftmax = 6, kEltwise = 15, kScale = 25, kPerChannel = 2;

/// The same number for each channel.
Constant each(int32_t channels, float value) {
    Constant c =
        Constant::floats({channels, 1, 1, 1, 1}, std::vector<float>(static_cast<size_t>(channels), value));
    c.layout = kPerChannel;
    return c;
}

template <class Op, class F>
uint32_t add(GraphWriter& w, uint32_t type, const std::vector<uint32_t>& inputs,
             const std::vector<Constant>& constants, F set) {
    // The record is filled before inferShape, since fields such as stride and padding decide the
    // sizes.
    const uint32_t op = w.op(type, inputs, constants);
    set(w.record<Op>(op));
    inferShape(w, op);
    return w.top(op);
}

// Computes in * factor + offset and then the activation; `in` must have its sizes already.
uint32_t scale(GraphWriter& w, uint32_t in, float factor, float offset, uint32_t activation) {
    const int32_t channels = w.tensor(in).dims[1];
    return add<ScaleOp>(w, kScale, {in}, {each(channels, factor), each(channels, offset)},
                        [&](ScaleOp& op) { op.activation = activation; });
}

/// x min(max(x + 3, 0), 6) / 6
uint32_t hardSwish(GraphWriter& w, uint32_t in) {
    // For x = 1 the gate is min(max(4, 0), 6) = 4, the product 4 and the result 4 / 6.
    const uint32_t gate = scale(w, in, 1, 3, kRelu6);
    const uint32_t product =
        add<EltwiseOp>(w, kEltwise, {in, gate}, {}, [](EltwiseOp& op) { op.operation = 0; });
    return scale(w, product, 1.0f / 6, 0, kNoActivation);
}

/// Each channel by itself, one pixel at a time.
uint32_t copyPixels(GraphWriter& w, uint32_t in, uint32_t stride, int32_t padRight) {
    const int32_t channels = w.tensor(in).dims[1];
    // With as many groups as channels and a single weight of 1, the convolution changes no value;
    // only padding and stride alter the width.
    return add<ConvOp>(w, kConv, {in}, {each(channels, 1)}, [&](ConvOp& op) {
        op.num_output = op.group = static_cast<uint32_t>(channels);
        op.stride_w = stride;
        op.pad_right = padRight;
    });
}

/// 1 / (1 + exp(-x)) is the first of two numbers' softmax if the second is 0. For planes of one pixel: a
/// border makes the second one.
uint32_t sigmoid(GraphWriter& w, uint32_t in) {
    if (w.tensor(in).dims[2] != 1 || w.tensor(in).dims[3] != 1) return 0;
    // The row (x) becomes (x, 0), and softmax along the width gives e^x / (e^x + 1) first. Stride
    // 2 then keeps just that column.
    const uint32_t pair = copyPixels(w, in, 1, 1);
    const uint32_t parts = add<SoftmaxOp>(w, kSoftmax, {pair}, {}, [](SoftmaxOp& op) { op.axis = 3; });
    return copyPixels(w, parts, 2, 0);
}

/// Kernels have inputs before outputs.
uint32_t squares(GraphWriter& w, uint32_t in, const std::vector<Constant>& constants) {
    const Constant& kernel = constants.at(0);
    const int32_t ins = kernel.dims[0], outs = kernel.dims[1];
    // Other kernel sizes, or a missing bias, are turned down before anything is appended.
    if (kernel.dims[2] != 2 || kernel.dims[3] != 2 || constants.size() != 2) return 0;
    const auto value = [](const Constant& c, int32_t i) {
        float v;
        std::memcpy(&v, c.bytes.data() + static_cast<size_t>(i) * sizeof v, sizeof v);
        return v;
    };
    std::vector<float> weights, bias;
    for (int32_t o = 0; o < 4 * outs; ++o) {
        // Reorders the weights to outputs before inputs. With outs = 3, i = 2 and o = 5 the index
        // is 2 * 12 + 5 = 29: input 2, channel 1, pixel (1, 0).
        for (int32_t i = 0; i < ins; ++i) weights.push_back(value(kernel, i * outs * 4 + o));
        // The four pixels of a square share their channel's bias.
        bias.push_back(value(constants[1], o / 4));
    }
    return add<ConvOp>(
        w, kConv, {in},
        {Constant::floats({4 * outs, ins, 1, 1, 1}, weights), Constant::floats({4 * outs, 1, 1, 1, 1}, bias)},
        [&](ConvOp& op) {
            op.num_output = static_cast<uint32_t>(4 * outs);
            op.bias_term = 1;
        });
}

}  // namespace

uint32_t replaceForVulkan(GraphWriter& writer, const std::string& op, const std::vector<uint32_t>& inputs,
                          const std::vector<Constant>& constants) {
    if (op == "HardSwish") return hardSwish(writer, inputs.at(0));
    if (op == "Sigmoid") return sigmoid(writer, inputs.at(0));
    if (op == "DeConv") return squares(writer, inputs.at(0), constants);
    return 0;
}

void inferShape(GraphWriter& writer, uint32_t op) {
    // A failure ends the program, so callers can read the sizes without a check.
    if (classOf<TovN_Op_Stru_VTable>(writer.net(), op)->compute_dims(writer.net(), op) == NetStatus::ok)
        return;
    std::fprintf(stderr, "graph: sizes don't fit\n");
    std::exit(1);
}

}  // namespace tov::nn
