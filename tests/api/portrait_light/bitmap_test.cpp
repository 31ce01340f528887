#include "tovalin/bitmap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include <array>
#include <cmath>
#include <cstring>
#include <numeric>

#include "support/fail.h"
#include "support/gapless_image.h"
#include "support/guarded_nv21.h"
#include "support/guarded_plane.h"
#include "support/pools.h"
#include "support/temp_folder.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;
using test::GuardedPlane;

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
    Image* operator&() { return &image_; }
    Image* operator->() { return &image_; }
    uint8_t& at(int plane, int x, int y) { return image_.planes[plane][y * image_.pitches[plane] + x]; }

  private:
    Image image_{};
};

Image grey(GuardedPlane<uint8_t>& p) {
    const auto plane = p.plane();
    return {TOV_GRAY8, plane.width, plane.height, {plane.data}, {static_cast<int32_t>(plane.pitch)}};
}

TEST(Bitmap, LaysOutEveryFormat) {
    const struct {
        uint32_t format;
        int size, pitches[4], bytesOfPixel;
    } cases[] = {
        {TOV_BGR888, 80, {16}, 3},    {TOV_RGB888, 80, {16}, 3},    {TOV_BGRA8888, 100, {20}, 4},
        {TOV_ARGB8888, 100, {20}, 4}, {TOV_RGBA8888, 100, {20}, 4}, {TOV_PLANAR8888, 160, {8, 8, 8, 8}, 3},
        {TOV_YUYV, 60, {12}, 2},      {TOV_GRAY8, 40, {8}, 1},      {TOV_NV12, 64, {8, 8}, 1},
        {TOV_NV21, 64, {8, 8}, 1},    {TOV_I420, 64, {8, 4, 4}, 1}};
    for (const auto& c : cases) {
        Image image{c.format, 5, 5, {}, {}};
        int32_t size = 0;
        ASSERT_EQ(bitmapGetMemSize(&image, &size), TOV_OK) << std::hex << c.format;
        EXPECT_EQ(size, c.size) << std::hex << c.format;
        EXPECT_TRUE(std::equal(c.pitches, c.pitches + 4, image.pitches)) << std::hex << c.format;
        EXPECT_EQ(getPixelFormatByteCnt(c.format), c.bytesOfPixel);

        std::vector<uint8_t> memory(static_cast<size_t>(size)), copied = memory;
        EXPECT_EQ(bitmapSetMem(&image, memory.data(), size - 1), TOV_INVALID);
        EXPECT_EQ(image.planes[0], nullptr);
        ASSERT_EQ(bitmapSetMem(&image, memory.data(), size), TOV_OK);
        EXPECT_EQ(bitmapSetValue(&image, 7), TOV_OK);
        EXPECT_GE(std::count(memory.begin(), memory.end(), 7), 25);

        // Both parts of the image make the whole.
        Image copy = image;
        ASSERT_EQ(bitmapSetMem(&copy, copied.data(), size), TOV_OK);
        for (const __tag_rect& part : {__tag_rect{0, 0, 2, 5}, {2, 0, 5, 5}}) {
            Image from, to;
            ASSERT_EQ(bitmapCropRect(&from, &image, &part), TOV_OK);
            ASSERT_EQ(bitmapCropRect(&to, &copy, &part), TOV_OK);
            ASSERT_EQ(bitmapCopy(&to, &from), TOV_OK);
        }
        EXPECT_EQ(copied, memory) << std::hex << c.format;
    }
    Image image{0x999, 5, 5, {}, {}};
    int32_t size = 9;
    EXPECT_EQ(bitmapGetMemSize(&image, &size), TOV_UNSUPPORTED);
    EXPECT_EQ(size, 0);
    EXPECT_EQ(bitmapAlloc(nullptr, &image), TOV_UNSUPPORTED);
    for (const int side : {50000, INT32_MAX}) {
        image = {TOV_BGRA8888, side, side, {}, {}};
        EXPECT_EQ(bitmapAlloc(nullptr, &image), TOV_INVALID);
    }
    image = {TOV_GRAY8, 5, 5, {}, {}};
    {
        const test::FailAllocation fail(1);
        EXPECT_EQ(bitmapAlloc(nullptr, &image), TOV_NO_MEMORY);
    }
    bitmapFree(nullptr, &image);
    bitmapFree(nullptr, nullptr);
}

