#include "tensor/convolve.h"

#include "tensor/depthwise.h"
#include "tensor/tiles.h"

namespace tov {
namespace {

/// The matrix whose row (map, tap) holds the pixels that this tap sees, one for each pixel of an output row
/// or, where rows join up, of the whole output.
class Columns {
  public:
    Columns(Maps<const float> in, const Window& window, int outWidth, int y)
        : in_(in), window_(window), outWidth_(outWidth), y_(y) {
        asItIs_ = window.taps() == 1 && window.strideY == 1 && window.strideX == 1 && window.top == 0 &&
                  window.left == 0 && outWidth == in.width && in.packed();
    }

    Rows operator()(int k, int depth, int n, int width, float* buffer) const {
        const int whole = (width + kLanes - 1) / kLanes * kLanes;
        if (asItIs_) {
            const float* const data =
                in_.data + k * in_.planePitch + static_cast<ptrdiff_t>(y_) * outWidth_ + n;
            // Rows further apart would push each other out of the cache.
            if (whole == width && in_.planePitch <= 4 * kBlockColumns) return {data, in_.planePitch};
            for (int i = 0; i < depth; ++i) {
                std::copy_n(data + i * in_.planePitch, width, buffer + i * kBlockColumns);
            }
        } else {
            for (int i = 0; i < depth; ++i) gather(k + i, n, width, buffer + i * kBlockColumns);
        }
        for (int i = 0; i < depth && whole > width; ++i) {
            std::fill(buffer + i * kBlockColumns + width, buffer + i * kBlockColumns + whole, 0.0f);
        }
        return {buffer, kBlockColumns};
    }

  private:
    void gather(int k, int n, int width, float* out) const {
        const int tap = k % window_.taps();
        const Maps<const float> plane = in_.part(k / window_.taps(), 1);
        const int down = tap / window_.width * window_.dilationY - window_.top;
        const int across = tap % window_.width * window_.dilationX - window_.left;
        for (int y = y_ + n / outWidth_, x = n % outWidth_; width > 0; ++y, x = 0) {
            const int run = std::min(width, outWidth_ - x);
            gatherRow(plane, window_, x * window_.strideX + across, y * window_.strideY + down,
                      window_.strideX, run, out);
            out += run;
            width -= run;
        }
    }

    Maps<const float> in_;
    const Window& window_;
    int outWidth_, y_;
    bool asItIs_;
};

void convolveGroup(Maps<const float> in, const Window& window, const float* weights, const float* bias,
                   Maps<float> out) {
    const int depth = in.count * window.taps();
    const int run = out.packed() ? out.height : 1;
    for (int y = 0; y < out.height; y += run) {
        multiplyColumns<Rounding::fused>(out.count, depth, run * out.width, {weights, depth}, bias,
                                         Columns(in, window, out.width, y), out.row(0, y), out.planePitch);
    }
}

}  // namespace

Status convolve(Maps<const float> in, const Window& window, int groups, const float* weights,
                const float* bias, Maps<float> out) {
    if (in.count == groups && window.taps() > 1) return convolveEach(in, window, weights, bias, out);
    const int from = in.count / groups, to = out.count / groups;
    for (int g = 0; g < groups; ++g) {
        convolveGroup(in.part(g * from, from), window,
                      weights + static_cast<ptrdiff_t>(g) * to * from * window.taps(),
                      bias ? bias + g * to : nullptr, out.part(g * to, to));
    }
    return Status::ok;
}

}  // namespace tov
