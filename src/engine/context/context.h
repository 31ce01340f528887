// The one object of the refocus engine: what the caller set, what the calibration gave, and what one
// pipeline call leaves for the next. The stages below engine/ read and write it; TOVZVK_Init makes it.
#pragma once

#include <array>
#include <optional>

#include "base/buf.h"
#include "base/people.h"
#include "engine/context/time_budget.h"
#include "mat/image_mat.h"
#include "tovalin/parallel.h"
#include "tovalin/segmentation.h"
#include "tovalin/toolkit/engine.h"

namespace tov {

struct RefocusObject;

/// A list of rectangles as the passes receive it, with one value for each.
struct RectListView {
    __tag_rect* rects = nullptr;
    int32_t* values = nullptr;
    int32_t count = 0;
};

/// Bounds of what hosts and stored data say about places in a working image, which is much smaller: they may
/// reach beyond it, but their areas and sums stay within 32 bits.
inline constexpr int32_t kReach = 1 << 14;
inline __tag_rect withinReach(const __tag_rect& r) {
    const auto side = [](int32_t x) { return x < -kReach ? -kReach : x > kReach ? kReach : x; };
    return {side(r.left), side(r.top), side(r.right), side(r.bottom)};
}

/// Faces, extra regions and bodies, in working-image pixels during a run and largest face first.
struct WorkFaceList {
    static constexpr int kMaxFaces = 16, kMaxExtras = 10, kMaxBodies = 5;

    int32_t faceCount = 0;
    Face face[kMaxFaces];
    int32_t extraCount = 0;
    int32_t extraValue[kMaxExtras] = {};
    __tag_rect extraRect[kMaxExtras] = {};
    int32_t bodyCount = 0;
    int32_t bodyValue[kMaxBodies] = {};
    __tag_rect bodyRect[kMaxBodies] = {};
    int32_t faceBodyIndex[kMaxFaces] = {};  ///< the face's body; -1 none, -2 no such face
    int32_t bodyFaceIndex[kMaxBodies] = {};

    Faces faces() const { return {face, static_cast<size_t>(faceCount)}; }
};

/// A depth result: what a picture is refocused with and what hosts store. Its makers fill a new one and hand
/// it over whole, so that nothing of the one before remains.
struct Depth {
    ImageMat disparityMap8;    ///< smaller is nearer, 0 no value; empty: there is no depth
    ImageMat auxResultMap;     ///< the refined subject mask; all 0 without a face
    ImageMat segNetMask;       ///< the segmentation mask at the network's resolution
    __tag_rect segMaskRect{};  ///< the part of the depth map that it covers
    WorkFaceList faces;
    int32_t disparityOffset = 0;
    int32_t disparityRange = 0;    ///< 0 with offset 0: not known
    bool largeRegionFlag = false;  ///< found by the region analysis, read by the later passes
    bool faceRegionFlag = false;

