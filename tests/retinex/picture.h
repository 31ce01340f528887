// A picture in any layout, with bytes between and behind its rows that nobody may write.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "retinex/light_image.h"

namespace tov::test {

struct Yuv {
    int y, u, v;
    bool operator==(const Yuv&) const = default;
};

// Owns the bytes of a picture, describes them in `record` as a caller of the library would, and
// lets describe() derive `image` from that. Pixels are then written and read through `image`, so a
// test needs to know only the format.
class Picture {
  public:
    Picture(int64_t format, int width, int height) : bytes_(kPlane * 3, kGuard) {
        record.width = width;
        record.height = height;
        record.format = format;
        const bool packed = format < KDL_NV12 || format == KDL_YYUV;
        // The 5 bytes beyond the pixels leave a gap behind each row, which guarded() looks at.
        const int pitch = width * (format == KDL_BGR24 ? 3 : packed ? 2 : 1) + 5;
        if (packed) {
            record.data.packed = {pitch, bytes_.data()};
        } else {
            for (int i = 0; i < 3; ++i) {
                record.data.planar.pitches[i] = pitch;
                // Planes start kPlane bytes apart, so pitch times height must not exceed 2^18; an
                // NV12 luma plane of 256 x 256 takes 261 * 256 = 66816.
                record.data.planar.planes[i] = bytes_.data() + i * kPlane;
            }
        }
        EXPECT_EQ(describe(record, image), Status::ok);
    }
    // The record and the image of a copy would still point into the bytes of the original.
    Picture(const Picture&) = delete;

    /// pixel(x, y) gives a Yuv; chroma is taken from the first pixel that shares it. Of KDL_BGR24: B, G, R.
    template <class Pixel>
    void fill(Pixel pixel) {
        for (int y = 0; y < image.height; ++y) {
            for (int x = 0; x < image.width; ++x) put(x, y, pixel(x, y));
        }
    }

    Yuv at(int x, int y) const {
        if (record.format == KDL_BGR24) {
            const uint8_t* const p = image.planes[0].row(y) + 3 * x;
            return {p[0], p[1], p[2]};
        }
        // Chroma is shared by two columns, but by two rows only where chromaRows is 1.
        const int row = image.chromaRows == 1 ? y / 2 : y;
        return {image.luma.at(x, y), image.u.at(x / 2, row), image.v.at(x / 2, row)};
    }

    std::vector<Yuv> pixels() const {
        std::vector<Yuv> all;
        for (int y = 0; y < image.height; ++y) {
            for (int x = 0; x < image.width; ++x) all.push_back(at(x, y));
        }
        return all;
    }

    /// Whether only pixels have been written.
    bool guarded() const {
        // Puts kGuard over the pixels of each row in a copy. Whatever still differs from kGuard
        // then lies between or behind the rows.
        std::vector<uint8_t> rest = bytes_;
        for (const auto& plane : image.planes) {
            for (int y = 0; y < plane.height; ++y) {
                std::fill_n(rest.begin() + (plane.row(y) - bytes_.data()), plane.width, kGuard);
            }
        }
        return std::all_of(rest.begin(), rest.end(), [](uint8_t b) { return b == kGuard; });
    }

    _tag_KDL_OFFSCREEN record{};
    LightImage image;

  private:
    static constexpr int kPlane = 1 << 18;
    static constexpr uint8_t kGuard = 0xA5;

    void put(int x, int y, Yuv p) {
        const auto byte = [](int v) { return static_cast<uint8_t>(v); };
        if (record.format == KDL_BGR24) {
            uint8_t* const out = image.planes[0].row(y) + 3 * x;
            out[0] = byte(p.y), out[1] = byte(p.u), out[2] = byte(p.v);
            return;
        }
        image.luma.row(y)[image.luma.offset(x)] = byte(p.y);
        // Only the first pixel of a group writes chroma, so (1, 0) can't replace what (0, 0) has
        // set. A layout without chroma has no u.data.
        if (!image.u.data || x % 2 || (image.chromaRows == 1 && y % 2)) return;
        const int row = image.chromaRows == 1 ? y / 2 : y;
        image.u.row(row)[image.u.offset(x / 2)] = byte(p.u);
        image.v.row(row)[image.v.offset(x / 2)] = byte(p.v);
    }

    std::vector<uint8_t> bytes_;
};

}  // namespace tov::test
