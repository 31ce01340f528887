/*
 * Lays out the planes of an image one after another, allocates them as a single block and frees
 * them through the first plane's pointer, which is where that block starts.
 */
#include "mat/variants/image_alloc.h"

#include <algorithm>
#include <iterator>
#include <limits>

#include "base/numeric.h"

namespace tov {
namespace {

constexpr uint32_t kFormats[] = {TOV_BGR888, TOV_YUYV, TOV_UYVY, TOV_I420,    TOV_I422H,
                                 TOV_GRAY8,  TOV_NV12, TOV_NV21, TOV_LPI422H, TOV_LPI422H_VU};

}  // namespace

Status allocNvImage(PlatMemHandle memory, int width, int height, uint32_t format,
                    __tag_PXFR_OFFSCREEN& image) {
    if (width < 1 || height < 1) return Status::invalid;
    if (std::find(std::begin(kFormats), std::end(kFormats), format) == std::end(kFormats)) {
        return Status::unsupported;
    }
    // The format check has to come first, because the layout is dereferenced without a test.
    const Layout& layout = *layoutOf(format);
    const int w = width & ~1, h = height & ~1;
    int64_t pitches[4] = {}, starts[4] = {}, size = 0;
    for (int i = 0; i < layout.planes; ++i) {
        const Samples& s = layout.in(i);
        // A gray row of 638 bytes gets a pitch of 640.
        pitches[i] = roundUp<int64_t>(s.rowBytes(w), 4);
        starts[i] = size;
        size += pitches[i] * (h >> s.shiftY);
    }
    if (pitches[0] > std::numeric_limits<int32_t>::max()) return Status::noMemory;
    // A side of 1 is rounded down to 0 and leaves size 0; one byte is requested even then, so that
    // null means failure.
    auto* const block = static_cast<uint8_t*>(PlatMemAlloc(memory, std::max<int64_t>(size, 1)));
    // Stored before the test, so that a failed allocation leaves a null pointer rather than an old
    // one.
    image.planes[0] = block;
    if (!block) return Status::noMemory;
    image = {format, w, h, {}, {}};
    for (int i = 0; i < layout.planes; ++i) {
        image.planes[i] = block + starts[i];
        image.pitches[i] = static_cast<int32_t>(pitches[i]);
    }
    return Status::ok;
}

void freeNvImage(PlatMemHandle memory, __tag_PXFR_OFFSCREEN& image) {
    PlatMemFree(memory, image.planes[0]);
    image.planes[0] = nullptr;
}

}  // namespace tov