    /// Lets the places of people follow from a map of one size to one of another.
    void movePlaces(MatSize from, MatSize to);
};

/// One camera's distortion: percent at 0, 0.1, ... 1.0 of half the image diagonal.
using DistortionTable = std::array<float, 11>;

/// A camera pair in the order of a _tagCALIBRATIONDATA, see tovalin/calibration.h.
using CalibrationFloats = std::array<float, 30>;
enum CalibrationPlace : size_t { kTranslationX = 3, kTranslationY, kMainFocalX = 22, kMainFocalY };

/// How the images of the requests were cut and scaled from those that the module was calibrated with.
struct CaliTransParam {
    int32_t values[5] = {};  ///< as KSSC_ParamTransform takes them
    std::array<float, 3> extraAngles{};
    float scale1 = 0, scale2 = 0;
};

/// The same for one camera's distortion table; a centre with a coordinate 0 follows from the calibration.
struct DistortionTabTransParam {
    int32_t width = 0, height = 0;
    int32_t newWidth = 0, newHeight = 0;
    float cx = 0, cy = 0;
    bool operator==(const DistortionTabTransParam&) const = default;
};

struct DistortionSettings {
    std::optional<DistortionTable> distortionTableMain, distortionTableAux;
    std::optional<std::array<DistortionTabTransParam, 2>> tableCrop;  ///< main, auxiliary
    bool distortionCoefEnabled = false;                               ///< use the tables
    bool fullDistortionCoef = false;  ///< blend them with the lens polynomial, from these entries on
    int32_t fullCoefStartMain = 9;
    int32_t fullCoefStartAux = 8;
    bool undistortByTableFirst = false;
    bool distortionMapEnabled = false;
    bool largeFovEnabled = false;  ///< rectify the auxiliary view onto an enlarged canvas
    bool operator==(const DistortionSettings&) const = default;
};

/// Both cameras, as a _tagRecCalibParam.
using RectifyCameraParams = std::array<float, 38>;

/// All that rectification maps follow from: their builders read nothing else, so maps whose input equals what
/// a request wants are the right ones.
struct MapsInput {
    MatSize mainFrame, auxFrame;
    MatSize work;                        ///< of the main frame at the maps' scale
    std::optional<int32_t> imageDegree;  ///< of pictures at any angle only
    RectifyCameraParams cameras{};       ///< for these frames
    DistortionSettings distortion;       ///< the tables too
    bool operator==(const MapsInput&) const = default;
};

/// For every rectified pixel the column and row in a camera's frame, rows without gaps. The main maps also
/// say where the results of a rectified pixel belong.
struct RectifyMaps {
    Buf<float> mainMapX, mainMapY;
    Buf<float> auxMapX, auxMapY;
    Buf<uint8_t> mainValidMask, auxValidMask;  ///< 255 inside the camera's frame; arbitrary angles only
    MatSize mainMapSize;
    MatSize auxCanvasSize;
    MatSize resultSize;     ///< of the main frame at the maps' scale; at any angle, the maps are larger
    float resultScale = 1;  ///< from the main frame to that size
    __tag_point auxCanvasOffset{};  ///< where the main frame lies in the auxiliary canvas
    bool mapsReady = false;
    MapsInput madeFrom;
    int32_t rectifiedRotation = 0;  ///< 0, 90, 180 or 270; arbitrary angles only

    bool anyAngle() const { return static_cast<bool>(mainValidMask); }
};

/// What a depth camera beside the pair delivered.
struct DepthCamera {
    ImageMat depth;                  ///< 16-bit, empty when there is none
    ImageMat infrared;               ///< 16-bit
    int32_t usageState = 0;          ///< 0 to 2
    bool depthPriorUsable = false;   ///< the depth may guide this request's matching
    bool depthSecondUsable = false;  ///< the infrared image too
    float depthDisparityScale = 0;   ///< disparity = scale / depth + offset
    float depthDisparityOffset = 0;
    std::optional<std::array<float, 17>> params;
    int32_t depthMaskRects[8] = {};
};

/// How the blurred picture is rendered. The defaults are those of a new context.
struct RefocusSettings {
    int32_t refocusMethod = 2;      ///< 0 default, 1 "DS", 2 "TP"
    int32_t refocusEffectMode = 0;  ///< 0 discs, 2 lines, 4 the shape of vyrBokehMask
    int32_t maxBlurLevel = 100;
    bool bigBokeh = false;
    bool refocusNoDownScale = false;
    float bokehCurve = 1.8f;
    int32_t foregroundBlurScale = 13;    ///< sixteenths
    int32_t maxForegroundBlurScale = 6;  ///< tenths of the largest level
    bool removeBokehStairArtifact = true;

    int32_t shineLevel = 3;
    int32_t shineThreshold = 64;
    int32_t shineMode = 0;
    int32_t removeLargeShineArea = 0;
    int32_t largeShineArea = 15;  ///< 5 to 50
    float largeShineScale = 5.0f;
    float largeShineRectangle = 3.0f;
    float largeShineShape = 0.35f;
    int32_t largeShineCount = 20;

    int32_t enhanceColorSpotLevel = 0;
    int32_t improveSpotSat = 0;
    int32_t improveSpotSatBias = 64;

    int32_t vyrBokehDegree = 0;
    std::array<int32_t, 3> vyrBokehStateParams = {5, 60, 3};  ///< the first is also the large-shine level

    int32_t addNoiseMode = 0;
    int32_t addNoiseThreshold = 3;
    int32_t addNoiseRadius = 2;
    float randomNoiseIntensity = 3.0f;
    float randomNoiseThreshold = 0.0f;
    bool noiseFullImageFlag = true;
    int32_t randomNoiseSelector = 0;
};

}  // namespace tov

