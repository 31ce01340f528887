// Convolutions of 3 x 3 with a quarter of the products: tiles of 4 x 4 outputs are computed from 36
// transformed numbers, for each of which a matrix joins the channels. Converters may choose these classes
// instead of the plain ones.
//
// Transformed tensors have a plane for each of the numbers. Its rows are blocks of four channels, one for
// each depth; along a row the four channels of a tile are neighbours.
#include "nn/opencl/constants.h"
#include "nn/opencl/padding.h"

namespace tov::nn::opencl {
namespace {

// Computes 3 x 3 convolutions in transformed form, where a tile of 4 x 4 outputs needs 6 x 6
// inputs, hence 36 numbers. Planning sizes the intermediate tensors and picks pool nodes for them;
// binding creates the kernels and transforms the weights once; reshaping places the tensors and
// sets the arguments. A run then goes through border, input transform, product and output
// transform. One template does this for planes and volumes, which supply their record, kernel
// names, pads and limits.
constexpr int32_t kNumbers = 36, kTile = 4, kWindow = 3;

#pragma pack(push, 1)
// The weight stage lives only while binding; the other stages stay for the runs. The extents of
// `weights` are set by the plan and size its image later, so the state has to last from one to the
// other.
struct WinogradState : TovN_OpEnv_Stru {
    Stage weightStage, inputStage, productStage, outputStage;
    BorderState border;
    /// Transformed, in full precision. The weights' object is the operator's own.
    TovN_Blob_Stru weights, inputs, outputs;
    int32_t inputNode, outputNode;
    Fused fused;
    uint8_t unused[128];
    void forget() {
        for (Stage* const s : {&weightStage, &inputStage, &productStage, &outputStage}) s->kernel = nullptr;
        // Drops the pointers without deleting anything, unlike unbind.
        for (TovN_Blob_Stru* const b : {&weights, &inputs, &outputs}) b->data = 0;
        border.forget();
    }
};
static_assert(sizeof(WinogradState) == 964);
#pragma pack(pop)

// Rounds up, so 4 gives 1 and 5 gives 2. It serves for groups of four channels as well as for
// tiles along a side.
int32_t blocks(int32_t x) { return (x + 3) / 4; }

struct Planes {
    using Op = ConvOp;
    static constexpr int32_t kDepth = 1;
    static constexpr const char* kKernels[] = {"winograd_4x4_3x3_step0", "winograd_4x4_3x3_step1",
                                               "winograd_4x4_3x3_step2", "winograd_4x4_3x3_step3"};
    static Pads pads(const Op& op) { return {op.pad_left, op.pad_right, op.pad_top, op.pad_bottom}; }
    static const char* border(const Op& op) { return paddingKernel(op.pad_mode); }
    static bool fits(const Op& op) { return op.pad_mode <= 3; }
};

// Only height and width are transformed. The three planes of a kernel in depth become further
// columns of the weight matrix, so the product sums over depth together with the channels.
struct Volumes {
    using Op = Conv3dOp;
    static constexpr int32_t kDepth = 3;
    static constexpr const char* kKernels[] = {"winograd3d_4x4_3x3_step0", "winograd3d_4x4_3x3_step1",
                                               "winograd3d_4x4_3x3_step2", "winograd3d_4x4_3x3_step3"};
    static Pads pads(const Op& op) {
        return {op.pad_left, op.pad_right, op.pad_top, op.pad_bottom, op.pad_front, op.pad_back};
    }
    static const char* border(const Op&) { return "padding3d_constant"; }
    static bool fits(const Op& op) {
        return op.pad_mode == 0 && op.kernel_d == kWindow && op.stride_d == 1 && op.dilation_d == 1;
    }
};

template <class Space>
struct Winograd : Operator {
    using State = WinogradState;
    using Op = typename Space::Op;

