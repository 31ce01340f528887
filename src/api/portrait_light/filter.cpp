// The exported portrait filter: prepares the mask and lets every row band be graded.
#include <algorithm>
#include <new>

#include "api/portrait_light/filter.h"
#include "api/portrait_light/grade.h"
#include "base/numeric.h"
#include "imgproc/parallel/bands.h"
#include "mat/image_desc.h"
#include "platform/log.h"
#include "tovalin/portrait_light.h"
#include "tovalin/toolkit/bitmap.h"
#include "tovalin/toolkit/resize.h"

using tov::Buf;
using tov::Plane;
using tov::Status;

// Holds what the setters store between calls; the work itself happens in gradePortrait. It owns
// the pool and the look, but not the pixels of the mask.
struct PortraitFilter {
    PlatMemHandle memory = nullptr;
    QcvParallelPool* pool = nullptr;
    // Fixed when the filter is made. It chooses both the way the mask is softened and the function
    // that grades.
    bool video = false;
    tov::LookTable look;
    float intensity = 0;
    // While this is false the mask isn't read, and every weight is 255.
    bool hasFaces = false;
    // A view of the caller's pixels, which must stay valid until the picture is graded. Unless the
    // filter is for video, they must also be writable.
    __tag_PXFR_OFFSCREEN mask{};
};

namespace {

using Image = __tag_PXFR_OFFSCREEN;
using Resize = decltype(&qcvResizeSingleComponentBilinear);

/// The blurs and resizes have numbers of their own. All that can go wrong with the arguments here is memory.
Status statusOf(int32_t result) { return result == 0 ? Status::ok : Status::noMemory; }

Status resize(Resize how, PlatMemHandle memory, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    // Ten bytes for each column of the destination. The size is passed along with the memory.
    const int32_t scratchBytes = 10 * dst.width;
    const auto scratch = Buf<uint8_t>::alloc(scratchBytes, memory);
    if (!scratch) return Status::noMemory;
    return statusOf(how(scratch.data(), scratchBytes, src.data, src.width, src.height,
                        static_cast<int32_t>(src.pitch), dst.data, dst.width, dst.height,
                        static_cast<int32_t>(dst.pitch)));
}

Status softenAndFit(const PortraitFilter& f, Plane<uint8_t> weights) {
    // A window's width, not a radius: Utils_GaussianBlur makes it 11 pixels in each of its passes.
    constexpr int32_t kKernel = 10;
    const Plane<uint8_t> mask = tov::lumaPlane(f.mask);
    const auto pitch = static_cast<int32_t>(mask.pitch);
    // Source and destination are the same, so this changes the caller's mask. Grading again with
    // that mask softens it once more.
    TOV_TRY(statusOf(Utils_GaussianBlur(f.memory, f.pool, mask.data, mask.width, mask.height, pitch,
                                        mask.data, pitch, kKernel, nullptr, 0)));
    return resize(qcvResizeSingleComponentBilinear, f.memory, mask, weights);
}

/// The quick way: everything happens at a few hundred pixels, and the mask stays as it is.
Status fitAndSoften(const PortraitFilter& f, Plane<uint8_t> weights) {
    // The radius counts pixels of the small copy. If the mask shrinks to a quarter of its width, 8
    // pixels there reach as far as 32 in the mask.
    constexpr int32_t kSide = 240, kRadius = 8;
    int32_t width, height;
    Utils_getFitInSize(f.mask.width, f.mask.height, kSide, kSide, &width, &height);
    const int64_t size = int64_t{width} * height;
    // One block holds both small images, one after the other and without gaps between rows. The
    // blur reads the first and writes the second.
    const auto pixels = Buf<uint8_t>::alloc(2 * size, f.memory);
    if (!pixels) return Status::noMemory;
    const Plane<uint8_t> small{pixels.data(), width, height, width},
        soft{pixels.data() + size, width, height, width};
    // Shrinking comes before the blur, so the cost of the blur depends on the small size and not
    // on that of the mask.
    TOV_TRY(resize(qcvResizeSingleComponentNearest, f.memory, tov::lumaPlane(f.mask), small));
    TOV_TRY(statusOf(
        Utils_BoxBlur_C1(f.memory, f.pool, small.data, width, height, width, soft.data, width, kRadius)));
    return resize(qcvResizeSingleComponentNearest, f.memory, soft, weights);
}

Status prepareWeights(const PortraitFilter& f, Plane<uint8_t> weights) {
    if (!f.hasFaces) {
        // Fills the plane as one run of bytes, which is right only if its rows have no gaps.
        // gradePortrait allocates exactly width * height bytes for it.
        std::fill_n(weights.data, int64_t{weights.width} * weights.height, uint8_t{255});
        return Status::ok;
    }
    // Faces without a mask are an error and don't fall back to the whole picture. Callers have to
    // set the mask and the flag to match.
    if (!f.mask.planes[0] || f.mask.width < 1 || f.mask.height < 1) return Status::invalid;
    return f.video ? fitAndSoften(f, weights) : softenAndFit(f, weights);
}

}  // namespace

// Writes to filter only on success. On failure the caller's pointer keeps its value, which
// useFilter relies on to try again.
Status tov::makePortraitFilter(PlatMemHandle memory, int32_t look, bool video, PortraitFilter*& filter) {
    auto* const f = new (std::nothrow) PortraitFilter;
    if (!f) return Status::noMemory;
    f->memory = memory;
    f->video = video;
    f->pool = qcvParallelInit(memory, static_cast<uint32_t>(getThreadsCnt()));
    // The look is built only if there is a pool. Any failure to build it is reported as a lack of
    // memory, whatever its own status was.
    if (!f->pool || f->look.build(look, memory) != Status::ok) {
        PortraitFilter_Uninit(f);
        return Status::noMemory;
    }
    filter = f;
    return Status::ok;
}

