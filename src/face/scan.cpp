// Runs the sparse cascades over one scale of the image.
#include <algorithm>
#include <bit>

#include "base/numeric.h"
#include "face/engine.h"
#include "face/memory.h"
#include "face/sparse_batch.h"

namespace {

using tov::Candidates;
using tov::FaceScan;
using tov::FaceWindows;
using tov::kScanBorder;
using tov::kWindow;

constexpr int kHalfWindow = kWindow / 2;

/// Positions count along the rows of the integral image, whose length is a power of two.
struct Positions {
    int shift;

    explicit Positions(const FaceScan& scan)
        : shift(std::countr_zero(static_cast<uint32_t>(scan.scanSums->width))) {}
    int32_t at(int x, int y) const { return (y << shift) + x; }
    KfdPoint point(int32_t position) const { return {position & ((1 << shift) - 1), position >> shift}; }
    int32_t below() const { return 1 << shift; }
};

/// Windows whose centre lies in a face that is held already.
class Known {
  public:
    const Positions positions;

    Known(const KfdSeq* faces, const FaceScan& scan)
        : positions(scan), faces_(faces), none_(faces->elemCount == 0) {}
    bool operator()(int32_t position) const {
        if (none_) return false;
        const KfdPoint p = positions.point(position);
        const int x = p.x + kHalfWindow, y = p.y + kHalfWindow;
        return std::any_of(Candidates(faces_).begin(), Candidates(faces_).end(),
                           [=](const KfdFaceCandidate& f) {
                               return f.x < x && x < f.x + f.width && f.y < y && y < f.y + f.height;
                           });
    }

  private:
    const KfdSeq* faces_;
    bool none_;
};

bool insideScan(const FaceScan& scan, int32_t position) {
    const KfdPoint p = Positions(scan).point(position);
    return p.x + kWindow <= scan.scanWidth && p.y + kWindow <= scan.scanHeight;
}

/// One row of the grid. After a rejected window its right neighbour isn't worth a look, so windows of one row
/// have to be judged one after the other.
struct Row {
    const KfdWindow *next, *end;
    int32_t from = 1;  ///< position of the next window that may be judged

    bool findNext(const Known& known) {
        // Only the right neighbour can be out of question. This is as often true as not, so it mustn't
        // branch.
        next += static_cast<int>(next < end) & static_cast<int>(next->position < from);
        // Flat windows show nothing.
        while (next < end && (next->invNorm == 0 || known(next->position))) ++next;
        return next < end;
    }
    void goOn(bool passed) { from = next++->position + (passed ? 1 : 2); }
};

/// Sets `passed[i]` where the first stages accept window i of the grid. Rows don't depend on each other, so
/// many advance side by side.
void judgeGrid(const KfdSparseCascade& cascade, const KfdWindow* list, int32_t count, int32_t direction,
               int stages, const Known& known, uint8_t* passed) {
    const Positions& positions = known.positions;
    constexpr int kRows = 128;  // as far as the cache holds what they see
    Row rows[kRows];
    KfdWindow windows[kRows];
    tov::Judgement judgements[kRows];
    std::fill_n(passed, count, uint8_t{0});
    const KfdWindow *rest = list, *const end = list + count;
    for (int active = 0; active > 0 || rest < end;) {
        for (; active < kRows && rest < end; ++active) {
            const int32_t below = positions.below() + (rest->position & -positions.below());
            const KfdWindow* const next =
                std::partition_point(rest, end, [=](const KfdWindow& w) { return w.position < below; });
            rows[active] = {rest, next};
            rest = next;
        }
        int found = 0;
        for (int i = 0; i < active; ++i) {
            if (!rows[i].findNext(known)) continue;
            if (found < i) rows[found] = rows[i];
            windows[found++] = *rows[i].next;
        }
        active = found;
        tov::judgeTogether(cascade, windows, active, direction, 0, stages, judgements);
        for (int i = 0; i < active; ++i) {
            const bool accepted = judgements[i].result == 1;
            passed[rows[i].next - list] = accepted;
            rows[i].goOn(accepted);
        }
    }
}

/// Writes the windows of the grid that pass the first stages to `first`, as long as there is room, and
/// returns the end of them. Nothing lies next to the last one.
KfdWindow* collectPassing(const KfdSparseCascade& cascade, const KfdWindow* list, int32_t count,
                          int32_t direction, int stages, const Known& known, const FaceWindows& windows,
                          KfdWindow* first) {
    uint8_t* const passed = windows.passed.data();
    judgeGrid(cascade, list, count, direction, stages, known, passed);
    KfdWindow *next = first, *const end = windows.positions.end() - 1;
    for (int32_t i = 0; i < count && next < end; ++i) {
        *next = list[i];
        next += passed[i];
    }
    *next = {};
    return next;
}

/// Calls `judged(window, judgement)` for each window that is `wanted`, in order, from stage `start` on.
template <class Wanted, class Judged>
void forJudged(const KfdSparseCascade& cascade, const KfdWindow* next, const KfdWindow* end,
               int32_t direction, int start, Wanted wanted, Judged judged) {
    const KfdWindow* places[tov::kBatch];
    KfdWindow windows[tov::kBatch];
    tov::Judgement judgements[tov::kBatch];
    while (next < end) {
        int count = 0;
        for (; next < end && count < tov::kBatch; ++next) {
            if (!wanted(*next)) continue;
            places[count] = next;
            windows[count++] = *next;
        }
        tov::judgeTogether(cascade, windows, count, direction, start, cascade.stageCount, judgements);
        for (int i = 0; i < count; ++i) judged(*places[i], judgements[i]);
    }
}
constexpr auto all = [](const KfdWindow&) { return true; };

/// The square of the working image that a window shows; without width when a clipped one is too small.
KfdFaceCandidate squareOf(const FaceScan& scan, KfdSize work, int32_t position) {
    const KfdPoint p = Positions(scan).point(position);
    const auto scaled = [q = scan.scaleQ10](int v) { return (512 + q * v) >> 10; };
    KfdFaceCandidate c{};
    const int size = scaled(kWindow);
    if (!scan.padded) {
        c.x = scaled(p.x);
        c.y = scaled(p.y);
        c.width = c.height = size;
        return c;
    }
    const int x = scaled(p.x - kScanBorder), y = scaled(p.y - kScanBorder);
    c.x = std::max(x, 0);
    c.y = std::max(y, 0);
    c.width = std::min(std::min(y + size, work.height - 1) - c.y, std::min(x + size, work.width - 1) - c.x);
    if (c.width < kWindow) c.width = 0;
    c.height = c.width;
    return c;
}

}  // namespace

