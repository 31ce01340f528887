// Convolutions over planes. Their kernels are named after their geometry; one exists for each that the
// programs know. Borders are written before, except for four depthwise kernels that do without.
#include <cstdio>

#include "nn/graph/lists.h"
#include "nn/opencl/constants.h"
#include "nn/opencl/padding.h"

namespace tov::nn::opencl {
namespace {

#pragma pack(push, 1)
// plan() and bind() leave their choices here for reshape(), which has to check that they still
// hold for the new sizes.
struct ConvState : BorderedState {
    uint32_t ownPads;    ///< the kernel knows the border
    uint32_t coversAll;  ///< run time: the window is as large as the plane
    // Fills the record up to the 404 bytes that the assertion demands. A new field has to take its
    // room from here.
    uint8_t unused[120];
};
static_assert(sizeof(ConvState) == 404);

/// For weights that another operator computes.
struct ConvWeightInputState : TovN_OpEnv_Stru {
    Stage stage, borderStage, weightStage;
    TovN_Blob_Stru borderBlob;
    int32_t borderNode;
    uint32_t bordered;
    TovN_Blob_Stru weights;  ///< as kernels read them; the object is the operator's own
    int32_t unused0;
    uint32_t ownPads;
    Fused fused;
    uint8_t unused1[128];
    Border border() { return {&borderStage, &borderBlob, &borderNode, &bordered}; }
    // Drops the handles without releasing them; that is the work of unbind().
    void forget() {
        stage.kernel = borderStage.kernel = weightStage.kernel = nullptr;
        borderBlob.data = weights.data = 0;
    }
};
static_assert(sizeof(ConvWeightInputState) == 596);
#pragma pack(pop)

Pads padsOf(const ConvOp& op) { return {op.pad_left, op.pad_right, op.pad_top, op.pad_bottom}; }

/// A kernel for each channel, over a border that one of the kernels has built in.
bool hasOwnPads(const Call& c) {
    const auto& op = c.record<ConvOp>();
    // Columns are window, stride, then top, left, bottom and right border. The second row is a 5
    // by 5 window at stride 2 with 1 pixel above and left, 2 below and right. A new row needs a
    // kernel whose name has the same numbers.
    constexpr uint32_t kKnown[][6] = {
        {5, 1, 2, 2, 2, 2}, {5, 2, 1, 1, 2, 2}, {3, 1, 1, 1, 1, 1}, {3, 2, 0, 0, 1, 1}};
    const auto size = [](int32_t x) { return static_cast<uint32_t>(x); };
    const bool depthwise =
        op.group >= 2 && op.group == size(c.in().dims[1]) && op.group == size(c.out().dims[1]);
    const bool plain = op.dilation_h == 1 && op.dilation_w == 1 && op.pad_mode == 0;
    return depthwise && plain &&
           std::any_of(std::begin(kKnown), std::end(kKnown), [&](const uint32_t(&k)[6]) {
               return op.kernel_h == k[0] && op.kernel_w == k[0] && op.stride_h == k[1] &&
                      op.stride_w == k[1] && size(op.pad_top) == k[2] && size(op.pad_left) == k[3] &&
                      size(op.pad_bottom) == k[4] && size(op.pad_right) == k[5];
           });
}

/// Windows of one pixel, whose weights lie in an order of their own.
bool takesPixels(const ConvOp& op) { return op.kernel_h == 1 && op.kernel_w == 1; }

/// A kernel for each channel that covers its whole plane with the border.
bool coversAll(const Call& c) {
    const auto& op = c.record<ConvOp>();
    const auto size = [](int32_t x) { return static_cast<uint32_t>(x); };
    const int32_t* const in = c.in().dims;
    // True when exactly one window fits: a plane 5 wide with 1 pixel on either side needs kernel_w
    // 7, and the same goes for the height. The stride doesn't matter then. A group of 1 passes too
    // if there is one channel.
    return !takesPixels(op) && op.group == size(in[1]) && op.group == size(c.out().dims[1]) &&
           size(op.pad_left + in[3] + op.pad_right) == op.kernel_w &&
           size(op.pad_top + in[2] + op.pad_bottom) == op.kernel_h && op.dilation_h == 1 &&
           op.dilation_w == 1;
}

// Returned by value, so its text lives until the end of the statement that hands it to
// createKernel().
struct Name {
    char text[96];
};

Name kernelName(const ConvOp& op, bool ownPads) {
    Name name;
    // A 3 by 3 window at stride 2 without groups gives conv_k3x3_s2x2_d1x1. Depthwise operators
    // whose border is written before also go by group_conv.
    const char* const start = op.group < 2 ? "conv" : ownPads ? "depthwise_conv" : "group_conv";
    const int length =
        std::snprintf(name.text, sizeof name.text, "%s_k%ux%u_s%ux%u_d%ux%u", start, op.kernel_h, op.kernel_w,
                      op.stride_h, op.stride_w, op.dilation_h, op.dilation_w);
    // Here the order is left, right, top, bottom, unlike in kKnown: its second row gives
    // depthwise_conv_k5x5_s2x2_d1x1_p1x2x1x2.
    if (ownPads && op.group >= 2) {
        std::snprintf(name.text + length, sizeof name.text - static_cast<size_t>(length), "_p%dx%dx%dx%d",
                      op.pad_left, op.pad_right, op.pad_top, op.pad_bottom);
    }
    return name;
}

bool fits(const Call& c) {
    const auto& op = c.record<ConvOp>();
    constexpr uint32_t kModes = 4;
    // Divides by the group, so the test for group > 0 must stay in front of both calls.
    const auto whole = [&](int32_t channels) { return static_cast<uint32_t>(channels) % op.group == 0; };
    return c.in().data_type == c.out().data_type && op.group > 0 && whole(c.in().dims[1]) &&
           whole(c.out().dims[1]) && op.pad_mode < kModes && (op.pad_mode != 0 || op.pad_value == 0);
}

/// Weights of single pixels lie by input channel, so that an item's outputs are neighbours.
NetStatus turnPixelWeights(const Call& c) {
    TovN_Blob_Stru& w = *c.constant();
    // The loop moves floats, so this has to run before convertConstants() may turn them into
    // halves.
    if (w.data_type != kFloat32) return NetStatus::invalid;
    const int32_t outputs = w.dims[0], inputs = w.dims[1];
    NN_TRY(rearrange<float>(c, w, static_cast<uint64_t>(elementsOf(w)), [&](const float* from, float* to) {
        for (int32_t o = 0; o < outputs; ++o) {
            // With 2 outputs and 3 inputs, the weight of output 1 and input 0 goes from place 3 to
            // place 1, right behind that of output 0.
            for (int32_t i = 0; i < inputs; ++i) to[i * outputs + o] = from[o * inputs + i];
        }
    }));
    std::swap(w.dims[0], w.dims[1]);
    return NetStatus::ok;
}

/// What follows the weights.
NetStatus finish(const Call& c, Arguments& a, uint32_t bias, const Fused& fused) {
    // The slopes lie directly behind the bias, and both must exist even if the activation has no
    // use for slopes; prepare() sees to that. Conv has its bias at 1, behind the weights,
    // ConvWeightInput at 0.
    const int32_t channels = c.out().dims[1];
    a.constant(c.constant(bias), channels).numbers(c.record<ConvOp>().group);
    a.activation(fused, c.constant(bias + 1), channels);
    return a.work(c.out());
}

struct Conv : BorderedKernel<ConvState> {
    static NetStatus prepare(const Call& c) {
        const auto& op = c.record<ConvOp>();
        if (!fits(c)) return NetStatus::invalid;
        // Comes before the conversion, so that slopes added here get the output's precision and
        // alignment as well.
        NN_TRY(ensureSlopes(c, 2, op.activation));
        if (takesPixels(op)) NN_TRY(turnPixelWeights(c));
        // Must follow the turning, since it pads dims[0], which then counts inputs. The 1 keeps
        // the weights' sizes and flattens only bias and slopes.
        return convertConstants(c, 1);
    }
    static NetStatus plan(const Call& c) {
        State& s = c.state<State>();
        // Settled before the border is planned: a kernel that knows the border reads the input
        // itself and needs no bordered copy.
        s.ownPads = hasOwnPads(c);
        s.fused.plan(c.record<ConvOp>().activation);
        return s.ownPads ? NetStatus::ok : s.border.border().plan(c, padsOf(c.record<ConvOp>()));
    }
    static NetStatus bind(const Call& c) {
        State& s = c.state<State>();
        const auto& op = c.record<ConvOp>();
        NN_TRY(s.border.border().bind(c, paddingKernel(op.pad_mode)));
        // Decided here and not in plan(), as it only changes which kernel is created. A kernel
        // with its own border has precedence.
        s.coversAll = !s.ownPads && coversAll(c);
        return createKernel(s.stage, s.coversAll ? "depthwise_full_conv" : kernelName(op, s.ownPads).text,
                            c.type());
    }
    static NetStatus reshape(const Call& c) {
        State& s = c.state<State>();
        const auto& op = c.record<ConvOp>();
        const Border border = s.border.border();
        // Kernels were chosen for a border, which may be another one for other sizes.
        if (!fits(c) || (s.ownPads && !hasOwnPads(c)) || (s.coversAll && !coversAll(c)))
            return NetStatus::invalid;
        if (!s.ownPads) NN_TRY(border.reshape(c, padsOf(op)));
        Arguments a(c, s.stage);
        a.planes(border.source(c)).planes(c.out());
        // Inputs for each group: 32 channels in 4 groups give 8. fits() above has made sure that
        // the group isn't 0 and divides evenly.
        const int32_t out = c.out().dims[1], in = c.in().dims[1] / static_cast<int32_t>(op.group);
        if (takesPixels(op)) {
            // Inputs come first because turnPixelWeights() has swapped the two sizes.
            a.constant(c.constant(), in, out);
        } else {
            a.constant(c.constant(), out, in, int64_t{op.kernel_h} * op.kernel_w);
        }
        return finish(c, a, 1, s.fused);
    }
};

struct ConvWeightInput : Operator {
    using State = ConvWeightInputState;

