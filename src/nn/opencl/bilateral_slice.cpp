/*
 * Checks and binds what the kernel bilateral_slice_apply needs: a coarse grid, a guide of one
 * channel and an image. The sizes that fits has compared are taken as given when the arguments are
 * set.
 */
#include "nn/opencl/op.h"

namespace tov::nn::opencl {
namespace {

/// Coefficients from a coarse grid, found by place and by a guide's value, for each pixel of an image.
struct BilateralSlice : SingleKernel<BilateralSlice> {
    static constexpr const char* kKernel = "bilateral_slice_apply";
    static bool fits(const Call& c) {
        if (c.inputs() != 3) return false;
        const auto& op = c.record<BilateralSliceOp>();
        const TovN_Blob_Stru &grid = c.in(), &guide = c.in(1), &image = c.in(2), &out = c.out();
        const auto samePlane = [](const TovN_Blob_Stru& a, const TovN_Blob_Stru& b) {
            return a.dims[2] == b.dims[2] && a.dims[3] == b.dims[3];
        };
        // The grid's plane must match the record exactly, while its other dimensions may hold more
        // than depth times channels.
        const bool cells =
            grid.dims[2] == op.grid_h && grid.dims[3] == op.grid_w &&
            int64_t{grid.dims[0]} * grid.dims[1] * grid.dims[4] >= int64_t{op.grid_depth} * op.grid_channels;
        // Each output channel takes a coefficient for every image channel, and one more for an
        // offset. Three channels in and out with an offset need 3 * 4 = 12 grid channels.
        const int64_t each = int64_t{image.dims[1]} + (op.has_offset ? 1 : 0);
        return samePlane(guide, image) && samePlane(out, guide) && guide.dims[1] == 1 &&
               image.data_type == out.data_type && cells && op.grid_channels >= out.dims[1] * each;
    }
    static void arguments(const Call& c, Arguments& a) {
        const auto& op = c.record<BilateralSliceOp>();
        const TovN_Blob_Stru& image = c.in(2);
        const int32_t each = image.dims[1] + (op.has_offset ? 1 : 0);
        // Reciprocals of width and height, which turn a pixel's place into a fraction of the
        // picture.
        a.tensor(image).numbers(1.0f / static_cast<float>(image.dims[3]),
                                1.0f / static_cast<float>(image.dims[2]));
        a.numbers(image.dims[1]).tensor(c.in(1)).tensor(c.in()).tensor(c.out());
        a.numbers(c.word(10), c.word(11), c.word(12), each, c.out().dims[1] * each);
    }
};

}  // namespace
}  // namespace tov::nn::opencl

OCL_OPERATOR(BilateralSlice, 0x189)
