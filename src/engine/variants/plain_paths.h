// The paths of semi-global matching one by one, without the speed of engine/stereo/sgm.h: to look at, and for
// costs and penalties of one's own that don't fit into 8 bits.
#pragma once

#include "engine/postproc/wta.h"
#include "engine/stereo/sgm.h"

namespace tov {

struct PathInput {
    CostVolume<const uint8_t> costs;
    Plane<const uint8_t> guide;
    Region region;
    CostScale scale;
};

/// Writes the costs of the path that goes by (dx, dy), one of which is 0. `path` has the layout of the costs.
/// The largest cost and P2 together have to fit into T.
template <int dx, int dy, class T>
Status sgmPath(QcvParallelPool* pool, const PathInput& in, const CostVolume<T>& path);

/// By direction, in spans and in whole frames (`Full`), and as sgmBasicAggregateMT adds them (`Basic`).
inline constexpr auto& sgmPathLeftToRightU8 = sgmPath<1, 0, uint8_t>;
inline constexpr auto& sgmPathRightToLeftU8 = sgmPath<-1, 0, uint8_t>;
inline constexpr auto& sgmPathTopToBottomU8 = sgmPath<0, 1, uint8_t>;
inline constexpr auto& sgmPathBottomToTopU8 = sgmPath<0, -1, uint8_t>;
inline constexpr auto& sgmPathLeftToRightS16 = sgmPath<1, 0, int16_t>;
inline constexpr auto& sgmPathRightToLeftS16 = sgmPath<-1, 0, int16_t>;
inline constexpr auto& sgmPathTopToBottomS16 = sgmPath<0, 1, int16_t>;
inline constexpr auto& sgmPathBottomToTopS16 = sgmPath<0, -1, int16_t>;
inline constexpr auto& sgmFullPathLeftToRightU8 = sgmPathLeftToRightU8;
inline constexpr auto& sgmFullPathRightToLeftU8 = sgmPathRightToLeftU8;
inline constexpr auto& sgmFullPathTopToBottomU8 = sgmPathTopToBottomU8;
inline constexpr auto& sgmFullPathBottomToTopU8 = sgmPathBottomToTopU8;
inline constexpr auto& sgmFullPathLeftToRightS16 = sgmPathLeftToRightS16;
inline constexpr auto& sgmFullPathRightToLeftS16 = sgmPathRightToLeftS16;
inline constexpr auto& sgmFullPathTopToBottomS16 = sgmPathTopToBottomS16;
inline constexpr auto& sgmFullPathBottomToTopS16 = sgmPathBottomToTopS16;
inline constexpr auto& sgmBasicPathLeftToRightS16 = sgmPathLeftToRightS16;
inline constexpr auto& sgmBasicPathRightToLeftS16 = sgmPathRightToLeftS16;
inline constexpr auto& sgmBasicPathTopToBottomS16 = sgmPathTopToBottomS16;
inline constexpr auto& sgmBasicPathBottomToTopS16 = sgmPathBottomToTopS16;

/// Sums of all four paths; four times the largest cost and P2 fit into 15 bits.
Status sgmBasicAggregateMT(QcvParallelPool* pool, const PathInput& in, const CostVolume<int16_t>& sums);

/// The same, and the winners: `disparityCopy` is what the right view doesn't contradict by more than
/// `tolerance` whole pixels.
Status sgmBasicAggregateWinnerMT(QcvParallelPool* pool, const PathInput& in, const CostVolume<int16_t>& sums,
                                 const Winners& winners, int minDisp, int tolerance,
                                 const ColumnMap& columns);

}  // namespace tov
