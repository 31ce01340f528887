/*
 * Sorts the pixels of an image into clusters of similar colour: two, three, or a number that the
 * caller chooses. Each variant starts from a rough division, by place for two and three clusters
 * and by brightness for the chosen number, and then repeats two steps: take the mean colour of
 * each cluster, and give pixels to the nearest mean. The output image itself holds the current
 * labels, so the passes read back what they wrote. A pass that changes little ends the loop, and
 * kMostPasses ends it in any case.
 */
#include <cstdlib>

#include "skin/toolkit/colours.h"
#include "tovalin/toolkit/skin_images.h"
#include "tovalin/toolkit/skin_math.h"
#include "tovalin/toolkit/skin_statistics.h"

namespace {

using namespace tov::skin;
using tov::Bgr;
using tov::Buf;

/// Clusters may pass pixels back and forth without end.
constexpr int kMostPasses = 200;

// Running total of a cluster's colours in the order B, G, R, 64 bits wide so that large images
// don't overflow it.
struct Sum {
    int64_t count = 0, c[3] = {};

    void add(Bgr p) {
        ++count;
        c[0] += p.b;
        c[1] += p.g;
        c[2] += p.r;
    }
    /// Of all colours, those that aren't in `part`.
    Sum without(const Sum& part) const {
        // Spares a second walk over the pixels: with two clusters, the outer one is the total less
        // the inner one.
        return {count - part.count, {c[0] - part.c[0], c[1] - part.c[1], c[2] - part.c[2]}};
    }
};

struct Mean {
    int64_t c[3] = {};

