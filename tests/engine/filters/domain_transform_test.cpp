/*
 * Compares the edge-preserving smoothing with slow versions that follow its definition. Pixels of
 * a line get positions that move apart where the guide changes, and each becomes the mean of those
 * within a radius of its own position. plainFilter() applies this to rows and then columns for
 * whole-number ratios, with the same rounding as the engine, and realLine() does it for one line
 * in double precision. Since the engine works in place, the tests make equal planes from equal
 * seeds, one to filter and others as reference or guide.
 */
#include "engine/filters/domain_transform.h"

#include <cmath>
#include <cstdlib>

#include "support/fail.h"
#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

using test::GuardedPlane;
using test::Pool;

template <class T>
ImageMat matOver(Plane<T> plane, uint32_t type) {
    // The mat uses the plane's own memory, so filtering it changes the plane, which has to outlive
    // it. The type is given separately and has to match T.
    ImageMat mat;
    matWrapData(mat, plane.data, plane.width, plane.height, static_cast<int32_t>(plane.pitch), type);
    return mat;
}

/// The filter as it is defined, along one line: positions without limits, every window searched anew.
template <class T>
std::vector<T> plainLine(const std::vector<uint8_t>& guide, const std::vector<T>& line, int ratio,
                         int radius) {
    std::vector<int64_t> position(line.size(), 0);
    for (size_t i = 1; i < line.size(); ++i) {
        // A step costs 1 plus the guide's difference times the ratio. With ratio 2 and a
        // difference of 5 that is 11.
        position[i] = position[i - 1] + 1 + ratio * std::abs(guide[i] - guide[i - 1]);
    }
    std::vector<T> out;
    for (const int64_t c : position) {
        uint64_t sum = 0, count = 0;
        for (size_t i = 0; i < line.size(); ++i) {
            // The window includes its lower end but not its upper one. It holds at least the pixel
            // itself, so count is never 0.
            if (position[i] >= c - radius && position[i] < c + radius) {
                sum += line[i];
                ++count;
            }
        }
        // Up to 100 pixels the mean uses a reciprocal that is cut to 15 bits, which can fall
        // short: three values of 60000 give 10922 * 180000, and after rounding 59996. Larger
        // windows divide exactly and round to nearest.
        out.push_back(
            static_cast<T>(count <= 100 ? (32768 / count * sum + 16384) >> 15 : (sum + count / 2) / count));
    }
    return out;
}

template <class T>
void plainFilter(Plane<const uint8_t> guide, Plane<T> image, int ratio, const std::vector<int>& radii) {
    // Each radius smooths the rows first and then the columns of that result, and the next radius
    // goes on from there. The guide stays as it was throughout.
    for (const int radius : radii) {
        for (int y = 0; y < image.height; ++y) {
            const auto row = plainLine<T>({guide.row(y), guide.row(y) + image.width},
                                          {image.row(y), image.row(y) + image.width}, ratio, radius);
            std::copy(row.begin(), row.end(), image.row(y));
        }
        for (int x = 0; x < image.width; ++x) {
            std::vector<uint8_t> g;
            std::vector<T> column;
            for (int y = 0; y < image.height; ++y) {
                g.push_back(guide.at(x, y));
                column.push_back(image.at(x, y));
            }
            column = plainLine<T>(g, column, ratio, radius);
            for (int y = 0; y < image.height; ++y) image.at(x, y) = column[static_cast<size_t>(y)];
        }
    }
}

/// Textures of little contrast, between which windows reach, and a few hard edges.
void soften(Plane<uint8_t> guide) {
    for (int y = 0; y < guide.height; ++y) {
        for (int x = 0; x < guide.width; ++x) {
            // Inside a patch values differ by at most 5, and across an edge by at least 75. With
            // ratio 2 an edge costs at least 151, which is beyond radii of 21 and 28.
            guide.at(x, y) = static_cast<uint8_t>(guide.at(x, y) % 6 + (x / 23 + y / 11) % 3 * 80);
        }
    }
}

