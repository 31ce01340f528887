#include "hdr/masks/mask_regions.h"

#include <algorithm>

#include "engine/mat/regions.h"
#include "hdr/frames/plane_tools.h"

namespace tov {

MaskRegions::MaskRegions(Plane<const uint8_t> mask, bool set, int connectivity) {
    const int64_t area = int64_t{mask.width} * mask.height;
    const Buf<uint8_t> left = Buf<uint8_t>::alloc(area);  // 255: not yet in a region
    pixels_ = Buf<__tag_point>::alloc(area);
    starts_ = Buf<int32_t>::alloc(area + 1);
    if (!left || !pixels_ || !starts_) return;
    const Plane<uint8_t> pending = left.plane(mask.width, mask.height);
    for (int y = 0; y < mask.height; ++y) {
        for (int x = 0; x < mask.width; ++x) pending.at(x, y) = (mask.at(x, y) != 0) == set ? 255 : 0;
    }

    FloodFill fill(pending);
    int32_t found = 0;
    starts_[0] = 0;
    for (int y = 0; y < mask.height; ++y) {
        for (int x = 0; x < mask.width; ++x) {
            if (!pending.at(x, y)) continue;
            fill({x, y}, 0, connectivity, [&](int px, int py) { pixels_[found++] = {px, py}; });
            if (!fill) return;
            starts_[++count_] = found;
        }
    }
    complete_ = static_cast<bool>(fill);
}

Status dropSmallRegions(Plane<uint8_t> mask, int least) {
    const MaskRegions regions(mask, true, 8);
    if (!regions) return Status::noMemory;
    for (int r = 0; r < regions.count(); ++r) {
        if (static_cast<int>(regions.pixels(r).size()) >= least) continue;
        for (const auto [x, y] : regions.pixels(r)) mask.at(x, y) = 0;
    }
    return Status::ok;
}

Status KME_FillCloseHoleInRegion(Plane<uint8_t> mask, int most) {
    const MaskRegions holes(mask, false, 4);
    if (!holes) return Status::noMemory;
    for (int r = 0; r < holes.count(); ++r) {
        if (static_cast<int>(holes.pixels(r).size()) > most) continue;
        for (const auto [x, y] : holes.pixels(r)) mask.at(x, y) = 255;
    }
    return Status::ok;
}

Status hdrGrowOverlappingRegions(Plane<const uint8_t> seeds, Plane<const uint8_t> others,
                                 Plane<const uint8_t> except, Plane<uint8_t> mask) {
    const MaskRegions regions(others, true, 8);
    const Buf<uint8_t> touching = Buf<uint8_t>::zeroed(int64_t{mask.width} * mask.height);
    if (!regions || !touching) return Status::noMemory;
    const Plane<uint8_t> added = touching.plane(mask.width, mask.height);
    for (int r = 0; r < regions.count(); ++r) {
        const auto pixels = regions.pixels(r);
        const auto isSeed = [&](const __tag_point& p) { return seeds.at(p.x, p.y) != 0; };
        if (std::none_of(pixels.begin(), pixels.end(), isSeed)) continue;
        for (const auto [x, y] : pixels) added.at(x, y) = 255;
    }
    KME_Dilate_N(added, 2);
    for (int y = 0; y < mask.height - 1; ++y) {
        for (int x = 0; x < mask.width; ++x) {
            if (added.at(x, y) && !(except && except.at(x, y))) mask.at(x, y) = 255;
        }
    }
    return Status::ok;
}

}  // namespace tov
