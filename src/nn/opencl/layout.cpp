// Operators that give elements another place, and the camera's picture formats.
#include "nn/graph/move.h"
#include "nn/opencl/constants.h"

namespace tov::nn::opencl {
namespace {

bool sameTypes(const Call& c) { return c.in().data_type == c.out().data_type; }
/// Types, and volumes of one plane.
bool samePlanes(const Call& c) { return sameTypes(c) && c.in().dims[4] == 1 && c.out().dims[4] == 1; }

struct ConstExpand : SingleKernel<ConstExpand> {
    static constexpr const char* kKernel = "constexpand_axis_c";
    static bool fits(const Call& c) {
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        return c.record<ConstExpandOp>().axis == kAxisC && std::equal(in + 2, in + 5, out + 2) &&
               in[1] <= out[1] && sameTypes(c);
    }
    static NetStatus bind(const Call& c) {
        return c.record<ConstExpandOp>().axis == kAxisC ? SingleKernel::bind(c) : NetStatus::invalid;
    }
    static void arguments(const Call& c, Arguments& a) {
        a.volumes(c.in()).volumes(c.out()).numbers(float{c.record<ConstExpandOp>().value});
    }
};

/// Blocks of 2 x 2 pixels, from four channels or images.
struct DepthToSpace : SingleKernel<DepthToSpace> {
    static constexpr const char* kKernel = "depth2space";
    static bool fits(const Call& c) {
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        return samePlanes(c) && c.record<DepthToSpaceOp>().block_size == 2 && out[3] == 2 * in[3] &&
               out[2] == 2 * in[2] && in[1] == 4 * out[1];
    }
    static void arguments(const Call& c, Arguments& a) {
        a.memory(dataOf(c.in())).numbers(c.in().dims[1]).pitches(c.in());
        a.memory(dataOf(c.out())).numbers(c.out().dims[1]).pitches(c.out());
        a.numbers(c.record<DepthToSpaceOp>().mode);
    }
};

struct BatchToSpace : SingleKernel<BatchToSpace> {
    static constexpr const char* kKernel = "depth2space";
    static bool fits(const Call& c) {
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        return samePlanes(c) && c.record<BatchToSpaceOp>().block_size == 2 && out[3] == 2 * in[3] &&
               out[2] == 2 * in[2] && in[1] == out[1] && in[0] == 4 * out[0];
    }
    static void arguments(const Call& c, Arguments& a) {
        // Four neighbouring images are one with as many groups of channels.
        constexpr uint32_t kGroups = 0;
        a.memory(dataOf(c.in())).numbers(4 * c.in().dims[1]).pitches(c.in());
        a.memory(dataOf(c.out())).numbers(c.out().dims[1]).pitches(c.out()).numbers(kGroups);
    }
};

struct SpaceToDepth : SingleKernel<SpaceToDepth> {
    static constexpr const char* kKernel = "space2depth";
    static bool fits(const Call& c) {
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        return samePlanes(c) && c.record<SpaceToDepthOp>().block_size == 2 && 2 * out[3] == in[3] &&
               2 * out[2] == in[2] && out[1] == 4 * in[1] && out[3] >= 4;
    }
    static void arguments(const Call& c, Arguments& a) {
        constexpr uint32_t kNeighbours = 1;
        a.memory(dataOf(c.in())).numbers(c.in().dims[1]).pitches(c.in());
        a.memory(dataOf(c.out())).numbers(c.out().dims[1]).pitches(c.out()).numbers(kNeighbours);
    }
};

struct SpaceToBatch : SingleKernel<SpaceToBatch> {
    static constexpr const char* kKernel = "space2depth";
    static bool fits(const Call& c) {
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        return samePlanes(c) && c.record<SpaceToBatchOp>().block_size == 2 && 2 * out[3] == in[3] &&
               2 * out[2] == in[2] && out[0] == 4 * in[0] && out[1] == in[1] && out[3] >= 4;
    }
    static void arguments(const Call& c, Arguments& a) {
        constexpr uint32_t kGroups = 0;
        a.memory(dataOf(c.in())).numbers(c.in().dims[1]).pitches(c.in());
        a.memory(dataOf(c.out())).numbers(4 * c.out().dims[1]).pitches(c.out()).numbers(kGroups);
    }
    static NetStatus work(const Call& c, Arguments& a) {
        const int32_t* const out = c.out().dims;
        return a.work(out[3], out[2], out[4], 4 * out[1], out[0] / 4);
    }
};

/// All elements in the same order, into other sizes.
struct Flatten : SingleKernel<Flatten> {
    static constexpr const char* kKernel = "reshape_chw";
    static bool fits(const Call& c) {
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        return samePlanes(c) && in[0] == out[0] && out[3] == 1 && out[2] == 1 &&
               out[1] == in[1] * in[2] * in[3];
    }
    static void arguments(const Call& c, Arguments& a) { a.planes(c.in()).planes(c.out()); }
};
struct Reshape : SingleKernel<Reshape> {
    static bool fits(const Call& c) { return samePlanes(c) && elementsOf(c.in()) == elementsOf(c.out()); }
    static const char* kernel(const Call& c) {
        constexpr uint32_t kChannelsLast = 4;
        return c.record<ReshapeOp>().reorder == kChannelsLast ? "reshape_hwc" : "reshape_chw";
    }
    static void arguments(const Call& c, Arguments& a) { a.planes(c.in()).planes(c.out()); }
};

struct Permute : SingleKernel<Permute> {
    static constexpr const char* kKernel = "permute";
    static bool fits(const Call& c) {
        uint32_t axes = 0;
        for (const uint32_t axis : c.record<PermuteOp>().order) axes |= axis < 4 ? 1u << axis : 0;
        return samePlanes(c) && axes == 15;
    }
    static void arguments(const Call& c, Arguments& a) {
        for (const TovN_Blob_Stru* const blob : {&c.in(), &c.out()}) {
            a.memory(dataOf(*blob)).numbers(blob->dims[3], blob->dims[2]).pitches(*blob);
        }
        for (uint32_t i = 12; i < 20; ++i) a.numbers(c.word(i));
        for (uint32_t i = 8; i < 12; ++i) a.numbers(c.word(i));
        a.numbers(c.word(21));
    }
};

/// Exchanges height and width.
struct Transpose : SingleKernel<Transpose> {
    static constexpr const char* kKernel = "transpose";
    static bool fits(const Call& c) {
        constexpr int32_t kOnly[] = {0, 1, 2, 4, 3};
        const auto& op = c.record<TransposeOp>();
        return std::equal(std::begin(kOnly), std::end(kOnly), op.perm);
    }
    static void arguments(const Call& c, Arguments& a) {
        a.tensor(c.in()).tensor(c.out()).numbers(c.word(19), c.word(18));
    }
};

struct ShuffleChannel : SingleKernel<ShuffleChannel> {
    static constexpr const char* kKernel = "shuffle_channel";
    static bool fits(const Call& c) {
        auto& op = c.record<ShuffChannelOp>();
        const int32_t channels = c.in().dims[1], groups = static_cast<int32_t>(op.group);
        if (op.batches == 0) {
            op.channels_per_group = groups > 0 ? channels / groups : 0;
            op.batches = 1;
        }
        return sameSizes(c) && groups > 0 && op.channels_per_group > 0 && op.batches > 0 &&
               channels / groups / op.channels_per_group == op.batches &&
               channels % (groups * op.channels_per_group) == 0;
    }
    static void arguments(const Call& c, Arguments& a) {
        const auto& op = c.record<ShuffChannelOp>();
        a.planes(c.in()).planes(c.out());
        a.numbers(op.batches > 0 ? c.in().dims[1] / op.batches : 0, op.group, op.channels_per_group);
    }
};

/// One pixel over a plane, or the channels again and again.
struct Tile : SingleKernel<Tile> {
    static constexpr const char* kNames[] = {"tile_axis_hw", "tile_axis_c"};
    static uint32_t& mode(const Call& c) { return c.state<SingleState>().parameters[0]; }
    static const char* kernel(const Call& c) {
        return mode(c) < std::size(kNames) ? kNames[mode(c)] : nullptr;
    }
    static bool fits(const Call& c) { return mode(c) == modeFor(c) && mode(c) < std::size(kNames); }
    static NetStatus prepare(const Call& c) {
        mode(c) = modeFor(c);
        return SingleKernel::prepare(c);
    }
    static void arguments(const Call& c, Arguments& a) {
        a.memory(dataOf(c.in())).numbers(c.in().dims[4], c.in().dims[1]).pitches(c.in()).tensor(c.out());
    }

