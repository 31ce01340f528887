// The head of single-shot detectors: boxes laid over the image in advance, and what a network found in them.
#include "qcnn/kernels/detection.h"

#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "qcnn/kernels/boxes.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

/// Sizes that the second input gives.
constexpr int kOfImage = -123;

struct Grid {
    int imageWidth, imageHeight;
    float stepX, stepY;
};

// A parameter of kOfImage is replaced, others count as given. The sizes must be settled before the
// steps, which divide them: 300 pixels over 20 columns give a step of 15.
Grid gridOf(const QCNNIMG& features, const QCNNIMG& image, const QCNNPRIORBOXPARAM& p) {
    Grid g;
    g.imageWidth = p.iPriorImgWth == kOfImage ? image.iImgWth : p.iPriorImgWth;
    g.imageHeight = p.iPriorImgHgt == kOfImage ? image.iImgHgt : p.iPriorImgHgt;
    g.stepX = p.fStepWth == kOfImage ? static_cast<float>(g.imageWidth) / static_cast<float>(features.iImgWth)
                                     : p.fStepWth;
    g.stepY = p.fStepHgt == kOfImage
                  ? static_cast<float>(g.imageHeight) / static_cast<float>(features.iImgHgt)
                  : p.fStepHgt;
    return g;
}

/// All boxes around one point, in parts of the image.
Box* layBoxes(const Grid& grid, float x, float y, const QCNNVECT& minSizes, const QCNNVECT& maxSizes,
              const QCNNVECT& ratios, bool flip, Box* out) {
    const auto width = static_cast<float>(grid.imageWidth), height = static_cast<float>(grid.imageHeight);
    // Captures `out` by reference, so each call writes one box and moves on to the next place.
    const auto lay = [&](float halfWidth, float halfHeight) {
        *out++ = {(x - halfWidth) / width, (y - halfHeight) / height, (x + halfWidth) / width,
                  (y + halfHeight) / height};
    };
    for (int k = 0; k < minSizes.iVectLenth; ++k) {
        const float size = minSizes.pfVectData[k];
        lay(size * 0.5f, size * 0.5f);
        // Index k is valid because layPriors demands as many largest sizes as smallest ones, or
        // none. Sizes 30 and 60 give a square of sqrt(1800), about 42.4, a side.
        if (maxSizes.iVectLenth > 0) {
            const float between = std::sqrt(size * maxSizes.pfVectData[k]) * 0.5f;
            lay(between, between);
        }
        // The area stays while the shape changes: size 30 and ratio 2 give about 42.4 by 21.2,
        // again 900.
        for (int a = 0; a < ratios.iVectLenth; ++a) {
            const double root = std::sqrt(static_cast<double>(ratios.pfVectData[a]));
            const float halfWidth = static_cast<float>(root * size) * 0.5f;
            const float halfHeight = static_cast<float>(size / root) * 0.5f;
            lay(halfWidth, halfHeight);
            if (flip) lay(halfHeight, halfWidth);
        }
    }
    return out;
}

// Fills two rows of `length` floats: the corners of the boxes, then four variances for each.
// detect pairs box i with the network's values at i, so the order of the points and of the boxes
// around them must not change.
uint32_t layPriors(const QCNNIMG& features, const QCNNIMG& image, const QCNNPRIORBOXPARAM& p,
                   const QCNNVECT& minSizes, const QCNNVECT& maxSizes, const QCNNVECT& ratios,
                   const QCNNIMG& out) {
    // Must count exactly what layBoxes lays, since that checks no bounds: one smallest size, one
    // largest and two flipped ratios make 1 + 1 + 4 = 6.
    const int64_t each = int64_t{minSizes.iVectLenth} + maxSizes.iVectLenth +
                         int64_t{minSizes.iVectLenth} * ratios.iVectLenth * (p.iFlip ? 2 : 1);
    const int length = out.iImgWth;
    // A largest size belongs to each smallest one, and both rows must fit.
    if ((maxSizes.iVectLenth != 0 && maxSizes.iVectLenth != minSizes.iVectLenth) ||
        int64_t{pixelsOf(features)} * each * 4 > length ||
        int64_t{out.iImgChnl} * out.iImgPitch < int64_t{2} * length) {
        return 788;
    }
    const Grid grid = gridOf(features, image, p);
    Box* box = reinterpret_cast<Box*>(out.pfImgData);
    for (int h = 0; h < features.iImgHgt; ++h) {
        const float y = grid.stepY * p.fOffset + grid.stepY * static_cast<float>(h);
        float x = grid.stepX * p.fOffset;
        for (int w = 0; w < features.iImgWth; ++w, x += grid.stepX) {
            box = layBoxes(grid, x, y, minSizes, maxSizes, ratios, p.iFlip != 0, box);
        }
    }
    // A NaN fails v > 0 and becomes 0.
    if (p.iClip) {
        mapValues(length, out.pfImgData, out.pfImgData,
                  [](float v, int) { return v > 0 ? (v < 1 ? v : 1) : 0; });
    }
    // This row starts `length` floats in, whatever the pitch; detect likewise looks for the
    // variances one row width behind the prior.
    for (int i = 0; i < length / 4; ++i) std::copy_n(p.fVariance, 4, out.pfImgData + length + 4 * i);
    return 0;
}

