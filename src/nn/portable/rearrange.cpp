// Operators that move elements without computing new ones. The 8- and 16-bit classes of joining operators
// bring each input to the output's scale afterwards.
#include <algorithm>
#include <cstring>

#include "base/buf.h"
#include "nn/graph/activation.h"
#include "nn/graph/move.h"
#include "nn/graph/requant.h"
#include "nn/graph/scratch.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

// Rearranges tensors by describing source and target as views, each a data pointer with a size and
// a step per axis, and handing both to copy(). An operator mostly consists of choosing views: a
// range of an axis with part(), every n-th index with every(), or another order of axes with
// turned(). Joining operators share join(), which asks one function where an input goes and lets
// another adjust what has arrived, which is how the integer versions change scale. Operators on
// square blocks share forBlock(), which numbers the offsets in a block row by row.
constexpr int kReorderNhwc = 4;

/// Whether the class for `kNumbers` works on the tensor.
template <Numbers kNumbers>
bool accepts(const TovN_Blob_Stru* blob) {
    // Both integer types pass alike, as moving elements depends on their width and not on their
    // meaning.
    return kNumbers == kFloats ? holds<float>(blob) : holdsIntegers(blob);
}

/// The output gets the input's elements in their order.
template <class Op>
NetStatus reshapeAll(TovN_Net_Stru* net, const Op& op) {
    // Two views as arguments select nn::reshape() and not the operator of that name below.
    return reshape(view(bottom(net, op)), view(top(net, op)));
}

/// v = f(v) for the elements of a view.
template <class T, class F>
void change(const View& v, F f) {
    for (int n = 0; n < v.size[kAxisN]; ++n) {
        for (int c = 0; c < v.size[kAxisC]; ++c) {
            for (int y = 0; y < v.size[kAxisH]; ++y) {
                // The cast comes before the additions because steps count elements, not bytes.
                T* const row = reinterpret_cast<T*>(v.data) + n * v.step[kAxisN] + c * v.step[kAxisC] +
                               y * v.step[kAxisH];
                for (int x = 0; x < v.size[kAxisW]; ++x) row[x * v.step[kAxisW]] = f(row[x * v.step[kAxisW]]);
            }
        }
    }
}

/// Copies each input to the part of the output that place(view of the output, axis, first free index, input's
/// number, input's size) names.
template <class Op, class Place, class Done>
NetStatus join(TovN_Net_Stru* net, const Op& op, int axis, Place place, Done done) {
    const View out = view(top(net, op));
    int next = 0;
    for (uint32_t i = 0; i < op.bottoms.count; ++i) {
        const View in = view(bottom(net, op, i));
        // Needed although run() checks memory: it looks at the first input alone, and further ones
        // may carry sizes only.
        if (!in.data) return NetStatus::invalid;
        const int size = in.size[axis];
        const View part = place(out, axis, next, static_cast<int>(i), size);
        // `done` runs on the copy in the output, so the input keeps its own scale for others that
        // read it.
        NN_TRY(copy(in, part));
        NN_TRY(done(part, i));
        next += size;
    }
    return NetStatus::ok;
}

View oneAfterAnother(const View& out, int axis, int first, int, int size) {
    // Inputs of sizes 3 and 5 get the ranges [0, 3) and [3, 8).
    return out.part(axis, first, size);
}

NetStatus untouched(const View&, uint32_t) { return NetStatus::ok; }

/// Brings a part of the output from its input's scale to the output's.
template <class T, class Op>
auto rescaled(TovN_Net_Stru* net, const Op& op) {
    // Holds the record by reference, so the function returned must not outlive it; join() uses it
    // up within the operator's call.
    return [net, &op](const View& part, uint32_t i) {
        // The record has a fixed number of multipliers, and an input beyond them has none to be
        // scaled with.
        if (i >= std::size(op.multipliers)) return NetStatus::invalid;
        const int32_t zeroIn = zeroOf<T>(bottom(net, op, i)), zeroOut = top(net, op)->zero_point;
        // Each input has a multiplier of its own, while the shift is common to all. The input's
        // zero point goes off first, so that the multiplier acts on the distance from zero, and
        // requant() gets the output's to add.
        change<T>(part, [&](T q) { return requant<T>(q - zeroIn, op.multipliers[i], op.shift, zeroOut); });
        return NetStatus::ok;
    };
}

