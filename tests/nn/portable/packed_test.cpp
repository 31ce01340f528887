/*
 * Checks how portable operators cope with tensors that have gaps: the elements are packed into a
 * dense copy, and results go back around the gaps. One test runs a mirrored convolution over and
 * over, with a later allocation failing each time; the other packs and unpacks a tensor by hand.
 * Both expect that what isn't a result stays as it was.
 */
#include "nn/portable/packed.h"

#include "nn/portable/classes.h"
#include "support/fail.h"
#include "support/nn/operator_net.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::OperatorNet;
using test::Storage;

/// A convolution with mirrored borders on tensors with gaps: everything that portable operators allocate for.
struct Mirrored : OperatorNet<ConvOp> {
    Mirrored() : OperatorNet(portable::classes(), Storage::padded) {
        op.group = op.kernel_h = op.kernel_w = op.stride_h = op.stride_w = op.dilation_h = op.dilation_w = 1;
        op.pad_left = op.pad_right = 1;
        op.pad_mode = 1;
        input<float>({1, 1, 1, 3}, {1, 2, 3});
        constant<float>({}, {10});
        output<float>({1, 1, 1, 5});
    }
};

TEST(PackedTensors, ReportMissingMemoryAndLeaveTheOutput) {
    Mirrored untouched, whole;
    const auto before = untouched.result<float>();
    ASSERT_EQ(whole.run(12), NetStatus::ok);
    // Mirroring puts a 2 at either end, so the row is 2 1 2 3 2 before the kernel multiplies by
    // 10.
    EXPECT_EQ(whole.result<float>(), (std::vector<float>{20, 10, 20, 30, 20}));
    int failures = 0;
    for (int n = 1;; ++n) {
        // The network is built before the failure is armed, so n counts allocations of the run
        // alone; the loop ends at the first n that a run doesn't reach.
        Mirrored net;
        const tov::test::FailAllocation fail(n);
        const NetStatus status = net.run(12);
        if (!fail.happened()) break;
        ++failures;
        EXPECT_EQ(status, NetStatus::noMemory) << n;
        EXPECT_TRUE(net.sameResults(untouched)) << n;
    }
    EXPECT_GE(failures, 3);
}

/// An operator may get one tensor as both input and output.
TEST(PackedTensors, ServeOperatorsInPlace) {
    std::vector<uint8_t> buffer(1024);
    auto* const net = reinterpret_cast<TovN_Net_Stru*>(buffer.data());
    auto& blob = *at<TovN_Blob_Stru>(net, 256);
    std::vector<float> elements{1, 2, 3, -1, 4, 5, 6, -1};
    blob.data_type = kFloat32;
    blob.data = reinterpret_cast<uint64_t>(elements.data());
    for (int i = 0; i < 5; ++i) blob.dims[i] = blob.device_dims[i] = 1;
    blob.dims[1] = 2, blob.dims[3] = 3, blob.device_dims[1] = 4;
    TovN_Op_Stru op{};
    op.tops = op.bottoms = {256, 1};

    portable::PackedTensors packed;
    ASSERT_EQ(packed.pack(net, op), NetStatus::ok);
    auto* const dense = reinterpret_cast<float*>(blob.data);
    EXPECT_EQ(std::vector<float>(dense, dense + 6), (std::vector<float>{1, 2, 3, 4, 5, 6}));
    // Dense element 3 is the first of channel 1, which lies at index 4 once the gap after channel
    // 0 is back.
    dense[3] = 40;
    packed.unpack();
    EXPECT_EQ(blob.data, reinterpret_cast<uint64_t>(elements.data()));
    EXPECT_EQ(blob.device_dims[1], 4u);
    EXPECT_EQ(elements, (std::vector<float>{1, 2, 3, -1, 40, 5, 6, -1}));
}

}  // namespace
}  // namespace tov::nn
