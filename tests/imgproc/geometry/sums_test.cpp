/*
 * Checks functions that add up or compare pixels: integral images, differences between frames, the
 * sums for aligning an image with a model, and the extraction of luma from YUYV. The integral, the
 * frame differences and the gradient products are worked out again with plain loops. The alignment
 * is checked with images that fit exactly, where the sums must vanish, and with a single deviation
 * whose share is known. Widths such as 13, 21 and 37 leave remainders for code that takes several
 * pixels at once.
 */
#include "support/guarded_plane.h"
#include "tovalin/toolkit/geometry.h"

namespace tov {
namespace {

using test::GuardedPlane;

TEST(Integral, SumsTheRectangleAndNothingElse) {
    GuardedPlane<uint8_t> src(13, 9, 1);
    // An integral has one column and one row more than its image, for the zeros at the left and
    // above.
    GuardedPlane<uint32_t> dst(14, 10, 2);
    const auto pitch = static_cast<uint32_t>(src.plane().pitch);
    const auto outPitch = static_cast<uint32_t>(dst.plane().pitch);
    // Edges are inclusive: the whole image, a single pixel, a part that touches the right side,
    // and an empty one whose right edge 3 lies before its left edge 4.
    const __tag_rect rects[] = {{0, 0, 12, 8}, {1, 1, 1, 1}, {3, 2, 12, 6}, {4, 5, 3, 8}};
    for (const __tag_rect& r : rects) {
        ASSERT_EQ(qcvIntegralWithRect(src.plane().data, pitch, dst.plane().data, outPitch, 13, 9, &r), 0);
        for (int y = 0; y <= 9; ++y) {
            for (int x = 0; x <= 13; ++x) {
                uint32_t expected = 0;
                // Entry (x, y) sums the pixels of the rectangle left of x and above y. For the
                // single pixel (1, 1) only entry (2, 2) differs from the zeros around it; for the
                // empty rectangle all entries are 0.
                if (x > r.left && x <= r.right + 1 && y > r.top && y <= r.bottom + 1) {
                    for (int j = r.top; j < y; ++j) {
                        for (int i = r.left; i < x; ++i) expected += src.plane().at(i, j);
                    }
                }
                ASSERT_EQ(dst.plane().at(x, y), expected)
                    << r.left << ", " << r.top << ": " << x << ", " << y;
            }
        }
    }
    const auto part = dst.pixels();
    // Column 13 is one past the last. The call must fail before it writes anything, which the
    // comparison with the earlier result shows.
    const __tag_rect outside{0, 0, 13, 8};
    EXPECT_EQ(qcvIntegralWithRect(src.plane().data, pitch, dst.plane().data, outPitch, 13, 9, &outside), -2);
    EXPECT_EQ(dst.pixels(), part);

    // A height of 0 is not an error.
    ASSERT_EQ(qcvIntegral(src.plane().data, 13, 0, pitch, dst.plane().data, outPitch), 0);
    ASSERT_EQ(qcvIntegral(src.plane().data, 13, 9, pitch, dst.plane().data, outPitch), 0);
    const auto whole = dst.pixels();
    // The array stands for its first rectangle, the whole image, so both functions must give the
    // same entries.
    ASSERT_EQ(qcvIntegralWithRect(src.plane().data, pitch, dst.plane().data, outPitch, 13, 9, rects), 0);
    EXPECT_EQ(whole, dst.pixels());
}

TEST(Motion, TakesTheSmallerOfBothChanges) {
    GuardedPlane<uint8_t> a(37, 6, 1), b(37, 6, 2), middle(37, 6, 3), out(37, 6, 4), cue(37, 6, 5);
    const auto pitch = static_cast<uint32_t>(a.plane().pitch);
    const __tag_rect part{5, 1, 36, 4};
    // Without a rectangle the whole image is compared. The second round reuses the output, so
    // pixels outside the part must be set to 0 again.
    for (const __tag_rect* rect : {static_cast<const __tag_rect*>(nullptr), &part}) {
        ASSERT_EQ(qcvDetectMotion3FrameDiffYWithRect(a.plane().data, pitch, b.plane().data, pitch,
                                                     middle.plane().data, pitch, 37, 6, out.plane().data,
                                                     pitch, rect),
                  0);
        for (int y = 0; y < 6; ++y) {
            for (int x = 0; x < 37; ++x) {
                const auto from = [&](GuardedPlane<uint8_t>& p) {
                    return std::abs(middle.plane().at(x, y) - p.plane().at(x, y));
                };
                // The part reaches column 36, the last one, so x needs no upper limit here.
                const bool inside = !rect || (x >= 5 && y >= 1 && y <= 4);
                ASSERT_EQ(out.plane().at(x, y), inside ? std::min(from(a), from(b)) : 0) << x << ", " << y;
            }
        }
    }
    ASSERT_EQ(qcvGetMotionCue(a.plane().data, b.plane().data, 37, 6, pitch, cue.plane().data), 0);
    EXPECT_EQ(cue.plane().at(36, 5), std::abs(a.plane().at(36, 5) - b.plane().at(36, 5)));
    EXPECT_EQ(qcvDetectMotion3FrameDiffY(a.plane().data, pitch, b.plane().data, pitch, middle.plane().data,
                                         pitch, 0, 6, out.plane().data, pitch),
              -2);
}

TEST(AlignmentSums, VanishWhereTheImageFits) {
    constexpr int width = 21, height = 5;
    // One column and one row more than the model, because a sample between pixels also reads the
    // neighbours to the right and below.
    GuardedPlane<uint8_t> image(width + 1, height + 1, 1);
    const auto pitch = static_cast<int32_t>(image.plane().pitch);
    std::vector<uint32_t> gradients(2 * width * height);
    // Pairs of gradients from -20 to 20, stored in unsigned form. Negative ones wrap around, and
    // since sums and products wrap in the same way, the comparisons below still hold.
    for (size_t i = 0; i < gradients.size(); ++i)
        gradients[i] = static_cast<uint32_t>(static_cast<int>(i * 13 % 41) - 20);
    std::vector<uint8_t> model(static_cast<size_t>(pitch * height));
    // The first two start at 9 so that a zero afterwards must come from the call.
    uint32_t bx = 9, by = 9, gxx = 0, gxy = 0, gyy = 0;
    const auto run = [&](int fx, int fy) {
        return qcvIcmCalc_Bx_By_Gxx_Gxy_Gyy(model.data(), image.plane().data, pitch, width, height,
                                            gradients.data(), 2 * width, fx, fy, &bx, &by, &gxx, &gxy, &gyy);
    };
    // Makes the model equal to the image moved by (dx, dy). It uses the image's pitch, since the
    // function takes one pitch for both.
    const auto fill = [&](int dx, int dy, int brighter) {
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                model[static_cast<size_t>(y * pitch + x)] =
                    static_cast<uint8_t>(std::min(image.plane().at(x + dx, y + dy) + brighter, 255));
            }
        }
    };
    // Fractions count back from the lower right neighbour: 0 reads the image at (x + 1, y + 1),
    // and 256 reads it at (x, y). Each model here fits its fraction, so all differences are 0.
    fill(1, 1, 0);
    ASSERT_EQ(run(0, 0), 0);
    EXPECT_EQ(std::pair(bx, by), std::pair(0u, 0u));
    fill(0, 0, 0);
    ASSERT_EQ(run(256, 256), 0);
    EXPECT_EQ(std::pair(bx, by), std::pair(0u, 0u));

