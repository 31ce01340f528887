// Skin from image to image: faces are recognised by their place, masks stand still while nothing moves.
#include <cmath>
#include <cstdlib>

#include "skin/film_face.h"

namespace {

using namespace tov::skin;
using tov::Buf;
using tov::Plane;
using tov::truncSat;

constexpr int kWidth = FilmState::kWidth;
constexpr char kNoRecord[] = "there is no record";

/// One call: the faces `first` to `last` of an image.
struct Frame {
    // The references must outlive the call; the image is a local copy of the entry point's.
    KseEngine& engine;
    const MskdImg& image;
    const MskdFaceInfo& faces;  ///< in the image
    int height;                 ///< of the working frame
    int first, last;
    OwnFaces placed;  ///< in the working frame
    // Counted from `first`, unlike the slots, which go by the face's number in the image.
    std::array<FrameMask, FilmState::kMostFaces> masks;

    FilmState& film() const { return engine.film; }
    bool ofAllFaces() const { return engine.currentFaceNo < 0; }
    // A caller who picks single faces makes one call for each. Face 0 begins an image and the last
    // face ends it, so the calls have to go through the numbers in order.
    bool endsImage() const { return last == faces.count - 1; }
};

/// The nearest slot that no face has taken yet; only as far as slots hold faces without a gap.
int nearestSlot(const FilmState& film, const __tag_rect& face, int begin, const bool* taken, int64_t scaleY) {
    // The summed distance of the four edges picks the slot, then the distance of the centres
    // decides whether it is near enough. `scaleY` has 8 bits behind the point and carries old rows
    // into a frame of another height: from 202 to 240 rows it is 304, and row 100 becomes 118.
    int best = -1, centreX = 0, centreY = 0;
    int64_t least = 100000;
    for (int k = begin; k < FilmState::kMostFaces && film.slots[k].history.placed; ++k) {
        __tag_rect r = film.slots[k].history.rect;
        r.top = static_cast<int>(r.top * scaleY >> 8);
        r.bottom = static_cast<int>(r.bottom * scaleY >> 8);
        const int64_t away = std::abs(r.left - face.left) + std::abs(r.top - face.top) +
                             std::abs(r.right - face.right) + std::abs(r.bottom - face.bottom);
        if (taken[k] || away >= least) continue;
        least = away;
        best = k;
        centreX = (r.left + r.right) / 2;
        centreY = (r.top + r.bottom) / 2;
    }
    const int64_t dx = (face.left + face.right) / 2 - centreX, dy = (face.top + face.bottom) / 2 - centreY;
    // A third of width plus height: a face of 60 x 60 must have moved less than 40 pixels. If no
    // slot was found, `best` is still -1, and the centre at 0 doesn't matter.
    const int reach = (face.right - face.left + face.bottom - face.top) / 3;
    const bool near = rootOf(dx * dx + dy * dy) < reach;
    return near ? best : -1;
}

/// Moves what is known of each face to the slot of its present number, and forgets the rest.
void matchSlots(Frame& f) {
    FilmState& film = f.film();
    bool taken[FilmState::kMostFaces] = {};
    std::array<FaceHistory, FilmState::kMostFaces> moved;
    std::array<int, FilmState::kMostFaces> from;
    from.fill(-1);
    // Without a previous image nothing is matched, and every slot is released below.
    for (int j = 0; film.previous && j < f.placed.count; ++j) {
        const int64_t scaleY = int64_t{f.height} * 256 / film.previous.plane().height;
        from[j] = nearestSlot(film, f.placed.rects[j], j, taken, scaleY);
        if (from[j] >= 0) taken[from[j]] = true;
    }
    // All histories are taken out before one is put back, otherwise a slot could be overwritten
    // before its own history had moved. If face 0 leaves and face 1 becomes number 0, slot 1's
    // history goes to slot 0 and slot 1 is forgotten. Only histories move; masks and points stay
    // with the number.
    for (int j = 0; j < FilmState::kMostFaces; ++j)
        if (from[j] >= 0) moved[j] = std::move(film.slots[from[j]].history);
    for (int j = 0; j < FilmState::kMostFaces; ++j) {
        if (from[j] < 0) KSE_ReleaseFaceSlot(film.slots[j]);
        film.slots[j].history = std::move(moved[j]);
    }
}

// The lists and masks begin with face `first`, while the slots go by the number itself. Callers
// must keep `last` below kMostFaces, as nothing here checks it. The first face that fails ends the
// work.
int32_t KSE_ExtractFaceSkinVideo(KseEngine& engine, const MskdFaceInfo& faces, const MskdImg& image,
                                 int64_t first, int64_t last, const MskdMask* const* masks) {
    for (int64_t i = first; i <= last; ++i) {
        const int64_t at = i - first;
        if (!masks[at]) return refuse(MSKD_NULL, "a face has no mask");
        const MskdPoints points = faces.points ? faces.points[at] : MskdPoints{};
        const MskdFaceFeat face{faces.rects[at], faces.angles ? faces.angles[at] : 0, points.count,
                                points.points};
        const auto mask = bytesOf(*masks[at]);
        MSKD_TRY(endOfFace(engine.film.byLandmarks
                               ? extractByLandmarks(engine, face, image, mask)
                               : KSE_ExtractFaceSkinStill(
                                     engine, face, engine.film.slots[static_cast<size_t>(i)], image, mask)));
    }
    return 0;
}

int32_t extract(Frame& f) {
    MskdMask records[FilmState::kMostFaces];
    const MskdMask* pointers[FilmState::kMostFaces];
    for (int i = 0; i <= f.last - f.first; ++i) {
        if (!f.masks[i].create(f.engine.memory, kWidth, f.height)) return MSKD_NO_MEMORY;
        records[i] = f.masks[i].record();
        pointers[i] = records + i;
    }
    // Shifts each list to the first face of this call, which is how KSE_ExtractFaceSkinVideo
    // counts. Angles and points may be missing, and null must stay null.
    const MskdFaceInfo part{f.faces.rects + f.first, f.faces.angles ? f.faces.angles + f.first : nullptr,
                            f.faces.points ? f.faces.points + f.first : nullptr, f.last - f.first + 1};
    return KSE_ExtractFaceSkinVideo(f.engine, part, f.image, f.first, f.last, pointers);
}

/// Joins the masks of all faces of an image, and keeps them for the next one.
int32_t keepFrame(Frame& f) {
    FilmState& film = f.film();
    const PlatMemHandle memory = f.engine.memory;
    // In calls for single faces `current` gathers one mask after another; run clears it at face 0.
    const bool begun = film.current && film.current.plane().height == f.height;
    if (!begun && !film.current.create(memory, kWidth, f.height)) return MSKD_NO_MEMORY;
    for (int i = 0; i <= f.last - f.first; ++i) KSE_MergeMaskMax(f.masks[i].plane(), film.current.plane());
    if (!f.endsImage()) return 0;
    // Goes through all slots, so those past the last face lose their place too. What is kept here
    // is what matchSlots looks for in the next image.
    for (int j = 0; j < FilmState::kMostFaces; ++j) {
        FaceHistory& history = film.slots[j].history;
        history.placed = j < f.placed.count && history.valid;
        if (history.placed) history.rect = f.placed.rects[j];
    }
    return film.previous.copy(memory, film.current.plane()) ? 0 : MSKD_NO_MEMORY;
}

/// Whether the points of a face are where they were. A face without points counts as still.
bool isStill(const MskdPoints& now, const FaceSlot& slot) {
    const int count = now.points ? std::clamp<int>(now.count, 0, static_cast<int>(slot.points.size())) : 0;
    const auto moved = [&](int i) {
        return static_cast<float>(std::abs(now.points[i].x - slot.points[i].x) +
                                  std::abs(now.points[i].y - slot.points[i].y));
    };
    // With 95 points, movement is measured against the distance of points 0 and 18; at 100 pixels,
    // all points together may move by about 70. With any other number the divisor is 1.01, so a
    // total of one pixel already counts as movement. The small addends keep the divisor above 0.
    float width = 1, sum = 0.01f;
    if (count == 95)
        width = std::hypot(static_cast<float>(now.points[0].x - now.points[18].x),
                           static_cast<float>(now.points[0].y - now.points[18].y));
    width += 0.01f;
    for (int i = 0; i < count; ++i) sum += moved(i);
    if (sum / width > 0.7f) return false;
    // A few points that move far can hide in the sum, so every third one of the first 19 is also
    // held to 8 percent of the width.
    for (int i = 0; count == 95 && i <= 18; i += 3)
        if (moved(i) / width > 0.08f) return false;
    return true;
}

/// Shows the mask of before as long as the new one hardly differs; that spares the eye flicker.
void stabilise(Frame& f) {
    const int tolerance = f.film().byLandmarks ? 35 : 40;
    for (int j = f.first; j <= f.last; ++j) {
        FaceSlot& slot = f.film().slots[j];
        FrameMask& fresh = f.masks[j - f.first];
        const __tag_rect r = f.placed.rects[j];
        const int dx = (r.right - r.left) / 2, dy = (r.bottom - r.top) / 2;
        // The heights must agree, since both masks are read at the same places below.
        bool keep = slot.mask && slot.mask.plane().height == f.height &&
                    isStill(f.faces.points ? f.faces.points[j] : MskdPoints{}, slot);
        if (keep) {
            int64_t bright = 0, change = 0;
            const auto old = slot.mask.plane(), now = fresh.plane();
            // Looks at the face and half its size more on each side. The summed change may reach
            // 40 for each bright pixel of the new mask, so 1000 of them allow 40000. With no
            // bright pixel, only an unchanged mask is kept.
            forPlaces(clipped({r.left - dx, r.top - dy, r.right + dx, r.bottom + dy}, kWidth, f.height),
                      [&](int x, int y) {
                          bright += now.at(x, y) >= 61;
                          change += std::abs(old.at(x, y) - now.at(x, y));
                      });
            keep = change <= tolerance * bright;
        }
        // This empties the mask of the frame, so keepFrame must have merged it before.
        if (!keep) slot.mask = std::move(fresh);
    }
}

void keepPoints(Frame& f) {
    for (int j = 0; f.faces.points && j < f.faces.count; ++j) {
        const MskdPoints& set = f.faces.points[j];
        auto& kept = f.film().slots[j].points;
        // Cleared first, so that no points of an earlier face remain behind a shorter list.
        kept = {};
        if (set.points && set.count > 0)
            std::copy_n(set.points, std::min<size_t>(set.count, kept.size()), kept.begin());
    }
}

int32_t show(Frame& f, const MskdMsk& mask) {
    const PlatMemHandle memory = f.engine.memory;
    FrameMask shown;
    if (!shown.create(memory, kWidth, f.height)) return MSKD_NO_MEMORY;
    for (int j = f.first; j <= f.last; ++j) {
        const FrameMask& own = f.film().slots[j].mask;
        if (own) KSE_MergeMaskMax(own.plane(), shown.plane());
    }
    // Calls for all faces and for single ones have separate histories. That of a slot is dropped
    // with its face, so a new face isn't mixed with the one before.
    FrameMask& before = f.ofAllFaces() ? f.film().smooth : f.film().slots[f.first].smooth;
    if (before && before.plane().height == f.height) {
        KSE_BlendWithPrevMask(before.plane(), shown.plane());
    } else if (!before.copy(memory, shown.plane())) {
        return MSKD_NO_MEMORY;
    }
    const auto from = shown.plane();
    // The scale is in source pixels for one of the target and holds for both directions: a mask
    // 180 wide gives 2. Pixels that the resize doesn't reach keep the zeros from beginMask.
    _ResizeGraySimple(mask.data, mask.pitch, {0, 0}, {mask.width, mask.height}, from.data, from.width,
                      from.height, from.pitch, static_cast<float>(kWidth) / static_cast<float>(mask.width));
    return 0;
}

/// The caller's mask, checked, or a new one.
int32_t beginMask(Frame& f, MskdMsk& mask) {
    FilmState& film = f.film();
    // Only the first call tells whose masks are used. Later `data` may be set just because the
    // engine filled the record in, and taking that for the caller's own would write into a buffer
    // that is about to be replaced.
    if (!film.begun) film.ownMasks = mask.data != nullptr;
    film.begun = true;
    if (film.ownMasks && mask.data) {
        if (!fits(mask, f.image)) return refuse(MSKD_BAD_MASK, kOtherMask);
        clearPixels(kfvideomskd_MyMaskToMyImg(&mask));
        return 0;
    }
    const auto [width, height] = maskSizeFor(f.placed, kWidth, f.height);
    const int pitch = tov::roundUp(width, 4);
    // Replaces the buffer of the call before, so a mask made here lasts only until the next one is
    // made. Its rows are padded to a multiple of 4 bytes: a width of 181 gets a pitch of 184.
    if (!film.output.create(f.engine.memory, pitch, height)) return MSKD_NO_MEMORY;
    mask = {film.output.plane().data, pitch, width, height};
    return 0;
}

int32_t run(Frame& f, MskdMsk& mask) {
    MSKD_TRY(kfvideomskd_FaceinfoResize(f.engine.memory, &f.faces, &f.placed,
                                        static_cast<float>(f.image.width) / kWidth,
                                        static_cast<float>(f.image.height) / static_cast<float>(f.height)));
    // The faces must lie in the working frame before beginMask, which takes the mask's size from
    // them, and before matchSlots, which compares them with the old places.
    MSKD_TRY(kfvideomskd_FaceinfoAdjust(&f.placed, kWidth, f.height));
    MSKD_TRY(beginMask(f, mask));
    if (f.first == 0) {
        // Cleared only at face 0, so calls for single faces share one answer for the whole image.
        f.film().anyValid = false;
        f.film().current.reset();
        matchSlots(f);
    }
    MSKD_TRY(extract(f));
    const bool found = f.film().anyValid;
    if (found) {
        MSKD_TRY(keepFrame(f));
    } else if (f.endsImage()) {
        // No face of the image was plausible, so the next one starts without history.
        KSE_ReleaseVideoState(f.film());
    }
    // Comes after keepFrame, which still needs the fresh masks, and before keepPoints, which
    // overwrites the points that stillness is judged by.
    stabilise(f);
    if (found && f.endsImage()) keepPoints(f);
    return show(f, mask);
}

}  // namespace

