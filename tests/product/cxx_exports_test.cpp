/*
 * Takes the addresses of functions in KNS_FOR_BOKEH and the type information of classes in
 * TOV_QMFW, which makes the linker look for their C++ names. The checks against null matter less
 * than the fact that the program was built and started. The one object that is created shows that
 * type information also works at run time, across the library's border.
 */
#include <gtest/gtest.h>

#include <typeinfo>

#include "tovalin/toolkit/bokeh_base.h"
#include "tovalin/toolkit/crypto.h"
#include "tovalin/toolkit/light_tools.h"

namespace {

/// What has C++ linkage is found by the linker: this program can't be built or loaded when a name is missing.
TEST(Exports, LinkWithCxxNames) {
    using namespace KNS_FOR_BOKEH;
    // Taking auto* lets functions with different signatures share one array of void*. A name that
    // gets an overload no longer fits, as its type can't be deduced.
    const auto address = [](auto* function) { return reinterpret_cast<void*>(function); };
    void* const functions[] = {address(&kdlGetWISCurve),
                               address(&kdlMCurve),
                               address(&kdlGetGammaTable),
                               address(&compute_the_position_reduce),
                               address(&imSize_W_H_rate),
                               address(&Img_Deep_Dark_Illum_Check),
                               address(&SetOffscreenMemory),
                               address(&AllocOffscreenMemory),
                               address(&FreeOffscreenMemory),
                               address(&CopyImageData),
                               address(&UVImage_Swap),
                               address(&UVImage_Adjust),
                               address(&BGR2HSV),
                               address(&MedianBlur_8u),
                               address(&LocalRowsMedianBlur_8u),
                               address(&ImageBoxBlur),
                               address(&ImageResize_BL),
                               address(&MThreadCreate),
                               address(&MThreadExit),
                               address(&MThreadDestory),
                               address(&ReleaseForeMaskMemory),
                               address(&otsuThreshold)};
    for (void* const f : functions) EXPECT_NE(f, nullptr);

    using namespace TOV_QMFW;
    for (const std::type_info* const type : {&typeid(QMFWReferenceInter), &typeid(IQMFWEncryption),
                                             &typeid(IQMFWMD5), &typeid(QMFWReferenceImp)})
        EXPECT_NE(type, nullptr);

    // Create_MD5_Obj sets it; ASSERT_EQ ends the test before an unset pointer could be read.
    IQMFWMD5* object;
    ASSERT_EQ(Create_MD5_Obj(0, &object), 0);
    // A null here means that program and library disagree about the class.
    EXPECT_NE(dynamic_cast<QMFWReferenceImp*>(object), nullptr);
    object->Release();
}

}  // namespace
