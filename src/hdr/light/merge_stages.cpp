// The last stages of KME_AlignHighDynamicRangeImage for hosts that take them one by one: from measured shifts
// to merged rows. Every layout has merge functions of its own, with as many arguments as it has planes.
#include <array>
#include <tuple>

#include "hdr/motion/registration.h"
#include "tovalin/toolkit/hdr_merge.h"
#include "tovalin/toolkit/hdr_motion.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;

bool isShot(const KmeExpContext* context, const Image* frames, int32_t count) {
    return context && frames && count >= 1 && count <= 3;
}

/// Calls merge functions with the planes of all frames.
class Merge {
  public:
    Merge(KmeExpContext* context, const Image* frames, int count, KmeProgressCallback progress,
          void* userData)
        : context_(context), first_(pitchedFrames(frames, 1)[0]), progress_(progress), userData_(userData) {
        for (size_t k = 0; k < static_cast<size_t>(count); ++k)
            for (size_t p = 0; p < 3; ++p) planes_[p][k] = frames[k].planes[p];
    }

    /// `head` comes before the context, `more` between the first planes and the sizes, `last` at the end.
    template <class Function, class Head, class... More, class... Last>
    int32_t packed(Function merge, Head head, std::tuple<More...> more, Last... last) const {
        return call(merge, head, more, std::tuple(), last...);
    }
    template <class Function, class Head, class... More, class... Last>
    int32_t pairs(Function merge, Head head, std::tuple<More...> more, Last... last) const {
        return call(merge, head, more, std::tuple(planes_[1].data(), first_.pitches[1]), last...);
    }
    template <class Function, class Head, class... More, class... Last>
    int32_t planar(Function merge, Head head, std::tuple<More...> more, Last... last) const {
        return call(merge, head, more,
                    std::tuple(planes_[1].data(), first_.pitches[1], planes_[2].data(), first_.pitches[2]),
                    last...);
    }

  private:
    template <class Function, class Head, class More, class Chroma, class... Last>
    int32_t call(Function merge, Head head, const More& more, const Chroma& chroma, Last... last) const {
        return std::apply(
            merge, std::tuple_cat(std::tuple(head, context_, planes_[0].data()), more,
                                  std::tuple(first_.width, first_.height, first_.pitches[0]), chroma,
                                  std::tuple(&context_->extent.mergeRect.left, nullptr, nullptr, progress_,
                                             userData_, last...)));
    }

    KmeExpContext* context_;
    Image first_;
    KmeProgressCallback progress_;
    void* userData_;
    std::array<std::array<const uint8_t*, 3>, 3> planes_{};
};

}  // namespace
}  // namespace tov

using namespace tov;

int32_t KME_AlignHighDynamicRangeImage_dual_Stage3(PlatMemHandle memory, KmeExpContext* context,
                                                   const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                                   int32_t frameCount, const __tag_PXFR_OFFSCREEN* toneFrames,
                                                   int32_t toneOption, KmeProgressCallback progress,
                                                   void* userData) {
    if (!isShot(context, frames, frameCount) || !toneFrames) return TOV_INVALID;
    const HdrShift* const shifts = context->alignment.alignOffsets.data();
    int32_t status = KME_AlignmentByRef_Local_Post(memory, context, frames, kHdrRoles, &shifts[kDarkest].dx,
                                                   progress, userData);
    if (status != TOV_OK) return status;
    const __tag_point align[3] = {
        {shifts[0].dx, shifts[0].dy}, {shifts[1].dx, shifts[1].dy}, {shifts[2].dx, shifts[2].dy}};
    KME_GetCropImageAlignSize(context, align, 3, frames[0].width, frames[0].height, nullptr);
    context->extent.mergeRect = {0, 0, frames[0].width,
                                 frames[0].height};  // the tone is set to the end of each row
    const bool pairs = frames[0].format >= TOV_NV12 && frames[0].format <= TOV_LPI422H;
    context->merged.mergedChromaPitch1 = pairs ? frames[0].width : frames[0].width / 2;
    context->merged.mergedChromaPitch2 = frames[0].width / 2;
    return KME_BlendingImageYUYV422Interleave_dual_Stage1(memory, context, nullptr, frameCount, toneFrames,
                                                          toneOption, frames[0].width, 0, nullptr, 0, nullptr,
                                                          progress, userData);
}

