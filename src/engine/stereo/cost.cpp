/*
 * Compares pixels of the main view with their candidates in the auxiliary one and writes a byte of
 * cost for each disparity. CostRows::describe must come first: it cuts the auxiliary view to the
 * reachable columns, turns both views into census codes, clipped gradients or both, and picks the
 * row routine for the kind. From then on a row's costs need just those shared features and a
 * scratch buffer of the caller's, so rows can be found in any order and on several threads.
 * costVolume does so in bands to fill a volume; matchCostFullDriver chooses its instance at run
 * time.
 */
#include "engine/stereo/cost.h"

#include <algorithm>
#include <bit>

#include "base/buf.h"
#include "engine/postproc/census.h"
#include "engine/postproc/gradient.h"
#include "engine/stereo/lanes.h"
#include "imgproc/parallel/bands.h"
#include "mat/image_mat.h"

namespace tov {
namespace {

constexpr int codeCount(CostKind kind) {
    if (kind == CostKind::gradient) return 0;
    return kind == CostKind::dualCensus || kind == CostKind::signCensus ? 2 : 1;
}
constexpr bool hasIntensity(CostKind kind) {
    return kind == CostKind::gradient || kind == CostKind::gradientCensus;
}

/// A view, and the rows of it that have features: one row for each entry of the region's row list.
struct View {
    Plane<const uint8_t> image;
    Region region;

    /// The working region may reach beyond the frame's spans by a pixel; nothing is written there.
    template <class T>
    bool make(Buf<T>& memory, Plane<T>& plane) const {
        const int64_t pixels = int64_t{region.width} * region.height;
        // With spans, the pixels that stay unwritten must still have a defined value when a cost
        // reads them. Without spans the clearing is saved.
        memory = region.rowSpans ? Buf<T>::zeroed(pixels) : Buf<T>::alloc(pixels);
        plane = memory.plane(region.width, region.height);
        return static_cast<bool>(memory);
    }
};

Status findCodes(QcvParallelPool* pool, const View& view, CostKind kind, Features& f) {
    for (int i = 0; i < codeCount(kind); ++i)
        if (!view.make(f.codeMemory[i], f.codes[i])) return Status::noMemory;

    // How far the window reaches from its centre: 9 x 7 needs 4 rows and 3 columns on either side,
    // 5 x 5 needs 2 and 2.
    const int rows = kind == CostKind::dualCensus ? 4 : 2, columns = kind == CostKind::dualCensus ? 3 : 2;
    const Plane<const uint8_t>& p = view.image;
    ImageMat image, padded;
    matWrapData(image, const_cast<uint8_t*>(p.data), p.width, p.height, static_cast<int>(p.pitch), kU8);
    TOV_TRY(matCopyMakeBorder(image, padded, rows, rows, columns, columns, kBorderReflect101));
    // A plane of the view's own size inside the padded one: reads beyond its edges meet the
    // mirrored border instead of foreign memory.
    const auto inner = [&](auto plane) { return plane.window(columns, rows, p.width, p.height); };
    const Plane<const uint8_t> src = inner(padded.plane<const uint8_t>());
    if (kind == CostKind::dualCensus) {
        censusTransformDualMT(pool, src, f.codes[0], f.codes[1], view.region);
    } else if (kind == CostKind::signCensus) {
        ImageMat gradient, mean;
        if (!matTryCreate(gradient, padded.rows, padded.cols, kS16) ||
            !matTryCreate(mean, padded.rows, padded.cols, kS16))
            return Status::noMemory;
        // Both steps run over the padded picture, border included, so that the census finds
        // gradients and means for neighbours outside the view too. The mean is taken of the
        // gradient, which has to be complete by then.
        sobelXMT(pool, padded.plane(), gradient.plane<int16_t>());
        TOV_TRY(boxMeanS16MT(pool, gradient.plane<int16_t>(), mean.plane<int16_t>(), 2));
        censusGradientSignMT(pool, src, inner(gradient.plane<const int16_t>()),
                             inner(mean.plane<const int16_t>()), f.codes[0], f.codes[1], view.region);
    } else {
        censusTransformMT(pool, src, f.codes[0], view.region);
    }
    return Status::ok;
}

Status censusPairFull(QcvParallelPool* pool, const View (&views)[2], CostKind kind, Features (&features)[2]) {
    for (int i = 0; i < 2; ++i) TOV_TRY(findCodes(pool, views[i], kind, features[i]));
    return Status::ok;
}
/// The main view's region has spans.
constexpr auto& censusPairSpans = censusPairFull;

Status describePair(QcvParallelPool* pool, const View (&views)[2], CostKind kind, Features (&features)[2]) {
    // Kinds without an intensity skip this loop, and the plain gradient returns before the codes.
    // The planes left out stay empty, so the row routine chosen in describe() must not read them.
    for (int i = 0; i < 2 && hasIntensity(kind); ++i) {
        Features& f = features[i];
        if (!views[i].make(f.intensityMemory, f.intensity)) return Status::noMemory;
        sobelClipPrefilterMT(pool, views[i].image, f.intensity, views[i].region);
    }
    if (codeCount(kind) == 0) return Status::ok;
    return (views[0].region.rowSpans ? censusPairSpans : censusPairFull)(pool, views, kind, features);
}

/// Counts the set bits of every byte, of several vectors together: up to 8 at a time.
#ifdef __aarch64__
template <class V>
class BitCount {
  public:
    void add(V x) {
        uint8_t bytes[sizeof x];
        store(bytes, x);
        for (uint8_t& b : bytes) b = static_cast<uint8_t>(std::popcount(b));  // one instruction for all
        sum_ += load<V>(bytes);
    }
    V get() const { return sum_; }

