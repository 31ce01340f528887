/*
 * Merges three exposures into the buffer of the reference frame itself. mergePicture first scales
 * the ghost weights so that they add up to 256, then picks the layout type for the format, finds
 * the planes of the frames and runs mergeTone on bands of rows. weighBlocks scales the same
 * weights and sums them up for a coarser grid of blocks. Both change the weights in place.
 */
#include "hdr/merge/picture.h"

#include "hdr/merge/layouts.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kRowsAtOnce = 8;

/// Bands begin at multiples of eight rows.
KmeBandRange bandOf(int band, int height) {
    // Dividing before the last multiplication rounds down to eight rows: at height 1000, band 1
    // begins at 1000 / 64 * 8 = 120. The last band ends at the height itself and takes what
    // rounding left over.
    const auto first = [=](int i) { return i == kHdrBands ? height : height * i / 64 * kRowsAtOnce; };
    return {band, first(band), first(band + 1), first(band)};
}

/// Weights of all frames add up to 256 everywhere.
void shareWeights(QcvParallelPool* pool, ReducedSize size, ShotGhosts& ghosts) {
    const auto row = [&](HdrRole role, int y) { return size.plane(ghosts.deghostWeights[role]).row(y); };
    forEachRow(pool, size.height, [&](int y) {
        int16_t *const own = row(kReference, y), *const dark = row(kDarkest, y),
                       *const bright = row(kBrightest, y);
        for (int x = 0; x < size.width; ++x) {
            // Negative weights count as none. Where no frame has any, the sum becomes 1 and the
            // reference gets all 256.
            const int d = std::max<int>(dark[x], 0), b = std::max<int>(bright[x], 0);
            const int sum = std::max(std::max<int>(own[x], 0) + d + b, 1);
            dark[x] = static_cast<int16_t>(256 * d / sum);
            bright[x] = static_cast<int16_t>(256 * b / sum);
            // The reference takes what rounding leaves: weights 1, 1, 1 become 85 and 85, and 86
            // for it. Weights that already add up to 256 come out unchanged, so sharing them again
            // does no harm.
            own[x] = static_cast<int16_t>(256 - dark[x] - bright[x]);
        }
    });
}

template <class Merge>
Status inBands(QcvParallelPool* pool, int height, const Merge& merge) {
    // A slot for each band, so that bands running at once don't write to the same result. The
    // first failure by band number is returned, not the first in time.
    std::array<Status, kHdrBands> results{};
    forBands(pool, kHdrBands, bands(kHdrBands),
             [&](int band, int, int) { results[static_cast<size_t>(band)] = merge(bandOf(band, height)); });
    for (Status s : results)
        if (s != Status::ok) return s;
    return Status::ok;
}

}  // namespace

void weighBlocks(QcvParallelPool* pool, ReducedSize size, const ShotBlocks& blocks, ShotGhosts& ghosts,
                 ShotBlockWeights& weights) {
    shareWeights(pool, size, ghosts);
    constexpr int kPixels = 4;
    for (int row = 0; row < blocks.frameGridRows; ++row)
        for (int col = 0; col < blocks.frameGridCols; ++col) {
            // The grid has a border: columns 0 and 1 both read from x = 0, and the clamp pulls
            // blocks beyond the far edge back inside. The reduced size must be at least 4 each
            // way, or the bounds cross.
            const int x = clampTo((col - 1) * kPixels, 0, size.width - kPixels),
                      y = clampTo((row - 1) * kPixels, 0, size.height - kPixels);
            std::array<int, 3> sum{};
            for (size_t role = 0; role < 3; ++role)
                for (int i = 0; i < kPixels * kPixels; ++i)
                    sum[role] +=
                        ghosts.deghostWeights[role][int64_t{y + i / kPixels} * size.width + x + i % kPixels];
            const int all = std::max(sum[0] + sum[1] + sum[2], 1);
            const int64_t cell = int64_t{row} * blocks.frameGridCols + col;
            // Blocks are weighed in parts of 255, not 256. Sums of 1024 for each of the others out
            // of 4096 give 63 each, and the reference gets the remaining 129.
            const int dark = 255 * sum[kDarkest] / all, bright = 255 * sum[kBrightest] / all;
            weights.weightGrids[kReference][cell] = static_cast<int16_t>(255 - dark - bright);
            weights.weightGrids[kDarkest][cell] = static_cast<int16_t>(dark);
            weights.weightGrids[kBrightest][cell] = static_cast<int16_t>(bright);
        }
}

Status mergePicture(KmeExpContext& c, const Image* frames, KmeProgressCallback callback, void* userData) {
    const Layout* const layout = layoutOf(c.frames.frameFormat);
    // This comes before the format is checked, so the weights are changed even when withLayout
    // then returns unsupported. The layout may be null up to that check; it is dereferenced only
    // inside the lambda.
    shareWeights(c.pool, c.frames.reducedSize(), c.ghosts);
    return withLayout(layout, [&]<class L>(L) {
        const int width = c.frames.frameWidth, height = c.frames.frameHeight;
        MergeInput<L> in;
        SamplePlanes<uint8_t> reference;
        TOV_TRY(inputOf(c.exposures, frames, *layout, {0, 0, width, height}, in));
        // The reference is input and output at once: its planes are also in `in`, and the merged
        // rows replace them.
        TOV_TRY(outputOf(frames[c.frameOf(kReference)], *layout, reference));
        return inBands(c.pool, height, [&](const KmeBandRange& band) {
            // Levels in every layout, so that a shot looks the same whatever its format.
            return mergeTone<L, true>(band, c, in, reference, {callback, userData}, 75, {2});
        });
    });
}

}  // namespace tov
