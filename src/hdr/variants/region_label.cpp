// The region records of tovalin/toolkit/hdr_regions.h: labelling, removal, masks.
#include <algorithm>

#include "base/buf.h"
#include "base/status.h"
#include "hdr/masks/label_runs.h"
#include "hdr/masks/mask_regions.h"
#include "hdr/variants/region_record.h"

using namespace tov;

namespace {

/// Fills the table from the numbers of runs that stand in the map. `regions` says whose they are.
void measureRegions(KME_TRegionLabel& rec, const int32_t* regions, int count) {
    // The whole table is cleared, not just the first count entries, so that nothing of an earlier
    // labelling remains behind the new regions.
    std::fill_n(rec.regions, rec.maxRegions, KmeRegionItem{});
    rec.count = count;
    for (int i = 0; i < count; ++i) {
        // left and top start beyond the map so that the first run found lowers them through
        // std::min. A region that no run belongs to keeps area 0.
        rec.regions[i].index = i;
        rec.regions[i].left = rec.width;
        rec.regions[i].top = rec.height;
    }
    const Plane<int16_t> labels = labelsOf(rec);
    for (int y = 0; y < rec.height; ++y) {
        const int16_t* const row = labels.row(y);
        for (int x = 0; x < rec.width; ++x) {
            if (!row[x]) continue;
            // The map still holds run numbers here. The lookup turns one into a region number
            // counted from 1, hence the -1: run 5 with regions[5] == 2 is added to rec.regions[1].
            KmeRegionItem& region = rec.regions[regions[row[x]] - 1];
            // Neighbouring nonzero pixels of a row form one run, so only the first label is looked
            // up and x then jumps to the end. Pixels 3 to 6 give left 3, x 6 and an area of 4.
            const int left = x;
            while (x + 1 < rec.width && row[x + 1]) ++x;
            region.area += x - left + 1;
            region.left = std::min(region.left, left);
            region.top = std::min(region.top, y);
            region.right = std::max(region.right, x);
            // Rows are visited from top to bottom, so the last assignment is the lowest row and
            // needs no comparison.
            region.bottom = y;
        }
    }
}

/// Gives each label of the map a new one: translate(0) stays 0.
template <class Translate>
void relabel(KME_TRegionLabel& rec, Translate translate) {
    const int64_t pixels = int64_t{rec.width} * rec.height;
    for (int64_t i = 0; i < pixels; ++i) {
        // The background is never passed to translate, but translate may return 0, which is how
        // KME_ResetRegionLabel wipes the pixels of a removed region.
        if (rec.labels[i]) rec.labels[i] = static_cast<int16_t>(translate(rec.labels[i]));
    }
}

/// Labels are 16 bits wide.
Buf<int32_t> linksFor(int entries) { return Buf<int32_t>::alloc(std::clamp(entries, 1, 32768)); }

// Being below 1, it makes the filters and KME_ResetRegionLabel return at once and loops over count
// do nothing.
constexpr int32_t kNoMemoryForLinks = -2;  // instead of a count

// Without compact, the removed regions stay in the table with index -1, their pixels stay in the
// map and the returned count still includes them.
int32_t countAfter(KME_TRegionLabel* rec, int32_t compact) {
    if (compact >= 1) KME_ResetRegionLabel(nullptr, rec);
    return rec->count;
}

}  // namespace

// The record is emptied before the sizes are checked, so a failed call leaves null pointers and a
// count of 0. For the same reason it must not be called on a record that still owns buffers: their
// pointers would be lost.
int32_t KME_TRegionLabel_Init(PlatMemHandle memory, KME_TRegionLabel* rec, int32_t left, int32_t top,
                              int32_t width, int32_t height, int32_t pitch, int32_t imageHeight,
                              int32_t maxRegions) {
    if (!rec) return TOV_INVALID;
    *rec = {};
    if (width < 0 || height < 0 || maxRegions < 0) return TOV_INVALID;
    // Both buffers stay with their Buf until release(), so the record receives either both or
    // neither.
    Buf<KmeRegionItem> regions = Buf<KmeRegionItem>::zeroed(maxRegions, memory);
    Buf<int16_t> labels = Buf<int16_t>::zeroed(int64_t{width} * height, memory);
    if (!regions || !labels) return TOV_NO_MEMORY;
    *rec = {regions.release(), labels.release(), left, top, width, height, pitch, imageHeight, 0, maxRegions};
    return TOV_OK;
}

// Takes the handle that KME_TRegionLabel_Init allocated with. Only the pointers are reset; size
// and count keep their values, and the labelling functions refuse the record because of the null
// pointers.
void KME_TRegionLabel_Clear(PlatMemHandle memory, KME_TRegionLabel* rec) {
    if (!rec) return;
    PlatMemFree(memory, rec->labels);
    PlatMemFree(memory, rec->regions);
    rec->labels = nullptr;
    rec->regions = nullptr;
}

