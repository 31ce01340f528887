/*
 * Brings the verdicts on cells down to pixels and settles which pixels come from the darkest or
 * the brightest frame instead of the reference. White ghosts are found first, then the verdicts
 * are trimmed to real differences, the areas of both other frames are snapped to better boundaries
 * and narrow gaps between them closed; flags, blurred masks and frame weights come last.
 * PixelJudge carries the state from step to step, writes its results into buffers of `ghosts` and
 * changes the cell maps and pixel evidence it was given. Its steps share two scratch masks, so
 * what these hold is lost at the next step.
 */
#include <cstdlib>

#include "hdr/ghosts/judge.h"
#include "hdr/masks/block_grid.h"
#include "hdr/masks/lazy_snapping.h"
#include "hdr/masks/mask_regions.h"

namespace tov {
namespace {

/// What the reference itself says about its pixels.
struct ReferenceClasses {
    Mask warm;              ///< white near warm colours: skin in the sun, lamps
    Mask shadow;            ///< darker than the level between shadows and the rest
    Mask nearWhite, white;  ///< by light and colour
    Mask black;
    MaskSet memory;

    Status create(const ShotByRole& shot, int shadowLevel);
};

Status ReferenceClasses::create(const ShotByRole& shot, int shadowLevel) {
    const ConstMask luma = shot.reduced(kReference), u = shot.reduced(kReference, 1),
                    v = shot.reduced(kReference, 2);
    TOV_TRY(memory.create(6, luma));
    warm = memory[0];
    shadow = memory[1];
    nearWhite = memory[2];
    white = memory[3];
    black = memory[4];
    const Mask reddish = memory[5];
    // With 64 as the floor, black pixels are shadow as well.
    const int valley = std::max(shadowLevel, 64);
    for (int y = 0; y < warm.height; ++y)
        for (int x = 0; x < warm.width; ++x) {
            // Colour adds to light: luma 210 with u = 108 and v = 148 gives 210 + 20 = 230, which
            // is near white although the luma alone isn't.
            const int colour = (std::abs(u.at(x, y) - 128) + std::abs(v.at(x, y) - 128)) >> 1,
                      light = luma.at(x, y) + colour;
            const auto mark = [&](Mask m, bool is) { m.at(x, y) = is ? 255 : 0; };
            mark(warm, luma.at(x, y) > 252);
            mark(reddish, u.at(x, y) < 120);
            mark(shadow, light < valley);
            mark(nearWhite, light >= 225);
            mark(white, light > 248);
            mark(black, light < 64);
        }
    // Both are grown before they are intersected, so white and reddish pixels need only lie close
    // together, not coincide.
    KME_Dilate_N(warm, 4);
    KME_Dilate_N(reddish, 4);
    keepWhere(warm, reddish);
    return Status::ok;
}

/// The masks that the stage leaves, and what its steps hand on.
class PixelJudge {
  public:
    PixelJudge(const GhostShot& shot, GhostPixels& pixels, GhostMaps& maps, ShotGhosts& ghosts)
        : shot_(shot), size_(shot.size()), pixels_(pixels), maps_(maps), ghosts_(ghosts) {}

    Status open();
    Status findWhiteGhosts();
    void settleFrames();
    Status bringDown();
    Status select();
    Status fillBetween();
    Status weigh();

  private:
    int cells() const { return maps_.ghost.width * maps_.ghost.height; }
    bool lacks(int frame) const { return ghosts_.twoFrameMarker & frame; }
    Status bringDown(ConstMask map, int shrink, Mask to);
    Status LazySnapBlockMask(HdrRole role, Mask sure, Mask possible);
    Status selectDark();
    Status selectBright();
    Status dropNightSpecks();

