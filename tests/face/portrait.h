// Pictures with a face at a known place, in every format and direction.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <vector>

#include "base/file.h"
#include "base/numeric.h"
#include "base/plane.h"
#include "tovalin/types.h"

namespace tov::test {

// Builds the input pictures for face tests. A ColorPicture owns its pixels row by row and can be
// turned, pasted and enlarged; Encoded converts one to a pixel format of the detector. portrait()
// loads a face once, and larger scenes can be put together from it. Encoded keeps the bytes in its
// own vectors while its image only points into them, so an image may be used no longer than its
// Encoded lives.
struct ColorPicture {
    int width, height;
    std::vector<Bgr> pixels;

    ColorPicture(int w, int h, Bgr fill = {150, 150, 150})
        : width(w), height(h), pixels(static_cast<size_t>(w) * static_cast<size_t>(h), fill) {}
    Plane<Bgr> plane() { return {pixels.data(), width, height, width * static_cast<ptrdiff_t>(sizeof(Bgr))}; }

    /// Turned by quarters to the left.
    ColorPicture turned(int quarters) const {
        ColorPicture out = *this;
        for (; quarters > 0; --quarters) {
            ColorPicture next(out.height, out.width);
            for (int y = 0; y < out.height; ++y) {
                // The right column becomes the top row: in a picture 4 wide, pixel (3, 0) goes to
                // (0, 0) and (0, 0) goes to (0, 3).
                for (int x = 0; x < out.width; ++x)
                    next.plane().at(y, out.width - 1 - x) = out.plane().at(x, y);
            }
            out = next;
        }
        return out;
    }
    // Rows are copied without clipping, so the pasted picture has to fit wholly inside this one.
    void paste(ColorPicture from, int left, int top) {
        for (int y = 0; y < from.height; ++y)
            std::copy_n(from.plane().row(y), from.width, plane().row(top + y) + left);
    }
    ColorPicture enlarged(int times) {
        ColorPicture out(width * times, height * times);
        for (int y = 0; y < out.height; ++y) {
            for (int x = 0; x < out.width; ++x) out.plane().at(x, y) = plane().at(x / times, y / times);
        }
        return out;
    }
};

/// 100 x 100 pixels with one face.
inline const ColorPicture& portrait() {
    static const ColorPicture picture = [] {
        ColorPicture p(100, 100);
        const File file = openFile(TOV_TEST_PORTRAIT, "rb");
        // The pixels are the last 100 * 100 * 3 = 30000 bytes, so a header of any length is
        // skipped.
        EXPECT_TRUE(file && std::fseek(file.get(), -30000, SEEK_END) == 0 &&
                    std::fread(p.pixels.data(), 3, p.pixels.size(), file.get()) == p.pixels.size());
        for (Bgr& c : p.pixels) std::swap(c.b, c.r);  // the file holds R, G, B
        return p;
    }();
    return picture;
}
constexpr int kFaceCentre = 51;  ///< of either side
constexpr int kFaceWidth = 45;   ///< from ear to ear

/// The picture in one of the detector's formats, without gaps between rows.
class Encoded {
  public:
    Encoded(ColorPicture p, uint32_t format) {
        image = {format, p.width, p.height, {}, {}};
        const int w = p.width, h = p.height;
        const auto luma = [&](int x, int y) {
            const Bgr c = p.plane().at(x, y);
            // The weights add up to 1000, so grey keeps its value and both of its colour
            // differences become 128.
            return clampU8((114 * c.b + 587 * c.g + 299 * c.r) / 1000);
        };
        const auto u = [&](int x, int y) {
            return clampU8(128 + 564 * (p.plane().at(x, y).b - luma(x, y)) / 1000);
        };
        const auto v = [&](int x, int y) {
            return clampU8(128 + 713 * (p.plane().at(x, y).r - luma(x, y)) / 1000);
        };
        const int rowStep = format == TOV_I422H || format == TOV_LPI422H ? 1 : 2;
        const auto chroma = [&](int plane, int first, int step, auto value) {
            // Interleaved formats come here twice for one plane; the second resize asks for the
            // same size and keeps the samples already written.
            planes_[plane].resize(static_cast<size_t>(w / 2 * step * (h / rowStep)));
            for (int y = 0; y < h / rowStep; ++y) {
                for (int x = 0; x < w / 2; ++x)
                    planes_[plane][static_cast<size_t>((y * (w / 2) + x) * step + first)] =
                        value(2 * x, y * rowStep);
            }
            image.pitches[plane] = w / 2 * step;
        };
        const bool packed = format == TOV_YUYV;
        for (int y = 0; y < h; ++y) {
            for (int x = 0; x < w; ++x) {
                if (format == TOV_BGR888) {
                    const Bgr c = p.plane().at(x, y);
                    planes_[0].insert(planes_[0].end(), {c.b, c.g, c.r});
                    continue;
                }
                planes_[0].push_back(luma(x, y));
                // Both chroma samples of a pair come from its even pixel, giving the byte order Y
                // U Y V.
                if (packed) planes_[0].push_back(x % 2 ? v(x & ~1, y) : u(x, y));
            }
        }
        image.pitches[0] = w * (format == TOV_BGR888 ? 3 : packed ? 2 : 1);
        if (format == TOV_I420 || format == TOV_I422H) {
            chroma(1, 0, 1, u);
            chroma(2, 0, 1, v);
        } else if (format == TOV_NV12 || format == TOV_LPI422H || format == TOV_NV21) {
            // The comparison gives the offset within a pair: NV21 has V first, so its U goes to
            // byte 1.
            chroma(1, format == TOV_NV21, 2, u);
            chroma(1, format != TOV_NV21, 2, v);
        }
        // Pointers are taken last, since a growing vector moves its bytes.
        for (int i = 0; i < 3; ++i) image.planes[i] = planes_[i].empty() ? nullptr : planes_[i].data();
    }
    Encoded(const Encoded&) = delete;
    Encoded& operator=(const Encoded&) = delete;

    __tag_PXFR_OFFSCREEN image{};

  private:
    std::vector<uint8_t> planes_[3];
};

}  // namespace tov::test
