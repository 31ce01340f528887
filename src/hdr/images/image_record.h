// The images that the HDR engine makes for itself. The functions on them are those of
// tovalin/toolkit/hdr_tools.h; inside the library an OwnedImage holds them, so that no path can lose one.
#pragma once

#include <utility>

#include "base/plane.h"
#include "base/status.h"
#include "base/work_memory.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {

class OwnedImage {
  public:
    OwnedImage() = default;
    OwnedImage(OwnedImage&& other) noexcept { swap(other); }
    OwnedImage& operator=(OwnedImage&& other) noexcept {
        swap(other);
        return *this;
    }
    ~OwnedImage() { reset(); }

    /// Replaces what it held.
    Status create(int width, int height, uint32_t format) {
        reset();
        memory_ = WorkMemory::current();
        return static_cast<Status>(KME_CreateImage_AOD(&image_, width, height, format, memory_));
    }
    void reset() { KME_FreeImage_AOD(&image_, memory_); }

    explicit operator bool() const { return image_ != nullptr; }
    KmeImageAOD* get() const { return image_; }
    KmeImageAOD* operator->() const { return image_; }
    KmeImageAOD& operator*() const { return *image_; }

    /// One of its planes at the image's full size: for 0x604, 0x701 and 0xC01.
    template <class T = uint8_t>
    Plane<T> plane(int i = 0) const {
        return {reinterpret_cast<T*>(image_->planes[i]), image_->width, image_->height, image_->pitches[i]};
    }

  private:
    void swap(OwnedImage& other) {
        std::swap(image_, other.image_);
        std::swap(memory_, other.memory_);
    }

    KmeImageAOD* image_ = nullptr;
    PlatMemHandle memory_ = nullptr;
};

}  // namespace tov
