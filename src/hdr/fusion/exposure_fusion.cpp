/*
 * Mixes three weighted exposures into one picture. ExposureRules tells FusionPyramid how to halve,
 * double and mix its levels, and `fuse` loads the sources, runs it and leaves the result in the
 * first image of the finest level. From there it is copied with its extra bits, squeezed to 8
 * bits, or passed through a contrast table. The C functions at the end check their arguments,
 * choose the number of levels and wrap raw pointers in planes.
 */
#include "hdr/fusion/exposure_fusion.h"

#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/fusion/adaptive_tone.h"
#include "hdr/fusion/pyramid.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

/// `wide` planes have four more bits and are rounded, though not everywhere to the nearest.
template <bool wide>
struct Rounding {
    // Wide sums get half the divisor for shifts of 2 and 3, but 2 instead of 8 for a shift of 4.
    // Narrow sums are cut off.
    static constexpr int border(int shift) { return !wide ? 0 : shift == 3 ? 4 : 2; }
    static constexpr int down = wide ? 1 : 0, both = wide ? 2 : 0;
};

/// The two or three samples around every second one. At an end without a neighbour two count equally.
struct Taps {
    int before, at, after;
    bool pair;

    // `i` counts coarse samples, and `at` is the fine one beneath. With 5 samples, i = 2 has no
    // neighbour at 5 and pairs 3 with 4; with 6 it uses 3, 4 and 5. A single sample is paired with
    // itself.
    Taps(int i, int size) : before(2 * i - 1), at(2 * i), after(2 * i + 1), pair(i == 0 || after >= size) {
        if (i == 0) before = std::min(1, size - 1);
        if (after >= size) after = before;
        if (pair) after = before;
    }
};

// Weights of 1, 2, 1 are applied down the columns first, then along the row. `columns` needs room
// for a whole fine row. Sums stay undivided until the end, so there is one rounding for both
// directions. With sources of up to 16 * 255 a column sum reaches 16320, which fits the int16_t
// spare row of the pyramid.
template <class R, class T, class Column>
void reduceRow(Plane<const T> src, int y, Column* columns, T* out, int width) {
    const Taps rows(y, src.height);
    const T *const above = src.row(rows.before), *const middle = src.row(rows.at),
                   *const below = src.row(rows.after);
    if (rows.pair) {
        for (int x = 0; x < src.width; ++x) columns[x] = static_cast<Column>(above[x] + middle[x]);
    } else {
        for (int x = 0; x < src.width; ++x)
            columns[x] = static_cast<Column>(above[x] + 2 * middle[x] + below[x]);
    }
    // A pair sums to a weight of 2 and three taps to 4, so the total shift is 2 in a corner, 3
    // along an edge and 4 inside.
    const int rowShift = rows.pair ? 1 : 2;
    const auto border = [&](int x) {
        const Taps t(x, src.width);
        const int shift = rowShift + (t.pair ? 1 : 2);
        const int sum = t.pair ? columns[t.before] + columns[t.at]
                               : columns[t.before] + 2 * columns[t.at] + columns[t.after];
        out[x] = static_cast<T>((sum + R::border(shift)) >> shift);
    };
    const int shift = rowShift + 2, round = R::border(shift);
    // Inner columns have both neighbours, since the fine row has at least 2 * width - 1 samples,
    // so they need no Taps.
    for (int x = 1; x < width - 1; ++x)
        out[x] =
            static_cast<T>((columns[2 * x - 1] + 2 * columns[2 * x] + columns[2 * x + 1] + round) >> shift);
    border(0);
    if (width > 1) border(width - 1);
}

