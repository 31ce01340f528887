// Where the chroma of each camera format lies.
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

}  // namespace tov::skin
