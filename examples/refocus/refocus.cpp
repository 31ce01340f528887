// Focuses a photograph on a point, after it was taken:
//
//     refocus main.png auxiliary.png cameras.txt X Y out.png
//
// The pictures come from two cameras at the same moment, cameras.txt from a stereo calibration of these
// cameras:
//
//     main 4000 3000  3000 3000 2010 1492  0.02 -0.015 0.004    width height  fx fy cx cy  k1 k2 k3
//     auxiliary 4000 3000  2940 2940 1988 1509  -0.012 0.01 0
//     rotation -0.0043 0.0061 -0.0070                           radians about x, y and z
//     translation -20 0.5 0.3                                   any unit
//
// A point X before the main camera lies at R X + T before the auxiliary one.
#include <png.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include "tovalin/calibration.h"
#include "tovalin/refocus.h"
#include "tovalin/toolkit/color.h"

namespace {

using Image = __tag_PXFR_OFFSCREEN;

[[noreturn]] void fail(const std::string& what) {
    std::fprintf(stderr, "refocus: %s\n", what.c_str());
    std::exit(1);
}

void check(int32_t status, const char* what) {
    if (status != TOV_OK) fail(std::string(what) + ": status " + std::to_string(status));
}

/// Pixels with the descriptor that the library takes.
struct Picture {
    Picture(uint32_t format, int width, int height) : image{format, width, height, {}, {}} {
        if (format == TOV_RGB888) {
            pixels.resize(size_t{3} * width * height);
            image.planes[0] = pixels.data();
            image.pitches[0] = 3 * width;
        } else {  // NV21: a V, U pair for 2 x 2 pixels behind the luma
            const int pitch = (width + 1) / 2 * 2;
            pixels.resize(size_t(pitch) * (height + (height + 1) / 2));
            image.planes[0] = pixels.data();
            image.planes[1] = pixels.data() + size_t(pitch) * height;
            image.pitches[0] = image.pitches[1] = pitch;
        }
    }
    std::vector<uint8_t> pixels;
    Image image;
};

Picture read(const char* path) {
    png_image png{};
    png.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_file(&png, path)) fail(std::string(path) + ": " + png.message);
    png.format = PNG_FORMAT_RGB;
    Picture picture(TOV_RGB888, static_cast<int>(png.width), static_cast<int>(png.height));
    if (!png_image_finish_read(&png, nullptr, picture.pixels.data(), 0, nullptr))
        fail(std::string(path) + ": " + png.message);
    return picture;
}

void write(const char* path, const Picture& picture) {
    png_image png{};
    png.version = PNG_IMAGE_VERSION;
    png.width = static_cast<png_uint_32>(picture.image.width);
    png.height = static_cast<png_uint_32>(picture.image.height);
    png.format = PNG_FORMAT_RGB;
    if (!png_image_write_to_file(&png, path, 0, picture.pixels.data(), 0, nullptr))
        fail(std::string(path) + ": " + png.message);
}

/// Depth is measured in luma and chroma.
Picture toNv21(const Picture& colour) {
    Picture out(TOV_NV21, colour.image.width, colour.image.height);
    check(qcvColorCvt(&colour.image, &out.image, 255), "convert");
    return out;
}

/// The calibration in the form that the library takes; `sizes` are those of the calibrated images.
std::vector<uint8_t> readCalibration(const char* path, _tagTOV_REFOCUSCAMERAIMAGE_PARAM& sizes) {
    std::ifstream file(path);
    const auto numbers = [&](const char* name, auto&... out) {
        std::string word;
        if (!(file >> word) || word != name || !(file >> ... >> out))
            fail(std::string(path) + ": no numbers for " + name);
    };
    CalibRecord32 r = {};
    const auto camera = [&](const char* name, double* v, int32_t& width, int32_t& height) {
        numbers(name, width, height, v[0], v[1], v[2], v[3], v[5], v[6], v[7]);
        v[8] = 100.0 * width;
        v[9] = 100.0 * height;
    };
    camera("main", r.v, sizes.mainWidth, sizes.mainHeight);
    camera("auxiliary", r.v + 10, sizes.auxWidth, sizes.auxHeight);
    numbers("rotation", r.v[20], r.v[21], r.v[22]);
    numbers("translation", r.v[26], r.v[27], r.v[28]);
    r.v[30] = 1;  // both cameras see about the same
    std::vector<uint8_t> container(2048);
    check(TovCalibDataCompose(0xFFB1, &r, sizeof r, container.data()), path);
    return container;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 7) fail("main.png auxiliary.png cameras.txt X Y out.png");
    const Picture main = read(argv[1]), auxiliary = read(argv[2]);
    _tagTOV_REFOCUSCAMERAIMAGE_PARAM sizes;
    const std::vector<uint8_t> container = readCalibration(argv[3], sizes);
    const _tagTOV_ZV_CALDATA calibration = {container.data(), static_cast<int32_t>(container.size())};

    _tag_TOV_ZVKP_Handle* handle;
    check(TOV_ZVKP_Init(&handle, 1), "start");
    check(TOV_ZVKP_SetCameraImageInfo(handle, &sizes), "camera sizes");
    check(TOV_ZVKP_SetCaliData(handle, &calibration), "calibration");

    const Picture left = toNv21(main), right = toNv21(auxiliary);
    const _tag_TOV_ZVKP_METADATA metadata = {};  // held upright
    check(TOV_ZVKP_CalcDisparityData(handle, &left.image, &right.image, &metadata), "depth");
    uint32_t size;
    check(TOV_ZVKP_GetDisparityDataSize(handle, &size), "depth size");
    std::vector<uint8_t> depth(size);  // could be stored with the photograph
    check(TOV_ZVKP_GetDisparityData(handle, depth.data()), "depth data");

    const _tag_TOV_ZVKP_REFOCUS_PARAM request = {std::atoi(argv[4]), std::atoi(argv[5]), 80};
    const Picture out(TOV_RGB888, main.image.width, main.image.height);
    check(
        TOV_ZVKP_Process(handle, depth.data(), static_cast<int32_t>(size), &main.image, &request, &out.image),
        "refocus");
    write(argv[6], out);
    TOV_ZVKP_Uninit(&handle);
}