// Labels the pixels equal to value in three steps whose order matters. labelRuns writes run
// numbers into the map and notes in links which runs belong together, numberRegions turns links
// into region numbers, and measureRegions fills the table from both. Only then may relabel
// overwrite the run numbers, since measuring needs them.
void KME_TRegionLabel_RegionLabel(PlatMemHandle memory, KME_TRegionLabel* rec, const uint8_t* image,
                                  int32_t connectivity, uint8_t value, int32_t wantsNumbers) {
    if (!rec || !rec->labels || !rec->regions || !image) return;
    const WorkMemory callers(memory);
    const Buf<int32_t> links = linksFor(rec->maxRegions);
    if (!links) {
        rec->count = kNoMemoryForLinks;
        return;
    }
    // image points at the whole picture, and the record's left, top and pitch select its part.
    // With top 10, pitch 640 and left 20 the part begins at byte 6420.
    const Plane<const uint8_t> part{image + ptrdiff_t{rec->top} * rec->pitch + rec->left, rec->width,
                                    rec->height, rec->pitch};
    const int last =
        labelRuns<FirstInRow::right>(part, connectivity, labelsOf(*rec), {links.begin(), links.end()},
                                     [value](uint8_t pixel) { return pixel == value; });
    // Entry 0 of links belongs to the background, so last runs need last + 1 entries.
    measureRegions(*rec, links.data(), numberRegions({links.data(), static_cast<size_t>(last) + 1}));
    if (wantsNumbers) {
        relabel(*rec, [&](int label) { return links[label]; });
    } else {
        // Here the map keeps one number per run, counted down from the size of links: with 100
        // entries run 1 becomes 99. Labels stay nonzero, but they do not lead to table entries, so
        // functions that compare the map with position + 1 need wantsNumbers set.
        relabel(*rec, [&](int label) { return links.size() - label; });
    }
}

// Labels the map anew from itself, as source and target are the same plane. Any nonzero pixel
// counts as foreground, so regions with different labels that touch become one, and the old table
// is replaced.
int32_t KME_TRegionLabel_RegionLabel_Self(PlatMemHandle memory, KME_TRegionLabel* rec, int32_t connectivity) {
    if (!rec || !rec->labels || !rec->regions) return 0;
    const WorkMemory callers(memory);
    // One entry more than there are regions, for the background: 100 regions need 101 entries. The
    // cap of 32767 is the highest 16-bit label and also keeps the + 1 from overflowing.
    const Buf<int32_t> links = linksFor(std::min(rec->maxRegions, 32767) + 1);
    if (!links) return rec->count = kNoMemoryForLinks;
    const Plane<int16_t> labels = labelsOf(*rec);
    const int last = labelRuns<FirstInRow::left>(labels, connectivity, labels, {links.begin(), links.end()},
                                                 [](int16_t label) { return label != 0; });
    measureRegions(*rec, links.data(), numberRegions({links.data(), static_cast<size_t>(last) + 1}));
    relabel(*rec, [&](int label) { return links[label]; });
    return rec->count;
}

// Closes the gaps that the filters leave. With the indices 0, -1, 2 the kept regions get 0 and 1,
// label 2 becomes 0, label 3 becomes 2, and the third entry moves to the second place. The map
// must be translated before entries move, because each old label finds its new number at its old
// position.
void KME_ResetRegionLabel(PlatMemHandle, KME_TRegionLabel* rec) {
    if (!rec || rec->count < 1) return;
    int kept = 0;
    for (int i = 0; i < rec->count; ++i) {
        if (rec->regions[i].index >= 0) rec->regions[i].index = kept++;
    }
    relabel(*rec, [&](int label) {
        // A removed region has index -1, so its label becomes 0. Labels outside the table are
        // wiped as well, which keeps the lookup within bounds.
        return label > 0 && label <= rec->count ? std::max(rec->regions[label - 1].index + 1, 0) : 0;
    });
    // A new index is never higher than the old position, so each entry lands on a place that has
    // already been read.
    for (int i = 0; i < rec->count; ++i) {
        if (rec->regions[i].index >= 0) rec->regions[rec->regions[i].index] = rec->regions[i];
    }
    rec->count = kept;
}

// Marks regions by area and box size; maxArea comes before minArea in the arguments, but minSize
// before maxSize. Regions marked by an earlier filter stay marked, so filters can be chained and
// compacted once by the last.
int32_t KME_SD_Filter_Size(PlatMemHandle, KME_TRegionLabel* rec, int32_t maxArea, int32_t minArea,
                           int32_t minSize, int32_t maxSize, int32_t compact) {
    if (!rec || rec->count < 1) return 0;
    // The lower bound is exclusive and the upper one inclusive: minSize 4 and maxSize 10 keep
    // sides of 5 to 10 pixels. The area limits are both inclusive.
    const auto fits = [=](int side) { return side > minSize && side <= maxSize; };
    for (int i = 0; i < rec->count; ++i) {
        KmeRegionItem& r = rec->regions[i];
        if (r.area < minArea || r.area > maxArea || !fits(r.right - r.left + 1) ||
            !fits(r.bottom - r.top + 1)) {
            r.index = -1;
        }
    }
    return countAfter(rec, compact);
}

