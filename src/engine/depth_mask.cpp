// The blur levels as a mask for hosts that blur the picture themselves, from the last rendering or without
// one.
#include <algorithm>

#include "base/numeric.h"
#include "engine/blur_strength.h"
#include "engine/disparity_blob.h"
#include "engine/refocus/depth_mask.h"
#include "engine/refocus/init.h"
#include "imgproc/image/layout.h"
#include "mat/percentiles.h"

namespace tov {
namespace {

// Only the check counts, the plane views are dropped. Null gives false, so the entry points below
// may dereference a mask that has passed.
bool isMask(const __tag_PXFR_OFFSCREEN* mask) {
    Plane<uint8_t> planes[4];
    return mask && planesAs(TOV_GRAY8, *mask, planes) == Status::ok;
}

/// What both builders begin with.
struct MaskRequest {
    // A reference, not a copy: the Depth has to outlive the request, also when it is a local one
    // as in buildMaskForNlx.
    const Depth& depth;
    DepthSpan span{};
    __tag_point focus{};  ///< in the depth map
    RefocusObject refocus{};

    /// flatDepth when there is nothing to tell apart.
    Status prepare(TovZvkContext& c, const __tag_PXFR_OFFSCREEN& source, const _tag_REFOCUS_PARAM& request) {
        const ImageMat& map = depth.disparityMap8;
        if (map.empty()) return Status::flatDepth;
        const Percentiles range = imagePercentileRange(map.plane(), 20);
        // Percentiles that lie up to 4 levels apart count as flat: 100 and 104 end here, 100 and
        // 105 go on.
        if (range.high - range.low <= 4) return Status::flatDepth;
        // The caller gives the focus in pixels of the source, while each later lookup is made in
        // the map, so it is scaled once here.
        focus = toMap({request.focusX, request.focusY}, {source.width, source.height}, {map.cols, map.rows});
        // Needs the focus from the line before. The median of 5 x 5 pixels keeps one noisy pixel
        // from deciding the depth in focus.
        span = {range.low, range.high, medianDepth5x5(map.plane(), focus.x, focus.y)};
        refocus.pool = c.bandPool;
        refocus.settings = c.refocus;
        refocus.bokehCurve = c.refocus.bokehCurve;
        return normalizeDepthRange(refocus, map, depth.disparityRange);
    }
    // The same point as in prepare, but read from the normalized depth, whose levels aren't those
    // of disparityMap8. Valid only after prepare has returned ok, since that fills depthNorm.
    uint8_t focusLevel() const {
        return static_cast<uint8_t>(medianDepth5x5(refocus.depthNorm.plane(), focus.x, focus.y));
    }
};

/// How finely the mask tells blur levels apart: the diameter that the picture's strongest blur would have.
int kernelSize(TovZvkContext& c, const DepthSpan& span, int intensity) {
    // Both results stay in the context. TOVZVK_GetDepthMaskAfterRefocus reads disparitySpread too,
    // so a mask built here changes what that call compares. The spread comes first because
    // autoBlur works from it.
    c.disparitySpread = effectiveSpread(c.depth, span);
    c.autoBlurFactor = autoBlur(c, c.disparitySpread).factor;
    int level = intensity;
    // Depth without an offset and a range takes the requested intensity as it is; otherwise the
    // automatic factor scales it.
    if (c.depth.disparityOffset != 0 || c.depth.disparityRange != 0) {
        const float wanted = c.autoBlurFactor * static_cast<float>(intensity);
        // Adding a half before truncating rounds to the nearest: a factor of 0.5 at intensity 61
        // gives 30.5 and so 31. Below 1.5 the level drops to 0.
        level = wanted < 1.5f ? 0 : truncSat<int>(wanted + 0.5f);
    }
    // Level 100 gives 70 and level 50 gives 35. Level 4 would give 2 and is raised to 3, the least
    // size that is passed on.
    return std::max(std::clamp(level, 0, 100) * 35 / 50, 3);
}

/// A flat scene is in focus everywhere.
int32_t finish(Status status, const __tag_PXFR_OFFSCREEN& mask) {
    // Statuses other than flatDepth pass through and leave the mask alone. Flat depth becomes a
    // mask of zeros and TOV_OK, so the host can't tell it from a success.
    if (status != Status::flatDepth) return code(status);
    const Plane<uint8_t> out = lumaPlane(mask);
    for (int y = 0; y < out.height; ++y) std::fill_n(out.row(y), out.width, uint8_t{0});
    return TOV_OK;
}

int32_t checkRequest(const TovZvkContext* c, const void* blob, const __tag_PXFR_OFFSCREEN* source,
                     const _tag_REFOCUS_PARAM* request, const __tag_PXFR_OFFSCREEN* mask) {
    if (!c || !request || !source || source->width < 1 || source->height < 1 || !isMask(mask))
        return TOV_INVALID;
    // In mode 2 either a blob or a map already in the context will do. Mode 1 takes no blob in its
    // place: without a map it ends with TOV_BAD_DISPARITY.
    if (c->mode == 2 && !blob && c->depth.disparityMap8.empty()) return TOV_INVALID;
    return c->mode == 1 && c->depth.disparityMap8.empty() ? TOV_BAD_DISPARITY : TOV_OK;
}

// The threshold is set by the last step alone, so it keeps the caller's value when an earlier step
// ends the work. The mask is built inside the refocus object and brought to the host's size at the
// end.
Status buildMask(TovZvkContext& c, const __tag_PXFR_OFFSCREEN& source, const _tag_REFOCUS_PARAM& request,
                 const __tag_PXFR_OFFSCREEN& mask, int& threshold) {
    MaskRequest m{c.depth};
    TOV_TRY(m.prepare(c, source, request));
    const int size = kernelSize(c, m.span, request.blurIntensity);
    TOV_TRY(prepareDepthMaskInput(m.refocus, c.depth.disparityMap8, source.width, source.height));
    TOV_TRY(buildDepthMask(m.refocus, m.focusLevel(), size));
    return resampleDepthMask(m.refocus, c.bandPool, lumaPlane(mask), threshold);
}

Status buildMaskForNlx(TovZvkContext& c, const void* blob, int32_t blobSize,
                       const __tag_PXFR_OFFSCREEN& source, const _tag_REFOCUS_PARAM& request,
                       const __tag_PXFR_OFFSCREEN& mask) {
    // Declared before the request that may refer to it. Unlike TOVZVK_GetDepthMask, this leaves
    // the context's depth as it was: the blob serves this one call.
    Depth stored;
    const bool useStored = c.depth.disparityMap8.empty();
    if (useStored) TOV_TRY(loadRefocusDepthRecord(blob, blobSize, stored));
    MaskRequest m{useStored ? stored : c.depth};
    TOV_TRY(m.prepare(c, source, request));
    buildDepthMaskForNlx(m.refocus, lumaPlane(mask), m.focusLevel());
    return Status::ok;
}

/// Whose blur levels the last rendering has left; null when it left none.
const RefocusObject* rendered(const TovZvkContext& c) {
    return c.refocusObject && c.refocusObject->hasLevels ? c.refocusObject : nullptr;
}

}  // namespace
}  // namespace tov

