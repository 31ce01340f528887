// From images of any format to what the merge reads: which of its layouts stands for the format, and where
// the planes are.
#pragma once

#include "hdr/merge/tone_bands.h"
#include "hdr/shot/chroma_order.h"

namespace tov {

/// Calls use(L) with what stands for a format.
template <class Use>
Status withLayout(const Layout* layout, const Use& use) {
    if (!layout || !layout->u || layout->u.shiftX != 1 || layout->u.shiftY > 1) return Status::unsupported;
    const bool shared = layout->u.shiftY != 0;
    if (layout->planes == 1) return layout->y.offset == 0 ? use(YUYV422()) : Status::unsupported;
    if (layout->planes == 2) return shared ? use(NV21NV12()) : use(LPI422H());
    return shared ? use(I420()) : use(I422H());
}

template <class T>
SamplePlanes<T> planesIn(const Layout& layout, const Plane<uint8_t> (&planes)[4]) {
    SamplePlanes<T> all;
    all.first.luma = planes[0].data + layout.y.offset;
    all.lumaPitch = planes[0].pitch;
    const std::array<Samples, 2> kinds = chromaInOrder(layout);
    for (size_t k = 0; k < 2; ++k) {
        const Plane<uint8_t>& p = planes[kinds[k].plane];
        all.first.chroma[k] = p.data + kinds[k].offset;
        all.chromaPitch[k] = p.pitch;
    }
    return all;
}

/// `rect` of the frames of a shot.
template <class L>
Status inputOf(const ShotExposures& exposures, const Image* frames, const Layout& layout, const HdrRect& rect,
               MergeInput<L>& in) {
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        Plane<uint8_t> planes[4];
        TOV_TRY(planesOf(frames[exposures.frameOf(role)], planes));
        in.frames[role] = planesIn<const uint8_t>(layout, planes);
    }
    in.width = frames[0].width;
    in.height = frames[0].height;
    in.rect = rect;
    return Status::ok;
}

/// Where a picture of that layout is written.
inline Status outputOf(const Image& picture, const Layout& layout, SamplePlanes<uint8_t>& to) {
    Plane<uint8_t> planes[4];
    TOV_TRY(planesOf(picture, planes));
    to = planesIn<uint8_t>(layout, planes);
    return Status::ok;
}

}  // namespace tov
