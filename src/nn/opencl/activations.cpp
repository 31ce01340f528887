// Operators that replace each element by a function of it and its channel.
#include "nn/opencl/constants.h"

namespace tov::nn::opencl {
namespace {

/// Sigmoid and its like.
template <class Self>
struct Function : SingleKernel<Self> {
    static bool fits(const Call& c) { return sameSizes(c); }
    // The order of these calls has to be that of the kernel's parameters, here and in the other
    // operators.
    static void arguments(const Call& c, Arguments& a) { a.tensor(c.in()).tensor(c.out()); }
};

// This and the next four differ in nothing but the name of their kernel.
struct Sigmoid : Function<Sigmoid> {
    static constexpr const char* kKernel = "sigmoid";
};
struct TanH : Function<TanH> {
    static constexpr const char* kKernel = "tanh";
};
struct SoftPlus : Function<SoftPlus> {
    static constexpr const char* kKernel = "softplus";
};
struct HardSwish : Function<HardSwish> {
    static constexpr const char* kKernel = "hardswish";
};
struct TovChannelMaxSelect : Function<TovChannelMaxSelect> {
    static constexpr const char* kKernel = "max_select";
};

#pragma pack(push, 1)
// `most` is written once by construct and outlives forget, which drops just the kernel.
struct RectifierState : TovN_OpEnv_Stru {
    Stage stage;
    float most;
    uint8_t unused[124];
    void forget() { stage.kernel = nullptr; }
};
// The 4 bytes of `most` and the 124 unused ones make 128 after the stage. A new field has to be
// taken out of `unused`, or this fails.
static_assert(sizeof(RectifierState) == sizeof(SingleState));
#pragma pack(pop)

/// The rectifiers differ in their slopes and maximum.
template <class Self>
struct Rectifier : SingleKernel<Self> {
    using State = RectifierState;
    static constexpr const char* kKernel = "relu";
    // Means no upper limit; ReLU6 hides it with its own.
    static constexpr float kMost = FLT_MAX;