// Even rows and columns lie on coarse samples and copy them or average along one direction; odd
// rows and columns average two or four neighbours. The source must be half as large, rounded up.
// Averages along a row that lies on a coarse one are cut off even for wide planes, while those
// between rows are rounded there.
template <class R, class T>
void expandRow(Plane<const T> src, int y, int width, T* __restrict out) {
    const T* const upper = src.row(y / 2);
    const T* const lower = src.row(std::min(y / 2 + 1, src.height - 1));
    // Below the last row that lies on a coarse one nothing follows.
    const bool between = y % 2 && y / 2 + 1 < src.height;
    const int pairs = width / 2;
    const auto put = [=](int x, int next) {
        if (between) {
            out[2 * x] = static_cast<T>((upper[x] + lower[x] + R::down) >> 1);
            out[2 * x + 1] = static_cast<T>((upper[x] + upper[next] + lower[x] + lower[next] + R::both) >> 2);
        } else {
            out[2 * x] = upper[x];
            out[2 * x + 1] = static_cast<T>((upper[x] + upper[next]) >> 1);
        }
    };
    for (int x = 0; x < pairs - 1; ++x) put(x, x + 1);
    // The last pair may have no coarse sample to its right, so its own is used twice.
    if (pairs > 0) put(pairs - 1, std::min(pairs, src.width - 1));
    if (width % 2) {
        const int x = width / 2;
        // An odd width ends on a coarse column, which the loop over pairs has not reached.
        out[width - 1] = between ? static_cast<T>((upper[x] + lower[x] + R::down) >> 1) : upper[x];
    } else {
        out[width - 1] = out[width - 2];
    }
}

/// Sources are kept as they are, or with four more bits.
template <bool wide>
struct ExposureRules {
    using R = Rounding<wide>;
    static constexpr size_t kPictures = 3;

    // Rounding up gives every even fine index its coarse sample: 5 becomes 3, for 0, 2 and 4.
    static int halved(int side, int, int) { return (side + 1) / 2; }
    static void halveRow(Plane<int16_t> fine, int y, int16_t* spare, Plane<int16_t> coarse) {
        reduceRow<R, int16_t>(fine, y, spare, coarse.row(y), coarse.width);
    }
    static void doubleRow(Plane<int16_t> coarse, int y, int width, int, int16_t* out) {
        expandRow<R, int16_t>(coarse, y, width, out);
    }
    static int detail(int d) { return wide ? d : clampTo(d, -128, 127); }
    // Narrow results are clamped, which the lookup in the 256-entry contrast table relies on. Wide
    // ones keep their overshoot for `squeeze` or adaptTone to deal with.
    static int rebuilt(int v) { return wide ? static_cast<int16_t>(v) : clampTo(v, 0, 255); }
    static int mixed(int sum, int weights, int last) {
        // Adds half before dividing and cuts towards 0: a sum of 700 over weights of 200 gives
        // 1600 / 400 = 4, while -700 gives -3. Without any weight `last` is returned unchanged.
        const double top = weights ? 2.0 * sum + weights : last, bottom = weights ? 2.0 * weights : 1;
        return static_cast<int>(top / bottom);
    }
};

// The caller owns the pyramid because the result stays inside it. All three exposures must be as
// large as the first, whose size sets up the levels.
template <bool wide>
Status fuse(QcvParallelPool* pool, const Exposures& exposures, int levels,
            FusionPyramid<ExposureRules<wide>>& pyramid) {
    const Plane<const uint8_t> first = exposures[0].pixels;
    TOV_TRY(pyramid.create(pool, first.width, first.height, levels));
    constexpr int factor = wide ? 16 : 1;
    for (size_t i = 0; i < 3; ++i) {
        // Pixels and weights get the same factor. It cancels out of the weights when a mean is
        // taken, but leaves the pixels with four more bits.
        mapPixels(pool, pyramid.finest().image[i], exposures[i].pixels, [](int v) { return factor * v; });
        mapPixels(pool, pyramid.finest().weight[i], exposures[i].weight, [](int v) { return factor * v; });
    }
    pyramid.fuse();
    return Status::ok;
}

