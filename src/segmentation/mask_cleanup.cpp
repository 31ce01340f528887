// Cleans masks up: loose areas, single pixels; and says where faces are.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "base/buf.h"
#include "tovalin/toolkit/segmentation_tools.h"

namespace {

using tov::Buf;

// Lets a unique_ptr own the table, so that each early return in clearLooseAreas() releases it.
struct DestroyVector {
    void operator()(_cvector* v) const { cvector_destroy(v); }
};
using Labels = std::unique_ptr<_cvector, DestroyVector>;

// Fetch this pointer again after entries have been added, because a growing vector may move its
// storage. merge_list() does so on each call, and clearLooseAreas() takes its own pointer only
// when labelling is over.
int32_t* entries(const _cvector* v) { return static_cast<int32_t*>(cvector_begin(v)); }

// Follows parents until an entry names itself. It ends because a parent is never larger than its
// label: with 4 -> 3 -> 2 -> 2, label 4 yields 2.
int32_t smallestOf(const int32_t* table, int32_t label) {
    while (table[label] != label) label = table[label];
    return label;
}

struct LooseAreas {
    uint8_t from = 1;       ///< smallest value that counts
    float minArea = 0;      ///< smaller areas are cleared
    uint8_t clearTo = 255;  ///< but not their pixels above this value
};

/// Areas that touch the upper, left or right edge share the first number and stay.
constexpr int32_t kEdge = 1;

// Labels connected areas in one pass, joins labels that meet, counts the pixels of each area and
// clears the small ones in place. Returns 2 for bad arguments and 4 when memory runs out; the mask
// isn't changed before the last loop.
int32_t clearLooseAreas(PlatMemHandle memory, uint8_t* mask, int32_t height, int32_t width, LooseAreas rule,
                        int32_t* count) {
    if (!mask || !count || width < 1 || height < 1) return 2;
    // The labels have a border of one column on either side and one row on top, so the neighbours
    // can be read without checks for the edge. A width of 4 gives a pitch of 6. There is no border
    // below, so touching the lower edge doesn't protect an area.
    const int64_t pitch = int64_t{width} + 2;
    const auto labels = Buf<int32_t>::zeroed(pitch * (int64_t{height} + 1), memory);
    const Labels table(cvector_create(sizeof(int32_t)));
    if (!labels || !table) return 4;
    std::fill_n(labels.data(), pitch, kEdge);
    // Entries 0 (background) and 1 (edge) are their own parents, so the first new label is 2.
    for (const int32_t first : {0, kEdge})
        if (cvector_pushback(table.get(), &first) != 0) return 4;

    for (int32_t y = 0; y < height; ++y) {
        int32_t* const row = labels.data() + (y + 1) * pitch;
        row[0] = row[width + 1] = kEdge;
        for (int32_t x = 0; x < width; ++x) {
            if (mask[int64_t{y} * width + x] < rule.from) continue;
            int32_t& label = row[x + 1];
            // Left, upper left, upper and upper right are the neighbours already labelled in this
            // order of scanning. Together they join pixels that touch by a corner too.
            const int32_t around[] = {row[x], row[x - pitch], row[x + 1 - pitch], row[x + 2 - pitch]};
            int32_t smallest = 0;
            for (const int32_t n : around)
                if (n != 0 && (smallest == 0 || n < smallest)) smallest = n;
            if (smallest == 0) {
                // The new label equals its index in the table and is its own parent: with 5
                // entries present, entry 5 gets the value 5.
                smallest = static_cast<int32_t>(cvector_length(table.get()));
                if (cvector_pushback(table.get(), &smallest) != 0) return 4;
            }
            // Background neighbours need no test, because merge_list() does nothing when its first
            // label isn't larger than the second.
            for (const int32_t n : around) merge_list(table.get(), n, smallest);
            label = smallest;
        }
    }

    // A parent is never larger than its label, so one pass numbers all areas without gaps.
    int32_t* const number = entries(table.get());
    const auto known = static_cast<int32_t>(cvector_length(table.get()));
    int32_t areas = 0;
    // At step k all smaller entries already hold final numbers, so looking up the parent is
    // enough. {0, 1, 2, 2, 4} becomes {0, 1, 2, 2, 3}. The edge label is the first root and
    // therefore remains 1. The count handed out includes the background, 4 in this example.
    for (int32_t k = 1; k < known; ++k) number[k] = number[k] == k ? ++areas : number[number[k]];
    *count = areas + 1;

    const auto size = Buf<int32_t>::zeroed(areas + 1, memory);
    if (!size) return 4;
    const auto areaAt = [&](int32_t x, int32_t y) { return number[labels[(y + 1) * pitch + x + 1]]; };
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) ++size[areaAt(x, y)];
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            uint8_t& pixel = mask[int64_t{y} * width + x];
            const int32_t area = areaAt(x, y);
            // Background (0) and edge areas (1) are exempt. An area of exactly minArea pixels
            // stays, and a negative minArea clears nothing.
            if (area > kEdge && static_cast<float>(size[area]) < rule.minArea && pixel <= rule.clearTo)
                pixel = 0;
        }
    }
    return 0;
}

}  // namespace

