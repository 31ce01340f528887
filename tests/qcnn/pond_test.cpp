#include "qcnn/pond.h"

#include <gtest/gtest.h>

#include <memory>

#include "qcnn/net.h"
#include "support/captured_log.h"
#include "tovalin/toolkit/qcnn.h"

namespace tov::test {
namespace {

QCNNIMG mapOfSize(int32_t pitch) { return {3, 7 | 0x77 << 12 | 7 << 20, 1, 1, pitch, pitch, nullptr}; }

TEST(QcnnPond, GivesTheFirstFreeBufferThatIsLargeEnough) {
    const auto list = std::make_unique<QCNNIMGLIST>();
    QCNNIMG small = mapOfSize(4), large = mapOfSize(8), next = mapOfSize(8);
    EXPECT_EQ(qcGetImgFromImgNodeList_Sgl(&small, list.get()), 0u);
    EXPECT_EQ(qcGetImgFromImgNodeList_Sgl(&large, list.get()), 0u);
    EXPECT_EQ(large.iImgID, 7u | 2 << 12 | 7 << 20);
    EXPECT_EQ(qcThrowImgToImgList_Sgl(1, list.get()), 0u);
    EXPECT_EQ(qcThrowImgToImgList_Sgl(2, list.get()), 0u);
    EXPECT_EQ(qcGetImgFromImgNodeList_Sgl(&next, list.get()), 0u);
    EXPECT_EQ(slotOf(next.iImgID), 2);
    EXPECT_EQ(qcThrowImgToImgList_Sgl(3, list.get()), QCNN_UNKNOWN_BUFFER);

    while (list->iNodeNum < 255) {
        next = mapOfSize(100);
        ASSERT_EQ(qcGetImgFromImgNodeList_Sgl(&next, list.get()), 0u);
    }
    next = mapOfSize(100);
    EXPECT_EQ(qcGetImgFromImgNodeList_Sgl(&next, list.get()), QCNN_BAD_PROTO);
    qcReleaseImgNodeList_Sgl(list.get());
    EXPECT_EQ(list->iNodeNum, 0);
}

TEST(QcnnPond, BindsBySlotOrBySize) {
    float buffers[3];
    QCNNPONDIMG pond[] = {
        {16, 1, 64, 0, &buffers[0]}, {16, 2, 32, 0, &buffers[1]}, {16, 3, 48, 0, &buffers[2]}};
    QCNNIMG map = mapOfSize(8);
    map.iImgID = 1 << 12;
    EXPECT_EQ(qcPickImgFromPond(3, pond, &map), 0u);
    EXPECT_EQ(map.pfImgData, &buffers[0]);
    map.iImgID = 0;
    EXPECT_EQ(qcPickImgFromPond(3, pond, &map), 0u);
    EXPECT_EQ(map.pfImgData, &buffers[1]);
    EXPECT_EQ(qcPickImgFromPond(3, pond, &map), 0u);
    EXPECT_EQ(map.pfImgData, &buffers[2]);
    EXPECT_EQ(qcPickImgFromPond(3, pond, &map), QCNN_NO_BUFFER);
    map = mapOfSize(17);
    map.iImgID = 1 << 12;
    EXPECT_EQ(qcPickImgFromPond(3, pond, &map), QCNN_NO_BUFFER);
}

TEST(QcnnPond, SaysWhatIsMissing) {
    const auto list = std::make_unique<QCNNIMGLIST>();
    QCNNIMG map = mapOfSize(4);
    CapturedLog log;
    EXPECT_EQ(qcGetImgFromImgNodeList_Sgl(&map, list.get()), 0u);
    EXPECT_EQ(qcThrowImgToImgList_Sgl(9, list.get()), QCNN_UNKNOWN_BUFFER);
    EXPECT_EQ(log.take(), "Throw Img Err: 9  1 \n");
    EXPECT_EQ(qcGetImgFromImgNodeList_Sgl(&map, list.get()), 0u);
    EXPECT_EQ(qcThrowImgToImgList_Sgl(9, list.get()), QCNN_UNKNOWN_BUFFER);
    EXPECT_EQ(log.take(), "Throw Img To Pond Err: 9 \n");
    EXPECT_EQ(qcPickImgFromPond(0, nullptr, &map), QCNN_NO_BUFFER);
    EXPECT_EQ(log.take(), "Pick Img Buffer Err: 702007 \n");
    map.iImgID = 0;
    EXPECT_EQ(qcPickImgFromPond(0, nullptr, &map), QCNN_NO_BUFFER);
    EXPECT_TRUE(log.take().starts_with("Pick Img Buffer Err: 0 16  "));  // then a pointer
}

}  // namespace
}  // namespace tov::test
