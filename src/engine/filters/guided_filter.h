// The guided filter: smooths images so that their edges follow those of a guide. In every window the output
// is the linear function of the guide that fits the input best:
//
//     a = (cov(I) + eps)^-1 cov(I, p),   b = mean(p) - a mean(I),   q = mean(a) I + mean(b)
//
// with means and covariances over (2 radius + 1)^2 pixels, edge pixels repeated outside.
//
//     GuidedFilterHandle filter;
//     TOV_TRY(guidedFilterInit(filter, pool, photo, {.radius = 2, .eps = 6.5025f}));
//     TOV_TRY(guidedFilterProcess(filter, pool, mask, mask));
//
// Images are TOV_GRAY8, or three interleaved channels in TOV_BGR888. Each channel of the input is filtered on
// its own, with all channels of the guide.
#pragma once

#include <cstdint>

#include "base/buf.h"
#include "base/status.h"
#include "tovalin/parallel.h"
#include "tovalin/types.h"

namespace tov {

struct GuidedFilterParams {
    int32_t radius = 5;     ///< pixels of the full image; 0 or more, up to 90
    float eps = 650.25f;    ///< squared levels; windows whose guide varies less are averaged. Above 0
    uint32_t mode = 1;      ///< 1: at full size. 2: a and b at a reduced size, then enlarged; far quicker
    int32_t subsample = 4;  ///< reduction in mode 2; from 1 to the guide's shorter side
};

/// The statistics of one guide, for any number of inputs. Everything goes with the handle. One thread at a
/// time.
struct GuidedFilterHandle {
    GuidedFilterParams params;
    int width = 0, height = 0;  ///< of the guide; 0 until guidedFilterInit succeeds
    int channels = 0;           ///< of the guide
    Buf<uint8_t> guide;         ///< one plane per channel
    Buf<uint8_t> reducedGuide;  ///< the same at the reduced size, in mode 2
    Buf<float> statistics;      ///< planes of means and inverse covariances, at the reduced size in mode 2
};

/// Takes a copy of what it needs of the guide; a second call replaces the first guide. Invalid: a parameter
/// out of range or a guide without pixels. Unsupported: any other format.
Status guidedFilterInit(GuidedFilterHandle& filter, QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& guide,
                        const GuidedFilterParams& params);

/// Filters an image of the guide's size into one of the same format; both may be the same image. Invalid:
/// sizes or formats that differ, or a filter without a guide. Unsupported: any other format. A failure leaves
/// the output untouched.
Status guidedFilterProcess(const GuidedFilterHandle& filter, QcvParallelPool* pool,
                           const __tag_PXFR_OFFSCREEN& input, const __tag_PXFR_OFFSCREEN& output);

}  // namespace tov
