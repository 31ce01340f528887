/*
 * Gives the elements of a tensor new sizes by describing input and output as views and letting
 * reshape() copy between them. The reshape operator sends floats through mf_TovN_Reshape_C_FL one
 * image at a time if the batch sizes agree, and bytes as a whole blob. The flatten operator hands
 * both types over directly. Neither operator works in place, because elements would be overwritten
 * before they are read.
 */
#include "nn/vector/reshape.h"

#include <algorithm>

#include "nn/graph/log.h"
#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

// Channels stand behind height and width here, while the batch stays in front.
constexpr std::array<int, kAxes> kChannelsLast{kAxisN, kAxisH, kAxisW, kAxisC, kAxisD};

constexpr const char* kReshape = "mf_TovN_Reshape_OpEnv_Neon_run";

NetStatus reshapeFloats(const TovN_Blob_Stru* inBlob, const TovN_Blob_Stru* outBlob) {
    const auto in = tensor<float>(inBlob), out = tensor<float>(outBlob);
    // With equal batch sizes no element changes its image, so each image can be treated alone. Two
    // empty batches skip the loop and succeed.
    if (in.n == out.n) {
        for (int n = 0; n < out.n; ++n) {
            NN_TRY(trace(mf_TovN_Reshape_C_FL(in.planeAt(n, 0), in.c, in.h, in.w,
                                              static_cast<int32_t>(in.plane), out.planeAt(n, 0), out.c, out.h,
                                              out.w, static_cast<int32_t>(out.plane), 0, nullptr),
                         {kReshape, 306}, "Error: mf_TovN_Reshape_C_FL."));
        }
        return NetStatus::ok;
    }
    // The planes of one image become images.
    if (in.n == 1 && out.c == 1 && in.h == out.h && in.w == out.w && in.c == out.n) {
        // For example, 1 x 8 x 4 x 4 becomes 8 x 1 x 4 x 4. The kernel above can't do this, as it
        // sees one image at a time.
        return reshape(view(inBlob), view(outBlob));
    }
    return fail({kReshape, 319}, NetStatus::unsupported, "[ERROR] Unsupported reshape.");
}

NetStatus reshapeBytes(const TovN_Blob_Stru* in, const TovN_Blob_Stru* out) {
    if (in->data == out->data || in->dims[0] != out->dims[0]) return NetStatus::invalid;
    // The counts are compared first so that a mismatch gets its own message. Blobs that share
    // memory or differ in batch size are refused above without one.
    if (view(in).count() == view(out).count()) return reshape(view(in), view(out));
    return fail({"mf_TovN_Reshape_C_Qua", 150}, NetStatus::invalid,
                "Error: Reshape iInCh*iInH*iInW != iOutCh*iOutH*iOutW.");
}

// Copies `count` floats of each plane and leaves gaps in the output as they were. The side without
// gaps passes `count` as its pitch: with 2 channels, a count of 6 and a pitch of 8, removing gaps
// reads at 0 and 8 and writes at 0 and 6.
void copyPlanes(const float* in, ptrdiff_t inPitch, int channels, int count, float* out, ptrdiff_t outPitch) {
    for (int c = 0; c < channels; ++c) std::copy_n(in + c * inPitch, count, out + c * outPitch);
}

}  // namespace

void qcDePitch(const float* in, int32_t channels, int32_t count, int32_t pitch, float* out) {
    // A negative number is logged and nothing more; the loop in copyPlanes() then doesn't run.
    if (channels < 0) logMessage("qcDePitch() parameters error!\n");
    copyPlanes(in, pitch, channels, count, out, count);
}

void qcEnPitch(const float* in, int32_t channels, int32_t count, int32_t pitch, float* out) {
    if (channels < 0) logMessage("qcEnPitch() parameters error!\n");
    copyPlanes(in, count, channels, count, out, pitch);
}

