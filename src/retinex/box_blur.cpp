// A mean whose window reaches differently far to each side, for hosts.
#include <algorithm>
#include <cstring>

#include "base/buf.h"
#include "tovalin/toolkit/light_tools.h"

namespace {

using tov::Buf;

/// sums[x] += or -= the row's sum up to x, for each channel. Overflow cancels out in the differences.
template <int Channels, bool Add>
void BoxBlurAccumRow(const uint8_t* row, int64_t width, uint32_t* sums) {
    for (int c = 0; c < Channels; ++c) {
        uint32_t sum = 0;
        for (int64_t i = c; i < width * Channels; i += Channels) {
            sum += row[i];
            sums[i] = Add ? sums[i] + sum : sums[i] - sum;
        }
    }
}

// How many pixels the window reaches from its centre, which is not counted: left 2 and right 1
// make it 4 wide.
struct Window {
    int64_t left, top, right, bottom;
};

// The sum over the columns first to last is one difference of running sums. With x = 5, left = 2
// and right = 1 it is sums[6] - sums[2], divided by 4 columns. At the edges the window is cut off,
// so the mean covers real pixels only.
template <int Channels>
void BoxBlurOutputRow(const uint32_t* sums, int64_t width, const Window& w, const uint32_t* reciprocals,
                      uint8_t* dst) {
    for (int64_t x = 0; x < width; ++x) {
        const int64_t first = std::max<int64_t>(x - w.left, 0), last = std::min(x + w.right, width - 1);
        // Holds 2^23 divided by the pixels in the window. A sum of n pixels is at most 255 n, so
        // the product stays within 255 * 2^23, which fits 32 bits.
        const uint32_t reciprocal = reciprocals[last - first + 1];
        for (int c = 0; c < Channels; ++c) {
            const uint32_t before = first > 0 ? sums[(first - 1) * Channels + c] : 0;
            dst[x * Channels + c] =
                static_cast<uint8_t>((sums[last * Channels + c] - before) * reciprocal >> 23);
        }
    }
}

template <int Channels>
int32_t blur(const uint8_t* src, int64_t width, int64_t height, int64_t pitch, uint8_t* dst,
             const Window& w) {
    const int64_t rowBytes = width * Channels;
    // In place, rows are needed once more after they have been written over: when they leave the window.
    const int64_t kept = src == dst && w.top + 1 < height ? w.top + 1 : 0;
    const auto sums = Buf<uint32_t>::zeroed(rowBytes);
    const auto reciprocals = Buf<uint32_t>::zeroed(width + 1);
    // Out of place nothing is kept, so the check below relies on a buffer of size 0 counting as
    // valid.
    const auto old = Buf<uint8_t>::alloc(kept * rowBytes);
    if (!sums || !reciprocals || !old) return TOV_NO_MEMORY;

    // Takes in the rows above y + bottom for y = 0; the main loop then adds one row at each step.
    for (int64_t y = 0; y < std::min(w.bottom, height); ++y)
        BoxBlurAccumRow<Channels, true>(src + y * pitch, width, sums.data());
    int64_t rows = 0;
    for (int64_t y = 0; y < height; ++y) {
        if (y + w.bottom < height)
            BoxBlurAccumRow<Channels, true>(src + (y + w.bottom) * pitch, width, sums.data());
        // A ring of top + 1 rows. With top = 2, row 5 uses slot 2, which still holds row 2, the
        // one that leaves. It must therefore be subtracted before row 5 is saved there, and row 5
        // saved before the result overwrites it.
        uint8_t* const slot = kept ? old.data() + y % kept * rowBytes : nullptr;
        if (y > w.top)
            BoxBlurAccumRow<Channels, false>(slot ? slot : src + (y - w.top - 1) * pitch, width, sums.data());
        if (slot) std::memcpy(slot, src + y * pitch, static_cast<size_t>(rowBytes));

        const int64_t now = std::min(y + w.bottom, height - 1) - std::max<int64_t>(y - w.top, 0) + 1;
        // The table depends on the number of rows in the window, which changes near the top and
        // bottom, so it is rebuilt only then.
        for (int64_t i = 1; now != rows && i <= width; ++i)
            reciprocals[i] = static_cast<uint32_t>((int64_t{1} << 23) / (i * now));
        rows = now;
        BoxBlurOutputRow<Channels>(sums.data(), width, w, reciprocals.data(), dst + y * pitch);
    }
    return TOV_OK;
}

}  // namespace

int32_t KNS_FOR_BOKEH::ImageBoxBlur(PlatMemHandle memory, const uint8_t* src, int64_t width, int64_t height,
                                    int64_t pitch, int64_t format, uint8_t* dst, int64_t left, int64_t top,
                                    int64_t right, int64_t bottom) {
    if (!src || !dst || width < 1 || height < 1 || std::min({left, top, right, bottom}) < 0)
        return TOV_INVALID;
    // Reaching beyond the image changes nothing.
    const Window w = {std::min(left, width), std::min(top, height), std::min(right, width),
                      std::min(bottom, height)};
    // A window of a single pixel is refused.
    if (w.left + w.right + w.top + w.bottom == 0) return TOV_INVALID;
    const tov::WorkMemory callers(memory);
    return (format == TOV_BGR888 ? blur<3> : blur<1>)(src, width, height, pitch, dst, w);
}
