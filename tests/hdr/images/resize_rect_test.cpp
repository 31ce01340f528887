/*
 * Checks resizing of a part of an image, of a single plane, and zooming by given factors.
 * GuardedImage builds a record over separately guarded planes, so that the tests can run the
 * public functions and then compare pixels. Expected values come from resizing the luma alone,
 * from index formulas worked out here, or from flat colours and ramps whose result is known
 * beforehand. The failure cases check the status and, in the random test, that the luma is left as
 * it was.
 */
#include <gtest/gtest.h>

#include <random>

#include "imgproc/image/layout.h"
#include "imgproc/resize/bicubic_2x.h"
#include "support/fail.h"
#include "support/guarded_plane.h"
#include "tovalin/toolkit/hdr_images.h"

namespace tov {
namespace {

using test::GuardedPlane;

/// An image with guard bytes around every plane.
class GuardedImage {
  public:
    GuardedImage(uint32_t format, int width, int height, unsigned seed) {
        image.format = format;
        image.width = width;
        image.height = height;
        const Layout& layout = *layoutOf(format);
        for (int p = 0; p < layout.planes; ++p) {
            const Samples& s = layout.in(p);
            const int bytes = static_cast<int>(s.rowBytes(width)), rows = s.row(height);
            planes_.push_back(
                std::make_unique<GuardedPlane<uint8_t>>(bytes, rows, seed + static_cast<unsigned>(p)));
            // The record borrows from planes_. Each GuardedPlane sits behind a unique_ptr, so it
            // stays where it is when the vector grows.
            image.planes[p] = planes_.back()->plane().data;
            image.pitches[p] = static_cast<int32_t>(planes_.back()->plane().pitch);
        }
    }
    std::vector<uint8_t> pixels(size_t plane) { return planes_[plane]->pixels(); }
    // Writes one kind of sample and steps over the others, so U and V can get different values
    // even where they share a plane.
    void fill(const Samples& s, uint8_t value) {
        const Plane<uint8_t> p = planes_[static_cast<size_t>(s.plane)]->plane();
        for (int y = 0; y < p.height; ++y)
            for (int i = s.offset; i < p.width; i += s.step) p.row(y)[i] = value;
    }
    size_t planes() const { return planes_.size(); }

    __tag_PXFR_OFFSCREEN image{};