void FDCollectScanPositions(KfdFaceEngine* engine, KfdWindow* list, int32_t* count, int32_t yMax,
                            int32_t step, int32_t xMax) {
    const KfdFaceEngine& e = *engine;
    const Positions positions(e);
    const tov::Plane<uint8_t> mask = tov::planeOf(*e.skinMask);
    const int q = e.scaleQ10;
    const auto maskRow = [&](int y) { return e.padded ? q * y >> 11 : q * (y + kHalfWindow) >> 11; };
    const auto maskColumn = [&](int x) {
        return e.padded ? (((x - kScanBorder) * q) >> 11) + (5 * q >> 10)
                        : (x * q >> 11) + (kHalfWindow * q >> 11);
    };
    // Windows of a padded image show little but its border when they begin near its edge.
    const int endX = e.padded ? e.scanWidth - 15 : e.scanWidth,
              endY = e.padded ? e.scanHeight - 15 : e.scanHeight;
    KfdWindow* out = list;
    for (int j = 0; j <= yMax; j += step) {
        const int y = (j + 512) >> 10;
        if (y >= endY) break;
        const uint8_t* const skin = mask.row(std::min(maskRow(y), mask.height - 1));
        for (int i = 0; i <= xMax; i += step) {
            const int x = (i + 512) >> 10;
            if (x >= endX) break;
            if (skin[tov::clampTo(maskColumn(x), 0, mask.width - 1)]) *out++ = {positions.at(x, y), 0};
        }
    }
    *count = static_cast<int32_t>(out - list);
}

int32_t TransformImageCoordinatestoDetectionCoordinatesFD(int32_t a, int32_t b, int32_t c,
                                                          const KfdFaceEngine* engine, int32_t* outA,
                                                          int32_t* outB, int32_t* outC) {
    const int64_t q = tov::truncSat<int>(1024 / static_cast<float>(engine->scale) + 0.5f);
    const auto scaled = [=](int32_t v) { return static_cast<int32_t>((v * q + 512) >> 10); };
    *outA = scaled(a);
    *outB = scaled(b);
    *outC = scaled(c);
    return a;
}

void FDScaleTrackedFaces(PlatMemHandle memory, const KfdTrackList* tracks, KfdSeq* knownFaces,
                         KfdFaceEngine* engine) {
    fpkf_kfClearSeq(knownFaces);
    const int q = tov::truncSat<int>(1024 / static_cast<float>(engine->scale));
    for (int i = 0; i < tracks->count; ++i) {
        if (!tracks->present[i]) continue;
        const __tag_rect& r = tracks->rects[i];
        KfdFaceCandidate face{};
        face.x = r.left * q >> 10;
        face.y = r.top * q >> 10;
        face.width = (r.right - r.left + 1) * q >> 10;
        face.height = (r.bottom - r.top + 1) * q >> 10;
        tov::push(*engine, knownFaces, face, memory);
    }
}

