/*
 * Measures, pixel by pixel, how far the darkest and the brightest frame are from the reference.
 * measureDifferences() compares lumas and colours where both frames are covered, with each luma
 * difference weighed by how much the frame can be believed at that brightness. Only then does it
 * calm the dark differences along edges if needed, copy the plain differences to the soft masks,
 * and look for lights in the darkest frame.
 */
#include "hdr/ghosts/differences.h"

#include <cstdlib>

#include "hdr/align/match_table.h"
#include "hdr/masks/mask_regions.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

/// All lumas at one place. `dark` and `bright` are as taken, the others as bright as the reference.
struct Lumas {
    int reference, dark, bright;
    int darkMatched;
};

/// One frame's differences at one place.
struct Pair {
    // `near` is the least of several comparisons around the place, so that a small misplacement
    // counts for little; `plain` stays closer to the pixel itself.
    int near, plain;

    // Multiplies first, as `by / of` alone would be 0 for the fractions used here. Results are
    // cut, not rounded.
    void scale(int by, int of) {
        near = near * by / of;
        plain = plain * by / of;
    }
};

/// The darkest frame shows little more than noise in shadows, and is right about what is white elsewhere.
/// `darkWhite` is its level from which on the reference is white.
void weighDark(const Lumas& l, int darkWhite, Pair& d) {
    constexpr int kShadow = 64, kNoise = 16, kLessNoise = 32, kMid = 160, kWhite = 240;
    // The deeper the shadow, the less remains: a difference of 80 at reference 32 becomes 40, then
    // 20.
    if (l.reference < kShadow && l.dark < kNoise) {
        d.scale(l.reference, 64);
        d.scale(1, 2);
    } else if (l.dark < kNoise) {
        d.scale(1, 2);
    } else if (l.dark < kLessNoise) {
        d.scale(2, 3);
    }
    if (l.reference > kWhite && l.dark > darkWhite) d = {0, 0};
    // The factor starts near 1 just above 160 and falls towards white without a jump. Applied
    // twice, it leaves about a quarter at 255: 100 becomes 50, then 25.
    if (l.reference > kMid && l.dark > 128) {
        d.scale(352 - l.reference, 192);
        d.scale(352 - l.reference, 192);
    }
    // Less light can't make anything brighter.
    if (l.reference < 32) d.near = d.plain = l.dark > 32 ? 128 : 0;
    // The reference lies between the dark frame as taken and as matched, so part of the difference
    // may come from the matching. With 50 taken, 100 in the reference and 130 matched, half is
    // kept. The first condition also keeps the divisor above 0.
    if (l.dark < l.reference && l.reference < l.darkMatched) d.scale(l.dark, l.reference);
}

/// `whiteFrom` is the reference's level from which on the brightest frame is white: it can't tell how bright
/// anything is beyond.
void weighBright(const Lumas& l, int whiteFrom, bool bayer, Pair& b) {
    const int white = bayer ? 192 : 224, shadow = bayer ? 96 : 64;
    if (l.reference >= whiteFrom && l.bright > 240) b = {0, 0};
    // Near white, a moderate difference is put down to the brightest frame running out of range.
    // Without a mosaic, a bright value of 230 over a reference of 100 clears a plain difference of
    // 40, but not one of 70.
    if (l.bright > white && l.reference > shadow && b.plain < shadow) b = {0, 0};
    // More light can't make a shadow darker, so this counts as a clear difference however small it
    // is.
    if (l.reference < 64 && l.bright < l.reference) b = {128, 128};
}

class Comparison {
  public:
    // `reference` and `dark` are the blurred copies of the matched planes, not the planes
    // themselves.
    Comparison(const GhostShot& shot, ConstMask reference, ConstMask dark)
        : reference_(shot.matched(kReference)),
          darkMatched_(shot.matched(kDarkest)),
          brightMatched_(shot.matched(kBrightest)),
          dark_(shot.reduced(kDarkest)),
          bright_(shot.reduced(kBrightest)),
          referenceMean_(reference),
          darkMean_(dark),
          bayer_(shot.mosaic),
          darkWhite_(shot.frameCount == 2 ? findHighlightLevel(shot.lumas(kDarkest), shot.lumas(kReference))
                                          : 128),
          brightWhite_(whiteInBrightest(shot.lumas(kReference), shot.lumas(kBrightest))) {}

