/*
 * Uses skin colour to correct the person mask and the depth map in regions named by the caller.
 * Low depth levels are near and 0 is a hole. skinWeightSegMask touches just the mask;
 * skinRegionDisparityFix fills holes and weakens doubtful near levels, with statistics from
 * levelsOf; regionThinDetailRestore compares the map with its state before a median. The planes of
 * a call share one set of coordinates, and regions are handled in turn and in place, so where they
 * overlap a later one sees the earlier one's result.
 */
#include "engine/subject/skin_depth.h"

#include <algorithm>

#include "engine/subject/face_list.h"
#include "engine/subject/layer.h"
#include "mat/percentiles.h"
#include "skin/toolkit/likelihood.h"

namespace tov {
namespace {

template <class T>
MatSize sizeOf(Plane<T> p) {
    return {p.width, p.height};
}

/// What a region's depth says about skin and the rest.
struct RegionLevels {
    int near = 255, middle = 0, far = 0;
    bool mostlySkin = false;
};

struct SkinRegion {
    Plane<const uint8_t> luma;
    Plane<const ChromaPair> chroma;
    const uint8_t* table = kseSkinLikelihoodTable();

    int at(int x, int y) const { return skinAt(table, luma.at(x, y), chroma.at(x, y).u, chroma.at(x, y).v); }
};

RegionLevels levelsOf(const SkinRegion& skin, const __tag_rect& r, Plane<const uint8_t> map) {
    int histogram[256] = {}, valid = 0, sure = 0, all = 0;
    for (int y = r.top; y < r.bottom; ++y) {
        for (int x = r.left; x < r.right; ++x) {
            const int s = skin.at(x, y), d = map.at(x, y);
            all += s >= kSkin;
            if (d != 0) ++histogram[d], ++valid;
            sure += d == 0 && s >= kSureSkin;
        }
    }
    // Four percent of the valid pixels are cut off at either end: 1000 of them give 40. From below
    // and from above, the first level at which the sum passes that becomes near or far, so a few
    // stray matches don't move them.
    const int cut = (valid * 40 + 500) / 1000;
    RegionLevels l;
    l.near = 0;
    for (int sum = 0; l.near < 255 && (sum += histogram[l.near]) <= cut;) ++l.near;
    l.far = 255;
    for (int sum = 0; l.far > 0 && (sum += histogram[l.far]) <= cut;) --l.far;
    // Closer to near than to far: near 20 and far 120 give 50.
    l.middle = l.near + 3 * (l.far - l.near) / 10;
    // As sure counts holes only, this asks whether much of the skin still has no depth. In a
    // region of 1000 pixels with 500 of skin, 250 that are surely skin and holes give 0.5 and
    // 0.25, which is enough.
    l.mostlySkin = all > 0 && static_cast<float>(sure) / static_cast<float>(all) > 0.4f &&
                   static_cast<float>(sure) / static_cast<float>(areaOf(r)) > 0.2f;
    return l;
}

}  // namespace

void skinWeightSegMask(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma, Faces faces,
                       const RectListView& regions, Plane<uint8_t> mask) {
    if (regions.count == 1 && faces.size() == 1 && coverEachOther(regions.rects[0], faces[0].rect)) return;
    const SkinRegion skin{luma, chroma};
    for (int i = 0; i < regions.count; ++i) {
        const __tag_rect r = expandRectByFactor(regions.rects[i], sizeOf(mask), 0.2f);
        for (int y = r.top; y < r.bottom; ++y) {
            for (int x = r.left; x < r.right; ++x) {
                uint8_t& m = mask.at(x, y);
                // With m 100 and skin 200 the pixel rises to 355 * 100 >> 8 = 138. If skin is no
                // higher than m, 255 * m >> 8 takes 1 off. Values up to 16 stay, so skin colours
                // in the background don't become a person.
                if (m > 16) m = static_cast<uint8_t>((std::max<int>(m, skin.at(x, y)) + 255 - m) * m >> 8);
            }
        }
    }
}

Status skinRegionDisparityFix(QcvParallelPool* pool, Plane<const uint8_t> luma,
                              Plane<const ChromaPair> chroma, const RectListView& regions, Plane<uint8_t> map,
                              Plane<uint32_t> weights) {
    constexpr uint32_t kSure = 4096;
    const SkinRegion skin{luma, chroma};
    for (int i = 0; i < regions.count; ++i) {
        const __tag_rect& named = regions.rects[i];
        // The levels are judged in the grown region, which shows some of the surroundings, but
        // changes stay within the named one.
        const __tag_rect r = expandRectByFactor(named, sizeOf(map), 0.2f);
        if (r.left >= r.right || r.top >= r.bottom) continue;
        const RegionLevels levels = levelsOf(skin, r, map);
        Layer solid;
        TOV_TRY(solid.make(r.right - r.left, r.bottom - r.top));
        solid.each([&](int x, int y) { return skin.at(r.left + x, r.top + y) >= kSkin ? 255 : 0; });
        // The opening drops specks of skin colour first; the three rounds of closing after it
        // would join them into patches.
        solid.apply(pool, erode3x3);
        solid.apply(pool, dilate3x3);
        solid.apply(pool, dilate7x7, 3);
        solid.apply(pool, erode7x7, 3);

        // Clipping to the grown region keeps the indices into solid valid.
        for (int y = std::max(named.top, r.top); y < std::min(named.bottom, r.bottom); ++y) {
            for (int x = std::max(named.left, r.left); x < std::min(named.right, r.right); ++x) {
                const int s = skin.at(x, y);
                uint8_t& level = map.at(x, y);
                uint32_t& weight = weights.at(x, y);
                const auto set = [&](int to, uint32_t w) {
                    level = static_cast<uint8_t>(to);
                    weight = w;
                };
                if (level == 0) {
                    // A value of exactly kSkin - 1 is neither clearly skin nor clearly something
                    // else, and so gets the middle level with a quarter of the weight.
                    if (s < kSkin - 1) {
                        set(levels.far, kSure);
                    } else if (s >= kSureSkin && levels.mostlySkin) {
                        set(levels.near, kSure);
                    } else {
                        set(levels.middle, kSure / 4);
                    }
                } else if (level < levels.middle && s < kSkin - 1) {
                    // A near pixel without skin colour but enclosed by skin, like a gap between
                    // fingers, goes far with weight 1, so that it hardly binds.
                    if (solid.at(x - r.left, y - r.top) == 255) {
                        set(levels.far, 1);
                    } else {
                        // Outside solid skin the level may be right, so it stays with a sixteenth
                        // of its weight: 4096 becomes 256.
                        weight >>= 4;
                    }
                }
            }
        }
    }
    return Status::ok;
}

Status regionThinDetailRestore(QcvParallelPool* pool, const RectListView& regions,
                               Plane<const uint8_t> before, Plane<uint8_t> map) {
    for (int i = 0; i < regions.count; ++i) {
        const __tag_rect inner = expandRectByFactor(regions.rects[i], sizeOf(map), 0.2f);
        const int left = std::max(inner.left - 4, 0), top = std::max(inner.top - 4, 0);
        const int w = std::min(inner.right + 4, map.width - 1) - left,
                  h = std::min(inner.bottom + 4, map.height - 1) - top;
        if (w < 1 || h < 1) continue;
        const Plane<uint8_t> part = map.window(left, top, w, h);
        const Plane<const uint8_t> was = before.window(left, top, w, h);
        const Percentiles range = imagePercentileRange(part, 50);
        // Low 30 and high 180 give 25, so smaller differences count as noise.
        const int cut = (range.high - range.low) / 6;
        Layer opened;
        TOV_TRY(opened.makeFrom(was));
        // An opening removes high, that is far, structures narrower than its window. It works on
        // the state before the median, because the map has lost them already.
        opened.apply(pool, erode5x5);
        opened.apply(pool, dilate5x5);
        for (int y = 0; y < h; ++y)
            for (int x = 0; x < w; ++x)
                if (was.at(x, y) - opened.at(x, y) > cut) part.at(x, y) = was.at(x, y);
    }
    return Status::ok;
}

}  // namespace tov
