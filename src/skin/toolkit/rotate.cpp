/*
 * Turns images by right angles or by any angle, and turns results back. RotateImg brings the angle
 * into range and picks an exact transposition near 90, 180 and 270 degrees, or else
 * RotateImgClockwise. The latter also records in `map` where the pixels of the source went, and
 * ReRotateImg reads that map to restore the original layout. The rotations build the new image
 * completely before they release what the destination held, so that pointer must be initialised by
 * the caller.
 */
#include <cmath>
#include <cstring>

#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_geometry.h"
#include "tovalin/toolkit/skin_math.h"

namespace {

using namespace tov::skin;

// Takes degrees. The order of the fields matters, as callers unpack them as cosine, then sine.
struct Turn {
    float cosine, sine;
    explicit Turn(int64_t angle) {
        const auto radians = static_cast<float>(static_cast<double>(angle) * M_PI / 180);
        cosine = FCOS(radians);
        sine = FSIN(radians);
    }
};

/// Once everything is read: `destination` may hold the source itself.
void replace(PlatMemHandle memory, MskdMyImg** destination, OwnImage& image) {
    kfvideomskd_ReleaseImg(memory, destination);
    *destination = image.release();
}

// Counts one byte per channel.
uint8_t* pixelOf(const MskdMyImg& image, int64_t x, int64_t y) {
    return image.data + y * image.pitch + x * image.channels;
}

/// from(x, y) names the source of each pixel.
template <class From>
int32_t transpose(PlatMemHandle memory, const MskdMyImg* source, MskdMyImg** destination, bool sideways,
                  From from) {
    if (!source || !destination) return MSKD_INVALID;
    const MskdMyImg& s = *source;
    // Taken before replace(), which may release the source.
    const int64_t width = sideways ? s.height : s.width, height = sideways ? s.width : s.height;
    OwnImage turned(memory, width, height, s.depth, s.channels);
    if (!turned) return MSKD_NO_MEMORY;
    for (int64_t y = 0; y < height; ++y)
        for (int64_t x = 0; x < width; ++x) {
            const auto [sx, sy] = from(x, y);
            std::memcpy(pixelOf(*turned, x, y), pixelOf(s, sx, sy), static_cast<size_t>(s.channels));
        }
    replace(memory, destination, turned);
    return 0;
}

/// Single pixels that the turning missed: three of four neighbours are 255.
void closeGaps(const MskdMyImg& image) {
    // Leaves out the border, whose pixels lack a neighbour. Only the first channel is tested, but
    // all are filled. As this works in place, a filled pixel counts as a neighbour for those after
    // it.
    for (int64_t y = 1; y < image.height - 1; ++y)
        for (int64_t x = 1; x < image.width - 1; ++x) {
            uint8_t* const p = pixelOf(image, x, y);
            const int around = (p[-image.pitch] == 255) + (p[image.pitch] == 255) +
                               (p[-image.channels] == 255) + (p[image.channels] == 255);
            if (*p != 255 && around >= 3) std::fill_n(p, image.channels, uint8_t{255});
        }
}

}  // namespace

int32_t kfvideomskd_rotate_clockwise_90(PlatMemHandle memory, const MskdMyImg* source,
                                        MskdMyImg** destination) {
    return transpose(memory, source, destination, true, [=](int64_t x, int64_t y) {
        // A source 3 wide and 2 high becomes 2 wide and 3 high; its new upper left pixel is (0,
        // 1), the old lower left one.
        return std::pair{y, source->height - 1 - x};
    });
}
int32_t kfvideomskd_rotate_clockwise_180(PlatMemHandle memory, const MskdMyImg* source,
                                         MskdMyImg** destination) {
    return transpose(memory, source, destination, false, [=](int64_t x, int64_t y) {
        return std::pair{source->width - 1 - x, source->height - 1 - y};
    });
}
int32_t kfvideomskd_rotate_unclockwise_90(PlatMemHandle memory, const MskdMyImg* source,
                                          MskdMyImg** destination) {
    return transpose(memory, source, destination, true, [=](int64_t x, int64_t y) {
        // The new upper left pixel is (width - 1, 0), the old upper right one.
        return std::pair{source->width - 1 - y, x};
    });
}

int32_t kfvideomskd_GetRolledSize(int64_t width, int64_t height, int64_t angle, int64_t* rolledWidth,
                                  int64_t* rolledHeight) {
    if (!rolledWidth || !rolledHeight) return MSKD_NULL;
    const auto [c, s] = Turn(angle);
    // Spans between the outer pixel centres, hence the 1 less. Each new side is the longer
    // projection of the two diagonals: 101 by 51 at 90 degrees gives 50 by 100.
    const auto a = static_cast<float>(width - 1), b = static_cast<float>(height - 1);
    const auto longer = [](float x, float y) {
        return tov::truncSat<int64_t>(std::max(std::fabs(x), std::fabs(y)) + 0.5);
    };
    *rolledWidth = longer(a * c + b * s, -a * c + b * s);
    *rolledHeight = longer(a * s + b * c, -a * s + b * c);
    return 0;
}

