#include <algorithm>
#include <cstdlib>

#include "engine/mat/map_pixels.h"
#include "engine/mat/masks.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/masks/follow_guide.h"
#include "hdr/masks/lazy_snapping.h"
#include "hdr/masks/skin.h"

namespace tov {
namespace {

/// The widened side of a face, as a band over its body: pixels from `begin` to `end` around `middle`.
struct Band {
    int begin, end, middle;

    Band(int low, int high, int size)
        : begin(std::max((3 * low - high + 1) / 2, 0)),
          end(std::min((3 * high - low + 1) / 2, size)),
          middle((begin + end) / 2) {}
};

/// Writes a ramp that fades with the distance from the face and from the body's axis.
void paintBody(const Face& first, ImageMat& skin) {
    const auto& [face, head] = first;
    const auto paint = [&](Band across, int begin, int end, int nearest, bool columns) {
        for (int i = begin; i < end; ++i) {
            for (int j = across.begin; j < across.end; ++j) {
                const int value = 255 - std::abs(i - nearest) - 2 * std::abs(j - across.middle);
                (columns ? skin.row(i)[j] : skin.row(j)[i]) = static_cast<uint8_t>(std::max(value, 0));
            }
        }
    };
    const Band columns(face.left, face.right, skin.cols), rows(face.top, face.bottom, skin.rows);
    if (head == Head::up) paint(columns, face.bottom, skin.rows, face.bottom, true);
    if (head == Head::down) paint(columns, 0, face.top, face.top, true);
    if (head == Head::left) paint(rows, face.right, skin.cols, face.right, false);
    if (head == Head::right) paint(rows, 0, face.left, face.left, false);
}

/// Shadows must not be taken from the dark frame either.
void addShadows(QcvParallelPool* pool, const ImageMat& luma, ImageMat& skin) {
    mapPixels(pool, skin.plane(), luma.plane<const uint8_t>(), skin.plane<const uint8_t>(),
              [](int y, int s) { return y < 64 ? 255 : std::max(383 - 2 * y, s); });
}

}  // namespace

Status hdrSpreadSkin(const HdrFrames& run, HdrPeople& people, ImageMat& bright, ImageMat& dark) {
    maskAboveThreshold(run.pool, bright.plane(), bright.plane(), 128);
    maskAboveThreshold(run.pool, dark.plane(), dark.plane(), 128);
    ImageMat sure;
    TOV_TRY(matCopyTo(bright, sure));
    maskAnd(run.pool, bright.plane(), dark.plane(), sure.plane());
    if (std::any_of(sure.data, sure.data + sure.total(), [](uint8_t m) { return m != 0; })) {
        KME_Dilate_N(dark.plane(), 16);
        const Yuv444& darkFrame = run.darkFrame().work;
        TOV_TRY(lazy_snapping_uvmask(darkFrame.u.plane(), darkFrame.v.plane(), sure.plane(), dark.plane(),
                                     dark.plane()));
        hdrFillOutsideRect(dark.plane(), {2, 2, dark.cols - 2, dark.rows - 2});
    } else {
        matSetTo(dark, {});  // nothing to spread from
    }
    TOV_TRY(KME_BoxBlur_Byte(run.pool, bright.plane(), 16, BoxGain::twice));
    mapPixels(run.pool, people.skinMask.plane(), bright.plane<const uint8_t>(), dark.plane<const uint8_t>(),
              [](int near, int snapped) { return near && snapped ? 255 : 0; });

    const ImageMat& luma = run.brightFrame().work.y;
    TOV_TRY(matCopyTo(people.skinMask, people.softSkin));
    paintBody(people.firstFace, people.softSkin);
    addShadows(run.pool, luma, people.softSkin);
    return hdrFollowGuide(run.pool, luma, people.softSkin, 8, 1.0f);
}

}  // namespace tov