int32_t KME_SD_Filter_Shape(PlatMemHandle, KME_TRegionLabel* rec, int32_t, int32_t compact) {
    if (!rec || rec->count < 1) return 0;
    for (int i = 0; i < rec->count; ++i) {
        KmeRegionItem& r = rec->regions[i];
        // Drops thin, scattered regions whose box is over 30 times their area. With area 10,
        // distances of 20 by 15 (300) stay and 20 by 16 (320) go. The sides are measured without +
        // 1, so a straight line one pixel wide gives 0 and always stays.
        if (int64_t{30} * r.area < int64_t{r.right - r.left} * (r.bottom - r.top)) r.index = -1;
    }
    return countAfter(rec, compact);
}

// Fills a pixel if it lies between the region's outermost pixels both along its row and along its
// column. The mask is packed with the record's width and should hold 0 or 255 on entry, as other
// values can tip the threshold. Pixels outside the boxes are left alone.
int32_t KME_FillHoleInRegion(const KME_TRegionLabel* rec, uint8_t* data) {
    if (!rec || !data) return TOV_INVALID;
    const Plane<const int16_t> labels = labelsOf(*rec);
    const Plane<uint8_t> mask{data, rec->width, rec->height, rec->width};
    for (int i = 0; i < rec->count; ++i) {
        const KmeRegionItem& box = rec->regions[i];
        // From the first to the last pixel of the region along each line: once for rows, once for columns.
        for (int y = box.top; y <= box.bottom; ++y) {
            int first = box.left, last = box.right;
            while (first <= last && labels.at(first, y) != i + 1) ++first;
            while (first <= last && labels.at(last, y) != i + 1) --last;
            // Sets 64 instead of adding it, so a fresh pixel holds exactly one vote after the row
            // pass, while a 255 from the caller or an earlier region survives.
            for (int x = first; x <= last; ++x) mask.at(x, y) = mask.at(x, y) < 255 ? 64 : 255;
        }
        for (int x = box.left; x <= box.right; ++x) {
            int first = box.top, last = box.bottom;
            while (first <= last && labels.at(x, first) != i + 1) ++first;
            while (first <= last && labels.at(x, last) != i + 1) --last;
            // The second vote: 64 + 64 reaches the 128 asked for below. A pixel that only one of
            // the two passes covered stays at 64 and returns to 0.
            for (int y = first; y <= last; ++y) {
                mask.at(x, y) = static_cast<uint8_t>(std::min(mask.at(x, y) + 64, 255));
            }
        }
        for (int y = box.top; y <= box.bottom; ++y) {
            for (int x = box.left; x <= box.right; ++x) mask.at(x, y) = mask.at(x, y) >= 128 ? 255 : 0;
        }
    }
    return TOV_OK;
}

// Takes only the size from the record; the labels are not read. Both masks are packed, with the
// record's width as pitch.
int32_t KME_FillCloseHoleInRegion(PlatMemHandle memory, const KME_TRegionLabel* rec, uint8_t* mask,
                                  uint8_t* mask2, int32_t maxArea) {
    const WorkMemory callers(memory);
    if (!rec || !mask) return TOV_INVALID;
    const auto plane = [rec](uint8_t* data) {
        return Plane<uint8_t>{data, rec->width, rec->height, rec->width};
    };
    return code(tov::KME_FillCloseHoleInRegion(plane(mask), maxArea, plane(mask2)));
}

// Any nonzero label gives 255, including regions that a filter has marked but not yet compacted.
// The image must have exactly the record's size, and a pitch of 0 means packed rows.
int32_t KME_cvtAllRegionToMask(const KME_TRegionLabel* rec, const __tag_PXFR_OFFSCREEN* image) {
    if (!rec || !image || !image->planes[0]) return TOV_INVALID;
    if (image->width != rec->width || image->height != rec->height) return TOV_INVALID;
    const Plane<const int16_t> labels = labelsOf(*rec);
    const int pitch = image->pitches[0] ? image->pitches[0] : image->width;
    const Plane<uint8_t> mask{image->planes[0], image->width, image->height, pitch};
    for (int y = 0; y < mask.height; ++y) {
        for (int x = 0; x < mask.width; ++x) mask.at(x, y) = labels.at(x, y) ? 255 : 0;
    }
    return TOV_OK;
}

// Raises each nonzero pixel of the rectangle to 255 and returns how many there were. Neighbours
// are not looked at.
int32_t RegionGrowInRect(PlatMemHandle, uint8_t* data, const uint8_t*, int32_t width, int32_t height,
                         int32_t pitch, int32_t, const __tag_rect* part) {
    if (!data) return 0;
    const __tag_rect all{0, 0, width, height}, r = part ? *part : all;
    const Plane<uint8_t> mask{data, width, height, pitch};
    int32_t grown = 0;
    // right and bottom are exclusive, and the rectangle is clipped to the image, so one that lies
    // outside gives 0.
    for (int y = std::max(r.top, 0); y < std::min(r.bottom, height); ++y) {
        for (int x = std::max(r.left, 0); x < std::min(r.right, width); ++x) {
            if (!mask.at(x, y)) continue;
            mask.at(x, y) = 255;
            ++grown;
        }
    }
    return grown;
}
