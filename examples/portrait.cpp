// Takes a portrait with two cameras, measures its depth, and focuses it afterwards on the person and on the
// room behind; then fuses two exposures of the same moment. The cameras and the room are made up (scene.h);
// everything else is what an application does.
//
//     portrait [width] [folder]
#include <png.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "support/scene/exposure.h"
#include "support/scene/scene.h"
#include "tovalin/calibration.h"
#include "tovalin/hdr.h"
#include "tovalin/refocus.h"

namespace {

using Image = __tag_PXFR_OFFSCREEN;
using tov::scene::Frame;
using tov::scene::Rig;
using tov::scene::Vec3;
using tov::scene::World;

// Ends the program on a failure, so the lines after a check can rely on its result.
void check(int32_t status, const char* what) {
    if (status == TOV_OK) return;
    std::fprintf(stderr, "%s: status %d\n", what, status);
    std::exit(1);
}

// Three bytes per pixel, red first, with no padding between rows.
struct Rgb {
    int width = 0, height = 0;
    std::vector<uint8_t> pixels;
    uint8_t* at(int x, int y) { return pixels.data() + 3 * (size_t(y) * width + x); }
};

// Converts NV21, where each pair of V and U serves a block of 2 x 2 pixels.
Rgb toRgb(const Image& image) {
    Rgb out{image.width, image.height, {}};
    out.pixels.reserve(size_t{3} * image.width * image.height);
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x) {
            // V and U alternate in a row of half the height, so a pair starts at an even offset:
            // the pixel at 5, 5 reads row 2, bytes 4 and 5.
            const uint8_t* const vu = image.planes[1] + size_t(y / 2) * image.pitches[1] + (x & ~1);
            const double luma = image.planes[0][size_t(y) * image.pitches[0] + x];
            const double v = vu[0] - 128, u = vu[1] - 128;
            // The full-range BT.601 equations, in the order red, green, blue. Values can leave the
            // range of a byte, as luma 200 with v 50 gives a red of 270, so they are limited
            // before the cast.
            for (const double c : {luma + 1.402 * v, luma - 0.344 * u - 0.714 * v, luma + 1.772 * u})
                out.pixels.push_back(static_cast<uint8_t>(std::clamp(c + 0.5, 0.0, 255.0)));
        }
    return out;
}

/// Near things bright, the range stretched over all grays.
Rgb depthPicture(const std::vector<uint8_t>& data) {
    uint8_t* blob;
    int32_t size;
    int64_t owned;
    Image map{};
    check(TOV_ZVKP_DecodeDepthmap(data.data(), static_cast<int32_t>(data.size()), &blob, &size, &owned),
          "unpack");
    if (TOV_ZVKP_GetDepthmapPXFR(blob, size, &map) < 0) std::exit(1);
    std::vector<uint8_t> depth;
    // Row by row, because the pitch may be wider than the picture.
    for (int y = 0; y < map.height; ++y)
        depth.insert(depth.end(), map.planes[0] + y * map.pitches[0],
                     map.planes[0] + y * map.pitches[0] + map.width);
    // Only when the call says that the memory is ours, and only now that the rows are copied;
    // below, nothing but the map's size is used.
    if (owned) std::free(blob);
    const auto [near, far] = std::minmax_element(depth.begin(), depth.end());
    // At least 1, so that a map of a single depth does not divide by zero.
    const int nearest = *near, range = std::max(*far - *near, 1);
    Rgb out{map.width, map.height, {}};
    // The nearest value becomes 255, the farthest 30. With values from 50 to 150, a depth of 100
    // gives 255 - 50 * 225 / 100 = 143.
    for (const uint8_t d : depth)
        out.pixels.insert(out.pixels.end(), 3, static_cast<uint8_t>(255 - (d - nearest) * 225 / range));
    return out;
}