/// Squeezes what lies outside 0 to 255 until at most 1 % of the pixels are cut off at either end.
void squeeze(QcvParallelPool* pool, Plane<const int16_t> mixture, Plane<uint8_t> out) {
    constexpr int kZero = 2048;  // of -2048 to 2048
    std::array<int32_t, 2 * kZero + 1> histogram{};
    const auto round = [](int v) { return (v + 8) >> 4; };
    for (int y = 0; y < mixture.height; ++y)
        for (int x = 0; x < mixture.width; ++x)
            ++histogram[static_cast<size_t>(round(mixture.row(y)[x]) + kZero)];
    const int64_t few = int64_t{mixture.width} * mixture.height / 100;
    // Walks from one end of the histogram towards level 0 and stops where more than 1 % of the
    // pixels have been met. If that does not happen before level 0, the answer is 0.
    const auto cut = [&](int from, int step) {
        int64_t sum = 0;
        for (int v = from; v != kZero; v += step)
            if ((sum += histogram[static_cast<size_t>(v)]) > few) return v - kZero;
        return 0;
    };
    // The range includes at least 0 to 255, so a picture without overshoot is merely rounded, and
    // the divisor is 255 or more. From -20 to 280, level 130 becomes 150 * 255 / 300 = 127.
    const int low = std::min(cut(0, 1), 0), high = std::max(cut(2 * kZero, -1), 255);
    mapPixels(pool, out, mixture, [=](int16_t v) { return clampU8((round(v) - low) * 255 / (high - low)); });
}

}  // namespace

// Counts halvings, rounded up, until one pixel is left: 5, 3, 2, 1 makes 3 levels.
int levelsToPixel(int side) {
    int levels = 0;
    for (; side > 1; side = (side + 1) / 2) ++levels;
    return levels;
}

// Keeps the four extra bits and whatever overshoots 0 to 4080, as adaptTone expects. The overload
// for 8 bits squeezes the same result instead.
Status fuseExposures(QcvParallelPool* pool, const Exposures& exposures, Plane<int16_t> mixture, int levels) {
    FusionPyramid<ExposureRules<true>> pyramid;
    TOV_TRY(fuse(pool, exposures, levels, pyramid));
    mapPixels(pool, mixture, pyramid.finest().image[0], [](int16_t v) { return v; });
    return Status::ok;
}

Status fuseExposures(QcvParallelPool* pool, const Exposures& exposures, Plane<uint8_t> mixture, int levels) {
    FusionPyramid<ExposureRules<true>> pyramid;
    TOV_TRY(fuse(pool, exposures, levels, pyramid));
    squeeze(pool, pyramid.finest().image[0], mixture);
    return Status::ok;
}

// Mixes each pixel by itself, without a pyramid, so neighbours have no influence and no planes are
// allocated.
void meanOfExposures(QcvParallelPool* pool, const Exposures& e, Plane<uint8_t> mixture) {
    forEachRow(pool, mixture.height, [&](int y) {
        uint8_t* const out = mixture.row(y);
        for (int x = 0; x < mixture.width; ++x) {
            int sum = 0, weights = 0;
            for (const WeightedPlane& p : e) {
                sum += p.pixels.row(y)[x] * p.weight.row(y)[x];
                weights += p.weight.row(y)[x];
            }
            out[x] = static_cast<uint8_t>(weightedMean(sum, weights, e[2].pixels.row(y)[x]));
        }
    });
}

const std::array<uint8_t, 256>& fusionContrastTable() {
    static const auto table = [] {
        std::array<uint8_t, 256> t{};
        for (int i = 0; i < 256; ++i) {
            // Pulls dark and bright levels towards the middle by up to 16: 64 becomes 80 and 192
            // becomes 176, while 0, 128 and 255 stay.
            const int towards = i < 128 ? (64 - std::abs(i - 64)) / 4 : -((64 - std::abs(i - 192)) / 4);
            t[static_cast<size_t>(i)] = static_cast<uint8_t>(i + towards);
        }
        return t;
    }();
    return table;
}