    static void construct(void* state) {
        auto& s = *static_cast<State*>(state);
        // -1 stands for no node, as 0 is a valid index.
        s.border.node = s.inputNode = s.outputNode = -1;
        s.fused.most = FLT_MAX;
    }

    static bool fits(const Call& c) {
        const auto& op = c.record<Op>();
        // The transforms hold for this window without strides or dilation, and the transformed
        // tensors have room for a batch of one.
        return Space::fits(op) && op.group == 1 && op.kernel_h == kWindow && op.kernel_w == kWindow &&
               op.stride_h == 1 && op.stride_w == 1 && op.dilation_h == 1 && op.dilation_w == 1 &&
               op.pad_value == 0 && c.in().data_type == c.out().data_type && c.in().dims[0] == 1;
    }
    static NetStatus prepare(const Call& c) {
        if (!fits(c)) return NetStatus::invalid;
        NN_TRY(ensureSlopes(c, 2, c.record<Op>().activation));
        // Grouping accepts weights in kFloat32 only, so it comes before the constants are
        // converted.
        if (Space::kDepth > 1) NN_TRY(groupWeights(c));
        return convertConstants(c, 1);
    }

    /// Borders as the record has them, and as far as the last tiles reach.
    static Pads padsOf(const Call& c) {
        Pads p = Space::pads(c.record<Op>());
        // For 10 output columns three tiles reach to 12, so 2 more are added on the right. An
        // input of 10 with pads of 1 then has 14 columns, just what three windows of 6 at steps of
        // 4 take.
        p.right += kTile * blocks(c.out().dims[3]) - c.out().dims[3];
        p.bottom += kTile * blocks(c.out().dims[2]) - c.out().dims[2];
        return p;
    }
    static int32_t tiles(const Call& c) { return blocks(c.out().dims[3]) * blocks(c.out().dims[2]); }

    /// The sizes of a transformed tensor for the channels and depth of `like`.
    static void transformed(const Call& c, TovN_Blob_Stru& blob, const TovN_Blob_Stru& like, int32_t depth) {
        // An output of 10 x 6 has 3 * 2 = 6 tiles; with 64 channels and depth 1 that makes 36
        // planes of 16 rows with 24 numbers each.
        const int32_t dims[] = {1, kNumbers, blocks(like.dims[1]) * depth, kTile * tiles(c), 1};
        std::copy(std::begin(dims), std::end(dims), blob.dims);
        setExtents(blob);
    }
    static void sizeAll(const Call& c) {
        State& s = c.state<State>();
        const Pads p = padsOf(c);
        // The depth includes the front and back pads because the input step reads the padded
        // tensor. The pads at the sides are already part of the tiles.
        transformed(c, s.inputs, c.in(), c.in().dims[4] + p.front + p.back);
        transformed(c, s.outputs, c.out(), c.out().dims[4]);
    }

    static NetStatus plan(const Call& c) {
        State& s = c.state<State>();
        s.fused.plan(c.record<Op>().activation);
        s.weights = c.in();
        // A row holds the weights of one output channel. For 64 input channels it has 64 columns
        // with planes, and 4 * 16 * 3 = 192 with volumes.
        const int32_t dims[] = {1, kNumbers, c.out().dims[1], 4 * blocks(c.in().dims[1]) * Space::kDepth, 1};
        std::copy(std::begin(dims), std::end(dims), s.weights.dims);
        setExtents(s.weights);
        s.inputs = c.in();
        s.outputs = c.out();
        // Types and sizes must be final before the nodes are picked below, since the pool chooses
        // a node by the tensor's size.
        for (TovN_Blob_Stru* const b : {&s.weights, &s.inputs, &s.outputs}) b->data_type = kFloat32;
        sizeAll(c);
        // Each step reads what the one before it wrote.
        TovN_Vec& nodes = at<OclPool>(c.net, c.net->pool)->nodes;
        NN_TRY(s.border.border().plan(c, padsOf(c)));
        if (s.border.on) NN_TRY(TovN_OclPool_PickNode(c.net, &nodes, &s.border.blob, &s.border.node));
        NN_TRY(TovN_OclPool_PickNode(c.net, &nodes, &s.inputs, &s.inputNode));
        NN_TRY(planBetween(c, s.outputs, &s.outputNode));
        // Both nodes stay taken until the outputs have theirs. Freed earlier, the input node could
        // be given to the outputs, and the product would write over what it still reads.
        if (s.border.on) NN_TRY(TovN_OclPool_FreeNode(c.net, &nodes, s.border.node));
        return TovN_OclPool_FreeNode(c.net, &nodes, s.inputNode);
    }

