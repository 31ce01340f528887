/*
 * Creates, copies, moves, scales, measures and combines masks, along with the rectangle and memory
 * helpers that this takes. A mask carries a region beside its pixels, with right and bottom
 * exclusive when masks are combined. Union and intersection first bring one operand into the
 * output and then join the other to it only where the regions call for it, so pixels outside a
 * region may be left over and callers have to go by the region. Copying carries the region along,
 * while moving resets it; after that MaskRange can find it again from the pixels.
 */
#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_masks.h"

namespace {

using namespace tov::skin;

constexpr __tag_rect regionOf(const MskdMask& m) { return {m.left, m.top, m.right, m.bottom}; }
void setRegion(MskdMask& m, __tag_rect r) {
    m.left = r.left;
    m.top = r.top;
    m.right = r.right;
    m.bottom = r.bottom;
}
constexpr bool isEmpty(__tag_rect r) { return r.left >= r.right || r.top >= r.bottom; }

/// What has to be joined with `out`, which holds the other operand afterwards.
const MskdMask& takeFirst(const MskdMask& a, const MskdMask& b, MskdMask& out) {
    if (out.data == a.data) return b;
    if (out.data != b.data) kfvideomskd_MaskCpy(&b, &out);
    return a;
}

template <class Join>
void joinIn(__tag_rect region, const MskdMask& operand, const MskdMask& out, Join join) {
    const auto from = bytesOf(operand), to = bytesOf(out);
    // Limited to what both masks have, so that operands of different sizes aren't read or written
    // outside.
    forPlaces(clipped(region, std::min(operand.width, out.width), std::min(operand.height, out.height)),
              [&](int x, int y) { to.at(x, y) = join(to.at(x, y), from.at(x, y)); });
}

}  // namespace

void kfvideomskd_RectTrim(__tag_rect* rect, int32_t minLeft, int32_t minTop, int32_t maxRight,
                          int32_t maxBottom) {
    const __tag_rect limit{minLeft, minTop, maxRight, maxBottom};
    *rect = kfvideomskd_RectIntersect(rect, &limit);
}
__tag_rect kfvideomskd_RectUnion(const __tag_rect* a, const __tag_rect* b) {
    return {std::min(a->left, b->left), std::min(a->top, b->top), std::max(a->right, b->right),
            std::max(a->bottom, b->bottom)};
}
// Rectangles that don't meet give one turned inside out, not zeros: columns 0 to 4 and 6 to 9 give
// left 6, right 4. isEmpty recognises this.
__tag_rect kfvideomskd_RectIntersect(const __tag_rect* a, const __tag_rect* b) {
    return {std::max(a->left, b->left), std::max(a->top, b->top), std::min(a->right, b->right),
            std::min(a->bottom, b->bottom)};
}

void* kfvideomskd_JMemAlloc(PlatMemHandle memory, int64_t size) { return PlatMemAlloc(memory, size); }
void kfvideomskd_JMemFree(PlatMemHandle memory, void* block) { PlatMemFree(memory, block); }
void kfvideomskd_JMemCpy(void* destination, const void* source, int64_t size) {
    PlatMemCpy(destination, source, size);
}
void kfvideomskd_JMemSet(void* destination, int32_t value, int64_t size) {
    PlatMemSet(destination, value, size);
}
// Rounds up to a multiple of 4: 13 gives 16. MaskCreate uses it for the pitch.
int64_t kfvideomskd_JMemLength(int64_t size) { return tov::roundUp<int64_t>(size, 4); }
void kfvideomskd_JImgMemCpy(uint8_t* destination, int32_t destinationPitch, const uint8_t* source,
                            int32_t sourcePitch, int32_t rowBytes, int32_t rows) {
    if (destination == source) return;
    for (int64_t y = 0; y < rows; ++y)
        PlatMemCpy(destination + y * destinationPitch, source + y * sourcePitch, rowBytes);
}

int32_t kfvideomskd_MaskCreate(PlatMemHandle memory, MskdMask* mask, int32_t width, int32_t height) {
    if (!mask) return MSKD_NULL;
    const int32_t pitch = static_cast<int32_t>(kfvideomskd_JMemLength(width));
    *mask = {nullptr, pitch, width, height, 0, 0, 0, 0};
    const int64_t size = int64_t{pitch} * height;
    // A mask without pixels counts as a success, with null data.
    if (size < 1) return 0;
    mask->data = static_cast<uint8_t*>(PlatMemAlloc(memory, size));
    return mask->data ? 0 : MSKD_NO_MEMORY;
}