/// The pictures of the demonstration, each in a file of its own and side by side in one.
class Album {
  public:
    // Creates the folder, so an album must exist before anything else is written there.
    Album(std::filesystem::path folder, int tile) : folder_(std::move(folder)), tile_(tile) {
        std::filesystem::create_directories(folder_);
    }
    // Keeps the picture for the sheet as well; write() alone leaves it out of there.
    void add(const std::string& name, Rgb picture) {
        write(name, picture);
        pictures_.push_back(std::move(picture));
    }
    void write(const std::string& name, const Rgb& picture) const {
        png_image png{};
        png.version = PNG_IMAGE_VERSION;
        png.width = static_cast<png_uint_32>(picture.width);
        png.height = static_cast<png_uint_32>(picture.height);
        png.format = PNG_FORMAT_RGB;
        // Prefers speed to small files.
        png.flags = PNG_IMAGE_FLAG_FAST;
        const std::filesystem::path path = folder_ / (name + ".png");
        // A row stride of 0 tells libpng that the rows lie without gaps, as they do in Rgb.
        if (!png_image_write_to_file(&png, path.c_str(), 0, picture.pixels.data(), 0, nullptr)) {
            std::fprintf(stderr, "%s: %s\n", path.c_str(), png.message);
            std::exit(1);
        }
    }
    /// Rows of `columns` pictures.
    void writeSheet(int columns) {
        const int tileHeight = tile_ * 3 / 4, gap = 4;
        // Rounded up, so that a last row that is not full gets its place: 9 pictures in 4 columns
        // need 3 rows.
        const int rows = (static_cast<int>(pictures_.size()) + columns - 1) / columns;
        // Gaps lie only between tiles, hence one less at the end: 4 columns of 360 are 4 * 364 - 4
        // = 1452 wide.
        Rgb sheet{columns * (tile_ + gap) - gap, rows * (tileHeight + gap) - gap, {}};
        sheet.pixels.assign(size_t{3} * sheet.width * sheet.height, 255);
        for (size_t i = 0; i < pictures_.size(); ++i) {
            const int left = static_cast<int>(i) % columns * (tile_ + gap);
            const int top = static_cast<int>(i) / columns * (tileHeight + gap);
            for (int y = 0; y < tileHeight; ++y)
                for (int x = 0; x < tile_; ++x)
                    mean(pictures_[i], x, y, tileHeight, sheet.at(left + x, top + y));
        }
        write("sheet", sheet);
    }

  private:
    /// Of what lies under one pixel of a tile.
    void mean(Rgb& from, int x, int y, int tileHeight, uint8_t* out) const {
        // Neighbouring tiles' pixels share no column and leave none out: at a width of 4000, pixel
        // 1 of 360 covers columns 11 to 21. The maximum keeps at least one column, also when the
        // picture is smaller than the tile, so the division below has no zero.
        const int x0 = x * from.width / tile_, x1 = std::max((x + 1) * from.width / tile_, x0 + 1);
        const int y0 = y * from.height / tileHeight;
        const int y1 = std::max((y + 1) * from.height / tileHeight, y0 + 1);
        for (int c = 0; c < 3; ++c) {
            int sum = 0;
            for (int v = y0; v < y1; ++v)
                for (int u = x0; u < x1; ++u) sum += from.at(u, v)[c];
            out[c] = static_cast<uint8_t>(sum / ((x1 - x0) * (y1 - y0)));
        }
    }

    std::filesystem::path folder_;
    int tile_;
    std::vector<Rgb> pictures_;
};

