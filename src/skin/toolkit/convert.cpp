/*
 * Converts an image into the format of another of the same size, and copies single blocks of
 * samples between an NV12 or NV21 image and a separate buffer. A conversion tries the plain copy
 * first, then the converters between single-plane formats, then those between BGR and NV21. What
 * is left with YUYV or YUV444 as its target is rearranged here without colour arithmetic. All
 * pixels are written into planes that the caller has already set up.
 */
#include "skin/toolkit/chroma_layout.h"
#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_colour.h"
#include "tovalin/toolkit/skin_images.h"

namespace {

using namespace tov::skin;

using Pack = MskdConvert*;

/// Between formats of one plane with colours on one side.
Pack packerOf(int64_t from, int64_t to) {
    // A null result isn't an error; it tells kfvideomskd_ImgTrans to try its other ways.
    if (from == MSKD_BGR && to == MSKD_YUV444) return kfvideomskd_BGRIMG2YUV;
    if (from == MSKD_BGR && to == MSKD_YUYV) return kfvideomskd_BGRIMG2YUYV;
    if (from == MSKD_YUV444 && to == MSKD_BGR) return kfvideomskd_YUVIMG2BGR;
    if (from == MSKD_YUYV && to == MSKD_BGR) return kfvideomskd_YUYVIMG2BGR;
    return nullptr;
}

// The converters for NV21 take their pitches as an unsigned array, so all four are copied over.
void pitchesOf(const MskdImg& image, uint32_t (&pitches)[4]) {
    for (int i = 0; i < 4; ++i) pitches[i] = static_cast<uint32_t>(image.pitch[i]);
}

/// From a format whose pixels share chroma into one that keeps it beside each pixel or pair.
void interleave(const MskdImg& from, const MskdImg& to) {
    const bool packed = from.format == MSKD_YUYV, pairs = to.format == MSKD_YUYV;
    // YUYV is treated as a layout whose chroma lies in the luma plane: U at byte 1 and V at byte 3
    // of every four, with a row of its own for each image row.
    const ChromaLayout c = packed ? ChromaLayout{1, 0, 1, 0, 3, 4, 0} : chromaOf(from.format);
    // Only rows with complete chroma are converted: where two rows share it, a height of 5 gives
    // 4, and the last row of the target isn't written.
    for (int y = 0; y < (from.height >> c.shiftY) << c.shiftY; ++y) {
        const auto row = [&](int plane, int at) {
            return from.plane[plane] + int64_t{at} * from.pitch[plane];
        };
        const uint8_t* const luma = row(0, y);
        const uint8_t* const u = row(c.planeU, y >> c.shiftY) + c.firstU;
        const uint8_t* const v = row(c.planeV, y >> c.shiftY) + c.firstV;
        uint8_t* out = to.plane[0] + int64_t{y} * to.pitch[0];
        // Works in pairs of pixels, so the last column of an odd width isn't written.
        for (int k = 0; k < from.width / 2; ++k) {
            const uint8_t y0 = luma[packed ? 4 * k : 2 * k], y1 = luma[packed ? 4 * k + 2 : 2 * k + 1];
            const uint8_t uk = u[k * c.step], vk = v[k * c.step];
            // Luma 10 and 20 with U 90 and V 240 become 10, 90, 20, 240 in YUYV, and 10, 90, 240,
            // 20, 90, 240 in YUV444, where both pixels repeat the chroma.
            for (const uint8_t byte : {y0, uk, pairs ? y1 : vk}) *out++ = byte;
            if (pairs) {
                *out++ = vk;
            } else {
                for (const uint8_t byte : {y1, uk, vk}) *out++ = byte;
            }
        }
    }
}

}  // namespace

int32_t kfvideomskd_ImgTrans(const MskdImg* source, const MskdImg* destination) {
    if (!source || !destination) return MSKD_NULL;
    const MskdImg &s = *source, &d = *destination;
    if (!sameSize(s, d)) return MSKD_INVALID;
    // Equal formats have to leave here, as YUYV to YUYV would otherwise reach interleave.
    if (s.format == d.format) return kfvideomskd_ImgCpy(source, destination);
    uint32_t pitches[4];
    if (const Pack pack = packerOf(s.format, d.format)) {
        pack(s.plane[0], s.pitch[0], d.plane[0], d.pitch[0], s.width, s.height);
    } else if (s.format == MSKD_BGR && d.format == MSKD_NV21) {
        pitchesOf(d, pitches);
        kfvideomskd_BGRIMG2YUV420VU(s.plane[0], s.pitch[0], d.plane, pitches, s.width, s.height);
    } else if (s.format == MSKD_NV21 && d.format == MSKD_BGR) {
        pitchesOf(s, pitches);
        kfvideomskd_YUV420VUIMG2BGR(s.plane, pitches, d.plane[0], d.pitch[0], s.width, s.height);
    } else if ((d.format == MSKD_YUYV || d.format == MSKD_YUV444) &&
               (s.format == MSKD_YUYV || chromaOf(s.format).planes != 0)) {
        interleave(s, d);
    }
    return 0;
}

int32_t kfvideomskd_UpdateBlock(const MskdImg* image, const MskdBlock* block, int32_t plane,
                                int32_t toBlock) {
    if (!image || !block) return MSKD_NULL;
    // Other formats are passed over with success and nothing is copied.
    if (image->format != MSKD_NV21 && image->format != MSKD_NV12) return 0;
    if (plane < 0 || plane > 2) return MSKD_INVALID;
    const __tag_rect& r = block->rect;
    // For chroma the block's rectangle counts in chroma samples, so a 640 x 480 image allows 320 x
    // 240.
    const int64_t shift = plane != 0, width = image->width >> shift, height = image->height >> shift;
    // Right and bottom are exclusive and may equal the plane's size, while left and top have to
    // lie inside. The block's own size must match its rectangle, since the loops below run by it.
    if (block->width != int64_t{r.right} - r.left || block->height != int64_t{r.bottom} - r.top ||
        r.left < 0 || r.left >= width || r.top < 0 || r.top >= height || r.right < 0 || r.right > width ||
        r.bottom < 0 || r.bottom > height) {
        return MSKD_BAD_BLOCK;
    }
    for (int64_t y = 0; y < block->height; ++y) {
        // Planes 1 and 2 are the first and second byte of each chroma pair: plane 2 with left 10
        // starts at byte 21. NV21 stores V first and NV12 U, so the number names a position and
        // not a component.
        uint8_t* const samples =
            plane == 0 ? image->plane[0] + (r.top + y) * image->pitch[0] + r.left
                       : image->plane[1] + (r.top + y) * image->pitch[1] + 2 * r.left + plane - 1;
        uint8_t* const own = block->data + y * block->pitch;
        for (int64_t x = 0; x < block->width; ++x) {
            // The shift steps over the other component of the pair: 1 byte for luma, 2 for chroma.
            uint8_t& sample = samples[x << shift];
            (toBlock ? own[x] : sample) = toBlock ? sample : own[x];
        }
    }
    return 0;
}
