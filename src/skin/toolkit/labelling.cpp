/*
 * Finds connected regions in an image and uses them to keep one region, fill enclosed ones or
 * close narrow gaps. A pixel belongs to a region when it differs from the background value.
 * label() numbers the regions from 1, writes the numbers to a label image and returns a list of
 * boxes, sizes and means. Callers own that list and free it after use. The functions built on top
 * compare the label image with a region's number to tell its pixels from others in the same box.
 */
#include "skin/toolkit/components.h"
#include "tovalin/toolkit/skin_shapes.h"

namespace {

using namespace tov::skin;
using tov::Buf;
using tov::Plane;

// Views the image as elements of type T. Four-byte rows are taken as packed without padding, so
// `pitch` is ignored for them; keepOne therefore builds its own view of the caller's image.
template <class T>
Plane<T> elementsOf(const MskdMyImg& image) {
    return {reinterpret_cast<T*>(image.data), static_cast<int>(image.width), static_cast<int>(image.height),
            sizeof(T) == 4 ? image.width * 4 : image.pitch};
}

// Returns the number of regions, 0 if there are none or too many, or an error from
// labelComponents. The list pointer is cleared first, so it is null whenever nothing was found.
template <class T>
int64_t label(PlatMemHandle memory, const MskdMyImg& source, T background, const MskdMyImg& labels,
              MskdLabelRgn*& regions, int64_t manyPixels) {
    regions = nullptr;
    const auto in = elementsOf<T>(source), out = elementsOf<T>(labels);
    // Pixels outside all regions keep the background value in the label image. That value may
    // equal a region's number, which is why callers check more than the label.
    forPlacesOf(out, [&](int x, int y) { out.at(x, y) = background; });
    const int64_t pixels = source.width * source.height;
    // Larger images get a number that grows with their size: 320 x 240 gives 76800 / 32 = 2400.
    // Both thresholds in use lie near 1024 * 32, so it doesn't fall below 1024.
    const Components all = labelComponents(memory, out, pixels > manyPixels ? pixels / 32 : 1024, 1,
                                           [&](int x, int y) { return in.at(x, y) != background; });
    if (all.found == Components::kTooMany) return 0;
    if (all.found < 1) return all.found;
    auto result = Buf<MskdLabelRgn>::alloc(all.found, memory);
    if (!result) return MSKD_NO_MEMORY;
    for (int64_t i = 0; i < all.found; ++i) {
        const Component& c = all.components[i];
        // Region i carries label i + 1. A component without pixels takes its corner as its mean,
        // which avoids a division by zero.
        result[i] = {static_cast<int32_t>(i + 1),
                     c.left,
                     c.top,
                     c.right,
                     c.bottom,
                     static_cast<int32_t>(c.count),
                     c.count ? static_cast<int32_t>(c.sumX / c.count) : c.left,
                     c.count ? static_cast<int32_t>(c.sumY / c.count) : c.top};
    }
    regions = result.release();
    return all.found;
}

/// The largest region, or one nearly as large whose middle is nearer to the face.
const MskdLabelRgn& choose(const MskdLabelRgn* regions, int64_t count, const MskdMyImg& image,
                           const __tag_rect& face) {
    const int64_t x = (int64_t{face.left} + face.right) / 2, y = (int64_t{face.top} + face.bottom) / 2;
    // With a size of 1 to beat, a first region of two or more pixels is taken wherever it lies.
    int64_t best = 0, bestCount = 1, bestDistance = image.width * image.width + image.height * image.height;
    for (int64_t i = 0; i < count; ++i) {
        const MskdLabelRgn& r = regions[i];
        const auto ratio = static_cast<float>(static_cast<double>(r.count) / static_cast<double>(bestCount));
        const int64_t distance = (r.meanX - x) * (r.meanX - x) + (r.meanY - y) * (r.meanY - y);
        // Against a best region of 100 pixels, one of 200 wins at any distance, one of 90 only if
        // it is nearer, and one of 70 not at all. Each region is compared with the best so far, so
        // their order can matter.
        if (ratio < 1.8f && !(ratio > 0.8f && distance < bestDistance)) continue;
        best = i;
        bestCount = std::max(r.count, 1);
        bestDistance = distance;
    }
    return regions[best];
}

/// `Pixel` elements of the image are labelled as `Wide` ones.
template <class Pixel, class Wide, class Label>
int64_t keepOne(PlatMemHandle memory, const MskdMyImg* image, __tag_rect* bounds, const __tag_rect* face,
                Pixel rest, Label labelAll) {
    if (!image || !bounds || !face) return 0;
    const OwnImage wide(memory, image->width, image->height, 8 * sizeof(Wide)),
        labels(memory, image->width, image->height, 8 * sizeof(Wide));
    if (!wide || !labels) return MSKD_NO_MEMORY;
    const Plane<Pixel> pixels{reinterpret_cast<Pixel*>(image->data), static_cast<int>(image->width),
                              static_cast<int>(image->height), image->pitch};
    const auto in = elementsOf<Wide>(*wide), label = elementsOf<Wide>(*labels);
    forPlacesOf(pixels, [&](int x, int y) { in.at(x, y) = pixels.at(x, y); });
    MskdLabelRgn* regions = nullptr;
    const int64_t count = labelAll(wide.get(), labels.get(), &regions);
    if (count < 1) return count;
    // Copied by value, because the list is freed on the next line while the region is still
    // needed.
    const MskdLabelRgn best = choose(regions, count, *image, *face);
    PlatMemFree(memory, regions);
    *bounds = {best.left, best.top, best.right, best.bottom};
    int64_t kept = 0;
    forPlacesOf(pixels, [&](int x, int y) {
        // Nothing in the first row and column has a label, but the background may look like one.
        const bool inside = x >= best.left && x <= best.right && y >= best.top && y <= best.bottom;
        const bool isBest = inside && label.at(x, y) == best.label;
        pixels.at(x, y) = isBest ? Pixel{255} : rest;
        kept += isBest;
    });
    return kept;
}

/// Sets regions that keep two pixels away from every edge, where allowed(x, y).
template <class Allowed>
int32_t fillInside(PlatMemHandle memory, const MskdMyImg* mask, int32_t value, Allowed allowed) {
    if (!mask) return MSKD_NULL;
    const OwnImage labels(memory, mask->width, mask->height, 32);
    if (!labels) return MSKD_NO_MEMORY;
    MskdLabelRgn* regions = nullptr;
    const int64_t count =
        kfvideomskd_Connectivity_labeling2(memory, mask, 255 - value, labels.get(), &regions);
    if (count < 0) return MSKD_NO_MEMORY;
    const auto pixels = wordsOf(*mask), label = wordsOf(*labels);
    for (int64_t i = 0; i < count; ++i) {
        const MskdLabelRgn& r = regions[i];
        // In an image 100 wide, a region must lie within columns 2 to 97.
        if (r.left < 2 || r.top < 2 || r.right >= mask->width - 2 || r.bottom >= mask->height - 2) continue;
        forPlaces({r.left, r.top, r.right + 1, r.bottom + 1}, [&](int x, int y) {
            // The second test matters when a label equals the background. With value = 0 the
            // unlabelled pixels hold 255, just like region 255, but their mask value of 255 rules
            // them out.
            const bool belongs = label.at(x, y) == r.label && pixels.at(x, y) != 255 - value;
            if (belongs && allowed(x, y)) pixels.at(x, y) = 255;
        });
    }
    PlatMemFree(memory, regions);
    return 0;
}

}  // namespace