NetStatus mf_TovN_Reshape_C_FL(const float* in, int32_t inChannels, int32_t inHeight, int32_t inWidth,
                               int32_t inPlane, float* out, int32_t outChannels, int32_t outHeight,
                               int32_t outWidth, int32_t outPlane, uint32_t, float*) {
    if (in == out || !in || !out) return NetStatus::invalid;
    // The width is passed a second time as the distance between rows: rows follow each other
    // directly, and gaps can lie only at the end of a plane.
    const auto from = planesAt(in, inChannels, inHeight, inWidth, inWidth, inPlane);
    const auto to = planesAt(out, outChannels, outHeight, outWidth, outWidth, outPlane);
    if (reshape(viewOf(from), viewOf(to)) == NetStatus::ok) return NetStatus::ok;
    return fail({"mf_TovN_Reshape_C_FL", 143}, NetStatus::invalid,
                "Error: Reshape iInCh(%d)*iInH(%d)*iInW(%d) != iOutCh(%d)*iOutH(%d)*iOutW(%d).\n", inChannels,
                inHeight, inWidth, outChannels, outHeight, outWidth);
}

NetStatus mf_TovN_Reshape_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr uint32_t kReorderChannelsLast = 4;
    const auto& op = *at<ReshapeOp>(net, offset);
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    const bool floats = holds<float>(in);
    if (!floats && !holds<uint8_t>(in)) {
        return fail({kReshape, 326}, NetStatus::unsupported, "Error: Unsupported Data Type.");
    }
    if (!out || !in->data || !out->data) return NetStatus::invalid;
    // Floats in place are refused with a message, ahead of the choice of path. Bytes in place are
    // turned away further down, in either branch.
    if (floats && in->data == out->data) {
        return fail({kReshape, 231}, NetStatus::unsupported,
                    "Error: Unsupported Inplace Operation in reshape.");
    }
    // Both views are turned alike, so elements are matched up with channels counted behind width
    // instead of before height.
    if (op.reorder == kReorderChannelsLast) {
        if (in->data == out->data) return NetStatus::invalid;
        return reshape(view(in).turned(kChannelsLast), view(out).turned(kChannelsLast));
    }
    return floats ? reshapeFloats(in, out)
                  : trace(reshapeBytes(in, out), {kReshape, 217}, "Error: mf_TovN_Reshape_C_FL.");
}

NetStatus mf_TovN_Flatten_C_FL(const float* in, int32_t channels, int32_t height, int32_t width,
                               int32_t plane, int32_t firstAxis, int32_t lastAxis, float* out) {
    constexpr int kPixel = 4;
    if (!in || !out) {
        return fail({"mf_TovN_Flatten_C_FL", 39}, NetStatus::invalid, "pfInData: %p, pfOutData: %p\n",
                    static_cast<const void*>(in), static_cast<const void*>(out));
    }
    // The axes are checked but don't influence the result, since all three sizes are multiplied in
    // any case: 2 x 3 x 5 gives 30 channels of 1 x 1.
    if (firstAxis < 0 || firstAxis >= lastAxis || lastAxis > 2) return NetStatus::invalid;
    const int count = channels * height * width;
    return reshape(viewOf(planesAt(in, channels, height, width, width, plane)),
                   viewOf(planesAt(out, count, 1, 1, 1, kPixel)));
}

NetStatus mf_TovN_Flatten_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_Flatten_OpEnv_Neon_run";
    const auto& op = *at<FlattenOp>(net, offset);
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    const bool floats = holds<float>(in);
    if (!floats && !holds<uint8_t>(in)) {
        return fail({kName, 161}, NetStatus::unsupported, "Error: Unsupported Data Type.");
    }
    if (!out) return NetStatus::invalid;
    // An empty output batch counts as done, before data pointers are looked at.
    if (out->dims[0] < 1) return NetStatus::ok;
    // Two null pointers are equal as well, so null is excluded first and not reported as an
    // operation in place.
    if (in->data && in->data == out->data) {
        return floats ? fail({kName, 125}, NetStatus::unsupported,
                             "Error: Unsupported Inplace Operation in Flatten.")
                      : fail({kName, 89}, NetStatus::unsupported,
                             "Error: Unsupported Inplace Operation in Flatten Quant.");
    }
    return trace(reshape(view(in), view(out)), {kName, floats ? 154 : 113},
                 floats ? "Error: mf_TovN_Flatten_C_FL." : "Error: mf_TovN_Flatten_C_Qua.");
}
