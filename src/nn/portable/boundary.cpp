// Where callers' memory meets the network's: copies from and to the buffer that a caller described, whose
// rows, planes and images may have gaps.
#include "nn/graph/user_buffer.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

Picture blobPlanes(uint32_t layout, int h, int w) {
    Picture p = userPlanes(layout, h, w, Alignment({1, 1, 1, 1}));
    // Where sides are odd this isn't the end of the first chroma plane.
    const ptrdiff_t luma = static_cast<ptrdiff_t>(h) * w;
    // For 4 x 6 pixels luma takes 24 bytes; the last plane starts at 24 + 6 = 30, or at 24 + 12 =
    // 36 for YUV422P. Layouts with fewer planes have no height here and stay as they are.
    if (p.plane[2].height > 0) p.plane[2].offset = luma + luma / (layout == TOVN_LAYOUT_YUV422P ? 2 : 4);
    return p;
}

NetStatus transferPlanes(uint64_t data, uint32_t layout, const Alignment& align, const TovN_Blob_Stru& blob,
                         Direction direction) {
    const int n = blob.dims[0], h = blob.dims[2], w = blob.dims[3];
    if (blob.dims[1] != (layout == TOVN_LAYOUT_YUYV ? 1 : 2)) return NetStatus::invalid;
    const bool semiPlanar = layout == TOVN_LAYOUT_NV21 || layout == TOVN_LAYOUT_NV12;
    // A caller's NV21 or NV12 may meet either of the two in the blob, since they differ only in
    // the order of the chroma bytes; any other blob layout is refused.
    if (semiPlanar && blob.layout != TOVN_LAYOUT_NV21 && blob.layout != TOVN_LAYOUT_NV12)
        return NetStatus::unsupported;

    const Picture user = userPlanes(layout, h, w, align), inside = blobPlanes(layout, h, w);
    auto* const userData = reinterpret_cast<uint8_t*>(data);
    auto* const blobData = reinterpret_cast<uint8_t*>(blob.data);
    // Planes are used from the front, and the first one without width ends the picture.
    for (int i = 0; i < kMostPlanes && user.plane[i].width > 0; ++i) {
        // `from` is the caller's side and `to` the network's in both directions; `direction` alone
        // decides which of them is written.
        View from = planeView(userData, user, i, n), to = planeView(blobData, inside, i, n);
        // Plane 0 is luma and needs no exchange. In the chroma plane the two views pair the bytes
        // in opposite order, so U and V change places, whichever way the copy goes.
        if (i > 0 && semiPlanar && blob.layout != layout) {
            from = pairs(from, true);
            to = pairs(to, false);
        }
        NN_TRY(transfer(from, to, direction));
    }
    return NetStatus::ok;
}

/// Which layouts a caller may use for which type, and what the network's tensor must be stored as.
NetStatus transferAll(uint64_t data, uint32_t type, uint32_t layout, const int32_t (&align)[4],
                      const TovN_Blob_Stru* blob, Direction direction) {
    if (type != kFloat32 && type != kU8 && type != kU16) return NetStatus::unsupported;
    const View inside = view(blob);
    if (!data || !inside.data) return NetStatus::invalid;
    // The comparison is by width: bytes can't meet a blob of floats, for instance.
    if (elementBytes(type) != inside.elementBytes) return NetStatus::unsupported;

    const Alignment alignment(align);
    const bool flat = layout == TOVN_LAYOUT_NCHW || layout == TOVN_LAYOUT_NHWC;
    const bool deep = type == kFloat32 && (layout == TOVN_LAYOUT_NCDHW || layout == TOVN_LAYOUT_NDHWC);
    if (flat || deep) {
        // The caller may choose where channels go, but the blob must have them ahead of the rows.
        // The view made by userTensor bridges the difference.
        if (blob->layout != (flat ? TOVN_LAYOUT_NCHW : TOVN_LAYOUT_NCDHW)) return NetStatus::unsupported;
        // An empty tensor is done before a view of the caller's memory is made.
        if (inside.count() == 0) return NetStatus::ok;
        return transfer(userTensor(data, layout, alignment, inside), inside, direction);
    }
    switch (layout) {
        case TOVN_LAYOUT_NV21:
        case TOVN_LAYOUT_NV12:
        case TOVN_LAYOUT_YV12:
        case TOVN_LAYOUT_I420:
        case TOVN_LAYOUT_YUV422P:
        case TOVN_LAYOUT_YUYV:
            // Pictures consist of bytes, so the other types end here even though they passed the
            // test at the top.
            if (type != kU8) return NetStatus::unsupported;
            return transferPlanes(data, layout, alignment, *blob, direction);
        default:
            return NetStatus::unsupported;
    }
}

NetStatus input(TovN_Net_Stru* net, const InputOp& op) {
    const TovN_Blob_Stru* const blob = top(net, op);
    // An input without a caller's type has nothing to copy, which is fine only if the blob has no
    // type either.
    if (op.user_data_type == kNone) {
        return blob && blob->data_type == kNone ? NetStatus::ok : NetStatus::invalid;
    }
    // Nothing is copied into such a blob, and the caller's address and type aren't checked.
    if (blob && isWindow(*blob)) return NetStatus::ok;
    return transferAll(op.user_data, op.user_data_type, op.user_layout, op.align, blob, Direction::in);
}

NetStatus output(TovN_Net_Stru* net, const OutputOp& op) {
    return transferAll(op.user_data, op.user_data_type, op.user_layout, op.align, bottom(net, op),
                       Direction::out);
}

/// Pictures in planes need a tensor without gaps.
template <class Op, class F>
NetStatus withPacked(TovN_Net_Stru* net, uint32_t offset, F f) {
    const auto& op = *at<Op>(net, offset);
    PackedTensors packed;
    // If packing fails, neither the copy nor the unpacking takes place.
    NN_TRY(packed.pack(net, op));
    const NetStatus status = f(net, op);
    // Runs after a failed copy as well; the status is kept aside so that the copy's result is what
    // the caller gets.
    packed.unpack();
    return status;
}

}  // namespace

// The unnamed argument is ignored; it is there because boundaryClass takes functions of this
// shape.
NetStatus runInput(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    return withPacked<InputOp>(net, offset, input);
}

NetStatus runOutput(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    return withPacked<OutputOp>(net, offset, output);
}

}  // namespace tov::nn::portable
