// A host may have functions with the same names as the library's. Each keeps to its own.
#include <gtest/gtest.h>

#include "support/scene/scene.h"
#include "tovalin/faces.h"

// Counts calls of the three functions below, whichever of them is called.
static int strangers = 0;

extern "C" {
// C linkage and default visibility offer these plain names to the dynamic linker, where a library
// that looks up its own functions by name could be bound to them instead.
__attribute__((visibility("default"))) int FDIsSimilarRect() { return ++strangers; }
__attribute__((visibility("default"))) int Fusion() { return ++strangers; }
__attribute__((visibility("default"))) int swapData() { return ++strangers; }
}

namespace {

TEST(HostsOwnFunctions, AreLeftAloneByTheLibrary) {
    const tov::scene::Frame photo =
        photograph(tov::scene::portraitRoom(), tov::scene::phoneRig(800, 600)).main;
    KfdFaceHandle* detector = nullptr;
    ASSERT_EQ(KFD_InitialFaceEngine(nullptr, &detector, KFD_UP, 16, 5), TOV_OK);
    __tag_rect rects[5];
    int32_t codes[5];
    KfdFaceResult faces = {rects, 0, codes};
    EXPECT_EQ(KFD_StillImageFaceDetection(nullptr, detector, &photo.image, &faces, nullptr, nullptr), TOV_OK);
    // Finding the face shows that the detector really ran; without that, zero calls would prove
    // nothing.
    EXPECT_EQ(faces.count, 1);
    EXPECT_EQ(strangers, 0);
    KFD_UninitialFaceEngine(nullptr, detector);
}

}  // namespace