int64_t isforeground = 0;
// The relaxed store writes the flag in one piece but sets no order for other data shared between
// threads.
void kfvideomskd_Set_Foreground(int64_t flag) { __atomic_store_n(&isforeground, flag, __ATOMIC_RELAXED); }

int64_t kfvideomskd_Connectivity_labeling2(PlatMemHandle memory, const MskdMyImg* source, int32_t background,
                                           const MskdMyImg* labels, MskdLabelRgn** regions) {
    if (!source || !labels || !regions) return MSKD_NULL;
    return label<int32_t>(memory, *source, background, *labels, *regions, 32799);
}

// Overwrites the first row and column of `source` with the background, although the pointer is
// const, so callers who need them must pass a copy, as keepOne does.
int64_t kfvideomskd_Connectivity_labeling(PlatMemHandle memory, const MskdMyImg* source, int64_t background,
                                          const MskdMyImg* labels, MskdLabelRgn** regions) {
    if (!source || !labels || !regions) return MSKD_NULL;
    const auto pixels = elementsOf<int64_t>(*source);
    for (int x = 0; x < pixels.width && pixels.height > 0; ++x) pixels.at(x, 0) = background;
    for (int y = 0; y < pixels.height && pixels.width > 0; ++y) pixels.at(0, y) = background;
    return label<int64_t>(memory, *source, background, *labels, *regions, 32767);
}

