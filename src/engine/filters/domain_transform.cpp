#include "engine/filters/domain_transform.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <numeric>
#include <type_traits>

#include "base/buf.h"
#include "base/numeric.h"
#include "base/vec.h"
#include "engine/filters/domain_windows.h"
#include "imgproc/parallel/bands.h"
#include "mat/convert.h"

namespace tov {
namespace {

/// Windows of up to this radius, as usual, hold no more than 100 samples, and 16 bits hold the sum of 8-bit
/// ones.
constexpr int kNarrow = 50;

/// Sums the windows of neighbouring samples side by side: whether a neighbour belongs to a window is a mask,
/// where following the windows' ends would take a jump that no processor foresees.
struct NarrowWindows {
    static constexpr int kTile = 1024;
    using Row = int16_t[kNarrow + kTile + kNarrow];

    Row position = {}, sample = {};  // of the samples from kNarrow before the tile on
    int16_t count[kTile], sum[kTile];

    /// Takes `size` samples from `first` on, and `radius` more on both sides, out of a line of `length`.
    /// Positions outside the line are out of reach; only differences matter, so that the low 16 bits are
    /// enough.
    void take(const uint8_t* samples, const int32_t* positions, int length, int first, int size, int radius) {
        for (int i = std::max(first - radius, 0); i < std::min(first + size + radius, length); ++i) {
            position[i - first + kNarrow] = static_cast<int16_t>(positions[i]);
            sample[i - first + kNarrow] = samples[i];
        }
        for (int i = first - radius; i < 0; ++i) {
            position[i - first + kNarrow] = static_cast<int16_t>(positions[0] - radius - 1);
        }
        for (int i = length; i < first + size + radius; ++i) {
            position[i - first + kNarrow] = static_cast<int16_t>(positions[length - 1] + radius);
        }
    }

    void add(int size, int radius) {
        const auto reach = splat<i16x16>(radius), past = splat<i16x16>(radius + 1);
        for (int x = 0; x < size; x += 16) {
            const int16_t *const p = position + kNarrow + x, *const s = sample + kNarrow + x;
            const auto at = load<u16x16>(p);
            i16x16 counts{}, sums{};
            for (int i = 0; i < radius; ++i) {
                const i16x16 inside = (i16x16)(load<u16x16>(p + i) - at) < reach;
                counts -= inside;
                sums += inside & load<i16x16>(s + i);
            }
            for (int i = 1; i <= radius; ++i) {
                const i16x16 inside = (i16x16)(at - load<u16x16>(p - i)) < past;
                counts -= inside;
                sums += inside & load<i16x16>(s - i);
            }
            store(count + x, counts);
            store(sum + x, sums);
        }
    }

    void writeMeans(int size, uint8_t* __restrict out) const {
        for (int i = 0; i < size; ++i) {
            const int q15 = static_cast<int>(32768.0f / static_cast<float>(count[i]));  // as in meanOf
            out[i] = static_cast<uint8_t>((q15 * sum[i] + 16384) >> 15);
        }
    }
};

/// Writes up to kTurned rows into as many columns of `out`, from `column` on.
constexpr int kTurned = 32;
template <class T>
void turnRows(Plane<const T> rows, Plane<T> out, int column) {
    for (int x = 0; x < rows.width; ++x) {
        T* __restrict const to = out.row(x) + column;
        if (rows.height == kTurned) {  // the compiler makes wide stores of a known count
            for (int i = 0; i < kTurned; ++i) to[i] = rows.at(x, i);
        } else {
            for (int i = 0; i < rows.height; ++i) to[i] = rows.at(x, i);
        }
    }
}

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
        std::partial_sum(positions, positions + count, positions);
    }

    void smooth(const Sample* samples, const Position* positions, int count, Sample* out) const {
        forWindows<Sum>(samples, positions, count, radius, [=](int i, Sum sum, int inside) {
            out[i] = static_cast<Sample>(meanOf(sum, inside));
        });
    }

    /// The same for 8-bit samples and a radius from 1 to kNarrow.
    void smoothNarrow(const uint8_t* samples, const int32_t* positions, int count, uint8_t* out) const {
        NarrowWindows windows;
        for (int first = 0; first < count; first += NarrowWindows::kTile) {
            const int size = std::min(count - first, NarrowWindows::kTile);
            windows.take(samples, positions, count, first, size, radius);
            windows.add(size, radius);
            windows.writeMeans(size, out + first);
        }
    }

    struct Scratch {
        Buf<Position> positions;
        Buf<Sample> rows;

