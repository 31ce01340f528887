#include "nn/vector/detection.h"

#include <algorithm>
#include <cstring>

#include "nn/portable/boxes.h"
#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;
using portable::Box;

namespace {

/// Detections as the exported functions have them.
struct Found {
    Box* boxes;
    int32_t* labels;
    float* scores;
    int32_t count = 0;

    void add(const Box& box, int32_t label, float score) {
        boxes[count] = box;
        labels[count] = label;
        scores[count++] = score;
    }
    void sort() { mf_TovN_DetectionSortByScore(&boxes->x0, labels, scores, 0, count - 1); }
};

/// Memory for all of them.
class Memory {
  public:
    Memory(int64_t count, tov::MemorySource handle)
        : boxes_(tov::Buf<Box>::alloc(count, handle)),
          labels_(tov::Buf<int32_t>::alloc(count, handle)),
          scores_(tov::Buf<float>::alloc(count, handle)) {}
    explicit operator bool() const { return boxes_ && labels_ && scores_; }
    Found found() const { return {boxes_.data(), labels_.data(), scores_.data()}; }

  private:
    tov::Buf<Box> boxes_;
    tov::Buf<int32_t> labels_;
    tov::Buf<float> scores_;
};

/// What an operator's inputs hold for one image.
struct Image {
    const float *scores, *offsets, *priors;
    ptrdiff_t scorePlane, offsetPlane, priorPlane;
    int count;

    Box box(int i) const {
        float offset[4];
        for (int k = 0; k < 4; ++k) offset[k] = offsets[(4 * i + k) * offsetPlane];
        return portable::decode(priors + 4 * i, priors + priorPlane + 4 * i, offset);
    }
};

struct Limits {
    int classes, mostPerClass, most, background;
    float score, overlap;
};

/// The best detections of all classes, best first.
NetStatus detect(const Image& in, const Limits& limits, tov::MemorySource memory, Found& all) {
    const Memory candidateMemory(in.count, memory);
    const auto boxes = tov::Buf<Box>::alloc(in.count, memory);
    const auto kept = tov::Buf<int32_t>::alloc(std::max(std::min(limits.mostPerClass, in.count), 0), memory);
    if (!candidateMemory || !boxes || !kept) return NetStatus::noMemory;
    for (int i = 0; i < in.count; ++i) boxes[i] = in.box(i);
    for (int label = 0; label < limits.classes; ++label) {
        if (label == limits.background) continue;
        Found candidates = candidateMemory.found();
        for (int i = 0; i < in.count; ++i) {
            const float score = in.scores[(ptrdiff_t{i} * limits.classes + label) * in.scorePlane];
            if (score > limits.score) candidates.add(boxes[i], label, score);
        }
        candidates.sort();
        const int32_t count = mfNmsSortedBBoxes(&candidates.boxes->x0,
                                                std::min(candidates.count, static_cast<int32_t>(kept.size())),
                                                limits.overlap, kept.data());
        for (int32_t i = 0; i < count; ++i) {
            all.add(candidates.boxes[kept[i]], label, candidates.scores[kept[i]]);
        }
    }
    all.sort();
    return NetStatus::ok;
}

NetStatus writeDetections(const Image& in, const Limits& limits, int image, float* out, int64_t room,
                          tov::MemorySource memory) {
    constexpr const char* kName = "mf_TovN_DetectionOutput_C_FL";
    constexpr int kValues = 7;
    const auto inside = [](float x) { return x > 0 && x < 1; };
    if (!in.scores || !in.offsets || !in.priors || !out) return NetStatus::invalid;
    if (!inside(limits.overlap) || !inside(limits.score)) {
        return fail({kName, 324}, NetStatus::invalid,
                    "[ERROR] fNmsThreshold:%f and fConfidenceThreshold:%f.\n", double{limits.overlap},
                    double{limits.score});
    }
    const int64_t perClass = std::clamp(limits.mostPerClass, 0, in.count);
    const Memory allMemory(perClass * std::max(limits.classes, 0), memory);
    Found all = allMemory.found();
    if (!allMemory || detect(in, limits, memory, all) != NetStatus::ok) {
        return fail({kName, 345}, NetStatus::noMemory, "[ERROR] Malloc the whole memory in detectionoutput.");
    }
    std::fill_n(out, room, 0.0f);
    const int64_t count = std::clamp(limits.most, 0, all.count);
    if (count > 0 && count * kValues > room) return NetStatus::invalid;
    for (int64_t i = 0; i < count; ++i) {
        const Box& b = all.boxes[i];
        const float row[kValues] = {static_cast<float>(image),
                                    static_cast<float>(all.labels[i]),
                                    all.scores[i],
                                    b.x0,
                                    b.y0,
                                    b.x1,
                                    b.y1};
        std::copy_n(row, kValues, out + i * kValues);
    }
    return NetStatus::ok;
}

}  // namespace

