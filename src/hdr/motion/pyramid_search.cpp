/*
 * Finds how far two frames have moved against a reference, from their smallest level up to the
 * largest. searchPyramid calls itself for the next smaller level first, doubles what that found,
 * and refines it with maps made at its own size. Whether frames are read in place, halved into
 * packed copies or given as blocks also decides which maps are made and when a second search is
 * tried. The host's entry points build the first level and hand the shifts back by role.
 */
#include "hdr/motion/pyramid_search.h"

#include <algorithm>
#include <cstdlib>

#include "hdr/motion/shift_search.h"
#include "tovalin/toolkit/hdr_motion.h"

namespace tov {
namespace {

constexpr int kLeastWidth = 33, kLeastHeight = 25;  ///< of a level with a smaller one below it
constexpr int kFullSearchLevels = 4;                ///< with as many in place, the first one is only doubled
constexpr int kCoarse = 2;                          ///< levels so small that their maps must show something

using Frames = ShiftPyramid::Frames;

/// 2 x 2 samples to their rounded mean.
void halve(const uint8_t* from, int pitch, uint8_t* to, int width, int height) {
    // The result is packed, with rows `width` bytes apart. Samples 1, 1, 2 and 2 give (6 + 2) >> 2
    // = 2.
    for (int y = 0; y < height; ++y, to += width) {
        const uint8_t *const a = from + ptrdiff_t{2 * y} * pitch, *const b = a + pitch;
        for (int x = 0; x < width; ++x)
            to[x] = static_cast<uint8_t>((a[2 * x] + a[2 * x + 1] + b[2 * x] + b[2 * x + 1] + 2) >> 2);
    }
}

// In place and with blocks the pixels stay where they are and the step between samples doubles.
// Packed frames, which must have no gaps between rows, get a real copy right behind them: 640 x
// 480 has its 320 x 240 copy 307200 bytes on. So their buffers need room for the smaller levels
// too, up to a third more.
PyramidLevel smallerLevel(const ShiftPyramid& p, const PyramidLevel& l) {
    const int width = l.width / 2, height = l.height / 2;
    PyramidLevel next{l.frames, l.shift, l.pitch, width, height, width, l.levels - 1};
    if (p.frames != Frames::packed) {
        ++next.shift;
        return next;
    }
    next.pitch = width;
    for (uint8_t*& frame : next.frames) {
        if (!frame) continue;
        uint8_t* const half = frame + ptrdiff_t{l.width} * l.height;
        halve(frame, l.width, half, width, height);
        frame = half;
    }
    return next;
}

/// What a level compares. `kind` as in MapShape; -1: nothing, the smaller level has to do.
int kindOfMaps(const ShiftPyramid& p, const PyramidLevel& l, const RoleShifts& guess) {
    const int tiling = p.align.tilingLevel;
    switch (p.frames) {
        case Frames::inPlace: {
            if (l.levels < kFullSearchLevels) return 0;
            // Frames at full width aren't compared; the doubled shift from below is the result.
            if (l.width == p.fullWidth) return -1;
            const int longer = std::max(l.width, l.height);
            // Up to a longer side of 2051 this keeps the map's at 512 or less: 1024 >> 1 and 2048
            // >> 2 both make 512.
            return longer < 513 ? 0 : longer <= 1025 ? 1 : longer <= 2051 ? 2 : 3;
        }
        case Frames::packed: {
            if (l.levels == tiling - 1) return 1;
            if (l.levels != tiling) return 0;
            // Farther shifts take the larger windows of kind 1, as a shift costs a small window
            // more of its overlap. A missing frame has a guess of zero and counts as near.
            const bool near = std::all_of(guess.begin(), guess.end(), [](const HdrShift& s) {
                return std::abs(s.dx) <= 8 && std::abs(s.dy) <= 8;
            });
            return p.pair ? -1 : near ? 2 : 1;
        }
        case Frames::blocks:
            if (l.width != l.height) return 0;
            // Either tiled case gives maps a quarter of kHdrWarpCell on each side.
            return l.levels == tiling && l.width == kHdrWarpCell           ? 2
                   : l.levels == tiling - 1 && l.width == kHdrWarpCell / 2 ? 1
                                                                           : 0;
    }
    return 0;
}

/// At coarse levels a map with hardly anything set, or hardly anything not, finds shifts at random.
struct TellingCounts {
    // The upper limit mirrors the lower one, with two bits a sample for gradients. For three
    // frames and 40 x 30 samples, bitmaps pass with counts of 450 to 750 and gradient maps with
    // 150 to 2250. Gradient maps of a pair keep the open limits and pass with whatever count.
    TellingCounts(const ShiftPyramid& p, const MapShape& map, bool gradients) {
        const uint32_t samples = static_cast<uint32_t>(map.width) * static_cast<uint32_t>(map.height);
        if (p.pair && gradients) return;
        least = p.pair ? samples / 4 : gradients ? samples / 8 : 3 * samples / 8;
        most = (gradients ? 2 : 1) * samples - least;
    }
    bool include(uint32_t count) const { return count >= least && count <= most; }

