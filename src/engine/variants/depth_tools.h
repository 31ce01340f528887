// Between disparities and the depth of a depth camera, for pairs whose planes have other sizes than the
// matcher expects, and for cameras that report amplitudes in place of confidences. The matcher's own way is
// in engine/stereo/prior_guide.h and prior_refine.h.
//
// Everywhere: disparity = scale / depth + offset, disparities in 1/16 pixel with codes below 16 minDisp.
#pragma once

#include "base/status.h"
#include "mat/image_mat.h"

namespace tov {

struct DepthScale {
    float scale;
    float offset;
};

/// What a depth camera delivers, at its own size: 13 bits of millimetres below 3 of confidence. Depths become
/// mm / 32, and 0 from `ceiling` mm on; confidences a multiple of 32.
void unpackDepthBelow(Plane<const uint16_t> words, int ceiling, Plane<uint8_t> depth,
                      Plane<uint8_t> confidence);
/// Its infrared picture, kept to 255.
void unpackInfrared(Plane<const uint16_t> words, Plane<uint8_t> infrared);

/// Depths of 0 to 255; 0 also where there is no disparity, and for points behind the camera. `depth` is
/// created.
Status disparityToDepthByte(Plane<const int16_t> disparity, int minDisp, DepthScale fit, ImageMat& depth);

/// Compares disparities with a depth plane of another size where `excluded` is 0. A mean difference of 1 to 3
/// pixels moves the offset by its whole part, and every value of `predicted` but 0 along with it. A larger
/// one clears `matchAgain`: the depth can't be right.
void disparityMaskMeanResampled(Plane<const int16_t> disparity, int minDisp, Plane<const uint8_t> depth,
                                Plane<const uint8_t> excluded, Plane<uint8_t> predicted, DepthScale& fit,
                                bool& matchAgain);

/// 255 where light comes back strongly and depth is even, 0 where noise or a step makes it worthless. `k`
/// scales the noise.
void priorConfidenceMap(Plane<const uint8_t> depth, Plane<const uint8_t> amplitude, float k,
                        Plane<uint8_t> confidence);

/// Pulls near and far apart in scenes so flat that little would be blurred: pushes what is in front of the
/// mean depth nearer, or flattens everything where that can't be told. Disparities start at 0. `rows` and
/// `columns` are the sizes of the disparities and of the depth that positions are scaled by.
struct SizeRatio {
    int disparity, depth;
};
void priorDepthShiftLegacy(Plane<int16_t> disparity, Plane<uint8_t> depth, SizeRatio rows, SizeRatio columns,
                           DepthScale fit);

}  // namespace tov
