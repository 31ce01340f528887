// How bright each block would come out of a shot's frames mixed by weights: what the choice of exposures
// starts from.
#include <algorithm>
#include <array>

#include "base/numeric.h"
#include "hdr/shot/context.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Pointers = std::array<const uint8_t*, 3>;

/// The weighted mean of three levels, each through a table of its own, in 12 bits.
struct GrayRule {
    // Table k belongs to plane k and weight k; blockAt and measureBlocks keep all three in the
    // order darkest, brightest, reference.
    const uint16_t* tables;  ///< 3 x 256
    const int32_t* reciprocal;
    std::array<int, 3> weights;

    // Multiplies by a reciprocal in 1/32768 instead of dividing. Weights 1, 2, 1 on levels 1000,
    // 2000, 3000 add up to 8000; with 8192 as the reciprocal of 4, the shift by 15 gives 2000. The
    // table must reach as far as the greatest sum of weights.
    int operator()(const Pointers& p, ptrdiff_t at) const {
        constexpr int kTop = 4095;
        const int sum = weights[0] + weights[1] + weights[2];
        // Without any weight there is no mean, and the pixel counts as fully bright.
        if (sum < 1) return kTop;
        int64_t v = 0;
        for (size_t k = 0; k < 3; ++k) v += int64_t{weights[k]} * tables[256 * k + p[k][at]];
        v *= reciprocal[sum];
        // 1 << 27 is 4096 << 15, so whatever would be 4096 or more, or negative, becomes 4095. The
        // result is therefore always a valid index into a histogram of 4096 entries.
        return v < 0 || v >= int64_t{1} << 27 ? kTop : static_cast<int>(v >> 15);
    }
};

struct GrayBlock {
    Pointers planes;  ///< at the block's first luma sample
    int width, height, pitch;
    // 1 for a plane of luma alone, 2 where luma and chroma bytes alternate.
    int step;  ///< bytes from one luma sample to the next
};

struct GraySums {
    int64_t low = 0, lowCount = 0, high = 0, highCount = 0;  ///< of the mixture, dark and bright pixels apart
    int64_t second = 0, first = 0;                           ///< linear light of the first two frames

    // Also the number of light samples in each of first and second, since every pair adds two to
    // those as well.
    int64_t count() const { return lowCount + highCount; }
};

/// Pixels in pairs, every eighth column and fourth row.
GraySums sumBlock(const GrayBlock& b, const uint16_t* light, const GrayRule& gray, uint32_t* histogram) {
    // The lower half of the 12 bit range counts as dark.
    constexpr int kDark = 2047;
    GraySums s;
    for (int y = 0; y < b.height; y += 4)
        for (int x = 0; x < b.width; x += 8) {
            const ptrdiff_t at = ptrdiff_t{y} * b.pitch + ptrdiff_t{x} * b.step;
            // How many pixels of the block follow x. In the last column it is 0, and both
            // neighbours fall back to the pixel itself, so nothing outside the block is read.
            const int room = b.width - 1 - x;
            // The means look two bytes further in either layout.
            const ptrdiff_t next = at + std::min(1, room) * b.step,
                            further = at + (room * b.step >= 2 ? 2 : 0);
            // The first pixel decides for the pair: 2000 and 2200 add 4200 and a count of 2 to the
            // dark side, though the second alone would be bright.
            const int first = gray(b.planes, at), second = gray(b.planes, next);
            s.first += light[b.planes[0][at]] + light[b.planes[0][further]];
            s.second += light[b.planes[1][at]] + light[b.planes[1][further]];
            (first <= kDark ? s.low : s.high) += first + second;
            (first <= kDark ? s.lowCount : s.highCount) += 2;
            // Counts are added to what is there, so one histogram can gather many blocks; clearing
            // it is up to the caller.
            ++histogram[first];
            ++histogram[second];
        }
    return s;
}

struct GrayFrames {
    // Indexed by frame number, not by role. Entries for frames without a role may be null, as
    // blockAt looks up only frames that have one.
    const uint8_t* const* planes;  ///< by frame
    int width, height, pitch, step;
    int blockWidth, blockHeight, cols, rows;
};

/// What a run knows of its frames.
struct GrayShot {
    // References into the run's state, which must outlive this object.
    const ShotExposures& exposures;
    const ShotAlignment& alignment;
    const ShotMatching& matching;
    const ShotBlockWeights& cells;

