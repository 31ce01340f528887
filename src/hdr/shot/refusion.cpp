// The reduced frames after their fusion: they are put together again from what the grids add to them.
#include <algorithm>
#include <array>
#include <cmath>

#include "base/numeric.h"
#include "hdr/shot/context.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;

constexpr HdrRole kRoles[] = {kReference, kDarkest, kBrightest};

/// sum / weights, by the reciprocal.
int mean(const int32_t* reciprocal, int64_t sum, int weights) {
    // The table must have 1024 entries of about 32768 / n. A sum of 51200 with weights of 256
    // gives 51200 * 128 >> 15 = 200. If all weights are 0 the sum is 0 as well, and so is the
    // result, whatever the first entry holds.
    return static_cast<int>(std::min<int64_t>(sum * reciprocal[clampTo(weights, 0, 1023)] >> 15, 255));
}

/// Calls each(x, y, own, grid) with the luma and the grids of all frames, and makes the result the fused
/// luma.
template <class Each>
void fuseAgain(QcvParallelPool* pool, const ShotByRole& shot, const ShotFusion& fusion, Bytes out,
               const Each& each) {
    // Both arrays are indexed by role, and so are the ones that each() gets. Rows run in parallel,
    // so each() must not write to anything shared.
    std::array<Plane<const uint8_t>, 3> frames;
    std::array<Plane<const int16_t>, 3> grids;
    for (HdrRole role : kRoles) {
        frames[role] = shot.reduced(role);
        grids[role] = shot.size().plane(fusion.fusionGrids[role]);
    }
    forEachRow(pool, out.height, [&](int y) {
        for (int x = 0; x < out.width; ++x) {
            std::array<int, 3> own, grid;
            for (size_t r = 0; r < 3; ++r) {
                own[r] = frames[r].row(y)[x];
                grid[r] = grids[r].row(y)[x];
            }
            out.row(y)[x] = static_cast<uint8_t>(each(x, y, own, grid));
        }
    });
}

/// The weights of the blocks, at a reduced pixel.
std::array<int, 3> blockWeights(const ShotBlockWeights& cells, int cols, int x, int y) {
    // Takes the nearest block, with one block for every 4 pixels: x = 0 and 1 read column 0, x = 2
    // to 5 read column 1. The last pixel reads column (width + 1) >> 2, which cols has to cover.
    const int64_t cell = int64_t{(y + 2) >> 2} * cols + ((x + 2) >> 2);
    return {cells.deghostGrids[0][cell], cells.deghostGrids[1][cell], cells.deghostGrids[2][cell]};
}

/// Colours of a frame that is near its limits at this place don't count, if the reference isn't as well.
std::array<int, 3> chromaWeights(const std::array<int, 3>& luma, std::array<int, 3> w) {
    const int y = luma[kReference], dark = luma[kDarkest], bright = luma[kBrightest];
    if (y < 32 || y > 224) return w;
    std::array<int, 3> adjusted = w;
    // The brightest frame counts fully up to luma 64 and not at all from 128 on; the darkest frame
    // is the other way round.
    adjusted[kBrightest] = clampTo(128 - bright, 0, 64) * w[kBrightest] >> 6;
    adjusted[kDarkest] = clampTo(dark - 64, 0, 64) * w[kDarkest] >> 6;
    // Fades the adjustment in and out, so that no seam shows where it starts: 0 at luma 32, full
    // from 64 to 192, 0 again at 224. With y = 48 and a brightest luma of 96, a weight of 200 is
    // adjusted to 100 and then mixed half and half to 150.
    const int share = y <= 63 ? y - 32 : y >= 193 ? 224 - y : 32;
    for (size_t r = 0; r < 3; ++r) w[r] = (adjusted[r] * share + w[r] * (32 - share) + 16) >> 5;
    return w;
}

// Makes one colour plane as a mean over the frames, with weights per pixel and not per block. A
// frame that twoFrameMarker rules out gets weight 0, whatever its weights hold.
void fuseChromaAgain(QcvParallelPool* pool, const ShotByRole& shot, const ShotGhosts& ghosts,
                     const int32_t* reciprocal, int plane, Bytes out) {
    const auto isMissing = [&](HdrRole r) {
        return (ghosts.twoFrameMarker == 1 && r == kDarkest) ||
               (ghosts.twoFrameMarker == 2 && r == kBrightest);
    };
    forEachRow(pool, out.height, [&](int y) {
        for (int x = 0; x < out.width; ++x) {
            std::array<int, 3> luma, w;
            for (HdrRole r : kRoles) {
                luma[r] = shot.reduced(r).row(y)[x];
                w[r] = isMissing(r) ? 0 : shot.size().plane(ghosts.deghostWeights[r]).row(y)[x];
            }
            w = chromaWeights(luma, w);
            int64_t sum = 0;
            for (HdrRole r : kRoles) sum += w[r] * shot.reduced(r, plane).row(y)[x];
            const int weights = clampTo(w[0] + w[1] + w[2], 0, 1023);
            // Adding 16384, half of 1 << 15, rounds the result. Where no frame has any weight, 128
            // stands for no colour.
            out.row(y)[x] =
                sum > 0 ? clampU8(static_cast<int>((sum * reciprocal[weights] + 16384) >> 15)) : 128;
        }
    });
}

