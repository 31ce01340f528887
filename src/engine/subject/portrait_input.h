// What the portrait network gets to see of a request: the part of the main frame with people, upright.
#pragma once

#include <memory>

#include "engine/context/context.h"
#include "tovalin/segmentation.h"

namespace tov {

/// The part of the working image with the bodies that belong to faces, and with extra regions close to them.
/// All of the image when there are more faces than bodies.
__tag_rect portraitRegion(const WorkFaceList& people, MatSize work);

/// One run of the network.
struct PortraitRun {
    SegEngine* engine = nullptr;
    ImageMat input;     ///< B, G, R, of the network's size; the first face stands upright
    ImageMat mask;      ///< the answer, turned alike
    __tag_rect rect{};  ///< the part of the working image that both show

    PortraitRun() = default;
    ~PortraitRun() { KSEG_Uninit(&own_); }
    PortraitRun(const PortraitRun&) = delete;
    PortraitRun& operator=(const PortraitRun&) = delete;

    /// The context's engine, or one of its model for this run.
    Status findEngine(const TovZvkContext& context);

  private:
    SegEngine* own_ = nullptr;
};

/// Cuts the input out of the request's main frame. Faces and bodies aren't turned yet.
Status preparePortraitSegInput(const TovZvkContext& context, QcvParallelPool* pool, PortraitRun& run);

/// Asks the network; may run beside anything that leaves `run` alone.
Status runSegmentationTask(PortraitRun& run);

/// Whether the mask is faint close to the only face, away from where it is sure.
Status faintMaskNearFace(QcvParallelPool* pool, Plane<const uint8_t> mask, Faces faces,
                         const __tag_rect& maskRect, MatSize work, bool& faint);

/// Degrees clockwise that bring a head upright.
constexpr int uprightTurn(Head head) {
    return head == Head::left ? 90 : head == Head::right ? 270 : head == Head::down ? 180 : 0;
}

}  // namespace tov
