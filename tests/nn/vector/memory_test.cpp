/*
 * Tests that operators report a failed allocation instead of crashing or claiming success.
 * rehearse() runs one operator repeatedly, letting a later allocation fail each time, until a run
 * gets through without reaching the failing one.
 */
#include "judge.h"
#include "support/fail.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;

/// Runs an operator again and again, each time without another piece of memory.
template <class T, class Op, class SetUp>
void rehearse(const char* name, uint32_t id, Dims in, Dims out, SetUp setUp) {
    SCOPED_TRACE(name);
    int failures = 0;
    // The net is built anew for each n, before the failure is armed, so only allocations of the
    // run itself are counted. An operator that needs two fails for n = 1 and 2 and succeeds for n
    // = 3, which ends the loop.
    for (int n = 1;; ++n) {
        OneOperator<Op> net;
        net.input(in, noise<T>(in.count(), 0, 9));
        net.template output<T>(out);
        setUp(net);
        const tov::test::FailAllocation fail(n);
        const NetStatus status = net.run(id);
        if (!fail.happened()) {
            EXPECT_EQ(status, NetStatus::ok);
            break;
        }
        ++failures;
        EXPECT_EQ(status, NetStatus::noMemory) << n;
    }
    // An operator that allocates nothing would succeed at once and test nothing.
    EXPECT_GE(failures, 1);
}

constexpr auto kNothing = [](auto&) {};

// The upper pad takes one of the 6 rows that 3 rows make with stride 2, hence the output of 5 x 6.
template <class T>
void setUpDeconv(OneOperator<DeConvOp>& net) {
    net.op.group = net.op.dilation_h = net.op.dilation_w = net.op.pad_top = 1;
    net.op.kernel_h = net.op.kernel_w = net.op.stride_h = net.op.stride_w = 2;
    net.constant<T>({1, 1, 2, 2}, {1, 2, 3, 4});
}

TEST(VectorOperators, ReportMissingMemory) {
    const Dims small{1, 2, 3, 3}, large{1, 2, 6, 6};
    rehearse<float, ResizeBilinearOp>("ResizeBilinear", 260, small, large, kNothing);
    rehearse<uint8_t, ResizeNearestOp>("ResizeNearest", 410, small, large, kNothing);
    rehearse<float, InstanceNormOp>("InstanceNorm", 477, small, small, kNothing);
    rehearse<float, MaxSelectNormOp>("MaxSelectNorm", 446, small, small, kNothing);
    rehearse<float, DeConvOp>("DeConv", 132, {1, 1, 3, 3}, {1, 1, 5, 6}, setUpDeconv<float>);
    rehearse<uint8_t, DeConvOp>("DeConv of bytes", 132, {1, 1, 3, 3}, {1, 1, 5, 6}, setUpDeconv<uint8_t>);
    rehearse<uint8_t, InnerProductOp>("InnerProduct of bytes", 133, small, {1, 1}, [](auto& net) {
        net.template constant<uint8_t>({1, 18}, std::vector<uint8_t>(18, 1));
    });
    // rehearse() has already added the four offsets as first input, so the scores and priors given
    // here become the second and third.
    rehearse<float, DetectionOutputOp>("DetectionOutput", 379, {1, 4}, {1, 1, 1, 7}, [](auto& net) {
        net.op.num_classes = 2;
        net.op.nms_top_k = 1;
        net.op.nms_threshold = net.op.confidence_threshold = 0.5f;
        net.template input<float>({1, 2}, {1, 1});
        net.template input<float>({1, 2, 4, 1}, {0, 0, 1, 1, 1, 1, 1, 1});
    });
}

}  // namespace
}  // namespace tov::nn
