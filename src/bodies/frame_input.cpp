#include "bodies/frame_input.h"

#include <algorithm>
#include <array>

#include "base/numeric.h"

namespace tov {
namespace {

struct Rgb {
    uint8_t r, g, b;
};

uint8_t tenBits(int32_t sum) { return clampU8(sum >> 10); }

Rgb fromYuv(int32_t y, int32_t u, int32_t v) {
    // The networks were tuned on this green.
    return {tenBits(1024 * y + 1436 * v - 183763), tenBits(1024 * y - 731 * v - 325 * u + 138711),
            tenBits(1024 * y + 1815 * u - 232320)};
}

/// One pixel out of a frame.
using Read = Rgb (*)(const __tag_PXFR_OFFSCREEN&, int64_t x, int64_t y);

const uint8_t* sample(const __tag_PXFR_OFFSCREEN& f, int plane, int64_t column, int64_t row) {
    return f.planes[plane] + row * f.pitches[plane] + column;
}

template <int step, int r, int b>
Rgb interleaved(const __tag_PXFR_OFFSCREEN& f, int64_t x, int64_t y) {
    const uint8_t* const p = sample(f, 0, step * x, y);
    return {p[r], p[1], p[b]};
}
/// `u` is the place of U in a pair.
template <int u>
Rgb pairs(const __tag_PXFR_OFFSCREEN& f, int64_t x, int64_t y) {
    const uint8_t* const p = sample(f, 1, x & ~1, y / 2);
    return fromYuv(*sample(f, 0, x, y), p[u], p[1 - u]);
}
template <int u>
Rgb planes(const __tag_PXFR_OFFSCREEN& f, int64_t x, int64_t y) {
    return fromYuv(*sample(f, 0, x, y), *sample(f, u, x / 2, y / 2), *sample(f, 3 - u, x / 2, y / 2));
}
Rgb packed(const __tag_PXFR_OFFSCREEN& f, int64_t x, int64_t y) {
    const uint8_t* const two = sample(f, 0, (x & ~1) * 2, y);
    return fromYuv(two[(x & 1) * 2], two[1], two[3]);
}

struct Format {
    uint32_t code;
    int planes;
    Read read;
};
constexpr Format kFormats[] = {{TOV_BGR888, 1, interleaved<3, 2, 0>},
                               {TOV_RGB888, 1, interleaved<3, 0, 2>},
                               {TOV_BGRA8888, 1, interleaved<4, 2, 0>},
                               {TOV_RGBA8888, 1, interleaved<4, 0, 2>},
                               {TOV_YUYV, 1, packed},
                               {TOV_I420, 3, planes<1>},
                               {TOV_YV12, 3, planes<2>},
                               {TOV_NV12, 2, pairs<0>},
                               {TOV_NV21, 2, pairs<1>}};

const Format* formatOf(const __tag_PXFR_OFFSCREEN& image) {
    const Format* const end = std::end(kFormats);
    const Format* const f =
        std::find_if(kFormats, end, [&](const Format& g) { return g.code == image.format; });
    return f == end ? nullptr : f;
}

Read reader(const __tag_PXFR_OFFSCREEN& source, uint32_t wanted) {
    const Format* const f = formatOf(source);
    if (!f || (f->code == TOV_YUYV && wanted != TOV_BGR888)) return nullptr;
    return std::all_of(source.planes, source.planes + f->planes, [](const uint8_t* p) { return p; })
               ? f->read
               : nullptr;
}

/// What the destination shows: a part of the source, told by its middle and its size.
struct Area {
    float x, y, width, height;
};

/// From the destination back to the source.
std::array<float, 6> backwards(const __tag_PXFR_OFFSCREEN& to, int32_t orientation, const Area& area) {
    const bool quarter = orientation == 4 || orientation == 5;
    const float toWidth = static_cast<float>(to.width), toHeight = static_cast<float>(to.height);
    const float width = quarter ? area.height : area.width, height = quarter ? area.width : area.height;
    const float scale = 1 / std::min(toWidth / width, toHeight / height);
    const float a = quarter ? 0 : orientation == 6 ? -scale : scale;
    const float b = !quarter ? 0 : orientation == 4 ? scale : -scale;
    const float x = toWidth / 2, y = toHeight / 2;
    return {a, b, area.x - a * x - b * y, -b, a, area.y + b * x - a * y};
}

int64_t fixed(float x) { return truncSat<int64_t>(x * 65536); }

void fill(const __tag_PXFR_OFFSCREEN& source, const __tag_PXFR_OFFSCREEN& to, Read read,
          const std::array<float, 6>& t) {
    const int r = to.format == TOV_RGB888 ? 0 : 2;
    const int64_t stepX = fixed(t[0]), stepY = fixed(t[3]);
    for (int64_t y = 0; y < to.height; ++y) {
        uint8_t* out = to.planes[0] + y * to.pitches[0];
        int64_t fromX = fixed(t[1]) * y + fixed(t[2]), fromY = fixed(t[4]) * y + fixed(t[5]);
        for (int x = 0; x < to.width; ++x, out += 3, fromX += stepX, fromY += stepY) {
            const int64_t column = fromX >> 16, row = fromY >> 16;
            if (column < 0 || column > source.width - 2 || row < 0 || row > source.height - 2) continue;
            const Rgb pixel = read(source, column, row);
            out[r] = pixel.r, out[1] = pixel.g, out[2 - r] = pixel.b;
        }
    }
}

int32_t crop(const __tag_PXFR_OFFSCREEN& source, const __tag_PXFR_OFFSCREEN& to, int32_t orientation,
             const Area& area, float* transform) {
    constexpr uint8_t kGray = 128;
    for (int64_t y = 0; y < to.height; ++y)
        std::fill_n(to.planes[0] + y * to.pitches[0], 3 * to.width, kGray);
    if (to.format != TOV_RGB888 && to.format != TOV_BGR888) return TOV_UNSUPPORTED;
    const Read read = reader(source, to.format);
    if (!read || source.width < 1 || source.height < 1) return TOV_UNSUPPORTED;
    const std::array<float, 6> back = backwards(to, orientation, area);
    std::copy(back.begin(), back.end(), transform);
    fill(source, to, read, back);
    return TOV_OK;
}

}  // namespace
}  // namespace tov

int32_t crop_img_raw_hbd(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination,
                         int32_t orientation, float* transform) {
    const float width = static_cast<float>(source->width), height = static_cast<float>(source->height);
    const float side = std::max(width, height);  // the same scale however the frame is turned
    return tov::crop(*source, *destination, orientation, {width / 2, height / 2, side, side}, transform);
}

int32_t crop_img_raw_roi_hbd(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* destination,
                             int32_t orientation, const __tag_rect* region, float* transform) {
    const auto [left, top, right, bottom] = *region;
    if (right <= left || bottom <= top) return crop_img_raw_hbd(source, destination, orientation, transform);
    const float width = static_cast<float>(right - left), height = static_cast<float>(bottom - top);
    return tov::crop(
        *source, *destination, orientation,
        {static_cast<float>(left) + width / 2, static_cast<float>(top) + height / 2, width, height},
        transform);
}

int32_t check_img_format_hbd(const __tag_PXFR_OFFSCREEN* image) {
    return image->format != TOV_YV12 && tov::formatOf(*image) ? TOV_OK : TOV_UNSUPPORTED;
}
