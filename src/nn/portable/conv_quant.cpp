// Convolution of 8- and 16-bit integers. Sums are exact, so their order doesn't matter: those of a few output
// maps and neighbouring pixels stay in registers, while the pixels that they see pass once.
#include <algorithm>
#include <cstring>

#include "base/vec.h"
#include "nn/graph/requant.h"
#include "nn/graph/scratch.h"
#include "nn/portable/conv_shape.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

// One step yields 4 maps by 16 pixels, which is 4 * 2 vectors of running sums. kPixels has to stay
// a multiple of kLanes.
constexpr int kMaps = 4, kPixels = 16, kLanes = 8, kVectors = kPixels / kLanes;

/// As many products of a weight and a pixel as 32 bits hold.
template <class T>
constexpr int kSafeTaps = sizeof(T) == 1 ? 1 << 15 : 1 << 7;

/// The weights of some output maps.
struct Weights {
    // One byte per weight, whatever the type of the pixels.
    const uint8_t* data;
    ptrdiff_t pitch;  ///< from one map's to the next
    int zero;
};

/// sums += the weights of kCount maps times the pixels under each tap. At most kSafeTaps of them.
template <int kCount, class T>
void addTaps(int taps, const T* pixels, int zeroIn, const Weights& w, int64_t* sums) {
    // These sums have 32 bits, which is why callers limit the taps. For 8-bit pixels the extreme
    // is 255 * 255 * 32768 = 2130739200, for 16-bit ones 65535 * 255 * 128 = 2139062400, both just
    // below 2^31.
    i32x8 part[kCount][kVectors] = {};
    for (int k = 0; k < taps; ++k) {
        i32x8 p[kVectors];
        for (int v = 0; v < kVectors; ++v) {
            p[v] = convert<i32x8>(load<Vec<T, kLanes>>(pixels + k * kPixels + v * kLanes)) - zeroIn;
        }
        // The pixels of a tap are loaded and widened once, then serve all maps, each with its own
        // weight.
        for (int m = 0; m < kCount; ++m) {
            const int weight = w.data[m * w.pitch + k] - w.zero;
            for (int v = 0; v < kVectors; ++v) part[m][v] += p[v] * weight;
        }
    }
    // Index i counts pixels within maps. For i = 29 the map is 29 / 16 = 1, the vector 29 / 8 % 2
    // = 1 and the lane 29 % 8 = 5, which is pixel 13 of map 1.
    for (int i = 0; i < kCount * kPixels; ++i)
        sums[i] += part[i / kPixels][i / kLanes % kVectors][i % kLanes];
}

template <class T>
class Convolution {
  public:
    // The record is kept by reference, so it must outlive this object.
    Convolution(TovN_Net_Stru* net, const ConvOp& op)
        : op_(op),
          in_(tensor<T>(bottom(net, op))),
          out_(tensor<T>(top(net, op))),
          zeroOut_(top(net, op)->zero_point),
          padded_(scratch(net)) {
        // Networks with 8 bits have the input's zero in their bias.
        if (sizeof(T) > 1) zeroIn_ = zeroOf<T>(bottom(net, op));
    }

    NetStatus run(TovN_Net_Stru* net) {
        const TovN_Blob_Stru* const weights = constant(net, op_);
        NN_TRY(shape_.read(op_, weights, in_, out_));
        // Taps of one output map: its input maps times the kernel's area. As the weights lie map
        // after map, this is also their pitch.
        taps_ = shape_.mapsIn * shape_.window.taps();
        weights_ = {constantData<uint8_t>(net, op_), taps_, zeroOf<uint8_t>(weights)};
        bias_ = op_.bias_term ? constantData<int32_t>(net, op_, 1) : nullptr;
        if (!weights_.data || (op_.bias_term && !bias_)) return NetStatus::invalid;
        // Holds kPixels pixels for each tap. Zeroing gives the places that a narrow strip never
        // fills a defined value, as addTaps reads all 16 regardless.
        pixels_ = Buf<T>::zeroed(int64_t{taps_} * kPixels, scratch(net));
        if (!pixels_) return NetStatus::noMemory;
        T outside;
        // Takes the leading bytes of pad_value as a T, without converting the number.
        std::memcpy(&outside, &op_.pad_value, sizeof outside);
        for (int n = 0; n < in_.n; ++n) {
            NN_TRY(padded_.make(in_, n, shape_.pads, op_.pad_mode, outside));
            for (int g = 0; g < shape_.groups; ++g) {
                for (int y = 0; y < out_.h; ++y) {
                    for (int x = 0; x < out_.w; x += kPixels) convolveStrip(n, g, y, x);
                }
            }
        }
        return NetStatus::ok;
    }