void FDAddSparseCandidates(PlatMemHandle memory, const KfdWindow* window, const KfdSparseCascade* cascade,
                           KfdSeq* candidates, int32_t confidence, int32_t model, int32_t direction,
                           KfdFaceEngine* engine) {
    const auto push = [&](int32_t position) {
        KfdFaceCandidate c = squareOf(*engine, engine->workSize(), position);
        if (c.width == 0) return false;
        c.score = confidence;
        c.view = model + 16 * direction;
        c.neighbours = 1;
        return tov::push(*engine, candidates, c, memory);
    };
    if (!push(window->position)) return;
    // One more hit next to it makes a group, which a single one never is.
    const auto accepts = [&](int32_t position) {
        const KfdWindow neighbour{position, window->invNorm};
        int32_t ignored;
        return insideScan(*engine, position) &&
               runSparseClassifier_32shift(cascade, &neighbour, direction, &ignored, 0) >= 1;
    };
    const int32_t right = window->position + 1, below = window->position + Positions(*engine).below();
    if (window[1].position != right && accepts(right))
        push(right);
    else if (accepts(below))
        push(below);
}

void FDRunSparseCascadeOnPositions(PlatMemHandle memory, const KfdTrackList* tracks,
                                   const KfdSparseCascade* cascade, KfdWindow* list, int32_t direction,
                                   int32_t count, KfdSeq* candidates, KfdFaceEngine* engine, int32_t model) {
    if (count == 0) return;
    constexpr int kFirstStages = 2;
    FDScaleTrackedFaces(memory, tracks, engine->knownFaces, engine);
    KfdWindow* const passing = list + count;
    const KfdWindow* const end = collectPassing(*cascade, list, count, direction, kFirstStages,
                                                Known(engine->knownFaces, *engine), *engine, passing);
    forJudged(*cascade, passing, end, direction, kFirstStages, all,
              [&](const KfdWindow& w, tov::Judgement j) {
                  if (j.result >= 1)
                      FDAddSparseCandidates(memory, &w, cascade, candidates, j.confidence, model, direction,
                                            engine);
              });
}

void FDRunSparseCascadeWithCarry(PlatMemHandle memory, const KfdTrackList* tracks,
                                 const KfdSparseCascade* cascade, KfdWindow* list, int32_t direction,
                                 int32_t count, KfdSeq* candidates, KfdFaceEngine* engine, int32_t model) {
    if (count == 0) return;
    constexpr int kFirstStages = 3, kCloseStage = 6;
    KfdFaceEngine& e = *engine;
    // What the cascades before this one kept lies between the grid and its own windows.
    KfdWindow* slot = list + count;
    for (int i = 0; i < (direction - 1) * tov::kModels + model; ++i)
        slot += e.carryCounts[static_cast<size_t>(i / tov::kModels)][static_cast<size_t>(i % tov::kModels)];
    int32_t& kept = e.carryCounts[static_cast<size_t>(direction - 1)][static_cast<size_t>(model)];
    FDScaleTrackedFaces(memory, tracks, e.knownFaces, engine);
    const auto add = [&](const KfdWindow& w, tov::Judgement j) {
        if (j.result >= 1)
            FDAddSparseCandidates(memory, &w, cascade, candidates, j.confidence, model, direction, engine);
    };
    const Known known(e.knownFaces, e);
    if (e.carryPass) {
        const auto wanted = [&](const KfdWindow& w) {
            return insideScan(e, w.position) && !known(w.position);
        };
        forJudged(*cascade, slot, slot + kept, direction, kFirstStages, wanted, add);
        return;
    }
    const KfdWindow* const end =
        collectPassing(*cascade, list, count, direction, kFirstStages, known, e, slot);
    KfdWindow* out = slot;
    forJudged(*cascade, slot, end, direction, kFirstStages, all, [&](const KfdWindow& w, tov::Judgement j) {
        add(w, j);
        if (j.result < 1 && j.result > -kCloseStage) return;
        // The same place at the next scale, by the centre of its window.
        const KfdPoint p = known.positions.point(w.position);
        const auto next = [](int v) { return ((v * 0x13333 + 0x8000) >> 16) + 2; };
        *out++ = {known.positions.at(next(p.x), next(p.y)), w.invNorm};
    });
    kept += static_cast<int32_t>(out - slot);
}
