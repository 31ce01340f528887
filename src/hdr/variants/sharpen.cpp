// Sharpeners that move each pixel away from the mean around it.
#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "mat/box_sums.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

/// Gives every pixel change(pixel, mean, x, y), where all means are those of the plane as it was.
template <class T, class Change>
int32_t sharpen(T* data, int width, int height, int pitch, int radius, Change change) {
    // A missing plane or an empty size counts as nothing to do and gives TOV_OK, so callers can't
    // tell it from a finished job.
    if (!data || width < 1 || height < 1) return TOV_OK;
    // The pixels are overwritten in place, so the sums must come from a copy; otherwise later
    // means would include pixels already sharpened.
    const auto copy = Buf<T>::alloc(int64_t{width} * height);
    if (!copy) return TOV_NO_MEMORY;
    const Plane<T> plane = {data, width, height, ptrdiff_t{pitch} * ptrdiff_t{sizeof(T)}},
                   src = copy.plane(width, height);
    copyPlane(plane, src);
    const uint32_t side = 2 * static_cast<uint32_t>(std::max(radius, 0)) + 1, area = side * side;
    // This is 65536 / area, rounded. Radius 1 has area 9 and gives 131081 / 18 = 7282; radius 0
    // gives 65536, which makes the mean the pixel itself.
    const uint32_t reciprocal = (area + 131072) / (2 * area);
    return code(forBoxSums<1>(nullptr, Plane<const T>(src), std::max(radius, 0),
                              [&](int y, const uint32_t* low, const uint32_t* high) {
                                  for (int x = 0; x < width; ++x) {
                                      // Unsigned arithmetic may wrap, but the cast to a signed
                                      // number brings negative sums of 16-bit planes back. Nine
                                      // pixels of 100 give 900 * 7282 + 32768 = 6586568, and the
                                      // shift by 16 below makes that 100.
                                      const auto scaled =
                                          static_cast<int32_t>((high[x] - low[x]) * reciprocal + 32768);
                                      T& p = plane.row(y)[x];
                                      // The cast keeps just the low bits, so a change that can
                                      // leave T's range has to clamp its own result.
                                      p = static_cast<T>(change(p, scaled >> 16, x, y));
                                  }
                              }));
}

/// Faint details grow little, since they may be noise, clear ones in full, and edges not at all.
int detailGain(int d, int strength) {
    // The three formulas meet at their borders: sizes 4 and 16 both give 10 * strength * d / 256,
    // and from 20 on the gain is 0. With strength 32, a d of 2 gives 1, 8 gives 10 and 18 gives
    // 11. Shifts round down, so -2 gives -2.
    const int size = std::abs(d);
    if (size < 4) return (10 * strength * d * size) >> 10;
    if (size <= 16) return (10 * strength * d) >> 8;
    return (10 * strength * d * (20 - std::min(size, 20))) >> 10;
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t SharpnessImage8(PlatMemHandle memory, uint8_t* plane, int32_t width, int32_t height, int32_t pitch,
                        int32_t radius, int32_t strength) {
    const WorkMemory callers(memory);
    return sharpen(plane, width, height, pitch, radius,
                   [=](int p, int mean, int, int) { return clampU8(p + detailGain(p - mean, strength)); });
}

// The gain is 10 * strength / 256 for differences of every size, without the limits of detailGain.
// With strength 64, a pixel of 1020 over a mean of 1000 becomes 1020 + (640 * 20 >> 8) = 1070.
int32_t SharpnessImage16(PlatMemHandle memory, int16_t* plane, int32_t width, int32_t height, int32_t pitch,
                         int32_t radius, int32_t strength) {
    const WorkMemory callers(memory);
    return sharpen(plane, width, height, pitch, radius,
                   [=](int64_t p, int mean, int, int) { return p + ((10 * strength * (p - mean)) >> 8); });
}

// The guide scales the distance from the mean in units of 1/512: 512 keeps a pixel, 0 replaces it
// with the mean, and 768 turns 110 over a mean of 100 into 115. Its rows are packed, width values
// each, whatever the pitch of the plane, and it isn't checked for null.
int32_t SharpnessImage8WithGuideMask(PlatMemHandle memory, uint8_t* plane, const int16_t* guide,
                                     int32_t width, int32_t height, int32_t pitch, int32_t radius) {
    const WorkMemory callers(memory);
    return sharpen(plane, width, height, pitch, radius, [=](int p, int mean, int x, int y) {
        return clampU8(mean + (p - mean) * guide[ptrdiff_t{y} * width + x] / 512);
    });
}

void KMF_BlendingImage422_P_UV_Line_256_x(int32_t limitX, int32_t limitY, int32_t dispX, int32_t dispY,
                                          int32_t stepX, int32_t stepY, int32_t x0, int32_t y, int32_t x1,
                                          int32_t pitch, const uint8_t* src, uint8_t* out, int32_t subShift) {
    // Positions are in 1/16 pixel and rounded down: at 10 with a shift of 40 and a subShift of 1
    // gives (160 - 20) >> 4 = 8. The inner max keeps clamp's upper bound from falling below its
    // lower one in tiny images.
    const auto place = [=](int at, int shift, int limit) {
        return std::clamp((16 * at - (shift >> subShift)) >> 4, 0, std::max(limit - 2, 0));
    };
    // One byte is written for every two columns, so both displacements advance by two steps. The
    // column is halved for the source but the row isn't, as 4:2:2 chroma has full height.
    for (int x = x0; x < x1; x += 2, dispX += 2 * stepX, dispY += 2 * stepY)
        *out++ = src[ptrdiff_t{place(y, dispY, limitY)} * pitch + place(x, dispX, limitX) / 2];
}
