// Small images with their pixels, for hosts of the rectification functions.
#include <cstdio>

#include "base/buf.h"
#include "tovalin/toolkit/rectification.h"

__tag_PXFR_OFFSCREEN* createK3DImg(int32_t w, int32_t h, uint32_t format) {
    const bool colour = format == TOV_BGR888 || format == TOV_RGB888 || format == TOV_YUV;
    if (!colour && format != TOV_GRAY8 && format != TOV_NV21) {
        std::printf("Unsupported image format!\n");
        return nullptr;
    }
    if (w < 1 || h < 1 || w > INT32_MAX / 3) return nullptr;
    const int64_t pixels = int64_t{w} * h;
    tov::Buf<__tag_PXFR_OFFSCREEN> image = tov::Buf<__tag_PXFR_OFFSCREEN>::zeroed(1);
    tov::Buf<uint8_t> data = tov::Buf<uint8_t>::zeroed(colour               ? 3 * pixels
                                                       : format == TOV_NV21 ? 3 * pixels / 2
                                                                            : pixels);
    if (!image || !data) return nullptr;
    const int32_t pitch = colour ? 3 * w : w;
    image[0] = {format, w, h, {data.data()}, {pitch, pitch}};
    if (format != TOV_GRAY8) image[0].planes[1] = data.data() + pixels;
    data.release();
    return image.release();
}

void FreeK3DImage(__tag_PXFR_OFFSCREEN* image) {
    if (!image) return;
    PlatMemFree(nullptr, image->planes[0]);
    PlatMemFree(nullptr, image);
}
