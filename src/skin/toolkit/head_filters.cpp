// Head shapes: regions of a mask that belong to no head go, gaps in faces are closed.
#include <cmath>
#include <cstdlib>

#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_regions.h"
#include "tovalin/toolkit/skin_shapes.h"
#include "tovalin/toolkit/skin_statistics.h"

namespace {

using namespace tov::skin;

// Holds the labelled regions of one mask together with the label image that tells which pixel
// belongs to which. The list comes from the labelling and is freed here, so find() may run only
// once per object: a second call would overwrite the pointer and leak the first list.
struct FoundRegions {
    PlatMemHandle memory;
    OwnImage wide, labels;
    MskdLabelRgn* regions = nullptr;
    int64_t count = 0;

    FoundRegions(PlatMemHandle m, const MskdMyImg& mask)
        : memory(m), wide(m, mask.width, mask.height, 32), labels(m, mask.width, mask.height, 32) {}
    ~FoundRegions() { PlatMemFree(memory, regions); }

    int32_t find(const MskdMyImg& mask, const __tag_rect& face) {
        if (!wide || !labels) return MSKD_NO_MEMORY;
        MSKD_TRY(kfvideomskd_Line_Erase_X(&mask, &face, 7));
        kfvideomskd_U1to_I32(&mask, wide.get());
        count = kfvideomskd_Connectivity_labeling2(memory, wide.get(), 0, labels.get(), &regions);
        // The labelling also returns 0 when there are too many regions, so MSKD_NONE covers that
        // case as well.
        return count > 0 ? 0 : count == 0 ? MSKD_NONE : MSKD_NO_MEMORY;
    }
    /// Clears a region in `out`.
    void drop(const MskdLabelRgn& r, const MskdMyImg& out) const {
        const auto pixels = bytesOf(out);
        const auto label = wordsOf(*labels);
        // Region boxes include their right and bottom edges, hence the + 1. Comparing labels
        // spares other regions whose boxes overlap this one.
        forPlaces({r.left, r.top, r.right + 1, r.bottom + 1}, [&](int x, int y) {
            if (label.at(x, y) == r.label) pixels.at(x, y) = 0;
        });
    }
};

}  // namespace

// Judges every region first and clears the dropped ones last, in `out` only. The labels date from
// find(), so refining the mask for one region doesn't disturb the pixel counts of the next. `mask`
// itself is worked on in place.
int32_t kfvideomskd_Face_Region_Filter(PlatMemHandle memory, const MskdMyImg* mask, const MskdMyImg* grey,
                                       const __tag_rect* face, const MskdMyImg* out, int32_t bandLeft,
                                       int32_t bandRight) {
    if (!mask || !grey || !face || !out) return MSKD_NULL;
    FoundRegions found(memory, *mask);
    MSKD_TRY(found.find(*mask, *face));
    const auto dropped = tov::Buf<bool>::zeroed(found.count, memory);
    if (!dropped) return MSKD_NO_MEMORY;
    const __tag_rect& f = *face;
    const int width = f.right - f.left, height = f.bottom - f.top, middle = (f.left + f.right) / 2;
    const auto label = wordsOf(*found.labels);
    for (int64_t i = 0; i < found.count; ++i) {
        const MskdLabelRgn& r = found.regions[i];
        const bool inside = bandLeft < r.left && r.right < bandRight;
        int64_t inBand = 0;
        // Counts the region's pixels from bandLeft to bandRight, both included. A region that
        // touches a band edge isn't `inside` but may still have all its pixels counted here and
        // stay.
        forPlaces(clipped({bandLeft, r.top, std::min(bandRight, r.right) + 1, r.bottom + 1}, mask->width,
                          mask->height),
                  [&](int x, int y) { inBand += label.at(x, y) == r.label; });
        // With a face 100 wide and 100 high, a region goes if its mean lies 40 or more columns off
        // the middle or its top isn't more than 20 rows below the face's top. It also goes if it
        // covers a third of the mask, or if it isn't inside the band and has no more than 95% of
        // its pixels there.
        dropped[i] = std::abs(r.meanX - middle) >= 2 * width / 5 ||
                     r.count >= mask->width * mask->height / 3 || r.top <= f.top + height / 5 ||
                     (!inside && !(static_cast<double>(inBand) > 0.95 * static_cast<double>(r.count)));
        // Regions within the middle four tenths of the face stay as they are. The other kept ones
        // are cut anew from the grey image within their box.
        const bool safe = r.left >= f.left + 3 * width / 10 && r.right <= f.right - 3 * width / 10;
        if (dropped[i] || safe) continue;
        const __tag_rect box{r.left, r.top, r.right, r.bottom};
        int64_t score;
        kfvideomskd_Otsu_Local_Rect(memory, grey, mask, &box, !inside, mask, &score);
    }
    // Copied after the loop so that `out` includes what the refinement did to the mask.
    copyPixels(*mask, *out);
    for (int64_t i = 0; i < found.count; ++i)
        if (dropped[i]) found.drop(found.regions[i], *out);
    return 0;
}

