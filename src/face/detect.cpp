// A detection from the caller's image to the list of faces: large faces first, one scale after the other, and
// at each scale the directions in which heads may point, until a face shows which way the picture was taken.
#include <algorithm>
#include <utility>

#include "base/numeric.h"
#include "face/engine.h"
#include "face/memory.h"

namespace {

using tov::Candidates;
using tov::kScaleStep;
using tov::kScanBorder;
using tov::kWindow;
using tov::Listener;

/// A gray border around the scan image makes room for windows that show a face's edge outside the image.
void padScanImage(tov::FaceScan& scan) {
    const tov::Plane<uint8_t> level = tov::planeOf(*scan.scanLevels[0]);
    const int width = scan.scanWidth, height = scan.scanHeight;
    scan.scanWidth += 2 * kScanBorder;
    scan.scanHeight += 2 * kScanBorder;
    for (int y = height - 1; y >= 0; --y)
        std::copy_n(level.row(y), width, level.row(y + kScanBorder) + kScanBorder);
    constexpr uint8_t kGray = 128;
    for (int y = 0; y < scan.scanHeight; ++y) {
        uint8_t* const row = level.row(y);
        if (y < kScanBorder || y >= kScanBorder + height) {
            std::fill_n(row, scan.scanWidth, kGray);
        } else {
            std::fill_n(row, kScanBorder, kGray);
            std::fill_n(row + kScanBorder + width, kScanBorder, kGray);
        }
    }
}

/// Makes the scan image of the current scale and what the cascades read of it. Carried windows have their
/// deviations, which the sums of squares are for.
void prepareScale(tov::Plane<const uint8_t> work, bool carried, tov::FaceScan& scan) {
    scan.scaleQ10 = tov::truncSat<int32_t>(scan.scale * 1024);
    scan.scanWidth = tov::truncSat<int32_t>(work.width / scan.scale);
    scan.scanHeight = tov::truncSat<int32_t>(work.height / scan.scale);
    tov::reduceToScale(work, scan);
    scan.padded = scan.scanWidth < 25 || scan.scanHeight < 25;
    if (scan.padded) padScanImage(scan);
    const KfdImage &level = *scan.scanLevels[0], &sums = *scan.scanSums, &squares = *scan.scanSquares;
    ikfIntegralImage_8u16u_32s_C1R_Sparse_32shift(
        level.pixels, level.rowBytes, reinterpret_cast<uint16_t*>(sums.pixels), sums.rowBytes,
        carried ? nullptr : reinterpret_cast<uint32_t*>(squares.pixels), squares.rowBytes,
        {scan.scanWidth, scan.scanHeight});
    for (int i = 1; i < 4; ++i)
        fpkf_ComputeimgpyramidbasedonIntegral(scan.scanLevels[i], &sums, scan.scanWidth, scan.scanHeight, i,
                                              0, 0);
}

/// The windows that are worth a look at this scale; false when none fits.
bool collectGrid(KfdFaceEngine& e) {
    const int xMax = e.scanWidth - kWindow, yMax = e.scanHeight - kWindow;
    e.positionCount = 0;
    if (xMax < 0 || yMax < 0) return false;
    const int step = e.scaleQ10 > 1843 ? 1024 : 1536;
    FDCollectScanPositions(&e, e.positions.data(), &e.positionCount, yMax * 1024, step, xMax * 1024);
    const KfdSparseCascade& any = *e.sparseCascades[0];
    fpkf_ComputeSparseInvVar_32shift(&any, any.scaleCount - 1, e.positions.data(), e.positionCount);
    return true;
}

struct Detection {
    PlatMemHandle memory;
    KfdFaceEngine& e;
    KfdTrackList& tracks;
    Listener listener;

    /// How many are tried at a scale as long as no face has shown which way the picture was taken.
    int directions() const {
        return e.directionMode == KFD_UP_LEFT_RIGHT ? 3 : e.directionMode == KFD_ALL_DIRECTIONS ? 4 : 1;
    }
    bool undecided() const { return directions() > 1 && e.foundState == 0; }

    KfdSeq* groups() const { return e.groups[e.direction - 1]; }
    bool holdsFace() const {
        return std::any_of(tracks.present, tracks.present + tracks.count, [](int32_t p) { return p != 0; });
    }

    void track() {
        FDTrackFaceSeq(&tracks, &e, groups(), e.scratch, memory, &e.result, listener.callback, listener.user);
    }

    /// Groups after each cascade, for what one has grouped the next ones needn't find again.
    void scanAll() {
        if (!collectGrid(e)) return;
        for (int m = 0; m < tov::kModels; ++m) {
            FDRunSparseCascadeOnPositions(memory, &tracks, e.sparseCascades[static_cast<size_t>(m)],
                                          e.positions.data(), e.direction, e.positionCount, e.candidates, &e,
                                          m);
            FDGroupFaceCandidates(memory, e.candidates, groups(), &e);
        }
    }
    void scanCarrying() {
        // Until a face is found, all directions share the grid of the first one.
        if (!e.carryPass && (e.direction == 1 || !undecided())) {
            e.carryCounts = {};
            if (!collectGrid(e)) return;
        }
        for (int m = 0; m < tov::kModels; ++m)
            FDRunSparseCascadeWithCarry(memory, &tracks, e.sparseCascades[static_cast<size_t>(m)],
                                        e.positions.data(), e.direction, e.positionCount, e.candidates, &e,
                                        m);
        FDGroupFaceCandidates(memory, e.candidates, groups(), &e);
    }