    uint32_t least = 0, most = UINT32_MAX;
};

// The host is told the count before this step is added, and a host that stops leaves it as it was.
bool goesOn(const HostProgress* progress) {
    if (!progress) return true;
    if (!progress->report()) return false;
    ++progress->done;
    return true;
}

Status makeMaps(const ShiftPyramid& p, const PyramidLevel& l, const MapShape& shape, bool gradients,
                const FrameMaps& frames) {
    const LevelShape level{l.shift, l.pitch, l.width, l.height, l.pitch3, p.pixelBytes};
    if (gradients) return makeGradientMaps(frames, level, shape);
    const bool blocks = p.frames == Frames::blocks;
    // The thresholds belong to the AlignState and outlast this level. Blocks with `blockSet` use
    // the second set and so leave the first one alone.
    FrameThresholds& thresholds = p.align.thresholds[blocks && p.blockSet ? 1 : 0];
    if (blocks)
        setBlockThresholds(frames, level, p.state, thresholds);
    else
        setThresholds(p.lumas, frames, level, p.state, thresholds);
    return makeBitmaps(frames, level, shape, thresholds, p.scratch);
}

/// Around the guess, and around no shift at all in case smaller levels went astray.
Status refine(const ShiftPyramid& p, const MapPair& maps, int levels, bool report, HdrShift& shift) {
    const HdrShift guess = shift;
    const FoundShift found = searchAround(maps, guess, guess);
    shift = found.shift;
    if (report && !goesOn(p.progress)) return Status::overTime;
    // The second search is for small levels: up to 4 in place and for packed pairs, otherwise
    // level 1 alone. Level 0 has no guess from below to doubt, and with a guess of zero the start
    // would be the same again. On a tie the shift near the guess stays.
    const int last = p.frames == Frames::inPlace || (p.pair && p.frames == Frames::packed) ? 4 : 1;
    if (levels < 1 || levels > last || (guess.dx == 0 && guess.dy == 0)) return Status::ok;
    if (const FoundShift still = searchAround(maps, {}, guess); still.differences < found.differences)
        shift = still.shift;
    return Status::ok;
}

}  // namespace

Status searchPyramid(const ShiftPyramid& p, const PyramidLevel& l, RoleShifts& shifts) {
    RoleShifts found{};
    // Below the last level the search starts from no shift. 640 x 480 with 4 levels goes down to
    // 40 x 30; with 5 it ends at 20 x 15, as 40 x 30 is still large enough to halve.
    if (l.width >= kLeastWidth && l.height >= kLeastHeight && l.levels >= 1) {
        TOV_TRY(searchPyramid(p, smallerLevel(p, l), found));
        for (HdrShift& s : found) s = {2 * s.dx, 2 * s.dy};
    }
    // Must follow the doubling, as packed frames choose their windows by the guess at this level's
    // scale.
    const int kind = kindOfMaps(p, l, found);
    if (kind < 0) {
        shifts = found;
        return Status::ok;
    }
    const bool reports = p.frames == Frames::inPlace && l.levels >= kFullSearchLevels;
    if (reports && !goesOn(p.progress)) return Status::overTime;

    const bool gradients = p.frames != Frames::blocks && p.align.gradientMaps;
    const int width = l.width >> kind, height = l.height >> kind;
    const MapShape shape{width, height, gradients ? width : (width + 7) / 8, kind};
    const int64_t size = int64_t{shape.stride} * height;
    Buf<uint8_t> owner;
    // One map for each role, and a fourth that is handed to the search as `moved`. It is taken
    // after the smaller levels have returned, so their maps are no longer needed.
    uint8_t* const room = p.scratch.take(4 * size, owner);
    if (!room) return Status::noMemory;
    std::fill_n(room, 4 * size, uint8_t{0});
    uint8_t* const moved = room + 3 * size;
    FrameMaps maps;
    for (size_t k = 0; k < 3; ++k) {
        maps.planes[k] = l.frames[k];
        maps.maps[k] = room + static_cast<int64_t>(k) * size;
    }
    TOV_TRY(makeMaps(p, l, shape, gradients, maps));

    const TellingCounts telling(p, shape, gradients);
    const bool referenceTells = telling.include(countSet(maps.maps[0], shape, gradients));
    for (HdrRole role : {kDarkest, kBrightest}) {
        if (!l.frames[role]) continue;
        // A reference that tells too little resets both frames. Even a guess from below is dropped
        // for zero, so that the next level doesn't start from a random shift.
        if (l.levels <= kCoarse &&
            !(referenceTells && telling.include(countSet(maps.maps[role], shape, gradients)))) {
            found[role] = {};
            continue;
        }
        // With three frames in place a level can count two steps, one before its maps and one
        // after the brightest frame is refined; a pair counts one.
        const bool reportsAgain = reports && !p.pair && role == kBrightest;
        TOV_TRY(refine(p, {maps.maps[0], maps.maps[role], moved, shape, gradients}, l.levels, reportsAgain,
                       found[role]));
    }
    // Written at the end, so a search that fails or is stopped leaves the caller's shifts alone.
    shifts = found;
    return Status::ok;
}

const Samples* searchedLuma(uint32_t format) {
    switch (format) {
        case TOV_YUYV:
        case TOV_UYVY:
        case TOV_I420:
        case TOV_YV12:
        case TOV_I422H:
        case TOV_NV12:
        case TOV_NV21:
        case TOV_LPI422H:
            return &layoutOf(format)->y;
        default:
            return nullptr;
    }
}

void cropLuma(Plane<const uint8_t> frame, const Samples& luma, int left, int top, Plane<uint8_t> part) {
    // Columns from first up to end lie in the frame, the rest become 0. A part 8 wide at left = -3
    // of a frame 100 wide has first = 3 and end = 8; at left = 95 it has 0 and 5. Since end can't
    // fall below first, a part wholly beside the frame is simply all zero.
    const int first = std::clamp(-left, 0, part.width),
              end = std::clamp(frame.width - left, first, part.width);
    for (int y = 0; y < part.height; ++y) {
        uint8_t* const out = part.row(y);
        if (top + y < 0 || top + y >= frame.height) {
            std::fill_n(out, part.width, uint8_t{0});
            continue;
        }
        const uint8_t* const in = frame.row(top + y) + luma.offset;
        std::fill_n(out, first, uint8_t{0});
        for (int x = first; x < end; ++x) out[x] = in[ptrdiff_t{left + x} * luma.step];
        std::fill(out + end, out + part.width, uint8_t{0});
    }
}

}  // namespace tov