    // Looks the maximum up in Self, so a constant in the derived operator wins over the one above.
    static void construct(void* state) { static_cast<RectifierState*>(state)->most = Self::kMost; }
    static bool fits(const Call& c) { return sameSizes(c); }
    static void arguments(const Call& c, Arguments& a) {
        const int32_t* const size = c.out().dims;
        // Width, height and channels, then the maximum from the state.
        a.tensor(c.in()).tensor(c.out()).numbers(size[3], size[2], size[1], c.state<RectifierState>().most);
        // The kernel reads one slope for each channel, even where the operator has a single one.
        a.constant(c.constant(), size[1]);
    }
};

// For rectifiers whose slope is a single number in the code or in the record. prepare spreads it
// over a vector with an entry for each channel, so that they can share the kernel with Prelu.
template <class Self>
struct PlainRectifier : Rectifier<Self> {
    static NetStatus prepare(const Call& c) {
        if (!sameSizes(c)) return NetStatus::invalid;
        // A vector is appended only if there is none yet, so preparing the same operator again
        // doesn't add a second one.
        if (c.constants() == 0) {
            NN_TRY(appendVector(c, c.out().dims[1],
                                [](const Call& call, int32_t) { return Self::slope(call); }));
        }
        return convertConstants(c);
    }
};

struct ReLU : PlainRectifier<ReLU> {
    static float slope(const Call& c) { return c.record<ReLUOp>().negative_slope; }
};
struct ReLU6 : PlainRectifier<ReLU6> {
    // With this and a slope of 0, -2 becomes 0 and 8 becomes 6.
    static constexpr float kMost = 6;
    static float slope(const Call&) { return 0; }
};
struct Prelu : Rectifier<Prelu> {
    // Its slopes are a constant of the graph, so nothing is appended here.
    static constexpr auto prepare = prepareWithConstants<Prelu, 1>;
};

struct Clamp : SingleKernel<Clamp> {
    static constexpr const char* kKernel = "clamp";
    static bool fits(const Call& c) { return sameSizes(c); }
    // Needs two constants, each with a number for every channel.
    static constexpr auto prepare = prepareWithConstants<Clamp, 2>;
    static void arguments(const Call& c, Arguments& a) {
        const int32_t channels = c.out().dims[1];
        a.tensor(c.in()).tensor(c.out()).constant(c.constant(), channels).constant(c.constant(1), channels);
    }
};

struct Gman : SingleKernel<Gman> {
    static constexpr const char* kKernel = "gman";
    static bool fits(const Call& c) { return sameSizes(c); }
    static constexpr auto prepare = prepareWithConstants<Gman, 2>;
    static void arguments(const Call& c, Arguments& a) {
        // The record has the hinges of all channels; 0 stands for the usual number.
        const int32_t channels = c.in().dims[1], hinges = static_cast<int32_t>(c.word(8)) / channels;
        // A record of 24 with 3 channels means 8 hinges each, so both constants have 24 elements.
        // A record of 0 means 16 each and 48 elements, but the kernel is still given the 0. The
        // product is made in 64 bits so that it can't overflow.
        const int64_t all = int64_t{hinges > 0 ? hinges : 16} * channels;
        a.tensor(c.in())
            .tensor(c.out())
            .constant(c.constant(), all)
            .constant(c.constant(1), all)
            .numbers(hinges);
    }
};

struct EqualSelect : SingleKernel<EqualSelect> {
    static constexpr const char* kKernel = "equal_select";
    // The second input must have the sizes and the type of the output: nothing is broadcast or
    // converted.
    static bool fits(const Call& c) {
        return sameSizes(c) && std::equal(std::begin(c.in(1).dims), std::end(c.in(1).dims), c.out().dims) &&
               c.in(1).data_type == c.out().data_type;
    }
    static void arguments(const Call& c, Arguments& a) {
        // The kernel has four tensor parameters, and the second input fills two of them.
        a.tensor(c.in()).tensor(c.in(1)).tensor(c.in(1)).tensor(c.out());
    }
};

#pragma pack(push, 1)
struct ScaleState : TovN_OpEnv_Stru {
    Stage stage;
    Fused fused;
    uint8_t unused[120];
    void forget() { stage.kernel = nullptr; }
};
// Holds the state to the size of SingleState, so whatever `fused` gains must come off `unused`.
static_assert(sizeof(ScaleState) == sizeof(SingleState));
struct NormalizeState : ScaleState {
    uint8_t unused1[8];
};
static_assert(sizeof(NormalizeState) == 212);
#pragma pack(pop)

// Multiplies by a factor, adds an offset and applies a fused activation. The constants have fixed
// places: factors at 0, offsets at 1 and slopes at 2. The prepare of each operator below has to
// leave them in this order.
template <class Self>
struct Scaling : SingleKernel<Self> {
    static constexpr const char* kKernel = "scale";
    // No upper limit, until a plan puts that of the activation in its place.
    static void construct(void* state) { static_cast<ScaleState*>(state)->fused.most = FLT_MAX; }
    static bool fits(const Call& c) { return sameSizes(c); }
    static void arguments(const Call& c, Arguments& a) {
        const int32_t channels = c.out().dims[1];
        a.tensor(c.in()).tensor(c.out()).constant(c.constant(), channels);
        a.constant(c.constants() > 1 ? c.constant(1) : c.constant(), channels);
        a.activation(c.state<ScaleState>().fused, c.constant(2), channels);
    }
};

struct Scale : Scaling<Scale> {
    using State = ScaleState;
    static NetStatus prepare(const Call& c) {
        if (!fits(c) || c.constants() < 2) return NetStatus::invalid;
        // The kernel knows one factor for each channel only.
        if (elementsOf(*c.constant()) != c.out().dims[1]) return NetStatus::invalid;
        // Puts slopes at index 2, where arguments looks for them. It has to come before
        // convertConstants, which would otherwise miss them.
        NN_TRY(ensureSlopes(c, 2, c.record<ScaleOp>().activation));
        return convertConstants(c);
    }
    static NetStatus plan(const Call& c) {
        c.state<ScaleState>().fused.plan(c.record<ScaleOp>().activation);
        return NetStatus::ok;
    }
};

/// A factor and an offset for each of up to four channels.
struct Normalize : Scaling<Normalize> {
    using State = NormalizeState;
    // Turns (x - mean) * scale into the factor and offset that the kernel knows: x * scale - scale
    // * mean. With a scale of 0.5 and a mean of 2, the offset is -1, and 6 becomes 3 - 1 = 2, the
    // same as (6 - 2) * 0.5.
    static NetStatus prepare(const Call& c) {
        const int32_t channels = c.out().dims[1];
        constexpr int kMost = std::size(NormalizeOp{}.scale);
        // The vectors appended below must get the indexes 0 to 2, so there may be no constants
        // yet. The record's arrays limit the number of channels.
        if (!fits(c) || c.constants() || channels > kMost) return NetStatus::invalid;
        using Value = float (*)(const Call&, int32_t);
        constexpr Value kFactor = [](const Call& call, int32_t i) {
            return float{call.record<NormalizeOp>().scale[i]};
        };
        constexpr Value kOffset = [](const Call& call, int32_t i) {
            const auto& op = call.record<NormalizeOp>();
            return -(op.scale[i] * op.mean[i]);
        };
        constexpr Value kZero = [](const Call&, int32_t) { return 0.0f; };
        // The order sets the indexes: factors, offsets, then zeros in the place of the slopes.
        for (const Value value : {kFactor, kOffset, kZero}) NN_TRY(appendVector(c, channels, value));
        return convertConstants(c);
    }
};

/// Operators that change nothing, and one that the converter refuses.
struct Nothing : Operator {
    struct State : TovN_OpEnv_Stru {
        void forget() {}
    };
    static NetStatus ok(const Call&) { return NetStatus::ok; }
    // Preparing one of these operators fails, while the steps below succeed without doing
    // anything.
    static NetStatus prepare(const Call&) { return NetStatus::invalid; }
    static constexpr auto bind = ok, unbind = ok, reshape = ok, run = ok;
};
struct Dropout : Nothing {};
struct Unpooling : Nothing {};
struct Unsupported : Nothing {};

}  // namespace
}  // namespace tov::nn::opencl

// A new operator above needs a line here as well, with a number of its own.
OCL_OPERATOR(ReLU, 0x80)
OCL_OPERATOR(Dropout, 0x116)
OCL_OPERATOR(Unsupported, 0x113)
OCL_OPERATOR(Gman, 0x186)
OCL_OPERATOR(Prelu, 0x11a)
OCL_OPERATOR(ReLU6, 0x11c)
OCL_OPERATOR(Scale, 0x11f)
OCL_OPERATOR(Sigmoid, 0x121)
OCL_OPERATOR(TanH, 0x128)
OCL_OPERATOR(Clamp, 0x12d)
OCL_OPERATOR(Unpooling, 0x12e)
OCL_OPERATOR(SoftPlus, 0x13b)
OCL_OPERATOR(EqualSelect, 0x1ce)
OCL_OPERATOR(HardSwish, 0x1d5)
OCL_OPERATOR(TovChannelMaxSelect, 0x269)
OCL_OPERATOR(Normalize, 0x2bd)