    const GhostShot& shot_;
    const ReducedSize size_;
    GhostPixels& pixels_;
    GhostMaps& maps_;
    ShotGhosts& ghosts_;
    bool mostlyWhiteGhosts_ = false;
    // Counted before settleFrames() adds the cells of `darkUse` to the ghosts; bringDown() relies
    // on it too.
    int64_t ghostCells_ = 0;
    ReferenceClasses classes_;
    Mask ghost_, darkUse_, brightGhost_, brightUse_, allGhost_, whiteGhost_;
    Mask fromDark_, fromBright_;  ///< from which frame the picture comes
    Mask a_, b_;                  ///< scratch
    MaskSet memory_;
};

Status PixelJudge::open() {
    const auto make = [&](Buf<uint8_t>& buffer, Mask& mask) {
        buffer = Buf<uint8_t>::zeroed(size_.pixels());
        mask = size_.plane(buffer);
        return buffer ? Status::ok : Status::noMemory;
    };
    Mask* const masks[] = {&ghost_, &darkUse_, &brightGhost_, &brightUse_, &allGhost_};
    // The planes are paired with `masks` by position, so there may be no more than five of them.
    for (size_t i = 0; i < ghosts_.deghostPlanes.size(); ++i)
        TOV_TRY(make(ghosts_.deghostPlanes[i], *masks[i]));
    TOV_TRY(make(ghosts_.deghostExtraPlane, whiteGhost_));
    TOV_TRY(memory_.create(4, size_.width, size_.height));
    fromDark_ = memory_[0];
    fromBright_ = memory_[1];
    a_ = memory_[2];
    b_ = memory_[3];
    // Uses the level that ClassifyGhostBlocks() has stored, which therefore must have run.
    return classes_.create(shot_, ghosts_.deghostLumaLevel);
}

/// Something white that moved must stay white, though the darkest frame shows what was behind it.
Status PixelJudge::findWhiteGhosts() {
    combine(
        a_, [](int, int luma) { return luma > 252 ? 255 : 0; }, shot_.reduced(kReference));
    openMask(a_, 2);
    hdrBlockGridToMask(maps_.sure, b_);
    const MaskRegions regions(a_, true, 8);
    if (!regions) return Status::noMemory;
    int64_t area = 0;
    for (int r = 0; r < regions.count(); ++r) {
        const auto pixels = regions.pixels(r);
        const auto marked = std::count_if(pixels.begin(), pixels.end(),
                                          [&](const __tag_point& p) { return b_.at(p.x, p.y) != 0; });
        // Two pixels on cells beyond doubt are enough to make the whole white region a ghost; a
        // single one is not.
        if (marked < 2) continue;
        for (const auto [x, y] : pixels) whiteGhost_.at(x, y) = 255;
        area += static_cast<int64_t>(pixels.size());
    }
    const int64_t all = size_.pixels();
    // Of 307200 pixels, more than 9600 set the flag and more than 19200 also make settleFrames()
    // give up the darkest frame.
    ghosts_.found.satGhostFlag = area > all / 32;
    mostlyWhiteGhosts_ = area > all / 16;
    return Status::ok;
}

/// With ghosts everywhere the darkest frame does more harm than good.
void PixelJudge::settleFrames() {
    const ReferenceClasses& is = classes_;
    ghostCells_ = countSet(maps_.ghost);
    if (mostlyWhiteGhosts_ || ghostCells_ > cells() / 2) {
        // With `nearWhite` empty, `a_` below is empty too and wipes `black` as well, so no white
        // is left for the darkest frame.
        clear(is.nearWhite);
        clear(is.white);
        // Cells meant for the darkest frame become ghosts; they must be handed over before
        // `darkUse` is cleared.
        setWhere(maps_.ghost, maps_.darkUse);
        clear(maps_.darkUse);
        ghosts_.twoFrameMarker |= kNoDark;
    }
    copy(is.nearWhite, a_);
    KME_Dilate_N(a_, 1);
    // Both may spread by 4 pixels, but only within 1 pixel of what is near white. Thus `white`
    // also takes in dark pixels at the rim of bright areas.
    for (const Mask& m : {is.white, is.black}) {
        KME_Dilate_N(m, 4);
        keepWhere(m, a_);
    }
    setWhere(is.white, is.black);
    openMask(is.nearWhite, 1);
    KME_Erode_N(is.shadow, 1);
    growAndShrink(is.shadow, 2, 1);

    // Differences from either frame.
    KME_Dilate_N(pixels_.darkDiff, 1);
    // Growth must not enter places where the brightest frame is white, but marks already there
    // count. The copy brings them back after the clearing.
    copy(pixels_.brightDiff, a_);
    KME_Dilate_N(pixels_.brightDiff, 2);
    clearWhere(pixels_.brightDiff, pixels_.brightSat);
    setWhere(pixels_.brightDiff, a_);
    // From here on `darkDiff` holds the differences from both frames, and bringDown() trims all
    // four maps with it.
    setWhere(pixels_.darkDiff, pixels_.brightDiff);
}

/// Cells reach as far as the frames really differ; their middle counts in any case.
Status PixelJudge::bringDown(ConstMask map, int shrink, Mask to) {
    MaskSet memory;
    TOV_TRY(memory.create(1, map));
    const Mask middle = memory[0];
    copy(map, middle);
    // With `shrink` at 0 the middle is the whole map, so nothing gets trimmed by the differences.
    if (shrink) KME_Erode_N(middle, shrink);
    hdrBlockGridToMask(map, to);
    keepWhere(to, pixels_.darkDiff);
    // Overwrites `a_`, so callers can't keep anything there across this call.
    hdrBlockGridToMask(middle, a_);
    setWhere(to, a_);
    return Status::ok;
}

Status PixelJudge::bringDown() {
    TOV_TRY(bringDown(maps_.darkUse, 2, darkUse_));
    // While ghosts fill less than a third of the cells, their outer 3 cells need real differences
    // to count; with more ghosts, every cell counts in full.
    TOV_TRY(bringDown(maps_.ghost, ghostCells_ < cells() / 3 ? 3 : 0, ghost_));
    const MaskRegions regions(darkUse_, true, 8);
    if (!regions) return Status::noMemory;
    for (int r = 0; r < regions.count(); ++r) {
        const auto pixels = regions.pixels(r);
        const auto moved = std::count_if(pixels.begin(), pixels.end(),
                                         [&](const __tag_point& p) { return whiteGhost_.at(p.x, p.y) != 0; });
        // From 11 pixels of a white ghost on, the whole region is taken from the darkest frame and
        // becomes ghost, since that frame would show what was behind.
        if (moved < 11) continue;
        for (const auto [x, y] : pixels) {
            whiteGhost_.at(x, y) = 255;
            darkUse_.at(x, y) = 0;
        }
    }
    setWhere(ghost_, whiteGhost_);
    TOV_TRY(bringDown(maps_.brightGhost, 2, brightGhost_));
    TOV_TRY(bringDown(maps_.brightUse, 2, brightUse_));
    // A verdict for using a frame beats one for a ghost. After this `allGhost_` shares no pixel
    // with `darkUse_` or `brightUse_`, on which the selection builds.
    for (const Mask& use : {darkUse_, brightUse_})
        for (const Mask& ghost : {ghost_, brightGhost_}) clearWhere(ghost, use);
    copy(ghost_, allGhost_);
    setWhere(allGhost_, brightGhost_);
    return Status::ok;
}

/// Moves the boundary of `sure` to where both frames agree, within `possible`.
Status PixelJudge::LazySnapBlockMask(HdrRole role, Mask sure, Mask possible) {
    // The result replaces `possible`, so the caller's mask is used up. The outer 2 pixels are then
    // filled from those inside.
    TOV_TRY(lazy_snapping_diffmask(shot_.matched(kReference), shot_.matched(role), sure, possible, possible));
    hdrFillOutsideRect(possible, {2, 2, possible.width - 2, possible.height - 2});
    copy(possible, sure);
    return Status::ok;
}

Status PixelJudge::selectDark() {
    copy(classes_.nearWhite, fromDark_);
    for (const Mask& m : {pixels_.darkBlack, allGhost_, brightUse_}) clearWhere(fromDark_, m);
    setWhere(fromDark_, darkUse_);
    // The boundary may settle up to 8 pixels outside the area or 2 inside it, but not on ghosts or
    // black. `darkUse_` is put back after each change, so it stays sure.
    copy(fromDark_, a_);
    KME_Dilate_N(a_, 8);
    for (const Mask& m : {ghost_, pixels_.darkBlack}) clearWhere(a_, m);
    setWhere(a_, darkUse_);
    KME_Erode_N(fromDark_, 2);
    setWhere(fromDark_, darkUse_);
    return LazySnapBlockMask(kDarkest, fromDark_, a_);
}

Status PixelJudge::selectBright() {
    copy(classes_.shadow, fromBright_);
    for (const Mask& m : {pixels_.brightSat, allGhost_, darkUse_}) clearWhere(fromBright_, m);
    setWhere(fromBright_, brightUse_);
    // The other way round than for the darkest frame: only 2 pixels of room outside, but 8 inside.
    copy(fromBright_, a_);
    KME_Dilate_N(a_, 2);
    for (const Mask& m : {pixels_.brightSat, brightGhost_}) clearWhere(a_, m);
    setWhere(a_, brightUse_);
    KME_Erode_N(fromBright_, 8);
    setWhere(fromBright_, brightUse_);
    return LazySnapBlockMask(kBrightest, fromBright_, a_);
}

Status PixelJudge::select() {
    KME_Erode_N(pixels_.brightSat, 1);
    // Together with the erosion by 1 before, this closes gaps and leaves the white areas about a
    // pixel larger.
    growAndShrink(pixels_.brightSat, 8, 6);
    openMask(pixels_.darkBlack, 1);
    // White goes to the darkest frame, but not around ghosts, unless skin or a lamp is white.
    copy(allGhost_, a_);
    KME_Dilate_N(a_, 1);
    clearWhere(a_, classes_.warm);
    setWhere(a_, allGhost_);
    clearWhere(classes_.white, a_);
    clearWhere(classes_.white, brightUse_);
    setWhere(classes_.white, darkUse_);

    TOV_TRY(selectDark());
    TOV_TRY(selectBright());
    // Snapping may have cut white off. What lies within 8 pixels of the chosen area and is in
    // `white` joins it again.
    copy(fromDark_, a_);
    KME_Dilate_N(a_, 8);
    keepWhere(a_, classes_.white);
    setWhere(fromDark_, a_);
    // Cleared only after both selections, so that their results can't bring an unusable frame
    // back.
    if (lacks(kNoBright)) clear(fromBright_);
    if (lacks(kNoDark)) clear(fromDark_);
    return shot_.night ? dropNightSpecks() : Status::ok;
}

Status PixelJudge::dropNightSpecks() {
    hdrBlockGridToMask(maps_.ghost, a_);
    const MaskRegions regions(fromDark_, true, 8);
    if (!regions) return Status::noMemory;
    for (int r = 0; r < regions.count(); ++r) {
        const auto pixels = regions.pixels(r);
        const auto moved = std::count_if(pixels.begin(), pixels.end(),
                                         [&](const __tag_point& p) { return a_.at(p.x, p.y) != 0; });
        // A region of 200 pixels goes if 101 of them lie on ghost cells, but stays with 100. Above
        // 250 pixels it stays in any case.
        if (pixels.size() > 250 || 2 * moved <= static_cast<int64_t>(pixels.size())) continue;
        for (const auto [x, y] : pixels) fromDark_.at(x, y) = 0;
    }
    return Status::ok;
}

/// Narrow stretches between both other frames go to one of them: the reference would show as a seam.
Status PixelJudge::fillBetween() {
    constexpr int kMargin = 16, kBright = 207, kLit = 64;
    copy(fromDark_, a_);
    copy(fromBright_, b_);
    // Each area ends up reaching 12 pixels beyond its edge. Where both overlap is the gap: one up
    // to 12 pixels wide is covered whole, one of 24 or more not at all. If a frame was cleared,
    // its mask is empty and nothing is filled.
    for (const Mask& m : {a_, b_}) shrinkAndGrow(m, 4, kMargin);
    const ConstMask bright = shot_.reduced(kBrightest), dark = shot_.reduced(kDarkest),
                    lights = size_.plane(ghosts_.deghostRegionMask);
    // The margin also keeps the neighbours read below inside the picture.
    for (int y = kMargin; y < a_.height - kMargin; ++y)
        for (int x = kMargin; x < a_.width - kMargin; ++x) {
            if (!a_.at(x, y) || !b_.at(x, y)) continue;
            if (allGhost_.at(x, y) || darkUse_.at(x, y) || brightUse_.at(x, y)) continue;
            const bool light = lights.at(x, y) != 0;
            // Without any counted lights, only pixels marked in `lights` are filled; otherwise the
            // whole gap is.
            if (ghosts_.deghostRegionCount == 0 && !light) continue;
            const int most =
                std::max({bright.at(x, y), bright.at(x - 1, y), bright.at(x + 1, y), bright.at(x, y - 1)});
            // The darkest frame takes over where the brightest is nearly white here or right
            // beside, or near a light that it shows brightly enough itself.
            const bool toDark =
                most > kBright || (ghosts_.deghostRegionCount > 0 && light && dark.at(x, y) >= kLit);
            fromDark_.at(x, y) = toDark ? 255 : 0;
            fromBright_.at(x, y) = toDark ? 0 : 255;
        }
    return Status::ok;
}

Status PixelJudge::weigh() {
    ghosts_.found.brightGhostPresent = countSet(brightGhost_) > 0;
    ghosts_.found.darkUsePresent = countSet(darkUse_) > 0;
    const Mask kept[] = {darkUse_, brightUse_, allGhost_};
    for (size_t i = 0; i < 3; ++i) {
        ghosts_.ghostMasks[i] = Buf<uint8_t>::alloc(size_.pixels());
        if (!ghosts_.ghostMasks[i]) return Status::noMemory;
        const Mask soft = size_.plane(ghosts_.ghostMasks[i]);
        // The blur works on a copy, so the hard masks in `deghostPlanes` stay as they are.
        copy(kept[i], soft);
        TOV_TRY(KME_BoxBlur_Byte(shot_.pool, soft, 8, BoxGain::twice));
    }
    return setFrameWeights(shot_, {fromDark_, fromBright_, classes_.warm}, ghosts_);
}

}  // namespace

Status BuildFullResGhostMasks(const GhostShot& shot, GhostPixels& pixels, GhostMaps& maps,
                              ShotGhosts& ghosts) {
    PixelJudge judge(shot, pixels, maps, ghosts);
    TOV_TRY(judge.open());
    TOV_TRY(judge.findWhiteGhosts());
    // Needs the share of white ghosts found just before, and prepares the differences and the
    // ghost count for bringDown().
    judge.settleFrames();
    TOV_TRY(judge.bringDown());
    TOV_TRY(judge.select());
    TOV_TRY(judge.fillBetween());
    return judge.weigh();
}

}  // namespace tov
