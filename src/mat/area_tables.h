// How much of each source pixel the area resize in resize.h gives to each new one.
#pragma once

#include <cstdint>

namespace tov {

/// What one destination pixel covers in one direction: samples first to last, the outer ones in part. The
/// weights add up to about one; they are rounded one by one.
struct AreaCover {
    int32_t first, last;
    uint32_t firstWeight, middleWeight, lastWeight;  ///< the last is 0 when there is only one sample

    uint32_t weightOf(int sample) const {
        return sample == first ? firstWeight : sample == last ? lastWeight : middleWeight;
    }
};

/// One cover for each of `to` columns, in 1/4096. A sample that is covered alone counts whole.
void areaColumnTable(int from, int to, AreaCover* columns);
/// The same for rows, in 1/2048. A row that is covered alone counts for the part that is covered.
void areaRowTable(int from, int to, AreaCover* rows);

}  // namespace tov
