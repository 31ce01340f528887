/*
 * Detects faces, extracts their skin and paints or extends skin masks. A planar frame is first
 * turned into an image with interleaved chroma of half the size; the detector's windows are shrunk
 * to the face and stored in a list, which later supplies the extractor with rectangles and angles.
 * Both engines are created and released within one call and use the current work memory. Of a
 * failed extraction, only a lack of memory is reported.
 */
#include "hdr/masks/frame_people.h"

#include <algorithm>
#include <cstdlib>
#include <span>

#include "base/work_memory.h"
#include "imgproc/image/layout.h"
#include "mat/map_pixels.h"
#include "tovalin/faces.h"
#include "tovalin/skin.h"

namespace tov {
namespace {

constexpr int kMostDetected = 5;

/// The skin extractor counts angles by where the chin points: at 90 degrees to the right.
constexpr int64_t degreesOf(Head head) {
    // `Head` names the side where the top of the head lies, so with `left` the chin points right.
    switch (head) {
        case Head::left:
            return 90;
        case Head::down:
            return 180;
        case Head::right:
            return 270;
        default:
            return 0;
    }
}

/// The detector's windows show faces with what surrounds them: from ear to ear, a face fills seven tenths of
/// their side. One that the frame's edge cuts fills its window up to there, which ends up to a tenth of its
/// side before the edge.
void leaveOutSurroundings(int32_t& low, int32_t& high, int size) {
    // Both limits come from the original length, before either end moves. A side from 50 to 150 in
    // a wide frame becomes 65 to 135; one from 5 to 105 keeps its low end and becomes 5 to 90.
    const int length = high - low, margin = 3 * length / 20, onEdge = length / 10;
    if (low > onEdge) low += margin;
    if (high < size - 1 - onEdge) high -= margin;
}

/// The widened side of a face, as a band over its body: pixels from `begin` to `end` around `middle`.
struct Band {
    int begin, end, middle;