  private:
    std::vector<std::unique_ptr<GuardedPlane<uint8_t>>> planes_;
};

constexpr uint32_t kFormats[] = {TOV_NV21, TOV_I420, TOV_YV12, TOV_LPI422H, TOV_I422H, TOV_YUYV};

TEST(ResizeRect, CutsThePartToTheFramesShape) {
    // Frames are 4:3. A part of 100 x 30 keeps its 30 rows and is cut to 40 columns, and one of 40
    // x 100 is cut to 30 rows. Parts are first clipped to the frame. Results may be rounded down:
    // 75 rows become 74, and 33 rows go with 40 columns, not 44.
    const struct {
        __tag_rect part, used;
        uint32_t format = TOV_NV21;
    } cases[] = {
        {{10, 20, 110, 50}, {10, 20, 50, 50}},        {{10, 20, 50, 120}, {10, 20, 50, 50}},
        {{10, 20, 110, 53}, {10, 20, 50, 53}},        {{-30, -40, 100, 75}, {0, 0, 100, 74}},
        {{300, 200, 900, 900}, {300, 200, 400, 274}}, {{10, 20, 110, 50}, {10, 20, 50, 50}, TOV_GRAY8}};
    for (auto [part, used, format] : cases) {
        GuardedImage from(format, 400, 300, 1), to(format, 400, 300, 5);
        ASSERT_EQ(KME_ImageResizeBasedRect(nullptr, &from.image, &to.image, &part), TOV_OK);
        EXPECT_EQ(part.left, used.left);
        EXPECT_EQ(part.top, used.top);
        EXPECT_EQ(part.right, used.right);
        EXPECT_EQ(part.bottom, used.bottom);
        GuardedPlane<uint8_t> luma(400, 300);
        // part now holds what the call wrote back. Resizing the luma from it must give the same
        // pixels, which ties the reported part to the one used.
        ASSERT_EQ(resizeBicubicPart(nullptr, lumaPlane(from.image), part, luma), Status::ok);
        EXPECT_EQ(to.pixels(0), luma.pixels());
    }
}

TEST(ResizeRect, TakesChromaFromNearby) {
    GuardedImage from(TOV_NV21, 40, 30, 1), to(TOV_NV21, 40, 30, 5);
    __tag_rect part = {6, 4, 26, 19};
    ASSERT_EQ(KME_ImageResizeBasedRect(nullptr, &from.image, &to.image, &part), TOV_OK);
    ASSERT_EQ(part.bottom, 18);
    const Plane<ChromaPair> in = chromaPlane(from.image), out = chromaPlane(to.image);
    for (int y = 0; y < 15; ++y)
        for (int x = 0; x < 20; ++x) {
            // The part is 20 x 14 after the cut, so output columns 0 to 39 map to 0 to 19 and rows
            // 0 to 29 to 0 to 13. Chroma uses even columns and odd rows: x = 10 gives (6 + 9 + 1)
            // / 2 = 8, and y = 7 gives (4 + 6) / 2 = 5.
            const int column = (6 + 19 * 2 * x / 39 + 1) / 2, row = (4 + 13 * (2 * y + 1) / 29) / 2;
            ASSERT_EQ(out.at(x, y).u, in.at(column, row).u) << x << ", " << y;
        }
}

TEST(ResizeRect, CopiesWholeFrames) {
    for (uint32_t format : kFormats) {
        GuardedImage from(format, 46, 38, 1), to(format, 46, 38, 9);
        __tag_rect part = {0, 0, 46, 38};
        ASSERT_EQ(KME_ImageResizeBasedRect(nullptr, &from.image, &to.image, &part), TOV_OK);
        for (size_t p = 0; p < from.planes(); ++p)
            EXPECT_EQ(to.pixels(p), from.pixels(p)) << std::hex << format;
    }
}

/// Guard bytes watch.
TEST(ResizeRect, StaysWithinBothImages) {
    std::mt19937 random(7);
    const auto any = [&](int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); };
    int done = 0;
    for (int i = 0; i < 300; ++i) {
        // The upper bound must follow the length of kFormats.
        const uint32_t format = kFormats[any(0, 5)];
        const Layout& layout = *layoutOf(format);
        GuardedImage from(format, any(5, 40), any(5, 40), 1), to(format, any(5, 60), any(5, 60), 9);
        // With U and V flat and different, any U in the output other than 90 comes from a wrong
        // kind of sample or from outside the plane.
        from.fill(layout.u, 90);
        from.fill(layout.v, 170);
        const std::vector<uint8_t> before = to.pixels(0);
        // Such parts may be reversed, empty or partly outside, so a refusal is as valid as
        // success; the count at the end makes sure that enough of them were resized.
        __tag_rect part = {any(-9, 40), any(-9, 40), any(-9, 70), any(-9, 70)};
        const int32_t status = KME_ImageResizeBasedRect(nullptr, &from.image, &to.image, &part);
        ASSERT_TRUE(status == TOV_OK || status == TOV_INVALID);
        if (status != TOV_OK) {
            ASSERT_EQ(to.pixels(0), before);
            continue;
        }
        ++done;
        const Plane<uint8_t> u = {to.image.planes[layout.u.plane], to.image.width / 2,
                                  layout.u.row(to.image.height), to.image.pitches[layout.u.plane]};
        for (int y = 0; y < u.height; ++y)
            for (int x = 0; x < u.width; ++x)
                ASSERT_EQ(u.row(y)[layout.u.column(2 * x)], 90) << std::hex << format;
    }
    EXPECT_GT(done, 20);
}

TEST(ResizeRect, SaysWhyNot) {
    GuardedImage from(TOV_YUYV, 40, 30, 1), to(TOV_YUYV, 40, 30, 5), other(TOV_NV21, 40, 30, 5),
        full(TOV_I444, 40, 30, 5);
    __tag_rect part = {2, 2, 30, 25};
    EXPECT_EQ(KME_ImageResizeBasedRect(nullptr, &from.image, &other.image, &part), TOV_INVALID);
    EXPECT_EQ(KME_ImageResizeBasedRect(nullptr, &full.image, &full.image, &part), TOV_UNSUPPORTED);
    test::failEachAllocation([&] {
        // The call changes its part, so each run starts from a fresh one.
        __tag_rect again = {2, 2, 30, 25};
        return KME_ImageResizeBasedRect(nullptr, &from.image, &to.image, &again);
    });
}

TEST(ResizePlane, LetsThePixelsAroundThePartCount) {
    GuardedPlane<uint8_t> flat(12, 12), out(20, 20);
    flat.fill(200);
    const __tag_PXFR_OFFSCREEN from{
        TOV_GRAY8, 12, 12, {flat.plane().data}, {static_cast<int32_t>(flat.plane().pitch)}},
        to{TOV_GRAY8, 20, 20, {out.plane().data}, {static_cast<int32_t>(out.plane().pitch)}};
    const __tag_rect part = {1, 1, 11, 11}, all = {0, 0, 0, 0}, narrow = {0, 0, 4, 12},
                     beyond = {0, 0, 13, 12};
    ASSERT_EQ(KSH_KRS_KMR_Img_Resize(nullptr, &from, &to, &part, 1), TOV_OK);
    // Doubling 10 x 10 pixels puts odd columns and rows halfway between source pixels. Where both
    // are halfway, rounding gives 201 for a flat 200.
    for (int y = 0; y < 20; ++y)
        for (int x = 0; x < 20; ++x) ASSERT_EQ(out.plane().at(x, y), x % 2 && y % 2 ? 201 : 200);
    for (int y = 0; y < 12; ++y) flat.plane().at(11, y) = 0;  // beside the part
    ASSERT_EQ(KSH_KRS_KMR_Img_Resize(nullptr, &from, &to, &part, 1), TOV_OK);
    // Column 19 lies halfway between source columns 10 and 11. Its weights give -0.0625 * 200 +
    // 0.5625 * 200 = 100 from columns 9 and 10, and the zeros to the right add nothing. Without
    // looking beyond the part it would stay near 200.
    EXPECT_EQ(out.plane().at(19, 4), 100);
    EXPECT_EQ(KSH_KRS_KMR_Img_Resize(nullptr, &from, &to, &all, 1), TOV_OK);
    EXPECT_EQ(KSH_KRS_KMR_Img_Resize(nullptr, &from, &to, &narrow, 1), TOV_INVALID);
    EXPECT_EQ(KSH_KRS_KMR_Img_Resize(nullptr, &from, &to, &beyond, 1), TOV_INVALID);
    EXPECT_EQ(KSH_KRS_KMR_Img_Resize(nullptr, &from, &to, &part, 0), TOV_INVALID);
    test::failEachAllocation([&] { return KSH_KRS_KMR_Img_Resize(nullptr, &from, &to, &part, 1); });
}

TEST(Zoom, KeepsRampsAndFlatColours) {
    GuardedImage from(TOV_NV21, 30, 20, 1), to(TOV_NV21, 60, 50, 5);
    const Plane<uint8_t> luma = lumaPlane(from.image);
    for (int y = 0; y < 20; ++y)
        for (int x = 0; x < 30; ++x) luma.at(x, y) = static_cast<uint8_t>(20 + 6 * x + 2 * y);
    from.fill(layoutOf(TOV_NV21)->u, 90);
    from.fill(layoutOf(TOV_NV21)->v, 33);
    const auto zoom = [&] {
        return BicubicImageResizeBasedRect(nullptr, &from.image, &to.image, nullptr, 2, 2.5f);
    };
    ASSERT_EQ(zoom(), TOV_OK);
    const Plane<uint8_t> out = lumaPlane(to.image);
    // A slope of 6 per column becomes 6 / 2 = 3 and one of 2 per row becomes 2 / 2.5 = 0.8. The
    // ranges keep off the edges, where the cubic has no true neighbours and the ramp bends.
    for (int y = 5; y < 42; ++y)
        for (int x = 4; x < 54; ++x) ASSERT_NEAR(out.at(x, y), 20 + 3 * x + 0.8 * y, 1) << x << ", " << y;
    const Plane<ChromaPair> chroma = chromaPlane(to.image);
    for (int y = 0; y < 25; ++y)
        for (int x = 0; x < 30; ++x) ASSERT_EQ(chroma.at(x, y).u * 256 + chroma.at(x, y).v, 90 * 256 + 33);
    EXPECT_EQ(out.at(0, 0), 20);
    test::failEachAllocation(zoom);

    const __tag_rect outside = {0, 0, 31, 20};
    EXPECT_EQ(BicubicImageResizeBasedRect(nullptr, &from.image, &to.image, &outside, 2, 2), TOV_INVALID);
    EXPECT_EQ(BicubicImageResizeBasedRect(nullptr, &from.image, &to.image, nullptr, 0, 2), TOV_INVALID);
    to.image.format = TOV_NV12;
    EXPECT_EQ(BicubicImageResizeBasedRect(nullptr, &from.image, &to.image, nullptr, 2, 2), TOV_UNSUPPORTED);
}

TEST(Zoom, WeighsByACubic) {
    // The curve is symmetric and ends at distance 2. Halfway between pixels the four weights add
    // up to 2 * (0.5625 - 0.0625) = 1, which keeps flat areas flat.
    for (const auto& [distance, weight] :
         {std::pair{0.0f, 1.0f}, {1.0f, 0.0f}, {0.5f, 0.5625f}, {-1.5f, -0.0625f}, {2.5f, 0.0f}})
        EXPECT_FLOAT_EQ(BiCubicPoly(distance), weight);
}

}  // namespace
}  // namespace tov
