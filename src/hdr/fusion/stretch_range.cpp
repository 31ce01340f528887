#include <algorithm>
#include <array>

#include "base/buf.h"
#include "base/numeric.h"
#include "hdr/fusion/luma_steps.h"
#include "mat/map_pixels.h"

namespace tov {
namespace {

constexpr int kTop = 4095;  ///< of the stretched range

struct Range {
    int low, high;
};

/// The share of pixels that may lie outside the range, as a divisor: about as many as the frame lost there.
int spared(int64_t pixels, int64_t lost, int least) {
    return lost == 0 ? 2000 : static_cast<int>(clampTo<int64_t>(pixels / lost, least, 2000));
}

/// The first bin, from either end, up to which more than `limit` pixels lie.
int findEdge(const Buf<uint32_t>& histogram, bool fromTop, int64_t limit) {
    const int64_t last = histogram.size() - 1;
    int64_t sum = 0;
    for (int64_t n = 0; n <= last; ++n) {
        const int64_t bin = fromTop ? last - n : n;
        sum += histogram[bin];
        if (sum > limit) return static_cast<int>(bin);
    }
    return 0;
}

/// The lowest and highest value, where `mask` is set or everywhere; `none` where it never is.
Range extremes(Plane<const int16_t> luma, const ImageMat* mask, Range none) {
    Range r = none;
    for (int y = 0; y < luma.height; ++y) {
        const int16_t* const row = luma.row(y);
        for (int x = 0; x < luma.width; ++x) {
            if (mask && mask->row(y)[x] == 0) continue;
            r.low = std::min<int>(r.low, row[x]);
            r.high = std::max<int>(r.high, row[x]);
        }
    }
    return r;
}

int stretch(int v, Range r, int top) {
    return r.high == r.low ? 0 : (clampTo(v, r.low, r.high) - r.low) * top / (r.high - r.low);
}

/// The fused level below which as many pixels lie as below the middle of the bright frame.
int findMiddle(const HdrFrames& run, const HdrFusion& fusion) {
    std::array<uint32_t, kTop + 1> histogram{};
    const Plane<const int16_t> luma = fusion.fusedLuma16.plane<int16_t>();
    for (int y = 0; y < luma.height; ++y)
        for (int x = 0; x < luma.width; ++x) ++histogram[static_cast<size_t>(luma.at(x, y))];
    int64_t below = 0, sum = 0;
    for (size_t i = 0; i < 128; ++i) below += run.frames[run.bright].histogram[i];
    for (size_t i = 0; i < histogram.size(); ++i) {
        sum += histogram[i];
        if (sum > below) return static_cast<int>(i);
    }
    return 2048;
}

void centreMiddle(const HdrFrames& run, HdrFusion& fusion) {
    const int middle = findMiddle(run, fusion);
    const Plane<int16_t> luma = fusion.fusedLuma16.plane<int16_t>();
    mapPixels(run.pool, luma, luma, [=](int v) {
        if (middle == 0 || middle == kTop) return v >> 2;
        const int bent = v < middle ? 2048 * v / middle : 2048 + (v - middle) * 2047 / (kTop - middle);
        return bent >> 2;
    });
}

}  // namespace

Status hdrStretchRange(const HdrFrames& run, const HdrPeople& people, HdrFusion& fusion) {
    const auto &bright = run.brightFrame().histogram, &dark = run.darkFrame().histogram;
    const Plane<int16_t> luma = fusion.fusedLuma16.plane<int16_t>();
    const int64_t pixels = fusion.fusedLuma16.total();
    int64_t white = 0, black = 0;
    for (size_t i = 252; i < 256; ++i) white += dark[i];
    for (size_t i = 0; i < 8; ++i) black += bright[i];

    const Range all = extremes(luma, nullptr, {65536, 0});
    const Buf<uint32_t> histogram = Buf<uint32_t>::zeroed(all.high - all.low + 1);
    if (!histogram) return Status::noMemory;
    for (int y = 0; y < luma.height; ++y)
        for (int x = 0; x < luma.width; ++x) ++histogram[luma.at(x, y) - all.low];
    const Range range = {all.low + findEdge(histogram, false, pixels / spared(pixels, black, 100)),
                         all.low + findEdge(histogram, true, pixels / spared(pixels, white, 200))};
    // People keep an eighth of room above their brightest spot.
    const Range faces = extremes(luma, &people.portraitMask, {4096, 0});
    const Range wide = {std::min(range.low, faces.low),
                        std::min(std::max(8 * faces.high / 7, range.high), all.high)};
    const int top = std::min(all.high, kTop);
    mapPixels(run.pool, luma, luma, people.portraitMask.plane(), [=](int v, int person) {
        return (person * stretch(v, wide, top) + (255 - person) * stretch(v, range, top)) / 255;
    });
    centreMiddle(run, fusion);
    return Status::ok;
}

}  // namespace tov
