// The records of all operators: what a graph stores behind each operator's header, with the values that a new
// one starts with. Graphs come from files, so every field keeps its place; bytes that nobody reads are called
// unused. Where a number isn't explained here, the operator's file says what it does.
//
// `activation`, wherever it stands: 0 none, 1 ReLU, 2 ReLU6, 3 PReLU with slopes from the last constant.
// `multiplier` and `shift` bring the integer sums of the 8- and 16-bit classes back to the output's scale.
#pragma once

#include "nn/graph/graph.h"

namespace tov::nn {

#pragma pack(push, 1)

/// Input.
struct InputOp : TovN_Op_Stru {
    // The common header takes 32 bytes, so this field is at offset 32, as is the first field of
    // every record below. Fields without a start value are 0 in a new record, because construct()
    // value-initialises it.
    uint64_t user_data;  ///< the caller's buffer
    uint32_t user_data_type = kFloat32;
    uint32_t user_layout;
    int32_t align[4] = {1, 1, 1, 1};
    uint8_t unused0[4] = {1};
    // D comes last here, at index 4, though in memory it lies between C and H.
    int32_t dims[5] = {1, 1, 1, 1, 1};  ///< N, C, H, W, D
    uint8_t unused1[8];
    float scale;
    int32_t zero_point;
};
// 32 bytes of header and 72 of fields. These checks catch a field that was added, dropped or
// resized, but not two fields of the same size that changed places. The same size goes into the
// operator's class record.
static_assert(sizeof(InputOp) == 104);

/// Output.
struct OutputOp : TovN_Op_Stru {
    // Up to the end of `dims`, at offset 88, the fields lie as in InputOp. There is no scale or
    // zero point behind them.
    uint64_t user_data;
    uint32_t user_data_type = kFloat32;
    uint32_t user_layout;
    int32_t align[4] = {1, 1, 1, 1};
    uint8_t unused0[4] = {1};
    int32_t dims[5] = {1, 1, 1, 1, 1};
};
static_assert(sizeof(OutputOp) == 88);

/// Conv.
struct ConvOp : TovN_Op_Stru {
    uint8_t unused0[4];
    uint32_t pad_type;  ///< 0 and 3 as stored, 1 same size, 2 none
    // The integer classes have to take the bytes as they are. A stored integer 5, read as a float
    // and then converted, would become 0.
    float pad_value;    ///< 8- and 16-bit classes: an integer in its low bytes
    uint32_t pad_mode;  ///< 0 constant, 1 reflect, 2 symmetric, 3 replicate
    uint32_t group = 1;
    uint32_t num_output = 1;
    // From here to the dilations everything starts at 1, and the pads at 0, so a new record
    // describes a 1 x 1 kernel that moves by single steps.
    uint32_t kernel_h = 1;
    uint32_t kernel_w = 1;
    uint32_t stride_h = 1;
    uint32_t stride_w = 1;
    uint32_t dilation_h = 1;
    uint32_t dilation_w = 1;
    // The order is top, left, bottom, right: both leading sides first, then both trailing ones.
    // MakerBorderOp and PadOp store each axis as a pair instead.
    int32_t pad_top;
    int32_t pad_left;
    int32_t pad_bottom;
    int32_t pad_right;
    uint32_t bias_term;
    // DeConvOp lacks this field, so what follows lies at other offsets there: the multiplier is at
    // 116 here and at 112 there.
    uint32_t oc_blocks = 1;
    uint8_t unused1[12];
    int32_t multiplier;
    uint8_t unused2[3];
    // A single byte at offset 123, behind three unused ones. PreluOp, ScaleOp and others keep
    // their shift in 32 bits, so code that handles several records can't read it the same way.
    uint8_t shift;
    uint8_t unused3[12];
    uint32_t activation;
    uint8_t unused4[32];
};
static_assert(sizeof(ConvOp) == 172);

/// DeConv.
struct DeConvOp : TovN_Op_Stru {
    // The same fields as in ConvOp as far as `bias_term`, at the same offsets. From there on the
    // two differ.
    uint8_t unused0[4];
    uint32_t pad_type;
    float pad_value;
    uint32_t pad_mode;
    uint32_t group = 1;
    uint32_t num_output = 1;
    uint32_t kernel_h = 1;
    uint32_t kernel_w = 1;
    uint32_t stride_h = 1;
    uint32_t stride_w = 1;
    uint32_t dilation_h = 1;
    uint32_t dilation_w = 1;
    int32_t pad_top;
    int32_t pad_left;
    int32_t pad_bottom;
    int32_t pad_right;
    uint32_t bias_term;
    uint8_t unused1[12];
    int32_t multiplier;
    uint8_t unused2[3];
    uint8_t shift;
    uint8_t unused3[15];
    // At offset 135, because 15 unused bytes precede it. Only the packing allows this, so read it
    // through the record and not through an ordinary uint32_t pointer, which would be misaligned.
    uint32_t activation;
    uint8_t output_pad[4];  ///< 0 and 2 add to the height, 1 and 3 to the width
    uint8_t unused4[28];
};
// An odd size, which packing keeps from being rounded up to 172.
static_assert(sizeof(DeConvOp) == 171);

/// Conv3d.
struct Conv3dOp : TovN_Op_Stru {
    uint8_t unused0[4];
    uint32_t pad_type;
    float pad_value;
    uint32_t pad_mode;
    uint32_t group = 1;
    uint32_t num_output = 1;
    // Kernel, stride and dilation along D start at 0, while those along H and W start at 1. A new
    // record therefore isn't usable until the depth values are set.
    uint32_t kernel_d;
    uint32_t kernel_h = 1;
    uint32_t kernel_w = 1;
    uint32_t stride_d;
    uint32_t stride_h = 1;
    uint32_t stride_w = 1;
    uint32_t dilation_d;
    uint32_t dilation_h = 1;
    uint32_t dilation_w = 1;
    // The three leading sides come first, then the three trailing ones, with D last in each group.
    // Pooling3DOp puts D first in each group, so the pads can't be copied from one record to the
    // other as a block.
    int32_t pad_top;
    int32_t pad_left;
    int32_t pad_front;
    int32_t pad_bottom;
    int32_t pad_right;
    int32_t pad_back;
    uint32_t bias_term;
    uint8_t unused1[36] = {1};
    uint32_t activation;
    uint8_t unused2[32];
};
static_assert(sizeof(Conv3dOp) == 192);

/// Pooling.
struct PoolingOp : TovN_Op_Stru {
    uint32_t size_rule;
    uint32_t pad_type;
    // One byte wide, unlike the float of ConvOp. The seven unused bytes behind it bring the kernel
    // to offset 48.
    uint8_t pad_value;
    uint8_t unused0[7];
    // Starts as a 1 x 1 window with a stride of 1.
    uint32_t kernel_h = 1;
    uint32_t kernel_w = 1;
    uint32_t stride_h = 1;
    uint32_t stride_w = 1;
    int32_t pad_top;
    int32_t pad_left;
    int32_t pad_bottom;
    int32_t pad_right;
    // This and the three fields below start at 0, so a new record takes the maximum and isn't
    // global.
    uint32_t global_pooling;
    uint32_t pool_method;  ///< 0 max, 1 average
    uint32_t ceil_mode;
    uint32_t exact_pads;
    uint8_t unused1[24];
};
static_assert(sizeof(PoolingOp) == 120);

/// Pooling3D.
struct Pooling3DOp : TovN_Op_Stru {
    uint32_t size_rule;
    uint32_t pad_type;
    uint8_t unused0[8];
    // Kernels and strides all start at 0 here, unlike in PoolingOp, and have to be set before a
    // window makes sense.
    uint32_t kernel_d;
    uint32_t kernel_h;
    uint32_t kernel_w;
    uint32_t stride_d;
    uint32_t stride_h;
    uint32_t stride_w;
    // Front, top, left, then bottom, right, back: the trailing sides run in another axis order
    // than the leading ones. Pair them by name, not by a distance of three.
    int32_t pad_front;
    int32_t pad_top;
    int32_t pad_left;
    int32_t pad_bottom;
    int32_t pad_right;
    int32_t pad_back;
    uint32_t global_pooling;
    uint32_t pool_method;
    uint32_t ceil_mode;
    uint32_t exact_pads;
    uint8_t unused1[32];
};
static_assert(sizeof(Pooling3DOp) == 144);

/// ReLU.
struct ReLUOp : TovN_Op_Stru {
    // 0 in a new record.
    float negative_slope;
    uint8_t unused0[40];
};
static_assert(sizeof(ReLUOp) == 76);

/// Sigmoid.
struct SigmoidOp : TovN_Op_Stru {
    // One entry for each value that a byte can have, so an 8-bit input indexes it without a range
    // check. A new record holds only zeros, and the table has to be filled first.
    uint8_t lut[256];  ///< 8-bit class
    uint8_t unused0[32];
};
static_assert(sizeof(SigmoidOp) == 320);

/// Merge.
struct MergeOp : TovN_Op_Stru {
    uint8_t unused0[36];
};
static_assert(sizeof(MergeOp) == 68);

/// Dequant.
struct DequantOp : TovN_Op_Stru {
    uint8_t unused0[32];
};
static_assert(sizeof(DequantOp) == 64);

/// Dropout.
struct DropoutOp : TovN_Op_Stru {
    uint8_t unused0[36];
};
static_assert(sizeof(DropoutOp) == 68);

/// Prelu.
struct PreluOp : TovN_Op_Stru {
    int32_t multiplier;
    // 32 bits wide, unlike the single byte in ConvOp and DeConvOp.
    uint32_t shift;
    uint8_t unused0[32];
};
static_assert(sizeof(PreluOp) == 72);

/// BatchNorm.
struct BatchNormOp : TovN_Op_Stru {
    uint8_t unused0[36];
};
static_assert(sizeof(BatchNormOp) == 68);

/// Scale.
struct ScaleOp : TovN_Op_Stru {
    uint8_t unused0[4];
    // Zero in a new record, and a factor of zero would wipe out every sum, so the integer classes
    // need it set.
    int32_t multiplier;
    uint32_t shift;
    uint32_t activation;
    uint8_t unused1[32];
};
static_assert(sizeof(ScaleOp) == 80);

/// Mul.
struct MulOp : TovN_Op_Stru {
    uint8_t unused0[32];
};
static_assert(sizeof(MulOp) == 64);

/// ReLU6.
struct ReLU6Op : TovN_Op_Stru {
    uint8_t unused0[44];
};
static_assert(sizeof(ReLU6Op) == 76);

/// InstanceNorm.
struct InstanceNormOp : TovN_Op_Stru {
    // 0 in a new record, so by itself it doesn't keep a divisor away from zero.
    float epsilon;
    uint32_t affine;
    uint32_t activation;
    uint8_t unused0[32];
};
static_assert(sizeof(InstanceNormOp) == 76);

/// Normalize.
struct NormalizeOp : TovN_Op_Stru {
    // Room for four channels; an index of 4 would already be in `scale`.
    float mean[4];
    float scale[4];
    uint8_t unused0[36];
};
static_assert(sizeof(NormalizeOp) == 100);

/// FakeQuant.
struct FakeQuantOp : TovN_Op_Stru {
    uint32_t num_bits;
    uint32_t narrow_range;
    // The maximum comes before the minimum. Both are 0 in a new record, which is an empty range.
    float max;
    float min;
    uint8_t unused0[32];
};
static_assert(sizeof(FakeQuantOp) == 80);

/// Unnormalize.
struct UnnormalizeOp : TovN_Op_Stru {
    float mean[4];
    float scale[4];
    // A new record has 1 in the first of these bytes and 0 in the other 35. NormalizeOp has all 36
    // at 0, though the two records are otherwise laid out alike.
    uint8_t unused0[36] = {1};
};
static_assert(sizeof(UnnormalizeOp) == 100);

/// Tanh.
struct TanhOp : TovN_Op_Stru {
    uint8_t lut[256];  ///< 8-bit class
    uint8_t unused0[32];
};
static_assert(sizeof(TanhOp) == 320);

/// Clamp.
struct ClampOp : TovN_Op_Stru {
    uint8_t unused0[32];
};
static_assert(sizeof(ClampOp) == 64);

/// Math.
struct MathOp : TovN_Op_Stru {
    // A new record negates; 0 would mean exp. That is why this field has a start value.
    uint32_t operation = 2;  ///< 0 exp, 1 log, 2 negate, 3 sqrt
    uint8_t unused0[29];
};
// The 29 unused bytes make the size odd, so records placed one behind the other would not stay
// aligned.
static_assert(sizeof(MathOp) == 65);

/// GroupNorm.
struct GroupNormOp : TovN_Op_Stru {
    float eps;
    // Starts at 1, one group over all channels, so that a division by it is defined.
    uint32_t num_groups = 1;
    uint32_t affine_mode;
    // At offset 44, while InstanceNormOp has it at 40, since the group count comes in between.
    uint32_t activation;
    uint8_t unused0[32];
};
static_assert(sizeof(GroupNormOp) == 80);

/// SoftPlus.
struct SoftPlusOp : TovN_Op_Stru {
    uint8_t unused0[32];
};
static_assert(sizeof(SoftPlusOp) == 64);

/// HardSwish.
struct HardSwishOp : TovN_Op_Stru {
    // Two multipliers share the one shift below. AxpyOp has the same three fields in the same
    // places, but there the shift starts at 22 instead of 0.
    int32_t multiplier;
    int32_t multiplier2;
    uint32_t shift;
    uint8_t unused0[32];
};
static_assert(sizeof(HardSwishOp) == 76);

/// Gman.
struct GmanOp : TovN_Op_Stru {
    uint8_t unused0[40];
};
static_assert(sizeof(GmanOp) == 72);

/// MaxSelectNorm.
struct MaxSelectNormOp : TovN_Op_Stru {
    uint8_t unused0[4];
    float epsilon;
    float threshold;
    uint8_t unused1[32];
};
static_assert(sizeof(MaxSelectNormOp) == 76);

/// EqualSelect.
struct EqualSelectOp : TovN_Op_Stru {
    uint8_t unused0[32];
};
static_assert(sizeof(EqualSelectOp) == 64);

/// TovChannelMaxSelect.
struct TovChannelMaxSelectOp : TovN_Op_Stru {
    uint8_t unused0[36];
};
static_assert(sizeof(TovChannelMaxSelectOp) == 68);

/// LRN.
struct LRNOp : TovN_Op_Stru {
    // An odd size has a middle element: 5 reaches two channels or pixels to either side.
    uint32_t local_size = 5;
    // `k`, `alpha` and `beta` all start at 0, not at customary values, and have to come from the
    // stored graph.
    float k;
    float alpha;
    float beta;
    uint32_t region;
    uint8_t unused0[32];
};
static_assert(sizeof(LRNOp) == 84);

/// NormalizeNN.
struct NormalizeNNOp : TovN_Op_Stru {
    // Starts as the Euclidean norm, taken across channels. The small epsilon below is a start
    // value that other norms here don't have.
    float p = 2;
    uint32_t across_channels = 1;
    float epsilon = 1e-12f;
    uint8_t unused0[32];
};
static_assert(sizeof(NormalizeNNOp) == 76);

/// NPU.
struct NPUOp : TovN_Op_Stru {
    uint8_t unused0[52];
};
static_assert(sizeof(NPUOp) == 84);

/// FixPoint.
struct FixPointOp : TovN_Op_Stru {
    uint8_t unused0[36] = {1};
};
static_assert(sizeof(FixPointOp) == 68);

/// UnfixPoint.
struct UnfixPointOp : TovN_Op_Stru {
    uint8_t unused0[36] = {1};
};
static_assert(sizeof(UnfixPointOp) == 68);

/// DataTypeConvert.
struct DataTypeConvertOp : TovN_Op_Stru {
    // A new record widens, as 0 is u8 to u16.
    uint32_t convert_kind;  ///< 0 u8 to u16, 1 u16 to u8
    uint8_t unused0[32];
};
static_assert(sizeof(DataTypeConvertOp) == 68);

/// Quantize.
struct QuantizeOp : TovN_Op_Stru {
    uint8_t unused0[40] = {0, 0, 0x80, 0x3f};
};
static_assert(sizeof(QuantizeOp) == 72);

/// Upsample.
struct UpsampleOp : TovN_Op_Stru {
    float scale = 1;
    // Starts at 2 while `scale` starts at 1, so the two don't say the same in a new record.
    uint32_t stride = 2;
    uint8_t unused0[32];
};
static_assert(sizeof(UpsampleOp) == 72);

/// Upsample3d.
struct Upsample3dOp : TovN_Op_Stru {
    uint32_t factor_d = 1;
    // W comes before H here, against the order of the other records that hold both sizes of a
    // kernel or stride. Assigning by position would swap them.
    uint32_t factor_w = 1;
    uint32_t factor_h = 1;
    uint8_t unused0[32];
};
static_assert(sizeof(Upsample3dOp) == 76);

/// ResizeBilinear.
struct ResizeBilinearOp : TovN_Op_Stru {
    uint32_t align_corners;
    uint32_t half_pixel_centers;
    uint32_t out_h;
    uint32_t out_w;
    // A single byte with nothing to fill it up, so both scales behind it are at odd offsets, 49
    // and 53. Read them through the packed record.
    uint8_t frac_bits;
    float scale_h;
    float scale_w;
    uint8_t unused0[24];
};
static_assert(sizeof(ResizeBilinearOp) == 81);

/// ResizeNearest.
struct ResizeNearestOp : TovN_Op_Stru {
    uint32_t align_corners;
    // Where ResizeBilinearOp has `half_pixel_centers`. The output sizes therefore have the same
    // offsets in both, 40 and 44.
    uint8_t unused0[4];
    uint32_t out_h;
    uint32_t out_w;
    float scale_h;
    float scale_w;
    float ratio_h;
    float ratio_w;
    uint8_t unused1[24];
};
static_assert(sizeof(ResizeNearestOp) == 88);

/// Unpooling.
struct UnpoolingOp : TovN_Op_Stru {
    // Strides and output sizes start at 0 here, so each needs a value from the graph.
    int32_t stride_h;
    int32_t stride_w;
    int32_t pad_h;
    int32_t pad_w;
    int32_t out_h;
    int32_t out_w;
    uint8_t unused0[32];
};
static_assert(sizeof(UnpoolingOp) == 88);

/// Pad.
struct PadOp : TovN_Op_Stru {
    uint8_t unused0[4];
    // Pairs of begin and end in the order N, H, W, C, and then D behind a gap of four bytes. This
    // isn't the order of `Axis`, so an axis number can't serve as an index.
    int32_t pad_n_begin;
    int32_t pad_n_end;
    int32_t pad_h_begin;
    int32_t pad_h_end;
    int32_t pad_w_begin;
    int32_t pad_w_end;
    int32_t pad_c_begin;
    int32_t pad_c_end;
    uint8_t unused1[4];
    int32_t pad_d_begin;
    int32_t pad_d_end;
    uint8_t unused2[24];
};
static_assert(sizeof(PadOp) == 104);

/// MakerBorder.
struct MakerBorderOp : TovN_Op_Stru {
    uint32_t border_mode;
    float border_value;
    // Also pairs of begin and end, but in the order N, C, H, W, and with no D. PadOp has C behind
    // W.
    int32_t pad_n_begin;
    int32_t pad_n_end;
    int32_t pad_c_begin;
    int32_t pad_c_end;
    int32_t pad_top;
    int32_t pad_bottom;
    int32_t pad_left;
    int32_t pad_right;
    uint8_t unused0[32];
};
static_assert(sizeof(MakerBorderOp) == 104);

/// Crop.
struct CropOp : TovN_Op_Stru {
    // The offsets have x before y, whereas the sizes below have height before width.
    int32_t offset_x;
    int32_t offset_y;
    int32_t crop_h;
    int32_t crop_w;
    uint8_t unused0[32];
};
static_assert(sizeof(CropOp) == 80);

/// Crop_Resize.
struct CropResizeOp : TovN_Op_Stru {
    int32_t offset_x;
    int32_t offset_y;
    int32_t crop_h;
    int32_t crop_w;
    uint32_t resize_mode;
    // Width comes before height here, the reverse of `crop_h` and `crop_w` above.
    int32_t out_w;
    int32_t out_h;
    uint8_t unused0[32];
};
static_assert(sizeof(CropResizeOp) == 92);

/// CropResizeYV12ToRGB, CropResizeI420ToRGB.
struct CropResizeToRGBOp : TovN_Op_Stru {
    int32_t offset_x;
    int32_t offset_y;
    int32_t crop_h;
    int32_t crop_w;
    // Inserted ahead of `resize_mode`, so from here on each field lies 4 bytes further back than
    // in CropResizeOp: `out_w` is at 56 instead of 52.
    uint32_t channel_order;
    uint32_t resize_mode;
    int32_t out_w;
    int32_t out_h;
    uint8_t unused0[32];
};
static_assert(sizeof(CropResizeToRGBOp) == 96);

/// Crop_Rotate_Resize.
struct CropRotateResizeOp : TovN_Op_Stru {
    uint8_t unused0[8];
    int32_t crop_h;
    int32_t crop_w;
    int32_t angle;
    // The centres have x before y, but the crop and output sizes have height before width.
    int32_t center_x;
    int32_t center_y;
    int32_t dst_center_x;
    int32_t dst_center_y;
    uint8_t unused1[4];
    // 0 in a new record, not 1, so it must be set before anything is divided by it.
    float zoom;
    int32_t out_h;
    int32_t out_w;
    uint8_t unused2[32];
};
static_assert(sizeof(CropRotateResizeOp) == 116);

/// type 84, which has no name.
struct Op84 : TovN_Op_Stru {
    uint8_t unused0[28];
    // At offset 60, behind 28 bytes that nobody reads.
    int32_t out_h;
    int32_t out_w;
    uint8_t unused1[32];
};
static_assert(sizeof(Op84) == 100);

/// DepthToSpace.
struct DepthToSpaceOp : TovN_Op_Stru {
    uint8_t unused0[4];
    // A block of 1 leaves the sizes as they are, so a new record changes nothing.
    uint32_t block_size = 1;
    uint32_t data_format;
    // SpaceToDepthOp has no mode. It has four more unused bytes instead, and both records take 76
    // bytes.
    uint32_t mode;
    uint8_t unused1[28];
};
static_assert(sizeof(DepthToSpaceOp) == 76);

/// SpaceToDepth.
struct SpaceToDepthOp : TovN_Op_Stru {
    uint8_t unused0[4];
    uint32_t block_size = 1;
    uint32_t data_format;
    uint8_t unused1[32];
};
static_assert(sizeof(SpaceToDepthOp) == 76);

/// BatchToSpace.
struct BatchToSpaceOp : TovN_Op_Stru {
    // At offset 32, while the two depth operators have theirs at 36 behind four unused bytes.
    uint32_t block_size = 1;
    uint8_t unused0[32];
};
static_assert(sizeof(BatchToSpaceOp) == 68);

/// SpaceToBatch.
struct SpaceToBatchOp : TovN_Op_Stru {
    uint32_t block_size = 1;
    uint8_t unused0[36];
};
static_assert(sizeof(SpaceToBatchOp) == 72);

/// BilateralSlice.
struct BilateralSliceOp : TovN_Op_Stru {
    uint32_t has_offset;
    int32_t batch;
    int32_t grid_h;
    int32_t grid_w;
    int32_t grid_depth;
    int32_t grid_channels;
    uint8_t unused0[32];
};
static_assert(sizeof(BilateralSliceOp) == 88);

/// NV21ToRGB, RGBToNV21.
struct NV21ToRGBOp : TovN_Op_Stru {
    uint32_t channel_order;  ///< 0 RGB, 1 BGR
    // Four bytes more than in ColorOp. The fields are the same, but the sizes are 72 and 68, so
    // the two can't share a record.
    uint8_t unused0[36];
};
static_assert(sizeof(NV21ToRGBOp) == 72);

/// the other colour conversions without a crop.
struct ColorOp : TovN_Op_Stru {
    uint32_t channel_order;  ///< 0 RGB, 1 BGR
    uint8_t unused0[32];
};
static_assert(sizeof(ColorOp) == 68);

/// InnerProduct.
struct InnerProductOp : TovN_Op_Stru {
    // The multiplier and shift come first here, ahead of the sizes, unlike in ConvOp.
    int32_t multiplier;
    uint32_t shift;
    uint32_t num_output = 1;
    uint32_t bias_term;
    int32_t out_dims[4] = {1, 1, 1, 1};
    uint32_t activation;
    uint8_t unused0[28];
};
static_assert(sizeof(InnerProductOp) == 96);

/// Softmax.
struct SoftmaxOp : TovN_Op_Stru {
    uint32_t axis = 1;
    // `inner` and `outer` start at 1, the neutral value for products of sizes.
    int32_t inner = 1;
    int32_t outer = 1;
    uint8_t unused0[4];
    // One 16-bit entry for each value of a byte, 512 bytes in all. Like the other tables it is
    // zero until filled.
    uint16_t exp_table[256];  ///< 8-bit class
    uint8_t unused1[32];
};
static_assert(sizeof(SoftmaxOp) == 592);

/// Permute.
struct PermuteOp : TovN_Op_Stru {
    // Starts as a real reordering and not as 0, 1, 2, 3, so a new record doesn't leave the axes in
    // place. The strides and the count below are still 0 then.
    uint32_t order[4] = {0, 2, 3, 1};
    int32_t in_strides[4];
    int32_t out_strides[4];
    int32_t count;
    uint32_t num_axes = 4;
    uint8_t unused0[36] = {1};
};
static_assert(sizeof(PermuteOp) == 124);

/// Flatten.
struct FlattenOp : TovN_Op_Stru {
    uint8_t unused0[37];
};
// 69 bytes, another size that isn't a multiple of 4.
static_assert(sizeof(FlattenOp) == 69);

/// Concat.
struct ConcatOp : TovN_Op_Stru {
    uint32_t axis = 1;
    // Room for ten inputs. An eleventh entry would overwrite `shift`, so loops over the inputs
    // have to stop at 10.
    int32_t multipliers[10];
    uint32_t shift = 22;
    uint32_t activation;
    uint8_t unused0[32];
};
static_assert(sizeof(ConcatOp) == 116);

/// Reshape.
struct ReshapeOp : TovN_Op_Stru {
    int32_t shape[4] = {1, 1, 1, 1};
    uint32_t reorder;
    // The depth stands apart from the other four sizes, behind `reorder`. A loop over `shape`
    // misses it.
    int32_t shape_d = 1;
    uint8_t unused0[28];
};
static_assert(sizeof(ReshapeOp) == 84);

/// What an Eltwise operator makes of its inputs.
enum EltwiseMethod : uint32_t {
    // Stored in graphs as numbers, so the values can't be reordered. New ones belong right before
    // `kEltwiseMethods`, which is now 7 and bounds the known methods.
    TOVN_ELTWISEMETHOD_PROD = 0,
    TOVN_ELTWISEMETHOD_SUM,
    TOVN_ELTWISEMETHOD_MAX,
    kEltwiseProductToo,
    kEltwiseMin,
    kEltwiseDifference,
    kEltwiseQuotient,
    kEltwiseMethods
};

/// Eltwise.
struct EltwiseOp : TovN_Op_Stru {
    // A sum unless the graph says otherwise, since 0 would be a product. The remaining fields lie
    // as in ConcatOp.
    uint32_t operation = TOVN_ELTWISEMETHOD_SUM;
    int32_t multipliers[10];
    uint32_t shift = 22;
    uint32_t activation;
    uint8_t unused0[32];
};
static_assert(sizeof(EltwiseOp) == 116);

/// Slice.
struct SliceOp : TovN_Op_Stru {
    uint32_t axis;
    // Both arrays have ten entries; `num_slices` has to stay within what they hold.
    int32_t slice_points[10];
    int32_t sizes[10];
    int32_t outer;
    int32_t inner;
    uint32_t num_slices;
    uint8_t unused0[32];
};
static_assert(sizeof(SliceOp) == 160);

/// ShuffChannel.
struct ShuffChannelOp : TovN_Op_Stru {
    uint32_t group = 1;
    uint8_t unused0[8];
    int32_t channels_per_group;
    // For example, 12 channels with 2 groups of 3 in each section make two sections.
    int32_t batches;  ///< sections of so many groups; 0: one, with all channels
    uint8_t unused1[24];
};
static_assert(sizeof(ShuffChannelOp) == 76);

/// Priorbox.
struct PriorboxOp : TovN_Op_Stru {
    int32_t img_h;
    int32_t img_w;
    float step_h;
    float step_w;
    float variance[4];
    // Each array in this record is followed by the number of its entries in use: up to 4
    // variances, and up to 30 of each of the others. All counts start at 0, so the zeros in the
    // arrays aren't taken for values.
    uint32_t variance_count;
    float min_sizes[30];
    uint32_t min_size_count;
    float max_sizes[30];
    uint32_t max_size_count;
    float aspect_ratios[30];
    uint32_t aspect_ratio_count;
    // Half a step, which puts a box in the middle of its cell.
    float offset = 0.5f;
    int32_t num_priors;
    uint8_t unused0[4] = {1};
    uint32_t clip;
    uint8_t unused1[32];
};
static_assert(sizeof(PriorboxOp) == 488);

/// Transpose.
struct TransposeOp : TovN_Op_Stru {
    uint8_t unused0[8];
    // All 0 in a new record, which names the first axis five times and isn't a permutation. It has
    // to be filled in.
    int32_t perm[5];
    int32_t extents[5];  ///< of the tensor as `perm` counts its axes; all 0: those that it has
    uint8_t unused1[32];

