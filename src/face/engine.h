// What a detector holds, and the steps of a detection in the order in which they run: scan, group, track,
// confirm.
#pragma once

#include <array>

#include "base/buf.h"
#include "face/candidate.h"
#include "face/cascade.h"
#include "face/memory.h"
#include "face/zoom.h"

namespace tov {

/// The cascades of each kind, one for each way of holding the head. Views count them in this order.
constexpr int kModels = 5;  // straight, turned to the left, to the right, tilted to the left, to the right

constexpr double kScaleStep = 1.2;

/// Of gray around scan images that are hardly larger than a window.
constexpr int kScanBorder = 10;

/// The faces are confirmed on a small image that shows them 29 pixels wide.
constexpr int kCanvas = 50;
constexpr int kCanvasFace = 29;

/// Tracked faces may outnumber the caller's limit while known faces are looked at again.
constexpr int kSpareTracks = 30;

/// The image of the current call, and what it was reduced to.
struct FacePicture {
    SourceImage image;
    int32_t imageWidth = 0, imageHeight = 0;
    float imageFactor = 1;
    KfdImage* workGray = nullptr;
    int32_t workWidth = 0, workHeight = 0;
    KfdImage* skinMask = nullptr;  ///< half as large: 1 where a face may have its centre

    KfdSize workSize() const { return {workWidth, workHeight}; }
    Plane<uint8_t> work() const { return planeOf(*workGray).window(0, 0, workWidth, workHeight); }
};

/// The working image at the scale that is being scanned: 20 pixels for a face.
struct FaceScan {
    KfdImage* scanLevels[4] = {};
    KfdImage *scanSums = nullptr, *scanSquares = nullptr;  ///< integral images with 16 and 32 bits
    int32_t scanWidth = 0, scanHeight = 0;
    bool padded = false;  ///< a border of gray surrounds the scan image
    double scale = 1;
    int32_t scaleQ10 = 1024;
    double carryScale = 0;  ///< below it, every other scale only follows up the one before
};

/// The windows to look at.
struct FaceWindows {
    int32_t carryPass = 0;     ///< 1 while carried positions are looked at
    Buf<KfdWindow> positions;  ///< the grid, then what comes out of it
    int32_t positionCount = 0;
    Buf<uint8_t> passed;  ///< of the grid, those that pass the first stages
    std::array<std::array<int32_t, kModels>, kDirections> carryCounts{};
};

/// On which a face is looked at again.
struct FaceCanvas {
    KfdImage* canvas = nullptr;  ///< 50 x 50 inside of canvasFrame, which repeats its border
    KfdImage *canvasFrame = nullptr, *canvasSums = nullptr, *canvasSquares = nullptr;
};

/// Lists of the current call.
struct FaceLists {
    KfdMemStorage* storage = nullptr;
    KfdSeq* candidates = nullptr;  ///< windows that belong to no group yet
    KfdSeq* groups[kDirections] = {};
    KfdSeq* scratch = nullptr;
    KfdSeq* knownFaces = nullptr;
    KfdSeq* auxiliary[4] = {};
    bool outOfMemory = false;  ///< something was lost on the way; the call says so in the end
};

/// What the host asks for.
struct FaceSettings {
    int32_t directionMode = KFD_UP_LEFT_RIGHT;
    int32_t scaleParam = 2;
    int32_t maxFaceNum = 0;
    int32_t outputPriority = KFD_BEST_FIRST;
};

}  // namespace tov

/// Exported functions take all of it, the steps behind them the parts that they need.
struct KfdFaceEngine : tov::FacePicture,
                       tov::FaceScan,
                       tov::FaceWindows,
                       tov::FaceCanvas,
                       tov::FaceLists,
                       tov::FaceSettings {
    KfdMemManager* memManager = nullptr;  ///< holds the pixels of the images above
    std::array<KfdHaarCascade*, tov::kModels> lutCascades{};
    std::array<KfdSparseCascade*, tov::kModels> sparseCascades{};

    int32_t direction = 1;  ///< where the heads point that are being looked for
    double minScale = 1;    ///< the last one to scan
    int32_t maxTrackedWidth = 0;
    int32_t foundState = 0;  ///< 0 nothing yet, 1 found while scanning, 2 found afterwards
    int32_t labelCounter = 1;
    int32_t regionMode = 0;  ///< 1 while known faces are looked at again, in pixels of the image itself

    KfdFaceResult result{};
    tov::Buf<__tag_rect> rects;
    tov::Buf<int32_t> codes;

    KfdSize bounds() const { return regionMode ? KfdSize{imageWidth, imageHeight} : workSize(); }
};

