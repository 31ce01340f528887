/*
 * Copies input maps together with their border into one buffer, with each row split into strideX
 * parts by column remainder. make() fixes the layout, allocates, and derives the tap offsets;
 * fill() then writes one map for a band of output rows, and must run before data() and taps() are
 * used to read it. Where the border beside the input is constant, make() writes it once and fill()
 * relies on finding it there. Other borders are gathered anew in every fill().
 */
#include "tensor/bordered.h"

#include <algorithm>
#include <utility>

#include "base/numeric.h"
#include "tensor/lanes.h"

namespace tov {
namespace {

constexpr int kLine = 64 / sizeof(float);

/// Whole vectors, the last of them up to the end: rows are short, and a call or a loop over what is left
/// would take longer than they do.
void copyRow(const float* in, int width, float* out) {
    if (width < kLanes) {
        for (int i = 0; i < width; ++i) out[i] = in[i];
        return;
    }
    // The strict comparison leaves the last vector to the store below: with 8 lanes, width 16
    // takes one round here, and at width 20 columns 12 to 15 are written twice.
    for (int i = 0; i + kLanes < width; i += kLanes) store(out + i, load<Lanes>(in + i));
    store(out + width - kLanes, load<Lanes>(in + width - kLanes));
}

template <int... i>
void separateVectors(const float* in, float* even, float* odd, std::integer_sequence<int, i...>) {
    const Lanes a = load<Lanes>(in), b = load<Lanes>(in + kLanes);
    store(even, __builtin_shufflevector(a, b, (2 * i)...));
    store(odd, __builtin_shufflevector(a, b, (2 * i + 1)...));
}

void separateRow(const float* in, int width, float* even, float* odd) {
    const int pairs = width / 2;
    const auto vectors = [&](int i) {
        separateVectors(in + 2 * i, even + i, odd + i, std::make_integer_sequence<int, kLanes>{});
    };
    if (pairs < kLanes) {
        for (int i = 0; i < pairs; ++i) even[i] = in[2 * i], odd[i] = in[2 * i + 1];
    } else {
        for (int i = 0; i + kLanes < pairs; i += kLanes) vectors(i);
        vectors(pairs - kLanes);
    }
    if (width % 2) even[pairs] = in[width - 1];
}

}  // namespace

int Bordered::rowsWithin(int floats, const Window& window, int outWidth, int outHeight, int maps) {
    const int64_t all = int64_t{maps} * outWidth * window.strideX * outHeight * window.strideY;
    // 16 maps of 64 x 64 outputs at stride 1 come to 65536 floats; with 8192 wanted, that is 8
    // parts of 8 rows.
    const int64_t parts = std::clamp<int64_t>((all + floats / 2) / floats, 1, outHeight);
    return static_cast<int>((outHeight + parts - 1) / parts);
}

Status Bordered::make(const Window& window, int outWidth, int outHeight, int maps, MemorySource memory,
                      Bordered& b) {
    const int left = std::max(0, window.left) / window.strideX;
    b.window_ = window;
    // With left 1, stride 1 and 8 lanes, 7 columns stay free and the input's first one lands at 8.
    b.before_ = roundUp(left, kLanes) - left;
    b.part_ = roundUp(b.before_ + outWidth + (window.width - 1) * window.dilationX / window.strideX, kLanes);
    b.rows_ = (outHeight - 1) * window.strideY + (window.height - 1) * window.dilationY + 1;
    b.data_ = Buf<float>::alloc(b.mapPitch() * maps + kLine, memory);
    b.taps_ = Buf<ptrdiff_t>::alloc(window.taps(), memory);
    if (!b.data_ || !b.taps_) return Status::noMemory;
    // The negated address gives the distance to the next cache line: 16 bytes past one, this skips
    // 12 floats. The kLine extra floats allocated above leave room for that.
    b.start_ = b.data_.data() + -reinterpret_cast<uintptr_t>(b.data_.data()) / sizeof(float) % kLine;
    for (int t = 0; t < window.taps(); ++t) {
        const int x = t % window.width * window.dilationX;
        b.taps_[t] = t / window.width * window.dilationY * b.rowPitch() + b.place(x) - b.before_;
    }
    // The side columns stay valid because fill() writes only input columns there, so all planes
    // must have the same width. It has row copies for strides 1 and 2 only, and they can't skip
    // input columns as a negative left demands.
    b.constantBorder_ = !window.repeatEdge && window.left >= 0 && window.strideX <= 2;
    if (b.constantBorder_) std::fill(b.data_.begin(), b.data_.end(), window.outside);
    return Status::ok;
}

void Bordered::fill(Maps<const float> plane, int map, int firstRow) const {
    // `above` is negative once the band starts inside the input: top 1, firstRow 4 and strideY 1
    // give -3, so copying begins at input row 3.
    const int above = window_.top - firstRow * window_.strideY, columns = part_ - before_;
    if (!constantBorder_) {
        for (int y = 0; y < rows_; ++y) {
            float* out = row(map, y) + before_;
            for (int phase = 0; phase < window_.strideX; ++phase, out += part_) {
                gatherRow(plane, window_, phase - window_.left, y - above, window_.strideX, columns, out);
            }
        }
        return;
    }
    const int first = std::clamp(above, 0, rows_), end = std::clamp(above + plane.height, first, rows_);
    std::fill(row(map, 0), row(map, first), window_.outside);
    std::fill(row(map, end), row(map, rows_), window_.outside);
    const int width = std::min(plane.width, columns * window_.strideX - window_.left);
    const float* in = plane.row(0, first - above);
    // Even and odd count from the input's first column: at stride 2 with left 1, the even ones go
    // to the part of remainder 1.
    float* even = row(map, first) + place(window_.left);
    float* odd = row(map, first) + place(window_.left + 1);
    for (int y = first; y < end; ++y, in += plane.rowPitch, even += rowPitch(), odd += rowPitch()) {
        window_.strideX == 1 ? copyRow(in, width, even) : separateRow(in, width, even, odd);
    }
}

}  // namespace tov
