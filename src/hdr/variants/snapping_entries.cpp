// Lazy snapping for callers of the C interface: checks their images, and makes masks of rectangles.
#include <algorithm>
#include <initializer_list>

#include "base/buf.h"
#include "hdr/masks/lazy_snapping.h"
#include "tovalin/toolkit/hdr_ghosts.h"
#include "tovalin/toolkit/hdr_regions.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;

// A pitch of 0 means packed rows, as wide as the image.
Plane<uint8_t> planeOf(const Image* image, int p = 0) {
    return {image->planes[p], image->width, image->height,
            image->pitches[p] ? image->pitches[p] : image->width};
}

/// Each with its first planes, as large as the first image.
bool fit(std::initializer_list<const Image*> images, int planes = 1) {
    // The list can't be empty. A null first image is harmless here, because the test of that same
    // element fails before its width is read.
    const Image* const first = *images.begin();
    return std::all_of(images.begin(), images.end(), [=](const Image* i) {
        if (!i || i->width < 1 || i->width != first->width || i->height < 1 || i->height != first->height)
            return false;
        // A pitch of 0 passes, since planeOf replaces it; any other must cover a full row, which
        // also refuses negative ones.
        for (int p = 0; p < planes; ++p)
            if (!i->planes[p] || (i->pitches[p] && i->pitches[p] < i->width)) return false;
        return true;
    });
}

void fill(Plane<uint8_t> plane, uint8_t value) {
    for (int y = 0; y < plane.height; ++y) std::fill_n(plane.row(y), plane.width, value);
}

/// The part of `r` inside a plane that begins at (left, top).
__tag_rect within(const __tag_rect& r, int left, int top, int width, int height) {
    // The result counts from (left, top), so it can index a window directly. Columns 5 to 20 in a
    // window that begins at 8 and is 10 wide become 0 to 10. A rectangle wholly outside collapses
    // to no width or height, which callers must test for.
    return {std::clamp(r.left - left, 0, width), std::clamp(r.top - top, 0, height),
            std::clamp(r.right - left, 0, width), std::clamp(r.bottom - top, 0, height)};
}

// Cuts both images to the outer rectangle, builds the two seed masks there from the inner one,
// snaps, and pastes the result into an otherwise black mask.
Status snapBetween(const Image* a, const Image* b, int planes, const Image* out, const __tag_rect& outer,
                   const __tag_rect& inner) {
    // The output needs just its first plane, however many planes are compared.
    if (!a || !fit({a, b}, planes) || !fit({a, out})) return Status::invalid;
    // The outer rectangle loses a pixel on each side before it is clipped to the image, so one
    // less than three pixels wide or high leaves nothing and gives an all-zero mask with status
    // ok.
    const __tag_rect r =
        within({outer.left + 1, outer.top + 1, outer.right - 1, outer.bottom - 1}, 0, 0, a->width, a->height);
    const int width = r.right - r.left, height = r.bottom - r.top;
    if (width < 1 || height < 1) {
        fill(planeOf(out), 0);
        return Status::ok;
    }
    // One zeroed block holds both masks: the first half is `sure`, the second `possible`.
    const auto seeds = Buf<uint8_t>::zeroed(int64_t{2} * width * height);
    if (!seeds) return Status::noMemory;
    const Plane<uint8_t> sure = seeds.plane(width, height),
                         possible = {seeds.data() + int64_t{width} * height, width, height, width};
    // The outermost ring of `possible` stays 0, unless the inner rectangle reaches it and sets it
    // below.
    if (width > 2 && height > 2) fill(possible.window(1, 1, width - 2, height - 2), 255);
    // Moved into the coordinates of the cut-out, because the masks begin at r's corner and not at
    // the image's.
    const __tag_rect in = within(inner, r.left, r.top, width, height);
    if (in.left < in.right && in.top < in.bottom)
        for (const Plane<uint8_t>& mask : {sure, possible})
            fill(mask.window(in.left, in.top, in.right - in.left, in.bottom - in.top), 255);

    // There is room for three planes, so `planes` must not exceed that.
    Plane<const uint8_t> first[3], second[3];
    for (int p = 0; p < planes; ++p) {
        // Every plane is cut with the same rectangle, so chroma must be as large as luma, without
        // subsampling.
        first[p] = planeOf(a, p).window(r.left, r.top, width, height);
        second[p] = planeOf(b, p).window(r.left, r.top, width, height);
    }
    const auto count = static_cast<size_t>(planes);
    // `possible` is passed twice, as a seed and as the place for the result, which the copy below
    // takes from it.
    TOV_TRY(lazy_snapping({first, count}, {second, count}, sure, possible, possible));
    fill(planeOf(out), 0);
    for (int y = 0; y < height; ++y)
        std::copy_n(possible.row(y), width, planeOf(out).row(r.top + y) + r.left);
    return Status::ok;
}

}  // namespace
}  // namespace tov

