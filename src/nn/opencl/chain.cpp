// Operators on up to eight tensors: chains of kernels that take two. What a kernel leaves for the next one
// lies in the pool. A fused activation is the last kernel's.
#include "nn/graph/move.h"
#include "nn/opencl/constants.h"
#include "nn/opencl/padding.h"

namespace tov::nn::opencl {
namespace {

// A chain over n tensors has n - 1 kernels and n - 2 tensors between them, so eight give the 7 and
// 6 of ChainState's arrays, which must change together with this number. Planning sizes the
// tensors between and reserves their nodes in the pool. Reshape computes the sizes again, puts the
// tensors at their nodes and sets the kernels' arguments, and run only starts the kernels in
// order.
constexpr uint32_t kMostTensors = 8;

#pragma pack(push, 1)
// stages[i] writes between[i], which lies at nodes[i] and is read by stages[i + 1]. The last
// kernel in use writes to an output instead.
struct ChainState : TovN_OpEnv_Stru {
    Stage stages[7];
    TovN_Blob_Stru between[6];
    int32_t nodes[6];
    // Drops the handles without releasing them.
    void forget() {
        for (Stage& s : stages) s.kernel = nullptr;
        for (TovN_Blob_Stru& b : between) b.data = 0;
    }
};
struct JoinState : ChainState {
    Fused fused;
    uint8_t unused[128];
};
// Of these, 1204 bytes are ChainState's, 8 are `fused` and 128 are unused. A new field in
// ChainState moves everything behind it in all three records.
static_assert(sizeof(JoinState) == 1340);
struct SliceState : ChainState {
    uint8_t unused[128];
};
static_assert(sizeof(SliceState) == 1332);
struct EltwiseState : ChainState {
    uint32_t kinds[7];  ///< of each kernel's tensors, see Eltwise::kKernels
    Fused fused;
    uint8_t unused[124];
};
static_assert(sizeof(EltwiseState) == 1364);
#pragma pack(pop)

// For every kernel but the last. An activation applied too early changes the result: with
// negatives cut to 0, -3 + 5 would give 5 and not 2.
const Fused kNothing{0, FLT_MAX};

/// Planes that are cut or joined as one: those of an image, or of all images if that happens along N.
int32_t unitOf(const TovN_Blob_Stru& blob, uint32_t axis) {
    // For 2 images of 3 channels with depth 1, this is 3 along C and 6 along N.
    return blob.dims[1] * blob.dims[4] * (axis == kAxisN ? blob.dims[0] : 1);
}

/// `Self` has kernel(call, i) and the number of tensors that it joins or cuts.
template <class Self>
struct Chain : Operator {
    // 0 stands for a count that can't be chained, including a single tensor. It keeps the loops
    // within the state's arrays, and each reshape refuses it.
    static uint32_t kernels(const Call& c) {
        const uint32_t count = Self::tensors(c);
        return count > 0 && count <= kMostTensors ? count - 1 : 0;
    }
    // Eltwise takes its names from the kinds that prepare stored, so prepare has to run first. The
    // kernels are fixed from here on, and a later reshape can only change their arguments.
    static NetStatus bind(const Call& c) {
        for (uint32_t i = 0; i < kernels(c); ++i) {
            const char* const name = Self::kernel(c, i);
            if (!name) return NetStatus::invalid;
            NN_TRY(createKernel(c.state<ChainState>().stages[i], name, c.type()));
        }
        return NetStatus::ok;
    }
    static NetStatus unbind(const Call& c) {
        for (Stage& s : c.state<ChainState>().stages) TovN_Ocl_ReleaseKernel(&s);
        return NetStatus::ok;
    }
    static NetStatus run(const Call& c) {
        // The order matters, since each kernel reads what the one before it left.
        for (uint32_t i = 0; i < kernels(c); ++i) NN_TRY(runKernels({&c.state<ChainState>().stages[i]}));
        return NetStatus::ok;
    }