    static void construct(void* state) {
        auto& s = *static_cast<State*>(state);
        s.borderNode = s.unused0 = -1;
        s.fused.most = FLT_MAX;
    }
    static NetStatus prepare(const Call& c) {
        const auto& op = c.record<ConvOp>();
        const int32_t* const w = c.in(1).dims;
        const bool same =
            static_cast<uint32_t>(w[2]) == op.kernel_h && static_cast<uint32_t>(w[3]) == op.kernel_w;
        // Single pixels are refused because their kernels want the turned order, which is only
        // made for constant weights. The test precedes the steps that change the net, so a refused
        // operator is left as it was.
        if (!fits(c) || !same || takesPixels(op)) return NetStatus::invalid;
        takeAsOneImage(c);
        // The weights are an input here, so constant 0 is the bias. Without one it gets zeros, and
        // ensureSlopes() then finds the one constant it asks for.
        if (c.constants() == 0) {
            NN_TRY(appendVector(c, c.out().dims[1], [](const Call&, int32_t) { return 0.0f; }));
        }
        NN_TRY(ensureSlopes(c, 1, op.activation));
        return convertConstants(c);
    }
    static NetStatus plan(const Call& c) {
        State& s = c.state<State>();
        const auto& op = c.record<ConvOp>();
        s.ownPads = hasOwnPads(c);
        s.fused.plan(op.activation);
        // Starts from the input's record for its data type; layout and sizes are then replaced by
        // those of the turned copy. The input's own record doesn't change.
        s.weights = c.in(1);
        s.weights.layout = kWeights;
        sizeWeights(c);
        return s.ownPads ? NetStatus::ok : s.border().plan(c, padsOf(op));
    }
    static NetStatus bind(const Call& c) {
        State& s = c.state<State>();
        const auto& op = c.record<ConvOp>();
        NN_TRY(s.border().bind(c, paddingKernel(op.pad_mode)));
        NN_TRY(createKernel(s.weightStage, "nchw_to_oihw", c.type()));
        NN_TRY(createKernel(s.stage, kernelName(op, s.ownPads).text, c.type()));
        const auto* const extent = s.weights.device_dims;
        // Sized by what plan() worked out, and owned by the state until unbind() deletes it. That
        // is why reshape() can only compare sizes, not adopt larger ones.
        OclData* const data =
            TovN_Ocl_NewImage2D(s.weights.data_type, extent[0], extent[1], extent[2], 0, 0, 0);
        s.weights.data = reinterpret_cast<uint64_t>(data);
        return data ? NetStatus::ok : kNoObject;
    }
    static NetStatus unbind(const Call& c) {
        State& s = c.state<State>();
        for (Stage* const stage : {&s.stage, &s.weightStage}) TovN_Ocl_ReleaseKernel(stage);
        s.border().unbind();
        TovN_Ocl_DeleteData(dataOf(s.weights));
        s.weights.data = 0;
        return NetStatus::ok;
    }
    static NetStatus reshape(const Call& c) {
        State& s = c.state<State>();
        const auto& op = c.record<ConvOp>();
        const TovN_Blob_Stru& w = c.in(1);
        const int32_t inputs = c.in().dims[1] / static_cast<int32_t>(op.group), outputs = c.out().dims[1];
        const auto* const extent = s.weights.device_dims;
        const uint32_t area = op.kernel_h * op.kernel_w;
        // The product is taken in 64 bits so that it can't overflow. The last extent was rounded
        // up to fours, so it may exceed the outputs: 30 of them lie in 32.
        const bool sameWeights = elementsOf(w) == int64_t{area} * inputs * outputs && extent[0] == area &&
                                 extent[1] == static_cast<uint32_t>(inputs) &&
                                 extent[2] >= static_cast<uint32_t>(outputs) &&
                                 s.weights.data_type == c.type();
        if (!fits(c) || !sameWeights || (s.ownPads && !hasOwnPads(c))) return NetStatus::invalid;
        if (!s.ownPads) NN_TRY(s.border().reshape(c, padsOf(op)));
        // The first kernel reads the weights as the other operator left them and writes them to
        // the image; the second takes that image as its weights.
        Arguments turn(c, s.weightStage);
        turn.memory(dataOf(w)).numbers(w.dims[3], w.dims[2], inputs).pitches(w);
        turn.object(s.weights);
        NN_TRY(turn.work(inputs, outputs, 1, 1, 1));
        Arguments a(c, s.stage);
        a.planes(s.border().source(c)).planes(c.out()).object(s.weights);
        return finish(c, a, 0, s.fused);
    }
    static NetStatus run(const Call& c) {
        State& s = c.state<State>();
        // The order matters: the convolution reads what the two before it write. The weights are
        // turned again at every run, since they may have changed.
        return runKernels({&s.borderStage, &s.weightStage, &s.stage});
    }

