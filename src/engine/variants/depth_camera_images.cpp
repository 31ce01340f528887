/*
 * Hands out the depth and infrared images held in a context. Each public function picks one image
 * by a member pointer and passes it to a shared helper. Callers ask for the size first, provide
 * that many bytes, then copy.
 */
#include "engine/variants/depth_camera_images.h"

#include <cstring>

namespace tov {
namespace {

using Image = ImageMat DepthCamera::*;

Status sizeOf(const TovZvkContext* c, Image which, int32_t* size, int32_t* width, int32_t* height,
              int32_t* pitch) {
    // Nothing is written unless all pointers are set.
    if (!c || !size || !width || !height || !pitch) return Status::invalid;
    const ImageMat& image = c->depthCam.*which;
    *width = image.cols;
    *height = image.rows;
    *pitch = 2 * image.cols;
    *size = *pitch * image.rows;
    return Status::ok;
}

Status copy(const TovZvkContext* c, Image which, void* destination) {
    if (!c || !destination) return Status::invalid;
    const ImageMat& image = c->depthCam.*which;
    // Pixels take 2 bytes, so 640 x 480 needs 614400. Copying by rows packs them without gaps,
    // matching the reported pitch however the image spaces its own rows. An image without rows
    // copies nothing and still gives ok.
    const auto bytes = static_cast<size_t>(2 * image.cols);
    for (int y = 0; y < image.rows; ++y)
        std::memcpy(static_cast<uint8_t*>(destination) + static_cast<size_t>(y) * bytes, image.row(y), bytes);
    return Status::ok;
}

}  // namespace

Status zvkGetDepthCamDepthSize(const TovZvkContext* c, int32_t* size, int32_t* width, int32_t* height,
                               int32_t* pitch) {
    return sizeOf(c, &DepthCamera::depth, size, width, height, pitch);
}
Status zvkGetDepthCamIrSize(const TovZvkContext* c, int32_t* size, int32_t* width, int32_t* height,
                            int32_t* pitch) {
    return sizeOf(c, &DepthCamera::infrared, size, width, height, pitch);
}
Status zvkCopyDepthCamDepth(const TovZvkContext* c, void* to) { return copy(c, &DepthCamera::depth, to); }
Status zvkCopyDepthCamIr(const TovZvkContext* c, void* to) { return copy(c, &DepthCamera::infrared, to); }

}  // namespace tov
