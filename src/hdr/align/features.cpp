/*
 * Follows points of a reference picture into other pictures. A track holds the reference as a
 * pyramid with its gradients, the points and their descriptors, and for each thread index a
 * pyramid and result arrays of its own. Creating a track fills the reference side, matching fills
 * the side of one thread index, and moving on makes the picture matched last the new reference.
 * FeatureTrack and the exported functions are two entrances to these same steps.
 */
#include "hdr/align/features.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <numeric>

#include "base/buf.h"
#include "base/numeric.h"
#include "hdr/align/corners.h"
#include "hdr/align/pyramid.h"
#include "hdr/align/small_images.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kRadius = 10;
constexpr int kMargin = 10;
// Also the number of bands asked for in a match, and so the length of its list of counts.
constexpr int kMostThreads = 8;
constexpr int64_t kDescriptor = 32;  // bytes

struct TrackSettings {
    // The two grid numbers come in either order; fillTrack decides which are columns.
    int gridA, gridB, perCell, maxPoints, threads;
};

// One block holds both coordinate arrays, then the descriptors of the reference and of each
// thread. The floats come first, where the block is aligned. 128 points and one thread take 1024 +
// 2 * 4096 = 9216 bytes. `refX` is its start, by which KME__FreeTrack releases it.
bool makePointBlock(KmeFeatureTrack& t) {
    const int64_t places = 2 * int64_t{sizeof(float)} * t.maxPoints, looks = kDescriptor * t.maxPoints;
    uint8_t* const block = Buf<uint8_t>::alloc(places + (t.threadCount + 1) * looks).release();
    if (!block) return false;
    t.refX = reinterpret_cast<float*>(block);
    t.refY = t.refX + t.maxPoints;
    t.refDescriptors = block + places;
    for (int i = 0; i < t.threadCount; ++i) t.newDescriptors[i] = t.refDescriptors + (i + 1) * looks;
    t.newDescriptors0 = t.newDescriptors[0];
    return true;
}

// Counted in 32-bit words: for each thread four picture widths of scratch, then x, y and result of
// every point. A width of 480 and 128 points make 1920 + 384 = 2304 words. `scratch[0]` is the
// start of the block and the pointer to free.
bool makeThreadBlock(KmeFeatureTrack& t) {
    const int64_t scratch = int64_t{4} * t.levels[0]->width, each = scratch + int64_t{3} * t.maxPoints;
    uint32_t* block = Buf<uint32_t>::zeroed(t.threadCount * each).release();
    if (!block) return false;
    for (int i = 0; i < t.threadCount; ++i, block += each) {
        t.scratch[i] = block;
        t.trackedX[i] = reinterpret_cast<float*>(block + scratch);
        t.trackedY[i] = t.trackedX[i] + t.maxPoints;
        t.results[i] = reinterpret_cast<int32_t*>(t.trackedY[i] + t.maxPoints);
    }
    // Further names for the first thread's arrays, not memory of their own; moveOn reads the
    // results through them.
    t.trackedX0 = t.trackedX[0];
    t.trackedY0 = t.trackedY[0];
    t.results0 = t.results[0];
    return true;
}

// The picture must have the size of level 0, which the callers see to by creating the levels from
// it or by asking `fits`.
void takePicture(Plane<const uint8_t> picture, KmeImageU8* const* levels, int count) {
    copyPlane(picture, planeOf(*levels[0]));
    halveLevels(levels, count);
}

// Reads level 0 of the reference, so that must already hold the picture in which the point lies.
void describePoint(KmeFeatureTrack& t, int i) {
    const KmeImageU8& picture = *t.levels[0];
    KME_ExtractBriefDescriptor(picture.data, picture.pitch, picture.width, picture.height,
                               truncSat<int>(std::round(t.refX[i])), truncSat<int>(std::round(t.refY[i])),
                               t.refDescriptors + kDescriptor * i);
}

Status findPoints(KmeFeatureTrack& t) {
    const int width = t.levels[0]->width, height = t.levels[0]->height;
    // At least 1, because it divides below. For 480 x 270 pixels and 5 x 4 cells, corners keep 480
    // / 5 / 4 = 24 pixels apart.
    const int cells = std::max({t.gridCols, t.gridRows, 1});
    const CornerGrid grid{std::max(width, height) / cells / 4,
                          t.gridCols,
                          t.gridRows,
                          t.perCell,
                          {kMargin, kMargin, width - kMargin, height - kMargin}};
    const Buf<Corner> corners = Buf<Corner>::alloc(t.maxPoints);
    if (!corners) return Status::noMemory;
    // Needs the gradients of the current reference, so findGradients has to run first.
    TOV_TRY(KME_CalcHarrisPoints(planeOf(*t.dxLevels[0]), planeOf(*t.dyLevels[0]), grid,
                                 {corners.begin(), corners.end()}, t.pointCount));
    for (int i = 0; i < t.pointCount; ++i) {
        t.refX[i] = static_cast<float>(corners[i].x);
        t.refY[i] = static_cast<float>(corners[i].y);
        describePoint(t, i);
    }
    return Status::ok;
}