  private:
    // The gathered pixels depend on the group and position only, so they are collected once and
    // reused by all output maps of the group. With 6 maps per group, one call handles 4 and two
    // calls handle 1 each.
    void convolveStrip(int n, int group, int y, int x) {
        const int width = std::min(kPixels, out_.w - x);
        gather(group, y, x, width);
        const int end = (group + 1) * shape_.mapsOut;
        int o = end - shape_.mapsOut;
        for (; o + kMaps <= end; o += kMaps) convolveMaps<kMaps>(n, o, y, x, width);
        for (; o < end; ++o) convolveMaps<1>(n, o, y, x, width);
    }

    /// The pixels that neighbouring outputs see under each tap.
    void gather(int group, int y, int x, int width) {
        // The order of input map, row and column must match that of the weights, since addTaps
        // pairs pixels and weights by tap number alone. Borders need no care here because the
        // image already includes its padding.
        const Window& w = shape_.window;
        const Tensor<T>& image = padded_.image();
        T* to = pixels_.data();
        for (int c = group * shape_.mapsIn; c < (group + 1) * shape_.mapsIn; ++c) {
            for (int i = 0; i < w.height; ++i) {
                for (int j = 0; j < w.width; ++j, to += kPixels) {
                    const T* const from =
                        &image.at(0, c, y * w.strideY + i * w.dilationY, x * w.strideX + j * w.dilationX);
                    // Neighbouring outputs are strideX input columns apart. In a narrow strip the
                    // remaining places keep old values, which convolveMaps drops later.
                    for (int p = 0; p < width; ++p) to[p] = from[p * w.strideX];
                }
            }
        }
    }

    template <int kCount>
    void convolveMaps(int n, int o, int y, int x, int width) {
        int64_t sums[kCount * kPixels];
        // The bias joins the exact sum before any scaling, so it has to be in units of pixel times
        // weight.
        for (int m = 0; m < kCount; ++m) std::fill_n(sums + m * kPixels, kPixels, bias_ ? bias_[o + m] : 0);
        // Splits the taps so that the 32-bit sums in addTaps can't overflow: 300 taps of 16-bit
        // pixels run as 128, 128 and 44. The totals gather in 64 bits.
        for (int k = 0; k < taps_; k += kSafeTaps<T>) {
            const Weights part{weights_.data + o * weights_.pitch + k, weights_.pitch, weights_.zero};
            addTaps<kCount>(std::min(kSafeTaps<T>, taps_ - k), pixels_.data() + int64_t{k} * kPixels, zeroIn_,
                            part, sums);
        }
        for (int m = 0; m < kCount; ++m) {
            // Only width pixels are written; the sums beyond the right edge of the output are
            // discarded.
            for (int p = 0; p < width; ++p) {
                out_.at(n, o + m, y, x + p) =
                    requant<T>(sums[m * kPixels + p], op_.multiplier, op_.shift, zeroOut_);
            }
        }
    }

    const ConvOp& op_;
    ConvShape shape_;
    Tensor<T> in_, out_;
    int zeroIn_ = 0, zeroOut_, taps_ = 0;
    Weights weights_{};
    const int32_t* bias_ = nullptr;
    PaddedImage<T> padded_;
    Buf<T> pixels_;
};

}  // namespace

NetStatus convQuant(TovN_Net_Stru* net, ConvOp& op) {
    return forIntegers(bottom(net, op), top(net, op), NetStatus::invalid,
                       [&](auto element) { return Convolution<decltype(element)>(net, op).run(net); });
}

}  // namespace tov::nn::portable
