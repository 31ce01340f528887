// Picture files for a look at images and at maps of numbers.
#include <algorithm>
#include <cstring>

#include "base/buf.h"
#include "base/file.h"
#include "base/numeric.h"
#include "imgproc/color/convert.h"
#include "mat/image_desc.h"
#include "tovalin/toolkit/bitmap.h"

namespace {

using Image = __tag_PXFR_OFFSCREEN;
using tov::Bgr;

/// Where a packed pixel has its colours.
struct Packed {
    uint32_t format;
    // The pixel's size in bytes, then the place of each colour within it. Grey has 0 for all
    // three, so its one byte is read three times and becomes a grey BGR pixel.
    int bytes, b, g, r;
};
constexpr Packed kPacked[] = {{TOV_BGR888, 3, 0, 1, 2},
                              {TOV_RGB888, 3, 2, 1, 0},
                              {TOV_BGRA8888, 4, 0, 1, 2},
                              {TOV_RGBA8888, 4, 2, 1, 0},
                              {TOV_GRAY8, 1, 0, 0, 0}};

void readPacked(const uint8_t* in, const Packed& format, int width, Bgr* out) {
    for (int x = 0; x < width; ++x, in += format.bytes) out[x] = {in[format.b], in[format.g], in[format.r]};
}

/// The picture in colour. An odd last column or row, which has no chroma, takes the pixels beside it.
void convertNv21(const Image& image, const Image& colour) {
    tov::convertColor(&image, TOV_NV21, &colour, TOV_BGR888);
    const tov::Plane<Bgr> out{reinterpret_cast<Bgr*>(colour.planes[0]), colour.width, colour.height,
                              colour.pitches[0]};
    // The column is repaired before the row is copied, so the copied row already has a proper last
    // pixel.
    for (int y = 0; out.width % 2 && y < out.height; ++y) out.at(out.width - 1, y) = out.at(out.width - 2, y);
    if (out.height % 2) std::copy_n(out.row(out.height - 2), out.width, out.row(out.height - 1));
}

/// The file's first 54 bytes, little-endian as the processors that this runs on.
struct Header {
    uint8_t bytes[54] = {'B', 'M'};

    // The pixels' size must leave room for the 54 bytes of the header within 32 bits. The positive
    // height says that the rows run from the bottom up, as bitmapSave2File stores them.
    Header(int32_t width, int32_t height, int64_t pixelBytes) {
        put(2, static_cast<int32_t>(pixelBytes) + 54);
        put(10, 54);
        put(14, 40);
        put(18, width);
        put(22, height);
        // Fills two fields of 16 bits with one write: 1 + 24 * 65536 is stored as the bytes 1, 0,
        // 24, 0.
        put(26, 1 | 24 << 16);  // planes, bits of a pixel
        put(34, static_cast<int32_t>(pixelBytes));
    }
    // Places such as 2 and 10 aren't multiples of 4, so the value is copied as bytes instead of
    // being written through an int pointer.
    void put(int at, int32_t value) { std::memcpy(bytes + at, &value, 4); }
};

/// Grey or colours from numbers; Wide holds the difference of any two.
template <class Wide, class T>
int32_t saveStretched(const T* data, int32_t width, int32_t height, int32_t pitch, int32_t channels,
                      const char* path) {
    if (!data || width < 1 || height < 1) return TOV_INVALID;
    Image image{};
    // One channel means grey. Any other number is read as three values for each pixel, red first.
    image.format = channels == 1 ? TOV_GRAY8 : TOV_RGB888;
    image.width = width;
    image.height = height;
    const int64_t count = int64_t{width} * (channels == 1 ? 1 : 3);

    T low = data[0], high = data[0];
    for (int y = 0; y < height; ++y) {
        // The pitch counts values of T, not bytes.
        const T* const row = data + int64_t{y} * pitch;
        for (int64_t x = 0; x < count; ++x) {
            low = std::min(low, row[x]);
            high = std::max(high, row[x]);
        }
    }
    // The subtraction is done in Wide because it can leave T: from -32768 to 32767 it is 65535,
    // too much for 16 bits.
    const Wide range = Wide(high) - Wide(low);
    // Refuses a map whose values are all equal, which would lead to a division by zero. Written
    // this way it also catches a NaN range, which a NaN in data[0] causes.
    if (!(range > 0)) return TOV_UNSUPPORTED;

    if (const int32_t status = bitmapAlloc(nullptr, &image)) return status;
    // Maps low to 0 and high to 255. With low -100 and high 300 the scale is 0.6375, and a value
    // of 100 becomes 200 * 0.6375 = 127.5 before it is turned into a byte.
    const float scale = 255.0f / static_cast<float>(range);
    for (int y = 0; y < height; ++y) {
        const T* const row = data + int64_t{y} * pitch;
        uint8_t* const out = image.planes[0] + int64_t{y} * image.pitches[0];
        for (int64_t x = 0; x < count; ++x)
            out[x] = tov::truncSat<uint8_t>(static_cast<float>(Wide(row[x]) - Wide(low)) * scale);
    }
    // The status is kept until the image is freed, so a file that can't be written doesn't leak
    // the pixels.
    const int32_t status = bitmapSave2File(&image, path);
    bitmapFree(nullptr, &image);
    return status;
}

}  // namespace

