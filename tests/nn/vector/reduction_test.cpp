/*
 * Reduces the same noise with the vector operator and the portable one and expects nearly equal
 * results, then checks which axes and kinds the vector operator turns down. The comparison needs
 * noise to be repeatable, since both nets draw their input in a call of their own.
 */
#include "nn/vector/reduction.h"

#include "judge.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::noise;
using test::OneOperator;
using test::PortableOperator;

constexpr uint32_t kId = 274, kPortable = 233;
enum : uint32_t { kMean = 0, kSum = 1, kMaximum = 5 };

// Net picks the implementation. Reduction goes either over the 5 channels, which leaves 2x1x3x7,
// or over rows and columns together, which leaves one value for each of the 10 planes.
template <template <class> class Net>
std::vector<float> reduced(uint32_t kind, bool channels, uint32_t id) {
    const Dims in{2, 5, 3, 7};
    Net<ReductionOp> net;
    net.op.reduce_op = kind;
    net.op.reduce_c = channels;
    net.op.reduce_h = net.op.reduce_w = !channels;
    net.input(in, noise<float>(in.count(), -1, 1));
    net.template output<float>(channels ? Dims{2, 1, 3, 7} : Dims{2, 5, 1, 1});
    // ASSERT_EQ can't stand here, because it returns without a value and this function has one to
    // return.
    EXPECT_EQ(net.run(id), NetStatus::ok);
    return net.template result<float>();
}

TEST(VectorReduction, ReducesAsThePortableOneDoes) {
    for (const uint32_t kind : {kMean, kSum, kMaximum}) {
        for (const bool channels : {false, true}) {
            // The vector operator refuses a maximum over planes, as the test below shows.
            if (kind == kMaximum && !channels) continue;
            // The two may add in a different order and so round differently, hence a tolerance
            // instead of equality.
            test::expectNear(reduced<OneOperator>(kind, channels, kId),
                             reduced<PortableOperator>(kind, channels, kPortable), 2e-6);
        }
    }
}

TEST(VectorReduction, RefusesOtherAxesAndKinds) {
    struct Refused {
        uint32_t kind, n, c, h, w;
    };
    // In turn: a mean over pictures, a mean over rows without columns, a maximum over planes, and
    // a kind other than the three above.
    for (const Refused& r : {Refused{kMean, 1, 0, 0, 0}, Refused{kMean, 0, 0, 1, 0},
                             Refused{kMaximum, 0, 0, 1, 1}, Refused{2, 0, 1, 0, 0}}) {
        OneOperator<ReductionOp> net;
        net.op.reduce_op = r.kind;
        net.op.reduce_n = r.n, net.op.reduce_c = r.c, net.op.reduce_h = r.h, net.op.reduce_w = r.w;
        net.input<float>({}, {1});
        net.output<float>({});
        EXPECT_EQ(net.run(kId), NetStatus::invalid);
    }
}

}  // namespace
}  // namespace tov::nn
