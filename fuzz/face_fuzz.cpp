// Images of any shape and layout through the face detector, alone and with faces that are known already.
#include <algorithm>
#include <cstdlib>

#include "fuzz/input.h"
#include "tovalin/faces.h"

namespace {

using tov::Input;

// Looks for faces in a whole image and then around faces given as known, and aborts on a count
// outside 0 to kMost or a rectangle that leaves the image. The detectors are made once and serve
// all inputs of the process, while each input has its own result lists. The arrays in Faces have
// kMost places, and each detector is created with the same number, so the two have to change
// together.
constexpr int kMost = 5;

// Owns its handle from constructor to destructor. A copy would release the same handle a second
// time, which is why the array below builds its elements in place.
struct Detector {
    KfdFaceHandle* handle = nullptr;
    Detector(int32_t mode, int32_t scale) { KFD_InitialFaceEngine(nullptr, &handle, mode, scale, kMost); }
    ~Detector() { KFD_UninitialFaceEngine(nullptr, handle); }
};

/// One of each, because making one takes longer than most images.
KfdFaceHandle* detectorFrom(Input& in) {
    static const Detector made[] = {{KFD_ALL_DIRECTIONS, 2}, {KFD_UP_LEFT_RIGHT, 9}, {KFD_DOWN, 16}, {7, 28}};
    return made[in.ConsumeIntegralInRange<size_t>(0, std::size(made) - 1)].handle;
}

// The list points at the arrays of its own object, so a copied Faces would still refer to the
// first one's.
struct Faces {
    __tag_rect rects[kMost] = {};
    int32_t codes[kMost] = {};
    KfdFaceResult list{rects, 0, codes};

    void expectInside(int width, int height) const {
        if (list.count < 0 || list.count > kMost) std::abort();
        for (const __tag_rect* r = rects; r < rects + list.count; ++r) {
            // Right and bottom belong to the rectangle: in an image 100 wide, 99 is the last valid
            // right side.
            if (r->left < 0 || r->top < 0 || r->right >= width || r->bottom >= height) std::abort();
        }
    }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Input in(data, size);
    constexpr uint32_t kFormats[] = {TOV_NV21,  TOV_NV12,    TOV_I420,  TOV_BGR888, TOV_YUYV,
                                     TOV_I422H, TOV_LPI422H, TOV_GRAY8, TOV_GRAY16};
    KfdFaceHandle* const detector = detectorFrom(in);
    tov::Picture image(in, in.PickValueInArray(kFormats), 400);
    if (in.ConsumeBool()) {
        // Rows without gaps: the planes are large enough for them.
        for (int32_t& pitch : image->pitches) pitch = 0;
    }
    Faces found;
    KFD_StillImageFaceDetection(nullptr, detector, &image, &found.list, nullptr, nullptr);
    found.expectInside(image->width, image->height);

    Faces known;
    known.list.count = in.ConsumeIntegralInRange(0, kMost);
    for (int i = 0; i < known.list.count; ++i) {
        // Known faces may lie outside the image or have their sides swapped; the check below
        // applies to what the detector makes of them.
        known.rects[i] = tov::rectFrom(in);
        known.codes[i] = in.ConsumeIntegralInRange(-1, 13);
    }
    Faces confirmed;
    KFD_FaceDetectionInLocalRegion(nullptr, detector, &image, &confirmed.list, &known.list,
                                   in.ConsumeIntegralInRange(0, 500), in.ConsumeIntegralInRange(0, 500));
    confirmed.expectInside(image->width, image->height);
    return 0;
}
