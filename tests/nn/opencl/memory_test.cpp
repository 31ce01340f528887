// Objects, the pool that shares them, and kernels' slots.
#include "device.h"
#include "nn/graph/heap.h"
#include "nn/graph/lists.h"
#include "nn/opencl/op.h"
#include "support/temp_folder.h"

namespace tov::nn::opencl {
namespace {

using test::Images;

TEST(OclData, LiesInMemoryAsItSays) {
    NEED_DEVICE;
    const Images images;
    struct Case {
        OclData* data;
        uint32_t row, slice, size;
    };
    // Pitches count elements, the size counts bytes. The buffer rounds its row from 5 to 8 and its
    // slices from 2 to 4, and 8 * 3 * 4 floats make 384 bytes. The flat image has 4 slices of 8
    // halves, 64 bytes, although its row pitch stays 6. The last one rounds all three extents: 8 *
    // 4 * 4 floats make 512.
    for (const Case& c : {Case{TovN_Ocl_NewBuffer(kFloat32, 5, 3, 2, 4, 1, 4), 8, 24, 384},
                          // Whole pixels of four elements.
                          Case{TovN_Ocl_NewImage2D(kFloat16, 6, 1, 3, 1, 1, 4), 6, 8, 64},
                          Case{TovN_Ocl_NewImage3D(kFloat32, 5, 3, 2, 4, 4, 4), 8, 32, 512}}) {
        ASSERT_NE(c.data, nullptr);
        EXPECT_EQ(c.data->GetRowPitch(), c.row);
        EXPECT_EQ(c.data->GetSlicePitch(), c.slice);
        EXPECT_EQ(c.data->GetSize(), c.size);
        TovN_Ocl_DeleteData(c.data);
    }
    EXPECT_EQ(TovN_Ocl_NewBlobData(7, kFloat32, 4, 4, 4), nullptr);
    // 2^60 elements: in 32 bits the product would wrap to 0 and look like a tiny buffer.
    EXPECT_EQ(TovN_Ocl_NewBuffer(kFloat32, 1u << 20, 1u << 20, 1u << 20, 1, 1, 1), nullptr);
}

TEST(OclData, CanBePartOfABuffer) {
    NEED_DEVICE;
    OclData* const all = TovN_Ocl_NewBuffer(kFloat32, 256, 1, 1, 1, 1, 1);
    float* const values = reinterpret_cast<float*>(all->Map());
    for (int i = 0; i < 256; ++i) values[i] = static_cast<float>(i);
    EXPECT_TRUE(all->Unmap());
    // The offset is in bytes: 128 bytes are 32 floats, so element 3 of the part is element 35 of
    // the whole. The part shares the memory of the whole and is deleted first.
    OclData* const part = TovN_Ocl_NewBlobDataIn(all, 128, kVector, kFloat32, 1, 1, 8);
    ASSERT_NE(part, nullptr);
    EXPECT_EQ(reinterpret_cast<float*>(part->Map())[3], 35);
    TovN_Ocl_DeleteData(part);
    EXPECT_EQ(TovN_Ocl_NewBlobDataIn(all, 0, kVector, kFloat32, 1, 1, 260), nullptr)
        << "larger than the buffer";
    const Images images;
    // While images are on, weights are stored as an image, which can't be laid into this buffer.
    EXPECT_EQ(TovN_Ocl_NewBlobDataIn(all, 0, kWeights, kFloat32, 1, 1, 8), nullptr);
    TovN_Ocl_DeleteData(all);
}

TEST(OclUpload, ClearsWhatLiesBetween) {
    NEED_DEVICE;
    OclData* const data = TovN_Ocl_NewBuffer(kU8, 4, 2, 2, 4, 1, 1);
    // The old bytes are all 0xff, so a gap that the upload doesn't clear is found by the
    // comparison below.
    std::memset(data->Map(), 0xff, 16);
    (void)data->Unmap();
    const uint8_t rows[] = {1, 2, 3, 4};
    const HostBox box{1, 2, 1, 2, 1};
    // Rows, slices and the whole, in elements. The second pair of bytes lies at 2 in the source
    // and at 8 in the object, and the upload sets the bytes after each pair to 0.
    const Pitches from{2, 2, 4}, to{4, 8, 16};
    EXPECT_EQ(TovN_Ocl_UploadPadded(&box, rows, &from, data, &to), 0u);
    const uint8_t expected[16] = {1, 2, 0, 0, 0, 0, 0, 0, 3, 4};
    EXPECT_EQ(std::memcmp(data->Map(), expected, 16), 0);
    (void)data->Unmap();

    // Unlike the upload, the download leaves the gaps alone: the 9 behind each pair belongs to the
    // caller and stays.
    uint8_t back[6] = {9, 9, 9, 9, 9, 9};
    const Pitches apart{3, 3, 6};
    EXPECT_EQ(TovN_Ocl_DownloadPadded(&box, data, &to, back, &apart), 0u);
    const uint8_t returned[] = {1, 2, 9, 3, 4, 9};
    EXPECT_EQ(std::memcmp(back, returned, 6), 0);

    // The object has 16 bytes, so a total of 17 is one too many.
    const Pitches far{4, 8, 17};
    EXPECT_EQ(TovN_Ocl_UploadPadded(&box, rows, &from, data, &far), 1u) << "beyond the object";
    TovN_Ocl_DeleteData(data);
}

TEST(OclHalf, RoundsOnTheWayThereOnly) {
    EXPECT_EQ(TovN_Ocl_FloatToHalf(1.5f), 0x3e00);
    // 65520 lies halfway between 65504, the largest finite half, and 65536, and rounds up to
    // infinity.
    EXPECT_EQ(TovN_Ocl_FloatToHalf(65520), 0x7c00);
    // Halves hold these numbers exactly, down to 2^-14, the smallest normal one, so nothing is
    // lost on the way back.
    for (const float x : {0.0f, -2.25f, 65504.0f, 6.1035156e-5f})
        EXPECT_EQ(TovN_Ocl_HalfToFloat(TovN_Ocl_FloatToHalf(x)), x);
}

TEST(OclDump, WritesEveryElement) {
    NEED_DEVICE;
    TovN_Blob_Stru blob{};
    const int32_t dims[] = {1, 2, 1, 2, 1};
    std::copy(std::begin(dims), std::end(dims), blob.dims);
    blob.data_type = kFloat16;
    setExtents(blob);
    OclData* const data = TovN_Ocl_NewBlobData(kPlanes, kFloat16, 4, 4, 4);
    blob.data = reinterpret_cast<uint64_t>(data);
    auto* const halves = reinterpret_cast<uint16_t*>(data->Map());
    // 0x7e00 is NaN, so padding that slipped into the dump would show. The object has planes of 4
    // * 4 = 16 elements, which is why the second channel starts at 16.
    std::fill_n(halves, 64, uint16_t{0x7e00});
    halves[0] = 0x3c00, halves[1] = 0x4000, halves[16] = 0xc000, halves[17] = 0;
    (void)data->Unmap();

    const tov::test::TempFolder folder;
    const std::filesystem::path before = std::filesystem::current_path();
    std::filesystem::current_path(folder.path());
    TovN_Ocl_DumpBlob(&blob, "halves");
    std::filesystem::current_path(before);
    EXPECT_EQ(folder.read("brio_ocl_dump/0_halves.data"), "1.000000\n2.000000\n-2.000000\n0.000000\n");
    TovN_Ocl_DeleteData(data);
}

TEST(OclPool, GivesTensorsTheSmallestGrowth) {
    std::vector<uint64_t> buffer(2048);
    // The heap lives inside the buffer, and the net's own record is its first block. 64-bit
    // elements keep it aligned.
    TovN_Net_Stru* const net = TovN_HeapInit(buffer.data(), static_cast<uint32_t>(buffer.size() * 8));
    ASSERT_EQ(TovN_HeapAlloc(net, sizeof(TovN_Net_Stru)), 8u);
    OclPool pool{};
    TovN_OclPool_Cntor(net, &pool);
    const auto pick = [&](uint32_t x, uint32_t y, uint32_t z, uint32_t type = kFloat32) {
        TovN_Blob_Stru blob{};
        const uint32_t extent[] = {x, y, z};
        std::copy(std::begin(extent), std::end(extent), blob.device_dims);
        blob.data_type = type;
        int32_t node = -2;
        EXPECT_EQ(TovN_OclPool_PickNode(net, &pool.nodes, &blob, &node), NetStatus::ok);
        return node;
    };
    const auto free = [&](int32_t node) { return TovN_OclPool_FreeNode(net, &pool.nodes, node); };
    EXPECT_EQ(pick(4, 4, 4), 0);
    EXPECT_EQ(pick(16, 8, 4), 1) << "the first is in use";
    EXPECT_EQ(free(0), NetStatus::ok);
    // Node 0 has 4 * 4 * 4 = 64 elements and 128 are needed, so it grows by 64 instead of a third
    // node being made.
    EXPECT_EQ(pick(8, 4, 4), 0) << "it grows by half of what is needed";
    EXPECT_EQ(nodeAt(net, pool, 0).blob.device_dims[0], 8u);
    EXPECT_EQ(free(0), NetStatus::ok);
    EXPECT_EQ(free(1), NetStatus::ok);
    // Both are free now. Node 0 has 128 of the 256 elements and would have to grow; node 1 has 512
    // and needn't, so it wins.
    EXPECT_EQ(pick(8, 8, 4), 1) << "large enough";
    EXPECT_EQ(pick(4, 4, 4, kFloat16), 2) << "another type";
    // Nodes 0 to 2 exist, so the numbers on both sides of them are refused.
    EXPECT_EQ(free(-1), NetStatus::noMemory);
    EXPECT_EQ(free(3), NetStatus::noMemory);
    TovN_OclPool_Dtor(net, &pool);
}

/// That the state of an operator has behind its class.
KernelSlot& slotOf(test::DeviceNet& net, uint32_t op) {
    // openv is an offset within the net. The class takes the first 4 bytes there, and the slot
    // follows. The reference holds only while the net lives.
    return *reinterpret_cast<KernelSlot*>(at<uint8_t>(net.net(), at<TovN_Op_Stru>(net.net(), op)->openv) + 4);
}

TEST(OclKernel, SpreadsItsWork) {
    NEED_DEVICE;
    KernelSlot slot{};
    EXPECT_EQ(TovN_Ocl_SetWorkSize(&slot, 1, 1, 1, 1, 1), -1) << "no kernel";
    TovN_Ocl_CreateKernel(&slot, "sigmoid", kFloat16);
    ASSERT_NE(slot.kernel, nullptr);
    EXPECT_STREQ(TovN_Ocl_KernelName(&slot), "sigmoid_buffer_half");
    EXPECT_EQ(TovN_Ocl_SetWorkSize(&slot, 10, 0, 1, 3, 1), -1);
    // A zero in the second place was refused above, but in the third and fifth it is accepted; the
    // third is stored as 1.
    EXPECT_EQ(TovN_Ocl_SetWorkSize(&slot, 10, 2, 0, 3, 0), 0);
    EXPECT_EQ(TovN_Ocl_SetWorkSize(&slot, 20, 4, 2, 6, 1), 0);
    EXPECT_EQ(slot.x, 10u) << "the first work stays for tuning";
    EXPECT_EQ(slot.z0, 1u);
    TovN_Ocl_ReleaseKernel(&slot);

    // The released slot is used again, now asking for a kernel that the program doesn't have.
    slot.variant = 3;
    TovN_Ocl_CreateKernel(&slot, "sigmoid", kFloat16);
    EXPECT_EQ(slot.kernel, nullptr) << "the program has one kernel only";
}

TEST(OclKernel, HasGroupsThatTheDeviceAllows) {
    NEED_DEVICE;
    constexpr int32_t kWidth = 1 << 17;
    GraphWriter w(kOpenCl, 1);
    const uint32_t relu = w.op(4, {w.input({1, 1, 1, kWidth, 1})});
    w.output(w.top(relu));
    test::DeviceNet net(w.finish());
    ASSERT_EQ(net.created, 0u);
    KernelSlot& slot = slotOf(net, relu);
    EXPECT_LE(itemsToAdd(slot, kWidth, kWidth), slot.kernel->mostItems());
    // As if another device had tuned it.
    slot.local[0] = kWidth / 4;
    slot.local[1] = slot.local[2] = 1;
    ASSERT_EQ(TovN_Ocl_SetWorkSize(&slot, kWidth, 1, 1, 1, 1), 0);
    const std::vector<std::vector<float>> ones(1, std::vector<float>(kWidth, 1));
    EXPECT_EQ(net.run(ones), ones);
    EXPECT_EQ(net.status, 0u);
}

TEST(OclKernel, IsTunedForItsFirstWork) {
    NEED_DEVICE;
    GraphWriter w(kOpenCl, 1);
    std::vector<float> ones(32, 1);
    const uint32_t conv =
        w.op(2, {w.input({1, 2, 6, 6, 1})},
             {Constant::floats({4, 2, 2, 2, 1}, ones), Constant::floats({4, 1, 1, 1, 1}, {0, 1, 2, 3})});
    auto& op = w.record<ConvOp>(conv);
    op.num_output = 4, op.kernel_h = op.kernel_w = 2, op.bias_term = 1;
    w.output(w.top(conv));
    test::DeviceNet net(w.finish());
    const std::vector<std::vector<float>> in(1, std::vector<float>(72, 0.5f));
    const auto before = net.run(in);
    ASSERT_EQ(net.status, 0u);
    // Each window adds 2 * 2 * 2 inputs of 0.5, which is 4, and the last channel has a bias of 3.
    EXPECT_EQ(before[0].back(), 7);

    KernelSlot& slot = slotOf(net, conv);  // this program has two kernels
    OclContext& context = OclContext::Global();
    constexpr cl_bitfield kProfiling = 2;
    // The other tests share this queue, so it is kept and put back after tuning. It takes no
    // times, which is why the first attempt leaves the slot alone.
    const cl_command_queue usual = context.queue;
    TovN_Ocl_TuneKernel(&slot);
    EXPECT_EQ(slot.local[0], 0u) << "without times nothing changes";
    cl_int error = 1;
    context.queue = clCreateCommandQueueBrio(context.context, context.device, kProfiling, &error);
    ASSERT_EQ(error, CL_SUCCESS);
    uint64_t time = 0;
    int32_t local[3];
    // The 6 by 6 planes leave 5 by 5 positions for a kernel of 2, in 4 output channels.
    const int32_t work[] = {5, 5, 1, 4, 1};
    EXPECT_TRUE(slot.kernel->PrepareTuning());
    EXPECT_TRUE(slot.kernel->Profile());
    EXPECT_TRUE(slot.kernel->Profile(0, work, local, &time));
    EXPECT_TRUE(slot.kernel->Profile(1, work, local, &time));
    EXPECT_FALSE(slot.kernel->Profile(2, work, local, &time));
    TovN_Ocl_TuneKernel(&slot);
    EXPECT_LT(slot.variant, 2u);
    (void)clReleaseCommandQueueBrio(context.queue);
    context.queue = usual;
    // Tuning may change the kernel and its groups, never the numbers. They are whole or halves
    // here, so they can be compared exactly.
    EXPECT_EQ(net.run(in), before);
}

}  // namespace
}  // namespace tov::nn::opencl
