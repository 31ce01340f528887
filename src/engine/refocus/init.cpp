/*
 * Sets up the maps that a refocus works on, from a two-plane YUV picture and its depth map. The
 * full setup picks a working size, allocates the maps, then fills the reduced picture, the guides
 * at depth size and the band along depth edges. That order matters, since each step writes into
 * maps the allocation has sized and the guides may be made from the reduced picture. The second
 * entry point needs no picture and prepares just the two maps at half a given size. Failures are
 * passed on as a Status, which leaves the maps partly filled.
 */
#include "engine/refocus/init.h"

#include "engine/refocus/scale_map.h"
#include "mat/box_filter.h"
#include "mat/colour.h"
#include "mat/edges.h"
#include "mat/image_desc.h"
#include "mat/masks.h"
#include "mat/scratch_maps.h"

namespace tov {
namespace {

// The depth map is compared with the full source, not with the result, so the working size can end
// up smaller than the depth map. A 4000x3000 source with 1600x1200 depth and bigBokeh gives
// 1000x750.
MatSize workingSize(const RefocusObject& r, const ImageMat& depth) {
    const MatSize source{r.srcImage.width, r.srcImage.height};
    if (r.settings.refocusNoDownScale || source.width < depth.cols || source.height < depth.rows)
        return source;
    const int divisor = r.settings.bigBokeh ? 4 : 2;
    return {source.width / divisor, source.height / divisor};
}

Status createMaps(RefocusObject& r, MatSize work, MatSize depth) {
    const MatSize chroma{work.width / 2, work.height / 2};
    const struct {
        ImageMat& map;
        MatSize size;
        MatType type;
    } maps[] = {
        {r.workLuma, work, kU8},       {r.workChroma, chroma, kU8C2}, {r.blurLuma, work, kU8},
        {r.blurChroma, chroma, kU8C2}, {r.blurLevelMap, work, kU8},   {r.shineMap, work, kU8},
        {r.kernelMixMap, work, kU8},   {r.depthEdgeMap, work, kU8},   {r.refinedArea, work, kU8},
        {r.lightGains, work, kU8},     {r.largeShineMap, work, kU8},  {r.guideBgr, depth, kU8C3},
        {r.guideLuma, depth, kU8},     {r.subjectWeight, depth, kU8},
    };
    for (const auto& m : maps) {
        if (!matTryCreate(m.map, m.size.height, m.size.width, m.type)) return Status::noMemory;
    }
    return Status::ok;
}

/// The source at working size. Odd sources lose their last row or column in a way that only the area filter
/// spreads evenly.
Status reducePicture(RefocusObject& r) {
    const Plane<const uint8_t> luma = lumaPlane(r.srcImage);
    const Plane<const ChromaPair> chroma = chromaPlane(r.srcImage);
    const auto workLuma = r.workLuma.plane();
    const auto workChroma = r.workChroma.plane<ChromaPair>();
    // Holds only for an exact half: a width of 4001 gives 2000, and 2 * 2000 misses it, so that
    // picture goes to the area filter, as does one divided by 4.
    if (luma.width == 2 * workLuma.width && luma.height == 2 * workLuma.height) {
        downscale2xAverage(r.pool, luma, workLuma);
        downscale2xChroma(r.pool, chroma, workChroma);
        return Status::ok;
    }
    if (luma.width == workLuma.width && luma.height == workLuma.height) {  // both copy
        TOV_TRY(resizeBilinear(r.pool, luma, workLuma));
        return resizeBilinear(r.pool, chroma, workChroma);
    }
    TOV_TRY(resizeArea8(r.pool, luma, workLuma));
    return resizeAreaC2(r.pool, chroma, workChroma);
}

Status makeGuides(RefocusObject& r) {
    const auto luma = r.guideLuma.plane();
    const auto bgr = r.guideBgr.plane<Bgr>();
    // Reads guideLuma when called, so the luma has to be filled first. It also relies on
    // srcFormat, which tells the order of the chroma bytes.
    const auto colour = [&](Plane<const ChromaPair> chroma) {
        (r.srcFormat == TOV_NV12 ? convertYuvUvToBgr : convertYuvToBgr)(r.pool, luma, chroma, bgr);
    };
    // At exactly twice the guide's size, the working chroma already has one pair for each guide
    // pixel and needs no resizing.
    if (r.workLuma.cols == 2 * luma.width && r.workLuma.rows == 2 * luma.height) {
        downscale2xAverage(r.pool, r.workLuma.plane(), luma);
        colour(r.workChroma.plane<const ChromaPair>());
        return Status::ok;
    }
    const Buf<ChromaPair> memory = Buf<ChromaPair>::alloc(r.guideLuma.total());
    if (!memory) return Status::noMemory;
    const Plane<ChromaPair> chroma = memory.plane(luma.width, luma.height);
    TOV_TRY(resizeBilinear(r.pool, lumaPlane(r.srcImage), luma));
    TOV_TRY(resizeBilinear(r.pool, chromaPlane(r.srcImage), chroma));
    colour(chroma);
    return Status::ok;
}

/// 255 on depth edges and the pixels next to them, softened over one pixel more.
Status markDepthEdges(QcvParallelPool* pool, Plane<const uint8_t> depth, Plane<uint8_t> band) {
    const ScratchMaps<1> atDepthSize(depth.width, depth.height), atWorkSize(band.width, band.height);
    if (!atDepthSize || !atWorkSize) return Status::noMemory;
    const Plane<uint8_t> edges = atDepthSize.planes[0], wide = atWorkSize.planes[0];
    TOV_TRY(edgeDetect(pool, 4, depth, edges, false, 10.0, 30.0));
    TOV_TRY(scaleMap(pool, edges, band));
    // A lone edge pixel of 255 leaves 255 / 9, about 28, in each neighbour; binarizing lifts these
    // to 255, which widens the edge by one pixel.
    TOV_TRY(boxFilter(pool, band, wide, 1));
    binarizeNonZero(pool, wide);
    return boxFilter(pool, wide, band, 1);
}

}  // namespace

Status runRefocusInit(RefocusObject& r, const ImageMat& depth) {
    if (!r.srcImage.planes[0] || depth.empty()) return Status::invalid;
    if (r.srcImage.format != TOV_NV12 && r.srcImage.format != TOV_NV21) return Status::unsupported;
    const MatSize work = workingSize(r, depth);
    // Below 2, the halved chroma maps would have no pixels.
    if (work.width < 2 || work.height < 2) return Status::invalid;
    r.srcFormat = r.srcImage.format;
    TOV_TRY(createMaps(r, work, {depth.cols, depth.rows}));
    TOV_TRY(reducePicture(r));
    TOV_TRY(makeGuides(r));
    return markDepthEdges(r.pool, depth.plane(), r.depthEdgeMap.plane());
}

// blurLevelMap is only allocated here, while depthEdgeMap is also filled. Odd sizes round down, so
// 5 gives 2.
Status prepareDepthMaskInput(RefocusObject& r, const ImageMat& depth, int width, int height) {
    if (depth.empty() || width < 2 || height < 2) return Status::invalid;
    if (!matTryCreate(r.blurLevelMap, height / 2, width / 2, kU8)) return Status::noMemory;
    if (!matTryCreate(r.depthEdgeMap, height / 2, width / 2, kU8)) return Status::noMemory;
    return markDepthEdges(r.pool, depth.plane(), r.depthEdgeMap.plane());
}

}  // namespace tov