/// The elements at offset (i, j) of each block of a picture cut into square blocks.
View inBlocks(const View& v, int block, int i, int j) {
    // Keeps the divisions below from dividing by zero.
    if (block < 1) return {};
    // With block 2, offset (0, 1) of a 4 x 6 picture is rows 0 and 2 with columns 1, 3 and 5. Rows
    // and columns that don't fill a block are left out.
    return v.every(kAxisH, i, block, v.size[kAxisH] / block).every(kAxisW, j, block, v.size[kAxisW] / block);
}

/// f(i, j) for all offsets inside a block, while it succeeds.
template <class F>
NetStatus forBlock(int block, F f) {
    if (block < 1) return NetStatus::invalid;
    for (int i = 0; i < block; ++i) {
        // The first failure ends both loops; blocks copied until then stay in the output.
        for (int j = 0; j < block; ++j) NN_TRY(f(i, j));
    }
    return NetStatus::ok;
}

/// Crops a picture whose luma is followed by rows of chroma pairs, all in one tensor.
NetStatus cropSemiPlanar(const CropOp& op, const View& in, const View& out) {
    // Chroma has half as many rows and its columns come in pairs, so an odd crop has no exact
    // counterpart there. Two channels are needed because the chroma lies in the second.
    if (op.crop_h % 2 != 0 || op.crop_w % 2 != 0 || in.size[kAxisC] < 2 || out.size[kAxisC] < 2) {
        return NetStatus::invalid;
    }
    const int h = out.size[kAxisH], w = out.size[kAxisW];
    if (op.crop_h != h || op.crop_w != w) return NetStatus::badShape;
    const View luma = in.part(kAxisC, 0, 1);
    // Chroma fills the upper half of its channel's rows at full width, since a pair takes two
    // columns.
    const View chroma = in.part(kAxisC, 1, 1).part(kAxisH, 0, in.size[kAxisH] / 2);
    NN_TRY(copy(luma.part(kAxisH, op.offset_y, h).part(kAxisW, op.offset_x, w), out.part(kAxisC, 0, 1)));
    // Halving and doubling offset_x makes it even, or the crop would start in the middle of a pair
    // and swap its halves. Offsets y 6 and x 5 with 8 rows take chroma rows 3 to 6 from column 4
    // on.
    return copy(chroma.part(kAxisH, op.offset_y / 2, h / 2).part(kAxisW, op.offset_x / 2 * 2, w),
                out.part(kAxisC, 1, 1).part(kAxisH, 0, h / 2));
}

}  // namespace

template <Numbers kNumbers>
NetStatus crop(TovN_Net_Stru* net, CropOp& op) {
    const TovN_Blob_Stru* const blob = bottom(net, op);
    if (!accepts<kNumbers>(blob)) return NetStatus::invalid;
    const View in = view(blob), out = view(top(net, op));
    // One function serves both layouts, as pairs move whole and their inner order doesn't matter.
    if (blob->layout == TOVN_LAYOUT_NV21 || blob->layout == TOVN_LAYOUT_NV12)
        return cropSemiPlanar(op, in, out);
    if (blob->layout != TOVN_LAYOUT_NCHW) return NetStatus::invalid;
    // Sizes come from the output. If it has fewer channels than the input, the first ones are
    // taken.
    return copy(in.part(kAxisC, 0, out.size[kAxisC])
                    .part(kAxisH, op.offset_y, out.size[kAxisH])
                    .part(kAxisW, op.offset_x, out.size[kAxisW]),
                out);
}

/// Dropout, Flatten and Squeeze: nothing moves.
template <Numbers kNumbers, class Op>
NetStatus passOn(TovN_Net_Stru* net, Op& op) {
    return accepts<kNumbers>(bottom(net, op)) ? reshapeAll(net, op) : kSkipped;
}