  private:
    V sum_{};
};
#else
// Each byte is first reduced to two counts, one in either half: 0xFF becomes 0xAA and then 0x44.
// Three vectors fit into a half, 3 * 4 = 12, but a fourth could make 16 and spill over. The byte
// sums have room for the 8 vectors allowed, which come to 64 at most.
template <class V>
class BitCount {
  public:
    [[gnu::always_inline]] void add(V x) {
        x -= right(x, 1) & 0x55;
        x = (x & 0x33) + (right(x, 2) & 0x33);  // half a byte each, at most 4
        // True for the 1st, 4th and 7th vector, so the halves hold three at most. The first flush
        // adds zeros.
        if (++count_ % 3 == 1) flush();
        halves_ += x;
    }
    [[gnu::always_inline]] V get() {
        flush();
        return sum_;
    }

  private:
    /// Before a half could overflow.
    [[gnu::always_inline]] void flush() {
        sum_ += (halves_ & 0x0F) + (right(halves_, 4) & 0x0F);
        halves_ = V{};
    }
    /// Bytes can't be shifted; what crosses over from the neighbour is masked away.
    static V right(V v, int by) {
        if constexpr (sizeof(V) == 1) {
            return v >> by;
        } else {
            using Wide = Vec<uint16_t, sizeof(V) / 2>;
            return reinterpret_cast<V>(reinterpret_cast<Wide>(v) >> by);
        }
    }

    V sum_{}, halves_{};
    int count_ = 0;
};
#endif

/// One row of the auxiliary view, its codes split into planes of bytes and its columns continued as far as
/// disparities reach.
template <int Bytes, bool Intensity>
class CandidateRow {
  public:
    static constexpr int kPlanes = Bytes + Intensity;

    CandidateRow(uint8_t* memory, int width) : memory_(memory), width_(width) {}

