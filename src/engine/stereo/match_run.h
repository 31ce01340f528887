// What the matching methods share: the prepared pair, the planes that every method fills, and the steps
// before and after the matching itself.
#pragma once

#include "base/buf.h"
#include "engine/stereo/cost.h"
#include "engine/stereo/index_tables.h"
#include "engine/stereo/matcher.h"

namespace tov {

struct MatchRun {
    QcvParallelPool* pool;
    const MatchingStageInput& in;
    const MatcherParams& params;

    MatSize frame, work;
    IndexTables tables{};
    Buf<RowSpan> workRowSpans{};  // when the working size differs from the frame's
    Buf<ColumnSpan> workColumnSpans{};
    Region region{};                ///< of the working size
    Buf<int32_t> rowCostOffsets{};  ///< of a volume packed into spans

    // The pair as the costs see it: smoothed, or the frames themselves.
    Plane<const uint8_t> main{}, aux{};
    ImageMat mainSmooth{}, auxSmooth{};
    // The main view at the working size, but for method 1.
    ImageMat colour{}, gray{};

    // What the methods find, at the working size.
    ImageMat disparityChecked{};  ///< final disparities
    ImageMat disparityRaw{};      ///< before the left-right check
    ImageMat disparityRight{};    ///< of the right view, but for method 1
    ImageMat uniquenessQ14{};     ///< 16 bits
    ImageMat texture{};

    Status prepare();
    /// Room for what the methods find, but for the texture: when they have it, as smoothing costs takes most
    /// of a request's memory.
    Status makeWinners();
    /// The layout of a volume for all working pixels at `data`, which has room for volumeSize() elements.
    template <class T>
    CostVolume<T> volume(T* data) const {
        if (region.rowSpans) return {data, params.numD, 0, rowCostOffsets.data(), region.rowSpans};
        return {data, params.numD, ptrdiff_t{work.width} * params.numD};
    }
    int64_t volumeSize() const;
    Status costs(const CostVolume<uint8_t>& volume) const;
    /// The same without a volume.
    Status costs(CostRows& rows) const;
    CostInput costInput() const;
    Status makeArms(Buf<uint8_t>& memory, CrossArms& arms) const;
    /// The support regions and the texture map.
    Status support(Buf<uint8_t>& memory, CrossArms& arms);
    /// Removes what feature matches and neighbours contradict, and writes the result.
    Status finish(MatchingStageOutput& result);

    /// How far the disparities of both views may differ, in whole pixels.
    int tolerance() const { return static_cast<int>(1 / params.scaleCols + 0.5f); }
    ColumnMap columns() const { return {tables.frameColumn.data(), tables.workColumn.data(), frame.width}; }
};

/// The methods. Each fills the planes above, but for what all need in the end.
Status blockMatchDisparityMT(MatchRun& run);                                ///< 1
inline constexpr auto& blockMatchDisparitySpansMT = blockMatchDisparityMT;  ///< of a frame with spans
Status matchLocally(MatchRun& run);                                         ///< 2
Status matchSemiGlobal(MatchRun& run);                                      ///< 3 and 5

}  // namespace tov