    // One extent other than 0 is enough: 1, 8, 0, 0, 0 gives true. A new record gives false, so
    // the tensor's own sizes count.
    bool countsItsOwnAxes() const {
        return extents[0] || extents[1] || extents[2] || extents[3] || extents[4];
    }
};
static_assert(sizeof(TransposeOp) == 112);

/// Squeeze.
struct SqueezeOp : TovN_Op_Stru {
    int32_t shape[4] = {1, 1, 1, 1};
    uint8_t unused0[32];
};
static_assert(sizeof(SqueezeOp) == 80);

/// Mean.
struct MeanOp : TovN_Op_Stru {
    uint8_t unused0[4] = {2};
    // Both axes start at 0, which is also a valid axis number, so an axis that wasn't set can't be
    // told from N.
    uint32_t axis_a;
    uint32_t axis_b;
    uint8_t unused1[8];
    int32_t out_dims[4] = {1, 1, 1, 1};
    uint8_t unused2[32];
};
static_assert(sizeof(MeanOp) == 100);

/// Reduction.
struct ReductionOp : TovN_Op_Stru {
    uint32_t reduce_op;  ///< 0 mean, 1 sum, 5 max
    // One field per axis in the order of `Axis`, N, C, H, W, D, all 0 in a new record.
    uint32_t reduce_n;
    uint32_t reduce_c;
    uint32_t reduce_h;
    uint32_t reduce_w;
    uint32_t reduce_d;
    uint8_t unused0[36];
};
static_assert(sizeof(ReductionOp) == 92);

/// ShuffChannelConcat.
struct ShuffChannelConcatOp : TovN_Op_Stru {
    // The axis, multipliers and shift lie as in ConcatOp. Where that has its activation, at offset
    // 80, this record has unused bytes.
    uint32_t concat_axis = 1;
    int32_t multipliers[10];
    uint32_t shift = 22;
    uint8_t unused0[36];
};
static_assert(sizeof(ShuffChannelConcatOp) == 116);

/// Tile.
struct TileOp : TovN_Op_Stru {
    int32_t shape[4];
    uint8_t unused0[4];
    // Starts at 0 and not at 1, so a new record doesn't stand for a plain copy.
    int32_t repeats[4];
    uint8_t unused1[4];
    int32_t shape_d;
    uint8_t unused2[8];
};
static_assert(sizeof(TileOp) == 84);

/// Axpy.
struct AxpyOp : TovN_Op_Stru {
    int32_t multiplier;
    int32_t multiplier2;
    // Shared by both multipliers.
    uint32_t shift = 22;
    uint32_t activation;
    uint8_t unused0[32];
};
static_assert(sizeof(AxpyOp) == 80);

/// DetectionOutput.
struct DetectionOutputOp : TovN_Op_Stru {
    uint32_t num_classes;
    uint8_t unused0[8] = {1};
    uint32_t background_label_id;
    float nms_threshold = 0.3f;
    uint32_t nms_top_k = 1;
    uint8_t unused1[12] = {0, 0, 0x80, 0x3f, 1};
    // Signed, unlike `nms_top_k`, because it starts at -1, which can't be a number of boxes.
    // Compare it before converting it to an unsigned type.
    int32_t keep_top_k = -1;
    float confidence_threshold;
    uint8_t unused2[40];
};
static_assert(sizeof(DetectionOutputOp) == 116);

/// ConstExpand.
struct ConstExpandOp : TovN_Op_Stru {
    float value;
    // Starts at 1, so a new record describes a single element of value 0.
    int32_t count = 1;
    uint32_t axis;
    uint8_t unused0[32];
};
static_assert(sizeof(ConstExpandOp) == 76);

/// StrideSlice.
struct StrideSliceOp : TovN_Op_Stru {
    // -1 is no axis, as they count from 0 to 4, so a new record names none. Entry i of the four
    // arrays belongs together; strides start at 1 because a step of 0 would never reach the end.
    int32_t axes[5] = {-1, -1, -1, -1, -1};
    int32_t begin[5];
    int32_t end[5];
    int32_t strides[5] = {1, 1, 1, 1, 1};
    uint8_t unused0[32];
};
static_assert(sizeof(StrideSliceOp) == 144);

/// LSTM.
struct LSTMOp : TovN_Op_Stru {
    uint8_t unused0[4];
    // 0 in a new record; the graph has to supply it.
    int32_t hidden_size;
    uint8_t unused1[36];
};
static_assert(sizeof(LSTMOp) == 76);

/// MatMul.
struct MatMulOp : TovN_Op_Stru {
    uint8_t unused0[32];
};
static_assert(sizeof(MatMulOp) == 64);

#pragma pack(pop)

}  // namespace tov::nn
