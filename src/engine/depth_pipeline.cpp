// From a camera pair to the depth map of its main picture.
#include <functional>
#include <optional>
#include <utility>

#include "base/work_block.h"
#include "engine/calibration.h"
#include "engine/context/log.h"
#include "engine/correct_match.h"
#include "engine/depth_request.h"
#include "engine/disparity_refine.h"
#include "engine/match_stage.h"
#include "engine/refocus.h"
#include "engine/work_images.h"
#include "imgproc/parallel/stage_task.h"
#include "mat/rotate.h"

namespace tov {
namespace {

// Runs before anything is measured or allocated. The order matters: the frames are dereferenced
// only after the check for null.
Status checkRequest(TovZvkContext& c, const DisparityInputInfo& info) {
    constexpr Status kInvalid = Status::invalid;
    if (!c.requestMainImage || !c.requestAuxImage) return because(c, kInvalid, "a frame is missing");
    const __tag_PXFR_OFFSCREEN &main = *c.requestMainImage, &aux = *c.requestAuxImage;
    if ((main.format != TOV_NV12 && main.format != TOV_NV21) || aux.format != main.format)
        return because(c, kInvalid, "formats %#x and %#x, where both must be TOV_NV12 or TOV_NV21",
                       main.format, aux.format);
    // NV12 and NV21 share one pair of chroma values among 2 x 2 pixels, so a side of 1 pixel can't
    // hold a full block.
    if (main.width < 2 || main.height < 2 || aux.width < 2 || aux.height < 2)
        return because(c, kInvalid, "frames of %d x %d and %d x %d", main.width, main.height, aux.width,
                       aux.height);
    // Written as a negation so that NaN is refused too; a test for <= 0 would let it pass.
    if (!(info.fieldOfView > 0)) return because(c, kInvalid, "no field of view");
    const int degree = info.imageDegree;
    // At any angle the turn isn't checked, since the quarter is taken from the calibrated maps
    // later. That is why a calibration is required here.
    if (c.requestAtAnyAngle) return c.calibration ? Status::ok : because(c, kInvalid, "no calibration");
    // Leaves 0, 90, 180 and 270. Neither -90 nor 360 is folded into that range.
    if (degree >= 0 && degree <= 270 && degree % 90 == 0) return Status::ok;
    return because(c, kInvalid, "images turned by %d degrees", degree);
}

/// Sees to the working size and, with a calibration, to its maps.
Status chooseWorkingSize(TovZvkContext& c, int imageDegree) {
    const __tag_PXFR_OFFSCREEN &main = *c.requestMainImage, &aux = *c.requestAuxImage;
    if (c.calibration) {
        TOV_TRY(calibrate(c, {main.width, main.height}, {aux.width, aux.height},
                          c.requestAtAnyAngle ? std::optional(imageDegree) : std::nullopt));
    } else {
        const MatSize size = workingSizeFor(c, {main.width, main.height});
        c.workWidth = size.width;
        c.workHeight = size.height;
    }
    // Covers both branches. Later stages divide the picture and size their memory by these two
    // numbers.
    return c.workWidth > 0 && c.workHeight > 0 ? Status::ok : Status::invalid;
}

DisparityRefineInput refineInput(const MatchingStageOutput& matched, const MatchCorrections& corrections,
                                 const SubjectLists& people, const PersonStages& person, int degree) {
    DisparityRefineInput in;
    in.solver = person.solver();
    // A view of the confidence matrix as 32-bit weights. Like the texture it points into
    // `matched`, which has to stay in place until the refinement is over.
    in.weights = matched.confidence.plane<uint32_t>();
    in.texture = matched.texture.plane();
    in.numDisparities = matched.nextNumD;
    in.faces = people.faces;
    in.bodies = people.bodies;
    in.extras = people.extras;
    in.degree = degree;
    in.rawSegMask = person.masks().plain;
    in.segMask = person.masks().refined;
    in.subjectLabels = corrections.subjectLabels;
    in.largeRegionFlag = corrections.found.largeRegionFlag;
    in.faceRegionFlag = corrections.found.faceRegionFlag;
    return in;
}

/// All stages up to the finished map, which is turned by `degree` as the picture is.
Status computeDepth(TovZvkContext& c, const DisparityInputInfo& given, int degree, const FindPeople& find,
                    Depth& depth) {
    // Finding people takes longer than everything before matching, and needs none of it.
    DisparityInputInfo info = given;
    // Writes to `info` alone, the copy. Matching reads `given` on the other thread in the
    // meantime, so the two never touch the same lists.
    const auto findThem = [&] {
        const WorkMemory heap(nullptr);  // detectors may keep what they make
        find(info);
        return Status::ok;
    };
    // The task holds just a reference to findThem. Being declared later, it is destroyed earlier
    // when one of the TOV_TRY lines returns.
    std::optional<StageTask<decltype(std::ref(findThem))>> finding;
    if (find) finding.emplace(c.stagePool, std::ref(findThem));
    TOV_TRY(zvkPrepareRectifyInput(c, degree));
    logStage(c, "RSR end \n");
    TOV_TRY(zvkTimerCheck(c.timeBudget));

    PersonStages person(c);
    SubjectLists people;
    TimeBudget budget = c.timeBudget;  // a background task's own
    // Turns the lists into faces in working size, prepares the person masks and then turns both as
    // the picture is turned. It fills `people` and `person`, which this thread may not read before
    // the join.
    const auto meetPeople = [&] {
        if (finding) TOV_TRY(finding->join());  // has ended: the pool's one worker takes tasks in turn
        // Faces are found in the main frame but used in working size: a working height of 480 for
        // a frame of 1920 rows gives 0.25.
        const float scale = static_cast<float>(c.workHeight) / static_cast<float>(c.requestMainImage->height);
        TOV_TRY(prepareFaceList(c, c.requestMainImage, info, scale));
        TOV_TRY(person.zvkPortraitSegPrepare());
        TOV_TRY(zvkTimerCheck(budget));
        people = rotateFaceList(c, degree);
        TOV_TRY(person.imagesAreReady(people.faces, people.extras, degree));
        return zvkTimerCheck(budget);
    };
    StageTask meeting(c.stagePool, std::ref(meetPeople));
    // Lets matching wait for the people at the point where it needs them, instead of before it
    // starts.
    const auto wait = [&] { return meeting.join(); };
    MatchingStageOutput matched;
    TOV_TRY(zvkCorrectAndMatch(c, given, degree, std::ref(wait), matched));
    logStage(c, "CSD end \n");
    // Joined here whether or not matching has waited: the status of the task has to be seen before
    // `people` and `person` are used.
    TOV_TRY(meeting.join());
    TOV_TRY(zvkTimerCheck(c.timeBudget));

    MatchCorrections corrections;
    TOV_TRY(correctMatch(c, people, person, degree, matched, corrections));
    logStage(c, "SDRF end \n");
    TOV_TRY(zvkTimerCheck(c.timeBudget));
    // Comes before refineInput, which takes the solver and the masks from `person`.
    TOV_TRY(person.finishSolver());

    const DisparityRefineInput in = refineInput(matched, corrections, people, person, degree);
    // Refines matched.disparity in place, so the result below is the refined map.
    TOV_TRY(runDisparityBilateralRefine(c.bandPool, in, matched.disparity));
    logStage(c, "DBF end \n");
    TOV_TRY(zvkTimerCheck(c.timeBudget));

    depth.disparityMap8 = matched.disparity;
    depth.auxResultMap = person.masks().plain;
    depth.segNetMask = person.masks().network;
    depth.segMaskRect = person.masks().networkRect;
    // The offset is the negated lowest disparity: a nextMinD of -12 is stored as 12.
    depth.disparityOffset = -matched.nextMinD;
    depth.disparityRange = matched.nextNumD;
    depth.largeRegionFlag = corrections.found.largeRegionFlag;
    depth.faceRegionFlag = corrections.found.faceRegionFlag;
    logStage(c, "DDRF end \n");
    return Status::ok;
}

/// Turns the results back into the caller's orientation.
Status turnBack(const TovZvkContext& c, int degree, Depth& depth) {
    // Taken before anything is turned. A quarter turn swaps the sides of the map, while the
    // rectangles below still count in the turned picture.
    const MatSize turnedSize{depth.disparityMap8.cols, depth.disparityMap8.rows};
    depth.faces = c.faces;
    zvkRotateFaceListBack(depth.faces, turnedSize, degree);
    // An empty mask becomes zeros in the turned size, so that the last line can turn it like a
    // found one. The network's mask stays empty then.
    if (depth.auxResultMap.empty()) {  // nobody
        if (!matTryCreate(depth.auxResultMap, turnedSize.height, turnedSize.width, kU8))
            return Status::noMemory;
        matSetTo(depth.auxResultMap, {});
    } else {
        TOV_TRY(rotateResultBack(c.bandPool, degree, turnedSize, depth.segNetMask, depth.segMaskRect));
    }
    TOV_TRY(zvkRotateMatBack(c.bandPool, degree, depth.disparityMap8));
    return zvkRotateMatBack(c.bandPool, degree, depth.auxResultMap);
}

/// The working images end with the request's memory.
struct WorkImages {
    TovZvkContext& context;
    ~WorkImages() { releaseWorkImages(context); }
};

/// A copy of the result that outlives the memory in which it was found. Without success `depth` stays.
Status copyOut(const Depth& found, Depth& depth) {
    constexpr ImageMat Depth::*kImages[] = {&Depth::disparityMap8, &Depth::auxResultMap, &Depth::segNetMask};
    // Brings over the numbers, flags, faces and rectangles; the images are replaced one by one
    // below.
    Depth copy = found;
    for (ImageMat Depth::*const m : kImages) copy.*m = {};  // all, before the first one may fail
    for (ImageMat Depth::*const m : kImages) TOV_TRY(matCopyTo(found.*m, copy.*m));
    // Reached only when all three images are copied, so a failure halfway leaves the caller's
    // depth whole.
    depth = std::move(copy);
    return Status::ok;
}

Status measureDepth(TovZvkContext& c, const DisparityInputInfo& info, int degree, const FindPeople& find,
                    Depth& depth) {
    // Twice the costs of 64 disparities, and some.
    const WorkBlock memory((8 << 20) + int64_t{144} * c.workWidth * c.workHeight);
    // For 640 x 480 the block has 8388608 + 144 x 307200 = 52625408 bytes. The product is taken in
    // 64 bits, so large sizes don't overflow.
    if (!memory) return Status::noMemory;
    // Declared after the block, so it is destroyed first: the working images are released while
    // their memory still exists, also when a stage fails.
    const WorkImages images{c};
    Depth found;
    {
        const WorkMemory requests(memory.source());
        TOV_TRY(computeDepth(c, info, degree, find, found));
        TOV_TRY(turnBack(c, degree, found));
    }
    // Stands outside the scope of `requests`, so that the copies don't come from the block that
    // ends with this function.
    return copyOut(found, depth);
}

}  // namespace

void keepFlatDepth(TovZvkContext& c, const __tag_PXFR_OFFSCREEN* main) {
    keepDepth(c, {});  // makes room
    // The size of the request before, replaced when the frame has a usable one of its own.
    MatSize size{c.workWidth, c.workHeight};
    if (main && main->width > 0 && main->height > 0) size = workingSizeFor(c, {main->width, main->height});
    Depth flat;
    // If there is no size or no memory, the context keeps the empty depth set above.
    if (size.width < 1 || size.height < 1 || !matTryCreate(flat.disparityMap8, size.height, size.width, kU8))
        return;
    // One level everywhere has no spread between its percentiles, which the mask builders take for
    // a flat scene.
    matSetTo(flat.disparityMap8, {});
    keepDepth(c, std::move(flat));
}

/// At any angle, the pictures are turned by the quarter that brings them nearest to upright.
int32_t calcDisparityMap(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* main,
                         const __tag_PXFR_OFFSCREEN* aux, const DisparityInputInfo* info, bool anyAngle,
                         const FindPeople& find) {
    if (!context || !info) return TOV_INVALID;
    TovZvkContext& c = *context;
    if (c.mode != 1) return TOV_INVALID;  // its map is the host's
    c.requestMainImage = main;
    c.requestAuxImage = aux;
    c.requestAtAnyAngle = anyAngle;
    // Stops the budget of an earlier request. It starts again only for a valid request with
    // quarter turns; at any angle it is never started here.
    c.timeBudget.running = false;
    keepDepth(c, {});  // makes room
    // There is no early return from here on. A failure has to pass through the lines below, which
    // leave a flat depth, clear the frame pointers and log the outcome.
    Status status = checkRequest(c, *info);
    if (status == Status::ok) {
        if (!anyAngle) zvkTimerStart(c.timeBudget);
        status = chooseWorkingSize(c, info->imageDegree);
    }
    // Read after chooseWorkingSize, which sees to the maps. When that has failed, the value isn't
    // used.
    const int degree = anyAngle ? c.maps.rectifiedRotation : info->imageDegree;
    Depth depth;
    if (status == Status::ok) status = measureDepth(c, *info, degree, find, depth);
    if (status == Status::ok) {
        keepDepth(c, std::move(depth));
    } else {
        depth = {};
        keepFlatDepth(c, main);
    }
    // The frames belong to the caller, so no pointer to them may stay in the context after the
    // call.
    c.requestMainImage = c.requestAuxImage = nullptr;
    logOutcome(c, "Depth request", status);
    logStage(c, "CD all end \n");
    return code(status);
}

}  // namespace tov

int32_t TOVZVK_CalcDisparityMap(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* main,
                                const __tag_PXFR_OFFSCREEN* aux, const DisparityInputInfo* info) {
    return tov::calcDisparityMap(context, main, aux, info, false);
}

// Needs a calibration in the context; info->imageDegree may be any angle and goes to the
// calibration.
int32_t TOVZVK_CalcDisparityMap_Diagonal(TovZvkContext* context, const __tag_PXFR_OFFSCREEN* main,
                                         const __tag_PXFR_OFFSCREEN* aux, const DisparityInputInfo* info) {
    return tov::calcDisparityMap(context, main, aux, info, true);
}
