/*
 * Checks an in-place smoothing filter, pixel for pixel, against a slow one that spreads the
 * samples of a line apart where the guide jumps and averages those within a radius. The slow
 * result has to be computed first, because the engine overwrites its input. A second test checks
 * that the pixels survive a call that fails.
 */
#include "engine/variants/domain_transform_s16.h"

#include <cstdlib>

#include "support/fail.h"
#include "support/guarded_plane.h"

namespace tov {
namespace {

using test::GuardedPlane;

std::vector<int> plainLine(const std::vector<int>& guide, const std::vector<int>& line, float ratio,
                           int radius) {
    std::vector<int64_t> position(line.size(), 1);
    for (size_t i = 1; i < line.size(); ++i) {
        // Neighbours are at least 1 apart and the fraction is dropped: with ratio 12/7 a guide
        // difference of 3 gives a step of 6, and one of 100 gives 172, far beyond a radius of 21.
        position[i] = position[i - 1] +
                      static_cast<int64_t>(1 + ratio * static_cast<float>(std::abs(guide[i] - guide[i - 1])));
    }
    std::vector<int> out;
    for (const int64_t c : position) {
        int64_t sum = 0, count = 0;
        for (size_t i = 0; i < line.size(); ++i) {
            // The window is half open: on a flat guide, radius 21 takes 21 samples before the
            // centre but only 20 after it. The centre itself is inside, so count cannot be 0.
            if (position[i] < c - radius || position[i] >= c + radius) continue;
            sum += line[i];
            ++count;
        }
        // The truncated reciprocal is part of the expected result: a sum of 30 over 3 samples
        // gives 10922 * 30 >> 15, which is 9 and not 10.
        out.push_back(static_cast<int>(count > 100 ? (sum + count / 2) / count : 32768 / count * sum >> 15));
    }
    return out;
}

template <class T>
std::vector<T> plainFilter(Plane<const T> image, float ratio, int radius) {
    const auto at = [&](int x, int y) { return static_cast<size_t>(y * image.width + x); };
    std::vector<int> guide, values;
    for (int y = 0; y < image.height; ++y)
        guide.insert(guide.end(), image.row(y), image.row(y) + image.width);
    // The guide keeps the original pixels for both passes, while the column pass averages what the
    // row pass has left in values.
    values = guide;
    const auto smooth = [&](int count, auto&& index) {
        std::vector<int> g, line;
        for (int i = 0; i < count; ++i) {
            g.push_back(guide[index(i)]);
            line.push_back(values[index(i)]);
        }
        line = plainLine(g, line, ratio, radius);
        for (int i = 0; i < count; ++i) values[index(i)] = line[static_cast<size_t>(i)];
    };
    for (int y = 0; y < image.height; ++y) smooth(image.width, [&](int x) { return at(x, y); });
    for (int x = 0; x < image.width; ++x) smooth(image.height, [&](int y) { return at(x, y); });
    return {values.begin(), values.end()};
}

template <class T>
void expectPlainResult(uint32_t type, int contrast, test::Size s) {
    GuardedPlane<T> image(s.width, s.height, 4);
    for (int y = 0; y < s.height; ++y) {
        for (int x = 0; x < s.width; ++x) {
            // Little texture, hard edges, and for signed values some below 0.
            const int v = static_cast<int>(image.plane().at(x, y) & 7) + (x / 23 + y / 11) % 3 * contrast;
            image.plane().at(x, y) = static_cast<T>(std::is_signed_v<T> ? v - contrast : v);
        }
    }
    const auto expected = plainFilter<T>(image.view(), 12.0f / 7, 21);
    ImageMat mat;
    matWrapData(mat, image.plane().data, s.width, s.height, static_cast<int32_t>(image.plane().pitch), type);
    ASSERT_EQ(domainTransformSmoothS16(mat, 1, 12, 7), Status::ok);
    EXPECT_EQ(image.pixels(), expected) << s.width << " x " << s.height;
}

TEST(DomainTransformS16, EqualsTheDefinition) {
    for (const test::Size s : test::kTrickySizes) {
        expectPlainResult<uint8_t>(kU8, 100, s);
        expectPlainResult<int16_t>(kS16, 16000, s);
    }
    expectPlainResult<int16_t>(kS16, 900, {1500, 1});
}

TEST(DomainTransformS16, LeavesTheImageAloneWhenItFails) {
    GuardedPlane<int16_t> image(9, 7);
    const auto before = image.pixels();
    ImageMat mat;
    matWrapData(mat, image.plane().data, 9, 7, static_cast<int32_t>(image.plane().pitch), kS16);
    EXPECT_EQ(domainTransformSmoothS16(mat, 1, 12, -6), Status::invalid);
    test::failEachAllocation([&] {
        // The pixels are compared whatever the status is, and since the copy was taken before the
        // invalid call above, that call is covered too.
        const Status status = domainTransformSmoothS16(mat, 0, 12, 6);
        EXPECT_EQ(image.pixels(), before);
        return status;
    });
}

}  // namespace
}  // namespace tov
