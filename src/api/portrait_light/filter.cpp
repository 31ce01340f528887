// The exported portrait filter: prepares the mask and lets every row band be graded.
#include <algorithm>
#include <new>

#include "api/portrait_light/grade.h"
#include "base/numeric.h"
#include "engine/mat/image_desc.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/bitmap.h"
#include "tovalin/portrait_light.h"
#include "tovalin/resize.h"

using tov::Buf;
using tov::Plane;

struct PortraitFilter {
    PlatMemHandle memory = nullptr;
    QcvParallelPool* pool = nullptr;
    bool video = false;
    tov::LookTable look;
    float intensity = 0;
    bool hasFaces = false;
    __tag_PXFR_OFFSCREEN mask{};
};

namespace {

using Image = __tag_PXFR_OFFSCREEN;
using Resize = decltype(&qcvResizeSingleComponentBilinear);

int32_t resize(Resize how, PlatMemHandle memory, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    const int32_t scratchBytes = 10 * dst.width;
    const auto scratch = Buf<uint8_t>::alloc(scratchBytes, memory);
    if (!scratch) return TOV_NO_MEMORY;
    return how(scratch.data(), scratchBytes, src.data, src.width, src.height, static_cast<int32_t>(src.pitch),
               dst.data, dst.width, dst.height, static_cast<int32_t>(dst.pitch));
}

int32_t softenAndFit(const PortraitFilter& f, Plane<uint8_t> weights) {
    constexpr int32_t kKernel = 10;
    const Plane<uint8_t> mask = tov::lumaPlane(f.mask);
    const auto pitch = static_cast<int32_t>(mask.pitch);
    if (const int32_t status = Utils_GaussianBlur(f.memory, f.pool, mask.data, mask.width, mask.height, pitch,
                                                  mask.data, pitch, kKernel, nullptr, 0))
        return status;
    return resize(qcvResizeSingleComponentBilinear, f.memory, mask, weights);
}

/// The quick way: everything happens at a few hundred pixels, and the mask stays as it is.
int32_t fitAndSoften(const PortraitFilter& f, Plane<uint8_t> weights) {
    constexpr int32_t kSide = 240, kRadius = 8;
    int32_t width, height;
    Utils_getFitInSize(f.mask.width, f.mask.height, kSide, kSide, &width, &height);
    const int64_t size = int64_t{width} * height;
    const auto pixels = Buf<uint8_t>::alloc(2 * size, f.memory);
    if (!pixels) return TOV_NO_MEMORY;
    const Plane<uint8_t> small{pixels.data(), width, height, width},
        soft{pixels.data() + size, width, height, width};
    if (const int32_t status =
            resize(qcvResizeSingleComponentNearest, f.memory, tov::lumaPlane(f.mask), small))
        return status;
    if (const int32_t status =
            Utils_BoxBlur_C1(f.memory, f.pool, small.data, width, height, width, soft.data, width, kRadius))
        return status;
    return resize(qcvResizeSingleComponentNearest, f.memory, soft, weights);
}

int32_t prepareWeights(const PortraitFilter& f, Plane<uint8_t> weights) {
    if (!f.hasFaces) {
        std::fill_n(weights.data, int64_t{weights.width} * weights.height, uint8_t{255});
        return TOV_OK;
    }
    if (!f.mask.planes[0] || f.mask.width < 1 || f.mask.height < 1) return TOV_INVALID;
    return f.video ? fitAndSoften(f, weights) : softenAndFit(f, weights);
}

}  // namespace

int32_t PortraitFilter_Init(PlatMemHandle memory, int32_t look, int32_t video, int32_t, int32_t, int32_t,
                            int32_t, PortraitFilter** filter) {
    if (!filter) return TOV_INVALID;
    auto* const f = new (std::nothrow) PortraitFilter;
    if (!f) return TOV_NO_MEMORY;
    f->memory = memory;
    f->video = video == 1;
    f->pool = qcvParallelInit(memory, static_cast<uint32_t>(getThreadsCnt()));
    if (!f->pool || f->look.build(look, memory) != tov::Status::ok) {
        PortraitFilter_Uninit(f);
        return TOV_NO_MEMORY;
    }
    *filter = f;
    return TOV_OK;
}

