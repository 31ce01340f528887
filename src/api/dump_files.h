// Names and images of dumped files.
#pragma once

#include <cstdarg>
#include <cstdio>

#include "imgproc/image/image.h"

namespace tov {

/// A file name made by a printf format; one that is too long is cut.
class FileName {
  public:
    __attribute__((format(printf, 2, 3))) explicit FileName(const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        std::vsnprintf(text_, sizeof text_, format, arguments);
        va_end(arguments);
    }
    operator const char*() const { return text_; }

  private:
    char text_[4096];
};

/// The ending that tells an image's pixel format.
struct Extension {
    char text[32];
    explicit Extension(uint32_t format) {
        const int32_t code = TOV_QMFW::QMFWImageFormatDefine::ConvertPXFRoQMFW(static_cast<int32_t>(format));
        PxfrOffscreenUtils::GetFileExtByQMFWImageFormat(static_cast<uint32_t>(code), text, sizeof text);
    }
};

inline void saveImage(const __tag_PXFR_OFFSCREEN& image, const char* path) {
    (void)PxfrOffscreenUtils::SavePxfrOffScreen(&image, path);
}

}  // namespace tov
