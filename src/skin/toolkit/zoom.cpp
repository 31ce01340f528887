// Every way of shrinking picks a source index for each row and column of the destination; these rules differ,
// the loops don't.
#include <cmath>

#include "skin/toolkit/chroma_layout.h"
#include "skin/toolkit/records.h"
#include "tovalin/toolkit/skin_images.h"

namespace {

using namespace tov::skin;
using tov::truncSat;

// One plane to read from. The pitch is in bytes and 64 bits wide, so the row offsets in pick are
// as well.
struct Samples {
    const uint8_t* data;
    int64_t pitch;
};

/// Copies `bytes` at a time from the column and row that the rules name.
template <class AtX, class AtY>
void pick(Samples source, uint8_t* to, int64_t pitch, int64_t width, int64_t height, int bytes, AtX atX,
          AtY atY) {
    for (int64_t y = 0; y < height; ++y) {
        // The row rule is asked once per row, the column rule for each sample. Neither result is
        // checked here, so the rules themselves must stay inside the source.
        const uint8_t* const row = source.data + atY(y) * source.pitch;
        uint8_t* out = to + y * pitch;
        for (int64_t x = 0; x < width; ++x) {
            // Rules count in samples, not bytes, so one rule serves planes with different sample
            // sizes.
            const uint8_t* const in = row + atX(x) * bytes;
            for (int b = 0; b < bytes; ++b) *out++ = in[b];
        }
    }
}

/// Every step-th sample from `origin` on, taken at the middle of the step, in 1/256.
struct Centred {
    int64_t origin, step, size;
    // The 128 is half a sample and rounds to the nearest one. Shrinking 5 columns to 2 has step
    // 640, so index 1 gives 768 >> 8 = 3.
    int64_t operator()(int64_t i) const { return within(origin + ((128 + i * step) >> 8), size); }
};

/// Luma, then each plane of chroma where both images have some.
template <class RuleX, class RuleY>
void pickPlanes(const MskdImg& source, const MskdImg& destination, RuleX ruleX, RuleY ruleY) {
    // ruleX and ruleY build the actual rules: ruleX is told whether it is for chroma, ruleY by how
    // many bits the plane's rows are shifted, which is 0 for luma.
    pick({source.plane[0], source.pitch[0]}, destination.plane[0], destination.pitch[0], destination.width,
         destination.height, 1, ruleX(false), ruleY(0));
    const ChromaLayout chroma = chromaOf(source.format);
    // A source too narrow or too low for a whole chroma sample has nothing to pick from, so only
    // luma is written.
    if (source.width < 2 || source.height >> chroma.shiftY == 0) return;
    for (int p = 1; p <= chroma.planes; ++p)
        pick({source.plane[p], source.pitch[p]}, destination.plane[p], destination.pitch[p],
             destination.width / 2, destination.height >> chroma.shiftY, chroma.step, ruleX(true),
             ruleY(chroma.shiftY));
}

/// Pairs take their chroma where their second pixel lies. `base` is the pair that positions count from.
void pickYuyv(const uint8_t* base, int64_t pitch, int64_t pairs, int64_t stepX, int64_t stepY,
              const MskdImg& destination) {
    // Without a whole pair, the limit pairs - 1 below would point before the row.
    if (pairs < 1) return;
    for (int64_t y = 0; y < destination.height; ++y) {
        // Steps are in 1/65536 of a pixel or row, as plainStep returns them.
        const uint8_t* const row = base + (y * stepY >> 16) * pitch;
        uint8_t* const out = destination.plane[0] + y * destination.pitch[0];
        // An odd last column of the destination isn't written, as it has no partner.
        for (int64_t k = 0; k < destination.width / 2; ++k) {
            // Positions of the pair's two pixels. Halving 8 columns to 4 has step 2.0, so pair 1
            // takes luma from pixels 4 and 6 and chroma from pair 3.
            const int64_t x0 = 2 * k * stepX, x1 = x0 + stepX;
            // Shifting by 17 divides by two pixels as well. The limit matters for odd source
            // widths: when 5 columns become 6, the last pixel comes from column 4, which has no
            // whole pair, and takes the chroma of pair 1.
            const uint8_t* const pair = row + std::min(x1 >> 17, pairs - 1) * 4;
            out[4 * k] = row[(x0 >> 16) * 2];
            out[4 * k + 1] = pair[1];
            out[4 * k + 2] = row[(x1 >> 16) * 2];
            out[4 * k + 3] = pair[3];
        }
    }
}

// Rounding down keeps i * step >> 16 below the source size for each i below the destination size.
// 1920 to 640 gives 3 << 16.
int64_t plainStep(int64_t source, int64_t destination) {
    return tov::div0(source << 16, std::max<int64_t>(destination, 0));
}

// A scale above 1 shrinks. Fractions are dropped, so 101 over 2 gives 50.
int32_t sizeOver(int32_t size, float scale) {
    return std::max(truncSat<int32_t>(static_cast<float>(size) / scale), 0);
}

/// Shrinks the whole image first, as neighbours are weighed.
int32_t cutShrunkBgr(PlatMemHandle memory, const MskdImg& source, const __tag_rect& r, MskdImg* destination,
                     float scale) {
    OwnPicture small(memory);
    MSKD_TRY(kfvideomskd_ImgCreate(memory, &small, MSKD_BGR, sizeOver(source.width, scale),
                                   sizeOver(source.height, scale)));
    // Needs a scale of at least 1, as ImgZoomOut leaves a destination larger than the source as it
    // is.
    MSKD_TRY(kfvideomskd_ImgZoomOut(&source, &small));
    // The edges are divided in the same way as the size of the small image, so the part can't
    // reach beyond it. Columns 30 to 90 at scale 2 become 15 to 45.
    const __tag_rect part{sizeOver(r.left, scale), sizeOver(r.top, scale), sizeOver(r.right, scale),
                          sizeOver(r.bottom, scale)};
    return kfvideomskd_ImgLocRect(memory, &small, &part, destination);
}

int32_t cutYuyv(PlatMemHandle memory, const MskdImg& source, const __tag_rect& r, MskdImg* destination,
                float scale) {
    const int left = within(r.left, source.width), top = within(r.top, source.height);
    MSKD_TRY(kfvideomskd_ImgCreate(memory, destination, MSKD_YUYV, sizeOver(r.right - left, scale),
                                   sizeOver(r.bottom - top, scale)));
    // A large scale can shrink a small rectangle to nothing, which counts as an error.
    if (destination->width == 0 || destination->height == 0) return MSKD_INVALID;
    const int right = within(r.right, source.width), bottom = within(r.bottom, source.height);
    // An odd left edge moves back to the start of its pair, so luma and chroma stay together:
    // column 7 starts at pair 3, which is pixel 6. The pairs left in the row are counted from
    // there.
    pickYuyv(source.plane[0] + int64_t{top} * source.pitch[0] + int64_t{left / 2} * 4, source.pitch[0],
             source.width / 2 - left / 2, plainStep(right - left, destination->width),
             plainStep(bottom - top, destination->height), *destination);
    return 0;
}

}  // namespace