    /// Reserves what lies between; size(blob, i) gives it the size of what kernel i leaves. All are in use
    /// together.
    template <class Size>
    static NetStatus planBetween(const Call& c, Size size) {
        // All nodes are picked before the first is given back, so no two tensors of the chain
        // share one. Giving them back within planning lets later operators use the same memory,
        // while the numbers stay in s.nodes for place.
        ChainState& s = c.state<ChainState>();
        TovN_Vec& nodes = at<OclPool>(c.net, c.net->pool)->nodes;
        const uint32_t count = kernels(c);
        // One less than the kernels, as the last one writes to an output and needs no node.
        for (uint32_t i = 0; i + 1 < count; ++i) {
            NN_TRY(size(i));
            setExtents(s.between[i]);
            NN_TRY(TovN_OclPool_PickNode(c.net, &nodes, &s.between[i], &s.nodes[i]));
        }
        for (uint32_t i = 0; i + 1 < count; ++i) NN_TRY(TovN_OclPool_FreeNode(c.net, &nodes, s.nodes[i]));
        return NetStatus::ok;
    }
    /// What kernel i leaves, at its place.
    static NetStatus place(const Call& c, uint32_t i) {
        // The caller sets the dims first, because the extents follow from them.
        ChainState& s = c.state<ChainState>();
        setExtents(s.between[i]);
        return placeBetween(c, s.between[i], s.nodes[i]);
    }
};

// Works from the left: the first two inputs are combined, then the result with the third, and so
// on. Every tensor between has the output's size.
struct Eltwise : Chain<Eltwise> {
    using State = EltwiseState;
    // A kind is an index into this list, and the list's size stands for no kind at all.
    static constexpr const char* kKernels[] = {"eltwise_matrix_matrix", "eltwise_matrix_vector",
                                               "eltwise_matrix_scalar"};

    // A limit left at 0 would cut off every positive value.
    static void construct(void* state) { static_cast<State*>(state)->fused.most = FLT_MAX; }
    static uint32_t tensors(const Call& c) { return c.inputs(); }
    static const char* kernel(const Call& c, uint32_t i) {
        const uint32_t kind = c.state<State>().kinds[i];
        return kind < std::size(kKernels) ? kKernels[kind] : nullptr;
    }

    // Compares all dims after images and channels.
    static bool samePlane(const TovN_Blob_Stru& a, const TovN_Blob_Stru& b) {
        return std::equal(a.dims + 2, std::end(a.dims), b.dims + 2);
    }
    /// The kind for two inputs; kKernels' size for sizes that don't go together.
    static uint32_t kindOf(const TovN_Blob_Stru& a, const TovN_Blob_Stru& b, const TovN_Blob_Stru& out) {
        const auto matches = [&](const TovN_Blob_Stru& x) {
            return samePlane(x, out) && x.dims[1] == out.dims[1] && x.dims[0] == out.dims[0];
        };
        // The channels may repeat: 4 channels go three times into an output of 12.
        const auto repeats = [&](const TovN_Blob_Stru& x) {
            return samePlane(x, out) && out.dims[1] % x.dims[1] == 0 && x.dims[0] == out.dims[0];
        };
        const auto single = [](const TovN_Blob_Stru& x) {
            return x.dims[2] == 1 && x.dims[3] == 1 && x.dims[4] == 1;
        };
        // A full match also counts as a repeat, so two equal inputs end here, even those of 1 x 1.
        // For an output of 8 channels of 16 x 16, a second input of 4 channels of 16 x 16 gives 0,
        // one of 8 channels of 1 x 1 gives 1, and one of 1 channel of 1 x 1 gives 2.
        if ((matches(a) && repeats(b)) || (matches(b) && repeats(a))) return 0;
        // Tries both orders, as either input may be the small one. If the output has a single
        // channel, the vector kernel is taken before the scalar one.
        for (const auto& [x, y] : {std::pair(&a, &b), std::pair(&b, &a)}) {
            if (matches(*x) && single(*y) && y->dims[1] == out.dims[1]) return 1;
            if (matches(*x) && single(*y) && y->dims[1] == 1) return 2;
        }
        return std::size(kKernels);
    }