void PortraitFilter_Uninit(PortraitFilter* filter) {
    if (filter) qcvParallelUninit(filter->pool);
    delete filter;
}

void PortraitFilter_SetIntensity(PortraitFilter* filter, float intensity) {
    if (filter) filter->intensity = intensity > 0 ? std::min(intensity, 1.0f) : 0.0f;
}

void PortraitFilter_SetMask(PortraitFilter* filter, const Image* mask) {
    if (filter) filter->mask = mask ? *mask : Image{};
}

void PortraitFilter_SetFaceFocus(PortraitFilter* filter, int64_t hasFaces, __tag_point) {
    if (filter) filter->hasFaces = hasFaces != 0;
}

int32_t PortraitFilter_Process(PortraitFilter* filter, const Image* image) {
    if (!filter || !image) return TOV_INVALID;
    if (image->format != TOV_NV21 && image->format != TOV_NV12) return TOV_UNSUPPORTED;
    if (!image->planes[0] || !image->planes[1]) return TOV_INVALID;
    const tov::YuvImage yuv{tov::lumaPlane(*image), tov::chromaPlane(*image), image->format == TOV_NV12};
    if (yuv.chroma.width < 1 || yuv.chroma.height < 1) return TOV_OK;

    const auto buffer = Buf<uint8_t>::alloc(int64_t{yuv.chroma.width} * yuv.chroma.height, filter->memory);
    if (!buffer) return TOV_NO_MEMORY;
    const Plane<uint8_t> weights = buffer.plane(yuv.chroma.width, yuv.chroma.height);
    if (const int32_t status = prepareWeights(*filter, weights)) return status;
    (filter->video ? tov::PortraitLightFilterOperating_video : tov::PortraitLightFilterOperating)(
        filter->pool, yuv, weights, filter->intensity, filter->look);
    return TOV_OK;
}

int32_t PortraitLight_SetMTMinMax(PortraitFilter* filter, const Image* source, const Image* destination,
                                  int32_t mode, int32_t* minimum, int32_t* maximum) {
    if (!filter || !source || !source->planes[0] || !minimum || !maximum) return TOV_INVALID;
    const Plane<const uint8_t> src = tov::lumaPlane(*source);
    if (mode == 0) {
        int low[8], high[8];
        std::fill_n(low, 8, *minimum);
        std::fill_n(high, 8, *maximum);
        tov::forBands(filter->pool, src.height, tov::bands(8), [&](int first, int end, int band) {
            for (int y = first; y < end; ++y) {
                for (int x = 0; x < src.width; ++x) {
                    low[band] = std::min<int>(low[band], src.at(x, y));
                    high[band] = std::max<int>(high[band], src.at(x, y));
                }
            }
        });
        *minimum = *std::min_element(low, low + 8);
        *maximum = *std::max_element(high, high + 8);
        return TOV_OK;
    }
    if (!destination || !destination->planes[0] || destination->width != source->width ||
        destination->height != source->height)
        return TOV_INVALID;
    const int64_t low = *minimum, factor = tov::div0(int64_t{255 + 1} << 14, *maximum - low);
    uint8_t table[256];
    for (int v = 0; v < 256; ++v)
        table[v] = static_cast<uint8_t>(tov::clampTo<int64_t>((v - low) * factor >> 14, 0, 255));
    const Plane<uint8_t> dst = tov::lumaPlane(*destination);
    tov::forBands(filter->pool, src.height, tov::bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y)
            std::transform(src.row(y), src.row(y) + src.width, dst.row(y),
                           [&](uint8_t v) { return table[v]; });
    });
    return TOV_OK;
}