// Blends the four neighbours of each source position. This is done for BGR that doesn't grow in
// either direction; for other input of equal formats it returns 0 and leaves the destination
// alone.
int32_t kfvideomskd_ImgZoomOut(const MskdImg* source, const MskdImg* destination) {
    if (!source || !destination) return MSKD_NULL;
    if (source->format != destination->format) return MSKD_INVALID;
    if (source->format != MSKD_BGR || destination->width > source->width ||
        destination->height > source->height) {
        return 0;
    }
    // Two neighbouring samples along one axis. The weight runs from 0 to 256, and the first sample
    // gets the rest of 256.
    struct Tap {
        int64_t at, next;
        int weight;  // of the next one
    };
    const auto tap = [](int64_t i, int64_t from, int64_t to) -> Tap {
        const int64_t position = i * from * 256 / to;
        // A single row or column has no neighbour, so both samples are the same one.
        if (from < 2) return {0, 0, 0};
        // Stops one before the last sample so that `next` exists. At equal sizes of 4, index 3
        // gives at = 2 with weight 256, which is all of sample 3. From 5 to 2, index 1 lies
        // halfway between samples 2 and 3.
        const int64_t at = std::min(position / 256, from - 2);
        return {at, at + 1, static_cast<int>(position - 256 * at)};
    };
    for (int y = 0; y < destination->height; ++y) {
        const Tap ty = tap(y, source->height, destination->height);
        const uint8_t* const upper = source->plane[0] + ty.at * source->pitch[0];
        const uint8_t* const lower = source->plane[0] + ty.next * source->pitch[0];
        uint8_t* out = destination->plane[0] + int64_t{y} * destination->pitch[0];
        for (int x = 0; x < destination->width; ++x) {
            const Tap tx = tap(x, source->width, destination->width);
            for (int c = 0; c < 3; ++c) {
                const auto mix = [&](const uint8_t* row) {
                    // Weights add up to 256 along a row and again between the two rows, hence the
                    // shift by 16 at the end.
                    return row[3 * tx.at + c] * (256 - tx.weight) + row[3 * tx.next + c] * tx.weight;
                };
                *out++ =
                    static_cast<uint8_t>((mix(upper) * (256 - ty.weight) + mix(lower) * ty.weight) >> 16);
            }
        }
    }
    return 0;
}