    explicit GrayShot(const HdrRunState& run)
        : exposures(run.exposures), alignment(run.alignment), matching(run.matching), cells(run.cells) {}
};

struct GrayTables {
    const uint16_t* const* toReference;  ///< by frame, of linear light
    const uint16_t* light;
    const int32_t* reciprocal;
};

struct GrayResult {
    // Needs room for 3 * cols * rows values.
    int32_t* means;  ///< of the mixture and of the first two frames, one grid after the other
    uint32_t* histogram;
};

struct GrayProgress {
    KmeProgressCallback callback;
    void* userData;
    int before;  ///< what the host was told last

    // Asks the host after every fourth row only. The nine steps are spread over the rows: row 11
    // of 20 reports 99 / 20 = 4 above the earlier value. An answer of 6 stops the run.
    bool goesOn(int row, int rows) const {
        return !callback || (row & 3) != 3 || callback(row * 9 / rows + before, 0, userData) != 6;
    }
};

/// The block of the reference at (x, y) and what the other frames show there, never outside them.
GrayBlock blockAt(const GrayShot& shot, const GrayFrames& f, int x, int y) {
    // Blocks at the right and lower edges are cut down to what is left of the frame.
    GrayBlock b{
        {}, std::min(f.blockWidth, f.width - x), std::min(f.blockHeight, f.height - y), f.pitch, f.step};
    const HdrRole roles[] = {kDarkest, kBrightest, kReference};
    for (size_t k = 0; k < 3; ++k) {
        const HdrShift shift = shot.alignment.alignOffsets[roles[k]];
        // A block moved past an edge slides back inside at full size: in a width of 96, a block of
        // 16 at x = 80 with dx = -5 would start at 85 and is held at 80. The upper limit cannot be
        // negative, as the block is no wider than the frame.
        const int left = std::clamp(x - shift.dx, 0, f.width - b.width);
        const int top = std::clamp(y - shift.dy, 0, f.height - b.height);
        b.planes[k] =
            f.planes[shot.exposures.frameOf(roles[k])] + ptrdiff_t{top} * f.pitch + ptrdiff_t{left} * f.step;
    }
    return b;
}

int32_t measureBlocks(const GrayShot& shot, const GrayFrames& f, const GrayTables& tables,
                      const GrayResult& out, const GrayProgress& progress) {
    std::array<uint16_t, 768> mixed;
    const auto level = [&](HdrRole role, size_t i) {
        return tables.toReference[shot.exposures.frameOf(role)][tables.light[i]];
    };
    // Both lookups and the shift are done once for each of the 256 levels here, so that the rule
    // needs a single lookup for each sample.
    for (size_t i = 0; i < 256; ++i) {
        mixed[i] = level(kDarkest, i);
        // The darkest frame's levels stay as they are, while the other two are shifted down by
        // amounts of their own before they are mixed.
        mixed[256 + i] = static_cast<uint16_t>(level(kBrightest, i) >> shot.matching.mergeShift);
        mixed[512 + i] = static_cast<uint16_t>(level(kReference, i) >> shot.matching.mergeShiftA);
    }
    const int64_t cells = int64_t{f.cols} * f.rows;
    for (int r = 0; r < f.rows; ++r) {
        // Stopping here leaves the means of this row and the ones after it unwritten.
        if (!progress.goesOn(r, f.rows)) return TOV_OVER_TIME;
        for (int c = 0; c < f.cols; ++c) {
            // Weight grids have a border of one cell on each side. With 10 columns their rows are
            // 12 long, and the first block is at 12 + 1 = 13.
            const int64_t cell = int64_t{r + 1} * (f.cols + 2) + 1 + c;
            const auto weight = [&](HdrRole role) {
                const Buf<int16_t>& grid = shot.cells.weightGrids[role];
                // A cell beyond the grid weighs 1, so without any grids the three frames mix
                // equally. Negative weights count as 0.
                return cell < grid.size() ? std::max<int>(grid[cell], 0) : 1;
            };
            const GrayRule gray = {
                mixed.data(), tables.reciprocal, {weight(kDarkest), weight(kBrightest), weight(kReference)}};
            const GraySums s = sumBlock(blockAt(shot, f, c * f.blockWidth, r * f.blockHeight), tables.light,
                                        gray, out.histogram);
            int32_t* const at = out.means + int64_t{r} * f.cols + c;
            // Dark pixels take precedence: if a block has any, the mean is theirs alone, and the
            // bright ones count only where no pair was dark.
            at[0] = static_cast<int32_t>(s.lowCount ? s.low / s.lowCount : div0(s.high, s.highCount));
            // The grids after the mixture are the brightest frame, then the darkest, because
            // blockAt puts those roles in planes 1 and 0.
            at[cells] = static_cast<int32_t>(div0(s.second, s.count()));
            at[2 * cells] = static_cast<int32_t>(div0(s.first, s.count()));
        }
    }
    return TOV_OK;
}

