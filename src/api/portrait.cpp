// Gives refocused pictures the colour look that the host asks for.
#include <algorithm>
#include <cstring>

#include "api/portrait_light/filter.h"
#include "api/refocus.h"
#include "engine/context/log.h"
#include "engine/refocus/subject_weight_mask.h"

namespace tov {
namespace {

/// The people that the blob outlines, as a mask of the depth map's size. Without any it stays empty, and the
/// look goes over the whole picture.
Status outlinePeople(const StoredDepth& depth, Buf<uint8_t>& pixels, Plane<uint8_t>& mask) {
    const auto blob = DisparityBlob::parse(depth.data(), depth.size());
    const auto empty = [](const auto& plane) { return plane.width < 1 || plane.height < 1; };
    // A blob that can't be read, or that lacks a mask or a depth map, is no error: the caller gets
    // ok and a mask without pixels.
    if (!blob || empty(blob->mask) || empty(blob->depth)) return Status::ok;
    pixels = Buf<uint8_t>::alloc(int64_t{blob->depth.width} * blob->depth.height);
    if (!pixels) return Status::noMemory;
    // The mask only points into pixels, so the caller has to keep both for as long as it uses the
    // mask.
    mask = pixels.plane(blob->depth.width, blob->depth.height);
    __tag_rect place;
    std::memcpy(&place, blob->maskRect, sizeof place);
    TOV_TRY(resizeIntoRect(nullptr, blob->mask, place, mask));
    const auto sure = [](uint8_t person) { return person >= 128; };
    // If no pixel reaches 128, the view is dropped although the memory stays. The caller then sees
    // no people, as if the blob had none.
    if (std::none_of(pixels.data(), pixels.data() + pixels.size(), sure)) mask = {};
    return Status::ok;
}

// Keeps one filter in the handle and builds it anew only when the look changes. If building fails,
// the pointer stays null while the look is remembered, so the next call with the same look tries
// again.
Status useFilter(_tag_TOV_ZVKP_Handle& h, int32_t look) {
    if (h.portraitLook != look) {
        PortraitFilter_Uninit(h.portraitFilter);
        h.portraitFilter = nullptr;
    }
    h.portraitLook = look;
    if (look < 1 || h.portraitFilter) return Status::ok;
    return makePortraitFilter(nullptr, look, false, h.portraitFilter);
}

}  // namespace

Status PortraitLight_FilterProcess(_tag_TOV_ZVKP_Handle& h, const PictureRequest& request,
                                   const __tag_PXFR_OFFSCREEN& picture) {
    const int32_t look = request.params.filterMode;
    // Comes before the test below, so that switching to a look under 1 also frees the filter of
    // the look before it.
    TOV_TRY(useFilter(h, look));
    if (look < 1) return Status::ok;
    // The filter stores plane pointers, not pixels, so this buffer must live until gradePortrait
    // returns. The pointers stay in the filter afterwards. A later picture without people sets the
    // face flag to false, and the old mask isn't read.
    Buf<uint8_t> pixels;
    Plane<uint8_t> people;
    if (request.metadata.faces.count > 0) TOV_TRY(outlinePeople(request.depth, pixels, people));
    if (people) {
        const __tag_PXFR_OFFSCREEN mask = {
            TOV_GRAY8, people.width, people.height, {people.data}, {static_cast<int32_t>(people.pitch)}};
        PortraitFilter_SetMask(h.portraitFilter, &mask);
    }
    PortraitFilter_SetFaceFocus(h.portraitFilter, people.data != nullptr, request.focus);
    PortraitFilter_SetIntensity(h.portraitFilter, request.params.filterIntensity);
    return gradePortrait(*h.portraitFilter, picture);
}

}  // namespace tov
