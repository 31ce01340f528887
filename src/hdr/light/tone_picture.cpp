// The tone of a picture that was merged into light, set to all of it or to its halves side by side.
#include <algorithm>
#include <cstdlib>

#include "hdr/light/formats.h"
#include "hdr/light/tone_stages.h"
#include "hdr/shot/refuse_shot.h"
#include "hdr/shot/tone_tables.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/stage_task.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

/// What follows from the strength of the tone.
struct ToneChoice {
    // All four come from the strength alone, except the saturation, which also depends on how well
    // the frames matched.
    int contrast, saturation, black, gain;

    /// `more` is what the host adds to the saturation.
    ToneChoice(const ShotMatching& matching, int more, int tone) {
        const bool strong = tone >= 50;
        // Frames count as alike when the sizes of both offsets add up to less than 16: 7 and -8
        // do, 8 and -8 don't.
        const bool alike = std::abs(matching.matchOffsets[0]) + std::abs(matching.matchOffsets[1]) < 16;
        // A strength of 60 gives 20, 40 gives 30 and 26 gives 2, while 25 and below all give 10.
        // The value therefore doesn't rise steadily with the strength.
        contrast = strong ? 2 * tone - 100 : tone > 25 ? 2 * tone - 50 : 10;
        // At a strength of 70, frames that differ get 20, and frames that are alike get 90 plus
        // `more`. Below 50 both cases give 0.
        saturation = !alike ? std::max(tone - 50, 0) : strong ? 2 * tone - 50 + more : 0;
        black = strong ? 2 * (tone - 50) : 0;
        // Jumps at the limit: 49 gives 59, and 50 gives 80.
        gain = tone + (strong ? 30 : 10);
    }
};

/// Gives the host its settings back, which steps of a call change for the steps after them.
class HostTone {
  public:
    // Keeps a copy on entry and writes it back when the scope ends, so each early return restores
    // the settings too.
    explicit HostTone(KmeToneParams& params) : params_(params), host_(params) {}
    ~HostTone() { params_ = host_; }
    // A copy would write the settings back a second time, perhaps over newer ones.
    HostTone(const HostTone&) = delete;
    HostTone& operator=(const HostTone&) = delete;

  private:
    // A reference, so the settings must outlive this object.
    KmeToneParams& params_;
    const KmeToneParams host_;
};

