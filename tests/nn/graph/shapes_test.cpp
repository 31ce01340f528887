// The sizes of operators' outputs.
#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <functional>
#include <vector>

#include "nn/graph/op_classes.h"
#include "nn/graph/ops.h"
#include "nn/graph/pooling_pads.h"

namespace tov::nn {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using Dims = std::array<int32_t, 5>;

/// An operator with tensors of given sizes, and no memory.
template <class Op>
class Sized {
  public:
    // The callback runs last, once ctor has filled the record and both lists are in place, so it
    // can overrule defaults.
    Sized(uint32_t type, const std::vector<Dims>& inputs, const std::function<void(Op&)>& set = {},
          size_t outputs = 1) {
        // A record counts only if it has compute_dims. The type has to belong to such a class,
        // because class_ is used right after the loop.
        for (int i = 0; i < opClasses().count; ++i) {
            const auto* const c = static_cast<const TovN_Op_Stru_VTable*>(opClasses().classes[i].record);
            if (c->compute_dims && c->op_type == type) class_ = c;
        }
        // Callers choose the type number and Op separately. If they named different operators,
        // ctor would fill a record of another layout than op() reads.
        EXPECT_EQ(class_->object_size, sizeof(Op));
        class_->ctor(net(), &op());
        op().bottoms = list(inputs);
        // Outputs start as nines, so a 9 in an expected result marks a size that compute_dims
        // leaves alone.
        op().tops = list(std::vector<Dims>(outputs, {9, 9, 9, 9, 9}));
        if (set) set(op());
    }
    NetStatus infer() { return class_->compute_dims(net(), kOp); }
    Dims out(uint32_t i = 0) {
        Dims d;
        std::copy_n(at<TovN_Blob_Stru>(net(), listAt(net(), op().tops, i))->dims, 5, d.begin());
        return d;
    }
    Dims inferred() {
        EXPECT_EQ(infer(), NetStatus::ok);
        return out();
    }
    Op& op() { return *at<Op>(net(), kOp); }
    TovN_Net_Stru* net() { return reinterpret_cast<TovN_Net_Stru*>(buffer_.data()); }
    // Counted in bytes from the net. The record has to end before byte 1024, where the lists
    // begin.
    static constexpr uint32_t kOp = 200;

  private:
    // Lays down the array of offsets, then the tensors, and moves end_ past both, so that the
    // outputs' list lands behind the inputs'.
    TovN_List list(const std::vector<Dims>& all) {
        const uint32_t array = end_;
        // Rounds the 4-byte offsets up to whole steps of 8 bytes, so that the tensors stay
        // aligned: three offsets need 12 bytes and get 16.
        end_ += 8 * (static_cast<uint32_t>(all.size()) / 2 + 1);
        for (size_t i = 0; i < all.size(); ++i) {
            std::copy(all[i].begin(), all[i].end(), at<TovN_Blob_Stru>(net(), end_)->dims);
            at<uint32_t>(net(), array)[i] = end_;
            end_ += sizeof(TovN_Blob_Stru);
        }
        const auto count = static_cast<uint32_t>(all.size());
        // A list of one holds the tensor's own offset, a longer one the offset of its array.
        return {count == 1 ? at<uint32_t>(net(), array)[0] : array, count};
    }