// Entropy of the luma, from every 8th pixel of every 8th row. The caller passes one width for all
// images, so their scores share the same divisor.
double informationOf(const KmeImageAOD& image, int width) {
    std::array<int, 256> histogram{};
    for (int y = 0; y < image.height; y += 8)
        for (int x = 0; x < image.width; x += 8)
            ++histogram[image.planes[0][int64_t{y} * image.pitches[0] + x]];
    // Widths below 8 would give 0 samples and a division by zero.
    const double samples = std::max(int64_t{width} * width >> 6, int64_t{1});
    double score = 0;
    // The small term keeps the logarithm finite for values that don't occur; these add 0 to the
    // score.
    for (int n : histogram) score -= n / samples * std::log(n / samples + 0.00001);
    return score;
}

// Looks at the first grid and the first weights alone, so the three of a kind have to be made
// together. The callers take a missing part as nothing to do and return TOV_OK.
bool canFuseAgain(const KmeExpContext* c) {
    return c && c->work.fused && c->fusion.fusionGrids[0] && c->ghosts.deghostWeights[0];
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t Fusion3SmallImage8(PlatMemHandle, KmeExpContext* context) {
    if (!canFuseAgain(context)) return TOV_OK;
    KmeExpContext& c = *context;
    const int width = c.reducedWidth();
    fuseAgain(c.pool, c.byRole(), c.fusion, c.work.fused.plane(),
              [&](int x, int y, std::array<int, 3> own, const std::array<int, 3>& grid) {
                  // Frames that are no mosaic get their tone tables before the grid is added; the
                  // brightest frame has none. That is why own is taken by value here.
                  if (!c.frames.bayerInput) {
                      own[kReference] = c.fusion.refGammaTable[static_cast<size_t>(own[kReference])];
                      own[kDarkest] = c.fusion.darkGammaTable[static_cast<size_t>(own[kDarkest])];
                  }
                  int64_t sum = 0;
                  int weights = 0;
                  for (size_t r = 0; r < 3; ++r) {
                      const int w = c.ghosts.deghostWeights[r][int64_t{y} * width + x];
                      // A grid value of 256 changes nothing: a luma of 100 with 270 becomes 114.
                      // Clamping each frame before weighting keeps one overshoot from pulling up
                      // the mean.
                      sum += clampU8(own[r] + grid[r] - 256) * w;
                      weights += w;
                  }
                  return mean(c.weightRecipTable, sum, weights);
              });
    return TOV_OK;
}

// Like Fusion3SmallImage8(), but with the weights of the blocks and without tone tables.
int32_t Fusion3SmallImage_Scale(PlatMemHandle, KmeExpContext* context) {
    if (!canFuseAgain(context) || !context->cells.deghostGrids[0]) return TOV_OK;
    KmeExpContext& c = *context;
    fuseAgain(c.pool, c.byRole(), c.fusion, c.work.fused.plane(),
              [&](int x, int y, const std::array<int, 3>& own, const std::array<int, 3>& grid) {
                  const auto w = blockWeights(c.cells, c.blocks.frameGridCols, x, y);
                  int64_t sum = 0;
                  // For a mosaic the grid is a factor with 128 as one, so 192 turns 100 into 150.
                  // Otherwise it is a difference around 256.
                  for (size_t r = 0; r < 3; ++r)
                      sum += w[r] * (c.frames.bayerInput ? std::min(grid[r] * own[r] >> 7, 255)
                                                         : clampU8(own[r] + grid[r] - 256));
                  return mean(c.weightRecipTable, sum, w[0] + w[1] + w[2]);
              });
    // Other input keeps the colour planes that the fused image already has.
    if (c.frames.bayerInput)
        for (int p : {1, 2})
            fuseChromaAgain(c.pool, c.byRole(), c.ghosts, c.weightRecipTable, p, c.work.fused.plane(p));
    return TOV_OK;
}

int32_t CheckDeltaFusion(PlatMemHandle, KmeExpContext* context) {
    if (!canFuseAgain(context)) return TOV_OK;
    // Applies each grid to its own frame and writes the result to the matched frame, without
    // mixing the three.
    for (HdrRole role : kRoles)
        mapPixels(context->pool, context->matched(role), context->reduced(role),
                  context->atReducedSize(context->fusion.fusionGrids[role]),
                  [](int own, int grid) { return clampU8(own + grid - 256); });
    return TOV_OK;
}

int32_t CheckDeltaFusion_Scale(PlatMemHandle, KmeExpContext* context) {
    if (!canFuseAgain(context)) return TOV_OK;
    for (HdrRole role : kRoles) {
        // The brightest frame loses its shadow level before the factor is applied, and is rounded.
        // With a level of 16 and a grid of 192, a luma of 80 gives (64 * 192 + 64) >> 7 = 96.
        // Lumas below the level end at 0.
        const int black = role == kBrightest ? context->fusion.brightShadowLevel : 0,
                  round = role == kBrightest ? 64 : 0;
        mapPixels(context->pool, context->matched(role), context->reduced(role),
                  context->atReducedSize(context->fusion.fusionGrids[role]),
                  [=](int own, int grid) { return clampU8(((own - black) * grid + round) >> 7); });
    }
    return TOV_OK;
}

// Returns the index of the image with the highest entropy; the first one wins a tie. Without
// images, or if no score is above 0, as for a flat square picture, the result is 0.
int32_t BestImg(PlatMemHandle, const KmeImageAOD* const* images, int32_t count) {
    int best = 0;
    double most = 0;
    for (int i = 0; images && i < count; ++i) {
        const double score = informationOf(*images[i], images[0]->width);
        if (score > most) {
            most = score;
            best = i;
        }
    }
    return best;
}
