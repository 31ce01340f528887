#include "hdr/frames/plane_tools.h"

#include <algorithm>
#include <type_traits>

#include "base/independent.h"
#include "base/order.h"
#include "base/vec.h"
#include "mat/box_sums.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

/// Gives every pixel rule(own, sum, scaled), where `sum` is that of the window around it and `scaled` its
/// mean in 1/2^16, by a rounded reciprocal.
template <class T, class Rule>
Status boxBlur(QcvParallelPool* pool, Plane<T> plane, int radius, const Rule& rule) {
    // Products of larger samples don't fit in 32 bits.
    using Scaled = std::conditional_t<sizeof(T) == 1, int32_t, int64_t>;
    if (radius < 0) return Status::invalid;
    if (plane.width < 1 || plane.height < 1) return Status::ok;
    const Buf<T> copy = Buf<T>::alloc(int64_t{plane.width} * plane.height);
    if (!copy) return Status::noMemory;
    const Plane<T> src = copy.plane(plane.width, plane.height);
    copyPlane(plane, src);
    const int64_t area = (2 * int64_t{radius} + 1) * (2 * int64_t{radius} + 1);
    const auto reciprocal = static_cast<int32_t>((area + 131072) / (2 * area));
    return forBoxSums<1>(pool, Plane<const T>(src), radius,
                         [&](int y, const uint32_t* low, const uint32_t* high) {
                             T* const out = plane.row(y);
                             for (int x = 0; x < plane.width; ++x) {
                                 const auto sum = static_cast<int32_t>(high[x] - low[x]);
                                 out[x] = static_cast<T>(rule(out[x], sum, Scaled{sum} * reciprocal));
                             }
                         });
}

/// The rounded reciprocal takes the largest means beyond the type.
int64_t mean16(int64_t scaled) { return std::min<int64_t>((scaled + 32768) >> 16, INT16_MAX); }

constexpr int kLanes = 32;

/// Steps that go on by `by`, at most 255.
constexpr uint8_t further(uint8_t steps, int by) {
    return static_cast<uint8_t>(lower(steps, static_cast<uint8_t>(255 - by)) + by);
}

/// Lowers what stands at `to` to what stands at `from`, `by` pixels away, and the way there.
void reach(uint8_t* to, const uint8_t* from, int by) {
    const auto limit = splat<u8x32>(255 - by), way = splat<u8x32>(by);
    store(to, vmin(load<u8x32>(to), vmin(load<u8x32>(from), limit) + way));
}

/// The same for all of a row from the pixels to the left, and then from those to the right. Each side is
/// walked so that nothing is read that has been written.
void reachAside(uint8_t* row, int width, int by) {
    int x = width;
    for (; x - kLanes >= by; x -= kLanes) reach(row + x - kLanes, row + x - kLanes - by, by);
    while (--x >= by) row[x] = lower(row[x], further(row[x - by], by));
    for (x = 0; x + kLanes + by <= width; x += kLanes) reach(row + x, row + x + by, by);
    for (; x + by < width; ++x) row[x] = lower(row[x], further(row[x + by], by));
}

/// Replaces every pixel by the steps to the nearest pixel whose being set equals `goal`: right up to `n`, and
/// more than `n` for what lies farther. Along rows first, in strides of 1, 2, 4 and so on, which add up to
/// every number; then along columns, a row at a time.
void measureSteps(Plane<uint8_t> plane, bool goal, int n) {
    const int width = plane.width, height = plane.height;
    for (int y = 0; y < height; ++y) {
        uint8_t* const row = plane.row(y);
        for (int x = 0; x < width; ++x) row[x] = (row[x] != 0) == goal ? 0 : 255;
        // Everything is clear outside.
        for (int x = 0; !goal && x < std::min(width, n); ++x) {
            const auto steps = static_cast<uint8_t>(x + 1);
            row[x] = lower(row[x], steps);
            row[width - 1 - x] = lower(row[width - 1 - x], steps);
        }
        for (int by = 1; by <= n; by *= 2) reachAside(row, width, by);
    }
    const auto reachRow = [=](int y, int from) {
        uint8_t* const row = plane.row(y);
        const uint8_t* const beside = plane.row(from);
        TOV_INDEPENDENT
        for (int x = 0; x < width; ++x) row[x] = lower(row[x], further(beside[x], 1));
    };
    const auto reachOutside = [=](int y) {
        uint8_t* const row = plane.row(y);
        for (int x = 0; !goal && x < width; ++x) row[x] = lower(row[x], 1);
    };
    if (height < 1) return;
    reachOutside(0);
    for (int y = 1; y < height; ++y) reachRow(y, y - 1);
    reachOutside(height - 1);
    for (int y = height - 1; y-- > 0;) reachRow(y, y + 1);
}

template <class Keep>
void binarize(Plane<uint8_t> plane, const Keep& keep) {
    for (int y = 0; y < plane.height; ++y) {
        uint8_t* const row = plane.row(y);
        for (int x = 0; x < plane.width; ++x) row[x] = keep(row[x]) ? 255 : 0;
    }
}

}  // namespace

