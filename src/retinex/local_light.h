// How bright each place of a picture is, and how much its details stand out.
#pragma once

#include <algorithm>
#include <array>

#include "base/buf.h"
#include "retinex/light_image.h"

namespace tov {

/// Everything that differs between layouts once their samples are found.
struct LightStyle {
    /// What the border weights let the corners have less of.
    enum class Border { none, gain, colour };

    bool plainLuma = false;  ///< the scene's maps of luma and chroma aren't applied
    bool blockGain = false;  ///< one gain for 2 x 2 pixels; else each pixel its own
    Border border = Border::none;
    bool calmerChroma = false;         ///< the chroma of nearly black places gains even less than their luma
    int darkLeast = 80, darkStep = 2;  ///< how the map of dark places fades
    bool reports = true;               ///< tells the host how far it is while it rewrites the picture
};

/// How many pixels share a measurement, each way. Coarser ones take less time and follow the light less
/// closely.
enum class LightBlocks { of2 = 1, of4, of8 };

/// Planes with a value for each block; incomplete blocks repeat the last whole one.
struct LocalLight {
    Buf<int16_t> pixels;
    Plane<int16_t> mean;       ///< of the logarithms around
    Plane<int16_t> deviation;  ///< lightDeviation of the details
    Plane<int16_t> dark;       ///< the luma of the place, 0 to 255
    int factor = 1;            ///< 2 x 2 pixels of the picture for each value, each way
    int lastRow = 0;           ///< of whole blocks
};

/// `logs` gives each luma's logarithm. The mean starts from all of 2 x 2 pixels or from the first. Invalid: a
/// picture smaller than a block.
template <bool firstPixelOnly>
Status measureLight(QcvParallelPool* pool, const LightImage& image, const std::array<int16_t, 256>& logs,
                    LightBlocks blocks, int pyramidPercent, LocalLight& out);
inline constexpr auto& kdlPyramidFilter_UYVY = measureLight<true>;
inline constexpr auto& kdlPyramidFilter_YUY2 = measureLight<true>;
inline constexpr auto& kdlPyramidFilter_YUVPlanar = measureLight<false>;

/// The light of 2 x 2 pixels each, along two rows of the picture.
struct MeasuredRow {
    const int16_t *mean, *deviation, *dark;
};

/// Brings the measurements to every 2 x 2 pixels, as they are needed.
class LightRows {
  public:
    LightRows(const LocalLight& light, int bands);
    explicit operator bool() const { return light_.factor == 1 || rows_; }

    /// Good until the band's next call.
    MeasuredRow at(int pair, int band) const;
    /// The pair of rows whose light that is: those behind the last whole block have that one's.
    int measured(int pair) const { return std::min(pair, light_.factor * light_.lastRow); }

  private:
    const int16_t* row(Plane<const int16_t> plane, int pair, int16_t* out) const;

    const LocalLight& light_;
    int length_;
    Buf<int16_t> rows_;
};

}  // namespace tov
