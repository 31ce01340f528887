// The state of refocus rendering: the picture at its working size, what is known about its depth, and the
// maps and kernels that the stages hand on. TOVZVK_DoRefocus keeps it, so that one pair can be rendered again
// and again with another focus or blur. The stages run in this order, each filling what the next ones read:
//
//     runRefocusInit      work images, guides, depth edges                 once for each picture
//     setupKernels        the kernels
//     shine stage         shineMap
//     level-map stage     blurLevelMap, kernelMixMap, the blur levels, the weights in gatherWeights
//     defocus stage       blurLuma, blurChroma, and from them the destination
#pragma once

#include <algorithm>
#include <optional>

#include "base/work_block.h"
#include "engine/context/context.h"
#include "engine/refocus/kernels.h"
#include "mat/image_mat.h"
#include "tovalin/parallel.h"
#include "tovalin/types.h"

namespace tov {

/// An image of our own in place of a caller's 24-bit one.
struct ConvertedImage {
    __tag_PXFR_OFFSCREEN image{};

    ConvertedImage() = default;
    ConvertedImage(const ConvertedImage&) = delete;
    ConvertedImage& operator=(const ConvertedImage&) = delete;
    ~ConvertedImage() { PlatMemFree(nullptr, image.planes[0]); }
};

/// What the kept images of a rendering were made from, besides the depth map. An object of another input
/// can't be used.
struct RefocusInput {
    uint64_t picture = 0;  ///< its fingerprint
    uint32_t format = 0;
    int32_t width = 0, height = 0;
    int32_t refocusMethod = 0;
    bool bigBokeh = false;
    bool refocusNoDownScale = false;
    bool paintsLights = false;  ///< into the source's chroma
    bool widensRange = false;   ///< of the normalised depth
    bool operator==(const RefocusInput&) const = default;
};

struct RefocusObject {
    RefocusInput madeFrom;
    std::optional<RefocusSettings> lightsMadeFrom;  ///< the settings of shineMap; none: there is none yet
    QcvParallelPool* pool = nullptr;
    std::optional<WorkBlock> memory;  ///< of its renderings; what they leave may lie there, too

    // What the caller set. Values that a rendering may change are copied for each call, the others at
    // creation.
    RefocusSettings settings;
    float bokehCurve = 1.8f;   ///< of this rendering: the setting, weakened or strengthened by the scene
    float dofRangeChange = 0;  ///< 0: leave the range of sharp depths as it is
    int32_t largeShineLevel = 200;
    float largeShineAreaRatio = 0;

    // The pictures. Both are semi-planar; a 24-bit picture has an NV21 image of our own in its place.
    __tag_PXFR_OFFSCREEN srcImage{};
    __tag_PXFR_OFFSCREEN dstImage{};
    uint32_t srcFormat = 0;  ///< 0x801 or 0x802: which of the two chroma bytes comes first

    // The source at working size W x H, and the guides at the depth map's size.
    ImageMat workLuma;
    ImageMat workChroma;  ///< W/2 x H/2 pairs, in the source's byte order
    ImageMat guideBgr;
    ImageMat guideLuma;

    // What is known about the scene.
    Faces faces;
    const ImageMat* segMask = nullptr;  ///< the subject, at the network's resolution
    __tag_rect segMaskRect{};           ///< the part of the picture that it covers
    bool largeRegionFlag = false;
    const __tag_rect* personRect = nullptr;  ///< for refineBlurMapGFb: where the person is
    const ImageMat* personMask = nullptr;    ///< and the silhouette there
    ImageMat depthNorm;                      ///< the depth without its extremes, stretched
    float depthStretchGain = 1.0f;
    float depthToLevelGain = 0;
    ImageMat depthEdgeMap;  ///< W x H: a soft band around depth edges

    // Kernels of this rendering.
    int32_t lumaKernelSize = 0;  ///< odd diameter of the largest one
    int32_t chromaKernelSize = 0;
    int32_t tpLumaKernelSizeA = 0, tpLumaKernelSizeB = 0;  ///< method 2 blurs twice
    int32_t tpChromaKernelSizeA = 0, tpChromaKernelSizeB = 0;
    KernelShapes lumaShapes;
    KernelShapes chromaShapes;
    KernelImages kernelImages;
    int32_t kernelImageLevels = 0;  ///< the level count they were made for
    ImageMat vyrBokehMask;          ///< the caller's shape of highlights; empty: discs

