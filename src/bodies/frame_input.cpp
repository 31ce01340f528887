/*
 * Draws a part of a frame, scaled and turned, into a network's input and tells how to get back
 * from there to the frame. Both exported crops only choose the area; `crop` checks the formats,
 * `backwards` computes the transform, and `fill` walks over the destination and fetches the
 * nearest lower source pixel for each place. What lies outside the frame stays gray.
 */
#include "bodies/frame_input.h"

#include <algorithm>
#include <array>

#include "base/numeric.h"
#include "imgproc/image/layout.h"

namespace tov {
namespace {

struct Rgb {
    uint8_t r, g, b;
};

// The sum has ten fractional bits. The shift rounds down, and the clamp catches colours outside of
// the byte range.
uint8_t tenBits(int32_t sum) { return clampU8(sum >> 10); }

Rgb fromYuv(int32_t y, int32_t u, int32_t v) {
    // The networks were tuned on this green.
    return {tenBits(1024 * y + 1436 * v - 183763), tenBits(1024 * y - 731 * v - 325 * u + 138711),
            tenBits(1024 * y + 1815 * u - 232320)};
}

constexpr uint32_t kFormats[] = {TOV_BGR888, TOV_RGB888, TOV_BGRA8888, TOV_RGBA8888, TOV_YUYV,
                                 TOV_I420,   TOV_YV12,   TOV_NV12,     TOV_NV21};

bool isFrame(uint32_t format) {
    return std::find(std::begin(kFormats), std::end(kFormats), format) != std::end(kFormats);
}

/// A frame's pixels by their place.
struct Pixels {
    const Layout& layout;
    Plane<uint8_t> planes[4];

    uint8_t at(const Samples& s, int x, int y) const { return planes[s.plane].row(s.row(y))[s.column(x)]; }
    Rgb operator()(int x, int y) const {
        const Layout& l = layout;
        // A layout with a red sample is read as it is; any other is taken for luma and chroma and
        // converted.
        if (l.r) return {at(l.r, x, y), at(l.g, x, y), at(l.b, x, y)};
        return fromYuv(at(l.y, x, y), at(l.u, x, y), at(l.v, x, y));
    }
};

/// What the destination shows: a part of the source, told by its middle and its size.
struct Area {
    float x, y, width, height;
};

/// From the destination back to the source.
std::array<float, 6> backwards(const __tag_PXFR_OFFSCREEN& to, int32_t orientation, const Area& area) {
    // 4 and 5 are quarter turns in opposite directions, 6 is a half turn, and other values leave
    // the picture upright.
    const bool quarter = orientation == 4 || orientation == 5;
    const float toWidth = static_cast<float>(to.width), toHeight = static_cast<float>(to.height);
    const float width = quarter ? area.height : area.width, height = quarter ? area.width : area.height;
    // Source pixels for each destination pixel. The smaller ratio makes the whole area fit: a
    // square of 640 in an input of 256 gives 2.5.
    const float scale = 1 / std::min(toWidth / width, toHeight / height);
    const float a = quarter ? 0 : orientation == 6 ? -scale : scale;
    const float b = !quarter ? 0 : orientation == 4 ? scale : -scale;
    const float x = toWidth / 2, y = toHeight / 2;
    // Maps the middle of the destination to the middle of the area. For an upright frame of 640 by
    // 480 the last offset is 240 - 2.5 * 128 = -80, so the top 32 rows lie above the frame.
    return {a, b, area.x - a * x - b * y, -b, a, area.y + b * x - a * y};
}

// Sixteen fractional bits, so 2.5 becomes 163840. In 64 bits, the steps can be added up along a
// row without rounding again.
int64_t fixed(float x) { return truncSat<int64_t>(x * 65536); }

void fill(const Pixels& source, int width, int height, const Plane<uint8_t>& to, uint32_t format,
          const std::array<float, 6>& t) {
    // Red's byte within a pixel; blue takes the opposite end, 2 - r.
    const int r = format == TOV_RGB888 ? 0 : 2;
    const int64_t stepX = fixed(t[0]), stepY = fixed(t[3]);
    for (int64_t y = 0; y < to.height; ++y) {
        uint8_t* out = to.row(static_cast<int>(y));
        int64_t fromX = fixed(t[1]) * y + fixed(t[2]), fromY = fixed(t[4]) * y + fixed(t[5]);
        for (int x = 0; x < to.width / 3; ++x, out += 3, fromX += stepX, fromY += stepY) {
            // The shift rounds down for negative values too, so a place just left of the frame
            // becomes -1 and is skipped, where a division would give column 0.
            const int64_t column = fromX >> 16, row = fromY >> 16;
            // The last row and column may have no chroma.
            if (column < 0 || column > width - 2 || row < 0 || row > height - 2) continue;
            const Rgb pixel = source(static_cast<int>(column), static_cast<int>(row));
            out[r] = pixel.r, out[1] = pixel.g, out[2 - r] = pixel.b;
        }
    }
}

Status crop(const Image& source, const Image& destination, int32_t orientation, const Area& area,
            float* transform) {
    constexpr uint8_t kGray = 128;
    Plane<uint8_t> to[4];
    // The gray comes before the format checks, so an unsupported source still leaves a plain gray
    // picture. `transform` is written only once all checks have passed.
    TOV_TRY(planesOf(destination, to));
    for (const Plane<uint8_t>& plane : to)
        for (int y = 0; y < plane.height; ++y) std::fill_n(plane.row(y), plane.width, kGray);
    if (destination.format != TOV_RGB888 && destination.format != TOV_BGR888) return Status::unsupported;
    if (!isFrame(source.format) || (source.format == TOV_YUYV && destination.format != TOV_BGR888))
        return Status::unsupported;
    // The pointer from `layoutOf` is used without a check, so `isFrame` has to come first.
    Pixels pixels{*layoutOf(source.format), {}};
    TOV_TRY(planesOf(source, pixels.planes));
    const std::array<float, 6> back = backwards(destination, orientation, area);
    std::copy(back.begin(), back.end(), transform);
    fill(pixels, source.width, source.height, to[0], destination.format, back);
    return Status::ok;
}

}  // namespace
}  // namespace tov

int32_t crop_img_raw_hbd(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination,
                         int32_t orientation, float* transform) {
    const float width = static_cast<float>(source->width), height = static_cast<float>(source->height);
    const float side = std::max(width, height);  // the same scale however the frame is turned
    // `code` needs no qualifier: it is found through its argument, a tov::Status.
    return code(
        tov::crop(*source, *destination, orientation, {width / 2, height / 2, side, side}, transform));
}

int32_t crop_img_raw_roi_hbd(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination,
                             int32_t orientation, const __tag_rect* region, float* transform) {
    const auto [left, top, right, bottom] = *region;
    // An empty region means that no body is known yet, so the whole frame is taken.
    if (right <= left || bottom <= top) return crop_img_raw_hbd(source, destination, orientation, transform);
    // Converted before subtracting, since the difference of two extreme corners could overflow 32
    // bits.
    const float width = static_cast<float>(right) - static_cast<float>(left),
                height = static_cast<float>(bottom) - static_cast<float>(top);
    return code(
        tov::crop(*source, *destination, orientation,
                  {static_cast<float>(left) + width / 2, static_cast<float>(top) + height / 2, width, height},
                  transform));
}

int32_t check_img_format_hbd(const __tag_PXFR_OFFSCREEN* image) {
    // Narrower than `crop`, which does take TOV_YV12 as a source.
    return image->format != TOV_YV12 && tov::isFrame(image->format) ? TOV_OK : TOV_UNSUPPORTED;
}
