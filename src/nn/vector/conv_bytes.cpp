/*
 * Convolves bytes by way of floats: pixels and weights are widened, a float convolution sums their
 * products, and the sums are scaled back to bytes. byteKernel() finds a row of the kernel table,
 * and convolve() runs a Convolution for it, which fixes the sizes of its bands and blocks,
 * allocates its buffers once and then goes through the output band by band. Within a band, blocks
 * of input maps are read, convolved and added up before the rows are written. The exported
 * functions at the end come from the same table and build their layer from a flat record.
 */
#include "nn/vector/conv_bytes.h"

#include <algorithm>

#include "base/buf.h"
#include "base/numeric.h"
#include "nn/vector/op.h"
#include "tensor/convolve.h"

namespace tov::nn::vector {
namespace {

/// Where the bias comes in. Results can differ by one.
enum Form { kBiasAfter, kBiasInSum };

// The largest sum is 256 * 255 * 255 = 16,646,400, just below 2^24 = 16,777,216, up to which a
// float holds every whole number.
constexpr int kExactProducts = 256;
/// Floats of the input and of the output that are worked on at a time, to stay in the cache.
constexpr int kBandSize = 1 << 15;

}  // namespace

// The table initialises these by position, so their order must match the arguments in
// conv_kernels.def.
struct ByteKernel {
    Mapping maps;
    int height, width, stride, dilation;
    Form form;
};

namespace {

// The list holds kernels of both kinds. This macro stays defined to the end of the file, where the
// list is included again with another BYTE_KERNEL.
#define FLOAT_KERNEL(...)
#define BYTE_KERNEL(function, ...) {__VA_ARGS__},
constexpr ByteKernel kKernels[] = {
#include "nn/vector/conv_kernels.def"
};
#undef BYTE_KERNEL

// The loops that touch bytes stand alone: these may alias everything else.

void toFloats(const uint8_t* __restrict in, int count, float* __restrict out) {
    for (int i = 0; i < count; ++i) out[i] = in[i];
}

/// The sums may be whole floats.
template <class Sum>
void requantise(const Sum* __restrict sums, int count, uint32_t added, float scale, float offset,
                uint8_t* __restrict out) {
    // Adds as unsigned, where overflow wraps instead of being undefined. Sum 1000, added 24, scale
    // 0.01 and offset 10.5 hand 1024 * 0.01 + 10.5 = 20.74 to toByte().
    for (int i = 0; i < count; ++i) {
        const uint32_t sum = static_cast<uint32_t>(static_cast<int32_t>(sums[i])) + added;
        out[i] = toByte(static_cast<float>(static_cast<int32_t>(sum)) * scale + offset);
    }
}

// Negative parts work through wrapping: -5 is added as 2^32 - 5, so that with 7 the sum is 2.
void accumulate(const float* __restrict part, int64_t count, uint32_t* __restrict sums) {
    for (int64_t i = 0; i < count; ++i) sums[i] += static_cast<uint32_t>(static_cast<int32_t>(part[i]));
}

/// Computes some rows of the output at a time, of which each sum takes the maps in blocks.
class Convolution {
  public:
    Convolution(const ByteKernel& kernel, const ByteLayer& layer) : kernel_(kernel), l_(layer) {
        const int taps = l_.window.taps();
        each_ = kernel.maps == kEach;
        // 3x3 windows allow 256 / 9 = 28 maps in a block, so 64 maps are summed as 28, 28 and 8.
        // With kEach a sum sees one map only, so a single block takes them all.
        block_ = std::max(1, std::min(each_ ? l_.in.count : kExactProducts / taps, l_.in.count));
        // The larger side sets the band. 64 output maps of 112 columns are 7168 floats a row,
        // against 112 * 1 * 28 = 3136 on the input, so 32768 / 7168 = 4 rows go together. Counts
        // and sizes must be at least 1, or this divides by zero.
        const int64_t rowSize =
            std::max(int64_t{l_.in.width} * l_.window.strideY * block_, int64_t{l_.out.width} * l_.out.count);
        rows_ = static_cast<int>(std::clamp<int64_t>(kBandSize / rowSize, 1, l_.out.height));
    }

