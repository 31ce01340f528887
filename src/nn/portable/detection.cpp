// The ends of single-shot detectors: the boxes that a feature map proposes, and what remains of them.
#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "nn/graph/move.h"
#include "nn/graph/scratch.h"
#include "nn/portable/boxes.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

struct Detection {
    Box box;
    uint32_t label;
    float score;
    int order;  ///< where it was found, so that equal scores have an order

    bool operator<(const Detection& other) const {
        return score > other.score || (score == other.score && order < other.order);
    }
};

/// Detections in memory that is enough for all of them.
struct Detections {
    Buf<Detection> all;
    int64_t count = 0;

    bool make(int64_t most, MemorySource memory) {
        all = Buf<Detection>::alloc(most, memory);
        return static_cast<bool>(all);
    }
    void add(const Detection& d) { all[count++] = d; }
    void sort() { std::sort(all.begin(), all.begin() + count); }
};

struct Inputs {
    Tensor<float> offsets, scores, priors;
    int count;  ///< of prior boxes

    NetStatus read(TovN_Net_Stru* net, const DetectionOutputOp& op) {
        for (uint32_t i = 0; i < 3; ++i) {
            if (!holds<float>(bottom(net, op, i)) || !bottom(net, op, i)->data) return NetStatus::invalid;
        }
        offsets = tensor<float>(bottom(net, op));
        scores = tensor<float>(bottom(net, op, 1));
        priors = tensor<float>(bottom(net, op, 2));
        count = priors.h / 4;
        const bool fits = scores.n == offsets.n && priors.n >= 1 && priors.item >= 8 * ptrdiff_t{count} &&
                          offsets.item >= 4 * ptrdiff_t{count} &&
                          scores.item >= ptrdiff_t{count} * op.num_classes;
        return fits ? NetStatus::ok : NetStatus::badShape;
    }
    Box box(int n, int i) const {
        // Networks have one set of priors for all images.
        const float* const prior = priors.planeAt(n < priors.n ? n : 0, 0);
        return decode(prior + 4 * i, prior + priors.volume + 4 * i, offsets.planeAt(n, 0) + 4 * i);
    }
};

/// Adds to `kept` the best of one class that don't overlap a better one.
void keepBest(const DetectionOutputOp& op, Detections& candidates, Detections& kept) {
    candidates.sort();
    const int64_t first = kept.count;
    const int64_t count =
        std::min<int64_t>(candidates.count, std::max(static_cast<int32_t>(op.nms_top_k), 0));
    for (int64_t i = 0; i < count; ++i) {
        const Detection& d = candidates.all[i];
        const bool covered = std::any_of(
            kept.all.begin() + first, kept.all.begin() + kept.count,
            [&](const Detection& better) { return !(overlap(better.box, d.box) <= op.nms_threshold); });
        if (covered) continue;
        kept.add(d);
        kept.all[kept.count - 1].order = static_cast<int>(kept.count);
    }
}

void detect(const DetectionOutputOp& op, const Inputs& in, int n, const Box* boxes, Detections& candidates,
            Detections& kept) {
    kept.count = 0;
    for (uint32_t label = 0; label < op.num_classes; ++label) {
        if (label == op.background_label_id) continue;
        candidates.count = 0;
        for (int i = 0; i < in.count; ++i) {
            const float score = in.scores.planeAt(n, 0)[ptrdiff_t{i} * op.num_classes + label];
            if (score > op.confidence_threshold) candidates.add({boxes[i], label, score, i});
        }
        keepBest(op, candidates, kept);
    }
    kept.sort();
}

}  // namespace

NetStatus priorbox(TovN_Net_Stru* net, PriorboxOp& op) {
    if (!holds<float>(top(net, op))) return kSkipped;
    const TovN_Blob_Stru *const layer = bottom(net, op), *const image = bottom(net, op, 1);
    const auto out = tensor<float>(top(net, op));
    const int h = layer->dims[2], w = layer->dims[3];
    const int64_t cells = int64_t{h} * w, values = 4 * cells * op.num_priors;
    if (boxesPerCell(op) != op.num_priors || out.plane < values || out.item < out.plane + values) {
        return NetStatus::badShape;
    }
    const bool own = op.img_w != 0 && op.img_h != 0;
    if (!own && !image) return NetStatus::invalid;
    const auto imageW = static_cast<float>(own ? op.img_w : image->dims[3]);
    const auto imageH = static_cast<float>(own ? op.img_h : image->dims[2]);
    const bool steps = op.step_h != 0 && op.step_w != 0;
    const float stepW = steps ? op.step_w : imageW / static_cast<float>(w);
    const float stepH = steps ? op.step_h : imageH / static_cast<float>(h);

    CellBoxes boxes{op, imageW, imageH, out.data};
    const auto addStretched = [&](float x, float y, float side, float ratio) {
        const float root = std::sqrt(ratio);
        boxes.add<double>(x, y, side * root, side / root);
    };
    for (int y = 0; y < h; ++y) {
        for (int x = 0; x < w; ++x) {
            boxes.all(stepW * (op.offset + static_cast<float>(x)),
                      stepH * (op.offset + static_cast<float>(y)), addStretched);
        }
    }
    float* const variances = out.data + out.plane;
    for (int64_t i = 0; i < values; ++i) variances[i] = op.variance[op.variance_count == 1 ? 0 : i % 4];
    return NetStatus::ok;
}

NetStatus detectionOutput(TovN_Net_Stru* net, DetectionOutputOp& op) {
    constexpr int kValues = 7;
    Inputs in;
    NN_TRY(in.read(net, op));
    const auto out = tensor<float>(top(net, op));
    NN_TRY(fill(view(top(net, op)), 0));

    const int64_t perClass = std::min<int64_t>(in.count, std::max(static_cast<int32_t>(op.nms_top_k), 0));
    const auto boxes = Buf<Box>::alloc(in.count, scratch(net));
    Detections candidates, kept;
    if (!boxes || !candidates.make(in.count, scratch(net)) ||
        !kept.make(perClass * op.num_classes, scratch(net))) {
        return refuse("malloc fail.", NetStatus::noMemory);
    }
    const ptrdiff_t rows = out.n * out.item / kValues;
    ptrdiff_t row = 0;
    for (int n = 0; n < in.offsets.n; ++n) {
        for (int i = 0; i < in.count; ++i) boxes[i] = in.box(n, i);
        detect(op, in, n, boxes.data(), candidates, kept);
        const int64_t count = std::min<int64_t>(kept.count, std::max(op.keep_top_k, 0));
        if (row + count > rows) return NetStatus::badShape;
        for (int64_t i = 0; i < count; ++i, ++row) {
            const Detection& d = kept.all[i];
            const float values[kValues] = {static_cast<float>(n),
                                           static_cast<float>(d.label),
                                           d.score,
                                           d.box.x0,
                                           d.box.y0,
                                           d.box.x1,
                                           d.box.y1};
            std::copy_n(values, kValues, out.data + row * kValues);
        }
    }
    return NetStatus::ok;
}

}  // namespace tov::nn::portable
