// Layers that only move values: concat, slice, permute, flatten, reshape, channel shuffle.
#include <algorithm>
#include <array>

#include "base/buf.h"
#include "qcnn/kernels/kernels.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

/// Along one axis of a map: `blocks` blocks, `pitch` floats apart, in each of which the map's share is one
/// run of `length` floats.
struct Runs {
    // Points at the first float of the share; alongAxis moves it on through the whole as parts are
    // dealt with.
    float* data;
    int blocks;
    // Stays 0 where there is a single block, since it is then multiplied by block number 0 alone.
    ptrdiff_t pitch;
    int length;
};

// The block count comes from `from`, so `to` needs at least as many blocks. The length is passed
// separately because the whole's own run is usually longer than the part's: a part 2 wide in a
// whole 5 wide copies 2 floats per row, stepping 2 on one side and 5 on the other.
void copyRuns(const Runs& from, const Runs& to, int length) {
    for (int b = 0; b < from.blocks; ++b) {
        std::copy_n(from.data + b * from.pitch, length, to.data + b * to.pitch);
    }
}

/// What one of several maps adds to, or takes from, the whole along `axis`. Blocks of the columns of images
/// are the rows of all planes, so those are handled plane by plane.
Runs runsOf(const QCNNIMG& m, int axis, int channel, int planeSize) {
    switch (axis) {
        case 0x100:
            return {m.pfImgData, 1, 0, m.iImgWth};
        case 0x200:
            // Rows of a two-dimensional map follow one another without gaps, so stacking along the
            // rows is one contiguous run.
            return {m.pfImgData, 1, 0, pixelsOf(m)};
        case 0x201:
            // Joining columns interleaves the parts row by row, hence one block per row.
            return {m.pfImgData, m.iImgHgt, m.iImgWth, m.iImgWth};
        case 0x300:
            // Whole planes move together with their padding, so part and whole must have the same
            // plane pitch for the planes to line up.
            return {m.pfImgData, 1, 0, m.iImgChnl * m.iImgPitch};
        case 0x301:
            // Within one plane the rows are contiguous again, so the part's share of that plane is
            // a single run.
            return {m.pfImgData + static_cast<ptrdiff_t>(channel) * planeSize, 1, 0, pixelsOf(m)};
        default:
            return {m.pfImgData + static_cast<ptrdiff_t>(channel) * planeSize, m.iImgHgt, m.iImgWth,
                    m.iImgWth};
    }
}

// The high byte of an axis repeats the number of dimensions and the low byte counts from the
// outermost axis: 0x300 is the channels, 0x301 the rows and 0x302 the columns of a
// three-dimensional map.
bool knownAxis(int dims, int axis) {
    return (dims == 1 && axis == 0x100) || (dims == 2 && (axis == 0x200 || axis == 0x201)) ||
           (dims == 3 && axis >= 0x300 && axis <= 0x302);
}

/// The sizes that all inputs share, and how the log names the first that doesn't.
bool fitsFirst(const QCNNIMG& first, const QCNNIMG& m, int i, int axis) {
    // The size along the joined axis may differ, so each case below tests just the remaining ones.
    // Sizes left out here, such as the channels for 0x200, are compared later by fitWhole.
    const bool channels = first.iImgChnl == m.iImgChnl, rows = first.iImgHgt == m.iImgHgt,
               columns = first.iImgWth == m.iImgWth;
    switch (axis) {
        case 0x200:
            if (columns) return true;
            QCNN_LOG("pstInpTensor->pstTensData[0].iImgWth: %d, pstInpTensor->pstTensData[%d].iImgWth: %d\n",
                     first.iImgWth, i, m.iImgWth);
            return false;
        case 0x201:
            if (rows) return true;
            QCNN_LOG("iInpImgHgt: %d, pstInpTensor->pstTensData[%d].iImgHgt: %d\n", first.iImgHgt, i,
                     m.iImgHgt);
            return false;
        case 0x300:
            if (rows && columns) return true;
            QCNN_LOG(
                "pstInpTensor->pstTensData[0].iImgWth: %d, pstInpTensor->pstTensData[%d].iImgWth: %d, "
                "pstInpTensor->pstTensData[0].iImgHgt: %d, pstInpTensor->pstTensData[%d].iImgHgt: %d\n",
                first.iImgWth, i, m.iImgWth, first.iImgHgt, i, m.iImgHgt);
            return false;
        case 0x301:
            if (channels && columns) return true;
            QCNN_LOG(
                "pstInpTensor->pstTensData[0].iImgWth: %d, pstInpTensor->pstTensData[%d].iImgWth: %d, "
                "pstInpTensor->pstTensData[0].iImgChnl: %d, pstInpTensor->pstTensData[%d].iImgChnl: %d\n",
                first.iImgWth, i, m.iImgWth, first.iImgChnl, i, m.iImgChnl);
            return false;
        case 0x302:
            if (channels && rows) return true;
            QCNN_LOG(
                "pstInpTensor->pstTensData[0].iImgHgt: %d, pstInpTensor->pstTensData[%d].iImgHgt: %d, "
                "pstInpTensor->pstTensData[0].iImgChnl: %d, pstInpTensor->pstTensData[%d].iImgChnl: %d\n",
                first.iImgHgt, i, m.iImgHgt, first.iImgChnl, i, m.iImgChnl);
            return false;
        default:
            // For 0x100 the lengths may differ freely, and fitWhole checks the rest.
            return true;
    }
}