template <Numbers kNumbers>
NetStatus reshape(TovN_Net_Stru* net, ReshapeOp& op) {
    const TovN_Blob_Stru* const blob = bottom(net, op);
    if (!accepts<kNumbers>(blob)) return kSkipped;
    // With any other value the elements keep their order in memory.
    if (op.reorder != kReorderNhwc) return reshapeAll(net, op);

    // Reads and writes with channels running fastest, as if both tensors were stored that way.
    // Channels {1, 2, 3} and {4, 5, 6} of a 1 x 3 picture are read as 1, 4, 2, 5, 3, 6; an output
    // of 3 channels, 2 rows and 1 column then has 1, 4, 2 in its first row and 5, 3, 6 in its
    // second.
    constexpr std::array<int, kAxes> kChannelsLast{kAxisN, kAxisH, kAxisW, kAxisC, kAxisD};
    View in = view(blob);
    const View out = view(top(net, op));
    Buf<uint8_t> original;
    // In place, a write could destroy an element that is still to be read, because the new order
    // isn't the one in memory. So the input is read from a copy.
    if (in.data == out.data) {
        const int64_t bytes = in.count() * in.elementBytes;
        original = Buf<uint8_t>::alloc(bytes, scratch(net));
        if (!original) return NetStatus::noMemory;
        // One run of bytes holds the whole input only because operators see dense tensors.
        std::copy_n(in.data, bytes, original.data());
        // Sizes and steps stay valid for the copy. `original` must live until the reshape below is
        // done.
        in.data = original.data();
    }
    return nn::reshape(in.turned(kChannelsLast), out.turned(kChannelsLast));
}

template <Numbers kNumbers>
NetStatus permute(TovN_Net_Stru* net, PermuteOp& op) {
    if (!accepts<kNumbers>(bottom(net, op))) return kSkipped;
    std::array<int, kAxes> order{};
    std::copy_n(op.order, 4, order.begin());
    // The record orders four axes; depth stays last.
    order[kAxisD] = kAxisD;
    // Axis k of the output is axis order[k] of the input: order 0, 2, 3, 1 makes sizes 1, 3, 4, 5
    // into 1, 4, 5, 3.
    return copy(view(bottom(net, op)).turned(order), view(top(net, op)));
}

NetStatus transpose(TovN_Net_Stru* net, TransposeOp& op) {
    if (op.perm[4] != 0) {
        return refuse("Unsupported perm for 5 dimention Transpose op.", NetStatus::invalid);
    }
    const std::array<int, kAxes> order{op.perm[0], op.perm[1], op.perm[2], op.perm[3], kAxisD};
    return copy(view(bottom(net, op)).turned(order), view(top(net, op)));
}

template <Numbers kNumbers>
NetStatus slice(TovN_Net_Stru* net, SliceOp& op) {
    if (!accepts<kNumbers>(bottom(net, op))) return kSkipped;
    const int axis = static_cast<int>(op.axis);
    // The axis is checked because it indexes the views' sizes. The record's own sizes only limit
    // how many outputs there may be; the cuts follow the outputs' shapes.
    if (axis < 0 || axis >= kAxes || op.tops.count > std::size(op.sizes)) return NetStatus::invalid;
    const View in = view(bottom(net, op));
    int next = 0;
    for (uint32_t i = 0; i < op.tops.count; ++i) {
        const View out = view(top(net, op, i));
        // Outputs of sizes 2 and 3 get [0, 2) and [2, 5) of the input.
        NN_TRY(copy(in.part(axis, next, out.size[axis]), out));
        next += out.size[axis];
    }
    return NetStatus::ok;
}

NetStatus strideSlice(TovN_Net_Stru* net, StrideSliceOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    View in = view(bottom(net, op));
    const View out = view(top(net, op));
    // The end of a slice isn't asked for, as the output's size implies it: begin 1, stride 2 and
    // size 3 take 1, 3 and 5.
    for (int axis = 0; axis < kAxes; ++axis) {
        in = in.every(axis, op.begin[axis], op.strides[axis], out.size[axis]);
    }
    return copy(in, out);
}

NetStatus concat(TovN_Net_Stru* net, ConcatOp& op) {
    if (!holds<float>(top(net, op))) return kSkipped;
    // Depth can be joined along only if the first input has any, that is, a size other than 1.
    const uint32_t axes = bottom(net, op)->dims[kAxisD] == 1 ? 4 : 5;
    if (op.axis >= axes) return refuse("Error: invalid concat_axis", NetStatus::unsupported);
    NN_TRY(join(net, op, static_cast<int>(op.axis), oneAfterAnother, untouched));
    // The record's activation is applied once to the whole output, so it has to wait until all
    // inputs are in.
    return activate(net, op, tensor<float>(top(net, op)));
}