  private:
    /// Inputs of the net have one image. If the weights are one, the next inference must find the same sizes.
    static void takeAsOneImage(const Call& c) {
        // Sizes 30, 16, 3, 3 become 1, 480, 3, 3. The number of elements, which reshape() checks,
        // stays the same, and doing it again changes nothing.
        const auto flatten = [](int32_t* dims) {
            dims[1] *= dims[0];
            dims[0] = 1;
        };
        const uint32_t weights = listAt(c.net, c.header().bottoms, 1);
        flatten(c.in(1).dims);
        // Inputs are matched by the offset of their blob. Without this the input operator would
        // still state the old sizes.
        for (uint32_t i = 0; i < c.net->inputs.count; ++i) {
            auto& input = *at<InputOp>(c.net, entries(c.net, c.net->inputs)[i]);
            if (listAt(c.net, input.tops, 0) == weights) flatten(input.dims);
        }
    }
    static void sizeWeights(const Call& c) {
        TovN_Blob_Stru& w = c.state<State>().weights;
        const auto& op = c.record<ConvOp>();
        const auto area = static_cast<int32_t>(op.kernel_h * op.kernel_w);
        const int32_t inputs = c.in().dims[1] / static_cast<int32_t>(op.group), outputs = c.out().dims[1];
        // For 16 inputs, 30 outputs and a 3 by 3 window without groups, the sizes are 1, 30, 16,
        // 9, 1 and the extent is 9, 16, 32.
        const int32_t dims[] = {1, outputs, inputs, area, 1};
        std::copy(std::begin(dims), std::end(dims), w.dims);
        const uint32_t extent[] = {static_cast<uint32_t>(area), static_cast<uint32_t>(inputs),
                                   up4(static_cast<uint32_t>(outputs))};
        std::copy(std::begin(extent), std::end(extent), w.device_dims);
    }
};

}  // namespace
}  // namespace tov::nn::opencl

// The ids must agree with classes.cpp, where classFor() gives 0x280 to convolutions with two
// bottoms.
OCL_OPERATOR(Conv, 0x7b)
OCL_OPERATOR(ConvWeightInput, 0x280)
