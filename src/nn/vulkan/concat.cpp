/*
 * Joins up to eight inputs along the channels, with one kernel per input that copies it to its
 * place in the shared output. bind() checks each input just before it records it, and the running
 * channel count gives the next input its offset.
 */
#include "nn/vulkan/op.h"

namespace tov::nn::vulkan {
namespace {

constexpr uint32_t kMostInputs = 8;

#pragma pack(push, 1)
struct ConcatState : TovN_OpEnv_Stru {
    KernelHandle kernel[kMostInputs];
    WorkSize local[kMostInputs];
    void release() {
        for (KernelHandle& k : kernel) destroyKernel(k);
    }
    void forget() {
        for (KernelHandle& k : kernel) k = {};
    }
};
#pragma pack(pop)
static_assert(sizeof(ConcatState) == 164);

/// Channels behind each other. Groups of four channels are copied whole, so all inputs but the last need
/// whole ones.
struct Concat : Operator {
    using State = ConcatState;

    static NetStatus bind(const Call& c) {
        const uint32_t inputs = c.header().bottoms.count;
        const auto& op = c.record<ConcatOp>();
        if (inputs > kMostInputs || op.axis != 1 || op.activation > kRelu6) return NetStatus::invalid;
        const Planes out = planesOf(c.out());
        const bool images = usesImages();
        int32_t channels = 0;
        for (uint32_t i = 0; i < inputs; ++i) {
            const Planes in = planesOf(c.in(i));
            // Subtracting avoids a sum that could overflow; `channels` never exceeds out.c here.
            if (in.w != out.w || in.h != out.h || in.c > out.c - channels) return NetStatus::badShape;
            // Tests what came before, not this input: 4 + 6 channels pass, 6 + 4 fail at the
            // second.
            if (channels % 4 != 0) return NetStatus::invalid;
            // Images count in groups of four channels, buffers in pixels of such groups: behind 8
            // channels of 10 x 5 pixels it is 2 or 100.
            const int32_t offset = channels / 4 * (images ? 1 : in.w * in.h);
            NN_TRY(vulkan::record(c, c.state<State>().kernel[i], c.state<State>().local[i],
                                  {"concat",
                                   words(2, op.activation),
                                   {{objectOf(c.in(i)), kRead}, {objectOf(c.out()), kWritten}},
                                   words(in, out, offset),
                                   workOf(out),
                                   {32, 32, 32}}));
            channels += in.c;
        }
        return NetStatus::ok;
    }
};

}  // namespace
}  // namespace tov::nn::vulkan

VULKAN_OPERATOR(Concat, 0x25b)