/// Whether the parts, side by side along the axis, lie within the whole and share its other sizes.
bool fitWhole(const QCNNTENS& parts, const QCNNIMG& whole, int axis) {
    const auto sizes = [](const QCNNIMG& m) { return std::array{m.iImgChnl, m.iImgHgt, m.iImgWth}; };
    const auto room = sizes(whole);
    // Turns the axis into an index into {channels, rows, columns}: 0x302 gives 3 - 3 + 2 = 2, the
    // columns, and 0x200 gives 3 - 2 + 0 = 1, the rows.
    const size_t along = static_cast<size_t>(3 - (axis >> 8) + (axis & 0xFF));
    // Summed in 64 bits so that many large parts can't overflow and seem to fit.
    int64_t used = 0;
    for (int i = 0; i < parts.iTensLen; ++i) {
        auto part = sizes(parts.pstTensData[i]);
        used += part[along];
        // Replaces the size along the axis by the whole's, so that the array comparison judges the
        // other two sizes alone.
        part[along] = room[along];
        if (part != room) return false;
    }
    // The parts may fall short of the whole; what lies beyond them is then neither written by
    // concat nor read by slice.
    return used <= room[along];
}

/// Walks over `parts` along the axis, and over the planes where an axis lies within them.
/// `copy(part's runs, whole's runs)`.
template <class Copy>
void alongAxis(const QCNNTENS& parts, const QCNNIMG& whole, int axis, bool packedParts, Copy copy) {
    // Axes 0x301 and 0x302 lie within a plane, so the walk is repeated per plane; the other axes
    // are covered by one pass.
    const int planes = axis > 0x300 ? whole.iImgChnl : 1;
    for (int c = 0; c < planes; ++c) {
        Runs all = runsOf(whole, axis, c, whole.iImgPitch);
        for (int i = 0; i < parts.iTensLen; ++i) {
            const QCNNIMG& m = parts.pstTensData[i];
            // With `packedParts` the distance between a part's planes is derived from its pixel
            // count instead of its iImgPitch. This matters for 0x301 and 0x302, where runsOf uses
            // that distance.
            const Runs part = runsOf(m, axis, c, packedParts ? planePitch(pixelsOf(m)) : m.iImgPitch);
            copy(part, all);
            // The next part starts where this one ended. With columns and parts 2 and 3 wide, the
            // second begins at column 2 of the rows, and the whole's pitch keeps it there from row
            // to row.
            all.data += part.length;
        }
    }
}

// All checks come before the first copy, so a refused call leaves `out` untouched. A refusal
// returns 644, whatever its cause.
uint32_t concat(const QCNNTENS& in, int dims, int axis, const QCNNIMG& out) {
    if (!knownAxis(dims, axis)) {
        if (dims == 2) {
            QCNN_LOG("iAxis: %d \n", axis);
        } else if (dims == 3) {
            QCNN_LOG("iAxis: %d\n", axis);
        } else {
            QCNN_LOG("concat not supported\n");
        }
        return 644;
    }
    // Input 0 is compared with itself, which passes. With no inputs the loop doesn't run, so
    // element 0 isn't read, and the call below ends with 0 and nothing written.
    for (int i = 0; i < in.iTensLen; ++i) {
        if (!fitsFirst(in.pstTensData[0], in.pstTensData[i], i, axis)) return 644;
    }
    if (in.iTensLen < 1) return 0;
    if (!fitWhole(in, out, axis)) {
        QCNN_LOG("concat not supported\n");
        return 644;
    }
    // Inputs are read with their own iImgPitch, hence `false`.
    alongAxis(in, out, axis, false,
              [](const Runs& part, const Runs& all) { copyRuns(part, all, part.length); });
    return 0;
}