    Mean() = default;
    // The count may be 0, as beginClusters also passes clusters that got no pixel, so the division
    // goes through div0.
    explicit Mean(const Sum& s) {
        for (int i = 0; i < 3; ++i) c[i] = tov::div0(s.c[i], s.count);
    }
    // The squared distance is enough to find the nearest mean, and needs no root.
    int64_t distance(Bgr p) const { return squared(p.b - c[0]) + squared(p.g - c[1]) + squared(p.r - c[2]); }
};

// The middle third in both directions: an image of 90 x 60 gives 30, 20, 60, 40.
__tag_rect middleOf(const MskdMyImg& image) {
    const int w = static_cast<int>(image.width), h = static_cast<int>(image.height);
    return {w / 3, h / 3, 2 * w / 3, 2 * h / 3};
}

/// False when one of both clusters would begin empty.
bool twoClusters(const MskdMyImg& image, const MskdMyImg* region, const MskdMyImg& out) {
    const auto colours = coloursOf(image);
    const auto mask = bytesOf(out);
    // Visits the pixels of the region, or the whole image without one, and hands over the label by
    // reference so that a pass can change it in place.
    const auto forRegion = [&](auto pixel) {
        forPlacesOf(colours, [&](int x, int y) {
            if (!region || bytesOf(*region).at(x, y) == 255) pixel(colours.at(x, y), mask.at(x, y));
        });
    };
    const auto sumOf = [&](auto belongs) {
        Sum s;
        forRegion([&](Bgr p, uint8_t m) {
            if (belongs(m)) s.add(p);
        });
        return s;
    };
    // The mask starts as a guess by place: 255 in the middle, 0 elsewhere. It has to be cleared
    // first, because the labels are read from it for the first sums.
    clearPixels(out);
    forPlaces(middleOf(image), [&](int x, int y) {
        if (!region || bytesOf(*region).at(x, y) == 255) mask.at(x, y) = 255;
    });
    const auto isNear = [](uint8_t m) { return m == 255; };
    const Sum all = sumOf([](uint8_t) { return true; });
    Sum inner = sumOf(isNear);
    // Happens when the region misses the middle or lies wholly within it. The mask then keeps the
    // starting guess.
    if (inner.count == 0 || inner.count == all.count) return false;

    Mean near(inner), far(all.without(inner));
    for (int64_t pass = 0, lastChanges = 0, lastMean = 0; pass < kMostPasses; ++pass) {
        int64_t changes = 0;
        forRegion([&](Bgr p, uint8_t& m) {
            // Negative when the pixel is closer to the inner mean. A tie gives 0 and moves the
            // pixel in neither direction, so equal distances can't make it flip back and forth.
            const int64_t d = near.distance(p) - far.distance(p);
            if (m == 255 ? d < 1 : d >= 0) return;
            m = m == 255 ? 0 : 255;
            ++changes;
        });
        // Watches the average changes of two passes and stops once it moves by less than 5, even
        // if pixels still change. Passes with 100, 90, 88 and 88 changes give 50, 95, 89 and 88,
        // and the fourth ends the loop. Fewer than 10 changes in the first pass end it at once.
        const int64_t mean = (changes + lastChanges) >> 1;
        if (std::llabs(lastMean - mean) < 5) break;
        lastMean = mean;
        lastChanges = changes;
        inner = sumOf(isNear);
        // An empty cluster has no mean, so both keep their former ones for the next pass.
        if (inner.count == 0 || inner.count == all.count) continue;
        near = Mean(inner);
        far = Mean(all.without(inner));
    }
    return true;
}

// Sets k starting colours by splitting the pixels into k groups of rising brightness, about
// equally large, and taking the mean of each. `centres` must have room for 3 k values.
int32_t beginClusters(PlatMemHandle memory, const MskdMyImg& image, const MskdMyImg* mask, int32_t k,
                      uint32_t* centres) {
    const OwnImage grey(memory, image.width, image.height);
    const auto thresholds = Buf<int>::alloc(k, memory);
    const auto sums = Buf<Sum>::alloc(k, memory);
    if (!grey || !thresholds || !sums) return MSKD_NO_MEMORY;
    MSKD_TRY(kfvideomskd_RGB2Grey(&image, grey.get()));
    uint32_t counters[256];
    MSKD_TRY(mask ? kfvideomskd_Histgram_Grey_Local(memory, &image, mask, counters)
                  : kfvideomskd_Histgram_Grey(memory, &image, counters));
    int64_t total = 0, seen = 0;
    for (const uint32_t n : counters) total += n;
    int level = 0;
    // Threshold i is the first grey level at which at least (i + 1) / k of the pixels have been
    // seen. For 100 pixels and k = 4 these are 25, 50 and 75. `level` and `seen` carry on from one
    // threshold to the next, so the thresholds rise.
    for (int64_t i = 0; i < k - 1; ++i) {
        thresholds[i] = 256;  // no pixel is left for it, unless the loop finds a level
        while (level < 256 && thresholds[i] == 256) {
            seen += counters[level];
            if (seen >= (i + 1) * total / k) thresholds[i] = level;
            ++level;
        }
    }
    for (Sum& s : sums) s = {};
    const auto luma = bytesOf(*grey);
    const auto colours = coloursOf(image);
    forPlacesOf(luma, [&](int x, int y) {
        if (mask && bytesOf(*mask).at(x, y) != 255) return;
        // Searches from the brightest group down; a pixel at a threshold belongs to the group
        // above it. With thresholds 80 and 150, luma 79 goes to group 0, 80 to group 1 and 150 to
        // group 2.
        int64_t c = k - 1;
        while (c > 0 && luma.at(x, y) < thresholds[c - 1]) --c;
        sums[c].add(colours.at(x, y));
    });
    for (int64_t i = 0; i < k; ++i) {
        const Mean mean(sums[i]);
        std::copy_n(mean.c, 3, centres + 3 * i);
    }
    return 0;
}

int32_t manyClusters(PlatMemHandle memory, const MskdMyImg& image, const MskdMyImg* mask, int32_t k,
                     const MskdMyImg& labels) {
    const auto first = Buf<uint32_t>::alloc(3 * int64_t{k}, memory);
    const auto centres = Buf<Mean>::alloc(k, memory);
    const auto sums = Buf<Sum>::alloc(k, memory);
    if (!first || !centres || !sums) return MSKD_NO_MEMORY;
    MSKD_TRY(beginClusters(memory, image, mask, k, first.data()));
    for (int64_t i = 0; i < k; ++i) std::copy_n(first.data() + 3 * i, 3, centres[i].c);
    const auto colours = coloursOf(image);
    // Pixels outside the mask are skipped and keep whatever label they had. Of labels with several
    // channels, only the first byte of a pixel is used.
    const auto forMasked = [&](auto pixel) {
        forPlacesOf(colours, [&](int x, int y) {
            if (!mask || bytesOf(*mask).at(x, y) == 255)
                pixel(colours.at(x, y), labels.data[y * labels.pitch + x * labels.channels]);
        });
    };
    int64_t lastError = 0;
    for (int pass = 0; pass < kMostPasses; ++pass) {
        for (Sum& s : sums) s = {};
        forMasked([&](Bgr p, uint8_t& label) {
            int64_t best = INT64_MAX;
            for (int i = 0; i < k; ++i) {
                const int64_t d = centres[i].distance(p);
                // With equal distances the lower index wins. Every pixel gets a label here, since
                // the first distance is below INT64_MAX.
                if (d >= best) continue;
                best = d;
                label = static_cast<uint8_t>(i);
            }
            sums[label].add(p);
        });
        // A cluster that lost its pixels keeps its old centre and may win some back in a later
        // pass.
        for (int64_t i = 0; i < k; ++i)
            if (sums[i].count > 0) centres[i] = Mean(sums[i]);
        // Measured from the new centres with the labels of this pass; the loop ends when this
        // total hardly differs from the last one.
        int64_t error = 0;
        forMasked([&](Bgr p, uint8_t label) { error += centres[label].distance(p); });
        if (std::llabs(error - lastError) <= 99) break;
        lastError = error;
    }
    return 0;
}

// A label is one byte, which limits k to 256.
bool validCount(int32_t k, int32_t least) { return k >= least && k <= 256; }

}  // namespace

