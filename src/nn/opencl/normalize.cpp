// Operators that look at whole channels or positions before they write an element.
#include "nn/opencl/constants.h"
#include "nn/opencl/padding.h"

namespace tov::nn::opencl {
namespace {

#pragma pack(push, 1)
// State of the normalisations with two kernels. It lies in the graph, so its size is pinned; the
// mean and variance are buffers that the operator owns, not pool nodes.
struct NormState : TovN_OpEnv_Stru {
    Stage statistics, normal;
    uint8_t unused0[144];
    TovN_Blob_Stru mean;
    uint8_t unused1[224];
    TovN_Blob_Stru variance;
    int32_t unused2[2];
    Fused fused;
    uint8_t unused3[120];
    // Drops what holds only in a running net, kernels and addresses, and keeps the planned sizes
    // and the activation.
    void forget() {
        statistics.kernel = normal.kernel = nullptr;
        mean.data = variance.data = 0;
    }
};
static_assert(sizeof(NormState) == 876);
#pragma pack(pop)

/// `Self` has groups(call), the sets of channels that are normalised together, and their activation's code.
template <class Self>
struct Norm : Operator {
    using State = NormState;

    // The state arrives zeroed, so just the other values are set. FLT_MAX means no maximum until
    // plan() finds kRelu6.
    static void construct(void* state) {
        auto& s = *static_cast<State*>(state);
        s.unused2[0] = s.unused2[1] = -1;
        s.fused.most = FLT_MAX;
    }
    // Takes one image whose channels divide evenly into groups. The test for groups > 0 has to
    // precede the remainder, which would divide by zero.
    static bool fits(const Call& c) {
        const int32_t groups = Self::groups(c);
        return sameSizes(c) && c.in().dims[0] == 1 && groups > 0 && c.in().dims[1] % groups == 0;
    }
    static NetStatus prepare(const Call& c) {
        const int32_t channels = c.in().dims[1];
        if (!fits(c)) return NetStatus::invalid;
        if (c.constants() == 0) {
            // The second kernel takes constants 0 and 1 by position, so the ones have to be
            // appended before the zeros.
            NN_TRY(appendVector(c, channels, [](const Call&, int32_t) { return 1.0f; }));
            NN_TRY(appendVector(c, channels, [](const Call&, int32_t) { return 0.0f; }));
        }
        if (c.constants() > 3) return NetStatus::invalid;
        // Slopes go to index 2, where reshape() looks for them. Conversion follows once the
        // constants are complete.
        NN_TRY(ensureSlopes(c, 2, Self::activation(c)));
        return convertConstants(c);
    }
    static NetStatus plan(const Call& c) {
        State& s = c.state<State>();
        for (TovN_Blob_Stru* const blob : {&s.mean, &s.variance}) {
            *blob = c.in();
            // 32 channels in 4 groups give dims of {1, 4, 1, 1, 1} and device_dims of {1, 1, 4}:
            // one number for each group, in the input's type.
            const int32_t dims[] = {c.in().dims[0], Self::groups(c), 1, 1, 1};
            std::copy(std::begin(dims), std::end(dims), blob->dims);
            blob->device_dims[0] = blob->device_dims[1] = 1;
            blob->device_dims[2] = static_cast<uint32_t>(Self::groups(c));
        }
        s.fused.plan(Self::activation(c));
        return NetStatus::ok;
    }
    static NetStatus bind(const Call& c) {
        State& s = c.state<State>();
        NN_TRY(createKernel(s.statistics, "instance_norm_step0", c.type()));
        NN_TRY(createKernel(s.normal, "instance_norm_step1", c.type()));
        for (TovN_Blob_Stru* const blob : {&s.mean, &s.variance}) {
            OclData* const data = TovN_Ocl_NewBuffer(blob->data_type, 1, 1, blob->device_dims[2], 1, 1, 1);
            if (!data) return kNoObject;
            blob->data = reinterpret_cast<uint64_t>(data);
        }
        return NetStatus::ok;
    }
    // bind() made the buffers, so they are deleted here. The zeroed address keeps a second call
    // from deleting the same object.
    static NetStatus unbind(const Call& c) {
        State& s = c.state<State>();
        for (Stage* const stage : {&s.statistics, &s.normal}) TovN_Ocl_ReleaseKernel(stage);
        for (TovN_Blob_Stru* const blob : {&s.mean, &s.variance}) {
            TovN_Ocl_DeleteData(dataOf(*blob));
            blob->data = 0;
        }
        return NetStatus::ok;
    }
    static NetStatus reshape(const Call& c) {
        State& s = c.state<State>();
        const TovN_Blob_Stru &in = c.in(), &out = c.out();
        if (!fits(c)) return NetStatus::invalid;
        // Planes of H by W in each group, exact because fits() has checked the division: 32
        // channels of depth 1 in 4 groups make 8. For InstanceNorm this is the depth.
        const int32_t groups = Self::groups(c), planes = in.dims[1] * in.dims[4] / groups;
        for (const TovN_Blob_Stru* const blob : {&s.mean, &s.variance}) {
            // Buffers keep their planned size, so fewer groups than planned still fit and more are
            // refused.
            const bool enough = static_cast<uint32_t>(groups) <= blob->device_dims[2];
            if (!enough || blob->data_type != c.type()) return NetStatus::invalid;
        }

        const int64_t elements =
            int64_t{in.dims[2]} * up4(static_cast<uint32_t>(in.dims[3])) * (Self::kAlone ? 1 : planes);
        // Needs the kernel from bind(), whose limit counts. 64 elements get 16 items: the number
        // doubles while there are at least 8 elements for each item so far, and 64 is less than 8
        // * 16.
        const uint32_t items = itemsToAdd(s.statistics, elements, 256);
        const uint32_t local[] = {items, 1, 1};
        std::copy(std::begin(local), std::end(local), s.statistics.local);
        Arguments a(c, s.statistics);
        a.memory(dataOf(in)).numbers(in.dims[3], in.dims[2]).pitches(in).tensor(s.mean).tensor(s.variance);
        a.numbers(planes, c.word(8));
        // As wide as the local size and as high as there are groups, so one work group handles one
        // group of channels.
        NN_TRY(a.work(static_cast<int32_t>(items), groups, 1, 1, 1));

        Arguments b(c, s.normal);
        b.tensor(in).memory(dataOf(out)).numbers(out.dims[4]).pitches(out).tensor(s.mean).tensor(s.variance);
        const int32_t channels = in.dims[1];
        // With fewer images than channels in either constant, work() returns invalid.
        b.constant(c.constant(), channels).constant(c.constant(1), channels);
        b.activation(s.fused, c.constant(2), channels).numbers(planes);
        return b.work(in);
    }
    // The statistics come first because the second kernel reads them; if they are refused, it
    // isn't started.
    static NetStatus run(const Call& c) {
        State& s = c.state<State>();
        return runKernels({&s.statistics, &s.normal});
    }
};

// Each channel is a group of its own, so the remainder in fits() is zero. kAlone leaves the depth
// out when the work group is sized.
struct InstanceNorm : Norm<InstanceNorm> {
    static constexpr bool kAlone = true;
    static int32_t groups(const Call& c) { return c.in().dims[1]; }
    static uint32_t activation(const Call& c) { return c.record<InstanceNormOp>().activation; }
};
// The record gives the number of groups. Zero fails in fits(), and so does a number above
// INT32_MAX, which the cast makes negative.
struct GroupNorm : Norm<GroupNorm> {
    static constexpr bool kAlone = false;
    static int32_t groups(const Call& c) { return static_cast<int32_t>(c.record<GroupNormOp>().num_groups); }
    static uint32_t activation(const Call& c) { return c.record<GroupNormOp>().activation; }
};

#pragma pack(push, 1)
struct MaxSelectNormState : TovN_OpEnv_Stru {
    Stage stages[2];
    TovN_Blob_Stru between;
    int32_t node;
    uint8_t unused[124];
    // The node is a result of plan() and has to survive; the address is found again by reshape().
    void forget() {
        for (Stage& s : stages) s.kernel = nullptr;
        between.data = 0;
    }
};
static_assert(sizeof(MaxSelectNormState) == 388);
#pragma pack(pop)

struct MaxSelectNorm : Operator {
    using State = MaxSelectNormState;
    // -1 is no node, so reshape() stays invalid until plan() has picked one.
    static void construct(void* state) { static_cast<State*>(state)->node = -1; }
    static NetStatus prepare(const Call& c) { return sameSizes(c) ? NetStatus::ok : NetStatus::invalid; }
    static NetStatus plan(const Call& c) {
        State& s = c.state<State>();
        // The copy carries type, layout and extents, by which the pool picks a node.
        s.between = c.in();
        return planBetween(c, s.between, &s.node);
    }
    static NetStatus bind(const Call& c) {
        State& s = c.state<State>();
        NN_TRY(createKernel(s.stages[0], "max_select_norm_step0", c.type()));
        return createKernel(s.stages[1], "max_select_norm_step1", c.type());
    }
    static NetStatus unbind(const Call& c) {
        State& s = c.state<State>();
        for (Stage& stage : s.stages) TovN_Ocl_ReleaseKernel(&stage);
        // The object belongs to the pool, so it isn't deleted here.
        s.between.data = 0;
        return NetStatus::ok;
    }
    static NetStatus reshape(const Call& c) {
        State& s = c.state<State>();
        if (!sameSizes(c)) return NetStatus::invalid;
        std::copy(std::begin(c.in().dims), std::end(c.in().dims), s.between.dims);
        // Extents follow the present input; placeBetween() then checks that they still fit the
        // node from plan().
        setExtents(s.between);
        NN_TRY(placeBetween(c, s.between, s.node));
        Arguments a(c, s.stages[0]);
        a.planes(c.in()).planes(s.between).numbers(c.word(10), c.word(9));
        NN_TRY(a.work(c.in()));
        Arguments b(c, s.stages[1]);
        b.planes(s.between).planes(c.out()).numbers(c.word(9));
        return b.work(c.out());
    }
    static NetStatus run(const Call& c) {
        for (Stage& stage : c.state<State>().stages) NN_TRY(runKernels({&stage}));
        return NetStatus::ok;
    }
};

struct Softmax : SingleKernel<Softmax> {
    // Indexed by axis. Axis 0 has no kernel and 4 is past the end, so known() admits 1 to 3.
    static constexpr const char* kNames[] = {nullptr, "softmax_axis_c", "softmax_axis_h", "softmax_axis_w"};
    static bool known(const Call& c) {
        const uint32_t axis = c.record<SoftmaxOp>().axis;
        return axis >= 1 && axis < std::size(kNames);
    }
    static const char* kernel(const Call& c) { return kNames[c.record<SoftmaxOp>().axis]; }
    static bool fits(const Call& c) { return known(c) && sameSizes(c); }
    // A running net binds without prepare(), so the axis is tested again before kernel() uses it
    // as an index.
    static NetStatus bind(const Call& c) { return known(c) ? SingleKernel::bind(c) : NetStatus::invalid; }
    static void arguments(const Call& c, Arguments& a) { a.volumes(c.in()).volumes(c.out()); }
};

}  // namespace
}  // namespace tov::nn::opencl

// The macro opens the namespace itself, and the structs are unnamed outside this file, so these
// lines have to stay here. The number becomes part of class_ref in each new state.
OCL_OPERATOR(Softmax, 0x81)
OCL_OPERATOR(InstanceNorm, 0x118)
OCL_OPERATOR(GroupNorm, 0x137)
OCL_OPERATOR(MaxSelectNorm, 0x19d)