void swap(int32_t* a, int32_t* b) { std::swap(*a, *b); }

// Joins two labels by hanging the larger root below the smaller, which keeps parents no larger
// than their labels. The larger label must come first, and `b` must not be 0, or the area would
// become background. If 3 has the parent 2, merging 5 and 3 makes 2 the parent of 5.
void merge_list(_cvector* table, int32_t a, int32_t b) {
    if (b >= a) return;
    int32_t* const parent = entries(table);
    const int32_t rootA = smallestOf(parent, a), rootB = smallestOf(parent, b);
    parent[std::max(rootA, rootB)] = std::min(rootA, rootB);
}

int32_t remove_isolated_area(PlatMemHandle memory, uint8_t* mask, int32_t height, int32_t width,
                             int32_t* count) {
    // Two hundredths of the picture: 100 by 50 pixels give a limit of 100. Pixels of 10 or less
    // belong to no area and are left as they are.
    const float minArea = static_cast<float>(0.02 * width * height);
    return clearLooseAreas(memory, mask, height, width, {.from = 11, .minArea = minArea}, count);
}
int32_t remove_isolated_area_TH(PlatMemHandle memory, uint8_t* mask, int32_t height, int32_t width,
                                float minArea, int32_t* count) {
    return clearLooseAreas(memory, mask, height, width, {.minArea = minArea}, count);
}
int32_t remove_isolated_area_for_handmerge(PlatMemHandle memory, uint8_t* mask, int32_t height, int32_t width,
                                           float minArea, int32_t* count) {
    // Pixels of 210 and more count towards the size of their area but survive even if it is too
    // small.
    return clearLooseAreas(memory, mask, height, width, {.minArea = minArea, .clearTo = 209}, count);
}

// Median over k by k pixels, using a histogram that slides along each row. Source and destination
// must differ, since later windows still read the original pixels.
int32_t media_filer(const uint8_t* source, uint8_t* destination, int32_t height, int32_t width, int32_t k) {
    if (!source || !destination || source == destination || width < 1 || height < 1 || k < 1) return 2;
    // Copying first gives the margin, where no window is centred, its original values. It also
    // means that the destination is filled even when k is then refused as too large.
    std::memcpy(destination, source, static_cast<size_t>(int64_t{width} * height));
    // An even k becomes the next odd number, 4 becoming 5, so that the window has a centre.
    k |= 1;
    if (k > height - 2 || k > width - 2) return 2;
    const int32_t half = k * k / 2;
    for (int32_t y = 0; y < height - k; ++y) {
        int32_t values[256] = {};
        const auto column = [&](int32_t x, int32_t change) {
            for (int32_t i = 0; i < k; ++i) values[source[int64_t{y + i} * width + x]] += change;
        };
        // Loads all but the last column of the first window. Each step below then adds the column
        // on the right, reads the median and takes away the one on the left.
        for (int32_t x = 0; x < k - 1; ++x) column(x, 1);
        for (int32_t x = 0; x < width - k; ++x) {
            column(x + k - 1, 1);
            int32_t median = 0;
            // Stops at the first value whose running count exceeds `half`. With k = 3, half is 4,
            // so this finds the fifth smallest of nine.
            for (int32_t below = values[0]; below <= half; below += values[++median]) {
            }
            destination[int64_t{y + k / 2} * width + x + k / 2] = static_cast<uint8_t>(median);
            column(x, -1);
        }
    }
    return 0;
}

int32_t adpseg_attention(const __tag_rect* faces, int32_t width, int32_t height, int32_t count,
                         uint8_t* mask) {
    // Without faces a null pointer is fine, and the result is a mask of zeros. Width comes before
    // height here, unlike in the other functions above.
    if (!mask || width < 1 || height < 1 || (count > 0 && !faces)) return 2;
    std::memset(mask, 0, static_cast<size_t>(int64_t{width} * height));
    for (int32_t i = 0; i < count; ++i) {
        const __tag_rect& f = faces[i];
        // A face beside the picture has no place in it.
        if (f.right < 0 || f.bottom < 0 || f.left >= width || f.top >= height) continue;
        const int32_t left = std::max(f.left, 0), top = std::max(f.top, 0);
        const int32_t right = std::min(f.right, width - 1), bottom = std::min(f.bottom, height - 1);
        // Half the mean of the two sides. A face from 10 to 50 across and 20 to 80 down gives (60
        // + 40) / 4 = 25 around (30, 50), so columns 5 to 55 and rows 25 to 75 are set. Sides are
        // measured after clamping, so a face cut off by the edge gets a smaller square centred on
        // its visible part.
        const int32_t radius = (std::abs(bottom - top) + std::abs(left - right)) / 4;
        const int32_t cx = (left + right) / 2, cy = (top + bottom) / 2;
        const int32_t first = std::max(cx - radius, 0), last = std::min(cx + radius, width - 1);
        for (int32_t y = std::max(cy - radius, 0); y <= std::min(cy + radius, height - 1) && first <= last;
             ++y)
            std::memset(mask + int64_t{y} * width + first, 255, static_cast<size_t>(last - first + 1));
    }
    return 0;
}
