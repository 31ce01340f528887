// The tone mapping of a picture that was merged as a whole: rows of 14-bit samples become the finished image,
// the upper half and the lower one side by side.
#include <algorithm>

#include "hdr/light/tone_lines.h"
#include "hdr/light/tone_stages.h"
#include "hdr/motion/progress.h"
#include "hdr/shot/merged_rows.h"
#include "hdr/shot/tone_gain.h"
#include "hdr/shot/tone_tables.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

/// How a stage reports its rows. `base` is what was reported before it.
enum class Reports {
    // Also what any other kind becomes when the host gave no callback.
    none,
    half,      ///< up to 50 more over the whole picture
    rest,      ///< up to twice what is missing to 99, then 100
    tail,      ///< 51 to 100 over the stage
    halfTail,  ///< up to 50 more over the stage
    whole,     ///< up to 100 over the whole picture
};

// Turns row numbers into the percentages a host expects. It starts from what was done before the
// stage, and each kind has its own formula and pace. A false result from any method has to end the
// stage.
class Progress {
  public:
    // Without a callback the kind becomes `none`, and that is what keeps `report` from calling a
    // null pointer. `height` is that of the whole picture, even for a stage that does only half of
    // it.
    Progress(const HostProgress& host, Reports kind, int first, int height)
        : host_(host),
          kind_(host.callback ? kind : Reports::none),
          base_(host.done),
          first_(first),
          height_(height) {}

    /// False when the caller wants to stop.
    bool start() { return !slow() || report(base_ + 1); }
    // Counts rows of the picture, not of the stage: a slow stage that begins at row 600 is first
    // heard from at row 640.
    bool row(int y) {
        if (kind_ == Reports::none || y % (slow() ? 128 : 32) != 0) return true;
        // At least 1, so that a stage that begins at the end of the picture doesn't divide by
        // zero.
        const int done = y - first_, rows = std::max(height_ - first_, 1);
        switch (kind_) {
            case Reports::none:
                return true;
            case Reports::half:
                // At row 600 of 1200 with 40 done before, 25 + 40 = 65 is reported.
                return report(y * 50 / height_ + base_);
            case Reports::rest:
                // Rows of the stage are set against the height of the picture, so a lower half
                // needs the doubled share. With 30 done and the stage starting at row 600 of 1200,
                // row 1176 would be 576 * 138 / 1200 + 30 = 96.
                return report(done * (198 - 2 * base_) / height_ + base_);
            case Reports::tail:
                // From row 600 of 1200, row 1152 gives 51 + 552 * 49 / 600 = 96. What was reported
                // before doesn't matter here.
                return report(51 + done * 49 / rows);
            case Reports::halfTail:
                // Like `tail`, measured over the rows of the stage, but added to what was done
                // before.
                return report(done * 50 / rows + base_);
            case Reports::whole:
                // Spreads what is missing to 100 over the picture: with 20 done, row 600 of 1200
                // gives 40 + 20 = 60.
                return report(y * (100 - base_) / height_ + base_);
        }
        return true;
    }
    // `whole` only stores 100 for the caller and doesn't call the host. `rest` does call it, so a
    // stop is still possible after the last row.
    bool end() {
        if (kind_ == Reports::whole) host_.done = 100;
        return kind_ != Reports::rest || report(100);
    }

  private:
    // These kinds call the host once at the start with one more than before, and then every 128
    // rows instead of every 32.
    bool slow() const { return kind_ == Reports::tail || kind_ == Reports::halfTail; }
    // An answer of 6 is the host's request to stop.
    bool report(int value) { return host_.callback(value, 0, host_.userData) != 6; }

    HostProgress host_;
    Reports kind_;
    int base_, first_, height_;
};

/// What the tone of a merged picture is made of.
struct ToneSources {
    // Borrowed from the context for one run of rows. Nothing here is owned, so the context has to
    // stay as it is until the run ends.
    const ShotMerged& merged;
    const HdrRect& mergeRect;
    ToneGains gains;
    const HdrToneTables& tables;
    const uint8_t* levels;  ///< of linear light
    // Decides between the plain and the strong chroma tables.
    int toneLevel;
};