void kfvideomskd_Kmeans(const MskdMyImg* image, const MskdMyImg* mask) {
    if (image && mask) twoClusters(*image, nullptr, *mask);
}
int32_t kfvideomskd_Kmeans_local(const MskdMyImg* image, const MskdMyImg* region, const MskdMyImg* mask) {
    if (!image || !region || !mask) return MSKD_NULL;
    // The mask holds the starting guess even when this reports MSKD_EMPTY.
    return twoClusters(*image, region, *mask) ? 0 : MSKD_EMPTY;
}

int32_t kfvideomskd_Kmeans3(const MskdMyImg* image, const MskdMyImg* labels) {
    if (!image || !labels) return MSKD_NULL;
    const auto colours = coloursOf(*image);
    const auto label = bytesOf(*labels);
    // The upper third gets 128 and the rest 0; the middle is painted over both afterwards, so this
    // order matters.
    forPlacesOf(label, [&](int x, int y) { label.at(x, y) = y < label.height / 3 ? 128 : 0; });
    forPlaces(middleOf(*image), [&](int x, int y) { label.at(x, y) = 255; });
    constexpr uint8_t kLabels[] = {255, 128, 0};
    // Just enough to let the first pass begin.
    int64_t changes = 5;
    for (int pass = 0; pass < kMostPasses && changes >= 5; ++pass) {
        Sum sums[3];
        forPlacesOf(colours, [&](int x, int y) {
            const uint8_t l = label.at(x, y);
            sums[l == 255 ? 0 : l == 128 ? 1 : 2].add(colours.at(x, y));
        });
        const Mean means[] = {Mean(sums[0]), Mean(sums[1]), Mean(sums[2])};
        changes = 0;
        forPlacesOf(colours, [&](int x, int y) {
            uint32_t d[3];
            for (int i = 0; i < 3; ++i)
                d[i] = LSQRT(static_cast<uint32_t>(means[i].distance(colours.at(x, y))));
            for (int i = 0; i < 3; ++i) {
                // A pixel moves only to a mean that is strictly nearer than both others. Distances
                // of 7, 7 and 9 leave its label alone.
                if (d[i] >= d[(i + 1) % 3] || d[i] >= d[(i + 2) % 3] || label.at(x, y) == kLabels[i])
                    continue;
                label.at(x, y) = kLabels[i];
                ++changes;
                break;
            }
        });
    }
    return 0;
}

int32_t kfvideomskd_KmeansInitial(PlatMemHandle memory, const MskdMyImg* image, int32_t k,
                                  uint32_t* centres) {
    if (!image || !centres || !validCount(k, 1)) return MSKD_INVALID;
    return beginClusters(memory, *image, nullptr, k, centres);
}
int32_t kfvideomskd_KmeansInitial_local(PlatMemHandle memory, const MskdMyImg* image, const MskdMyImg* mask,
                                        int32_t k, uint32_t* centres) {
    if (!image || !mask || !centres || !validCount(k, 1)) return MSKD_INVALID;
    return beginClusters(memory, *image, mask, k, centres);
}
int32_t kfvideomskd_KmeansNew(PlatMemHandle memory, const MskdMyImg* image, int32_t k,
                              const MskdMyImg* labels) {
    if (!image || !labels || !validCount(k, 2)) return MSKD_INVALID;
    return manyClusters(memory, *image, nullptr, k, *labels);
}
int32_t kfvideomskd_kmeansNew_local(PlatMemHandle memory, const MskdMyImg* image, const MskdMyImg* mask,
                                    int32_t k, const MskdMyImg* labels) {
    if (!image || !mask || !labels || !validCount(k, 2)) return MSKD_INVALID;
    return manyClusters(memory, *image, mask, k, *labels);
}
