// The detector's two ways in: all faces of an image, and another look at faces that are known.
#include <algorithm>

#include "base/numeric.h"
#include "base/people.h"
#include "face/engine.h"
#include "face/report.h"

namespace {

using Image = __tag_PXFR_OFFSCREEN;

constexpr char kMissing[] = "the detector, the image or the result is missing";
constexpr char kNoPixels[] = "the image has no pixels";

// `count` is the number of entries to wipe, not the number in use, so leftovers of an earlier
// image can't pass for tracks.
void clearTracks(KfdTrackList& tracks, int count) {
    tracks.count = 0;
    std::fill_n(tracks.rects, count, __tag_rect{});
    for (int32_t* const list : {tracks.present, tracks.verified, tracks.views}) std::fill_n(list, count, 0);
}

bool hasRoom(const KfdFaceResult* result) { return result && result->rects && result->codes; }

void copyResult(const KfdFaceResult& from, KfdFaceResult& to) {
    to.count = from.count;
    std::copy_n(from.rects, from.count, to.rects);
    std::copy_n(from.codes, from.count, to.codes);
}

/// Sizes of the reduced image, whose longer side has up to `limit` pixels, and of the mask.
void setWorkSize(tov::FacePicture& picture, int limit) {
    const int longSide = std::max(picture.imageWidth, picture.imageHeight);
    // An image within the limit keeps its size. With a limit of 400, 1000 by 603 pixels give the
    // factor 2.5 and a reduced size of 400 by 241; the mask then gets 200 by 120 and the work size
    // becomes 400 by 240.
    picture.imageFactor = longSide > limit ? static_cast<float>(longSide) / static_cast<float>(limit) : 1.0f;
    const auto reduced = [&](int side) {
        return std::min(tov::truncSat<int>(static_cast<float>(side) / picture.imageFactor + 0.5f), limit);
    };
    const int width = reduced(picture.imageWidth), height = reduced(picture.imageHeight);
    picture.skinMask->width = width / 2;
    picture.skinMask->height = height / 2;
    picture.workWidth = width & ~1;
    picture.workHeight = height & ~1;
}

/// The face in pixels of the image, for both ways in which the reference image may have been turned or
/// mirrored.
struct Guess {
    // Right and bottom edges belong to the rectangle, which is why guess() mirrors with `width -
    // 1` and inside() wants them below the size.
    __tag_rect rect;
    int32_t direction;
};
void guess(const __tag_rect& r, int32_t direction, bool sameShape, int width, int height, Guess (&out)[2]) {
    const int right = width - 1, bottom = height - 1;
    const auto sidesSwapped = [](int32_t d) { return d == 2 ? 3 : d == 3 ? 2 : d; };
    if (sameShape) {
        // The same shape leaves two cases: mirrored from left to right, where directions 2 and 3
        // trade places, or unchanged.
        out[0] = {{right - r.right, r.top, right - r.left, r.bottom}, sidesSwapped(direction)};
        out[1] = {r, direction};
        return;
    }
    // A quarter turn takes the point (x, y) to (y, bottom - x), and the second guess mirrors that.
    // In an image of 100 by 200 pixels, the rectangle 10, 20, 30, 40 gives 20, 169, 40, 189 and
    // 59, 169, 79, 189; direction 1 becomes 2 and 3.
    const int32_t turned = direction == 1 ? 2 : direction == 2 ? 4 : direction == 3 ? 1 : 3;
    out[0] = {{r.top, bottom - r.right, r.bottom, bottom - r.left}, turned};
    out[1] = {{right - r.bottom, bottom - r.right, right - r.top, bottom - r.left}, sidesSwapped(turned)};
}

bool inside(const __tag_rect& r, int width, int height) {
    return r.left >= 0 && r.top >= 0 && r.left < r.right && r.top < r.bottom && r.right < width &&
           r.bottom < height;
}

/// Two entries for each of the given faces.
void takeFaces(const KfdFaceResult& faces, int refWidth, int refHeight, int width, int height, int room,
               KfdTrackList& tracks) {
    const int count = std::min(faces.count, room / 2);
    clearTracks(tracks, room);
    // The ratio of the longer sides holds even after a quarter turn. It has 10 fractional bits:
    // from 640 by 480 to 1280 by 960 it is 2048, and 100 becomes 200.
    const int64_t factor = (int64_t{std::max(width, height)} << 10) / std::max(refWidth, refHeight);
    const auto scaled = [=](int32_t v) {
        // A coordinate before the image stays at -1, so that inside() still turns it down, and the
        // upper bound leaves guess() room to subtract without overflow.
        return static_cast<int32_t>(tov::clampTo<int64_t>(v * factor >> 10, -1, INT32_MAX / 2));
    };
    for (int i = 0; i < count; ++i) {
        const __tag_rect& r = faces.rects[i];
        const auto direction = static_cast<int32_t>(tov::headFrom(faces.codes[i]));
        Guess guesses[2];
        guess({scaled(r.left), scaled(r.top), scaled(r.right), scaled(r.bottom)}, direction,
              (width < height) == (refWidth < refHeight), width, height, guesses);
        // The guesses at face i land at entries 2i and 2i + 1; the loop in
        // KFD_FaceDetectionInLocalRegion counts on that.
        for (const Guess& g : guesses) {
            tracks.rects[tracks.count] = g.rect;
            tracks.views[tracks.count++] = g.direction;
        }
    }
}

}  // namespace

