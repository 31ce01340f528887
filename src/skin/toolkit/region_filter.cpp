// Of all regions of a mask, those that are the face and what belongs to it.
#include <cmath>
#include <cstdlib>

#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_regions.h"
#include "tovalin/toolkit/skin_shapes.h"

namespace {

using namespace tov::skin;
using tov::Buf;

/// How far an image is turned to have the face upright, in right angles.
int quarterOf(int64_t angle) { return angle >= 46 && angle <= 315 ? static_cast<int>((angle + 44) / 90) : 0; }

// Maps places of an image of `width` by `height`, the size before the turn, to where they are once
// the face is upright. With quarter 1 and 100 by 60, the point (10, 20) becomes (60 - 1 - 20, 10)
// = (39, 10).
struct Upright {
    int quarter, width, height;

    __tag_point operator()(__tag_point p) const {
        switch (quarter) {
            case 1:
                return {height - 1 - p.y, p.x};
            case 2:
                return {width - 1 - p.x, height - 1 - p.y};
            case 3:
                return {p.y, width - 1 - p.x};
            default:
                return p;
        }
    }
    // A turn swaps which corner is the upper left one, so the smaller and larger coordinates are
    // sorted out again.
    __tag_rect operator()(__tag_rect r) const {
        const __tag_point a = (*this)(__tag_point{r.left, r.top}),
                          b = (*this)(__tag_point{r.right, r.bottom});
        return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
    }
};

// Box and mean start in the coordinates of the mask and are turned upright after the main region
// is chosen. `label` is the region's value in the label image. Regions that aren't `kept` are
// erased at the end.
struct Region {
    __tag_rect box;
    __tag_point mean;
    int count;
    int32_t label;
    bool kept;
};

/// Among the three largest regions that touch the face, the one that covers most of it.
int64_t mainRegion(const Buf<Region>& regions, tov::Plane<int32_t> labels, const __tag_rect& face) {
    int64_t largest[3] = {-1, -1, -1};
    for (int64_t i = 0; i < regions.size(); ++i) {
        const __tag_rect& b = regions[i].box;
        if (b.left >= face.right || b.right <= face.left || b.top >= face.bottom || b.bottom <= face.top)
            continue;
        // Insertion into a list sorted by size: a swap hands the displaced index on to the next
        // place. Counts of 50, 80 and 60 end up as indices 1, 2, 0. Once the candidate is -1, the
        // places behind are empty too, so region -1 is never looked up.
        int64_t candidate = i;
        for (int64_t& place : largest)
            if (place < 0 || regions[candidate].count > regions[place].count) std::swap(place, candidate);
    }
    // Region 0 is the answer if none covers a pixel of the face, so there must be at least one
    // region.
    int64_t best = 0;
    for (int64_t most = 0; const int64_t i : largest) {
        if (i < 0) continue;
        const __tag_rect& b = regions[i].box;
        const __tag_rect common{std::max(b.left, face.left), std::max(b.top, face.top),
                                std::min(b.right, face.right), std::min(b.bottom, face.bottom)};
        int64_t covered = 0;
        // Counts pixels by label, as boxes may overlap where regions don't. The face may reach
        // beyond the image, so the common part is clipped before the labels are read.
        forPlaces(clipped(common, labels.width, labels.height),
                  [&](int x, int y) { covered += labels.at(x, y) == regions[i].label; });
        // On a tie the earlier one stays, which is the larger region or one of equal size.
        if (covered <= most) continue;
        most = covered;
        best = i;
    }
    return best;
}

/// `face` and all regions stand upright.
void keepAttached(const Buf<Region>& regions, const Region& main, int mode, const __tag_rect& face) {
    const int width = face.right - face.left, height = face.bottom - face.top;
    for (Region& r : regions) {
        // Specks of up to 19 pixels are never attached, and modes other than 1 and 2 attach
        // nothing.
        if (r.count <= 19 || mode < 1 || mode > 2) continue;
        const int aside = std::abs(r.mean.x - main.mean.x);
        // For a face 90 wide and 100 high, the centre may be up to 29 aside and the gap below the
        // main box up to 9.
        const bool below =
            r.mean.y >= main.box.bottom && aside < width / 3 && r.box.top - main.box.bottom < height / 10;
        const bool inLine = r.mean.x > face.left && r.mean.x < face.right && aside < width / 2 &&
                            r.box.bottom >= main.box.top - 11;
        if (mode == 1 ? below : inLine) r.kept = true;
    }
}

/// Small regions between the feature points, such as a cheek beyond a strand of hair.
void keepFeatures(const Buf<Region>& regions, const Region& main, const __tag_rect& points) {
    for (Region& r : regions) {
        // The main region can't pass, as its count isn't below half of itself; the caller
        // therefore marks it separately.
        if (r.count >= 11 && r.count < main.count / 2 && r.box.bottom >= points.top - 11 &&
            r.box.bottom < points.bottom && r.box.left >= points.left - 9 &&
            r.box.right <= points.right + 9 && r.mean.x > points.left && r.mean.x < points.right) {
            r.kept = true;
        }
    }
}

/// Pixels at the edges that have no neighbour further inside.
void clearEdges(tov::Plane<uint8_t> m) {
    const auto clear = [&](int x, int y, int dx, int dy) {
        if (m.at(x, y) == 255 && m.at(x + dx, y + dy) != 255) m.at(x, y) = 0;
    };
    // A single column has no neighbour further inside, and looking for one would leave the image;
    // the same holds for a single row below.
    for (int y = 0; y < m.height && m.width > 1; ++y) {
        clear(0, y, 1, 0);
        clear(m.width - 1, y, -1, 0);
    }
    for (int x = 0; x < m.width && m.height > 1; ++x) {
        clear(x, 0, 0, 1);
        clear(x, m.height - 1, 0, -1);
    }
}

}  // namespace

