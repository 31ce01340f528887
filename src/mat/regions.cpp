/*
 * Sets up and enlarges the ring of runs that FloodFill works through.
 */
#include "mat/regions.h"

namespace tov {

FloodFill::FloodFill(Plane<uint8_t> labels)
    : labels_(labels),
      queue_(Buf<FloodSegment>::alloc(2 * int64_t{std::max(labels.width, labels.height)} + 1)),
      complete_(queue_) {}

bool FloodFill::grow() {
    Buf<FloodSegment> larger = Buf<FloodSegment>::alloc(2 * queue_.size());
    if (!larger) return complete_ = false;
    // Called with a full ring, so the rotation puts the oldest segment first and read_ can restart
    // at 0.
    std::rotate_copy(queue_.begin(), queue_.begin() + read_, queue_.end(), larger.begin());
    queue_ = std::move(larger);
    read_ = 0;
    return true;
}

}  // namespace tov
