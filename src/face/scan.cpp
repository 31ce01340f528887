// Runs the sparse cascades over one scale of the image.
#include <algorithm>
#include <bit>

#include "base/numeric.h"
#include "face/engine.h"
#include "face/memory.h"
#include "face/sparse.h"

namespace {

using tov::Candidates;
using tov::kScanBorder;
using tov::kWindow;

constexpr int kHalfWindow = kWindow / 2;

/// Positions count along the rows of the integral image, whose length is a power of two.
struct Positions {
    int shift;

    explicit Positions(const KfdFaceEngine& e)
        : shift(std::countr_zero(static_cast<uint32_t>(e.scanIntegral16->width))) {}
    int32_t at(int x, int y) const { return (y << shift) + x; }
    KfdPoint point(int32_t position) const { return {position & ((1 << shift) - 1), position >> shift}; }
    int32_t below() const { return 1 << shift; }
};

/// Windows whose centre lies in a face that is held already.
class Known {
  public:
    Known(const KfdSeq* faces, const KfdFaceEngine& e) : faces_(faces), positions_(e) {}
    bool operator()(int32_t position) const {
        if (faces_->elemCount == 0) return false;
        const KfdPoint p = positions_.point(position);
        const int x = p.x + kHalfWindow, y = p.y + kHalfWindow;
        return std::any_of(Candidates(faces_).begin(), Candidates(faces_).end(),
                           [=](const KfdFaceCandidate& f) {
                               return f.x < x && x < f.x + f.width && f.y < y && y < f.y + f.height;
                           });
    }

  private:
    const KfdSeq* faces_;
    Positions positions_;
};

bool insideScan(const KfdFaceEngine& e, int32_t position) {
    const KfdPoint p = Positions(e).point(position);
    return p.x + kWindow <= e.scanWidth && p.y + kWindow <= e.scanHeight;
}

/// Calls `accepted(window)` for what passes the first stages. Flat windows show nothing, and after a rejected
/// one its right neighbour isn't worth a look.
template <class Accepted>
void forPassing(const KfdSparseCascade& cascade, const KfdWindow* list, int32_t count, int32_t direction,
                int stages, const Known& known, Accepted accepted) {
    bool passed = false;
    int32_t last = -1;
    for (const KfdWindow* w = list; w < list + count; ++w) {
        if ((!passed && w->position - last < 2) || w->invNorm == 0 || known(w->position)) continue;
        passed = tov::passesFirstStages(cascade, *w, direction, stages);
        last = w->position;
        if (passed) accepted(*w);
    }
}

/// Appends to the list behind the grid as long as there is room.
struct Survivors {
    KfdWindow* const begin;
    KfdWindow* const end;
    KfdWindow* next = begin;

    Survivors(const KfdFaceEngine& e, KfdWindow* first) : begin(first), end(e.positions.end() - 1) {}
    void add(const KfdWindow& w) {
        if (next < end) *next++ = w;
    }
    /// Nothing lies next to the last one.
    void close() { *next = {}; }
};

/// The square of the working image that a window shows; without width when a clipped one is too small.
KfdFaceCandidate squareOf(const KfdFaceEngine& e, int32_t position) {
    const KfdPoint p = Positions(e).point(position);
    const auto scaled = [q = e.scaleQ10](int v) { return (512 + q * v) >> 10; };
    KfdFaceCandidate c{};
    const int size = scaled(kWindow);
    if (!e.padded) {
        c.x = scaled(p.x);
        c.y = scaled(p.y);
        c.width = c.height = size;
        return c;
    }
    const int x = scaled(p.x - kScanBorder), y = scaled(p.y - kScanBorder);
    c.x = std::max(x, 0);
    c.y = std::max(y, 0);
    c.width = std::min(std::min(y + size, e.workHeight - 1) - c.y, std::min(x + size, e.workWidth - 1) - c.x);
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
        KfdFaceCandidate c = squareOf(*engine, position);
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
    Survivors survivors(*engine, list + count);
    forPassing(*cascade, list, count, direction, kFirstStages, Known(engine->knownFaces, *engine),
               [&](const KfdWindow& w) { survivors.add(w); });
    survivors.close();
    for (const KfdWindow* w = survivors.begin; w < survivors.next; ++w) {
        int32_t confidence;
        if (runSparseClassifier_32shift(cascade, w, direction, &confidence, kFirstStages) >= 1)
            FDAddSparseCandidates(memory, w, cascade, candidates, confidence, model, direction, engine);
    }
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
    const Known known(e.knownFaces, e);
    int32_t confidence;

    if (e.carryPass) {
        for (const KfdWindow* w = slot; w < slot + kept; ++w) {
            if (insideScan(e, w->position) && !known(w->position) &&
                runSparseClassifier_32shift(cascade, w, direction, &confidence, kFirstStages) >= 1)
                FDAddSparseCandidates(memory, w, cascade, candidates, confidence, model, direction, engine);
        }
        return;
    }
    Survivors survivors(e, slot);
    forPassing(*cascade, list, count, direction, kFirstStages, known,
               [&](const KfdWindow& w) { survivors.add(w); });
    survivors.close();
    const Positions positions(e);
    KfdWindow* out = slot;
    for (const KfdWindow* w = slot; w < survivors.next; ++w) {
        const int32_t result = runSparseClassifier_32shift(cascade, w, direction, &confidence, kFirstStages);
        if (result >= 1)
            FDAddSparseCandidates(memory, w, cascade, candidates, confidence, model, direction, engine);
        if (result < 1 && result > -kCloseStage) continue;
        // The same place at the next scale, by the centre of its window.
        const KfdPoint p = positions.point(w->position);
        const auto next = [](int v) { return ((v * 0x13333 + 0x8000) >> 16) + 2; };
        *out++ = {positions.at(next(p.x), next(p.y)), w->invNorm};
    }
    kept += static_cast<int32_t>(out - slot);
}
