// Bilinear resizing. Each input row is stretched to the output's width once; output rows are blends of two
// such rows.
#include "nn/graph/resize_table.h"
#include "nn/vector/images.h"
#include "nn/vector/slots.h"

using namespace tov::nn;
using namespace tov::nn::vector;

namespace {

/// The two input rows that were stretched last.
template <class T, class Value, class Fraction>
class StretchedRows {
  public:
    // `memory` needs room for 2 * width values. Neither it nor `columns` is owned here, so both
    // must outlive the object.
    StretchedRows(const ResizeEntry<Fraction>* columns, int width, Value* memory)
        : columns_(columns), width_(width), row_{memory, memory + width} {}

    /// For another plane.
    void reset(const T* plane, ptrdiff_t pitch) {
        plane_ = plane, pitch_ = pitch;
        // Row numbers start at 0, so -1 matches none and both slots count as empty. Without this,
        // row 0 of the next plane would be answered with row 0 of the previous one.
        held_[0] = held_[1] = -1;
    }
    /// Row y, stretched. The one that was asked for before this one stays valid.
    template <class Blend>
    const Value* row(int y, Blend blend) {
        for (int i = 0; i < 2; ++i) {
            // A hit also marks its slot as the last used, which protects it from the next miss.
            if (held_[i] == y) return last_ = i, row_[i];
        }
        // A miss overwrites the slot that wasn't used last. On a new object, asking for rows 0, 1,
        // 1, 2 fills slot 1, fills slot 0, finds slot 0 again, and then replaces row 0 in slot 1
        // while row 1 stays.
        last_ = 1 - last_;
        held_[last_] = y;
        const T* const in = plane_ + y * pitch_;
        Value* const out = row_[last_];
        for (int x = 0; x < width_; ++x) {
            // Elements are widened to Value before blending, so bytes are mixed as 32-bit
            // integers.
            out[x] = blend(Value{in[columns_[x].lo]}, Value{in[columns_[x].hi]}, columns_[x].fraction);
        }
        return out;
    }

  private:
    const ResizeEntry<Fraction>* columns_;
    int width_;
    Value* row_[2];
    const T* plane_ = nullptr;
    ptrdiff_t pitch_ = 0;
    int held_[2] = {-1, -1}, last_ = 0;
};

/// `blend` is how two values and a fraction become one, `finish` how that becomes an element.
template <class Fraction, class T, class Blend, class Finish>
NetStatus resize(const TovN_Net_Stru* net, const ResizeBilinearOp& op, const Tensor<T>& in,
                 const Tensor<T>& out, Blend blend, Finish finish) {
    using Value = Fraction;
    ResizeTables<Fraction> tables;
    // The tables name two input positions and a fraction for each output column and row. They
    // depend on the sizes alone, so one set serves all planes.
    NN_TRY(tables.make(net, op, in.h, in.w, out.h, out.w));
    // Room for the two stretched rows. The product is formed in 64 bits, so that a large width
    // can't overflow it.
    const auto memory = tov::Buf<Value>::alloc(2 * int64_t{out.w}, scratch(net));
    if (!memory) return NetStatus::noMemory;
    StretchedRows<T, Value, Fraction> rows(tables.columns, out.w, memory.data());
    forChannels(out, [&](int n, int c) {
        rows.reset(in.planeAt(n, c), in.row);
        for (int y = 0; y < out.h; ++y) {
            const auto entry = tables.rows[y];
            // Both pointers are needed at once. This works because row() keeps the result of the
            // request before; if both numbers are equal, the second call finds the same row.
            const Value* const upper = rows.row(entry.lo, blend);
            const Value* const lower = rows.row(entry.hi, blend);
            T* const to = &out.at(n, c, y, 0);
            // Columns were blended when the rows were stretched, so only the vertical blend is
            // left. `finish` is applied here and not to the stretched rows, which keep the type
            // Value.
            for (int x = 0; x < out.w; ++x) to[x] = finish(blend(upper[x], lower[x], entry.fraction));
        }
    });
    return NetStatus::ok;
}

// An input without rows or columns is refused, as there would be nothing for the tables to refer
// to.
bool fits(const auto& in, const auto& out) {
    return in && out && in.n == out.n && in.c == out.c && in.h > 0 && in.w > 0;
}

}  // namespace

NetStatus mf_TovN_ResizeBilinear_OpEnv_Neon_run(TovN_Net_Stru* net, uint32_t, uint32_t offset) {
    constexpr const char* kName = "mf_TovN_ResizeBilinear_OpEnv_Neon_run";
    constexpr const char* kFloats = "mf_TovN_ResizeBilinear_FLOAT_Neon_OpEnv";
    const auto& op = *at<ResizeBilinearOp>(net, offset);
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    if (holds<float>(inBlob)) {
        const auto in = tensor<float>(inBlob), out = tensor<float>(outBlob);
        if (out.n < 1) return NetStatus::ok;
        NetStatus status;
        // Floats need an output of at least 2 x 2. The path for bytes has no such limit.
        if (!fits(in, out) || out.w < 2 || out.h < 2) {
            status = fail({"mf_TovN_ResizeBilinear_Neon_FL", 64}, NetStatus::invalid,
                          "[ERROR] Output Image Size Err: %d %d \n", out.h, out.w);
            status = trace(status, {kFloats, 675}, "Error: mf_TovN_ResizeBilinear_Neon_FL.");
        } else {
            status = resize<float>(
                net, op, in, out, [](float a, float b, float f) { return interpolate(a, b, f); },
                [](float x) { return x; });
        }
        return trace(status, {kName, 744}, "Error: mf_TovN_ResizeBilinear_FLOAT_Neon_OpEnv.");
    }
    if (!holds<uint8_t>(inBlob)) {
        return fail({kName, 751}, NetStatus::unsupported, "Error: Unsupported Data Type.");
    }
    const auto in = tensor<uint8_t>(inBlob), out = tensor<uint8_t>(outBlob);
    NetStatus status;
    // Batch sizes are compared before the test for an empty output. An input of 2 images with an
    // output of 0 therefore fails for bytes, while floats return ok.
    if (in.n != out.n) {
        status = fail({"mf_TovN_ResizeBilinear_Quant_Neon_U8", 249}, NetStatus::invalid,
                      "Error: The batch size of input and output is not equal.");
    } else if (out.n < 1) {
        return NetStatus::ok;
    } else if (!fits(in, out)) {
        status = NetStatus::invalid;
    } else {
        // Keeps the number of fraction bits below 32, the width of the integers being blended; 40
        // would be taken as 8.
        const int bits = op.frac_bits % 32;
        status = resize<int32_t>(
            net, op, in, out, [bits](int a, int b, int f) { return interpolate(a, b, f, bits); },
            [](int x) { return tov::clampU8(x); });
    }
    return trace(status, {kName, 725}, "Error: mf_TovN_ResizeBilinear_Quant_Neon_U8.");
}
