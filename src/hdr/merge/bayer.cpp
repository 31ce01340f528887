// Merges mosaics of 10 bits into the reference, sample by sample. The other frames have been moved onto it,
// so that samples in one place have one colour.
#include "hdr/merge/bands.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"
#include "platform/device.h"
#include "tovalin/toolkit/hdr_merge.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

constexpr int kWhite = 1023, kBlack = 64;

/// By role. The reference is where the merge goes.
using Mosaics = std::array<Plane<uint16_t>, 3>;

/// What a change of levels means for the light under them.
class LevelGains {
  public:
    /// `light` is that of 256 levels, `shown` the levels that changes start from; null: the frame's own.
    LevelGains(const uint16_t* light, const uint16_t* shown) {
        constexpr int kNoise = 8;  // of 4095; black isn't lifted out of it
        for (size_t i = 0; i < 256; ++i) {
            shown_[i] = shown ? shown[i] : static_cast<uint16_t>(i);
            light_[i] = static_cast<float>(light[i] + kNoise);
            perLight_[i] = 128 / light_[i];
        }
    }
    /// 128 for 1. Changes are 256 too large.
    int16_t operator()(size_t level, int change) const {
        const float gain = light_[clampU8(shown_[level] + change - 256)] * perLight_[level];
        return static_cast<int16_t>(std::min(gain + 0.5f, 32767.0f));
    }

  private:
    std::array<uint16_t, 256> shown_;
    std::array<float, 256> light_, perLight_;
};

/// How much each frame counts, and how its levels change.
struct MosaicMaps {
    const ShotBlockWeights& weights;
    int cols;  ///< of their grids, with the border
    const ShotFusion& fusion;
    std::array<LevelGains, 3> gains;  ///< by role

    explicit MosaicMaps(const KmeExpContext& c)
        : weights(c.cells),
          cols(c.blocks.frameGridCols),
          fusion(c.fusion),
          gains{LevelGains(c.lumWeightTable, nullptr),
                LevelGains(c.lumWeightTable, c.fusion.darkGammaTable.data()),
                LevelGains(c.lumWeightTable, nullptr)} {}
    /// Of a role's levels, for each cell of 8 x 8 samples.
    Plane<const int16_t> changes(HdrRole role) const {
        return {fusion.fusionGrids[role].data(), fusion.gridWidth, fusion.gridHeight,
                ptrdiff_t{fusion.gridWidth} * 2};
    }
    bool areReady() const {
        const auto& w = weights.weightGrids;
        const auto& g = fusion.fusionGrids;
        return w[0] && w[1] && w[2] && g[0] && g[1] && g[2] && fusion.gridWidth > 0 && fusion.gridHeight > 0;
    }
};

/// Lines of one row: weights and gains by role.
struct MosaicLines {
    Buf<int16_t> memory;
    std::array<int16_t*, 3> weights{}, gains{};

    Status create(int width) {
        constexpr int kRoom = 16;  // that lines may be drawn beyond their end
        const int64_t line = int64_t{width} + kRoom;
        memory = Buf<int16_t>::zeroed(6 * line);
        if (!memory) return Status::noMemory;
        for (int i = 0; i < 3; ++i) {
            const auto role = static_cast<size_t>(i);
            weights[role] = memory.data() + i * line;
            gains[role] = memory.data() + (3 + i) * line;
        }
        return Status::ok;
    }
    void fillWeights(const MosaicMaps& maps, int y, int x0, int x1) const {
        NoRuns none;
        for (HdrRole role : {kReference, kDarkest, kBrightest}) {
            const int16_t* const blocks =
                maps.weights.weightGrids[role].data() + int64_t{(y + 16) >> 5} * maps.cols;
            gridLine(weights[role], x0, x1,
                     NodeRows<BorderedNodes<int16_t>>{{blocks}, {blocks + maps.cols}, (y + 16) & 31}, 5, 16,
                     none);
        }
    }
    /// For the rows `y` and `next`, which have to be as the camera left them: 2 x 2 samples show all colours,
    /// and share a level.
    void fillGains(const MosaicMaps& maps, const Mosaics& mosaics, int black, int y, int next, int x0,
                   int x1) const {
        NoRuns none;
        const int below = (y + 4) >> 3, first = x0 & ~3;
        for (HdrRole role : {kReference, kDarkest, kBrightest}) {
            const Plane<const int16_t> grid = maps.changes(role);
            const auto row = [&](int r) {
                return InnerNodes<int16_t>{grid.row(std::clamp(r, 0, grid.height - 1)), grid.width - 1};
            };
            int16_t* const line = gains[role];
            fineGridLine(line, first, x1,
                         NodeRows<InnerNodes<int16_t>>{row(below - 1), row(below), (y + 4) & 7}, none);
            const LevelGains& gain = maps.gains[role];
            const uint16_t *const upper = mosaics[role].row(y), *const lower = mosaics[role].row(next);
            for (int x = first; x < x1; x += 2) {
                const int right = std::min(x + 1, x1 - 1);
                const int light = upper[x] + upper[right] + lower[x] + lower[right] - 4 * black;
                line[x] = line[x + 1] = gain(KME_Gamma_Table8[clampTo(light, 0, 4095)], line[x]);
            }
        }
    }
};

