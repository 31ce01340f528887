// Work along the outlines of masks.
#include <algorithm>
#include <cmath>
#include <functional>

#include "base/buf.h"
#include "imgproc/parallel/bands.h"
#include "mat/image_desc.h"
#include "tovalin/toolkit/bitmap.h"

namespace {

using Image = __tag_PXFR_OFFSCREEN;
using tov::Plane;

bool areMaps(const Image* source, const Image* destination) {
    return source && destination && source->planes[0] && destination->planes[0] && source->width > 0 &&
           source->height > 0 && source->width == destination->width && source->height == destination->height;
}

bool isOutline(const uint8_t* above, const uint8_t* row, const uint8_t* below, int x, int foreground) {
    const int least = std::min({row[x - 1], row[x + 1], above[x], below[x]});
    return row[x] >= foreground && least < foreground;
}

/// 1 for pixels of at least `foreground` with a smaller one beside them; 0 for the others and along the edge.
void markOutline(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> marks, int foreground) {
    tov::forBands(pool, src.height, tov::bands(8), [&](int first, int end, int) {
        for (int y = std::max(first, 1); y < std::min(end, src.height - 1); ++y) {
            const uint8_t *const above = src.row(y - 1), *const row = src.row(y),
                                 *const below = src.row(y + 1);
            uint8_t* const out = marks.row(y);
            for (int x = 1; x < src.width - 1; ++x) out[x] = isOutline(above, row, below, x, foreground);
        }
    });
}

/// Which pixels of a row lie within `r` of a mark. Works column by column: how far up or down is the nearest
/// mark, and is it near enough for the pixels left and right of it?
class NearMarks {
  public:
    /// `marks` has r rows and columns of zeros around the image; `memory` holds memorySize() numbers.
    NearMarks(Plane<const uint8_t> marks, int r, const uint16_t* reach, uint16_t* memory)
        : marks_(marks), r_(r), reach_(reach), distance_(memory), near_(memory + marks.width) {}
    static int64_t memorySize(int paddedWidth) { return 2 * int64_t{paddedWidth}; }

    /// Not 0 for near pixels.
    const uint16_t* row(int y) const {
        std::fill_n(distance_, marks_.width, uint16_t{0xFFFF});
        for (int d = r_; d >= 0; --d) {
            const uint8_t *const up = marks_.row(y + r_ - d), *const down = marks_.row(y + r_ + d);
            for (int x = 0; x < marks_.width; ++x)
                distance_[x] = up[x] | down[x] ? static_cast<uint16_t>(d) : distance_[x];
        }
        const int width = marks_.width - 2 * r_;
        std::fill_n(near_, width, uint16_t{0});
        for (int d = -r_; d <= r_; ++d) {
            const uint16_t* const column = distance_ + r_ + d;
            const uint16_t most = reach_[std::abs(d)];
            for (int x = 0; x < width; ++x) near_[x] |= column[x] <= most;
        }
        return near_;
    }