int32_t PortraitFilter_Init(PlatMemHandle memory, int32_t look, int32_t video, int32_t, int32_t, int32_t,
                            int32_t, PortraitFilter** filter) {
    // Only a video value of exactly 1 chooses the quick way; other numbers count as stills.
    return filter ? code(tov::makePortraitFilter(memory, look, video == 1, *filter)) : tov::refuseNull();
}

void PortraitFilter_Uninit(PortraitFilter* filter) {
    // The pool goes first, since its pointer is read from the filter. The mask's pixels are left
    // to their owner.
    if (filter) qcvParallelUninit(filter->pool);
    delete filter;
}

void PortraitFilter_SetIntensity(PortraitFilter* filter, float intensity) {
    // Keeps the value within 0 to 1: 1.7 becomes 1 and -0.5 becomes 0. NaN fails the comparison
    // and becomes 0 as well.
    if (filter) filter->intensity = intensity > 0 ? std::min(intensity, 1.0f) : 0.0f;
}

void PortraitFilter_SetMask(PortraitFilter* filter, const Image* mask) {
    // Copies the description of the image, not its pixels. Null takes the mask away, after which
    // grading with faces is refused.
    if (filter) filter->mask = mask ? *mask : Image{};
}

void PortraitFilter_SetFaceFocus(PortraitFilter* filter, int64_t hasFaces, __tag_point) {
    // Any number but 0 counts as faces, and grading then needs a mask.
    if (filter) filter->hasFaces = hasFaces != 0;
}

// Grades the picture in place. The mask is first turned into one weight for each chroma pair, then
// the function for video or for stills applies the look with these weights.
Status tov::gradePortrait(const PortraitFilter& filter, const Image& image) {
    if (!isNv12OrNv21(image)) return Status::unsupported;
    Plane<uint8_t> planes[4];
    TOV_TRY(planesOf(image, planes));
    const YuvImage yuv{planes[0], planes[1].as<ChromaPair>(), image.format == TOV_NV12};
    // A picture too small for a single chroma pair is left as it is and counts as done.
    if (yuv.chroma.width < 1 || yuv.chroma.height < 1) return Status::ok;

    // A picture of 4000 x 3000 has 2000 x 1500 pairs and so takes 3000000 bytes of weights.
    const auto buffer = Buf<uint8_t>::alloc(int64_t{yuv.chroma.width} * yuv.chroma.height, filter.memory);
    if (!buffer) return Status::noMemory;
    const Plane<uint8_t> weights = buffer.plane(yuv.chroma.width, yuv.chroma.height);
    TOV_TRY(prepareWeights(filter, weights));
    (filter.video ? gradeVideo : gradeStill)(filter.pool, yuv, weights, filter.intensity, filter.look);
    return Status::ok;
}

int32_t PortraitFilter_Process(PortraitFilter* filter, const Image* image) {
    if (!filter || !image) return tov::refuseNull();
    const Status status = tov::gradePortrait(*filter, *image);
    // Wrong formats and missing pixels are refused with a text of their own. Other results, such
    // as a lack of memory, pass through as a bare code.
    if (status == Status::unsupported) return tov::refuse(code(status), tov::kOtherPicture);
    if (status == Status::invalid)
        return tov::refuse(code(status), "the picture lacks pixels, or the faces a mask");
    return code(status);
}

// Mode 0 measures the darkest and brightest luma, and any other mode stretches that range into the
// destination. A caller can measure first and pass the two numbers on. Mode 0 doesn't look at the
// destination, which may then be null.
int32_t PortraitLight_SetMTMinMax(PortraitFilter* filter, const Image* source, const Image* destination,
                                  int32_t mode, int32_t* minimum, int32_t* maximum) {
    if (!filter || !source || !minimum || !maximum) return tov::refuseNull();
    if (!source->planes[0]) return tov::refuse(TOV_INVALID, "the source lacks pixels");
    const Plane<const uint8_t> src = tov::lumaPlane(*source);
    if (mode == 0) {
        int low[8], high[8];
        // Each band has a slot of its own, so the threads need no lock. The slots start with the
        // caller's numbers, so the range can only widen: starting from 255 and 0 gives the
        // picture's true range. A slot that no band uses doesn't change the result.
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
        return tov::refuse(TOV_INVALID, "the destination isn't there, or has another size");
    // The factor has 14 bits after the point. With minimum 50 and maximum 178 it is 4194304 / 128
    // = 32768, that is 2: a value of 114 becomes 128, while 178 reaches 256 and is cut to 255.
    // Values under the minimum turn negative and become 0.
    const int64_t low = *minimum, factor = tov::div0(int64_t{255 + 1} << 14, *maximum - low);
    uint8_t table[256];
    for (int v = 0; v < 256; ++v)
        table[v] = static_cast<uint8_t>(tov::clampTo<int64_t>((v - low) * factor >> 14, 0, 255));
    const Plane<uint8_t> dst = tov::lumaPlane(*destination);
    // Each pixel depends on its own value alone, so the bands are independent and the destination
    // may be the source itself.
    tov::forBands(filter->pool, src.height, tov::bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y)
            std::transform(src.row(y), src.row(y) + src.width, dst.row(y),
                           [&](uint8_t v) { return table[v]; });
    });
    return TOV_OK;
}