// Sends packed formats to their own functions and picks nearest samples for those with chroma
// planes. Formats with neither return 0 with nothing written.
int32_t kfvideomskd_ImgZoomOut_Simple(PlatMemHandle, const MskdImg* source, const MskdImg* destination) {
    if (!source || !destination) return MSKD_NULL;
    if (source->format != destination->format) return MSKD_INVALID;
    if (source->format == MSKD_BGR) return kfvideomskd_ImgZoom_BGR(source, destination);
    if (source->format == MSKD_YUYV) return kfvideomskd_ImgZoom_YUYV(source, destination);
    if (source->format == MSKD_I420) return MSKD_UNSUPPORTED;
    if (chromaOf(source->format).planes == 0) return 0;
    const MskdImg &s = *source, &d = *destination;
    if (s.width < 1 || s.height < 1) return 0;
    pickPlanes(
        s, d,
        [&](bool chroma) {
            // Chroma uses the step of luma because both images halve their width; only the limit
            // differs. From 640 to 320 columns the step is 512, so sample 10 comes from sample 20
            // in either plane.
            return Centred{0, tov::div0(s.width * 256, d.width), chroma ? s.width / 2 : s.width};
        },
        [&](int shift) {
            return Centred{0, tov::div0(s.height * 256, d.height), s.height >> shift};
        });
    return 0;
}

int32_t kfvideomskd_ImgZoom_BGR(const MskdImg* source, const MskdImg* destination) {
    if (!source || !destination) return MSKD_NULL;
    if (source->format != MSKD_BGR || destination->format != MSKD_BGR) return MSKD_UNSUPPORTED;
    if (source->width < 1 || source->height < 1) return 0;
    // Positions are rounded down here, unlike with Centred: 5 columns to 2 picks columns 0 and 2,
    // not 0 and 3. Steps below 1 repeat pixels, so enlarging works too.
    const int64_t stepX = plainStep(source->width, destination->width),
                  stepY = plainStep(source->height, destination->height);
    pick(
        {source->plane[0], source->pitch[0]}, destination->plane[0], destination->pitch[0],
        destination->width, destination->height, 3, [=](int64_t i) { return i * stepX >> 16; },
        [=](int64_t i) { return i * stepY >> 16; });
    return 0;
}

int32_t kfvideomskd_ImgZoom_YUYV(const MskdImg* source, const MskdImg* destination) {
    if (!source || !destination) return MSKD_NULL;
    if (source->format != MSKD_YUYV || destination->format != MSKD_YUYV) return MSKD_UNSUPPORTED;
    // pickYuyv isn't told the source height, so an empty source has to be stopped here; it checks
    // the width itself.
    if (source->height < 1) return 0;
    pickYuyv(source->plane[0], source->pitch[0], source->width / 2,
             plainStep(source->width, destination->width), plainStep(source->height, destination->height),
             *destination);
    return 0;
}

int32_t kfvideomskd_ImgZoomOut_SimpleIntegr(PlatMemHandle memory, const MskdImg* source,
                                            const MskdImg* destination, int32_t factorX, int32_t factorY) {
    if (!source || !destination) return MSKD_NULL;
    if (source->format != destination->format) return MSKD_INVALID;
    const ChromaLayout chroma = chromaOf(source->format);
    // Formats without chroma planes ignore the factors and scale by the two image sizes.
    if (chroma.planes == 0) return kfvideomskd_ImgZoomOut_Simple(memory, source, destination);
    // factorY counts only where chroma has fewer rows than luma; otherwise factorX serves both
    // directions.
    const int64_t fx = factorX, fy = chroma.shiftY ? factorY : factorX;
    // Makes sure that the last index, (width - 1) * fx, lies in the source: 320 columns at factor
    // 4 need 1280. If they don't fit, nothing is written and the result is still 0.
    if (fx < 1 || fy < 1 || destination->width * fx > source->width ||
        destination->height * fy > source->height) {
        return 0;
    }
    pickPlanes(
        *source, *destination, [=](bool) { return [=](int64_t i) { return i * fx; }; },
        [=](int) { return [=](int64_t i) { return i * fy; }; });
    return 0;
}

int32_t kfvideomskd_BlockZoomOut_Simple(const MskdBlock* source, const MskdBlock* destination) {
    if (!source || !destination) return MSKD_NULL;
    const MskdBlock &s = *source, &d = *destination;
    // The sizes are tested first, so the divisions can't meet a 0. The ratios are compared as
    // whole numbers: 640 x 480 to 200 x 160 passes, as both give 3.
    if (s.width < 1 || s.height < 1 || d.width < 1 || d.height < 1 ||
        s.width / d.width != s.height / d.height) {
        return MSKD_INVALID;
    }
    pick({s.data, s.pitch}, d.data, d.pitch, d.width, d.height, 1,
         Centred{0, s.width * 256 / d.width, s.width}, Centred{0, s.height * 256 / d.height, s.height});
    return 0;
}