// The reverse of concat: the same walk, but the values flow from the whole into the parts. Null
// arguments give 659, an unknown axis or parts that don't fit give 660.
uint32_t slice(const QCNNIMG* in, int dims, int axis, const QCNNTENS* out) {
    if (!in || !out) {
        QCNN_LOG("pstInImage: %p, pstOutTensor: %p\n", in, out);
        return 659;
    }
    if (!knownAxis(dims, axis)) {
        if (dims == 2 || dims == 3) {
            QCNN_LOG("Dims: %d,  Axis: %d\n", dims, axis);
        } else {
            QCNN_LOG("slice not supported\n");
        }
        return 660;
    }
    if (!fitWhole(*out, *in, axis)) {
        QCNN_LOG("slice not supported\n");
        return 660;
    }
    // The arguments of copyRuns are swapped against concat, while the length is still the part's,
    // since the whole's run spans all parts.
    alongAxis(*out, *in, axis, true,
              [](const Runs& part, const Runs& all) { copyRuns(all, part, part.length); });
    return 0;
}

// The sizes come from the input alone, so `out` must already be laid out for the permuted map.
// Input and output must be separate buffers for a real reordering, because values are written
// while others are still to be read.
uint32_t permute(const QCNNIMG* in, int order, const QCNNIMG* out) {
    if (!in || !out) {
        QCNN_LOG("pstInpImg: %p, pstOutImg: %p\n", in, out);
        return 770;
    }
    if (!in->pfImgData || !out->pfImgData) {
        QCNN_LOG("pstInpImg->pfImgData: %p, pstOutImg->pfImgData: %p\n", in->pfImgData, out->pfImgData);
        return 771;
    }
    if (order < 0 || order > 5) {
        QCNN_LOG("premute op not supported \n");
        return 772;
    }
    // Which input axis becomes the output's planes, rows, columns.
    static constexpr int kAxes[6][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};
    const int size[3] = {in->iImgChnl, in->iImgHgt, in->iImgWth};
    // Floats between neighbours along the input's planes, rows and columns, in the same order as
    // `size`, so one axis number indexes both.
    const ptrdiff_t step[3] = {in->iImgPitch, in->iImgWth, 1};
    const int* const axes = kAxes[order];
    for (int c = 0; c < size[axes[0]]; ++c) {
        float* to = planeOf(*out, c);
        for (int y = 0; y < size[axes[1]]; ++y) {
            // For order 4 the axes are {2, 0, 1}: output plane c is input column c, output row y
            // is input channel y, and x walks down the input's rows. `from` thus starts at c + y *
            // pitch and advances by the input's width.
            const float* from = in->pfImgData + c * step[axes[0]] + y * step[axes[1]];
            for (int x = 0; x < size[axes[2]]; ++x, from += step[axes[2]]) *to++ = *from;
        }
    }
    return 0;
}

/// Copies planes of `pixels` floats that lie `from` and `to` floats apart.
void copyPlanes(const float* in, ptrdiff_t from, float* out, ptrdiff_t to, int planes, int pixels) {
    for (int c = 0; c < planes; ++c, in += from, out += to) std::copy_n(in, pixels, out);
}

uint32_t flatten(const QCNNIMG* in, int axis, int endAxis, const QCNNIMG* out) {
    if (!in || !out) {
        QCNN_LOG("pstInImg: %p, pstOutImg: %p\n", in, out);
        return 802;
    }
    if (!in->pfImgData || !out->pfImgData) {
        QCNN_LOG("pstInImg->pfImgData: %p, pstOutImg->pfImgData: %p\n", in->pfImgData, out->pfImgData);
        return 803;
    }
    // The accepted pairs are (0, 1), (0, 2) and (1, 2).
    if (!((axis == 0 && (endAxis == 1 || endAxis == 2)) || (axis == 1 && endAxis == 2))) {
        QCNN_LOG("iAxis: %d, iEndAxis: %d\n", axis, endAxis);
        return 804;
    }
    // The axes no longer matter here, because flattening keeps the order of values and just closes
    // the gaps between planes. Three planes of 5 pixels, 8 floats apart, end up at offsets 0, 5
    // and 10.
    copyPlanes(in->pfImgData, in->iImgPitch, out->pfImgData, pixelsOf(*in), in->iImgChnl, pixelsOf(*in));
    return 0;
}

// The first factor is widened so that the whole product is computed in 64 bits.
int64_t elementsOf(const QCNNIMG& m) { return int64_t{m.iImgChnl} * m.iImgHgt * m.iImgWth; }
// Maps of one or two dimensions count as gapless whatever their pitch says.
bool packed(const QCNNIMG& m) { return m.iImgDim == 1 || m.iImgDim == 2 || m.iImgPitch == pixelsOf(m); }
// A two-dimensional map must have one channel, and a one-dimensional one must also have one row;
// other dimensions pass.
bool flatEnough(const QCNNIMG& m) {
    return !(m.iImgDim == 2 && m.iImgChnl != 1) && !(m.iImgDim == 1 && (m.iImgChnl != 1 || m.iImgHgt != 1));
}