/// By the order in which the layout stores its chroma; planar 4:2:0 has the second kind changed.
ToneTables tablesFor(const ToneSources& tone, const uint8_t* luma, uint32_t format) {
    constexpr int kStrongTone = 50;  // from this level on, colours take the strong tables
    // Table A serves both kinds of chroma below the limit; from there on B replaces it for one of
    // them.
    const uint8_t *const a = tone.tables.saturationTableA.data(), *const b =
                                                                      tone.tables.saturationTableB.data();
    if (tone.toneLevel < kStrongTone) return {luma, {a, a}};
    // The same order as in the `Vyr` functions of tone_lines.cpp, so a picture gets the same
    // colours by either way.
    return format == TOV_I420 || format == TOV_YV12 ? ToneTables{luma, {a, b}} : ToneTables{luma, {b, a}};
}

// Writes one row of luma and, where this row has chroma of its own, the chroma that goes with it.
void toneRow(const MergedRow& src, const Image& out, const Layout& layout, int y, const uint16_t* gain,
             const ToneTables& tables) {
    // The row number is widened before the product, so the offset into a large plane can't
    // overflow an int.
    const auto row = [&](int plane, int r) { return out.planes[plane] + int64_t{r} * out.pitches[plane]; };
    const int pairs = out.width / 2;
    toneLuma(src.luma, row(0, y), layout.y.step, out.width, gain, tables.luma);
    // Packed: chroma lies between the luma samples, at elements 1 and 3 of each four, so there is
    // no other plane to find.
    if (layout.planes == 1) {
        toneChroma(src.luma + 1, row(0, y) + 1, 4, pairs, tables.chroma[0]);
        toneChroma(src.luma + 3, row(0, y) + 3, 4, pairs, tables.chroma[1]);
        return;
    }
    const int chromaRow = layout.u.row(y);
    // Where two rows share their chroma, the even one writes it and the odd one has nothing left
    // to do. The second test keeps the last row of an odd height from writing past the chroma
    // plane.
    if ((layout.u.shiftY && y % 2) || chromaRow >= layout.u.row(out.height)) return;
    // Both kinds lie in turn in one merged row, the second one element after the first.
    if (layout.planes == 2) {
        toneChroma(src.chroma[0], row(1, chromaRow), 2, pairs, tables.chroma[0]);
        toneChroma(src.chroma[0] + 1, row(1, chromaRow) + 1, 2, pairs, tables.chroma[1]);
        return;
    }
    // Three planes: each kind has its own merged row and its own output plane.
    toneChroma(src.chroma[0], row(1, chromaRow), 1, pairs, tables.chroma[0]);
    toneChroma(src.chroma[1], row(2, chromaRow), 1, pairs, tables.chroma[1]);
}

/// Rows `first` to `end` - 1.
Status toneRows(const ToneSources& tone, const Image& to, int first, int end, Progress progress) {
    // An unknown layout, a picture that wasn't merged and an output without a first plane all end
    // here, before anything is allocated or reported.
    const Layout* const layout = layoutOf(to.format);
    if (!layout || !tone.merged.mergedEvenRows || !to.planes[0]) return Status::noMemory;
    const Image out = withPitches(to, *layout);
    // Each run has its own row of gains, so two halves side by side don't share one. It is longer
    // than the picture is wide by the room set aside for `toneGainLine`.
    const auto gain = Buf<uint16_t>::alloc(int64_t{out.width} + kToneLineRoom);
    if (!gain) return Status::noMemory;
    // Must live as long as `tables`, which keeps only a pointer into it.
    const auto light = toneOfLight(tone.tables, tone.levels);
    const ToneTables tables = tablesFor(tone, light.data(), out.format);
    // Only the slow kinds call the host here; the others go straight on to the rows.
    if (!progress.start()) return Status::overTime;
    for (int y = first; y < end; ++y) {
        // The host is asked before the row is made, so a stop leaves this row and those below it
        // unwritten.
        if (!progress.row(y)) return Status::overTime;
        // The gains of the row have to be ready before `toneRow` multiplies by them.
        toneGainLine(tone.gains, y, out.width, gain.data());
        toneRow(mergedRow(tone.merged, tone.mergeRect, *layout, y), out, *layout, y, gain.data(), tables);
    }
    // With `rest` the host may still stop here, and the result is `overTime` although each row has
    // been written.
    return progress.end() ? Status::ok : Status::overTime;
}

