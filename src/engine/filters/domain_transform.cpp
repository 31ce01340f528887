#include "engine/filters/domain_transform.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <type_traits>

#include "base/buf.h"
#include "base/numeric.h"
#include "engine/mat/convert.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr float kSqrt3 = 1.7320508f;

struct Reciprocals {
    uint32_t q15[101] = {};
    constexpr Reciprocals() {
        for (uint32_t n = 1; n <= 100; ++n) q15[n] = 32768 / n;
    }
};

/// Multiplies where windows usually are; there, very bright means of a few counts come out one lower.
uint32_t meanOf(uint32_t sum, int count) {
    static constexpr Reciprocals reciprocals;
    const auto n = static_cast<uint32_t>(count);
    return n <= 100 ? (reciprocals.q15[n] * sum + 16384) >> 15 : (sum + n / 2) / n;
}
float meanOf(float sum, int count) { return sum * (1.0f / static_cast<float>(count)); }

/// One pass along the rows of an image, in whole numbers or in single precision throughout.
template <class Guide, class Sample>
struct Pass {
    static constexpr bool kWhole = std::is_integral_v<Sample>;
    using Position = std::conditional_t<kWhole, int32_t, float>;
    using Sum = std::conditional_t<kWhole, uint32_t, float>;

    Position ratio, radius;

    void place(const Guide* guide, int count, Position* positions) const {
        // A step of more than the radius separates its sides however large it is. Cut there, the positions of
        // any row fit into 32 bits.
        const Position longest = kWhole ? radius + 1 : std::numeric_limits<Position>::max();
        const Position slope = std::min(ratio, longest);
        positions[0] = 1;
        for (int i = 1; i < count; ++i) {
            const auto step = static_cast<Position>(std::abs(guide[i] - guide[i - 1]));
            positions[i] = std::min(step * slope + 1, longest);
        }
        for (int i = 1; i < count; ++i) positions[i] += positions[i - 1];
    }

    /// Every sample becomes the mean of its window [left, right), which always holds the sample itself. The
    /// results go down a column, so that the next pass finds its lines in rows again.
    void smooth(const Sample* samples, const Position* positions, Plane<Sample> out, int column) const {
        const int count = out.height;
        int left = 0, right = 0;
        Sum sum = 0;
        for (int i = 0; i < count; ++i) {
            for (; positions[left] < positions[i] - radius; ++left) sum -= samples[left];
            for (; right <= i || (right < count && positions[right] < positions[i] + radius); ++right) {
                sum += samples[right];
            }
            out.at(column, i) = static_cast<Sample>(meanOf(sum, right - left));
        }
    }

    /// `out` has the rows and columns of `in` exchanged; `positions` has room for a row of each band.
    void run(QcvParallelPool* pool, Plane<const Guide> guide, Plane<const Sample> in, Plane<Sample> out,
             Position* positions) const {
        forBands(pool, in.height, bands(8), [&](int first, int end, int band) {
            Position* const mine = positions + int64_t{band} * in.width;
            for (int y = first; y < end; ++y) {
                place(guide.row(y), in.width, mine);
                smooth(in.row(y), mine, out, y);
            }
        });
    }
};

template <class T>
void transpose(QcvParallelPool* pool, Plane<const T> in, Plane<T> out) {
    forBands(pool, in.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            for (int x = 0; x < in.width; ++x) out.at(y, x) = in.at(x, y);
        }
    });
}

/// The standard deviations of the iterations halve each time and amount to sigmaS together.
float iterationRadius(float sigmaS, int i, int iterations) {
    const float all = std::sqrt(std::pow(4.0f, static_cast<float>(iterations)) - 1);
    return sigmaS * kSqrt3 * std::ldexp(1.0f, iterations - i) / all * kSqrt3;
}

template <class Guide, class Sample>
Status smoothPlane(QcvParallelPool* pool, PlatMemHandle mem, Plane<const Guide> guide, Plane<Sample> image,
                   int iterations, float sigmaS, float ratio) {
    using P = Pass<Guide, Sample>;
    const int width = image.width, height = image.height, longer = std::max(width, height);
    const auto guideTurned = Buf<Guide>::alloc(int64_t{width} * height, mem);
    const auto imageTurned = Buf<Sample>::alloc(int64_t{width} * height, mem);
    const auto positions = Buf<typename P::Position>::alloc(int64_t{8} * longer, mem);
    if (!guideTurned || !imageTurned || !positions) return Status::noMemory;

    const Plane<Guide> turnedGuide = guideTurned.plane(height, width);
    const Plane<Sample> turned = imageTurned.plane(height, width);
    transpose<Guide>(pool, guide, turnedGuide);
    for (int i = 1; i <= iterations; ++i) {
        P pass{static_cast<typename P::Position>(ratio), {}};
        if constexpr (P::kWhole) {
            const int most = std::numeric_limits<int>::max() / (longer + 1) - 1;
            pass.radius = std::min(truncSat<int>(iterationRadius(sigmaS, i, iterations) + 0.5f), most);
        } else {
            pass.radius = iterationRadius(sigmaS, i, iterations);
        }
        pass.run(pool, guide, image, turned, positions.data());
        pass.run(pool, turnedGuide, turned, image, positions.data());
    }
    return Status::ok;
}

bool isWhole(float x) { return x == static_cast<float>(truncSat<int32_t>(x)); }

}  // namespace

Status domainTransformSmooth(QcvParallelPool* pool, PlatMemHandle mem, Plane<uint8_t> image, int iterations,
                             float sigmaS, float sigmaR) {
    const float ratio = sigmaS / sigmaR;
    if (!isWhole(ratio) || ratio < 0) return Status::invalid;
    const auto copy = Buf<uint8_t>::alloc(int64_t{image.width} * image.height, mem);
    if (!copy) return Status::noMemory;
    const Plane<uint8_t> guide = copy.plane(image.width, image.height);
    for (int y = 0; y < image.height; ++y) std::copy_n(image.row(y), image.width, guide.row(y));
    return smoothPlane<uint8_t, uint8_t>(pool, mem, guide, image, iterations, sigmaS, ratio);
}

Status domainTransformSmoothEx(QcvParallelPool* pool, PlatMemHandle mem, const ImageMat& guide,
                               ImageMat& target, int iterations, float sigmaS, float sigmaR) {
    const float ratio = sigmaS / sigmaR;
    if (!(ratio >= 0)) return Status::invalid;
    if (isWhole(ratio) && matSameType(guide.type, kU8)) {
        const Plane<uint8_t> g = guide.plane();
        if (matSameType(target.type, kU8)) {
            return smoothPlane<uint8_t, uint8_t>(pool, mem, g, target.plane(), iterations, sigmaS, ratio);
        }
        if (matSameType(target.type, kU16)) {
            return smoothPlane<uint8_t, uint16_t>(pool, mem, g, target.plane<uint16_t>(), iterations, sigmaS,
                                                  ratio);
        }
    }
    ImageMat g, image;
    TOV_TRY(matConvertTo(guide, g, kF32));
    TOV_TRY(matConvertTo(target, image, kF32));
    TOV_TRY((smoothPlane<float, float>(pool, mem, g.plane<float>(), image.plane<float>(), iterations, sigmaS,
                                       ratio)));
    return matConvertTo(image, target, target.type);
}

}  // namespace tov
