/*
 * Turns an image in one of several pixel formats into a gray picture, and clears the places in a
 * half-size mask whose colour can't be skin. SourceImage::open comes first: it refuses unknown
 * formats and settles the pitches on which the rest relies. The format then picks a resampler and
 * a way to read colour; both get two neighbours and a weight for each side from Axis and blend
 * them through RowPair and mix. Clearing never sets a pixel, so the mask has to be filled
 * beforehand. The last functions apply this to the engine's own pictures.
 */
#include "face/zoom.h"

#include <algorithm>
#include <iterator>

#include "base/numeric.h"
#include "face/engine.h"
#include "face/memory.h"

namespace tov {
namespace {

using Sample = Axis::Sample;

/// Where a format keeps the colour that belongs to the mask's pixels.
struct ChromaLayout {
    uint32_t format;
    int uPlane, uOffset, vPlane, vOffset;
    int step;       ///< bytes from one sample to the next
    bool everyRow;  ///< else one for two rows
};
// SourceImage::open takes vPlane + 1 as the number of planes, so V must never lie in an earlier
// plane than U.
constexpr ChromaLayout kChroma[] = {
    {TOV_I420, 1, 0, 2, 0, 1, false}, {TOV_I422H, 1, 0, 2, 0, 1, true},   {TOV_NV12, 1, 0, 1, 1, 2, false},
    {TOV_NV21, 1, 1, 1, 0, 2, false}, {TOV_LPI422H, 1, 0, 1, 1, 2, true},
};

// Null for formats without separate chroma planes, which callers must handle themselves.
const ChromaLayout* chromaOf(uint32_t format) {
    const auto* const found = std::find_if(std::begin(kChroma), std::end(kChroma),
                                           [=](const ChromaLayout& c) { return c.format == format; });
    return found == std::end(kChroma) ? nullptr : found;
}

/// Samples of `stride` bytes.
int mix(const uint8_t* upper, const uint8_t* lower, const Sample& x, int32_t yWeight, int stride) {
    const auto along = [&](const uint8_t* row) {
        const int a = row[int64_t{x.first} * stride], b = row[int64_t{x.second} * stride];
        // The weight is in 1/65536: from 100 to 200 with 16384 gives (1638400 + 6553600) >> 16 =
        // 125. A weight of 65536 gives exactly b, which Axis uses at the far edge.
        return ((b - a) * x.weight + (a << 16)) >> 16;
    };
    const int top = along(upper), bottom = along(lower);
    return ((top << 16) + (bottom - top) * yWeight) >> 16;
}

// Points into the image without copying, so the image must outlive it.
struct RowPair {
    const uint8_t *upper, *lower;
    int32_t weight;

    RowPair(const uint8_t* plane, ptrdiff_t pitch, const Sample& y)
        : upper(plane + y.first * pitch), lower(plane + y.second * pitch), weight(y.weight) {}

    int at(const Sample& x, int stride, int offset = 0) const {
        return mix(upper + offset, lower + offset, x, weight, stride);
    }
};

// Reads the first byte of each pixel of `stride` bytes, which is the luma in YUYV. Columns go in
// strips so that the table can have a fixed size: a width of 600 is done as 256, 256 and 88.
template <int stride>
void resample(const uint8_t* plane, ptrdiff_t pitch, int width, int height, int64_t step,
              Plane<uint8_t> dst) {
    const Axis rows(height, step), columns(width, step);
    Sample places[256];  // along the rows, worked out once for all of them
    for (int left = 0; left < dst.width; left += std::ssize(places)) {
        const int count = std::min(dst.width - left, static_cast<int>(std::size(places)));
        for (int i = 0; i < count; ++i) places[i] = columns.at(left + i);
        for (int y = 0; y < dst.height; ++y) {
            const RowPair pair(plane, pitch, rows.at(y));
            uint8_t* const out = dst.row(y) + left;
            for (int i = 0; i < count; ++i) out[i] = static_cast<uint8_t>(pair.at(places[i], stride));
        }
    }
}

struct Bgr8 {
    int b, g, r;