namespace {

template <bool wide, class T>
void reduce(const T* src, int srcPitch, int width, int height, T* dst, int dstPitch) {
    // Missing or empty planes leave the target untouched, as does a failed allocation below. The
    // column sums are int32_t because callers may pass samples of the full 16-bit range, four of
    // which overflow int16_t.
    if (!src || !dst || width < 1 || height < 1) return;
    const auto columns = Buf<int32_t>::alloc(width);
    if (!columns) return;
    const Plane<const T> in = planeOf(src, width, height, srcPitch);
    const Plane<T> out = planeOf(dst, (width + 1) / 2, (height + 1) / 2, dstPitch);
    for (int y = 0; y < out.height; ++y)
        reduceRow<Rounding<wide>, T>(in, y, columns.data(), out.row(y), out.width);
}

template <bool wide, class T>
T* expand(T* dst, int dstPitch, int width, int height, const T* src, int srcPitch) {
    if (!src || !dst || width < 1 || height < 1) return dst;
    // The source size is not passed in but derived from the target: half of it, rounded up. The
    // caller's source must have that many samples.
    const Plane<const T> in = planeOf(src, (width + 1) / 2, (height + 1) / 2, srcPitch);
    const Plane<T> out = planeOf(dst, width, height, dstPitch);
    for (int y = 0; y < height; ++y) expandRow<Rounding<wide>, T>(in, y, width, out.row(y));
    return dst;
}

// The six planes share one size and pitch. Their order matters: the third exposure is also what
// the masked tone is matched to.
struct Sources {
    const uint8_t *i1, *i2, *i3, *w1, *w2, *w3;

    bool complete(int width, int height, int pitch) const {
        return i1 && i2 && i3 && w1 && w2 && w3 && width > 0 && height > 0 && pitch >= width;
    }
    Exposures planes(int width, int height, int pitch) const {
        const auto plane = [=](const uint8_t* p) { return planeOf(p, width, height, pitch); };
        return {{{plane(i1), plane(w1)}, {plane(i2), plane(w2)}, {plane(i3), plane(w3)}}};
    }
};

// The number of binary digits, at least 1. For powers of two this is one more than levelsToPixel:
// 8 gives 4 instead of 3.
int bitsOf(int v) {
    int bits = 0;
    for (; v > 0; v /= 2) ++bits;
    return std::max(bits, 1);
}

}  // namespace
}  // namespace tov

using namespace tov;

void Reduce_2D(const uint8_t* src, int32_t srcPitch, int32_t srcWidth, int32_t srcHeight, uint8_t* dst,
               int32_t dstPitch) {
    reduce<false>(src, srcPitch, srcWidth, srcHeight, dst, dstPitch);
}
void Reduce_2D_MInt16(const int16_t* src, int32_t srcPitch, int32_t srcWidth, int32_t srcHeight, int16_t* dst,
                      int32_t dstPitch) {
    reduce<true>(src, srcPitch, srcWidth, srcHeight, dst, dstPitch);
}
uint8_t* Expand_2D(uint8_t* dst, int32_t dstPitch, int32_t dstWidth, int32_t dstHeight, const uint8_t* src,
                   int32_t srcPitch) {
    return expand<false>(dst, dstPitch, dstWidth, dstHeight, src, srcPitch);
}
int16_t* Expand_2D_MInt16(int16_t* dst, int32_t dstPitch, int32_t dstWidth, int32_t dstHeight,
                          const int16_t* src, int32_t srcPitch) {
    return expand<true>(dst, dstPitch, dstWidth, dstHeight, src, srcPitch);
}

