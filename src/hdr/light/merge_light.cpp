// A whole shot merged into linear light, whose tone the host sets afterwards. Halves of the picture are
// worked on side by side.
#include <algorithm>

#include "hdr/light/formats.h"
#include "hdr/light/local_weights.h"
#include "hdr/light/shot_stages.h"
#include "hdr/motion/progress.h"
#include "hdr/motion/registration.h"
#include "hdr/shot/refuse_shot.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/stage_task.h"

namespace tov {
namespace {

using Image = __tag_PXFR_OFFSCREEN;

// Runs the steps in a fixed order, each relying on what the one before has left in the context:
// open, measure, weigh, merge, join. A step that fails, or a host that stops, ends the run with
// that status. One object serves one run, since frames_ and the progress change along the way.
class LightMerge {
  public:
    LightMerge(KmeExpContext& context, const Image* frames, int count, const HostProgress& progress)
        : c_(context), frames_(frames), count_(count), progress_(progress) {}

    /// `rows` is null, or where the host wants the light, and `option` how.
    Status run(const Image* rows, int option) {
        if (!hasMergeInLight(frames_[0].format))
            return refuseShot(Status::unsupported, "frames of this format can't be merged into light");
        TOV_TRY(openShot(c_, frames_, count_));
        // From here on the context's list replaces the host's; weigh and openMerge go by kHdrRoles
        // instead of count_.
        frames_ = c_.frames.inputFrames;
        const Layout& layout = *layoutOf(c_.frames.frameFormat);
        // Missing planes are found before any measuring starts. Split rows need two images, other
        // options one.
        for (int i = 0; rows && i < (option == kSplitRows ? 2 : 1); ++i)
            for (int p = 0; p < layout.planes; ++p)
                if (!rows[i].planes[p])
                    return refuseShot(Status::noMemory, "a plane for the light is missing");
        TOV_TRY(measureShot(c_, frames_, count_, progress_));
        progress_.done = count_;  // the search for shifts has steps of its own
        TOV_TRY(report(5));
        TOV_TRY(weigh());
        TOV_TRY(report(5));
        Image own{};
        if (!rows) {
            TOV_TRY(openRows(layout, own));
            rows = &own;
            option = 0;
        }
        // With split rows, entry 1 points to the host's second image and entries 0 and 2 to the
        // first; otherwise all three share one.
        std::array<Image, 3> light;  // one for each frame, though the host has one or two
        light.fill(frames_[0]);      // in whose layout it lies
        for (size_t i = 0; i < light.size(); ++i)
            std::copy_n(rows[option == kSplitRows && i == 1 ? 1 : 0].planes, 4, light[i].planes);
        const Status merged = merge(light.data(), option);
        // This also gives up the planes that openRows made, as they live in c_.merged.
        if (merged != Status::ok) c_.merged = {};  // a part of a picture has no tone
        return merged;
    }

  private:
    Status report(int more) {
        progress_.done += more;
        return progress_.report() ? Status::ok : Status::overTime;
    }

    /// Which frame each cell comes from.
    Status weigh() {
        const auto half = [this](BlockHalf h) {
            return weighHalf(c_, frames_, kHdrRoles, c_.alignment.alignOffsets, h);
        };
        StageTask upper(c_.pool, [&] { return half(BlockHalf::upper); });
        // The lower half runs on this thread. Its status is kept until the upper one has been
        // joined, because that task still uses half from this stack frame. If both fail, the upper
        // half's status is returned.
        const Status lower = half(BlockHalf::lower);
        TOV_TRY(upper.join());
        return lower;
    }

    Status merge(const Image* light, int option) {
        TOV_TRY(openMerge(c_, frames_, light, option, {}));
        TOV_TRY(report(10));
        TOV_TRY(mergeHalves());
        TOV_TRY(joinRows(c_, c_.frames.frameFormat));
        TOV_TRY(report(14));
        // Whatever has been counted so far, the progress ends at 49.
        return report(49 - progress_.done);
    }

    Status mergeHalves() {
        const int half = c_.extent.toneSplitRow, height = c_.extent.mergeRect.height;
        const auto band = [this](const KmeBandRange& range) { return mergeRows(range, c_, frames_, {}); };
        // If lightOvertakes holds, the task gets no pool to run beside the lower half, whose light
        // could land on rows that the upper one hasn't read yet.
        StageTask upper(lightOvertakes(c_, frames_, count_) ? nullptr : c_.pool, [&] {
            return band({0, 0, half, 0});
        });
        const Status lower = band({1, half, height, half});
        TOV_TRY(upper.join());
        return lower;
    }

    /// Room for all planes, in the context.
    Status openRows(const Layout& layout, Image& rows) {
        // Counted in samples of 16 bits. For 4000 by 3000 with chroma halved both ways, luma takes
        // 12,000,000 and each chroma plane 2000 * 1500 = 3,000,000, together 18,000,000. A packed
        // layout has two samples a pixel in one plane; its other two pointers end up just past the
        // buffer.
        const int width = c_.frames.frameWidth, height = c_.frames.frameHeight;
        const bool packed = layout.planes == 1;
        const int64_t luma = int64_t{width} * height * (packed ? 2 : 1);
        const int64_t chroma = packed ? 0 : int64_t{width} / 2 * layout.u.row(height);
        c_.merged.mergedLight = Buf<uint16_t>::alloc(luma + 2 * chroma);
        if (!c_.merged.mergedLight) return Status::noMemory;
        int p = 0;
        for (const int64_t first : {int64_t{0}, luma, luma + chroma})
            rows.planes[p++] = reinterpret_cast<uint8_t*>(c_.merged.mergedLight.data() + first);
        return Status::ok;
    }

    KmeExpContext& c_;
    const Image* frames_;
    int count_;
    HostProgress progress_;
};

}  // namespace
}  // namespace tov

int32_t KME_AlignHighDynamicRangeImage(PlatMemHandle, KmeExpContext* context,
                                       const __tag_PXFR_OFFSCREEN* frames, int64_t, int32_t frameCount,
                                       const __tag_PXFR_OFFSCREEN* toneFrames, int32_t toneOption, int64_t,
                                       int64_t, KmeProgressCallback progressCallback, void* userData) {
    // Has to come before context is dereferenced below.
    if (const char* const why = tov::faultOf(context, frames, frameCount, 2))
        return tov::code(tov::refuseShot(tov::Status::invalid, why));
    const tov::WorkMemory callers(context->memory);
    return tov::code(
        tov::LightMerge(*context, frames, frameCount, {context->outcome.progress, progressCallback, userData})
            .run(toneFrames, toneOption));
}