int32_t kfvideomskd_RotateImgClockwise(PlatMemHandle memory, const MskdMyImg* source, int64_t angle,
                                       MskdMyImg** destination, MskdMyImg** map) {
    if (!source || !destination || !map) return MSKD_NULL;
    const MskdMyImg& in = *source;
    int64_t width = 0, height = 0;
    kfvideomskd_GetRolledSize(in.width, in.height, angle, &width, &height);
    // `way` holds two 32-bit numbers per source pixel, which are read as one __tag_point. Both
    // images are allocated before anything is replaced, so a failure leaves the caller's images as
    // they were.
    OwnImage turned(memory, width, height, in.depth, in.channels), way(memory, in.width, in.height, 32, 2);
    if (!turned || !way) return MSKD_NO_MEMORY;
    const auto [c, s] = Turn(angle);
    const auto half = [](int64_t size) { return static_cast<double>(size - 1) * 0.5; };
    // Chosen so that the centre of the result falls on the centre of the source.
    const auto offsetX = static_cast<float>(half(in.width) - half(width) * c - half(height) * s),
               offsetY = static_cast<float>(half(in.height) + half(width) * s - half(height) * c);
    auto* const places = reinterpret_cast<__tag_point*>(way->data);
    // Walks over the result and looks up the source, so that the result has no holes. The map can
    // have some: a source pixel that no result pixel hits gets no entry, and one hit several times
    // keeps the last.
    for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
            const auto fx = static_cast<float>(x), fy = static_cast<float>(y);
            const auto sx = static_cast<int64_t>(c * fx + s * fy + offsetX + 0.5),
                       sy = static_cast<int64_t>(c * fy - s * fx + offsetY + 0.5);
            uint8_t* const out = pixelOf(*turned, x, y);
            if (sx < 0 || sx >= in.width || sy < 0 || sy >= in.height) {
                // Places outside the source become 255 in all channels.
                std::fill_n(out, in.channels, uint8_t{255});
                continue;
            }
            std::copy_n(pixelOf(in, sx, sy), in.channels, out);
            places[sy * in.width + sx] = {x, y};
        }
    }
    replace(memory, destination, turned);
    replace(memory, map, way);
    return 0;
}

int32_t kfvideomskd_ReRotateImg(PlatMemHandle memory, const MskdMyImg* map, const MskdMyImg* rotated,
                                MskdMyImg** destination) {
    if (!map || !rotated || !destination) return MSKD_NULL;
    const MskdMyImg& from = *rotated;
    // Clamping below needs at least one pixel to fall back on.
    if (from.width < 1 || from.height < 1) return MSKD_INVALID;
    *destination = kfvideomskd_CreateImg(memory, map->width, map->height, from.depth, from.channels);
    // Unlike in the rotations, the former image in *destination has not been released; that is up
    // to the caller.
    if (!*destination) return MSKD_NO_MEMORY;
    const auto* const places = reinterpret_cast<const __tag_point*>(map->data);
    for (int64_t y = 0; y < map->height; ++y)
        for (int64_t x = 0; x < map->width; ++x) {
            const __tag_point p = places[y * map->width + x];
            // Clamped, so that an entry never written or out of range still reads inside the
            // rotated image.
            std::copy_n(pixelOf(from, within(p.x, from.width), within(p.y, from.height)), from.channels,
                        pixelOf(**destination, x, y));
        }
    closeGaps(**destination);
    return 0;
}

int32_t kfvideomskd_RotateImg(PlatMemHandle memory, const MskdMyImg* source, int64_t angle,
                              MskdMyImg** destination, MskdMyImg** map, int64_t tolerance) {
    if (!source || !destination || !map) return MSKD_NULL;
    // -90 becomes 270 and -360 becomes 0. Below, 450 becomes 90, while 360 itself stays.
    if (angle < 0) angle = angle % 360 + (angle % 360 == 0 ? 0 : 360);
    if (angle > 360) angle %= 360;
    // The comparison is strict: a tolerance of 1 accepts only the exact right angle, and 0 sends
    // every angle through the general rotation.
    const auto near = [=](int64_t right) { return std::llabs(angle - right) < tolerance; };
    // The three right-angle turns don't touch `map`, so after them it holds no way back for
    // ReRotateImg.
    if (near(90)) return kfvideomskd_rotate_clockwise_90(memory, source, destination);
    if (near(180)) return kfvideomskd_rotate_clockwise_180(memory, source, destination);
    if (near(270)) return kfvideomskd_rotate_unclockwise_90(memory, source, destination);
    return kfvideomskd_RotateImgClockwise(memory, source, angle, destination, map);
}