TEST(Bitmap, CopiesWhatBothImagesHave) {
    Bitmap small(TOV_NV21, 10, 6), large(TOV_NV21, 8, 20);
    bitmapSetValue(&small, 1);
    bitmapSetValue(&large, 2);
    ASSERT_EQ(bitmapCopy(&large, &small), TOV_OK);
    EXPECT_EQ(large.at(0, 7, 5), 1);
    EXPECT_EQ(large.at(0, 0, 6), 2);
    EXPECT_EQ(large.at(1, 7, 2), 1);
    EXPECT_EQ(large.at(1, 0, 3), 2);
    Bitmap other(TOV_NV12, 8, 6);
    EXPECT_EQ(bitmapCopy(&other, &small), TOV_INVALID);
}

TEST(Bitmap, CropsBeginAtWholeChromaPairs) {
    Bitmap image(TOV_NV21, 20, 20);
    Image view;
    const __tag_rect rect{3, 5, 11, 9}, outside{3, 5, 21, 9};
    ASSERT_EQ(bitmapCropRect(&view, &image, &rect), TOV_OK);
    EXPECT_EQ(view.width, 8);
    EXPECT_EQ(view.height, 4);
    EXPECT_EQ(view.planes[0], &image.at(0, 3, 5));
    EXPECT_EQ(view.planes[1], &image.at(1, 2, 2));
    EXPECT_EQ(bitmapCropRect(&view, &image, &outside), TOV_INVALID);
    const Image empty{};
    EXPECT_EQ(bitmapCropRect(&view, &empty, &rect), TOV_OK);
    EXPECT_EQ(view.width, 0);
}

TEST(Bitmap, TakesPitchZeroForRowsWithoutGaps) {
    const test::TempFolder folder;
    const __tag_rect part{2, 2, 6, 4};
    const struct {
        const char* name;
        int32_t (*run)(const Image* in, Image* out, const char* file, const __tag_rect& part);
    } cases[] = {
        {"fill", [](auto*, auto* out, auto*, auto&) { return bitmapSetValue(out, 7); }},
        {"copy", [](auto* in, auto* out, auto*, auto&) { return bitmapCopy(out, in); }},
        {"crop",
         [](auto* in, auto* out, auto*, auto& rect) {
             Image view;
             return bitmapCropRect(&view, in, &rect) | bitmapCopy(out, &view);
         }},
        {"resize",
         [](auto* in, auto* out, auto*, auto&) { return bitmapResize_MT(nullptr, nullptr, in, out); }},
        {"file", [](auto* in, auto* out, auto* file,
                    auto&) { return bitmapSave2File(in, file) | bitmapSetValue(out, 7); }},
    };
    for (const auto& c : cases) {
        std::string files[2];
        int run = 0;
        EXPECT_TRUE(test::takesPitchZero(TOV_BGR888, 8, 6, TOV_BGR888, 9, 7,
                                         [&](const Image* in, Image* out) {
                                             const std::string path = folder / "image.bmp";
                                             const int32_t status = c.run(in, out, path.c_str(), part);
                                             files[run++] = folder.read("image.bmp");
                                             return status;
                                         }))
            << c.name;
        EXPECT_EQ(files[0], files[1]);
    }
}