    // A face from 100 to 200 gives 50 to 250, twice its width. `middle` follows the clipped band:
    // a face from 0 to 100 gives 0 to 150 with middle 75, not 50. It must stay declared last,
    // since members are initialised in declaration order.
    Band(int low, int high, int size)
        : begin(std::max((3 * low - high + 1) / 2, 0)),
          end(std::min((3 * high - low + 1) / 2, size)),
          middle((begin + end) / 2) {}
};

}  // namespace

void FaceList::take(const __tag_rect* rects, const int32_t* heads, int n, int scale) {
    count = std::clamp(n, 0, capacity);
    for (int i = 0; i < count; ++i) {
        const __tag_rect& r = rects[i];
        faces[i] = {{r.left / scale, r.top / scale, r.right / scale, r.bottom / scale},
                    heads ? headFrom(heads[i]) : Head::up};
    }
}

void FaceList::keepInside(int right, int bottom) {
    int kept = 0;
    for (int i = 0; i < count; ++i) {
        const __tag_rect& r = faces[i].rect;
        const __tag_rect cut{std::clamp(r.left, 0, right), std::clamp(r.top, 0, bottom),
                             std::clamp(r.right, 0, right), std::clamp(r.bottom, 0, bottom)};
        // Kept faces move forward over dropped ones and retain their order. `cut` is complete
        // before the write, which may hit the very face `r` refers to.
        if (cut.left < cut.right && cut.top < cut.bottom) faces[kept++] = {cut, faces[i].head};
    }
    count = kept;
}

void hdrPlanarToSemiPlanar420(Plane<const uint8_t> u, Plane<const uint8_t> v, Plane<ChromaPair> vu) {
    const auto mean = [](Plane<const uint8_t> plane, int x, int y) {
        const uint8_t* const upper = plane.row(2 * y) + 2 * x;
        const uint8_t* const lower = plane.row(2 * y + 1) + 2 * x;
        return static_cast<uint8_t>((upper[0] + upper[1] + lower[0] + lower[1] + 2) >> 2);
    };
    for (int y = 0; y < vu.height; ++y) {
        ChromaPair* const out = vu.row(y);
        // V comes first in each pair, as NV21 requires.
        for (int x = 0; x < vu.width; ++x) out[x] = {mean(v, x, y), mean(u, x, y)};
    }
}

Status HdrNv21::make(const Yuv444& frame) {
    luma = frame.y;  // records can't say that it is only read
    // Halving drops an odd last row or column, so the 2 x 2 reads of the averaging stay inside the
    // frame.
    if (!matTryCreate(vu, frame.y.rows / 2, frame.y.cols / 2, kU8C2)) return Status::noMemory;
    hdrPlanarToSemiPlanar420(frame.u.plane<const uint8_t>(), frame.v.plane<const uint8_t>(),
                             vu.plane<ChromaPair>());
    return Status::ok;
}

Status hdrDetectFaces(const __tag_PXFR_OFFSCREEN& image, int scale, FaceList& faces) {
    const PlatMemHandle memory = WorkMemory::current();
    KfdFaceHandle* detector = nullptr;
    // Only a lack of memory keeps it from being made.
    if (KFD_InitialFaceEngine(memory, &detector, KFD_UP_LEFT_RIGHT, scale, kMostDetected) != TOV_OK)
        return Status::noMemory;
    __tag_rect rects[kMostDetected];
    int32_t heads[kMostDetected];
    KfdFaceResult result{rects, 0, heads};
    const int32_t status = KFD_StillImageFaceDetection(memory, detector, &image, &result, nullptr, nullptr);
    // Released before the status is looked at, so a failed detection doesn't leak the detector;
    // `faces` is then left untouched.
    KFD_UninitialFaceEngine(memory, detector);
    if (status != TOV_OK) return static_cast<Status>(status);
    for (__tag_rect& r : std::span(rects).first(static_cast<size_t>(result.count))) {
        leaveOutSurroundings(r.left, r.right, image.width);
        leaveOutSurroundings(r.top, r.bottom, image.height);
    }
    faces.take(rects, heads, result.count, 1);
    return Status::ok;
}

Status hdrExtractSkin(const __tag_PXFR_OFFSCREEN& image, const FaceList& faces, Plane<uint8_t> skin) {
    for (int y = 0; y < skin.height; ++y) std::fill_n(skin.row(y), skin.width, uint8_t{0});
    std::array<__tag_rect, FaceList::capacity> rects;
    std::array<int64_t, FaceList::capacity> angles;
    for (int i = 0; i < faces.count; ++i) {
        rects[i] = faces.faces[i].rect;
        angles[i] = degreesOf(faces.faces[i].head);
    }
    const MskdImg frame{
        MSKD_NV21,
        image.width,
        image.height,
        {image.planes[0], image.planes[1]},
        {static_cast<int32_t>(lumaPlane(image).pitch), static_cast<int32_t>(chromaPlane(image).pitch)}};
    const MskdFaceInfo list{rects.data(), angles.data(), nullptr, faces.count};
    MskdMsk mask{skin.data, static_cast<int32_t>(skin.pitch), skin.width, skin.height};
    KseEngine* engine = nullptr;
    int64_t status = KSE_Create(WorkMemory::current(), &engine);
    if (status == 0) status = KSE_Image_SkinExtract(engine, &frame, &list, &mask);
    KSE_Release(engine);
    // Faces that nothing can be made of leave the mask as it is.
    return status == MSKD_NO_MEMORY ? Status::noMemory : Status::ok;
}

void hdrPaintBody(const Face& first, Plane<uint8_t> skin) {
    const auto& [face, head] = first;
    const auto paint = [&](Band across, int begin, int end, int nearest, bool columns) {
        // `i` runs along the body and `j` across it. At 20 pixels from the face and 30 from the
        // middle the value is 255 - 20 - 60 = 175. Pixels in the band are overwritten, also by 0.
        for (int i = std::max(begin, 0); i < end; ++i) {
            for (int j = across.begin; j < across.end; ++j) {
                const int value = 255 - std::abs(i - nearest) - 2 * std::abs(j - across.middle);
                (columns ? skin.row(i)[j] : skin.row(j)[i]) = static_cast<uint8_t>(std::max(value, 0));
            }
        }
    };
    const Band columns(face.left, face.right, skin.width), rows(face.top, face.bottom, skin.height);
    if (head == Head::up) paint(columns, face.bottom, skin.height, face.bottom, true);
    if (head == Head::down) paint(columns, 0, face.top, face.top, true);
    if (head == Head::left) paint(rows, face.right, skin.width, face.right, false);
    if (head == Head::right) paint(rows, 0, face.left, face.left, false);
}

void hdrAddShadows(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<uint8_t> skin) {
    // The ramp gives 255 at luma 64, 183 at 100 and 1 at 191; from 192 on it is negative and the
    // old value wins. Below 64 it would exceed 255.
    mapPixels(pool, skin, luma, Plane<const uint8_t>(skin),
              [](int y, int s) { return y < 64 ? 255 : std::max(383 - 2 * y, s); });
}

}  // namespace tov