        Scratch(int longest)
            : positions(Buf<Position>::alloc(int64_t{8} * longest)),
              rows(Buf<Sample>::alloc(int64_t{8} * kTurned * longest)) {}
        explicit operator bool() const { return positions && rows; }
    };

    /// `out` has the rows and columns of `in` exchanged, so that the next pass finds its lines in rows again.
    void run(QcvParallelPool* pool, Plane<const Guide> guide, Plane<const Sample> in, Plane<Sample> out,
             const Scratch& scratch) const {
        const int count = in.width;
        forBands(pool, in.height, bands(8), [&](int first, int end, int band) {
            Position* const positions = scratch.positions.data() + int64_t{band} * count;
            Plane<Sample> rows{scratch.rows.data() + int64_t{band} * kTurned * count, count, 0,
                               static_cast<ptrdiff_t>(sizeof(Sample)) * count};
            for (int top = first; top < end; top += kTurned) {
                rows.height = std::min(end - top, kTurned);
                for (int i = 0; i < rows.height; ++i) {
                    place(guide.row(top + i), count, positions);
                    smoothRow(in.row(top + i), positions, count, rows.row(i));
                }
                turnRows<Sample>(rows, out, top);
            }
        });
    }

    void smoothRow(const Sample* samples, const Position* positions, int count, Sample* out) const {
        if constexpr (std::is_same_v<Sample, uint8_t>) {
            if (radius >= 1 && radius <= kNarrow) return smoothNarrow(samples, positions, count, out);
        }
        smooth(samples, positions, count, out);
    }
};

template <class T>
void transpose(QcvParallelPool* pool, Plane<const T> in, Plane<T> out) {
    forBands(pool, in.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; y += kTurned) {
            turnRows<T>(in.rows(y, std::min(y + kTurned, end)), out, y);
        }
    });
}

template <class Guide, class Sample>
Status smoothPlane(QcvParallelPool* pool, Plane<const Guide> guide, Plane<Sample> image, int iterations,
                   float sigmaS, float ratio) {
    using P = Pass<Guide, Sample>;
    const int width = image.width, height = image.height, longer = std::max(width, height);
    const auto guideTurned = Buf<Guide>::alloc(int64_t{width} * height);
    const auto imageTurned = Buf<Sample>::alloc(int64_t{width} * height);
    const typename P::Scratch scratch(longer);
    if (!guideTurned || !imageTurned || !scratch) return Status::noMemory;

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
        pass.run(pool, guide, image, turned, scratch);
        pass.run(pool, turnedGuide, turned, image, scratch);
    }
    return Status::ok;
}

bool isWhole(float x) { return x == static_cast<float>(truncSat<int32_t>(x)); }

}  // namespace

Status domainTransformSmooth(QcvParallelPool* pool, Plane<uint8_t> image, int iterations, float sigmaS,
                             float sigmaR) {
    const float ratio = sigmaS / sigmaR;
    if (!isWhole(ratio) || ratio < 0) return Status::invalid;
    const auto copy = Buf<uint8_t>::alloc(int64_t{image.width} * image.height);
    if (!copy) return Status::noMemory;
    const Plane<uint8_t> guide = copy.plane(image.width, image.height);
    copyPlane(image, guide);
    return smoothPlane<uint8_t, uint8_t>(pool, guide, image, iterations, sigmaS, ratio);
}

Status domainTransformSmoothEx(QcvParallelPool* pool, const ImageMat& guide, ImageMat& target, int iterations,
                               float sigmaS, float sigmaR) {
    const float ratio = sigmaS / sigmaR;
    if (!(ratio >= 0)) return Status::invalid;
    if (isWhole(ratio) && matSameType(guide.type, kU8)) {
        const Plane<const uint8_t> g = guide.plane();
        if (matSameType(target.type, kU8)) {
            return smoothPlane<uint8_t, uint8_t>(pool, g, target.plane(), iterations, sigmaS, ratio);
        }
        if (matSameType(target.type, kU16)) {
            return smoothPlane<uint8_t, uint16_t>(pool, g, target.plane<uint16_t>(), iterations, sigmaS,
                                                  ratio);
        }
    }
    ImageMat g, image;
    TOV_TRY(matConvertTo(guide, g, kF32));
    TOV_TRY(matConvertTo(target, image, kF32));
    TOV_TRY(
        (smoothPlane<float, float>(pool, g.plane<float>(), image.plane<float>(), iterations, sigmaS, ratio)));
    return matConvertTo(image, target, target.type);
}

}  // namespace tov