/// What a viewer would show at (x, y).
std::array<int, 3> bgrInFile(const std::string& file, int x, int y) {
    int32_t offset, width, height;
    std::memcpy(&offset, &file[10], 4);
    std::memcpy(&width, &file[18], 4);
    std::memcpy(&height, &file[22], 4);
    const int pitch = (3 * width + 3) / 4 * 4;
    EXPECT_EQ(file.size(), static_cast<size_t>(offset + pitch * height));
    const auto* p = reinterpret_cast<const uint8_t*>(
        &file[static_cast<size_t>(offset + (height - 1 - y) * pitch + 3 * x)]);
    return {p[0], p[1], p[2]};
}

TEST(BitmapFile, ShowsEveryFormatAsItIs) {
    const test::TempFolder folder;
    const struct {
        uint32_t format;
        std::array<int, 3> shown;
    } cases[] = {{TOV_BGR888, {10, 20, 30}},
                 {TOV_RGB888, {30, 20, 10}},
                 {TOV_BGRA8888, {10, 20, 30}},
                 {TOV_RGBA8888, {30, 20, 10}},
                 {TOV_GRAY8, {10, 10, 10}}};
    for (const auto& c : cases) {
        Bitmap image(c.format, 3, 2);
        bitmapSetValue(&image, 99);
        for (uint8_t i = 0; i < std::min(getPixelFormatByteCnt(c.format), 3); ++i)
            image.at(0, 2 * getPixelFormatByteCnt(c.format) + i, 1) = static_cast<uint8_t>(10 + 10 * i);
        ASSERT_EQ(bitmapSave2File(&image, (folder / "a.bmp").c_str()), TOV_OK);
        const std::string file = folder.read("a.bmp");
        EXPECT_EQ(file.substr(0, 2), "BM");
        EXPECT_EQ(file.size(), 78u);
        EXPECT_EQ(bgrInFile(file, 2, 1), c.shown) << std::hex << c.format;
        EXPECT_EQ(bgrInFile(file, 2, 0), (std::array{99, 99, 99})) << std::hex << c.format;
    }
    Bitmap nv21(TOV_NV21, 5, 5);
    bitmapSetValue(&nv21, 100);
    for (int y = 0; y < 2; ++y) {
        for (int x = 0; x < 4; ++x) nv21.at(1, x, y) = x % 2 ? 60 : 200;
    }
    ASSERT_EQ(bitmapSave2File(&nv21, (folder / "b.bmp").c_str()), TOV_OK);
    for (const int corner : {0, 4})
        EXPECT_EQ(bgrInFile(folder.read("b.bmp"), corner, corner), (std::array{0, 72, 201}));

    Bitmap nv12(TOV_NV12, 4, 4);
    EXPECT_EQ(bitmapSave2File(&nv12, (folder / "c.bmp").c_str()), TOV_UNSUPPORTED);
    EXPECT_EQ(bitmapSave2File(&nv21, (folder / "none/c.bmp").c_str()), TOV_CANT_OPEN_FILE);
    EXPECT_EQ(folder.names().size(), 2u);
}

TEST(BitmapFile, StretchesNumbers) {
    const test::TempFolder folder;
    const std::string path = folder / "n.bmp";
    const float reals[] = {-1, 0, 1, 99};
    ASSERT_EQ(bufferSave2File_Float(reals, 3, 1, 4, 1, path.c_str()), TOV_OK);
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 0, 0)[0], 0);
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 1, 0)[0], 127);
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 2, 0)[0], 255);

    const int32_t far[] = {INT32_MIN, 0, INT32_MAX};
    ASSERT_EQ(bufferSave2File_Int(far, 3, 1, 3, 1, path.c_str()), TOV_OK);
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 1, 0)[0], 127);
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 2, 0)[0], 255);

    const int16_t colours[] = {0, 0, 500, 0, 500, 0};
    ASSERT_EQ(bufferSave2File_Int16(colours, 1, 2, 3, 3, path.c_str()), TOV_OK);
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 0, 0), (std::array{255, 0, 0}));
    EXPECT_EQ(bgrInFile(folder.read("n.bmp"), 0, 1), (std::array{0, 255, 0}));

    const int16_t even[] = {5, 5};
    EXPECT_EQ(bufferSave2File_Int16(even, 2, 1, 2, 1, (folder / "even.bmp").c_str()), TOV_UNSUPPORTED);
    EXPECT_EQ(folder.names().size(), 1u);
}

