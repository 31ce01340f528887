// The frames of a shot as the reference would show them, a stretch of a row at a time.
#pragma once

#include "hdr/fusion/map_lines.h"
#include "hdr/many/context.h"
#include "imgproc/image/layout.h"

namespace tov {

/// Up to kSegment columns, beginning at an even one. U and V belong to every second.
struct MovedRow {
    uint8_t luma[kSegment + 4], u[kSegment / 2 + 2], v[kSegment / 2 + 2];
};

class MovedFrames {
  public:
    explicit MovedFrames(const Layout& layout) : layout_(layout) {}

    /// The frames and the context stay in use.
    Status open(const KmeExpContext& context, const __tag_PXFR_OFFSCREEN* frames);

    void fetch(HdrRole role, int y, int x, int width, bool chroma, MovedRow& out) const;

    /// A sample where the frame itself has it.
    const uint8_t* at(HdrRole role, const Samples& s, int x, int y) const {
        return frames_[role].planes[s.plane].row(s.row(y)) + s.column(x);
    }

  private:
    struct Moved {
        Plane<uint8_t> planes[4];
        HdrWarpGrid grid;  ///< empty: it hasn't moved
    };
    void fetchUnmoved(HdrRole role, int y, int x, int width, bool chroma, MovedRow& out) const;

    const Layout& layout_;
    int width_ = 0, height_ = 0;
    std::array<Moved, 3> frames_;
};

}  // namespace tov
