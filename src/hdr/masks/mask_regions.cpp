/*
 * Collects the pixels of connected regions into one array, sorted by region, and changes masks
 * region by region with it. The constructor labels runs, replaces the links by gapless numbers,
 * counts the pixels of each region and then places them. The functions below finish that list
 * before they write to a mask, so their changes can't disturb the regions they are walking
 * through.
 */
#include "hdr/masks/mask_regions.h"

#include <algorithm>
#include <numeric>

#include "hdr/frames/plane_tools.h"
#include "hdr/masks/label_runs.h"

namespace tov {

MaskRegions::MaskRegions(Plane<const uint8_t> mask, bool set, int connectivity) {
    const int64_t area = int64_t{mask.width} * mask.height;
    const Buf<int32_t> numbers = Buf<int32_t>::alloc(area);
    // A 3 by 3 chessboard has five regions that touch by corners alone, and 9 / 2 + 2 = 6 entries
    // hold them and entry 0.
    const Buf<int32_t> links = Buf<int32_t>::alloc(area / 2 + 2);  // a chessboard has most regions
    if (!numbers || !links) return;
    const Plane<int32_t> labels = numbers.plane(mask.width, mask.height);
    const int last = labelRuns<FirstInRow::left>(mask, connectivity, labels, {links.data(), links.end()},
                                                 [set](uint8_t value) { return (value != 0) == set; });
    count_ = numberRegions({links.data(), static_cast<size_t>(last) + 1});

    // Counts go in one place further on, so that the sums become starts. With 4 pixels of no
    // region and regions of 3 and 2, the entries are 0, 4, 3, 2, then 0, 0, 3, 2 without the first
    // count, and summed 0, 0, 3, 5. Filling moves entries 1 and 2 on to 3 and 5, so region 0 of
    // pixels() spans 0 to 3 and region 1 spans 3 to 5.
    starts_ = Buf<int32_t>::zeroed(int64_t{count_} + 2);
    if (!starts_) return;
    for (int32_t& number : numbers) {
        number = links[number];
        ++starts_[number + 1];
    }
    starts_[1] = 0;  // pixels of no region
    std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
    pixels_ = Buf<__tag_point>::alloc(starts_[count_ + 1]);
    if (!pixels_) return;
    // Each start moves on to the next one's place while its region fills up.
    for (int y = 0; y < mask.height; ++y) {
        for (int x = 0; x < mask.width; ++x) {
            if (const int32_t region = labels.at(x, y)) pixels_[starts_[region]++] = {x, y};
        }
    }
    starts_[0] = 0;
    complete_ = true;
}

Status dropSmallRegions(Plane<uint8_t> mask, int least) {
    const MaskRegions regions(mask, true, 8);
    if (!regions) return Status::noMemory;
    for (int r = 0; r < regions.count(); ++r) {
        // A region of exactly `least` pixels stays.
        if (static_cast<int>(regions.pixels(r).size()) >= least) continue;
        for (const auto [x, y] : regions.pixels(r)) mask.at(x, y) = 0;
    }
    return Status::ok;
}

Status KME_FillCloseHoleInRegion(Plane<uint8_t> mask, int most, Plane<uint8_t> other) {
    // Clear pixels are joined by sides alone, so a hole doesn't leak out through a diagonal line
    // around it. Clear regions at the border of the mask are treated like the others.
    const MaskRegions holes(mask, false, 4);
    if (!holes) return Status::noMemory;
    for (int r = 0; r < holes.count(); ++r) {
        if (static_cast<int>(holes.pixels(r).size()) > most) continue;
        for (const auto [x, y] : holes.pixels(r)) {
            mask.at(x, y) = 255;
            if (other) other.at(x, y) = 0;
        }
    }
    return Status::ok;
}

Status GrowMaskByOverlappingRegions(Plane<const uint8_t> seeds, Plane<const uint8_t> others, int n,
                                    Plane<const uint8_t> except, Plane<uint8_t> mask) {
    const MaskRegions regions(others, true, 8);
    const Buf<uint8_t> touching = Buf<uint8_t>::zeroed(int64_t{mask.width} * mask.height);
    if (!regions || !touching) return Status::noMemory;
    // Collected apart from `mask`, which changes only after the last seed test; otherwise added
    // pixels could act as seeds when `seeds` is `mask`.
    const Plane<uint8_t> added = touching.plane(mask.width, mask.height);
    for (int r = 0; r < regions.count(); ++r) {
        const auto pixels = regions.pixels(r);
        const auto isSeed = [&](const __tag_point& p) { return seeds.at(p.x, p.y) != 0; };
        if (std::none_of(pixels.begin(), pixels.end(), isSeed)) continue;
        for (const auto [x, y] : pixels) added.at(x, y) = 255;
    }
    // Growth comes before `except` is applied, so it can pass across excepted pixels and go on
    // behind them.
    KME_Dilate_N(added, n);
    for (int y = 0; y < mask.height - 1; ++y) {
        for (int x = 0; x < mask.width; ++x) {
            if (added.at(x, y) && !(except && except.at(x, y))) mask.at(x, y) = 255;
        }
    }
    return Status::ok;
}

}  // namespace tov
