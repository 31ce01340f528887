/*
 * Rectifies floats plane by plane: what isn't positive becomes zero or is multiplied by a slope,
 * and one type also stops at 6. activate() translates an operator's activation code into a type
 * and a slope array, then calls mf_TovN_Relu_Neon_FL image by image with the same memory as input
 * and output. That kernel checks its arguments and hands each channel to rectify(), which picks
 * the formula once, outside the loop in map().
 */
#include "nn/vector/relu.h"

#include "base/independent.h"

namespace tov::nn::vector {
namespace {

enum Type : int32_t { kPlain = 0, kSloped = 1, kSlopedToo = 2, kUpTo6 = 3 };

template <class F>
void map(const float* in, float* out, int32_t count, F f) {
    // out[i] depends on in[i] alone, so the iterations can run in any order and `in` may equal
    // `out`.
    TOV_INDEPENDENT
    for (int32_t i = 0; i < count; ++i) out[i] = f(in[i]);
}

void rectify(const float* in, float* out, int32_t count, int32_t type, float slope) {
    switch (type) {
        case kPlain:
            // The comparison is false for NaN, which is why NaN passes through. Written as x > 0 ?
            // x : 0 it would become 0.
            return map(in, out, count, [](float x) { return x <= 0 ? 0 : x; });
        case kSloped:
        case kSlopedToo:
            return map(in, out, count, [=](float x) { return x <= 0 ? x * slope : x; });
        case kUpTo6:
            return map(in, out, count, [](float x) {
                const float low = x <= 0 ? 0 : x;
                return low >= 6 ? 6 : low;
            });
        default:
            return;
    }
}

// Logs under the kernel's name and turns the status into the plain integer of the C interface;
// activate() casts it back.
uint32_t refused(int line, const char* format, auto... arguments) {
    return static_cast<uint32_t>(
        fail({"mf_TovN_Relu_Neon_FL", line}, NetStatus::invalid, format, arguments...));
}

}  // namespace

NetStatus activate(TovN_Net_Stru* net, const TovN_Op_Stru& op, uint32_t activation, const Tensor<float>& out,
                   const ActivationLog& log) {
    if (activation == kNoActivation) return NetStatus::ok;
    if (activation > kPrelu) {
        return fail({log.routine, log.unknownLine}, NetStatus::invalid, "%s: Unsupported relu(%d) in %s.\n",
                    log.mark, static_cast<int>(activation), log.operation);
    }
    const bool sloped = activation == kPrelu;
    const float none = 0;
    // The kernel refuses a null slope pointer for every type, so types without slopes point at a
    // local zero. PReLU without constants passes null on purpose and fails there; count - 1 would
    // otherwise name a constant that doesn't exist.
    const float* const slopes = !sloped           ? &none
                                : op.consts.count ? constantData<float>(net, op, op.consts.count - 1)
                                                  : nullptr;
    // Accepted codes other than kPrelu and kRelu6 end up as max(x, 0).
    const int32_t type = sloped ? kSlopedToo : activation == kRelu6 ? kUpTo6 : kPlain;
    for (int n = 0; n < out.n; ++n) {
        float* const item = out.planeAt(n, 0);
        const auto status = static_cast<NetStatus>(
            mf_TovN_Relu_Neon_FL(item, out.c, out.h, out.w, static_cast<int32_t>(out.plane), item, out.c,
                                 out.h, out.w, type, slopes, sloped ? out.c : 1));
        // The first failure ends the loop. Images before it have already been rectified in place.
        if (status == NetStatus::ok) continue;
        return sloped ? fail({log.routine, log.slopesLine}, status, "%s: mf_TovN_Relu_Neon_FL(PReLU) in %s",
                             log.mark, log.operation)
                      : fail({log.routine, log.commonLine}, status,
                             "%s: mf_TovN_Relu_Neon_FL(Common ReLU/ReLU6) in %s.", log.mark, log.operation);
    }
    return NetStatus::ok;
}

}  // namespace tov::nn::vector

using namespace tov::nn::vector;

uint32_t mf_TovN_Relu_Neon_FL(const float* in, int32_t inChannels, int32_t inHeight, int32_t inWidth,
                              int32_t pitch, float* out, int32_t outChannels, int32_t outHeight,
                              int32_t outWidth, int32_t type, const float* slopes, int32_t slopeCount) {
    using Address = const void*;
    if (!in || !out || !slopes) {
        return refused(451, "pfInpImgData: %p, pfOutImgData: %p, pfSlopeBuf: %p \n", Address{in},
                       Address{out}, Address{slopes});
    }
    // With 3 channels, 1 or 3 slopes pass. With 2, the lookup for the last channel would read past
    // the array.
    if (slopeCount != 1 && slopeCount != inChannels) {
        return refused(462, "iSlopeNum: %d, iInpImgChnl: %d, iSlopeNum: %d \n", slopeCount, inChannels,
                       slopeCount);
    }
    if (inChannels != outChannels || inHeight != outHeight || inWidth != outWidth) {
        return refused(471,
                       "iInpImgWth: %d, iOutImgWth: %d, iInpImgHgt: %d, iOutImgHgt: %d,  iInpImgChnl: %d, "
                       "iOutImgChnl: %d\n",
                       inWidth, outWidth, inHeight, outHeight, inChannels, outChannels);
    }
    for (int32_t c = 0; c < inChannels; ++c) {
        // Widened before multiplying: channel 512 with a pitch of 4194304 starts at 2147483648,
        // one more than int32_t holds.
        const ptrdiff_t plane = static_cast<ptrdiff_t>(c) * pitch;
        rectify(in + plane, out + plane, pitch, type, slopes[slopeCount == 1 ? 0 : c]);
    }
    return 0;
}