    void row(int y, int left, int right, const GhostDifferences& out) const;

  private:
    /// The reference has as many pixels below this level as the brightest frame has below white; slightly
    /// less, for noise and edges.
    static int whiteInBrightest(const HdrHistogram& reference, const HdrHistogram& bright) {
        constexpr size_t kWhite = 250;
        constexpr int kMargin = 16, kLeast = 64, kMost = 193;
        int64_t white = 0, all = 0, sum = 0;
        for (size_t i = 0; i < 256; ++i) {
            all += bright[i];
            if (i >= kWhite) white += bright[i];
        }
        // With 10000 pixels, 1000 of them white, this looks for the level at which the reference
        // has counted 8900; the last 100 are the one percent of slack. If that is level 180, the
        // result is 164.
        for (int i = 0; i < 256; ++i)
            if ((sum += reference[static_cast<size_t>(i)]) >= all - white - all / 100)
                return std::clamp(i - kMargin, kLeast, kMost);
        // Reached when the reference's histogram holds too few pixels to get there.
        return kMost;
    }

    ConstMask reference_, darkMatched_, brightMatched_, dark_, bright_;
    ConstMask referenceMean_, darkMean_;  ///< of 3 x 3 pixels of the matched ones
    bool bayer_;
    int darkWhite_, brightWhite_;
};

// Reads one pixel beyond `x` and `y` on each side, so the caller has to keep the range off the
// outermost rows and columns.
void Comparison::row(int y, int left, int right, const GhostDifferences& out) const {
    for (int x = left; x < right; ++x) {
        const int r = reference_.at(x, y);
        const auto apart = [&](ConstMask other, int px, int py) { return std::abs(r - other.at(px, py)); };
        // Compares the reference's centre with the other frame's four neighbours and takes the
        // mean. Its own centre isn't among them.
        const auto around = [&](ConstMask other) {
            return (apart(other, x, y - 1) + apart(other, x, y + 1) + apart(other, x - 1, y) +
                    apart(other, x + 1, y)) >>
                   2;
        };
        const int means = std::abs(referenceMean_.at(x, y) - darkMean_.at(x, y));
        // A difference has to show in each of these comparisons to count: noise tends to vanish in
        // the means, and a slight shift in the neighbours.
        Pair dark = {std::min({around(darkMatched_), means, around(darkMean_)}),
                     std::min(apart(darkMatched_, x, y), means)};
        const int own = apart(brightMatched_, x, y);
        Pair bright = {std::min({own, apart(brightMatched_, x, y - 1), apart(brightMatched_, x, y + 1),
                                 apart(brightMatched_, x - 1, y), apart(brightMatched_, x + 1, y)}),
                       own};
        const Lumas lumas = {r, dark_.at(x, y), bright_.at(x, y), darkMatched_.at(x, y)};
        weighDark(lumas, darkWhite_, dark);
        weighBright(lumas, brightWhite_, bayer_, bright);
        // Fits 8 bits: differences of bytes are at most 255, and the weighing only shrinks them or
        // sets 0 or 128.
        out.dark.near.at(x, y) = static_cast<uint8_t>(dark.near);
        out.dark.plain.at(x, y) = static_cast<uint8_t>(dark.plain);
        out.bright.near.at(x, y) = static_cast<uint8_t>(bright.near);
        out.bright.plain.at(x, y) = static_cast<uint8_t>(bright.plain);
    }
}

