// Where the chroma of each camera format lies, and how large the planes of all formats are.
#pragma once

#include "tovalin/toolkit/skin_objects.h"

namespace tov::skin {

/// Sample i of a row lies at `first` + i `step` of its plane; 2 columns and 2^shiftY rows share one.
struct ChromaLayout {
    int planes;  ///< beside the luma plane; 0: the format isn't one of these
    int planeU, firstU, planeV, firstV, step, shiftY;
};

constexpr ChromaLayout chromaOf(int64_t format) {
    switch (format) {
        case MSKD_NV21:
            return {1, 1, 1, 1, 0, 2, 1};
        case MSKD_NV12:
            return {1, 1, 0, 1, 1, 2, 1};
        case MSKD_I420:
            return {2, 1, 0, 2, 0, 1, 1};
        case MSKD_NV16:
            return {1, 1, 0, 1, 1, 2, 0};
        case MSKD_I422:
            return {2, 1, 0, 2, 0, 1, 0};
        default:
            return {};
    }
}

struct PlaneSize {
    int64_t rowBytes = 0, rows = 0;
};
struct Layout {
    int planes = 0;  ///< 0: the format isn't known
    PlaneSize plane[3];
};

constexpr Layout layoutOf(int64_t format, int64_t width, int64_t height) {
    if (format == MSKD_BGR || format == MSKD_YUV444) return {1, {{3 * width, height}}};
    if (format == MSKD_YUYV) return {1, {{2 * width, height}}};
    const ChromaLayout c = chromaOf(format);
    if (c.planes == 0) return {};
    const PlaneSize chroma{width / 2 * c.step, c.shiftY ? height / 2 : height};
    return {1 + c.planes, {{width, height}, chroma, chroma}};
}

}  // namespace tov::skin
