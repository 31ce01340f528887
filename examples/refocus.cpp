// Takes a picture with two cameras, measures its depth, and focuses it afterwards on three things. The
// cameras and the room before them are made up (scene.h); everything else is what an application does.
//
//     refocus [width] [folder]
#include <png.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "support/scene/scene.h"
#include "tovalin/calibration.h"
#include "tovalin/refocus.h"

namespace {

using Image = __tag_PXFR_OFFSCREEN;

// Ends the program with exit code 1 at the first status other than TOV_OK, so the code after a
// checked call can use its results without a test of its own. `what` names the step on stderr.
void check(int32_t status, const char* what) {
    if (status == TOV_OK) return;
    std::fprintf(stderr, "%s: status %d\n", what, status);
    std::exit(1);
}

// The row stride of 0 tells libpng that rows follow each other without padding, so `pixels` must
// hold exactly width x height x channels bytes. Both callers drop the pitch of their image before
// they come here.
void writePng(const std::filesystem::path& path, int width, int height, uint32_t format,
              const std::vector<uint8_t>& pixels) {
    // The braces zero the whole struct. The simplified libpng interface needs its `opaque` pointer
    // null and `version` set before the first call.
    png_image png{};
    png.version = PNG_IMAGE_VERSION;
    png.width = static_cast<png_uint_32>(width);
    png.height = static_cast<png_uint_32>(height);
    png.format = format;
    png.flags = PNG_IMAGE_FLAG_FAST;
    if (!png_image_write_to_file(&png, path.c_str(), 0, pixels.data(), 0, nullptr)) {
        std::fprintf(stderr, "%s: %s\n", path.c_str(), png.message);
        std::exit(1);
    }
}

// Turns NV21 into packed RGB, row by row. Planes are addressed through their pitches, while the
// output gets none, as writePng expects.
void writePicture(const std::filesystem::path& path, const Image& image) {
    std::vector<uint8_t> rgb;
    rgb.reserve(size_t{3} * image.width * image.height);
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x) {
            // A block of 2 x 2 pixels shares one V, U pair. Pixel x = 5, y = 3 reads chroma row 1
            // at bytes 4 and 5, the same two bytes as pixel x = 4, y = 2.
            const uint8_t* const vu = image.planes[1] + size_t(y / 2) * image.pitches[1] + (x & ~1);
            const double luma = image.planes[0][size_t(y) * image.pitches[0] + x];
            const double v = vu[0] - 128, u = vu[1] - 128;
            // The results come in the order R, G, B. Adding 0.5 rounds, since the cast truncates,
            // and the clamp keeps strong colours from leaving a byte: luma 250 with v = 100 gives
            // 390.2 for red and is stored as 255.
            for (const double c : {luma + 1.402 * v, luma - 0.344 * u - 0.714 * v, luma + 1.772 * u})
                rgb.push_back(static_cast<uint8_t>(std::clamp(c + 0.5, 0.0, 255.0)));
        }
    writePng(path, image.width, image.height, PNG_FORMAT_RGB, rgb);
}

/// Near things bright, the range stretched over all grays.
void writeDepth(const std::filesystem::path& path, const std::vector<uint8_t>& data) {
    uint8_t* blob;
    int32_t size;
    int64_t owned;
    Image map{};
    // `owned` tells whether the unpacked bytes are the caller's to free. They are released at the
    // very end, after the last use of `map`.
    check(TOV_ZVKP_DecodeDepthmap(data.data(), static_cast<int32_t>(data.size()), &blob, &size, &owned),
          "unpack");
    // Only a negative result is a failure here, unlike the calls that go through check.
    if (TOV_ZVKP_GetDepthmapPXFR(blob, size, &map) < 0) std::exit(1);
    std::vector<uint8_t> gray;
    for (int y = 0; y < map.height; ++y)
        gray.insert(gray.end(), map.planes[0] + y * map.pitches[0],
                    map.planes[0] + y * map.pitches[0] + map.width);
    const auto [near, far] = std::minmax_element(gray.begin(), gray.end());
    // Both numbers are copied out before the loop below overwrites the bytes that the iterators
    // point to. The lower bound of 1 avoids a division by zero on a flat map, which comes out as
    // 255 throughout.
    const int nearest = *near, range = std::max(*far - *near, 1);
    // The smallest value becomes 255 and the largest 30. With values from 40 to 140, a 90 becomes
    // 255 - 50 * 225 / 100 = 143.
    for (uint8_t& g : gray) g = static_cast<uint8_t>(255 - (g - nearest) * 225 / range);
    writePng(path, map.width, map.height, PNG_FORMAT_GRAY, gray);
    if (owned) std::free(blob);
}

