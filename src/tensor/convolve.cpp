/*
 * Computes a convolution as a matrix product: a row of weights for each output map, times a matrix
 * with a row of pixels for each pair of input map and tap. convolve() hands fused one-map groups
 * with several taps to convolveEach() and runs the other cases group by group. Within a group,
 * windows of several taps over outputs at least a vector wide read their pixels in place from a
 * bordered copy, band by band. The rest, single taps and narrow outputs, get their pixel matrix
 * block by block from Columns.
 */
#include "tensor/convolve.h"

#include "base/numeric.h"
#include "tensor/bordered.h"
#include "tensor/depthwise.h"
#include "tensor/tiles.h"

namespace tov {
namespace {

/// The matrix whose row (map, tap) holds the pixels that this tap sees, one for each pixel of an output row
/// or, where rows join up, of the whole output.
class Columns {
  public:
    Columns(Maps<const float> in, const Window& window, int outWidth, int outHeight, int y)
        : in_(in), window_(window), outWidth_(outWidth), y_(y) {
        // The input can serve as the matrix only if output pixel n is float n of the plane,
        // counted from row y. It must be packed because a block may run on from one row into the
        // next.
        asItIs_ = window.taps() == 1 && window.strideY == 1 && window.strideX == 1 && window.top == 0 &&
                  window.left == 0 && outWidth == in.width && outHeight <= in.height && in.packed();
    }

    Rows operator()(int k, int depth, int n, int width, float* buffer) const {
        const int whole = (width + kLanes - 1) / kLanes * kLanes;
        if (asItIs_) {
            const float* const data =
                in_.data + k * in_.planePitch + static_cast<ptrdiff_t>(y_) * outWidth_ + n;
            // The product reads whole vectors, so other widths are copied and padded: at width 13
            // with 8 lanes, `whole` is 16 and three zeros follow the pixels.
            if (whole == width) return {data, in_.planePitch};
            for (int i = 0; i < depth; ++i) {
                std::copy_n(data + i * in_.planePitch, width, buffer + i * kBlockColumns);
            }
        } else {
            gather(k, depth, n, width, buffer);
        }
        for (int i = 0; i < depth && whole > width; ++i) {
            std::fill(buffer + i * kBlockColumns + width, buffer + i * kBlockColumns + whole, 0.0f);
        }
        return {buffer, kBlockColumns};
    }

  private:
    void gather(int k, int depth, int n, int width, float* buffer) const {
        const int firstX = n % outWidth_, firstY = y_ + n / outWidth_;
        // Matrix rows run through taps first, then maps. For a 3 x 3 window, k = 14 is map 1,
        // window row 1, column 2; a block may start at any such place, as depth is cut without
        // regard to maps.
        int c = k / window_.taps(), j = k % window_.taps() / window_.width, i = k % window_.width;
        for (const float* const end = buffer + depth * kBlockColumns; buffer < end; buffer += kBlockColumns) {
            const int down = j * window_.dilationY - window_.top;
            const int across = i * window_.dilationX - window_.left;
            int x = firstX, y = firstY, run = 0;
            // Output rows are joined in the matrix, but their pixels aren't neighbours in the
            // input, so each run stops at a row's end. With outWidth 5, n = 3 and width 10, the
            // runs are 2, 5 and 3.
            for (int done = 0; done < width; done += run, x = 0, ++y) {
                run = std::min(width - done, outWidth_ - x);
                gatherRow(in_.part(c, 1), window_, x * window_.strideX + across, y * window_.strideY + down,
                          window_.strideX, run, buffer + done);
            }
            if (++i == window_.width) i = 0, ++j;
            if (j == window_.height) j = 0, ++c;
        }
    }

