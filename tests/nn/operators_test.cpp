// Small whole networks, an operator each, on every back end that has it. Each says by itself what it must
// give; fields of records have unlike numbers, so that none can stand in for another.
#include "nn/graph/activation.h"
#include "nn/opencl/blobs.h"
#include "support/nn/operator_case.h"
#include "vulkan/device.h"

namespace tov::nn::test {
namespace {

// Each OP row of the included list becomes one enumerator: its third argument with a k in front,
// its first as the value. The other arguments are dropped, so the cases below can name an operator
// by type alone.
enum Type : uint32_t {
#define OP(type, id, name, ...) k##name = type,
#include "nn/graph/op_classes.def"
#undef OP
};

// Wraps an expression over t and p in a lambda without captures, so an expression can't use a
// local variable unless it is a constant. The macro is variadic because commas inside braces, as
// in the Slice case, would otherwise split the argument. The void casts quiet warnings where t or
// p goes unused, and the return type turns comparisons into 1 or 0.
#define GIVES(...) [](const Tensors& t, const Place& p) -> double { return (void)t, (void)p, __VA_ARGS__; }

double relu(double v) { return std::max(v, 0.0); }

/// f(i) at a place between two numbers, from 0 to size - 1.
template <class F>
double between(double at, int size, F f) {
    // Places before the first or behind the last cell take the value of that border cell: -0.28
    // becomes 0. At size - 1 the rest is 0, and the min below keeps the second neighbour in range
    // all the same.
    at = std::clamp(at, 0.0, size - 1.0);
    const int first = static_cast<int>(at);
    const double rest = at - first;
    return (1 - rest) * f(first) + rest * f(std::min(first + 1, size - 1));
}

// The end is left out, and an empty range gives 0. The total is a double whatever f returns.
template <class F>
double sum(int from, int to, F f) {
    double total = 0;
    for (int i = from; i < to; ++i) total += f(i);
    return total;
}

// The extents are images, channels, rows, columns and depth. Channels, rows and columns differ, so
// an expected value read along the wrong axis doesn't fit by accident.
const Shape kPlanes{1, 3, 5, 6, 1}, kVolume{1, 3, 5, 6, 2};

// Operators that work cell by cell: each case gives back the shape it takes. Where a case has
// constants or a mean and scale, they go by channel.
void elements(Cases& cases) {
    cases.net<kReLU>("ReLU").takes({kPlanes}).gives({kPlanes}, GIVES(relu(t.a(p))));
    // The vector back end wants a PReLU for slopes.
    cases.net<kReLU>("ReLUWithSlope")
        .takes({kPlanes})
        .with([](auto& op) { op.negative_slope = 0.25f; })
        .gives({kPlanes}, GIVES(t.a(p) * (t.a(p) < 0 ? 0.25 : 1)))
        .butNotOn({kNeon});
    cases.net<kReLU6>("ReLU6").takes({kPlanes}).gives({kPlanes}, GIVES(std::clamp(t.a(p), 0.0, 6.0)));
    // The slope applies to negative cells only, and each of the three channels has its own.
    cases.net<kPrelu>("PReLU")
        .takes({kPlanes})
        .constants({vector(3)})
        .gives({kPlanes}, GIVES(t.a(p) * (t.a(p) < 0 ? t.k(0, p.c) : 1)));
    cases.net<kSigmoid>("Sigmoid").takes({kPlanes}).gives({kPlanes}, GIVES(1 / (1 + std::exp(-t.a(p)))));
    cases.net<kTanh>("Tanh").takes({kPlanes}).gives({kPlanes}, GIVES(std::tanh(t.a(p))));
    cases.net<kSoftPlus>("SoftPlus").takes({kPlanes}).gives({kPlanes}, GIVES(std::log(1 + std::exp(t.a(p)))));
    // The factor is 0 up to -3 and 1 from 3 on. Between them the curve bends: 1 gives 1 * 4 / 6.
    cases.net<kHardSwish>("HardSwish")
        .takes({kPlanes})
        .gives({kPlanes}, GIVES(t.a(p) * std::clamp(t.a(p) + 3, 0.0, 6.0) / 6));
    cases.net<kMath>("Exponential")
        .takes({kPlanes})
        .with([](auto& op) { op.operation = 0; })
        .gives({kPlanes}, GIVES(std::exp(t.a(p))));
    // The first constant is the upper limit and the second the lower one. The lower limit is
    // applied last, so it wins in a channel where the two cross.
    cases.net<kClamp>("Clamp")
        .takes({kPlanes})
        .constants({vector(3, 1), vector(3, 2)})
        .gives({kPlanes}, GIVES(std::max(std::min(t.a(p), t.k(0, p.c)), t.k(1, p.c))));
    // A curve of 16 bends for each channel, hence 48 = 3 * 16 numbers in both constants. Channel 2
    // uses entries 32 to 47. A bend adds its slope times the distance by which the cell has passed
    // its shift, and nothing before that.
    cases.net<kGman>("Gman")
        .takes({kPlanes})
        .constants({vector(48), vector(48, 9)})
        .gives({kPlanes}, GIVES(sum(0, 16, [&](int i) {
                   return t.k(0, 16 * p.c + i) * relu(t.a(p) - t.k(1, 16 * p.c + i));
               })));
    cases.net<kMul>("Mul")
        .takes({kPlanes})
        .constants({vector(3)})
        .gives({kPlanes}, GIVES(t.a(p) * t.k(0, p.c)));
    // The order is factor, offset, activation. With the activation ahead of the offset, a negative
    // offset could still bring out negative cells.
    cases.net<kScale>("Scale")
        .takes({kPlanes})
        .constants({vector(3), vector(3, 9)})
        .with([](auto& op) { op.activation = kRelu; })
        .gives({kPlanes}, GIVES(relu(t.a(p) * t.k(0, p.c) + t.k(1, p.c))));
    cases.net<kNormalize>("Normalize")
        .takes({kPlanes})
        .with([](auto& op) {
            // Means are 0.5, 1 and 1.5, and scales 2, 3 and 4. The mean goes off first: a 2 in
            // channel 1 gives (2 - 1) * 3 = 3.
            for (int i = 0; i < 3; ++i)
                op.mean[i] = 0.5f * static_cast<float>(i + 1), op.scale[i] = static_cast<float>(i + 2);
        })
        .gives({kPlanes}, GIVES((t.a(p) - 0.5 * (p.c + 1)) * (p.c + 2)));
    cases.net<kUnnormalize>("Unnormalize")
        .takes({kPlanes})
        .with([](auto& op) {
            // The same numbers as for Normalize, but here the factor comes first and the mean is
            // added: a 2 in channel 1 gives 2 * 3 + 1 = 7. Both multiply by the scale, so this
            // record doesn't undo the other one.
            for (int i = 0; i < 3; ++i)
                op.mean[i] = 0.5f * static_cast<float>(i + 1), op.scale[i] = static_cast<float>(i + 2);
        })
        .gives({kPlanes}, GIVES(t.a(p) * (p.c + 2) + 0.5 * (p.c + 1)));
    // Steps of a quarter, from -1 on.
    cases.net<kFakeQuant>("FakeQuant")
        .takes({kPlanes})
        .with([](auto& op) { op.num_bits = 4, op.min = -1, op.max = 2.75f; })
        .gives({kPlanes}, GIVES(std::clamp(t.a(p), -1.0, 2.75)));
    // At inference nothing is dropped or rescaled.
    cases.net<kDropout>("Dropout").takes({kPlanes}).gives({kPlanes}, GIVES(t.a(p))).butNotOn({kOpenCl});
}

// Operators with two or three inputs. Their order matters in most expectations, so swapped inputs
// show up.
void several(Cases& cases) {
    cases.net<kEltwise>("Greatest")
        .takes({kPlanes, kPlanes})
        .with([](auto& op) { op.operation = TOVN_ELTWISEMETHOD_MAX, op.activation = kRelu6; })
        .gives({kPlanes}, GIVES(std::clamp(std::max(t.a(p), t.b(p)), 0.0, 6.0)));
    // The second input is taken from the first, and the activation follows: 1 and 3 give 0, while
    // 3 and 1 give 2.
    cases.net<kEltwise>("Difference")
        .takes({kPlanes, kPlanes})
        .with([](auto& op) { op.operation = kEltwiseDifference, op.activation = kRelu; })
        .gives({kPlanes}, GIVES(relu(t.a(p) - t.b(p))))
        .butNotOn({kNeon});
    // The second input has one cell for each channel, which multiplies that channel's whole plane.
    cases.net<kEltwise>("ProductWithChannels")
        .takes({kPlanes, {1, 3, 1, 1, 1}})
        .with([](auto& op) { op.operation = TOVN_ELTWISEMETHOD_PROD; })
        .gives({kPlanes}, GIVES(t.a(p) * t.b(p.c, 0, 0)));
    // The first input holds one factor for each channel; it scales the second input, the third is
    // added, and the activation covers the whole sum.
    cases.net<kAxpy>("Axpy")
        .takes({{1, 3, 1, 1, 1}, kPlanes, kPlanes})
        .with([](auto& op) { op.activation = kRelu; })
        .gives({kPlanes}, GIVES(relu(t.a(p.c, 0, 0) * t.b(p) + t.in[2].at(0, p.c, p.y, p.x))));
    // Cells that are equal in both inputs pass through, and all others become 0. The comparison is
    // exact.
    cases.net<kEqualSelect>("EqualSelect")
        .takes({kPlanes, kPlanes})
        .gives({kPlanes}, GIVES(t.a(p) == t.b(p) ? t.a(p) : 0));
    // The channels of the second input follow the four of the first, so output channel 5 is its
    // channel 1. The activation acts on both parts.
    cases.net<kConcat>("Concat")
        .takes({{1, 4, 5, 6, 1}, {1, 3, 5, 6, 1}})
        .with([](auto& op) { op.activation = kRelu; })
        .gives({{1, 7, 5, 6, 1}}, GIVES(relu(p.c < 4 ? t.a(p) : t.b(p.c - 4, p.y, p.x))));
    // Axis 2 is the rows: 4 + 2 = 6, and output row 5 is row 1 of the second input.
    cases.net<kConcat>("ConcatRows")
        .takes({{1, 3, 4, 6, 1}, {1, 3, 2, 6, 1}})
        .with([](auto& op) { op.axis = 2; })
        .gives({{1, 3, 6, 6, 1}}, GIVES(p.y < 4 ? t.a(p) : t.b(p.c, p.y - 4, p.x)))
        .butNotOn({kVulkan});
    // Channels alternate between the inputs: output channel 3 is channel 1 of the second input, as
    // 3 % 2 = 1 and 3 / 2 = 1.
    cases.net<kShuffChannelConcat>("ShuffChannelConcat")
        .takes({kPlanes, kPlanes})
        .gives({{1, 6, 5, 6, 1}}, GIVES(t.in[static_cast<size_t>(p.c % 2)].at(0, p.c / 2, p.y, p.x)));
    // Each of the two channels is a product by itself, 3 x 4 by 4 x 5. The sum runs over the
    // shared extent of 4, the columns of the first and the rows of the second.
    cases.net<kMatMul>("MatMul")
        .takes({{1, 2, 3, 4, 1}, {1, 2, 4, 5, 1}})
        .gives({{1, 2, 3, 5, 1}},
               GIVES(sum(0, 4, [&](int i) { return t.a(p.c, p.y, i) * t.b(p.c, i, p.x); })));
    // Places count inside a channel.
    cases.net<kUnpooling>("Unpooling")
        .takes({{1, 2, 1, 2, 1}, {1, 2, 1, 2, 1}}, {{}, {1, 6, 4, 3}})
        .with([](auto& op) { op.stride_h = 3, op.stride_w = 2, op.pad_h = 1; })
        .gives({{1, 2, 2, 4, 1}},
               GIVES(sum(0, 2, [&](int i) { return 4 * p.y + p.x == t.b(p.c, 0, i) ? t.a(p.c, 0, i) : 0; })))
        .butNotOn({kOpenCl});
    // Coefficients change from cell to cell and with the guide; the last one of each output is an offset.
    cases.net<kBilateralSlice>("BilateralSlice")
        .takes({{1, 24, 2, 3, 1}, {1, 1, 3, 2, 1}, {1, 3, 3, 2, 1}},
               {{}, {0.1f, 0.3f, 0.4f, 0.6f, 0.7f, 0.9f}})
        .with([](auto& op) {
            // The 24 channels of the grid are 3 depth layers of 8. Those 8 are two outputs with
            // four coefficients each: three for the colours and one offset.
            op.has_offset = 1, op.batch = 1, op.grid_channels = 8;
            op.grid_h = 2, op.grid_w = 3, op.grid_depth = 3;
        })
        .gives({{1, 2, 3, 2, 1}}, GIVES(sum(0, 4, [&](int j) {
                   // Rows and columns map centre to centre onto the 2 x 3 grid. Output row 1 of 3
                   // lands on 1.5 * 2 / 3 - 0.5 = 0.5, halfway between both grid rows.
                   const double k = between((p.y + 0.5) * 2 / 3 - 0.5, 2, [&](int y) {
                       return between((p.x + 0.5) * 3 / 2 - 0.5, 3, [&](int x) {
                           // The guide picks the depth at the output's own pixel: 0.4 gives 0.4 *
                           // 3 - 0.5 = 0.7, so 0.3 of layer 0 and 0.7 of layer 1. A guide of 0.1
                           // falls before layer 0 and is held there.
                           return between(t.b(0, p.y, p.x) * 3 - 0.5, 3,
                                          [&](int z) { return t.a(8 * z + 4 * p.c + j, y, x); });
                       });
                   });
                   // The fourth coefficient is added as it is; the others multiply the picture's
                   // channels.
                   return j < 3 ? k * t.in[2].at(0, j, p.y, p.x) : k;
               })));
}

// Operators that move cells without computing anything. An expectation names the input cell that
// an output cell must come from, or the constant that ConstExpand and MakerBorder fill in.
void arranged(Cases& cases) {
    // Columns run fastest, then rows, then channels: output 37 is channel 1, row 3, column 2,
    // since 20 + 15 + 2 = 37.
    cases.net<kFlatten>("Flatten")
        .takes({{1, 3, 4, 5, 1}})
        .gives({{1, 60, 1, 1, 1}}, GIVES(t.a(p.c / 20, p.c / 5 % 4, p.c % 5)));
    // The 0 keeps the input's extent, and the -1 takes what is left over: 4 * 6 * 5 / (3 * 4) =
    // 10. Cells keep their order in memory, so the expectation reads the input by its flat index.
    cases.net<kReshape>("Reshape")
        .takes({{1, 4, 6, 5, 1}})
        .with([](auto& op) { op.shape[0] = 0, op.shape[1] = 3, op.shape[2] = -1, op.shape[3] = 4; })
        .gives({{1, 3, 10, 4, 1}}, GIVES(t.in[0].all[static_cast<size_t>((10 * p.c + p.y) * 4 + p.x)]));
    cases.net<kReshape>("ReshapeByPixels")
        .takes({{1, 4, 6, 5, 1}})
        .with([](auto& op) {
            op.shape[1] = 3, op.shape[2] = 10, op.shape[3] = 4, op.reorder = TOVN_LAYOUT_NHWC;
        })
        .gives({{1, 3, 10, 4, 1}}, GIVES([&] {
                   // Here both sides count with the channels running fastest. Output channel 2,
                   // row 1, column 1 is number (4 + 1) * 3 + 2 = 17, which in the input is channel
                   // 1 of pixel 4, that is row 0, column 4.
                   const int i = (4 * p.y + p.x) * 3 + p.c;
                   return t.a(i % 4, i / 4 / 5, i / 4 % 5);
               }()));
    // The single channel is dropped and the other axes move up: rows become channels, and columns
    // become rows.
    cases.net<kSqueeze>("Squeeze")
        .takes({{1, 1, 4, 5, 1}})
        .with([](auto& op) { op.shape[1] = 4, op.shape[2] = 5; })
        .gives({{1, 4, 5, 1, 1}}, GIVES(t.a(0, p.c, p.y)));
    // Without any setting the channels go behind the columns, so 3 x 4 x 5 becomes 4 x 5 x 3.
    cases.net<kPermute>("Permute")
        .takes({{1, 3, 4, 5, 1}})
        .gives({{1, 4, 5, 3, 1}}, GIVES(t.a(p.x, p.c, p.y)));
    // An entry of perm names the input axis that the output axis takes. With 3, 1, 2 the columns
    // come first, then channels and rows, so 3 x 4 x 5 becomes 5 x 3 x 4.
    cases.net<kTranspose>("Transpose")
        .takes({{1, 3, 4, 5, 1}})
        .with([](auto& op) { op.perm[1] = 3, op.perm[2] = 1, op.perm[3] = 2; })
        .gives({{1, 5, 3, 4, 1}}, GIVES(t.a(p.y, p.x, p.c)))
        .butNotOn({kNeon, kOpenCl});
    cases.net<kTranspose>("TransposePlanes")
        .takes({{1, 3, 4, 5, 1}})
        .with([](auto& op) { op.perm[1] = 1, op.perm[2] = 2, op.perm[3] = 4, op.perm[4] = 3; })
        .gives({{1, 3, 5, 4, 1}}, GIVES(t.a(p.c, p.x, p.y)))
        .butNotOn({kHost});
    // Two groups of three channels, as frameworks with the channels behind the pixels write it, and the
    // others.
    cases.net<kTranspose>("TransposeGroups")
        .takes({{1, 6, 4, 5, 1}})
        .with([](auto& op) {
            // The extents read the six channels as 2 groups of 3 behind the 4 x 5 pixels, and the
            // order swaps these last two axes. Output channels 0 to 5 then come from 0, 3, 1, 4,
            // 2, 5.
            op.perm[1] = 1, op.perm[2] = 2, op.perm[3] = 4, op.perm[4] = 3;
            op.extents[0] = 1, op.extents[1] = 4, op.extents[2] = 5, op.extents[3] = 2, op.extents[4] = 3;
        })
        .gives({{1, 6, 5, 4, 1}}, GIVES([&] {
                   // The pixels keep their running order although the output has 5 rows of 4. Row
                   // 2, column 1 is pixel 9, which is row 1, column 4 of the input.
                   const int place = 4 * p.y + p.x;
                   return t.a(p.c % 2 * 3 + p.c / 2, place / 5, place % 5);
               }()))
        .butNotOn({kHost, kOpenCl});
    cases.net<kTranspose>("TransposeGroupsOfPlanes")
        .takes({{1, 6, 4, 5, 1}})
        .with([](auto& op) {
            // The same grouping with the groups in front: axes 1 and 2 change places, and rows and
            // columns stay. The six mixed channels are expected along the last extent, where index
            // 3 comes from channel 4.
            op.perm[1] = 2, op.perm[2] = 1, op.perm[3] = 3, op.perm[4] = 4;
            op.extents[0] = 1, op.extents[1] = 2, op.extents[2] = 3, op.extents[3] = 4, op.extents[4] = 5;
        })
        .gives({{1, 1, 4, 5, 6}}, GIVES(t.a(p.d % 2 * 3 + p.d / 2, p.y, p.x)))
        .butNotOn({kHost, kOpenCl});
    cases.net<kSlice>("Slice")
        .takes({{1, 10, 3, 4, 1}})
        .with([](auto& op) {
            // Two points cut ten channels into three outputs, of 4, 2 and 4 channels. One function
            // serves all of them, and the output's number picks the first channel: 0, 4 or 6.
            op.axis = 1, op.num_slices = 3;
            op.slice_points[0] = 4, op.slice_points[1] = 6;
        })
        .gives({{1, 4, 3, 4, 1}, {1, 2, 3, 4, 1}, {1, 4, 3, 4, 1}},
               GIVES(t.a(p.c + std::array{0, 4, 6}[static_cast<size_t>(p.output)], p.y, p.x)));
    cases.net<kStrideSlice>("StrideSlice")
        .takes({{1, 7, 3, 10, 1}})
        .with([](auto& op) {
            // The list of axes may be in any order, while begin, end and strides are indexed by
            // the axis itself. Columns 1, 4 and 7 remain of 1 to 8, and channels 2, 4 and 6 of 2
            // to 6.
            op.axes[0] = 3, op.begin[3] = 1, op.end[3] = 9, op.strides[3] = 3;
            op.axes[1] = 1, op.begin[1] = 2, op.end[1] = 7, op.strides[1] = 2;
        })
        .gives({{1, 3, 3, 3, 1}}, GIVES(t.a(2 + 2 * p.c, p.y, 1 + 3 * p.x)));
    // Two groups of three are dealt out in turn, which gives the channels 0, 3, 1, 4, 2, 5.
    cases.net<kShuffChannel>("ShuffChannel")
        .takes({{1, 6, 3, 4, 1}})
        .with([](auto& op) { op.group = 2; })
        .gives({{1, 6, 3, 4, 1}}, GIVES(t.a(p.c % 2 * 3 + p.c / 2, p.y, p.x)));
    // Twelve channels form two sections of six, and each is shuffled by itself. Output channel 9
    // lies in the second section: 6 + 1 * 3 + 3 / 2 = 10.
    cases.net<kShuffChannel>("ShuffChannelInSections")
        .takes({{1, 12, 3, 4, 1}})
        .with([](auto& op) { op.group = op.batches = 2, op.channels_per_group = 3; })
        .gives({{1, 12, 3, 4, 1}}, GIVES(t.a(p.c / 6 * 6 + p.c % 2 * 3 + p.c % 6 / 2, p.y, p.x)))
        .butNotOn({kNeon});
    // The plane is laid down three times in rows and twice in columns, so row 5, column 6 repeats
    // row 1, column 2.
    cases.net<kTile>("Tile")
        .takes({{1, 3, 2, 4, 1}})
        .with([](auto& op) { op.repeats[0] = op.repeats[1] = 1, op.repeats[2] = 3, op.repeats[3] = 2; })
        .gives({{1, 3, 6, 8, 1}}, GIVES(t.a(p.c, p.y % 2, p.x % 4)))
        .butNotOn({kOpenCl});
    // The whole set of channels repeats, 0, 1, 2, 0, 1, 2 and so on, and not each channel three
    // times in a row.
    cases.net<kTile>("TileChannels")
        .takes({{1, 3, 2, 4, 1}})
        .with([](auto& op) { op.repeats[0] = op.repeats[2] = op.repeats[3] = 1, op.repeats[1] = 3; })
        .gives({{1, 9, 2, 4, 1}}, GIVES(t.a(p.c % 3, p.y, p.x)));
    // Two channels of 0.75 are put behind the three of the input.
    cases.net<kConstExpand>("ConstExpand")
        .takes({{1, 3, 2, 4, 1}})
        .with([](auto& op) { op.axis = 1, op.count = 2, op.value = 0.75f; })
        .gives({{1, 5, 2, 4, 1}}, GIVES(p.c < 3 ? t.a(p) : 0.75));
    // The place in a 2 x 2 block picks one of four sets of three channels. Output channel 1 at row
    // 3, column 2 comes from channel (2 + 0) * 3 + 1 = 7 at row 1, column 1.
    cases.net<kDepthToSpace>("DepthToSpace")
        .takes({{1, 12, 3, 4, 1}})
        .with([](auto& op) { op.block_size = 2; })
        .gives({{1, 3, 6, 8, 1}}, GIVES(t.a((p.y % 2 * 2 + p.x % 2) * 3 + p.c, p.y / 2, p.x / 2)));
    // Here the four cells of a block lie side by side for each input channel: output channel 7 is
    // channel 1 at the odd row and odd column. DepthToSpace above counts by sets of channels
    // instead, so the two records don't undo each other.
    cases.net<kSpaceToDepth>("SpaceToDepth")
        .takes({{1, 3, 4, 8, 1}})
        .with([](auto& op) { op.block_size = 2; })
        .gives({{1, 12, 2, 4, 1}}, GIVES(t.a(p.c / 4, 2 * p.y + p.c / 2 % 2, 2 * p.x + p.c % 2)));
    // Ends of OpenCL nets have one image.
    cases.net<kBatchToSpace>("BatchToSpace")
        .takes({{4, 3, 2, 3, 1}})
        .with([](auto& op) { op.block_size = 2; })
        .gives({{1, 3, 4, 6, 1}}, GIVES(t.in[0].at(p.y % 2 * 2 + p.x % 2, p.c, p.y / 2, p.x / 2)))
        .butNotOn({kOpenCl});
    // Each of the four images takes one place of every 2 x 2 block: image 2 has the odd rows and
    // even columns.
    cases.net<kSpaceToBatch>("SpaceToBatch")
        .takes({{1, 3, 4, 6, 1}})
        .with([](auto& op) { op.block_size = 2; })
        .gives({{4, 3, 2, 3, 1}}, GIVES(t.a(p.c, 2 * p.y + p.n / 2, 2 * p.x + p.n % 2)))
        .butNotOn({kOpenCl});
    cases.net<kMakerBorder>("MakerBorder")
        .takes({{1, 3, 4, 5, 1}})
        .with([](auto& op) {
            // Four unlike pads give 1 + 4 + 2 = 7 rows and 3 + 5 + 4 = 12 columns, so a mix-up of
            // sides moves the picture.
            op.border_value = 0.75f, op.pad_top = 1, op.pad_bottom = 2, op.pad_left = 3, op.pad_right = 4;
        })
        .gives({{1, 3, 7, 12, 1}},
               GIVES(p.y >= 1 && p.y < 5 && p.x >= 3 && p.x < 8 ? t.a(p.c, p.y - 1, p.x - 3) : 0.75));
    cases.net<kCrop>("Crop")
        .takes({{1, 3, 7, 9, 1}})
        .with([](auto& op) { op.offset_x = 1, op.offset_y = 2, op.crop_h = 3, op.crop_w = 4; })
        .gives({{1, 3, 3, 4, 1}}, GIVES(t.a(p.c, p.y + 2, p.x + 1)));
}

// Resizing, with several rules for finding the source of an output cell. The bilinear and nearest
// cases share one pair of sizes, 4 x 5 to 9 x 7, so that they differ by the rule alone.
void sampled(Cases& cases) {
    // The plain rule scales the index itself. Output row 8 falls at 8 * 4 / 9 = 3.56, behind the
    // last row, and takes row 3 unmixed.
    cases.net<kResizeBilinear>("ResizeBilinear")
        .takes({{1, 3, 4, 5, 1}})
        .with([](auto& op) { op.out_h = 9, op.out_w = 7; })
        .gives({{1, 3, 9, 7, 1}}, GIVES(between(p.y * 4 / 9.0, 4, [&](int y) {
                   return between(p.x * 5 / 7.0, 5, [&](int x) { return t.a(p.c, y, x); });
               })));
    // This rule maps the centres of cells: output row 4 falls at 4.5 * 4 / 9 - 0.5 = 1.5. Row 0
    // would fall at -0.28 and is held at row 0.
    cases.net<kResizeBilinear>("ResizeBilinearCentres")
        .takes({{1, 3, 4, 5, 1}})
        .with([](auto& op) { op.out_h = 9, op.out_w = 7, op.half_pixel_centers = 1; })
        .gives({{1, 3, 9, 7, 1}}, GIVES(between((p.y + 0.5) * 4 / 9 - 0.5, 4, [&](int y) {
                   return between((p.x + 0.5) * 5 / 7 - 0.5, 5, [&](int x) { return t.a(p.c, y, x); });
               })));
    // First and last cells of both sizes coincide, so the factors are 3 / 8 and 4 / 6, each extent
    // less one. Output row 8 is exactly row 3.
    cases.net<kResizeBilinear>("ResizeBilinearCorners")
        .takes({{1, 3, 4, 5, 1}})
        .with([](auto& op) { op.out_h = 9, op.out_w = 7, op.align_corners = 1; })
        .gives({{1, 3, 9, 7, 1}}, GIVES(between(p.y * 3 / 8.0, 4, [&](int y) {
                   return between(p.x * 4 / 6.0, 5, [&](int x) { return t.a(p.c, y, x); });
               })));
    // Whole-number division rounds down: output row 8 comes from 32 / 9 = 3, not from the nearer
    // row 4 that rounding would name.
    cases.net<kResizeNearest>("ResizeNearest")
        .takes({{1, 3, 4, 5, 1}})
        .with([](auto& op) { op.out_h = 9, op.out_w = 7; })
        .gives({{1, 3, 9, 7, 1}}, GIVES(t.a(p.c, p.y * 4 / 9, p.x * 5 / 7)));
    // The scale is a factor for the values and not for the size. The planes double anyway, and
    // each cell is halved.
    cases.net<kUpsample>("Upsample")
        .takes({{1, 3, 4, 5, 1}})
        .with([](auto& op) { op.scale = 0.5f; })
        .gives({{1, 3, 8, 10, 1}}, GIVES(t.a(p.c, p.y / 2, p.x / 2) / 2));
    // Each cell is repeated along rows, columns and depth without mixing.
    cases.net<kUpsample3d>("Upsample3d")
        .takes({kVolume})
        .with([](auto& op) { op.factor_d = op.factor_h = op.factor_w = 2; })
        .gives({{1, 3, 10, 12, 4}}, GIVES(t.a(p.c, p.y / 2, p.x / 2, p.d / 2)));
    // Three unlike factors, so that one used for the wrong axis gives another shape: 5 * 2, 6 * 3
    // and 2 * 4.
    cases.net<kUpsample3d>("Upsample3dUnlike")
        .takes({kVolume})
        .with([](auto& op) { op.factor_d = 4, op.factor_h = 2, op.factor_w = 3; })
        .gives({{1, 3, 10, 18, 8}}, GIVES(t.a(p.c, p.y / 2, p.x / 3, p.d / 4)))
        .butNotOn({kOpenCl});
}

/// The mean of what a window has inside its plane, or with all its cells.
double mean(const Tensors& t, int c, int y, int x, int height, int width, bool inside) {
    // The sum also visits cells beyond the plane, so these means need such cells to read as 0.
    const Shape& s = t.in[0].size;
    double total = 0;
    int count = 0;
    for (int v = y; v < y + height; ++v) {
        for (int u = x; u < x + width; ++u) {
            total += t.a(c, v, u);
            // With inside set, the divisor counts cells in the plane only; otherwise it is height
            // * width. A window wholly outside would then be divided by 0, so don't ask for one
            // with inside set.
            count += !inside || (v >= 0 && v < s[2] && u >= 0 && u < s[3]);
        }
    }
    return total / count;
}
// The window is cut to the plane first, so a pad can't win even where all cells are negative. A
// window wholly outside gives -1e30.
double greatest(const Tensors& t, int c, int y, int x, int height, int width) {
    const Shape& s = t.in[0].size;
    double most = -1e30;
    for (int v = std::max(y, 0); v < std::min(y + height, s[2]); ++v)
        for (int u = std::max(x, 0); u < std::min(x + width, s[3]); ++u) most = std::max(most, t.a(c, v, u));
    return most;
}

// Pooling and convolutions. The output shapes follow from kernel, stride, pads and rounding, so
// each case checks the size rule along with the values.
void windows(Cases& cases) {
    cases.net<kPooling>("MaxPooling")
        .takes({{1, 3, 7, 9, 1}})
        .with([](auto& op) {
            // Rows come to (7 + 1 - 2) / 2 + 1 = 4 and columns to 9 + 1 - 2 + 1 = 9. The first
            // window starts at row -1 and holds row 0 only.
            op.size_rule = 2, op.kernel_h = op.kernel_w = 2, op.stride_h = 2, op.pad_top = 1,
            op.pad_right = 1;
        })
        .gives({{1, 3, 4, 9, 1}}, GIVES(greatest(t, p.c, 2 * p.y - 1, p.x, 2, 2)));
    // Rounded up, with pads as they are: the last windows reach beyond the plane.
    cases.net<kPooling>("MaxPoolingBeyond")
        .takes({{1, 3, 8, 10, 1}}, {quarters(240, 1, -9, -1)})
        .with([](auto& op) {
            // Rounding up gives 4 rows and 5 columns, where rounding down would give 3 and 4. The
            // last window starts at row 6, column 8 and reaches one cell past both ends.
            op.size_rule = 2, op.ceil_mode = op.exact_pads = 1, op.kernel_h = op.kernel_w = 3;
            op.stride_h = op.stride_w = 2;
        })
        .gives({{1, 3, 4, 5, 1}}, GIVES(greatest(t, p.c, 2 * p.y, 2 * p.x, 3, 3)));
    cases.net<kPooling>("AveragePooling")
        .takes({{1, 3, 9, 17, 1}})
        .with([](auto& op) {
            // Windows lie side by side and cover 8 x 16 cells; the last row and column go into no
            // mean.
            op.size_rule = 2, op.pool_method = 1, op.kernel_h = op.stride_h = 4,
            op.kernel_w = op.stride_w = 8;
        })
        .gives({{1, 3, 2, 2, 1}}, GIVES(mean(t, p.c, 4 * p.y, 8 * p.x, 4, 8, false)));
    cases.net<kPooling>("AveragePoolingBeyond")
        .takes({{1, 3, 8, 10, 1}})
        .with([](auto& op) {
            // The divisor counts cells in the plane only: the window at row 6, column 8 has 2 x 2
            // of them and is divided by 4, not by 9.
            op.size_rule = 2, op.ceil_mode = op.exact_pads = op.pool_method = 1,
            op.kernel_h = op.kernel_w = 3;
            op.stride_h = op.stride_w = 2;
        })
        .gives({{1, 3, 4, 5, 1}}, GIVES(mean(t, p.c, 2 * p.y, 2 * p.x, 3, 3, true)));
    // The last windows lie in a pad that doesn't count.
    cases.net<kPooling>("AveragePoolingOfNothing")
        .takes({{1, 3, 4, 4, 1}})
        .with([](auto& op) {
            // The pad on the right makes a third window in each row, from column 4 on, while the
            // plane ends at column 3. The expected value is 0, not the result of a division by 0.
            op.size_rule = 2, op.ceil_mode = op.exact_pads = op.pool_method = op.pad_right = 1;
            op.kernel_h = op.kernel_w = op.stride_h = op.stride_w = 2;
        })
        .gives({{1, 3, 2, 3, 1}}, GIVES(p.x == 2 ? 0 : mean(t, p.c, 2 * p.y, 2 * p.x, 2, 2, false)));
    // One window that leaves the end of its plane out.
    cases.net<kPooling>("AveragePoolingOnce")
        .takes({{1, 3, 4, 4, 1}})
        .with([](auto& op) {
            // Rounding down, (4 - 3) / 2 + 1 = 1, leaves a single window over rows and columns 0
            // to 2.
            op.size_rule = 2, op.pool_method = 1, op.kernel_h = op.kernel_w = 3,
            op.stride_h = op.stride_w = 2;
        })
        .gives({{1, 3, 1, 1, 1}}, GIVES(mean(t, p.c, 0, 0, 3, 3, false)));
    cases.net<kPooling>("AveragePoolingWithPads")
        .takes({{1, 3, 7, 9, 1}})
        .with([](auto& op) {
            // Pads count in the divisor here: the corner window has 4 cells in the plane but is
            // divided by 9.
            op.pool_method = 1, op.kernel_h = op.kernel_w = 3, op.stride_h = op.stride_w = 2,
            op.pad_value = 10;
            op.pad_top = op.pad_left = op.pad_bottom = op.pad_right = 1;
        })
        .gives({{1, 3, 4, 5, 1}}, GIVES(mean(t, p.c, 2 * p.y - 1, 2 * p.x - 1, 3, 3, false)));
    // No kernel is given; the window is the whole plane of 6 x 7.
    cases.net<kPooling>("GlobalPooling")
        .takes({{1, 3, 6, 7, 1}})
        .with([](auto& op) { op.global_pooling = op.pool_method = 1; })
        .gives({{1, 3, 1, 1, 1}}, GIVES(mean(t, p.c, 0, 0, 6, 7, false)));
    cases.net<kPooling3D>("MaxPooling3D")
        .takes({{1, 2, 6, 7, 5}})
        .with([](auto& op) {
            // Kernel and stride differ from axis to axis. Depth gives (5 - 2) / 3 + 1 = 2, rows 6
            // - 3 + 1 = 4, and columns (7 - 4) / 2 + 1 = 2, rounded down.
            op.size_rule = 2, op.kernel_d = 2, op.kernel_h = 3, op.kernel_w = 4, op.stride_d = 3,
            op.stride_h = 1;
            op.stride_w = 2;
        })
        .gives({{1, 2, 4, 2, 2}}, GIVES([&] {
                   // There are no pads, so the windows stay inside the volume and need no cutting.
                   double most = -1e30;
                   for (int d = 0; d < 2; ++d)
                       for (int y = 0; y < 3; ++y)
                           for (int x = 0; x < 4; ++x)
                               most = std::max(most, t.a(p.c, p.y + y, 2 * p.x + x, 3 * p.d + d));
                   return most;
               }()));
    cases.net<kConv>("Conv")
        .takes({{1, 4, 7, 9, 1}})
        .constants({weights({6, 2, 3, 2, 1}), vector(6)})
        .with([](auto& op) {
            // Spread by the dilation, two columns of weights span 4 cells, which gives 9 + 2 + 3 -
            // 4 + 1 = 11 columns. Rows come to (7 + 1 - 3) / 2 + 1 = 3, rounded down.
            op.num_output = 6, op.group = 2, op.bias_term = 1, op.activation = kRelu;
            op.kernel_h = 3, op.kernel_w = 2, op.stride_h = 2, op.dilation_w = 3;
            op.pad_top = 1, op.pad_left = 2, op.pad_right = 3;
        })
        .gives({{1, 6, 3, 11, 1}},
               GIVES(relu(t.k(1, p.c) + sum(0, 12,
                                            [&](int i) {
                                                // One index runs over the 2 * 3 * 2 weights of an
                                                // output: 7 is input 1 of the group, row 0, column
                                                // 1.
                                                const int c = i / 6, y = i / 2 % 3, x = i % 2;
                                                // Outputs 0 to 2 read input channels 0 and 1, and
                                                // outputs 3 to 5 read 2 and 3. The window starts at
                                                // the top and left pads, so some places lie outside
                                                // the plane and must read as 0. The stride moves the
                                                // rows, the dilation spreads the columns.
                                                return t.k(0, p.c, c, y, x) *
                                                       t.a(p.c / 3 * 2 + c, 2 * p.y - 1 + y, p.x - 2 + 3 * x);
                                            }))))
        .butNotOn({kOpenCl});
    cases.net<kConv>("ConvOfRows")
        .takes({{1, 4, 5, 9, 1}})
        .constants({weights({3, 4, 1, 5, 1}), vector(3)})
        .with([](auto& op) {
            // Pads of 1 and 3 keep the width, 9 + 4 - 5 + 1 = 9, but the window isn't centred: it
            // runs from one column before the output's to three behind it. Swapped pads would
            // shift the result.
            op.num_output = 3, op.kernel_w = 5, op.pad_left = 1, op.pad_right = 3, op.bias_term = 1;
        })
        .gives({{1, 3, 5, 9, 1}}, GIVES(t.k(1, p.c) + sum(0, 20, [&](int i) {
                                            // The sum covers 4 input channels of 5 columns; the
                                            // row stays that of the output.
                                            return t.k(0, p.c, i / 5, 0, i % 5) *
                                                   t.a(i / 5, p.y, p.x - 1 + i % 5);
                                        })));
    // A factor for each channel, where the window is as large as the plane.
    cases.net<kConv>("ConvOfSinglePixels")
        .takes({{1, 4, 1, 1, 1}})
        .constants({weights({4, 1, 1, 1, 1}), vector(4)})
        .with([](auto& op) { op.num_output = op.group = 4, op.bias_term = 1; })
        .gives({{1, 4, 1, 1, 1}}, GIVES(t.k(1, p.c) + t.k(0, p.c) * t.a(p)));
    // Graphs of the vector back end have the weights in another order where groups have several inputs.
    cases.net<kDeConv>("DeConv")
        .takes({{1, 2, 3, 5, 1}})
        .constants({weights({2, 3, 4, 4, 1}), vector(6)})
        .with([](auto& op) {
            // Two groups map one input channel each to three outputs, so the weights are 2 x 3 x 4
            // x 4.
            op.num_output = 6, op.group = 2, op.bias_term = 1, op.activation = kRelu;
            // Rows come to (3 - 1) * 2 + 4 - 1 = 7 and columns to (5 - 1) * 2 + 4 - 2 = 10. The
            // pads take cells away from the output here.
            op.kernel_h = op.kernel_w = 4, op.stride_h = op.stride_w = 2, op.pad_top = 1, op.pad_right = 2;
        })
        .gives({{1, 6, 7, 10, 1}}, GIVES(relu(t.k(1, p.c) + sum(0, 16, [&](int i) {
                                                  // Works backwards from an output cell to the inputs
                                                  // that reach it. The top pad shifts rows by one; the
                                                  // right pad only cuts off the end and so doesn't
                                                  // appear.
                                                  const int c = p.c / 3, y = p.y + 1 - i / 4, x = p.x - i % 4;
                                                  // With a stride of 2, an input cell stands at even
                                                  // places only, so a weight over an odd place adds
                                                  // nothing. The remainder of a negative odd number is
                                                  // -1, which also counts as odd. Negative even places
                                                  // fall outside the plane and must read as 0.
                                                  return y % 2 || x % 2 ? 0
                                                                        : t.k(0, c, p.c % 3, i / 4, i % 4) *
                                                                              t.a(c, y / 2, x / 2);
                                              }))));
    cases.net<kConv3d>("Conv3d")
        .takes({{1, 2, 5, 6, 4}})
        .constants({weights({3, 2, 3, 3, 3}), vector(3)})
        .with([](auto& op) {
            // The three pads lie at unlike ends: only the top one shifts the window, while the
            // right and back ones just lengthen the output. The sizes are 5 + 1 - 3 + 1 = 4, 6 + 1
            // - 3 + 1 = 5 and 4 + 1 - 3 + 1 = 3.
            op.num_output = 3, op.kernel_d = op.kernel_h = op.kernel_w = 3, op.stride_d = op.dilation_d = 1;
            op.pad_top = op.pad_right = op.pad_back = 1, op.bias_term = 1, op.activation = kRelu;
        })
        .gives({{1, 3, 4, 5, 3}},
               GIVES(relu(t.k(1, p.c) + sum(0, 54, [&](int i) {
                              // Columns run fastest, then rows, depth and channels: 40 is channel
                              // 1 and the middle of the 3 x 3 x 3 window.
                              const int c = i / 27, d = i / 9 % 3, y = i / 3 % 3, x = i % 3;
                              return t.k(0, p.c, c, y, x, d) * t.a(c, p.y - 1 + y, p.x + x, p.d + d);
                          }))));
}

/// Of the channels, rows or columns through a place.
template <class F>
double share(const Tensors& t, const Place& p, int axis, F f) {
    // With exp as f this is softmax, and the shares along the axis add up to 1. Axis 1 is the
    // channels and 2 the rows; anything else reads along the columns, so pass no more than 3.
    return f(t.a(p)) / sum(0, t.in[0].size[static_cast<size_t>(axis)], [&](int i) {
               return f(axis == 1 ? t.a(i, p.y, p.x) : axis == 2 ? t.a(p.c, i, p.x) : t.a(p.c, p.y, i));
           });
}

/// (x - mean) / deviation over some channels.
double standardized(const Tensors& t, const Place& p, int first, int channels, double epsilon) {
    const Shape& s = t.in[0].size;
    // The count covers whole planes of the channels from first on. It also divides the variance,
    // without taking one off.
    const int count = channels * s[2] * s[3];
    // Splits a running number into channel, row and column. With planes of 3 x 4, number 17 is the
    // second channel, row 1, column 1, as 12 + 4 + 1 = 17.
    const auto at = [&](int i) { return t.a(first + i / s[3] / s[2], i / s[3] % s[2], i % s[3]); };
    const double mean = sum(0, count, at) / count;
    const double variance = sum(0, count, [&](int i) { return (at(i) - mean) * (at(i) - mean); }) / count;
    // Epsilon is added to the variance under the root, not to the deviation. The cases use 0.5,
    // large enough for the difference to show.
    return (t.a(p) - mean) / std::sqrt(variance + epsilon);
}

// Operators whose outputs depend on whole channels, planes or sequences, followed by those that
// make boxes and choose among them.
void together(Cases& cases) {
    cases.net<kSoftmax>("SoftmaxOfChannels")
        .takes({kPlanes})
        .with([](auto& op) { op.axis = 1; })
        .gives({kPlanes}, GIVES(share(t, p, 1, [](double v) { return std::exp(v); })));
    cases.net<kSoftmax>("SoftmaxOfRows")
        .takes({kPlanes})
        .with([](auto& op) { op.axis = 2; })
        .gives({kPlanes}, GIVES(share(t, p, 2, [](double v) { return std::exp(v); })));
    // Floats of the vector back end take axis 3 for the rows as well.
    cases.net<kSoftmax>("SoftmaxOfColumns")
        .takes({kPlanes})
        .with([](auto& op) { op.axis = 3; })
        .gives({kPlanes}, GIVES(share(t, p, 3, [](double v) { return std::exp(v); })))
        .butNotOn({kNeon});
    // An operation of 1 asks for sums; MeanOfPlanes below leaves it unset and expects means.
    cases.net<kReduction>("SumOfChannels")
        .takes({kPlanes})
        .with([](auto& op) { op.reduce_op = 1, op.reduce_c = 1; })
        .gives({{1, 1, 5, 6, 1}}, GIVES(sum(0, 3, [&](int c) { return t.a(c, p.y, p.x); })))
        .butNotOn({kVulkan});
    cases.net<kReduction>("MeanOfPlanes")
        .takes({kPlanes})
        .with([](auto& op) { op.reduce_h = op.reduce_w = 1; })
        .gives({{1, 3, 1, 1, 1}}, GIVES(mean(t, p.c, 0, 0, 5, 6, false)));
    // Rows and columns are summed and the depth stays, so each output adds up the 5 * 6 = 30 cells
    // of one depth.
    cases.net<kReduction>("SumsInVolumes")
        .takes({kVolume})
        .with([](auto& op) { op.reduce_op = op.reduce_h = op.reduce_w = 1; })
        .gives({{1, 3, 1, 1, 2}}, GIVES(sum(0, 30, [&](int i) { return t.a(p.c, i / 6, i % 6, p.d); })))
        .butNotOn({kNeon, kVulkan});
    // Must give what MeanOfPlanes gives, but the axes are named by number instead of by flags.
    cases.net<kMean>("Mean")
        .takes({kPlanes})
        .with([](auto& op) { op.axis_a = 2, op.axis_b = 3, op.out_dims[1] = 3; })
        .gives({{1, 3, 1, 1, 1}}, GIVES(mean(t, p.c, 0, 0, 5, 6, false)));
    // The comparison itself is the output: 1 where a cell is the greatest of its pixel, else 0.
    // Channels that tie for the greatest all get 1.
    cases.net<kTovChannelMaxSelect>("ChannelMaxSelect")
        .takes({kPlanes})
        .gives({kPlanes}, GIVES(t.a(p) >= std::max({t.a(0, p.y, p.x), t.a(1, p.y, p.x), t.a(2, p.y, p.x)})));
    cases.net<kMaxSelectNorm>("MaxSelectNorm")
        .takes({kPlanes}, {quarters(90, 1, 0.25, 7)})
        .with([](auto& op) { op.epsilon = 0.5f, op.threshold = 0.25f; })
        .gives({kPlanes}, GIVES([&] {
                   // Two divisions with a cut between them. For 3.5, 1.5 and 0.5 the first, by 3.5
                   // + 0.5, gives 0.875, 0.375 and 0.125; the last is cut to 0. The second, by
                   // 1.25 + 0.5, gives 0.5 for the first channel.
                   const double most = std::max({t.a(0, p.y, p.x), t.a(1, p.y, p.x), t.a(2, p.y, p.x)});
                   const auto part = [&](int c) {
                       const double v = t.a(c, p.y, p.x) / (most + 0.5);
                       // A part equal to the threshold is cut as well.
                       return v <= 0.25 ? 0 : v;
                   };
                   return part(p.c) / (sum(0, 3, part) + 0.5);
               }()));
    // Each channel is standardized by itself; its own factor and offset come next, and the
    // activation last.
    cases.net<kInstanceNorm>("InstanceNorm")
        .takes({kPlanes})
        .constants({vector(3), vector(3, 9)})
        .with([](auto& op) { op.epsilon = 0.5f, op.affine = 4, op.activation = kRelu; })
        .gives({kPlanes}, GIVES(relu(standardized(t, p, p.c, 1, 0.5) * t.k(0, p.c) + t.k(1, p.c))));
    // Channels 0 to 2 share one mean and variance, and 3 to 5 another. No factor or offset
    // follows.
    cases.net<kGroupNorm>("GroupNorm")
        .takes({{1, 6, 3, 4, 1}})
        .with([](auto& op) { op.eps = 0.5f, op.num_groups = 2; })
        .gives({{1, 6, 3, 4, 1}}, GIVES(standardized(t, p, p.c / 3 * 3, 3, 0.5)));
    // The window is the channel with one neighbour on each side. At the first and last channel it
    // reaches outside, where cells must read as 0, while alpha is still divided by 3.
    cases.net<kLRN>("LRN")
        .takes({{1, 6, 3, 4, 1}})
        .with([](auto& op) { op.local_size = 3, op.k = 2, op.alpha = 0.25f, op.beta = 0.75f; })
        .gives(
            {{1, 6, 3, 4, 1}},
            GIVES(t.a(p) * std::pow(2 + 0.25 / 3 *
                                            sum(p.c - 1, p.c + 2,
                                                [&](int c) { return t.a(c, p.y, p.x) * t.a(c, p.y, p.x); }),
                                    -0.75)));
    // Divides by the length of the pixel's channel vector. There is no epsilon, so a pixel of
    // zeros would have no expected value.
    cases.net<kNormalizeNN>("NormalizeNN")
        .takes({kPlanes})
        .gives(
            {kPlanes},
            GIVES(t.a(p) / std::sqrt(sum(0, 3, [&](int c) { return t.a(c, p.y, p.x) * t.a(c, p.y, p.x); }))));
    cases.net<kInnerProduct>("InnerProduct")
        .takes({{1, 3, 4, 5, 1}})
        .constants({weights({7, 60, 1, 1, 1}), vector(7)})
        .with(
            [](auto& op) { op.num_output = 7, op.out_dims[1] = 7, op.bias_term = 1, op.activation = kRelu; })
        .gives({{1, 7, 1, 1, 1}}, GIVES(relu(t.k(1, p.c) + sum(0, 60, [&](int i) {
                                                 // The weights follow the flat order of the input:
                                                 // number 43 is channel 2, row 0, column 3.
                                                 return t.k(0, p.c, i) * t.a(i / 20, i / 5 % 4, i % 5);
                                             }))));
    // Four steps of three inputs, with two hidden units. Of the twelve constants, 0 to 3 weigh the
    // inputs, 4 to 7 the hidden state, and 8 to 11 are offsets, each set in the order of the gates
    // below.
    cases.net<kLSTM>("LSTM")
        .takes({{1, 1, 4, 3, 1}})
        .constants({weights({2, 3, 1, 1, 1}, 1), weights({2, 3, 1, 1, 1}, 2), weights({2, 3, 1, 1, 1}, 3),
                    weights({2, 3, 1, 1, 1}, 4), weights({2, 2, 1, 1, 1}, 5), weights({2, 2, 1, 1, 1}, 6),
                    weights({2, 2, 1, 1, 1}, 7), weights({2, 2, 1, 1, 1}, 8), vector(2, 1), vector(2, 2),
                    vector(2, 3), vector(2, 4)})
        .with([](auto& op) { op.hidden_size = 2; })
        .gives({{1, 1, 4, 2, 1}}, GIVES([&] {
                   // Both states start at 0. Each output cell runs the sequence anew from step 0
                   // to its own row, so nothing is carried over between calls.
                   double hidden[2] = {}, cell[2] = {};
                   const auto open = [](double v) { return 1 / (1 + std::exp(-v)); };
                   for (int step = 0; step <= p.y; ++step) {
                       double next[2];
                       for (int u = 0; u < 2; ++u) {
                           // Gate 0 lets the input in, 1 keeps the old cell, 2 is the new content
                           // and 3 opens the output.
                           const auto gate = [&](size_t g) {
                               return t.k(8 + g, u) +
                                      sum(0, 3, [&](int i) { return t.k(g, u, i) * t.a(0, step, i); }) +
                                      sum(0, 2, [&](int i) { return t.k(4 + g, u, i) * hidden[i]; });
                           };
                           // The cell can be changed in place because the gates read the hidden
                           // state and never the cell.
                           cell[u] = open(gate(1)) * cell[u] + open(gate(0)) * std::tanh(gate(2));
                           next[u] = open(gate(3)) * std::tanh(cell[u]);
                       }
                       // Copied only after both units are done: the second unit's gates must still
                       // see the hidden state of the step before.
                       std::copy(next, next + 2, hidden);
                   }
                   return hidden[p.x];
               }()));
    // Squares of 6, of sqrt(6 * 24) and boxes of 12 x 3, in cells of a 4 x 2 map over a picture of 80 x 40.
    cases.net<kPriorbox>("Priorbox")
        .takes({{1, 5, 2, 4, 1}, {1, 3, 40, 80, 1}})
        .with([](auto& op) {
            op.min_sizes[0] = 6, op.max_sizes[0] = 24, op.aspect_ratios[0] = 1, op.aspect_ratios[1] = 4;
            // Three boxes and not four: the ratio of 1 adds none beside the square of the smaller
            // size.
            op.min_size_count = op.max_size_count = 1, op.aspect_ratio_count = 2, op.num_priors = 3,
            op.offset = 0.25f;
            for (int i = 0; i < 4; ++i) op.variance[i] = 0.25f * static_cast<float>(i + 1);
            op.variance_count = 4;
        })
        .gives({{1, 2, 96, 1, 1}}, GIVES([&] {
                   // Four sides make a box, three boxes a cell and eight cells the map, 96 numbers
                   // in all. Number 41 is side 1 of box 1 in cell 3.
                   const int side = p.y % 4, box = p.y / 4 % 3, cell = p.y / 12;
                   // The second channel repeats the four variances, 0.25 to 1, for each box.
                   if (p.c == 1) return 0.25 * (side + 1);
                   const double w = box == 0 ? 6 : 12, h = box == 0 ? 6 : box == 1 ? 12 : 3;
                   // A cell spans 80 / 4 = 40 / 2 = 20 pixels, and the offset puts the centre a
                   // quarter into it. Boxes aren't cut at the picture: the 12 x 12 box in the
                   // first row starts at (5 - 6) / 40 = -0.025.
                   const double x = 20 * (cell % 4 + 0.25), y = 20 * (cell / 4 + 0.25);
                   return side == 0   ? (x - w / 2) / 80
                          : side == 1 ? (y - h / 2) / 40
                          : side == 2 ? (x + w / 2) / 80
                                      : (y + h / 2) / 40;
               }()));
    // Without a second size there is no box between the two. The picture's own size is stored.
    cases.net<kPriorbox>("PriorboxOfOneSize")
        .takes({{1, 5, 2, 4, 1}, {1, 3, 7, 9, 1}})
        .with([](auto& op) {
            // The stored size differs from the second input's 7 x 9 and must win; the expected
            // steps of 20 come from 40 x 80.
            op.img_h = 40, op.img_w = 80;
            // The single variance holds for all four sides, so the second channel is 0.5
            // throughout.
            op.min_sizes[0] = 8, op.aspect_ratios[0] = 4, op.variance[0] = 0.5f, op.offset = 0.25f;
            op.min_size_count = op.aspect_ratio_count = op.variance_count = 1, op.num_priors = 2;
        })
        .gives({{1, 2, 64, 1, 1}}, GIVES([&] {
                   const int side = p.y % 4, box = p.y / 4 % 2, cell = p.y / 8;
                   if (p.c == 1) return 0.5;
                   // A ratio of 4 doubles the width and halves the height: 8 x 8 becomes 16 x 4.
                   const double w = box == 0 ? 8 : 16, h = box == 0 ? 8 : 4;
                   const double x = 20 * (cell % 4 + 0.25), y = 20 * (cell / 4 + 0.25);
                   // Even sides are left and right, odd ones top and bottom. The factor is -1 for
                   // the first of each pair and 1 for the second.
                   return side % 2 == 0 ? (x + (side - 1) * w / 2) / 80 : (y + (side - 2) * h / 2) / 40;
               }()));
    // The first box moves right by a tenth of its width; the third covers it, and the last one is unlikely.
    cases.net<kDetectionOutput>("DetectionOutput")
        .takes({{1, 16, 1, 1, 1}, {1, 8, 1, 1, 1}, {1, 2, 16, 1, 1}},
               {{1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},
                {0.125f, 0.875f, 0.25f, 0.75f, 0.25f, 0.625f, 0.75f, 0.25f},
                {0.125f, 0.125f, 0.375f, 0.375f, 0.5f, 0.5f,  1,     0.75f, 0.125f, 0.125f, 0.375f,
                 0.375f, 0,      0,      1,      1,    0.08f, 0.1f,  0.2f,  0.2f,   0.08f,  0.1f,
                 0.2f,   0.2f,   0.08f,  0.1f,   0.2f, 0.2f,  0.08f, 0.1f,  0.2f,   0.2f}})
        .with([](auto& op) {
            // The fourth box has a score of 0.25 and fails the confidence threshold. The third
            // overlaps the moved first box by about 0.85, far above 0.4, and its lower score of
            // 0.625 makes it the one to go.
            op.num_classes = 2, op.nms_top_k = 4, op.keep_top_k = 3, op.confidence_threshold = 0.5f;
            op.nms_threshold = 0.4f;
        })
        .gives({{1, 1, 3, 7, 1}}, GIVES([&] {
                   // A row is image, class, score and the corners. The first box moves by 1 * 0.08
                   // * 0.25 = 0.02, from 0.125 to 0.145. Two boxes remain for three rows, and the
                   // row without an initializer must be all zeros.
                   constexpr double kRows[3][7] = {{0, 1, 0.875, 0.145, 0.125, 0.395, 0.375},
                                                   {0, 1, 0.75, 0.5, 0.5, 1, 0.75}};
                   return kRows[p.y][p.x];
               }()));
}

/// Red, green or blue.
double colour(int channel, double y, double u, double v) {
    // Luma uses the full range, without an offset of 16. A luma of 100 with U at 128 and V at 228
    // gives 240.2, 28.6 and 100.
    const double all[] = {y + 1.402 * (v - 128), y - 0.344 * (u - 128) - 0.714 * (v - 128),
                          y + 1.772 * (u - 128)};
    // Strong chroma leads past the range of a byte, so results are held at its ends.
    return std::clamp(all[channel], 0.0, 255.0);
}
/// Luma, U or V of a pixel whose planes are red, green and blue.
double luma(const Tensors& t, int y, int x) {
    // The weights add up to 1, so a grey pixel keeps its value, and both chroma values below are
    // then 128.
    return 0.299 * t.a(0, y, x) + 0.587 * t.a(1, y, x) + 0.114 * t.a(2, y, x);
}
double chromaU(const Tensors& t, int y, int x) { return 128 + 0.564 * (t.a(2, y, x) - luma(t, y, x)); }
double chromaV(const Tensors& t, int y, int x) { return 128 + 0.713 * (t.a(0, y, x) - luma(t, y, x)); }

/// The chroma of a pixel in a picture of 5 x 7. Such ones bring whole pairs only: the last row and column
/// share what is before them.
int oddChroma(const Place& p, int row, int pair) {
    // The 35 luma cells come first. Pixel row 4, column 6 would belong to pair row 2, pair 3, and
    // is held at row 1, pair 2. With steps of 3 and 1 that is cell 35 + 3 + 2 = 40.
    return 35 + std::min(p.y / 2, 1) * row + std::min(p.x / 2, 2) * pair;
}

/// Pictures of 4 x 6 pixels, in tensors of two planes or one. On OpenCL devices tensors hold no bytes.
void pictures(Cases& cases) {
    // Expected for the cells behind the chroma, for which no value is asked.
    constexpr double kAnything = std::numeric_limits<double>::quiet_NaN();
    // The two planes of a YUV tensor hold 48 cells, of which pictures with halved rows and columns
    // use 24 + 12 = 36. The packed layout takes two cells a pixel, hence 12 columns.
    const Shape yuv{1, 2, 4, 6, 1}, rgb{1, 3, 4, 6, 1}, packed{1, 1, 4, 12, 1};
    cases.net<kNV21ToRGB>("NV21ToRGB")
        .types(kU8, kU8, TOVN_LAYOUT_NV21)
        .takes({yuv})
        .with([](auto& op) { op.channel_order = 1; })
        .gives({rgb}, GIVES([&] {
                   // V comes before U in each pair. Pixel row 3, column 5 uses pair 24 + 6 + 4 =
                   // 34, with V there and U at 35.
                   const int pair = 24 + p.y / 2 * 6 + p.x / 2 * 2;
                   // A channel order of 1 reverses the colours, so output channel 0 is blue.
                   return colour(2 - p.c, t.a(0, p.y, p.x), t[pair + 1], t[pair]);
               }()))
        .butNotOn({kOpenCl});
    cases.net<kYV12ToRGB>("YV12ToRGB")
        .types(kU8, kU8, TOVN_LAYOUT_YV12)
        .takes({yuv})
        .gives({rgb}, GIVES([&] {
                   // The V plane of 2 x 3 cells comes first, and U follows six cells later.
                   const int i = 24 + p.y / 2 * 3 + p.x / 2;
                   return colour(p.c, t.a(0, p.y, p.x), t[i + 6], t[i]);
               }()));
    const Shape oddYuv{1, 2, 5, 7, 1}, oddRgb{1, 3, 5, 7, 1};
    cases.net<kNV21ToRGB>("OddNV21ToRGB")
        .types(kU8, kU8, TOVN_LAYOUT_NV21)
        .takes({oddYuv})
        .gives({oddRgb}, GIVES([&] {
                   // Pairs take 6 cells of a row, but the next row of pairs starts 7 cells on, at
                   // the width of the picture.
                   const int i = oddChroma(p, 7, 2);
                   return colour(p.c, t.a(0, p.y, p.x), t[i + 1], t[i]);
               }()))
        .butNotOn({kOpenCl});
    cases.net<kYV12ToRGB>("OddYV12ToRGB")
        .types(kU8, kU8, TOVN_LAYOUT_YV12)
        .takes({oddYuv})
        .gives({oddRgb}, GIVES([&] {
                   // In separate planes the chroma rows are packed: 3 cells a row and 6 from V to
                   // U.
                   const int i = oddChroma(p, 3, 1);
                   return colour(p.c, t.a(0, p.y, p.x), t[i + 6], t[i]);
               }()));
    cases.net<kCropResizeI420ToRGB>("OddCropResizeI420ToRGB")
        .types(kU8, kU8, TOVN_LAYOUT_I420)
        .takes({oddYuv})
        .with([](auto& op) { op.crop_h = op.out_h = 5, op.crop_w = op.out_w = 7, op.resize_mode = 1; })
        .gives({oddRgb}, GIVES([&] {
                   const int i = oddChroma(p, 3, 1);
                   return colour(p.c, t.a(0, p.y, p.x), t[i], t[i + 6]);
               }()));
    cases.net<kRGBToI420>("OddRGBToI420")
        .types(kU8, kU8, TOVN_LAYOUT_I420)
        .takes({oddRgb})
        .gives({oddYuv}, GIVES([&] {
                   // Counts cells of the second plane, 7 to a row: 0 to 5 are U, 6 to 11 are V,
                   // and the rest is left over. A sample takes the last pixel of its block, so
                   // number 8 is V from row 1, column 5. Row 4 and column 6 feed no sample.
                   const int i = 7 * p.y + p.x, sample = i % 6;
                   if (p.c == 0) return luma(t, p.y, p.x);
                   if (i >= 12) return kAnything;
                   return (i < 6 ? chromaU : chromaV)(t, sample / 3 * 2 + 1, sample % 3 * 2 + 1);
               }()));
    cases.net<kI420ToRGB>("I420ToRGB")
        .types(kU8, kU8, TOVN_LAYOUT_I420)
        .takes({yuv})
        .gives({rgb}, GIVES([&] {
                   // As for YV12, but with U in front of V.
                   const int i = 24 + p.y / 2 * 3 + p.x / 2;
                   return colour(p.c, t.a(0, p.y, p.x), t[i], t[i + 6]);
               }()));
    cases.net<kYUV422PToRGB>("YUV422PToRGB")
        .types(kU8, kU8, TOVN_LAYOUT_YUV422P)
        .takes({yuv})
        .gives({rgb}, GIVES([&] {
                   // Chroma is halved along the columns only, so each row has its own three
                   // samples and a plane has 12.
                   const int i = 24 + p.y * 3 + p.x / 2;
                   return colour(p.c, t.a(0, p.y, p.x), t[i], t[i + 12]);
               }()));
    cases.net<kYUYVToRGB>("YUYVToRGB")
        .types(kU8, kU8, TOVN_LAYOUT_YUYV)
        .takes({packed})
        .gives({rgb}, GIVES([&] {
                   // Four cells hold two pixels as luma, U, luma, V. Pixel 3 finds its luma in
                   // cell 6, U in 5 and V in 7.
                   const int pair = p.x / 2 * 4;
                   return colour(p.c, t.a(0, p.y, 2 * p.x), t.a(0, p.y, pair + 1), t.a(0, p.y, pair + 3));
               }()));

    // Chroma is that of each block's last pixel. Nobody writes what lies behind it.
    cases.net<kRGBToNV21>("RGBToNV21")
        .types(kU8, kU8, TOVN_LAYOUT_NV21)
        .takes({rgb})
        .gives({yuv}, GIVES([&] {
                   if (p.c == 0) return luma(t, p.y, p.x);
                   // The pairs fill two rows of six in the second plane.
                   if (p.y >= 2) return kAnything;
                   return (p.x % 2 ? chromaU : chromaV)(t, 2 * p.y + 1, p.x / 2 * 2 + 1);
               }()))
        .butNotOn({kOpenCl});
    // Shared by the two layouts with separate planes, which differ only in the chroma that comes
    // first. Cell 10 is the second kind, sample 4, taken from row 3, column 3.
    const auto planes = [](const Tensors& t, const Place& p, auto first, auto second) {
        const int i = 6 * p.y + p.x, pixel = i % 6;
        if (p.c == 0) return luma(t, p.y, p.x);
        return i >= 12 ? kAnything : (i < 6 ? first : second)(t, pixel / 3 * 2 + 1, pixel % 3 * 2 + 1);
    };
    cases.net<kRGBToI420>("RGBToI420")
        .types(kU8, kU8, TOVN_LAYOUT_I420)
        .takes({rgb})
        .gives({yuv}, [=](const Tensors& t, const Place& p) { return planes(t, p, chromaU, chromaV); });
    cases.net<kRGBToYV12>("RGBToYV12")
        .types(kU8, kU8, TOVN_LAYOUT_YV12)
        .takes({rgb})
        .gives({yuv}, [=](const Tensors& t, const Place& p) { return planes(t, p, chromaV, chromaU); });
    cases.net<kRGBToYUV422P>("RGBToYUV422P")
        .types(kU8, kU8, TOVN_LAYOUT_YUV422P)
        .takes({rgb})
        .gives({yuv}, GIVES([&] {
                   // Both chroma planes of 12 fill the second plane entirely, so every cell has an
                   // expected value. Cell 17 is V from row 1, column 5.
                   const int i = 6 * p.y + p.x;
                   if (p.c == 0) return luma(t, p.y, p.x);
                   return (i < 12 ? chromaU : chromaV)(t, i % 12 / 3, i % 3 * 2 + 1);
               }()));
    // Even cells are luma, and of the odd ones the first in each four is U and the other V. Both
    // are taken from the second pixel of the pair.
    cases.net<kRGBToYUYV>("RGBToYUYV")
        .types(kU8, kU8, TOVN_LAYOUT_YUYV)
        .takes({rgb})
        .gives({packed}, GIVES(p.x % 2 == 0 ? luma(t, p.y, p.x / 2)
                                            : (p.x % 4 == 1 ? chromaU : chromaV)(t, p.y, p.x / 4 * 2 + 1)));

    // Every second pixel of 6 x 8, from column 1 and row 2 on.
    const auto cut = [](auto& op) {
        // The factor is exactly 2 both ways, so a resize that picks pixels hits whole places and
        // mixes nothing.
        op.offset_x = 1, op.offset_y = 2, op.crop_h = 6, op.crop_w = 8;
        op.out_h = 3, op.out_w = 4, op.resize_mode = 1;
    };
    cases.net<kCrop_Resize>("Crop_Resize")
        .types(kU8, kU8)
        .takes({{1, 3, 8, 10, 1}})
        .with(cut)
        .gives({{1, 3, 3, 4, 1}}, GIVES(t.a(p.c, 2 + 2 * p.y, 1 + 2 * p.x)));
    cases.net<kCropResizeI420ToRGB>("CropResizeI420ToRGB")
        .types(kU8, kU8, TOVN_LAYOUT_I420)
        .takes({{1, 2, 8, 10, 1}})
        .with(cut)
        .gives({{1, 3, 3, 4, 1}}, GIVES([&] {
                   // Chroma is found from the place in the source, not in the output, since the
                   // crop starts at an odd column. The 80 luma cells come first, and the planes
                   // have 4 x 5 cells. Output row 1, column 2 is pixel row 4, column 5, with U at
                   // 92 and V at 112.
                   const int y = 2 + 2 * p.y, x = 1 + 2 * p.x, i = 80 + y / 2 * 5 + x / 2;
                   return colour(p.c, t.a(0, y, x), t[i], t[i + 20]);
               }()));
    cases.net<kCropResizeYV12ToRGB>("CropResizeYV12ToRGB")
        .types(kU8, kU8, TOVN_LAYOUT_YV12)
        .takes({{1, 2, 8, 10, 1}})
        .with(cut)
        .gives({{1, 3, 3, 4, 1}}, GIVES([&] {
                   const int y = 2 + 2 * p.y, x = 1 + 2 * p.x, i = 80 + y / 2 * 5 + x / 2;
                   return colour(p.c, t.a(0, y, x), t[i + 20], t[i]);
               }()));
    // A quarter turn to half the size. What lies beyond the last row is black.
    cases.net<kCrop_Rotate_Resize>("Crop_Rotate_Resize")
        .types(kU8, kU8)
        .takes({{1, 3, 8, 10, 1}})
        .with([](auto& op) {
            // Output column 2, row 1 is the fixed point and shows source column 5, row 4. From
            // there a step right goes up two rows, and a step down goes right two columns. Output
            // column 0 would need row 8 of 8, so it is black.
            op.crop_h = 6, op.crop_w = 8, op.out_h = 3, op.out_w = 4, op.angle = 90, op.zoom = 1;
            op.center_x = 5, op.center_y = 4, op.dst_center_x = 2, op.dst_center_y = 1;
        })
        .gives({{1, 3, 3, 4, 1}}, GIVES(p.x == 0 ? 0 : t.a(p.c, 8 - 2 * p.x, 3 + 2 * p.y)));

    // A factor of 257 spreads bytes over the full range: 255 becomes 65535 and 0 stays 0.
    cases.net<kDataTypeConvert>("DataTypeConvert")
        .types(kU8, kU16)
        .takes({rgb})
        .gives({rgb}, GIVES(257 * t.a(p)));
    // Scale and zero point belong to the output tensor and not to the record. A value of 1.25
    // gives 2.5, rounded away from zero to 3, and then 6. Only the lower limit is modelled, so
    // inputs must stay below 126.
    cases.net<kQuantize>("Quantize")
        .types(kFloat32, kU8)
        .takes({rgb})
        .withOutput([](auto& tensor) { tensor.scale = 0.5f, tensor.zero_point = 3; })
        .gives({rgb}, GIVES(relu(std::round(2 * t.a(p)) + 3)));
    // The way back, with the numbers on the input tensor: 13 gives (13 - 3) / 2 = 5.
    cases.net<kDequant>("Dequant")
        .types(kU8, kFloat32)
        .takes({rgb})
        .withInput([](auto& tensor) { tensor.scale = 0.5f, tensor.zero_point = 3; })
        .gives({rgb}, GIVES((t.a(p) - 3) / 2));
}

// Built at the first call and never changed after it, so an index into the cases means the same
// one wherever it is used.
const Cases& cases() {
    static const Cases made = [] {
        Cases all;
        for (const auto family : {elements, several, arranged, sampled, windows, together, pictures})
            family(all);
        return all;
    }();
    return made;
}

constexpr std::pair<uint32_t, const char*> kBackEnds[] = {
    {kHost, "Portable"}, {kNeon, "Vector"}, {kOpenCl, "OpenCl"}, {kVulkan, "Vulkan"}};

// The parameter is the index of a case together with a back end and the name it has in the test's
// title.
class Operators : public testing::TestWithParam<std::tuple<size_t, std::pair<uint32_t, const char*>>> {};

TEST_P(Operators, GiveWhatTheirRecordsSay) {
    const auto& [c, backEnd] = GetParam();
    const uint32_t device = backEnd.first;
    // The host and vector back ends need no driver and run without a check; the other two are
    // skipped where theirs is missing, so that a machine without one doesn't fail.
    if (device == kOpenCl && !TovN_Ocl_InitContext()) GTEST_SKIP() << "no OpenCL driver on this machine";
    if (device == kVulkan && !deviceThere()) GTEST_SKIP() << "no Vulkan driver on this machine";
    cases().all[c].run(device);
}

// Gives names such as ReLU_Portable. GoogleTest wants them unique and made of letters, digits and
// underscores, so each case needs a name of its own in that form.
std::string nameOf(const testing::TestParamInfo<Operators::ParamType>& test) {
    return std::string(cases().all[std::get<0>(test.param)].name) + "_" + std::get<1>(test.param).second;
}
// Every case is paired with every back end, and a new case in one of the families is picked up by
// itself.
INSTANTIATE_TEST_SUITE_P(All, Operators,
                         testing::Combine(testing::Range(size_t{0}, cases().all.size()),
                                          testing::ValuesIn(kBackEnds)),
                         nameOf);

}  // namespace
}  // namespace tov::nn::test