int32_t kfvideomskd_RotatePts(int64_t angle, int32_t width, int32_t height, __tag_point* points,
                              int32_t count) {
    if (!points) return MSKD_NULL;
    // Angles from 46 to 135 give one quarter, to 225 two, to 315 three, and all others none. The
    // points are overwritten in place.
    const Upright turn{quarterOf(angle), width, height};
    for (int32_t i = 0; i < count; ++i) points[i] = turn(points[i]);
    return 0;
}

__tag_rect ResizeRectangle(__tag_rect r, float scale) {
    // Rounds halves up, in 64 bits so that the sum of two extreme coordinates can't overflow.
    const auto half = [](int64_t a, int64_t b) { return static_cast<int32_t>((a + b + 1) >> 1); };
    const int32_t x = half(r.left, r.right), y = half(r.top, r.bottom);
    // Only the width sets the reach, so the result is a square about the centre. {10, 20, 50, 40}
    // at scale 1.5 has its centre at (30, 30) and a reach of 20 * 1.5 = 30, which gives {0, 0, 60,
    // 60}.
    const auto reach =
        tov::truncSat<int32_t>(static_cast<float>(half(r.right, -int64_t{r.left})) * scale + 0.5);
    return {x - reach, y - reach, x + reach, y + reach};
}

int32_t kfvideomskd_Region_Filter(PlatMemHandle memory, const MskdMyImg* mask, int32_t mode,
                                  int32_t featureMode, const MskdFaceFeat* face) {
    if (!mask || !face) return MSKD_NULL;
    const OwnImage wide(memory, mask->width, mask->height, 32), labels(memory, mask->width, mask->height, 32);
    if (!wide || !labels) return MSKD_NO_MEMORY;
    // The mask is input and output here, so the regions are formed from the lines already
    // filtered.
    MSKD_TRY(kfvideomskd_LineFilterByFeaturePts(mask, &face->rect, featureMode, face->points, mask));
    kfvideomskd_U1to_I32(mask, wide.get());
    MskdLabelRgn* found = nullptr;
    const int64_t count = kfvideomskd_Connectivity_labeling2(memory, wide.get(), 0, labels.get(), &found);
    if (count < 1) return static_cast<int32_t>(count);
    const auto regions = Buf<Region>::alloc(count, memory);
    // The loop is skipped if the allocation failed, so that `found` is freed on both ways before
    // the error is returned.
    for (int64_t i = 0; regions && i < count; ++i) {
        const MskdLabelRgn& f = found[i];
        regions[i] = {{f.left, f.top, f.right, f.bottom}, {f.meanX, f.meanY}, f.count, f.label, false};
    }
    PlatMemFree(memory, found);
    if (!regions) return MSKD_NO_MEMORY;

    // Must come before the turning below: the labels and face->rect are still in the mask's
    // coordinates, as the boxes have to be. `main` refers into `regions` and is turned along with
    // them.
    Region& main = regions[mainRegion(regions, wordsOf(*labels), face->rect)];
    const auto width = static_cast<int>(mask->width), height = static_cast<int>(mask->height);
    const Upright turn{quarterOf(face->angle), width, height};
    for (Region& r : regions) {
        r.box = turn(r.box);
        r.mean = turn(r.mean);
    }
    // Mode 0 keeps the main region alone, 1 adds those below it and 2 those in line with it. In
    // other modes it is kept only if feature points are given.
    main.kept = mode >= 0 && mode <= 2;
    keepAttached(regions, main, mode, turn(face->rect));
    if (face->points && (face->count == 16 || face->count == 95)) {
        // Starts inside out, so that the first point replaces the bounds.
        __tag_rect b{width, height, 0, 0};
        for (int64_t i = 0; i < face->count; ++i) {
            const auto [x, y] = face->points[i];
            b = {std::min(b.left, x), std::min(b.top, y), std::max(b.right, x), std::max(b.bottom, y)};
        }
        main.kept = true;
        keepFeatures(regions, main, turn(b));
    }

    const auto pixels = bytesOf(*mask);
    const auto label = wordsOf(*labels);
    forPlacesOf(pixels, [&](int x, int y) {
        const int32_t l = label.at(x, y);
        // Relies on region i carrying label i + 1. Label 0 belongs to no region and is left as it
        // is.
        if (pixels.at(x, y) == 255 && l > 0 && !regions[l - 1].kept) pixels.at(x, y) = 0;
    });
    clearEdges(pixels);
    return 0;
}
