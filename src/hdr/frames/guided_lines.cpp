#include "hdr/frames/guided_lines.h"

#include <algorithm>

#include "base/numeric.h"
#include "engine/mat/box_sums.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr uint32_t kSamples = kU16 | 3 << 3;  ///< p, I, I p and I I of a pixel
constexpr uint32_t kLines = kS32 | 1 << 3;    ///< a in 1/1024, b in 1/16

/// An image with room for mirrored pixels around it.
struct Framed {
    ImageMat whole, inner;

    Status create(const ImageMat& like, int border, uint32_t type) {
        if (!matTryCreate(whole, like.rows + 2 * border, like.cols + 2 * border, type)) {
            return Status::noMemory;
        }
        matWrapRoi(inner, whole, {border, border, like.cols, like.rows});
        return Status::ok;
    }
    Status mirror(int border) {
        return matCopyMakeBorder(inner, whole, border, border, border, border, kBorderReflect101);
    }
};

/// Calls write(y, at) for every row of the inner image, where at(x, c) is the sum of channel c around x.
template <int C, class T, class Write>
Status forSums(QcvParallelPool* pool, const Framed& image, int radius, const Write& write) {
    return forBoxSums<C>(pool, image.whole.plane<const T>(), radius,
                         [&](int y, const uint32_t* low, const uint32_t* high) {
                             if (y < radius || y >= radius + image.inner.rows) return;
                             write(y - radius, [=](int x, int c) {
                                 const int i = C * (x + radius) + c;
                                 return static_cast<int>(high[i] - low[i]);
                             });
                         });
}

struct Line {
    int a, b;
};

Line fitLine(int p, int i, int ip, int ii, int count, double eps, int top = 255) {
    if (p <= 0 || p >= top * count) return {0, 16 * p / count};  // flat windows keep their value exactly
    const double share = 1.0 / count;
    const double meanI = i * share, meanP = p * share;
    const double a = (ip * share - meanI * meanP) / (eps + (ii * share - meanI * meanI));
    const double b = meanP - a * meanI;
    return {static_cast<int>(clampTo(a, -32.0, 32.0) * 1024),
            static_cast<int>(clampTo(b, -4096.0, 4096.0) * 16)};
}

/// Calls use(y, at) for every row, where at(x) is the mean line around x.
template <class Use>
Status forMeanLines(QcvParallelPool* pool, const ImageMat& guide, const ImageMat& input, GuidedWindow window,
                    const Use& use) {
    const int radius = window.radius, count = (2 * radius + 1) * (2 * radius + 1);
    Framed samples, lines;
    TOV_TRY(samples.create(guide, radius, kSamples));
    TOV_TRY(lines.create(guide, radius, kLines));
    forEachRow(pool, guide.rows, [&](int y) {
        const uint8_t *const p = input.row(y), *const i = guide.row(y);
        auto* out = samples.inner.row<uint16_t>(y);
        for (int x = 0; x < guide.cols; ++x, out += 4) {
            out[0] = p[x];
            out[1] = i[x];
            out[2] = static_cast<uint16_t>(i[x] * p[x]);
            out[3] = static_cast<uint16_t>(i[x] * i[x]);
        }
    });
    TOV_TRY(samples.mirror(radius));
    TOV_TRY((forSums<4, uint16_t>(pool, samples, radius, [&](int y, const auto& sum) {
        Line* const out = lines.inner.row<Line>(y);
        for (int x = 0; x < guide.cols; ++x) {
            out[x] = fitLine(sum(x, 0), sum(x, 1), sum(x, 2), sum(x, 3), count, window.eps);
        }
    })));
    TOV_TRY(lines.mirror(radius));
    return forSums<2, int32_t>(pool, lines, radius, [&](int y, const auto& sum) {
        use(y, [&](int x) { return Line{sum(x, 0) / count, sum(x, 1) / count}; });
    });
}