// Collects what a run needs from the context. The progress is given the full height rather than
// `end`, because its formulas for an upper half count over the whole picture.
Status toneRows(KmeExpContext& c, const Image& out, int first, int end, const HostProgress& host,
                Reports kind) {
    const WorkMemory callers(c.memory);
    return toneRows({c.merged,
                     c.extent.mergeRect,
                     {c.gain, c.tone.toneGainTable.data()},
                     c.tone,
                     c.gammaTable8,
                     c.toneParams.toneLevel},
                    out, first, end, Progress(host, kind, first, out.height));
}

/// What each layout's stages report.
Reports reportsOf(uint32_t format, ToneHalf half) {
    // The two halves of a layout have to add up for the host. For NV12 the upper half adds up to
    // 50 over the whole picture, so about 25 by the middle, and the lower one then runs from 51 to
    // 100.
    const bool upper = half == ToneHalf::upper;
    switch (format) {
        case TOV_NV12:
        case TOV_NV21:
            return upper ? Reports::half : Reports::tail;
        case TOV_I420:
        case TOV_YV12:
            return upper ? Reports::half : Reports::halfTail;
        case TOV_LPI422H:
            // Both halves count by the row of the picture, so the lower one goes on from the
            // middle of the range.
            return Reports::half;
        default:
            // The upper half is silent, and the lower one covers all that is missing.
            return upper ? Reports::none : Reports::rest;
    }
}

Status toneAll(KmeExpContext* context, const Image& out, int strength, const HostProgress& host,
               Reports kind) {
    // The gains come first, as the rows read them. All rows then run in one go on the calling
    // thread, without a split.
    TOV_TRY(prepareTone(context, out, strength));
    return toneRows(*context, out, 0, out.height, host, kind);
}

// Chroma lies within the luma plane, so one address and one pitch are enough; the others are left
// null and zero.
Image packed(int width, int height, int pitch, uint8_t* luma) {
    return {TOV_YUYV, width, height, {luma}, {pitch}};
}
// Luma and one plane of paired chroma. The caller names the format, since more than one layout
// looks like this.
Image pairs(uint32_t format, int width, int height, int pitch, uint8_t* luma, int pitch1, uint8_t* chroma) {
    return {format, width, height, {luma, chroma}, {pitch, pitch1}};
}
// Two chroma planes, each with its own pitch, in the order in which the arguments name them.
Image planar(uint32_t format, int width, int height, int pitch, uint8_t* luma, int pitch1, uint8_t* chroma1,
             int pitch2, uint8_t* chroma2) {
    return {format, width, height, {luma, chroma1, chroma2}, {pitch, pitch1, pitch2}};
}

}  // namespace

// Makes the tables for the whole picture and has to succeed before either half runs. Without
// merged rows it refuses with `noMemory`.
Status prepareTone(KmeExpContext* context, const Image& out, int strength) {
    if (!context || !context->merged.mergedEvenRows) return Status::noMemory;
    const PlatMemHandle memory = context->memory;
    const WorkMemory callers(memory);
    // The toolkit's result is cast straight to a `Status`, so the two sets of values have to
    // agree. A failure ends the call before the gains are made.
    TOV_TRY(static_cast<Status>(
        KME_GenerateTonemapping(memory, context, nullptr, nullptr, out.width, out.height, out.format)));
    return static_cast<Status>(KME_TonemapGainLUT(memory, context, strength));
}

