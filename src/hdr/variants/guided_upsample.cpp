// Small maps at the size of the frame they were made from, with the frame's own edges.
#include <cmath>
#include <cstdlib>

#include "base/buf.h"
#include "base/numeric.h"
#include "hdr/variants/upsample.h"
#include "tovalin/toolkit/hdr_images.h"

namespace tov {
namespace {

// The pitch counts samples, not bytes, so it is scaled by the sample size: 100 samples of int16_t
// make a row step of 200 bytes.
template <class T>
Plane<const T> planeOf(const T* data, int width, int height, int pitch) {
    return {data, width, height, ptrdiff_t{pitch} * ptrdiff_t{sizeof(T)}};
}

/// The frame's pixel where a sample of the small map stands.
int guideAt(Plane<const uint8_t> guide, int64_t x, int64_t y, uint32_t shift) {
    // The small map may reach past the frame's last column or row, so the position is clamped:
    // with width 101 and shift 2, sample 25 reads column 100, and sample 26 would read 104 but
    // gets 100 too. The shift is done in 64 bits so that it can't overflow before the clamp.
    return guide.at(static_cast<int>(std::min<int64_t>(x << shift, guide.width - 1)),
                    static_cast<int>(std::min<int64_t>(y << shift, guide.height - 1)));
}

/// 256 for 0, falling by 2 % with each step.
struct Falling {
    // May be empty after a failed allocation, which the constructor can't report; whoever creates
    // the table has to test it before use.
    Buf<int32_t> at;

    Falling() : at(Buf<int32_t>::alloc(256)) {
        // Values are truncated: entry 1 is 250, entry 100 is 34, and entry 255 is still 1.
        for (int64_t i = 0; i < at.size(); ++i)
            at[i] = static_cast<int32_t>(256 * std::exp(-0.02 * static_cast<double>(i)));
    }
};

/// Sums over the nine samples around one; beyond the edges the outermost ones count again.
int bilateralMean(Plane<const uint8_t> guide, Plane<const int16_t> low, int x, int y, uint32_t shift,
                  const Falling& weight) {
    // The frame's own pixel sets the brightness to compare with, while the nine samples are
    // centred on the small map's sample at x >> shift, y >> shift.
    const int own = guide.at(x, y), column = x >> shift, row = y >> shift;
    int64_t sum = 0, weights = 0;
    for (int j = row - 1; j <= row + 1; ++j)
        for (int i = column - 1; i <= column + 1; ++i) {
            const int r = std::clamp(j, 0, low.height - 1), q = std::clamp(i, 0, low.width - 1);
            // Distance is squared and in samples of the small map, taken after clamping. It is at
            // most 2 while the centre lies within the map, but grows if the map is too small for
            // the frame, so the lookup below limits it to the table.
            const int far = (r - row) * (r - row) + (q - column) * (q - column),
                      apart = std::abs(guideAt(guide, q, r, shift) - own);
            // One table serves both brightness and distance. Equal brightness at the centre gives
            // 1 + 256 * 256 = 65537; a difference of 100 one step away gives 1 + 34 * 250 = 8501.
            // The added 1 keeps the divisor positive whatever the table holds, and the sums need
            // 64 bits because a single weighted sample can pass 32.
            const int64_t w = 1 + int64_t{weight.at[apart]} * weight.at[std::min(far, 255)];
            weights += w;
            sum += w * low.at(q, r);
        }
    return static_cast<int>(sum / weights);
}

}  // namespace
}  // namespace tov

using namespace tov;

// Upsamples only the difference between the small map and the guide, then adds the guide's
// full-size pixels back, so edges come from the guide while the correction stays smooth. The guide
// and the output share one pitch, counted in samples of each.
int32_t Guide_Upsamling(PlatMemHandle memory, const uint8_t* guide, uint16_t* output, int32_t width,
                        int32_t height, int32_t pitch, const uint16_t* low, int32_t lowWidth,
                        int32_t lowHeight, int32_t lowPitch, const void*, uint32_t shift) {
    if (!guide || !output || !low || std::min({width, height, lowWidth, lowHeight}) < 1 || shift > kMostShift)
        return TOV_INVALID;
    const WorkMemory callers(memory);
    const auto frame = planeOf(guide, width, height, pitch);
    const auto residual = Buf<int16_t>::alloc(int64_t{lowWidth} * lowHeight);
    const auto line = Buf<int16_t>::alloc(width);
    if (!residual || !line) return TOV_NO_MEMORY;
    const Plane<int16_t> differences = residual.plane(lowWidth, lowHeight);
    // Differences are taken at the same guide pixels the samples stand for: a low value of 130
    // over a guide pixel of 120 stores 10.
    for (int y = 0; y < lowHeight; ++y)
        for (int x = 0; x < lowWidth; ++x)
            differences.at(x, y) =
                static_cast<int16_t>(low[ptrdiff_t{y} * lowPitch + x] - guideAt(frame, x, y, shift));
    // The upper bits of y pick the row of the small map and the lower ones the place between rows:
    // with shift 2, y = 7 gives row 1 and step 3.
    for (int y = 0; y < height; ++y) {
        UpsampledRow<int16_t>(differences, y >> shift, y & ((1 << shift) - 1), shift)
            .write(line.data(), 0, width);
        for (int x = 0; x < width; ++x) output[ptrdiff_t{y} * pitch + x] = clampU8(frame.at(x, y) + line[x]);
    }
    return TOV_OK;
}

// Averages the small map's samples directly, favouring those whose guide pixel resembles the one
// being written. The sizes of the map come as its last column and row, hence the + 1 below. A
// width or height below 1 is no error here: the loops just don't run.
int32_t Joint_Bilateral_Upsampling(PlatMemHandle memory, const uint8_t* guide, uint16_t* output,
                                   int32_t width, int32_t height, int32_t pitch, const int16_t* low,
                                   int32_t lowMaxX, int32_t lowMaxY, int32_t lowPitch, const __tag_rect* part,
                                   uint32_t shift) {
    if (!guide || !output || !low || lowMaxX < 0 || lowMaxY < 0 || shift > kMostShift) return TOV_INVALID;
    const WorkMemory callers(memory);
    const Falling weight;
    if (!weight.at) return TOV_NO_MEMORY;
    const auto frame = planeOf(guide, width, height, pitch);
    const auto map = planeOf(low, lowMaxX + 1, lowMaxY + 1, lowPitch);
    const __tag_rect r = part ? *part : __tag_rect{0, 0, width, height};
    // Right and bottom are exclusive. The rectangle is cut to the frame, and pixels outside it
    // keep what the output held before.
    for (int y = std::max(r.top, 0); y < std::min(r.bottom, height); ++y)
        for (int x = std::max(r.left, 0); x < std::min(r.right, width); ++x)
            output[ptrdiff_t{y} * pitch + x] =
                static_cast<uint16_t>(bilateralMean(frame, map, x, y, shift, weight));
    return TOV_OK;
}