    // Maps from stage to stage, W x H but for subjectWeight, which has the depth map's size.
    ImageMat shineMap;       ///< bright spots
    ImageMat largeShineMap;  ///< those that are no lights; methods 1 and 2 only
    ImageMat blurLevelMap;   ///< how strongly each pixel is blurred
    bool hasLevels = false;  ///< in blurLevelMap; a rendering may fail before there are any
    ImageMat gatherWeights;  ///< 16 bits: how much a pixel counts in the blur around it
    ImageMat lightGains;     ///< from 2 on, a light to paint, and how strongly; methods 1 and 2 only
    ImageMat kernelMixMap;   ///< where it isn't 0, the gather blur mixes two kernels
    ImageMat subjectWeight;  ///< how much a pixel belongs to a sharp face or subject and stays sharp
    ImageMat refinedArea;    ///< 255 around the faces for which that was worked out
    int32_t blurLevelMin = 0, blurLevelMax = 0;
    int32_t blurLevelNear = 0, blurLevelFar = 0;
    uint8_t maxBlurLevelByte = 255;
    bool subjectRefined = false;  ///< the two maps above hold something
    bool faceRefinedFlag = false;
    int32_t highlightParam = 16;

    // The area test that decides whether highlights take the shape of the mask.
    int32_t vyrBokehState = 0;
    int32_t vyrBokehAreaParam = 0, vyrBokehCountParam = 0;
    int32_t vyrBokehAreaValue = 0, vyrBokehCountValue = 0;

    ImageMat blurLuma;  ///< the rendered picture at working size
    ImageMat blurChroma;

    ConvertedImage ownedSrc, ownedDst;

    RefocusObject() = default;
    RefocusObject(const RefocusObject&) = delete;
    RefocusObject& operator=(const RefocusObject&) = delete;
};

/// Kernels of the luma and thus steps of blur: radii 1, 2, 3, ... Depth masks have the steps alone.
inline int lumaShapeCount(const RefocusObject& refocus) { return refocus.lumaKernelSize / 2; }

/// The subject, and the part of the picture that its mask covers. The mask must outlive the object.
inline void refocusSetDepthInputs(RefocusObject& refocus, const __tag_rect& segMaskRect,
                                  const ImageMat* segMask) {
    refocus.segMaskRect = segMaskRect;
    refocus.segMask = segMask;
}

/// The caller's shape of highlights, if there is one.
inline void refocusLoadExternalPlane(RefocusObject& refocus, const ImageMat& shape) {
    if (!shape.empty()) refocus.vyrBokehMask = shape;
}

/// From which luma on an area is bright, and how many pixels in how many spots make highlights take a shape;
/// in the caller's units.
inline void refocusSetLevels(RefocusObject& refocus, int shine, int area, int count) {
    refocus.largeShineLevel = shine + 195;
    refocus.vyrBokehAreaParam = 5 * area + 50;
    refocus.vyrBokehCountParam = count + 1;
}
/// What the last rendering found, in the same units, and whether it was enough.
inline int refocusGetAutoLevels(const RefocusObject& refocus, int& area, int& count) {
    area = std::max((refocus.vyrBokehAreaValue - 50) / 5, 0);
    count = std::max(refocus.vyrBokehCountValue - 1, 0);
    return refocus.vyrBokehState;
}
/// The share of the picture from which on a bright area is no light any more, in 1/100000.
inline void refocusSetCurveParams(RefocusObject& refocus, int largeShineArea) {
    refocus.largeShineAreaRatio = static_cast<float>(largeShineArea / 100000.0);
}

/// Both must outlive the next refinement.
inline void refocusSetAuxPointers(RefocusObject& refocus, const __tag_rect* window,
                                  const ImageMat* silhouette) {
    refocus.personRect = window;
    refocus.personMask = silhouette;
}

}  // namespace tov