NetStatus concatQuant(TovN_Net_Stru* net, ConcatOp& op) {
    return forIntegers(bottom(net, op), top(net, op), NetStatus::invalid, [&](auto element) {
        using T = decltype(element);
        // Joining along images or depth is not supported for integers.
        if (op.axis < kAxisC || op.axis > kAxisW) return NetStatus::unsupported;
        return join(net, op, static_cast<int>(op.axis), oneAfterAnother, rescaled<T>(net, op));
    });
}

/// The inputs' planes or rows alternate.
template <class Done>
NetStatus interleave(TovN_Net_Stru* net, ShuffChannelConcatOp& op, Done done) {
    if (op.concat_axis > kAxisH) return refuse("Error: invalid concat_axis", NetStatus::unsupported);
    const int inputs = static_cast<int>(op.bottoms.count);
    const auto place = [inputs](const View& out, int axis, int, int i, int size) {
        // The position follows from the input's number, not from the first free index: of two
        // inputs with 3 channels each, the first gets 0, 2, 4 and the second 1, 3, 5. The inputs
        // need equal sizes along the axis to fill it evenly.
        return out.every(axis, i, inputs, size);
    };
    return join(net, op, static_cast<int>(op.concat_axis), place, done);
}

NetStatus shuffChannelConcat(TovN_Net_Stru* net, ShuffChannelConcatOp& op) {
    return holds<float>(top(net, op)) ? interleave(net, op, untouched) : kSkipped;
}

NetStatus shuffChannelConcatQuant(TovN_Net_Stru* net, ShuffChannelConcatOp& op) {
    // The output goes first, so that its type decides whether to skip, as in the float version.
    return forIntegers(top(net, op), bottom(net, op), kSkipped, [&](auto element) {
        return interleave(net, op, rescaled<decltype(element)>(net, op));
    });
}

NetStatus merge(TovN_Net_Stru* net, MergeOp& op) {
    // Nobody infers the output's shape, so all that counts is the number of its elements.
    View rest = view(top(net, op));
    if (!holdsIntegers(top(net, op))) return kSkipped;
    int64_t room = rest.count();
    for (uint32_t i = 0; i < op.bottoms.count; ++i) {
        // Of each input only the first image is taken.
        const View in = view(bottom(net, op, i)).part(kAxisN, 0, 1);
        const int64_t count = in.count();
        // The room is checked before each copy, so no input is written past the output's end.
        // Those before it have already been written.
        if (!in.data || in.elementBytes != rest.elementBytes || count > room) return NetStatus::badShape;
        std::copy_n(in.data, count * in.elementBytes, rest.data);
        // `data` moves in bytes but `room` shrinks in elements. With room for 10, inputs of 4 and
        // 5 leave the last one untouched.
        rest.data += count * in.elementBytes;
        room -= count;
    }
    return NetStatus::ok;
}

NetStatus constExpand(TovN_Net_Stru* net, ConstExpandOp& op) {
    if (!holds<float>(bottom(net, op))) return refuse("type error.", NetStatus::invalid);
    if (op.axis != kAxisC) return refuse("Unsupported axis in ConstExpand.", NetStatus::unsupported);
    const View in = view(bottom(net, op)), out = view(top(net, op));
    uint32_t value;
    // Passes on the bits as they are, since fill() is given a pattern and a cast could convert the
    // number.
    std::memcpy(&value, &op.value, sizeof value);
    NN_TRY(copy(in, out.part(kAxisC, 0, in.size[kAxisC])));
    // The new channels follow directly behind those of the input.
    return fill(out.part(kAxisC, in.size[kAxisC], op.count), value);
}