struct Case {
    float sigmaS, sigmaR;
    int ratio;
    std::vector<int> radii;  // of the iterations
};
// The ratio is sigmaS / sigmaR. Iteration i of n has the radius 3 * sigmaS * 2^(n - i) / sqrt(4^n
// - 1), rounded: for 12 that is 20.78, so 21, in a single iteration, and 18.59 and 9.30, so 19 and
// 9, in two.
const Case kCases[] = {{12, 6, 2, {21}}, {16, 8, 2, {28}}, {80, 80, 1, {139}}, {12, 12, 1, {19, 9}}};

TEST(DomainTransform, EqualsTheDefinitionAtEverySize) {
    Pool pool;
    std::vector<test::Size> sizes(std::begin(test::kTrickySizes), std::end(test::kTrickySizes));
    sizes.push_back({1060, 3});  // longer than what is worked on at a time
    for (const Case& c : kCases) {
        const int iterations = static_cast<int>(c.radii.size());
        for (const test::Size s : sizes) {
            GuardedPlane<uint8_t> guide(s.width, s.height, 1);
            soften(guide);
            GuardedPlane<uint8_t> u8(s.width, s.height, 2), u8Plain(s.width, s.height, 2);
            GuardedPlane<uint16_t> u16(s.width, s.height, 3), u16Plain(s.width, s.height, 3);
            const ImageMat g = matOver(guide.plane(), kU8);
            ImageMat target8 = matOver(u8.plane(), kU8), target16 = matOver(u16.plane(), kU16);
            // One call gets the pool and the next none, and both have to match the same
            // definition.
            ASSERT_EQ(domainTransformSmoothEx(pool, g, target8, iterations, c.sigmaS, c.sigmaR), Status::ok);
            ASSERT_EQ(domainTransformSmoothEx(nullptr, g, target16, iterations, c.sigmaS, c.sigmaR),
                      Status::ok);
            plainFilter(guide.view(), u8Plain.plane(), c.ratio, c.radii);
            plainFilter(guide.view(), u16Plain.plane(), c.ratio, c.radii);
            EXPECT_EQ(u8.pixels(), u8Plain.pixels()) << s.width << " x " << s.height;
            EXPECT_EQ(u16.pixels(), u16Plain.pixels()) << s.width << " x " << s.height;

            // Guided by itself.
            GuardedPlane<uint8_t> self(s.width, s.height, 1);
            soften(self);
            ASSERT_EQ(domainTransformSmooth(pool, self, iterations, c.sigmaS, c.sigmaR), Status::ok);
            GuardedPlane<uint8_t> selfPlain(s.width, s.height, 1);
            soften(selfPlain);
            // The reference is guided by the unsmoothed picture, which has the same seed as self.
            // So the filter has to take its positions from the original values, even for the
            // columns and later iterations.
            plainFilter(guide.view(), selfPlain.plane(), c.ratio, c.radii);
            EXPECT_EQ(self.pixels(), selfPlain.pixels()) << s.width << " x " << s.height;
        }
    }
}

// Its positions add up to more than 16 bits hold.
TEST(DomainTransform, FollowsALongNoisyRowToItsEnd) {
    // Three equal planes are needed, as the first two are overwritten and the guide has to keep
    // the original values. A step can cost 1 + 2 * 255 = 511, so 129 steps may be enough to pass
    // 65535.
    GuardedPlane<uint8_t> row(1000, 1, 7), plain(1000, 1, 7), guide(1000, 1, 7);
    ASSERT_EQ(domainTransformSmooth(nullptr, row, 1, 12, 6), Status::ok);
    plainFilter(guide.view(), plain.plane(), 2, {21});
    EXPECT_EQ(row.pixels(), plain.pixels());
}

TEST(DomainTransform, KeepsAStepSharpAndFlattensBothSides) {
    GuardedPlane<uint8_t> image(80, 60, 1);
    for (int y = 0; y < 60; ++y) {
        for (int x = 0; x < 80; ++x) image.plane().at(x, y) = x < 40 ? 100 : 111;
    }
    const auto before = image.pixels();
    ASSERT_EQ(domainTransformSmooth(nullptr, image, 1, 12, 6), Status::ok);
    // The step of 11 costs 1 + 2 * 11 = 23, more than the radius of 21, so no window reaches
    // across it.
    EXPECT_EQ(image.pixels(), before);

    // One level less, and the first pixel behind the step sees the last one before it.
    for (int y = 0; y < 60; ++y) {
        for (int x = 0; x < 80; ++x) image.plane().at(x, y) = x < 40 ? 0 : 10;
    }
    ASSERT_EQ(domainTransformSmooth(nullptr, image, 1, 12, 6), Status::ok);
    // A step of 10 costs exactly 21. Pixel 40 still includes pixel 39 at the lower end of its
    // window, but pixel 39 does not include pixel 40 at the upper end. Pixel 41 is 22 away from
    // pixel 39 and keeps its value.
    EXPECT_EQ(image.plane().at(39, 30), 0);
    EXPECT_EQ(image.plane().at(41, 30), 10);
}