Status fillTrack(Plane<const uint8_t> reference, const TrackSettings& s, KmeFeatureTrack& t) {
    const int width = reference.width, height = reference.height;
    // 1280 x 720 itself still gets 3 levels.
    t.levelCount = int64_t{width} * height > 1280 * 720 ? 4 : 3;
    t.threadCount = s.threads;
    t.threadLevels0 = t.threadLevels[0];
    // The larger count goes along the longer side.
    const bool turned = width > height ? s.gridA < s.gridB : width < height && s.gridA > s.gridB;
    // Settings of 5 and 4 become 4 columns and 5 rows in a tall picture. A square one takes them
    // as given.
    t.gridCols = turned ? s.gridB : s.gridA;
    t.gridRows = turned ? s.gridA : s.gridB;
    t.perCell = s.perCell;
    t.maxPoints = s.maxPoints;
    // Stops at the first failure. What has been made stays in the track, for createTrack to free.
    bool made = makeLevels(KME_CreateImageU8, width, height, t.levelCount, t.levels) &&
                makeLevels(KME_CreateImageS8, width, height, t.levelCount, t.dxLevels) &&
                makeLevels(KME_CreateImageS8, width, height, t.levelCount, t.dyLevels);
    for (int i = 0; made && i < t.threadCount; ++i)
        made = makeLevels(KME_CreateImageU8, width, height, t.levelCount, t.threadLevels[i]);
    // The levels come first, since the thread block takes its size from the width of level 0.
    if (!made || !makePointBlock(t) || !makeThreadBlock(t)) return Status::noMemory;
    takePicture(reference, t.levels, t.levelCount);
    findGradients(t.levels, t.dxLevels, t.dyLevels, t.levelCount);
    return findPoints(t);
}

Status createTrack(Plane<const uint8_t> reference, const TrackSettings& settings, KmeFeatureTrack*& track) {
    track = nullptr;
    if (!reference || settings.threads < 1 || settings.threads > kMostThreads || settings.maxPoints < 0)
        return Status::invalid;
    // Zeroed, so that KME__FreeTrack meets null rather than stray pointers where fillTrack gave up
    // early.
    track = Buf<KmeFeatureTrack>::zeroed(1).release();
    if (!track) return Status::noMemory;
    const Status status = fillTrack(reference, settings, *track);
    // Leaves the caller with null and not with a freed track.
    if (status != Status::ok) KME__FreeTrack(WorkMemory::current(), std::exchange(track, nullptr));
    return status;
}

bool fits(const KmeFeatureTrack& t, Plane<const uint8_t> picture) {
    return picture && picture.width == t.levels[0]->width && picture.height == t.levels[0]->height;
}

/// Returns how many points were found.
int matchPoints(QcvParallelPool* pool, KmeFeatureTrack& t, Plane<const uint8_t> picture, int thread) {
    takePicture(picture, t.threadLevels[thread], t.levelCount);
    // Each band has a count of its own, so that bands running side by side don't write to the same
    // number.
    std::array<int, kMostThreads> found{};
    // A band works on points `first` to `end` and writes at the same offsets, so results stay in
    // the order of the points however the work is divided.
    forBands(pool, t.pointCount, bands(kMostThreads), [&](int first, int end, int band) {
        found[static_cast<size_t>(band)] = KME_GrayOpticalFlow(
            t.levels, t.dxLevels, t.dyLevels, t.threadLevels[thread], t.levelCount, kRadius, t.refX + first,
            t.refY + first, end - first, t.trackedX[thread] + first, t.trackedY[thread] + first,
            t.results[thread] + first, t.refDescriptors + kDescriptor * first,
            t.newDescriptors[thread] + kDescriptor * first);
    });
    return std::accumulate(found.begin(), found.end(), 0);
}

/// The picture matched last becomes the reference. A lost point stays where it was, and gets the look of what
/// is there now.
void moveOn(KmeFeatureTrack& t) {
    // Exchanges the pointers and copies no pixels. The old reference pyramid becomes the one that
    // the next match overwrites.
    std::swap(t.levels, t.threadLevels[0]);
    findGradients(t.levels, t.dxLevels, t.dyLevels, t.levelCount);
    std::copy_n(t.trackedX0, t.pointCount, t.refX);
    std::copy_n(t.trackedY0, t.pointCount, t.refY);
    std::copy_n(t.newDescriptors0, kDescriptor * t.pointCount, t.refDescriptors);
    // Negative results mark lost points. They are described from the new reference, so this has to
    // come after the swap.
    for (int i = 0; i < t.pointCount; ++i) {
        if (t.results0[i] < 0) describePoint(t, i);
    }
}

int copyPoints(const KmeFeatureTrack& t, const float* xs, const float* ys, float* outX, float* outY) {
    if (!outX || !outY) return 0;
    std::copy_n(xs, t.pointCount, outX);
    std::copy_n(ys, t.pointCount, outY);
    return t.pointCount;
}

}  // namespace