// Size and region stay; only the pixels are given back.
void kfvideomskd_MaskRelease(PlatMemHandle memory, MskdMask* mask) {
    if (!mask) return;
    PlatMemFree(memory, mask->data);
    mask->data = nullptr;
}

// Both masks must exist. When they share their pixels nothing is copied, the region included.
int32_t kfvideomskd_MaskCpy(const MskdMask* source, MskdMask* destination) {
    if (!sameSize(*source, *destination)) return MSKD_OTHER_SIZE;
    if (source->data == destination->data) return 0;
    kfvideomskd_JImgMemCpy(destination->data, destination->pitch, source->data, source->pitch, source->width,
                           source->height);
    setRegion(*destination, regionOf(*source));
    return 0;
}

// Sets whole rows but not their padding, and neither heeds nor changes the region.
void kfvideomskd_MaskSet(const MskdMask* mask, uint8_t value) {
    const auto m = bytesOf(*mask);
    for (int y = 0; y < m.height; ++y) PlatMemSet(m.row(y), value, m.width);
}

int32_t kfvideomskd_MaskOffset(PlatMemHandle memory, MskdMask* mask, int32_t dx, int32_t dy) {
    if (!mask) return MSKD_EMPTY;
    const OwnImage copy(memory, mask->width, mask->height);
    if (!copy) return MSKD_NO_MEMORY;
    const auto from = bytesOf(*copy), to = bytesOf(*mask);
    forPlacesOf(to, [&](int x, int y) { from.at(x, y) = to.at(x, y); });
    forPlacesOf(to, [&](int x, int y) {
        // In 64 bits, so that a large offset can't overflow. Places that nothing moves into become
        // 0.
        const int64_t sx = int64_t{x} - dx, sy = int64_t{y} - dy;
        const bool inside = sx >= 0 && sx < to.width && sy >= 0 && sy < to.height;
        to.at(x, y) = inside ? from.at(static_cast<int>(sx), static_cast<int>(sy)) : 0;
    });
    // The old region no longer fits the moved pixels, so it's emptied.
    setRegion(*mask, {});
    return 0;
}

int32_t kfvideomskd_MaskZoomOut(const MskdMask* source, const MskdMask* destination) {
    if (!source || !destination || destination->width < 1 || destination->height < 1) return MSKD_EMPTY;
    const auto from = bytesOf(*source), to = bytesOf(*destination);
    if (from.width < 1 || from.height < 1) return MSKD_EMPTY;
    // Steps in 16.16 fixed point, rounded down, so that the last place stays inside the source:
    // from 100 columns to 30 the step is 218453, and column 29 reads column 96.
    const int64_t stepX = (int64_t{from.width} << 16) / to.width,
                  stepY = (int64_t{from.height} << 16) / to.height;
    forPlacesOf(to, [&](int x, int y) {
        to.at(x, y) = from.at(static_cast<int>(x * stepX >> 16), static_cast<int>(y * stepY >> 16));
    });
    return 0;
}

void kfvideomskd_MaskRange(MskdMask* mask) {
    if (!mask) return;
    // MaskValidRect adds the mask's left and top to its result, so they have to be 0 for the
    // search over the whole mask.
    mask->left = mask->top = 0;
    const __tag_rect r = kfvideomskd_MaskValidRect(mask, 0);
    // With nothing but 0 in the mask, the left edge comes back as the width.
    const bool none = r.left >= mask->width;
    setRegion(*mask, none ? __tag_rect{}
                          : __tag_rect{r.left, r.top, std::min(r.right, mask->width - 1),
                                       std::min(r.bottom, mask->height - 1)});
}

// Searches all pixels, not just the region, yet moves the result by the region's corner. right and
// bottom are exclusive. If there is only background, left is the width and top the height, before
// that shift.
__tag_rect kfvideomskd_MaskValidRect(const MskdMask* mask, uint8_t background) {
    const auto m = bytesOf(*mask);
    __tag_rect r{m.width, m.height, 1, m.height};
    bool any = false;
    forPlacesOf(m, [&](int x, int y) {
        if (m.at(x, y) == background) return;
        // Top stays at the first row found and bottom follows y, as the rows come from the top
        // down.
        r = any ? __tag_rect{std::min(r.left, x), r.top, std::max(r.right, x + 1), y + 1}
                : __tag_rect{x, y, x + 1, y + 1};
        any = true;
    });
    return {r.left + mask->left, r.top + mask->top, r.right + mask->left, r.bottom + mask->top};
}

