/*
 * Turns the diameter of the strongest blur into the kernels that the rendering works with.
 * setupKernels picks a path by method and effect: kernel sizes are set in the object, then lists
 * of shapes are built up to those sizes, and methods 1 and 2 also get kernel images for painting.
 * The sizes have to come first, because the builders read lumaKernelSize and chromaKernelSize back
 * from the object.
 */
#include "engine/refocus/kernel_setup.h"

#include <algorithm>

#include "mat/draw.h"
#include "mat/rotate.h"

namespace tov {
namespace {

constexpr int kMostLevels = 420;  // weight sums over larger kernels wouldn't fit

constexpr int oddFrom(int x) { return x | 1; }

// Levels of 100 give luma 101 and chroma 2 * 25 + 1 = 51; levels of 3 give 3 for both.
void chooseOneSize(RefocusObject& r, int levels) {
    r.lumaKernelSize = oddFrom(std::max(levels, 3));
    r.chromaKernelSize = 2 * std::max(r.lumaKernelSize / 4, 1) + 1;
}

/// The second method blurs twice with smaller kernels; together they reach a little further than one would.
void chooseTwoSizes(RefocusObject& r, int levels) {
    const float reach = static_cast<float>(levels * 1.25);
    // Levels of 100 reach 125, split into 63 and 62. Made odd, both luma blurs get 63 and both
    // chroma blurs 31.
    const int first = static_cast<int>(reach * 0.5 + 0.5);
    const int second = static_cast<int>(reach - static_cast<float>(first));
    const auto half = [](int size) { return oddFrom(size >= 6 ? size / 2 : 3); };
    r.tpLumaKernelSizeA = oddFrom(std::max(first, 3));
    r.tpLumaKernelSizeB = oddFrom(std::max(second, 3));
    r.tpChromaKernelSizeA = half(r.tpLumaKernelSizeA);
    r.tpChromaKernelSizeB = half(r.tpLumaKernelSizeB);
    // One list of shapes serves both blurs, so it has to go up to the larger size.
    r.lumaKernelSize = std::max(r.tpLumaKernelSizeA, r.tpLumaKernelSizeB);
    r.chromaKernelSize = std::max(r.tpChromaKernelSizeA, r.tpChromaKernelSizeB);
}

/// The caller's mask, or a disc that is large enough for this rendering.
Status chooseMask(const RefocusObject& r, int levels, ImageMat& mask) {
    mask = r.vyrBokehMask;
    if (!mask.empty()) return Status::ok;
    // The disc is never smaller than the largest kernel, so it is only ever scaled down: up to 141
    // levels its side is 141, and at 142 it is 143, the same as the luma kernel's.
    const int radius = levels < 142 ? 70 : levels / 2;
    if (!matTryCreate(mask, 2 * radius + 1, 2 * radius + 1, kU8)) return Status::noMemory;
    matSetTo(mask, {});
    drawCircle(mask, {radius, radius}, radius, {{255}}, true);
    return Status::ok;
}

/// By quarter turns. A gathered kernel looks out from the pixel, a painted one lands around it: their codes
/// for the same degree lie two apart.
Status rotateVyrBokehMask(QcvParallelPool* pool, const ImageMat& mask, int code, ImageMat& rotated) {
    // The mask of 3 wraps the code, so a caller may add 2 freely: degree 3 gathers at 270 and
    // paints with code 5, which is 1 again, at 90.
    constexpr int kTurn[4] = {180, 90, 0, 270};
    return rotateMat(pool, kTurn[code & 3], mask, rotated);
}

// A line looks the same after half a turn, so painting needs no offset of two here and only odd or
// even matters.
LineDirection lineDirection(const RefocusObject& r) {
    return r.settings.vyrBokehDegree % 2 == 0 ? LineDirection::across : LineDirection::down;
}

Status buildDiscs(RefocusObject& r) {
    TOV_TRY(buildLumaDiscShapes(r.lumaShapes, r.lumaKernelSize));
    return buildChromaDiscShapes(r.chromaShapes, r.chromaKernelSize);
}

}  // namespace

Status setupScaleMapsStandard(RefocusObject& r, int levels) {
    chooseOneSize(r, levels);
    return buildDiscs(r);
}

Status setupScaleMapsStandardAlt(RefocusObject& r, int levels) {
    chooseTwoSizes(r, levels);
    return buildDiscs(r);
}

Status setupScaleMapsMode4(RefocusObject& r, int levels) {
    chooseOneSize(r, levels);
    ImageMat shape, mask;
    TOV_TRY(chooseMask(r, levels, shape));
    TOV_TRY(rotateVyrBokehMask(r.pool, shape, r.settings.vyrBokehDegree, mask));
    TOV_TRY(buildLumaMaskShapes(r.lumaShapes, r.lumaKernelSize, mask.plane()));
    return buildChromaMaskShapes(r.chromaShapes, r.chromaKernelSize, mask.plane());
}

Status setupScaleMapsMode2(RefocusObject& r, int levels) {
    chooseOneSize(r, levels);
    TOV_TRY(buildLumaLineShapes(r.lumaShapes, r.lumaKernelSize, lineDirection(r)));
    return buildChromaLineShapes(r.chromaShapes, r.chromaKernelSize, lineDirection(r));
}

Status setupScaleMapsShared(RefocusObject& r, int levels) {
    r.kernelImageLevels = levels;
    ImageMat shape, mask;
    TOV_TRY(chooseMask(r, levels, shape));
    TOV_TRY(rotateVyrBokehMask(r.pool, shape, r.settings.vyrBokehDegree + 2, mask));
    // With one luma size there are as many images as luma shapes: 100 levels give 50 of each, with
    // sides from 3 to 101.
    return buildMaskImages(r.kernelImages, levels / 2, mask.plane());
}

Status setupScaleMapsMode2Tail(RefocusObject& r, int levels) {
    r.kernelImageLevels = levels;
    return buildLineImages(r.kernelImages, levels / 2, lineDirection(r));
}

Status setupKernels(RefocusObject& r, int levels) {
    const int method = r.settings.refocusMethod, effect = r.settings.refocusEffectMode;
    levels = std::min(levels, kMostLevels);
    // These methods get no kernel images, and any effect but 4 gathers over discs.
    if (method != 1 && method != 2)
        return effect == 4 ? setupScaleMapsMode4(r, levels) : setupScaleMapsStandard(r, levels);
    if (method == 1 && effect == 2) {
        TOV_TRY(setupScaleMapsMode2(r, levels));
        return setupScaleMapsMode2Tail(r, levels);
    }
    // Method 2 with effect 2 ends here too, before anything is built. Effect 4 passes and still
    // gathers over discs; its mask shapes only the painted images.
    if (effect != 0 && effect != 4) return Status::unsupported;
    TOV_TRY(method == 1 ? setupScaleMapsStandard(r, levels) : setupScaleMapsStandardAlt(r, levels));
    return setupScaleMapsShared(r, levels);
}

}  // namespace tov
