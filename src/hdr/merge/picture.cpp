#include "hdr/merge/picture.h"

#include "hdr/merge/bands.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kRowsAtOnce = 8;

/// Bands begin at multiples of eight rows.
KmeBandRange bandOf(int band, int height) {
    const auto first = [=](int i) { return i == kHdrBands ? height : height * i / 64 * kRowsAtOnce; };
    return {band, first(band), first(band + 1), first(band)};
}

template <class L, class T>
SamplePlanes<T> planesIn(const Layout& layout, const Plane<uint8_t> (&planes)[4]) {
    SamplePlanes<T> all;
    all.first.luma = planes[0].data + layout.y.offset;
    all.lumaPitch = planes[0].pitch;
    const bool uFirst = layout.u.plane == layout.v.plane ? layout.u.offset < layout.v.offset
                                                         : layout.u.plane < layout.v.plane;
    const Samples kinds[] = {uFirst ? layout.u : layout.v, uFirst ? layout.v : layout.u};
    for (size_t k = 0; k < 2; ++k) {
        const Plane<uint8_t>& p = planes[kinds[k].plane];
        all.first.chroma[k] = p.data + kinds[k].offset;
        all.chromaPitch[k] = p.pitch;
    }
    return all;
}

/// Calls use(L) with what stands for a format.
template <class Use>
Status withLayout(const Layout* layout, const Use& use) {
    if (!layout || !layout->u || layout->u.shiftX != 1 || layout->u.shiftY > 1) return Status::unsupported;
    const bool shared = layout->u.shiftY != 0;
    if (layout->planes == 1) return layout->y.offset == 0 ? use(YUYV422()) : Status::unsupported;
    if (layout->planes == 2) return shared ? use(NV21NV12()) : use(LPI422H());
    return shared ? use(I420()) : use(I422H());
}

template <class L>
Status inputOf(const KmeExpContext& c, const Image* frames, const Layout& layout, MergeInput<L>& in,
               SamplePlanes<uint8_t>& reference) {
    const HdrRole order[] = {kDarkest, kBrightest, kReference};
    for (size_t k = 0; k < 3; ++k) {
        Plane<uint8_t> planes[4];
        TOV_TRY(planesOf(frames[c.frameOf(order[k])], planes));
        in.frames[k] = planesIn<L, const uint8_t>(layout, planes);
        if (order[k] == kReference) reference = planesIn<L, uint8_t>(layout, planes);
    }
    in.rect = {0, 0, c.frames.frameWidth, c.frames.frameHeight};
    in.height = c.frames.frameHeight;
    return Status::ok;
}

/// Weights of all frames add up to 256 everywhere.
void shareWeights(KmeExpContext& c) {
    const auto row = [&](HdrRole role, int y) {
        return c.atReducedSize(c.ghosts.deghostWeights[role]).row(y);
    };
    forEachRow(c.pool, c.reducedHeight(), [&](int y) {
        int16_t *const own = row(kReference, y), *const dark = row(kDarkest, y),
                       *const bright = row(kBrightest, y);
        for (int x = 0; x < c.reducedWidth(); ++x) {
            const int d = std::max<int>(dark[x], 0), b = std::max<int>(bright[x], 0);
            const int sum = std::max(std::max<int>(own[x], 0) + d + b, 1);
            dark[x] = static_cast<int16_t>(256 * d / sum);
            bright[x] = static_cast<int16_t>(256 * b / sum);
            own[x] = static_cast<int16_t>(256 - dark[x] - bright[x]);
        }
    });
}

template <class Merge>
Status inBands(const KmeExpContext& c, const Merge& merge) {
    std::array<Status, kHdrBands> results{};
    forBands(c.pool, kHdrBands, bands(kHdrBands), [&](int band, int, int) {
        results[static_cast<size_t>(band)] = merge(bandOf(band, c.frames.frameHeight));
    });
    for (Status s : results)
        if (s != Status::ok) return s;
    return Status::ok;
}

}  // namespace

void weighBlocks(KmeExpContext& c) {
    shareWeights(c);
    constexpr int kPixels = 4;
    const int width = c.reducedWidth(), height = c.reducedHeight();
    for (int row = 0; row < c.blocks.frameGridRows; ++row)
        for (int col = 0; col < c.blocks.frameGridCols; ++col) {
            const int x = clampTo((col - 1) * kPixels, 0, width - kPixels),
                      y = clampTo((row - 1) * kPixels, 0, height - kPixels);
            std::array<int, 3> sum{};
            for (size_t role = 0; role < 3; ++role)
                for (int i = 0; i < kPixels * kPixels; ++i)
                    sum[role] +=
                        c.ghosts.deghostWeights[role][int64_t{y + i / kPixels} * width + x + i % kPixels];
            const int all = std::max(sum[0] + sum[1] + sum[2], 1);
            const int64_t cell = int64_t{row} * c.blocks.frameGridCols + col;
            const int dark = 255 * sum[kDarkest] / all, bright = 255 * sum[kBrightest] / all;
            c.cells.weightGrids[kReference][cell] = static_cast<int16_t>(255 - dark - bright);
            c.cells.weightGrids[kDarkest][cell] = static_cast<int16_t>(dark);
            c.cells.weightGrids[kBrightest][cell] = static_cast<int16_t>(bright);
        }
}

Status mergePicture(KmeExpContext& c, const Image* frames, KmeProgressCallback callback, void* userData) {
    const Layout* const layout = layoutOf(c.frames.frameFormat);
    shareWeights(c);
    return withLayout(layout, [&]<class L>(L) {
        MergeInput<L> in;
        SamplePlanes<uint8_t> reference;
        TOV_TRY(inputOf(c, frames, *layout, in, reference));
        return inBands(c, [&](const KmeBandRange& band) {
            // Levels in every layout: a frame gives the same picture whatever its format.
            return mergeTone<L, true>(band, c, in, reference, {callback, userData}, 75, {2});
        });
    });
}

}  // namespace tov