int32_t KME_AlignHighDynamicRangeImage_Stage4_Thread(const KmeBandRange* band, KmeExpContext* context,
                                                     const __tag_PXFR_OFFSCREEN* frames, int64_t,
                                                     int32_t frameCount, int64_t, int64_t, int64_t,
                                                     KmeProgressCallback progress, void* userData) {
    if (!band || !isShot(context, frames, frameCount)) return TOV_INVALID;
    const Merge merge(context, frames, frameCount, progress, userData);
    const std::tuple count(frameCount);
    switch (frames[0].format) {
        case TOV_YUYV:
            return merge.packed(KME_CombineYUYV422_Stage2_Thread, band, count);
        case TOV_NV12:
        case TOV_NV21:
            return merge.pairs(KME_CombineNV21NV12_Stage2_Thread, band, count);
        case TOV_LPI422H:
            return merge.pairs(KME_CombineLPI422H_Stage2_Thread, band, count);
        case TOV_I420:
        case TOV_YV12:
            return merge.planar(KME_CombineI420_Stage2_Thread, band, count);
        case TOV_I422H:
            return merge.planar(KME_CombineI422H_Stage2_Thread, band, count);
        default:
            return TOV_OK;
    }
}

static int32_t joinBands(PlatMemHandle memory, KmeExpContext* context, const Image* frames,
                         int32_t frameCount, KmeProgressCallback progress, void* userData) {
    const Merge merge(context, frames, frameCount, progress, userData);
    const std::tuple count(frameCount);
    switch (frames[0].format) {
        case TOV_YUYV:
            return merge.packed(KME_CombineYUYV422_Stage_Post, memory, count);
        case TOV_NV12:
        case TOV_NV21:
            return merge.pairs(KME_CombineNV21NV12_Stage_Post, memory, count);
        case TOV_LPI422H:
            return merge.pairs(KME_CombineLPI422H_Stage_Post, memory, count);
        case TOV_I420:
        case TOV_YV12:
            return merge.planar(KME_CombineI420_Stage_Post, memory, count);
        case TOV_I422H:
            return merge.planar(KME_CombineI422H_Stage_Post, memory, count);
        default:
            return TOV_OK;
    }
}

int32_t KME_AlignHighDynamicRangeImage_Stage5(PlatMemHandle memory, KmeExpContext* context,
                                              const __tag_PXFR_OFFSCREEN* frames, int64_t, int32_t frameCount,
                                              int64_t, int64_t, int64_t, KmeProgressCallback progress,
                                              void* userData) {
    if (!isShot(context, frames, frameCount)) return TOV_INVALID;
    const int32_t status = joinBands(memory, context, frames, frameCount, nullptr, nullptr);
    if (!progress) return status;
    context->outcome.progress += 4;
    if (progress(context->outcome.progress, 0, userData) == 6) return TOV_OVER_TIME;
    ++context->outcome.progress;
    return status;
}

int32_t KME_AlignHighDynamicRangeImageToneStage4Thread(PlatMemHandle memory, const KmeBandRange* band,
                                                       KmeExpContext* context,
                                                       const __tag_PXFR_OFFSCREEN* frames,
                                                       KmeProgressCallback progress, void* userData) {
    if (!band || !context || !isShot(context, frames, context->frames.frameCount)) return TOV_INVALID;
    const Merge merge(context, frames, context->frames.frameCount, progress, userData);
    const int32_t tone = context->toneParams.toneLevel;
    constexpr std::tuple<> none;
    switch (const Image& f = frames[0]; f.format) {
        case TOV_YUYV:
            return merge.packed(KME_CombineYUYV422ToneThread, band, none, tone);
        case TOV_NV12:
        case TOV_NV21:
            return merge.pairs(KME_CombineNV21NV12ToneThread, band, none, 21, tone);
        case TOV_LPI422H:
            return merge.pairs(KME_CombineLPI422H4ToneThread, band, none, tone);
        case TOV_I420:
            return merge.planar(KME_CombineI420ToneThread, band, none, tone);
        case TOV_BAYER_RGGB:
        case TOV_BAYER_GRBG:
        case TOV_BAYER_GBRG:
        case TOV_BAYER_BGGR: {
            uint8_t* planes[3] = {};
            for (int k = 0; k < context->frames.frameCount; ++k) planes[k] = frames[k].planes[0];
            return KME_CombineRAW10_BayerToneThread(memory, band, context, planes, f.width, f.height,
                                                    f.pitches[0], &context->extent.mergeRect.left, nullptr,
                                                    nullptr, progress, userData, tone);
        }
        default:
            return TOV_UNSUPPORTED;
    }
}