/// The brightest frame has the stronger colours: they fade as its luma does on the way to the reference's, by
/// and large.
void compareColours(const ShotByRole& shot, int y, int left, int right, Mask colour) {
    constexpr int kShadow = 64, kUnlike = 8, kRough = 4;  // a quarter of the colour is uncertain
    const uint8_t *const own = shot.matched(kReference).row(y),
                         *const matched = shot.matched(kBrightest).row(y),
                         *const bright = shot.reduced(kBrightest).row(y);
    const auto chroma = [&](HdrRole role, int plane, int x) {
        return shot.reduced(role, plane).at(x, y) - 128;
    };
    for (int x = left; x < right; ++x) {
        int apart = 0, strength = 0;
        for (int plane : {1, 2}) {
            // Scales the bright frame's chroma by the same ratio as its luma: 40 at luma 200,
            // matched to 100, should be 20. If the reference has 2 there and the other plane
            // agrees on 0, `apart` is 18 and over the limit of 8 + 20 / 4 = 13. The lower bound of
            // 1 avoids dividing by 0 in black.
            const int wanted = chroma(kBrightest, plane, x) * matched[x] / std::max<int>(bright[x], 1);
            apart += std::abs(chroma(kReference, plane, x) - wanted);
            strength += std::abs(wanted);
        }
        colour.at(x, y) = own[x] < kShadow && apart > kUnlike + strength / kRough ? 255 : 0;
    }
}

/// Along edges of the reference, half a pixel of misplacement is a large difference, but a thin one: twice
/// the mean lowers it, and leaves what is wide.
Status calmEdges(QcvParallelPool* pool, ConstMask luma, Mask difference) {
    constexpr int kEdge = 64;
    MaskSet memory;
    TOV_TRY(memory.create(2, difference));
    const Mask edges = memory[0], mean = memory[1];
    for (int y = 0; y < edges.height; ++y) {
        const uint8_t *const above = luma.row(std::max(y - 1, 0)), *const own = luma.row(y),
                             *const below = luma.row(std::min(y + 1, edges.height - 1));
        for (int x = 0; x < edges.width; ++x) {
            const int aside = std::abs(own[std::max(x - 1, 0)] - own[std::min(x + 1, edges.width - 1)]);
            // Half the sum of the vertical and horizontal steps. At the borders the pixel itself
            // stands in for the missing neighbour.
            edges.at(x, y) = (std::abs(above[x] - below[x]) + aside) >> 1 > kEdge ? 255 : 0;
        }
    }
    KME_Dilate_N(edges, 2);
    // The blur works in place, and `difference` is still needed unblurred away from the edges.
    copy(difference, mean);
    // A line one pixel wide fills 3 of the 9 pixels, so 120 becomes 40 and, doubled, 80. In a wide
    // area the mean stays near 120, and doubling doesn't lower it.
    TOV_TRY(KME_BoxBlur_Byte(pool, mean, 1, BoxGain::twice));
    combine(
        difference, [](int own, int m, int edge) { return edge ? m : own; }, mean, edges);
    return Status::ok;
}

/// Lamps and windows, which the darkest frame shows with their glow.
Status findLights(ConstMask luma, ShotGhosts& ghosts) {
    constexpr int kBright = 225, kMargin = 16;
    constexpr size_t kMost = 6000, kLeast = 101;
    ghosts.deghostRegionMask = Buf<uint8_t>::zeroed(int64_t{luma.width} * luma.height);
    MaskSet memory;
    TOV_TRY(memory.create(1, luma));
    if (!ghosts.deghostRegionMask) return Status::noMemory;
    const Mask lights = ghosts.deghostRegionMask.plane(luma.width, luma.height), joined = memory[0];
    // The margin stays clear from the zeroed buffer. It is as wide as the growth at the end, which
    // leaves room for it.
    for (int y = kMargin; y < lights.height - kMargin; ++y)
        for (int x = kMargin; x < lights.width - kMargin; ++x)
            lights.at(x, y) = luma.at(x, y) >= kBright ? 255 : 0;
    // Gaps are closed only in the copy, so that pieces of one lamp are judged as one region, while
    // `lights` keeps its own outlines.
    copy(lights, joined);
    growAndShrink(joined, 4, 4);
    const MaskRegions regions(joined, true, 8);
    if (!regions) return Status::noMemory;
    ghosts.deghostRegionCount = 0;
    for (int r = 0; r < regions.count(); ++r) {
        const auto pixels = regions.pixels(r);
        // Regions over 6000 pixels are too large for a lamp and are erased. Those of 101 to 6000
        // are counted; smaller ones are neither counted nor erased here. Sizes include the closed
        // gaps.
        if (pixels.size() > kMost)
            for (const auto [x, y] : pixels) lights.at(x, y) = 0;
        else if (pixels.size() >= kLeast)
            ++ghosts.deghostRegionCount;
    }
    // Opening has to come before the growth, which would otherwise turn specks into large spots.
    openMask(lights, 2);
    KME_Dilate_N(lights, kMargin);
    return Status::ok;
}

