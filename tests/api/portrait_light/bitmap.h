// Images for tests of the bitmap toolkit.
#pragma once

#include "support/guarded_plane.h"
#include "tovalin/toolkit/bitmap.h"

namespace tov::test {

// Owns the planes it allocates; a copy would free them a second time.
class Bitmap {
  public:
    Bitmap(uint32_t format, int width, int height) {
        image_.format = format;
        image_.width = width;
        image_.height = height;
        EXPECT_EQ(bitmapAlloc(nullptr, &image_), TOV_OK);
    }
    ~Bitmap() { bitmapFree(nullptr, &image_); }
    Bitmap(const Bitmap&) = delete;
    Bitmap& operator=(const Bitmap&) = delete;
    // Lets &bitmap be passed wherever the toolkit takes an image pointer.
    __tag_PXFR_OFFSCREEN* operator&() { return &image_; }
    __tag_PXFR_OFFSCREEN* operator->() { return &image_; }
    // Here x counts bytes, not pixels: the blue of pixel 2 in a BGR image is at 6.
    uint8_t& at(int plane, int x, int y) { return image_.planes[plane][y * image_.pitches[plane] + x]; }

  private:
    __tag_PXFR_OFFSCREEN image_{};
};

// Borrows the plane's memory, so p has to outlive the returned image.
inline __tag_PXFR_OFFSCREEN grey(GuardedPlane<uint8_t>& p) {
    const auto plane = p.plane();
    return {TOV_GRAY8, plane.width, plane.height, {plane.data}, {static_cast<int32_t>(plane.pitch)}};
}

}  // namespace tov::test