TEST(BitmapConvert, EveryPairThereAndBack) {
    const test::Pool pool;
    Bitmap colour(TOV_BGR888, 22, 14);
    for (int y = 0; y < 14; ++y) {
        for (int x = 0; x < 22; ++x) {  // a colour for each 2 x 2 block
            colour.at(0, 3 * x, y) = static_cast<uint8_t>(60 + x / 2 * 9);
            colour.at(0, 3 * x + 1, y) = static_cast<uint8_t>(90 + y / 2 * 10);
            colour.at(0, 3 * x + 2, y) = static_cast<uint8_t>(200 - x / 2 * 8);
        }
    }
    for (const uint32_t first : {TOV_NV12, TOV_NV21}) {
        Bitmap a(first, 22, 14), b(first == TOV_NV12 ? TOV_NV21 : TOV_NV12, 22, 14), back(TOV_BGR888, 22, 14);
        ASSERT_EQ(bitmapColorConvert_MT(nullptr, pool, &colour, &a), TOV_OK);
        ASSERT_EQ(bitmapColorConvert_MT(nullptr, nullptr, &a, &b), TOV_OK);
        EXPECT_EQ(a.at(1, 6, 3), b.at(1, 7, 3));
        const int redness = a.at(1, first == TOV_NV12 ? 1 : 0, 0);
        EXPECT_GT(redness, 128);
        for (const Image* const yuv : {&a, &b}) {
            ASSERT_EQ(bitmapColorConvert_MT(nullptr, pool, yuv, &back), TOV_OK);
            for (int y = 0; y < 14; ++y) {
                for (int x = 0; x < 66; ++x)
                    ASSERT_NEAR(back.at(0, x, y), colour.at(0, x, y), 3) << x << ", " << y;
            }
        }
    }
    Bitmap map(TOV_GRAY8, 22, 14), larger(TOV_NV21, 22, 15);
    EXPECT_EQ(bitmapColorConvert_MT(nullptr, pool, &colour, &map), TOV_UNSUPPORTED);
    EXPECT_EQ(bitmapColorConvert_MT(nullptr, pool, &colour, &larger), TOV_INVALID);
}

TEST(BitmapConvert, ResizesEveryFormat) {
    const test::Pool pool;
    for (const uint32_t format : {TOV_GRAY8, TOV_BGR888, TOV_NV12, TOV_NV21}) {
        Bitmap src(format, 30, 20), dst(format, 46, 50);
        bitmapSetValue(&src, 77);
        ASSERT_EQ(bitmapResize_MT(nullptr, pool, &src, &dst), TOV_OK) << std::hex << format;
        EXPECT_EQ(dst.at(0, 45, 49), 77);
        if (dst->planes[1]) {
            EXPECT_EQ(dst.at(1, 45, 24), 77);
        }
    }
    Bitmap map(TOV_GRAY8, 30, 20), colour(TOV_BGR888, 30, 20), yuyv(TOV_YUYV, 30, 20);
    EXPECT_EQ(bitmapResize_MT(nullptr, pool, &colour, &map), TOV_UNSUPPORTED);
    EXPECT_EQ(bitmapResize_MT(nullptr, pool, &yuyv, &yuyv), TOV_UNSUPPORTED);
}

