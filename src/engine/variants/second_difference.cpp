/*
 * Answers to dark lines on a brighter ground by correlating the picture with sparse 1, -2, 1
 * kernels in four directions. For each direction the kernel is rebuilt in one shared buffer,
 * convolveU8Int writes its clamped answer to a scratch plane, and dst keeps the larger of that and
 * the earlier ones. Pixels 50, 10, 50 give 80, while 10, 50, 10 give -80, which is clamped to 0.
 */
#include "engine/variants/second_difference.h"

#include <algorithm>
#include <cstring>

#include "base/buf.h"

namespace tov {

void convolveU8Int(Plane<const uint8_t> src, Plane<const int32_t> kernel, Plane<uint8_t> dst) {
    const int left = kernel.width / 2, top = kernel.height / 2;
    for (int y = 0; y < src.height; ++y) {
        std::memcpy(dst.row(y), src.row(y), static_cast<size_t>(src.width));
        if (y < top || y >= src.height - top) continue;
        for (int x = left; x < src.width - left; ++x) {
            int64_t sum = 0;
            for (int j = 0; j < kernel.height; ++j) {
                for (int i = 0; i < kernel.width; ++i) {
                    // Most taps of a diagonal kernel are 0: with step 5 it has 121, of which 3 are
                    // set.
                    if (const int32_t k = kernel.at(i, j))
                        sum += int64_t{k} * src.at(x - left + i, y - top + j);
                }
            }
            dst.at(x, y) = static_cast<uint8_t>(std::clamp<int64_t>(sum, 0, 255));
        }
    }
}

Status secondDiffMaxResponse(Plane<const uint8_t> src, int step, Plane<uint8_t> dst) {
    if (step < 1 || step > 1000) return Status::invalid;
    const int side = 2 * step + 1;
    const Buf<int32_t> taps = Buf<int32_t>::alloc(int64_t{side} * side);
    const Buf<uint8_t> memory = Buf<uint8_t>::alloc(int64_t{src.width} * src.height);
    if (!taps || !memory) return Status::noMemory;
    const Plane<uint8_t> response = memory.plane(src.width, src.height);
    for (int y = 0; y < dst.height; ++y) std::fill_n(dst.row(y), dst.width, uint8_t{0});
    constexpr struct { int dx, dy; } directions[] = {{1, 0}, {0, 1}, {1, 1}, {-1, 1}};
    for (const auto& d : directions) {
        const Plane<int32_t> kernel = taps.plane(d.dx ? side : 1, d.dy ? side : 1);
        // The kernels of all directions share this memory, so the taps of the direction before
        // must go.
        std::fill(taps.begin(), taps.end(), 0);
        for (int i = -1; i <= 1; ++i) {
            // With step 2 and direction (-1, 1) the taps land at (4, 0), (2, 2) and (0, 4).
            kernel.at(kernel.width / 2 + i * step * d.dx, kernel.height / 2 + i * step * d.dy) = i ? 1 : -2;
        }
        convolveU8Int(src, kernel, response);
        for (int y = 0; y < dst.height; ++y) {
            for (int x = 0; x < dst.width; ++x) dst.at(x, y) = std::max(dst.at(x, y), response.at(x, y));
        }
    }
    return Status::ok;
}

}  // namespace tov