  private:
    Plane<const uint8_t> marks_;
    int r_;
    const uint16_t* reach_;
    uint16_t *distance_, *near_;
};

int32_t paintOutline(PlatMemHandle memory, QcvParallelPool* pool, const Image* source,
                     const Image* destination, int32_t kernelSize, uint8_t* buffer, int32_t bufferSize,
                     int foreground, uint8_t paint) {
    if (!areMaps(source, destination) || kernelSize < 0) return TOV_INVALID;
    const int r = kernelSize / 2;
    Image padded{};
    padded.format = TOV_GRAY8;
    padded.width = static_cast<int32_t>(std::min<int64_t>(source->width + 2 * int64_t{r}, 0x7FFFFFFF));
    padded.height = static_cast<int32_t>(std::min<int64_t>(source->height + 2 * int64_t{r}, 0x7FFFFFFF));
    if (const int32_t status = bitmapSetMem(&padded, buffer, bufferSize)) return status;
    (void)bitmapSetValue(&padded, 0);

    const int64_t rowMemory = NearMarks::memorySize(padded.width);
    const auto numbers = tov::Buf<uint16_t>::alloc(8 * rowMemory + r + 1, memory);
    if (!numbers) return TOV_NO_MEMORY;
    uint16_t* const reach = numbers.data() + 8 * rowMemory;  // of a disc, for each column beside its middle
    for (int64_t d = 0; d <= r; ++d)
        reach[d] = static_cast<uint16_t>(std::sqrt(static_cast<double>(int64_t{r} * r - d * d)));

    const Plane<const uint8_t> src = tov::lumaPlane(*source);
    const Plane<uint8_t> marks = tov::lumaPlane(padded), dst = tov::lumaPlane(*destination);
    markOutline(pool, src, marks.window(r, r, src.width, src.height), foreground);
    tov::forBands(pool, src.height, tov::bands(8), [&](int first, int end, int band) {
        const NearMarks near(marks, r, reach, numbers.data() + band * rowMemory);
        for (int y = first; y < end; ++y) {
            const uint16_t* const isNear = near.row(y);
            const uint8_t* const from = src.row(y);
            uint8_t* const to = dst.row(y);
            for (int x = 0; x < src.width; ++x) to[x] = isNear[x] ? paint : from[x];
        }
    });
    return TOV_OK;
}

template <class Combine>
int32_t stampOutline(const Image* source, const Image* padded, const uint8_t* kernel, int startRow,
                     int endRow, int r, int foreground, Combine combine) {
    const Plane<const uint8_t> src = tov::lumaPlane(*source);
    const Plane<uint8_t> out = tov::lumaPlane(*padded);
    const int side = 2 * r + 1;
    for (int y = std::max(startRow, 1); y < std::min(endRow, src.height - 1); ++y) {
        for (int x = 1; x < src.width - 1; ++x) {
            if (!isOutline(src.row(y - 1), src.row(y), src.row(y + 1), x, foreground)) continue;
            for (int j = 0; j < side; ++j)
                std::transform(kernel + j * side, kernel + (j + 1) * side, out.row(y + j) + x,
                               out.row(y + j) + x, combine);
        }
    }
    return TOV_OK;
}

}  // namespace

int32_t bitmapErosion(void*, const Image* source, const Image* padded, const uint8_t* kernel,
                      int32_t startRow, int32_t endRow, int32_t radius) {
    return stampOutline(source, padded, kernel, startRow, endRow, radius, 1, std::bit_and<uint8_t>());
}

int32_t bitmapDilation(void*, const Image* source, const Image* padded, const uint8_t* kernel,
                       int32_t startRow, int32_t endRow, int32_t radius) {
    return stampOutline(source, padded, kernel, startRow, endRow, radius, 128, std::bit_or<uint8_t>());
}

int32_t bitmapErosion_MT(PlatMemHandle memory, QcvParallelPool* pool, const Image* source,
                         const Image* destination, int32_t kernelSize, uint8_t* buffer, int32_t bufferSize) {
    return paintOutline(memory, pool, source, destination, kernelSize, buffer, bufferSize, 1, 0);
}

int32_t bitmapDilation_MT(PlatMemHandle memory, QcvParallelPool* pool, const Image* source,
                          const Image* destination, int32_t kernelSize, uint8_t* buffer, int32_t bufferSize) {
    return paintOutline(memory, pool, source, destination, kernelSize, buffer, bufferSize, 128, 255);
}

int32_t bitmapGetEdge(PlatMemHandle, const Image* source, const Image* destination) {
    if (!areMaps(source, destination)) return TOV_INVALID;
    constexpr int kBackground = 16, kInside = 250;
    const Plane<const uint8_t> src = tov::lumaPlane(*source);
    const Plane<uint8_t> dst = tov::lumaPlane(*destination);
    const auto isEdge = [&](int x, int y) {
        const int value = src.at(x, y);
        if (x == 0 || y == 0 || x == src.width - 1 || y == src.height - 1) return value > kBackground;
        if (value > kBackground && value < kInside) return true;
        return value >= kBackground && std::min({src.at(x - 1, y), src.at(x + 1, y), src.at(x, y - 1),
                                                 src.at(x, y + 1)}) < kBackground;
    };
    for (int y = 0; y < src.height; ++y) {
        for (int x = 0; x < src.width; ++x) {
            if (isEdge(x, y)) dst.at(x, y) = 255;
        }
    }
    return TOV_OK;
}