NetStatus tile(TovN_Net_Stru* net, TileOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    View in = view(bottom(net, op));
    const View out = view(top(net, op));
    View done = out;
    for (int axis = 0; axis < kAxes; ++axis) {
        // The smaller size crops the input where the output is shorter. The output's shape alone
        // says how often to repeat; the record isn't read.
        const int size = std::min(in.size[axis], out.size[axis]);
        in = in.part(axis, 0, size);
        done = done.part(axis, 0, size);
    }
    NN_TRY(copy(in, done));
    // Then along one axis after the other, what is there already is repeated.
    for (int axis = 0; axis < kAxes; ++axis) {
        // Starts where `done` does but reaches to the output's end along this axis, so source and
        // target of the copies are parts of one view.
        View whole = done;
        whole.size[axis] = out.size[axis];
        const int size = done.size[axis];
        // An empty axis would never advance `at`, hence the test of `size`.
        for (int at = size; size > 0 && at < out.size[axis]; at += size) {
            // The last copy may be cut short: size 2 in an output of 5 is copied whole to 2, then
            // one element to 4. Source and target never overlap, as `part` is at most `size` and
            // `at` at least that.
            const int part = std::min(size, out.size[axis] - at);
            NN_TRY(copy(whole.part(axis, 0, part), whole.part(axis, at, part)));
        }
        // The next axis repeats the block as widened here, so the corners get filled too.
        done = whole;
    }
    return NetStatus::ok;
}

/// Deals the channels of `groups` groups out in turn.
NetStatus dealChannels(const View& in, const View& out, int groups, int perGroup) {
    for (int g = 0; g < groups; ++g) {
        // With 2 groups of 3, channels 0, 1, 2 go to 0, 2, 4 and channels 3, 4, 5 to 1, 3, 5, so
        // the output reads 0, 3, 1, 4, 2, 5.
        NN_TRY(copy(in.part(kAxisC, g * perGroup, perGroup), out.every(kAxisC, g, groups, perGroup)));
    }
    return NetStatus::ok;
}

/// Neighbouring channels as images of their own, without data if there aren't as many.
View sections(const View& v, int count, int64_t channels) {
    // Dividing the available channels avoids a product of `count` and `channels` that might
    // overflow.
    const bool fits =
        count > 0 && channels > 0 && channels <= int64_t{v.size[kAxisN]} * v.size[kAxisC] / count;
    if (!fits) return {};
    View cut = v;
    cut.size[kAxisN] = count;
    cut.size[kAxisC] = static_cast<int>(channels);
    // Sections follow each other without gaps, across images too, which relies on dense tensors.
    // Two sections of 6 channels start at channels 0 and 6.
    cut.step[kAxisN] = channels * v.step[kAxisC];
    return cut;
}

/// The record may have the channels in several sections, each of which is dealt out by itself.
NetStatus shuffChannel(TovN_Net_Stru* net, ShuffChannelOp& op) {
    if (!holds<float>(bottom(net, op))) return kSkipped;
    const View in = view(bottom(net, op)), out = view(top(net, op));
    // The upper limit makes sure that a group has at least one channel.
    if (op.group < 1 || op.group > static_cast<uint32_t>(in.size[kAxisC])) return NetStatus::invalid;
    const int groups = static_cast<int>(op.group);
    // 0 stands for a record without sections. The values found here are stored in it, and later
    // runs use them as they are.
    if (op.batches == 0) {
        op.channels_per_group = in.size[kAxisC] / groups;
        op.batches = 1;
    }
    // In 64 bits, so that sections() can compare a large product instead of a wrapped one.
    const int64_t section = int64_t{groups} * op.channels_per_group;
    return dealChannels(sections(in, op.batches, section), sections(out, op.batches, section), groups,
                        op.channels_per_group);
}

NetStatus shuffChannelQuant(TovN_Net_Stru* net, ShuffChannelOp& op) {
    if (!holdsIntegers(bottom(net, op))) return kSkipped;
    const View in = view(bottom(net, op)), out = view(top(net, op));
    if (op.group < 1 || op.group > static_cast<uint32_t>(in.size[kAxisC])) return NetStatus::invalid;
    const int groups = static_cast<int>(op.group);
    // Deals out the first image and works out the channels per group anew, without the record's
    // sections.
    return dealChannels(in.part(kAxisN, 0, 1), out.part(kAxisN, 0, 1), groups, in.size[kAxisC] / groups);
}