int32_t bitmapSave2File(const Image* image, const char* path) {
    if (!image || !path || !image->planes[0] || image->width < 1 || image->height < 1) return TOV_INVALID;
    const bool isNv21 =
        image->format == TOV_NV21 && image->planes[1] && image->width > 1 && image->height > 1;
    // TOV_NV21 is looked up as the BGR picture that it will become. If it lacks chroma or is under
    // 2 pixels wide or high, it keeps its own format, which the table doesn't have, and is
    // refused.
    const uint32_t format = isNv21 ? uint32_t{TOV_BGR888} : image->format;
    const Packed* const packed = std::find_if(std::begin(kPacked), std::end(kPacked),
                                              [=](const Packed& p) { return p.format == format; });
    if (packed == std::end(kPacked)) return TOV_UNSUPPORTED;

    // Rows in the file take a multiple of 4 bytes: 5 pixels need 15 and take 16. The product has
    // 64 bits, so that the test below sees the true size.
    const int64_t rowBytes = tov::roundUp<int64_t>(int64_t{3} * image->width, 4),
                  size = rowBytes * image->height;
    if (size > std::numeric_limits<int32_t>::max() - 54) return TOV_INVALID;
    // Zeroed, because readPacked leaves the filling bytes at the end of each row alone and they go
    // into the file too.
    const auto pixels = tov::Buf<uint8_t>::zeroed(size);
    if (!pixels) return TOV_NO_MEMORY;
    Image in = withPitches(*image, *tov::layoutOf(image->format));
    // Declared outside the branch because in points into it until the last row is read.
    tov::Buf<uint8_t> converted;
    if (isNv21) {
        converted = tov::Buf<uint8_t>::alloc(size);
        if (!converted) return TOV_NO_MEMORY;
        in = {TOV_BGR888, in.width, in.height, {converted.data()}, {static_cast<int32_t>(rowBytes)}};
        // From here in describes the BGR buffer, while image still describes the TOV_NV21 source.
        convertNv21(*image, in);
    }
    uint8_t* out = pixels.end() - rowBytes;  // the file begins with the last row
    for (int y = 0; y < in.height; ++y, out -= rowBytes)
        readPacked(in.planes[0] + int64_t{y} * in.pitches[0], *packed, in.width, reinterpret_cast<Bgr*>(out));

    // Opened only when the pixels are ready, since "wb" empties an existing file. A refusal or a
    // lack of memory above leaves that file as it was.
    tov::File file = tov::openFile(path, "wb");
    if (!file) return TOV_CANT_OPEN_FILE;
    const Header header(image->width, image->height, size);
    std::fwrite(header.bytes, sizeof header.bytes, 1, file.get());
    std::fwrite(pixels.data(), static_cast<size_t>(size), 1, file.get());
    return tov::finishFile(std::move(file), path) ? TOV_OK : TOV_FAILED;
}

int32_t bufferSave2File_Int16(const int16_t* data, int32_t width, int32_t height, int32_t pitch,
                              int32_t channels, const char* path) {
    return saveStretched<int32_t>(data, width, height, pitch, channels, path);
}
int32_t bufferSave2File_Int(const int32_t* data, int32_t width, int32_t height, int32_t pitch,
                            int32_t channels, const char* path) {
    // Two 32-bit values can lie up to 4294967295 apart, hence the 64-bit difference.
    return saveStretched<int64_t>(data, width, height, pitch, channels, path);
}
int32_t bufferSave2File_Float(const float* data, int32_t width, int32_t height, int32_t pitch,
                              int32_t channels, const char* path) {
    return saveStretched<float>(data, width, height, pitch, channels, path);
}
