// Merges mosaics of 10 bits into the reference, sample by sample. The other frames have been moved onto it,
// so that samples in one place have one colour.
#include <cstdio>

#include "hdr/merge/bands.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/toolkit/hdr_merge.h"

namespace tov {
namespace {

constexpr int kWhite = 1023, kBlack = 64;

using Mosaics = std::array<Plane<const uint16_t>, 3>;  ///< by role

/// Lines of one row: weights and gains by role.
struct MosaicLines {
    Buf<int16_t> memory;
    std::array<int16_t*, 3> weights{}, gains{};

    Status create(int width, PlatMemHandle handle) {
        const int64_t line = int64_t{width} + 4;
        memory = Buf<int16_t>::zeroed(6 * line, handle);
        if (!memory) return Status::noMemory;
        for (int i = 0; i < 3; ++i) {
            const auto role = static_cast<size_t>(i);
            weights[role] = memory.data() + i * line;
            gains[role] = memory.data() + (3 + i) * line;
        }
        return Status::ok;
    }
    void fill(const KmeExpContext& c, int y, int x0, int x1) const {
        NoRuns none;
        for (HdrRole role : {kReference, kDarkest, kBrightest}) {
            const int16_t* const blocks =
                c.cells.weightGrids[role].data() + int64_t{(y + 16) >> 5} * c.blocks.frameGridCols;
            gridLine(
                weights[role], x0, x1,
                NodeRows<BorderedNodes<int16_t>>{{blocks}, {blocks + c.blocks.frameGridCols}, (y + 16) & 31},
                5, 16, none);
            const auto gainRow = [&](int r) {
                return InnerNodes<int16_t>{
                    c.fusion.fusionGrids[role].data() +
                        int64_t{std::clamp(r, 0, c.fusion.gridHeight - 1)} * c.fusion.gridWidth,
                    c.fusion.gridWidth - 1};
            };
            const int below = (y + 4) >> 3;
            gridLine(gains[role], x0, x1,
                     NodeRows<InnerNodes<int16_t>>{gainRow(below - 1), gainRow(below), (y + 4) & 7}, 3, 4,
                     none);
        }
    }
};

bool hasMaps(const KmeExpContext& c) {
    const auto all = [](const auto& grids) {
        return std::all_of(grids.begin(), grids.end(), [](const auto& g) { return static_cast<bool>(g); });
    };
    return all(c.cells.weightGrids) && c.fusion.fusionGrids[0] && c.fusion.fusionGrids[1] &&
           c.fusion.fusionGrids[2] && c.fusion.gridWidth > 0 && c.fusion.gridHeight > 0;
}

/// The mean of the frames' light, each times its gain.
void mergeRow(const KmeExpContext& c, const MosaicLines& lines, const std::array<const uint16_t*, 3>& rows,
              int x0, int x1, uint16_t* out) {
    for (int x = x0; x < x1; ++x) {
        int sum = 0, weights = 0;
        for (size_t role = 0; role < 3; ++role) {
            const int w = lines.weights[role][x];
            sum += (((rows[role][x] - kBlack) * lines.gains[role][x]) >> 7) * w;
            weights += w;
        }
        const int64_t share = c.weightRecipTable[clampTo(weights, 0, 1023)];
        out[x] = static_cast<uint16_t>(clampTo<int64_t>(kBlack + (sum * share >> 15), 0, kWhite));
    }
}

Status fuse(KmeExpContext& c, PlatMemHandle memory) {
    constexpr int kBands = 8;
    if (!c.frames.inputFrames || !hasMaps(c)) return Status::noMemory;
    Mosaics mosaics;
    Plane<uint16_t> out;
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        Plane<uint8_t> planes[4];
        TOV_TRY(planesOf(c.frames.inputFrames[c.frameOf(role)], planes));
        mosaics[role] = planes[0].as<uint16_t>();
        if (role == kReference) out = planes[0].as<uint16_t>();
    }
    std::array<MosaicLines, kBands> lines;
    for (MosaicLines& l : lines) TOV_TRY(l.create(out.width, memory));
    const __tag_rect& box = c.extent.cropBox;
    const int left = clampTo(box.left, 0, out.width), right = clampTo(box.right, left, out.width);
    forBands(c.pool, out.height, bands(kBands), [&](int first, int end, int band) {
        const MosaicLines& l = lines[static_cast<size_t>(band)];
        for (int y = first; y < end; ++y) {
            uint16_t* const row = out.row(y);
            const bool inside = y >= box.top && y < box.bottom;
            if (inside) {
                l.fill(c, y, left, right);
                mergeRow(c, l, {mosaics[0].row(y), mosaics[1].row(y), mosaics[2].row(y)}, left, right, row);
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
    return context ? code(fuse(*context, memory)) : TOV_INVALID;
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
    KmeExpContext& c = *context;
    MosaicLines lines;
    if (lines.create(width, memory) != Status::ok) {
        std::fputs("here no memory", stdout);
        return TOV_NO_MEMORY;
    }
    RowLines tone(c, band->bandIndex, {rect[0], rect[1], std::min(rect[2], width - rect[0]), rect[3]});
    if (!hasMaps(c) || !tone.isReady(false) || !c.merged.bands[static_cast<size_t>(band->bandIndex)].toneLine)
        return TOV_NO_MEMORY;
    const auto frame = [&](int i) {
        return Plane<uint16_t>{reinterpret_cast<uint16_t*>(frames[i]), width, height, pitch};
    };
    tone.noGains();  // beside the rectangle
    for (int y = band->rowBegin; y < band->rowEnd; ++y) {
        const int done = (y - band->rowBegin) * 75 / (band->rowEnd - band->rowBegin);
        if (progress && band->bandIndex == 0 && y % 32 == 0 &&
            progress(c.outcome.progress + done, 0, userData) == 6)
            return TOV_OVER_TIME;
        const int row = y - rect[1];
        lines.fill(c, row, 0, width);
        tone.gains(row);
        std::array<const uint16_t*, 3> rows{};
        for (int i = 0; i < c.frames.frameCount; ++i) rows[static_cast<size_t>(i)] = frame(i).row(row);
        KME_BayerCominbeTone(context, tone.gain(), frame(c.exposures.evMiddleIndex).row(row), width,
                             lines.weights.data(), lines.gains.data(), rows.data());
    }
    return TOV_OK;
}