NetStatus depthToSpace(TovN_Net_Stru* net, DepthToSpaceOp& op) {
    if (!holds<float>(bottom(net, op)) || op.mode > 1) return NetStatus::invalid;
    const View in = view(bottom(net, op)), out = view(top(net, op));
    const int block = static_cast<int>(op.block_size), channels = out.size[kAxisC];
    return forBlock(block, [&](int i, int j) {
        const int k = i * block + j;
        // Mode 0 keeps the channels for one offset together, mode 1 spreads them. With block 2 and
        // 3 output channels, offset (1, 0) has k = 2 and takes channels 6, 7, 8 in mode 0 but 2,
        // 6, 10 in mode 1.
        return copy(op.mode == 0 ? in.part(kAxisC, k * channels, channels)
                                 : in.every(kAxisC, k, block * block, channels),
                    inBlocks(out, block, i, j));
    });
}

NetStatus spaceToDepth(TovN_Net_Stru* net, SpaceToDepthOp& op) {
    if (op.data_format != 0) {
        return refuse("Only NHWC data_format supported on CPU.", NetStatus::invalid);
    }
    const View in = view(bottom(net, op)), out = view(top(net, op));
    const int block = static_cast<int>(op.block_size);
    return forBlock(block, [&](int i, int j) {
        // Undoes mode 1 of depthToSpace(): channel c at offset k lands in channel c * block *
        // block + k.
        return copy(inBlocks(in, block, i, j),
                    out.every(kAxisC, i * block + j, block * block, in.size[kAxisC]));
    });
}

NetStatus batchToSpace(TovN_Net_Stru* net, BatchToSpaceOp& op) {
    if (!holds<float>(bottom(net, op))) return NetStatus::invalid;
    const View in = view(bottom(net, op)), out = view(top(net, op));
    const int block = static_cast<int>(op.block_size);
    return forBlock(block, [&](int i, int j) {
        // Images that differ only in k belong to one output image. With block 2, image 5 = 1 * 4 +
        // 1 fills offset (0, 1) of image 1.
        return copy(in.every(kAxisN, i * block + j, block * block, out.size[kAxisN]),
                    inBlocks(out, block, i, j));
    });
}

NetStatus spaceToBatch(TovN_Net_Stru* net, SpaceToBatchOp& op) {
    const View in = view(bottom(net, op)), out = view(top(net, op));
    const int block = static_cast<int>(op.block_size);
    return forBlock(block, [&](int i, int j) {
        // The reverse of batchToSpace(), with the same numbering of images; the two must change
        // together.
        return copy(inBlocks(in, block, i, j),
                    out.every(kAxisN, i * block + j, block * block, in.size[kAxisN]));
    });
}

template <Numbers kNumbers>
NetStatus makerBorder(TovN_Net_Stru* net, MakerBorderOp& op) {
    if (!accepts<kNumbers>(bottom(net, op)) || op.border_mode != 0) return NetStatus::invalid;
    const View in = view(bottom(net, op)), out = view(top(net, op));
    uint32_t value;
    std::memcpy(&value, &op.border_value, sizeof value);
    // Fills everything first and then lays the input over it; the other order would wipe out the
    // input. Bottom and right borders are what the output has left: 3 rows after a pad_top of 1
    // leave one of 5.
    NN_TRY(fill(out, value));
    // Borders on the axes of images and channels only lie behind the input.
    return copy(in, out.part(kAxisN, 0, in.size[kAxisN])
                        .part(kAxisC, 0, in.size[kAxisC])
                        .part(kAxisH, op.pad_top, in.size[kAxisH])
                        .part(kAxisW, op.pad_left, in.size[kAxisW]));
}

// The header only declares these templates, so other files can link only to instances made here. A
// new record type for passOn() needs a line below.
#define BOTH(function, Op)                                     \
    template NetStatus function<kFloats>(TovN_Net_Stru*, Op&); \
    template NetStatus function<kIntegers>(TovN_Net_Stru*, Op&);
BOTH(crop, CropOp)
BOTH(passOn, DropoutOp)
BOTH(passOn, FlattenOp)
BOTH(passOn, SqueezeOp)
BOTH(reshape, ReshapeOp)
BOTH(permute, PermuteOp)
BOTH(slice, SliceOp)
BOTH(makerBorder, MakerBorderOp)
#undef BOTH

}  // namespace tov::nn::portable
