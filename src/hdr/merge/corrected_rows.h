// Rows in blend mode: every frame's levels are corrected to the finished picture's by the fusion grids, and
// frames count by their weight at each place.
#pragma once

#include "hdr/merge/lines.h"
#include "hdr/merge/row_merge.h"
#include "imgproc/image/layout.h"

namespace tov {

/// Nodes of a grid with a border. Frames may go on a little behind the last node; its value does so, too.
template <class T>
struct FusionNodes {
    const T* row;
    int last;
    int operator()(int j) const { return row[std::min(j, last)]; }
};

/// What leads from the levels of frames to the finished ones.
struct LevelFusion {
    LevelFusion(const ShotFusion& shotFusion, const ShotFrames& frames, bool contrast);

    const ShotFusion& fusion;
    int height;           ///< of the frames
    bool firstIsU;        ///< of a pair, as the frames store it
    bool addsContrast;    ///< the host's, to merged levels
    bool keepsReference;  ///< the fusion took the reference's levels as they are
};

/// The corrections of one row, in lines of a band's own.
class FusionLines {
  public:
    /// `lines` are the band's `blendLines`.
    FusionLines(const LevelFusion& levels, int16_t* lines, int y, bool chroma);

    /// Lines for columns x to end - 1 of the reference (0), the first (1) or the second frame (2).
    void build(size_t frame, int x, int end) const;
    /// The first frame's levels become those that the fusion saw, and its corrections follow them.
    void followGuide(int x, int end, uint16_t* groups) const;

    LevelCorrections corrections() const;

  private:
    int16_t* line(size_t i) const { return lines_ + static_cast<int64_t>(i) * fusion_.blendPitch; }
    /// `isFine`: values within 511 of 0.
    template <bool isFine, class T, class Line>
    void fill(const Buf<T>& grid, int x, int end, Line* to) const;

    const ShotFusion& fusion_;
    int16_t* lines_;
    bool chroma_, firstIsU_;
    int row_, phase_;
};

/// The mean of corrected levels.
template <class L>
struct LevelRow {
    const uint16_t* ownLevels;  ///< the reference's, as the fusion took them
    FusionLines lines;
    MergedRows<uint8_t> rows;
    std::array<const int16_t*, 3> weights;
    const uint8_t* lumaCurve;  ///< null: levels as they are
    const uint8_t* chromaCurve;
    bool lumaOnly, plain;  ///< plain: `ownLevels` changes nothing

    void operator()(int takes, int x, int end, uint32_t* state) const {
        if (takes & kFirst) {
            lines.build(1, x, end);
            lines.followGuide(x, end, rows.groups);
        }
        if (takes & kSecond) lines.build(2, x, end);
        if constexpr (std::is_same_v<L, I420>) {
            merge<kByGroup>(takes, x, end, state);  // these always have a curve
        } else if (lumaCurve) {
            merge<kByPixelToCurve>(takes, x, end, state);
        } else {
            merge<kByPixel>(takes, x, end, state);
        }
    }

  private:
    template <LevelRule rule>
    void merge(int takes, int x, int end, uint32_t* state) const {
        inWholeGroups<L>(x, end, rows.reference, rows.to, [&](int from, int until, auto reference, auto to) {
            const LevelStretch s = {
                from,      until,       lumaOnly, rows.groupsAt(from, takes), weights, lines.corrections(),
                lumaCurve, chromaCurve, state};
            if (takes == kNone && plain) return correctLevels<L, rule>(s, reference, to);
            const auto level = [&](int i) { return int{ownLevels[reference.luma[i * L::kLuma]]}; };
            withFrames(takes, [&](auto frames) { mergeLevels<L, frames(), rule>(s, level, reference, to); });
        });
    }
};

/// The light of corrected levels.
template <class L>
struct CorrectedLightRow {
    FusionLines lines;
    MergedRows<uint8_t> rows;
    LightStretch common;
    ToTone out;

    void operator()(int takes, int x, int end, uint32_t* state) const {
        for (size_t frame : {1u, 2u})
            if (takes & static_cast<int>(frame)) lines.build(frame, x, end);
        inWholeGroups<L>(x, end, rows.reference, rows.to, [&](int from, int until, auto reference, auto to) {
            LightStretch s = common;
            s.x0 = from;
            s.x1 = until;
            s.groups = rows.groupsAt(from, takes);
            s.state = state;
            ToTone part = out;
            part.curves.gain += from;
            withFrames(takes, [&](auto frames) {
                mergeCorrectedLight<L, frames()>(s, lines.corrections(), reference, to, part);
            });
        });
    }
};

}  // namespace tov
