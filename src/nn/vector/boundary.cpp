// Where callers' memory meets the network's: bytes and floats in any layout, and pictures as cameras give
// them. Those lie in the tensor plane by plane, the chroma in its second channel.
#include "nn/graph/user_buffer.h"
#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

// A text and the number that goes to fail() with the routine's name. Only the layout text has a
// place for a value.
struct Message {
    int line;
    const char* text;
};

/// Where inputs and outputs differ in what they say.
struct Messages {
    // The routine whose name stands in the refusals. Both directions share the code below and
    // differ in this table only.
    const char* routine;
    Message type, layout, semiPlanar, planar, planar422, packed, transform;

    // `value` is passed on even for texts without a placeholder; callers that have nothing to show
    // leave it 0.
    NetStatus refuse(NetStatus status, const Message& m, int value = 0) const {
        return fail({routine, m.line}, status, m.text, value);
    }
};

constexpr Messages kInputMessages = {"mf_TovN_Input_OpEnv_Neon_run",
                                     {525, "Error: Unsupported Data Type in Input_OpEnv_Neon."},
                                     {459, "Error: Unsupported Data Layout (%d).\n"},
                                     {282, "[ERROR] Wrong channel size in NV21 or NV12 format!"},
                                     {355, "[ERROR] Wrong channel size in YV12 or I420 format!"},
                                     {400, "[ERROR] Wrong channel size in YUV422P format!"},
                                     {443, "[ERROR] The YUYV's channel size is wrong in input layer!"},
                                     {336, "[ERROR] Unsupported data layout transform in Input OpEnv!"}};
constexpr Messages kOutputMessages = {"mf_TovN_Output_OpEnv_Neon_run",
                                      {421, "[ERROR] Unsupported Data Type in output."},
                                      {415, "[ERROR] Unsupported Layout of Output Data (%d).\n"},
                                      {239, "[ERROR] Wrong channel size in NV21 or NV12 format!"},
                                      {310, "[ERROR] Wrong channel size in YV12 format!"},
                                      {354, "[ERROR] Wrong channel size in YUV422P format of output!"},
                                      {399, "[ERROR] The channel size of output of YUYV is wrong!"},
                                      {291, "[ERROR] Unsupported data layout transform in Output OpEnv!"}};

/// One end of a network: the caller's buffer and the tensor behind it.
struct End {
    // The caller's address as an integer, as the operator stores it. transferPicture turns it back
    // into a pointer.
    uint64_t data;
    uint32_t layout;
    // This and `blob` are references into the operator and the graph, so an End must not outlive
    // the run that made it.
    const int32_t (&align)[4];
    const TovN_Blob_Stru& blob;
    Direction direction;
    const Messages& messages;

    // `inside` supplies the sizes and the width of an element. The result describes the caller's
    // memory with the same axes, so transfer() can walk both together.
    View user(const View& inside) const { return userTensor(data, layout, Alignment(align), inside); }
};

/// Chroma planes of half the width. The second one begins in the middle of the tensor's channel.
NetStatus transferChroma(const End& end, const View& user, View channel, int plane) {
    // With 6 rows of 16 bytes the second plane begins at byte 48. The product is halved, not the
    // number of rows: with 5 rows of 16 it begins at byte 40, in the middle of a row.
    channel.data += plane * (channel.size[kAxisH] * channel.step[kAxisH] / 2);
    // The tensor's channel is as wide as the luma, a chroma plane isn't. Without this the sizes of
    // the two views would differ.
    channel.size[kAxisW] = user.size[kAxisW];
    if (end.layout != TOVN_LAYOUT_YUV422P) {
        return transfer(user, channel.part(kAxisH, 0, user.size[kAxisH]), end.direction);
    }
    // Two rows share one of the tensor's.
    for (int odd = 0; odd < 2; ++odd) {
        // Even rows go first and are one more if the number is odd: of 5 rows, 0, 2 and 4 make
        // three and 1 and 3 make two.
        View half = channel.part(kAxisH, 0, (user.size[kAxisH] + 1 - odd) / 2);
        // Odd rows lie in the same tensor rows, right behind the even ones. With chroma 8 bytes
        // wide, row 1 starts at byte 8 of tensor row 0.
        half.data += odd * user.size[kAxisW];
        NN_TRY(transfer(user.every(kAxisH, odd, 2, half.size[kAxisH]), half, end.direction));
    }
    return NetStatus::ok;
}