void mf_TovN_DetectionSortByScore(float* boxes, int32_t* labels, float* scores, int32_t first, int32_t last) {
    while (first < last) {
        const float pivot = scores[(first + last) / 2];
        int32_t i = first, j = last;
        while (i <= j) {
            while (scores[i] > pivot) ++i;
            while (scores[j] < pivot) --j;
            if (i > j) break;
            std::swap_ranges(boxes + 4 * i, boxes + 4 * i + 4, boxes + 4 * j);
            std::swap(labels[i], labels[j]);
            std::swap(scores[i++], scores[j--]);
        }
        mf_TovN_DetectionSortByScore(boxes, labels, scores, first, j);
        first = i;
    }
}

int32_t mfNmsSortedBBoxes(const float* boxes, int32_t count, float threshold, int32_t* kept) {
    const auto box = [&](int32_t i) {
        return Box{boxes[4 * i], boxes[4 * i + 1], boxes[4 * i + 2], boxes[4 * i + 3]};
    };
    int32_t n = 0;
    for (int32_t i = 0; i < count; ++i) {
        const bool covered = std::any_of(kept, kept + n, [&](int32_t better) {
            return portable::overlap(box(better), box(i)) > threshold;
        });
        if (!covered) kept[n++] = i;
    }
    return n;
}

NetStatus mf_TovN_DetectionOutput_C_FL(const float* scores, int32_t scorePlane, const float* offsets,
                                       int32_t offsetPlane, const float* priors, int32_t priorHeight,
                                       int32_t priorPlane, float* out, int32_t outHeight, int32_t outWidth,
                                       int32_t classes, int32_t mostPerClass, int32_t most,
                                       int32_t background, int32_t image, uint32_t, void*, float*,
                                       float scoreThreshold, float overlapThreshold) {
    return writeDetections({scores, offsets, priors, scorePlane, offsetPlane, priorPlane, priorHeight / 4},
                           {classes, mostPerClass, most, background, scoreThreshold, overlapThreshold}, image,
                           out, int64_t{outHeight} * outWidth, nullptr);
}

NetStatus mf_TovN_DetectionOutput_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_DetectionOutput_OpEnv_Neon_run";
    const auto& op = *at<DetectionOutputOp>(net, offset);
    if (!holds<float>(top(net, op))) {
        return fail({kName, 92}, NetStatus::invalid,
                    "[ERROR] The data type (U8) is not supported in detectionouput.");
    }
    const auto offsets = tensor<float>(bottom(net, op)), scores = tensor<float>(bottom(net, op, 1)),
               priors = tensor<float>(bottom(net, op, 2)), out = tensor<float>(top(net, op));
    const int count = priors.h / 4;
    const bool fits = offsets && scores && priors && offsets.n >= out.n && scores.n >= out.n &&
                      priors.n > 0 && priors.c >= 2 && offsets.c >= 4 * count &&
                      scores.c >= int64_t{count} * static_cast<int32_t>(op.num_classes);
    if (!fits) return out.n < 1 ? NetStatus::ok : NetStatus::invalid;
    const Limits limits{
        static_cast<int>(op.num_classes),         static_cast<int>(op.nms_top_k), op.keep_top_k,
        static_cast<int>(op.background_label_id), op.confidence_threshold,        op.nms_threshold};
    for (int n = 0; n < out.n; ++n) {
        // Networks have one set of priors for all images.
        const Image image{scores.planeAt(n, 0),
                          offsets.planeAt(n, 0),
                          priors.planeAt(n < priors.n ? n : 0, 0),
                          scores.plane,
                          offsets.plane,
                          priors.plane,
                          count};
        NN_TRY(
            trace(writeDetections(image, limits, n, out.planeAt(n, 0), int64_t{out.h} * out.w, scratch(net)),
                  {kName, 154}, "Error: mf_TovN_DetectionOutput_C_FL."));
    }
    return NetStatus::ok;
}