int64_t KSE_SetCurrentFaceNo(KseEngine* engine, int32_t faceNo) {
    if (!engine) return refuse(MSKD_INVALID, "there is no engine");
    // Any negative number means all faces together. The number is checked against the list only
    // when an image comes.
    engine->currentFaceNo = faceNo;
    return 0;
}

int64_t KSE_Video_SkinExtract(KseEngine* engine, const MskdImg* given, const MskdFaceInfo* faces,
                              MskdMsk* mask) {
    if (!engine || !faces) return refuse(MSKD_NULL, "the engine or the list of faces is missing");
    // Checked before the image is looked at: an image without faces ends all history, even if the
    // rest of the call is incomplete.
    if (faces->count < 1) {
        KSE_ReleaseVideoState(engine->film);
        return MSKD_NO_FACE;  // as usual in films, and nothing for the log
    }
    if (!given || !mask || !faces->rects)
        return refuse(MSKD_NULL, "the image, the mask or the faces are missing");
    MskdImg image;
    MSKD_TRY(openImage(*given, image));
    if (faces->count > FilmState::kMostFaces) return refuse(MSKD_MANY_FACES, "there are more than 20 faces");
    if (engine->currentFaceNo >= faces->count)
        return refuse(MSKD_INVALID, "the list has no face of the current number");
    // 1920 x 1080 gives 1080 * 360 / 1920 = 202 rows. A height of 0 would later be a divisor.
    const auto height = static_cast<int>(int64_t{image.height} * kWidth / image.width);
    if (height < 1) return refuse(MSKD_NO_SCALE, "the image is more than 360 times as wide as high");
    const bool all = engine->currentFaceNo < 0;
    const int count = static_cast<int>(faces->count);
    Frame frame{*engine,
                image,
                *faces,
                height,
                all ? 0 : engine->currentFaceNo,
                all ? count - 1 : engine->currentFaceNo,
                OwnFaces(engine->memory),
                {}};
    return run(frame, *mask);
}

