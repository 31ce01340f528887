// Resampling: the caller's image becomes a small gray one and a mask of what may be skin.
#pragma once

#include <algorithm>

#include "base/plane.h"
#include "tovalin/faces.h"

namespace tov {

/// Bilinear sampling along one side: sample i lies at (i + 1/2) step - 1/2 source pixels, in 1/65536.
class Axis {
  public:
    struct Sample {
        int first, second;  ///< pixels
        int32_t weight;     ///< of the second one, up to 65536
    };

    Axis(int pixels, int64_t step) : pixels_(pixels), step_(step) {}

    Sample at(int i) const {
        const int64_t c = (step_ >> 1) - 32768 + i * step_;
        if (c < 0 || pixels_ < 2) return {0, pixels_ > 1, 0};
        const int64_t first = c >> 16;
        if (first > pixels_ - 2) return {pixels_ - 2, pixels_ - 1, 65536};
        return {static_cast<int>(first), static_cast<int>(first) + 1, static_cast<int32_t>(c & 0xffff)};
    }

  private:
    int pixels_;
    int64_t step_;
};

/// A picture of what lies around a place, along one side: which of its pixels the source reaches, and where
/// in the source pixel 0 begins. `step` source pixels for one, with `bits` behind the point.
struct Around {
    int first, end;
    int64_t origin;

    /// The first pixel is a multiple of `unit`, or 0.
    Around(int size, int sourceSize, int centre, int64_t step, int64_t inverse, int unit, int bits) {
        const int64_t half = int64_t{1} << (bits - 1), reach = (step * size + half) >> (bits + 1);
        const auto pixels = [=](int64_t beyond) { return ((1 + beyond) * inverse + half) >> bits; };
        const int64_t missing = reach > centre ? pixels(reach - centre) : 0;
        const int64_t over = reach + centre >= sourceSize ? pixels(reach + centre - sourceSize) : 0;
        first = static_cast<int>(std::min<int64_t>((missing + unit - 1) / unit * unit, size));
        end = static_cast<int>(std::max<int64_t>(size - over, first));
        origin = centre - ((size / 2 * step + half) >> bits);
    }
};

/// `factor` source pixels for one.
int64_t zoomStep(double factor);

/// An image that the detector can read, with the pitches that its rows really have. `width` and `height` may
/// be less than the caller's.
struct SourceImage {
    uint32_t format = 0;
    int width = 0, height = 0;
    const uint8_t* planes[3] = {};
    ptrdiff_t pitches[3] = {};

    /// Returns what is wrong with an image of an unknown format, or with missing planes or rows that overlap;
    /// else null.
    static const char* open(const __tag_PXFR_OFFSCREEN& image, int width, int height, SourceImage& out);
    /// The part from (x, y) on, for its gray values only.
    SourceImage grayFrom(int x, int y) const;
};

void zoomToGray(const SourceImage& image, int64_t step, Plane<uint8_t> gray);

/// Clears every pixel of `mask`, which is half as large as the gray image, whose colour no skin has.
void clearWhereNoSkin(const SourceImage& image, int64_t step, Plane<uint8_t> mask);

void zoomGray(Plane<const uint8_t> src, int64_t step, Plane<uint8_t> dst);

}  // namespace tov

struct KfdFaceEngine;

TOV_C_BEGIN

/// Mode 1: the engine's image becomes its gray working image and the skin mask. Mode 0: the working image
/// becomes the scan image of the current scale.
TOV_API void ZoomFDAndToGray_YUV422(KfdFaceEngine* engine, KfdTrackList* tracks, int32_t mode);
/// Fills the canvas with the part of the engine's image between two corners, both included.
TOV_API void ZoomFDAndToGray_Verify_ROI(KfdFaceEngine* engine, KfdPoint topLeft, KfdPoint bottomRight,
                                        const KfdImage* canvas);

TOV_C_END
