/*
 * Fetches stretches of rows from where the shift grids place the reference's pixels in another
 * frame. `open` finds the planes of the three roles and wraps their grids, so it has to come
 * before `at` and `fetch`. A frame without a grid is copied column by column; otherwise luma is
 * interpolated and the nearest chroma taken, group by group.
 */
#include "hdr/run/moved_frames.h"

#include <algorithm>
#include <cstring>

#include "hdr/align/moved_rows.h"

namespace tov {

Status MovedFrames::open(const KmeExpContext& c, const __tag_PXFR_OFFSCREEN* frames) {
    width_ = c.frameWidth;
    height_ = c.frameHeight;
    for (HdrRole role : {kReference, kDarkest, kBrightest}) {
        Moved& m = frames_[role];
        TOV_TRY(planesOf(frames[c.frameOf(role)], m.planes));
        // The grid stays empty then, which `fetch` takes as a frame to copy.
        if (!c.localDxGrids[role]) continue;
        const int cols = c.localGridCols, step = cols * static_cast<int>(sizeof(int32_t));
        matWrapData(m.grid.x, c.localDxGrids[role].data(), cols, c.localGridRows, step, kS32);
        matWrapData(m.grid.y, c.localDyGrids[role].data(), cols, c.localGridRows, step, kS32);
    }
    return Status::ok;
}

void MovedFrames::fetchUnmoved(HdrRole role, int y, int x, int width, bool chroma, MovedRow& out) const {
    for (int i = 0; i < width; ++i) out.luma[i] = *at(role, layout_.y, x + i, y);
    for (int i = 0; chroma && i < width; i += 2) {
        out.u[i / 2] = *at(role, layout_.u, x + i, y);
        out.v[i / 2] = *at(role, layout_.v, x + i, y);
    }
}

void MovedFrames::fetch(HdrRole role, int y, int x, int width, bool chroma, MovedRow& out) const {
    const Moved& frame = frames_[role];
    if (frame.grid.x.rows == 0) return fetchUnmoved(role, y, x, width, chroma, out);
    const Plane<const uint8_t> luma = frame.planes[0];
    // The last places in the even part of the picture: column 1919 for a width of 1920 as well as
    // 1921.
    const int step = layout_.y.step, lastColumn = (width_ & ~1) - 1, lastRow = (height_ & ~1) - 1;
    MovedGroups from;
    for (int done = 0; done < width; done += from.size) {
        from.find(frame.grid, x + done, y, width_, height_);
        // `find` sets how many columns it covers, so the loop goes on from there, and what exceeds
        // the stretch is cut off. A last group that is partly wanted is still written whole, into
        // the spare entries of MovedRow.
        from.size = std::min(from.size, width - done);
        for (int i = 0; i < (from.size + kGroup - 1) / kGroup; ++i) {
            const int first = done + kGroup * i, fx = from.fx[i], fy = from.fy[i];
            if (step == 1) {
                const uint32_t four = lumaOf(luma, from, i);
                std::memcpy(out.luma + first, &four, kGroup);
            } else {
                for (int k = 0; k < kGroup; ++k) {
                    const uint8_t *const p = at(role, layout_.y, from.x[i] + k, from.y[i]), *const q =
                                                                                                p +
                                                                                                luma.pitch;
                    // The four weights add up to 256: p[0] = 100 and p[step] = 116 with fx = 4 and
                    // fy = 0 give 26624 >> 8 = 104.
                    out.luma[first + k] =
                        static_cast<uint8_t>(((16 - fy) * ((16 - fx) * p[0] + fx * p[step]) +
                                              fy * ((16 - fx) * q[0] + fx * q[step])) >>
                                             8);
                }
            }
            for (int k = 0; chroma && k < kGroup; k += 2) {  // the nearest ones
                // 9 sixteenths and more go to the next sample, 8 stay. The limits hold that step
                // inside the picture.
                const int column = std::min(from.x[i] + k + (fx > 8), lastColumn),
                          row = std::min(from.y[i] + (fy > 8), lastRow);
                out.u[(first + k) / 2] = *at(role, layout_.u, column, row);
                out.v[(first + k) / 2] = *at(role, layout_.v, column, row);
            }
        }
    }
}

}  // namespace tov