using Context = TovZvkContext;

int32_t TOVZVK_GetDepthMaskAfterRefocus(Context* c, const __tag_PXFR_OFFSCREEN* mask) {
    if (!c || !tov::rendered(*c) || !tov::isMask(mask)) return TOV_INVALID;
    const tov::ImageMat& levels = c->refocusObject->blurLevelMap;
    if (mask->width != levels.cols || mask->height != levels.rows) return TOV_INVALID;
    const float spread = c->disparitySpread;
    // At or below depthLowTh[0] the picture is flat in any case; from there up to depthLowTh[1]
    // only if the mask is empty as well. A flat result leaves the host's mask unwritten.
    if (spread <= c->depthLowTh[1] &&
        (spread <= c->depthLowTh[0] || tov::depthMaskIsEmpty(*c->refocusObject)))
        return TOV_FLAT_DEPTH;
    copyPlane(levels.plane(), tov::lumaPlane(*mask));
    return TOV_OK;
}

int32_t TOVZVK_GetDepthMaskSizeAfterRefocus(Context* c, int32_t* width, int32_t* height) {
    if (!c || !tov::rendered(*c) || !width || !height) return TOV_INVALID;
    *width = c->refocusObject->blurLevelMap.cols;
    *height = c->refocusObject->blurLevelMap.rows;
    return TOV_OK;
}

int32_t TOVZVK_GetDepthMaskThresholdAfterRefocus(Context* c) {
    if (!c) return -1;
    return tov::rendered(*c) ? tov::refocusDepthMaskThreshold(*c->refocusObject) : TOV_INVALID;
}

// A blob is read only when the context has no map, and then stays there for later calls. Once a
// map is present, the blob is ignored.
int32_t TOVZVK_GetDepthMask(Context* c, const void* blob, int32_t blobSize,
                            const __tag_PXFR_OFFSCREEN* source, const _tag_REFOCUS_PARAM* request,
                            const __tag_PXFR_OFFSCREEN* mask, int32_t* threshold) {
    if (!threshold) return TOV_INVALID;
    if (const int32_t status = tov::checkRequest(c, blob, source, request, mask)) return status;
    if (c->depth.disparityMap8.empty()) {
        const auto loaded = tov::loadDepth(*c, blob, blobSize);
        if (loaded != tov::Status::ok) return code(loaded);
    }
    // Stays 0 when the scene is flat, so such a scene gives threshold 0 beside a mask of zeros.
    int limit = 0;
    const auto status = tov::buildMask(*c, *source, *request, *mask, limit);
    *threshold = limit;
    return tov::finish(status, *mask);
}

int32_t TOVZVK_GetDepthMaskForNLX(Context* c, const void* blob, int32_t blobSize,
                                  const __tag_PXFR_OFFSCREEN* source, const _tag_REFOCUS_PARAM* request,
                                  const __tag_PXFR_OFFSCREEN* mask) {
    if (const int32_t status = tov::checkRequest(c, blob, source, request, mask)) return status;
    return tov::finish(tov::buildMaskForNlx(*c, blob, blobSize, *source, *request, *mask), *mask);
}