int32_t sumOne(const uint16_t* lumTable, const GrayBlock& block, const uint16_t* tables, const int32_t* recip,
               uint32_t* grayHist, const std::array<int32_t*, 6>& out, const int32_t* weights) {
    const GraySums s =
        sumBlock(block, lumTable, {tables, recip, {weights[0], weights[1], weights[2]}}, grayHist);
    // The order has to match the outputs that the callers list in their braces. The sums replace
    // what the outputs held, unlike the histogram.
    const int64_t sums[] = {s.low, s.lowCount, s.high, s.highCount, s.second, s.first};
    for (size_t i = 0; i < 6; ++i) *out[i] = static_cast<int32_t>(sums[i]);
    return TOV_OK;
}

/// The luma of the frames that have a role: of two frames there is no third one to look at.
Pointers lumaOf(const ShotExposures& exposures, const uint8_t* const* planes, ptrdiff_t offset) {
    // Starts out null, so a frame that no role names stays null and its entry in planes is never
    // read.
    Pointers luma{};
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        const auto frame = static_cast<size_t>(exposures.frameOf(role));
        luma[frame] = planes[frame] + offset;
    }
    return luma;
}

Pointers movedBy(const uint8_t* const* planes, ptrdiff_t offset) {
    // Reads all three entries, so unlike lumaOf this needs three frames.
    return {planes[0] + offset, planes[1] + offset, planes[2] + offset};
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t KME_PreCalGrayValueYUV420PBlock(const uint16_t* lumTable, const uint8_t* const* planes, int32_t,
                                        int32_t bw, int32_t bh, int32_t pitch, int32_t offA, int32_t offB,
                                        const uint16_t* tables, int32_t, int32_t, const int32_t* recip,
                                        uint32_t* grayHist, int32_t* lowSum, int32_t* lowCount,
                                        int32_t* highSum, int32_t* highCount, int32_t* sum1, int32_t* sum0,
                                        const int32_t* weights) {
    // The two offsets are in bytes and shared by all planes. They are widened before they are
    // added, so their sum cannot overflow 32 bits.
    return sumOne(lumTable, {movedBy(planes, ptrdiff_t{offA} + offB), bw, bh, pitch, 1}, tables, recip,
                  grayHist, {lowSum, lowCount, highSum, highCount, sum1, sum0}, weights);
}
int32_t KME_PreCalGrayValueYUYVBlock(const uint16_t* lumTable, const uint8_t* const* planes, int32_t,
                                     int32_t bw, int32_t bh, int32_t pitch, int32_t offA, int32_t offB,
                                     const uint16_t* tables, int32_t, int32_t, const int32_t* recip,
                                     uint32_t* grayHist, int32_t* lowSum, int32_t* lowCount, int32_t* highSum,
                                     int32_t* highCount, int32_t* sum1, int32_t* sum0,
                                     const int32_t* weights) {
    // A step of 2 skips the chroma between luma samples; the caller's offsets must already point
    // at a luma byte.
    return sumOne(lumTable, {movedBy(planes, ptrdiff_t{offA} + offB), bw, bh, pitch, 2}, tables, recip,
                  grayHist, {lowSum, lowCount, highSum, highCount, sum1, sum0}, weights);
}

int32_t KME_PreCalGrayValueYUV420P(PlatMemHandle, KmeExpContext* context, const uint8_t* const* planes,
                                   int32_t, int32_t w, int32_t h, int32_t pitch, int32_t* out, int32_t blockW,
                                   int32_t blockH, int32_t cols, int32_t rows, const uint16_t* const* tables,
                                   int32_t, const uint16_t* lumTable, int32_t, const int32_t* recip,
                                   uint32_t* grayHist, int32_t, int32_t, KmeProgressCallback callback,
                                   void* userData) {
    return measureBlocks(GrayShot(*context), {planes, w, h, pitch, 1, blockW, blockH, cols, rows},
                         {tables, lumTable, recip}, {out, grayHist},
                         {callback, userData, context->outcome.progress});
}
int32_t KME_PreCalGrayValueYUYV(PlatMemHandle, KmeExpContext* context, const uint8_t* const* planes, int32_t,
                                int32_t w, int32_t h, int32_t pitch, int32_t* out, int32_t blockW,
                                int32_t blockH, int32_t cols, int32_t rows, const uint16_t* const* tables,
                                int32_t, const uint16_t* lumTable, int32_t, const int32_t* recip,
                                uint32_t* grayHist, int32_t, int32_t, int32_t lumaOffset,
                                KmeProgressCallback callback, void* userData) {
    // lumaOffset is the place of the first luma byte in a row, 0 when luma comes first and 1 when
    // chroma does.
    const Pointers luma = lumaOf(context->exposures, planes, lumaOffset);
    return measureBlocks(GrayShot(*context), {luma.data(), w, h, pitch, 2, blockW, blockH, cols, rows},
                         {tables, lumTable, recip}, {out, grayHist},
                         {callback, userData, context->outcome.progress});
}

int32_t KME_PreCalExposure(PlatMemHandle memory, KmeExpContext* context, const uint8_t* const* planes,
                           int32_t count, int32_t height, int32_t, int32_t width, int32_t, int32_t,
                           int32_t strength, int32_t, uint32_t format, KmeProgressCallback callback,
                           void* userData) {
    // Each frame with a role must be within count and have a plane; other frames may be missing.
    if (!context || !planes) return TOV_INVALID;
    for (HdrRole role : {kReference, kDarkest, kBrightest})
        if (const int frame = context->frameOf(role); frame >= count || !planes[frame]) return TOV_INVALID;
    const WorkMemory callers(memory);
    const int cols = context->blocks.blockCols, rows = context->blocks.blockRows;
    const int64_t cells = int64_t{cols} * rows;
    // Three grids one after the other, as measureBlocks fills them.
    const auto gray = Buf<int32_t>::zeroed(3 * cells);
    const auto evs = Buf<double>::alloc(cells);
    const auto levels = Buf<uint8_t>::alloc(2 * cells);
    // One entry for each 12 bit level; sumBlock counts into it without a check, so it may not be
    // smaller.
    const auto histogram = Buf<uint32_t>::zeroed(4096);
    const auto ladder = Buf<double>::alloc(255);
    if (!gray || !evs || !levels || !histogram || !ladder) return TOV_NO_MEMORY;

    const uint16_t* tables[3];
    for (size_t k = 0; k < 3; ++k) tables[k] = context->exposures.frameTables[k].data();
    const bool packed = format == TOV_YUYV || format == TOV_UYVY;
    // UYVY has chroma in its first byte, so its luma begins one byte later.
    const Pointers luma = lumaOf(context->exposures, planes, format == TOV_UYVY ? 1 : 0);
    const int step = packed ? 2 : 1;
    // The pitch is taken to be exactly one row of samples: frames with padding at the end of their
    // rows do not fit this function.
    const GrayFrames frames = {luma.data(),
                               width,
                               height,
                               step * width,
                               step,
                               context->blocks.blockWidth,
                               context->blocks.blockHeight,
                               cols,
                               rows};
    const int32_t measured = measureBlocks(
        GrayShot(*context), frames, {tables, context->lumWeightTable, context->weightRecipTable},
        {gray.data(), histogram.data()}, {callback, userData, context->outcome.progress});
    if (measured != TOV_OK) return measured;

    double whole, min, max;
    // These steps depend on their order: the exposures come from the block means, their range from
    // the exposures, and the selection needs both.
    KME_CalExposure(context, gray.data(), evs.data(), &whole, cols, rows, strength - 80);
    KME_CalMinMaxExposure(evs.data(), static_cast<int32_t>(cells), &min, &max);
    uint8_t *const map = levels.data(), *const spare = map + cells;
    KME_SelectExposure(evs.data(), map, static_cast<int32_t>(cells), 255, ladder.data(), min, 0, max);
    KME_ShrinkShadowRegion(map, spare, cols, rows, cols, 1, 224, 0);
    KME_SmoothSelect(memory, spare, map, cols, rows, 0);
    // Stored before the host is asked, so a stopped run stays at 49 and only a finished one
    // reaches 50.
    context->outcome.progress = 49;
    if (callback && callback(49, 0, userData) == 6) return TOV_OVER_TIME;
    context->outcome.progress = 50;
    return TOV_OK;
}
