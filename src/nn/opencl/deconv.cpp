// Transposed convolutions run on an input with a border and weights turned by half a turn; what lies outside
// of the output is cut off by a last kernel.
#include <cstdio>

#include "nn/opencl/constants.h"
#include "nn/opencl/padding.h"

namespace tov::nn::opencl {
namespace {

#pragma pack(push, 1)
struct DeConvState : TovN_OpEnv_Stru {
    Stage stage;
    BorderState border;
    int32_t inputPads[4];  ///< top, left, bottom, right
    BorderState crop;      ///< the output with what is cut off
    Fused fused;
    // If not zero, plan leaves inputPads as they are instead of working them out.
    uint32_t padsGiven;
    // In the order of inputPads: top, left, bottom, right. Rewritten by each findCrops.
    int32_t crops[4];
    uint8_t unused[108];
    // Drops the kernel's handle without releasing it; unbind is what releases.
    void forget() {
        stage.kernel = nullptr;
        border.forget();
        crop.forget();
    }
};
static_assert(sizeof(DeConvState) == 612);
#pragma pack(pop)

struct DeConv : Operator {
    using State = DeConvState;

    static void construct(void* state) {
        auto& s = *static_cast<State*>(state);
        s.border.node = s.crop.node = -1;
        // No upper bound until plan sets the activation.
        s.fused.most = FLT_MAX;
    }

    /// How many inputs before its own an output sees.
    static int32_t reach(uint32_t kernel, uint32_t stride) {
        // A kernel of 3 with stride 2 gives (3 - 1) / 2 = 1, one of 4 with stride 1 gives 3. Zero
        // sizes give -1, since they would wrap the subtraction or divide by zero.
        return kernel && stride ? static_cast<int32_t>((kernel - 1) / stride) : -1;
    }
    static bool fits(const Call& c) {
        const auto groups = static_cast<int32_t>(c.record<DeConvOp>().group);
        // The sign of groups is tested before the remainders, which would otherwise divide by
        // zero. Prepare relies on this for its own divisions, and reshape asks again for the new
        // shapes.
        return c.in().data_type == c.out().data_type && groups > 0 && c.in().dims[1] % groups == 0 &&
               c.out().dims[1] % groups == 0;
    }
    static NetStatus prepare(const Call& c) {
        const auto& op = c.record<DeConvOp>();
        const int32_t in = c.in().dims[1], out = c.out().dims[1];
        const auto groups = static_cast<int32_t>(op.group);
        if (!fits(c)) return NetStatus::invalid;
        NN_TRY(ensureSlopes(c, 2, op.activation));
        // Needs the weights as 32-bit floats, so it comes before convertConstants.
        NN_TRY(turnWeights(c, groups, in / groups, out / groups));
        return convertConstants(c, 1);
    }

    static NetStatus plan(const Call& c) {
        State& s = c.state<State>();
        const auto& op = c.record<DeConvOp>();
        if (!s.padsGiven) {
            s.inputPads[0] = s.inputPads[2] = reach(op.kernel_h, op.stride_h);
            s.inputPads[1] = s.inputPads[3] = reach(op.kernel_w, op.stride_w);
        }
        // Fills s.crops, which the test for an uncut output and sizeUncropped read below.
        if (!findCrops(c)) return NetStatus::invalid;
        NN_TRY(s.border.border().plan(c, inputPads(s)));
        s.fused.plan(op.activation);
        // With nothing to cut, the convolution writes straight into the output and needs no blob
        // between.
        if (std::all_of(s.crops, s.crops + 4, [](int32_t crop) { return crop == 0; })) return NetStatus::ok;
        s.crop.on = 1;
        // Copies the output's description, then sizeUncropped enlarges its extents.
        s.crop.blob = c.out();
        sizeUncropped(c);
        // The border is in use meanwhile, so it must not be the same node.
        TovN_Vec& nodes = at<OclPool>(c.net, c.net->pool)->nodes;
        int32_t again = -1;
        // Holding a node for the border while planBetween picks one for the uncropped output keeps
        // the two apart. The node may differ from the earlier one, so border.node is set to it. It
        // is given back at the end, once both choices are made.
        if (s.border.on) NN_TRY(TovN_OclPool_PickNode(c.net, &nodes, &s.border.blob, &again));
        s.border.node = again;
        NN_TRY(planBetween(c, s.crop.blob, &s.crop.node));
        return s.border.on ? TovN_OclPool_FreeNode(c.net, &nodes, again) : NetStatus::ok;
    }

    static NetStatus bind(const Call& c) {
        State& s = c.state<State>();
        const auto& op = c.record<DeConvOp>();
        NN_TRY(s.border.border().bind(c, "padding_constant"));
        char name[96];
        // Groups of 0 or 1 use the plain name, as in deconv_k3x3_s2x2_d1x1; from two on it begins
        // with group_.
        std::snprintf(name, sizeof name, "%sdeconv_k%ux%u_s%ux%u_d%ux%u", op.group < 2 ? "" : "group_",
                      op.kernel_h, op.kernel_w, op.stride_h, op.stride_w, op.dilation_h, op.dilation_w);
        NN_TRY(createKernel(s.stage, name, c.type()));
        return s.crop.border().bind(c, "padding_remove");
    }
    static NetStatus unbind(const Call& c) {
        State& s = c.state<State>();
        TovN_Ocl_ReleaseKernel(&s.stage);
        s.border.border().unbind();
        s.crop.border().unbind();
        return NetStatus::ok;
    }