using namespace tov;

namespace {

/// Searches the frames of a host's call, and hands out the shifts of the roles that have a place for them.
int32_t searchFrames(KmeExpContext* context, PyramidLevel level, uint32_t format, int fullWidth, bool pair,
                     int32_t* state, KmeProgressCallback callback, void* userData,
                     const std::array<int32_t*, 4>& results) {
    const Samples* const luma = searchedLuma(format);
    // The reference is required; the other two frames may be null and then get a shift of zero.
    if (!context || !level.frames[0] || !state) return TOV_INVALID;
    if (!luma) return TOV_UNSUPPORTED;
    const bool inPlace = context->align.inPlace != 0;
    // In place the pointers move to the first luma byte, where LevelSamples expects it in two-byte
    // pixels. Packed frames hold luma alone and start with it.
    for (uint8_t*& frame : level.frames)
        if (frame && inPlace) frame += luma->offset;
    Scratch scratch;
    RoleShifts shifts;
    const HostProgress progress{context->outcome.progress, callback, userData};
    const Status s = searchPyramid({.align = context->align,
                                    .scratch = scratch,
                                    .frames = inPlace ? Frames::inPlace : Frames::packed,
                                    .pair = pair,
                                    .pixelBytes = inPlace ? luma->step : 1,
                                    .fullWidth = fullWidth,
                                    .state = *state,
                                    .lumas = lumasOf(context->exposures),
                                    .progress = &progress},
                                   level, shifts);
    if (s != Status::ok) return code(s);
    // Even places take dx and odd ones dy: k = 3 is shifts[2].dy. Null places are skipped.
    for (size_t k = 0; k < 4; ++k)
        if (results[k]) *results[k] = k % 2 ? shifts[1 + k / 2].dy : shifts[1 + k / 2].dx;
    return TOV_OK;
}

}  // namespace