    Bgr8(const RowPair& pair, const Sample& x)
        : b(pair.at(x, 3, 0)), g(pair.at(x, 3, 1)), r(pair.at(x, 3, 2)) {}
    // The weights add up to 1024, so white stays 255 and no clamp is needed.
    int gray() const { return (117 * b + 601 * g + 306 * r) >> 10; }
};

void resampleBgr(const SourceImage& image, int64_t step, Plane<uint8_t> dst) {
    const Axis rows(image.height, step), columns(image.width, step);
    for (int y = 0; y < dst.height; ++y) {
        const RowPair pair(image.planes[0], image.pitches[0], rows.at(y));
        for (int x = 0; x < dst.width; ++x)
            dst.at(x, y) = static_cast<uint8_t>(Bgr8(pair, columns.at(x)).gray());
    }
}

// Neutral colour, 128 and 128, just passes both tests: 232448 - 183936 = 48512, and (183936 +
// 75136) >> 10 = 253. With u at 129 the first already fails, at 50328.
bool maybeSkin(int u, int v) { return 1816 * u - 1437 * v <= 48512 && (1437 * v + 587 * u) >> 10 > 252; }

/// `skin(x, y)` judges a pixel of the mask.
template <class Skin>
void clearUnless(Plane<uint8_t> mask, Skin skin) {
    for (int y = 0; y < mask.height; ++y) {
        uint8_t* const out = mask.row(y);
        // A pixel that is already 0 is not judged again and stays 0; one that passes becomes 1.
        for (int x = 0; x < mask.width; ++x) out[x] = out[x] && skin(x, y);
    }
}

void clearByBgr(const SourceImage& image, int64_t step, Plane<uint8_t> mask) {
    const Axis rows(image.height, step), columns(image.width, step);
    clearUnless(mask, [&](int x, int y) {
        // Mask pixel (x, y) stands for gray pixel (2x, 2y), hence the doubled places.
        const Bgr8 c(RowPair(image.planes[0], image.pitches[0], rows.at(2 * y)), columns.at(2 * x));
        const int gray = c.gray();
        // 131072 is 128 * 1024, so a pixel without colour gives 128. Pure blue has gray 29 and
        // gives (131072 + 226 * 578) >> 10 = 255.
        return maybeSkin(clampU8((131072 + (c.b - gray) * 578) >> 10),
                         clampU8((131072 + (c.r - gray) * 730) >> 10));
    });
}

/// Two pixels share a group of four bytes; colours are mixed with the weights of the luma between them.
void clearByYuyv(const SourceImage& image, int64_t step, Plane<uint8_t> mask) {
    const Axis rows(image.height, step), columns(image.width, step);
    clearUnless(mask, [&](int x, int y) {
        const RowPair pair(image.planes[0], image.pitches[0], rows.at(2 * y));
        const Sample luma = columns.at(2 * x);
        const int group = luma.first / 2;
        // The last group has no right neighbour and is blended with itself: in a row of 8 pixels,
        // luma 6 lies in group 3, and min(4, 3) stays 3.
        const Sample chroma{group, std::min(group + 1, image.width / 2 - 1), luma.weight};
        return maybeSkin(pair.at(chroma, 4, 1), pair.at(chroma, 4, 3));
    });
}

void clearByPlanes(const SourceImage& image, const ChromaLayout& c, int64_t step, Plane<uint8_t> mask) {
    // Chroma has half the columns of the image, as the mask has half those of the gray picture, so
    // the same step fits x undoubled. Rows are doubled only where chroma has full height.
    const Axis rows(c.everyRow ? image.height : image.height / 2, step), columns(image.width / 2, step);
    clearUnless(mask, [&](int x, int y) {
        const Sample row = rows.at(c.everyRow ? 2 * y : y), column = columns.at(x);
        const auto sample = [&](int plane, int offset) {
            return RowPair(image.planes[plane], image.pitches[plane], row).at(column, c.step, offset);
        };
        return maybeSkin(sample(c.uPlane, c.uOffset), sample(c.vPlane, c.vOffset));
    });
}

}  // namespace

// Adding a half rounds positive factors to the nearest step: 1.5 becomes 98304.
int64_t zoomStep(double factor) { return truncSat<int64_t>(factor * 65536 + 0.5); }

const char* SourceImage::open(const __tag_PXFR_OFFSCREEN& image, int width, int height, SourceImage& out) {
    const ChromaLayout* const chroma = chromaOf(image.format);
    const int pixelBytes = image.format == TOV_BGR888 ? 3 : image.format == TOV_YUYV ? 2 : 1;
    if (!chroma && pixelBytes == 1 && image.format != TOV_GRAY8) return "faces aren't found in this format";
    // Filled in before the checks, so `out` is usable only when null is returned.
    out = {image.format, width, height, {}, {}};
    const int planes = chroma ? chroma->vPlane + 1 : 1;
    for (int p = 0; p < planes; ++p) {
        // The pitch has to hold only the part that is read, but an omitted pitch is worked out
        // from the caller's full width, as that is how packed rows lie in memory.
        const int64_t rowBytes = p == 0 ? int64_t{pixelBytes} * width : int64_t{width} / 2 * chroma->step;
        const int64_t tight =
            p == 0 ? int64_t{pixelBytes} * image.width : int64_t{image.width} / 2 * chroma->step;
        // Some hosts describe only the first of two chroma planes.
        const int32_t given = p == 2 && !image.pitches[2] ? image.pitches[1] : image.pitches[p];
        out.planes[p] = image.planes[p];
        out.pitches[p] = given ? given : static_cast<ptrdiff_t>(tight);
        if (!out.planes[p] || out.pitches[p] < rowBytes)
            return "a plane of the image is missing, or its pitch is shorter than a row";
    }
    return nullptr;
}

SourceImage SourceImage::grayFrom(int x, int y) const {
    SourceImage part = *this;
    const int bytes = format == TOV_BGR888 ? 3 : format == TOV_YUYV ? 2 : 1;
    // Only plane 0 moves; chroma planes keep their old start and no longer match. (x, y) must lie
    // inside the image, which isn't checked.
    part.planes[0] += y * pitches[0] + int64_t{x} * bytes;
    part.width -= x;
    part.height -= y;
    return part;
}

void zoomToGray(const SourceImage& image, int64_t step, Plane<uint8_t> gray) {
    if (image.format == TOV_BGR888) return resampleBgr(image, step, gray);
    // All formats but BGR and YUYV have one byte of gray or luma per pixel in plane 0.
    const auto run = image.format == TOV_YUYV ? resample<2> : resample<1>;
    run(image.planes[0], image.pitches[0], image.width, image.height, step, gray);
}

// A gray image matches no branch, so its mask stays as it was.
void clearWhereNoSkin(const SourceImage& image, int64_t step, Plane<uint8_t> mask) {
    if (image.format == TOV_BGR888)
        clearByBgr(image, step, mask);
    else if (image.format == TOV_YUYV)
        clearByYuyv(image, step, mask);
    else if (const ChromaLayout* const chroma = chromaOf(image.format))
        clearByPlanes(image, *chroma, step, mask);
}

void zoomGray(Plane<const uint8_t> src, int64_t step, Plane<uint8_t> dst) {
    resample<1>(src.data, src.pitch, src.width, src.height, step, dst);
}

}  // namespace tov