// The status is checked before the time is printed, so a failed step leaves its error and no time.
template <class Call>
void timed(const char* what, Call call) {
    const auto start = std::chrono::steady_clock::now();
    check(call(), what);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    std::printf("%-18s %6.0f ms\n", what, time.count());
}

}  // namespace

int main(int argc, char** argv) {
    // Widths are rounded down to a multiple of 8, which also makes the height even: 1001 becomes
    // 1000 x 750.
    const int width = argc > 1 ? std::atoi(argv[1]) & ~7 : 4000, height = width * 3 / 4 & ~1;
    const std::filesystem::path folder = argc > 2 ? argv[2] : "out";
    // Tested after rounding: 399 has become 392 and is refused, 16007 has become 16000 and passes.
    // An argument that is no number is read as 0 and ends here too.
    if (width < 400 || width > 16000) {
        std::fprintf(stderr, "usage: refocus [width from 400 to 16000] [folder]\n");
        return 2;
    }
    std::filesystem::create_directories(folder);

    const tov::scene::Rig rig = tov::scene::phoneRig(width, height);
    tov::scene::Shot shot = photograph(tov::scene::livingRoom(), rig);
    writePicture(folder / "main.png", shot.main.image);

    // The camera module stores its calibration in a form of its own.
    const std::vector<uint8_t> module = moduleCalibration(rig);
    std::vector<uint8_t> container(2048);
    check(
        TOV_GEOMKIT_Encode4QZ(module.data(), static_cast<int32_t>(module.size()), 1, container.data(), 2048),
        "pack calibration");

    _tag_TOV_ZVKP_Handle* handle;
    check(TOV_ZVKP_Init(&handle, 1), "start");
    const _tagTOV_REFOCUSCAMERAIMAGE_PARAM sizes = {width, height, width, height};
    // This holds only a pointer to the bytes in `container`, which is therefore declared outside
    // and kept until the end.
    const _tagTOV_ZV_CALDATA calibration = {container.data(), 2048};
    check(TOV_ZVKP_SetCameraImageInfo(handle, &sizes), "camera sizes");
    check(TOV_ZVKP_SetCaliData(handle, &calibration), "calibration");

    const _tag_TOV_ZVKP_METADATA metadata = {};
    timed("depth",
          [&] { return TOV_ZVKP_CalcDisparityData(handle, &shot.main.image, &shot.aux.image, &metadata); });
    // The size is asked for first, as the caller provides the buffer. Depth is measured once and
    // then serves all three targets below.
    uint32_t size;
    check(TOV_ZVKP_GetDisparityDataSize(handle, &size), "depth size");
    std::vector<uint8_t> depth(size);
    check(TOV_ZVKP_GetDisparityData(handle, depth.data()), "depth data");
    writeDepth(folder / "depth.png", depth);

    // Positions are fractions of the width and height, so they fit any picture size. At 4000 x
    // 3000 the last one is pixel 2000, 600.
    const struct {
        const char* name;
        double x, y;
    } targets[] = {{"focus near", 0.35, 0.6}, {"focus middle", 0.7, 0.6}, {"focus far", 0.5, 0.2}};
    std::vector<uint8_t> pixels = shot.main.pixels;
    Image out = shot.main.image;
    // The copied descriptor still points into the photograph. Each plane keeps its offset but
    // moves to the new buffer; otherwise the first result would overwrite the input of the next
    // two.
    for (int i = 0; i < 2; ++i) out.planes[i] = pixels.data() + (out.planes[i] - shot.main.pixels.data());
    for (const auto& t : targets) {
        const _tag_TOV_ZVKP_REFOCUS_PARAM request = {static_cast<int32_t>(t.x * width),
                                                     static_cast<int32_t>(t.y * height), 90};
        timed(t.name, [&] {
            return TOV_ZVKP_Process(handle, depth.data(), static_cast<int32_t>(size), &shot.main.image,
                                    &request, &out);
        });
        std::string file = t.name;
        std::replace(file.begin(), file.end(), ' ', '-');
        // `out` is reused for each target, so it has to be written before the next round.
        writePicture(folder / (file + ".png"), out);
    }
    TOV_ZVKP_Uninit(&handle);
    std::printf("The pictures are in %s\n", folder.c_str());
}