    // The planes follow one another in the scratch memory, rowSize() bytes each. Splitting the
    // codes puts the same byte of neighbouring candidates side by side, so compare() can load a
    // vector of candidates at once. The sides are completed last because they are copied from the
    // real columns.
    void fill(const Features& f, int y, const Candidates& candidates, bool mirrored) {
        const int real = candidates.image.width;
        for (int b = 0; b < Bytes; ++b) {
            uint8_t* const to = plane(b) + candidates.offset();
            for (int x = 0; x < real; ++x) to[x] = codeByte(f, x, y, b);
        }
        if constexpr (Intensity) std::copy_n(f.intensity.row(y), real, plane(Bytes) + candidates.offset());
        for (int i = 0; i < kPlanes; ++i) candidates.continueRow(plane(i), mirrored);
    }

    /// The costs of one main pixel with the candidates from column `first` on.
    void compare(const Features& main, int x, int y, int first, uint8_t* costs, int count) const {
        uint8_t own[kPlanes];
        for (int b = 0; b < Bytes; ++b) own[b] = codeByte(main, x, y, b);
        if constexpr (Intensity) own[Bytes] = main.intensity.at(x, y);
        forLanes(count, [&](auto v, int i) {
            using V = decltype(v);
            BitCount<V> bits;
            for (int b = 0; b < Bytes; ++b) bits.add(load<V>(plane(b) + first + i) ^ own[b]);
            V cost = bits.get();
            if constexpr (Intensity) {
                // Larger minus smaller can't wrap around in unsigned bytes. With 24 differing bits
                // and a gradient difference of 62 the cost is 24 * 4 + 62 = 158, which still fits
                // a byte. Without code bytes the bit count is 0 and the difference alone remains.
                const V other = load<V>(plane(Bytes) + first + i), mine = splat<V>(own[Bytes]);
                cost = cost * 4 + (vmax(other, mine) - vmin(other, mine));
            }
            store(costs + i, cost);
        });
    }

  private:
    static constexpr int kBytesPerCode = Bytes == 8 ? 4 : 3;

    // The shift drops the unused bit 0. With four bytes to a code, byte 5 is bits 9 to 16 of the
    // second code; with three, bytes 0 to 2 are bits 1 to 24 of the first.
    static uint8_t codeByte(const Features& f, int x, int y, int b) {
        return static_cast<uint8_t>(f.codes[b / kBytesPerCode].at(x, y) >> (1 + b % kBytesPerCode * 8));
    }
    uint8_t* plane(int i) const { return memory_ + static_cast<ptrdiff_t>(i) * width_; }