    Status run() {
        // Input rows under a full band: 4 output rows with stride 1 and 3 taps see 3 + 2 + 1 = 6.
        const int64_t seenRows =
            int64_t{rows_ - 1} * l_.window.strideY + (l_.window.height - 1) * l_.window.dilationY + 1;
        const int64_t sums = int64_t{rows_} * l_.out.width * l_.out.count;
        pixels_ = Buf<float>::alloc(seenRows * l_.in.width * block_, l_.memory);
        weights_ =
            Buf<float>::alloc(int64_t{l_.out.count} * (each_ ? 1 : block_) * l_.window.taps(), l_.memory);
        part_ = Buf<float>::alloc(sums, l_.memory);
        // With one block, part_ already is the full sum and this stays empty. The test below
        // relies on an empty buffer counting as allocated.
        sums_ = Buf<uint32_t>::alloc(oneBlock() ? 0 : sums, l_.memory);
        if (!pixels_ || !weights_ || !part_ || !sums_) return Status::noMemory;
        for (int y = 0; y < l_.out.height; y += rows_) {
            TOV_TRY(convolveRows(y, std::min(rows_, l_.out.height - y)));
        }
        return Status::ok;
    }

  private:
    // Clears the sums first, as the blocks add to them. Planes are packed by the band's real
    // height, also in a shorter last band, because writeRows() walks through the sums without
    // gaps.
    Status convolveRows(int y, int count) {
        std::fill(sums_.begin(), sums_.end(), 0u);
        const int plane = count * l_.out.width;
        const int64_t size = int64_t{plane} * l_.out.count;
        const Maps<float> out{part_.data(), l_.out.count, count, l_.out.width, plane, l_.out.width};
        for (int c = 0; c < l_.in.count; c += block_) {
            const int maps = std::min(block_, l_.in.count - c);
            // A fresh copy for each block, since readRows() changes its top.
            Window window = l_.window;
            const Maps<const float> in = readRows(c, maps, y, count, window);
            readWeights(c, maps);
            // The bias is left out, as it would be added once per block; writeRows() adds it to
            // the full sum.
            TOV_TRY(tov::convolve(in, window, each_ ? maps : 1, weights_.data(), nullptr, out,
                                  Rounding::fused, l_.memory));
            if (!oneBlock()) accumulate(part_.data(), size, sums_.data());
        }
        oneBlock() ? writeRows(part_.data(), y, count) : writeRows(sums_.data(), y, count);
        return Status::ok;
    }

    /// What output rows from y on see, as floats. The window then counts from there.
    Maps<const float> readRows(int c, int maps, int y, int count, Window& window) const {
        // With pad 1, stride 1, 3 taps and bands of 4 rows, the first band sees rows -1 to 4: it
        // reads 0 to 4 and keeps top 1. The next starts at row 3 with top 0. The view returned
        // lasts until the next call.
        const int above = y * window.strideY - window.top;
        const int end = above + (count - 1) * window.strideY + (window.height - 1) * window.dilationY + 1;
        const int first = std::clamp(above, 0, l_.in.height);
        const int rows = std::clamp(end, first, l_.in.height) - first;
        window.top = first - above;
        const int width = l_.in.width;
        for (int m = 0; m < maps; ++m) {
            for (int i = 0; i < rows; ++i) {
                toFloats(l_.in.row(c + m, first + i), width,
                         pixels_.data() + (static_cast<ptrdiff_t>(m) * rows + i) * width);
            }
        }
        return {pixels_.data(), maps, rows, width, static_cast<ptrdiff_t>(rows) * width, width};
    }

    // Packs the block's weights tightly, output after output. With 64 maps, 9 taps and c = 28,
    // output 1 starts at (64 + 28) * 9 = 828. The zero is subtracted as int, so differences may be
    // negative.
    void readWeights(int c, int maps) const {
        const int taps = l_.window.taps(), deep = each_ ? 1 : l_.in.count, n = each_ ? taps : maps * taps;
        for (int o = 0; o < l_.out.count; ++o) {
            const uint8_t* const from =
                l_.weights + (static_cast<ptrdiff_t>(o) * deep + (each_ ? 0 : c)) * taps;
            for (int i = 0; i < n; ++i) {
                weights_[static_cast<int64_t>(o) * n + i] = static_cast<float>(from[i] - l_.weightZero);
            }
        }
    }