    static NetStatus prepare(const Call& c) {
        const auto& op = c.record<EltwiseOp>();
        const uint32_t n = c.inputs();
        // Constants serve only the activation here, so they are refused without one.
        if (c.constants() && op.activation == kNoActivation) return NetStatus::invalid;
        if (n < 2 || n > kMostTensors || op.operation >= kEltwiseMethods) return NetStatus::invalid;
        for (uint32_t i = 0; i + 1 < n; ++i) {
            const uint32_t kind = kindOf(c.in(i), c.in(i + 1), c.out());
            // Vectors and scalars are accepted only with exactly two inputs. In longer chains,
            // each pair of neighbours must be of kind 0.
            if (kind >= std::size(kKernels) || (kind > 0 && n > 2)) return NetStatus::invalid;
            c.state<State>().kinds[i] = kind;
        }
        NN_TRY(ensureSlopes(c, 0, op.activation));
        return convertConstants(c);
    }
    static NetStatus plan(const Call& c) {
        c.state<State>().fused.plan(c.record<EltwiseOp>().activation);
        return planBetween(c, [&](uint32_t i) {
            // Copies type and layout along with the sizes. reshape later renews only the dims.
            c.state<State>().between[i] = c.out();
            return NetStatus::ok;
        });
    }

    static NetStatus reshape(const Call& c) {
        State& s = c.state<State>();
        const TovN_Blob_Stru &out = c.out(), *a = &c.in();
        // Must come before the subtraction, which would wrap around at 0.
        if (kernels(c) == 0) return NetStatus::invalid;
        const uint32_t last = kernels(c) - 1;
        for (uint32_t i = 0; i < last; ++i) {
            // The output's size may have changed since planning.
            std::copy(std::begin(out.dims), std::end(out.dims), s.between[i].dims);
            NN_TRY(place(c, i));
            NN_TRY(launch(c, i, *a, c.in(i + 1), s.between[i], kNothing, false));
            a = &s.between[i];
        }
        const TovN_Blob_Stru* b = &c.in(last + 1);
        // The first one has the output's size.
        const bool swapped = s.kinds[last] > 0 ? !samePlane(*a, out) || a->dims[1] != out.dims[1]
                                               : samePlane(*a, *b) && b->dims[1] > a->dims[1];
        if (swapped) std::swap(a, b);
        return launch(c, last, *a, *b, out, s.fused, swapped);
    }

  private:
    static NetStatus launch(const Call& c, uint32_t i, const TovN_Blob_Stru& a, const TovN_Blob_Stru& b,
                            const TovN_Blob_Stru& out, const Fused& fused, bool swapped) {
        // The kernel was chosen for the sizes seen by prepare. New sizes that call for another
        // kind are refused, since this kernel would read them wrongly.
        if (kindOf(a, b, out) != c.state<State>().kinds[i]) return NetStatus::invalid;
        Arguments arguments(c, c.state<State>().stages[i]);
        // The arguments go by position, so this order has to agree with the kernel's parameters.
        arguments.volumes(a).volumes(b).volumes(out).activation(fused, c.constant(), out.dims[1]);
        arguments.numbers(static_cast<uint32_t>(swapped), c.record<EltwiseOp>().operation);
        return arguments.work(out);
    }
};

/// Concat and ShuffleChannelConcat.
template <class Self>
struct Join : Chain<Self> {
    using State = JoinState;
    static void construct(void* state) { static_cast<State*>(state)->fused.most = FLT_MAX; }
    static uint32_t tensors(const Call& c) { return c.inputs(); }
    static NetStatus prepare(const Call& c) {
        if (!Self::fits(c)) return NetStatus::invalid;
        NN_TRY(ensureSlopes(c, 0, Self::activation(c)));
        return convertConstants(c);
    }