/// A woman in a room with shelves and a window, all lit by `light` but what lies outside.
World livingRoom(float light) {
    World w;
    const auto lit = [light](float r, float g, float b) {
        return std::array<float, 3>{r * light, g * light, b * light};
    };
    const auto panel = [&](Vec3 corner, Vec3 right, Vec3 down, std::array<float, 3> colour, float contrast) {
        w.panels.push_back({corner, right, down, colour, 8, nullptr, contrast});
    };
    const auto box = [&](Vec3 front, Vec3 size, std::array<float, 3> colour, float contrast) {
        // addBox appends its sides to the panels, so the ones from this index on are those of the
        // new box.
        const size_t first = w.panels.size();
        w.addBox(front, size, 0, colour);
        for (size_t i = first; i < w.panels.size(); ++i) w.panels[i].contrast = contrast;
    };
    constexpr double wall = 4600, floor = 1100;
    panel({-5000, -4000, wall}, {10000, 0, 0}, {0, 8000, 0}, lit(0.82f, 0.74f, 0.62f), 0.25f);
    panel({-5000, floor, 500}, {10000, 0, 0}, {0, 0, 5000}, lit(0.62f, 0.42f, 0.27f), 0.5f);

    // The window: sky, hills and a frame.
    constexpr double left = 500, top = -1500, right = 2100, bottom = 0;
    // Each layer stands a little nearer than the one behind it, wall, sky, hills and frame, so
    // that it covers that one. Sky and hills take no factor from light and stay bright in the
    // evening.
    panel({left, top, wall - 20}, {right - left, 0, 0}, {0, bottom - top, 0}, {0.62f, 0.8f, 1.0f}, 0.3f);
    panel({left, -500, wall - 25}, {right - left, 0, 0}, {0, bottom + 500, 0}, {0.45f, 0.75f, 0.4f}, 0.8f);
    for (const double x : {left, (left + right) / 2, right})
        box({x, (top + bottom) / 2, wall - 60}, {60, bottom - top, 50}, lit(0.95f, 0.94f, 0.9f), 0.1f);
    for (const double y : {top, (top + bottom) / 2, bottom})
        box({(left + right) / 2, y, wall - 60}, {right - left, 60, 50}, lit(0.95f, 0.94f, 0.9f), 0.1f);

    // Shelves with books.
    for (int shelf = 0; shelf < 4; ++shelf) {
        // The boards are 560 apart, from -1250 down to 430.
        const double y = -1250 + 560.0 * shelf;
        box({-1700, y, 3900}, {1700, 50, 320}, lit(0.5f, 0.33f, 0.2f), 0.4f);
        for (int book = 0; book < 19; ++book) {
            // A mixture that looks irregular but is fixed. It chooses height and colour, and where
            // it gives 4 a book is missing.
            const int kind = (book * 7 + shelf * 5) % 11;
            const double height = 300 + 14.0 * (kind * 3 % 8);
            if (kind == 4) continue;
            const std::array<float, 3> colours[] = {lit(0.75f, 0.25f, 0.2f), lit(0.2f, 0.4f, 0.6f),
                                                    lit(0.85f, 0.75f, 0.45f), lit(0.25f, 0.5f, 0.35f),
                                                    lit(0.8f, 0.8f, 0.75f)};
            // A box is placed by its middle, so half its height and half the board's thickness of
            // 50 put the book on the board. Steps of 82 leave 12 between books 70 wide.
            box({-2480 + 82.0 * book, y - 25 - height / 2, 3920}, {70, height, 220}, colours[kind % 5], 0.5f);
        }
    }
    for (int i = 0; i < 9; ++i)
        w.lights.push_back({{-700 + 130.0 * i, -1400 + 60.0 * (i % 2), 4300}, 18, {1.0f, 1.0f, 0.94f}});

    w.addPhoto(tov::scene::astronaut(), {-90, 112, 1100}, 900);
    // The photo must be the last thing added, as this finds her panel at the end of the list and
    // lights her like the room.
    w.panels.back().colour = {light, light, light};
    return w;
}

/// What a stereo calibration of the cameras gives, in the form that the library takes.
std::vector<uint8_t> packCalibration(const Rig& rig) {
    // Each camera takes ten numbers, from 0 and from 10; the rotation starts at 20, the
    // translation at 26. Entries not set here stay zero.
    CalibRecord32 r = {};
    const auto camera = [](double* v, const tov::scene::Camera& c) {
        // The focal length stands twice, once for each axis, and the picture's size is given a
        // hundredfold.
        const double values[] = {c.focal,         c.focal,         c.cx, c.cy, 0, c.k1, c.k2, c.k3,
                                 100.0 * c.width, 100.0 * c.height};
        std::copy(std::begin(values), std::end(values), v);
    };
    camera(r.v, rig.main);
    camera(r.v + 10, rig.aux);
    std::ranges::copy(rotationVector(rig), r.v + 20);
    std::ranges::copy(rig.translation, r.v + 26);
    r.v[30] = 1;  // both cameras see about the same
    std::vector<uint8_t> container(2048);
    check(TovCalibDataCompose(0xFFB1, &r, sizeof r, container.data()), "pack calibration");
    return container;
}

/// The same numbers as text, for examples/refocus.
void writeCameras(const std::filesystem::path& path, const Rig& rig) {
    std::ofstream file(path);
    const auto camera = [&](const char* name, const tov::scene::Camera& c) {
        file << name << ' ' << c.width << ' ' << c.height;
        for (const double v : {c.focal, c.focal, c.cx, c.cy, c.k1, c.k2, c.k3}) file << ' ' << v;
        file << '\n';
    };
    const auto vector = [&](const char* name, const Vec3& v) {
        file << name << ' ' << v[0] << ' ' << v[1] << ' ' << v[2] << '\n';
    };
    camera("main", rig.main);
    camera("auxiliary", rig.aux);
    vector("rotation", rotationVector(rig));
    vector("translation", rig.translation);
}

// Runs a call that returns a status and prints its time; a failed call ends the program before a
// time is printed.
template <class Call>
void timed(const char* what, Call call) {
    const auto start = std::chrono::steady_clock::now();
    check(call(), what);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    std::printf("%-24s %6.0f ms\n", what, time.count());
}

}  // namespace

