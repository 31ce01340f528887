/*
 * Makes a synthetic photograph of a larger scene: cut from its middle, turned, shifted, brightened
 * and given noise. expose() goes through the target pixels and finds for each the place in the
 * scene that it shows. The colour there is interpolated, relit through a table in RGB and stored
 * again as luma and interleaved chroma. Noise depends only on the settings and the position, so
 * the order in which row pairs are worked on does not change the picture.
 */
#include "support/scene/exposure.h"

#include <algorithm>
#include <cmath>

#include "support/scene/row_pairs.h"

namespace tov::scene {
namespace {

constexpr double kPi = 3.14159265358979323846;

/// What one 8-bit value becomes when the light grows: out of linear light and back, as sRGB encodes it.
class Curve {
  public:
    explicit Curve(double light) {
        for (size_t i = 0; i < table_.size(); ++i) {
            // The table has 16 steps for each 8-bit level, from 0 to 255 inclusive, which makes
            // 4081 entries. Light beyond white is cut off at 255.
            const double x = static_cast<double>(i) / kSteps / 255;
            const double linear = light * (x <= 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4));
            const double y = linear <= 0.0031308 ? linear * 12.92 : 1.055 * std::pow(linear, 1 / 2.4) - 0.055;
            table_[i] = static_cast<float>(255 * std::min(y, 1.0));
        }
    }
    float operator()(float x) const {
        return table_[static_cast<size_t>(std::clamp(x, 0.0f, 255.0f) * kSteps + 0.5f)];
    }

  private:
    static constexpr int kSteps = 16;
    std::array<float, 255 * kSteps + 1> table_{};
};

/// Between the four nearest samples of a plane whose elements are `stride` bytes apart.
float sample(const uint8_t* plane, int pitch, int width, int height, int stride, double x, double y) {
    // Stopping short of the last sample keeps the right and lower neighbours inside the plane: at
    // width 4, x is at most 2.999 and columns 2 and 3 are read. Width and height must be at least
    // 2.
    x = std::clamp(x, 0.0, width - 1.001);
    y = std::clamp(y, 0.0, height - 1.001);
    const int ix = static_cast<int>(x), iy = static_cast<int>(y);
    const float fx = static_cast<float>(x - ix), fy = static_cast<float>(y - iy);
    const uint8_t* const p = plane + static_cast<ptrdiff_t>(iy) * pitch + ix * stride;
    const float top = static_cast<float>(p[0]) * (1 - fx) + static_cast<float>(p[stride]) * fx;
    const float bottom = static_cast<float>(p[pitch]) * (1 - fx) + static_cast<float>(p[pitch + stride]) * fx;
    return top * (1 - fy) + bottom * fy;
}

/// About normal, of deviation 1, and always the same for the same seed.
float grain(uint32_t seed) {
    float sum = 0;
    for (int i = 0; i < 3; ++i) {
        seed = (seed ^ seed >> 16) * 0x7feb352du;
        seed = (seed ^ seed >> 15) * 0x846ca68bu;
        // Each addend is spread evenly over -1 to 1 and has variance 1/3, so three of them give
        // variance 1 and a sum within -3 to 3.
        sum += static_cast<float>(seed >> 8) * (1.0f / 8388608) - 1;
    }
    return sum;
}

uint8_t toByte(float x) { return static_cast<uint8_t>(std::clamp(x, 0.0f, 255.0f) + 0.5f); }

struct Yuv {
    float y, u, v;
};

Yuv lookUp(const __tag_PXFR_OFFSCREEN& image, double x, double y) {
    // Offset of V within a chroma pair: first in NV21, second otherwise. U takes the other byte.
    const int v = image.format == TOV_NV21 ? 0 : 1;
    const auto chroma = [&](int offset) {
        // A chroma sample lies in the middle of its 2 x 2 luma pixels, so luma position 0.5 falls
        // on chroma position 0.
        return sample(image.planes[1] + offset, image.pitches[1], image.width / 2, image.height / 2, 2,
                      x / 2 - 0.25, y / 2 - 0.25);
    };
    return {sample(image.planes[0], image.pitches[0], image.width, image.height, 1, x, y), chroma(1 - v),
            chroma(v)};
}

Yuv relight(const Yuv& in, const Curve& curve) {
    const float u = in.u - 128, v = in.v - 128;
    const float r = curve(in.y + 1.402f * v), g = curve(in.y - 0.3441f * u - 0.7141f * v),
                b = curve(in.y + 1.772f * u);
    return {0.299f * r + 0.587f * g + 0.114f * b, 128 - 0.1687f * r - 0.3313f * g + 0.5f * b,
            128 + 0.5f * r - 0.4187f * g - 0.0813f * b};
}

}  // namespace

std::array<double, 2> Exposure::place(double x, double y, int width, int height) const {
    const double c = std::cos(degrees * kPi / 180), s = std::sin(degrees * kPi / 180);
    const double cx = (width - 1) / 2.0, cy = (height - 1) / 2.0;
    // Turns about the centre of the picture first and shifts afterwards, so undoing it must take
    // the shift off before turning back.
    return {c * (x - cx) - s * (y - cy) + cx + dx, s * (x - cx) + c * (y - cy) + cy + dy};
}

Frame expose(const Frame& scene, int width, int height, const Exposure& exposure) {
    Frame frame;
    const size_t luma = static_cast<size_t>(width) * static_cast<size_t>(height);
    frame.pixels.resize(luma * 3 / 2);
    // The planes point into the frame's own vector, which must not be resized from here on.
    frame.image = {
        scene.image.format, width, height, {frame.pixels.data(), frame.pixels.data() + luma}, {width, width}};
    const Curve curve(exposure.light);
    Exposure back;  // turns the other way; the shift is undone before
    back.degrees = -exposure.degrees;
    // Centres the picture on the scene: 100 columns seen through 80 leave 10 on the left.
    const double left = (scene.image.width - width) / 2.0, top = (scene.image.height - height) / 2.0;
    const int vFirst = scene.image.format == TOV_NV21 ? 0 : 1;
    const float noise = static_cast<float>(exposure.noise);
    // Pictures with different light or horizontal shift get different noise; vertical shift and
    // angle alone do not change it.
    const uint32_t roll = static_cast<uint32_t>(std::lround(1000 * (exposure.light + exposure.dx))) * 7919u;

    forRowPairs(height, [&](int y) {
        uint8_t* const rows[] = {&frame.pixels[static_cast<size_t>(y) * static_cast<size_t>(width)],
                                 &frame.pixels[static_cast<size_t>(y + 1) * static_cast<size_t>(width)]};
        uint8_t* const chroma = frame.image.planes[1] + static_cast<ptrdiff_t>(y / 2) * width;
        for (int x = 0; x < width; x += 2) {
            float u = 0, v = 0;
            // Blocks lie 16 seeds apart in a row and use six: four for luma, one each for V and U.
            uint32_t seed = roll + static_cast<uint32_t>(y * width + x) * 8;
            for (int i = 0; i < 4; ++i) {
                const auto at = back.place(x + i % 2 - exposure.dx, y + i / 2 - exposure.dy, width, height);
                const Yuv seen = relight(lookUp(scene.image, at[0] + left, at[1] + top), curve);
                rows[i / 2][x + i % 2] = toByte(seen.y + noise * grain(seed++));
                // The block's chroma is the mean of its four relit pixels.
                u += seen.u / 4;
                v += seen.v / 4;
            }
            chroma[x + vFirst] = toByte(v + noise * grain(seed++));
            chroma[x + 1 - vFirst] = toByte(u + noise * grain(seed++));
        }
    });
    return frame;
}

}  // namespace tov::scene
