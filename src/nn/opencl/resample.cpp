// Operators that change the size of planes.
#include <cstdio>

#include "nn/opencl/constants.h"

namespace tov::nn::opencl {
namespace {

#pragma pack(push, 1)
// Enlarges or shrinks planes, by free ratios or by whole factors. The bilinear and nearest
// operators share a state and a base that derives input pixels per output pixel from the current
// sizes whenever arguments are set. The two upsampling operators instead put their factors into
// the kernel's name and accept only outputs that are exactly that many times the input.
struct ResizeState : TovN_OpEnv_Stru {
    Stage stage;
    float ratioX, ratioY;
    uint8_t unused[128];
    void forget() { stage.kernel = nullptr; }
};
static_assert(sizeof(ResizeState) == 212);
#pragma pack(pop)

template <class Self>
struct Resize : SingleKernel<Self> {
    using State = ResizeState;

    // Ratios belong to one set of sizes; they go back to 0 here and are found again with the next
    // arguments.
    static NetStatus unbind(const Call& c) {
        c.state<State>().ratioX = c.state<State>().ratioY = 0;
        return SingleKernel<Self>::unbind(c);
    }
    /// Input pixels for one of the output. With `corners` the first and last ones of both coincide.
    static void findRatios(const Call& c, bool corners) {
        const auto ratio = [&](int axis) {
            // From 4 to 8 pixels the ratio is 4/8 = 0.5, and with corners 3/7, about 0.43, as the
            // gaps between pixels count then. An output of one pixel has no gap, so it keeps the
            // plain ratio instead of dividing by 0.
            const int32_t in = c.in().dims[axis], out = c.out().dims[axis],
                          inset = corners && out >= 2 ? 1 : 0;
            return static_cast<float>(in - inset) / static_cast<float>(out - inset);
        };
        c.state<State>().ratioX = ratio(3);
        c.state<State>().ratioY = ratio(2);
    }
    static Arguments& plane(Arguments& a, const TovN_Blob_Stru& b) {
        return a.memory(dataOf(b)).numbers(b.dims[3], b.dims[2]).pitches(b);
    }
};

struct ResizeBilinear : Resize<ResizeBilinear> {
    static constexpr const char* kKernel = "resize_bilinear";
    static void arguments(const Call& c, Arguments& a) {
        const auto& op = c.record<ResizeBilinearOp>();
        const State& s = c.state<State>();
        // Has to run before the ratios are read below; `s` refers to the same state and so sees
        // the new values.
        findRatios(c, op.align_corners != 0);
        // The inner call runs first, which puts the input's arguments before the output's. The
        // corners reach this kernel only through the ratios.
        plane(plane(a, c.in()), c.out()).numbers(float{s.ratioX}, float{s.ratioY}, op.half_pixel_centers);
    }
};

struct ResizeNearest : Resize<ResizeNearest> {
    static constexpr const char* kKernel = "resize_nearest";
    static void arguments(const Call& c, Arguments& a) {
        const State& s = c.state<State>();
        const uint32_t corners = c.word(8), centres = c.word(9);
        findRatios(c, corners != 0);
        // Unlike the bilinear kernel, this one is also told about the corners, after the centres.
        a.tensor(c.in()).tensor(c.out()).numbers(float{s.ratioX}, float{s.ratioY}, centres, corners);
        a.numbers(c.in().dims[3], c.in().dims[2]);
    }
};

/// Each factor is a kernel of its own.
struct UpSample : SingleKernel<UpSample> {
    static bool fits(const Call& c) {
        const auto factor = static_cast<int32_t>(c.record<UpsampleOp>().stride);
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        // With factor 2 a plane of 16 x 16 must become 32 x 32, while depth and channels stay.
        return out[3] == factor * in[3] && out[2] == factor * in[2] && out[4] == in[4] && out[1] == in[1] &&
               c.in().data_type == c.out().data_type;
    }
    static NetStatus bind(const Call& c) {
        const uint32_t factor = c.record<UpsampleOp>().stride;
        char name[64];
        // The name depends on the record alone, so new sizes never call for another kernel, as
        // they can in pooling.
        std::snprintf(name, sizeof name, "upsample_%ux%u", factor, factor);
        return createKernel(c.state<SingleState>().stage, name, c.type());
    }
    static void arguments(const Call& c, Arguments& a) {
        const auto& op = c.record<UpsampleOp>();
        const TovN_Blob_Stru& out = c.out();
        a.tensor(c.in()).memory(dataOf(out)).numbers(out.dims[3], out.dims[2]).pitches(out);
        a.numbers(op.stride, op.stride, float{op.scale});
    }
};

struct Upsample3d : SingleKernel<Upsample3d> {
    static bool fits(const Call& c) {
        const auto& op = c.record<Upsample3dOp>();
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        // Axis 3 is the width, 2 the height and 4 the depth.
        const auto times = [&](int axis, uint32_t factor) {
            return out[axis] == static_cast<int32_t>(factor) * in[axis];
        };
        return times(3, op.factor_w) && times(2, op.factor_h) && times(4, op.factor_d) && out[1] == in[1] &&
               c.in().data_type == c.out().data_type;
    }
    static NetStatus bind(const Call& c) {
        const auto& op = c.record<Upsample3dOp>();
        char name[64];
        // The name has depth first, whereas the arguments have width first: factors of 1 in depth
        // and 2 in height and width give upsample3d_1x2x2 but the numbers 2, 2, 1.
        std::snprintf(name, sizeof name, "upsample3d_%ux%ux%u", op.factor_d, op.factor_h, op.factor_w);
        return createKernel(c.state<SingleState>().stage, name, c.type());
    }
    static void arguments(const Call& c, Arguments& a) {
        const auto& op = c.record<Upsample3dOp>();
        a.volumes(c.in()).volumes(c.out()).numbers(op.factor_w, op.factor_h, op.factor_d);
    }
};

}  // namespace
}  // namespace tov::nn::opencl

OCL_OPERATOR(ResizeBilinear, 0x11e)
OCL_OPERATOR(UpSample, 0x125)
OCL_OPERATOR(ResizeNearest, 0x12f)
OCL_OPERATOR(Upsample3d, 0x1bf)