int32_t KFD_StillImageFaceDetection(PlatMemHandle memory, KfdFaceHandle* handle, const Image* image,
                                    KfdFaceResult* result, KfdFaceCallback callback, void* user) {
    if (!image || !handle || !handle->engine || !hasRoom(result)) return tov::refuse(kMissing);
    if (image->width < 1 || image->height < 1) return tov::refuse(kNoPixels);
    KfdFaceEngine& e = *handle->engine;
    const int width = image->width & ~1;
    int height = image->height & ~1;
    if (width == height) height = tov::truncSat<int>(0.99 * width);
    // An image more than seven times as long as wide counts as success without a search, and
    // `result` stays as the caller left it.
    if (7 * int64_t{width} < height || width > 7 * int64_t{height}) return TOV_OK;
    if (const char* const why = tov::SourceImage::open(*image, width, height, e.image))
        return tov::refuse(why);

    e.regionMode = 0;
    e.imageWidth = width;
    e.imageHeight = height;
    setWorkSize(e, tov::kWindow * e.scaleParam);
    e.direction = 1;
    e.foundState = 0;
    e.maxTrackedWidth = 0;
    e.minScale = 1 - 0x1p-23;  // the ladder's last step, whatever rounding made of it
    tov::startScaleLadder(e.workSize(), e);
    KfdMemStorage* const storage = fpkf_kfCreateMemStorage(0, memory);
    if (!storage) return TOV_NO_MEMORY;
    clearTracks(*handle->tracks, e.maxFaceNum);
    tov::reduceImage(e);
    const int32_t status = fpkf_kfHaarDetectObjects(memory, handle, storage, callback, user);
    // Runs whatever the status is, so what was found reaches the caller along with an error.
    // scaleBack() changes `e.result` in place and therefore comes before the copy.
    fpkf_kfFDExpSmooth(&e.result, handle->tracks, &e);
    tov::scaleBack(e.result, e);
    copyResult(e.result, *result);
    return status;
}

int32_t KFD_FaceDetectionInLocalRegion(PlatMemHandle memory, KfdFaceHandle* handle, const Image* image,
                                       KfdFaceResult* result, const KfdFaceResult* inputFaces,
                                       int32_t refWidth, int32_t refHeight) {
    if (!handle || !image || !result) return tov::refuse(kMissing);
    // Having no known faces is a success that doesn't need an engine; `result` isn't written.
    if (!inputFaces || inputFaces->count < 1) return TOV_OK;
    if (!handle->engine || !handle->tracks || !hasRoom(result)) return tov::refuse(kMissing);
    if (!inputFaces->rects || !inputFaces->codes)
        return tov::refuse("the known faces lack their rectangles or directions");
    if (refWidth < 1 || refHeight < 1) return tov::refuse("the image of the known faces has no size");
    if (image->width < 1 || image->height < 1) return tov::refuse(kNoPixels);
    KfdFaceEngine& e = *handle->engine;
    KfdTrackList& tracks = *handle->tracks;
    if (const char* const why = tov::SourceImage::open(*image, image->width, image->height, e.image))
        return tov::refuse(why);
    e.imageWidth = image->width;
    e.imageHeight = image->height;
    // The guesses are in pixels of the full image, so a factor left by an earlier still image must
    // not apply.
    e.imageFactor = 1;
    e.storage = fpkf_kfCreateMemStorage(0, memory);
    if (!e.storage) return TOV_NO_MEMORY;
    // A failure here doesn't return at once, because the storage must still be released below.
    const bool ready = tov::createLists(e, memory);
    if (ready) {
        e.regionMode = 1;
        e.outOfMemory = false;
        takeFaces(*inputFaces, refWidth, refHeight, e.imageWidth, e.imageHeight,
                  e.maxFaceNum + tov::kSpareTracks, tracks);
        for (int i = 0; i < tracks.count; ++i) {
            // The bounds come first, so that fpkf_VerifyInputFaceRect gets no rectangle that
            // leaves the image.
            if (!inside(tracks.rects[i], e.imageWidth, e.imageHeight) ||
                !fpkf_VerifyInputFaceRect(memory, &tracks, &e, i))
                continue;
            tracks.present[i] = tracks.verified[i] = 1;
            // When entry 4 passes, `i` goes to 5 and the loop moves on to 6; when it fails, entry
            // 5 gets its turn.
            i += i % 2 == 0;  // the other guess at the same face
        }
        MoveTrackHist(&tracks, &e);
        fpkf_kfFDExpSmooth(&e.result, &tracks, &e);
        tov::scaleBack(e.result, e);
        copyResult(e.result, *result);
        e.regionMode = 0;
    }
    fpkf_kfReleaseMemStorage(&e.storage, memory);
    return ready && !e.outOfMemory ? TOV_OK : TOV_NO_MEMORY;
}