    static NetStatus bind(const Call& c) {
        State& s = c.state<State>();
        NN_TRY(s.border.border().bind(c, Space::border(c.record<Op>())));
        Stage* const stages[] = {&s.weightStage, &s.inputStage, &s.productStage, &s.outputStage};
        for (int i = 0; i < 4; ++i) NN_TRY(createKernel(*stages[i], Space::kKernels[i], c.type()));
        const auto* const extent = s.weights.device_dims;
        OclData* const data =
            TovN_Ocl_NewImage3D(s.weights.data_type, extent[0], extent[1], extent[2], 4, 4, 4);
        // Stored before anything else can fail, so that unbind finds the object and deletes it.
        s.weights.data = reinterpret_cast<uint64_t>(data);
        if (!data) return kNoObject;

        // Once for all runs.
        const int32_t in = c.in().dims[1], out = c.out().dims[1], columns = s.weights.dims[3];
        // The image was sized by the planned extents. If the present channels need more, the
        // weight kernel would write outside it.
        if (static_cast<uint32_t>(columns) > extent[0] || static_cast<uint32_t>(out) > extent[1] ||
            static_cast<uint32_t>(kNumbers) > extent[2] || s.weights.data_type != kFloat32) {
            return NetStatus::invalid;
        }
        Arguments a(c, s.weightStage);
        // Volumes had their kernels regrouped in prepare, with filled-up columns; for planes the
        // constant still has one kernel per input channel. With 3 input channels that is 12
        // against 3.
        const int32_t kernels = Space::kDepth > 1 ? columns : in;
        a.constant(c.constant(), out, kernels, kWindow * kWindow).numbers(kernels).tensor(s.weights);
        NN_TRY(a.work(columns, out, 1, 1, 1));
        // Waiting here makes a failure show up while binding, and the weights are complete before
        // their kernel is released and a run reads them.
        const bool done = TovN_Ocl_RunKernel(&s.weightStage) == 0 && TovN_Ocl_Finish() == CL_SUCCESS;
        TovN_Ocl_ReleaseKernel(&s.weightStage);
        return done ? NetStatus::ok : kNoObject;
    }
    static NetStatus unbind(const Call& c) {
        State& s = c.state<State>();
        for (Stage* const stage : {&s.weightStage, &s.inputStage, &s.productStage, &s.outputStage}) {
            TovN_Ocl_ReleaseKernel(stage);
        }
        s.border.border().unbind();
        // The weights are the only tensor here with an object of its own. Those of the inputs and
        // outputs belong to the pool, so their pointers are just cleared.
        TovN_Ocl_DeleteData(dataOf(s.weights));
        for (TovN_Blob_Stru* const b : {&s.weights, &s.inputs, &s.outputs}) b->data = 0;
        return NetStatus::ok;
    }