void KME_MultiResolutionFusion(PlatMemHandle memory, const uint8_t* i1, const uint8_t* i2, const uint8_t* i3,
                               uint8_t* out, int32_t width, int32_t height, int32_t pitch, const uint8_t* w1,
                               const uint8_t* w2, const uint8_t* w3, int32_t, int32_t mode,
                               int32_t contrast) {
    // Declared before all buffers, so it is destroyed after them.
    const WorkMemory callers(memory);
    const Sources sources = {i1, i2, i3, w1, w2, w3};
    if (!out || !sources.complete(width, height, pitch)) return;
    const Exposures exposures = sources.planes(width, height, pitch);
    const Plane<uint8_t> mixture = planeOf(out, width, height, pitch);
    if (mode == 1) return meanOfExposures(nullptr, exposures, mixture);
    FusionPyramid<ExposureRules<false>> pyramid;
    if (fuse(nullptr, exposures, bitsOf(std::max(width, height)), pyramid) != Status::ok) return;
    // Mode 0 with a contrast other than 0 adds the table; mode 1 has already returned with the
    // plain mean, and other modes keep the fused levels.
    const bool curved = mode == 0 && contrast;
    mapPixels(nullptr, mixture, pyramid.finest().image[0], [=](int16_t v) {
        return curved ? fusionContrastTable()[static_cast<size_t>(v)] : static_cast<uint8_t>(v);
    });
}

void MultiResolutionFusion_MInt16(PlatMemHandle memory, const uint8_t* i1, const uint8_t* i2,
                                  const uint8_t* i3, uint8_t* out, int32_t width, int32_t height,
                                  int32_t pitch, const uint8_t* w1, const uint8_t* w2, const uint8_t* w3,
                                  int32_t, int32_t levelDrop) {
    const WorkMemory callers(memory);
    const Sources sources = {i1, i2, i3, w1, w2, w3};
    if (!out || !sources.complete(width, height, pitch)) return;
    int levels = levelsToPixel(std::max(width, height));
    // A drop of 1 means a single level, not one fewer. Larger drops are subtracted: 1000 pixels
    // have 10 levels, and a drop of 3 leaves 7.
    if (levelDrop == 1) levels = 1;
    if (levelDrop > 1) levels -= levelDrop;
    (void)fuseExposures(nullptr, sources.planes(width, height, pitch), planeOf(out, width, height, pitch),
                        levels);
}

void MultiResolutionFusion_MInt16_SHORT(PlatMemHandle memory, const uint8_t* i1, const uint8_t* i2,
                                        const uint8_t* i3, uint16_t* out, int32_t outPitch, int32_t width,
                                        int32_t height, int32_t inPitch, const uint8_t* w1, const uint8_t* w2,
                                        const uint8_t* w3, int32_t, int32_t mode, int32_t, int32_t,
                                        const int32_t* params, int32_t, const uint8_t* mask) {
    const WorkMemory callers(memory);
    const Sources sources = {i1, i2, i3, w1, w2, w3};
    if (!out || !sources.complete(width, height, inPitch)) return;
    int levels = mode == 1 ? 1 : levelsToPixel(std::max(width, height));
    if (mode == 2) {  // down to 7 to 12 pixels
        levels = 1;
        // A longer side of 100 goes through 50, 25 and 13 to 7, which makes 5 levels.
        for (int side = std::max(width, height); side > 12; side = (side + 1) / 2) ++levels;
    }
    // The fused picture needs its own buffer because its values are signed and may overshoot,
    // while `out` receives finished levels from 0 to 4095.
    const auto fused = Buf<int16_t>::alloc(int64_t{width} * height);
    const Exposures exposures = sources.planes(width, height, inPitch);
    if (!fused || fuseExposures(nullptr, exposures, fused.plane(width, height), levels) != Status::ok) return;
    AdaptiveTone tone;
    // Entries 7 to 10 are shadow, midtone, highlight and contrast, so `params` must have at least
    // 11. The assignment replaces the whole struct, mask included, and therefore has to come
    // before the mask is set.
    if (params) tone = {params[7], params[8], params[9], params[10]};
    if (mask) {
        // Mask rows follow each other without padding, whatever the pitch of the sources. Where
        // the mask is set, the third exposure provides the brightness to match.
        tone.mask = planeOf(mask, width, height, width);
        tone.masked = exposures[2].pixels;
    }
    adaptTone(nullptr, fused.plane(width, height), tone, {out, width, height, outPitch});
}
