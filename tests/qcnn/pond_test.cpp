/*
 * Checks how maps come by their buffers, calling the functions directly without running a network.
 * First, maps take numbered slots from a linked list, which grows when no free slot is large
 * enough, and give them back. Later, a pond of real buffers is bound to maps by that slot or,
 * without one, by size.
 */
#include "qcnn/pond.h"

#include <gtest/gtest.h>

#include "qcnn/net.h"
#include "support/captured_log.h"
#include "tovalin/toolkit/qcnn.h"

namespace tov::test {
namespace {

// The second field packs three numbers: 7 in the low bits, a slot from bit 12 and 7 from bit 20.
// The old slot 0x77 has to be replaced while both sevens stay.
QCNNIMG mapOfSize(int32_t pitch) { return {3, 7 | 0x77 << 12 | 7 << 20, 1, 1, pitch, pitch, nullptr}; }

/// Begins with the buffer of the network's input, in slot 1.
struct BufferList {
    int32_t lastSlot = 1;
    int32_t nodeNum = 1;
    QCNNIMGNODE* head = new QCNNIMGNODE{1, 3, 1, 1, 1, 4, 4, nullptr};

    ~BufferList() { qcReleaseImgNodeList_Sgl(&nodeNum, &head); }
    uint32_t get(QCNNIMG& map) { return qcGetImgFromImgNodeList_Sgl(&map, &lastSlot, &nodeNum, head); }
    uint32_t giveBack(int32_t slot) { return qcThrowImgToImgList_Sgl(slot, nodeNum, head); }
};

TEST(QcnnPond, GivesTheFirstFreeBufferThatIsLargeEnough) {
    BufferList list;
    // Slot 1 holds 4 samples, too few for 8, so slot 2 is added. Given back, it serves the next 8,
    // and slot 1 then serves the 3.
    QCNNIMG large = mapOfSize(8), next = mapOfSize(8), small = mapOfSize(3);
    EXPECT_EQ(list.giveBack(1), 0u);
    EXPECT_EQ(list.get(large), 0u);
    EXPECT_EQ(large.iImgID, 7u | 2 << 12 | 7 << 20);
    EXPECT_EQ(list.giveBack(2), 0u);
    EXPECT_EQ(list.get(next), 0u);
    EXPECT_EQ(slotOf(next.iImgID), 2);
    EXPECT_EQ(list.get(small), 0u);
    EXPECT_EQ(slotOf(small.iImgID), 1);
    EXPECT_EQ(list.giveBack(3), QCNN_UNKNOWN_BUFFER);

    // Nothing is given back here, so each request adds a slot until the last number, 255.
    while (list.nodeNum < 255) {
        next = mapOfSize(100);
        ASSERT_EQ(list.get(next), 0u);
    }
    EXPECT_EQ(slotOf(next.iImgID), 255);
    EXPECT_EQ(list.get(next), QCNN_BAD_PROTO);
    // The destructor releases the list again, so releasing an empty one must work.
    qcReleaseImgNodeList_Sgl(&list.nodeNum, &list.head);
    EXPECT_EQ(list.nodeNum, 0);
    EXPECT_EQ(list.head, nullptr);
}

TEST(QcnnPond, BindsBySlotOrBySize) {
    float buffers[3];
    QCNNPONDIMG pond[] = {
        {16, 1, 64, 0, &buffers[0]}, {16, 2, 48, 0, &buffers[1]}, {16, 3, 32, 0, &buffers[2]}};
    // Eight floats need 32 bytes, which the third buffer fits exactly.
    QCNNIMG map = mapOfSize(8);
    map.iImgID = 1 << 12;
    EXPECT_EQ(qcPickImgFromPond(3, pond, &map), 0u);
    EXPECT_EQ(map.pfImgData, &buffers[0]);
    map.iImgID = 0;
    EXPECT_EQ(qcPickImgFromPond(3, pond, &map), 0u);
    EXPECT_EQ(map.pfImgData, &buffers[2]) << "the smallest that it fits";
    EXPECT_EQ(qcPickImgFromPond(3, pond, &map), 0u);
    EXPECT_EQ(map.pfImgData, &buffers[1]);
    // A bound buffer is taken: slot 1 went first, then 32 and 48 bytes by size.
    EXPECT_EQ(qcPickImgFromPond(3, pond, &map), QCNN_NO_BUFFER);
    // 17 floats need 68 bytes, more than the 64 of slot 1.
    map = mapOfSize(17);
    map.iImgID = 1 << 12;
    EXPECT_EQ(qcPickImgFromPond(3, pond, &map), QCNN_NO_BUFFER);
}

TEST(QcnnPond, SaysWhatIsMissing) {
    BufferList list;
    QCNNIMG map = mapOfSize(4);
    CapturedLog log;
    EXPECT_EQ(list.giveBack(9), QCNN_UNKNOWN_BUFFER);
    EXPECT_EQ(log.take(), "Throw Img Err: 9  1 \n");
    EXPECT_EQ(list.get(map), 0u);
    EXPECT_EQ(list.giveBack(9), QCNN_UNKNOWN_BUFFER);
    EXPECT_EQ(log.take(), "Throw Img To Pond Err: 9 \n");
    EXPECT_EQ(qcPickImgFromPond(0, nullptr, &map), QCNN_NO_BUFFER);
    // Slot 1 is still in use, so the map got slot 2: 7 | 2 << 12 | 7 << 20 is 0x702007.
    EXPECT_EQ(log.take(), "Pick Img Buffer Err: 702007 \n");
    map.iImgID = 0;
    EXPECT_EQ(qcPickImgFromPond(0, nullptr, &map), QCNN_NO_BUFFER);
    EXPECT_TRUE(log.take().starts_with("Pick Img Buffer Err: 0 16  "));  // then a pointer
}

}  // namespace
}  // namespace tov::test