    Maps<const float> in_;
    const Window& window_;
    int outWidth_, y_;
    bool asItIs_;
};

/// Copies what the taps see for some output pixels at a time, and multiplies. Small maps fill tiles only when
/// their rows are joined.
template <Rounding R>
void convolveJoined(Maps<const float> in, const Window& window, const float* weights, const float* bias,
                    Maps<float> out) {
    const int depth = in.count * window.taps();
    // The product writes its columns without gaps, so rows can be joined only if the output has
    // none between them.
    const int run = out.packed() ? out.height : 1;
    for (int y = 0; y < out.height; y += run) {
        multiplyColumns<R>(out.count, depth, run * out.width, {weights, depth}, bias,
                           Columns(in, window, out.width, out.height, y), out.row(0, y), out.planePitch);
    }
}

/// Copies the input with its border, some rows at a time, and multiplies.
template <Rounding R>
Status convolveRows(Maps<const float> in, const Window& window, const float* weights, const float* bias,
                    Maps<float> out, MemorySource memory) {
    const int taps = window.taps(), depth = in.count * taps;
    const int band = Bordered::rowsWithin(8192, window, out.width, out.height, in.count);
    Bordered bordered;
    TOV_TRY(Bordered::make(window, out.width, band, in.count, memory, bordered));
    const auto offsets = Buf<ptrdiff_t>::alloc(depth, memory);
    if (!offsets) return Status::noMemory;
    // Follows the order of the weights, taps within maps, so that offset k and weight k belong
    // together. Added to the address under the first tap in map 0, it leads to the pixel for
    // weight k.
    for (int k = 0; k < depth; ++k) offsets[k] = k / taps * bordered.mapPitch() + bordered.taps()[k % taps];

    for (int first = 0; first < out.height; first += band) {
        // Every output map sums over all input maps, so the whole band has to be filled before the
        // first product.
        for (int c = 0; c < in.count; ++c) bordered.fill(in.part(c, 1), c, first);
        const int end = std::min(first + band, out.height);
        for (int x = 0, y = first; y < end;) {
            // One tile may collect vectors from several output rows, which keeps it full where a
            // row has fewer vectors than a tile.
            ScatteredVectors pixels{offsets.data(), {}, {}};
            int vectors = 0;
            for (; vectors < kTileVectors && y < end; ++vectors) {
                // The last vector of a row moves back and computes some pixels twice.
                const int at = std::min(x, out.width - kLanes);
                // The copy starts with the band's first row, hence y - first, while the output
                // below takes y itself. No stride is applied to `at`: neighbouring outputs read
                // neighbouring floats.
                pixels.from[vectors] = bordered.data() + (y - first) * bordered.outputPitch() + at;
                pixels.to[vectors] = y * out.rowPitch + at;
                // x advances by a full vector even if `at` moved back. At width 20 with 8 lanes, x
                // is 0, 8, 16 and `at` is 0, 8, 12.
                x += kLanes;
                if (x >= out.width) x = 0, ++y;
            }
            for (int m = 0; m < out.count; m += kTileRows) {
                // The whole depth is summed in one call that starts from the bias, not from the
                // output. Pixels computed twice therefore get the same value again instead of a
                // doubled sum.
                multiplyVectors<R>(std::min(kTileRows, out.count - m), vectors, depth,
                                   {weights + static_cast<ptrdiff_t>(m) * depth, depth}, pixels,
                                   {false, bias ? bias + m : nullptr}, out.plane(m), out.planePitch);
            }
        }
    }
    return Status::ok;
}

template <Rounding R>
Status convolveRounded(Maps<const float> in, const Window& window, const float* weights, const float* bias,
                       Maps<float> out, MemorySource memory) {
    // Narrower outputs would make `at` negative in convolveRows().
    if (window.taps() > 1 && out.width >= kLanes)
        return convolveRows<R>(in, window, weights, bias, out, memory);
    convolveJoined<R>(in, window, weights, bias, out);
    return Status::ok;
}

}  // namespace

Status convolveGroup(Maps<const float> in, const Window& window, const float* weights, const float* bias,
                     Maps<float> out, Rounding rounding, MemorySource memory) {
    const auto rounded =
        rounding == Rounding::fused ? convolveRounded<Rounding::fused> : convolveRounded<Rounding::separate>;
    return rounded(in, window, weights, bias, out, memory);
}

Status convolve(Maps<const float> in, const Window& window, int groups, const float* weights,
                const float* bias, Maps<float> out, Rounding rounding, MemorySource memory) {
    // convolveEach() has fused sums only, so separate rounding must take the general way even with
    // one input map in a group.
    if (rounding == Rounding::fused && in.count == groups && window.taps() > 1)
        return convolveEach(in, window, weights, bias, out, memory);
    const int from = in.count / groups, to = out.count / groups;
    for (int g = 0; g < groups; ++g) {
        // With 8 input maps, 16 output maps, 4 groups and 3 x 3 taps, a group takes 2 maps to 4
        // and its weights are 4 * 2 * 9 = 72 floats long.
        TOV_TRY(convolveGroup(in.part(g * from, from), window,
                              weights + static_cast<ptrdiff_t>(g) * to * from * window.taps(),
                              bias ? bias + g * to : nullptr, out.part(g * to, to), rounding, memory));
    }
    return Status::ok;
}

}  // namespace tov
