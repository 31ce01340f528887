/*
 * Cuts a tensor along one axis into consecutive pieces, one for each output, and copies them. The
 * operator numbers axes with the batch as 0; one is subtracted, so 0 to 2 stand for channels,
 * height and width from there on. Floats pass through mf_TovN_Slice_C_FL, which builds a view from
 * plain sizes, and bytes use the blob's view directly. Both end in slice(), with their own routine
 * name and line numbers for the log.
 */
#include "nn/vector/slice.h"

#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

/// What tensors of one row, of one plane and of more are refused with.
struct Lines {
    const char* routine;
    int row, plane, planes;
};

/// A row can be cut in columns only, a plane not into channels.
NetStatus checkAxis(const View& in, int axis, const Lines& l) {
    // `first` is the lowest axis allowed. For 1 x 1 x 20 that is the width, for 1 x 5 x 20 the
    // height. 1 x 1 x 1 isn't a plane, as its width is 1, so all three axes pass.
    const bool plane = in.size[kAxisC] == 1 && in.size[kAxisW] > 1, row = plane && in.size[kAxisH] == 1;
    const int first = row ? 2 : plane ? 1 : 0;
    // The batch axis arrives as -1 and is refused here.
    if (axis >= first && axis <= 2) return NetStatus::ok;
    if (row) return fail({l.routine, l.row}, NetStatus::invalid, "slice not supported");
    return fail({l.routine, plane ? l.plane : l.planes}, NetStatus::invalid, "Dims: %d,  Axis: %d\n",
                plane ? 2 : 3, axis);
}

NetStatus slice(TovN_Net_Stru* net, const TovN_Op_Stru& op, const View& in, int outputs, int axis,
                const Lines& l) {
    if (in.size[kAxisN] < 1) return NetStatus::ok;
    NN_TRY(checkAxis(in, axis, l));
    int next = 0;
    for (int i = 0; i < outputs; ++i) {
        const View out = view(top(net, op, static_cast<uint32_t>(i)));
        // Views count the batch as axis 0, hence the 1 added back. The outputs' own sizes decide
        // where the cuts lie: widths of 3 and 7 start at 0 and 3.
        const int size = out.size[axis + 1];
        if (copy(in.part(axis + 1, next, size), out) != NetStatus::ok) return NetStatus::invalid;
        next += size;
    }
    return NetStatus::ok;
}

}  // namespace

NetStatus mf_TovN_Slice_C_FL(const float* in, int32_t channels, int32_t height, int32_t width, int32_t plane,
                             int32_t outputs, int32_t axis, TovN_Net_Stru* net, const TovN_Op_Stru* op) {
    auto images = planesAt(in, channels, height, width, width, plane);
    // The pointer and sizes describe a single image, so the batch size is taken from the
    // operator's input.
    images.n = bottom(net, *op)->dims[0];
    return slice(net, *op, viewOf(images), outputs, axis, {"mf_TovN_Slice_C_FL", 231, 141, 225});
}

NetStatus mf_TovN_Slice_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_Slice_OpEnv_Neon_run";
    const auto& op = *at<SliceOp>(net, offset);
    const TovN_Blob_Stru* const blob = bottom(net, op);
    const int outputs = static_cast<int>(op.tops.count), axis = static_cast<int>(op.axis) - 1;
    if (holds<float>(blob)) {
        const auto in = tensor<float>(blob);
        return trace(mf_TovN_Slice_C_FL(in.data, in.c, in.h, in.w, static_cast<int32_t>(in.plane), outputs,
                                        axis, net, &op),
                     {kName, 152}, "Error: mf_TovN_Slice_C_FL.");
    }
    if (!holds<uint8_t>(blob)) {
        return fail({kName, 158}, NetStatus::unsupported, "Error: Unsupported Data Type.");
    }
    return trace(slice(net, op, view(blob), outputs, axis, {"mf_TovN_Slice_C_Qua", 210, 128, 204}),
                 {kName, 130}, "Error: mf_TovN_Slice_C_Qua.");
}
