/*
 * Lays out a grid with a one-node margin, so neighbours sit at fixed offsets, and allocates
 * nothing when its links would outnumber kLostParent.
 */
#include "hdr/masks/grid_cut.h"

namespace tov {

GraphCutsGrid::GraphCutsGrid(int width, int height) : stride_(width + 2) {
    offset_[right] = 1;
    offset_[left] = -1;
    offset_[up] = -stride_;
    offset_[down] = stride_;
    const int64_t count = int64_t{stride_} * (height + 2);
    if (count > kLostParent / 4) return;
    lost_ = Buf<uint32_t>::alloc(count);
    if (lost_) nodes_ = Buf<Node>::zeroed(count);
}

}  // namespace tov
