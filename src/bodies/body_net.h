// One of the detector's two networks, with the boxes that it found last.
#pragma once

#include <cstdint>
#include <span>

#include "base/buf.h"
#include "tovalin/export.h"
#include "tovalin/toolkit/qcnn.h"
#include "tovalin/types.h"

/// A body in fractions of the network's input.
struct HbdRecord {
    float x, y, width, height;  ///< x and y of the middle
    int32_t bodyClass;
    float confidence;  ///< 0: covered by a surer one
};

namespace tov {

struct BodyNetModel {
    int32_t side;  ///< of the square input
    float confidence;
    float overlap;        ///< from which the weaker of two boxes goes
    float anchors[6][2];  ///< width and height; three for each head
    std::span<const uint8_t> proto, param;
};

}  // namespace tov

struct HbdNet {
    static constexpr int kMostRecords = 91, kHeads = 2, kAnchors = 3, kPlanes = 6;

    const tov::BodyNetModel* model;
    QCNNNETCL* net;
    QCNNNETINFERINF request;
    tov::Buf<float> heads[kHeads];
    tov::Buf<uint8_t> pixels;
    __tag_PXFR_OFFSCREEN input;  ///< to be filled before a run
    HbdRecord records[kMostRecords];
    int32_t recordNum;
};

TOV_C_BEGIN

/// The network for whole frames, and the one for the surroundings of a known body. TOV_NO_MEMORY, or
/// TOV_FAILED when the network engine can't make it; `net` is null then.
TOV_API int32_t Tovalin_BodyDetection_Detection_Init(PlatMemHandle memory, HbdNet** net);
TOV_API int32_t Tovalin_BodyDetection_Tracking_Init(PlatMemHandle memory, HbdNet** net);
/// Null is allowed.
TOV_API void Tovalin_BodyDetection_UnInit(PlatMemHandle memory, HbdNet** net);

/// Runs the network on its input image. The records are as found, in the order of the heads.
TOV_API int32_t Tovalin_BodyDetection_Forward(PlatMemHandle memory, HbdNet* net);

/// For qsort: the surer of two records first.
TOV_API int32_t HBD_CompareScore(const void* a, const void* b);

TOV_C_END

namespace tov {

/// The boxes in the heads into the records, surer ones than the model's limit only.
void decode(HbdNet& net);

/// Brings the surest records to the front and gives those that they cover a confidence of 0.
void suppressWeaker(std::span<HbdRecord> records, float overlap);

}  // namespace tov
