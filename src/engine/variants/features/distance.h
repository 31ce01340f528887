// How unlike two descriptors are.
#pragma once

namespace tov {

/// The squared distance. Eight sums side by side, so that the compiler can use whole vectors.
inline float squaredDistance(const float* a, const float* b, int dim) {
    float sums[8] = {};
    int i = 0;
    for (; i + 8 <= dim; i += 8)
        for (int k = 0; k < 8; ++k) {
            const float d = a[i + k] - b[i + k];
            sums[k] += d * d;
        }
    for (int k = 0; i < dim; ++i, ++k) {
        const float d = a[i] - b[i];
        sums[k] += d * d;
    }
    return ((sums[0] + sums[4]) + (sums[1] + sums[5])) + ((sums[2] + sums[6]) + (sums[3] + sums[7]));
}

}  // namespace tov