    /// What kernel i leaves: its operands' sizes are added along the axis.
    static void size(const Call& c, uint32_t i, uint32_t axis) {
        State& s = c.state<State>();
        const TovN_Blob_Stru& first = i == 0 ? c.in() : s.between[i - 1];
        std::copy(std::begin(c.out().dims), std::end(c.out().dims), s.between[i].dims);
        s.between[i].dims[axis] = first.dims[axis] + c.in(i + 1).dims[axis];
    }
    static NetStatus plan(const Call& c) {
        State& s = c.state<State>();
        s.fused.plan(Self::activation(c));
        return Chain<Self>::planBetween(c, [&](uint32_t i) {
            s.between[i] = c.out();
            size(c, i, Self::axis(c));
            return NetStatus::ok;
        });
    }
    static NetStatus reshape(const Call& c) {
        State& s = c.state<State>();
        const uint32_t count = Chain<Self>::kernels(c);
        // Checked again after prepare, because the sizes may be different now.
        if (count == 0 || !Self::fits(c)) return NetStatus::invalid;
        const TovN_Blob_Stru* a = &c.in();
        for (uint32_t i = 0; i + 1 < count; ++i) {
            size(c, i, Self::axis(c));
            NN_TRY(Chain<Self>::place(c, i));
            NN_TRY(launch(c, i, *a, s.between[i], kNothing));
            a = &s.between[i];
        }
        // Writes straight to the output, and is the only kernel with the activation.
        return launch(c, count - 1, *a, c.out(), s.fused);
    }

  private:
    static NetStatus launch(const Call& c, uint32_t i, const TovN_Blob_Stru& a, const TovN_Blob_Stru& out,
                            const Fused& fused) {
        Arguments arguments(c, c.state<State>().stages[i]);
        // The left operand's arguments come first and differ between the two operators, so each
        // sets its own.
        Self::first(c, arguments, a);
        arguments.tensor(c.in(i + 1))
            .tensor(out)
            .activation(fused, c.constant(), out.dims[1])
            .numbers(unitOf(out, Self::axis(c)));
        return arguments.work(out);
    }
};

struct Concat : Join<Concat> {
    static uint32_t axis(const Call& c) { return c.record<ConcatOp>().axis; }
    static uint32_t activation(const Call& c) { return c.record<ConcatOp>().activation; }
    static const char* kernel(const Call& c, uint32_t) {
        // Images and channels are both joined as whole planes, so one kernel does for both, and
        // only the number of planes from unitOf differs. Rows need a kernel of their own.
        return axis(c) < kAxisH ? "concat_axis_c" : axis(c) == kAxisH ? "concat_axis_h" : nullptr;
    }
    static bool fits(const Call& c) {
        if (c.inputs() < 2 || c.inputs() > kMostTensors || axis(c) > kAxisH) return false;
        // Wide enough that the sum of eight int32_t sizes can't overflow.
        int64_t sum = 0;
        for (uint32_t i = 0; i < c.inputs(); ++i) {
            if (c.in(i).data_type != c.out().data_type) return false;
            for (uint32_t k = 0; k < kAxes; ++k) {
                // Apart from the axis, all sizes must agree with the output's.
                if (k != axis(c) && c.in(i).dims[k] != c.out().dims[k]) return false;
            }
            sum += c.in(i).dims[axis(c)];
        }
        return sum == c.out().dims[axis(c)];
    }
    static void first(const Call& c, Arguments& arguments, const TovN_Blob_Stru& a) {
        arguments.memory(dataOf(a)).numbers(a.dims[3], a.dims[2], unitOf(a, axis(c))).pitches(a);
    }
};

struct ShuffleChannelConcat : Join<ShuffleChannelConcat> {
    static uint32_t axis(const Call&) { return kAxisC; }
    static uint32_t activation(const Call& c) { return c.word(20); }
    static const char* kernel(const Call&, uint32_t) { return "shuffle_channel_concat"; }
    static bool fits(const Call& c) {
        const TovN_Blob_Stru& out = c.out();
        // Exactly two inputs mean a single kernel, so nothing lies between.
        if (c.inputs() != 2 || c.record<ShuffChannelConcatOp>().concat_axis != kAxisC) return false;
        for (uint32_t i = 0; i < 2; ++i) {
            const TovN_Blob_Stru& in = c.in(i);
            // Each input has half of the output's channels, such as 4 and 4 for 8, and agrees with
            // it in all other sizes.
            const bool half = in.data_type == out.data_type && in.dims[0] == out.dims[0] &&
                              2 * in.dims[1] == out.dims[1] &&
                              std::equal(in.dims + 2, std::end(in.dims), out.dims + 2);
            if (!half) return false;
        }
        return true;
    }
    static void first(const Call&, Arguments& arguments, const TovN_Blob_Stru& a) { arguments.tensor(a); }
};

/// Each kernel cuts off the first of the outputs that are left.
struct Slice : Chain<Slice> {
    using State = SliceState;
    // Here the outputs are counted, since the chain cuts one input up.
    static uint32_t tensors(const Call& c) { return c.outputs(); }
    static uint32_t axis(const Call& c) { return c.record<SliceOp>().axis; }
    static const char* kernel(const Call& c, uint32_t) {
        // Cuts only between whole planes, so axes after C have no kernel.
        return axis(c) <= kAxisC ? "slice_axis_c" : nullptr;
    }