int main(int argc, char** argv) {
    // The width is rounded down to a multiple of 8 and the height to an even number, as NV21
    // halves both for colour: 1003 becomes 1000 x 750.
    const int width = argc > 1 ? std::atoi(argv[1]) & ~7 : 4000, height = width * 3 / 4 & ~1;
    // A word that is not a number becomes 0 and so ends here too.
    if (width < 400 || width > 16000) {
        std::fprintf(stderr, "usage: portrait [width from 400 to 16000] [folder]\n");
        return 2;
    }
    const std::filesystem::path folder = argc > 2 ? argv[2] : "out";
    Album album(folder, 360);

    const Rig rig = tov::scene::phoneRig(width, height);
    tov::scene::Shot shot = photograph(livingRoom(1), rig);
    album.add("picture", toRgb(shot.main.image));
    // Written only, not added, so it takes no tile in the sheet.
    album.write("auxiliary", toRgb(shot.aux.image));

    const std::vector<uint8_t> container = packCalibration(rig);
    writeCameras(folder / "cameras.txt", rig);

    _tag_TOV_ZVKP_Handle* handle;
    check(TOV_ZVKP_Init(&handle, 1), "start");
    const _tagTOV_REFOCUSCAMERAIMAGE_PARAM sizes = {width, height, width, height};
    // Holds a pointer, not a copy; container lives until the end of main, longer than the handle.
    const _tagTOV_ZV_CALDATA calibration = {container.data(), 2048};
    check(TOV_ZVKP_SetCameraImageInfo(handle, &sizes), "camera sizes");
    check(TOV_ZVKP_SetCaliData(handle, &calibration), "calibration");
    // From the photo's metadata. Indoors it is hardly ever at its lowest, for which the blur is made
    // otherwise.
    check(TOV_ZVKP_SetCurrentISO(handle, 100), "sensitivity");

    const _tag_TOV_ZVKP_METADATA metadata = {};
    timed("depth",
          [&] { return TOV_ZVKP_CalcDisparityData(handle, &shot.main.image, &shot.aux.image, &metadata); });
    uint32_t size;
    check(TOV_ZVKP_GetDisparityDataSize(handle, &size), "depth size");
    std::vector<uint8_t> depth(size);
    check(TOV_ZVKP_GetDisparityData(handle, depth.data()), "depth data");
    album.add("depth", depthPicture(depth));

    // One buffer for every refocused picture, so each result must be converted before the next
    // call overwrites it.
    Frame out = expose(shot.main, width, height, {.light = 0});
    // The point is given in fractions of the picture, so it fits any width: 0.4, 0.4 is pixel
    // 1600, 1200 at 4000 x 3000.
    const auto focus = [&](const char* name, const Image& picture, double x, double y) {
        const _tag_TOV_ZVKP_REFOCUS_PARAM request = {static_cast<int32_t>(x * width),
                                                     static_cast<int32_t>(y * height), 90};
        timed(name, [&] {
            return TOV_ZVKP_Process(handle, depth.data(), static_cast<int32_t>(size), &picture, &request,
                                    &out.image);
        });
        album.add(name, toRgb(out.image));
    };
    // The depth is measured once and serves every focus; only the point changes.
    focus("focus-on-her", shot.main.image, 0.4, 0.4);
    focus("focus-on-the-room", shot.main.image, 0.8, 0.5);

    // In the evening no exposure shows both her and the view. The hand moves a little between them.
    const Frame evening = photograph(livingRoom(0.4f), rig).main;
    // At 0.4 of the light, five times the exposure gives her twice the light of the first picture
    // but washes out the view, which the second exposure keeps. Its shift grows with the width: 8
    // pixels at 4000.
    const Frame frames[] = {
        expose(evening, width, height, {.light = 5}),
        expose(evening, width, height, {.light = 0.9, .degrees = 0.2, .dx = 0.002 * width})};
    album.add("long-exposure", toRgb(frames[0].image));
    album.add("short-exposure", toRgb(frames[1].image));
    TovHdr* hdr;
    check(TOV_HDR_Init(&hdr, 0), "start HDR");
    _tag_TOV_ZVKP_HDR_PARAM tone;
    check(TOV_HDR_GetDefaultParam(hdr, &tone), "tone");
    // These refer to the pixels in frames, which must live until the fusion is done.
    const Image exposures[] = {frames[0].image, frames[1].image};
    Frame fused = expose(shot.main, width, height, {.light = 0});
    timed("fused", [&] { return TOV_HDR_Process(hdr, &tone, nullptr, exposures, 2, &fused.image); });
    album.add("fused", toRgb(fused.image));
    TOV_HDR_Uninit(&hdr);
    // The depth of the first pair still fits, because person, room and cameras have not moved
    // since; only the light differs.
    focus("fused-focus-on-her", fused.image, 0.4, 0.4);

    TOV_ZVKP_Uninit(&handle);
    // Comes last, since the sheet shows what has been added up to now.
    album.writeSheet(4);
    std::printf("The pictures are in %s, all together in sheet.png.\n", folder.c_str());
}