    void scanDirection() {
        if (e.scale > e.carryScale)
            scanAll();
        else
            scanCarrying();
        track();
        FDVerifyNewTracks(memory, &tracks, &e);
    }

    void scanScale() {
        UpdateMaxFaceFactor(&e, &tracks);
        prepareScale(e.work(), e.carryPass != 0, e);
        if (!undecided()) return scanDirection();
        for (e.direction = 1; e.direction <= directions(); ++e.direction) {
            scanDirection();
            if (!holdsFace()) continue;
            e.foundState = 1;
            return;
        }
        e.direction = 1;
    }

    /// Every other scale below carryScale looks only at what the one before kept. When that is nothing, it is
    /// left out.
    void nextScale() {
        const bool wasFull = e.scale <= e.carryScale && !e.carryPass;
        e.scale /= kScaleStep;
        e.carryPass = 0;
        if (!wasFull) return;
        const auto keptFor = [](const auto& counts) {
            return std::any_of(counts.begin(), counts.end(), [](int32_t n) { return n > 0; });
        };
        if (e.foundState ? keptFor(e.carryCounts[static_cast<size_t>(e.direction - 1)])
                         : std::any_of(e.carryCounts.begin(), e.carryCounts.end(), keptFor))
            e.carryPass = 1;
        else
            e.scale /= kScaleStep;
    }

    /// Windows that stood alone at their scales may agree across scales.
    void groupLeftovers() {
        const bool decided = !undecided();
        const int last = decided ? e.direction : directions();
        for (e.direction = decided ? last : 1; e.direction <= last; ++e.direction) {
            FDGroupFaceCandidates(memory, e.candidates, groups(), &e);
            track();
            if (!decided && tracks.count == 0) continue;
            if (!decided) e.foundState = 2;
            return keepDirection();
        }
        e.direction = 1;
    }

    /// Forgets windows of other directions than that of the faces.
    void keepDirection() {
        fpkf_kfClearSeq(e.knownFaces);
        for (const KfdFaceCandidate& hit : Candidates(e.candidates)) {
            if (hit.view >= tov::frontalView(e.direction) && hit.view < 16 * e.direction + 16)
                tov::push(e, e.knownFaces, hit, memory);
        }
        std::swap(e.candidates, e.knownFaces);
    }
};

}  // namespace

void UpdateMaxFaceFactor(KfdFaceEngine* engine, const KfdTrackList* tracks) {
    for (int i = 0; i < tracks->count; ++i) {
        const int width = tracks->rects[i].right - tracks->rects[i].left;
        if (width < engine->maxTrackedWidth) continue;
        engine->maxTrackedWidth = width + 1;
        // Nobody else in the picture has a face of less than 0.4 times the size.
        engine->minScale = std::max(engine->minScale, double{static_cast<float>((width + 1) * 0.4 * 0.05)});
    }
}

void tov::startScaleLadder(KfdSize work, FaceScan& scan) {
    const double most = (std::min(work.width, work.height) - 1) / 20.0;
    double c = 1;
    int steps = 0;
    for (; c < most; ++steps) c *= kScaleStep;
    scan.scale = c / kScaleStep;
    // Two or three scales are scanned whole, so that the finest one is always carried to.
    scan.carryScale = scan.scale / kScaleStep / kScaleStep;
    if (steps % 2) scan.carryScale /= kScaleStep;
}

bool tov::createLists(FaceLists& lists, PlatMemHandle memory) {
    const auto create = [&](KfdSeq*& seq) {
        seq = fpkf_kfCreateSeq(0, sizeof(KfdSeq), sizeof(KfdFaceCandidate), lists.storage, memory);
        return seq != nullptr;
    };
    return create(lists.candidates) && create(lists.knownFaces) && create(lists.scratch) &&
           std::all_of(std::begin(lists.groups), std::end(lists.groups), create) &&
           std::all_of(std::begin(lists.auxiliary), std::end(lists.auxiliary), create);
}

int32_t fpkf_kfHaarDetectObjects(PlatMemHandle memory, KfdFaceHandle* handle, KfdMemStorage* storage,
                                 KfdFaceCallback callback, void* user) {
    KfdFaceEngine& e = *handle->engine;
    e.storage = storage;
    const bool ready = tov::createLists(e, memory);
    if (ready) {
        if (e.directionMode >= KFD_UP && e.directionMode <= KFD_DOWN) e.direction = e.directionMode - 2;
        e.outOfMemory = false;
        e.labelCounter = 1;
        e.carryPass = 0;
        e.carryCounts = {};
        Detection d{memory, e, *handle->tracks, {callback, user}};
        for (; e.scale >= e.minScale; d.nextScale()) d.scanScale();
        d.groupLeftovers();
        FDVerifyNewTracks(memory, handle->tracks, &e);
        tov::selectRemaining(*handle->tracks, e, memory);
    }
    fpkf_kfReleaseMemStorage(&e.storage, memory);
    return ready && !e.outOfMemory ? TOV_OK : TOV_NO_MEMORY;
}