NetStatus transferPicture(const End& end) {
    const View inside = view(&end.blob);
    // Sizes come from the tensor alone. The caller's buffer has to be large enough for them with
    // its alignment, and nothing here can check that.
    const int n = inside.size[kAxisN], h = inside.size[kAxisH], w = inside.size[kAxisW];
    const Picture picture = userPlanes(end.layout, h, w, Alignment(end.align));
    auto* const data = reinterpret_cast<uint8_t*>(end.data);
    // Plane 0 belongs to the first channel. For YUYV it is the whole picture.
    NN_TRY(transfer(planeView(data, picture, 0, n), inside.part(kAxisC, 0, 1), end.direction));
    const bool shared = end.layout != TOVN_LAYOUT_YUV422P;  // two rows have one of chroma
    // A single row has no chroma where two rows share it, so the second channel stays untouched.
    // YUV422P has chroma for each row and goes on even with one.
    if ((h < 2 && shared) || end.layout == TOVN_LAYOUT_YUYV) return NetStatus::ok;

    const View channel = inside.part(kAxisC, 1, 1), chroma = planeView(data, picture, 1, n);
    if (end.layout == TOVN_LAYOUT_NV21 || end.layout == TOVN_LAYOUT_NV12) {
        // Rounded down: 5 rows of luma have 2 of chroma.
        const View rows = channel.part(kAxisH, 0, h / 2);
        // With equal layouts the bytes go over as they are. Otherwise both sides are seen as
        // pairs, one of them reversed, so that U and V change places on the way.
        return end.blob.layout == end.layout
                   ? transfer(chroma, rows, end.direction)
                   : transfer(pairs(chroma, true), pairs(rows, false), end.direction);
    }
    // The caller's planes keep their order: the first fills the front half of the channel, the
    // second the back half. YV12 and I420 take the same way.
    NN_TRY(transferChroma(end, chroma, channel, 0));
    return transferChroma(end, planeView(data, picture, 2, n), channel, 1);
}

/// Buffer and tensor both hold bytes.
NetStatus transferBytes(const End& end) {
    // Floats going out come here too, but their layout is then one of the first two, which work
    // for elements of any width. The other layouts count bytes.
    const Messages& m = end.messages;
    const int channels = end.blob.dims[1];
    const View inside = view(&end.blob);
    switch (end.layout) {
        case TOVN_LAYOUT_NCHW:
        case TOVN_LAYOUT_NHWC:
            // These take any number of channels. The checks below are for pictures, which need a
            // second channel for chroma, or only one if it is interleaved with the luma.
            return transfer(end.user(inside), inside, end.direction);
        case TOVN_LAYOUT_NV21:
        case TOVN_LAYOUT_NV12: {
            if (channels != 2) return m.refuse(NetStatus::invalid, m.semiPlanar);
            // From an NV12 tensor nobody has ever read an NV21 picture.
            const bool known = end.blob.layout == TOVN_LAYOUT_NV21 ||
                               (end.blob.layout == TOVN_LAYOUT_NV12 &&
                                (end.direction == Direction::in || end.layout == TOVN_LAYOUT_NV12));
            // An NV21 tensor serves both orders in both directions. An NV12 tensor takes both but
            // gives only its own, and a tensor of another layout is refused.
            if (!known) return m.refuse(NetStatus::unsupported, m.transform);
            break;
        }
        case TOVN_LAYOUT_YV12:
        case TOVN_LAYOUT_I420:
            if (channels != 2) return m.refuse(NetStatus::invalid, m.planar);
            break;
        case TOVN_LAYOUT_YUV422P:
            if (channels != 2) return m.refuse(NetStatus::invalid, m.planar422);
            break;
        case TOVN_LAYOUT_YUYV:
            if (channels != 1) return m.refuse(NetStatus::invalid, m.packed);
            break;
        default:
            return m.refuse(NetStatus::unsupported, m.layout, static_cast<int>(end.layout));
    }
    return transferPicture(end);
}

