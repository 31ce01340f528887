// Bilinear and nearest samples from a window of an 8-bit plane, for the operators that crop and resize at
// once.
#pragma once

#include "base/buf.h"
#include "nn/graph/resize_table.h"

namespace tov::nn::portable {

enum CropMode : uint32_t { kCropBilinear = 0, kCropNearest = 1 };

/// Bits of the weights between two samples.
inline constexpr int kCropBits = 22;

inline bool cropFits(int first, int count, int size) {
    return first >= 0 && count > 0 && count <= size && first <= size - count;
}

/// Which samples of the window an output pixel blends.
class CropTables {
  public:
    using Entry = ResizeEntry<int32_t>;

    explicit CropTables(MemorySource memory) : handle_(memory) {}

    /// Without memory false.
    bool make(uint32_t mode, int cropH, int cropW, int h, int w) {
        memory_ = Buf<Entry>::alloc(int64_t{w} + h, handle_);
        if (!memory_) return false;
        fill(mode, cropW, w, memory_.data());
        fill(mode, cropH, h, memory_.data() + w);
        rows_ = w;
        return true;
    }
    Entry& column(int x) const { return memory_[x]; }
    Entry& row(int y) const { return memory_[rows_ + y]; }

    /// Pixel (x, y) from a window whose first sample is at `plane`. Halved sizes are those of chroma planes.
    uint8_t sample(const uint8_t* plane, ptrdiff_t pitch, int x, int y, bool halved = false) const {
        const Entry &c = column(x), &r = row(y);
        const uint8_t *const upper = plane + (r.lo >> halved) * pitch, *const lower =
                                                                           plane + (r.hi >> halved) * pitch;
        const int lo = c.lo >> halved, hi = c.hi >> halved;
        return clampU8(interpolate(interpolate(upper[lo], upper[hi], c.fraction, kCropBits),
                                   interpolate(lower[lo], lower[hi], c.fraction, kCropBits), r.fraction,
                                   kCropBits));
    }

  private:
    static void fill(uint32_t mode, int size, int count, Entry* table) {
        const float scale = resizeScale(size, count, false);
        if (mode == kCropBilinear) return resizeTable(size, count, scale, true, kCropBits, table);
        const int64_t step = truncSat<int32_t>(scale * 65536.0f);
        for (int i = 0; i < count; ++i) {
            const auto at = static_cast<int32_t>(std::min<int64_t>(i * step >> 16, size - 1));
            table[i] = {at, at, 0};
        }
    }

    MemorySource handle_;
    Buf<Entry> memory_;
    int rows_ = 0;
};

}  // namespace tov::nn::portable
