// Polygons, sizes, a matrix and outlines.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/numeric.h"
#include "tovalin/toolkit/bitmap.h"

int32_t Utils_PolyFill(uint8_t* image, int32_t pitch, const __tag_rect* clip, const __tag_point* points,
                       int32_t count, int32_t* crossings, uint8_t value) {
    if (!image || !clip || !points || !crossings) return TOV_INVALID;
    for (int y = clip->top; y < clip->bottom; ++y) {
        int32_t* end = crossings;
        for (int i = 0, j = count - 1; i < count; j = i++) {
            const __tag_point a = points[i], b = points[j];
            if ((a.y < y && y <= b.y) || (b.y < y && y <= a.y))
                *end++ = static_cast<int32_t>(a.x + (int64_t{b.x} - a.x) * (int64_t{y} - a.y) /
                                                        (int64_t{b.y} - a.y));
        }
        std::sort(crossings, end);
        // Every closed outline crosses a row an even number of times.
        for (const int32_t* c = crossings; c < end; c += 2) {
            const int left = std::max(c[0], clip->left), right = std::min(c[1], clip->right);
            if (left < right)
                std::memset(image + int64_t{y} * pitch + left, value, static_cast<size_t>(right - left));
        }
    }
    return TOV_OK;
}

int32_t Utils_getFitInSize(int32_t width, int32_t height, int32_t boxWidth, int32_t boxHeight,
                           int32_t* fitWidth, int32_t* fitHeight) {
    const bool isHigh = int64_t{boxHeight} * width <= int64_t{boxWidth} * height;
    const auto scaled = [](int32_t box, int32_t side, int32_t other) {
        return tov::truncSat<int32_t>(static_cast<float>(box) / static_cast<float>(side) *
                                      static_cast<float>(other));
    };
    if (fitWidth) *fitWidth = isHigh ? scaled(boxHeight, height, width) : boxWidth;
    if (fitHeight) *fitHeight = isHigh ? boxHeight : scaled(boxWidth, width, height);
    return TOV_OK;
}

int32_t inverseMatrix_3x3(const float m[9], float inverse[9]) {
    if (!m || !inverse) return TOV_INVALID;
    const float det = m[0] * (m[4] * m[8] - m[7] * m[5]) - m[1] * (m[8] * m[3] - m[5] * m[6]) +
                      m[2] * (m[7] * m[3] - m[4] * m[6]);
    if (!(std::fabs(static_cast<double>(det)) >= 1e-6)) return TOV_INVALID;
    const float f = 1 / det;
    const float result[9] = {
        (m[4] * m[8] - m[5] * m[7]) * f, (m[2] * m[7] - m[1] * m[8]) * f, (m[1] * m[5] - m[2] * m[4]) * f,
        (m[5] * m[6] - m[3] * m[8]) * f, (m[0] * m[8] - m[2] * m[6]) * f, (m[2] * m[3] - m[0] * m[5]) * f,
        (m[3] * m[7] - m[4] * m[6]) * f, (m[1] * m[6] - m[0] * m[7]) * f, (m[0] * m[4] - m[1] * m[3]) * f};
    std::copy_n(result, 9, inverse);
    return TOV_OK;
}

int32_t outlineConvert220To95(const __tag_point outline[220], __tag_point reduced[95]) {
    if (!outline || !reduced) return TOV_INVALID;
    const auto take = [&](int first, int last, int step) {
        for (int i = first; i <= last; i += step) *reduced++ = outline[i];
    };
    take(0, 36, 2);
    take(37, 147, 2);
    take(148, 205, 3);
    return TOV_OK;
}

int32_t Utils_ConvertOutline220To95(const __tag_point outline[220], __tag_point reduced[95]) {
    return outlineConvert220To95(outline, reduced);
}