  private:
    static uint32_t modeFor(const Call& c) {
        const int32_t *const in = c.in().dims, *const out = c.out().dims;
        const bool single = in[3] == 1 && in[2] == 1 && in[4] == 1 && out[4] == 1 && in[1] == out[1];
        const bool whole = std::equal(in + 2, in + 5, out + 2) && out[1] % in[1] == 0;
        return !sameTypes(c) || in[0] != out[0] ? 2 : single ? 0 : whole ? 1 : 2;
    }
};

/// Rows of luma, and rows of chroma pairs below them or in a second channel.
bool holdsPicture(const TovN_Blob_Stru& yuv, const TovN_Blob_Stru& colours) {
    const int32_t w = colours.dims[3], h = colours.dims[2];
    const bool below = yuv.dims[1] == 1 && yuv.dims[2] == (h + 1) / 2 * 2 + (h + 1) / 2;
    const bool beside = yuv.dims[1] == 2 && yuv.dims[2] == h;
    return (below || beside) && yuv.dims[3] == w && colours.dims[1] == 3 &&
           yuv.data_type == colours.data_type;
}

struct NV21ToRGB : SingleKernel<NV21ToRGB> {
    static constexpr const char* kKernel = "nv21_to_rgb";
    static bool fits(const Call& c) { return holdsPicture(c.in(), c.out()); }
    static NetStatus prepare(const Call& c) {
        if (!fits(c)) return NetStatus::invalid;
        if (c.in().layout != TOVN_LAYOUT_NV12) c.in().layout = TOVN_LAYOUT_NV21;
        return NetStatus::ok;
    }
    static void arguments(const Call& c, Arguments& a) {
        a.planes(c.in()).planes(c.out());
        a.numbers(uint32_t{c.record<NV21ToRGBOp>().channel_order == 0},
                  uint32_t{c.in().layout == TOVN_LAYOUT_NV12});
    }
    static NetStatus work(const Call& c, Arguments& a) {
        return a.work(c.out().dims[3], c.out().dims[2], 1, 1, 1);
    }
};

struct RGBToNV21 : SingleKernel<RGBToNV21> {
    static constexpr const char* kKernel = "rgb_to_nv21";
    static bool fits(const Call& c) { return holdsPicture(c.out(), c.in()); }
    static NetStatus prepare(const Call& c) {
        if (!fits(c)) return NetStatus::invalid;
        if (c.out().layout != TOVN_LAYOUT_NV12) c.out().layout = TOVN_LAYOUT_NV21;
        return NetStatus::ok;
    }
    static void arguments(const Call& c, Arguments& a) {
        a.planes(c.in()).planes(c.out());
        a.numbers(uint32_t{c.record<NV21ToRGBOp>().channel_order == 0},
                  uint32_t{c.out().layout == TOVN_LAYOUT_NV12});
    }
    static NetStatus work(const Call& c, Arguments& a) {
        return a.work(c.in().dims[3], c.in().dims[2], 1, 1, 1);
    }
};

}  // namespace
}  // namespace tov::nn::opencl

OCL_OPERATOR(DepthToSpace, 0x115)
OCL_OPERATOR(Flatten, 0x117)
OCL_OPERATOR(Permute, 0x119)
OCL_OPERATOR(Reshape, 0x11d)
OCL_OPERATOR(ShuffleChannel, 0x120)
OCL_OPERATOR(SpaceToDepth, 0x123)
OCL_OPERATOR(Transpose, 0x124)
OCL_OPERATOR(Tile, 0x136)
OCL_OPERATOR(ConstExpand, 0x1c2)
OCL_OPERATOR(NV21ToRGB, 0x261)
OCL_OPERATOR(RGBToNV21, 0x262)
OCL_OPERATOR(BatchToSpace, 0x2ba)
OCL_OPERATOR(SpaceToBatch, 0x2bb)
