// Frames enlarged by scales that needn't be the same in both directions.
#include <algorithm>
#include <array>
#include <cmath>

#include "base/buf.h"
#include "base/numeric.h"
#include "hdr/images/image_record.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/toolkit/hdr_images.h"

namespace tov {
namespace {

/// The four samples around a position, and how much each counts.
struct Taps {
    // Indexes are clamped to the image, so samples at its edges repeat.
    std::array<int32_t, 4> at;
    std::array<float, 4> weight;
    // Used when lumaAt falls back to linear blending.
    int32_t fraction;  ///< between the middle two, in 1/256

    // Position i of the output lies at i / scale + origin in the source. With i 5, scale 2 and
    // origin 10 that is 12.5, so the samples are 11 to 14, their weights -0.0625, 0.5625, 0.5625
    // and -0.0625, and the fraction 128. Weights use the unclamped positions, so they still add up
    // to 1 at the edges.
    Taps(int i, float scale, int origin, int size) {
        const float place = std::clamp(static_cast<float>(i) / scale + static_cast<float>(origin), 0.0f,
                                       static_cast<float>(size - 1));
        const int first = static_cast<int>(place) - 1;
        for (int k = 0; k < 4; ++k) {
            at[static_cast<size_t>(k)] = std::clamp(first + k, 0, size - 1);
            weight[static_cast<size_t>(k)] = BiCubicPoly(place - static_cast<float>(first + k));
        }
        fraction = static_cast<int>(256 * (place - static_cast<float>(first + 1)) + 0.5f);
    }
};

/// Where the curve overshoots black or white, between the middle four pixels instead.
uint8_t lumaAt(Plane<const uint8_t> luma, const Taps& x, const Taps& y) {
    float sum = 0;
    for (size_t j = 0; j < 4; ++j)
        for (size_t i = 0; i < 4; ++i)
            sum += y.weight[j] * x.weight[i] * static_cast<float>(luma.at(x.at[i], y.at[j]));
    // Results of 0 and 255 take the fallback too, since they may have been cut off. It can't leave
    // the range of the four pixels it blends.
    if (const int value = truncSat<int>(sum); value > 0 && value < 255) return static_cast<uint8_t>(value);
    const auto down = [&](int column) {
        const int upper = luma.at(column, y.at[1]), lower = luma.at(column, y.at[2]);
        return 256 * upper + y.fraction * (lower - upper);
    };
    // Each direction multiplies by 256, so the sum carries a factor of 65536, which the shift by
    // 16 removes.
    const int left = down(x.at[1]), right = down(x.at[2]);
    return static_cast<uint8_t>((256 * left + x.fraction * (right - left)) >> 16);
}

ChromaPair chromaAt(Plane<const ChromaPair> chroma, int x, int y) {
    // At the right and bottom edges the last pair is repeated, so the sum always has four parts.
    const int next = std::min(x + 1, chroma.width - 1), below = std::min(y + 1, chroma.height - 1);
    const ChromaPair a = chroma.at(x, y), b = chroma.at(next, y), c = chroma.at(x, below),
                     d = chroma.at(next, below);
    return {static_cast<uint8_t>((a.v + b.v + c.v + d.v) >> 2),
            static_cast<uint8_t>((a.u + b.u + c.u + d.u) >> 2)};
}

// Holds references alone, so it must not outlive the call of `zoom` that fills it. The bands share
// it and just read from it.
struct Zoom {
    const __tag_PXFR_OFFSCREEN &source, &out;
    const Buf<Taps>& columns;
    float scaleY;
    int top;
};

/// Rows `first` to `end` - 1.
void BiCubicInter2(const Zoom& z, int first, int end) {
    const Plane<const uint8_t> luma = lumaPlane(z.source);
    const Plane<const ChromaPair> chroma = chromaPlane(z.source);
    const Plane<uint8_t> outLuma = lumaPlane(z.out);
    const Plane<ChromaPair> outChroma = chromaPlane(z.out);
    for (int y = first; y < end; ++y) {
        const Taps rows(y, z.scaleY, z.top, luma.height);
        for (int x = 0; x < outLuma.width; ++x) outLuma.at(x, y) = lumaAt(luma, z.columns[x], rows);
        // Only even rows write chroma, so a chroma row belongs to one band even when bands meet at
        // an odd row.
        if (y % 2 || y / 2 >= outChroma.height || chroma.width < 1 || chroma.height < 1) continue;
        // The upper middle luma sample, halved, names the chroma row: 13 gives 6. The cap covers
        // sources whose chroma is shorter than half their luma rounded up.
        const int row = std::min(rows.at[1] / 2, chroma.height - 1);
        for (int x = 0; x < outChroma.width; ++x)
            outChroma.at(x, y / 2) =
                chromaAt(chroma, std::min(z.columns[2 * x].at[1] / 2, chroma.width - 1), row);
    }
}

Status zoom(const __tag_PXFR_OFFSCREEN& source, const __tag_PXFR_OFFSCREEN& out, const __tag_rect& part,
            float scaleX, float scaleY) {
    // Columns are the same for every row, so their taps are worked out once, before the bands
    // start.
    const auto columns = Buf<Taps>::alloc(out.width);
    if (!columns) return Status::noMemory;
    QcvParallelPool* const pool = qcvParallelInit(WorkMemory::current(), 8);
    if (!pool) return Status::noMemory;
    for (int x = 0; x < out.width; ++x) columns[x] = Taps(x, scaleX, part.left, source.width);
    const Zoom z = {source, out, columns, scaleY, part.top};
    forBands(pool, out.height, evenBands(8), [&](int first, int end, int) { BiCubicInter2(z, first, end); });
    // Has to follow forBands, which runs on this pool.
    qcvParallelUninit(pool);
    return Status::ok;
}

}  // namespace
}  // namespace tov

