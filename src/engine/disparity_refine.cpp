/*
 * Refines a matched disparity map in place, where low levels are near. runDisparityBilateralRefine
 * leads the steps: solver, subject corrections, median, thin parts, the pass for a single face and
 * a last smoothing. It copies the map before and after the solver, since the face pass compares
 * both with the current levels. Steps whose result is cast to void are optional: their failure
 * doesn't end the refinement, while other failures do.
 */
#include "engine/disparity_refine.h"

#include <algorithm>

#include "base/buf.h"
#include "engine/filters/domain_transform.h"
#include "engine/filters/masked_median.h"
#include "engine/filters/median.h"
#include "engine/subject/face_list.h"
#include "engine/subject/skin_depth.h"
#include "engine/subject/thin_parts.h"
#include "imgproc/parallel/bands.h"
#include "mat/percentiles.h"
#include "mat/regions.h"

namespace tov {
namespace {

constexpr uint8_t kNear = 255;

/// Labels islands of at most 64 pixels that aren't near as near.
Status filterSpecklesBand(Plane<uint8_t> mask) {
    constexpr uint8_t kFar = 0, kMeasured = 1;
    constexpr uint32_t kLargest = 64;
    // An island of 64 pixels becomes kNear, one of 65 kMeasured, so the larger ones stay distinct
    // from what was near.
    return judgeRegions(mask, {kFar, kMeasured}, 4,
                        [](const FloodStats& s) { return s.area <= kLargest ? kNear : kMeasured; });
}

/// The lowest of the most frequent levels inside the face, where the subject is certain; 255 if it is
/// nowhere.
int certainFaceLevel(Plane<const uint8_t> map, Plane<const uint8_t> subject, const __tag_rect& face) {
    constexpr int kCertain = 225;
    int histogram[256] = {};
    for (int y = std::max(face.top, 0); y < std::min(face.bottom, map.height); ++y)
        for (int x = std::max(face.left, 0); x < std::min(face.right, map.width); ++x)
            histogram[map.at(x, y)] += subject.at(x, y) >= kCertain;
    // max_element returns the first of equal counts, and so the nearest of equally frequent
    // levels.
    const int* const most = std::max_element(histogram, histogram + 256);
    return *most ? static_cast<int>(most - histogram) : 255;
}

/// What singleFacePassDbf makes of a pixel.
enum : uint8_t { kOther = 0, kMoved = 32, kSubject = 192, kFace = 255 };

/// Gives the face the solver's levels. The rest of the subject comes back toward where it was, the further
/// the surer it is, but only nearer than now and not nearer than the face.
void restoreLevels(Plane<const uint8_t> label, Plane<const uint8_t> subject, int near, const FaceMaps& maps) {
    for (int y = 0; y < label.height; ++y)
        for (int x = 0; x < label.width; ++x) {
            uint8_t& now = maps.now.at(x, y);
            const int before = maps.before.at(x, y);
            if (label.at(x, y) == kFace) {
                now = maps.solved.at(x, y);
            } else if (label.at(x, y) == kSubject && before != 0) {
                // The weight of the old level: 0 at a certainty of 64, 64 at 128 and the full 128
                // from 192 up.
                const int t = std::clamp(subject.at(x, y) - 64, 0, 128);
                // With now 120, before 80 and certainty 160, t is 96 and the blend (32 x 120 + 96
                // x 80 + 64) >> 7 = 90. A face at 95 would hold it at 95; the outer minimum keeps
                // it from ever rising above 120.
                const int blended = ((128 - t) * now + t * before + 64) >> 7;
                now = static_cast<uint8_t>(std::min<int>(std::max(blended, near), now));
            }
        }
}

}  // namespace

Status singleFacePassDbf(const DisparityRefineInput& in, const FaceMaps& maps) {
    // With no face, several faces or a missing mask the map stays as it is, which counts as
    // success.
    if (in.faces.size() != 1 || in.rawSegMask.empty() || in.segMask.empty()) return Status::ok;
    const Plane<uint8_t> map = maps.now;
    const auto subject = in.segMask.plane<const uint8_t>();
    const auto rawSubject = in.rawSegMask.plane<const uint8_t>();
    const __tag_rect face = in.faces[0].rect;

    const int near = certainFaceLevel(maps.solved, subject, face);
    const int far = imagePercentileRange(maps.solved, 50).high;
    // The gray levels that one disparity takes: 64 disparities give 3.98 and so 4.
    const int step = static_cast<int>(255.0f / static_cast<float>(in.numDisparities) + 0.5f);
    // With near 40, far 200 and step 4, the tolerance is the larger of 8 and 20, and the middle
    // lies at 120.
    const int tolerance = std::max(2 * step, (far - near) / 8);
    const int middle = near + (far - near) / 2;

    // Zeroed memory means kOther everywhere, so pixels outside `around` are never changed.
    const Buf<uint8_t> memory = Buf<uint8_t>::zeroed(int64_t{map.width} * map.height);
    if (!memory) return Status::noMemory;
    const Plane<uint8_t> label = memory.plane(map.width, map.height);
    FloodFill fill(label);
    if (!fill) return Status::noMemory;

    __tag_rect inner, around;
    expandFaceRect(in.faces[0], {0.65f, 0.65f, 0.8f, 0.4f}, 4, {map.width, map.height}, inner, around);
    const auto forAround = [&](auto&& body) {
        for (int y = around.top; y < around.bottom; ++y)
            for (int x = around.left; x < around.right; ++x) body(x, y);
    };
    forAround([&](int x, int y) {
        // Leaves out pixels that have hardly any texture and that the plain mask doesn't give to a
        // person.
        if (in.texture.at(x, y) <= 2 && rawSubject.at(x, y) < 17) return;
        const int solved = maps.solved.at(x, y);
        // Marks what the solver left nearer than the middle, or drew nearer by more than the
        // tolerance: from 140 to 115 is 25 and exceeds 20.
        if (solved < middle || maps.before.at(x, y) - solved > tolerance) label.at(x, y) = kMoved;
    });
    // Relabels the region around the face's centre, joined across corners too. It runs before the
    // second pass, whose labels would cut that region apart.
    fill({(face.left + face.right) >> 1, (face.top + face.bottom) >> 1}, kFace, 8);
    forAround([&](int x, int y) {
        const int before = maps.before.at(x, y), now = map.at(x, y);
        // Near parts of the subject that have since moved away by a step or more are to come back.
        // With step 4, a pixel that went from 80 to 90 is kSubject, one that went to 83 is kOther.
        // This may also overwrite kFace.
        if (before != 0 && before < middle && subject.at(x, y) >= 129)
            label.at(x, y) = now - before < step ? kOther : kSubject;
        // Pixels of the sure subject that already lie within a step of the face's level need no
        // change.
        if (subject.at(x, y) >= 193 && std::abs(now - near) < step) label.at(x, y) = kOther;
    });
    restoreLevels(label, subject, near, maps);
    return Status::ok;
}

// Fills small far islands inside near areas. They are found in a mask of near pixels, and the
// masked median then works on those alone.
Status removeFarSpeckles(QcvParallelPool* pool, ImageMat& map, bool wide) {
    ImageMat source, near, cleaned;
    // The median reads from this copy while it writes to the map, so filled pixels don't feed
    // their neighbours.
    TOV_TRY(matCopyTo(map, source));
    if (!matTryCreate(near, map.rows, map.cols, kU8) || !matTryCreate(cleaned, map.rows, map.cols, kU8))
        return Status::noMemory;
    const Percentiles range = imagePercentileRange(map.plane(), 50);
    // The nearest third counts as near: a range from 30 to 210 gives 90.
    const int threshold = range.low + (range.high - range.low) / 3;

    // An island that a band's edge cuts is measured in each band on its own.
    Status filtered[8] = {};
    // Each band writes its own rows and its own entry of `filtered`, so the threads need no lock.
    forBands(pool, map.rows, bands(8), [&](int first, int end, int band) {
        for (int y = first; y < end; ++y)
            for (int x = 0; x < map.cols; ++x)
                near.row(y)[x] = cleaned.row(y)[x] = map.row(y)[x] < threshold ? kNear : 0;
        filtered[band] = filterSpecklesBand(cleaned.plane().rows(first, end));
        // Turns the filtered labels into the median's mask: 255 just for pixels that became near
        // through the filter.
        for (int y = first; y < end; ++y)
            for (int x = 0; x < map.cols; ++x)
                cleaned.row(y)[x] = cleaned.row(y)[x] == kNear && near.row(y)[x] != kNear ? 255 : 0;
    });
    // Statuses can't leave a band by themselves, so they are looked at when all bands are done.
    for (const Status s : filtered) TOV_TRY(s);
    maskedMedian(pool, source.plane(), map.plane(), cleaned.plane(), wide ? 6 : 3);
    return Status::ok;
}

Status runDisparityBilateralRefine(QcvParallelPool* pool, const DisparityRefineInput& in, ImageMat& map) {
    ImageMat before, solved, smooth;
    TOV_TRY(matCopyTo(map, before));
    // Without a solver, `solved` below is the same as `before`.
    if (in.solver) (void)bilateralRefineImage(pool, in.solver, in.weights, map.plane());
    // Has to be taken before the subject corrections, which change the map again.
    TOV_TRY(matCopyTo(map, solved));

    if (in.largeRegionFlag || in.faceRegionFlag) {
        const SubjectScene scene{.faces = in.faces,
                                 .bodies = in.bodies,
                                 .segMask = in.segMask,
                                 .disparityRange = in.numDisparities,
                                 .degree = in.degree};
        TOV_TRY(subjectMaskDbf(pool, scene, {in.largeRegionFlag, in.faceRegionFlag}, in.subjectLabels.plane(),
                               map.plane()));
        (void)removeFarSpeckles(pool, map);
    }
    if (!matTryCreate(smooth, map.rows, map.cols, kU8)) return Status::noMemory;
    TOV_TRY(medianFilter(pool, map.plane(), smooth.plane(), 5));
    (void)regionThinDetailRestore(pool, in.extras, std::as_const(map).plane(), smooth.plane());
    TOV_TRY(matCopyTo(smooth, map));
    // Runs on the smoothed map but takes the face from `solved`, so the face gets back levels from
    // before the median.
    if (!in.largeRegionFlag) (void)singleFacePassDbf(in, {before.plane(), solved.plane(), map.plane()});
    return domainTransformSmooth(pool, map.plane(), 1, 12.0f, 6.0f);
}

}  // namespace tov