// Works in two steps: the input's values are gathered without gaps if they have any, then laid out
// as the output needs. 850 stands for a null map, 851 for a null buffer or failed allocation, 852
// for maps that can't be reshaped into each other.
uint32_t reshape(const QCNNIMG* in, const QCNNIMG* out) {
    if (!in || !out) return 850;
    if (!in->pfImgData || !out->pfImgData) return 851;
    if (in->pfImgData == out->pfImgData) return 852;
    if (elementsOf(*in) != elementsOf(*out)) {
        QCNN_LOG("Error: Reshape iInCh*iInH*iInW != iOutCh*iOutH*iOutW.\n");
        return 852;
    }
    if (!flatEnough(*in) || !flatEnough(*out)) {
        QCNN_LOG("Error: The dimension and channel of the reshape layer.\n");
        return 852;
    }
    if (!packed(*in) && in->iImgChnl < 0) {
        QCNN_LOG("qcDePitch() parameters error!");
        return 852;
    }
    // Planes whose pixel count is a multiple of 4 are written back to back. With 6 pixels and a
    // differing pitch the planes go planePitch(6) floats apart.
    const bool spread = !packed(*out) && pixelsOf(*out) % 4 != 0;
    if (spread && out->iImgChnl < 0) {
        QCNN_LOG("qcEnPitch() parameters error!");
        return 852;
    }
    const float* values = in->pfImgData;
    // Declared outside the branch because `values` may point into it until the final copy.
    Buf<float> gathered;
    if (!packed(*in)) {
        gathered = Buf<float>::alloc(elementsOf(*in));
        if (!gathered) return 851;
        copyPlanes(values, in->iImgPitch, gathered.data(), pixelsOf(*in), in->iImgChnl, pixelsOf(*in));
        values = gathered.data();
    }
    if (spread) {
        copyPlanes(values, pixelsOf(*out), out->pfImgData, planePitch(pixelsOf(*out)), out->iImgChnl,
                   pixelsOf(*out));
    } else if (elementsOf(*out) > 0) {
        std::copy_n(values, elementsOf(*out), out->pfImgData);
    }
    return 0;
}

uint32_t shuffleChannels(const QCNNIMG& in, int groups, const QCNNIMG& out) {
    // Zero groups must not reach the division; they then pass the next test only for a map without
    // channels.
    const int each = groups == 0 ? 0 : in.iImgChnl / groups;
    // Integer division drops the remainder, so 7 channels in 2 groups give 3 * 2 = 6 and are
    // refused.
    if (in.iImgChnl != each * groups) {
        QCNN_LOG("group number error  \n");
        return 100;
    }
    for (int i = 0; i < groups; ++i) {
        for (int j = 0; j < each; ++j) {
            // Channel j of group i goes to place j * groups + i: 6 channels in 2 groups come out
            // as 0, 3, 1, 4, 2, 5. Planes are copied with their padding at the input's pitch, so
            // the output must share that pitch and be a different buffer.
            std::copy_n(planeOf(in, i * each + j), in.iImgPitch,
                        out.pfImgData + (static_cast<ptrdiff_t>(j) * groups + i) * in.iImgPitch);
        }
    }
    return 0;
}

}  // namespace
}  // namespace tov

// Both maps are dereferenced at once, so neither pointer may be null, unlike in the slice call
// below.
uint32_t qcConcat_inter_Sgl(const QCNNTENS* in, int32_t dims, int32_t axis, const QCNNIMG* out) {
    return tov::concat(*in, dims, axis, *out);
}
// The unnamed pointer is ignored.
uint32_t qcSlice_inter_Sgl(const QCNNIMG* in, int32_t dims, int32_t axis, const void*, const QCNNTENS* out) {
    return tov::slice(in, dims, axis, out);
}
uint32_t qcPermute_c_Sgl(const QCNNIMG* in, int32_t order, const QCNNIMG* out) {
    return tov::permute(in, order, out);
}
uint32_t qcFlatten_c_Sgl(const QCNNIMG* in, int32_t axis, int32_t endAxis, const QCNNIMG* out) {
    return tov::flatten(in, axis, endAxis, out);
}
uint32_t qcReshape_c_Sgl(const QCNNIMG* in, const QCNNIMG* out) { return tov::reshape(in, out); }

uint32_t qcShuffle_Channel_c_Sgl(const QCNNIMG* in, int32_t groups, const QCNNIMG* out) {
    return tov::shuffleChannels(*in, groups, *out);
}
