// Images of the detector's toolkit with memory of their own, and what cascades read of them.
#pragma once

#include <array>
#include <functional>
#include <vector>

#include "face/memory.h"

namespace tov::test {

template <class T>
class OwnImage {
  public:
    OwnImage(int width, int height, uint32_t depth)
        : pixels_(static_cast<size_t>(width) * static_cast<size_t>(height)),
          image_{sizeof(KfdImage),
                 width,
                 height,
                 depth,
                 1,
                 width * static_cast<int32_t>(sizeof(T)),
                 reinterpret_cast<uint8_t*>(pixels_.data())} {}
    OwnImage(const OwnImage&) = delete;
    OwnImage& operator=(const OwnImage&) = delete;

    const KfdImage* operator&() const { return &image_; }
    KfdImage* operator&() { return &image_; }
    T& at(int x, int y) { return pixels_[static_cast<size_t>(y * image_.width + x)]; }
    T* data() { return pixels_.data(); }

  private:
    std::vector<T> pixels_;
    KfdImage image_;
};

using Gray = std::function<int(int x, int y)>;

/// A picture of 64 x 64 pixels with all that cascades can be bound to. The 16-bit sums have 256 columns.
class Bindings {
  public:
    static constexpr int kSide = 64, kColumns = 256;

    explicit Bindings(const Gray& gray) {
        for (int y = 0; y < kSide; ++y) {
            for (int x = 0; x < kSide; ++x) all_.at(x, y) = static_cast<uint8_t>(gray(x, y));
        }
        for (int i = 0; i < 4; ++i) {
            levels_[static_cast<size_t>(i)] = {
                sizeof(KfdImage), kSide, kSide, KFD_DEPTH_U8, 1, kSide, all_.data() + i * kSide * kSide};
            levels[i] = &levels_[static_cast<size_t>(i)];
        }
        fpkf_kfIntegral(levels[0], &sum, &squares);
        ikfIntegralImage_8u16u_32s_C1R_Sparse_32shift(all_.data(), kSide, sum16.data(), 2 * kColumns,
                                                      squares16.data(), 4 * kColumns, {kSide, kSide});
        for (int i = 1; i < 4; ++i)
            fpkf_ComputeimgpyramidbasedonIntegral(&levels_[static_cast<size_t>(i)], &sum16, kSide, kSide, i,
                                                  0, 0);
    }

    const KfdImage* levels[4];
    OwnImage<int32_t> sum{kSide + 1, kSide + 1, KFD_DEPTH_S32}, squares{kSide + 1, kSide + 1, KFD_DEPTH_S32};
    OwnImage<uint16_t> sum16{kColumns, kSide + 1, KFD_DEPTH_S16};
    OwnImage<uint32_t> squares16{kColumns, kSide + 1, KFD_DEPTH_S32};

  private:
    OwnImage<uint8_t> all_{kSide, 4 * kSide, KFD_DEPTH_U8};
    std::array<KfdImage, 4> levels_{};
};

/// The pixel of a window of 20 x 20 whose head points to `direction`, as (x, y) of the upright window.
inline int turnedPixel(const Gray& upright, int direction, int x, int y) {
    switch (direction) {
        case 1:
            return upright(x, y);
        case 2:
            return upright(19 - y, x);
        case 3:
            return upright(y, 19 - x);
        default:
            return upright(19 - x, 19 - y);
    }
}

/// A memory manager, which takes back what has no other way to be freed.
class Pool24MiB {
  public:
    Pool24MiB()
        : block_(24 << 20), handle_(PlatMemMgrCreate(block_.data(), static_cast<int64_t>(block_.size()))) {}
    ~Pool24MiB() { PlatMemMgrDestroy(handle_); }
    Pool24MiB(const Pool24MiB&) = delete;
    Pool24MiB& operator=(const Pool24MiB&) = delete;
    operator PlatMemHandle() const { return handle_; }

  private:
    std::vector<uint8_t> block_;
    PlatMemHandle handle_;
};

}  // namespace tov::test