Status KME_BoxBlur_Byte(QcvParallelPool* pool, Plane<uint8_t> plane, int radius, BoxGain gain) {
    const auto mean = [](int scaled) { return std::min((scaled + 32768) >> 16, 255); };
    switch (gain) {
        case BoxGain::mean:
            return boxBlur(pool, plane, radius, [=](int, int, int scaled) { return mean(scaled); });
        case BoxGain::twice:
            return boxBlur(pool, plane, radius,
                           [](int, int, int scaled) { return std::min((scaled + 16384) >> 15, 255); });
        case BoxGain::raise:
            return boxBlur(pool, plane, radius,
                           [=](int own, int, int scaled) { return std::max(own, mean(scaled)); });
    }
    return Status::invalid;
}

Status KME_BoxBlur_Int8(QcvParallelPool* pool, Plane<int8_t> plane, int radius) {
    const int64_t area = (2 * int64_t{radius} + 1) * (2 * int64_t{radius} + 1);
    return boxBlur(pool, plane, radius, [=](int, int sum, int) { return sum / area; });
}

Status KME_BoxBlur_Int16(QcvParallelPool* pool, Plane<int16_t> plane, int radius, BoxGain gain) {
    if (gain == BoxGain::twice)
        return boxBlur(pool, plane, radius, [](int, int, int64_t scaled) {
            return std::min<int64_t>((scaled + 16384) >> 15, 256);
        });
    return boxBlur(pool, plane, radius, [](int, int, int64_t scaled) { return mean16(scaled); });
}

void KME_Dilate_N(Plane<uint8_t> plane, int n) {
    if (n < 1 || n > 253) return;
    measureSteps(plane, true, n);
    binarize(plane, [n](int steps) { return steps <= n; });
}

void KME_Erode_N(Plane<uint8_t> plane, int n) {
    if (n < 1 || n > 253) return;
    measureSteps(plane, false, n);
    binarize(plane, [n](int steps) { return steps > n; });
}

}  // namespace tov

using namespace tov;

namespace {

/// Negative values are marks: they stay, but count in their neighbours' means.
constexpr auto kMeanUnlessMarked = [](auto own, int, auto scaled) {
    return own < 0 ? own : static_cast<decltype(own)>((scaled + 32768) >> 16);
};

}  // namespace

int32_t KME_BoxBlur_Byte(PlatMemHandle memory, uint8_t* plane, int32_t width, int32_t height, int32_t pitch,
                         int32_t radius, uint32_t mode) {
    const WorkMemory callers(memory);
    if (mode > 3) return TOV_OK;
    const BoxGain gain = mode == 2 ? BoxGain::twice : mode == 3 ? BoxGain::raise : BoxGain::mean;
    return code(tov::KME_BoxBlur_Byte(nullptr, planeOf(plane, width, height, pitch), radius, gain));
}

int32_t KME_BoxBlur_Int8(PlatMemHandle memory, int8_t* data, int32_t width, int32_t height, int32_t pitch,
                         int32_t radius, uint32_t mode) {
    const WorkMemory callers(memory);
    const Plane<int8_t> plane = planeOf(data, width, height, pitch);
    if (mode == 0) return code(boxBlur(nullptr, plane, radius, kMeanUnlessMarked));
    if (mode == 1) return code(tov::KME_BoxBlur_Int8(nullptr, plane, radius));
    if (mode > 2) return TOV_OK;
    return code(boxBlur(nullptr, plane, radius,
                        [](int, int, int scaled) { return std::min((scaled + 32768) >> 15, 255); }));
}

int32_t KME_BoxBlur_Int16(PlatMemHandle memory, int16_t* data, int32_t width, int32_t height, int32_t pitch,
                          int32_t radius, uint32_t mode) {
    const WorkMemory callers(memory);
    const Plane<int16_t> plane = planeOf(data, width, height, pitch);
    if (mode == 0)
        return code(boxBlur(nullptr, plane, radius,
                            [](int own, int, int64_t scaled) { return own < 0 ? own : mean16(scaled); }));
    if (mode > 2) return TOV_OK;
    return code(tov::KME_BoxBlur_Int16(nullptr, plane, radius, mode == 2 ? BoxGain::twice : BoxGain::mean));
}

int32_t KME_BoxBlur_Int32(PlatMemHandle memory, int32_t* data, int32_t width, int32_t height, int32_t pitch,
                          int32_t radius, uint32_t mode) {
    const WorkMemory callers(memory);
    const Plane<int32_t> plane = planeOf(data, width, height, pitch);
    if (mode == 0) return code(boxBlur(nullptr, plane, radius, kMeanUnlessMarked));
    return code(
        boxBlur(nullptr, plane, radius, [](int, int, int64_t scaled) { return (scaled + 32768) >> 16; }));
}

void KME_Erode_N(uint8_t* mask, int32_t pitch, int32_t width, int32_t height, int32_t n) {
    tov::KME_Erode_N({mask, width, height, pitch}, n);
}
void KME_Dilate_N(uint8_t* mask, int32_t pitch, int32_t width, int32_t height, int32_t n) {
    tov::KME_Dilate_N({mask, width, height, pitch}, n);
}
