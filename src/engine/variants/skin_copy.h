// Copies levels between depth maps except where the picture looks like the skin of a certain face. No stage
// calls it.
#pragma once

#include <algorithm>

#include "engine/context/context.h"

namespace tov {

/// The picture behind a map, or behind the part of it that begins at `corner`.
struct SkinPicture {
    Plane<const uint8_t> luma;
    Plane<const ChromaPair> chroma;  ///< of the luma's size, or of half of it
    __tag_point corner{};

    uint8_t lumaAt(int x, int y) const { return luma.at(corner.x + x, corner.y + y); }
    ChromaPair chromaAt(int x, int y) const {
        const int shift = chroma.width < luma.width;
        return chroma.at(std::min((corner.x + x) >> shift, chroma.width - 1),
                         std::min((corner.y + y) >> shift, chroma.height - 1));
    }
};

/// The medians of a face's skin; 255 without any.
struct SkinMedians {
    int luma, u, v;
};
SkinMedians faceSkinMedians(const SkinPicture& picture, const __tag_rect& face);

/// What a pixel of a difference between two maps belongs to.
enum DifferenceClass : uint8_t {
    kInsideMask = 64,  ///< stays
    kSmallPart = 254   ///< copied, unless it could be skin
};

/// Copies `from` into `to` where `keep` is 0, unless the colour is that of skin, and in small parts, unless
/// it comes close to that. All planes have one size.
struct SkinCopy {
    Plane<const uint8_t> from, keep, classes;
    Plane<uint8_t> to;
};
void skinGuidedCopy(QcvParallelPool* pool, const SkinPicture& picture, const SkinMedians& medians,
                    const SkinCopy& copy);

}  // namespace tov
