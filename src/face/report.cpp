/*
 * Turns the tracked faces into the record that the caller sees. fpkf_kfFDExpSmooth clips each
 * rectangle to the engine's bounds, derives its direction code and squares upright faces;
 * scaleBack then takes the rectangles to pixels of the full image and clips them again. It works
 * in place, so it may run only once after each filling. reportProgress does both steps and calls
 * the listener.
 */
#include "face/report.h"

#include <algorithm>

#include "platform/log.h"

namespace {

/// Views of a direction, from 16 * direction - 1 on: straight heads and those turned to a side look alike to
/// the caller, tilted ones lie between two directions. Not every view below is given by a cascade.
int32_t codeOf(int32_t view) {
    // View 21 is direction 1 and model 5, which is turned left and gives code 5. View 15 has model
    // -1 and gives plain direction 1.
    const int direction = (view + 1) / 16, model = (view + 1) % 16 - 1;
    if (view < 15 || direction > tov::kDirections || model > 8) return 0;
    if (model < 3) return direction;
    constexpr int32_t kTilted[tov::kDirections][2] = {{5, 12}, {7, 6}, {11, 10}, {9, 8}};
    const bool left = model == 3 || model == 5 || model == 8;
    return kTilted[direction - 1][left ? 0 : 1];
}

__tag_rect inside(__tag_rect r, int width, int height) {
    return {std::max(r.left, 0), std::max(r.top, 0), std::min(r.right, width - 1),
            std::min(r.bottom, height - 1)};
}

__tag_rect squared(const __tag_rect& r) {
    // Only the width counts: 10 to 29 gives a half of 10 and a centre of 20, so 10 to 30. The
    // square may leave the picture until scaleBack clips it.
    const int half = (r.right - r.left + 1) >> 1, x = (r.left + r.right + 1) >> 1,
              y = (r.top + r.bottom + 1) >> 1;
    return {x - half, y - half, x + half, y + half};
}

}  // namespace

KfdFaceResult* fpkf_kfFDExpSmooth(KfdFaceResult* view, KfdTrackList* tracks, KfdFaceEngine* engine) {
    const KfdSize bounds = engine->bounds();
    view->count = std::min(tracks->count, engine->maxFaceNum);
    for (int i = 0; i < view->count; ++i) {
        // This changes the track list itself, not just the view.
        if (tracks->present[i] == 1) tracks->present[i] = 2;
        const __tag_rect r = inside(tracks->rects[i], bounds.width, bounds.height);
        view->codes[i] = codeOf(tracks->views[i]);
        // Tilted faces keep the shape that clipping left them.
        view->rects[i] = view->codes[i] <= 4 ? squared(r) : r;
    }
    return view;
}

void tov::scaleBack(KfdFaceResult& faces, const FacePicture& picture) {
    // A factor of 2.5 becomes 2560, which takes 100 to 250.
    const auto factor = static_cast<int64_t>(picture.imageFactor * 1024);
    const auto scaled = [=](int32_t v) { return static_cast<int32_t>(v * factor >> 10); };
    for (__tag_rect* r = faces.rects; r < faces.rects + faces.count; ++r) {
        *r = inside({scaled(r->left), scaled(r->top), scaled(r->right), scaled(r->bottom)},
                    picture.imageWidth, picture.imageHeight);
    }
}

void tov::reportProgress(KfdFaceResult& view, KfdTrackList& tracks, KfdFaceEngine& engine,
                         const Listener& listener) {
    fpkf_kfFDExpSmooth(&view, &tracks, &engine);
    // The listener isn't called without faces.
    if (view.count == 0) return;
    scaleBack(view, engine);
    listener.callback(&view, listener.user);
}

int32_t tov::refuse(const char* why) { return refuse(TOV_INVALID, why, "Faces"); }