using namespace tov;

// The cubic convolution kernel: 1 at distance 0, 0 at 1 and from 2 on, slightly negative between
// those. Distance 0.5 gives 0.5625 and 1.5 gives -0.0625.
float BiCubicPoly(float distance) {
    const double d = std::fabs(distance);
    if (d <= 1) return static_cast<float>(1.5 * d * d * d - 2.5 * d * d + 1);
    return d < 2 ? static_cast<float>(-0.5 * d * d * d + 2.5 * d * d - 4 * d + 2) : 0;
}

int32_t BicubicImageResizeBasedRect(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* source,
                                    const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* part,
                                    float scaleX, float scaleY) {
    Plane<uint8_t> planes[4];
    // Scales are tested by negation so that NaN is refused along with zero and negative values.
    if (!source || !destination || !(scaleX > 0) || !(scaleY > 0)) return TOV_INVALID;
    if (source->format != TOV_NV21 || destination->format != TOV_NV21) return TOV_UNSUPPORTED;
    // Called for its checks; the planes it fills in aren't used afterwards.
    for (const auto* image : {source, destination})
        if (const Status s = planesOf(*image, planes); s != Status::ok) return code(s);
    // A part that reaches outside the source is refused, not clipped.
    const __tag_rect r = part ? *part : __tag_rect{0, 0, source->width, source->height};
    if (r.left < 0 || r.top < 0 || r.right > source->width || r.bottom > source->height ||
        r.left >= r.right || r.top >= r.bottom)
        return TOV_INVALID;
    // When part and destination have the same size, the pixels are copied unchanged and the scales
    // have no effect.
    if (r.right - r.left == destination->width && r.bottom - r.top == destination->height) {
        __tag_PXFR_OFFSCREEN out = *destination;
        return KME_CopyImageROIOddRect_AOD(&out, nullptr, source, &r);
    }
    // Must stay alive during `zoom`, which takes the memory for its pool from
    // WorkMemory::current().
    const WorkMemory callers(memory);
    return code(zoom(*source, *destination, r, scaleX, scaleY));
}