// Creates the destination itself and expects three bytes per pixel in the source. A remainder is
// dropped: 10 columns at factor 3 become 3, taken from columns 0, 3 and 6.
int32_t kfvideomskd_ImgDownSapling(PlatMemHandle memory, int32_t factor, const MskdImg* source,
                                   MskdImg* destination) {
    if (!source || !destination) return MSKD_NULL;
    if (factor < 1) return MSKD_INVALID;
    MSKD_TRY(kfvideomskd_ImgCreate(memory, destination, MSKD_BGR, source->width / factor,
                                   source->height / factor));
    const auto every = [=](int64_t i) { return i * factor; };
    pick({source->plane[0], source->pitch[0]}, destination->plane[0], destination->pitch[0],
         destination->width, destination->height, 3, every, every);
    return 0;
}

int32_t kfvideomskd_ImgLocRect(PlatMemHandle memory, const MskdImg* source, const __tag_rect* rect,
                               MskdImg* destination) {
    if (!source || !rect || !destination) return MSKD_NULL;
    const bool yuyv = source->format == MSKD_YUYV;
    // Only formats read from plane 0 alone are cut; for others the destination isn't created and
    // the result is 0.
    if (!yuyv && source->format != MSKD_BGR && source->format != MSKD_YUV444) return 0;
    __tag_rect r = clipped(*rect, source->width, source->height);
    // Two YUYV pixels share their chroma, so both edges go down to even columns: 5 to 11 becomes 4
    // to 10. A single column such as 4 to 5 ends up empty and is refused below.
    if (yuyv) {
        r.left &= ~1;
        r.right &= ~1;
    }
    if (r.right <= r.left || r.bottom <= r.top) return MSKD_INVALID;
    MSKD_TRY(kfvideomskd_ImgCreate(memory, destination, source->format, r.right - r.left, r.bottom - r.top));
    const int bytes = yuyv ? 2 : 3;
    // Goes row by row, as the two pitches may differ.
    for (int y = 0; y < destination->height; ++y)
        PlatMemCpy(destination->plane[0] + int64_t{y} * destination->pitch[0],
                   source->plane[0] + int64_t{r.top + y} * source->pitch[0] + int64_t{r.left} * bytes,
                   int64_t{destination->width} * bytes);
    return 0;
}

int32_t kfvideomskd_ImgLocZoom(PlatMemHandle memory, const MskdImg* source, const __tag_rect* rect,
                               MskdImg* destination, float scale) {
    if (!source || !rect || !destination) return MSKD_NULL;
    // Written as a negation so that NaN is refused too.
    if (!(scale > 0)) return MSKD_INVALID;
    const MskdImg& s = *source;
    const __tag_rect r = clipped(*rect, s.width, s.height);
    if (s.format == MSKD_BGR) return cutShrunkBgr(memory, s, r, destination, scale);
    if (s.format == MSKD_YUYV) return cutYuyv(memory, s, r, destination, scale);
    const ChromaLayout chroma = chromaOf(s.format);
    if (chroma.planes == 0) return 0;
    MSKD_TRY(kfvideomskd_ImgCreate(memory, destination, s.format, sizeOver(r.right - r.left, scale),
                                   sizeOver(r.bottom - r.top, scale)));
    // The step follows from the scale, not from the rounded sizes: 1.5 gives 384.
    const int64_t step = truncSat<int64_t>(scale * 256);
    // Luma of images with paired 4:2:0 chroma begins where a pair does.
    const bool even = s.format == MSKD_NV21 || s.format == MSKD_NV12;
    pickPlanes(
        s, *destination,
        [&](bool ofChroma) {
            // Chroma column r.left / 2 belongs to an even luma column. With left edge 5, chroma
            // starts at 2 and paired luma at 4; starting at 5 would shift colour against
            // brightness.
            return ofChroma ? Centred{r.left / 2, step, s.width / 2}
                            : Centred{even ? r.left & ~1 : r.left, step, s.width};
        },
        [&](int shift) {
            // A shift of 0 stands for luma or for chroma with as many rows, and both start at a
            // luma row. Top edge 5 with a shift of 1 starts at chroma row 2.
            return Centred{shift ? r.top >> shift : (even ? r.top & ~1 : r.top), step, s.height >> shift};
        });
    return 0;
}