TEST(BitmapConvert, TablesReachEveryRow) {
    const test::Pool pool;
    uint8_t invert[256];
    for (int i = 0; i < 256; ++i) invert[i] = static_cast<uint8_t>(255 - i);
    for (const test::Size s : test::kTrickySizes) {
        GuardedPlane<uint8_t> map(s.width, s.height);
        auto expected = map.pixels();
        for (uint8_t& v : expected) v = static_cast<uint8_t>(255 - v);
        const Image image = grey(map);
        ASSERT_EQ(bitmapAdjust_Table_MT(nullptr, pool, &image, invert), TOV_OK);
        EXPECT_EQ(map.pixels(), expected);
    }
}

/// Paints a disc around each outline pixel, as the contract says.
std::vector<uint8_t> plainPaint(Plane<const uint8_t> src, int r, int foreground, uint8_t paint) {
    std::vector<uint8_t> out;
    for (int y = 0; y < src.height; ++y) out.insert(out.end(), src.row(y), src.row(y) + src.width);
    for (int y = 1; y < src.height - 1; ++y) {
        for (int x = 1; x < src.width - 1; ++x) {
            const auto in = [&](int i, int j) { return src.at(i, j) >= foreground; };
            if (!in(x, y) || (in(x - 1, y) && in(x + 1, y) && in(x, y - 1) && in(x, y + 1))) continue;
            for (int j = std::max(y - r, 0); j <= std::min(y + r, src.height - 1); ++j) {
                for (int i = std::max(x - r, 0); i <= std::min(x + r, src.width - 1); ++i) {
                    if ((i - x) * (i - x) + (j - y) * (j - y) <= r * r)
                        out[static_cast<size_t>(j * src.width + i)] = paint;
                }
            }
        }
    }
    return out;
}

TEST(BitmapOutline, ErodesAndDilatesByDiscs) {
    const test::Pool pool;
    for (const test::Size s : test::kTrickySizes) {
        for (const int kernel : {0, 1, 2, 5, 18}) {
            GuardedPlane<uint8_t> mask(s.width, s.height), out(s.width, s.height, 2);
            for (int y = 0; y < s.height; ++y) {  // blobs with soft edges
                for (int x = 0; x < s.width; ++x) {
                    const double v = 400 * std::sin(x * 0.4) * std::cos(y * 0.5);
                    mask.plane().at(x, y) = static_cast<uint8_t>(std::clamp(v, 0.0, 255.0));
                }
            }
            const auto src = grey(mask), dst = grey(out);
            const int r = kernel / 2, size = (s.width + 2 * r + 3) / 4 * 4 * (s.height + 2 * r);
            std::vector<uint8_t> buffer(static_cast<size_t>(size));
            EXPECT_EQ(bitmapErosion_MT(nullptr, pool, &src, &dst, kernel, buffer.data(), size - 1),
                      TOV_INVALID);
            ASSERT_EQ(bitmapErosion_MT(nullptr, pool, &src, &dst, kernel, buffer.data(), size), TOV_OK);
            EXPECT_EQ(out.pixels(), plainPaint(mask, r, 1, 0))
                << s.width << " x " << s.height << ", " << kernel;
            const auto dilated = plainPaint(mask, r, 128, 255);
            ASSERT_EQ(bitmapDilation_MT(nullptr, nullptr, &src, &src, kernel, buffer.data(), size), TOV_OK);
            EXPECT_EQ(mask.pixels(), dilated) << s.width << " x " << s.height << ", " << kernel;
        }
    }
}

TEST(BitmapOutline, MarksSoftEdges) {
    const auto edges = [](std::array<uint8_t, 25> values) {
        GuardedPlane<uint8_t> map(5, 5), out(5, 5, 2);
        for (int i = 0; i < 25; ++i) map.plane().at(i % 5, i / 5) = values[static_cast<size_t>(i)];
        out.fill(0);
        const auto src = grey(map), dst = grey(out);
        EXPECT_EQ(bitmapGetEdge(nullptr, &src, &dst), TOV_OK);
        std::string marks;
        for (const uint8_t v : out.pixels()) marks += v == 255 ? '#' : v == 0 ? '.' : '?';
        return marks;
    };
    const auto even = [&](uint8_t v) {
        std::array<uint8_t, 25> all;
        all.fill(v);
        return edges(all);
    };
    EXPECT_EQ(even(200), "#########################");
    EXPECT_EQ(even(255), "######...##...##...######");
    EXPECT_EQ(even(16), ".........................");
    EXPECT_EQ(edges({0, 0,   0,   0,   0,  //
                     0, 255, 255, 16,  0,  //
                     0, 255, 255, 255, 0,  //
                     0, 15,  255, 17,  0,  //
                     0, 0,   0,   0,   0}),
              "......###..#.#...##......");
}