    uint8_t* memory_;
    int width_;
};

}  // namespace

// A candidate lies as many columns to the left as its disparity, so the largest disparity sets the
// reach to the left and a negative minimum the reach to the right. With minDisp -16 and 64
// disparities these are 47 and 16; if the view has 20 columns before the frame, realLeft is 20 and
// offset() 27. `placement` must lie inside the view, or the window would not.
Candidates::Candidates(Plane<const uint8_t> aux, const __tag_rect& placement, int minDisp, int dispCount)
    : left(std::max(minDisp + dispCount - 1, 0)),
      right(std::max(-minDisp, 0)),
      realLeft(std::min(left, placement.left)),
      frameWidth_(placement.right - placement.left) {
    const int realRight = std::min(right, aux.width - placement.right);
    image = aux.window(placement.left - realLeft, placement.top, realLeft + frameWidth_ + realRight,
                       placement.bottom - placement.top);
}

// The real columns must already be in place at offset(). Nothing else is read, so the two sides
// can be filled in either order. Mirroring doesn't repeat the edge: the place before the first
// real column gets the value of the second.
void Candidates::continueRow(uint8_t* row, bool mirrored) const {
    const int real = image.width;
    const uint8_t* const first = row + offset();
    const auto fill = [&](int begin, int end) {
        for (int x = begin; x < end; ++x) {
            row[x] = mirrored ? first[borderInterpolate(x - offset(), real, kBorderReflect101)] : uint8_t{0};
        }
    };
    fill(0, offset());
    fill(offset() + real, rowSize());
}

// The candidate of column c for disparity d is at left + c - d, so the costs of a pixel run from
// the largest disparity down to minDisp_. With minDisp_ -16 and 64 disparities `left` is 47 and
// `first` 0: column 0 reads places 0 to 63, which are disparities 47 to -16. `costs` begins with
// the pixel at columns.begin, not with the row's first.
template <int bytes, bool intensity>
void CostRows::findRow(const CostRows& rows, int y, Range columns, uint8_t* scratch, uint8_t* costs) {
    CandidateRow<bytes, intensity> row(scratch, rows.candidates_.rowSize());
    row.fill(rows.views_[1], y, rows.candidates_, rows.mirrored_);
    const int count = rows.dispCount_, first = rows.candidates_.left - rows.minDisp_ - (count - 1);
    for (int x = columns.begin; x < columns.end; ++x, costs += count) {
        // The features have working rows but frame columns, so x goes through the table and y
        // doesn't.
        const int column = rows.columns_[x];
        row.compare(rows.views_[0], column, y, first + column, costs, count);
    }
}

Status CostRows::describe(QcvParallelPool* pool, const CostInput& in, CostKind kind, int minDisp,
                          int dispCount, const Region& work) {
    if (!isCostKind(static_cast<int>(kind))) return Status::invalid;
    candidates_ = {in.aux, in.placement, minDisp, dispCount};
    columns_ = in.columns;
    minDisp_ = minDisp;
    dispCount_ = dispCount;
    mirrored_ = in.mirrored;
    // The codes' unused bits are left out.
    if (codeCount(kind) == 0)
        use<0, true>();
    else if (codeCount(kind) == 2)
        use<8, false>();
    else
        hasIntensity(kind) ? use<3, true>() : use<3, false>();

    const Plane<const uint8_t>& aux = candidates_.image;
    // Both views are described for the same list of frame rows, and the auxiliary one is already
    // cut to the frame's height, so row y means the same in both. It gets no spans, since a valid
    // main pixel may have candidates outside them.
    return describePair(pool,
                        {{in.main, {in.main.width, work.height, in.spans, nullptr, in.rows}},
                         {aux, {aux.width, work.height, nullptr, nullptr, in.rows}}},
                        kind, views_);
}

template <CostKind kind>
Status costVolume(QcvParallelPool* pool, const CostInput& in, int minDisp, const Region& work,
                  const CostVolume<uint8_t>& costs) {
    CostRows rows;
    TOV_TRY(rows.describe(pool, in, kind, minDisp, costs.dispCount, work));
    constexpr int kBands = 8;
    // One scratch area for each band: find() overwrites it with every row, so bands that run at
    // once can't share it.
    const Buf<uint8_t> memory = Buf<uint8_t>::alloc(kBands * rows.scratchSize());
    if (!memory) return Status::noMemory;
    forBands(pool, work.height, bands(kBands), [&](int first, int end, int band) {
        for (int y = first; y < end; ++y) {
            // Costs outside the span are not written and keep what the volume held before.
            const Range span = work.span(y);
            if (!span.empty())
                rows.find(y, span, memory.data() + band * rows.scratchSize(), costs.at(span.begin, y));
        }
    });
    return Status::ok;
}

// Turns the kind into a template argument; a value without a case ends as invalid. A new kind
// needs its case here and must also pass isCostKind(), or describe() refuses it.
Status matchCostFullDriver(QcvParallelPool* pool, const CostInput& in, CostKind kind, int minDisp,
                           const Region& work, const CostVolume<uint8_t>& costs) {
    switch (kind) {
        case CostKind::census:
            return censusCostVolumeMT(pool, in, minDisp, work, costs);
        case CostKind::dualCensus:
            return censusDualCostVolumeMT(pool, in, minDisp, work, costs);
        case CostKind::gradient:
            return adCostVolumeMT(pool, in, minDisp, work, costs);
        case CostKind::gradientCensus:
            return adCensusCostVolumeMT(pool, in, minDisp, work, costs);
        case CostKind::signCensus:
            return costVolume<CostKind::signCensus>(pool, in, minDisp, work, costs);
    }
    return Status::invalid;
}

}  // namespace tov