/// A frame's light with its gain. Where a sample is burnt out the next darker frame may know of more: colours
/// would turn grey if one of the three were cut off.
int lightOf(int sample, int gain, int darker) {
    constexpr int kClear = 1000;
    const int own = ((sample - kBlack) * gain) >> 7;
    return sample <= kClear ? own : std::max(own, darker);
}

/// The mean of the frames' light. `reciprocals` are 32768 / n.
void mergeRow(const int32_t* reciprocals, const MosaicLines& lines,
              const std::array<const uint16_t*, 3>& rows, int x0, int x1, uint16_t* out) {
    for (int x = x0; x < x1; ++x) {
        int sum = 0, weights = 0, light = 0;
        for (HdrRole role : {kDarkest, kReference, kBrightest}) {
            const int w = lines.weights[role][x];
            light = lightOf(rows[role][x], lines.gains[role][x], light);
            sum += light * w;
            weights += w;
        }
        weights = clampTo(weights, 0, 1023);
        // A mean beyond white stays beyond it, and the product fits into 32 bits.
        const int most = (kWhite + 1) * weights;
        const int mean = clampTo(sum, -most, most) * reciprocals[weights] >> 15;
        out[x] = static_cast<uint16_t>(clampTo(kBlack + mean, 0, kWhite));
    }
}

Status mosaicsOf(const ShotFrames& shot, const ShotExposures& exposures, Mosaics& mosaics) {
    if (!shot.inputFrames) return Status::noMemory;
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        const __tag_PXFR_OFFSCREEN& frame = shot.inputFrames[exposures.frameOf(role)];
        Plane<uint8_t> planes[4];
        TOV_TRY(planesOf(frame, planes));
        if (layoutOf(frame.format)->bytes != 2) return Status::unsupported;
        mosaics[role] = planes[0].as<uint16_t>();
    }
    return Status::ok;
}

/// Black outside of `box`.
Status fuse(QcvParallelPool* pool, const MosaicMaps& maps, const int32_t* reciprocals, const __tag_rect& box,
            const Mosaics& mosaics) {
    constexpr int kBands = 8;
    if (!maps.areReady()) return Status::noMemory;
    const Plane<uint16_t>& out = mosaics[kReference];
    std::array<MosaicLines, kBands> lines;
    for (MosaicLines& l : lines) TOV_TRY(l.create(out.width));
    const int left = clampTo(box.left, 0, out.width), right = clampTo(box.right, left, out.width);
    forBands(pool, out.height, evenBands(kBands), [&](int first, int end, int band) {
        const MosaicLines& l = lines[static_cast<size_t>(band)];
        for (int y = first; y < end; ++y) {
            uint16_t* const row = out.row(y);
            const bool inside = y >= box.top && y < box.bottom;
            if ((y - first) % 2 == 0)
                l.fillGains(maps, mosaics, kBlack, y, std::min(y + 1, end - 1), left, right);
            if (inside) {
                l.fillWeights(maps, y, left, right);
                mergeRow(reciprocals, l, {mosaics[0].row(y), mosaics[1].row(y), mosaics[2].row(y)}, left,
                         right, row);
            }
            std::fill(row, row + (inside ? left : out.width), uint16_t{kBlack});
            std::fill(row + (inside ? right : out.width), row + out.width, uint16_t{kBlack});
        }
    });
    return Status::ok;
}

