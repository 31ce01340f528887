// Operators that pick values by comparing channels, or by a guide image.
#include <algorithm>
#include <cmath>
#include <limits>

#include "base/numeric.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

/// out = `hit` in every channel that holds the greatest value of its position, else 0.
template <class T>
NetStatus markMaxima(const Tensor<T>& in, const Tensor<T>& out, T hit) {
    // The search below takes its steps from the input alone, so the output must have the same
    // size.
    if (!sameSize(in, out)) return NetStatus::badShape;
    for (int n = 0; n < in.n; ++n) {
        for (ptrdiff_t i = 0; i < in.volume; ++i) {
            const T* const from = in.planeAt(n, 0) + i;
            T most = std::numeric_limits<T>::lowest();
            // Steps of one channel's volume visit the same position in each channel.
            for (ptrdiff_t c = 0; c < in.item; c += in.volume) most = from[c] > most ? from[c] : most;
            T* const to = out.planeAt(n, 0) + i;
            // Ties are all marked: 3, 7, 7 becomes 0, hit, hit. The maximum is already known and
            // each value is read before its place is written, so working in place is possible.
            for (ptrdiff_t c = 0; c < in.item; c += in.volume) to[c] = from[c] == most ? hit : T{0};
        }
    }
    return NetStatus::ok;
}

/// The two cells of an axis around a position, with their weights.
struct Neighbours {
    // Both entries may name the same cell at an edge; the weights then simply add up on it.
    int cell[2];
    float weight[2];

    template <class Distance>
    Neighbours(float at, int size, Distance distance) {
        // Cell i has its centre at i + 0.5, so the two nearest centres start at floor(at - 0.5).
        // For at = 1.2 these are cells 0 and 1, at distances 0.7 and 0.3, with weights 0.3 and
        // 0.7.
        const float first = std::floor(at - 0.5f);
        for (int i = 0; i < 2; ++i) {
            const float x = first + static_cast<float>(i);
            weight[i] = std::max(1 - distance(x + 0.5f - at), 0.0f);
            // Positions beyond the outer centres reuse the edge cell. For at = 0.25 the cells -1
            // and 0 both become 0, with weights 0.25 and 0.75. The size must be at least 1.
            cell[i] = std::clamp(truncSat<int32_t>(x), 0, size - 1);
        }
    }
};

/// Coefficients that depend on the place in the picture and on the guide's value there.
struct Grid {
    // The coefficients are stored as [depth][channels][h][w].
    const float* data;
    int depth, channels, h, w;

    // Blends the eight cells around a point in width, height and depth for one coefficient
    // channel.
    float at(const Neighbours& x, const Neighbours& y, const Neighbours& z, int channel) const {
        float sum = 0;
        for (int i = 0; i < 2; ++i) {
            for (int j = 0; j < 2; ++j) {
                for (int k = 0; k < 2; ++k) {
                    // The cast comes first so that the whole index is computed in the wide type.
                    // With 12 channels of 16 by 16, depth cell 1, channel 2 and row 3 give row (12
                    // + 2) * 16 + 3 = 227.
                    const ptrdiff_t row =
                        (static_cast<ptrdiff_t>(z.cell[k]) * channels + channel) * h + y.cell[j];
                    // The grouping of the factors decides the rounding, so reordering them can
                    // change the last bits of the result.
                    sum += y.weight[j] * (x.weight[i] * data[row * w + x.cell[i]]) * z.weight[k];
                }
            }
        }
        return sum;
    }
};

}  // namespace

NetStatus channelMaxSelect(TovN_Net_Stru* net, TovChannelMaxSelectOp& op) {
    // A wrong type is reported as badShape here, not skipped.
    if (!holds<float>(bottom(net, op))) return NetStatus::badShape;
    return markMaxima(tensor<float>(bottom(net, op)), tensor<float>(top(net, op)), 1.0f);
}

NetStatus channelMaxSelectQuant(TovN_Net_Stru* net, TovChannelMaxSelectOp& op) {
    if (!holds<uint8_t>(bottom(net, op)) || !holds<uint8_t>(top(net, op))) return NetStatus::badShape;
    return markMaxima(tensor<uint8_t>(bottom(net, op)), tensor<uint8_t>(top(net, op)), uint8_t{255});
}

// Gives each pixel its own linear mix of the image's channels, with coefficients looked up in a
// coarse grid by the pixel's place and its guide value. Only the first image is processed. An
// output channel is written before the image is read again for the next one, so the output must
// not share the image's buffer.
NetStatus bilateralSlice(TovN_Net_Stru* net, BilateralSliceOp& op) {
    const auto cells = tensor<float>(bottom(net, op)), guide = tensor<float>(bottom(net, op, 1)),
               image = tensor<float>(bottom(net, op, 2)), out = tensor<float>(top(net, op));
    if (!guide || !image) return NetStatus::invalid;
    // One coefficient for each image channel, and one more for a constant term. Three channels
    // with an offset and three output channels make 12 grid channels.
    const int coefficients = image.c + (op.has_offset ? 1 : 0);
    const Grid grid{cells.data, op.grid_depth, out.c * coefficients, op.grid_h, op.grid_w};
    // The grid sizes must be positive before they are used as a divisor and as clamp limits.
    // Dividing the element count, instead of multiplying all four sizes, keeps the check from
    // overflowing.
    const bool fits =
        grid.depth > 0 && grid.h > 0 && grid.w > 0 && guide.h == out.h && guide.w == out.w &&
        image.h == out.h && image.w == out.w &&
        int64_t{grid.h} * grid.w <= cells.n * cells.item / (int64_t{grid.depth} * std::max(grid.channels, 1));
    if (!fits) return NetStatus::badShape;

    const auto linear = [](float d) { return std::abs(d); };
    // Smooth at 0, as the networks were trained with it.
    const auto smooth = [](float d) { return std::sqrt(d * d + 1e-8f); };
    for (int h = 0; h < out.h; ++h) {
        // Pixel centres are mapped to grid units: row 3 of 8 on a grid of 4 rows lies at 3.5 * 4 /
        // 8 = 1.75.
        const Neighbours y(
            (static_cast<float>(h) + 0.5f) * static_cast<float>(grid.h) / static_cast<float>(out.h), grid.h,
            linear);
        for (int w = 0; w < out.w; ++w) {
            const Neighbours x(
                (static_cast<float>(w) + 0.5f) * static_cast<float>(grid.w) / static_cast<float>(out.w),
                grid.w, linear);
            // The depth position depends on the guide, so it is found anew for each pixel. Guide
            // values from 0 to 1 span the grid's depth, and values outside end up in the first or
            // last cell.
            const Neighbours z(guide.at(0, 0, h, w) * static_cast<float>(grid.depth), grid.depth, smooth);
            for (int o = 0; o < out.c; ++o) {
                float sum = 0;
                for (int j = 0; j < coefficients; ++j) {
                    const float k = grid.at(x, y, z, o * coefficients + j);
                    // The coefficient after those of the image channels is the constant term and
                    // is added without a factor.
                    sum += j < image.c ? k * image.at(0, j, h, w) : k;
                }
                out.at(0, o, h, w) = sum;
            }
        }
    }
    return NetStatus::ok;
}

}  // namespace tov::nn::portable