// Where the two don't overlap, left can end up beyond right, and loops from left to right then do
// nothing.
__tag_rect common(const __tag_rect& a, const __tag_rect& b) {
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
            std::min(a.bottom, b.bottom)};
}

Status compareFrames(const GhostShot& shot, const GhostDifferences& d) {
    const ReducedSize size = shot.size();
    MaskSet means;
    TOV_TRY(means.create(2, size.width, size.height));
    // Blurs copies, because the comparison also needs the matched planes as they are.
    copy(shot.matched(kReference), means[0]);
    copy(shot.matched(kDarkest), means[1]);
    TOV_TRY(KME_BoxBlur_Byte(shot.pool, means[0], 1));
    TOV_TRY(KME_BoxBlur_Byte(shot.pool, means[1], 1));
    const Comparison comparison(shot, means[0], means[1]);
    // One pixel is left out at the borders of the frame for the neighbours that Comparison::row()
    // reads.
    const int left = std::max(d.covered.left, 1), right = std::min(d.covered.right, size.width - 1),
              top = std::max(d.covered.top, 1), bottom = std::min(d.covered.bottom, size.height - 1);
    // A call writes only its own row of the outputs and just reads the inputs, so rows don't
    // depend on each other.
    forEachRow(shot.pool, bottom - top, [&](int row) {
        comparison.row(top + row, left, right, d);
        compareColours(shot, top + row, left, right, d.colour);
    });
    return Status::ok;
}

}  // namespace

Status measureDifferences(const GhostShot& shot, const ShotAlignment& alignment, ShotGhosts& ghosts,
                          GhostDifferences& d) {
    constexpr int kClear = 97;
    const ReducedSize size = shot.size();
    TOV_TRY(d.memory.create(5, size.width, size.height));
    d.dark = {d.memory[0], d.memory[2]};
    d.bright = {d.memory[1], d.memory[3]};
    d.colour = d.memory[4];
    d.covered =
        common(alignment.flowRanges[shot.frameOf(kDarkest)], alignment.flowRanges[shot.frameOf(kBrightest)]);
    TOV_TRY(compareFrames(shot, d));

    int64_t clearly = 0;
    for (int y = 0; y < size.height; ++y)
        clearly += std::count_if(d.dark.near.row(y), d.dark.near.row(y) + size.width,
                                 [](uint8_t v) { return v >= kClear; });
    // More than one percent of the frame differs clearly: at 640 x 480, more than 3072 pixels.
    d.restless = clearly > size.pixels() / 100;
    // Changes only `dark.plain`, after the count above, which rests on `dark.near`. It has to
    // precede the copies below, so that the soft masks get the calmed values.
    if (d.restless || shot.faces) TOV_TRY(calmEdges(shot.pool, shot.reduced(kReference), d.dark.plain));
    const Mask plain[] = {d.dark.plain, d.bright.plain};
    // Index 0 is the darkest frame, 1 the brightest. These are copies, so later changes to `d`
    // don't reach them.
    for (size_t i = 0; i < 2; ++i) {
        ghosts.deghostSoftMasks[i] = Buf<uint8_t>::alloc(size.pixels());
        if (!ghosts.deghostSoftMasks[i]) return Status::noMemory;
        copy(plain[i], size.plane(ghosts.deghostSoftMasks[i]));
    }
    return findLights(shot.reduced(kDarkest), ghosts);
}

}  // namespace tov
