/*
 * Finds the outline of people in the bright frame and brings it to working size. hdrFindPortrait
 * empties the mask, has hdrPortraitTurn choose a rotation from the first face and runs the
 * segmentation. The same turn goes into the preprocessing and into hdrPlacePortrait, which undoes
 * it before resizing, so both must agree. cutImgLumRange stands apart from this and rescales luma
 * in place.
 */
#include "hdr/masks/portrait.h"

#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "base/numeric.h"
#include "hdr/masks/frame_people.h"
#include "hdr/masks/stages.h"
#include "mat/rotate.h"
#include "segmentation/status.h"
#include "tovalin/segmentation.h"

namespace tov {
namespace {

constexpr int kPortraitModel = 35;

/// Where people are in a frame that has to be turned clockwise by `turn` degrees for them to stand upright.
Status detectPotraitInImg(QcvParallelPool* pool, const Yuv444& frame, int turn, ImageMat& mask) {
    // Owns the engine, so that each early return below releases it through the destructor.
    struct Engine {
        SegEngine* engine = nullptr;
        ~Engine() { KSEG_Uninit(&engine); }
    } people;
    TOV_TRY(statusOf(KSEG_Init(WorkMemory::current(), kPortraitModel, &people.engine)));
    int32_t width = 0, height = 0, classes = 0;
    TOV_TRY(statusOf(KSEG_GetSegWHC(people.engine, &width, &height, &classes)));
    // hdrPlacePortrait reads a second plane of scores, which exists only with two classes or more.
    if (classes < 2) return Status::unsupported;

    HdrNv21 image;
    TOV_TRY(image.make(frame));
    const int64_t pixels = int64_t{width} * height;
    const auto input = Buf<uint8_t>::alloc(3 * pixels);
    const auto scores = Buf<float>::alloc(classes * pixels);
    if (!input || !scores) return Status::noMemory;
    const __tag_PXFR_OFFSCREEN record = image.record();
    TOV_TRY(statusOf(KSEG_PreProcess(people.engine, &record, nullptr, turn, input.data())));
    TOV_TRY(statusOf(KSEG_DoSegment_Floatout(people.engine, input.data(), scores.data())));
    return hdrPlacePortrait(pool, scores.data(), {width, height}, turn, mask);
}

}  // namespace

int hdrPortraitTurn(const HdrFrames& run, const HdrPeople& people) {
    const auto& [face, head] = people.firstFace;
    // Only Head::left is checked against the picture; the other directions are taken as they are.
    if (head != Head::left) return head == Head::up ? 0 : head == Head::right ? 270 : 180;
    const ImageMat& luma = run.frames[run.bright].work.y;
    // Clamping keeps 0 <= left <= right <= cols, so both counts below stay within the row even
    // when the face reaches out of the frame.
    const int left = std::clamp(face.left, 0, luma.cols), right = std::clamp(face.right, left, luma.cols);
    const auto white = [](uint8_t y) { return y > 250; };
    int64_t balance = 0;
    for (int y = std::max(face.top, 0); y < std::min(face.bottom, luma.rows); ++y) {
        const uint8_t* const row = luma.row(y);
        // White to the right of the face counts up, white to the left counts down: 40 against 15
        // adds 25 for this row. A positive sum turns by 270, a tie or less by 90.
        balance += std::count_if(row + right, row + luma.cols, white) - std::count_if(row, row + left, white);
    }
    return balance > 0 ? 270 : 90;
}

Status hdrPlacePortrait(QcvParallelPool* pool, const float* scores, MatSize size, int turn, ImageMat& mask) {
    ImageMat answer, turned;
    if (!matTryCreate(answer, size.height, size.width, kU8)) return Status::noMemory;
    const int64_t pixels = answer.total();
    const auto share = Buf<float>::alloc(pixels);
    if (!share) return Status::noMemory;
    for (int64_t i = 0; i < pixels; ++i) {
        // The share of the person among both exponentials: scores of 2 for the person and 0 for
        // the background give 7.39 / 8.39, about 0.88.
        const float person = std::exp(scores[pixels + i]);
        share[i] = person / (person + std::exp(scores[i]));
    }
    const auto [low, high] = std::minmax_element(share.begin(), share.end());
    // With shares from 0.2 to 0.8, a share of 0.5 becomes 255 / 0.6 * 0.3, cut down to 127. Equal
    // shares everywhere have no range to divide by and give 0.
    const float least = *low, range = *high - least;
    for (int64_t i = 0; i < pixels; ++i)
        answer.data[i] = range > 0 ? truncSat<uint8_t>(255 / range * (share[i] - least)) : 0;
    // Completes the full circle: a turn of 90 is undone by 270, and the remainder keeps a turn of
    // 0 at 0.
    TOV_TRY(rotateMat(pool, (360 - turn) % 360, answer, turned));
    return hdrResizeMaskBilinear(turned.plane<const uint8_t>(), mask.plane());
}

Status hdrResizeMaskBilinear(Plane<const uint8_t> source, Plane<uint8_t> mask) {
    struct Tap {
        int32_t at;
        float weight;  // of the next one
    };
    // Columns are the same for every row, so their taps are worked out once.
    const auto taps = Buf<Tap>::alloc(mask.width);
    if (!taps) return Status::noMemory;
    // The first and last pixels of both lie on each other.
    const auto tap = [](int i, int from, int to) -> Tap {
        // From 3 pixels to 5, pixel 3 lies at 3 * 2 / 4 = 1.5, halfway between 1 and 2. A target
        // of a single pixel takes the last source pixel.
        const float at =
            to > 1 ? static_cast<float>(i) * static_cast<float>(from - 1) / static_cast<float>(to - 1)
                   : static_cast<float>(from - 1);
        // The last pixel would start at from - 1 and have no next one. It starts one earlier with
        // weight 1 instead: at 2 of 3 pixels it becomes pixel 1 with the whole weight on pixel 2.
        const int whole = std::min(static_cast<int>(at), std::max(from - 2, 0));
        return {whole, from > 1 ? at - static_cast<float>(whole) : 0};
    };
    for (int x = 0; x < mask.width; ++x) taps[x] = tap(x, source.width, mask.width);
    for (int y = 0; y < mask.height; ++y) {
        const Tap ty = tap(y, source.height, mask.height);
        const uint8_t* const upper = source.row(ty.at);
        const uint8_t* const lower = source.row(std::min(ty.at + 1, source.height - 1));
        for (int x = 0; x < mask.width; ++x) {
            const Tap& tx = taps[x];
            const int next = std::min(tx.at + 1, source.width - 1);
            // Rows are rounded down before they are mixed.
            const auto mix = [&](const uint8_t* row) {
                return std::trunc(tx.weight * row[next] + (1 - tx.weight) * row[tx.at]);
            };
            mask.at(x, y) = static_cast<uint8_t>(ty.weight * mix(lower) + (1 - ty.weight) * mix(upper));
        }
    }
    return Status::ok;
}

void cutImgLumRange(Plane<int16_t> luma, int high, int low, int scale) {
    for (int y = 0; y < luma.height; ++y)
        for (int x = 0; x < luma.width; ++x) {
            int16_t& v = luma.at(x, y);
            // With `low` 100, `high` 200 and `scale` 250, luma 140 becomes 40 * 250 / 100 = 100,
            // while 90 gives 0 and 230 gives 250. The product is formed in 64 bits, as it may not
            // fit an int.
            const int64_t above = std::max(std::min<int>(v, high), low) - int64_t{low};
            v = static_cast<int16_t>(div0(above * scale, int64_t{high} - low));
        }
}

Status hdrFindPortrait(const HdrFrames& run, HdrPeople& people) {
    const Yuv444& frame = run.brightFrame().work;
    // Emptied before anything can end early, so no face or a failed segmentation leaves an empty
    // mask. The face check must come before hdrPortraitTurn, which reads the first face.
    if (!clearedMask(people.portraitMask, frame.y)) return Status::noMemory;
    if (people.faceCount == 0) return Status::ok;
    // Without an outline the picture is still good.
    const Status status =
        detectPotraitInImg(run.pool, frame, hdrPortraitTurn(run, people), people.portraitMask);
    return status == Status::noMemory ? status : Status::ok;
}

}  // namespace tov
