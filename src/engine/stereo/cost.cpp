#include "engine/stereo/cost.h"

#include <algorithm>

#include "base/buf.h"
#include "engine/mat/image_mat.h"
#include "engine/postproc/census.h"
#include "engine/postproc/gradient.h"
#include "engine/stereo/lanes.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// What a view's pixels are compared by: up to two codes, whose bit 0 is unused, and an intensity.
struct Features {
    Buf<uint32_t> codeMemory[2];
    Buf<uint8_t> intensityMemory;
    Plane<uint32_t> codes[2];
    Plane<uint8_t> intensity;
};

constexpr int codeCount(CostKind kind) {
    if (kind == CostKind::gradient) return 0;
    return kind == CostKind::dualCensus || kind == CostKind::signCensus ? 2 : 1;
}
constexpr bool hasIntensity(CostKind kind) {
    return kind == CostKind::gradient || kind == CostKind::gradientCensus;
}

/// The features of the region's rows, one row for each entry of its row list.
Status describe(QcvParallelPool* pool, Plane<const uint8_t> view, const Region& region, CostKind kind,
                Features& f) {
    const int64_t pixels = int64_t{region.width} * region.height;
    for (int i = 0; i < codeCount(kind); ++i) {
        // The working region may reach beyond the frame's spans by a pixel; codes there aren't written.
        f.codeMemory[i] = region.rowSpans ? Buf<uint32_t>::zeroed(pixels) : Buf<uint32_t>::alloc(pixels);
        if (!f.codeMemory[i]) return Status::noMemory;
        f.codes[i] = f.codeMemory[i].plane(region.width, region.height);
    }
    if (hasIntensity(kind)) {
        f.intensityMemory = region.rowSpans ? Buf<uint8_t>::zeroed(pixels) : Buf<uint8_t>::alloc(pixels);
        if (!f.intensityMemory) return Status::noMemory;
        f.intensity = f.intensityMemory.plane(region.width, region.height);
        sobelClipPrefilterMT(pool, view, f.intensity, region);
    }
    if (codeCount(kind) == 0) return Status::ok;

    const int rows = kind == CostKind::dualCensus ? 4 : 2, columns = kind == CostKind::dualCensus ? 3 : 2;
    ImageMat image, padded;
    matWrapData(image, const_cast<uint8_t*>(view.data), view.width, view.height, static_cast<int>(view.pitch),
                kU8);
    TOV_TRY(matCopyMakeBorder(image, padded, rows, rows, columns, columns, kBorderReflect101));
    const auto inner = [&](auto plane) { return plane.window(columns, rows, view.width, view.height); };
    const Plane<const uint8_t> src = inner(padded.plane<const uint8_t>());
    if (kind == CostKind::dualCensus) {
        censusTransformDualMT(pool, src, f.codes[0], f.codes[1], region);
    } else if (kind == CostKind::signCensus) {
        ImageMat gradient, mean;
        if (!matTryCreate(gradient, padded.rows, padded.cols, kS16) ||
            !matTryCreate(mean, padded.rows, padded.cols, kS16))
            return Status::noMemory;
        sobelXMT(pool, padded.plane(), gradient.plane<int16_t>());
        TOV_TRY(boxMeanS16MT(pool, gradient.plane<int16_t>(), mean.plane<int16_t>(), 2));
        censusGradientSignMT(pool, src, inner(gradient.plane<const int16_t>()),
                             inner(mean.plane<const int16_t>()), f.codes[0], f.codes[1], region);
    } else {
        censusTransformMT(pool, src, f.codes[0], region);
    }
    return Status::ok;
}

/// The number of set bits of every byte.
template <class V>
V bitCounts(V x) {
    // Bytes can't be shifted; what crosses over from the neighbour is masked away.
    const auto right = [](V v, int by) {
        if constexpr (sizeof(V) == 1) {
            return v >> by;
        } else {
            return reinterpret_cast<V>(reinterpret_cast<Vec<uint16_t, sizeof(V) / 2>>(v) >> by);
        }
    };
    x -= right(x, 1) & 0x55;
    x = (x & 0x33) + (right(x, 2) & 0x33);
    return (x + right(x, 4)) & 0x0F;
}

/// One row of the auxiliary view, its codes split into planes of bytes and its columns continued as far as
/// disparities reach.
template <int Bytes, bool Intensity>
class CandidateRow {
  public:
    static constexpr int kPlanes = Bytes + Intensity;

    CandidateRow(uint8_t* memory, int width) : memory_(memory), width_(width) {}

