// What a host's handle holds.
#pragma once

#include <array>

#include "api/iq_files.h"
#include "base/status.h"
#include "tovalin/bodies.h"
#include "tovalin/calibration.h"
#include "tovalin/faces.h"
#include "tovalin/hdr.h"
#include "tovalin/portrait_light.h"
#include "tovalin/toolkit/bokeh_base.h"
#include "tovalin/toolkit/engine.h"

namespace tov {

/// Since 1970.
int64_t millisecondsNow();

/// 11 values for each camera, main first.
struct DistortionTables {
    std::array<std::array<float, 11>, 2> percent{};
    bool enabled = false;
};

/// Finds people's bodies in the pictures of depth requests.
class Bodydetection_Imp {
  public:
    HbdResult result{};  ///< of the last picture

    int32_t Init() { return Tovalin_HBD_InitEngine(nullptr, &engine_); }
    void Uninit();
    /// `roll`: how far the camera was turned, in degrees. When it fails, the result is empty.
    void DoDetectio(const __tag_PXFR_OFFSCREEN& image, int32_t roll);

  private:
    TovBodyDetector* engine_ = nullptr;
};

/// The handle's HDR engine is made when a host first asks for HDR.
int32_t InitHDR(_tag_TOV_ZVKP_Handle& handle);
void UnInitHDR(_tag_TOV_ZVKP_Handle& handle);

}  // namespace tov

struct _tag_TOV_ZVKP_Handle {
    static constexpr int kMostFaces = 5;
    static constexpr int kMaskKeyLength = 16;

    TovZvkContext* engine = nullptr;
    int64_t created = 0;  ///< milliseconds since 1970, as the next
    int64_t dumpTimestamp = 0;
    Zorvane_Image_IQTuning tuning{};

    // The camera pair, handed to the engine with each depth request.
    _tagTOV_REFOCUSCAMERAIMAGE_PARAM camera{};
    _tagCALIBRATIONDATA calibration{};
    tov::DistortionTables distortion;

    int32_t imageDegree = 0;
    bool upright() const { return imageDegree >= 0 && imageDegree <= 270 && imageDegree % 90 == 0; }
    KfdFaceHandle* faceDetector = nullptr;
    __tag_rect faceRects[kMostFaces] = {};
    int32_t faceOrientations[kMostFaces] = {};
    tov::Bodydetection_Imp bodyDetector;

    uint32_t blobSize = 0;  ///< of the engine's depth when the host last asked
    tov::Buf<uint8_t> gdepthBlob, gdepthHeader;

    Zorvane_Param_Image params = tov::kDefaultParams;       ///< with what the host has set
    __tag_rect crop{};                                      ///< empty: none
    char maskKey[kMaskKeyLength + 1] = "qzmw_7_brelt_kov";  ///< of encoded masks
    PortraitFilter* portraitFilter = nullptr;               ///< made for portraitLook
    int32_t portraitLook = 0;

    TovHdr* hdr = nullptr;
    // Kept ready for light enhancement, which no request does yet.
    _tag_KNS_BOKEHBASE_HANDLE* bokehBase = nullptr;
    _tag_KNS_BOKEHBASE_PARAM bokehBaseParams{};
};
