// The image operations of subject_weight: how the subject's silhouette joins the levels around a face.
#pragma once

#include "mat/image_mat.h"
#include "tovalin/parallel.h"

namespace tov {

/// Spreads the faint parts of a silhouette, such as hair, over their surroundings. `fringe` says where that
/// was done; all three have one size. The faces are those of an image of size `image`.
Status softenMaskFringe(QcvParallelPool* pool, Plane<const uint8_t> mask, int largestFace, MatSize image,
                        Plane<uint8_t> softened, Plane<uint8_t> fringe);

/// The same for a picture with other regions beside its faces, whose size then counts instead. Without any
/// face, fainter parts are spread as well.
Status softenMaskFringe2(QcvParallelPool* pool, Plane<const uint8_t> mask, int largestFace, int largestOther,
                         MatSize image, Plane<uint8_t> softened, Plane<uint8_t> fringe);

/// Scales `src` into a rectangle of `dst` and clears the rest. A rectangle that isn't inside takes nothing.
Status resizeIntoRect(QcvParallelPool* pool, Plane<const uint8_t> src, const __tag_rect& rect,
                      Plane<uint8_t> dst);

/// 255 within two pixels of the silhouette.
Status maskPresence(QcvParallelPool* pool, Plane<const uint8_t> mask, Plane<uint8_t> presence);

/// Lowers `weight` where the levels of a window say that it is out of focus: 1 up to an eighth of its
/// strongest blur, 0 from half of it on.
Status attenuateByFocusRamp(QcvParallelPool* pool, Plane<const uint8_t> levels, Plane<uint8_t> weight);

/// What is known in a window about the subject.
struct SubjectView {
    Plane<const uint8_t> softened, fringe;
};

/// The same, but keeps the weight also where the silhouette or its fringe lies over smooth surroundings.
Status attenuateRefinedWindow(QcvParallelPool* pool, Plane<const uint8_t> levels, const SubjectView& subject,
                              Plane<const uint8_t> luma, Plane<uint8_t> weight);
/// The same, counting only edges that show in the picture as it is and smoothed.
Status attenuateRefinedWindow2(QcvParallelPool* pool, Plane<const uint8_t> levels, const SubjectView& subject,
                               Plane<const uint8_t> luma, Plane<uint8_t> weight);

/// Raises the rough in-focus weight to the silhouette where that is certain, or likely and beside something
/// in focus, with more of it around.
Status mergeMaskIntoRamp(QcvParallelPool* pool, Plane<const uint8_t> softened, Plane<uint8_t> ramp);

}  // namespace tov