    /// `offset` is the column of the first real candidate. Beyond the real ones: mirrored, or 0.
    void fill(const Features& f, int y, int offset, bool mirror) {
        const int real = f.codes[0] ? f.codes[0].width : f.intensity.width;
        for (int x = 0; x < width_; ++x) {
            const int from = x - offset;
            const bool inside = 0 <= from && from < real;
            const int column = inside ? from : borderInterpolate(from, real, kBorderReflect101);
            for (int b = 0; b < Bytes; ++b)
                plane(b)[x] = inside || mirror ? codeByte(f, column, y, b) : uint8_t{0};
            if constexpr (Intensity)
                plane(Bytes)[x] = inside || mirror ? f.intensity.at(column, y) : uint8_t{0};
        }
    }

    /// The costs of one main pixel with the candidates from column `first` on.
    void compare(const Features& main, int x, int y, int first, uint8_t* costs, int count) const {
        uint8_t own[kPlanes];
        for (int b = 0; b < Bytes; ++b) own[b] = codeByte(main, x, y, b);
        if constexpr (Intensity) own[Bytes] = main.intensity.at(x, y);
        forLanes(count, [&](auto v, int i) {
            using V = decltype(v);
            V cost{};
            for (int b = 0; b < Bytes; ++b) cost += bitCounts<V>(load<V>(plane(b) + first + i) ^ own[b]);
            if constexpr (Intensity) {
                const V other = load<V>(plane(Bytes) + first + i), mine = splat<V>(own[Bytes]);
                cost = cost * 4 + (vmax(other, mine) - vmin(other, mine));
            }
            store(costs + i, cost);
        });
    }

  private:
    static constexpr int kBytesPerCode = Bytes == 8 ? 4 : 3;

    static uint8_t codeByte(const Features& f, int x, int y, int b) {
        return static_cast<uint8_t>(f.codes[b / kBytesPerCode].at(x, y) >> (1 + b % kBytesPerCode * 8));
    }
    uint8_t* plane(int i) const { return memory_ + static_cast<ptrdiff_t>(i) * width_; }

    uint8_t* memory_;
    int width_;
};

struct Job {
    const Features &main, &aux;
    const int16_t* columns;
    const Region& work;
    const CostVolume<uint8_t>& costs;
    int left, width;  // columns of a candidate row, and how many of them lie left of the main frame's first
    int realLeft;     // how many of those the auxiliary view has
    int minDisp;
    bool mirror;
};

template <int Bytes, bool Intensity>
Status fillCosts(QcvParallelPool* pool, const Job& job) {
    using Row = CandidateRow<Bytes, Intensity>;
    constexpr int kBands = 8;
    const int64_t size = int64_t{Row::kPlanes} * job.width;
    const Buf<uint8_t> memory = Buf<uint8_t>::alloc(kBands * size);
    if (!memory) return Status::noMemory;
    const int count = job.costs.dispCount;
    forBands(pool, job.work.height, bands(kBands), [&](int first, int end, int band) {
        Row row(memory.data() + band * size, job.width);
        for (int y = first; y < end; ++y) {
            const Range span = job.work.span(y);
            if (span.empty()) continue;
            row.fill(job.aux, y, job.left - job.realLeft, job.mirror);
            for (int x = span.begin; x < span.end; ++x) {
                const int column = job.columns[x];
                row.compare(job.main, column, y, job.left + column - job.minDisp - (count - 1),
                            job.costs.at(x, y), count);
            }
        }
    });
    return Status::ok;
}

}  // namespace

Status matchCosts(QcvParallelPool* pool, const CostInput& in, CostKind kind, int minDisp, const Region& work,
                  const CostVolume<uint8_t>& costs) {
    const int left = std::max(minDisp + costs.dispCount - 1, 0), right = std::max(-minDisp, 0);
    const int realLeft = std::min(left, in.placement.left);
    const int realRight = std::min(right, in.aux.width - in.placement.right);

    Features main, aux;
    TOV_TRY(describe(pool, in.main, {in.main.width, work.height, in.spans, nullptr, in.rows}, kind, main));
    const Plane<const uint8_t> candidates = in.aux.window(
        in.placement.left - realLeft, in.placement.top, realLeft + in.main.width + realRight, in.main.height);
    TOV_TRY(
        describe(pool, candidates, {candidates.width, work.height, nullptr, nullptr, in.rows}, kind, aux));

    const Job job{main,     aux,     in.columns, work, costs, left, left + in.main.width + right,
                  realLeft, minDisp, in.mirrored};
    switch (kind) {
        case CostKind::census:
            return fillCosts<3, false>(pool, job);
        case CostKind::dualCensus:
        case CostKind::signCensus:
            return fillCosts<8, false>(pool, job);
        case CostKind::gradient:
            return fillCosts<0, true>(pool, job);
        case CostKind::gradientCensus:
            return fillCosts<3, true>(pool, job);
    }
    return Status::invalid;
}

}  // namespace tov