/// Why light that was merged from `shot` can't become `out`; null: it can. Rows of light are as long as those
/// of `frame`, and lie as in its layout.
const char* misfit(const ShotFrames& shot, const __tag_PXFR_OFFSCREEN& frame,
                   const __tag_PXFR_OFFSCREEN& out) {
    // The first frame has to agree with the open shot, since the light was laid out by its format
    // and size.
    if (frame.format != shot.frameFormat || frame.width != shot.frameWidth ||
        frame.height != shot.frameHeight || !hasMergeInLight(frame.format))
        return "these aren't the frames that were merged into light";
    if (out.format != frame.format) return "the output has another format than the frames";
    // A smaller output is fine; its rows take only the beginning of the longer rows of light.
    if (out.width > frame.width || out.height > frame.height) return "the output is larger than the frames";
    // The planes are looked up only for the status that comes with them and are then dropped.
    Plane<uint8_t> planes[4];
    return planesOf(out, planes) == Status::ok ? nullptr : "the output lacks pixels";
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t KME_TonemapHighDynamicRangeImage_stage1(PlatMemHandle memory, KmeExpContext* context,
                                                const __tag_PXFR_OFFSCREEN* frames, int32_t toneOption,
                                                __tag_PXFR_OFFSCREEN* out, int32_t toneLevel,
                                                int32_t brightness, KmeProgressCallback, void*) {
    if (!context || !frames || !out) return TOV_INVALID;
    KmeExpContext& c = *context;
    const ToneChoice choice(c.matching, c.sceneValueA, toneLevel);
    // Stored in the context because `toneHalf` reads the strength from there. When the host calls
    // the stages itself, these values stay after the call.
    c.toneParams.toneLevel = toneLevel;
    c.toneParams.brightnessLevel = brightness;
    // The output takes the size of the merged area. This comes before `misfit`, which then judges
    // the new size.
    if (toneOption == 2) {
        out->width = c.extent.mergeRect.width;
        out->height = c.extent.mergeRect.height;
    }
    // Without merged rows there is nothing to compare, and `prepareTone` turns the call down
    // later.
    if (c.merged.mergedEvenRows)
        if (const char* const why = misfit(c.frames, frames[0], *out))
            return code(refuseShot(Status::invalid, why));
    // Rows of light follow each other without gaps, so their pitch is the width of the frames.
    if (toneOption != 2) c.merged.mergedLumaPitch = frames[0].width;
    setContrast(c.tone, choice.contrast);
    // `tablesFor` in tone_stages.cpp has the same limit of 50 for the tables that rows read, so
    // both have to change together.
    if (toneLevel >= 50) {
        KME_InitSaturationTableVyr(context, 0, choice.saturation);
    } else {
        KME_InitSaturationTable(context, 0, choice.saturation, 0);
    }
    KME_SetTonemapDetail(memory, context, 0, brightness, choice.black);
    // A format without a known layout leaves here before any gains are made; `toneRows` refuses
    // it.
    return layoutOf(out->format) ? code(prepareTone(context, *out, choice.gain)) : TOV_OK;
}

// Rows above the split. Strength and brightness are ignored here, as the first stage has already
// put them into the tables.
int32_t KME_TonemapHighDynamicRangeImage2_1(PlatMemHandle, KmeExpContext* context,
                                            const __tag_PXFR_OFFSCREEN*, int32_t,
                                            const __tag_PXFR_OFFSCREEN* out, int32_t, int32_t,
                                            KmeProgressCallback callback, void* userData) {
    return out ? code(toneHalf(context, *out, ToneHalf::upper, callback, userData)) : TOV_INVALID;
}
int32_t KME_TonemapHighDynamicRangeImage2_2(PlatMemHandle, KmeExpContext* context,
                                            const __tag_PXFR_OFFSCREEN*, int32_t,
                                            const __tag_PXFR_OFFSCREEN* out, int32_t, int32_t,
                                            KmeProgressCallback callback, void* userData) {
    return out ? code(toneHalf(context, *out, ToneHalf::lower, callback, userData)) : TOV_INVALID;
}

int32_t KME_TonemapHighDynamicRangeImage(PlatMemHandle memory, KmeExpContext* context,
                                         const __tag_PXFR_OFFSCREEN* frames, int32_t toneOption,
                                         __tag_PXFR_OFFSCREEN* out, int32_t toneLevel, int32_t brightness,
                                         KmeProgressCallback callback, void* userData) {
    // Has to come before `HostTone`, which refers to a member of the context.
    if (!context) return TOV_INVALID;
    const HostTone tone(context->toneParams);  // which whole runs go by
    const int32_t status = KME_TonemapHighDynamicRangeImage_stage1(memory, context, frames, toneOption, out,
                                                                   toneLevel, brightness, callback, userData);
    if (status != TOV_OK) return status;
    // The upper half goes to the pool without a callback, so the host hears only from the calling
    // thread. The task refers to local variables and reads the settings, so it must be joined
    // before `tone` puts the old ones back.
    StageTask upper(context->pool,
                    [&] { return toneHalf(context, *out, ToneHalf::upper, nullptr, nullptr); });
    // The lower half runs here to its end before the join, as declarators are evaluated from left
    // to right. The halves write separate rows.
    const Status lower = toneHalf(context, *out, ToneHalf::lower, callback, userData), above = upper.join();
    // Both halves are over by now. If both failed, the status of the lower one is returned.
    if (lower != Status::ok || above != Status::ok) return code(lower != Status::ok ? lower : above);
    context->outcome.progress = 100;
    // A host that answers 6 to the last report still gets the status for a stop, though the
    // picture is finished.
    return callback && callback(100, 0, userData) == 6 ? TOV_OVER_TIME : TOV_OK;
}