void B8G8R8ToYUV420_Bistretch(uint8_t* dst, int32_t dstPitch, int32_t dstWidth, int32_t dstHeight,
                              const uint8_t* src, int32_t srcPitch, int32_t srcWidth, int32_t srcHeight,
                              KfdImage* mask, int32_t step) {
    const tov::SourceImage image{TOV_BGR888, srcWidth, srcHeight, {src}, {srcPitch}};
    tov::zoomToGray(image, step, {dst, dstWidth, dstHeight, dstPitch});
    // The mask must come in filled, since pixels that are 0 stay so.
    if (mask) tov::clearWhereNoSkin(image, step, tov::planeOf(*mask));
}

void tov::reduceToScale(Plane<const uint8_t> work, const FaceScan& scan) {
    // Rounded to a float first, like the factor of the whole image.
    const int64_t step = zoomStep(static_cast<float>(scan.scale));
    // Only the top left scanWidth by scanHeight pixels of level 0 are written.
    zoomGray(work, step, planeOf(*scan.scanLevels[0]).window(0, 0, scan.scanWidth, scan.scanHeight));
}

void tov::reduceImage(const FacePicture& picture) {
    const int64_t step = zoomStep(picture.imageFactor);
    const Plane<uint8_t> mask = planeOf(*picture.skinMask);
    // Without this, pixels cleared for an earlier picture would stay cleared.
    for (int y = 0; y < mask.height; ++y) std::fill_n(mask.row(y), mask.width, uint8_t{1});
    zoomToGray(picture.image, step, picture.work());
    // Needs the same step as the gray picture, or mask and gray pixels would no longer match.
    clearWhereNoSkin(picture.image, step, mask);
}

// Mode 0 reads the working image that the other mode writes, so that one has to run first for each
// new image.
void ZoomFDAndToGray_YUV422(KfdFaceEngine* engine, KfdTrackList*, int32_t mode) {
    if (mode == 0)
        tov::reduceToScale(engine->work(), *engine);
    else
        tov::reduceImage(*engine);
}
