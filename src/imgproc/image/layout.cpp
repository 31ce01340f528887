/*
 * Translates between an image descriptor and its planes, in two directions with different
 * rounding. Reading a descriptor, in planesAs and withPitches, counts whole chroma samples and
 * takes pitch 0 as gapless. Making one, in layOut and then placePlanes, rounds halves up so that
 * odd sizes have room.
 */
#include "imgproc/image/layout.h"

#include <algorithm>
#include <limits>

#include "base/numeric.h"

namespace tov {
namespace {

/// Whole samples only.
int64_t gaplessPitch(const Samples& s, int width) { return int64_t{width >> s.shiftX} * s.step; }

// Side 5 with shift 1 gives (5 + 1) >> 1 = 3, and shift 0 leaves it unchanged.
int64_t halvedUp(int64_t side, int shift) { return (side + (1 << shift) - 1) >> shift; }

}  // namespace

Status planesOf(const Image& image, Plane<uint8_t> (&planes)[4]) {
    return planesAs(image.format, image, planes);
}

Status planesAs(uint32_t format, const Image& image, Plane<uint8_t> (&planes)[4]) {
    std::fill_n(planes, 4, Plane<uint8_t>{});
    const Layout* const layout = layoutOf(format);
    if (!layout) return Status::unsupported;
    if (image.width < 1 || image.height < 1) return Status::invalid;
    // Collected apart, so that a failure at a later plane leaves the caller with empty planes
    // only.
    Plane<uint8_t> found[4];
    for (int p = 0; p < layout->planes; ++p) {
        const Samples& s = layout->in(p);
        const int64_t bytes = gaplessPitch(s, image.width);
        const int64_t pitch = image.pitches[p] ? image.pitches[p] : bytes;
        // Comparing with the row's bytes also rejects negative pitches.
        if (!image.planes[p] || pitch < bytes || bytes > std::numeric_limits<int>::max())
            return Status::invalid;
        found[p] = {image.planes[p], static_cast<int>(bytes), s.row(image.height),
                    static_cast<ptrdiff_t>(pitch)};
    }
    std::copy_n(found, 4, planes);
    return Status::ok;
}

int32_t layOut(Image& image, int alignment) {
    constexpr int64_t most = std::numeric_limits<int32_t>::max();
    const Layout* const layout = layoutOf(image.format);
    if (!layout || image.width < 1 || image.height < 1) return 0;
    int32_t pitches[4] = {};
    int64_t size = 0;
    for (int p = 0; p < layout->planes; ++p) {
        const Samples& s = layout->in(p);
        const int64_t pitch = roundUp<int64_t>(halvedUp(image.width, s.shiftX) * s.step, alignment);
        if (pitch > most) return 0;
        pitches[p] = static_cast<int32_t>(pitch);
        size += pitch * halvedUp(image.height, s.shiftY);
        // Tested after each plane, and the descriptor gets its pitches after the loop, so failure
        // leaves it unchanged.
        if (size > most) return 0;
    }
    std::copy_n(pitches, 4, image.pitches);
    return static_cast<int32_t>(size);
}

void placePlanes(Image& image, uint8_t* block) {
    // Needs a format with a layout and the pitches that layOut stored.
    const Layout& layout = *layoutOf(image.format);
    for (int p = 0; p < layout.planes; ++p) {
        image.planes[p] = block;
        // Rounds as layOut does, so the last plane ends at the size returned there.
        block += image.pitches[p] * halvedUp(image.height, layout.in(p).shiftY);
    }
}

Image withPitches(Image image, const Layout& layout) {
    for (int p = 0; p < layout.planes; ++p)
        if (image.pitches[p] == 0)
            image.pitches[p] = static_cast<int32_t>(gaplessPitch(layout.in(p), image.width));
    return image;
}

}  // namespace tov