    // These 8192 zeroed bytes hold the net, the operator, the lists and the tensors. The 64-bit
    // elements give them their alignment.
    std::vector<uint64_t> buffer_ = std::vector<uint64_t>(1024);
    uint32_t end_ = 1024;
    const TovN_Op_Stru_VTable* class_ = nullptr;
};

TEST(Shapes, ConvolutionsResolveTheirPads) {
    // The pads of 5 are there to be replaced: types 1 and 2 must work out their own, and type 0
    // must use these.
    const auto conv = [](uint32_t padType, int side, uint32_t kernel, uint32_t stride) {
        return Sized<ConvOp>(2, {{2, 3, side, side, 1}}, [=](ConvOp& op) {
            op.num_output = 8, op.pad_type = padType, op.pad_left = op.pad_top = 5;
            op.kernel_h = op.kernel_w = kernel, op.stride_h = op.stride_w = stride;
        });
    };
    auto even = conv(1, 320, 3, 2), odd = conv(1, 7, 3, 2), none = conv(2, 7, 3, 1),
         stored = conv(0, 7, 3, 1);
    // Type 1 divides by the stride and rounds up. For 320 that is 160, and (160 - 1) * 2 + 3 - 320
    // leaves a single row to pad, which goes to the bottom.
    EXPECT_THAT(even.inferred(), ElementsAre(2, 8, 160, 160, 9));
    EXPECT_EQ(even.op().pad_top, 0);
    EXPECT_EQ(even.op().pad_bottom, 1);
    // 7 / 2 rounds up to 4, and the (4 - 1) * 2 + 3 - 7 = 2 rows of padding are split evenly.
    EXPECT_THAT(odd.inferred(), ElementsAre(2, 8, 4, 4, 9));
    EXPECT_EQ(odd.op().pad_top, 1);
    EXPECT_THAT(none.inferred(), ElementsAre(2, 8, 5, 5, 9));
    EXPECT_EQ(none.op().pad_left, 0);
    // Only the left and top pads were set, so each side comes to 7 + 5 - 3 + 1 = 10.
    EXPECT_THAT(stored.inferred(), ElementsAre(2, 8, 10, 10, 9));
    EXPECT_EQ(conv(4, 7, 3, 1).infer(), NetStatus::invalid);
    // The kernel is larger than the padded picture. That is an impossible size, not an invalid
    // record as with the unknown pad type.
    EXPECT_EQ(conv(0, 7, 1u << 20, 1).infer(), NetStatus::badShape);

    Sized<DeConvOp> spread(21, {{1, 16, 160, 160, 1}}, [](DeConvOp& op) {
        op.num_output = 2, op.kernel_h = op.kernel_w = op.stride_h = op.stride_w = 2, op.output_pad[0] = 1;
    });
    // (160 - 1) * 2 + 2 makes 320, and the first output pad adds its one row to the height alone.
    EXPECT_THAT(spread.inferred(), ElementsAre(1, 2, 321, 320, 9));
}

TEST(Shapes, PoolingRoundsByItsRule) {
    struct Case {
        uint32_t rule, ceil;
        int32_t pad, out;
    };
    // With 5 elements, a kernel of 2 and a stride of 2, (5 - 2) / 2 = 1.5 steps. Rule 0 rounds up
    // to 3 windows although ceil_mode is 0; rule 2 does so only with ceil_mode. With a pad of 1,
    // rounding up would give 4, but the last window would start at 6, beyond the input and its
    // first pad, so 3 remain.
    for (const Case& c : {Case{0, 0, 1, 3}, {0, 0, 0, 3}, {2, 0, 0, 2}, {2, 1, 0, 3}, {1, 0, 0, 2}}) {
        Sized<PoolingOp> pool(3, {{1, 4, 5, 5, 1}}, [&](PoolingOp& op) {
            op.size_rule = c.rule, op.ceil_mode = c.ceil;
            op.kernel_h = op.kernel_w = op.stride_h = op.stride_w = 2;
            op.pad_top = op.pad_bottom = op.pad_left = op.pad_right = c.pad;
        });
        EXPECT_THAT(pool.inferred(), ElementsAre(1, 4, c.out, c.out, 9)) << c.rule << c.ceil << c.pad;
        // Three windows of two cover six elements where the input has five, so each axis gets one
        // element of padding at its far end.
        if (c.ceil) {
            int32_t pads[8];
            TovN_GetPoolingPads(pool.net(), pool.kOp, pads, pads + 1, pads + 2, pads + 3, pads + 4, pads + 5,
                                pads + 6, pads + 7);
            EXPECT_THAT(pads, ElementsAre(0, 1, 0, 1, 0, 0, 0, 0));
        }
    }
    // Global pooling stores the input's size as its kernel, here 6 columns, and gives both outputs
    // their sizes.
    Sized<PoolingOp> global(
        3, {{1, 4, 5, 6, 1}}, [](PoolingOp& op) { op.global_pooling = 1; }, 2);
    EXPECT_THAT(global.inferred(), ElementsAre(1, 4, 1, 1, 9));
    EXPECT_EQ(global.op().kernel_w, 6u);
    EXPECT_THAT(global.out(1), ElementsAre(1, 4, 1, 1, 9));
}

TEST(Shapes, ReshapeFillsInWhatIsOpen) {
    const auto reshape = [](uint32_t order, int32_t depth) {
        return Sized<ReshapeOp>(10, {{1, 12, 2, 2, 1}}, [=](ReshapeOp& op) {
            // The 0 becomes the input's 1, and the -1 is 48 elements / (1 * 4 * 1) = 12. A depth
            // of 3 is multiplied into the channels, 12 * 3 = 36, unless the order has a place of
            // its own for it.
            const int32_t shape[] = {0, -1, 4, 1};
            std::memcpy(op.shape, shape, sizeof shape);
            op.reorder = order, op.shape_d = depth;
        });
    };
    EXPECT_THAT(reshape(0, 1).inferred(), ElementsAre(1, 12, 4, 1, 9));
    EXPECT_THAT(reshape(0, 3).inferred(), ElementsAre(1, 36, 4, 1, 9));
    EXPECT_THAT(reshape(TOVN_LAYOUT_NCDHW, 3).inferred(), ElementsAre(1, 12, 4, 1, 3));
}

TEST(Shapes, SlicesByPointsOrEvenly) {
    const auto slice = [](int32_t first, int32_t second, uint32_t axis = 1, int32_t depth = 1) {
        return Sized<SliceOp>(
            17, {{2, 10, 4, 5, depth}},
            [=](SliceOp& op) {
                op.axis = axis, op.num_slices = 3, op.slice_points[0] = first, op.slice_points[1] = second;
            },
            3);
    };
    const auto channels = [](Sized<SliceOp> s) {
        EXPECT_EQ(s.infer(), NetStatus::ok);
        // outer is the product of the sizes before the axis, here 2, and inner that of those
        // behind it, 4 * 5 = 20.
        return std::vector<int32_t>{s.out(0)[1], s.out(1)[1], s.out(2)[1], s.op().outer, s.op().inner};
    };
    EXPECT_THAT(channels(slice(2, 5)), ElementsAre(2, 3, 5, 2, 20));
    // Without points each part gets 10 / 3 = 3 channels, and the tenth belongs to none of them.
    EXPECT_THAT(channels(slice(0, 0)), ElementsAre(3, 3, 3, 2, 20));
    EXPECT_EQ(slice(0, 0, 0, 3).infer(), NetStatus::unsupported);
    EXPECT_EQ(slice(0, 0, 9).infer(), NetStatus::invalid);
}

// Returns a copy of the sizes, because the buffer that they lie in goes away with the temporary
// Sized.
template <class Op>
Dims sizeOf(uint32_t type, const std::vector<Dims>& inputs, const std::function<void(Op&)>& set = {}) {
    return Sized<Op>(type, inputs, set).inferred();
}

TEST(Shapes, FollowFromInputsAndRecords) {
    const Dims in{1, 8, 4, 6, 1};
    EXPECT_THAT(sizeOf<ConcatOp>(9, {in, in}), ElementsAre(1, 16, 4, 6, 1));
    EXPECT_THAT(sizeOf<EltwiseOp>(15, {in, {1, 8, 1, 1, 1}}), ElementsAreArray(in));
    EXPECT_THAT(sizeOf<FlattenOp>(8, {in}), ElementsAre(1, 192, 1, 1, 9));
    // No callback sets the order here, so this also pins the one that ctor stores: channels go
    // last.
    EXPECT_THAT(sizeOf<PermuteOp>(7, {in}), ElementsAre(1, 4, 6, 8, 9));
    EXPECT_THAT(sizeOf<DropoutOp>(14, {in}), ElementsAre(1, 8, 4, 6, 9));
    EXPECT_THAT(sizeOf<ReLUOp>(4, {in}), ElementsAreArray(in));
    EXPECT_THAT(sizeOf<MergeOp>(12, {in}), ElementsAre(9, 9, 9, 9, 9));
    EXPECT_THAT(sizeOf<MatMulOp>(102, {in, {1, 8, 6, 3, 1}}), ElementsAre(1, 8, 4, 3, 9));
    // The 480 rows are 320 of brightness and 160 of colour, so the picture has two thirds of them.
    EXPECT_THAT(sizeOf<NV21ToRGBOp>(38, {{1, 1, 480, 640, 1}}), ElementsAre(1, 3, 320, 640, 9));
    EXPECT_THAT(sizeOf<DepthToSpaceOp>(28, {in}, [](DepthToSpaceOp& op) { op.block_size = 2; }),
                ElementsAre(1, 2, 8, 12, 9));
    EXPECT_THAT(sizeOf<TransposeOp>(27, {in},
                                    [](TransposeOp& op) { op.perm[1] = 2, op.perm[2] = 3, op.perm[3] = 1; }),
                ElementsAre(1, 4, 6, 8, 9));
    // From 1 up to, but not including, 10 in steps of 3 there are the columns 1, 4 and 7.
    EXPECT_THAT(sizeOf<StrideSliceOp>(61, {{1, 1, 1, 10, 1}},
                                      [](StrideSliceOp& op) {
                                          op.axes[0] = 3, op.begin[3] = 1, op.end[3] = 10, op.strides[3] = 3;
                                      }),
                ElementsAre(1, 1, 1, 3, 1));
    // Height and width come from the second input, while batch and channels stay those of the
    // first.
    EXPECT_THAT(sizeOf<CropOp>(69, {in, {1, 2, 3, 4, 1}}), ElementsAre(1, 8, 3, 4, 9));
    EXPECT_THAT(sizeOf<ReductionOp>(36, {in}, [](ReductionOp& op) { op.reduce_c = 1; }),
                ElementsAre(1, 1, 4, 6, 1));
}

TEST(Shapes, NearestResizeStoresItsScaleAndKeepsItsSize) {
    // The scale is input over output: 4 / 0.3 = 13.3 gives 13 rows, and the scale that fits them
    // exactly is 4 / 13. With aligned corners it is (10 - 1) / (20 - 1).
    const struct {
        uint32_t corners;
        int32_t in;
        float scale;
        int32_t out;
        float sampling;
    } cases[] = {{1, 10, 0.5f, 20, 9.0f / 19}, {0, 10, 0.5f, 20, 0.5f}, {0, 4, 0.3f, 13, 4.0f / 13}};
    for (const auto& c : cases) {
        Sized<ResizeNearestOp> resize(33, {{1, 1, c.in, c.in, 1}}, [&](ResizeNearestOp& op) {
            op.align_corners = c.corners, op.scale_h = op.scale_w = c.scale;
        });
        // Inference overwrites the scale that it reads. Taking 9 / 19 for a fresh scale would turn
        // 10 rows into 21 on the second run, so the size has to hold over repeated calls.
        for (int run = 0; run < 3; ++run) {
            EXPECT_EQ(resize.inferred()[2], c.out);
            EXPECT_EQ(resize.op().scale_h, c.sampling);
        }
    }
}

TEST(Shapes, RefuseWhatCannotBe) {
    const Dims in{1, 8, 7, 6, 1};
    EXPECT_EQ((Sized<ReLUOp>(4, {in, in})).infer(), NetStatus::badShape);
    EXPECT_EQ((Sized<SigmoidOp>(11, {in, in})).infer(), NetStatus::ok);  // left alone
    EXPECT_EQ((Sized<EltwiseOp>(15, {in, {2, 8, 7, 6, 1}})).infer(), NetStatus::badShape);
    // Seven rows can't be cut into blocks of two.
    EXPECT_EQ((Sized<SpaceToDepthOp>(29, {in}, [](SpaceToDepthOp& op) { op.block_size = 2; })).infer(),
              NetStatus::invalid);
    for (const int32_t axis : {7, 1}) {  // none, and one that comes twice
        EXPECT_EQ((Sized<PermuteOp>(7, {in}, [=](PermuteOp& op) { op.order[0] = axis; })).infer(),
                  NetStatus::invalid);
        const auto transpose = [=](TransposeOp& op) {
            op.perm[0] = axis, op.perm[1] = 2, op.perm[2] = 3, op.perm[3] = 1;
        };
        EXPECT_EQ((Sized<TransposeOp>(27, {in}, transpose)).infer(), NetStatus::invalid);
    }
    // Sizes that no tensor can have don't wrap into ones that it can.
    EXPECT_EQ(sizeOf<UpsampleOp>(19, {{1, 1, 1 << 20, 1, 1}}, [](UpsampleOp& op) { op.stride = 1 << 12; })[2],
              -1);
}

}  // namespace
}  // namespace tov::nn
