/*
 * Stores lists of differing length, one per row, in a single array, with the start of each row in
 * firstOf_ and the total behind the last. Both methods count first, so that the array is allocated
 * once at its exact size.
 */
#include "engine/refocus/spots.h"

namespace tov {

Status Spots::count(QcvParallelPool* pool, Plane<const uint8_t> gains) {
    width_ = gains.width;
    firstOf_ = Buf<int32_t>::zeroed(gains.height + 1);
    if (!firstOf_) return Status::noMemory;
    forBands(pool, gains.height, bands(16, 16), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const uint8_t* const gain = gains.row(y);
            int n = 0;
            // The limit must match the one in find(), which fills exactly as many entries as are
            // counted here.
            for (int x = 0; x < gains.width; ++x) n += gain[x] >= 2;
            firstOf_[y + 1] = n;
        }
    });
    // Turns counts into starts: rows with 2, 0 and 3 spots give 0, 2, 2, 5.
    for (int y = 0; y < gains.height; ++y) firstOf_[y + 1] += firstOf_[y];
    spots_ = Buf<Spot>::alloc(firstOf_[gains.height]);
    return spots_ ? Status::ok : Status::noMemory;
}

Status Outlines::trace(const KernelImages& images) {
    const int rows = KernelImages::rowsBefore(images.count);
    firstOf_ = Buf<int32_t>::zeroed(rows + 1);
    if (!firstOf_) return Status::noMemory;
    // Once to count the columns and once to keep them.
    for (const bool keep : {false, true}) {
        int32_t n = 0;
        for (int row = 0; row < rows; ++row) {
            firstOf_[row] = n;
            // Behind every image's row is at least one zero: sides are odd, the pitch is even.
            const uint8_t* const cells = images.pixels.data() + int64_t{images.pitch} * row;
            bool inside = false;
            for (int x = 0; x < images.pitch; ++x) {
                // Notes a column at each change between zero and nonzero: 0 0 5 7 0 gives 2 and 4,
                // the end lying outside.
                if ((cells[x] != 0) == inside) continue;
                inside = !inside;
                if (keep) columns_[n] = static_cast<int16_t>(x);
                ++n;
            }
        }
        firstOf_[rows] = n;
        if (!keep) columns_ = Buf<int16_t>::alloc(n);
        if (!columns_) return Status::noMemory;
    }
    return Status::ok;
}

}  // namespace tov
