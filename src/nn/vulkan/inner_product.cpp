/*
 * Runs a fully connected layer as a convolution that makes a single pixel. `prepare` reshapes the
 * flat weights to the input's width and height and rearranges them, and `bind` later checks sizes,
 * uploads the constants and records one pass. The optional bias follows the same path as a vector.
 */
#include "nn/vulkan/constants.h"

namespace tov::nn::vulkan {
namespace {

/// A convolution whose kernel is as large as the input's planes.
struct InnerProduct : Operator {
    using State = SinglePass;

    static NetStatus prepare(const Call& c) {
        const auto& op = c.record<InnerProductOp>();
        TovN_Blob_Stru& weights = *c.constant(0);
        const Planes in = planesOf(c.in());
        const int32_t plane = in.w * in.h;
        weights.dims[3] = in.w;
        weights.dims[2] = in.h;
        // For an input of 7 x 7 with 512 channels, 25088 weights for each output become 25088 / 49
        // = 512 channels. An empty plane gives 0 instead of a division by zero.
        weights.dims[1] = plane ? weights.dims[1] / plane : 0;
        NN_TRY(requirePlain(c, "Unsupported data layout in InnerProduct Op!"));
        NN_TRY(prepareWeights(c, weights, in.w, in.h));
        return op.bias_term ? prepareVector(c, c.constant(1)) : NetStatus::ok;
    }

    static NetStatus bind(const Call& c) {
        const auto& op = c.record<InnerProductOp>();
        const Planes in = planesOf(c.in()), out = planesOf(c.out());
        // The kernel covers the whole input, so there is exactly one position for it.
        if (out.w != 1 || out.h != 1 || op.activation > kRelu6) return NetStatus::invalid;
        // The bias is checked only when the operator has one.
        if (!holdsWeights(c, 0, in, out.c) || (op.bias_term && !holdsVector(c, 1, out.c))) {
            return NetStatus::badShape;
        }
        // Comes before the pass is recorded, as that names the objects of these constants.
        NN_TRY(uploadConstants(c, 1));
        return vulkan::record(c, c.state<State>().pass,
                              {"innerproduct",
                               words(in.w, in.h, 1, 1, 1, 1, op.bias_term, op.activation, 0, 0),
                               {{objectOf(c.in()), kRead},
                                {objectOf(c.out()), kWritten},
                                {constantObject(c, 0), kConstant},
                                {biasObject(c, op.bias_term != 0), kConstant}},
                               words(in, out),
                               workOf(out),
                               {1, 1, depthHint(out.c, 16)}});
    }
};

}  // namespace
}  // namespace tov::nn::vulkan

VULKAN_OPERATOR(InnerProduct, 0x257)