    static bool fits(const Call& c) {
        if (c.outputs() < 2 || c.outputs() > kMostTensors || axis(c) > kAxisC) return false;
        // Like in Concat, wide enough for eight sizes.
        int64_t sum = 0;
        for (uint32_t i = 0; i < c.outputs(); ++i) {
            for (uint32_t k = 0; k < kAxes; ++k) {
                if (k != axis(c) && c.out(i).dims[k] != c.in().dims[k]) return false;
            }
            sum += c.out(i).dims[axis(c)];
        }
        return sum == c.in().dims[axis(c)];
    }
    static NetStatus prepare(const Call& c) { return fits(c) ? NetStatus::ok : NetStatus::invalid; }
    // What is left after output i. An input of 10 channels with outputs of 3, 5 and 2 leaves 7
    // after kernel 0. Kernel 1 then cuts off 5 and writes the remaining 2 to the last output. As
    // it starts from between[i - 1], it has to be called with i going upwards.
    static NetStatus size(const Call& c, uint32_t i) {
        State& s = c.state<State>();
        const TovN_Blob_Stru& from = i == 0 ? c.in() : s.between[i - 1];
        std::copy(std::begin(from.dims), std::end(from.dims), s.between[i].dims);
        s.between[i].dims[axis(c)] -= c.out(i).dims[axis(c)];
        // Nothing left, or less, means that the outputs before the last already use up the input.
        return s.between[i].dims[axis(c)] > 0 ? NetStatus::ok : NetStatus::invalid;
    }
    static NetStatus plan(const Call& c) {
        return planBetween(c, [&](uint32_t i) {
            c.state<State>().between[i] = c.in();
            return size(c, i);
        });
    }
    static NetStatus reshape(const Call& c) {
        State& s = c.state<State>();
        const uint32_t count = kernels(c);
        if (count == 0 || !fits(c)) return NetStatus::invalid;
        const TovN_Blob_Stru* from = &c.in();
        for (uint32_t i = 0; i < count; ++i) {
            const bool last = i + 1 == count;
            if (!last) {
                NN_TRY(size(c, i));
                NN_TRY(place(c, i));
            }
            // The last kernel fills two outputs, so n outputs need only n - 1 kernels.
            const TovN_Blob_Stru &first = c.out(i), &rest = last ? c.out(i + 1) : s.between[i];
            Arguments a(c, s.stages[i]);
            a.tensor(*from).tensor(first).tensor(rest).numbers(unitOf(first, axis(c)),
                                                               unitOf(*from, axis(c)));
            // The work covers all that is left and not just the part cut off, since the kernel
            // writes both.
            NN_TRY(a.work(*from));
            // `rest` refers to the state's tensor or to an output, so the pointer stays valid in
            // the next round.
            from = &rest;
        }
        return NetStatus::ok;
    }
};

}  // namespace
}  // namespace tov::nn::opencl

OCL_OPERATOR(Concat, 0xc2)
OCL_OPERATOR(Eltwise, 0x109)
OCL_OPERATOR(Slice, 0x122)
OCL_OPERATOR(ShuffleChannelConcat, 0x283)