namespace tov {

/// Appends to a list of the current call.
inline bool push(FaceLists& lists, KfdSeq* list, const KfdFaceCandidate& c, PlatMemHandle memory) {
    if (fpkf_kfSeqPush(list, &c, memory)) return true;
    lists.outOfMemory = true;
    return false;
}

/// Who wants to hear of faces while they are being found.
struct Listener {
    KfdFaceCallback callback = nullptr;
    void* user = nullptr;
};

bool createLists(FaceLists& lists, PlatMemHandle memory);
/// The largest scale at which the working image still holds a window, and where carrying begins.
void startScaleLadder(KfdSize work, FaceScan& scan);

/// Makes the working image and the skin mask.
void reduceImage(const FacePicture& picture);
/// Makes the scan image out of the working image.
void reduceToScale(Plane<const uint8_t> work, const FaceScan& scan);

/// The last step of a detection: strong single windows count when nothing better lies there.
void selectRemaining(KfdTrackList& tracks, KfdFaceEngine& engine, PlatMemHandle memory);
/// No face is looked for under this one again.
void blankSkin(const FacePicture& picture, int x, int y, int width);

}  // namespace tov

TOV_C_BEGIN

// ---- Scan ----

/// Fills `list` with the windows of a grid whose centre may be skin; steps and bounds in 1/1024 pixels.
void FDCollectScanPositions(KfdFaceEngine* engine, KfdWindow* list, int32_t* count, int32_t yMax,
                            int32_t step, int32_t xMax);
TOV_API void FDScaleTrackedFaces(PlatMemHandle memory, const KfdTrackList* tracks, KfdSeq* knownFaces,
                                 KfdFaceEngine* engine);
/// Runs a cascade over a grid; what it accepts goes to `candidates`.
TOV_API void FDRunSparseCascadeOnPositions(PlatMemHandle memory, const KfdTrackList* tracks,
                                           const KfdSparseCascade* cascade, KfdWindow* list,
                                           int32_t direction, int32_t count, KfdSeq* candidates,
                                           KfdFaceEngine* engine, int32_t model);
/// The same, keeping for the next scale what came close, or looking at what was kept.
TOV_API void FDRunSparseCascadeWithCarry(PlatMemHandle memory, const KfdTrackList* tracks,
                                         const KfdSparseCascade* cascade, KfdWindow* list, int32_t direction,
                                         int32_t count, KfdSeq* candidates, KfdFaceEngine* engine,
                                         int32_t model);
/// `window` is followed by the next one of its list.
TOV_API void FDAddSparseCandidates(PlatMemHandle memory, const KfdWindow* window,
                                   const KfdSparseCascade* cascade, KfdSeq* candidates, int32_t confidence,
                                   int32_t model, int32_t direction, KfdFaceEngine* engine);
TOV_API void UpdateMaxFaceFactor(KfdFaceEngine* engine, const KfdTrackList* tracks);

// ---- Group and track ----

/// A KfdIsEqual.
TOV_API int32_t FDIsSimilarRect(const void* a, const void* b, void* user);
/// Moves hits of the current direction that agree, two or more of them, to `groups` as their mean.
TOV_API void FDGroupFaceCandidates(PlatMemHandle memory, KfdSeq* hits, KfdSeq* groups, KfdFaceEngine* engine);
/// Matches groups with the faces held and adds new ones. Returns 1 when the list is full of matched faces.
TOV_API int32_t FDTrackFaceSeq(KfdTrackList* tracks, KfdFaceEngine* engine, KfdSeq* groups, KfdSeq* scratch,
                               PlatMemHandle memory, KfdFaceResult* resultView, KfdFaceCallback callback,
                               void* user);
/// Closes the gaps between present faces.
TOV_API KfdTrackList* MoveTrackHist(KfdTrackList* tracks, KfdFaceEngine* engine);
TOV_API void CollectRemainRect(PlatMemHandle memory, KfdFaceEngine* engine);
/// Keeps what hasn't been paired.
TOV_API void FDPurifyFaceSeqEle(PlatMemHandle memory, KfdSeq* seq, KfdSeq* scratch);
TOV_API int32_t FDGroupSeqEleandDataAssociation(PlatMemHandle memory, KfdSeq* hits, KfdSeq* groups,
                                                KfdSeq* scratch, KfdFaceEngine* engine, KfdTrackList* tracks,
                                                KfdFaceResult* resultView, KfdFaceCallback callback,
                                                void* user);
/// Corners are included. Bit 0: one is more than four times as large; bit 1: they share more than a quarter
/// of either.
TOV_API int32_t isOverlappedRect(KfdPoint aTopLeft, KfdPoint aBottomRight, KfdPoint bTopLeft,
                                 KfdPoint bBottomRight);

// ---- Confirm ----

/// Looks again at every face that only the scan has seen, and drops those that its LUT-Haar cascade doesn't
/// see.
TOV_API void FDVerifyNewTracks(PlatMemHandle memory, KfdTrackList* tracks, KfdFaceEngine* engine);
/// Searches the canvas, which shows (cx, cy) in its middle at `faceScale`; 1 when two windows agree.
TOV_API int32_t FDRunLUTCascadeInRect(PlatMemHandle memory, KfdHaarCascade* cascade, KfdTrackList* tracks,
                                      KfdFaceEngine* engine, int32_t entry, int32_t cx, int32_t cy,
                                      int32_t model, float faceScale);
/// Pairs the newest hit with an earlier one; 1 and their mean in `out` when there is one.
TOV_API int32_t FDGroupSeqElement(PlatMemHandle memory, KfdSeq* hits, KfdFaceEngine* engine,
                                  KfdFaceCandidate* out);

TOV_C_END
