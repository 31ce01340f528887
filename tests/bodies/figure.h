// A drawn person that the networks take for a real one.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "tovalin/types.h"

namespace tov::test {

/// Interleaved R, G, B without gaps.
class Picture {
  public:
    // The vector starts zeroed, so a new picture is black.
    Picture(int width, int height)
        : width_(width), height_(height), pixels_(static_cast<size_t>(3 * width * height)) {}

    int width() const { return width_; }
    int height() const { return height_; }
    // Nothing checks x and y, so they must lie inside the picture.
    uint8_t* at(int x, int y) { return &pixels_[static_cast<size_t>(3 * (y * width_ + x))]; }
    const uint8_t* at(int x, int y) const { return &pixels_[static_cast<size_t>(3 * (y * width_ + x))]; }
    // The descriptor points into this picture's own pixels. It must not outlive the picture, and a
    // copy of the picture needs a frame of its own.
    __tag_PXFR_OFFSCREEN frame() { return {TOV_RGB888, width_, height_, {pixels_.data()}, {3 * width_}}; }

    /// Around (x, y), which is in thousandths of the height like all sizes, and counts from the middle
    /// column.
    void ellipse(int x, int y, int halfWidth, int halfHeight, std::array<uint8_t, 3> colour) {
        fill(x, y, halfWidth, halfHeight, colour,
             [](double dx, double dy) { return dx * dx + dy * dy <= 1; });
    }
    void box(int x, int y, int halfWidth, int halfHeight, std::array<uint8_t, 3> colour) {
        fill(x, y, halfWidth, halfHeight, colour,
             [](double dx, double dy) { return dx * dx <= 1 && dy * dy <= 1; });
    }

  private:
    template <class Inside>
    void fill(int cx, int cy, int halfWidth, int halfHeight, const std::array<uint8_t, 3>& colour,
              Inside inside) {
        // The loops visit only pixels of the picture, so a shape may reach over the edge and is
        // cut off there.
        for (int y = 0; y < height_; ++y)
            for (int x = 0; x < width_; ++x) {
                // Offsets are 1 at the rim, so half sizes must not be zero. In a picture of 120 by
                // 90, cx = 100 is column 60 + 9 = 69, and a half width of 60 is 5.4 pixels, which
                // colours columns 64 to 74.
                const double dx = (1000.0 * x - 500.0 * width_ - 1.0 * cx * height_) /
                                  (1.0 * halfWidth * height_),
                             dy = (1000.0 * y - 1.0 * cy * height_) / (1.0 * halfHeight * height_);
                if (inside(dx, dy)) std::copy(colour.begin(), colour.end(), at(x, y));
            }
    }

    int width_, height_;
    std::vector<uint8_t> pixels_;
};

inline Picture room(int width, int height) {
    Picture p(width, height);
    p.box(0, 500, 5000, 500, {200, 205, 210});
    // Covers 750 to 1000, the lowest quarter, and must follow the box that fills the whole
    // picture.
    p.box(0, 875, 5000, 125, {120, 140, 150});
    return p;
}

/// Somebody in the middle, from the head to the hips.
inline Picture personInRoom(int width, int height) {
    Picture p = room(width, height);
    const std::array<uint8_t, 3> skin{205, 160, 135}, shirt{50, 70, 130}, sleeve{45, 62, 120},
        hair{60, 40, 30};
    // Later shapes cover earlier ones, so the order counts: the head hides the top of this box,
    // and the eyes follow the hair, which would otherwise cover their upper halves.
    p.box(0, 375, 28, 42, {170, 130, 110});
    p.ellipse(0, 264, 72, 100, skin);
    p.ellipse(0, 200, 78, 61, hair);
    for (const int side : {-1, 1}) {
        p.ellipse(28 * side, 256, 11, 6, {40, 30, 30});
        p.ellipse(172 * side, 660, 40, 190, sleeve);
    }
    p.ellipse(0, 317, 25, 8, {170, 80, 80});
    p.ellipse(0, 556, 144, 172, shirt);
    p.box(0, 764, 125, 236, shirt);
    return p;
}

/// The picture as a camera sees it that is turned: the head points left (4), right (5) or down (6).
inline Picture turned(const Picture& p, int orientation) {
    const int w = p.width(), h = p.height();
    const bool quarter = orientation == 4 || orientation == 5;
    Picture out(quarter ? h : w, quarter ? w : h);
    for (int y = 0; y < h; ++y)
        for (int x = 0; x < w; ++x) {
            // From 120 by 90, pixel (69, 18) goes to (18, 50) for 4, to (71, 69) for 5 and to (50,
            // 71) for 6. Other values copy the picture unchanged.
            uint8_t* const to = orientation == 4   ? out.at(y, w - 1 - x)
                                : orientation == 5 ? out.at(h - 1 - y, x)
                                : orientation == 6 ? out.at(w - 1 - x, h - 1 - y)
                                                   : out.at(x, y);
            for (int c = 0; c < 3; ++c) to[c] = p.at(x, y)[c];
        }
    return out;
}

}  // namespace tov::test
