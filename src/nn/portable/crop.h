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

    /// Pixel (x, y) from a window whose first sample is at `plane`.
    uint8_t sample(const uint8_t* plane, ptrdiff_t pitch, int x, int y) const {
        return blend(plane, pitch, column(x), row(y));
    }
    /// The same from a plane of half the size, which ends at sample (lastX, lastY) from there.
    uint8_t halfSample(const uint8_t* plane, ptrdiff_t pitch, int x, int y, int lastX, int lastY) const {
        const auto half = [](const Entry& e, int last) {
            return Entry{std::min(e.lo / 2, last), std::min(e.hi / 2, last), e.fraction};
        };
        return blend(plane, pitch, half(column(x), lastX), half(row(y), lastY));
    }

  private:
    static uint8_t blend(const uint8_t* plane, ptrdiff_t pitch, const Entry& c, const Entry& r) {
        const uint8_t *const upper = plane + r.lo * pitch, *const lower = plane + r.hi * pitch;
        return clampU8(interpolate(interpolate(upper[c.lo], upper[c.hi], c.fraction, kCropBits),
                                   interpolate(lower[c.lo], lower[c.hi], c.fraction, kCropBits), r.fraction,
                                   kCropBits));
    }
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