    static NetStatus reshape(const Call& c) {
        State& s = c.state<State>();
        const auto& op = c.record<DeConvOp>();
        const Border border = s.border.border();
        const bool cuts =
            findCrops(c) && std::any_of(s.crops, s.crops + 4, [](int32_t crop) { return crop > 0; });
        // Whether there is a cut was settled in plan, along with the blob between. A new shape may
        // change extents but not switch the cut on or off.
        if (!fits(c) || !findCrops(c) || cuts != (s.crop.on != 0)) return NetStatus::invalid;
        // The kernel relies on the border.
        const int32_t above = reach(op.kernel_h, op.stride_h), beside = reach(op.kernel_w, op.stride_w);
        const int32_t needed[] = {above, beside, above, beside};
        // Matters when the pads were given rather than worked out by plan: they must equal the
        // kernel's reach on all four sides.
        if (!std::equal(needed, needed + 4, s.inputPads)) return NetStatus::invalid;
        NN_TRY(border.reshape(c, inputPads(s)));
        if (s.crop.on) {
            // The output may have new extents, so the blob between is sized again before it gets
            // its place.
            sizeUncropped(c);
            NN_TRY(placeBetween(c, s.crop.blob, s.crop.node));
        }
        // The convolution's work size follows the uncropped extents, the cut's follows the real
        // output.
        const TovN_Blob_Stru& target = s.crop.on ? s.crop.blob : c.out();
        // Inputs are counted per group, as in the second dimension turnWeights leaves; outputs are
        // counted over all groups.
        const int32_t out = c.out().dims[1], in = c.in().dims[1] / static_cast<int32_t>(op.group);
        Arguments a(c, s.stage);
        a.planes(border.source(c)).planes(target);
        a.constant(c.constant(), out, in, int64_t{op.kernel_h} * op.kernel_w).constant(c.constant(1), out);
        a.numbers(op.group).activation(s.fused, c.constant(2), out);
        NN_TRY(a.work(target));
        if (!s.crop.on) return NetStatus::ok;
        Arguments cut(c, s.crop.stage);
        cut.memory(dataOf(target)).numbers(target.dims[3], target.dims[2]).pitches(target).tensor(c.out());
        // Left, right, top, bottom, taken from an array that starts with the top.
        cut.numbers(s.crops[1], s.crops[3], s.crops[0], s.crops[2]);
        return cut.work(c.out());
    }
    static NetStatus run(const Call& c) {
        State& s = c.state<State>();
        // The order matters: border, convolution, cut, each working on what the one before wrote.
        return runKernels({&s.border.stage, &s.stage, &s.crop.stage});
    }

  private:
    static Pads inputPads(const State& s) {
        // Pads wants left, right, top, bottom, while the state keeps top, left, bottom, right.
        return {s.inputPads[1], s.inputPads[3], s.inputPads[0], s.inputPads[2]};
    }

    /// False if an output would reach further than its input.
    static bool findCrops(const Call& c) {
        State& s = c.state<State>();
        const auto& op = c.record<DeConvOp>();
        const int32_t pads[] = {op.pad_top, op.pad_left, op.pad_bottom, op.pad_right};
        // Output padding takes back part of the cut: a pad of 1 with an output pad of 1 cuts
        // nothing, with 0 it cuts one row or column. An output pad above the pad gives a negative
        // number and so false.
        for (int i = 0; i < 4; ++i) s.crops[i] = pads[i] - op.output_pad[i];
        return std::all_of(s.crops, s.crops + 4, [](int32_t crop) { return crop >= 0; });
    }
    static void sizeUncropped(const Call& c) {
        State& s = c.state<State>();
        std::copy(std::begin(c.out().dims), std::end(c.out().dims), s.crop.blob.dims);
        // An output 8 high with crops of 1 above and below is computed 10 high.
        s.crop.blob.dims[2] += s.crops[0] + s.crops[2];
        s.crop.blob.dims[3] += s.crops[1] + s.crops[3];
        setExtents(s.crop.blob);
    }

    /// (group, input, output, taps) become (group, output, input, taps from the last to the first).
    static NetStatus turnWeights(const Call& c, int32_t groups, int32_t in, int32_t out) {
        TovN_Blob_Stru& w = *c.constant();
        const int32_t taps = w.dims[2] * w.dims[3];
        // The loops read exactly this many floats, so another count must not reach them.
        if (w.data_type != kFloat32 || elementsOf(w) != int64_t{groups} * in * out * taps)
            return NetStatus::invalid;
        NN_TRY(
            rearrange<float>(c, w, static_cast<uint64_t>(elementsOf(w)), [&](const float* from, float* to) {
                for (int32_t g = 0; g < groups; ++g) {
                    for (int32_t o = 0; o < out; ++o) {
                        for (int32_t i = 0; i < in; ++i) {
                            // Reversing all taps of a plane turns it by half a turn, as rows and
                            // columns both flip: in 3x3, tap 0 goes to 8 and tap 1 to 7. With one
                            // group, 2 inputs and 3 outputs, the plane of input 1 and output 0
                            // moves from place 1 * 3 + 0 = 3 to 0 * 2 + 1 = 1.
                            std::reverse_copy(from + ((g * in + i) * out + o) * taps,
                                              from + ((g * in + i) * out + o + 1) * taps,
                                              to + ((g * out + o) * in + i) * taps);
                        }
                    }
                }
            }));
        // The first two dimensions now follow the new order; the taps keep their height and width.
        w.dims[0] = groups * out;
        w.dims[1] = in;
        return NetStatus::ok;
    }
};

}  // namespace
}  // namespace tov::nn::opencl

OCL_OPERATOR(DeConv, 0x114)