// Clears small regions above the face and those beside it, then reports the columns of the largest
// one left; of equals the first wins. The copy to `out` comes before find(), so it holds the mask
// as it was passed in. If find() fails, `left` and `right` are not written.
int32_t kfvideomskd_Head_Region_Filter(PlatMemHandle memory, const MskdMyImg* mask, const __tag_rect* face,
                                       const MskdMyImg* out, int32_t* left, int32_t* right) {
    if (!mask || !face || !out || !left || !right) return MSKD_NULL;
    copyPixels(*mask, *out);
    FoundRegions found(memory, *mask);
    MSKD_TRY(found.find(*mask, *face));
    const __tag_rect& f = *face;
    const int width = f.right - f.left, height = f.bottom - f.top;
    *left = 0;
    *right = static_cast<int32_t>(mask->width);
    for (int64_t i = 0, most = 0; i < found.count; ++i) {
        const MskdLabelRgn& r = found.regions[i];
        // With a 160 x 120 mask, a region centred above the top eighth of the face needs 19200 /
        // 60 = 320 pixels to stay. Size doesn't save one that starts in the face's last tenth or
        // ends in its first.
        if ((r.meanY < f.top + height / 8 && r.count < mask->width * mask->height / 60) ||
            r.left > f.right - width / 10 || r.right < f.left + width / 10) {
            found.drop(r, *out);
        } else if (r.count > most) {
            most = r.count;
            *left = r.left;
            *right = r.right;
        }
    }
    return 0;
}

// Walks down each column of the upper face and bridges dark gaps with a straight ramp between the
// values above and below. A gap that is still open at the lower bound is left alone.
int32_t kfvideomskd_Hollow_Fill(const MskdMyImg* image, const __tag_rect* face) {
    if (!image || !face) return MSKD_NULL;
    const auto p = bytesOf(*image);
    const int width = face->right - face->left, height = face->bottom - face->top,
              first = face->top + height / 8;
    const __tag_rect inside =
        clipped({face->left + width / 10, first, face->right - width / 10, face->bottom - height / 2},
                image->width, image->height);
    for (int x = inside.left; x < inside.right; ++x) {
        for (int y = inside.top, start = -1; y < inside.bottom; ++y) {
            const int value = p.at(x, y);
            // A gap can't begin in the first nine rows. A value of exactly 128 neither begins a
            // gap nor ends one.
            if (start < 0 && (value >= 128 || y - first <= 8)) continue;
            if (start < 0) start = y;
            if (value <= 128) continue;
            const auto above = static_cast<float>(p.at(x, std::max(start - 2, 0))),
                       below = static_cast<float>(value);
            const int length = y - start;
            for (int j = 0; j < length; ++j) {
                const float slope = (above - below) / static_cast<float>(length);
                // Fills upwards from the row above the closing pixel. For a gap from row 20 to a
                // closing pixel in row 24, with 240 above and 200 below, the slope is 10 and rows
                // 23 to 20 become 200, 210, 220 and 230.
                p.at(x, y - 1 - j) = static_cast<uint8_t>(std::fma(static_cast<float>(j), slope, below));
            }
            start = -1;
        }
    }
    return 0;
}

int32_t kfvideomskd_Shape_filter(const MskdMyImg* source, const __tag_rect* face,
                                 const MskdMyImg* destination) {
    if (!source || !face || !destination) return MSKD_INVALID;
    const auto in = bytesOf(*source), out = bytesOf(*destination);
    copyPixels(*source, *destination);
    const int width = face->right - face->left, height = face->bottom - face->top;
    // Columns from the first to the last 255 in a row: 40 for columns 10 and 50, and 0 for a
    // single pixel or none.
    const auto span = [&](int y) {
        const uint8_t *const row = in.row(y), *const end = row + in.width;
        const uint8_t* const first = std::find(row, end, 255);
        const uint8_t* last = end;
        while (last > first && last[-1] != 255) --last;
        return last > first ? static_cast<int>(last - first) - 1 : 0;
    };
    // Starting at the full width keeps the first rows from looking like a sudden widening.
    int before = in.width, earlier = in.width;
    for (int y = std::min(face->top + height / 8, in.height - 1); y >= 0; y -= 2) {
        const int now = span(y);
        // Going up, two widenings in a row by more than one column, such as 40, 42, 44, or more
        // than a doubling within two steps end the head. All rows above y are cleared, while y
        // itself stays.
        if ((now > before + 1 && before > earlier + 1) || now > 2 * (earlier + 1)) {
            for (int i = 0; i < y; ++i) std::fill_n(out.row(i), out.width, uint8_t{0});
            break;
        }
        earlier = before;
        before = now;
    }
    const int last = std::min(face->top + height / 10, in.height - 1);
    for (int y = 0; y <= last; ++y)
        for (int x = 0, start = 0; x <= in.width; ++x) {
            // x runs one past the row so that a run touching the right edge is closed too. For a
            // face 120 wide, runs shorter than 20 are cleared.
            if (x < in.width && in.at(x, y) == 255) continue;
            if (x - start < width / 6) std::fill(out.row(y) + start, out.row(y) + x, uint8_t{0});
            start = x + 1;
        }
    return 0;
}