/// The rows of one pass in double precision.
std::vector<double> realLine(const std::vector<double>& guide, const std::vector<double>& line, double ratio,
                             double radius) {
    std::vector<double> position(line.size(), 0), out;
    for (size_t i = 1; i < line.size(); ++i) {
        position[i] = position[i - 1] + 1 + ratio * std::abs(guide[i] - guide[i - 1]);
    }
    for (const double c : position) {
        double sum = 0, count = 0;
        for (size_t i = 0; i < line.size(); ++i) {
            if (position[i] >= c - radius && position[i] < c + radius) {
                sum += line[i];
                ++count;
            }
        }
        out.push_back(sum / count);
    }
    return out;
}

TEST(DomainTransform, SmoothsAnyTypeAtFractionalRatios) {
    GuardedPlane<uint8_t> guide(70, 1, 1), u8(70, 1, 2);
    GuardedPlane<float> f32(70, 1, 3);
    soften(guide);
    std::vector<double> g, line;
    for (int x = 0; x < 70; ++x) {
        g.push_back(guide.plane().at(x, 0));
        line.push_back(u8.plane().at(x, 0));
        // The float plane has to be filled before the first filter call, which overwrites u8.
        f32.plane().at(x, 0) = u8.plane().at(x, 0);
    }
    ImageMat target8 = matOver(u8.plane(), kU8), target32 = matOver(f32.plane(), kF32);
    const ImageMat guideMat = matOver(guide.plane(), kU8);
    ASSERT_EQ(domainTransformSmoothEx(nullptr, guideMat, target8, 1, 10.3f, 7.1f), Status::ok);
    ASSERT_EQ(domainTransformSmoothEx(nullptr, guideMat, target32, 1, 10.3f, 7.1f), Status::ok);
    // Here the ratio of about 1.45 and the radius of about 17.84 are not rounded. The planes have
    // one row, so the column pass sees single pixels and changes nothing.
    const std::vector<double> expected = realLine(g, line, 10.3 / 7.1, 10.3 * std::sqrt(3));
    for (int x = 0; x < 70; ++x) {
        EXPECT_NEAR(f32.plane().at(x, 0), expected[static_cast<size_t>(x)], 1e-3) << x;
        // At such ratios 8-bit results are cut rather than rounded: 99.9 becomes 99.
        EXPECT_EQ(u8.plane().at(x, 0), static_cast<uint8_t>(f32.plane().at(x, 0))) << x;
    }
}

TEST(DomainTransform, LeavesTheImageAloneWhenItFails) {
    GuardedPlane<uint8_t> image(20, 20, 1), guide(20, 20, 2);
    const auto before = image.pixels();
    // The in-place form takes only whole ratios, and 12 / 7 is none.
    EXPECT_EQ(domainTransformSmooth(nullptr, image, 1, 12, 7), Status::invalid);
    EXPECT_EQ(domainTransformSmooth(nullptr, image, 1, 12, 0), Status::invalid);
    EXPECT_EQ(domainTransformSmooth(nullptr, image, 1, 12, -6), Status::invalid);
    const ImageMat g = matOver(guide.plane(), kU8);
    ImageMat target = matOver(image.plane(), kU8);
    // 12 / 6 is a whole ratio and 12 / 7 a fractional one, which this form accepts.
    for (const float sigmaR : {6.0f, 7.0f}) {
        test::failEachAllocation([&] {
            const Status status = domainTransformSmoothEx(nullptr, g, target, 0, 12, sigmaR);
            if (status != Status::ok) {
                // The copy dates from before the refused calls above, so a change made by one of
                // them would show here too.
                EXPECT_EQ(image.pixels(), before);
            }
            return status;
        });
    }
}

}  // namespace
}  // namespace tov