/// The caller's bytes as floats of the same value.
NetStatus readBytesAsFloats(const End& end) {
    // Sizes and target come from the float tensor, steps in the source from a separate view of the
    // caller's bytes.
    const auto to = tensor<float>(&end.blob);
    View bytes = view(&end.blob);
    // Has to be set before user() is called, or the caller's steps would be worked out for
    // elements of four bytes.
    bytes.elementBytes = 1;
    const View user = end.user(bytes);
    // Neighbouring pixels needn't be neighbouring bytes: in packed NHWC with 3 channels this is 3,
    // and x = 2 reads byte 6 of the row.
    const ptrdiff_t step = user.step[kAxisW];
    forChannels(to, [&](int n, int c) {
        for (int y = 0; y < to.h; ++y) {
            const uint8_t* const from =
                user.data + n * user.step[kAxisN] + c * user.step[kAxisC] + y * user.step[kAxisH];
            float* const row = &to.at(n, c, y, 0);
            for (int x = 0; x < to.w; ++x) row[x] = from[x * step];
        }
    });
    return NetStatus::ok;
}

}  // namespace

// The order of the checks matters: an operator without a type and a window both end before anyone
// asks for the caller's buffer.
NetStatus mf_TovN_Input_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<InputOp>(net, offset);
    const TovN_Blob_Stru* const blob = top(net, op);
    const Messages& m = kInputMessages;
    if (!blob) return NetStatus::invalid;
    // No type on either side means there is nothing to bring in. A tensor that does have one would
    // stay unfilled, so that is an error.
    if (op.user_data_type == kNone) {
        return blob->data_type == kNone ? NetStatus::ok : NetStatus::invalid;
    }
    // Succeeds without copying, even if `user_data` is null.
    if (isWindow(*blob)) return NetStatus::ok;
    if (!op.user_data || !blob->data) return NetStatus::invalid;
    const End end{op.user_data, op.user_layout, op.align, *blob, Direction::in, m};
    const bool flat = op.user_layout == TOVN_LAYOUT_NCHW || op.user_layout == TOVN_LAYOUT_NHWC;
    if (op.user_data_type == kFloat32) {
        // Floats are only copied, never converted, and come as whole channels or interleaved, not
        // as pictures.
        if (!flat || !holds<float>(blob)) {
            return fail({m.routine, 224}, NetStatus::unsupported, "Error: Unsupported Data Layout.");
        }
        const View inside = view(blob);
        return transfer(end.user(inside), inside, Direction::in);
    }
    if (op.user_data_type != kU8) return m.refuse(NetStatus::unsupported, m.type);
    if (holds<uint8_t>(blob)) return transferBytes(end);
    // Bytes can go into a tensor of bytes, in any layout, or into one of floats, where only NCHW
    // and NHWC are possible.
    if (!holds<float>(blob)) {
        return fail({m.routine, 509}, NetStatus::unsupported, "Error: Unsupported Data Layout.");
    }
    // A picture for a tensor of floats gives `invalid`, unlike the other combinations, which give
    // `unsupported`.
    return flat ? readBytesAsFloats(end)
                : fail({m.routine, 503}, NetStatus::invalid, "[ERROR] The data type of output.");
}

NetStatus mf_TovN_Output_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    const auto& op = *at<OutputOp>(net, offset);
    const TovN_Blob_Stru* const blob = bottom(net, op);
    const Messages& m = kOutputMessages;
    if (!blob || !op.user_data || !blob->data) return NetStatus::invalid;
    // Both sides must hold the same type, floats or bytes. Bytes become floats on the way in, but
    // nothing is converted on the way out.
    const bool floats = op.user_data_type == kFloat32 && holds<float>(blob);
    if (!floats && (op.user_data_type != kU8 || !holds<uint8_t>(blob))) {
        return m.refuse(NetStatus::unsupported, m.type);
    }
    // Floats have one layout besides the planar one, whatever callers write there.
    const uint32_t layout =
        floats && op.user_layout != TOVN_LAYOUT_NHWC ? uint32_t{TOVN_LAYOUT_NCHW} : op.user_layout;
    const End end{op.user_data, layout, op.align, *blob, Direction::out, m};
    // Serves floats as well: `layout` is then NCHW or NHWC, so they never reach the code for
    // pictures.
    return transferBytes(end);
}