int64_t KSE_Video_AllSkinExtract(KseEngine* engine, const MskdImg* image, MskdMsk* mask) {
    // The lines below use the engine and the mask without a check, so this call has to refuse null
    // ones.
    MSKD_TRY(static_cast<int32_t>(KSE_Image_AllSkinExtract(engine, image, mask)));
    const auto now = bytesOf(*mask);
    FrameMask& before = engine->allSkin;
    if (!before) return before.copy(engine->memory, now) ? 0 : MSKD_NO_MEMORY;
    if (sameSize(before.plane(), now)) {
        KSE_BlendWithPrevMask(before.plane(), now);
    } else {
        // After a change of size this mask is shown unmixed and isn't kept; the next call stores
        // its own, and mixing resumes with the one after that.
        before.reset();
    }
    return 0;
}

int64_t _DealFace_Thread(KseDealFaceParam* p) {
    if (!p) return refuse(MSKD_NULL, kNoRecord);
    // The lambda gives every early return the same way out, through `status` in the record.
    const auto run = [&]() -> int32_t {
        if (!p->engine || !p->faces || !p->faces->rects || !p->masks || !p->image)
            return refuse(MSKD_INVALID, "the record isn't complete");
        if (p->image->width < 1 || p->image->height < 1)
            return refuse(MSKD_INVALID, "the image has no pixels");
        // The numbers index the film's slots, which KSE_ExtractFaceSkinVideo doesn't check.
        if (p->first < 0 || p->last >= FilmState::kMostFaces)
            return refuse(MSKD_INVALID, "the faces aren't among the first 20");
        MskdImg image;
        MSKD_TRY(openImage(*p->image, image));
        return KSE_ExtractFaceSkinVideo(*p->engine, *p->faces, image, p->first, p->last, p->masks);
    };
    return p->status = run();
}