TEST(Blur, ThreeMeansOverRepeatedEdges) {
    const test::Pool pool;
    GuardedPlane<uint8_t> src(37, 23), a(37, 23, 2), b(37, 23, 3);
    const auto blur = [&](GuardedPlane<uint8_t>& from, GuardedPlane<uint8_t>& to, int kernel, uint8_t* work,
                          int size) {
        const auto p = from.plane(), q = to.plane();
        return Utils_GaussianBlur(nullptr, pool, p.data, p.width, p.height, static_cast<int32_t>(p.pitch),
                                  q.data, static_cast<int32_t>(q.pitch), kernel, work, size);
    };
    src.fill(0);
    src.plane().at(18, 11) = 255;
    std::vector<uint8_t> work(50 * 33);
    ASSERT_EQ(blur(src, a, 4, nullptr, 0), TOV_OK);
    ASSERT_EQ(blur(src, b, 5, work.data(), static_cast<int>(work.size())), TOV_OK);
    EXPECT_EQ(a.pixels(), b.pixels());
    EXPECT_NEAR(a.plane().at(18, 11), 255 * (19 / 125.0) * (19 / 125.0),
                1.5);  // the middle of 1/5 three times
    EXPECT_EQ(a.plane().at(18, 11 + 6), 0);

    src.fill(9);
    ASSERT_EQ(blur(src, src, 60, nullptr, 0), TOV_OK);
    EXPECT_EQ(src.pixels(), std::vector<uint8_t>(37 * 23, 9));
    ASSERT_EQ(blur(src, a, 1, nullptr, 0), TOV_OK);
    EXPECT_EQ(a.pixels(), src.pixels());
    const test::FailAllocation fail(1);
    EXPECT_EQ(blur(src, b, 7, nullptr, 0), TOV_NO_MEMORY);
}

TEST(Blur, StripesJoinWithoutSeams) {
    GuardedPlane<uint8_t> src(29, 18), whole(29, 18, 2), cut(29, 18, 3);
    const auto stripe = [&](GuardedPlane<uint8_t>& to, int first, int end, int r) {
        std::vector<uint32_t> sums(static_cast<size_t>(29 + 2 * r + 1), 12345);
        const auto p = src.plane(), q = to.plane();
        ImageBoxBlur_Stripe(p.data, 29, 18, static_cast<int32_t>(p.pitch), q.data,
                            static_cast<int32_t>(q.pitch), first, end, r, sums.data());
    };
    for (const int r : {0, 1, 7}) {
        stripe(whole, 0, 18, r);
        stripe(cut, 0, 5, r);
        stripe(cut, 5, 18, r);
        EXPECT_EQ(cut.pixels(), whole.pixels());
        if (r == 0) {
            EXPECT_EQ(whole.pixels(), src.pixels());
        }
    }
    src.fill(9);
    stripe(whole, 0, 18, 1);
    EXPECT_EQ(whole.plane().at(5, 5), 8);  // rounded down

    // The same by its parts.
    std::vector<uint32_t> sums(29 + 3);
    for (const int y : {0, 0, 1}) boxBlurProcessRow_add(sums.data(), src.plane().row(y), 29, 1);
    boxBlurProcessRow_add_sub(sums.data(), src.plane().row(2), src.plane().row(0), 29, 1);
    boxBlurProcessRow(cut.plane().row(1), nullptr, sums.data(), 29, 1, (1 << 22) / 9);
    EXPECT_TRUE(std::equal(cut.plane().row(1), cut.plane().row(1) + 29, whole.plane().row(1)));
}