/// The same with edge pixels repeated.
template <class T, class Use>
Status forMeanLines(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<const T> input, int top,
                    GuidedWindow window, const Use& use) {
    const int radius = window.radius, count = (2 * radius + 1) * (2 * radius + 1);
    const int width = guide.width, height = guide.height;
    const int64_t pixels = int64_t{width} * height;
    const auto samples = Buf<int32_t>::alloc(4 * pixels);
    const auto lines = Buf<Line>::alloc(pixels);
    if (!samples || !lines) return Status::noMemory;
    forEachRow(pool, height, [&](int y) {
        int32_t* out = samples.data() + 4 * int64_t{y} * width;
        for (int x = 0; x < width; ++x, out += 4) {
            const int i = guide.row(y)[x], p = input.row(y)[x];
            out[0] = p;
            out[1] = i;
            out[2] = i * p;
            out[3] = i * i;
        }
    });
    const auto sum = [](const uint32_t* low, const uint32_t* high, int i) {
        return static_cast<int>(high[i] - low[i]);
    };
    TOV_TRY((forBoxSums<4>(pool, Plane<const int32_t>(samples.plane(4 * width, height)), radius,
                           [&](int y, const uint32_t* low, const uint32_t* high) {
                               Line* const out = lines.data() + int64_t{y} * width;
                               for (int x = 0; x < width; ++x) {
                                   const auto s = [&](int c) { return sum(low, high, 4 * x + c); };
                                   out[x] = fitLine(s(0), s(1), s(2), s(3), count, window.eps, top);
                               }
                           })));
    const Plane<const int32_t> numbers = lines.plane(width, height).template as<int32_t>();
    return forBoxSums<2>(pool, numbers, radius, [&](int y, const uint32_t* low, const uint32_t* high) {
        use(y, [&](int x) { return Line{sum(low, high, 2 * x) / count, sum(low, high, 2 * x + 1) / count}; });
    });
}

constexpr int kTop8 = 255, kTop16 = 510;

}  // namespace

Status guideValues(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<const int16_t> input,
                   GuidedWindow window, Plane<int16_t> output) {
    return forMeanLines(pool, guide, input, kTop16, window, [&](int y, const auto& at) {
        for (int x = 0; x < guide.width; ++x) {
            const Line line = at(x);
            output.row(y)[x] = static_cast<int16_t>((line.a * guide.row(y)[x] + line.b * 64) >> 10);
        }
    });
}

Status guideValues(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<const uint8_t> input,
                   GuidedWindow window, Plane<uint8_t> output) {
    return forMeanLines(pool, guide, input, kTop8, window, [&](int y, const auto& at) {
        for (int x = 0; x < guide.width; ++x) {
            const Line line = at(x);
            output.row(y)[x] = clampU8((line.a * guide.row(y)[x] + line.b * 64) >> 10);
        }
    });
}

Status guideLines(QcvParallelPool* pool, Plane<const uint8_t> guide, Plane<const int16_t> input,
                  GuidedWindow window, Plane<int16_t> slope, Plane<int32_t> offset) {
    return forMeanLines(pool, guide, input, kTop16, window, [&](int y, const auto& at) {
        for (int x = 0; x < guide.width; ++x) {
            const Line line = at(x);
            slope.row(y)[x] = static_cast<int16_t>(std::min(line.a, 32767));
            offset.row(y)[x] = line.b * 64;
        }
    });
}

Status GuidedFilter1D_HH(QcvParallelPool* pool, const ImageMat& guide, const ImageMat& input,
                         GuidedWindow window, ImageMat& output) {
    if (!matTryCreate(output, guide.rows, guide.cols, kU8)) return Status::noMemory;
    return forMeanLines(pool, guide, input, window, [&](int y, const auto& at) {
        for (int x = 0; x < guide.cols; ++x) {
            const Line line = at(x);
            output.row(y)[x] = clampU8((line.a * guide.row(y)[x] + line.b * 64) >> 10);
        }
    });
}

Status GuidedFilter1D_AB_HH(QcvParallelPool* pool, const ImageMat& guide, const ImageMat& input,
                            GuidedWindow window, ImageMat& slope, ImageMat& offset) {
    if (!matTryCreate(slope, guide.rows, guide.cols, kS16) ||
        !matTryCreate(offset, guide.rows, guide.cols, kS16)) {
        return Status::noMemory;
    }
    const auto narrow = [](int v) { return static_cast<int16_t>(clampTo(v, -32768, 32767)); };
    return forMeanLines(pool, guide, input, window, [&](int y, const auto& at) {
        for (int x = 0; x < guide.cols; ++x) {
            const Line line = at(x);
            slope.row<int16_t>(y)[x] = narrow(line.a);
            offset.row<int16_t>(y)[x] = narrow(line.b >> 1);
        }
    });
}

}  // namespace tov