int64_t _ResizeGraySimple_Thread(KseResizeParam* p) {
    if (!p) return refuse(MSKD_NULL, kNoRecord);
    return p->status = _ResizeGraySimple(p->destination, p->destinationPitch, p->start, p->end, p->source,
                                         p->sourceWidth, p->sourceHeight, p->sourcePitch, p->scale);
}

// Source places come from the full coordinates, not from their distance to `start`, so parts done
// in separate calls join without a seam. `destination` is therefore the origin of the whole
// picture, even for a part.
int64_t _ResizeGraySimple(uint8_t* destination, int64_t destinationPitch, __tag_point start, __tag_point end,
                          const uint8_t* source, int64_t sourceWidth, int64_t sourceHeight,
                          int64_t sourcePitch, float scale) {
    // 8 bits behind the point: scale 0.5 gives 128, and row 3 reads (384 + 128) >> 8 = 2.
    const auto step = truncSat<int32_t>(256 * scale);
    for (int64_t y = start.y; y < end.y; ++y) {
        const int64_t sy = (y * step + 128) >> 8;
        // The last row and column of the source are never read. Pixels that would need them stay
        // as they were, so the caller clears the target first if that matters.
        if (sy >= sourceHeight - 1) break;
        for (int64_t x = start.x; x < end.x; ++x) {
            const int64_t sx = (x * step + 128) >> 8;
            if (sx < sourceWidth - 1) destination[y * destinationPitch + x] = source[sy * sourcePitch + sx];
        }
    }
    return 0;
}