/// Boxes with their classes and scores.
struct Detections {
    Buf<Box> boxes;
    Buf<int32_t> labels;
    Buf<float> scores;
    int count = 0;

    // add checks no room, so n must cover all boxes that will come.
    bool alloc(int64_t n) {
        boxes = Buf<Box>::alloc(n);
        labels = Buf<int32_t>::alloc(n);
        scores = Buf<float>::alloc(n);
        return boxes && labels && scores;
    }
    void add(const Box& box, int label, float score) {
        boxes[count] = box;
        labels[count] = label;
        scores[count++] = score;
    }
    // Passes the boxes as plain floats, so Box must stay four floats without padding. An empty set
    // gives the range 0..-1.
    void sort() {
        qcSortByScore(reinterpret_cast<float*>(boxes.data()), labels.data(), scores.data(), 0, count - 1);
    }
};

/// What the network moved the prior to.
Box decode(const float* prior, const float* variance, const float* delta) {
    const float width = prior[2] - prior[0], height = prior[3] - prior[1];
    // The middle moves by parts of the prior's own size: for a prior from 0.2 to 0.4, variance 0.1
    // and delta 1 take it from 0.3 to 0.32.
    const float x = (prior[0] + prior[2]) * 0.5f + width * (variance[0] * delta[0]);
    const float y = (prior[1] + prior[3]) * 0.5f + height * (variance[1] * delta[1]);
    // Gives half the new side. Delta 0 keeps the side, and variance 0.2 with delta 1 stretches it
    // by about 1.22.
    const auto grow = [](float by, float side) {
        return static_cast<float>(std::exp(static_cast<double>(by)) * static_cast<double>(side)) * 0.5f;
    };
    const float halfWidth = grow(variance[2] * delta[2], width);
    const float halfHeight = grow(variance[3] * delta[3], height);
    return {x - halfWidth, y - halfHeight, x + halfWidth, y + halfHeight};
}