    bool oneBlock() const { return block_ == l_.in.count; }

    template <class Sum>
    void writeRows(const Sum* sums, int y, int count) const {
        // With outZero 10, bias 200 and scale 0.01, a sum of 1000 gives 1200 * 0.01 + 10.5 in one
        // form and 1000 * 0.01 + 12.5 in the other: 22.5 both times, but rounded at different
        // steps.
        const bool inSum = kernel_.form == kBiasInSum;
        for (int o = 0; o < l_.out.count; ++o) {
            const int32_t bias = l_.bias ? l_.bias[o] : 0;
            const float scaled = static_cast<float>(bias) * l_.scale;
            const float offset =
                inSum ? l_.outZero + 0.5f : static_cast<float>(l_.outZero + 0.5 + double{scaled});
            for (int i = 0; i < count; ++i, sums += l_.out.width) {
                requantise(sums, l_.out.width, inSum ? static_cast<uint32_t>(bias) : 0, l_.scale, offset,
                           l_.out.row(o, y + i));
            }
        }
    }

    const ByteKernel& kernel_;
    const ByteLayer& l_;
    bool each_;
    int block_, rows_;
    Buf<float> pixels_, weights_, part_;
    Buf<uint32_t> sums_;
};

}  // namespace

const ByteKernel* byteKernel(const ConvOp& op, Mapping maps) { return findKernel(kKernels, op, maps); }

Status convolve(const ByteKernel& kernel, const ByteLayer& layer) { return Convolution(kernel, layer).run(); }

namespace {

// Turns the flat record into a layer without pads. Returns 0 or the code for missing memory.
uint32_t call(const ByteKernel& k, const ByteConv& c) {
    const auto seen = [&](int out, int taps) { return (out - 1) * k.stride + (taps - 1) * k.dilation + 1; };
    // Columns whose windows end inside the row: all that count, and perhaps some of the gap.
    const int inside = (c.inputRow - (k.width - 1) * k.dilation - 1) / k.stride + 1;
    const bool point = k.height == 1 && k.width == 1;
    Maps<const uint8_t> in{
        c.input,   k.maps == kEach ? c.outputChannels : c.inputChannels, 0, c.inputRow, c.inputPlane,
        c.inputRow};
    Maps<uint8_t> out{c.output,      c.outputChannels, c.outputHeight, std::min(inside, c.outputRow),
                      c.outputPlane, c.outputRow};
    if (point && k.stride == 1) {
        // A plane is one row, of the same size on both sides.
        in.width = out.width = c.outputPlane;
        in.planePitch = c.outputPlane;
        out.height = 1;
    } else if (point) {
        // Sizes come from the input here: 25 columns with stride 2 give 13, and output rows then
        // lie 16 apart.
        out.height = (c.inputHeight - 1) / k.stride + 1;
        out.width = (c.inputWidth - 1) / k.stride + 1;
        out.rowPitch = roundUp<ptrdiff_t>(out.width, 8);
        in.planePitch = static_cast<ptrdiff_t>(c.inputHeight) * c.inputRow;
    }
    // Nothing to compute counts as success. It also keeps zero sizes from the divisions in
    // Convolution.
    if (out.count < 1 || out.height < 1 || out.width < 1) return 0;
    // Follows from the output, so it has to wait until out.height is settled.
    in.height = seen(out.height, k.height);
    const ByteLayer layer{.in = in,
                          .window = {k.height, k.width, k.stride, k.stride, k.dilation, k.dilation},
                          .weights = c.weights,
                          .weightZero = c.weightZero,
                          .bias = c.biasFlag ? c.bias : nullptr,
                          .scale = scaleOf(c.multiplier, static_cast<uint32_t>(c.shift)),
                          .outZero = c.outputZero,
                          .out = out};
    return convolve(k, layer) == Status::ok ? 0 : static_cast<uint32_t>(NetStatus::noMemory);
}

}  // namespace
}  // namespace tov::nn::vector

using namespace tov::nn::vector;

// Makes one exported function per byte kernel, with its table row as a temporary.
#define BYTE_KERNEL(function, ...) \
    uint32_t function(const ByteConv* conv) { return call({__VA_ARGS__}, *conv); }
#include "nn/vector/conv_kernels.def"
