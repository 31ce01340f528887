#include "engine/refocus/kernel_setup.h"

#include <algorithm>

#include "engine/mat/draw.h"
#include "engine/mat/rotate.h"

namespace tov {
namespace {

constexpr int kMostLevels = 420;  // weight sums over larger kernels wouldn't fit

constexpr int oddFrom(int x) { return x | 1; }

/// The second method blurs twice with smaller kernels; together they reach a little further than one would.
void chooseTwoSizes(RefocusObject& r, int levels) {
    const float reach = static_cast<float>(levels * 1.25);
    const int first = static_cast<int>(reach * 0.5 + 0.5);
    const int second = static_cast<int>(reach - static_cast<float>(first));
    const auto half = [](int size) { return oddFrom(size >= 6 ? size / 2 : 3); };
    r.tpLumaKernelSizeA = oddFrom(std::max(first, 3));
    r.tpLumaKernelSizeB = oddFrom(std::max(second, 3));
    r.tpChromaKernelSizeA = half(r.tpLumaKernelSizeA);
    r.tpChromaKernelSizeB = half(r.tpLumaKernelSizeB);
    r.lumaKernelSize = std::max(r.tpLumaKernelSizeA, r.tpLumaKernelSizeB);
    r.chromaKernelSize = std::max(r.tpChromaKernelSizeA, r.tpChromaKernelSizeB);
}

/// The caller's mask, or a disc that is large enough for this rendering.
Status chooseMask(const RefocusObject& r, int levels, ImageMat& mask) {
    mask = r.vyrBokehMask;
    if (!mask.empty()) return Status::ok;
    const int radius = levels < 142 ? 70 : levels / 2;
    if (!matTryCreate(mask, 2 * radius + 1, 2 * radius + 1, kU8)) return Status::noMemory;
    matSetTo(mask, {});
    drawCircle(mask, {radius, radius}, radius, {{255}}, true);
    return Status::ok;
}

}  // namespace

Status setupKernels(RefocusObject& r, int levels) {
    const int method = r.settings.refocusMethod, effect = r.settings.refocusEffectMode;
    const bool paintsHighlights = method == 1 || method == 2;
    const bool lines = method == 1 && effect == 2;
    if (paintsHighlights && effect != 0 && effect != 4 && !lines) return Status::unsupported;

    levels = std::min(levels, kMostLevels);
    if (method == 2) {
        chooseTwoSizes(r, levels);
    } else {
        r.lumaKernelSize = oddFrom(std::max(levels, 3));
        r.chromaKernelSize = 2 * std::max(r.lumaKernelSize / 4, 1) + 1;
    }

    const int degree = r.settings.vyrBokehDegree;
    const LineDirection direction = degree % 2 == 0 ? LineDirection::across : LineDirection::down;
    ImageMat shape;
    if (!lines && (paintsHighlights || effect == 4)) TOV_TRY(chooseMask(r, levels, shape));

    const auto shapesOf = [&](KernelShapes& shapes, int diameter, const ImageMat& mask) {
        if (lines) return buildLineShapes(shapes, diameter, direction);
        if (!paintsHighlights && effect == 4) return buildMaskShapes(shapes, diameter, mask.plane());
        return buildDiscShapes(shapes, diameter);
    };
    // Codes 0 to 3 of the degree turn the gathered shape and the painted one in opposite senses: a gathered
    // kernel looks out from the pixel, a painted one lands around it.
    ImageMat gathered;
    if (!paintsHighlights && effect == 4) {
        constexpr int kTurn[4] = {180, 90, 0, 270};
        TOV_TRY(rotateMat(r.pool, kTurn[degree & 3], shape, gathered));
    }
    TOV_TRY(shapesOf(r.lumaShapes, r.lumaKernelSize, gathered));
    TOV_TRY(shapesOf(r.chromaShapes, r.chromaKernelSize, gathered));
    if (!paintsHighlights) return Status::ok;

    r.kernelImageLevels = levels;
    if (lines) return buildLineImages(r.kernelImages, levels / 2, direction);
    constexpr int kTurn[4] = {0, 270, 180, 90};
    ImageMat painted;
    TOV_TRY(rotateMat(r.pool, kTurn[degree & 3], shape, painted));
    return buildMaskImages(r.kernelImages, levels / 2, painted.plane());
}

}  // namespace tov