// Decodes each prior once, then picks, sorts and thins out boxes class by class, and last ranks
// the survivors of all classes together.
uint32_t detect(const QCNNMAT& confidences, const QCNNMAT& places, const QCNNMAT& priors,
                const QCNNDETECTIONOUTPUTPARAM& p, const QCNNMAT& out) {
    // Negated as a whole so that a NaN threshold is refused too.
    if (!(p.fNmsThreshold > 0 && p.fNmsThreshold < 1 && p.fConfidenceThreshold > 0 &&
          p.fConfidenceThreshold < 1)) {
        QCNN_LOG("Error: fNmsThreshold:%f and fConfidenceThreshold:%f.\n",
                 static_cast<double>(p.fNmsThreshold), static_cast<double>(p.fConfidenceThreshold));
        return 835;
    }
    const int n = std::max(priors.iMatWth / 4, 0), classes = std::max(p.iNumClasses, 0);
    if (!n) return 0;  // a damaged network may still have any number of classes
    const int most = std::clamp(p.iNmsTopK, 0, n);
    const auto boxes = Buf<Box>::alloc(n);
    if (!boxes) {
        QCNN_LOG("Error: Malloc pfBBoxes.\n");
        return 835;
    }
    const auto kept = Buf<int>::alloc(most);
    Detections found, all;
    // `found` serves one class at a time and a prior enters it at most once, so n is enough. `all`
    // takes up to `most` from each class.
    if (!kept || !found.alloc(n) || !all.alloc(int64_t{classes} * most)) return 835;

    for (int i = 0; i < n; ++i) {
        const float* const prior = priors.pfMatData + 4 * i;
        boxes[i] = decode(prior, prior + priors.iMatWth, places.pfMatData + 4 * i);
    }
    for (int c = 0; c < classes; ++c) {
        if (c == p.iBackgroundLabelId) continue;
        found.count = 0;
        for (int i = 0; i < n; ++i) {
            // The scores of one prior lie together, one for each class: with 21 classes, class 3
            // of prior 2 is at 45.
            const float score = confidences.pfMatData[static_cast<ptrdiff_t>(i) * classes + c];
            if (score > p.fConfidenceThreshold) found.add(boxes[i], c, score);
        }
        // Sorting has to come first: the cut to `most` then drops the weakest, and `kept` holds
        // places in the sorted order. As classes are thinned out separately, overlapping boxes of
        // different classes don't displace each other.
        found.sort();
        const int stay =
            thinOut(found.boxes.data(), std::min(found.count, most), p.fNmsThreshold, 0, kept.data());
        for (int k = 0; k < stay; ++k) all.add(found.boxes[kept[k]], c, found.scores[kept[k]]);
    }
    all.sort();
    // Only whole rows of six floats are written. A negative iKeepTopK writes none.
    const int64_t room = int64_t{out.iMatHgt} * out.iMatWth / 6;
    float* row = out.pfMatData;
    for (int i = 0; i < std::min<int64_t>({all.count, p.iKeepTopK, room}); ++i) {
        const Box& b = all.boxes[i];
        for (const float v : {static_cast<float>(all.labels[i]), all.scores[i], b.x1, b.y1, b.x2, b.y2}) {
            *row++ = v;
        }
    }
    return 0;
}

}  // namespace
}  // namespace tov

void qcSortByScore(float* boxes, int32_t* labels, float* scores, int32_t lo, int32_t hi) {
    // sortByScore goes by `scores`, and this callback moves box, label and score together, so that
    // an index goes on meaning the same detection in all three arrays.
    tov::sortByScore(scores, lo, hi, [=](int i, int j) {
        std::swap_ranges(boxes + 4 * i, boxes + 4 * i + 4, boxes + 4 * j);
        std::swap(labels[i], labels[j]);
        std::swap(scores[i], scores[j]);
    });
}

uint32_t qcPriorBox_c_Sgl(const QCNNIMG* features, const QCNNIMG* image, const QCNNPRIORBOXPARAM* param,
                          const QCNNVECT* minSizes, const QCNNVECT* maxSizes, const QCNNVECT* aspectRatios,
                          const QCNNIMG* out) {
    if (!features || !image || !param || !minSizes || !maxSizes || !aspectRatios || !out) {
        QCNN_LOG(
            "pstInImg0: %p, pstInImg1: %p, pstPriorBoxParam: %p, pstMinSizes: %p, pstMaxSizes: %p, "
            "pstAspectRatios: %p, pstOutImg: %p\n",
            features, image, param, minSizes, maxSizes, aspectRatios, out);
        return 786;
    }
    // Even an empty list needs a data pointer: no largest sizes means length 0, not null.
    if (!minSizes->pfVectData || !maxSizes->pfVectData || !aspectRatios->pfVectData || !out->pfImgData) {
        return 787;
    }
    return tov::layPriors(*features, *image, *param, *minSizes, *maxSizes, *aspectRatios, *out);
}

uint32_t qcDetectionOutput_c_Sgl(const QCNNMAT* confidences, const QCNNMAT* places, const QCNNMAT* priors,
                                 const QCNNDETECTIONOUTPUTPARAM* param, const QCNNMAT* out) {
    if (!confidences || !places || !priors || !param || !out) return 834;
    if (!confidences->pfMatData || !places->pfMatData || !priors->pfMatData || !out->pfMatData) return 835;
    return tov::detect(*confidences, *places, *priors, *param, *out);
}