    // One pixel off by one level brings in its gradient; between samples the image is their mean.
    image.fill(100);
    fill(0, 0, 0);
    // On the flat image any fraction gives 100, so this pixel alone differs, by one level. A level
    // counts 256, so bx is 256 times the gradient at index 98, which is -17, or -4352 before it
    // wraps.
    model[static_cast<size_t>(2 * pitch + 7)] = 101;
    ASSERT_EQ(run(128, 77), 0);
    const size_t at = 2 * (2 * width + 7);
    EXPECT_EQ(bx, 256 * gradients[at]);
    EXPECT_EQ(by, 256 * gradients[at + 1]);
    // These sums depend on the gradients alone, not on the images, so the loop needs neither of
    // them.
    uint32_t products[3] = {};
    for (size_t i = 0; i < gradients.size(); i += 2) {
        products[0] += gradients[i] * gradients[i];
        products[1] += gradients[i] * gradients[i + 1];
        products[2] += gradients[i + 1] * gradients[i + 1];
    }
    EXPECT_EQ(gxx, products[0]);
    EXPECT_EQ(gxy, products[1]);
    EXPECT_EQ(gyy, products[2]);

    // Both rows are the same, so the vertical fraction 30 has no influence. Across, 64 of 256 is a
    // quarter of the way back from the right neighbour: 44 + 4 * x less a quarter of the step of 4
    // is 43 + 4 * x, the model's value.
    for (int x = 0; x <= width; ++x) image.plane().at(x, 0) = static_cast<uint8_t>(40 + 4 * x);
    for (int x = 0; x <= width; ++x) image.plane().at(x, 1) = image.plane().at(x, 0);
    for (int x = 0; x < width; ++x) model[static_cast<size_t>(x)] = static_cast<uint8_t>(43 + 4 * x);
    // With a single row the gradient pitch is never needed to reach another one, so 0 will do.
    ASSERT_EQ(qcvICmCalc_Bx_By(model.data(), image.plane().data, pitch, width, 1, gradients.data(), 0, 64, 30,
                               &bx, &by),
              0);
    EXPECT_EQ(std::pair(bx, by), std::pair(0u, 0u)) << "a quarter of the way back from the right column";
}

TEST(ExtractLuma, TakesEverySecondByte) {
    GuardedPlane<uint8_t> src(2 * 37, 3, 1), dst(37, 3, 2);
    const auto run = [&](uint32_t width) {
        return qcvExtract_Y_From_YUYV(src.plane().data, dst.plane().data, width, 3,
                                      static_cast<uint32_t>(src.plane().pitch),
                                      static_cast<uint32_t>(dst.plane().pitch));
    };
    ASSERT_EQ(run(37), 0);
    // Luma stands at the even bytes of YUYV. The last row is looked at, so the pitches of both
    // sides must have been followed.
    for (int x = 0; x < 37; ++x) EXPECT_EQ(dst.plane().at(x, 2), src.plane().at(2 * x, 2));
    // A width of 7 is refused, though the buffers would have room for it.
    EXPECT_EQ(run(7), -2);
}

}  // namespace
}  // namespace tov