// Upper rows end just before the split and lower ones begin at it, so the halves never write the
// same luma row and can run at once. The strength is read from the context, not passed in.
Status toneHalf(KmeExpContext* context, const Image& out, ToneHalf half, KmeProgressCallback callback,
                void* userData) {
    if (!context) return Status::noMemory;
    const bool upper = half == ToneHalf::upper;
    const int split = context->extent.toneSplitRow;
    // With a split of 0 the upper half is empty and succeeds at once, without a report; the lower
    // half then covers the whole picture.
    if (upper && split < 1) return Status::ok;
    return toneRows(*context, out, upper ? 0 : split, upper ? split : out.height,
                    {context->outcome.progress, callback, userData}, reportsOf(out.format, half));
}

}  // namespace tov

using namespace tov;

// Only prepares the tables: no row is written, and the callback is ignored. The two stages after
// it do the rows.
int32_t KME_TonemapYUYV422_Local(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                 int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                 int32_t strength, KmeProgressCallback, void*) {
    return code(prepareTone(context, packed(width, height, pitch, luma), strength));
}
// The strength isn't used, as it is already in the gains that the `Local` call made. This layout
// reports nothing for its upper half.
int32_t KME_TonemapYUYV422_stage1(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                  int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t,
                                  KmeProgressCallback callback, void* userData) {
    return code(toneHalf(context, packed(width, height, pitch, luma), ToneHalf::upper, callback, userData));
}
// Reports what is missing to 100, with a last call at the end.
int32_t KME_TonemapYUYV422_stage2(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                  int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t,
                                  KmeProgressCallback callback, void* userData) {
    return code(toneHalf(context, packed(width, height, pitch, luma), ToneHalf::lower, callback, userData));
}

// NV21 is handled as NV12 as well: the tables go by the order in which samples are stored, and
// both formats get the same ones and the same reports.
int32_t KME_TonemapNV21NV12_Local(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                  int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1,
                                  uint8_t* chroma, int32_t strength, KmeProgressCallback, void*, int32_t) {
    return code(prepareTone(context, pairs(TOV_NV12, width, height, pitch, luma, pitch1, chroma), strength));
}
int32_t KME_TonemapNV21NV12_stage1(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                   int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                   int32_t pitch1, uint8_t* chroma, int32_t, KmeProgressCallback callback,
                                   void* userData, int32_t) {
    return code(toneHalf(context, pairs(TOV_NV12, width, height, pitch, luma, pitch1, chroma),
                         ToneHalf::upper, callback, userData));
}
// Reports from 51 upwards, whatever was done before, and less often than the upper half.
int32_t KME_TonemapNV21NV12_stage2(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                   int32_t width, int32_t height, int32_t pitch, uint8_t* luma,
                                   int32_t pitch1, uint8_t* chroma, int32_t, KmeProgressCallback callback,
                                   void* userData, int32_t) {
    return code(toneHalf(context, pairs(TOV_NV12, width, height, pitch, luma, pitch1, chroma),
                         ToneHalf::lower, callback, userData));
}

// The same two planes as NV12 under another format, which has chroma for each row.
int32_t KME_TonemapLPI422H_Local(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                 int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1,
                                 uint8_t* chroma, int32_t strength, KmeProgressCallback, void*) {
    return code(
        prepareTone(context, pairs(TOV_LPI422H, width, height, pitch, luma, pitch1, chroma), strength));
}
int32_t KME_TonemapLPI422H_stage1(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                  int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1,
                                  uint8_t* chroma, int32_t, KmeProgressCallback callback, void* userData) {
    return code(toneHalf(context, pairs(TOV_LPI422H, width, height, pitch, luma, pitch1, chroma),
                         ToneHalf::upper, callback, userData));
}
// Reports by the same formula as the upper half, only from the split onwards.
int32_t KME_TonemapLPI422H_stage2(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                  int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1,
                                  uint8_t* chroma, int32_t, KmeProgressCallback callback, void* userData) {
    return code(toneHalf(context, pairs(TOV_LPI422H, width, height, pitch, luma, pitch1, chroma),
                         ToneHalf::lower, callback, userData));
}

