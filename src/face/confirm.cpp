// Looks twice: what the scan takes for a face has to convince a cascade of another kind, at two places that
// agree.
#include <algorithm>

#include "base/numeric.h"
#include "face/canvas.h"
#include "face/engine.h"

namespace {

using tov::kCanvas;
using tov::kWindow;

/// Scales of the window on the canvas, the likeliest first, with their number in the cascades.
struct SearchScale {
    double scale;
    int level;
};
constexpr SearchScale kSearch[] = {{1.44, 2}, {1.728, 1}, {1.2, 3}, {2.0736, 0}, {1.0, 4}};

/// The window positions at one scale, along either side: those near the middle.
struct Grid {
    int size, start, step, end;  ///< start and end in pixels, step in 1/1024

    Grid(const SearchScale& s, bool fine) {
        size = tov::truncSat<int>(kWindow * s.scale + 0.5);
        const int middle = kCanvas / 2 - (size >> 1), spread = size >> 2;
        start = std::max(middle - spread + 1, 0);
        end = std::min(middle + spread, kCanvas - size);
        step = s.level < 2 && !fine ? 1536 : 1024;
    }
    template <class Visit>
    bool any(Visit visit) const {
        for (int at = start * 1024; at < end * 1024; at += step) {
            if (visit((at + 512) >> 10)) return true;
        }
        return false;
    }
};

/// A window on the canvas, as a square of the image.
struct CanvasView {
    int cx, cy, scaleQ10;
    KfdSize bounds;

    KfdFaceCandidate square(int x, int y, int size) const {
        KfdFaceCandidate c{};
        const auto back = [=, this](int v) { return (v * scaleQ10 + 512) >> 10; };
        c.x = std::max(cx + back(x - kCanvas / 2), 0);
        c.y = std::max(cy + back(y - kCanvas / 2), 0);
        c.width = std::min({back(size), bounds.width - 1 - c.x, bounds.height - 1 - c.y});
        return c;
    }
};

void place(__tag_rect& r, const KfdFaceCandidate& c, KfdSize bounds) {
    const int side = c.width & ~1;
    r = {std::max(c.x, 0), std::max(c.y, 0), std::min(c.x + side, bounds.width - 1),
         std::min(c.y + side, bounds.height - 1)};
}

}  // namespace

void FDVerifyNewTracks(PlatMemHandle memory, KfdTrackList* tracks, KfdFaceEngine* engine) {
    fpkf_kfClearSeq(engine->groups[engine->direction - 1]);
    for (int i = 0; i < tracks->count; ++i) {
        if (!tracks->present[i] || tracks->verified[i]) continue;
        tracks->verified[i] = 1;
        __tag_rect& r = tracks->rects[i];
        const int model = tracks->views[i] - 16 * engine->direction;
        KfdHaarCascade* const cascade =
            engine->lutCascades[static_cast<size_t>(model >= 1 && model < tov::kModels ? model : 0)];
        const int cx = (r.left + r.right + 1) >> 1, cy = (r.top + r.bottom + 1) >> 1;
        const float scale = std::max(static_cast<float>(r.right - r.left + 1) / tov::kCanvasFace, 1.0f);
        tov::showOnCanvas(*engine, engine->work(), cx, cy, scale);
        if (FDRunLUTCascadeInRect(memory, cascade, tracks, engine, i, cx, cy, model, scale)) continue;
        tracks->present[i] = 0;
        r = {};
    }
}

int32_t FDRunLUTCascadeInRect(PlatMemHandle memory, KfdHaarCascade* cascade, KfdTrackList* tracks,
                              KfdFaceEngine* engine, int32_t entry, int32_t cx, int32_t cy, int32_t model,
                              float faceScale) {
    KfdFaceEngine& e = *engine;
    const int direction = e.direction;
    // Not before it is needed: many pictures show no face, and most others upright ones. Only 32-bit sums are
    // read, so the third image doesn't matter.
    if (!cascade->sumMat.data) fpkf_kfInitialCascade(cascade, e.canvasSums, e.canvasSquares, e.scanSums);
    const CanvasView view{cx, cy, tov::truncSat<int>(faceScale * 1024), e.bounds()};
    KfdSeq* const hits = e.groups[direction - 1];
    KfdFaceCandidate face{};
    e.labelCounter = 1;
    // A face that the caller knows of needn't pass the last stage.
    cascade->stageCount -= e.regionMode;
    const bool found = std::any_of(std::begin(kSearch), std::end(kSearch), [&](const SearchScale& s) {
        const Grid grid(s, e.regionMode);
        kfSetImagesForHaarClassifierCascade(cascade, direction - 1, s.scale);
        return grid.any([&](int y) {
            return grid.any([&](int x) {
                int32_t confidence = 0;
                // The canvas lies one pixel inside of its frame.
                if (kfRunLUTHaarClassifierCascade(cascade, {x + 1, y + 1}, direction, s.level, &confidence) <
                    1)
                    return false;
                KfdFaceCandidate hit = view.square(x, y, grid.size);
                hit.score = confidence;
                hit.view = model + 16 * direction;
                hit.neighbours = 1;
                return tov::push(e, hits, hit, memory) && FDGroupSeqElement(memory, hits, engine, &face);
            });
        });
    });
    cascade->stageCount += e.regionMode;
    fpkf_kfClearSeq(hits);
    if (!found) return 0;
    tov::blankSkin(e, face.x, face.y, face.width);
    place(tracks->rects[entry], face, e.bounds());
    return 1;
}

int32_t fpkf_VerifyInputFaceRect(PlatMemHandle memory, KfdTrackList* tracks, KfdFaceEngine* engine,
                                 int32_t entry) {
    const __tag_rect r = tracks->rects[entry];
    if (!tov::showRegionOnCanvas(*engine, engine->image, r)) return 0;
    const float scale = std::max(static_cast<float>(r.right - r.left + 1) / tov::kCanvasFace, 1.0f);
    engine->direction = tracks->views[entry];
    for (int model = 0; model < tov::kModels; ++model) {
        KfdHaarCascade* const cascade = engine->lutCascades[static_cast<size_t>(model)];
        if (!FDRunLUTCascadeInRect(memory, cascade, tracks, engine, entry, (r.left + r.right + 1) / 2,
                                   (r.top + r.bottom + 1) / 2, model, scale))
            continue;
        tracks->views[entry] = model | engine->direction << 4;
        return 1;
    }
    return 0;
}
