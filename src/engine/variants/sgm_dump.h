// Lets a developer look at the costs of semi-global matching, on a device as well.
#pragma once

#include "engine/variants/plain_paths.h"

namespace tov {

/// With a pool, the sums of all four paths. Without one, those of the path from the left, which are also
/// written to a_aggcost_volume_true.txt in `folder`: a line for each row, all costs of one pixel after those
/// of the other. A folder that isn't there is no error. Sum is uint8_t or int16_t.
///
/// Where the largest cost and P2 add up to more than 255, always the sums of all four, and no file. Those
/// need int16_t: invalid otherwise.
template <class Sum>
Status sgmAggregateDebugDump(QcvParallelPool* pool, const PathInput& in, const CostVolume<Sum>& sums,
                             const char* folder = "/sdcard/STEREO_Debug");

}  // namespace tov
