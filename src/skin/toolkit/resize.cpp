/*
 * Scales images with bilinear interpolation in fixed point, turns colour into grey and inverts
 * images. The public resize functions differ only in the channels they write and the bits of their
 * weights, and return silently on missing or empty images. The other two work pixel by pixel and
 * refuse images of different size with MSKD_INVALID.
 */
#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_images.h"

namespace {

using namespace tov::skin;

/// Positions and weights have `bits` behind the point. Beyond the last row and column they are repeated.
template <int bits>
void resize(const MskdMyImg* source, const MskdMyImg* destination, int channels) {
    if (!source || !destination || source->width < 1 || source->height < 1) return;
    const MskdMyImg &s = *source, &d = *destination;
    if (d.width < 1 || d.height < 1) return;
    constexpr int kOne = 1 << bits;
    // From 4 columns to 8 with 7 bits, the step is 512 / 8 = 64. Column 3 is then at 192, that is
    // column 1 with a weight of 64 out of 128 for column 2.
    const int64_t stepX = (s.width << bits) / d.width, stepY = (s.height << bits) / d.height;
    for (int64_t y = 0; y < d.height; ++y) {
        const int64_t atY = y * stepY >> bits, fy = y * stepY & (kOne - 1);
        const uint8_t* const upper = s.data + atY * s.pitch;
        const uint8_t* const lower = s.data + std::min(atY + 1, s.height - 1) * s.pitch;
        uint8_t* out = d.data + y * d.pitch;
        for (int64_t x = 0; x < d.width; ++x) {
            const int64_t atX = x * stepX >> bits, fx = x * stepX & (kOne - 1);
            // The source advances by its own channel count, the output by `channels`, so the two
            // may differ.
            const int64_t left = atX * s.channels, right = std::min(atX + 1, s.width - 1) * s.channels;
            for (int c = 0; c < channels; ++c) {
                // Both directions multiply by weights that add up to kOne, which is why the sum is
                // shifted by twice the bits.
                const auto column = [&](int64_t at) {
                    return fy * lower[at + c] + (kOne - fy) * upper[at + c];
                };
                *out++ = static_cast<uint8_t>((fx * column(right) + (kOne - fx) * column(left)) >> 2 * bits);
            }
        }
    }
}

}  // namespace

void kfvideomskd_Resize_grey(const MskdMyImg* source, const MskdMyImg* destination) {
    resize<7>(source, destination, 1);
}
void kfvideomskd_Resize_BGR(const MskdMyImg* source, const MskdMyImg* destination) {
    resize<7>(source, destination, 3);
}
void kfvideomskd_Resize_BGR2(const MskdMyImg* source, const MskdMyImg* destination) {
    resize<8>(source, destination, 3);
}

int32_t kfvideomskd_RGB2Grey(const MskdMyImg* source, const MskdMyImg* destination) {
    if (!source || !destination || !sameSize(*source, *destination)) return MSKD_INVALID;
    const auto colours = coloursOf(*source);
    const auto grey = bytesOf(*destination);
    forPlacesOf(*source, [&](int x, int y) {
        const tov::Bgr p = colours.at(x, y);
        // The weights add up to 65535, not 65536, so the sum always fits a byte; white comes out
        // as 254.
        grey.at(x, y) = static_cast<uint8_t>((p.b * 7471 + p.g * 38469 + p.r * 19595) >> 16);
    });
    return 0;
}

int32_t kfvideomskd_ReverseImgClr(const MskdMyImg* source, const MskdMyImg* destination) {
    if (!source || !destination || !sameSize(*source, *destination) ||
        source->channels != destination->channels) {
        return MSKD_INVALID;
    }
    // Goes row by row because the pitches may differ; bytes between the rows stay untouched.
    for (int64_t y = 0; y < source->height; ++y)
        for (int64_t x = 0; x < source->width * source->channels; ++x)
            destination->data[y * destination->pitch + x] =
                static_cast<uint8_t>(255 - source->data[y * source->pitch + x]);
    return 0;
}