int32_t KME_DownSampleAlignment2Image(PlatMemHandle memory, KmeExpContext* context, uint8_t* image1,
                                      uint8_t* image2, uint32_t format, int32_t shift, int32_t fullWidth,
                                      int32_t, int32_t pitch, int32_t width, int32_t height, int32_t pitch3,
                                      int32_t* dx, int32_t* dy, int32_t* state, int32_t levels, int32_t,
                                      KmeProgressCallback progress, void* userData) {
    // The second image takes the role that the context asks for, and its results go to that role's
    // places.
    const bool dark = context && context->align.exposureNeed == kNeedsDark;
    PyramidLevel level{{image1}, shift, pitch, width, height, pitch3, levels};
    level.frames[dark ? kDarkest : kBrightest] = image2;
    std::array<int32_t*, 4> results{};
    results[dark ? 0 : 2] = dx;
    results[dark ? 1 : 3] = dy;
    const WorkMemory callers(memory);
    return searchFrames(context, level, format, fullWidth, true, state, progress, userData, results);
}

int32_t KME_DownSampleAlignment3Image(PlatMemHandle memory, KmeExpContext* context, uint8_t* image1,
                                      uint8_t* image2, uint8_t* image3, uint32_t format, int32_t shift,
                                      int32_t fullWidth, int32_t, int32_t pitch, int32_t width,
                                      int32_t height, int32_t pitch3, int32_t* dx2, int32_t* dy2,
                                      int32_t* dx3, int32_t* dy3, int32_t* state, int32_t levels, int32_t,
                                      KmeProgressCallback progress, void* userData) {
    const WorkMemory callers(memory);
    return searchFrames(context, {{image1, image2, image3}, shift, pitch, width, height, pitch3, levels},
                        format, fullWidth, false, state, progress, userData, {dx2, dy2, dx3, dy3});
}

int32_t KME_DownSampleAlignment3ImageLocal(PlatMemHandle memory, KmeExpContext* context, uint8_t* image1,
                                           uint8_t* image2, uint8_t* image3, uint32_t, int32_t shift, int32_t,
                                           int32_t, int32_t pitch, int32_t width, int32_t height,
                                           int32_t pitch3, int32_t* dx2, int32_t* dy2, int32_t* dx3,
                                           int32_t* dy3, int32_t* state, int32_t levels,
                                           int32_t twoBytePixels, uint8_t* scratch, int32_t* scratchOffset,
                                           int32_t thresholdSet, void*, void*) {
    // All three blocks are required here, unlike in searchFrames. No progress is passed, so goesOn
    // lets the search run to its end.
    if (!context || !image1 || !image2 || !image3 || !state) return TOV_INVALID;
    const WorkMemory callers(memory);
    Scratch room(scratch, scratchOffset);
    RoleShifts shifts;
    const Status s =
        searchPyramid({.align = context->align,
                       .scratch = room,
                       .frames = Frames::blocks,
                       .pair = false,
                       .pixelBytes = twoBytePixels == 1 ? 2 : 1,
                       .fullWidth = width,
                       .state = *state,
                       .blockSet = thresholdSet},
                      {{image1, image2, image3}, shift, pitch, width, height, pitch3, levels}, shifts);
    if (s != Status::ok) return code(s);
    *dx2 = shifts[kDarkest].dx;
    *dy2 = shifts[kDarkest].dy;
    *dx3 = shifts[kBrightest].dx;
    *dy3 = shifts[kBrightest].dy;
    return TOV_OK;
}

int32_t KME_CropImageToGrayImage(const uint8_t* plane, int32_t width, int32_t height, int32_t pitch,
                                 uint8_t* dst, int32_t dstWidth, int32_t dstHeight, int32_t dstPitch,
                                 int32_t left, int32_t top, uint32_t format) {
    // A format that isn't searched leaves `dst` as it was, and the call still returns TOV_OK.
    if (const Samples* const luma = searchedLuma(format))
        cropLuma({plane, width, height, pitch}, *luma, left, top, {dst, dstWidth, dstHeight, dstPitch});
    return TOV_OK;
}

int32_t KME_CreateDownImage(const uint8_t* src, int32_t srcPitch, int32_t, uint8_t* dst, int32_t dstWidth,
                            int32_t dstHeight) {
    // The source must have at least twice the columns and rows asked for.
    halve(src, srcPitch, dst, dstWidth, dstHeight);
    return TOV_OK;
}