/// A sample of the merge with a tone. Gains up to 1024 leave it as it is.
uint16_t tonedSample(int sum, int black, int gain) {
    int level = (sum >> 15) - black;
    if (gain > 1024) level = static_cast<int>((int64_t{level} * gain + 512) >> 10);
    return static_cast<uint16_t>(clampTo(level + black, 0, kWhite));
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t Fusion(PlatMemHandle memory, KmeExpContext* context) {
    if (!context) return TOV_INVALID;
    const WorkMemory callers(memory);
    const KmeExpContext& c = *context;
    Mosaics mosaics;
    const Status s = mosaicsOf(c.frames, c.exposures, mosaics);
    if (s != Status::ok) return code(s);
    return code(fuse(c.pool, MosaicMaps(c), c.weightRecipTable, c.extent.cropBox, mosaics));
}

int32_t KME_BayerCominbeTone(const KmeExpContext* context, const uint16_t* gain, uint16_t* out, int32_t count,
                             const int16_t* const* weights, const int16_t* const* gains,
                             const uint16_t* const* rows) {
    const KmeExpContext& c = *context;
    const uint16_t* const samples[] = {rows[c.exposures.evMiddleIndex], rows[c.exposures.evLargestIndex],
                                       rows[c.exposures.evSmallestIndex]};
    for (int x = 0; x < count; ++x) {
        int sum = 0;
        for (int role = 0; role < 3; ++role)
            sum += weights[role][x] * gains[role][x] * (samples[role][x] - c.rawBlackLevel);
        out[x] = tonedSample(sum, c.rawBlackLevel, gain[x]);
    }
    return TOV_OK;
}

int32_t KME_CombineRAW10_BayerToneThread(PlatMemHandle memory, const KmeBandRange* band,
                                         KmeExpContext* context, uint8_t* const* frames, int32_t width,
                                         int32_t height, int32_t pitch, const int32_t* rect, const void*,
                                         const void*, KmeProgressCallback progress, void* userData, int32_t) {
    const WorkMemory callers(memory);
    KmeExpContext& c = *context;
    MosaicLines lines;
    if (lines.create(width) != Status::ok) {
        systemLog(LogLevel::error, "HDR", "here no memory");
        return TOV_NO_MEMORY;
    }
    const MosaicMaps maps(c);
    const Buf<uint16_t>& gain = c.merged.bands[static_cast<size_t>(band->bandIndex)].toneLine;
    if (!maps.areReady() || !gain) return TOV_NO_MEMORY;
    const int left = rect[0], right = std::min(left + roundUp(rect[2], kMergeGroup), width);
    const auto frame = [&](int i) {
        return Plane<uint16_t>{reinterpret_cast<uint16_t*>(frames[i]), width, height, pitch};
    };
    const MergeProgress reports = {{band->bandIndex == 0 ? progress : nullptr, userData},
                                   c.outcome.progress,
                                   75,
                                   band->rowEnd - band->rowBegin,
                                   band->rowBegin};
    Mosaics mosaics;
    for (HdrRole role : {kReference, kDarkest, kBrightest}) mosaics[role] = frame(c.frameOf(role));
    for (int y = band->rowBegin; y < band->rowEnd; ++y) {
        if (!reports.goesOn(y)) return TOV_OVER_TIME;
        const int row = y - rect[1];
        lines.fillWeights(maps, row, 0, width);
        if ((y - band->rowBegin) % 2 == 0)
            lines.fillGains(maps, mosaics, c.rawBlackLevel, row,
                            std::min(row + 1, band->rowEnd - 1 - rect[1]), 0, width);
        toneGainLine({c.gain, c.tone.toneGainTable.data()}, row, right, gain.data());
        // Beside the rectangle samples stay as bright as they are.
        std::fill_n(gain.data(), left, uint16_t{1024});
        std::fill(gain.data() + right, gain.data() + width, uint16_t{1024});
        std::array<const uint16_t*, 3> rows{};
        for (int i = 0; i < c.frames.frameCount; ++i) rows[static_cast<size_t>(i)] = frame(i).row(row);
        KME_BayerCominbeTone(context, gain.data(), mosaics[kReference].row(row), width, lines.weights.data(),
                             lines.gains.data(), rows.data());
    }
    return TOV_OK;
}