// The format matters beyond the planes: with a strong tone, I420 gives table B to the second kind
// of chroma.
int32_t KME_TonemapI420_Local(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                              int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1,
                              uint8_t* chroma1, int32_t pitch2, uint8_t* chroma2, int32_t strength,
                              KmeProgressCallback, void*) {
    return code(prepareTone(
        context, planar(TOV_I420, width, height, pitch, luma, pitch1, chroma1, pitch2, chroma2), strength));
}
int32_t KME_TonemapI420_stage1(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                               int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1,
                               uint8_t* chroma1, int32_t pitch2, uint8_t* chroma2, int32_t,
                               KmeProgressCallback callback, void* userData) {
    return code(toneHalf(context,
                         planar(TOV_I420, width, height, pitch, luma, pitch1, chroma1, pitch2, chroma2),
                         ToneHalf::upper, callback, userData));
}
// Adds up to 50 to what was done before, counted over the rows of this half.
int32_t KME_TonemapI420_stage2(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                               int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1,
                               uint8_t* chroma1, int32_t pitch2, uint8_t* chroma2, int32_t,
                               KmeProgressCallback callback, void* userData) {
    return code(toneHalf(context,
                         planar(TOV_I420, width, height, pitch, luma, pitch1, chroma1, pitch2, chroma2),
                         ToneHalf::lower, callback, userData));
}

// Planar like I420, but with chroma for each row, and table B goes to the first kind.
int32_t KME_TonemapI422H_Local(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                               int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1,
                               uint8_t* chroma1, int32_t pitch2, uint8_t* chroma2, int32_t strength,
                               KmeProgressCallback, void*) {
    return code(prepareTone(
        context, planar(TOV_I422H, width, height, pitch, luma, pitch1, chroma1, pitch2, chroma2), strength));
}
// Silent, as for packed rows; the host first hears from the lower half.
int32_t KME_TonemapI422H_stage1(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1,
                                uint8_t* chroma1, int32_t pitch2, uint8_t* chroma2, int32_t,
                                KmeProgressCallback callback, void* userData) {
    return code(toneHalf(context,
                         planar(TOV_I422H, width, height, pitch, luma, pitch1, chroma1, pitch2, chroma2),
                         ToneHalf::upper, callback, userData));
}
int32_t KME_TonemapI422H_stage2(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*,
                                int32_t width, int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1,
                                uint8_t* chroma1, int32_t pitch2, uint8_t* chroma2, int32_t,
                                KmeProgressCallback callback, void* userData) {
    return code(toneHalf(context,
                         planar(TOV_I422H, width, height, pitch, luma, pitch1, chroma1, pitch2, chroma2),
                         ToneHalf::lower, callback, userData));
}

// Prepares and tones in one call. With a callback, the stored progress ends at 100, though the
// host isn't called for that last value.
int32_t KME_TonemapYUYV422(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*, int32_t width,
                           int32_t height, int32_t pitch, uint8_t* luma, int32_t strength,
                           KmeProgressCallback callback, void* userData) {
    return code(toneAll(context, packed(width, height, pitch, luma), strength,
                        {context->outcome.progress, callback, userData}, Reports::whole));
}
// Adds at most 50 to the progress and leaves the rest to the caller, unlike the packed version.
int32_t KME_TonemapNV21NV12(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*, int32_t width,
                            int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1, uint8_t* chroma,
                            int32_t strength, KmeProgressCallback callback, void* userData) {
    return code(toneAll(context, pairs(TOV_NV12, width, height, pitch, luma, pitch1, chroma), strength,
                        {context->outcome.progress, callback, userData}, Reports::half));
}
int32_t KME_TonemapI420(PlatMemHandle, KmeExpContext* context, const __tag_PXFR_OFFSCREEN*, int32_t width,
                        int32_t height, int32_t pitch, uint8_t* luma, int32_t pitch1, uint8_t* chroma1,
                        int32_t pitch2, uint8_t* chroma2, int32_t strength, KmeProgressCallback callback,
                        void* userData) {
    return code(toneAll(context,
                        planar(TOV_I420, width, height, pitch, luma, pitch1, chroma1, pitch2, chroma2),
                        strength, {context->outcome.progress, callback, userData}, Reports::half));
}