TEST(Shapes, PolygonsStayInsideTheirClip) {
    GuardedPlane<uint8_t> map(10, 10);
    const auto draw = [&](__tag_rect clip, std::vector<__tag_point> points) {
        map.fill('.');
        std::vector<int32_t> crossings(points.size());
        Utils_PolyFill(map.plane().data, static_cast<int32_t>(map.plane().pitch), &clip, points.data(),
                       static_cast<int32_t>(points.size()), crossings.data(), '#');
        std::string text;
        for (int y = 0; y < 10; ++y) text += std::string(map.plane().row(y), map.plane().row(y) + 10) + '\n';
        return text;
    };
    const std::string none = "..........\n", square = "..####....\n";
    EXPECT_EQ(draw({0, 0, 10, 10}, {{2, 2}, {6, 2}, {6, 6}, {2, 6}}),
              none + none + none + square + square + square + square + none + none + none);
    const std::string part = "...###....\n";
    EXPECT_EQ(draw({3, 4, 6, 7}, {{-100, -100}, {100, -100}, {100, 100}, {-100, 100}}),
              none + none + none + none + part + part + part + none + none + none);
    // Two teeth: four crossings in a row.
    const std::string teeth = "..###.###.\n";
    const std::string shape =
        draw({0, 4, 10, 5}, {{2, 0}, {5, 0}, {5, 6}, {6, 6}, {6, 0}, {9, 0}, {9, 9}, {2, 9}});
    EXPECT_EQ(shape, none + none + none + none + teeth + none + none + none + none + none);
    EXPECT_EQ(draw({0, 5, 10, 5}, {{0, 0}, {9, 0}, {9, 9}}).find('#'), std::string::npos);
}

TEST(Shapes, SizesMatricesAndOutlines) {
    int32_t w = 0, h = 0;
    for (const auto& [width, height, fitWidth, fitHeight] :
         {std::array{1000, 500, 240, 120}, {500, 1000, 120, 240}, {7, 7, 240, 240}}) {
        Utils_getFitInSize(width, height, 240, 240, &w, &h);
        EXPECT_EQ(w, fitWidth);
        EXPECT_EQ(h, fitHeight);
    }

    const float m[9] = {2, 0, 1, 0, 4, 0, 1, 0, 1}, flat[9] = {1e-7f, 0, 0, 0, 1, 0, 0, 0, 1};
    float inverse[9] = {};
    EXPECT_EQ(inverseMatrix_3x3(flat, inverse), TOV_INVALID);
    EXPECT_EQ(inverse[0], 0);
    ASSERT_EQ(inverseMatrix_3x3(m, inverse), TOV_OK);
    const float expected[9] = {1, 0, -1, 0, 0.25f, 0, -1, 0, 2};
    for (int i = 0; i < 9; ++i) EXPECT_FLOAT_EQ(inverse[i], expected[i]) << i;

    __tag_point outline[220], reduced[95];
    for (int i = 0; i < 220; ++i) outline[i] = {i, -i};
    ASSERT_EQ(outlineConvert220To95(outline, reduced), TOV_OK);
    const std::pair<int, int> places[] = {{0, 0},    {18, 36},  {19, 37}, {74, 147},
                                          {75, 148}, {76, 151}, {94, 205}};
    for (const auto& [to, from] : places) EXPECT_EQ(reduced[to].x, from) << to;
    EXPECT_EQ(Utils_ConvertOutline220To95(nullptr, reduced), TOV_INVALID);
}