using tov::code;
using tov::fit;
using tov::planeOf;

// The image needs all three planes, of which the two chroma planes are used; the masks need one
// each.
int32_t lazy_snapping_uvmask(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image,
                             const __tag_PXFR_OFFSCREEN* sure, const __tag_PXFR_OFFSCREEN* possible,
                             const __tag_PXFR_OFFSCREEN* out) {
    const tov::WorkMemory callers(memory);
    if (!image || !fit({image}, 3) || !fit({image, sure, possible, out})) return TOV_INVALID;
    return code(tov::lazy_snapping_uvmask(planeOf(image, 1), planeOf(image, 2), planeOf(sure),
                                          planeOf(possible), planeOf(out)));
}

int32_t lazy_snapping_mask(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image,
                           const __tag_PXFR_OFFSCREEN* sure, const __tag_PXFR_OFFSCREEN* possible,
                           const __tag_PXFR_OFFSCREEN* out) {
    const tov::WorkMemory callers(memory);
    if (!image || !fit({image, sure, possible, out})) return TOV_INVALID;
    return code(tov::lazy_snapping_mask(planeOf(image), planeOf(sure), planeOf(possible), planeOf(out)));
}

int32_t lazy_snapping_diffmask(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* a,
                               const __tag_PXFR_OFFSCREEN* b, const __tag_PXFR_OFFSCREEN* sure,
                               const __tag_PXFR_OFFSCREEN* possible, const __tag_PXFR_OFFSCREEN* out) {
    const tov::WorkMemory callers(memory);
    if (!a || !fit({a, b, sure, possible, out})) return TOV_INVALID;
    return code(
        tov::lazy_snapping_diffmask(planeOf(a), planeOf(b), planeOf(sure), planeOf(possible), planeOf(out)));
}

int32_t lazy_snapping_gray(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* a, const __tag_PXFR_OFFSCREEN* b,
                           const __tag_PXFR_OFFSCREEN* out, __tag_rect outer, __tag_rect inner) {
    const tov::WorkMemory callers(memory);
    return code(tov::snapBetween(a, b, 1, out, outer, inner));
}

int32_t lazy_snapping(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* a, const __tag_PXFR_OFFSCREEN* b,
                      const __tag_PXFR_OFFSCREEN* out, __tag_rect outer, __tag_rect inner) {
    const tov::WorkMemory callers(memory);
    return code(tov::snapBetween(a, b, 3, out, outer, inner));
}

// Turns a gray mask into two packed maps for KME_HDT_main: values from 220 up are zero in `sure`,
// values below 51 are zero in `rest`. Those between, such as 128, are 255 in both and so belong to
// neither set.
int32_t lazy_snapping_init(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image,
                           const __tag_PXFR_OFFSCREEN* mask, int32_t** foreground, int32_t** background) {
    if (!image || !fit({image}, 3) || !fit({image, mask})) return TOV_INVALID;
    const tov::WorkMemory callers(memory);
    const auto seeds = tov::Buf<uint8_t>::alloc(int64_t{2} * mask->width * mask->height);
    if (!seeds) return TOV_NO_MEMORY;
    uint8_t *const sure = seeds.data(), *const rest = sure + seeds.size() / 2;
    // Runs on across rows without regard to the mask's pitch, since the maps have no padding.
    int64_t i = 0;
    for (int y = 0; y < mask->height; ++y) {
        const uint8_t* const row = planeOf(mask).row(y);
        for (int x = 0; x < mask->width; ++x, ++i) {
            sure[i] = row[x] >= 220 ? 0 : 255;  // distances count from zeros
            rest[i] = row[x] < 51 ? 0 : 255;
        }
    }
    // Both maps are freed on return, so they serve just for the length of this call.
    return KME_HDT_main(memory, image, sure, rest, foreground, background);
}
