#include <cmath>
#include <cstring>

#include "nn/portable/boxes.h"
#include "nn/vector/detection.h"
#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

NetStatus mf_TovN_PriorBox_C_FL(int32_t layerHeight, int32_t layerWidth, int32_t imageHeight,
                                int32_t imageWidth, float* out, int32_t count, int32_t plane,
                                int32_t ownHeight, int32_t ownWidth, int32_t clip, int32_t varianceCount,
                                const float* variances, int32_t minCount, const float* minSizes,
                                int32_t maxCount, const float* maxSizes, int32_t ratioCount,
                                const float* ratios, int32_t boxesPerCell, float stepY, float stepX,
                                float offset) {
    PriorboxOp op{};
    const auto fits = [](int32_t n) {
        return n >= 0 && n <= static_cast<int32_t>(std::size(PriorboxOp{}.min_sizes));
    };
    if (!fits(minCount) || !fits(maxCount) || !fits(ratioCount)) return NetStatus::invalid;
    op.min_size_count = static_cast<uint32_t>(minCount);
    op.max_size_count = static_cast<uint32_t>(maxCount);
    op.aspect_ratio_count = static_cast<uint32_t>(ratioCount);
    std::copy_n(minSizes, minCount, op.min_sizes);
    std::copy_n(maxSizes, maxCount, op.max_sizes);
    std::copy_n(ratios, ratioCount, op.aspect_ratios);
    op.clip = clip != 0;
    const int64_t values = int64_t{4} * boxesPerCell * layerHeight * layerWidth;
    if (portable::boxesPerCell(op) != boxesPerCell || values > count) return NetStatus::invalid;

    const auto height = static_cast<float>(ownHeight != 0 ? ownHeight : imageHeight);
    const auto width = static_cast<float>(ownWidth != 0 ? ownWidth : imageWidth);
    const auto step = [](float own, float image, int layer) {
        return std::abs(own) < 1e-6f ? image / static_cast<float>(layer) : own;
    };
    const float down = step(stepY, height, layerHeight), across = step(stepX, width, layerWidth);
    portable::CellBoxes boxes{op, width, height, out};
    // Here the root alone is precise, and not the corners.
    const auto addStretched = [&](float x, float y, float side, float ratio) {
        const double root = std::sqrt(double{ratio});
        boxes.add(x, y, static_cast<float>(root * side), static_cast<float>(side / root));
    };
    for (int y = 0; y < layerHeight; ++y) {
        for (int x = 0; x < layerWidth; ++x) {
            boxes.all(across * (static_cast<float>(x) + offset), down * (static_cast<float>(y) + offset),
                      addStretched);
        }
    }
    for (int i = 0; i < count / 4 * 4; ++i) out[plane + i] = variances[varianceCount == 1 ? 0 : i % 4];
    return NetStatus::ok;
}

NetStatus mf_TovN_PriorBox_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_PriorBox_OpEnv_Neon_run";
    PriorboxOp op;  // a copy, since the stored record isn't aligned
    std::memcpy(&op, at<PriorboxOp>(net, offset), sizeof op);
    const TovN_Blob_Stru *const layer = bottom(net, op), *const image = bottom(net, op, 1);
    const auto out = tensor<float>(top(net, op));
    if (!holds<float>(top(net, op))) {
        return fail({kName, 86}, NetStatus::unsupported, "Error: Unsupported Data Type (U8) in priorbox.");
    }
    if (layer && layer->data == top(net, op)->data) {
        return fail({kName, 95}, NetStatus::unsupported, "Error: Unsupported Inplace Operation in priorbox.");
    }
    if (!layer || !image || !out || out.c < 2 || out.w != 1) return NetStatus::invalid;
    for (int n = 0; n < out.n; ++n) {
        NN_TRY(mf_TovN_PriorBox_C_FL(
            layer->dims[2], layer->dims[3], image->dims[2], image->dims[3], out.planeAt(n, 0), out.h,
            static_cast<int32_t>(out.plane), op.img_h, op.img_w, static_cast<int32_t>(op.clip),
            static_cast<int32_t>(op.variance_count), op.variance, static_cast<int32_t>(op.min_size_count),
            op.min_sizes, static_cast<int32_t>(op.max_size_count), op.max_sizes,
            static_cast<int32_t>(op.aspect_ratio_count), op.aspect_ratios, op.num_priors, op.step_h,
            op.step_w, op.offset));
    }
    return NetStatus::ok;
}
