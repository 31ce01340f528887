// How much each pixel is the middle of a blob, at several sizes: the determinant of the second derivatives,
// with boxes in place of smooth filters.
#pragma once

#include "engine/variants/features/integral.h"

namespace tov {

struct HessianParams {
    int intervals = 3;         ///< filter sizes for each octave, 1 or more
    int octaves = 1;           ///< each with half the resolution of the one before; 1 to 5
    int initSample = 1;        ///< pixels from one sample to the next in the first octave
    float threshold = 55;      ///< least response; the image's brightness decides, if it is known
    bool brightScene = false;  ///< accept weaker points in bright images
    /// Samples along the edges that have no response.
    int marginTop = 0, marginBottom = 0, marginLeft = 0, marginRight = 0;
};

struct ResponseLayer {
    int step;        ///< image pixels from one sample to the next
    int filterSize;  ///< side of the filter in image pixels
    Plane<float> responses;
};

struct ResponseLayers {
    Buf<ResponseLayer> layers;  ///< octave by octave, with growing filters
    Buf<float> responses;
};

/// The largest filter's side, which is the border that the integral image needs.
int largestFilter(const HessianParams& params);

/// With steps of 1, 2 and 4, columns count in groups of four; behind the last whole one, responses stay 0.
Status buildResponseLayers(QcvParallelPool* pool, const IntegralImage& image, const HessianParams& params,
                           ResponseLayers& result);

}  // namespace tov
