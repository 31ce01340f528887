// From the network's scores to probabilities and masks.
#include <algorithm>
#include <cmath>
#include <limits>

#include "base/numeric.h"
#include "tovalin/toolkit/segmentation_tools.h"

namespace {

// Sizes that aren't positive give 0, so the loops below don't run and the functions still return
// 0.
int64_t pixels(int32_t width, int32_t height) {
    return width > 0 && height > 0 ? int64_t{width} * height : 0;
}

/// `value` where the second class is at least as likely.
int32_t markSecondClass(const float* scores, int32_t width, int32_t height, uint8_t* output, uint8_t value) {
    if (!scores || !output) return 2;
    const int64_t size = pixels(width, height);
    // The second class's plane follows the first, `size` floats on. A tie gets `value`: 0.3
    // against 0.3 is 0.
    for (int64_t i = 0; i < size; ++i) output[i] = scores[i] - scores[size + i] <= 0 ? value : 0;
    return 0;
}

}  // namespace

// Works in place, so the scores are gone afterwards, and a second call would take the
// probabilities for scores.
int32_t adpseg_softmax_floatout(PlatMemHandle, float* scores, int32_t width, int32_t height, int32_t channels,
                                int32_t) {
    if (!scores) return 2;
    const int64_t size = pixels(width, height);
    if (channels == 2) {
        for (int64_t i = 0; i < size; ++i) {
            // The greater score's exponent is 0, so that none overflows.
            const float most = std::max(scores[i], scores[size + i]);
            // Scores 2 and 0 become exponents 0 and -2, so 1 and 0.135, and the first class gets 1
            // / 1.135 = 0.88.
            const float first = std::exp(scores[i] - most), second = std::exp(scores[size + i] - most);
            scores[i] = first / (first + second);
            scores[size + i] = 1 - scores[i];
        }
        return 0;
    }
    for (int64_t i = 0; i < size; ++i) {
        float most = std::numeric_limits<float>::lowest(), sum = 0;
        for (int c = 0; c < channels; ++c) most = std::max(most, scores[c * size + i]);
        // For finite scores the greatest turns into 1, so the sum that divides them is at least 1.
        for (int c = 0; c < channels; ++c)
            sum += scores[c * size + i] = std::exp(scores[c * size + i] - most);
        for (int c = 0; c < channels; ++c) scores[c * size + i] /= sum;
    }
    return 0;
}

int32_t argmax(const float* scores, uint8_t* output, int32_t width, int32_t height, int32_t channels) {
    if (!scores || !output) return 2;
    const int64_t size = pixels(width, height);
    for (int64_t i = 0; i < size; ++i) {
        int best = 0;
        // Only a greater score replaces the best, so a tie goes to the lower class.
        for (int c = 1; c < channels; ++c)
            if (scores[c * size + i] > scores[best * size + i]) best = c;
        output[i] = static_cast<uint8_t>(best);
    }
    return 0;
}

int32_t PreMaskAdjust(const float* scores, int32_t width, int32_t height, uint8_t* output) {
    return markSecondClass(scores, width, height, output, 255);
}
int32_t PreMaskAdjust_old(const float* scores, int32_t width, int32_t height, uint8_t* output) {
    return markSecondClass(scores, width, height, output, 127);
}

int32_t SegClf2Mask(float* scores, int32_t width, int32_t height, uint8_t* output, int32_t channel) {
    if (!scores || !output) return 2;
    const int64_t size = pixels(width, height);
    // Any channel but 1 means the first plane. The probabilities go to the first plane whichever
    // is chosen, so `scores` is changed; the second plane stays.
    const int64_t own = channel == 1 ? size : 0, other = size - own;
    float least = std::numeric_limits<float>::max(), most = 0;
    for (int64_t i = 0; i < size; ++i) {
        const float sure = std::exp(scores[own + i]), sum = sure + std::exp(scores[other + i]);
        // Where these leave the range of floats, their quotient still has a value.
        const bool inside = sum > 0 && sum <= std::numeric_limits<float>::max();
        // Scores of 100 and 98 both overflow as powers of e, but their difference gives 1 / (1 +
        // exp(-2)) = 0.88.
        const float p = inside ? sure / sum : 1 / (1 + std::exp(scores[other + i] - scores[own + i]));
        scores[i] = p;
        least = std::min(least, p);
        most = std::max(most, p);
    }
    // One probability all over says nothing about where somebody is.
    const float range = most > least ? most - least : 1;
    // Probabilities from 0.2 to 0.7 spread over 0 to 255, so 0.45 comes to 127.5 before the
    // conversion. If all are equal, the whole mask is 0.
    for (int64_t i = 0; i < size; ++i) output[i] = tov::truncSat<uint8_t>((scores[i] - least) * 255 / range);
    return 0;
}