// Packs the exclusive end into the upper 16 bits and the first column into the lower: for 0 9 9 0
// and threshold 5 they are 3 and 1, so 0x30001. If no pixel reaches the threshold, the plain
// length is returned.
uint32_t kfvideomskd_MaskLineRange(const uint8_t* row, int32_t length, uint8_t threshold) {
    int32_t first = 0, end = length;
    while (first < length && row[first] < threshold) ++first;
    if (first == length) return static_cast<uint32_t>(length);
    while (row[end - 1] < threshold) --end;
    return static_cast<uint32_t>(end) << 16 | (static_cast<uint32_t>(first) & 0xFFFF);
}

int64_t kfvideomskd_MaskCenter(const MskdMask* mask, uint8_t threshold) {
    int64_t count = 0, sumX = 0, sumY = 0;
    const auto m = bytesOf(*mask);
    forPlacesOf(m, [&](int x, int y) {
        if (m.at(x, y) < threshold) return;
        ++count;
        sumX += x;
        sumY += y;
    });
    // The column is in the upper 32 bits, the row in the lower, both rounded down: (2, 4) and (5,
    // 5) give 3 and 4. An empty mask gives 0, the same as a centre in the corner.
    return count ? sumX / count << 32 | sumY / count : 0;
}

// Subtracts inside a's region only and stops at 0; elsewhere the output gets a's pixels unchanged.
void kfvideomskd_MaskSub(const MskdMask* a, const MskdMask* b, MskdMask* out) {
    // Taken before anything is written, as `out` may be one of the operands.
    const __tag_rect region = regionOf(*a);
    // Where `out` is b, its pixels have to be read before they are written.
    if (out->data == b->data && out->data != a->data) {
        const auto minuend = bytesOf(*a), rest = bytesOf(*out);
        const __tag_rect inside = clipped(region, out->width, out->height);
        forPlacesOf(rest, [&](int x, int y) {
            const bool in = x >= inside.left && x < inside.right && y >= inside.top && y < inside.bottom;
            const int value = minuend.at(x, y);
            rest.at(x, y) = static_cast<uint8_t>(in ? std::max(value - rest.at(x, y), 0) : value);
        });
    } else {
        // When `out` is a, this does nothing and the subtraction runs in place.
        kfvideomskd_MaskCpy(a, out);
        joinIn(region, *b, *out,
               [](uint8_t x, uint8_t y) { return static_cast<uint8_t>(std::max(x - y, 0)); });
    }
    setRegion(*out, region);
}

// Pixels outside an operand's region don't count as part of it, whatever their value.
void kfvideomskd_MaskUnion(const MskdMask* a, const MskdMask* b, MskdMask* out) {
    const MskdMask& operand = takeFirst(*a, *b, *out);
    const __tag_rect own = regionOf(*out), other = regionOf(operand);
    // `out` already holds the whole union here, and if its own region is the empty one, the other
    // operand replaces it together with its region.
    if (isEmpty(other)) return;
    if (isEmpty(own)) {
        kfvideomskd_MaskCpy(&operand, out);
        return;
    }
    setRegion(*out, kfvideomskd_RectUnion(&own, &other));
    // Only the operand's region is joined; outside it there is nothing to add.
    joinIn(other, operand, *out, [](uint8_t x, uint8_t y) { return std::max(x, y); });
}

void kfvideomskd_MaskIntersect(const MskdMask* a, const MskdMask* b, MskdMask* out) {
    const MskdMask& operand = takeFirst(*a, *b, *out);
    const __tag_rect own = regionOf(*out), other = regionOf(operand);
    if (isEmpty(own)) return;
    if (isEmpty(other)) {
        kfvideomskd_MaskSet(out, 0);
        return;
    }
    const __tag_rect both = kfvideomskd_RectIntersect(&own, &other);
    // Pixels of `out` outside the common region keep their values, so only this region tells where
    // the intersection is.
    setRegion(*out, both);
    joinIn(both, operand, *out, [](uint8_t x, uint8_t y) { return std::min(x, y); });
}
