// The one step of the alignment that touches full-size pixels. Groups of four neighbours move by the same
// 1/16 pixels: over so few, the motion doesn't change visibly.

#include <algorithm>
#include <cstring>

#include "hdr/align/align.h"
#include "hdr/align/moved_rows.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// Two pairs, not interpolated: the nearest ones, the left and upper ones of those equally near.
uint32_t chromaOf(Plane<const uint8_t> chroma, const MovedGroups& from, int i) {
    const int y = (from.y[i] + (from.fy[i] > 8)) / 2, x = (from.x[i] + (from.fx[i] > 8)) / 2 * 2;
    return load<uint32_t>(chroma.row(std::min(y, chroma.height - 1)) + x);
}

/// Writes `size` bytes, four at a time; the last group may stand out.
template <class Group>
void writeGroups(uint8_t* out, int size, const Group& group) {
    const int whole = size / kGroup;
    for (int i = 0; i < whole; ++i) store(out + kGroup * i, group(i));
    if (size % kGroup == 0) return;
    const uint32_t last = group(whole);
    std::memcpy(out + kGroup * whole, &last, static_cast<size_t>(size % kGroup));
}

}  // namespace

Status hdrWarpDark(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& in, const HdrWarpGrid& grid,
                   HdrWarped& warped) {
    const int width = in.width, height = in.height, pairs = width / 2, chromaRows = height / 2;
    if (!matTryCreate(warped.luma, height, width, kU8) ||
        !matTryCreate(warped.chroma, chromaRows, pairs, kU8C2)) {
        return Status::noMemory;
    }
    const Plane<const uint8_t> luma = lumaPlane(in), chroma = chromaPlane(in).as<uint8_t>();
    const Plane<uint8_t> outLuma = warped.luma.plane(), outChroma = warped.chroma.plane();
    forBands(pool, height, evenBands(8), [&](int first, int end, int) {
        MovedGroups from;
        for (int y = first; y < end; ++y) {
            for (int x = 0; x < width; x += from.size) {
                from.find(grid, x, y, width, height);
                writeGroups(outLuma.row(y) + x, from.size, [&](int i) { return lumaOf(luma, from, i); });
                // Two rows share their chroma; it comes from where the lower one does.
                if (y % 2 == 0) continue;
                writeGroups(outChroma.row(y / 2) + x, from.size / 2 * 2,
                            [&](int i) { return chromaOf(chroma, from, i); });
            }
        }
    });
    return Status::ok;
}

}  // namespace tov
