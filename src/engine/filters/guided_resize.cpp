/*
 * Maps target pixels to pairs of source pixels with a weight, and blends bytes with those in whole
 * numbers; columns come from a table, rows are worked out as they come.
 */
#include "engine/filters/guided_resize.h"

namespace tov {

ResampleTap resampleTapAt(int position, int sourceLength, int length) {
    const float ratio = static_cast<float>(sourceLength) / static_cast<float>(length);
    // Going from 8 to 2 pixels, position 0 lies at 4 * 0.5 - 0.5 = 1.5, halfway between pixels 1
    // and 2.
    const float at = ratio * (static_cast<float>(position) + 0.5f) - 0.5f;
    const int index = static_cast<int>(at);
    // Needs its own test, since the cast turns -0.375 into index 0 with a negative weight.
    if (at < 0) return {0, 0, 0};
    // Repeats the last pixel, so that index + 1 never leaves the source.
    if (index >= sourceLength - 1) return {sourceLength - 1, sourceLength - 1, 0};
    return {index, index + 1, at - static_cast<float>(index)};
}

Buf<ResampleTap> guidedFilterResampleTables(int sourceLength, int length) {
    Buf<ResampleTap> taps = Buf<ResampleTap>::alloc(length);
    for (int i = 0; i < taps.size(); ++i) taps[i] = resampleTapAt(i, sourceLength, length);
    return taps;
}

Status guidedFilterResizeU8(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    const Buf<ResampleTap> columns = guidedFilterResampleTables(src.width, dst.width);
    if (!columns) return Status::noMemory;
    const auto q7 = [](float weight) { return static_cast<int>(weight * 128 + 0.5f); };
    forBands(pool, dst.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            const ResampleTap row = resampleTapAt(y, src.height, dst.height);
            const uint8_t* const upper = src.row(row.index);
            const uint8_t* const lower = src.row(row.next);
            const int down = q7(row.weight);
            uint8_t* __restrict const out = dst.row(y);
            for (int x = 0; x < dst.width; ++x) {
                const auto [left, right, weight] = columns[x];
                const int across = q7(weight);
                const int a = upper[left] * 128 + (upper[right] - upper[left]) * across;
                const int b = lower[left] * 128 + (lower[right] - lower[left]) * across;
                // Both weights carry a factor of 128, so the shift by 14 removes 128 * 128 and
                // 8192 rounds. Rows 10, 20 and 30, 40 with both weights 64 give a = 1920, b = 4480
                // and the result 25.
                out[x] = static_cast<uint8_t>((a * 128 + (b - a) * down + 8192) >> 14);
            }
        }
    });
    return Status::ok;
}

}  // namespace tov
