// Convolutions. Kernels of 3 x 3 pixels that take every pixel once go by way of transformed tiles, in three
// passes; the others have one pass. Buffers get their border in a pass before. Images don't: reading beside
// one gives 0, and what a larger image has on the right and below is cleared.
#include "nn/vulkan/conv.h"

#include <algorithm>
#include <iterator>

#include "nn/vulkan/uploads.h"

namespace tov::nn::vulkan {
namespace {

/// What a convolution reads and writes once its border is there.
struct Ends {
    // Begins as the operator's own input; writeBorder() swaps in the padded tensor, here and in
    // `from`.
    Planes in, out;
    Bound from, to;
    Bound weights, bias;
};

uint32_t number(int32_t x) { return static_cast<uint32_t>(x); }

/// A pass whose sizes may be those of the graph. `local` is a size of work groups to begin with.
NetStatus recordSized(const Call& c, KernelHandle& kernel, ConvState::Work& work, bool fixed, Pass pass,
                      const WorkSize& local = {}) {
    // A fixed size comes from the state, and `local` is ignored. Only the pass is clamped: a
    // stored 64 with 50 to do runs 50, and the state still says 64 for the next bind.
    if (fixed) {
        // More than there is to do isn't needed, and shaders don't count that far.
        std::transform(work.global.size, work.global.size + 3, pass.global.size, pass.global.size,
                       [](uint32_t a, uint32_t b) { return std::min(a, b); });
    } else {
        // Otherwise the state takes over the size of this pass, along with the local size to begin
        // with.
        work = {pass.global, local};
    }
    return record(c, kernel, work.local, pass);
}

/// Whether a mirrored border stays inside the input.
bool canPad(const ConvOp& op, const Planes& in) {
    enum : uint32_t { kConstantPads, kReflect, kSymmetric, kReplicate };
    // The wider side decides, as both have to fit.
    const int32_t x = std::max(op.pad_left, op.pad_right), y = std::max(op.pad_top, op.pad_bottom);
    // Reflecting leaves out the edge pixel itself, so an input 4 wide can give a border of 3 that
    // way, but of 4 when symmetric.
    const int32_t edge = op.pad_mode == kReflect ? 1 : 0;
    const bool mirrored = op.pad_mode == kReflect || op.pad_mode == kSymmetric;
    return op.pad_mode <= kReplicate && (!mirrored || (x <= in.w - edge && y <= in.h - edge));
}

NetStatus writeBorder(const Call& c, Ends& e) {
    const auto& op = c.record<ConvOp>();
    auto& s = c.state<ConvState>();
    // Comes first, so that a border that can't be made takes no object from the pool.
    if (!canPad(op, e.in)) return NetStatus::invalid;
    const TovN_Blob_Stru wide = padded(op, c.in());
    VulkanObject* const object = pooledObject(c.net, c.pool, s.padded_record, wide);
    // The state keeps the object as a plain 64-bit number.
    s.padded.value = reinterpret_cast<uint64_t>(object);
    const Planes size = planesOf(wide);
    NN_TRY(recordSized(c, s.padding, s.padding_work, s.padding_fixed,
                       {"padding",
                        words(op.pad_mode, op.pad_value),
                        {e.from, {object, kWritten}},
                        words(e.in, size, op.pad_left, op.pad_top),
                        workOf(size),
                        {32, 32, depthHint(e.in.c, 8)}}));
    // From here on the convolution sees the padded tensor as its input. That is why the caller
    // passes Ends by reference and records this pass before the others.
    e.in = size;
    e.from.object = object;
    return NetStatus::ok;
}

/// Pool objects may be larger than their tensor, and what they have beside it must read as a border.
NetStatus clearMargins(const Call& c, const Ends& e) {
    const auto& op = c.record<ConvOp>();
    auto& s = c.state<ConvState>();
    // Reading beside an image gives 0, so a constant border of 0 is the only one that works
    // without a padding pass.
    if (op.pad_mode != 0 || op.pad_value != 0) return NetStatus::invalid;
    // The size of the image itself, which can exceed that of the tensor in it.
    const auto width = static_cast<int32_t>(TovN_Vk_GetImageWidth(e.from.object)),
               height = static_cast<int32_t>(TovN_Vk_GetImageHeight(e.from.object));
    const auto clear = [&](KernelHandle& kernel, ConvState::Work& work, bool fixed, int32_t x, int32_t y,
                           const Planes& part) {
        return recordSized(c, kernel, work, fixed,
                           {"clear",
                            words(0),
                            {{e.from.object, kWritten}},
                            words(x, y, part.w, part.h, part.c),
                            workOf(part),
                            {32, 32, 32}});
    };
    // An image just as wide as the tensor has nothing beside it to clear. Left and top need no
    // such pass, because places before 0 are outside of any image.
    if (width > e.in.w && op.pad_right > 0) {
        NN_TRY(clear(s.clear_right, s.right_work, s.right_fixed, e.in.w, 0, {op.pad_right, e.in.h, e.in.c}));
    }
    if (height <= e.in.h || op.pad_bottom <= 0) return NetStatus::ok;
    // This strip is wider by pad_right and so takes in the corner that the right one leaves out.
    // For 50 x 40 pixels with a border of 1, the right strip is 1 x 40 at (50, 0) and the bottom
    // one 51 x 1 at (0, 40).
    return clear(s.clear_bottom, s.bottom_work, s.bottom_fixed, 0, e.in.h,
                 {e.in.w + op.pad_right, op.pad_bottom, e.in.c});
}

/// The three passes over tiles. What shaders for images and for buffers are told differs.
struct TilePasses {
    // They run in this order, each reading what the one before it wrote.
    Pass transform, multiply, inverse;
};

TilePasses passesOverImages(const ConvOp& op, const Ends& e, const Bound (&transformed)[2],
                            const Bound (&product)[2]) {
    // Tiles are counted over the output, not the input, so all three passes agree on their number.
    const Tiles t(e.out);
    // The multiplication takes four tiles at a time, the last few rounded up: 10 tiles make 3
    // quads. Each group of output channels has 16 rows of them, one for each value of a
    // transformed tile.
    const int32_t ins = e.in.groups(), outs = e.out.groups(), quads = (t.count + 3) / 4;
    return {{"winograd_input_transform_2x2",
             words(t.x, ins, op.pad_left, op.pad_top),
             {e.from, transformed[0]},
             words(t.x, ins, op.pad_left, op.pad_top, t.count, ins),
             {{number(t.count), number(ins), 1}},
             {}},
            {"winograd_matmul",
             words(ins, outs, e.out.c, t.count),
             {e.weights, transformed[1], product[0]},
             words(quads, 16 * outs),
             {{number(quads), number(16 * outs), 1}},
             {32, 32, 1}},
            {"winograd_inverse_transform_2x2",
             words(outs, t.x, e.out.w, e.out.h, op.bias_term, op.activation),
             {product[1], e.to, e.bias},
             words(t.count, outs),
             {{number(t.count), number(outs), 1}},
             {32, 32, 1}}};
}

TilePasses passesOverBuffers(const ConvOp& op, const Ends& e, const Bound (&transformed)[2],
                             const Bound (&product)[2]) {
    const Tiles t(e.out);
    // `slice` is how many places one group of channels takes in a tile buffer, 16 for each tile:
    // 160 for 10 tiles. The shaders for buffers need it to find the next group. They also expect
    // the weights as the last object of the multiplication, where those for images want them
    // first.
    const int32_t ins = e.in.groups(), outs = e.out.groups(), quads = (t.count + 3) / 4, slice = 16 * t.count;
    return {{"winograd_input_transform_2x2",
             {},
             {e.from, transformed[0]},
             words(e.in.w, e.in.h, ins, e.in.w * e.in.h, slice, t.x, t.y),
             {{number(t.x), number(t.y), number(ins)}},
             {}},
            {"winograd_matmul",
             {},
             {transformed[1], product[0], e.weights},
             words(ins, slice, quads, t.count, outs, slice),
             {{16, number(quads), number(outs)}},
             {32, 32, 1}},
            {"winograd_inverse_transform_2x2",
             words(op.bias_term, op.activation),
             {product[1], e.to, e.bias},
             words(outs, slice, t.x, t.y, e.out.w, e.out.h, e.out.w * e.out.h),
             {{number(t.x), number(t.y), number(outs)}},
             {32, 32, 1}}};
}

NetStatus convolveTiles(const Call& c, const Ends& e) {
    auto& s = c.state<ConvState>();
    // Two tensors from the pool lie between the passes: `transformed` has the input's channels,
    // `product` the output's. Each is bound twice below, as written for the pass that fills it and
    // as read for the next, so the array index 0 means writing and 1 reading.
    VulkanObject* const transformed =
        pooledObject(c.net, c.pool, s.transformed_record, tilesOf(c.in(), c.out()));
    VulkanObject* const product = pooledObject(c.net, c.pool, s.product_record, tilesOf(c.out(), c.out()));
    s.transformed.value = reinterpret_cast<uint64_t>(transformed);
    s.product.value = reinterpret_cast<uint64_t>(product);
    const auto passes = usesImages() ? passesOverImages : passesOverBuffers;
    const TilePasses p = passes(c.record<ConvOp>(), e, {{transformed, kWritten}, {transformed, kRead}},
                                {{product, kWritten}, {product, kRead}});
    // The transform has no hint for its local size in the pass, so it begins with 16 x 2 x 1. The
    // three passes share one `fixed` flag, which convolve() uses too, as a bind takes only one of
    // the two ways.
    NN_TRY(recordSized(c, s.transform, s.transform_work, s.fixed, p.transform, {{16, 2, 1}}));
    NN_TRY(recordSized(c, s.multiply, s.multiply_work, s.fixed, p.multiply));
    return recordSized(c, s.inverse, s.inverse_work, s.fixed, p.inverse);
}

NetStatus convolve(const Call& c, const Ends& e) {
    const auto& op = c.record<ConvOp>();
    auto& s = c.state<ConvState>();
    constexpr const char* kShaders[] = {"convolution_w1h2_push", "convolution_w2h1_push",
                                        "convolution_w1h4_push", "convolution_w4h1_push"};
    // The variant comes from the state and picks a shader by index, so it is checked even if
    // groups make the choice below.
    if (s.variant >= std::size(kShaders)) return NetStatus::invalid;
    const Words window = words(op.kernel_w, op.kernel_h, op.dilation_w, op.dilation_h, op.stride_w,
                               op.stride_h, op.pad_left, op.pad_top, op.bias_term);
    const auto groups = static_cast<int32_t>(op.group);
    const bool single = groups < 2;
    // The grouped shader is also told the channels per group: 32 in and 64 out in 16 groups give 2
    // and 4, with 16 / 4 = 4 for the groups. Shaders for a single group get their constants a
    // second time, behind the sizes.
    const Words constants =
        single ? words(window, op.activation)
               : words(window, op.group / 4, op.activation, e.in.c / groups, e.out.c / groups);
    return recordSized(c, s.convolution, s.work, s.fixed,
                       {single ? kShaders[s.variant] : "convolutiondepthwise_group",
                        constants,
                        {e.from, e.to, e.weights, e.bias},
                        single ? words(e.in, e.out, constants) : words(e.in, e.out),
                        workOf(e.out),
                        {32, 32, depthHint(e.out.c, 16)}});
}

/// Whether the kernel's last place is inside the padded input, and the constants are what the record says.
bool fits(const Call& c) {
    const auto& op = c.record<ConvOp>();
    const Planes in = planesOf(padded(op, c.in())), out = planesOf(c.out());
    const auto reach = [](int32_t count, uint32_t stride, uint32_t kernel, uint32_t dilation) {
        // Counts the input pixels from the first to the last that is touched, in 64 bits: 5
        // outputs with stride 2 and a kernel of 3 need 4 * 2 + 2 * 1 + 1 = 11. With dilation 2 it
        // is 13.
        return (count - int64_t{1}) * stride + (kernel - int64_t{1}) * dilation + 1;
    };
    // Limited before the cast, so a huge number of groups doesn't turn negative.
    const auto groups = static_cast<int32_t>(std::min<uint32_t>(op.group, INT32_MAX));
    // Runs before groups is tested, and the max() keeps a count of 0 from being a divisor. Each
    // kernel covers only the input channels of its own group.
    const Planes kernel{static_cast<int32_t>(op.kernel_w), static_cast<int32_t>(op.kernel_h),
                        in.c / std::max(groups, 1)};
    // The divisions must come out even, or channels would be left over. The bias is looked at only
    // if the record says there is one.
    return groups >= 1 && in.c % groups == 0 && out.c % groups == 0 && kernel.w >= 1 && kernel.h >= 1 &&
           reach(out.w, op.stride_w, op.kernel_w, op.dilation_w) <= in.w &&
           reach(out.h, op.stride_h, op.kernel_h, op.dilation_h) <= in.h &&
           holdsWeights(c, 0, kernel, out.c) && (!op.bias_term || holdsVector(c, 1, out.c));
}

NetStatus uploadTiles(const Call& c) {
    TovN_Blob_Stru& weights = *c.constant(0);
    // A constant that has its object already is left alone, so binding again uploads nothing.
    if (weights.data) return NetStatus::ok;
    const auto ins = static_cast<uint32_t>(weights.dims[1]), outs = static_cast<uint32_t>(weights.dims[0]);
    // Each 3 x 3 kernel becomes 16 values, and channels go in blocks of 4 x 4, hence 256 a block:
    // 3 channels in and 10 out take 1 * 3 * 256 = 768 values.
    const int64_t count = int64_t{(ins + 3) / 4} * ((outs + 3) / 4) * 256;
    const void* const values = constantValues(c, weights, count);
    if (!values) return NetStatus::invalid;
    VulkanObject* const object = TovN_Vk_UploadWinogradWeight(values, 3, 3, ins, outs, weights.layout,
                                                              weights.data_type, TovN_Vk_GetNetIndex(c.net));
    // Stored even when null, so that a later bind tries the upload again.
    weights.data = reinterpret_cast<uint64_t>(object);
    return object ? NetStatus::ok : NetStatus::noMemory;
}

}  // namespace

NetStatus Conv::bind(const Call& c) {
    const auto& op = c.record<ConvOp>();
    // Everything is checked before the first upload or recording. The functions below count on it,
    // for example when convolve() divides by the groups.
    if (op.activation > kRelu6 || !fits(c)) return NetStatus::invalid;
    const bool tiles = usesTiles(op);
    c.state<State>().winograd = tiles;
    if (tiles) NN_TRY(uploadTiles(c));
    NN_TRY(uploadConstants(c, op.group));
    // Built after the uploads, which provide the objects for the constants.
    Ends e{planesOf(c.in()),
           planesOf(c.out()),
           {objectOf(c.in()), kRead},
           {objectOf(c.out()), kWritten},
           {constantObject(c, 0), kConstant},
           {biasObject(c, op.bias_term != 0), kConstant}};
    // The border has to be recorded before the passes that read it. Only writeBorder() changes
    // `e`; after clearMargins() the convolution still reads the original image.
    if (hasPads(op)) NN_TRY(usesImages() ? clearMargins(c, e) : writeBorder(c, e));
    return tiles ? convolveTiles(c, e) : convolve(c, e);
}

}  // namespace tov::nn::vulkan

VULKAN_OPERATOR(Conv, 0x256)