int64_t kfvideomskd_Maxregion_labeling(PlatMemHandle memory, const MskdMyImg* image, uint8_t background,
                                       __tag_rect* bounds, const __tag_rect* face) {
    return keepOne<uint8_t, int32_t>(
        memory, image, bounds, face, uint8_t{0}, [&](MskdMyImg* in, MskdMyImg* labels, MskdLabelRgn** r) {
            return kfvideomskd_Connectivity_labeling2(memory, in, background, labels, r);
        });
}
int64_t kfvideomskd_Maxregion_labeling2(PlatMemHandle memory, const MskdMyImg* image, int32_t background,
                                        __tag_rect* bounds, const __tag_rect* face) {
    return keepOne<int32_t, int64_t>(
        memory, image, bounds, face, int32_t{64}, [&](MskdMyImg* in, MskdMyImg* labels, MskdLabelRgn** r) {
            return kfvideomskd_Connectivity_labeling(memory, in, background, labels, r);
        });
}

int32_t kfvideomskd_Region_Filling(PlatMemHandle memory, const MskdMyImg* mask, int32_t value) {
    return fillInside(memory, mask, value, [](int, int) { return true; });
}
// The test is made for each pixel, so a region that lies partly outside the 255 area of `where` is
// filled only in part.
int32_t kfvideomskd_Fill_FaceRegion(PlatMemHandle memory, const MskdMyImg* mask, int32_t value,
                                    const MskdMyImg* where) {
    if (!where) return MSKD_NULL;
    return fillInside(memory, mask, value, [=](int x, int y) { return bytesOf(*where).at(x, y) == 255; });
}

// Grows `value` by a disc of radius 3, then grows 0 by the same disc, which closes narrow gaps and
// gives the outer outline back. Between two wide areas, a gap of 6 columns is filled from both
// sides and stays closed. One of 7 keeps a middle column of 0, from which the second pass opens it
// again.
int32_t kfvideomskd_Region_Contact(PlatMemHandle memory, const MskdMyImg* mask, uint8_t value) {
    if (!mask) return MSKD_NULL;
    const OwnImage before(memory, mask->width, mask->height);
    if (!before) return MSKD_NO_MEMORY;
    const auto pixels = bytesOf(*mask), old = bytesOf(*before);
    const auto spread = [&](uint8_t sought, uint8_t written) {
        // Each pass reads a fresh copy; otherwise pixels just written would spread further within
        // the same pass.
        copyPixels(*mask, *before);
        // The border of three pixels is read but not written, so the disc stays within the image.
        forPlaces({3, 3, pixels.width - 3, pixels.height - 3}, [&](int x, int y) {
            for (int dy = -3; dy <= 3; ++dy)
                for (int dx = -3; dx <= 3; ++dx)
                    if (dx * dx + dy * dy <= 9 && old.at(x + dx, y + dy) == sought) pixels.at(x, y) = written;
        });
    };
    spread(value, value);
    spread(0, 0);
    return 0;
}