Status FeatureTrack::create(Plane<const uint8_t> reference) {
    // The old track goes back to the memory it came from, so this precedes the change of
    // `memory_`.
    KME__FreeTrack(memory_, std::exchange(track_, nullptr));
    memory_ = WorkMemory::current();
    const bool wide = reference.width >= reference.height;
    // 20 cells with 5 attempts each give at most 100 points, so the limit of 128 is never reached.
    return createTrack(reference, {wide ? 5 : 4, wide ? 4 : 5, 5, 128, 1}, track_);
}

Status FeatureTrack::match(QcvParallelPool* pool, Plane<const uint8_t> picture) {
    if (!track_ || !fits(*track_, picture)) return Status::invalid;
    // The number found isn't reported: a match without a single point found is a success, too.
    matchPoints(pool, *track_, picture, 0);
    return Status::ok;
}

}  // namespace tov

using namespace tov;

KmeFeatureTrack* KME_CreateTrackMT(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image, int32_t gridA,
                                   int32_t gridB, int32_t perCell, int32_t maxPoints, int32_t threadCount,
                                   float* outX, float* outY) {
    const WorkMemory callers(memory);
    KmeFeatureTrack* track;
    // On failure `track` is null, and that is what the caller gets.
    const Status status =
        createTrack(grayPlane(image), {gridA, gridB, perCell, maxPoints, threadCount}, track);
    if (status == Status::ok) copyPoints(*track, track->refX, track->refY, outX, outY);
    return track;
}

KmeFeatureTrack* KME_CreateTrack(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image, int32_t gridA,
                                 int32_t gridB, int32_t perCell, int32_t maxPoints, float* outX,
                                 float* outY) {
    return KME_CreateTrackMT(memory, image, gridA, gridB, perCell, maxPoints, 1, outX, outY);
}

int32_t KME_GlobalMatchMT(KmeFeatureTrack* track, const __tag_PXFR_OFFSCREEN* image, float* outX, float* outY,
                          int32_t threadIndex, int32_t update) {
    const Plane<const uint8_t> picture = grayPlane(image);
    if (!track || threadIndex < 0 || threadIndex >= track->threadCount || !fits(*track, picture)) return 0;
    const int found = matchPoints(nullptr, *track, picture, threadIndex);
    copyPoints(*track, track->trackedX[threadIndex], track->trackedY[threadIndex], outX, outY);
    // With several threads the request to update is ignored, because moveOn would replace the
    // reference that the others may be reading.
    if (update && track->threadCount == 1) moveOn(*track);
    return found;
}

int32_t KME_GlobalMatch(KmeFeatureTrack* track, const __tag_PXFR_OFFSCREEN* image, float* outX, float* outY,
                        int32_t update) {
    return KME_GlobalMatchMT(track, image, outX, outY, 0, update);
}

int32_t KME_ResetTrack(PlatMemHandle memory, KmeFeatureTrack* track, const __tag_PXFR_OFFSCREEN* image,
                       const float* xs, const float* ys, int32_t count) {
    const WorkMemory callers(memory);
    const Plane<const uint8_t> picture = grayPlane(image);
    // Without both lists and a positive count, corners are searched for as in a new track.
    const bool given = xs && ys && count >= 1;
    if (!track || !fits(*track, picture) || (given && count > track->maxPoints)) return 0;
    KmeFeatureTrack& t = *track;
    takePicture(picture, t.levels, t.levelCount);
    findGradients(t.levels, t.dxLevels, t.dyLevels, t.levelCount);
    if (!given) return findPoints(t) == Status::ok ? t.pointCount : t.pointCount = 0;
    // Only now, after the checks, is the old set of points given up; `count` is known to fit into
    // the arrays.
    t.pointCount = count;
    for (int32_t i = 0; i < count; ++i) {
        // Moves points to whole pixels, halves upwards: 7.4 becomes 7 and 7.5 becomes 8.
        t.refX[i] = std::trunc(xs[i] + 0.5f);
        t.refY[i] = std::trunc(ys[i] + 0.5f);
        describePoint(t, i);
    }
    return count;
}

int32_t KME_GetRefPoints(const KmeFeatureTrack* track, float* outX, float* outY) {
    return track ? copyPoints(*track, track->refX, track->refY, outX, outY) : 0;
}

// `memory` must be what the track was created with, as all its blocks go back there.
void KME__FreeTrack(PlatMemHandle memory, KmeFeatureTrack* track) {
    if (!track) return;
    // Goes over all level slots, not just `levelCount`; unused ones are null since the track was
    // zeroed.
    for (size_t l = 0; l < std::size(track->levels); ++l) {
        KME__FreeImageU8(memory, track->levels[l]);
        KME__FreeImageS8(memory, track->dxLevels[l]);
        KME__FreeImageS8(memory, track->dyLevels[l]);
        for (KmeImageU8*(&levels)[8] : track->threadLevels) KME__FreeImageU8(memory, levels[l]);
    }
    // These two pointers are the starts of the point block and the thread block. The other arrays
    // lie inside them and mustn't be freed. The track goes last, because the pointers are read
    // from it.
    PlatMemFree(memory, track->refX);
    PlatMemFree(memory, track->scratch[0]);
    PlatMemFree(memory, track);
}