struct TovZvkContext {
    int32_t mode = 0;  ///< 1: depth and refocus; 2: refocus from a stored depth only

    // Workers. The calling thread uses bandPool; whole stages run in the background on stagePool and put
    // their own bands on auxPoolA.
    QcvParallelPool* bandPool = nullptr;   ///< 4 workers
    QcvParallelPool* auxPoolA = nullptr;   ///< 2
    QcvParallelPool* auxPoolB = nullptr;   ///< 2, self-calibration
    QcvParallelPool* stagePool = nullptr;  ///< 1

    // The running call.
    const __tag_PXFR_OFFSCREEN* requestMainImage = nullptr;
    const __tag_PXFR_OFFSCREEN* requestAuxImage = nullptr;
    bool requestAtAnyAngle = false;  ///< the pictures needn't stand upright or lie on a side
    tov::TimeBudget timeBudget;
    std::array<char, 200> reason{};  ///< why it doesn't give what it should; empty until somebody knows

    // Calibration.
    std::optional<tov::CalibrationFloats> calibration;  ///< as handed in
    std::optional<tov::CalibrationFloats>
        transformedCalibration;  ///< for the images of the requests; set with it
    std::optional<tov::CaliTransParam> imageCrop;
    tov::DistortionSettings distortion;
    tov::RectifyMaps maps;
    int32_t workWidth = 0;  ///< the depth map's size in the caller's orientation, both even
    int32_t workHeight = 0;

    // Images of the running depth request, at the working size and turned by the image degree.
    tov::ImageMat mainColorImage;  ///< B, G, R
    tov::ImageMat mainLumaPlane;
    tov::ImageMat mainChromaPlane;  ///< V, U pairs, one for every pixel
    /// The pair as it is matched: on equal rows, the auxiliary camera to the right. These aren't turned by
    /// the image degree, but by matchingDegree.
    tov::ImageMat rectifiedMainLuma;
    tov::ImageMat rectifiedMainChroma;
    tov::ImageMat rectifiedAuxLuma;
    tov::ImageMat rectifiedMainMask;  ///< where they show something; empty when that is everywhere
    tov::ImageMat rectifiedAuxMask;
    tov::WorkFaceList faces;

    tov::Depth depth;  ///< of the last request, or loaded; replaced by keepDepth only

    // Depth settings.
    int32_t stereoMethod = 3;  ///< 1 to 5
    int32_t costKind = 1;
    int32_t performanceLevel = 0;
    tov::MatSize dispResolution;  ///< 0 x 0: by performance level
    int32_t recPreBlurSizeMain = 0;
    int32_t recPreBlurSizeAux = 0;
    bool bKeepPorDepthConsistentBySeg = true;
    bool bAntiHighAngleShot = false;
    bool antiCornerWhole = false;
    bool antiCornerByFace = true;
    bool hdrInputFlag = false;
    bool nlxMode = false;  ///< low light
    tov::DepthCamera depthCam;

    // Segmentation.
    SegEngine* segEngine = nullptr;
    int32_t segEngineModel = -1;  ///< that it was made for
    int32_t segModelId = -1;      ///< that the host wants
    int32_t segParallelMode = 1;  ///< 0 inline, 1 as a task, 2 in the background with the passes that follow

    // Refocus.
    tov::RefocusSettings refocus;
    tov::ImageMat vyrBokehMask;    ///< the shape of highlights for effect mode 4
    int32_t focusDepthValue = -1;  ///< negative: probe the depth at the focus point
    std::array<float, 2> depthLowTh = {1.0f, 4.0f};
    float autoBlurWeight = 0.15f;
    int32_t autoBlurUpper = 18;
    int32_t autoBlurLower = 6;
    bool dofRangeChange = false;
    float dofRangeScale = 0;
    int32_t dofRangeUpper = 25;
    int32_t dofRangeLower = 10;

    // What the last rendering found out.
    int32_t vyrBokehState = 0;
    std::array<int32_t, 2> vyrBokehStateValues{};
    float disparitySpread = 0;
    float autoBlurFactor = 1.0f;
    float dofValue = 0;

    // What rendering keeps for the next picture of the same pair.
    tov::RefocusObject* refocusObject = nullptr;
};
