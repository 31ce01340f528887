#include "hdr/masks/portrait.h"

#include <algorithm>

#include "engine/mat/colour.h"
#include "engine/mat/map_pixels.h"
#include "engine/mat/resize.h"
#include "engine/mat/rotate.h"
#include "hdr/masks/stages.h"
#include "segmentation/model.h"
#include "tovalin/segmentation.h"

namespace tov {
namespace {

constexpr int kPortraitModel = 35;

Status uprightImage(QcvParallelPool* pool, const Yuv444& frame, int turn, ImageMat& network) {
    ImageMat bgr, upright;
    if (!matTryCreate(bgr, frame.y.rows, frame.y.cols, kU8C3)) return Status::noMemory;
    mapPixels(pool, bgr.plane<Bgr>(), frame.y.plane<const uint8_t>(), frame.u.plane<const uint8_t>(),
              frame.v.plane<const uint8_t>(), yuvPixelToBgr);
    TOV_TRY(rotateMat(pool, turn, bgr, upright));
    return resizeBilinear(pool, upright.plane<const Bgr>(), network.plane<Bgr>());
}

Status askSegmentation(const HdrFrames& run, SegEngine* engine, int turn, ImageMat& mask) {
    int32_t width = 0, height = 0, channels = 0;
    TOV_TRY(statusOf(KSEG_GetSegWHC(engine, &width, &height, &channels)));
    ImageMat network, answer;
    if (!matTryCreate(network, height, width, kU8C3) || !matTryCreate(answer, height, width, kU8)) {
        return Status::noMemory;
    }
    TOV_TRY(uprightImage(run.pool, run.frames[run.bright].work, turn, network));
    TOV_TRY(statusOf(KSEG_DoSegment(engine, network.data, answer.data)));
    return hdrPlacePortrait(run.pool, answer, turn, mask);
}

}  // namespace

int hdrPortraitTurn(const HdrFrames& run, const HdrPeople& people) {
    const auto& [face, head] = people.firstFace;
    if (head != Head::left) return head == Head::up ? 0 : head == Head::right ? 270 : 180;
    const ImageMat& luma = run.frames[run.bright].work.y;
    const int left = std::clamp(face.left, 0, luma.cols), right = std::clamp(face.right, left, luma.cols);
    const auto white = [](uint8_t y) { return y > 250; };
    int64_t balance = 0;
    for (int y = std::max(face.top, 0); y < std::min(face.bottom, luma.rows); ++y) {
        const uint8_t* const row = luma.row(y);
        balance += std::count_if(row + right, row + luma.cols, white) - std::count_if(row, row + left, white);
    }
    return balance > 0 ? 270 : 90;
}

Status hdrPlacePortrait(QcvParallelPool* pool, ImageMat& answer, int turn, ImageMat& mask) {
    const Plane<uint8_t> people = answer.plane();
    int low = 255, high = 0;
    for (int y = 0; y < people.height; ++y) {
        const auto [least, most] = std::minmax_element(people.row(y), people.row(y) + people.width);
        low = std::min<int>(low, *least);
        high = std::max<int>(high, *most);
    }
    const int range = high - low;
    mapPixels(pool, people, answer.plane<const uint8_t>(),
              [=](int p) { return range > 0 ? 255 * (p - low) / range : 0; });
    ImageMat turned;
    TOV_TRY(rotateMat(pool, (360 - turn) % 360, answer, turned));
    return resizeBilinear(pool, turned.plane<const uint8_t>(), mask.plane());
}

Status hdrFindPortrait(const HdrFrames& run, HdrPeople& people) {
    if (!clearedMask(people.portraitMask, run.brightFrame().work.y)) return Status::noMemory;
    if (people.faceCount == 0) return Status::ok;
    SegEngine* engine = nullptr;
    const int32_t made = KSEG_Init(nullptr, kPortraitModel, &engine);
    const Status status =
        made != 0 ? statusOf(made)
                  : askSegmentation(run, engine, hdrPortraitTurn(run, people), people.portraitMask);
    KSEG_Uninit(&engine);
    return status;
}

}  // namespace tov