/// With a disc as the kernel, the bodies do what the whole operations do.
TEST(Morphology, StampsAShapeAlongTheOutline) {
    constexpr int kSide = 20, kRadius = 2, kPadded = kSide + 2 * kRadius, kKernel = 2 * kRadius + 1;
    std::vector<uint8_t> square(kSide * kSide), whole(square.size()), work(kPadded * kPadded);
    for (int y = 6; y < 14; ++y) std::fill_n(&square[y * kSide + 6], 8, uint8_t{255});
    const __tag_PXFR_OFFSCREEN source{TOV_GRAY8, kSide, kSide, {square.data()}, {kSide}},
        result{TOV_GRAY8, kSide, kSide, {whole.data()}, {kSide}};
    for (const bool grow : {false, true}) {
        std::vector<uint8_t> kernel(kKernel * kKernel), stamped(kPadded * kPadded);
        for (int i = 0; i < kKernel * kKernel; ++i) {
            const int y = i / kKernel - kRadius, x = i % kKernel - kRadius;
            kernel[i] = (x * x + y * y <= kRadius * kRadius) == grow ? 255 : 0;
        }
        for (int y = 0; y < kSide; ++y)
            std::copy_n(&square[y * kSide], kSide, &stamped[(y + kRadius) * kPadded + kRadius]);
        const __tag_PXFR_OFFSCREEN padded{TOV_GRAY8, kPadded, kPadded, {stamped.data()}, {kPadded}};
        const auto all = grow ? bitmapDilation_MT : bitmapErosion_MT;
        const auto band = grow ? bitmapDilation : bitmapErosion;
        ASSERT_EQ(
            all(nullptr, nullptr, &source, &result, kKernel, work.data(), static_cast<int>(work.size())), 0);
        EXPECT_EQ(band(nullptr, &source, &padded, kernel.data(), 0, 9, kRadius), 0);
        EXPECT_EQ(band(nullptr, &source, &padded, kernel.data(), 9, kSide, kRadius), 0);
        EXPECT_NE(whole, square);
        for (int i = 0; i < kSide * kSide; ++i)
            ASSERT_EQ(stamped[(i / kSide + kRadius) * kPadded + i % kSide + kRadius], whole[i]) << i << grow;
    }
}

TEST(Timing, WritesNothing) {
    uint64_t value = 7;
    char text[] = "text";
    EXPECT_EQ(getPerformanceCounter(&value) | getPerformanceFrequency(&value) | getTickCount() | logger(text),
              0);
    EXPECT_EQ(value, 7u);
}

TEST(Parallel, PoolsUnderTheirSecondNames) {
    QcvParallelPool* const pool = kplParallelInit(nullptr, static_cast<uint32_t>(getThreadsCnt()));
    ASSERT_TRUE(pool);
    int done[8] = {};
    int32_t ids[8];
    const auto mark = [](void* place) -> void* {
        *static_cast<int*>(place) = 1;
        return nullptr;
    };
    for (int i = 0; i < 8; ++i) ids[i] = kplParallelAddTask(pool, mark, &done[i]);
    for (const int32_t id : ids) EXPECT_EQ(kplParallelWaitTask(pool, id), 0);
    EXPECT_EQ(std::count(done, done + 8, 1), 8);
    EXPECT_EQ(kplParallelUninit(pool), 0);
}

TEST(ImageBoxBlur, RunsAsATask) {
    uint8_t src[25] = {}, direct[25] = {}, byTask[25] = {};
    src[12] = 200;
    uint32_t sums[8];
    ImageBoxBlur_Stripe(src, 5, 5, 5, direct, 5, 1, 4, 1, sums);
    ImageBoxBlurStripeRec record = {0, 9, 5, 5, src, 5, byTask, 5, 1, 4, 1, sums};
    thread_image_box_blur(&record);
    EXPECT_EQ(record.result, 0);
    EXPECT_GT(byTask[6], 0);
    EXPECT_TRUE(std::equal(direct, direct + 25, byTask));
}

}  // namespace
}  // namespace tov