    static NetStatus reshape(const Call& c) {
        State& s = c.state<State>();
        const TovN_Blob_Stru& out = c.out();
        const int32_t in = c.in().dims[1];
        // The weights were transformed for fixed numbers of channels and aren't redone here.
        // Height, width and depth may change.
        const bool sameChannels =
            4 * blocks(in) * Space::kDepth == s.weights.dims[3] && out.dims[1] == s.weights.dims[2];
        if (!fits(c) || !sameChannels) return NetStatus::invalid;
        const Border border = s.border.border();
        NN_TRY(Space::kDepth > 1 ? border.reshape3d(c, padsOf(c)) : border.reshape(c, padsOf(c)));
        // The sizes depend on the number of tiles, so they are found anew before the tensors are
        // placed on their nodes. Both stay in kFloat32 whatever type the operator's own tensors
        // have.
        sizeAll(c);
        NN_TRY(placeBetween(c, s.inputs, s.inputNode, kFloat32));
        NN_TRY(placeBetween(c, s.outputs, s.outputNode, kFloat32));
        const TovN_Blob_Stru& source = border.source(c);

        Arguments a(c, s.inputStage);
        a.tensor(source).numbers(in).tensor(s.inputs);
        NN_TRY(a.work(out.dims[3], out.dims[2], source.dims[4], in, 1));
        Arguments b(c, s.productStage);
        b.tensor(s.inputs).tensor(s.outputs).tensor(s.weights).numbers(blocks(in), out.dims[4]);
        // The width counts tiles and not numbers, as four neighbouring channels of a tile are
        // computed together.
        NN_TRY(b.work(tiles(c), blocks(out.dims[1]) * out.dims[4], 1, kNumbers, 1));
        Arguments last(c, s.outputStage);
        last.tensor(s.outputs).tensor(out).constant(c.constant(1), out.dims[1]);
        // An activation isn't linear, so it can't be applied to transformed numbers and has to
        // wait for the step that restores real outputs.
        last.activation(s.fused, c.constant(2), out.dims[1]);
        return last.work(out);
    }
    static NetStatus run(const Call& c) {
        State& s = c.state<State>();
        // The weight stage is missing because bind has already run and released it.
        return runKernels({&s.border.stage, &s.inputStage, &s.productStage, &s.outputStage});
    }

  private:
    /// The planes of a kernel, for four channels together: first plane of each, second plane of each, ...
    static NetStatus groupWeights(const Call& c) {
        TovN_Blob_Stru& w = *c.constant();
        const int32_t outputs = w.dims[0], inputs = w.dims[1], columns = 4 * blocks(inputs) * Space::kDepth;
        constexpr int32_t kPlane = kWindow * kWindow;
        // The loops below read exactly this many floats, so another type or size is refused first.
        const bool known =
            w.data_type == kFloat32 && elementsOf(w) == int64_t{outputs} * inputs * Space::kDepth * kPlane;
        if (!known) return NetStatus::invalid;
        NN_TRY(rearrange<float>(
            c, w, static_cast<uint64_t>(outputs) * static_cast<uint64_t>(columns) * kPlane,
            [&](const float* from, float* to) {
                for (int32_t o = 0; o < outputs; ++o) {
                    for (int32_t i = 0; i < inputs; ++i) {
                        for (int32_t d = 0; d < Space::kDepth; ++d, from += kPlane) {
                            // With three planes in depth, input channel 5 and plane 2 go to column
                            // (1 * 3 + 2) * 4 + 1 = 21: block 1, its third plane, second channel.
                            // The source is read straight through, by output, input and depth.
                            const int32_t column = (i / 4 * Space::kDepth + d) * 4 + i % 4;
                            std::copy_n(from, kPlane, to + (int64_t{o} * columns + column) * kPlane);
                        }
                    }
                }
            }));
        // The depth is now part of the columns, so the last size becomes 1.
        const int32_t dims[] = {outputs, columns, kWindow, kWindow, 1};
        std::copy(std::begin(dims), std::end(dims), w.dims);
        return NetStatus::ok;
    }
};

using ConvWinograd = Winograd<Planes>;
using Conv3dWinograd = Winograd<Volumes>;

}  // namespace
}  // namespace tov::nn::opencl

OCL_OPERATOR(ConvWinograd, 0x138)
OCL_OPERATOR(Conv3dWinograd, 0x1c5)
